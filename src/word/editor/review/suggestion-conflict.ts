/*
 * Gathers what is needed to place a suggestion again: the text it expected, the text now under its
 * comment, and ranges that could be its new target. Opening builds this state from the current
 * snapshot and remembers a closure, refreshing runs that closure again, and regenerating writes a
 * new suggestion to the range that the caller passes. The stored revision ties the places to one
 * state of the document, so regenerating throws once the revision has moved on.
 */
import { shallowRef, type ShallowRef } from 'vue'
import type { TextRange, WordComment } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { reviewRangeText } from '../review-rounds/report'

/** A proposed change whose text has become another one. */
export interface SuggestionConflict {
  readonly commentId: string
  /** The text that it was made for. */
  readonly original: string
  /** What stands there now; empty when that is gone. */
  readonly current: string
  readonly proposed: string
  /** Of the document that the places were found in. */
  readonly revision: number
  readonly places: readonly { readonly id: 'anchor' | 'selection' | `match-${number}`; readonly range: TextRange }[]
}

export interface DocxSuggestionConflicts {
  readonly suggestionConflict: ShallowRef<SuggestionConflict | undefined>
  /** `rangeOf` finds the text that a comment is about. */
  openSuggestionConflict(thread: WordComment, rangeOf: (thread: WordComment) => TextRange | undefined): void
  /** Looks at the document as it is now. */
  refreshSuggestionConflict(): void
  /** Makes the proposal anew for another place, and refuses the old one. */
  regenerateSuggestion(range: TextRange, replacement: string): void
}

const MOST_MATCHES = 20

export function useDocxSuggestionConflicts(editor: DocxEditorController): DocxSuggestionConflicts {
  const suggestionConflict = shallowRef<SuggestionConflict>()
  // Stays undefined until a conflict is first opened, so a refresh before that does nothing.
  let look: (() => void) | undefined
  const document = () => editor.snapshot.value.document
  return {
    suggestionConflict,
    openSuggestionConflict(thread, rangeOf) {
      const { id: commentId, suggestion } = thread
      const range = rangeOf(thread)
      // Keeps the comment's id, not the thread, so that a refresh sees the suggestion as it is
      // now. If the comment is gone, the conflict is cleared.
      look = () => {
        const now = document().comments.find(({ id }) => id === commentId)
        if (now) editor.openSuggestionConflict(now, rangeOf)
        else suggestionConflict.value = undefined
      }
      const { selection } = editor.snapshot.value
      const operations = suggestion?.operations ?? []
      // Operations without an expected text are skipped. Two that expect "a" and "b" give "a\nb",
      // and that joined text is what the search looks for; an empty result skips the search.
      const original = operations.flatMap(({ expectedText }) => (expectedText ? [String(expectedText)] : [])).join('\n')
      const found = original ? editor.controller.findMatches(original, {}, MOST_MATCHES).matches : []
      const current = range ? reviewRangeText(document(), range) : ''
      // A bare caret is no place: both ends at offset 5 of one block give false, 5 to 9 gives
      // true. A selection without a kind counts as text.
      const isChosen =
        selection &&
        (selection.kind ?? 'text') === 'text' &&
        (selection.anchor.blockId !== selection.focus.blockId || selection.anchor.offset !== selection.focus.offset)
      suggestionConflict.value = {
        commentId,
        original,
        current,
        revision: editor.snapshot.value.revision,
        proposed: String(operations.find(({ type }) => type === 'text.replace')?.replacement ?? ''),
        places: [
          ...(range && current ? [{ id: 'anchor' as const, range }] : []),
          ...(isChosen ? [{ id: 'selection' as const, range: selection }] : []),
          ...found.map(({ blockId, start, end }, index) => ({
            id: `match-${index}` as const,
            range: { anchor: { blockId, offset: start }, focus: { blockId, offset: end } },
          })),
        ],
      }
    },
    refreshSuggestionConflict: () => look?.(),
    regenerateSuggestion({ anchor, focus }, replacement) {
      const { value: conflict } = suggestionConflict
      // The places hold block offsets, which may cover other text after an edit, so a different
      // revision is refused.
      if (conflict && conflict.revision !== editor.snapshot.value.revision) {
        throw new Error(editor.tr('docx.suggestion.changed'))
      }
      const old = document().comments.find(({ id }) => id === conflict?.commentId)
      // The text now at the new place becomes the expected text of the new suggestion, so the two
      // agree from the start. An empty range is refused.
      const expectedText = reviewRangeText(document(), { anchor, focus })
      if (!old?.suggestion || !expectedText) throw new Error(editor.tr('docx.reviewWorkflow.targetMissing'))
      const operations = old.suggestion.operations.map((operation) => ({
        ...operation,
        expectedText,
        ...(operation.type === 'text.replace' && { replacement }),
      }))
      // Taken before the write, because the new comment is recognised afterwards as the one whose
      // id is not in this set.
      const known = new Set(document().comments.map(({ id }) => id))
      const written = editor.applyChanges([
        { type: 'comment.edit', commentId: old.id, suggestionStatus: 'rejected' },
        {
          type: 'comment.add',
          range: { anchor, focus },
          text: editor.tr('docx.suggestion.regenerated', { text: old.text }),
          suggestion: { ...old.suggestion, operations, status: 'pending' },
        },
      ])
      // When nothing was written, the conflict stays open with its places.
      if (!written) return
      suggestionConflict.value = undefined
      const added = document().comments.find(({ id }) => !known.has(id))
      if (added) editor.activeCommentId.value = added.id
    },
  }
}
