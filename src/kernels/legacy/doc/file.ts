/*
 * Opens the binary streams of a document and answers which text it has and which properties hold
 * at a place. The constructor checks the head, picks the table stream, joins the text from its
 * pieces and collects the stretches of letter and paragraph properties. Callers count in letters
 * of the joined text, while properties are filed by byte offsets, so `letterAt` and `paragraphAt`
 * go through the piece that holds a place to translate. The small readers at the end serve other
 * tables of the same format.
 */
import { type CompoundFileReader, ConvertError, windows1252TextDecoder } from '@/ooxml'
import { readSummary } from '../summary'

/** Places of the tables that a file has, in the order of its list. */
export const T = {
  styles: 1,
  footnotePlaces: 2,
  footnoteTexts: 3,
  commentPlaces: 4,
  commentTexts: 5,
  sections: 6,
  headers: 11,
  letters: 12,
  paragraphs: 13,
  fonts: 15,
  bookmarkNames: 21,
  bookmarkStarts: 22,
  bookmarkEnds: 23,
  settings: 31,
  pieces: 33,
  authors: 36,
  shapes: 40,
  headerShapes: 41,
  endnotePlaces: 46,
  endnoteTexts: 47,
  drawings: 50,
  editors: 51,
  boxTexts: 56,
  headerBoxTexts: 58,
  lists: 73,
  listNumbers: 74,
} as const

/** Parts of the text, one after another. */
const PARTS = ['body', 'footnotes', 'headers', 'macros', 'comments', 'endnotes', 'boxes', 'headerBoxes'] as const
export type TextPart = (typeof PARTS)[number]

/**
 * `start` and `end` count letters of the joined text, `offset` counts bytes of the main stream,
 * and `size` is the number of bytes for each letter.
 */
interface Piece {
  readonly start: number
  readonly end: number
  /** Where its first letter stands in the file. */
  readonly offset: number
  readonly size: 1 | 2
}

/** Letters from one place in the file to another that have the same properties. */
interface Stretch {
  /**
   * Byte offsets in the main stream, not places in the text.
   */
  readonly from: number
  readonly to: number
  readonly properties: Uint8Array
}

const NOTHING = new Uint8Array(0)
const MOST_LETTERS = 100_000_000

/** A document of Word 97 to 2003: its text, and which properties each letter has. */
export class DocFile {
  readonly text: string
  private readonly view: DataView
  private readonly table: Uint8Array
  private readonly pieces: Piece[] = []
  private readonly letters: Stretch[]
  private readonly paragraphs: Stretch[]
  private readonly starts = new Map<TextPart, number>()

  constructor(
    private readonly storage: CompoundFileReader,
    readonly main: Uint8Array,
  ) {
    this.view = viewOf(main)
    // The list of tables begins at 0x9a, so all fixed fields before it can be read from here on.
    if (main.length < 0x9a || this.view.getUint16(0, true) !== 0xa5ec)
      throw ConvertError.malformed('its beginning is missing')
    const flags = this.view.getUint16(10, true)
    // Checked before the tables and the text are read, which would make no sense in an encrypted
    // file.
    if (flags & 0x100) throw ConvertError.encrypted()
    if (this.view.getUint16(2, true) < 0xc1)
      throw ConvertError.unsupported('documents of this age. Save them with a newer program first')
    this.table = storage.readStream(flags & 0x200 ? '1Table' : '0Table')
    let at = 0
    // The head has one length for each part, in the order of `PARTS`. With 100 letters of body and
    // 20 of footnotes, the headers start at 120. Negative lengths count as 0, so starts never go
    // back.
    PARTS.forEach((part, index) => {
      this.starts.set(part, at)
      at += Math.max(0, this.view.getInt32(0x4c + index * 4, true))
    })
    // From here on `part` is used, which needs `view` and `table` to be set.
    this.text = this.readText()
    this.letters = this.stretches(this.part(T.letters), false)
    this.paragraphs = this.stretches(this.part(T.paragraphs), true)
  }

  /** One of the file's tables; empty when it has none. */
  part(number: number): Uint8Array {
    const at = 0x9a + number * 8
    // The head says how many tables its list has. A number beyond that would read whatever follows
    // the list.
    if (at + 8 > this.main.length || number >= this.view.getUint16(0x98, true)) return NOTHING
    const [start, length] = [this.view.getUint32(at, true), this.view.getUint32(at + 4, true)]
    // A table that reaches beyond the stream counts as missing rather than being cut.
    return start + length <= this.table.length ? this.table.subarray(start, start + length) : NOTHING
  }

