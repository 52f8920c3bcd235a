import type { Steps } from '@/kernels/frame'
import type { Interval } from './intervals'
import type { Area, Scalar, SheetArea, Workbook } from './store'

/** One cell of the workbook. */
export interface CellPlace {
  /** The sheet's key. */
  readonly sheet: number
  readonly row: number
  readonly column: number
}

/** A change of the workbook's shape that references follow. Sheets are named by their keys. */
export type ReferenceChange =
  /**
   * Cells make room for rows (columns) that come, or close up after some are gone. With `from` and `to` only those
   * columns (rows) take part.
   */
  | {
      readonly type: 'insert' | 'delete'
      readonly sheet: number
      readonly axis: 'row' | 'column'
      readonly intervals: readonly Interval[]
      readonly from?: number
      readonly to?: number
      /** The new cells add up what is above them: sums below don't count them, too. */
      readonly isTotal?: boolean
      /** Areas that stay whole though they are cut, as pivot tables do, and how far they move. References follow them. */
      readonly whole?: readonly { readonly area: Area; readonly shift: number }[]
    }
  /** Whole rows (columns) change places: the block begins at `destination` afterwards. */
  | {
      readonly type: 'reorder'
      readonly sheet: number
      readonly axis: 'row' | 'column'
      readonly index: number
      readonly count: number
      readonly destination: number
    }
  /** Somebody wrote into empty rows between a list and its sum, in the columns of the list: it takes these rows in. */
  | { readonly type: 'joinList'; readonly area: SheetArea }
  /** Cells were cut and pasted: references to them follow, references to what they covered break. */
  | { readonly type: 'move'; readonly source: SheetArea; readonly target: CellPlace }
  | { readonly type: 'renameSheet'; readonly from: string; readonly to: string }
  | { readonly type: 'deleteSheet'; readonly name: string }
  /** A sheet's tab goes elsewhere. `order` has the names of all sheets as they stand then. */
  | { readonly type: 'moveSheet'; readonly name: string; readonly order: readonly string[] }
  /** Structured references take the new names. */
  | {
      readonly type: 'renameTable'
      readonly from: string
      readonly to: string
      readonly columns?: Readonly<Record<string, string>>
    }
  /** Columns of a table have gone, or all of it: structured references to several keep the others, all else breaks. */
  | {
      readonly type: 'cutTable'
      readonly name: string
      /** All that it had, in their order. */
      readonly columns: readonly { readonly name: string; readonly isLeft: boolean }[]
    }
  /** Structured references become plain ones. */
  | { readonly type: 'deleteTable'; readonly name: string }
  /** A table takes in the rows down to `bottom`: references to all its rows, with or without headers, do as well. */
  | { readonly type: 'growTable'; readonly area: SheetArea; readonly headerRows: number; readonly bottom: number }
  /** A pivot table that fills an area has got so many more rows and columns of items, or fewer: its totals move. */
  | { readonly type: 'fitOutput'; readonly area: SheetArea; readonly rows: ItemGrowth; readonly columns: ItemGrowth }
  /** A formula goes out of its table: what it reads of its own row stands beside it there, too. */
  | { readonly type: 'leaveTable' }
  /** `sheet` is the one that alone knows the name. */
  | { readonly type: 'renameName'; readonly from: string; readonly to: string; readonly sheet?: number }
  /** References to another workbook break; links behind it move up. `number` is the one in formulas. */
  | { readonly type: 'deleteLink'; readonly number: number }

export interface ItemGrowth {
  /** Where the last item stood. */
  readonly last: number
  readonly by: number
}

export interface AdjustedFormula<T> {
  readonly formula: T
  /** Whether the result may differ: a range grew, shrank or broke, or the formula asks where cells are. */
  readonly isChanged: boolean
  /** Whether it holds for this cell alone, as its references lie beyond the sheet: others that share the formula keep theirs. */
  readonly isOwn?: boolean
}

export interface EvaluationStep {
  readonly expression: string
  readonly value: Scalar
}

/** A formula text that can't be read. `position` counts from 0 in the text as it was given. */
export class FormulaTextError extends Error {
  constructor(
    message: string,
    readonly position: number,
  ) {
    super(message)
    this.name = 'FormulaTextError'
  }
}

/** The result of a formula outside the cells: several values are rows of equal length. */
export type FormulaResult = Scalar | readonly (readonly Scalar[])[]

