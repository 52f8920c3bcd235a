import { EMU_PER_PIXEL, xmlChild, xmlChildren, type XmlElement, xmlShare } from '@/ooxml'
import { type DrawingmlColorOptions, resolveDrawingmlColorElement } from '../style/color-element'
import { type DrawingmlSmartArtAppearance, readSmartArtAppearanceAttributes } from '../style/appearance'
import { attributeOf, find, findAll, flagOf, numberOf, ownAttributeOf, present } from './diagram-xml'
import type { DiagramConnection, DiagramData, DiagramPoint } from './outline'

/** How the children of a member of an organisation chart stand below it. */
export type HierarchyBranch = 'std' | 'hang' | 'l' | 'r'

/** Sizes are in pixels; colours are six hexadecimal digits. */
export interface DrawingmlDiagramNode extends DiagramPoint {
  readonly fontSize?: number
  readonly bold?: boolean
  readonly fontFamily?: string
  readonly textColor?: string
  /** The content node that a point of type "pres" presents. */
  readonly presentationAssociationId?: string
  readonly styleLabel?: string
  readonly styleIndex?: number
  /** Another outline than the layout gives the shape. */
  readonly preset?: string
  readonly customScaleX?: number
  readonly customScaleY?: number
  /** How far people have moved the shape, in shares of its own size and of that of the one beside it. */
  readonly customShiftX?: number
  readonly customShiftY?: number
  readonly customNeighborX?: number
  readonly customNeighborY?: number
  /** How far people have turned the shape, in degrees. */
  readonly customRotation?: number
  /** The connection that a transition belongs to. */
  readonly connectionId?: string
  readonly hierarchyBranch?: HierarchyBranch
  /** Also "transparent". */
  readonly fillColor?: string
  readonly lineColor?: string
  readonly lineWidth?: number
  readonly placeholder?: boolean
  readonly pictureRelationshipId?: string
  /** Shares of the box. */
  readonly pictureFillRect?: { readonly [side in 'left' | 'top' | 'right' | 'bottom']?: number }
}

export interface DrawingmlDiagramConnection extends DiagramConnection {
  readonly targetOrder?: number
}

/** What the application has noted about a diagram that it made or changed. */
export interface DrawingmlDiagramApplication {
  readonly owned?: boolean
  readonly appearance?: DrawingmlSmartArtAppearance
  readonly layoutId?: string
  readonly colorDefinitionId?: string
  readonly quickStyleDefinitionId?: string
}

export interface DrawingmlDiagramData extends DiagramData<DrawingmlDiagramNode> {
  /** The texts of all points that have one. */
  readonly points: readonly string[]
  readonly connections?: readonly DrawingmlDiagramConnection[]
  /** "rev" for right to left. */
  readonly direction?: string
  readonly backgroundColor?: string
  readonly application?: DrawingmlDiagramApplication
}

/** The nodes whose texts a shape of a stored drawing shows, first to last. The shape is named as the point that presents them. */
export function nodesOfShape(
  { nodes = [], connections = [] }: DrawingmlDiagramData,
  shapeId: string | undefined,
): DrawingmlDiagramNode[] {
  return connections
    .filter(({ type, targetId }) => type === 'presOf' && targetId === shapeId)
    .toSorted((a, b) => (a.targetOrder ?? 0) - (b.targetOrder ?? 0))
    .flatMap(({ sourceId }) => nodes.find(({ id }) => id === sourceId) ?? [])
}

/** Marks the extension of a data part that holds the application's own record. */
export const APPLICATION_EXTENSION = '{3E6A1F52-7C0D-4B8E-9A47-5D21C8B06E93}'

/** Reads a diagram's content. Nothing in it can make this fail. */
export function parseDrawingmlDiagramData(
  element: XmlElement,
  options: DrawingmlColorOptions = {},
): DrawingmlDiagramData {
  const variables = findAll(element, 'dgm:presLayoutVars').find((one) => find(one, 'dgm:dir'))
  const nodes = findAll(element, 'dgm:pt')
    .map((point) => readPoint(point, options))
    .filter(({ id, text }) => id || text)
  const connections = findAll(element, 'dgm:cxn')
    .map(readConnection)
    .filter(({ id, sourceId, targetId }) => id || sourceId || targetId)
  const background = find(element, 'dgm:bg')
  const record = findAll(element, 'a:ext')
    .filter((extension) => attributeOf(extension, 'uri') === APPLICATION_EXTENSION)
    .map((extension) => xmlChild(extension, 'quarnel:smartArt'))[0]
  return present({
    points: nodes.flatMap(({ text }) => text || []),
    nodes: nodes.length > 0 ? nodes : undefined,
    connections: connections.length > 0 ? connections : undefined,
    direction: attributeOf(find(variables, 'dgm:dir'), 'val'),
    backgroundColor: resolveDrawingmlColorElement(colorElementOf(background), options),
    application: record && readApplication(record),
  })
}

