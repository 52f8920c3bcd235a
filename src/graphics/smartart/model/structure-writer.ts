import { createPoint, writeProperties } from './point-writer'
import type { DrawingmlDiagramNode } from './diagram-data'
import { append, attributeOf, childOf, childrenOf, createElement, find, remove } from './diagram-xml'
import { drawingmlDiagramModelId } from './model-id'
import type { DiagramSemanticTree } from './outline'

const TRANSITIONS = ['parTrans', 'sibTrans']

/**
 * Keeps the points of the tree in its order, and joins them anew. What programs noted about the presentation goes, since
 * it no longer fits; where it holds pictures or sizes set by hand, that of the nodes that are still there stays. Gives the document's point.
 */
export function rewriteStructure(
  model: Element,
  tree: DiagramSemanticTree<DrawingmlDiagramNode>,
  documentProperties: Readonly<Record<string, string>>,
): Element {
  const points = childOf(model, 'dgm:ptLst')!
  const connections = childOf(model, 'dgm:cxnLst')!
  const typeOf = (point: Element) => attributeOf(point, 'type') ?? ''
  const idOf = (point: Element) => attributeOf(point, 'modelId') ?? ''
  const all = childrenOf(points, 'dgm:pt')
  let document = all.find((point) => typeOf(point) === 'doc')
  if (!document) {
    document = createPoint(model, { modelId: drawingmlDiagramModelId(tree.documentId), type: 'doc' })
    points.insertBefore(document, points.firstChild)
  }
  writeProperties(document, documentProperties)

  const isSameLayout = !documentProperties.loTypeId
  const hasSize = (point: Element) =>
    Array.from(childOf(point, 'dgm:prSet')?.attributes ?? []).some(({ name }) => name.startsWith('cust'))
  const hasLook = all.some(
    (point) => typeOf(point) === 'pres' && (find(point, 'a:blip') || (isSameLayout && hasSize(point))),
  )
  const kept = new Set(tree.nodes.map(({ id }) => drawingmlDiagramModelId(id)))
  const gone = all.filter((point) => {
    const type = typeOf(point)
    if (type === 'doc') return false
    if (type !== 'pres') return TRANSITIONS.includes(type) || !kept.has(idOf(point))
    const owner = attributeOf(childOf(point, 'dgm:prSet'), 'presAssocID')
    return !hasLook || Boolean(owner && owner !== idOf(document) && !kept.has(owner))
  })
  gone.forEach(remove)
  const goneIds = new Set(gone.map(idOf))

  const byId = new Map(childrenOf(points, 'dgm:pt').map((point) => [idOf(point), point]))
  let last: Element = document
  for (const id of kept) {
    const point = byId.get(id)!
    if (last.nextSibling !== point) points.insertBefore(point, last.nextSibling)
    last = point
  }

  for (const connection of childrenOf(connections, 'dgm:cxn')) {
    const ends = ['srcId', 'destId'].map((name) => attributeOf(connection, name) ?? '')
    const isPresentation = /^pres(?:Par)?Of$/.test(attributeOf(connection, 'type') ?? '')
    if (!hasLook || !isPresentation || ends.some((id) => goneIds.has(id))) remove(connection)
  }
  for (const { sourceId, targetId, order } of tree.edges) {
    const srcId = sourceId === tree.documentId ? idOf(document) : drawingmlDiagramModelId(sourceId)
    const destId = drawingmlDiagramModelId(targetId)
    const modelId = drawingmlDiagramModelId(`cxn:${srcId}>${destId}`)
    const [parTransId, sibTransId] = ['par', 'sib'].map((kind) => drawingmlDiagramModelId(`${kind}:${modelId}`))
    append(
      points,
      createPoint(model, { modelId: parTransId, type: 'parTrans', cxnId: modelId }),
      createPoint(model, { modelId: sibTransId, type: 'sibTrans', cxnId: modelId }),
    )
    connections.appendChild(
      createElement(model, 'dgm:cxn', { modelId, srcId, destId, srcOrd: order, destOrd: 0, parTransId, sibTransId }),
    )
  }
  return document
}