  /** What follows a table without being counted to it. */
  after(number: number): Uint8Array {
    const at = 0x9a + number * 8
    const [start, length] = [this.view.getUint32(at, true), this.view.getUint32(at + 4, true)]
    return this.table.subarray(Math.min(start + length, this.table.length))
  }

  get summary(): ReadonlyMap<string, string> {
    return readSummary(this.storage)
  }

  stream(name: string): Uint8Array {
    return this.storage.exists(name) ? this.storage.readStream(name) : NOTHING
  }

  startOf(part: TextPart): number {
    return this.starts.get(part)!
  }

  endOf(part: TextPart): number {
    const next = PARTS[PARTS.indexOf(part) + 1]
    // Capped because the lengths in the head may promise more than the pieces hold.
    return Math.min(next ? this.starts.get(next)! : this.text.length, this.text.length)
  }

  private readText(): string {
    const all = this.part(T.pieces)
    let at = 0
    // Changes that pieces refer to stand before them.
    while (all[at] === 1) at += 3 + viewOf(all).getUint16(at + 1, true)
    // Also reached when the table is empty or the skipped changes lead past its end.
    if (all[at] !== 2) throw ConvertError.malformed('its text is missing')
    const { places, items } = readPlaces(all.subarray(at + 5, at + 5 + viewOf(all).getUint32(at + 1, true)), 8)
    let text = ''
    items.forEach((item, index) => {
      const [start, end] = [places[index]!, places[index + 1]!]
      const stored = viewOf(item).getUint32(2, true)
      const isNarrow = (stored & 0x4000_0000) !== 0
      // For narrow text the offset is stored doubled: 0x4000_0400 means one byte for each letter,
      // from 512 on.
      const [size, offset] = isNarrow
        ? ([1, (stored & 0x3fff_ffff) / 2] as const)
        : ([2, stored & 0x3fff_ffff] as const)
      const length = (end - start) * size
      // Each piece must begin where the text so far ends. That makes a place equal to an index
      // into `text` and keeps `pieces` in order for the search in `pieceAt`.
      if (end < start || start !== text.length || offset + length > this.main.length || end > MOST_LETTERS) {
        throw ConvertError.malformed('its text is cut off')
      }
      const bytes = this.main.subarray(offset, offset + length)
      text += isNarrow ? windows1252TextDecoder().decode(bytes) : utf16(bytes)
      this.pieces.push({ start, end, offset, size })
    })
    return text
  }

  /** Properties stand in pages of 512 bytes, each of which begins with the places that they hold for. */
  private stretches(index: Uint8Array, isParagraph: boolean): Stretch[] {
    const found: Stretch[] = []
    for (const item of readPlaces(index, 4).items) {
      // The lower 22 bits are the number of a page.
      const start = (viewOf(item).getUint32(0, true) & 0x3f_ffff) * 512
      const page = this.main.subarray(start, start + 512)
      if (page.length < 512) continue
      const view = viewOf(page)
      const count = page[511]!
      const size = isParagraph ? 13 : 1
      // The last byte holds the count, so places and entries must end before it. A paragraph page
      // can have 29 entries (120 + 377 = 497 bytes) but not 30 (514); such a page is skipped as
      // damaged.
      if ((count + 1) * 4 + count * size > 511) continue
      for (let place = 0; place < count; place++) {
        const from = view.getUint32(place * 4, true)
        const to = view.getUint32(place * 4 + 4, true)
        // Counted in pairs of bytes from the start of the page; 0 means that there are no
        // properties.
        let at = page[(count + 1) * 4 + place * size]! * 2
        let length = 0
        if (at && !isParagraph) length = page[at++]!
        else if (at) {
          // Paragraph lengths count pairs, less one byte: 3 gives 5 bytes. A 0 says that the next
          // byte has the count, this time in full pairs: 0 and 4 give 8 bytes.
          length = page[at++]! * 2 - 1
          if (length < 0) length = page[at++]! * 2
        }
        // Stops before the last byte, which is the page's count.
        found.push({ from, to, properties: page.subarray(at, Math.min(at + length, 511)) })
      }
    }
    // `last` searches by halves and needs this order, which the pages needn't have among
    // themselves.
    return found.sort((one, other) => one.from - other.from)
  }

