import type { CommandControls, CommandLists } from '@/word/model'
import type { DocumentEdit } from './document-edit'

/** Takes over the content controls that text beside the body brings with it. Those that are known stay as they are. */
export function bringControls(edit: DocumentEdit, { contentControls = [] }: CommandControls): void {
  const known = edit.get('contentControls')
  const added = contentControls.filter(({ id }) => !known.some((control) => control.id === id))
  if (added.length > 0) edit.set('contentControls', [...known, ...added])
}

/** The same for its lists. */
export function bringLists(edit: DocumentEdit, { numberingDefinitions = [] }: CommandLists): void {
  const known = edit.get('numberingDefinitions')
  const added = numberingDefinitions.filter(({ id }) => !known.some((list) => list.id === id))
  if (added.length === 0) return
  edit.set('numberingDefinitions', [...known, ...added])
  for (const { id } of added) edit.affected.add(`numbering:${id}`)
}
