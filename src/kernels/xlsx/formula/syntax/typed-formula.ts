/*
 * Rewrites a formula typed in one cell for others, moving its references by the rows and columns
 * between them. The first request splits the text into plain pieces and references, and later ones
 * reuse these.
 */
import { cornersText, shiftCorner } from './reference-text'
import { prefixText } from './rewrite'
import { type Corner, scanFormula } from './token'

interface Reference {
  readonly first: Corner
  readonly last?: Corner
}

/** What was typed for one cell, without its "=", and what the same formula reads like in others. */
export class TypedFormula {
  private parts: readonly (string | Reference)[] | undefined

  constructor(
    private readonly text: string,
    private readonly row: number,
    private readonly column: number,
  ) {}

  /** Nothing where a reference would leave the sheet. */
  textAt(row: number, column: number): string | undefined {
    this.parts ??= partsOf(this.text)
    let text = ''
    for (const part of this.parts) {
      if (typeof part === 'string') {
        text += part
        continue
      }
      const first = shiftCorner(part.first, row - this.row, column - this.column)
      const last = part.last && shiftCorner(part.last, row - this.row, column - this.column)
      // Without the second test, a range whose last corner can't be shifted would be written with
      // its first corner alone.
      if (!first || (part.last && !last)) return undefined
      text += cornersText(first, last)
    }
    return text
  }
}

function partsOf(text: string): (string | Reference)[] {
  const parts: (string | Reference)[] = []
  let copied = 0
  for (const token of scanFormula(text)) {
    if (token.kind !== 'reference') continue
    // For 2*A1+5 the parts are "2*", the reference A1 and, from the return below, "+5".
    parts.push(text.slice(copied, token.start) + prefixText(text, token), token)
    copied = token.end
  }
  return [...parts, text.slice(copied)]
}
