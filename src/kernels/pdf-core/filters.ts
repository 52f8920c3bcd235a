/*
 * Turns encoded stream data back into plain bytes, through a table that maps the full and short
 * name of each filter to the same function. Flate, LZW and run-length output goes through a
 * collector that throws once the total passes its limit; the two text decoders build their result
 * directly. Flate and LZW results then pass through undoPredictor, which rebuilds rows stored as
 * differences. No state outlives a call.
 */
import { Inflate, zlibSync } from 'fflate'
import { KernelFailure } from '@/kernels/frame'
import { joinChunks } from '@/ooxml'

export const mostStreamBytes = 512 * 2 ** 20

/** What the parameters of a filter say about the lines of the data. */
export interface PredictorParameters {
  /**
   * Up to 1 leaves the data as it is, 2 means TIFF differences, and higher values mean PNG rows,
   * where each row names its own method.
   */
  readonly predictor: number
  readonly colors: number
  readonly bits: number
  readonly columns: number
  /**
   * Added to the size of the LZW table before the code width is chosen: with 1, codes grow to 10
   * bits at 511 entries instead of 512.
   */
  readonly earlyChange: number
}

export type DataFilter = (data: Uint8Array, parameters: PredictorParameters) => Uint8Array

/** Collects pieces up to the largest size of a stream. */
function collector(limit = mostStreamBytes) {
  const chunks: Uint8Array[] = []
  let size = 0
  return {
    chunks,
    add(chunk: Uint8Array) {
      size += chunk.length
      if (size > limit) {
        throw new KernelFailure('LimitExceeded', `A part of the PDF unpacks to more than ${limit} bytes.`)
      }
      chunks.push(chunk)
    },
  }
}

/** Damaged data gives what comes before the damage. */
export function inflate(data: Uint8Array, limit?: number): Uint8Array {
  const { chunks, add } = collector(limit)
  // A zlib header says method 8 and is divisible by 31; some writers leave it out.
  const [first = 0, second = 0] = data
  // The bytes 0x78 0x9c pass: 0x78 & 15 is 8, and 0x789c is 30876 = 31 × 996. Empty data counts as
  // having no header.
  const hasHeader = (first & 15) === 8 && ((first << 8) | second) % 31 === 0
  const inflater = new Inflate((chunk) => add(chunk))
  const body = hasHeader ? data.subarray(2) : data
  try {
    // Small pushes hand over finished output before a later piece fails, so there are chunks left
    // to return after the catch.
    for (let start = 0; start < body.length; start += 0x8000) {
      inflater.push(body.subarray(start, start + 0x8000), start + 0x8000 >= body.length)
    }
  } catch (error) {
    if (error instanceof KernelFailure) throw error
  }
  return joinChunks(chunks)
}

export const deflate = (data: Uint8Array): Uint8Array => zlibSync(data, { level: 6 })

function flateDecode(data: Uint8Array, parameters: PredictorParameters): Uint8Array {
  return undoPredictor(inflate(data), parameters)
}

function lzwDecode(data: Uint8Array, parameters: PredictorParameters): Uint8Array {
  const { chunks, add } = collector()
  let table: Uint8Array[] = []
  const clear = () => {
    // Entries 256 and 257 only hold the places of the clear and end codes, so that learned
    // sequences start at 258; both codes are handled before the lookup.
    table = Array.from({ length: 258 }, (_, index) => Uint8Array.of(index))
  }
  clear()
  let width = 9
  let buffer = 0
  let bits = 0
  let previous: Uint8Array | undefined
  for (const byte of data) {
    buffer = ((buffer << 8) | byte) & 0xffffff
    bits += 8
    // A code has at least 9 bits, so one byte completes at most one code.
    if (bits < width) continue
    bits -= width
    const code = (buffer >> bits) & ((1 << width) - 1)
    if (code === 257) break
    if (code === 256) {
      clear()
      width = 9
      previous = undefined
      continue
    }
    const known = table[code]
    // A code may name the entry about to be added, which is the previous sequence plus its own
    // first byte: after 65, code 258 gives 65 65. Any other unknown code ends the data.
    if (!known && (!previous || code !== table.length)) break
    const first: number = (known ?? previous!)[0]!
    let entry = known
    if (previous) {
      const longer = new Uint8Array(previous.length + 1)
      longer.set(previous)
      longer[previous.length] = first
      if (table.length < 4096) table.push(longer)
      entry ??= longer
    }
    add(entry!)
    previous = entry
    const next = table.length + parameters.earlyChange
    width = next >= 2048 ? 12 : next >= 1024 ? 11 : next >= 512 ? 10 : 9
  }
  return undoPredictor(joinChunks(chunks), parameters)
}

