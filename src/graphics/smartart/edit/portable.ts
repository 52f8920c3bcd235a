/*
 * Converts diagrams to and from a plain form that other editors can read. portableSmartArt takes
 * the semantic tree apart into nodes, connections and names, and requestOfPortableSmartArt turns
 * such a form back into a request for a new diagram. Where an editor has no diagrams,
 * elementsOfPortableSmartArt sends that request through createDrawingmlSmartArt and returns the
 * placed shapes. The way back goes by family name first and by kind second, so a form without a
 * known family still gets a layout.
 */
import type { CustomGeometryCommand, DrawingmlCustomGeometry } from '@/graphics/shapes'
import { DRAWINGML_SMARTART_COLOR_DEFINITIONS, DRAWINGML_SMARTART_QUICK_STYLES } from '../catalog/color-catalog'
import { smartArtLayoutEntry } from '../catalog/layout-catalog'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import { type DiagramData, drawingmlDiagramSemanticTree } from '../model/outline'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import type { DrawingmlDiagramNode } from '../model/diagram-data'
import { type SmartArtElement, smartArtElements, type SmartArtPolygon } from '../placement/drawing-elements'
import { catalogLayout, createDrawingmlSmartArt, type SmartArtRequest } from './create'
import { completeSmartArtAppearance } from './read-parts'

/** What a diagram says, on its way to another editor: its texts and pictures, and the names of its layout and looks. */
export interface PortableSmartArt {
  /** The kind of its layout, for editors that don't know the layout itself. */
  readonly layout: string
  /** Its family, such as "orgChart1", when it is a built-in one. */
  readonly layoutId?: string
  /** From right to left. */
  readonly isReversed?: boolean
  /**
   * The order of the list counts, because the items of a new request are made from it one by one.
   * A node without parentId and without a connection leading to it is at the top level.
   */
  readonly nodes: readonly {
    readonly id: string
    readonly text: string
    readonly parentId?: string
    readonly picture?: { readonly source?: string; readonly altText?: string }
  }[]
  /**
   * Can hold several links to one node, where parentId has room for a single one. It also serves
   * as the source of parents for nodes that come without parentId.
   */
  readonly connections?: readonly { readonly sourceId: string; readonly targetId: string }[]
  readonly appearance?: unknown
}

/** Nothing for a diagram without content. */
export function portableSmartArt(
  data: DiagramData,
  { uniqueId, hint }: DrawingmlLayoutDefinition = {},
  appearance?: unknown,
): PortableSmartArt | undefined {
  const { documentId, nodes, edges } = drawingmlDiagramSemanticTree(data)
  if (!nodes.length) return undefined
  // Edges from the document are left out, since the document isn't among the nodes here. Top-level
  // nodes therefore end up without a parentId.
  const connections = edges.flatMap(({ sourceId, targetId }) =>
    sourceId === documentId ? [] : [{ sourceId, targetId }],
  )
  // If several connections lead to one node, the last one gives its parentId.
  const parents = new Map(connections.map(({ sourceId, targetId }) => [targetId, sourceId]))
  const layoutId = smartArtLayoutEntry(uniqueId)?.familyId
  return {
    layout: !hint || (hint as string) === 'unknown' ? 'list' : hint,
    ...(layoutId !== undefined && { layoutId }),
    ...(data.direction === 'rev' && { isReversed: true }),
    nodes: nodes.map(({ id, text = '', pictureSource, presentationName }) => {
      const parentId = parents.get(id)
      return {
        id,
        text,
        ...(parentId !== undefined && { parentId }),
        ...(pictureSource && {
          picture: { source: pictureSource, ...(presentationName && { altText: presentationName }) },
        }),
      }
    }),
    connections,
    ...(appearance !== undefined && { appearance }),
  }
}

/** The usual layout of each kind. */
const USUAL: Readonly<Record<string, string>> = {
  process: 'process1',
  hierarchy: 'orgChart1',
  cycle: 'cycle2',
  radial: 'radial1',
  relationship: 'balance1',
  matrix: 'matrix1',
  pyramid: 'pyramid1',
  venn: 'venn1',
  target: 'target1',
}

