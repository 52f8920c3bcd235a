import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('a long text that is typed in a shape of a diagram stays in sight, in smaller letters', async () => {
  const deck = Deck.create()
  const box = { x: 40, y: 40, width: 500, height: 200 }
  deck.run({
    type: 'addSmartArt',
    slideId: '256',
    layout: 'process1',
    items: [{ text: 'Ask' }, { text: 'Do' }],
    ...box,
  })
  const stage = await openDeck(deck)
  await stage.getByText('Ask').dblClick()
  const field = () => stage.element().parentElement!.querySelector<HTMLTextAreaElement>('.qrn-kit-pptx-node-typing')!
  await expect.poll(field).toBeTruthy()
  const size = () => parseFloat(getComputedStyle(field()).fontSize)
  const before = size()
  await userEvent.keyboard('Collect the requirements of all the people')
  expect(size()).toBeLessThan(before)
  expect(field().scrollHeight).toBeLessThanOrEqual(field().clientHeight + 1)
  await userEvent.keyboard('{Control>}a{/Control}Do')
  expect(size()).toBe(before)
}, 90_000)
