/** An equation as a tree that every editor shares. Slots such as "numerator" are nodes whose kind names their role. */

export type MathNodeKind =
  | 'row'
  | 'run'
  | 'opaque'
  | 'fraction'
  | 'radical'
  | 'superscript'
  | 'subscript'
  | 'subSuperscript'
  | 'preSubSuper'
  | 'limitLower'
  | 'limitUpper'
  | 'nary'
  | 'delimiter'
  | 'matrix'
  | 'matrixRow'
  | 'equationArray'
  | 'accent'
  | 'bar'
  | 'borderBox'
  | 'box'
  | 'phantom'
  | 'groupChar'
  | 'function'
  | MathSlotKind

export type MathSlotKind =
  | 'numerator'
  | 'denominator'
  | 'base'
  | 'degree'
  | 'subArgument'
  | 'superArgument'
  | 'limit'
  | 'functionName'

interface MathNodeBase {
  /** Unique within its tree. */
  readonly id: string
  readonly children: readonly MathNode[]
  /** On runs and opaque nodes. */
  readonly text?: string
  /** Properties of the kind, such as `char` of an n-ary operator; a flag that is absent is off. */
  readonly props?: Readonly<Record<string, string | number | boolean | undefined>>
  /** Presentation by CSS property names. */
  readonly style?: Readonly<Record<string, string>>
  /** The markup that the node was read from. */
  readonly sourceXml?: string
}

export interface MathNode extends MathNodeBase {
  readonly kind: MathNodeKind
}

/** The top of a tree, and only that. */
export interface MathAst extends MathNodeBase {
  readonly kind: 'root'
  /** An equation on a line of its own. */
  readonly display: boolean
}
