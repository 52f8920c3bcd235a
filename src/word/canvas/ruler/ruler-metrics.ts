import type { ParagraphFormat, WordSection } from '@/word/model'

export type IndentMarker = 'first' | 'left' | 'right'

export interface RulerTick {
  /** Steps from the left margin: eighths of an inch, or quarters of a centimetre. */
  readonly index: number
  /** Pixels of the page. */
  readonly left: number
  readonly level: 'major' | 'half' | 'quarter' | 'eighth'
  /** Whole inches or centimetres. */
  readonly label?: string
}

/** Lengths of a page without zoom. */
export interface RulerMetrics {
  readonly width: number
  readonly leftMargin: number
  readonly rightMargin: number
  readonly ticks: readonly RulerTick[]
}

export type RulerUnit = 'inch' | 'centimetre'
/** Pixels of the page from tick to tick, and ticks in a unit. */
const TICKS = { inch: [12, 8], centimetre: [96 / 2.54 / 4, 4] } as const
const PX_PER_PT = 96 / 72
const MOST_PT = 360
const clamp = (value: number, least: number, most: number) => Math.max(least, Math.min(value, most))

const levelOf = (index: number, perUnit: number) =>
  index % perUnit === 0 ? 'major' : index % (perUnit / 2) === 0 ? 'half' : index % 2 === 0 ? 'quarter' : 'eighth'

export function rulerMetrics(
  { pageSize, pageMargins }: Pick<WordSection, 'pageSize' | 'pageMargins'>,
  unit: RulerUnit = 'inch',
): RulerMetrics {
  const [tick, perUnit] = TICKS[unit]
  const width = pageSize?.width ?? 816
  const leftMargin = clamp((pageMargins?.left ?? 96) + (pageMargins?.gutter ?? 0), 0, width)
  const rightMargin = clamp(pageMargins?.right ?? 96, 0, width - leftMargin)
  const count = Math.floor(Math.max(0, width - leftMargin - rightMargin) / tick) + 1
  const ticks = Array.from({ length: count }, (_, index): RulerTick => {
    const label = index > 0 && index % perUnit === 0 ? { label: String(index / perUnit) } : {}
    return { index, left: leftMargin + tick * index, level: levelOf(index, perUnit), ...label }
  })
  return { width, leftMargin, rightMargin, ticks }
}

const FIELDS = { first: 'firstLineIndentPt', left: 'leftIndentPt', right: 'rightIndentPt' } as const

export const indentOf = (format: ParagraphFormat, marker: IndentMarker): number => format[FIELDS[marker]] ?? 0

/** Where a marker stands, in pixels of the page. */
export function indentMarkerLeft(marker: IndentMarker, format: ParagraphFormat, metrics: RulerMetrics): number {
  const { width, leftMargin, rightMargin } = metrics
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

/** Points that a way on the screen means for a marker. */
export const dragPoints = (marker: IndentMarker, pixels: number, zoom: number): number =>
  ((marker === 'right' ? -1 : 1) * pixels) / Math.max(0.25, zoom) / PX_PER_PT
