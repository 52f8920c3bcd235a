/*
 * Names sample colours through a translator that joins key and colour, so "dark" with "blue" reads
 * "dark blue".
 */
import { expect, test } from 'vitest'
import { colorName } from './color-name'

test.each([
  ['#000000', 'black'],
  ['#FFFFFF', 'white'],
  ['#D9D9D9', 'light grey'],
  ['#0E2841', 'dark blue'],
  ['#FF0000', 'red'],
  ['#C43E1C', 'red'],
  ['#D0DFE6', 'light blue'],
  ['#F2D64B', 'yellow'],
])('%s is called %s', (hex, name) => {
  expect(colorName(hex, (key, { color = '' } = {}) => `${key} ${String(color)}`.trim())).toBe(name)
})
