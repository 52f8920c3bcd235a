import {
  childrenOf,
  type GroupNode,
  type InlineNode,
  inlineNodeLength,
  isDeletion,
  type RevisionNode,
  type RevisionProvenance,
  type TextFormat,
  withPreviousFormats,
  type WordRevision,
} from '@/word/model'
import {
  changeRange,
  formatOf,
  insertNodes,
  isControl,
  isMark,
  isSameFormat,
  removeRange,
  takesText,
  typeText,
} from '../edit/inline-edit'
import type { MarkerNode } from '../read/inline'

type Nodes = readonly InlineNode[]
type ChangeType = WordRevision['type']

/** Who changes the text now, and how the change is named. */
export interface ChangeAuthor {
  readonly author: string
  /** ISO 8601. */
  readonly date: string
  readonly provenance?: RevisionProvenance
  /** The revision that a change of this kind belongs to; `neighbour` is one that it touches. */
  revisionId(type: ChangeType, neighbour?: RevisionNode): string
  nodeId(): string
}

const HOUR = 3_600_000

/** Whether a pending change is this person's own. */
export const isOwn = (node: InlineNode, by: ChangeAuthor, type: ChangeType): node is RevisionNode =>
  node.type === 'revision' && node.changeType === type && node.author === by.author && !node.move

/** Whether a change is young enough to grow: what somebody writes or strikes without a break is decided at once. */
export const isRecent = (change: { readonly date?: string }, date: string): boolean =>
  Math.abs(Date.parse(date) - Date.parse(change.date ?? '')) < HOUR

const grows = (node: InlineNode, by: ChangeAuthor, type: ChangeType): node is RevisionNode =>
  isOwn(node, by, type) && isRecent(node, by.date)

export function revisionNode(by: ChangeAuthor, changeType: ChangeType, children: Nodes, neighbour?: RevisionNode) {
  const node: RevisionNode = {
    id: by.nodeId(),
    type: 'revision',
    revisionId: by.revisionId(changeType, neighbour),
    changeType,
    author: by.author,
    date: by.date,
    ...(by.provenance && { provenance: by.provenance }),
    children,
  }
  return node
}

/** Marks and links without any text are no change by themselves. */
const isNothing = (node: InlineNode): boolean =>
  inlineNodeLength(node) === 0 && (isMark(node) || node.type === 'hyperlink')

/** Puts nodes in as a tracked insertion. Text goes into the own insertion that it touches. */
export function insertTracked(nodes: Nodes, offset: number, inserted: Nodes, by: ChangeAuthor): InlineNode[] {
  if (inserted.length === 0) return [...nodes]
  if (inserted.every(isNothing)) return insertNodes(nodes, offset, inserted)
  let start = 0
  for (const [index, node] of nodes.entries()) {
    const end = start + inlineNodeLength(node)
    const touches =
      isOwn(node, by, 'insert') &&
      ((start < offset && offset < end) ||
        (start <= offset && offset <= end && end > start && grows(node, by, 'insert')))
    if (touches) {
      const children = insertInto(node.children, offset - start, inserted)
      return nodes.with(index, { ...node, children })
    }
    if (start < offset && offset < end && 'children' in node && takesText(node) && node.type !== 'revision') {
      return nodes.with(index, { ...node, children: insertTracked(node.children, offset - start, inserted, by) })
    }
    // New words follow the struck ones, also those that begin a comment's words, a link or somebody else's insertion.
    const isAround = node.type === 'commentAnchor' || node.type === 'hyperlink'
    if (start === offset && end > offset && isAround && beginsStruck(node)) {
      return nodes.with(index, { ...node, children: insertTracked(node.children, 0, inserted, by) })
    }
    if (start === offset && end > offset && node.type === 'revision') {
      const struck = node.children.findIndex((child) => inlineNodeLength(child) > 0)
      if (node.children.slice(0, struck).some(isDeletion)) {
        const [before, after] = [node.children.slice(0, struck), node.children.slice(struck)]
        return nodes.toSpliced(
          index,
          1,
          { ...node, id: `${node.id}-left`, children: before },
          revisionNode(by, 'insert', inserted),
          { ...node, id: `${node.id}-right`, children: after },
        )
      }
    }
    start = end
  }
  // Somebody else's insertion is cut round the new one.
  return insertNodes(nodes, offset, [revisionNode(by, 'insert', inserted)], (node) =>
    node.type === 'revision' ? 'cut' : takesText(node) ? 'in' : 'before',
  )
}

