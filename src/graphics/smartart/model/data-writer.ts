import { type EditableElement, newEditableElement } from '@/ooxml'
import { writeSmartArtAppearanceAttributes } from '../style/appearance'
import {
  APPLICATION_EXTENSION,
  type DrawingmlDiagramApplication,
  type DrawingmlDiagramData,
  type DrawingmlDiagramNode,
  textOf,
} from './diagram-data'
import { attributeOf, find } from './diagram-xml'
import { drawingmlDiagramModelId } from './model-id'
import { type DiagramSemanticTree, drawingmlDiagramSemanticTree } from './outline'
import {
  clearFormat,
  createNodePoint,
  setLayoutVariable,
  setPicture,
  writeFormat,
  writeProperties,
  writeText,
} from './point-writer'
import { rewriteStructure } from './structure-writer'

export interface DiagramSynchronization {
  /** What is new about the look of nodes, by their ids. */
  readonly formats?: ReadonlyMap<string, Partial<DrawingmlDiagramNode>>
  /** Clears what these nodes had before. */
  readonly resetFormatting?: boolean
  readonly application?: DrawingmlDiagramApplication
  /** Drops what the data no longer holds, and writes the order anew. */
  readonly removeMissing?: boolean
  /** Attributes of the document's point, such as the layout in use. */
  readonly documentProperties?: Readonly<Record<string, string>>
  /** Stores a new picture and gives the data part's relationship to it, so that other programs show it too. */
  readonly relatePicture: (source: string) => string
}

/** Brings the `dgm:dataModel` of a data part in line with the data, and leaves alone what nobody changed. */
export function synchronizeDrawingmlDiagramData(
  model: EditableElement,
  data: DrawingmlDiagramData,
  options: DiagramSynchronization,
): void {
  const points = model.ensure('dgm:ptLst')
  const byId = new Map(points.all('dgm:pt').map((point) => [attributeOf(point, 'modelId') ?? '', point]))
  const tree = drawingmlDiagramSemanticTree(data) as DiagramSemanticTree<DrawingmlDiagramNode>
  const { formats, resetFormatting, application, documentProperties = {} } = options
  const added: EditableElement[] = []
  for (const node of tree.nodes) {
    const modelId = drawingmlDiagramModelId(node.id)
    let point = byId.get(modelId)
    if (!point) {
      point = createNodePoint(node, modelId)
      added.push(point)
      byId.set(modelId, point)
    } else if (node.text !== undefined && textOf(point.child('dgm:t')) !== node.text) writeText(point, node.text)
    const format = formats?.get(node.id)
    if (format) {
      if (resetFormatting) clearFormat(point)
      writeFormat(point, format)
    }
    if (node.hierarchyBranch) setLayoutVariable(point, 'dgm:hierBranch', node.hierarchyBranch)
    writePicture(point, node, options.relatePicture)
  }
  if (added.length > 0) points.setChildren([...points.children, ...added])
  if (application) storeApplication(model, application)
  const document = options.removeMissing
    ? rewriteStructure(model, tree, !documentProperties.loTypeId)
    : points.child('dgm:pt', 'type', 'doc')
  if (!document) return
  if (data.direction) setLayoutVariable(document, 'dgm:dir', data.direction)
  writeProperties(document, documentProperties)
}

/** Puts a node's new picture into its shape, or takes away one that it no longer has. */
function writePicture(
  point: EditableElement,
  { pictureSource = '', pictureRelationshipId }: DrawingmlDiagramNode,
  relate: DiagramSynchronization['relatePicture'],
): void {
  point.set('quarnel:pictureSource', undefined)
  if (pictureSource) setPicture(point, relate(pictureSource))
  else if (!pictureRelationshipId && attributeOf(find(point, 'a:blip'), 'r:embed') !== undefined) {
    setPicture(point, undefined)
  }
}

function storeApplication(model: EditableElement, record: DrawingmlDiagramApplication): void {
  const { owned, appearance = {}, layoutId, colorDefinitionId, quickStyleDefinitionId } = record
  const stored = writeSmartArtAppearanceAttributes(appearance)
  const attributes = {
    editable: owned || undefined,
    layout: layoutId,
    colorsDef: colorDefinitionId,
    styleDef: quickStyleDefinitionId,
    ...Object.fromEntries(stored),
  }
  const isWorthIt = owned || stored.length > 0
  const extension = newEditableElement('a:ext', { uri: APPLICATION_EXTENSION }, [
    newEditableElement('quarnel:smartArt', attributes),
  ])
  putExtension(model, (one) => attributeOf(one, 'uri') === APPLICATION_EXTENSION, isWorthIt ? extension : undefined)
}

/** Names the part that shows what the diagram looks like, by the relationship of the document to it. */
export function referToDrawing(model: EditableElement, relationshipId: string): void {
  const reference = newEditableElement('dsp:dataModelExt', {
    relId: relationshipId,
    minVer: 'http://schemas.openxmlformats.org/drawingml/2006/diagram',
  })
  const extension = newEditableElement('a:ext', { uri: 'http://schemas.microsoft.com/office/drawing/2008/diagram' }, [
    reference,
  ])
  putExtension(model, (one) => one.child('dsp:dataModelExt') !== undefined, extension)
}

/** Puts an extension in the place of those of its kind, or takes them away. */
function putExtension(
  model: EditableElement,
  isSameKind: (extension: EditableElement) => boolean,
  extension: EditableElement | undefined,
): void {
  const others = model.child('dgm:extLst')?.children.filter((one) => !isSameKind(one)) ?? []
  const list = extension ? [...others, extension] : others
  if (list.length > 0) model.ensure('dgm:extLst').setChildren(list)
  else model.remove('dgm:extLst')
}
