/*
 * Turns the tokens of a formula into an expression tree by recursive descent. One cursor moves
 * forward over the tokens and is shared by all the reading methods, so each must leave it just
 * behind what it has read. Control goes from binary operators down to signs, then references, then
 * single operands, and comes back to the top for whatever stands in parentheses or arguments.
 * Corners of references become offsets from the formula's cell on the way, and text that fits
 * nowhere ends in a `SyntaxFault` with its place.
 */
import { CellError, LAST_COLUMN, LAST_ROW, type Scalar } from '../../store'
import type { BinaryOperator, Expression, RelativeArea, SheetSpan } from './expression'
import { parseTablePart } from './table-part'
import { type Corner, scanFormula, type SheetPrefix, SyntaxFault, type Token } from './token'

/** How strongly an operator binds. */
const STRENGTH: Readonly<Record<BinaryOperator, number>> = {
  '=': 1,
  '<>': 1,
  '<': 1,
  '>': 1,
  '<=': 1,
  '>=': 1,
  '&': 2,
  '+': 3,
  '-': 3,
  '*': 4,
  '/': 4,
  '^': 5,
}

/**
 * The group repeats because prefixes can be stacked: `_xlfn._xlws.SORT` becomes `SORT`.
 */
const PREFIX = /^(?:_xlfn\.|_xlws\.|_xlpm\.|_xleta\.|_xludf\.)+/i

/** A function's name as people write it. */
export const plainFunctionName = (name: string) => name.replace(PREFIX, '').toUpperCase()

/** Deeper nesting than any person writes, and less than the stack bears. */
const MAX_DEPTH = 500

/**
 * Reads a formula without its "=" for the cell at `row` and `column`. Both "," and ";" part arguments; in array
 * constants "," parts columns and ";" rows. Throws a `SyntaxFault`.
 */
export function parseFormula(text: string, row: number, column: number, tokens = scanFormula(text)): Expression {
  return new Parser(tokens, row, column, text.length).parse()
}

/**
 * Serves one formula: neither the cursor nor the depth is set back, so a second `parse` would
 * start where the first one ended.
 */
class Parser {
  private readonly tokens: readonly Token[]
  private at = 0
  /**
   * How many calls of `expression` are open. Groups, arguments and right operands all pass through
   * there, so this one count bounds their recursion.
   */
  private depth = 0

  constructor(
    tokens: readonly Token[],
    private readonly row: number,
    private readonly column: number,
    private readonly length: number,
  ) {
    this.tokens = tokens
  }

  parse(): Expression {
    this.skipSpace()
    // Every operator is stronger than 0, so this takes all of them. Whatever is left over
    // afterwards, such as the `5` in `A1 5`, had no operator before it.
    const expression = this.expression(0)
    this.skipSpace()
    const rest = this.tokens[this.at]
    if (rest) throw new SyntaxFault('An operator is missing', rest.start)
    return expression
  }

  /**
   * Reads operators that bind more strongly than `weakest`. In `1+2*3` the right side of `+` is
   * read with 3, and `*` has 4, so it takes `2*3`. In `8-3-2` the right side stops at the second
   * `-`, as 3 is not more than 3, which gives `(8-3)-2`. Equal operators thus group from the left,
   * `^` too: `2^3^2` is `(2^3)^2`.
   */
  private expression(weakest: number): Expression {
    if (++this.depth > MAX_DEPTH) throw this.tooDeep()
    // Signs are read before any operator is looked at, so `-2^2` is `(-2)^2`. As a right operand
    // starts here as well, `2^-1` needs no parentheses.
    let left = this.postfix(this.prefixed())
    for (;;) {
      const operator = this.binaryOperator()
      if (!operator || STRENGTH[operator] <= weakest) break
      this.next()
      this.skipSpace()
      const right = this.expression(STRENGTH[operator])
      left = { type: 'binary', operator, left, right }
    }
    this.depth--
    return left
  }

