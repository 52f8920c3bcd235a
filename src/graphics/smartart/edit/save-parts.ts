import { type EditableElement, EditablePart, type PackageEditor, RelationshipTypes } from '@/ooxml'
import { isEqual } from '@/schema'
import { drawingmlOfficeSmartArtColorsXml } from '../catalog/color-xml'
import { drawingmlOfficeSmartArtQuickStyleXml } from '../catalog/quick-style-xml'
import type { DrawingmlColorOptions } from '../style/color-element'
import { referToDrawing, synchronizeDrawingmlDiagramData } from '../model/data-writer'
import { type DrawingmlDiagramData, type DrawingmlDiagramNode, parseDrawingmlDiagramData } from '../model/diagram-data'
import { drawingmlDiagramSemanticTree } from '../model/outline'
import { NODE_FORMAT_KEYS } from './node-format'
import {
  drawingmlSmartArtApplicationData,
  drawingmlSmartArtDocumentProperties,
  drawingmlSmartArtLayoutXml,
  newDiagramData,
} from './package-parts'
import type { DrawingmlSmartArt } from './smart-art'

const TYPES = 'application/vnd.openxmlformats-officedocument.drawingml'

/** Relationship, name of the file, content type. */
const PARTS = {
  data: ['diagramData', 'data', `${TYPES}.diagramData+xml`],
  layout: ['diagramLayout', 'layout', `${TYPES}.diagramLayout+xml`],
  quickStyle: ['diagramQuickStyle', 'quickStyle', `${TYPES}.diagramStyle+xml`],
  colors: ['diagramColors', 'colors', `${TYPES}.diagramColors+xml`],
  drawing: [RelationshipTypes.DiagramDrawing, 'drawing', 'application/vnd.ms-office.drawingml.diagramDrawing+xml'],
} as const
type PartName = keyof typeof PARTS

/** A diagram with the ids of the relationships to its parts. One that was never saved has none. */
export interface SavedSmartArt extends DrawingmlSmartArt {
  readonly relationships?: { readonly [name in PartName]?: string | undefined }
  /** The data part that it came from. */
  readonly dataPath?: string | undefined
  /** That part itself, where it is in another document. It refers to no other parts. */
  readonly dataMarkup?: string | undefined
}

/** The part of a document that shows a diagram, while it is being saved. */
export interface SmartArtOwner {
  readonly editor: PackageEditor
  /** Where new parts go, such as "word/diagrams". */
  readonly folder: string
  /** The part that a relationship of the owner leads to. */
  partOf(id: string | undefined): string | undefined
  relate(type: string, path: string): string
  /** A relationship of the data part to a picture. */
  relatePicture(path: string, source: string): string
  /** What the diagram looks like, for programs that don't lay it out themselves. */
  writeDrawing(path: string): string
  /** What the colours of the theme look like, to see which of them people have changed. */
  readonly colors?: DrawingmlColorOptions
  /** For documents of the strict dialect: texts of parts with the usual namespaces, and back. */
  load?(path: string): string | undefined
  inDialect?(text: string): string
}

/** Writes the parts of a diagram that is new, copied or changed, and gives the ids by which a frame refers to them. */
export function saveSmartArt(owner: SmartArtOwner, wanted: SavedSmartArt, old: SavedSmartArt | undefined) {
  const { colorDefinitionId: colors = 'accent1_2', quickStyleDefinitionId: style = 'simple1' } = wanted.appearance
  const ids = old?.relationships ?? {}
  const put = (name: PartName, write: (path: string) => string) => putPart(owner, name, ids[name], write)
  /** A definition that still counts stays as it is. */
  const putUnless = (isSame: boolean | undefined, name: PartName, write: () => string) =>
    isSame && owner.partOf(ids[name]) !== undefined ? ids[name]! : put(name, write)
  const isSame = (key: 'colorDefinitionId' | 'quickStyleDefinitionId') =>
    old && old.appearance[key] === wanted.appearance[key]
  const drawing = put('drawing', (path) => owner.writeDrawing(path))
  return {
    'r:dm': put('data', (path) => writeData(owner, path, wanted, old, drawing)),
    'r:lo': putUnless(old && old.layout.uniqueId === wanted.layout.uniqueId, 'layout', () =>
      drawingmlSmartArtLayoutXml(wanted),
    ),
    'r:qs': putUnless(
      isSame('quickStyleDefinitionId'),
      'quickStyle',
      () => drawingmlOfficeSmartArtQuickStyleXml(style) ?? drawingmlOfficeSmartArtQuickStyleXml('simple1')!,
    ),
    'r:cs': putUnless(
      isSame('colorDefinitionId'),
      'colors',
      () => drawingmlOfficeSmartArtColorsXml(colors) ?? drawingmlOfficeSmartArtColorsXml('accent1_2')!,
    ),
  }
}

