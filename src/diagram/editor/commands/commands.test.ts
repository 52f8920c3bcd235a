/*
 * Checks the editor's commands and their helpers on small pages built by hand. Most helpers are
 * plain functions that take shapes and a page, so their results are compared directly with
 * coordinates or colours. Where a command needs an editor, the test casts an object with just the
 * parts in use to `DiagramEditor` and passes a mock as `run`; the actions are then read from the
 * mock's last call and are not applied to the page. The tests of undo and redo use a real
 * selection on a ref of pages that they replace by hand. Shape ids come from one counter for the
 * whole run, so expectations refer to the shapes themselves and not to fixed ids.
 */
import { expect, test, vi } from 'vitest'
import { computed, ref, shallowRef } from 'vue'
import {
  type Point,
  shapeFromPreset,
  type VsdxAction,
  type VsdxElement,
  type VsdxElementChanges,
  type VsdxPage,
  type VsdxShape,
  type VsdxTextFormat,
} from '../../model'
import type { DrawingBinding } from '../drawing-binding'
import { useDrawingSelection } from '../drawing-selection'
import type { DiagramEditor } from '../editor-context'
import { buildCommentSubmission } from '@/ui/canvas'
import { VSDX_BUILT_IN_THEMES } from './built-in-themes'
import { connectorBetween, connectorFromGesture } from './connectors'
import { parseVsdxCsv } from './csv'
import { changeShape, patchSelection, patchTextFormat, selectedLength } from './formats'
import { applyShapeStyle, shapeStyles } from './shape-styles'
import { nearestConnectionSite, nearestSide } from './glue'
import { freeMiddle, placeAmongOthers, uncoveringPlace } from './free-place'
import { inRoomOf } from './layout-room'
import { typedMember } from './letters'
import { lineEndMaskImage, parseLineEnd } from './line-ends'
import { moveAlongSide } from './pages'
import { addConnectedProcess, quickAddNode, quickAddPosition } from './quick-add'
import { applyDataGraphic, externalDataActions, shapeWithData } from './shape-data'
import { takeStep } from './steps'
import { stepOnLane } from './steps-on-lanes'
import { deeperLaneActions, laneAfter } from '../stage/lanes'
import { linesToSubprocess, subprocessShapePosition } from './subprocess'
import { recolour, repaint, variantColors } from './themes'

/**
 * Counts on through all tests and is not reset, so two shapes get the same id only where a test
 * copies one or sets it.
 */
let made = 0
/**
 * `more` is spread last and can replace anything, also `sourceShapeId`. The `id` then still has
 * the number of the counter, so the two may differ.
 */
const shape = (x: number, y: number, width = 100, height = 60, more: Partial<VsdxShape> = {}): VsdxShape => {
  const sourceShapeId = ++made
  const id = `shape-${sourceShapeId}`
  return { id, sourceShapeId, kind: 'shape', shapeType: 'rect', x, y, width, height, zIndex: 0, ...more }
}
/**
 * The page id is 0 throughout, which the expected actions rely on; tests with several pages set
 * ids of their own.
 */
const pageOf = (elements: readonly VsdxElement[], width = 1000, height = 800): VsdxPage => ({
  id: 0,
  name: 'Page',
  width,
  height,
  elements,
})

// The source covers 100 to 200 across and the gap is 80, hence x 280. A shape at 277 is near
// enough for the new one to line up with it. If 280, 100 is taken, the next place is 100 lower,
// which is the height of 60 and a gap of 40. With that taken too, 100 higher would be y 0, but the
// place is kept 20 from the edge.
test.each([
  ['beside the source', [], { x: 280, y: 100 }],
  ['in line with what nearly is', [[277, 400]], { x: 277, y: 100 }],
  ['in the next lane when something is there', [[280, 100]], { x: 280, y: 200 }],
  [
    'then on the other side, inside the page',
    [
      [280, 100],
      [280, 200],
    ],
    { x: 280, y: 20 },
  ],
] as const)('a quickly added shape stands %s', (_name, others, place) => {
  const source = shape(100, 100)
  const page = pageOf([source, ...others.map(([x, y]) => shape(x, y))])
  expect(quickAddPosition(source, page, 'right')).toEqual(place)
})

// The team stands 140 apart, 100 for a shape and 40 between them, so the next place is 340 + 140 =
// 480. That shape would end at 580 on a page 500 wide, which is allowed only if the page grows.
// Otherwise x has to be below 400 for the shape to fit.
test('a row of people below their manager goes on past the edge of a page that grows', () => {
  const manager = shape(200, 20)
  const team = [60, 200, 340].map((x) => shape(x, 160))
  // Connectors name their ends by `sourceShapeId`, not by `id`. They make the three shapes members
  // of the manager's team and not just shapes nearby.
  const lines = team.map(({ sourceShapeId }) => ({
    ...shape(0, 0),
    kind: 'connector',
    fromShapeId: manager.sourceShapeId,
    toShapeId: sourceShapeId,
  }))
  const page = pageOf([manager, ...team, ...(lines as unknown as VsdxElement[])], 500)
  const placeOn = (growsPage: boolean) => quickAddPosition(manager, page, 'down', manager, growsPage)
  expect(placeOn(true)).toEqual({ x: 480, y: 160 })
  expect(placeOn(false).x).toBeLessThan(400)
})

// The margins put the name below the figure, from 720 to 750. The usual place below would be 680 +
// 40 + 80 = 800, the very end of the page. At y 740 the new person still fits, but at the same x
// it would cover that name, so x has to change.
test('at the end of a page the next person stands beside the name of the one before, not on it', () => {
  const person = shape(100, 680, 60, 40, { text: 'Ada', textMargins: { top: 40, bottom: -30 } })
  const { x, y } = quickAddPosition(person, pageOf([person]), 'down')
  expect([x !== 100, y]).toEqual([true, 740])
})

// The phase line is 8 wide, while its name reaches 60 past it on both sides, from 46 to 174, and
// stands above the line. If that width counted for the whole height, the source at 150 would have
// no free place straight below. It does get one, at 100 + 60 + 80 = 240.
test('a quickly added shape stays in line beside a line between phases with a long name', () => {
  const source = shape(150, 100)
  const geometry = { width: 8, height: 700, paths: [{ d: 'M 4 0 V 700', noFill: true }] }
  const textMargins = { top: -30, bottom: 700, left: -60, right: -60 }
  const phase = shape(106, 40, 8, 700, { geometry, text: 'Order placed', textMargins })
  expect(quickAddPosition(source, pageOf([phase, source]), 'down')).toEqual({ x: 150, y: 240 })
  // However close to it the source stands.
  const close = { ...source, x: 120 }
  expect(quickAddPosition(close, pageOf([phase, close]), 'down')).toEqual({ x: 120, y: 240 })
})

// The title has one member as large as the page and one at 280, 100. Only the small one is in the
// way, so the new shape goes to the next lane at y 200.
test('a quickly added shape makes way for the members of a title that lies under the whole page, not for all of it', () => {
  const source = shape(100, 100)
  const title = shape(0, 0, 1000, 800, { children: [shape(0, 0, 1000, 800), shape(280, 100)] })
  expect(quickAddPosition(source, pageOf([title, source]), 'right')).toEqual({ x: 280, y: 200 })
})

