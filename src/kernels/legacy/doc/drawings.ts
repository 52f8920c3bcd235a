/*
 * Finds the pictures and shapes of a document and tells where they go. The constructor walks the
 * drawing table once and keeps the stored pictures in order and the shapes by number. After that,
 * `inline` reads a picture straight from a data stream, while `shapesAt` goes from a place in the
 * text to a shape's number, its record and, through `drawn`, to one or more placed shapes. Both
 * ways end in `read`, which turns a failure into a warning and counts unpacked bytes for the whole
 * document.
 */
import { isBlip, readBlip, type BlipPicture } from '../blips'
import type { Picture } from '../document/docx-package'
import { placeByProperties, type ShapePlace } from '../document/drawings'
import type { Warnings } from '../warnings'
import { type DrawingRecordNode, drawingRecords, shapeProperties } from '../xls/drawing-records'
import { type DocFile, readPlaces, T, utf16, viewOf } from './file'

const SHAPE = 0xf004
const GROUP = 0xf003
/**
 * 512 MiB for all packed pictures of a document together, not for each.
 */
const MOST_BYTES = 512 * 2 ** 20
const NO_CROP = { left: 0, top: 0, right: 0, bottom: 0 }
/**
 * This and the next two lists are indexed by bits of an anchor's flags, so their order matters.
 */
const HORIZONTAL = ['margin', 'page', 'column']
const VERTICAL = ['margin', 'page', 'paragraph']
const WRAPS = ['wrapSquare', 'wrapTopAndBottom', 'wrapSquare', 'wrapNone', 'wrapSquare', 'wrapSquare']

interface FoundShape {
  readonly place: ShapePlace
  /** As names and values, like those of rich text. */
  readonly properties: ReadonlyMap<string, string>
  /**
   * Its own width and height are 0 here; `place` has the size.
   */
  readonly picture: Picture | undefined
  /** Number of the text in it. */
  readonly box: number | undefined
  /** Letters drawn as a shape. */
  readonly art: string | undefined
}

interface Frame {
  readonly left: number
  readonly top: number
  readonly width: number
  readonly height: number
}

/** Pictures and shapes: those in the line of text stand in a stream of their own, those that text flows around by number. */
export class DocDrawings {
  /** Shapes and groups by number, the lowest first. */
  private readonly shapes: ReadonlyMap<number, DrawingRecordNode>
  /**
   * In file order, because shapes refer to them by position, counted from 1.
   */
  private readonly stores: readonly DrawingRecordNode[]
  private bytes = 0

  constructor(
    private readonly file: DocFile,
    private readonly warnings: Warnings,
  ) {
    const table = file.part(T.drawings)
    const [group, ...rest] = drawingRecords(table)
    this.stores = (group?.children ?? []).filter(({ type }) => type === 0xf001).flatMap(({ children }) => children)
    // Each drawing behind the group begins with a byte that says where it belongs.
    const size = group ? group.content.length + 8 : 0
    const shapes = new Map<number, DrawingRecordNode>()
    const visit = (node: DrawingRecordNode) => {
      // A group is told by its first shape.
      const [first] = node.type === GROUP ? node.children : [node]
      const head = first?.type === SHAPE ? first.children.find(({ type }) => type === 0xf00a) : undefined
      if (head) shapes.set(viewOf(head.content).getUint32(0, true), node)
      node.children.forEach(visit)
    }
    // Byte 0 belongs to the drawing, bytes 1 to 8 are the record's head, and its length stands in
    // the last four of them. A content of 100 bytes makes a record of 108, so the next drawing
    // begins 109 further on. The condition keeps that head inside the table.
    for (let at = size; rest.length >= 0 && at + 9 <= table.length;) {
      const length = viewOf(table).getUint32(at + 5, true) + 8
      drawingRecords(table.subarray(at + 1, at + 1 + length)).forEach(visit)
      at += 1 + length
    }
    this.shapes = shapes
  }

  /**
   * A missing record ends in the same warning as a damaged one.
   */
  private read(node: DrawingRecordNode | undefined): BlipPicture | undefined {
    try {
      const picture =
        node &&
        readBlip(node, (bytes) => {
          this.bytes += bytes
          // Caught below like any damage. The sum stays above the limit, so later packed pictures
          // are left out too, while bitmaps, which don't report their size, still come through.
          if (this.bytes > MOST_BYTES) throw new RangeError('The pictures are too large')
        })
      if (picture) return picture
    } catch {
      // Falls through: a damaged picture is left out like one of an unknown kind.
    }
    this.warnings.add('Pictures of kinds that aren’t supported were left out')
    return undefined
  }

