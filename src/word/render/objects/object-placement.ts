import type { DrawingNode, ObjectPlacement, ObjectPosition, PictureNode, ShapeNode } from '@/word/model'
import {
  floatExclusion,
  floatStart,
  floatTop,
  HAIR,
  isBand,
  isInline,
  isPageRelative,
  isPlacedByPage,
  isSkipped,
  type ObjectKeys,
  outlineReach,
  turnedReach,
} from '../../layout'
import { type Declarations, px } from '../declarations'
import { wordProperties } from '../marks'

export type PlacedObject = (PictureNode | ShapeNode | DrawingNode) & ObjectKeys

/** The column that an object's paragraph stands in, and how far the text stands from its left and right edge. Pixels. */
export interface ObjectColumn {
  readonly widthPx: number
  readonly leftPx: number
  readonly rightPx: number
  /** Between the paragraph's top, from which its objects' heights count, and its text. */
  readonly spaceAbovePx: number
  /** How far the text stands below that because of what is anchored above. */
  readonly pushedPx?: number
  /** Its text stands at both sides of objects. */
  readonly hasBothSides?: boolean
  /** Of the first line, where a list's marker begins it. */
  readonly markedLinePx?: number
  readonly rightToLeft?: boolean
}

/**
 * Browsers put what is wider than the text below everything that the text flows around. An object in a line takes no more
 * than the text's width, and hangs over its end; not where objects shrink to the text.
 */
export function hangingOver(width: number, { widthPx, leftPx, rightPx, rightToLeft }: ObjectColumn): Declarations {
  const over = width - (widthPx - leftPx - rightPx)
  const margin = `var(--qrn-kit-docx-object-overhang, ${px(-over)})`
  return over > 0 ? { [rightToLeft ? 'margin-left' : 'margin-right']: margin } : {}
}

const LEFT = `var(${wordProperties.contentLeft}, 96px)`
const RIGHT = `var(${wordProperties.contentRight}, 96px)`
const TOP = 'var(--qrn-kit-docx-word-content-top, 96px)'
const BOTTOM = `var(${wordProperties.contentBottom}, 96px)`
const ANCHOR_X = `var(${wordProperties.pageAnchorX}, 0px)`
const ANCHOR_Y = `var(${wordProperties.pageAnchorY}, 0px)`

/** Headers and footers have boxes of their own; objects in them are placed on the page all the same. */
const PAGE_WIDTH = 'var(--qrn-kit-docx-word-page-width, 100%)'
const PAGE_HEIGHT = `var(${wordProperties.pageHeight}, 100%)`

/** What lies above all objects of a page, such as the controls of tables, has larger numbers. */
const MOST_STACKED = 2_000_000_000

const SHARES: Readonly<Record<string, number>> = { center: 0.5, right: 1, outside: 1, bottom: 1 }

/** Whether an object is placed by the page, and not by its paragraph alone. */
export const isPageAnchored = ({ horizontalPosition, verticalPosition }: ObjectPlacement): boolean =>
  isPageRelative(horizontalPosition) || isPageRelative(verticalPosition)

/** Text stands only above and below. */
const isBetweenLines = ({ wrap }: ObjectPlacement): boolean => wrap === 'topBottom'

/** Objects that were put there since the file was read lie above all others on their side of the text. */
function stackingOf({ wrap, __docxStackHeight: height = MOST_STACKED }: PlacedObject): number {
  const above = Math.min(height, MOST_STACKED) + 1
  return wrap === 'behindText' ? above - MOST_STACKED - 2 : above
}

/**
 * The handles of a selected object lie above everything, its content where it belongs: only that is stacked. What is turned
 * or moved, or has a ground of its own, can't be taken apart.
 */
export function withHandlesAbove(style: Declarations): Declarations {
  const { 'z-index': height, transform, 'background-color': ground } = style
  // Turned objects take their handles along, in a line above those beside them.
  if (transform && height === undefined) return { ...style, 'z-index': 1 }
  if (!(Number(height) > 0) || transform || ground) return style
  return { ...style, 'z-index': 'auto', [wordProperties.stackHeight]: height }
}

/**
 * Lines above a lowered object keep their width. Where a marker begins the line that it is lowered in, the browser would
 * lead that line through the object: without an outline it takes the whole line.
 */
const outlineBelow = (free: number, { markedLinePx = 0 }: ObjectColumn): string | undefined =>
  free > 0 && free >= markedLinePx ? `inset(${px(free + HAIR)} 0 0 0)` : undefined

/**
 * Where an object stands that isn't one of a line's letters. Objects without room of their own are placed on the page;
 * others float in their paragraph, with the text beside them.
 */
