import { detectXmlEncoding, refuseControlCharacters } from './encoding'

/** Short texts are freed cheaply: from 128 KiB on they take twice the time. */
const PIECE_LENGTH = 1 << 15

/** Decodes the bytes of an XML part piece by piece; a character may lie across two pieces. */
export class XmlPieces {
  done = false
  private readonly bytes: Iterator<Uint8Array>
  private decoder: TextDecoder | undefined

  constructor(source: Uint8Array | Iterable<Uint8Array>) {
    this.bytes = cut(source instanceof Uint8Array ? [source] : source)
  }

  /** The text of the next piece; empty when no whole character has come yet. */
  next(): string {
    let piece = this.take()
    if (!this.decoder) {
      // The encoding shows in the first four bytes.
      while (piece && piece.length < 4) {
        const more = this.take()
        if (!more) break
        piece = new Uint8Array([...piece, ...more])
      }
      this.decoder = new TextDecoder(detectXmlEncoding(piece ?? new Uint8Array(0)).encoding, { fatal: true })
    }
    return refuseControlCharacters(piece ? this.decoder.decode(piece, { stream: true }) : this.decoder.decode())
  }

  private take(): Uint8Array | undefined {
    const next = this.bytes.next()
    if (!next.done) return next.value
    this.done = true
    return undefined
  }
}

function* cut(source: Iterable<Uint8Array>): Generator<Uint8Array> {
  for (const bytes of source) {
    for (let at = 0; at < bytes.length; at += PIECE_LENGTH) yield bytes.subarray(at, at + PIECE_LENGTH)
  }
}
