const [apostrophes, quotationMarks] = [`['\u2018\u2019]`, `["\u201c\u201d\u201e]`]

/** Arabic and Hebrew letters, without the stroke that only makes a word longer. */
const LETTER = /(?=\p{L})(?!\u0640)[\p{Script=Arabic}\p{Script=Hebrew}]/gu
/** Turkish has an "i" whose capital keeps the dot, and one without it. */
const DOTTED: Readonly<Record<string, string>> = { i: '[iİ]', İ: '[İi]', I: '[Iı]' }
const ALEFS = '\u0627\u0622\u0623\u0625\u0671'

/**
 * The pattern that finds words as they stand, for all searches, with the flag "u". Editors set straight marks as printers do
 * while one writes: who looks for a word types the straight one again. Arabic and Hebrew words are found with the vowels
 * that few people write.
 */
export const patternOfWords = (words: string, matchCase = false): string =>
  words
    .replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')
    .replace(/[iIİ]/g, (letter) => (matchCase ? letter : DOTTED[letter]!))
    .replace(/['\u2018\u2019]/g, apostrophes)
    .replace(/["\u201c\u201d\u201e]/g, quotationMarks)
    .replace(LETTER, (letter) => `${ALEFS.includes(letter) ? `[${ALEFS}]` : letter}[\\p{M}\u0640]*`)

/** What tells whether a text has these words, for lists that one searches; without words, all have them. */
export function textWith(words: string): (text: string | undefined) => boolean {
  const pattern = new RegExp(patternOfWords(words.trim()), 'iu')
  return (text = '') => pattern.test(text)
}
