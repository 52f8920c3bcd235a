import type { ArtifactConverter, ConverterEndpoint } from '@/core/artifacts'
import { createLegacyImportConverter, openLegacyKernel } from '@/core/kernels'
import { XLSX_FILES } from './file-kinds'
import type { WorkbookState } from './model'

export const JMP_MIME_TYPE = 'application/x-jmp-data-table'

export const JMP_FILES: ConverterEndpoint = { format: 'jmp', extensions: ['jmp'], mimeTypes: [JMP_MIME_TYPE] }

export const JMP_TO_XLSX_CONVERTER: ArtifactConverter = createLegacyImportConverter({
  label: 'JMP data table as Excel workbook',
  source: JMP_FILES,
  target: XLSX_FILES,
})

/** Their MIME type is also given to text tables, so only names and content tell them. */
export const XLS_TO_XLSX_CONVERTER: ArtifactConverter = createLegacyImportConverter({
  label: 'Excel 97–2003 workbook as Excel workbook',
  source: { format: 'xls', extensions: ['xls', 'xlt'], mimeTypes: [] },
  target: XLSX_FILES,
})

const startsWith = (bytes: Uint8Array, start: readonly number[]) => start.every((byte, index) => bytes[index] === byte)

export const isJmpTable = (bytes: Uint8Array): boolean => startsWith(bytes, [0xff, 0xff, 0, 0, 7, 0, 0, 0])

/** Older workbooks, but also other older documents and newer ones with a password, which the kernel tells apart. */
export const isOlderWorkbook = (bytes: Uint8Array): boolean =>
  startsWith(bytes, [0xd0, 0xcf, 0x11, 0xe0, 0xa1, 0xb1, 0x1a, 0xe1])

export interface OlderWorkbookOptions {
  readonly sourceName: string
  readonly maxWorksheets?: number
  readonly signal?: AbortSignal
}

/** The record of an older workbook, whose formulas have their results. */
export async function readOlderWorkbook(
  bytes: Uint8Array,
  { signal, ...options }: OlderWorkbookOptions,
): Promise<WorkbookState> {
  const kernel = await openLegacyKernel({ signal })
  try {
    kernel.request({ op: 'spreadsheetImport', format: 'xls', ...options })
    return kernel.open<{ model: WorkbookState }>(bytes).model
  } finally {
    kernel.close()
  }
}
