import { typedDecimal } from '@/text/numbers'

const INCH = 96

export const inches = (pixels: number): number => Math.round((pixels / INCH) * 1000) / 1000
/** What a field shows that is empty while there is no one length. */
export const inchesOrNone = (pixels: number | undefined): number | '' => (pixels === undefined ? '' : inches(pixels))
export const points = (pixels: number): number => Math.round(pixels * 75) / 100
export const pixelsFromPoints = (typed: number): number => typed / 0.75

/** The number that somebody typed, within its limits; nothing for what isn't one. */
export function numberIn(text: string, { min = -Infinity, max = Infinity } = {}): number | undefined {
  const value = typedDecimal(text)
  return text.trim() === '' || !Number.isFinite(value) ? undefined : Math.min(max, Math.max(min, value))
}

/** Inches that somebody typed, in pixels. */
export function pixelsFrom(
  text: string,
  limits?: { readonly min?: number; readonly max?: number },
): number | undefined {
  const typed = numberIn(text, limits)
  return typed === undefined ? undefined : typed * INCH
}
