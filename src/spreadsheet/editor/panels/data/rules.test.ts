import { expect, test } from 'vitest'
import { createRuleFields, describeRule, ruleOf } from './condition-rule'
import { operandSource, operandText } from './rule-operand'

test.each([
  ['10%', '0.1', '', '0.1'],
  ['done', '"done"', '', 'done'],
  ['say "hi"', '"say ""hi"""', '', 'say "hi"'],
  ['=B2*2', '=B2*2', '', '=B2*2'],
  ['1/2/2026', '46024', 'date', '1/2/2026'],
  ['12:30', String(0.5 + 0.5 / 24), 'time', '12:30:00'],
  ['true', 'TRUE', '', 'TRUE'],
])('"%s" is compared as %s, and shown again', (typed, source, kind, shown) => {
  expect(operandSource(typed)).toBe(source)
  expect(operandText(source, kind)).toBe(shown)
})

test.each([
  [
    { kind: 'cellIs', operator: 'between', first: '1', second: '5' },
    { type: 'cellIs', formula1: '1', formula2: '5' },
  ],
  [
    { kind: 'top10', rank: 5, isBottom: true },
    { type: 'top10', rank: 5, bottom: true },
  ],
  [
    { kind: 'iconSet', iconSet: '4Arrows' },
    { type: 'iconSet', name: '4Arrows', thresholds: [{ value: 0 }, { value: 25 }, { value: 50 }, { value: 75 }] },
  ],
  [
    { kind: 'expression', formula: 'A1>2' },
    { type: 'expression', formula: '=A1>2', style: { fill: '#FFC7CE' } },
  ],
] as const)('the fields %o make a rule', (fields, rule) => {
  expect(ruleOf({ ...createRuleFields(), ...fields })).toMatchObject(rule)
})

test('rules say in words what they do', () => {
  const rule = {
    id: '1',
    ranges: ['A1'],
    priority: 1,
    type: 'cellIs',
    operator: 'between',
    formula1: '1',
    formula2: '5',
  }
  expect(describeRule(rule as never, (key) => key)).toBe('comparison.between 1 – 5')
})
