import { expect, test } from 'vitest'
import { createBlankDocument } from '../looks/default-styles'
import type { ParagraphBlock, TableBlock } from '../records/block'
import { selectionFormat } from './selection-format'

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
  expect(selectionFormat(document, { anchor: place, focus: place }).rightToLeft).toBeUndefined()
})
