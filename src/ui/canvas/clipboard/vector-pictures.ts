import type { OfficeDrawingPayload } from '@/graphics/payloads'
import { seenPart } from '@/graphics/pictures'
import { svgSource, uprightPicture } from '@/graphics/pictures/view'
import { cutOutline, type DrawingElement } from '@/graphics/shapes'
import { toDataUrl } from '@/ooxml'
import { type ClipboardReadResult, isMetafileType } from './clipboard-content'
import { askedSize, type PictureSides, shownSize } from './picture-size'

const VECTOR = /^data:(?:image\/svg\+xml|image\/tiff?|[^;,]*[ew]mf)[;,]/i
const MOST_PICTURES = 100
/** On each side, in pixels. */
const LARGEST = 4096
/** Sharp enough for paper. */
const DENSITY = 3

/** The pixels of a vector picture, and how large it is shown: as `asked`, else by its own size. */
export async function drawnPicture(source: string, asked: PictureSides, most = DENSITY) {
  const drawn = new Image()
  const file = await (await fetch(source)).blob()
  drawn.src = file.type.startsWith('image/svg') ? await svgSource(file) : source
  await drawn.decode()
  const own = { width: drawn.naturalWidth || 300, height: drawn.naturalHeight || 150 }
  const { width, height } = shownSize(asked, own)
  const density = Math.min(most, LARGEST / width, LARGEST / height)
  const canvas = document.createElement('canvas')
  Object.assign(canvas, { width: Math.ceil(width * density), height: Math.ceil(height * density) })
  canvas.getContext('2d')!.drawImage(drawn, 0, 0, canvas.width, canvas.height)
  return { src: canvas.toDataURL('image/png'), width, height }
}

async function draw(image: HTMLImageElement, density?: number): Promise<void> {
  const asked = askedSize(image)
  const source = await shownPicture(image.getAttribute('src')!, asked.width ?? LARGEST / DENSITY)
  const { src, width, height } = await drawnPicture(source, asked, density)
  image.src = src
  image.setAttribute('width', String(Math.round(width)))
  image.setAttribute('height', String(Math.round(height)))
  image.style.removeProperty('width')
  image.style.removeProperty('height')
}

type Copied = Pick<ClipboardReadResult, 'html'>

export const hasVectorPictures = ({ html }: Copied): boolean =>
  /<img\b[^>]*\ssrc=["']?data:(?:image\/(?:svg|tif)|[^;,]*[ew]mf[;,])/i.test(html)

/**
 * What was copied, with drawn pixels for its vector pictures: not every document can hold these. `density` is how many
 * pixels stand for one on the screen.
 */
export async function withDrawnPictures<Read extends Copied>(read: Read, density?: number): Promise<Read> {
  const page = new DOMParser().parseFromString(read.html, 'text/html')
  const images = [...page.querySelectorAll('img')]
    .filter((image) => VECTOR.test(image.getAttribute('src') ?? ''))
    .slice(0, MOST_PICTURES)
  // One that can't be drawn is left as it is, and out by whoever can't hold it.
  await Promise.all(images.map((image) => draw(image, density).catch(() => undefined)))
  return { ...read, html: page.documentElement.outerHTML }
}

/** A picture that web views show. EMF, WMF and TIFF files become pixels; those that can't be drawn stay as they are. */
async function shownPicture(src: string, width: number): Promise<string> {
  const type = /^data:([^;,]*)/i.exec(src)?.[1] ?? ''
  const isScan = /^image\/tiff?$/i.test(type)
  if (!isScan && !isMetafileType(type)) return src
  const drawMetafile = async (file: Blob) => {
    const { renderMetafileBlobToPng } = await import('@/graphics/metafile/view')
    return (await renderMetafileBlobToPng(file, { width: Math.min(LARGEST, Math.ceil(width * DENSITY)) }))?.blob
  }
  try {
    const file = await (await fetch(src)).blob()
    const drawn = await (isScan ? uprightPicture(file) : drawMetafile(file))
    return drawn ? toDataUrl(new Uint8Array(await drawn.arrayBuffer()), drawn.type) : src
  } catch {
    return src
  }
}

/** What is seen of a picture, as pixels. Without its outline it fills its box, with its frame in it. */
async function asSeen(given: DrawingElement, keepsOutline: boolean): Promise<DrawingElement> {
  if (given.kind !== 'image' || !given.src) return given
  const src = await shownPicture(given.src, given.width)
  const element = src === given.src ? given : { ...given, src }
  const { width, height, stroke, strokeWidth = 1 } = element
  const line = stroke && stroke !== 'none' && { color: stroke, width: strokeWidth }
  const edge = line ? `M0 0H${width}V${height}H0Z` : undefined
  const outline = keepsOutline ? undefined : (cutOutline(element) ?? edge)
  const cut = outline && seenPart(src, { width, height, outline, ...(line && { line }) })
  if (!cut && !/^data:image\/svg/i.test(src)) return element
  // One that can't be drawn is left as it is.
  const drawn = await drawnPicture(cut ?? src, { width, height }).catch(() => undefined)
  if (!drawn) return element
  const { geometry: _outline, shapeType: _shape, stroke: _line, strokeWidth: _width, ...plain } = element
  return { ...(cut ? plain : element), src: drawn.src }
}

type Part = 'elements' | 'diagrams'

/**
 * A drawing with pixels for its vector pictures, and without what was cut off of pictures. `outlined` are the parts whose
 * pictures may be round in the document that they come to; elsewhere each fills its box.
 */
export async function withSeenPictures(
  drawing: OfficeDrawingPayload,
  outlined: readonly Part[] = [],
): Promise<OfficeDrawingPayload> {
  const seen = (elements: readonly DrawingElement[], part: Part) =>
    Promise.all(elements.map((element) => asSeen(element, outlined.includes(part))))
  const diagrams = (drawing.diagrams ?? []).map(async (diagram) => {
    const { shapes } = diagram
    return shapes ? { ...diagram, shapes: await seen(shapes, 'diagrams') } : diagram
  })
  return {
    ...drawing,
    elements: await seen(drawing.elements, 'elements'),
    ...(diagrams.length > 0 && { diagrams: await Promise.all(diagrams) }),
  }
}
