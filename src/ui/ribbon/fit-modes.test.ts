/*
 * Runs `fitModes` at several widths: at 200 pixels, (200 - 62) / 66 leaves two buttons beside the
 * menu, and width 0 shows everything.
 */
import { expect, test } from 'vitest'
import { fitModes } from './fit-modes'

const modes = (letters: string) => Array.from(letters, (id) => ({ id }))

test.each([
  ['abcd', 'a', 264, 'abcd', ''],
  ['abcd', 'a', 200, 'ab', 'cd'],
  ['abcd', 'd', 200, 'ad', 'bc'],
  ['abcd', undefined, 40, 'a', 'bcd'],
  ['abcd', 'a', 0, 'abcd', ''],
])('of %s with %s active, %i pixels show %s and keep %s', (all, active, width, shown, rest) =>
  expect(fitModes(modes(all), active, width)).toEqual({ shown: modes(shown), rest: modes(rest) }),
)
