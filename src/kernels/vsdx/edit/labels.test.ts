/*
 * Runs edits through a whole drawing and checks where the labels of connectors end up, or which
 * way lines take round them. The helpers build actions from small numbers, the drawing applies
 * them one after another, and the page is read back afterwards. The order of the actions is part
 * of each case: a label is placed when a change is applied, so it matters whether the text or the
 * thing in its way comes first. Coordinates are pixels on the page, and many expected numbers
 * follow from the shapes' sizes and the distances in labels.ts, such as 8 for an arrow and 5 for a
 * bend.
 */
import { expect, test } from 'vitest'
import { type VsdxConnector, type VsdxElement, type VsdxPage, widestLabel } from '@/diagram/model'
import { drawingFile, TestDrawing } from '../drawing.fixture'
import { labelBox, placeOf } from './label-box'

const open = () => new TestDrawing(drawingFile({ shapes: [] }))

/**
 * The number serves as id, as negated source id by which lines find their ends, and as zIndex, so
 * that higher numbers lie on top. A place is x, y, width and height, the last two 100 and 50 when
 * left out.
 */
const shape = (number: number, place: readonly number[], more: Partial<VsdxElement> = {}) => {
  const [x, y, width = 100, height = 50] = place
  const element = { id: `n${number}`, sourceShapeId: -number, kind: 'shape', shapeType: 'rect', fill: '#FFFFFF' }
  return { type: 'element.add', pageId: 0, element: { ...element, x, y, width, height, zIndex: number, ...more } }
}
/**
 * Each end is a shape's number and a connection site: 0 top, 1 right, 2 bottom, 3 left. Path and
 * box start out empty because applying the action routes the line. The arrow at the end matters: a
 * label that touches the 8 px around it counts as hiding it.
 */
const line = (number: number, from: readonly [number, number], to: readonly [number, number]) => {
  const ends = { fromShapeId: -from[0], fromConnectionSite: from[1], toShapeId: -to[0], toConnectionSite: to[1] }
  const place = { x: 0, y: 0, width: 0, height: 0, path: '', zIndex: number }
  const element = { id: `n${number}`, sourceShapeId: -number, kind: 'connector', connectorType: 'elbow' }
  return { type: 'element.add', pageId: 0, element: { ...element, ...place, ...ends, endArrow: 'triangle' } }
}
const write = (number: number, text: string) => ({
  type: 'element.update',
  pageId: 0,
  elementId: `n${number}`,
  changes: { text },
})
/**
 * The cast also hides a missing element, so a wrong number shows up only as a failure on reading a
 * property.
 */
const find = ({ elements }: VsdxPage, number: number) => elements.find(({ id }) => id === `n${number}`) as VsdxConnector

/** Where labels stand that left the middle of their line. */
const movedLabels = ({ elements }: VsdxPage) =>
  elements.flatMap((one) => (one.kind === 'connector' && one.textBox ? one.textBox : []))

const BOTTOM = 2

test('labels of lines that lead to one shape stand where the other line doesn’t run', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [150, 0]), shape(3, [450, 0]), line(4, [2, BOTTOM], [3, BOTTOM]))
  // There is no room for another line beside it.
  drawing.apply(shape(6, [0, 100, 600]), shape(7, [260, 0, 180, 66]), write(4, 'yes'))
  expect(find(drawing.page, 4).textBox).toBeUndefined()
  drawing.apply(line(5, [1, BOTTOM], [3, BOTTOM]))
  // It would strike through the first one's label.
  expect(find(drawing.page, 5).zIndex).toBeLessThan(find(drawing.page, 4).zIndex)
  drawing.apply(write(5, 'yes'))
  const [label, ...others] = movedLabels(drawing.page)
  expect([label!.x < 190, label!.y, others]).toEqual([true, 78, []])
  expect(movedLabels(drawing.reopened().page)).toMatchObject([label!])
  // One undo has to take back the text together with the place that was found for it.
  drawing.request({ op: 'undo' })
  expect(movedLabels(drawing.page)).toEqual([])
})

test.each([
  [164, 108],
  [162, 111],
])('a line between steps %i px apart passes the label and the arrow of the one that joins them', (x, passage) => {
  const drawing = open()
  drawing.apply(shape(1, [0, 200]), shape(2, [x, 200]), shape(3, [x, 0]), line(4, [1, 1], [2, 3]))
  drawing.apply(write(4, 'yes'))
  drawing.apply(line(5, [1, BOTTOM], [3, 3]))
  expect(find(drawing.page, 5).path).toBe(`M 50 250 L 50 274 L ${passage} 274 L ${passage} 25 L ${x} 25`)
})