// Each step is 60 high and followed by a gap of 48, so y grows by 108. After 694 the next would
// start at 802, past the page height of 800. A new column then begins at the first y, and at x 450
// + 100 + 48 = 598.
test('shapes that are chosen one after the other stand below one another, and beside them where the page ends', () => {
  const steps: VsdxShape[] = []
  for (let count = 0; count < 5; count++) {
    const step = shape(450, 370)
    steps.push({ ...step, ...placeAmongOthers(step, pageOf(steps)) })
  }
  expect(steps.map(({ x, y }) => [x, y])).toEqual([
    [450, 370],
    [450, 478],
    [450, 586],
    [450, 694],
    [598, 370],
  ])
  // A shape that fills the page is a background, and what is placed on it doesn't have to avoid
  // it.
  const ground = shape(0, 0, 1000, 800)
  expect(placeAmongOthers(shape(450, 370), pageOf([ground]))).toMatchObject({ x: 450, y: 370 })
})

// The two steps cover 100 to 340 across and 100 to 160 down. The second obstacle starts at y 120,
// so they move up to 40 and end at 100, 20 above it. The frame of the last case surrounds them
// completely and therefore isn't an obstacle.
test.each([
  ['where they were', [400, 400, 100, 60], { x: 100, y: 100 }],
  ['above what stands there', [150, 120, 100, 60], { x: 100, y: 40 }],
  ['where they were on a frame', [20, 20, 900, 700], { x: 100, y: 100 }],
] as const)('steps from another page stand %s', (_name, [x, y, width, height], place) => {
  const steps = [shape(100, 100), shape(240, 100)]
  const { x: left, y: top } = uncoveringPlace(
    steps,
    { x: 100, y: 100, width: 240, height: 60 },
    pageOf([shape(x, y, width, height)]),
  )
  expect({ x: left, y: top }).toEqual(place)
})

// The line at x 130 crosses the shape, which moves to 160, 30 past the line. On a page 200 wide it
// would then end at 260, so it stays at 100 and lies on the line.
test('steps from another page stand beside the lines there, but on one of them rather than below a full page', () => {
  const path = 'M 130 0 L 130 800'
  const line = { ...shape(130, 0, 0, 800), kind: 'connector', connectorType: 'elbow', path } as VsdxElement
  const placed = (width: number) => uncoveringPlace([shape(100, 100)], shape(100, 100), pageOf([line], width)).x
  expect([placed(1000), placed(200)]).toEqual([160, 100])
})

// The small picture ends at y 190 and the shape goes 30 below it, to 220. The picture that fills
// the page is treated as ground, so the shape keeps its y of 100.
test('what comes from elsewhere hides no picture, but stands on one that fills the page', () => {
  const picture = (x: number, y: number, width: number, height: number) =>
    ({ ...shape(x, y, width, height), kind: 'image', src: 'a' }) as VsdxElement
  const [small, ground] = [picture(90, 90, 200, 100), picture(0, 0, 1000, 800)]
  const placed = (one: VsdxElement) => uncoveringPlace([shape(100, 100)], shape(100, 100), pageOf([one]))
  expect([placed(small).y, placed(ground).y]).toEqual([220, 100])
})

// Without a fill the border hides nothing, so it keeps its place although a shape lies inside it.
test('a border from another page comes around what is there', () => {
  const border = shape(20, 20, 900, 700, { fill: 'none' })
  expect(uncoveringPlace([border], border, pageOf([shape(100, 100, 100, 60)]))).toEqual(border)
})

// In shapes with text slots the name is in the first slot. The new person takes a copy in which
// that slot is replaced and the second one is kept, and gets no `text` besides, which would be a
// second name.
test('a person added beside another one of an organisation chart has the new name in its place', () => {
  const slot = (id: string, text: string) => ({ id, x: 0, y: 0, width: 50, height: 20, text })
  const geometry = { width: 100, height: 60, paths: [], textSlots: [slot('1', 'Ann'), slot('2', 'Chair')] }
  const source = shape(100, 100, 100, 60, { geometry })
  const [node, line] = [
    { id: 'new', sourceShapeId: 90 },
    { id: 'line', sourceShapeId: 91 },
  ]
  const added = quickAddNode({ page: pageOf([source]), source, direction: 'down', node, line, text: 'New' }).node
  expect(added).toMatchObject({ geometry: { textSlots: [{ text: 'New' }, { text: 'Chair' }] } })
  expect(added).not.toHaveProperty('text')
})

// Both the list and the lane cover the wanted place. Neither counts as an obstacle, so the result
// is the same as on an empty page.
test('the list of its lanes is in the way of no quickly added shape', () => {
  const list = shape(20, 20, 900, 600, { shapeType: 'Swimlane List', semanticRole: 'list' })
  const lane = shape(20, 20, 900, 300, { shapeType: 'Swimlane', semanticRole: 'container' })
  const step = shape(100, 100, 100, 60)
  expect(quickAddPosition(step, pageOf([list, lane, step]), 'right')).toEqual({ x: 280, y: 100 })
})

// The lanes are 200 high and start at 20, 220 and 420. For the step at y 130 the next place down
// would be 230, beyond the border at 220, so it goes up to 30. A step that ends at 910 has no room
// to the right in a lane that ends at 920. Its follower goes to the lane below, 20 from the top
// and 20 from the right end.
test('a quickly added shape stays on the swimlane of its source', () => {
  const source = shape(100, 100)
  const lanes = [20, 220, 420].map((y) => shape(20, y, 900, 200, { shapeType: 'crossFunctionalSwimlane' }))
  expect(quickAddPosition(source, pageOf([...lanes, source]), 'right')).toEqual({ x: 280, y: 100 })
  const low = shape(100, 130)
  const page = pageOf([...lanes, low, shape(280, 130)])
  expect(quickAddPosition(low, page, 'right')).toEqual({ x: 280, y: 30 })
  const last = shape(810, 100)
  expect(quickAddPosition(last, pageOf([...lanes, last]), 'right')).toEqual({ x: 800, y: 240 })
  // Between two steps, or close below the next one, rather than behind all the others.
  const [first, near, far] = [100, 280, 385].map((x) => shape(x, 295, 100, 50)) as [VsdxShape, VsdxShape, VsdxShape]
  // The free space runs from 200 to 385. A shape 100 wide at 260 leaves 60 before it for the line
  // and 25 after it.
  expect(quickAddPosition(first, pageOf([...lanes, first, far]), 'right')).toEqual({ x: 260, y: 295 })
  // Here the next step begins at 280, which leaves no room between the two. The new one goes 20
  // below that step, at 295 + 50 + 20 = 365, and ends at 415, still inside the lane border at 420.
  expect(quickAddPosition(first, pageOf([...lanes, first, near]), 'right')).toEqual({ x: 280, y: 365 })
  // On the next lane beside the step that is there, not between the two across the border.
  const below = shape(100, 480, 100, 50)
  expect(quickAddPosition(first, pageOf([...lanes, first, below]), 'down')).toEqual({ x: 240, y: 425 })
})

