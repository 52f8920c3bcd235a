import { captionBlock, captionList, captionsFor, captionsOfList } from './photo-captions'
import { pngChunk } from './png'
import { pictureTypeOf } from './type'

/*
 * Cameras write notes into their photos: when and where they were taken, with which lens and exposure. In all kinds of
 * files these are the lists of a TIFF file: a main one, and those that it points to. Captions stand beside them.
 */

/** Bytes of a value, by the number of its type. */
const typeSizes = [0, 1, 1, 2, 4, 8, 1, 1, 2, 4, 8, 4, 8]
const pointers = { exposure: 0x8769, place: 0x8825 } as const
/** What isn't true of a picture made from the photo, or points to places in the old file. */
const outdated: ReadonlySet<number> = new Set([
  // Width, height, where the pixels are, how the camera was held.
  0x0100, 0x0101, 0x0111, 0x0112, 0x0117, 0xa002, 0xa003,
  // Other lists, and small pictures of what may have been cut away since: also in what each maker keeps for itself.
  0x014a, 0x0201, 0x0202, 0x501b, 0x8769, 0x8825, 0xa005, 0x927c, 0xc634,
  // Colours.
  0x8773, 0xa001,
])
const longestValue = 1 << 14
/** What fits into a part of a JPEG file. */
const longestNotes = 65_000

interface Note {
  readonly tag: number
  readonly type: number
  readonly count: number
  readonly value: Uint8Array
}

const ascii = (bytes: Uint8Array, at: number, length: number) => String.fromCharCode(...bytes.subarray(at, at + length))
const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength)
const mark = 'Exif\0\0'
const captionMark = 'http://ns.adobe.com/xap/1.0/\0'
const listMark = 'Photoshop 3.0\0'
/** The name of a text in PNG files, and that it is neither packed nor translated. */
const pngCaptionMark = 'XML:com.adobe.xmp\0\0\0\0\0'

type NoteKind = 'camera' | 'captions' | 'captionList'
type FoundNotes = { [Kind in NoteKind]?: Uint8Array } & { density?: number | undefined }

const jfifMark = 'JFIF\0'
const INCH = 0.0254

/** Pixels an inch; nothing for files that tell only their pixels' proportions. */
const densityOf = (across: number, down: number, unit: number): number | undefined =>
  across === down && across > 0 && unit > 0 ? Math.round(across * unit) : undefined

/** Of the first page of a TIFF file. */
function scanDensity(file: Uint8Array): number | undefined {
  const view = viewOf(file)
  const isLittle = file[0] === 0x49
  const list = file.length < 8 ? [] : readList(file, view.getUint32(4, isLittle), isLittle)
  const valueOf = (tag: number) => {
    const note = list.find((one) => one.tag === tag)
    const value = note && viewOf(note.value)
    if (note?.type === 3) return value!.getUint16(0, isLittle)
    return note?.type === 5 ? value!.getUint32(0, isLittle) / value!.getUint32(4, isLittle) : undefined
  }
  const unit = [0, 0, 1, 2.54][valueOf(0x0128) ?? 2] ?? 0
  const [across, down] = [valueOf(0x011a) ?? 0, valueOf(0x011b) ?? 0]
  return Number.isFinite(across) ? densityOf(across, down, unit) : undefined
}

