/** Hands out the bits of a block, highest first. */
class BitReader {
  private readonly bytes: Uint8Array
  private at = 0
  private bit = 0

  constructor(bytes: Uint8Array) {
    this.bytes = bytes
  }

  read(): number {
    if (this.at >= this.bytes.length) throw new RangeError('A compressed font block ends too early.')
    // Bit 0 is the highest: the byte 0x80 gives a 1 and then seven 0s.
    const bit = (this.bytes[this.at]! >> (7 - this.bit)) & 1
    this.bit += 1
    if (this.bit === 8) {
      this.bit = 0
      this.at += 1
    }
    return bit
  }

  readNumber(bits: number): number {
    let value = 0
    for (let left = bits; left > 0; left -= 1) value = value * 2 + this.read()
    return value
  }
}

/**
 * An adaptive Huffman tree. Positions count from the root, 1, and are ordered by weight; each time a symbol occurs it
 * moves up.
 */
class SymbolTree {
  /**
   * Weights never increase from position 1 onwards, and `raise` depends on that order. Slot 0
   * belongs to no node.
   */
  private readonly weight: Uint32Array
  private readonly parent: Uint16Array
  /** The first of a branch's two neighbouring children, or -1 - symbol for a leaf. */
  private readonly content: Int32Array
  /**
   * The inverse of `content` for leaves: where each symbol sits now.
   */
  private readonly positionOf: Uint16Array

  constructor(symbols: number) {
    // The leaves fill the upper half, each with weight 1. With 4 symbols they take positions 4 to
    // 7, and position 4 holds -1, which is symbol 0.
    this.weight = new Uint32Array(2 * symbols).fill(1, symbols)
    this.parent = Uint16Array.from({ length: 2 * symbols }, (_, position) => position >> 1)
    this.content = Int32Array.from({ length: 2 * symbols }, (_, position) =>
      position < symbols ? 2 * position : symbols - position - 1,
    )
    this.positionOf = Uint16Array.from({ length: symbols }, (_, symbol) => symbols + symbol)
    // Runs backwards so that both children have their sums before their parent needs them.
    for (let position = symbols - 1; position > 0; position -= 1) {
      this.weight[position] = this.weight[2 * position]! + this.weight[2 * position + 1]!
    }
    this.weight[0] = 0xffffffff
  }

  raise(symbol: number): void {
    const weight = this.weight
    let position = this.positionOf[symbol]!
    while (position !== 1) {
      const own = weight[position]!
      let first = position
      // Finds the foremost node of equal weight, because adding 1 there can't break the order. In
      // a fresh tree of 4 symbols, symbol 3 moves from position 7 to 4, then positions 4, 2 and 1
      // grow to 2, 3 and 5. An ancestor is never hit, as it also carries the sibling's weight.
      while (weight[first - 1] === own) first -= 1
      if (first !== position) {
        // Only the contents trade places; the weights are equal and can stay.
        const [moved, other] = [this.content[position]!, this.content[first]!]
        this.place(first, moved)
        this.place(position, other)
        position = first
      }
      weight[position] = own + 1
      position = this.parent[position]!
    }
    weight[1]! += 1
  }

  read(bits: BitReader): number {
    let content = this.content[1]!
    // Children are neighbours, so the next bit is simply added to the first one's position.
    while (content >= 0) content = this.content[content + bits.read()]!
    const symbol = -1 - content
    // Each symbol read reshapes the tree, so the code of the next one depends on all before it.
    this.raise(symbol)
    return symbol
  }

  /**
   * Keeps the links back in step with `content`; without them the next climb to the root would go
   * astray.
   */
  private place(position: number, content: number): void {
    this.content[position] = content
    if (content < 0) this.positionOf[-1 - content] = position
    else {
      this.parent[content] = position
      this.parent[content + 1] = position
    }
  }
}

/** What copies can reach back into before the first byte has been made. */
const WINDOW = Uint8Array.from([
  ...Array.from({ length: 32 * 96 }, (_, index) => [Math.floor(index / 96), index % 96]).flat(),
  ...Array.from({ length: 1024 }, (_, index) => index >> 2),
])