// Adds forty shapes one after the other to a small page. Source and direction follow from the step
// number, so a failure can be repeated exactly.
test('a quickly added shape never lies on others, however crowded the page is', () => {
  const lanes = [20, 220].map((y) => shape(20, y, 900, 200, { shapeType: 'crossFunctionalSwimlane' }))
  const crowd: VsdxElement[] = [shape(60, 85, 100, 70)]
  // The comparisons are strict, so shapes that merely share an edge count as free of each other.
  // The size of 100 by 70 has to match the shapes that are pushed below.
  const isTouchingAny = ({ x, y }: Point) =>
    crowd.some((one) => x < one.x + one.width && one.x < x + 100 && y < one.y + one.height && one.y < y + 70)
  const added = Array.from({ length: 40 }, (_, step) => {
    const direction = (['right', 'down', 'left', 'up'] as const)[(step * 7) % 4]!
    const place = quickAddPosition(crowd[(step * 5) % crowd.length]!, pageOf([...lanes, ...crowd], 940, 440), direction)
    // Has to be worked out before the push, as the new shape would otherwise be found lying on
    // itself.
    const isFree = !isTouchingAny(place)
    crowd.push(shape(place.x, place.y, 100, 70))
    return isFree
  })
  expect(added).not.toContain(false)
  // Behind the next step of its own lane, with room for a label.
  const [first, second] = [shape(60, 60, 100, 110), shape(240, 60, 100, 110)]
  // The next step ends at 340, so the new one stands at 420. Shapes 110 high leave no room for a
  // second row in a lane of 200.
  expect(quickAddPosition(first, pageOf([...lanes, first, second]), 'right')).toEqual({ x: 420, y: 60 })
})

// The source is 108 high and its lane 105, so it hangs over both borders. That must not keep it
// from getting a neighbour in the same row, at 80 + 144 + 80 = 304.
test('a shape that is higher than its swimlane gets the next one beside it or on the next lane, which makes room', () => {
  const textMargins = { top: 0, bottom: 0, left: 0, right: 860 }
  const lane = (y: number, height = 105) =>
    shape(20, y, 900, height, { shapeType: 'crossFunctionalSwimlane', textMargins })
  const lanes = [lane(120), lane(225), lane(330)]
  const source = shape(80, 118, 144, 108)
  const page = pageOf([...lanes, source])
  expect(quickAddPosition(source, page, 'right')).toEqual({ x: 304, y: 118 })
  // Looks for the lane itself, compared by identity. From the last lane there is none further
  // down, so the same lane comes back and is the one to be made deeper.
  const next = laneAfter(page, source, 'down')!
  expect(next).toBe(lanes[1])
  // Below a step on the last one, that lane becomes deeper.
  const low = shape(80, 335)
  expect(laneAfter(pageOf([...lanes, low]), low, 'down')).toBe(lanes[2])
  expect(deeperLaneActions(page, lanes[2]!, 'down', low, 145)).toMatchObject([{ changes: { height: 237 } }])
  // The lane needs 108 for the shape and 32 above and below it, which makes 172. That is 67 more
  // than its 105, and the lane underneath moves down by those 67.
  expect(deeperLaneActions(page, next, 'down', source)).toMatchObject([
    { elementId: next.id, changes: { height: 172 } },
    { elementIds: [lanes[2]!.id], dy: 67 },
  ])
  // The page as it is after those actions: the lane starts at 225 and ends at 397, where the last
  // one now begins. The shape then stands at 225 + 32 = 257.
  const roomy = pageOf([lanes[0]!, { ...next, height: 172 }, lane(397), source])
  expect(quickAddPosition(source, roomy, 'down')).toEqual({ x: 80, y: 257 })
})

// The lane ends at 920. From x 600 the new shape covers 780 to 880 and the lane stays as it is, so
// the result has no width. From 690 it covers 870 to 970, and the lane gets a width of 970, which
// ends at 990, 20 past the shape.
test('a swimlane gets longer where a quickly added shape would have no room for a label', () => {
  const textMargins = { top: 0, bottom: 0, left: 0, right: 860 }
  const lane = shape(20, 20, 900, 200, { shapeType: 'crossFunctionalSwimlane', textMargins })
  const added = (x: number) => {
    const run = vi.fn()
    const source = shape(x, 90)
    const identity = { id: 'new', sourceShapeId: -1 }
    // Holds the parts of an editor that this command needs. Both new elements get the same
    // identity, which does no harm because only positions and widths are compared.
    addConnectedProcess({
      page: ref(pageOf([lane, source], 940)),
      isReadOnly: ref(false),
      selection: { elements: ref([source]) },
      view: { autoSizePage: ref(true) },
      i18n: ref({ t: String }),
      nextIdentity: () => identity,
      run,
    } as unknown as DiagramEditor)
    const actions: VsdxAction[] = run.mock.lastCall![0]
    // Collects the widths of updated elements. An empty list means that no element was updated.
    const width = actions.flatMap((one) => (one.type === 'element.update' ? [one.changes.width] : []))
    return [...width, actions.flatMap((one) => (one.type === 'element.add' ? [one.element.x] : []))[0]]
  }
  expect([added(600), added(690)]).toEqual([[780], [970, 870]])
})

// The lanes stand side by side here, each 150 wide with its name in the upper 40. The next one
// runs from 170 to 320, so a shape of 100 stands in its middle at 195, not at the usual distance
// of 80, which would be 225.
test('a quickly added shape that leaves its swimlane stands in the middle of the next one', () => {
  const textMargins = { top: 0, bottom: 560, left: 0, right: 0 }
  const lane = (x: number) => shape(x, 20, 150, 600, { shapeType: 'crossFunctionalSwimlane', textMargins })
  const source = shape(45, 100)
  expect(quickAddPosition(source, pageOf([lane(20), lane(170), lane(320), source]), 'right')).toEqual({
    x: 195,
    y: 100,
  })
  // The step's own lane begins 5 before it and ends at 150 for a step at 5. The other elements
  // vary how the next lane lies to it.
  const placeAfter = (left: number, ...others: VsdxElement[]) => {
    const step = shape(left, 100)
    return quickAddPosition(step, pageOf([lane(left - 5), ...others, step]), 'right')
  }
  // Right behind the border, and a little beside the middle.
  expect(placeAfter(5, lane(182))).toEqual({ x: 207, y: 100 })
  // This lane is 250 wide from 150, so its middle is 275 and the shape starts at 225.
  expect(placeAfter(5, shape(150, 20, 250, 600, { shapeType: 'crossFunctionalSwimlane', textMargins }))).toEqual({
    x: 225,
    y: 100,
  })
  // In one row with the steps that are there.
  expect(placeAfter(5, lane(165), shape(180, 400))).toEqual({ x: 180, y: 100 })
})

// Sides are numbered clockwise from the top, so the line leaves at 1 on the right and arrives at 3
// on the left. The source's second connection point lies at 0.4 of its height, so the line starts
// at y 100 + 24 = 124 and not at the middle, 130.
test('a quickly added shape is connected from side to side, by connection points where there are some', () => {
  const source = shape(100, 100, 100, 60, {
    connectionPoints: [
      { x: 0.5, y: 1 },
      { x: 1, y: 0.4 },
    ],
    fill: '#123456',
    // Attributes can be put into the next class as well.
    semanticRole: 'list',
  })
  // The caller provides both identities. The connector refers to the new node by its
  // `sourceShapeId`, here -1.
  const identities = { node: { id: 'a', sourceShapeId: -1 }, line: { id: 'b', sourceShapeId: -2 } }
  const { node, connector } = quickAddNode({
    page: pageOf([source]),
    source,
    direction: 'right',
    text: 'New',
    ...identities,
  })
  expect(node).toMatchObject({ id: 'a', x: 280, y: 100, text: 'New', fill: '#123456', semanticRole: 'list' })
  expect(connector).toMatchObject({ x: 200, y: 124, fromConnectionSite: 1, fromConnectionPointIndex: 1, toShapeId: -1 })
  expect(connector.toConnectionSite).toBe(3)

  const look = { stroke: '#111111', strokeWidth: 2, textFormat: { fontSizePt: 8 } }
  // The look of an existing line is taken over whether or not that line has a label.
  for (const text of ['yes', undefined]) {
    const known = { ...connector, ...look, text }
    const next = quickAddNode({ page: pageOf([source, known]), source, direction: 'down', text: '', ...identities })
    expect(next.connector).toMatchObject(look)
  }
})

