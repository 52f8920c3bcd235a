/*
 * Checks that clearing text formats reaches the paragraphs picked through the style selection and
 * skips the one between them, by recording the commands that a stub editor receives.
 */
import { expect, test } from 'vitest'
import { effectScope } from 'vue'
import { createBlankDocument, createParagraph, type DocxCommand } from '@/word/model'
import { useDocxTextFormatting } from './text-formatting'

test('formats go in all paragraphs that were chosen for their style', () => {
  const blocks = ['p1', 'p2', 'p3'].map((id) => createParagraph(id, 'Title'))
  // The caret is collapsed in p1, so p3 can turn up in the result solely through
  // styleSelectionBlockIds.
  const start = { blockId: 'p1', offset: 0 }
  const changes: DocxCommand[] = []
  const editor = {
    snapshot: {
      value: { document: { ...createBlankDocument('test'), blocks }, selection: { anchor: start, focus: start } },
    },
    styles: { state: { styleSelectionBlockIds: { value: ['p1', 'p3'] } } },
    applyChanges: (commands: readonly DocxCommand[]) => changes.push(...commands),
  }
  // useDocxTextFormatting registers onScopeDispose, which needs an active effect scope.
  effectScope().run(() => useDocxTextFormatting(editor as never).clearTextFormatting())
  // Offset 5 is the length of "Title", so the range spans the whole paragraph.
  const range = (blockId: string) => ({ anchor: { blockId, offset: 0 }, focus: { blockId, offset: 5 } })
  expect(changes).toEqual(['p1', 'p3'].map((id) => ({ type: 'text.clearFormatting', range: range(id) })))
})