/** Unpacks one block. What it makes may not exceed `limit` bytes. */
export function decompressBlock(block: Uint8Array, containerVersion: number, limit: number): Uint8Array {
  const bits = new BitReader(block)
  const hasRuns = containerVersion !== 1 && bits.read() === 1
  const size = bits.readNumber(24)
  if (size > limit) throw new RangeError('The font is too large.')
  let digits = 1
  // Counts the octal digits a distance may need. A size of 1000 gives 4, as 8 ** 3 is 512, and so
  // `copies` is 288.
  while (8 ** digits < size) digits += 1
  const copies = 256 + 8 * digits

  // Symbols below 256 are plain bytes, those from there up to `copies` start a copy, and the last
  // three repeat the byte 2, 4 or 6 places back.
  const main = new SymbolTree(copies + 3)
  const lengths = new SymbolTree(8)
  const distances = new SymbolTree(8)
  // These starting weights are part of the format: with others the same bits would decode to
  // different symbols.
  for (let symbol = 0; symbol < 16; symbol += 1) {
    lengths.raise(symbol & 7)
    distances.raise(symbol & 7)
  }
  main.raise(256)
  main.raise(257)
  for (let times = 0; times < 12; times += 1) main.raise(copies)
  for (let times = 0; times < 6; times += 1) main.raise(copies + 1)

  // The output follows the window in one array, so a copy can reach into either or span both.
  const bytes = new Uint8Array(WINDOW.length + size)
  bytes.set(WINDOW)
  let at = WINDOW.length
  while (at < bytes.length) {
    const symbol = main.read(bits)
    if (symbol < 256) bytes[at++] = symbol
    else if (symbol >= copies) {
      bytes[at] = bytes[at - 2 * (symbol - copies + 1)]!
      at += 1
    } else {
      // The low two bits begin the length and bit 2 announces more digits; the bits above give the
      // number of distance digits. Symbol 270 is 256 + 14: length starts at 2, one more digit
      // follows, and two distance digits are read. A length digit of 1 makes it 2 * 4 + 1 = 9.
      let code = (symbol - 256) & 7
      let length = code & 3
      while (code & 4) {
        code = lengths.read(bits)
        length = length * 4 + (code & 3)
        if (length > size) throw new RangeError('A copy in a compressed font is too long.')
      }
      let distance = 0
      for (let group = (symbol - 256) >> 3; group >= 0; group -= 1) distance = distance * 8 + distances.read(bits)
      distance += 1
      length += distance >= 512 ? 3 : 2
      // The distance leads to the last byte of the source, not its first. At distance 6 and length
      // 11 the source starts 16 bytes back, so it never overlaps its target.
      const from = at - distance - length + 1
      if (from < 0 || at + length > bytes.length) throw new RangeError('A copy in a compressed font is out of bounds.')
      bytes.copyWithin(at, from, from + length)
      at += length
    }
  }
  const made = bytes.subarray(WINDOW.length)
  return hasRuns ? expandRuns(made, limit) : made
}

/** An escape byte leads a count and the byte to repeat, or 0 for itself. */
function expandRuns(bytes: Uint8Array, limit: number): Uint8Array {
  // The first byte names the escape and isn't output. With 255 as escape, 255 7 255 3 9 255 0
  // becomes 7 9 9 9 255.
  const escape = bytes[0]
  let size = 0
  for (let at = 1; at < bytes.length; at += 1) {
    if (bytes[at] !== escape) size += 1
    else {
      const count = bytes[++at]
      // The second `++at` also steps over the repeated byte. This pass proves that every run is
      // complete, which the filling pass below relies on.
      if (count === undefined || (count > 0 && ++at >= bytes.length)) throw new RangeError('A run of bytes is cut off.')
      size += count || 1
    }
  }
  if (size > limit) throw new RangeError('The font is too large.')
  const result = new Uint8Array(size)
  let to = 0
  for (let at = 1; at < bytes.length; at += 1) {
    const byte = bytes[at]!
    const count = byte === escape ? bytes[++at]! : 0
    if (count === 0) result[to++] = byte
    else {
      result.fill(bytes[++at]!, to, to + count)
      to += count
    }
  }
  return result
}
