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

export type MathProps = NonNullable<MathNode['props']>

let latestId = 0

/** Ids count up for as long as the page lives; their numbers mean nothing. */
export function createMathId(kind: string): string {
  return `math-${kind}-${++latestId}`
}

export interface MathNodeOptions {
  readonly id?: string
  readonly text?: string
  readonly props?: MathProps
  readonly style?: Readonly<Record<string, string>>
  readonly sourceXml?: string
}

export function createMathNode(
  kind: MathNodeKind,
  children: readonly MathNode[] = [],
  options: MathNodeOptions = {},
): MathNode {
  const { id, text, props, style, sourceXml } = options
  return {
    id: id ?? createMathId(kind),
    kind,
    children,
    ...(text !== undefined && { text }),
    ...(props && { props: { ...props } }),
    ...(style && { style: { ...style } }),
    ...(sourceXml && { sourceXml }),
  }
}

export function createMathRoot(
  children: readonly MathNode[],
  options: { readonly id?: string; readonly display?: boolean; readonly sourceXml?: string } = {},
): MathAst {
  const { id, display = false, sourceXml } = options
  return { id: id ?? createMathId('root'), kind: 'root', display, children, ...(sourceXml && { sourceXml }) }
}

/** An empty place that the user should fill. */
export function createMathPlaceholder(id?: string): MathNode {
  return createMathNode('run', [], { id, text: '', props: { placeholder: true } })
}

/** What stands in a slot; nothing where the slot is missing. */
export function mathSlot(node: MathNode | MathAst, kind: MathSlotKind): readonly MathNode[] {
  return node.children.find((child) => child.kind === kind)?.children ?? []
}

export function isBoldStyle(style: Readonly<Record<string, string>>): boolean {
  return /bold|[6-9]00/i.test(style['font-weight'] ?? '')
}

export function isItalicStyle(style: Readonly<Record<string, string>>): boolean {
  return /italic|oblique/i.test(style['font-style'] ?? '')
}

/** A deep copy with the same ids. */
export function cloneMathAst<Node extends MathNode | MathAst>(node: Node): Node {
  return structuredClone(node)
}

/** Visits every node, parents first; the path holds the ids from the root's child down to the node. */
export function walkMathAst(root: MathAst, visit: (node: MathNode | MathAst, path: readonly string[]) => void): void {
  const walk = (node: MathNode | MathAst, path: readonly string[]) => {
    visit(node, path)
    for (const child of node.children) walk(child, [...path, child.id])
  }
  walk(root, [])
}

/** No equation is nested like this, and whoever walks a deeper tree runs out of stack. */
const DEEPEST = 1000

const authoredKinds: ReadonlySet<string> = new Set<MathNodeKind>([
  'row',
  'run',
  'fraction',
  'radical',
  'superscript',
  'subscript',
  'subSuperscript',
  'preSubSuper',
  'limitLower',
  'limitUpper',
  'nary',
  'delimiter',
  'matrix',
  'matrixRow',
  'equationArray',
  'accent',
  'bar',
  'borderBox',
  'box',
  'phantom',
  'groupChar',
  'function',
  'numerator',
  'denominator',
  'base',
  'degree',
  'subArgument',
  'superArgument',
  'limit',
  'functionName',
])

/** An equation's tree without the markup that its pieces were read from. */
export function withoutMathMarkup<Node extends MathAst | MathNode>(node: Node): Node {
  const { sourceXml: _, ...rest } = node as Node & { readonly sourceXml?: string }
  return { ...rest, children: node.children.map(withoutMathMarkup) } as unknown as Node
}

/**
 * Whether a value is a tree that somebody wrote, not one read from a file: only such trees may come into a document from
 * outside, so that no markup ever does.
 */
export function isSafeAuthoredMathAst(value: unknown): value is MathAst {
  const isSafe = (node: unknown, depth: number): boolean => {
    if (typeof node !== 'object' || node === null || Array.isArray(node) || depth > DEEPEST) return false
    const { id, kind, children, display } = node as Partial<Record<keyof MathAst, unknown>>
    return (
      !Object.hasOwn(node, 'sourceXml') &&
      typeof id === 'string' &&
      id !== '' &&
      typeof kind === 'string' &&
      (depth === 0 ? kind === 'root' && typeof display === 'boolean' : authoredKinds.has(kind)) &&
      Array.isArray(children) &&
      children.every((child) => isSafe(child, depth + 1))
    )
  }
  return isSafe(value, 0)
}
