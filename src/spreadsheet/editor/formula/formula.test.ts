/*
 * Checks how typed and pasted texts become cell content, and how formulas are read and rewritten
 * while they are edited. Most tests are tables of an input and what it should give. Where the
 * caret matters, "|" marks it, and `at` turns the marked text into the plain text and an index.
 * The later tests stand in for other people's edits with small callbacks and workbooks, then check
 * both the formula and where the caret ends up.
 */
import { describe, expect, test } from 'vitest'
import type { FollowCells } from '../../session'
import { cellFromText, editableText, parseCellInput, pastedInputReader } from './cell-input'
import { followFormula, followNames, moveFormulaText } from './move-references'
import {
  cycleReferenceAnchoring,
  formulaArgumentTip,
  formulaPointingSlot,
  formulaReferenceColors,
  functionQueryAtCaret,
  readReferenceTarget,
  tokenizeFormula,
} from './tokens'

/** Splits a text at "|", where the caret stands. */
const at = (marked: string) => [marked.replace('|', ''), marked.indexOf('|')] as const

// The leading "=" gives no token. LOG10 looks like a cell but is a name before "(", "<=" comes as
// two operators, and a string without its closing quote is still a string.
test.each([
  ['=SUM(A1:B2,"a""b",3.5e2)', ['name', 'open', 'reference', 'comma', 'string', 'comma', 'number', 'close']],
  ["='My ''S'!$A$1<=.5", ['reference', 'operator', 'operator', 'other', 'number']],
  ['=LOG10(A1)', ['name', 'open', 'reference', 'close']],
  ['=SUM(B:$B,2:3)', ['name', 'open', 'reference', 'comma', 'reference', 'close']],
  ['="abc', ['string']],
  ['a b', ['name', 'space', 'name']],
])('the tokens of %s', (text, kinds) => {
  const tokens = tokenizeFormula(text)
  expect(tokens.map(({ kind }) => kind)).toEqual(kinds)
  // Joined again, the tokens must give the whole text, so none may drop spaces, quotes or unknown
  // signs.
  expect(tokens.map((token) => token.text).join('')).toBe(text.replace(/^=/, ''))
})

// `start` counts from the "=", so the name in "=1+cou" starts at 3. A1 asks for nothing as it
// reads as a cell, whereas LOG1 does once "(" follows. A caret inside a word asks for nothing
// either.
test.each([
  ['=|', '', 1],
  ['=su|', 'SU', 1],
  ['=1+cou|', 'COU', 3],
  ['=SUM(a|', 'A', 5],
  ['=A1|', undefined],
  ['=LOG1|(', 'LOG1', 1],
  ['=su|m', undefined],
  ['="su|', undefined],
  ['=SUM(Sales[su|', undefined],
  ['=[@Sum]+su|', 'SU', 8],
  ['=Sheet!A|', undefined],
  ['=A1:B|', undefined],
  ['su|', undefined],
])('%s asks for the function %s', (marked, query?: string, start?: number) =>
  expect(functionQueryAtCaret(...at(marked))).toEqual(query === undefined ? undefined : { query, start }),
)

// Arguments count from zero. Commas within strings or within plain parentheses don't move the
// count: in "=SUM(1,(2," the caret is still in the second argument of SUM.
test.each([
  ['=SUM(1,IF(A1>0,|', 'IF', 1],
  ['=SUM(1,(2,|', 'SUM', 1],
  ['=SUM("a,b",|', 'SUM', 1],
  ['=SUM(1)|', undefined, 0],
])('the caret of %s stands in %s', (marked, name, argument) =>
  expect(formulaArgumentTip(...at(marked))).toEqual(name && { name, argument }),
)

// Dollar signs make no difference to the colour and are left out of `range`.
test('equal references have one colour', () => {
  const references = formulaReferenceColors('=A1+$A$1+A$1+Sheet2!A1:B2')
  expect(references.map(({ color, range, sheet }) => [color, range, sheet])).toEqual([
    [0, 'A1', undefined],
    [0, 'A1', undefined],
    [0, 'A1', undefined],
    [1, 'A1:B2', 'Sheet2'],
  ])
})

