/*
 * Joins the text nodes that overlap a region of the page into one string, looks for the passage in
 * it without regard to case, and maps the match back to a DOM range. The range's client rects then
 * become page boxes. Empty text, a layer without size or a passage that isn't found gives an empty
 * list.
 */
import { type PdfBox, pdfClientRectsToBoundingBoxes } from '../document/box'
import type { PdfTextPlace } from './location'

/** Where exactly a passage stands on a drawn page; nothing when its text isn't there. */
export function boxesOfText(layer: Element, { bbox, text, start }: PdfTextPlace): PdfBox[] {
  const page = layer.getBoundingClientRect()
  if (!text || !(page.width > 0 && page.height > 0)) return []
  const area = {
    left: page.left + bbox.x * page.width,
    top: page.top + bbox.y * page.height,
    right: page.left + (bbox.x + bbox.width) * page.width,
    bottom: page.top + (bbox.y + bbox.height) * page.height,
  }
  const nodes: { readonly node: Text; readonly from: number }[] = []
  let joined = ''
  const walker = document.createTreeWalker(layer, NodeFilter.SHOW_TEXT)
  for (let node = walker.nextNode() as Text | null; node; node = walker.nextNode() as Text | null) {
    const box = node.parentElement!.getBoundingClientRect()
    const isInside = box.right > area.left && box.left < area.right && box.bottom > area.top && box.top < area.bottom
    if (!isInside || !node.data) continue
    if (joined && !/\s$/.test(joined) && !/^\s/.test(node.data)) joined += ' '
    nodes.push({ node, from: joined.length })
    joined += node.data
  }
  const [all, wanted] = [joined.toLocaleLowerCase(), text.toLocaleLowerCase()]
  // A match right at the given start wins, which tells repeats apart; otherwise the first one
  // counts. In "a b a", start 4 takes the second "a", while start 3 falls back to index 0.
  const found = all.startsWith(wanted, Math.max(0, start)) ? Math.max(0, start) : all.indexOf(wanted)
  if (found < 0) return []
  const place = (offset: number) => {
    const { node, from } = nodes.findLast((one) => one.from <= offset) ?? nodes[0]!
    return [node, Math.min(node.data.length, Math.max(0, offset - from))] as const
  }
  const range = document.createRange()
  range.setStart(...place(found))
  // Looked up by the last matched character and then moved on by one, so a match that fills its
  // node ends there and not in the next node.
  const [last, offset] = place(found + wanted.length - 1)
  range.setEnd(last, Math.min(last.data.length, offset + 1))
  return pdfClientRectsToBoundingBoxes(range.getClientRects(), page, 0)
}
