/*
 * Checks that source XML survives edits to a note or header: untouched paragraphs come back
 * exactly as they were, bookmarks and symbols included, while changed ones take over the old
 * paragraph properties. Small helpers build the XML on both sides.
 */
import { expect, test } from 'vitest'
import { withHeaderSource, withNoteSource } from './kept-source'

const list = '<w:pPr><w:numPr><w:numId w:val="1"/></w:numPr></w:pPr>'
const line = (text: string, properties = '') => `<w:p>${properties}<w:r><w:t>${text}</w:t></w:r></w:p>`
const note = (content: string) => `<w:footnote w:id="1">${content}</w:footnote>`
const cells = (...texts: string[]) =>
  `<w:tbl><w:tblPr/><w:tr>${texts.map((text) => `<w:tc><w:tcPr/>${line(text)}</w:tc>`).join('')}</w:tr></w:tbl>`
/**
 * Texts are parted by `|`, one for each paragraph. `before` must have as many as `source` has
 * paragraphs, or the written XML comes back unchanged.
 */
const change = (source: string, before: string, after: string) => {
  const linesOf = (texts: string) => texts.split('|').map((text) => ({ runs: [{ text }] }))
  const written = note(
    linesOf(after)
      .map(({ runs }) => line(runs[0]!.text))
      .join(''),
  )
  return withNoteSource(note(source), written, linesOf(before), linesOf(after))
}

test('lines of a note that nobody touched stay as they are, and others stay in their list', () => {
  const marked =
    '<w:p><w:bookmarkStart w:id="5" w:name="here"/><w:r><w:t>See</w:t></w:r><w:bookmarkEnd w:id="5"/></w:p>'
  const source = marked + line('one', list) + line('End')
  const expected = marked + line('one', list) + line('two', list) + line('End')
  // `two` matches no former line, so it takes the list properties of `one`, the nearest matched
  // line above.
  expect(change(source, 'See|one|End', 'See|one|two|End')).toBe(note(expected))
  expect(change(source, 'See|one|End', 'See|first|End')).toBe(note(marked + line('first', list) + line('End')))
})

test('what people write in a header leaves its other lines, its tables and its lists as they are', () => {
  const symbol = '<w:p><w:r><w:sym w:font="Wingdings" w:char="F0FC"/></w:r></w:p>'
  // One record for each child of the header, so the whole table counts as a single line.
  const linesOf = (last: string) =>
    ['\uF0FC', 'cell', last].map((text) => ({ runs: [{ type: 'text' as const, text }] }))
  const source = `<w:hdr>${symbol}${cells('cell')}${line('Desk 4', list)}</w:hdr>`
  const written = line('\uF0FC') + cells('cell') + line('Desk 5')
  expect(withHeaderSource(source, written, linesOf('Desk 4'), linesOf('Desk 5'))).toBe(
    symbol + cells('cell') + line('Desk 5', list),
  )
})
