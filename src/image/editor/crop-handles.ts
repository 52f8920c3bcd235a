import { smallestCropWindow, type ImageCrop, type ImageEditState } from '../model'

/** The whole selection, or the corner between two edges: n, s, w, e. */
export type CropHandle = 'move' | 'nw' | 'ne' | 'sw' | 'se'

/** How a picture is shown that parts are chosen from. */
export type PictureTurn = Pick<ImageEditState, 'rotation' | 'flipHorizontal' | 'flipVertical'>

/** A way on the screen as the way in the picture that lies turned and mirrored there. */
export function wayInPicture({ rotation, flipHorizontal, flipVertical }: PictureTurn, x: number, y: number) {
  const angle = (rotation * Math.PI) / 180
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const [across, down] = [flipHorizontal ? -x : x, flipVertical ? -y : y]
  return { x: across * cos + down * sin, y: down * cos - across * sin }
}

/** The corner of the picture that is shown at a corner of the screen, or next to it. */
export function cornerInPicture(turn: PictureTurn, corner: Exclude<CropHandle, 'move'>): Exclude<CropHandle, 'move'> {
  const quarters = { ...turn, rotation: Math.round(turn.rotation / 90) * 90 }
  const { x, y } = wayInPicture(quarters, corner.endsWith('w') ? -1 : 1, corner.startsWith('n') ? -1 : 1)
  return `${y < 0 ? 'n' : 's'}${x < 0 ? 'w' : 'e'}`
}

/** Whether what is wide in the picture is high on the screen. */
export const isOnItsSide = ({ rotation }: PictureTurn) => Math.abs(Math.sin((rotation * Math.PI) / 180)) > Math.SQRT1_2

const clamp = (value: number, most: number) => Math.min(Math.max(0, most), Math.max(0, value))

/** A crop after one of its handles has moved by fractions of the picture. */
export function moveCropHandle(crop: ImageCrop, handle: CropHandle, dx: number, dy: number): ImageCrop {
  const { left, top, right, bottom } = crop
  if (handle === 'move') {
    const [width, height] = [1 - left - right, 1 - top - bottom]
    const [movedLeft, movedTop] = [clamp(left + dx, 1 - width), clamp(top + dy, 1 - height)]
    return { left: movedLeft, top: movedTop, right: 1 - width - movedLeft, bottom: 1 - height - movedTop }
  }
  const window = smallestCropWindow
  return {
    left: handle.includes('w') ? clamp(left + dx, 1 - right - window) : left,
    right: handle.includes('e') ? clamp(right - dx, 1 - left - window) : right,
    top: handle.includes('n') ? clamp(top + dy, 1 - bottom - window) : top,
    bottom: handle.includes('s') ? clamp(bottom - dy, 1 - top - window) : bottom,
  }
}
