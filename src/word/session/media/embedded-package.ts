/*
 * Tells what kind of file an embedded object is, by its name's ending or its program, and derives
 * MIME types and default names from one table. It also packs any file into an OLE compound file
 * and takes it out again. The writing and reading of the native stream mirror each other field by
 * field, so a change to the layout in one needs the same change in the other.
 */
import { CompoundFileReader, isCompoundFile, OFFICE_MACRO_ENABLED_MIME_TYPES, writeCompoundFile } from '@/ooxml'

/** The kinds of files that stand in documents as objects of other programs. */
export type EmbeddedPackageKind = 'xlsx' | 'vsdx' | 'docx' | 'pptx' | 'package'

const OPEN_XML = 'application/vnd.openxmlformats-officedocument'

interface KindFacts {
  readonly mimeType: string
  readonly extensions: readonly string[]
  readonly progId: string
  readonly fileName: string
}

/**
 * Macro-enabled files share the kind of their plain form; MACRO_TYPES tells their MIME types
 * apart.
 */
export const EMBEDDED_OBJECT_KINDS: Readonly<Record<EmbeddedPackageKind, KindFacts>> = {
  xlsx: {
    mimeType: `${OPEN_XML}.spreadsheetml.sheet`,
    extensions: ['xlsx', 'xlsm'],
    progId: 'Excel.Sheet.12',
    fileName: 'Workbook.xlsx',
  },
  vsdx: {
    mimeType: 'application/vnd.ms-visio.drawing',
    extensions: ['vsdx', 'vsdm'],
    progId: 'Visio.Drawing.15',
    fileName: 'Drawing.vsdx',
  },
  docx: {
    mimeType: `${OPEN_XML}.wordprocessingml.document`,
    extensions: ['docx', 'docm'],
    progId: 'Word.Document.12',
    fileName: 'Document.docx',
  },
  pptx: {
    mimeType: `${OPEN_XML}.presentationml.presentation`,
    extensions: ['pptx', 'pptm'],
    progId: 'PowerPoint.Show.12',
    fileName: 'Presentation.pptx',
  },
  package: { mimeType: `${OPEN_XML}.oleObject`, extensions: ['bin'], progId: 'Package', fileName: 'Object.bin' },
}

const MACRO_TYPES: Readonly<Record<string, string>> = {
  xlsm: OFFICE_MACRO_ENABLED_MIME_TYPES.xlsm,
  vsdm: 'application/vnd.ms-visio.drawing.macroEnabled.12',
  docm: OFFICE_MACRO_ENABLED_MIME_TYPES.docm,
  pptm: OFFICE_MACRO_ENABLED_MIME_TYPES.pptm,
}

/**
 * normalizeInsertedMedia accepts these types besides images.
 */
export const EMBEDDED_MIME_TYPES: ReadonlySet<string> = new Set([
  ...Object.values(EMBEDDED_OBJECT_KINDS).map((kind) => kind.mimeType),
  ...Object.values(MACRO_TYPES),
])

/**
 * Endings of letters only, in lower case: "Book.XLSX" gives "xlsx", while "a.mp3" and a missing
 * path give an empty string.
 */
const extensionOf = (path = '') => /\.([a-z]+)$/i.exec(path)?.[1]!.toLowerCase() ?? ''

/**
 * Compared with the progId in lower case, whatever version it ends in. The dot matters:
 * "WordPad.Document.1" doesn't begin with "word.".
 */
const PROGRAMS: readonly (readonly [string, EmbeddedPackageKind])[] = [
  ['excel.', 'xlsx'],
  ['visio.', 'vsdx'],
  ['word.', 'docx'],
  ['powerpoint.', 'pptx'],
]

