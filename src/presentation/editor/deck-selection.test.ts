/*
 * Drives the selection with a bare `document` ref in place of a whole deck binding, and checks
 * which slides stay chosen when the deck or the chosen elements change.
 */
import { expect, test } from 'vitest'
import { shallowRef } from 'vue'
import type { PptxDocument } from '../model'
import type { DeckBinding } from './deck-binding'
import { useDeckSelection } from './deck-selection'

/**
 * `deckOf('ab')` has the slides `a` and `b` with one element each, `a1` and `b1`.
 */
const deckOf = (ids: string) =>
  ({ slides: [...ids].map((id) => ({ id, elements: [{ id: `${id}1` }] })) }) as unknown as PptxDocument

test.each([
  ['several slides go, and the one behind them comes', 'abcdefgh', 'd', 'abefgh', 'e'],
  ['the last slides go, and the one before them comes', 'abcd', 'd', 'ab', 'b'],
  ['another presentation opens at the same place', 'abcd', 'c', 'wxyz', 'y'],
  ['slides before it go, and it stays', 'abcd', 'c', 'cd', 'c'],
])('%s', (_, before, chosen, after, expected) => {
  const document = shallowRef<PptxDocument | undefined>(deckOf(before))
  const selection = useDeckSelection({ document } as unknown as DeckBinding, () => {})
  selection.selectSlide(chosen)
  // The watcher is synchronous, so the result can be read at once. In the first case `d` was at
  // index 3, and `e` is the first from there on that is left.
  document.value = deckOf(after)
  expect(selection.slide.value?.id).toBe(expected)
})

test('whoever selects something on a slide means that slide alone', () => {
  const document = shallowRef<PptxDocument | undefined>(deckOf('abcd'))
  const selection = useDeckSelection({ document } as unknown as DeckBinding, () => {})
  selection.selectSlides(['b', 'c'])
  selection.select(['b1'])
  expect(selection.slideIds.value).toEqual(['b'])
})
