import type { CellPlace } from '../../calculation'
import type { Steps } from '@/kernels/frame'
import { arrayAt, CellError, LAST_COLUMN, LAST_ROW, type Scalar, type SheetArea, type Workbook } from '../../store'
import { CYCLE_ERROR, Evaluation, Lambda, Matrix, NUMBER_ERROR, type Value } from '../value'
import type { DependencyIndex, FormulaRun } from './dependency-index'
import { CellMarks, FILLED, ROUND, VISITING, WAITING } from './marks'
import type { FormulaShapes } from './shapes'
import { writeArray } from './spill'

/** Thrown by the gate: cells must be calculated before the formula that reads them. One object serves all throws. */
const DEMAND = { isDemand: true }

const MOST_FORMULAS_AT_ONCE = 64
const MILLISECONDS_AT_ONCE = 5

/** Spills may make each other grow; a workbook that never settles is left as it is. */
const MAX_PASSES = 100

interface CalculationOutcome {
  readonly cycles: readonly (readonly CellPlace[])[]
  /** Areas that formulas would fill if nothing stood in their way, with the formula's cell. */
  readonly blocked: ReadonlyMap<string, { readonly place: CellPlace; readonly area: SheetArea }>
}

/**
 * One calculation: it marks all formulas that a change reaches, then calculates each of them once. A formula that reads
 * one which still waits is tried again after that one. The stack is its own, so that chains may be of any length.
 */
export class Calculation {
  private readonly marks = new CellMarks()
  private readonly evaluation: Evaluation
  /** Cells on their way, the innermost last. */
  private readonly stack: CellPlace[] = []
  private demanded: SheetArea | undefined
  private changed: SheetArea[] = []
  private readonly cycles: CellPlace[][] = []
  private readonly rounds = new Map<string, CellPlace>()
  private readonly blocked = new Map<string, { readonly place: CellPlace; readonly area: SheetArea }>()

  constructor(
    private readonly workbook: Workbook,
    private readonly shapes: FormulaShapes,
    private readonly index: DependencyIndex,
    formulaText: Evaluation['formulaText'],
  ) {
    this.evaluation = new Evaluation(workbook, formulaText, {
      cell: (sheet, row, column) => {
        if (this.marks.count > 0) this.demandCell(sheet, row, column)
      },
      area: (area) => {
        if (!this.isSettled(area)) this.demand(area)
      },
      isSettled: (area) => this.isSettled(area),
    })
  }

  private isSettled(area: SheetArea): boolean {
    return this.marks.count === 0 || !this.marks.some(area, (_, __, mark) => mark !== ROUND)
  }

  private demandCell(sheet: number, row: number, column: number): void {
    const mark = this.marks.get(sheet, row, column)
    if (mark && mark !== ROUND) this.demand({ sheet, top: row, left: column, bottom: row, right: column })
  }

  private demand(area: SheetArea): never {
    this.demanded = area
    throw DEMAND
  }

  /** Marks formulas, and with them everything that reads them. */
  markRun(run: FormulaRun, from = run.top, to = run.bottom): void {
    const { sheet, column } = run
    const isRound = (row: number) => this.rounds.size > 0 && this.rounds.has(keyOf(sheet, row, column))
    this.marks.fill(sheet, column, from, to, WAITING, isRound, (first, last) => {
      this.markFilled(run, first, last)
      this.changed.push({ sheet, top: first, left: column, bottom: last, right: column })
    })
  }

  /** The cells that marked array formulas fill wait with them. */
  private markFilled({ sheet: key, column, shape }: FormulaRun, from: number, to: number): void {
    if (!shape.takesArrays) return
    const sheet = this.workbook.sheet(key)
    if (!sheet || sheet.arrays.size === 0) return
    for (let row = from; row <= to; row++) {
      const area = arrayAt(sheet.arrays, row, column)?.[1]
      if (!area || (area.top === area.bottom && area.left === area.right)) continue
      for (let y = area.top; y <= area.bottom; y++) {
        for (let x = area.left; x <= area.right; x++) {
          // A formula that has come between them is calculated itself.
          if (this.marks.get(key, y, x) === 0 && sheet.cells.formula(y, x) <= 0) this.marks.set(key, y, x, FILLED)
        }
      }
      const { top, left, bottom, right } = area
      this.changed.push({ sheet: key, top, left, bottom, right })
    }
  }

  /** Marks everything that reads the areas, directly or through others. */
  markReaders(areas: readonly SheetArea[]): void {
    this.changed = this.changed.concat(areas)
    while (this.changed.length > 0) {
      const area = this.changed.pop()!
      this.index.readers(area, (run, from, to) => this.markRun(run, from, to))
    }
  }

  /** Whether a cell is marked, so that it would be calculated. */
  reaches({ sheet, row, column }: CellPlace): boolean {
    return this.marks.get(sheet, row, column) !== 0
  }