/** Writes only what the diagram looks like, as after a change of its size. */
export function saveSmartArtDrawing(owner: SmartArtOwner, { relationships }: SavedSmartArt): void {
  const { drawing } = relationships ?? {}
  if (drawing !== undefined) putPart(owner, 'drawing', drawing, (path) => owner.writeDrawing(path))
}

/** Writes a part in the place of an old one, or a new part; gives the relationship to it. */
function putPart(owner: SmartArtOwner, kind: PartName, old: string | undefined, write: (path: string) => string) {
  const { editor, folder, inDialect = (text) => text } = owner
  const known = owner.partOf(old)
  if (known !== undefined) {
    editor.write(known, inDialect(write(known)))
    return old!
  }
  const [type, name, contentType] = PARTS[kind]
  const path = editor.freePath(`${folder}/${name}%.xml`)
  editor.add({ path, contentType, content: '' })
  editor.write(path, inDialect(write(path)))
  return owner.relate(type, path)
}

const formatOf = (node: DrawingmlDiagramNode | undefined) => NODE_FORMAT_KEYS.map((key) => node?.[key])
const outlineOf = (data: DrawingmlDiagramData) => drawingmlDiagramSemanticTree(data).edges

function writeData(
  owner: SmartArtOwner,
  path: string,
  wanted: SavedSmartArt,
  old: SavedSmartArt | undefined,
  drawingId: string,
): string {
  const source = sourceOf(owner, path, wanted)
  const relatePicture = (picture: string) => owner.relatePicture(path, picture)
  const part = source ?? newDiagramData(wanted, relatePicture)
  if (source) {
    const { data } = wanted
    const was = parseDrawingmlDiagramData(source.root, owner.colors)
    const byId = new Map((old?.data ?? was).nodes?.map((node) => [node.id, node]))
    const formatted = data.nodes?.filter((node) => !isEqual(formatOf(node), formatOf(byId.get(node.id)))) ?? []
    const isReset = formatted.some((node) =>
      NODE_FORMAT_KEYS.some((key) => node[key] === undefined && byId.get(node.id)?.[key] !== undefined),
    )
    // Gradients and colours of the theme are more than a node tells, and stay unless others were chosen.
    const isNew = (node: DrawingmlDiagramNode) => (key: keyof DrawingmlDiagramNode) =>
      isReset || !isEqual(node[key], byId.get(node.id)?.[key])
    const newLookOf = (node: DrawingmlDiagramNode): Partial<DrawingmlDiagramNode> =>
      Object.fromEntries(NODE_FORMAT_KEYS.filter(isNew(node)).map((key) => [key, node[key]]))
    const [now, then] = [wanted, old ?? wanted].map(drawingmlSmartArtDocumentProperties)
    const hasNewLook = old !== undefined && !isEqual(wanted.appearance, old.appearance)
    synchronizeDrawingmlDiagramData(source.root, data, {
      relatePicture,
      formats: new Map(formatted.flatMap((node) => (node.id ? [[node.id, newLookOf(node)]] : []))),
      resetFormatting: isReset,
      removeMissing: !isEqual(outlineOf(data), outlineOf(was)) || now!.loTypeId !== then!.loTypeId,
      documentProperties: Object.fromEntries(Object.entries(now!).filter(([name, value]) => then![name] !== value)),
      ...(hasNewLook && { application: drawingmlSmartArtApplicationData(wanted) }),
    })
  }
  referToDrawing(part.root, drawingId)
  return part.write()
}

/** The data part that a diagram came from. A copy takes over its pictures and links. */
function sourceOf(
  owner: SmartArtOwner,
  path: string,
  { dataPath, dataMarkup, data }: SavedSmartArt,
): EditablePart | undefined {
  const { editor } = owner
  const isOurs = (markup: string) => data.nodes?.some(({ id }) => id && markup.includes(`modelId="${id}"`))
  if (dataMarkup && isOurs(dataMarkup)) return new EditablePart(dataMarkup)
  const text = dataPath === undefined ? undefined : owner.load ? owner.load(dataPath) : editor.text(dataPath)
  // What was pasted from another document may name a part of this one by chance.
  if (dataPath === undefined || !text || !isOurs(text)) return undefined
  const part = new EditablePart(text)
  if (path === dataPath) return part
  const ids = new Map(
    editor
      .relationships(dataPath)
      .map(({ id, type, target, isExternal, partPath }) => [
        id,
        editor.relate(path, type, partPath ?? target, isExternal),
      ]),
  )
  takeOver(part.root, ids)
  return part
}

function takeOver(element: EditableElement, ids: ReadonlyMap<string, string>): void {
  for (const [name, id] of Object.entries(element.attributes)) {
    if (name.startsWith('r:') && ids.has(id)) element.set(name, ids.get(id))
  }
  for (const child of element.children) takeOver(child, ids)
}
