import { ref, type Ref } from 'vue'
import { throwIfEditorTaskAborted } from '@/core/artifacts'
import { type FileDeliveryIntent, requestFileDelivery } from '@/core/host'
import { officeMacroEnabledExtensionForMimeType, officePackageBytesMimeType } from '@/ooxml'
import { type SpreadsheetAction, XLSX_MIME_TYPE } from '../session'
import type { WorkbookBinding } from './workbook-binding'

export type ExportFormat = 'xlsx' | 'csv' | 'tsv' | 'pdf'

export interface SaveOptions {
  readonly signal?: AbortSignal
  /** Takes the file; what it does is awaited before the workbook counts as saved. */
  readonly deliver?: (file: Blob) => unknown
}

interface ExportOptions {
  readonly signal?: AbortSignal
  /** The file is written as if these actions had been carried out. */
  readonly pending?: readonly SpreadsheetAction[]
}

/** Writes the workbook to files, and knows whether its last change is in one. */
export interface EditorFiles {
  readonly isDirty: Ref<boolean>
  exportFile(format?: string, options?: ExportOptions): Promise<Blob>
  saveFile(options?: SaveOptions): Promise<Blob>
  /** Gives the file to the workspace, or to the browser's downloads. */
  deliver(format: ExportFormat, intent: FileDeliveryIntent): Promise<void>
}

const DELIMITED = {
  csv: { delimiter: ',', type: 'text/csv;charset=utf-8' },
  tsv: { delimiter: '\t', type: 'text/tab-separated-values;charset=utf-8' },
} as const

export function useEditorFiles(
  workbook: WorkbookBinding,
  fileName: () => string,
  onSaved: () => void,
  commitEdit: () => void,
  exportPdf: (options: { readonly signal?: AbortSignal }) => Promise<Blob>,
): EditorFiles {
  const isDirty = ref(false)
  const live = () => {
    const { value } = workbook.session
    if (!value) throw new Error('XlsxEditor is not ready')
    return value
  }

  async function exportFile(format = 'xlsx', { signal, pending }: ExportOptions = {}): Promise<Blob> {
    throwIfEditorTaskAborted(signal)
    const session = live()
    if (format === 'pdf') return exportPdf(signal ? { signal } : {})
    if (format === 'csv' || format === 'tsv') {
      const { delimiter, type } = DELIMITED[format]
      const text = session.view.toDelimited(workbook.sheet.value.id, { delimiter, includeFormulas: false })
      return new Blob([`\ufeff${text}`], { type })
    }
    const bytes = await session.exportXlsx(pending)
    throwIfEditorTaskAborted(signal)
    return new Blob([bytes], { type: officePackageBytesMimeType(new Uint8Array(bytes), XLSX_MIME_TYPE) })
  }

  /** Saved only when neither the workbook nor its revision moved on in the meantime. */
  async function saveBy(deliver: ((file: Blob) => unknown) | undefined, signal?: AbortSignal): Promise<Blob> {
    commitEdit()
    const session = live()
    const revision = session.getRevision()
    const file = await exportFile('xlsx', { signal })
    const isKept = (await deliver?.(file)) !== false
    throwIfEditorTaskAborted(signal)
    if (isKept && workbook.session.value === session && session.getRevision() === revision) {
      isDirty.value = false
      onSaved()
    }
    return file
  }

  return {
    isDirty,
    exportFile,
    saveFile: ({ signal, deliver } = {}) => saveBy(deliver, signal),
    async deliver(format, intent) {
      const base = fileName().replace(/\.(?:xlsx|xlsm|xltm|csv|tsv)$/i, '') || 'workbook'
      const send = async (blob: Blob) => {
        const extension = format === 'xlsx' ? (officeMacroEnabledExtensionForMimeType(blob.type) ?? 'xlsx') : format
        const isDownload = await requestFileDelivery({
          blob,
          fileName: `${base}.${extension.replace(/^\./, '')}`,
          intent,
        })
        // A browser doesn't tell whether a download was kept.
        return !isDownload
      }
      if (format === 'xlsx' && (intent === 'save' || intent === 'save-as')) await saveBy(send)
      else await send(await exportFile(format))
    },
  }
}
