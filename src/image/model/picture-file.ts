import { detectMetafileFormat, parseMetafile, type MetafileDocument } from '@/graphics/metafile'
import { photoTurn, pictureTypeOf } from '@/graphics/pictures'
import { crc32 } from '@/ooxml'
import { ImageError } from './error'
import { imageStateHasEdits, type ImageEditState, type ImageOutputFormat, type ImageSize } from './state'

export type EditableImageType = 'image/png' | 'image/jpeg' | 'image/webp' | 'image/emf' | 'image/wmf'

const textAt = (bytes: Uint8Array, offset: number, length: number): string =>
  String.fromCharCode(...bytes.subarray(offset, offset + length))

/** The kind of a picture by its first bytes; nothing for one that can't be edited as it is. */
export function sniffEditableImageType(bytes: Uint8Array): EditableImageType | undefined {
  const type = pictureTypeOf(bytes)
  if (type === 'image/png' || type === 'image/jpeg' || type === 'image/webp') return type
  const metafile = detectMetafileFormat(bytes)
  return metafile ? `image/${metafile}` : undefined
}

export const isVectorImageType = (type: string): boolean => type === 'image/emf' || type === 'image/wmf'

const typesByExtension: Readonly<Record<string, string>> = {
  png: 'image/png',
  jpg: 'image/jpeg',
  jpeg: 'image/jpeg',
  jfif: 'image/jpeg',
  webp: 'image/webp',
  emf: 'image/emf',
  wmf: 'image/wmf',
  gif: 'image/gif',
  bmp: 'image/bmp',
  dib: 'image/bmp',
  svg: 'image/svg+xml',
  tif: 'image/tiff',
  tiff: 'image/tiff',
  heic: 'image/heic',
  heif: 'image/heif',
  hif: 'image/heif',
}

/** The text after a name's last dot, in lower case. */
export const fileExtension = (fileName: string): string =>
  /\.([^./\\]*)$/.exec(fileName.trim())?.[1]!.toLowerCase() ?? ''

/** The kind that a type and a name tell of; nothing when they tell of no picture. */
export function detectImageMimeType(mimeType: string, fileName: string): string | undefined {
  const type = mimeType.split(';', 1)[0]!.trim().toLowerCase()
  if (type === 'image/jpg') return 'image/jpeg'
  if (type.startsWith('image/')) return type
  return typesByExtension[fileExtension(fileName)]
}

const endings: Readonly<Record<string, string>> = {
  'image/jpeg': 'jpg',
  'image/webp': 'webp',
  'application/pdf': 'pdf',
}

/**
 * A name with the ending of what the file holds now. One that fits already stays: a saved photo gets no twin. But a copy
 * is made for others, of which many don't take JPEG files with the ending that some browsers give them.
 */
export function exportedName(fileName: string, type: string, isCopy = false): string {
  const name = fileName.trim()
  const base = name.replace(/\.[^./\\]*$/, '').trim()
  const fits = detectImageMimeType('', name) === type && !(isCopy && fileExtension(name) === 'jfif')
  return base && fits ? name : `${base || 'Image'}.${endings[type] ?? 'png'}`
}

/** The format in which a picture is written: the one that was chosen, else its own, else PNG. */
export function resolveImageOutputFormat(
  { format }: { readonly format: 'original' | ImageOutputFormat },
  fileName: string,
  mimeType: string,
): ImageOutputFormat {
  if (format !== 'original') return format
  const type = detectImageMimeType(mimeType, fileName)
  return type === 'image/jpeg' ? 'jpeg' : type === 'image/webp' ? 'webp' : 'png'
}

/** Pictures that move as browsers show them, but of which only the first can be edited. */
export async function isAnimation(file: Blob): Promise<boolean> {
  const head = new Uint8Array(await file.slice(0, 1 << 18).arrayBuffer())
  if (textAt(head, 8, 8) === 'WEBPVP8X') return (head[20]! & 2) > 0
  if (pictureTypeOf(head) === 'image/gif') return hasGifFrames(new Uint8Array(await file.arrayBuffer()))
  return pictureTypeOf(head) === 'image/png' && hasChunk(head, 'acTL')
}

