import { splitNumberFormatSections } from './sections'

/** What stands for itself: quoted words, brackets, and the sign after "\", "_" or "*". The last of them may be open. */
const FIXED = /"[^"]*"?|\[[^\]]*\]|[\\_*][^]?/gu

/** Marks of half a day, powers of ten, and the usual look. */
const SIGNS = /AM\/PM|A\/P|E[+-]|General|G(?=\/通用格式)/i
const LETTERS = String.raw`[A-Za-z\u00C0-\u024F]+`
const IN_DATES = new RegExp(`(${SIGNS.source})|${LETTERS}`, 'gi')
/** Units such as "km/h" are one word. */
const IN_NUMBERS = new RegExp(`(${SIGNS.source})|${LETTERS}(?:/${LETTERS})*`, 'gi')

/** Other programs refuse more than three digits behind seconds. */
const FINER_THAN_THOUSANDTHS = /(?<=s[.,]000)0+/gi

const known = new Map<string, string>()

/**
 * A number format as somebody types it, such as `0 kg` or `d de mmmm`, in the form that every program reads: words stand in
 * quotes, and what was opened is closed. Others refuse a whole workbook for less.
 */
export function completeFormatCode(code: string): string {
  let complete = known.get(code)
  if (complete === undefined) {
    complete = splitNumberFormatSections(code).map(completeSection).join(';') || 'General'
    if (known.size > 1000) known.clear()
    known.set(code, complete)
  }
  return complete
}

function completeSection(section: string): string {
  // Fractions of seconds are the only digits in dates.
  const plain = section.replace(FIXED, (fixed) => (/^\[[hms]+\]$/i.test(fixed) ? fixed[1]! : ' '))
  const isNumber = /[0#?]/.test(plain.replace(/s[.,]0+/gi, 's'))
  const quoted = (text: string) =>
    isNumber
      ? text.replace(IN_NUMBERS, (part, sign) => (sign ? part : `"${part}"`))
      : text.replace(IN_DATES, (part, sign) => (sign ? part : inDate(part))).replace(FINER_THAN_THOUSANDTHS, '')
  let [text, from] = ['', 0]
  for (const { 0: fixed, index } of section.matchAll(FIXED)) {
    const isOpen = fixed.length === 1 || (fixed[0] === '"' && !fixed.endsWith('"'))
    text += quoted(section.slice(from, index)) + (!isOpen ? fixed : fixed.length > 1 ? `${fixed}"` : '')
    from = index + fixed.length
  }
  return text + quoted(section.slice(from)).replace('[', String.raw`\[`)
}

/** The letters of days and times mean something alone and in twos, but not within other words. */
function inDate(word: string): string {
  if (/^de$/i.test(word)) return `"${word}"`
  if (/^[dmyhsebag]+$/i.test(word)) return word
  return /([dmyhs])\1/i.test(word) ? word.replace(/[^dmyhsebag]+/gi, '"$&"') : `"${word}"`
}
