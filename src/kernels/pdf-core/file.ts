/*
 * Opens a PDF from its bytes and hands out its objects by number, following references and
 * unpacking streams on the way. The constructor reads the cross-reference table and scans the
 * whole file if that is missing or leads to no pages. A lookup asks the changes first, then the
 * cache, then the source, so an edit hides the stored object while the bytes stay untouched.
 * Strings are decrypted as their object is read, but streams only once their data is wanted.
 */
import { KernelFailure } from '@/kernels/frame'
import { hexOf, indexOfWord } from './bytes'
import { PdfCrypt } from './crypt'
import { dataFilters, type PredictorParameters } from './filters'
import { isBlank, PdfKeyword, PdfLexer } from './lexer'
import { isDict, isList, isName, latin1, PdfDict, PdfRef, PdfStream, PdfString, type PdfValue } from './objects'
import { scanFile } from './repair'
import { FREE, PACKED, type PdfStructure, PdfXref, PLAIN, readStructure } from './xref'

/** The names of the encodings for Chinese, Japanese and Korean that files needn't describe. */
const knownEncoding = /^(?:GB|Uni|B5|HK|ETen|CNS|83pv|90|Add|EUC|Ext|H$|V$|KSC|GBK|Adobe)[\w-]*$/

/** Data as far as it could be unpacked. `filter` is the first one that needs more than the data: a picture's. */
export interface DecodedStream {
  /**
   * When a filter is named, this is still packed by it, and the parameters are those of that
   * filter.
   */
  readonly data: Uint8Array
  readonly filter?: string
  readonly parameters?: PdfDict
}

/** A PDF file: the untouched source, and over it the objects that were changed. Objects are read when they are asked for. */
export class PdfFile {
  readonly trailer: PdfDict
  readonly crypt: PdfCrypt | undefined
  readonly isRepaired: boolean
  readonly structure: PdfStructure
  /** Objects that were changed or added; null for those that were removed. */
  readonly changes = new Map<number, PdfValue>()
  private xref: PdfXref
  /**
   * Holds null for objects that are missing, and for one that is being read right now.
   */
  private readonly cache = new Map<number, PdfValue>()
  /**
   * Unpacked object streams by their own object number, with the numbers and values in matching
   * order.
   */
  private readonly packs = new Map<number, { numbers: readonly number[]; values: readonly PdfValue[] }>()
  private nextNumber: number
  /**
   * Kept from the first search for a lost object, so that the file is scanned for those only once.
   */
  private rescanned: PdfXref | undefined

  constructor(
    readonly bytes: Uint8Array,
    readonly password = '',
    /** Maps of known encodings by name, in their packed form. */
    private readonly characterMaps: ReadonlyMap<string, Uint8Array> = new Map(),
  ) {
    const sound = readStructure(bytes, (position) => {
      // Read as plain, since cross-reference streams aren't encrypted and the key isn't known yet.
      const value = this.parseObject(position)?.value
      return value instanceof PdfStream ? { dict: value.dict, data: this.decode(value, true).data } : undefined
    })
    this.xref = sound?.xref ?? new PdfXref()
    this.trailer = sound?.trailer ?? new PdfDict()
    // Must come before the check for pages, which may sit in encrypted object streams.
    this.crypt = this.openCrypt(this.trailer)
    let structure = sound
    const isLocked = this.crypt?.isLocked
    // A locked file isn't scanned for lack of pages: without the key they may just be unreadable.
    if (!sound || (!isLocked && !this.hasPages())) {
      const scanned = scanFile(bytes)
      if (!scanned && !sound) throw new KernelFailure('InvalidPdf', 'The file is not a PDF document.')
      if (scanned) {
        // What was cached came from the old table and could be wrong under the new one.
        this.cache.clear()
        this.packs.clear()
        this.xref = scanned.xref
        // A scanned trailer without a root is only taken when there is no other.
        if (scanned.trailer.has('Root') || !sound) this.trailer = scanned.trailer
        this.crypt = this.openCrypt(this.trailer)
        // Needs the encryption to be set up, as the object streams have to be decoded here. The
        // catalog may be in one of them, so the search for it comes after.
        this.addPacked(scanned.packs)
        if (!isDict(this.get(this.trailer.raw('Root')))) this.findCatalog()
        structure = undefined
      }
    }
    this.isRepaired = !structure
    this.structure = structure ?? { xref: this.xref, trailer: this.trailer, start: 0, isStream: false, shift: 0 }
    const size = this.trailer.raw('Size')
    // The larger count wins, so new objects don't reuse a number: a table of 40 and a "Size" of 55
    // give 55. A size of eight million or more is ignored, and number 0 is never handed out.
    this.nextNumber = Math.max(this.xref.size, typeof size === 'number' && size < 8_000_000 ? size : 1, 1)
  }

