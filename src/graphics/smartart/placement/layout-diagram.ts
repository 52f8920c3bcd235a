import { drawingmlDiagramLayoutFamilyId } from '../catalog/layout-catalog'
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type { DiagramLayoutKind } from '../definition/layout-kind'
import type { DrawingmlDiagramData, DrawingmlDiagramNode } from '../model/diagram-data'
import { drawingmlDiagramVisualNodes } from '../model/outline'
import {
  contentConnections,
  drawingmlDiagramConnectionIsAssistant,
  drawingmlDiagramNodeIsAssistant,
  forestConnections,
  isSimpleCycle,
  parentChildGroups,
} from '../model/structure'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'
import { type DiagramItem, placed } from './compositions'
import { diagramLinks } from './links'
import { hasPlacement, placementFor } from './placements'
import { type Box, divided, type DrawingmlDiagramScene, type DrawingmlDiagramSceneNode, inset } from './scene'
import { fitText, type MeasureText } from './text-fit'
import type { DiagramContent } from './trees'

export interface DiagramLayoutOptions {
  readonly measureText?: MeasureText
}

/** The family of a diagram: as its layout says, else as its nodes are joined. */
export function resolveDrawingmlDiagramLayoutKind(
  { nodes = [], connections: all = [] }: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition = {},
): DiagramLayoutKind | 'unknown' {
  if (layout.hint) return layout.hint
  if (layout.uniqueId || layout.title || layout.description || layout.category) return 'unknown'
  const connections = contentConnections(nodes, all)
  if (nodes.length <= 1) return 'process'
  if (connections.length === 0) return nodes.length < 4 ? 'list' : nodes.length < 7 ? 'matrix' : 'process'
  const isStaffed =
    nodes.some(drawingmlDiagramNodeIsAssistant) || connections.some(drawingmlDiagramConnectionIsAssistant)
  if (isStaffed) return 'hierarchy'
  if (isSimpleCycle(nodes, connections)) return 'cycle'
  const counts = (end: 'sourceId' | 'targetId') => {
    const found = new Map<string | undefined, number>()
    for (const connection of connections) found.set(connection[end], (found.get(connection[end]) ?? 0) + 1)
    return found
  }
  const [outgoing, incoming] = [counts('sourceId'), counts('targetId')]
  const branches = [...outgoing.values()].some((count) => count > 1)
  if (branches && connections.some(({ type }) => type === 'parOf')) return 'hierarchy'
  const centres = nodes.filter(({ id }) => !incoming.has(id) && outgoing.get(id) === nodes.length - 1)
  if (centres.length === 1) return 'radial'
  const joined = nodes.filter(({ id }) => outgoing.has(id) || incoming.has(id))
  const isLoose = [...outgoing.values(), ...incoming.values()].every((count) => count === 1)
  if (joined.length >= 4 && isLoose) return 'relationship'
  return branches ? 'hierarchy' : 'process'
}

const DEFAULT_FONT_SIZE = 65 * (4 / 3)
const SMALLEST_FONT_SIZE = 5

/** Places a diagram in a frame of that size. Every node with content has its place in the result. */
export function layoutDrawingmlDiagram(
  data: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition | undefined,
  width: number,
  height: number,
  appearance: DrawingmlSmartArtAppearance = {},
  options: DiagramLayoutOptions = {},
): DrawingmlDiagramScene {
  const points = data.nodes ?? data.points.map((text, i) => ({ id: `diagram-node-${i + 1}`, text }))
  const nodes = drawingmlDiagramVisualNodes<DrawingmlDiagramNode>(points, data.connections)
  const joined = contentConnections(nodes, data.connections ?? [])
  const kind = resolveDrawingmlDiagramLayoutKind({ ...data, nodes, connections: joined }, layout)
  if (nodes.length === 0) return { kind, nodes: [], connections: [], transitions: [] }
  // A ring says nothing about what belongs below what.
  const connections = kind === 'cycle' && isSimpleCycle(nodes, joined) ? [] : forestConnections(joined)
  const content: DiagramContent = { nodes, connections, items: itemsOf(nodes, connections) }
  const family = drawingmlDiagramLayoutFamilyId(layout?.uniqueId).split('/').at(-1)!
  const margin = Math.min(width, height) * 0.01
  const frame = inset({ x: 0, y: 0, width, height }, margin)
  const found = placementFor(family, kind)(content, frame)
  const complete = [...found, ...overflow(nodes, found, frame)]
  const links = diagramLinks(family, kind, hasPlacement(family), content, complete)
  const sized = withFontSizes(complete, appearance, options)
  const isReversed = data.direction === 'rev'
  return isReversed ? mirrored({ kind, nodes: sized, ...links }, width) : { kind, nodes: sized, ...links }
}

