/*
 * Turns the cells of one shape, and of its children, into a diagram element: a picture, a
 * connector or a box. readElement places the shape in its parent's frame, reads the outlines once
 * and hands both to the branch it picks; children go through readElement again with the inner
 * frame of that placement. Lengths in cells are inches, and become pixels by a factor of 96 or by
 * the scale of a frame. layoutOf repeats just the outline and margin steps, so a change to those
 * helpers alters its result and that of a full read alike.
 */
import {
  connectorMiddle,
  formatPathData,
  parsePathData,
  type PathSegment,
  type Point,
  rotationAbout,
  roundLength,
  type ShapeDataField,
  type ShapeDataValue,
  type ShapeGeometryPath,
  type ShapeTextSlot,
  transformPath,
  transformPoint,
  type VsdxArrow,
  type VsdxConnector,
  type VsdxElement,
  type VsdxHyperlink,
  type VsdxImage,
  type VsdxShape,
  type VsdxTextMargins,
  shiftElement,
  widestLabel,
} from '@/diagram/model'
import type { NotedField } from '../element-fields'
import { cellColor } from '../sheet/palette'
import type { Connect } from '../sheet/sheet'
import { isSet, numberOf, type ShapeCells } from '../sheet/shape-cells'
import { type Box, type Frame, normalDegrees, type Placement, placeShape } from './frame'
import { withHoles } from './holes'
import { readOutline } from './outline'
import { readFill, readLine, readShadow } from './paint'
import { joined, withoutGaps } from './record'
import { roundCorners } from './round-corners'
import { dataNameAt, readText, type TextPaints } from './text'

export interface Layer {
  readonly isVisible: boolean
  readonly isPrinted: boolean
  readonly isLocked: boolean
}

/** What the shapes of one page need beside their own cells. */
export interface PageContext {
  readonly paints: TextPaints
  readonly layers: ReadonlyMap<string, Layer>
  readonly routesCurved: boolean
  /** By the shape that is glued. */
  readonly connects: ReadonlyMap<number, readonly Connect[]>
  readonly pageIdByName: (name: string) => number | undefined
  /** The picture of a foreign shape; a text that names it where it can't be read. */
  readonly picture: (shape: ShapeCells, placement: Placement) => PictureFields | { readonly unreadable: string }
  /** The element's own name where it stands for a group's member that has no shape of its own. */
  readonly childrenOf: (shape: ShapeCells) => readonly ShapeCells[]
}

export type PictureFields = Pick<VsdxImage, 'src' | 'imageFit' | 'relationshipId'>

/** Masters that have an outline by name. */
const PRESETS: Readonly<Record<string, string>> = {
  Process: 'flowChartProcess',
  Decision: 'flowChartDecision',
  Subprocess: 'flowChartSubprocess',
  'Start/End': 'flowChartTerminator',
  Document: 'flowChartDocument',
  Data: 'flowChartData',
  Database: 'cylinder',
  'External Data': 'flowChartExternalData',
  'On-page reference': 'flowChartConnector',
  'Off-page reference': 'flowChartOffpageConnector',
}

/**
 * A master without an entry keeps its own name as the shape type, so callers must expect names
 * outside the table.
 */
export const presetOfMaster = (name: string): string => PRESETS[name] ?? name

/** A shape's own notes: fields of the model that drawings have no cells for. */
export const OWN_ROWS = {
  groupId: 'QrnGroupId',
  semanticRole: 'QrnRole',
  clientId: 'QrnClientId',
  shapeType: 'QrnShapeType',
  source: 'QrnSource',
  dataGraphic: 'QrnDataGraphic',
  lineJoin: 'QrnLineJoin',
  routeMode: 'QrnRoute',
} as const satisfies Readonly<Record<NotedField, string>> & Readonly<Record<string, string>>

/** Shapes that others belong to. Our own lanes are known by their type. */
function containerRole(shape: ShapeCells): string | undefined {
  const type = shape.rowText('User', 'msvStructureType', 'Value')
  // A shape with a type note gets no role from its structure type, even where that says Container.
  // readBox asks for this role only after the semanticRole note came back empty.
  if (ownNote(shape, 'shapeType')) return undefined
  return type === 'Container' ? 'container' : type === 'List' ? 'list' : undefined
}

interface Outline {
  /** Inches in the shape's own frame. */
  readonly segments: readonly PathSegment[]
  readonly noFill: boolean
  readonly noLine: boolean
}