  private tooDeep(): SyntaxFault {
    return new SyntaxFault('The formula is nested too deeply', this.position())
  }

  /**
   * Only looks at the operator. The caller steps over it once its strength is known to suffice, or
   * else leaves it to an outer call.
   */
  private binaryOperator(): BinaryOperator | undefined {
    this.skipSpace()
    const token = this.tokens[this.at]
    return token?.kind === 'operator' && token.operator in STRENGTH ? (token.operator as BinaryOperator) : undefined
  }

  private prefixed(): Expression {
    const signs: ('negate' | 'plus')[] = []
    for (;;) {
      this.skipSpace()
      const token = this.tokens[this.at]
      if (token?.kind !== 'operator' || (token.operator !== '-' && token.operator !== '+')) break
      // The loop itself uses no stack, but each sign becomes a level of the tree, which
      // `walkExpression` goes down by recursion.
      if (signs.length > MAX_DEPTH) throw this.tooDeep()
      signs.push(token.operator === '-' ? 'negate' : 'plus')
      this.next()
    }
    let operand = this.references()
    // The sign nearest to the operand must be innermost: `-+A1` becomes a `negate` around a
    // `plus`.
    for (const type of signs.reverse()) operand = { type, operand }
    return operand
  }

  /** Percent signs bind weaker than a minus sign before the number. */
  private postfix(operand: Expression): Expression {
    // The operand comes with its signs already applied, so `-50%` is the percentage of -50, and
    // each further `%` wraps the result once more.
    let result = operand
    for (;;) {
      const token = this.tokens[this.at]
      if (token?.kind !== 'operator' || token.operator !== '%') return result
      this.next()
      result = { type: 'percent', operand: result }
    }
  }

  /** Ranges and intersections; unions stand in parentheses only. */
  private references(): Expression {
    let left = this.operand()
    for (;;) {
      const token = this.tokens[this.at]
      if (token?.kind === 'operator' && token.operator === ':') {
        this.next()
        left = { type: 'range', left, right: this.operand(), at: token.start }
      } else if (token?.kind === 'space' && this.startsOperand(this.tokens[this.at + 1])) {
        this.next()
        // The right side takes its own `:` first, so that `a:b c:d` intersects two ranges.
        left = { type: 'intersection', left, right: this.rangeOperand(), at: token.start }
      } else return left
    }
  }

  private rangeOperand(): Expression {
    const left = this.operand()
    const token = this.tokens[this.at]
    if (token?.kind !== 'operator' || token.operator !== ':') return left
    this.next()
    return { type: 'range', left, right: this.operand(), at: token.start }
  }

  private startsOperand(token: Token | undefined): boolean {
    // Numbers and texts are left out, since they cannot be intersected.
    return token !== undefined && ['reference', 'name', 'function', 'table', 'open'].includes(token.kind)
  }

  private operand(): Expression {
    const token = this.next()
    if (!token) throw new SyntaxFault('The formula ends too early', this.length)
    let result = this.primary(token)
    // No space is skipped here, so `#` and `(` must follow directly. An `invoke` is callable
    // again, which lets `LAMBDA(x,LAMBDA(y,x+y))(1)(2)` nest from the left.
    for (;;) {
      const next = this.tokens[this.at]
      if (next?.kind === 'operator' && next.operator === '#') {
        this.next()
        result = { type: 'spill', operand: result }
      } else if (next?.kind === 'open' && isCallable(result)) {
        this.next()
        result = { type: 'invoke', callee: result, arguments: this.arguments(next.start) }
      } else return result
    }
  }

