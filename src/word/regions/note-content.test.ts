import { expect, test } from 'vitest'
import { createBlankDocument, type RichTextRun } from '@/word/model'
import { noteBody, noteDocument } from './note-content'

test.each<[name: string, run: RichTextRun]>([
  ['a field', { text: '12', format: {}, field: { instruction: 'REF _Ref1', locked: true } }],
  ['a link', { text: 'there', format: { bold: true }, hyperlink: { url: 'https://example.org', tooltip: 'Look' } }],
  ['a content control', { text: 'Ann', format: {}, controls: ['1', '2'] }],
  ['an empty content control', { text: '', controls: ['1'] }],
])('a note that is opened and left keeps %s', (_, run) => {
  const body = [{ runs: [{ text: 'See ', format: {} }, run], format: {} }]
  const note = { id: 'n', text: 'See', body }
  const document = noteDocument(note, 'footnote', { ...createBlankDocument(''), footnotes: [note] }, 600)
  expect(noteBody(document)).toEqual(body)
})
