import { userEvent } from 'vitest/browser'
import { expect, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('a letter typed at the end of a line that goes on below belongs to its last word', async () => {
  const deck = Deck.create()
  const text = 'One paddle has not opened since Easter Monday'
  deck.run({ type: 'addTextBox', slideId: '256', text, x: 100, y: 300, width: 200, height: 90 })
  const stage = await openDeck(deck)
  await stage.getByText(text).last().click({ force: true })
  await userEvent.keyboard('{Control>}{Home}{/Control}{End},')
  const shown = () => stage.element().textContent
  await expect.poll(shown).toMatch(/\w, \w/)
  await userEvent.keyboard('{Home}{Shift>}{End}{/Shift}Two')
  await expect.poll(shown).toMatch(/Two [a-z]/)
  const line = document.querySelector('[contenteditable="true"] p')!
  const { width, top } = line.getBoundingClientRect()
  await userEvent.dblClick(line, { position: { x: width - 1, y: 6 }, force: true })
  const chosen = getSelection()!
  expect(chosen.toString()).toMatch(/^\w+$/)
  expect(chosen.getRangeAt(0).getBoundingClientRect().top - top).toBeLessThan(10)
})
