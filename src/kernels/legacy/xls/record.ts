import { ConvertError } from '@/ooxml'

/** Numbers of the records that are read. */
export const R = {
  formula: 0x0006,
  calcCount: 0x000c,
  calcMode: 0x000d,
  calcDelta: 0x0010,
  calcIteration: 0x0011,
  protect: 0x0012,
  password: 0x0013,
  header: 0x0014,
  footer: 0x0015,
  externSheet: 0x0017,
  name: 0x0018,
  windowProtect: 0x0019,
  columnBreaks: 0x001a,
  rowBreaks: 0x001b,
  note: 0x001c,
  date1904: 0x0022,
  externName: 0x0023,
  leftMargin: 0x0026,
  rightMargin: 0x0027,
  topMargin: 0x0028,
  bottomMargin: 0x0029,
  printHeadings: 0x002a,
  printGridLines: 0x002b,
  filePass: 0x002f,
  font: 0x0031,
  continue: 0x003c,
  window1: 0x003d,
  pane: 0x0041,
  codePage: 0x0042,
  defaultColumnWidth: 0x0055,
  externCount: 0x0059,
  externCells: 0x005a,
  object: 0x005d,
  objectProtect: 0x0063,
  columnInfo: 0x007d,
  sheetProperties: 0x0081,
  horizontalCentre: 0x0083,
  verticalCentre: 0x0084,
  sheet: 0x0085,
  palette: 0x0092,
  standardWidth: 0x0099,
  filterInfo: 0x009d,
  filter: 0x009e,
  zoom: 0x00a0,
  pageSetup: 0x00a1,
  scenarioProtect: 0x00dd,
  multipleNumbers: 0x00bd,
  multipleBlanks: 0x00be,
  format: 0x00e0,
  mergedCells: 0x00e5,
  drawingGroup: 0x00eb,
  drawing: 0x00ec,
  sharedTexts: 0x00fc,
  sharedText: 0x00fd,
  externBook: 0x01ae,
  conditions: 0x01b0,
  condition: 0x01b1,
  validations: 0x01b2,
  textObject: 0x01b6,
  link: 0x01b8,
  validation: 0x01be,
  blank: 0x0201,
  number: 0x0203,
  label: 0x0204,
  booleanOrError: 0x0205,
  text: 0x0207,
  row: 0x0208,
  array: 0x0221,
  defaultRowHeight: 0x0225,
  dataTable: 0x0236,
  window2: 0x023e,
  packedNumber: 0x027e,
  style: 0x0293,
  numberFormat: 0x041e,
  sharedFormula: 0x04bc,
  linkTip: 0x0800,
  begin: 0x0809,
  sheetExtension: 0x0862,
  feature: 0x0868,
  table: 0x0872,
  tableNewer: 0x0878,
  tableStyle: 0x0877,
  conditionsNewer: 0x0879,
  conditionNewer: 0x087a,
  formatExtension: 0x087d,
  filterNewer: 0x087e,
  theme: 0x0896,
  richText: 0x00d6,
  end: 0x000a,
} as const

/** One record with what was too long for it and went on in the next ones. */
export interface BiffRecord {
  readonly type: number
  readonly data: Uint8Array
  /** Where in `data` each of the following pieces begins. */
  readonly joints: readonly number[]
  /** Where the record begins in its stream. */
  readonly offset: number
}

const MOST_RECORDS = 20_000_000

/** The records of a stream from an offset on. Ends quietly where the stream is cut off. */
export function* recordsOf(stream: Uint8Array, start = 0): Generator<BiffRecord, void> {
  const view = new DataView(stream.buffer, stream.byteOffset, stream.byteLength)
  let at = start
  for (let count = 0; at + 4 <= stream.length; count++) {
    if (count > MOST_RECORDS) throw ConvertError.resourceLimit('records', 'the workbook has too many records')
    const offset = at
    const type = view.getUint16(at, true)
    const length = view.getUint16(at + 2, true)
    at += 4
    const end = Math.min(at + length, stream.length)
    const pieces = [stream.subarray(at, end)]
    at = end
    while (at + 4 <= stream.length && view.getUint16(at, true) === R.continue) {
      const next = Math.min(at + 4 + view.getUint16(at + 2, true), stream.length)
      pieces.push(stream.subarray(at + 4, next))
      at = next
    }
    if (pieces.length === 1) {
      yield { type, data: pieces[0]!, joints: [], offset }
      continue
    }
    const data = new Uint8Array(pieces.reduce((sum, piece) => sum + piece.length, 0))
    const joints: number[] = []
    let length_ = 0
    for (const piece of pieces) {
      if (length_) joints.push(length_)
      data.set(piece, length_)
      length_ += piece.length
    }
    yield { type, data, joints, offset }
  }
}

