import { aiError, type AiErrorFactory } from './answers/error'
import { aiResponseByteLength } from './answers/json-size'

export interface AiBatchLimits {
  readonly maxCommands: number
  /** UTF-8 bytes of the command list's JSON text. */
  readonly maxRequestBytes?: number
}

/** What is said of calls that hold too little or too much. */
export interface AiBatchTexts {
  readonly empty: string
  readonly tooMany: (limit: number, received: number) => string
  readonly tooLarge: (limit: number, received: number) => string
  readonly tooManyWrites: (limit: number, received: number) => string
}

export const AI_BATCH_TEXTS: AiBatchTexts = {
  empty: 'A batch must contain at least one command.',
  tooMany: (limit, received) => `A batch is limited to ${limit} commands; received ${received}.`,
  tooLarge: (limit, received) => `A batch is limited to ${limit} bytes; received ${received}.`,
  tooManyWrites: (limit, received) => `A call is limited to ${limit} write commands; received ${received}.`,
}

export function assertAiBatchShape(
  commands: readonly unknown[],
  {
    error = aiError,
    limits,
    texts = AI_BATCH_TEXTS,
  }: { readonly error?: AiErrorFactory; readonly limits: AiBatchLimits; readonly texts?: AiBatchTexts },
): void {
  const { maxCommands, maxRequestBytes } = limits
  if (commands.length === 0) throw error('InvalidArgument', texts.empty)
  if (commands.length > maxCommands) {
    throw error('LimitExceeded', texts.tooMany(maxCommands, commands.length), {
      details: { limit: maxCommands, received: commands.length },
    })
  }
  if (maxRequestBytes === undefined) return
  const size = aiResponseByteLength(commands)
  if (size > maxRequestBytes) {
    throw error('LimitExceeded', texts.tooLarge(maxRequestBytes, size), {
      details: { limit: maxRequestBytes, received: size },
    })
  }
}

/** The words in which refusals for another revision differ. */
export interface AiRevisionTexts {
  /** What is at the revision; "the editor" unless given. */
  readonly document?: string
  /** What the caller should do. */
  readonly advice?: string
}

export interface AiBaseRevisionOptions extends AiRevisionTexts {
  readonly error?: AiErrorFactory
  readonly commandIndex?: number
  /** What the message names; "a write" when absent. */
  readonly commandType?: string
  readonly required?: boolean
}

/** Refuses a call that was planned against another revision than the document's. */
export function assertAiBaseRevision(
  baseRevision: unknown,
  revision: number,
  {
    error = aiError,
    commandIndex,
    commandType = 'a write',
    required = true,
    document = 'the editor',
    advice = 'Re-read the document and reapply the change.',
  }: AiBaseRevisionOptions = {},
): void {
  const place = commandIndex === undefined ? {} : { commandIndex }
  if (baseRevision === undefined || baseRevision === null) {
    if (!required) return
    throw error(
      'InvalidArgument',
      `baseRevision is required for ${commandType}; ${document} is at revision ${revision}.`,
      { ...place, path: 'baseRevision' },
    )
  }
  if (!Number.isInteger(baseRevision) || (baseRevision as number) < 0) {
    throw error('InvalidArgument', `baseRevision must be a non-negative integer; received ${String(baseRevision)}.`, {
      ...place,
      path: 'baseRevision',
    })
  }
  if (baseRevision !== revision) {
    throw error(
      'RevisionConflict',
      `Expected revision ${baseRevision as number} but ${document} is at ${revision}. ${advice}`,
      { ...place, details: { baseRevision, revision } },
    )
  }
}

/** Only a conflict can be mended by sending the same change again, after reading anew. */
export function isAiRetryableErrorCode(code: unknown): boolean {
  return code === 'RevisionConflict'
}