  private primary(token: Token): Expression {
    switch (token.kind) {
      case 'number':
      case 'text':
        return { type: 'constant', value: token.value }
      case 'error':
        // An error text that `CellError` does not know is read as `#VALUE!` instead of failing the
        // formula.
        return { type: 'constant', value: CellError.of(token.value) ?? CellError.of('#VALUE!') }
      case 'reference':
        return { type: 'area', area: this.area(token.first, token.last), span: spanOf(token.prefix), at: token.start }
      case 'table':
        return { type: 'table', part: parseTablePart(token.table, token.inner, token.start), at: token.start }
      case 'name':
        return this.name(token)
      case 'function': {
        // Relies on the scanner to put an `open` token right behind each `function` token.
        const open = this.next()!
        return this.call(plainFunctionName(token.name), this.arguments(open.start), token.start)
      }
      case 'open':
        return this.group(token.start)
      case 'openArray':
        return this.arrayConstant(token.start)
      case 'operator':
        if (token.operator === '@') return { type: 'single', operand: this.references() }
        break
    }
    throw new SyntaxFault('A value is missing', token.start)
  }

  private name({ name, prefix, start }: Extract<Token, { kind: 'name' | 'function' }>): Expression {
    const upper = name.toUpperCase()
    // With a sheet before it, `TRUE` is an ordinary name.
    if (!prefix && (upper === 'TRUE' || upper === 'FALSE')) return { type: 'constant', value: upper === 'TRUE' }
    return { type: 'name', name: name.replace(PREFIX, ''), span: spanOf(prefix), at: start }
  }

  /** What files write as functions but people as signs. */
  private call(name: string, list: readonly Expression[], at: number): Expression {
    if (name === 'SINGLE' && list.length === 1) return { type: 'single', operand: list[0]! }
    if (name === 'ANCHORARRAY' && list.length === 1) return { type: 'spill', operand: list[0]! }
    return { type: 'call', name, arguments: list, at }
  }

  /**
   * Starts behind the `(` and reads through the matching `)`. `F()` has no arguments, while `F(,)`
   * has two missing ones. A comma parts arguments here, so a union needs parentheses of its own,
   * as in `SUM((A1,B1))`.
   */
  private arguments(open: number): Expression[] {
    const list: Expression[] = []
    this.skipSpace()
    if (this.tokens[this.at]?.kind === 'close') {
      this.next()
      return list
    }
    for (;;) {
      this.skipSpace()
      const token = this.tokens[this.at]
      const isMissing = token?.kind === 'comma' || token?.kind === 'semicolon' || token?.kind === 'close'
      // The separator is only looked at, so that the `next` below reads it in both cases.
      list.push(isMissing ? { type: 'missing' } : this.expression(0))
      this.skipSpace()
      const after = this.next()
      if (after?.kind === 'close') return list
      if (!after) throw new SyntaxFault('A "(" is never closed', open)
      if (after.kind !== 'comma' && after.kind !== 'semicolon')
        throw new SyntaxFault('An operator is missing', after.start)
    }
  }

  /**
   * Parentheses leave no node of their own; the tree's shape keeps the grouping. Commas nest from
   * the left: `(a,b,c)` is the union of `(a,b)` with `c`.
   */
  private group(open: number): Expression {
    let inner = this.expression(0)
    for (;;) {
      this.skipSpace()
      const after = this.next()
      if (after?.kind === 'close') return inner
      if (!after) throw new SyntaxFault('A "(" is never closed', open)
      if (after.kind !== 'comma' && after.kind !== 'semicolon')
        throw new SyntaxFault('An operator is missing', after.start)
      this.skipSpace()
      inner = { type: 'union', left: inner, right: this.expression(0), at: after.start }
    }
  }

  private arrayConstant(open: number): Expression {
    const rows: Scalar[][] = [[]]
    for (;;) {
      this.skipSpace()
      rows.at(-1)!.push(this.arrayValue(open))
      this.skipSpace()
      const after = this.next()
      if (after?.kind === 'closeArray') break
      // `{1,2;3,4}` becomes `[[1,2],[3,4]]`: a semicolon opens a new row, and after a comma the
      // next value joins the current one.
      if (after?.kind === 'semicolon') rows.push([])
      else if (after?.kind !== 'comma') throw new SyntaxFault('A "{" is never closed', after?.start ?? open)
    }
    const isEven = rows.every((row) => row.length === rows[0]!.length)
    if (!isEven) throw new SyntaxFault('The rows of an array have different lengths', open)
    return { type: 'array', rows }
  }