  get isLocked(): boolean {
    return this.crypt?.isLocked ?? false
  }

  /** One above the highest number in use. */
  get size(): number {
    return this.nextNumber
  }

  get catalog(): PdfDict {
    return this.dict(this.trailer.raw('Root')) ?? new PdfDict()
  }

  /** The map of an encoding that files only name. Whoever opened the file can bring one that is missing. */
  characterMap(name: string): Uint8Array | undefined {
    const map = this.characterMaps.get(name)
    // Only names that look like a known encoding throw, and the failure carries the name. Others
    // give undefined, and the caller has to do without a map.
    if (!map && knownEncoding.test(name)) {
      throw new KernelFailure('CharacterMapMissing', `The PDF needs the character map ${name}.`, { name })
    }
    return map
  }

  /** The value itself, whatever references lead to it. */
  get(value: PdfValue | undefined): PdfValue {
    for (let steps = 0; value instanceof PdfRef; steps++) {
      // References that lead round in a circle end as null.
      if (steps > 32) return null
      value = this.fetch(value.number)
    }
    return value ?? null
  }

  dict(value: PdfValue | undefined): PdfDict | undefined {
    const found = this.get(value)
    // A stream counts as its dictionary, so callers needn't tell the two apart.
    return found instanceof PdfStream ? found.dict : isDict(found) ? found : undefined
  }

  list(value: PdfValue | undefined): readonly PdfValue[] {
    const found = this.get(value)
    return isList(found) ? found : []
  }

  number(value: PdfValue | undefined): number | undefined {
    const found = this.get(value)
    return typeof found === 'number' && Number.isFinite(found) ? found : undefined
  }

  name(value: PdfValue | undefined): string | undefined {
    const found = this.get(value)
    return isName(found) ? found.text : undefined
  }

  /** A list of numbers of that length; undefined when one is missing. */
  numbers(value: PdfValue | undefined, length: number): number[] | undefined {
    // Extra entries are cut off: five numbers where four are asked for give the first four.
    const numbers = this.list(value)
      .slice(0, length)
      .map((entry) => this.number(entry))
    return numbers.length === length && numbers.every((entry) => entry !== undefined)
      ? (numbers as number[])
      : undefined
  }

  has(number: number): boolean {
    const changed = this.changes.get(number)
    // A change decides before the table does, and null there means removed.
    return changed === undefined ? (this.xref.get(number)?.kind ?? FREE) !== FREE : changed !== null
  }

  generation(number: number): number {
    const entry = this.xref.get(number)
    // For a packed object the same field holds its index within the object stream, so it must not
    // be read as a generation.
    return entry?.kind === PLAIN ? entry.generation : 0
  }

  set(ref: PdfRef, value: PdfValue): void {
    this.changes.set(ref.number, value)
  }

  add(value: PdfValue): PdfRef {
    // Adding null reserves a number: the object counts as absent until a value is set, but
    // references to it can already be made.
    const ref = new PdfRef(this.nextNumber++)
    this.changes.set(ref.number, value)
    return ref
  }

  remove(ref: PdfRef): void {
    this.changes.set(ref.number, null)
  }

