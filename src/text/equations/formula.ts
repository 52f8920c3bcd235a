/*
 * Brings equation trees to the form in which they are kept, compares them by what they show, and
 * turns them into text. Normalizing copies what it changes and goes from content to nodes, to
 * their slots and back to content. The key is built bottom-up as a string, so comparing two trees
 * means comparing two strings. The compatibility check rests on it: it writes a tree as linear
 * text, parses that text and compares both keys.
 */
import { parseMathLinear } from './linear-parser'
import { serializeMathLinear } from './linear-writer'
import {
  createMathNode,
  createMathPlaceholder,
  isBoldStyle,
  isItalicStyle,
  type MathAst,
  type MathNode,
  mathSlot,
  type MathSlotKind,
  walkMathAst,
} from './math-ast'

/**
 * The form in which equations are kept: braces that only grouped are gone, and every empty place that shows has a run
 * for the caret.
 */
export function normalizeMathAst(root: MathAst): MathAst {
  const [only, ...others] = root.children
  // An array of one line shows the same as its content, so the root takes the content over; with a
  // second line or anything beside the array it stays.
  const isSingleLine = only?.kind === 'equationArray' && only.children.length === 1 && !others.length
  return { ...root, children: normalizeContent(isSingleLine ? only.children[0]!.children : root.children, root.id) }
}

/**
 * Empty runs go, even a placeholder's, as long as something else is left. When nothing is left, a
 * placeholder among the direct nodes is taken again with its id; one inside a row isn't found, and
 * a new one takes its place.
 */
function normalizeContent(nodes: readonly MathNode[], parentId: string): readonly MathNode[] {
  const content = ungrouped(nodes).filter((node) => node.kind !== 'run' || node.text)
  if (content.length) return content.map(normalizeNode)
  // The id follows from the parent's, so that everyone who reads a file gets the same.
  return [nodes.find((node) => node.props?.placeholder) ?? createMathPlaceholder(`${parentId}-placeholder`)]
}

function ungrouped(nodes: readonly MathNode[]): readonly MathNode[] {
  return nodes.flatMap((node) => (node.kind === 'row' ? ungrouped(node.children) : [node]))
}

function normalizeNode(node: MathNode): MathNode {
  if (node.kind === 'opaque') return node
  if (node.kind === 'run') {
    // A run that gets here has text, so it no longer counts as a placeholder.
    const { placeholder, ...props } = node.props ?? {}
    return placeholder ? { ...node, props } : node
  }
  const { hideDegree, hideSubArgument, hideSuperArgument, ...props } = node.props ?? {}
  // A slot disappears only when it is flagged as hidden and holds nothing but empty runs; what was
  // written in a hidden slot survives.
  const isHidden = ({ kind, children }: MathNode) =>
    children.every((child) => child.kind === 'run' && !child.text) &&
    ((kind === 'degree' && hideDegree) ||
      (kind === 'subArgument' && hideSubArgument) ||
      (kind === 'superArgument' && hideSuperArgument))
  const slots = node.children.filter((child) => !isHidden(child))
  const has = (kind: MathSlotKind) => slots.some((slot) => slot.kind === kind)
  // An operator without an operand gets an empty base, which is filled below: a sum with the id
  // `n1` ends up with the placeholder `n1-base-placeholder`.
  if (node.kind === 'nary' && !has('base')) slots.push(createMathNode('base', [], { id: `${node.id}-base` }))
  // The flag of a limit goes with its slot, whereas `hideDegree` stays even when no degree is
  // left.
  const kept = {
    ...props,
    ...(hideDegree && { hideDegree }),
    ...(hideSubArgument && has('subArgument') && { hideSubArgument }),
    ...(hideSuperArgument && has('superArgument') && { hideSuperArgument }),
  }
  const { props: _, ...rest } = node
  return {
    ...rest,
    ...(Object.keys(kept).length > 0 && { props: kept }),
    children: slots.map((slot) => {
      // A matrix row holds cells, not content: read as content, its cells would have their runs
      // taken for slots, and placeholders would land inside the runs.
      if (slot.kind === 'matrixRow') return normalizeNode(slot)
      return { ...slot, children: normalizeContent(slot.children, slot.id) }
    }),
  }
}

/**
 * What an equation says, as one text: equal for two trees exactly when they show the same formula, however it was typed
 * and divided into runs.
 */
export function mathFormulaKey(root: MathAst | MathNode): string {
  return keyOf(root, false)
}

