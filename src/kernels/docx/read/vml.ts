/*
 * Turns an element that holds a shape of the older vector markup into one node of the document: a
 * picture when the shape shows an image or the element embeds an object, otherwise a drawing.
 * Position, wrapping and size come from the style of the first shape found. For a drawing, a
 * reader walks that shape and its nested groups, converts group units to pixels through a frame
 * per level, and appends flat elements to one shared array. The order of appending sets the
 * stacking. Text boxes go back through the context's block reader.
 */
import { EMU_PER_PIXEL } from '@/ooxml'
import {
  blockText,
  type DrawingNode,
  type EmbeddedObject,
  type ObjectPlacement,
  type PictureNode,
  type WordDrawingElement,
} from '@/word/model'
import { connectorOfPreset } from './connector-preset'
import { childOf, descendants, numberOf, type XmlElement } from '../xml/element'
import { nodeId, pathOf, type ReadContext, type SourcePart } from './context'
import { defined } from './formats'
import { readVmlPath, vmlPreset } from './vml-geometry'

/** Drawings of the older vector format, and objects of other programs, which show a picture in it. */

type Declarations = Readonly<Record<string, string>>

/**
 * Splits at the first colon only, so values may hold colons. Names are lower-cased but values keep
 * their case, and of repeated names the last one wins.
 */
function parseStyle(style: string | undefined): Declarations {
  const found: Record<string, string> = {}
  for (const declaration of (style ?? '').split(';')) {
    const colon = declaration.indexOf(':')
    if (colon > 0) found[declaration.slice(0, colon).trim().toLowerCase()] = declaration.slice(colon + 1).trim()
  }
  return found
}

/**
 * Pixels per unit at 96 to the inch, so 12pt is 16 pixels.
 */
const UNITS: Readonly<Record<string, number>> = {
  px: 1,
  pt: 96 / 72,
  in: 96,
  cm: 96 / 2.54,
  mm: 9.6 / 2.54,
  pc: 16,
  emu: 1 / EMU_PER_PIXEL,
}

/** A length in pixels; a bare number counts pixels, or a group's own units by `scale`. */
function pixels(value: string | undefined, scale = 1): number | undefined {
  // Anything but a number with an optional unit, such as "auto" or "50%", gives undefined, which
  // lets callers fall back with `??`.
  const match = /^([+-]?[\d.]+)\s*([a-z]*)$/i.exec(value ?? '')
  if (!match) return undefined
  const unit = match[2] ? UNITS[match[2].toLowerCase()] : scale
  // Rounded to thousandths: "10pt" gives 13.333.
  return unit === undefined ? undefined : Math.round(Number(match[1]) * unit * 1000) / 1000
}

const NAMED: Readonly<Record<string, string>> = {
  black: '#000000',
  white: '#FFFFFF',
  red: '#FF0000',
  green: '#008000',
  blue: '#0000FF',
  yellow: '#FFFF00',
  gray: '#808080',
  silver: '#C0C0C0',
  window: '#FFFFFF',
}

/**
 * Only the first word counts, so "#4f81bd [3204]" gives "#4F81BD". Short forms double each digit:
 * "#f60" becomes "#FF6600". Unknown words give `absent`, which is black for strokes and white for
 * fills.
 */
