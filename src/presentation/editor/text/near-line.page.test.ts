/*
 * Tries out in a real browser where presses, drags and keys leave the caret and the selection in a
 * text. The first three tests go through an opened deck with a text box; the others build a bare
 * editable element and connect one helper to it, so that they depend on no editor. Where the
 * editor or a helper acts after the browser has had its turn, results are polled instead of read
 * once.
 */
import { userEvent } from 'vitest/browser'
import { expect, onTestFinished, test } from 'vitest'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import { openDeck } from '../editor.fixture'
import { selectBesideLines, showCaret } from './near-line'
import { selectFromBullet } from './text-dom'

test('a letter typed at the end of a line that goes on below belongs to its last word', async () => {
  const deck = Deck.create()
  const text = 'One paddle has not opened since Easter Monday'
  // A width of 200 makes the text break, which gives the first line an end that is not the end of
  // the paragraph.
  deck.run({ type: 'addTextBox', slideId: '256', text, x: 100, y: 300, width: 200, height: 90 })
  const stage = await openDeck(deck)
  await stage.getByText(text).last().click({ force: true })
  // Control and Home lead to the start of the text, End to the end of its first line.
  await userEvent.keyboard('{Control>}{Home}{/Control}{End},')
  const shown = () => stage.element().textContent
  // The comma has to come directly behind a word with the blank after it. A caret at the start of
  // the next line would give the blank first.
  await expect.poll(shown).toMatch(/\w, \w/)
  await userEvent.keyboard('{Home}{Shift>}{End}{/Shift}Two')
  // The blank at the break is not replaced along with the first line, so the next word stays apart
  // from the typed one.
  await expect.poll(shown).toMatch(/Two [a-z]/)
  const line = document.querySelector('[contenteditable="true"] p')!
  const { width, top } = line.getBoundingClientRect()
  await userEvent.dblClick(line, { position: { x: width - 1, y: 6 }, force: true })
  const chosen = getSelection()!
  expect(chosen.toString()).toMatch(/^\w+$/)
  // The same word could stand lower down, so its height tells that it belongs to the first line.
  expect(chosen.getRangeAt(0).getBoundingClientRect().top - top).toBeLessThan(10)
})

test('a double click on a sign between words chooses the sign, on a blank beside it the word', async () => {
  const deck = Deck.create()
  const text = 'Ferry & 1,250 islands'
  deck.run({ type: 'addTextBox', slideId: '256', text, x: 100, y: 300, width: 300, height: 40 })
  const stage = await openDeck(deck)
  await stage.getByText(text).last().click({ force: true })
  const line = document.querySelector('[contenteditable="true"] p')!
  const letters = document.createTreeWalker(line, NodeFilter.SHOW_TEXT).nextNode()!
  const left = line.getBoundingClientRect().left
  // The numbers are offsets in the text: 6 is the sign, 5 and 7 are the blanks around it, and 13
  // is the blank behind the number. The comma does not split 1,250.
  for (const [at, chosen] of [
    [6, '&'],
    [5, 'Ferry'],
    [7, '1,250'],
    [13, '1,250'],
  ] as const) {
    const range = document.createRange()
    range.setStart(letters, at)
    range.setEnd(letters, at + 1)
    // One pixel inside the right edge is still on the letter, but in its second half, where a
    // caret would go behind it.
    const { right } = range.getBoundingClientRect()
    await userEvent.dblClick(line, { position: { x: right - left - 1, y: 6 }, force: true })
    await expect.poll(() => getSelection()!.toString()).toBe(chosen)
  }
})

test('a drag from the room below the words that are typed at selects them, and moves nothing', async () => {
  const deck = Deck.create()
  const text = 'Ferry to the islands'
  const target = { slideId: '256', id: 'box' }
  // The box is made much higher than its one line, so there is empty room below the words from
  // which to drag.
  deck.run(
    { type: 'addTextBox', ...target, text, x: 100, y: 300, width: 300, height: 40 },
    { type: 'updateElementGeometry', slideId: '256', elements: [{ elementId: 'box', height: 200 }] },
  )
  const stage = await openDeck(deck)
  await stage.getByText(text).last().click({ force: true })
  const frame = stage.element().getBoundingClientRect()
  const words = document.querySelector('[contenteditable="true"] p')!.getBoundingClientRect()
  const [x, y] = [words.left - frame.left, words.top - frame.top]
  // Starts two line heights below the top of the words and ends at their left edge. The start
  // counts as the end of the text, so all of it is selected.
  await userEvent.dragAndDrop(stage, stage, {
    sourcePosition: { x: x + words.width / 2, y: y + words.height * 2 },
    targetPosition: { x: x + 1, y: y + words.height / 2 },
    steps: 5,
  })
  await expect.poll(() => getSelection()!.toString()).toBe(text)
  // Had the drag taken hold of the box, the words would have moved with it.
  expect(document.querySelector('[contenteditable="true"] p')!.getBoundingClientRect().top).toBe(words.top)
})

