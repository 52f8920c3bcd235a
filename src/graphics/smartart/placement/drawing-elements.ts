/*
 * Turns a diagram into the images, shapes and connectors that drawings are made of. The scene is
 * computed for the wanted size, and inDrawingOrder gets it together with one converter for shapes
 * and one for lines. A shape may become two elements, a picture and the text above it, while a
 * line becomes a connector or an open polygon. Positions and sizes are rounded to two decimals,
 * and colours come in as bare hex digits and leave with a # in front. The elements carry no id or
 * zIndex, as their type leaves both out.
 */
import type { DrawingElement, DrawingGradient } from '@/graphics/shapes'
import type { DrawingmlSmartArt } from '../edit/smart-art'
import type { DrawingmlDiagramNode } from '../model/diagram-data'
import type { DrawingmlSmartArtSceneLine, DrawingmlSmartArtSceneShape } from './projection'
import { drawingmlSmartArtShapes, inDrawingOrder } from './shapes'

/** A piece of a diagram as drawings have it. */
export type SmartArtElement = Omit<DrawingElement, 'id' | 'zIndex'> & {
  /** An outline of its own, in whole numbers. */
  readonly polygon?: SmartArtPolygon
  /**
   * Set only for shapes without an outline of their own, since adjustments belong to a preset.
   */
  readonly shapeAdjustments?: DrawingmlSmartArtSceneShape['adjustments']
  /** The point that presents it, by which the shapes of stored drawings are named. */
  readonly diagramShapeId?: string
  /** Where documents have the picture of a node. */
  readonly assetId?: string
  /**
   * Filled here only by what pictureOf returns, as is the part path below.
   */
  readonly relationshipId?: string
  readonly partPath?: string
}
type Element = SmartArtElement

/**
 * Points are counted on the polygon's own grid of width by height, not in the units of the
 * element's x and y.
 */
export interface SmartArtPolygon {
  readonly width: number
  readonly height: number
  readonly points: readonly (readonly [x: number, y: number])[]
  /** A line is open and has no fill. */
  readonly isOpen?: boolean
}

/**
 * Two decimals are kept, so 12.3456 becomes 12.35.
 */
const round = (value: number) => Math.round(value * 100) / 100
/** Outlines are written in whole numbers. */
const fine = (value: number) => Math.round(value * 100)
/**
 * A missing colour has to be spelled out as 'none', while FF0000 becomes #FF0000.
 */
const paint = (color: string | undefined) => (color ? `#${color}` : 'none')

/** What a diagram looks like at that size. `pictureOf` says where the picture of a node is. */
export function smartArtElements(
  { data, layout, appearance }: DrawingmlSmartArt,
  width: number,
  height: number,
  pictureOf: (node: DrawingmlDiagramNode) => Partial<SmartArtElement> | undefined,
): SmartArtElement[] {
  const scene = drawingmlSmartArtShapes(data, layout, appearance, width, height)
  // Without data.nodes the map is empty, and picture shapes are drawn as plain ones.
  const nodes = new Map(data.nodes?.map((node) => [node.id, node]))
  const drawShape = (shape: DrawingmlSmartArtSceneShape): Element[] => {
    // A shape can show the picture of another node: pictureId goes before the shape's own nodeId.
    const node = shape.isPicture ? nodes.get(shape.pictureId ?? shape.nodeId) : undefined
    const picture = node && pictureOf(node)
    if (!picture) return [shapeElement(shape)]
    const { x, y, width: w, height: h } = shape
    // The fields of the picture come last, so whatever pictureOf returns replaces the position,
    // size or shape type set here.
    const image: Element = {
      kind: 'image',
      x: round(x),
      y: round(y),
      width: round(w),
      height: round(h),
      ...(shape.preset !== 'rect' && { shapeType: shape.preset }),
      ...picture,
    }
    // The text stands on the picture.
    return shape.text ? [image, { ...shapeElement(shape), fill: 'none' }] : [image]
  }
  return inDrawingOrder(scene, drawShape, lineElement)
}

