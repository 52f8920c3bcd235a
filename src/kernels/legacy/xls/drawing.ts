/*
 * Collects a sheet's drawing, object, text and note records and turns them into drawings, charts
 * and cell notes at the end. `XlsDrawing.read` only queues, so it must have seen all the records
 * before `finish` joins the drawing bytes and parses them into a tree. `ShapeReader` then walks
 * that tree in order and takes an object or a text from the queues wherever a shape is marked as
 * having one. The match is by position alone, so a shape that is dropped must still take its
 * share. Notes of newer files come last, because the walk finds their texts.
 */
import {
  columnPixels,
  DEFAULT_COLUMN_PIXELS,
  DEFAULT_ROW_PIXELS,
  type DrawingRecord,
  type DrawingStyle,
  type ObjectAnchor,
  rowPixels,
  type WorksheetState,
} from '@/spreadsheet/session/model'
import type { XlsCharts } from './charts'
import { type DrawingRecordNode, drawingRecords, shapeProperties } from './drawing-records'
import type { XlsPictures } from './pictures'
import { type BiffRecord, R, RecordReader } from './record'
import { addressOf, type XlsGlobals } from './sheet'
import { hexColor } from './styles'

export { XlsPictures } from './pictures'

/** Names of shapes by their numbers; others become rectangles. */
const SHAPES: Readonly<Record<number, string>> = {
  1: 'rectangle',
  2: 'roundedRectangle',
  3: 'ellipse',
  4: 'diamond',
  5: 'triangle',
  6: 'rtTriangle',
  7: 'parallelogram',
  8: 'trapezoid',
  9: 'hexagon',
  10: 'octagon',
  11: 'plus',
  12: 'star5',
  13: 'arrow',
  15: 'homePlate',
  16: 'cube',
  19: 'arc',
  20: 'line',
  22: 'can',
  23: 'donut',
  32: 'connector',
  33: 'bentConnector2',
  34: 'bentConnector3',
  38: 'curvedConnector3',
  53: 'ribbon',
  54: 'ribbon2',
  55: 'chevron',
  56: 'pentagon',
  58: 'star8',
  59: 'star16',
  60: 'star32',
  61: 'wedgeRectCallout',
  62: 'wedgeRoundRectCallout',
  63: 'wedgeEllipseCallout',
  64: 'wave',
  65: 'foldedCorner',
  66: 'leftArrow',
  67: 'downArrow',
  68: 'upArrow',
  69: 'leftRightArrow',
  70: 'upDownArrow',
  71: 'irregularSeal1',
  72: 'irregularSeal2',
  73: 'lightningBolt',
  74: 'heart',
  84: 'bevel',
  85: 'leftBracket',
  86: 'rightBracket',
  87: 'leftBrace',
  88: 'rightBrace',
  96: 'smileyFace',
  106: 'cloudCallout',
  109: 'flowChartProcess',
  110: 'flowChartDecision',
  111: 'flowChartInputOutput',
  112: 'flowChartPredefinedProcess',
  114: 'flowChartDocument',
  116: 'flowChartTerminator',
  117: 'flowChartPreparation',
  120: 'flowChartConnector',
  183: 'sun',
  184: 'moon',
  185: 'bracketPair',
  186: 'bracePair',
  187: 'star4',
}

/**
 * Several numbers share a style. A number that isn't listed leaves the line without a dash style.
 */
const DASHES: Readonly<Record<number, DrawingStyle['lineDash']>> = {
  1: 'dash',
  2: 'dot',
  3: 'dashDot',
  4: 'dashDot',
  5: 'dot',
  6: 'dash',
  7: 'dash',
  8: 'dashDot',
  9: 'dashDot',
  10: 'dashDot',
}

/** Kinds of objects that matter here. */
const CHART = 5
const NOTE = 0x19
const PICTURE = 8
/**
 * These are left out with a warning unless they have a picture or a text to show.
 */
const CONTROLS = new Set([7, 0x0b, 0x0c, 0x0d, 0x0e, 0x0f, 0x10, 0x11, 0x12, 0x13])
const DROP_DOWN = 0x14

interface SheetObject {
  readonly kind: number
  readonly id: number
  readonly isEmbedded: boolean
}

