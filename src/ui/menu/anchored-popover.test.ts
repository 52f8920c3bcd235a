/*
 * Checks the pure placement arithmetic with plain rectangles, without a page. Each row names an
 * anchor, a preferred side and the place expected for a box of 200 by 40.
 */
import { expect, test } from 'vitest'
import { placeAnchoredPopover } from './anchored-popover'

const viewport = { left: 0, top: 0, right: 1000, bottom: 600 }
const anchor = (left: number, top: number) => ({ left, top, right: left + 50, bottom: top + 20 })

// With a gap of 8, below is 120 + 8 = 128, and the right edge allows 1000 - 200 - 8 = 792.
test.each([
  ['below', anchor(100, 100), 'bottom', { left: 100, top: 128 }],
  ['above when there is no room below', anchor(100, 560), 'bottom', { left: 100, top: 512 }],
  ['above', anchor(100, 100), 'top', { left: 100, top: 52 }],
  ['below when there is no room above', anchor(100, 20), 'top', { left: 100, top: 48 }],
  ['not beyond the right edge', anchor(980, 100), 'bottom', { left: 792, top: 128 }],
  ['out of sight with its anchor', anchor(100, 700), 'top', { left: 100, top: 552, visibility: 'hidden' }],
] as const)('stands %s', (_, rectangle, side, expected) =>
  expect(placeAnchoredPopover(rectangle, viewport, 200, 40, side)).toEqual({ visibility: 'visible', ...expected }),
)
