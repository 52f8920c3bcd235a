/*
 * Turns a diagram's data into presentation elements placed relative to the diagram's frame. The
 * library lays the data out as a scene of shapes and lines, smartArtInDrawingOrder hands these one
 * by one to drawShape and lineElement, and shapeElement does the conversion to text or plain
 * shapes. The callbacks share a counter for ids and a set of nodes with light shapes, so their
 * results depend on the order of drawing. Letters on light panels are corrected at the end,
 * because finding the ground under a text needs the finished list.
 */
import {
  completeSmartArtAppearance,
  type DrawingmlColorOptions,
  drawingmlSmartArtShapes,
  type DrawingmlSmartArtSceneLine,
  type DrawingmlSmartArtSceneShape,
  smartArtInDrawingOrder,
} from '@/graphics/smartart'
import type { CustomGeometryCommand } from '@/graphics/shapes'
import { beginsRightToLeft } from '@/text/scripts'
import type {
  PptxDiagramElement,
  PptxElement,
  PptxImageElement,
  PptxRunStyle,
  PptxGradient,
  PptxTextElement,
} from '@/presentation/model'
import { cssGradient } from '../drawing/fill'
import { lightness } from '../edit/legible'
import { channelsOf } from '../theme/color'
import { groundUnder } from './kept-shapes'

const round = (value: number) => Math.round(value * 100) / 100
/** Sizes are found for narrow letters; those of other fonts would break their words. */
const WIDER_FONTS = 0.93
/**
 * Scene colours come without the leading #; a missing colour stays undefined, so callers can leave
 * the field out.
 */
const paint = (color: string | undefined) => (color ? `#${color}` : undefined)

type Diagram = Pick<
  PptxDiagramElement,
  'id' | 'width' | 'height' | 'diagram' | 'diagramLayout' | 'appearance' | 'diagramPath'
>

/** The fill that a theme has under a number, in a colour. */
export type ThemePaint = (style: number, color: string) => Pick<PptxTextElement, 'fill' | 'fillGradient'> | undefined

/** What a diagram looks like, as elements whose boxes are relative to its frame. */
export function diagramElements(diagram: Diagram, colors: DrawingmlColorOptions, paintOf?: ThemePaint): PptxElement[] {
  // With the default empty appearance and layout, a diagram that has nothing but data can still be
  // drawn.
  const { id, width, height, diagram: data, diagramLayout = {}, appearance = {}, diagramPath } = diagram
  if (!data) return []
  const complete = completeSmartArtAppearance(appearance, colors)
  const scene = drawingmlSmartArtShapes(data, diagramLayout, complete, width, height, {
    drawnShare: WIDER_FONTS,
  })
  const nodes = new Map(data.nodes?.map((node) => [node.id, node]))
  // Ids count up in the order of drawing, as in "d.1", "d.2". A picture with text uses two of
  // them.
  let number = 0
  const next = () => `${id}.${++number}`
  const { fillStyleIndex = 0 } = complete
  /** Themes have gradients of their own for the styles that shade their shapes. */
  const themed = (shape: PptxElement, { shade, fill, nodeId }: DrawingmlSmartArtSceneShape): PptxElement => {
    // Asks for the theme's paint just when the shape has both a shade and a fill and the style
    // index is above 1; otherwise the gradient made by shapeElement stays.
    const paint = shade && fill && fillStyleIndex > 1 ? paintOf?.(fillStyleIndex, `#${fill}`) : undefined
    if (!paint?.fillGradient) return shape
    // Remembered by node, not by shape: letters may be drawn as a separate shape of the same node,
    // which legible then meets later.
    if (nodeId && isLight(paint.fillGradient)) light.add(nodeId)
    // The paint is spread last so that it replaces the fill and gradient already set by
    // shapeElement.
    return { ...(shape as PptxTextElement), ...paint }
  }
  /** Nodes whose shapes turned out so light that white letters can't be read on them. */
  const light = new Set<string>()
  const legible = (shape: DrawingmlSmartArtSceneShape): DrawingmlSmartArtSceneShape =>
    shape.textColor === 'FFFFFF' && light.has(shape.nodeId ?? '') ? { ...shape, textColor: '000000' } : shape
  const drawShape = (shape: DrawingmlSmartArtSceneShape): PptxElement[] => {
    // A picture's own node id goes before that of the shape, which may show another node's text.
    const node = shape.isPicture ? nodes.get(shape.pictureId ?? shape.nodeId) : undefined
    // A source held in the node wins over a relationship id. The id means something just within
    // the diagram's file, so it needs diagramPath; with neither, the shape is drawn like any
    // other.
    const picture: Partial<PptxImageElement> | undefined = node?.pictureSource
      ? { src: node.pictureSource }
      : node?.pictureRelationshipId && diagramPath
        ? { relId: node.pictureRelationshipId, sourcePath: diagramPath }
        : undefined
    if (!picture) return [themed(shapeElement(legible(shape), next(), colors), shape)]
    // Without text, shapeElement returns a plain shape with no paragraphs, which can then become
    // an image. Opacity is dropped so that the picture doesn't take on that of the shape.
    const { text: _, opacity: __, ...frameless } = shape
    const frame = withoutFill(shapeElement(frameless as DrawingmlSmartArtSceneShape, next(), colors))
    const image = {
      ...frame,
      type: 'image',
      ...picture,
      ...(node?.pictureFillRect && { fillRect: node.pictureFillRect }),
    } as PptxImageElement
    // The text stands on the picture.
    return shape.text ? [image, withoutFill(shapeElement(shape, next(), colors))] : [image]
  }
  const shapes = smartArtInDrawingOrder(scene, drawShape, (line) => lineElement(line, next()))
  // Must run after all shapes are in drawing order, as a text's ground is looked for among the
  // elements up to its own index.
  return withDarkLettersOnPanels(shapes, colors)
}

