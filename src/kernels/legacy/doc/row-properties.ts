/*
 * Builds one table row from a list of stored properties. A plain row is the start, and each
 * property changes it in place, so where two set the same thing the later one wins. Shading and
 * cell margins go only onto cells that are in the row already, and the cell definition replaces
 * the whole list, so it has to come before them.
 */
import type { Border } from '../document/borders'
import { type CellShape, plainRow, type RowShape } from '../document/tables'
import { borderFrom, oldShade, shadeFrom } from './colors'
import { viewOf } from './file'
import type { Property } from './properties'

const SIDES = ['top', 'left', 'bottom', 'right', 'insideH', 'insideV']
const DIRECTIONS: Readonly<Record<number, string>> = { 1: 'tbRl', 3: 'btLr', 4: 'lrTbV', 5: 'tbRlV' }
const ALIGNS = [undefined, 'center', 'bottom']
/** Lists of backgrounds go on after 22 cells. */
const SHADES: Readonly<Record<number, number>> = { 0xd612: 0, 0xd616: 22, 0xd60c: 44 }

export function rowOf(properties: Iterable<Property>): RowShape {
  const row = plainRow()
  for (const property of properties) changeRow(row, property)
  return row
}

function changeRow(row: RowShape, { code, data, value, signed }: Property): void {
  // Entry 0 belongs to cell `first`. With `first` 22 and `size` 10, cell 23 reads bytes 10 to 19.
  // Cells before `first`, or whose entry isn't complete, keep the background they had.
  const shade = (first: number, size: number, read: (at: number) => number | undefined) => {
    row.cells = row.cells.map((cell, index) => {
      const at = (index - first) * size
      return index < first || at + size > data.length ? cell : { ...cell, background: read(at) }
    })
  }
  // The start may be 0, so this has to compare with undefined; a test for truth would skip the
  // first list.
  if (SHADES[code] !== undefined) return shade(SHADES[code]!, 10, (at) => shadeFrom(data, at))
  switch (code) {
    case 0x5400:
    case 0x548a:
      row.align = [undefined, 'center', 'right'][value]
      return
    case 0x9602:
      row.gap = signed
      return
    case 0x9407:
      row.height = signed
      return
    case 0x3403:
    case 0x3466:
      row.isKept = value !== 0
      return
    case 0x3404:
      row.isHeader = value !== 0
      return
    case 0xd605:
    case 0xd613:
      row.borders = bordersFrom(data, 0, 6, code === 0xd605 ? 4 : 8)
      return
    case 0xd609:
      return shade(0, 2, (at) => oldShade(viewOf(data).getUint16(at, true)))
    case 0xd632:
    case 0xd634: {
      // Which cells, which sides, and how far.
      if (data.length < 6 || data[3] !== 3) return
      const width = viewOf(data).getInt16(4, true)
      // Bit n stands for side n of the list: 0x0a has bits 1 and 3, which gives left and right.
      const sides = SIDES.filter((_, index) => index < 4 && data[2]! & (1 << index))
      const margins = Object.fromEntries(sides.map((side) => [side, width]))
      if (code === 0xd634) row.margins = { ...row.margins, ...margins }
      else {
        // The first cell counts and the end doesn't: 1 and 3 change cells 1 and 2. Sides that
        // aren't named keep their margins.
        row.cells = row.cells.map((cell, index) =>
          index < data[0]! || index >= data[1]! ? cell : { ...cell, margins: { ...cell.margins, ...margins } },
        )
      }
      return
    }
    case 0xd608:
      readCells(row, data)
  }
}

/** A cell without a border of its own has the table's. */
function bordersFrom(
  data: Uint8Array,
  start: number,
  count: number,
  size: 4 | 8,
  isTable = true,
): Readonly<Record<string, Border>> {
  const found = SIDES.slice(0, count).flatMap((side, index) => {
    const border = borderFrom(data, start + index * size, size)
    return border && (isTable || border.kind) ? [[side, border] as const] : []
  })
  return Object.fromEntries(found)
}

/** All edges, then twenty bytes for each cell; the last ones may be missing. */
function readCells(row: RowShape, data: Uint8Array): void {
  const count = data[0] ?? 0
  // One byte for the count, then one edge more than there are cells, two bytes each. Three cells
  // take 1 + 4 * 2, so their records start at byte 9.
  const start = 1 + (count + 1) * 2
  if (start > data.length) return
  const view = viewOf(data)
  row.left = view.getInt16(1, true)
  row.cells = Array.from({ length: count }, (_, index): CellShape => {
    const at = start + index * 20
    // The check above covers the edges only. A cell without a full record still gets its right
    // edge, but flags of 0 and no borders.
    const hasLook = at + 20 <= data.length
    const flags = hasLook ? view.getUint16(at, true) : 0
    const vertical = (flags >> 5) & 3
    return {
      right: view.getInt16(3 + index * 2, true),
      isJoined: (flags & 3) === 1,
      vertical: vertical === 3 ? 'restart' : vertical === 1 ? 'continue' : undefined,
      align: ALIGNS[(flags >> 7) & 3],
      direction: DIRECTIONS[(flags >> 2) & 7],
      isNoWrap: (flags & 0x2000) !== 0,
      background: undefined,
      borders: hasLook ? bordersFrom(data, at + 4, 4, 4, false) : {},
    }
  })
}
