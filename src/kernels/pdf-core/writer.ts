/*
 * Writes a PDF file, either as a revision appended to the source bytes or as a whole new file.
 * Both ways turn values into text, let a protection encrypt or unlock strings and streams, and
 * collect the chunks in an output that notes where each object begins. Those places become the
 * cross references, which therefore have to come after the last object. The whole file packs small
 * objects together into compressed streams, while a revision writes each changed object by itself.
 */
import { joinChunks } from '@/ooxml'
import { sha256 } from '@noble/hashes/sha2.js'
import { deflate } from './filters'
import type { PdfFile } from './file'
import { isDict, isList, latin1Bytes, PdfDict, PdfName, PdfRef, PdfStream, PdfString, type PdfValue } from './objects'

/** How an object's strings and streams are stored under its number. */
interface Protection {
  string(bytes: Uint8Array): Uint8Array
  stream(stream: PdfStream): Uint8Array
}

const writeNumber = (value: number): string => {
  if (Number.isInteger(value)) return String(value)
  // PDF has no exponents, so fractions get five fixed places without trailing zeros: 12.3 becomes
  // 12.30000, then 12.3. A tiny negative such as -0.000001 would end as -0 and is written as 0.
  const text = value.toFixed(5).replace(/\.?0+$/, '')
  return text === '-0' || text === '' ? '0' : text
}

/**
 * What isn't a plain printable character is written as # and its hexadecimal code: "A B" becomes
 * /A#20B.
 */
const writeName = (text: string): string =>
  `/${text.replaceAll(/[^!-~]|[#()<>[\]{}/%]/g, (character) => `#${character.charCodeAt(0).toString(16).padStart(2, '0')}`)}`

const writeString = (bytes: Uint8Array, isHex: boolean): string => {
  let text = ''
  if (isHex) {
    for (const byte of bytes) text += byte.toString(16).padStart(2, '0')
    return `<${text}>`
  }
  for (const byte of bytes) {
    if (byte === 0x28 || byte === 0x29 || byte === 0x5c) text += `\\${String.fromCharCode(byte)}`
    else if (byte === 13) text += '\\r'
    else text += String.fromCharCode(byte)
  }
  return `(${text})`
}

/** An object as text, one letter for each byte; streams only by their dictionary. */
export function writeValue(value: PdfValue, protect?: Protection): string {
  if (value === null) return 'null'
  if (typeof value === 'number') return Number.isFinite(value) ? writeNumber(value) : '0'
  if (typeof value === 'boolean') return String(value)
  if (value instanceof PdfName) return writeName(value.text)
  if (value instanceof PdfRef) return `${value.number} ${value.generation} R`
  if (value instanceof PdfString) {
    return writeString(protect ? protect.string(value.bytes) : value.bytes, value.isHex)
  }
  if (isList(value)) return `[${value.map((entry) => writeValue(entry, protect)).join(' ')}]`
  // A stream has its dictionary written here; writeObject adds the data.
  const dict = isDict(value) ? value : value.dict
  // A signature's contents are written without encryption.
  const isSignature = dict.has('ByteRange')
  let text = '<<'
  for (const [key, entry] of dict.entries) {
    text += `${writeName(key)} ${writeValue(entry, isSignature && key === 'Contents' ? undefined : protect)}`
  }
  return `${text}>>`
}

/**
 * Encrypts for the place where an object will stand, as the key may depend on its number and
 * generation. Without encryption in the file, bytes pass unchanged.
 */
function protection(file: PdfFile, at: PdfRef): Protection {
  const { crypt } = file
  return {
    string: (bytes) => (crypt ? crypt.encryptString(bytes, at) : bytes),
    stream: (stream) => {
      const { data, dict, key } = stream
      // Data still encrypted for this very number and generation can be copied as they are. Others
      // are decrypted from their old place and encrypted for the new one.
      if (!crypt || (key?.number === at.number && key.generation === at.generation)) return data
      return crypt.encryptStream(file.decrypted(stream), dict, at)
    },
  }
}

