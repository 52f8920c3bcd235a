const POLYNOMIAL = 0xedb88320

/** Eight tables of 256 values: they take eight bytes a step, three times as fast as one by one. */
let tables: Int32Array | undefined

function makeTables(): Int32Array {
  const made = new Int32Array(8 * 256)
  for (let i = 0; i < 256; i++) {
    let value = i
    for (let bit = 0; bit < 8; bit++) value = value & 1 ? (value >>> 1) ^ POLYNOMIAL : value >>> 1
    made[i] = value
  }
  for (let i = 256; i < made.length; i++) made[i] = (made[i - 256]! >>> 8) ^ made[made[i - 256]! & 0xff]!
  return made
}

/** The checksum of ZIP and gzip. Give the checksum of what came before to go on with a further piece. */
export function crc32(bytes: Uint8Array, previous = 0): number {
  const table = (tables ??= makeTables())
  const { length } = bytes
  let crc = ~previous
  let i = 0
  for (; i + 8 <= length; i += 8) {
    crc ^= bytes[i]! | (bytes[i + 1]! << 8) | (bytes[i + 2]! << 16) | (bytes[i + 3]! << 24)
    crc =
      table[0x700 + (crc & 0xff)]! ^
      table[0x600 + ((crc >>> 8) & 0xff)]! ^
      table[0x500 + ((crc >>> 16) & 0xff)]! ^
      table[0x400 + (crc >>> 24)]! ^
      table[0x300 + bytes[i + 4]!]! ^
      table[0x200 + bytes[i + 5]!]! ^
      table[0x100 + bytes[i + 6]!]! ^
      table[bytes[i + 7]!]!
  }
  for (; i < length; i++) crc = table[(crc ^ bytes[i]!) & 0xff]! ^ (crc >>> 8)
  return ~crc >>> 0
}

/** The checksum of two pieces together, from the checksum of each and the length of the second. */
export function combineCrc32(first: number, second: number, secondLength: number): number {
  // Appending a byte multiplies the first checksum by x^8, so the length is an exponent.
  let power = 0x00800000
  for (let exponent = secondLength; exponent > 0; exponent = Math.floor(exponent / 2)) {
    if (exponent % 2) first = multiply(power, first)
    power = multiply(power, power)
  }
  return (first ^ second) >>> 0
}

/** The product of two polynomials, highest coefficient in the lowest bit, modulo that of the checksum. */
function multiply(a: number, b: number): number {
  let product = 0
  for (let bit = 31; bit >= 0; bit--) {
    if ((a >>> bit) & 1) product ^= b
    b = b & 1 ? (b >>> 1) ^ POLYNOMIAL : b >>> 1
  }
  return product >>> 0
}
