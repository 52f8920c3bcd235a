import { shallowRef, type ShallowRef, watch } from 'vue'
import type { HeaderFooterRegion } from '@/word/canvas'
import type { DocxEditorController } from '../editor-context'

export interface OpenNote {
  readonly kind: 'footnote' | 'endnote'
  readonly id: string
}

/** Headers, footers and notes while they are edited. */
export interface DocxRegions {
  readonly openRegion: ShallowRef<Pick<HeaderFooterRegion, 'kind' | 'sectionId'> | undefined>
  readonly openNote: ShallowRef<OpenNote | undefined>
  /** Of the section with the selection. */
  openHeaderFooter(kind: HeaderFooterRegion['kind']): void
}

export function useDocxRegions(
  editor: Pick<DocxEditorController, 'activeSection' | 'canvasDocumentKey' | 'readonlySurface'>,
): DocxRegions {
  const openRegion: DocxRegions['openRegion'] = shallowRef()
  const openNote = shallowRef<OpenNote>()
  watch([editor.canvasDocumentKey, editor.readonlySurface], () => {
    openRegion.value = undefined
    openNote.value = undefined
  })
  return {
    openRegion,
    openNote,
    openHeaderFooter: (kind) => (openRegion.value = { kind, sectionId: editor.activeSection.value.id }),
  }
}
