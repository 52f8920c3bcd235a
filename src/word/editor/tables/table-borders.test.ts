/*
 * Checks which cells get new borders, and on which edges, when a border choice is applied to part
 * of a small grid.
 */
import { expect, test } from 'vitest'
import type { TableGridEntry } from '@/word/model'
import { borderedCells } from './table-borders'

/** Three rows of two cells: a b, c d, e f. */
const cells = [...'abcdef'].map((id, index) => {
  // Index 3, the cell d, gives row 1 and column 1; each cell covers one row and one column.
  const [row, column] = [Math.floor(index / 2), index % 2]
  return { cell: { id }, rowIndex: row, rowEndIndex: row, columnStart: column, columnEnd: column } as TableGridEntry
})

// For "outside" with c chosen, c gets its four edges, while a, d and e get the one edge that lies
// against it.
test.each([
  ['none', 'cd', 'a:bottom b:bottom c:top,right,bottom,left d:top,right,bottom,left e:top f:top'],
  ['outside', 'c', 'a:bottom c:top,right,bottom,left d:left e:top'],
  ['bottom', 'ab', 'a:bottom b:bottom c:top d:top'],
  ['inside-vertical', 'cd', 'c:right d:left'],
] as const)('"%s" for %s also changes the cells on the other side of a line', (target, chosen, expected) => {
  const picked = cells.filter(({ cell }) => chosen.includes(cell.id))
  const others = cells.filter((entry) => !picked.includes(entry))
  const changed = borderedCells(picked, others, target, { style: 'single', widthPt: 3, color: '#000000' })
  const found = changed.map(({ cellId, borders }) => `${cellId}:${Object.keys(borders).join(',')}`)
  expect(found.toSorted().join(' ')).toBe(expected)
})
