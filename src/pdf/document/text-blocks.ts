import { boxOfEdges, type PdfBox } from './box'

/** A piece of text as the renderer reads it. */
export interface PdfTextItem {
  readonly str: string
  readonly dir?: string
  /** From text units to points of the page, as the format writes it. */
  readonly transform: readonly number[]
  readonly width: number
  readonly height: number
  readonly fontName: string
  readonly hasEOL: boolean
}

export interface PdfTextSpan {
  readonly text: string
  /** It begins with a space that stands for a gap before its box. */
  readonly hasGapBefore?: true
  readonly isRightToLeft?: true
  /** How long it is, in thousandths of the font's size. */
  readonly advance: number
  readonly fontName: string
  /** Origin in points from the top left corner, and the direction of the line. */
  readonly baseline: { readonly x: number; readonly y: number; readonly dx: number; readonly dy: number }
  readonly bbox: PdfBox
  readonly fontSizePt: number
  readonly fontFamily?: string
}

/** Control characters and those for private use: only a font of the file itself can draw them. */
const ownSigns = /(?!\s)[\p{Cc}\p{Co}]/gu

/** Text as others can read it: the file's own signs are nearly always bullets. */
export const withBullets = (text: string) => text.replaceAll(ownSigns, '•')

export interface PdfTextBlock {
  readonly id: string
  readonly pageNumber: number
  readonly text: string
  readonly bbox: PdfBox
  /** From 1. */
  readonly readingOrder: number
  /** The pieces of a line of the file have the same number, also where they run from right to left. */
  readonly line: number
  readonly spans: readonly PdfTextSpan[]
  readonly source: 'embeddedText'
  readonly confidence: 1
}

interface PageFrame {
  readonly pageNumber: number
  readonly width: number
  readonly height: number
  readonly transform: readonly number[]
  readonly fontFamilies: Readonly<Record<string, { readonly fontFamily?: string }>>
}

interface Edges {
  left: number
  top: number
  right: number
  bottom: number
}

const multiply = ([a, b, c, d, e, f]: readonly number[], [g, h, i, j, k, l]: readonly number[]) =>
  [
    a! * g! + c! * h!,
    b! * g! + d! * h!,
    a! * i! + c! * j!,
    b! * i! + d! * j!,
    a! * k! + c! * l! + e!,
    b! * k! + d! * l! + f!,
  ] as const

/** Between the words of a line, as a share of the page's width. */
const widestSpace = 0.015

const hasWords = /[\p{L}\p{N}\p{Sc}%]/u
const isIdeograph = /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}]/u

/** Whether a gap between two pieces of a line means a space. */
export function needsSpace(before: string, after: string, gap: number, height: number): boolean {
  const [last, first] = [before.at(-1) ?? '', after[0] ?? '']
  if (!last || !first || /\s/.test(last) || /\s/.test(first)) return false
  if (isIdeograph.test(last) && isIdeograph.test(first)) return gap > height
  return gap > 0.15 * height && (hasWords.test(last + first) || gap > height)
}

/** What follows the first letters of a piece, as long on the page as another piece. */
function restAfter<Item extends PdfTextItem>(item: Item, { str, width }: Item): Item {
  const [a = 1, b = 0, c = 0, d = 0, x = 0, y = 0] = item.transform
  const length = Math.hypot(a, b) || 1
  const transform = [a, b, c, d, x + (width * a) / length, y + (width * b) / length]
  return { ...item, str: item.str.slice(str.length), width: Math.max(0, item.width - width), transform }
}

/** Letters are made bold, or given a shadow, by drawing them again almost where they are: nobody reads them twice. */
export function withoutOverprint<Item extends PdfTextItem>(items: readonly Item[]): Item[] {
  const seen = new Map<string, Item[]>()
  return items.map((item) => {
    const [, , c = 0, d = 0, x = 0, y = 0] = item.transform
    const first = item.str.trim() && item.str[0]!
    if (!first) return item
    const others = seen.get(first) ?? []
    const below = others.findLast(
      ({ str, transform }) =>
        (str.startsWith(item.str) || item.str.startsWith(str)) &&
        Math.hypot(transform[4]! - x, transform[5]! - y) < 0.1 * Math.hypot(c, d),
    )
    if (!below) {
      seen.set(first, [...others, item])
      return item
    }
    const rest = restAfter(item, below)
    if (rest.str.trim()) seen.set(rest.str[0]!, [...(seen.get(rest.str[0]!) ?? []), rest])
    return rest
  })
}

/** Words that stand further away, by shares of the page's width, belong to another column. */
const farthestBeside = 0.25

/** Where the letters stand, by shares of the page's height, that are as high on the page as this place and nearest to it. */
export function baselineAt(
  { blocks, height }: { readonly blocks: readonly PdfTextBlock[]; readonly height: number },
  place: { readonly x: number; readonly y: number },
): number | undefined {
  const distance = ({ bbox: { x, width } }: PdfTextSpan) => Math.max(x - place.x, place.x - x - width)
  const beside = blocks
    .flatMap(({ spans }) => spans)
    .filter(({ bbox, baseline }) => baseline.dx > 0.99 && place.y >= bbox.y && place.y <= bbox.y + bbox.height)
  const [nearest] = beside.toSorted((one, other) => distance(one) - distance(other))
  return nearest && distance(nearest) <= farthestBeside ? nearest.baseline.y / height : undefined
}

