import { DEFAULT_LOCALE_SETTINGS } from './locale'
import { regionOf } from './region'

/** The letters that stand for parts of dates and times where they aren't "d", "m", "y", "h" and "s". */
const DATE_LETTERS: Readonly<Record<string, Readonly<Record<string, string>>>> = {
  de: { t: 'd', j: 'y' },
  fr: { j: 'd', a: 'y' },
  it: { g: 'd', a: 'y' },
  es: { a: 'y' },
  pt: { a: 'y' },
  nl: { j: 'y' },
  pl: { r: 'y' },
  cs: { r: 'y' },
  sk: { r: 'y' },
  sv: { å: 'y', t: 'h' },
  da: { å: 'y', t: 'h' },
  nb: { å: 'y', t: 'h' },
  no: { å: 'y', t: 'h' },
  fi: { p: 'd', k: 'm', v: 'y', t: 'h' },
  el: { η: 'd', μ: 'm', ε: 'y' },
  ru: { д: 'd', м: 'm', г: 'y', ч: 'h', с: 's' },
  uk: { д: 'd', м: 'm', р: 'y', г: 'h', с: 's' },
  tr: { g: 'd', a: 'm' },
}

/** Parts of a code that are shown as they stand, and the marks of half a day. */
const FIXED = /"[^"]*"?|\[[^\]]*\]?|[\\_*].|AM\/PM|A\/P/gi

/** "#.##0", "0.000,00" and "0,00". */
const COMMA_DECIMALS = /\.##0|\..*,[0?]|^[0#?]+,[0?]+$/

/** As in "# ##0". */
const BLANK_GROUP = /(?<=[#0])\s(?=[#0]{3}(?![#0]))/g

const rewrite = (code: string, change: (part: string) => string) => {
  let [text, from] = ['', 0]
  for (const { 0: fixed, index } of code.matchAll(FIXED)) {
    text += change(code.slice(from, index)) + fixed
    from = index + fixed.length
  }
  return text + change(code.slice(from))
}

/**
 * A number format as somebody of a region types it, such as "TT.MM.JJJJ" or "#.##0,00" in German, as files write it.
 * Codes that are written so already stay as they are.
 */
export function neutralFormatCode(code: string, locale = DEFAULT_LOCALE_SETTINGS.locale): string {
  if (/^standard$/i.test(code)) return 'General'
  const plain = code.replace(FIXED, '')
  if (/[0#?]/.test(plain)) {
    const { decimalSeparator, groupSeparator } = regionOf(locale)
    if (decimalSeparator !== ',') return code
    const withPoints = (part: string) => (groupSeparator === ' ' ? part.replace(BLANK_GROUP, '.') : part)
    const isRegional = withPoints(plain)
      .match(/[0#?.,]+/g)!
      .some((digits) => COMMA_DECIMALS.test(digits))
    if (!isRegional) return code
    return rewrite(code, (part) => withPoints(part).replace(/[.,]/g, (sign) => (sign === ',' ? '.' : ',')))
  }
  const letters = DATE_LETTERS[locale.slice(0, 2).toLowerCase()]
  if (!letters) return code
  return rewrite(code, (part) =>
    part.replace(/\p{L}+/gu, (word) => {
      const neutral = Array.from(word, (letter) => letters[letter.toLowerCase()] ?? letter).join('')
      return /^[dmyhs]+$/i.test(neutral) ? neutral : word
    }),
  )
}
