import { numberKind } from '@/text/numbers'
import type { CellPlace, ReferenceChange } from '../calculation'
import { closedUp } from '../intervals'
import { type Area, type CellGrid, PAGE_ROWS, type SheetArea, type Workbook } from '../store'
import { areaOf, isSummedUp, wholeAround } from './adjust'
import { scanFormula, SyntaxFault } from './syntax/token'

type Rows = Pick<Area, 'top' | 'bottom'>
type Cells = Pick<CellGrid, 'value' | 'formula' | 'style' | 'forEachIn'>

/** Rows as columns, and the other way round. */
const turned = <One extends Area>({ top, left, bottom, right, ...rest }: One) =>
  ({ ...rest, top: left, left: top, bottom: right, right: bottom }) as One
const turnedCells = (cells: CellGrid): Cells => ({
  value: (row, column) => cells.value(column, row),
  formula: (row, column) => cells.formula(column, row),
  style: (row, column) => cells.style(column, row),
  forEachIn: (area, visit) => cells.forEachIn(turned(area), (row, column) => visit(column, row)),
})

/** Rows that have come, as they stand now. */
interface Block extends Rows {
  readonly sheet: number
  readonly isNew: boolean
  /** It can only go on a list above it. */
  readonly isEnd?: boolean
  /** Only these columns take part. */
  readonly left: number
  readonly right: number
  /** Where a row stood before they came. */
  readonly former: (row: number) => number
}

interface Sums {
  readonly areas: readonly Area[]
  readonly hasFollowed: boolean
}

/** How many empty rows may lie between a list and its sum. */
export const WIDEST_GAP = 2
/** How many rows up the last of several sections is looked for. */
const LONGEST_SECTION = 100
/** More new rows than these may become a list of their own, with a total. */
const MOST_SINGLE = 2

/**
 * Rows that join a list with a sum: those that come between the list and its sum or are filled in there, and those that come between its first row
 * and what stands above it, be it headings of the columns, the heading of a section, or the sum of another list, which may
 * be parted from it. Whoever puts them there means to add something that counts, so all formulas that are about the whole
 * list take them in. The same holds for columns that come between a list and its sum on the right; those on its left may say
 * something else, such as last year's numbers. They are looked at as rows of a turned sheet.
 */
export class JoinedLists {
  private readonly block: Block | undefined
  private readonly isTurned: boolean
  private readonly known = new Map<string, boolean>()
  /** By last row: where the last list begins that ends there and is joined, or -1. */
  private readonly lastLists = new Map<number, number>()
  /** By cell: what its formula sums up. */
  private readonly sums = new Map<string, readonly Sums[]>()
  /** The cell whose formula is following now, once those of the list's sheet have begun to. */
  private following: CellPlace | undefined
  private hasBegun = false
  /** Formulas that sum up nothing, wherever they stand: thousands of cells may share one. */
  private readonly others = new Set<number>()
  /** A list has got new rows above its first one, as far as formulas asked. */
  hasNewFirstRow = false
  /** Likewise below its last one. */
  hasNewLastRow = false

  /** The cells have moved already. `source` gives the formula of a cell as it would stand at a place. */
  constructor(
    private readonly workbook: Workbook,
    private readonly source: (formula: number, row: number, column: number) => string,
    readonly change: ReferenceChange,
  ) {
    this.isTurned = 'axis' in change && change.axis === 'column'
    this.block = blockOf(change)
  }

  /** Formulas follow one after another, as `isEarlier` says; then come other things, such as charts. */
  follow(place: CellPlace | undefined): void {
    this.following = place
    this.hasBegun ||= place !== undefined && place.sheet === this.block?.sheet
  }

  private hasFollowed(row: number, column: number): boolean {
    const { following, hasBegun, block } = this
    return hasBegun && (following?.sheet !== block!.sheet || isEarlier({ row, column }, following))
  }