const PAINT = { fill: '#00aa00', stroke: '#123456' }
// The group is 100 wide at x 100. Members without text are copied as a whole. If one has a text, a
// single box of its size is made and centred below the group, at 100 + (100 - 50) / 2 = 125. If no
// member shows a paint, the default colours are used.
test.each([
  [
    'is a copy of all its members when they are a picture',
    [PAINT],
    { x: 100, children: [{}, { ...PAINT, y: 240 }] },
    PAINT.stroke,
  ],
  [
    'is as the first box with a name',
    [PAINT, { ...PAINT, text: 'Start' }],
    { ...PAINT, x: 125, width: 50 },
    PAINT.stroke,
  ],
  ['has the usual colours when it shows none', [], { fill: '#D9EAF7', width: 100 }, '#4472C4'],
])('a shape that is quickly added beside a group %s', (_name, members, expected, stroke) => {
  const unpainted = { fill: 'none', stroke: 'none' }
  // An unpainted member comes first in all three cases, so taking the look of the first child
  // would not be enough.
  const children = [unpainted, ...members].map((more) => shape(100, 100, 50, 60, more))
  const source = shape(100, 100, 100, 60, { ...unpainted, children })
  const identities = { node: { id: 'a', sourceShapeId: -1 }, line: { id: 'b', sourceShapeId: -2 } }
  const added = quickAddNode({ page: pageOf([source]), source, direction: 'down', text: 'New', ...identities })
  expect(added).toMatchObject({ node: { ...expected, y: 240 }, connector: { stroke } })
})

// The device itself has a height of 0 at y 160, and its picture is a child above it, from 100 to
// 160. The child has to move by the same 180 as its parent, or the picture would stay behind.
test('a device that is quickly added has the picture of the one before, though both are lines for the file', () => {
  const source = shape(100, 160, 100, 0, { children: [shape(100, 100, 100, 60, {})] })
  const identities = { node: { id: 'a', sourceShapeId: -1 }, line: { id: 'b', sourceShapeId: -2 } }
  const { node } = quickAddNode({ page: pageOf([source]), source, direction: 'right', text: 'New', ...identities })
  expect(node).toMatchObject({ id: 'a', x: 280, y: 160, children: [{ x: 280, y: 100, width: 100, height: 60 }] })
})

// Widths of 100 and 100.01 count as equal, so tiny differences don't empty the field. Heights of
// 60 and 90 differ, which gives `undefined`.
test('sizes are shown only while all selected shapes have them', () => {
  const selection = { elements: ref([shape(0, 0, 100, 60), shape(0, 90, 100.01, 90)]) }
  const editor = { selection } as unknown as DiagramEditor
  expect([selectedLength(editor, 'width'), selectedLength(editor, 'height')]).toEqual([100, undefined])
})

// A line takes the shape's colour only if it can be seen on white paper: no line, a missing one
// and nearly white all lead to the default blue.
test.each([
  ['#000000', '#000000'],
  ['none', '#4472C4'],
  ['#feffff', '#4472C4'],
  [undefined, '#4472C4'],
])('a connector drawn from a shape with the line %s is %s', (stroke, colour) => {
  const source = shape(100, 100, 100, 60, { stroke })
  const drawn = { x: 200, y: 130, width: 80, height: 0, fromElementId: source.id }
  // The map further down changes black alone, and the expected label colour is the same for blue
  // lines. So a new connector has black label text from the start, although it has no label yet.
  const line = connectorFromGesture(pageOf([source]), drawn, { id: 'a', sourceShapeId: -1 })
  expect(line.stroke).toBe(colour)
  // Its label comes later, and in the colour of a theme that was chosen meanwhile.
  expect(recolour(line, new Map([['#000000', '#1b2a3a']])).textFormat).toMatchObject({ color: '#1b2a3a' })
})

// The lines on the page start at the other shape, so the source has none of its own to follow. If
// they agree, their colour wins over that of the source. If one differs, the source's own line
// colour decides.
test.each([
  ['as all of them do', ['#000000', '#000000'], '#2255aa', '#000000'],
  ['as its shape does, where one is marked', ['#000000', '#ff0000'], '#2255aa', '#2255aa'],
  ['as all of them do, where its shape shows no line', ['#000000'], 'none', '#000000'],
])('a first connector between boxes with others looks %s', (_, strokes, stroke, colour) => {
  const source = shape(0, 0, 100, 60, { stroke, sourceShapeId: 1 })
  const other = shape(0, 0, 100, 60, { stroke: '#2255aa', sourceShapeId: 2 })
  const lines = strokes.map((one) => ({ kind: 'connector', fromShapeId: 2, stroke: one, endArrow: 13 }) as VsdxElement)
  const drawn = { x: 100, y: 30, width: 80, height: 0, fromElementId: source.id }
  const page = pageOf([source, other, ...lines])
  const line = connectorFromGesture(page, drawn, { id: 'a', sourceShapeId: -1 })
  expect(line).toMatchObject({ stroke: colour, endArrow: 'triangle' })
})

// Where lines run downwards, two or more of the same route set the route for the new one, while a
// mixture or a single line leads to an elbow. For level lines the mixture of two straight ones and
// an elbow gives a straight one.
test.each([
  ['straight', ['straight', 'straight'], 40],
  ['curved', ['curved', 'curved', 'curved'], 40],
  ['elbow', ['straight', 'elbow', 'straight'], 40],
  ['straight', ['straight', 'elbow', 'straight'], 0],
  ['elbow', ['straight'], 40],
] as const)('a new connector runs %s where others run %j, %i pixels down', (expected, routes, height) => {
  const look = { kind: 'connector', stroke: '#000000', width: 80, height }
  const lines = routes.map((connectorType) => ({ ...look, connectorType }) as VsdxElement)
  const drawn = { x: 100, y: 30, width: 80, height: 40 }
  const line = connectorFromGesture(pageOf(lines), drawn, { id: 'a', sourceShapeId: -1 })
  expect(line.connectorType).toBe(expected)
})

// The route that was picked wins over the page's lines for the properties it names. Colour and
// width, which it leaves open, come from the line that is there.
test('a connector from the ribbon looks like the lines of the page, too', () => {
  const other = { kind: 'connector', stroke: '#000000', strokeWidth: 1, endArrow: 4 } as unknown as VsdxElement
  const route = { connectorType: 'elbow', endArrow: 'triangle' } as const
  const line = connectorBetween(pageOf([other]), [], { id: 'a', sourceShapeId: -1 }, route)
  expect(line).toMatchObject({ stroke: '#000000', strokeWidth: 1, endArrow: 'triangle' })
})

