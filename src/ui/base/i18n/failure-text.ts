import type { EditorI18n } from './editor-i18n'

/**
 * What a failure says to a person, in their language: the text `failure.CODE` for the error's `details.reason`, `code`
 * or name, filled with its details; else the error's own message. An area with words of its own for some codes gives
 * its prefix: "text" prefers `text.failure.CODE`.
 */
export function failureText(i18n: EditorI18n, error: unknown, area?: string): string {
  if (!(error instanceof Error)) return String(error)
  const { code, details } = error as Error & { readonly code?: unknown; readonly details?: unknown }
  const parameters = typeof details === 'object' && details !== null ? (details as Record<string, unknown>) : {}
  for (const name of [parameters.reason, code, error.name]) {
    const keys = area ? [`${area}.failure.${String(name)}`, `failure.${String(name)}`] : [`failure.${String(name)}`]
    const key = keys.find((candidate) => i18n.has(candidate))
    if (key && saysAll(i18n.resolve(key)!, parameters)) return i18n.t(key, parameters)
  }
  return error.message || error.name
}

/** A sentence with a gap says less than the error's own message. */
function saysAll(text: string, parameters: Readonly<Record<string, unknown>>): boolean {
  return [...text.matchAll(/\{([^{}]+)\}/g)].every(([, name]) => Object.hasOwn(parameters, name!))
}
