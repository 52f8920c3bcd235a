/*
 * Holds a Markdown text with its selection, revision number and undo history, and turns batches of
 * actions into a new text. `apply` plans each action against the text the earlier ones left and
 * stores the result once all have succeeded, so a throw leaves the document as it was. New buffers
 * go in through `setText`, which raises the revision and drops the cached snapshot; undo and redo
 * pass through it too, so the revision rises even when the text goes back. The edits of a step
 * stay in the order in which they were made, because replaying them depends on it.
 */
import {
  clampSelection,
  mapSelection,
  MarkdownEditorError,
  noSelection,
  planMarkdownEdit,
  smallestChange,
  TextBuffer,
  type ApplyAnswer,
  type ApplyOptions,
  type MarkdownAction,
  type MarkdownChange,
  type MarkdownSelection,
  type MarkdownSnapshot,
} from '@/markdown/model'
import { changesBetween, type TextChange } from '@/text/differences'
import { EditHistory, type HistoryStep } from './history'
import { inverted, selectionAfter, type TextStep } from './text-step'

export interface TransactionLimits {
  readonly maxActions?: number
  readonly historyLimit?: number
}

/** A Markdown text with its selection, revision and history. */
export class MarkdownDocument {
  private readonly history = new EditHistory()
  private buffer = TextBuffer.of('')
  private currentRevision = 0
  private currentSelection = noSelection
  /** Made anew only after a change, since each keystroke asks for it twice. */
  private described: MarkdownSnapshot | undefined

  constructor(
    readonly documentId: string,
    public readonly: boolean,
  ) {}

  get text(): string {
    return this.buffer.toString()
  }

  get revision(): number {
    return this.currentRevision
  }

  get selection(): MarkdownSelection {
    return this.currentSelection
  }

  get canUndo(): boolean {
    return this.history.canUndo
  }

  get canRedo(): boolean {
    return this.history.canRedo
  }

  get snapshot(): MarkdownSnapshot {
    return (this.described ??= this.describe(this.buffer, this.currentRevision))
  }

  select(selection: Partial<MarkdownSelection>): MarkdownSelection {
    return (this.currentSelection = clampSelection(selection, this.buffer.length))
  }

  /** Takes a whole new text, which can't be undone. Writes planned against another text are refused from then on. */
  load(text: string): MarkdownSnapshot {
    // Loading the text that is already there keeps the revision, so writes planned against it
    // still pass. The selection and history are reset either way.
    if (text !== this.text) this.setText(TextBuffer.of(text))
    this.currentSelection = noSelection
    this.history.clear()
    return this.snapshot
  }

  /** Takes the text of a file that is opened: everything begins anew. */
  open(text: string): MarkdownSnapshot {
    this.load(text)
    // `load` may have raised the revision and has cached a snapshot with that number. Both are
    // reset, or the first snapshot would not report revision 0.
    this.currentRevision = 0
    this.described = undefined
    return this.snapshot
  }

  /** Carries out all actions or none. */
  apply(actions: readonly MarkdownAction[], options: ApplyOptions, limits: TransactionLimits): ApplyAnswer {
    this.assertMayApply(actions, options, limits)
    // This selection is the one an undo puts back, so it is clamped to the text before the batch,
    // not to the result.
    const before = options.selection ? clampSelection(options.selection, this.buffer.length) : this.currentSelection
    const { lineBreak } = this.snapshot
    let text = this.buffer
    let selection = before
    const changes: MarkdownChange[] = []
    const edits: TextStep[] = []
    for (const [commandIndex, action] of actions.entries()) {
      // Offsets count in the text as the earlier actions left it: on 'abc', inserting at 3 and
      // then at 4 gives 'abcxx'. The line break is read once, before the batch, and stays the same
      // for its whole length.
      const replacement = this.plan(action, text, lineBreak, selection, commandIndex)
      const { start, end, text: insertedText } = replacement
      const deletedText = text.slice(start, end)
      changes.push({
        action,
        rangeBefore: { start, end },
        rangeAfter: { start, end: start + insertedText.length },
        insertedText,
        deletedText,
      })
      if (insertedText !== deletedText) text = text.replace(start, end, insertedText)
      if (options.origin === 'ai') {
        // The person goes on where they are, also when the text around them is written anew.
        const parts = changedParts(start, deletedText, insertedText)
        edits.push(...parts)
        selection = clampSelection(selectionAfter(selection, parts), text.length)
      } else {
        if (insertedText !== deletedText) edits.push({ start, deleted: deletedText, inserted: insertedText })
        selection = clampSelection(mapSelection(selection, replacement), text.length)
      }
    }
    // A single edit counts as a change without a comparison. Several may cancel each other out,
    // such as an insert at 3 followed by deleting 3 to 4, so then the whole texts are compared.
    const isChanged = edits.length === 1 || (edits.length > 1 && text.toString() !== this.text)
    if (options.dryRun) {
      // A dry run reports the revision that a real run would reach, and leaves buffer, selection
      // and history alone.
      const revision = this.currentRevision + (isChanged ? 1 : 0)
      return { document: this.describe(text, revision), changes, selection }
    }
    this.currentSelection = selection
    if (isChanged) {
      this.setText(text)
      this.history.add({ edits, before, after: selection }, options, limits.historyLimit ?? Infinity)
      // Cleared after the step was added, so this change itself can't be undone either.
      if (options.beginsHistory) this.history.clear()
    }
    return { document: this.snapshot, changes, selection }
  }