/**
 * Serves both for pixels on the sheet and for a group's own units, so the two must not be mixed
 * without scaling.
 */
type Frame = Readonly<Record<'x' | 'y' | 'width' | 'height', number>>

interface Placement {
  /** Pixels from the sheet's corner. */
  readonly frame: Frame
  readonly groupId?: string
}

/** The pictures, shapes, notes and charts of one sheet. */
export class XlsDrawing {
  /**
   * Pieces of one run of bytes. A drawing record may go on from one piece to the next, so they are
   * parsed only after joining.
   */
  private readonly data: Uint8Array[] = []
  private readonly objects: SheetObject[] = []
  private readonly texts: string[] = []
  /**
   * `object` is the id under which the walk stores the note's text.
   */
  private readonly notes: { readonly row: number; readonly column: number; readonly object: number }[] = []
  private readonly olderNotes: { readonly address: string; readonly text: string }[] = []

  constructor(
    private readonly pictures: XlsPictures,
    private readonly globals: XlsGlobals,
  ) {}

  /**
   * Returns false for a record that it has no use for, so the caller can tell that it wasn't
   * taken.
   */
  read({ type, data, joints }: BiffRecord): boolean {
    const reader = new RecordReader(data, joints)
    if (type === R.drawing) this.data.push(data)
    else if (type === R.object) this.object(reader)
    else if (type === R.textObject) this.text(reader, joints)
    else if (type === R.note) this.note(reader)
    else return false
    return true
  }

  private object(reader: RecordReader): void {
    // Older files queue no objects, so their shapes are read as if they had none.
    if (!this.globals.links.coding.isUnicode) return
    reader.skip(4)
    const kind = reader.u16()
    const id = reader.u16()
    reader.skip(Math.min(14, reader.left))
    let isEmbedded = false
    // What follows is a list of parts, each with a type, a length and its content. Lengths are cut
    // to what is left, so a damaged part ends the list.
    while (reader.left >= 4) {
      const part = reader.u16()
      const length = Math.min(reader.u16(), reader.left)
      if (part === 9) isEmbedded = true
      reader.skip(length)
    }
    this.objects.push({ kind, id, isEmbedded })
  }

  private text(reader: RecordReader, [joint]: readonly number[]): void {
    reader.skip(10)
    const length = reader.u16()
    if (!length || joint === undefined) {
      // An empty text is queued as well; otherwise every later shape would get the text of its
      // neighbour.
      this.texts.push('')
      return
    }
    // The letters begin at the first joint, behind a flag byte whose lowest bit tells that they
    // take two bytes each.
    reader.at = joint
    const isWide = (reader.u8() & 1) === 1
    this.texts.push(reader.characters(length, isWide).replaceAll('\r\n', '\n').replaceAll('\r', '\n'))
  }

  private note(reader: RecordReader): void {
    const [row, column] = [reader.u16(), reader.u16()]
    if (this.globals.links.coding.isUnicode) {
      reader.skip(2)
      this.notes.push({ row, column, object: reader.u16() })
      return
    }
    // Long ones go on in records of their own, which name no cell.
    const length = reader.u16()
    const text = this.globals.links.coding.decode(reader.bytes(Math.min(length, reader.left)))
    const last = this.olderNotes.at(-1)
    // A row of 0xffff marks a continuation, whose text is added to the note before it.
    if (row === 0xffff && last) this.olderNotes.splice(-1, 1, { ...last, text: last.text + text })
    else this.olderNotes.push({ address: addressOf(row, column), text })
  }

  finish(
    sheet: Pick<WorksheetState, 'columnWidths' | 'defaultColumnWidth' | 'rowHeights' | 'defaultRowHeight'>,
    sheetId: string,
    charts: XlsCharts,
    addNote: (address: string, text: string) => void,
  ): Pick<WorksheetState, 'drawings' | 'charts'> {
    for (const { address, text } of this.olderNotes) addNote(address, text)
    const size = this.data.reduce((sum, part) => sum + part.length, 0)
    const all = new Uint8Array(size)
    let at = 0
    for (const part of this.data) {
      all.set(part, at)
      at += part.length
    }
    // The first six characters of the id are cut off: 'sheet-2' would give '2', and the first
    // drawing would be 'drawing-2-1'.
    const shapes = new ShapeReader(this, sheet, sheetId.slice(6), charts)
    shapes.readAll(drawingRecords(all))
    // Must follow `readAll`, which fills `noteTexts`. A note whose shape wasn't found adds
    // nothing.
    for (const { row, column, object } of this.notes) {
      const text = shapes.noteTexts.get(object)
      if (text !== undefined) addNote(addressOf(row, column), text)
    }
    return { drawings: shapes.drawings, charts: shapes.charts }
  }

