/*
 * Turns the DrawingML of one drawing into a flat list of elements placed in pixels. ShapeReader
 * walks the tree and passes a Frame down, which each group replaces with one for its own
 * coordinates, so that nested shapes land directly on the drawing. For a shape it works out a box
 * first, then merges line, effects, fill and text from the small readers into one object and
 * appends it; the position in the list is the stacking order. Connectors are queued while walking
 * and tied to their shapes in connected(), which therefore has to be called after the whole
 * drawing is read.
 */
import { EMU_PER_PIXEL } from '@/ooxml'
import { connectionSites, type DrawingGradient, mirroredPlace, type Point, SIDE_MIDDLES } from '@/graphics/shapes'
import { blockText, type CustomGeometry, type PathCommand, type WordDrawingElement } from '@/word/model'
import {
  childOf,
  childrenNamed,
  chosenBranch,
  descendants,
  findIn,
  isOn,
  numberOf,
  pixelsOfEmu,
  shareOf,
  type XmlElement,
} from '../xml/element'
import { connectorOfPreset } from './connector-preset'
import { nodeId, pathOf, type ReadContext, type SourcePart } from './context'
import { defined } from './formats'
import { readDrawingColor, type WordTheme } from './theme'

/** Stretches a group's inner coordinates, in English metric units, onto the drawing's pixels. */
export interface Frame {
  /**
   * The inner point that falls on pixel 0. It is subtracted before scaling: pixel = (value - x) *
   * scaleX, and likewise for y.
   */
  readonly x: number
  readonly y: number
  readonly scaleX: number
  readonly scaleY: number
}

/**
 * The frame to start from outside any group: no shift, just units turned into pixels.
 */
export const WHOLE: Frame = { x: 0, y: 0, scaleX: 1 / EMU_PER_PIXEL, scaleY: 1 / EMU_PER_PIXEL }

/**
 * The name of a hidden shape as large as the drawing, which is none of its elements. Some programs take a group to be as
 * large as its shapes and stretch these to the drawing's size.
 */
export const GROUND = 'Drawing area'

/**
 * A place in the drawing's pixels, with the rotation in degrees. The last three fields are left
 * out when they don't apply, so spreading a box adds no empty keys to an element.
 */
interface Box {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
  readonly rotation?: number
  readonly flipH?: boolean
  readonly flipV?: boolean
}

/**
 * Keeps three decimals, so 1/3 becomes 0.333 and the noise of floating-point division stays out of
 * the elements.
 */
const round = (value: number) => Math.round(value * 1000) / 1000
/**
 * A coordinate that is missing or no number counts as 0.
 */
const emu = (value: string | undefined) => numberOf(value) ?? 0

/**
 * Gives nothing when the transform or its size is missing, and the callers then skip the shape. A
 * missing offset is no obstacle and counts as 0. Sizes are scaled but not shifted: with a frame of
 * x 100 and scale 0.5, an offset of 300 becomes 100 and a width of 300 becomes 150.
 */
function readBox(transform: XmlElement | undefined, frame: Frame): Box | undefined {
  const size = childOf(transform, 'a:ext')?.attributes
  if (!transform || !size) return undefined
  const offset = childOf(transform, 'a:off')?.attributes
  return {
    x: round((emu(offset?.x) - frame.x) * frame.scaleX),
    y: round((emu(offset?.y) - frame.y) * frame.scaleY),
    width: round(emu(size.cx) * frame.scaleX),
    height: round(emu(size.cy) * frame.scaleY),
    ...turn(transform),
  }
}

/**
 * Angles are stored in 60,000ths of a degree, so a rot of 5400000 becomes 90. Flips that are off
 * and a rot of "0" leave no key behind.
 */
function turn({ attributes: { rot, flipH, flipV } }: XmlElement): Pick<Box, 'rotation' | 'flipH' | 'flipV'> {
  return {
    ...(rot && rot !== '0' && { rotation: emu(rot) / 60_000 }),
    ...(flipH && isOn(flipH) && { flipH: true }),
    ...(flipV && isOn(flipV) && { flipV: true }),
  }
}

