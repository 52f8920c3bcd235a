/*
 * Splits bytes into PDF objects and keywords, one for each call of next. It skips blanks and
 * comments, picks a reader by the first byte, and that reader leaves position behind what it took.
 * Lists and dictionaries call next again one level deeper until they meet their closing keyword.
 * When they meet a token that belongs to something around them, they go back to start, so that the
 * outer reader gets it again.
 */
import { latin1, PdfDict, PdfName, PdfRef, PdfString, type PdfValue } from './objects'

/** A word that is no object: an operator, or what frames objects in a file. */
export class PdfKeyword {
  constructor(readonly text: string) {}
}

/**
 * Undefined is the end of the bytes, while null is an object of its own, so the two mustn't be
 * mixed up.
 */
export type PdfToken = PdfValue | PdfKeyword | undefined

const deepest = 100

/** 1 blank, 2 delimiter, 0 any other byte. */
const kinds = new Uint8Array(256)
for (const byte of [0, 9, 10, 12, 13, 32]) kinds[byte] = 1
for (const character of '()<>[]{}/%') kinds[character.charCodeAt(0)] = 2

export const isBlank = (byte: number | undefined): boolean => byte !== undefined && kinds[byte] === 1

const hexDigit = (byte: number): number =>
  byte >= 48 && byte <= 57
    ? byte - 48
    : byte >= 65 && byte <= 70
      ? byte - 55
      : byte >= 97 && byte <= 102
        ? byte - 87
        : -1

/**
 * Single instances, compared by identity in the list and dictionary readers; a new keyword with
 * the same text wouldn't end either.
 */
const END_LIST = new PdfKeyword(']')
const END_DICT = new PdfKeyword('>>')

/** Reads objects out of bytes, a file's or a content stream's. What breaks the rules is read as well as it can be. */
export class PdfLexer {
  /** Where the next token is looked for. */
  position: number
  /** Where the last token began. */
  start: number

  constructor(
    readonly bytes: Uint8Array,
    position = 0,
    private readonly end = bytes.length,
    /** Content streams hold no references. */
    private readonly hasReferences = true,
  ) {
    this.position = this.start = position
  }

  /** The next object or keyword; undefined at the end. */
  next(depth = 0): PdfToken {
    this.skipBlanks()
    const { bytes, position } = this
    // Set after the blanks, so that going back to it lands on the token itself.
    this.start = position
    if (position >= this.end) return undefined
    const byte = bytes[position]!
    switch (byte) {
      case 0x2f: // /
        return this.name()
      case 0x28: // (
        return this.string()
      case 0x5b: // [
        this.position++
        return this.list(depth)
      case 0x5d: // ]
        this.position++
        return END_LIST
      case 0x3c: // <
        if (bytes[position + 1] !== 0x3c) return this.hexString()
        this.position += 2
        return this.dict(depth)
      case 0x3e: // >
        // A single > closes a dictionary as well.
        this.position += bytes[position + 1] === 0x3e ? 2 : 1
        return END_DICT
      case 0x29: // )
      case 0x7b: // {
      case 0x7d: // }
        // Stray delimiters are stepped over, or the next call would find the same byte again.
        this.position++
        return new PdfKeyword(String.fromCharCode(byte))
    }
    if ((byte >= 48 && byte <= 57) || byte === 0x2b || byte === 0x2d || byte === 0x2e) return this.number()
    return this.word()
  }

  /** The next object; null where there is none. */
  value(depth = 0): PdfValue {
    // A keyword is used up here even though it gives null.
    const token = this.next(depth)
    return token === undefined || token instanceof PdfKeyword ? null : token
  }

  skipBlanks(): void {
    const { bytes, end } = this
    let { position } = this
    while (position < end) {
      const byte = bytes[position]!
      if (byte === 0x25) {
        while (position < end && bytes[position] !== 10 && bytes[position] !== 13) position++
      } else if (kinds[byte] !== 1) break
      else position++
    }
    this.position = position
  }

  private word(): PdfValue | PdfKeyword {
    const { bytes, end } = this
    const { position } = this
    let stop = position + 1
    while (stop < end && kinds[bytes[stop]!] === 0) stop++
    this.position = stop
    // The text is cut at 128 bytes, but the position moves past the whole word.
    const text = latin1(bytes.subarray(position, Math.min(stop, position + 128)))
    if (text === 'true') return true
    if (text === 'false') return false
    return text === 'null' ? null : new PdfKeyword(text)
  }

