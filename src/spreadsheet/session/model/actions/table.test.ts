import { expect, test } from 'vitest'
import { validateSchemaValue, type ValueSchema } from '../schema-value'
import { validateSpreadsheetAction } from './table'

test.each<[string, unknown]>([
  ['Spreadsheet action must be an object', null],
  ['Unsupported spreadsheet action: cell.paint', { type: 'cell.paint' }],
  ['Unsupported spreadsheet action: undefined', {}],
  ['action.range must be a string', { type: 'range.merge', sheet: 'a', range: 1 }],
  ['action.sheet is required', { type: 'range.merge', sheet: null, range: 'A1' }],
  ['action.color is not allowed', { type: 'range.merge', sheet: 'a', range: 'A1', color: 'red' }],
  [
    'action.options.mode must be one of auto, copy, series',
    { type: 'range.fill', sheet: 'a', sourceRange: 'A1', targetRange: 'A2', options: { mode: 'x' } },
  ],
])('%s', (message, action) => expect(() => validateSpreadsheetAction(action)).toThrow(new TypeError(message)))

test('sound actions pass', () => {
  validateSpreadsheetAction({ type: 'cell.set', sheet: 'a', address: 'A1', cell: { value: null, style: { font: {} } } })
  validateSpreadsheetAction({ type: 'conditionalFormatting.remove', sheet: 'a', ranges: ['A1:B2'] })
  validateSpreadsheetAction({ type: 'row.height.set', sheet: 'a', index: 0, count: 2 })
})

test.each<[string, unknown, ValueSchema]>([
  ['v must equal "a"', 'b', { const: 'a' }],
  ['v must be a finite number', Infinity, { type: 'number' }],
  ['v must contain at least 1 items', [], { type: 'array', minItems: 1 }],
  ['v[1] must be a string', ['a', 1], { type: 'array', items: { type: 'string' } }],
  ['v uses a forbidden value', 'a', { not: { const: 'a' } }],
  [
    'v does not match any allowed shape: v must be a string; v must be null',
    1,
    { anyOf: [{ type: 'string' }, { type: 'null' }] },
  ],
  ['v.a must be a boolean', { a: 1 }, { type: 'object', additionalProperties: { type: 'boolean' } }],
])('%s', (message, value, schema) => {
  expect(() => validateSchemaValue(value, schema, 'v')).toThrow(new TypeError(message))
})

test('elements beyond positional schemas pass', () => {
  validateSchemaValue([1, 'a', {}], { type: 'array', prefixItems: [{ type: 'number' }, { type: 'string' }] }, 'v')
  validateSchemaValue('', { type: 'string', minLength: 1 }, 'v')
})
