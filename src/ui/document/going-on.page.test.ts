/*
 * Runs one follower through a row of things a person may do meanwhile, and expects it to answer
 * true for all but waiting.
 */
import { expect, test } from 'vitest'
import { followGoingOn } from './going-on'

test('what arrives late finds out whether somebody has gone on', () => {
  const now = { steps: 0, typed: '', carets: ['title'], chosen: 'title' }
  const texts = {
    // Typing becomes a step only here: 'a' takes `steps` from 0 to 1, so unflushed typing would go
    // unnoticed.
    flush() {
      if (now.typed) now.steps++
      now.typed = ''
    },
    ownSteps: () => now.steps,
    carets: () => now.carets,
  }
  const field = document.body.appendChild(document.createElement('textarea'))
  const cases: readonly (readonly [string, () => void, boolean])[] = [
    ['waits', () => {}, false],
    ['types on', () => (now.typed = 'a'), true],
    ['puts the caret into another text', () => (now.carets = ['caption']), true],
    ['chooses something else', () => (now.chosen = 'photo'), true],
    ['writes notes', () => field.focus(), true],
  ]
  for (const [person, act, expected] of cases) {
    // Taken before `act`, since `now` carries over: the last case starts with 'photo' chosen.
    const hasGoneOn = followGoingOn(texts, () => now.chosen)
    act()
    expect(hasGoneOn(), person).toBe(expected)
  }
  field.remove()
})