/** What the shape's cells alone make of its size. */
export function layoutOf(shape: ShapeCells, frame: Frame): Pick<VsdxShape, 'geometry' | 'textMargins'> {
  const placement = placeShape(shape, frame)
  const outlines = readOutlines(shape, placement)
  // Inches to pixels: a rounding of 0.125 gives a radius of 12.
  const rounding = (numberOf(shape.text('Rounding')) ?? 0) * 96
  // Without outlines the spread gets the number 0, which adds no key, so geometry is absent and
  // not an empty list of paths.
  return {
    ...(outlines.length && { geometry: outlineGeometry(outlines, placement, rounding) }),
    textMargins: readMargins(shape, placement).textMargins,
  }
}

/**
 * The order of the checks matters: foreign shapes leave before their outlines are read, and a
 * shape that fails the line test falls through to a box. The index of a child among its siblings
 * becomes its zIndex, so stacking is counted anew within each parent.
 */
export function readElement(shape: ShapeCells, frame: Frame, zIndex: number, page: PageContext): VsdxElement {
  const placement = placeShape(shape, frame)
  const children = page.childrenOf(shape)
  if (shape.sheet.attributes.Type === 'Foreign' || shape.sheet.foreign) {
    const picture = page.picture(shape, placement)
    // The presence of src tells a picture from a failed read. The failed one still gives an
    // element, a grey rectangle in the same place with the reason as its text.
    if ('src' in picture) return readPicture(shape, placement, picture, zIndex, page)
    const { x, y, width, height, rotation } = placement.box
    return withoutGaps<VsdxShape>({
      ...identity(shape, zIndex),
      kind: 'shape',
      x,
      y,
      width,
      height,
      rotation: rotation || undefined,
      shapeType: 'rect',
      fill: '#d9d9d9',
      stroke: '#7f7f7f',
      text: picture.unreadable,
      ...common(shape, page),
    })
  }
  const outlines = readOutlines(shape, placement)
  // Lines of class diagrams are groups, with labels for both ends.
  const mayBeLine = !children.length || numberOf(shape.text('ObjType')) === 2 || page.connects.has(shape.id)
  // A group with children is tested as a line only if it is routed or glued; other groups stay
  // boxes even when they have two ends and a single outline.
  if (mayBeLine && isLine(shape, outlines)) {
    const line = readConnector(shape, placement, frame, outlines[0]!, zIndex, page)
    const labels = children
      .map((child, index) => besideLine(readElement(child, placement.inner, index, page), placement.box))
      .filter(isSeen)
    return labels.length ? { ...line, children: labels } : line
  }
  return readBox(shape, placement, outlines, children, zIndex, page)
}

/**
 * Drops labels that would draw nothing. A fill or stroke that is undefined counts as seen, because
 * only the word 'none' says there is no paint, and a bare group is kept if something inside it is
 * seen.
 */
const isSeen = (element: VsdxElement): boolean =>
  element.kind !== 'shape' ||
  Boolean(element.text) ||
  element.fill !== 'none' ||
  element.stroke !== 'none' ||
  (element.children?.some(isSeen) ?? false)

/** Lines aren't turned as shapes are, so what belongs to them is turned by itself. */
function besideLine(element: VsdxElement, { x, y, width, height, rotation }: Box): VsdxElement {
  if (!rotation) return element
  // Only the middle of the label travels around the middle of the line's box. Width and height
  // stay, and the turn itself is added to the label's rotation, so the label isn't distorted.
  const middle = [element.x + element.width / 2, element.y + element.height / 2] as const
  const [nextX, nextY] = transformPoint(rotationAbout(rotation, x + width / 2, y + height / 2), ...middle)
  const placed = shiftElement(element, nextX - middle[0], nextY - middle[1])
  return { ...placed, rotation: normalDegrees((element.rotation ?? 0) + rotation) }
}

const identity = (shape: ShapeCells, zIndex: number) => ({
  id: `shape-${shape.id}`,
  sourceShapeId: shape.id,
  clientId: ownNote(shape, 'clientId'),
  name: shape.sheet.attributes.Name ?? shape.sheet.attributes.NameU,
  zIndex,
})

/**
 * An empty note reads as undefined, so callers can chain fallbacks with ??.
 */
const ownNote = (shape: ShapeCells, field: keyof typeof OWN_ROWS): string | undefined =>
  shape.rowText('User', OWN_ROWS[field], 'Value') || undefined

