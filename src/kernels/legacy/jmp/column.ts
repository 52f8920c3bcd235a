import { ConvertError } from '@/ooxml'
import type { CellValue } from '@/spreadsheet/session/model'
import { Gunzip } from 'fflate'
import type { Warnings } from '../warnings'
import { TableBytes } from './bytes'
import { type ColumnFormat, formatOf } from './formats'

export interface JmpColumn {
  readonly name: string
  /** By row; null where a value is missing. */
  readonly values: readonly CellValue[]
  readonly numberFormat?: string
}

/** Bytes that packed columns may still come to. */
interface Budget {
  left: number
}

const PACKED = [0xef, 0xbe, 0xfe, 0xca]

/** Reads one column. Row states are no data: of them there is only the name. */
export function readColumn(
  table: TableBytes,
  { start, end }: { readonly start: number; readonly end: number },
  rows: number,
  warnings: Warnings,
  budget: Budget,
): JmpColumn {
  const length = table.u16(start)
  const name = new TextDecoder().decode(table.slice(start + 2, length))
  const at = start + 2 + length
  const kinds = Array.from({ length: 6 }, (_, index) => table.u8(at + index)) as [
    number,
    number,
    number,
    number,
    number,
    number,
  ]
  const [kind, second, , , fifth, sixth] = kinds
  const isText = kind === 0x02 || (kind === 0x09 && (second === 1 || second === 2))
  if (kind === 0x03 || (kind === 0x09 && second === 3)) {
    warnings.add('Row states were left out')
    return { name, values: [] }
  }
  const isUnpacked = kind !== 0x09 && kind !== 0x0a
  try {
    if (isText) {
      if (isUnpacked) checkEnd(table, at + 12, end, rows * fifth)
      return { name, values: readTexts(table, at, end, rows, kinds, budget) }
    }
    const format = formatOf(kinds)
    if (kind === 0x01 || kind === 0x0a) {
      if (isUnpacked) checkEnd(table, at + 13, end, rows * sixth)
      const data = isUnpacked ? table.slice(at, end - at) : unpacked(table, at + 6, end, rows * sixth, budget)
      return numbers(name, new TableBytes(data), rows, sixth, format)
    }
    if (kind === 0xff || kind === 0xfe || kind === 0xfc) {
      checkEnd(table, at + 12, end, rows * fifth)
      return numbers(name, new TableBytes(table.slice(at, end - at)), rows, fifth, format)
    }
  } catch (error) {
    if (!(error instanceof ConvertError) || error.isFatal) throw error
    warnings.add('Damaged columns were left empty')
    return { name, values: [] }
  }
  warnings.add('Columns of an unknown kind were left empty')
  return { name, values: [] }
}

/** Where the values of a column begin, behind its formula, notes and other settings. */
function behindSettings(table: TableBytes, start: number): number {
  const others = start + 8 + table.i64(start) + 2
  return others + 4 + table.u32(others)
}

/**
 * Values are found from the end of their column, so all would be wrong in a file that has lost its last bytes. `size` is
 * that of all values; 0 for texts of any length, which say it themselves.
 */
function checkEnd(table: TableBytes, settings: number, end: number, size: number): void {
  if (end < table.length) return
  const start = behindSettings(table, settings)
  if (start + (size || 8 + table.i64(start)) > end) throw ConvertError.malformed('a column is cut off')
}

/** The values are the last bytes of a column. */
function numbers(name: string, data: TableBytes, rows: number, size: number, format: ColumnFormat): JmpColumn {
  const start = data.length - rows * size
  const missing = size === 8 ? NaN : -(2 ** (size * 8 - 1)) + 1
  const values = Array.from({ length: rows }, (_, row): CellValue => {
    const value = size === 8 ? data.f64(start + row * 8) : data.integer(start + row * size, size, true)
    return Number.isNaN(value) || value === missing ? null : format.value(value)
  })
  return { name, values, ...(format.code ? { numberFormat: format.code } : {}) }
}