/** How a shape is turned and mirrored. */
export function turnOf(shape: XmlElement) {
  // Undefined means that there is no transform at all; a transform that neither turns nor mirrors
  // gives an empty object.
  const transform = childOf(childNamed(shape, 'spPr'), 'a:xfrm')
  return transform && turn(transform)
}

/** The coordinates inside a group, given its own place. */
function innerFrame(transform: XmlElement | undefined, frame: Frame): Frame {
  // The stretch is the group's own size against the size of its inner coordinates. Without both
  // there is nothing to compare, and the members stay in the surrounding frame.
  const own = transform && childOf(transform, 'a:ext')?.attributes
  const inner = transform && childOf(transform, 'a:chExt')?.attributes
  if (!own || !inner) return frame
  const offset = childOf(transform, 'a:off')?.attributes
  const innerOffset = childOf(transform, 'a:chOff')?.attributes
  // A group without width holds upright lines; nothing is stretched then.
  const ratio = (outside: string | undefined, inside: string | undefined) => emu(outside) / emu(inside) || 1
  // Scales multiply through nested groups: a group 200 wide with inner coordinates 100 wide, in a
  // frame of scale 0.5, gives 2 * 0.5 = 1.
  const scaleX = ratio(own.cx, inner.cx) * frame.scaleX
  const scaleY = ratio(own.cy, inner.cy) * frame.scaleY
  // The origin is solved so that the inner offset lands where the group's own offset does. With an
  // outer x of 0 and scale 0.5, an offset of 100, an inner offset of 10 and a new scale of 1, x is
  // 10 - 50 = -40; the inner 10 then gives (10 + 40) * 1 = 50, the same pixel as 100 * 0.5.
  return {
    x: emu(innerOffset?.x) - ((emu(offset?.x) - frame.x) * frame.scaleX) / (scaleX || 1),
    y: emu(innerOffset?.y) - ((emu(offset?.y) - frame.y) * frame.scaleY) / (scaleY || 1),
    scaleX,
    scaleY,
  }
}

type Paint = Pick<WordDrawingElement, 'fill' | 'fillOpacity' | 'fillGradient'>

/**
 * The shape's own properties go before its style: no fill, then a solid colour, then a gradient,
 * and the style's colour last. Without any of these the fill is 'none'.
 */
function readFill(theme: WordTheme, properties: XmlElement | undefined, style: XmlElement | undefined): Paint {
  if (childOf(properties, 'a:noFill')) return { fill: 'none' }
  const solid = childOf(properties, 'a:solidFill')
  const reference = childOf(style, 'a:fillRef')
  // Index 0 stands for no fill in the style, so its colour is ignored. Otherwise the colour serves
  // twice, as the fallback fill and as the colour handed on when the shape's own fill is read.
  const styleColor = reference?.attributes.idx === '0' ? undefined : readDrawingColor(theme, reference)
  if (solid) {
    const color = readDrawingColor(theme, solid, styleColor?.hex)
    // A solid fill whose colour can't be resolved yields no fill key at all, which differs from an
    // explicit 'none'.
    return color ? { fill: `#${color.hex}`, ...(color.opacity !== undefined && { fillOpacity: color.opacity }) } : {}
  }
  // The pattern below accepts the indexes 2, 3, 1002 and 1003; 5_400_000 becomes 90 degrees once
  // readGradient has divided it.
  const gradient = childOf(properties, 'a:gradFill')
  // A gradient without a direction has that of the theme's fill: those of all themes run down.
  const usualAngle = /^(?:100)?[23]$/.test(reference?.attributes.idx ?? '') ? 5_400_000 : undefined
  if (gradient) return { fillGradient: readGradient(theme, gradient, styleColor?.hex, usualAngle) }
  // Whatever kind of fill the theme keeps under that index, the shape gets the reference's flat
  // colour.
  return styleColor ? { fill: `#${styleColor.hex}` } : { fill: 'none' }
}