/** What an object is, by its file's name, else by the program that made it. */
export function embeddedPackageKind(path?: string, progId?: string): EmbeddedPackageKind | undefined {
  const extension = extensionOf(path)
  for (const [kind, { extensions }] of Object.entries(EMBEDDED_OBJECT_KINDS)) {
    // The ending "bin" is passed over because it says nothing about the contents; the program
    // decides then. "oleObject1.bin" with "PowerPoint.Show.12" is pptx, and without a known
    // program the result is undefined.
    if (kind !== 'package' && extensions.includes(extension)) return kind as EmbeddedPackageKind
  }
  if (progId === 'Package') return 'package'
  return PROGRAMS.find(([prefix]) => progId?.toLowerCase().startsWith(prefix))?.[1]
}

/**
 * The ending goes before the kind: xlsx with "Book.xlsm" gives the macro-enabled type.
 */
export const embeddedObjectMimeType = (kind: EmbeddedPackageKind, path?: string) =>
  MACRO_TYPES[extensionOf(path)] ?? EMBEDDED_OBJECT_KINDS[kind].mimeType

export const embeddedObjectFileName = (kind: EmbeddedPackageKind | undefined) =>
  EMBEDDED_OBJECT_KINDS[kind ?? 'package'].fileName

/**
 * Looks only at the ZIP signature: "PK" and then 3 for a first entry, 5 for an empty archive or 7
 * for a split one. What the archive holds isn't examined.
 */
export const isOoxmlPackage = (bytes: Uint8Array) =>
  bytes.length >= 4 && bytes[0] === 0x50 && bytes[1] === 0x4b && [3, 5, 7].includes(bytes[2]!)

/** Whether this suite opens such an object for editing. */
export const isEditablePackageKind = (kind: EmbeddedPackageKind | undefined) => kind === 'xlsx' || kind === 'vsdx'

/** Builds little-endian records. */
class RecordWriter {
  private readonly values: number[] = []

  u16(value: number): this {
    return this.bytes([value & 255, (value >>> 8) & 255])
  }

  u32(value: number): this {
    // The low half goes first, so 0xfffe0001 is written as 01 00 fe ff.
    return this.u16(value & 0xffff).u16(value >>> 16)
  }

  bytes(values: Iterable<number>): this {
    for (const value of values) this.values.push(value)
    return this
  }

  /** 8-bit text with a zero at its end; what isn't ASCII becomes "_". */
  ansi(text: string): this {
    // Array.from goes by whole characters, so a surrogate pair becomes a single "_". "Größe"
    // becomes "Gr__e".
    const codes = Array.from(text, (character) => (character.charCodeAt(0) < 128 ? character.charCodeAt(0) : 95))
    return this.bytes([...codes, 0])
  }

  countedAnsi(text: string): this {
    // Counts characters as ansi() does, plus the closing zero: "Package" is announced as 8.
    return this.u32(Array.from(text).length + 1).ansi(text)
  }

  countedUtf16(text: string): this {
    // Counts UTF-16 units and adds no zero; a caller that needs one puts it into the text, as
    // objectStream does.
    this.u32(text.length)
    for (let index = 0; index < text.length; index++) this.u16(text.charCodeAt(index))
    return this
  }

  get length(): number {
    return this.values.length
  }

  finish(): Uint8Array {
    return Uint8Array.from(this.values)
  }
}

/**
 * Builds the size, a header with the name in 8-bit text, the length and bytes of the file, and
 * three UTF-16 copies of the name.
 */
function nativeStream(data: Uint8Array, name: string): Uint8Array {
  const head = new RecordWriter().u16(2).ansi(name).ansi(name).u16(0).u16(3).countedAnsi(name).u32(data.length).finish()
  const tail = new RecordWriter().countedUtf16(name).countedUtf16(name).countedUtf16(name).finish()
  const bytes = new Uint8Array(4 + head.length + data.length + tail.length)
  // The size at the front doesn't count its own four bytes.
  new DataView(bytes.buffer).setUint32(0, bytes.length - 4, true)
  bytes.set(head, 4)
  bytes.set(data, 4 + head.length)
  bytes.set(tail, 4 + head.length + data.length)
  return bytes
}

