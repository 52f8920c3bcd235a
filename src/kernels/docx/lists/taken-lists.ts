import { type NumberingDefinition, paragraphsOf } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'

/** The lists whose numbers a new one can't have: also those that paragraphs name though the file has lost them. */
export function takenLists(edit: DocumentEdit): readonly NumberingDefinition[] {
  const lists: readonly NumberingDefinition[] = edit.get('numberingDefinitions')
  const known = new Set<string | undefined>([undefined, ...lists.map(({ id }) => id)])
  const lost = new Set<string>()
  for (const { listId } of [...paragraphsOf(edit.document), ...edit.get('styles')]) {
    if (!known.has(listId)) lost.add(listId!)
  }
  return [...lists, ...Array.from(lost, (id) => ({ id, kind: 'bullet' as const, levels: [] }))]
}
