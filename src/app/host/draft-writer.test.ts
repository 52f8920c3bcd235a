/*
 * Checks the order that the writer keeps among writes, with callbacks that note when they ran.
 */
import { expect, test } from 'vitest'
import { OrderedDraftWriter } from './draft-writer'

test('an export that began earlier never replaces newer work', async () => {
  const writer = new OrderedDraftWriter()
  const written: number[] = []
  const write = (ticket: number) => writer.write('a', ticket, async () => void written.push(ticket))
  const [first, second, third] = [writer.capture(), writer.capture(), writer.capture()]
  // The third write is asked for before the second: ticket 3 is committed by then, so 2 <= 3 gives
  // false and the callback doesn't run.
  expect(await Promise.all([write(first), write(third), write(second)])).toEqual([true, true, false])
  expect(written).toEqual([first, third])
})

test('writes of one document wait for each other, those of others don’t', async () => {
  const writer = new OrderedDraftWriter()
  const steps: string[] = []
  let release = () => {}
  const held = new Promise<void>((resolve) => (release = resolve))
  const slow = writer.write('a', 1, async () => {
    await held
    steps.push('a1')
  })
  const next = writer.write('a', 2, async () => void steps.push('a2'))
  // `a` is still held here, so this await would hang if `b` had to queue behind it.
  await writer.write('b', 3, async () => void steps.push('b3'))
  release()
  await Promise.all([slow, next])
  expect(steps).toEqual(['b3', 'a1', 'a2'])
})

test('what was declined or failed doesn’t count as written', async () => {
  const writer = new OrderedDraftWriter()
  expect(await writer.write('a', 5, async () => false)).toBe(false)
  await expect(writer.write('a', 5, () => Promise.reject(new Error('full')))).rejects.toThrow('full')
  // Ticket 4 passes because neither attempt with 5 was committed.
  expect(await writer.write('a', 4, async () => {})).toBe(true)
})