/** Fields that any kind of element may have. */
function common(shape: ShapeCells, page: PageContext) {
  // The cell holds layer indexes such as "0;2". An index the page doesn't know adds nothing to the
  // list, so it has no say in the flags below.
  const layers = (shape.text('LayerMember') ?? '').split(';').flatMap((index) => page.layers.get(index.trim()) ?? [])
  // The length checks are needed because every() is true for an empty list: without them a shape
  // on no layer would be hidden and locked. One visible layer is enough to show a shape. The
  // unprinted flag asks for a visible layer too, so a hidden shape isn't marked twice.
  return {
    hidden: (layers.length > 0 && layers.every(({ isVisible }) => !isVisible)) || undefined,
    unprinted: (layers.some(({ isVisible }) => isVisible) && layers.every(({ isPrinted }) => !isPrinted)) || undefined,
    locked: shape.isOn('LockDelete') || (layers.length > 0 && layers.every(({ isLocked }) => isLocked)) || undefined,
    groupId: ownNote(shape, 'groupId'),
    hyperlink: readHyperlink(shape, page),
    altText: shape.rowText('User', 'visAltDescription', 'Value') || undefined,
    shadow: readShadow(shape, page.paints),
  }
}

function readHyperlink(shape: ShapeCells, page: PageContext): VsdxHyperlink | undefined {
  const rows = shape.rows('Hyperlink')
  // The row marked as default wins, else the first one; the model has room for a single link.
  const row = rows.find(({ key }) => isSet(shape.rowText('Hyperlink', key, 'Default'))) ?? rows[0]
  if (!row) return undefined
  const text = (name: string) => shape.rowText('Hyperlink', row.key, name) || undefined
  const address = text('Address')
  const sub = text('SubAddress')
  const description = text('Description')
  // A sub address without an address points into this document. It is tried whole first, since a
  // page name may hold a slash, and then without its last part: "Plan/Sheet.5" is looked up as
  // "Plan".
  const targetPageId =
    address || !sub ? undefined : (page.pageIdByName(sub) ?? page.pageIdByName(sub.replace(/\/[^/]*$/, '')))
  // Compared with undefined because a page id of 0 is a valid target.
  if (targetPageId !== undefined) return withoutGaps({ targetPageId, description })
  const full = address && sub ? `${address}#${sub}` : address
  return full ? withoutGaps({ address: full, description }) : undefined
}

function readPicture(
  shape: ShapeCells,
  { box }: Placement,
  picture: PictureFields,
  zIndex: number,
  page: PageContext,
): VsdxImage {
  // The cell counts the opposite way from the model: a transparency of 0.25 becomes an opacity of
  // 0.75. At 0 the opacity is left out.
  const transparency = numberOf(shape.text('Transparency')) ?? 0
  return withoutGaps<VsdxImage>({
    ...identity(shape, zIndex),
    kind: 'image',
    x: box.x,
    y: box.y,
    width: box.width,
    height: box.height,
    rotation: box.rotation || undefined,
    src: picture.src,
    imageFit: picture.imageFit,
    opacity: transparency > 0 ? roundLength(1 - transparency) : undefined,
    relationshipId: picture.relationshipId,
    ...common(shape, page),
  })
}

function readOutlines(shape: ShapeCells, { width, height }: Placement): Outline[] {
  const outlines = shape.sectionNames().flatMap((section): Outline[] => {
    if (!section.startsWith('Geometry') || isSet(shape.sectionText(section, 'NoShow'))) return []
    const segments = readOutline(shape, section, width, height)
    // One segment is at best a start point and draws nothing. Later steps rely on this: isOpen and
    // unclosed read the first segment without checking that there is one.
    if (segments.length < 2) return []
    const flag = (name: string) => isSet(shape.sectionText(section, name))
    return [{ segments, noFill: flag('NoFill'), noLine: flag('NoLine') }]
  })
  // Shapes that were made here are drawn with their holes.
  if (ownNote(shape, 'shapeType')) return outlines
  // Filled outlines that agree with the first filled one on having a line are merged into one
  // path. The result takes the place of that first outline and the others are removed; with two
  // filled outlines and an unfilled third, the merged one and the third remain. Outlines that
  // differ in noLine stay apart, as one path can carry just one such flag.
  const first = outlines.find(({ noFill }) => !noFill)
  const filled = outlines.filter(({ noFill, noLine }) => !noFill && noLine === first?.noLine)
  const segments = withHoles(filled.map((outline) => outline.segments))
  if (!segments) return outlines
  return outlines.flatMap((one) => (one === first ? { ...one, segments } : filled.includes(one) ? [] : one))
}

