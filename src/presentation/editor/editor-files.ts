import { ref, type Ref } from 'vue'
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { type FileDeliveryIntent, requestFileDelivery } from '@/core/host'
import { officeMacroEnabledExtensionForMimeType } from '@/ooxml'
import type { FontResolver } from '@/text/fonts'
import { loadSlideCapture, type SlideCaptureOptions } from '../render'
import { applyEditorActions, openPptxEditing, pptxBlob, type SaveDiagnostic } from '../session'
import type { DeckBinding } from './deck-binding'
import { exportSlidesAsPdf } from './output/slides-pdf'

export type ExportFormat = 'pptx' | 'pdf'

export interface SaveOptions {
  readonly signal?: AbortSignal
  /** Takes the file; what it does is awaited before the presentation counts as saved. */
  readonly deliver?: (file: Blob) => unknown
}

/** Writes the presentation to files, and knows whether its last change is in one. */
export interface EditorFiles {
  readonly isDirty: Ref<boolean>
  exportFile(format?: string, options?: { readonly signal?: AbortSignal }): Promise<Blob>
  saveFile(options?: SaveOptions): Promise<Blob>
  /** A presentation with these slides alone. */
  exportSlides(slideIds: readonly string[]): Promise<Blob>
  /** Gives the chosen slides, or a picture of a slide or of elements on it, to the workspace. */
  deliverSlides(slideIds: readonly string[]): Promise<void>
  deliverPicture(slideId: string, options: Pick<SlideCaptureOptions, 'elementIds'>): Promise<void>
  /** Gives the file to the workspace, or to the browser's downloads. */
  deliver(format: ExportFormat, intent: FileDeliveryIntent): Promise<void>
}

const ENDING = /\.(?:pptx|pptm|ppsx|ppsm|potx|potm)$/i

export function useEditorFiles(
  deck: DeckBinding,
  fileName: () => string,
  fontResolver: () => FontResolver | undefined,
  /** What is still being typed belongs into the file. */
  finishTyping: () => void,
  onSaved: (diagnostics: readonly SaveDiagnostic[]) => void,
): EditorFiles {
  const isDirty = ref(false)
  const live = () => {
    const { value } = deck.session
    if (!value) throw new Error('PptxEditor is not ready')
    return value
  }

  async function exportFile(format = 'pptx', { signal }: { readonly signal?: AbortSignal } = {}): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    finishTyping()
    if (format === 'pdf' && deck.document.value) {
      const resolver = fontResolver()
      return exportSlidesAsPdf(deck.document.value, deck.parts.value!, {
        title: baseName(),
        ...(resolver && { fontResolver: resolver }),
        ...(signal && { signal }),
      })
    }
    return deck.giantFile.value ?? pptxBlob(live().saveBytes().bytes)
  }

  /** Saved only when neither the presentation nor its revision moved on in the meantime. */
  async function saveBy(deliver: ((file: Blob) => unknown) | undefined, signal?: AbortSignal): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    finishTyping()
    const session = live()
    const revision = session.getRevision()
    const { bytes, diagnostics } = session.saveBytes()
    const file = pptxBlob(bytes)
    const isKept = (await deliver?.(file)) !== false
    throwIfEditorTaskAborted(signal)
    if (isKept && deck.session.value === session && session.getRevision() === revision) {
      isDirty.value = false
      onSaved(diagnostics)
    }
    return file
  }

  async function exportSlides(slideIds: readonly string[]): Promise<Blob> {
    const file = await exportFile()
    const chosen = new Set(slideIds)
    const copy = await openPptxEditing(file)
    try {
      const others = copy.peekDocument().slides.filter(({ id }) => !chosen.has(id))
      if (others.length === copy.peekDocument().slides.length) throw new Error('Select at least one slide to export.')
      if (others.length)
        applyEditorActions(
          copy,
          others.map(({ id }) => ({ type: 'deleteSlide', slideId: id })),
        )
      return pptxBlob(copy.saveBytes().bytes)
    } finally {
      copy.dispose()
    }
  }
  const numberOf = (slideId: string | undefined) =>
    (deck.document.value?.slides.findIndex(({ id }) => id === slideId) ?? 0) + 1

  const baseName = () => fileName().replace(ENDING, '') || 'presentation'

  return {
    isDirty,
    exportFile,
    exportSlides,
    async deliverSlides(slideIds) {
      const blob = await exportSlides(slideIds)
      const numbers = slideIds.map(numberOf).toSorted((a, b) => a - b)
      await requestFileDelivery({
        blob,
        fileName: `${baseName()} ${numbers.join(', ').slice(0, 40)}.pptx`,
        intent: 'export',
      })
    },
    async deliverPicture(slideId, options) {
      finishTyping()
      const { captureSlide } = await loadSlideCapture()
      const { blob } = await captureSlide(deck.document.value!, slideId, deck.parts.value!, { ...options, scale: 2 })
      await requestFileDelivery({ blob, fileName: `${baseName()} ${numberOf(slideId)}.png`, intent: 'export' })
    },
    saveFile: ({ signal, deliver } = {}) => saveBy(deliver, signal),
    async deliver(format, intent) {
      const send = async (blob: Blob) => {
        // Slide shows and templates stay what they are.
        const ending = ENDING.exec(fileName())?.[0].slice(1)
        const own = officeMacroEnabledExtensionForMimeType(blob.type)?.replace(/^\./, '') ?? ending ?? 'pptx'
        const extension = format === 'pdf' ? 'pdf' : own
        const isDownload = await requestFileDelivery({ blob, fileName: `${baseName()}.${extension}`, intent })
        // A browser doesn't tell whether a download was kept.
        return !isDownload
      }
      if (format === 'pptx' && intent !== 'export' && !deck.giantFile.value) await saveBy(send)
      else await send(await exportFile(format))
    },
  }
}