  /** The rows that a list has now, or its columns, when others have joined it. Its own stand in `now`. */
  rowsOf(area: SheetArea, now: SheetArea | undefined): Partial<Area> | undefined {
    const { block } = this
    if (!block || !now || area.sheet !== block.sheet || wholeAround(area, this.change)) return undefined
    if (!this.isTurned) return this.joinedRows(block, area, now)
    const columns = this.joinedRows(block, turned(area), turned(now))
    return columns && { left: columns.top, right: columns.bottom }
  }

  private joinedRows(block: Block, area: Area, now: Area): Rows | undefined {
    const isAbove = now.top === block.bottom + 1 && !block.isEnd && !this.isTurned
    const isBelow = block.top > now.bottom && block.top <= now.bottom + 1 + WIDEST_GAP
    if ((!isAbove && !isBelow) || area.left < block.left || area.right > block.right) return undefined
    const isJoined = this.joins(block, area, now, isAbove) || (isBelow && this.endsWithList(block, area, now))
    if (!isJoined) return undefined
    this.hasNewFirstRow ||= isAbove && block.isNew
    this.hasNewLastRow ||= isBelow && block.isNew && !this.isTurned
    return isAbove ? { top: block.top, bottom: now.bottom } : { top: now.top, bottom: block.bottom }
  }

  private cellsOf({ sheet }: Block): Cells {
    const { cells } = this.workbook.sheet(sheet)!
    return this.isTurned ? turnedCells(cells) : cells
  }

  private joins(block: Block, area: Rows, now: Rows, isAbove: boolean): boolean {
    const key = `${now.top}:${now.bottom}`
    let isJoined = this.known.get(key)
    if (isJoined === undefined) {
      isJoined = isAbove
        ? this.beginsWith(block, area, { top: block.top, bottom: now.bottom })
        : this.endsWith(block, area, { top: now.top, bottom: block.bottom }, now.bottom)
      this.known.set(key, isJoined)
    }
    return isJoined
  }

  /** Whether rows end with a list that is joined: it stands below headings that are read along, or is the last section. */
  private endsWithList(block: Block, area: Rows, now: Rows): boolean {
    const isList = (top: number) =>
      top <= now.bottom && this.joins(block, { ...area, top: block.former(top) }, { ...now, top }, false)
    let last = this.lastLists.get(now.bottom)
    if (last === undefined) {
      last = now.bottom
      const end = Math.max(-1, now.bottom - LONGEST_SECTION)
      while (last > end && !isList(last)) last--
      if (last === end) last = -1
      this.lastLists.set(now.bottom, last)
    }
    return now.top < last || [1, 2, 3].some((headings) => isList(now.top + headings))
  }

  private beginsWith(block: Block, area: Rows, list: Rows): boolean {
    const cells = this.cellsOf(block)
    if (list.top === 0) return false
    const isItem = (column: number) => this.isItem(cells, list.top - 1, block.bottom + 1, column)
    if (this.hasSum(block, list.bottom, 1, area, list, isItem)) return false
    // What a section adds up may also stand in its heading.
    return (
      this.hasSum(block, list.bottom, 1, area, list, (column) => this.isOpenAbove(cells, block, list, column)) ||
      this.hasSum(block, list.top, -1, area, list, () => true)
    )
  }

  private endsWith(block: Block, area: Rows, list: Rows, last: number): boolean {
    const cells = this.cellsOf(block)
    const isNext = (column: number) => {
      for (let row = last + 1; row < block.top; row++) if (cells.value(row, column) !== null) return false
      return true
    }
    // Below a list that is added up in its heading, several new rows may become a section of their own.
    const mayBeOther = block.isNew && block.bottom > block.top
    return (
      this.hasSum(block, list.bottom, 1, area, list, isNext) ||
      (!mayBeOther && block.top === last + 1 && this.hasSum(block, list.top, -1, area, list, () => true))
    )
  }

