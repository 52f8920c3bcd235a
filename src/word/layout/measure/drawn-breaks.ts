import { isAmongIdeographs, segmentCjkText } from '../rules/line-units'
import { remember } from './measurement-state'
import { probe } from './text-width'

/** The last words asked for. Their breaks don't depend on a font. */
const known = new Map<string, readonly number[]>()
const MOST = 4096

/** Lines so far apart that letters of another font never seem to stand on the next one. */
const LINE = 200
const STYLE = `all: initial; position: fixed; visibility: hidden; width: 0; white-space: pre-wrap; font: 10px/${LINE}px sans-serif`

/** Behind a question mark in an address, text is drawn so that its line goes on. */
const KEPT = /\?(?=[\p{L}\p{N}])/u

/**
 * Where the page itself may end a line within a text without spaces, by the rules and dictionaries of all scripts. Nothing
 * where there is no page.
 */
function drawnBreaks(word: string): readonly number[] | undefined {
  const found = known.get(word)
  if (found) return found
  if (typeof document === 'undefined' || !document.body) return undefined
  const box = document.createElement('span')
  box.style.cssText = STYLE
  box.textContent = word
  const ends = probe(box, ({ firstChild }) => {
    const range = document.createRange()
    const lineAt = (offset: number): number | undefined => {
      range.setStart(firstChild!, offset)
      range.setEnd(firstChild!, offset + 1)
      return [...range.getClientRects()].at(-1)?.top
    }
    const breaks: number[] = []
    let last = lineAt(0) ?? 0
    for (let offset = 1; offset < word.length; offset++) {
      const top = lineAt(offset) ?? last
      if (top > last + LINE / 2) breaks.push(offset)
      last = Math.max(last, top)
    }
    return breaks.filter((end) => !KEPT.test(word.slice(end - 1, end + 2)))
  })
  return remember(known, word, ends, MOST)
}

const LETTERS = String.raw`(?:(?![\p{Script=Thai}\p{Script=Lao}\p{Script=Khmer}\p{Script=Myanmar}])[\p{L}\p{N}\p{M}])+`
/** Words with marks around them, or single ones between their letters. Lines end behind their hyphens only. */
const PLAIN_WORD = new RegExp(
  String.raw`^\p{Ps}*["'\p{Pi}]?(?:${LETTERS}(?:[.,:;'’&_@=+]${LETTERS})*|[A-Za-z\d]+(?:[-\u2010\u2013.,:;'’/&@=+][A-Za-z\d]+)*)?["'\p{Pe}\p{Pf}!?.,:;]*$`,
  'u',
)
const HYPHENS = /(?<=[\p{L}\p{N}])[-\u2010\u2013](?=[\p{L}\p{N}])/gu
const HAS_HYPHEN = /[-\u2010\u2013]/

/** The offsets behind which a line may end within a word. */
function breaksWithin(word: string): readonly number[] {
  const isPlain = PLAIN_WORD.test(word)
  if (isPlain && !HAS_HYPHEN.test(word)) return NO_BREAKS
  const drawn = isPlain ? undefined : drawnBreaks(word)
  return drawn ?? Array.from(word.matchAll(HYPHENS), ({ index }) => index + 1)
}
const NO_BREAKS: readonly number[] = []

/** The units of a text between which a line may end, as the page breaks it. `keepsWords`: as for `segmentCjkText`. */
export function lineUnits(text: string, keepsWords = false): string[] {
  const pieces = isAmongIdeographs(text)
    ? segmentCjkText(text, keepsWords)
    : text.split(/( +|[\t\n\r])/).filter(Boolean)
  return pieces.flatMap((piece) => {
    const breaks = isAmongIdeographs(piece) ? NO_BREAKS : breaksWithin(piece)
    return breaks.length > 0 ? [0, ...breaks].map((start, index) => piece.slice(start, breaks[index])) : piece
  })
}
