import { expect, test } from 'vitest'
import { followPointer } from './pointer-gesture'

test('nothing that is selected is dragged away while a pointer is followed', () => {
  const handle = document.body.appendChild(document.createElement('button'))
  handle.addEventListener('pointerdown', (event) =>
    followPointer(event, { move() {}, release() {}, cancel() {} }, { slack: 3 }),
  )
  const send = (event: Event) => handle.dispatchEvent(event)
  const drags = () => send(new DragEvent('dragstart', { bubbles: true, cancelable: true }))
  send(new PointerEvent('pointerdown', { bubbles: true, pointerId: 1 }))
  expect(drags()).toBe(false)
  send(new PointerEvent('pointerup', { bubbles: true, pointerId: 1 }))
  expect(drags()).toBe(true)
  handle.remove()
})
