const UNITS: Readonly<Record<string, number>> = { pt: 96 / 72, px: 1, in: 96, cm: 96 / 2.54, mm: 96 / 25.4 }

/** A CSS length in pixels; a bare number is pixels. Percentages count only with the length that they are parts of. */
export function lengthPx(value: string | number | undefined, percentBase?: number): number | undefined {
  if (typeof value === 'number') return Number.isFinite(value) ? value : undefined
  const parts = /^\s*(-?\d*\.?\d+)(pt|px|in|cm|mm|%)?\s*$/.exec(value ?? '')
  if (!parts) return undefined
  const amount = Number(parts[1])
  if (parts[2] === '%') return percentBase === undefined ? undefined : (amount * percentBase) / 100
  return amount * (parts[2] ? UNITS[parts[2]]! : 1)
}

export const cssLengthPx = (value: string | number | undefined, fallback = 0): number => lengthPx(value) ?? fallback

export const isPercentage = (value: string | number | undefined): boolean =>
  typeof value === 'string' && /^\s*[\d.]+%\s*$/.test(value)

export const pointsToPx = (points: number | undefined): number => ((points ?? 0) * 96) / 72
