import { expect, test } from 'vitest'
import { createWorksheetState } from '../../session'
import { cellMatrix, cellsForOtherSheet, shownPart } from './spreadsheet-payload'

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

test('on another sheet, formulas that read their row of a table become their results', () => {
  const cells = [
    [
      { formula: '=Sales[@Count]*2', cachedValue: 6 },
      { formula: '=SUM(Sales[Count])', cachedValue: 9 },
    ],
  ]
  expect(cellsForOtherSheet(cells)).toEqual([[{ value: 6 }, cells[0]![1]]])
})
