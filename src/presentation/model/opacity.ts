import type { PptxElement, PptxPaint } from './element'

/** The share of a CSS colour that doesn't show through, as this program writes colours. */
export const alphaOf = (css: string | undefined): number | undefined => {
  if (!css || css === 'none' || css === 'transparent') return undefined
  const alpha = /^rgba\((?:[^,]+,){3}\s*([\d.]+)\s*\)$/.exec(css)?.[1]
  return alpha === undefined ? 1 : Number(alpha)
}

/** From 0, invisible, to 1. Files keep it in the colours of a shape and among the effects of a picture. */
export function opacityOf(element: PptxElement): number {
  if (element.type === 'image') return element.imageEffects?.opacity ?? 1
  const { fill, fillGradient, fillImage, line } = element as PptxPaint
  const colors = fillGradient ? alphaOf(fillGradient.stops[0]?.color) : alphaOf(fill)
  const painted = fillImage ? (fillImage.effects?.opacity ?? 1) : colors
  return (element.opacity ?? 1) * (painted ?? alphaOf(line?.color) ?? 1)
}

/** Films and the frames of tables, charts and the like have no place for it in the file. */
export const hasOpacity = ({ type }: Pick<PptxElement, 'type'>): boolean =>
  type === 'text' || type === 'shape' || type === 'image'