  /** Objects and texts stand in the order of the shapes that they belong to. */
  takeObject = (): SheetObject | undefined => this.objects.shift()
  takeText = (): string | undefined => this.texts.shift()
  picture = (number: number) => this.pictures.picture(number)
  color = (index: number) => this.globals.styles.color(index)
  warn = (text: string) => this.globals.warnings.add(text)
}

class ShapeReader {
  readonly drawings: DrawingRecord[] = []
  readonly charts: WorksheetState['charts'][number][] = []
  readonly noteTexts = new Map<number, string>()
  private groups = 0

  constructor(
    private readonly drawing: XlsDrawing,
    private readonly sheet: Parameters<XlsDrawing['finish']>[0],
    private readonly key: string,
    private readonly chartParts: XlsCharts,
  ) {}

  /**
   * Opens plain containers and passes groups and shapes on, without a surrounding group at this
   * level.
   */
  readAll(nodes: readonly DrawingRecordNode[]): void {
    for (const node of nodes) {
      if (node.type === 0xf002) this.readAll(node.children)
      else if (node.type === 0xf003) this.readGroup(node, undefined)
      else if (node.type === 0xf004) this.readShape(node, undefined)
    }
  }

  /** The first shape of a group is the group itself. */
  private readGroup({ children }: DrawingRecordNode, outer: Inner | undefined): void {
    const [own, ...members] = children
    if (!own) return
    const bounds = own.children.find(({ type }) => type === 0xf009)
    const hasAnchor = own.children.some(({ type }) => type === 0xf010 || type === 0xf00f)
    // A group without an anchor or bounds of its own, or one that can't be placed, hands the outer
    // group's frame to its members.
    let inner = outer
    if (hasAnchor && bounds) {
      const place = this.placementOf(own, outer)
      const reader = new RecordReader(bounds.content)
      const [left, top, right, bottom] = [reader.i32(), reader.i32(), reader.i32(), reader.i32()]
      // Nested groups keep the id of the outermost placed one, so all their members form a single
      // group.
      const groupId = outer?.groupId ?? `group-${this.key}-${++this.groups}`
      if (place) {
        // A width or height of 0 becomes 1, because `placementOf` divides by it.
        const coordinates = { x: left, y: top, width: right - left || 1, height: bottom - top || 1 }
        inner = { frame: place.frame, coordinates, groupId }
      }
    }
    // The group's own shape uses up its object before the members are read, which keeps the queue
    // in step.
    if (own.children.some(({ type }) => type === 0xf011)) this.drawing.takeObject()
    for (const member of members) {
      if (member.type === 0xf003) this.readGroup(member, inner)
      else if (member.type === 0xf004) this.readShape(member, inner)
    }
  }

