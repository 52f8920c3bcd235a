import { caretAfter } from '@/text/differences'
import { functionCommands } from './commands'
import { normalizeMathAst } from './formula'
import { parseMathLinear } from './linear-parser'
import { createMathNode, createMathPlaceholder, type MathAst, type MathNode, type MathNodeKind } from './math-ast'

/**
 * A place between the signs of an equation. What a slot holds is counted in units: each character of a run is one, and so is
 * each structure, such as a fraction, whatever is in it.
 */
export interface MathCaret {
  /** Child indexes from the root to the slot; empty for the equation's own line. */
  readonly slot: readonly number[]
  /** Units before the caret. */
  readonly at: number
  /**
   * How deep the outermost fraction or script is that was opened by typing its sign, and is being typed. A plus ends it;
   * one that was chosen, or gone into, takes what is typed.
   */
  readonly typedFrom?: number
}

export interface MathEdit {
  readonly root: MathAst
  readonly caret: MathCaret
}

type Container = MathAst | MathNode

const textOf = (node: MathNode): string => (node.kind === 'run' ? (node.text ?? '') : '')
const unitsOf = (node: MathNode): number => (node.kind === 'run' ? [...textOf(node)].length : 1)
const countUnits = (nodes: readonly MathNode[]): number => nodes.reduce((sum, node) => sum + unitsOf(node), 0)

const containerAt = (root: MathAst, slot: readonly number[]): Container | undefined =>
  slot.reduce<Container | undefined>((node, index) => node?.children[index], root)

/** What the slot of a caret holds. */
export const mathSlotContent = (root: MathAst, { slot }: Pick<MathCaret, 'slot'>): readonly MathNode[] =>
  containerAt(root, slot)?.children ?? []

function withContent<Node extends Container>(node: Node, slot: readonly number[], content: readonly MathNode[]): Node {
  const [index, ...rest] = slot
  if (index === undefined) return { ...node, children: content }
  return {
    ...node,
    children: node.children.map((child, at) => (at === index ? withContent(child, rest, content) : child)),
  }
}

/** The slots of a structure, by child indexes; cells of a matrix stand in its rows. */
function slotsOf(node: MathNode): readonly (readonly number[])[] {
  if (node.kind === 'run' || node.kind === 'opaque') return []
  return node.children.flatMap((child, index) =>
    child.kind === 'matrixRow' ? child.children.map((_, column) => [index, column]) : [[index]],
  )
}

interface Surroundings {
  readonly container: readonly number[]
  readonly index: number
  readonly structure: MathNode
  readonly inner: readonly number[]
}

/** The structure that a slot belongs to, and where that stands. */
function surroundingsOf(root: MathAst, slot: readonly number[]): Surroundings | undefined {
  let found: Surroundings | undefined
  let node: Container = root
  for (let at = 0; at < slot.length;) {
    const index = slot[at]!
    const structure: MathNode | undefined = node.children[index]
    const depth = structure?.children[slot[at + 1]!]?.kind === 'matrixRow' ? 2 : 1
    const inner = slot.slice(at + 1, at + 1 + depth)
    const next: Container | undefined = inner.reduce<Container | undefined>(
      (parent, child) => parent?.children[child],
      structure,
    )
    if (!structure || !next) return found
    found = { container: slot.slice(0, at), index, structure, inner }
    node = next
    at += 1 + depth
  }
  return found
}

const isInside = (inner: readonly number[], other: readonly number[]) => inner.every((index, at) => other[at] === index)

/** The parts of a slot before and after a caret; a run that it stands in is divided. */
function splitContent(
  nodes: readonly MathNode[],
  at: number,
): readonly [before: readonly MathNode[], after: readonly MathNode[]] {
  const before: MathNode[] = []
  const after: MathNode[] = []
  let units = 0
  for (const node of nodes) {
    const length = unitsOf(node)
    if (units + length <= at) before.push(node)
    else if (units >= at) after.push(node)
    else {
      const signs = [...textOf(node)]
      const { id: _, children, ...rest } = node
      before.push({ ...node, text: signs.slice(0, at - units).join('') })
      after.push(createMathNode(node.kind, children, { ...rest, text: signs.slice(at - units).join('') }))
    }
    units += length
  }
  return [before, after]
}

function put(root: MathAst, { slot, at }: MathCaret, inserted: readonly MathNode[], drops = 0): MathEdit {
  const content = mathSlotContent(root, { slot })
  const [before] = splitContent(content, at)
  const [, after] = splitContent(content, at + drops)
  const tree = normalizeMathAst(withContent(root, slot, [...before, ...inserted, ...after]))
  return { root: tree, caret: { slot, at: at + countUnits(inserted) } }
}

