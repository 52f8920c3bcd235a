/*
 * Checks with made-up events what followPointer does to the browser's own gestures: it stops drags
 * while it follows a pointer, and a context menu cancels it.
 */
import { expect, test } from 'vitest'
import { followPointer } from './pointer-gesture'

test('nothing that is selected is dragged away while a pointer is followed', () => {
  const handle = document.body.appendChild(document.createElement('button'))
  handle.addEventListener('pointerdown', (event) =>
    followPointer(event, { move() {}, release() {}, cancel() {} }, { slack: 3 }),
  )
  const send = (event: Event) => handle.dispatchEvent(event)
  // dispatchEvent gives false when a listener has prevented the default, so false means that the
  // drag was stopped.
  const drags = () => send(new DragEvent('dragstart', { bubbles: true, cancelable: true }))
  send(new PointerEvent('pointerdown', { bubbles: true, pointerId: 1 }))
  expect(drags()).toBe(false)
  send(new PointerEvent('pointerup', { bubbles: true, pointerId: 1 }))
  // The release has removed the dragstart listener, and dragging works again.
  expect(drags()).toBe(true)
  handle.remove()
})

test('a finger that rests until a menu opens has not tapped', () => {
  const heard: string[] = []
  const gesture = { move() {}, release: () => heard.push('release'), cancel: () => heard.push('cancel') }
  const send = (type: string) => document.body.dispatchEvent(new PointerEvent(type, { bubbles: true, pointerId: 1 }))
  document.body.addEventListener('pointerdown', (press) => followPointer(press, gesture, { slack: 3 }), { once: true })
  // The menu ends the gesture and its listeners, so the pointerup after it must not be heard as a
  // release.
  for (const type of ['pointerdown', 'contextmenu', 'pointerup']) send(type)
  expect(heard).toEqual(['cancel'])
})
