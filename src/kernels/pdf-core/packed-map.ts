/** Codes of one length in bytes. */
export interface CodeRange {
  readonly length: number
  readonly low: number
  readonly high: number
}

/** Codes that mean characters in a row. */
export interface MappedRange extends CodeRange {
  readonly cid: number
}

/**
 * The packed form in which the maps of the known encodings ship: records of codes and characters, each told by its
 * difference from the one before.
 */
export interface PackedMap {
  readonly isVertical: boolean
  /** The map that this one adds to. */
  readonly parent: string | undefined
  readonly spaces: readonly CodeRange[]
  readonly ranges: readonly MappedRange[]
}

class PackedReader {
  private position = 0

  constructor(private readonly bytes: Uint8Array) {}

  byte(): number {
    return this.bytes[this.position++] ?? -1
  }

  /** Seven bits in each byte, the last without its highest. */
  number(): number {
    let value = 0
    for (;;) {
      const byte = this.byte()
      value = value * 128 + (byte & 127)
      if (byte < 128) return value
    }
  }

  signed(): number {
    const value = this.number()
    return value % 2 ? -(value + 1) / 2 : value / 2
  }

  /** A code of that many bytes as it stands. */
  code(length: number): number {
    let value = 0
    for (let index = 0; index < length; index++) value = value * 256 + this.byte()
    return value
  }

  text(): string {
    return String.fromCharCode(...Array.from({ length: this.number() }, () => this.number()))
  }
}

/** Kinds of records. */
const [SPACES, NO_CHARACTER, SINGLES, RANGES] = [0, 1, 2, 3]

export function readPackedMap(bytes: Uint8Array): PackedMap {
  const reader = new PackedReader(bytes)
  const isVertical = (reader.byte() & 1) === 1
  const spaces: CodeRange[] = []
  const ranges: MappedRange[] = []
  let parent: string | undefined
  for (let head = reader.byte(); head >= 0; head = reader.byte()) {
    const kind = head >> 5
    if (kind === 7) {
      const text = reader.text()
      if ((head & 31) === 1) parent = text
      continue
    }
    const isSequence = (head & 16) !== 0
    const length = (head & 15) + 1
    const count = reader.number()
    let high = 0
    let cid = 0
    for (let index = 0; index < count; index++) {
      const isFirst = index === 0
      // Each code follows the one before, at once or after a gap.
      const low = isFirst ? reader.code(length) : high + 1 + (isSequence && kind !== SPACES ? 0 : reader.number())
      if (kind === SINGLES) {
        cid = isFirst ? reader.number() : cid + 1 + reader.signed()
        high = low
        ranges.push({ length, low, high, cid })
        continue
      }
      high = low + reader.number()
      if (kind === SPACES) spaces.push({ length, low, high })
      else {
        cid = reader.number()
        if (kind === RANGES) ranges.push({ length, low, high, cid })
        else if (kind !== NO_CHARACTER) return { isVertical, parent, spaces, ranges }
      }
    }
  }
  return { isVertical, parent, spaces, ranges }
}
