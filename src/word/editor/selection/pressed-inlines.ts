/*
 * Leads from a pressed element back to the model: marked ancestors give the paragraph and offsets,
 * and a walk down the inline tree collects the nodes around that spot.
 */
import { childrenOf, findParagraph, inlineLength, type InlineNode, type WordDocument } from '@/word/model'
import { wordAttributes as marks } from '@/word/render'

const attribute = (target: Element, name: string) => target.closest(`[${name}]`)?.getAttribute(name) ?? undefined

/** What the pressed piece of text stands in: links, fields, controls and so on, from the outermost to the innermost. */
export function pressedInlines(document: WordDocument, target: Element | undefined): readonly InlineNode[] {
  const blockId = target && attribute(target, marks.blockId)
  const [start, end] = target
    ? [marks.inlineOffsetStart, marks.inlineOffsetEnd].map((name) => Number(attribute(target, name) ?? NaN))
    : []
  if (blockId === undefined || !Number.isFinite(start) || !Number.isFinite(end)) return []
  // A piece from 4 to 7 is tested at 5.5, so neighbours that merely touch its edges don't match.
  const middle = (start! + end!) / 2
  const around: InlineNode[] = []
  const visit = (nodes: readonly InlineNode[], from: number) => {
    let offset = from
    for (const node of nodes) {
      const next = offset + inlineLength([node])
      if (middle > offset && middle < next) {
        around.push(node)
        // Children count from the start of their parent, as offsets run through the whole
        // paragraph.
        visit(childrenOf(node) ?? [], offset)
        return
      }
      offset = next
    }
  }
  visit(findParagraph(document, blockId)?.children ?? [], 0)
  return around
}
