import { measureTextWithSpacing } from './text-width'

/** Where a text may be measured in parts: no letter changes its width because of what stands on the other side. */
const PARTS =
  /\s+|[\p{Unified_Ideograph}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]|[^\s\p{Unified_Ideograph}\p{Script=Hiragana}\p{Script=Katakana}\p{Script=Hangul}]+/gu

const MOST_WORDS = 20_000

/** The widths of words in one font. Texts repeat their words. */
export class FontWidths {
  private readonly known = new Map<string, number>()

  constructor(
    private readonly context: CanvasRenderingContext2D,
    private readonly font: string,
    private readonly kerning: 'normal' | 'none',
    private readonly spacing: number,
  ) {}

  widthOf(text: string): number {
    const known = this.known.get(text)
    if (known !== undefined) return known
    const { context } = this
    context.font = this.font
    context.fontKerning = this.kerning
    const width = measureTextWithSpacing(context, text, this.spacing)
    if (this.known.size >= MOST_WORDS) this.known.clear()
    this.known.set(text, width)
    return width
  }
}

/** A text of one font whose words are measured once, however often ranges of it are asked for. */
export class WordWidths {
  /** Where each part begins, and how wide all before it is; the last entry is the end of the text. */
  private readonly starts: number[] = []
  private readonly sums: number[] = []

  constructor(
    private readonly text: string,
    private readonly font: FontWidths,
  ) {
    let sum = 0
    for (const { 0: part, index } of text.matchAll(PARTS)) {
      this.starts.push(index)
      this.sums.push(sum)
      sum += font.widthOf(part)
    }
    this.starts.push(text.length)
    this.sums.push(sum)
  }

  between(from: number, to: number): number {
    return from < to ? this.upTo(to) - this.upTo(from) : 0
  }

  private upTo(offset: number): number {
    const { starts, sums } = this
    let [low, high] = [0, starts.length - 1]
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (starts[middle]! <= offset) low = middle
      else high = middle - 1
    }
    const start = starts[low]!
    return sums[low]! + (offset > start ? this.font.widthOf(this.text.slice(start, offset)) : 0)
  }
}
