import { lineUnits } from '../measure/drawn-breaks'
import { breaksBesidePictures } from '../rules/line-units'

/** Pixels from one offset of a text to another; the first line of a paragraph has tab stops of its own. */
export type RangeMeasure = (start: number, end: number, isFirstLine?: boolean) => number

export interface TextLine {
  readonly start: number
  /** Where the next line starts: behind the spaces that end this one. */
  readonly end: number
}

/** Rounding must not push a word to the next line. */
const TOLERANCE = 1 / 64

/** The offsets behind which a line may end. */
function breakOpportunities(text: string, keepsWords: boolean, pictures: readonly number[]): readonly number[] {
  let end = 0
  const ends = lineUnits(text, keepsWords).map((unit) => (end += unit.length))
  if (!pictures.length) return ends
  return [...new Set([...ends, ...breaksBesidePictures(text, pictures)])].toSorted((a, b) => a - b)
}

const OBJECT = '\ufffc'

/** Objects beside the text, which take no room in it, hold no line by themselves: what follows stands there, too. */
function endsWithText(text: string, ends: readonly number[], measure: RangeMeasure): readonly number[] {
  if (!text.includes(OBJECT)) return ends
  const known = new Set([0, ...ends])
  return ends.filter((end) => {
    let from = end
    while (text[from - 1] === OBJECT && measure(from - 1, from) === 0) from--
    return from === end || end === text.length || !known.has(from)
  })
}

/** Breaks a text without breaks of its own, line by line: how much room the next line has may depend on those before. */
export class LineBreaker {
  private readonly opportunities: readonly number[]
  private start = 0
  private next = 0
  private isDone = false
  private before = { start: 0, next: 0 }

  constructor(
    private readonly text: string,
    private readonly measure: RangeMeasure,
    /** The text begins its paragraph. */
    private readonly isFirst: boolean,
    /** How much narrower a line from one offset to another can be. */
    private readonly roomIn: (start: number, end: number) => number = () => 0,
    keepsWords = false,
    /** Where pictures stand in the text. */
    pictures: readonly number[] = [],
  ) {
    this.opportunities = endsWithText(text, breakOpportunities(text, keepsWords, pictures), measure)
  }

  get hasMore(): boolean {
    return !this.isDone
  }

  /** What can't be broken at the start of the next line. */
  get firstUnit(): TextLine {
    return { start: this.start, end: this.opportunities[this.next] ?? this.text.length }
  }

  /** The width of the first unit. */
  get leastWidth(): number {
    return this.widthTo(this.firstUnit.end)
  }

  private widthTo(end: number): number {
    // Spaces at the end of a line hang over its edge; tabs don't.
    const text = this.text.slice(this.start, end)
    const seen = Math.max(text.trimEnd().length, text.lastIndexOf('\t') + 1)
    if (seen === 0) return 0
    const seenEnd = this.start + seen
    return this.measure(this.start, seenEnd, this.isFirst && this.start === 0) - this.roomIn(this.start, seenEnd)
  }

  /** An empty text has one line. */
  nextLine(width: number): TextLine {
    const { text, opportunities, start, next } = this
    const fits = (end: number) => this.widthTo(end) <= width + TOLERANCE
    const fitting = lastFitting(next, opportunities.length, (index) => fits(opportunities[index]!))
    let end = opportunities[fitting] ?? start
    if (fitting < next) {
      // Not even one word has room: it is cut where it must be.
      const most = opportunities[next] ?? text.length
      let least = start + 1
      while (least < most && text[least - 1] === OBJECT && this.widthTo(least) === 0) least++
      end = withWholeCharacter(text, Math.max(lastFitting(least, most, fits), least))
    }
    return this.endAt(end)
  }

  /** Ends the line at an offset that is known to be right. */
  endAt(offset: number): TextLine {
    let end = offset
    while (this.text.charAt(end) === ' ') end++
    const line = { start: this.start, end }
    this.before = { start: this.start, next: this.next }
    this.start = end
    while ((this.opportunities[this.next] ?? Infinity) <= end) this.next++
    this.isDone = end >= this.text.length
    return line
  }

  /** Takes the last line back, which needs another width. */
  takeBack(): void {
    this.start = this.before.start
    this.next = this.before.next
    this.isDone = false
  }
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