  /** Whether a list has a sum near its edge, below (1) or above (-1), in a column that the rows may join. */
  private hasSum(
    block: Block,
    edge: number,
    side: 1 | -1,
    area: Rows,
    list: Rows,
    mayJoin: (column: number) => boolean,
  ): boolean {
    const cells = this.cellsOf(block)
    let isFound = false
    for (let gap = 0; gap <= WIDEST_GAP && !isFound; gap++) {
      const row = edge + side * (1 + gap)
      if (row < 0) break
      cells.forEachIn({ ...block, top: row, bottom: row }, (_, column) => {
        if (isFound || cells.formula(row, column) <= 0) return
        const sums = this.summed(cells, block, row, column).flatMap(({ areas, hasFollowed }) => {
          const { top, bottom } = hasFollowed ? list : area
          return areas.filter((one) => one.top === top && one.bottom === bottom && one.left <= column && !isAcross(one))
        })
        const isOwn = sums.some(({ right }) => right >= column)
        // For rows that are inserted or moved it may also stand beside the list, where nothing else does.
        const isBeside = !isOwn && !block.isEnd && sums.length > 0 && isBlankBeside(cells, list, column)
        const summed = isOwn ? column : isBeside ? sums[0]!.right : undefined
        isFound = summed !== undefined && mayJoin(summed) && !this.bringsSum(cells, block, column)
      })
    }
    return isFound
  }

  /**
   * Whether a column of a list goes on above its first row: there is something that it belongs to, and the first row is not
   * itself the heading of a section, which sums may read along.
   */
  private isOpenAbove(cells: Cells, block: Block, list: Rows, column: number): boolean {
    const [above, first] = [list.top - 1, block.bottom + 1]
    if (cells.value(first, column) === null) {
      const isBelowSum = cells.formula(above, column) > 0
      let isHeading = isBelowSum
      cells.forEachIn({ top: first, bottom: first, left: 0, right: column }, (_, one) => {
        isHeading ||= cells.value(first, one) !== null && cells.style(first, one) !== cells.style(first + 1, one)
      })
      if (isHeading) return false
    }
    // The heading of a section stands over the first columns only.
    const isPart = (one: number) => {
      for (let row = above; row <= Math.min(list.bottom + 1, above + 100); row++) {
        if (cells.value(row, one) !== null) return true
      }
      return false
    }
    for (let one = column; one >= 0 && isPart(one); one--) if (cells.value(above, one) !== null) return true
    return this.followsSum(cells, block, above, column)
  }

  /**
   * Whether the row above a list is an item as its first one, which the sum leaves out: what comes between them may as well
   * end the list above, with a sum of its own. Days and years may be headings, and so may bold numbers.
   */
  private isItem(cells: Cells, above: number, first: number, column: number): boolean {
    const value = cells.value(above, column)
    if (typeof value !== 'number' || cells.formula(above, column) !== cells.formula(first, column)) return false
    const [look, other] = [above, first].map((row) =>
      this.workbook.styles.get(Math.max(0, cells.style(row, column) - 1)),
    )
    const mayBeYear = Number.isInteger(value) && value >= 1900 && value <= 2100
    return (
      numberKind(look!.numberFormat) !== 'date' &&
      !look!.font?.bold === !other!.font?.bold &&
      (!mayBeYear || (above > 0 && cells.value(above - 1, column) !== null))
    )
  }

  /** Whether a few rows come below the sum of another list, but for empty rows: their headings stand above both. */
  private followsSum(cells: Cells, block: Block, above: number, column: number): boolean {
    if (block.bottom - block.top >= MOST_SINGLE) return false
    let row = above
    while (row > 0 && row > above - WIDEST_GAP && cells.value(row, column) === null) row--
    const isAbove = ({ bottom, left, right }: Area) => bottom < row && left <= column && right >= column
    return (
      cells.formula(row, column) > 0 && this.summed(cells, block, row, column).some(({ areas }) => areas.some(isAbove))
    )
  }

