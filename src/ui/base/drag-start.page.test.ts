/*
 * Drags with the browser's own pointer from just behind the middle of the first letter, with
 * `keepDragStart` listening, and expects a selection that goes beyond three letters.
 */
import { expect, test } from 'vitest'
import { userEvent } from 'vitest/browser'
import { keepDragStart } from './drag-start'

test.each([0.2, 0.4])('a drag from %f pixels behind the middle of a letter selects', async (behind) => {
  const text = document.body.appendChild(document.createElement('div'))
  text.contentEditable = 'true'
  text.textContent = 'Winter and summer'
  text.addEventListener('pointerdown', keepDragStart)
  const letter = document.createRange()
  letter.setStart(text.firstChild!, 0)
  letter.setEnd(text.firstChild!, 1)
  const { left, right, height } = letter.getBoundingClientRect()
  // The rectangles count from the window's edge, `dragAndDrop` from the element's, so this is
  // subtracted from both places.
  const start = text.getBoundingClientRect().left
  await userEvent.dragAndDrop(text, text, {
    sourcePosition: { x: (left + right) / 2 + behind - start, y: height / 2 },
    targetPosition: { x: right + 40 - start, y: height / 2 },
  })
  expect(String(document.getSelection()).length).toBeGreaterThan(3)
  text.remove()
})
