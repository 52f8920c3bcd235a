import { typedDecimal } from '@/text/numbers'

/** The number that somebody typed, within its limits; nothing for what isn't one. */
export function numberIn(text: string, { min = -Infinity, max = Infinity } = {}): number | undefined {
  const value = typedDecimal(text)
  return text.trim() === '' || !Number.isFinite(value) ? undefined : Math.min(max, Math.max(min, value))
}

const CENTIMETRE = 96 / 2.54

export const centimetres = (pixels: number): number => Math.round((pixels / CENTIMETRE) * 100) / 100
export const pixelsOf = (typed: number): number => typed * CENTIMETRE
