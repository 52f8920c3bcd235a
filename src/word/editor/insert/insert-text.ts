import { type DocxCommand, orderSelection, type WordDocument, type WordSelection } from '@/word/model'
import type { DocxEditorController } from '../editor-context'
import { isCollapsed } from '../formatting/text-formatting'

/** Puts text in the place of what is selected. */
export function replaceSelectionCommands(
  document: WordDocument,
  selection: WordSelection,
  text: string,
): readonly DocxCommand[] {
  const { start } = orderSelection(document, selection)
  return [
    ...(isCollapsed(selection) ? [] : [{ type: 'text.delete', range: selection } satisfies DocxCommand]),
    { type: 'text.insert', at: start, text },
  ]
}

export interface InsertText {
  insertTextAtSelection(text: string): void
  insertHorizontalLine(): void
  selectDocumentLanguage(language: string): void
}

export function useDocxInsertText(
  editor: Pick<DocxEditorController, 'snapshot' | 'applyChange' | 'revealBlock'>,
  target: Pick<DocxEditorController, 'snapshot' | 'applyChanges'>,
): InsertText {
  return {
    insertTextAtSelection(text) {
      const { document, selection } = target.snapshot.value
      if (!selection || selection.kind === 'table' || selection.kind === 'object') return
      target.applyChanges(replaceSelectionCommands(document, selection, text), { source: 'user' })
    },
    insertHorizontalLine() {
      const { selection } = editor.snapshot.value
      if (!selection) return
      const result = editor.applyChange({
        type: 'horizontalLine.insert',
        afterBlockId: selection.anchor.blockId,
      })
      const line = result?.intents[0]?.createdBlockIds?.[0]
      if (line !== undefined) void editor.revealBlock(line)
    },
    selectDocumentLanguage: (language) => void editor.applyChange({ type: 'document.language.set', language }),
  }
}
