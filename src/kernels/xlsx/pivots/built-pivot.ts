import type { CellValue, PivotTableRecord } from '@/spreadsheet/session/model'
import { formatCellValue } from '@/text/numbers'
import { parseArea } from '../package/references'
import { type Area, CellError, contains, type Scalar, type Sheet, type Workbook } from '../store'
import { PivotCube, type PivotNode } from './pivot-cube'
import { layOutPivot, type PivotLayout, type PivotLine } from './pivot-layout'
import { itemKey, type PivotSource, readPivotSource } from './pivot-source'

/** A pivot table with its values, and where each of them stands. */
export interface BuiltPivot {
  readonly cube: PivotCube
  readonly layout: PivotLayout
}

const built = new WeakMap<PivotSource, WeakMap<PivotTableRecord, BuiltPivot>>()

/** Calculates a pivot table over a source; the same ones are calculated once. */
export function buildPivot(workbook: Workbook, table: PivotTableRecord, source: PivotSource): BuiltPivot {
  let tables = built.get(source)
  if (!tables) built.set(source, (tables = new WeakMap()))
  let pivot = tables.get(table)
  if (!pivot) {
    const { locale } = workbook.content
    const cube = new PivotCube(table, source, locale)
    const show = (value: CellValue, format?: string) => formatCellValue(value, format, locale)
    tables.set(table, (pivot = { cube, layout: layOutPivot(cube, show) }))
  }
  return pivot
}

/** The source as it stood when the table was built: of the last refresh, else of the file, else as it is now. */
export function builtSource(workbook: Workbook, table: PivotTableRecord): PivotSource {
  const { pivotSources } = workbook.content
  const known = pivotSources.get(table.id) ?? workbook.filedPivotSources.get(table.id)?.()
  return known ?? readPivotSource(workbook, table.source)
}

/** The cells of a table: its output and its report filters. */
export function occupiedAreas({ outputRange, pageFields = [] }: PivotTableRecord): Area[] {
  const output = outputRange ? parseArea(outputRange) : undefined
  if (!output) return []
  const { top, left } = output
  const filters = { top: top - 1 - pageFields.length, left, bottom: top - 2, right: left + 1 }
  return pageFields.length && filters.top >= 0 ? [output, filters] : [output]
}

export const pivotTableAt = (sheet: Sheet, row: number, column: number): PivotTableRecord | undefined =>
  sheet.settings.pivotTables.find((table) => occupiedAreas(table).some((area) => contains(area, row, column)))

/** Finds the item that these names and values describe; each stands for one field of the axis. */
function nodeFor(root: PivotNode, wishes: readonly (CellValue | undefined)[]): PivotNode | undefined {
  let node: PivotNode | undefined = root
  const depth = wishes.findLastIndex((wish) => wish !== undefined) + 1
  for (let index = 0; index < depth && node; index++) {
    const wish = wishes[index]
    node = wish === undefined ? undefined : node.children.find(({ item }) => isWished(item, wish))
  }
  return node
}

const isWished = (item: CellValue, wish: CellValue) =>
  itemKey(item) === itemKey(wish) || (typeof item === 'number' && typeof wish === 'string' && Number(wish) === item)

/** What `GETPIVOTDATA` gives: a value that the table shows, else the error for a missing place. */
export function pivotDataAt(
  workbook: Workbook,
  sheet: Sheet,
  row: number,
  column: number,
  dataField: string,
  wishes: readonly (readonly [field: CellValue, item: CellValue])[],
): Scalar {
  const missing = CellError.of('#REF!')
  const table = pivotTableAt(sheet, row, column)
  if (!table) return missing
  let pivot: BuiltPivot
  try {
    pivot = buildPivot(workbook, table, builtSource(workbook, table))
  } catch {
    return missing
  }
  const { cube, layout } = pivot
  const wanted = dataField.trim().toLowerCase()
  const named = (text: unknown) => String(text).trim().toLowerCase() === wanted
  const value = cube.values.findIndex(
    ({ name, position }) =>
      named(name) || named(cube.source.headers[position]) || (wanted === '' && cube.values.length === 1),
  )
  const used = new Set<number>()
  const wishesOf = (fields: PivotCube['rows']) =>
    fields.map(({ column: name, caption }) => {
      const at = wishes.findIndex(([field]) => [name, caption].some((one) => itemKey(one) === itemKey(field)))
      if (at < 0) return undefined
      used.add(at)
      return wishes[at]![1]
    })
  const [down, across] = [nodeFor(cube.rowRoot, wishesOf(cube.rows)), nodeFor(cube.columnRoot, wishesOf(cube.columns))]
  if (value < 0 || !down || !across || used.size < wishes.length) return missing
  const shows = (node: PivotNode) => (line: PivotLine) => line.node === node && line.hasValues && line.kind !== 'blank'
  const line = layout.lines.findIndex(shows(down))
  const place = layout.columns.findIndex((one) => shows(across)(one) && one.value === value)
  if (line < 0 || place < 0) return missing
  const area = parseArea(table.outputRange!)!
  const found = sheet.cells.value(area.top + layout.headerRows + line, area.left + layout.labelColumns + place)
  return found ?? 0
}