function readGradient(
  theme: WordTheme,
  gradient: XmlElement,
  placeholder: string | undefined,
  usualAngle: number | undefined,
): DrawingGradient {
  // The gradient's own direction wins over the usual one. When neither exists the angle is left
  // out rather than set to 0.
  const angle = numberOf(childOf(gradient, 'a:lin')?.attributes.ang) ?? usualAngle
  return {
    type: childOf(gradient, 'a:path') ? 'radial' : 'linear',
    ...(angle !== undefined && { angle: angle / 60_000 }),
    stops: childrenNamed(childOf(gradient, 'a:gsLst'), 'a:gs').map((stop) => {
      // A stop without a readable colour turns white, and one without a position goes to the
      // start, so the number of stops is kept.
      const color = readDrawingColor(theme, stop, placeholder)
      return {
        offset: shareOf(stop.attributes.pos) ?? 0,
        color: `#${color?.hex ?? 'FFFFFF'}`,
        ...(color?.opacity !== undefined && { opacity: color.opacity }),
      }
    }),
  }
}

/** By their number in the theme, where that doesn't say it. */
const LINE_WIDTHS = [EMU_PER_PIXEL, 6350, 12_700, 19_050]
/**
 * Arrowheads whose name differs here; other names pass through unchanged, so 'triangle' stays
 * 'triangle'.
 */
const ARROWS: Readonly<Record<string, string>> = { none: 'none', arrow: 'open' }

function readLine(theme: WordTheme, line: XmlElement | undefined, style: XmlElement | undefined) {
  const reference = childOf(style, 'a:lnRef')
  // The index counts from 1, and 0 means that the style draws no line. The style's colour is then
  // not read, and the line needs one of its own.
  const index = numberOf(reference?.attributes.idx) ?? 0
  const styleColor = index > 0 ? readDrawingColor(theme, reference) : undefined
  if (childOf(line, 'a:noFill')) return { stroke: 'none', strokeWidth: 0 }
  const solid = childOf(line, 'a:solidFill')
  const color = solid ? readDrawingColor(theme, solid, styleColor?.hex) : styleColor
  // The colour decides whether there is a line: a width or dash without a colour still gives none.
  if (!color) return { stroke: 'none', strokeWidth: 0 }
  // The line's own width comes first, then the theme's, then the usual one. The theme's list
  // starts at 0 and LINE_WIDTHS at 1, its first entry being for index 0: index 2 looks at
  // lineWidths[1] and then at LINE_WIDTHS[2], which is 12,700.
  const width = numberOf(line?.attributes.w) ?? theme.lineWidths?.[index - 1] ?? LINE_WIDTHS[index] ?? EMU_PER_PIXEL
  const dash = childOf(line, 'a:prstDash')?.attributes.val
  const arrow = (name: string) => {
    const type = childOf(line, name)?.attributes.type
    // An end of type 'none' is treated like a missing one and yields undefined.
    return type && type !== 'none' ? (ARROWS[type] ?? type) : undefined
  }
  return defined({
    stroke: `#${color.hex}`,
    strokeOpacity: color.opacity,
    strokeWidth: round(width / EMU_PER_PIXEL),
    strokeDash: dash && dash !== 'solid' ? dash : undefined,
    startArrow: arrow('a:headEnd'),
    endArrow: arrow('a:tailEnd'),
  })
}

/**
 * Each effect adds its key when its element is there, so a plain shape gets an empty object and
 * its element stays free of effect fields.
 */
function readEffects(theme: WordTheme, properties: XmlElement | undefined) {
  const effects = childOf(properties, 'a:effectLst')
  const shadow = childOf(effects, 'a:outerShdw')
  const glow = childOf(effects, 'a:glow')
  const bevel = childOf(childOf(properties, 'a:sp3d'), 'a:bevelT')
  // Shadow and glow both carry their colour as a child, read the same way; black stands in when it
  // can't be resolved.
  const paint = (holder: XmlElement) => {
    const color = readDrawingColor(theme, holder)
    return { color: `#${color?.hex ?? '000000'}`, ...(color?.opacity !== undefined && { opacity: color.opacity }) }
  }
  // Directions are again 60,000ths of a degree, and absent lengths count as 0. A bevel is dropped
  // when its width or height is written as "0", but one that leaves them out still counts.
  return {
    ...(shadow && {
      shadow: {
        angle: emu(shadow.attributes.dir) / 60_000,
        distancePx: pixelsOfEmu(shadow.attributes.dist) ?? 0,
        blurPx: pixelsOfEmu(shadow.attributes.blurRad) ?? 0,
        ...paint(shadow),
      },
    }),
    ...(glow && { glow: { radiusPx: pixelsOfEmu(glow.attributes.rad) ?? 0, ...paint(glow) } }),
    ...(bevel && bevel.attributes.w !== '0' && bevel.attributes.h !== '0' && { bevel: true }),
  }
}

