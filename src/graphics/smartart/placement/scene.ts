import type { DiagramLayoutKind } from '../definition/layout-kind'
import type { DrawingmlDiagramNode } from '../model/diagram-data'

export interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

export type Place = readonly [x: number, y: number]

/** A part of a box, as shares of its sides. */
export type Part = readonly [left: number, top: number, right: number, bottom: number]

/** One drawn part of a node: the shape behind its text, the place of the text, or something beside it. */
export interface DiagramSceneShape extends Box {
  /** A preset geometry such as "roundRect". */
  readonly preset: string
  readonly role: 'body' | 'text' | 'decoration'
  /** The group of colours that it takes. */
  readonly styleLabel?: string
  /** In degrees, clockwise. */
  readonly rotation?: number
  /** An outline of its own instead of the preset, as shares of the box. */
  readonly outline?: readonly Place[]
  /** The handles of the preset. */
  readonly adjustments?: readonly { readonly name: string; readonly value: number }[]
  /** Shapes with a higher number lie above others; without one, they stand in the order of their nodes. */
  readonly order?: number
  /** Its place among the shapes that take the palette's colours in turn; else that of its node. */
  readonly colorIndex?: number
  /** Colours that this one shape has been given. */
  readonly fill?: string
  readonly line?: string
  /** Shows the picture of its node. */
  readonly isPicture?: true
  /** The point whose picture fills this one shape. */
  readonly pictureId?: string
  /** The point of type "pres" that says how it differs from others of its kind. */
  readonly presentationId?: string
}

/** A node with its place, in pixels from the top left corner of the diagram. */
export interface DrawingmlDiagramSceneNode extends Box {
  readonly node: DrawingmlDiagramNode
  readonly shapes: readonly DiagramSceneShape[]
  readonly fontSize?: number
  /** Where the node's picture goes. */
  readonly pictureFrame?: Box
  readonly textAlign?: 'left' | 'right'
  readonly textAnchor?: 'top' | 'bottom'
  /** Its place among the nodes that take the palette's colours in turn. */
  readonly colorIndex?: number
  readonly isRound?: boolean
  /** It tells more about another node, in smaller letters. */
  readonly isDetail?: boolean
  /** One of a list of points. */
  readonly isBullet?: boolean
  /** Only shows the node's picture; its text stands elsewhere. */
  readonly isEmpty?: boolean
}

/** A line from one node to another. */
export interface DrawingmlDiagramSceneConnection {
  readonly points: readonly { readonly x: number; readonly y: number }[]
  readonly hasArrow: boolean
  readonly hasStart?: boolean
  /** The point of type "pres" that presents it. */
  readonly presentationId?: string
}

/** A diagram with the place of everything in it. */
export interface DrawingmlDiagramScene {
  readonly kind: DiagramLayoutKind | 'unknown'
  readonly nodes: readonly DrawingmlDiagramSceneNode[]
  readonly connections: readonly DrawingmlDiagramSceneConnection[]
  /** Arrows and signs between the nodes. */
  readonly transitions: readonly DiagramSceneShape[]
  /** The same before a camera saw it from the side, and how that turned it. */
  readonly sceneSource?: DrawingmlDiagramScene
  readonly sceneTransform?: readonly [number, number, number, number, number, number]
}

export const inset = ({ x, y, width, height }: Box, dx: number, dy = dx): Box => ({
  x: x + dx,
  y: y + dy,
  width: Math.max(1, width - 2 * dx),
  height: Math.max(1, height - 2 * dy),
})

/** The part of a box between two shares of each side. */
export const partOf = (
  { x, y, width, height }: Box,
  left: number,
  top: number,
  right: number,
  bottom: number,
): Box => ({
  x: x + width * left,
  y: y + height * top,
  width: Math.max(1, width * (right - left)),
  height: Math.max(1, height * (bottom - top)),
})

/** The largest box of a ratio of width to height that fits, in the middle. */
export function fitted(frame: Box, ratio: number): Box {
  const width = Math.min(frame.width, frame.height * ratio)
  const height = width / ratio
  return { x: frame.x + (frame.width - width) / 2, y: frame.y + (frame.height - height) / 2, width, height }
}

/** Equal parts of a box, one below the other or side by side. */
export function divided(box: Box, count: number, axis: 'x' | 'y', gap = 0): Box[] {
  const length = axis === 'x' ? box.width : box.height
  const size = (length - gap * (count - 1)) / Math.max(1, count)
  return Array.from({ length: count }, (_, i) =>
    axis === 'x'
      ? { ...box, x: box.x + i * (size + gap), width: Math.max(1, size) }
      : { ...box, y: box.y + i * (size + gap), height: Math.max(1, size) },
  )
}

/** Parts of a box from top to bottom, as high as their weights say. */
export function stacked(box: Box, weights: readonly number[], gap = 0): Box[] {
  const total = weights.reduce((sum, weight) => sum + weight, 0)
  const room = box.height - gap * (weights.length - 1)
  let y = box.y
  return weights.map((weight) => {
    const part = { ...box, y, height: Math.max(1, (room * weight) / total) }
    y += part.height + gap
    return part
  })
}
