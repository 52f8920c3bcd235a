import { aiError, type AiErrorFactory } from './error'
import { aiResponseByteLength } from './json-size'

export interface AiBatchLimits {
  readonly maxCommands: number
  /** UTF-8 bytes of the command list's JSON text. */
  readonly maxRequestBytes?: number
}

export function assertAiBatchShape(
  commands: readonly unknown[],
  { error = aiError, limits }: { readonly error?: AiErrorFactory; readonly limits: AiBatchLimits },
): void {
  const { maxCommands, maxRequestBytes } = limits
  if (commands.length === 0) throw error('InvalidArgument', 'A batch must contain at least one command.')
  if (commands.length > maxCommands) {
    throw error('LimitExceeded', `A batch is limited to ${maxCommands} commands; received ${commands.length}.`, {
      details: { limit: maxCommands, received: commands.length },
    })
  }
  if (maxRequestBytes === undefined) return
  const size = aiResponseByteLength(commands)
  if (size > maxRequestBytes) {
    throw error('LimitExceeded', `A batch is limited to ${maxRequestBytes} bytes; received ${size}.`, {
      details: { limit: maxRequestBytes, received: size },
    })
  }
}

export interface AiBaseRevisionOptions {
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
  { error = aiError, commandIndex, commandType = 'a write', required = true }: AiBaseRevisionOptions = {},
): void {
  const place = commandIndex === undefined ? {} : { commandIndex }
  if (baseRevision === undefined || baseRevision === null) {
    if (!required) return
    throw error(
      'InvalidArgument',
      `baseRevision is required for ${commandType}; the editor is at revision ${revision}.`,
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
      `Expected revision ${baseRevision as number} but the editor is at ${revision}. Re-read the document and reapply the change.`,
      { ...place, details: { baseRevision, revision } },
    )
  }
}

/** Only a conflict can be mended by sending the same change again, after reading anew. */
export function isAiRetryableErrorCode(code: unknown): boolean {
  return code === 'RevisionConflict'
}
