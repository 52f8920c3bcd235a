/*
 * Checks the arithmetic of reading: shares of the book, the order of chapters, pairs of pages,
 * page margins and how a share is written.
 */
import { describe, expect, it } from 'vitest'
import { percentage } from '../reader/preferences'
import { ReadingOrder } from './reading-order'
import { pageMetrics, mergeSettings } from './settings'

const spine = (...sizes: readonly (readonly [size: number, linear?: boolean])[]) =>
  sizes.map(([size, linear = true], index) => ({ index, href: `${index}`, mediaType: '', linear, size }))

describe('reading order', () => {
  it('weighs chapters by their length', () => {
    const order = new ReadingOrder(spine([1000], [3000], [500, false]), false)
    // The chapter beside the order doesn't count, so the total is 4000: (1000 + 3000 * 0.5) / 4000
    // = 0.625.
    expect(order.totalFraction(1, 0.5)).toBe(0.625)
    expect(order.chapterStart(1)).toBe(0.25)
    expect(order.targetForFraction(0.625)).toEqual({ index: 1, fraction: 0.5 })
    // The very end is held at 0.999, so that it still falls on the last page.
    expect(order.targetForFraction(1)).toEqual({ index: 1, fraction: 0.999 })
  })

  it('leads on from a chapter that stands beside the order', () => {
    const order = new ReadingOrder(spine([1], [1, false], [1]), false)
    expect([order.neighbour(0, 1), order.neighbour(1, 1), order.neighbour(1, -1), order.neighbour(2, 1)]).toEqual([
      2,
      2,
      0,
      undefined,
    ])
  })

  it('pairs the pages of a fixed layout after its cover', () => {
    const order = new ReadingOrder(spine([1], [1], [1], [1], [1]), true)
    // Position 4 is even, so its pair begins at 3; positions 1 and 2 share one pair.
    expect([0, 1, 2, 4].map((index) => order.spread(index, true))).toEqual([[0], [1, 2], [1, 2], [3, 4]])
    expect(order.spread(2, false)).toEqual([2])
  })
})

it.each([
  [
    { width: 1000, height: 700 },
    { columns: 2, side: 35, gap: 70 },
  ],
  [
    { width: 400, height: 800 },
    { columns: 1, side: 28 },
  ],
  [
    { width: 1000, height: 1200 },
    { columns: 1, side: 158 },
  ],
])('sets pages of %j', (size, expected) => expect(pageMetrics(mergeSettings({}), size)).toMatchObject(expected))

// Shares are cut, not rounded: 0.4567 would otherwise read 45.7%. Close to the end it reads 100%,
// and a plain zero has no decimals.
it.each([
  [0.4567, '45.6%'],
  [0.9992, '100%'],
  [0.0004, '0.0%'],
  [0, '0%'],
])('%d reads %s', (fraction, expected) => expect(percentage(fraction)).toBe(expected))