/** The notes as they stand in a file. */
function foundNotes(file: Uint8Array): FoundNotes {
  const view = viewOf(file)
  const type = pictureTypeOf(file)
  const found: FoundNotes = {}
  const take = (kind: NoteKind, start: number, end: number) => void (found[kind] ??= file.subarray(start, end))
  if (type === 'image/jpeg') {
    for (let at = 2; at + 4 <= file.length && file[at] === 0xff && file[at + 1] !== 0xda;) {
      const [marker, start, end] = [file[at + 1], at + 4, at + 2 + view.getUint16(at + 2)]
      const startsWith = (text: string) => ascii(file, start, text.length) === text
      if (marker === 0xe0 && startsWith(jfifMark) && start + 12 <= file.length) {
        const unit = [0, 1, 2.54][file[start + 7]!] ?? 0
        found.density = densityOf(view.getUint16(start + 8), view.getUint16(start + 10), unit)
      }
      if (marker === 0xe1 && startsWith(mark)) take('camera', start + mark.length, end)
      if (marker === 0xe1 && startsWith(captionMark)) take('captions', start + captionMark.length, end)
      if (marker === 0xed && startsWith(listMark)) take('captionList', start + listMark.length, end)
      at = end
    }
  } else if (type === 'image/png') {
    for (let at = 8; at + 12 <= file.length;) {
      const [name, start, end] = [ascii(file, at + 4, 4), at + 8, at + 8 + view.getUint32(at)]
      if (name === 'eXIf') take('camera', start, end)
      if (name === 'pHYs' && start + 9 <= file.length) {
        found.density = densityOf(view.getUint32(start), view.getUint32(start + 4), file[start + 8] === 1 ? INCH : 0)
      }
      const isCaption = name === 'iTXt' && ascii(file, start, pngCaptionMark.length) === pngCaptionMark
      if (isCaption) take('captions', start + pngCaptionMark.length, end)
      at = end + 4
    }
  } else if (type === 'image/webp') {
    for (let at = 12; at + 8 <= file.length;) {
      const [name, start] = [ascii(file, at, 4), at + 8]
      const length = view.getUint32(at + 4, true)
      if (name === 'EXIF') take('camera', ascii(file, start, 6) === mark ? start + 6 : start, start + length)
      if (name === 'XMP ') take('captions', start, start + length)
      at = start + length + (length % 2)
    }
  } else if (type === 'image/tiff') {
    found.density = scanDensity(file)
  } else if (ascii(file, 4, 4) === 'ftyp') {
    // Photos of phones keep them somewhere between their pictures.
    for (let at = indexOfText(file, mark); at >= 0 && !found.camera; at = indexOfText(file, mark, at + 1)) {
      if (/^(II\*\0|MM\0\*)$/.test(ascii(file, at + 6, 4))) take('camera', at + 6, file.length)
    }
    const start = indexOfText(file, '<x:xmpmeta')
    const ending = '</x:xmpmeta>'
    const end = start < 0 ? start : indexOfText(file, ending, start)
    if (end > 0) take('captions', start, end + ending.length)
  }
  return found
}

function indexOfText(file: Uint8Array, text: string, from = 0): number {
  const [first, second] = [text.charCodeAt(0), text.charCodeAt(1)]
  let at = file.indexOf(first, from)
  while (at >= 0 && !(file[at + 1] === second && ascii(file, at, text.length) === text))
    at = file.indexOf(first, at + 1)
  return at
}

function readList(notes: Uint8Array, at: number, isLittle: boolean): readonly Note[] {
  const view = viewOf(notes)
  if (at < 8 || at + 2 > notes.length) return []
  const end = Math.min(notes.length, at + 2 + 12 * view.getUint16(at, isLittle))
  const list: Note[] = []
  for (let entry = at + 2; entry + 12 <= end; entry += 12) {
    const [tag, type] = [view.getUint16(entry, isLittle), view.getUint16(entry + 2, isLittle)]
    const count = view.getUint32(entry + 4, isLittle)
    const length = count * (typeSizes[type] ?? 0)
    const start = length > 4 ? view.getUint32(entry + 8, isLittle) : entry + 8
    const isWhole = length > 0 && length <= longestValue && start + length <= notes.length
    if (isWhole) list.push({ tag, type, count, value: notes.subarray(start, start + length) })
  }
  return list
}

const evenLength = ({ value }: Note) => (value.length > 4 ? value.length + (value.length % 2) : 0)
const listLength = (list: readonly Note[]) => list.reduce((sum, note) => sum + 12 + evenLength(note), 6)

function writeList(to: Uint8Array, at: number, list: readonly Note[], isLittle: boolean): void {
  const view = viewOf(to)
  view.setUint16(at, list.length, isLittle)
  let free = at + 6 + 12 * list.length
  for (const [index, note] of list.entries()) {
    const entry = at + 2 + 12 * index
    view.setUint16(entry, note.tag, isLittle)
    view.setUint16(entry + 2, note.type, isLittle)
    view.setUint32(entry + 4, note.count, isLittle)
    if (note.value.length > 4) view.setUint32(entry + 8, free, isLittle)
    to.set(note.value, note.value.length > 4 ? free : entry + 8)
    free += evenLength(note)
  }
}