/**
 * Compares the first point with the last within a tiny tolerance. An outline of just two segments
 * counts as open even if both points coincide, so a line shrunk to a point is still a line.
 */
function isOpen({ segments }: Outline): boolean {
  const [first, last] = [segments[0]!.points, segments.at(-1)!]
  if (last.type === 'Z') return false
  const [x, y] = last.points.slice(-2) as [number, number]
  return Math.hypot(x - first[0]!, y - first[1]!) > 1e-6 || segments.length === 2
}

const hasEnds = (shape: ShapeCells) =>
  shape.numberAt('', '', 'BeginX') !== undefined && shape.numberAt('', '', 'EndX') !== undefined

const isRouted = (shape: ShapeCells) => numberOf(shape.text('ObjType')) === 2

/** A way that comes back to where it began, as a line that doesn't close there. */
function unclosed({ segments }: Outline): Outline['segments'] {
  // Each Z becomes a straight segment to the first point. The number of segments stays the same,
  // and the way keeps its last stretch as a real point, which the connector's bends are counted
  // from.
  const [{ points }] = segments as [Outline['segments'][number]]
  return segments.map((segment) => (segment.type === 'Z' ? { type: 'L', points } : segment))
}

function isLine(shape: ShapeCells, outlines: readonly Outline[]): boolean {
  const [outline] = outlines
  if (!hasEnds(shape) || outlines.length !== 1 || !outline) return false
  // Both ends of a connector may be glued to one place.
  if (isRouted(shape)) return true
  // Shapes that aren't routed must prove themselves: two ends and one outline aren't enough if the
  // outline closes or if it would be filled.
  if (!isOpen(outline)) return false
  return outline.noFill || shape.text('FillPattern') === '0' || outline.segments.every(({ type }) => type !== 'Z')
}

/** The numbers that mean the same as a line end's names stay numbers. */
const readArrow = (shape: ShapeCells, cell: string): VsdxArrow | undefined => numberOf(shape.text(cell)) || undefined

function readConnector(
  shape: ShapeCells,
  placement: Placement,
  frame: Frame,
  outline: Outline,
  zIndex: number,
  page: PageContext,
): VsdxConnector {
  const number = (name: string) => shape.numberAt('', '', name) ?? 0
  // The end cells are given in the parent's coordinates and go through the frame, while the
  // outline is in the shape's own and goes through toPage. Mixing the two would move the line away
  // from its ends.
  const [startX, startY] = [frame.x + number('BeginX') * frame.scaleX, frame.y + number('BeginY') * frame.scaleY]
  const [endX, endY] = [frame.x + number('EndX') * frame.scaleX, frame.y + number('EndY') * frame.scaleY]
  const drawn = transformPath(isRouted(shape) ? unclosed(outline) : outline.segments, placement.toPage)
  const rounding = number('Rounding') * 96
  const segments = rounding > 0 ? roundCorners(drawn, rounding) : drawn
  const connects = page.connects.get(shape.id) ?? []
  const masterName = shape.master?.attribute('NameU') ?? ''
  const isConnector = isRouted(shape) || connects.length > 0 || /^dynamic connector/i.test(masterName)
  // Taken from the path before rounding, because the rounded one has extra points beside each
  // corner. The first and last points are the ends and aren't bends; of a curve, only its end
  // point is used.
  const bends = drawn.slice(1, -1).map(({ points }): Point => {
    const [x, y] = points.slice(-2) as [number, number]
    return { x: roundLength(x), y: roundLength(y) }
  })
  const style = numberOf(shape.text('ShapeRouteStyle')) ?? 0
  const routeExtension = numberOf(shape.text('ConLineRouteExt')) ?? 0
  // The shape's own setting comes first: 2 curves it, 0 or a missing cell leaves the choice to the
  // page, and other values keep it uncurved.
  const isCurved = isConnector && (routeExtension === 2 || (routeExtension === 0 && page.routesCurved))
  // A connector without bends whose ends differ by more than half a pixel both ways can't be made
  // of level and upright runs, so it has to be straight.
  const isSlanted = !bends.length && Math.abs(startX - endX) > 0.5 && Math.abs(startY - endY) > 0.5
  const isStraight = !isConnector || style === 2 || style === 16 || isSlanted
  // A plain line always counts as straight above, so it is excepted here when it has bends: a line
  // of three points becomes an elbow and keeps its middle point in routePoints. A connector of
  // style 16 stays straight in spite of its bends.
  const connectorType = isCurved ? 'curved' : isStraight && !(bends.length && !isConnector) ? 'straight' : 'elbow'
  // The model has one size for both ends, so the larger wins: sizes 1 and 3 give 'large'. A
  // missing cell counts as 2, which is left out of the result.
  const size = Math.max(numberOf(shape.text('BeginArrowSize')) ?? 2, numberOf(shape.text('EndArrowSize')) ?? 2)
  const joinedBy = ownNote(shape, 'lineJoin') as VsdxConnector['lineJoin']
  const text = readText(shape, page.paints)
  // Width and height are steps from begin to end and may be negative: a line from x 100 to x 40
  // has a width of -60.
  const connector = joined<VsdxConnector>(
    identity(shape, zIndex),
    {
      kind: 'connector',
      x: roundLength(startX),
      y: roundLength(startY),
      width: roundLength(endX - startX),
      height: roundLength(endY - startY),
      edgeKind: isConnector ? 'connector' : 'line',
      connectorType,
      routeMode: numberOf(shape.text('ConFixedCode')) === 2 || ownNote(shape, 'routeMode') ? 'manual' : 'auto',
      routePoints: connectorType === 'elbow' && bends.length ? bends : undefined,
      path: formatPathData(segments),
    },
    readLine(shape, page.paints),
    {
      startArrow: readArrow(shape, 'BeginArrow'),
      endArrow: readArrow(shape, 'EndArrow'),
      arrowSize: size < 2 ? 'small' : size > 2 ? 'large' : undefined,
      lineJoin: joinedBy,
    },
    text,
    common(shape, page),
    textBackground(shape, page),
  )
  // Read last, because the middle of the line and the width of its label are measured on the
  // finished connector.
  const textBox = text.text ? readTextBox(shape, placement, connector) : undefined
  return textBox ? { ...connector, textBox } : connector
}

