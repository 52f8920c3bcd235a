/*
 * Writes pictures, shapes, drawings, charts and diagrams as drawing markup that stands in the
 * text. writeDrawingNode picks the way: charts, diagrams and embedded objects go to writers of
 * their own, and for the rest the graphic is either kept as it was read or built from the model.
 * writeFrame then puts size, place and name round it. The source of a node holds the node as it
 * was read and its markup. Comparing the two nodes decides what may be taken over, so facts that
 * the model lacks survive a save. Relationships, object numbers and stack heights are drawn from
 * the part writer along the way.
 */
import { declaredPrefixes, escapeXml10Text, officeNamespace } from '@/ooxml'
import { selectionBounds } from '@/graphics/shapes'
import type {
  DrawingNode,
  InlineNode,
  ObjectPlacement,
  ObjectPosition,
  PictureNode,
  ShapeNode,
  WordDrawingElement,
} from '@/word/model'
import { saveChart } from '../charts/save-chart'
import { GROUND } from '../read/shape'
import { type DiagramObject, diagramOf } from '../smart-art/diagram'
import { saveDiagram } from '../smart-art/save-diagram'
import { childOf, descendants, findIn, parseElement } from '../xml/element'
import { writeEmbeddedObject } from './embedded-object'
import type { PartWriter } from './part-writer'
import { tag, writeAttributes } from './property-table'
import { emu, type ShapeSource, writePictureElement, writeShape } from './shape'
import type { ShapeNumbers } from './shape-links'
import { saysTheSame, type SourceNode } from './source'

/** Declared where they are used, since a document without drawings needs none of them. */
const namespaces = (isStrict: boolean) => ({
  drawing: declaredPrefixes('wp a r', isStrict),
  picture: officeNamespace('pic', isStrict),
  chart: officeNamespace('c', isStrict),
  diagram: officeNamespace('dgm', isStrict),
  shape: officeNamespace('wps'),
  group: officeNamespace('wpg'),
})

/**
 * A share of 0.25 gives 25000. Zero and a missing share both give undefined.
 */
const thousandths = (share: number | undefined) => (share ? Math.round(share * 100_000) : undefined)

type ObjectLike = PictureNode | DrawingNode | ShapeNode

function writePosition(name: string, position: ObjectPosition | undefined, relativeTo: string): string {
  // An alignment wins over an offset, as the schema allows only one of the two.
  const place = position?.align
    ? `<wp:align>${escapeXml10Text(position.align)}</wp:align>`
    : `<wp:posOffset>${emu(position?.offsetPx)}</wp:posOffset>`
  return `<wp:${name} relativeFrom="${position?.relativeTo ?? relativeTo}">${place}</wp:${name}>`
}

function writeWrap({ wrap, wrapText = 'bothSides', wrapPolygon }: ObjectPlacement): string {
  if (wrap === 'square') return tag('wp:wrapSquare', { wrapText })
  if (wrap === 'topBottom') return '<wp:wrapTopAndBottom/>'
  // Objects in front of the text and behind it both end here. Which of them it is stands in the
  // behindDoc flag of the anchor.
  if (wrap !== 'tight' && wrap !== 'through') return '<wp:wrapNone/>'
  // Without an outline the text runs round the whole box: (0,0), (21600,0), (21600,21600),
  // (0,21600) and back to (0,0), so that the line is closed.
  const points = wrapPolygon?.length
    ? wrapPolygon
    : [0, 1, 2, 3, 0].map((corner) => ({ x: corner === 1 || corner === 2 ? 21_600 : 0, y: corner > 1 ? 21_600 : 0 }))
  const [first, ...rest] = points
  const polygon = tag('wp:start', { ...first }) + rest.map((point) => tag('wp:lineTo', { ...point })).join('')
  const name = wrap === 'tight' ? 'wp:wrapTight' : 'wp:wrapThrough'
  return `<${name} wrapText="${wrapText}"><wp:wrapPolygon edited="0">${polygon}</wp:wrapPolygon></${name}>`
}