// The source's own line has no `endArrow` at all. That counts as having no arrowhead and must not
// be replaced by the default triangle.
test('a line from a shape whose other lines have no arrowheads has none either', () => {
  const source = shape(0, 0, 100, 60, { sourceShapeId: 1 })
  const other = { kind: 'connector', fromShapeId: 1, stroke: '#000000' } as VsdxElement
  const drawn = { x: 100, y: 30, width: 80, height: 0, fromElementId: source.id }
  const line = connectorFromGesture(pageOf([source, other]), drawn, { id: 'a', sourceShapeId: -1 })
  expect(line).toMatchObject({ stroke: '#000000', endArrow: 'none' })
})

// The centre is equally far from all sides, and the tie goes to 0, the top.
test.each([
  [{ x: 0.5, y: 0.5 }, 0],
  [{ x: 0.9, y: 0.5 }, 1],
  [{ x: 0.1, y: 0.5 }, 3],
])('the side nearest to %j is %i', (position, side) => {
  expect(nearestSide(position)).toBe(side)
})

// The position is a fraction of the shape: 0.5, 1 gives 100 + 50 and 100 + 60. In the second part
// the shape's one connection point is on the right, and asking for the top must not lead there.
test('a side without connection points is held in its middle', () => {
  expect(nearestConnectionSite(shape(100, 100), 2)).toEqual({ x: 150, y: 160, position: { x: 0.5, y: 1 } })
  // Its only connection point is where a line leaves to the right.
  const step = shape(100, 100, 100, 60, { connectionPoints: [{ x: 1, y: 0.5 }] })
  expect(nearestConnectionSite(step, 0)).toEqual({ x: 150, y: 100, position: { x: 0.5, y: 0 } })
})

// The new shape is 160 by 70. With an anchor it stands 24 below it at the same x. Without one it
// is centred: (800 - 160) / 2 = 320 and (600 - 70) / 2 = 265. The wall from 200 to 400 covers that
// middle, so it goes to the lower right corner, 12 from both edges.
test('a subprocess stands below its anchor, or wherever there is room', () => {
  const anchor = shape(100, 100, 120, 60)
  expect(subprocessShapePosition(pageOf([anchor], 800, 600), anchor)).toEqual({ x: 100, y: 184 })
  const frame = shape(0, 0, 800, 600)
  expect(subprocessShapePosition(pageOf([frame], 800, 600))).toEqual({ x: 320, y: 265 })
  const wall = shape(0, 200, 800, 200)
  expect(subprocessShapePosition(pageOf([wall], 800, 600))).toEqual({ x: 628, y: 518 })
})

// The two steps that go cover 300 to 600 across, with the middle at 450, 130. A box of 160 by 70
// around it starts at 370, 95. The steps must be passed as gone, as they would otherwise block
// their own place.
test('a subprocess takes the place of its steps, also in their lane, and the lines to them', () => {
  const lane = shape(0, 50, 1000, 160, { shapeType: 'crossFunctionalSwimlane' })
  const [before, step, next, after] = [100, 300, 500, 700].map((x) => shape(x, 100)) as [
    VsdxShape,
    VsdxShape,
    VsdxShape,
    VsdxShape,
  ]
  const [left, right] = [
    { x: 0, y: 0.5 },
    { x: 1, y: 0.5 },
  ]
  // Builds a line from the right side of one step to the left side of another, with the positions
  // as fractions of the shape.
  const line = (id: string, from: VsdxShape, to: VsdxShape) => {
    const ends = { fromShapeId: from.sourceShapeId, toShapeId: to.sourceShapeId }
    const places = { fromConnectionPosition: right, toConnectionPosition: left }
    return { id, kind: 'connector', connectorType: 'elbow', ...ends, ...places } as VsdxElement
  }
  const lines = [line('in', before, step), line('within', step, next), line('out', next, after)]
  const page = pageOf([lane, before, step, next, after, ...lines])
  const gone = [step, next, lines[1]!]
  expect(subprocessShapePosition(page, step, gone)).toEqual({ x: 370, y: 95 })
  // Of steps on two lanes it stands on one.
  const lower = { ...lane, id: 'lower', y: 210 }
  // Together these steps run from y 100 to 310, so the box would be centred at 170 and cross the
  // border at 210. It is moved up to 132 and ends at 202, 8 above the border.
  const both = [step, shape(300, 250)]
  expect(subprocessShapePosition(pageOf([lane, lower, ...both]), step, both)).toEqual({ x: 270, y: 132 })
  const box = shape(370, 95, 160, 70)
  // Just the lines that cross into the removed steps are changed, and each keeps its outer end.
  // The line between the two steps goes with them and gets no action.
  expect(linesToSubprocess(page, gone, box)).toMatchObject([
    { elementId: 'in', changes: { toShapeId: box.sourceShapeId, toConnectionPosition: left } },
    { elementId: 'out', changes: { fromShapeId: box.sourceShapeId, fromConnectionPosition: right } },
  ])
})

// The wanted point 10, 10 is too close to the corner, so both coordinates are raised to 20. The
// preset's label becomes name and text.
test('a placed shape keeps off the upper left edge', () => {
  const preset = { id: 'a', label: 'Start', shapeType: 'ellipse', width: 140, height: 70 }
  const placed = shapeFromPreset(preset, pageOf([]), { id: 'x', sourceShapeId: -1 }, { x: 10, y: 10 })
  expect(placed).toMatchObject({ x: 20, y: 20, name: 'Start', text: 'Start', fill: '#FFFFFF' })
})

// The page shrinks from 1056 to 816, by 240. What ends at 1000 keeps its 56 to the lower edge.
// What starts at 100 would land at -140, so it moves just 28. Content 900 high can't fit into 816
// and stays with its top where it was. What already begins above the page moves the full way.
test.each([
  ['keeps its distance from the lower edge', [300, 1000], -240],
  ['stays on the page', [100, 300], -28],
  ['shows its beginning where it has no room', [100, 1000], 0],
  ['stays beside the page', [-50, 300], -240],
] as const)('what is on a page that gets lower %s', (_name, [top, bottom], way) => {
  expect(Math.round(moveAlongSide(top, bottom, 1056, 816, -240))).toBe(way)
})

// The content ended at 1000, beyond the old edge at 816. The new height of 1056 has room for it,
// so there is no reason to move it.
test('what hung over the edge of a page that was too low stays where it is when the page gets higher', () => {
  expect(moveAlongSide(100, 1000, 816, 1056, 240)).toBe(0)
})

// Names are read without regard to case or outer spaces, and numbers also as text. Numbers outside
// the known range, fractions and unknown names all become 0, the code for no line end.
test.each([
  [' Triangle ', 4],
  ['22', 22],
  [46, 0],
  [4.5, 0],
  ['stealth', 5],
  ['arrow', 0],
  [undefined, 0],
])('the line end %j has the code %i', (value, code) => {
  expect(parseLineEnd(value)).toBe(code)
})

test('an unknown line end looks like none', () => {
  expect(lineEndMaskImage(99)).toBe(lineEndMaskImage(0))
})

test('tables are read with quotes, other separators and the values that they mean', () => {
  // Covers several rules at once: the byte order mark must not become part of the first column
  // name, quoted cells may contain the separator and doubled quotes, and blank lines are skipped.
  // `007` stays text, as a number would lose its zeros, and `no` isn't taken for a boolean.
  const text = '\uFEFFName;Owner;Cost;Done;Part\r\nA;"Ann; ""the"" boss";12.5;TRUE;007\r\n\r\nB;;-3;no;'
  expect(parseVsdxCsv(text)).toEqual({
    columns: ['Name', 'Owner', 'Cost', 'Done', 'Part'],
    rows: [
      { Name: 'A', Owner: 'Ann; "the" boss', Cost: 12.5, Done: true, Part: '007' },
      { Name: 'B', Owner: '', Cost: -3, Done: 'no', Part: '' },
    ],
  })
})

