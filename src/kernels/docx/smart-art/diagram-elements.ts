import {
  drawingmlSmartArtShapes,
  type DrawingmlSmartArtSceneLine,
  type DrawingmlSmartArtSceneShape,
  smartArtInDrawingOrder,
} from '@/graphics/smartart'
import type { DrawingGradient } from '@/graphics/shapes'
import type { WordDrawingElement } from '@/word/model'
import type { DiagramObject } from './diagram'

type Element = Omit<WordDrawingElement, 'id' | 'zIndex'>

const round = (value: number) => Math.round(value * 100) / 100
/** Outlines are written in whole numbers. */
const fine = (value: number) => Math.round(value * 100)
const paint = (color: string | undefined) => (color ? `#${color}` : 'none')

/** What a diagram looks like at that size, as elements of its drawing. */
export function diagramElements(
  diagram: DiagramObject,
  width: number,
  height: number,
  idOf: (index: number) => string,
): WordDrawingElement[] {
  const { data, layout, appearance } = diagram
  const scene = drawingmlSmartArtShapes(data, layout, appearance, width, height)
  const nodes = new Map(data.nodes?.map((node) => [node.id, node]))
  const drawShape = (shape: DrawingmlSmartArtSceneShape): Element[] => {
    const node = shape.isPicture ? nodes.get(shape.pictureId ?? shape.nodeId) : undefined
    const picture = node && pictureOf(node, diagram)
    if (!picture) return [shapeElement(shape)]
    const { x, y, width: w, height: h } = shape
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
  return smartArtInDrawingOrder(scene, drawShape, lineElement).map((element, zIndex) => ({
    ...element,
    id: idOf(zIndex),
    zIndex,
  }))
}

function pictureOf(
  {
    pictureSource: source,
    pictureRelationshipId: relationshipId,
    presentationName,
  }: NonNullable<DiagramObject['data']['nodes']>[number],
  { partPath }: DiagramObject,
): Partial<Element> | undefined {
  const altText = presentationName ? { altText: presentationName } : {}
  if (source)
    return /^(?:data|blob|https?):/.test(source) ? { src: source, ...altText } : { assetId: source, ...altText }
  return relationshipId && partPath ? { src: '', relationshipId, partPath } : undefined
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
  const box = { x: round(x), y: round(y), width: round(width), height: round(height) }
  if (preset === 'line') {
    return {
      kind: 'connector',
      connectorType: 'straight',
      ...box,
      stroke: paint(stroke),
      strokeWidth: strokeWidth ?? 1,
    }
  }
  return {
    kind: 'shape',
    ...box,
    shapeType: outline ? 'rect' : preset,
    ...(adjustments && !outline && { shapeAdjustments: adjustments }),
    ...(outline && {
      customGeometry: {
        width: 1000,
        height: 1000,
        paths: [
          {
            commands: [
              ...outline.map(
                ([px, py], i) => [i === 0 ? 'move' : 'line', Math.round(px * 1000), Math.round(py * 1000)] as const,
              ),
              ['close'] as const,
            ],
          },
        ],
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

function lineElement({ points, color, width, arrowEnd, arrowStart }: DrawingmlSmartArtSceneLine): Element {
  const stroke = { stroke: `#${color}`, strokeWidth: width }
  const [start, end] = [points[0]!, points.at(-1)!]
  if (points.length === 2) {
    const size = { width: round(end.x - start.x), height: round(end.y - start.y) }
    const arrow = { ...(arrowStart && { startArrow: 'triangle' }), ...(arrowEnd && { endArrow: 'triangle' }) }
    return {
      kind: 'connector',
      connectorType: 'straight',
      x: round(start.x),
      y: round(start.y),
      ...size,
      ...stroke,
      ...arrow,
    }
  }
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  const [w, h] = [Math.max(1, Math.max(...xs) - x), Math.max(1, Math.max(...ys) - y)]
  const commands = points.map((point, i) => [i === 0 ? 'move' : 'line', fine(point.x - x), fine(point.y - y)] as const)
  return {
    kind: 'shape',
    x: round(x),
    y: round(y),
    width: round(w),
    height: round(h),
    shapeType: 'rect',
    customGeometry: { width: fine(w), height: fine(h), paths: [{ commands, fill: 'none' }] },
    fill: 'none',
    ...stroke,
  }
}
