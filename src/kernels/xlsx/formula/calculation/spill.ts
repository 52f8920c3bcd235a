/*
 * Puts the result of an array formula into cells and keeps the sheet's list of arrays in step with
 * it. An array of fixed size keeps its area, while a dynamic one is resized to its result, or cut
 * to one cell with an error when something is in its way. Cells that array n fills carry -n in
 * place of a formula number, and marking, releasing and the check for room all tell the array's
 * own cells by that mark.
 */
import {
  type Area,
  arrayAt,
  CellError,
  hasContentIn,
  intersection,
  lastArray,
  LAST_COLUMN,
  LAST_ROW,
  putArray,
  type Scalar,
  type Sheet,
  type SheetArea,
  type Workbook,
} from '../../store'
import { Matrix, NOT_AVAILABLE } from '../value'

/**
 * Writes an array formula's results into the cells that it fills. Gives the areas whose cells became others. An array over one
 * cell has no area of its own: it goes wherever its cell goes.
 */
export function writeArray(
  workbook: Workbook,
  key: number,
  row: number,
  column: number,
  result: Scalar | Matrix,
): SheetArea[] {
  const known = workbook.sheet(key)!
  const entry = arrayAt(known.arrays, row, column)
  const isFixed = entry ? !entry[1].dynamic : workbook.formulas.get(known.cells.formula(row, column)).kind === 'array'
  if (isFixed) {
    const matrix = result instanceof Matrix ? result : new Matrix(1, 1, [result])
    const area = entry?.[1] ?? { top: row, left: column, bottom: row, right: column }
    // Where `spread` has no value for a place of the area, the cell shows the error instead. The
    // area itself stays as it is, so no changed areas are returned.
    fill(workbook.edit(key), area, (y, x) => {
      const one = matrix.spread(y, x)
      return one === undefined ? NOT_AVAILABLE : one
    })
    return []
  }
  // A result of 3 rows and 2 columns at row 4, column 2 wants rows 4 to 6 and columns 2 to 3.
  const wanted: Area = {
    top: row,
    left: column,
    bottom: row + (result instanceof Matrix ? result.rows : 1) - 1,
    right: column + (result instanceof Matrix ? result.columns : 1) - 1,
  }
  const isBlocked = !canSpill(known, wanted, entry?.[0])
  const area = isBlocked ? { top: row, left: column, bottom: row, right: column } : wanted
  const sheet = workbook.edit(key)
  const number = entry?.[0] ?? lastArray(sheet.arrays) + 1
  const before = entry?.[1] ?? { top: row, left: column, bottom: row, right: column }
  const isSameSize = before.bottom === area.bottom && before.right === area.right
  if (!isSameSize) {
    // This has to come before the new marks are set: it clears by mark, so afterwards it would
    // empty the new area as well.
    if (entry) release(sheet, number, entry[1])
    if (isOneCell(area)) sheet.arrays = new Map([...sheet.arrays].filter(([other]) => other !== number))
    else putArray(sheet, number, { ...area, dynamic: true })
  }
  // Cells that something empty was moved to have lost their mark.
  for (let y = area.top; y <= area.bottom; y++) {
    for (let x = area.left; x <= area.right; x++) {
      if ((y !== row || x !== column) && sheet.cells.formula(y, x) !== -number) sheet.cells.setFormula(y, x, -number)
    }
  }
  const values = isBlocked ? new Matrix(1, 1, [CellError.of('#SPILL!')]) : result
  fill(sheet, area, (y, x) => (values instanceof Matrix ? values.at(y, x) : values))
  // Both areas are needed: when 3 rows shrink to 1, the two cells given up lie only in `before`.
  return isSameSize ? [] : [before, area].map((cells) => ({ sheet: key, ...cells }))
}

const isOneCell = ({ top, left, bottom, right }: Area) => top === bottom && left === right

function fill(sheet: Sheet, area: Area, valueAt: (row: number, column: number) => Scalar): void {
  for (let row = area.top; row <= area.bottom; row++) {
    for (let column = area.left; column <= area.right; column++) {
      // An empty value of an array shows as 0, like that of a reference.
      const value = valueAt(row - area.top, column - area.left) ?? 0
      if (sheet.cells.value(row, column) !== value) sheet.cells.setResult(row, column, value)
    }
  }
}

/** Empties the cells that an array filled, all but its formula's. */
export function release(sheet: Sheet, number: number, area: Area): void {
  for (let row = area.top; row <= area.bottom; row++) {
    for (let column = area.left; column <= area.right; column++) {
      if (sheet.cells.formula(row, column) !== -number) continue
      sheet.cells.setFormula(row, column, 0)
      sheet.cells.setValue(row, column, null)
    }
  }
}

/** Whether nothing but the array itself stands in an area. */
function canSpill(sheet: Sheet, area: Area, number: number | undefined): boolean {
  if (area.bottom > LAST_ROW || area.right > LAST_COLUMN) return false
  if (isOneCell(area)) return true
  const isInWay = (other: Area) => intersection(other, area) !== undefined
  if (sheet.merges.some(isInWay) || sheet.tables.some((table) => isInWay(table.area))) return false
  // Cells lie in pages of 256 rows. For rows 250 to 260, block 0 is read from index 250 on, and
  // block 1 from index 0 to 4.
  for (let block = area.top >>> 8; block <= area.bottom >>> 8; block++) {
    for (let column = area.left; column <= area.right; column++) {
      const page = sheet.cells.pageAt(block * 256, column)
      if (!page) continue
      const last = Math.min(page.kinds.length - 1, area.bottom - block * 256)
      for (let index = Math.max(0, area.top - block * 256); index <= last; index++) {
        // The formula's cell and the cells that the array filled earlier do not block it, or it
        // could not be written a second time.
        const isAnchor = block * 256 + index === area.top && column === area.left
        const isOwn = number !== undefined && page.formulas?.[index] === -number
        if (!isAnchor && !isOwn && hasContentIn(page, index)) return false
      }
    }
  }
  return true
}
