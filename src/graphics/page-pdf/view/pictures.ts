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

/** The data of pictures, each read once for all pages. PNG and JPEG stay as they are. */
export function createPictureReader(signal?: AbortSignal) {
  const known = new Map<string, Promise<PictureData>>()
  async function read(image: HTMLImageElement, source: string): Promise<PictureData> {
    const response = await fetch(source, signal ? { signal } : undefined)
    if (!response.ok) throw new Error(`Unable to load image: HTTP ${response.status}.`)
    const blob = await response.blob()
    const { type } = blob
    if (type !== 'image/png' && type !== 'image/jpeg') return drawn(image)
    return { bytes: new Uint8Array(await blob.arrayBuffer()), mimeType: type }
  }
  return (element: HTMLImageElement | HTMLCanvasElement): Promise<PictureData> | undefined => {
    if (element instanceof HTMLCanvasElement) return element.width && element.height ? drawn(element) : undefined
    const source = element.currentSrc || element.src
    if (!source) return undefined
    let data = known.get(source)
    if (!data) known.set(source, (data = read(element, source)))
    return data
  }
}
