/*
 * Checks what a copy takes from a sheet and what a paste turns it into. Parts cut out of a sheet
 * are read back through `cellMatrix`, so expectations are plain grids counted from the part's own
 * corner. The later tests feed hand-made cells or payloads to the conversions for another sheet or
 * workbook, where a formula either survives as written or gives way to its `cachedValue`.
 */
import { expect, test } from 'vitest'
import { createWorksheetState, parseRangeAddress, plainCellValue } from '../../session'
import {
  cellMatrix,
  cellsForOtherSheet,
  cellsForOtherWorkbook,
  joinedPart,
  marksWithin,
  shownPart,
} from './spreadsheet-payload'

// Hidden rows are counted from zero, so `[1]` drops A2. Row 3 then moves up to row 2: the relative
// A3 in its formula becomes A2, while `$A$1` stays.
test('of a filtered list only the rows that one sees are copied, and their formulas stay with their rows', () => {
  const sheet = {
    ...createWorksheetState('Sheet'),
    cells: { A1: { value: 1 }, A2: { value: 2 }, A3: { value: 3 }, B3: { formula: '=A3*$A$1' } },
  }
  const part = shownPart(sheet, { start: { row: 0, column: 0 }, end: { row: 2, column: 1 } }, [1])
  expect(cellMatrix(part.sheet, part.range)).toEqual([
    [{ value: 1 }, {}],
    [{ value: 3 }, { formula: '=A2*$A$1' }],
  ])
})

// Areas join when they span the same rows or the same columns, and come out in sheet order even if
// C was picked before A. A1:A2 and C2:C3 share neither, hence `undefined`.
test.each([
  [
    ['C1:C3', 'A1:A3'],
    [],
    [
      ['a', 3],
      ['b', 5],
      ['c', 7],
    ],
  ],
  [
    ['A1:A3', 'C1:C3'],
    [1],
    [
      ['a', 3],
      ['c', 7],
    ],
  ],
  [
    ['A1:C1', 'A3:C3'],
    [],
    [
      ['a', 1, 3],
      ['c', 3, 7],
    ],
  ],
  [['A1:A2', 'C2:C3'], [], undefined],
])('the areas %j are copied together, if they fit', (areas, hidden, expected) => {
  const texts = { A1: { value: 'a' }, A2: { value: 'b' }, A3: { value: 'c' } }
  const numbers = { B1: { value: 1 }, B2: { value: 2 }, B3: { value: 3 } }
  const results = { C1: { formula: '=B1*2+1', cachedValue: 3 }, C2: { value: 5 }, C3: { value: 7 } }
  const sheet = { ...createWorksheetState('Sheet'), cells: { ...texts, ...numbers, ...results } }
  const part = joinedPart(sheet, areas.map(parseRangeAddress), hidden)
  expect(part && cellMatrix(part.sheet, part.range).map((row) => row.map(plainCellValue))).toEqual(expected)
  // With A and C joined, the formula of C1 lands in B1, where `=B1*2+1` would read itself; its
  // result 3 has to stand there instead.
  expect(part?.sheet.cells.B1?.formula).toBeUndefined()
})

test('on another sheet, formulas that read their row of a table become their results', () => {
  const cells = [
    [
      { formula: '=Sales[@Count]*2', cachedValue: 6 },
      { formula: '=SUM(Sales[Count])', cachedValue: 9 },
    ],
  ]
  expect(cellsForOtherSheet(cells)).toEqual([[{ value: 6 }, cells[0]![1]]])
})

test('bars go along to another workbook, over the cells that were copied', () => {
  const rule = { type: 'dataBar', color: '#FF0000' } as const
  const common = { priority: 1, ranges: ['B2:C9', 'E1:E2'] }
  const sheet = {
    ...createWorksheetState('Sheet'),
    conditionalFormatting: [
      { ...rule, ...common, id: 'a' },
      { type: 'expression', formula: 'B2>1', ...common, id: 'b' },
    ],
  }
  const areas = [{ start: { row: 1, column: 0 }, end: { row: 2, column: 1 } }]
  // Sheet rows 0, 3, 4 become rows 0, 1, 2 of the copy. B2:C9 begins at sheet row 1, so it covers
  // copied rows 1 and 2; column E isn't copied, and the expression rule yields nothing.
  expect(marksWithin(sheet, [0, 3, 4], [1, 2])).toEqual([{ areas, rule }])
})