// Variant 0 has no list of its own here, so the theme's `colors` stand for it. Tints follow their
// base colour: 40 % lighter turns 44 into 8F and A5 into C9, and 50 % darker turns 44 into 22 and
// A5 into 53, all in hex.
test('another variant changes the theme’s colours wherever they stand, and nothing else', () => {
  const theme = {
    name: 'Theme',
    colorSchemeName: '',
    colors: { dk1: '000000', accent1: '4472c4' },
    colorVariants: [{ index: 2, colors: ['000000', 'FFFFFF', 'A5A5A5'] }],
  }
  const colors = variantColors({ theme, variant: 0 }, { theme, variant: 2 })
  const page = pageOf([
    shape(0, 0, 9, 9, { fill: '#4472C4', textFormat: { color: '#4472c4' } }),
    shape(0, 0, 9, 9, { fill: 'red' }),
    // Lighter by 40 % and darker by 50 %, as pickers offer them.
    shape(0, 0, 9, 9, { fill: '#8FAADC', stroke: '#223962' }),
  ])
  const next = recolour(page, colors)
  expect(next.elements[0]).toMatchObject({ fill: '#A5A5A5', textFormat: { color: '#A5A5A5' } })
  // An element without a theme colour is returned as the same object, not as an equal copy.
  expect(next.elements[1]).toBe(page.elements[1])
  expect(next.elements[2]).toMatchObject({ fill: '#C9C9C9', stroke: '#535353' })
})

// The light fill becomes a dark one, on which the dark letters could hardly be read, so they turn
// white. Red letters are kept, although the fill changes in the same way.
test('words on a filled shape can be read in another theme', () => {
  const paint = (fill: string, color: string) => shape(0, 0, 9, 9, { fill, textFormat: { color } })
  const colors = new Map([['#d9a441', '#8b3a52']])
  expect(repaint(paint('#D9A441', '#1f1f1f'), colors)).toMatchObject({
    fill: '#8b3a52',
    textFormat: { color: '#FFFFFF' },
  })
  expect(repaint(paint('#D9A441', '#ff0000'), colors)).toMatchObject({ textFormat: { color: '#ff0000' } })
})

// First no member is typed into, so the fill goes to the group itself. After that the change is
// written as a full `children` list, in which the other member has to be present unchanged or it
// would be lost. The name still belongs to the group.
test('while a member of a group is typed into, colours are for it alone, and names for the group', () => {
  const [one, other] = [shape(0, 0), shape(200, 0)]
  const group = shape(0, 0, 300, 60, { children: [one, other] })
  const run = vi.fn()
  const selection = { elements: ref([group]) }
  const editor = { page: ref(pageOf([group])), isReadOnly: ref(false), selection, run } as unknown as DiagramEditor
  const changesBy = (changes: VsdxElementChanges) => {
    patchSelection(editor, changes)
    return run.mock.lastCall![0][0].changes
  }
  expect(changesBy({ fill: 'red' })).toEqual({ fill: 'red' })
  typedMember(editor).value = { elementId: group.id, memberId: other.id }
  expect(changesBy({ fill: 'red' })).toEqual({ children: [one, { ...other, fill: 'red' }] })
  expect(changesBy({ name: 'Team' })).toEqual({ name: 'Team' })
})

// The rows are separate shapes that lie inside the list. A new colour reaches the row without a
// fill, but not the one painted white. Italic stays with the list. The changes hold the merged
// format, so `bold` and the font size survive.
test('the attributes of a class take the colour of its name, those with a paint of their own keep theirs', () => {
  const list = shape(0, 0, 200, 100, { semanticRole: 'list', text: 'Order', textFormat: { bold: true } })
  const row = shape(0, 30, 200, 20, { text: 'total', fill: 'none', textFormat: { fontSizePt: 9 } })
  const painted = shape(0, 60, 200, 20, { text: 'paid', fill: '#FFFFFF' })
  const run = vi.fn()
  const page = ref(pageOf([list, row, painted]))
  const editor = { page, isReadOnly: ref(false), selection: { elements: ref([list]) }, run } as unknown as DiagramEditor
  const textsBy = (changes: VsdxTextFormat) => {
    patchTextFormat(editor, changes)
    return run.mock.lastCall![0].map((action: { changes: VsdxElementChanges }) => action.changes)
  }
  const color = '#FFFFFF'
  expect(textsBy({ color })).toEqual([{ textFormat: { bold: true, color } }, { textFormat: { fontSizePt: 9, color } }])
  expect(textsBy({ italic: true })).toEqual([{ textFormat: { bold: true, italic: true } }])
})

// Both shapes have the same size and text. The transparent one is a text box, and at 24 points its
// text needs several lines in a width of 120, so it grows beyond 60. The one with a visible fill
// gets just the new format.
test('a text box grows with larger letters, a shape that is seen stays as it was made', () => {
  const title = shape(0, 0, 120, 24, { text: 'A call at Northquay', fill: 'transparent', stroke: 'transparent' })
  const run = vi.fn()
  const elements = ref([title, { ...title, id: 'step', fill: '#FFFFFF' }])
  const editor = { page: ref(pageOf(elements.value)), isReadOnly: ref(false), selection: { elements }, run }
  patchTextFormat(editor as unknown as DiagramEditor, { fontSizePt: 24 })
  const [box, step] = run.mock.lastCall![0]
  expect(box.changes.height).toBeGreaterThan(60)
  expect(step.changes).toEqual({ textFormat: { fontSizePt: 24 } })
})

// The top margin of 62 is larger than the height of 60, so the icon's text stands below it on the
// paper. The style's text colour is meant for its fill, so the icon gets fill and line only. The
// other shape has no text yet and still receives the colour.
test('a style colours words that stand on the shape, also later ones, and not those below it', () => {
  const run = vi.fn()
  const step = shape(0, 0)
  const elements = ref([step, { ...step, id: 'icon', textMargins: { left: -24, right: -24, top: 62, bottom: -22 } }])
  const editor = { page: ref(pageOf(elements.value)), isReadOnly: ref(false), selection: { elements }, run }
  // Takes the sixth style by position, so a change in the order of the styles changes what is
  // tested.
  const [, , , , , strong] = shapeStyles(new Map())
  applyShapeStyle(editor as unknown as DiagramEditor, strong!)
  const [filled, icon] = run.mock.lastCall![0]
  expect(filled.changes).toMatchObject({ fill: strong!.fill, textFormat: { color: strong!.text } })
  expect(icon.changes).toEqual({ fill: strong!.fill, stroke: strong!.stroke })
})

// The lane is selected and comes first, but just the step gets an action.
test('lanes that are selected with their steps stay lanes when these get another outline', () => {
  const run = vi.fn()
  const [lane, step] = [shape(0, 0, 400, 100, { shapeType: 'crossFunctionalSwimlane' }), shape(50, 20)]
  const selection = { elements: ref([lane, step]) }
  const page = ref(pageOf([lane, step]))
  changeShape({ page, selection, isReadOnly: ref(false), run } as unknown as DiagramEditor, 'rect', 'Rectangle')
  expect(run.mock.lastCall![0].map((one: { elementId: string }) => one.elementId)).toEqual([step.id])
})

