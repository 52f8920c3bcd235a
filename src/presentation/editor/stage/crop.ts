import type { Box, Frame, HandleDirection } from '@/graphics/shapes'
import type { PptxImageElement, PptxRect } from '../../model'

type Picture = Pick<PptxImageElement, 'x' | 'y' | 'width' | 'height' | 'rotation' | 'crop'>

/** So much of a picture stays visible, as a share of its whole width and height. */
const LEAST = 0.02

const insetsOf = ({ crop }: Picture) => ({ left: 0, top: 0, right: 0, bottom: 0, ...crop })
const wholeSize = (picture: Picture) => {
  const { left, top, right, bottom } = insetsOf(picture)
  return {
    width: picture.width / Math.max(LEAST, 1 - left - right),
    height: picture.height / Math.max(LEAST, 1 - top - bottom),
  }
}

/** Where a picture would stand with everything that is cropped away, before it is turned. */
export function wholePicture(picture: Picture): Box {
  const { left, top } = insetsOf(picture)
  const whole = wholeSize(picture)
  return { x: picture.x - left * whole.width, y: picture.y - top * whole.height, ...whole }
}

/** The frame after one of its handles went this far on the slide. What it shows of the picture stays where it is. */
export function cropped(
  picture: Picture,
  direction: HandleDirection,
  dx: number,
  dy: number,
): Frame & { readonly crop: PptxRect } {
  const { x, y, width, height, rotation = 0 } = picture
  const [cos, sin] = [Math.cos((rotation * Math.PI) / 180), Math.sin((rotation * Math.PI) / 180)]
  const whole = wholeSize(picture)
  const before = insetsOf(picture)
  const along = (dx * cos + dy * sin) / whole.width
  const down = (dy * cos - dx * sin) / whole.height
  const inset = (wanted: number, opposite: number) => Math.min(Math.max(0, 1 - LEAST - opposite), Math.max(0, wanted))
  const crop = {
    left: direction.includes('w') ? inset(before.left + along, before.right) : before.left,
    top: direction.includes('n') ? inset(before.top + down, before.bottom) : before.top,
    right: direction.includes('e') ? inset(before.right - along, before.left) : before.right,
    bottom: direction.includes('s') ? inset(before.bottom - down, before.top) : before.bottom,
  }
  const [left, right] = [crop.left - before.left, crop.right - before.right].map((share) => share * whole.width)
  const [top, bottom] = [crop.top - before.top, crop.bottom - before.bottom].map((share) => share * whole.height)
  const next = { width: Math.max(1, width - left! - right!), height: Math.max(1, height - top! - bottom!) }
  // The middle moves along the picture's own sides.
  const [across, below] = [(left! - right!) / 2, (top! - bottom!) / 2]
  return {
    x: x + (width - next.width) / 2 + across * cos - below * sin,
    y: y + (height - next.height) / 2 + across * sin + below * cos,
    ...next,
    rotation,
    crop,
  }
}
