/**
 * A place in a chapter as a text that can be kept: the numbers of the nodes on the way from the body, then a colon and
 * the offset in the last of them.
 */
export type EpubPoint = string

export interface EpubRange {
  readonly start: EpubPoint
  readonly end: EpubPoint
}

export function encodePoint(root: Node, node: Node, offset: number): EpubPoint | undefined {
  const path: number[] = []
  for (let current = node; current !== root;) {
    const parent = current.parentNode
    if (!parent) return undefined
    path.unshift(Array.prototype.indexOf.call(parent.childNodes, current))
    current = parent
  }
  return `${path.join('/')}:${offset}`
}

export const lengthOf = (node: Node): number =>
  node.nodeType === Node.TEXT_NODE ? (node as Text).length : node.childNodes.length

export function decodePoint(
  root: Node,
  point: EpubPoint,
): { readonly node: Node; readonly offset: number } | undefined {
  const [path = '', position = ''] = point.split(':')
  let node: Node | undefined = root
  for (const index of path.split('/').filter(Boolean)) {
    node = node.childNodes[Number(index)]
    if (!node) return undefined
  }
  return { node, offset: Math.min(lengthOf(node), Math.max(0, Math.trunc(Number(position)) || 0)) }
}

/** Whether a place stands in the text where another does, around it or before it. */
export function isAtOrBefore(point: EpubPoint, other: EpubPoint): boolean {
  const path = (place: EpubPoint) => place.split(':')[0]!.split('/').filter(Boolean).map(Number)
  const steps = path(other)
  const apart = path(point).map((step, level) => step - (steps[level] ?? -1))
  return (apart.find((difference) => difference !== 0) ?? 0) <= 0
}

export const elementNamed = (document: Document, name: string): Element | undefined =>
  document.getElementById(name) ?? document.getElementsByName(name)[0]

export function decodeRange(root: Node, { start, end }: EpubRange): Range | undefined {
  const [from, to] = [decodePoint(root, start), decodePoint(root, end)]
  if (!from || !to) return undefined
  const range = root.ownerDocument!.createRange()
  range.setStart(from.node, from.offset)
  range.setEnd(to.node, to.offset)
  return range
}

/** The place of one character, in the coordinates of its page. */
export function characterRect(node: Node, offset: number): DOMRect | undefined {
  const range = node.ownerDocument!.createRange()
  const length = lengthOf(node)
  range.setStart(node, Math.min(offset, length))
  range.setEnd(node, Math.min(offset + (node.nodeType === Node.TEXT_NODE && offset < length ? 1 : 0), length))
  const visible = [...range.getClientRects()].find(({ width, height }) => width !== 0 || height !== 0)
  if (visible) return visible
  const bounds = range.getBoundingClientRect()
  return bounds.height === 0 ? undefined : bounds
}