  private readShape(node: DrawingRecordNode, inner: Inner | undefined): void {
    const has = (type: number) => node.children.some((one) => one.type === type)
    // Both queues are advanced before the first return, so that notes, drop-downs and shapes
    // without a place don't shift what follows.
    const object = has(0xf011) ? this.drawing.takeObject() : undefined
    const text = has(0xf00d) ? this.drawing.takeText() : undefined
    if (object?.kind === NOTE) {
      this.noteTexts.set(object.id, text ?? '')
      return
    }
    const place = this.placementOf(node, inner)
    if (!place || object?.kind === DROP_DOWN) return
    const anchor = this.anchorOf(place.frame)
    const properties = shapeProperties(node.children)
    const name = nameOf(properties.get(0x0380))
    if (object?.kind === CHART) {
      // Chart parts are taken in the order of their shapes. The number in the id counts charts
      // that were kept, apart from the drawings.
      const chart = this.chartParts.take(`chart-${this.key}-${this.charts.length + 1}`, name, anchor)
      if (chart) this.charts.push(chart)
      return
    }
    const shape = node.children.find(({ type }) => type === 0xf00a)
    const picture = properties.get(0x0104)
    // Picture number 0 means that there is none.
    const image = typeof picture === 'number' && picture ? this.drawing.picture(picture) : undefined
    if (object && CONTROLS.has(object.kind) && !image) {
      this.drawing.warn('Form controls were left out')
      // A control with a text goes on and is drawn as a shape that shows it.
      if (!text) return
    }
    if (object?.isEmbedded) this.drawing.warn('Embedded objects are kept as pictures')
    // A picture whose image can't be had is dropped here; otherwise it would appear as a plain
    // rectangle.
    if (!image && (object?.kind === PICTURE || shape?.instance === 75)) return
    const number = this.drawings.length + 1
    const altText = nameOf(properties.get(0x0381))
    const common = {
      id: `drawing-${this.key}-${number}`,
      name: name || `${image ? 'Picture' : 'Shape'} ${number}`,
      ...(altText ? { altText } : {}),
      anchor,
      ...(place.groupId ? { groupId: place.groupId } : {}),
    }
    if (image) {
      const rotation = rotationOf(properties)
      this.drawings.push({ ...common, type: 'image', ...image, ...(rotation ? { style: { rotation } } : {}) })
      return
    }
    // Without a shape record the number counts as 1, and numbers that `SHAPES` doesn't list become
    // rectangles too.
    this.drawings.push({
      ...common,
      type: 'shape',
      shapeType: SHAPES[shape?.instance ?? 1] ?? 'rectangle',
      ...(text ? { text } : {}),
      style: this.styleOf(properties, shape?.instance === 202),
    })
  }

  private styleOf(properties: ReadonlyMap<number, number | Uint8Array>, isTextBox: boolean): DrawingStyle {
    // A property that holds bytes instead of a number counts as absent.
    const number = (key: number) => {
      const value = properties.get(key)
      return typeof value === 'number' ? value : undefined
    }
    // The upper 16 bits tell which flags are set at all, the lower ones their values. For bit 4,
    // 0x00100000 means off, 0x00100010 means on, and 0x00000010 alone leaves the usual value.
    const isOn = (key: number, bit: number, usual: boolean) => {
      const flags = number(key) ?? 0
      return (flags >>> (bit + 16)) & 1 ? ((flags >>> bit) & 1) === 1 : usual
    }
    const rotation = rotationOf(properties)
    const opacity = number(0x0182)
    const dash = DASHES[number(0x01ce) ?? 0]
    // Widths are divided by 12,700, so the usual 9525 gives 0.75. Opacity counts in 65,536ths:
    // 0x8000 gives 0.5, and full opacity is left out.
    return {
      fillEnabled: isOn(0x01bf, 4, true),
      fill: this.color(number(0x0181)) ?? '#FFFFFF',
      lineEnabled: isOn(0x01ff, 3, true),
      lineColor: this.color(number(0x01c0)) ?? '#000000',
      lineWidth: Math.round(((number(0x01cb) ?? 9525) / 12_700) * 100) / 100,
      ...(dash ? { lineDash: dash } : {}),
      ...(rotation ? { rotation } : {}),
      ...(opacity !== undefined && opacity < 0x10000 ? { opacity: Math.round((opacity / 0x10000) * 100) / 100 } : {}),
      ...(isTextBox ? { fontSize: 10 } : {}),
    }
  }

  /**
   * The top byte tells the kind. With 8 the low 16 bits are an index into the workbook's colours,
   * and with 16 the caller's default applies. Otherwise red is the lowest byte, so 0x0000ff is
   * pure red.
   */
  private color(value: number | undefined): string | undefined {
    if (value === undefined) return undefined
    const kind = value >>> 24
    if (kind & 8) return this.drawing.color(value & 0xffff)
    return kind & 16 ? undefined : hexColor(value & 255, (value >> 8) & 255, (value >> 16) & 255)
  }

