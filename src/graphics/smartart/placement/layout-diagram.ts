/*
 * Places the nodes of a diagram in a frame and returns the scene. A flat scene is made first and
 * then handed to the projection. For the flat one, the nodes and their connections decide the kind
 * of the diagram, and the layout's own definition is tried before the built-in one of that kind.
 * Nodes whose text found no place are put in a strip at the bottom. Nothing is kept between calls.
 */
import { definitionOf } from '../catalog/layout-definitions'
import { builtInDefinition } from '../catalog/definitions'
import { dataTree } from '../definition/data-tree'
import type { DefinitionElement } from '../definition/definition-element'
import { transitionName } from '../definition/items'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type { DiagramLayoutKind } from '../definition/layout-kind'
import { type DefinitionPlacement, placeByDefinition } from '../definition/place-definition'
import type { DrawingmlDiagramData, DrawingmlDiagramNode } from '../model/diagram-data'
import { drawingmlDiagramVisualNodes } from '../model/outline'
import {
  contentConnections,
  drawingmlDiagramConnectionIsAssistant,
  drawingmlDiagramNodeIsAssistant,
  forestConnections,
  isSimpleCycle,
} from '../model/structure'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import { projectDiagramScene } from './projection'
import type { Box, DrawingmlDiagramScene } from './scene'
import type { MeasureText } from './text-fit'

export interface DiagramLayoutOptions {
  readonly measureText?: MeasureText
  /** How large letters are drawn, compared with those that fit. */
  readonly drawnShare?: number
}

/** The family of a diagram: as its layout says, else as its nodes are joined. */
export function resolveDrawingmlDiagramLayoutKind(
  { nodes = [], connections: all = [] }: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition = {},
): DiagramLayoutKind | 'unknown' {
  if (layout.hint) return layout.hint
  // A layout that names itself but gives no hint stays unknown; the kind is not guessed from the
  // nodes then.
  if (layout.uniqueId || layout.title || layout.description || layout.category) return 'unknown'
  const connections = contentConnections(nodes, all)
  if (nodes.length <= 1) return 'process'
  // Without connections the number of nodes decides: up to 3 are a list, 4 to 6 a matrix, and 7 or
  // more a process.
  if (connections.length === 0) return nodes.length < 4 ? 'list' : nodes.length < 7 ? 'matrix' : 'process'
  const isStaffed =
    nodes.some(drawingmlDiagramNodeIsAssistant) || connections.some(drawingmlDiagramConnectionIsAssistant)
  if (isStaffed) return 'hierarchy'
  if (isSimpleCycle(nodes, connections)) return 'cycle'
  // Nodes without a connection at that end are missing from the map rather than counted as 0,
  // which the calls of has below rely on.
  const counts = (end: 'sourceId' | 'targetId') => {
    const found = new Map<string | undefined, number>()
    for (const connection of connections) found.set(connection[end], (found.get(connection[end]) ?? 0) + 1)
    return found
  }
  const [outgoing, incoming] = [counts('sourceId'), counts('targetId')]
  const branches = [...outgoing.values()].some((count) => count > 1)
  // Asked before the search for a centre, so a parent with all others below it by 'parOf' is a
  // hierarchy and not radial.
  if (branches && connections.some(({ type }) => type === 'parOf')) return 'hierarchy'
  // A centre has nothing leading to it and one connection for each other node: with five nodes it
  // needs four outgoing ones.
  const centres = nodes.filter(({ id }) => !incoming.has(id) && outgoing.get(id) === nodes.length - 1)
  if (centres.length === 1) return 'radial'
  const joined = nodes.filter(({ id }) => outgoing.has(id) || incoming.has(id))
  const isLoose = [...outgoing.values(), ...incoming.values()].every((count) => count === 1)
  // At least four joined nodes are needed, none of them twice a source or twice a target, as with
  // the pairs ab and cd.
  if (joined.length >= 4 && isLoose) return 'relationship'
  return branches ? 'hierarchy' : 'process'
}

/** Diagrams whose layout nobody knows look like others of their kind. */
const FAMILIES: Readonly<Record<DiagramLayoutKind | 'unknown', string>> = {
  hierarchy: 'orgChart1',
  pyramid: 'pyramid1',
  picture: 'pList1',
  matrix: 'default',
  segmented: 'chevron1',
  stack: 'vList2',
  target: 'target1',
  venn: 'venn1',
  relationship: 'default',
  radial: 'radial1',
  cycle: 'cycle5',
  process: 'process1',
  list: 'default',
  unknown: 'default',
}

/** Places a diagram in a frame of that size. Every node with a text has its place in the result. */
export function layoutDrawingmlDiagram(
  data: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition | undefined,
  width: number,
  height: number,
  appearance: DrawingmlSmartArtAppearance = {},
  options: DiagramLayoutOptions = {},
): DrawingmlDiagramScene {
  return projectDiagramScene(flatScene(data, layout, width, height, appearance, options), appearance, width, height)
}

/** What presents the points of a diagram. Transitions go by the name that they have in layouts. */
function presentations(
  points: readonly DrawingmlDiagramNode[],
  connections: NonNullable<DrawingmlDiagramData['connections']>,
): readonly DrawingmlDiagramNode[] {
  const targets = new Map(connections.map(({ id, targetId }) => [id, targetId]))
  const transitions = new Map(
    points.flatMap(({ id, type, connectionId }) =>
      connectionId ? [[id, transitionName(type, targets.get(connectionId))] as const] : [],
    ),
  )
  // A presentation point of a transition refers to it by id, while layouts use its name, so the
  // reference is swapped. Other points stay as they are.
  return points
    .filter(({ type }) => type === 'pres')
    .map((point) => {
      const name = transitions.get(point.presentationAssociationId)
      return name ? { ...point, presentationAssociationId: name } : point
    })
}

