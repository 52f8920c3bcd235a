import type { Text } from '@codemirror/state'
import type { LineBreak } from '../model'

/**
 * The code view counts every line break as one character; in the file some are two. This translates between offsets of
 * the two, and remembers which break is which, so that none is rewritten.
 */
export class LineEnds {
  /** Whether the break after each line has two characters. Nothing when none or all of them have. */
  private readonly isDouble: Uint8Array | undefined
  private readonly doubles: number
  private readonly count: number

  private constructor(count: number, doubles: number, isDouble: Uint8Array | undefined) {
    this.count = count
    this.doubles = doubles
    this.isDouble = doubles > 0 && doubles < count ? isDouble : undefined
  }

  static of(text: string): LineEnds {
    if (!text.includes('\r\n')) return new LineEnds(0, 0, undefined)
    const found: number[] = []
    let doubles = 0
    for (const [lineBreak] of text.matchAll(/\r\n|\r|\n/g)) {
      found.push(lineBreak.length - 1)
      doubles += lineBreak.length - 1
    }
    return new LineEnds(found.length, doubles, Uint8Array.from(found))
  }

  /** From the view into the file. `line` is the view's line at that position, from 1. */
  toSource(position: number, line: number): number {
    return position + this.doublesBefore(line)
  }

  /** From the file into the view; between the two characters of a break, the place before it. */
  toView(offset: number, document: Text): number {
    if (!this.doubles) return Math.min(offset, document.length)
    let low = 0
    let high = Math.min(offset, document.length)
    while (low < high) {
      const middle = (low + high + 1) >> 1
      if (this.toSource(middle, document.lineAt(middle).number) <= offset) low = middle
      else high = middle - 1
    }
    return low
  }

  /** After the breaks from one line to another gave way to new ones. */
  replace(fromLine: number, toLine: number, added: number, lineBreak: LineBreak): LineEnds {
    const isDouble = lineBreak === '\r\n' ? 1 : 0
    const removed = toLine - fromLine
    if (!this.doubles && !(isDouble && added)) return new LineEnds(this.count - removed + added, 0, undefined)
    const before = this.isDouble ?? new Uint8Array(this.count).fill(this.doubles ? 1 : 0)
    const after = new Uint8Array(this.count - removed + added)
    after.set(before.subarray(0, fromLine - 1))
    after.fill(isDouble, fromLine - 1, fromLine - 1 + added)
    after.set(before.subarray(toLine - 1), fromLine - 1 + added)
    let doubles = 0
    for (const entry of after) doubles += entry
    return new LineEnds(after.length, doubles, after)
  }

  private doublesBefore(line: number): number {
    if (!this.doubles) return 0
    if (!this.isDouble) return line - 1
    let doubles = 0
    for (let index = 0; index < line - 1; index++) doubles += this.isDouble[index]!
    return doubles
  }
}
