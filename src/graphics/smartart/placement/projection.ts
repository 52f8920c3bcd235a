import { type CustomGeometryCommand, presetGeometry } from '@/graphics/shapes'
import type { DiagramBevel, DiagramScene3d, DrawingmlSmartArtAppearance } from '../style/appearance'
import { mixDiagramColors } from '../style/color-element'
import type { Box, DrawingmlDiagramScene, Place } from './scene'

export interface DrawingmlSmartArtSceneLine {
  readonly points: readonly { readonly x: number; readonly y: number }[]
  readonly color: string
  readonly width: number
  readonly arrowEnd: boolean
  readonly arrowStart?: boolean
  readonly presentationId?: string
  /** How many of the shapes lie under it. */
  readonly above?: number
}

/** Colours are six hexadecimal digits; sizes are in pixels. */
export interface DrawingmlSmartArtSceneShape extends Box {
  readonly preset: string
  readonly outline?: readonly Place[]
  /** The handles of the preset. */
  readonly adjustments?: readonly { readonly name: string; readonly value: number }[]
  readonly rotation?: number
  readonly fill?: string
  readonly stroke?: string
  readonly strokeWidth?: number
  readonly opacity?: number
  /** The colour at the lower edge, when the fill isn't the same all over. */
  readonly shade?: string
  /** How strong the shape's shadow is, 0 to 1. */
  readonly shadow?: number
  /** How its upper edges are rounded off, and of what it is made. */
  readonly bevel?: DiagramBevel
  readonly material?: string
  /** The node that it belongs to. */
  readonly nodeId?: string
  /** The point that presents it, by which the shapes of stored drawings are named. */
  readonly presentationId?: string
  readonly text?: string
  readonly textColor?: string
  readonly fontSize?: number
  readonly fontFamily?: string
  readonly bold?: true
  readonly textAlign?: 'left' | 'right'
  readonly textAnchor?: 'top' | 'bottom'
  /** Where a picture can be shown. */
  readonly isPicture?: true
  /** The address of the picture that is shown there, when it has one. */
  readonly source?: string
  /** The point that has the picture, when it isn't the node itself. */
  readonly pictureId?: string
}

/** A diagram as plain shapes and lines, both in drawing order. Lines lie under all shapes that they aren't above. */
export interface DrawingmlSmartArtShapeScene {
  readonly shapes: readonly DrawingmlSmartArtSceneShape[]
  readonly lines: readonly DrawingmlSmartArtSceneLine[]
}

/** (x, y) goes to (a x + c y + e, b x + d y + f). */
export type SceneTransform = readonly [a: number, b: number, c: number, d: number, e: number, f: number]

interface Point {
  readonly x: number
  readonly y: number
}

const DEGREE = Math.PI / 180
const halfTurns = (angle: number) => ((((angle + 180) % 360) + 360) % 360) - 180

/** How far a camera is turned, in degrees. */
function cameraAngles({ camera, rotation }: DiagramScene3d) {
  const yaw = /left/i.test(camera) ? -25 : /right/i.test(camera) ? 25 : 0
  const pitch = /isometric/i.test(camera) ? -20 : /relaxed/i.test(camera) ? 35 : /heroic/i.test(camera) ? 18 : 0
  if (!rotation) return { yaw, pitch, roll: 0 }
  return {
    yaw: yaw + halfTurns(rotation.longitude),
    pitch: pitch + halfTurns(rotation.latitude),
    roll: -halfTurns(rotation.revolution),
  }
}

/** The flat picture of a plane that a camera sees from the side; nothing for one that stands in front of it. */
export function cameraTransform(
  { scene3d }: DrawingmlSmartArtAppearance,
  width: number,
  height: number,
): SceneTransform | undefined {
  if (!scene3d || (scene3d.camera === 'orthographicFront' && !scene3d.rotation)) return undefined
  const { yaw, pitch, roll } = cameraAngles(scene3d)
  const [cy, sy, cp, sp] = [
    Math.cos(yaw * DEGREE),
    Math.sin(yaw * DEGREE),
    Math.cos(pitch * DEGREE),
    Math.sin(pitch * DEGREE),
  ]
  const [cr, sr] = [Math.cos(roll * DEGREE), Math.sin(roll * DEGREE)]
  const [a, b, c, d] = [cy * cr - sy * sp * sr, cy * sr + sy * sp * cr, -cp * sr, cp * cr]
  const across = Math.abs(a) * width + Math.abs(c) * height
  const down = Math.abs(b) * width + Math.abs(d) * height
  // It never gets larger, and its middle stays.
  const scale = Math.min(1, width / Math.max(1, across), height / Math.max(1, down)) * Math.min(1, scene3d.zoom ?? 1)
  return [
    ...([a * scale, b * scale, c * scale, d * scale] as const),
    width / 2 - ((a * width + c * height) * scale) / 2,
    height / 2 - ((b * width + d * height) * scale) / 2,
  ]
}

