/*
 * Turns a parsed formula into nested closures that take an `Evaluation` and give a value. The
 * compiler walks the expression once: `last` handles the outermost step, `any` picks the code for
 * each kind of expression and may leave references as they are, and `value` wraps it where cell
 * contents are needed. On the way it gathers flags about the formula, which are complete only
 * after the whole walk. Whether arrays are allowed and which names are in scope is compiler state
 * that holds for a part of the walk, so code that runs later must not read it from the compiler.
 */
import { type CellValue, hundredth } from '@/spreadsheet/session/model'
import { CellError, type Scalar, type SheetArea } from '../../store'
import { callFunction, type FunctionTable, guarded, parameterKind } from '../functions/definition'
import type { Expression, ExpressionOf, SheetSpan } from '../syntax/expression'
import { parseFormula } from '../syntax/parse'
import {
  type Evaluation,
  intersectReferences,
  isOneCell,
  Lambda,
  Matrix,
  NAME_ERROR,
  NULL_ERROR,
  Reference,
  REFERENCE_ERROR,
  type Value,
  VALUE_ERROR,
} from '../value'
import { conditionalTotal } from './conditional-totals'
import { WorkbookNames } from './names'
import { mapped, operate as operateOn } from './matrices'
import { combine, OPERATIONS, withoutRounding } from './operators'
import { leavesSheet, resolveArea, resolveTablePart } from './resolve'
import { SPECIAL_FORMS } from './special-forms'

/** A formula, or a part of one, ready to run. */
export type Code = (e: Evaluation) => Value

export interface CompiledFormula {
  readonly expression: Expression
  readonly run: Code
  readonly isVolatile: boolean
  readonly asksPlace: boolean
  /** It calls a function that nobody here knows: its stored result stays. */
  readonly isForeign: boolean
  /** Places in the text where one value of several is taken. */
  readonly singles: ReadonlySet<number>
  /** Whether the result, or a value on the way to it, may be several. */
  readonly isMany: boolean
  /** Whether only the calculation tells that; see `Evaluation.hasMany`. */
  readonly mayBeMany: boolean
}

/** Turns expressions into code. One compiler serves one formula. */
export class Compiler {
  /**
   * These flags are only ever switched on, wherever in the formula the reason is found, so one
   * volatile call deep inside marks the whole formula.
   */
  private isVolatile = false
  private asksPlace = false
  private isForeign = false
  private isMany = false
  private mayBeMany = false
  private readonly singles = new Set<number>()
  /** The names that LET and LAMBDA give, in the order of `Evaluation.frame`. */
  private scope: readonly string[] = []

  private constructor(
    readonly names: WorkbookNames,
    private readonly functions: FunctionTable,
    /** Whether several values stay several, or the one in the formula's row or column is taken. */
    private arrays: boolean,
  ) {}

  static compile(
    expression: Expression,
    names: WorkbookNames,
    functions: FunctionTable,
    arrays: boolean,
  ): CompiledFormula {
    const compiler = new Compiler(names, functions, arrays)
    const run = compiler.last(expression)
    // The flags are read after `last` has run, because compiling is what sets them.
    const { isVolatile, asksPlace, isForeign, isMany, mayBeMany, singles } = compiler
    return { expression, run, isVolatile, asksPlace, isForeign, isMany, mayBeMany, singles }
  }

  /** The outermost step: it rounds what only rounding left, and gives a single value where one is wanted. */
  private last(expression: Expression): Code {
    // Only an outermost sum or difference gets this treatment. In "(A1-B1)*2" the subtraction is
    // compiled by `binary`, which hands on the plain difference of two numbers with whatever
    // rounding left in it.
    if (expression.type === 'binary' && (expression.operator === '+' || expression.operator === '-')) {
      const [left, right] = [this.value(expression.left), this.value(expression.right)]
      const operate = OPERATIONS[expression.operator]
      return (e) =>
        combine(left(e) as Scalar, right(e) as Scalar, (one, other) => {
          const result = operate(one, other, e.coercion)
          return typeof result === 'number' ? withoutRounding(result, one, other) : result
        })
    }
    // Without arrays, `value` already brings the result down to a single one. With them, the
    // result may leave here as a reference, which is why it goes through `any` and is noted by
    // hand.
    if (!this.arrays) return this.value(expression)
    if (expression.type !== 'range') this.noteSingle(expression)
    return this.any(expression)
  }

