/*
 * Pins the estimates of text sizes to hand-worked numbers, first for single texts and then for
 * whole rows and columns.
 */
import { expect, test } from 'vitest'
import { estimateAutoColumnWidth, estimateAutoRowHeights, estimateCellTextHeight, estimateTextWidth } from './autofit'
import { createWorksheetState } from './workbook-state'

test('widths follow characters, family and weight', () => {
  // Three capitals of 62 units make 186, times 12 * 4 / 300.
  expect(estimateTextWidth('ABC', 12)).toBeCloseTo(29.76)
  expect(estimateTextWidth('ABC', 12, 'Carlito', true)).toBeCloseTo(30.9504)
  expect(estimateTextWidth('ABC', 12, 'Courier New')).toBeCloseTo(33.3312)
  // A tab is 200 units, a space 33 and the ideograph 100.
  expect(estimateTextWidth('\t 中', 12)).toBeCloseTo(3.33 * 16)
})

test('heights follow lines and wrapping', () => {
  expect(estimateCellTextHeight('', undefined, 100)).toBeCloseTo(20.55)
  const text = 'a'.repeat(20)
  // Twenty letters take 176 pixels; less the 14 of padding, 88 are usable, hence two lines.
  expect(estimateCellTextHeight(text, { wrapText: true }, 14 + 88)).toBeCloseTo(((2 * 18.4 + 9) * 3) / 4)
  expect(estimateCellTextHeight(text, {}, 14 + 88)).toBeCloseTo(20.55)
  // A hundred lines stop at the maximum.
  expect(estimateCellTextHeight('\n'.repeat(99), {}, 100)).toBe(409)
})

test('rows and columns fit their cells', () => {
  const font = { size: 30 }
  const sheet = {
    ...createWorksheetState('Sheet', { rowCount: 9, columnCount: 3, merges: ['A2:C4'] }),
    cells: {
      A1: { value: 'x', style: { font } },
      A2: { value: 'merged', style: { font: { size: 50 } } },
      B9: { value: '1'.repeat(40) },
    },
  }
  const heights = estimateAutoRowHeights(sheet, 0, 5, (address) => String(sheet.cells[address as 'A1']?.value ?? ''))
  // The merged text's height is shared equally by rows 2 to 4.
  const merged = ((50 * 4 * 1.15) / 3 + 9) * 0.75
  expect([...heights.values()].map((height) => Math.round(height * 100) / 100)).toEqual([
    41.25,
    ...Array(3).fill(Math.round((merged / 3) * 100) / 100),
    20.55,
  ])
  const value = (address: string) => String(sheet.cells[address as 'A1']?.value ?? '')
  // Forty digits take 352 pixels: 352 / 7 + 2.
  expect(estimateAutoColumnWidth(sheet, 1, value)).toBeCloseTo(52.29)
  expect(estimateAutoColumnWidth(sheet, 2, value)).toBeUndefined()
})
