/*
 * Checks the order in which boxes are read, whatever order they are given in. Each case lists
 * boxes as name, x, y, width and sometimes height, and then the expected names.
 */
import { expect, test } from 'vitest'
import { inReadingOrder } from './reading-order'

const box = (name: string, x: number, y: number, width: number, height = 40) => ({ name, x, y, width, height })

// In the last case "number" is given first, but it lies below "try" and so has to wait for it.
test.each([
  [
    'what stands below is read later, columns one after the other',
    [box('note', 0, 300, 90), box('left', 0, 105, 90), box('right', 100, 100, 90), box('wide', 0, 50, 190)],
    ['wide', 'left', 'note', 'right'],
  ],
  [
    'the name of a lane comes before the steps that stand on it',
    [box('lane', 0, 50, 100, 600), box('pay', 10, 200, 80), box('order', 10, 100, 80), box('title', 0, 0, 300)],
    ['title', 'lane', 'order', 'pay'],
  ],
  [
    'what stands at the foot waits for all that comes before what is above it',
    [box('number', 300, 900, 80), box('head', 0, 0, 400), box('plan', 0, 400, 90), box('try', 280, 400, 90)],
    ['head', 'plan', 'try', 'number'],
  ],
])('%s', (_name, boxes, names) => {
  expect(inReadingOrder(boxes).map(({ name }) => name)).toEqual(names)
})