  /** Code that gives the value itself, or several where arrays are allowed: never a reference. */
  value(expression: Expression): Code {
    // A shortcut for the commonest operand, one relative cell on the formula's own sheet: it reads
    // the cell without building a `Reference` first.
    if (expression.type === 'area' && !expression.span) {
      const { area } = expression
      const isOne =
        area.top === area.bottom &&
        area.left === area.right &&
        area.isTopFixed === area.isBottomFixed &&
        area.isLeftFixed === area.isRightFixed
      if (isOne && !area.isTopFixed && !area.isLeftFixed) {
        const { top, left } = area
        return (e) => {
          // Relative places are offsets from the formula: from row 4, a `top` of -1 reads row 3.
          // From row 0 it gives -1, and the general path then decides between wrapping round and
          // an error.
          const [row, column] = [e.row + top, e.column + left]
          return row >= 0 && column >= 0 ? e.cell(e.sheet, row, column) : e.single(this.any(expression)(e))
        }
      }
    }
    const code = this.any(expression)
    if (isPlainResult(expression)) return code
    this.noteSingle(expression)
    // Copied while compiling, since `withArrays` has put the compiler's own setting back by the
    // time the code runs.
    const { arrays } = this
    return (e) => {
      const value = code(e)
      if (typeof value !== 'object' || value === null) return value
      if (!arrays) return e.single(value)
      const read = e.read(value)
      // Only here is the true size known, so this answers at run time what `mayBeMany` left open.
      // A matrix of one cell does not count.
      if (read instanceof Matrix && read.rows * read.columns > 1) e.hasMany = true
      return read
    }
  }

  /** Remembers where a formula takes one value of several, which people see as "@". */
  private noteSingle(expression: Expression): void {
    const isCells = expression.type === 'area' || expression.type === 'table'
    if (!isCells) {
      if (expression.type === 'array' || expression.type === 'spill' || expression.type === 'range') this.isMany = true
      if (mayGiveSeveral(expression)) this.mayBeMany = true
      // A name gets its mark only when its source is itself an area or table part of several
      // cells; for other names `mayBeMany` is all that is noted.
      if (!this.arrays && expression.type === 'name' && this.namesSeveral(expression)) this.singles.add(expression.at)
      return
    }
    if (!isSeveralCells(expression)) return
    this.isMany = true
    if (!this.arrays) this.singles.add(expression.at)
  }

  /** Whether a name stands for several cells, on whichever sheet. */
  private namesSeveral({ name, span }: ExpressionOf<'name'>): boolean {
    // A name given by LET or LAMBDA hides a defined name of the same spelling, so the workbook's
    // names say nothing about it.
    if (span?.book !== undefined || (!span && this.slotOf(name) >= 0)) return false
    return this.names.workbook.content.names.some((one) => {
      const expression = one.name.toLowerCase() === name.toLowerCase() ? expressionOf(one.source) : undefined
      return expression !== undefined && isSeveralCells(expression)
    })
  }

  /** Code that may give references, arrays and functions. */
  any(expression: Expression): Code {
    switch (expression.type) {
      case 'constant': {
        const { value } = expression
        return () => value
      }
      case 'missing':
        return () => null
      case 'array': {
        // Built once while compiling; every run gives the same matrix object, so whoever receives
        // it must not change it.
        const matrix = Matrix.of(expression.rows)
        return () => matrix
      }
      case 'area':
        return this.area(expression)
      case 'table':
        return this.table(expression)
      case 'name':
        return this.name(expression)
      case 'negate':
      case 'plus':
      case 'percent':
        return this.unary(expression)
      case 'binary':
        return this.binary(expression)
      case 'range':
      case 'intersection':
      case 'union':
        return this.references(expression)
      case 'single':
        return this.explicitSingle(expression)
      case 'spill':
        return this.spill(expression)
      case 'call':
        return this.call(expression)
      case 'invoke':
        return this.invoke(this.any(expression.callee), expression.arguments)
    }
  }

  private area(expression: ExpressionOf<'area'>): Code {
    const { area } = expression
    const cells = this.cells(expression)
    // An offset that leads off the sheet is an error in a cell's formula. Inside a defined name,
    // `name` sets `wraps`, and the area is resolved all the same.
    return (e) => (e.wraps || !leavesSheet(area, e.row, e.column) ? cells(e) : REFERENCE_ERROR)
  }