/**
 * Path elements by the name of their command; an element that isn't listed is read as a line.
 */
const POINTS: Readonly<Record<string, [name: PathCommand[0], count: number]>> = {
  'a:moveTo': ['move', 1],
  'a:lnTo': ['line', 1],
  'a:quadBezTo': ['quad', 2],
  'a:cubicBezTo': ['cubic', 3],
}

/** A shape's own outline; nothing when its points are worked out by formulas. */
function readGeometry(geometry: XmlElement | undefined): CustomGeometry | undefined {
  // All paths are read before the outline is accepted or rejected as a whole, so a shape never
  // gets half of its outline.
  const list = childrenNamed(childOf(geometry, 'a:pathLst'), 'a:path')
  const first = list[0]?.attributes
  if (!first) return undefined
  // The helper below clears this as a side effect when a coordinate is no plain number, such as
  // the name of a guide. It has to be tested after the paths are mapped.
  let isPlain = true
  const number = (text: string | undefined) => {
    const value = numberOf(text)
    if (value === undefined) isPlain = false
    return value ?? 0
  }
  const paths = list.map(({ attributes, children }) => {
    const commands = children.map((command): PathCommand => {
      if (command.name === 'a:close') return ['close']
      const { wR, hR, stAng, swAng } = command.attributes
      if (command.name === 'a:arcTo') {
        // Radii stay in the path's units, while both angles become degrees.
        return ['arc', number(wR), number(hR), number(stAng) / 60_000, number(swAng) / 60_000]
      }
      // Points are flattened to x, y, x, y, so a cubic curve with three points carries six numbers
      // after its name.
      const points = command.children.flatMap((point) => [number(point.attributes.x), number(point.attributes.y)])
      return [POINTS[command.name]?.[0] ?? 'line', ...points]
    })
    return {
      commands,
      ...(attributes.fill !== undefined && { fill: attributes.fill }),
      ...(attributes.stroke !== undefined && { stroke: isOn(attributes.stroke) }),
    }
  })
  // The first path's size is taken for the whole outline. It must be above zero, as an outline
  // without an extent can't be fitted to the shape's box.
  const width = numberOf(first.w) ?? 0
  const height = numberOf(first.h) ?? 0
  return isPlain && width > 0 && height > 0 ? { width, height, paths } : undefined
}

/**
 * Directions that aren't listed keep the file's own name.
 */
const DIRECTIONS: Readonly<Record<string, string>> = { vert: 'vertical', vert270: 'vertical270', eaVert: 'vertical' }

/**
 * Without body properties nothing is set, not even the alignment; with them the alignment is at
 * least 'top'.
 */
function readTextFrame(body: XmlElement | undefined) {
  if (!body) return {}
  const { lIns, rIns, tIns, bIns, anchor, vert, wrap } = body.attributes
  const inset = (value: string | undefined, absent: number) => pixelsOfEmu(value) ?? absent
  // One given margin is enough to fill in all four: with just the left one set, the right becomes
  // 9.6 pixels and top and bottom 4.8. With none given the field is left out.
  const hasMargins = lIns ?? rIns ?? tIns ?? bIns
  return defined({
    textMargins: hasMargins
      ? { top: inset(tIns, 4.8), right: inset(rIns, 9.6), bottom: inset(bIns, 4.8), left: inset(lIns, 9.6) }
      : undefined,
    verticalAlignment: anchor === 'ctr' ? ('middle' as const) : anchor === 'b' ? ('bottom' as const) : ('top' as const),
    textDirection: vert && vert !== 'horz' ? (DIRECTIONS[vert] ?? vert) : undefined,
    textWrap: wrap === 'none' ? false : undefined,
    textFit: childOf(body, 'a:normAutofit') ? 'shrink' : childOf(body, 'a:spAutoFit') ? 'resize' : undefined,
  })
}