test('dates stay the same in a workbook that counts its days from another year', () => {
  const format = (numberFormat: string, value: number) => ({ value, style: { numberFormat } })
  const cells = [[format('yyyy-mm-dd', 3000), format('h:mm', 0.5), { value: 3000 }]]
  const payload = { version: 1, workbookId: 'a', sheetId: 'b', range: 'A1:C1', merges: [], cells } as const
  const at = { row: 0, column: 0 }
  // The two day counts lie 1462 days apart: 3000 becomes 4462 one way and 1538 the other. A bare
  // time and a number without a date format must not shift.
  const valuesIn = (from: 1904 | undefined, to: 1904 | undefined) =>
    cellsForOtherWorkbook({ ...payload, ...(from && { dateSystem: from }) }, at, to).cells[0]!.map(({ value }) => value)
  expect(valuesIn(1904, undefined)).toEqual([4462, 0.5, 3000])
  expect(valuesIn(undefined, 1904)).toEqual([1538, 0.5, 3000])
  expect(valuesIn(1904, 1904)).toEqual([3000, 0.5, 3000])
})

test('in another workbook, cells look as rules made them look', () => {
  const cells = [[{ value: 'late', style: { font: { bold: true } } }, {}]]
  // Keys are row and column within the copied range, so `0,0` is C3.
  const ruledStyles = { '0,0': { fill: '#FF0000' }, '0,1': { fill: '#FF0000' } }
  const payload = { version: 1, workbookId: 'a', sheetId: 'b', range: 'C3:D3', merges: [], cells, ruledStyles } as const
  expect(cellsForOtherWorkbook(payload, { row: 0, column: 0 }).cells).toEqual([
    [{ value: 'late', style: { font: { bold: true }, fill: '#FF0000' } }, { style: { fill: '#FF0000' } }],
  ])
})

// The formula lands one column right of the given address. It yields 6 if `$B$2` or `$B$3` would
// then be its own cell, if `$B$3` was copied but lands elsewhere, if B1 would move above the first
// row, or if it uses a name of the old workbook.
test.each([
  ['=B3*$B$2', 'A2', 6],
  ['=B3*$B$2', 'F9', '=B3*$B$2'],
  ['=B3*$B$3', 'A3', 6],
  ['=B3*$B$3', 'B3', '=B3*$B$3'],
  ['=B3*$B$3', 'F9', 6],
  ['=SUM($B3:$C3)', 'B20', '=SUM($B3:$C3)'],
  ['=B1*2', 'A1', 6],
  ['=weeks()', 'F9', 6],
])('%s of C3 pasted with B3 into another workbook from %s on is %s', (formula, at, expected) => {
  const cells = [[{ value: 3 }, { formula, cachedValue: 6 }]]
  const payload = {
    version: 1,
    workbookId: 'a',
    sheetId: 'b',
    range: 'B3:C3',
    merges: [],
    names: ['weeks'],
    cells,
  } as const
  const [[, cell] = []] = cellsForOtherWorkbook(payload, parseRangeAddress(at).start).cells
  expect(cell!.formula ?? cell!.value).toBe(expected)
})

test('cells that a formula filled keep their values in another workbook unless it comes along', () => {
  const filling = (formula: string, formulaRange: string) => [
    { formula, cachedValue: 1, formulaType: 'array', formulaRange, dynamicArray: true } as const,
    { value: 2, formulaType: 'spill', formulaRange } as const,
  ]
  // The last row holds just the spilled cell, without the formula that filled it.
  const cells = [filling('=weeks()', 'A1:B1'), filling('=SEQUENCE(1,2)', 'A2:B2'), filling('=A9', 'A3:B3').slice(1)]
  const payload = {
    version: 1,
    workbookId: 'a',
    sheetId: 'b',
    range: 'A1:B3',
    merges: [],
    names: ['weeks'],
    cells,
  } as const
  const pasted = cellsForOtherWorkbook(payload, { row: 0, column: 0 }).cells
  expect(pasted.map((row) => row.map(({ formula, formulaType, value }) => formula ?? formulaType ?? value))).toEqual([
    [1, 2],
    ['=SEQUENCE(1,2)', 'spill'],
    [2],
  ])
})
