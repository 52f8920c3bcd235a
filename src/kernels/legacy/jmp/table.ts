import { ConvertError } from '@/ooxml'
import { CLASSIC_THEME } from '@/kernels/xlsx'
import {
  type CellRecord,
  type CellStyle,
  columnIndexToName,
  createDefaultWorkbookState,
  createWorksheetState,
  type WorkbookState,
} from '@/spreadsheet/session/model'
import type { Warnings } from '../warnings'
import { TableBytes } from './bytes'
import { type JmpColumn, readColumn } from './column'

const MOST_ROWS = 1_048_575
const MOST_COLUMNS = 16_384
const MOST_CELLS = 5_000_000

interface Place {
  readonly start: number
  readonly end: number
}

/** Which columns are shown, in what order and how wide. */
interface Display {
  /** Numbers of columns, the visible ones first. */
  readonly order: readonly number[]
  readonly visible: number
  /** In pixels. */
  readonly widths: readonly number[]
}

/** Reads a data table into a workbook of one sheet: names of columns, and a row for each of its rows. */
export function readJmp(
  bytes: Uint8Array,
  { name, warnings }: { readonly name: string; readonly warnings: Warnings },
): WorkbookState {
  const table = new TableBytes(bytes)
  const { rows, columns, end } = readCounts(table)
  if (rows > MOST_ROWS || columns > MOST_COLUMNS || rows * columns > MOST_CELLS) {
    throw ConvertError.resourceLimit('cells', `a table of ${rows} rows and ${columns} columns`)
  }
  const { offsets, start } = findColumns(table, columns, end)
  const places = offsets.map((offset, index): Place => ({ start: offset, end: offsets[index + 1] ?? bytes.length }))
  const display = findDisplay(table, columns, end, start)
  const order = display?.order ?? places.map((_, index) => index)

  const cells: Record<string, CellRecord> = {}
  const columnWidths: Record<number, number> = {}
  const hiddenColumns: number[] = []
  const budget = { left: 512 * 2 ** 20 }
  order.forEach((number, position) => {
    const column = readColumn(table, places[number]!, rows, warnings, budget)
    const letters = columnIndexToName(position)
    cells[`${letters}1`] = { value: column.name, style: HEADER }
    fill(cells, letters, column)
    const width = display?.widths[position]
    if (width) columnWidths[position] = Math.max(Math.round(((width - 5) / 7) * 100) / 100, leastWidth(column))
    if (display && position >= display.visible) hiddenColumns.push(position)
  })

  const state = createDefaultWorkbookState(name || 'Data Table')
  const sheetName = name
    .replace(/[\\/?*:[\]]/g, ' ')
    .trim()
    .slice(0, 31)
    .trim()
    .replace(/^'+|'+$/g, '')
  return {
    ...state,
    id: 'workbook-1',
    theme: CLASSIC_THEME,
    cellStyles: [{ name: 'Normal', builtinId: 0, style: { font: { family: 'Calibri', size: 11 } } }],
    worksheets: [
      {
        ...createWorksheetState(sheetName || 'Data Table', {
          columnWidths,
          hiddenColumns,
          frozenRows: 1,
          rowCount: Math.max(100, rows + 1),
          columnCount: Math.max(26, columns),
        }),
        id: 'sheet-1',
        sourceSheetId: '1',
        cells,
      },
    ],
  }
}

/** Longer names and texts break no table, as long as the next column leaves them room. */
const LONGEST_TEXT = 24

/** In characters: a workbook cuts off names and texts that don't fit. */
function leastWidth(column: JmpColumn): number {
  const shown = (text: unknown) => (typeof text === 'string' ? text.length : 0)
  const texts = [shown(column.name) * 1.15, ...column.values.map(shown)].filter((length) => length <= LONGEST_TEXT)
  return texts.reduce((most, length) => Math.max(most, length + 1.5), numbersWidth(column))
}

/** The same for numbers, which otherwise aren't shown at all. */
function numbersWidth({ values, numberFormat = '' }: JmpColumn): number {
  if (/[dyhm]/.test(numberFormat)) {
    const longest = numberFormat.replaceAll(/dddd|mmmm/g, 'September').replaceAll(/(?<![a-z])[dmh](?![a-z])/g, '00')
    return longest.length + 1
  }
  const decimals = /\.(0+)/.exec(numberFormat)?.[1]!.length ?? 0
  const length = (value: unknown) => (typeof value === 'number' ? value.toFixed(decimals).length : 0)
  return numberFormat ? values.reduce<number>((most, value) => Math.max(most, length(value)), 0) + 2 : 0
}

const HEADER: CellStyle = { font: { family: 'Calibri', size: 11, bold: true } }

function fill(cells: Record<string, CellRecord>, letters: string, { values, numberFormat }: JmpColumn): void {
  const style: CellStyle | undefined = numberFormat
    ? { numberFormat, font: { family: 'Calibri', size: 11 } }
    : undefined
  values.forEach((value, row) => {
    if (value !== null) cells[letters + (row + 2)] = style ? { value, style } : { value }
  })
}

/** These bytes stand 32 bytes behind the counts of rows and columns. */
const MARK = [7, 0, 8, 0, 0, 0]
/** What begins a table takes no more than this. */
const LONGEST_START = 4096

function readCounts(table: TableBytes): { rows: number; columns: number; end: number } {
  const mark = table.find(MARK)
  if (mark < 32) {
    if (table.length < LONGEST_START) throw ConvertError.malformed('the data table is cut off')
    throw ConvertError.unsupported('a data table of this version')
  }
  const start = mark - 32
  const rows = table.i64(start)
  const columns = table.i32(start + 8)
  if (rows < 0 || columns < 1 || columns > table.length / 8)
    throw ConvertError.malformed('impossible counts of rows or columns')
  // The time of saving and the program's version follow.
  const length = table.u32(mark + 6 + 8 + 2)
  const text = mark + 6 + 8 + 2 + 4
  return { rows, columns, end: text + length < table.length ? text + length : mark }
}

/** The list of where columns begin: only the right place ends just where the first of them does. */
function findColumns(table: TableBytes, columns: number, from: number): { offsets: number[]; start: number } {
  for (let at = from; at + 4 + columns * 8 <= table.length; at++) {
    if (table.u32(at) !== columns || table.i64(at + 4) !== at + 4 + columns * 8) continue
    const offsets = Array.from({ length: columns }, (_, index) => table.i64(at + 4 + index * 8))
    if (!offsets.every((offset, index) => index === 0 || offset > offsets[index - 1]!)) continue
    if (offsets.at(-1)! >= table.length) break
    return { offsets, start: at }
  }
  throw ConvertError.malformed('the data table is cut off')
}

function findDisplay(table: TableBytes, columns: number, from: number, to: number): Display | undefined {
  for (let at = from; at + 16 + columns * 6 <= to; at++) {
    const visible = table.u32(at)
    if (visible > columns || visible + table.u32(at + 4) !== columns) continue
    const order = Array.from({ length: columns }, (_, index) => table.u32(at + 16 + index * 4))
    if (order.some((number) => number >= columns) || new Set(order).size < columns) continue
    const widths = Array.from({ length: columns }, (_, index) => table.u16(at + 16 + columns * 4 + index * 2))
    return { order, visible, widths }
  }
  return undefined
}
