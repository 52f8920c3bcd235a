/*
 * Checks which shape an arrow's end picks, with `a` as the excluded start and a reach of 18 page
 * points.
 */
import { expect, test } from 'vitest'
import { createNotebookPage, shapeStrokePoints, type StrokeElement } from '../model'
import { shapeAt } from './gesture'

const box = (id: string, from: number, to: number) =>
  ({
    id,
    kind: 'stroke',
    shape: 'rectangle',
    width: 2,
    points: shapeStrokePoints('rectangle', { x: from, y: 0 }, { x: to, y: 50 }),
  }) as unknown as StrokeElement

test.each([
  ['inside a shape', 150, 'b'],
  ['just beside one', 205, 'b'],
  ['in one that another nearly touches', 218, 'c'],
  ['on empty paper', 300, undefined],
  ['on the shape where it begins', 20, undefined],
])('an arrow ends %s', (_, x, expected) => {
  const page = createNotebookPage({ width: 600, height: 800 })
  // `b` is last and so on top: at 205 both grown boxes hold the point and `b` wins, at 218 just
  // `c` holds it ungrown.
  const elements = [box('a', 0, 50), box('c', 217, 260), box('b', 100, 200)]
  const layers = [{ ...page.layers[0]!, elements }]
  expect(shapeAt({ ...page, layers }, { x, y: 25 }, 18, 'a')?.id).toBe(expected)
})
