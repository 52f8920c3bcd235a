/*
 * Pins down how connectors are placed on shapes, routed, drawn as path data and reshaped by
 * dragging. Small builders make element records, the functions under test run on them, and helpers
 * reduce the results to plain numbers that can be compared with coordinates worked out by hand.
 * The tests share only constant records, so their order does not matter.
 */
import { describe, expect, it } from 'vitest'
import {
  connectorPath,
  connectorRoutePoints,
  moveElbowSegment,
  roundedPolylinePath,
  routeConnectorEndpoints,
  snapElbowSegment,
} from './connectors'
import type { DrawingElement, Point } from './drawing-element'

/**
 * With this default size, a shape at (0, 0) has its side middles at (50, 0), (100, 25), (50, 50)
 * and (0, 25). Many expected numbers below rest on that.
 */
const shape = (id: string, x: number, y: number, more: Partial<DrawingElement> = {}): DrawingElement => ({
  id,
  kind: 'shape',
  x,
  y,
  width: 100,
  height: 50,
  ...more,
})
/**
 * Width and height are signed: they lead from the start to the end, so a line may run left or up.
 */
const line = (x: number, y: number, width: number, height: number, more: Partial<DrawingElement> = {}) =>
  ({ id: 'line', kind: 'connector', x, y, width, height, ...more }) satisfies DrawingElement
const ends = (one: DrawingElement) => [one.x, one.y, one.x + one.width, one.y + one.height]
const pairs = (points: readonly Point[] | undefined) => points?.map(({ x, y }) => [x, y])

describe('glued connectors', () => {
  const from = shape('a', 0, 0)
  const to = shape('b', 300, 0)
  it.each([
    ['the sides that face each other', {}, [100, 25, 300, 25]],
    ['a side by its number, counted round', { fromConnectionSite: 5, toConnectionSite: 2 }, [100, 25, 350, 50]],
    ['a position before a site', { fromConnectionPosition: { x: 0, y: 0.5 }, fromConnectionSite: 1 }, [0, 25, 300, 25]],
    ['only the end that is glued', { toElementId: 'gone' }, [0, 25, 7, 8]],
  ])('take %s', (_, more, expected) => {
    // Starts as a line from (5, 6) to (7, 8), so an end that finds no shape is easy to tell. Site
    // 5 wraps round to 5 % 4 = 1, the right side. With `gone`, the free end stays at (7, 8), and
    // the glued one picks the left side because that point lies left of the shape's centre.
    const connector = line(5, 6, 2, 2, { fromElementId: 'a', toElementId: 'b', ...more })
    expect(ends(routeConnectorEndpoints([from, to, connector])[2]!)).toEqual(expected)
  })

  it('use the glue points of their shape', () => {
    // The shape's own point takes precedence over the side middle of the same number: (0.25 × 100,
    // 1 × 50) gives (25, 50), where the top middle would be (50, 0).
    const own = shape('a', 0, 0, { connectionPoints: [{ x: 0.25, y: 1 }] })
    const connector = line(0, 0, 9, 9, { fromElementId: 'a', fromConnectionSite: 0 })
    expect(ends(routeConnectorEndpoints([own, connector])[1]!)).toEqual([25, 50, 9, 9])
  })

  it('keep an elbow square when its shapes move', () => {
    const connector = line(100, 25, 200, 100, {
      connectorType: 'elbow',
      fromElementId: 'a',
      toElementId: 'b',
      fromConnectionSite: 1,
      toConnectionSite: 3,
      routePoints: [
        { x: 200, y: 25 },
        { x: 200, y: 125 },
      ],
    })
    // Each bend takes the new height of the end next to it, 35 and 225, while the upright segment
    // stays at x = 200.
    const moved = routeConnectorEndpoints([shape('a', 0, 10), shape('b', 300, 200), connector])[2]!
    expect(ends(moved)).toEqual([100, 35, 300, 225])
    expect(pairs(moved.routePoints)).toEqual([
      [200, 35],
      [200, 225],
    ])
  })

  it.each([
    ['at first', {}, from],
    [
      'when that moves',
      {
        routePoints: [
          { x: 124, y: 25 },
          { x: 124, y: 300 },
        ],
      },
      shape('a', 60, 0),
    ],
  ])('go round the shape that they come from, %s', (_, more, own) => {
    const glue = { connectorType: 'elbow', fromElementId: 'a', fromConnectionSite: 1 } as const
    // The negative width puts the free end at (40, 300), back beyond the glued right side. The
    // line must therefore clear that side by 24 before it turns: at 124 for the shape at 0, and at
    // 184 once it is at 60. The old bend at 124 would then lie within the shape's width.
    const [, routed] = routeConnectorEndpoints([own, line(100, 25, -60, 275, { ...glue, ...more })])
    expect(connectorRoutePoints(routed!)[1]).toEqual({ x: own.x + 124, y: 25 })
  })

  it('leave everything else the same record', () => {
    const free = line(0, 0, 10, 10)
    expect(routeConnectorEndpoints([from, free])).toEqual([from, free])
    // Equal contents are not enough here: an untouched connector must come back as the very same
    // object.
    expect(routeConnectorEndpoints([from, free])[1]).toBe(free)
  })
})