/** Markup as it was read, with a name declared that the text around it may not know. What was saved before does so already. */
const withDeclared = (xml: string, prefix: string): string =>
  xml
    .replaceAll(new RegExp(`\\sxmlns:${prefix}=(["']).*?\\1`, 'g'), '')
    .replace(/^<[^\s>]+/, `$&${declaredPrefixes(prefix)}`)

/** A place that the file gives as a share of the page, as long as nobody moved the object. */
function placeAsShare(way: 'H' | 'V', node: ObjectLike, source: SourceNode | undefined): string | undefined {
  const before = source?.node as Partial<ObjectLike> | undefined
  const name = way === 'H' ? 'horizontalPosition' : 'verticalPosition'
  if (!source || !before?.[name] || !saysTheSame(before[name], node[name])) return undefined
  // Looks only ahead of the graphic, because a text box inside it may hold anchors with places of
  // their own.
  const frame = source.xml.slice(0, source.xml.indexOf('<a:graphic'))
  const choice = `<mc:AlternateContent(?:\\s[^>]*)?>\\s*<mc:Choice\\b[^>]*>\\s*<wp:position${way}\\b`
  const [found] = new RegExp(`${choice}.*?</mc:AlternateContent>`, 's').exec(frame) ?? []
  // Other alternatives round a position don't count, only one with a share. In the case of
  // undefined the caller writes the position from the model.
  return found?.includes('<wp14:pctPos') ? withDeclared(found, 'wp14') : undefined
}

/** What the file says of sizes as shares of the page, for a size that nobody changed. */
function pageShares({ widthPx, heightPx }: ObjectLike, source: SourceNode | undefined): string {
  const before = source?.node as Partial<ObjectLike> | undefined
  // The shares stand behind the graphic, so the search starts at its last end tag and passes over
  // those of objects in text boxes.
  const frame = source?.xml.slice(source.xml.lastIndexOf('</a:graphic>')) ?? ''
  const share = (side: 'H' | 'V', isSame: boolean) => {
    const [element] = (isSame && new RegExp(`<wp14:sizeRel${side}\\b.*?</wp14:sizeRel${side}>`, 's').exec(frame)) || []
    return element ? withDeclared(element, 'wp14') : ''
  }
  // Width and height are judged apart: after a change of the width alone, the share of the height
  // is still kept.
  return share('H', before?.widthPx === widthPx) + share('V', before?.heightPx === heightPx)
}

