import { chartCanvasShortLabel } from './series-values'

/** Points. */
export interface TextExtent {
  readonly width: number
  readonly inkHeight: number
  readonly lineHeight: number
}

/** The widest and highest of some texts, in points. */
export type TextMeasure = (texts: readonly string[], sizePt: number, family?: string) => TextExtent

/** What texts need roughly, where nothing can draw them. */
export const estimateText: TextMeasure = (texts, sizePt) => ({
  width: Math.max(0, ...texts.map(({ length }) => length)) * 0.55 * sizePt,
  inkHeight: 0.72 * sizePt,
  lineHeight: 1.12 * sizePt,
})

export const toPixels = (points: number): number => (points * 4) / 3
export const toPoints = (pixels: number): number => (pixels * 3) / 4

export interface ChartFont {
  /** Pixels. */
  readonly size: number
  readonly family?: string
}

/** The width of the widest text, in pixels. */
export const widthOfTexts = (measure: TextMeasure, texts: readonly string[], { size, family }: ChartFont): number =>
  toPixels(measure(texts, toPoints(size), family).width)

/** As much of a text as there is room for. */
export function fittedText(measure: TextMeasure, text: string, room: number, font: ChartFont): string {
  const width = widthOfTexts(measure, [text], font)
  if (width <= room) return text
  let length = Math.floor((text.length * room) / width)
  // Its first letters may be wider than the others.
  while (length > 2 && widthOfTexts(measure, [chartCanvasShortLabel(text, length)], font) > room) length--
  return chartCanvasShortLabel(text, length)
}