  private cells({ area, span }: ExpressionOf<'area'>): Code {
    if (!span) return (e) => new Reference([{ sheet: e.sheet, ...resolveArea(area, e.row, e.column) }])
    if (span.book !== undefined) return (e) => this.linkedCells(e, span, resolveArea(area, e.row, e.column))
    if (span.lastSheet !== undefined) {
      // The sheets of a span are looked up while compiling, but the area at each run. The
      // reference then holds one area for each sheet, all with the same rows and columns.
      const sheets = this.names.sheetSpan(span.sheet, span.lastSheet)
      if (sheets.length === 0) return () => REFERENCE_ERROR
      return (e) => {
        const cells = resolveArea(area, e.row, e.column)
        return new Reference(sheets.map(({ key }) => ({ sheet: key, ...cells })))
      }
    }
    const sheet = this.names.sheetKey(span.sheet)
    if (sheet === undefined) return () => REFERENCE_ERROR
    return (e) => new Reference([{ sheet, ...resolveArea(area, e.row, e.column) }])
  }

  /** Cells of another workbook, as this one remembers them. */
  private linkedCells(e: Evaluation, { book, sheet }: SheetSpan, area: Omit<SheetArea, 'sheet'>): Value {
    // The book is a number written as text that counts from 1, so "1" is the first link.
    const link = this.names.workbook.content.externalLinks[Number(book) - 1]
    const name = link && Object.keys(link.cachedValues).find((one) => one.toLowerCase() === sheet.toLowerCase())
    if (!link || name === undefined) return REFERENCE_ERROR
    const cached = link.cachedValues[name]!
    const valueAt = (row: number, column: number) => linkedValue(cached[addressOf(row, column)])
    if (area.top === area.bottom && area.left === area.right) return valueAt(area.top, area.left)
    // The digits at the end of an address give its row: "B12" becomes 11. This limits the height
    // of an area that reaches far below the remembered cells: with row 11 as the last one known, a
    // whole column gives 12 rows rather than all of the sheet's.
    const known = Object.keys(cached).map((address) => Number(/\d+$/.exec(address)?.[0] ?? 1) - 1)
    const bottom = Math.min(
      area.bottom,
      Math.max(
        area.top,
        known.reduce((last, row) => Math.max(last, row), 0),
      ),
    )
    // The cost is reported before the matrix is built, as its size depends on what the formula
    // asks for.
    e.spend((bottom - area.top + 1) * (area.right - area.left + 1))
    return Matrix.fill(bottom - area.top + 1, area.right - area.left + 1, (row, column) =>
      valueAt(area.top + row, area.left + column),
    )
  }

  /** What a name means in another workbook, as far as this one remembers its cells. */
  private linkedName(name: string, { book, sheet }: SheetSpan): Code {
    const names = this.names.workbook.content.externalLinks[Number(book) - 1]?.definedNames ?? []
    const isNamed = (one: { readonly name: string }) => one.name.toLowerCase() === name.toLowerCase()
    const found =
      names.find((one) => isNamed(one) && one.sheet?.toLowerCase() === sheet.toLowerCase()) ??
      names.find((one) => isNamed(one) && one.sheet === undefined)
    const expression = found && expressionOf(found.formula)
    if (expression?.type === 'constant') return this.any(expression)
    if (expression?.type === 'area' && expression.span) {
      // The name's source speaks of sheets in its own workbook. Adding the book sends the area to
      // `linkedCells` instead of to a sheet here with the same name.
      return this.area({ ...expression, span: { ...expression.span, book } })
    }
    this.isForeign = true
    return () => NAME_ERROR
  }

  private isDefined(name: string): boolean {
    return this.names.workbook.content.names.some((one) => one.name.toLowerCase() === name.toLowerCase())
  }

  /** A function that is handed on by its name, as in "BYROW(A1:B2,SUM)". */
  private functionNamed(name: string): Lambda | undefined {
    const upper = name.toUpperCase()
    const definition = Object.hasOwn(this.functions, upper) ? this.functions[upper]! : undefined
    // The limit of Infinity lets any number of arguments past the check in `invoke`.
    return definition && new Lambda(Infinity, (e, values) => callFunction(e, definition, values))
  }

