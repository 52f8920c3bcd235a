import { type Box, type Point, selectionBounds } from '@/graphics/shapes'
import { isPageRelative } from '@/word/layout'
import {
  type ClipboardFragment,
  type InlineNode,
  isBesideText,
  mapInlineNodes,
  type ObjectPlacement,
  type ObjectPosition,
  type WordPosition,
} from '@/word/model'
import { pageScale, wordAttributes, wordClasses } from '@/word/render'
import { fragmentOf } from '../mapping/dom-positions'

/** Between what stood on different pages, in pixels. */
const GAP = 24

/**
 * Where the drawings of a fragment stand, in pixels, by their ids: shapes that float beside the text may make one picture
 * together. What stands on a page keeps its places there, that of the next page follows below. Those that stand in lines
 * have none; nothing when some stand on pages that aren't drawn.
 */
export function placesOfDrawings(
  canvas: Element | null,
  { blocks }: ClipboardFragment,
  isMeant = ({ type }: InlineNode) => type === 'inlineDrawing',
): ReadonlyMap<string, Point> | undefined {
  const pages = new Map<Element | undefined, Map<string, Box>>()
  mapInlineNodes(blocks, (node) => {
    if (!isMeant(node) || !isBesideText(node)) return node
    const shown = canvas?.querySelector(`[${wordAttributes.nodeId}="${CSS.escape(node.id)}"]`)
    const page = shown?.closest(`.${wordClasses.page}`) ?? undefined
    const boxes = pages.get(page) ?? new Map<string, Box>()
    pages.set(page, boxes)
    if (!shown || !page) return node
    const [own, outer, scale] = [shown.getBoundingClientRect(), page.getBoundingClientRect(), pageScale(shown)]
    const [x, y] = [(own.left - outer.left) / scale, (own.top - outer.top) / scale]
    boxes.set(node.id, { x, y, width: own.width / scale, height: own.height / scale })
    return node
  })
  if (pages.has(undefined)) return undefined
  const places = new Map<string, Point>()
  let next: number | undefined
  for (const boxes of pages.values()) {
    const { y: top, height } = selectionBounds([...boxes.values()])!
    const start = next ?? top
    for (const [id, { x, y }] of boxes) places.set(id, { x, y: y - top + start })
    next = start + height + GAP
  }
  return places.size > 1 ? places : undefined
}

/**
 * Objects that were chosen together, and come into one paragraph: those beside the text stand to the first of them as they
 * are seen, whatever they hung on.
 */
export function keptTogether(canvas: Element | null, fragment: ClipboardFragment): ClipboardFragment {
  const places = placesOfDrawings(canvas, fragment, () => true)
  let first: (ObjectPlacement & Point) | undefined
  const away = (from: ObjectPosition | undefined, by: number) =>
    from?.offsetPx === undefined ? undefined : { ...from, offsetPx: from.offsetPx + by }
  const blocks = mapInlineNodes(fragment.blocks, (node) => {
    const place = places?.get(node.id)
    if (!place || !isBesideText(node)) return node
    first ??= { ...node, ...place }
    return {
      ...node,
      horizontalPosition: away(first.horizontalPosition, place.x - first.x) ?? node.horizontalPosition,
      verticalPosition: away(first.verticalPosition, place.y - first.y) ?? node.verticalPosition,
    }
  })
  return { ...fragment, blocks }
}

/** The ids of all objects on the page where a place is. */
export function objectsOnPage(host: Element | undefined, at: WordPosition): ReadonlySet<string> {
  const page = host && fragmentOf(host, at)?.closest(`.${wordClasses.page}`)
  const found = page?.querySelectorAll(`[${wordAttributes.nodeId}]`) ?? []
  return new Set(Array.from(found, (one) => one.getAttribute(wordAttributes.nodeId)!))
}

/** What would stand off the page in the column that it comes into, and be seen by nobody, stands at that column's end. */
export function keptOnPage(
  host: Element | undefined,
  fragment: ClipboardFragment,
  at: WordPosition,
): ClipboardFragment {
  const text = host && fragmentOf(host, at)
  const page = text?.closest(`.${wordClasses.page}`)
  if (!text || !page) return fragment
  const [column, outer, scale] = [text.getBoundingClientRect(), page.getBoundingClientRect(), pageScale(text)]
  const room = (outer.right - column.left) / scale
  const blocks = mapInlineNodes(fragment.blocks, (node) => {
    if (!isBesideText(node)) return node
    const { horizontalPosition: position } = node
    const widthPx = 'widthPx' in node ? (node.widthPx ?? 0) : 0
    if (position?.offsetPx === undefined || isPageRelative(position)) return node
    if (position.offsetPx + widthPx / 2 <= room) return node
    const offsetPx = Math.max(0, column.width / scale - widthPx)
    return { ...node, horizontalPosition: { ...position, offsetPx } }
  })
  return { ...fragment, blocks }
}
