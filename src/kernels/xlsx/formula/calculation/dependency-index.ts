/*
 * Turns the formulas of a workbook into vertical runs of equal shape and records which cells each
 * run reads, so that a change can be followed to the formulas it affects. The constructor scans
 * all sheets. Later `update` reads the runs of an area again, replaces those that differ and links
 * the new ones. `readers` goes the other way: from a changed area through the links to the rows of
 * the runs that read it. Replaced runs are only flagged as no longer current, and their links stay
 * in the lists, so lookups through links depend on that flag.
 */
import { type Area, LAST_COLUMN, LAST_ROW, type SheetArea, type Workbook } from '../../store'
import type { RelativeArea } from '../syntax/expression'
import type { FormulaShape, FormulaShapes } from './shapes'

/** Formulas of one shape, one below the other. */
export interface FormulaRun {
  readonly sheet: number
  readonly column: number
  readonly top: number
  readonly bottom: number
  readonly shape: FormulaShape
  /** False once the formulas are others. */
  isCurrent: boolean
}

/** That the formulas of a run read an area. `top` and `bottom` bound the rows that any of them reads. */
interface Link {
  /**
   * The rows to recalculate are worked out from `area`, which keeps the formula's own offsets. The
   * four bounds below are absolute and serve only to find the link.
   */
  readonly run: FormulaRun
  readonly area: RelativeArea
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
  /** Whether each formula reads the one above or below it, so that a change runs through the rest of the run. */
  readonly readsAbove: boolean
  readonly readsBelow: boolean
}

/**
 * A link is entered under the columns that are read, not under the column of the formulas that
 * read them.
 */
interface ColumnLinks {
  /** By block of 256 rows. */
  readonly blocks: Map<number, Link[]>
  /** Links over many blocks. */
  readonly tall: Link[]
}

/**
 * Rows 0 to 4095 span blocks 0 to 15, a difference of 15, and are entered block by block. One row
 * more gives 16 and makes the link tall.
 */
const MANY_BLOCKS = 16
const MANY_COLUMNS = 16

/**
 * Who reads whom. Filled formulas are one entry, whatever their number, and readers of a cell are found by its column
 * and block of rows.
 */
export class DependencyIndex {
  /**
   * By `columnKey`. Runs of a column are sorted by row and don't overlap, and a column without
   * runs has no entry.
   */
  private readonly runsByColumn = new Map<number, FormulaRun[]>()
  private readonly links = new Map<number, ColumnLinks>()
  /**
   * By sheet: links too wide to be entered in each of their columns. A link is either here or in
   * `links`.
   */
  private readonly wideLinks = new Map<number, Link[]>()
  private readonly volatile = new Set<FormulaRun>()

  constructor(
    private readonly workbook: Workbook,
    private readonly shapes: FormulaShapes,
  ) {
    for (const sheet of workbook.content.sheets)
      this.scan(sheet.key, { top: 0, left: 0, bottom: LAST_ROW, right: LAST_COLUMN })
  }

  get volatileRuns(): readonly FormulaRun[] {
    return [...this.volatile]
  }

  *allRuns(): Generator<FormulaRun> {
    for (const runs of this.runsByColumn.values()) yield* runs
  }

  /** The runs that have formulas in an area. */
  runsIn({ sheet, top, left, bottom, right }: SheetArea): FormulaRun[] {
    const found: FormulaRun[] = []
    const add = (runs: readonly FormulaRun[] | undefined) => {
      for (const run of runs ?? []) if (run.top <= bottom && run.bottom >= top) found.push(run)
    }
    // Goes through whichever is fewer, the known columns or those of the area, so that whole rows
    // don't cost a lookup for each possible column.
    if (right - left > this.runsByColumn.size) {
      for (const runs of this.runsByColumn.values()) {
        const [first] = runs
        if (first && first.sheet === sheet && first.column >= left && first.column <= right) add(runs)
      }
    } else for (let column = left; column <= right; column++) add(this.runsByColumn.get(columnKey(sheet, column)))
    return found
  }

