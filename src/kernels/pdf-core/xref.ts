/*
 * Finds where the objects of a PDF file stand. Reading starts at the last startxref and goes back
 * from revision to revision, through tables and streams of cross references alike. Each entry goes
 * into one shared index, where the first entry for a number wins; newer revisions therefore have
 * to be read before older ones. A broken link gives up the whole chain and yields undefined.
 */
import { indexOfWord, lastIndexOfWord } from './bytes'
import { PdfKeyword, PdfLexer } from './lexer'
import { isDict, isList, isName, type PdfDict } from './objects'

const mostObjects = 8_000_000

export const FREE = 0
/** `offsets` has where the object begins. */
export const PLAIN = 1
/** `offsets` has the number of the stream that holds it, `generations` its place there. */
export const PACKED = 2

/** Where each object of a file stands, by number. The first word on a number is the newest revision's. */
export class PdfXref {
  /**
   * One more than the highest number met, including free ones.
   */
  size = 0
  /**
   * Holds the kind plus 1, so that 0 means that nothing was said about the number yet.
   */
  private kinds = new Uint8Array(1024)
  /**
   * Floating numbers hold whole offsets beyond 4 GB, which 32-bit integers can't.
   */
  private offsets = new Float64Array(1024)
  private generations = new Uint32Array(1024)

  set(number: number, kind: number, offset: number, generation: number, replaces = false): void {
    // Numbers beyond any real file's come from damage, and would cost memory.
    if (!Number.isInteger(number) || number < 0 || number >= mostObjects) return
    if (number >= this.kinds.length) this.grow(number + 1)
    this.size = Math.max(this.size, number + 1)
    // A free entry counts as said as well, so an object deleted in a newer revision doesn't return
    // from an older one.
    if (this.kinds[number] && !replaces) return
    this.kinds[number] = kind + 1
    this.offsets[number] = offset
    this.generations[number] = generation
  }

  get(number: number): { kind: number; offset: number; generation: number } | undefined {
    const kind = this.kinds[number]
    if (!kind) return undefined
    return { kind: kind - 1, offset: this.offsets[number]!, generation: this.generations[number]! }
  }

  private grow(least: number): void {
    // At least doubling keeps the copying low when numbers arrive in ascending order.
    const length = Math.max(least, this.kinds.length * 2)
    const copy = <Table extends Uint8Array | Uint32Array | Float64Array>(from: Table, to: Table) => {
      to.set(from)
      return to
    }
    this.kinds = copy(this.kinds, new Uint8Array(length))
    this.offsets = copy(this.offsets, new Float64Array(length))
    this.generations = copy(this.generations, new Uint32Array(length))
  }
}

export interface PdfStructure {
  readonly xref: PdfXref
  readonly trailer: PdfDict
  /** Where the newest cross references begin, and whether they are a stream. */
  readonly start: number
  readonly isStream: boolean
  /** Bytes before the header, by which all offsets are moved. */
  readonly shift: number
}

type ReadStream = (position: number) => { dict: PdfDict; data: Uint8Array } | undefined

/** Follows the chain of cross references from the end of the file; undefined where it is broken. */
export function readStructure(bytes: Uint8Array, readStream: ReadStream): PdfStructure | undefined {
  const marker = lastIndexOfWord(bytes, 'startxref')
  if (marker < 0) return undefined
  const header = indexOfWord(bytes, '%PDF-', 0, Math.min(bytes.length, 4096))
  // The word startxref has 9 letters; the number after it is the offset.
  const stated = new PdfLexer(bytes, marker + 9).value()
  if (typeof stated !== 'number') return undefined
  // Offsets are first taken from the start of the bytes, then from the header if something stands
  // before it. Each try builds a new index, so a failed one leaves nothing behind.
  for (const shift of header > 0 ? [0, header] : [0]) {
    const structure = followChain(bytes, stated, shift, readStream)
    if (structure) return structure
  }
  return undefined
}

