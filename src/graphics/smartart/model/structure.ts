import type { DiagramConnection, DiagramPoint } from './outline'

const inOrder = (connections: readonly DiagramConnection[]) =>
  connections.toSorted((a, b) => (a.sourceOrder ?? 0) - (b.sourceOrder ?? 0))

const isAssistantWord = (type: string | undefined) => /\b(?:asst|assist|assistant)\b/i.test(type ?? '')

export const drawingmlDiagramConnectionIsAssistant = ({ type }: DiagramConnection) => isAssistantWord(type)
export const drawingmlDiagramNodeIsAssistant = ({ type }: DiagramPoint) => isAssistantWord(type)

/** The connections that join two of the nodes and make one a part of the other. */
export function contentConnections<Connection extends DiagramConnection>(
  nodes: readonly DiagramPoint[],
  connections: readonly Connection[],
): Connection[] {
  const ids = new Set(nodes.map(({ id }) => id))
  return connections.filter(({ type, sourceId, targetId }) => {
    const isContent = !type || type === 'parOf' || isAssistantWord(type)
    return isContent && sourceId && targetId && sourceId !== targetId && ids.has(sourceId) && ids.has(targetId)
  })
}

/** Those that give each node one parent at most, and lead round in no ring. */
export function forestConnections<Connection extends DiagramConnection>(
  connections: readonly Connection[],
): Connection[] {
  const parents = new Map<string | undefined, string | undefined>()
  return connections.filter(({ sourceId, targetId }) => {
    if (parents.has(targetId)) return false
    for (let at = sourceId; at !== undefined; at = parents.get(at)) if (at === targetId) return false
    parents.set(targetId, sourceId)
    return true
  })
}

/** The nodes that each node leads to, in their order. */
export function diagramChildren<Point extends DiagramPoint>(
  nodes: readonly Point[],
  connections: readonly DiagramConnection[],
): (node: Point) => readonly Point[] {
  const byId = new Map(nodes.flatMap((node) => (node.id ? [[node.id, node] as const] : [])))
  const lists = new Map<string, Point[]>()
  for (const { sourceId, targetId } of inOrder(connections)) {
    const target = byId.get(targetId ?? '')
    if (!sourceId || !target) continue
    const list = lists.get(sourceId) ?? []
    if (!list.includes(target)) lists.set(sourceId, [...list, target])
  }
  return ({ id }) => lists.get(id ?? '') ?? []
}

/** The nodes that no connection leads to. */
export function topNodes<Point extends DiagramPoint>(
  nodes: readonly Point[],
  connections: readonly DiagramConnection[],
): Point[] {
  const targets = new Set(connections.map(({ targetId }) => targetId))
  return nodes.filter(({ id }) => id && !targets.has(id))
}

/** Whether following the connections leads round through all nodes and back. */
export function isSimpleCycle(nodes: readonly DiagramPoint[], connections: readonly DiagramConnection[]): boolean {
  if (nodes.length < 3 || connections.length !== nodes.length) return false
  const next = new Map(connections.map(({ sourceId, targetId }) => [sourceId, targetId]))
  const targets = new Set(next.values())
  if (next.size !== nodes.length || targets.size !== nodes.length) return false
  const met = new Set<string>()
  for (let id = nodes[0]!.id; id && !met.has(id); id = next.get(id)) met.add(id)
  return met.size === nodes.length
}
