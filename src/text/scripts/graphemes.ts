/** Characters that always stand alone: no marks, joiners, jamo, surrogates or carriage returns among them. */
const PLAIN =
  /^[\t\n\x20-\x7E\u00A0-\u00A8\u00AA-\u00AC\u00AF-\u02FF\u0370-\u0482\u048A-\u058F\u05D0-\u05EA\u060C\u061B\u061F\u0621-\u064A\u0660-\u066D\u0671-\u06D3\u200E\u200F\u2010-\u2027\u2030-\u203B\u3001-\u3029\u3041-\u3096\u30A0-\u30FF\u3400-\u4DBF\u4E00-\u9FFF\uAC00-\uD7A3\uFF01-\uFF9D]*$/

/** Gives the letter beside it the shape that it has within a word, and has none of its own. */
export const JOINER = '\u200d'

let segmenter: Intl.Segmenter | undefined

/** The characters of a text as readers see them, in order. */
export function splitGraphemes(text: string): string[] {
  if (text.length < 2) return text === '' ? [] : [text]
  if (PLAIN.test(text)) return text.split('')
  if (typeof Intl.Segmenter !== 'function') return [text]
  segmenter ??= new Intl.Segmenter(undefined, { granularity: 'grapheme' })
  return Array.from(segmenter.segment(text), ({ segment }) => segment)
}
