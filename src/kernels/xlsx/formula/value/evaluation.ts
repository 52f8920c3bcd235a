import {
  type Area,
  CellError,
  intersection,
  NUMBER,
  PAGE_ROWS,
  pageValue,
  type CellPage,
  type Scalar,
  type SheetArea,
  type Workbook,
  ERROR,
} from '../../store'
import { ExactSum } from '../../exact-sum'
import { Coercion } from './coerce'
import { NUMBER_ERROR, VALUE_ERROR } from './errors'
import { Lambda, Matrix, Reference, SparseMatrix, type Value } from './value'

/** What evaluation asks before it reads cells whose formulas may not be calculated yet. */
export interface CellGate {
  /** Throws when the cell must be calculated first; the formula is tried again after that. */
  cell(sheet: number, row: number, column: number): void
  area(area: SheetArea): void
  /** Whether all cells of the area are calculated. */
  isSettled(area: SheetArea): boolean
}

const OPEN: CellGate = { cell() {}, area() {}, isSettled: () => true }

/** No formula may run away: steps of one formula, and values of one array. */
const MAX_STEPS = 50_000_000
const MAX_VALUES = 5_000_000
const MAX_CALLS = 1000

/** Lists of cells with at least so many rows are kept for other formulas, the last few of each column. */
const KEPT_ROWS = 64
const MOST_KEPT = 4

/** Ends a formula that never comes to an end. It is no cell error, so that nothing on the way goes on with it. */
const EXHAUSTED = new RangeError('The formula takes too long')

/** What summing functions need to know of a column's cells from `top` to `bottom`. */
export interface ColumnSummary {
  readonly top: number
  readonly bottom: number
  /** Of the numbers. */
  readonly total: number
  readonly count: number
  readonly least: number
  readonly most: number
  /** Cells that aren't empty. */
  readonly filled: number
  readonly error: CellError | undefined
}

class Summary implements ColumnSummary {
  bottom: number
  private readonly sum = new ExactSum()
  count = 0
  least = Infinity
  most = -Infinity
  filled = 0
  error: CellError | undefined

  constructor(readonly top: number) {
    this.bottom = top - 1
  }

  get total(): number {
    return this.sum.total
  }

  add({ kinds, numbers }: CellPage, from: number, to: number): void {
    for (let index = from; index <= to; index++) {
      const kind = kinds[index]
      if (!kind) continue
      this.filled++
      if (kind === NUMBER) {
        const value = numbers[index]!
        this.sum.add(value)
        this.count++
        if (value < this.least) this.least = value
        if (value > this.most) this.most = value
      } else if (kind === ERROR) this.error ??= CellError.fromCode(numbers[index]!)
    }
  }
}

/** The cell whose formula is calculated, and how it reads the workbook. One object serves all cells, one by one. */
export class Evaluation {
  sheet = 0
  row = 0
  column = 0
  /** Values that LET and LAMBDA have named, innermost last. */
  frame: readonly Value[] = []
  /** Whether references that leave the sheet come back at its other end, as those of names and rules do. */
  wraps = false
  /** Whether several values stood where a formula of old takes one, since the last cell was entered. */
  hasMany = false
  readonly coercion: Coercion
  /** What functions have learned about columns, such as where each value stands, by sheet and column. */
  private readonly learned = new Map<number, Map<string, unknown>>()
  private readonly studies = new WeakMap<Matrix, unknown>()
  /** The last summary of each column. */
  private readonly summaries = new Map<number, Summary>()
  private steps = 0
  private drawn = 0
  private calls = 0

  constructor(
    readonly workbook: Workbook,
    /** A cell's formula as people read it. */
    readonly formulaText: (formula: number, row: number, column: number) => string,
    private readonly gate: CellGate = OPEN,
  ) {
    this.coercion = new Coercion(workbook.content.locale, workbook.clock.localNow)
  }

  enter(sheet: number, row: number, column: number): void {
    this.sheet = sheet
    this.row = row
    this.column = column
    this.frame = []
    this.hasMany = false
    this.steps = 0
    this.calls = 0
    this.drawn = 0
  }

  /** What `learn` makes of an area of one column; kept until a cell of the column changes. */
  about<Knowledge>(area: SheetArea, topic: string, learn: () => Knowledge): Knowledge {
    const key = area.sheet * 16_384 + area.left
    let known = this.learned.get(key)
    if (!known) this.learned.set(key, (known = new Map()))
    const name = `${topic} ${area.top}:${area.bottom}`
    if (!known.has(name)) known.set(name, learn())
    return known.get(name) as Knowledge
  }

  /** What `learn` makes of a matrix, kept as long as that. Matrices of long columns come again and again. */
  aboutMatrix<Knowledge>(matrix: Matrix, learn: () => Knowledge): Knowledge {
    let known = this.studies.get(matrix)
    if (known === undefined) this.studies.set(matrix, (known = learn()))
    return known as Knowledge
  }

