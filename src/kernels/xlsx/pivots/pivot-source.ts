import type { CellValue, PivotTableRecord } from '@/spreadsheet/session/model'
import { parseArea } from '../package/references'
import { CellError, displayText, PivotSource, type Scalar, type SheetArea, type Workbook } from '../store'

const MOST_VALUES = 20_000_000

/** The cells that a source stands for, the headers first. */
export function sourceArea(
  { sheets, names }: Workbook['content'],
  { sheetId, range, name }: PivotTableRecord['source'],
): SheetArea | undefined {
  if (name) {
    const wanted = name.toLowerCase()
    for (const { key, tables } of sheets) {
      const table = tables.find((one) => one.name.toLowerCase() === wanted)
      if (table) return { sheet: key, ...table.area, bottom: table.area.bottom - table.totalsRows }
    }
    const defined = names.find((one) => one.name.toLowerCase() === wanted)
    const [, quoted, plain, place = ''] =
      /^(?:'((?:[^']|'')+)'|([^'!()[\]]+))!([^!]+)$/.exec(defined?.source ?? '') ?? []
    const sheet = sheets.find((one) => one.name === (quoted?.replaceAll("''", "'") ?? plain))
    const area = parseArea(place)
    if (sheet && area) return { sheet: sheet.key, ...area }
  }
  const sheet = sheets.find(({ key }) => `sheet-${key}` === sheetId)
  const area = range ? parseArea(range) : undefined
  return sheet && area ? { sheet: sheet.key, ...area } : undefined
}

/** Reads headers and records; fails with a sentence when there is nothing to read. */
export function readPivotSource(workbook: Workbook, source: PivotTableRecord['source']): PivotSource {
  const area = sourceArea(workbook.content, source)
  const sheet = area && workbook.sheet(area.sheet)
  if (!area || !sheet) throw new Error('The source of the pivot table can’t be found')
  const used = sheet.cells.usedArea()
  const bottom = Math.min(area.bottom, used?.bottom ?? area.top)
  const right = Math.min(area.right, Math.max(used?.right ?? area.left, area.left))
  if (bottom <= area.top) throw new Error('The source of the pivot table has no rows below its headers')
  if ((bottom - area.top) * (right - area.left + 1) > MOST_VALUES) {
    throw new Error('The source of the pivot table is too large')
  }
  const headers: string[] = []
  const columns: Scalar[][] = []
  const formats: (string | undefined)[] = []
  for (let column = area.left; column <= right; column++) {
    headers.push(displayText(workbook, sheet, area.top, column).trim())
    const values: Scalar[] = []
    let format: string | undefined
    for (let row = area.top + 1; row <= bottom; row++) {
      const value = sheet.cells.value(row, column)
      values.push(value === '' ? null : value)
      if (format === undefined && value !== null) {
        const style = sheet.cells.style(row, column)
        format = (style && workbook.styles.get(style - 1).numberFormat) || 'General'
      }
    }
    columns.push(values)
    formats.push(format === 'General' ? undefined : format)
  }
  return new PivotSource(headers, columns, formats)
}

/** Texts are the same item in any letter case; the number 1 and the text "1" are two. */
export function itemKey(value: Scalar | CellValue): string {
  return typeof value === 'string' ? `s${value.toLowerCase()}` : `${typeof value} ${String(value)}`
}

export const itemValue = (value: Scalar): CellValue => (value instanceof CellError ? value.text : value)

export { PivotSource }
