import type { ParagraphBlock } from '../records/block'
import { childrenOf, type FieldNode, type InlineNode, type RangeRole } from '../records/inline'
import { clampRange } from './span'
import { inlineLength, inlineNodeLength } from './text'

/** Cuts a field at an offset inside its result, or gives nothing when this field can't be cut. */
export type FieldSplitter = (field: FieldNode, offset: number) => readonly [FieldNode, FieldNode] | undefined

/**
 * Inline content before and after an offset. Containers are cut with it, their halves' ids ending in "-left" and
 * "-right"; fields stay whole on the right unless `splitField` cuts them. What has no length and stands at the cut goes
 * left. The text never changes.
 */
export function splitInlines(
  nodes: readonly InlineNode[],
  offset: number,
  splitField?: FieldSplitter,
): [left: InlineNode[], right: InlineNode[]] {
  const left: InlineNode[] = []
  let rest = Math.max(0, offset)
  for (const [index, node] of nodes.entries()) {
    const length = inlineNodeLength(node)
    if (length <= rest) {
      left.push(node)
      rest -= length
      continue
    }
    if (rest === 0) return [left, nodes.slice(index)]
    const [before, after] = splitNode(node, rest, splitField)
    return [
      [...left, ...before],
      [...after, ...nodes.slice(index + 1)],
    ]
  }
  return [left, []]
}

function splitNode(
  node: InlineNode,
  offset: number,
  splitField?: FieldSplitter,
): [left: readonly InlineNode[], right: readonly InlineNode[]] {
  switch (node.type) {
    case 'text':
      return [
        [{ ...node, id: `${node.id}-left`, text: node.text.slice(0, offset) }],
        [{ ...node, id: `${node.id}-right`, text: node.text.slice(offset) }],
      ]
    case 'field': {
      const halves = splitField?.(node, offset)
      return halves ? [[halves[0]], [halves[1]]] : [[], [node]]
    }
    case 'hyperlink':
    case 'inlineGroup':
    case 'bookmark':
    case 'commentAnchor':
    case 'revision': {
      const [before, after] = splitInlines(node.children, offset, splitField)
      const roles = node.type === 'bookmark' ? splitRole(node.rangeRole) : undefined
      return [
        before.length ? [{ ...node, id: `${node.id}-left`, children: before, ...roles?.[0] }] : [],
        after.length ? [{ ...node, id: `${node.id}-right`, children: after, ...roles?.[1] }] : [],
      ]
    }
    default:
      return [[], [node]]
  }
}

function splitRole(role: RangeRole = 'single'): [{ rangeRole: RangeRole }, { rangeRole: RangeRole }] {
  return [
    { rangeRole: role === 'single' || role === 'start' ? 'start' : 'middle' },
    { rangeRole: role === 'single' || role === 'end' ? 'end' : 'middle' },
  ]
}

/** The paragraph with only what stands between two offsets. Of a field that isn't covered whole it has the words alone. */
export function sliceParagraph(paragraph: ParagraphBlock, start: number, end: number): ParagraphBlock {
  const [from, to] = clampRange(paragraph, start, end)
  const pieces = new Set<InlineNode>()
  const cut: FieldSplitter = (field, offset) => {
    const [before, after] = splitInlines(field.children, offset, cut)
    const halves = [
      { ...field, children: before },
      { ...field, children: after },
    ] as const
    for (const half of halves) pieces.add(half)
    return halves
  }
  const words = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.flatMap((node): readonly InlineNode[] => {
      const children = childrenOf(node)
      if (!children) return [node]
      return pieces.has(node) ? words(children) : [{ ...node, children: words(children) } as InlineNode]
    })
  const [upTo] = splitInlines(paragraph.children, to, cut)
  const [before, behind] = splitInlines(upTo, from, cut)
  // Bookmarks and the like at the very beginning go with a whole paragraph; a page's end there stays.
  const isWhole = from === 0 && to === inlineLength(paragraph.children)
  const between = isWhole ? [...before.filter((node) => node.type !== 'break'), ...behind] : behind
  return { ...paragraph, children: pieces.size > 0 ? words(between) : between }
}
