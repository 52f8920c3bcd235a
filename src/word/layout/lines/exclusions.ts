import {
  childrenOf,
  type DrawingNode,
  type InlineNode,
  isTcField,
  type ObjectPlacement,
  type ParagraphBlock,
  type ParagraphFormat,
  type PictureNode,
  revisionChildrenForView,
  type ShapeNode,
} from '@/word/model'
import { bodySize, type PageGeometry } from '../page'
import type { Exclusion } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { inlineObjectHeight, isBand, isPlacedByPage, isWrapped, outlineReach, turnedReach } from '../rules/objects'

type Placed = PictureNode | DrawingNode | ShapeNode

/** What pages usually keep free at their sides, for objects that stand in relation to the page. */
const MARGIN = 96

/** Less room beside an object isn't used by text. Pixels. */
export const LEAST_BESIDE = 96

/** Whether so little of a column is left that text goes below. Where columns are narrow themselves, it takes what there is. */
export const isFull = (taken: number, column: number): boolean =>
  column - taken < LEAST_BESIDE && column >= 1.5 * LEAST_BESIDE

const SHARES: Readonly<Record<string, number>> = { center: 0.5, right: 1, outside: 1, bottom: 1 }

/** Where an object with text around it stands: from the left edge of the column to its own. */
export function floatStart({ horizontalPosition: position, alignment }: Placed, width: number, column: number): number {
  const align = position?.align ?? (position?.offsetPx === undefined ? alignment : undefined)
  const offset = position?.offsetPx ?? 0
  switch (position?.relativeTo) {
    case 'rightMargin':
    case 'outsideMargin':
      return column + offset
    case 'leftMargin':
    case 'insideMargin':
      return offset - MARGIN
    case 'page':
      return align === undefined ? offset - MARGIN : (SHARES[align] ?? 0) * (column + 2 * MARGIN - width) - MARGIN
    default:
      return align === undefined ? offset : (SHARES[align] ?? 0) * (column - width)
  }
}

/** Pixels that a paragraph keeps free at its sides and above. An object's height counts from above that space. */
export interface ParagraphRoom {
  readonly left: number
  readonly right: number
  readonly above: number
}

/** How far its text stands from the left and right edge of the column, whichever way it runs. */
export function textSides({
  leftIndentPt,
  rightIndentPt,
  rightToLeft,
}: ParagraphFormat): Pick<ParagraphRoom, 'left' | 'right'> {
  const [start, end] = [pointsToPx(leftIndentPt), pointsToPx(rightIndentPt)]
  return rightToLeft ? { left: end, right: start } : { left: start, right: end }
}

/** How far below the top of its paragraph's text an object stands. */
export const floatTop = ({ verticalPosition }: Placed, above: number): number =>
  (verticalPosition?.offsetPx ?? 0) - above

/** The room that an object takes from its column. Text stands where it has more room between its indents. */
export function floatExclusion(
  node: Placed,
  column: number,
  room: ParagraphRoom = { left: 0, right: 0, above: 0 },
  hasBothSides = false,
): Exclusion | undefined {
  const { widthPx = 240, heightPx = 150, distanceFromTextPx: distance = {}, wrapText } = node
  if (isBand(node)) {
    const top = floatTop(node, room.above)
    const bottom = top + heightPx + (distance.bottom ?? 0)
    return { side: 'left', top: Math.max(0, top - (distance.top ?? 0)), bottom, width: column }
  }
  const start = floatStart(node, widthPx, column)
  const after = column - start - widthPx
  const reach = outlineReach(node)
  const isLeft = wrapText === 'right' || (wrapText !== 'left' && start - room.left <= after - room.right)
  // Beside the column it takes nothing from it.
  if (start >= column || start + widthPx <= 0) return undefined
  const top = floatTop(node, room.above)
  const { y: turned } = turnedReach(node)
  const bottom = top + heightPx + turned + (distance.bottom ?? 0)
  if (hasBothSides && (wrapText ?? 'bothSides') === 'bothSides') {
    const left = start - reach.left - (distance.left ?? 0)
    const end = start + widthPx + reach.right + (distance.right ?? 0)
    if (Math.min(left - room.left, column - room.right - end) >= LEAST_BESIDE)
      return { side: 'middle', left, width: end - left, top: Math.max(0, top - turned - (distance.top ?? 0)), bottom }
  }
  const taken = isLeft
    ? start + widthPx + reach.right + (distance.right ?? 0)
    : column - start + reach.left + (distance.left ?? 0)
  const fills = isFull(taken + (isLeft ? room.right : room.left), column)
  const exclusion: Exclusion = {
    side: isLeft || fills ? 'left' : 'right',
    top: Math.max(0, top - turned - (distance.top ?? 0)),
    bottom,
    width: fills ? column : taken,
  }
  return hasBothSides ? besideIndents([exclusion], column, room)[0] : exclusion
}

/**
 * Exclusions as a paragraph keeps them free. The page can't do so where one ends before the paragraph's own text begins:
 * for that of the paragraphs below, it counts as one in the middle.
 */
