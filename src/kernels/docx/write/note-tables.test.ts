/*
 * Gives a note with a table new lines as bare paragraphs and expects the table back around its
 * cells' texts, as long as those lines can still be matched to cells.
 */
import { expect, test } from 'vitest'
import { withNoteTables } from './note-tables'

const line = (text: string) => `<w:p><w:r><w:t>${text}</w:t></w:r></w:p>`
const note = (content: string) => `<w:footnote w:id="1">${content}</w:footnote>`
const cells = (...texts: string[]) =>
  `<w:tbl><w:tblPr/><w:tr>${texts.map((text) => `<w:tc><w:tcPr/>${line(text)}</w:tc>`).join('')}</w:tr></w:tbl>`

test.each([
  [
    'a cell says something else',
    ['Depths', 'Q1', '5 m', 'Measured'],
    line('Depths') + cells('Q1', '5 m') + line('Measured'),
  ],
  [
    'lines come in above and below',
    ['New', 'Depths', 'Q1', '4 m', 'Measured', 'Twice'],
    line('New') + line('Depths') + cells('Q1', '4 m') + line('Measured') + line('Twice'),
  ],
  [
    'a cell is taken apart',
    ['Depths', 'Q1', '4', 'm', 'Measured'],
    ['Depths', 'Q1', '4', 'm', 'Measured'].map(line).join(''),
  ],
])('the table of a note stays as long as it can: %s', (_, texts, expected) => {
  // Four paragraphs, two of them cells. With `4 m` split into `4` and `m`, five lines face four
  // and the table goes; added lines outside it leave it whole.
  const before = note(line('Depths') + cells('Q1', '4 m') + line('Measured'))
  expect(withNoteTables(before, note(texts.map(line).join('')))).toBe(note(expected))
})
