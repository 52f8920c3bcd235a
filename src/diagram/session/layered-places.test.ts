/*
 * Checks the layered layout on tiny graphs written as pairs of letters, where "ab" is a connector
 * from a to b. `layered` turns them into boxes and leads and returns places and ways; `placesOf`
 * keeps only rounded corners by letter. All boxes are 100 by 50, so layers are 50 + 48 = 98 apart
 * and equal x means straight below.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from '../model'
import { layeredPlacesWithin } from './layered-places'

const box = (id: string) => ({ id, width: 100, height: 50 }) as VsdxElement

/** For leads such as "ab". */
function layered(leads: string, alone = '', width = Infinity) {
  // One box for each letter, shared by its leads, because the layout looks elements up by
  // identity. Their order is that of first appearance, which decides where a circle begins.
  const boxes = new Map([...new Set([...leads.replaceAll(' ', ''), ...alone])].map((id) => [id, box(id)]))
  return layeredPlacesWithin(
    width,
    [...boxes.values()],
    leads.split(' ').map((id) => ({ id, from: boxes.get(id[0]!)!, to: boxes.get(id[1]!)! })),
  )
}

function placesOf(leads: string, alone = ''): Record<string, [x: number, y: number]> {
  const { places } = layered(leads, alone)
  // To halves, since averaging leaves tiny fractions that exact comparisons would trip over.
  const round = (value: number) => Math.round(value * 2) / 2
  return Object.fromEntries([...places].map(([{ id }, { x, y }]) => [id, [round(x), round(y)]]))
}

test('shapes stand below those that lead to them, and long connectors run past the others', () => {
  const places = placesOf('ab bc cd bd de', 'xy')
  const { a, b, c, d, e, x, y } = places as Record<string, [number, number]>
  expect([a, b, c, d, e, x].map((one) => one![1])).toEqual([0, 98, 196, 294, 392, 490])
  expect(new Set([a![0], b![0], d![0], e![0]]).size, 'the way from b to d is straight').toBe(1)
  // The connector from b to d passes the layer of c and pulls far more strongly than a shape, so c
  // makes way.
  expect(Math.abs(c![0] - b![0])).toBeGreaterThan(100)
  expect(y![0] - x![0]).toBeGreaterThan(100)
})

test('a circle begins where it is read from, and children stand around their parent', () => {
  expect(placesOf('ab bc ca')).toEqual({ a: [0, 0], b: [0, 98], c: [0, 196] })
  const { a, b, c } = placesOf('ab ac') as Record<string, [number, number]>
  expect([(b![0] + c![0]) / 2, b![1]]).toEqual([a![0], c![1]])
})

test('what follows on one of two ways stands right below it', () => {
  const { a, b, c, d, e } = placesOf('ab ac bd de') as Record<string, [number, number]>
  expect([d![0], e![0], (b![0] + c![0]) / 2]).toEqual([b![0], b![0], a![0]])
})

test('a step that has hardly any room below the one that leads to it stands below it all the same', () => {
  const { f, g, w } = placesOf('ab bc br cd de dr ef fg fr rk gw kx ka') as Record<string, [number, number]>
  expect([g![0], w![0]]).toEqual([f![0], f![0]])
})

test.each([
  ['ab bc br cd de dr ef fg fr rk gw kx ka', { ka: [1, 1] }],
  ['ab ac ad ca', { ca: [1, 1], ad: [2, 0] }],
])('a line back up runs where no shapes stand, and others leave it its side: %s', (leads, sites) => {
  // In the second case the line from c back to a takes the right side, 1. As d stands to the right
  // of a, its connector leaves below, 2, and arrives above, 0.
  const { ways } = layered(leads)
  const found = Object.keys(sites).map((id) => {
    const { fromConnectionSite, toConnectionSite } = ways.get(id)!
    return [id, [fromConnectionSite, toConnectionSite]]
  })
  expect(Object.fromEntries(found)).toEqual(sites)
})

test('parts that have nothing to do with each other stand below one another where the page is too narrow', () => {
  const at = (width: number) =>
    Object.fromEntries([...layered('ab cd ef', 'x', width).places].map(([{ id }, { x, y }]) => [id, [x, y]]))
  expect(at(1000).c![1]).toBe(0)
  // Each part is 100 wide and the next begins 96 behind it. Two fit, but a third would end at 492,
  // so it starts a row at 148 + 96 = 244. The unconnected x comes last.
  const { a, c, d, e, x } = at(350)
  expect([a, c, d, e, x]).toEqual([
    [0, 0],
    [196, 0],
    [196, 98],
    [0, 244],
    [196, 244],
  ])
})