const mapped = ([a, b, c, d, e, f]: SceneTransform, { x, y }: Point): Point => ({
  x: a * x + c * y + e,
  y: b * x + d * y + f,
})

function around(points: readonly Point[]): Box {
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  return { x, y, width: Math.max(...xs) - x, height: Math.max(...ys) - y }
}

const cornersOf = ({ x, y, width, height }: Box): Point[] => [
  { x, y },
  { x: x + width, y },
  { x: x + width, y: y + height },
  { x, y: y + height },
]

/** The places of a diagram as the camera of its style sees them; `sceneSource` keeps those on its own plane. */
export function projectDiagramScene(
  scene: DrawingmlDiagramScene,
  appearance: DrawingmlSmartArtAppearance,
  width: number,
  height: number,
): DrawingmlDiagramScene {
  const transform = cameraTransform(appearance, width, height)
  if (!transform) return scene
  const seen = <Item extends Box>(box: Item): Item => ({
    ...box,
    ...around(cornersOf(box).map((corner) => mapped(transform, corner))),
  })
  return {
    ...scene,
    nodes: scene.nodes.map((node) => ({ ...seen(node), shapes: node.shapes.map(seen) })),
    transitions: scene.transitions.map(seen),
    connections: scene.connections.map((one) => ({
      ...one,
      points: one.points.map((point) => mapped(transform, point)),
    })),
    sceneSource: scene,
    sceneTransform: transform,
  }
}

const ARC_STEPS = 10

/** Points along an outline, close enough that nobody sees corners. */
function pointsAlong(commands: readonly CustomGeometryCommand[]): Point[] {
  const points: Point[] = []
  let from: Point = { x: 0, y: 0 }
  for (const command of commands) {
    if (command.type === 'close') continue
    const to = { x: command.x, y: command.y }
    if (command.type === 'arc') points.push(...alongArc(from, command))
    else if (command.type === 'quad' || command.type === 'cubic') {
      const one = { x: command.x1, y: command.y1 }
      const two = command.type === 'cubic' ? { x: command.x2, y: command.y2 } : one
      for (let i = 1; i < ARC_STEPS; i++) {
        const t = i / ARC_STEPS
        const parts = [(1 - t) ** 3, 3 * t * (1 - t) ** 2, 3 * t ** 2 * (1 - t), t ** 3] as const
        const at = (axis: 'x' | 'y') =>
          parts[0] * from[axis] + parts[1] * one[axis] + parts[2] * two[axis] + parts[3] * to[axis]
        points.push({ x: at('x'), y: at('y') })
      }
    }
    points.push(to)
    from = to
  }
  return points
}

type Arc = Extract<CustomGeometryCommand, { type: 'arc' }>

/** Between two points of an ellipse with upright axes. */
function alongArc(from: Point, { rx, ry, largeArc, sweep, x, y }: Arc): Point[] {
  if (rx < 0.01 || ry < 0.01) return []
  const [x1, y1, x2, y2] = [from.x / rx, from.y / ry, x / rx, y / ry]
  const [dx, dy] = [x2 - x1, y2 - y1]
  const distance = Math.hypot(dx, dy)
  if (distance < 0.000_1) return []
  const aside = Math.sqrt(Math.max(0, 1 - (distance / 2) ** 2)) * (largeArc === sweep ? -1 : 1)
  const centre = { x: (x1 + x2) / 2 - (dy / distance) * aside, y: (y1 + y2) / 2 + (dx / distance) * aside }
  const start = Math.atan2(y1 - centre.y, x1 - centre.x)
  let turn = Math.atan2(y2 - centre.y, x2 - centre.x) - start
  if (sweep && turn < 0) turn += 2 * Math.PI
  if (!sweep && turn > 0) turn -= 2 * Math.PI
  return Array.from({ length: ARC_STEPS - 1 }, (_, i) => {
    const angle = start + (turn * (i + 1)) / ARC_STEPS
    return { x: (centre.x + Math.cos(angle)) * rx, y: (centre.y + Math.sin(angle)) * ry }
  })
}