describe('routes', () => {
  // Ends that do not face each other may lead out by a quarter of their distance, kept within 12
  // to 28. In the case back on the same side that is 50 / 4 = 12.5. At the near corner it would be
  // 28, far past the other end's line at -5, so the lead is dropped. Ends that face each other
  // turn half-way, however close they are.
  it.each<[string, DrawingElement, number[][]]>([
    [
      'straight on',
      line(0, 0, 40, 0, { connectorType: 'elbow' }),
      [
        [0, 0],
        [40, 0],
      ],
    ],
    [
      'with a step',
      line(0, 0, 200, 80, { connectorType: 'elbow' }),
      [
        [0, 0],
        [100, 0],
        [100, 80],
        [200, 80],
      ],
    ],
    [
      'round a corner',
      line(0, 0, 200, 200, { connectorType: 'elbow', fromConnectionSite: 1, toConnectionSite: 0 }),
      [
        [0, 0],
        [200, 0],
        [200, 200],
      ],
    ],
    [
      'round a near corner without a spur',
      line(0, 0, 200, -5, { connectorType: 'elbow', fromConnectionSite: 0 }),
      [
        [0, 0],
        [0, -5],
        [200, -5],
      ],
    ],
    [
      'between near neighbours without a spur',
      line(0, 0, 100, 20, { connectorType: 'elbow', fromConnectionSite: 2, toConnectionSite: 0 }),
      [
        [0, 0],
        [0, 10],
        [100, 10],
        [100, 20],
      ],
    ],
    [
      'back on the same side, beyond both ends',
      line(0, 0, -30, 40, { connectorType: 'elbow', fromConnectionSite: 1, toConnectionSite: 1 }),
      [
        [0, 0],
        [12.5, 0],
        [12.5, 40],
        [-30, 40],
      ],
    ],
    [
      'straight on instead of taking a step that nobody would see',
      line(0, 0, 80, 0.4, { connectorType: 'elbow' }),
      [
        [0, 0],
        [80, 0.4],
      ],
    ],
  ])('go %s', (_, connector, expected) => {
    expect(pairs(connectorRoutePoints(connector))).toEqual(expected)
  })

  it('draw curves with short straight ends, and round corners by what fits', () => {
    // For a length of 100 the straight lead is 0.12 × 100 = 12 and the control points stand 0.42 ×
    // 100 = 42 from the ends, hence 42 and 58.
    expect(connectorPath(line(0, 0, 100, 0, { connectorType: 'curved' }))).toBe(
      'M 0 0 L 12 0 C 42 0, 58 0, 88 0 L 100 0',
    )
    const steps = [
      { x: 0, y: 0 },
      { x: 6, y: 0 },
      { x: 6, y: 6 },
    ]
    // Both segments are 6 long, so the corner is cut by half of that, 3, instead of the default
    // radius of 5.
    expect(roundedPolylinePath(steps)).toBe('M 0 0 L 3 0 Q 6 0 6 3 L 6 6')
    expect(roundedPolylinePath([])).toBe('')
  })
})

