/*
 * Checks the conversion between worksheet cells and the tables exchanged with office documents, in
 * both directions. On the way out, createOfficeTable takes a sheet, a range and the texts of its
 * cells and gives rows with column widths, while rowsWithTexts tells how many rows to keep. On the
 * way in, table cells become worksheet cells with values and styles, which withBreaksWithin then
 * adjusts to given column widths. The tests share no state, and their ranges count from zero and
 * include their end.
 */
import { expect, test } from 'vitest'
import { createWorksheetState } from '../../session'
import { cellRecords } from '../../session/session.fixture'
import {
  cellFromOfficeTable,
  cellsFromOfficeTable,
  createOfficeTable,
  rowsWithTexts,
  valuesFromOfficeTable,
  withBreaksWithin,
} from './office-table'

test('whole columns end with their last text, or with the merged cells around it', () => {
  const texts = [['a', ''], ['', 'b'], ...Array.from({ length: 1000 }, () => ['', ''])]
  const merge = (row: number) => ({ row, column: 0, rowSpan: 3, columnSpan: 1 })
  // The last text is in row 1, so two rows remain of 1002. The merge from row 1 covers rows 1 to 3
  // and stretches that to four; the one from row 9 starts below the texts and adds nothing.
  expect([rowsWithTexts(texts, []), rowsWithTexts(texts, [merge(1), merge(9)])]).toEqual([2, 4])
  // Even without a text, one row is left, so the result isn't zero.
  expect(rowsWithTexts([[''], ['']], [])).toBe(1)
})

test('titles above a table keep the room that they had over empty cells', () => {
  const texts = [
    ['Sales of the whole northern harbour', '', ''],
    ['North and south line', '', '12'],
  ]
  const cells = cellRecords({ A1: texts[0]![0]!, A2: texts[1]![0]!, C2: 12 })
  const range = { start: { row: 0, column: 0 }, end: { row: 1, column: 2 } }
  const { rows, columnWidthsPx } = createOfficeTable({ ...createWorksheetState('Sheet'), cells }, range, texts)
  expect(columnWidthsPx).toEqual([112, 112, 112])
  // Covered cells count as 0, so the numbers of each row add up to its three columns. The title
  // spreads over two empty neighbours, but the second row, with 12 in its last column, gets no
  // span.
  expect(rows.map((row) => row.map(({ columnSpan, covered }) => (covered ? 0 : (columnSpan ?? 1))))).toEqual([
    [3, 0, 0],
    [1, 1, 1],
  ])
})

test('words of a document’s table that don’t fit their column get breaks', () => {
  const rows = [['Owner', 'The birds fly home from the coast each Sunday', '12'].map((text) => ({ text }))]
  const copied = cellsFromOfficeTable({ kind: 'office-table', version: 1, rows })
  expect(withBreaksWithin(copied, [112, 200, 112])[0]!.map(({ style }) => style)).toEqual([
    { verticalAlignment: 'top' },
    { verticalAlignment: 'top', wrapText: true },
    { verticalAlignment: 'top' },
  ])
})

test('cells keep a direction that their first letters don’t tell', () => {
  // The first letter is a Latin A, from which a guess would be left to right. The listed index 0
  // names the line that runs the other way, and it must survive the trip into a cell and back.
  const cell = cellFromOfficeTable({ text: 'A1: הזרקה', rightToLeftLines: [0] })
  expect(cell.style).toMatchObject({ readingOrder: 'rightToLeft' })
  const range = { start: { row: 0, column: 0 }, end: { row: 0, column: 0 } }
  const sheet = { ...createWorksheetState('Sheet'), cells: cellRecords({ A1: cell as never }) }
  expect(createOfficeTable(sheet, range, [['A1: הזרקה']]).rows[0]![0]!.rightToLeftLines).toEqual([0])
})

