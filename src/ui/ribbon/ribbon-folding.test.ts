/*
 * Checks which groups foldGroups folds at a given width and how many fittingGroups keeps. Expected
 * strings name the groups from left to right; the first table reserves 100 pixels for other
 * things.
 */
import { expect, test } from 'vitest'
import { fittingGroups, foldGroups } from './ribbon-folding'

test.each([
  ['all fit', [200, 200], 500, 'open open'],
  ['the last one folds first', [200, 200, 200], 690, 'open open button'],
  ['narrow groups would gain nothing', [200, 200, 60], 540, 'open button open'],
  ['all fold before anything is cut', [200, 200], 270, 'button button'],
  ['what a wide one leaves is used', [400, 120, 200], 470, 'button open button'],
  ['where buttons have no room, icons stay', [200, 60, 200], 290, 'button open icon'],
] as const)('%s', (_, widths, available, expected) => {
  const groups = widths.map((open) => ({ open, button: 80 }))
  expect(foldGroups(groups, 100, available).join(' ')).toBe(expected)
})

test('in a narrow ribbon, commands that one misses least fold right after the last group', () => {
  const groups = [{ open: 300, button: 80, foldsEarly: true }, ...[200, 200, 200].map((open) => ({ open, button: 80 }))]
  expect(foldGroups(groups, 0, 800).join(' ')).toBe('open open open button')
  // 900 falls to 780 as the last group folds, then to 560 as the early one does; that leaves 130,
  // enough to reopen the last one for 120.
  expect(foldGroups(groups, 0, 690).join(' ')).toBe('button open open open')
  expect(foldGroups(groups, 0, 570).join(' ')).toBe('button open open button')
  expect(foldGroups(groups, 600, 1290).join(' ')).toBe('open open button button')
})

// At 300 no menu is needed, so its 30 don't count; at 299 they do.
test.each([
  [300, 3],
  [299, 2],
  [229, 1],
  [20, 0],
])('a toolbar %d wide has room for %d groups of 100 beside a menu of 30', (available, count) => {
  expect(fittingGroups([100, 100, 100], available, 30)).toBe(count)
})
