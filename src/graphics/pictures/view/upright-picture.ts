import { keepPhotoNotes, photoTurn } from '../photo-notes'
import { isHeic, pictureTypeOf } from '../type'
import { pictureBitmap } from './picture-bitmap'

/** The head of a file, in which cameras note how they were held. */
const HEAD = 1 << 18

/** Gives a form that browsers show. */
type PictureDecoder = (picture: Blob) => Promise<Blob>
const decoders: { heic?: PictureDecoder; tiff?: PictureDecoder } = {}

/**
 * What can read pictures that browsers don't show: without it HEIC photos are refused, and TIFF files stay as they are.
 * Gives a function that takes it back.
 */
export function lendPictureDecoder(kind: keyof typeof decoders, decoder: PictureDecoder): () => void {
  const before = decoders[kind]
  decoders[kind] = decoder
  return () => void (decoders[kind] = before)
}

/**
 * A photo as documents hold it: with its pixels turned as browsers show it, since office applications take them as they
 * are, and as JPEG or PNG where it is of a kind that browsers don't show. Others stay as they are. Fails with the code
 * "damagedPicture" for files that are no pictures: documents would hold a frame that nothing can show.
 */
export async function uprightPicture(picture: Blob): Promise<Blob> {
  const head = new Uint8Array(await picture.slice(0, HEAD).arrayBuffer())
  if (isHeic(head)) {
    if (!decoders.heic) throw Object.assign(new Error('HEIC photos can’t be read here.'), { code: 'heic' })
    const decoded = await decoders.heic(picture)
    return decoded.type === photoFile.type || (await isCutOut(decoded)) ? decoded : drawnPhoto(decoded)
  }
  const type = pictureTypeOf(head)
  if (type === 'image/tiff') return decoders.tiff?.(picture) ?? picture
  // Outside of a page nothing can be drawn.
  if (typeof OffscreenCanvas === 'undefined') return picture
  const isShown = type ? loads(picture, type) : isDrawing(picture, head) || canBeShown(picture, head)
  if (!(await isShown)) throw Object.assign(new Error('The picture is damaged.'), { code: 'damagedPicture' })
  if (type === 'image/webp') {
    const canvas = await turnedWebp(picture, head)
    return canvas ? canvas.convertToBlob(mayShineThrough(head) ? {} : photoFile) : picture
  }
  if (type === 'image/png') {
    // Its notes may stand behind the pixels.
    const canvas = await turnedByNotes(new Uint8Array(await picture.arrayBuffer()), type)
    return canvas ? canvas.convertToBlob() : picture
  }
  return type === 'image/jpeg' && photoTurn(head).turn > 1 ? drawnPhoto(picture) : picture
}

const PHOTO = /^image\/(?:png|jpeg|gif|webp|bmp)$/

/** Of kinds that are not told by their first bytes. What doesn't say that it is a picture has to look like one. */
const isDrawing = ({ type }: Blob, head: Uint8Array) =>
  type.startsWith('image/') ? !PHOTO.test(type) : /<svg[\s>]/.test(new TextDecoder().decode(head))

/** Whether a browser shows a photo, as far as its beginning tells: the pixels aren't read for that. */
function loads(picture: Blob, type: string): Promise<boolean> {
  const address = URL.createObjectURL(picture.type === type ? picture : new Blob([picture], { type }))
  return new Promise<boolean>((resolve) => {
    const image = new Image()
    image.onload = () => resolve(image.naturalWidth > 0)
    image.onerror = () => resolve(false)
    image.src = address
  }).finally(() => URL.revokeObjectURL(address))
}

/** Of a file whose first bytes are of another kind than it says. */
async function canBeShown(picture: Blob, head: Uint8Array): Promise<boolean> {
  const { detectMetafileFormat } = await import('@/graphics/metafile')
  if (detectMetafileFormat(head)) return true
  return pictureBitmap(picture).then(
    (image) => (image.close(), true),
    () => false,
  )
}

/**
 * A photo as a page can show it, without any loss. Browsers turn JPEG files by themselves, but show WebP files as they
 * lie. Others stay as they are.
 */
export async function shownUpright(picture: Blob): Promise<Blob> {
  const canvas = await turnedWebp(picture, new Uint8Array(await picture.slice(0, 32).arrayBuffer()))
  return canvas ? keepPhotoNotes(picture, await canvas.convertToBlob({ type: 'image/webp', quality: 1 })) : picture
}

/** A bit in the head of a WebP file that has more in it than one picture. */
const isMarked = (head: Uint8Array, bit: number) =>
  String.fromCharCode(...head.subarray(8, 16)) === 'WEBPVP8X' && (head[20]! & bit) > 0
const mayShineThrough = (head: Uint8Array) => isMarked(head, 0x10)

/** What each turn does to the corners of a picture with a width and height of 1: x and y by x, by y, and moved. */
const turns: Readonly<Record<number, readonly [number, number, number, number, number, number]>> = {
  2: [-1, 0, 0, 1, 1, 0],
  3: [-1, 0, 0, -1, 1, 1],
  4: [1, 0, 0, -1, 0, 1],
  5: [0, 1, 1, 0, 0, 0],
  6: [0, 1, -1, 0, 1, 0],
  7: [0, -1, -1, 0, 1, 1],
  8: [0, -1, 1, 0, 0, 1],
}

/** Nothing for files that are upright, move, or are of another kind. */
async function turnedWebp(picture: Blob, head: Uint8Array): Promise<OffscreenCanvas | undefined> {
  if (!isMarked(head, 0x08) || isMarked(head, 0x02)) return undefined
  return turnedByNotes(new Uint8Array(await picture.arrayBuffer()), 'image/webp')
}

/** Nothing for an upright picture. Writes into the file. */
async function turnedByNotes(file: Uint8Array<ArrayBuffer>, type: string): Promise<OffscreenCanvas | undefined> {
  const { turn, value } = photoTurn(file)
  const matrix = turns[turn]
  if (!matrix) return undefined
  // A browser that knows about turns must not turn it, too.
  value!.fill(0)
  const image = await pictureBitmap(new Blob([file], { type }))
  const [width, height] = turn > 4 ? [image.height, image.width] : [image.width, image.height]
  const canvas = new OffscreenCanvas(width, height)
  const context = canvas.getContext('2d')!
  const [a, b, c, d, x, y] = matrix
  context.setTransform(a, b, c, d, x * width, y * height)
  context.drawImage(image, 0, 0)
  image.close()
  return canvas
}

const photoFile = { type: 'image/jpeg', quality: 0.94 }

/** Whether a picture lets show through what it lies on, which JPEG files can't. */
async function isCutOut(picture: Blob): Promise<boolean> {
  const image = await pictureBitmap(picture)
  // A small copy tells it as well.
  const context = new OffscreenCanvas(64, 64).getContext('2d')!
  context.drawImage(image, 0, 0, 64, 64)
  image.close()
  return context.getImageData(0, 0, 64, 64).data.some((value, at) => at % 4 === 3 && value < 250)
}

async function drawnPhoto(picture: Blob): Promise<Blob> {
  const image = await pictureBitmap(picture)
  const canvas = new OffscreenCanvas(image.width, image.height)
  const context = canvas.getContext('2d', { alpha: false })!
  context.fillStyle = 'white'
  context.fillRect(0, 0, image.width, image.height)
  context.drawImage(image, 0, 0)
  image.close()
  return canvas.convertToBlob(photoFile)
}
