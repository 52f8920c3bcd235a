/*
 * Answers what an editor asks about a diagram without changing it: the commands open to a node,
 * the nodes and values behind a format, the lines of the text pane and the look of a colour
 * swatch. Positions and levels are read from the edges of the semantic tree, while formats go by
 * the visual nodes. A node id that isn't found leads to no moves, or to all nodes or the first one
 * for formats.
 */
import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type { DrawingmlDiagramData, DrawingmlDiagramNode } from '../model/diagram-data'
import { present } from '../model/diagram-xml'
import { type DiagramSemanticTree, drawingmlDiagramSemanticTree, drawingmlDiagramVisualNodes } from '../model/outline'
import type { DrawingmlColorOptions } from '../style/color-element'
import { drawingmlSmartArtOfficeAppearance } from './create'
import { type DrawingmlSmartArtNodeFormat, NODE_FORMAT_KEYS } from './node-format'
import { drawingmlSmartArtAddPositions } from './operation'

const treeOf = (data: DrawingmlDiagramData) =>
  drawingmlDiagramSemanticTree(data) as DiagramSemanticTree<DrawingmlDiagramNode>
const contentOf = ({ nodes = [], connections }: DrawingmlDiagramData) => drawingmlDiagramVisualNodes(nodes, connections)

/** What can be done with a node where it stands. */
export function drawingmlSmartArtNodeCommands(
  data: DrawingmlDiagramData,
  layout: DrawingmlLayoutDefinition,
  nodeId: string | undefined,
) {
  const { documentId, edges } = treeOf(data)
  const own = edges.find(({ targetId }) => targetId === nodeId)
  // Siblings are the edges that share a source. The tests below count on order running from 0: the
  // last of three has order 2, so it can go up and be demoted but not go down.
  const siblings = edges.filter(({ sourceId }) => sourceId === own?.sourceId).length
  const isLater = own !== undefined && own.order > 0
  return {
    addPositions: drawingmlSmartArtAddPositions(layout),
    promote: own !== undefined && own.sourceId !== documentId,
    demote: isLater,
    up: isLater,
    down: own !== undefined && own.order < siblings - 1,
  }
}

/** The nodes that a format goes to: the chosen one, else all. */
export function drawingmlSmartArtFormatTargets(data: DrawingmlDiagramData, nodeId?: string): string[] {
  const ids = contentOf(data).flatMap(({ id }) => id ?? [])
  // An id that isn't among the content nodes counts as no choice, so the format then goes to all
  // of them.
  return nodeId !== undefined && ids.includes(nodeId) ? [nodeId] : ids
}

/** The format of the chosen node, else of the first. */
export function drawingmlSmartArtShapeFormat(data: DrawingmlDiagramData, nodeId?: string): DrawingmlSmartArtNodeFormat {
  const content = contentOf(data)
  // In a diagram without content this stays undefined, and each format key is then looked up as
  // undefined instead of failing.
  const node = content.find(({ id }) => id !== undefined && id === nodeId) ?? content[0]
  return present(Object.fromEntries(NODE_FORMAT_KEYS.map((key) => [key, node?.[key]])))
}

/**
 * The limit also ends the walk in levelOf if the edges form a ring.
 */
const DEEPEST = 8

/** The lines of the text pane. */
export function drawingmlSmartArtOutline(
  data: DrawingmlDiagramData,
): { readonly text: string; readonly level: number }[] {
  const { nodes, edges } = treeOf(data)
  const parents = new Map(edges.map(({ sourceId, targetId }) => [targetId, sourceId]))
  const levelOf = (id: string) => {
    // Starts at -1 because the step from a top-level node to the document counts too. Such a node
    // gets 0, its child 1, and the document adds nothing, as no edge leads to it.
    let level = -1
    for (let at: string | undefined = id; at !== undefined && level < DEEPEST; at = parents.get(at)) {
      if (parents.has(at)) level++
    }
    return level
  }
  return nodes.map(({ id, text = '' }) => ({ text, level: levelOf(id) }))
}

/** A colour scheme as the background of a small swatch. */
export function drawingmlSmartArtColorSwatch(colorDefinitionId: string, options: DrawingmlColorOptions = {}): string {
  const { styleFills, styleLines, colors } = drawingmlSmartArtOfficeAppearance(colorDefinitionId, 'simple1', options)
  // The fills of node1 come first and the plain colours are the fallback. At most five are shown.
  const fills = (styleFills?.node1 ?? colors ?? []).slice(0, 5)
  const line = styleLines?.node1?.[0]
  if (fills.length > 1) {
    // Each colour starts and ends at fixed stops, which gives hard edges instead of a blend. With
    // four fills the second runs from 25% to 50%.
    const stripes = fills.map((color, i) => `#${color} ${(i * 100) / fills.length}% ${((i + 1) * 100) / fills.length}%`)
    return `linear-gradient(90deg, ${stripes.join(', ')})`
  }
  const [color = 'FFFFFF'] = fills
  // A single white fill would be hard to see, so the line colour is drawn as a band of 22% on both
  // sides. Without a line colour it stays plain white.
  return color === 'FFFFFF' && line ? `linear-gradient(90deg, #${line} 0 22%, #fff 22% 78%, #${line} 78%)` : `#${color}`
}
