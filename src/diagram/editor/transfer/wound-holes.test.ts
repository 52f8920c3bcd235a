/*
 * Checks that a part inside another ends up running against it, and that parts side by side run
 * alike. Paths are compared as text, so the starting point of a turned part counts too.
 */
import { expect, test } from 'vitest'
import { withWoundHoles } from './wound-holes'

const wound = (d: string) => withWoundHoles({ width: 9, height: 9, paths: [{ d }] }).paths[0]!.d

// An expectation of `undefined` stands for the given path.
test.each([
  [
    'a hole that runs like its shape is turned',
    'M 0 0 L 9 0 L 9 9 Z M 5 2 L 7 2 L 7 4 Z',
    'M 0 0 L 9 0 L 9 9 Z M 7 4 L 7 2 L 5 2 Z',
  ],
  ['one that runs against it stays', 'M 0 0 L 9 0 L 9 9 Z M 7 4 L 7 2 L 5 2 Z', undefined],
  [
    'parts beside one another run alike',
    'M 0 0 L 2 0 L 2 2 Z M 9 9 L 9 7 L 7 7 Z',
    'M 0 0 L 2 0 L 2 2 Z M 7 7 L 9 7 L 9 9 Z',
  ],
  [
    'curves keep their way',
    'M 0 0 L 9 0 L 9 9 L 0 9 Z M 2 4 C 2 1 6 1 6 4 C 6 7 2 7 2 4 Z',
    'M 0 0 L 9 0 L 9 9 L 0 9 Z M 2 4 C 2 7 6 7 6 4 C 6 1 2 1 2 4 Z',
  ],
])('%s', (_, given, expected = given) => expect(wound(given)).toBe(expected))