  get isIdle(): boolean {
    return this.marks.count === 0
  }

  *run(): Steps<CalculationOutcome> {
    for (let pass = 0; pass < MAX_PASSES && this.marks.count > 0; pass++) {
      this.spilled = []
      // What was learned of cells that wait anew is no longer right.
      this.evaluation.written()
      for (const { key } of this.workbook.content.sheets) {
        let [top, left] = [0, 0]
        const begin = (row: number, column: number, mark: number) => {
          if (mark !== WAITING) return false
          top = row & ~255
          left = column
          this.stack.push({ sheet: key, row, column })
          return !this.workOff()
        }
        /** Goes on in the column of the last pause: whoever looked at a long row from its start would need a pause again. */
        const isPaused = () => {
          const [bottom, right] = [top + 255, LAST_COLUMN]
          return (
            this.marks.some({ sheet: key, top, left, bottom, right }, begin) ||
            this.marks.some({ sheet: key, top: bottom + 1, left: 0, bottom: LAST_ROW, right }, begin)
          )
        }
        while (isPaused()) {
          do yield
          while (!this.workOff())
        }
      }
      this.iterate()
      this.markReaders(this.spilled)
    }
    return { cycles: this.cycles, blocked: this.blocked }
  }

  private spilled: SheetArea[] = []

  private pauseAt = 0
  /** So many formulas are calculated before the clock is read again: few where each of them takes long. */
  private atOnce = 1
  private leftAtOnce = 1
  private lastLook = 0

  /** Calculates what is on the stack. False when it's time for a pause before all is done. */
  private workOff(): boolean {
    const { stack } = this
    while (stack.length > 0) {
      if (--this.leftAtOnce <= 0) {
        const now = Date.now()
        const isQuick = now - this.lastLook < MILLISECONDS_AT_ONCE
        this.atOnce = isQuick ? Math.min(this.atOnce * 2, MOST_FORMULAS_AT_ONCE) : 1
        this.leftAtOnce = this.atOnce
        this.lastLook = now
        if (now >= this.pauseAt) {
          this.pauseAt = now + MILLISECONDS_AT_ONCE
          return false
        }
      }
      const place = stack.at(-1)!
      const { sheet, row, column } = place
      const mark = this.marks.get(sheet, row, column)
      if (mark === 0 || mark === FILLED) {
        stack.pop()
        continue
      }
      if (mark === WAITING) this.marks.set(sheet, row, column, VISITING)
      const depth = stack.length
      if (this.tryCell(place)) {
        stack.length = depth - 1
        this.finish(place)
      } else this.pushDemanded(place)
    }
    return true
  }

  /** Calculates one cell; false when it reads others that still wait. */
  private tryCell(place: CellPlace): boolean {
    try {
      this.write(place, this.evaluate(place))
      return true
    } catch (error) {
      if (error !== DEMAND) throw error
      return false
    }
  }

  private evaluate({ sheet, row, column }: CellPlace): Scalar | Matrix | undefined {
    const number = this.workbook.sheet(sheet)!.cells.formula(row, column)
    const shape = number > 0 ? this.shapes.get(number) : null
    if (!shape) return undefined
    if (shape.compiled.isForeign) {
      // A file's result stays; what was typed has none yet.
      return this.workbook.sheet(sheet)!.cells.value(row, column) === null ? CellError.of('#NAME?') : undefined
    }
    const { evaluation } = this
    evaluation.enter(sheet, row, column)
    let value: Value
    try {
      value = shape.compiled.run(evaluation)
      if (shape.takesArrays) return checked(evaluation.read(value))
      return checked(evaluation.single(value))
    } catch (error) {
      if (error instanceof CellError) return error
      if (error instanceof RangeError) return NUMBER_ERROR // The stack's end, by recursion that nobody counts.
      throw error
    }
  }

  private write({ sheet, row, column }: CellPlace, result: Scalar | Matrix | undefined): void {
    if (result === undefined) return
    const { cells } = this.workbook.sheet(sheet)!
    const isArray = this.shapes.get(cells.formula(row, column))?.takesArrays
    if (isArray) {
      const resized = writeArray(this.workbook, sheet, row, column, result)
      this.spilled.push(...resized)
      const isBlocked = this.workbook.sheet(sheet)!.cells.value(row, column) === CellError.of('#SPILL!')
      if (isBlocked && result instanceof Matrix) {
        const [bottom, right] = [row + result.rows - 1, column + result.columns - 1]
        const area = { sheet, top: row, left: column, bottom, right }
        this.blocked.set(keyOf(sheet, row, column), { place: { sheet, row, column }, area })
      }
      const own = resized.length ? undefined : arrayAt(this.workbook.sheet(sheet)!.arrays, row, column)?.[1]
      for (const { left, right } of own ? [own] : resized.length ? resized : [{ left: column, right: column }]) {
        for (let x = left; x <= right; x++) this.evaluation.written(sheet, x)
      }
      return
    }
    const value = result instanceof Matrix ? (result.values[0] ?? 0) : (result ?? 0)
    if (Object.is(cells.value(row, column), value)) return
    this.workbook.edit(sheet).cells.setResult(row, column, value)
    this.evaluation.written(sheet, column)
  }

