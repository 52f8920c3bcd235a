import type { ImageItem } from '../plan'

export type PictureData = Pick<ImageItem, 'bytes' | 'mimeType'>

async function drawn(source: HTMLImageElement | HTMLCanvasElement): Promise<PictureData> {
  let canvas = source
  if (canvas instanceof HTMLImageElement) {
    const { naturalWidth, naturalHeight, width, height } = canvas
    const copy = document.createElement('canvas')
    copy.width = Math.max(1, naturalWidth || Math.ceil(width * 2))
    copy.height = Math.max(1, naturalHeight || Math.ceil(height * 2))
    const context = copy.getContext('2d')
    if (!context) throw new Error('Canvas image conversion is unavailable.')
    context.drawImage(canvas, 0, 0, copy.width, copy.height)
    canvas = copy
  }
  const blob = await new Promise<Blob | null>((resolve) => (canvas as HTMLCanvasElement).toBlob(resolve, 'image/png'))
  if (!blob) throw new Error('Image conversion failed.')
  return { bytes: new Uint8Array(await blob.arrayBuffer()), mimeType: 'image/png' }
}

export interface LoadedPicture {
  readonly data: PictureData
  readonly width: number
  readonly height: number
}

export interface PictureReader {
  /** Nothing for a place without a picture. */
  read(element: HTMLImageElement | HTMLCanvasElement): Promise<PictureData> | undefined
  /** A picture that drawings name by its address. */
  load(source: string): Promise<LoadedPicture>
}

/** The data of pictures, each read once for all pages. PNG and JPEG stay as they are. */
export function createPictureReader(signal?: AbortSignal): PictureReader {
  const known = new Map<string, Promise<PictureData>>()
  const loaded = new Map<string, Promise<LoadedPicture>>()
  async function fetchData(image: HTMLImageElement, source: string): Promise<PictureData> {
    const response = await fetch(source, signal ? { signal } : undefined)
    if (!response.ok) throw new Error(`Unable to load image: HTTP ${response.status}.`)
    const blob = await response.blob()
    const { type } = blob
    if (type !== 'image/png' && type !== 'image/jpeg') return drawn(image)
    return { bytes: new Uint8Array(await blob.arrayBuffer()), mimeType: type }
  }
  function read(element: HTMLImageElement | HTMLCanvasElement): Promise<PictureData> | undefined {
    if (element instanceof HTMLCanvasElement) return element.width && element.height ? drawn(element) : undefined
    const source = element.currentSrc || element.src
    if (!source) return undefined
    let data = known.get(source)
    if (!data) known.set(source, (data = fetchData(element, source)))
    return data
  }
  async function load(source: string): Promise<LoadedPicture> {
    const image = new Image()
    image.src = source
    await image.decode()
    return { data: await read(image)!, width: image.naturalWidth, height: image.naturalHeight }
  }
  return {
    read,
    load(source) {
      let picture = loaded.get(source)
      if (!picture) loaded.set(source, (picture = load(source)))
      return picture
    },
  }
}
