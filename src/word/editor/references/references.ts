import { watch } from 'vue'
import type { DocxEditorController } from '../editor-context'
import { type DocxBookmarks, useDocxBookmarks } from './bookmarks'
import { type DocxCaptions, useDocxCaptions } from './captions'
import { type DocxCrossReferences, useDocxCrossReferences } from './cross-references'
import { type DocxListEntries, useDocxListEntries } from './entries'
import { type DocxListUpdates, useDocxListUpdates } from './list-updates'

/** Notes, links, bookmarks, captions and cross-references. */
export interface DocxReferences
  extends DocxBookmarks, DocxCaptions, DocxCrossReferences, DocxListEntries, DocxListUpdates {
  insertNote(kind: 'footnote' | 'endnote'): void
}

export function useDocxReferences(editor: DocxEditorController): DocxReferences {
  // A host that switches references off finds none of their dialogs open.
  watch(
    () => editor.props.references === false,
    (isOff) => {
      if (!isOff) return
      editor.crossReferenceOpen.value = false
      editor.citationBuilderOpen.value = false
      editor.listUpdateOpen.value = false
    },
  )
  return {
    insertNote(kind) {
      const at = editor.snapshot.value.selection?.focus
      if (!at) return
      const notes = () => editor.snapshot.value.document[`${kind}s`]
      const known = new Set(notes().map(({ id }) => id))
      editor.dispatchLegacyCommand({ type: `${kind}.add`, at, body: [{ runs: [], format: {} }] })
      const made = notes().find(({ id }) => !known.has(id))
      // Its text comes next.
      if (made) editor.openNote.value = { kind, id: made.id }
    },
    ...useDocxBookmarks(editor),
    ...useDocxCaptions(editor),
    ...useDocxCrossReferences(editor),
    ...useDocxListEntries(editor),
    ...useDocxListUpdates(editor),
  }
}