  /** A list that comes with its own sum stays one. */
  private bringsSum(cells: Cells, block: Block, column: number): boolean {
    const sums = (row: number, isIts: (area: Area, row: number) => boolean) =>
      cells.formula(row, column) > 0 &&
      this.summed(cells, block, row, column).some(({ areas, hasFollowed }) =>
        areas.some((area) => isIts(area, hasFollowed ? row : block.former(row))),
      )
    return (
      !block.isNew &&
      (sums(block.bottom, ({ bottom }, row) => bottom === row - 1) ||
        sums(block.top, ({ top }, row) => top === row + 1))
    )
  }

  /** What a formula sums up, read at its former place, or at its present one when it has followed already. */
  private summed(cells: Cells, block: Block, row: number, column: number): readonly Sums[] {
    const formula = cells.formula(row, column)
    if (this.others.has(formula)) return []
    const followed = this.isTurned ? this.hasFollowed(column, row) : this.hasFollowed(row, column)
    const key = `${formula} ${row} ${column} ${followed}`
    let sums = this.sums.get(key)
    if (!sums) {
      // What only some formulas follow says nothing about others.
      const readings = block.isEnd ? [false, true] : [followed]
      sums = readings.map((hasFollowed) => {
        const place = hasFollowed ? row : block.former(row)
        const areas = this.isTurned
          ? summedUp(this.source(formula, column, place)).map(turned)
          : summedUp(this.source(formula, place, column))
        return { areas, hasFollowed }
      })
      if (!sums.some(({ areas }) => areas.length)) this.others.add(formula)
      this.sums.set(key, sums)
    }
    return sums
  }
}

/** The order in which the formulas of a sheet are gone through: by blocks of rows, and there by columns. */
function isEarlier(one: Omit<CellPlace, 'sheet'>, other: Omit<CellPlace, 'sheet'>): boolean {
  const blocks = Math.floor(one.row / PAGE_ROWS) - Math.floor(other.row / PAGE_ROWS)
  return (blocks || one.column - other.column || one.row - other.row) < 0
}

/** Whether cells are added up along their single row: rows below it have nothing to do with them. */
const isAcross = ({ top, left, bottom, right }: Area) => top === bottom && left < right

/** Whether a column has nothing beside the first rows of a list: a column of sums would run along with it. */
function isBlankBeside(cells: Cells, { top, bottom }: Rows, column: number): boolean {
  for (let row = top; row <= Math.min(bottom, top + LONGEST_SECTION); row++) {
    if (cells.value(row, column) !== null || cells.formula(row, column) > 0) return false
  }
  return true
}

function summedUp(text: string): Area[] {
  try {
    return scanFormula(text).flatMap((token) =>
      token.kind !== 'reference' || token.prefix || !isSummedUp(text, token) ? [] : areaOf(token, 0),
    )
  } catch (error) {
    if (error instanceof SyntaxFault) return []
    throw error
  }
}

function blockOf(change: ReferenceChange): Block | undefined {
  if (change.type === 'joinList') return { ...change.area, isNew: true, isEnd: true, former: (row) => row }
  if (change.type !== 'insert' && change.type !== 'reorder') return undefined
  const { sheet } = change
  if (change.type === 'reorder') {
    const { index, count, destination } = change
    const end = destination + count
    const former = (row: number) => {
      if (row >= destination && row < end) return row - destination + index
      const without = row < end ? row : row - count
      return without < index ? without : without + count
    }
    return { sheet, isNew: false, top: destination, bottom: end - 1, left: 0, right: Infinity, former }
  }
  const { intervals, isTotal, from = 0, to = Infinity } = change
  if (isTotal || intervals.length !== 1) return undefined
  const { index, count } = intervals[0]!
  const former = (row: number) => closedUp(row, intervals)
  return { sheet, isNew: true, top: index, bottom: index + count - 1, left: from, right: to, former }
}
