/*
 * Checks how typed text becomes the operands, lists and ranges that rules hold, and how these turn
 * back into text. The first tables call pure helpers with literal strings. Those that need cells
 * build a small sheet with `sessionOf` and read its snapshot. The last two tests send rules
 * through a whole session, one of them also through an exported file, and rebuild the editing
 * fields from what was kept.
 */
import { expect, test } from 'vitest'
import { XlsxKernelSession } from '../../../session/session'
import { formatRangeAddress } from '../../../session'
import { newKernel, sessionOf } from '../../../session/session.fixture'
import { readDataRange } from './data-range'
import { createRuleFields, describeRule, fieldsOfRule, type RuleFields, ruleOf } from './condition-rule'
import { boundSource, listSource, operandSource, operandText } from './rule-operand'
import { belowHeadings, rangesText, readRanges, rowsOfTables, wholeRanges } from './rule-ranges'
import { valueList } from './value-list'

// Only the value survives, not the way it was typed: "10%" comes back as 0.1. A date or time is a
// bare serial by then, so `kind` has to pick the format that makes 46024 a date again.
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

// A bare word first comes out quoted, which no bound can be, so it is read again with "=" in
// front. The date is already a number and skips that second pass.
test.each([
  ['Opening_day', '=Opening_day'],
  ['B2*2', '=B2*2'],
  ['1/2/2026', '46024'],
])('"%s" as the least that a cell may hold is %s', (typed, source) => expect(boundSource(typed)).toBe(source))

// With a decimal comma, a comma separates values only when a space follows it, so "2,5; 3" gives
// 2.5 and 3 rather than three values.
test.each([
  ['5%, $1.50, Tea', 'en-US', [0.05, 1.5, 'Tea']],
  ['2,5; 3', 'de-DE', [2.5, 3]],
])('"%s" are several values', (typed, locale, values) => expect(valueList(typed, { locale })).toEqual(values))

// A lone "A4" is an entry, since only "=" or a colon makes it a reference. References without "$"
// become absolute; a single "$" anywhere leaves the typed anchoring alone.
test.each([
  ['Yes, No', '"Yes,No"'],
  ['A4', '"A4"'],
  ['=A4', '=$A$4'],
  ['F4:F7', '=$F$4:$F$7'],
  ["='Year 1'!F4:F7", "='Year 1'!$F$4:$F$7"],
  ['=$F4:$H4', '=$F4:$H4'],
  ['=Roles', '=Roles'],
])('a list of "%s" offers %s', (typed, source) => expect(listSource(typed)).toBe(source))

// Only the listed properties are compared. The fill of the last rule is not among its fields, so
// it has to come from a default.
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

// Text moves the start below its row until a row with a number ends the search: "Sum" in row 3
// gives row 4. "Ann" does not count, as B4 beside it is a number. Column A has no number and stays
// whole; the empty cells above D5 are no headings.
test.each([
  ['B1:B1048576', 'B4:B1048576'],
  ['A1:B9', 'A4:B9'],
  ['B4:B9', 'B4:B9'],
  ['A1:A9', 'A1:A9'],
  ['D1:D9', 'D1:D9'],
])('a rule for numbers in %s is one for %s', (selected, range) => {
  const [sheet] = sessionOf({ A1: 'Sales', A3: 'Who', B3: 'Sum', A4: 'Ann', B4: 5, B5: 'none', D5: 1 }).getSnapshot()
    .workbook.worksheets
  expect(belowHeadings(sheet!, selected)).toBe(range)
})

test.each([
  ['J1:J100', 'J:J', 'J1:J1048576'],
  ['A3:Z4', '3:4', 'A3:XFD4'],
  ['A1:Z100', '1:1048576', 'A1:XFD1048576'],
  ['B2:B100', 'B2:B100', 'B2:B100'],
])('a rule for the selected cells %s is one for %s', (selected, text, range) => {
  // Reaching row 100 or column Z counts as reaching the end here, so J1:J100 means all of J.
  // B2:B100 starts below the first row and stays as it is.
  const shown = { rowCount: 100, columnCount: 26 }
  expect(rangesText([selected, 'A2'], shown)).toBe(`${text}, A2`)
  expect(wholeRanges([selected], shown)).toEqual([range])
  expect(rangesText([range])).toBe(text)
  expect(readRanges(`${text}; b4`)).toEqual([range, 'B4'])
})

