/*
 * Checks that the activity panel waits for the pointer to be let go before it opens. The workspace
 * is a bare object with just the fields that are read on this path.
 */
import { expect, test, vi } from 'vitest'
import { followOperations } from './activity-log'
import type { Workspace } from './workspace'

test.each(['pointerup', 'dragend'])('what applications do shows itself once nobody drags anything: %s', async (end) => {
  let report: (operation: object) => void = () => {}
  const state = { settings: { openAiActivityAutomatically: true }, panels: new Set(), activity: [], tabs: [] }
  // Keeps the listener, so the test can report operations itself.
  const subscribeOperations = (listener: typeof report) => {
    report = listener
    return () => {}
  }
  const stop = followOperations({
    state,
    platform: {},
    registry: { harness: { subscribeOperations } },
  } as unknown as Workspace)
  dispatchEvent(new PointerEvent('pointerdown'))
  report({ effect: 'write', commandTypes: [] })
  // The browser cancels the pointer when a drag begins, so this must not count as letting go.
  dispatchEvent(new PointerEvent('pointercancel'))
  expect(state.panels).toEqual(new Set())
  dispatchEvent(new Event(end))
  // The waiting action runs in a timeout, after the event itself.
  await vi.waitFor(() => expect(state.panels).toEqual(new Set(['activity'])))
  stop()
})
