/*
 * Checks that two throwing cleanups stop neither each other nor the last one, and that both errors
 * arrive in order within one aggregate error.
 */
import { expect, test, vi } from 'vitest'
import { runCleanups } from './run-cleanups'

test('a failing cleanup keeps none from running, and all failures are told', () => {
  const last = vi.fn()
  const fail = (message: string) => () => {
    throw new Error(message)
  }
  const run = () => runCleanups([fail('a'), fail('b'), last], 'Fonts could not be released.')
  expect(run).toThrow(
    expect.objectContaining({ message: 'Fonts could not be released.', errors: [new Error('a'), new Error('b')] }),
  )
  expect(last).toHaveBeenCalled()
})