function followChain(bytes: Uint8Array, stated: number, shift: number, readStream: ReadStream) {
  const xref = new PdfXref()
  const seen = new Set<number>()
  const queue = [stated]
  let trailer: PdfDict | undefined
  let isStream = false
  while (queue.length) {
    const offset = queue.shift()! + shift
    // An offset met before is passed over, so a Prev that points back can't loop.
    if (seen.has(offset)) continue
    seen.add(offset)
    if (!(offset >= 0 && offset < bytes.length)) return undefined
    const lexer = new PdfLexer(bytes, offset)
    const first = lexer.next()
    const isTable = first instanceof PdfKeyword && first.text === 'xref'
    const dict = isTable ? readTable(lexer, xref, shift) : readXrefStream(readStream(offset), xref, shift)
    if (!dict) return undefined
    // The first dictionary is the newest, and its trailer speaks for the file. Older ones only
    // lead further back.
    if (!trailer) {
      trailer = dict
      isStream = !isTable
    }
    const hybrid = dict.raw('XRefStm')
    // Queued before Prev, because it belongs to this revision and must be read ahead of older
    // ones.
    if (typeof hybrid === 'number') queue.push(hybrid)
    const previous = dict.raw('Prev')
    if (typeof previous === 'number') queue.push(previous)
  }
  return trailer?.has('Root') ? { xref, trailer, start: stated, isStream, shift } : undefined
}

function readTable(lexer: PdfLexer, xref: PdfXref, shift: number): PdfDict | undefined {
  for (;;) {
    const first = lexer.next()
    if (first instanceof PdfKeyword && first.text === 'trailer') {
      const trailer = lexer.value()
      return isDict(trailer) ? trailer : undefined
    }
    const count = lexer.next()
    if (typeof first !== 'number' || typeof count !== 'number') return undefined
    for (let index = 0; index < count; index++) {
      const before = lexer.position
      const offset = lexer.next()
      const generation = lexer.next()
      const kind = lexer.next()
      if (typeof offset !== 'number' || typeof generation !== 'number' || !(kind instanceof PdfKeyword)) {
        // A count that is too high: the trailer follows already.
        if (offset instanceof PdfKeyword && offset.text === 'trailer') {
          // Goes back before the word, so that the outer loop reads it again as the start of the
          // trailer.
          lexer.position = before
          break
        }
        return undefined
      }
      if (kind.text !== 'n' && kind.text !== 'f') return undefined
      // An object can't begin at 0, where the header is, so such an entry is taken as free.
      const isUsed = kind.text === 'n' && offset > 0
      xref.set(first + index, isUsed ? PLAIN : FREE, offset + shift, generation)
    }
  }
}

function readXrefStream(stream: ReturnType<ReadStream>, xref: PdfXref, shift: number): PdfDict | undefined {
  if (!stream || !isName(stream.dict.raw('Type'), 'XRef')) return undefined
  const { dict, data } = stream
  const widths = dict.raw('W')
  if (!isList(widths) || widths.length < 3) return undefined
  // Widths that aren't numbers from 0 to 8 count as 0, so their fields take no bytes.
  const [a, b, c] = widths.map((width) => (typeof width === 'number' && width >= 0 && width <= 8 ? width : 0)) as [
    number,
    number,
    number,
  ]
  const size = dict.raw('Size')
  const index = dict.raw('Index')
  // Index lists pairs of first number and count. Without it there is one section, from 0 up to
  // Size.
  const sections = isList(index) ? index : [0, size]
  let position = 0
  const field = (width: number) => {
    let value = 0
    // Multiplied rather than shifted, which would cut values to 32 bits. The bytes 01 and 00 give
    // 256.
    for (let count = 0; count < width; count++) value = value * 256 + data[position++]!
    return value
  }
  for (let section = 0; section + 1 < sections.length; section += 2) {
    const [first, count] = [sections[section], sections[section + 1]]
    if (typeof first !== 'number' || typeof count !== 'number') return undefined
    // Data that end early end the entries too; what was read until then is kept.
    for (let entry = 0; entry < count && position + a + b + c <= data.length; entry++) {
      // A width of 0 leaves the kind out, and the standard then takes it as a plain object.
      const kind = a ? field(a) : PLAIN
      const offset = field(b)
      const generation = field(c)
      // For a packed object the field is the number of a stream, not a position, so it isn't
      // moved. Kinds above those known are skipped.
      if (kind <= PACKED) xref.set(first + entry, kind, kind === PLAIN ? offset + shift : offset, generation)
    }
  }
  return dict
}
