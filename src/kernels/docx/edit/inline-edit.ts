import { isEqual } from '@/schema'
import {
  childrenOf,
  fontsByScript,
  type FontSlots,
  type GroupNode,
  type InlineNode,
  inlineNodeLength,
  isBlankBehind,
  isBoxSign,
  isDeletion,
  isPageBreak,
  isPageNumberField,
  type Patch,
  type TextFormat,
  type TextNode,
  type WordPosition,
} from '@/word/model'

/*
 * Changes to the content of one paragraph, without regard to who tracks them. Offsets count as in the model; lists are
 * never changed in place.
 */

type Nodes = readonly InlineNode[]

/** Whether text typed strictly inside this container belongs to it. Page numbers are counted anew whenever they are shown. */
export const takesText = (node: InlineNode) => !isDeletion(node) && !(node.type === 'field' && isPageNumberField(node))

const withChildren = (node: InlineNode, children: Nodes) => ({ ...node, children }) as InlineNode

/** Whether a container that an offset lies strictly within is entered, cut in two, or left as it is. */
type Enters = (container: InlineNode) => 'in' | 'cut' | 'before'

const entersText: Enters = (node) => (takesText(node) ? 'in' : 'before')

/** What goes round text, or parts it, leaves the words of fields together. */
export const staysOutOfFields: Enters = (node) => (node.type === 'field' ? 'before' : entersText(node))

/** The nodes with others put in at an offset, inside the containers that the offset lies strictly within. */
export function insertNodes(nodes: Nodes, offset: number, inserted: Nodes, enters: Enters = entersText): InlineNode[] {
  let rest = Math.max(0, offset)
  for (const [index, node] of nodes.entries()) {
    const length = inlineNodeLength(node)
    if (rest > 0 && rest < length) {
      return [...nodes.slice(0, index), ...insertInto(node, rest, inserted, enters), ...nodes.slice(index + 1)]
    }
    if (rest === 0 && length > 0) return [...nodes.slice(0, index), ...inserted, ...nodes.slice(index)]
    rest -= length
  }
  return [...nodes, ...inserted]
}

function insertInto(node: InlineNode, offset: number, inserted: Nodes, enters: Enters): readonly InlineNode[] {
  if (node.type === 'text') {
    const [left, right] = cutText(node, offset)
    return [left, ...inserted, right]
  }
  const children = childrenOf(node)
  const way = children ? enters(node) : 'before'
  if (!children || way === 'before') return [...inserted, node]
  if (way === 'in') return [withChildren(node, insertNodes(children, offset, inserted, enters))]
  const [left, right] = cutNodes(children, offset)
  return [
    withChildren({ ...node, id: `${node.id}-left` }, left),
    ...inserted,
    withChildren({ ...node, id: `${node.id}-right` }, right),
  ]
}

/** Like splitting a paragraph's content, but text in fields stays where it is. */
function cutNodes(nodes: Nodes, offset: number): [left: InlineNode[], right: InlineNode[]] {
  const marker: InlineNode = { id: '', type: 'inlineGroup', children: [] }
  const all = insertNodes(nodes, offset, [marker], staysOutOfFields)
  const at = all.indexOf(marker)
  return at < 0 ? [all, []] : [all.slice(0, at), all.slice(at + 1)]
}

export function cutText(node: TextNode, offset: number): [left: TextNode, right: TextNode] {
  return [
    { ...node, id: `${node.id}-left`, text: node.text.slice(0, offset) },
    { ...node, id: `${node.id}-right`, text: node.text.slice(offset) },
  ]
}

/**
 * Puts text into the text node at an offset: the one before it, else the one after. Nothing when there is none at the same
 * level, at the edge of a link for example, or when it would miss the line of a blank to fill in.
 */