/** Where the words begin that stand before a place on its line, such as what a field asks for. */
export function wordsBefore(
  { blocks }: { readonly blocks: readonly PdfTextBlock[] },
  { x, y, height }: PdfBox,
): number | undefined {
  const before = blocks
    .flatMap(({ spans }) => spans)
    .filter(({ text, bbox }) => text.trim() && bbox.x < x && bbox.y < y + height && bbox.y + bbox.height > y)
    .toSorted((one, other) => other.bbox.x - one.bbox.x)
  let start = before[0]?.bbox.x
  // Words of another field stand further away.
  for (const { bbox } of before) if (bbox.x + bbox.width > start! - widestSpace) start = Math.min(start!, bbox.x)
  return start
}

/** What letters take up on a line of any direction, as on a page that was turned. */
function edgesOfLine({ x, y, dx, dy }: PdfTextSpan['baseline'], length: number, height: number): Edges {
  const corners = [0, length].flatMap((along) =>
    [-0.15 * height, height].map((up) => [x + along * dx + up * dy, y + along * dy - up * dx] as const),
  )
  const [xs, ys] = [corners.map(([left]) => left), corners.map(([, top]) => top)]
  return { left: Math.min(...xs), top: Math.min(...ys), right: Math.max(...xs), bottom: Math.max(...ys) }
}

/** Whether two pieces stand on one line, which runs across the page or along it. */
const isBeside = (one: Edges, other: Edges, isAcross: boolean): boolean =>
  isAcross ? one.top < other.bottom && other.top < one.bottom : one.left < other.right && other.left < one.right

/** Lines and pieces of lines in the order of the file. */
export function groupPdfTextBlocks(items: readonly PdfTextItem[], page: PageFrame): PdfTextBlock[] {
  const { pageNumber, width: pageWidth, height: pageHeight, fontFamilies } = page
  const blocks: { text: string; readonly line: number; readonly edges: Edges; readonly spans: PdfTextSpan[] }[] = []
  let line = 0
  let isLineEnded = true
  // Large plans are written in units of several points.
  const unit = Math.hypot(page.transform[0]!, page.transform[1]!)
  for (const item of items) {
    if (!item.str) {
      isLineEnded ||= item.hasEOL
      continue
    }
    const [a, b, c, d, left, baseline] = multiply(page.transform, item.transform)
    const height = Math.max(1, Math.hypot(c, d) || item.height * unit)
    const length = Math.hypot(a, b) || 1
    const [dx, dy] = [a / length, b / length]
    const upwards = c * dy - d * dx < 0 ? -height : height
    const advance = Math.max(item.width * unit, 0.2 * height * item.str.length)
    const edges = edgesOfLine({ x: left, y: baseline, dx, dy }, advance, upwards)
    const current = isLineEnded ? undefined : blocks.at(-1)
    // A small number below the line, as in H₂O, is part of it.
    const lineHeight = Math.max(height, current?.spans.at(-1)?.fontSizePt ?? 0)
    const continues =
      current &&
      Math.abs(edges.top - current.edges.top) <= Math.max(0.65 * lineHeight, 3) &&
      edges.left + height >= current.edges.left
    const space = continues && needsSpace(current.text, item.str, edges.left - current.edges.right, height) ? ' ' : ''
    const fontFamily = fontFamilies[item.fontName]?.fontFamily
    const span: PdfTextSpan = {
      text: space + item.str,
      ...(space && { hasGapBefore: true }),
      ...(item.dir === 'rtl' && { isRightToLeft: true }),
      advance: (item.width / (Math.hypot(item.transform[0]!, item.transform[1]!) || 1)) * 1000,
      fontName: item.fontName,
      baseline: { x: left, y: baseline, dx, dy },
      bbox: boxOfEdges(edges, pageWidth, pageHeight),
      fontSizePt: Math.round(height * 100) / 100,
      ...(fontFamily && { fontFamily }),
    }
    if (continues) {
      current.text += span.text
      current.spans.push(span)
      current.edges.left = Math.min(current.edges.left, edges.left)
      current.edges.top = Math.min(current.edges.top, edges.top)
      current.edges.right = Math.max(current.edges.right, edges.right)
      current.edges.bottom = Math.max(current.edges.bottom, edges.bottom)
    } else {
      const before = isLineEnded ? undefined : blocks.at(-1)
      if (!before || !isBeside(before.edges, edges, Math.abs(dx) > Math.abs(dy))) line++
      blocks.push({ text: item.str, line, edges, spans: [span] })
    }
    isLineEnded = item.hasEOL
  }
  return blocks
    .filter(({ text }) => text.trim())
    .map(({ text, line, edges, spans }, index) => ({
      id: `p${pageNumber}-b${index + 1}`,
      pageNumber,
      text: text.trim(),
      bbox: boxOfEdges(edges, pageWidth, pageHeight),
      readingOrder: index + 1,
      line,
      spans,
      source: 'embeddedText',
      confidence: 1,
    }))
}