// Equal start and end mean that the reference is inserted at the caret. That needs a place where
// an operand may begin: not behind a finished reference, right before one, or in a string.
test.each([
  ['=A1+|', 4, 4],
  ['=SUM(A1, |', 9, 9],
  ['=A1|', undefined],
  ['=SUM(|A1', undefined],
  ['="a+|', undefined],
  ['a+|', undefined],
])('%s takes a pointed reference at %s', (marked, start?: number, end?: number) =>
  expect(formulaPointingSlot(...at(marked))).toEqual(start === undefined ? undefined : { start, end }),
)

// Without the earlier slot, a caret behind A1 would give undefined, as in the table above. Passing
// the slot lets the next click overwrite A1.
test('pointing again replaces the reference that was pointed at', () =>
  expect(formulaPointingSlot('=SUM(A1', 7, { start: 5, end: 7 })).toEqual({ start: 5, end: 7 }))

// The marked part must be a whole reference. In "=SUM(A10)", 5 to 7 covers only "A1" of A10, and
// in "=A1" the mark takes in the "=".
test.each([
  ['=SUM(A1,B2)', 5, 7, true],
  ['=SUM(A10)', 5, 7, false],
  ['=A1', 0, 3, false],
])('in %s, what is marked from %i to %i gives way to a pointed reference: %s', (text, start, end, isFree) =>
  expect(formulaPointingSlot(text, end, undefined, start)).toEqual(isFree ? { start, end } : undefined),
)

// A range turns as a whole, led by its first end: A1:$B$2 becomes $A$1:$B$2. Whole columns and
// rows have just two states, and small letters stay small.
test.each([
  ['A1', '$A$1'],
  ['$A$1', 'A$1'],
  ['A$1', '$A1'],
  ['$A1', 'A1'],
  ['A1:$B$2', '$A$1:$B$2'],
  ["'My Sheet'!b3:c4", "'My Sheet'!$b$3:$c$4"],
  ['S!B:C', 'S!$B:$C'],
  ['$2:$3', '2:3'],
])('F4 turns %s into %s', (text, next) => expect(cycleReferenceAnchoring(text)).toBe(next))

test.each([
  ["'Sheet 2'!$A$1:b2", { sheet: 'Sheet 2', range: 'A1:B2' }],
  ['c7', { range: 'C7' }],
  ['Sheet 2!A1', undefined],
  ['A0', undefined],
  ['A1,B2', undefined],
])('the name box reads %s', (text, target) => expect(readReferenceTarget(text)).toEqual(target))

