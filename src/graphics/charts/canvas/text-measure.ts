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
