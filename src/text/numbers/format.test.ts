/*
 * Pins down what number format codes display, as exact texts in which blanks and signs count.
 * Values pass through formatCellValue or, where colour and fill matter, through
 * formatSpreadsheetValue, and both draw on the same cache of compiled codes. The last tables turn
 * to the codes themselves: regional spellings become neutral ones, money formats are told from
 * others, and loosely typed codes are completed.
 */
import { describe, expect, it } from 'vitest'
import { formatCellValue, formatSpreadsheetValue } from './format'
import { completeFormatCode } from './complete-code'
import { neutralFormatCode } from './regional-code'
import { isMoneyFormat } from './sections'

/**
 * Each pair becomes a test of its own, so one wrong text doesn't hide the others of its row. No
 * settings are passed, so these tables hold for the default locale and date system.
 */
const cases = (
  rows: readonly (readonly [code: string, ...pairs: (readonly [number | string | boolean, string])[]])[],
) =>
  it.each(rows.flatMap(([code, ...pairs]) => pairs.map(([value, text]) => ({ code, value, text }))))(
    '$code of $value is "$text"',
    ({ code, value, text }) => expect(formatCellValue(value, code)).toBe(text),
  )

// 1.005 × 100 is 100.49999999999999 in binary, too near a half for `scaledInteger`, which returns
// -1; `roundedDigits` then rounds the fifteen digits 1.00500000000000 up to 1.01.
describe('numbers', () => {
  // Three integer places before "E" keep the exponent a multiple of three: 12345.6789 gives
  // 12.3E+3, and 999.96, which rounds to 1000.0, carries over to 1.0E+3.
  cases([
    // What is half in decimal rounds away from zero, though its binary value lies below.
    ['0.00', [1.005, '1.01'], [-1.005, '-1.01'], [0.285, '0.29'], [99.995, '100.00'], [-0.001, '-0.00']],
    ['0', [0.5, '1'], [2.5, '3'], [1e15, '1000000000000000'], [123456789012345680, '123456789012346000']],
    ['0%', [0.285, '29%'], [1.005, '101%'], [12345.6789, '1234568%']],
    ['#,##0.00', [0, '0.00'], [1234567.891, '1,234,567.89'], [-1234.5, '-1,234.50']],
    ['#.##', [0, '.'], [0.5, '.5'], [1, '1.']],
    ['??0.0??', [1, '  1.0  '], [12.345, ' 12.345']],
    ['0,000', [5, '0,005']],
    ['#,##0,', [1234567, '1,235']],
    ['0.0,,"M"', [1234567, '1.2M']],
    ['0.00E+00', [0, '0.00E+00'], [99.995, '1.00E+02'], [-0.00012345, '-1.23E-04']],
    ['##0.0E+0', [12345.6789, '12.3E+3'], [999.96, '1.0E+3'], [0.5, '500.0E-3']],
    ['0.0E-00', [12, '1.2E01']],
    ['000-00-0000', [123456789, '123-45-6789']],
    ['General" kg"', [-2.5, '-2.5 kg']],
  ])
})

// A fraction that vanishes leaves blanks of its own width, so that cells stay aligned: 0.95 lies
// nearer to 1 than to 8/9, hence "1" and four blanks for " ?/?". Without an integer placeholder
// the numerator takes the whole, as in 5/2.
describe('fractions', () => {
  cases([
    ['# ?/?', [12.3, '12 1/3'], [0.5, ' 1/2'], [5, '5    '], [0, '0    '], [-123.456, '-123 1/2'], [0.95, '1    ']],
    ['# ??/??', [12345.6789, '12345 55/81'], [0.5, '  1/2 ']],
    ['# ???/???', [1234.567, '1234  55/97 ']],
    ['?/?', [2.5, '5/2']],
    ['# ??/16', [1.5, '1  8/16'], [1.99, '2      ']],
    ['# ?/10', [2.34, '2 3/10']],
  ])
})

