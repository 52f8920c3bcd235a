import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('a drag over words of a table selects them, also in a table that nobody has clicked, and cells beyond their own', async () => {
  const deck = Deck.create()
  const values = [['Hut in the mountains', 'Ice']]
  deck.run({ type: 'addTable', slideId: '256', values, x: 100, y: 100, width: 700, height: 60 })
  const stage = await openDeck(deck)
  const frame = stage.element().getBoundingClientRect()
  /** In the middle of a letter's left side. */
  const before = (text: string, offset: number) => {
    const letters = document.createTreeWalker(stage.element(), NodeFilter.SHOW_TEXT)
    while (letters.nextNode()) {
      const node = letters.currentNode as Text
      if (node.data !== text || getComputedStyle(node.parentElement!).visibility === 'hidden') continue
      const range = document.createRange()
      range.setStart(node, offset)
      range.setEnd(node, offset + 1)
      const { left, top, height } = range.getBoundingClientRect()
      return { x: left + 1 - frame.x, y: top + height / 2 - frame.y }
    }
    throw new Error(`There is no "${text}".`)
  }
  const drag = (from: { x: number; y: number }, to: { x: number; y: number }) =>
    userEvent.dragAndDrop(stage, stage, { sourcePosition: from, targetPosition: to, steps: 5 })
  const place = stage.element().querySelector('table')!.getBoundingClientRect().x
  await drag(before(values[0]![0]!, 4), before(values[0]![0]!, 6))
  await expect.poll(() => getSelection()!.toString()).toBe('in')
  await userEvent.keyboard('{Escape}')
  await drag(before(values[0]![0]!, 11), before(values[0]![0]!, 7))
  await expect.poll(() => getSelection()!.toString()).toBe('the ')
  await userEvent.keyboard('{Escape}')
  await drag(before(values[0]![0]!, 4), before('Ice', 1))
  await expect.poll(() => stage.element().querySelectorAll('.qrn-kit-pptx-stage__cells').length).toBe(1)
  expect(getSelection()!.toString()).toBe('')
  expect(stage.element().querySelector('table')!.getBoundingClientRect().x).toBe(place)
})
