/*
 * Wraps the open deck and its files as one object for recovery and versions. Its getters read the
 * current state at each access, so a holder sees later changes without a new object.
 */
import type { PersistenceArtifact } from '@/core/recovery'
import type { DeckBinding } from './deck-binding'
import type { EditorFiles } from './editor-files'

/** The presentation as recovery and versions see it. A snapshot that is opened arrives as unsaved changes. */
export interface DeckArtifact extends PersistenceArtifact {
  readonly isOpeningSnapshot: boolean
}

export function createDeckArtifact(
  deck: DeckBinding,
  files: EditorFiles,
  documentId: () => string | undefined,
  fileName: () => string,
): DeckArtifact {
  let isOpeningSnapshot = false
  return {
    format: 'pptx',
    get documentId() {
      // Blank names count as missing, so the id is never empty.
      return documentId()?.trim() || fileName().trim() || 'presentation.pptx'
    },
    get revision() {
      return deck.revision.value
    },
    get dirty() {
      return files.isDirty.value
    },
    get isOpeningSnapshot() {
      return isOpeningSnapshot
    },
    exportSnapshot: ({ signal } = {}) => files.exportFile('pptx', signal ? { signal } : {}),
    async openSnapshot(file, { signal } = {}) {
      isOpeningSnapshot = true
      try {
        await deck.open(file, signal ? { signal } : {})
      } finally {
        // Reset on failure too, or the flag would stay on for good.
        isOpeningSnapshot = false
      }
      // A failure that open only records is passed on to the caller here.
      if (deck.openError.value) throw deck.openError.value
    },
  }
}
