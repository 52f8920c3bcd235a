import { parseDataUrl } from '@/ooxml'
import { sharedAssets } from '@/core/collaboration'
import { type VsdxElement, type VsdxPage, vsdxAssetOf } from '../model'
import type { DecodedPicture } from './canvas-surface'

/** Addresses of all visible pictures of a page. */
export function picturesOf(elements: readonly VsdxElement[], found = new Set<string>()): Set<string> {
  for (const element of elements) {
    if (element.hidden) continue
    if (element.kind === 'image' && element.src) found.add(element.src)
    else if (element.kind === 'shape' && element.children) picturesOf(element.children, found)
  }
  return found
}

export const abortError = (message = 'Render aborted'): DOMException => new DOMException(message, 'AbortError')

export function throwIfAborted(signal: AbortSignal | undefined): void {
  if (signal?.aborted) throw abortError()
}

const MOST_PICTURES = 200

/** The latest pictures that pages showed, shared by all drawings. Those that fail are tried again next time. */
const decoded = new Map<string, Promise<DecodedPicture>>()
/** Addresses of what stands for their metafiles. */
const drawn = new Map<string, string>()

/** The address at which other programs can show a picture, too: that of the pixels, once a page has shown a metafile. */
export const drawnSource = (src: string): string => drawn.get(src) ?? src

function decode(src: string): Promise<DecodedPicture> {
  const known = decoded.get(src)
  if (known) {
    decoded.delete(src)
    decoded.set(src, known)
    return known
  }
  const picture = decodePicture(src)
  picture.catch(() => decoded.delete(src))
  decoded.set(src, picture)
  if (decoded.size > MOST_PICTURES) {
    const [oldest] = decoded.keys()
    decoded.delete(oldest!)
    drawn.delete(oldest!)
  }
  return picture
}

async function decodePicture(src: string): Promise<DecodedPicture> {
  const image = new Image()
  const address = await shownAddress(src)
  if (METAFILE.test(src)) drawn.set(src, address)
  image.src = address
  await image.decode()
  // SVG pictures without a size of their own have none here.
  return { image, width: image.naturalWidth, height: image.naturalHeight }
}

/** Pictures that a shared drawing only names may still be on their way. */
async function heldAddress(src: string): Promise<string> {
  const asset = vsdxAssetOf(src)
  if (!asset) return src
  await sharedAssets.settled([asset.id])
  if (sharedAssets.held(asset.id) === undefined) throw new Error(`The bytes of asset ${asset.id} are not held`)
  return sharedAssets.displaySrc(src)
}

const METAFILE = /^data:image\/(?:x-)?(?:emf|wmf)/i

/** Web views show no metafiles: those become PNG pictures. */
async function shownAddress(address: string): Promise<string> {
  const src = await heldAddress(address)
  if (!METAFILE.test(src)) return src
  const content = parseDataUrl(src)
  const { renderMetafileBlobToPng } = await import('@/graphics/metafile/view')
  const png = content && (await renderMetafileBlobToPng(new Blob([content.bytes]), { errorMode: 'warn' }))
  if (!png) throw new Error('A VSDX page image could not be rendered')
  return await blobAddress(png.blob)
}

function blobAddress(blob: Blob): Promise<string> {
  return new Promise((resolve, reject) => {
    const reader = new FileReader()
    reader.onload = () => resolve(reader.result as string)
    reader.onerror = () => reject(reader.error!)
    reader.readAsDataURL(blob)
  })
}

/** The page's pictures that can be shown. One that is damaged costs only itself. */
export async function loadPagePictures(page: VsdxPage, signal?: AbortSignal): Promise<Map<string, DecodedPicture>> {
  throwIfAborted(signal)
  const pictures = new Map<string, DecodedPicture>()
  const loading = Promise.all(
    Array.from(picturesOf(page.elements), async (src) => {
      const picture = await decode(src).catch(() => undefined)
      if (picture) pictures.set(src, picture)
    }),
  )
  await (signal ? untilAborted(loading, signal) : loading)
  return pictures
}

function untilAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const stop = () => reject(abortError())
    signal.addEventListener('abort', stop, { once: true })
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', stop))
  })
}

/** For SVG documents: addresses that every program can show, by those that the page has. */
export async function shownPictures(page: VsdxPage): Promise<Map<string, string>> {
  const others = [...picturesOf(page.elements)].filter((src) => METAFILE.test(src) || vsdxAssetOf(src))
  const shown = await Promise.all(others.map((src) => shownAddress(src).catch(() => src)))
  return new Map(others.map((src, index) => [src, shown[index]!]))
}
