/*
 * Rebuilds a diagram model's point and connection lists in place from a semantic tree. Old parent
 * connections are indexed by their target, so a node that stays keeps its connection's id and
 * transition points even under a new parent. That index also decides whether presentation points
 * survive. Both lists are replaced only at the end, once the new connections have added any
 * transition points they lack.
 */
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
 * A connection without a type counts as a parent link, just like an explicit "parOf".
 */
const PARENT_KINDS = [undefined, 'parOf']

/**
 * Keeps the points of the tree in its order, and joins them anew. What programs noted about the presentation of the nodes
 * that are still there stays, and so do the lines to them, since animations know both by name. Under other parents it no
 * longer fits and goes, unless it holds pictures or sizes set by hand. Gives the document's point.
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
  const edges = tree.edges.map(({ sourceId, targetId, order }) => ({
    srcId: sourceId === tree.documentId ? idOf(document) : drawingmlDiagramModelId(sourceId),
    destId: drawingmlDiagramModelId(targetId),
    order,
  }))
  const known = new Map(
    connections.children
      .filter(({ attributes }) => PARENT_KINDS.includes(attributes.type))
      .map(({ attributes }) => [attributes.destId, attributes]),
  )
  // A node without an old parent link falls back to its new parent, so additions don't count as
  // moves, and neither does a new order among siblings. Going from parent A to parent C does.
  const isMoved = edges.some(({ srcId, destId }) => (known.get(destId)?.srcId ?? srcId) !== srcId)
  const isPresented = hasLook || (isSameLayout && !isMoved)
  const transitions = new Set(
    edges.flatMap(({ destId }) => [known.get(destId)?.parTransId, known.get(destId)?.sibTransId]),
  )
  // Transitions live as long as a remaining edge names them, and other ordinary points as long as
  // the tree has their node. A presentation point without an owner, or owned by the document,
  // stays whenever presentation is kept.
  const isGone = (point: EditableElement) => {
    const type = typeOf(point)
    if (type !== 'pres') return !(TRANSITIONS.includes(type) ? transitions : kept).has(idOf(point))
    const owner = attributeOf(point.child('dgm:prSet'), 'presAssocID')
    return !isPresented || Boolean(owner && owner !== idOf(document) && !kept.has(owner) && !transitions.has(owner))
  }
  const gone = new Set(all.filter((point) => point !== document && isGone(point)))
  const goneIds = new Set([...gone].map(idOf))
  const byId = new Map(all.map((point) => [idOf(point), point]))
  // The document comes first, then the nodes in tree order. Each node must already have its point
  // in the list, since none is created here.
  const content = new Set([document, ...[...kept].map((id) => byId.get(id)!)])
  const others = points.children.filter((point) => !gone.has(point) && !content.has(point))

  const left = connections.children.filter((connection) => {
    const ends = ['srcId', 'destId'].map((name) => attributeOf(connection, name) ?? '')
    const isPresentation = /^pres(?:Par)?Of$/.test(attributeOf(connection, 'type') ?? '')
    return isPresented && isPresentation && !ends.some((id) => goneIds.has(id))
  })
  const joined = edges.map(({ srcId, destId, order }) => {
    const old = known.get(destId)
    const modelId = old?.modelId ?? drawingmlDiagramModelId(`cxn:${srcId}>${destId}`)
    const transition = (type: string, name: string | undefined) => {
      // An id whose point is lost is used again for the new point. Without one, the prefix "par:"
      // or "sib:" keeps the two ids of a connection apart.
      if (name && byId.has(name)) return name
      const id = name ?? drawingmlDiagramModelId(`${type.slice(0, 3)}:${modelId}`)
      others.push(createPoint({ modelId: id, type, cxnId: modelId }))
      return id
    }
    const parTransId = transition('parTrans', old?.parTransId)
    const sibTransId = transition('sibTrans', old?.sibTransId)
    const attributes = { modelId, srcId, destId, srcOrd: order, destOrd: 0, parTransId, sibTransId }
    return newEditableElement('dgm:cxn', attributes)
  })
  // Must follow the mapping above, which still appends to the other points.
  points.setChildren([...content, ...others])
  connections.setChildren([...left, ...joined])
  return document
}