  /** Whether there was a step to take back. */
  undo(): boolean {
    const step = this.history.undo()
    return this.make(step, step && inverted(step.edits), step?.before)
  }

  redo(): boolean {
    const step = this.history.redo()
    return this.make(step, step?.edits, step?.after)
  }

  private make(step: HistoryStep | undefined, edits: readonly TextStep[] = [], selection = noSelection): boolean {
    if (!step) return false
    let text = this.buffer
    // Each start counts in the text that the edits before it left, so the order must not change.
    for (const { start, deleted, inserted } of edits) text = text.replace(start, start + deleted.length, inserted)
    this.setText(text)
    // A step of an application carries the current selection along through its edits. Other steps
    // put back the one recorded with them: `before` on undo, `after` on redo.
    this.currentSelection = step.isOthers ? selectionAfter(this.currentSelection, edits) : selection
    return true
  }

  private assertMayApply(
    actions: readonly MarkdownAction[],
    { dryRun, expectedRevision }: ApplyOptions,
    { maxActions = Infinity }: TransactionLimits,
  ): void {
    if (this.readonly && !dryRun) {
      throw new MarkdownEditorError('ReadOnly', 'This Markdown editor session is read-only.')
    }
    // Null means no expectation, just as undefined does. Revision 0 is a real expectation, so a
    // plain truth test would miss it.
    if (expectedRevision !== undefined && expectedRevision !== null && expectedRevision !== this.currentRevision) {
      throw new MarkdownEditorError('RevisionConflict', 'Markdown document revision does not match.', {
        expectedRevision,
        actualRevision: this.currentRevision,
      })
    }
    if (actions.length === 0 || actions.length > maxActions) {
      throw new MarkdownEditorError('LimitExceeded', `Markdown transactions require 1–${maxActions} actions.`)
    }
  }

  private plan(
    action: MarkdownAction,
    text: TextBuffer,
    lineBreak: MarkdownSnapshot['lineBreak'],
    selection: MarkdownSelection,
    commandIndex: number,
  ) {
    try {
      return planMarkdownEdit(action, text, lineBreak, selection)
    } catch (error) {
      // Other errors pass through unchanged. The model knows just the one action, so its path gets
      // the place in the batch: a bad offset in the second action becomes `actions[1].offset`.
      if (!(error instanceof MarkdownEditorError)) throw error
      const path = `actions[${commandIndex}].${String(error.details?.path)}`
      throw new MarkdownEditorError(error.code, error.message, { commandIndex, path })
    }
  }

  private setText(text: TextBuffer): void {
    this.buffer = text
    this.currentRevision++
    this.described = undefined
  }

  private describe(text: TextBuffer, revision: number): MarkdownSnapshot {
    return {
      // The text is put together when it is read, so that a snapshot asked for its revision alone
      // doesn't pay for it.
      get content() {
        return text.toString()
      },
      revision,
      documentId: this.documentId,
      length: text.length,
      lineBreak: text.firstLineBreak(),
    }
  }
}

/** Finding what longer texts share would take too long. */
const maxCompared = 1 << 18

/** What differs between a text and the one in its place, from the last to the first. */
function changedParts(offset: number, before: string, after: string): readonly TextStep[] {
  const isLong = before.length + after.length > maxCompared
  const changes = isLong ? [wholeChange(before, after)] : changesBetween(before, after)
  // The starts count in the old text. Going from the last change to the first keeps those still to
  // come valid: with an offset of 10, a part at 3 starts at 13 whatever was replaced behind it.
  return changes.toReversed().map(({ start, end, text }) => ({
    start: offset + start,
    deleted: before.slice(start, end),
    inserted: text,
  }))
}

function wholeChange(before: string, after: string): TextChange {
  const { start, end, insert: text } = smallestChange(before, after)
  return { start, end, text }
}
