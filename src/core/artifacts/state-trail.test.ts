/*
 * Runs each row's steps on a fresh trail and checks whether the id at the end equals the one at
 * the start.
 */
import { expect, test } from 'vitest'
import { StateTrail } from './state-trail'

// In the last row the ids run 0, 1, 2, 3: undoing with nothing left to undo counts as another
// replacement.
test.each([
  ['a change', ['changed'], false],
  ['a change that was undone', ['changed', 'undone'], true],
  ['a change that was made again', ['changed', 'undone', 'redone'], false],
  ['another change in its place', ['changed', 'undone', 'changed'], false],
  ['undoing all of them', ['changed', 'changed', 'undone', 'undone'], true],
  ['a change of somebody else in between', ['changed', 'replaced', 'undone'], false],
] as const)('after %s', (_, steps, isSame) => {
  const trail = new StateTrail()
  const saved = trail.stateId
  for (const step of steps) trail[step]()
  expect(trail.stateId === saved).toBe(isSame)
})
