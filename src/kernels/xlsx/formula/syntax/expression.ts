import type { Scalar } from '../../store'

/**
 * A formula as a tree. References are relative to the cell for which the formula was read, so that one tree serves all
 * cells that it was filled into.
 */

/**
 * A rectangle of cells. A number counts from the formula's cell, or from 0 where the side is fixed. Whole columns run
 * from row 0 to the last one, both fixed.
 */
export interface RelativeArea {
  readonly top: number
  readonly left: number
  readonly bottom: number
  readonly right: number
  readonly isTopFixed: boolean
  readonly isLeftFixed: boolean
  readonly isBottomFixed: boolean
  readonly isRightFixed: boolean
}

export interface SheetSpan {
  /** Another workbook, as a number among the links. */
  readonly book?: string
  readonly sheet: string
  readonly lastSheet?: string
}

/** Which part of a table a structured reference names. */
export interface TablePart {
  /** Empty inside the table itself. */
  readonly table: string
  readonly rows: readonly ('all' | 'headers' | 'data' | 'totals' | 'thisRow')[]
  /** All columns when missing. */
  readonly firstColumn?: string
  readonly lastColumn?: string
}

export type BinaryOperator = '+' | '-' | '*' | '/' | '^' | '&' | '=' | '<>' | '<' | '>' | '<=' | '>='

/** `at` is the place in the text where the part starts. */
export type Expression =
  | { readonly type: 'constant'; readonly value: Scalar }
  /** An argument that was left out, as in `IF(A1,,2)`. */
  | { readonly type: 'missing' }
  | { readonly type: 'array'; readonly rows: readonly (readonly Scalar[])[] }
  | { readonly type: 'area'; readonly area: RelativeArea; readonly span?: SheetSpan; readonly at: number }
  | { readonly type: 'table'; readonly part: TablePart; readonly at: number }
  | { readonly type: 'name'; readonly name: string; readonly span?: SheetSpan; readonly at: number }
  | { readonly type: 'negate' | 'plus' | 'percent'; readonly operand: Expression }
  | {
      readonly type: 'binary'
      readonly operator: BinaryOperator
      readonly left: Expression
      readonly right: Expression
    }
  | {
      readonly type: 'range' | 'intersection' | 'union'
      readonly left: Expression
      readonly right: Expression
      readonly at: number
    }
  /** `@` takes one value, `#` the cells that a formula filled. */
  | { readonly type: 'single' | 'spill'; readonly operand: Expression }
  /** The function's name in capitals, without the prefixes that files use. */
  | { readonly type: 'call'; readonly name: string; readonly arguments: readonly Expression[]; readonly at: number }
  /** A call of what an expression gives, such as `LAMBDA(x,x+1)(2)`. */
  | { readonly type: 'invoke'; readonly callee: Expression; readonly arguments: readonly Expression[] }

/** The kind of expression that a type names. */
export type ExpressionOf<Type extends Expression['type'], One = Expression> = One extends { readonly type: infer Own }
  ? Type extends Own
    ? One
    : never
  : never

/** Visits an expression and all that it is made of, the whole before its parts. */
export function walkExpression(expression: Expression, visit: (one: Expression) => void): void {
  visit(expression)
  switch (expression.type) {
    case 'negate':
    case 'plus':
    case 'percent':
    case 'single':
    case 'spill':
      walkExpression(expression.operand, visit)
      break
    case 'binary':
    case 'range':
    case 'intersection':
    case 'union':
      walkExpression(expression.left, visit)
      walkExpression(expression.right, visit)
      break
    case 'invoke':
      walkExpression(expression.callee, visit)
      for (const argument of expression.arguments) walkExpression(argument, visit)
      break
    case 'call':
      for (const argument of expression.arguments) walkExpression(argument, visit)
      break
  }
}
