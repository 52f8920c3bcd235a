/*
 * Wraps the editor in getters that read it at each access, so an artifact made once keeps telling
 * the current id, revision and dirty state; only the opening flag is held here.
 */
import type { PersistenceArtifact } from '@/core/recovery'
import type { DocxEditorController } from '../editor-context'

/** The document as recovery and versions see it. A snapshot that is opened arrives as unsaved changes. */
export interface DocxArtifact extends PersistenceArtifact {
  readonly isOpeningSnapshot: boolean
}

export function createDocxArtifact(
  editor: Pick<DocxEditorController, 'props' | 'editorFileName' | 'snapshot' | 'controller' | 'loadSource'>,
): DocxArtifact {
  let isOpeningSnapshot = false
  return {
    format: 'docx',
    // An id of only spaces trims to an empty string, so `||` moves on to the file name where `??`
    // would keep it.
    get documentId() {
      return editor.props.documentId?.trim() || editor.editorFileName.value
    },
    get revision() {
      return editor.snapshot.value.revision
    },
    get dirty() {
      return editor.snapshot.value.dirty
    },
    get isOpeningSnapshot() {
      return isOpeningSnapshot
    },
    exportSnapshot: (options) => editor.controller.preview(options),
    async openSnapshot(file, { signal } = {}) {
      isOpeningSnapshot = true
      try {
        await editor.loadSource(
          file,
          { restoreAsDraft: true, ...(signal ? { signal } : {}) },
          { throwOnError: true, preserveHiddenText: true },
        )
      } finally {
        // Cleared after a rejected load too, or the flag would stay true with nothing being
        // opened.
        isOpeningSnapshot = false
      }
    },
  }
}
