/*
 * Checks three small helpers of the shell on plain inputs: the ancestor chain of an outline entry,
 * cleanups that go on after a failure, and menu items given in three forms. The tests share no
 * state.
 */
import { expect, test, vi } from 'vitest'
import { outlineAncestors } from './outline-ancestors'
import { resolveMenuItems } from './resolve-menu-items'
import { runCleanups } from './run-cleanups'

test.each([
  [[0, 1, 2, 1, 2], 4, [0, 3, 4]],
  [[0, 0, 1], 1, [1]],
  [[2, 1, 3], 2, [1, 2]],
])('in an outline of levels %j, %i stands below %j', (levels, index, chain) => {
  // In the first row position 1 drops out, because position 3 comes later at the same level 1; the
  // chain ends with the entry itself.
  const entries = levels.map((level, position) => ({ level, position }))
  expect(outlineAncestors(entries, index).map((entry) => entry.position)).toEqual(chain)
})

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

test('menu items are taken as they are, made for a context, or none', async () => {
  expect(await resolveMenuItems([1], 'x')).toEqual([1])
  expect(await resolveMenuItems(async (context: string) => [context], 'x')).toEqual(['x'])
  expect(await resolveMenuItems(undefined, 'x')).toEqual([])
})
