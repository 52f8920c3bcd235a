/*
 * Checks that replacing search hits reaches table cells, diagrams, chart titles, notes and text
 * boxes. Each test builds a deck through actions, searches its model, adds the new text to the
 * hits and hands them to replacingActions, whose actions are then run or inspected. Hits and model
 * must belong together, since the offsets of a hit refer to the text as it was searched.
 */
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
  // Offsets 4 to 8 of "and bold cats" cover "bold", next to a match but outside it, so its italics
  // must survive although the whole cell is written anew.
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

test('diagrams, titles of charts and notes are searched too', () => {
  const deck = Deck.create()
  const slideId = '257'
  deck.run(
    { type: 'addSmartArt', slideId, layout: 'process1', items: [{ text: 'Cat' }, { text: 'No cat' }] },
    { type: 'addChart', slideId, title: 'Cats', categories: ['x'], series: [{ name: 'S', values: [1] }] },
    { type: 'updateSpeakerNotes', slideId, text: 'One cat\nTwo cats' },
  )
  const hits = findText(deck.model, 'cat', { everywhere: true })
  const all = hits.map((hit) => ({ ...hit, by: 'dog' }))
  deck.run(...replacingActions(deck.model, all))
  const saved = deck.saved()
  // Two nodes, the chart title and two lines of notes make five hits.
  expect([hits.length, findText(saved.model, 'cat', { everywhere: true })]).toEqual([5, []])
  const texts = findText(saved.model, 'dog', { everywhere: true }).map(({ text }) => text)
  expect(texts).toEqual(['dog', 'No dog', 'dogs', 'One dog', 'Two dogs'])
})

test('texts in which something was replaced fit their boxes again, each once', () => {
  const deck = Deck.create()
  deck.run(
    { type: 'addTextBox', slideId: '257', text: 'cat and cat' },
    { type: 'addTextBox', slideId: '257', text: 'dog' },
  )
  const hits = findText(deck.model, 'cat').map((hit) => ({ ...hit, by: 'mountain ferry' }))
  // Both hits lie in the first box, which gets a single fit; the untouched second box gets none.
  const fits = replacingActions(deck.model, hits).filter(({ type }) => type === 'autoFitBoxToText')
  expect(fits).toEqual([{ type: 'autoFitBoxToText', slideId: '257', elementIds: [hits[0]!.elementId] }])
})
