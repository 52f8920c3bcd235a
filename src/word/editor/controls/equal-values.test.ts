/*
 * Checks how controls bound to one source are found and brought into line, on small documents
 * built by hand and without an editor. sharedPlaces groups the controls, and aligningCommands
 * compares their values with a map of those known before and answers the commands for the rest.
 */
import { expect, test } from 'vitest'
import { type ContentControl, createBlankDocument, createParagraph, type WordDocument } from '@/word/model'
import { aligningCommands, sharedPlaces } from './equal-values'

test('controls that share their source take the value of the one that has changed', () => {
  const blocks = ['Bo', 'Ann', ''].map((text, index) => createParagraph(`p${index}`, text))
  const controls = blocks.map(({ id }, index): ContentControl => ({ id: String(index), blockIds: [id] }))
  const document = { blocks, contentControls: controls } as unknown as WordDocument
  // Control 0 says “Bo” while “Ann” is known for it, so it is the one that changed and gets no
  // command itself.
  const set = (id: string) => ({ type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'Bo' }] })
  expect(aligningCommands(document, [controls], new Map(controls.map(({ id }) => [id, 'Ann'])))).toEqual([
    set('1'),
    set('2'),
  ])
  // Without a known value nothing counts as changed, even though the three texts differ.
  expect(aligningCommands(document, [controls], new Map())).toEqual([])
})

test('dates that share their source are written as each control writes them', () => {
  const blocks = ['6/12/2025', '1 May 2025'].map((text, index) => createParagraph(`p${index}`, text))
  const controls = ['d/M/yyyy', 'd MMMM yyyy'].map((format, index): ContentControl => ({
    id: String(index),
    blockIds: [`p${index}`],
    date: { format, language: 'en-GB' },
  }))
  const document = { blocks, contentControls: controls } as unknown as WordDocument
  // The text of control 0 is read by its own format, day first, and written anew by the format of
  // control 1.
  expect(aligningCommands(document, [controls], new Map([['0', '1/5/2025']]))).toMatchObject([
    { id: '1', values: [{ text: '6 December 2025' }] },
  ])
})

test('a control of the header belongs to them, one whose text is gone does not', () => {
  const binding = { xpath: '/title' }
  const contentControls = ['p1', 'header', 'gone'].map((id): ContentControl => ({ id, blockIds: [id], binding }))
  const header = { content: [{ runs: [{ text: 'Ann', controls: ['header'] }] }] }
  const document = { ...createBlankDocument(''), blocks: [createParagraph('p1', 'Ann')], contentControls }
  // No block has the id “gone”, so that control is left out although its binding is the same.
  const places = sharedPlaces({ ...document, sections: [{ id: 's', header }] })
  expect(places.map((controls) => controls.map(({ id }) => id))).toEqual([['p1', 'header']])
})