/** Whether a PNG file has such a chunk before its pixels. */
function hasChunk(head: Uint8Array, name: string): boolean {
  for (let at = 8; at + 8 <= head.length; at += 12 + viewOf(head).getUint32(at)) {
    const chunk = textAt(head, at + 4, 4)
    if (chunk === name || chunk === 'IDAT') return chunk === name
  }
  return false
}

/** The format of a PNG or WebP file that may have transparent parts, whatever its name says. */
async function seeThroughFormat(file: Blob): Promise<ImageOutputFormat | undefined> {
  const head = new Uint8Array(await file.slice(0, 1 << 18).arrayBuffer())
  const type = pictureTypeOf(head)
  if (type === 'image/png') return (head[25]! & 4) > 0 || hasChunk(head, 'tRNS') ? 'png' : undefined
  if (type !== 'image/webp') return undefined
  // Plain photos have no such mark.
  const mark = { VP8X: head[20], VP8L: head[24] }[textAt(head, 12, 4)] ?? 0
  return (mark & 0x10) > 0 ? 'webp' : undefined
}

function hasGifFrames(bytes: Uint8Array): boolean {
  const afterColours = (at: number, flags: number) => at + (flags & 0x80 ? 3 << ((flags & 7) + 1) : 0)
  for (let at = afterColours(13, bytes[10]!), frames = 0; at < bytes.length; at++) {
    if (bytes[at] === 0x2c && ++frames > 1) return true
    if (bytes[at] === 0x2c) at = afterColours(at + 10, bytes[at + 9]!) + 1
    else if (bytes[at] === 0x21) at += 2
    else return false
    // Blocks with their lengths before them, until an empty one.
    while (bytes[at]) at += bytes[at]! + 1
  }
  return false
}

/** Whether the end of a picture is missing or unreadable: browsers show the part before it, and say nothing. */
export async function isCutOff(file: Blob): Promise<boolean> {
  const read = async (start: number, end?: number) => new Uint8Array(await file.slice(start, end).arrayBuffer())
  const head = await read(0, 12)
  const type = pictureTypeOf(head)
  if (type === 'image/webp') return viewOf(head).getUint32(4, true) + 8 > file.size
  if (type === 'image/bmp') return viewOf(head).getUint32(2, true) > file.size
  const end = await read(Math.max(0, file.size - 12))
  // Zeros may fill up the last block.
  if (type === 'image/gif') return end.findLast((byte) => byte > 0) !== 0x3b
  if (type === 'image/png') return !isWholePng(await read(0))
  if (type !== 'image/jpeg') return false
  const isWhole = end.at(-2) === 0xff && end.at(-1) === 0xd9
  // Some cameras write more behind the picture.
  return !isWhole && !hasJpegEnd(await read(0))
}

/** Each piece of pixels has a checksum. */
function isWholePng(bytes: Uint8Array): boolean {
  const view = viewOf(bytes)
  for (let at = 8, next = 0; at + 12 <= bytes.length; at = next) {
    next = at + 12 + view.getUint32(at)
    const chunk = textAt(bytes, at + 4, 4)
    if (chunk === 'IEND') return true
    if (chunk !== 'IDAT' || next > bytes.length) continue
    if (crc32(bytes.subarray(at + 4, next - 4)) !== view.getUint32(next - 4)) return false
  }
  return false
}

function hasJpegEnd(bytes: Uint8Array): boolean {
  for (let at = 2; at + 1 < bytes.length;) {
    const marker = bytes[at + 1]!
    if (bytes[at] === 0xff && marker === 0xd9) return true
    // Pixels, and marks that stand alone among them.
    const isSegment = bytes[at] === 0xff && marker > 0x01 && marker < 0xff && (marker < 0xd0 || marker > 0xd8)
    at += isSegment && at + 4 <= bytes.length ? 2 + viewOf(bytes).getUint16(at + 2) : 1
  }
  return false
}

/**
 * The format in which a picture with its edits is written where nobody asks for another one. Edits are made of the first
 * picture of an animation, which must not go over the others: that of a PNG file becomes WebP, others PNG. What the web
 * calls a JPEG file may be a PNG or WebP file, whose transparent parts would become white.
 */