/** On dark slides, letters without a shape of their own are light, but may stand on a light panel that lies under them. */
function withDarkLettersOnPanels(
  shapes: readonly PptxElement[],
  { schemeColors = {} }: DrawingmlColorOptions,
): PptxElement[] {
  const [letters, dark, page] = [schemeColors.tx1, schemeColors.dk1, schemeColors.bg1].map(paint)
  // Where text colour and dark colour are the same, the letters are dark already.
  if (!letters || !dark || !page || letters === dark) return [...shapes]
  const color = { color: dark }
  return shapes.map((shape, index) => {
    // Checking fill is enough for gradients too, since shapeElement sets both together.
    if (shape.type !== 'text' || shape.fill || shape.defaultRunStyle?.color !== letters) return shape
    // Over a picture there is no ground colour; a missing lightness counts as 0, so the letters
    // stay light there.
    if ((lightness(groundUnder(shapes, index, page) ?? 'none') ?? 0) < 0.7) return shape
    // Runs carry a copy of the default style, colour included, so changing the default alone would
    // not show.
    const paragraphs = shape.paragraphs.map((one) => ({ ...one, runs: one.runs.map((run) => ({ ...run, ...color })) }))
    return { ...shape, defaultRunStyle: { ...shape.defaultRunStyle, ...color }, paragraphs }
  })
}

function isLight({ stops }: PptxGradient): boolean {
  // Weighted brightness of each stop, from 0 to 1, averaged without regard to positions. Stops
  // #FFFFFF and #808080 give 1 and about 0.5, so about 0.75, which is over 0.65 and light.
  const shares = stops.map(({ color }) => {
    const [red, green, blue] = channelsOf(color).rgb
    return (0.3 * red + 0.6 * green + 0.1 * blue) / 255
  })
  return shares.reduce((sum, share) => sum + share, 0) / stops.length > 0.65
}

function withoutFill(element: PptxElement): PptxElement {
  // Takes the keys away instead of setting them to undefined: isPainted in kept-shapes asks
  // whether they are present.
  const { fill: _, fillGradient: __, ...rest } = element as PptxElement & { fill?: string; fillGradient?: unknown }
  return rest as PptxElement
}

function shapeElement(
  shape: DrawingmlSmartArtSceneShape,
  id: string,
  { minorFontFamily }: DrawingmlColorOptions,
): PptxElement {
  const { x, y, width, height, preset, outline, rotation, fill, stroke, strokeWidth = 1, shade, shadow, text } = shape
  const { presentationId: diagramShapeId, bevel, material } = shape
  const place = { x: round(x), y: round(y), width: round(width), height: round(height) }
  // withOldLooks finds a shape's earlier version by diagramShapeId first, so the name has to stay
  // the same between layouts.
  const box = { id, ...(diagramShapeId && { diagramShapeId }), ...place }
  const line = stroke && {
    border: paint(stroke)!,
    borderWidth: strokeWidth,
    line: { color: paint(stroke)!, width: strokeWidth },
  }
  // Lines leave here, before fill, rotation, shadow and text are looked at.
  if (preset === 'line') return { ...box, type: 'shape', shapeType: 'line', ...line }
  const gradient = shade && {
    type: 'linear' as const,
    angle: 180,
    stops: [
      { position: 0, color: paint(fill) ?? '#FFFFFF' },
      { position: 100, color: `#${shade}` },
    ],
  }
  // An outline takes the place of preset and adjustments, and a plain rectangle gets no shapeType.
  // Opacity is compared with undefined because 0 is a valid value.
  const look = {
    ...box,
    ...(rotation && { rotation }),
    ...(outline ? { customGeometry: polygon(outline) } : preset !== 'rect' && { shapeType: preset }),
    ...(shape.adjustments && !outline && { shapeAdjustments: shape.adjustments }),
    ...(gradient ? { fill: cssGradient(gradient), fillGradient: gradient } : fill && { fill: paint(fill)! }),
    ...(shape.opacity !== undefined && { opacity: shape.opacity }),
    ...(shadow && { shadow: { color: `rgba(0, 0, 0, ${shadow})`, blur: 5, offsetX: 0, offsetY: 2 } }),
    ...(bevel && {
      threeD: {
        ...(material && { material }),
        bevelTop: { width: bevel.widthPx, height: bevel.heightPx, type: bevel.preset },
      },
    }),
    ...line,
  }
  if (!text) return { ...look, type: 'shape' }
  // Pixels become points and shrink for wider fonts: 20 gives 20 × 0.75 × 0.93 = 13.95. A font
  // equal to the theme's minor one also gets a reference to it.
  const style: PptxRunStyle = {
    fontSize: round((shape.fontSize ?? 14) * 0.75 * WIDER_FONTS),
    ...(shape.fontFamily && { fontFamily: shape.fontFamily }),
    ...(shape.fontFamily === minorFontFamily && minorFontFamily && { themeRefs: { fontFamily: '+mn-lt' } }),
    ...(shape.bold && { bold: true }),
    ...(shape.textColor && { color: paint(shape.textColor)! }),
  }
  // Left is undefined so that no align is written; right-to-left lines then fall back to "r",
  // while centred ones stay centred.
  const align = { left: undefined, right: 'r' as const, center: 'ctr' as const }[shape.textAlign ?? 'center']
  return {
    ...look,
    type: 'text',
    padding: { left: 0, top: 0, right: 0, bottom: 0 },
    verticalAlign: ({ top: 't', bottom: 'b', middle: 'ctr' } as const)[shape.textAnchor ?? 'middle'],
    defaultRunStyle: style,
    paragraphs: text.split('\n').map((line, index) => ({
      ...(align && { align }),
      ...(beginsRightToLeft(line) && { rtl: true, align: align ?? 'r' }),
      ...(text.startsWith(BULLET) && !align && hanging(style, index > 0)),
      runs: [{ text: line, ...style }],
    })),
  }
}

