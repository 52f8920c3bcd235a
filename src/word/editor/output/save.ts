import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { officeMacroEnabledExtensionForMimeType } from '@/ooxml'
import { type DocumentFiles, type SessionSaveOptions, useDocumentFiles } from '@/ui/document'
import type { WordEditorController } from '@/word/session'
import type { DocxEditorEmit } from '../editor-props'
import { asError } from '../writing/write-dispatch'

export const EXPORT_FORMATS = ['docx', 'pdf', 'html', 'text'] as const
export type ExportFormat = (typeof EXPORT_FORMATS)[number]

export interface OutputOptions {
  readonly signal?: AbortSignal
}

/** Every way of making a file of the document. */
export interface DocumentOutput {
  readonly files: DocumentFiles<ExportFormat>
  /** Nobody asked for it: no questions. The document is clean afterwards, unless somebody went on editing. */
  saveUnattended(): Promise<Blob>
  /** Whether the host hands back the very file that it got from here. Asked once for each. */
  isOwnSavedFile(file: unknown): boolean
}

export interface OutputPorts {
  readonly controller: WordEditorController
  readonly isDirty: () => boolean
  readonly fileName: () => string
  readonly emit: DocxEditorEmit
  readonly exportPdf: (options: OutputOptions) => Promise<Blob>
  /** Puts charts and diagrams into a web page, which only the screen can draw. */
  readonly drawFigures: (page: Blob) => Promise<Blob>
  /** Asks about issues of the document where the host wants that. */
  readonly confirm: (action: 'save' | 'export') => Promise<boolean>
  /** Asks whether a file is wanted that lacks some comments or tracked changes. */
  readonly confirmLostReview: () => Promise<boolean>
  /** The browser has taken the file. */
  readonly onDownload: (fileName: string) => void
  /** What was being typed elsewhere goes into the document first. */
  readonly commitPendingInput: () => void
  /** Page numbers in lists are those of the screen, also for other programs. */
  readonly renumberBeforeSaving: () => Promise<void>
  readonly onSaved: (file: Blob) => void
  /** Tells the person of a failure, and the host unless it has heard of it. */
  readonly onFailure: (error: Error, hasHostHeard: boolean) => void
}

const ENDING = /\.(?:docx|docm|dotm|dotx|pdf|html|txt)$/i

export function useDocxOutput(ports: OutputPorts): DocumentOutput {
  const { controller, emit, isDirty } = ports
  const ownFiles = new WeakSet<object>()
  const reported = new WeakSet<Error>()

  async function ask(action: 'save' | 'export') {
    if (!(await ports.confirm(action))) throw new DOMException('The issues of the document come first.', 'AbortError')
  }

  const renumber = async () => void (isDirty() && (await ports.renumberBeforeSaving()))

  async function save({ signal, check, deliver }: SessionSaveOptions = {}, isAttended = true): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    emit('saving')
    const write = (mayLoseReview: boolean) =>
      controller.save({
        mayLoseReview,
        ...(signal && { signal }),
        ...(check && { check }),
        deliver: async (blob) => {
          if ((await deliver?.(blob)) === false) throw new UnconfirmedDelivery(blob)
        },
      })
    try {
      const file = await write(false).catch(async (reason: unknown) => {
        const isReviewLost = (asError(reason) as { readonly code?: unknown }).code === 'ReviewLost'
        if (!isReviewLost || !isAttended || !(await ports.confirmLostReview())) throw reason
        return write(true)
      })
      if (!isDirty()) {
        ownFiles.add(file)
        emit('update:modelValue', file)
        ports.onSaved(file)
      }
      return file
    } catch (reason) {
      if (reason instanceof UnconfirmedDelivery) return reason.file
      const error = asError(reason)
      if (error.name !== 'AbortError') {
        emit('saveError', error)
        emit('error', error)
        reported.add(error)
      }
      throw error
    }
  }

  return {
    files: useDocumentFiles<ExportFormat>({
      nativeFormat: 'docx',
      state: {
        isDirty,
        revision: () => controller.getRevision(),
        async prepare() {
          await ask('save')
          await renumber()
        },
        save,
      },
      fileName: ports.fileName,
      openedFile: () => controller.openedFile,
      ending: ENDING,
      nameless: 'Document',
      endingOf(file, format) {
        if (format === 'text') return 'txt'
        if (format !== 'docx') return undefined
        return officeMacroEnabledExtensionForMimeType(file.type) ?? /\.dotx$/i.exec(ports.fileName())?.[0].toLowerCase()
      },
      finishTyping: ports.commitPendingInput,
      async write(format, options) {
        await ask('export')
        if (format === 'pdf') return ports.exportPdf(options)
        const file = await controller.export(format, options)
        return format === 'html' ? ports.drawFigures(file) : file
      },
      onDownload: ports.onDownload,
      onFailure: (error) => ports.onFailure(error, reported.has(error)),
    }),
    async saveUnattended() {
      ports.commitPendingInput()
      await renumber()
      return save({}, false)
    },
    isOwnSavedFile: (file) => typeof file === 'object' && file !== null && ownFiles.delete(file),
  }
}

/** Ends a save whose file may or may not have arrived: the document stays unsaved, and nothing failed. */
class UnconfirmedDelivery extends Error {
  constructor(readonly file: Blob) {
    super('Nobody confirmed that the file was kept.')
  }
}
