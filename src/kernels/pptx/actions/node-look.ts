/*
 * Gives one node of a SmartArt diagram another look by changing the shapes already stored for it,
 * so the drawing need not be laid out again. Fill and line are changed through the helpers for
 * ordinary elements, letters through styledRun on just the paragraphs of the node. If the node
 * can't be found among the shapes or their words, withNodeLook returns undefined, and the caller
 * has to draw the diagram another way.
 */
import {
  type DrawingmlDiagramData,
  type DrawingmlSmartArtNodeFormat,
  drawingmlSmartArtNodeFormat,
  nodesOfShape,
  paragraphsOfNodes,
} from '@/graphics/smartart'
import type { PptxDocument, PptxElement, PptxRun, PptxTextElement } from '@/presentation/model'
import { withFill, withLine } from './look'
import { styledRun } from './text'

/**
 * Turns 'FF0000' into '#FF0000', while 'transparent' must stay a word that withLine recognises.
 */
const colour = (digits: string) => (digits === 'transparent' ? 'transparent' : `#${digits}`)

const hasPaint = (shape: PptxElement) => 'fill' in shape || 'fillGradient' in shape || 'fillImage' in shape

/**
 * The shapes of a stored drawing after one node got another look; all others stay as they are. Nothing when no shape is known
 * to show that node.
 */
export function withNodeLook(
  shapes: readonly PptxElement[],
  data: DrawingmlDiagramData,
  nodeId: string,
  given: object,
  deck: PptxDocument,
): PptxElement[] | undefined {
  const format = drawingmlSmartArtNodeFormat(given)
  // One shape can show several nodes, so it belongs to this node as soon as the node is among
  // them.
  const own = shapes.filter(({ diagramShapeId }) => nodesOfShape(data, diagramShapeId).some(({ id }) => id === nodeId))
  const changed = new Map<PptxElement, PptxElement>()
  // When some shape of the node has a fill, those without one are left unpainted; when none has,
  // each may be painted.
  const hasPainted = own.some(hasPaint)
  for (const shape of own) {
    // Points of a list stand on the shape of the first.
    const isFirst = nodesOfShape(data, shape.diagramShapeId)[0]?.id === nodeId
    const painted = isFirst && (hasPaint(shape) || !hasPainted) ? withPaint(shape, format, deck) : shape
    const next = painted.type === 'text' ? withLetters(painted, data, nodeId, format, deck) : painted
    // One shape whose words can't be matched gives up the whole attempt, so no half-changed
    // drawing gets out.
    if (!next) return undefined
    changed.set(shape, next)
  }
  // Shapes are matched by identity, and the order of the drawing is kept.
  return own.length > 0 ? shapes.map((shape) => changed.get(shape) ?? shape) : undefined
}

function withPaint(
  shape: PptxElement,
  { fillColor, lineColor, lineWidth }: DrawingmlSmartArtNodeFormat,
  deck: PptxDocument,
): PptxElement {
  let next = shape
  // A picture keeps its image, though its line can still change.
  if (fillColor !== undefined && shape.type !== 'image') {
    const fill =
      fillColor === 'transparent' ? { type: 'none' as const } : { type: 'solid' as const, color: colour(fillColor) }
    next = withFill(next, fill, deck)
  }
  const line = {
    ...(lineColor !== undefined && { color: colour(lineColor) }),
    ...(lineWidth !== undefined && { width: lineWidth }),
  }
  // A transparent line colour removes the line altogether, even if a width was given with it.
  return Object.keys(line).length > 0 ? withLine(next, line, deck) : next
}

function withLetters(
  shape: PptxTextElement,
  data: DrawingmlDiagramData,
  nodeId: string,
  { textColor, fontSize, fontFamily, bold }: DrawingmlSmartArtNodeFormat,
  deck: PptxDocument,
): PptxTextElement | undefined {
  const fields = {
    ...(textColor !== undefined && { color: colour(textColor) }),
    ...(fontSize !== undefined && { fontSize: fontSize * 0.75 }),
    ...(fontFamily !== undefined && { fontFamily }),
    ...(bold !== undefined && { bold }),
  }
  // Returns before the search for paragraphs, so a change of fill or line alone can't fail for
  // want of matching words.
  if (Object.keys(fields).length === 0) return shape
  const { paragraphs, defaultRunStyle } = shape
  const texts = paragraphs.map(({ runs }) => runs.map(({ text }) => text).join(''))
  // The current words of each paragraph help to find which of them belong to the node. The range
  // runs from 'from' up to but not including 'end'.
  const place = paragraphsOfNodes(data, shape.diagramShapeId, texts)?.find(({ node }) => node.id === nodeId)
  if (!place) return undefined
  const styled = (run: PptxRun) => styledRun(run, fields, deck, defaultRunStyle)
  return {
    ...shape,
    paragraphs: paragraphs.map((paragraph, index) =>
      index >= place.from && index < place.end ? { ...paragraph, runs: paragraph.runs.map(styled) } : paragraph,
    ),
  }
}
