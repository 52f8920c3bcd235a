/*
 * Checks how comments, tracked changes and hidden text are read, with small documents built by
 * hand. Most documents come from documentOf, which sets a single block into a blank one, and the
 * helpers text and change build the nodes in it. Where texts are translated, a function that hands
 * back its key stands in, so expected results hold keys such as docx.tabs.picture. The constant
 * paragraph is shared between tests and copied with a spread where one needs other contents.
 */
import {
  createBlankDocument,
  type InlineNode,
  type ParagraphBlock,
  type TableBlock,
  type WordBlock,
  type WordDocument,
  type WordRevision,
} from '@/word/model'
import { expect, test } from 'vitest'
import { containsHiddenText } from '../stage/hidden-text'
import { commentBodyToRichText, richTextToCommentBody } from './comment-text'
import { wordAtOffset } from './comments'
import { decidableByPolicy } from './review-permissions'
import { changesByStyle, revisionPlaces } from './revision-places'
import { describeRevisions, revisionSummary, revisionTextRange } from './revision-texts'

// A caret inside a word or at its end takes that word; between two spaces or in an empty text
// there is none.
test.each([
  ['one two', 5, 'two'],
  ['one two', 3, 'one'],
  ['one  two', 4, undefined],
  ['第一章', 1, '第一章'],
  ['', 0, undefined],
])('a comment on a caret in "%s" at %i stands at the word', (text, offset, expected) => {
  const word = wordAtOffset(text, offset)
  expect(word && text.slice(...word)).toBe(expected)
})

const text = (said: string, format = {}): InlineNode => ({ id: said, type: 'text', text: said, format })
const change = (revisionId: string, changeType: 'insert' | 'delete', ...children: InlineNode[]): InlineNode => ({
  id: `${revisionId}-${children[0]!.id}`,
  type: 'revision',
  revisionId,
  changeType,
  children,
})
/**
 * Offsets in it: 'Kept ' fills 0 to 5, the deletions take no room, and the insertion fills 5 to 9,
 * three letters and a symbol.
 */
const paragraph: ParagraphBlock = {
  id: 'p',
  type: 'paragraph',
  format: {},
  children: [
    text('Kept '),
    change('d', 'delete', text('gone')),
    change('i', 'insert', text('new'), text('\u00fb', { fontFamily: 'Wingdings' })),
    change('d', 'delete', text('.')),
    text(' end'),
  ],
}
const documentOf = (block: WordBlock): WordDocument => ({ ...createBlankDocument('a'), blocks: [block] })

test('tracked changes say their text and where they stand', () => {
  // Both pieces of d join without a separator because they lie in one paragraph, though an
  // insertion stands between them. The Wingdings character is told as the sign it draws.
  expect([...describeRevisions(documentOf(paragraph), (key) => key)]).toEqual([
    ['d', 'gone.'],
    ['i', 'new✗'],
  ])
  // The pieces of d are empty, at 5 and at 9, so its range stays at the first of them. An id that
  // isn't in the paragraph gives undefined.
  expect(['d', 'i', 'x'].map((id) => revisionTextRange(paragraph, id))).toEqual([
    { start: 5, end: 5 },
    { start: 5, end: 9 },
    undefined,
  ])
  // All of the insertion was deleted since, so the struck text is what is left to say about it.
  const struck = change('i', 'insert', change('d', 'delete', text('510')))
  expect(describeRevisions(documentOf({ ...paragraph, children: [struck] }), (key) => key).get('i')).toBe('510')
})

test('what a picture shows or a note says is set apart from the text beside it', () => {
  const picture = { id: 'picture', type: 'inlinePicture', assetId: 'a', altText: 'A harbour' } as unknown as InlineNode
  const note: InlineNode = { id: 'note', type: 'footnoteReference', footnoteId: 'n' }
  const children = [
    change('i', 'insert', picture, text('General')),
    change('j', 'insert', picture),
    change('k', 'insert', text('Paid'), note),
  ]
  const document = { ...documentOf({ ...paragraph, children }), footnotes: [{ id: 'n', text: 'Not in July' }] }
  expect([...describeRevisions(document, (key) => key).values()]).toEqual([
    'A harbour | General',
    'A harbour',
    'Paid | docx.references.footnote: Not in July',
  ])
})

