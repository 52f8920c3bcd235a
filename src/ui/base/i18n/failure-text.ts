import type { EditorI18n } from './editor-i18n'

interface Facts extends Error {
  readonly key?: unknown
  readonly parameters?: unknown
  readonly code?: unknown
  readonly details?: unknown
}

/**
 * What a failure says to a person, in their language: the text that its `key` names, else `failure.CODE` for its
 * `details.reason`, `code` or name, filled with its details; else the same for its cause; else its own message. An area
 * with words of its own for some codes gives its prefix: "text" prefers `text.failure.CODE`. What browsers and libraries
 * say about their insides goes to the console, and people read a general sentence. What an area has said of an error is
 * said again by those who only pass it on.
 */
export function failureText(i18n: EditorI18n, error: unknown, area?: string): string {
  if (!(error instanceof Error)) return String(error)
  const reason = (!area && saidReasons.get(error)) || reasonOf(i18n, error, area)
  if (area) saidReasons.set(error, reason)
  if (!saveFailures.has(error)) return reason
  const what = i18n.t('failure.notSaved')
  return reason === i18n.t('failure.inner') ? what : `${what} ${reason}`
}

const saidReasons = new WeakMap<Error, string>()
const saveFailures = new WeakSet<Error>()

/** Devices say why they took no file, but not what that means: people read it before the reason. */
export function noteSaveFailure(error: unknown): void {
  if (error instanceof Error) saveFailures.add(error)
}

function reasonOf(i18n: EditorI18n, error: Error, area: string | undefined): string {
  const seen = new Set<unknown>()
  for (let cause: unknown = error; cause instanceof Error && !seen.has(cause); cause = cause.cause) {
    seen.add(cause)
    const text = knownText(i18n, cause, area)
    if (text) return text
  }
  if (!isInner(error)) return error.message || error.name
  if (!logged.has(error)) {
    console.error(error)
    logged.set(error, globalThis.navigator?.onLine !== false)
  }
  if (!isMissingPart(error)) return i18n.t('failure.inner')
  return i18n.t(logged.get(error) ? 'failure.KernelFetchError' : 'failure.offline')
}

/** Whether code that loads when it is needed couldn't be fetched. */
export function isMissingPart(error: unknown): boolean {
  return error instanceof Error && /dynamically imported module|importing a module script/i.test(error.message)
}

/** Whether there was a connection when it failed: what is said of that stays true once the line is back. */
const logged = new WeakMap<Error, boolean>()
const INNER: readonly unknown[] = [TypeError, RangeError, ReferenceError, SyntaxError, URIError, DOMException]

/** Errors with a code in words, and those of our own classes, speak to people. */
function isInner(error: Facts): boolean {
  const { code } = error
  return typeof code !== 'string' && (typeof code === 'number' || INNER.includes(error.constructor))
}

function knownText(i18n: EditorI18n, { key, parameters, code, details, name }: Facts, area?: string) {
  if (typeof key === 'string' && i18n.has(key)) return i18n.textFor(key, recordOf(parameters))
  const facts = recordOf(details)
  const prefixes = area ? [`${area}.failure`, 'failure'] : ['failure']
  return [facts.reason, code, name]
    .flatMap((word) => prefixes.map((prefix) => `${prefix}.${String(word)}`))
    .filter((candidate) => i18n.has(candidate) && saysAll(i18n.resolve(candidate)!, facts))
    .map((candidate) => i18n.textFor(candidate, facts))[0]
}

function recordOf(value: unknown): Readonly<Record<string, unknown>> {
  return typeof value === 'object' && value !== null ? (value as Record<string, unknown>) : {}
}

/** A sentence with a gap says less than the error's own message. */
function saysAll(text: string, parameters: Readonly<Record<string, unknown>>): boolean {
  return [...text.matchAll(/\{([^{}]+)\}/g)].every(([, name]) => Object.hasOwn(parameters, name!))
}