export function typeText(nodes: Nodes, offset: number, text: string): InlineNode[] | undefined {
  let start = 0
  let after: number | undefined
  for (const [index, node] of nodes.entries()) {
    const end = start + inlineNodeLength(node)
    if (node.type === 'text' && node.sourceType !== 'symbol' && !isBoxSign(node)) {
      if (start < offset && offset <= end) {
        // A space goes on keeping the blank from the words before it.
        if (offset === end && text !== ' ' && isBlankBehind(node, nodes[index + 1])) return undefined
        return nodes.with(index, typedInto(node, offset - start, text))
      }
      if (start === offset && end > offset) after ??= index
    } else if (start < offset && offset < end) {
      const children = childrenOf(node)
      const next = children && takesText(node) ? typeText(children, offset - start, text) : undefined
      return next && nodes.with(index, withChildren(node, next))
    }
    if (start > offset) break
    start = end
  }
  if (after === undefined) return undefined
  const [tab, next] = [nodes[after - 1], nodes[after] as TextNode]
  // The line of a blank to fill in ends with its last tab.
  if (tab?.type === 'tab' && tab.format?.underline !== next.format.underline) return undefined
  return nodes.with(after, typedInto(next, 0, text))
}

const typedInto = (node: TextNode, offset: number, text: string): TextNode => ({
  ...node,
  text: node.text.slice(0, offset) + text + node.text.slice(offset),
})

export interface Stretch {
  /** Indexes of the first node, and of the one after the last. */
  readonly from: number
  readonly to: number
  /** The place, counted from the first node. */
  readonly offset: number
}

/** What stands between the breaks of pages and columns round a place, if there is one right beside it. */
export function stretchBetweenBreaks(
  nodes: Nodes,
  { offset, breaks }: Pick<WordPosition, 'offset' | 'breaks'>,
): Stretch | undefined {
  /** Behind the last break, and behind those at the place itself. */
  const behind = { from: 0, length: 0, isColumn: false }
  const stretches: Stretch[] = []
  let start = 0
  for (const [index, node] of nodes.entries()) {
    if (start > offset) break
    if (isPageBreak(node)) {
      if (start === offset) stretches.push({ from: behind.from, to: index, offset: offset - behind.length })
      Object.assign(behind, { from: index + 1, length: start, isColumn: node.breakType === 'column' })
    }
    start += inlineNodeLength(node)
  }
  if (stretches.length === 0) return undefined
  if (breaks !== undefined && breaks < stretches.length) return stretches[breaks]
  // A paragraph that ends with its page ends beside the break.
  if (start <= offset && !behind.isColumn) return stretches[0]
  return { from: behind.from, to: nodes.length, offset: 0 }
}

/** What encloses a node, from the outside in. */
export type Around = readonly InlineNode[]

/**
 * Changes what lies in a range. Text is cut at the range's ends; `change` gets each piece that holds no others, and gives
 * what stands in its place. Nodes without length count where the range goes on at both sides of them.
 */
export function changeRange(
  nodes: Nodes,
  from: number,
  to: number,
  change: (node: InlineNode, around: Around) => readonly InlineNode[],
  /** What is changed as one where the range holds all of it. */
  isOne: (node: InlineNode) => boolean = () => false,
  around: Around = [],
): InlineNode[] {
  // Text isn't cut for nothing.
  if (to <= from) return [...nodes]
  const out: InlineNode[] = []
  let start = 0
  for (const node of nodes) {
    const length = inlineNodeLength(node)
    const end = start + length
    const isInside = length > 0 ? start < to && end > from : from < start && start < to
    if (!isInside) out.push(node)
    else if (node.type === 'text') {
      const [a, b] = [Math.max(0, from - start), Math.min(length, to - start)]
      if (a === 0 && b === length) out.push(...change(node, around))
      else if (a === 0) {
        const [left, right] = cutText(node, b)
        out.push(...change(left, around), right)
      } else {
        const [left, rest] = cutText(node, a)
        const [middle, right] = b < length ? cutText(rest, b - a) : [rest]
        out.push(left, ...change(middle, around), ...(right ? [right] : []))
      }
    } else {
      const children = childrenOf(node)
      const isWhole = !children || (from <= start && end <= to && isOne(node))
      if (isDeletion(node)) out.push(node)
      else if (isWhole) out.push(...change(node, around))
      else {
        const inner = changeRange(children, from - start, to - start, change, isOne, [...around, node])
        out.push(withChildren(node, inner))
      }
    }
    start = end
  }
  return out
}

/** Marks of ranges and pieces of field codes that go on elsewhere: what holds them may go, they may not. */
export function isMark(node: InlineNode): boolean {
  if (node.type === 'commentAnchor' || isDeletion(node)) return true
  return node.type === 'inlineGroup' && node.contentControlId === undefined && node.children.length === 0
}

