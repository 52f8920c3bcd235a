/*
 * Finds places where a line should rather end in paragraphs that mix Latin and ideographs, and
 * plans the line ends from them. Two finders test the paragraph against narrow conditions and give
 * candidates as offsets into `text`, or undefined when it isn't their case. The planner takes such
 * candidates, asks its caller through callbacks what has room, and returns undefined when no
 * candidate was used.
 */
import {
  lineHeightRule,
  type ParagraphBlock,
  type ParagraphFormat,
  resolveRunTextFormat,
  revisionChildrenForView,
  type TextFormat,
  type TextNode,
  type WordStyle,
} from '@/word/model'
import { isTimesFamily } from './line-metrics'
import {
  BREAK_SENSITIVE,
  IDEOGRAPH,
  insertedRevisionText,
  isHyphenatedPlainParagraph,
  isSpacedIdeographText,
  joined,
  LATIN_HYPHEN,
  plainTextRuns,
  soleTextRuns,
} from './line-units'
import { resolveFontSlots } from './text-runs'

/** A line may end at `end` when what stands before `fit` has room in it. */
export interface BreakCandidate {
  /**
   * Where the next line starts. For spaces this lies behind them and `fit` before them, so spaces
   * at a line's end need no room: in "ab 中" the space gives end 3 and fit 2.
   */
  readonly end: number
  readonly fit: number
}

/**
 * Whether something changes the letters' size, place, width or case, or hides them. A missing
 * scale counts as 100 percent.
 */
const hasEffects = (format: TextFormat): boolean =>
  !!(
    format.hidden ||
    format.superscript ||
    format.subscript ||
    format.baselineOffsetPt ||
    format.characterSpacingPt ||
    format.allCaps ||
    format.smallCaps
  ) || (format.characterScalePercent ?? 100) !== 100

interface Formats {
  readonly paragraphFormat: ParagraphFormat
  readonly textFormat: TextFormat
}

const isLeft = ({ alignment, rightToLeft }: ParagraphFormat): boolean =>
  !rightToLeft && (alignment === undefined || alignment === 'left')

/** Ideographs among Latin words, drawn in a Latin font: lines end at spaces and hyphens. */
export function alphanumericHyphenBreaks(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  { paragraphFormat, textFormat }: Formats,
  text: string,
  view: string,
): BreakCandidate[] | undefined {
  const { generatedList, markRevision, propertyRevision, numbering, children } = paragraph
  const startsWithDigits = /^[0-9]+-[A-Za-z]/.test(text)
  const rule = lineHeightRule(paragraph, paragraphFormat)
  // An explicit rule passes only as "at least". Without one the spacing must be single, except for
  // text such as "12-AB", where digits, a hyphen and a letter come first.
  const isSingle = rule ? rule.rule === 'atLeast' : (paragraphFormat.lineSpacing ?? 1) === 1 || startsWithDigits
  if (generatedList || markRevision || propertyRevision || !isLeft(paragraphFormat) || !isSingle) return undefined
  if (!IDEOGRAPH.test(text) || BREAK_SENSITIVE.test(text)) return undefined

  const inserted = insertedRevisionText(children, (revision) => revisionChildrenForView(revision, view))
  const isList = !!paragraphFormat.listType || !!numbering
  const isHyphenated =
    !isList && LATIN_HYPHEN.test(text) && (inserted !== undefined || isHyphenatedPlainParagraph(paragraph))
  if (!isHyphenated && !isSpacedIdeographText(text)) return undefined
  const runs = plainTextRuns(children) ?? (isHyphenated ? inserted : undefined)
  // The runs must spell exactly `text`, or the offsets found below would point to other letters.
  if (!runs || joined(runs) !== text) return undefined
  const isTimes = (run: TextNode) => {
    const format = resolveRunTextFormat(styles, run.format, textFormat)
    const family = resolveFontSlots(format, textFormat).eastAsia
    // The East Asian font matters only for runs that hold ideographs; the bar on symbols and
    // effects holds for the others too.
    return run.sourceType !== 'symbol' && !hasEffects(format) && (!IDEOGRAPH.test(run.text) || isTimesFamily(family))
  }
  if (!runs.every(isTimes)) return undefined

  // A hyphen is seen and needs room itself, so its fit equals its end. In "AB-12 中" the hyphen
  // gives end 3 and fit 3, the space end 6 and fit 5.
  const found = [...text.matchAll(/(?<=[A-Za-z0-9])[-\u2010\u2013](?=[A-Za-z0-9])| +/g)].map(({ 0: match, index }) => {
    const end = index + match.length
    return { end, fit: match.startsWith(' ') ? index : end }
  })
  // The hyphen of a first word is no candidate: "AB-12 中" loses end 3 and keeps end 6. The list
  // may end up empty, which is not the same as undefined.
  const prefix = isHyphenated && !startsWithDigits ? /^[A-Za-z0-9]+-(?=[A-Za-z0-9])/.exec(text)?.[0].length : undefined
  return found.filter(({ end }) => end !== prefix)
}

