import { unspacedWordAt, wholeWordAt } from '@/text/scripts'
import {
  inlineOffsetOf,
  isUnderlined,
  noteReferencesOf,
  type ParagraphBlock,
  paragraphText,
  writtenAround,
} from '@/word/model'
import { nextGraphemeBoundary, previousGraphemeBoundary } from '../mapping/character-boundaries'

type Kind = 'word' | 'space' | 'punctuation'

const kindOf = (piece: string): Kind =>
  /[\p{L}\p{N}_]/u.test(piece) ? 'word' : /\s/.test(piece) ? 'space' : 'punctuation'

/** The word, run of spaces or run of punctuation at an offset. Just after a word is still in it. */
export function wordRangeAt(text: string, offset: number): { readonly start: number; readonly end: number } {
  if (text === '') return { start: 0, end: 0 }
  let at = Math.max(0, Math.min(offset, text.length - 1))
  if (at > 0 && /\s/.test(text[at]!) && !/\s/.test(text[at - 1]!)) at--
  const from = at > 0 && /[\uDC00-\uDFFF]/.test(text[at]!) ? at - 1 : at
  let end = nextGraphemeBoundary(text, from)
  const kind = kindOf(text.slice(from, end))
  let start = from
  while (start > 0) {
    const previous = previousGraphemeBoundary(text, start)
    if (kindOf(text.slice(previous, start)) !== kind) break
    start = previous
  }
  while (end < text.length) {
    const next = nextGraphemeBoundary(text, end)
    if (kindOf(text.slice(end, next)) !== kind) break
    end = next
  }
  if (kind !== 'word') return { start, end }
  const word = unspacedWordAt(text.slice(start, end), from - start)
  return { start: start + word.start, end: start + word.end }
}

/**
 * What a double click on a character means, or a key that goes by words: like browsers, they take numbers with their
 * points and words with their apostrophes. A line of underscores to write on is no part of the word beside it.
 */
export function pressedWordAt(text: string, offset: number): { readonly start: number; readonly end: number } {
  const part = wordRangeAt(text, offset)
  const word = wholeWordAt(text, part.start) ?? part
  for (const { index, 0: piece } of text.slice(word.start, word.end).matchAll(/_{3,}|.+?(?=_{3}|$)/gsu)) {
    const start = word.start + index
    const end = start + piece.length
    if (offset < end || end === word.end) return { start, end }
  }
  return word
}

/** The blank to fill in that a character belongs to: underlined tabs or spaces, more than the one between two words. */
export function blankAround(
  paragraph: ParagraphBlock,
  character: number,
): { readonly start: number; readonly end: number } | undefined {
  const text = paragraphText(paragraph)
  const isBlank = (at: number) => {
    if (at < 0 || !/\s/.test(text[at] ?? '')) return false
    const [written] = writtenAround(paragraph.children, at + 1)
    return isUnderlined(written?.format)
  }
  if (!isBlank(character)) return undefined
  let [start, end] = [character, character + 1]
  while (isBlank(start - 1)) start--
  while (isBlank(end)) end++
  return end - start > 1 || text[start] === '\t' ? { start, end } : undefined
}

/** The blank to fill in that a space touches: whoever presses between its label and the blank doesn't mean the space. */
export function blankBeside(paragraph: ParagraphBlock, space: number): ReturnType<typeof blankAround> {
  if (!/\s/.test(paragraphText(paragraph)[space] ?? '')) return undefined
  return blankAround(paragraph, space - 1) ?? blankAround(paragraph, space + 1)
}

/** A pressed word without the marks of notes: the browser takes their numbers for its letters. */
export function withoutNotes(paragraph: ParagraphBlock, start: number, end: number): readonly [number, number] {
  const notes = noteReferencesOf(paragraph).map(({ id }) => inlineOffsetOf(paragraph.children, id))
  while (end - start > 1 && notes.includes(end - 1)) end--
  while (end - start > 1 && notes.includes(start)) start++
  return [start, end]
}

/** Where a jump by words goes: to the beginning of the word before. */
export function previousWordBoundary(text: string, offset: number): number {
  let at = Math.min(offset, text.length)
  while (at > 0 && /\s/.test(text[at - 1]!)) at--
  return at === 0 ? 0 : pressedWordAt(text, at - 1).start
}

/** To the beginning of the next word. */
export function nextWordBoundary(text: string, offset: number): number {
  if (offset >= text.length) return text.length
  let at = /\s/.test(text[offset]!) ? offset : Math.max(offset + 1, pressedWordAt(text, offset).end)
  while (at < text.length && /\s/.test(text[at]!)) at++
  return at
}