  /** Learns the formulas of an area anew. */
  update(area: SheetArea): void {
    const { sheet, top, bottom } = area
    const blocks = this.workbook.sheet(sheet)?.cells.blocks ?? []
    // No column past the longest page list of these blocks can hold a formula. The 0 keeps the
    // result finite when there are no blocks.
    const width = Math.max(...blocks.slice(top >>> 8, (bottom >>> 8) + 1).map((block) => block?.pages.length ?? 0), 0)
    // Columns with known runs are taken too, as their formulas may be gone and the runs must then
    // be removed.
    const columns = new Set(this.runsIn(area).map((run) => run.column))
    for (let column = area.left; column <= Math.min(area.right, width - 1); column++) columns.add(column)
    for (const column of columns) this.updateColumn(sheet, column, top, bottom)
  }

  private updateColumn(sheet: number, column: number, top: number, bottom: number): void {
    const key = columnKey(sheet, column)
    const runs = this.runsByColumn.get(key) ?? []
    const touched = runs.filter((run) => run.top <= bottom && run.bottom >= top)
    const fresh = this.readRuns(sheet, column, top, bottom)
    // Compares only the part of a run inside the updated rows: a run of 0 to 99 counts as 10 to 19
    // when those rows are read again.
    const isSame = (run: FormulaRun, one: FormulaRun | undefined) =>
      one !== undefined &&
      run.shape === one.shape &&
      Math.max(run.top, top) === one.top &&
      Math.min(run.bottom, bottom) === one.bottom
    // Both lists are in row order, so they can be compared pairwise. If nothing differs, the runs
    // and their links stay as they are.
    if (touched.length === fresh.length && touched.every((run, index) => isSame(run, fresh[index]))) return
    // What lies outside the updated rows lives on as new runs: 0 to 99, updated at 10 to 19,
    // leaves 0 to 9 and 20 to 99. They are new objects because links of the old run must stay
    // recognisable as outdated.
    const kept = touched.flatMap((run) => {
      this.drop(run)
      return [
        ...(run.top < top ? [{ ...run, bottom: top - 1, isCurrent: true }] : []),
        ...(run.bottom > bottom ? [{ ...run, top: bottom + 1, isCurrent: true }] : []),
      ]
    })
    const added = [...kept, ...fresh].sort((a, b) => a.top - b.top)
    // Relies on the touched runs having been dropped above: the filter then leaves just those that
    // the update didn't reach.
    const next = [...runs.filter((run) => run.isCurrent), ...added].sort((a, b) => a.top - b.top)
    if (next.length > 0) this.runsByColumn.set(key, next)
    else this.runsByColumn.delete(key)
    for (const run of added) this.link(run)
  }

  private readRuns(sheet: number, column: number, top: number, bottom: number): FormulaRun[] {
    const runs: FormulaRun[] = []
    this.eachFormula(sheet, { top, left: column, bottom, right: column }, (row, _, shape) => {
      const last = runs.at(-1)
      // Shapes are compared by identity, which works because `FormulaShapes` gives the same object
      // for the same relative text.
      if (last && last.bottom === row - 1 && last.shape === shape) runs[runs.length - 1] = { ...last, bottom: row }
      else runs.push({ sheet, column, top: row, bottom: row, shape, isCurrent: true })
    })
    return runs
  }