// Seconds round and can carry into the date: 45000.9999999 is under a hundredth of a second before
// midnight and shows the next day. A last unit of minutes is cut instead: 0.52 of a day is
// 12:28:48 and shows 28.
describe('dates and times', () => {
  cases([
    ['yyyy-mm-dd', [0, '1900-01-00'], [1, '1900-01-01'], [59, '1900-02-28'], [60, '1900-02-29'], [61, '1900-03-01']],
    ['ddd d', [1, 'Sun 1'], [60, 'Wed 29'], [61, 'Thu 1']],
    ['m/d/yyyy', [2958465, '12/31/9999'], [2958466, '########'], [-1, '########'], [45000.999, '3/15/2023']],
    ['yyyy-mm-dd hh:mm:ss', [45000.9999999, '2023-03-16 00:00:00'], [43831.52083333, '2020-01-01 12:30:00']],
    ['[$-804]AM/PMh:mm', [0.25, '上午6:00'], [0.75, '下午6:00']],
    ['h:mm AM/PM', [0, '12:00 AM'], [0.5, '12:00 PM'], [0.75, '6:00 PM']],
    ['h:mm a/p', [0.75, '6:00 p']],
    ['mm:ss.00', [0.000012, '00:01.04']],
    ['[h]:mm:ss', [2.5, '60:00:00']],
    ['[h]', [-1.2, '-28']],
    ['[s]', [-1.2, '-103680']],
    ['[hh]:mm', [0.25, '06:00']],
    ['[mm]:ss', [0.05, '72:00']],
    ['[s].0', [0.00001, '0.9']],
    ['m "m" h "h" m', [45300.52, '1 m 12 h 28']],
    ['mmmmm mmm mmmm', [45300, 'J Jan January']],
    ['[$-407]dddd, d. mmmm', [45300, 'Dienstag, 9. Januar']],
    ['[$-415]d mmmm', [45300, '9 stycznia']],
    ['[$-415]mmmm yyyy', [45300, 'styczeń 2024']],
    ['[$-FC19]dd mmmm', [45300, '09 января']],
    ['[$-804]mmmmd"日"', [45300, '一月9日']],
    ['[$-804]aaaa aaa', [45300, '星期二 二']],
    ['[$-411]ggge"年"', [45300, '令和6年']],
    ['[$-404]e', [45300, '113']],
    ['bbbb', [45300, '2567']],
    ['[DBNum1][$-804]yyyy"年"m"月"d"日"', [45275, '二〇二三年十二月十五日']],
    ['[$-F800]dddd', [45300, 'Tuesday, January 9, 2024']],
  ])

  it('counts from 1904, where times may be negative', () => {
    const settings = { dateSystem: 1904 } as const
    expect(formatCellValue(0, 'ddd yyyy-mm-dd', settings)).toBe('Fri 1904-01-01')
    // "[h]:mm" has two date parts and so doesn't count as elapsed; the 1900 system would give
    // "########" here. In 1904 the magnitude 0.5 is formatted and the minus put before it.
    expect(formatCellValue(-0.5, '[h]:mm', settings)).toBe('-12:00')
  })
})

// A section that takes nothing but negative numbers gets no minus of its own, so -1 in "0;(0)" is
// "(1)". In "[>100]0;0" the second section also takes 0 to 100, and -5 therefore keeps its sign.
describe('choice of section', () => {
  cases([
    ['0;-0;"none";"<"@">"', [1, '1'], [-1, '-1'], [0, 'none'], ['a', '<a>'], [true, '<TRUE>'], ['#N/A', '#N/A']],
    ['0;(0)', [0, '0'], [-1, '(1)'], ['a', 'a']],
    ['0;;', [0, ''], [-1, ''], [1, '1']],
    ['0;@', [-1, '-1'], ['a', 'a']],
    ['@', [123456789012, '1.23457E+11']],
    ['[<=9999999]###-####;(###) ###-####', [5551234, '555-1234'], [2125551234, '(212) 555-1234']],
    ['[>=1000]0,"K";[<=-1000]-0,"K";0', [1500, '2K'], [-1500, '-2K'], [-5, '-5']],
    ['[>100]0;0', [101, '101'], [-5, '-5']],
    ['[<0]"minus "0;0', [-5, 'minus 5']],
    ['', [0.1, '0.1']],
  ])

  it('writes Chinese numerals, plain and formal', () => {
    expect(formatCellValue(12, '[DBNum1][$-804]General')).toBe('一十二')
    expect(formatCellValue(100010001, '[DBNum2]0')).toBe('壹亿零壹万零壹')
    // The two placeholders share the digits of 56, and each digit is written as a numeral by
    // itself.
    expect(formatCellValue(56, '[DBNum2]0"角"0"分"')).toBe('伍角陆分')
  })
})

it('survives codes and numbers that no workbook means', () => {
  const digits = '?'.repeat(1000)
  // At 2001 characters this code is below `LONGEST_CODE`, so it is really compiled as a fraction.
  expect(formatCellValue(0.1, `${digits}/${digits}`).trim()).toBe('1/10')
  expect(formatCellValue(Number.MAX_VALUE, '0E+0%')).toBe('2E+308%')
  // This one exceeds `LONGEST_CODE` and counts as General, which is why no zeros pad the 1.
  expect(formatCellValue(1, '0'.repeat(100_000))).toBe('1')
})

