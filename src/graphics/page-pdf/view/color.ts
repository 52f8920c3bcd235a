/**
 * Turns computed colour strings into a six-digit hex and a separate alpha, with undefined for what
 * is transparent or can't be parsed. Results are kept by their exact text, undefined ones too, so
 * the parser runs once for each distinct string.
 */
export interface Color {
  readonly hex: string
  readonly alpha: number
}

const byte = (value: number) =>
  Math.round(Math.min(255, Math.max(0, value)))
    .toString(16)
    .padStart(2, '0')

const colors = new Map<string, Color | undefined>()

/** A computed colour; nothing for one that can't be seen. */
export function readColor(value: string): Color | undefined {
  if (!colors.has(value)) colors.set(value, parseColor(value))
  return colors.get(value)
}

function parseColor(value: string): Color | undefined {
  const [, name, inside] = /^(rgba?|color)\(([^)]*)\)$/.exec(value.trim()) ?? []
  if (!name || inside === undefined) return undefined
  const parts = inside.split(/[\s,/]+/).filter(Boolean)
  // "color(srgb 0.5 0 0 / 0.4)" is what mixed colours compute to.
  const isFraction = name === 'color'
  const numbers = (isFraction ? parts.slice(1) : parts).map((part) =>
    part.endsWith('%') ? parseFloat(part) / 100 : Number(part),
  )
  const [red = 0, green = 0, blue = 0, alpha = 1] = numbers
  // Negated so that an alpha of NaN fails like zero does.
  if (!(alpha > 0) || numbers.some((number) => !Number.isFinite(number))) return undefined
  const factor = isFraction ? 255 : 1
  // "color(srgb 0.5 0 0 / 0.4)" gives 127.5, rounded to 128: "#800000" with alpha 0.4.
  return { hex: `#${[red, green, blue].map((channel) => byte(channel * factor)).join('')}`, alpha: Math.min(1, alpha) }
}
