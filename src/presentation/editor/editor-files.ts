/*
 * Saves a deck as a presentation or a PDF, and hands chosen slides or a picture of them to the
 * host. The shared document files do the general work and call `write` for the bytes; the
 * functions added here reuse their `exportFile`, `baseName` and `attempt`. Typed text has to reach
 * the deck before anything is read from it, so paths that bypass the shared export call
 * `finishTyping` themselves. Diagnostics of a save wait in a variable between `write` and
 * `onSaved`.
 */
import { officeMacroEnabledExtensionForMimeType } from '@/ooxml'
import { requestFileDelivery } from '@/core/host'
import type { PdfExportResult } from '@/graphics/page-pdf'
import type { FontResolver } from '@/text/fonts'
import { type DocumentFiles, useDocumentFiles } from '@/ui/document'
import type { EditorAction } from '../model'
import { loadSlideCapture, type SlideCaptureOptions } from '../render'
import { applyEditorActions, openPptxEditing, pptxBlob, type SaveDiagnostic } from '../session'
import type { DeckBinding } from './deck-binding'
import { exportSlidesAsPdf } from './output/slides-pdf'

export const EXPORT_FORMATS = ['pptx', 'pdf'] as const
export type ExportFormat = (typeof EXPORT_FORMATS)[number]

export interface PdfOptions {
  readonly fontResolver?: FontResolver
  readonly signal?: AbortSignal
}

export interface EditorFiles extends DocumentFiles<ExportFormat> {
  /** With the number of pages, and what looks otherwise than on the slides. */
  exportPdf(options?: PdfOptions): Promise<PdfExportResult>
  /** A presentation with these slides alone. */
  exportSlides(slideIds: readonly string[]): Promise<Blob>
  /** Gives the chosen slides, or a picture of a slide or of elements on it, to the workspace. */
  deliverSlides(slideIds: readonly string[]): Promise<void>
  deliverPicture(slideId: string, options: Pick<SlideCaptureOptions, 'elementIds'>): Promise<void>
}

const ENDING = /\.(?:pptx|pptm|ppsx|ppsm|potx|potm)$/i

export interface EditorFilesOptions {
  readonly deck: DeckBinding
  readonly fileName: () => string
  readonly fontResolver: () => FontResolver | undefined
  /** Something is typed that isn't in the deck yet. */
  readonly isTyping: () => boolean
  readonly finishTyping: () => void
  readonly onSaved: (file: Blob, diagnostics: readonly SaveDiagnostic[]) => void
  readonly onFailure: (error: Error) => void
}

