/*
 * Plays short scripts of pen and touch events to a `RestingHand`, then sends one click and sees
 * whether the buttons would hear it.
 */
import { expect, it } from 'vitest'
import { RestingHand } from './resting-hand'

it.each([
  ['a hand under the writing pen', 'hand down, pen down, pen up, hand up', false],
  ['a finger between two words', 'pen down, pen up, hand down, hand up', true],
  ['the pen itself', 'hand down, pen down, pen up', true],
  ['a finger after the hand', 'hand down, pen down, pen up, hand up, hand down, hand up', true],
])('%s: presses the button or not', (_who, steps, isPressed) => {
  const hand = new RestingHand()
  for (const step of steps.split(', ')) {
    const [who, way] = step.split(' ')
    // The hand and the later finger share id 2, so the last case also shows that a new press
    // forgets the old mark.
    const event = { pointerId: who === 'pen' ? 1 : 2, pointerType: who === 'pen' ? 'pen' : 'touch' } as PointerEvent
    if (way === 'down') hand.press(event)
    else hand.lift(event)
  }
  let isHeard = true
  const click = { detail: 1, preventDefault() {}, stopPropagation: () => (isHeard = false) }
  hand.click(click as unknown as MouseEvent)
  expect(isHeard).toBe(isPressed)
})
