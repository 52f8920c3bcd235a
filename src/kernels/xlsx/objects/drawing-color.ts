import { THEME_COLOR_ORDER, tinted } from '../styles/color'
import { numberOf, type XmlNode } from '../package/xml-tree'
import type { WorkbookTheme } from '@/spreadsheet/session/model'

const SCHEME: Readonly<Record<string, (typeof THEME_COLOR_ORDER)[number]>> = {
  bg1: 'light1',
  lt1: 'light1',
  tx1: 'dark1',
  dk1: 'dark1',
  bg2: 'light2',
  lt2: 'light2',
  tx2: 'dark2',
  dk2: 'dark2',
  accent1: 'accent1',
  accent2: 'accent2',
  accent3: 'accent3',
  accent4: 'accent4',
  accent5: 'accent5',
  accent6: 'accent6',
  hlink: 'hyperlink',
  folHlink: 'followedHyperlink',
}

/** Six digits of a theme colour, such as that of "accent2". */
export const schemeColorOf = (theme: WorkbookTheme, name: string): string | undefined =>
  theme.colors[SCHEME[name] ?? 'dark1']?.slice(1)

const PRESETS: Readonly<Record<string, string>> = {
  black: '#000000',
  white: '#FFFFFF',
  red: '#FF0000',
  green: '#008000',
  blue: '#0000FF',
  yellow: '#FFFF00',
  gray: '#808080',
  orange: '#FFA500',
}

export interface DrawingColor {
  readonly color: string
  /** 0 to 1. */
  readonly opacity?: number
}

/** Reads the colour in a fill or line, such as `<a:schemeClr val="accent1"><a:lumMod val="75000"/></a:schemeClr>`. */
export function readDrawingColor(parent: XmlNode | undefined, theme: WorkbookTheme): DrawingColor | undefined {
  for (const node of parent?.children ?? []) {
    const { val = '', lastClr } = node.attributes
    const base =
      node.name === 'a:srgbClr'
        ? `#${val.toUpperCase()}`
        : node.name === 'a:sysClr'
          ? `#${(lastClr ?? (val === 'window' ? 'FFFFFF' : '000000')).toUpperCase()}`
          : node.name === 'a:schemeClr'
            ? theme.colors[SCHEME[val] ?? 'dark1']
            : node.name === 'a:prstClr'
              ? (PRESETS[val] ?? '#000000')
              : undefined
    if (!base || !/^#[0-9A-F]{6}$/i.test(base)) continue
    let color = base
    let opacity: number | undefined
    let modulation = 1
    let offset = 0
    for (const { name, attributes } of node.children) {
      const amount = (numberOf(attributes.val) ?? 0) / 100_000
      if (name === 'a:alpha') opacity = amount
      else if (name === 'a:lumMod') modulation = amount
      else if (name === 'a:lumOff') offset = amount
      else if (name === 'a:shade') color = tinted(color, amount - 1)
      else if (name === 'a:tint') color = tinted(color, 1 - amount)
    }
    // Lightness times a part, plus another: what tints say too.
    if (offset > 0) color = tinted(color, offset)
    else if (modulation < 1) color = tinted(color, modulation - 1)
    return { color, ...(opacity !== undefined && opacity < 1 ? { opacity } : {}) }
  }
  return undefined
}

export function writeDrawingColor(color: string, opacity?: number): string {
  const alpha = opacity !== undefined && opacity < 1 ? `<a:alpha val="${Math.round(opacity * 100_000)}"/>` : ''
  const value = color.replace('#', '').toUpperCase()
  return alpha ? `<a:srgbClr val="${value}">${alpha}</a:srgbClr>` : `<a:srgbClr val="${value}"/>`
}
