/*
 * Uses fake timers to check how commits of the same change are joined into steps: by the time
 * between them, and no longer once something was undone or redone.
 */
import { expect, test, vi } from 'vitest'
import { shallowRef } from 'vue'
import { defaultImageState } from '../model'
import { useEditHistory } from './use-edit-history'

test('what a slider does by keys is taken back at once, later changes by themselves', () => {
  vi.useFakeTimers()
  const history = useEditHistory({
    isReadonly: () => false,
    texts: shallowRef(new Map()),
    restore: () => {},
    notify: () => {},
  })
  const brighten = (brightness: number) =>
    history.commit(defaultImageState({ adjustments: { brightness } }), 'brightness')
  const shown = () => history.working.value.adjustments.brightness
  for (const value of [0.1, 0.2, 0.3]) brighten(value)
  // Two seconds are more than the one within which a change goes on, so 0.4 becomes a step of its
  // own.
  vi.advanceTimersByTime(2000)
  brighten(0.4)
  // The first undo takes back 0.4, the second all three quick changes together.
  const seen = [0, 0].map(() => (history.undo(), shown()))
  expect([seen, history.canUndo.value]).toEqual([[0.3, 0], false])
  // What was taken back isn't gone on with.
  history.redo()
  // No time has passed since the redo, yet 0.35 is a new step, as undo leads back to 0.3.
  brighten(0.35)
  history.undo()
  expect(shown()).toBe(0.3)
  vi.useRealTimers()
})
