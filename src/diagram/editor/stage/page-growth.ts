import { type Box, outerBox, parsePathData, pathBounds, rotatePoint, selectionBounds } from '@/graphics/shapes'
import { boxOf, seenBounds, type VsdxAction, type VsdxElement, type VsdxPage } from '../../model'
import { vsdxTextBounds } from '../../render'
import type { DiagramEditor } from '../editor-context'

/** An inch, by which pages grow. */
export const PAGE_STEP = 96
const MARGIN = 24

/** Lines may lead farther out than the shapes that they join. */
function roomOf(element: VsdxElement): Box {
  const way = element.kind === 'connector' && pathBounds(parsePathData(element.path))
  if (way) return { x: way.left, y: way.top, width: way.right - way.left, height: way.bottom - way.top }
  return selectionBounds([seenBounds(element), ...namesIn(element).map(outerBox)])!
}

interface TurnedBox extends Box {
  readonly rotation: number
}

const turned = (box: TurnedBox, degrees: number, about: { readonly x: number; readonly y: number }): TurnedBox => {
  const [wide, high] = [box.width / 2, box.height / 2]
  const middle = rotatePoint({ x: box.x + wide, y: box.y + high }, about, degrees)
  return { ...box, x: middle.x - wide, y: middle.y - high, rotation: box.rotation + degrees }
}

/** Words that stand outside their shape, as the names of people and devices do below them, also those of members. */
function namesIn(element: VsdxElement): readonly TurnedBox[] {
  if (element.kind !== 'shape') return []
  const { x, y, width, height, rotation = 0, textMargins = {}, children = [] } = element
  const isOutside = Object.values(textMargins).some((margin) => margin < 0)
  const { content, turn } = (isOutside && vsdxTextBounds(element)) || {}
  const words = content && { ...content, rotation: 0 }
  const own = words && (turn ? turned(words, turn.degrees, turn) : words)
  const middle = { x: x + width / 2, y: y + height / 2 }
  return [...(own ? [own] : []), ...children.flatMap(namesIn)].map((name) => turned(name, rotation, middle))
}

/** An element with the words that stand outside of it. */
export const boxWithNames = (element: VsdxElement): Box =>
  selectionBounds([boxOf(element), ...namesIn(element).map(outerBox)])!

/**
 * The page that has room for the elements: it may begin left of the old one or above it, and is never smaller. What hung
 * over an edge before, and now doesn't hang over it farther, needs none.
 */
export function grownPage(
  { width, height, elements: present }: Pick<VsdxPage, 'width' | 'height' | 'elements'>,
  elements: readonly VsdxElement[],
): Box {
  let [left, top, right, bottom] = [0, 0, 0, 0]
  const ids = new Set(elements.map(({ id }) => id))
  const boxes = new Map(present.flatMap((one) => (ids.has(one.id) ? [[one.id, roomOf(one)]] : [])))
  for (const element of elements) {
    const box = roomOf(element)
    const old = boxes.get(element.id)
    const [farX, farY] = [box.x + box.width, box.y + box.height]
    if (!old || box.x < old.x) left = Math.min(left, box.x - MARGIN)
    if (!old || box.y < old.y) top = Math.min(top, box.y - MARGIN)
    if (!old || farX > old.x + old.width) right = Math.max(right, farX + MARGIN)
    if (!old || farY > old.y + old.height) bottom = Math.max(bottom, farY + MARGIN)
  }
  // A shape at the very edge stays where it is.
  const before = (edge: number) => (edge < -MARGIN ? PAGE_STEP * Math.ceil(-edge / PAGE_STEP) : 0)
  const after = (edge: number, side: number) =>
    edge > side + MARGIN ? PAGE_STEP * Math.ceil((edge - side) / PAGE_STEP) : 0
  const [offsetX, offsetY] = [before(left), before(top)]
  return {
    x: -offsetX || 0,
    y: -offsetY || 0,
    width: width + offsetX + after(right, width),
    height: height + offsetY + after(bottom, height),
  }
}

/** What makes room for elements that were moved or added past the edge; none when they are on the page. */
export function growthActions(page: VsdxPage, elements: readonly VsdxElement[]): VsdxAction[] {
  const { x, y, width, height } = grownPage(page, elements)
  if (width === page.width && height === page.height) return []
  const elementIds = [...new Set([...page.elements, ...elements].map(({ id }) => id))]
  return [
    ...(x || y ? [{ type: 'elements.move', pageId: page.id, elementIds, dx: -x, dy: -y } as const] : []),
    { type: 'page.update', pageId: page.id, changes: { width, height } },
  ]
}

/** What people look at stays where it is on the screen, also when the page grew to the left or upwards. */
export function scrollAlong({ scroller, zoom }: DiagramEditor['stage'], growth: readonly VsdxAction[]): void {
  const { dx = 0, dy = 0 } = growth.find((action) => action.type === 'elements.move') ?? {}
  const { value: area } = scroller
  if (area && (dx || dy)) requestAnimationFrame(() => area.scrollBy(dx * zoom.value, dy * zoom.value))
}
