/*
 * Checks the comparison and its descriptions on small documents built in memory. The builders give
 * fresh ids to what they make, so blocks of two documents can be matched by their text alone, as
 * with documents from different files. Most cases go through one table of pairs, whose differences
 * are printed as short lines; notes, descriptions for hosts and formats that repeat a style have
 * tests of their own.
 */
import { expect, test } from 'vitest'
import {
  createBlankDocument,
  type ParagraphBlock,
  type ParagraphFormat,
  type TableBlock,
  type TextFormat,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { type CompareDiff, describeDifferences, diffDocuments } from './index'

/**
 * Shared by all builders and never reset, so no id comes twice within a run.
 */
let count = 0
const id = (kind: string) => `${kind}${++count}`

/** Words between stars are bold. */
const paragraph = (line: string): ParagraphBlock => ({
  id: id('p'),
  type: 'paragraph',
  format: {},
  children: line
    .split('*')
    .map((text, index) => ({ id: id('n'), type: 'text' as const, text, format: index % 2 ? { bold: true } : {} }))
    .filter(({ text }) => text),
})
/**
 * The kind of list and the format of its numbers are set apart from each other, so that a case can
 * change one and keep the other.
 */
const listed = (listType: 'decimal' | 'multilevel', format = 'decimal'): ParagraphBlock => ({
  ...paragraph('Rent'),
  format: { listType },
  numbering: { id: '1', level: 0, marker: '1.', format },
})
/**
 * The choice stands in the form field's data alone; the field has no children whose text could
 * tell it.
 */
const choosing = (choice: string): ParagraphBlock => {
  const formField = { choice, choices: ['Cash', 'Voucher'] }
  const kind = { type: 'field', fieldType: 'FORMDROPDOWN', instruction: 'FORMDROPDOWN' } as const
  return { ...paragraph(''), children: [{ id: id('f'), ...kind, formField, children: [] }] }
}
const table = (...rows: readonly string[][]): TableBlock => ({
  id: id('t'),
  type: 'table',
  rows: rows.map((cells) => ({
    id: id('r'),
    cells: cells.map((text) => ({ id: id('c'), blocks: [paragraph(text)] })),
  })),
})
const documentOf = (...blocks: readonly (string | WordBlock)[]): WordDocument => ({
  ...createBlankDocument('a'),
  blocks: blocks.map((block) => (typeof block === 'string' ? paragraph(block) : block)),
})

/**
 * Prints each difference with the text that its stretches cut out: removed ones are looked up in
 * the original, inserted ones in the current document. Several stretches are joined by a bar. A
 * stretch with the wrong block or the wrong offsets therefore shows up as wrong text.
 */
function show(original: WordDocument, current: WordDocument): string[] {
  const textOf = (document: WordDocument, stretches: CompareDiff['removed']) => {
    const all = new Map<string, string>()
    const add = (blocks: readonly WordBlock[]) => {
      for (const block of blocks) {
        if (block.type === 'paragraph') {
          all.set(block.id, block.children.map((node) => (node.type === 'text' ? node.text : '')).join(''))
        } else if (block.type === 'table') {
          // Stretches name paragraphs and not tables, so the paragraphs in cells must be
          // collected, too.
          for (const { cells } of block.rows) for (const cell of cells) add(cell.blocks)
        }
      }
    }
    add(document.blocks)
    // A stretch that names a block its document doesn't have makes the test throw here.
    return stretches.map(({ blockId, start, end }) => all.get(blockId)!.slice(start, end)).join('|')
  }
  return diffDocuments(original, current).differences.map(
    ({ kind, change, removed, inserted }) =>
      `${kind} ${change}: [${textOf(original, removed)}] [${textOf(current, inserted)}]`,
  )
}

/**
 * A paragraph deleted with tracked changes: its text sits inside a deletion and its mark is
 * deleted as well. The comparison must treat it as gone although the block is still there.
 */
const struck = (line: string): ParagraphBlock => {
  const { children, ...rest } = paragraph(line)
  const by = { id: id('r'), author: 'Ann', date: '2026-01-01T00:00:00Z' }
  const deletion = { ...by, type: 'revision', revisionId: by.id, changeType: 'delete', children } as const
  return { ...rest, children: [deletion], markRevision: { ...by, type: 'delete' } }
}

/**
 * The width is in pixels. 11906 / 15 is about 793.73 and 210 mm about 793.70, yet both come to
 * 11906 twentieths of a point when rounded, so these pages count as equal.
 */
const onPage = (width: number): WordDocument => ({
  ...documentOf('One'),
  sections: [{ id: id('s'), pageSize: { width, height: 1000, orientation: 'portrait' } }],
})

// Each row holds a name, the original, the current document and the lines expected from show. The
// lines come in the order in which the comparison finds them, not sorted for hosts: a table's own
// difference stands before those of its cells, and a paragraph's text before its format. An empty
// list means that the two must count as the same.
test.each<[string, WordDocument, WordDocument, string[]]>([
  [
    'a struck paragraph between empty ones',
    documentOf('Gone for good', '', 'One and two', '', 'Three'),
    documentOf(struck('Gone for good'), '', 'One or two', '', 'Three'),
    ['paragraph delete: [Gone for good] []', 'text modify: [and] [or]'],
  ],
  ['the same text from another file', documentOf('One', 'Two'), documentOf('One', 'Two'), []],
  [
    'a new table, as a file keeps it',
    documentOf({ ...table(['One']), styleOptions: { firstColumn: false, bandedRows: true, headerRow: true } }),
    documentOf(table(['One'])),
    [],
  ],
  [
    'an indent in centimetres, as a file keeps it',
    documentOf({ ...paragraph('One'), format: { leftIndentPt: 17.85 } }),
    documentOf({ ...paragraph('One'), format: { leftIndentPt: 17.858 } }),
    [],
  ],
  ['a page of the same size, as a file keeps it', onPage(11906 / 15), onPage((210 * 96) / 25.4), []],
  [
    'a word',
    documentOf('The ship left the harbour at noon.'),
    documentOf('The ship left the harbour at night.'),
    ['text modify: [noon] [night]'],
  ],
  [
    'paragraphs that are new and gone',
    documentOf('Alpha is first', 'Beta is second', 'Gamma is third'),
    documentOf('Alpha is first', 'Gamma is third', 'Entirely fresh words'),
    ['paragraph delete: [Beta is second] []', 'paragraph insert: [] [Entirely fresh words]'],
  ],
  ['a format', documentOf('Two plain words'), documentOf('Two *plain* words'), ['format modify: [] []']],
  [
    'a word in a text that looks different now',
    documentOf('The ship left the harbour at noon.'),
    documentOf('The *ship* left the harbour at night.'),
    ['text modify: [noon] [night]', 'format modify: [] []'],
  ],
  [
    'a new word with another look',
    documentOf('The ship left the harbour.'),
    documentOf('The ship *never* left the harbour.'),
    ['text modify: [] [never ]'],
  ],
  ['a list whose kind only one file tells', documentOf(listed('multilevel')), documentOf(listed('decimal')), []],
  [
    'another kind of numbers',
    documentOf(listed('decimal')),
    documentOf(listed('decimal', 'lowerLetter')),
    ['format modify: [] []'],
  ],
  [
    'another choice in an older form',
    documentOf(choosing('Cash')),
    documentOf(choosing('Voucher')),
    ['text modify: [] []'],
  ],
  ['the same choice in an older form', documentOf(choosing('Cash')), documentOf(choosing('Cash')), []],
  ['an empty line', documentOf('One', 'Two'), documentOf('One', '', 'Two'), ['paragraph insert: [] []']],
  [
    'a cell of a table',
    documentOf(table(['Name', 'Length of it'], ['Alba', '40 metres long'])),
    documentOf(table(['Name', 'Length of it'], ['Alba', '42 metres long'])),
    ['text modify: [40] [42]'],
  ],
  ['a whole table', documentOf('Before'), documentOf('Before', table(['a', 'b'])), ['table insert: [] [a|b]']],
  [
    'a row of a table',
    documentOf(table(['Name', 'Length'], ['Alba', '40 metres'], ['Brig', '12 metres'])),
    documentOf(table(['Name', 'Length'], ['Cutter', '9 metres'], ['Alba', '40 metres'], ['Brig', '12 metres'])),
    ['table modify: [] [Cutter|9 metres]', 'paragraph insert: [] [Cutter]', 'paragraph insert: [] [9 metres]'],
  ],
])('tells what became of a document: %s', (_, original, current, expected) => {
  expect(show(original, current)).toEqual(expected)
})

test('a note that says something else is a difference of its paragraph', () => {
  // The reference is the same in both documents, so the words of the note are all that can differ.
  const reference = { id: 'r', type: 'footnoteReference' as const, footnoteId: 'f' }
  const noted = (text: string): WordDocument => {
    const one = paragraph('The quay')
    const blocks = [{ ...one, children: [...one.children, reference] } as ParagraphBlock]
    return { ...documentOf(), blocks, footnotes: [{ id: 'f', text }] }
  }
  expect(show(noted('Built in 1890'), noted('Built in 1890'))).toEqual([])
  // Nothing may follow the note: the paragraph's own text, format and objects are unchanged. The
  // text of the difference is the new wording of the note.
  const [one, ...more] = diffDocuments(noted('Built in 1890'), noted('Built in 1980')).differences
  expect([one!.kind, one!.text, more]).toEqual(['note', 'Built in 1980', []])
})

// Styles and blocks are checked apart. No paragraph uses Old, Loud or New, so their differences
// all go to the first block of the current document and get the same order, 7. Their ids then
// decide, which puts delete before insert before modify.
test('hosts read what differs, in the order of the text', () => {
  const style = (id: string, bold: boolean) => ({ id, name: `${id} style`, textFormat: { bold } })
  const withStyles = (document: WordDocument, styles: WordDocument['styles']) => ({ ...document, styles })
  const original = withStyles(
    documentOf('Harbour news', 'Ships sail far', 'The old quay is closed', 'The end'),
    ['Old', 'Loud'].map((id) => style(id, false)),
  )
  // One change of each sort: bold on a word, a paragraph that is gone, one that grew longer and a
  // table that is new.
  const current = withStyles(
    documentOf('Harbour news', 'Ships *sail* far', 'The end of it all', table(['One', '1'])),
    ['Loud', 'New'].map((id) => style(id, true)),
  )
  const differences = describeDifferences(diffDocuments(original, current), original, current)
  const all = differences.filter(({ kind }) => kind !== 'style')
  expect(differences.filter(({ kind }) => kind === 'style').map(({ id, summary }) => `${id}: ${summary}`)).toEqual([
    'word-diff-formatting-delete-style-Old: Deleted style: Old style',
    'word-diff-formatting-insert-style-New: Added style: New style',
    'word-diff-formatting-modify-style-Loud: Modified style: Loud style',
  ])
  // The second block has order 1, so its format comes to 10 + 1 and the paragraph deleted behind
  // it to 10 + 5. The blocks that follow have orders 2 and 3 and add nothing to 20 and 30.
  expect(all.map(({ summary, order }) => [order, summary])).toEqual([
    [11, 'Formatting changed: Ships sail far'],
    [15, 'Deleted paragraph: The old quay is closed'],
    [20, 'Edited text: The end of it all'],
    [30, 'Inserted table: One 1'],
  ])
  const [, gone, edited] = all
  expect(gone).toMatchObject({ beforeText: 'The old quay is closed', chapterKey: 'document', chapterTitle: 'Document' })
  // What is gone has no text afterwards, and the property must be absent rather than empty.
  expect(gone).not.toHaveProperty('afterText')
  expect(edited).toMatchObject({
    beforeText: 'The end',
    afterText: 'The end of it all',
    summaryParts: { key: 'textEdited', text: 'The end of it all' },
  })
})

// One document leaves its formats to Heading1, the other states them on the paragraph and its
// text. That is a difference only where a stated value departs from what the style already gives.
test('what a paragraph says of itself as its style does changes nothing', () => {
  const heading = (format: ParagraphFormat, text: TextFormat = {}) => {
    const { children, ...rest } = paragraph('Title')
    return documentOf({
      ...rest,
      styleId: 'Heading1',
      format,
      children: children.map((node) => (node.type === 'text' ? { ...node, format: text } : node)),
    })
  }
  // Taken from the blank document, as documentOf builds on the same one, so the stated values
  // follow the style if its definition changes.
  const { paragraphFormat, textFormat } = createBlankDocument('a').styles.find(({ id: style }) => style === 'Heading1')!
  const stated = { ...paragraphFormat, alignment: 'left', widowControl: true }
  // The first pair states nothing new. The second changes the space after the paragraph and the
  // third the size of the text, so that both halves of the look are covered.
  expect([
    show(heading({}), heading(stated, { ...textFormat, bold: false })),
    show(heading({}), heading({ ...stated, spaceAfterPt: 30 })),
    show(heading({}), heading(stated, { fontSizePt: 7 })),
  ]).toEqual([[], ['format modify: [] []'], ['format modify: [] []']])
})
