import { measureTextWithSpacing, probe } from './text-width'

/** Where a text may be measured in parts: no letter changes its width because of what stands on the other side. */
const PARTS =
  /\s+|[\p{Unified_Ideograph}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]|[^\s\p{Unified_Ideograph}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]+/gu

/** The same where marks keep all their room, so that none depends on its neighbour. */
const SPACED_PARTS =
  /\s+|[\p{Unified_Ideograph}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uff65“”‘’·]|[^\s\p{Unified_Ideograph}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}\u3001-\u303f\uff01-\uff65“”‘’·]+/gu

const MOST_WORDS = 20_000

const SHARED_MARKS = /^[\u00b7\u2010-\u2027\u3001-\u303f\uff01-\uff65]+$/

/** Marks that the page draws closer together where they meet. The canvas does so too, except for quotation marks. */
const MEETING_QUOTES = /^(?=.*[“”‘’·])(?=.*[\u3001-\u301f\uff01-\uff65]|[“”‘’]{2}).{2,}$/u

/** The widths of words in one font. Texts repeat their words. */
export class FontWidths {
  private readonly known = new Map<string, number>()

  constructor(
    private readonly context: CanvasRenderingContext2D,
    private readonly font: string,
    private readonly kerning: 'normal' | 'none',
    private readonly spacing: number,
  ) {}

  /** `isAmongHan`: marks that all scripts share are drawn by the font of the ideographs beside them. */
  widthOf(text: string, isAmongHan = false): number {
    if (isAmongHan && SHARED_MARKS.test(text)) return this.widthOf(`中${text}`) - this.widthOf('中')
    const known = this.known.get(text)
    if (known !== undefined) return known
    const width = MEETING_QUOTES.test(text) ? this.drawnWidth(text) : this.measure(text)
    if (this.known.size >= MOST_WORDS) this.known.clear()
    this.known.set(text, width)
    return width
  }

  private measure(text: string): number {
    const { context } = this
    context.font = this.font
    context.fontKerning = this.kerning
    return measureTextWithSpacing(context, text, this.spacing)
  }

  private drawnWidth(text: string): number {
    if (typeof document === 'undefined' || !document.body) return this.measure(text)
    const span = document.createElement('span')
    span.style.cssText = 'all: initial; position: fixed; visibility: hidden; white-space: pre'
    span.style.font = this.font
    span.style.fontKerning = this.kerning
    span.style.fontVariantLigatures = 'none'
    span.style.letterSpacing = `${this.spacing}px`
    span.textContent = text
    return probe(span, (element) => element.getBoundingClientRect().width)
  }

  /** How much of its room a closing mark gives up at the end of a line, where it wouldn't fit otherwise. */
  trimOf(mark: string): number {
    const whole = this.widthOf('）')
    const isWide = this.widthOf(mark, true) > whole * 0.9
    return isWide ? Math.max(0, 2 * whole - this.widthOf('））')) : 0
  }
}

/** A text of one font whose words are measured once, however often ranges of it are asked for. */
export class WordWidths {
  /** Where each part begins, and how wide all before it is; the last entry is the end of the text. */
  private readonly starts: number[] = []
  private readonly sums: number[] = []

  private readonly isHan: boolean

  constructor(
    private readonly text: string,
    private readonly font: FontWidths,
    /** Marks that meet share their room. */
    isCompressed = true,
  ) {
    this.isHan = /[\p{Unified_Ideograph}\p{Script=Hiragana}\p{Script=Katakana}]/u.test(text)
    let sum = 0
    for (const { 0: part, index } of text.matchAll(this.isHan && !isCompressed ? SPACED_PARTS : PARTS)) {
      this.starts.push(index)
      this.sums.push(sum)
      sum += this.widthOf(part)
    }
    this.starts.push(text.length)
    this.sums.push(sum)
  }

  private widthOf(part: string): number {
    return this.font.widthOf(part, this.isHan)
  }

  between(from: number, to: number): number {
    if (from >= to) return 0
    const first = this.partAt(from)
    const next = this.starts[first + 1] ?? this.text.length
    // A part that begins before the range is measured without what stands before: marks that meet share their room.
    if (from > this.starts[first]!) {
      const rest = this.widthOf(this.text.slice(from, Math.min(to, next)))
      return to > next ? rest + this.upTo(to) - this.sums[first + 1]! : rest
    }
    return this.upTo(to) - this.sums[first]!
  }

  /** Everything before an offset. */
  private upTo(offset: number): number {
    const part = this.partAt(offset)
    const start = this.starts[part]!
    return this.sums[part]! + (offset > start ? this.widthOf(this.text.slice(start, offset)) : 0)
  }

  private partAt(offset: number): number {
    const { starts } = this
    let [low, high] = [0, starts.length - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (starts[middle]! <= offset) low = middle
      else high = middle - 1
    }
    return low
  }
}
