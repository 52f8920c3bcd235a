import type { DocxCommand, ParagraphBlock, ParagraphFormat, WordSection } from '@/word/model'

export type IndentMarker = 'first' | 'left' | 'right'

export interface RulerTick {
  /** Quarters of a centimetre from the left margin. */
  readonly index: number
  /** Pixels of the page. */
  readonly left: number
  readonly level: 'major' | 'half' | 'quarter'
  /** Whole centimetres. */
  readonly label?: string
}

/** Lengths of a page without zoom. */
export interface RulerMetrics {
  readonly width: number
  readonly leftMargin: number
  readonly rightMargin: number
  readonly ticks: readonly RulerTick[]
}

/** In a centimetre. */
const TICKS = 4
const TICK_PX = 96 / 2.54 / TICKS
const PX_PER_PT = 96 / 72
const MOST_PT = 360
const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))

const levelOf = (index: number) => (index % TICKS === 0 ? 'major' : index % 2 === 0 ? 'half' : 'quarter')

export function rulerMetrics({ pageSize, pageMargins }: Pick<WordSection, 'pageSize' | 'pageMargins'>): RulerMetrics {
  const width = pageSize?.width ?? 816
  const leftMargin = clamp((pageMargins?.left ?? 96) + (pageMargins?.gutter ?? 0), 0, width)
  const rightMargin = clamp(pageMargins?.right ?? 96, 0, width - leftMargin)
  const count = Math.floor(Math.max(0, width - leftMargin - rightMargin) / TICK_PX) + 1
  const ticks = Array.from({ length: count }, (_, index): RulerTick => {
    const label = index > 0 && index % TICKS === 0 ? { label: String(index / TICKS) } : {}
    return { index, left: leftMargin + TICK_PX * index, level: levelOf(index), ...label }
  })
  return { width, leftMargin, rightMargin, ticks }
}

const FIELDS = { first: 'firstLineIndentPt', left: 'leftIndentPt', right: 'rightIndentPt' } as const

export const indentOf = (format: ParagraphFormat, marker: IndentMarker): number => format[FIELDS[marker]] ?? 0

/** Where a marker stands, in pixels of the page. Text from the right to the left has its indents the other way round. */
export function indentMarkerLeft(marker: IndentMarker, format: ParagraphFormat, metrics: RulerMetrics): number {
  const { width, leftMargin, rightMargin } = metrics
  if (format.rightToLeft) {
    const mirrored = { width, leftMargin: rightMargin, rightMargin: leftMargin, ticks: [] }
    return width - indentMarkerLeft(marker, { ...format, rightToLeft: false }, mirrored)
  }
  const left = Math.max(0, indentOf(format, 'left'))
  if (marker === 'right') {
    return Math.max(leftMargin, width - rightMargin - Math.max(0, indentOf(format, 'right')) * PX_PER_PT)
  }
  return Math.max(0, leftMargin + (left + (marker === 'first' ? indentOf(format, 'first') : 0)) * PX_PER_PT)
}

/** A format with one indent changed, within what paragraphs allow. */
export function withIndent(format: ParagraphFormat, marker: IndentMarker, points: number): ParagraphFormat {
  const least = marker === 'first' ? -Math.max(0, indentOf(format, 'left')) : 0
  return { [FIELDS[marker]]: clamp(points, least, MOST_PT) }
}

/** One indent for all paragraphs. A first line hangs out no further than its own paragraph is indented. */
export function indentCommands(
  paragraphs: readonly ParagraphBlock[],
  indent: ParagraphFormat,
  formatOf: (paragraph: ParagraphBlock) => ParagraphFormat,
): DocxCommand[] {
  const { firstLineIndentPt: first = 0 } = indent
  if (first >= 0) return [{ type: 'paragraph.format', blockIds: paragraphs.map(({ id }) => id), format: indent }]
  return paragraphs.map((paragraph) => ({
    type: 'paragraph.format',
    blockIds: [paragraph.id],
    format: withIndent(formatOf(paragraph), 'first', first),
  }))
}

/** Whether a marker's indent grows to the right. */
export const growsRight = (marker: IndentMarker, { rightToLeft = false }: ParagraphFormat): boolean =>
  (marker === 'right') === rightToLeft

/** Points that a way on the screen means for a marker. */
export const dragPoints = (marker: IndentMarker, pixels: number, zoom: number, format: ParagraphFormat = {}): number =>
  ((growsRight(marker, format) ? 1 : -1) * pixels) / Math.max(0.25, zoom) / PX_PER_PT
