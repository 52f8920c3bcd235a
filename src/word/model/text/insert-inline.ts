import { childrenOf, type InlineNode } from '../records/inline'
import { splitInlines } from './split'
import { stableStringify } from '../stable-json'
import { inlineNodeLength } from './text'

/**
 * The nodes with one more at an offset. It goes into the deepest bookmark or content control that the offset lies
 * strictly inside, else between the nodes, cutting links and the like; a field stays whole after it.
 */
export function insertInlineAt(nodes: readonly InlineNode[], offset: number, node: InlineNode): readonly InlineNode[] {
  const inside = insertInside(nodes, Math.max(0, offset), node)
  return inside ?? between(nodes, offset, node)
}

function between(nodes: readonly InlineNode[], offset: number, node: InlineNode): InlineNode[] {
  const [left, right] = splitInlines(nodes, offset)
  return [...left, node, ...right]
}

function insertInside(nodes: readonly InlineNode[], offset: number, node: InlineNode): InlineNode[] | undefined {
  let rest = offset
  for (const [index, one] of nodes.entries()) {
    const length = inlineNodeLength(one)
    const children = childrenOf(one)
    if (rest > 0 && rest < length && children && one.type !== 'field') {
      const holds = one.type === 'bookmark' || (one.type === 'inlineGroup' && one.contentControlId !== undefined)
      const next = insertInside(children, rest, node) ?? (holds ? between(children, rest, node) : undefined)
      if (next) return [...nodes.slice(0, index), { ...one, children: next } as InlineNode, ...nodes.slice(index + 1)]
    }
    rest -= length
    if (rest <= 0) break
  }
  return undefined
}

/** The leaves as a plain list under new ids, text of equal format joined. Tracked changes are left out whole. */
export function flattenInlines(nodes: readonly InlineNode[], idPrefix: string): InlineNode[] {
  const flat: InlineNode[] = []
  const add = (node: InlineNode) => {
    if (node.type === 'revision') return
    const children = childrenOf(node)
    if (children) {
      for (const child of children) add(child)
      return
    }
    const last = flat.at(-1)
    if (
      node.type === 'text' &&
      last?.type === 'text' &&
      stableStringify(last.format) === stableStringify(node.format)
    ) {
      flat[flat.length - 1] = { ...last, text: last.text + node.text }
    } else {
      flat.push({ ...node, id: `${idPrefix}-${flat.length}` })
    }
  }
  for (const node of nodes) add(node)
  return flat
}
