import { viewOf } from '../sfnt'

/** Formats whose header has a language of 32 bits, which packing programs leave as garbage. */
const WIDE_FORMATS = new Set([8, 10, 12, 13])

/** A copy of the character map that browsers accept. */
export function mendCharacterMap(cmap: Uint8Array): Uint8Array {
  const table = cmap.slice()
  const view = viewOf(table)
  const count = table.length < 4 ? 0 : view.getUint16(2)
  for (let record = 4; record < Math.min(4 + 8 * count, table.length - 7); record += 8) {
    const subtable = view.getUint32(record + 4)
    if (subtable + 12 <= table.length && WIDE_FORMATS.has(view.getUint16(subtable))) view.setUint32(subtable + 8, 0)
  }
  return table
}

/** A copy of the kerning that announces no more subtables than it has. */
export function mendKerning(kern: Uint8Array): Uint8Array {
  const table = kern.slice()
  const view = viewOf(table)
  if (table.length < 4 || view.getUint16(0) !== 0) return table
  const announced = view.getUint16(2)
  let found = 0
  for (let at = 4; found < announced && at + 14 <= table.length; found += 1) {
    const length = view.getUint16(at + 2)
    // A length of 0 would stay in place; lengths of large subtables overflow and say nothing.
    at += Math.max(length, 1)
  }
  view.setUint16(2, found)
  return table
}
