/*
 * Joins the composables for bookmarks, captions, cross-references, list entries and list updates
 * into one object and adds the insertion of notes. All of them work on the same editor; the
 * bookmarks also get a separate target for their snapshot and changes. Calling it also starts a
 * watcher that closes three dialogs once references are switched off.
 */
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
  /** Its text comes next. A mark of its own takes the place of the number. */
  insertNote(kind: 'footnote' | 'endnote', customMark?: string): void
}

export function useDocxReferences(
  editor: DocxEditorController,
  target: Pick<DocxEditorController, 'snapshot' | 'applyChanges'>,
): DocxReferences {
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
    insertNote(kind, customMark) {
      const at = editor.snapshot.value.selection?.focus
      // Without a selection there is no place for the mark, and nothing happens.
      if (!at) return
      // A function, not a value: the list is read once before the change and again after it.
      const notes = () => editor.snapshot.value.document[`${kind}s`]
      const known = new Set(notes().map(({ id }) => id))
      const note = { at, body: [{ runs: [], format: {} }], ...(customMark && { customMark }) }
      editor.applyChange({ type: `${kind}.add`, ...note })
      // The new note is the one whose id was not known before. If the change added none, no note
      // is opened.
      const made = notes().find(({ id }) => !known.has(id))
      if (made) editor.openNote.value = { kind, id: made.id }
    },
    ...useDocxBookmarks(editor, target),
    ...useDocxCaptions(editor),
    ...useDocxCrossReferences(editor),
    ...useDocxListEntries(editor),
    ...useDocxListUpdates(editor),
  }
}