/** The top-level nodes with all below them. */
const itemsOf = (nodes: readonly DrawingmlDiagramNode[], connections: DiagramContent['connections']): DiagramItem[] =>
  parentChildGroups(nodes, connections).map(({ parent, children }, index, all) => ({
    node: parent,
    details: children,
    index,
    count: all.length,
  }))

/** Nodes for which a layout has no place stand in rows at its lower edge, so that no text is lost. */
function overflow(
  nodes: readonly DrawingmlDiagramNode[],
  found: readonly DrawingmlDiagramSceneNode[],
  frame: Box,
): DrawingmlDiagramSceneNode[] {
  const shown = new Set(found.map(({ node }) => node))
  const missing = nodes.filter((node) => !shown.has(node))
  if (missing.length === 0) return []
  const columns = Math.min(4, missing.length)
  const rows = Math.ceil(missing.length / columns)
  const height = Math.min(frame.height, rows * frame.height * 0.145)
  const strip = { ...frame, y: frame.y + frame.height - height, height }
  const cells = divided(strip, rows, 'y', frame.height * 0.01).flatMap((line) =>
    divided(line, columns, 'x', frame.width * 0.02),
  )
  return missing.map((node, i) => placed({ node, index: found.length + i }, cells[i]!))
}

const textBoxOf = ({ shapes }: DrawingmlDiagramSceneNode) =>
  shapes.find(({ role }) => role === 'text') ?? shapes.find(({ role }) => role === 'body')

/** Texts of one rank are equally large, so that the smallest decides. */
function withFontSizes(
  nodes: readonly DrawingmlDiagramSceneNode[],
  { fontSize, minimumFontSize, textAutoFit, fontFamily }: DrawingmlSmartArtAppearance,
  { measureText }: DiagramLayoutOptions,
): DrawingmlDiagramSceneNode[] {
  const largest = Math.max(6, fontSize ?? DEFAULT_FONT_SIZE)
  const smallest = Math.max(SMALLEST_FONT_SIZE, minimumFontSize ?? 0)
  const rankOf = ({ node, shapes, isDetail }: DrawingmlDiagramSceneNode) => {
    const body = shapes.find(({ role }) => role === 'body')
    const label = (body ?? shapes.find(({ role }) => role === 'text'))?.styleLabel
    return `${Boolean(body)} ${isDetail} ${label?.replace(/^(?:node|asst)\d/, 'node')} ${node.fontSize}`
  }
  const fitting = nodes.map((scene) => {
    const { node } = scene
    const box = textBoxOf(scene)
    if (!box || textAutoFit === false) return node.fontSize ?? largest
    const [aside, above] = [box.width * 0.04, box.height * 0.05]
    return fitText(
      {
        text: scene.isBullet ? `• ${node.text}` : (node.text ?? ''),
        width: Math.max(1, box.width - 2 * aside),
        height: Math.max(1, box.height - 2 * above),
        // A size of its own counts as long as the text fits.
        largest: node.fontSize ?? largest,
        smallest,
        ...((node.fontFamily ?? fontFamily) && { fontFamily: node.fontFamily ?? fontFamily }),
        ...(node.bold && { bold: true }),
      },
      measureText,
    )
  })
  const sizes = new Map<string, number>()
  for (const [i, scene] of nodes.entries()) {
    const rank = rankOf(scene)
    if (scene.node.text) sizes.set(rank, Math.min(sizes.get(rank) ?? Infinity, fitting[i]!))
  }
  const mains = nodes.flatMap((scene) => (scene.isDetail ? [] : (sizes.get(rankOf(scene)) ?? [])))
  const detailLimit = Math.max(smallest, Math.min(...mains, largest) * 0.8)
  return nodes.map((scene, i) => {
    const size = sizes.get(rankOf(scene)) ?? fitting[i]!
    const isLimited = scene.isDetail && scene.node.fontSize === undefined
    return { ...scene, fontSize: isLimited ? Math.min(size, detailLimit) : size }
  })
}

/** The same from right to left. */
function mirrored(scene: DrawingmlDiagramScene, width: number): DrawingmlDiagramScene {
  const flip = <Item extends Box>(box: Item): Item => ({ ...box, x: width - box.x - box.width })
  const turn = { left: 'right', right: 'left' } as const
  return {
    ...scene,
    nodes: scene.nodes.map((node) => ({
      ...flip(node),
      shapes: node.shapes.map(flip),
      ...(node.pictureFrame && { pictureFrame: flip(node.pictureFrame) }),
      ...(node.textAlign && { textAlign: turn[node.textAlign] }),
    })),
    connections: scene.connections.map((one) => ({
      ...one,
      points: one.points.map(({ x, y }) => ({ x: width - x, y })),
    })),
    transitions: scene.transitions.map((shape) => {
      return { ...flip(shape), ...(shape.preset.endsWith('Arrow') && { rotation: 180 - (shape.rotation ?? 0) }) }
    }),
  }
}