  /** A picture in the line of text. */
  inline(data: Uint8Array, at: number): Picture | undefined {
    if (at + 68 > data.length) return undefined
    const view = viewOf(data)
    // A stated length that goes beyond the data is cut to what is there.
    const end = Math.min(at + view.getUint32(at, true), data.length)
    let start = at + view.getUint16(at + 4, true)
    // The name of a linked file may stand between.
    if (view.getUint16(at + 6, true) === 0x66) start += 1 + (data[start] ?? 0)
    const nodes = drawingRecords(data.subarray(start, end))
    // The picture stands either inside a store entry or by itself. The first one found counts.
    const blip = nodes.flatMap((node) => (node.type === 0xf007 ? blipIn(node) : isBlip(node) ? [node] : []))[0]
    // Without any picture record this ends quietly; only one that can't be read adds a warning.
    const picture = blip && this.read(blip)
    if (!picture) return undefined
    const shape = nodes.find(({ type }) => type === 0xf004)
    const crop = cropOf(shape ? shapeProperties(shape.children) : new Map())
    // The scale is in thousandths, with 0 taken as full size: 1440 at a scale of 500 gives 720.
    const size = (word: number, scale: number) =>
      (view.getUint16(at + word, true) * (view.getUint16(at + scale, true) || 1000)) / 1000
    const [width, height] = [size(0x1c, 0x20), size(0x1e, 0x22)]
    return width > 0 && height > 0 ? { ...picture, width, height, crop } : undefined
  }

  /** The shapes that are anchored at a letter: several where they are a group. */
  shapesAt(at: number, isMain: boolean): readonly FoundShape[] {
    // Each anchor has 26 bytes: the shape's number, four edges, flags and four bytes that aren't
    // read.
    const { places, items } = readPlaces(this.file.part(isMain ? T.shapes : T.headerShapes), 26)
    const item = items[places.indexOf(at)]
    // Also reached when no anchor stands at this place, since `indexOf` then gives -1 and the list
    // has nothing there.
    if (!item) return []
    const view = viewOf(item)
    const number = view.getInt32(0, true)
    const node = this.shapes.get(number)
    if (!node) return []
    const [left, top, right, bottom] = [4, 8, 12, 16].map((place) => view.getInt32(place, true)) as Edges
    // Bits 1 and 2 choose the horizontal base, 3 and 4 the vertical one, 5 to 8 the wrapping, 14
    // puts the shape behind the text. 0x4034 thus means column, paragraph, `wrapTopAndBottom` and
    // behind.
    const flags = view.getUint16(20, true)
    const place: ShapePlace = {
      ...frameOf([left, top, right, bottom]),
      horizontal: HORIZONTAL[(flags >> 1) & 3] ?? 'column',
      vertical: VERTICAL[(flags >> 3) & 3] ?? 'paragraph',
      wrap: WRAPS[(flags >> 5) & 15] ?? 'wrapNone',
      isBehind: (flags & 0x4000) !== 0,
      order: [...this.shapes.keys()].indexOf(number) + 1,
    }
    return this.drawn(node, place)
  }

  private drawn(node: DrawingRecordNode, place: ShapePlace): readonly FoundShape[] {
    if (node.type === GROUP) {
      // The first child isn't drawn: it carries the group's own bounds, in the units that the
      // other children are placed by.
      const [own, ...children] = node.children
      const bounds = own?.children.find(({ type }) => type === 0xf009)
      const outer = bounds && frameOf(edgesIn(bounds.content))
      if (!outer) return []
      return children.flatMap((child) => {
        // A nested group is anchored through its first child, then goes through the same scaling
        // with its new place.
        const shape = child.type === GROUP ? child.children[0] : child
        const anchor = shape?.children.find(({ type }) => type === 0xf00f)
        if (!anchor) return []
        const inner = frameOf(edgesIn(anchor.content))
        // Factors from the group's units to those of the page. With a group 1000 wide shown 500
        // wide at 100, a child at 200 with a width of 300 lands at 100 + 200 × 0.5 = 200 and is
        // 150 wide. `frameOf` keeps the divisors at 1 or more.
        const [x, y] = [place.width / outer.width, place.height / outer.height]
        const left = place.left + (inner.left - outer.left) * x
        const top = place.top + (inner.top - outer.top) * y
        return this.drawn(child, { ...place, left, top, width: inner.width * x, height: inner.height * y })
      })
    }
    const values = shapeProperties(node.children)
    const head = node.children.find(({ type }) => type === 0xf00a)
    const [picture, text, art] = [0x0104, 0x0080, 0x00c0].map((key) => values.get(key))
    const properties = namesOf(values, head?.instance ?? 0)
    // Positions among the shape's properties come second and so win over the anchor. The text's
    // number stands in the upper half, counted from 1: 0x0003_0000 gives box 2.
    return [
      {
        place: { ...place, ...placeByProperties(properties) },
        properties,
        picture: typeof picture === 'number' && picture ? this.stored(picture, cropOf(values)) : undefined,
        box: typeof text === 'number' && text ? (text >>> 16) - 1 : undefined,
        art: art instanceof Uint8Array ? utf16(art).split('\0')[0] : undefined,
      },
    ]
  }