function readPoint(point: XmlElement, options: DrawingmlColorOptions): DrawingmlDiagramNode {
  const properties = find(point, 'dgm:prSet')
  const run = find(point, 'a:rPr') ?? find(point, 'a:endParaRPr')
  const shape = xmlChild(point, 'dgm:spPr')
  const outline = find(shape, 'a:ln')
  const lineWidth = numberOf(outline, 'w')
  const latin = attributeOf(find(run, 'a:latin'), 'typeface')
  const fontSize = numberOf(run, 'sz')
  // Shapes that people have given several colours show the first of them when they are drawn anew.
  const fill = xmlChild(shape, 'a:solidFill') ?? xmlChild(shape, 'a:gradFill')
  const crop = find(point, 'a:fillRect')
  const side = (name: string) => xmlShare(attributeOf(crop, name))
  const sides = present({ left: side('l'), top: side('t'), right: side('r'), bottom: side('b') })
  const branch = attributeOf(find(properties, 'dgm:hierBranch'), 'val')
  const scale = (name: string) => xmlShare(attributeOf(properties, name))
  const turned = numberOf(properties, 'custAng')
  return present({
    id: attributeOf(point, 'modelId') || undefined,
    type: attributeOf(point, 'type') || undefined,
    text: textOf(xmlChild(point, 'dgm:t')) || undefined,
    fontSize: fontSize === undefined ? undefined : fontSize / 75,
    bold: flagOf(run, 'b'),
    fontFamily: latin && !latin.startsWith('+') ? latin : undefined,
    textColor: resolveDrawingmlColorElement(colorElementOf(xmlChild(run, 'a:solidFill')), options),
    presentationName: attributeOf(properties, 'presName') || undefined,
    presentationAssociationId: attributeOf(properties, 'presAssocID') || undefined,
    styleLabel: attributeOf(properties, 'styleLbl') ?? attributeOf(properties, 'presStyleLbl'),
    styleIndex: numberOf(properties, 'presStyleIdx'),
    customScaleX: scale('custScaleX'),
    customScaleY: scale('custScaleY'),
    customShiftX: scale('custLinFactX'),
    customShiftY: scale('custLinFactY'),
    customNeighborX: scale('custLinFactNeighborX'),
    customNeighborY: scale('custLinFactNeighborY'),
    customRotation: turned ? turned / 60_000 : undefined,
    connectionId: attributeOf(point, 'cxnId') || undefined,
    hierarchyBranch: /^(?:std|hang|l|r)$/.test(branch ?? '') ? (branch as HierarchyBranch) : undefined,
    fillColor: fill
      ? resolveDrawingmlColorElement(colorElementOf(fill), options)
      : xmlChild(shape, 'a:noFill') && 'transparent',
    lineColor: resolveDrawingmlColorElement(colorElementOf(xmlChild(outline, 'a:solidFill')), options),
    lineWidth: lineWidth === undefined ? undefined : lineWidth / EMU_PER_PIXEL,
    placeholder: flagOf(properties, 'phldr'),
    preset: attributeOf(find(shape, 'a:prstGeom'), 'prst') || undefined,
    pictureRelationshipId: attributeOf(find(point, 'a:blip'), 'r:embed'),
    pictureFillRect: Object.keys(sides).length > 0 ? sides : undefined,
    pictureSource: ownAttributeOf(point, 'pictureSource'),
  })
}

export const textOfParagraph = (paragraph: XmlElement): string =>
  findAll(paragraph, 'a:t', 'a:br')
    .map((part) => (part.name === 'a:br' ? '\n' : part.text))
    .join('')

/** The lines of a text body. */
export const textOf = (body: XmlElement | undefined): string => xmlChildren(body, 'a:p').map(textOfParagraph).join('\n')

/** The colour of a fill; one that names its digits counts before one of the theme. */
export const colorElementOf = (fill: XmlElement | undefined) => find(fill, 'a:srgbClr') ?? find(fill, 'a:schemeClr')

const readConnection = (element: XmlElement): DrawingmlDiagramConnection =>
  present({
    id: attributeOf(element, 'modelId') || undefined,
    type: attributeOf(element, 'type') || undefined,
    sourceId: attributeOf(element, 'srcId') || undefined,
    targetId: attributeOf(element, 'destId') || undefined,
    sourceOrder: numberOf(element, 'srcOrd'),
    targetOrder: numberOf(element, 'destOrd'),
  })

const readApplication = (record: XmlElement): DrawingmlDiagramApplication =>
  present({
    owned: flagOf(record, 'editable'),
    appearance: readSmartArtAppearanceAttributes(record),
    layoutId: attributeOf(record, 'layout') || undefined,
    colorDefinitionId: attributeOf(record, 'colorsDef') || undefined,
    quickStyleDefinitionId: attributeOf(record, 'styleDef') || undefined,
  })