/** The frame round a picture or shapes: its size and its place in the text. */
function writeFrame(part: PartWriter, node: ObjectLike, graphic: string, source: SourceNode | undefined): string {
  const { wrap = 'inline', distanceFromTextPx: distance = {}, widthPx, heightPx } = node
  const isInline = wrap === 'inline'
  const distances = {
    distT: emu(distance.top),
    distB: emu(distance.bottom),
    distL: emu(distance.left),
    distR: emu(distance.right),
  }
  const effect = 'effectExtentPx' in node ? node.effectExtentPx : undefined
  // Room that the node states itself comes first; only without it is the room from the file
  // considered.
  const extent =
    tag('wp:extent', { cx: emu(widthPx ?? 160), cy: emu(heightPx ?? 80) }) +
    (effect
      ? tag('wp:effectExtent', { l: emu(effect.left), t: emu(effect.top), r: emu(effect.right), b: emu(effect.bottom) })
      : roomForEffects(node, source))
  // A node with the id it was read with keeps its number. A copy has another id and gets a new
  // number, since numbers must not repeat within a document.
  const number = (source?.node.id === node.id ? docPrId(source) : undefined) ?? part.drawingId()
  const name = 'name' in node && node.name ? node.name : `Object ${number}`
  const altText = 'altText' in node ? node.altText : undefined
  const more = factsBeside(altText, source)
  const own = tag('wp:docPr', { id: number, name, descr: altText })
  // Locks on the frame, such as a fixed ratio of its sides, are not in the model and are copied
  // from the file.
  const locks = /<wp:cNvGraphicFramePr\b[^>]*?(?:\/>|>.*?<\/wp:cNvGraphicFramePr>)/s.exec(source?.xml ?? '')
  const facts = `${more ? `${own.slice(0, -2)}>${more}</wp:docPr>` : own}${locks?.[0] ?? '<wp:cNvGraphicFramePr/>'}`
  // An object in the line moves with the text, so it has no position, wrap or stacking to write.
  if (isInline) return `<wp:inline${attributes(distances)}>${extent}${facts}${graphic}</wp:inline>`
  const isBehind = wrap === 'behindText' || node.__docxBehindDocument === true
  const flags = {
    ...distances,
    simplePos: 0,
    relativeHeight: node.__docxStackHeight ?? part.nextStackHeight(),
    behindDoc: isBehind,
    locked: node.lockAnchor ?? false,
    layoutInCell: node.layoutInCell ?? true,
    allowOverlap: node.allowOverlap ?? true,
  }
  // The schema fixes the order of what is in an anchor: positions, extent, room for effects, wrap,
  // name, locks, graphic and last the shares of the page.
  return (
    `<wp:anchor${attributes(flags)}><wp:simplePos x="0" y="0"/>` +
    (placeAsShare('H', node, source) ?? writePosition('positionH', node.horizontalPosition, 'column')) +
    (placeAsShare('V', node, source) ?? writePosition('positionV', node.verticalPosition, 'paragraph')) +
    `${extent}${writeWrap(node)}${facts}${graphic}${pageShares(node, source)}</wp:anchor>`
  )
}

/** What the file says of an object beside its name: its link, and more that belongs to its description. */
function factsBeside(altText: string | undefined, source: SourceNode | undefined): string {
  const [, facts = ''] = /<wp:docPr\b[^>]*?(?:\/>|>(.*?)<\/wp:docPr>)/s.exec(source?.xml ?? '') ?? []
  const before = source?.node as Partial<PictureNode> | undefined
  // The extensions can hold statements about the description, which may no longer fit once the
  // alternative text has changed. Links and the other facts stay.
  return altText === before?.altText ? facts : facts.replace(/<a:extLst\b.*<\/a:extLst>/s, '')
}

/** Shadows and lines of a picture reach beyond it. */
function roomForEffects(node: ObjectLike, source: SourceNode | undefined): string {
  const before = source?.node
  const isSame = node.type === 'inlinePicture' && before?.type === node.type && before.rotation === node.rotation
  // A turned picture needs other room than before, so after a turn the old value is dropped. A
  // changed size leaves it as it is.
  return (isSame && /<wp:effectExtent\b[^>]*\/>/.exec(source!.xml)?.[0]) || ''
}

/**
 * Builds a whole tag and cuts off its ends: <x a="1"/> leaves a="1" with the space ahead of it,
 * ready to follow an element's name.
 */
const attributes = (values: Readonly<Record<string, string | number | boolean>>) => tag('x', values).slice(2, -2)

/** Writes a picture, shape or drawing. Its content is kept as it was read as long as nobody changed it. */
export function writeDrawingNode(part: PartWriter, node: ObjectLike, source: SourceNode | undefined): string {
  const names = namespaces(part.save.isStrict)
  // Comes ahead of any look at the old graphic, because a chart's content is in a part of its own
  // that is saved here as well.
  if (node.type === 'inlineDrawing' && node.advancedObject?.kind === 'chart') {
    return writeChart(part, node, source, names)
  }
  if (node.type === 'inlinePicture' && node.embeddedObject)
    return writeEmbeddedObject(part, node, embed(part, node) ?? '')
  // Even for a node that isn't marked as changed, graphicOf compares it with what was read before
  // the old markup is used.
  const graphic = source && !part.save.isDirtyNode(node) ? graphicOf(node, source) : undefined
  const diagram = node.type === 'inlineDrawing' && !graphic ? diagramOf(node) : undefined
  if (diagram) return writeDiagram(part, node as DrawingNode, diagram, source, names)
  const content = graphic ?? writeGraphic(part, node, names, source)
  const drawing = `<w:drawing${names.drawing}>${writeFrame(part, node, content, source)}</w:drawing>`
  // Programs that don't know shapes leave them out.
  const prefix = /<(wps|wpg|wpc):(?:wsp|wgp|wpc)\b/.exec(content)?.[1]
  // The prefix of the first shape, group or canvas says what a program must know: <wpg:wgp gives
  // Requires="wpg". A picture is left unwrapped even where its kept graphic holds shapes.
  if (!prefix || node.type === 'inlinePicture') return drawing
  return (
    `<mc:AlternateContent${declaredPrefixes(prefix)}><mc:Choice Requires="${prefix}">${drawing}</mc:Choice>` +
    '</mc:AlternateContent>'
  )
}