/** Texts that name no typeface of their own have one of the theme's. */
function drawingFont(theme: WordTheme, typeface: string | undefined, style: XmlElement | undefined) {
  // A leading plus sign marks a reference to the theme, such as +mj-lt for the major typeface;
  // other names are used as they stand.
  if (typeface && !typeface.startsWith('+')) return typeface
  // The style is asked when the text names no typeface at all. Anything that isn't major falls to
  // the minor typeface.
  const isMajor = typeface ? typeface.startsWith('+mj') : childOf(style, 'a:fontRef')?.attributes.idx === 'major'
  return (isMajor ? theme.major : theme.minor).latin
}

/** The plain text of a DrawingML text body, with its first run's format. */
function readDrawingText(theme: WordTheme, body: XmlElement | undefined, style: XmlElement | undefined) {
  const paragraphs = childrenNamed(body, 'a:p')
  // Children without a text contribute an empty string, and both line breaks and paragraph ends
  // become a newline: two paragraphs "a" and "b" give "a\nb".
  const text = paragraphs
    .map((paragraph) =>
      paragraph.children.map((child) => (child.name === 'a:br' ? '\n' : (childOf(child, 'a:t')?.text ?? ''))).join(''),
    )
    .join('\n')
  // Leaves format and alignment out too, so the caller's colour from the style remains in force.
  if (!text) return {}
  const properties = descendants(body, 'a:rPr')[0]
  const color =
    readDrawingColor(theme, childOf(properties, 'a:solidFill')) ?? readDrawingColor(theme, childOf(style, 'a:fontRef'))
  // Sizes are in hundredths of a point: 1800 becomes 18.
  const size = numberOf(properties?.attributes.sz)
  // The first paragraph's alignment holds for the whole text; values other than centre and right,
  // justified among them, become left.
  const align = childOf(paragraphs[0], 'a:pPr')?.attributes.algn
  return {
    text,
    textFormat: defined({
      fontSizePt: size === undefined ? undefined : size / 100,
      fontFamily: drawingFont(theme, childOf(properties, 'a:latin')?.attributes.typeface, style),
      bold: properties?.attributes.b === undefined ? undefined : isOn(properties.attributes.b),
      italic: properties?.attributes.i === undefined ? undefined : isOn(properties.attributes.i),
      color: color && `#${color.hex}`,
    }),
    textAlignment: align === 'ctr' ? ('center' as const) : align === 'r' ? ('right' as const) : ('left' as const),
  }
}

/**
 * Presets that count as connectors even when the file stores them as ordinary shapes.
 */
const CONNECTORS = /^(line|straightConnector1|bentConnector\d|curvedConnector\d)$/

/** Reads the shapes, pictures and groups of one drawing. */
export class ShapeReader {
  /**
   * In drawing order from back to front; an element's zIndex is the length of this list just
   * before it is added.
   */
  readonly elements: WordDrawingElement[] = []
  /** By the numbers in the file. */
  private readonly numbered = new Map<string, WordDrawingElement>()
  /**
   * Connectors that name a shape at one end at least. They wait here because that shape may come
   * later in the file.
   */
  private readonly linked: { readonly line: WordDrawingElement; readonly settings: XmlElement }[] = []

  constructor(
    private readonly context: ReadContext,
    private readonly part: SourcePart,
  ) {}

  /** All elements, connectors with the shapes that they hold on to. */
  connected(): readonly WordDrawingElement[] {
    if (this.linked.length === 0) return this.elements
    // Keyed by the element object itself, so the line queued in shape() must be the very object
    // that was added to the list. Linked connectors are copied and the stored elements stay as
    // they were.
    const links = new Map(this.linked.map(({ line, settings }) => [line, this.links(settings)]))
    return this.elements.map((element) => (links.has(element) ? { ...element, ...links.get(element) } : element))
  }

