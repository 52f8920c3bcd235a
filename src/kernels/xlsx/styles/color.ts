import type { ColorSource, WorkbookTheme } from '@/spreadsheet/session/model'
import type { XmlNode } from '../package/xml-tree'

/** What a file's colours mean: its theme, and its own palette if it has one. */
export interface Palette {
  readonly theme: WorkbookTheme
  readonly indexed: readonly string[]
}

export interface ResolvedColor {
  readonly color: string
  readonly source?: ColorSource
}

const BASIC = ['000000', 'FFFFFF', 'FF0000', '00FF00', '0000FF', 'FFFF00', 'FF00FF', '00FFFF']

/** The palette of files without one of their own: the first eight colours stand there twice. */
export const DEFAULT_INDEXED_COLORS: readonly string[] = [
  ...BASIC,
  ...BASIC,
  ...(
    '800000 008000 000080 808000 800080 008080 C0C0C0 808080 9999FF 993366 FFFFCC CCFFFF 660066 FF8080 0066CC CCCCFF ' +
    '000080 FF00FF FFFF00 00FFFF 800080 800000 008080 0000FF 00CCFF CCFFFF CCFFCC FFFF99 99CCFF FF99CC CC99FF FFCC99 ' +
    '3366FF 33CCCC 99CC00 FFCC00 FF9900 FF6600 666699 969696 003366 339966 003300 333300 993300 993366 333399 333333'
  ).split(' '),
].map((color) => `#${color}`)

/** The order in which files number a theme's colours. */
export const THEME_COLOR_ORDER = [
  'light1',
  'dark1',
  'light2',
  'dark2',
  'accent1',
  'accent2',
  'accent3',
  'accent4',
  'accent5',
  'accent6',
  'hyperlink',
  'followedHyperlink',
] as const

/** The system's own colours: 64 is for text and lines, 65 for the ground. */
const SYSTEM_COLORS: Readonly<Record<number, string>> = { 64: '#000000', 65: '#FFFFFF', 81: '#000000' }

/** Reads a colour element such as `<color theme="1" tint="0.5"/>`. */
export function readColor(node: XmlNode | undefined, palette: Palette): ResolvedColor | undefined {
  if (!node) return undefined
  const { rgb, theme, indexed, auto, tint } = node.attributes
  if (rgb) {
    const color = `#${rgb.slice(-6).toUpperCase()}`
    return /^#[0-9A-F]{6}$/.test(color) ? { color: tint ? tinted(color, Number(tint)) : color } : undefined
  }
  const source: ColorSource | undefined =
    theme !== undefined
      ? { theme: Number(theme), ...(Number(tint) ? { tint: Number(tint) } : {}) }
      : indexed !== undefined
        ? { indexed: Number(indexed) }
        : auto === '1' || auto === 'true'
          ? { auto: true }
          : undefined
  return source && { color: colorOf(source, palette) ?? '#000000', source }
}

/** What a colour's source gives now; undefined when it names nothing. */
export function colorOf(source: ColorSource, { theme, indexed }: Palette): string | undefined {
  if (typeof source.theme === 'number') {
    const name = THEME_COLOR_ORDER[source.theme]
    return name && tinted(theme.colors[name], typeof source.tint === 'number' ? source.tint : 0)
  }
  if (typeof source.indexed === 'number') return indexed[source.indexed] ?? SYSTEM_COLORS[source.indexed]
  return source.auto ? '#000000' : undefined
}

/** A colour element, by its source where it has one. */
export function writeColor(name: string, color: string | undefined, source: ColorSource | undefined): string {
  if (source && typeof source.theme === 'number') {
    return `<${name} theme="${source.theme}"${typeof source.tint === 'number' ? ` tint="${source.tint}"` : ''}/>`
  }
  if (source && typeof source.indexed === 'number') return `<${name} indexed="${source.indexed}"/>`
  if (source?.auto) return `<${name} auto="1"/>`
  return color ? `<${name} rgb="FF${color.replace('#', '').toUpperCase()}"/>` : ''
}

/** Lighter (above 0) or darker (below 0), by the lightness of the colour. */
export function tinted(color: string, tint: number): string {
  if (!tint) return color
  const [red, green, blue] = [1, 3, 5].map((at) => Number.parseInt(color.slice(at, at + 2), 16) / 255) as [
    number,
    number,
    number,
  ]
  const most = Math.max(red, green, blue)
  const least = Math.min(red, green, blue)
  const lightness = (most + least) / 2
  const range = most - least
  const saturation = range === 0 ? 0 : range / (lightness > 0.5 ? 2 - most - least : most + least)
  let hue = 0
  if (range) {
    if (most === red) hue = (green - blue) / range + (green < blue ? 6 : 0)
    else if (most === green) hue = (blue - red) / range + 2
    else hue = (red - green) / range + 4
  }
  const amount = Math.min(Math.max(tint, -1), 1)
  const wanted = amount < 0 ? lightness * (1 + amount) : lightness * (1 - amount) + amount
  const chroma = (1 - Math.abs(2 * wanted - 1)) * saturation
  const channel = (shift: number) => {
    const part = (hue + shift) % 6
    const value = wanted - chroma / 2 + chroma * Math.min(Math.max(Math.abs(part - 3) - 1, 0), 1)
    return Math.round(value * 255)
      .toString(16)
      .toUpperCase()
      .padStart(2, '0')
  }
  return `#${channel(0)}${channel(4)}${channel(2)}`
}
