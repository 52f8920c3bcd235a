/*
 * Checks text boxes in the open editor by what the browser lays out: computed letter sizes, frame
 * positions and the page's selection. Commands prepare the deck before it is opened, and drags and
 * keys then change it. Results are polled, because the drawing may follow the input later. Drag
 * points are converted from the window to the stage, from whose corner dragAndDrop counts.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('a text that shrinks to fit its box does so when this gets narrower, and grows with it again', async () => {
  const deck = Deck.create()
  const text = 'Lights at the stop by the old dairy, and a ticket that the machine at the station sells'
  deck.run({ type: 'addTextBox', slideId: '256', text, x: 100, y: 100, width: 600, height: 140 })
  const elementIds = [deck.element('text').id]
  deck.run({ type: 'updateTextStyle', slideId: '256', elementIds, fontSize: 24 })
  deck.run({ type: 'updateTextBoxFormat', slideId: '256', elementIds, autoFit: { type: 'normal' } })
  const stage = await openDeck(deck)
  await stage.getByText('Lights').last().click({ force: true })
  const node = (selector: string) => stage.element().querySelector(selector)!.getBoundingClientRect()
  const letters = () => parseFloat(getComputedStyle(stage.getByText('Lights').last().element()).fontSize)
  // Measures the handle on every call, because the previous pull has moved it: the way back has to
  // start where the narrower box now ends.
  async function pull(by: number) {
    const [handle, frame] = [node('[data-editor-resize-handle="e"]'), stage.element().getBoundingClientRect()]
    const from = { x: handle.x + handle.width / 2 - frame.x, y: handle.y + handle.height / 2 - frame.y }
    const targetPosition = { x: from.x + by, y: from.y }
    await userEvent.dragAndDrop(stage, stage, { sourcePosition: from, targetPosition })
  }
  const before = letters()
  await pull(-200)
  await expect.poll(letters).toBeLessThan(before)
  await pull(200)
  // Exactly the first size, so the smaller letters of the narrow box must not have replaced the
  // text's own size.
  await expect.poll(letters).toBe(before)
})

test('a text that shrinks gets smaller letters while somebody types more than its box holds', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTextBox', slideId: '256', text: 'Lights', x: 100, y: 100, width: 300, height: 60 })
  const elementIds = [deck.element('text').id]
  deck.run({ type: 'updateTextStyle', slideId: '256', elementIds, fontSize: 24 })
  deck.run({ type: 'updateTextBoxFormat', slideId: '256', elementIds, autoFit: { type: 'normal' } })
  const stage = await openDeck(deck)
  const letters = () => parseFloat(getComputedStyle(stage.getByText('Lights').last().element()).fontSize)
  const before = letters()
  await stage.getByText('Lights').last().click({ force: true })
  // The new words go behind "Lights", so the text keeps the word by which it is found for
  // measuring.
  await userEvent.keyboard('{End} at the stop by the old dairy, and a machine that sells tickets')
  await expect.poll(letters).toBeLessThan(before)
})

test('a text that shrinks does so to what the slide shows of its box, however it gets over the edge', async () => {
  const deck = Deck.create()
  const text = Array.from({ length: 8 }, (_, index) => `Boat ${index + 1}`).join('\n')
  const { height } = deck.model.slideSize
  // The box ends at height - 241 + 240 = height - 1, one pixel above the slide's lower edge, so
  // very little takes it over that edge.
  deck.run({ type: 'addTextBox', slideId: '256', text, x: 100, y: height - 241, width: 300, height: 240 })
  const elementIds = [deck.element('text').id]
  deck.run({ type: 'updateTextStyle', slideId: '256', elementIds, fontSize: 18 })
  deck.run({ type: 'updateTextBoxFormat', slideId: '256', elementIds, autoFit: { type: 'normal' } })
  const stage = await openDeck(deck)
  await stage.getByText('Boat 1').last().click({ force: true })
  // Leaves the text, so that the arrow keys below act on the box and not on the caret.
  await userEvent.keyboard('{Escape}')
  const letters = () => parseFloat(getComputedStyle(stage.getByText('Boat 1').last().element()).fontSize)
  const before = letters()
  await userEvent.keyboard('{Shift>}{ArrowDown>8/}{/Shift}')
  await expect.poll(letters).toBeLessThan(before)
  // The first size is back after this shortcut, and undoing it makes the letters small again, so
  // the fit has to follow the box both ways.
  await userEvent.keyboard('{Control>}{Alt>}m{/Alt}{/Control}')
  await expect.poll(letters).toBe(before)
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(letters).toBeLessThan(before)
})

test('a text box is dragged by its line also where letters reach over that', async () => {
  const deck = Deck.create()
  // Letters of 60 in a box of 30 run over its lower line; with autoFit none, neither the letters
  // nor the box give way.
  deck.run({ type: 'addTextBox', slideId: '256', text: 'Lights', x: 100, y: 300, width: 300, height: 30 })
  const elementIds = [deck.element('text').id]
  deck.run({ type: 'updateTextStyle', slideId: '256', elementIds, fontSize: 60 })
  deck.run({ type: 'updateTextBoxFormat', slideId: '256', elementIds, autoFit: { type: 'none' } })
  const stage = await openDeck(deck)
  await stage.getByText('Lights').last().click({ force: true })
  const frame = () => stage.element().querySelector('.qrn-kit-ui-selection-overlay')!.getBoundingClientRect()
  const [{ left, bottom }, room] = [frame(), stage.element().getBoundingClientRect()]
  // One pixel inside the lower line and 20 from its left end, where the letters reach over it.
  const sourcePosition = { x: left + 20 - room.x, y: bottom - 1 - room.y }
  const targetPosition = { x: sourcePosition.x + 50, y: sourcePosition.y }
  await userEvent.dragAndDrop(stage, stage, { sourcePosition, targetPosition })
  await expect.poll(() => frame().left).toBeGreaterThan(left + 30)
})

test('who marks words again begins anew, also on and right beside those that are marked', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTextBox', slideId: '256', text: 'red green blue', x: 100, y: 300, width: 600, height: 60 })
  const stage = await openDeck(deck)
  const words = stage.getByText('red green blue').last()
  await words.click({ force: true })
  await userEvent.keyboard('{End}{Control>}{Shift>}{ArrowLeft}{/Shift}{/Control}')
  await expect.poll(() => getSelection()!.toString()).toBe('blue')
  const marked = getSelection()!.getRangeAt(0).getBoundingClientRect()
  const room = stage.element().getBoundingClientRect()
  // Starts on the last pixel of the marked "blue" and goes to the front of the line. If the drag
  // moved the marked words, or merely extended the old selection, the result would not be the
  // whole text.
  const sourcePosition = { x: marked.right - 1 - room.x, y: marked.top + marked.height / 2 - room.y }
  const targetPosition = { ...sourcePosition, x: words.element().getBoundingClientRect().left + 1 - room.x }
  await userEvent.dragAndDrop(stage, stage, { sourcePosition, targetPosition })
  await expect.poll(() => getSelection()!.toString()).toBe('red green blue')
})
