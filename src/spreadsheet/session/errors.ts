import { createAiErrorClass } from '@/core/ai'
import { OfficeKernelError } from '@/core/kernels'

/** A coded failure for AI callers and for the editor. */
export const SpreadsheetAiError = createAiErrorClass('SpreadsheetAiError')

/** A write was planned against a revision that isn't the present one. A revision that is unknown is -1. */
export class SpreadsheetRevisionConflictError extends Error {
  override readonly name = 'SpreadsheetRevisionConflictError'

  constructor(
    readonly baseRevision: number,
    readonly revision: number,
  ) {
    super(`Spreadsheet revision conflict: expected ${baseRevision}, current ${revision}`)
  }
}

/** An action of a transaction couldn't be carried out; nothing of the transaction was. */
export class SpreadsheetActionExecutionError extends Error {
  override readonly name = 'SpreadsheetActionExecutionError'

  constructor(
    readonly commandIndex: number,
    readonly actionType: string,
    cause: unknown,
  ) {
    super(`commands[${commandIndex}] ${actionType} failed: ${messageOf(cause)}`, { cause })
  }
}

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

/** Codes of the kernel that AI callers know as they are. */
const SHARED_CODES = new Set([
  'InvalidArgument',
  'LimitExceeded',
  'PermissionDenied',
  'ProtectedRange',
  'RevisionConflict',
  'ReadOnly',
  'NotSupported',
])

/** The failure that a kernel's refusal stands for. */
export function mapXlsxKernelError(error: unknown, baseRevision = -1, revision = -1): unknown {
  if (!(error instanceof OfficeKernelError)) return error
  const { code, message, details = {} } = error
  const commandIndex = typeof details.commandIndex === 'number' ? details.commandIndex : undefined
  switch (code) {
    case 'SpreadsheetRevisionConflictError':
      return new SpreadsheetRevisionConflictError(baseRevision, revision)
    case 'SpreadsheetActionExecutionError': {
      const type = String(details.actionType ?? '')
      const start = `commands[${commandIndex ?? 0}] ${type} failed: `
      const cause = new Error(message.startsWith(start) ? message.slice(start.length) : message, { cause: error })
      return new SpreadsheetActionExecutionError(commandIndex ?? 0, type, cause)
    }
    case 'SpreadsheetAiError':
      return new SpreadsheetAiError(String(details.code ?? 'InvalidArgument'), message, {
        commandIndex,
        details: details.details,
        cause: error,
      })
    case 'TypeError':
      return new TypeError(message, { cause: error })
    case 'Error':
      return new Error(message, { cause: error })
  }
  return SHARED_CODES.has(code) ? new SpreadsheetAiError(code, message, { commandIndex, cause: error }) : error
}

/** Any failure of a write as AI callers are told of it. */
export function toSpreadsheetAiError(error: unknown): Error {
  if (error instanceof SpreadsheetAiError) {
    const { code, message, commandIndex } = error
    if (code !== 'ProtectedRange') return error
    const hint = 'range.get with the field "editability" tells which cells can be written.'
    return new SpreadsheetAiError(code, `${message} ${hint}`, { commandIndex, cause: error })
  }
  if (error instanceof SpreadsheetActionExecutionError) {
    const { commandIndex, message } = error
    const path = `commands[${commandIndex}]`
    return new SpreadsheetAiError('InvalidArgument', message, { commandIndex, path, cause: error })
  }
  const conflict = revisionConflictOf(error)
  if (conflict) {
    const details = { expectedRevision: conflict.expected, currentRevision: conflict.current }
    return new SpreadsheetAiError('RevisionConflict', messageOf(error), { details, cause: error })
  }
  return new SpreadsheetAiError('InvalidArgument', messageOf(error), { cause: error })
}

export interface RevisionConflict {
  /** The revision that the write was planned against. */
  readonly expected: number
  readonly current: number
}

/** The conflict that an error or one of its causes tells of. */
export function revisionConflictOf(error: unknown): RevisionConflict | undefined {
  const seen = new Set<unknown>()
  for (let cause = error; cause instanceof Error && !seen.has(cause); cause = cause.cause) {
    seen.add(cause)
    if (cause instanceof SpreadsheetRevisionConflictError) {
      return { expected: cause.baseRevision, current: cause.revision }
    }
    const { code, details } = cause as { code?: unknown; details?: Partial<Record<string, unknown>> }
    const { expectedRevision, currentRevision } = details ?? {}
    if (code === 'RevisionConflict' && typeof expectedRevision === 'number' && typeof currentRevision === 'number') {
      return { expected: expectedRevision, current: currentRevision }
    }
  }
  return undefined
}
