/*
 * Checks a selected table against its drawn size, which large letters push beyond the height in
 * its record. Pulling the lower handle and typing a height both have to agree with what is seen.
 * The last case is about the strips beside a table, which must not catch clicks meant for a text
 * that lies there.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'

test('the lower edge of a table goes where it is pulled, also when text has made the rows higher', async () => {
  const deck = Deck.create()
  const box = { x: 100, y: 100, width: 400, height: 60 }
  deck.run({ type: 'addTable', slideId: '256', values: [['Hut'], ['Ice']], ...box })
  const elementId = deck.element('table', 0).id
  // The record gives two rows a height of 60 together, and letters of 60 make them much higher.
  // Reckoned from the record, a pull of 40 would ask for 100, less than is already drawn, and the
  // edge would not follow the pointer.
  deck.run({ type: 'updateTextStyle', slideId: '256', elementIds: [elementId], fontSize: 60 })
  const stage = await openDeck(deck)
  await stage.getByText('Ice').last().click({ force: true })
  const node = (selector: string) => stage.element().querySelector(selector)!.getBoundingClientRect()
  const handle = () => node('[data-editor-resize-handle="s"]')
  const frame = stage.element().getBoundingClientRect()
  const from = { x: handle().x + handle().width / 2 - frame.x, y: handle().y + handle().height / 2 - frame.y }
  const bottom = node('table').bottom
  await userEvent.dragAndDrop(stage, stage, { sourcePosition: from, targetPosition: { x: from.x, y: from.y + 40 } })
  await expect.poll(() => Math.abs(node('table').bottom - bottom - 40)).toBeLessThan(8)
})

test('the height of a table in numbers is the one that is seen', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTable', slideId: '256', values: [['Hut'], ['Ice']], x: 100, y: 100, width: 400, height: 60 })
  deck.run({ type: 'updateTextStyle', slideId: '256', elementIds: [deck.element('table', 0).id], fontSize: 60 })
  const stage = await openDeck(deck)
  await stage.getByText('Ice').last().click({ force: true })
  // Narrow ribbons fold the group.
  await page.viewport(1600, 800)
  await page.getByRole('tab', { name: 'Table' }).click()
  const field = page.getByLabelText('Height (cm)')
  // offsetHeight counts layout pixels, which no scaling transform changes, and 96 of them make
  // 2.54 cm. The 12 cm typed below thus mean about 454 pixels.
  const seen = () => (stage.element().querySelector('table')!.offsetHeight / 96) * 2.54
  await expect.poll(() => Math.abs(Number((field.element() as HTMLInputElement).value) - seen())).toBeLessThan(0.1)
  await field.fill('12')
  await userEvent.keyboard('{Enter}')
  await expect.poll(() => Math.abs(seen() - 12)).toBeLessThan(0.2)
})

test('words that stand close to the selected table are clicked themselves, not the strips that choose its rows', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTable', slideId: '256', values: [['Hut'], ['Ice']], x: 200, y: 100, width: 400, height: 80 })
  // Reaches from 120 to 320, across the table's left edge at 200, so its word lies where the
  // strips for the rows stand.
  deck.run({ type: 'addTextBox', slideId: '256', text: 'Mountains', x: 120, y: 100, width: 200, height: 32 })
  const stage = await openDeck(deck)
  await stage.getByText('Ice').last().click({ force: true })
  const strip = stage.element().querySelector('[data-kind="row"]')!.getBoundingClientRect()
  const frame = stage.element().getBoundingClientRect()
  await stage.dblClick({ position: { x: strip.x + strip.width / 2 - frame.x, y: strip.y + 15 - frame.y } })
  await expect.poll(() => getSelection()!.toString()).toBe('Mountains')
})
