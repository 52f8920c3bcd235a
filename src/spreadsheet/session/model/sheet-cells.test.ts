/*
 * Checks that a plain record and a view over blocks of 256 rows give the same cells, and that
 * patches share what they leave alone. The fixtures lie in two blocks, as C300 has row index 299,
 * and the tests reuse them, so a patch must leave its source unchanged. `toBe` marks where the
 * very same object has to come back, not just an equal one.
 */
import { expect, test, vi } from 'vitest'
import {
  createCellPatch,
  cellAt,
  cellBlocksOf,
  cellsIn,
  countCells,
  patchSheetCells,
  type SheetCells,
  usedRangeOf,
} from './sheet-cells'

const record: SheetCells = { A1: { value: 1 }, C300: { value: 3 }, B2: { value: 2 }, AA2: { value: 4 } }
const view = patchSheetCells(record, {})

test('a view reads like the record that it shows', () => {
  expect(Object.keys(view)).toEqual(['A1', 'B2', 'AA2', 'C300'])
  expect(JSON.parse(JSON.stringify(view))).toEqual(record)
  expect({ ...view }).toEqual(record)
  expect(view.B2).toBe(record.B2)
  // `B02` is refused for its leading zero, although B2 is populated.
  expect(['B2' in view, 'B3' in view, 'toString' in view, 'B02' in view]).toEqual([true, false, false, false])
  expect(() => {
    ;(view as Record<string, unknown>).A1 = {}
  }).toThrow(TypeError)
})

test.each([
  ['a record', record],
  ['a view', view],
])('ranges of %s are walked row by row', (_, cells) => {
  // Column 2 is the last one here, so AA2 at column 26 is left out.
  const range = { start: { row: 1, column: 0 }, end: { row: 400, column: 2 } }
  expect(Array.from(cellsIn(cells, range), ({ row, column, cell }) => [row, column, cell.value])).toEqual([
    [1, 1, 2],
    [299, 2, 3],
  ])
  expect(cellAt(cells, 1, 26)).toEqual({ value: 4 })
  expect(countCells(cells)).toBe(4)
  expect(usedRangeOf(cells)).toEqual({ start: { row: 0, column: 0 }, end: { row: 299, column: 26 } })
})

test('a patch keeps the blocks that it leaves alone', () => {
  const patched = patchSheetCells(view, { A1: null, B1: { value: 5 } })
  expect(patched).toEqual({ B1: { value: 5 }, B2: { value: 2 }, AA2: { value: 4 }, C300: { value: 3 } })
  expect(cellBlocksOf(patched)![1]).toBe(cellBlocksOf(view)![1])
  expect(view.A1).toEqual({ value: 1 })
  expect(() => patchSheetCells(view, { a1: null })).toThrow('Invalid cell address: a1')
})

test('the patch between two views is made when it is read', () => {
  const after = patchSheetCells(view, { A1: null, B1: { value: 5 } })
  const patch = createCellPatch(view, after)
  // The patch carries both views, so `after` itself comes back without any cells being compared.
  expect(patchSheetCells(view, patch)).toBe(after)
  expect(JSON.parse(JSON.stringify(patch))).toEqual({ A1: null, B1: { value: 5 } })
  // `record` isn't the patch's first view, so here the changes are worked out and applied.
  expect(patchSheetCells(record, patch)).toEqual(after)
})

test("views and patches of the kernel's own copy of this module are known", async () => {
  // The next import evaluates the module anew; both copies still find each other's blocks because
  // `Symbol.for` gives them the same symbols.
  vi.resetModules()
  const copy = await import('./sheet-cells')
  const before = copy.patchSheetCells(record, {})
  const after = copy.patchSheetCells(before, { A1: null })
  expect(cellBlocksOf(before)).toBe(copy.cellBlocksOf(before))
  expect(patchSheetCells(before, copy.createCellPatch(before, after))).toBe(after)
})