describe('typed text', () => {
  // The sixteen digits ending in 4 would lose precision as a number and stay text, while
  // 5000000000000000000 has one digit before its zeros and becomes 5e18. Full-width signs are made
  // usual in formulas, but not within strings or bracketed names.
  test.each([
    ["'007", { value: '007', quotePrefix: true }],
    ['=', { value: '=' }],
    ['=A1', { formula: '=A1' }],
    ['=SUM（A1：B2，T[元（￥）]）&“是”&"（，）"', { formula: '=SUM(A1:B2,T[元（￥）])&"是"&"（，）"' }],
    ['=ＳＵＭ（Ａ１：Ｂ２，１．５）＋元＿Ａ＊Ｂ！A1-"Ａ１"', { formula: '=SUM(A1:B2,1.5)+元＿Ａ*Ｂ!A1-"Ａ１"' }],
    ['=Ｂ!Ａ１', { formula: '=Ｂ!A1' }],
    ['  ', { value: '  ' }],
    ['', { value: null }],
    ['True', { value: true }],
    ['#n/a', { value: '#N/A' }],
    ['12%', { value: 0.12, numberFormat: '0%' }],
    [' text ', { value: ' text ' }],
    ['－１，２３４．５', { value: -1234.5, numberFormat: '#,##0.00' }],
    ['１２号室', { value: '１２号室' }],
    ['٢٤', { value: 24 }],
    ['-۱٬۲۳۴٫۵', { value: -1234.5, numberFormat: '#,##0.00' }],
    ['٥٠٪', { value: 0.5, numberFormat: '0%' }],
    ['٢٤ غرفة', { value: '٢٤ غرفة' }],
    ['4000123412341234', { value: '4000123412341234', numberFormat: '@' }],
    ['5000000000000000000', { value: 5e18 }],
  ])('%j', (text, parsed) => expect(parseCellInput(text)).toEqual(parsed))

  test('keeps the look of its cell, and is shown again as it was typed', () => {
    // The cell's own number format wins over the one that "50%" brings, so no style is returned; a
    // cell without a format takes it.
    expect(cellFromText({ style: { numberFormat: '0.00' } }, '50%', {})).toEqual({ value: 0.5 })
    expect(cellFromText({}, '50%', {})).toEqual({ value: 0.5, style: { numberFormat: '0%' } })
    const unit = [{ text: 'm' }, { text: '2', font: { verticalAlign: 'superscript' as const } }]
    expect(cellFromText({ richText: unit }, 'km2', {}).richText).toEqual([{ text: 'km' }, unit[1]])
    expect(cellFromText({ style: { numberFormat: '@' } }, '=1/2', {})).toEqual({ value: '=1/2' })
    // The style holds only what changes, so the apostrophe's mark has to be ended with an explicit
    // false.
    expect(cellFromText({ style: { quotePrefix: true } }, '7', {})).toEqual({ value: 7, style: { quotePrefix: false } })
    expect(editableText({ value: '007', style: { quotePrefix: true } })).toBe("'007")
    expect(editableText({ value: true })).toBe('TRUE')
    expect(editableText({ value: 0.1 + 0.2 })).toBe('0.3')
  })

  // Undefined means that no format is returned and the cell's own stays. "£9.50" changes a format
  // of the same kind because whole pounds would hide the pence.
  test.each([
    ['19%', 'm/d/yyyy', '0%'],
    ['1,200', 'd-mmm', '#,##0'],
    ['1/9/2027', '#,##0.00', 'm/d/yyyy'],
    ['8:30', 'm/d/yyyy', 'h:mm'],
    ['6%', '"€"#,##0', '0%'],
    ['£9.50', '"£"#,##0', '"£"#,##0.00'],
    ['5', '"€"#,##0', undefined],
    ['8:30', '[h]:mm', undefined],
    ['1/9/2027', 'd. mmm yy h:mm', undefined],
  ])('%s typed where %s stands is shown as it is', (text, numberFormat, expected) =>
    expect(cellFromText({ style: { numberFormat } }, text, {}).style?.numberFormat).toBe(expected),
  )

  test.each([
    ['=1.5*ROUND(A1,2)', '=1,5*ROUND(A1;2)'],
    ['=SUM({1.5,2;3,4},"1.5, 2",T[[#All],[a.1]])', '=SUM({1.5,2;3,4};"1.5, 2";T[[#All],[a.1]])'],
  ])('%s is typed in German as %s', (formula, typed) => {
    const locale = { locale: 'de-DE' }
    expect(editableText({ formula }, locale)).toBe(typed)
    // Semicolons between arguments are made commas before comparing. The one before 3 parts the
    // rows of the array and is left alone.
    expect(parseCellInput(typed, { locale }).formula?.replaceAll(/;(?=[2"T])/g, ',')).toBe(formula)
  })

  test.each(['ar-EG', 'ar-SA', 'fa-IR'])('in %s, numbers in usual digits have the separators of those', (locale) => {
    const typed = ['1234.5', '12.5%', '15/3/2027', '١٢٫٥'].map(
      (text) => parseCellInput(text, { locale: { locale } }).value,
    )
    expect(typed).toEqual([1234.5, 0.125, 46461, 12.5])
    const date = editableText({ value: 46461, style: { numberFormat: 'm/d/yyyy' } }, { locale })
    // Only usual digits are removed, so digits of another script or invisible direction marks in
    // the text would fail here.
    expect(date.replace(/\d/g, '')).toBe('//')
  })

  test('is shown as the region writes it, and means the same again', () => {
    const locale = { locale: 'de-DE' }
    const [date, share] = [{ style: { numberFormat: 'm/d/yyyy' } }, { style: { numberFormat: '0.0%' } }]
    expect(editableText({ value: 3.5 }, locale)).toBe('3,5')
    expect(editableText({ ...date, value: 46380 }, locale)).toBe('24.12.2026')
    expect(editableText({ ...share, value: 0.125 }, locale)).toBe('12,5%')
    expect(cellFromText(date, '24.12.2026', { locale })).toEqual({ value: 46380 })
    // A bare 70 among percentages means 0.7. The date and the amount in euros below bring formats
    // of another kind, so they aren't divided by a hundred.
    expect(cellFromText(share, '70', { locale })).toEqual({ value: 0.7 })
    expect(cellFromText(share, '24.12.2026', { locale }).value).toBe(46380)
    expect(cellFromText(share, '500 €', { locale }).value).toBe(500)
  })

  test.each('bg bs cs de el fi fr hr hu it ja ko mk nl pl pt-PT ru sk sl sr sv th tr uk vi zh-TW'.split(' '))(
    'a date that a cell shows in %s is one when it is entered again',
    (tag) => {
      const locale = { locale: tag }
      // 45303 is 12 January 2024. Read with day and month swapped it would be 1 December, so a
      // wrong order can't pass unnoticed. The half adds noon.
      for (const [value, numberFormat] of [
        [45303, 'm/d/yyyy'],
        [45303.5, 'm/d/yyyy h:mm'],
      ] as const) {
        const text = editableText({ value, style: { numberFormat } }, locale)
        expect(parseCellInput(text, { locale }).value, text).toBe(value)
      }
    },
  )

  // One telling text decides for the list: 06/15/2025 can only be month first, so 08/03/2025 is 3
  // August, 45872, also in Dutch. Long card numbers stay text even then. In the last list nothing
  // decides, so "12.5" is 12 May in German.
  test.each([
    ['nl', ['08/03/2025', '06/15/2025', '1,428.40', '12.5'], [45872, 45823, 1428.4, 12.5]],
    ['nl', ['06/15/2025', '1,428.40', '4000123412341234'], [45823, 1428.4, '4000123412341234']],
    ['en-US', ['03.08.2025', '15.06.2025', '1.428,40 €', '12,5'], [45872, 45823, 1428.4, 12.5]],
    // What may be meant either way is meant as people of the region write.
    ['de', ['12.5', '3/8/2025'], [45789, 45872]],
  ])('a pasted list is read in %s as it was written: %j', (locale, texts, expected) => {
    const rows = texts.map((text) => [text])
    // The reader is made from all rows at once, since a single text often doesn't show how it was
    // meant. `today` gives the year for "12.5".
    const read = pastedInputReader(rows, { locale: { locale }, today: new Date(2025, 0, 1) })
    expect(texts.map((text) => read(text, 0).value)).toEqual(expected)
  })

  test('counts dates as the workbook does', () => {
    const today = new Date(2024, 2, 1)
    // In this system 1 January 1904 is day 0, so the next day is 1.
    expect(parseCellInput('1904-01-02', { today, locale: { dateSystem: 1904 } }).value).toBe(1)
  })
})

// Parts behind a dollar sign stay: $C:D becomes $C:F. Jan and Mar could be read as columns, but
// before "!" they name sheets and must not move.
test.each([
  ['=SUM(B:B,$C:D,2:$3)+A$1', '=SUM(D:D,$C:F,3:$3)+C$1'],
  ['=SUM(Jan:Mar!B3)', '=SUM(Jan:Mar!D4)'],
])('%s for a cell one row below and two columns beside is %s', (formula, expected) =>
  expect(moveFormulaText(formula, 1, 2)).toBe(expected),
)

test.each([
  ['=SUM(D2:$D$7|', '=SUM(D4:$D$9|'],
  ['=SUM(D$7:D2)|*', '=SUM(D$9:D4)|*'],
  ["='My ''S'!A9|+A1+\"A9\"", "='My ''S'!A9|+A1+\"A9\""],
  ['=a9|+B20', '=A11|+#REF!'],
  ['=SUM(B:$C,$2:5|', '=SUM(B:$C,$4:7|'],
  ['A9|', 'A9|'],
])('%s, still being typed, is %s once two rows came above the second', (typed, expected) => {
  const [text, caret] = at(typed)
  const sheets = [
    { id: 'one', name: 'One' },
    { id: 'two', name: "My 'S" },
  ]
  const followed = followFormula(
    text,
    ({ sheetId, range }) => {
      // Rows after the first move down by two, so D2 becomes D4 while row 1 would stay.
      const moved = range.replaceAll(/\d+/g, (row) => String(Number(row) + (Number(row) > 1 ? 2 : 0)))
      // Stands for a deleted cell, which the formula then shows as #REF!.
      if (range === 'B20') return undefined
      const [top, bottom] = moved.split(':')
      // Answers with the upper row first, although D$7:D2 was typed the other way. The result must
      // still have the typed order and its dollar signs, as D$9:D4.
      const isTurned = bottom && Number(top!.slice(1)) > Number(bottom.slice(1))
      return { sheetId, range: sheetId === 'two' ? range : isTurned ? `${bottom}:${top}` : moved }
    },
    { from: 'one', to: 'one', sheets },
  )
  // The caret has to move with the text: behind "=a9" it is at 3, behind "=A11" at 4.
  expect([followed.text, followed.at(caret)]).toEqual(at(expected))
})

test('a formula that is typed while others sort its list goes on reading what stands elsewhere', () => {
  const follow: FollowCells = ({ sheetId, range }, { isSorted } = {}) => {
    // Matches single cells only. A range such as B2:B6 gives NaN, fails both comparisons and
    // stays, as a sorted list still fills the same cells.
    const row = Number(/^[A-Z]+(\d+)$/.exec(range)?.[1])
    // Rows 2 to 6 are turned round.
    return { sheetId, range: isSorted && row >= 2 && row <= 6 ? range.replace(/\d+/, String(8 - row)) : range }
  }
  const sheets = [
    { id: 'one', name: 'One' },
    { id: 'two', name: 'Two' },
  ]
  const typed = '=B3*Two!B3+SUM(B9:B12)+B3/SUM(B2:B6)+F9'
  const { text } = followFormula(typed, follow, { from: 'one', to: 'one', sheets, rows: 2 })
  // B3 went to row 8 - 3 = 5. The callback doesn't look at the sheet, so Two!B3 stays only if it
  // isn't followed as sorted.
  expect(text).toBe('=B5*Two!B3+SUM(B9:B12)+B5/SUM(B2:B6)+F9')
})

// Names are found whatever their case, and the new sheet name needs quotes for its spaces.
// Strings, column names and texts without "=" stay.
test.each([
  ['=SUM(|Two!B1:B3)*10+two!B1+B2', "=SUM(|'People & hours'!B1:B3)*10+'People & hours'!B1+B2"],
  ['="Two!A1"&Sales[|Sum]+Sales', '="Two!A1"&Year[|Sum]+Sales'],
  ['Two!A1|', 'Two!A1|'],
])('%s, while others rename what it names', (typed, expected) => {
  // The ids are the same before and after while the names differ, which makes the pair a renaming
  // and not a removal with an addition.
  const workbook = (sheet: string, table: string) => ({
    worksheets: [
      { id: 'one', name: 'One', tables: [{ id: 'table', name: table }] },
      { id: 'two', name: sheet, tables: [] },
    ],
  })
  const [text, caret] = at(typed)
  const followed = followNames(workbook('Two', 'Sales'), workbook('People & hours', 'Year'))!(text)
  expect([followed.text, followed.at(caret)]).toEqual(at(expected))
})