export function useEditorFiles(options: EditorFilesOptions): EditorFiles {
  const { deck, fileName, fontResolver, isTyping, finishTyping, onFailure } = options
  // Set by `write` and read by `onSaved`, because the shared files pass on the file alone.
  let diagnostics: readonly SaveDiagnostic[] = []
  const files: DocumentFiles<ExportFormat> = useDocumentFiles<ExportFormat>({
    nativeFormat: 'pptx',
    state() {
      // Read only for its dependency: the session's ref alone doesn't tell of edits, and the state
      // would not be worked out anew.
      void deck.revision.value
      const { value: session } = deck.session
      return session && { session, stateId: session.getStateId() }
    },
    isTyping,
    fileName,
    openedFile: deck.openedFile,
    ending: ENDING,
    nameless: 'presentation',
    // Slide shows and templates stay what they are.
    endingOf: (file, format) =>
      format === 'pptx'
        ? (officeMacroEnabledExtensionForMimeType(file.type) ?? ENDING.exec(fileName())?.[0].toLowerCase())
        : undefined,
    finishTyping,
    onSaved: (file) => options.onSaved(file, diagnostics),
    onFailure,
    async write(format, options) {
      if (format === 'pdf' && deck.document.value) return (await makePdf(options)).blob
      // Comes before the check for a session, so such a file goes out as it is, without one.
      if (deck.giantFile.value) return deck.giantFile.value
      const { value: session } = deck.session
      if (!session) throw new Error('PptxEditor is not ready')
      const saved = await session.saveInSteps(options.signal)
      diagnostics = saved.diagnostics
      return pptxBlob(saved.bytes)
    },
  })

  // A resolver in the options wins over the editor's. Without a document this throws at once,
  // which the async callers turn into a rejection.
  function makePdf({ fontResolver: own, ...exportOptions }: PdfOptions = {}): Promise<PdfExportResult> {
    if (!deck.document.value) throw new Error('No presentation is loaded')
    const resolver = own ?? fontResolver()
    return exportSlidesAsPdf(deck.document.value, deck.parts.value!, {
      ...exportOptions,
      title: files.baseName(),
      ...(resolver && { fontResolver: resolver }),
    })
  }

  // Writes the whole deck to a file, opens that as a separate copy and deletes the other slides
  // there, so the open deck and its undo steps aren't touched.
  async function exportSlides(slideIds: readonly string[]): Promise<Blob> {
    // The file may have other names for them.
    const places = new Set(slideIds.map(placeOf))
    const file = await files.exportFile()
    const copy = await openPptxEditing(file)
    try {
      const { slides, slideShow, sections = [] } = copy.peekDocument()
      const others = slides.filter((_, index) => !places.has(index))
      // An unknown slide has place -1, which matches no index. With places 0 and 2 of three
      // slides, the one at 1 goes; if no place matches, all three would go, hence the error.
      if (others.length === slides.length) throw new Error('Select at least one slide to export.')
      const actions: EditorAction[] = others.map(({ id }) => ({ type: 'deleteSlide', slideId: id }))
      const gone = new Set(others.map(({ id }) => id))
      for (const { id, slideIds } of sections) {
        // A section goes only when all of its slides do, or when it had none, since `every` is
        // true for an empty list. The ids are those of the copy.
        if (slideIds.every((slideId) => gone.has(slideId))) actions.push({ type: 'deleteSection', sectionId: id })
      }
      // Whoever gets them sees all of them, whatever the show of the whole presentation leaves out.
      if (others.length > 0 && slideShow && (slideShow.showSlides ?? 'all') !== 'all') {
        const { mode, loop, useTimings } = slideShow
        // Carries over just the settings that differ from being unset; `useTimings` matters only
        // when it is false.
        const settings = { ...(mode && { mode }), ...(loop && { loop }), ...(useTimings === false && { useTimings }) }
        actions.push({ type: 'updateSlideShow', settings: { ...settings, showSlides: 'all' } })
      }
      if (actions.length > 0) applyEditorActions(copy, actions)
      return pptxBlob(copy.saveBytes().bytes)
    } finally {
      // The copy is released after a failure as well.
      copy.dispose()
    }
  }
  const placeOf = (slideId: string) => deck.document.value?.slides.findIndex(({ id }) => id === slideId) ?? -1
  // Counted from 1; a slide that is no longer there gives 0.
  const numberOf = (slideId: string) => placeOf(slideId) + 1

  return {
    ...files,
    async exportPdf(pdfOptions) {
      // This path doesn't pass through the shared export, so the last typed words would be missing
      // without this.
      finishTyping()
      return makePdf(pdfOptions)
    },
    exportSlides,
    deliverSlides: (slideIds) =>
      files.attempt(async () => {
        const blob = await exportSlides(slideIds)
        // Sorted as numbers, in the order of the deck: choosing slide 10 and then 2 names the file
        // with "2, 10".
        const numbers = slideIds.map(numberOf).toSorted((a, b) => a - b)
        await requestFileDelivery({
          blob,
          fileName: `${files.baseName()} ${numbers.join(', ').slice(0, 40)}.pptx`,
          intent: 'export',
        })
      }),
    deliverPicture: (slideId, options) =>
      files.attempt(async () => {
        finishTyping()
        // The slide as it is now: it may change, or go, until the picture is drawn.
        const { value: document } = deck.document
        // Document, parts and file name are all taken before the first await, so they belong to
        // the same moment.
        const { value: parts } = deck.parts
        const fileName = `${files.baseName()} ${numberOf(slideId)}.png`
        const { captureSlide } = await loadSlideCapture()
        // The scale stands behind the spread options, so it is 2 whatever they hold.
        const { blob } = await captureSlide(document!, slideId, parts!, { ...options, scale: 2 })
        await requestFileDelivery({ blob, fileName, intent: 'export' })
      }),
  }
}