function shapeElement(shape: DrawingmlSmartArtSceneShape): Element {
  const {
    x,
    y,
    width,
    height,
    preset,
    outline,
    adjustments,
    rotation,
    fill,
    stroke,
    strokeWidth,
    opacity,
    text,
    shade,
    shadow,
  } = shape
  const { presentationId } = shape
  const box = {
    x: round(x),
    y: round(y),
    width: round(width),
    height: round(height),
    ...(presentationId !== undefined && { diagramShapeId: presentationId }),
  }
  // A line keeps its box and stroke but loses text, fill and rotation, as the connector made here
  // has none of them.
  if (preset === 'line') {
    return {
      kind: 'connector',
      connectorType: 'straight',
      ...box,
      stroke: paint(stroke),
      strokeWidth: strokeWidth ?? 1,
    }
  }
  // An outline is given in shares of the box, so [0.5, 1] becomes [500, 1000] on a grid of 1000.
  // It replaces the preset, which is why the type falls back to 'rect' and the adjustments are
  // dropped. Opacity is compared with undefined so that 0 survives. A stroke without a width gets
  // 1, and no stroke gets 0.
  return {
    kind: 'shape',
    ...box,
    shapeType: outline ? 'rect' : preset,
    ...(adjustments && !outline && { shapeAdjustments: adjustments }),
    ...(outline && {
      polygon: {
        width: 1000,
        height: 1000,
        points: outline.map(([px, py]) => [Math.round(px * 1000), Math.round(py * 1000)] as const),
      },
    }),
    ...(rotation && { rotation }),
    ...(shade ? { fillGradient: gradient(fill, shade) } : { fill: paint(fill) }),
    ...(shadow && { shadow: { angle: 90, distancePx: 2, blurPx: 5, color: '#000000', opacity: shadow } }),
    ...(shape.bevel && { bevel: true }),
    ...(opacity !== undefined && { fillOpacity: opacity }),
    stroke: paint(stroke),
    strokeWidth: stroke ? (strokeWidth ?? 1) : 0,
    ...(text && textOf(shape)),
  }
}

const gradient = (fill: string | undefined, shade: string): DrawingGradient => ({
  type: 'linear',
  angle: 90,
  stops: [
    { offset: 0, color: paint(fill) },
    { offset: 1, color: paint(shade) },
  ],
})

/**
 * Font sizes are turned from pixels into points by 0.75, so the default of 14 is written as 10.5.
 */
function textOf(shape: DrawingmlSmartArtSceneShape): Partial<Element> {
  const { text = '', textColor, fontSize = 14, fontFamily, bold, textAlign, textAnchor } = shape
  return {
    text,
    textFormat: {
      fontSizePt: round(fontSize * 0.75),
      ...(fontFamily && { fontFamily }),
      ...(bold && { bold }),
      color: paint(textColor),
    },
    textAlignment: textAlign ?? 'center',
    verticalAlignment: textAnchor ?? 'middle',
    textMargins: { top: 0, right: 0, bottom: 0, left: 0 },
  }
}

function lineElement({
  points,
  color,
  width,
  arrowEnd,
  arrowStart,
  presentationId,
}: DrawingmlSmartArtSceneLine): Element {
  const stroke = {
    ...(presentationId && { diagramShapeId: presentationId }),
    stroke: `#${color}`,
    strokeWidth: width,
    ...(arrowStart && { startArrow: 'triangle' }),
    ...(arrowEnd && { endArrow: 'triangle' }),
  }
  const [start, end] = [points[0]!, points.at(-1)!]
  if (points.length === 2) {
    // The size keeps its sign: a line from x 100 to x 40 has a width of -60, which preserves its
    // direction.
    const size = { width: round(end.x - start.x), height: round(end.y - start.y) }
    return {
      kind: 'connector',
      connectorType: 'straight',
      x: round(start.x),
      y: round(start.y),
      ...size,
      ...stroke,
    }
  }
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  // At least 1 each way, so that a line whose points share one x or y still has a box with an
  // area.
  const [w, h] = [Math.max(1, Math.max(...xs) - x), Math.max(1, Math.max(...ys) - y)]
  // Points are counted from the box's corner in hundredths, as the polygon's width and height are:
  // 12.5 to the right is 1250.
  const bends = points.map((point) => [fine(point.x - x), fine(point.y - y)] as const)
  return {
    kind: 'shape',
    x: round(x),
    y: round(y),
    width: round(w),
    height: round(h),
    shapeType: 'rect',
    polygon: { width: fine(w), height: fine(h), points: bends, isOpen: true },
    fill: 'none',
    ...stroke,
  }
}
