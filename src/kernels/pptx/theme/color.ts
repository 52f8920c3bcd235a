import {
  type Channels,
  colorChangeAmount,
  cssOfChannels,
  drawingColorOf,
  isDrawingColor,
  opaque,
  presetColor,
} from '@/graphics/colour'
import { type PptxTheme, THEME_COLOR_TRANSFORMS, themeColorDigits } from '@/presentation/model'
import type { XmlElement } from '../xml/element'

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

/** The colour in a fill, line or effect. `placeholder` stands for the colour with which a style is used. */
export function readColor(parent: XmlElement | undefined, palette: Palette, placeholder?: Color): Color | undefined {
  for (const element of parent?.children ?? [])
    if (isDrawingColor(element)) return resolve(element, palette, placeholder)
  return undefined
}

const transforms: ReadonlySet<string> = new Set(THEME_COLOR_TRANSFORMS)

function resolve(element: XmlElement, palette: Palette, placeholder: Color | undefined): Color | undefined {
  let ref: string | undefined
  const color = drawingColorOf(element, (name) => {
    if (name === 'phClr') {
      ref = placeholder?.ref
      return placeholder && channelsOf(placeholder.css)
    }
    const slot = palette.isUsual ? name : palette.slotOf(name)
    ref = `theme:${slot}`
    return themeColorDigits(palette.theme, slot)
  })
  if (!color) return undefined
  for (const change of ref ? element.children : []) {
    const name = change.name.slice(2)
    const percent = Math.round(colorChangeAmount(change) * 100_000) / 1000
    // Diagrams name changes that change nothing.
    if (percent === 0 && name.endsWith('Off')) continue
    ref = ref && transforms.has(name) ? `${ref}+${name}${percent}` : undefined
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
  return opaque(presetColor(digits) ?? digits)
}
