/*
 * Checks that each factor reaches the numbers of its own axis, that mirroring along one axis flips
 * an arc's last flag, and that unreadable data gives undefined.
 */
import { expect, it } from 'vitest'
import { scalePath } from './scale-path'

it.each([
  ['M 1 1 H 99 V 99 H 1 Z', 2, 3, 'M2 3H198V297H2Z'],
  ['m1,1 2,2-1.5.5z', 2, 2, 'm2 2 4 4 -3 1z'],
  ['M0 0a1 2 0 01 4 5', 2, 3, 'M0 0a2 6 0 0 1 8 15'],
  ['M0 0A1 2 0 0 1 4 5', -1, 1, 'M0 0A1 2 0 0 0 -4 5'],
  ['M0 0C1 2 3 4 5 6 7 8 9 10 11 12', 1, 1, 'M0 0C1 2 3 4 5 6 7 8 9 10 11 12'],
  ['M0 nonsense', 1, 1, undefined],
])('%s, stretched by %d and %d, is %s', (path, x, y, stretched) => {
  expect(scalePath(path, x, y)).toBe(stretched)
})
