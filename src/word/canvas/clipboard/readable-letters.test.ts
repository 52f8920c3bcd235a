/*
 * Checks that black letters pasted into a dark cell lose only their colour, both as plain
 * paragraphs and as a fragment with a table of its own.
 */
import { expect, test } from 'vitest'
import { createBlankDocument, createParagraph, type WordBlock } from '@/word/model'
import { readableFragment, readableParagraphs } from './readable-letters'

test('black words of a page can be read in a dark cell, and stay black on a light ground', () => {
  const cell = (id: string, shading?: string, format = {}) => {
    const children = [{ id: `${id}-text`, type: 'text', text: id, format }] as const
    return { id: `${id}-cell`, blocks: [{ ...createParagraph(id), children }], ...(shading && { shading }) }
  }
  const table = (...cells: ReturnType<typeof cell>[]) =>
    ({ id: 'table', type: 'table', rows: [{ id: 'row', cells }] }) as unknown as WordBlock
  const document = { ...createBlankDocument('Plan'), blocks: [table(cell('dark', '262223'), cell('light', 'FFFFCC'))] }
  const format = { bold: true, color: '000000' }
  const words = [{ runs: [{ text: 'Black', format }] }]
  const formatIn = (id: string) => readableParagraphs(words, document, id)[0]!.runs[0]!.format
  // On the dark ground the colour goes and bold stays; on the light one the format comes back
  // unchanged.
  expect([formatIn('dark'), formatIn('light')]).toEqual([{ bold: true }, format])

  const pasted = {
    version: 1,
    blocks: [table(cell('own', 'FFFFFF', format), cell('none', undefined, format))],
  } as const
  const text = JSON.stringify(readableFragment(pasted, document, 'dark').blocks)
  // Of two black texts one stays black: the cell shaded FFFFFF keeps its colour, while the
  // unshaded one shows the dark ground through.
  expect(text.match(/"color":"000000"/g)).toHaveLength(1)
})