function writeChart(part: PartWriter, node: DrawingNode, source: SourceNode | undefined, names: Names): string {
  const before = source?.node.type === 'inlineDrawing' ? source.node : undefined
  // Saved first, since the frame's graphic is no more than a reference to the relationship this
  // returns.
  const relationshipId = saveChart(part, node, before)
  const graphic =
    `<a:graphic><a:graphicData uri="${names.chart}"><c:chart xmlns:c="${names.chart}" r:id="${relationshipId ?? ''}"/>` +
    '</a:graphicData></a:graphic>'
  // A copy gets no source for its frame, so it has a number of its own and takes over no link,
  // locks or shares. The same holds for diagrams.
  const known = before?.id === node.id ? source : undefined
  return `<w:drawing${names.drawing}>${writeFrame(part, node, graphic, known)}</w:drawing>`
}

function writeDiagram(
  part: PartWriter,
  node: DrawingNode,
  diagram: DiagramObject,
  source: SourceNode | undefined,
  names: Names,
): string {
  const before = source?.node.type === 'inlineDrawing' ? source.node : undefined
  // The ids of all the parts of the diagram become the attributes of one element.
  const ids = writeAttributes({ ...saveDiagram(part, node, diagram, before) })
  const graphic =
    `<a:graphic><a:graphicData uri="${names.diagram}"><dgm:relIds xmlns:dgm="${names.diagram}"${ids}/></a:graphicData>` +
    '</a:graphic>'
  const known = before?.id === node.id ? source : undefined
  return `<w:drawing${names.drawing}>${writeFrame(part, node, graphic, known)}</w:drawing>`
}