  private arrayValue(open: number): Scalar {
    let token = this.next()
    // Array values do not go through `expression`, so signs are worked out here, and two minus
    // signs cancel out.
    let sign = 1
    while (token?.kind === 'operator' && (token.operator === '-' || token.operator === '+')) {
      if (token.operator === '-') sign = -sign
      token = this.next()
    }
    if (token?.kind === 'number') return sign * token.value
    if (token?.kind === 'text') return token.value
    if (token?.kind === 'error') return CellError.of(token.value) ?? CellError.of('#VALUE!')
    const name = token?.kind === 'name' ? token.name.toUpperCase() : ''
    if (name === 'TRUE' || name === 'FALSE') return name === 'TRUE'
    throw new SyntaxFault('Arrays hold constants only', token?.start ?? open)
  }

  private area(first: Corner, last: Corner = first): RelativeArea {
    // Rows and columns are put in order separately, so `B1:A2` gives the same rectangle as
    // `A1:B2`.
    const [top, bottom] = this.side(first.row, first.isRowFixed, last.row, last.isRowFixed, this.row, LAST_ROW)
    const [left, right] = this.side(
      first.column,
      first.isColumnFixed,
      last.column,
      last.isColumnFixed,
      this.column,
      LAST_COLUMN,
    )
    return {
      top: top.at,
      left: left.at,
      bottom: bottom.at,
      right: right.at,
      isTopFixed: top.isFixed,
      isLeftFixed: left.isFixed,
      isBottomFixed: bottom.isFixed,
      isRightFixed: right.isFixed,
    }
  }

  private side(
    from: number | undefined,
    isFromFixed: boolean,
    to: number | undefined,
    isToFixed: boolean,
    base: number,
    end: number,
  ) {
    // A corner without a row or column, as in `A:C`, stands for the full extent, fixed so that it
    // does not shift when the formula is filled.
    if (from === undefined || to === undefined) {
      return [
        { at: 0, isFixed: true },
        { at: end, isFixed: true },
      ] as const
    }
    const one = { at: isFromFixed ? from : from - base, isFixed: isFromFixed }
    const other = { at: isToFixed ? to : to - base, isFixed: isToFixed }
    // Compares places on the sheet, since an offset and a fixed number cannot be compared. With
    // base 5, a fixed 7 and a relative 3 give -2 and then fixed 7, each keeping its own flag. The
    // order holds for the cell being read: filled to base 10, the first side lies at 8, beyond 7.
    return from <= to ? ([one, other] as const) : ([other, one] as const)
  }

  private next(): Token | undefined {
    // Moves on even past the last token, where it gives `undefined`; callers turn that into a
    // fault.
    return this.tokens[this.at++]
  }

  private position(): number {
    return this.tokens[this.at]?.start ?? this.length
  }

  /** Spaces mean something only between two references. */
  private skipSpace(): void {
    while (this.tokens[this.at]?.kind === 'space') this.at++
  }
}

/**
 * A name may stand for a lambda. Of the functions only `LAMBDA` counts, so a second `(` after
 * `SUM(A1)` is a fault.
 */
const isCallable = (expression: Expression) =>
  (expression.type === 'call' && expression.name === 'LAMBDA') ||
  expression.type === 'invoke' ||
  expression.type === 'name'

function spanOf(prefix: SheetPrefix | undefined): SheetSpan | undefined {
  if (!prefix) return undefined
  const { book, sheet, lastSheet } = prefix
  return { sheet, ...(book !== undefined && { book }), ...(lastSheet !== undefined && { lastSheet }) }
}