  /** Whether an area can be read without waiting for other formulas. */
  isSettled(area: SheetArea): boolean {
    return this.gate.isSettled(area)
  }

  /** The last row of a sheet that can hold anything. */
  lastRow(sheet: number): number {
    return Math.max(0, (this.workbook.sheet(sheet)?.cells.blocks.length ?? 0) * PAGE_ROWS - 1)
  }

  /**
   * Sums up an area of one column; the answer holds until the next one. Where the last one that was asked for begins at
   * the same cell, this one goes on from there, so that a running total costs one cell for each row.
   */
  summary(area: SheetArea): ColumnSummary {
    const key = area.sheet * 16_384 + area.left
    let known = this.summaries.get(key)
    if (!known || known.top !== area.top || known.bottom > area.bottom) {
      known = new Summary(area.top)
      this.summaries.set(key, known)
    }
    if (known.bottom === area.bottom) return known
    const summary = known
    if (area.bottom === known.bottom + 1) {
      this.gate.cell(area.sheet, area.bottom, area.left)
      const page = this.workbook.sheet(area.sheet)?.cells.pageAt(area.bottom, area.left)
      const index = area.bottom % PAGE_ROWS
      if (page && index < page.kinds.length) known.add(page, index, index)
      known.bottom = area.bottom
      return known
    }
    try {
      this.pages({ ...area, top: known.bottom + 1 }, (page, from, to) => summary.add(page, from, to))
    } catch (error) {
      this.summaries.delete(key) // It may know a part of the new cells.
      throw error
    }
    known.bottom = area.bottom
    return known
  }

  /** Tells that results were written into a column, or into any, without one. */
  written(sheet?: number, column = 0): void {
    if (sheet === undefined) {
      this.learned.clear()
      this.summaries.clear()
      return
    }
    const key = sheet * 16_384 + column
    if (this.learned.size > 0) this.learned.delete(key)
    if (this.summaries.size > 0) this.summaries.delete(key)
  }

  /** Counts elementary steps; the formula fails when there are too many. */
  spend(steps: number): void {
    this.steps += steps
    if (this.steps > MAX_STEPS) throw EXHAUSTED
  }

  /** A number from 0 to 1 that is the same for the same seed, cell and calculation. */
  random(): number {
    let state = this.workbook.clock.randomSeed | 0
    for (const part of [this.sheet, this.row, this.column, this.drawn++]) {
      state = Math.imul(state ^ part ^ (state >>> 15), 0x2c1b3c6d) + 0x9e3779b9
      state = Math.imul(state ^ (state >>> 12), 0x297a2d39)
    }
    return ((state ^ (state >>> 15)) >>> 0) / 2 ** 32
  }

  /** Runs a lambda call, and ends recursion that never ends. */
  nest<Result>(act: () => Result): Result {
    this.spend(10)
    if (++this.calls > MAX_CALLS) throw EXHAUSTED
    const result = act()
    this.calls--
    return result
  }

  cell(sheet: number, row: number, column: number): Scalar {
    const found = this.workbook.sheet(sheet)
    if (!found) return CellError.of('#REF!')
    this.gate.cell(sheet, row, column)
    return found.cells.value(row, column)
  }

  /** The pages that hold an area's cells: `visit` gets the first and last index in the page, and the first one's row. */
  pages(area: SheetArea, visit: (page: CellPage, from: number, to: number, row: number, column: number) => void): void {
    const sheet = this.workbook.sheet(area.sheet)
    if (!sheet) throw CellError.of('#REF!')
    this.gate.area(area)
    const { blocks } = sheet.cells
    const lastBlock = Math.min(area.bottom >>> 8, blocks.length - 1)
    for (let index = area.top >>> 8; index <= lastBlock; index++) {
      const pages = blocks[index]?.pages
      if (!pages) continue
      const blockTop = index << 8
      const from = Math.max(0, area.top - blockTop)
      const lastColumn = Math.min(area.right, pages.length - 1)
      for (let column = area.left; column <= lastColumn; column++) {
        const page = pages[column]
        if (!page) continue
        const to = Math.min(page.kinds.length - 1, area.bottom - blockTop)
        if (to < from) continue
        this.spend(to - from + 1)
        visit(page, from, to, blockTop + from, column)
      }
    }
  }

  /** The values of an area's cells that aren't empty. */
  cells(area: SheetArea, visit: (value: Scalar, row: number, column: number) => void): void {
    const { texts } = this.workbook
    this.pages(area, (page, from, to, row, column) => {
      for (let index = from; index <= to; index++) {
        if (page.kinds[index]) visit(pageValue(page, index, texts), row + index - from, column)
      }
    })
  }

  /** Only the part of an area that can hold anything: whole columns are as long as the sheet's content. */
  used(area: SheetArea): SheetArea {
    const grid = this.workbook.sheet(area.sheet)?.cells
    if (!grid || area.bottom - area.top < 1000) return area
    const lastRow = Math.max(area.top, grid.blocks.length * PAGE_ROWS - 1)
    return area.bottom <= lastRow ? area : { ...area, bottom: lastRow }
  }