const unlocked = (file: PdfFile): Protection => ({
  string: (bytes) => bytes,
  stream: (stream) => file.decrypted(stream),
})

function writeObject(file: PdfFile, ref: PdfRef, value: PdfValue, isUnlocked: boolean): Uint8Array[] {
  // The encryption dictionary stays readable, since a reader needs it before it can decrypt
  // anything.
  const isEncryption = (file.trailer.raw('Encrypt') as PdfRef | null)?.number === ref.number
  const protect = isEncryption ? undefined : isUnlocked ? unlocked(file) : protection(file, ref)
  const head = `${ref.number} ${ref.generation} obj\n`
  if (!(value instanceof PdfStream)) return [latin1Bytes(`${head}${writeValue(value, protect)}\nendobj\n`)]
  const data = protect ? protect.stream(value) : value.data
  // The length is taken after protection, because encryption can change the size of the data.
  const dict = value.dict.copy({ Length: data.length })
  return [latin1Bytes(`${head}${writeValue(dict, protect)}\nstream\n`), data, latin1Bytes('\nendstream\nendobj\n')]
}

/** Collects a file's bytes and where its objects begin. */
class Output {
  readonly chunks: Uint8Array[] = []
  /**
   * Also the offset of whatever is added next.
   */
  length = 0
  readonly offsets = new Map<number, { offset: number; generation: number }>()
  /**
   * Objects within a pack: the pack's number and the place there, counted from 0.
   */
  readonly packed = new Map<number, { pack: number; index: number }>()

  constructor(private readonly isUnlocked = false) {}

  add(...chunks: readonly Uint8Array[]): void {
    for (const chunk of chunks) {
      this.chunks.push(chunk)
      this.length += chunk.length
    }
  }

  object(file: PdfFile, ref: PdfRef, value: PdfValue): void {
    // The offset must be noted before the bytes are added, as adding moves the length on.
    this.offsets.set(ref.number, { offset: this.length, generation: ref.generation })
    this.add(...writeObject(file, ref, value, this.isUnlocked))
  }
}

/** A new second part of the file's identifier: it changes with each content. */
function newId(file: PdfFile, output: Output, now: number): readonly PdfValue[] {
  // Time, length, identifier and the last eight chunks go into the hash, which spares hashing a
  // large file in full.
  const seed = joinChunks([latin1Bytes(`${now} ${output.length} ${file.id} `), ...output.chunks.slice(-8)])
  const fresh = new PdfString(sha256(seed).subarray(0, 16), true)
  // The first part names the document through its revisions and is kept where there is one;
  // otherwise both parts are the fresh one.
  const first = file.get(file.list(file.trailer.raw('ID'))[0])
  return [first instanceof PdfString ? first : fresh, fresh]
}

const trailerKeys = ['Root', 'Info', 'Encrypt']

/** Numbers in ascending order as runs of neighbours. */
function runs(numbers: readonly number[]): { first: number; numbers: number[] }[] {
  const result: { first: number; numbers: number[] }[] = []
  for (const number of numbers.toSorted((a, b) => a - b)) {
    const last = result.at(-1)
    if (last && last.first + last.numbers.length === number) last.numbers.push(number)
    else result.push({ first: number, numbers: [number] })
  }
  return result
}

