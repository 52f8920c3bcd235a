import { isEastAsianLanguage } from '@/text/scripts'
import type { ParagraphFormat, TextFormat } from '@/word/model'
import type { AutospaceGap } from '../rules/autospace'
import { pointsToPx } from '../rules/lengths'
import { compressesPunctuation, isJustified } from '../rules/punctuation'
import { layoutSettings } from '../settings'

/** East Asian marks that may stand past the end of their line. */
const HANGING = /[、。，．]/
/** Marks that fill half of their room, and may give up the other half. */
const HALF_FILLED = /[、。，．・：；「」『』（）〔〕［］｛｝〈〉《》【】]/
const MARKS = /[、。，．・：；「」『』（）〔〕［］｛｝〈〉《》【】]/gu

/** Marks that the page draws half as wide where they end a line. */
const CLOSING = /[」』）〕］｝〉》】]/

/** Stops behind a word of Latin letters. */
const LATIN_STOP = /(?<=[A-Za-z])[.,](?= |$)/g

/**
 * Where a text has Latin stops that may stand past the end of their line: those of runs that are set by the rules of an
 * East Asian language. Formats are complete.
 */
export function hangingLatinStops(
  pieces: readonly { readonly text: string; readonly format: TextFormat }[],
  paragraph: TextFormat,
  { rightToLeft, __overflowPunctuation }: ParagraphFormat,
): ReadonlySet<number> {
  const stops = new Set<number>()
  if (pieces.length === 0 || rightToLeft || __overflowPunctuation === false) return stops
  const standard = paragraph.__eastAsianLanguage ?? layoutSettings().defaultEastAsianLanguage
  const hangs = pieces.map(({ format }) => isEastAsianLanguage(format.__eastAsianLanguage ?? standard))
  if (!hangs.includes(true)) return stops
  const text = pieces.map((piece) => piece.text).join('')
  let [piece, end] = [0, pieces[0]!.text.length]
  for (const { index } of text.matchAll(LATIN_STOP)) {
    while (end <= index) end += pieces[++piece]!.text.length
    if (hangs[piece]) stops.add(index)
  }
  return stops
}

/** The room that marks give up: pixels by the offset of the mark, in order. */
export type PunctuationFit = ReadonlyMap<number, number>

/** Stops that text without straight edges squeezes a little, as far as one more letter needs. */
const STOPS = /[、。]/gu
const STOP_SHARE = 0.25
/** How much of the room between two scripts a line may take. */
const GAP_SHARE = 0.45

/**
 * Lines end later where their marks can make room: a stop hangs over the end of the line in justified text, and marks and
 * the room between scripts are squeezed where the document asks for it.
 */
export class PunctuationRoom {
  /** Offsets of what can be squeezed, and how much all up to each give together. */
  private readonly offsets: number[] = []
  private readonly sums: number[] = []

  private constructor(
    private readonly text: string,
    private readonly measure: (start: number, end: number) => number,
    private readonly hangs: boolean,
    squeezed: readonly (readonly [offset: number, room: number])[],
    private readonly latinStops: ReadonlySet<number>,
  ) {
    let sum = 0
    for (const [offset, room] of squeezed) {
      sum += room
      this.offsets.push(offset)
      this.sums.push(sum)
    }
  }

  /** Nothing for text without such marks, and where the paragraph doesn't let them give way. */
  static of(
    text: string,
    format: ParagraphFormat,
    measure: (start: number, end: number) => number,
    latinStops: ReadonlySet<number>,
    gaps: readonly AutospaceGap[] = [],
  ): PunctuationRoom | undefined {
    const isStraight = isJustified(format)
    const hangs = isStraight && !format.rightToLeft && format.__overflowPunctuation !== false && HANGING.test(text)
    const squeezes = !format.rightToLeft && compressesPunctuation()
    const [marks, share] = isStraight ? [MARKS, 0.5] : [STOPS, STOP_SHARE]
    const found = squeezes ? [...text.matchAll(marks)] : []
    const squeezed = found.flatMap(({ index }) => {
      // Marks that meet share their room already, or keep it.
      const meets = HALF_FILLED.test(text[index - 1] ?? '') || HALF_FILLED.test(text[index + 1] ?? '')
      return meets ? [] : [[index, measure(index, index + 1) * share] as const]
    })
    const between = squeezes
      ? gaps.map(({ offset, advancePt }) => [offset, pointsToPx(advancePt) * GAP_SHARE] as const)
      : []
    if (!hangs && squeezed.length === 0 && between.length === 0 && latinStops.size === 0) return undefined
    const all = between.length > 0 ? [...squeezed, ...between].sort(([a], [b]) => a - b) : squeezed
    return new PunctuationRoom(text, measure, hangs, all, latinStops)
  }

  private hangingAt(end: number): number {
    if (this.latinStops.has(end - 1)) return this.measure(end - 1, end)
    const mark = this.text[end - 1] ?? ''
    const isAlone = !HALF_FILLED.test(this.text[end - 2] ?? '')
    return this.hangs && isAlone && HANGING.test(mark) ? this.measure(end - 1, end) : 0
  }

  private sumBefore(offset: number): number {
    const index = this.offsets.findLastIndex((one) => one < offset)
    return index < 0 ? 0 : this.sums[index]!
  }

  /** Up to where the marks of a line can be squeezed: the last one hangs, or is cut by the page itself. */
  private lastOf(end: number, hanging: number): number {
    return hanging > 0 || CLOSING.test(this.text[end - 1] ?? '') ? end - 1 : end
  }

  /** How much narrower a line from one offset to another can be. */
  between(start: number, end: number): number {
    const hanging = this.hangingAt(end)
    // The first mark of a line stands at its edge.
    return hanging + Math.max(0, this.sumBefore(this.lastOf(end, hanging)) - this.sumBefore(start + 1))
  }

  /** What each mark of a line gives that is too wide by `excess`. */
  fit(start: number, end: number, excess: number): PunctuationFit {
    const given = new Map<number, number>()
    const hanging = this.hangingAt(end)
    const rest = excess - hanging
    const last = this.lastOf(end, hanging)
    const room = this.sumBefore(last) - this.sumBefore(start + 1)
    for (const [index, offset] of rest > 0 && room > 0 ? this.offsets.entries() : []) {
      if (offset <= start || offset >= last) continue
      const own = this.sums[index]! - (this.sums[index - 1] ?? 0)
      // A little more than needed, so that rounding doesn't push the last letter out.
      given.set(offset, Math.min(own, (own * (rest + 0.25)) / room))
    }
    if (hanging > 0) given.set(end - 1, hanging)
    return given
  }
}