  /** All values of an area, the empty ones too. */
  matrix(area: SheetArea): Matrix {
    if (area.left !== area.right || area.bottom - area.top < KEPT_ROWS) return this.readMatrix(area)
    const kept = this.about({ ...area, top: 0, bottom: 0 }, 'matrices', () => new Map<string, Matrix>())
    const name = `${area.top}:${area.bottom}`
    let matrix = kept.get(name)
    if (matrix) return matrix
    matrix = this.readMatrix(area)
    if (kept.size >= MOST_KEPT) kept.clear()
    kept.set(name, matrix)
    return matrix
  }

  private readMatrix(area: SheetArea): Matrix {
    const [rows, columns] = [area.bottom - area.top + 1, area.right - area.left + 1]
    if (rows * columns > MAX_VALUES) throw NUMBER_ERROR
    const values: Scalar[] = []
    values.length = rows * columns
    values.fill(null)
    this.cells(area, (value, row, column) => {
      values[(row - area.top) * columns + column - area.left] = value
    })
    return new Matrix(rows, columns, values)
  }

  /** A value that can be read in full: cells as their values. */
  read(value: Value): Scalar | Matrix {
    if (value instanceof Lambda) return CellError.of('#CALC!')
    if (!(value instanceof Reference)) return value
    const [area] = value.areas
    if (value.areas.length !== 1 || !area) return VALUE_ERROR
    if (isOneCell(area)) return this.cell(area.sheet, area.top, area.left)
    return this.matrix(this.used(area))
  }

  /** Rows and columns, also of a single value. */
  table(value: Value): Matrix {
    const read = this.read(value)
    return read instanceof Matrix ? read : new Matrix(1, 1, [read])
  }

  /** The one value that stands for several: that in the formula's own row or column. */
  single(value: Value): Scalar {
    if (value instanceof Matrix) return value.values[0] ?? null
    if (value instanceof Lambda) return CellError.of('#CALC!')
    if (!(value instanceof Reference)) return value
    const [area] = value.areas
    if (value.areas.length !== 1 || !area) return VALUE_ERROR
    if (isOneCell(area)) return this.cell(area.sheet, area.top, area.left)
    if (area.left === area.right && this.row >= area.top && this.row <= area.bottom) {
      return this.cell(area.sheet, this.row, area.left)
    }
    if (area.top === area.bottom && this.column >= area.left && this.column <= area.right) {
      return this.cell(area.sheet, area.top, this.column)
    }
    return VALUE_ERROR
  }

  /**
   * The numbers that summing functions count: all in cells and arrays, and what a value given directly stands for.
   * Errors end the calculation.
   */
  numbers(values: readonly Value[], visit: (value: number) => void): void {
    for (const value of values) {
      if (typeof value === 'number') visit(value)
      else if (value instanceof Reference) {
        for (const area of value.areas) this.numbersInArea(area, visit)
      } else if (value instanceof Matrix) {
        const isFew =
          value instanceof SparseMatrix && typeof value.rest !== 'number' && !(value.rest instanceof CellError)
        const list = isFew ? value.few : value.values
        this.spend(list.length)
        for (const one of list) {
          if (typeof one === 'number') visit(one)
          else if (one instanceof CellError) throw one
        }
      } else visit(this.number(value))
    }
  }

  private numbersInArea(area: SheetArea, visit: (value: number) => void): void {
    this.pages(area, (page, from, to) => {
      const { kinds, numbers } = page
      for (let index = from; index <= to; index++) {
        const kind = kinds[index]
        if (kind === NUMBER) visit(numbers[index]!)
        else if (kind === ERROR) throw CellError.fromCode(numbers[index]!)
      }
    })
  }

  /** A single value as a number; throws the error that it is or makes. */
  number(value: Value): number {
    const number = this.coercion.toNumber(this.single(value))
    if (typeof number !== 'number') throw number
    return number
  }

  text(value: Value): string {
    const text = this.coercion.toText(this.single(value))
    if (typeof text !== 'string') throw text
    return text
  }

  boolean(value: Value): boolean {
    const boolean = this.coercion.toBoolean(this.single(value))
    if (typeof boolean !== 'boolean') throw boolean
    return boolean
  }
}

export const isOneCell = (area: Area) => area.top === area.bottom && area.left === area.right

/** What two references share; nothing when they lie apart. */
export function intersectReferences(one: Reference, other: Reference): Reference | undefined {
  const areas = one.areas.flatMap((a) =>
    other.areas.flatMap((b) => {
      const shared = a.sheet === b.sheet ? intersection(a, b) : undefined
      return shared ? [{ ...shared, sheet: a.sheet }] : []
    }),
  )
  return areas.length > 0 ? new Reference(areas) : undefined
}
