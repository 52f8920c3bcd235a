/*
 * Pins the messages with which actions and plain schema values are refused, and a few inputs that
 * must pass. The first two tables and the sound actions go through `validateSpreadsheetAction`,
 * which finds the schema by `type`; the last two tests hand small schemas straight to
 * `validateSchemaValue`. Each message starts with the path to the faulty value, so that a caller
 * can tell what to mend.
 */
import { expect, test } from 'vitest'
import type { SchemaRecord } from '@/schema'
import { validateSchemaValue } from '../schema-value'
import { validateSpreadsheetAction } from './table'

// An error object makes `toThrow` compare the whole message, so the list of allowed fields must
// match to its end. A `sheet` of null counts as missing and gives "is required", not a complaint
// about its type.
test.each<[string, unknown]>([
  ['Spreadsheet action must be an object', null],
  ['Unsupported spreadsheet action: cell.paint', { type: 'cell.paint' }],
  ['Unsupported spreadsheet action: undefined', {}],
  ['action.range must be a string', { type: 'range.merge', sheet: 'a', range: 1 }],
  ['action.sheet is required', { type: 'range.merge', sheet: null, range: 'A1' }],
  [
    'action.color is not allowed. Allowed: type, sheet, range, across',
    { type: 'range.merge', sheet: 'a', range: 'A1', color: 'red' },
  ],
  [
    'action.options.mode must be one of auto, copy, series',
    { type: 'range.fill', sheet: 'a', sourceRange: 'A1', targetRange: 'A2', options: { mode: 'x' } },
  ],
])('%s', (message, action) => expect(() => validateSpreadsheetAction(action)).toThrow(new TypeError(message)))

/**
 * Two ways to say where: `at` has one range, `over` a list of them. The cases below spread
 * whichever their action takes.
 */
const [at, over] = [
  { sheet: 'a', range: 'A1:B2' },
  { sheet: 'a', ranges: ['A1:A9'] },
]

// A string makes `toThrow` look for a part of the message, so lists such as "Allowed:
// numberFormat" may go on after the part given here. The `cellIs` case without `formula1` shows
// that a rule's `type` picks the shape to check: the message names the missing field instead of
// listing all shapes.
test.each<[object, string]>([
  [
    { type: 'range.format', ...at, style: { bold: true, fillColor: '#FFFF00' } },
    'action.style.bold is not allowed. Allowed: numberFormat',
  ],
  [{ type: 'range.format', ...at, style: { fill: 'BANANA' } }, 'action.style.fill must be a colour such as "#1D4ED8"'],
  [
    { type: 'conditionalFormatting.add', ...over, rule: { type: 'nonsense' } },
    'action.rule.type must be one of cellIs, expression',
  ],
  [
    { type: 'conditionalFormatting.add', ...over, rule: { type: 'cellIs', operator: 'equal' } },
    'action.rule.formula1 is required',
  ],
  [
    { type: 'dataValidation.set', ...over, validation: { type: 'list', values: ['a'] } },
    'action.validation.formula1 is required',
  ],
  [
    { type: 'chart.create', ...at, options: { type: 'nonsense' } },
    'action.options.type must be one of column, bar, line',
  ],
  [
    { type: 'workbook.theme.set', theme: { colors: { accent9: '#000000' } } },
    'action.theme.colors.accent9 is not allowed. Allowed: dark1',
  ],
  [{ type: 'solver.model.set', model: { sheet: 'a' } }, 'action.model.objectiveCell is required'],
  [
    {
      type: 'pivot.create',
      sourceSheet: 'a',
      sourceRange: 'A1',
      destinationSheet: 'a',
      destinationAddress: 'F1',
      options: { rows: [] },
    },
    'action.options.rows is not allowed',
  ],
])('%j is refused: %s', (action, message) => expect(() => validateSpreadsheetAction(action)).toThrow(message))

// The validator returns nothing, so a case passes by not throwing.
test('sound actions pass', () => {
  // Null is a sound cell value, unlike the null `sheet` above, and an empty `font` is allowed.
  validateSpreadsheetAction({ type: 'cell.set', sheet: 'a', address: 'A1', cell: { value: null, style: { font: {} } } })
  // Removing needs only the ranges, no rule.
  validateSpreadsheetAction({ type: 'conditionalFormatting.remove', sheet: 'a', ranges: ['A1:B2'] })
  // Without `size` this is the reset to the default height.
  validateSpreadsheetAction({ type: 'row.height.set', sheet: 'a', index: 0, count: 2 })
})

// `Infinity` is a number to `typeof` but is refused all the same. When `anyOf` fails, the message
// joins the complaints of each shape with semicolons.
test.each<[string, unknown, SchemaRecord]>([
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
  // The third argument is the root of the path, which grows to `v[1]` for an element and `v.a` for
  // a property.
  expect(() => validateSchemaValue(value, schema, 'v')).toThrow(new TypeError(message))
})

test('elements beyond positional schemas pass', () => {
  // The third element has no schema at its position and is left unchecked.
  validateSchemaValue([1, 'a', {}], { type: 'array', prefixItems: [{ type: 'number' }, { type: 'string' }] }, 'v')
  // The empty text gets through although the schema has `minLength: 1`.
  validateSchemaValue('', { type: 'string', minLength: 1 }, 'v')
})
