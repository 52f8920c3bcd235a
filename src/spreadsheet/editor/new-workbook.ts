import { regionalSettings, usesLetterPaper } from '@/text/numbers'
import { createDefaultWorkbookState, readersRegion, type WorkbookState } from '../session'
import type { XlsxEditorProps } from './editor-props'

const A4 = 9

/** In a font with Chinese letters, which most cells hold. */
function inChinese(state: WorkbookState): WorkbookState {
  const cellStyles = state.cellStyles.map((one) =>
    one.builtinId === 0
      ? { ...one, style: { ...one.style, font: { ...one.style.font, family: '等线', size: 11 } } }
      : one,
  )
  return { ...state, cellStyles, theme: { ...state.theme, majorFont: '等线 Light', minorFont: '等线' } }
}

/** A workbook for the reader's region with one empty sheet, at least as large as the host wants it. */
export function newWorkbook({
  fileName = '',
  rows = 0,
  columns = 0,
}: Pick<XlsxEditorProps, 'fileName' | 'rows' | 'columns'>): WorkbookState {
  const region = readersRegion()
  const usual = createDefaultWorkbookState(fileName.replace(/\.xlsx$/i, ''))
  const state = region.startsWith('zh') ? inChinese(usual) : usual
  const sheet = state.worksheets[0]!
  const size = { rowCount: Math.max(sheet.rowCount, rows), columnCount: Math.max(sheet.columnCount, columns) }
  const locale = regionalSettings(region)
  const paper = usesLetterPaper(region) ? {} : { pageSetup: { paperSize: A4 } }
  return { ...state, ...(Object.keys(locale).length ? { locale } : {}), worksheets: [{ ...sheet, ...size, ...paper }] }
}
