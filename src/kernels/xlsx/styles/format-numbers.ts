import { builtInFormatNumber, FIRST_OWN_FORMAT } from './number-format-codes'
import type { StyleSheet } from './style-sheet'

/** The numbers by which a file names its number formats. A new one gets its own when a part first asks for it. */
export class FormatNumbers {
  private readonly numbers = new Map<string, number>()
  private readonly known: number
  private next = FIRST_OWN_FORMAT

  constructor({ numberFormats }: Pick<StyleSheet, 'numberFormats'>) {
    for (const [number, code] of numberFormats) {
      if (!this.numbers.has(code)) this.numbers.set(code, number)
      this.next = Math.max(this.next, number + 1)
    }
    this.known = this.numbers.size
  }

  of(code = 'General'): number {
    const number = this.numbers.get(code) ?? builtInFormatNumber(code)
    if (number !== undefined) return number
    this.numbers.set(code, this.next)
    return this.next++
  }

  /** Those that the file doesn't have yet. */
  added(): (readonly [code: string, number: number])[] {
    return [...this.numbers].slice(this.known)
  }
}