export const isInsertionOfOthers = (node: InlineNode, by: ChangeAuthor): node is RevisionNode =>
  node.type === 'revision' && node.changeType === 'insert' && !isOwn(node, by, 'insert')

/**
 * Puts nodes into a comment's words or a link amid somebody else's insertion, which is cut for it: an insertion within
 * another one would be decided with that.
 */
export function insertBesideOthers(
  insertion: RevisionNode,
  container: Extract<InlineNode, { readonly type: 'commentAnchor' | 'hyperlink' }>,
  offset: number,
  inserted: Nodes,
  by: ChangeAuthor,
): InlineNode[] {
  const place = insertion.children.indexOf(container)
  const piece = (name: string, children: Nodes) =>
    children.length > 0 ? [{ ...insertion, id: `${insertion.id}-${name}`, children }] : []
  return [
    ...piece('left', insertion.children.slice(0, place)),
    { ...container, children: insertTracked(piece('inner', container.children), offset, inserted, by) },
    ...piece('right', insertion.children.slice(place + 1)),
  ]
}

/** Whether nothing is left of the words in a node. */
const isStruck = (node: InlineNode): boolean =>
  isDeletion(node) || (inlineNodeLength(node) === 0 && (childrenOf(node) ?? []).some(isStruck))

/** Whether struck words stand before the first that are left. */
function beginsStruck({ children }: { readonly children: Nodes }): boolean {
  const first = children.findIndex((child) => inlineNodeLength(child) > 0)
  const left = children[first]
  const isAround = left?.type === 'commentAnchor' || left?.type === 'hyperlink' || left?.type === 'revision'
  return children.slice(0, first).some(isStruck) || (isAround && beginsStruck(left))
}

/** Text of another look than the letters beside it stays a piece of its own. */
function insertInto(nodes: Nodes, offset: number, inserted: Nodes): Nodes {
  const [only] = inserted
  const typed = inserted.length === 1 && only!.type === 'text' ? typeText(nodes, offset, only.text) : undefined
  return typed && isSameFormat(formatOf(changedText(nodes, typed)), formatOf(only!))
    ? typed
    : insertNodes(nodes, offset, inserted)
}

/** The text that differs between two versions of the same nodes. */
function changedText(before: Nodes, after: Nodes): InlineNode {
  const index = after.findIndex((node, at) => node !== before[at])
  const [old, now] = [before[index]!, after[index]!]
  return now.type === 'text' ? now : changedText(childrenOf(old)!, childrenOf(now)!)
}

/** Whether a content control goes with its text; `isOwnText` where nothing round it goes. */
export type ControlGoes = (control: GroupNode, isOwnText: boolean) => boolean

/** Marks what lies in a range as deleted. What the same person has inserted and nobody accepted yet just goes. */
export function deleteTracked(
  nodes: Nodes,
  from: number,
  to: number,
  by: ChangeAuthor,
  goes: ControlGoes = () => false,
): InlineNode[] {
  const withoutOwn = removeOwnInsertions(strikeControls(nodes, from, to, by, goes), from, to, by)
  const strike = (node: InlineNode) => [revisionNode(by, 'delete', [node])]
  const marked = changeRange(withoutOwn.nodes, from, withoutOwn.to, strike, isWholeField)
  return joinDeletions(marked, by)
}

/** A field goes with its code, which would bring its text back. Those of forms stay to be filled in again. */
const isWholeField = (node: InlineNode): boolean =>
  node.type === 'field' && !node.formField && !node.children.some((child) => child.type === 'revision')

/** A mark that a content control comes or goes with its text. */
export const isControlRange = ({ sourceType }: InlineNode): boolean => sourceType === 'controlRange'

