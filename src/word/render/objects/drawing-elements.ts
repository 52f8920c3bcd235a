/*
 * Turns the model's drawings and plain shapes into elements for the drawing canvas. A plain shape
 * becomes a single element with default size and colours. Elements of a drawing are converted one
 * by one: pictures get a source from the caller's function, lines become connectors, and the rest
 * become shapes. A shape's outline comes from its custom geometry or else from a named preset, and
 * is mirrored last.
 */
import {
  type DrawingElement,
  type DrawingGeometry,
  drawingmlCustomGeometrySvgPath,
  mirroredGeometry,
  presetGeometry,
  presetShapePath,
} from '@/graphics/shapes'
import {
  canvasOutline,
  type CustomGeometry,
  type DrawingNode,
  type ShapeNode,
  type WordDrawingElement,
} from '@/word/model'
import { textMarginsOf } from '../../layout'

type PictureSource = (element: WordDrawingElement) => string | undefined

type Box = Pick<DrawingElement, 'x' | 'y' | 'width' | 'height' | 'routePoints'>

/** Where an element stands in a drawing that was stretched. */
export const scaledBox = ({ x, y, width, height, routePoints }: Box, byX: number, byY: number): Box => ({
  x: x * byX,
  y: y * byY,
  width: width * byX,
  height: height * byY,
  ...(routePoints && { routePoints: routePoints.map((bend) => ({ x: bend.x * byX, y: bend.y * byY })) }),
})

/** The elements of a drawing as the drawing canvas takes them. */
export function canvasElements(node: DrawingNode | ShapeNode, pictureSource: PictureSource): DrawingElement[] {
  if (node.type === 'inlineShape') return [plainShape(node)]
  // Groups give no element of their own.
  return node.elements.filter(({ kind }) => kind !== 'group').map((element) => canvasElement(element, pictureSource))
}

function plainShape({
  id,
  shapeType = 'rect',
  widthPx = 160,
  heightPx,
  fill,
  stroke,
  text,
}: ShapeNode): DrawingElement {
  const isLine = shapeType === 'line'
  // A line without a height is treated as 2 pixels high, which puts its connector at y 1; other
  // shapes get 80.
  const height = heightPx ?? (isLine ? 2 : 80)
  const common = { id, x: 0, y: 0, width: widthPx, stroke: stroke ?? '#4472c4', strokeWidth: 1 }
  if (isLine) return { ...common, kind: 'connector', connectorType: 'straight', y: height / 2, height: 0 }
  return { ...common, kind: 'shape', height, shapeType, fill: fill ?? 'none', ...(text && { text }) }
}

function canvasElement(element: WordDrawingElement, pictureSource: PictureSource): DrawingElement {
  // These fields are kept out of the rest because they are translated below and must not reach the
  // canvas in the model's form.
  const { kind, textFit, strokeDash, customGeometry, textBlocks, ...rest } = element
  // A dash name counts as dotted only when it says "dot" and not "dash": "sysDot" gives dots,
  // "dashDot" gives dashes.
  const shared = {
    ...rest,
    ...(textFit === 'shrink' && { textFit: 'shrink' as const }),
    ...(strokeDash && {
      dashPattern: /dot/i.test(strokeDash) && !/dash/i.test(strokeDash) ? ('dot' as const) : ('dash' as const),
    }),
  }
  if (kind === 'image') return { ...shared, kind, src: pictureSource(element) }
  if (kind === 'connector' || kind === 'line') return { ...shared, kind: 'connector' }
  const geometry = customGeometry ? geometryOf(customGeometry, element) : wholeBoxGeometry(element)
  return {
    ...shared,
    kind: 'shape',
    // The canvas would draw a paper and a line of its own.
    fill: element.fill ?? (element.fillGradient ? undefined : 'none'),
    stroke: element.stroke ?? 'none',
    strokeWidth: element.strokeWidth ?? (element.stroke ? 1 : 0),
    // The canvas asks for a shape's text only when it has one.
    ...(textBlocks?.length
      ? { text: element.text || ' ', textMargins: textMarginsOf(element) }
      : { text: element.text }),
    ...(geometry && { geometry: mirroredGeometry(geometry, element) }),
  }
}

/** Named outlines leave a little room at the edges of their box; in documents they fill it. */
function wholeBoxGeometry(element: WordDrawingElement): DrawingGeometry | undefined {
  const { shapeType = 'rect', width, height, cornerRadius, fillGradient, bevel, fillOpacity, strokeOpacity } = element
  const { shapeAdjustments = [] } = element
  // Adjustments and flips need an outline made here, so they rule out the early return even with a
  // gradient or bevel.
  const isUsual = shapeAdjustments.length === 0 && !element.flipH && !element.flipV
  if ((fillGradient || bevel) && isUsual) return undefined
  const opacities = { fillOpacity, strokeOpacity }
  // A given corner radius skips the preset, since only presetShapePath takes the radius.
  const preset = cornerRadius === undefined ? presetGeometry(shapeType, width, height, shapeAdjustments) : undefined
  if (preset && shapeType !== 'rect') {
    const paths = preset.paths.map(({ commands, fill, stroke }) => ({
      d: drawingmlCustomGeometrySvgPath(commands),
      ...opacities,
      ...(fill === 'none' && { noFill: true }),
      ...(stroke === false && { noLine: true }),
    }))
    return { width: preset.width, height: preset.height, paths }
  }
  const d = presetShapePath(shapeType, width, height, cornerRadius)
  // The view starts at 1 and spans 98 units, so it ends at 99 on both axes. That cuts off the room
  // at the edges and lets the outline fill the element's box.
  return { minX: 1, minY: 1, width: 98, height: 98, paths: [{ d, ...opacities }] }
}

const geometryOf = (outline: CustomGeometry, { fillOpacity, strokeOpacity }: WordDrawingElement) => {
  // Whatever describes the box besides the paths is passed on unchanged; the element's opacities
  // are put on each path.
  const { paths, ...box } = canvasOutline(outline)
  return { ...box, paths: paths.map((path) => ({ ...path, fillOpacity, strokeOpacity })) }
}
