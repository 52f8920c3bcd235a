/*
 * Turns a sheet's drawing part into records of pictures, shapes and charts, placed by cell and
 * pixels. Each anchor gives a frame, and the objects inside it are read against that frame into
 * arrays that one context shares. A group calls the object reader again for its members, with
 * frames scaled to the sheet. Styles are what the theme reference gives, overlaid by the object's
 * own properties. The layer of an object is the count of those read before it, so the order of the
 * walk is the stacking order.
 */
import { EMU_PER_PIXEL, EMU_PER_POINT, type OpenXmlPackage, readableBytes, toDataUrl, xmlShare } from '@/ooxml'
import { parseDrawingmlCustomGeometry } from '@/graphics/shapes'
import type { ChartRecord, DrawingRecord, DrawingStyle, ObjectAnchor, WorkbookTheme } from '@/spreadsheet/session/model'
import { attempt } from '../package/damaged-part'
import {
  childOf,
  childrenOf,
  contentOf,
  descendantsOf,
  isOn,
  numberOf,
  parseXmlTree,
  type XmlNode,
} from '../package/xml-tree'
import { readChart } from './chart-reader'
import { readDrawingColor } from './drawing-color'
import { anchorOf, type GridPoint, type SheetGeometry } from './sheet-geometry'

/**
 * Drawings and charts stand in separate lists, but their layer numbers run through both, which
 * keeps the common stacking order.
 */
export interface DrawingReading {
  readonly drawings: readonly DrawingRecord[]
  readonly charts: readonly ChartRecord[]
  /** Parts of the charts by id. */
  readonly chartParts: ReadonlyMap<string, string>
}

/** The application's names of common shapes; others keep those of the file. */
const SHAPE_TYPES: Readonly<Record<string, string>> = {
  rect: 'rectangle',
  roundRect: 'roundedRectangle',
  ellipse: 'ellipse',
  line: 'line',
  straightConnector1: 'connector',
}
/**
 * The reverse of SHAPE_TYPES, so a pair added there is also written back without a change here.
 */
const PRESETS = new Map([
  ...Object.entries(SHAPE_TYPES).map(([preset, type]) => [type, preset] as const),
  // A line with a head.
  ['arrow', 'straightConnector1'],
])

/**
 * A name that is not in the map is taken for a preset of the file itself, the counterpart of
 * readShape keeping presets that it has no name for. A shape without a type becomes a rectangle.
 */
export const presetOf = (shapeType = 'rectangle'): string => PRESETS.get(shapeType) ?? shapeType

