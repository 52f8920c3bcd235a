import {
  type DrawingmlDiagramData,
  type DrawingmlDiagramNode,
  drawingmlDiagramSemanticTree,
  type DrawingmlSmartArt,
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
import type { PptxDiagramElement } from '@/presentation/model'
import { isEqual } from '../edit/equality'
import type { EditableElement } from '../xml/editable'
import { descendant } from '../xml/element'
import { withIds } from './copy-part'
import { nextPath } from './media'
import type { PartWriter } from './part-writer'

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

const artOf = ({ diagram, diagramLayout, appearance }: Partial<PptxDiagramElement>): DrawingmlSmartArt => ({
  data: diagram ?? { points: [] },
  layout: diagramLayout ?? {},
  appearance: appearance ?? {},
})

/** Writes a diagram that is new, copied or changed. `drawing` gives the markup of what it looks like. */
export function writeDiagram(
  node: EditableElement,
  wanted: PptxDiagramElement,
  found: Partial<PptxDiagramElement>,
  part: PartWriter,
  drawing: (path: string) => string,
): void {
  const isOwn = found.diagramPath !== undefined && found.diagramPath === wanted.diagramPath
  const isSame =
    isOwn &&
    isEqual(found.diagram, wanted.diagram) &&
    isEqual(found.diagramLayout, wanted.diagramLayout) &&
    isEqual(found.appearance, wanted.appearance)
  if (isSame) {
    // Another size changes only how it is drawn.
    const isDrawnAnew = !isEqual(found.diagramDrawingElements, wanted.diagramDrawingElements)
    if (isDrawnAnew && found.diagramDrawingRelId) putPart(part, DRAWING, found.diagramDrawingRelId, drawing)
    return
  }
  if (!wanted.diagram) return
  const old = isOwn ? found : undefined
  const art = artOf(wanted)
  const was = old && artOf(old)
  const { colorDefinitionId: colors = 'accent1_2', quickStyleDefinitionId: style = 'simple1' } = art.appearance
  const isSameLook = (key: 'colorDefinitionId' | 'quickStyleDefinitionId') =>
    was?.appearance[key] === art.appearance[key]
  const drawingId = putPart(part, DRAWING, old?.diagramDrawingRelId, drawing)
  const ids = {
    'r:dm': putPart(part, DATA, old?.relId, (path) => writeData(part, path, wanted, was, drawingId)),
    'r:lo':
      was && was.layout.uniqueId === art.layout.uniqueId && old!.layoutRelId
        ? old!.layoutRelId
        : putPart(part, LAYOUT, old?.layoutRelId, () => drawingmlSmartArtLayoutXml(art)),
    'r:qs':
      was && isSameLook('quickStyleDefinitionId') && old!.quickStyleRelId
        ? old!.quickStyleRelId
        : putPart(
            part,
            STYLE,
            old?.quickStyleRelId,
            () => drawingmlOfficeSmartArtQuickStyleXml(style) ?? drawingmlOfficeSmartArtQuickStyleXml('simple1')!,
          ),
    'r:cs':
      was && isSameLook('colorDefinitionId') && old!.colorRelId
        ? old!.colorRelId
        : putPart(
            part,
            COLORS,
            old?.colorRelId,
            () => drawingmlOfficeSmartArtColorsXml(colors) ?? drawingmlOfficeSmartArtColorsXml('accent1_2')!,
          ),
  }
  const reference = descendant(node, 'dgm:relIds') as EditableElement | undefined
  for (const [attribute, id] of Object.entries(ids)) reference?.set(attribute, id)
}

/** Writes a part in the place of an old one, or a new part; gives the relationship to it. */
function putPart(
  part: PartWriter,
  { relationship, name, contentType }: PartKind,
  old: string | undefined,
  write: (path: string) => string,
): string {
  const { editor } = part.save
  const known = part.relationships.get(old ?? '')?.partPath
  if (known !== undefined) {
    editor.write(known, write(known))
    return old!
  }
  const path = nextPath(editor, `ppt/diagrams/${name}`, 'xml')
  editor.add({ path, contentType, content: '' })
  editor.write(path, write(path))
  return part.relate(relationship, path)
}

const formatOf = (node: DrawingmlDiagramNode | undefined) => NODE_FORMAT_KEYS.map((key) => node?.[key])
const outlineOf = (data: DrawingmlDiagramData) => drawingmlDiagramSemanticTree(data).edges

function writeData(
  part: PartWriter,
  path: string,
  wanted: PptxDiagramElement,
  old: DrawingmlSmartArt | undefined,
  drawingId: string,
): string {
  const art = artOf(wanted)
  const source = dataSource(part, path, wanted)
  const { editor, media } = part.save
  const relatePicture = (picture: string) => {
    const target = media.partOf(picture)
    return target === undefined ? editor.relate(path, 'image', picture, true) : editor.relate(path, 'image', target)
  }
  const document = parseXmlString(source ?? drawingmlSmartArtDataXml(art, { relatePicture }))
  const root = document.documentElement
  removeDrawingmlDiagramDrawingCacheReference(root)
  if (source !== undefined) {
    const { data } = art
    const was = parseDrawingmlDiagramData(root)
    const byId = new Map((old?.data ?? was).nodes?.map((node) => [node.id, node]))
    const formatted = data.nodes?.filter((node) => !isEqual(formatOf(node), formatOf(byId.get(node.id)))) ?? []
    const [now, then] = [art, old ?? art].map(drawingmlSmartArtDocumentProperties)
    const hasNewLook = old !== undefined && !isEqual(art.appearance, old.appearance)
    synchronizeDrawingmlDiagramData(root, data, {
      relatePicture,
      formattedNodeIds: formatted.flatMap(({ id }) => id ?? []),
      resetFormatting: formatted.some((node) =>
        NODE_FORMAT_KEYS.some((key) => node[key] === undefined && byId.get(node.id)?.[key] !== undefined),
      ),
      removeMissing: !isEqual(outlineOf(data), outlineOf(was)) || now!.loTypeId !== then!.loTypeId,
      documentProperties: Object.fromEntries(Object.entries(now!).filter(([name, value]) => then![name] !== value)),
      ...(hasNewLook && { application: drawingmlSmartArtApplicationData(art) }),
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
function dataSource(
  { save: { editor } }: PartWriter,
  path: string,
  { diagramPath, diagram }: PptxDiagramElement,
): string | undefined {
  const text = diagramPath === undefined ? undefined : editor.text(diagramPath)
  // What was pasted from another deck may name a part of this one by chance.
  const isOurs = diagram?.nodes?.some(({ id }) => id && text?.includes(`modelId="${id}"`))
  if (!isOurs || !text || diagramPath === undefined) return undefined
  if (path === diagramPath) return text
  const ids = editor
    .relationships(diagramPath)
    .map(
      ({ id, type, target, isExternal, partPath }) =>
        [id, editor.relate(path, type, partPath ?? target, isExternal)] as const,
    )
  return withIds(text, new Map(ids))
}