  /** Pictures of shapes are kept once, in the stream of the text. */
  private stored(number: number, crop: Picture['crop']): Picture | undefined {
    const store = this.stores[number - 1]
    if (!store) return undefined
    // A picture within the entry is preferred. Otherwise the entry says where it stands in the
    // main stream and how long it is, to which the 8 bytes of the record's head are added.
    const [own] = blipIn(store)
    const place = store.content.length >= 32 ? viewOf(store.content).getUint32(28, true) : this.file.main.length
    const [blip] = own
      ? [own]
      : drawingRecords(this.file.main.subarray(place, place + 8 + viewOf(store.content).getUint32(20, true)))
    const picture = this.read(blip)
    // The size comes from the shape's place, so none is told here.
    return picture && { ...picture, width: 0, height: 0, crop }
  }
}

type Edges = [number, number, number, number]

const edgesIn = (content: Uint8Array) => [0, 4, 8, 12].map((at) => viewOf(content).getInt32(at, true)) as Edges

/**
 * At least 1 each way, even for edges that coincide or are swapped, because `drawn` divides by
 * these.
 */
const frameOf = ([left, top, right, bottom]: Edges): Frame => ({
  left,
  top,
  width: Math.max(1, right - left),
  height: Math.max(1, bottom - top),
})

/** The picture in an entry of a store, behind its name. */
const blipIn = ({ content }: DrawingRecordNode): DrawingRecordNode[] =>
  content.length > 36 ? drawingRecords(content.subarray(36 + content[33]!)).slice(0, 1) : []

function cropOf(values: ReadonlyMap<number, number | Uint8Array>): Picture['crop'] {
  const share = (key: number) => {
    const value = values.get(key)
    // Fixed point with 16 bits of fraction, read as signed: 0x4000 cuts a quarter, 0xffff_c000
    // gives -0.25. The bounds keep one side from cutting everything.
    return typeof value === 'number' ? Math.min(Math.max((value | 0) / 65_536, -1), 0.99) : 0
  }
  const crop = { top: share(0x0100), bottom: share(0x0101), left: share(0x0102), right: share(0x0103) }
  // Two sides may still cut too much together: 0.6 from the left and 0.5 from the right leave
  // nothing, so the whole crop is dropped.
  return crop.left + crop.right < 1 && crop.top + crop.bottom < 1 ? crop : NO_CROP
}

/** The few properties that shapes are drawn by. */
function namesOf(values: ReadonlyMap<number, number | Uint8Array>, kind: number): ReadonlyMap<string, string> {
  // Values become strings because `placeByProperties` works on names and strings.
  const named = new Map([['shapeType', String(kind)]])
  const put = (key: number, name: string) => {
    const value = values.get(key)
    if (typeof value === 'number') named.set(name, String(value))
  }
  put(0x0004, 'rotation')
  put(0x038f, 'posh')
  put(0x0390, 'posrelh')
  put(0x0391, 'posv')
  put(0x0392, 'posrelv')
  put(0x0181, 'fillColor')
  put(0x01c0, 'lineColor')
  put(0x01cb, 'lineWidth')
  // Switches share a number: the higher half says which of them are set.
  const isOff = (key: number, bit: number) => {
    // Off only when the upper half says the switch is set and the lower half has it at 0. For bit
    // 0x10, 0x0010_0000 is off, 0x0010_0010 is on, and 0 says nothing.
    const value = values.get(key)
    return typeof value === 'number' && (value & (bit << 16)) !== 0 && (value & bit) === 0
  }
  if (isOff(0x01bf, 0x10)) named.set('fFilled', '0')
  if (isOff(0x01ff, 0x08)) named.set('fLine', '0')
  return named
}