test('a line that runs on another one to the same shape leaves that when it gets a label', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [150, 0]), shape(3, [450, 0]))
  drawing.apply(line(4, [1, BOTTOM], [3, BOTTOM]))
  drawing.apply(line(5, [2, BOTTOM], [3, BOTTOM]))
  expect(find(drawing.page, 5).path).toBe('M 200 50 L 200 78 L 500 78 L 500 50')
  drawing.apply(write(5, 'yes'))
  // Here the line gives way, not the label: its level piece drops by 16 px, from 78 to 94, and the
  // label keeps the middle.
  expect(find(drawing.page, 5)).toHaveProperty('path', 'M 200 50 L 200 94 L 500 94 L 500 50')
  expect(movedLabels(drawing.page)).toEqual([])
})

test('a label makes way for a line that is drawn across its own, and stays when both are copied or moved', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [400, 0]), shape(3, [200, 0]), shape(4, [200, 200]))
  drawing.apply(line(5, [1, BOTTOM], [2, BOTTOM]))
  drawing.apply(write(5, 'later'))
  drawing.apply(line(6, [4, 0], [3, BOTTOM]))
  const [{ x, y }] = movedLabels(drawing.page) as [{ x: number; y: number }]
  expect([Math.abs(x - 250) > 20, y]).toEqual([true, 78])
  const elementIds = drawing.page.elements.map(({ id }) => id)
  // The copies and originals must differ by the exact offsets: a label that was placed anew
  // instead of carried along would break these sums.
  drawing.apply({ type: 'elements.duplicate', pageId: 0, elementIds, offsetX: 10, offsetY: 10 })
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds, dx: 0, dy: 5 })
  expect(movedLabels(drawing.page)).toEqual([
    { x, y: y + 5 },
    { x: x + 10, y: y + 10 },
  ])
})

/**
 * The only colour is in the drawn path. With fill and stroke set to none on the shape itself, it
 * must still count as being in the way.
 */
const OUTLINES = { width: 100, height: 50, paths: [{ d: 'M 0 0 H 100 V 50 H 0 Z', fill: '#336699' }] }

test.each([
  ['dropped', [shape(5, [265, 90])]],
  ['a drawn device and dropped', [shape(5, [265, 90], { fill: 'none', stroke: 'none', geometry: OUTLINES })]],
  ['moved', [shape(5, [265, 400]), { type: 'elements.move', pageId: 0, elementIds: ['n5'], dx: 0, dy: -310 }]],
])('a label makes way for a shape that is %s onto it', (_, actions) => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [400, 200]), line(3, [1, 1], [2, 3]))
  drawing.apply(write(3, 'no, later'))
  for (const action of actions) drawing.apply(action)
  const [{ x, y }] = movedLabels(drawing.page) as [{ x: number; y: number }]
  // The shape covers y 90 to 140 and begins 15 px right of the line, so the label overlaps it. It
  // may slide along the line at x 250, but has to end up 8 px beyond either edge.
  expect([x, y < 82 || y > 148]).toEqual([250, true])
})

test('a label comes back when its line no longer runs round a shape', () => {
  const drawing = open()
  drawing.apply(
    shape(1, [0, 0]),
    shape(2, [0, 400]),
    shape(3, [0, 600]),
    line(4, [1, BOTTOM], [2, 0]),
    write(4, 'later'),
  )
  // The lines from both sides would strike through the label beside the shape.
  drawing.apply(shape(5, [-300, 200]), shape(6, [300, 200]), line(7, [5, 1], [3, 3]), line(8, [6, 3], [3, 1]))
  const move = (dy: number) => drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['n3'], dx: 0, dy })
  move(-400)
  expect(movedLabels(drawing.page)).toHaveLength(1)
  // The label's place is the one that a search from the middle would have found, so it counts as
  // automatic and the text box is dropped again. A place chosen by hand would be kept.
  move(400)
  expect(movedLabels(drawing.page)).toEqual([])
})

test('a new label leaves the bend of its line free', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [200, 200]), line(3, [1, BOTTOM], [2, 3]))
  expect(find(drawing.page, 3).path).toBe('M 50 50 L 50 225 L 200 225')
  drawing.apply(write(3, 'no'))
  const [{ x, y }] = movedLabels(drawing.page) as [{ x: number; y: number }]
  // Half way along the line is y 212.5. A row at 12 pt is 16 × 1.2 + 4 = 23.2 high and would reach
  // 224.1 there, into the bend's reach that starts at 220. The label therefore has to stay above
  // about 208.4.
  expect([x, y > 195 && y < 209]).toEqual([50, true])
})