  /**
   * Each end is resolved by itself: if its shape is unknown or has no such site, that end stays
   * free and the other can still hold.
   */
  private links(settings: XmlElement): Partial<WordDrawingElement> {
    const end = (name: string, which: 'from' | 'to') => {
      const { id, idx } = childOf(settings, name)?.attributes ?? {}
      const shape = id === undefined ? undefined : this.numbered.get(id)
      // A connection without an index uses the first site.
      const site = shape && connectionSites(shape)[numberOf(idx) ?? 0]
      if (!site) return {}
      const place = mirroredPlace(site, shape)
      // The mirroring is applied before this comparison, so a flipped shape is matched by the side
      // that is seen. A site within 0.001 of a side's middle is stored as that side's index, any
      // other as a position.
      const side = SIDE_MIDDLES.findIndex(({ x, y }) => Math.hypot(x - place.x, y - place.y) < 0.001)
      return {
        [`${which}ElementId`]: shape.id,
        ...(side < 0 ? { [`${which}ConnectionPosition`]: place } : { [`${which}ConnectionSite`]: side }),
      }
    }
    return { ...end('a:stCxn', 'from'), ...end('a:endCxn', 'to') }
  }

  private add(element: WordDrawingElement, source: XmlElement): void {
    this.elements.push(element)
    const number = factsOf(source)?.id
    // If a number occurs twice, the first element keeps it and connectors attach to that one.
    if (number !== undefined && !this.numbered.has(number)) this.numbered.set(number, element)
  }

  /** The children of a canvas, group or diagram. */
  readAll(parent: XmlElement, path: string, frame: Frame, groupId?: string): void {
    // The index counts all children, also those that yield no element, so that a path leads back
    // to the same node in the source.
    for (const [index, child] of parent.children.entries()) {
      const at = pathOf(path, index)
      if (child.name === 'mc:AlternateContent') {
        // One branch of the alternatives is read, or the same shape would appear twice. The path
        // gains two steps, one for the wrapper and one for the branch, while frame and group stay
        // the same.
        const branch = chosenBranch(child)
        if (branch) this.readAll(branch, pathOf(at, child.children.indexOf(branch)), frame, groupId)
      } else this.read(child, at, frame, groupId)
    }
  }

  /** The members of a drawing that is a group as a whole: each can be taken by itself, as in a canvas. */
  readMembers(group: XmlElement, path: string, frame: Frame): void {
    const transform = findIn(childNamed(group, 'grpSpPr'), 'a:xfrm')
    // No group id is passed on, so direct members stand alone; a group nested among them still
    // gets an id of its own.
    this.readAll(group, path, innerFrame(transform, frame))
  }

  read(element: XmlElement, path: string, frame: Frame, groupId?: string, box?: Box): void {
    // The namespace prefix is cut off, since the same kinds of elements occur under several.
    const local = element.name.slice(element.name.indexOf(':') + 1)
    if (local === 'wgp' || local === 'grpSp') {
      const transform = findIn(childNamed(element, 'grpSpPr'), 'a:xfrm')
      // Groups become no elements themselves. The outermost id is kept, so members at any depth
      // belong to one group.
      return this.readAll(element, path, innerFrame(transform, frame), groupId ?? nodeId('group', path))
    }
    // Other children, such as a group's properties, are passed over. A given box applies to shapes
    // and connectors but not to pictures or groups.
    if (local === 'sp' || local === 'wsp' || local === 'cxnSp') this.shape(element, path, frame, groupId, box)
    else if (local === 'pic') this.picture(element, path, frame, groupId)
  }

