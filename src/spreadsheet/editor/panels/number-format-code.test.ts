/*
 * Takes format codes apart into a category with its choices and builds them again, so the two
 * directions can't drift apart unnoticed. The percentage with more than ten decimals lies outside
 * the recognised choices and has to survive as custom.
 */
import { expect, test } from 'vitest'
import { buildNumberFormatCode, classifyNumberFormat } from './number-format-code'

test.each([
  ['0.00%', 'percentage', { decimals: 2 }],
  ['0.000000000000%', 'custom', {}],
  ['@', 'text', {}],
  ['general', 'general', {}],
  ['  ', 'general', {}],
  ['0.00', 'number', { decimals: 2, thousands: false }],
  ['#,##0', 'number', { decimals: 0, thousands: true }],
  ['#,##0.00_);[Red]\\(#,##0.00\\)', 'number', { negative: 3, thousands: true }],
  ['"€"#,##0.00;[Red]"€"#,##0.00', 'currency', { symbol: '€', negative: 1 }],
  ['_("$"* #,##0.00_);_("$"* \\(#,##0.00\\);_("$"* "-"??_);_(@_)', 'accounting', { symbol: '$', decimals: 2 }],
  ['yyyy-mm-dd', 'date', { type: 'yyyy-mm-dd' }],
  ['# ?/?', 'fraction', {}],
  ['0.0 "kg"', 'custom', { type: '0.0 "kg"' }],
])('%s is %s, and comes back from its choices', (code, category, options) => {
  const found = classifyNumberFormat(code)
  // A partial match: a row lists only the choices that matter to it.
  expect(found).toMatchObject({ category, options })
  expect(buildNumberFormatCode(found.category, found.options).toLowerCase()).toBe(
    code.trim().toLowerCase() || 'general',
  )
})