/** Who types on is still in what they opened by typing. */
function stillTyped({ typedFrom }: MathCaret, caret: MathCaret): MathCaret {
  const isInside = typedFrom !== undefined && caret.typedFrom === undefined && caret.slot.length >= typedFrom
  return isInside ? { ...caret, typedFrom } : caret
}
const typedOn = (before: MathCaret, edit: MathEdit): MathEdit => ({ ...edit, caret: stillTyped(before, edit.caret) })

/** The end of the equation. */
export const lastMathCaret = (root: MathAst): MathCaret => ({ slot: [], at: countUnits(root.children) })

/** The signs of a slot, one for each unit. A structure is one that nobody types. */
const signsOf = (nodes: readonly MathNode[]): readonly string[] =>
  nodes.flatMap((node) => (node.kind === 'run' ? [...textOf(node)] : ['\uFFFC']))

/** The last bracket that is still open, or -1. */
function openBracket(signs: readonly string[]): number {
  let closed = 0
  return signs.findLastIndex((sign) => {
    if (/[)\]]/.test(sign)) closed += 1
    return /[([]/.test(sign) && closed-- === 0
  })
}

/** A closing bracket goes to the one that it closes: behind the script or fraction, when that one stands before it. */
function closingCaret(root: MathAst, caret: MathCaret): MathCaret {
  let place = caret
  while (openBracket(signsOf(splitContent(mathSlotContent(root, place), place.at)[0])) < 0) {
    const next = moveMathCaret(root, place, 1)
    if (next.slot.length >= place.slot.length) return caret
    place = next
  }
  return place
}

/** Where a caret is once its equation has changed otherwise, such as by undoing. It goes behind a structure that is gone. */
export function keptMathCaret(before: MathAst, after: MathAst, { slot, at }: MathCaret): MathCaret {
  const kindAt = (root: MathAst, depth: number) => {
    const node = containerAt(root, slot.slice(0, depth + 1))
    return node && 'kind' in node ? node.kind : undefined
  }
  if (slot.some((_, depth) => kindAt(after, depth) !== kindAt(before, depth))) {
    const outside = surroundingsOf(before, slot)
    if (!outside) return lastMathCaret(after)
    const { container, index } = outside
    const behind = countUnits(mathSlotContent(before, { slot: container }).slice(0, index + 1))
    return keptMathCaret(before, after, { slot: container, at: behind })
  }
  const old = signsOf(mathSlotContent(before, { slot }))
  const text = signsOf(mathSlotContent(after, { slot })).join('')
  const place = caretAfter(old.slice(0, at).join('').length, old.join(''), text, true)
  return { slot, at: Array.from(text.slice(0, place)).length }
}

/** The slots that a typed operator opens. */
const OPENED: ReadonlySet<string> = new Set(['denominator', 'superArgument', 'subArgument'])
const BY_OPERATOR: ReadonlySet<string> = new Set(['fraction', 'superscript', 'subscript', 'subSuperscript', 'nary'])

const kindAt = (root: MathAst, slot: readonly number[]): string | undefined => {
  const container = containerAt(root, slot)
  return container && 'kind' in container ? container.kind : undefined
}
/** Whether a slot holds what a function such as sin is of. */
const isArgument = (root: MathAst, { slot }: MathCaret): boolean =>
  kindAt(root, slot) === 'base' && surroundingsOf(root, slot)?.structure.kind === 'function'

/** What a typed command goes round, as \sqrt does. */
const ROUND: ReadonlySet<string> = new Set(['radical', 'accent', 'bar', 'groupChar', 'borderBox', 'phantom'])

/** Whether a caret stands in something that was opened by typing. */
const isTyped = ({ slot, typedFrom }: MathCaret): boolean => typedFrom !== undefined && slot.length >= typedFrom

/** Behind the fraction, script, root or function at the end of whose last slot a caret stands. */
function behindOpened(root: MathAst, caret: MathCaret): MathCaret | undefined {
  const { structure } = surroundingsOf(root, caret.slot) ?? {}
  const slot = kindAt(root, caret.slot) ?? ''
  const isByOperator = structure && BY_OPERATOR.has(structure.kind) && OPENED.has(slot)
  const isByName = structure && ROUND.has(structure.kind) && slot === 'base' && isTyped(caret)
  const length = countUnits(mathSlotContent(root, caret))
  const isAtEnd = length > 0 && caret.at === length
  if (!isAtEnd || (!isByOperator && !isByName && !isArgument(root, caret))) return undefined
  const next = moveMathCaret(root, caret, 1)
  // Behind the square in sin² comes what the sine is of.
  return kindAt(root, next.slot) === 'functionName' ? moveMathCaret(root, next, 1) : next
}

const isWithinBracket = (root: MathAst, caret: MathCaret) =>
  openBracket(signsOf(splitContent(mathSlotContent(root, caret), caret.at)[0])) >= 0

/**
 * As people read it, sin x + 1 and a^2 + 1 are sums: what was opened ends there, unless a bracket is open. The limits of a
 * sum go on, as in i=1.
 */