export async function ownOutputFormat(
  state: ImageEditState,
  fileName: string,
  picture: Blob,
): Promise<ImageOutputFormat> {
  const format = resolveImageOutputFormat(state, fileName, picture.type)
  const isEdited = state.format === 'original' && imageStateHasEdits(state)
  if (!isEdited) return format
  if (await isAnimation(picture)) return format === 'png' ? 'webp' : 'png'
  return (format === 'jpeg' && (await seeThroughFormat(picture))) || format
}

/** Reads on after faults, so that a damaged end doesn't keep a readable picture from opening. */
export function parseImageMetafile(bytes: Uint8Array): MetafileDocument {
  try {
    return parseMetafile(bytes)
  } catch {
    return parseMetafile(bytes, { errorMode: 'warn' })
  }
}

/** A picture's size as it is shown, from its header alone. */
export function readImageSize(bytes: Uint8Array): ImageSize {
  const type = sniffEditableImageType(bytes)
  const size = type && sizeReaders[type](bytes)
  if (!size || !(size.width > 0 && size.height > 0)) {
    throw new ImageError('UnsupportedFormat', 'The size of this picture could not be read: the file is damaged.')
  }
  const canLie = type === 'image/jpeg' || type === 'image/webp'
  return canLie && photoTurn(bytes).turn > 4 ? { width: size.height, height: size.width } : size
}

const metafileSize = (bytes: Uint8Array): ImageSize => {
  const { width, height } = parseImageMetafile(bytes).size
  return { width: Math.max(1, Math.round(width)), height: Math.max(1, Math.round(height)) }
}

const sizeReaders: Readonly<Record<EditableImageType, (bytes: Uint8Array) => ImageSize | undefined>> = {
  'image/png': pngSize,
  'image/jpeg': jpegSize,
  'image/webp': webpSize,
  'image/emf': metafileSize,
  'image/wmf': metafileSize,
}

const viewOf = ({ buffer, byteOffset, byteLength }: Uint8Array) => new DataView(buffer, byteOffset, byteLength)

function pngSize(bytes: Uint8Array): ImageSize | undefined {
  if (bytes.length < 24 || textAt(bytes, 12, 4) !== 'IHDR') return undefined
  const view = viewOf(bytes)
  return { width: view.getUint32(16), height: view.getUint32(20) }
}

/** Segments with a size: all start-of-frame marks, which leaves out the tables between them. */
const isStartOfFrame = (marker: number): boolean =>
  marker >= 0xc0 && marker <= 0xcf && marker !== 0xc4 && marker !== 0xc8 && marker !== 0xcc

function jpegSize(bytes: Uint8Array): ImageSize | undefined {
  const view = viewOf(bytes)
  for (let offset = 2; offset + 4 <= bytes.length;) {
    if (bytes[offset] !== 0xff) return undefined
    const marker = bytes[offset + 1]!
    // Filling before a mark, and marks that stand alone.
    if (marker === 0xff || marker === 0x01 || (marker >= 0xd0 && marker <= 0xd8)) {
      offset += marker === 0xff ? 1 : 2
      continue
    }
    if (marker === 0xd9 || marker === 0xda) return undefined
    const length = view.getUint16(offset + 2)
    if (length < 2 || offset + 2 + length > bytes.length) return undefined
    const segment = bytes.subarray(offset + 4, offset + 2 + length)
    if (isStartOfFrame(marker)) {
      if (segment.length < 5) return undefined
      return { width: view.getUint16(offset + 7), height: view.getUint16(offset + 5) }
    }
    offset += 2 + length
  }
  return undefined
}

function webpSize(bytes: Uint8Array): ImageSize | undefined {
  if (bytes.length < 30) return undefined
  const view = viewOf(bytes)
  const uint24 = (offset: number) => view.getUint16(offset, true) + (view.getUint8(offset + 2) << 16)
  switch (textAt(bytes, 12, 4)) {
    case 'VP8X':
      return { width: uint24(24) + 1, height: uint24(27) + 1 }
    case 'VP8L': {
      const bits = view.getUint32(21, true)
      return { width: (bits & 0x3fff) + 1, height: ((bits >>> 14) & 0x3fff) + 1 }
    }
    case 'VP8 ':
      return { width: view.getUint16(26, true) & 0x3fff, height: view.getUint16(28, true) & 0x3fff }
    default:
      return undefined
  }
}
