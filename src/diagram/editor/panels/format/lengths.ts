const CENTIMETRE = 96 / 2.54

export const centimetres = (pixels: number): number => Math.round((pixels / CENTIMETRE) * 100) / 100
export const points = (pixels: number): number => Math.round(pixels * 75) / 100
export const pixelsFromPoints = (typed: number): number => typed / 0.75

/** The number that somebody typed, within its limits; nothing for what isn't one. */
export function numberIn(text: string, { min = -Infinity, max = Infinity } = {}): number | undefined {
  const typed = text.trim().replace(',', '.')
  const value = Number(typed)
  return typed === '' || !Number.isFinite(value) ? undefined : Math.min(max, Math.max(min, value))
}

/** Centimetres that somebody typed, in pixels. */
export function pixelsFrom(
  text: string,
  limits?: { readonly min?: number; readonly max?: number },
): number | undefined {
  const typed = numberIn(text, limits)
  return typed === undefined ? undefined : typed * CENTIMETRE
}
