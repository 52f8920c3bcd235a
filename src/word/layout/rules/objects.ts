import {
  childrenOf,
  type DrawingNode,
  type InlineNode,
  isTcField,
  type ObjectPlacement,
  type ObjectPosition,
  type PictureNode,
} from '@/word/model'
import { layoutSettings } from '../settings'

/** What an object adds on each side, which may be negative, and the box that it takes. Pixels. */
export interface ObjectExtents {
  readonly left: number
  readonly right: number
  readonly top: number
  readonly bottom: number
  readonly width: number
  readonly height: number
}

type Placed = PictureNode | DrawingNode

export const isInline = ({ wrap }: ObjectPlacement): boolean => wrap === undefined || wrap === 'inline'
/** Text flows around it. */
export const isWrapped = ({ wrap }: ObjectPlacement): boolean =>
  wrap === 'square' || wrap === 'tight' || wrap === 'through'
/** Stands behind or before the text and takes no room in its lines. */
export const isSkipped = ({ wrap }: ObjectPlacement): boolean => wrap === 'behindText' || wrap === 'inFrontText'

/** Counted from the page or its margins, and not from the text. */
export const isPageRelative = (position: ObjectPosition | undefined): boolean =>
  /page|margin/i.test(position?.relativeTo ?? '')
/** Its height on the page doesn't follow from its paragraph. */
export const isPlacedByPage = ({ verticalPosition }: ObjectPlacement): boolean => isPageRelative(verticalPosition)

const positive = (value: number | undefined): number => Math.max(0, value ?? 0)

export function objectExtents(
  node: Placed,
  compatibilityMode: number | undefined,
  width = node.widthPx ?? 240,
  height = node.heightPx ?? 150,
): ObjectExtents {
  const inline = isInline(node)
  const angle = ((((node.type === 'inlinePicture' ? node.rotation : 0) ?? 0) % 180) + 180) % 180
  // A picture on its side takes the box of its sides changed over.
  const turned = inline && (compatibilityMode ?? 0) >= 14 && angle >= 45 && angle < 135 ? (height - width) / 2 : 0
  const effect = (inline && node.type === 'inlineDrawing' && node.effectExtentPx) || {}
  const { left = 0, right = 0, top = 0, bottom = 0 } = effect
  const sides = { left: left + turned, right: right + turned, top: top - turned, bottom: bottom - turned }
  return {
    ...sides,
    width: Math.max(0, width + sides.left + sides.right),
    height: Math.max(0, height + sides.top + sides.bottom),
  }
}

interface Reach {
  readonly x: number
  readonly y: number
}

/** How far a turned box reaches beyond an upright one with the same middle. */
function reachOfTurned(
  rotation: number,
  width: number,
  height: number,
  upright: { width: number; height: number },
): Reach {
  const angle = (rotation * Math.PI) / 180
  const [along, across] = [Math.abs(Math.cos(angle)), Math.abs(Math.sin(angle))]
  return {
    x: (width * along + height * across - upright.width) / 2,
    y: (width * across + height * along - upright.height) / 2,
  }
}

/**
 * How far a turned picture, or a drawing of one turned shape, reaches beyond its own box on each side; less than nothing
 * where it takes less room.
 */
export function turnedReach(node: InlineNode): Reach {
  if (node.type !== 'inlinePicture' && node.type !== 'inlineDrawing') return NO_REACH
  const { widthPx: width = 240, heightPx: height = 150 } = node
  const own = { width, height }
  if (node.type === 'inlinePicture') return node.rotation ? reachOfTurned(node.rotation, width, height, own) : NO_REACH
  const [shape, ...others] = node.elements
  if (!shape?.rotation || others.length > 0) return NO_REACH
  return reachOfTurned(shape.rotation, shape.width, shape.height, own)
}
const NO_REACH: Reach = { x: 0, y: 0 }

/** How far the outline that text follows reaches beyond an object's own box at its sides. */
export function outlineReach(node: InlineNode & ObjectPlacement): { readonly left: number; readonly right: number } {
  const { x } = turnedReach(node)
  const { wrap, wrapPolygon = [], widthPx = 240 } = node as PictureNode
  if (x || wrapPolygon.length === 0 || (wrap !== 'tight' && wrap !== 'through')) return { left: x, right: x }
  const places = wrapPolygon.map((point) => (point.x / 21_600) * widthPx)
  return { left: -Math.min(...places), right: Math.max(...places) - widthPx }
}

export interface HeightContext {
  readonly spaceBeforePx?: number
  /** What the line has reached already. */
  readonly heightPx?: number
}

/** How far below the top of its paragraph an object is anchored. */
export const anchoredOffset = ({ verticalPosition: position }: ObjectPlacement): number | undefined =>
  position?.relativeTo === 'paragraph' ? position.offsetPx : undefined

/** Text stands only above and below it, and its place isn't where it is anchored. */
export const isBand = (node: ObjectPlacement): boolean =>
  node.wrap === 'topBottom' && (isPlacedByPage(node) || anchoredOffset(node) !== undefined)

export function inlineObjectHeight(node: InlineNode, context: HeightContext = {}): number {
  if (isTcField(node)) return 0
  if (node.type === 'inlineShape') return positive(node.heightPx)
  if (node.type !== 'inlinePicture' && node.type !== 'inlineDrawing') {
    return (childrenOf(node) ?? []).reduce((most, child) => Math.max(most, inlineObjectHeight(child, context)), 0)
  }
  if (isSkipped(node)) return 0
  const { height } =
    node.type === 'inlinePicture'
      ? objectExtents(node, layoutSettings().compatibilityMode, node.widthPx ?? 0, node.heightPx ?? 0)
      : objectExtents(node, undefined)
  const offset = isInline(node) ? undefined : anchoredOffset(node)
  const { top, bottom } = node.distanceFromTextPx ?? {}
  const distances = offset !== undefined || node.type === 'inlineDrawing' ? positive(top) + positive(bottom) : 0
  if (offset === undefined) return height + distances
  return height + Math.max(context.heightPx ?? 0, offset - (context.spaceBeforePx ?? 0)) + distances
}