/**
 * withoutBullet in kept-shapes cuts off these same two characters, so both must agree.
 */
const BULLET = '• '
/** Compared with the size of its letters, in usual fonts. */
const BULLET_WIDTH = 0.65
/** Further lines begin below the first letter, not below the bullet. */
function hanging({ fontSize = 18 }: PptxRunStyle, isFurther: boolean) {
  // Points go back to pixels first: 13.95 / 0.75 = 18.6, times 0.65 gives a margin of 12.09. The
  // first line's indent of -12.09 puts the bullet at the edge.
  const marginLeft = round((fontSize / 0.75) * BULLET_WIDTH)
  return { marginLeft, indent: isFurther ? 0 : -marginLeft }
}

function polygon(outline: NonNullable<DrawingmlSmartArtSceneShape['outline']>) {
  // Outline points are shares of the box, put on a grid of 1000: 0.25 becomes 250.
  const commands: CustomGeometryCommand[] = outline.map(([x, y], index) => ({
    type: index === 0 ? 'move' : 'line',
    x: Math.round(x * 1000),
    y: Math.round(y * 1000),
  }))
  return { width: 1000, height: 1000, commands: [...commands, { type: 'close' as const }] }
}

function lineElement(
  { points, color, width, arrowEnd, arrowStart, presentationId }: DrawingmlSmartArtSceneLine,
  id: string,
): PptxElement {
  // The box around all points. There must be at least one, or the minimum would be Infinity.
  const [xs, ys] = [points.map(({ x }) => x), points.map(({ y }) => y)]
  const [x, y] = [Math.min(...xs), Math.min(...ys)]
  const [w, h] = [Math.max(...xs) - x, Math.max(...ys) - y]
  const line = {
    color: `#${color}`,
    width,
    ...(arrowStart && { headEnd: { type: 'triangle' as const } }),
    ...(arrowEnd && { tailEnd: { type: 'triangle' as const } }),
  }
  const look = {
    id,
    ...(presentationId && { diagramShapeId: presentationId }),
    x: round(x),
    y: round(y),
    width: round(w),
    height: round(h),
    border: line.color,
    borderWidth: width,
    line,
  }
  const [start, end] = [points[0]!, points.at(-1)!]
  // A straight line is stored as a box with flips: from (10, 50) to (40, 20) the box starts at
  // (10, 20), and only flipV is set.
  if (points.length === 2) {
    return {
      ...look,
      type: 'shape',
      shapeType: 'line',
      ...(end.x < start.x && { flipH: true }),
      ...(end.y < start.y && { flipV: true }),
    }
  }
  // Bends are kept in hundredths of a pixel, measured from the box's corner.
  const fine = (value: number) => Math.round(value * 100)
  const commands: CustomGeometryCommand[] = points.map((point, index) => ({
    type: index === 0 ? 'move' : 'line',
    x: fine(point.x - x),
    y: fine(point.y - y),
  }))
  // A path whose points share one y has no height; at least 1 keeps its coordinate space from
  // being empty.
  const size = { width: Math.max(1, fine(w)), height: Math.max(1, fine(h)) }
  // Fill "none" keeps the area between the bends open.
  return { ...look, type: 'shape', customGeometry: { ...size, commands, paths: [{ fill: 'none', commands }] } }
}
