/*
 * Checks which cell values count as dates, how a column's values merge into filter options, and
 * where named periods start and end, all on literal input without a workbook.
 */
import { expect, test } from 'vitest'
import { collectFilterOptions, datePeriodRange, recogniseFilterDate } from './filter-options'

// Quoted letters in a format do not make a date. Serial 60 is the 29 February 1900 that the 1900
// system counts, and 30 February fails because it rolls over into March.
test.each([
  [44927, 'yyyy-mm-dd', 1900, { year: 2023, month: 1, day: 1 }],
  [44927, '0.00', 1900, undefined],
  [44927, '"day" 0', 1900, undefined],
  [60, 'd/m/yy', 1900, { year: 1900, month: 2, day: 29 }],
  [0, 'yyyy-mm-dd', 1904, { year: 1904, month: 1, day: 1 }],
  [-1, 'yyyy', 1900, undefined],
  ['2023-02-28', 'General', 1900, { year: 2023, month: 2, day: 28 }],
  ['2023-02-30', 'General', 1900, undefined],
] as const)('%s as %s (%s) is the date %o', (value, format, system, date) => {
  expect(recogniseFilterDate(value, format, system)).toEqual(date)
})

// The listed counts add up to 7 of 10 rows, which leaves 3 blanks. The first spelling, "Item 2",
// stands for both.
test('options are numbers, texts without regard to case, then blanks', () => {
  const value = (one: string | number, count: number, ...numberFormats: string[]) => ({
    value: one,
    count,
    numberFormats: numberFormats.length ? numberFormats : ['General'],
  })
  const values = [
    value('item 10', 1),
    value('Item 2', 1),
    value('item 2', 2),
    value(44927, 2, 'yyyy', '0'),
    value(7, 1),
  ]
  expect(collectFilterOptions(values, 10)).toEqual([
    { value: 7, count: 1 },
    { value: 44927, count: 2 },
    { value: 'Item 2', count: 3 },
    { value: 'item 10', count: 1 },
    { value: null, count: 3 },
  ])
})

// The end is exclusive. 27 December 2026 is a Sunday, so its week began six days earlier.
test.each([
  ['thisWeek', [2026, 12, 27], ['2026-12-21', '2026-12-28']],
  ['thisWeek', [2026, 12, 21], ['2026-12-21', '2026-12-28']],
  ['lastMonth', [2026, 1, 5], ['2025-12-01', '2026-01-01']],
  ['thisQuarter', [2026, 12, 1], ['2026-10-01', '2027-01-01']],
  ['yearToDate', [2026, 12, 31], ['2026-01-01', '2027-01-01']],
] as const)('%s of %o', (period, [year, month, day], range) => {
  expect(datePeriodRange(period, { year, month, day })).toEqual(range)
})