/**
 * Tries the family first and then the usual layout of the kind. A kind that USUAL doesn't list,
 * such as list, comes out as default. The catalog must hold each name in USUAL and default, as the
 * result is taken to exist.
 */
const layoutEntryOf = ({ layout, layoutId }: Pick<PortableSmartArt, 'layout' | 'layoutId'>) =>
  smartArtLayoutEntry(layoutId) ?? smartArtLayoutEntry(USUAL[layout] ?? 'default')!

export const portableSmartArtLayout = (diagram: Pick<PortableSmartArt, 'layout' | 'layoutId'>) =>
  catalogLayout(layoutEntryOf(diagram))

/** The request that makes the diagram anew, in the colours of its new place. */
export function requestOfPortableSmartArt(diagram: PortableSmartArt): SmartArtRequest {
  // The appearance arrives as unknown, so only its two ids are read, and each is passed on only if
  // the catalog lists it. Custom colours and effects don't go into the request.
  const { colorDefinitionId: colors, quickStyleDefinitionId: style } = (diagram.appearance ??
    {}) as DrawingmlSmartArtAppearance
  const appearance = {
    ...(DRAWINGML_SMARTART_COLOR_DEFINITIONS.some(({ id }) => id === colors) && { colorDefinitionId: colors! }),
    ...(DRAWINGML_SMARTART_QUICK_STYLES.some(({ id }) => id === style) && { quickStyleDefinitionId: style! }),
  }
  // Used for nodes that have no parentId of their own; one that is given wins over the
  // connections.
  const parents = new Map(diagram.connections?.map(({ sourceId, targetId }) => [targetId, sourceId]))
  return {
    layout: layoutEntryOf(diagram).familyId,
    items: diagram.nodes.map(({ id, text, picture, parentId = parents.get(id) }) => ({
      id,
      text,
      ...(parentId !== undefined && { parentId }),
      ...(picture && { picture }),
    })),
    appearance,
  }
}

/** The diagram as shapes and lines, for editors that have no diagrams. */
export function elementsOfPortableSmartArt(
  diagram: PortableSmartArt & { readonly id: string },
  width: number,
  height: number,
): (Omit<SmartArtElement, 'polygon'> & { readonly customGeometry?: DrawingmlCustomGeometry })[] {
  const made = createDrawingmlSmartArt(diagram.id, requestOfPortableSmartArt(diagram))
  const given = diagram.appearance as DrawingmlSmartArtAppearance | undefined
  // The given appearance is laid over that of the new diagram, so custom colours show in the
  // shapes although the request leaves them out. Completing comes after the merge, when both
  // sources have had their say.
  const appearance = completeSmartArtAppearance({ ...made.appearance, ...given })
  const pictureOf = ({ pictureSource: src }: DrawingmlDiagramNode) => (src ? { src } : undefined)
  // The polygon is taken off each element and comes back as customGeometry, which is the form that
  // the result type promises.
  return smartArtElements({ ...made, appearance }, width, height, pictureOf).map(({ polygon, ...element }) => ({
    ...element,
    ...(polygon && { customGeometry: geometryOf(polygon) }),
  }))
}

/**
 * The first point starts the path and the others draw lines to it in turn. A closed triangle gives
 * four commands: move, line, line and close.
 */
function geometryOf({ width, height, points, isOpen }: SmartArtPolygon): DrawingmlCustomGeometry {
  const commands: CustomGeometryCommand[] = points.map(([x, y], index) => ({
    type: index === 0 ? 'move' : 'line',
    x,
    y,
  }))
  if (!isOpen) commands.push({ type: 'close' })
  // An open line gets a path of its own with no fill, as the area between its ends would otherwise
  // count as a surface to paint.
  return { width, height, commands, ...(isOpen && { paths: [{ commands, fill: 'none' }] }) }
}
