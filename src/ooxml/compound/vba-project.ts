/*
 * Turns a compound file into the names, kinds and source texts of its VBA modules. The dir stream
 * is unpacked first, because its records give the code page and say where each module's source
 * lies. Then each module's stream is unpacked from its offset, decoded and rid of its attribute
 * lines. A single budget runs through all of this, so it limits the project as a whole and not
 * each stream.
 */
import { type BytesDecoder, codePageDecoder } from './code-pages'
import { isCompoundFile } from './format'
import { CompoundFileReader } from './reader'

/** The macros of a document, as text: nothing here ever runs them. */
export interface OfficeVbaProject {
  readonly name: string
  /** The Windows code page of its texts. */
  readonly codePage: number
  readonly modules: readonly OfficeVbaModule[]
}

export interface OfficeVbaModule {
  readonly name: string
  /**
   * Only the PROJECT stream can tell a document or a form; without its entry a module is standard
   * or class.
   */
  readonly kind: 'document' | 'standard' | 'class' | 'form'
  /** Without the attribute lines that editors hide; lines end with a line feed. */
  readonly code: string
}

export class OfficeVbaProjectError extends Error {
  override readonly name = 'OfficeVbaProjectError'
}

/** Bytes that may still be decompressed. */
export interface DecompressionBudget {
  /**
   * Lowered in place, so callers that pass the same object share one limit.
   */
  remaining: number
}

const MOST_BYTES = 16 * 2 ** 20
const MOST_MODULES = 1000

/** Reads the compound file that an office package keeps its macros in. */
export function readOfficeVbaProject(bytes: Uint8Array): OfficeVbaProject {
  if (!isCompoundFile(bytes)) throw new OfficeVbaProjectError('Not a compound file.')
  const file = openCompoundFile(bytes)
  const budget = { remaining: MOST_BYTES }
  const { name, codePage, modules } = readDirRecords(decompressVbaContainer(readProjectStream(file, 'VBA/dir'), budget))
  const decoder = codePageDecoder(codePage)
  // The stream is optional. It is decoded with the same code page as the module names, because the
  // two are compared.
  const kinds = file.exists('PROJECT')
    ? readModuleKinds(decoder.decode(file.readStream('PROJECT')))
    : new Map<string, OfficeVbaModule['kind']>()
  return {
    name: decoder.decode(name),
    codePage,
    modules: modules.map((module) => {
      const stream = readProjectStream(file, `VBA/${module.streamName}`)
      // Needed because subarray would quietly cut a larger offset down to the end. An offset equal
      // to the length passes, but then fails on the missing signature.
      if (module.offset > stream.length) {
        throw new OfficeVbaProjectError(`Module ${module.name} source offset is out of range.`)
      }
      const source = decoder.decode(decompressVbaContainer(stream.subarray(module.offset), budget))
      return {
        name: module.name,
        kind: kinds.get(module.name.toLowerCase()) ?? (module.isProcedural ? 'standard' : 'class'),
        code: visibleCode(source),
      }
    }),
  }
}

/**
 * Wraps only failures to open; what readStream throws later passes through unchanged.
 */
function openCompoundFile(bytes: Uint8Array): CompoundFileReader {
  try {
    return CompoundFileReader.open(bytes)
  } catch (cause) {
    throw new OfficeVbaProjectError(`Unreadable compound file: ${String(cause)}`, { cause })
  }
}

function readProjectStream(file: CompoundFileReader, path: string): Uint8Array {
  if (!file.exists(path)) throw new OfficeVbaProjectError(`Missing stream ${path}.`)
  return file.readStream(path)
}

/**
 * Must have a key for each word that the pattern in readModuleKinds accepts.
 */
const KIND_KEYS: Readonly<Record<string, OfficeVbaModule['kind']>> = {
  Document: 'document',
  Module: 'standard',
  Class: 'class',
  BaseClass: 'form',
}

/**
 * Names end at a slash: "Document=ThisDocument/&H00000000" gives "thisdocument". Keys are lower
 * case, as the lookup expects, and the last of several equal names wins.
 */
function readModuleKinds(project: string): Map<string, OfficeVbaModule['kind']> {
  const lines = project.matchAll(/^(Document|Module|Class|BaseClass)=([^/\r\n]+)/gm)
  return new Map(Array.from(lines, ([, key, name]) => [name!.trim().toLowerCase(), KIND_KEYS[key!]!]))
}

