/*
 * Checks the outline functions by their text form: data is parsed, edited and written again, and
 * the strings are compared. The tables cover reading, refused data and edits, and the last test
 * looks at the handles of one node.
 */
import { expect, test } from 'vitest'
import {
  controlHandles,
  convertSegment,
  formatEditPath,
  insertNode,
  moveControl,
  moveNode,
  parseEditPath,
  removeNode,
  translatePath,
} from './edit-path'

/**
 * The data must be readable here, as the result of parsing is used without a check.
 */
const change = (data: string, edit: (path: NonNullable<ReturnType<typeof parseEditPath>>) => never | object) =>
  formatEditPath(edit(parseEditPath(data)!) as never)

// Further number pairs after an "m" are lines, a smooth curve gets its mirrored control written
// out, and the arc's "0110" is two flags followed by 10.
test.each([
  ['m 10 10 20 0', 'M 10 10 L 30 10'],
  ['M 0 0 h 5 v 5 H 1 V 2 z', 'M 0 0 L 5 0 L 5 5 L 1 5 L 1 2 Z'],
  ['M0 0C0 5 5 5 5 0s5-5 5 0', 'M 0 0 C 0 5 5 5 5 0 C 5 -5 10 -5 10 0'],
  ['M0 0q5 5 10 0t10 0', 'M 0 0 Q 5 5 10 0 Q 15 -5 20 0'],
  ['M0 0a5 5 0 0110 10', 'M 0 0 A 5 5 0 0 1 10 10'],
])('%s reads as %s', (data, read) => expect(formatEditPath(parseEditPath(data)!)).toBe(read))

// Refused are, among others, anything after the "Z", a second "M", a start without "M", missing
// numbers and unknown letters.
test.each(['', '5 5', 'M 0 0 Z L 5 5', 'M 0 0 L 1 1 M 5 5 L 6 6', 'L 5 5', 'M 0 0 L 5', 'M 0 0 X 1'])(
  '"%s" is no line to edit',
  (data) => expect(parseEditPath(data)).toBeUndefined(),
)

test('outlines change where they are touched', () => {
  // An open line is led on by half of 12 in both directions, hence 16 6. The half circle is split
  // at its top, 5 -5, as y grows downwards.
  const cases: readonly (readonly [string, Parameters<typeof change>[1], string])[] = [
    ['M 0 0 L 10 0', (path) => insertNode(path, 0), 'M 0 0 L 5 0 L 10 0'],
    ['M 0 0 L 10 0', (path) => insertNode(path, 0, { x: 5, y: 4 }), 'M 0 0 L 5 4 L 10 0'],
    ['M 0 0 L 10 0', (path) => insertNode(path, 1), 'M 0 0 L 10 0 L 16 6'],
    ['M 0 0 L 10 0 Z', (path) => insertNode(path, 1), 'M 0 0 L 10 0 L 5 0 Z'],
    ['M 0 0 Q 5 10 10 0', (path) => insertNode(path, 0), 'M 0 0 Q 2.5 5 5 5 Q 7.5 5 10 0'],
    ['M 0 0 A 5 5 0 0 1 10 0', (path) => insertNode(path, 0), 'M 0 0 A 5 5 0 0 1 5 -5 A 5 5 0 0 1 10 0'],
    ['M 0 0 Q 3 3 6 0', (path) => convertSegment(path, 1, 'C'), 'M 0 0 C 2 2 4 2 6 0'],
    ['M 0 0 C 2 2 4 2 6 0', (path) => convertSegment(path, 1, 'Q'), 'M 0 0 Q 3 3 6 0'],
    ['M 0 0 L 30 0', (path) => convertSegment(path, 1, 'A'), 'M 0 0 A 15 10 0 0 1 30 0'],
    ['M 0 0 A 5 5 0 0 1 10 0', (path) => translatePath(path, 1, 2), 'M 1 2 A 5 5 0 0 1 11 2'],
    [
      'M 0 0 C 1 1 2 2 3 3 C 4 4 5 5 6 6',
      (path) => moveNode(path, 1, { x: 4, y: 3 }),
      'M 0 0 C 1 1 3 2 4 3 C 5 4 5 5 6 6',
    ],
    ['M 0 0 A 5 5 0 0 1 10 0', (path) => moveControl(path, 1, 0, { x: 10, y: 9 }), 'M 0 0 A 0.1 5 0 0 1 10 0'],
    ['M 0 0 A 5 5 0 0 1 10 0', (path) => moveControl(path, 1, 2, { x: 20, y: 9 }, 15), 'M 0 0 A 5 5 45 0 1 10 0'],
    ['M 0 0 L 5 0 L 5 5', (path) => removeNode(path, 0), 'M 5 0 L 5 5'],
    ['M 0 0 L 5 0', (path) => removeNode(path, 0), 'M 0 0 L 5 0'],
  ]
  for (const [data, edit, expected] of cases) expect(change(data, edit), data).toBe(expected)
})

test('a node has the handles of the segments beside it', () => {
  // Node 1 ends the cubic curve and starts the quadratic one. The control at 1 1 belongs to node 0
  // and is left out.
  const path = parseEditPath('M 0 0 C 1 1 2 2 3 3 Q 4 4 5 5')!
  expect(controlHandles(path, 1).map(({ x, y }) => [x, y])).toEqual([
    [2, 2],
    [4, 4],
  ])
})
