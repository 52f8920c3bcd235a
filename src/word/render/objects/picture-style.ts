import type { PictureNode } from '@/word/model'
import { isInline, objectExtents } from '../../layout'
import { type Declarations, px, PX_PER_PT } from '../declarations'
import { hangingOver, type ObjectColumn, objectPlacement } from './object-placement'

export interface ObjectSize {
  readonly width: number
  readonly height: number
}

/** An object while one of its handles is pulled, and how far its upper left corner has gone. */
export interface ResizedObject extends ObjectSize {
  readonly x: number
  readonly y: number
}

export const pictureSize = ({ widthPx = 240, heightPx = 150 }: PictureNode): ObjectSize => ({
  width: widthPx,
  height: heightPx,
})

/** Where the frame of a picture stands. */
export function pictureFrameStyle(
  node: PictureNode,
  column: ObjectColumn,
  { width, height }: ObjectSize = pictureSize(node),
): Declarations {
  const turn = node.rotation ? `rotate(${node.rotation}deg)` : undefined
  if (!isInline(node)) return { ...objectPlacement(node, width, height, column), transform: turn }
  const raise = (node.__baselineOffsetPt ?? 0) * PX_PER_PT
  if (!turn) return { ...hangingOver(width, column), 'vertical-align': raise ? px(raise) : undefined }
  // A picture on its side takes the room of its sides changed over, and stands on the line with the lower one.
  const { left, right, top, bottom } = objectExtents(node, 15, width, height)
  const margin = `${px(top)} ${px(right)} ${px(bottom)} ${px(left)}`
  return { transform: turn, margin, 'vertical-align': px(bottom + raise) }
}

export const mirrorOf = ({ flipH, flipV }: PictureNode): string | undefined =>
  flipH || flipV ? `scale(${flipH ? -1 : 1}, ${flipV ? -1 : 1})` : undefined

/** The whole picture behind a frame that shows a part of it. */
export function croppedImageStyle(crop: PictureNode['crop']): Declarations {
  if (!crop) return {}
  const { left = 0, right = 0, top = 0, bottom = 0 } = crop
  const across = Math.max(0.02, 1 - left - right)
  const down = Math.max(0.02, 1 - top - bottom)
  const share = (value: number) => `${Math.round(value * 1e5) / 1e3}%`
  return {
    width: share(1 / across),
    height: share(1 / down),
    left: share(-left / across),
    top: share(-top / down),
  }
}

/** An object as the pointer carries it along, or pulls at one of its handles. */
export function movedStyle(
  { rotation }: { readonly rotation?: number },
  moved: { readonly x: number; readonly y: number } | undefined,
  resized?: ResizedObject,
): Declarations {
  const { x, y } = moved ?? resized ?? { x: 0, y: 0 }
  if (!moved && !x && !y) return {}
  const turn = rotation ? ` rotate(${rotation}deg)` : ''
  return { transform: `translate(${px(x)}, ${px(y)})${turn}`, opacity: moved && 0.7 }
}
