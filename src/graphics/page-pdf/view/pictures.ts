import type { ImageItem } from '../plan'
import type { Redrawing } from '../write/pixels'
import { isPlainPicture } from './picture-file'

export type PictureData = Pick<ImageItem, 'bytes' | 'mimeType'>

/** Dots for a point on paper. More can't be seen, and makes files large and thin lines vanish. */
const FINEST = 300 / 72
/** Less isn't worth the loss. */
const WORTHWHILE = 1.5

interface Size {
  readonly width: number
  readonly height: number
}

async function drawn(
  source: HTMLImageElement | HTMLCanvasElement,
  type: PictureData['mimeType'] = 'image/png',
  share = 1,
): Promise<PictureData> {
  let canvas = source
  if (canvas instanceof HTMLImageElement) {
    const { naturalWidth, naturalHeight, width, height } = canvas
    const copy = document.createElement('canvas')
    copy.width = Math.max(1, Math.round(naturalWidth * share) || Math.ceil(width * 2))
    copy.height = Math.max(1, Math.round(naturalHeight * share) || Math.ceil(height * 2))
    const context = copy.getContext('2d')
    if (!context) throw new Error('Canvas image conversion is unavailable.')
    context.imageSmoothingQuality = 'high'
    context.drawImage(canvas, 0, 0, copy.width, copy.height)
    canvas = copy
  }
  const blob = await new Promise<Blob | null>((resolve) => (canvas as HTMLCanvasElement).toBlob(resolve, type, 0.93))
  if (!blob) throw new Error('Image conversion failed.')
  return { bytes: new Uint8Array(await blob.arrayBuffer()), mimeType: type }
}

export interface LoadedPicture {
  readonly data: PictureData
  readonly width: number
  readonly height: number
}

/** Draws a picture anew elsewhere than in the page's own thread. */
export type RedrawPicture = (picture: Blob, redrawing: Redrawing) => Promise<Blob>

export interface PictureReader {
  /** Nothing for a place without a picture. `place`: how large it is on paper, in points. */
  read(element: HTMLImageElement | HTMLCanvasElement, place?: Size): Promise<PictureData> | undefined
  /** A picture that drawings name by its address. */
  load(source: string, place?: Size): Promise<LoadedPicture>
}

/** The data of pictures, each read once for all pages. PNG and JPEG stay as they are, unless they are far too fine. */
export function createPictureReader(signal?: AbortSignal, redraw?: RedrawPicture): PictureReader {
  const known = new Map<string, Promise<PictureData>>()
  const loaded = new Map<string, Promise<LoadedPicture>>()
  async function fetchData(image: HTMLImageElement, source: string, share: number): Promise<PictureData> {
    const response = await fetch(source, signal ? { signal } : undefined)
    if (!response.ok) throw new Error(`Unable to load image: HTTP ${response.status}.`)
    const blob = await response.blob()
    const { type } = blob
    if (type !== 'image/png' && type !== 'image/jpeg') return drawn(image, 'image/png', share)
    const bytes = new Uint8Array(await blob.arrayBuffer())
    if (share === 1 && isPlainPicture(bytes, type)) return { bytes, mimeType: type }
    if (!redraw) return drawn(image, type, share)
    return { bytes: new Uint8Array(await (await redraw(blob, { type, share })).arrayBuffer()), mimeType: type }
  }
  /** How much smaller the picture can be without anybody noticing, in steps that its places share. */
  function shareOf({ naturalWidth, naturalHeight }: HTMLImageElement, place: Size | undefined): number {
    if (!place) return 1
    const finer = Math.min(naturalWidth / (place.width * FINEST), naturalHeight / (place.height * FINEST))
    return finer >= WORTHWHILE ? 1 / WORTHWHILE ** Math.floor(Math.log(finer) / Math.log(WORTHWHILE)) : 1
  }
  function read(element: HTMLImageElement | HTMLCanvasElement, place?: Size): Promise<PictureData> | undefined {
    if (element instanceof HTMLCanvasElement) return element.width && element.height ? drawn(element) : undefined
    const source = element.currentSrc || element.src
    if (!source) return undefined
    const share = shareOf(element, place)
    const key = `${share} ${source}`
    let data = known.get(key)
    if (!data) known.set(key, (data = fetchData(element, source, share)))
    return data
  }
  async function load(source: string, place?: Size): Promise<LoadedPicture> {
    const image = new Image()
    image.src = source
    await image.decode().catch((failure) => {
      // What is left of a damaged picture can still be drawn.
      if (!image.naturalWidth) throw failure
    })
    return { data: await read(image, place)!, width: image.naturalWidth, height: image.naturalHeight }
  }
  return {
    read,
    load(source, place) {
      const key = place ? `${Math.round(place.width)} ${source}` : source
      let picture = loaded.get(key)
      if (!picture) loaded.set(key, (picture = load(source, place)))
      return picture
    },
  }
}
