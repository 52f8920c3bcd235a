import type { TextFormat } from '../records/format'

/** The colours of the highlighter, by the names that files give them. */
export const HIGHLIGHTS: Readonly<Record<string, string>> = {
  black: '000000',
  blue: '0000FF',
  cyan: '00FFFF',
  darkBlue: '000080',
  darkCyan: '008080',
  darkGray: '808080',
  darkGreen: '008000',
  darkMagenta: '800080',
  darkRed: '800000',
  darkYellow: '808000',
  green: '00FF00',
  lightGray: 'C0C0C0',
  magenta: 'FF00FF',
  red: 'FF0000',
  white: 'FFFFFF',
  yellow: 'FFFF00',
}

const HIGHLIGHTS_BY_NAME = new Map(Object.entries(HIGHLIGHTS).map(([name, color]) => [name.toLowerCase(), `#${color}`]))

/** A colour of the model in CSS; nothing for automatic ones and for what could be more than a colour. */
export function colorCss(color: string | undefined): string | undefined {
  const text = color?.trim() ?? ''
  if (text === '' || /^(?:auto|none)$/i.test(text)) return undefined
  if (/^(?:[\da-f]{3,4}|[\da-f]{6}|[\da-f]{8})$/i.test(text)) return `#${text}`
  return /^(?:#[\da-f]{3,8}|[a-z]+|(?:rgb|hsl)a?\([\d\s.,%/]+\)|var\(--[\w-]+\))$/i.test(text) ? text : undefined
}

/** What is behind the letters of a run. Highlighters aren't always called as CSS calls their colours. */
export const textGround = ({ highlight, shading }: Pick<TextFormat, 'highlight' | 'shading'>): string | undefined =>
  HIGHLIGHTS_BY_NAME.get(highlight?.trim().toLowerCase() ?? '') ?? colorCss(highlight) ?? colorCss(shading)

/** How bright a colour looks, up to 255. Nothing where it isn't known. */
export function brightnessOf(color: string | undefined): number | undefined {
  const digits = /^#?([\da-f]{6})$/i.exec(color?.trim() ?? '')?.[1]
  if (!digits) return undefined
  const [red = 0, green = 0, blue = 0] = [0, 2, 4].map((at) => Number.parseInt(digits.slice(at, at + 2), 16))
  return 0.299 * red + 0.587 * green + 0.114 * blue
}

/** The colour of text that leaves it to the page: white on dark grounds. Nothing where the ground isn't known. */
export function contrastingTextColor(ground: string | undefined): string | undefined {
  const brightness = brightnessOf(ground)
  return brightness === undefined ? undefined : brightness < 59.765625 ? '#ffffff' : '#000000'
}
