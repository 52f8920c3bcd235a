/** Symbols between two pauses: some milliseconds. */
const PAUSE_AFTER = 20_000

/** Extra bits of the lengths and distances that a symbol stands for, and the smallest one. */
const LENGTH_BITS = [0, 0, 0, 0, 0, 0, 0, 0, 1, 1, 1, 1, 2, 2, 2, 2, 3, 3, 3, 3, 4, 4, 4, 4, 5, 5, 5, 5, 0]
/**
 * Each symbol starts where the range of the one before ends: symbol 8 at 3 + 8 = 11, and its one
 * extra bit makes that 11 or 12. The last symbol is set by hand, as the sum would give 259.
 */
const LENGTHS = LENGTH_BITS.map((_, symbol) => (symbol === 28 ? 258 : sumBefore(LENGTH_BITS, symbol, 3)))
const DISTANCE_BITS = Array.from({ length: 30 }, (_, symbol) => Math.max(0, (symbol >> 1) - 1))
const DISTANCES = DISTANCE_BITS.map((_, symbol) => sumBefore(DISTANCE_BITS, symbol, 1))
/**
 * Deflate stores the lengths for the code of code lengths in this order, so that the seldom used
 * ones at the end can be left out.
 */
const ORDER_OF_LENGTHS = [16, 17, 18, 0, 8, 7, 9, 6, 10, 5, 11, 4, 12, 3, 13, 2, 14, 1, 15]

function sumBefore(bits: readonly number[], symbol: number, first: number): number {
  return bits.slice(0, symbol).reduce((sum, count) => sum + 2 ** count, first)
}

class Damage extends Error {}

interface Code {
  /** How many symbols have a code of each length. */
  readonly counts: Uint16Array
  /** In the order of their codes. */
  readonly symbols: readonly number[]
}

/**
 * Builds a canonical code from the length of each symbol's code, where 0 means unused. Each
 * further bit doubles the free codes and each symbol takes one: lengths 1, 2, 2 leave 1, then 0.
 * Less than 0 means that more codes are given out than exist.
 */
function codeOf(lengths: readonly number[]): Code {
  const counts = new Uint16Array(16)
  for (const length of lengths) if (length) counts[length]!++
  const symbols = Array.from(lengths.keys()).filter((symbol) => lengths[symbol])
  symbols.sort((one, other) => lengths[one]! - lengths[other]! || one - other)
  const free = counts.reduce((left, count, length) => (length ? left * 2 - count : 1), 1)
  // Only a lone symbol leaves codes free.
  if (free < 0 || (free > 0 && symbols.length > counts[1]!)) throw new Damage()
  return { counts, symbols }
}

const fixedLetters = codeOf(Array.from({ length: 288 }, (_, at) => (at < 144 ? 8 : at < 256 ? 9 : at < 280 ? 7 : 8)))
/**
 * Written out because codeOf would refuse it: 30 symbols of 5 bits leave two codes free. Reading
 * one of those two ends as damage in symbol().
 */
const fixedDistances: Code = { counts: new Uint16Array(16).fill(30, 5, 6), symbols: [...DISTANCES.keys()] }

/**
 * Follows deflated data with a zlib header to its last block without unpacking it, and tells whether it gets there. The
 * checksum behind it doesn't count. Unpacking alone would pass over blocks that are no blocks.
 */
export function* isWholeDeflated(data: Uint8Array): Generator<void, boolean> {
  if (data.length < 3) return true
  // The low half of the first byte is 8 for deflate, and both bytes as one number must divide by
  // 31: 0x789c is 30876, or 996 times 31.
  if ((data[0]! & 15) !== 8 || ((data[0]! << 8) | data[1]!) % 31 !== 0) return false
  let at = 2
  let buffer = 0
  let held = 0
  // Bytes that the symbols so far stand for. They are counted, not kept, to find distances that
  // reach back too far.
  let size = 0

  // Takes the lowest bits first. Fewer than 8 bits stay held after a call, which skipStored relies
  // on.
  function bits(count: number): number {
    while (held < count) {
      if (at >= data.length) throw new Damage()
      buffer |= data[at++]! << held
      held += 8
    }
    const value = buffer & ((1 << count) - 1)
    buffer >>>= count
    held -= count
    return value
  }
  // Reads a code bit by bit from its highest bit. At each length, first is the lowest code and
  // index the place of its symbol. With lengths 1, 2, 2 the bits 1, 0 pass length 1, then give
  // code 2 less first 2, so the symbol at index 1.
  function symbol({ counts, symbols }: Code): number {
    let code = 0
    let first = 0
    let index = 0
    for (let length = 1; length < 16; length++) {
      code |= bits(1)
      const count = counts[length]!
      if (code - first < count) return symbols[index + code - first]!
      index += count
      first = (first + count) << 1
      code <<= 1
    }
    throw new Damage()
  }
  function skipStored(): void {
    // Stored data begins at a whole byte, so the rest of the current one is dropped.
    buffer = held = 0
    const length = bits(8) | (bits(8) << 8)
    if ((length ^ 0xffff) !== (bits(8) | (bits(8) << 8)) || at + length > data.length) throw new Damage()
    at += length
    size += length
  }
  function readCodes(): [Code, Code] {
    const letters = bits(5) + 257
    const all = letters + bits(5) + 1
    const packed = Array.from<number>({ length: 19 }).fill(0)
    for (let left = bits(4) + 4, index = 0; index < left; index++) packed[ORDER_OF_LENGTHS[index]!] = bits(3)
    const code = codeOf(packed)
    const lengths: number[] = []
    while (lengths.length < all) {
      const value = symbol(code)
      if (value < 16) lengths.push(value)
      else {
        // 16 repeats the length before it, so it can't come first; 17 and 18 stand for runs of
        // zeros.
        const repeated = value === 16 ? lengths.at(-1) : 0
        if (repeated === undefined) throw new Damage()
        for (let left = value === 16 ? 3 + bits(2) : value === 17 ? 3 + bits(3) : 11 + bits(7); left; left--)
          lengths.push(repeated)
      }
    }
    // Letters and distances share one list, so a run may cross from one to the other but not pass
    // the end. Without a code for 256 the block could never end.
    if (lengths.length > all || !lengths[256]) throw new Damage()
    return [codeOf(lengths.slice(0, letters)), codeOf(lengths.slice(letters))]
  }
  /** Whether the block goes on. */
  function readSymbols(letters: Code, distances: Code): boolean {
    for (let left = PAUSE_AFTER; left; left--) {
      const value = symbol(letters)
      if (value === 256) return false
      if (value < 256) size++
      else {
        const length = value - 257
        if (length >= LENGTHS.length) throw new Damage()
        size += LENGTHS[length]! + bits(LENGTH_BITS[length]!)
        const distance = symbol(distances)
        if (distance >= DISTANCES.length || DISTANCES[distance]! + bits(DISTANCE_BITS[distance]!) > size)
          throw new Damage()
      }
    }
    // The position lives outside this function, so the next call goes on with the same block and
    // codes.
    return true
  }

  try {
    // Some writers leave out the last block, which is empty.
    for (let isLast = false; !isLast && at + 2 < data.length;) {
      isLast = bits(1) === 1
      const kind = bits(2)
      if (kind === 3) return false
      if (kind === 0) skipStored()
      else {
        const [letters, distances] = kind === 1 ? [fixedLetters, fixedDistances] : readCodes()
        while (readSymbols(letters, distances)) yield
      }
      yield
    }
    return true
  } catch (error) {
    // Other errors are faults of the program and must not pass for a damaged file.
    if (error instanceof Damage) return false
    throw error
  }
}
