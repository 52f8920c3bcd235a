/*
 * Pins down how field instructions are read and written, and how indexes and table formulas are
 * worked out. Most tests are tables of an input and its expected result, so a new case is usually
 * one more row. Many rows hold malformed or ambiguous input, and their results are the contract
 * for it. The index tests share one set of parsed options and a helper for occurrences, and the
 * formula tests share a small map of cells.
 */
import { describe, expect, it } from 'vitest'
import { decimalSignOf, evaluateFormula, numberOf, pictureLike, writeNumber } from './formula'
import {
  buildIndexEntries,
  buildIndexInstruction,
  formatIndexPages,
  type IndexOccurrence,
  parseIndexEntryInstruction,
  parseIndexInstruction,
} from './index-field'
import { parseFieldInstruction, tokenizeFieldInstruction } from './instruction'
import { fieldNumberText, parseSeqInstruction } from './sequence'
import { parseTocInstruction } from './toc'

it('reads words, quoted texts and switches', () => {
  // Quotes of the other kind stay inside a quoted text, an empty pair still counts as a word, and
  // a quote that is never closed keeps its mark.
  expect(tokenizeFieldInstruction(` TC "A 'b'" \\l 2 '' "open`)).toEqual(['TC', "A 'b'", '\\l', '2', '', '"open'])
  // The field type and the switches ignore case: `\H` sets `hyperlink` just as `\h` would.
  expect(parseFieldInstruction('noteref _Ref1 \\f \\H \\p \\w')).toMatchObject({
    fieldType: 'NOTEREF',
    target: '_Ref1',
    hyperlink: true,
    numberSwitch: 'w',
    relativePosition: true,
    noteReferenceFormat: true,
  })
})

// A single level stands for both ends, a range that runs backwards ends where it starts (5-3
// becomes 5-5), and levels are held within 1 to 9. Switches need no space between them, and a
// style without a level, such as 'odd', is dropped.
it.each<[string, object]>([
  ['toc \\o 2', { startLevel: 2, endLevel: 2, includeOutlineRange: true }],
  ['TOC \\o "5-3"', { startLevel: 5, endLevel: 5 }],
  ['TOC \\o "0-12"', { startLevel: 1, endLevel: 9 }],
  ['TOC \\o\\h', { startLevel: 1, endLevel: 3, hyperlink: true }],
  ['TOC \\c "Table"', { kind: 'listOfTables', captionLabel: 'Table' }],
  ['TOC \\a Figure', { kind: 'listOfFigures', excludeCaptionLabel: true }],
  [
    'TOC \\t "Title,1,Sub,2,odd"',
    {
      includeOutlineRange: false,
      styleMap: [
        { style: 'Title', level: 1 },
        { style: 'Sub', level: 2 },
      ],
    },
  ],
  ['TOC \\u', { includeOutlineRange: false, useOutlineLevels: true }],
  ['TOC \\f \\n 2-3', { entryIdentifier: 'C', omitPageNumberLevels: { startLevel: 2, endLevel: 3 } }],
])('reads the table of contents %s', (instruction, expected) => {
  expect(parseTocInstruction(instruction)).toMatchObject(expected)
})

// The case of the word picks the numerals: ROMAN gives upper case, Roman lower case. A reset wins
// over `\c` in the same instruction, and a sequence without an identifier is refused.
it.each<[string, object | undefined]>([
  ['SEQ Figure \\* ROMAN \\* MERGEFORMAT', { identifier: 'Figure', numberFormat: 'upperRoman', behavior: 'next' }],
  ['SEQ Figure \\* Roman', { numberFormat: 'lowerRoman' }],
  ['SEQ Figure \\c \\r 3 \\s 1', { behavior: 'reset', resetTo: 3, chapterLevel: 1 }],
  ['SEQ \\c', undefined],
])('reads the sequence %s', (instruction, expected) => {
  const parsed = parseSeqInstruction(instruction)
  // `toMatchObject` needs an object to compare with, so the refused instruction gets a check of
  // its own.
  if (expected) expect(parsed).toMatchObject(expected)
  else expect(parsed).toBeUndefined()
})

