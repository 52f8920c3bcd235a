/*
 * Numbers, percentages and categories go through the chart formatters and are compared with the
 * exact text that should come out.
 */
import { expect, test } from 'vitest'
import {
  formatChartAxisValue,
  formatChartCategoryAxisValue,
  formatChartPercent,
  formatChartValue,
} from './value-formats'

// Commas behind the last digit divide by a thousand each: 12,345,678 with two of them is
// 12.345678, shown as 12.3M.
test.each<[value: number, code: string | undefined, text: string]>([
  [1234.5, '#,##0.00', '1,234.50'],
  [-1234.5, '#,##0;(#,##0)', '(1,235)'],
  [-1234.5, '(#,##0)', '(1,235)'],
  [-5, '0.0', '-5.0'],
  [0.256, '0.0%', '25.6%'],
  [0, '0;-0;"–"', '0'],
  [12, '0.0" kg"', '12.0kg'],
  [12, '[$-409][Red]"Q0 "0', 'Q012'],
  [12_345_678, '0.0,,"M"', '12.3M'],
  [12_345_678, '#,##0,', '12,346'],
  [1234.5, '[$-de-DE]#,##0.00 "v.H."', '1.234,50v.H.'],
  [1 / 3, '[$-de-DE]General', '0,33'],
  [1234.5, '[$-de]#,##0.0', '1.234,5'],
  [1 / 3, undefined, '0.33'],
  [7, 'General', '7'],
  [-0.001, undefined, '0'],
  [1.005, '"£"0.00', '£1.01'],
  [-2.675, undefined, '-2.68'],
])('%d as %s is %s', (value, code, text) => expect(formatChartValue(value, code)).toBe(text))

test('values that are in percent already are not multiplied', () => {
  expect(formatChartAxisValue(25.6, '0.0%', true)).toBe('25.6%')
  // 12.96 rounds to 13.0 and drops the zero; -0.04 rounds to zero and drops its sign.
  expect([12.345, 12.96, -0.04].map(formatChartPercent)).toEqual(['12.3%', '13%', '0%'])
})

// Serial 45296 is 5 January 2024, or 1462 days later when counting starts in 1904. Codes that ask
// for hours give the category back unchanged.
test.each<[category: string, code: string, text: string, date1904?: boolean]>([
  ['45296', 'mmm-yy', 'Jan-24'],
  ['45296', 'yyyy-mm-dd', '2028-01-06', true],
  ['45631', 'mmmm d yyyy', 'December 5 2024'],
  ['45296', 'ddd d', 'Fri 5'],
  ['45296', 'hh:mm', '45296'],
  ['45296', '0 "days"', '45296days'],
  ['North', '0.0', 'North'],
  ['', 'mmm', ''],
])('the category %s as %s is %s', (category, code, text, date1904) =>
  expect(formatChartCategoryAxisValue(category, code, date1904)).toBe(text),
)
