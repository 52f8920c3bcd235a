import { splitNumberFormatSections, tokenizeNumberFormatSection } from './sections'

/** Literal runs, which hold no digits, and single characters. */
const PIECES = /"[^"]*"?|\[[^\]]*\]?|[\\_*][^]|[^]/g
const isPlaceholder = (piece: string | undefined) => piece === '0' || piece === '#' || piece === '?'

/**
 * A number format with one decimal place more or less; nothing when there is none to add or take. `shown` is the text of
 * the selected cell, from which the General format takes its places.
 */
export function stepFormatDecimals(code: string, step: 1 | -1, shown: string): string | undefined {
  if (!code || /^general$/i.test(code)) {
    if (!/\d/.test(shown)) return undefined
    const places = (shown.split(/e/i)[0]!.split('.')[1] ?? '').replace(/\D/g, '').length + step
    if (places < 0) return undefined
    return places ? `0.${'0'.repeat(places)}` : '0'
  }
  const sections = splitNumberFormatSections(code)
  if (sections.some((section) => tokenizeNumberFormatSection(section).isDate)) return undefined
  const stepped = sections.map((section) => stepSection(section, step)).join(';')
  return stepped === sections.join(';') ? undefined : stepped
}

function stepSection(section: string, step: 1 | -1): string {
  const pieces = section.match(PIECES) ?? []
  if (!pieces.some((piece) => piece === '0' || piece === '#')) return section
  const exponent = pieces.findIndex((piece, index) => /^e$/i.test(piece) && /^[+-]$/.test(pieces[index + 1] ?? ''))
  const end = exponent < 0 ? pieces.length : exponent
  const point = pieces.slice(0, end).indexOf('.')
  if (point >= 0) {
    let last = point
    while (isPlaceholder(pieces[last + 1])) last++
    if (step > 0) pieces.splice(last + 1, 0, '0')
    else if (last - point > 1) pieces.splice(last, 1)
    else pieces.splice(point, last - point + 1)
  } else if (step > 0) {
    const last = pieces.slice(0, end).findLastIndex(isPlaceholder)
    if (last >= 0) pieces.splice(last + 1, 0, '.', '0')
  }
  return pieces.join('')
}

/** The code of whole numbers with two decimal places; nothing for all other codes, and for whole thousands. */
export function withTwoDecimals(code: string): string | undefined {
  const { tokens, isDate, isGeneral } = tokenizeNumberFormatSection(splitNumberFormatSections(code)[0] ?? '')
  const kinds = tokens.map(({ kind }) => kind)
  const last = kinds.lastIndexOf('digit')
  const isWhole = last >= 0 && kinds[last + 1] !== 'comma' && !isDate && !isGeneral
  if (!isWhole || kinds.some((kind) => kind === 'point' || kind === 'slash' || kind === 'exponent')) return undefined
  return stepFormatDecimals(stepFormatDecimals(code, 1, '') ?? code, 1, '')
}
