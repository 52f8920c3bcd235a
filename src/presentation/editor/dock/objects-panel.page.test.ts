/*
 * Checks in a real browser that sending an object backward moves it by one row of the list, not
 * behind the next object that it overlaps.
 */
import { expect, test } from 'vitest'
import { page } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('an object goes one place back in the list, whatever it lies on', async () => {
  const deck = Deck.create()
  // From x and a width of 90, the first spans 100 to 190 and the last 120 to 210, so these
  // overlap; 600 to 690 touches neither.
  const shapes = { 'Under it': 100, 'Far away': 600, 'On top': 120 }
  for (const [name, x] of Object.entries(shapes)) {
    deck.run({ type: 'addShape', slideId: '256', shapeType: 'rect', x, y: 400, width: 90, height: 60 })
    // A new shape is the last of the elements, so this is the one just added.
    const elementIds = [deck.model.slides[0]!.elements.at(-1)!.id]
    deck.run({ type: 'updateElementMetadata', slideId: '256', elementIds, name })
  }
  await openDeck(deck)
  await page.getByRole('tab', { name: 'Review' }).click()
  await page.getByRole('button', { name: 'Objects' }).click()
  const names = () => {
    const rows = document.querySelectorAll('.qrn-kit-ui-selection-pane__name')
    return Array.from(rows, ({ textContent }) => textContent).slice(0, 3)
  }
  await expect.poll(names).toEqual(['On top', 'Far away', 'Under it'])
  await page.getByRole('button', { name: 'Send backward' }).first().click()
  await expect.poll(names).toEqual(['Far away', 'On top', 'Under it'])
})
