/*
 * Runs typed texts through the recognizers and pins both the value and the number format that come
 * back, or undefined where a text is refused. Without a region the American forms apply; the
 * regional table asks for a number first and for a date after that. Years left out come from one
 * fixed day, so results don't change with the clock.
 */
import { regionOf, serialFromDate } from '@/text/numbers'
import { expect, test } from 'vitest'
import { parseCellInputText } from './cell-input-text'
import { recognizeDateTimeInput, recognizeNumberInput } from './typed-input'

// A bracket and a minus each turn the sign, so "(-5)" is 5. Signs are looked for again once the
// currency is off, which lets "$-5" and "€ (1,280.00)" through.
test.each<[string, number, string?]>([
  ['1,234.5', 1234.5, '#,##0.00'],
  ['1234.5', 1234.5],
  ['12%', 0.12, '0%'],
  ['12.5 %', 0.125, '0.00%'],
  ['2.8%', 0.028, '0.00%'],
  ['(1,000)', -1000, '#,##0'],
  ['(-5)', 5],
  ['(€12.50)', -12.5, '"€"#,##0.00'],
  ['€ (1,280.00)', -1280, '"€"\\ #,##0.00'],
  ['(1,280.00) €', -1280, '#,##0.00\\ "€"'],
  ['€ -', 0, '"€"\\ #,##0.00'],
  ['12.50-', -12.5],
  ['12- €', -12, '#,##0\\ "€"'],
  ['−12.50', -12.5],
  ['$1,000.50', 1000.5, '$#,##0.00_);[Red]\\($#,##0.00\\)'],
  ['-$5', -5, '$#,##0_);[Red]\\($#,##0\\)'],
  ['$-5', -5, '$#,##0_);[Red]\\($#,##0\\)'],
  ['€12', 12, '"€"#,##0'],
  ['-12.50 €', -12.5, '#,##0.00\\ "€"'],
  ['￥1,234.50', 1234.5, '"¥"#,##0.00'],
  ['3 1/4', 3.25, '# ?/?'],
  ['0/7', 0, '# ?/?'],
  ['2 1/16', 2.0625, '# ??/??'],
  ['1e3', 1000, '0.00E+00'],
  ['.5', 0.5],
  ['5.', 5],
  ['%12', 0.12, '0%'],
])('"%s" is the number %d', (text, value, numberFormat) => {
  // A row without a format also demands that none comes back: toEqual ignores an undefined key,
  // but not a real one.
  expect(recognizeNumberInput(text)).toEqual({ value, ...(numberFormat ? { numberFormat } : {}) })
})

// "12-" fails for want of decimals or a currency, "-12.50-" because its sign is already taken, and
// "1e999" because it overflows to Infinity. "1/2" is left to the dates.
test.each([
  '(030)',
  '12-',
  '-12.50-',
  '€',
  '1,23',
  '3 1/0',
  '1/2',
  '12abc',
  '',
  '.',
  '-',
  '1e999',
  '%',
  '1.2.3',
  'TL12',
])('"%s" is no number', (text) => {
  expect(recognizeNumberInput(text)).toBeUndefined()
})

/**
 * Months count from 0 here, so this is 1 July 2026.
 */
const today = new Date(2026, 6, 1)

// Two-digit years below 30 fall in the 2000s, the others in the 1900s. After a month's name, a
// number up to 31 is a day: "Mar 5" has one, "Mar-45" is a year.
test.each<[string, [number, number, number] | undefined, number, string]>([
  ['2024-03-05', [2024, 3, 5], 0, 'm/d/yyyy'],
  ['3/5/2024', [2024, 3, 5], 0, 'm/d/yyyy'],
  ['3/5/29', [2029, 3, 5], 0, 'm/d/yyyy'],
  ['3/5/30', [1930, 3, 5], 0, 'm/d/yyyy'],
  ['3/5', [2026, 3, 5], 0, 'd-mmm'],
  ['5-Mar-24', [2024, 3, 5], 0, 'd-mmm-yy'],
  ['5 march', [2026, 3, 5], 0, 'd-mmm'],
  ['Sept. 5, 2024', [2024, 9, 5], 0, 'd-mmm-yy'],
  ['Mar 2024', [2024, 3, 1], 0, 'mmm-yy'],
  ['Mar 5', [2026, 3, 5], 0, 'd-mmm'],
  ['Mar-45', [1945, 3, 1], 0, 'mmm-yy'],
  ['3/5/2024 14:30', [2024, 3, 5], 14.5 / 24, 'm/d/yyyy h:mm'],
  ['3/5/2024 2 pm', [2024, 3, 5], 14 / 24, 'm/d/yyyy h:mm'],
  ['2:30 pm', undefined, 14.5 / 24, 'h:mm AM/PM'],
  ['12 am', undefined, 0, 'h:mm AM/PM'],
  ['14:30:15', undefined, 52215 / 86400, 'h:mm:ss'],
  ['7 am', undefined, 7 / 24, 'h:mm AM/PM'],
  ['7 p', undefined, 19 / 24, 'h:mm AM/PM'],
  ['7:30p', undefined, 19.5 / 24, 'h:mm AM/PM'],
  ['2026年12月24日', [2026, 12, 24], 0, 'yyyy"年"m"月"d"日"'],
  ['12月24日', [2026, 12, 24], 0, 'm"月"d"日"'],
  ['下午2:30', undefined, 14.5 / 24, '[$-804]AM/PMh:mm'],
])('"%s" is a date or time', (text, date, fraction, numberFormat) => {
  // Exact comparison works for the fractions: 14.5 / 24 and the code's 52200 / 86400 round to the
  // same number.
  const value = (date ? serialFromDate(...date) : 0) + fraction
  expect(recognizeDateTimeInput(text, { today })).toEqual({ value, numberFormat })
})