test('a label doesn’t hide the whole step that its short line gets, and comes back when that is straight again', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [185, 0]), line(3, [1, 1], [2, 3]), write(3, 'yes'))
  expect(movedLabels(drawing.page)).toEqual([])
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'n2', changes: { height: 90 } })
  expect(find(drawing.page, 3).path).toBe('M 100 25 L 142.5 25 L 142.5 45 L 185 45')
  const [{ x, y }] = movedLabels(drawing.page) as [{ x: number; y: number }]
  // The step is only 20 px high, so a label of 23.2 px at its middle would cover both bends, and
  // the line would look like two.
  expect(Math.hypot(x - 142.5, y - 35)).toBeGreaterThan(5)
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'n2', changes: { height: 50 } })
  expect(movedLabels(drawing.page)).toEqual([])
})

test('a label finds the narrow gap between a line that crosses its own and the arrow', () => {
  const drawing = open()
  // The crossing line stands at 123.43 and the arrow begins at 169.05, which leaves 45.6 px for a
  // label 41 wide. Places 8 px apart can miss that, so this depends on the second, finer search in
  // steps of 2 px.
  drawing.apply(shape(1, [0, 0]), shape(2, [177.05, 0]), line(3, [1, 1], [2, 3]), write(3, 'later'))
  drawing.apply(shape(4, [73.43, 200]), shape(5, [73.43, -200]), line(6, [4, 0], [5, BOTTOM]))
  const [{ x }] = movedLabels(drawing.page) as [{ x: number; y: number }]
  expect(x - 41 / 2).toBeGreaterThan(123.4)
})

test('a label stands farther from a line that crosses its own than from its own', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [0, 250]), line(3, [1, BOTTOM], [2, 0]), write(3, 'later'))
  drawing.apply(shape(4, [-200, 110]), shape(5, [200, 110]), line(6, [4, 1], [5, 3]))
  expect(find(drawing.page, 6).path).toBe('M -100 135 L 200 135')
  const label = find(drawing.page, 3)
  const { x, y, height } = labelBox(label, placeOf(label))
  // From 16 px on, two steps of 8, a crossing line no longer adds to the trouble; at 8 px it would
  // still add 0.25. The left edge being left of 50 rules out a label pushed off to the right of
  // its line.
  expect([x < 50, y - 135 >= 16 || 135 - y - height >= 16]).toEqual([true, true])
})

test('a label stands in the middle between two lines that cross its own on both sides', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [0, 250]), line(3, [1, BOTTOM], [2, 0]))
  // The crossing lines lie at y + 20, thus 45 px apart. A label 23.2 high can't be 16 px from both
  // neighbours; centred it has 10.9 px on either side, which is why more than 8 is asked for.
  for (const [at, y] of [65, 110, 155, 200].entries()) {
    const [left, right] = [10 + 2 * at, 11 + 2 * at]
    drawing.apply(
      shape(left, [-200, y, 100, 40]),
      shape(right, [200, y, 100, 40]),
      line(30 + at, [left, 1], [right, 3]),
    )
  }
  drawing.apply(write(3, 'later'))
  const label = find(drawing.page, 3)
  const { y, height } = labelBox(label, placeOf(label))
  // Of the two differences the larger one is the gap to that line, and it is negative if the line
  // runs through the label.
  expect(Math.min(...[85, 130, 175, 220].map((line) => Math.max(y - line, line - y - height)))).toBeGreaterThan(8)
})

test('a label hides no corner of a shape where another line and a lane’s border run through the gap', () => {
  const drawing = open()
  const lane = { shapeType: 'crossFunctionalSwimlaneVertical' }
  drawing.apply(shape(7, [-22, -300, 144, 600], lane), shape(8, [122, -300, 144, 600], lane))
  drawing.apply(shape(1, [0, 0]), shape(2, [144, 0]), shape(4, [84, 200]), shape(5, [84, -200]))
  drawing.apply(line(6, [4, 0], [5, BOTTOM]), line(3, [2, 3], [1, 1]))
  drawing.apply(write(3, 'yes'))
  const label = find(drawing.page, 3)
  const { x, y, width, height } = labelBox(label, placeOf(label))
  expect([x + width < 134, y > 50 || y + height < 0, Math.abs(placeOf(label).y - 25) < 50]).toEqual([true, true, true])
})

test.each([
  ['accepted', 80, 'on'],
  ['inspected', 69, 'above'],
  ['reinspected', 69, 'above'],
])('the label %j on a line of %i pixels stands %s it, between both shapes', (text, length, place) => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [100 + length, 0]), line(3, [1, 1], [2, 3]))
  drawing.apply(write(3, text))
  // Without a text box the label is in the middle of its line. Above wins over below when both are
  // equally good, since it is tried first and a later place must be strictly better.
  const { x, y } = find(drawing.page, 3).textBox ?? { x: 100 + length / 2, y: 25 }
  expect([Math.abs(x - 100 - length / 2) < 5, y < 25 ? 'above' : 'on']).toEqual([true, place])
})