  private shape(element: XmlElement, path: string, frame: Frame, groupId?: string, whole?: Box): void {
    const { theme } = this.context
    const names = this.names(element)
    // Both the flag and the name are required: a visible shape that happens to have this name is
    // kept.
    if (names.hidden && names.name === GROUND) return
    const properties = childNamed(element, 'spPr')
    const style = childNamed(element, 'style')
    // A box from the caller replaces the shape's own transform entirely, with its rotation and
    // flips.
    const box = whole ?? readBox(childOf(properties, 'a:xfrm'), frame)
    if (!box) return
    const preset = childOf(properties, 'a:prstGeom')?.attributes.prst
    const shapeAdjustments = readAdjustments(childOf(properties, 'a:prstGeom'))
    const isConnector = childNamed(element, 'cNvCnPr') !== undefined || CONNECTORS.test(preset ?? '')
    const common = {
      id: nodeId('element', path),
      sourcePath: path,
      ...names,
      zIndex: this.elements.length,
      ...(groupId && { groupId }),
      ...readLine(theme, childOf(properties, 'a:ln'), style),
      ...readEffects(theme, properties),
    }
    // A connector takes its geometry from its preset and box, and gets neither fill nor text.
    if (isConnector) {
      const line: WordDrawingElement = {
        ...common,
        kind: 'connector',
        connectorType: preset?.startsWith('bent') ? 'elbow' : preset?.startsWith('curved') ? 'curved' : 'straight',
        ...connectorOfPreset({ preset: preset ?? 'line', adjustments: shapeAdjustments }, box),
      }
      this.add(line, element)
      const settings = childNamed(element, 'cNvCnPr')
      if (settings && (childOf(settings, 'a:stCxn') ?? childOf(settings, 'a:endCxn'))) {
        this.linked.push({ line, settings })
      }
      return
    }
    const customGeometry = readGeometry(childOf(properties, 'a:custGeom'))
    // Diagrams show their pictures as fills.
    const blip = element.name === 'dsp:sp' ? findIn(properties, 'a:blipFill', 'a:blip') : undefined
    const relationshipId = blip?.attributes['r:embed'] ?? blip?.attributes['r:link']
    if (relationshipId !== undefined) {
      // Relationship ids are unique within one part, so the part's path travels with the id. The
      // suffix keeps this id apart from that of the shape, which has the same path.
      const picture = {
        id: `${common.id}-picture`,
        sourcePath: path,
        src: '',
        relationshipId,
        partPath: this.part.path,
      }
      const outline = preset && preset !== 'rect' ? { shapeType: preset } : {}
      // The picture goes in first and so lies beneath the text. Without any text run it stands for
      // the whole shape.
      this.elements.push({ ...picture, kind: 'image', ...box, ...outline, zIndex: this.elements.length })
      if (!findIn(childNamed(element, 'txBody'), 'a:p', 'a:r')) return
    }
    // The zIndex is taken anew because a picture may have used up the one in common: with four
    // elements before, the picture gets 4 and the shape 5.
    const shape: WordDrawingElement = {
      ...common,
      zIndex: this.elements.length,
      kind: 'shape',
      ...(element.attributes.modelId && { diagramShapeId: element.attributes.modelId }),
      ...box,
      shapeType: preset ?? 'rect',
      ...(shapeAdjustments.length > 0 && { shapeAdjustments }),
      ...(customGeometry && { customGeometry }),
      ...readFill(theme, properties, style),
      ...readTextFrame(childNamed(element, 'bodyPr') ?? findIn(childNamed(element, 'txBody'), 'a:bodyPr')),
      ...this.text(element, path, style),
    }
    this.add(shape, element)
  }

