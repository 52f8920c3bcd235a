import {
  cellAt,
  type CellRange,
  type DefinedName,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
  rangesIntersect,
  type SpreadsheetActionOf,
  type WorksheetState,
} from '../../../session'
import { absoluteReference, formulaReferenceColors } from '../../formula/tokens'
import { WHOLE_SHEET } from '../../workbook-binding'

/** Which edges of a selection hold the names. */
export interface LabelSides {
  readonly top: boolean
  readonly left: boolean
  readonly bottom: boolean
  readonly right: boolean
}

/** A label as a name that formulas can use; nothing when it holds no letter or digit. */
export function definedNameOf(label: string): string | undefined {
  const text = label
    .trim()
    .replace(/[^\p{L}\p{M}\p{N}_.]+/gu, '_')
    .replace(/^_+|_+$/g, '')
  if (!/[\p{L}\p{N}]/u.test(text)) return undefined
  const isReserved = /^(?:[a-z]{1,3}\d+|[rc]\d*(?:c\d*)?|true|false)$/i.test(text) || !/^\p{L}/u.test(text)
  return (isReserved ? `_${text}` : text).slice(0, 255)
}

/** Names the rows and columns of a selection after the labels at its edges. Of equal labels the first one counts. */
export function namesFromSelection(
  sheet: Pick<WorksheetState, 'name' | 'cells' | 'rowCount'>,
  { start, end }: CellRange,
  sides: LabelSides,
): SpreadsheetActionOf<'name.define'>[] {
  const top = start.row + Number(sides.top)
  const bottom = end.row - Number(sides.bottom)
  const left = start.column + Number(sides.left)
  const right = end.column - Number(sides.right)
  if (bottom < top || right < left) return []
  const found = new Map<string, SpreadsheetActionOf<'name.define'>>()
  const add = (row: number, column: number, range: CellRange) => {
    const name = definedNameOf(String(plainCellValue(cellAt(sheet.cells, row, column)) ?? ''))
    if (!name || found.has(name.toLowerCase())) return
    found.set(name.toLowerCase(), {
      type: 'name.define',
      name,
      formula: absoluteReference(sheet.name, formatRangeAddress(range)),
    })
  }
  // Whole columns go on to the end of the sheet, which is shown later.
  const last = start.row === 0 && bottom >= sheet.rowCount - 1 ? WHOLE_SHEET.rowCount - 1 : bottom
  for (let column = left; column <= right; column++) {
    const cells = { start: { row: top, column }, end: { row: last, column } }
    if (sides.top) add(start.row, column, cells)
    if (sides.bottom) add(end.row, column, cells)
  }
  for (let row = top; row <= bottom; row++) {
    const cells = { start: { row, column: left }, end: { row, column: right } }
    if (sides.left) add(row, start.column, cells)
    if (sides.right) add(row, end.column, cells)
  }
  return [...found.values()]
}

/** Whether other cells have that name: formulas everywhere would read these ones instead. A list may grow with its name. */
export function isTaken({ name, formula }: SpreadsheetActionOf<'name.define'>, names: readonly DefinedName[]): boolean {
  const old = names.find((one) => one.scopeSheetId === undefined && one.name.toLowerCase() === name.toLowerCase())
  if (!old) return false
  const [before, after] = [old.formula, formula].map((text) => formulaReferenceColors(text))
  const [one, other] = [before![0], after![0]]
  return !(
    before!.length === 1 &&
    one!.sheet === other!.sheet &&
    rangesIntersect(parseRangeAddress(one!.range), parseRangeAddress(other!.range))
  )
}
