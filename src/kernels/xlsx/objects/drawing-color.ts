/*
 * Translates between the colour elements of DrawingML and the model's form, a hex string with an
 * opacity beside it. Reading resolves theme names against the workbook's theme; writing gives
 * plain sRGB markup, so a colour that is written anew no longer follows the theme.
 */
import { drawingColorOf, hexOfChannels, isDrawingColor } from '@/graphics/colour'
import type { WorkbookTheme } from '@/spreadsheet/session/model'
import type { XmlNode } from '../package/xml-tree'
import type { THEME_COLOR_ORDER } from '../styles/color'

/**
 * A name outside this table resolves to dark1, so an unknown scheme colour still gives one of the
 * theme's colours.
 */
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

export interface DrawingColor {
  readonly color: string
  /** 0 to 1. */
  readonly opacity?: number
}

/** Reads the colour in a fill or line, such as `<a:schemeClr val="accent1"><a:lumMod val="75000"/></a:schemeClr>`. */
export function readDrawingColor(parent: XmlNode | undefined, theme: WorkbookTheme): DrawingColor | undefined {
  const element = parent?.children.find(isDrawingColor)
  const color = element && drawingColorOf(element, (name) => schemeColorOf(theme, name))
  if (!color) return undefined
  // Opacity is left out at an alpha of 1 or more, and a negative alpha counts as 0.
  return { color: `#${hexOfChannels(color)}`, ...(color.alpha < 1 ? { opacity: Math.max(0, color.alpha) } : {}) }
}

export function writeDrawingColor(color: string, opacity?: number): string {
  // An opacity of 0.25 becomes 25000; undefined and 1 write no alpha element.
  const alpha = opacity !== undefined && opacity < 1 ? `<a:alpha val="${Math.round(opacity * 100_000)}"/>` : ''
  const value = color.replace('#', '').toUpperCase()
  return alpha ? `<a:srgbClr val="${value}">${alpha}</a:srgbClr>` : `<a:srgbClr val="${value}"/>`
}