/** A change can't enclose a control: its beginning and its end are marked, each by a range round it. */
function strikeControls(nodes: Nodes, from: number, to: number, by: ChangeAuthor, goes: ControlGoes): Nodes {
  const range = (): [start: MarkerNode, end: MarkerNode] => {
    const sourceId = by.nodeId()
    const mark = { type: 'inlineGroup', children: [], sourceType: 'controlRange', sourceId } as const
    return [
      { ...mark, id: by.nodeId(), rangeElement: 'w:customXmlDelRangeStart', author: by.author, date: by.date },
      { ...mark, id: by.nodeId(), rangeElement: 'w:customXmlDelRangeEnd' },
    ]
  }
  let start = 0
  return nodes.flatMap((node): Nodes => {
    const [at, end] = [start, start + inlineNodeLength(node)]
    start = end
    const children = childrenOf(node)
    if (!children || end === at || at >= to || end <= from || isOwn(node, by, 'insert')) return [node]
    const inner = strikeControls(children, from - at, to - at, by, goes)
    const isWhole = isControl(node) && from <= at && end <= to && !children.some(isControlRange)
    if (!isWhole || !goes(node, from === at && end === to)) {
      return [
        inner.every((child, index) => child === children[index]) ? node : ({ ...node, children: inner } as InlineNode),
      ]
    }
    const [[before, first], [last, after]] = [range(), range()]
    return [before, { ...node, children: [first, ...inner, last] }, after]
  })
}

/** Marks one node as deleted. What the same person has inserted just goes. */
export function deleteNodeTracked(nodes: Nodes, id: string, by: ChangeAuthor, isOwnText = false): InlineNode[] {
  return nodes.flatMap((node): Nodes => {
    if (node.id === id) return isOwnText ? [] : [revisionNode(by, 'delete', [node])]
    const children = isDeletion(node) ? undefined : childrenOf(node)
    if (!children) return [node]
    const next = deleteNodeTracked(children, id, by, isOwnText || isOwn(node, by, 'insert'))
    if (next.length === 0 && children.length > 0 && node.type === 'revision') return []
    return next.length === children.length && next.every((child, index) => child === children[index])
      ? [node]
      : [{ ...node, children: next } as InlineNode]
  })
}

/** What others had struck of an insertion that goes was never part of the text: only marks are left of it. */
const withoutStruck = (nodes: Nodes): Nodes =>
  nodes.flatMap((node): Nodes => {
    const inner = childrenOf(node)
    if (!inner) return [node]
    if (isDeletion(node)) return inner.filter((child) => !isDeletion(child) && isMark(child))
    const children = withoutStruck(inner)
    return children.length === 0 && node.type === 'hyperlink' ? [] : [{ ...node, children } as InlineNode]
  })

function removeOwnInsertions(nodes: Nodes, from: number, to: number, by: ChangeAuthor) {
  let rest = to
  const visit = (list: Nodes, offset: number): Nodes => {
    let start = offset
    const out: InlineNode[] = []
    for (const node of list) {
      const length = inlineNodeLength(node)
      const end = start + length
      const isInside = length > 0 && start < to && end > from
      if (!isInside || !('children' in node)) out.push(node)
      else if (isOwn(node, by, 'insert')) {
        const children = removeRange(node.children, from - start, to - start)
        if (children.every(isNothing)) out.push(...withoutStruck(children))
        else out.push({ ...node, children })
        rest -= Math.min(end, to) - Math.max(start, from)
      } else {
        const children = visit(node.children, start)
        if (children.length > 0 || node.type !== 'hyperlink') out.push({ ...node, children } as InlineNode)
      }
      start = end
    }
    return out
  }
  return { nodes: visit(nodes, 0), to: rest }
}

/** Neighbouring deletions by one person within an hour are one. */
function joinDeletions(nodes: Nodes, by: ChangeAuthor): InlineNode[] {
  const out: InlineNode[] = []
  for (const one of nodes) {
    const node = 'children' in one && !isDeletion(one) ? withJoinedDeletions(one, by) : one
    const last = out.at(-1)
    if (last && grows(last, by, 'delete') && grows(node, by, 'delete') && !last.move) {
      out[out.length - 1] = { ...last, children: [...last.children, ...node.children] }
    } else out.push(node)
  }
  return out
}

/** A field that was struck piece by piece goes whole, like one that is struck at once. */
function withJoinedDeletions(node: InlineNode & { readonly children: Nodes }, by: ChangeAuthor): InlineNode {
  const children = joinDeletions(node.children, by)
  const [only, ...others] = children
  return node.type === 'field' && !node.formField && only && others.length === 0 && isOwn(only, by, 'delete')
    ? { ...only, children: [{ ...node, children: only.children }] }
    : ({ ...node, children } as InlineNode)
}

