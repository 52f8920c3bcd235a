/*
 * Turns insertions at the selection into document commands: text, a horizontal line, and the
 * document's language. Text goes through `target`, while the line and the language go through
 * `editor`, so the two may be different surfaces.
 */
import { type DocxCommand, locateBlock, textReplacement, type WordDocument, type WordSelection } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'

/** Puts text in the place of what is selected. */
export function replaceSelectionCommands(
  document: WordDocument,
  selection: WordSelection,
  text: string,
): readonly DocxCommand[] {
  if (isCollapsed(selection)) return [{ type: 'text.insert', at: selection.focus, text }]
  // The removal commands come first, and `at` is the place where the text goes once they have run.
  const { commands, at } = textReplacement(document, selection)
  return [...commands, { type: 'text.insert', at, text }]
}

export interface InsertText {
  insertTextAtSelection(text: string): void
  insertHorizontalLine(): void
  selectDocumentLanguage(language: string): void
}

export function useDocxInsertText(
  editor: Pick<DocxEditorController, 'snapshot' | 'applyChange' | 'applyChanges' | 'revealBlock'>,
  target: Pick<DocxEditorController, 'snapshot' | 'applyChanges'>,
): InsertText {
  return {
    insertTextAtSelection(text) {
      const { document, selection } = target.snapshot.value
      // A selected table or object offers no place in text, so nothing is inserted.
      if (!selection || selection.kind === 'table' || selection.kind === 'object') return
      target.applyChanges(replaceSelectionCommands(document, selection, text), { source: 'user' })
    },
    insertHorizontalLine() {
      const { document, selection } = editor.snapshot.value
      if (!selection) return
      const { blockId: afterBlockId } = selection.anchor
      const place = locateBlock(document.blocks, afterBlockId)
      const next = place?.blocks[place.index + 1]
      // People write on below the line, not on it.
      const below: DocxCommand[] = next?.type === 'paragraph' ? [] : [{ type: 'paragraph.insert', after: afterBlockId }]
      // Both commands insert after the same block, so the order matters: the paragraph goes in
      // first and the line then lands between. From A follows A, paragraph, and then A, line,
      // paragraph.
      const result = editor.applyChanges([...below, { type: 'horizontalLine.insert', afterBlockId }])
      const made = result?.intents.map(({ createdBlockIds: [id] = [] }) => id) ?? []
      // With an added paragraph its id is the first one made; otherwise the caret goes to the
      // start of the paragraph that was already there. The line's id is the last one in either
      // case.
      const blockId = below.length > 0 ? made[0] : next!.id
      if (!result || blockId === undefined) return
      const start = { blockId, offset: 0 }
      editor.applyChange({ type: 'selection.set', selection: { anchor: start, focus: start } })
      void editor.revealBlock(made.at(-1)!)
    },
    selectDocumentLanguage: (language) => void editor.applyChange({ type: 'document.language.set', language }),
  }
}
