/*
 * Gives the placed parts of a diagram their colours, texts, pictures and shadows, and puts them in
 * drawing order. The layout comes first, then a painter that has to know how many colours each
 * label needs, then the shapes, which are gathered in one list and sorted. Lines get a number that
 * says how many shapes lie under them. When a camera turned the diagram, all of this is done on
 * the flat plane, and the projection comes last. `inDrawingOrder` later reads that number to put
 * lines between shapes.
 */
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type { DrawingmlDiagramData } from '../model/diagram-data'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import { mixDiagramColors } from '../style/color-element'
import { diagramPainter } from '../style/paint'
import { type DiagramLayoutOptions, layoutDrawingmlDiagram } from './layout-diagram'
import {
  type DrawingmlSmartArtSceneLine,
  type DrawingmlSmartArtSceneShape,
  type DrawingmlSmartArtShapeScene,
  projectDiagramShapes,
} from './projection'
import type { DiagramSceneShape, DrawingmlDiagramScene } from './scene'

/**
 * Case counts, and the colon must follow at once. A picture with any other address keeps its place
 * but gets no `source`.
 */
const ADDRESS = /^(?:data|blob|https?):/
/** In pixels. Lines and bars beside a text can't show one. */
const THINNEST_PICTURE = 6
/**
 * A strength of 0 leaves the `shadow` property out altogether.
 */
const SHADOWS = { none: 0, subtle: 0.25, moderate: 0.35, intense: 0.5 } as const

/** Turns a diagram into what it looks like. */
export function drawingmlSmartArtShapes(
  data: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition | undefined,
  appearance: DrawingmlSmartArtAppearance,
  width: number,
  height: number,
  options?: DiagramLayoutOptions,
): DrawingmlSmartArtShapeScene {
  const seen = layoutDrawingmlDiagram(data, layout, width, height, appearance, options)
  // With a camera, `sceneSource` holds the flat places. Drawing from the turned ones would apply
  // the transform twice, as `projectDiagramShapes` applies it at the end.
  const { sceneTransform, sceneSource: scene = seen } = seen
  const painter = diagramPainter(appearance, labelCounts(scene))
  const lineWidth = appearance.lineWidth ?? 1
  const color = painter.connection()
  const { fillMode, effect = 'none', variant, bevel, shape3d } = appearance
  const strength = SHADOWS[effect]
  // Colours that people have chosen for single shapes are plain.
  const effects = (fill: string, isChosen: boolean) => ({
    ...(fillMode === 'gradient' &&
      variant !== 'outline' &&
      !isChosen && { shade: mixDiagramColors(fill, '000000', 0.78) }),
    ...(strength > 0 && { shadow: strength }),
    ...(bevel && variant !== 'outline' && { bevel, ...(shape3d?.material && { material: shape3d.material }) }),
  })
  // Lines default to 1.5 pixels where outlines default to 1, and they never get thinner than 1.
  const links = scene.connections.map(({ points, hasArrow, hasStart, presentationId }) => ({
    points,
    color,
    width: Math.max(1, appearance.lineWidth ?? 1.5),
    arrowEnd: hasArrow,
    ...(hasStart && { arrowStart: true }),
    ...(presentationId && { presentationId }),
  }))
  // A missing order counts as 0, so a negative one goes below the ordinary shapes and a positive
  // one above them.
  const drawn: { readonly shape: DrawingmlSmartArtSceneShape; readonly order: number }[] = []
  const draw = (shape: DrawingmlSmartArtSceneShape, order = 0) => drawn.push({ shape, order })
  for (const shape of scene.transitions) {
    const { fill, line, opacity } = painter.decoration(shape)
    const look = {
      ...(fill && { fill }),
      ...(line && { stroke: line, strokeWidth: lineWidth || 1 }),
      ...(opacity !== undefined && { opacity }),
    }
    draw({ ...geometryOf(shape), ...look }, shape.order)
  }
  for (const placed of scene.nodes) {
    const { node, fontSize, textAlign, textAnchor, isBullet } = placed
    // With a text shape of its own, the node's text goes there and the body stays without;
    // otherwise the body carries it.
    const separate = placed.shapes.find(({ role }) => role === 'text')
    // For a node without text this is an empty value, and spreading it below adds nothing.
    const texts = node.text && {
      text: isBullet ? `• ${node.text}` : node.text,
      textColor: painter.text(placed),
      fontSize: Math.max(appearance.minimumFontSize ?? 5, fontSize ?? 14),
      ...((node.fontFamily ?? appearance.fontFamily) && { fontFamily: node.fontFamily ?? appearance.fontFamily }),
      ...(node.bold && { bold: true as const }),
      ...(textAlign && { textAlign }),
      ...(textAnchor && { textAnchor }),
    }
    for (const shape of placed.shapes) {
      const { role, styleLabel, order } = shape
      const geometry = geometryOf(shape)
      // Decorations get no `nodeId`. The search for the background further down relies on that.
      const owner = node.id && role !== 'decoration' ? { nodeId: node.id } : {}
      if (role === 'text') {
        draw({ ...geometry, ...owner, ...texts }, order)
        continue
      }
      const { fill, line, opacity } = painter.shape(shape, placed)
      // A body can hold the picture only if the node has no separate frame for it and both sides
      // are longer than `THINNEST_PICTURE`.
      const isPicture =
        shape.isPicture ||
        /ImgPlace/.test(styleLabel ?? '') ||
        (role === 'body' && !placed.pictureFrame && Math.min(shape.width, shape.height) > THINNEST_PICTURE)
      const look = {
        ...geometry,
        ...owner,
        ...(fill && { fill }),
        ...(line && { stroke: line, strokeWidth: node.lineWidth ?? (lineWidth || 1) }),
        ...(opacity !== undefined && { opacity }),
        ...(fill && role === 'body' && effects(fill, (node.fillColor ?? shape.fill) !== undefined)),
        ...(role === 'body' && !separate && texts),
        ...(isPicture && node.id && { isPicture: true as const, nodeId: node.id }),
        ...(isPicture && ADDRESS.test(node.pictureSource ?? '') && { source: node.pictureSource! }),
        ...(shape.pictureId && { isPicture: true as const, pictureId: shape.pictureId }),
      }
      draw(look, order)
    }
  }
  // The sort is stable: shapes of equal order stay as they were added, transitions before nodes.
  const ordered = drawn.toSorted((a, b) => a.order - b.order)
  // Stripes and arrows in the background don't cover the lines of what stands on them.
  const backs = ordered.findIndex(({ shape }) => shape.nodeId !== undefined || shape.text !== undefined)
  // With two background shapes before the first node, `backs` is 2 and the lines come third. At 0
  // or -1 (no node or text at all) they stay under everything.
  const lines = links.map((link) => (backs > 0 ? { ...link, above: backs } : link))
  const flat = { shapes: ordered.map(({ shape }) => shape), lines }
  return sceneTransform ? projectDiagramShapes(flat, sceneTransform, appearance) : flat
}