  private text(element: XmlElement, path: string, style: XmlElement | undefined) {
    // Both searches give -1 when nothing is found, and a missing box makes the content -1 as well.
    const box = element.children.findIndex((child) => child.name.endsWith(':txbx'))
    const content = element.children[box]?.children.findIndex((child) => child.name.endsWith(':txbxContent')) ?? -1
    // Texts without a colour of their own have that of the shape's style, also those that are written later.
    const color = readDrawingColor(this.context.theme, childOf(style, 'a:fontRef'))
    const look = color && { textFormat: { color: `#${color.hex}` } }
    const next = childNamed(element, 'linkedTxbx')?.attributes
    // A continuation holds no text, just the chain's name and its place in it. The box with the
    // content is part 0, so a missing or zero seq counts as 1.
    if (next) return { ...look, textChain: { name: next.id ?? '', part: Number(next.seq) || 1 } }
    // A text format found in the body replaces the style's as a whole; the style's colour isn't
    // lost, as readDrawingText falls back to it.
    if (content < 0) return { ...look, ...readDrawingText(this.context.theme, childNamed(element, 'txBody'), style) }
    // The blocks' path runs through the text box and its content, as both are levels of the
    // source.
    const at = pathOf(pathOf(path, box), content)
    const textBlocks = this.context.readBlocks(element.children[box]!.children[content]!.children, at, this.part)
    const { id: name } = element.children[box]!.attributes
    const chain = name === undefined ? {} : { textChain: { name, part: 0 } }
    return { textBlocks, text: textBlocks.map(blockText).join('\n'), ...chain, ...look }
  }

  private picture(element: XmlElement, path: string, frame: Frame, groupId?: string): void {
    const properties = childNamed(element, 'spPr')
    const box = readBox(childOf(properties, 'a:xfrm'), frame)
    const blip = findIn(childNamed(element, 'blipFill'), 'a:blip')
    // A picture needs a size and an image reference. One whose reference has no relationship id is
    // still added, without that field.
    if (!box || !blip) return
    const relationshipId = blip.attributes['r:embed'] ?? blip.attributes['r:link']
    const preset = childOf(properties, 'a:prstGeom')?.attributes.prst
    const image: WordDrawingElement = {
      id: nodeId('element', path),
      sourcePath: path,
      kind: 'image',
      ...box,
      ...this.names(element),
      src: '',
      ...(relationshipId !== undefined && { relationshipId }),
      ...(preset && preset !== 'rect' && { shapeType: preset }),
      zIndex: this.elements.length,
      ...(groupId && { groupId }),
    }
    this.add(image, element)
  }

  private names(element: XmlElement) {
    const facts = factsOf(element)
    // The locks sit at different depths: directly in a shape's or connector's properties, but one
    // level further down in a picture's. Both levels are searched.
    const locks = ['cNvSpPr', 'cNvCnPr', 'nvPicPr']
      .flatMap((name) => childNamed(element, name) ?? [])
      .flatMap(({ children }) => [...children, ...children.flatMap((child) => child.children)])
      .find(({ name }) => /^a:(?:sp|cxnSp|pic)Locks$/.test(name))
    // Hidden elements are marked, not dropped, so they keep their place in the stacking order.
    return {
      ...(facts?.name && { name: facts.name }),
      ...(facts?.descr && { altText: facts.descr }),
      ...(facts?.hidden && isOn(facts.hidden) && { hidden: true }),
      ...(locks?.attributes.noMove && isOn(locks.attributes.noMove) && { locked: true }),
    }
  }
}

/**
 * Looks for the prefix of the element itself, so wps:wsp is described by the first wps:cNvPr
 * inside it. This and the next helper are constants below the class, which works because they are
 * first called when a drawing is read.
 */
const factsOf = (element: XmlElement) => descendants(element, `${element.name.split(':')[0]}:cNvPr`)[0]?.attributes

/** A child by its local name: shapes have the same parts in several namespaces. */
const childNamed = (element: XmlElement, local: string): XmlElement | undefined =>
  element.children.find((child) => child.name.endsWith(`:${local}`))

/**
 * A box from the corner of the drawing, neither turned nor mirrored, in the form that read() takes
 * for its box.
 */
export const wholeBox = (width: number, height: number): Box & Point => ({ x: 0, y: 0, width, height })

function readAdjustments(preset: XmlElement | undefined) {
  return (childOf(preset, 'a:avLst')?.children ?? []).flatMap(({ attributes: { name, fmla } }) => {
    // Just fixed values are kept: "val 50000" gives 50000. Other formulas give NaN and are
    // dropped, so the list can be shorter than the file's.
    const value = Number(/^val\s+(-?\d+)$/.exec(fmla ?? '')?.[1] ?? NaN)
    return name && Number.isFinite(value) ? [{ name, value }] : []
  })
}
