import type { ContentControl, DocxCommand, WordDocument } from '@/word/model'

/** Check boxes that were ticked in a piece of text, as the document around it takes them. Their signs stand in the text. */
export const tickingCommands = (
  { contentControls }: Pick<WordDocument, 'contentControls'>,
  known: readonly ContentControl[],
): DocxCommand[] =>
  contentControls.flatMap(({ id, checkBox }) => {
    const before = known.find((control) => control.id === id)?.checkBox
    const checked = checkBox?.checked === true
    if (!before || checked === (before.checked === true)) return []
    return [{ type: 'checkBox.update', target: { kind: 'contentControl', id }, checked }]
  })
