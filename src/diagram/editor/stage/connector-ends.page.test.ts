/*
 * Checks where endNear puts the end of a line that is let go at a point, and how facing then turns
 * that end towards the other one. The elements are plain objects with only the fields that matter,
 * cast to VsdxElement. Coordinates are chosen close to edges, corners and centres, so small
 * changes to sizes or points can move a case to the other side of a limit.
 */
import { expect, test } from 'vitest'
import type { VsdxElement } from '../../model'
import { endNear, facing } from './connector-ends'

test('on a lane a line ends where it is let go, on a shape it holds on to it', () => {
  const shape = (id: string, x: number, width: number, more: object) =>
    ({ id, kind: 'shape', x, y: 0, width, height: 200, zIndex: 0, fill: '#ffffff', ...more }) as VsdxElement
  // Of a width of 800, a right margin of 770 leaves a strip of 30 for the text. The point at x 15
  // lies in it and holds on to the lane; the one at x 600 doesn't.
  const lane = { shapeType: 'crossFunctionalSwimlane', textMargins: { right: 770 }, textRotation: 0 }
  const elements = [shape('lane', 0, 800, lane), shape('step', 300, 100, { shapeType: 'rect', y: 50, height: 100 })]
  const endAt = (x: number, y: number) => {
    // Gives the id when the end holds on to something, and otherwise the bare place.
    const { element, ...place } = endNear(elements, { x, y }, 1)
    return element?.id ?? place
  }
  expect(endAt(600, 130)).toEqual({ x: 600, y: 130 })
  expect(endAt(340, 90)).toBe('step')
  expect(endAt(15, 60)).toBe('lane')
})

test('a line that begins a little inside a decision, beside its corner, leaves from the corner', () => {
  const decision = { id: 'a', kind: 'shape', shapeType: 'flowChartDecision', x: 0, y: 0, width: 66, height: 50 }
  const element = { ...decision, zIndex: 0, fill: '#ffffff' } as VsdxElement
  // The right corner is at 66, 25, so this point is 12 and 3 away from it. The next one, 16 and 13
  // away, is too far off to get a site.
  expect(endNear([element], { x: 54, y: 22 }, 1)).toMatchObject({ x: 66, y: 25, site: 1 })
  expect(endNear([element], { x: 50, y: 12 }, 1)).not.toHaveProperty('site')
  // With a connection point of its own in the middle, the shape takes the end there: half of 66 by
  // 50 is 33, 25.
  const device = { ...element, connectionPoints: [{ x: 0.5, y: 0.5 }] } as VsdxElement
  expect(endNear([device], { x: 33, y: 25 }, 1)).toEqual({ x: 33, y: 25, element: device })
})

test('a line that ends on the edge of a device, hardly beside the middle, runs straight', () => {
  const device = { id: 'a', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 100, height: 60, zIndex: 0 }
  const shape = { ...device, fill: '#ffffff' } as VsdxElement
  const element = { ...shape, connectionPoints: [{ x: 0.5, y: 0.5 }] } as VsdxElement
  // The middle is at 50, 30. Being 4 or 3 beside it is evened out, while 15 beside it is kept.
  expect(endNear([element], { x: 1, y: 34 }, 1).y).toBe(30)
  expect(endNear([element], { x: 47, y: 61 }, 1).x).toBe(50)
  expect(endNear([element], { x: 1, y: 45 }, 1).y).toBeCloseTo(45, 0)
})

test('a line that ends on the outer half of an outline holds on to the connection point there', () => {
  const step = { id: 'a', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 140, height: 104, zIndex: 0 }
  const element = { ...step, fill: '#ffffff', stroke: '#000000', strokeWidth: 1, text: 'Test' } as VsdxElement
  // The stroke is 1 wide and reaches 0.5 beyond the box, so 0.4 outside is still on the line.
  // Below, y 50 moves to 52, half of the height of 104.
  expect(endNear([element], { x: 70, y: -0.4 }, 0.5)).toMatchObject({ x: 70, y: 0, site: 0 })
  expect(endNear([element], { x: 140.4, y: 50 }, 0.5)).toMatchObject({ x: 140, y: 52, site: 1 })
})

