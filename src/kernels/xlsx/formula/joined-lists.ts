import type { CellPlace, ReferenceChange } from '../calculation'
import type { Area, SheetArea, Workbook } from '../store'
import { areaOf, isSummedUp } from './adjust'
import { scanFormula, SyntaxFault } from './syntax/token'

/**
 * Rows that join a list with a sum right below: new ones right before the sum, and those that come between the headings, or
 * the sum of another list, and the list's first row. Whoever puts them there means to add something that counts, so all
 * formulas of the sheet that are about the whole list take them in.
 */
export class JoinedLists {
  private readonly known = new Map<string, boolean>()
  /** A list has got new rows above its first one, as far as formulas asked. */
  hasNewFirstRow = false
  /** By formula: thousands of cells may share one. */
  private readonly sums = new Map<number, boolean>()

  /** The cells have moved already. `source` gives the formula of a cell as it would stand at a place. */
  constructor(
    private readonly workbook: Workbook,
    private readonly source: (formula: number, row: number, column: number) => string,
    readonly change: ReferenceChange,
  ) {}

  /** How many rows the list in a range has got above its first row and below its last one. */
  addedTo(area: SheetArea, place: CellPlace): { readonly above: number; readonly below: number } | undefined {
    const { change } = this
    if (change.type !== 'insert' && change.type !== 'reorder') return undefined
    if (change.axis !== 'row' || area.sheet !== change.sheet || place.sheet !== change.sheet) return undefined
    if (change.type === 'reorder') {
      const { index, count, destination } = change
      const isFromAbove = index < destination
      const comes = isFromAbove ? destination + count === area.top : destination === area.top && index > area.bottom
      return comes && this.isSummedUp(area, count, isFromAbove ? 0 : count) ? { above: count, below: 0 } : undefined
    }
    if (change.from !== undefined || change.intervals.length !== 1) return undefined
    const { index, count } = change.intervals[0]!
    if ((area.top !== index && area.bottom !== index - 1) || !this.isSummedUp(area, count, count)) return undefined
    if (area.top !== index) return { above: 0, below: count }
    this.hasNewFirstRow = true
    return { above: count, below: 0 }
  }

  /** Whether a sum right below is about the list, which gets `added` rows. The sum has moved down by `shift`. */
  private isSummedUp({ sheet, top, bottom }: SheetArea, added: number, shift: number): boolean {
    const key = `${top}:${bottom}`
    let isSummed = this.known.get(key)
    if (isSummed === undefined) {
      const { change } = this
      const { cells } = this.workbook.sheet(sheet)!
      const [before, after, first] = [bottom + 1, bottom + 1 + shift, top + shift - added]
      const isAbove = change.type === 'reorder' || (change.type === 'insert' && change.intervals[0]!.index === top)
      isSummed = false
      cells.forEachIn({ top: after, bottom: after, left: 0, right: Infinity }, (_, column) => {
        const formula = isSummed ? 0 : cells.formula(after, column)
        if (formula <= 0 || !this.maySumAbove(formula, after, column)) return
        if (isAbove && (first === 0 || cells.value(first - 1, column) === null)) return
        // A list that comes with its own sum stays one.
        const last = cells.formula(first + added - 1, column)
        if (isAbove && last > 0 && this.maySumAbove(last, first + added - 1, column)) return
        // The sum itself may have followed already.
        isSummed =
          this.sumsUp(formula, before, column, top, bottom) ||
          this.sumsUp(formula, after, column, first, bottom + shift)
      })
      this.known.set(key, isSummed)
    }
    return isSummed
  }

  private maySumAbove(formula: number, row: number, column: number): boolean {
    let may = this.sums.get(formula)
    if (may === undefined) {
      may = this.summed(formula, row, column).some(({ bottom, isFixed }) => isFixed || bottom === row - 1)
      this.sums.set(formula, may)
    }
    return may
  }

  private sumsUp(formula: number, row: number, column: number, top: number, bottom: number): boolean {
    return this.summed(formula, row, column).some(
      (area) => area.top === top && area.bottom === bottom && area.left <= column && area.right >= column,
    )
  }

  private summed(formula: number, row: number, column: number): (Area & { readonly isFixed: boolean })[] {
    const text = this.source(formula, row, column)
    try {
      return scanFormula(text).flatMap((token) => {
        if (token.kind !== 'reference' || token.prefix || !isSummedUp(text, token)) return []
        return { ...areaOf(token, 0), isFixed: (token.last ?? token.first).isRowFixed }
      })
    } catch (error) {
      if (error instanceof SyntaxFault) return []
      throw error
    }
  }
}