  fetch(number: number): PdfValue {
    const changed = this.changes.get(number)
    // Only undefined means unchanged; the null of a removed object is an answer and must not fall
    // through to the source.
    if (changed !== undefined) return changed
    const known = this.cache.get(number)
    if (known !== undefined) return known
    this.cache.set(number, null) // a reference that leads back here ends
    const value = this.read(number)
    this.cache.set(number, value)
    return value
  }

  /** The stored bytes of a stream without its encryption. */
  decrypted(stream: PdfStream): Uint8Array {
    const { data, dict, key } = stream
    // The key here is the reference that the stream was read under. Without one, the data is taken
    // as it is.
    return key && this.crypt && !this.crypt.isLocked ? this.crypt.decryptStream(data, dict, key) : data
  }

  /** Unpacks a stream up to a filter of pictures, which is named then. */
  decode(stream: PdfStream, isPlain = false): DecodedStream {
    const { dict } = stream
    // A single filter may stand without a list; null becomes an empty one.
    const asList = (value: PdfValue): readonly PdfValue[] => (isList(value) ? value : value === null ? [] : [value])
    const filters = asList(this.get(dict.has('Filter') ? dict.raw('Filter') : dict.raw('F')))
    const parameterList = asList(this.get(dict.has('DecodeParms') ? dict.raw('DecodeParms') : dict.raw('DP')))
    let data = isPlain ? stream.data : this.decrypted(stream)
    for (const [index, entry] of filters.entries()) {
      const filter = this.name(entry) ?? ''
      const parameters = this.dict(parameterList[index])
      // Decryption already happened before the filters, so this one has nothing left to do.
      if (filter === 'Crypt') continue
      // Looks at own entries only, so a filter named like an inherited property, such as
      // "constructor", isn't taken for a function.
      const decode = Object.hasOwn(dataFilters, filter) ? dataFilters[filter] : undefined
      if (!decode) return { data, filter, parameters }
      data = decode(data, this.predictor(parameters))
    }
    return { data }
  }

  /** The text of a whole stream, such as XML. */
  decodedText(stream: PdfStream): string {
    return latin1(this.decode(stream).data)
  }

  /** Differs for each content of a file, and is the same each time that it is opened. */
  get id(): string {
    const first = this.get(this.list(this.trailer.raw('ID'))[0])
    if (first instanceof PdfString && first.bytes.length) return hexOf(first.bytes)
    // Without an identifier in the trailer, the length and the first and last 1024 bytes are
    // hashed, which stays quick for large files.
    let hash = this.bytes.length >>> 0
    for (const part of [this.bytes.subarray(0, 1024), this.bytes.subarray(-1024)]) {
      for (const byte of part) hash = Math.imul(hash ^ byte, 0x01000193) >>> 0
    }
    return hash.toString(16).padStart(8, '0')
  }

  private predictor(parameters: PdfDict | undefined): PredictorParameters {
    // Missing or unusable parameters fall back to defaults. Colors and columns are also kept
    // within limits, so 0 columns become 1.
    const value = (key: string, fallback: number) => this.number(parameters?.raw(key)) ?? fallback
    return {
      predictor: value('Predictor', 1),
      colors: Math.min(32, Math.max(1, value('Colors', 1))),
      bits: value('BitsPerComponent', 8),
      columns: Math.min(1 << 24, Math.max(1, value('Columns', 1))),
      earlyChange: value('EarlyChange', 1),
    }
  }

  private openCrypt(trailer: PdfDict): PdfCrypt | undefined {
    const dict = this.dict(trailer.raw('Encrypt'))
    if (!dict) return undefined
    // The encryption class reads raw entries, so references are resolved here, down through nested
    // dictionaries.
    const inner = (value: PdfValue): PdfValue => {
      const found = this.get(value)
      return isDict(found) ? new PdfDict(new Map([...found.entries].map(([key, entry]) => [key, inner(entry)]))) : found
    }
    const id = this.get(this.list(trailer.raw('ID'))[0])
    const crypt = new PdfCrypt(
      inner(dict) as PdfDict,
      id instanceof PdfString ? id.bytes : new Uint8Array(),
      this.password,
    )
    // What was read so far holds encrypted strings.
    this.cache.clear()
    this.packs.clear()
    return crypt
  }

