/*
 * Lays a diagram out at a given size and turns the result into drawing elements. The place in the
 * list gives both id and zIndex, so later elements lie above earlier ones.
 */
import { type SmartArtElement, smartArtElements, type SmartArtPolygon } from '@/graphics/smartart'
import type { WordDrawingElement } from '@/word/model'
import type { DiagramObject } from './diagram'

/** What a diagram looks like at that size, as elements of its drawing. */
export const diagramElements = (
  diagram: DiagramObject,
  width: number,
  height: number,
  idOf: (index: number) => string,
): WordDrawingElement[] =>
  smartArtElements(diagram, width, height, (node) => pictureOf(node, diagram)).map(
    ({ polygon, ...element }, zIndex) => ({
      ...element,
      ...(polygon && { customGeometry: geometryOf(polygon) }),
      id: idOf(zIndex),
      zIndex,
    }),
  )

function geometryOf({ width, height, points, isOpen }: SmartArtPolygon): WordDrawingElement['customGeometry'] {
  const commands = points.map((point, index) => [index === 0 ? 'move' : 'line', ...point] as const)
  // An open path is neither closed nor filled.
  return { width, height, paths: [isOpen ? { commands, fill: 'none' } : { commands: [...commands, ['close']] }] }
}

function pictureOf(
  {
    pictureSource: source,
    pictureRelationshipId: relationshipId,
    presentationName,
  }: NonNullable<DiagramObject['data']['nodes']>[number],
  { partPath }: DiagramObject,
): Partial<SmartArtElement> | undefined {
  const altText = presentationName ? { altText: presentationName } : {}
  // Anything without one of these schemes is taken for the id of an asset.
  if (source)
    return /^(?:data|blob|https?):/.test(source) ? { src: source, ...altText } : { assetId: source, ...altText }
  // The id means nothing without the part that it belongs to, so both are needed.
  return relationshipId && partPath ? { src: '', relationshipId, partPath } : undefined
}
