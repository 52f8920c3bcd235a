import type { PictureNode } from '@/word/model'
import type { HandleDirection } from './resize-by-handle'

export type Crop = Required<NonNullable<PictureNode['crop']>>

export interface CroppedFrame {
  readonly crop: Crop
  readonly width: number
  readonly height: number
}

export const fullCrop = (crop: PictureNode['crop']): Crop => ({ top: 0, right: 0, bottom: 0, left: 0, ...crop })

/** How much of a picture is left between two sides. */
const visible = (first: number, second: number): number => Math.max(0.02, 1 - first - second)
export const visibleShare = ({ top, right, bottom, left }: Crop) => ({
  across: visible(left, right),
  down: visible(top, bottom),
})

/** Cuts a part more off a side. Two hundredths of the picture stay, and nothing is added that it doesn't have. */
const cut = (own: number, opposite: number, by: number): number => Math.min(Math.max(0, own + by), 0.98 - opposite)

/** The frame after a handle moved by shares of the whole picture, inwards when positive. The picture keeps its scale. */
export function cropByHandle(
  frame: CroppedFrame,
  direction: HandleDirection,
  across: number,
  down: number,
): CroppedFrame {
  const { left, right, top, bottom } = frame.crop
  const crop: Crop = {
    left: direction.includes('w') ? cut(left, right, across) : left,
    right: direction.includes('e') ? cut(right, left, across) : right,
    top: direction.includes('n') ? cut(top, bottom, down) : top,
    bottom: direction.includes('s') ? cut(bottom, top, down) : bottom,
  }
  const [before, after] = [visibleShare(frame.crop), visibleShare(crop)]
  return {
    crop,
    width: (frame.width * after.across) / before.across,
    height: (frame.height * after.down) / before.down,
  }
}