/** @param isName In the name of a function every run is upright. */
function keyOf(node: MathAst | MathNode, isName: boolean): string {
  const { props = {} } = node
  const all = () => node.children.map((child) => keyOf(child, isName)).join('')
  const inside = (kind: MathSlotKind) =>
    mathSlot(node, kind)
      .map((child) => keyOf(child, isName || kind === 'functionName'))
      .join('')
  // A limit that is there but empty gives `:`, a hidden or absent one gives nothing, so a sum with
  // an open place differs from one without.
  const shown = (kind: MathSlotKind, isHidden: unknown) =>
    !isHidden && node.children.some((child) => child.kind === kind) ? `:${inside(kind)}` : ''
  // The control characters mark start, separation and end, so that neighbouring slots don't run
  // together: `a` over `bc` differs from `ab` over `c`.
  const structure = (...parts: unknown[]) => `\u0001${[node.kind, ...parts].join('\u0002')}\u0003`
  switch (node.kind) {
    case 'run': {
      const look = isName ? '' : lookOf(node as MathNode)
      // The look goes before each character instead of before the run, so `ab` in one run and `a`,
      // `b` in two give the same key.
      return Array.from(node.text ?? '', (character) => look + character).join('')
    }
    case 'opaque':
      return structure(node.sourceXml ?? node.text)
    // The type `bar` and no type at all both give an empty string.
    case 'fraction':
      return structure(
        props.fractionType === 'bar' ? '' : props.fractionType,
        inside('numerator'),
        inside('denominator'),
      )
    case 'radical':
      return structure(inside('base'), props.hideDegree ? '' : inside('degree'))
    case 'nary': {
      const sub = shown('subArgument', props.hideSubArgument)
      const sup = shown('superArgument', props.hideSuperArgument)
      return structure(props.char ?? '∫', props.limitLocation === 'subSup', sub, sup, inside('base'))
    }
    case 'delimiter': {
      const { beginChar = '(', endChar = ')', separatorChar = '' } = props
      const bases = node.children.map((child) => keyOf(child, isName))
      // Plain parentheses read like typed ones: a delimiter around x gives `(x)`, just as an
      // unstyled run with these three characters does.
      if (beginChar === '(' && endChar === ')' && bases.length === 1) return `(${bases[0]})`
      return structure(beginChar, endChar, ...bases.flatMap((base, i) => (i ? [separatorChar, base] : [base])))
    }
    case 'equationArray':
      if (node.children.length === 1) return all()
      return structure(...node.children.map((child) => keyOf(child, isName)))
    case 'matrix':
    case 'matrixRow':
      return structure(...node.children.map((child) => keyOf(child, isName)))
    case 'accent':
      return structure(props.char ?? '\u0302', inside('base'))
    case 'bar':
      return structure(props.position === 'bottom', inside('base'))
    case 'groupChar':
      return structure(props.char ?? '⏞', props.verticalJustification === 'bot', inside('base'))
    case 'borderBox':
      return structure(...Object.keys(props).filter((name) => props[name]), inside('base'))
    case 'phantom':
      return structure(!!props.showPhantom, inside('base'))
    case 'function':
      return structure(inside('functionName'), inside('base'))
    case 'superscript':
    case 'subscript':
    case 'subSuperscript':
    case 'preSubSuper':
      return structure(inside('base'), inside('subArgument'), inside('superArgument'))
    case 'limitLower':
    case 'limitUpper':
      return structure(inside('base'), inside('limit'))
    // Rows, slots and the root leave no trace, so grouping doesn't change the key.
    default:
      return all()
  }
}

/** How a run looks; letters of equations are italic by themselves. */
function lookOf({ props = {}, style = {} }: MathNode): string {
  const isBold = isBoldStyle(style)
  const isItalic = isItalicStyle(style)
  if (props.normalText) return `\u0004${isBold ? 'b' : isItalic ? 'i' : ''}\u0005`
  if (isBold) return isItalic ? '\u0006i' : '\u0006'
  return props.mathStyle === 'p' ? '\u0007' : ''
}

export interface MathCompatibility {
  /** Editors ask before they overwrite an "opaque" equation: its linear text doesn't say everything. */
  readonly level: 'supported' | 'opaque'
  /**
   * Empty exactly when the level is `supported`.
   */
  readonly issues: readonly string[]
}

/** Tries whether the equation's linear text gives the same equation again. */
export function mathCompatibility(root: MathAst): MathCompatibility {
  const issues: string[] = []
  walkMathAst(root, (node) => {
    if (node.kind === 'opaque') issues.push(`Foreign content: ${node.text || node.sourceXml || ''}`.slice(0, 200))
  })
  if (!issues.length) {
    // The multiline reading wraps even a single line in an array, which the key looks through.
    // Parse errors don't count here; the key alone decides.
    const text = serializeMathLinear(root)
    const again = parseMathLinear({ text, multiline: 'equationArray' })
    if (mathFormulaKey(again.root) !== mathFormulaKey(root))
      issues.push('Linear text cannot express all of this equation')
  }
  return { level: issues.length ? 'opaque' : 'supported', issues }
}

/** The characters of an equation in reading order, without its structure. */
export function mathAstText(node: MathAst | MathNode): string {
  const { props = {} } = node
  // Children are turned into text first and then joined by kind: a over b gives `a/b`, a matrix
  // its rows on lines of their own with blanks between cells.
  const parts = node.children.map(mathAstText)
  switch (node.kind) {
    case 'run':
    case 'opaque':
      return node.text ?? ''
    case 'fraction':
      return parts.join('/')
    case 'nary':
      return String(props.char ?? '∫') + parts.join('')
    case 'delimiter':
      return (
        String(props.beginChar ?? '(') + parts.join(String(props.separatorChar ?? '')) + String(props.endChar ?? ')')
      )
    case 'matrix':
    case 'equationArray':
      return parts.join('\n')
    case 'matrixRow':
      return parts.join(' ')
    default:
      return parts.join('')
  }
}

/** Stands for the equation where only text can stand. */
export function mathAstTextFallback(root: MathAst): string {
  return serializeMathLinear(root)
}
