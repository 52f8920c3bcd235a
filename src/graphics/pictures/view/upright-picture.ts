import { isHeic } from '../type'

/** The head of a file, in which cameras note how they were held. */
const HEAD = 1 << 18
const ORIENTATION = 0x0112

/** How a photo has to be turned or mirrored to be upright, by the numbers of its format; 1 when it is. */
export function photoOrientation(head: Uint8Array): number {
  const view = new DataView(head.buffer, head.byteOffset, head.byteLength)
  let at = 2
  while (at + 4 <= head.length && head[at] === 0xff && head[at + 1] !== 0xda) {
    const end = at + 2 + view.getUint16(at + 2)
    const isExif = head[at + 1] === 0xe1 && String.fromCharCode(...head.subarray(at + 4, at + 8)) === 'Exif'
    if (isExif && end <= head.length)
      return orientationIn(new DataView(view.buffer, view.byteOffset + at + 10, end - at - 10))
    at = end
  }
  return 1
}

function orientationIn(notes: DataView): number {
  if (notes.byteLength < 10) return 1
  const isLittle = notes.getUint16(0) === 0x4949
  const list = notes.getUint32(4, isLittle)
  if (list + 2 > notes.byteLength) return 1
  const count = notes.getUint16(list, isLittle)
  for (let entry = list + 2; entry < list + 2 + 12 * count && entry + 10 <= notes.byteLength; entry += 12) {
    if (notes.getUint16(entry, isLittle) === ORIENTATION) return notes.getUint16(entry + 8, isLittle)
  }
  return 1
}

type PhotoDecoder = (photo: Blob) => Promise<Blob>
let decodeHeic: PhotoDecoder | undefined

/** What can read HEIC photos: without it they are refused. Gives a function that takes it back. */
export function lendPhotoDecoder(decoder: PhotoDecoder): () => void {
  const before = decodeHeic
  decodeHeic = decoder
  return () => void (decodeHeic = before)
}

/**
 * A photo as documents hold it: with its pixels turned as browsers show it, since office applications take them as they
 * are, and as JPEG where it is of a kind that only phones know. Others stay as they are.
 */
export async function uprightPicture(picture: Blob): Promise<Blob> {
  const head = new Uint8Array(await picture.slice(0, HEAD).arrayBuffer())
  if (isHeic(head)) {
    if (!decodeHeic) throw Object.assign(new Error('HEIC photos can’t be read here.'), { code: 'heic' })
    return drawnPhoto(await decodeHeic(picture))
  }
  if (head[0] !== 0xff || head[1] !== 0xd8) return picture
  const orientation = photoOrientation(head)
  // Outside of a page nothing can be drawn.
  if (orientation < 2 || orientation > 8 || typeof OffscreenCanvas === 'undefined') return picture
  return drawnPhoto(picture)
}

async function drawnPhoto(picture: Blob): Promise<Blob> {
  const image = await createImageBitmap(picture, { imageOrientation: 'from-image' })
  const canvas = new OffscreenCanvas(image.width, image.height)
  const context = canvas.getContext('2d', { alpha: false })!
  context.fillStyle = 'white'
  context.fillRect(0, 0, image.width, image.height)
  context.drawImage(image, 0, 0)
  image.close()
  return canvas.convertToBlob({ type: 'image/jpeg', quality: 0.94 })
}
