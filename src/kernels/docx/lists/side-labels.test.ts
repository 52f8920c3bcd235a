/*
 * Opens a small document whose body, header and two footnotes all use list 7, and checks the
 * numbers that the side texts get at opening, after edits, and after saving and opening again.
 * `opened` builds the package from XML strings, and `markers` boils the labels down to one string
 * that both tests compare.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import type { DocxCommand, HeaderFooterMarkup, RichTextParagraph, WordDocument } from '@/word/model'
import { openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'

const W = 'xmlns:w="http://schemas.openxmlformats.org/wordprocessingml/2006/main"'
const type = (kind: string) => `application/vnd.openxmlformats-officedocument.wordprocessingml.${kind}+xml`
const item = (text: string) =>
  `<w:p><w:pPr><w:numPr><w:ilvl w:val="0"/><w:numId w:val="7"/></w:numPr></w:pPr><w:r><w:t>${text}</w:t></w:r></w:p>`
const numbering =
  '<w:abstractNum w:abstractNumId="7"><w:lvl w:ilvl="0"><w:start w:val="1"/><w:numFmt w:val="decimal"/><w:lvlText w:val="%1."/>' +
  '<w:pPr><w:ind w:left="360" w:hanging="360"/></w:pPr></w:lvl></w:abstractNum><w:num w:numId="7"><w:abstractNumId w:val="7"/></w:num>'
const table = (content: string) => `<w:tbl><w:tr><w:tc>${content}</w:tc></w:tr></w:tbl>`
/**
 * Two items in each note show whether the second note goes on counting; the ids 1 and 2 match the
 * references in `marks`.
 */
const notes = ['a', 'b']
  .map((text, index) => `<w:footnote w:id="${index + 1}">${item(text)}${item('more')}</w:footnote>`)
  .join('')
const marks = [1, 2].map((id) => `<w:r><w:footnoteReference w:id="${id}"/></w:r>`).join('')

const opened = () =>
  openDocument({
    body: `${item('body')}<w:p>${marks}</w:p>`,
    numbering,
    section: '<w:sectPr><w:headerReference w:type="default" r:id="rId4"/></w:sectPr>',
    parts: [
      {
        path: 'word/header1.xml',
        kind: 'header',
        type: type('header'),
        text: `<w:hdr ${W}>${item('x')}${table(item('y'))}${item('z')}</w:hdr>`,
      },
      {
        path: 'word/footnotes.xml',
        kind: 'footnotes',
        type: type('footnotes'),
        text: `<w:footnotes ${W}>${notes}</w:footnotes>`,
      },
    ],
  })

const markers = ({ sections, footnotes }: WordDocument) => {
  const markerOf = (line: RichTextParagraph | HeaderFooterMarkup) => {
    // A line that holds a table is judged by the first paragraph of its first cell.
    const inside = 'table' in line && line.table?.rows[0]!.cells[0]!.blocks[0]
    const { numbering: label } = inside && inside.type === 'paragraph' ? inside : line
    return label?.marker ?? '-'
  }
  // The header comes first, then each footnote, parted by a bar; a dash stands for a line without
  // a label.
  const lines = [sections[0]!.header!.content!, ...footnotes.map(({ body }) => body!)]
  return lines.map((some) => some.map(markerOf).join(' ')).join(' | ')
}

test('lists of headers and notes are numbered, and stay lists when people write there', () => {
  const kernel = opened()
  // The header counts on through its table, the second note goes on at 3, and the item in the body
  // moves neither.
  expect(markers(kernel.document)).toBe('1. 2. 3. | 1. 2. | 3. 4.')
  const { sections, footnotes } = kernel.document
  const { header, id: sectionId } = sections[0]!
  const [first, ...others] = header!.content!
  // The old label stays in `plain`, so the dash expected below proves that labelling removes it.
  const { listId: _, listLevel: __, ...plain } = first!
  const [line, last] = footnotes[0]!.body!
  const commands: DocxCommand[] = [
    { type: 'headerFooter.set', sectionId, kind: 'header', content: [plain, ...others] },
    {
      type: 'footnote.edit',
      footnoteId: footnotes[0]!.id,
      body: [line!, { ...line!, runs: [{ text: 'new' }] }, last!],
    },
  ]
  for (const command of commands) run(kernel, command)
  const after = '- 1. 2. | 1. 2. 3. | 4. 5.'
  expect(markers(kernel.document)).toBe(after)
  const saved = kernel.save()
  // Two items in each of two notes and the inserted one make five.
  expect(new OpenXmlPackage(saved).load('word/footnotes.xml')!.match(/<w:numId w:val="7"\/>/g)).toHaveLength(5)
  const again = new WordKernel()
  again.open(saved)
  expect(markers(again.document)).toBe(after)
})

test('a list that was made in a header comes with its text', () => {
  const kernel = opened()
  const { sections, numberingDefinitions } = kernel.document
  // Counting goes by `abstractId`, so an own one keeps this list apart from list 7.
  const made = { ...numberingDefinitions[0]!, id: '8', abstractId: '8' }
  const content = [{ runs: [{ text: 'new' }], listId: '8', listLevel: 0 }]
  const sectionId = sections[0]!.id
  run(kernel, { type: 'headerFooter.set', sectionId, kind: 'header', content, numberingDefinitions: [made] })
  const again = new WordKernel()
  again.open(kernel.save())
  for (const one of [kernel, again]) expect(markers(one.document)).toBe('1. | 1. 2. | 3. 4.')
})
