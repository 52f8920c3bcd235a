/*
 * Checks the parts of number formatting one by one: splitting a code into sections, reading a
 * section into tokens, filling digits into placeholders, the general format, day serials,
 * currencies and locale settings. Most cases are rows of a table with the input first and the
 * expected result last.
 */
import { expect, it } from 'vitest'
import { dateFromSerial, serialFromDate } from './dates'
import { fillDigitPlaceholders } from './digits'
import { formatGeneralNumber } from './general'
import { currencyOf, normalizeLocaleSettings } from './locale'
import { splitNumberFormatSections, tokenizeNumberFormatSection } from './sections'

// A semicolon parts sections only outside quotes, brackets and escapes. Whatever follows the
// fourth section is dropped, and an open quote runs to the end of the code.
it.each([
  ['0;[Red](0);"a;b";@;rest', ['0', '[Red](0)', '"a;b"', '@']],
  ['0\\;;[;]0', ['0\\;', '[;]0']],
  ['"open;0', ['"open;0']],
])('splits %s', (code, sections) => expect(splitNumberFormatSections(code)).toEqual(sections))

/** A section in short: kinds by a letter, with what they carry. */
function read(text: string) {
  // Only tokens are joined here, so a condition such as "[>=100]" leaves no trace in the text.
  const { tokens } = tokenizeNumberFormatSection(text)
  return tokens.map((token) => Object.values(token).join(':')).join(' ')
}

// Slashes and colons in a date become literals, and the digits after the seconds become one date
// token. A backslash with nothing behind it adds nothing.
it.each([
  ['[>=100]#,##0', 'digit:# comma digit:# digit:# digit:0'],
  ['[$€-407]0', 'literal:€ digit:0'],
  ['[h]:mm:ss.00', 'date:[h] literal:: date:mm literal:: date:ss date:.00'],
  ['yyyy/mm/dd', 'date:yyyy literal:/ date:mm literal:/ date:dd'],
  ['0" days"', 'digit:0 literal: days'],
  ['0.0E+00', 'digit:0 point digit:0 exponent:+ digit:0 digit:0'],
  ['hh:mm AM/PM', 'date:hh literal:: date:mm literal:  ampm:AM/PM'],
  ['0 kg\\', 'digit:0 literal: kg'],
])('reads %s', (text, tokens) => expect(read(text)).toBe(tokens))

it('keeps what a section says beside its tokens', () => {
  expect(tokenizeNumberFormatSection('[>=100][Color3]0')).toMatchObject({
    condition: { operator: '>=', value: 100 },
    color: '#FF0000',
    isDate: false,
  })
  // The bracket alone decides this; the "x" after it is a plain literal.
  expect(tokenizeNumberFormatSection('[$-F800]x').systemDate).toBe('date')
  // The unquoted "d", "y" and "s" of "days" are read as date letters.
  expect(tokenizeNumberFormatSection('0 days').isDate).toBe(true)
})

// There is one text for each placeholder. Surplus digits go to the first, and with a separator the
// whole number does, leaving the others empty.
it.each([
  ['5', '000', undefined, ['0', '0', '5']],
  ['5', '??#', undefined, [' ', ' ', '5']],
  ['12345', '00', undefined, ['1234', '5']],
  ['1234567', '0000000', ',', ['1,234,567', '', '', '', '', '', '']],
  ['5', '???0', ',', ['   5', '', '', '']],
])('fills %s into %s', (digits, placeholders, separator, texts) =>
  expect(fillDigitPlaceholders(digits, placeholders, separator)).toEqual(texts),
)

// The width counts the point, the sign and the exponent too: "0.333333333" is exactly 11
// characters. Rounding may carry into a new digit, as from 9.99999999999 to 10.
it.each([
  [0, 11, '0'],
  [12345678901, 11, '12345678901'],
  [123456789012, 11, '1.23457E+11'],
  [1 / 3, 11, '0.333333333'],
  [1 / 3, 21, '0.333333333333333'],
  [0.00001234567, 11, '1.23457E-05'],
  [1e-20, 11, '1E-20'],
  [1e100, 11, '1E+100'],
  [-1234.5, 11, '-1234.5'],
  [123456.789, 5, '1E+05'],
  [9.99999999999, 11, '10'],
])('writes %d within %d characters', (value, width, text) =>
  expect(formatGeneralNumber(value, undefined, width)).toBe(text),
)

it('counts days there and back in both systems', () => {
  // Serials 59 to 61 surround the 29 February 1900 that the 1900 system counts although it never
  // existed.
  for (const system of [1900, 1904] as const) {
    for (const serial of [1, 59, 60, 61, 1461, 36526, 2957003]) {
      const { year, month, day } = dateFromSerial(serial, system)!
      expect(serialFromDate(year, month, day, system)).toBe(serial)
    }
  }
  // Month 14 of 2024 is February 2025, and its day 0 is the last of January.
  expect(serialFromDate(2024, 14, 0)).toBe(serialFromDate(2025, 1, 31))
})

it('regions have money of their own', () => {
  // Two of the tags name a language without a region and still need a currency.
  const currencies = ['ar-EG', 'he', 'bg', 'fr-SN', 'es-SV', 'en-US'].map(currencyOf)
  expect(currencies).toEqual(['EGP', 'ILS', 'EUR', 'XOF', 'USD', 'USD'])
})

it('completes locale settings and names what it refuses', () => {
  expect(normalizeLocaleSettings({ currency: ' eur ', timeZone: ' UTC ' })).toEqual({
    locale: 'en-US',
    currency: 'EUR',
    timeZone: 'UTC',
    dateSystem: 1900,
    formulaArgumentSeparator: ',',
  })
  // toEqual would accept a key holding undefined; this asks that the key be absent.
  expect(normalizeLocaleSettings({ timeZone: ' ' })).not.toHaveProperty('timeZone')
  expect(() => normalizeLocaleSettings({ locale: 'x_y' })).toThrow(new RangeError('Unsupported locale: x_y'))
  // The message shows the code after it was put in upper case.
  expect(() => normalizeLocaleSettings({ currency: 'e' })).toThrow('Unsupported currency: E')
  expect(() => normalizeLocaleSettings({ timeZone: 'Moon' })).toThrow('Unsupported time zone: Moon')
})
