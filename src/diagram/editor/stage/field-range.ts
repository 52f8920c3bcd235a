/** A part of the text in a field, in letters from its beginning. */
export interface FieldRange {
  readonly from: number
  readonly to: number
}

const lengthOf = (node: Node): number =>
  node instanceof Text
    ? node.length
    : node instanceof HTMLBRElement
      ? 1
      : Array.from(node.childNodes, lengthOf).reduce((a, b) => a + b, 0)

/**
 * Copies what lies between the field's beginning and the place, then measures the copy; so a place
 * inside a text and one between two nodes are counted alike.
 */
function offsetOf(field: HTMLElement, node: Node, offset: number): number {
  const before = document.createRange()
  before.selectNodeContents(field)
  before.setEnd(node, offset)
  return lengthOf(before.cloneContents())
}

/** Nothing when the selection is somewhere else. */
export function selectedRange(field: HTMLElement): FieldRange | undefined {
  const selection = window.getSelection()
  if (!selection?.rangeCount) return undefined
  const { startContainer, startOffset, endContainer, endOffset } = selection.getRangeAt(0)
  if (!field.contains(startContainer) || !field.contains(endContainer)) return undefined
  return { from: offsetOf(field, startContainer, startOffset), to: offsetOf(field, endContainer, endOffset) }
}

function pointAt(node: Node, offset: number): readonly [Node, number] {
  if (node instanceof Text) return [node, Math.min(offset, node.length)]
  let rest = offset
  for (const child of Array.from(node.childNodes)) {
    const length = lengthOf(child)
    if (rest <= length && !(child instanceof HTMLBRElement)) return pointAt(child, rest)
    // In "ab", a line break and "cd", offset 3 loses 2 to "ab" and 1 to the break, which can't be
    // entered, and so lands before the "c". What is left after the last child means the end of the
    // node.
    rest -= length
  }
  return [node, node.childNodes.length]
}

export function selectRange(field: HTMLElement, { from, to }: FieldRange): void {
  // The beginning becomes the anchor, even if the text had been selected backwards.
  window.getSelection()?.setBaseAndExtent(...pointAt(field, from), ...pointAt(field, to))
}
