import { expect, test } from 'vitest'
import { type ContentControl, createParagraph, type WordDocument } from '@/word/model'
import { aligningCommands, sharedPlaces } from './equal-values'

test('controls that share their source take the value of the one that has changed', () => {
  const blocks = ['Bo', 'Ann', ''].map((text, index) => createParagraph(`p${index}`, text))
  const controls = blocks.map(({ id }, index): ContentControl => ({ id: String(index), blockIds: [id] }))
  const document = { blocks, contentControls: controls } as unknown as WordDocument
  const set = (id: string) => ({ type: 'contentControl.data.set', id, values: [{ kind: 'text', text: 'Bo' }] })
  expect(aligningCommands(document, [controls], new Map(controls.map(({ id }) => [id, 'Ann'])))).toEqual([
    set('1'),
    set('2'),
  ])
  expect(aligningCommands(document, [controls], new Map())).toEqual([])
})

test('controls of headers are left alone', () => {
  const binding = { xpath: '/title' }
  const contentControls = ['p1', 'p2', 'header'].map((id): ContentControl => ({ id, blockIds: [id], binding }))
  const blocks = [createParagraph('p1', 'Ann'), createParagraph('p2', 'Ann')]
  const document = { blocks, contentControls } as unknown as WordDocument
  expect(sharedPlaces(document).map((controls) => controls.map(({ id }) => id))).toEqual([['p1', 'p2']])
})
