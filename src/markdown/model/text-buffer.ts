/** What edits need of a text. A plain string is one. */
export interface SourceText {
  readonly length: number
  slice(start: number, end?: number): string
}

const maxPiece = 1 << 15

/**
 * A text in pieces, which never changes: an edit makes the next buffer and shares all pieces but those that it touches.
 * One long string would have to be copied for every letter that is typed.
 */
export class TextBuffer implements SourceText {
  readonly length: number
  private readonly pieces: readonly string[]
  private text: string | undefined

  private constructor(pieces: readonly string[], length: number, text?: string) {
    this.pieces = pieces
    this.length = length
    this.text = text
  }

  static of(text: string): TextBuffer {
    return new TextBuffer(cut(text), text.length, text)
  }

  slice(start: number, end = this.length): string {
    if (this.text !== undefined) return this.text.slice(start, end)
    let text = ''
    let offset = 0
    for (const piece of this.pieces) {
      const next = offset + piece.length
      if (next > start && offset < end) text += piece.slice(Math.max(0, start - offset), end - offset)
      if (next >= end) break
      offset = next
    }
    return text
  }

  replace(start: number, end: number, text: string): TextBuffer {
    const pieces = this.pieces
    let first = 0
    let offset = 0
    while (first < pieces.length - 1 && offset + pieces[first]!.length < start) offset += pieces[first++]!.length
    const lead = (pieces[first] ?? '').slice(0, start - offset)
    let last = first
    while (last < pieces.length - 1 && offset + pieces[last]!.length < end) offset += pieces[last++]!.length
    const rest = (pieces[last] ?? '').slice(end - offset)
    const middle = cut(lead + text + rest)
    return new TextBuffer(
      [...pieces.slice(0, first), ...middle, ...pieces.slice(last + 1)],
      this.length - (end - start) + text.length,
    )
  }

  /** The first line break, or a line feed. */
  firstLineBreak(): '\n' | '\r\n' | '\r' {
    let offset = 0
    for (const piece of this.pieces) {
      const found = piece.search(/[\r\n]/)
      if (found >= 0) {
        const start = offset + found
        const text = this.slice(start, start + 2)
        return text === '\r\n' ? text : (text[0] as '\n' | '\r')
      }
      offset += piece.length
    }
    return '\n'
  }

  /** The whole text as one string, made once. */
  toString(): string {
    return (this.text ??= this.pieces.join(''))
  }
}

function cut(text: string): string[] {
  if (text.length <= maxPiece) return text ? [text] : []
  const pieces: string[] = []
  // Half full, so that typing doesn't cut a piece at once again.
  for (let offset = 0; offset < text.length; offset += maxPiece / 2)
    pieces.push(text.slice(offset, offset + maxPiece / 2))
  return pieces
}
