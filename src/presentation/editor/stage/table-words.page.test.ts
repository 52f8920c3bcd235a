/*
 * Works on the words and cells of tables in the open editor with drags, double clicks, keys and
 * clipboard events, then reads the result from the page. Drags are aimed at single letters, whose
 * places come from the browser's layout. Some lookups pass over hidden texts or tables, so that
 * they measure what is seen.
 */
import { expect, test } from 'vitest'
import { page, userEvent } from 'vitest/browser'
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
      // The whole text node has to match, so callers give the full text of a cell. Hidden nodes
      // are skipped, as the pointer can't hit them.
      if (node.data !== text || getComputedStyle(node.parentElement!).visibility === 'hidden') continue
      // A range over one letter gives that letter's box, so the offset must be below the text's
      // length. One pixel in from the left side, the caret falls before the letter.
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
  // In "Hut in the mountains", offsets 4 to 6 hold "in"; the backward drag from 11 to 7 below
  // gives "the ", with the space at 10.
  await drag(before(values[0]![0]!, 4), before(values[0]![0]!, 6))
  await expect.poll(() => getSelection()!.toString()).toBe('in')
  await userEvent.keyboard('{Escape}')
  await drag(before(values[0]![0]!, 11), before(values[0]![0]!, 7))
  await expect.poll(() => getSelection()!.toString()).toBe('the ')
  await userEvent.keyboard('{Escape}')
  // Ending in another cell turns the choice into one of cells: no words stay selected, and the
  // table must not have been dragged along.
  await drag(before(values[0]![0]!, 4), before('Ice', 1))
  await expect.poll(() => stage.element().querySelectorAll('.qrn-kit-pptx-stage__cells').length).toBe(1)
  expect(getSelection()!.toString()).toBe('')
  expect(stage.element().querySelector('table')!.getBoundingClientRect().x).toBe(place)
})

test('a double click on a cell’s words that lead to another slide chooses them', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTable', slideId: '256', values: [['7-Harbour']], x: 100, y: 100, width: 300, height: 60 })
  const range = { startRow: 0, endRow: 0, startColumn: 0, endColumn: 0 }
  const textStyle = { hyperlinkAction: 'ppaction://hlinkshowjump?jump=nextslide' }
  deck.run({ type: 'updateTableCellStyle', slideId: '256', elementId: deck.element('table').id, range, textStyle })
  const stage = await openDeck(deck)
  await stage.getByText('7-Harbour').dblClick({ force: true })
  // Without "7-", because the hyphen parts words and a double click takes just one.
  await expect.poll(() => getSelection()!.toString()).toBe('Harbour')
})

test('merged cells are as wide as before once a row above them that was being typed into is undone', async () => {
  const deck = Deck.create()
  const values = [
    ['Hut', 'Ice'],
    ['Peak', ''],
  ]
  deck.run({ type: 'addTable', slideId: '256', values, x: 100, y: 100, width: 600, height: 90 })
  const range = { startRow: 1, endRow: 1, startColumn: 0, endColumn: 1 }
  deck.run({ type: 'mergeTableCells', slideId: '256', elementId: deck.element('table').id, range })
  const stage = await openDeck(deck)
  await stage.getByText('Hut').click({ force: true })
  await page.getByRole('tab', { name: 'Table' }).click()
  await page.getByRole('button', { name: 'Insert below' }).click()
  const widths = () => {
    const [table] = Array.from(stage.element().querySelectorAll('table')).filter(
      (one) => getComputedStyle(one).visibility !== 'hidden',
    )
    return Array.from(table?.querySelectorAll('td') ?? [], (cell) => cell.colSpan)
  }
  // Two cells of the first row, two of the new one and the merged cell over two columns; undo
  // takes away the middle pair.
  await expect.poll(widths).toEqual([1, 1, 1, 1, 2])
  await userEvent.keyboard('{Control>}z{/Control}')
  await expect.poll(widths).toEqual([1, 1, 2])
})

test('letters that are typed after cells were pasted go on behind these', async () => {
  const deck = Deck.create()
  const values = [
    ['Hut', 'Ice'],
    ['Peak', 'Snow'],
  ]
  deck.run({ type: 'addTable', slideId: '256', values, x: 100, y: 100, width: 600, height: 90 })
  const stage = await openDeck(deck)
  await stage.getByText('Peak').click({ force: true })
  const clipboardData = new DataTransfer()
  // The tab parts columns, so "Col" goes into the clicked cell and "Pass" into the one beside it,
  // where typing has to go on.
  clipboardData.setData('text/plain', 'Col\tPass')
  document.activeElement!.dispatchEvent(new ClipboardEvent('paste', { clipboardData, bubbles: true, cancelable: true }))
  // Typing waits for the pasted cells, or the letters could arrive before them.
  await expect.element(stage.getByText('Pass')).toBeVisible()
  await userEvent.keyboard('es')
  const words = () => Array.from(stage.element().querySelectorAll('td'), (cell) => cell.textContent.trim())
  await expect.poll(words).toEqual(expect.arrayContaining(['Hut', 'Ice', 'Col', 'Passes']))
})

test('a cell from the middle of a table is no head where it is pasted', async () => {
  const deck = Deck.create()
  deck.run({ type: 'addTable', slideId: '256', values: [['Hut'], ['Peak']], x: 100, y: 100, width: 600, height: 90 })
  const stage = await openDeck(deck)
  await stage.getByText('Peak').click({ force: true })
  await userEvent.keyboard('{Escape}')
  // One object serves both events, so what is written into it on copy is what the paste reads.
  const clipboardData = new DataTransfer()
  const send = (type: 'copy' | 'paste') =>
    document.activeElement!.dispatchEvent(new ClipboardEvent(type, { clipboardData, bubbles: true, cancelable: true }))
  send('copy')
  // Leaves the table first, so that the cell is pasted as a table of its own and "Peak" is then
  // found twice.
  await userEvent.keyboard('{Escape}{Escape}')
  send('paste')
  const looks = () =>
    stage
      .getByText('Peak')
      .elements()
      .map((words) => [getComputedStyle(words).fontWeight, getComputedStyle(words.closest('td')!).backgroundColor])
  await expect.poll(() => looks().length).toBe(2)
  // "Peak" comes from the second row, so its weight and background must stay the same although it
  // is now in a first row.
  expect(looks()[1]).toEqual(looks()[0])
})
