import {
  byteOrderMark,
  characterLength,
  decodeLeniently,
  detectPartEncoding,
  markedEncoding,
  nextCharacter,
  normalizeEncodingName,
} from '@/text/encodings'

/** Where in a file a page is read; offsets in bytes. */
export interface PageRequest {
  /** The first up to four bytes of the file. */
  readonly head: readonly number[]
  /** Where the bytes given begin: an even offset, at or just before the one asked for. */
  readonly readStart: number
  readonly offset: number
  readonly size: number
  /** The page is at most this long, unless a single character is longer. */
  readonly budget: number
  /** "utf-8" where nobody chose: then the bytes tell. */
  readonly encoding: string
}

export interface TextPage {
  readonly start: number
  readonly end: number
  readonly text: string
  /** In which it was read. */
  readonly encoding: string
}

/**
 * A page of a file too large to be read whole. The next page begins at its end, without a gap, and
 * lines stay whole where they aren't too long.
 */
export function readPage(bytes: Uint8Array, request: PageRequest): TextPage {
  const { readStart, offset, size, budget } = request
  const marked = markedEncoding(Uint8Array.from(request.head))
  const chosen = normalizeEncodingName(request.encoding)
  const encoding = marked ?? (chosen === 'utf-8' ? detectPartEncoding(bytes, readStart === 0) : chosen)

  const start = Math.min(nextCharacter(bytes, offset - readStart, encoding), bytes.length)
  const limit = Math.min(offset - readStart + budget, bytes.length)
  let end = start
  while (end < limit) {
    const next = end + characterLength(bytes, end, encoding)
    if (next > limit && end > start) break
    end = Math.min(next, bytes.length)
  }
  if (readStart + end < size) end = lastLineEnd(bytes, start, end, encoding)

  const mark = marked && readStart + start === 0 ? byteOrderMark(marked).length : 0
  return {
    start: readStart + start,
    end: readStart + end,
    text: decodeLeniently(bytes.subarray(start + mark, end), encoding),
    encoding,
  }
}

/** After the last line break in the last quarter of the page, if there is one, else the end itself. */
function lastLineEnd(bytes: Uint8Array, start: number, end: number, encoding: string): number {
  const width = encoding.startsWith('utf-16') ? 2 : 1
  const unit = (at: number) => {
    if (width === 1) return bytes[at]
    return encoding === 'utf-16le' ? bytes[at]! | (bytes[at + 1]! << 8) : (bytes[at]! << 8) | bytes[at + 1]!
  }
  const splitsBreak = (at: number) => unit(at - width) === 0x0d && unit(at) === 0x0a
  for (let at = end; at > end - (end - start) / 4; at -= width) {
    const last = unit(at - width)
    if ((last === 0x0a || last === 0x0d) && !splitsBreak(at)) return at
  }
  return splitsBreak(end) && end - width > start ? end - width : end
}
