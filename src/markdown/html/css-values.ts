/*
 * Reads the borders of the four sides from the text of a style attribute. Each declaration adds
 * its value to the sides it concerns, in the order of the text; then the values of a side are
 * joined and read as one list of tokens, where a later width, style or colour replaces an earlier
 * one.
 */
import { normalizeHexColor } from '@/ui/base'

export type BorderSide = 'top' | 'right' | 'bottom' | 'left'

export interface CssBorder {
  readonly style: string
  readonly widthPt: number
  /** "#" and six upper-case digits. */
  readonly color: string
}

const sides: readonly BorderSide[] = ['top', 'right', 'bottom', 'left']
const borderStyles = new Set('none hidden dotted dashed solid double groove ridge inset outset'.split(' '))
/**
 * Fills in what a side leaves open: "border-top: 2px" alone becomes solid, 2 wide and black.
 */
const defaultBorder: CssBorder = { style: 'solid', widthPt: 1, color: '#000000' }

/** The borders that a style text gives each side. */
export function readCssBorders(styleText: string): Partial<Record<BorderSide, CssBorder>> {
  const values: Record<BorderSide, string[]> = { top: [], right: [], bottom: [], left: [] }
  // Semicolons within parentheses don't separate, so a data URL in url(…) stays whole.
  for (const declaration of styleText.split(/;(?![^(]*\))/)) {
    const colon = declaration.indexOf(':')
    const name = declaration.slice(0, colon).trim().toLowerCase()
    const value = declaration
      .slice(colon + 1)
      .replace(/!important/i, '')
      .trim()
    if (colon < 0 || !value) continue
    const side = sides.find((candidate) => name === `border-${candidate}`)
    if (side) values[side].push(value)
    else if (name === 'border') for (const each of sides) values[each].push(value)
    else if (/^border-(?:width|style|color)$/.test(name)) {
      // One to four values, as CSS deals them out.
      const [top, right = top, bottom = top, left = right] = splitValue(value)
      for (const [each, part] of [
        ['top', top],
        ['right', right],
        ['bottom', bottom],
        ['left', left],
      ] as const) {
        if (part) values[each].push(part)
      }
    }
  }
  const borders: Partial<Record<BorderSide, CssBorder>> = {}
  for (const side of sides) {
    // A side without values joins to an empty text and stays out of the result.
    const border = readBorder(values[side].join(' '))
    if (border) borders[side] = border
  }
  return borders
}

function readBorder(value: string): CssBorder | undefined {
  if (!value) return undefined
  if (/^(?:none|0)$|^0(?:px)?\s|^0px/i.test(value)) return { ...defaultBorder, style: 'none' }
  let found: Partial<CssBorder> = {}
  for (const token of splitValue(value)) {
    const width = /^([\d.]+)(?:pt|px)$/i.exec(token)
    const color = /^(?:#|rgb)/i.test(token) ? normalizeHexColor(token) : undefined
    if (borderStyles.has(token.toLowerCase())) found = { ...found, style: token.toLowerCase() }
    else if (width) found = { ...found, widthPt: Number(width[1]) }
    else if (color) found = { ...found, color }
  }
  // Width and colour found beside "none" are dropped.
  if (found.style === 'none') return { ...defaultBorder, style: 'none' }
  // Unknown tokens are passed over; if no token was known, there is no border at all.
  return Object.keys(found).length ? { ...defaultBorder, ...found } : undefined
}

/** At blanks outside parentheses. */
function splitValue(value: string): string[] {
  // "1px solid rgb(1, 2, 3)" gives three parts, as the blanks in the colour don't split it.
  return value.match(/(?:[^\s(]|\([^)]*\))+/g) ?? []
}