function flatScene(
  data: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition | undefined,
  width: number,
  height: number,
  appearance: DrawingmlSmartArtAppearance,
  options: DiagramLayoutOptions,
): DrawingmlDiagramScene {
  // Plain texts get ids by their place, starting with diagram-node-1. An empty list of nodes still
  // counts as given.
  const points: readonly DrawingmlDiagramNode[] =
    data.nodes ?? data.points.map((text, i) => ({ id: `diagram-node-${i + 1}`, text }))
  const nodes = drawingmlDiagramVisualNodes(points, data.connections)
  const joined = contentConnections(nodes, data.connections ?? [])
  const kind = resolveDrawingmlDiagramLayoutKind({ ...data, nodes, connections: joined }, layout)
  const nothing = { kind, nodes: [], connections: [], transitions: [] }
  // The same empty scene is returned when neither definition places anything.
  if (nodes.length === 0) return nothing
  // A ring says nothing about what belongs below what.
  const connections = kind === 'cycle' && isSimpleCycle(nodes, joined) ? [] : forestConnections(joined)
  // Read from the full list of points, as the presentation points are wanted here and not the
  // nodes to be shown.
  const custom = presentations(points, data.connections ?? [])
  const place = (definition: DefinitionElement | undefined, shown: readonly DrawingmlDiagramNode[], frame: Box) => {
    if (!definition) return undefined
    const tree = dataTree(shown, connections)
    const placed = (isReversed: boolean) =>
      placeByDefinition(definition, tree, frame, { appearance, ...options, isReversed, custom })
    if (data.direction !== 'rev') return placed(false)
    // For a hierarchy the diagram is placed a second time without reversal. If both have the same
    // positions, the definition ignored the direction and the result is mirrored; otherwise it is
    // reversed already.
    const found = placed(true)
    // Some layouts of older files don't ask for the direction of their branches.
    return kind === 'hierarchy' && found && hasSamePlaces(found, placed(false)) ? mirrored(found, frame) : found
  }

  const frame = { x: 0, y: 0, width, height }
  const own = definitionOf(layout)
  const whole = place(own, nodes, frame)
  // Kept apart from the result, as the same definition is needed again below if the diagram has to
  // make room.
  const definition = whole?.nodes.length ? own : builtInDefinition(FAMILIES[kind])
  const found = whole?.nodes.length ? whole : place(definition, nodes, frame)
  if (!found) return nothing
  const missing = missingNodes(nodes, found)
  if (missing.length === 0) return { kind, ...found }
  // Nodes for which a layout has no place stand below the others, so that no text is lost.
  const share = Math.min(0.4, 0.17 * Math.ceil(missing.length / 5))
  const strip = { ...frame, y: height * (1 - share * 0.9), height: height * share * 0.9 }
  // Placed anew rather than scaled, so that the definition can fit its shapes and letters to the
  // lower frame.
  const main = place(definition, nodes, { ...frame, height: height * (1 - share) }) ?? found
  const rest = place(builtInDefinition('default'), missing, strip)
  // Only the nodes of the strip are taken over, without its connections and transitions.
  return { kind, ...main, nodes: [...main.nodes, ...(rest?.nodes ?? [])] }
}

/**
 * Positions are compared exactly and in the order of the nodes; sizes don't count.
 */
const placesOf = ({ nodes }: DefinitionPlacement) => nodes.map(({ x, y }) => `${x} ${y}`).join()
const hasSamePlaces = (one: DefinitionPlacement, other: DefinitionPlacement | undefined) =>
  other !== undefined && placesOf(one) === placesOf(other)

/**
 * Flips a placement around the middle of its frame. In a frame from 0 to 600, a box at 50 with a
 * width of 100 moves to 450. Shapes and picture frames have to be flipped along with their node,
 * as their positions are measured from the frame too.
 */
function mirrored({ nodes, connections, transitions }: DefinitionPlacement, { x, width }: Box): DefinitionPlacement {
  const edges = 2 * x + width
  // The width is taken off because x is the left edge, which was the right edge before. Points of
  // lines have no width and need just the difference.
  const turned = <Part extends Box>(part: Part): Part => ({ ...part, x: edges - part.x - part.width })
  return {
    nodes: nodes.map((node) => ({
      ...turned(node),
      shapes: node.shapes.map(turned),
      ...(node.pictureFrame && { pictureFrame: turned(node.pictureFrame) }),
    })),
    connections: connections.map((connection) => ({
      ...connection,
      points: connection.points.map((point) => ({ ...point, x: edges - point.x })),
    })),
    transitions: transitions.map(turned),
  }
}

/**
 * A node that is present but marked as empty counts as missing, since its text isn't shown. Nodes
 * without a text are not reported.
 */
function missingNodes(nodes: readonly DrawingmlDiagramNode[], { nodes: scenes }: DefinitionPlacement) {
  const shown = new Set(scenes.flatMap(({ node, isEmpty }) => (isEmpty ? [] : [node.id])))
  return nodes.filter(({ id, text }) => text && !shown.has(id))
}