export function objectPlacement(node: PlacedObject, width: number, height: number, column: ObjectColumn): Declarations {
  if (isInline(node)) return {}
  const start = floatStart(node, width, column.widthPx)
  const isBesideColumn = !isBetweenLines(node) && (start >= column.widthPx || start + width <= 0)
  if (isSkipped(node) || node.wrap === 'none' || isBesideColumn || isPlacedByPage(node)) {
    return {
      position: 'absolute',
      // Without a place of its own a block starts at the paragraph's edge, however its text is aligned.
      display: 'block',
      'z-index': stackingOf(node),
      ...horizontal(node.horizontalPosition, width, column),
      ...vertical(node.verticalPosition, height, column),
    }
  }
  // Those with the text beside them are stacked with the others.
  const clear = node.__layoutClears ? 'both' : undefined
  const stacked = { position: 'relative', 'z-index': stackingOf(node), clear }
  const { top = 0, right = 0, bottom = 0, left = 0 } = node.distanceFromTextPx ?? {}
  const below = floatTop(node, column.spaceAbovePx)
  if (isBand(node)) {
    const free = Math.max(0, below - top)
    return {
      ...stacked,
      float: 'left',
      'margin-left': px(start - column.leftPx),
      'margin-right': px(column.widthPx - start - width),
      'margin-top': px(below),
      'margin-bottom': px(bottom - HAIR),
      'shape-outside': outlineBelow(free, column),
    }
  }
  if (isBetweenLines(node)) {
    return {
      ...stacked,
      display: 'block',
      // Else its frame would be as wide as the text.
      width: px(width),
      ...fromEdge(start, width, column),
      'margin-top': px(top + below),
      'margin-bottom': px(bottom),
    }
  }
  const room = { left: column.leftPx, right: column.rightPx, above: column.spaceAbovePx }
  const exclusion = floatExclusion(node, column.widthPx, room, column.hasBothSides)
  if (exclusion?.side === 'middle') {
    const place = { ...fromEdge(start, width, column), 'margin-top': px(below) }
    return { position: 'absolute', display: 'block', 'z-index': stackingOf(node), ...place }
  }
  // The text stands where it has more room between its indents.
  const after = column.widthPx - start - width
  const hasMoreAfter = start - column.leftPx <= after - column.rightPx
  const isLeft = node.wrapText === 'right' || (node.wrapText !== 'left' && hasMoreAfter)
  // Text that would have too little room stands below it.
  const isFull = exclusion?.width === column.widthPx
  const reach = outlineReach(node)
  const free = Math.max(0, below - top - turnedReach(node).y)
  return {
    ...stacked,
    float: isLeft || isFull ? 'left' : 'right',
    'shape-outside': outlineBelow(free, column),
    'margin-top': px(below),
    'margin-bottom': px(bottom + turnedReach(node).y - HAIR),
    'margin-left': px(isLeft || isFull ? start - column.leftPx : left + reach.left),
    'margin-right': px(isLeft && !isFull ? right + reach.right : after - column.rightPx),
  }
}

/** Where text runs from the right to the left, the browser counts from the right edge of the paragraph. */
const fromEdge = (
  start: number,
  width: number,
  { widthPx, leftPx, rightPx, rightToLeft }: ObjectColumn,
): Declarations =>
  rightToLeft ? { 'margin-right': px(widthPx - rightPx - start - width) } : { 'margin-left': px(start - leftPx) }

function horizontal(position: ObjectPosition | undefined, width: number, column: ObjectColumn): Declarations {
  const { relativeTo = 'column', offsetPx = 0, align } = position ?? {}
  const share = align === undefined ? undefined : (SHARES[align] ?? 0)
  const at = (start: string, end: string): Declarations => {
    if (share === undefined) return { left: `calc(${start} + ${px(offsetPx)} - ${ANCHOR_X})` }
    return { left: `calc(${start} + (${PAGE_WIDTH} - ${start} - ${end} - ${px(width)}) * ${share} - ${ANCHOR_X})` }
  }
  switch (relativeTo) {
    case 'page':
      return at('0px', '0px')
    case 'margin':
      return at(LEFT, RIGHT)
    case 'leftMargin':
    case 'insideMargin':
      return at('0px', `(${PAGE_WIDTH} - ${LEFT})`)
    case 'rightMargin':
    case 'outsideMargin':
      return at(`(${PAGE_WIDTH} - ${RIGHT})`, '0px')
    default: {
      const start = share === undefined ? offsetPx : share * (column.widthPx - width)
      return fromEdge(start, width, column)
    }
  }
}

function vertical(position: ObjectPosition | undefined, height: number, column: ObjectColumn): Declarations {
  const { relativeTo = 'paragraph', offsetPx = 0, align } = position ?? {}
  const share = align === undefined ? undefined : (SHARES[align] ?? 0)
  const at = (start: string, end: string): Declarations => {
    if (share === undefined) return { top: `calc(${start} + ${px(offsetPx)} - ${ANCHOR_Y})` }
    return { top: `calc(${start} + (${PAGE_HEIGHT} - ${start} - ${end} - ${px(height)}) * ${share} - ${ANCHOR_Y})` }
  }
  switch (relativeTo) {
    case 'page':
      return at('0px', '0px')
    case 'margin':
      return at(TOP, BOTTOM)
    case 'topMargin':
      return at('0px', `(${PAGE_HEIGHT} - ${TOP})`)
    case 'bottomMargin':
      return at(`(${PAGE_HEIGHT} - ${BOTTOM})`, '0px')
    default:
      return { 'margin-top': px(offsetPx - column.spaceAbovePx - (column.pushedPx ?? 0)) }
  }
}
