import { layoutMarginStack, type MarginCard, type MarginStackOptions, type PlacedMarginCard } from '@/ui/shell'

/** Lengths are in pixels of the screen, from the top left corner of what holds the pages. */
export interface MarginBox {
  readonly left: number
  readonly top: number
  readonly right: number
  readonly bottom: number
}

export const MARKER = 32
const GAP = 8
const PADDING = 10
const LINE_GAP = 6
const END = 12
/** What stays free beside the pages on each side. */
const GUTTER = 16
const LEAST_HEIGHT = 120

const overlap = (a: MarginBox, b: MarginBox): boolean =>
  a.left < b.right && b.left < a.right && a.top < b.bottom && b.top < a.bottom

const LEAST_WIDTH = 232

export function cardWidthFor(width: number): number {
  return width < 980 ? LEAST_WIDTH : 286
}

/**
 * Beside the page: beyond its balloons of changes where there is room, else among them and as wide, where cards give way
 * to them by their height. A card may reach into the page as far as `free`, where nothing is written.
 */
export function commentCardPlace(
  pageRight: number,
  areas: readonly MarginBox[],
  containerWidth: number,
  width: number,
  free = pageRight,
): { readonly left: number; readonly width: number } {
  const last = containerWidth - width - END
  const start = Math.max(GAP, Math.min(pageRight + GAP, last))
  const wide = areas.filter(({ left, right }) => right > left)
  if (wide.length === 0) return { left: start, width }
  const left = Math.min(...wide.map((area) => area.left))
  const right = Math.max(...wide.map((area) => area.right))
  if (start + width + GAP <= left || start >= right + GAP) return { left: start, width }
  // On the other side it would cover the text.
  if (right + GAP <= last) return { left: right + GAP, width }
  const among = Math.max(LEAST_WIDTH, right - left)
  if (left >= pageRight && left + among + END <= containerWidth) return { left, width: among }
  if (start >= free) return { left: start, width }
  return { left: left - GAP - width >= GAP ? left - GAP - width : start, width }
}

type Span = Pick<MarginBox, 'top' | 'bottom'>
const meets = (card: PlacedMarginCard, { top, bottom }: Span): boolean =>
  card.top < bottom && top < card.top + card.height

/**
 * Threads that nobody has opened have no card, only their marker, where it would lie on balloons for want of room. One
 * that is opened lies on them at the height of its text.
 */
export function stackAmong(
  balloons: readonly Span[],
  cards: readonly MarginCard[],
  options: MarginStackOptions,
): readonly PlacedMarginCard[] {
  const placed = layoutMarginStack(cards, options)
  const lying = placed.filter((card) => balloons.some((balloon) => meets(card, balloon)))
  const isOpened = ({ active, forceExpanded }: MarginCard) => active || forceExpanded
  const opened = new Map(cards.filter(isOpened).map((card) => [card.id, card]))
  const without = lying.findLast(({ id }) => !opened.has(id))
  if (without) {
    const others = cards.filter(({ id }) => id !== without.id)
    return stackAmong(balloons, others, options)
  }
  if (lying.length !== 1 || opened.size !== 1) return placed
  const [card] = lying
  const top = Math.max(
    PADDING,
    Math.min(opened.get(card!.id)!.desiredTop, options.viewportHeight - PADDING - card!.height),
  )
  const moved = { ...card!, top }
  return [...placed.filter((one) => one !== card && !meets(one, { top, bottom: top + moved.height })), moved]
}

/** Keeps a card off the lines that it speaks of. */
export function avoidCardObstacles(
  card: MarginBox,
  lines: readonly MarginBox[],
  containerHeight: number,
): { readonly top: number; readonly maxHeight?: number } {
  if (!lines.some((line) => overlap(card, line))) return { top: card.top }
  const height = card.bottom - card.top
  const beside = lines.filter(({ left, right }) => left < card.right && right > card.left)
  const below = Math.max(...beside.map(({ bottom }) => bottom)) + LINE_GAP
  const above = Math.min(...beside.map(({ top }) => top)) - LINE_GAP
  const roomBelow = containerHeight - PADDING - below
  const roomAbove = above - PADDING
  if (roomBelow >= height) return { top: below }
  if (roomAbove >= height) return { top: above - height, maxHeight: height }
  if (Math.max(roomBelow, roomAbove) < Math.min(height, LEAST_HEIGHT)) return { top: card.top }
  return roomBelow >= roomAbove ? { top: below, maxHeight: roomBelow } : { top: PADDING, maxHeight: roomAbove }
}

interface Point {
  readonly left: number
  readonly top: number
}

/** The button for a new comment gives way to the markers that are there. */
export function placeAddButton(
  at: Point,
  markers: readonly Point[],
  pageRight: number,
  containerHeight: number,
): Point {
  const near = markers.filter(
    (marker) => Math.abs(marker.left - at.left) < MARKER && Math.abs(marker.top - at.top) < MARKER,
  )
  if (near.length === 0) return at
  const step = MARKER + 4
  const right = Math.max(...near.map(({ left }) => left)) + step
  if (right + MARKER <= pageRight - 4) return { ...at, left: right }
  const below = Math.max(...near.map(({ top }) => top)) + step
  if (below + MARKER <= containerHeight - PADDING) return { ...at, top: below }
  return { ...at, top: Math.max(PADDING, Math.min(...near.map(({ top }) => top)) - step) }
}

/**
 * How far the pages move aside, so that cards stand beside them, or at least reach no further than `margin` into them;
 * nothing where there is no room for that. Beside pages that leave no room for cards, the narrower ones may have some.
 */
export function commentReserve(
  containerWidth: number,
  pageWidths: readonly number[],
  width: number,
  margin = 0,
): number {
  const needed = width + GAP + END
  const wanted = pageWidths.map((pageWidth) => {
    const free = containerWidth - pageWidth
    return free + margin - needed < GAP ? 0 : 2 * needed - free
  })
  return Math.max(0, Math.min(Math.max(...wanted), containerWidth - Math.max(...pageWidths) - 2 * GUTTER))
}
