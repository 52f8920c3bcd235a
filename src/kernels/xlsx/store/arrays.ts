import { LAST_COLUMN } from './area'
import type { ArrayArea, Sheet } from './sheet'

type Arrays = Sheet['arrays']
type ArrayEntry = readonly [number: number, area: ArrayArea]

interface ArrayIndex {
  readonly byFormulaCell: Map<number, ArrayEntry>
  last: number
  /** Of the sheet for which the arrays were copied: until it has another one, nobody else holds them. */
  owner?: number
}

const indexes = new WeakMap<Arrays, ArrayIndex>()

const cellKey = (row: number, column: number) => row * (LAST_COLUMN + 1) + column

function indexOf(arrays: Arrays): ArrayIndex {
  let index = indexes.get(arrays)
  if (!index) {
    const entries = [...arrays]
    const byFormulaCell = new Map(entries.map((entry) => [cellKey(entry[1].top, entry[1].left), entry]))
    index = { byFormulaCell, last: entries.reduce((last, [number]) => Math.max(last, number), 0) }
    indexes.set(arrays, index)
  }
  return index
}

/** Number and cells of the array whose formula stands in a cell. */
export function arrayAt(arrays: Arrays, row: number, column: number): ArrayEntry | undefined {
  return arrays.size === 0 ? undefined : indexOf(arrays).byFormulaCell.get(cellKey(row, column))
}

/** The highest number of an array, or 0. */
export const lastArray = (arrays: Arrays): number => indexOf(arrays).last

/** Notes the cells of an array. Thousands of formulas do so one after another: one copy serves all. */
export function putArray(sheet: Sheet, number: number, area: ArrayArea): void {
  if (indexOf(sheet.arrays).owner !== sheet.owner) {
    sheet.arrays = new Map(sheet.arrays)
    indexOf(sheet.arrays).owner = sheet.owner
  }
  const index = indexOf(sheet.arrays)
  ;(sheet.arrays as Map<number, ArrayArea>).set(number, area)
  index.byFormulaCell.set(cellKey(area.top, area.left), [number, area])
  index.last = Math.max(index.last, number)
}