export function undoPredictor(data: Uint8Array, parameters: PredictorParameters): Uint8Array {
  const { predictor, colors, bits, columns } = parameters
  if (predictor <= 1) return data
  const pixelBytes = Math.max(1, (colors * bits) >> 3)
  const rowBytes = (columns * colors * bits + 7) >> 3
  if (predictor === 2) return undoTiffPredictor(data, parameters, rowBytes)
  // One byte for the method precedes each row. With 4 bytes a row, 12 bytes make 3 rows, the last
  // with a single byte, and 9 bytes are returned.
  const rows = Math.ceil(data.length / (rowBytes + 1))
  const result = new Uint8Array(rows * rowBytes)
  let written = 0
  for (let row = 0; row < rows; row++) {
    const source = row * (rowBytes + 1)
    const kind = data[source]!
    const length = Math.min(rowBytes, data.length - source - 1)
    const start = row * rowBytes
    for (let index = 0; index < length; index++) {
      const left = index >= pixelBytes ? result[start + index - pixelBytes]! : 0
      const above = row ? result[start + index - rowBytes]! : 0
      let guess = 0
      if (kind === 1) guess = left
      else if (kind === 2) guess = above
      else if (kind === 3) guess = (left + above) >> 1
      else if (kind === 4) {
        guess = nearest(left, above, row && index >= pixelBytes ? result[start + index - rowBytes - pixelBytes]! : 0)
      }
      // The typed array keeps the sum modulo 256, as the differences need: 250 + 10 becomes 4.
      result[start + index] = data[source + 1 + index]! + guess
    }
    written = start + Math.max(0, length)
  }
  return result.subarray(0, written)
}

/** The neighbour that lies closest to left + up − corner. */
export function nearest(left: number, up: number, corner: number): number {
  const estimate = left + up - corner
  const [toLeft, toUp, toCorner] = [Math.abs(estimate - left), Math.abs(estimate - up), Math.abs(estimate - corner)]
  // Ties go to left, then up, and must keep that order to match the encoder. For 10, 20 and 12 the
  // estimate is 18, with distances 8, 2 and 6, so 20 wins.
  return toLeft <= toUp && toLeft <= toCorner ? left : toUp <= toCorner ? up : corner
}

function undoTiffPredictor(data: Uint8Array, { colors, bits, columns }: PredictorParameters, rowBytes: number) {
  const result = data.slice()
  for (let start = 0; start + rowBytes <= result.length; start += rowBytes) {
    if (bits === 8) {
      for (let index = colors; index < rowBytes; index++) result[start + index]! += result[start + index - colors]!
    } else if (bits === 16) {
      for (let index = colors * 2; index + 1 < rowBytes; index += 2) {
        const at = start + index
        const before = at - colors * 2
        // The high byte comes first, and a carry from the low bytes must reach it: 0x00ff + 0x0001
        // gives 0x0100.
        const sum = (((result[at]! + result[before]!) << 8) + result[at + 1]! + result[before + 1]!) & 0xffff
        result[at] = sum >> 8
        result[at + 1] = sum & 0xff
      }
    } else {
      const mask = (1 << bits) - 1
      const last = Array.from({ length: colors }, () => 0)
      for (let sample = 0; sample < columns * colors; sample++) {
        const at = start + ((sample * bits) >> 3)
        const shift = 8 - bits - ((sample * bits) & 7)
        const value = (((result[at]! >> shift) & mask) + last[sample % colors]!) & mask
        last[sample % colors] = value
        result[at] = (result[at]! & ~(mask << shift)) | (value << shift)
      }
    }
  }
  return result
}

function ascii85Decode(data: Uint8Array): Uint8Array {
  const result: number[] = []
  let group: number[] = []
  const flush = () => {
    const count = group.length
    if (count < 2) return
    // Padding with the highest digit makes up for the digits left out: 20 and 75 become
    // 1090685999, whose top byte is 65. A group of n digits gives n − 1 bytes, a lone digit none.
    while (group.length < 5) group.push(84)
    const value = group.reduce((sum, digit) => sum * 85 + digit, 0)
    for (let index = 0; index < count - 1; index++) result.push(Math.floor(value / 256 ** (3 - index)) & 0xff)
    group = []
  }
  for (const byte of data) {
    if (byte === 0x7e) break
    // A z stands for four zeros only between groups; inside one it is skipped, like line breaks.
    if (byte === 0x7a && group.length === 0) result.push(0, 0, 0, 0)
    else if (byte >= 33 && byte <= 117 && group.push(byte - 33) === 5) flush()
  }
  flush()
  return Uint8Array.from(result)
}

function asciiHexDecode(data: Uint8Array): Uint8Array {
  let digits = ''
  for (const byte of data) {
    if (byte === 0x3e) break
    const character = String.fromCharCode(byte)
    if (/[0-9a-f]/i.test(character)) digits += character
  }
  if (digits.length % 2) digits += '0'
  return Uint8Array.from({ length: digits.length / 2 }, (_, index) =>
    parseInt(digits.slice(index * 2, index * 2 + 2), 16),
  )
}

function runLengthDecode(data: Uint8Array): Uint8Array {
  const { chunks, add } = collector()
  for (let position = 0; position < data.length;) {
    // Below 128, count + 1 bytes follow as they are; above, the next byte repeats 257 − count
    // times, so 254 gives three. 128 ends the data.
    const count = data[position++]!
    if (count === 128) break
    if (count < 128) {
      add(data.subarray(position, position + count + 1))
      position += count + 1
    } else add(new Uint8Array(257 - count).fill(data[position++] ?? 0))
  }
  return joinChunks(chunks)
}

/** Filters of data; pictures have others, which need more than the data. */
export const dataFilters: Readonly<Record<string, DataFilter>> = {
  FlateDecode: flateDecode,
  Fl: flateDecode,
  LZWDecode: lzwDecode,
  LZW: lzwDecode,
  ASCII85Decode: ascii85Decode,
  A85: ascii85Decode,
  ASCIIHexDecode: asciiHexDecode,
  AHx: asciiHexDecode,
  RunLengthDecode: runLengthDecode,
  RL: runLengthDecode,
}