/** Spaces between Latin and ideographs in the one text of a cell. */
export function eastAsianPreferredBreaks(
  paragraph: ParagraphBlock,
  styles: readonly WordStyle[],
  format: ParagraphFormat,
  textFormat: TextFormat,
  text: string,
  view: string,
  positioned = false,
): BreakCandidate[] | undefined {
  const { numbering, generatedList, propertyRevision, children } = paragraph
  if (numbering || generatedList || propertyRevision || format.listType || !isLeft(format)) return undefined
  const runs = soleTextRuns(children, (revision) => revisionChildrenForView(revision, view))
  // Several runs are allowed only when `positioned`; their text must still add up to `text`.
  if (BREAK_SENSITIVE.test(text) || !runs || (!positioned && runs.length !== 1) || joined(runs) !== text)
    return undefined
  const formats = runs.map((run) => resolveRunTextFormat(styles, run.format, textFormat))
  const [first] = formats
  const isUniform = formats.every((one) => JSON.stringify(one) === JSON.stringify(first))
  const isTimes = first && isTimesFamily(resolveFontSlots(first, textFormat).eastAsia)
  if (!first || !isUniform || hasEffects(first) || !isTimes || runs.some(({ sourceType }) => sourceType === 'symbol')) {
    return undefined
  }
  // Positioned text offers only the spaces between leading digits and a full-width bracket with an
  // ideograph after it, as in "12 （中". Other text offers spaces that go from Latin to Han and not
  // back: "AB 中 C" gives only end 3.
  const spaces = positioned
    ? [...text.matchAll(/(?<=^[0-9]+) +(?=（.*\p{Unified_Ideograph})/gu)]
    : [...text.matchAll(/(?<=\p{Script=Latin}) +(?=\p{Script=Han})/gu)]
  const found = spaces.map(({ 0: match, index }) => ({ end: index + match.length, fit: index }))
  return found.length > 0 ? found : undefined
}

export interface PreferredLineEnds {
  readonly lineEnds: readonly number[]
  /** Those of them that were candidates. */
  readonly preferred: readonly number[]
}

/** Chooses where lines end. `fits` tells whether a line from `start` has room up to `fit`; `fallback` breaks it as usual. */
export function planPreferredLineEnds(
  length: number,
  candidates: readonly BreakCandidate[],
  fits: (start: number, fit: number) => boolean,
  fallback: (start: number) => number,
  strict = false,
  allowsOtherFirstLine = false,
): PreferredLineEnds | undefined {
  const lineEnds: number[] = []
  const preferred: number[] = []
  // With room for 5 letters, length 10 and candidates 4 (fit 3) and 8 (fit 7), the lines end at 4,
  // 8 and 10, and `preferred` is 4 and 8.
  for (let start = 0; start < length; start = lineEnds.at(-1)!) {
    if (!strict && fits(start, length)) {
      // The whole text fits on one line, so there is nothing to plan.
      if (lineEnds.length === 0) return undefined
      lineEnds.push(length)
      break
    }
    // Strict mode looks only at the next candidate and uses the fallback if it has no room.
    // Otherwise the furthest one with room wins, which needs candidates in ascending order.
    const next = strict
      ? [candidates.find(({ end }) => end > start)].find((one) => one && fits(start, one.fit))
      : candidates.findLast(({ end, fit }) => end < length && fit > start && fits(start, fit))
    if (!strict && !next && lineEnds.length === 0 && !allowsOtherFirstLine) return undefined
    const end = next?.end ?? fallback(start)
    // A fallback that doesn't move on would loop forever, so the plan is given up.
    if (end <= start || end > length) return undefined
    if (next) preferred.push(end)
    lineEnds.push(end)
  }
  return preferred.length > 0 ? { lineEnds, preferred } : undefined
}
