import {
  type DrawingmlDiagramData,
  type DrawingmlDiagramNode,
  drawingmlDiagramSemanticTree,
  drawingmlOfficeSmartArtColorsXml,
  drawingmlOfficeSmartArtQuickStyleXml,
  drawingmlSmartArtApplicationData,
  drawingmlSmartArtDataXml,
  drawingmlSmartArtDocumentProperties,
  drawingmlSmartArtLayoutXml,
  NODE_FORMAT_KEYS,
  parseDrawingmlDiagramData,
  removeDrawingmlDiagramDrawingCacheReference,
  synchronizeDrawingmlDiagramData,
} from '@/graphics/smartart'
import { parseXmlString, RelationshipTypes, serializeXmlString } from '@/ooxml'
import type { DrawingNode } from '@/word/model'
import type { PartWriter } from '../write/part-writer'
import { saysTheSame } from '../write/source'
import { type DiagramObject, diagramOf } from './diagram'
import { writeDiagramDrawing } from './diagram-drawing'

const TYPES = 'application/vnd.openxmlformats-officedocument.drawingml'

interface PartKind {
  readonly relationship: string
  readonly name: string
  readonly contentType: string
}

const DATA: PartKind = { relationship: 'diagramData', name: 'data', contentType: `${TYPES}.diagramData+xml` }
const LAYOUT: PartKind = { relationship: 'diagramLayout', name: 'layout', contentType: `${TYPES}.diagramLayout+xml` }
const STYLE: PartKind = {
  relationship: 'diagramQuickStyle',
  name: 'quickStyle',
  contentType: `${TYPES}.diagramStyle+xml`,
}
const COLORS: PartKind = { relationship: 'diagramColors', name: 'colors', contentType: `${TYPES}.diagramColors+xml` }
const DRAWING: PartKind = {
  relationship: RelationshipTypes.DiagramDrawing,
  name: 'drawing',
  contentType: 'application/vnd.ms-office.drawingml.diagramDrawing+xml',
}

/** The relationships by which a drawing refers to its diagram. */
export interface DiagramRelationships {
  readonly 'r:dm': string
  readonly 'r:lo': string
  readonly 'r:qs': string
  readonly 'r:cs': string
}

/** Writes a diagram that is new, copied or changed. `before` is the drawing as it was read. */
export function saveDiagram(
  part: PartWriter,
  node: DrawingNode,
  diagram: DiagramObject,
  before: DrawingNode | undefined,
): DiagramRelationships {
  const old = before?.id === node.id ? diagramOf(before) : undefined
  const { layout, appearance } = diagram
  const { colorDefinitionId: colors = 'accent1_2', quickStyleDefinitionId: style = 'simple1' } = appearance
  const isSame = (key: 'colorDefinitionId' | 'quickStyleDefinitionId') => old?.appearance[key] === appearance[key]
  const drawingId = putPart(part, DRAWING, old?.drawingRelId, (path) => writeDiagramDrawing(part, path, node))
  return {
    'r:dm': putPart(part, DATA, old?.relId, (path) => writeData(part, path, diagram, old, drawingId)),
    'r:lo': keptOr(
      part,
      LAYOUT,
      old && old.layout.uniqueId === layout.uniqueId ? diagram.layoutRelId : undefined,
      old?.layoutRelId,
      () => drawingmlSmartArtLayoutXml(diagram),
    ),
    'r:qs': keptOr(
      part,
      STYLE,
      isSame('quickStyleDefinitionId') ? diagram.quickStyleRelId : undefined,
      old?.quickStyleRelId,
      () => drawingmlOfficeSmartArtQuickStyleXml(style) ?? drawingmlOfficeSmartArtQuickStyleXml('simple1')!,
    ),
    'r:cs': keptOr(
      part,
      COLORS,
      isSame('colorDefinitionId') ? diagram.colorRelId : undefined,
      old?.colorRelId,
      () => drawingmlOfficeSmartArtColorsXml(colors) ?? drawingmlOfficeSmartArtColorsXml('accent1_2')!,
    ),
  }
}

/** A definition that still counts stays as it is. */
function keptOr(
  part: PartWriter,
  kind: PartKind,
  kept: string | undefined,
  old: string | undefined,
  write: () => string,
): string {
  return part.target(kept) === undefined ? putPart(part, kind, old, write) : kept!
}

