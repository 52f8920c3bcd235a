import { presetColor } from '@/graphics/colour'
import type { CellBorder } from '@/word/model'

/**
 * Six capital hexadecimal digits, as documents write colours; nothing for other notations and what can't be seen. Faint
 * colours are mixed with the white of the page. Black by its name is what pages say that leave the colour to the reader.
 */
export function parseCssColorHex(value: string): string | undefined {
  const text = value.trim()
  const [, short, long] = /^#(?:([\da-f]{3})|([\da-f]{6}))$/i.exec(text) ?? []
  if (short)
    return [...short]
      .map((digit) => digit + digit)
      .join('')
      .toUpperCase()
  if (long) return long.toUpperCase()
  const found = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)(?:[\s,/]+([\d.]+)(%?))?\s*\)$/i.exec(text)
  const [red, green, blue, given = '1', percent] = found?.slice(1) ?? []
  const opacity = Math.min(1, Number(given) / (percent ? 100 : 1))
  if (red === undefined && !/^black$/i.test(text)) return presetColor(text)
  if (red === undefined || opacity === 0) return undefined
  return [red, green!, blue!]
    .map((channel) =>
      Math.round(255 + (Math.min(255, Number(channel)) - 255) * opacity)
        .toString(16)
        .padStart(2, '0'),
    )
    .join('')
    .toUpperCase()
}

const STYLES = ['double', 'dashed', 'dotted'] as const

export function parseCssBorder(value: string): CellBorder | undefined {
  const text = value.trim().toLowerCase()
  if (/(^|\s)(none|hidden)(\s|$)/.test(text)) return { style: 'none' }
  const style = STYLES.find((name) => text.includes(name)) ?? (text.includes('solid') ? 'single' : undefined)
  if (!style) return undefined
  const [, width, unit] = /([\d.]+)(px|pt)/.exec(text) ?? []
  const color = parseCssColorHex(/#[\da-f]{3,8}|rgba?\([^)]*\)/.exec(text)?.[0] ?? '')
  return {
    style,
    ...(width && { widthPt: Number(width) * (unit === 'px' ? 0.75 : 1) }),
    ...(color && { color }),
  }
}

/** Points of a CSS length; a bare number counts as points. */
export function cssLengthPt(value: string): number | undefined {
  const [, number, unit] = /^\s*([\d.]+)\s*(px|pt)?\s*$/i.exec(value) ?? []
  return number ? Number(number) * (unit?.toLowerCase() === 'px' ? 0.75 : 1) : undefined
}
