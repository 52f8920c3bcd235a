import { computed, type ComputedRef, shallowRef, type ShallowRef, watch } from 'vue'
import type { HeaderFooterRegion, PressedText } from '@/word/canvas'
import {
  controlIdsIn,
  findInlineNode,
  hasLockedContents,
  isFormOnly,
  resolveHeaderFooterVariant,
  type WordDocument,
} from '@/word/model'
import type { TextRegion } from '@/word/regions'
import type { DocxEditorController } from '../editor-context'

export interface OpenNote {
  readonly kind: 'footnote' | 'endnote'
  readonly id: string
  /** Where its text was pressed. */
  readonly pressed?: PressedText
}

/** Headers, footers and notes while they are edited. */
export interface DocxRegions {
  readonly openRegion: ShallowRef<Omit<HeaderFooterRegion, 'pageIndex'> | undefined>
  readonly openNote: ShallowRef<OpenNote | undefined>
  /** The note or text box that is typed in now; formats go to it. */
  readonly textRegion: ShallowRef<TextRegion | undefined>
  /** Whether the caret stands in the document's own text. Notes and text boxes take words, but no breaks, objects or notes. */
  readonly isInBody: ComputedRef<boolean>
  /**
   * What a state of the document says in the text beside the body that a person has open; it is edited apart from the
   * document. Nothing while none is open.
   */
  openText(document: WordDocument): unknown
  /** What is typed in a note, text box or bound control right now belongs into files, pages and kept work too. */
  handOverText(): void
  /** Opens one that was pressed. Of protected ones, only those open in which a form has fields. */
  activateHeaderFooter(region: HeaderFooterRegion): void
  /** The one that the page with the caret shows: a section that begins within a page has another from the next page on. */
  openHeaderFooter(kind: HeaderFooterRegion['kind']): void
}

export function useDocxRegions(
  editor: Pick<
    DocxEditorController,
    | 'activeSection'
    | 'alignBoundControls'
    | 'canvasDocumentKey'
    | 'editedShape'
    | 'isTextProtected'
    | 'laidOutDocument'
    | 'pageStatus'
    | 'readonlySurface'
    | 'snapshot'
  >,
): DocxRegions {
  const openRegion: DocxRegions['openRegion'] = shallowRef()
  const openNote = shallowRef<OpenNote>()
  const textRegion = shallowRef<TextRegion>()
  watch([editor.canvasDocumentKey, editor.readonlySurface], () => {
    openRegion.value = undefined
    openNote.value = undefined
    textRegion.value = undefined
  })
  return {
    openRegion,
    openNote,
    textRegion,
    isInBody: computed(() => !!editor.snapshot.value.selection && !textRegion.value),
    openText(document) {
      const [note, shape] = [openNote.value, editor.editedShape.value]
      // They are changed together, in a dialog.
      if (openRegion.value) return document.sections.map(({ id, header, footer }) => ({ id, header, footer }))
      if (note) return document[`${note.kind}s`].find(({ id }) => id === note.id) ?? 'gone'
      if (!shape) return undefined
      const node = findInlineNode(document, shape.nodeId)?.node
      if (node?.type !== 'inlineDrawing') return node ?? 'gone'
      const { text, textBlocks } = node.elements.find(({ id }) => id === shape.elementId) ?? {}
      return { text, textBlocks }
    },
    handOverText() {
      textRegion.value?.handOver()
      editor.alignBoundControls()
    },
    activateHeaderFooter(region) {
      const { sections, contentControls } = editor.snapshot.value.document
      const index = sections.findIndex(({ id }) => id === region.sectionId)
      const { content = [] } = resolveHeaderFooterVariant(sections, index, region.kind, region.variant)
      const inside = controlIdsIn(content)
      const isFilledIn = isFormOnly(editor.snapshot.value.document) && !editor.readonlySurface.value
      const hasFields = contentControls.some((control) => inside.has(control.id) && !hasLockedContents(control))
      if (!editor.isTextProtected.value || (isFilledIn && hasFields)) openRegion.value = region
    },
    openHeaderFooter(kind) {
      const page = editor.laidOutDocument.value?.pages[editor.pageStatus.value.current - 1]
      const { id: sectionId } = page?.section ?? editor.activeSection.value
      openRegion.value = { kind, sectionId, variant: page?.headerFooterVariants[kind] ?? 'default' }
    },
  }
}
