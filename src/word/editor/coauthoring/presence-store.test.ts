/*
 * Drives the presence store through participant lists and refusals under fake timers, so that time
 * passes only where a test advances it. The first test follows holds and refusals as they replace
 * each other, the second the short memory of who held a paragraph.
 */
import { afterEach, beforeEach, expect, test, vi } from 'vitest'
import { createDocxPresenceStore } from './presence-store'

beforeEach(() => void vi.useFakeTimers())
afterEach(() => void vi.useRealTimers())

test('presence tells who holds what, and for how long a refusal is shown', () => {
  const store = createDocxPresenceStore(() => 'me')
  const bob = { participantId: 'bob', displayName: 'Bob' }
  store.setParticipants([{ participantId: 'me' }, { ...bob, heldBlockIds: ['p1'] }])
  expect(store.peers.value.map(({ displayName }) => displayName)).toEqual(['Bob'])
  expect(store.holds.value.get('p1')).toMatchObject(bob)

  store.deny('blocked', [])
  expect(store.denial.value).toBeUndefined()
  store.deny('blocked', ['p2'], bob)
  vi.advanceTimersByTime(3000)
  store.deny('reverted', ['p3'])
  // Holds from refusals come before those of the peers, and the refusal of p3 named no holder, so
  // it added none.
  expect([...store.holds.value.keys()]).toEqual(['p2', 'p1'])
  // The first refusal's time doesn't end the second one.
  vi.advanceTimersByTime(3000)
  expect(store.denial.value).toMatchObject({ reason: 'reverted', blockIds: ['p3'] })
  // A new list drops the holds that refusals left behind, but the refusal itself stays until its
  // time is over.
  store.setParticipants([{ ...bob, exclusive: true }])
  expect([store.holds.value.size, store.exclusiveHolder.value?.participantId]).toEqual([0, 'bob'])
  // 3000 and 6000 make 9000 ms since the second refusal, past the 8000 that "reverted" is shown.
  vi.advanceTimersByTime(6000)
  expect(store.denial.value).toBeUndefined()
})

test('somebody who lets go of a paragraph between two words still writes there', () => {
  const store = createDocxPresenceStore(() => 'me')
  const [here, there] = ['p1', 'p2'].map((blockId) => ({ blockId, offset: 3 }))
  const bob = { participantId: 'bob', selection: { anchor: here, focus: here } }
  store.setParticipants([bob])
  expect(store.placesOfWriting()).toEqual([])
  store.setParticipants([{ ...bob, heldBlockIds: ['p1'] }])
  store.setParticipants([bob])
  expect(store.placesOfWriting()).toEqual([here])
  store.setParticipants([{ ...bob, selection: { anchor: there, focus: there } }])
  expect(store.placesOfWriting()).toEqual([])
  store.setParticipants([bob])
  vi.advanceTimersByTime(5000)
  expect(store.placesOfWriting()).toEqual([])
})
