/*
 * Takes elbow connectors both ways: a preset in a mirrored or turned box becomes a route, and the
 * line so found is written as a preset again.
 */
import { expect, test } from 'vitest'
import { connectorOfPreset, presetOfElbow } from './connector-preset'

const box = { x: 10, y: 20, width: 200, height: 100 }
const handles = (...values: number[]) => values.map((value, index) => ({ name: `adj${index + 1}`, value }))

// In the fourth row, 150000 is one and a half widths, so x is 10 + 300 = 310, and 25000 is a
// quarter of the height, so y is 20 + 25 = 45.
test.each([
  ['bentConnector3', [100_000], {}, '10,20 210,20 210,120 210,120', 'bentConnector3 100000'],
  ['bentConnector3', [], { flipH: true }, '210,20 110,20 110,120 10,120', 'bentConnector3 50000'],
  ['bentConnector2', [], { flipV: true }, '10,120 210,120 210,20', 'bentConnector2 '],
  ['bentConnector4', [150_000, 25_000], {}, '10,20 310,20 310,45 210,45 210,120', 'bentConnector4 150000,25000'],
  // Turned, it goes down first: a level piece without length comes before that.
  ['bentConnector3', [25_000], { rotation: 90 }, '160,-30 160,20 60,20 60,170', 'bentConnector4 0,25000'],
])('%s %j in a box %j goes where files say, and is written so', (preset, values, turn, route, written) => {
  const line = connectorOfPreset({ preset, adjustments: handles(...values) }, { ...box, ...turn })
  // Width and height carry a sign: mirrored, the line starts at 210 and its width of −200 leads to
  // 10.
  const end = { x: line.x + line.width, y: line.y + line.height }
  expect([line, ...(line.routePoints ?? []), end].map(({ x, y }) => `${x},${y}`).join(' ')).toBe(route)
  const again = presetOfElbow({ id: 'line', kind: 'connector', connectorType: 'elbow', ...line })
  expect(`${again.preset} ${again.adjustments.map(({ value }) => value).join()}`).toBe(written)
})