/** Whether a label is as wide as its text only up to some inches: its lines break where its connector is short. */
export const isLimitedWidth = (formula: string | undefined): boolean =>
  /^TEXTWIDTH\(TheText,[\d.]+\)$/.test(formula ?? '')

function readTextBox(shape: ShapeCells, placement: Placement, connector: VsdxConnector): VsdxConnector['textBox'] {
  const block = textBlock(shape, placement)
  const [x, y] = transformPoint(placement.toPage, block.centreX, block.centreY)
  const middle = connectorMiddle(connector)
  // The angle of the block is in radians and turns the opposite way from the model's degrees,
  // hence the minus sign: a quarter turn in an unturned shape gives -90. The remainder keeps that
  // sign.
  const rotation = roundLength((-block.angle * 180) / Math.PI + placement.box.rotation) % 360
  const scale = Math.abs(placement.inner.scaleX)
  const width = block.hasOwnWidth && block.width > 0.05 ? roundLength(block.width * scale) : undefined
  const place = { x: roundLength(x), y: roundLength(y), rotation: rotation || undefined }
  // Boxes that the file fits to their text are measured here as well, except for lines that would break otherwise.
  const formula = shape.formulaAt('', '', 'TxtWidth')
  const isMeasured = width !== undefined && Boolean(formula?.includes('TEXTWIDTH('))
  // A measured width is kept if it exceeds the widest label allowed at this place, since the text
  // would otherwise wrap sooner than in the drawing. Formulas with a limit of their own are
  // excluded, because their lines are meant to break.
  const isWide =
    isMeasured && !isLimitedWidth(formula) && width > widestLabel({ ...connector, textBox: withoutGaps(place) })
  // A label within two pixels of the middle and not turned needs no box of its own, except to
  // carry a wide width.
  const isInMiddle = Math.hypot(x - middle.x, y - middle.y) < 2 && !rotation
  if (isInMiddle) return isWide ? withoutGaps({ ...place, width }) : undefined
  const isCentred = (connector.textAlignment ?? 'center') === 'center'
  // Centred text looks the same around its middle whatever the width, so a measured width can go.
  // Text aligned to a side keeps it, because its position depends on where the box begins.
  return withoutGaps({
    ...place,
    width: isMeasured && isCentred && !isWide ? undefined : width,
    height: block.hasOwnHeight && block.height > 0.05 ? roundLength(block.height * scale) : undefined,
  })
}

