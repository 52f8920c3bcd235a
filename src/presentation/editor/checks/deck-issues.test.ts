/*
 * Checks deckIssues and fixingActions on a fixture deck: actions build the slide, the model is
 * searched, and the fixes that were found are run on the same deck.
 */
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { EditorAction } from '../../model'
import { deckIssues, fixingActions } from './deck-issues'

const slideId = '257'
const box = (text: string): EditorAction => ({ type: 'addTextBox', slideId, text })

// In the first box Teh and teh share one key in lower case, so only the first is listed; the
// second box is another element and reports teh anew.
test.each<[name: string, made: EditorAction[], found: readonly string[]]>([
  [
    'words typed wrong, once for each text',
    [box('Teh adress: teh end'), box('teh')],
    ['Teh→The', 'adress→address', 'teh→the'],
  ],
  ['words that are right', [box('The address of their chief')], []],
])('%s', (_, made, found) => {
  const deck = Deck.create()
  deck.run(...made)
  const words = deckIssues(deck.model).flatMap(({ rule, values }) =>
    rule === 'misspelling' ? [`${values!.word}→${values!.suggestion}`] : [],
  )
  expect(words).toEqual(found)
})

test('what can be mended is', () => {
  const deck = Deck.create()
  deck.run(box('Teh end of teh road'), {
    type: 'addTable',
    slideId,
    values: [['Teh adress and thier recieved'], ['b']],
  })
  const { id: elementId } = deck.element('table', 1)
  deck.run({ type: 'updateTableStyle', slideId, elementId, firstRow: false })
  const fixes = deckIssues(deck.model).flatMap(({ fix = [] }) => fix)
  // In any order, as the panel gathers them.
  deck.run(...fixingActions(deck.model, fixes.toReversed()))
  const left = deckIssues(deck.model).filter((issue) => issue.slideId === slideId)
  // A missing title carries no fix, so it alone may be left.
  expect(left.map(({ rule }) => rule)).toEqual(['missingTitle'])
})
