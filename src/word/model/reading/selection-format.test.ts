/*
 * Checks what a selection reports as its format: values that all its parts share, and undefined
 * where they differ. The cases cover table parts, a caret, a range in one paragraph and a range
 * over several.
 */
import { expect, test } from 'vitest'
import { createBlankDocument } from '../looks/default-styles'
import type { ParagraphBlock, TableBlock } from '../records/block'
import { selectedFontSizes, selectionFormat } from './selection-format'

/**
 * The text equals the id, so a paragraph called "p" is one letter long and offset 1 is its end.
 */
const text = (id: string, bold: boolean, rightToLeft = false): ParagraphBlock => ({
  id,
  type: 'paragraph',
  format: { alignment: 'center' },
  children: [{ id: `${id} text`, type: 'text', text: id, format: { bold, rightToLeft } }],
})
const cell = (id: string, bold: boolean) => ({ id: `cell ${id}`, type: 'tableCell' as const, blocks: [text(id, bold)] })
const table: TableBlock = {
  id: 'table',
  type: 'table',
  rows: [{ id: 'row', type: 'tableRow', cells: [cell('a', true), cell('b', false)] }],
}
const document = { ...createBlankDocument('Test'), blocks: [table, text('p', false, true)] }

// The table and its row both take in a bold and a plain cell, hence undefined; cell a alone is
// bold.
test.each([
  [['table'], undefined],
  [['cell a'], true],
  [['row'], undefined],
])('selected parts of a table, %j, say what their cells share', (objectIds, bold) => {
  const place = { blockId: 'table', offset: 0 }
  const format = selectionFormat(document, { kind: 'table', anchor: place, focus: place, objectIds })
  expect(format).toMatchObject({ alignment: 'center' })
  expect(format.bold).toBe(bold)
})

test('a word from right to left leaves its paragraph as it is', () => {
  const place = { blockId: 'p', offset: 1 }
  // The run is set from right to left but the paragraph isn't, and a caret reports the paragraph's
  // direction.
  expect(selectionFormat(document, { anchor: place, focus: place }).rightToLeft).toBeUndefined()
})

test('a blank to fill in, which is nothing but tabs, says how it is underlined', () => {
  const [letters] = text('p', false).children
  const blank = { id: 'tab', type: 'tab', format: { underline: 'single' } } as const
  const blocks = [{ ...text('p', false), children: [letters!, blank] }]
  const at = (offset: number) => ({ blockId: 'p', offset })
  // From 1 to 2 there is just the tab; from 0 the letter without an underline joins in, and
  // nothing is shared.
  expect(selectionFormat({ ...document, blocks }, { anchor: at(1), focus: at(2) }).underline).toBe('single')
  expect(selectionFormat({ ...document, blocks }, { anchor: at(0), focus: at(2) }).underline).toBeUndefined()
})

test('selected text tells its pieces of different sizes', () => {
  const sized = (id: string, ...sizes: number[]): ParagraphBlock => ({
    ...text(id, false),
    children: sizes.map((pt, index) => ({
      id: `${id}${index}`,
      type: 'text',
      text: 'abc',
      format: { fontSizePt: pt },
    })),
  })
  const blocks = [sized('a', 20, 12), sized('b', 12, 12), sized('c', 8)]
  const at = (blockId: string, offset: number) => ({ blockId, offset })
  // The selection runs backwards, from c to a, yet the pieces come in reading order. Equal sizes
  // side by side are joined within b, but not across the border from a to b.
  const sizes = selectedFontSizes({ ...document, blocks }, { anchor: at('c', 1), focus: at('a', 2) })
  expect(sizes.map(({ range, pt }) => [range.anchor.blockId, range.anchor.offset, range.focus.offset, pt])).toEqual([
    ['a', 2, 3, 20],
    ['a', 3, 6, 12],
    ['b', 0, 6, 12],
    ['c', 0, 1, 8],
  ])
})