  private table({ part }: ExpressionOf<'table'>): Code {
    const { names } = this
    if (part.rows.includes('thisRow')) this.asksPlace = true
    return (e) => {
      // A part that names no table means the one around the formula, which is known only at run
      // time.
      const table = part.table ? names.table(part.table) : names.tableAt(e.sheet, e.row, e.column)
      const area = table && resolveTablePart(table, part, e.row)
      if (area) return new Reference([area])
      return part.rows.includes('thisRow') && table ? VALUE_ERROR : REFERENCE_ERROR
    }
  }

  /** The place in the frame of a name that LET or LAMBDA gave, or -1. */
  slotOf(name: string): number {
    // The last match is the innermost: in a scope of "x", "y", "x", the name "x" has slot 2, so an
    // inner LET hides an outer one.
    return this.scope.lastIndexOf(name.toLowerCase())
  }

  private name({ name, span }: ExpressionOf<'name'>): Code {
    // The order decides what a name means: first one from LET or LAMBDA, then one of a linked
    // workbook, then a defined name, and a function only if no name is defined that way.
    const slot = span ? -1 : this.slotOf(name)
    if (slot >= 0) return (e) => e.frame[slot] ?? null
    if (span?.book !== undefined) return this.linkedName(name, span)
    const called = span || this.isDefined(name) ? undefined : this.functionNamed(name)
    if (called) return () => called
    const { names, functions } = this
    const codes = new Map<number, Code>()
    const key = span?.sheet ? names.sheetKey(span.sheet) : undefined
    // A name may mean something else on each sheet, so its code is compiled on first use and kept
    // by sheet.
    const compiled = (e: Evaluation): Code => {
      const sheet = key ?? e.sheet
      let code = codes.get(sheet)
      if (code) return code
      const record = names.name(name, sheet)
      // While it is read, the name means nothing: a name that refers to itself would never end.
      codes.set(sheet, () => NAME_ERROR)
      code = record ? codeOfSource(record.source, names, functions) : () => NAME_ERROR
      codes.set(sheet, code)
      return code
    }
    return (e) => {
      const code = compiled(e)
      const { frame, wraps } = e
      // The name's source was compiled with a scope of its own that starts empty, so the caller's
      // LET values must not fill its slots. Both settings are put back even when the code throws.
      e.frame = []
      e.wraps = true
      try {
        return code(e)
      } finally {
        e.frame = frame
        e.wraps = wraps
      }
    }
  }

  private unary({ type, operand }: ExpressionOf<'negate'> | ExpressionOf<'plus'> | ExpressionOf<'percent'>): Code {
    const code = this.value(operand)
    // A plus sign changes nothing, not even text into a number.
    if (type === 'plus') return code
    const operate = (e: Evaluation, value: Scalar): Scalar => {
      const number = e.coercion.toNumber(value)
      if (typeof number !== 'number') return number
      // Subtracting from 0 keeps 0 as 0, where a minus sign would give -0.
      return type === 'negate' ? 0 - number : hundredth(number)
    }
    return (e) => {
      const value = code(e) as Scalar | Matrix
      if (typeof value === 'number') return type === 'negate' ? 0 - value : hundredth(value)
      if (!(value instanceof Matrix)) return operate(e, value)
      return mapped(e, value, type, () => value.map((one) => operate(e, one)))
    }
  }

  private binary({ operator, left, right }: ExpressionOf<'binary'>): Code {
    const [one, other] = [this.value(left), this.value(right)]
    // Takes all that the shortcuts below refuse: texts, empty cells, errors, matrices, and results
    // that overflow, such as 1e308 * 10.
    const slow = (e: Evaluation, a: Value, b: Value) => operateOn(e, operator, a as Scalar, b as Scalar)
    // The commonest steps between plain numbers, without a call for each.
    switch (operator) {
      case '+':
        return (e) => {
          const [a, b] = [one(e), other(e)]
          return typeof a === 'number' && typeof b === 'number' && Number.isFinite(a + b) ? a + b : slow(e, a, b)
        }
      case '-':
        return (e) => {
          const [a, b] = [one(e), other(e)]
          return typeof a === 'number' && typeof b === 'number' && Number.isFinite(a - b) ? a - b : slow(e, a, b)
        }
      case '*':
        return (e) => {
          const [a, b] = [one(e), other(e)]
          return typeof a === 'number' && typeof b === 'number' && Number.isFinite(a * b) ? a * b : slow(e, a, b)
        }
      default:
        return (e) => slow(e, one(e), other(e))
    }
  }

