/*
 * Decides whether a paragraph is simple enough for the browser to hyphenate, and finds where the
 * browser would then end its lines. The first function joins the text nodes into one candidate and
 * gives up at the first thing that a single font, size and language can't express. The second sets
 * that candidate in a hidden box and reads the line ends back from the rectangles of the drawn
 * characters. Results are kept in the shared measurement state, so they go when fonts make it
 * forget.
 */
import { expandFontFamilyStack } from '@/text/fonts'
import {
  type ParagraphBlock,
  type ParagraphFormat,
  resolveRunTextFormat,
  type TextFormat,
  type WordStyle,
} from '@/word/model'
import type { LayoutPiece } from '../piece'
import { pointsToPx } from '../rules/lengths'
import { kerningMode } from '../rules/line-metrics'
import { resolveFontSlots } from '../rules/text-runs'
import { measurementState, remember } from './measurement-state'
import { probe } from './text-width'

/** A paragraph whose words the page may hyphenate: text of one font and language, and nothing else. */
export interface HyphenationCandidate {
  readonly text: string
  readonly language: string
  readonly family: string
  readonly sizePt: number
  readonly kerning: 'normal' | 'none'
}

/**
 * Tabs, no-break spaces and soft hyphens fall outside these ranges, so one of them anywhere rules
 * out the whole paragraph.
 */
const PLAIN = /^[\u0020-\u007e\u00c0-\u024f\u2010-\u201f]*$/

export function autoHyphenationText(
  paragraph: LayoutPiece<ParagraphBlock>,
  styles: readonly WordStyle[],
  format: ParagraphFormat,
  textFormat: TextFormat,
): HyphenationCandidate | undefined {
  const isExempt = format.__suppressAutoHyphens || format.rightToLeft || paragraph.numbering || paragraph.generatedList
  const isPart = paragraph.__layoutContinuation || paragraph.__layoutParagraphContinues
  if (isExempt || isPart || paragraph.markRevision) return undefined
  let found: HyphenationCandidate | undefined
  for (const node of paragraph.children) {
    if (node.type !== 'text' || (node.sourceType && node.sourceType !== 'text')) return undefined
    // Skipped before its format is looked at, so an empty bold run doesn't disqualify the plain
    // text around it.
    if (node.text === '') continue
    const run = resolveRunTextFormat(styles, node.format, textFormat)
    const language = run.language?.trim().toLowerCase()
    const hasEffects =
      run.hidden || run.bold || run.italic || run.allCaps || run.smallCaps || run.superscript || run.subscript
    const isSpread = run.baselineOffsetPt || run.characterSpacingPt || (run.characterScalePercent ?? 100) !== 100
    if (!language || hasEffects || isSpread || !PLAIN.test(node.text)) return undefined
    const next: HyphenationCandidate = {
      text: (found?.text ?? '') + node.text,
      language,
      family: resolveFontSlots(run, textFormat).ascii,
      sizePt: run.fontSizePt ?? 10,
      kerning: kerningMode(run, textFormat),
    }
    // Comparing with the candidate so far is enough: when neighbours agree all along, the last run
    // agrees with the first. A 10 pt run after a 12 pt one ends the search with nothing.
    const isSame =
      !found || (['language', 'family', 'sizePt', 'kerning'] as const).every((key) => found![key] === next[key])
    if (!isSame) return undefined
    found = next
  }
  // Four letters in a row are the least: "a an the" gives nothing, "a word" is a candidate. A
  // paragraph with no text ends here too, as nothing was found.
  return found && /\p{L}{4}/u.test(found.text) ? found : undefined
}

/** Where the page ends the lines of a text whose words it hyphenates; nothing when it hyphenates none of them. */
export function hyphenatedLineEnds(
  { text, language, family, sizePt, kerning }: HyphenationCandidate,
  width: number,
  firstWidth: number,
): readonly number[] | undefined {
  if (typeof document === 'undefined' || !document.body) return undefined
  const { hyphenation } = measurementState()
  const key = JSON.stringify([text, language, family, sizePt, kerning, width, firstWidth])
  const known = hyphenation.get(key)
  // An empty list is a remembered answer as well: hyphenation changes nothing for this text. It
  // must not be taken for a missing entry, or such texts would be laid out again on every call.
  if (known) return known.length > 0 ? known : undefined
  const box = document.createElement('div')
  box.style.cssText =
    'position: fixed; visibility: hidden; white-space: pre-wrap; overflow-wrap: anywhere; hyphens: auto'
  box.lang = language
  box.style.font = `${pointsToPx(sizePt)}px ${expandFontFamilyStack(family)}`
  box.style.fontKerning = kerning
  box.style.fontVariantLigatures = 'none'
  box.style.width = `${width}px`
  // Leaves the first line its own room: with a width of 400 and a first width of 380 the indent is
  // 20. A wider first line gets a negative indent.
  box.style.textIndent = `${width - firstWidth}px`
  box.textContent = text
  const ends = probe(box, (element) => {
    const hyphenated = drawnLineEnds(element, text.length)
    // The same box is laid out a second time without automatic hyphens. Equal line ends mean that
    // hyphenation made no difference, which is stored as an empty list.
    element.style.hyphens = 'manual'
    const plain = drawnLineEnds(element, text.length)
    return String(hyphenated) === String(plain) ? [] : hyphenated
  })
  remember(hyphenation, key, ends, 128)
  return ends.length > 0 ? ends : undefined
}

/**
 * Gives the offset behind the last character of each line. The box must hold a single text node,
 * and the text must not be empty, as offsets are set in the first child and the last character is
 * read first.
 */
function drawnLineEnds(box: HTMLElement, length: number): number[] {
  const range = document.createRange()
  const topAt = (offset: number): number => {
    range.setStart(box.firstChild!, offset)
    range.setEnd(box.firstChild!, offset + 1)
    return [...range.getClientRects()].at(-1)?.top ?? 0
  }
  const ends: number[] = []
  const last = topAt(length - 1)
  for (let start = 0; topAt(start) < last; start = ends.at(-1)!) {
    const top = topAt(start)
    let [low, high] = [start + 1, length - 1]
    // Searches for the first character that stands lower than the start of the line. With eleven
    // characters of which the first six share a top, the search narrows from 1–10 to 6. Beginning
    // one behind the start makes every line at least one character long, so the outer loop moves
    // on.
    while (low < high) {
      const middle = (low + high) >> 1
      if (topAt(middle) > top) high = middle
      else low = middle + 1
    }
    ends.push(low)
  }
  // The last line has no lower one to be found by, so its end is added here; a text of one line
  // gives just its length.
  return [...ends, length]
}
