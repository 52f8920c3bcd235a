import {
  type Channels,
  changeColor,
  cssOfChannels,
  opaque,
  type PptxTheme,
  THEME_COLOR_TRANSFORMS,
  themeColorDigits,
} from '@/presentation/model'
import { numberOf, shareOf, type XmlElement } from '../xml/element'

/** A colour as it is painted, and the theme colour that it came from. */
export interface Color {
  readonly css: string
  readonly ref?: string
}

/** Colours by name: a theme, seen through a colour map. */
export interface Palette {
  readonly theme: PptxTheme
  /** Whether names such as "tx1" mean the same here as in the deck's theme. */
  readonly isUsual: boolean
  readonly slotOf: (name: string) => string
}

const PRESETS: Readonly<Record<string, string>> = {
  black: '000000',
  white: 'FFFFFF',
  red: 'FF0000',
  green: '008000',
  lime: '00FF00',
  blue: '0000FF',
  yellow: 'FFFF00',
  cyan: '00FFFF',
  aqua: '00FFFF',
  magenta: 'FF00FF',
  fuchsia: 'FF00FF',
  gray: '808080',
  grey: '808080',
  silver: 'C0C0C0',
  maroon: '800000',
  navy: '000080',
  olive: '808000',
  purple: '800080',
  teal: '008080',
  orange: 'FFA500',
  pink: 'FFC0CB',
  brown: 'A52A2A',
  gold: 'FFD700',
  darkBlue: '00008B',
  dkBlue: '00008B',
  darkGreen: '006400',
  dkGreen: '006400',
  darkRed: '8B0000',
  dkRed: '8B0000',
  darkGray: 'A9A9A9',
  dkGray: 'A9A9A9',
  lightGray: 'D3D3D3',
  ltGray: 'D3D3D3',
  lightBlue: 'ADD8E6',
  ltBlue: 'ADD8E6',
  lightGreen: '90EE90',
  ltGreen: '90EE90',
  lightYellow: 'FFFFE0',
  ltYellow: 'FFFFE0',
}

const KINDS: ReadonlySet<string> = new Set([
  'a:srgbClr',
  'a:schemeClr',
  'a:sysClr',
  'a:prstClr',
  'a:scrgbClr',
  'a:hslClr',
])

export const isColor = ({ name }: XmlElement): boolean => KINDS.has(name)

const gamma = (linear: number) => (linear <= 0.0031308 ? linear * 12.92 : 1.055 * linear ** (1 / 2.4) - 0.055) * 255

/** The colour in a fill, line or effect. `placeholder` stands for the colour with which a style is used. */
export function readColor(parent: XmlElement | undefined, palette: Palette, placeholder?: Color): Color | undefined {
  for (const element of parent?.children ?? []) if (isColor(element)) return resolve(element, palette, placeholder)
  return undefined
}

const transforms: ReadonlySet<string> = new Set(THEME_COLOR_TRANSFORMS)

function resolve(element: XmlElement, palette: Palette, placeholder: Color | undefined): Color | undefined {
  const { val = '' } = element.attributes
  let color: Channels | undefined
  let ref: string | undefined
  switch (element.name) {
    case 'a:schemeClr':
      if (val === 'phClr') {
        if (!placeholder) return undefined
        color = channelsOf(placeholder.css)
        ref = placeholder.ref
      } else {
        const name = palette.isUsual ? val : palette.slotOf(val)
        color = opaque(themeColorDigits(palette.theme, name))
        ref = `theme:${name}`
      }
      break
    case 'a:srgbClr':
      color = opaque(val)
      break
    case 'a:sysClr':
      color = opaque(
        element.attributes.lastClr ?? (val.startsWith('window') && val !== 'windowText' ? 'FFFFFF' : '000000'),
      )
      break
    case 'a:prstClr':
      color = opaque(PRESETS[val] ?? '000000')
      break
    case 'a:scrgbClr': {
      const { r, g, b } = element.attributes
      const channel = (text: string | undefined) => gamma(Math.min(1, Math.max(0, shareOf(text) ?? 0)))
      color = { rgb: [channel(r), channel(g), channel(b)], alpha: 1 }
      break
    }
    default: {
      const { hue, sat, lum } = element.attributes
      const red = opaque('FF0000')
      color = changeColor(
        changeColor(changeColor(red, 'hueOff', (numberOf(hue) ?? 0) / 60_000), 'sat', shareOf(sat) ?? 0),
        'lum',
        shareOf(lum) ?? 0,
      )
    }
  }
  for (const change of element.children) {
    const name = change.name.slice(2)
    const text = change.attributes.val
    const amount = name === 'hueOff' ? (numberOf(text) ?? 0) / 60_000 : (shareOf(text) ?? 1)
    color = changeColor(color, name, amount)
    if (ref) ref = transforms.has(name) ? `${ref}+${name}${Math.round(amount * 100_000) / 1000}` : undefined
  }
  const css = cssOfChannels(color)
  return ref ? { css, ref } : { css }
}

/** Reads a CSS colour as this kernel writes it. */
export function channelsOf(css: string): Channels {
  const match = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)(?:[\s,/]+([\d.]+%?))?\s*\)$/.exec(css.trim())
  if (match) {
    const [, red, green, blue, alpha] = match
    return {
      rgb: [Number(red), Number(green), Number(blue)],
      alpha: alpha === undefined ? 1 : alpha.endsWith('%') ? Number(alpha.slice(0, -1)) / 100 : Number(alpha),
    }
  }
  const digits = css.trim().replace(/^#/, '')
  if (/^[\da-f]{3,4}$/i.test(digits)) return channelsOf([...digits].map((digit) => digit + digit).join(''))
  if (/^[\da-f]{8}$/i.test(digits)) {
    return { ...opaque(digits.slice(0, 6)), alpha: parseInt(digits.slice(6), 16) / 255 }
  }
  return opaque(PRESETS[digits] ?? digits)
}