function crossReferences(
  file: PdfFile,
  output: Output,
  { trailer, isStream, removed = [] }: { trailer: PdfDict; isStream: boolean; removed?: readonly number[] },
): void {
  // Must be taken before anything is added, since startxref points here.
  const start = output.length
  if (isStream) {
    // The stream of cross references is an object too. It takes the first number above all that
    // are used, and is entered into its own table before the rows are made.
    let own = file.size
    for (const places of [output.offsets, output.packed]) {
      for (const number of places.keys()) own = Math.max(own, number + 1)
    }
    output.offsets.set(own, { offset: start, generation: 0 })
    const numbers = runs([...output.offsets.keys(), ...output.packed.keys(), ...removed])
    const rows: number[] = []
    const row = (kind: number, offset: number, generation: number) => {
      rows.push(kind)
      // Division instead of a shift alone keeps offsets beyond 32-bit integers from turning wrong
      // midway. An offset of 70000 gives the bytes 0, 1, 17 and 112.
      for (const shift of [24, 16, 8, 0]) rows.push(Math.floor(offset / 2 ** shift) & 0xff)
      rows.push(generation >> 8, generation & 0xff)
    }
    for (const run of numbers) {
      for (const number of run.numbers) {
        const plain = output.offsets.get(number)
        const packed = output.packed.get(number)
        if (plain) row(1, plain.offset, plain.generation)
        else if (packed) row(2, packed.pack, packed.index)
        else row(0, 0, number === 0 ? 65535 : file.generation(number) + 1)
      }
    }
    const dict = trailer.copy({
      Type: PdfName.of('XRef'),
      Size: own + 1,
      W: [1, 4, 2],
      Index: numbers.flatMap((run) => [run.first, run.numbers.length]),
      Filter: PdfName.of('FlateDecode'),
    })
    const data = deflate(Uint8Array.from(rows))
    // No protection is passed: cross references are read before decryption is possible.
    output.add(
      latin1Bytes(`${own} 0 obj\n${writeValue(dict.copy({ Length: data.length }))}\nstream\n`),
      data,
      latin1Bytes('\nendstream\nendobj\n'),
    )
  } else {
    let text = 'xref\n'
    let { size } = file
    for (const number of output.offsets.keys()) size = Math.max(size, number + 1)
    for (const run of runs([...output.offsets.keys(), ...removed])) {
      text += `${run.first} ${run.numbers.length}\n`
      for (const number of run.numbers) {
        const place = output.offsets.get(number)
        const generation = place?.generation ?? (number === 0 ? 65535 : file.generation(number) + 1)
        // Each entry has exactly 20 bytes, with the space before the line break, because readers
        // jump to entries by their position.
        text += `${String(place?.offset ?? 0).padStart(10, '0')} ${String(generation).padStart(5, '0')} ${place ? 'n' : 'f'} \n`
      }
    }
    output.add(latin1Bytes(`${text}trailer\n${writeValue(trailer.copy({ Size: size }))}\n`))
  }
  output.add(latin1Bytes(`startxref\n${start}\n%%EOF\n`))
}

/** The source, followed by a revision with the changed objects only: what was signed before stays so. */
export function writeRevision(file: PdfFile, now: number): Uint8Array<ArrayBuffer> {
  const output = new Output()
  const { bytes, structure } = file
  output.add(bytes)
  const last = bytes[bytes.length - 1]
  // The source may end without a line break, and the first new object has to begin on a line of
  // its own.
  if (last !== 10 && last !== 13) output.add(Uint8Array.of(10))
  const removed: number[] = []
  for (const [number, value] of file.changes) {
    // A change to null stands for a removed object, which gets a free entry but no body.
    if (value === null) removed.push(number)
    else output.object(file, new PdfRef(number, file.generation(number)), value)
  }
  // Offsets count from the header where there is something before it.
  const { shift } = structure
  // With 10 bytes before the header, an object at byte 5010 is recorded at 5000. The length moves
  // too, so that the cross references that follow are counted alike; the chunks themselves don't
  // change.
  for (const place of output.offsets.values()) place.offset -= shift
  output.length -= shift
  // Prev links to the newest cross references of the source, where readers find the objects that
  // this revision doesn't repeat.
  const entries: Record<string, PdfValue> = { Prev: structure.start, ID: newId(file, output, now) }
  for (const key of trailerKeys) entries[key] = file.trailer.raw(key)
  crossReferences(file, output, { trailer: PdfDict.of(notNull(entries)), isStream: structure.isStream, removed })
  return joinChunks(output.chunks)
}

const notNull = (entries: Record<string, PdfValue>) =>
  Object.fromEntries(Object.entries(entries).filter(([, value]) => value !== null))

