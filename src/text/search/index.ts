import { narrow, widen } from '@/text/scripts'

/** Arabic and Hebrew letters, without the stroke that only makes a word longer. */
const LETTER = /(?=\p{L})(?!\u0640)[\p{Script=Arabic}\p{Script=Hebrew}]/u
/** Turkish has an "i" whose capital keeps the dot, and one without it. */
const DOTTED: Readonly<Record<string, string>> = { i: 'iİ', İ: 'İi', I: 'Iı' }
/** Characters of which people type one for all. */
const ALIKE = ["'\u2018\u2019", '"\u201c\u201d\u201e', '-\u2011', '\u0627\u0622\u0623\u0625\u0671']

/** Narrow katakana, of which those with a voice mark are two characters, by the usual ones. */
const NARROW_KANA = new Map(
  Array.from({ length: 0xff9e - 0xff61 }, (_, index) => String.fromCharCode(0xff61 + index)).flatMap((kana) =>
    [kana, `${kana}\uff9e`, `${kana}\uff9f`].flatMap((narrowKana) => {
      const usual = narrowKana.normalize('NFKC')
      return usual.length === 1 ? [[usual, narrowKana] as const] : []
    }),
  ),
)

const escaped = (text: string) => text.replace(/[\\^$.*+?()[\]{}|/]/g, '\\$&')

function patternOfCharacter(character: string, matchCase: boolean): string {
  const narrowKana = NARROW_KANA.get(character)
  if (narrowKana) return `(?:${character}|${narrowKana})`
  const plain = narrow(character)
  const own = (!matchCase && DOTTED[plain]) || ALIKE.find((group) => group.includes(plain)) || plain
  const wide = widen(plain)
  const all = wide === plain ? own : own + wide
  const pattern = all === plain ? escaped(plain) : `[${all.replace(/[\\\]^-]/g, '\\$&')}]`
  return LETTER.test(plain) ? `${pattern}[\\p{M}\u0640]*` : pattern
}

/**
 * The pattern that finds words as they stand, for all searches, with the flag "u". Editors set straight marks as printers do
 * while one writes: who looks for a word types the straight one again. Arabic and Hebrew words are found with the vowels
 * that few people write, and letters, digits and signs of input methods in each width.
 */
export const patternOfWords = (words: string, matchCase = false): string =>
  Array.from(
    words.replace(/[\uff61-\uff9d][\uff9e\uff9f]?/g, (kana) => kana.normalize('NFKC')),
    (character) => patternOfCharacter(character, matchCase),
  ).join('')

/** What tells whether a text has these words, for lists that one searches; without words, all have them. */
export function textWith(words: string): (text: string | undefined) => boolean {
  const pattern = new RegExp(patternOfWords(words.trim()), 'iu')
  return (text = '') => pattern.test(text)
}