/** {0003000C-0000-0000-C000-000000000046}: a file of any kind. */
const PACKAGE_CLASS = Uint8Array.of(0x0c, 0, 3, 0, 0, 0, 0, 0, 0xc0, 0, 0, 0, 0, 0, 0, 0x46)

const objectStream = () =>
  new RecordWriter()
    .u32(0xfffe0001)
    .u32(0x00000a03)
    .u32(0xffffffff)
    .bytes(PACKAGE_CLASS)
    .countedAnsi('Package')
    .u32(0)
    .countedAnsi('Package')
    .u32(0x71b239f4)
    .countedUtf16('Package\0')
    .u32(0)
    .countedUtf16('Package\0')
    .finish()

/** A file of any kind as an object that other office programs take out again. */
export function wrapAsPackageObject(data: Uint8Array, fileName: string): Uint8Array<ArrayBuffer> {
  return writeCompoundFile({
    streams: [
      { name: '\u0001Ole10Native', bytes: nativeStream(data, fileName) },
      { name: '\u0001CompObj', bytes: objectStream() },
      { name: '\u0001Ole', bytes: new RecordWriter().u32(0x02000001).u32(0).u32(0).u32(0).u32(0).finish() },
    ],
    classId: PACKAGE_CLASS,
  })
}

/** A file that was taken out of the object that held it, with its name if that is known. */
export interface UnwrappedFile {
  readonly data: Uint8Array<ArrayBuffer>
  readonly fileName?: string
}

/** The file that an object of this or another program holds; nothing where only that program can read it. */
export function unwrapPackageObject(bytes: Uint8Array): UnwrappedFile | undefined {
  // Bytes that aren't a compound file give undefined instead of an error.
  if (!isCompoundFile(bytes)) return undefined
  const reader = CompoundFileReader.open(bytes)
  // Where this stream exists it alone decides: if it can't be read, the streams below aren't
  // tried. Those hold the file without a name.
  if (reader.exists('\u0001Ole10Native')) return readNativeStream(reader.readStream('\u0001Ole10Native'))
  const name = ['Package', 'CONTENTS'].find((one) => reader.exists(one))
  return name === undefined ? undefined : { data: new Uint8Array(reader.readStream(name)) }
}

function readNativeStream(bytes: Uint8Array): UnwrappedFile | undefined {
  // The bytes may be a window into a larger buffer, so its offset has to go along.
  const view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength)
  // A position past the end counts as 0, so a cut-off stream ends in the check below and not in a
  // RangeError.
  const count = (at: number) => (at + 4 <= bytes.length ? view.getUint32(at, true) : 0)
  const afterText = (at: number) => bytes.indexOf(0, at) + 1
  // Offset 6 lies behind the size and a 16-bit field. With the name "a.txt", named is 12, command
  // is 18 + 4 = 22, size is 22 + 4 + 6 = 32, and the file begins at 36.
  const named = afterText(6)
  const command = afterText(named) + 4
  const size = command + 4 + count(command)
  const end = size + 4 + count(size)
  if (named === 0 || count(size) === 0 || end > bytes.length) return undefined
  // Behind the file its path, its name and its own path stand again, with all letters.
  const wide = end + 4 + 2 * count(end)
  // The second wide text is the name. It is used only if it lies wholly within the stream;
  // otherwise the 8-bit text at offset 6 serves.
  const label =
    count(wide) > 0 && wide + 4 + 2 * count(wide) <= bytes.length
      ? new TextDecoder('utf-16le').decode(bytes.subarray(wide + 4, wide + 4 + 2 * count(wide)))
      : new TextDecoder('windows-1252').decode(bytes.subarray(6, named - 1))
  // Cuts at the first zero, then drops any folders. If nothing is left, the result has no
  // fileName.
  const fileName = label.replace(/\0.*$/s, '').replace(/^.*[/\\]/, '')
  return { data: new Uint8Array(bytes.subarray(size + 4, end)), ...(fileName && { fileName }) }
}