it('gives colours and the character that fills the cell', () => {
  expect(formatSpreadsheetValue(-5, '0;[Red]0')).toEqual({ text: '5', color: '#FF0000' })
  // The text leaves out the repeated blank; `fill` comes from a second rendering, split at
  // `FILL_MARK`. "_(" and "_)" each leave one blank.
  expect(formatSpreadsheetValue(5, '[Color3]_("$"* 0_)')).toEqual({
    text: ' $5 ',
    color: '#FF0000',
    fill: { before: ' $', char: ' ', after: '5 ' },
  })
  expect(formatSpreadsheetValue(-5, 'yyyy').fill).toEqual({ before: '', char: '#', after: '' })
})

it('writes a long date as people of the region do', () => {
  // The system date replaces the whole section, so "dddd" has no say in the result.
  const dates = ['ko-KR', 'pl-PL', 'ja-JP'].map((locale) => formatCellValue(45303, '[$-F800]dddd', { locale }))
  expect(dates).toEqual(['2024년 1월 12일', 'piątek, 12 stycznia 2024', '2024年1月12日'])
})

it('takes the separators of the locale', () => {
  expect(formatCellValue(1234.5, '#,##0.00', { locale: 'de-DE' })).toBe('1.234,50')
  expect(formatCellValue(1.5, 'General', { locale: 'de-DE' })).toBe('1,5')
})

// The same letter differs by language: "tt" is days in German but hours in Swedish, "aaaa" years
// in French but months in Turkish. The codes mapped to themselves are neutral already and must
// survive a German locale.
it.each([
  ['de-DE', 'TT.MM.JJJJ', 'dd.MM.yyyy'],
  ['de-DE', 'JJJJ-MM-TT"T"hh:mm', 'yyyy-MM-dd"T"hh:mm'],
  ['de-DE', '#.##0,00 "T€"', '#,##0.00 "T€"'],
  ['de-DE', '0,0%;-0,0%', '0.0%;-0.0%'],
  ['de-DE', 'Standard', 'General'],
  ['fr-FR', 'jj/mm/aaaa h:mm AM/PM', 'dd/mm/yyyy h:mm AM/PM'],
  ['ru-RU', 'ДД.ММ.ГГГГ чч:мм', 'dd.mm.yyyy hh:mm'],
  ['sv-SE', 'åååå-MM-DD tt:mm', 'yyyy-MM-DD hh:mm'],
  ['fi-FI', 'p.k.vvvv', 'd.m.yyyy'],
  ['tr-TR', 'gg aaaa yyyy', 'dd mmmm yyyy'],
  ['fr-FR', '# ##0,00 "€"', '#,##0.00 "€"'],
  ['fr-FR', '# ##0', '#,##0'],
  ['fr-FR', '00 00 00 00 00', '00 00 00 00 00'],
  ...['#,##0.00', '0.00', '0.###', '#,##0', '0,000,000', '#,##0.0,,', '00000', '@', 'dd.mm.yyyy', '[h]:mm'].map(
    (code) => ['de-DE', code, code],
  ),
  ['en-US', '0,00', '0,00'],
])('in %s, %s is the code %s', (locale, typed, code) => {
  expect(neutralFormatCode(typed!, locale)).toBe(code)
})

// "[$kr-414]" carries a symbol before its hyphen, "[$-407]" just a language; "krokow" merely
// begins like a currency.
it.each([
  ['#,##0.00\\ "zł"', true],
  ['#,##0 [$kr-414]', true],
  ['"€"#,##0', true],
  ['[$-407]d. mmmm', false],
  ['0 "krokow"', false],
])('%s is a format of money: %s', (code, expected) => {
  expect(isMoneyFormat(code)).toBe(expected)
})

it.each<readonly [typed: string, code: string, text: string]>([
  ['0 Stück', '0 "Stück"', '5 Stück'],
  ['0.0 km/h', '0.0 "km/h"', '5.0 km/h'],
  ['0 "pcs', '0 "pcs"', '5 pcs'],
  ['0\\', '0', '5'],
  ['h Uhr', 'h "Uhr"', '0 Uhr'],
  ['d de mmmm', 'd "de" mmmm', '5 de January'],
  ['yyyy-mm-ddThh:mm', 'yyyy-mm-dd"T"hh:mm', '1900-01-05T00:00'],
  ['h:mm:ss.000000', 'h:mm:ss.000', '0:00:00.000'],
  ['0;0;0;@;0', '0;0;0;@', '5'],
  ...[
    ['0.0E+00', '5.0E+00'],
    ['[h]:mm:ss.00', '120:00:00.00'],
    ['h:mm AM/PM', '12:00 AM'],
    ['G/通用格式', '5'],
    ['_-* #,##0.00 €_-;-* #,##0.00 €_-', ' 5.00 € '],
    ['General "x"', '5 x'],
  ].map(([code, text]) => [code!, code!, text!] as const),
])('%s becomes %s, which every program reads', (typed, code, text) => {
  // The text is rendered from the expected code, not from the completed one, so the two halves
  // fail independently.
  expect([completeFormatCode(typed), formatCellValue(5, code)]).toEqual([code, text])
})