  /** Reads all formulas of a sheet that the index doesn't know yet. */
  private scan(sheet: number, area: Area): void {
    // Cells arrive by blocks of rows and within them by columns, so several columns are open at
    // once. Within one column the rows still ascend, and a run can continue across a block's
    // border.
    const open = new Map<number, { top: number; bottom: number; shape: FormulaShape }[]>()
    this.eachFormula(sheet, area, (row, column, shape) => {
      let runs = open.get(column)
      if (!runs) open.set(column, (runs = []))
      const last = runs.at(-1)
      if (last && last.bottom === row - 1 && last.shape === shape) last.bottom = row
      else runs.push({ top: row, bottom: row, shape })
    })
    for (const [column, found] of open) {
      const runs = found.map((run): FormulaRun => ({ sheet, column, isCurrent: true, ...run }))
      this.runsByColumn.set(columnKey(sheet, column), runs)
      for (const run of runs) this.link(run)
    }
  }

  private eachFormula(
    sheet: number,
    { top, left, bottom, right }: Area,
    visit: (row: number, column: number, shape: FormulaShape) => void,
  ): void {
    const blocks = this.workbook.sheet(sheet)?.cells.blocks ?? []
    for (let index = top >>> 8; index <= Math.min(bottom >>> 8, blocks.length - 1); index++) {
      const pages = blocks[index]?.pages ?? []
      for (let column = left; column <= Math.min(right, pages.length - 1); column++) {
        const formulas = pages[column]?.formulas
        if (!formulas) continue
        const last = Math.min(formulas.length - 1, bottom - index * 256)
        for (let at = Math.max(0, top - index * 256); at <= last; at++) {
          // Only positive numbers stand for a formula of the cell itself; cells filled by an array
          // formula elsewhere carry a negative one. A formula without a shape is left out and so
          // ends a run.
          const shape = formulas[at]! > 0 ? this.shapes.get(formulas[at]!) : null
          if (shape) visit(index * 256 + at, column, shape)
        }
      }
    }
  }

  /**
   * Links aren't searched for and removed; `readers` passes over them once the flag is false.
   */
  private drop(run: FormulaRun): void {
    run.isCurrent = false
    this.volatile.delete(run)
  }

  private link(run: FormulaRun): void {
    if (run.shape.compiled.isVolatile) this.volatile.add(run)
    for (const { sheet = run.sheet, area } of run.shape.precedents(run.sheet)) {
      const side = (at: number, isFixed: boolean) => (isFixed ? at : at + run.column)
      const [left, right] = [side(area.left, area.isLeftFixed), side(area.right, area.isRightFixed)]
      // An end that moves counts for the first and the last formula. A run in rows 4 to 9 that
      // reads from two rows above to one above gives 2, 7, 3 and 8, so the link spans 2 to 8.
      const rows = [
        ...(area.isTopFixed ? [area.top] : [area.top + run.top, area.top + run.bottom]),
        ...(area.isBottomFixed ? [area.bottom] : [area.bottom + run.top, area.bottom + run.bottom]),
      ]
      // Formulas of a run can read each other only if the area includes their own column on their
      // own sheet.
      const isOwn = sheet === run.sheet && Math.min(left, right) <= run.column && Math.max(left, right) >= run.column
      const moves = isOwn && !area.isTopFixed && !area.isBottomFixed
      this.addLink(sheet, {
        run,
        area,
        readsAbove: moves && area.top <= -1 && area.bottom >= -1,
        readsBelow: moves && area.top <= 1 && area.bottom >= 1,
        left: Math.max(0, Math.min(left, right)),
        right: Math.min(LAST_COLUMN, Math.max(left, right)),
        top: Math.max(0, Math.min(...rows)),
        bottom: Math.min(LAST_ROW, Math.max(...rows)),
      })
    }
  }

  private addLink(sheet: number, link: Link): void {
    if (link.right - link.left >= MANY_COLUMNS) {
      const wide = this.wideLinks.get(sheet)
      if (wide) wide.push(link)
      else this.wideLinks.set(sheet, [link])
      return
    }
    const [first, last] = [link.top >>> 8, link.bottom >>> 8]
    for (let column = link.left; column <= link.right; column++) {
      const key = columnKey(sheet, column)
      let links = this.links.get(key)
      if (!links) this.links.set(key, (links = { blocks: new Map(), tall: [] }))
      if (last - first >= MANY_BLOCKS) {
        links.tall.push(link)
        continue
      }
      // The link stands in each block it touches, so a change across several blocks can meet it
      // more than once. Visitors must bear repeats, as `markRun` does by skipping marked cells.
      for (let block = first; block <= last; block++) {
        const list = links.blocks.get(block)
        if (list) list.push(link)
        else links.blocks.set(block, [link])
      }
    }
  }

