import { toDataUrl } from '@/ooxml'
import { type PptxDeckSelection, type PptxDocument, pptxPictureMediaPath } from '../../model'
import { pptxBlob } from '../../session'
import type { DeckFile } from '../commands/content-import'
import type { EditorFiles } from '../editor-files'
import type { PresentationEditor } from '../editor-context'
import { type DeckLocator, type LocatorHighlight, showLocator } from './locator'
import { drawForPicture } from './start-page-picture'

export interface InsertSlidesOptions {
  /** Places in the given file, from 0; all unless given. */
  readonly slideIndexes?: readonly number[]
  /** Their own look is kept unless they take that of this presentation. */
  readonly formatting?: 'useDestinationTheme' | 'keepSource'
  /** Where they go; behind the current slide unless given. */
  readonly index?: number
  readonly signal?: AbortSignal
}

/** For bytes that come without a type. */
const SIGNATURES: readonly (readonly [type: string, start: string])[] = [
  ['image/png', '89504e47'],
  ['image/jpeg', 'ffd8ff'],
  ['image/gif', '47494638'],
  ['image/bmp', '424d'],
]
function pictureTypeOf(bytes: Uint8Array): string | undefined {
  const start = Array.from(bytes.subarray(0, 12), (byte) => byte.toString(16).padStart(2, '0')).join('')
  if (start.startsWith('52494646') && start.startsWith('57454250', 16)) return 'image/webp'
  return SIGNATURES.find(([, signature]) => start.startsWith(signature))?.[0]
}

export interface SlideExportTarget {
  readonly document: PptxDocument
  readonly slideIndexes: readonly number[]
  readonly slideIds: readonly string[]
}

/** What hosts do with the open presentation. Slides are counted from 0 here. */
export function createDeckInterface(
  editor: PresentationEditor,
  files: Pick<EditorFiles, 'exportFile' | 'exportPdf' | 'exportSlides'>,
) {
  const { deck, imports, regions, run, selection, view } = editor
  const document = () => {
    const { value } = deck.document
    if (!value) throw new Error('No presentation is loaded')
    return value
  }
  const writable = () => {
    const value = document()
    if (!deck.isEditable.value) throw new Error('The presentation is read-only')
    return value
  }
  const idsAt = (indexes: readonly number[]) => {
    const { slides } = document()
    return indexes.map((index) => {
      const slide = slides[index]
      if (!slide) throw new RangeError(`Slide index out of range: ${index}`)
      return slide.id
    })
  }
  const selectedIndexes = () => {
    const chosen = new Set(selection.slideIds.value)
    return (deck.document.value?.slides ?? []).flatMap(({ id }, index) => (chosen.has(id) ? [index] : []))
  }
  function reveal({ slideId, elementIds = [] }: Partial<PptxDeckSelection>) {
    if (slideId !== undefined && slideId !== selection.slide.value?.id) selection.selectSlide(slideId)
    selection.select(elementIds, { single: true })
  }
  return {
    getDocument: () => deck.document.value ?? null,
    getSelection: () => selection.record.value,
    run,
    reveal,
    /** False when there is no such place. */
    revealSelection(place: Partial<PptxDeckSelection>): boolean {
      const slide = deck.document.value?.slides.find(({ id }) => id === (place.slideId ?? selection.slide.value?.id))
      const isThere = !!slide && (place.elementIds ?? []).every((id) => slide.elements.some((one) => one.id === id))
      if (isThere) reveal(place)
      return isThere
    },
    scrollElement: () => view.scroller.value,
    drawForPicture: () => drawForPicture(editor),
    exportCollaborationState: () => deck.session.value?.exportCollaborationState(),
    exportSnapshot: () => files.exportFile(),
    getSelectedSlideIndexes: selectedIndexes,
    /** The first one is shown. Without any, only the slide that is shown stays selected. */
    setSelectedSlideIndexes(indexes: readonly number[]): void {
      const ids = idsAt(indexes)
      selection.clear()
      const { value: shown } = selection.slide
      selection.selectSlides(ids.length || !shown ? ids : [shown.id])
    },
    setSlidesHidden(indexes: readonly number[], hidden: boolean): void {
      const ids = idsAt(indexes)
      if (!ids.length) return
      writable()
      deck.run(ids.map((slideId) => ({ type: 'updateSlideVisibility', slideId, hidden })))
    },
    /** Answers the ids of the new slides. */
    insertSlides(source: DeckFile, { formatting, ...options }: InsertSlidesOptions = {}): Promise<readonly string[]> {
      writable()
      return imports.reuseSlides(source, formatting === 'useDestinationTheme' ? 'destination' : 'source', options)
    },
    applyTheme(source: DeckFile): Promise<void> {
      writable()
      return imports.applyTheme(source)
    },
    exportPdf: files.exportPdf,
    /** One presentation of these slides; the selected ones unless given. */
    exportSlides: async (indexes: readonly number[] = selectedIndexes()): Promise<Blob> =>
      files.exportSlides(idsAt(indexes)),
    /** A presentation for each of the slides; the selected ones unless given. */
    async exportSlidesIndividually(indexes: readonly number[] = selectedIndexes()): Promise<readonly Blob[]> {
      const made: Blob[] = []
      for (const id of idsAt(indexes)) made.push(await files.exportSlides([id]))
      return made
    },
    /** Which slides an export would take now, and the deck that they are of. */
    captureSlideExportTarget(indexes: readonly number[] = selectedIndexes()): SlideExportTarget {
      return { document: document(), slideIndexes: indexes, slideIds: idsAt(indexes) }
    },
    /** New bytes for a picture of the file, wherever it is shown. */
    async replacePictureMedia(slideId: string, elementId: string, picture: Blob): Promise<void> {
      const { value: session } = deck.session
      const slide = writable().slides.find(({ id }) => id === slideId)
      if (!slide) throw new Error(`Slide not found: ${slideId}`)
      const element = slide.elements.find(({ id }) => id === elementId)
      if (!element) throw new Error(`Element not found: ${elementId}`)
      const mediaPath = pptxPictureMediaPath(element)
      if (mediaPath === undefined) {
        const message = 'That element carries no imported media part, so its bytes cannot be replaced in place'
        throw new Error(`${message}: ${elementId}`)
      }
      const bytes = new Uint8Array(await picture.arrayBuffer())
      const type = picture.type.startsWith('image/') ? picture.type : pictureTypeOf(bytes)
      if (!type) throw new Error("replacePictureMedia needs an image: the content's type is unknown")
      if (deck.session.value !== session) return
      deck.run([{ type: 'replacePictureMedia', slideId, elementId, mediaPath, src: toDataUrl(bytes, type) }])
    },
    /** The presentation as it was opened. */
    getSourceDocument: () => deck.original.value?.document,
    getSourcePackage(): Blob | undefined {
      const { source } = deck.original.value ?? {}
      return source === undefined || source instanceof Blob ? source : pptxBlob(new Uint8Array(source))
    },
    /** False when there is no such place. */
    scrollToLocator(locator: DeckLocator, highlights?: readonly LocatorHighlight[]): boolean {
      const isThere = showLocator(deck.document.value, selection, locator, highlights)
      if (isThere) regions.isSorting.value = false
      return isThere
    },
  }
}
