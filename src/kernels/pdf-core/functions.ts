/*
 * Turns a function object of a PDF into a closure: its dictionary and samples are read once, and
 * later calls only compute. Stitched functions read their parts by recursion and pick one of them
 * per call. A kind or nested part that can't be read gives undefined, which callers must handle.
 */
import type { PdfFile } from './file'
import { PdfStream, type PdfValue } from './objects'

/** Numbers in, numbers out: how files describe tints. */
export type PdfFunction = (input: readonly number[]) => number[]

const clamp = (value: number, low: number, high: number) => Math.min(high, Math.max(low, value))

/** Sampled, exponential and stitched functions; undefined for small programs. */
export function readFunction(file: PdfFile, value: PdfValue, depth = 0): PdfFunction | undefined {
  const dict = file.dict(value)
  // The depth ends stitched functions that contain themselves.
  if (!dict || depth > 16) return undefined
  const list = (key: string) => file.list(dict.raw(key)).map((entry) => file.number(entry) ?? 0)
  const domain = list('Domain')
  switch (file.number(dict.raw('FunctionType'))) {
    case 0: {
      const stream = file.get(value)
      if (!(stream instanceof PdfStream)) return undefined
      const [range, size, bits] = [list('Range'), list('Size'), file.number(dict.raw('BitsPerSample')) ?? 8]
      const { data } = file.decode(stream)
      const count = range.length / 2
      const sample = (index: number) => {
        let result = 0
        for (let bit = 0; bit < bits; bit++) {
          const at = index * bits + bit
          // Bits are read from the highest down; multiplying instead of shifting keeps 32-bit
          // samples positive.
          result = result * 2 + ((data[at >> 3]! >> (7 - (at & 7))) & 1)
        }
        return result / (2 ** bits - 1)
      }
      // The nearest sample: tints need no more.
      return (input) => {
        let index = 0
        let step = 1
        for (const [axis, length] of size.entries()) {
          const [low = 0, high = 1] = domain.slice(axis * 2)
          const part = (clamp(input[axis] ?? 0, low, high) - low) / (high - low || 1)
          // The first input varies fastest: for sizes 3 and 2, inputs at the top of both domains
          // give 2 + 1 × 3, sample 5.
          index += Math.round(part * (length - 1)) * step
          step *= length
        }
        return Array.from({ length: count }, (_, output) => {
          const [low = 0, high = 1] = range.slice(output * 2)
          return low + sample(index * count + output) * (high - low)
        })
      }
    }
    case 2: {
      const [from, to] = [dict.has('C0') ? list('C0') : [0], dict.has('C1') ? list('C1') : [1]]
      const exponent = file.number(dict.raw('N')) ?? 1
      // C0 sets how many outputs there are. From 0 to 1 with N 2, an input of 0.5 gives 0.25.
      return ([x = 0]) => from.map((start, index) => start + x ** exponent * ((to[index] ?? start) - start))
    }
    case 3: {
      const parts = file.list(dict.raw('Functions')).map((entry) => readFunction(file, entry, depth + 1))
      const [bounds, encode] = [list('Bounds'), list('Encode')]
      if (!parts.length || parts.includes(undefined)) return undefined
      return ([x = 0]) => {
        // An input equal to a bound belongs to the part after it, and one past the last bound to
        // the last part. With two parts, the bound 0.5 and a domain from 0 to 1, 0.75 lies halfway
        // through the second.
        const index = bounds.findIndex((bound) => x < bound)
        const part = index < 0 ? parts.length - 1 : index
        const low = part ? bounds[part - 1]! : (domain[0] ?? 0)
        const high = bounds[part] ?? domain[1] ?? 1
        const [start = 0, end = 1] = encode.slice(part * 2)
        return parts[part]!([start + ((x - low) / (high - low || 1)) * (end - start)])
      }
    }
    default:
      return undefined
  }
}