describe('dragging an elbow', () => {
  // Has no stored bends, so its route is worked out as (0, 0), (100, 0), (100, 80), (200, 80),
  // with segments 0 to 2.
  const elbow = line(0, 0, 200, 80, { connectorType: 'elbow' })
  it.each<[string, DrawingElement, number, number, number[][]]>([
    [
      'a line without bends gets a jog',
      line(0, 0, 40, 0, { connectorType: 'elbow' }),
      0,
      10,
      [
        [0, 10],
        [40, 10],
      ],
    ],
    [
      'a middle segment moves across',
      elbow,
      1,
      20,
      [
        [120, 0],
        [120, 80],
      ],
    ],
    [
      'the first one stays tied to the start',
      elbow,
      0,
      10,
      [
        [0, 10],
        [100, 10],
        [100, 80],
      ],
    ],
    [
      'the last one to the end',
      elbow,
      2,
      10,
      [
        [100, 0],
        [100, 90],
        [200, 90],
      ],
    ],
    [
      'one at a shape leads straight out of it first',
      { ...elbow, toElementId: 'b' },
      2,
      10,
      [
        [100, 0],
        [100, 90],
        [184, 90],
        [184, 80],
      ],
    ],
  ])('%s', (_, connector, segment, offset, expected) => {
    // Only the bends are stored, without the two ends. For the glued end, the lead is 16 of the
    // last segment's 100 units, which puts the extra bends at x = 200 - 16 = 184.
    expect(pairs(moveElbowSegment(connector, segment, offset).routePoints)).toEqual(expected)
  })

  it('snaps onto the line of another segment, at eight units but not beyond', () => {
    // Segment 0 lies at y = 0 and the other horizontal one at y = 80. A drag to 72 leaves a gap of
    // exactly 8, which still snaps; 71.9 leaves 8.1 and passes through without a guide coordinate.
    expect(snapElbowSegment(elbow, 0, 72)).toEqual({ delta: 80, coordinate: 80 })
    expect(snapElbowSegment(elbow, 0, 71.9)).toEqual({ delta: 71.9 })
  })
})

it('keeps a connector to the sides of a turned shape, and leaves the side it found', () => {
  const shape = (id: string, x: number, y: number, rotation = 0) =>
    ({ id, kind: 'shape', x, y, width: 100, height: 40, rotation }) as const
  // Names no sites, so each end chooses its side from where the other shape lies.
  const connector = {
    id: 'c',
    kind: 'connector',
    connectorType: 'elbow',
    x: 0,
    y: 0,
    width: 0,
    height: 0,
    fromElementId: 'a',
    toElementId: 'b',
  } as const
  const route = (...shapes: DrawingElement[]) => {
    const routed = routeConnectorEndpoints([...shapes, connector])
    // A second pass must return the same record. Otherwise routing would never settle, and each
    // pass would yield a new connector.
    expect(routeConnectorEndpoints(routed).at(-1)).toBe(routed.at(-1))
    return connectorRoutePoints(routed.at(-1)!).map(({ x, y }) => `${Math.round(x)},${Math.round(y)}`)
  }
  // Up from the turned shape's end, which now points upwards.
  const turned = route(shape('a', 0, 200, 90), shape('b', 0, 0))
  // The turned shape keeps its centre at (50, 220). Half its width of 100 now points upwards,
  // which puts the start at y = 220 - 50 = 170.
  expect([turned.at(0), turned.at(-1)]).toEqual(['50,170', '50,40'])
  // Out of the top, although the other shape lies farther to the side.
  expect(route(shape('a', 0, 200), shape('b', 130, 0)).slice(0, 2)).toEqual(['50,200', '50,120'])
})
