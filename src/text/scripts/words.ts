/** Letters of scripts that put no space between words. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u

const LETTER = new RegExp(String.raw`^(?!${UNSPACED.source})[\p{L}\p{M}\p{N}]$`, 'u')

/** Whether this is one letter or digit of a script that puts spaces between words. */
export const isSpacedLetter = (character: string): boolean => LETTER.test(character)

let segmenter: Intl.Segmenter | undefined

/**
 * The word around the letter at an offset of a text without spaces and punctuation marks. Chinese, Japanese and Thai
 * words are told by a dictionary; where the device has none, the whole text is one word.
 */
export function unspacedWordAt(text: string, offset: number): { readonly start: number; readonly end: number } {
  const whole = { start: 0, end: text.length }
  if (!UNSPACED.test(text) || typeof Intl.Segmenter !== 'function') return whole
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  const found = segmenter.segment(text).containing(offset)
  return found ? { start: found.index, end: found.index + found.segment.length } : whole
}