  private references({
    type,
    left,
    right,
  }: ExpressionOf<'range'> | ExpressionOf<'intersection'> | ExpressionOf<'union'>): Code {
    // Operands go through `any`, because these operators work on places and `value` would have
    // read the cells already.
    const [one, other] = [this.any(left), this.any(right)]
    return (e) => {
      const [a, b] = [one(e), other(e)]
      if (a instanceof CellError) return a
      if (b instanceof CellError) return b
      if (!(a instanceof Reference) || !(b instanceof Reference)) return VALUE_ERROR
      if (type === 'union') return new Reference([...a.areas, ...b.areas])
      if (type === 'intersection') return intersectReferences(a, b) ?? NULL_ERROR
      // The range is the smallest rectangle round all areas of both sides: B3:C4 with A6 gives
      // A3:C6. Areas on different sheets have no such rectangle.
      const areas = [...a.areas, ...b.areas]
      const sheet = areas[0]!.sheet
      if (areas.some((area) => area.sheet !== sheet)) return VALUE_ERROR
      return new Reference([
        {
          sheet,
          top: Math.min(...areas.map((area) => area.top)),
          left: Math.min(...areas.map((area) => area.left)),
          bottom: Math.max(...areas.map((area) => area.bottom)),
          right: Math.max(...areas.map((area) => area.right)),
        },
      ])
    }
  }

  private explicitSingle({ operand }: ExpressionOf<'single'>): Code {
    const code = this.any(operand)
    return (e) => e.single(code(e))
  }

  private spill({ operand }: ExpressionOf<'spill'>): Code {
    const code = this.any(operand)
    const { workbook } = this.names
    return (e) => {
      const value = code(e)
      const area = value instanceof Reference ? value.areas[0] : undefined
      if (!area || !isOneCell(area)) return value instanceof CellError ? value : REFERENCE_ERROR
      // The value is dropped. The cell is asked for before the sheet and its arrays are looked up,
      // since writing its result may change how far the array reaches.
      e.cell(area.sheet, area.top, area.left)
      const sheet = workbook.sheet(area.sheet)
      for (const array of sheet?.arrays.values() ?? []) {
        if (array.dynamic && array.top === area.top && array.left === area.left) {
          const { top, left, bottom, right } = array
          return new Reference([{ sheet: area.sheet, top, left, bottom, right }])
        }
      }
      // An array that could not spill has no area in the list, only an error in its cell; that
      // error is handed on.
      const first = sheet?.cells.value(area.top, area.left)
      return first instanceof CellError ? first : REFERENCE_ERROR
    }
  }

  private call(expression: ExpressionOf<'call'>): Code {
    const { name, arguments: list } = expression
    const slot = this.slotOf(name)
    // A local name goes first, so a LAMBDA that LET calls "SUM" is used in place of the function.
    if (slot >= 0) return this.invoke((e) => e.frame[slot] ?? null, list)
    const special = SPECIAL_FORMS[name]
    if (special) return special(this, list)
    const definition = Object.hasOwn(this.functions, name) ? this.functions[name] : undefined
    if (!definition) {
      const isNamed = this.names.workbook.content.names.some((one) => one.name.toUpperCase() === name)
      if (isNamed) return this.invoke(this.name({ type: 'name', name, at: expression.at }), list)
      this.isForeign = true
      return () => NAME_ERROR
    }
    if (definition.isVolatile) this.isVolatile = true
    if (definition.asksPlace) this.asksPlace = true
    if (definition.givesArray) this.isMany = true
    // Checked once while compiling: there must be enough arguments, and the last one must still
    // have a parameter. With two parameters, one of them required, 0 and 3 arguments both fail.
    const isRight =
      list.length >= definition.required && (list.length === 0 || parameterKind(definition, list.length - 1))
    if (!isRight) return () => VALUE_ERROR
    // A function that takes arrays needs its arguments whole even in a formula without them: in
    // "A1:A3*2" the product must stay three values instead of being cut to one.
    const codes = this.withArrays(this.arrays || definition.takesArrays, () =>
      list.map((argument, index) => {
        // Skipped arguments stay undefined here, so the function can tell them from an empty
        // value, which is null.
        if (argument.type === 'missing' && definition.takesSkipped) return undefined
        return parameterKind(definition, index) === 'r' ? this.any(argument) : this.value(argument)
      }),
    )
    const run: Code = (e) =>
      callFunction(
        e,
        definition,
        codes.map((code) => code?.(e)),
      )
    // A quicker way for products of conditions. It may decline while compiling, or at any single
    // run by giving nothing, and then the ordinary call answers.
    const total = name === 'SUMPRODUCT' ? this.withArrays(true, () => conditionalTotal(this, list)) : undefined
    return total ? (e) => total(e) ?? run(e) : run
  }

