import { expect, test } from 'vitest'
import { fittingGroups, foldedGroups } from './ribbon-folding'

test.each([
  ['all fit', [200, 200], 100, 500, [false, false]],
  ['the last one folds first', [200, 200, 200], 100, 690, [false, false, true]],
  ['narrow groups would gain nothing', [200, 200, 60], 100, 540, [false, true, false]],
  ['all fold before anything is cut', [200, 200], 100, 120, [true, true]],
] as const)('%s', (_, widths, others, available, expected) => {
  expect(foldedGroups(widths, others, available)).toEqual(expected)
})

test.each([
  [300, 3],
  [299, 2],
  [229, 1],
  [20, 0],
])('a toolbar %d wide has room for %d groups of 100 beside a menu of 30', (available, count) => {
  expect(fittingGroups([100, 100, 100], available, 30)).toBe(count)
})