  private hasPages(): boolean {
    const pages = this.dict(this.catalog.raw('Pages'))
    // The root of the page tree may itself be the only page.
    return !!pages && (pages.has('Kids') || this.name(pages.raw('Type')) === 'Page')
  }

  private read(number: number): PdfValue {
    const entry = this.xref.get(number)
    // References that were found to be wrong once may leave out objects too.
    if (!entry) return this.rescanned ? this.readLost(number) : null
    if (entry.kind === FREE) return null
    // Nothing in a packed object is decrypted by itself, because the stream around it was
    // decrypted as a whole.
    if (entry.kind === PACKED) return this.readPacked(number, entry.offset, entry.generation)
    const found = this.parseObject(entry.offset)
    // Another number at that place means the table is off, so the object is searched for.
    if (found?.ref.number !== number) return this.readLost(number)
    // The dictionary of the encryption isn't encrypted itself.
    const encryption = this.trailer.raw('Encrypt')
    if (!this.crypt || this.crypt.isLocked || (encryption instanceof PdfRef && encryption.number === number)) {
      return found.value
    }
    // Takes the reference written at the object, whose generation is the one that goes into the
    // key.
    return this.decryptStrings(found.value, found.ref)
  }

  /** Looks through the file for an object that doesn't stand where it should. */
  private readLost(number: number): PdfValue {
    // A failed scan leaves an empty table, which also keeps it from being repeated.
    this.rescanned ??= scanFile(this.bytes)?.xref ?? new PdfXref()
    const entry = this.rescanned.get(number)
    const found = entry?.kind === PLAIN ? this.parseObject(entry.offset) : undefined
    if (found?.ref.number !== number) return null
    return this.crypt && !this.crypt.isLocked ? this.decryptStrings(found.value, found.ref) : found.value
  }

  private readPacked(number: number, pack: number, index: number): PdfValue {
    const { numbers, values } = this.unpack(pack)
    // The index from the table is only a hint. If another number stands there, the object is
    // looked up by number, and one that isn't found gives null.
    return values[numbers[index] === number ? index : numbers.indexOf(number)] ?? null
  }

  private unpack(pack: number) {
    let content = this.packs.get(pack)
    if (content) return content
    content = { numbers: [], values: [] }
    // Stored before reading, so an object stream that needs itself finds an empty one instead of
    // recursing without end.
    this.packs.set(pack, content)
    const stream = this.fetch(pack)
    if (!(stream instanceof PdfStream)) return content
    const { data } = this.decode(stream)
    const first = this.number(stream.dict.raw('First')) ?? 0
    const count = Math.min(this.number(stream.dict.raw('N')) ?? 0, data.length)
    const header = new PdfLexer(data, 0, data.length, false)
    const numbers: number[] = []
    const values: PdfValue[] = []
    for (let entry = 0; entry < count; entry++) {
      const number = header.next()
      const offset = header.next()
      if (typeof number !== 'number' || typeof offset !== 'number') break
      numbers.push(number)
      // Offsets count from "First": with 20 there, the header "7 0 8 15" puts object 7 at 20 and
      // object 8 at 35.
      values.push(new PdfLexer(data, first + offset).value())
    }
    content = { numbers, values }
    this.packs.set(pack, content)
    return content
  }

  private addPacked(packs: readonly number[]): void {
    for (const pack of packs) {
      const place = this.xref.get(pack)?.offset ?? 0
      this.unpack(pack).numbers.forEach((number, index) => {
        const plain = this.xref.get(number)
        // What stands later in the file wins. With the object stream at 3000, a plain object at
        // 5000 stays, while one at 1000 is replaced.
        if (!plain || plain.kind !== PLAIN || plain.offset < place) this.xref.set(number, PACKED, pack, index, true)
      })
    }
    // Unpacking may have cached objects by entries that were just replaced.
    this.cache.clear()
  }