// Whole columns shrink to the data in them, while a bounded range is kept even where it is partly
// empty. Text that starts with a digit is refused as rows.
test.each([
  ['a:$C', 'A1:B4'],
  ['A1:C9', 'A1:C9'],
  ['2:5', undefined],
])('the list in %s stands in %s', (typed, range) => {
  const [sheet] = sessionOf({ A1: 'Who', B1: 'Sum', B4: 5 }).getSnapshot().workbook.worksheets
  const found = readDataRange(sheet!, typed)
  expect(found && formatRangeAddress(found)).toBe(range)
})

test('a rule for whole columns of a table is one for its rows', () => {
  // The header in row 2 and the totals in row 9 leave rows 3 to 8. D1:E100 reaches past the
  // table's last column, so it stays unchanged.
  const tables = [{ range: 'B2:D9', headerRow: true, totalsRow: true }]
  const selected = ['C1:D100', 'D1:E100', 'C3:C4']
  expect(rowsOfTables(selected, { tables, rowCount: 100 } as never)).toEqual(['C3:D8', 'D1:E100', 'C3:C4'])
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

test('existing rules are changed in the fields that made them, also in a file', async () => {
  const german = { locale: 'de-DE' }
  // German input has a decimal comma and semicolons between arguments, yet the semicolon inside
  // "a;b" must survive both conversions.
  const made: Partial<RuleFields>[] = [
    { kind: 'cellIs', operator: 'between', first: '0,5', second: '=B1' },
    { kind: 'text', textRule: 'endsWith', text: 'x' },
    { kind: 'top10', rank: 3, isBottom: true, isBold: true },
    { kind: 'expression', formula: '=AND(A1>0,5;B1="a;b")', fill: 'none' },
    { kind: 'colorScale', colors: ['#FF0000', 'none', '#00FF00'] },
    { kind: 'dataBar' },
    { kind: 'iconSet', iconSet: '4Arrows', isReversed: true },
  ]
  const session = sessionOf({ A1: 1 })
  const rules = made.map((fields) => ruleOf({ ...createRuleFields(), ...fields }, german))
  for (const rule of rules) {
    session.apply({ actions: [{ type: 'conditionalFormatting.add', sheet: 'sheet-1', ranges: ['A1:A3'], rule }] })
  }
  const opened = XlsxKernelSession.open(newKernel(), new Uint8Array(await session.exportXlsx()))
  for (const one of [session, opened]) {
    const [sheet] = one.getSnapshot().workbook.worksheets
    // A rule added later is expected to have the lower priority number, so descending order lines
    // the rules up with `made`.
    const kept = sheet!.conditionalFormatting.toSorted((first, second) => second.priority - first.priority)
    expect(kept.map((rule) => fieldsOfRule(rule, german))).toMatchObject(made)
    expect(describeRule(kept[3]!, (key) => key, german)).toBe('=AND(A1>0,5;B1="a;b")')
  }
})

test('a data bar in another colour keeps the rest of its look', () => {
  const session = sessionOf({ A1: 1 })
  const barLook = { gradient: '1', borderColor: '#00FF00' }
  const add = (rule: ReturnType<typeof ruleOf>, replaces?: string) =>
    session.apply({
      actions: [{ type: 'conditionalFormatting.add', sheet: 'sheet-1', ranges: ['A1'], rule, replaces } as const],
    })
  const bar = () => session.getSnapshot().workbook.worksheets[0]!.conditionalFormatting[0]!
  add({ type: 'dataBar', color: '#0000FF', min: { type: 'min' }, max: { type: 'max' }, barLook })
  // Both arguments are read before the call, so fields and id belong to the bar being replaced.
  // The new colour must follow the spread, or the old one would win.
  add(ruleOf({ ...fieldsOfRule(bar())!, barColor: '#FF0000' }), bar().id)
  expect(bar()).toMatchObject({ color: '#FF0000', barLook })
})