/** The outline of a shape in the diagram's plane. */
function outlineOf({
  x,
  y,
  width,
  height,
  preset,
  outline,
  adjustments,
  rotation = 0,
}: DrawingmlSmartArtSceneShape): Point[] {
  const size = [Math.max(0.1, width), Math.max(0.1, height)] as const
  const geometry = outline ? undefined : presetGeometry(preset, ...size, adjustments)
  const own = outline
    ? outline.map(([px, py]) => ({ x: px * width, y: py * height }))
    : geometry
      ? pointsAlong(geometry.paths[0]?.commands ?? geometry.commands)
      : cornersOf({ x: 0, y: 0, width, height })
  const [cos, sin] = [Math.cos(rotation * DEGREE), Math.sin(rotation * DEGREE)]
  return own.map((point) => {
    const [dx, dy] = [point.x - width / 2, point.y - height / 2]
    return { x: x + width / 2 + dx * cos - dy * sin, y: y + height / 2 + dx * sin + dy * cos }
  })
}

function polygon(points: readonly Point[]) {
  const box = around(points)
  const share = (value: number, from: number, size: number) =>
    Math.round(((value - from) / Math.max(0.1, size)) * 1000) / 1000
  const outline = points.map(({ x, y }): Place => [share(x, box.x, box.width), share(y, box.y, box.height)])
  return { ...box, preset: 'rect', outline }
}

/** The shape that a set of points fills when a string is drawn around it. */
function hull(points: readonly Point[]): Point[] {
  const sorted = points.toSorted((a, b) => a.x - b.x || a.y - b.y)
  const half = (list: readonly Point[]) => {
    const found: Point[] = []
    for (const point of list) {
      while (found.length > 1) {
        const [a, b] = [found.at(-2)!, found.at(-1)!]
        if ((b.x - a.x) * (point.y - a.y) - (b.y - a.y) * (point.x - a.x) > 0) break
        found.pop()
      }
      found.push(point)
    }
    return found.slice(0, -1)
  }
  return [...half(sorted), ...half(sorted.toReversed())]
}

const FLAT = /^(?:line|arc)$/

/** A drawn diagram as the camera sees it, with the sides of deep shapes. */
export function projectDiagramShapes(
  { shapes, lines }: DrawingmlSmartArtShapeScene,
  transform: SceneTransform,
  { scene3d, shape3d }: DrawingmlSmartArtAppearance,
): DrawingmlSmartArtShapeScene {
  const [a, b, , d] = transform
  const [across, down] = [Math.hypot(a, b), Math.abs(d)]
  const tilt = Math.round((Math.atan2(b, a) / DEGREE) * 10) / 10
  const { yaw, pitch } = cameraAngles(scene3d!)
  const depth = Math.min(24, shape3d?.extrusionPx ?? 0)
  const away = { x: -Math.sin(yaw * DEGREE), y: Math.max(0.35, Math.abs(Math.sin(pitch * DEGREE))) }
  const project = (shape: DrawingmlSmartArtSceneShape): DrawingmlSmartArtSceneShape[] => {
    const { x, y, width, height, text, rotation = 0, fontSize = 14 } = shape
    if (text !== undefined && !shape.fill && !shape.stroke) {
      const middle = mapped(transform, { x: x + width / 2, y: y + height / 2 })
      const [w, h] = [width * across, height * down]
      const turned = (((rotation + tilt) % 360) + 360) % 360
      const place = { x: middle.x - w / 2, y: middle.y - h / 2, width: w, height: h }
      return [{ ...shape, ...place, fontSize: fontSize * Math.min(across, down), ...(turned && { rotation: turned }) }]
    }
    const { adjustments: _adjustments, rotation: _rotation, outline: _outline, ...look } = shape
    if (FLAT.test(shape.preset)) {
      const [start, end] = [mapped(transform, { x, y }), mapped(transform, { x: x + width, y: y + height })]
      return [{ ...look, ...around([start, end]) }]
    }
    const points = outlineOf(shape).map((point) => mapped(transform, point))
    if (shape.isPicture && !shape.fill) return [{ ...look, ...around(points) }]
    const face = { ...look, ...polygon(points) }
    if (depth < 1 || !shape.fill || shape.opacity !== undefined) return [face]
    const { nodeId: _node, isPicture: _picture, shade: _shade, ...side } = look
    const far = Math.min(depth, Math.min(width, height) * 0.25)
    const behind = hull([
      ...points,
      ...points.map((point) => ({ x: point.x + away.x * far, y: point.y + away.y * far })),
    ])
    return [{ ...side, ...polygon(behind), fill: mixDiagramColors(shape.fill, '000000', 0.65) }, face]
  }
  const seen = shapes.map(project)
  return {
    shapes: seen.flat(),
    lines: lines.map(({ above = 0, ...line }) => ({
      ...line,
      ...(above > 0 && { above: seen.slice(0, above).flat().length }),
      points: line.points.map((point) => mapped(transform, point)),
    })),
  }
}
