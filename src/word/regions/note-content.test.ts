/*
 * Checks that a note survives the way from its record to an editable document and back.
 * `noteDocument` builds the document, `noteBody` reads it, and what comes out is compared with
 * what went in, or with the one change that is expected.
 */
import { expect, test } from 'vitest'
import { blockPlainText, createBlankDocument, createParagraph, type InlineNode, type RichTextRun } from '@/word/model'
import { noteBody, noteDocument } from './note-content'

// Each run stands behind plain text in the same line, so a run that is lost, split or merged with
// its neighbour shows up. The last one has no text at all and stays only because of its control.
test.each<[name: string, run: RichTextRun]>([
  ['a field', { text: '12', format: {}, field: { instruction: 'REF _Ref1', locked: true } }],
  ['a link', { text: 'there', format: { bold: true }, hyperlink: { url: 'https://example.org', tooltip: 'Look' } }],
  ['a bookmark', { text: 'there', format: {}, bookmarks: ['_Ref1'] }],
  ['a content control', { text: 'Ann', format: {}, controls: ['1', '2'] }],
  ['a picture', { type: 'object', text: '', node: { id: 'p', type: 'inlinePicture', assetId: 'a', wrap: 'inline' } }],
  ['an equation', { type: 'object', text: 'a/b', node: { id: 'm', type: 'math', textFallback: 'a/b' } }],
  ['an empty content control', { text: '', controls: ['1'] }],
])('a note that is opened and left keeps %s', (_, run) => {
  const body = [{ runs: [{ text: 'See ', format: {} }, run], format: {} }]
  const note = { id: 'n', text: 'See', body }
  const document = noteDocument(note, 'footnote', { ...createBlankDocument(''), footnotes: [note] }, 600)
  expect(noteBody(document)).toEqual(body)
})

test('a symbol in a note keeps the font that it means something in', () => {
  const tick = {
    id: 's',
    type: 'text',
    text: '\uF0FC',
    format: {},
    __wordSymbolSource: { font: 'Wingdings', char: 'F0FC' },
  }
  // The cast is needed because the literal carries the symbol's source font beside the ordinary
  // fields of a text node.
  const blocks = [{ ...createParagraph('p'), children: [tick as InlineNode] }]
  const [line] = noteBody({ ...createBlankDocument('note'), blocks })
  expect(line!.runs).toMatchObject([{ text: '\uF0FC', format: { fontFamily: 'Wingdings' } }])
})

test('tables that are pasted into a note stay tables', () => {
  const cells = ['1', '2'].map((text) => ({ id: text, blocks: [createParagraph(`p${text}`, text)] }))
  const blocks = [{ id: 't', type: 'table', rows: [{ id: 'r', cells }] } as const]
  const body = noteBody({ ...createBlankDocument('note'), blocks })
  const again = noteDocument({ id: '1', text: '', body }, 'footnote', createBlankDocument('owner'), 600)
  // The empty text at the end is the line that `noteBody` puts behind a closing table. The table
  // itself comes back as one block, its cells parted by a tab.
  expect(again.blocks.map(blockPlainText)).toEqual(['1\t2', ''])
})