  /** Tells which formulas read a changed area directly: rows `from` to `to` of a run. */
  readers(changed: SheetArea, visit: (run: FormulaRun, from: number, to: number) => void): void {
    const { sheet, top, left, bottom, right } = changed
    const test = (links: readonly Link[] | undefined) => {
      for (const link of links ?? []) {
        // Blocks and tall lists narrow the search only roughly, so the rows are tested exactly
        // here.
        if (!link.run.isCurrent || link.top > bottom || link.bottom < top) continue
        // Needed for wide links, which are found by sheet alone.
        if (link.left > right || link.right < left) continue
        readingRows(link, top, bottom, visit)
      }
    }
    test(this.wideLinks.get(sheet))
    const inColumn = (links: ColumnLinks | undefined) => {
      if (!links) return
      test(links.tall)
      const [first, last] = [top >>> 8, bottom >>> 8]
      if (last - first > links.blocks.size) {
        for (const [block, list] of links.blocks) if (block >= first && block <= last) test(list)
      } else for (let block = first; block <= last; block++) test(links.blocks.get(block))
    }
    if (right - left > this.links.size) {
      for (const [key, links] of this.links) {
        // Undoes `columnKey`: the remainder is the column, the quotient the sheet.
        const column = key % COLUMNS
        if (Math.floor(key / COLUMNS) === sheet && column >= left && column <= right) inColumn(links)
      }
    } else for (let column = left; column <= right; column++) inColumn(this.links.get(columnKey(sheet, column)))
  }
}

/**
 * One more than the last column, so that keys of different sheets can't coincide. Being declared
 * below the class does no harm, as it is read only when methods run.
 */
const COLUMNS = LAST_COLUMN + 1
const columnKey = (sheet: number, column: number) => sheet * COLUMNS + column

/** The rows of a run whose formulas read some row from `top` to `bottom`, or are reached from there. */
function readingRows(
  { run, area, readsAbove, readsBelow }: Link,
  top: number,
  bottom: number,
  visit: (run: FormulaRun, from: number, to: number) => void,
): void {
  // If both ends are fixed, neither branch applies and the whole run stays: all its formulas read
  // the same rows.
  let [from, to] = [run.top, run.bottom]
  if (!area.isTopFixed && !area.isBottomFixed) {
    // For a run in rows 4 to 9 that reads offsets -2 to -1, a change in row 5 gives 5 + 1 = 6 to 5
    // + 2 = 7: just these two formulas read row 5.
    from = Math.max(from, top - Math.max(area.top, area.bottom))
    to = Math.min(to, bottom - Math.min(area.top, area.bottom))
  } else if (area.isTopFixed !== area.isBottomFixed) {
    // One end moves with the cell, as in a running total: the area lies between it and the fixed one.
    const [end, offset] = area.isTopFixed ? [area.top, area.bottom] : [area.bottom, area.top]
    // With the fixed end at row 0 and offset 0, a change in row 40 reaches the formulas from row
    // 40 down. If the fixed end itself lies in the changed rows, the whole run reads them.
    if (end < top) from = Math.max(from, top - offset)
    else if (end > bottom) to = Math.min(to, bottom - offset)
  }
  if (from > to) return
  // Where each formula reads the one above, a change reaches all that follow, so they are reported
  // at once. Otherwise `markReaders` would advance through a long chain a row or so at a time.
  visit(run, readsBelow ? run.top : from, readsAbove ? run.bottom : to)
}
