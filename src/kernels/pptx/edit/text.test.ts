import { expect, test } from 'vitest'
import type { PptxParagraph, PptxRun } from '@/presentation/model'
import { deleteRange, insertText, rewriteText } from './text'

/** "one *two*|three": bold between asterisks, a bar between paragraphs, "¶" for a break inside one. */
function paragraphs(text: string): PptxParagraph[] {
  return text.split('|').map((line) => ({
    runs: line.split(/(\*[^*]*\*|¶)/).flatMap((piece): PptxRun[] => {
      if (!piece) return []
      if (piece === '¶') return [{ text: '\n' }]
      return [piece.startsWith('*') ? { text: piece.slice(1, -1), bold: true } : { text: piece }]
    }),
  }))
}

const shown = (list: readonly PptxParagraph[]) =>
  list
    .map(({ runs }) => runs.map(({ text, bold }) => (text === '\n' ? '¶' : bold ? `*${text}*` : text)).join(''))
    .join('|')

test.each([
  ['a letter takes the style before it', 'one *two* three', 'one twoX three', 'one *twoX* three'],
  ['what is replaced gives its style', '*one* two', 'ten two', '*ten* two'],
  ['only what differs changes', 'one *two*|three', 'one two\nthree four', 'one *two*|three four'],
  ['a line feed makes a paragraph', 'one *two*', 'one t\nwo', 'one *t*|*wo*'],
  ['a vertical tab breaks a line', 'one', 'o\vne', 'o¶ne'],
  ['breaks that are there stay', 'one¶two', 'one\ntwo!', 'one¶two!'],
  ['paragraphs are joined', 'one|*two*', 'onetwo', 'one*two*'],
  ['everything may go', 'one|*two*', '', ''],
  ['letters of two units stay whole', '😀', '😁', '😁'],
])('rewriting: %s', (_, before, text, after) => {
  expect(shown(rewriteText(paragraphs(before), text))).toBe(after)
})

test('fields and equations go whole or stay whole', () => {
  const number: PptxRun = { text: '12', fieldType: 'slidenum' }
  const [paragraph] = deleteRange([{ runs: [{ text: 'page ' }, number] }], at(0, 6), at(0, 7))
  expect(paragraph!.runs).toEqual([{ text: 'page ' }])
  const [typed] = insertText([{ runs: [number] }], at(0, 2), '!')
  expect(typed!.runs).toEqual([number, { text: '!' }])
})

const at = (paragraph: number, offset: number) => ({ paragraph, offset })
