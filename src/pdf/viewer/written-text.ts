import type { PdfViewerDocument } from '../document/open-document'
import { groupPdfTextBlocks, type PdfTextBlock, type PdfTextItem } from '../document/text-blocks'
import { firstLine, writingPadding } from '../model'

/** What the renderer tells of text that somebody wrote onto a page. */
interface WrittenText {
  readonly subtype: string
  readonly rect: readonly [number, number, number, number]
  readonly textContent?: readonly string[]
  /** Where the lowest line begins, from the bottom left of the rectangle. */
  readonly textPosition?: readonly [number, number]
  readonly defaultAppearanceData?: { readonly fontSize: number }
}

const letters = document.createElement('canvas').getContext('2d')!
letters.font = '100px Helvetica, Arial, sans-serif'
const widthOf = (text: string) => letters.measureText(text).width / 100

const known = new WeakMap<PdfViewerDocument, Map<number, Promise<readonly PdfTextBlock[]>>>()

/** The lines that people wrote onto a page, which aren't part of its own text. Read once. */
export function writtenText(pdf: PdfViewerDocument, pageNumber: number): Promise<readonly PdfTextBlock[]> {
  let pages = known.get(pdf)
  if (!pages) known.set(pdf, (pages = new Map()))
  let blocks = pages.get(pageNumber)
  if (!blocks) pages.set(pageNumber, (blocks = readWrittenText(pdf, pageNumber)))
  return blocks
}

async function readWrittenText(pdf: PdfViewerDocument, pageNumber: number): Promise<readonly PdfTextBlock[]> {
  const page = await pdf.getPageProxy(pageNumber)
  const { width, height, rotation, transform } = page.getViewport({ scale: 1 })
  const annotations = (await page.getAnnotations({ intent: 'display' }).catch(() => [])) as readonly WrittenText[]
  const items = annotations.flatMap((one) => (one.subtype === 'FreeText' ? linesOf(one, rotation) : []))
  return groupPdfTextBlocks(items, { pageNumber, width, height, transform, fontFamilies: {} })
}

/** From one line to the next, by the size of their letters, unless the renderer tells. */
const usualStep = 1.15

function linesOf(written: WrittenText, rotation: number): PdfTextItem[] {
  const { rect, textContent: lines, textPosition, defaultAppearanceData } = written
  const size = defaultAppearanceData?.fontSize
  if (!lines || !size) return []
  // It stands upright as the page is shown.
  const [cos, sin] = [Math.cos((rotation * Math.PI) / 180), Math.sin((rotation * Math.PI) / 180)]
  const [left, bottom, right, top] = rect
  const edges = [left * cos + bottom * sin, right * cos + top * sin]
  const [start, end] = [Math.min(...edges) + writingPadding, Math.max(...edges) - writingPadding]
  const highest = Math.max(bottom * cos - left * sin, top * cos - right * sin) - writingPadding - firstLine * size
  const isTold = rotation === 0 && textPosition && lines.length > 1
  const step = isTold ? (highest - bottom - textPosition[1]) / (lines.length - 1) : usualStep * size
  return lines.flatMap((line, index) => {
    const isFromRight = /^[^\p{L}]*[\u0590-\u08ff]/u.test(line)
    const y = highest - step * index
    let x = isFromRight ? end - widthOf(line) * size : start
    // Word by word, as letters differ in their widths.
    const pieces = isFromRight ? [line] : (line.match(/\s*\S+/g) ?? [])
    return pieces.map((str, at) => {
      const width = widthOf(str) * size
      const transform = [size * cos, size * sin, -size * sin, size * cos, x * cos - y * sin, x * sin + y * cos]
      x += width
      const hasEOL = at === pieces.length - 1
      return { str, dir: isFromRight ? 'rtl' : 'ltr', transform, width, height: size, fontName: '', hasEOL }
    })
  })
}