/** Which texts a file holds: letters of one or two bytes, or in a code page. */
export interface TextCoding {
  /** Version 8 has texts in Unicode. */
  readonly isUnicode: boolean
  decode(bytes: Uint8Array): string
}

const utf16 = new TextDecoder('utf-16le')
const latin1 = (bytes: Uint8Array) => {
  let text = ''
  for (let at = 0; at < bytes.length; at += 8192) text += String.fromCharCode(...bytes.subarray(at, at + 8192))
  return text
}

export interface FormattedText {
  readonly text: string
  /** Places from which on a font holds. */
  readonly runs: readonly { readonly start: number; readonly font: number }[]
}

/** Reads the members of a record one after another. What lies beyond its end fails. */
export class RecordReader {
  at = 0
  private readonly view: DataView

  constructor(
    readonly data: Uint8Array,
    private readonly joints: readonly number[] = [],
  ) {
    this.view = new DataView(data.buffer, data.byteOffset, data.byteLength)
  }

  get left(): number {
    return this.data.length - this.at
  }

  private take(size: number): number {
    const at = this.at
    if (size < 0 || at + size > this.data.length) throw ConvertError.malformed('a record is too short')
    this.at += size
    return at
  }

  u8(): number {
    return this.view.getUint8(this.take(1))
  }
  u16(): number {
    return this.view.getUint16(this.take(2), true)
  }
  i16(): number {
    return this.view.getInt16(this.take(2), true)
  }
  u32(): number {
    return this.view.getUint32(this.take(4), true)
  }
  i32(): number {
    return this.view.getInt32(this.take(4), true)
  }
  f64(): number {
    return this.view.getFloat64(this.take(8), true)
  }
  bytes(size: number): Uint8Array {
    const at = this.take(size)
    return this.data.subarray(at, at + size)
  }
  skip(size: number): this {
    this.take(size)
    return this
  }

  /**
   * Letters of a text. Where a record ends among them, the next one begins with a byte that says anew how many bytes a
   * letter has.
   */
  characters(count: number, isWide: boolean): string {
    let text = ''
    let wide = isWide
    let left = count
    while (left > 0) {
      const joint = this.joints.find((one) => one > this.at) ?? this.data.length
      const size = wide ? 2 : 1
      const here = Math.min(left, Math.floor((joint - this.at) / size))
      const bytes = this.bytes(here * size)
      text += wide ? utf16.decode(bytes) : latin1(bytes)
      left -= here
      if (left > 0) {
        if (this.at >= this.data.length) throw ConvertError.malformed('a text is cut off')
        this.at = joint
        wide = (this.u8() & 1) === 1
      }
    }
    return text
  }

  /** A text with its length before it; `isShort` when that is one byte. */
  text(coding: TextCoding, isShort = false): string {
    const length = isShort ? this.u8() : this.u16()
    return this.textOf(length, coding)
  }

  /** A text for a name, without characters that newer files can't hold there. */
  label(coding: TextCoding, isShort = false): string {
    return labelOf(this.text(coding, isShort))
  }

  /** A text whose length is known already. */
  textOf(length: number, coding: TextCoding): string {
    if (!coding.isUnicode) return coding.decode(this.bytes(length))
    return this.formattedText(length).text
  }

  /** A text of version 8 with its fonts. */
  formattedText(length = this.u16()): FormattedText {
    if (this.joints.includes(this.at) && this.left === 0) return { text: '', runs: [] }
    const flags = this.u8()
    const runCount = flags & 8 ? this.u16() : 0
    const extraSize = flags & 4 ? this.u32() : 0
    const text = this.characters(length, (flags & 1) === 1)
    const runs = []
    for (let index = 0; index < runCount; index++) runs.push({ start: this.u16(), font: this.u16() })
    this.skip(Math.min(extraSize, this.left))
    return { text, runs }
  }
}

// oxlint-disable-next-line no-control-regex -- that's what it looks for
export const labelOf = (text: string): string => text.replaceAll(/[\0-\x1f\ufffe\uffff]|\p{Surrogate}/gu, '')