test('whoever drags from a bullet selects from the words behind it', () => {
  const host = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => host.remove())
  host.contentEditable = 'true'
  const bullet = '<span class="qrn-kit-pptx-bullet" contenteditable="false" style="user-select: none">• </span>'
  host.innerHTML = ['One', 'Two'].map((word) => `<p>${bullet}<span>${word}</span></p>`).join('')
  host.addEventListener('mousedown', (event) => selectFromBullet(host, event))
  // The spans alternate between bullet and word, so the first is a bullet and the fourth holds the
  // last word.
  const [sign, , , last] = [...host.querySelectorAll('span')]
  // Browsers select nothing for events made by a script, so the selection can only come from the
  // helper.
  sign!.dispatchEvent(new MouseEvent('mousedown', { bubbles: true, cancelable: true, detail: 1 }))
  const { right: clientX, top } = last!.getBoundingClientRect()
  document.dispatchEvent(new MouseEvent('mousemove', { clientX, clientY: top + 5 }))
  expect(getSelection()!.toString().trim().split(/\s+/)).toEqual(['One', 'Two'])
})

test('the room between two paragraphs belongs to the letters beside it', async () => {
  const host = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => host.remove())
  host.contentEditable = 'true'
  host.style.font = '20px/20px monospace'
  host.innerHTML = '<p>Morning</p><p>Evening</p>'
  // Each paragraph is 60 high with its letters in the last 20: the first line is at 40 to 60, the
  // second at 100 to 120.
  for (const line of host.querySelectorAll('p')) line.style.cssText = 'margin: 0; padding-top: 40px'
  host.addEventListener('mousedown', (event) => selectBesideLines(host, event))
  const range = document.createRange()
  range.selectNodeContents(host.firstElementChild!)
  const { width } = range.getBoundingClientRect()
  const selected = () => getSelection()!.toString().replaceAll(/\s+/g, ' ')
  // Seven letters of equal width make this the place behind the third one in either word.
  const x = Math.round((width / 7) * 3)
  // 65 is about three quarters of a line below the middle of the first line, near enough to mean
  // it. 90 is about a whole line above the second, but with lines on both sides the nearest one is
  // taken.
  for (const [y, left] of [
    [65, 'Mor'],
    [90, 'Morning Eve'],
  ] as const) {
    await userEvent.click(host, { position: { x, y } })
    await expect
      .poll(() => {
        const { anchorNode, anchorOffset } = getSelection()!
        range.setStart(host, 0)
        range.setEnd(anchorNode!, anchorOffset)
        // Joins what lies between the start and the caret, so the label tells both paragraph and
        // letter.
        return Array.from(range.cloneContents().children, (line) => line.textContent).join(' ')
      })
      .toBe(left)
  }
  await userEvent.dragAndDrop(host, host, { sourcePosition: { x, y: 65 }, targetPosition: { x, y: 90 }, steps: 5 })
  await expect.poll(selected).toBe('ning Eve')
  await userEvent.tripleClick(host, { position: { x, y: 90 } })
  await expect.poll(selected).toBe('Evening')
})

test('on an enlarged slide a caret that keys have moved far away comes into sight', () => {
  const stage = document.body.appendChild(document.createElement('div'))
  onTestFinished(() => stage.remove())
  // The helper looks for its scrolling parent by this class.
  stage.className = 'qrn-kit-pptx-stage'
  stage.style.cssText = 'width: 200px; height: 100px; overflow: auto'
  stage.innerHTML = `<div style="width: 900px; white-space: nowrap">${'<p>From the harbour to the islands, and back with the last ferry</p>'.repeat(9)}</div>`
  const host = stage.firstElementChild!
  const frame = stage.getBoundingClientRect()
  // Far down and to the right first, then back to the start, so that scrolling is needed in both
  // directions.
  const places = [
    [8, 60],
    [0, 0],
  ] as const
  for (const [line, offset] of places) {
    getSelection()!.collapse(host.children[line]!.firstChild, offset)
    showCaret(host)
    const { x, y, bottom } = getSelection()!.getRangeAt(0).getClientRects()[0]!
    expect([x >= frame.x, x < frame.right, y >= frame.y, bottom <= frame.bottom]).toEqual([true, true, true, true])
  }
})
