import { regionalSettings } from '@/text/numbers'
import { createDefaultWorkbookState, readersRegion, type WorkbookState } from '../session'
import type { XlsxEditorProps } from './editor-props'

/** A workbook for the reader's region with one empty sheet, at least as large as the host wants it. */
export function newWorkbook({
  fileName = '',
  rows = 0,
  columns = 0,
}: Pick<XlsxEditorProps, 'fileName' | 'rows' | 'columns'>): WorkbookState {
  const state = createDefaultWorkbookState(fileName.replace(/\.xlsx$/i, ''))
  const sheet = state.worksheets[0]!
  const size = { rowCount: Math.max(sheet.rowCount, rows), columnCount: Math.max(sheet.columnCount, columns) }
  const locale = regionalSettings(readersRegion())
  return { ...state, ...(Object.keys(locale).length ? { locale } : {}), worksheets: [{ ...sheet, ...size }] }
}