test.each(['same day', 'signatures'])(
  'the label %j goes past two shapes of the usual size that stand close',
  (text) => {
    const drawing = open()
    drawing.apply(shape(1, [0, 0, 144, 108]), shape(2, [185, 0, 144, 108]), line(3, [1, 1], [2, 3]))
    drawing.apply(write(3, text))
    const label = find(drawing.page, 3)
    const { y, height } = labelBox(label, placeOf(label))
    // The line is at y 54, half the height of the shapes. The distances tried grow by 8 up to 56,
    // and only that last one clears the corners, with the label's near edge at -2 or 110.
    expect(y > 108 || y + height < 0).toBe(true)
  },
)

test('a label of several words above a short line breaks between both shapes, in the file too', () => {
  const drawing = open()
  drawing.apply(shape(1, [0, 0]), shape(2, [180, 0]), line(3, [1, 1], [2, 3]))
  drawing.apply(write(3, 'haemoglobin too low'))
  for (const page of [drawing.page, drawing.reopened().page]) {
    const label = page.elements.find((one) => one.kind === 'connector') as VsdxConnector
    expect([label.textBox!.y < 0, widestLabel(label) <= 80]).toEqual([true, true])
  }
})

test.each([
  ['above', 1, [0, 1]],
  ['below', 1, [0, -1]],
  ['beside', BOTTOM, [1, 0]],
])('a label that people put %s their line grows away from it', (_, site, [across, down]) => {
  const drawing = open()
  drawing.apply(
    shape(1, [0, 0]),
    shape(2, site === 1 ? [500, 0] : [0, 500]),
    line(3, [1, site], [2, site === 1 ? 3 : 0]),
  )
  const [x, y] = site === 1 ? [300, 25] : [50, 275]
  const place = { x: x + 30 * across!, y: y - 16 * down! }
  // The second action replaces the changes of the helper, so its empty text is never written and
  // only the place is set.
  drawing.apply(write(3, 'later'), { ...write(3, ''), changes: { textBox: place } })
  // Measures the edge that faces the line. Above it, one row centred at y 9 ends at 20.6; three
  // rows, 61.6 high, would reach 39.8 and cross the line at 25, so the centre has to move up by
  // 19.2.
  const edges = ['later', 'later\nor after\nthe summer holidays'].map((text) => {
    drawing.apply(write(3, text))
    const label = find(drawing.page, 3)
    const box = labelBox(label, placeOf(label))
    return Math.round(across ? box.x : down! > 0 ? box.y + box.height : box.y)
  })
  expect(edges[1]).toBe(edges[0])
})

test('a label goes beside an upright line as soon as that is too short for it, though its steps don’t stand exactly in line', () => {
  const drawing = open()
  const lane = { shapeType: 'crossFunctionalSwimlane' }
  drawing.apply(shape(7, [-400, -150, 1000, 150], lane), shape(8, [-400, 0, 1000, 150], lane))
  // The centres are at x 69 and 69.5. That lean of half a pixel is below the limit of 1, so the
  // line still counts as upright and gets places beside it.
  drawing.apply(shape(1, [0, -130, 138, 100]), shape(2, [10, 30, 119, 80]), line(3, [1, BOTTOM], [2, 0]))
  drawing.apply(write(3, 'no'))
  const isBeside = () => Math.abs(placeOf(find(drawing.page, 3)).x - 69) > 20
  // Shape 1 comes down one pixel a round, shortening the line from 60 to 27. Rounds with the label
  // on the line give an empty array, which flat removes, so the result must be all lengths from 38
  // down, without a gap.
  const lengths = Array.from({ length: 34 }, (_, moved) => {
    if (moved) drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['n1'], dx: 0, dy: 1 })
    return isBeside() ? 60 - moved : []
  }).flat()
  expect(lengths).toEqual(Array.from({ length: 12 }, (_, i) => 38 - i))
})

test('a label keeps clear of a name that is higher than its room below a shape', () => {
  const drawing = open()
  const name = {
    text: 'Kitchen',
    textMargins: { left: -27, right: -24, top: 78, bottom: -19 },
    verticalAlignment: 'top',
  }
  drawing.apply(shape(1, [0, 0, 86, 68], name as object), shape(2, [0, 129, 86, 68]), line(3, [1, 1], [2, 1]))
  drawing.apply(write(3, 'medicines every day'))
  const label = find(drawing.page, 3)
  // The name's room runs from 78 to 87, only 9 px, but a row needs 19.2. Aligned to the top it
  // spills downwards to 97.2, and the label must start below that, not merely below the room.
  expect(labelBox(label, placeOf(label)).y).toBeGreaterThan(78 + 19)
})
