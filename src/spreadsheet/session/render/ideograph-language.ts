import { commonEastAsianLanguage, eastAsianLanguageOf } from '@/text/scripts'
import { BLOCK_ROWS, cellBlocksOf, cellsIn, type WorkbookState, type WorksheetState } from '../model'

const languages = new WeakMap<object, string | undefined>()

/** What the first rows tell: later ones are about the same, and may be a hundred thousand. */
function languageOfSheet({ cells }: WorksheetState): string | undefined {
  const rows = cellBlocksOf(cells)?.[0] ?? cells
  if (languages.has(rows)) return languages.get(rows)
  let language: string | undefined
  const range = { start: { row: 0, column: 0 }, end: { row: BLOCK_ROWS - 1, column: Infinity } }
  for (const { cell } of cellsIn(cells, range)) {
    if (typeof cell.value === 'string') language = commonEastAsianLanguage(language, eastAsianLanguageOf(cell.value))
    if (language === 'ja') break
  }
  languages.set(rows, language)
  return language
}

/** The language by which a workbook's ideographs are read. Cells name none: its other letters tell. */
export function ideographLanguage(workbook: WorkbookState): string | undefined {
  if (!languages.has(workbook)) {
    const found = workbook.worksheets.flatMap((sheet) => [eastAsianLanguageOf(sheet.name), languageOfSheet(sheet)])
    languages.set(workbook, found.reduce(commonEastAsianLanguage, undefined))
  }
  return languages.get(workbook)
}
