/*
 * Checks how overlapping reads are merged into one indicator, how a batch is recognised as reading
 * and how the last locator in a nested answer is found. The first test sends its calls through one
 * activity and empties `shown` between phases, so its steps depend on their order.
 */
import { expect, it } from 'vitest'
import { aiError } from './answers/error'
import { personStaysConflict } from './person-writing'
import { createAiReadActivity, findAiResultLocator, hasAiReadCommand } from './read-activity'

it('shows overlapping reads as one, which fails with any of them', async () => {
  const shown: string[] = []
  const activity = createAiReadActivity({
    label: (state) => state,
    onChange: ({ label, tone }) => shown.push(`${label} ${tone}`),
  })
  await activity.run(false, () => 1)
  let release = () => {}
  const second = activity.run(true, () => new Promise<void>((resolve) => (release = resolve)))
  // This failure comes while `second` still runs, so no outcome is shown yet. The final state
  // waits for `release()` and is then an error because one of the two failed.
  await expect(activity.run(true, () => Promise.reject(new Error('no')))).rejects.toThrow('no')
  release()
  await second
  expect(shown.splice(0)).toEqual(['reading accent', 'reading accent', 'error danger'])
  const reveal = () => Promise.reject(new Error('hidden'))
  expect(await activity.run(true, () => 5, reveal)).toBe(5)
  expect(shown.splice(0)).toEqual(['reading accent', 'complete success'])
  // A refusal because somebody writes is rethrown but not counted as a failure, so the indicator
  // ends in success.
  const writes = personStaysConflict(aiError)
  await expect(activity.run(true, () => Promise.reject(writes))).rejects.toThrow('is writing')
  expect(shown).toEqual(['reading accent', 'complete success'])
})

it('tells batches that read', () => {
  const descriptors = [
    { type: 'get', effect: 'read' },
    { type: 'set', effect: 'write' },
  ] as const
  expect(
    [[{ type: 'set' }], { type: 'get' }, [null, { type: 'get' }]].map((batch) => hasAiReadCommand(batch, descriptors)),
  ).toEqual([false, true, true])
})

it('finds the place that an answer speaks of last', () => {
  const values = [{ locator: { page: 1 } }, { item: { locator: { page: 2 }, highlights: ['h'] } }, { locator: 'none' }]
  expect(findAiResultLocator({ values })).toEqual({ locator: { page: 2 }, highlights: ['h'] })
  // The outermost object has depth 0, so `nested(12)` holds its locator at depth 12, the last one
  // searched.
  const nested = (depth: number): object => (depth ? { inner: nested(depth - 1) } : { locator: {} })
  expect([!!findAiResultLocator(nested(12)), !!findAiResultLocator(nested(13))]).toEqual([true, false])
  // Entries are searched from the last to the first, so `rest` uses up the 4000 objects before
  // `first` is reached.
  const wide = { first: { locator: {} }, rest: Array.from({ length: 4000 }, () => ({})) }
  expect(findAiResultLocator(wide)).toBeUndefined()
})
