/*
 * Tells the shared file helper how a drawing is named, which state it is in, and how each export
 * format is written. `state` pairs the session with its state id, and `write` makes the data: PDF
 * from the session's pages, a picture from one page, and VSDX from the session itself.
 */
import type { FontResolver } from '@/text/fonts'
import { fetchedAhead } from '@/ui/base'
import { type DocumentFiles, useDocumentFiles } from '@/ui/document'
import { exportVsdxPageImage, resolveVsdxPageImageExportPage } from '../render'
import { exportVsdxSession } from '../session'
import type { DrawingBinding } from './drawing-binding'

/** "png" and "svg" give a picture of the page on the stage. */
export const EXPORT_FORMATS = ['vsdx', 'pdf', 'png', 'svg'] as const
export type ExportFormat = (typeof EXPORT_FORMATS)[number]
export type EditorFiles = DocumentFiles<ExportFormat>

/**
 * Matched at the end of the name in upper or lower case: `Plan.VSDM` gives `.vsdm` for the native
 * format, and a name without such an ending gives none.
 */
const ENDING = /\.(?:vsdx|vsdm|vstx|vstm|vssx|vssm)$/i

const loadDrawingPdf = fetchedAhead(() => import('./output/drawing-pdf'))

export interface EditorFilesOptions {
  readonly drawing: DrawingBinding
  readonly pageId: () => number | undefined
  readonly fileName: () => string
  readonly fontResolver: () => FontResolver | undefined
  readonly finishTyping: (isCopy: boolean) => void
  /** Whether typed text still waits for others to pause. */
  readonly isTyping: () => boolean
  readonly onSaved: (file: Blob) => void
  readonly onFailure: (error: Error) => void
}

export function useEditorFiles(options: EditorFilesOptions): EditorFiles {
  const { drawing, pageId, fileName, finishTyping, isTyping, onSaved, onFailure } = options
  const files: EditorFiles = useDocumentFiles<ExportFormat>({
    nativeFormat: 'vsdx',
    state() {
      // The session object stays the same while the drawing changes, so reading the revision is
      // what makes a reactive caller run again.
      void drawing.revision.value
      const { value: session } = drawing.session
      return session && { session, stateId: session.getStateId() }
    },
    fileName,
    openedFile: drawing.openedFile,
    ending: ENDING,
    nameless: 'Drawing',
    // Drawings with macros, templates and stencils stay what they are.
    endingOf: (_, format) => (format === 'vsdx' ? ENDING.exec(fileName())?.[0].toLowerCase() : undefined),
    finishTyping,
    isTyping,
    onSaved,
    onFailure,
    async write(format, { signal, onPage }) {
      const { value: session } = drawing.session
      if (!session) throw new Error('VSDX editor has no open document')
      const abort = signal ? { signal } : {}
      if (format === 'pdf') {
        const { exportDrawingAsPdf } = await loadDrawingPdf()
        // Asked for only after the module has loaded, so the resolver and the pages are those of
        // that moment.
        const fontResolver = options.fontResolver()
        return exportDrawingAsPdf(session.peekPages(), {
          title: files.baseName(),
          ...(fontResolver && { fontResolver }),
          ...(onPage && { onPage }),
          ...abort,
        })
      }
      if (format === 'png' || format === 'svg') {
        const page = resolveVsdxPageImageExportPage(session.peekPages(), pageId() ?? -1)
        // A PNG gets two pixels for each unit of the page: a width of 800 becomes 1600. SVG keeps
        // 800, as it scales without loss.
        const scale = format === 'png' ? 2 : 1
        return exportVsdxPageImage(page, { format, width: Math.round(page.width * scale), ...abort })
      }
      if (format !== 'vsdx') throw new Error(`VSDX export format ${String(format)} is not supported`)
      return (await exportVsdxSession(session)).data
    },
  })
  return files
}