  private finish({ sheet, row, column }: CellPlace): void {
    this.marks.set(sheet, row, column, 0)
    const found = this.workbook.sheet(sheet)!
    const area = found.arrays.size > 0 ? arrayAt(found.arrays, row, column)?.[1] : undefined
    if (!area) return
    for (let y = area.top; y <= area.bottom; y++) {
      for (let x = area.left; x <= area.right; x++) {
        if (this.marks.get(sheet, y, x) === FILLED) this.marks.set(sheet, y, x, 0)
      }
    }
  }

  /** Puts what a formula waits for above it on the stack, or closes a circle. */
  private pushDemanded(place: CellPlace): void {
    const area = this.demanded!
    const waiting: CellPlace[] = []
    let closing: CellPlace | undefined
    this.marks.some(area, (row, column, mark) => {
      const cell = mark === FILLED ? this.fillerOf(area.sheet, row, column) : { sheet: area.sheet, row, column }
      const own = mark === FILLED ? this.marks.get(cell.sheet, cell.row, cell.column) : mark
      if (own === VISITING) closing ??= cell
      else if (own === WAITING) waiting.push(cell)
      else if (own === 0 || own === FILLED) this.marks.set(area.sheet, row, column, 0) // Nothing fills it any more.
    })
    if (closing) this.closeCircle(closing, place)
    else for (let index = waiting.length - 1; index >= 0; index--) this.stack.push(waiting[index]!)
  }

  /** The cell whose array formula fills another one. */
  private fillerOf(sheet: number, row: number, column: number): CellPlace {
    const found = this.workbook.sheet(sheet)!
    const area = found.arrays.get(-found.cells.formula(row, column))
    return area ? { sheet, row: area.top, column: area.left } : { sheet, row, column }
  }

  private closeCircle(first: CellPlace, last: CellPlace): void {
    const start = this.stack.findLastIndex((cell) => isSame(cell, first))
    const circle = this.stack
      .slice(start)
      .filter((cell) => this.marks.get(cell.sheet, cell.row, cell.column) === VISITING || isSame(cell, last))
    const { iterate } = this.workbook.content.calculation
    if (!iterate) this.cycles.push(this.inOrder(circle))
    for (const cell of circle) {
      if (iterate) {
        this.marks.set(cell.sheet, cell.row, cell.column, ROUND)
        this.rounds.set(keyOf(cell.sheet, cell.row, cell.column), cell)
      } else {
        this.write(cell, CYCLE_ERROR)
        this.finish(cell)
      }
    }
  }

  private inOrder(cells: readonly CellPlace[]): CellPlace[] {
    const order = new Map(this.workbook.content.sheets.map((sheet, index) => [sheet.key, index]))
    return [...cells].sort((a, b) => order.get(a.sheet)! - order.get(b.sheet)! || a.row - b.row || a.column - b.column)
  }

  /** Calculates circles again and again until their values settle, then what reads them. */
  private iterate(): void {
    if (this.rounds.size === 0) return
    const cells = this.inOrder([...this.rounds.values()])
    const { maxIterations = 100, maxChange = 0.001 } = this.workbook.content.calculation
    const valueOf = ({ sheet, row, column }: CellPlace) => this.workbook.sheet(sheet)!.cells.value(row, column)
    for (let round = 1; round < maxIterations; round++) {
      let change = 0
      for (const cell of cells) {
        const before = valueOf(cell)
        this.tryCell(cell)
        const after = valueOf(cell)
        if (typeof before === 'number' && typeof after === 'number') change = Math.max(change, Math.abs(after - before))
        else if (before !== after) change = Infinity
      }
      if (change <= maxChange) break
    }
    this.markReaders(
      cells.map(({ sheet, row, column }) => ({ sheet, top: row, left: column, bottom: row, right: column })),
    )
  }
}

const keyOf = (sheet: number, row: number, column: number) => `${sheet},${row},${column}`
const isSame = (a: CellPlace, b: CellPlace) => a.row === b.row && a.column === b.column && a.sheet === b.sheet

const MAX_TEXT = 32_767

/** Texts longer than a cell holds fail; functions are no values. */
function checked(value: Scalar | Matrix | Lambda): Scalar | Matrix {
  if (value instanceof Lambda) return CellError.of('#CALC!')
  if (typeof value === 'string' && value.length > MAX_TEXT) return CellError.of('#VALUE!')
  if (value instanceof Matrix && value.values.length === 0) return CellError.of('#CALC!')
  return value
}