/** What the rest of the kernel asks of formulas: `createFormulaEngine(workbook)` of `./formula` gives it. */
export interface FormulaEngine {
  /**
   * The source of a formula that was typed for a cell, with or without its "=". Throws a `FormulaTextError`.
   * `kind` is "dynamic" when its result may have several values, so that it spills; with `isSingle` it takes the one
   * value of its own row or column.
   */
  read(
    text: string,
    place: CellPlace,
    isSingle?: boolean,
  ): { readonly source: string; readonly kind: 'plain' | 'dynamic' }
  /** The number of a formula that was typed for a cell: one that was filled down keeps its number. As `read` otherwise. */
  add(text: string, place: CellPlace, isSingle?: boolean): number
  /** The formula of a cell as people see it: with "=", without file prefixes, with the locale's separator. */
  text(formula: number, row: number, column: number): string
  /** The same, but without "=", for a source that stands elsewhere, such as in a name or rule. */
  textOf(source: string): string
  /** The formula of a cell as files write it there. */
  source(formula: number, row: number, column: number): string
  /** How often a formula of a cell calls a sheet, name, table or function that there isn't. */
  unknownNames(formula: number, place: CellPlace): number

  /**
   * The formula that does the same after a change. `before` and `after` are the cell's places. The same number comes
   * back as long as the relative form stays.
   */
  adjust(formula: number, before: CellPlace, after: CellPlace, change: ReferenceChange): AdjustedFormula<number>
  /**
   * The same for a source written for the cell `place`, which stands at `after` then. One that `showsLists`, as charts do,
   * takes in the rows that a list with a sum gets.
   */
  adjustSource(
    source: string,
    place: CellPlace,
    change: ReferenceChange,
    after?: CellPlace,
    showsLists?: boolean,
  ): AdjustedFormula<string>
  /** Once the formulas are adjusted: whether new rows have become the first ones of a list with a sum right below. */
  hasListFrom(change: ReferenceChange): boolean
  /** Likewise for a list that ends with them now, right before its sum. */
  hasListTo(change: ReferenceChange): boolean
  /**
   * The formula of a cell whose row is sorted to another place: it reads the same cells of other sheets as before, where
   * no rows have moved, and those of its own sheet that `stays` names. Without it, all others lie in its row.
   */
  sorted(formula: number, before: CellPlace, after: CellPlace, stays?: (area: Area) => boolean): number
  /** A source for another cell: relative references move along. */
  translate(source: string, from: CellPlace, to: CellPlace): string
  /** The same where rows become columns. */
  turn(source: string, from: CellPlace, to: CellPlace): string

  /**
   * Tells that formulas and values of these cells (of all, without `areas`) are others now and that all results are
   * right: after opening, undoing, restoring and changes of shape. Costs next to nothing until a calculation needs it.
   */
  follow(areas?: readonly SheetArea[]): void
  /**
   * Takes `workbook.dirty` and calculates, precedents first, what depends on it, on volatile functions and on names,
   * tables or sheets that are no longer those of the last calculation (records are compared by identity). Results go
   * into the grids. "all" calculates every formula, also in manual mode. Without dirty cells and volatile formulas it
   * returns at once.
   */
  calculate(scope?: 'changed' | 'all'): void
  calculateInSteps(scope?: 'changed' | 'all'): Steps<void>
  /** Tells which cells depend on functions whose results change by themselves, such as the time. */
  volatileCells(): (place: CellPlace) => boolean
  /** The cells of each circular chain, in the order of sheets, rows and columns. */
  cycles(): readonly (readonly CellPlace[])[]

  /**
   * The value of a formula that doesn't stand in a cell: of rules, validations and names. `base` is the cell for which
   * the source is written, `place` the one for which it is asked. Parsed forms are kept by source.
   */
  evaluate(source: string, base: CellPlace, place: CellPlace): FormulaResult
  /** The format of a date, a time or money that a formula gives by its form; nothing for other results. */
  resultFormat(formula: number, place: CellPlace): string | undefined
  /** The same for many places, as long as no cell changes: what is learned about whole columns is kept for the next one. */
  prepare(source: string, base: CellPlace): (place: CellPlace) => FormulaResult
  /** The areas that a source refers to, as far as they stand in the text; nothing for one that is more than references. */
  references(source: string, place: CellPlace): readonly SheetArea[] | undefined

  /** How a cell's formula comes to its result, innermost expressions first. */
  steps(place: CellPlace, limit: number): readonly EvaluationStep[]
  /** Functions by name, and what the formula refers to, as it is written. */
  describe(place: CellPlace): {
    readonly functions: readonly string[]
    readonly references: readonly { readonly text: string; readonly area: SheetArea }[]
  }
  precedents(place: CellPlace): readonly SheetArea[]
  /** Formula cells that refer to the area directly. */
  dependents(area: SheetArea, limit: number): readonly CellPlace[]
}

export type CreateFormulaEngine = (workbook: Workbook) => FormulaEngine

export type { Area }
