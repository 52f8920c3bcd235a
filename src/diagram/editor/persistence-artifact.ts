/*
 * Gives recovery and versions a live view of the drawing: the getters read the current state at
 * each access, and snapshots go out and come in as files.
 */
import type { PersistenceArtifact } from '@/core/recovery'
import type { DrawingBinding } from './drawing-binding'
import type { EditorFiles } from './editor-files'

/** The drawing as recovery and versions see it. A snapshot that is opened arrives as unsaved changes. */
export interface DrawingArtifact extends PersistenceArtifact {
  readonly isOpeningSnapshot: boolean
}

export function createDrawingArtifact(
  drawing: DrawingBinding,
  files: EditorFiles,
  documentId: () => string | undefined,
  fileName: () => string,
): DrawingArtifact {
  let isOpeningSnapshot = false
  return {
    format: 'vsdx',
    get documentId() {
      // Blank names count as missing, so the id is never empty.
      return documentId()?.trim() || fileName().trim() || 'Drawing.vsdx'
    },
    get revision() {
      return drawing.revision.value
    },
    get dirty() {
      return files.isDirty.value
    },
    get isOpeningSnapshot() {
      return isOpeningSnapshot
    },
    exportSnapshot: ({ signal } = {}) => files.exportFile('vsdx', signal ? { signal } : {}),
    async openSnapshot(file, { signal } = {}) {
      // Raised only while the drawing opens; the finally block lowers it after a failure, too.
      isOpeningSnapshot = true
      try {
        await drawing.open(file, signal ? { signal } : {})
      } finally {
        isOpeningSnapshot = false
      }
      // An open that settles can still have left an error behind, which callers get as a
      // rejection.
      if (drawing.openError.value) throw drawing.openError.value
    },
  }
}
