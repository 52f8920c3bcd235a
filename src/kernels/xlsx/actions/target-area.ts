import { occupiedAreas } from '../pivots/built-pivot'
import { type Area, encloses, intersection, LAST_COLUMN, LAST_ROW, type Sheet } from '../store'
import type { ActionContext } from './context'

/** The range when it is a whole multiple of the matrix in both directions, else the matrix at its upper left cell. */
export function repeatedArea(range: Area, height: number, width: number): Area {
  const fits = (range.bottom - range.top + 1) % height === 0 && (range.right - range.left + 1) % width === 0
  const area = fits ? range : { ...range, bottom: range.top + height - 1, right: range.left + width - 1 }
  if (area.bottom > LAST_ROW || area.right > LAST_COLUMN) throw new Error('The cells don’t fit on the sheet')
  return area
}

/**
 * A pivot table of which a part is written over shows what isn't in its source; all of it may go. Tables within `moved`
 * come away in time.
 */
export function refusePivotPart({ settings }: Sheet, area: Area, moved?: Area): void {
  for (const table of settings.pivotTables) {
    const own = occupiedAreas(table)
    if (moved && own.every((one) => encloses(moved, one))) continue
    if (!own.some((one) => intersection(one, area)) || own.every((one) => encloses(area, one))) continue
    throw new Error(`The cells belong to the pivot table "${table.name}"`)
  }
}

/** Removes arrays that lie wholly in an area that is about to be written. */
export function releaseCovered(context: ActionContext, sheet: Sheet, area: Area): void {
  refusePivotPart(sheet, area)
  for (const [number, { top, left, bottom, right }] of sheet.arrays) {
    if (top < area.top || left < area.left || bottom > area.bottom || right > area.right) continue
    const arrays = new Map(sheet.arrays)
    arrays.delete(number)
    sheet.arrays = arrays
    for (let row = top; row <= bottom; row++) {
      for (let column = left; column <= right; column++) {
        sheet.cells.setFormula(row, column, 0)
        sheet.cells.setValue(row, column, null)
      }
    }
    context.workbook.dirty.addArea(sheet.key, { top, left, bottom, right })
  }
}

/** Columns of tables whose formulas have all been written over with values don't calculate new rows either. */
export function forgetFormulas(sheet: Sheet, written: Area): void {
  const isPlain = (column: number, first: number, last: number) => {
    if (column < written.left || column > written.right || first < written.top || last > written.bottom) return false
    for (let row = first; row <= last; row++) if (sheet.cells.formula(row, column)) return false
    return true
  }
  for (const table of sheet.tables) {
    const { area, headerRows, totalsRows } = table
    const [first, last] = [area.top + headerRows, area.bottom - totalsRows]
    const columns = table.columns.map((one, offset) => {
      if (one.calculatedFormula === undefined || !isPlain(area.left + offset, first, last)) return one
      const { calculatedFormula: _, ...rest } = one
      return rest
    })
    if (columns.every((one, offset) => one === table.columns[offset])) continue
    sheet.tables = sheet.tables.map((one) => (one === table ? { ...table, columns } : one))
  }
}
