/*
 * Turns a page into a picture that stands alone, as SVG markup or as a PNG blob. The background
 * pages are first flattened into one page, which callers do themselves before they export. SVG is
 * written as a string by the same painting code that fills the canvas for a PNG. A PNG's size is
 * checked before a canvas is made.
 */
import { pageWithBackgrounds, type VsdxElement, type VsdxPage } from '../model'
import { paintPage } from './paint-page'
import { type PageCanvasOptions, type PageRectangle, renderVsdxPageCanvas } from './page-canvas'
import { abortError, shownPictures, throwIfAborted } from './pictures'
import { SvgSurface, svgTag } from './svg-surface'
import { availableMeasurer, estimatingMeasurer, textStyle } from './text-style'

/** The page as it is seen: the elements of its background pages lie beneath its own. */
export function resolveVsdxPageImageExportPage(pages: readonly VsdxPage[], pageId: number): VsdxPage {
  const page = pages.find(({ id }) => id === pageId)
  if (!page) throw new Error(`Unknown VSDX page: ${pageId}`)
  const layers = pageWithBackgrounds(pages, page)
  // Without backgrounds the page itself comes back, not a copy, so its elements keep their own ids
  // and zIndex.
  if (layers.length === 1) return page
  // Each layer keeps its own order; ids of other pages may be the same.
  const elements = layers.flatMap((layer) =>
    layer.elements.toSorted((a, b) => a.zIndex - b.zIndex).map((element) => ({ layer, element })),
  )
  // The place in the joined list becomes the new zIndex. Two layers that each hold 0 and 1 end up
  // as 0, 1, 2 and 3, so sorting by zIndex later can't mix them.
  return {
    ...page,
    elements: elements.map(({ layer, element }, zIndex): VsdxElement => {
      // Element 5 of background page 2 becomes "background-2-5", while the page's own elements can
      // still be found by their ids.
      const id = layer === page ? element.id : `background-${layer.id}-${element.id}`
      return { ...element, id, zIndex }
    }),
  }
}

export interface PageSvgOptions {
  readonly background?: string
  readonly width?: number
  readonly height?: number
  readonly viewBox?: PageRectangle
  readonly includeXmlDeclaration?: boolean
  /** Where a picture is shown from, when not by its own address. */
  readonly pictureSrc?: (src: string) => string
}

/** A page as an SVG document. Works without a page of the browser too; texts are then placed by estimates. */
export function renderVsdxPageSvg(page: VsdxPage, options: PageSvgOptions = {}): string {
  const { background = '#ffffff', width = page.width, height = page.height } = options
  const box = options.viewBox ?? { x: 0, y: 0, width: page.width, height: page.height }
  const measurer = availableMeasurer()
  const surface = new SvgSurface(options.pictureSrc ?? ((src) => src), measurer !== estimatingMeasurer)
  paintPage(surface, page, { measurer, background })
  const svg = svgTag(
    'svg',
    {
      xmlns: 'http://www.w3.org/2000/svg',
      width,
      height,
      viewBox: `${box.x} ${box.y} ${box.width} ${box.height}`,
      role: 'img',
      'aria-label': page.name,
      'font-family': textStyle(undefined, 13).family,
    },
    svgTag('rect', { ...box, fill: background }) + surface.markup.join(''),
  )
  return options.includeXmlDeclaration ? `<?xml version="1.0" encoding="UTF-8"?>${svg}` : svg
}

/** No side of a picture may be longer; most web views allow no more. */
const LONGEST_SIDE = 16_384
const MOST_PIXELS = 100_000_000

/** The whole pixels of a page's picture. One given side decides the other. */
export function vsdxPageImageExportSize(
  { width, height }: { readonly width: number; readonly height: number },
  requested: { readonly width?: number; readonly height?: number } = {},
): { width: number; height: number } {
  // A side that wasn't asked for is undefined and passes. Zero, negative numbers, NaN and Infinity
  // throw here, before anything is divided by them.
  const sides = { 'page width': width, 'page height': height, width: requested.width, height: requested.height }
  for (const [name, value] of Object.entries(sides)) {
    if (value !== undefined && !(Number.isFinite(value) && value > 0)) {
      throw new RangeError(`${name} must be a positive finite number`)
    }
  }
  // For a page of 800 by 600, a width of 1600 gives 1200 for the height, and a height of 300 alone
  // gives 400 for the width. When both are given they are taken as they are, even if that
  // stretches the page.
  const wide = requested.width ?? (requested.height === undefined ? width : (requested.height * width) / height)
  const high = requested.height ?? (wide * height) / width
  // A very flat page could round to 0 pixels, so each side keeps at least one.
  const size = { width: Math.max(1, Math.round(wide)), height: Math.max(1, Math.round(high)) }
  if (Math.max(size.width, size.height) > LONGEST_SIDE) {
    throw new RangeError(`Page export dimensions cannot exceed ${LONGEST_SIDE}px`)
  }
  // Both limits are needed: 16384 by 16384 passes the one for sides but has over 268 million
  // pixels. Exactly 10000 by 10000 is still allowed.
  if (size.width * size.height > MOST_PIXELS) throw new RangeError('Page export cannot exceed 100 megapixels')
  return size
}

export interface PageImageOptions extends PageCanvasOptions {
  /** "svg"; anything else gives a PNG. */
  readonly format?: string
}

export async function exportVsdxPageImage(page: VsdxPage, options: PageImageOptions = {}): Promise<Blob> {
  const { format, signal, background, clip } = options
  throwIfAborted(signal)
  if (format === 'svg') {
    // Without a document the map stays empty, and each picture keeps its own address in the
    // markup.
    const pictures = typeof document === 'undefined' ? new Map<string, string>() : await shownPictures(page)
    throwIfAborted(signal)
    const svg = renderVsdxPageSvg(page, {
      background,
      width: options.width ?? clip?.width,
      height: options.height ?? clip?.height,
      viewBox: clip,
      includeXmlDeclaration: true,
      pictureSrc: (src) => pictures.get(src) ?? src,
    })
    return new Blob([svg], { type: 'image/svg+xml' })
  }
  // With a clip, its proportions decide the missing side, not those of the page.
  const size = vsdxPageImageExportSize(clip ?? page, options)
  if (typeof document === 'undefined' || typeof Image === 'undefined') {
    throw new Error('PNG page export requires a browser canvas environment')
  }
  const canvas = document.createElement('canvas')
  await renderVsdxPageCanvas(canvas, page, { ...size, background, clip, signal })
  const blob = await new Promise<Blob | null>((resolve) => canvas.toBlob(resolve, 'image/png'))
  // The encoding can't be stopped by the signal, so an abort during it is noticed only here, and
  // the finished blob is dropped.
  if (signal?.aborted) throw abortError()
  if (!blob) throw new Error('The page could not be encoded as PNG')
  return blob
}