/** The box that a shape's text stands in; inches and radians in the shape's own frame. */
export function textBlock(shape: ShapeCells, { width, height }: Placement) {
  const number = (name: string, otherwise: number) => shape.numberAt('', '', name) ?? otherwise
  // Sides that only fonts could tell have no value: the block's middle is its pin then, whose cells are half of them.
  const isMeasured = (name: string) =>
    shape.numberAt('', '', name) === undefined && shape.formulaAt('', '', name) !== undefined
  // The offset leads from the pin to the middle of the block: a length of 2 with a local pin at 0
  // gives 1, and a pin in the middle gives 0.
  const sideOf = (name: 'Width' | 'Height', otherwise: number) => {
    const length = number(`Txt${name}`, otherwise)
    const isUnknown = isMeasured(`Txt${name}`)
    const pin = isUnknown ? length / 2 : number(name === 'Width' ? 'TxtLocPinX' : 'TxtLocPinY', length / 2)
    return { length, isUnknown, offset: length / 2 - pin }
  }
  const [across, along] = [sideOf('Width', width), sideOf('Height', height)]
  const [dx, dy] = [across.offset, along.offset]
  const angle = number('TxtAngle', 0)
  // The offset turns with the block before it is added to the pin. With a quarter turn, an offset
  // of 1 across becomes 1 along.
  const [cos, sin] = [Math.cos(angle), Math.sin(angle)]
  return {
    width: across.length,
    height: along.length,
    hasOwnWidth: !across.isUnknown,
    hasOwnHeight: !along.isUnknown,
    angle,
    centreX: number('TxtPinX', width / 2) + dx * cos - dy * sin,
    centreY: number('TxtPinY', height / 2) + dx * sin + dy * cos,
  }
}

function readMargins(shape: ShapeCells, placement: Placement): { textMargins: VsdxTextMargins; textRotation?: number } {
  const { box, toBox, inner } = placement
  const scale = Math.abs(inner.scaleX)
  const block = textBlock(shape, placement)
  const [x, y] = transformPoint(toBox, block.centreX, block.centreY)
  // The margins run from the sides of the shape's box, not from the text block, so the place of
  // the block is folded into them. A block 96 wide in the middle of a box 200 wide starts at 52,
  // and its LeftMargin is added to that. Text outside the box gives negative values.
  const [width, height] = [block.width * scale, block.height * scale]
  const margin = (name: string) => (shape.number(name) ?? 0) * 96
  // Mirroring one axis reverses the sense of a turn, mirroring both restores it. A quarter turn
  // gives 270 normally and 90 when one axis is mirrored; adding 360 before the remainder avoids
  // negative degrees.
  const isTurned = placement.isMirroredX === placement.isMirroredY ? -1 : 1
  const rotation = roundLength(((isTurned * block.angle * 180) / Math.PI + 360) % 360)
  return {
    textMargins: {
      left: roundLength(x - width / 2 + margin('LeftMargin')),
      right: roundLength(box.width - x - width / 2 + margin('RightMargin')),
      top: roundLength(y - height / 2 + margin('TopMargin')),
      bottom: roundLength(box.height - y - height / 2 + margin('BottomMargin')),
    },
    ...(rotation && { textRotation: rotation }),
  }
}

function textBackground(shape: ShapeCells, page: PageContext) {
  const value = numberOf(shape.text('TextBkgnd'))
  const text = shape.text('TextBkgnd')
  // Numbers of the colour table are one higher here, so that 0 can stand for none.
  const color =
    value === undefined ? cellColor(text, page.paints.colors) : cellColor(String(value - 1), page.paints.colors)
  // Without a colour of its own, a connector's text would cover the line.
  const none = hasEnds(shape) ? 'none' : undefined
  // Both 0 and 255 mean no background, whatever the table lookup gave. For shapes with two ends
  // that is stated as 'none'; for others the field stays undefined.
  if (!color || value === 0 || value === 255) return { textBackground: none, textBackgroundOpacity: undefined }
  const transparency = numberOf(shape.text('TextBkgndTrans')) ?? 0
  return { textBackground: color, textBackgroundOpacity: transparency > 0 ? roundLength(1 - transparency) : undefined }
}

