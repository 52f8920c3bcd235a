/** A point of a diagram's data. Types "doc", "pres", "parTrans" and "sibTrans" hold no content of their own. */
export interface DiagramPoint {
  readonly id?: string
  readonly type?: string
  readonly text?: string
  readonly pictureSource?: string
  readonly presentationName?: string
}

export interface DiagramConnection {
  readonly id?: string
  readonly type?: string
  readonly sourceId?: string
  readonly targetId?: string
  readonly sourceOrder?: number
}

export interface DiagramData<Point extends DiagramPoint = DiagramPoint> {
  readonly nodes?: readonly Point[]
  readonly connections?: readonly DiagramConnection[]
  /** "rev" from right to left. */
  readonly direction?: string
}

/** The content of a diagram as a tree below one document node. */
export interface DiagramSemanticTree<Point extends DiagramPoint = DiagramPoint> {
  readonly documentId: string
  readonly nodes: readonly (Point & { readonly id: string })[]
  /** One for each node, in the order of the nodes; `order` counts the children of a source from 0. */
  readonly edges: readonly { readonly sourceId: string; readonly targetId: string; readonly order: number }[]
}

const WITHOUT_CONTENT = ['doc', 'pres', 'parTrans', 'sibTrans']
const hasContent = ({ type }: DiagramPoint) => !WITHOUT_CONTENT.includes(type ?? '')

/** Whether a connection makes its target a child of its source. */
function isHierarchical({ type }: DiagramConnection): boolean {
  return !type || type === 'parOf' || /\b(?:asst|assist|assistant)\b/i.test(type)
}

/** The content of a diagram in the order in which a reader sees it: each node before its children. */
export function drawingmlDiagramVisualNodes<Point extends DiagramPoint>(
  points: readonly Point[],
  connections: readonly DiagramConnection[] = [],
): readonly Point[] {
  const withContent = points.filter(hasContent)
  const content = withContent.length ? withContent : points
  const byId = new Map(content.flatMap((point) => (point.id ? [[point.id, point] as const] : [])))
  const heads = points.flatMap(({ id, type }) => (type === 'doc' && id ? [id] : []))
  if (!heads.length || !byId.size) return content
  const targetsOf = new Map<string, string[]>()
  const ordered = connections.toSorted((a, b) => (a.sourceOrder ?? Infinity) - (b.sourceOrder ?? Infinity) || 0)
  for (const connection of ordered) {
    const { sourceId, targetId } = connection
    if (!sourceId || !targetId || !byId.has(targetId) || !isHierarchical(connection)) continue
    const targets = targetsOf.get(sourceId)
    if (targets) targets.push(targetId)
    else targetsOf.set(sourceId, [targetId])
  }

  const walked: Point[] = []
  const seen = new Set<string>()
  const walk = (ids: readonly string[]) => {
    const waiting = ids.toReversed()
    while (waiting.length) {
      const id = waiting.pop()!
      if (seen.has(id)) continue
      seen.add(id)
      walked.push(byId.get(id)!)
      waiting.push(...(targetsOf.get(id) ?? []).toReversed())
    }
  }
  for (const head of heads) walk(targetsOf.get(head) ?? [])
  if (!walked.length) return content
  for (const point of content) {
    if (point.id) walk([point.id])
    else walked.push(point)
  }
  return walked
}

export function drawingmlDiagramSemanticTree<Point extends DiagramPoint>(
  { nodes: points = [], connections = [] }: DiagramData<Point>,
  givenDocumentId = points.find(({ type }) => type === 'doc')?.id,
): DiagramSemanticTree<Point> {
  const nodes = drawingmlDiagramVisualNodes(points, connections).filter(
    (point): point is Point & { readonly id: string } => Boolean(point.id) && hasContent(point),
  )
  const ids = new Set(nodes.map(({ id }) => id))
  const documentId = givenDocumentId ?? `${nodes[0]?.id ?? 'diagram'}:doc`
  const parents = new Map<string, string>()
  for (const connection of connections) {
    const { sourceId, targetId } = connection
    const isLink = sourceId && targetId && sourceId !== targetId && ids.has(sourceId) && ids.has(targetId)
    if (isLink && isHierarchical(connection) && !parents.has(targetId)) parents.set(targetId, sourceId)
  }
  const counts = new Map<string, number>()
  const edges = nodes.map(({ id }) => {
    const sourceId = parents.get(id) ?? documentId
    const order = counts.get(sourceId) ?? 0
    counts.set(sourceId, order + 1)
    return { sourceId, targetId: id, order }
  })
  return { documentId, nodes, edges }
}
