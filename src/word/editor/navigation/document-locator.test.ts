/*
 * Checks, on one small hand-made document, which block a locator leads to and which characters a
 * highlight covers. The first list of cases sends paths and file ids through
 * `resolveDocumentLocator`, the second sends highlights through `locatorTargets` and reduces the
 * answer to offsets. Both read the same fixture, so a change to its ids, order or texts shifts
 * expected values.
 */
import { expect, test } from 'vitest'
import type { ParagraphBlock, TableBlock, WordBlock, WordDocument } from '@/word/model'
import { type DocumentLocator, type LocatorHighlight, locatorTargets, resolveDocumentLocator } from './document-locator'

/**
 * The file id is the block id in capitals behind a 0: "b" is kept as "0B", so the cases that ask
 * for "0b" also show that case is ignored.
 */
const paragraph = (id: string, text: string): ParagraphBlock =>
  ({
    id,
    type: 'paragraph',
    format: {},
    sourceParaId: `0${id.toUpperCase()}`,
    children: [{ id: `${id}-t`, type: 'text', text, format: {} }],
  }) as ParagraphBlock
const cell = (id: string, ...blocks: WordBlock[]) => ({ id, type: 'tableCell', blocks })
const table = {
  id: 't',
  type: 'table',
  rows: [
    { id: 'r0', type: 'tableRow', cells: [cell('c0', paragraph('b', 'In a cell'))] },
    { id: 'r1', type: 'tableRow', cells: [cell('c1', paragraph('c', 'Held'), paragraph('d', 'below'))] },
  ],
} as unknown as TableBlock
/**
 * Control 7 stands inside a cell, control 8 at the top. So `control[0]` gives "e" from the body
 * but "c" from the cell.
 */
const document = {
  blocks: [paragraph('a', 'One two one'), table, paragraph('e', 'Last')],
  contentControls: [
    { id: '7', tag: 'held', title: 'Held', blockIds: ['c'], rootBlockIds: ['c'] },
    { id: '8', tag: 'end', blockIds: ['e'], rootBlockIds: ['e'] },
  ],
} as unknown as WordDocument

test.each<[locator: DocumentLocator, reveals: string | undefined, element?: object]>([
  ['body', 'a', { blockIds: ['a', 't', 'e'] }],
  ['body/para[1]', 'e', { blockIds: ['e'] }],
  ['body/para[1]/text[2]/x', 'e'],
  ['body/para[5]', undefined],
  ['body/table[0]', 't', { blockIds: ['t'] }],
  ['body/table[0]/row[1]', undefined],
  ['body/table[0]/row[1]/cell[0]', 'c', { cellId: 'c1' }],
  ['body/table[0]/row[1]/cell[0]/para[1]', 'd'],
  ['body/table[0]/row[1]/cell[0]/control[0]', 'c', { blockIds: ['c'] }],
  ['body/control[0]', 'e'],
  ['body/control[id=7]', 'c'],
  ['body/control[@tag=end]', 'e'],
  ['body/control[@alias=held]', undefined],
  ['header/para[0]', undefined],
  [{ paraId: ' 0b ' }, 'b'],
  [{ paraId: '0b', scope: 'table' }, 't'],
  [{ paraId: '0d', scope: 'cell' }, 'd', { cellId: 'c1' }],
  [{ paraId: '0a', scope: 'table', path: 'body/para[1]' }, 'e'],
])('%j leads to %s', (locator, reveals, element) => {
  const found = resolveDocumentLocator(document, locator)
  expect(found?.revealBlockId).toBe(reveals)
  if (element) expect(found?.element).toEqual(element)
})

/**
 * In "One two one" the word stands at 0 and at 8; with matchCase only the one at 8 is left, and no
 * space follows it.
 */
const inFirst = (highlight: LocatorHighlight) =>
  locatorTargets(document, [{ locator: 'body/para[0]', ...highlight }]).map((target) =>
    'range' in target ? [target.range.anchor.offset, target.range.focus.offset] : 'all',
  )
test.each<[LocatorHighlight, unknown]>([
  [{}, ['all']],
  [{ start: 4, end: 7 }, [[4, 7]]],
  [{ text: 'ONE' }, [[0, 3]]],
  [{ text: 'one', occurrence: 1 }, [[8, 11]]],
  [{ text: 'one', prefix: 'two ' }, [[8, 11]]],
  [{ text: 'one', matchCase: true, suffix: ' ' }, []],
])('%j highlights %j', (highlight, expected) => expect(inFirst(highlight)).toEqual(expected))
