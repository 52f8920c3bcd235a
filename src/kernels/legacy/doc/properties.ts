import { viewOf } from './file'

/** One change of a look: its number and what it sets. */
export interface Property {
  readonly code: number
  readonly data: Uint8Array
  /** The first bytes as a number, with and without sign. */
  readonly value: number
  readonly signed: number
}

const SIZES = [1, 1, 2, 4, 2, 2, 0, 3]
const CELLS = 0xd608
const TABS = 0xc615
/** Long lists stand in a stream of their own. */
const ELSEWHERE = [0x6645, 0x6646]

export function* propertiesOf(list: Uint8Array, elsewhere: Uint8Array, level = 0): Generator<Property, void> {
  const view = viewOf(list)
  let at = 0
  while (at + 2 < list.length) {
    const code = view.getUint16(at, true)
    at += 2
    let size = SIZES[code >> 13]!
    if (size === 0) {
      if (code === CELLS) {
        size = at + 2 <= list.length ? view.getUint16(at, true) - 1 : 0
        at += 2
      } else {
        size = list[at]!
        at++
        // A long list of tabs says its length by its two counts.
        if (code === TABS && size === 255) {
          const removed = list[at] ?? 0
          size = 2 + removed * 4 + (list[at + 1 + removed * 4] ?? 0) * 3
        }
      }
    }
    const data = list.subarray(at, at + size)
    if (data.length < size) return
    at += size
    if (ELSEWHERE.includes(code)) {
      const place = viewOf(data).getUint32(0, true)
      if (level > 0 || place + 2 > elsewhere.length) continue
      const length = viewOf(elsewhere).getUint16(place, true)
      yield* propertiesOf(elsewhere.subarray(place + 2, place + 2 + length), elsewhere, level + 1)
      continue
    }
    let value = 0
    for (let index = Math.min(size, 4) - 1; index >= 0; index--) value = value * 256 + data[index]!
    const sign = 2 ** (Math.min(size, 4) * 8 - 1)
    yield { code, data, value, signed: value >= sign ? value - sign * 2 : value }
  }
}
