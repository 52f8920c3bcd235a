import { type Matrix, multiply, roundLength } from '@/diagram/model'
import type { ShapeCells } from '../sheet/shape-cells'

/**
 * Where the inches inside a page or group lie on the page: y grows upwards there and downwards here. Groups that are
 * turned count as if they weren't; their members are turned with them when they are drawn.
 */
export interface Frame {
  /** Of the point (0, 0), in pixels. */
  readonly x: number
  readonly y: number
  /** Pixels in an inch; negative where the group is mirrored. */
  readonly scaleX: number
  readonly scaleY: number
}

/** `scale` is how many inches of paper stand for an inch of the drawing. */
export const pageFrame = (heightPx: number, scale: number): Frame => ({
  x: 0,
  y: heightPx,
  scaleX: scale * 96,
  scaleY: -scale * 96,
})

export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  /** Degrees clockwise, 0 to below 360. */
  readonly rotation: number
}

/** A shape's place, and how its own inches lie in its box. */
export interface Placement {
  readonly box: Box
  /** Inches. */
  readonly width: number
  readonly height: number
  readonly isMirroredX: boolean
  readonly isMirroredY: boolean
  /** The shape's inches to pixels from its box's corner. */
  readonly toBox: Matrix
  /** The shape's inches to pixels of the page, turned as the shape is. */
  readonly toPage: Matrix
  readonly inner: Frame
}

export const normalDegrees = (degrees: number): number => {
  const rounded = roundLength(((degrees % 360) + 360) % 360)
  return rounded === 360 ? 0 : rounded
}

export function placeShape(shape: ShapeCells, frame: Frame): Placement {
  const number = (name: string) => shape.number(name) ?? 0
  const [width, height] = [number('Width'), number('Height')]
  const locX = shape.numberAt('', '', 'LocPinX') ?? width / 2
  const locY = shape.numberAt('', '', 'LocPinY') ?? height / 2
  const [flipX, flipY] = [shape.isOn('FlipX'), shape.isOn('FlipY')]
  const angle = number('Angle')
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  const [dx, dy] = [(flipX ? -1 : 1) * (width / 2 - locX), (flipY ? -1 : 1) * (height / 2 - locY)]
  const centreX = frame.x + (number('PinX') + dx * cos - dy * sin) * frame.scaleX
  const centreY = frame.y + (number('PinY') + dx * sin + dy * cos) * frame.scaleY
  const scale = Math.abs(frame.scaleX)
  const isMirroredX = flipX !== frame.scaleX < 0
  const isMirroredY = flipY !== frame.scaleY > 0
  // In a frame that is mirrored once, turns go the other way.
  const turn = frame.scaleX > 0 === frame.scaleY < 0 ? -1 : 1
  const box: Box = {
    x: roundLength(centreX - (width * scale) / 2),
    y: roundLength(centreY - (height * scale) / 2),
    width: roundLength(width * scale),
    height: roundLength(height * scale),
    rotation: normalDegrees((turn * angle * 180) / Math.PI),
  }
  const inner: Frame = {
    x: box.x + (isMirroredX ? width * scale : 0),
    y: box.y + (isMirroredY ? 0 : height * scale),
    scaleX: isMirroredX ? -scale : scale,
    scaleY: isMirroredY ? scale : -scale,
  }
  const toBox: Matrix = [
    inner.scaleX,
    0,
    0,
    inner.scaleY,
    isMirroredX ? width * scale : 0,
    isMirroredY ? 0 : height * scale,
  ]
  const upright: Matrix = [inner.scaleX, 0, 0, inner.scaleY, inner.x - centreX, inner.y - centreY]
  const [c, s] = [Math.cos(turn * angle), Math.sin(turn * angle)]
  return {
    box,
    width,
    height,
    isMirroredX,
    isMirroredY,
    toBox,
    toPage: multiply([c, s, -s, c, centreX, centreY], upright),
    inner,
  }
}
