import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { paragraphText } from '../model'
import { findText } from '../session'
import { replacingActions } from './find'

test('every match in a cell is replaced, and the rest of it keeps its look', () => {
  const deck = Deck.create()
  const slideId = '257'
  deck.run({ type: 'addTable', slideId, values: [['A cat, a Cat\nand bold cats'], ['cat']] })
  const { id: elementId } = deck.element('table', 1)
  deck.run({
    type: 'updateTableCellStyle',
    slideId,
    elementId,
    ranges: [{ paragraphIndex: 1, startOffset: 4, endOffset: 8 }],
    textStyle: { italic: true },
  })
  const hits = findText(deck.model, 'cat')
  deck.run(
    ...replacingActions(
      deck.model,
      hits.map((hit) => ({ ...hit, by: 'horse' })),
    ),
  )
  const { rows } = deck.element('table', 1)
  expect(rows.map(({ cells }) => cells[0]!.text.map(paragraphText))).toEqual([
    ['A horse, a horse', 'and bold horses'],
    ['horse'],
  ])
  expect(rows[0]!.cells[0]!.text[1]!.runs.filter(({ italic }) => italic).map(({ text }) => text)).toEqual(['bold'])
})