function readBox(
  shape: ShapeCells,
  placement: Placement,
  outlines: readonly Outline[],
  children: readonly ShapeCells[],
  zIndex: number,
  page: PageContext,
): VsdxShape {
  const { box } = placement
  const text = readText(shape, page.paints)
  const rounding = (numberOf(shape.text('Rounding')) ?? 0) * 96
  // A plain rectangle with rounding becomes a named type with a cornerRadius and no geometry. In
  // other shapes the same radius is worked into the path by outlineGeometry, so the rounding is
  // never applied twice.
  const isRounded = rounding > 0.01 && outlines.length === 1 && isPlainRectangle(outlines[0]!, placement)
  // Copies of a master carry a number at the end, which would miss the table of presets:
  // "Process.12" is looked up as "Process".
  const masterName = shape.master?.attribute('NameU')?.replace(/\.\d+$/, '')
  const source = parseNote(ownNote(shape, 'source'))
  const masterId = numberOf(shape.sheet.attributes.Master)
  const isFolded = isSet(shape.rowText('User', 'QrnFolded', 'Value'))
  // Paint cells may hold values even where there is nothing to paint, so a shape without outlines
  // gets 'none' for both. A folded shape has its outlines in its members and still needs its own
  // paint read.
  const hasPaint = outlines.length > 0 || isFolded
  const verticalAlign = numberOf(shape.text('VerticalAlign')) ?? 1
  // Half an inch is left out as the ordinary distance; a cell of 1 gives 96 pixels.
  const tabStop = numberOf(shape.text('DefaultTabStop'))
  const geometry = isRounded || !outlines.length ? undefined : outlineGeometry(outlines, placement, rounding)
  const element = joined<VsdxShape>(
    identity(shape, zIndex),
    {
      kind: 'shape',
      x: box.x,
      y: box.y,
      width: box.width,
      height: box.height,
      rotation: box.rotation || undefined,
      shapeType:
        ownNote(shape, 'shapeType') ??
        (isRounded ? 'roundedRectangle' : masterName ? presetOfMaster(masterName) : 'Shape'),
      masterId,
      sourceStencilId: source?.stencilId,
      sourceMasterId: source?.masterId,
      sourceMasterGuid: source?.masterGuid,
      semanticRole: ownNote(shape, 'semanticRole') ?? containerRole(shape),
      cornerRadius: isRounded ? roundLength(rounding) : undefined,
      geometry,
    },
    hasPaint ? readFill(shape, page.paints) : { fill: 'none' },
    hasPaint ? readLine(shape, page.paints) : { stroke: 'none' },
    {
      children: children.length
        ? children.map((child, index) => readElement(child, placement.inner, index, page))
        : undefined,
      connectionPoints: readConnectionPoints(shape, placement),
      shapeData: readShapeData(shape),
      dataGraphic: parseNote(ownNote(shape, 'dataGraphic')),
    },
    text,
    { verticalAlignment: verticalAlign === 0 ? 'top' : verticalAlign === 2 ? 'bottom' : undefined },
    readMargins(shape, placement),
    textBackground(shape, page),
    {
      textDirection: numberOf(shape.text('TextDirection')) === 1 ? 'vertical' : undefined,
      defaultTabStopPx: tabStop && tabStop !== 0.5 ? roundLength(tabStop * 96) : undefined,
    },
    common(shape, page),
  )
  // Has to come after the children were read, because their geometry, paint and text are what the
  // paths are made from.
  return isFolded ? unfolded(element) : element
}

// oxlint-disable-next-line typescript/no-explicit-any -- notes hold what an earlier save wrote
function parseNote(note: string | undefined): any {
  // A note that doesn't parse counts as absent, so one damaged cell can't stop the shape from
  // being read.
  try {
    return note ? JSON.parse(note) : undefined
  } catch {
    return undefined
  }
}

/** A shape whose paths are painted differently stands in the file as a group with a member for each. */
function unfolded(shape: VsdxShape): VsdxShape {
  // The children are taken out of the rest on purpose: they return as paths and text slots, and
  // keeping them would draw them twice.
  const { children = [], ...rest } = shape
  const paths: ShapeGeometryPath[] = []
  const textSlots: ShapeTextSlot[] = []
  for (const member of children) {
    if (member.kind !== 'shape') continue
    const [x, y] = [member.x - shape.x, member.y - shape.y]
    const { width, height, text, fill, fillOpacity, stroke, strokeOpacity, strokeWidth } = member
    if (text) textSlots.push({ id: member.id, x, y, width, height, text })
    for (const path of member.geometry?.paths ?? []) {
      // The path of a member counts from the member's own corner. For a shape at x 100 and a
      // member at 130, it is moved by 30 to count from the shape's corner.
      const d = formatPathData(transformPath(parsePathData(path.d), [1, 0, 0, 1, x, y]))
      // The order of the spread matters: the paint of the member comes first, fields of the path
      // itself override it, and the moved d replaces the old one last.
      paths.push(withoutGaps({ fill, fillOpacity, stroke, strokeOpacity, strokeWidth, ...path, d }))
    }
  }
  const { width, height } = shape
  return {
    ...rest,
    geometry: withoutGaps({ width, height, paths, textSlots: textSlots.length ? textSlots : undefined }),
  }
}

