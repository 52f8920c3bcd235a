/*
 * Tests the calculations and the remembered choices behind the inspectors, without drawing any of
 * them: cropping, table sizes, transition directions and open sections. All but the last are pure
 * functions; the sections keep their state in the module.
 */
import { expect, test } from 'vitest'
import { cropWith } from './crop-insets'
import { isSectionOpen, setSectionOpen } from './open-sections'
import { columnWidthsWith, rowHeightsWith } from './table-sizes'
import { directionOf, withDirection } from './transition-directions'

const none = { left: 0, top: 0, right: 0, bottom: 0 }

test.each([
  ['opposite sides never meet', { ...none, right: 0.5 }, 'left', 0.6, { ...none, left: 0.6, right: 0.38 }],
  ['a sliver always stays', none, 'top', 0.99, { ...none, top: 0.95 }],
  ['text that is no number cuts off nothing', { ...none, left: 0.2 }, 'left', Number.NaN, null],
] as const)('cropping: %s', (_, before, side, share, expected) => {
  const insets = cropWith(before, side, share)
  // Rounding hides the floating-point remainder of sums such as 0.98 - 0.6.
  expect(insets && Object.values(insets).map((value) => Math.round(value * 100) / 100)).toEqual(
    expected && Object.values(expected),
  )
})

test('a wider column takes its room from the others, in proportion', () => {
  // Of 400 in total 150 is left for the others, which stood at 200 and 100 and so get 100 and 50.
  expect(columnWidthsWith([100, 200, 100], 0, 250)).toEqual([250, 100, 50])
  // The new width would use up the whole 300 and leave the other column nothing.
  expect(columnWidthsWith([100, 200], 0, 300)).toBeUndefined()
  // A row without height makes the whole result undefined, even though another row is the one
  // being changed.
  expect(rowHeightsWith([20, 0], 0, 30)).toBeUndefined()
  expect(rowHeightsWith([20, 40], 0, 30)).toEqual([30, 40])
})

test('one choice stands for both attributes of a split transition', () => {
  const split = withDirection({ type: 'split', direction: 'out' }, 'in-vert')
  expect(split.effectAttributes).toEqual({ dir: 'in', orient: 'vert' })
  expect(directionOf(split)).toBe('in-vert')
  expect(directionOf({ type: 'wheel' })).toBe('4')
})

test('what a selection is about stands open, and what people open stays so for its kind', () => {
  const open = (context: 'table' | 'shape') => ['fill', 'link', 'table'].filter((name) => isSectionOpen(context, name))
  // This has to come before the choices below, which outlast the calls and replace the defaults.
  // Needing the link section opens it for that one question without storing anything.
  expect([open('table'), open('shape'), isSectionOpen('shape', 'link', true)]).toEqual([['table'], ['fill'], true])
  setSectionOpen('shape', 'link', true)
  setSectionOpen('table', 'table', false)
  expect([open('table'), open('shape')]).toEqual([[], ['fill', 'link']])
})