test('in a column of codes, digits stay as they were written', () => {
  const rows = [
    ['0041', '0.5'],
    ['12E5', '12%'],
    ['Sum', '7'],
  ].map((row) => row.map((text) => ({ text })))
  const { cells } = cellsFromOfficeTable({ kind: 'office-table', version: 1, rows })
  // Read as numbers, 0041 would lose its zeros and 12E5 would become 1200000. The second column
  // shows that 0.5, despite its leading zero, doesn't make a column one of codes.
  expect(cells).toMatchObject([
    [{ value: '0041', style: { numberFormat: '@' } }, { value: 0.5 }],
    [
      { value: '12E5', style: { numberFormat: '@' } },
      { value: 0.12, style: { numberFormat: '0%' } },
    ],
    [{ value: 'Sum' }, { value: 7 }],
  ])
})

test('a linked cell that underlines some words hands on the link with these alone', () => {
  const richText = [{ text: 'See ' }, { text: 'Clause 6', font: { underline: true } }]
  const cell = { value: 'See Clause 6', hyperlink: { target: 'https://example.org/a' }, richText }
  const range = { start: { row: 0, column: 0 }, end: { row: 0, column: 0 } }
  const sheet = { ...createWorksheetState('Sheet'), cells: cellRecords({ A1: cell }) }
  const [[shown] = []] = createOfficeTable(sheet, range, [['See Clause 6']]).rows
  // The link belongs to the whole cell, yet the run without an underline comes out with none.
  expect(shown!.richText!.map(({ hyperlink }) => hyperlink)).toEqual([undefined, 'https://example.org/a'])
})

test('raised digits are written out for others, which can’t raise them', () => {
  const richText = [{ text: '4 × 10' }, { text: '7', font: { verticalAlign: 'superscript' } }] as const
  const range = { start: { row: 0, column: 0 }, end: { row: 0, column: 0 } }
  const sheet = { ...createWorksheetState('Sheet'), cells: cellRecords({ A1: { value: '4 × 107', richText } }) }
  const [[shown] = []] = createOfficeTable(sheet, range, [['4 × 107']]).rows
  // Without the raised digit, the plain text would read as 4 × 107, a different number, so text,
  // value and run must change together.
  expect(shown).toMatchObject({ text: '4 × 10⁷', value: '4 × 10⁷', richText: [{}, { text: '⁷' }] })
})

test('links of words in other tables become those of their cells', () => {
  const hyperlink = 'https://example.org/a'
  const { value, ...linked } = cellFromOfficeTable({
    text: 'See here',
    richText: [{ text: 'See ' }, { text: 'here', hyperlink }],
  })
  // The reverse of the outgoing case: the address moves to the cell, and an underline marks the
  // word that carried it.
  expect(linked).toMatchObject({
    hyperlink: { target: hyperlink },
    richText: [{ text: 'See ' }, { font: { underline: true } }],
  })
  expect(value).toBe('See here')
})

test('colours that let their ground shine through are those that were seen on white', () => {
  const borders = { top: { color: 'rgba(0, 0, 0, 0.2)' } }
  const format = { fill: 'rgba(255, 0, 0, 0.5)', color: '#123456', borders }
  // Half red over white leaves 255 × 0.5 = 127.5, rounded to 128 or 80 in hex, for green and blue.
  // Black at 0.2 leaves 255 × 0.8 = 204, or CC.
  expect(cellFromOfficeTable({ text: 'A', format }).style).toMatchObject({
    fill: '#FF8080',
    font: { color: '#123456' },
    borders: { top: { color: '#CCCCCC' } },
  })
})

test('the values of a table leave its looks behind', () => {
  const rows = [[{ text: 'Bags\nand boxes', format: { bold: true, fill: '#FF0000' } }, { text: '12%' }]]
  // toEqual makes a leftover bold or fill fail. Wrapping stays because the text has a line break,
  // and the percent format because 0.12 needs it to show as 12%.
  expect(valuesFromOfficeTable({ kind: 'office-table', version: 1, rows })).toEqual([
    [
      { value: 'Bags\nand boxes', style: { wrapText: true } },
      { value: 0.12, style: { numberFormat: '0%' } },
    ],
  ])
})
