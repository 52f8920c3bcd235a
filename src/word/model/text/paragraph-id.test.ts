/*
 * Checks that paragraph identifiers repeat by seed yet never collide with reserved ones, that
 * granted runs mix with local ones without waiting, and that JSON memory estimates hold to the
 * byte.
 */
import { expect, it } from 'vitest'
import { estimateJsonReplayMemory, jsonStringByteEstimate } from '../memory-budget'
import { blockIdOfParaId, ParaIdAllocator, ParaIdSegmentAllocator, paraIdOfBlockId } from './paragraph-id'

it('repeats identifiers for a seed, but none that is taken', () => {
  const first = new ParaIdAllocator().next()
  const other = new ParaIdAllocator()
  // Lower case is normalized before it is stored; the other two texts are skipped.
  other.reserve([first.toLowerCase(), 'not one', '00000000'])
  const next = other.next()
  expect(parseInt(next, 16)).toBe(parseInt(first, 16) + 1)
  expect(new ParaIdAllocator('someone').next()).not.toBe(first)
  expect(paraIdOfBlockId(blockIdOfParaId(first))).toBe(first)
})

it('takes granted identifiers first, asks for more in time, and goes on alone meanwhile', async () => {
  const asked: number[] = []
  const alone: string[] = []
  const ids = new ParaIdSegmentAllocator({
    segments: [
      { start: 0, count: 3 },
      { start: 5, count: -1 },
    ],
    // `push` returns the new length, so the first request grants 16 and the second gets nothing,
    // which ends the asking.
    requestSegment: () => Promise.resolve(asked.push(1) === 1 ? { start: 16, count: 1 } : undefined),
    onLocalFallback: (id) => alone.push(id),
  })
  // The first run is clipped to 1 and 2, the negative one dropped; with 2 taken, the second call
  // must fall back.
  ids.reserve(['00000002'])
  expect(ids.next()).toBe('00000001')
  const local = ids.next()
  expect(alone).toEqual([local])
  await Promise.resolve()
  await Promise.resolve()
  expect(ids.next()).toBe('00000010')
  // Lets the second request settle, so that the next call sees the exhausted state.
  await new Promise((resolve) => setTimeout(resolve))
  ids.next()
  expect(asked).toHaveLength(2)
})

it('estimates JSON by its bytes and what they unfold to', () => {
  const json = new TextEncoder().encode('{"a":[1,2,3]}')
  expect(estimateJsonReplayMemory(json, 5, 1e6)).toBe(5 + 104 + 1280)
  expect(() => estimateJsonReplayMemory(json, 5, 1388)).toThrow('requires an estimated 1389 bytes')
  // Six bytes at eight each: brackets inside a string add nothing, even after an escaped quote.
  expect(estimateJsonReplayMemory(new TextEncoder().encode('"{\\"["'), 0, 1e6)).toBe(48)
  expect(['', '\n', 'é', '😀'].map(jsonStringByteEstimate)).toEqual([2, 8, 4, 14])
})
