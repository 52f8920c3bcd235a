/*
 * Pins the exact steps, not just their number: 'ab' to 'ba' could as well be '+b =a -b', which is
 * equally short.
 */
import { expect, it } from 'vitest'
import { shortestEditScript } from './edit-script'

const script = (a: string, b: string) =>
  shortestEditScript([...a], [...b])
    .map(({ kind, text }) => `${{ equal: '=', insert: '+', delete: '-' }[kind]}${text}`)
    .join(' ')

it.each([
  ['', '', ''],
  ['', 'ab', '+a +b'],
  ['abc', 'axc', '=a -b +x =c'],
  ['ab', 'ba', '-a =b +a'],
  ['abcabba', 'cbabac', '-a -b =c +b =a =b -b =a +c'],
])('goes from %j to %j', (a, b, steps) => expect(script(a, b)).toBe(steps))