// The field is taken from the first shape that has data, whose value is 5. Applied as it is, it
// would show 5 on both; each shape has to show its own value, and the one without the field gets
// no action.
test('a data graphic shows the own value of each selected shape that has the field', () => {
  const run = vi.fn()
  const minutes = (value: number) => ({
    Minutes: { name: 'Minutes', label: 'Minutes', type: 'number', value } as const,
  })
  const elements = ref([shape(0, 0), ...[5, 9].map((value) => shape(0, 0, 9, 9, { shapeData: minutes(value) }))])
  const editor = { page: ref(pageOf(elements.value)), isReadOnly: ref(false), selection: { elements }, run }
  const { Minutes: field } = shapeWithData(editor as unknown as DiagramEditor)!.shapeData!
  applyDataGraphic(editor as unknown as DiagramEditor, field!, 'bar')
  const shown = (run.mock.lastCall![0] as { changes: VsdxShape }[]).map(({ changes }) => changes.dataGraphic?.value)
  expect(shown).toEqual([5, 9])
})

// Goes through several changes of outline with one editor, replacing selection and page between
// them. The first part is about lines that are attached, the later ones about the height that the
// new outline needs.
test('lines hold on to the outline of a shape that becomes another one', () => {
  const paper = shape(0, 0)
  const held = { fromShapeId: paper.sourceShapeId, fromConnectionPosition: { x: 0.5, y: 1 } }
  const line = { ...shape(50, 60, 0, 90), kind: 'connector', connectorType: 'elbow', ...held } as VsdxElement
  const run = vi.fn()
  const selection = { elements: ref([paper]) }
  const page = ref(pageOf([paper, line]))
  const editor = { page, isReadOnly: ref(false), selection, run } as unknown as DiagramEditor
  // Of a group, nothing would be seen.
  selection.elements.value = [shape(300, 0, 50, 90, { children: [paper], fill: 'none', stroke: 'none' }), paper]
  changeShape(editor, 'flowChartDocument', 'Document')
  // The selected group gets no action, so there are exactly two: one for the shape and one for its
  // line.
  const [changed, moved, ...rest] = run.mock.lastCall![0]
  expect(rest).toEqual([])
  const [top, , bottom] = changed.changes.connectionPoints
  expect(top).toEqual({ x: 0.5, y: 0 })
  // The lower edge of a document is curved, so the bottom point lies at about 0.83 of the height.
  // The line was held at 1 and has to move there, or it would end below the outline.
  expect(bottom.y).toBeCloseTo(0.83)
  expect(moved).toMatchObject({ elementId: line.id, changes: { fromConnectionPosition: bottom } })
  selection.elements.value = [
    shape(0, 100, 144, 54, { text: 'Second check' }),
    shape(0, 0, 144, 108, { text: 'Fine?' }),
  ]
  changeShape(editor, 'flowChartDecision', 'Decision')
  const [flat, high] = run.mock.lastCall![0]
  // The flat shape grows from 54 to 108, the height of the other one. Its middle stays at 127, so
  // y becomes 100 - 27 = 73.
  expect(flat.changes).toMatchObject({ y: 73, height: 108, textMargins: { left: 22, right: 22 } })
  expect(high.changes).not.toHaveProperty('height')
  selection.elements.value = [shape(0, 300, 144, 108, { text: 'Deliver it', shapeType: 'flowChartDecision' })]
  const step = shape(300, 327, 144, 54, { text: 'Tell the customer' })
  const start = shape(0, 200, 144, 60, { text: 'Parcel comes', shapeType: 'flowChartTerminator' })
  // The page has to hold the neighbours, as the height of a new rectangle is taken from the
  // rectangle there, which is 54 high, and not from the start, which is 60. The middle stays at
  // 354, so y is 327.
  page.value = pageOf([...selection.elements.value, start, step])
  changeShape(editor, 'rect', 'Rectangle')
  expect(run.mock.lastCall![0][0].changes).toMatchObject({ y: 327, height: 54 })
  const text = 'Hand over the homework, explain what was new, write the test again'
  selection.elements.value = [{ ...selection.elements.value[0]!, text } as VsdxShape]
  changeShape(editor, 'rect', 'Rectangle')
  // Long text must not be squeezed into the neighbour's 54. A missing height means that the old
  // one of 108 is kept, which is why that number stands in for it.
  expect(run.mock.lastCall![0][0].changes.height ?? 108).toBeGreaterThan(60)
  page.value = pageOf([step])
  selection.elements.value = [shape(0, 300, 144, 108, { text: 'Leave it' }), shape(0, 300, 144, 300)]
  changeShape(editor, 'flowChartTerminator', 'Start / End')
  // The shape of 108 is brought down to the 54 of its neighbour around the same middle. The one of
  // 300 keeps its height.
  const [end, tall] = run.mock.lastCall![0]
  expect(end.changes).toMatchObject({ y: 327, height: 54 })
  expect(tall.changes).not.toHaveProperty('height')
})

// The first colour of a variant is for lines and letters, the second for shapes. Brightness is the
// mean of the three channels: `1B2A3A` gives (27 + 42 + 58) / 3, about 42, well under the limit of
// 80. Comparing the offenders with an empty list shows their names when the test fails.
test('lines and letters can be seen on white paper and on shapes in every look that is offered', () => {
  const brightness = (color: string) =>
    [0, 2, 4].reduce((sum, at) => sum + parseInt(color.slice(at, at + 2), 16), 0) / 3
  const looks = VSDX_BUILT_IN_THEMES.flatMap(({ name, colorVariants }) =>
    colorVariants.map(({ index, colors: [ink = '', surface = ''] }) => ({ look: `${name} ${index}`, ink, surface })),
  )
  expect(looks.filter(({ ink, surface }) => brightness(ink) > 80 || brightness(surface) < 200)).toEqual([])
})

// A comment without a parent begins a thread under its own id. An answer takes the parent's id as
// its thread but keeps its own as the message id.
test('a host hears of answers with their thread', () => {
  const from = { documentId: 'plan', mentions: [], actor: { id: 'ann', name: 'Ann' }, revision: 7, transactionId: 't' }
  const comment = { id: 'c2', author: 'Ann', createdAt: '2026-01-01T00:00:00.000Z', text: 'Yes' }
  const thread = { kind: 'thread', threadId: 'c2', messageId: 'c2', revision: 7, transactionId: 't', text: 'Yes' }
  expect(buildCommentSubmission('vsdx', comment, from)).toMatchObject(thread)
  const reply = buildCommentSubmission('vsdx', { ...comment, parentId: 'c1' }, from)
  expect(reply).toMatchObject({ ...thread, kind: 'reply', threadId: 'c1' })
})

// The step replaces the page of one shape by a page of three. The two that weren't there before
// get selected, and `a`, which stayed, doesn't.
test('shapes that come back are selected', () => {
  const shapes = ['a', 'b', 'c'].map((id) => ({ id })) as unknown as VsdxElement[]
  const before = { ...pageOf([]), elements: shapes }
  const pages = shallowRef<readonly VsdxPage[]>([{ ...before, elements: shapes.slice(0, 1) }])
  const selection = useDrawingSelection({ pages } as Partial<DrawingBinding> as DrawingBinding, () => {})
  selection.openPage(before.id)
  // The change has to happen inside the callback, so that `takeStep` can compare the pages before
  // and after it.
  takeStep({ pages }, selection, () => (pages.value = [before]))
  expect(selection.elementIds.value).toEqual(['b', 'c'])
})