/**
 * Copies only the geometry, so that a shape's raw `fill`, `line` and `role` don't slip past the
 * painter into the result.
 */
function geometryOf(shape: DiagramSceneShape) {
  const { x, y, width, height, preset, outline, adjustments, rotation, presentationId } = shape
  return {
    x,
    y,
    width,
    height,
    preset,
    ...(outline && { outline }),
    ...(adjustments && { adjustments }),
    ...(rotation !== undefined && { rotation }),
    ...(presentationId && { presentationId }),
  }
}

/** How many shapes take the colours of each label. */
function labelCounts({ nodes, transitions }: DrawingmlDiagramScene): ReadonlyMap<string, number> {
  const counts = new Map<string, number>()
  // Keeps the highest index plus one, not the number of shapes: indices 0, 0 and 2 give 3.
  const note = ({ styleLabel = 'node1', colorIndex = 0 }: DiagramSceneShape) =>
    counts.set(styleLabel, Math.max(counts.get(styleLabel) ?? 0, colorIndex + 1))
  transitions.forEach(note)
  // The node's index is spread first, so a shape's own index wins over it.
  for (const { shapes, colorIndex } of nodes)
    for (const shape of shapes) note(colorIndex === undefined ? shape : { colorIndex, ...shape })
  return counts
}

/** The shapes and lines of a diagram, the lowest first. */
export function inDrawingOrder<Shape, Line>(
  { shapes, lines }: DrawingmlSmartArtShapeScene,
  drawShape: (shape: DrawingmlSmartArtSceneShape) => readonly Shape[],
  drawLine: (line: DrawingmlSmartArtSceneLine) => Line,
): (Shape | Line)[] {
  // All lines are drawn in one go, at the highest position that any of them asks for. The 0 covers
  // a diagram without lines.
  const above = Math.max(0, ...lines.map((line) => line.above ?? 0))
  return [
    ...shapes.slice(0, above).flatMap(drawShape),
    ...lines.map(drawLine),
    ...shapes.slice(above).flatMap(drawShape),
  ]
}
