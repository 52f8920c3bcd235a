/*
 * Opens a fixture deck in the editor, selects everything on its slide with Ctrl+A and checks what
 * the selection then does. With 64 objects there is a single frame, and an arrow key moves them
 * together. With few objects there are several frames, and a click into a text still starts typing
 * there.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('many selected objects share one frame, and keep their drawing while they move', async () => {
  const deck = Deck.create()
  // The ids are read anew in every round, so copies are copied too: two elements double five times
  // to the 64 expected below. The offsets 3, 6, 12, 24 and 48 add up differently for each copy, so
  // no two copies of one element coincide.
  for (let times = 0; times < 5; times++) {
    const elementIds = deck.model.slides[0]!.elements.map(({ id }) => id)
    deck.run({ type: 'duplicateElements', slideId: '256', elementIds, offsetX: 3 * 2 ** times, offsetY: 0 })
  }
  const stage = await openDeck(deck)
  await stage.click({ position: { x: 4, y: 4 } })
  await userEvent.keyboard('{Control>}a{/Control}')
  const frames = () => Array.from(stage.element().querySelectorAll('.qrn-kit-ui-selection-overlay'))
  await expect.poll(() => frames().length).toBe(1)
  const drawn = () => Array.from(stage.element().querySelectorAll<HTMLElement>('[data-element-id]'))
  const before = drawn()
  // Kept as numbers, since the nodes are live and would report their new places after the move.
  const places = before.map(({ offsetLeft }) => offsetLeft)
  const left = frames()[0]!.getBoundingClientRect().left
  expect(before).toHaveLength(64)
  await userEvent.keyboard('{ArrowRight}')
  await expect.poll(() => drawn().every((node, index) => node.offsetLeft > places[index]!)).toBe(true)
  expect(drawn()).toEqual(before)
  expect(frames()[0]!.getBoundingClientRect().left).toBeGreaterThan(left)
})

test('a click into the words of one of several selected texts puts the caret there', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTextBox', slideId: '256', text: 'Bats', x: 100, y: 300, width: 300, height: 60 })
  const stage = await openDeck(deck)
  await stage.click({ position: { x: 4, y: 4 } })
  await userEvent.keyboard('{Control>}a{/Control}')
  await expect.poll(() => document.querySelectorAll('.qrn-kit-ui-selection-overlay').length).toBeGreaterThan(1)
  await stage.getByText('Bats').last().click({ force: true })
  await userEvent.keyboard('{End}!')
  await expect.poll(() => stage.element().textContent).toContain('Bats!')
})