test('a change without words says what it is about', () => {
  // Each node gets a change of its own. The box with 'Next steps' is told by its words, which win
  // over the name of its kind; the lone space is named as blank.
  const nodes = [
    { type: 'inlinePicture', assetId: 'a' },
    { type: 'math', textFallback: '' },
    { type: 'inlineDrawing', elements: [{ id: 'box', kind: 'text' }] },
    { type: 'inlineDrawing', elements: [], advancedObject: { kind: 'chart' } },
    { type: 'inlineDrawing', elements: [{ id: 'box', kind: 'text', text: 'Next steps' }] },
    { type: 'text', text: ' ', format: {} },
  ].map((node, index) => ({ id: `n${index}`, ...node }) as unknown as InlineNode)
  const children = nodes.map((node) => change(node.id, 'insert', node))
  expect([...describeRevisions(documentOf({ ...paragraph, children }), (key) => key).values()]).toEqual([
    'docx.tabs.picture',
    'docx.tabs.equation',
    'docx.drawing.shape.textBox',
    'docx.tabs.chart',
    'Next steps',
    'docx.view.nonPrinting.spaces',
  ])
})

test('a new clause is named by its text, a mere paragraph end by what it did', () => {
  const revision: WordRevision = { id: 'i', type: 'insert', status: 'pending', paragraphMark: true }
  const summary = (texts: [string, string][]) =>
    revisionSummary(documentOf(paragraph), revision, new Map(texts), (key) => key)
  // With text, the paragraph mark is left out of account and the label is that of a plain
  // insertion. Without text, the label and the arrow tell of the split.
  expect([summary([['i', 'Kitchen.']]), summary([])]).toEqual([
    { label: 'docx.revisions.inserted', text: 'Kitchen.' },
    {
      label: 'docx.revisions.paragraphSplit',
      text: 'docx.revisions.oneParagraph → docx.revisions.twoParagraphs',
    },
  ])
})

test('changes outside of the text stand where they are read: headers first, notes at their mark, rows at their text', () => {
  const marked = (id: string) => ({ text: id, revision: { id, type: 'insert' as const } })
  const table: TableBlock = {
    id: 't',
    type: 'table',
    columns: [],
    rows: [
      {
        id: 'r',
        type: 'tableRow',
        revision: { id: 'row', type: 'delete' },
        cells: ['One', 'two'].map((said) => ({
          id: said,
          type: 'tableCell',
          blocks: [
            {
              id: `in ${said}`,
              type: 'paragraph',
              format: {},
              children: said === 'two' ? [change('in row', 'delete', text(said))] : [text(said)],
            },
          ],
        })),
      },
    ],
  }
  const note: InlineNode = { id: 'mark', type: 'footnoteReference', footnoteId: 'n' }
  const header = { content: [{ runs: [], markup: [{ type: 'text' as const, ...marked('header') }] }] }
  const document: WordDocument = {
    ...documentOf({ ...paragraph, children: [change('d', 'delete', text('gone')), note] }),
    footnotes: [{ id: 'n', text: 'note', body: [{ runs: [marked('note')] }] }],
    sections: [{ id: 's', header }],
  }
  const whole = { ...document, blocks: [...document.blocks, table] }
  // Spread into a list, so the order of the entries is tested as well. The row has no paragraph of
  // its own and borrows the first one in it, 'in One'.
  expect([...revisionPlaces(whole)]).toEqual([
    ['header', { blockId: 'p', running: { part: 'header', variant: 'default', content: header.content } }],
    ['d', { blockId: 'p' }],
    ['note', { blockId: 'p', referenceId: 'mark', noteBlockId: 'word-layout-footnote-n-0' }],
    ['row', { blockId: 'in One' }],
    ['in row', { blockId: 'in two' }],
  ])
  // The deleted row tells the text of both cells, though 'two' is also under a deletion of its
  // own.
  expect(Object.fromEntries(describeRevisions(whole, (key) => key))).toEqual({
    header: 'header',
    d: 'gone',
    note: 'note',
    row: 'One | two',
    'in row': 'two',
  })
  // What went with the row is said by it.
  const one = JSON.parse(JSON.stringify(whole).replaceAll('"in row"', '"row"')) as WordDocument
  // Here the deletion inside the cell carries the row's id; read twice, it would add 'two' once
  // more.
  expect(describeRevisions(one, (key) => key).get('row')).toBe('One | two')
  const [row] = table.rows
  const struck = { ...row!, revision: { id: 'row', type: 'insert' as const }, cells: row!.cells.slice(1) }
  // An inserted row doesn't count deleted text as its own, so 'two' comes from what was struck.
  expect(describeRevisions(documentOf({ ...table, rows: [struck] }), (key) => key).get('row')).toBe('two')
  const resized = { ...table, propertyRevision: { id: 'widths' } }
  // A change of the table's looks is told by the first row, without the deleted 'two'.
  expect(describeRevisions(documentOf(resized), (key) => key).get('widths')).toBe('One')
})