// Text that is not a number, like '?', comes back unchanged whatever the format.
it.each([
  ['4', 'PAGE \\* ROMAN', 'IV'],
  ['4', 'PAGE \\* roman \\* MERGEFORMAT', 'iv'],
  ['4', 'PAGE', '4'],
  ['?', 'NUMPAGES \\* ROMAN', '?'],
])('%s in %s is written %s', (text, instruction, expected) => expect(fieldNumberText(text, instruction)).toBe(expected))

describe('an index', () => {
  const options = parseIndexInstruction('INDEX \\h "A"')!
  // The code lands between quotes in an XE instruction, so a colon in it starts a subentry:
  // 'Äpfel:Boskop' is Boskop under Äpfel.
  const at = (code: string, page: number, more: Partial<IndexOccurrence> = {}): IndexOccurrence => ({
    entry: parseIndexEntryInstruction(`XE "${code}"`)!,
    page,
    ...more,
  })

  it('reads its entries and options', () => {
    // A colon after a backslash belongs to the name, which leaves one subentry, 'Apple:Red', and
    // not two.
    expect(parseIndexEntryInstruction('XE "Fruit:Apple\\:Red" \\b')).toMatchObject({
      main: 'Fruit',
      subEntries: ['Apple:Red'],
      boldPageNumber: true,
    })
    expect(parseIndexInstruction('INDEX \\c 7 \\p A-M \\o s')).toMatchObject({
      columns: 1,
      letterRange: { start: 'A', end: 'M' },
      sortOrder: 'stroke',
    })
  })

  it('groups, sorts and heads what it lists', () => {
    // Plum is out of scope and must not show up among the rows.
    const rows = buildIndexEntries(
      [at('pear', 9), at('Äpfel:Boskop', 4), at('äpfel', 2), at('Plum', 1, { inScope: false }), at('Pear', 3)],
      options,
    )
    // Entries that differ only in case share a row, which keeps the spelling met first: 'pear' on
    // 9 and 'Pear' on 3 become 'pear' with '3, 9'. Ä is filed under A. Level 0 is the heading, 1
    // the entry and 2 its subentry.
    expect(rows.map(({ level, text, pages }) => [level, text, pages])).toEqual([
      [0, 'A', ''],
      [1, 'Äpfel', '2'],
      [2, 'Boskop', '4'],
      [0, 'P', ''],
      [1, 'pear', '3, 9'],
    ])
  })

  it('lists ranges by their start and each page once', () => {
    // The two entries on page 3 count once. The range sorts by its start, 2, and does not swallow
    // page 3, though it covers it.
    const pages = [at('a', 3), at('a', 3), at('a', 2, { pageRange: { start: 2, end: 4 } })]
    expect(formatIndexPages(pages, options)).toBe('2-4, 3')
  })

  it('writes only what differs from the defaults', () => {
    expect(buildIndexInstruction({ columns: 1, identifier: 'C', entryPageSeparator: '\t' })).toBe(' INDEX ')
    // An empty separator differs from an absent one, so it is written as `\d ""`.
    expect(buildIndexInstruction({ columns: 2, sequenceSeparator: '', includeHeadings: true })).toBe(
      ' INDEX \\c "2" \\h "A" \\d "" ',
    )
  })
})

