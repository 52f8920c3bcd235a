/*
 * Checks, with two slots and promises that the test settles by hand, that tasks which yield stay
 * behind the others.
 */
import { expect, test } from 'vitest'
import { createPdfRenderQueue } from './render-queue'

test('small pages wait for those that are read, also when one of these is given up', async () => {
  const queue = createPdfRenderQueue(2)
  const begun: string[] = []
  const ends = new Map<string, () => void>()
  const add = (name: string, yields = false) =>
    queue(() => new Promise<void>((resolve) => void (begun.push(name), ends.set(name, resolve))), { yields })
  // The queue starts tasks in microtasks, which have all run before a timer fires.
  const later = () => new Promise((resolve) => setTimeout(resolve))

  add('small 1', true)
  add('page 1')
  add('page 2')
  const given = add('page 3')
  add('small 2', true)
  await later()
  expect(begun).toEqual(['page 1', 'page 2'])
  ends.get('page 1')!()
  // Page 3 still waits, so it stops counting as urgent at once. Page 2 runs on, and holds the
  // small ones back though a slot is free.
  given.cancel()
  await later()
  expect(begun).toEqual(['page 1', 'page 2'])
  ends.get('page 2')!()
  await later()
  expect(begun).toEqual(['page 1', 'page 2', 'small 1', 'small 2'])
})