/** Every object that can be reached from the trailer, by number. */
export function reachableObjects(file: PdfFile, roots: readonly PdfValue[]): Map<number, PdfRef> {
  const found = new Map<number, PdfRef>()
  const queue: PdfValue[] = [...roots]
  // An explicit queue instead of recursion, so long chains of objects can't exhaust the stack.
  while (queue.length) {
    const value = queue.pop()!
    if (value instanceof PdfRef) {
      // Objects already found are skipped, which ends cycles such as a page and its parent.
      // References to numbers that the file lacks are left out.
      if (found.has(value.number) || !file.has(value.number)) continue
      found.set(value.number, new PdfRef(value.number, file.generation(value.number)))
      queue.push(file.fetch(value.number))
    } else if (isList(value)) queue.push(...value)
    else if (value instanceof PdfStream) queue.push(...value.dict.entries.values())
    else if (isDict(value)) queue.push(...value.entries.values())
  }
  return found
}

const packSize = 100

/**
 * A new file with only what can still be reached; nothing of earlier revisions remains. Numbers stay. An unlocked one opens
 * without the password.
 */
export function writeWhole(file: PdfFile, now: number, isUnlocked = false): Uint8Array<ArrayBuffer> {
  const output = new Output(isUnlocked)
  // Without Encrypt among the roots, the encryption dictionary isn't reached and doesn't get into
  // an unlocked file, unless something else refers to it.
  const keys = isUnlocked ? trailerKeys.filter((key) => key !== 'Encrypt') : trailerKeys
  const roots = keys.map((key) => file.trailer.raw(key))
  const objects = [...reachableObjects(file, roots).values()].toSorted((a, b) => a.number - b.number)
  const stated = file.name(file.catalog.raw('Version'))
  const header = /%PDF-(\d\.\d)/.exec(String.fromCharCode(...file.bytes.subarray(0, 1024)))?.[1]
  // Packed objects and cross reference streams need at least 1.5. The versions compare as text: of
  // 1.4, 1.7 and 1.5 the last is 1.7.
  const version = [stated ?? '1.5', header ?? '1.5', '1.5'].toSorted().at(-1)!
  // The four high bytes in a comment tell other programs that the file is binary.
  output.add(latin1Bytes(`%PDF-${version}\n%\xe2\xe3\xcf\xd3\n`))
  const encryption = file.trailer.raw('Encrypt')
  let packing: { ref: PdfRef; value: PdfValue }[] = []
  // Packs are numbered from above the file's numbers, so they never take one that is in use.
  let next = file.size
  // Writes the waiting objects as one stream: first pairs of number and offset, then the bodies.
  // Offsets count from the first body, which is where First points. Does nothing when none wait,
  // so the last call needs no check.
  const flush = () => {
    if (!packing.length) return
    const pack = new PdfRef(next++)
    let head = ''
    let body = ''
    for (const [index, { ref, value }] of packing.entries()) {
      output.packed.set(ref.number, { pack: pack.number, index })
      head += `${ref.number} ${body.length} `
      // Strings stay unprotected within a pack, since the pack's stream is protected as a whole.
      body += `${writeValue(value)}\n`
    }
    const dict = PdfDict.of({
      Type: PdfName.of('ObjStm'),
      N: packing.length,
      First: head.length,
      Filter: PdfName.of('FlateDecode'),
    })
    output.object(file, pack, new PdfStream(dict, deflate(latin1Bytes(head + body))))
    packing = []
  }
  for (const ref of objects) {
    const value = file.fetch(ref.number)
    // PDF doesn't allow streams, or objects of a generation above 0, inside a pack.
    const isPlain = value instanceof PdfStream || ref.generation > 0
    const isEncryption = encryption instanceof PdfRef && encryption.number === ref.number
    if (isPlain || isEncryption) output.object(file, ref, value)
    else if (packing.push({ ref, value }) >= packSize) flush()
  }
  // The last pack is rarely full, and must be out before the identifier and the cross references
  // are made.
  flush()
  const entries: Record<string, PdfValue> = { ID: newId(file, output, now) }
  for (const key of keys) entries[key] = file.trailer.raw(key)
  crossReferences(file, output, { trailer: PdfDict.of(notNull(entries)), isStream: true, removed: [0] })
  return joinChunks(output.chunks)
}