  /** Calls what `callee` gives, a function made by LAMBDA. */
  private invoke(callee: Code, list: readonly Expression[]): Code {
    const codes = list.map((argument) => this.any(argument))
    return (e) => {
      const lambda = callee(e)
      if (!(lambda instanceof Lambda)) return lambda instanceof CellError ? lambda : VALUE_ERROR
      // Arguments are worked out only once the callee has proved to be a function. They may be
      // references, and fewer than the parameters are let through here.
      const values = codes.map((code) => code(e))
      return values.length > lambda.parameters ? VALUE_ERROR : guarded(() => lambda.call(e, values))
    }
  }

  withArrays<Result>(arrays: boolean, act: () => Result): Result {
    const before = this.arrays
    this.arrays = arrays
    const result = act()
    this.arrays = before
    return result
  }

  /** Compiles what lies inside the reach of new names. */
  withNames<Result>(names: readonly string[], act: () => Result): Result {
    const before = this.scope
    // New names are added at the end, so the slots of outer names stay valid inside.
    this.scope = [...before, ...names.map((name) => name.toLowerCase())]
    const result = act()
    this.scope = before
    return result
  }

  get depth(): number {
    // Also the slot that the next new name will get.
    return this.scope.length
  }
}

/** A source that refers from A1, or nothing when nobody can read it. */
function expressionOf(source: string): Expression | undefined {
  try {
    return parseFormula(source, 0, 0)
  } catch {
    return undefined
  }
}

/** A formula that stands in a name; relative references in it count from A1. */
function codeOfSource(source: string, names: WorkbookNames, functions: FunctionTable): Code {
  try {
    // Arrays are allowed inside a name; the formula that uses it takes a single value where it
    // needs one.
    return Compiler.compile(parseFormula(source, 0, 0), names, functions, true).run
  } catch {
    return () => NAME_ERROR // A text of the file that nobody can read.
  }
}

/** Functions that give cells or one of their arguments, or a number for each cell. */
const GIVE_SEVERAL = new Set([
  'ROW',
  'COLUMN',
  'XLOOKUP',
  'INDEX',
  'OFFSET',
  'INDIRECT',
  'IF',
  'IFS',
  'IFERROR',
  'IFNA',
  'CHOOSE',
  'SWITCH',
  'LET',
])

const mayGiveSeveral = (expression: Expression) =>
  ['name', 'invoke', 'range'].includes(expression.type) ||
  (expression.type === 'call' && expression.arguments.length > 0 && GIVE_SEVERAL.has(expression.name))

const isPlainResult = ({ type }: Expression) =>
  type === 'constant' ||
  type === 'missing' ||
  type === 'binary' ||
  type === 'negate' ||
  type === 'plus' ||
  type === 'percent' ||
  type === 'single'

function isSeveralCells(expression: Expression): boolean {
  if (expression.type === 'area') return !isSingleArea(expression)
  if (expression.type !== 'table') return false
  // One column in the formula's own row is a single cell; a second column or more rows make it
  // several.
  return !expression.part.rows.includes('thisRow') || expression.part.lastColumn !== undefined
}

function isSingleArea({ area, span }: ExpressionOf<'area'>): boolean {
  return (
    span?.lastSheet === undefined &&
    area.top === area.bottom &&
    area.left === area.right &&
    area.isTopFixed === area.isBottomFixed &&
    area.isLeftFixed === area.isRightFixed
  )
}

function addressOf(row: number, column: number): string {
  let name = ''
  // Letters count from 1 with no zero, hence the step back by one. Column 27 starts as 28 and
  // gives "B", leaves 1, which gives "A", and so becomes "AB".
  for (let rest = column + 1; rest > 0; rest = Math.floor((rest - 1) / 26)) {
    name = String.fromCharCode(65 + ((rest - 1) % 26)) + name
  }
  return name + (row + 1)
}

const linkedValue = (value: CellValue | undefined): Scalar =>
  typeof value === 'string' ? (CellError.of(value) ?? value) : ((value ?? null) as Scalar)
