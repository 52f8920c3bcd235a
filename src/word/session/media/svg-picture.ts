import { parseXmlString } from '@/ooxml'
import { drawingPixels, svgSource } from '@/graphics/pictures/view'
import { WordEditorError } from '@/word/model'

const SVG = 'http://www.w3.org/2000/svg'
const LARGEST = 8192
const PIXELS: Readonly<Record<string, number>> = { px: 1, pt: 96 / 72, in: 96, cm: 96 / 2.54, mm: 96 / 25.4 }

const invalid = (message: string) => new WordEditorError('InvalidArgument', message)

/** The size of a drawing in CSS pixels. Refuses what is no drawing, or more than one: scripts, handlers, outside links. */
export function readSvgSize(text: string): { readonly width: number; readonly height: number } {
  let root: Element
  try {
    root = parseXmlString(text).documentElement
  } catch (error) {
    throw invalid(`Invalid SVG: ${(error as Error).message}`)
  }
  if (root?.localName !== 'svg' || root.namespaceURI !== SVG)
    throw invalid('An SVG image requires an svg root element.')
  for (const element of [root, ...Array.from(root.getElementsByTagName('*'))]) checkElement(element)
  const box = (root.getAttribute('viewBox') ?? '')
    .trim()
    .split(/[\s,]+/)
    .map(Number)
  const width = pixelsOf(root.getAttribute('width')) ?? box[2]
  const height = pixelsOf(root.getAttribute('height')) ?? box[3]
  const isSound = (length: number | undefined): length is number =>
    length !== undefined && Number.isFinite(length) && length > 0 && length <= LARGEST
  if (isSound(width) && isSound(height)) return { width, height }
  throw invalid('SVG width and height must be positive and at most 8192 CSS pixels.')
}

function checkElement(element: Element): void {
  if (element.localName === 'script' || element.localName === 'foreignObject') {
    throw invalid('SVG images must contain only passive image content.')
  }
  for (const { name, localName, value } of Array.from(element.attributes)) {
    const isHandler = /^on/i.test(name)
    const leavesFile = localName === 'href' && !/^(?:#|data:image\/)/i.test(value)
    if (isHandler || leavesFile) {
      throw invalid('SVG images must be self-contained and cannot contain event handlers.')
    }
  }
}

function pixelsOf(length: string | null): number | undefined {
  const [, number, unit = 'px'] = /^\s*(\d*\.?\d+)(px|pt|in|cm|mm)?\s*$/.exec(length ?? '') ?? []
  return number === undefined ? undefined : Number(number) * PIXELS[unit]!
}

/** Pixels for each one of the page, so that drawings are sharp on paper, as long as no side gets more than the most. */
const DENSITY = 3
const MOST_PIXELS = 4096

/** A drawing as pixels, for PDFs and programs that show no drawings. */
export async function svgToPng(svg: Blob, size: { readonly width: number; readonly height: number }): Promise<Blob> {
  if (typeof document === 'undefined' || typeof Image === 'undefined') {
    const message = 'SVG registration requires a canvas to produce its PNG compatibility preview.'
    throw new WordEditorError('NotSupported', message)
  }
  const density = Math.min(DENSITY, Math.max(1, MOST_PIXELS / Math.max(size.width, size.height)))
  return drawingPixels(await svgSource(svg), () => ({ width: size.width * density, height: size.height * density }))
}