/**
 * Empty lines go at both ends but stay within the code. An attribute line that is indented, or
 * whose name doesn't start with VB_, is kept.
 */
function visibleCode(source: string): string {
  return source
    .split(/\r\n|\r|\n/)
    .filter((line) => !line.startsWith('Attribute VB_'))
    .join('\n')
    .replace(/^\n+|\n+$/g, '')
}

interface ModuleRecord {
  readonly name: string
  readonly streamName: string
  /** Where the source begins in the module's stream. */
  readonly offset: number
  readonly isProcedural: boolean
}

/**
 * Gathers what the records tell until the module ends. Names stay bytes until then, so the code
 * page has to be known by the module's end.
 */
interface ModuleInProgress {
  readonly nameBytes: Uint8Array
  unicodeName?: string
  streamNameBytes?: Uint8Array
  unicodeStreamName?: string
  offset?: number
  isProcedural: boolean
}

/** The numbers of the records that matter; all others are skipped. */
const enum DirRecord {
  CodePage = 3,
  ProjectName = 4,
  ProjectVersion = 9,
  End = 16,
  ModuleName = 25,
  ModuleStreamName = 26,
  ProceduralModule = 33,
  OtherModule = 34,
  ModuleEnd = 43,
  ModuleOffset = 49,
  UnicodeStreamName = 50,
  UnicodeModuleName = 71,
}

/**
 * Each record is a two-byte number, a four-byte size and the data, all little-endian.
 */
function readDirRecords(bytes: Uint8Array) {
  const view = viewOf(bytes)
  const utf16 = new TextDecoder('utf-16le')
  const modules: ModuleRecord[] = []
  let codePage = 1252
  let name: Uint8Array = new Uint8Array(0)
  let module: ModuleInProgress | undefined
  // Does nothing when no module is open, so an end record followed by the next name doesn't add a
  // module twice.
  const endModule = () => {
    if (module) modules.push(finishModule(module, codePageDecoder(codePage), modules.length))
    module = undefined
  }
  for (let position = 0; position + 6 <= bytes.length;) {
    const id: DirRecord = view.getUint16(position, true)
    // The size of this one record is wrong in every file.
    const size = id === DirRecord.ProjectVersion ? 6 : view.getUint32(position + 2, true)
    const start = position + 6
    // Moves on before the record is handled, so unknown numbers are skipped and each turn advances
    // by at least six bytes.
    position = start + size
    if (position > bytes.length) throw new OfficeVbaProjectError('Truncated dir record.')
    const data = bytes.subarray(start, position)
    // Whatever follows must not count: a name record there would open another module.
    if (id === DirRecord.End) break
    if (id === DirRecord.CodePage && size >= 2) codePage = view.getUint16(start, true)
    else if (id === DirRecord.ProjectName) name = data
    else if (id === DirRecord.ModuleEnd) endModule()
    else if (id === DirRecord.ModuleName) {
      // Closes a module whose own end record is absent.
      endModule()
      module = { nameBytes: data, isProcedural: true }
    } else if (module) {
      if (id === DirRecord.ModuleStreamName) module.streamNameBytes = data
      else if (id === DirRecord.ProceduralModule) module.isProcedural = true
      else if (id === DirRecord.OtherModule) module.isProcedural = false
      else if (id === DirRecord.ModuleOffset && size >= 4) module.offset = view.getUint32(start, true)
      else if (id === DirRecord.UnicodeStreamName) module.unicodeStreamName = utf16.decode(data)
      else if (id === DirRecord.UnicodeModuleName) module.unicodeName = utf16.decode(data)
    }
  }
  // Keeps a module that was still open when the records stopped.
  endModule()
  return { name, codePage, modules }
}

function finishModule(module: ModuleInProgress, decoder: BytesDecoder, count: number): ModuleRecord {
  // The count is of modules already finished, so 1000 pass and the next one fails.
  if (count >= MOST_MODULES) throw new OfficeVbaProjectError('Too many VBA modules.')
  // Compared with undefined because 0 is a valid offset.
  if (module.offset === undefined) throw new OfficeVbaProjectError('Module without a source offset.')
  return {
    name: module.unicodeName ?? decoder.decode(module.nameBytes),
    streamName: module.unicodeStreamName ?? decoder.decode(module.streamNameBytes ?? module.nameBytes),
    offset: module.offset,
    isProcedural: module.isProcedural,
  }
}

const CHUNK = 4096