/** What its camera and people noted about a photo, each in the form in which files hold it. */
export interface PhotoNotes {
  readonly camera?: Uint8Array
  readonly captions?: Uint8Array
  /** The same as captions in an older form, which only JPEG files have. */
  readonly captionList?: Uint8Array
  /** Pixels an inch, by which scans are as large as their paper. */
  readonly density?: number
}

/** A photo's notes for a picture that is made from it: upright, and without small pictures of what it was before. */
export function photoNotes(file: Uint8Array): PhotoNotes | undefined {
  const found = foundNotes(file)
  const camera = found.camera && cameraNotes(found.camera)
  const captions = found.captions && captionsFor(found.captions)
  const list = found.captionList && captionList(found.captionList)
  const { density } = found
  if (!camera && !captions && !list && !density) return undefined
  return {
    ...(camera && { camera }),
    ...(captions && { captions }),
    ...(list && { captionList: list }),
    ...(density && { density }),
  }
}

/** How a photo has to be turned or mirrored to be upright, by the numbers of its format, and where the file says so. */
export function photoTurn(file: Uint8Array): { readonly turn: number; readonly value?: Uint8Array } {
  const notes = pictureTypeOf(file) === 'image/tiff' ? file : foundNotes(file).camera
  if (!notes || notes.length < 14) return { turn: 1 }
  const isLittle = notes[0] === 0x49
  const list = readList(notes, viewOf(notes).getUint32(4, isLittle), isLittle)
  const value = list.find(({ tag, type }) => tag === 0x0112 && type === 3)?.value
  const turn = value ? viewOf(value).getUint16(0, isLittle) : 1
  return turn >= 1 && turn <= 8 ? { turn, value } : { turn: 1 }
}

function cameraNotes(notes: Uint8Array): Uint8Array | undefined {
  if (notes.length < 14) return undefined
  const isLittle = notes[0] === 0x49
  const main = readList(notes, viewOf(notes).getUint32(4, isLittle), isLittle)
  const kept = (list: readonly Note[]) => list.filter(({ tag }) => !outdated.has(tag))
  const parts = Object.values(pointers).flatMap((tag) => {
    const pointer = main.find((note) => note.tag === tag && note.value.length === 4)
    const list = pointer ? kept(readList(notes, viewOf(pointer.value).getUint32(0, isLittle), isLittle)) : []
    return list.length ? [{ tag, list, value: new Uint8Array(4) }] : []
  })
  const pointing = parts.map(({ tag, value }): Note => ({ tag, type: 4, count: 1, value }))
  const first = [...kept(main), ...pointing].toSorted((a, b) => a.tag - b.tag)
  if (first.length === 0) return undefined
  const length = parts.reduce((sum, { list }) => sum + listLength(list), 8 + listLength(first))
  if (length > longestNotes) return undefined
  const made = new Uint8Array(length)
  made.set(notes.subarray(0, 4))
  viewOf(made).setUint32(4, 8, isLittle)
  let at = 8 + listLength(first)
  for (const { list, value } of parts) {
    viewOf(value).setUint32(0, at, isLittle)
    writeList(made, at, list, isLittle)
    at += listLength(list)
  }
  writeList(made, 8, first, isLittle)
  return made
}

const encode = (text: string) => new TextEncoder().encode(text)

