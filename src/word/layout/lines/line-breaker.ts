import { segmentCjkText } from '../rules/line-units'

/** Pixels from one offset of a text to another; the first line of a paragraph has tab stops of its own. */
export type RangeMeasure = (start: number, end: number, isFirstLine?: boolean) => number

export interface TextLine {
  readonly start: number
  /** Where the next line starts: behind the spaces that end this one. */
  readonly end: number
}

export interface BreakRequest {
  readonly text: string
  readonly width: number
  /** Of the first line, where the text starts its paragraph. */
  readonly firstWidth: number
  readonly measure: RangeMeasure
  /** Lines end exactly here. */
  readonly lineEnds?: readonly number[]
}

/** Rounding must not push a word to the next line. */
const TOLERANCE = 1 / 64

/** The offsets behind which a line may end. */
export function breakOpportunities(text: string): number[] {
  const ends: number[] = []
  let end = 0
  for (const unit of segmentCjkText(text)) {
    // A word may end its line behind a hyphen that joins two letters or digits.
    for (const { index } of unit.matchAll(/(?<=[\p{L}\p{N}])[-\u2010\u2013](?=[\p{L}\p{N}])/gu))
      ends.push(end + index + 1)
    end += unit.length
    ends.push(end)
  }
  return ends
}

/** The lines of a text without breaks of its own. An empty text has one. */
export function breakLines({ text, width, firstWidth, measure, lineEnds }: BreakRequest): TextLine[] {
  if (lineEnds?.length) return lineEnds.map((end, index) => ({ start: lineEnds[index - 1] ?? 0, end }))
  const opportunities = breakOpportunities(text)
  const lines: TextLine[] = []
  let start = 0
  let next = 0
  do {
    const isFirst = start === 0
    const room = (isFirst ? firstWidth : width) + TOLERANCE
    // Spaces at the end of a line hang over its edge.
    const fits = (end: number) => {
      const seen = text.slice(start, end).trimEnd().length
      return seen === 0 || measure(start, start + seen, isFirst) <= room
    }
    let fitting = lastFitting(next, opportunities.length, (index) => fits(opportunities[index]!))
    let end = opportunities[fitting] ?? start
    if (fitting < next) {
      // Not even one word has room: it is cut where it must be.
      const most = opportunities[next] ?? text.length
      const at = lastFitting(start + 1, most, fits)
      end = withWholeCharacter(text, Math.max(at, start + 1))
      fitting = next - 1
    }
    while (/ /.test(text[end] ?? '')) end++
    lines.push({ start, end })
    start = end
    while ((opportunities[next] ?? Infinity) <= end) next++
  } while (start < text.length)
  return lines
}

/** The last index from `low` on that fits, `low - 1` when none does. What fits is followed by what doesn't. */
function lastFitting(low: number, count: number, fits: (index: number) => boolean): number {
  let [first, step] = [low, 1]
  // Lines are short: look near the start before halving the rest.
  while (first + step < count && fits(first + step)) {
    first += step
    step *= 2
  }
  let [yes, no] = [first === low ? low - 1 : first, Math.min(count, first + step)]
  while (no - yes > 1) {
    const middle = (yes + no) >> 1
    if (fits(middle)) yes = middle
    else no = middle
  }
  return yes
}

/** Never between the two halves of a character. */
const withWholeCharacter = (text: string, end: number): number =>
  /[\ud800-\udbff]/.test(text[end - 1] ?? '') && /[\udc00-\udfff]/.test(text[end] ?? '') ? end + 1 : end
