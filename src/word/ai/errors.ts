import type { AiErrorFactory } from '@/core/ai'
import { WordEditorError } from '@/word/model'

type Details = Readonly<Record<string, unknown>>

/** Says which command of the caller's batch failed, unless the error knows already. */
export function placeError(error: unknown, commandIndex: number | undefined, path?: string): unknown {
  if (typeof error !== 'object' || error === null || !Object.isExtensible(error)) return error
  const known = error as { commandIndex?: number; path?: string }
  if (commandIndex !== undefined) known.commandIndex ??= commandIndex
  if (path !== undefined) known.path ??= path
  return error
}

/** What the framework fails with, as the editor's own errors. */
export const wordAiError: AiErrorFactory = (code, message, { commandIndex, path, details, cause } = {}) =>
  placeError(
    new WordEditorError(code, message, details as Details | undefined, cause === undefined ? undefined : { cause }),
    commandIndex,
    path,
  ) as Error

export const refusal = (code: string, message: string, details?: Details) => new WordEditorError(code, message, details)

export const invalid = (message: string, details?: Details) => refusal('InvalidArgument', message, details)