  private placementOf(node: DrawingRecordNode, inner: Inner | undefined): Placement | undefined {
    const child = node.children.find(({ type }) => type === 0xf00f)
    // Members are scaled from the group's units to pixels. With units from 1000 over a width of
    // 2000 and a frame at 50 that is 200 wide, a left edge of 1500 lands at 50 + 500 * 0.1 = 100.
    if (child && inner) {
      const reader = new RecordReader(child.content)
      const [left, top, right, bottom] = [reader.i32(), reader.i32(), reader.i32(), reader.i32()]
      const { frame, coordinates, groupId } = inner
      const [across, down] = [frame.width / coordinates.width, frame.height / coordinates.height]
      return {
        frame: {
          x: frame.x + (left - coordinates.x) * across,
          y: frame.y + (top - coordinates.y) * down,
          width: (right - left) * across,
          height: (bottom - top) * down,
        },
        groupId,
      }
    }
    const client = node.children.find(({ type }) => type === 0xf010)
    // Two bytes and two points of eight bytes each are needed. Without them the shape has no place
    // and isn't drawn.
    if (!client || client.content.length < 18) return undefined
    const reader = new RecordReader(client.content).skip(2)
    // Each call reads the next corner. Distances within a cell are 1024ths of its width and 256ths
    // of its height, capped at the cell's edge: column 2 at 512, with columns of 64 pixels, is 128
    // + 32 = 160.
    const point = () => {
      const [column, right, row, down] = [reader.u16(), reader.u16(), reader.u16(), reader.u16()]
      return {
        x: this.offset('column', column) + (this.size('column', column) * Math.min(right, 1024)) / 1024,
        y: this.offset('row', row) + (this.size('row', row) * Math.min(down, 256)) / 256,
      }
    }
    const [from, to] = [point(), point()]
    // At least one pixel each way, so that flat lines and reversed corners still have a size.
    return { frame: { x: from.x, y: from.y, width: Math.max(1, to.x - from.x), height: Math.max(1, to.y - from.y) } }
  }

  /**
   * The cell's own measure goes first, then the sheet's default, then the application's.
   */
  private size(axis: 'row' | 'column', index: number): number {
    const { rowHeights, defaultRowHeight, columnWidths, defaultColumnWidth } = this.sheet
    if (axis === 'row') {
      const height = rowHeights[index] ?? defaultRowHeight
      return height === undefined ? DEFAULT_ROW_PIXELS : rowPixels(height)
    }
    const width = columnWidths[index] ?? defaultColumnWidth
    return width === undefined ? DEFAULT_COLUMN_PIXELS : columnPixels(width)
  }

  private offset(axis: 'row' | 'column', index: number): number {
    let sum = 0
    for (let one = 0; one < index; one++) sum += this.size(axis, one)
    return sum
  }

  /**
   * The way back from pixels to a cell and a rest: 160 over columns of 64 pixels gives column 2
   * and 32. It uses the same `size` as `offset`, so both agree.
   */
  private anchorOf({ x, y, width, height }: Frame): ObjectAnchor {
    const place = (axis: 'row' | 'column', pixels: number) => {
      let index = 0
      let rest = pixels
      // A point right on an edge belongs to the next cell. The limit on the index ends the search
      // for places far outside.
      while (rest >= this.size(axis, index) && index < 65_535) rest -= this.size(axis, index++)
      return [index, Math.round(Math.max(0, rest) * 100) / 100] as const
    }
    const [column, offsetX] = place('column', x)
    const [row, offsetY] = place('row', y)
    return {
      row,
      column,
      offsetX,
      offsetY,
      width: Math.round(width * 100) / 100,
      height: Math.round(height * 100) / 100,
    }
  }
}

/** Where the members of a group lie: in coordinates of its own. */
interface Inner extends Placement {
  readonly coordinates: Frame
}

/**
 * Texts end at the first zero character. A missing or numeric property gives an empty name.
 */
const nameOf = (value: number | Uint8Array | undefined) =>
  value instanceof Uint8Array ? new TextDecoder('utf-16le').decode(value).replace(/\0.*$/s, '') : ''

function rotationOf(properties: ReadonlyMap<number, number | Uint8Array>): number {
  // Degrees in 65,536ths with a sign. `| 0` restores the sign, so 0xffa60000 gives -90 instead of
  // a huge angle.
  const value = properties.get(4)
  return typeof value === 'number' ? Math.round(((value | 0) / 0x10000) * 100) / 100 : 0
}