/** The pieces of a PNG, JPEG or WebP file without notes of its own, with these in it. Other files stay as they are. */
export function withPhotoNotes(file: Uint8Array, notes: PhotoNotes): readonly Uint8Array[] {
  const type = pictureTypeOf(file)
  const { camera, captionList: list, density } = notes
  if (type === 'image/jpeg') {
    const start = file[3] === 0xe0 ? 4 + viewOf(file).getUint16(4) : 2
    const parts = [
      ...jpegPart(0xe1, mark, camera),
      ...jpegPart(0xe1, captionMark, notes.captions),
      ...jpegPart(0xed, listMark, list && captionBlock(list)),
    ]
    const head = file.slice(0, start)
    if (density && ascii(head, 6, jfifMark.length) === jfifMark) {
      head[13] = 1
      viewOf(head).setUint16(14, density)
      viewOf(head).setUint16(16, density)
    }
    return [head, ...parts, file.subarray(start)]
  }
  const captions = notes.captions ?? (list && captionsOfList(list))
  if (type === 'image/png') {
    const chunks = [
      ...(density ? [densityChunk(density)] : []),
      ...(camera ? [pngChunk('eXIf', camera)] : []),
      ...(captions ? [pngChunk('iTXt', joined(encode(pngCaptionMark), captions))] : []),
    ]
    return [file.subarray(0, 33), ...chunks, file.subarray(33)]
  }
  return type === 'image/webp' && (camera || captions) ? webpWithNotes(file, camera, captions) : [file]
}

function joined(first: Uint8Array, second: Uint8Array): Uint8Array {
  const all = new Uint8Array(first.length + second.length)
  all.set(first)
  all.set(second, first.length)
  return all
}

function densityChunk(density: number): Uint8Array {
  const body = new Uint8Array(9)
  viewOf(body).setUint32(0, Math.round(density / INCH))
  viewOf(body).setUint32(4, Math.round(density / INCH))
  body[8] = 1
  return pngChunk('pHYs', body)
}

function jpegPart(marker: number, name: string, notes: Uint8Array | undefined): readonly Uint8Array[] {
  if (!notes || notes.length > longestNotes) return []
  const head = new Uint8Array(4 + name.length)
  head.set([0xff, marker])
  viewOf(head).setUint16(2, 2 + name.length + notes.length)
  head.set(encode(name), 4)
  return [head, notes]
}

const webpChunk = (name: string, body: Uint8Array): Uint8Array => {
  const chunk = new Uint8Array(8 + body.length + (body.length % 2))
  chunk.set(new TextEncoder().encode(name))
  viewOf(chunk).setUint32(4, body.length, true)
  chunk.set(body, 8)
  return chunk
}

function webpWithNotes(
  file: Uint8Array,
  camera: Uint8Array | undefined,
  captions: Uint8Array | undefined,
): readonly Uint8Array[] {
  const view = viewOf(file)
  const kind = ascii(file, 12, 4)
  const features = new Uint8Array(10)
  if (kind === 'VP8X') features.set(file.subarray(20, 30))
  else {
    // A simple file tells its size in its pixels, one with more in it tells it first.
    const bits = kind === 'VP8L' ? view.getUint32(21, true) : 0
    const width = kind === 'VP8L' ? bits & 0x3fff : (view.getUint16(26, true) & 0x3fff) - 1
    const height = kind === 'VP8L' ? (bits >>> 14) & 0x3fff : (view.getUint16(28, true) & 0x3fff) - 1
    features.set([(bits >>> 28) & 1 ? 0x10 : 0, 0, 0, 0, width & 255, width >> 8, 0, height & 255, height >> 8, 0])
  }
  features[0]! |= (camera ? 0x08 : 0) | (captions ? 0x04 : 0)
  const rest = file.subarray(kind === 'VP8X' ? 30 : 12)
  const chunks = [
    webpChunk('VP8X', features),
    rest,
    ...(camera ? [webpChunk('EXIF', camera)] : []),
    ...(captions ? [webpChunk('XMP ', captions)] : []),
  ]
  const head = file.slice(0, 12)
  viewOf(head).setUint32(
    4,
    chunks.reduce((sum, { length }) => sum + length, 4),
    true,
  )
  return [head, ...chunks]
}

/** A picture that was made from a photo, with the photo's notes. */
export async function keepPhotoNotes(photo: Blob, made: Blob): Promise<Blob> {
  const notes = photoNotes(new Uint8Array(await photo.arrayBuffer()))
  if (!notes) return made
  const pieces = withPhotoNotes(new Uint8Array(await made.arrayBuffer()), notes)
  return new Blob([...pieces] as BlobPart[], { type: made.type })
}
