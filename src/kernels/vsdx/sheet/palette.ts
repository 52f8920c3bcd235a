import { hexColor } from './theme'

/** The colours that cells name by number where the drawing has no table of its own. */
export const DEFAULT_COLORS: readonly string[] = [
  '#000000',
  '#ffffff',
  '#ff0000',
  '#00ff00',
  '#0000ff',
  '#ffff00',
  '#ff00ff',
  '#00ffff',
  '#800000',
  '#008000',
  '#000080',
  '#808000',
  '#800080',
  '#008080',
  '#c0c0c0',
  '#e6e6e6',
  '#cdcdcd',
  '#b3b3b3',
  '#9a9a9a',
  '#808080',
  '#666666',
  '#4d4d4d',
  '#333333',
  '#1a1a1a',
]

/** A cell's colour as a CSS text; nothing for "Themed" and for anything that is no colour. */
export function cellColor(value: string | undefined, table: readonly (string | undefined)[]): string | undefined {
  if (value === undefined) return undefined
  if (/^#[\da-f]{6}$/i.test(value)) return value.toLowerCase()
  const channels = /^RGB\((\d+),\s*(\d+),\s*(\d+)\)$/i.exec(value)
  if (channels) return hexColor(channels.slice(1).map((one) => Number(one) / 255))
  if (!/^\d+$/.test(value)) return undefined
  return table[Number(value)] ?? DEFAULT_COLORS[Number(value)]
}

const NAMED: Readonly<Record<string, string>> = {
  black: '#000000',
  white: '#ffffff',
  red: '#ff0000',
  green: '#008000',
  blue: '#0000ff',
  yellow: '#ffff00',
  gray: '#808080',
  grey: '#808080',
  silver: '#c0c0c0',
  maroon: '#800000',
  navy: '#000080',
  purple: '#800080',
  teal: '#008080',
  olive: '#808000',
  lime: '#00ff00',
  aqua: '#00ffff',
  cyan: '#00ffff',
  fuchsia: '#ff00ff',
  magenta: '#ff00ff',
  orange: '#ffa500',
}

export const isNoPaint = (color: string | undefined): boolean => /^(none|transparent)$/i.test(color ?? '')

/** A CSS colour as files write it, with its own opacity. What isn't understood is black, as on a canvas. */
export function parseCssColor(text: string): { readonly color: string; readonly opacity: number } {
  const plain = text.trim().toLowerCase()
  const digits = /^#([\da-f]{3,8})$/.exec(plain)?.[1]
  if (digits && digits.length !== 5 && digits.length !== 7) {
    const full = digits.length < 6 ? digits.replace(/./g, '$&$&') : digits
    return { color: `#${full.slice(0, 6)}`, opacity: full.length === 8 ? parseInt(full.slice(6), 16) / 255 : 1 }
  }
  const channels = /^rgba?\(([^)]*)\)$/
    .exec(plain)?.[1]
    ?.split(/[\s,/]+/)
    .filter(Boolean)
  if (channels && channels.length >= 3) {
    const share = (one: string, full: number) => (one.endsWith('%') ? parseFloat(one) / 100 : parseFloat(one) / full)
    const [r, g, b, opacity] = channels
    return {
      color: hexColor([r!, g!, b!].map((one) => share(one, 255) || 0)),
      opacity: opacity === undefined ? 1 : Math.min(1, Math.max(0, share(opacity, 1) || 0)),
    }
  }
  return { color: NAMED[plain] ?? '#000000', opacity: 1 }
}