/**
 * Other nodes in the place of text, in the link or control that holds it. Nothing where changes are pending round the
 * text.
 */
export function replaceTracked(
  nodes: Nodes,
  from: number,
  to: number,
  inserted: Nodes,
  by: ChangeAuthor,
): InlineNode[] | undefined {
  let isPlain = true
  const next = changeRange(nodes, from, to, (node, around) => {
    if (around.some(({ type }) => type === 'revision')) isPlain = false
    return [revisionNode(by, 'delete', [node]), revisionNode(by, 'insert', inserted)]
  })
  return isPlain ? next : undefined
}

/**
 * Changes formats in a range and keeps what stood there before the first of all pending changes. Coming back to that
 * ends the change.
 */
export function formatTracked(
  nodes: Nodes,
  from: number,
  to: number,
  change: (node: InlineNode) => InlineNode,
  by: ChangeAuthor,
  /** Whether text of two formats looks the same here. */
  looksSame: SameLook = isSameFormat,
): InlineNode[] {
  const changed = changeRange(nodes, from, to, (node, around) => {
    const next = change(node)
    if (next === node || isSameFormat(formatOf(node), formatOf(next))) return [node]
    // One's own new words had no look before. Those of others had the one that they gave them.
    const isKnown = around.some(
      (one) =>
        one.type === 'revision' &&
        (one.changeType === 'format' || (one.changeType === 'insert' && one.author === by.author)),
    )
    if (isKnown) return [next]
    return [{ ...revisionNode(by, 'format', [next]), previousChildren: [node] }]
  })
  return dropUndoneFormats(changed, (node) => (isOwn(node, by, 'format') ? looksSame : isSameFormat))
}

export type SameLook = (a: TextFormat | undefined, b: TextFormat | undefined) => boolean

/** A change of format without the text that looks as `before` again. */
function piecesOfFormat(node: RevisionNode, before: Nodes, isBack: readonly (boolean | undefined)[]): InlineNode[] {
  const out: InlineNode[] = []
  let open: { readonly children: InlineNode[]; readonly previousChildren: InlineNode[] } | undefined
  node.children.forEach((child, index) => {
    if (isBack[index] ?? !open) {
      if (isBack[index]) open = undefined
      return out.push(before[index]!)
    }
    if (!open) {
      open = { children: [], previousChildren: [] }
      out.push({ ...node, id: out.some(({ id }) => id === node.id) ? `${node.id}-${index}` : node.id, ...open })
    }
    open.children.push(child)
    return open.previousChildren.push(before[index]!)
  })
  return out
}

function dropUndoneFormats(nodes: Nodes, comparison: (node: RevisionNode) => SameLook): InlineNode[] {
  return nodes.flatMap((node) => {
    if (!('children' in node)) return [node]
    if (node.type === 'revision' && node.changeType === 'format' && node.previousChildren?.length) {
      const before = withPreviousFormats(node)
      const isSame = comparison(node)
      // Marks without text stay with what is around them.
      const isBack = node.children.map((child, index) =>
        inlineNodeLength(child) > 0 ? isSame(formatOf(child), formatOf(before[index]!)) : undefined,
      )
      if (!isBack.includes(false)) return before
      if (isBack.includes(true)) return piecesOfFormat(node, before, isBack)
    }
    const children = dropUndoneFormats(node.children, comparison)
    return [
      children.every((child, index) => child === node.children[index]) ? node : ({ ...node, children } as InlineNode),
    ]
  })
}

/** Whether all that stands in a range is still to be accepted: what is changed there comes and goes with it. */
export function isPendingInsertion(nodes: Nodes, from: number, to: number): boolean {
  let start = 0
  return nodes.every((node) => {
    const at = start
    start += inlineNodeLength(node)
    if (start === at || at >= to || start <= from) return true
    if (node.type === 'revision' && node.changeType === 'insert') return true
    return isPendingInsertion(childrenOf(node) ?? [], from - at, to - at) && childrenOf(node) !== undefined
  })
}