// The order matters: the original is selected first, then the copy is added and selected. When the
// copy is gone, the selection goes back to what was selected before it.
test('a copy that is undone leaves its original selected', () => {
  const [original, copy] = [shape(0, 0), shape(9, 9)]
  const [before, after] = [pageOf([original]), pageOf([original, copy])]
  const pages = shallowRef<readonly VsdxPage[]>([before])
  const selection = useDrawingSelection({ pages } as Partial<DrawingBinding> as DrawingBinding, () => {})
  selection.openPage(before.id)
  selection.select([original.id])
  pages.value = [after]
  selection.select([copy.id])
  takeStep({ pages }, selection, () => (pages.value = [before]))
  expect(selection.elementIds.value).toEqual([original.id])
})

// The first page is open when the third is added. After undoing, the first must be shown again and
// not the second, which is the neighbour of the page that went. Background pages follow the same
// rule.
test.each([{ isBackground: false }, { isBackground: true }])(
  'a new page that is undone leads back to where it was made, and redone it is shown again: %o',
  (kind) => {
    const [first, second, added] = [0, 1, 2].map((id) => ({ ...pageOf([]), id })) as [VsdxPage, VsdxPage, VsdxPage]
    const pages = shallowRef<readonly VsdxPage[]>([first, second])
    const selection = useDrawingSelection({ pages } as Partial<DrawingBinding> as DrawingBinding, () => {})
    selection.openPage(first.id)
    pages.value = [first, second, { ...added, ...kind }]
    selection.openPage(added.id)
    takeStep({ pages }, selection, () => (pages.value = [first, second]))
    expect(selection.page.value?.id).toBe(first.id)
    takeStep({ pages }, selection, () => (pages.value = [first, second, { ...added, ...kind }]))
    expect(selection.page.value?.id).toBe(added.id)
  },
)

// The name in a row is compared with the visible text, in which spaces and line breaks count as
// one space. `Edge` is therefore found although the shape is named `Router.7`, and `Hub`, which
// shows no text, by its name. The row with an empty name matches nothing, so five rows give four
// actions.
test('rows of a list go to the shapes that people see under their names, and keep the kind of their fields', () => {
  const room = { name: 'Room_No', label: 'Room', type: 'string', value: '', format: 'A;B' } as const
  const device = (name: string, text: string) => shape(0, 0, 10, 10, { name, text, shapeData: { Room_No: room } })
  const elements = [
    device('Router', 'Router'),
    device('Router', 'Router \n2'),
    device('Router.7', 'Edge'),
    device('Hub', ''),
  ]
  const names = ['Router', 'Router 2', 'Edge', 'Hub', '']
  // The column is called `Room`, which is the label of the field and not its key `Room_No`. The
  // actions must keep the key, type and format.
  const table = { columns: ['Device', 'Room'], rows: names.map((Device, i) => ({ Device, Room: `A${i}` })) }
  expect(externalDataActions([pageOf(elements)], table)).toEqual(
    elements.map(({ id }, i) => ({
      type: 'shape-data.set',
      pageId: 0,
      elementId: id,
      field: { ...room, value: `A${i}` },
    })),
  )
})

// Title and footer are members of a block as large as the page, and leave 100 to 700 free. In the
// first case all steps move down by 97 and keep their distance of 120. In the second they span too
// much for that, so the outer ones are drawn in to 117 and 624, where the last one ends at 684.
test('a page is laid out between its title and its footer, closer together where it has to be', () => {
  const ground = { geometry: { width: 1, height: 1, paths: [{ d: 'M 0 0 H 1 V 1 H 0 Z' }] }, fill: '#dddddd' }
  const bars = [shape(0, 0, 1000, 100, ground), shape(0, 700, 1000, 100, ground)]
  const block = shape(0, 0, 1000, 800, { children: bars })
  const steps = [200, 300, 400].map((y) => shape(100, y))
  const page = pageOf([block, ...steps])
  const placesFor = (...places: readonly number[]) =>
    inRoomOf(
      [page],
      page,
      steps.map((step, i) => ({ ...step, y: places[i]! })),
    ).map(({ y }) => Math.round(y))
  expect(placesFor(20, 140, 260)).toEqual([117, 237, 357])
  expect(placesFor(20, 370, 720)).toEqual([117, 370, 624])
})

// The turned name takes the first 35 of the lane. The first step stands 20 behind it, at 200 + 35
// + 20 = 255, and in the middle of the lane's height, at 300 + (105 - 54) / 2 = 325.5.
test('steps from the panel go along the chosen lane, which gets long and deep enough for them', () => {
  const textMargins = { left: -35, right: 350, top: 35, bottom: 35 }
  const lane = shape(200, 300, 420, 105, { shapeType: 'crossFunctionalSwimlane', textMargins, textRotation: 270 })
  const next = { ...lane, id: 'next', y: 405 }
  const isChanged = (action: VsdxAction): action is Extract<VsdxAction, { type: 'element.update' }> =>
    action.type === 'element.update'
  const add = (step: VsdxShape, elements: readonly VsdxElement[], follows?: readonly VsdxElement[]) => {
    // Gives the page as it is after the updates, which the helper asks for through `after`. Moves
    // are not applied here, just changes of elements.
    const after = (actions: readonly VsdxAction[]) => {
      const changes = new Map(actions.filter(isChanged).map((one) => [one.elementId, one.changes]))
      return pageOf(elements.map((one) => ({ ...one, ...changes.get(one.id) }) as VsdxElement))
    }
    return stepOnLane({ page: pageOf(elements), step, follows, growsPage: true, after })
  }
  const begin = add(shape(450, 370, 144, 54), [lane, next], [lane])!
  expect(begin).toEqual({ place: { x: 255, y: 325.5 }, room: [] })
  const first = { ...shape(0, 0, 144, 54), ...begin.place }
  // The second step is 108 high and needs 32 above and below, so the lane grows by 67 to 172. The
  // lane underneath moves by 67, and the first step by half of that to stay in the middle. The new
  // one stands 48 behind it, at 255 + 144 + 48 = 447.
  const { place, room } = add(shape(450, 370, 144, 108), [lane, next, first], [first])!
  expect(place).toEqual({ x: 447, y: 332 })
  expect(room).toMatchObject([
    { elementId: lane.id, changes: { height: 172 } },
    { elementIds: ['next'], dy: 67 },
    { elementIds: [first.id], dy: 33.5 },
  ])
  // Dropped there, a small one stays where it was dropped.
  expect(add(shape(260, 310, 144, 54), [lane, next])).toEqual({ place: { x: 260, y: 310 }, room: [] })
  // A shape that lies on no lane and follows nothing gets no place from here.
  expect(add(shape(0, 0), [lane, next])).toBeUndefined()
})

// Both shapes have their middle at the place that would be used: the first at 100, 100 and the
// second at 124, 124. Each taken middle moves the next one on by 24 in both directions.
test('text boxes and shapes that come one after the other don’t hide each other', () => {
  const [first, second] = [shape(50, 70, 100, 60), shape(14, 96, 220, 56)]
  const stage = { visibleMiddle: () => ({ x: 100, y: 100 }) } as DiagramEditor['stage']
  const middle = (...elements: VsdxElement[]) => freeMiddle({ stage, page: computed(() => pageOf(elements)) })
  expect([middle(), middle(first), middle(first, second)]).toEqual([100, 124, 148].map((x) => ({ x, y: x })))
})
