import { serializeXmlString } from '@/ooxml'
import { type DrawingmlSmartArtAppearance, writeSmartArtAppearanceAttributes } from '../style/appearance'
import {
  APPLICATION_EXTENSION,
  type DrawingmlDiagramApplication,
  type DrawingmlDiagramData,
  type DrawingmlDiagramNode,
  textOf,
} from './diagram-data'
import {
  attributeOf,
  childOf,
  childrenOf,
  createElement,
  find,
  findAll,
  insertInOrder,
  QUARNEL_DRAWING_NS,
  relationshipOf,
  remove,
} from './diagram-xml'
import { drawingmlDiagramModelId } from './model-id'
import { type DiagramSemanticTree, drawingmlDiagramSemanticTree } from './outline'
import {
  clearFormat,
  createNodePoint,
  setLayoutVariable,
  setPicture,
  updateDrawingmlDiagramNodeText,
  writeFormat,
  writeProperties,
} from './point-writer'
import { rewriteStructure } from './structure-writer'

export interface DiagramSynchronization {
  /** Only these nodes' texts are written; without it those of all. */
  readonly textNodeIds?: readonly string[]
  readonly formattedNodeIds?: readonly string[]
  /** Clears what the formatted nodes had before. */
  readonly resetFormatting?: boolean
  readonly application?: DrawingmlDiagramApplication
  /** Drops what the data no longer holds, and writes the order anew. */
  readonly removeMissing?: boolean
  /** Attributes of the document's point, such as the layout in use. */
  readonly documentProperties?: Readonly<Record<string, string>>
  /** Stores a new picture and gives the data part's relationship to it, so that other programs show it too. */
  readonly relatePicture?: (source: string) => string
}

/** Brings a data part in line with the data, and leaves alone what nobody changed. Says whether anything is different. */
export function synchronizeDrawingmlDiagramData(
  element: Element,
  data: DrawingmlDiagramData,
  options: DiagramSynchronization = {},
): boolean {
  const model = find(element, 'dgm:dataModel') ?? element
  const points = childOf(model, 'dgm:ptLst') ?? model.insertBefore(createElement(model, 'dgm:ptLst'), model.firstChild)
  if (!childOf(model, 'dgm:cxnLst')) {
    insertInOrder(model, createElement(model, 'dgm:cxnLst'), ['dgm:bg', 'dgm:whole', 'dgm:extLst'])
  }
  const byId = new Map(childrenOf(points, 'dgm:pt').map((point) => [attributeOf(point, 'modelId') ?? '', point]))
  const tree = drawingmlDiagramSemanticTree(data) as DiagramSemanticTree<DrawingmlDiagramNode>
  const { textNodeIds, formattedNodeIds = [], resetFormatting, application, documentProperties = {} } = options
  let isChanged = false
  for (const node of tree.nodes) {
    const modelId = drawingmlDiagramModelId(node.id)
    let point = byId.get(modelId)
    if (!point) {
      point = createNodePoint(model, node, modelId)
      points.appendChild(point)
      byId.set(modelId, point)
      isChanged = true
    } else if (node.text !== undefined && (!textNodeIds || textNodeIds.includes(node.id))) {
      if (textOf(childOf(point, 'dgm:t')) !== node.text) {
        updateDrawingmlDiagramNodeText(model, modelId, node.text)
        isChanged = true
      }
    }
    if (formattedNodeIds.includes(node.id)) {
      if (resetFormatting && clearFormat(point)) isChanged = true
      if (writeFormat(point, node)) isChanged = true
    }
    if (node.hierarchyBranch && setLayoutVariable(point, 'dgm:hierBranch', node.hierarchyBranch)) isChanged = true
    if (writePicture(point, node, options.relatePicture)) isChanged = true
  }
  if (application && storeApplication(model, application)) isChanged = true
  const direction = data.direction
  if (options.removeMissing) {
    const document = rewriteStructure(model, tree, documentProperties)
    if (direction) setLayoutVariable(document, 'dgm:dir', direction)
    return true
  }
  const document = childrenOf(points, 'dgm:pt').find((point) => attributeOf(point, 'type') === 'doc')
  if (document && direction && setLayoutVariable(document, 'dgm:dir', direction)) isChanged = true
  return (document && writeProperties(document, documentProperties)) || isChanged
}

const SOURCE = 'pictureSource'

/** Puts a node's new picture into its shape, or takes away one that it no longer has. */
function writePicture(
  point: Element,
  { pictureSource = '', pictureRelationshipId }: DrawingmlDiagramNode,
  relate: DiagramSynchronization['relatePicture'],
): boolean {
  const source = relate ? '' : pictureSource
  const isNoted = (point.getAttributeNS(QUARNEL_DRAWING_NS, SOURCE) ?? '') === source
  if (!isNoted && source) point.setAttributeNS(QUARNEL_DRAWING_NS, `quarnel:${SOURCE}`, source)
  else if (!isNoted) point.removeAttributeNS(QUARNEL_DRAWING_NS, SOURCE)
  const shown = relationshipOf(find(point, 'a:blip'), 'embed')
  const isGone = !pictureSource && !pictureRelationshipId && shown !== undefined
  if (isGone || (relate && pictureSource)) setPicture(point, isGone ? undefined : relate!(pictureSource))
  return !isNoted || isGone || Boolean(relate && pictureSource)
}

function storeApplication(model: Element, record: DrawingmlDiagramApplication): boolean {
  const list = childOf(model, 'dgm:extLst')
  const old = childrenOf(list, 'a:ext').find((one) => attributeOf(one, 'uri') === APPLICATION_EXTENSION)
  const before = old && serializeXmlString(old)
  if (old) remove(old)
  const {
    owned,
    appearance = {} as DrawingmlSmartArtAppearance,
    layoutId,
    colorDefinitionId,
    quickStyleDefinitionId,
  } = record
  const stored = writeSmartArtAppearanceAttributes(appearance)
  if (!owned && stored.length === 0) {
    if (list && childrenOf(list).length === 0) remove(list)
    return before !== undefined
  }
  const attributes = {
    editable: owned ? '1' : undefined,
    layout: layoutId,
    colorsDef: colorDefinitionId,
    styleDef: quickStyleDefinitionId,
    ...Object.fromEntries(stored),
  }
  const extension = createElement(model, 'a:ext', { uri: APPLICATION_EXTENSION })
  extension.appendChild(createElement(model, 'quarnel:smartArt', attributes))
  const target = list ?? model.appendChild(createElement(model, 'dgm:extLst'))
  target.appendChild(extension)
  return serializeXmlString(extension) !== before
}

/** Takes away the references to a drawing that no longer fits, and gives the ids of their relationships. */
export function removeDrawingmlDiagramDrawingCacheReference(root: Element): string[] {
  return findAll(root, 'dataModelExt').map((reference) => {
    const extension = reference.parentNode as Element
    const list = extension.parentNode as Element | null
    const gone = extension.localName === 'ext' ? extension : reference
    remove(gone)
    if (list?.localName === 'extLst' && childrenOf(list).length === 0) remove(list)
    return attributeOf(reference, 'relId') ?? ''
  })
}
