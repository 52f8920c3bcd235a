import type { CellBorder } from '@/word/model'

/** Six capital hexadecimal digits, as documents write colours; nothing for names and other notations. */
export function parseCssColorHex(value: string): string | undefined {
  const text = value.trim()
  const [, short, long] = /^#(?:([\da-f]{3})|([\da-f]{6}))$/i.exec(text) ?? []
  if (short)
    return [...short]
      .map((digit) => digit + digit)
      .join('')
      .toUpperCase()
  if (long) return long.toUpperCase()
  const channels = /^rgba?\(\s*([\d.]+)[\s,]+([\d.]+)[\s,]+([\d.]+)(?:[\s,/]+[\d.]+%?)?\s*\)$/i.exec(text)?.slice(1)
  return channels
    ?.map((channel) =>
      Math.min(255, Math.round(Number(channel)))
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
