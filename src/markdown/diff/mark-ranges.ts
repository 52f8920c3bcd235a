import { diffWords, type CharacterRange } from './token-diff'

const preview = 'qrn-kit-ui-markdown-diff__preview'

/** Wraps stretches of an element's text in marks, whatever elements they run through. */
export function markTextRanges(element: Element, ranges: readonly CharacterRange[], className: string): void {
  const walker = document.createTreeWalker(element, NodeFilter.SHOW_TEXT)
  const nodes: Text[] = []
  while (walker.nextNode()) nodes.push(walker.currentNode as Text)
  let offset = 0
  for (const node of nodes) {
    const nodeStart = offset
    offset += node.length
    // From the last to the first, so that the offsets of the others stay true.
    for (const { start, end } of ranges.toReversed()) {
      const from = Math.max(start - nodeStart, 0)
      const to = Math.min(end, offset) - nodeStart
      if (from >= to) continue
      if (to < node.length) node.splitText(to)
      const middle = from > 0 ? node.splitText(from) : node
      const mark = document.createElement('span')
      mark.className = className
      middle.replaceWith(mark)
      mark.append(middle)
    }
  }
}

/** In blocks that were changed on both sides, marks the words that differ instead of the whole blocks. */
export function markPreviewWordChanges(original: Element, modified: Element): void {
  const changed = (pane: Element, kind: string) => [...pane.querySelectorAll(`.${preview}-change--${kind}`)]
  const [deleted, inserted] = [changed(original, 'delete'), changed(modified, 'insert')]
  for (const [index, before] of deleted.slice(0, inserted.length).entries()) {
    const after = inserted[index]!
    const words = diffWords(before.textContent ?? '', after.textContent ?? '')
    if (!words || words.deleted.length + words.inserted.length === 0) continue
    for (const [block, kind, ranges] of [
      [before, 'delete', words.deleted],
      [after, 'insert', words.inserted],
    ] as const) {
      block.classList.replace(`${preview}-change--${kind}`, `${preview}-inline-block--${kind}`)
      markTextRanges(block, ranges, `${preview}-inline--${kind}`)
    }
  }
}