test.each<[string, string, number | [number, number, number], string?]>([
  ['de-DE', '3,5', 3.5],
  ['de-DE', '1.234', 1234, '#,##0'],
  ['de-DE', '1.234,50', 1234.5, '#,##0.00'],
  ['de-DE', '12,5%', 0.125, '0.00%'],
  ['de-AT', '€ 1.234,50', 1234.5, '"€"\\ #,##0.00'],
  ['de-AT', '1.234.567,5', 1_234_567.5, '#,##0.00'],
  ['de-CH', '1’234.50', 1234.5, '#,##0.00'],
  ['pl-PL', '1 234,50 zł', 1234.5, '#,##0.00\\ "zł"'],
  ['nb-NO', 'kr 75', 75, '"kr"\\ #,##0'],
  ['tr-TR', '1.234,50 TL', 1234.5, '#,##0.00\\ "TL"'],
  ['ja-JP', '1,234円', 1234, '#,##0"円"'],
  ['ru-RU', '1 234,50 руб.', 1234.5, '#,##0.00\\ "руб."'],
  ['de-DE', '-1.234,50 EUR', -1234.5, '#,##0.00\\ "EUR"'],
  ['de-CH', 'CHF 12.50', 12.5, '"CHF"\\ #,##0.00'],
  ['de-DE', '24.12.2026', [2026, 12, 24], 'm/d/yyyy'],
  ['de-DE', '24. Dezember 2026', [2026, 12, 24], 'd-mmm-yy'],
  ['de-DE', '24.12.', [2026, 12, 24], 'd-mmm'],
  ['de-DE', '24,12,2026', [2026, 12, 24], 'm/d/yyyy'],
  ['fr-FR', '1 234,5', 1234.5, '#,##0.00'],
  ['fr-FR', '3 févr. 2026', [2026, 2, 3], 'd-mmm-yy'],
  ['pl-PL', '3 maja 2026', [2026, 5, 3], 'd-mmm-yy'],
  ['es-ES', '3 de mayo de 2026', [2026, 5, 3], 'd-mmm-yy'],
  ['hu-HU', '2026. május 3.', [2026, 5, 3], 'd-mmm-yy'],
  ['ko-KR', '2026년 5월 3일', [2026, 5, 3], 'yyyy"년" m"월" d"일"'],
  ['en-GB', '3/4/2026', [2026, 4, 3], 'm/d/yyyy'],
  ['en-GB', '24/12/2026', [2026, 12, 24], 'm/d/yyyy'],
  ['zh-CN', '2026/3/4', [2026, 3, 4], 'm/d/yyyy'],
  ['en-IN', '₹12,34,567.50', 1234567.5, '"₹"#,##0.00'],
  ['hi-IN', '1,00,000', 100_000, '#,##0'],
])('in %s "%s" is read as people there write it', (tag, text, expected, numberFormat) => {
  const region = regionOf(tag)
  const value = typeof expected === 'number' ? expected : serialFromDate(...expected)
  // Dates get only what is no number: "24.12." fails as a German number because three digits must
  // follow a point between thousands.
  const read = recognizeNumberInput(text, region) ?? recognizeDateTimeInput(text, { today, region })
  expect(read).toEqual({ value, ...(numberFormat ? { numberFormat } : {}) })
})

// "13/1/2024" puts the month first and so has none; "12a" and "5p" lack the blank that makes "7 p"
// a time.
test.each([
  '25:00',
  '14',
  '2/30/2024',
  '13/1/2024',
  '5 Foo',
  '1:60',
  '3/5/2024 25:00',
  '13 pm',
  '12a',
  '5p',
  '1/1/1899',
])('"%s" is neither date nor time', (text) => expect(recognizeDateTimeInput(text, { today })).toBeUndefined())

// toBe also tells 42 from "42", so these rows fix the type as well as the value.
test.each([
  ['TRUE', true],
  [' 42 ', 42],
  ['0x1F', 31],
  ['1e3', 1000],
  ['Infinity', 'Infinity'],
  ['12abc', '12abc'],
  ['', ''],
  ['  ', '  '],
])('plain text "%s" reads as %s', (text, value) => expect(parseCellInputText(text)).toBe(value))

test('an empty text can be nothing', () => expect(parseCellInputText('', 'null')).toBeNull())
