/*
 * Checks grownPage on a page of 800 by 600 that already holds one element hanging over both sides.
 * The cases give an element and the box of the page that has room for it, whose negative x or y
 * tells how far it grew to the left or upwards.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { grownPage } from './page-growth'

const page = { width: 800, height: 600 }
const at = (x: number, y: number, width = 100, height = 50, id = 'new') => ({ id, x, y, width, height }) as VsdxElement
/**
 * Unturned, its left edge at 1 would need no room; turned about its centre at x 51, its corner
 * reaches about -2, which the margin of 24 takes past the limit.
 */
const turned = { ...at(1, 100), rotation: 45, kind: 'shape' } as VsdxElement
const line = { ...at(50, 50, -100, -90), kind: 'connector', path: 'M 50 50 L -50 -40' } as VsdxElement
const named = {
  ...at(300, 540),
  kind: 'shape',
  text: 'Router',
  textMargins: { left: 0, right: 0, top: 50, bottom: -24 },
} as VsdxElement
/**
 * The text area runs from x -80 to 120 before it is turned, and from 2 to 38 afterwards, so the
 * turn has to be counted.
 */
const lane = {
  ...at(2, 100, 400, 200),
  kind: 'shape',
  text: 'Customer and pilot',
  textMargins: { left: -82, right: 282, top: 82, bottom: 82 },
  textRotation: 270,
} as VsdxElement
const elements = [at(-6, 10, 820, 50, 'wide')]

// The edge 800 plus the margin 24 is just allowed; 810 leads to one step of 96. A foot at 750
// needs 174 more than 600, which is rounded up to two steps, 192.
test.each([
  ['on the page', at(10, 10), { x: 0, y: 0, ...page }],
  ['at its very edge', at(700, 550), { x: 0, y: 0, ...page }],
  ['just past the right edge', at(710, 10), { x: 0, y: 0, width: 896, height: 600 }],
  ['just past the left edge', at(-10, 10), { x: -96, y: 0, width: 896, height: 600 }],
  ['far below', at(10, 700), { x: 0, y: 0, width: 800, height: 792 }],
  ['past an edge with the corner of a turned shape', turned, { x: -96, y: 0, width: 896, height: 600 }],
  ['past an edge with its name', named, { x: 0, y: 0, width: 800, height: 696 }],
  [
    'past an edge with the name of a member',
    { ...at(300, 540), kind: 'shape', children: [named] } as VsdxElement,
    { x: 0, y: 0, width: 800, height: 696 },
  ],
  ['at an edge with an upright name within it', lane, { x: 0, y: 0, ...page }],
  ['a line that runs up and left', line, { x: -96, y: -96, width: 896, height: 696 }],
  [
    'a line round a shape at the edge',
    { ...line, path: 'M 9 9 H 824 V 90 H 800' },
    { x: 0, y: 0, width: 896, height: 600 },
  ],
  ['over its edges as before', at(-6, 10, 815, 50, 'wide'), { x: 0, y: 0, ...page }],
  ['over an edge farther than before', at(-7, 10, 815, 50, 'wide'), { x: -96, y: 0, width: 896, height: 600 }],
])('a page has room for what lies %s', (_, element, expected) =>
  expect(grownPage({ ...page, elements }, [element])).toEqual(expected),
)