  private pieceAt(place: number): Piece | undefined {
    // Before the first piece the search gives -1, and so nothing. The end isn't checked: a place
    // behind the text gets the last piece.
    return this.pieces[last(this.pieces, ({ start }) => start <= place)]
  }

  /** The properties of a letter, and up to where they hold. */
  letterAt(place: number): { readonly properties: Uint8Array; readonly end: number } {
    const piece = this.pieceAt(place)
    if (!piece) return { properties: NOTHING, end: place + 1 }
    const offset = piece.offset + (place - piece.start) * piece.size
    const found = this.letters[last(this.letters, ({ from }) => from <= offset)]
    // In a gap between stretches, only this one letter is answered for.
    if (!found || found.to <= offset) return { properties: NOTHING, end: place + 1 }
    // Back from bytes to letters. In a piece that starts at letter 10 and byte 1000 with two bytes
    // each, a stretch up to byte 1010 ends at letter 15.
    const end = piece.start + Math.ceil((found.to - piece.offset) / piece.size)
    // Not beyond the piece, since the next may stand elsewhere in the file, and at least one
    // letter on, so that a caller stepping from end to end makes progress.
    return { properties: found.properties, end: Math.max(place + 1, Math.min(end, piece.end)) }
  }

  /** The style and the properties of the paragraph that a mark ends. */
  paragraphAt(place: number): { readonly style: number; readonly properties: Uint8Array } {
    const piece = this.pieceAt(place)
    const offset = piece ? piece.offset + (place - piece.start) * piece.size : 0
    const found = this.paragraphs[last(this.paragraphs, ({ from }) => from <= offset)]
    // The first two bytes are the style's number, so anything shorter can't be used.
    if (!found || found.to <= offset || found.properties.length < 2) return { style: 0, properties: NOTHING }
    return { style: viewOf(found.properties).getUint16(0, true), properties: found.properties.subarray(2) }
  }
}

export const viewOf = (bytes: Uint8Array): DataView => new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)

/**
 * A byte order mark stays in the text as a letter; dropping it would shift every place after it.
 */
const decoder = new TextDecoder('utf-16le', { ignoreBOM: true })
export const utf16 = (bytes: Uint8Array): string => decoder.decode(bytes)

/** A table of places in the text, with something of a fixed size for each stretch between them. */
export function readPlaces(
  table: Uint8Array,
  size: number,
): { readonly places: number[]; readonly items: Uint8Array[] } {
  // There is one place more than there are items: 16 bytes with items of 8 make two places and one
  // item.
  const count = Math.max(0, Math.floor((table.length - 4) / (4 + size)))
  if (table.length < 4) return { places: [], items: [] }
  const view = viewOf(table)
  const places = Array.from({ length: count + 1 }, (_, index) => view.getInt32(index * 4, true))
  const start = (count + 1) * 4
  return {
    places,
    items: Array.from({ length: count }, (_, index) =>
      table.subarray(start + index * size, start + (index + 1) * size),
    ),
  }
}

/** The last place in a sorted list for which something holds; -1 for none. */
function last<Item>(list: readonly Item[], holds: (item: Item) => boolean): number {
  let [low, high] = [-1, list.length - 1]
  // What holds must hold for a first run of the list and for nothing after it. `low` is -1 or an
  // item that holds. Rounding up matters: with 0 and 1 left, rounding down would pick 0 forever.
  while (low < high) {
    const middle = Math.ceil((low + high) / 2)
    if (holds(list[middle]!)) low = middle
    else high = middle - 1
  }
  return low
}

/** Texts one after another, each with its length before it. */
export function readTexts(table: Uint8Array): string[] {
  if (table.length < 4) return []
  const view = viewOf(table)
  // 0xffff at the start marks two bytes for each letter; otherwise the table begins with its count
  // and has one.
  const isWide = view.getUint16(0, true) === 0xffff
  let at = isWide ? 2 : 0
  const count = view.getUint16(at, true)
  // Bytes that follow each text and are skipped.
  const extra = view.getUint16(at + 2, true)
  at += 4
  const texts: string[] = []
  // The second condition ends the loop when the count promises more than the table has.
  for (let index = 0; index < count && at + 2 <= table.length; index++) {
    const length = isWide ? view.getUint16(at, true) : table[at]!
    at += isWide ? 2 : 1
    const size = isWide ? length * 2 : length
    const bytes = table.subarray(at, at + size)
    texts.push(isWide ? utf16(bytes) : windows1252TextDecoder().decode(bytes))
    at += size + extra
  }
  return texts
}
