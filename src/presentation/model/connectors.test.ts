/*
 * Checks the bends of elbow connectors, once rerouted through followingConnectors after an element
 * moves and once drawn directly with withEnds.
 */
import { expect, test } from 'vitest'
import { followingConnectors, withEnds } from './connectors'
import type { PptxElement, PptxShapeElement } from './element'

/**
 * The border matters: a text without one counts as a label once a line runs through its middle.
 */
const box = (id: string, x: number, y: number, more = {}) =>
  ({ id, type: 'text', x, y, width: 100, height: 60, border: '#000000', paragraphs: [], ...more }) as PptxElement

test('a line goes round a step that lies in its way, not round its own label', () => {
  const [from, to] = [box('from', 0, 100), box('to', 500, 100)]
  const start = { x: 100, y: 130, elementId: 'from', side: 'right' }
  const end = { x: 500, y: 130, elementId: 'to', side: 'left' }
  const line = { id: 'line', type: 'shape', x: 100, y: 130, width: 400, height: 1 }
  const connector = { ...line, connector: { type: 'elbow', start, end } } as PptxShapeElement
  const bendsPast = (between: PptxElement) => {
    // Only the end moves, by 60, so the line is routed anew instead of merely shifted.
    const moved = [to, { ...to, x: 560 }] as const
    const next = followingConnectors([from, to, connector, between], [moved]).get(connector) as PptxShapeElement
    return next.connector!.preset
  }
  expect(bendsPast(box('step', 250, 100))).toBe('bentConnector5')
  expect(bendsPast(box('label', 290, 121, { width: 20, height: 18, border: undefined }))).toBeUndefined()
})

test('a line from the side of a step to free ground behind it goes round that step', () => {
  const start = { x: 100, y: 130, elementId: 'step', side: 'right' } as const
  const line = { id: 'line', type: 'shape', x: 0, y: 0, width: 1, height: 1 } as PptxShapeElement
  // The free end is entered from above. The bends at x 124 and y 280 are shares of a box 60 by
  // 270, flipped sideways: 24 / -60 = -0.4 and 150 / 270 = 0.55556.
  const drawn = withEnds(line, start, { x: 40, y: 400 }, 'elbow', [box('step', 0, 100)])
  // 24 beside the step, and below it half-way to the end.
  expect(drawn).toMatchObject({
    connector: { preset: 'bentConnector4' },
    shapeAdjustments: [{ value: -40_000 }, { value: 55_556 }],
  })
})
