import type { BookSpineItem } from '../book/archive'

/** A place to go to: a chapter and at most one spot in it. */
export interface EpubTarget {
  readonly index: number
  readonly search?: { readonly query: string; readonly occurrence: number }
  readonly range?: { readonly start: string; readonly end: string }
  readonly point?: string
  /** Id or name of an element. */
  readonly fragment?: string
  readonly atEnd?: boolean
  /** Share of the chapter. */
  readonly fraction?: number
}

const within = (value: number, most: number) => Math.min(most, Math.max(0, value))

/** The chapters as they are read, and how far through the book each is. */
export class ReadingOrder {
  /** Indexes of the chapters that are read one after another. */
  readonly linear: readonly number[]
  private readonly starts: readonly number[]
  private readonly total: number

  constructor(
    readonly spine: readonly BookSpineItem[],
    /** Pages of a fixed layout count alike; chapters of flowing text by their length. */
    readonly isFixed: boolean,
  ) {
    const linear = spine.filter((item) => item.linear).map(({ index }) => index)
    this.linear = linear.length > 0 ? linear : spine.map(({ index }) => index)
    const starts: number[] = []
    let sum = 0
    for (const item of spine) {
      starts.push(sum)
      if (item.linear) sum += item.size
    }
    this.starts = starts
    this.total = Math.max(1, sum)
  }

  /** The chapter read after or before one; also from a chapter that stands beside the order. */
  neighbour(index: number, direction: 1 | -1): number | undefined {
    const position = this.linear.indexOf(index)
    if (position >= 0) return this.linear[position + direction]
    return direction > 0 ? this.linear.find((other) => other > index) : this.linear.findLast((other) => other < index)
  }

  /** The pages of a fixed layout that are shown with one: the first stands alone, like a cover. */
  spread(index: number, isPaired: boolean): readonly number[] {
    const position = this.linear.indexOf(index)
    if (!isPaired || position <= 0) return [index]
    const first = position % 2 === 1 ? position : position - 1
    return this.linear.slice(first, first + 2)
  }

  /** How far a place is through the book; for a fixed layout `index` is the last page on screen. */
  totalFraction(index: number, chapterFraction: number): number {
    const { size = 0, linear = false } = this.spine[index] ?? {}
    if (this.isFixed) return (this.linear.indexOf(index) + 1) / Math.max(1, this.linear.length)
    return Math.min(1, (this.starts[index]! + (linear ? size * chapterFraction : 0)) / this.total)
  }

  chapterStart(index: number): number {
    if (this.isFixed) return Math.max(0, this.linear.indexOf(index)) / Math.max(1, this.linear.length - 1)
    return (this.starts[index] ?? 0) / this.total
  }

  targetForFraction(fraction: number): EpubTarget {
    if (this.isFixed) {
      const last = this.linear.length - 1
      return { index: this.linear[within(Math.round(fraction * last), last)]! }
    }
    const position = within(fraction, 1) * this.total
    const ends = (index: number) => this.starts[index]! + this.spine[index]!.size
    const index = this.linear.find((chapter) => ends(chapter) >= position) ?? this.linear.at(-1)!
    const { size } = this.spine[index]!
    return { index, fraction: size > 0 ? within((position - this.starts[index]!) / size, 0.999) : 0 }
  }
}