export const isControl = (node: InlineNode): node is GroupNode =>
  node.type === 'inlineGroup' && node.contentControlId !== undefined

/**
 * Removes what lies in a range, containers that it empties too, but for those that are `kept`. A content control goes with
 * the text round it; it stays to be filled anew where only its own text goes. Text keeps its identity.
 */
export function removeRange(
  nodes: Nodes,
  from: number,
  to: number,
  kept: (container: InlineNode) => boolean = () => false,
): InlineNode[] {
  const out: InlineNode[] = []
  let start = 0
  for (const node of nodes) {
    const length = inlineNodeLength(node)
    const end = start + length
    const isInside = length > 0 ? start < to && end > from : from < start && start < to
    if (!isInside) out.push(node)
    else if (node.type === 'text') {
      const text = node.text.slice(0, Math.max(0, from - start)) + node.text.slice(Math.max(0, to - start))
      if (text) out.push({ ...node, text })
    } else {
      const children = childrenOf(node)
      if (children) {
        const rest = isDeletion(node) ? children : removeRange(children, from - start, to - start, kept)
        const isOwnText = from >= start && to <= end
        if (rest.length > 0 || isMark(node) || (isControl(node) && isOwnText) || kept(node))
          out.push(rest === children ? node : withChildren(node, rest))
      }
    }
    start = end
  }
  return out
}

/** A format with a patch applied: null removes a value. */
export function patchFormat<Format extends object>(format: Format, patch: Patch<Format>): Format {
  const next = { ...format } as Record<string, unknown>
  for (const [key, value] of Object.entries(patch)) {
    if (value === null || value === undefined) delete next[key]
    else next[key] = value
  }
  return next as Format
}

/** One family for all scripts takes the place of fonts by script, and the other way round. */
export function patchTextFormat(format: TextFormat, patch: Patch<TextFormat>): TextFormat {
  const next: Record<string, unknown> = { ...patchFormat(format, patch) }
  if ('fontFamily' in patch && !('fontSlots' in patch)) delete next.fontSlots
  const slots = patch.fontSlots as FontSlots | null | undefined
  if (slots) {
    next.fontSlots = { ...fontsByScript(format), ...slots }
    next.fontFamily = slots.ascii ?? slots.hAnsi ?? format.fontFamily ?? slots.eastAsia ?? slots.cs
  }
  if (patch.superscript === true) delete next.subscript
  if (patch.subscript === true) delete next.superscript
  return next as TextFormat
}

export const formatOf = (node: InlineNode): TextFormat | undefined =>
  'format' in node ? (node.format as TextFormat | undefined) : undefined

export const isSameFormat = (a: TextFormat | undefined, b: TextFormat | undefined) => isEqual(a ?? {}, b ?? {})

const stemOf = (id: string, side: '-left' | '-right') => (id.endsWith(side) ? id.slice(0, -side.length) : undefined)

/** Joins pieces of one text that were cut apart and have come to say the same again. */
export function joinCuts(nodes: Nodes): readonly InlineNode[] {
  const out: InlineNode[] = []
  let isChanged = false
  for (const one of nodes) {
    const children = childrenOf(one)
    const joined = children && joinCuts(children)
    let node = joined && joined !== children ? withChildren(one, joined) : one
    if (node !== one) isChanged = true
    for (let last = out.at(-1); last; last = out.at(-1)) {
      const stem = stemOf(last.id, '-left')
      if (stem === undefined || stem !== stemOf(node.id, '-right')) break
      if (last.type !== 'text' || node.type !== 'text' || !isSameFormat(last.format, node.format)) break
      node = { ...node, id: stem, text: last.text + node.text }
      out.pop()
      isChanged = true
    }
    out.push(node)
  }
  return isChanged ? out : nodes
}

/** The text of two paragraphs that become one: a link that their end had cut is one again. */
export function joinTexts(first: Nodes, second: Nodes): readonly InlineNode[] {
  const [last, next] = [first.at(-1), second[0]]
  const isCut =
    last?.type === 'hyperlink' &&
    next?.type === 'hyperlink' &&
    (['url', 'anchor', 'tooltip'] as const).every((key) => last[key] === next[key])
  if (!isCut) return joinCuts([...first, ...second])
  const whole = { ...last, children: [...last.children, ...next.children] }
  return joinCuts([...first.slice(0, -1), whole, ...second.slice(1)])
}