export const besideIndents = (
  exclusions: readonly Exclusion[],
  column: number,
  { left, right }: Pick<ParagraphRoom, 'left' | 'right'>,
): readonly Exclusion[] =>
  exclusions.map((one) => {
    if (one.side === 'left' && one.width < left) return { ...one, side: 'middle', left: 0 }
    if (one.side === 'right' && one.width < right) return { ...one, side: 'middle', left: column - one.width }
    return one
  })

const NONE: readonly Exclusion[] = []

/** The objects of a paragraph that its text, and that of the paragraphs below, flows around. */
export function ownExclusions(
  paragraph: ParagraphBlock,
  column: number,
  room: ParagraphRoom,
  view: string,
  hasBothSides: boolean,
): readonly Exclusion[] {
  const found = wrappedObjects(paragraph.children, view).flatMap((node) => {
    const exclusion = isPlacedByPage(node) ? undefined : floatExclusion(node, column, room, hasBothSides)
    return exclusion ? [exclusion] : []
  })
  return found.length > 0 ? found : NONE
}

/** Objects with text around them, in order. */
const wrappedObjects = (nodes: readonly InlineNode[], view: string): Placed[] =>
  seenObjects(nodes, view, (node) => isWrapped(node) || isBand(node))

function seenObjects(nodes: readonly InlineNode[], view: string, isMeant: (node: Placed) => boolean): Placed[] {
  return nodes.flatMap((node): Placed[] => {
    if (isTcField(node)) return []
    const children = node.type === 'revision' ? revisionChildrenForView(node, view) : childrenOf(node)
    if (children) return seenObjects(children, view, isMeant)
    const isObject = node.type === 'inlinePicture' || node.type === 'inlineDrawing' || node.type === 'inlineShape'
    return isObject && isMeant(node) && !('runHidden' in node && node.runHidden) ? [node] : []
  })
}

/** Where an object begins whose height the page gives, from the top of the page. */
function startOnPage({ heightPx = 150, verticalPosition }: Placed, geometry: PageGeometry): number {
  const { pageHeight, bodyTop } = geometry
  const { relativeTo = '', offsetPx = 0, align } = verticalPosition ?? {}
  const bottom = bodyTop + bodySize(geometry).height
  const [from, to] =
    relativeTo === 'page'
      ? [0, pageHeight]
      : relativeTo === 'topMargin'
        ? [0, bodyTop]
        : relativeTo === 'bottomMargin'
          ? [bottom, pageHeight]
          : [bodyTop, bottom]
  return from + (align === undefined ? offsetPx : (SHARES[align] ?? 0) * (to - from - heightPx))
}

/** The box of an object with the room around it. Pixels from the left edge of its column and the top of its text. */
export interface ObjectBox {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
  /** Text stands only above and below. */
  readonly isBand: boolean
  readonly nodeId: string
  /** The top of the object itself, from the top of the page. */
  readonly pageTop: number
  /** The page gives its height, and not its paragraph. */
  readonly isOnPage: boolean
  readonly allowsOverlap: boolean
}

/** Whether an object stands on room that is taken. */
export function isOn({ left, right, top, bottom }: ObjectBox, taken: Exclusion, column: number): boolean {
  const from = taken.side === 'right' ? column - taken.width : (taken.left ?? 0)
  return left < from + taken.width - 1 && right > from + 1 && top < taken.bottom - 1 && bottom > taken.top + 1
}

/**
 * Whether the page couldn't draw the objects of one paragraph where they belong if they floated in it: each keeps its
 * side free from the paragraph's top on, so that the next one would stand beside or below it.
 */
export function standInEachOthersWay(own: readonly Exclusion[], column: number): boolean {
  const [left = [], right = []] = (['left', 'right'] as const).map((side) => own.filter((one) => one.side === side))
  const widest = (ones: readonly Exclusion[]) => Math.max(0, ...ones.map(({ width }) => width))
  return left.length > 1 || right.length > 1 || widest(left) + widest(right) > column
}

/** The objects of a paragraph that text flows around. `top` is where its text begins, from the top of the page. */
export const objectBoxes = (
  paragraph: ParagraphBlock,
  column: number,
  room: ParagraphRoom,
  top: number,
  geometry: PageGeometry,
  view: string,
): readonly ObjectBox[] =>
  wrappedObjects(paragraph.children, view).map((node) => {
    const { widthPx = 240, heightPx = 150, distanceFromTextPx: distance = {} } = node
    const start = floatStart(node, widthPx, column)
    const from = isPlacedByPage(node) ? startOnPage(node, geometry) - top : floatTop(node, room.above)
    const reach = outlineReach(node)
    const { y } = turnedReach(node)
    return {
      left: start - reach.left - (distance.left ?? 0),
      right: start + widthPx + reach.right + (distance.right ?? 0),
      top: from - y - (distance.top ?? 0),
      bottom: from + heightPx + y + (distance.bottom ?? 0),
      isBand: isBand(node),
      nodeId: node.id,
      pageTop: top + from,
      isOnPage: isPlacedByPage(node),
      allowsOverlap: node.allowOverlap !== false,
    }
  })

const takesOwnLines = (node: ObjectPlacement): boolean => node.wrap === 'topBottom' && !isBand(node)