test('a line that begins in a picture holds on to all of it, not to a line within', () => {
  const paths = ['M 0 0 H 200 V 200 H 0 Z', 'M 90 90 H 130 V 130 H 90 Z'].map((d) => ({ d }))
  const house = {
    id: 'a',
    sourceShapeId: 1,
    kind: 'shape',
    shapeType: 'Shape',
    x: 0,
    y: 0,
    width: 200,
    height: 200,
    zIndex: 0,
  }
  const element = { ...house, fill: '#ffffff', geometry: { width: 200, height: 200, paths } } as VsdxElement
  // Only 2 away from the inner square's left edge at 90, yet the end goes to the centre of the
  // whole picture. Near the outer edge, in the next case, it stays at that edge.
  expect(endNear([element], { x: 92, y: 100 }, 1)).toEqual({ x: 100, y: 100, element })
  expect(endNear([element], { x: 3, y: 60 }, 1).position?.x).toBeCloseTo(0)
  const towers = ['M 0 0 H 97 V 200 H 0 Z', 'M 103 0 H 200 V 200 H 103 Z'].map((d) => ({ d, noLine: true }))
  // The point lies in the gap between the towers, from 97 to 103, where no path covers it.
  const skyline = { ...element, geometry: { width: 200, height: 200, paths: towers } } as VsdxElement
  expect(endNear([skyline], { x: 100, y: 100 }, 1).element).toBe(skyline)
  // A server whose shield makes its box wider than what holds its connection points.
  const server = { ...element, width: 72, height: 79, connectionPoints: [{ x: 0.775, y: 0.5 }] } as VsdxElement
  // The connection point is at 0.775 of 72, or 55.8. From x 37 the centre at 36 is nearer; from x
  // 50 the connection point is.
  expect(endNear([server], { x: 37, y: 40 }, 0.5)).toEqual({ x: 36, y: 39.5, element: server })
  expect(endNear([server], { x: 50, y: 40 }, 0.5)).toMatchObject({ position: { x: 0.775 } })
})

test('in a plan that is one group, a line holds on to the shape at which it is let go, or ends on free ground', () => {
  const box = (id: string, x: number, y: number, width: number, height: number, more?: object) =>
    ({ id, kind: 'shape', shapeType: 'rect', x, y, width, height, fill: '#ffffff', zIndex: 0, ...more }) as VsdxElement
  const members = [box('ground', 0, 0, 400, 400, { text: 'Portal' }), box('step', 100, 100, 100, 50, { text: 'Pay' })]
  const plan = box('plan', 0, 0, 400, 400, { fill: 'none', stroke: 'none', children: members })
  const endAt = (x: number, y: number) => facing(endNear([plan], { x, y }, 1), { x: 500, y: 130 })
  const step = { element: plan, member: { id: 'step' } }
  // The position is a share of the whole plan, not of the step: 200 / 400 is 0.5 and 125 / 400 is
  // 0.3125.
  expect(endAt(150, 125)).toMatchObject({ ...step, x: 200, y: 125, position: { x: 0.5, y: 0.3125 } })
  // Let go 2 above the top edge, the end stays at the middle of that edge, although the other end
  // lies to the right.
  expect(endAt(152, 98)).toMatchObject({ ...step, x: 150, y: 100 })
  expect(endAt(300, 300)).toEqual({ x: 300, y: 300 })
  const shelves = [0, 12].map((y) => box(`shelf-${y}`, 0, 300 + y, 60, 12, { text: 'Disks' }))
  const cabinet = box('cabinet', 0, 0, 60, 324, { fill: 'none', stroke: 'none', children: shelves })
  // The shelves meet at y 312, so 307 is in the upper one, whose right side has its middle at 60,
  // 306.
  const end = facing(endNear([cabinet], { x: 31, y: 307 }, 1), { x: 500, y: 200 })
  expect(end).toMatchObject({ member: { id: 'shelf-0' }, x: 60, y: 306 })
})

test('a line that begins on a name holds on to whom the name belongs, though somebody else stands beneath it', () => {
  const person = (id: string, y: number) =>
    ({
      id,
      kind: 'shape',
      shapeType: 'Person',
      masterId: 4,
      x: 100,
      y,
      width: 40,
      height: 60,
      fill: '#dddddd',
      zIndex: 0,
      text: 'Site managers',
      textMargins: { left: -40, right: -40, top: 62, bottom: -22 },
    }) as VsdxElement
  // The name of "first" reaches from x 60 to 180 and from y 162 to 182, so it overlaps "next",
  // which begins at y 170. The point 145, 172 is on that name and 5 to the right of "next".
  const people = [person('next', 170), person('first', 100)]
  const plan = { ...people[0], id: 'plan', masterId: undefined, text: '', fill: 'none', stroke: 'none', y: 0, x: 0 }
  const group = { ...plan, width: 600, height: 400, children: people } as VsdxElement
  expect(endNear([group], { x: 145, y: 172 }, 1)).toMatchObject({ element: group, member: { id: 'first' } })
  // The end goes to the person's own box, not to the name: 100 + 40 across and 100 + 30 down.
  expect(facing(endNear([group], { x: 145, y: 172 }, 1), { x: 300, y: 390 })).toMatchObject({ x: 140, y: 130 })
  expect(endNear(people, { x: 145, y: 172 }, 1).element?.id).toBe('first')
  // Well inside "next" and below the name, the point belongs to "next" again.
  expect(endNear(people, { x: 120, y: 200 }, 1).element?.id).toBe('next')
})