test('a style and the letters that it changed are one choice', () => {
  const by = { author: 'A', date: '2026-01-01T00:00:00Z' }
  // The helper makes an insertion; the spread turns it into a format change by the same author at
  // the same time, by which the two are matched.
  const letters = { ...change('letters', 'insert', text('Costs')), changeType: 'format' as const, ...by } as InlineNode
  const heading = { ...paragraph, styleId: 'Heading2', propertyRevision: { id: 'style', ...by }, children: [letters] }
  const chosen = (id: string, block: ParagraphBlock) =>
    changesByStyle(documentOf(block), { id, type: 'format', status: 'pending', ...by })
  expect(['style', 'letters'].map((id) => chosen(id, heading).toSorted())).toEqual([
    ['letters', 'style'],
    ['letters', 'style'],
  ])
  // Without a style id nothing differs from the previous style, which is missing too, so the
  // letters stand alone.
  expect(chosen('letters', { ...heading, styleId: undefined } as ParagraphBlock)).toEqual(['letters'])
})

test.each([
  ['resolve', ['a']],
  ['edit', ['a']],
  ['suggest', []],
  ['resolve suggest', []],
  ['comment', []],
])('rights to %s in one paragraph leave the changes of the others', (levels, expected) => {
  // Each paragraph holds an ordinary change and one half of the move m. The half in a isn't
  // expected even under edit, because its other half lies in b, where nothing may be decided.
  const made = ['a', 'b'].map((id) => {
    const children = [change(id, 'insert', text(id)), change(`moved ${id}`, 'insert', text('x'))]
    return { ...paragraph, id, children }
  })
  const ranges = levels.split(' ').map((access) => ({ id: access, access: access as 'edit', blockIds: ['a'] }))
  const revisions = ['a', 'b'].flatMap((id) => {
    const one = { id, type: 'insert' as const, status: 'pending' as const }
    return [one, { ...one, id: `moved ${id}`, move: { name: 'm' } }]
  })
  const document = { ...documentOf(paragraph), blocks: made, revisions }
  const found = decidableByPolicy(document, { ranges, commentDeletion: 'reject' }, revisions)
  expect(found.map(({ id }) => id)).toEqual(expected)
})

test('hidden text is found by its own format, by its style and in text boxes', () => {
  const plain = documentOf({ ...paragraph, children: [text('seen')] })
  expect(containsHiddenText(plain)).toBe(false)
  expect(containsHiddenText(documentOf({ ...paragraph, children: [text('x', { hidden: true })] }))).toBe(true)
  const styles = [{ id: 'Secret', name: 'Secret', type: 'paragraph' as const, textFormat: { hidden: true } }]
  const styled = documentOf({ ...paragraph, styleId: 'Secret', children: [text('x')] })
  // The text node has no format here, so the style has to be looked up.
  expect(containsHiddenText({ ...styled, styles })).toBe(true)
  const textBlocks = [{ ...paragraph, children: [text('x', { hidden: true })] }]
  const box = { id: 'box', kind: 'text', x: 0, y: 0, width: 90, height: 60, textBlocks } as const
  const drawing = { id: 'drawing', type: 'inlineDrawing', elements: [box] } as const
  expect(containsHiddenText(documentOf({ ...paragraph, children: [drawing] }))).toBe(true)
})

test.each([
  ['rgb(255, 0, 0)', 'FF0000'],
  ['red', 'FF0000'],
  ['#00ff00', '00FF00'],
])('a comment written in %s is %s in the file', (color, written) => {
  const [body] = richTextToCommentBody([{ runs: [{ text: 'a', color }] }])
  expect(body!.runs[0]!.format).toEqual({ color: written })
})

test('a comment keeps its formats, until its text is another', () => {
  const rich = [{ runs: [{ text: 'so ' }, { text: 'bold', bold: true, href: 'https://a.example' }] }, { runs: [] }]
  const body = richTextToCommentBody(rich)
  // The empty second paragraph accounts for the line break at the end of the text. A text that no
  // longer matches the body gives undefined, as its formats would fall on other words.
  expect(commentBodyToRichText({ text: 'so bold\n', body })).toEqual(rich)
  expect(commentBodyToRichText({ text: 'so', body })).toBeUndefined()
})