function isPlainRectangle({ segments }: Outline, { width, height }: Placement): boolean {
  const points = segments.filter(({ type }) => type !== 'Z')
  // Four points when a Z closes the figure, five when the start is repeated at the end.
  if (points.length < 4 || points.length > 5 || points.some(({ type }) => type === 'C')) return false
  const near = (a: number, b: number) => Math.abs(a - b) < 1e-6
  const corners = new Set<string>()
  for (const { points: place } of points) {
    const [x, y] = place as [number, number]
    if (!(near(x, 0) || near(x, width)) || !(near(y, 0) || near(y, height))) return false
    // The set holds one key for each distinct corner, so a repeated start adds nothing, while a
    // path that misses a corner ends with fewer than four.
    corners.add(`${near(x, 0)} ${near(y, 0)}`)
  }
  return corners.size === 4
}

function outlineGeometry(outlines: readonly Outline[], placement: Placement, rounding: number) {
  const { box, toBox } = placement
  return {
    width: box.width,
    height: box.height,
    paths: outlines.map(({ segments, noFill, noLine }): ShapeGeometryPath => {
      // Moved into the box before rounding, because the radius is in pixels and the segments are
      // still in inches.
      const placed = transformPath(segments, toBox)
      return {
        d: formatPathData(rounding > 0.01 ? roundCorners(placed, rounding) : placed),
        ...(noFill && { noFill }),
        ...(noLine && { noLine }),
      }
    }),
  }
}

function readConnectionPoints(
  shape: ShapeCells,
  { width, height, isMirroredX, isMirroredY }: Placement,
): Point[] | undefined {
  const points = shape.rows('Connection').map(({ key }) => {
    // Positions are fractions of the size, so they survive resizing. Cells count upwards from the
    // bottom and the model downwards: Y 0.5 in a height of 2 gives 0.75. A side of 0 is divided by
    // 1 instead, which avoids infinite values.
    const x = (shape.rowNumber('Connection', key, 'X') ?? 0) / (width || 1)
    const y = 1 - (shape.rowNumber('Connection', key, 'Y') ?? 0) / (height || 1)
    return { x: roundLength(isMirroredX ? 1 - x : x), y: roundLength(isMirroredY ? 1 - y : y) }
  })
  return points.length ? points : undefined
}

const DATA_TYPES: Readonly<Record<number, ShapeDataField['type']>> = {
  2: 'number',
  3: 'boolean',
  5: 'date',
  6: 'number',
  7: 'number',
}

function readShapeData(shape: ShapeCells): Record<string, ShapeDataField> | undefined {
  const fields: Record<string, ShapeDataField> = {}
  for (const { key } of shape.rows('Property')) {
    const text = (name: string) => shape.rowText('Property', key, name) || undefined
    // A type that is missing or has no entry in the table is read as text.
    const type = DATA_TYPES[numberOf(text('Type')) ?? 0] ?? 'string'
    const name = dataNameAt(shape, key)
    // Fields are kept by name, so a later row with the same name replaces the earlier one. A value
    // that was never set becomes empty text before it is converted, which makes a number field
    // hold text there if it can't be read as a number.
    fields[name] = withoutGaps<ShapeDataField>({
      name,
      label: text('Label') ?? name,
      type,
      value: dataValue(shape.isUnsetAt('Property', key, 'Value') ? '' : (text('Value') ?? ''), type),
      prompt: text('Prompt'),
      format: text('Format'),
    })
  }
  return Object.keys(fields).length ? fields : undefined
}

function dataValue(text: string, type: ShapeDataField['type']): ShapeDataValue {
  if (type === 'boolean') return isSet(text)
  // A number that can't be read keeps its text, so nothing the user typed is lost. Dates pass
  // through as text as well.
  return type === 'number' ? (numberOf(text) ?? text) : text
}
