import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { loadFormatsKernel } from '@/core/kernels'
import { fetchedAhead } from '@/ui/base'
import type { ExportOptions } from '@/ui/document'
import { exportNotebookPdf, exportNotebookPngArchive, pageToSvg, renderNotebookPagePng } from '../render'
import { notebookFormatOf } from '../session'
import type { OpenNotebook } from './use-notebook'

interface FileSettings {
  fileName(): string
  /** Writes a text that is still being typed into its page. It stays open. */
  keepText(): void
}

interface SaveOptions {
  readonly signal?: AbortSignal
  /** `isCurrent` tells whether the file still holds all that the notebook does. */
  readonly deliver?: (file: Blob, isCurrent: () => boolean) => unknown
}

/** It makes the PDF files. */
fetchedAhead(loadFormatsKernel)

/** Bytes of undo states in copies: on phones one is made every few seconds while somebody writes. */
const COPIED_HISTORY = 2 ** 21

/** Failures of notebooks that look otherwise in Xournal. Whoever saves them gets a notebook, rather than nothing. */
const BEYOND_XOURNAL = /^Xournal(?:Tape|Erasing|Brush|Settings|Board)$/

/** The files that a notebook becomes. */
export function useNotebookFiles({ session, page }: OpenNotebook, { fileName, keepText }: FileSettings) {
  /**
   * Without a format, or as "notes", the kind of file that the document's name says. As "notes" it is a copy, such as a
   * draft, which is also made while somebody types: an open text stays open, and is in the next copy once it is done.
   */
  async function exportFile(requested?: string, options: ExportOptions = {}): Promise<Blob> {
    const { signal } = options
    throwIfEditorTaskAborted(signal)
    if (requested !== 'notes') keepText()
    const { value: live } = session
    if (!live || !page.value) throw new Error('Notebook editor is not ready.')
    const format = !requested || requested === 'notes' ? notebookFormatOf(fileName()) : requested
    switch (format) {
      case 'vornpad':
        return live.exportNotebook(signal, requested === 'notes' ? COPIED_HISTORY : undefined)
      case 'xopp':
      case 'xoj':
        try {
          return await live.exportXopp(signal)
        } catch (error) {
          const isAsked = requested !== undefined && requested !== 'notes'
          if (isAsked || !BEYOND_XOURNAL.test((error as { code?: string }).code ?? '')) throw error
          return live.exportNotebook(signal, requested === 'notes' ? COPIED_HISTORY : undefined)
        }
      case 'pdf':
        // Renamed files have other names than the notebook had when it was made.
        return exportNotebookPdf({ ...live.document, title: fileName().replace(/\.[^.]+$/, '') }, options)
      case 'png':
        return renderNotebookPagePng(page.value, signal)
      case 'png-zip':
        return exportNotebookPngArchive(live.document, options)
      case 'svg':
        return new Blob([pageToSvg(page.value)], { type: 'image/svg+xml' })
      default:
        throw new Error(`Unsupported notebook export: ${format}`)
    }
  }

  return {
    exportFile,
    async saveFile({ signal, deliver }: SaveOptions = {}): Promise<Blob> {
      keepText()
      const revision = session.value?.getRevision() ?? 0
      const file = await exportFile(undefined, signal ? { signal } : {})
      const isCurrent = () => session.value?.getRevision() === revision
      if ((await deliver?.(file, isCurrent)) !== false) session.value?.markSaved(revision)
      return file
    },
    nameFor: (format: string) => `${fileName().replace(/\.[^.]+$/, '')}.${format === 'png-zip' ? 'zip' : format}`,
    /** Xournal holds less than a notebook: what is written on goes into a notebook of its own. */
    prepareEditing: () =>
      notebookFormatOf(fileName()) === 'vornpad' ? undefined : fileName().replace(/\.[^.]+$/, '.vornpad'),
  }
}