/** A frame in pixels, within the anchor that holds it. */
interface Frame {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/**
 * Shared by the reading of one drawing part. The arrays and the map are filled in place, and the
 * copies that readGroup makes still point to the same ones; only the mirroring differs from group
 * to group.
 */
interface Context {
  readonly file: OpenXmlPackage
  readonly part: string
  readonly theme: WorkbookTheme
  readonly geometry: SheetGeometry
  /** Parts with the pictures of controls, by the numbers of their drawings. */
  readonly controlPictures: ReadonlyMap<string, string>
  /** Makes ids from the file's numbers. */
  readonly idOf: (kind: string, number: string) => string
  readonly drawings: DrawingRecord[]
  readonly charts: ChartRecord[]
  readonly chartParts: Map<string, string>
  /** Of the groups around. */
  readonly mirrored: { readonly flipH: boolean; readonly flipV: boolean }
}

/** Reads the pictures, shapes and charts of a sheet's drawing part. */
export function readDrawing(
  file: OpenXmlPackage,
  part: string,
  sheetKey: number,
  theme: WorkbookTheme,
  geometry: SheetGeometry,
  controlPictures: ReadonlyMap<string, string> = new Map(),
): DrawingReading {
  const source = file.load(part) ?? ''
  const context: Context = {
    file,
    part,
    theme,
    geometry,
    controlPictures,
    // The file's number stands last: object 5 on the sheet with key 2 gives "drawing-2-5". The
    // writer finds the element of an object again by that last number, so the form must stay as it
    // is.
    idOf: (kind, number) => `${kind}-${sheetKey}-${number}`,
    drawings: [],
    charts: [],
    chartParts: new Map(),
    mirrored: { flipH: false, flipV: false },
  }
  for (const anchor of contentOf(parseXmlTree(source))) {
    const frame = readAnchor(anchor, geometry)
    if (!frame) continue
    // A record is pushed only after it has been read whole, so a reading that throws leaves no
    // half-made record behind.
    for (const node of contentOf(anchor)) attempt(() => readObject(context, node, frame))
  }
  const { drawings, charts, chartParts } = context
  return { drawings, charts, chartParts }
}

/**
 * Gives the place of an anchor in the given geometry, or undefined for any other element. An
 * anchor between two cells has no size of its own: it depends on the rows and columns between its
 * corners. The writer relies on this when it measures the same anchor with the old and the new
 * geometry.
 */
export function readAnchor(node: XmlNode, geometry: SheetGeometry): ObjectAnchor | undefined {
  // From EMU; a value that is absent counts as 0.
  const pixels = (value: string | undefined) => (numberOf(value) ?? 0) / EMU_PER_PIXEL
  const point = (name: string): GridPoint | undefined => {
    const place = childOf(node, name)
    const part = (member: string) => numberOf(childOf(place, `xdr:${member}`)?.text) ?? 0
    return (
      place && {
        row: part('row'),
        column: part('col'),
        x: part('colOff') / EMU_PER_PIXEL,
        y: part('rowOff') / EMU_PER_PIXEL,
      }
    )
  }
  const from = point('xdr:from')
  const size = childOf(node, 'xdr:ext')?.attributes
  // Without an end corner the frame starts and ends at the same point.
  if (node.name === 'xdr:twoCellAnchor' && from) return geometry.frame(from, point('xdr:to') ?? from)
  if (node.name === 'xdr:oneCellAnchor' && from) return anchorOf(from, pixels(size?.cx), pixels(size?.cy))
  if (node.name !== 'xdr:absoluteAnchor') return undefined
  const place = childOf(node, 'xdr:pos')?.attributes
  // An absolute position counts from the sheet's corner, so it is walked from cell 0, 0 to the
  // cell where it lands.
  return anchorOf(geometry.walk(0, 0, pixels(place?.x), pixels(place?.y)), pixels(size?.cx), pixels(size?.cy))
}

/**
 * Reads one element of an anchor or group and adds its record to the context. Elements that are no
 * object, such as the client data of an anchor, match no branch and add nothing.
 */
function readObject(context: Context, node: XmlNode, anchor: ObjectAnchor, groupId?: string): void {
  const properties = [...descendantsOf(node, 'xdr:cNvPr')][0]?.attributes
  const { id = '0', name = '', descr, hidden } = properties ?? {}
  // A hidden object whose number has a control's picture is shown as that picture, and its hidden
  // flag is then left out.
  const picture = isOn(hidden) ? context.controlPictures.get(id) : undefined
  // Counted over both lists: after two drawings and one chart the next object gets layer 3.
  const layer = context.drawings.length + context.charts.length
  const common = {
    name,
    layer,
    ...(descr ? { altText: descr } : {}),
    anchor,
    ...(groupId ? { groupId } : {}),
    ...(isOn(hidden) && !picture ? { hidden: true } : {}),
  }
  if (picture) context.drawings.push(pictureFrom(context, picture, { id: context.idOf('drawing', id), ...common }))
  else if (node.name === 'xdr:pic')
    context.drawings.push(readPicture(context, node, { id: context.idOf('drawing', id), ...common }))
  else if (node.name === 'xdr:sp' || node.name === 'xdr:cxnSp') {
    context.drawings.push(readShape(context, node, { id: context.idOf('drawing', id), ...common }))
  } else if (node.name === 'xdr:graphicFrame') {
    // The relationship id stands on a c:chart or, for the newer kinds, on a cx:chart. A graphic
    // frame that leads to no chart part, such as that of a slicer, gives no record.
    const reference =
      [...descendantsOf(node, 'c:chart')][0]?.attributes['r:id'] ??
      [...descendantsOf(node, 'cx:chart')][0]?.attributes['r:id']
    const chart = context.file.loadRelationships(context.part).find((one) => one.id === reference)?.partPath
    if (!chart) return
    const frame = { id: context.idOf('chart', id), name, anchor }
    context.charts.push({ ...readChart(context.file.load(chart)!, frame, context.theme), layer })
    context.chartParts.set(frame.id, chart)
  } else if (node.name === 'xdr:grpSp') readGroup(context, node, anchor, context.idOf('group', id))
}

/** Members of a group have frames of their own, in the group's inner coordinates. */
function readGroup(context: Context, node: XmlNode, anchor: ObjectAnchor, groupId: string): void {
  const transform = childOf(childOf(node, 'xdr:grpSpPr'), 'a:xfrm')
  // Mirroring adds up through nested groups, and two flips on the same axis cancel out, hence a
  // comparison and not an "or".
  const flipH = isOn(transform?.attributes.flipH) !== context.mirrored.flipH
  const flipV = isOn(transform?.attributes.flipV) !== context.mirrored.flipV
  // A group without inner coordinates uses its outer frame for them.
  const inner = frameOf(transform, 'a:chOff', 'a:chExt') ?? frameOf(transform, 'a:off', 'a:ext')
  for (const member of contentOf(node)) {
    const own = frameOf(
      childOf(childOf(member, member.name === 'xdr:grpSp' ? 'xdr:grpSpPr' : 'xdr:spPr'), 'a:xfrm'),
      'a:off',
      'a:ext',
    )
    // The group's own header elements have no transform in this place either, so they drop out
    // here.
    if (!own || !inner) continue
    // With an anchor 200 wide around an inner width of 400, members are halved. An inner width of
    // 0 keeps the scale at 1, which avoids a division by zero.
    const scaleX = inner.width ? anchor.width / inner.width : 1
    const scaleY = inner.height ? anchor.height / inner.height : 1
    const [left, top] = [own.x - inner.x, own.y - inner.y]
    // Mirrored members change sides: in an inner width of 100, one at 10 with a width of 30 moves
    // to 60.
    const x = flipH ? inner.width - left - own.width : left
    const y = flipV ? inner.height - top - own.height : top
    // Members keep to the group's cell: rows between them may be shown higher than they are in the file.
    const place = {
      row: anchor.row,
      column: anchor.column,
      x: (anchor.offsetX ?? 0) + Math.max(0, x) * scaleX,
      y: (anchor.offsetY ?? 0) + Math.max(0, y) * scaleY,
    }
    // A member that would begin before the group's edge has been moved to the edge, while its size
    // stays.
    const box = anchorOf(place, own.width * scaleX, own.height * scaleY)
    // The flips go down with the context for readStyle to combine with the member's own. If the
    // member is itself a group, this box becomes its anchor, and its members get the id of that
    // inner group.
    attempt(() => readObject({ ...context, mirrored: { flipH, flipV } }, member, box, groupId))
  }
}

/**
 * Needs both the offset and the extent; without either there is no frame, whereas a single absent
 * number counts as 0.
 */
function frameOf(transform: XmlNode | undefined, offset: string, extent: string): Frame | undefined {
  const place = childOf(transform, offset)?.attributes
  const size = childOf(transform, extent)?.attributes
  if (!place || !size) return undefined
  const pixels = (value: string | undefined) => (numberOf(value) ?? 0) / EMU_PER_PIXEL
  return { x: pixels(place.x), y: pixels(place.y), width: pixels(size.cx), height: pixels(size.cy) }
}

/**
 * What readObject settles before the kind of object matters. Each reader spreads it into its
 * record.
 */
type CommonFields = Pick<DrawingRecord, 'id' | 'name' | 'altText' | 'anchor' | 'layer' | 'groupId' | 'hidden'>

function readPicture(context: Context, node: XmlNode, common: CommonFields): DrawingRecord {
  const blip = childOf(childOf(node, 'xdr:blipFill'), 'a:blip')
  // The id of a relationship of the drawing part. If it leads nowhere, the picture still gets a
  // record, with a data URL of no bytes.
  const reference = blip?.attributes['r:embed']
  const part = context.file.loadRelationships(context.part).find((one) => one.id === reference)?.partPath
  const style = readStyle(childOf(node, 'xdr:spPr'), context)
  const alpha = numberOf(childOf(blip, 'a:alphaModFix')?.attributes.amt)
  const cut = childOf(childOf(node, 'xdr:blipFill'), 'a:srcRect')?.attributes ?? {}
  // Shares that are cut away at each side: an l of 25000 becomes a left of 0.25. Sides of 0 are
  // left out, and so is the whole crop when no side remains.
  const crop = Object.entries({ left: cut.l, top: cut.t, right: cut.r, bottom: cut.b }).flatMap(([side, text]) => {
    const share = numberOf(text)
    return share ? [[side, share / 100_000] as const] : []
  })
  // The opacity of the picture itself comes after the style, so it wins over one that readStyle
  // took from a fill.
  const whole = {
    ...style,
    ...(alpha === undefined ? {} : { opacity: alpha / 100_000 }),
    ...(crop.length ? { crop: Object.fromEntries(crop) } : {}),
  }
  return pictureFrom(context, part, common, whole)
}

/**
 * Serves both embedded pictures and those of controls, which bring a part but no style.
 */
function pictureFrom(
  context: Context,
  part: string | undefined,
  common: CommonFields,
  style: DrawingStyle = {},
): DrawingRecord {
  const contentType = part ? context.file.contentType(part) || 'image/png' : 'image/png'
  let data: string | undefined
  return {
    ...common,
    type: 'image',
    ...(Object.keys(style).length ? { style } : {}),
    contentType,
    // Made when somebody draws the picture: it may be large, and the sheet may never be shown.
    get data() {
      // The data URL is made once and kept. Copying the record with a spread reads this getter at
      // once, since a spread takes the value and not the getter.
      const entry = part ? context.file.get(part) : undefined
      return (data ??= toDataUrl(entry ? readableBytes(entry) : new Uint8Array(), contentType))
    },
  }
}

/**
 * Colour, size, font and weight of the text come from the first run properties found and count for
 * the whole shape, as its style has room for one format only.
 */
function readShape(context: Context, node: XmlNode, common: CommonFields): DrawingRecord {
  const properties = childOf(node, 'xdr:spPr')
  const preset = childOf(properties, 'a:prstGeom')?.attributes.prst
  const custom = childOf(properties, 'a:custGeom')
  const text = readText(childOf(node, 'xdr:txBody'))
  const run = [...descendantsOf(childOf(node, 'xdr:txBody'), 'a:rPr')][0]
  const usual = childOf(node, 'xdr:style')
  // The run's own colour goes before that of the font reference in the shape's style.
  const textColor =
    readDrawingColor(childOf(run, 'a:solidFill'), context.theme)?.color ??
    readDrawingColor(childOf(usual, 'a:fontRef'), context.theme)?.color
  // In hundredths of a point: 1400 is a size of 14.
  const size = numberOf(run?.attributes.sz)
  const family = childOf(run, 'a:latin')?.attributes.typeface
  const customGeometry = custom && parseDrawingmlCustomGeometry(custom)
  // The theme's style is spread first, so whatever the shape says itself replaces it. A connector
  // without a preset is a "connector", any other shape without one a rectangle.
  return {
    ...common,
    type: 'shape',
    shapeType: node.name === 'xdr:cxnSp' && !preset ? 'connector' : (SHAPE_TYPES[preset ?? 'rect'] ?? preset!),
    ...(text ? { text } : {}),
    ...(customGeometry ? { customGeometry } : {}),
    style: {
      ...readUsualStyle(usual, properties, context.theme),
      ...readStyle(properties, context),
      ...(textColor ? { textColor } : {}),
      ...(size ? { fontSize: size / 100 } : {}),
      // Those of the theme begin with a plus sign.
      ...(family && !family.startsWith('+') ? { fontFamily: family } : {}),
      ...(run?.attributes.b === '1' ? { bold: true } : {}),
      ...(text ? readTextPlace(childOf(node, 'xdr:txBody')) : {}),
    },
  }
}

/** Files leave out the upper left; whoever draws a shape leaves out the middle. */
function readTextPlace(body: XmlNode | undefined): DrawingStyle {
  // The first paragraph properties found decide for the whole text. Alignments other than centre
  // and right count as left.
  const { algn = 'l' } = [...descendantsOf(body, 'a:pPr')][0]?.attributes ?? {}
  const { anchor = 't' } = childOf(body, 'a:bodyPr')?.attributes ?? {}
  return {
    ...(algn === 'ctr' ? {} : { textAlign: algn === 'r' ? 'right' : 'left' }),
    ...(anchor === 'ctr' ? {} : { verticalAlign: anchor === 'b' ? 'bottom' : 'top' }),
  }
}

/**
 * Runs are joined without a separator, paragraphs with a line break. A break inside a paragraph
 * gives a line break too, so it comes back as a new paragraph once the text is written anew.
 */
function readText(body: XmlNode | undefined): string {
  return childrenOf(body, 'a:p')
    .map((paragraph) =>
      paragraph.children.map((run) => (run.name === 'a:br' ? '\n' : (childOf(run, 'a:t')?.text ?? ''))).join(''),
    )
    .join('\n')
}

/**
 * Any one of these, even noFill, means that the shape decides for itself and the theme's colour is
 * not used.
 */
const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:pattFill', 'a:blipFill']
/** The theme's three lines, in points. */
const THEME_LINES = [0.5, 1, 1.5]

/** What the shape takes from the theme where it says nothing of its own. */
function readUsualStyle(usual: XmlNode | undefined, own: XmlNode | undefined, theme: WorkbookTheme): DrawingStyle {
  const isFilled = FILLS.some((name) => childOf(own, name))
  const isLined = FILLS.some((name) => childOf(childOf(own, 'a:ln'), name))
  // Without a style element nothing comes from the theme. The flags must say false here, since a
  // record without them counts as filled and lined when it is written.
  if (!usual) return { ...(isFilled ? {} : { fillEnabled: false }), ...(isLined ? {} : { lineEnabled: false }) }
  // An index of 0 stands for no fill or line from the theme.
  const [fillIndex, lineIndex] = ['a:fillRef', 'a:lnRef'].map((name) =>
    Number(childOf(usual, name)?.attributes.idx ?? 0),
  ) as [number, number]
  const fill = fillIndex ? readDrawingColor(childOf(usual, 'a:fillRef'), theme)?.color : undefined
  const line = lineIndex ? readDrawingColor(childOf(usual, 'a:lnRef'), theme)?.color : undefined
  // The width is given even if the shape has a line of its own, as that line may name just a
  // colour; readStyle replaces it where the shape has a width. Index 3 gives 1.5 points.
  return {
    ...(isFilled ? {} : fill ? { fill } : { fillEnabled: false }),
    ...(isLined ? {} : line ? { lineColor: line } : { lineEnabled: false }),
    ...(lineIndex ? { lineWidth: THEME_LINES[lineIndex - 1] ?? 1 } : {}),
  }
}

/**
 * Reads what the properties of a shape or picture state themselves. Fields that are not stated are
 * left out instead of being undefined, since the result is spread over the theme's style and would
 * wipe it out.
 */
function readStyle(properties: XmlNode | undefined, { theme, mirrored }: Context): DrawingStyle {
  const fill = readDrawingColor(childOf(properties, 'a:solidFill'), theme)
  const gradient = childOf(properties, 'a:gradFill')
  // A stop without a readable colour becomes white, one without a position stands at 0.
  const paints = childrenOf(childOf(gradient, 'a:gsLst'), 'a:gs').map((stop) => ({
    position: xmlShare(stop.attributes.pos) ?? 0,
    color: '#FFFFFF',
    ...readDrawingColor(stop, theme),
  }))
  const stops = paints.map(({ position, color }) => ({ position, color }))
  // As see-through as all of its colours are.
  const veil = paints.every(({ opacity }) => opacity === paints[0]?.opacity) ? paints[0]?.opacity : undefined
  // Angles are in 60000ths of a degree: 5400000 is 90 degrees.
  const angle = numberOf(childOf(gradient, 'a:lin')?.attributes.ang)
  const course = childOf(gradient, 'a:path')
    ? ({ type: 'path' } as const)
    : ({ type: 'linear', degree: (angle ?? 0) / 60_000 } as const)
  const line = childOf(properties, 'a:ln')
  const lineColor = readDrawingColor(childOf(line, 'a:solidFill'), theme)
  const width = numberOf(line?.attributes.w)
  const dash = childOf(line, 'a:prstDash')?.attributes.val
  const lineJoin = ['round', 'bevel', 'miter'].find((name) => childOf(line, `a:${name}`))
  const transform = childOf(properties, 'a:xfrm')?.attributes
  // An object flipped within a group that is flipped on the same axis ends up unflipped.
  const flipH = isOn(transform?.flipH) !== mirrored.flipH
  const flipV = isOn(transform?.flipV) !== mirrored.flipV
  // In degrees. A turn of 30 becomes 330 within groups mirrored on one axis and stays 30 if both
  // axes are mirrored; no turn stays 0 and is left out.
  const turn = (numberOf(transform?.rot) ?? 0) / 60_000
  // In a mirror it turns the other way.
  const rotation = turn && mirrored.flipH !== mirrored.flipV ? 360 - turn : turn
  const headOf = (end: string) => {
    const type = childOf(line, end)?.attributes.type
    return type === 'none' ? undefined : type
  }
  // The head is where the line begins and the tail where it ends, so tailEnd gives the end arrow.
  const [startArrow, endArrow] = [headOf('a:headEnd'), headOf('a:tailEnd')]
  const shadow = childOf(childOf(properties, 'a:effectLst'), 'a:outerShdw')
  // A gradient comes after the plain fill and sets fill to its first colour. The writer compares
  // the two later to see whether the gradient still holds.
  return {
    ...(fill ? { fill: fill.color, ...(fill.opacity === undefined ? {} : { opacity: fill.opacity }) } : {}),
    ...(childOf(properties, 'a:noFill') ? { fillEnabled: false } : {}),
    ...(stops.length
      ? {
          fill: stops[0]!.color,
          fillGradient: { ...course, stops },
          ...(veil === undefined ? {} : { opacity: veil }),
        }
      : {}),
    ...(lineColor
      ? { lineColor: lineColor.color, ...(lineColor.opacity === undefined ? {} : { lineOpacity: lineColor.opacity }) }
      : {}),
    ...(childOf(line, 'a:noFill') ? { lineEnabled: false } : {}),
    ...(width ? { lineWidth: width / EMU_PER_POINT } : {}),
    ...(line?.attributes.cap
      ? { lineCap: { rnd: 'round', sq: 'square' }[line.attributes.cap] ?? line.attributes.cap }
      : {}),
    ...(lineJoin ? { lineJoin } : {}),
    ...(dash
      ? { lineDash: /dot$/i.test(dash) && /dash/i.test(dash) ? 'dashDot' : /dash/i.test(dash) ? 'dash' : 'dot' }
      : {}),
    ...(startArrow ? { startArrow } : {}),
    ...(endArrow ? { endArrow } : {}),
    ...(rotation ? { rotation } : {}),
    ...(flipH ? { flipH } : {}),
    ...(flipV ? { flipV } : {}),
    ...(shadow ? { shadow: readShadow(shadow, theme) } : {}),
  } as DrawingStyle
}

/**
 * Turns distance and direction into offsets: 10 pixels at 90 degrees give an x of 0 and a y of 10.
 * Rounding to hundredths removes the tiny remainder that the cosine leaves at right angles. The
 * counterpart is shadowXml.
 */
function readShadow(node: XmlNode, theme: WorkbookTheme): NonNullable<DrawingStyle['shadow']> {
  const distance = (numberOf(node.attributes.dist) ?? 0) / EMU_PER_PIXEL
  const direction = ((numberOf(node.attributes.dir) ?? 0) / 60_000) * (Math.PI / 180)
  return {
    offsetX: Math.round(distance * Math.cos(direction) * 100) / 100,
    offsetY: Math.round(distance * Math.sin(direction) * 100) / 100,
    blur: (numberOf(node.attributes.blurRad) ?? 0) / EMU_PER_PIXEL,
    color: readDrawingColor(node, theme)?.color ?? '#000000',
  }
}