describe('formulas in tables', () => {
  // The keys are in upper case; a formula with 'a1:b2' has to reach 'A1:B2'.
  const cells: Readonly<Record<string, readonly number[]>> = { ABOVE: [2, 3.5], B2: [4], 'A1:B2': [1, 2, 3] }

  // With a decimal comma, arguments are parted by semicolons: 4 * 0,19 is 0.76, rounded to 0.8. In
  // the second row the power comes before the division: 12 - 4/4 = 11. Division by zero, an open
  // bracket and an unknown name give undefined and do not throw.
  it.each([
    ['SUM(ABOVE)', '.', 5.5],
    ['B2*3 - (1+1)^2/4', '.', 11],
    ['ROUND(B2*0,19;1)', ',', 0.8],
    ['average(a1:b2) + -1', '.', 1],
    ['B2 * 50%', '.', 2],
    ['SUM(ABOVE, 1)', '.', 6.5],
    ['SUM(<A1:B2>)*<B2>', '.', 24],
    ['B2/0', '.', undefined],
    ['IF(B2;1;2)', ',', undefined],
    ['SUM(ABOVE', '.', undefined],
    ['Total*2', '.', undefined],
  ] as const)('%s', (expression, decimal, expected) => {
    const value = evaluateFormula(expression, (reference) => cells[reference], decimal)
    // Rounded to six places so that binary remainders do not fail a case.
    expect(value === undefined ? undefined : Number(value.toFixed(6))).toBe(expected)
  })

  // Sections of a picture serve positive numbers, negative ones and zero, in this order. The case
  // 1.005 matters because its binary value lies slightly below, so that a plain `toFixed(2)` would
  // yield 1.00.
  it.each([
    ['£#,##0.00', '.', 15083.7, '£15,083.70'],
    ['#.##0,00 €', ',', 1234567.891, '1.234.567,89 €'],
    ['# ##0,00 €', ',', -1234.5, '-1 234,50 €'],
    ['0.##', '.', 2.5, '2.5'],
    ['£0.00', '.', 1.005, '£1.01'],
    ['000', '.', 7, '007'],
    ["#,##0;(#,##0);'none'", '.', -1200, '(1,200)'],
    ["#,##0;(#,##0);'none'", '.', 0, 'none'],
  ] as const)('shows by %s', (picture, decimal, value, expected) => {
    expect(writeNumber(value, picture, decimal)).toBe(expected)
  })

  // The decimal sign is a hint that the digits can overrule: with '.', '1,250' is 1250, but
  // '12,50' is 12.5, since two digits make no group of thousands. 'kr 5' is an amount, while 'C1'
  // and 'Q 4' are labels and give undefined.
  it.each([
    ['£1,234.50', '.', 1234.5],
    ['1.234,50 €', ',', 1234.5],
    ['-€ 5', ',', -5],
    ['(12)', '.', -12],
    ['CHF 1’200.-', '.', 1200],
    ['12 months', '.', 12],
    ['12,50', '.', 12.5],
    ['12.50', ',', 12.5],
    ['1,250', '.', 1250],
    ['1 250,50', '.', 1250.5],
    ['1.250,50', '.', 1250.5],
    ['1,234,567', ',', 1234567],
    ['kr 5', '.', 5],
    ['￥１，２００', '.', 1200],
    ['７００円', ',', 700],
    ['١٢٫٥', ',', 12.5],
    ['C1', '.', undefined],
    ['Q 4', '.', undefined],
    ['Berth, 9 m', '.', undefined],
    ['', '.', undefined],
  ] as const)('reads %s', (text, decimal, expected) => {
    expect(numberOf(text, decimal)).toBe(expected)
  })

  // The samples come before the language: a picture, a repeated dot as in '1.234.567' or a plain
  // '0.5' settles the sign. '1,234' alone can be read both ways, so there the language decides.
  it.each([
    [['1,234', '#.##0,00 €'], 'en', ','],
    [['1,234'], 'de-DE', ','],
    [['1,234'], 'en-GB', '.'],
    [['1.234.567'], 'en', ','],
    [['12', '0.5'], 'de', '.'],
    [['1'], 'no language', '.'],
  ] as const)('%s in %s', (samples, language, expected) => {
    expect(decimalSignOf(samples, language)).toBe(expected)
  })

  it('keeps the look of a sum without a picture', () => {
    // The sample has neither grouping nor decimals, so the sum takes over the currency sign and
    // keeps its own fraction.
    expect(writeNumber(1234.5, pictureLike('£980', '.'), '.')).toBe('£1234.5')
    expect(writeNumber(1234.5, pictureLike('1.980,00 €', ','), ',')).toBe('1.234,50 €')
    // Brackets and minus signs of the sample are not carried over, only its decimals and currency;
    // the sign comes from the sum itself.
    expect(writeNumber(-18, pictureLike('(5.00)', '.'), '.')).toBe('-18.00')
    expect(writeNumber(7, pictureLike('-£5', '.'), '.')).toBe('£7')
  })
})
