/*
 * Brings the fields and generated lists of a document up to date in one command. Fields go first,
 * in two passes that split off REF fields, then the side fields, and last the lists, if asked for,
 * each through the function that UPDATES holds for its kind. All steps work on the same edit.
 */
import { collectGeneratedLists, type FieldNode, fieldTypeOf, type GeneratedList } from '@/word/model'
import type { DocumentEdit } from '../edit/document-edit'
import { updateAuthorities } from './authorities'
import { bibliographies, updateBibliography } from './citations'
import { updateContents } from './contents'
import type { CommandFamily } from './family'
import { updateFields, updateSideFields } from './fields'
import { updateIndex } from './indexes'

type Update = (edit: DocumentEdit, list: GeneratedList, isDirty?: boolean) => void

const UPDATES: Readonly<Record<GeneratedList['kind'], Update>> = {
  tableOfContents: updateContents,
  listOfFigures: updateContents,
  listOfTables: updateContents,
  index: updateIndex,
  tableOfAuthorities: updateAuthorities,
  // The third argument stops here, so markDirty has no bearing on how a bibliography is updated.
  bibliography: (edit, list) => updateBibliography(edit, list),
}

export const updateCommands = {
  'field.updateAll'(edit, { includeGeneratedLists, markDirty }) {
    edit.isTracked = false
    // Text that is repeated elsewhere has its new numbers first.
    const repeatsText = (field: FieldNode) => fieldTypeOf(field) === 'REF'
    updateFields(edit, (field) => !repeatsText(field))
    updateFields(edit, repeatsText)
    updateSideFields(edit, () => true)
    if (includeGeneratedLists) {
      // Collected before the loop, so the check rests on the ids from before any list was
      // rewritten.
      const own = new Set(bibliographies(edit).map((list) => list.id))
      for (const list of collectGeneratedLists(edit.document)) {
        // Other programs keep their own lists of works.
        if (list.kind !== 'bibliography' || own.has(list.id)) UPDATES[list.kind](edit, list, markDirty)
      }
    }
    if (markDirty) edit.set('metadata', { ...edit.get('metadata'), layoutDirty: true })
  },
} satisfies CommandFamily