const decoder = new TextDecoder()
const textOf = (bytes: Uint8Array) => {
  const end = bytes.indexOf(0)
  return decoder.decode(end < 0 ? bytes : bytes.subarray(0, end)) || null
}

function readTexts(
  table: TableBytes,
  at: number,
  end: number,
  rows: number,
  [kind, , third, fourth, width]: readonly number[],
  budget: Budget,
): CellValue[] {
  const isPacked = kind === 0x09
  if (width! > 0) {
    const data = isPacked ? unpacked(table, at + 6, end, rows * width!, budget) : table.slice(at, end - at)
    const start = data.length - rows * width!
    if (start < 0) throw ConvertError.malformed('a column is cut off')
    return Array.from({ length: rows }, (_, row) => {
      const from = start + row * width!
      return textOf(data.subarray(from, from + width!))
    })
  }
  if (third || fourth) throw ConvertError.malformed('an unknown kind of texts')
  if (isPacked) {
    const data = new TableBytes(unpacked(table, at + 6, end, rows, budget))
    if (data.length >= 25 && data.i64(0) === data.length) return pooledTexts(data, rows)
    return listedTexts(data, data.u8(8), 13, rows)
  }
  const place = behindSettings(table, at + 12) + 8
  const size = table.u8(place)
  return listedTexts(new TableBytes(table.slice(place + 5, end - place - 5)), size, 0, rows, true)
}

/** Lengths of all texts, then the texts. Those that end a column end with it. */
function listedTexts(data: TableBytes, size: number, start: number, rows: number, isAtEnd = false): CellValue[] {
  const lengths = Array.from({ length: rows }, (_, row) => data.integer(start + row * size, size, false))
  const total = lengths.reduce((sum, length) => sum + length, 0)
  let at = isAtEnd ? data.length - total : start + rows * size
  return lengths.map((length) => {
    const text = textOf(data.slice(at, length))
    at += length
    return text
  })
}

/** Each row names one of the texts that stand behind them. */
function pooledTexts(data: TableBytes, rows: number): CellValue[] {
  const size = data.u8(25)
  const places = Array.from({ length: rows }, (_, row) => data.integer(26 + row * size, size, false))
  let at = 26 + rows * size
  const lengthSize = data.u8(at++)
  const texts: CellValue[] = [null]
  const most = places.reduce((highest, place) => Math.max(highest, place), 0)
  while (texts.length <= most) {
    const length = data.integer(at, lengthSize, false)
    texts.push(textOf(data.slice(at + lengthSize, length)))
    at += lengthSize + length
  }
  return places.map((place) => texts[place] ?? null)
}

/** What a packed column holds. `least` bytes it must have, so that a wrong length is found before it takes memory. */
function unpacked(table: TableBytes, from: number, end: number, least: number, budget: Budget): Uint8Array {
  let at = from
  while (at + 20 <= end && !PACKED.every((byte, index) => table.u8(at + index) === byte)) at++
  if (at + 20 > end) throw ConvertError.malformed('a packed column is missing')
  const packedSize = table.i64(at + 4)
  const size = table.i64(at + 12)
  const isPossible = packedSize > 0 && at + 20 + packedSize <= end && size >= least
  if (!isPossible) throw ConvertError.malformed('a packed column has an impossible length')
  budget.left -= size
  if (budget.left < 0) throw ConvertError.resourceLimit('size', 'the columns are too large')
  const data = new Uint8Array(size)
  let length = 0
  const gunzip = new Gunzip((piece) => {
    if (length + piece.length > size) throw ConvertError.malformed('a packed column is longer than it says')
    data.set(piece, length)
    length += piece.length
  })
  gunzip.push(table.slice(at + 20, packedSize), true)
  if (length < size) throw ConvertError.malformed('a packed column is shorter than it says')
  return data
}
