/*
 * Drives useStageView without a page, with an empty deck and a switch between one slide and rows.
 */
import { shallowRef } from 'vue'
import { expect, test } from 'vitest'
import type { DeckBinding } from '../deck-binding'
import { useStageView } from './stage-view'

test('a slide and the rows of all slides keep the sizes that each was given', () => {
  const isSorting = shallowRef(false)
  const deck = { document: shallowRef() } as unknown as DeckBinding
  const view = useStageView(
    deck,
    () => false,
    () => isSorting.value,
  )
  const sizeAfter = (step: () => unknown) => {
    step()
    return view.isFitted.value ? 'fitted' : view.zoom.value
  }
  const turn = () => (isSorting.value = !isSorting.value)
  // The steps run in order on one view: rows begin fitted, 150 and 20 then return by turns, and
  // fitting the rows leaves the slide's 150 alone.
  expect([() => view.setZoom(150), turn, () => view.setZoom(20), turn, turn, view.fit, turn].map(sizeAfter)).toEqual([
    150,
    'fitted',
    20,
    150,
    20,
    'fitted',
    150,
  ])
})
