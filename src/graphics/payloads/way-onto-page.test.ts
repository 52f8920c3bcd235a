/*
 * Checks how far `wayOntoPage` shifts things from a page 1280 wide to one of 960, both 720 high.
 */
import { expect, test } from 'vitest'
import { OFFICE_DRAWING_VERSION } from './payload'
import { serializeOfficeDrawingPayload } from './read-payload'
import { wayOntoPage } from './way-onto-page'

const shape = { id: 'a', kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 1, height: 1, zIndex: 0 } as const
const copied = serializeOfficeDrawingPayload({
  kind: 'office-drawing',
  version: OFFICE_DRAWING_VERSION,
  canvasWidthPx: 1280,
  canvasHeightPx: 720,
  elements: [shape],
})

// With an edge of 20, a start of 1000 moves to 960 - 20 - 200 = 740, hence -260. At width 1000 the
// start becomes 20, hence -40, and the scale is 960 / 1280.
test.each([
  ['what fits stays', 700, 200, 0],
  ['what would lie beside the page comes onto it', 1000, 200, -260],
  ['what is wider than the page begins at its edge', 60, 1000, -40, 0.75],
  ['what hung over its own page goes on doing so', 1200, 200, 0],
])('%s', (_, x, width, way, scale?: number) => {
  const found = wayOntoPage({ x, y: 100, width, height: 100 }, { width: 960, height: 720 }, copied)
  expect(found).toEqual({ x: way, y: 0, ...(scale && { isTooLarge: true, scale }) })
})
