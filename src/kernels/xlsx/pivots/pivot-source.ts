/*
 * Resolves the place that a pivot table names as its source, and turns the cells there into
 * headers, columns of values and one number format per column. Both readPivotSource and
 * placedAsOnSheet find the area through sourceArea and its width through headersOf. The first
 * reads all records from the sheet; the second reads the headers alone and rearranges columns that
 * are already held.
 */
import type { CellValue, PivotColumn, PivotTableRecord } from '@/spreadsheet/session/model'
import { parseArea } from '../package/references'
import { CellError, displayText, PivotSource, type Scalar, type Sheet, type SheetArea, type Workbook } from '../store'

/**
 * Values below the headers, rows times columns: 20 columns may have 1,000,000 rows, and one row
 * more fails.
 */
const MOST_VALUES = 20_000_000

/** The cells that a source stands for, the headers first. */
export function sourceArea(
  { sheets, names }: Workbook['content'],
  { sheetId, range, name }: PivotTableRecord['source'],
): SheetArea | undefined {
  // Tables go before defined names. If the name leads to no area, sheetId and range are still
  // tried.
  if (name) {
    const wanted = name.toLowerCase()
    for (const { key, tables } of sheets) {
      const table = tables.find((one) => one.name.toLowerCase() === wanted)
      // Totals rows aren't records: a table down to row 10 with one totals row ends at row 9.
      if (table) return { sheet: key, ...table.area, bottom: table.area.bottom - table.totalsRows }
    }
    const defined = names.find((one) => one.name.toLowerCase() === wanted)
    // Matches one sheet and one place. Unquoted sheet names can't hold parentheses or brackets, so
    // SUM(Data!A1) finds nothing.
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
  // A source may span whole columns, so reading stops at the last used row. A sheet without a used
  // area gives area.top and fails the check for rows.
  const bottom = Math.min(area.bottom, sheet.cells.usedArea()?.bottom ?? area.top)
  const headers = headersOf(workbook, sheet, area)
  if (bottom <= area.top) throw new Error('The source of the pivot table has no rows below its headers')
  if ((bottom - area.top) * headers.length > MOST_VALUES) {
    throw new Error('The source of the pivot table is too large')
  }
  const columns: Scalar[][] = []
  const formats: (string | undefined)[] = []
  for (let column = area.left; column < area.left + headers.length; column++) {
    const values: Scalar[] = []
    let format: string | undefined
    for (let row = area.top + 1; row <= bottom; row++) {
      const value = sheet.cells.value(row, column)
      values.push(value === '' ? null : value)
      // The first cell that isn't null settles the format of the whole column, even with General;
      // formats further down are not looked at.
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

function headersOf(workbook: Workbook, sheet: Sheet, { top, left, right }: SheetArea): string[] {
  // Columns past the used area are cut, but at least one stays: A1:Z9 on a sheet used up to column
  // D has four headers.
  const last = Math.min(right, Math.max(sheet.cells.usedArea()?.right ?? left, left))
  return Array.from({ length: last - left + 1 }, (_, at) => displayText(workbook, sheet, top, left + at).trim())
}

/**
 * What pivot tables were built from, its columns where the sheet has them now: some readers of a file find them by their
 * places alone. New columns are empty. The source stays as it is while the sheet lacks a column that a table uses.
 */
export function placedAsOnSheet(
  workbook: Workbook,
  source: PivotSource,
  tables: readonly PivotTableRecord[],
): PivotSource {
  const area = tables[0] && sourceArea(workbook.content, tables[0].source)
  const sheet = area && workbook.sheet(area.sheet)
  if (!area || !sheet) return source
  const headers = headersOf(workbook, sheet, area)
  // Each match is struck out, so two headers Amount take places 0 and 1 rather than 0 twice.
  const rest: (string | undefined)[] = source.headers.map((header) => header.toLowerCase())
  const places = headers.map((header) => {
    const place = rest.indexOf(header.toLowerCase())
    if (place >= 0) rest[place] = undefined
    return place
  })
  // Others may have new names.
  if (places.length === source.headers.length && places.every((place, at) => place === at || place < 0)) return source
  const empty = Array.from({ length: source.recordCount }, (): Scalar => null)
  const placed = new PivotSource(
    headers,
    places.map((place) => source.columns[place] ?? empty),
    places.map((place) => source.format(place)),
  )
  // A column that the source doesn't know can't stand in the way. Any other has to lead back to
  // itself: one that moved from 2 to 0 needs places[0] to be 2.
  const isThere = (column: PivotColumn | undefined) => {
    const before = column === undefined ? undefined : source.position(column)
    return before === undefined || places[placed.position(column!) ?? -1] === before
  }
  const slicers = workbook.content.sheets.flatMap(({ settings }) => settings.slicers)
  const isWhole = tables.every(
    ({ id, rowFields, columnFields, pageFields = [], valueFields, fields = [] }) =>
      [...rowFields, ...columnFields, ...pageFields, ...valueFields, ...fields].every((one) =>
        isThere(one.sourceColumn),
      ) &&
      valueFields.every(({ baseField }) => isThere(baseField)) &&
      fields.every(({ group }) => isThere(group?.base)) &&
      slicers.every(({ pivotTable, sourceColumn }) => pivotTable !== id || isThere(sourceColumn)),
  )
  return isWhole ? placed : source
}

/** Texts are the same item in any letter case; the number 1 and the text "1" are two. */
export function itemKey(value: Scalar | CellValue): string {
  // The prefix keeps texts apart from the rest: the text "Number 1" gives "snumber 1", the number
  // 1 gives "number 1".
  return typeof value === 'string' ? `s${value.toLowerCase()}` : `${typeof value} ${String(value)}`
}

export const itemValue = (value: Scalar): CellValue => (value instanceof CellError ? value.text : value)

export { PivotSource }