function color(value: string | undefined, absent: string): string {
  const word = (value ?? '').split(/\s/)[0]!.toLowerCase()
  if (/^#[0-9a-f]{6}$/.test(word)) return word.toUpperCase()
  if (/^#[0-9a-f]{3}$/.test(word)) return word.replace(/[^#]/g, '$&$&').toUpperCase()
  return NAMED[word] ?? absent
}

/**
 * `v:shapetype` isn't listed, so a definition that stands before its shape is passed over.
 */
const SHAPES = new Set(['v:rect', 'v:roundrect', 'v:oval', 'v:shape', 'v:line', 'v:polyline', 'v:curve', 'v:arc'])
const isShape = ({ name }: XmlElement): boolean => SHAPES.has(name) || name === 'v:group'

/** The outline that text follows, in the same units as that of newer drawings. */
function readOutline(coordinates: string | undefined): ObjectPlacement['wrapPolygon'] {
  const numbers = (coordinates ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  // An outline needs three points, hence six numbers. Missing coordinates split into one empty
  // text, which counts as a single 0 and fails here too.
  if (numbers.length < 6 || !numbers.every(Number.isFinite)) return undefined
  return Array.from({ length: numbers.length >> 1 }, (_, at) => ({ x: numbers[2 * at]!, y: numbers[2 * at + 1]! }))
}

function readPlacement(style: Declarations, wrap: XmlElement | undefined, outline?: string): ObjectPlacement {
  // Without absolute positioning the shape sits in the line of text, and its offsets and wrapping
  // are ignored.
  if (style.position !== 'absolute') return { wrap: 'inline' }
  const height = numberOf(style['z-index'])
  const isBehind = (height ?? 0) < 0
  const kinds: Readonly<Record<string, ObjectPlacement['wrap']>> = {
    square: 'square',
    tight: 'tight',
    through: 'through',
    topAndBottom: 'topBottom',
  }
  // "text" means the same as no value: the column across and the paragraph down. The ending is
  // cut, so "left-margin-area" becomes "left-margin".
  const relative = (name: string, absent: string) => {
    const value = style[`mso-position-${name}-relative`]
    return value === undefined || value === 'text' ? absent : value.replace(/-area$/, '')
  }
  // "absolute" says that the offset decides, so it must give undefined here for the margins to be
  // read instead.
  const align = (name: string) => {
    const value = style[`mso-position-${name}`]
    return value && value !== 'absolute' ? { align: value } : undefined
  }
  const distance = (side: string, absent: number) => pixels(style[`mso-wrap-distance-${side}`]) ?? absent
  const wrapPolygon = readOutline(outline)
  // A wrap type that is written wins; only without a known one does the sign of the z-index choose
  // between behind and in front. Negative heights are added to `MOST_BEHIND`, which keeps their
  // order: -3 gives 503316477, just below the 503316478 of -2.
  return {
    wrap: kinds[wrap?.attributes.type ?? ''] ?? (isBehind ? 'behindText' : 'inFrontText'),
    horizontalPosition: {
      relativeTo: relative('horizontal', 'column'),
      ...(align('horizontal') ?? { offsetPx: pixels(style['margin-left'] ?? style.left) ?? 0 }),
    },
    verticalPosition: {
      relativeTo: relative('vertical', 'paragraph'),
      ...(align('vertical') ?? { offsetPx: pixels(style['margin-top'] ?? style.top) ?? 0 }),
    },
    // What isn't written is an eighth of an inch beside the text, and nothing above and below it.
    distanceFromTextPx: {
      top: distance('top', 0),
      right: distance('right', 12),
      bottom: distance('bottom', 0),
      left: distance('left', 12),
    },
    ...(wrapPolygon && { wrapPolygon }),
    ...(WRAP_SIDES[wrap?.attributes.side ?? ''] && { wrapText: WRAP_SIDES[wrap!.attributes.side!] }),
    ...(isBehind && { __docxBehindDocument: true }),
    ...(height !== undefined && { __docxStackHeight: isBehind ? MOST_BEHIND + height : height }),
  }
}

/** Behind the text, numbers count up to nothing. */
export const MOST_BEHIND = 503_316_480

/**
 * Sides that aren't listed leave `wrapText` out.
 */
const WRAP_SIDES: Readonly<Record<string, string>> = {
  both: 'bothSides',
  left: 'left',
  right: 'right',
  largest: 'largest',
}

export function readVml(
  context: ReadContext,
  part: SourcePart,
  element: XmlElement,
  path: string,
): PictureNode | DrawingNode {
  // With no shape the index is -1 and `shape` is undefined. The steps below allow for that, since
  // an embedded object can still give a picture.
  const index = element.children.findIndex(isShape)
  const shape = element.children[index]
  const style = parseStyle(shape?.attributes.style)
  const object = childOf(element, 'o:OLEObject')
  const line = shape?.name === 'v:line' ? lineBox(shape) : undefined
  // A line's box is put back into the style as pixel lengths, so that `readPlacement` can treat it
  // like other shapes. For sizes, the line's box goes first, even when it is 0, then the style,
  // then the element's original size in twips.
  const common = {
    ...readPlacement(
      line ? { ...style, left: `${line.left}px`, top: `${line.top}px` } : style,
      childOf(shape, 'w10:wrap'),
      shape?.attributes.wrapcoords,
    ),
    ...defined({
      widthPx: line?.width ?? pixels(style.width) ?? pixels(twips(element.attributes['w:dxaOrig'])),
      heightPx: line?.height ?? pixels(style.height) ?? pixels(twips(element.attributes['w:dyaOrig'])),
      altText: shape?.attributes.alt,
    }),
    sourceType: 'vmlPicture' as const,
    sourcePath: path,
  }
  const isHidden = style.visibility === 'hidden'
  const image = childOf(shape, 'v:imagedata')
  // A hidden image gives a drawing without elements instead, but an embedded object remains a
  // picture even when its shape is hidden, so that the object isn't lost.
  if ((image && !isHidden) || object) {
    const relationshipId = image?.attributes['r:id'] ?? image?.attributes['o:relid']
    return {
      id: nodeId('drawing', path),
      type: 'inlinePicture',
      src: '',
      ...common,
      ...(relationshipId !== undefined && { relationshipId }),
      ...(object && { embeddedObject: readObject(part, object) }),
    }
  }
  const elements: WordDrawingElement[] = []
  if (shape && !isHidden) {
    const at = pathOf(path, index)
    // The reader returns nothing and fills `elements`. Starting the frame at the line's corner
    // makes its ends relative to the drawing rather than to the page text.
    new VmlReader(context, part, elements).read(shape, at, {
      x: line?.left ?? 0,
      y: line?.top ?? 0,
      scaleX: 1,
      scaleY: 1,
      whole: { width: common.widthPx ?? 0, height: common.heightPx ?? 0 },
    })
  }
  return { id: nodeId('drawing', path), type: 'inlineDrawing', elements, ...common }
}

/**
 * A twip is a twentieth of a point. The result is text for `pixels` to read: "1440" becomes "72pt"
 * and then 96 pixels.
 */
const twips = (value: string | undefined) => (value === undefined ? undefined : `${Number(value) / 20}pt`)

function readObject(part: SourcePart, object: XmlElement): EmbeddedObject {
  const { 'r:id': relationshipId, ProgID: progId, Type: type, DrawAspect: aspect } = object.attributes
  const target = part.relationships.get(relationshipId ?? '')
  // Those that this suite can edit in place.
  const editable = /\.(xls|vsd)[xm]$/i.exec(target?.partPath ?? '')?.[1]?.toLowerCase()
  // A "Link" type counts as external even when the relationship doesn't say so, but the link's
  // target is taken only from an external relationship. File names ending in .xlsx and .xlsm both
  // give the package type "xlsx". Flags are true or undefined, not false.
  return defined<EmbeddedObject>({
    relationshipId,
    progId,
    targetMode: target?.isExternal || type === 'Link' ? 'External' : undefined,
    linkTarget: target?.isExternal ? target.target : undefined,
    partPath: target?.partPath,
    fileName: target?.partPath?.split('/').at(-1),
    packageType: editable && `${editable}x`,
    editable: editable ? true : undefined,
    displayAsIcon: aspect === 'Icon' || undefined,
  })
}

/**
 * Maps the coordinates of one level to pixels of the drawing: subtract the origin, then multiply
 * by the scale.
 */
interface VmlFrame {
  /** The group's own coordinates, and how many pixels one of its units takes. */
  readonly x: number
  readonly y: number
  readonly scaleX: number
  readonly scaleY: number
  /** Set for the outermost shape, which fills the drawing. */
  readonly whole?: { readonly width: number; readonly height: number }
}

/**
 * Presets that become connectors, which have ends, instead of shapes with a fill and text.
 */
const CONNECTORS = /^(line|straightConnector1|bentConnector\d|curvedConnector\d)$/

/**
 * A missing value counts as painted; only an explicit negative turns paint off.
 */
const isPainted = (value: string | undefined): boolean => value === undefined || !/^(f|false|0|off)$/i.test(value)

/**
 * What the `v:stroke` child says goes before the shape's own attributes, but either of them can
 * switch the line off. Dash styles and arrowheads without an entry in the tables become "dash" and
 * "triangle".
 */
function readStroke({ attributes, children }: XmlElement) {
  const stroke = children.find((child) => child.name === 'v:stroke')?.attributes
  if (!isPainted(attributes.stroked) || !isPainted(stroke?.on)) return { stroke: 'none', strokeWidth: 0 }
  const dash = stroke?.dashstyle
  return {
    stroke: color(stroke?.color ?? attributes.strokecolor, '#000000'),
    strokeWidth: pixels(stroke?.weight ?? attributes.strokeweight) ?? 1,
    ...(dash && dash !== 'solid' && { strokeDash: DASHES[dash.toLowerCase()] ?? 'dash' }),
    ...(stroke?.startarrow && stroke.startarrow !== 'none' && { startArrow: ARROWS[stroke.startarrow] ?? 'triangle' }),
    ...(stroke?.endarrow && stroke.endarrow !== 'none' && { endArrow: ARROWS[stroke.endarrow] ?? 'triangle' }),
  }
}

const ARROWS: Readonly<Record<string, string>> = {
  block: 'triangle',
  classic: 'stealth',
  open: 'open',
  oval: 'oval',
  diamond: 'diamond',
}

/**
 * Keys are in lower case because the style is lower-cased before the lookup.
 */
const DASHES: Readonly<Record<string, string>> = {
  dot: 'sysDot',
  shortdot: 'sysDot',
  '1 1': 'sysDot',
  shortdash: 'sysDash',
  longdash: 'lgDash',
  dashdot: 'dashDot',
  shortdashdot: 'sysDashDot',
  longdashdot: 'lgDashDot',
}

/**
 * Works as `readStroke` does, with the `v:fill` child before the shape's attributes. A gradient
 * without a second colour is read as a plain fill.
 */
function readFill({ attributes, children }: XmlElement) {
  const fill = children.find((child) => child.name === 'v:fill')?.attributes
  if (!isPainted(attributes.filled) || !isPainted(fill?.on)) return { fill: 'none' }
  const first = color(fill?.color ?? attributes.fillcolor, '#FFFFFF')
  // Opacity stands as a number, a share in per cent or a count of 65536ths.
  const [, number, unit] = /^([\d.]+)(f|%)?$/.exec(fill?.opacity ?? '') ?? []
  // "32768f", "50%" and "0.5" all give 0.5.
  const opacity = number === undefined ? 1 : Number(number) / (unit === 'f' ? 65_536 : unit === '%' ? 100 : 1)
  if (fill?.type?.startsWith('gradient') && fill.color2) {
    const stops = [
      { offset: 0, color: first },
      { offset: 1, color: color(fill.color2, '#FFFFFF') },
    ]
    // Converts to an angle that runs the other way from a start a quarter turn off: 0 becomes 90,
    // and 135 becomes 315. Adding 360 keeps the remainder from being negative there.
    const angle = (90 - Number(fill.angle ?? 0) + 360) % 360
    return { fill: first, fillGradient: { type: 'linear' as const, angle, stops } }
  }
  // The key is left out for opaque fills, and `readTextArt` relies on its absence.
  return { fill: first, ...(opacity < 1 && { fillOpacity: opacity }) }
}

/**
 * A starting point and the signed way from it to the other end.
 */
interface Ends {
  readonly x: number
  readonly y: number
  readonly width: number
  readonly height: number
}

/** A line that runs to the left or upwards has negative sizes. */
function flipped({ x, y, width, height }: Ends, flip = ''): Ends {
  // The same stretch is walked from its other end: x 10 with width 100 becomes x 110 with width
  // -100.
  const [isFlippedX, isFlippedY] = [/x/i.test(flip), /y/i.test(flip)]
  return {
    x: isFlippedX ? x + width : x,
    y: isFlippedY ? y + height : y,
    width: isFlippedX ? -width : width,
    height: isFlippedY ? -height : height,
  }
}

/**
 * Sizes keep their sign, so the direction from start to end survives. The frame's origin matters
 * only for the start, as it cancels out of the differences.
 */
function lineEnds({ attributes }: XmlElement, frame: VmlFrame): Ends {
  const [x1 = 0, y1 = 0] = points(attributes.from)
  const [x2 = 0, y2 = 0] = points(attributes.to)
  return {
    x: (x1 - frame.x) * frame.scaleX,
    y: (y1 - frame.y) * frame.scaleY,
    width: (x2 - x1) * frame.scaleX,
    height: (y2 - y1) * frame.scaleY,
  }
}

/** A line of several pieces, which bend at shares of its box. */
function bentLine(preset: string, { attributes }: XmlElement, box: Ends) {
  const style = parseStyle(attributes.style)
  // Shares count in 21600ths and become 100000ths, so "10800" gives 50000. Empty items are dropped
  // but still take up a number: ",10800" gives only `adj2`.
  const adjustments = (attributes.adj ?? '')
    .split(',')
    .flatMap((share, index) =>
      share.trim() && Number.isFinite(Number(share))
        ? [{ name: `adj${index + 1}`, value: Math.round((Number(share) / 21_600) * 100_000) }]
        : [],
    )
  const [flipH, flipV] = [/x/i, /y/i].map((axis) => axis.test(style.flip ?? ''))
  // `parseFloat` accepts a number with text after it, and a missing rotation becomes 0.
  const turned = { ...box, rotation: Number.parseFloat(style.rotation ?? '') || 0, flipH: flipH!, flipV: flipV! }
  return connectorOfPreset({ preset, adjustments }, turned)
}

/** The place that a line takes in the text: it has no size of its own. */
function lineBox({ attributes }: XmlElement) {
  const [x1 = 0, y1 = 0] = points(attributes.from)
  const [x2 = 0, y2 = 0] = points(attributes.to)
  // From 110,20 to 10,80 the box is left 10, top 20, width 100 and height 60. `lineEnds` then
  // starts at 100,0 within it and runs by -100,60.
  return { left: Math.min(x1, x2), top: Math.min(y1, y2), width: Math.abs(x2 - x1), height: Math.abs(y2 - y1) }
}

/**
 * Flattens a shape and its groups into the array that the caller hands over. Groups add no element
 * of their own; they only change the frame of what they hold.
 */
class VmlReader {
  constructor(
    private readonly context: ReadContext,
    private readonly part: SourcePart,
    private readonly elements: WordDrawingElement[],
  ) {}

  read(shape: XmlElement, path: string, frame: VmlFrame): void {
    const { attributes, name } = shape
    const style = parseStyle(attributes.style)
    // Returning before the descent hides everything inside a hidden group as well.
    if (style.visibility === 'hidden') return
    // The outermost shape ignores its own offsets, since the placement of the whole drawing
    // already carries them.
    const box = frame.whole
      ? { x: 0, y: 0, ...frame.whole }
      : {
          x: ((pixels(style.left ?? style['margin-left']) ?? 0) - frame.x) * frame.scaleX,
          y: ((pixels(style.top ?? style['margin-top']) ?? 0) - frame.y) * frame.scaleY,
          width: (pixels(style.width) ?? 0) * frame.scaleX,
          height: (pixels(style.height) ?? 0) * frame.scaleY,
        }
    if (name === 'v:group') {
      const [width = 1000, height = 1000] = numbers(attributes.coordsize)
      const [x = 0, y = 0] = numbers(attributes.coordorigin)
      // A size of 0 would divide by zero, so it counts as 1.
      const scaleX = box.width / (width || 1)
      const scaleY = box.height / (height || 1)
      // Folds the group's own offset into the origin. A box at 50 that is 200 wide, with 1000
      // units from 0, has scale 0.2 and origin -250, so a child at 500 lands at (500 + 250) * 0.2
      // = 150. A scale of 0 is replaced for the division only.
      const inner = { x: x - box.x / (scaleX || 1), y: y - box.y / (scaleY || 1), scaleX, scaleY }
      // The index counts all children, also those that are skipped, so paths match positions in
      // the source.
      for (const [index, child] of shape.children.entries()) {
        if (isShape(child)) this.read(child, pathOf(path, index), inner)
      }
      return
    }
    const preset = vmlPreset(shape)
    const isConnector = CONNECTORS.test(preset ?? '')
    // Built once before the element is appended, so the array's length is the element's own place
    // in the stack.
    const common = {
      id: nodeId('element', path),
      zIndex: this.elements.length,
      ...(attributes.id && { name: attributes.id }),
      ...readStroke(shape),
    }
    if (isConnector) {
      // `v:line` has explicit ends, while other connectors derive theirs from the box, flips and
      // rotation.
      const line = name === 'v:line' ? flipped(lineEnds(shape, frame), style.flip) : bentLine(preset!, shape, box)
      this.elements.push({
        ...common,
        kind: 'connector',
        connectorType: preset!.startsWith('bent') ? 'elbow' : preset!.startsWith('curved') ? 'curved' : 'straight',
        ...line,
      })
      return
    }
    const [flipH, flipV] = ['x', 'y'].map((axis) => style.flip?.includes(axis))
    const mirrored = { ...(flipH && { flipH }), ...(flipV && { flipV }) }
    const image = childOf(shape, 'v:imagedata')
    // Reached only for shapes within groups, because `readVml` turns an outermost image into a
    // picture node itself.
    if (image) {
      const relationshipId = image.attributes['r:id']
      this.elements.push({
        ...common,
        kind: 'image',
        ...box,
        ...mirrored,
        src: '',
        ...(relationshipId !== undefined && { relationshipId }),
      })
      return
    }
    // A missing rotation is NaN, which is left out below just as 0 is.
    const rotation = Number(style.rotation)
    const customGeometry = preset ? undefined : readVmlPath(attributes.path, numbers(attributes.coordsize))
    // The order of the spreads matters: text art comes last, because its text, shape type, fill
    // and stroke must replace those set before.
    this.elements.push({
      ...common,
      kind: 'shape',
      ...box,
      ...(rotation && { rotation }),
      ...mirrored,
      shapeType: preset ?? 'rect',
      ...(customGeometry && { customGeometry }),
      ...readFill(shape),
      ...this.text(shape, path),
      ...readTextArt(shape),
    })
  }

  private text(shape: XmlElement, path: string) {
    const box = shape.children.findIndex((child) => child.name === 'v:textbox')
    // Without a text box the index is -1, the lookup gives undefined, and `content` ends up as -1
    // too.
    const content = shape.children[box]?.children.findIndex((child) => child.name === 'w:txbxContent') ?? -1
    if (content < 0) {
      return {}
    }
    const at = pathOf(pathOf(path, box), content)
    const textBlocks = this.context.readBlocks(shape.children[box]!.children[content]!.children, at, this.part)
    const isGrowing = /^(?:t|true)$/.test(
      parseStyle(shape.children[box]!.attributes.style)['mso-fit-shape-to-text'] ?? '',
    )
    // Only the start of the anchor counts, so "middle-center" gives "middle"; anything unknown
    // stands at the top.
    const anchor = parseStyle(shape.attributes.style)['v-text-anchor'] ?? 'top'
    const verticalAlignment = anchor.startsWith('middle') ? 'middle' : anchor.startsWith('bottom') ? 'bottom' : 'top'
    const text = textBlocks.map(blockText).join('\n')
    return { textBlocks, text, verticalAlignment, ...(isGrowing && { textFit: 'resize' }) } as const
  }
}

/** Letters that fill the shape's box, in the colours of the shape. */
function readTextArt(shape: XmlElement): Partial<WordDrawingElement> {
  const art = descendants(shape, 'v:textpath')[0]?.attributes
  // An empty string still counts as text art; only a missing one doesn't.
  if (art?.string === undefined) return {}
  const style = parseStyle(art.style)
  const paint = readFill(shape)
  const { stroke } = readStroke(shape)
  const size = pixels(style['font-size'])
  // The shape's fill colours the letters and its stroke outlines them, so the box itself gets
  // neither. Font sizes go back from pixels to points: "36pt" is read as 48 and multiplied by 0.75
  // to give 36.
  return {
    text: art.string,
    shapeType: 'rect',
    fill: 'none',
    stroke: 'none',
    textMargins: { left: 0, right: 0, top: 0, bottom: 0 },
    textFormat: {
      ...(paint.fill !== 'none' && { color: paint.fill }),
      ...(style['font-family'] && { fontFamily: style['font-family'].replace(/^["']|["']$/g, '') }),
      ...(size && { fontSizePt: size * 0.75 }),
      ...(style['font-weight'] === 'bold' && { bold: true }),
      ...(style['font-style'] === 'italic' && { italic: true }),
    },
    ...('fillOpacity' in paint && { opacity: paint.fillOpacity }),
    __vmlPlainTextFit: {
      kerning: style['v-text-kern'] === 't',
      trim: art.trim === 't' || art.trim === 'true',
      ...(stroke !== 'none' && { outline: stroke }),
    },
  }
}

/**
 * Missing text gives an empty list, so that the defaults of the callers' destructuring apply.
 */
const numbers = (text: string | undefined) => (text ? text.split(',').map(Number) : [])
/**
 * Unlike `numbers`, these may have units: "10pt,20pt" gives 13.333 and 26.667. What can't be read
 * counts as 0.
 */
const points = (text: string | undefined) => (text ?? '').split(',').map((one) => pixels(one.trim()) ?? 0)