/** The markup of an object that says what it said. No two objects of a document have the same number: a copy gets its own. */
export const objectMarkup = (part: PartWriter, node: InlineNode, { node: before, xml }: SourceNode): string =>
  node.id === before.id
    ? xml
    : xml.replace(/(<wp:docPr\b[^>]*?\sid=")\d+/g, (_, start) => `${start}${part.drawingId()}`)

/**
 * The first one in the markup belongs to the object itself; those of objects in its text boxes
 * come later.
 */
const docPrId = (source: SourceNode | undefined) => /<wp:docPr\b[^>]*?\sid="(\d+)"/.exec(source?.xml ?? '')?.[1]

/** The first `a:graphic` element. Text boxes in it may hold further ones. */
function graphicIn(xml: string): string | undefined {
  let depth = 0
  let start = 0
  // Counts how deep the tags are nested. With one graphic in a text box of another, the depth goes
  // 1, 2, 1, 0, and the cut is made at the last. The pattern doesn't match a:graphicData, whose
  // name only begins the same way.
  for (const { 0: found, index } of xml.matchAll(/<\/?a:graphic(?:\s[^>]*)?>/g)) {
    if (depth === 0) start = index
    depth += found.startsWith('</') ? -1 : 1
    if (depth === 0) return xml.slice(start, index + found.length)
  }
  return undefined
}

/** The picture or shapes as they were read, when only their frame has changed. */
function graphicOf(node: ObjectLike, source: SourceNode): string | undefined {
  const xml = graphicIn(source.xml)
  const { node: before } = source
  if (!xml || before.type !== node.type) return undefined
  if (node.type === 'inlineDrawing') {
    const one = before as DrawingNode
    // A diagram that can't be read stays as it is; what was pasted may come from elsewhere.
    if (node.advancedObject) {
      // The shapes are compared along with the diagram's own data, so an edit to either has the
      // diagram saved anew if it can be read.
      const isSame = saysTheSame([node.advancedObject, node.elements], [one.advancedObject, one.elements])
      return node.id === one.id && (isSame || !diagramOf(node)) ? xml : undefined
    }
    // The shapes of a diagram may have come out of it.
    return !one.advancedObject &&
      saysTheSame(node.elements, one.elements) &&
      saysTheSame([node.widthPx, node.heightPx], [one.widthPx, one.heightPx])
      ? xml
      : undefined
  }
  // An inlineShape thus has its graphic built from the model each time.
  if (node.type !== 'inlinePicture') return undefined
  const one = before as PictureNode
  // Alternative text, position and wrap are missing here on purpose of the split: they belong to
  // the frame, which is written anew around the kept graphic.
  const content = (picture: PictureNode) => [
    picture.assetId,
    picture.relationshipId,
    picture.crop,
    picture.rotation,
    picture.widthPx,
    picture.heightPx,
  ]
  // A picture that stands for an extended chart keeps its markup whatever has changed, as a plain
  // picture in its place would lose the chart.
  return saysTheSame(content(node), content(one)) || node.extendedChart ? xml : undefined
}

type Names = ReturnType<typeof namespaces>

function writeGraphic(part: PartWriter, node: ObjectLike, names: Names, source: SourceNode | undefined): string {
  // First tries to change only some places in the old markup, and builds a plain picture where
  // that can't be done.
  if (node.type === 'inlinePicture') return changedPicture(part, node, source) ?? writePicture(part, node, names)
  if (node.type === 'inlineShape') {
    // A shape in the text is turned into a drawing element that fills its own box, so that
    // writeShape serves both. Without a height, a line gets 2 pixels and other shapes 80.
    const element: WordDrawingElement = {
      id: node.id,
      kind: 'shape',
      x: 0,
      y: 0,
      width: node.widthPx ?? 160,
      height: node.heightPx ?? (node.shapeType === 'line' ? 2 : 80),
      shapeType: node.shapeType ?? 'rect',
      ...(node.fill !== undefined && { fill: node.fill }),
      ...(node.stroke !== undefined && { stroke: node.stroke }),
      ...(node.text !== undefined && { text: node.text }),
    }
    return `<a:graphic><a:graphicData uri="${names.shape}">${writeShape(part, element, names.shape)}</a:graphicData></a:graphic>`
  }
  const { elements, widthPx: width = 160, heightPx: height = 80 } = node
  const data = (uri: string, xml: string) => `<a:graphic><a:graphicData uri="${uri}">${xml}</a:graphicData></a:graphic>`
  const frame = { id: node.id, kind: 'shape', x: 0, y: 0, width, height, fill: 'none', stroke: 'none' } as const
  // A drawing without elements still needs content, so an invisible shape of its size is written.
  // This also keeps fillsDrawing from being asked about an empty list.
  if (elements.length === 0) return data(names.shape, writeShape(part, frame, names.shape))
  const isFilled = fillsDrawing(node)
  // A single image doesn't take this way, since the data round it is declared as a shape. It goes
  // into a group.
  if (isFilled && elements.length === 1 && elements[0]!.kind !== 'image') {
    return data(names.shape, writeElements(part, node, names, source))
  }
  // Elements that don't reach the edges would leave the group without a mark of the drawing's real
  // size. A hidden shape under the name GROUND covers the whole area.
  const ground = isFilled ? '' : writeShape(part, { ...frame, name: GROUND, hidden: true }, names.shape)
  const size = `cx="${emu(width)}" cy="${emu(height)}"`
  // The inner coordinates have the same origin and size as the outer ones, so elements are written
  // in the drawing's own measure without scaling.
  const place = `<a:xfrm><a:off x="0" y="0"/><a:ext ${size}/><a:chOff x="0" y="0"/><a:chExt ${size}/></a:xfrm>`
  return data(
    names.group,
    `<wpg:wgp xmlns:wpg="${names.group}"><wpg:cNvGrpSpPr/><wpg:grpSpPr>${place}</wpg:grpSpPr>` +
      `${ground}${writeElements(part, node, names, source)}</wpg:wgp>`,
  )
}

/** Whether the elements reach from edge to edge, so that one alone needs no group round it. */
function fillsDrawing({ elements, widthPx = 160, heightPx = 80 }: DrawingNode): boolean {
  // Needs at least one element, which writeGraphic has made sure of.
  const { x, y, width, height } = selectionBounds(elements)!
  // Each edge may be off by less than one pixel: with a width of 160, elements 160.4 wide fill the
  // drawing and elements 161 wide don't.
  return [x, y, width - widthPx, height - heightPx].every((distance) => Math.abs(distance) < 1)
}

/**
 * What pictures in the text and images within drawings have in common, so that both find their
 * bytes the same way.
 */
interface Pictured {
  readonly assetId?: string
  readonly relationshipId?: string
  readonly svgRelationshipId?: string
  readonly partPath?: string
  readonly src?: string
}

/** The relationship to a picture's bytes: registered ones, those of the package, or those that the record carries. */
function embed(part: PartWriter, { assetId, relationshipId, partPath, src }: Pictured): string | undefined {
  const { media, file } = part.save
  // Relationship ids count only within their part. For a picture that came from another part, the
  // id is looked up there and its target gets a relationship from this one.
  if (assetId === undefined && partPath !== undefined && partPath !== part.path) {
    const shown = file.loadRelationships(partPath).find(({ id }) => id === relationshipId)?.partPath
    if (shown !== undefined) return part.relate('image', shown)
  }
  if (assetId !== undefined) return part.relate('image', media.partOf(assetId))
  // An id is used as it stands only if this part really has a target for it; otherwise bytes
  // carried in the record are tried next.
  if (relationshipId !== undefined && part.target(relationshipId) !== undefined) return relationshipId
  return src?.startsWith('data:') ? part.relate('image', media.partOfData(src)) : relationshipId
}

/** The relationship to the drawing that a picture of pixels stands for. */
function embedDrawing(part: PartWriter, { assetId, svgRelationshipId, partPath }: Pictured): string | undefined {
  const drawing = assetId === undefined ? undefined : part.save.media.drawingOf(assetId)
  if (drawing !== undefined) return part.relate('image', drawing)
  // The old id is used only for a picture of this part that has no registered asset. Beside new
  // pixels it would still show the old drawing.
  const isOwn = assetId === undefined && (partPath === undefined || partPath === part.path)
  return isOwn && svgRelationshipId !== undefined && part.target(svgRelationshipId) !== undefined
    ? svgRelationshipId
    : undefined
}

/** Programs that know no drawings show the pixels. */
function writeBlip(part: PartWriter, picture: Pictured): string {
  const drawing = embedDrawing(part, picture)
  // The plain reference leads to the pixels, and the drawing is put in an extension, which
  // programs that don't know it pass over.
  const pixels = attributes({ 'r:embed': embed(part, picture) ?? '' })
  if (drawing === undefined) return `<a:blip${pixels}/>`
  return (
    `<a:blip${pixels}><a:extLst><a:ext uri="{96DAC541-7B7A-43D3-8B79-37D633B846F1}">` +
    `<asvg:svgBlip${declaredPrefixes('asvg')}${attributes({ 'r:embed': drawing })}/></a:ext></a:extLst></a:blip>`
  )
}

/** How a picture is cut. */
const writeCrop = ({ crop }: PictureNode): string =>
  crop
    ? tag('a:srcRect', {
        l: thousandths(crop.left),
        t: thousandths(crop.top),
        r: thousandths(crop.right),
        b: thousandths(crop.bottom),
      })
    : ''

/** How a picture is turned, and its size. */
function writeBox({ rotation, flipH, flipV, widthPx = 240, heightPx = 150 }: PictureNode): string {
  // Angles count in 60000ths of a degree, so 90 gives 5400000. No turn gives no attribute.
  const turned = writeAttributes({ rot: rotation ? Math.round(rotation * 60_000) : undefined, flipH, flipV })
  return `<a:xfrm${turned}><a:off x="0" y="0"/><a:ext cx="${emu(widthPx)}" cy="${emu(heightPx)}"/></a:xfrm>`
}

/**
 * Used where there is no markup to build on: a plain rectangle without lines or effects. The crop
 * has to stand between the blip and the stretch.
 */
const writePicture = (part: PartWriter, node: PictureNode, names: Names): string =>
  `<a:graphic><a:graphicData uri="${names.picture}"><pic:pic xmlns:pic="${names.picture}">` +
  `<pic:nvPicPr>${tag('pic:cNvPr', { id: 0, name: node.name ?? 'Picture', descr: node.altText })}<pic:cNvPicPr/></pic:nvPicPr>` +
  `<pic:blipFill>${writeBlip(part, node)}${writeCrop(node)}<a:stretch><a:fillRect/></a:stretch></pic:blipFill>` +
  `<pic:spPr>${writeBox(node)}<a:prstGeom prst="rect"><a:avLst/></a:prstGeom></pic:spPr></pic:pic></a:graphicData></a:graphic>`

/** A picture that was read keeps its lines, its effects and its link, whatever its size, and also with other pixels. */
function changedPicture(part: PartWriter, node: PictureNode, source: SourceNode | undefined): string | undefined {
  const before = source?.node
  const xml = source && graphicIn(source.xml)
  if (!xml || before?.type !== 'inlinePicture') return undefined
  // All offsets below count from the start of this graphic, not of the whole drawing, so they may
  // be used only on xml.
  const picture = findIn(parseElement(xml), 'a:graphicData', 'pic:pic')
  const [facts, fill, look] = [
    findIn(picture, 'pic:nvPicPr', 'pic:cNvPr'),
    childOf(picture, 'pic:blipFill'),
    childOf(picture, 'pic:spPr'),
  ]
  const [blip, crop, box] = [childOf(fill, 'a:blip'), childOf(fill, 'a:srcRect'), childOf(look, 'a:xfrm')]
  // Without these three there is no place to make the changes in, and the caller writes the
  // picture from scratch.
  if (!facts || !blip || !box) return undefined
  // Size and turn are written each time, the other places only where they differ, so that
  // untouched markup keeps its wording.
  const changes: (readonly [start: number, end: number, text: string])[] = [[box.start, box.end, writeBox(node)]]
  const medium = ({ assetId, relationshipId }: PictureNode) => [assetId, relationshipId]
  if (!saysTheSame(medium(node), medium(before))) changes.push([blip.start, blip.end, writeBlip(part, node)])
  // Where there was no crop, both offsets are the end of the blip: nothing is replaced, and the
  // new element lands right behind it.
  if (!saysTheSame(node.crop, before.crop))
    changes.push([crop?.start ?? blip.end, crop?.end ?? blip.end, writeCrop(node)])
  if (node.altText !== before.altText) {
    // The old description goes first, as an attribute may stand only once in a tag. The new one is
    // put right behind the element's name.
    const own = xml.slice(facts.start, facts.end).replace(/\sdescr=(["']).*?\1/s, '')
    changes.push([facts.start, facts.end, own.replace(/^<[^\s/>]+/, `$&${writeAttributes({ descr: node.altText })}`)])
  }
  let text = xml
  // Works from back to front, so that offsets further ahead stay right. With a blip from 100 to
  // 200 and a crop put in at 200, the crop goes first and the blip's range still fits.
  for (const [start, end, written] of changes.toSorted((a, b) => b[0] - a[0] || b[1] - a[1]))
    text = text.slice(0, start) + written + text.slice(end)
  return text
}

/** Writes the elements of a drawing, groups among them as groups. */
function writeElements(part: PartWriter, node: DrawingNode, names: Names, source: SourceNode | undefined): string {
  const { elements, container } = node
  const before = source?.node.type === 'inlineDrawing' ? source.node.elements : []
  const numberOf = new Map<string, string>()
  const numbers: ShapeNumbers = {
    of(element) {
      // Asked in this order: a number given during this save, the one from the file, a new one.
      // Storing it means that a shape that refers to another gets the same number, whichever of
      // them is written first.
      const known = numberOf.get(element.id) ?? numberIn(part, element, before) ?? part.drawingId()
      numberOf.set(element.id, known)
      return known
    },
    find: (id) => elements.find((element) => element.id === id),
  }
  const write = (element: WordDrawingElement) => writeElement(part, element, names, before, numbers)
  const done = new Set<string>()
  return elements
    .toSorted((a, b) => (a.zIndex ?? 0) - (b.zIndex ?? 0))
    .map((element) => {
      const { groupId } = element
      const members = elements.filter((one) => one.groupId === groupId)
      // If the drawing is itself a group and all elements share one group id, the group round the
      // whole already stands for it, and a second one would only nest it.
      const isWhole = container === 'group' && members.length === elements.length
      if (groupId === undefined || isWhole || members.length < 2) return write(element)
      // A group stands where its lowest member does. With A and C in a group and B between them,
      // the result is the group of A and C, then B, then nothing for C.
      if (done.has(groupId)) return ''
      done.add(groupId)
      const { x, y, width, height } = selectionBounds(members)!
      const place = `<a:off x="${emu(x)}" y="${emu(y)}"/><a:ext cx="${emu(width)}" cy="${emu(height)}"/>`
      // Inner and outer box are the same, so members keep the coordinates of the drawing instead
      // of counting from the group's corner.
      const inner = place.replace('a:off', 'a:chOff').replace('a:ext', 'a:chExt')
      return (
        `<wpg:grpSp>${tag('wpg:cNvPr', { id: part.drawingId(), name: 'Group' })}<wpg:cNvGrpSpPr/>` +
        `<wpg:grpSpPr><a:xfrm>${place}${inner}</a:xfrm></wpg:grpSpPr>${members.map(write).join('')}</wpg:grpSp>`
      )
    })
    .join('')
}

function sourceOf(
  part: PartWriter,
  element: WordDrawingElement,
  before: readonly WordDrawingElement[],
): ShapeSource | undefined {
  // Matched by path and not by id, so a copy of an element also finds the markup it came from. An
  // element without a path has no source.
  const value = before.find((one) => one.sourcePath !== undefined && one.sourcePath === element.sourcePath)
  const found = value && part.save.sources.element(value.sourcePath)
  return found && { ...found, value }
}

/** The number that an element has in the file; a copy of it gets one of its own. */
function numberIn(part: PartWriter, element: WordDrawingElement, before: readonly WordDrawingElement[]) {
  // A copy carries the path of its model but an id that was not there before, which is why the id
  // is checked first.
  const source = before.some(({ id }) => id === element.id) ? sourceOf(part, element, before) : undefined
  // The prefix follows the element: pic:pic is searched for pic:cNvPr, and wps:wsp for wps:cNvPr.
  return source && descendants(source.element, `${source.element.name.split(':')[0]}:cNvPr`)[0]?.attributes.id
}

function writeElement(
  part: PartWriter,
  element: WordDrawingElement,
  names: Names,
  before: readonly WordDrawingElement[],
  numbers: ShapeNumbers,
): string {
  const source = sourceOf(part, element, before)
  if (element.kind !== 'image') return writeShape(part, element, names.shape, source, numbers)
  // The blip is handed over as a function, since writing it may add a relationship to the part.
  // That happens only if it is called.
  return writePictureElement(part, element, names.picture, () => writeBlip(part, element), source, numbers)
}
