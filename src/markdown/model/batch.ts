/*
 * Guards batches of Markdown commands and shapes their answers. A batch is first sorted into read
 * or write; writes then pass the read-only, revision and schema checks before they count as
 * actions, and the outcome is wrapped in one result shape shared with reads. Nothing is stored
 * here: the caller passes in the current revision and read-only flag, and every refusal is thrown.
 */
import { sanitizeAiBinaryResponse, validateAiSchemaValue } from '@/core/ai'
import type { MarkdownAction } from './actions'
import type { ApplyAnswer } from './change'
import { findMarkdownCommand, isMarkdownActionType } from './commands'
import { invalidArgument, MarkdownEditorError } from './error'
import { requireRange } from './source-range'

const maxCommands = 20

export interface MarkdownBatchState {
  readonly revision: number
  readonly readonly: boolean
}

/** The rules of a batch, which hold wherever it runs. Answers whether it writes. */
export function checkMarkdownBatch(commands: readonly unknown[]): 'read' | 'write' {
  // Both ends are refused: 0 commands and 21 commands throw, 1 and 20 pass.
  if (commands.length === 0 || commands.length > maxCommands) {
    throw new MarkdownEditorError('LimitExceeded', `Markdown batches require 1–${maxCommands} commands.`)
  }
  // A type without a command adds undefined to the set, which counts as neither read nor write in
  // the mix check below.
  const effects = new Set(
    commands.map((command) => findMarkdownCommand((command as { type?: unknown } | null)?.type)?.effect),
  )
  if (effects.has('read') && effects.has('write')) {
    throw invalidArgument('Read and write commands must be executed in separate calls.')
  }
  return commands.every((command) => isMarkdownActionType((command as { type?: unknown } | null)?.type))
    ? 'write'
    : 'read'
}

/**
 * A missing baseRevision passes here, so reads can go without one; checkMarkdownWrites is what
 * demands it. The comparison is strict: "3" conflicts with 3.
 */
export function assertMarkdownRevision(baseRevision: unknown, revision: number): void {
  if (baseRevision === undefined || baseRevision === null || baseRevision === revision) return
  throw new MarkdownEditorError(
    'RevisionConflict',
    'Markdown revision changed; reread context and restart pagination with the current baseRevision.',
    { baseRevision, revision },
  )
}

/** The edits of a batch, once it may be written and each fits its schema. */
export function checkMarkdownWrites(
  commands: readonly unknown[],
  baseRevision: unknown,
  { readonly }: MarkdownBatchState,
): MarkdownAction[] {
  if (readonly) throw new MarkdownEditorError('ReadOnly', 'This Markdown session is read-only.')
  if (baseRevision === undefined || baseRevision === null) {
    throw invalidArgument('Markdown writes require the latest baseRevision.')
  }
  // The first bad command throws, so no partial list is returned. Accepted actions are the
  // caller's own objects, not copies.
  return commands.map((value, commandIndex) => {
    const action = value as MarkdownAction
    const path = `commands[${commandIndex}]`
    // The non-null assertion relies on checkMarkdownBatch having answered 'write', which means
    // each type is a known action.
    const violation = validateAiSchemaValue(action, findMarkdownCommand(action.type)!.inputSchema, path)
    if (violation) throw invalidArgument(violation.message, { commandIndex, path: violation.path })
    // The schema bounds start and end separately and cannot compare them, so the pair is checked
    // again here.
    if ('range' in action) requireRange(action.range, `${path}.range`)
    return action
  })
}

/** What a batch of edits answers. */
export function markdownWriteResult({ document, changes, selection }: ApplyAnswer, revisionBefore: number) {
  const { revision } = document
  // Lengths count UTF-16 units: replacing "abc" with "hello" reports 5 inserted and 3 deleted.
  const value = {
    changes: changes.map(({ action, rangeBefore, rangeAfter, insertedText, deletedText }, commandIndex) => ({
      commandIndex,
      type: action.type,
      rangeBefore,
      rangeAfter,
      insertedCharacters: insertedText.length,
      deletedCharacters: deletedText.length,
    })),
    selection,
  }
  // The revision alone decides noop, whatever changes lists: 4 before and 4 after gives true.
  return { success: true, revision, noop: revision === revisionBefore, values: [value] } as const
}

/**
 * Reads leave the revision as it is, so noop is fixed at true.
 */
export function markdownReadResult(values: readonly unknown[], revision: number) {
  return { success: true, revision, noop: true, values: values.map(sanitizeAiBinaryResponse) } as const
}
