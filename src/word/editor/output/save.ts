import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { type FileDeliveryIntent, requestFileDelivery } from '@/core/host'
import { officeMacroEnabledExtensionForMimeType } from '@/ooxml'
import type { WordEditorController } from '@/word/session'
import type { DocxEditorEmit } from '../editor-props'
import { asError } from '../writing/write-dispatch'

export type ExportFormat = 'docx' | 'pdf' | 'html' | 'text'

export interface OutputOptions {
  readonly signal?: AbortSignal
}

export interface SaveOptions extends OutputOptions {
  /** Nobody asked for it: no questions. */
  readonly unattended?: boolean
  /** Takes the file away. Where it fails, or answers false, the document isn't known to be saved. */
  readonly deliver?: (file: Blob) => unknown
}

/** Every way of making a file of the document. */
export interface DocumentOutput {
  /** The document is clean afterwards, unless somebody went on editing. */
  saveFile(options?: SaveOptions): Promise<Blob>
  /** Leaves the document as unsaved as it was. */
  exportFile(format?: ExportFormat, options?: OutputOptions): Promise<Blob>
  /** Under another name. */
  saveAs(fileName?: string): Promise<void>
  downloadFile(format: ExportFormat, fileName?: string, options?: OutputOptions): Promise<void>
  /** For buttons and keys: failures have been shown and reported. */
  saveFromUi(asNewFile?: boolean): Promise<void>
  exportFromUi(format: ExportFormat): Promise<void>
  /** Whether the host hands back the very file that it got from here. Asked once for each. */
  isOwnSavedFile(file: unknown): boolean
}

export interface OutputPorts {
  readonly controller: () => WordEditorController
  readonly isDirty: () => boolean
  readonly fileName: () => string
  readonly emit: DocxEditorEmit
  readonly exportPdf: (options: OutputOptions) => Promise<Blob>
  /** Asks about issues of the document where the host wants that. */
  readonly confirm: (action: 'save' | 'export') => Promise<boolean>
  /** The browser has taken the file. */
  readonly onDownload: (fileName: string) => void
  /** What was being typed elsewhere goes into the document first. */
  readonly commitPendingInput: () => void
  readonly onSaved: () => void
  /** Tells the person of a failure. */
  readonly onFailure: (error: Error) => void
}

const DEFAULT_NAME = 'Document.docx'
const WORD_EXTENSION = /\.(?:docx|docm|dotm|dotx)$/i
const OUTPUT_EXTENSION = /\.(?:docx|docm|dotm|dotx|pdf|html|txt)$/i

export function outputFileName(fileName: string, format: ExportFormat, file: Blob): string {
  const base = fileName.replace(OUTPUT_EXTENSION, '')
  const macros = officeMacroEnabledExtensionForMimeType(file.type)?.replace(/^\./, '')
  return `${base}.${format === 'text' ? 'txt' : format === 'docx' ? (macros ?? 'docx') : format}`
}

export function useDocxOutput(ports: OutputPorts): DocumentOutput {
  const { controller, emit } = ports
  const ownFiles = new WeakSet<object>()
  const nameOr = (fileName?: string) => fileName || ports.fileName() || DEFAULT_NAME

  async function ask(action: 'save' | 'export') {
    if (!(await ports.confirm(action))) throw new DOMException('The issues of the document come first.', 'AbortError')
  }

  async function saveFile({ signal, deliver, unattended }: SaveOptions = {}): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    ports.commitPendingInput()
    if (!unattended) await ask('save')
    emit('saving')
    try {
      const file = await controller().save({
        ...(signal ? { signal } : {}),
        deliver: async (blob) => {
          if ((await deliver?.(blob)) === false) throw new UnconfirmedDelivery(blob)
        },
      })
      if (!ports.isDirty()) {
        ownFiles.add(file)
        emit('update:modelValue', file)
        emit('saved', file)
        ports.onSaved()
      }
      return file
    } catch (reason) {
      if (reason instanceof UnconfirmedDelivery) return reason.file
      const error = asError(reason)
      if (error.name !== 'AbortError') {
        emit('saveError', error)
        emit('error', error)
      }
      throw error
    }
  }

  async function exportFile(format: ExportFormat = 'docx', { signal }: OutputOptions = {}): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    ports.commitPendingInput()
    await ask('export')
    const options = signal ? { signal } : {}
    const file = await (format === 'pdf' ? ports.exportPdf(options) : controller().export(format, options))
    throwIfEditorTaskAborted(signal)
    return file
  }

  const deliverTo = (fileName: string, intent: FileDeliveryIntent) => async (blob: Blob) => {
    const isDownload = await requestFileDelivery({ blob, fileName, intent })
    if (isDownload) ports.onDownload(fileName)
    // A browser doesn't tell whether a download was kept.
    return !isDownload
  }

  async function saveAs(fileName?: string) {
    await saveFile({ deliver: deliverTo(nameOr(fileName), 'save-as') })
  }

  async function downloadFile(format: ExportFormat, fileName?: string, options: OutputOptions = {}) {
    const file = await exportFile(format, options)
    await deliverTo(outputFileName(nameOr(fileName), format, file), 'export')(file)
  }

  async function shown(work: Promise<unknown>) {
    try {
      await work
    } catch (reason) {
      const error = asError(reason)
      if (error.name !== 'AbortError') ports.onFailure(error)
    }
  }

  return {
    saveFile,
    exportFile,
    saveAs,
    downloadFile,
    saveFromUi: (asNewFile = false) => shown(asNewFile ? saveAs() : saveFile({ deliver: deliverTo(nameOr(), 'save') })),
    exportFromUi: (format) => shown(downloadFile(format, nameOr().replace(WORD_EXTENSION, ''))),
    isOwnSavedFile: (file) => typeof file === 'object' && file !== null && ownFiles.delete(file),
  }
}

/** Ends a save whose file may or may not have arrived: the document stays unsaved, and nothing failed. */
class UnconfirmedDelivery extends Error {
  constructor(readonly file: Blob) {
    super('Nobody confirmed that the file was kept.')
  }
}
