import type { PdfViewerDocument } from '../document/open-document'
import { groupPdfTextBlocks, type PdfTextBlock, type PdfTextItem } from '../document/text-blocks'
import { firstLine, writingPadding } from '../model'

/** What the renderer tells of text that somebody wrote onto a page. */
interface WrittenText {
  readonly subtype: string
  readonly rect: readonly [number, number, number, number]
  readonly textContent?: readonly string[]
  readonly contentsObj?: { readonly str: string }
  /** Where the lowest line begins, from the bottom left of the rectangle. */
  readonly textPosition?: readonly [number, number]
  readonly defaultAppearanceData?: { readonly fontSize: number }
  /** What stands in a field of a form; a list for one with choices. */
  readonly fieldValue?: string | readonly string[] | null
  readonly combo?: boolean
  /** Each letter has a cell of its own. */
  readonly comb?: boolean
}

const letters = document.createElement('canvas').getContext('2d')!
letters.font = '100px Helvetica, Arial, sans-serif'
const widthOf = (text: string) => letters.measureText(text).width / 100

const known = new WeakMap<PdfViewerDocument, Map<number, Promise<readonly PdfTextBlock[]>>>()

/** The lines that people wrote onto a page and into its form, which aren't part of its own text. Read once. */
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
  const items = annotations.flatMap((one) => {
    if (one.subtype === 'FreeText') return linesOf(one, rotation)
    return one.subtype === 'Widget' ? linesOfField(one) : []
  })
  return groupPdfTextBlocks(items, { pageNumber, width, height, transform, fontFamilies: {} })
}

const startsFromRight = (line: string) => /^[^\p{L}]*[\u0590-\u08ff]/u.test(line)

/** Word by word, as letters differ in their widths. */
function wordsOf(
  line: string,
  size: number,
  start: number,
  y: number,
  isFromRight: boolean,
  [cos, sin]: readonly [number, number] = [1, 0],
): PdfTextItem[] {
  let x = start
  const pieces = isFromRight ? [line] : (line.match(/\s*\S+/g) ?? [])
  return pieces.map((str, at) => {
    const width = widthOf(str) * size
    const transform = [size * cos, size * sin, -size * sin, size * cos, x * cos - y * sin, x * sin + y * cos]
    x += width
    const hasEOL = at === pieces.length - 1
    return { str, dir: isFromRight ? 'rtl' : 'ltr', transform, width, height: size, fontName: '', hasEOL }
  })
}

/** From one line to the next, by the size of their letters, unless the renderer tells. */
const usualStep = 1.15

function linesOf(written: WrittenText, rotation: number): PdfTextItem[] {
  const { rect, textContent: lines, textPosition, defaultAppearanceData, contentsObj } = written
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
  const paragraphs = contentsObj?.str.split(/\r\n?|\n/) ?? []
  return lines.flatMap((line, index) => {
    // It may go on with a word of another script.
    const isFromRight = startsFromRight(paragraphs.find((paragraph) => paragraph.includes(line.trim())) ?? line)
    const y = highest - step * index
    const x = isFromRight ? end - widthOf(line) * size : start
    return wordsOf(line, size, x, y, isFromRight, [cos, sin])
  })
}

/** A field has its text where its own look says, else in its middle. */
function linesOfField(field: WrittenText): PdfTextItem[] {
  const { rect, textContent, textPosition, defaultAppearanceData, fieldValue, combo, comb } = field
  const [left, bottom, , top] = rect
  const size = defaultAppearanceData?.fontSize || Math.min(12, (top - bottom) * 0.7)
  const lines = comb || combo ? [fieldValue ?? []].flat() : (textContent ?? [])
  const [x, lowest] = textPosition ?? [writingPadding, (top - bottom - size * 0.7) / 2]
  return lines.flatMap((line, index) =>
    wordsOf(
      line,
      size,
      left + x,
      bottom + lowest + (lines.length - 1 - index) * usualStep * size,
      startsFromRight(line),
    ),
  )
}
