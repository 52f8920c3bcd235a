import type { Point } from '@/graphics/shapes'
import { type ClipboardFragment, mapInlineNodes } from '@/word/model'
import { pageScale, wordAttributes, wordClasses } from '@/word/render'

/**
 * Where the drawings of a fragment stand on their page, in its pixels, by their ids: shapes that float beside the text may
 * make one picture together. Nothing for those that stand in lines or on several pages.
 */
export function placesOfDrawings(
  canvas: Element | null,
  { blocks }: ClipboardFragment,
): ReadonlyMap<string, Point> | undefined {
  const places = new Map<string, Point>()
  const pages = new Set<Element | null | undefined>()
  mapInlineNodes(blocks, (node) => {
    if (node.type !== 'inlineDrawing') return node
    const isFloating = node.wrap !== undefined && node.wrap !== 'inline'
    const shown = isFloating ? canvas?.querySelector(`[${wordAttributes.nodeId}="${CSS.escape(node.id)}"]`) : undefined
    const page = shown?.closest(`.${wordClasses.page}`)
    pages.add(page)
    if (!shown || !page) return node
    const [own, outer, scale] = [shown.getBoundingClientRect(), page.getBoundingClientRect(), pageScale(shown)]
    places.set(node.id, { x: (own.left - outer.left) / scale, y: (own.top - outer.top) / scale })
    return node
  })
  return places.size > 1 && pages.size === 1 ? places : undefined
}
