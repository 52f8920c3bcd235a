/*
 * Measures texts with a canvas that all calls share, or estimates them where the page has none.
 * Sizes come in and go out in points, while the canvas works in pixels.
 */
import { estimateText, type TextMeasure, toPixels, toPoints } from '../canvas/text-measure'

/** What office programs write charts with, and behind the font that a document asks for. */
const FALLBACK_FONTS = 'Calibri, Carlito, Arial, "Liberation Sans", system-ui, "Noto Sans CJK SC", sans-serif'

/**
 * The quotes keep a name with spaces or commas one family.
 */
export const fontFamilies = (family?: string): string =>
  family ? `${JSON.stringify(family)}, ${FALLBACK_FONTS}` : FALLBACK_FONTS

let context: CanvasRenderingContext2D | null | undefined

export const measureText: TextMeasure = (texts, sizePt, family) => {
  context ??= document.createElement('canvas').getContext('2d')
  if (!context) return estimateText(texts, sizePt, family)
  // The context is shared, so the font has to be set before anything is measured.
  context.font = `${toPixels(sizePt)}px ${fontFamilies(family)}`
  let width = 0
  let inkHeight = 0
  for (const text of texts) {
    const metrics = context.measureText(text)
    // The widest text counts, not the sum.
    width = Math.max(width, metrics.width)
    inkHeight = Math.max(inkHeight, metrics.actualBoundingBoxAscent + metrics.actualBoundingBoxDescent)
  }
  const { fontBoundingBoxAscent, fontBoundingBoxDescent } = context.measureText('0')
  // Where the font's box is zero or unknown, a line of 12 pt gets 13.44.
  const lineHeight = toPoints(fontBoundingBoxAscent + fontBoundingBoxDescent) || 1.12 * sizePt
  return { width: toPoints(width), inkHeight: toPoints(inkHeight), lineHeight }
}