/** Unpacks data of a VBA project (MS-OVBA) and lowers the budget by its length. */
export function decompressVbaContainer(
  bytes: Uint8Array,
  budget: DecompressionBudget = { remaining: MOST_BYTES },
): Uint8Array {
  if (bytes[0] !== 1) throw new OfficeVbaProjectError('Bad compressed container signature.')
  const view = viewOf(bytes)
  // Four times the input is a first guess, at least one chunk and at most the budget: 100 bytes
  // get room for 4096.
  const output = new GrowingOutput(Math.min(Math.max(4 * bytes.length, CHUNK), budget.remaining), budget.remaining)
  for (let position = 1; position + 2 <= bytes.length;) {
    const header = view.getUint16(position, true)
    const start = position + 2
    // The top bit marks a compressed chunk, and the low twelve bits hold its whole length less 3:
    // 0xb003 means 6 bytes, two of header and four of data.
    if (header & 0x8000) {
      position = Math.min(position + (header & 0x0fff) + 3, bytes.length)
      decompressChunk(bytes.subarray(start, position), output)
    } else {
      position = Math.min(start + CHUNK, bytes.length)
      output.append(bytes.subarray(start, position))
    }
  }
  // Reached only on success; a failure leaves the budget as it was.
  budget.remaining -= output.length
  return output.bytes()
}

/** Eight tokens follow each flag byte: a clear bit stands for a literal byte, a set one for a copy of earlier output. */
function decompressChunk(chunk: Uint8Array, output: GrowingOutput): void {
  // Copies reach back to here at most, never into an earlier chunk.
  const chunkStart = output.length
  for (let position = 0; position < chunk.length;) {
    const flags = chunk[position++]!
    for (let bit = 0; bit < 8 && position < chunk.length; bit++) {
      if (!((flags >> bit) & 1)) {
        // The first argument is read before the increment, so this is exactly one byte.
        output.append(chunk.subarray(position, ++position))
        continue
      }
      if (position + 2 > chunk.length) throw new OfficeVbaProjectError('Truncated copy token.')
      const token = chunk[position]! | (chunk[position + 1]! << 8)
      position += 2
      const written = output.length - chunkStart
      // The further back a copy can reach, the more bits of the token tell how far it does.
      let offsetBits = 4
      // 16 bytes written still give 4 bits, 17 give 5.
      while (1 << offsetBits < written) offsetBits++
      // After 20 bytes the split is 5 and 11 bits: 0x1805 gives an offset of 3 + 1 = 4 and a
      // length of 5 + 3 = 8.
      const offset = (token >> (16 - offsetBits)) + 1
      if (offset > written) throw new OfficeVbaProjectError('Copy token points before its chunk.')
      output.repeat(offset, (token & (0xffff >> offsetBits)) + 3)
    }
  }
}

/** Output that grows up to a limit. */
class GrowingOutput {
  length = 0
  /**
   * Usually longer than the output; only the first `length` bytes count.
   */
  private buffer: Uint8Array

  constructor(
    room: number,
    private readonly limit: number,
  ) {
    this.buffer = new Uint8Array(room)
  }

  append(bytes: Uint8Array): void {
    this.reserve(bytes.length)
    this.buffer.set(bytes, this.length)
    this.length += bytes.length
  }

  /** Copies bytes from `offset` before the end, those that it writes itself too. */
  repeat(offset: number, count: number): void {
    // Room must exist first, since writes past the end of a typed array are dropped without an
    // error.
    this.reserve(count)
    // Byte by byte on purpose: with offset 1 each step reads what the step before wrote, which a
    // block copy wouldn't do.
    for (let i = 0; i < count; i++, this.length++) this.buffer[this.length] = this.buffer[this.length - offset]!
  }

  /**
   * A view of the buffer, not a copy.
   */
  bytes(): Uint8Array {
    return this.buffer.subarray(0, this.length)
  }

  private reserve(count: number): void {
    const needed = this.length + count
    // Checked before allocating, so too large an output never claims its memory.
    if (needed > this.limit) throw new OfficeVbaProjectError('VBA project exceeds the decompression limit.')
    if (needed <= this.buffer.length) return
    const larger = new Uint8Array(Math.min(Math.max(this.buffer.length * 2, needed), this.limit))
    larger.set(this.buffer)
    this.buffer = larger
  }
}

function viewOf(bytes: Uint8Array): DataView {
  // The offset matters for subarrays, whose buffer starts before them.
  return new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
}
