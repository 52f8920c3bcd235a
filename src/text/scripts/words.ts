/** Letters that join, share their shapes and differ by dots. No room between them can be changed. */
export const JOINED_LETTERS = /\p{Script=Arabic}|\p{Script=Syriac}|\p{Script=Nko}/u

/** Letters of scripts that put no space between words. */
const UNSPACED =
  /[\p{Script=Han}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}]/u

const LETTER = new RegExp(String.raw`^(?!${UNSPACED.source})[\p{L}\p{M}\p{N}]$`, 'u')

/** Whether this is one letter or digit of a script that puts spaces between words. */
export const isSpacedLetter = (character: string): boolean => LETTER.test(character)

/** Whether a word goes on over a place between two letters. */
export const isWithinWord = (text: string, offset: number): boolean =>
  /^[\p{L}\p{M}\p{N}]{2}$/u.test(text.slice(Math.max(0, offset - 1), offset + 1))

interface WordRange {
  readonly start: number
  readonly end: number
}

let segmenter: Intl.Segmenter | undefined

/** Katakana write foreign words, few of which are in a browser's dictionary: it takes them to pieces. */
const KATAKANA = /[\u30A1-\u30FA\u30FC-\u30FF\u31F0-\u31FF\uFF66-\uFF9F]/

function loanwordAt(text: string, offset: number): WordRange | undefined {
  const isPart = (at: number) => KATAKANA.test(text.charAt(at))
  if (!isPart(offset)) return undefined
  let [start, end] = [offset, offset + 1]
  while (isPart(start - 1)) start--
  while (isPart(end)) end++
  return { start, end }
}

/** The piece around an offset by the rules for all languages; nothing where the device has none. */
function segmentAt(text: string, offset: number): (WordRange & { readonly isWord: boolean }) | undefined {
  const loanword = loanwordAt(text, offset)
  if (loanword) return { ...loanword, isWord: true }
  if (typeof Intl.Segmenter !== 'function') return undefined
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'word' })
  const found = segmenter.segment(text).containing(offset)
  return found && { start: found.index, end: found.index + found.segment.length, isWord: found.isWordLike === true }
}

/**
 * The word around the letter at an offset of a text without spaces and punctuation marks. Chinese, Japanese and Thai
 * words are told by a dictionary; where the device has none, the whole text is one word.
 */
export function unspacedWordAt(text: string, offset: number): WordRange {
  const { start, end } = (UNSPACED.test(text) && segmentAt(text, offset)) || { start: 0, end: text.length }
  return { start, end }
}

/** The word of a letter as browsers select it, with the marks within: "don't" and "2.85" are one. */
export function wholeWordAt(text: string, offset: number): WordRange | undefined {
  const found = segmentAt(text, offset)
  return found?.isWord ? { start: found.start, end: found.end } : undefined
}
