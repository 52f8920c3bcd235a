import { computed, type ComputedRef, shallowRef } from 'vue'
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { type FileDeliveryIntent, requestFileDelivery } from '@/core/host'
import type { FontResolver } from '@/text/fonts'
import { exportVsdxPageImage, resolveVsdxPageImageExportPage } from '../render'
import { exportVsdxSession } from '../session'
import type { DrawingBinding } from './drawing-binding'

export type ExportFormat = 'vsdx' | 'pdf' | 'png' | 'svg'

export interface SaveOptions {
  readonly signal?: AbortSignal
  /** Takes the file; what it does is awaited before the drawing counts as saved. */
  readonly deliver?: (file: Blob) => unknown
}

/** Writes the drawing to files, and knows whether its content is in one. */
export interface EditorFiles {
  readonly isDirty: ComputedRef<boolean>
  /** What is open now counts as kept, or as changed. */
  markSaved(isSaved?: boolean): void
  /** "png" and "svg" give a picture of the page on the stage. */
  exportFile(format?: string, options?: { readonly signal?: AbortSignal }): Promise<Blob>
  saveFile(options?: SaveOptions): Promise<Blob>
  /** Gives the file to the workspace, or to the browser's downloads. */
  deliver(format: ExportFormat, intent: FileDeliveryIntent): Promise<void>
}

const ENDING = /\.(?:vsdx|vsdm|vstx|vstm|vssx|vssm)$/i

export interface EditorFilesOptions {
  readonly drawing: DrawingBinding
  readonly pageId: () => number | undefined
  readonly fileName: () => string
  readonly fontResolver: () => FontResolver | undefined
  /** What is still being typed belongs into the file. */
  readonly finishTyping: () => void
  readonly onSaved: () => void
}

export function useEditorFiles(options: EditorFilesOptions): EditorFiles {
  const { drawing, pageId, fileName, finishTyping, onSaved } = options
  const savedState = shallowRef<number>()
  const live = () => {
    const { value } = drawing.session
    if (!value) throw new Error('VSDX editor has no open document')
    return value
  }
  const baseName = () => fileName().replace(ENDING, '') || 'Drawing'

  async function exportFile(format = 'vsdx', { signal }: { readonly signal?: AbortSignal } = {}): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    finishTyping()
    const session = live()
    const abort = signal ? { signal } : {}
    if (format === 'pdf') {
      const { exportDrawingAsPdf } = await import('./output/drawing-pdf')
      const fontResolver = options.fontResolver()
      return exportDrawingAsPdf(session.peekPages(), {
        title: baseName(),
        ...(fontResolver && { fontResolver }),
        ...abort,
      })
    }
    if (format === 'png' || format === 'svg') {
      const page = resolveVsdxPageImageExportPage(session.peekPages(), pageId() ?? -1)
      const scale = format === 'png' ? 2 : 1
      return exportVsdxPageImage(page, { format, width: Math.round(page.width * scale), ...abort })
    }
    if (format !== 'vsdx') throw new Error(`VSDX export format ${format} is not supported`)
    const { data } = await exportVsdxSession(session)
    throwIfEditorTaskAborted(signal)
    return data
  }

  /** Changes made meanwhile keep the drawing unsaved. */
  async function saveBy(deliver: ((file: Blob) => unknown) | undefined, signal?: AbortSignal): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    finishTyping()
    const session = live()
    const state = session.getStateId()
    const file = await exportFile('vsdx', signal ? { signal } : {})
    const isKept = (await deliver?.(file)) !== false
    throwIfEditorTaskAborted(signal)
    if (isKept && drawing.session.value === session) {
      savedState.value = state
      if (session.getStateId() === state) onSaved()
    }
    return file
  }

  return {
    isDirty: computed(() => {
      void drawing.revision.value
      const { value: session } = drawing.session
      return session !== undefined && session.getStateId() !== savedState.value
    }),
    markSaved: (isSaved = true) => (savedState.value = isSaved ? drawing.session.value?.getStateId() : undefined),
    exportFile,
    saveFile: ({ signal, deliver } = {}) => saveBy(deliver, signal),
    async deliver(format, intent) {
      const send = async (blob: Blob) => {
        // Drawings with macros, templates and stencils stay what they are.
        const own = ENDING.exec(fileName())?.[0].slice(1).toLowerCase() ?? 'vsdx'
        const extension = format === 'vsdx' ? own : format
        const isDownload = await requestFileDelivery({ blob, fileName: `${baseName()}.${extension}`, intent })
        // A browser doesn't tell whether a download was kept.
        return !isDownload
      }
      if (format === 'vsdx' && intent !== 'export') await saveBy(send)
      else await send(await exportFile(format))
    },
  }
}
