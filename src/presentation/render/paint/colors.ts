/**
 * Reads CSS colours into numeric channels, shifts them towards white or black, and writes them
 * back as rgba(). Text that can't be read gives undefined, which mixedColor answers by handing its
 * input back unchanged. The check for painted colours compares the text alone and parses nothing.
 */
export interface ParsedColor {
  readonly r: number
  readonly g: number
  readonly b: number
  /** 0 to 1. */
  readonly a: number
}

const NAMED: Readonly<Record<string, string>> = {
  black: '#000000',
  white: '#ffffff',
  red: '#ff0000',
  lime: '#00ff00',
  green: '#008000',
  blue: '#0000ff',
  yellow: '#ffff00',
  gray: '#808080',
  grey: '#808080',
  orange: '#ffa500',
  transparent: '#00000000',
}

const channel = (value: number) => Math.max(0, Math.min(255, value))

/** Hexadecimal forms, rgb() and rgba(), and the commonest names. */
export function parseCssColor(text: string | undefined): ParsedColor | undefined {
  const trimmed = text?.trim() ?? ''
  // The own-property check keeps words like "constructor" from finding something inherited.
  const color = Object.hasOwn(NAMED, trimmed.toLowerCase()) ? NAMED[trimmed.toLowerCase()]! : trimmed
  const hex = /^#([\da-f]{3}|[\da-f]{6}|[\da-f]{8})$/i.exec(color)?.[1]
  if (hex) {
    // Short forms double each digit, so "#f80" reads as "ff8800". With eight digits the last pair
    // is the alpha: 80 gives 128 / 255, about 0.5.
    const digits = hex.length === 3 ? [...hex].map((digit) => digit + digit).join('') : hex
    const part = (at: number) => Number.parseInt(digits.slice(at, at + 2), 16)
    return { r: part(0), g: part(2), b: part(4), a: digits.length === 8 ? part(6) / 255 : 1 }
  }
  const parts = /^rgba?\(([^()]*)\)$/i
    .exec(color)?.[1]
    ?.split(/[\s,/]+/)
    .filter(Boolean)
  if (!parts || parts.length < 3) return undefined
  const [r, g, b, a = 1] = parts.map((part) => (part.endsWith('%') ? Number.parseFloat(part) / 100 : Number(part)))
  // One unreadable channel rejects the whole colour, while an unreadable alpha merely counts as
  // opaque.
  if (![r, g, b].every(Number.isFinite)) return undefined
  return { r: channel(r!), g: channel(g!), b: channel(b!), a: Number.isFinite(a) ? Math.max(0, Math.min(1, a)) : 1 }
}

export const cssColor = ({ r, g, b, a }: ParsedColor): string => `rgba(${r}, ${g}, ${b}, ${a})`

/** The colour moved towards white or black by a part of the way; what is no plain colour stays. */
export function mixedColor(color: string, target: 'white' | 'black', factor: number): string {
  const parsed = parseCssColor(color)
  if (!parsed) return color
  const to = target === 'white' ? 255 : 0
  // Factor 0 keeps the value and 1 reaches the target: 100 halfway to white is 100 + 155 * 0.5 =
  // 177.5.
  const mix = (value: number) => Math.round((value + (to - value) * factor) * 100) / 100
  return cssColor({ r: mix(parsed.r), g: mix(parsed.g), b: mix(parsed.b), a: parsed.a })
}

export const isPainted = (color: string | undefined): color is string =>
  color !== undefined && color !== '' && color !== 'none' && color !== 'transparent'
