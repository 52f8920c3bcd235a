/*
 * Connects the workbook's session to the shared handling of files, which gets a way to read the
 * current state, the file names and endings, and a writer for the export formats. The writer hands
 * PDF to the given export function, asks the session for delimited text of the shown sheet, and
 * lets it write the whole workbook otherwise. Pending actions count only in that last case.
 */
import { officeMacroEnabledExtensionForMimeType, officePackageBytesMimeType } from '@/ooxml'
import { type DocumentFiles, type ExportOptions, useDocumentFiles } from '@/ui/document'
import { type SpreadsheetAction, XLSX_MIME_TYPE } from '../session'
import type { WorkbookBinding } from './workbook-binding'

export const EXPORT_FORMATS = ['xlsx', 'csv', 'tsv', 'pdf'] as const
/** Beside them the PDF of all sheets. */
export type ExportFormat = (typeof EXPORT_FORMATS)[number] | 'pdf-all'

interface WorkbookExportOptions extends ExportOptions {
  /** The file is written as if these actions had been carried out. */
  readonly pending?: readonly SpreadsheetAction[]
}
export type EditorFiles = DocumentFiles<ExportFormat, WorkbookExportOptions>

const DELIMITED = {
  csv: { delimiter: ',', type: 'text/csv;charset=utf-8' },
  tsv: { delimiter: '\t', type: 'text/tab-separated-values;charset=utf-8' },
} as const

export interface EditorFilesOptions {
  readonly workbook: WorkbookBinding
  readonly fileName: () => string
  readonly commitEdit: () => void
  /** Whether an entry still waits for others to pause. */
  readonly isTyping: () => boolean
  readonly exportPdf: (options: ExportOptions, scope: 'sheet' | 'workbook') => Promise<Blob>
  readonly onSaved: (file: Blob) => void
  readonly onFailure: (error: Error) => void
}

export function useEditorFiles(options: EditorFilesOptions): EditorFiles {
  const { workbook, fileName, commitEdit, isTyping, exportPdf, onSaved, onFailure } = options
  return useDocumentFiles<ExportFormat, WorkbookExportOptions>({
    nativeFormat: 'xlsx',
    state() {
      // Read only to be tracked: a watcher or computed value that calls this runs again when the
      // snapshot changes.
      void workbook.snapshot.value
      const { value: session } = workbook.session
      // There is no state as long as no session is open.
      return session && { session, stateId: session.getStateId() }
    },
    fileName,
    openedFile: workbook.openedFile,
    ending: /\.(?:xlsx|xlsm|xltm|csv|tsv|jmp)$/i,
    nameless: 'workbook',
    endingOf(file, format) {
      if (format === 'pdf-all') return 'pdf'
      // The type of the file decides here, so a workbook with macros can get an ending of its own.
      // The other formats give undefined.
      return format === 'xlsx' ? officeMacroEnabledExtensionForMimeType(file.type) : undefined
    },
    // A copy leaves the open entry alone; otherwise it is committed first.
    finishTyping: (isCopy) => isCopy || commitEdit(),
    isTyping,
    onSaved,
    onFailure,
    async write(format, { signal, onPage, pending }) {
      const { value: session } = workbook.session
      if (!session) throw new Error('XlsxEditor is not ready')
      if (format === 'pdf' || format === 'pdf-all') {
        const scope = format === 'pdf' ? 'sheet' : 'workbook'
        // Options that weren't given are left out, not passed on as undefined.
        return exportPdf({ ...(signal && { signal }), ...(onPage && { onPage }) }, scope)
      }
      if (format === 'csv' || format === 'tsv') {
        const { delimiter, type } = DELIMITED[format]
        const text = await session.exportDelimited(workbook.sheet.value.id, delimiter, signal)
        // The byte order mark in front lets programs such as Excel recognise UTF-8, without which
        // letters beyond ASCII may come out wrong.
        return new Blob([`\ufeff${text}`], { type })
      }
      const bytes = await session.exportXlsx(pending)
      // The type is taken from the written bytes, as a package with macros has another one than a
      // plain workbook.
      return new Blob([bytes], { type: officePackageBytesMimeType(new Uint8Array(bytes), XLSX_MIME_TYPE) })
    },
  })
}