/** The text with the namespaces of the document's dialect. */
const inDialect = ({ save }: PartWriter, text: string) =>
  save.isStrict
    ? text.replace(
        /(\sxmlns:\w+=")http:\/\/schemas\.openxmlformats\.org\/(drawingml|officeDocument)\/2006\//g,
        '$1http://purl.oclc.org/ooxml/$2/',
      )
    : text

/** Writes a part in the place of an old one, or a new part; gives the relationship to it. */
function putPart(
  part: PartWriter,
  { relationship, name, contentType }: PartKind,
  old: string | undefined,
  write: (path: string) => string,
): string {
  const { editor } = part.save
  const known = part.target(old)
  if (known !== undefined) {
    editor.write(known, inDialect(part, write(known)))
    return old!
  }
  const path = editor.freePath(`word/diagrams/${name}%.xml`)
  editor.add({ path, contentType, content: '' })
  editor.write(path, inDialect(part, write(path)))
  return editor.relate(part.path, relationship, path)
}

const formatOf = (node: DrawingmlDiagramNode | undefined) => NODE_FORMAT_KEYS.map((key) => node?.[key])
const outlineOf = (data: DrawingmlDiagramData) => drawingmlDiagramSemanticTree(data).edges

function writeData(
  part: PartWriter,
  path: string,
  diagram: DiagramObject,
  old: DiagramObject | undefined,
  drawingId: string,
): string {
  const source = sourceOf(part, path, diagram)
  const { editor, media } = part.save
  const relatePicture = (picture: string) =>
    picture.startsWith('data:')
      ? editor.relate(path, 'image', media.partOfData(picture))
      : /^\w+:/.test(picture)
        ? editor.relate(path, 'image', picture, true)
        : editor.relate(path, 'image', media.partOf(picture))
  const document = parseXmlString(source ?? drawingmlSmartArtDataXml(diagram, { relatePicture }))
  const root = document.documentElement
  removeDrawingmlDiagramDrawingCacheReference(root)
  if (source !== undefined) {
    const { data } = diagram
    const was = parseDrawingmlDiagramData(root)
    const byId = new Map((old?.data ?? was).nodes?.map((node) => [node.id, node]))
    const formatted = data.nodes?.filter((node) => !saysTheSame(formatOf(node), formatOf(byId.get(node.id)))) ?? []
    const [now, then] = [diagram, old ?? diagram].map(drawingmlSmartArtDocumentProperties)
    const hasNewLook = old !== undefined && !saysTheSame(diagram.appearance, old.appearance)
    synchronizeDrawingmlDiagramData(root, data, {
      relatePicture,
      formattedNodeIds: formatted.flatMap(({ id }) => id ?? []),
      resetFormatting: formatted.some((node) =>
        NODE_FORMAT_KEYS.some((key) => node[key] === undefined && byId.get(node.id)?.[key] !== undefined),
      ),
      removeMissing: !saysTheSame(outlineOf(data), outlineOf(was)) || now!.loTypeId !== then!.loTypeId,
      documentProperties: Object.fromEntries(Object.entries(now!).filter(([name, value]) => then![name] !== value)),
      ...(hasNewLook && { application: drawingmlSmartArtApplicationData(diagram) }),
    })
  }
  const xml = serializeXmlString(document)
  const end = xml.lastIndexOf('</')
  const list = xml.lastIndexOf('</dgm:extLst>')
  const extension =
    '<a:ext xmlns:a="http://schemas.openxmlformats.org/drawingml/2006/main" uri="http://schemas.microsoft.com/office/drawing/2008/diagram">' +
    `<dsp:dataModelExt xmlns:dsp="http://schemas.microsoft.com/office/drawing/2008/diagram" relId="${drawingId}" ` +
    'minVer="http://schemas.openxmlformats.org/drawingml/2006/diagram"/></a:ext>'
  return list >= 0
    ? xml.slice(0, list) + extension + xml.slice(list)
    : `${xml.slice(0, end)}<dgm:extLst>${extension}</dgm:extLst>${xml.slice(end)}`
}

/** The data part that a diagram came from. A copy takes over its pictures. */
function sourceOf(part: PartWriter, path: string, { partPath, data }: DiagramObject): string | undefined {
  const { editor, file } = part.save
  const text = partPath === undefined ? undefined : file.load(partPath)
  // What was pasted from another document may name a part of this one by chance.
  const isOurs = data.nodes?.some(({ id }) => id && text?.includes(`modelId="${id}"`))
  if (!isOurs || partPath === undefined) return undefined
  if (path === partPath) return text
  let copy = text!
  for (const { id, type, target, isExternal, partPath: linked } of file.loadRelationships(partPath)) {
    const next = editor.relate(path, type, linked ?? target, isExternal)
    copy = copy.replaceAll(`="${id}"`, `="\0${next}"`)
  }
  return copy.replaceAll('\0', '')
}
