/*
 * Checks that touchDown forgets a finger whose pointerup reaches only the body, so that a later
 * single finger isn't taken for the second of two.
 */
import { expect, test } from 'vitest'
import type { StageView } from './stage-view'
import { useViewGestures } from './view-gestures'

test('a finger that let go above the menu that it opened is no first one of two', () => {
  // Without a scroller a pinch stops right after cancelling, so only the counting of fingers is
  // tried here.
  const { touchDown } = useViewGestures({ scroller: { value: undefined } } as unknown as StageView, () => {})
  const finger = (type: string, pointerId: number) =>
    new PointerEvent(type, { pointerId, pointerType: 'touch', bubbles: true })
  expect(touchDown(finger('pointerdown', 1))).toBe(false)
  document.body.dispatchEvent(finger('pointerup', 1))
  expect(touchDown(finger('pointerdown', 2))).toBe(false)
  expect(touchDown(finger('pointerdown', 3))).toBe(true)
  for (const id of [2, 3]) document.body.dispatchEvent(finger('pointercancel', id))
})