/** Whether an object with lines of its own begins a paragraph. The space above the paragraph lies behind it. */
export function beginsWithOwnLines([first]: readonly InlineNode[]): boolean {
  if (!first || isTcField(first)) return false
  const children = childrenOf(first)
  return children ? beginsWithOwnLines(children) : 'wrap' in first && takesOwnLines(first)
}

/**
 * Objects that take lines of their own in a paragraph and are wider than its column: text of the others begins below
 * them, too. Pixels as above.
 */
export const wideObjectBoxes = (
  paragraph: ParagraphBlock,
  column: number,
  pageTop: number,
  view: string,
): readonly ObjectBox[] =>
  seenObjects(paragraph.children, view, takesOwnLines).flatMap((node) => {
    const { widthPx = 240 } = node
    const left = floatStart(node, widthPx, column)
    if (left >= -1 && left + widthPx <= column + 1) return []
    const sides = { left, right: left + widthPx, top: 0, bottom: inlineObjectHeight(node) }
    return [{ ...sides, isBand: true, nodeId: node.id, pageTop, isOnPage: false, allowsOverlap: false }]
  })

/**
 * The room that objects of a paragraph take whose height the page gives. `top` is where the paragraph's text begins, from
 * the top of the page: text above it doesn't flow around them.
 */
export function pageExclusions(
  paragraph: ParagraphBlock,
  column: number,
  top: number,
  geometry: PageGeometry,
  view: string,
  /** Objects whose room is told already. */
  known?: ReadonlySet<string>,
): readonly Exclusion[] {
  const found = wrappedObjects(paragraph.children, view).flatMap((node): Exclusion[] => {
    if (!isPlacedByPage(node) || known?.has(node.id)) return []
    const start = startOnPage(node, geometry) - top
    const { heightPx = 150 } = node
    const { top: above = 0, bottom: below = 0 } = node.distanceFromTextPx ?? {}
    const exclusion = floatExclusion(node, column, undefined, true)
    const reach = turnedReach(node).y
    const end = start + heightPx + reach + below
    return exclusion && end > 0 ? [{ ...exclusion, top: Math.max(0, start - reach - above), bottom: end }] : []
  })
  return found.length > 0 ? found : NONE
}

/** What is left of a column between two heights: how much is taken at the left and at the right. */
export function takenAt(
  exclusions: readonly Exclusion[],
  top: number,
  bottom: number,
): { left: number; right: number } {
  const taken = { left: 0, right: 0 }
  for (const one of exclusions) {
    if (one.side !== 'middle' && isBetween(one, top, bottom)) taken[one.side] = Math.max(taken[one.side], one.width)
  }
  return taken
}

/**
 * Lines often begin just where an object ends, and the page rounds both: so little of an object is in no line's way. Less
 * than half of a third of a pixel, of which all heights in points are made.
 */
export const HAIR = 1 / 6

const isBetween = (one: Exclusion, top: number, bottom: number): boolean =>
  one.top + HAIR < bottom && one.bottom - HAIR > top

const OPPOSITE = { left: 'right', right: 'left', middle: 'middle' } as const

/** As text sees them that runs from the right to the left. */
export const mirroredExclusions = (exclusions: readonly Exclusion[], column: number): readonly Exclusion[] =>
  exclusions.map((one) => ({
    ...one,
    side: OPPOSITE[one.side],
    ...(one.left !== undefined && { left: column - one.left - one.width }),
  }))

export interface LineRoom {
  readonly left: number
  readonly width: number
}

/** The parts of a line between two edges that objects in the middle of the column leave; nothing where none stands. */
export function partsBeside(
  exclusions: readonly Exclusion[],
  top: number,
  bottom: number,
  from: number,
  to: number,
): readonly LineRoom[] | undefined {
  const middle = exclusions.filter((one) => one.side === 'middle' && isBetween(one, top, bottom))
  if (middle.length === 0) return undefined
  const parts: LineRoom[] = []
  let left = from
  for (const one of middle.toSorted((a, b) => a.left! - b.left!)) {
    parts.push({ left, width: Math.min(one.left!, to) - left })
    left = Math.max(left, one.left! + one.width)
  }
  return [...parts, { left, width: to - left }].filter(({ width }) => width >= LEAST_BESIDE)
}

/** Whether something in the middle of a column leaves no room between two heights for what is so wide. */
export const isMiddleTaken = (exclusions: readonly Exclusion[], top: number, bottom: number, width: number): boolean =>
  exclusions.some((one) => one.side === 'middle' && isBetween(one, top, bottom) && one.left! < width)

/** The first height below a given one at which an exclusion ends. */
export const nextFreeHeight = (exclusions: readonly Exclusion[], top: number): number =>
  Math.min(...exclusions.filter(({ bottom }) => bottom > top).map(({ bottom }) => bottom))

export const movedExclusions = (exclusions: readonly Exclusion[], by: number): readonly Exclusion[] =>
  exclusions.length === 0
    ? NONE
    : exclusions.flatMap((one) => (one.bottom + by > 0 ? [{ ...one, top: one.top + by, bottom: one.bottom + by }] : []))
