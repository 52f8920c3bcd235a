import type { DrawingmlLayoutDefinition } from '../definition/layout-definition'
import type { DrawingmlDiagramConnection, DrawingmlDiagramData, DrawingmlDiagramNode } from '../model/diagram-data'
import type { DrawingmlSmartArtAppearance } from '../style/appearance'

/** A diagram as people edit it. */
export interface DrawingmlSmartArt {
  readonly data: DrawingmlDiagramData
  readonly layout: DrawingmlLayoutDefinition
  readonly appearance: DrawingmlSmartArtAppearance
}

/** Which node each node lies below. Top-level nodes have no entry. */
export type ParentMap = Map<string, string>

/** Each node before all that lies below it. Nodes whose parents go round in a ring lose them. */
export function outlineOrder(nodes: readonly DrawingmlDiagramNode[], parents: ParentMap): DrawingmlDiagramNode[] {
  const ids = new Set(nodes.map(({ id }) => id))
  const parentOf = ({ id }: DrawingmlDiagramNode) => {
    const parent = parents.get(id ?? '')
    return ids.has(parent) ? parent : undefined
  }
  const below = new Map<string | undefined, DrawingmlDiagramNode[]>()
  for (const node of nodes) below.set(parentOf(node), [...(below.get(parentOf(node)) ?? []), node])
  const ordered = new Set<DrawingmlDiagramNode>()
  const visit = (node: DrawingmlDiagramNode) => {
    if (ordered.has(node)) return
    ordered.add(node)
    for (const child of node.id ? (below.get(node.id) ?? []) : []) visit(child)
  }
  for (const node of below.get(undefined) ?? []) visit(node)
  for (const node of nodes) {
    if (ordered.has(node)) continue
    parents.delete(node.id ?? '')
    visit(node)
  }
  return [...ordered]
}

/** A connection from each parent to each of its children. */
export function parentConnections(
  prefix: string,
  nodes: readonly DrawingmlDiagramNode[],
  parents: ParentMap,
): DrawingmlDiagramConnection[] {
  const counts = new Map<string, number>()
  return nodes.flatMap(({ id }) => {
    const sourceId = parents.get(id ?? '')
    if (!id || !sourceId) return []
    const sourceOrder = counts.get(sourceId) ?? 0
    counts.set(sourceId, sourceOrder + 1)
    const connection = `${prefix}-connection-${sourceId}-${id}`
    return [{ id: connection, type: 'parOf', sourceId, targetId: id, sourceOrder, targetOrder: 0 }]
  })
}
