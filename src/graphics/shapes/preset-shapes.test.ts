/*
 * Pins down the name lookup, the limits on a corner radius and which arrowhead codes draw
 * anything, by comparing the path strings that come back.
 */
import { expect, it } from 'vitest'
import { arrowheadPath } from './arrowheads'
import { presetShapeNames, presetShapePath, roundRectPath } from './preset-shapes'

it('knows every shape by its exact name and draws a rectangle for others', () => {
  expect(presetShapeNames).toHaveLength(111)
  expect(presetShapePath('Ellipse')).toBe('M 1 1 H 99 V 99 H 1 Z')
  expect(presetShapePath('constructor')).toBe('M 1 1 H 99 V 99 H 1 Z')
})

// 500 pixels on a 100 square shrink to half the side, 50, and then to the cap of 48; a zero width
// gives flat corners, not NaN.
it.each([
  [200, 100, 20, 'A 10 20 0'],
  [100, 100, 500, 'A 48 48 0'],
  [0, 100, 20, 'A 0 0 0'],
])('rounds the corners of a %d by %d rectangle by %d pixels', (width, height, radius, arc) => {
  expect(roundRectPath(width, height, radius)).toContain(arc)
})

it.each([
  [' Triangle ', true],
  ['5', true],
  ['45', true],
  ['none', false],
  ['0', false],
  ['5.5', false],
  ['254', false],
  ['arrow', false],
  ['constructor', false],
  [undefined, false],
])('arrowhead %j is drawn: %j', (value, drawn) => {
  expect(arrowheadPath(value) !== '').toBe(drawn)
})

it.each(['4', '14', '19'])('the triangle %s has its tip at the end of the line', (code) => {
  expect(arrowheadPath(code)).toMatch(/^M 1 [\d.]+ L 8 4 L 1 /)
})
