import { KernelFailure } from '@/kernels/frame'
import {
  childrenOf,
  findInlineNode,
  type InlineNode,
  inlineNodeLength,
  inlineOffsetOf,
  isDeletion,
  type ParagraphBlock,
  type RangeRole,
  type TextRange,
} from '@/word/model'
import type { DocumentEdit } from './document-edit'
import { cutText, insertNodes, staysOutOfFields } from './inline-edit'

type Nodes = readonly InlineNode[]

type NodeOf<Type extends InlineNode['type']> = Extract<InlineNode, { readonly type: Type }>

export interface FoundNode<Node extends InlineNode = InlineNode> {
  readonly node: Node
  readonly paragraph: ParagraphBlock
  /** Where it begins in its paragraph. */
  readonly offset: number
}

/** A node of one of some types anywhere in the text. `what` names it in the refusal. */
export function findNode<Type extends InlineNode['type']>(
  edit: DocumentEdit,
  id: string,
  what: string,
  ...types: Type[]
): FoundNode<NodeOf<Type>> {
  const found = findInlineNode(edit.document, id)
  if (!found || !(types as string[]).includes(found.node.type))
    throw new KernelFailure('NotFound', `${what} ${id} not found.`)
  const offset = inlineOffsetOf(found.paragraph.children, id) ?? 0
  return { node: found.node as NodeOf<Type>, paragraph: found.paragraph, offset }
}

/** Puts other nodes in the place of one, wherever it lies. */
export function replaceNode(edit: DocumentEdit, { node, paragraph }: FoundNode, next: Nodes): void {
  edit.checkBlocks([paragraph.id])
  const visit = (nodes: Nodes): InlineNode[] =>
    nodes.flatMap((one): Nodes => {
      if (one.id === node.id) return next
      const children = childrenOf(one)
      if (!children) return [one]
      const changed = visit(children)
      return changed.every((child, index) => child === children[index]) && changed.length === children.length
        ? [one]
        : [{ ...one, children: changed } as InlineNode]
    })
  edit.affected.add(node.id)
  for (const one of next) edit.affected.add(one.id)
  edit.setContent(edit.paragraph(paragraph.id), visit(edit.paragraph(paragraph.id).children))
}

/** Removes an object from the text, or marks it as deleted. */
export function deleteNode(edit: DocumentEdit, found: FoundNode): void {
  edit.checkBlocks([found.paragraph.id])
  const length = inlineNodeLength(found.node)
  if (length === 0 && edit.isTracked) edit.markDeleted(found.paragraph.id, found.node.id)
  else if (length === 0) replaceNode(edit, found, [])
  else edit.deleteInlines(found.paragraph.id, found.offset, found.offset + length)
  edit.affected.add(found.node.id)
  edit.select(found.paragraph.id, found.offset)
}

/** Takes the node for the change that a wrapped piece belongs to. */
export type Wrap = (children: Nodes, role: RangeRole) => InlineNode

/**
 * Puts a container round what lies in a range. A range that ends inside another container or goes over several paragraphs
 * becomes several pieces, each with its role.
 */
export function wrapRange(edit: DocumentEdit, range: TextRange, wrap: Wrap): void {
  const spans = edit.spans(range)
  let total = 0
  for (const { paragraph, from, to } of spans) {
    wrapNodes(paragraph.children, from, to, (children) => {
      total++
      return children[0] ?? { id: '', type: 'inlineGroup', children: [] }
    })
  }
  let index = 0
  for (const { paragraph, from, to } of spans) {
    edit.setContent(
      paragraph,
      wrapNodes(paragraph.children, from, to, (children) => {
        const role = total === 1 ? 'single' : index === 0 ? 'start' : index === total - 1 ? 'end' : 'middle'
        index++
        const node = wrap(children, role)
        edit.affected.add(node.id)
        return node
      }),
    )
  }
}

/** The same in a list of nodes. */
export function wrapNodes(nodes: Nodes, from: number, to: number, wrap: (children: Nodes) => InlineNode): InlineNode[] {
  if (from === to) return insertNodes(nodes, from, [wrap([])], staysOutOfFields)
  const out: InlineNode[] = []
  let stretch: InlineNode[] = []
  const flush = () => {
    if (stretch.length > 0) out.push(wrap(stretch))
    stretch = []
  }
  let start = 0
  for (const node of nodes) {
    const length = inlineNodeLength(node)
    const end = start + length
    const isCovered = length > 0 ? start >= from && end <= to : from < start && start < to
    const isTouched = length > 0 && start < to && end > from
    const children = childrenOf(node)
    if (isCovered || (isTouched && (node.type === 'field' || isDeletion(node)))) stretch.push(node)
    else if (!isTouched) {
      flush()
      out.push(node)
    } else if (node.type === 'text') {
      const [left, rest] = start < from ? cutText(node, from - start) : [undefined, node]
      const taken = end > to ? to - Math.max(start, from) : undefined
      const [middle, right] = taken === undefined ? [rest, undefined] : cutText(rest, taken)
      if (left) {
        flush()
        out.push(left)
      }
      stretch.push(middle)
      if (right) {
        flush()
        out.push(right)
      }
    } else if (children) {
      flush()
      const inner = wrapNodes(children, Math.max(0, from - start), Math.min(length, to - start), wrap)
      out.push({ ...node, children: inner } as InlineNode)
    }
    start = end
  }
  flush()
  return out
}

/** The same round what is struck at a place: deleted text has no length. Nothing where none is. */
export function wrapStruckNodes(nodes: Nodes, at: number, wrap: (children: Nodes) => InlineNode): Nodes | undefined {
  let offset = 0
  const struck = nodes.filter((node) => {
    const start = offset
    offset += inlineNodeLength(node)
    return start === at && isDeletion(node)
  })
  if (struck.length === 0) return undefined
  const [first, end] = [nodes.indexOf(struck[0]!), nodes.indexOf(struck.at(-1)!) + 1]
  return [...nodes.slice(0, first), wrap(nodes.slice(first, end)), ...nodes.slice(end)]
}

/** Takes containers away and leaves what they hold. */
export function unwrapNodes(nodes: Nodes, isMeant: (node: InlineNode) => boolean): Nodes {
  let isChanged = false
  const out = nodes.flatMap((node): Nodes => {
    const children = childrenOf(node)
    if (!children) return [node]
    const inner = unwrapNodes(children, isMeant)
    if (isMeant(node)) {
      isChanged = true
      return inner
    }
    if (inner === children) return [node]
    isChanged = true
    return [{ ...node, children: inner } as InlineNode]
  })
  return isChanged ? out : nodes
}
