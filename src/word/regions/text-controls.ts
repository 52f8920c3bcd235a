import type { CommandControls, CommandLists, ContentControl, DocxCommand, WordDocument } from '@/word/model'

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

/** Controls that were made in a piece of text, for the command that brings it into the document around it. */
export function madeControls(
  { contentControls }: Pick<WordDocument, 'contentControls'>,
  known: readonly ContentControl[],
): CommandControls {
  const made = contentControls.filter(({ id }) => !known.some((control) => control.id === id))
  return made.length > 0 ? { contentControls: made } : {}
}

type Lists = Pick<WordDocument, 'numberingDefinitions'>

/** The same for lists that were made or pasted there. */
export function madeLists({ numberingDefinitions }: Lists, { numberingDefinitions: known }: Lists): CommandLists {
  const made = numberingDefinitions.filter(({ id }) => !known.some((list) => list.id === id))
  return made.length > 0 ? { numberingDefinitions: made } : {}
}