function behindTerm(root: MathAst, caret: MathCaret, endsSums = true): MathCaret {
  const isOfSum = surroundingsOf(root, caret.slot)?.structure.kind === 'nary'
  const isTerm = !isOfSum || (endsSums && kindAt(root, caret.slot) === 'base')
  if (!isTerm || isWithinBracket(root, caret)) return caret
  const length = countUnits(mathSlotContent(root, caret))
  const isSummed = isOfSum && length > 0 && caret.at === length
  if (!isSummed && !isTyped(caret) && !isArgument(root, caret)) return caret
  const next = isSummed ? moveMathCaret(root, caret, 1) : behindOpened(root, caret)
  return next ? behindTerm(root, stillTyped(caret, next), endsSums) : caret
}

/** An index or exponent ends before a bracket or a comma, as in x_1(t) and x_1, x_2. */
function behindScript(root: MathAst, caret: MathCaret): MathCaret {
  const last = signsOf(splitContent(mathSlotContent(root, caret), caret.at)[0]).at(-1) ?? ''
  const isOfSum = surroundingsOf(root, caret.slot)?.structure.kind === 'nary'
  const isScript =
    kindAt(root, caret.slot) === 'superArgument' || (kindAt(root, caret.slot) === 'subArgument' && !isOfSum)
  if (!isScript || !isTyped(caret) || !/[\p{L}\p{N}'′∞]/u.test(last) || isWithinBracket(root, caret)) return caret
  const next = behindOpened(root, caret)
  return next ? behindScript(root, stillTyped(caret, next)) : caret
}

/** What one pair of round brackets holds as a whole: they only said how far it goes. */
function withoutBrackets(nodes: readonly MathNode[]): readonly MathNode[] {
  const signs = signsOf(nodes)
  const isWhole = signs[0] === '(' && signs.at(-1) === ')' && openBracket(signs.slice(0, -1)) === 0
  return isWhole && signs.length > 2 ? splitContent(splitContent(nodes, 1)[1], signs.length - 2)[0] : nodes
}

/** What two keys stand for where the keyboard has no sign for it. */
const JOINED: Readonly<Record<string, string>> = {
  '->': '→',
  '−>': '→',
  '<=': '≤',
  '>=': '≥',
  '+-': '±',
  '+−': '±',
}
const joinedSign = (root: MathAst, caret: MathCaret, text: string): string | undefined =>
  JOINED[`${signsOf(splitContent(mathSlotContent(root, caret), caret.at)[0]).at(-1) ?? ''}${text}`]

/** Text at the caret. The bracket that closes a whole denominator, script or limit ends it, and goes. */
export const insertMathText = (root: MathAst, caret: MathCaret, text: string): MathEdit =>
  typedOn(caret, insertAsTyped(root, caret, text))

function insertAsTyped(root: MathAst, caret: MathCaret, text: string): MathEdit {
  const named = endName(root, caret, text)
  if (named) return insertMathText(named.root, stillTyped(caret, named.caret), text)
  const sign = joinedSign(root, caret, text)
  if (sign) return put(root, { ...caret, at: caret.at - 1 }, [createMathNode('run', [], { text: sign })], 1)
  const isClosing = /^[)\]]$/.test(text)
  const place = /^[-+−±=≠≈<>≤≥]$/.test(text)
    ? behindTerm(root, caret)
    : /^[(,;]$/.test(text)
      ? behindScript(root, caret)
      : caret
  const edit = typedOn(caret, insertSigns(root, isClosing ? closingCaret(root, caret) : place, text))
  const content = mathSlotContent(edit.root, edit.caret)
  const isClosed = isClosing && openBracket(signsOf(content).slice(0, -1)) === 0
  const behind = isClosed ? behindOpened(edit.root, edit.caret) : undefined
  if (!behind) return edit
  const { slot } = edit.caret
  return isArgument(edit.root, edit.caret)
    ? { ...edit, caret: behind }
    : { root: normalizeMathAst(withContent(edit.root, slot, withoutBrackets(content))), caret: behind }
}

function insertSigns(root: MathAst, { slot, at }: MathCaret, text: string): MathEdit {
  const content = mathSlotContent(root, { slot })
  let units = 0
  for (const [index, node] of content.entries()) {
    const length = unitsOf(node)
    if (node.kind === 'run' && units <= at && at <= units + length) {
      const signs = [...textOf(node)]
      signs.splice(at - units, 0, text)
      const run = { ...node, text: signs.join('') }
      const changed = content.map((other, place) => (place === index ? run : other))
      return {
        root: normalizeMathAst(withContent(root, slot, changed)),
        caret: { slot, at: at + [...text].length },
      }
    }
    units += length
  }
  return put(root, { slot, at }, [createMathNode('run', [], { text })])
}

function endOf(root: MathAst, slot: readonly number[]): MathCaret {
  return { slot, at: countUnits(mathSlotContent(root, { slot })) }
}

/** One sign or slot further, or back. At the ends of the equation the caret stays. */
export function moveMathCaret(root: MathAst, caret: MathCaret, step: 1 | -1): MathCaret {
  const { slot, at } = caret
  const content = mathSlotContent(root, caret)
  let units = 0
  for (const [index, node] of content.entries()) {
    const length = unitsOf(node)
    const isNext = step > 0 ? units <= at && at < units + length : units < at && at <= units + length
    if (isNext) {
      const inner = slotsOf(node)
      const entered = step > 0 ? inner[0] : inner.at(-1)
      if (!entered) return { slot, at: at + step }
      const place = [...slot, index, ...entered]
      return step > 0 ? { slot: place, at: 0 } : endOf(root, place)
    }
    units += length
  }
  const outside = surroundingsOf(root, slot)
  if (!outside) return caret
  const { container, index, structure, inner } = outside
  const slots = slotsOf(structure)
  const next = slots[slots.findIndex((one) => isInside(one, inner)) + step]
  if (next) {
    const place = [...container, index, ...next]
    return step > 0 ? { slot: place, at: 0 } : endOf(root, place)
  }
  const before = countUnits(mathSlotContent(root, { slot: container }).slice(0, index))
  return { slot: container, at: step > 0 ? before + 1 : before }
}

/** From top to bottom, where the slots of a structure stand above one another. */
const HEIGHTS: Partial<Record<MathNodeKind, number>> = {
  numerator: 0,
  denominator: 2,
  superArgument: 0,
  base: 1,
  subArgument: 2,
}

/** The slot of the same structure that stands next above or below. */
function slotBeside({ structure, inner }: Surroundings, step: 1 | -1): readonly number[] | undefined {
  const { kind, children } = structure
  const [row = 0, ...column] = inner
  if (kind === 'matrix' || kind === 'equationArray') return children[row + step] && [row + step, ...column]
  const heightOf = ({ kind: slot }: MathNode) => {
    if (slot === 'limit') return kind === 'limitUpper' ? 0 : 2
    // What an operator is applied to stands beside it.
    return kind === 'nary' && slot === 'base' ? undefined : HEIGHTS[slot]
  }
  const here = heightOf(children[row]!)
  if (here === undefined) return undefined
  const distances = children.map((child) => ((heightOf(child) ?? here) - here) * step)
  const nearest = Math.min(...distances.filter((distance) => distance > 0))
  return Number.isFinite(nearest) ? [distances.indexOf(nearest)] : undefined
}

/** A line further down, or up: from the numerator to the denominator. Nothing where the equation has no other line. */
export function moveMathCaretByLine(root: MathAst, caret: MathCaret, step: 1 | -1): MathCaret | undefined {
  let around = surroundingsOf(root, caret.slot)
  while (around) {
    const next = slotBeside(around, step)
    if (next) {
      const end = endOf(root, [...around.container, around.index, ...next])
      return { ...end, at: Math.min(caret.at, end.at) }
    }
    around = surroundingsOf(root, around.container)
  }
  return undefined
}

function allSlots(root: MathAst): readonly (readonly number[])[] {
  const found: (readonly number[])[] = []
  const visit = (slot: readonly number[]) => {
    found.push(slot)
    for (const [index, node] of mathSlotContent(root, { slot }).entries()) {
      for (const inner of slotsOf(node)) visit([...slot, index, ...inner])
    }
  }
  visit([])
  return found
}

/** The next slot that waits to be filled, or the next slot at all. It doesn't go round the ends. */
export function nextMathPlaceholder(root: MathAst, caret: MathCaret, step: 1 | -1): MathCaret {
  const slots = allSlots(root)
  const empty = slots.filter((slot) => countUnits(mathSlotContent(root, { slot })) === 0)
  const here = slots.findIndex((slot) => slot.join() === caret.slot.join())
  const filled = slots.length > 1 ? slots.slice(1) : slots
  const candidates = (empty.length ? empty : filled).map((slot) => slots.indexOf(slot))
  const next = step > 0 ? candidates.find((index) => index > here) : candidates.findLast((index) => index < here)
  const slot = slots[next ?? candidates.at(step > 0 ? -1 : 0)!]!
  return step > 0 ? { slot, at: 0 } : endOf(root, slot)
}

/** Whether a place in an equation is still to be filled in. */
export const hasMathPlaceholder = (root: MathAst): boolean =>
  allSlots(root).some((slot) => countUnits(mathSlotContent(root, { slot })) === 0)

const isEmptyStructure = (node: MathNode): boolean =>
  node.kind !== 'opaque' &&
  node.children.every((child) =>
    child.kind === 'matrixRow' ? isEmptyStructure(child) : countUnits(child.children) === 0,
  )

/** Takes away the sign before or after the caret. Structures are entered, and go when nothing is left in them. */
function deleteSign(root: MathAst, caret: MathCaret, step: 1 | -1): MathEdit {
  const { slot, at } = caret
  const start = step > 0 ? at : at - 1
  const content = mathSlotContent(root, caret)
  let units = 0
  for (const node of content) {
    const length = unitsOf(node)
    if (units <= start && start < units + length) {
      const goes = slotsOf(node).length === 0 || isEmptyStructure(node)
      return goes ? put(root, { slot, at: start }, [], 1) : { root, caret: moveMathCaret(root, caret, step) }
    }
    units += length
  }
  const outside = surroundingsOf(root, slot)
  if (!outside) return { root, caret }
  const { container, index, structure } = outside
  const before = countUnits(mathSlotContent(root, { slot: container }).slice(0, index))
  return isEmptyStructure(structure)
    ? put(root, { slot: container, at: before }, [], 1)
    : { root, caret: moveMathCaret(root, caret, step) }
}

export const deleteMathBackward = (root: MathAst, caret: MathCaret): MathEdit =>
  typedOn(caret, deleteSign(root, caret, -1))
export const deleteMathForward = (root: MathAst, caret: MathCaret): MathEdit =>
  typedOn(caret, deleteSign(root, caret, 1))

const slotNode = (kind: MathNodeKind, content: readonly MathNode[] = []) =>
  createMathNode(kind, content.length ? content : [createMathPlaceholder()])

const functionRun = (name: string) => createMathNode('run', [], { text: name, props: { normalText: true } })
const functionOf = (name: MathNode, content: readonly MathNode[] = []) =>
  createMathNode('function', [createMathNode('functionName', [name]), slotNode('base', content)])

const OPERATORS = {
  '/': ['fraction', 'numerator', 'denominator'],
  '^': ['superscript', 'base', 'superArgument'],
  _: ['subscript', 'base', 'subArgument'],
} as const
export type MathOperatorKey = keyof typeof OPERATORS
export const isMathOperatorKey = (text: string): text is MathOperatorKey => Object.hasOwn(OPERATORS, text)

/**
 * Where the operand of an operator begins: a structure, or the last number or name with what stands in brackets. Scripts go
 * with a name alone, as in 2x^2.
 */
function operandStart(nodes: readonly MathNode[], isScript: boolean): number {
  const signs = signsOf(nodes)
  let start = signs.length
  const name = isScript && nodes.at(-1)?.kind === 'run' ? /[\p{L}\p{M}]+$/u.exec(signs.join(''))?.[0] : undefined
  if (name) return start - [...name].length
  if (nodes.length && nodes.at(-1)!.kind !== 'run') return start - 1
  while (start > 0) {
    const sign = signs[start - 1]!
    const next = /[)\]]/.test(sign)
      ? openBracket(signs.slice(0, start - 1))
      : sign === '|' && start === signs.length
        ? signs.lastIndexOf('|', start - 2)
        : /[\p{L}\p{M}\p{N}.,!'′∞]/u.test(sign)
          ? start - 1
          : -1
    if (next < 0) break
    start = next
  }
  // No number begins with a comma: it parts this one from others.
  while (/[.,!'′]/.test(signs[start] ?? '')) start += 1
  return start
}

const LIMITS = { _: 'subArgument', '^': 'superArgument' } as const
/** In the order in which structures hold them. */
const SCRIPT_SLOTS: readonly string[] = ['base', 'subArgument', 'superArgument']
const SUM_SLOTS: readonly string[] = ['subArgument', 'superArgument', 'base']

/**
 * The other script of what has one already, as in x_i^2, and the limits of a sum, which are typed behind its sign. Nothing
 * where the caret isn't at such a place.
 */
function openLimit(root: MathAst, caret: MathCaret, kind: 'subArgument' | 'superArgument'): MathEdit | undefined {
  const { slot, at } = caret
  const content = mathSlotContent(root, caret)
  const before = splitContent(content, at)[0].at(-1)
  const outside = surroundingsOf(root, slot)
  const isScript = (node?: MathNode) => node?.kind === 'subscript' || node?.kind === 'superscript'
  const isAtEnd = at === countUnits(content) && !isWithinBracket(root, caret)
  const isOfSum = outside?.structure.kind === 'nary' && (kindAt(root, slot) === 'base' ? at === 0 : at > 0)
  const isOfScript = isScript(outside?.structure) && kindAt(root, slot) !== 'base' && at > 0
  const place =
    outside && isAtEnd && (isOfSum || isOfScript)
      ? { container: outside.container, index: outside.index, node: outside.structure }
      : isScript(before)
        ? { container: slot, index: content.indexOf(before!), node: before! }
        : undefined
  if (!place) return undefined
  const { container, index, node } = place
  const known = node.children.findIndex((child) => child.kind === kind)
  if (known >= 0 && countUnits(node.children[known]!.children) > 0) return undefined
  const order = node.kind === 'nary' ? SUM_SLOTS : SCRIPT_SLOTS
  const children = [...node.children.filter((child) => child.kind !== kind), slotNode(kind)].toSorted(
    (a, b) => order.indexOf(a.kind) - order.indexOf(b.kind),
  )
  const next = { ...node, kind: node.kind === 'nary' ? node.kind : ('subSuperscript' as const), children }
  const siblings = mathSlotContent(root, { slot: container }).with(index, next)
  const inner = children.findIndex((child) => child.kind === kind)
  return {
    root: normalizeMathAst(withContent(root, container, siblings)),
    caret: { slot: [...container, index, inner], at: 0 },
  }
}

/** Makes a fraction or a script of the operand before the caret, which may be a structure. */
export function applyMathOperatorKey(root: MathAst, given: MathCaret, key: MathOperatorKey): MathEdit {
  const edit = openByOperator(root, given, key)
  if (edit.root === root) return edit
  const typedFrom = Math.min(given.typedFrom ?? Infinity, edit.caret.slot.length)
  return { ...edit, caret: { ...edit.caret, typedFrom } }
}

function openByOperator(root: MathAst, given: MathCaret, key: MathOperatorKey): MathEdit {
  const named = buildUpName(root, given) ?? overLetter(root, given)
  if (named) return openByOperator(named.root, named.caret, key)
  const limit = key === '/' ? undefined : openLimit(root, given, LIMITS[key])
  if (limit) return limit
  const caret = key === '/' ? behindTerm(root, given, false) : given
  const [kind, first, second] = OPERATORS[key]
  const { slot, at } = caret
  const [before] = splitContent(mathSlotContent(root, caret), at)
  const start = operandStart(before, key !== '/')
  if (start === at) return { root, caret }
  const [, whole] = splitContent(before, start)
  const operand = key === '/' ? withoutBrackets(whole) : whole
  const name = key === '/' || ONLY_NAMES.has(kindAt(root, slot)) ? undefined : functionBefore(whole)
  const base = name === undefined ? operand : [functionRun(name)]
  const script = createMathNode(kind, [slotNode(first, base), slotNode(second)])
  const from = name === undefined ? start : at - name.length
  const edit = put(root, { slot, at: from }, [name === undefined ? script : functionOf(script)], at - from)
  const inner = name === undefined ? [1] : [0, 0, 1]
  return { root: edit.root, caret: { slot: [...slot, indexAt(edit.root, slot, from), ...inner], at: 0 } }
}

/** The child that begins at a unit. */
function indexAt(root: MathAst, slot: readonly number[], at: number): number {
  let units = 0
  return mathSlotContent(root, { slot }).findIndex((node) => {
    const isFound = units === at && unitsOf(node) > 0
    units += unitsOf(node)
    return isFound
  })
}

/** The brackets of "\sqrt(x+1)" only say how far the root goes. */
function withoutRootBrackets(node: MathNode): MathNode {
  const [base] = node.children.filter(({ kind }) => kind === 'base')
  const [only, ...others] = base?.children ?? []
  const isGroup = only?.kind === 'delimiter' && only.props?.beginChar === '(' && only.children.length === 1
  if (node.kind !== 'radical' || !isGroup || others.length > 0) return node
  const content = only.children[0]!.children
  return { ...node, children: node.children.map((one) => (one === base ? { ...one, children: content } : one)) }
}

/** Turns what was typed before the caret, such as "\sqrt(x)", into what it means. Nothing when it means only itself. */
function buildUpMath(root: MathAst, caret: MathCaret): MathEdit | undefined {
  const { slot, at } = caret
  const [before] = splitContent(mathSlotContent(root, caret), at)
  const typed = before.at(-1)
  const text = typed && textOf(typed)
  if (!text || !/[\\(^_/]/.test(text)) return undefined
  const { root: built, errors } = parseMathLinear({ text, syntax: 'unicodeMath' })
  const [only, ...others] = normalizeMathAst(built).children
  if (errors.length || !only || (!others.length && textOf(only) === text)) return undefined
  const length = [...text].length
  const shown = [only, ...others].map(withoutRootBrackets)
  return intoSum(put(root, { slot, at: at - length }, shown, length))
}

/** A name such as \sum that ends at a caret. */
function nameBefore(root: MathAst, caret: MathCaret): string | undefined {
  const [before] = splitContent(mathSlotContent(root, caret), caret.at)
  return /\\\p{L}+$/u.exec((before.at(-1) && textOf(before.at(-1)!)) ?? '')?.[0]
}

/** What a name such as \sqrt goes round, with other content in it. */
function structureOf(name: string, content: readonly MathNode[]): MathNode | undefined {
  const { root: built, errors } = parseMathLinear({ text: `${name}(x)`, syntax: 'unicodeMath' })
  const [only, ...others] = normalizeMathAst(built).children
  if (errors.length || others.length || !only || !ROUND.has(only.kind)) return undefined
  return {
    ...only,
    children: only.children.map((child) => (child.kind === 'base' ? slotNode('base', content) : child)),
  }
}

/** A letter gets the line or arrow whose name is typed right behind it, as in x\bar. */
function overLetter(root: MathAst, caret: MathCaret): MathEdit | undefined {
  const name = nameBefore(root, caret)
  const { slot, at } = caret
  const start = at - (name?.length ?? 0) - 1
  const [before] = splitContent(mathSlotContent(root, caret), start + 1)
  const letter = signsOf(before).at(-1)
  if (!name || !letter || !/^\p{L}$/u.test(letter)) return undefined
  const node = structureOf(name, [createMathNode('run', [], { text: letter })])
  const isOver = node?.kind === 'accent' || node?.kind === 'bar'
  return isOver ? put(root, { slot, at: start }, [node], name.length + 1) : undefined
}

/** A name such as \sqrt before the caret, which goes into what stands under the root. */
function openNamed(root: MathAst, caret: MathCaret): MathEdit | undefined {
  const name = nameBefore(root, caret)
  const node = name && structureOf(name, [])
  if (!node) return undefined
  const { slot, at } = caret
  const start = at - name.length
  const edit = put(root, { slot, at: start }, [node], name.length)
  const place = [...slot, indexAt(edit.root, slot, start), node.children.findIndex(({ kind }) => kind === 'base')]
  const typedFrom = Math.min(caret.typedFrom ?? Infinity, place.length)
  return { root: edit.root, caret: { slot: place, at: 0, typedFrom } }
}

/** A sign ends the name before it, such as \infty; a bracket says what a function or a root is of. */
function endName(root: MathAst, caret: MathCaret, text: string): MathEdit | undefined {
  if (!/^[^\p{L}\p{M}\p{N}\s]$/u.test(text)) return undefined
  const opened = text === '(' ? (openNamed(root, caret) ?? buildUpFunction(root, caret)) : undefined
  return opened ?? buildUpName(root, caret) ?? overLetter(root, caret)
}

/** A name such as \sum before the caret becomes what it means. */
function buildUpName(root: MathAst, caret: MathCaret): MathEdit | undefined {
  const name = nameBefore(root, caret)
  const { root: built, errors } = parseMathLinear({ text: name ?? '', syntax: 'unicodeMath' })
  const [only] = normalizeMathAst(built).children
  if (!name || errors.length || !only) return undefined
  const { slot, at } = caret
  return intoSum(put(root, { slot, at: at - name.length }, [only], name.length))
}

/** Behind the sign of a sum people go on with its limits, or with what it sums up. */
function intoSum(edit: MathEdit): MathEdit {
  const { slot, at } = edit.caret
  const sign = splitContent(mathSlotContent(edit.root, edit.caret), at)[0].at(-1)
  const base = sign?.kind === 'nary' ? sign.children.findIndex(({ kind }) => kind === 'base') : -1
  if (!sign || base < 0 || countUnits(sign.children[base]!.children) > 0) return edit
  return { ...edit, caret: { slot: [...slot, indexAt(edit.root, slot, at - 1), base], at: 0 } }
}

const FUNCTION = new RegExp(`(?:arc)?(?:${functionCommands.join('|')})$`)

/** The name of a function that ends such content. */
function functionBefore(content: readonly MathNode[]): string | undefined {
  const last = content.at(-1)
  return last && !last.props?.normalText ? FUNCTION.exec(textOf(last))?.[0] : undefined
}

/** Where such a name is no function that waits for more: x_min, or the name of a function itself. */
const ONLY_NAMES: ReadonlySet<string | undefined> = new Set(['subArgument', 'functionName'])

/** Makes a function of its name before the caret, which goes on to what it is of. */
function buildUpFunction(root: MathAst, caret: MathCaret): MathEdit | undefined {
  const { slot, at } = caret
  const name = functionBefore(splitContent(mathSlotContent(root, caret), at)[0])
  if (!name || ONLY_NAMES.has(kindAt(root, slot))) return undefined
  const edit = put(root, { slot, at: at - name.length }, [functionOf(functionRun(name))], name.length)
  return { root: edit.root, caret: { slot: [...slot, indexAt(edit.root, slot, at - name.length), 1], at: 0 } }
}

/** The equation as it is left: a name before the caret is finished, too. */
export const leaveTypedMath = (root: MathAst, caret: MathCaret): MathAst =>
  (buildUpName(root, caret) ?? overLetter(root, caret))?.root ?? root

/** A comma before a space parts terms, as in a/b, c/d: it goes behind the fraction in which it was typed. */
function behindComma(root: MathAst, caret: MathCaret): MathEdit | undefined {
  const sign = signsOf(splitContent(mathSlotContent(root, caret), caret.at)[0]).at(-1) ?? ''
  if (!/^[,;]$/.test(sign) || !isTyped(caret) || isWithinBracket(root, caret)) return undefined
  const without = put(root, { ...caret, at: caret.at - 1 }, [], 1)
  let place: MathCaret = { ...without.caret, typedFrom: caret.typedFrom }
  for (let next = behindOpened(without.root, place); next; next = behindOpened(without.root, place))
    place = stillTyped(place, next)
  return place.slot.length < caret.slot.length ? insertSigns(without.root, place, sign) : undefined
}

/**
 * A space says that what was typed is finished: a name such as \alpha or sin, or else the fractions and scripts that end
 * there. Equations make their own room between signs.
 */
export const finishTypedMath = (root: MathAst, caret: MathCaret): MathEdit => typedOn(caret, finishTyped(root, caret))

function finishTyped(root: MathAst, caret: MathCaret): MathEdit {
  const built =
    buildUpName(root, caret) ??
    overLetter(root, caret) ??
    openNamed(root, caret) ??
    buildUpMath(root, caret) ??
    buildUpFunction(root, caret)
  if (built) return built
  const parted = behindComma(root, caret)
  if (parted) return parted
  let place = caret
  while (openBracket(signsOf(mathSlotContent(root, place))) < 0) {
    const next = behindOpened(root, place)
    if (!next) break
    place = stillTyped(place, next)
  }
  return { root, caret: place }
}

const matrixOf = (first: readonly MathNode[]) =>
  createMathNode('matrix', [
    createMathNode('matrixRow', [slotNode('base', first), slotNode('base')]),
    createMathNode('matrixRow', [slotNode('base'), slotNode('base')]),
  ])

const nary =
  (char: string) =>
  (content: readonly MathNode[]): MathNode =>
    createMathNode('nary', [slotNode('subArgument'), slotNode('superArgument'), slotNode('base', content)], {
      props: { char },
    })
const around =
  (kind: MathNodeKind, props: Readonly<Record<string, string | boolean>>) =>
  (content: readonly MathNode[]): MathNode =>
    createMathNode(kind, [slotNode('base', content)], { props })

const TEMPLATES = {
  fraction: (content) => createMathNode('fraction', [slotNode('numerator', content), slotNode('denominator')]),
  superscript: (content) => createMathNode('superscript', [slotNode('base', content), slotNode('superArgument')]),
  subscript: (content) => createMathNode('subscript', [slotNode('base', content), slotNode('subArgument')]),
  subsuperscript: (content) =>
    createMathNode('subSuperscript', [slotNode('base', content), slotNode('subArgument'), slotNode('superArgument')]),
  radical: around('radical', { hideDegree: true }),
  sum: nary('∑'),
  product: nary('∏'),
  integral: nary('∫'),
  limit: nary('lim'),
  parentheses: around('delimiter', { beginChar: '(', endChar: ')' }),
  matrix2x2: matrixOf,
  cases: (content) =>
    createMathNode('delimiter', [createMathNode('base', [matrixOf(content)])], {
      props: { beginChar: '{', endChar: '' },
    }),
  equationArray: (content) => createMathNode('equationArray', [slotNode('base', content), slotNode('base')]),
  function: (content) => functionOf(functionRun('sin'), content),
  accent: around('accent', { char: '\u0302' }),
  overbar: around('bar', { position: 'top' }),
  underbar: around('bar', { position: 'bottom' }),
  overbrace: around('groupChar', { char: '\u23DE', verticalJustification: 'bot' }),
  underbrace: around('groupChar', { char: '\u23DF', verticalJustification: 'top' }),
} as const satisfies Readonly<Record<string, (content: readonly MathNode[]) => MathNode>>

export type EquationTemplate = keyof typeof TEMPLATES
export const equationTemplates = Object.keys(TEMPLATES) as readonly EquationTemplate[]

function firstEmptySlot(root: MathAst, slot: readonly number[]): MathCaret {
  const inside = allSlots(root).filter(
    (one) => one.length > slot.length && slot.every((index, at) => one[at] === index),
  )
  const empty = inside.find((one) => countUnits(mathSlotContent(root, { slot: one })) === 0)
  return { slot: empty ?? inside[0] ?? [], at: 0 }
}

/** Puts an empty structure at the caret, which goes to its first slot. */
export function insertEquationTemplate(root: MathAst, caret: MathCaret, template: EquationTemplate): MathEdit {
  const { root: tree } = put(root, caret, [TEMPLATES[template]([])])
  return { root: tree, caret: firstEmptySlot(tree, [...caret.slot, indexAt(tree, caret.slot, caret.at)]) }
}

/** The whole equation within a structure. */
export function wrapInEquationTemplate(root: MathAst, template: EquationTemplate): MathEdit {
  const content = countUnits(root.children) > 0 ? root.children : []
  const tree = normalizeMathAst({ ...root, children: [TEMPLATES[template](content)] })
  return { root: tree, caret: firstEmptySlot(tree, [0]) }
}
