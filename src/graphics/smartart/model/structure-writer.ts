import { type EditableElement, newEditableElement } from '@/ooxml'
import type { DrawingmlDiagramNode } from './diagram-data'
import { attributeOf, find } from './diagram-xml'
import { drawingmlDiagramModelId } from './model-id'
import type { DiagramSemanticTree } from './outline'
import { createPoint } from './point-writer'

const TRANSITIONS = ['parTrans', 'sibTrans']

const typeOf = (point: EditableElement) => point.attributes.type ?? ''
const idOf = (point: EditableElement) => point.attributes.modelId ?? ''

/**
 * Keeps the points of the tree in its order, and joins them anew. What programs noted about the presentation goes, since
 * it no longer fits; where it holds pictures or sizes set by hand, that of the nodes that are still there stays. Gives the document's point.
 */
export function rewriteStructure(
  model: EditableElement,
  tree: DiagramSemanticTree<DrawingmlDiagramNode>,
  isSameLayout: boolean,
): EditableElement {
  const points = model.ensure('dgm:ptLst')
  const connections = model.ensure('dgm:cxnLst')
  const all = points.all('dgm:pt')
  const document =
    all.find((point) => typeOf(point) === 'doc') ??
    createPoint({ modelId: drawingmlDiagramModelId(tree.documentId), type: 'doc' })
  const hasSize = (point: EditableElement) =>
    Object.keys(point.child('dgm:prSet')?.attributes ?? {}).some((name) => name.startsWith('cust'))
  const hasLook = all.some(
    (point) => typeOf(point) === 'pres' && (find(point, 'a:blip') || (isSameLayout && hasSize(point))),
  )
  const kept = new Set(tree.nodes.map(({ id }) => drawingmlDiagramModelId(id)))
  const isGone = (point: EditableElement) => {
    const type = typeOf(point)
    if (type !== 'pres') return TRANSITIONS.includes(type) || !kept.has(idOf(point))
    const owner = attributeOf(point.child('dgm:prSet'), 'presAssocID')
    return !hasLook || Boolean(owner && owner !== idOf(document) && !kept.has(owner))
  }
  const gone = new Set(all.filter((point) => point !== document && isGone(point)))
  const goneIds = new Set([...gone].map(idOf))
  const byId = new Map(all.map((point) => [idOf(point), point]))
  const content = new Set([document, ...[...kept].map((id) => byId.get(id)!)])
  const others = points.children.filter((point) => !gone.has(point) && !content.has(point))

  const left = connections.children.filter((connection) => {
    const ends = ['srcId', 'destId'].map((name) => attributeOf(connection, name) ?? '')
    const isPresentation = /^pres(?:Par)?Of$/.test(attributeOf(connection, 'type') ?? '')
    return hasLook && isPresentation && !ends.some((id) => goneIds.has(id))
  })
  const joined = tree.edges.map(({ sourceId, targetId, order }) => {
    const srcId = sourceId === tree.documentId ? idOf(document) : drawingmlDiagramModelId(sourceId)
    const destId = drawingmlDiagramModelId(targetId)
    const modelId = drawingmlDiagramModelId(`cxn:${srcId}>${destId}`)
    const [parTransId, sibTransId] = ['par', 'sib'].map((kind) => drawingmlDiagramModelId(`${kind}:${modelId}`))
    others.push(
      createPoint({ modelId: parTransId, type: 'parTrans', cxnId: modelId }),
      createPoint({ modelId: sibTransId, type: 'sibTrans', cxnId: modelId }),
    )
    const attributes = { modelId, srcId, destId, srcOrd: order, destOrd: 0, parTransId, sibTransId }
    return newEditableElement('dgm:cxn', attributes)
  })
  points.setChildren([...content, ...others])
  connections.setChildren([...left, ...joined])
  return document
}