  private findCatalog(): void {
    // Goes down from the highest number, so with several catalogs the highest one is taken.
    for (let number = this.xref.size - 1; number >= 0; number--) {
      if (this.name(this.dict(new PdfRef(number))?.raw('Type')) !== 'Catalog') continue
      this.trailer.entries.set('Root', new PdfRef(number))
      return
    }
  }

  /**
   * Gives undefined unless an object's number, generation and "obj" stand at the offset, so a
   * wrong offset shows itself here.
   */
  private parseObject(offset: number): { ref: PdfRef; value: PdfValue } | undefined {
    const lexer = new PdfLexer(this.bytes, offset)
    const number = lexer.next()
    const generation = lexer.next()
    const head = lexer.next()
    if (typeof number !== 'number' || typeof generation !== 'number') return undefined
    // Some writers leave no blank after "obj".
    if (!(head instanceof PdfKeyword) || !head.text.startsWith('obj')) return undefined
    // Steps back to right behind the three letters, so that a value joined to them is read:
    // "objnull" gives null.
    if (head.text.length > 3) lexer.position = lexer.start + 3
    const ref = new PdfRef(number, generation)
    const value = lexer.value()
    if (!isDict(value)) return { ref, value }
    const after = lexer.next()
    if (!(after instanceof PdfKeyword) || !after.text.startsWith('stream')) return { ref, value }
    // Counted from the start of the keyword, as data may follow "stream" without a blank and be
    // read as part of the word.
    return { ref, value: new PdfStream(value, this.streamData(lexer.start + 6, value), ref) }
  }

  private streamData(start: number, dict: PdfDict): Uint8Array {
    const { bytes } = this
    // The line break after "stream" isn't data, whether it is CR LF or either one alone.
    if (bytes[start] === 13) start++
    if (bytes[start] === 10) start++
    const length = this.number(dict.raw('Length'))
    if (length !== undefined && length >= 0 && start + length <= bytes.length) {
      let end = start + length
      while (isBlank(bytes[end])) end++
      // The stated length only holds if "endstream" follows it, apart from blanks. Otherwise the
      // end is searched for.
      if (latin1(bytes.subarray(end, end + 9)) === 'endstream') return bytes.subarray(start, start + length)
    }
    let end = indexOfWord(bytes, 'endstream', start)
    if (end < 0) end = indexOfWord(bytes, 'endobj', start)
    // With no end word at all, the rest of the file is taken. Otherwise the line break before the
    // word is left out, two bytes for CR LF.
    if (end < 0) end = bytes.length
    else if (bytes[end - 1] === 10) end -= bytes[end - 2] === 13 ? 2 : 1
    else if (bytes[end - 1] === 13) end--
    // An empty stream could end before its start once the line break is taken off.
    return bytes.subarray(start, Math.max(start, end))
  }

  /**
   * Builds new values all the way down and hands the object's reference along, since strings
   * nested within share its key.
   */
  private decryptStrings(value: PdfValue, at: PdfRef): PdfValue {
    if (value instanceof PdfString) return new PdfString(this.crypt!.decryptString(value.bytes, at), value.isHex)
    if (isList(value)) return value.map((entry) => this.decryptStrings(entry, at))
    if (value instanceof PdfStream) {
      // The data stays encrypted here and keeps its key, so that it is decrypted once, when the
      // stream is decoded.
      return new PdfStream(this.decryptStrings(value.dict, at) as PdfDict, value.data, value.key)
    }
    if (!isDict(value)) return value
    // The contents of a signature stay as they are.
    const isSignature = value.has('ByteRange')
    return new PdfDict(
      new Map(
        [...value.entries].map(([key, entry]) => [
          key,
          isSignature && key === 'Contents' ? entry : this.decryptStrings(entry, at),
        ]),
      ),
    )
  }
}