  private name(): PdfName {
    const { bytes, end } = this
    let position = this.position + 1
    const start = position
    let isEscaped = false
    while (position < end && kinds[bytes[position]!] === 0) isEscaped = bytes[position++] === 0x23 || isEscaped
    this.position = position
    const text = latin1(bytes.subarray(start, position))
    if (!isEscaped) return PdfName.of(text)
    // A#20B becomes "A B"; a # without two hex digits after it stays as it is.
    return PdfName.of(text.replaceAll(/#([0-9a-f]{2})/gi, (_, hex: string) => String.fromCharCode(parseInt(hex, 16))))
  }

  private number(): PdfValue | PdfKeyword {
    const { bytes, end } = this
    const start = this.position
    let position = start
    let sign = 1
    // Any minus makes the number negative, and a second one doesn't undo it: --5 is -5.
    while (bytes[position] === 0x2b || bytes[position] === 0x2d) if (bytes[position++] === 0x2d) sign = -1
    let value = 0
    let digits = 0
    // 0 until a point is seen, then the weight of the next digit. A second point ends the number,
    // so 1.2.3 gives 1.2 first.
    let scale = 0
    for (; position < end; position++) {
      const byte = bytes[position]!
      if (byte >= 48 && byte <= 57) {
        digits++
        if (scale) {
          value += (byte - 48) * scale
          scale /= 10
        } else value = value * 10 + (byte - 48)
      } else if (byte === 0x2e && !scale) scale = 0.1
      else if (byte !== 0x2d) break // some writers put a minus inside of numbers
    }
    // A sign alone is read again as a word. A lone point isn't, and gives 0.
    if (digits === 0 && !scale) {
      this.position = start
      return this.word()
    }
    // Repeated additions of tenths aren't exact: read the digits once more where there are some.
    if (scale) value = Math.abs(parseFloat(latin1(bytes.subarray(start, position)).replaceAll(/[+-]/g, ''))) || 0
    // Has to be set before the look for a reference, which reads on from here and moves the
    // position only when it finds one: of "12 0 obj" just the 12 is taken.
    this.position = position
    if (this.hasReferences && sign === 1 && !scale) return this.reference(value) ?? value
    return sign * value
  }

  /** "12 0 R" after the first number. */
  private reference(number: number): PdfRef | undefined {
    const { bytes, end } = this
    let { position } = this
    if (!isBlank(bytes[position])) return
    while (position < end && isBlank(bytes[position])) position++
    let generation = 0
    const first = position
    // Six digits at most; a seventh fails the check for a blank below.
    while (position < end && bytes[position]! >= 48 && bytes[position]! <= 57 && position - first < 6) {
      generation = generation * 10 + bytes[position++]! - 48
    }
    if (position === first || !isBlank(bytes[position])) return
    while (position < end && isBlank(bytes[position])) position++
    // The R has to stand alone: "12 0 RG" is no reference.
    if (bytes[position] !== 0x52 || (position + 1 < end && kinds[bytes[position + 1]!] === 0)) return
    this.position = position + 1
    return new PdfRef(number, generation)
  }

  private string(): PdfString {
    const { bytes, end } = this
    const result: number[] = []
    let depth = 1
    let position = this.position + 1
    while (position < end) {
      let byte = bytes[position++]!
      // Inner brackets are counted and kept, so (a(b)c) gives a(b)c without needing a backslash.
      if (byte === 0x28) depth++
      else if (byte === 0x29 && --depth === 0) break
      else if (byte === 13) {
        if (bytes[position] === 10) position++
        byte = 10
      } else if (byte === 0x5c) {
        byte = bytes[position++]!
        // The place in this string picks the byte. Characters with no meaning of their own,
        // brackets and backslashes among them, are kept without the backslash.
        const escaped = 'nrtbf'.indexOf(String.fromCharCode(byte))
        if (escaped >= 0) byte = [10, 13, 9, 8, 12][escaped]!
        else if (byte === 10) continue
        else if (byte === 13) {
          if (bytes[position] === 10) position++
          continue
        } else if (byte >= 48 && byte <= 55) {
          // Up to three octal digits: \053 gives 5 * 8 + 3 = 43, and \777 is 511, cut to 255.
          let code = byte - 48
          for (let count = 0; count < 2 && bytes[position]! >= 48 && bytes[position]! <= 55; count++) {
            code = code * 8 + bytes[position++]! - 48
          }
          byte = code & 0xff
        }
      }
      result.push(byte)
    }
    this.position = position
    return new PdfString(Uint8Array.from(result))
  }

  private hexString(): PdfString {
    const { bytes, end } = this
    const result: number[] = []
    let position = this.position + 1
    // The first digit of a pair until its second comes, or -1.
    let half = -1
    while (position < end) {
      const byte = bytes[position++]!
      if (byte === 0x3e) break
      const digit = hexDigit(byte)
      if (digit < 0) continue
      if (half < 0) half = digit
      else {
        result.push(half * 16 + digit)
        half = -1
      }
    }
    // An odd last digit counts as if a 0 followed: <9> is the byte 0x90.
    if (half >= 0) result.push(half * 16)
    this.position = position
    return new PdfString(Uint8Array.from(result), true)
  }

  private list(depth: number): PdfValue {
    const values: PdfValue[] = []
    for (;;) {
      const token = this.next(depth + 1)
      if (token === undefined || token === END_LIST) break
      if (token instanceof PdfKeyword) {
        // A forgotten bracket: what follows belongs to the one around it.
        if (token === END_DICT || token.text === 'endobj') {
          // The closing >> is left for the dictionary around this list, which would otherwise run
          // on past its end.
          this.position = this.start
          break
        }
        // Other keywords hold their place as null, so that later values keep their index.
        values.push(null)
      } else values.push(token)
    }
    // Too deep a list is still read to its end, so that the position is right for what follows;
    // only its values are dropped.
    return depth > deepest ? null : values
  }

  private dict(depth: number): PdfValue {
    const entries = new Map<string, PdfValue>()
    for (;;) {
      const key = this.next(depth + 1)
      if (key === undefined || key === END_DICT) break
      if (key instanceof PdfKeyword && /^(?:endobj|stream|endstream)$/.test(key.text)) {
        // The closing >> is missing; whoever reads the object still needs this keyword.
        this.position = this.start
        break
      }
      // Anything but a name is skipped until a key turns up again.
      if (!(key instanceof PdfName)) continue
      const value = this.next(depth + 1)
      if (value === undefined || value === END_DICT) break
      // A null entry means the same as a missing one, so neither is stored.
      if (value instanceof PdfKeyword || value === null) continue
      // Of keys that occur twice, the last one counts.
      entries.set(key.text, value)
    }
    return depth > deepest ? null : new PdfDict(entries)
  }
}
