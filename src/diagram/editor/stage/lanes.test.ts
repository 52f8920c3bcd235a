/*
 * Builds small pages of lanes, steps, phases and classes and pins down which actions follow when
 * one of them is moved, copied, added, removed or resized. Nothing carries these actions out, so
 * the expected numbers are offsets and final sizes that follow from the boxes in each page. Where
 * both answers are possible, an empty list means that nothing has to change, and undefined that
 * the call does not apply. A surplus action fails, too, as toMatchObject compares the length of
 * arrays.
 */
import { expect, test } from 'vitest'
import {
  beneathShapes,
  copiesBeneathShapes,
  isOnLaneFloor,
  rowAt,
  type VsdxAction,
  type VsdxElement,
  type VsdxPage,
} from '../../model'
import {
  laneBefore,
  laneBeneath,
  laneBesideActions,
  laneBesideDropped,
  laneCopyActions,
  laneEndActions,
  laneJoinActions,
  laneOrderActions,
  laneWithContents,
  phaseCopyActions,
  phaseWay,
  roomAround,
  rowCopyActions,
  rowGrowthActions,
  laneRemovalActions,
  rowRemovalActions,
  throughLanes,
  withLaneContents,
} from './lanes'

/**
 * Everything starts with zIndex 0, so a test about depth has to set its own.
 */
const shape = (id: string, shapeType: string, x: number, y: number, width: number, height: number) =>
  ({ id, kind: 'shape', shapeType, x, y, width, height, zIndex: 0 }) as VsdxElement

// What stands on a lane is told by place, as no element names its lane. 'tall' runs from 5 to 113,
// over both edges of 'upper', but its middle at 59 lies there; the 3 pixels in 'lower' do not
// count.
test('lanes take along what stands on them', () => {
  const elements = [
    shape('pool', 'CFF Container', 0, 0, 500, 310),
    shape('upper', 'Swimlane', 10, 10, 480, 100),
    shape('lower', 'crossFunctionalSwimlane', 10, 110, 480, 100),
    shape('tall', 'rect', 100, 5, 80, 108),
    shape('below', 'rect', 100, 120, 80, 60),
    { ...shape('line', '', 140, 113, 0, 7), kind: 'connector', connectorType: 'straight' } as VsdxElement,
  ]
  const moved = (id: string) =>
    withLaneContents(
      { elements },
      elements.filter((one) => one.id === id),
    ).map((one) => one.id)
  expect(moved('upper')).toEqual(['upper', 'tall'])
  expect(moved('lower')).toEqual(['lower', 'below', 'line'])
  expect(moved('pool')).toEqual(['pool', 'upper', 'lower', 'tall', 'below', 'line'])
  expect(moved('tall')).toEqual(['tall'])
  // The selection may leave out some of what stands on the lane: 'line' is missing here, and
  // 'lower' is found all the same.
  const laneOf = (...ids: readonly string[]) =>
    laneWithContents(
      { elements },
      elements.filter(({ id }) => ids.includes(id)),
    )?.id
  expect([laneOf('lower', 'below'), laneOf('lower', 'tall'), laneOf('below')]).toEqual(['lower', undefined, undefined])
})

// Frame, lists, lanes and phases lie over one another as separate elements, so lying in a box is
// not enough to belong to it. The line runs from 100 to 120, across the border at 110, and goes
// with the frame but not with 'ward'.
test('lanes of other programs keep their steps through all phases, and their frame grows with them', () => {
  const made = (semanticRole: string, ...box: Parameters<typeof shape>) =>
    ({ ...shape(...box), semanticRole }) as VsdxElement
  const lane = (id: string, x: number) => {
    const name = { ...shape(`${id} name`, 'rect', x, 40, 100, 20), text: id }
    return { ...made('container', id, 'Swimlane (vertical)', x, 40, 100, 400), children: [name] } as VsdxElement
  }
  const elements = [
    made('container', 'frame', 'CFF Container', 10, 10, 200, 430),
    made('list', 'lanes', 'Swimlane List', 10, 40, 200, 400),
    made('list', 'phases', 'Phase List', 10, 60, 200, 380),
    lane('ward', 10),
    lane('lift', 110),
    made('container', 'first', 'Separator (vertical)', 10, 60, 200, 190),
    made('container', 'last', 'Separator (vertical)', 10, 250, 200, 190),
    shape('ring', 'rect', 20, 100, 80, 40),
    shape('bring', 'rect', 20, 300, 80, 40),
    { ...shape('line', '', 100, 320, 20, 0), kind: 'connector', connectorType: 'straight' } as VsdxElement,
  ]
  const page = { id: 0, name: '', width: 800, height: 600, elements }
  const find = (id: string) => elements.find((one) => one.id === id)!
  expect(withLaneContents(page, [find('ward')]).map(({ id }) => id)).toEqual(['ward', 'ring', 'bring'])
  expect(withLaneContents(page, [find('last')])).toEqual([find('last')])
  expect([30, 200].map((y) => isOnLaneFloor(find('ward'), { x: 60, y: 20 + y }, 4))).toEqual([false, true])
  expect(withLaneContents(page, [find('frame')])).toHaveLength(elements.length)
  const wider = ['frame', 'lanes', 'phases', 'first', 'last'].map((elementId) => ({
    elementId,
    changes: { width: 300 },
  }))
  // 'lift' goes from 110 to 210 first, and the copy of 'ward' then lands at 110. All that spans
  // the lanes grows by the 100 pixels of the copy.
  expect(laneCopyActions(page, find('ward'), false)).toMatchObject([
    { type: 'elements.move', elementIds: ['lift'], dx: 100 },
    ...wider,
    { type: 'elements.duplicate', elementIds: ['ward', 'ring', 'bring'], offsetX: 100, offsetY: 0 },
  ])
  // The last phase takes up the 50 pixels, 190 to 240, as it is the one at the lower edge.
  const { actions } = roomAround(page, [find('ward')])!
  expect(actions([{ ...find('ward'), height: 450 }]).slice(-4)).toMatchObject([
    { elementId: 'frame', changes: { y: 10, height: 480 } },
    { elementId: 'lanes', changes: { height: 450 } },
    { elementId: 'phases', changes: { height: 430 } },
    { elementId: 'last', changes: { height: 240 } },
  ])
})

// A device is 0.01 high itself, and its body is a child of 20, so its own box says little about
// its room. 'first' and 'next' span 13 to 93 within the cabinet, while 'beside' starts at 100,
// where the cabinet ends.
test('a cabinet takes along the devices that were put in it', () => {
  const connectionPoints = [0.2, 0.27, 0.34, 0.41].flatMap((y) => [
    { x: 0.1, y },
    { x: 0.9, y },
  ])
  const cabinet = { ...shape('cabinet', 'Cabinet', 0, 0, 100, 300), connectionPoints } as VsdxElement
  const device = (id: string, x: number, y: number, width = 80) =>
    ({ ...shape(id, 'Device', x, y, width, 0.01), children: [shape('', 'rect', x, y, width, 20)] }) as VsdxElement
  const elements = [cabinet, device('first', 13, 64), device('next', 13, 84), device('beside', 100, 64)]
  const movedWith = (place: number) => withLaneContents({ elements }, [elements[place]!]).map(({ id }) => id)
  expect([movedWith(0), movedWith(1)]).toEqual([['cabinet', 'first', 'next'], ['first']])
})

// The copy is shifted by 16, so place alone is ambiguous: the middle of 'row' at 50, 50 lies in
// both classes, and so does that of 'copied row' at 66, 66. The order of the elements settles it,
// and each row goes with the class right before it. With a single class, a row that comes earlier
// is taken as well.
test('a copy that lies on its original takes nothing from it', () => {
  const list = (id: string, x: number) =>
    ({ ...shape(id, 'Class', x, x, 100, 100), semanticRole: 'list' }) as VsdxElement
  const [class1, row1] = [list('class', 0), shape('row', 'rect', 0, 40, 100, 20)]
  const [class2, row2] = [list('copy', 16), shape('copied row', 'rect', 16, 56, 100, 20)]
  const elements = [class1, row1, class2, row2]
  expect(withLaneContents({ elements }, [class2])).toEqual([class2, row2])
  expect(withLaneContents({ elements }, [class1])).toEqual([class1, row1])
  // Drawn around what was there already.
  expect(withLaneContents({ elements: [row1, class1] }, [class1])).toEqual([class1, row1])
})

// The row spans the class from 20 to 120 and follows its x and width; the icon of 10 pixels does
// not. More height alone leads to no action.
test('what a class consists of stays as wide as it', () => {
  const list = { ...shape('class', 'Class', 20, 20, 100, 100), semanticRole: 'list' } as VsdxElement
  const elements = [list, shape('row', 'rect', 20, 50, 100, 20), shape('icon', 'rect', 30, 80, 10, 10)]
  const page = { id: 0, name: '', width: 500, height: 500, elements }
  const { elementIds, actions } = roomAround(page, [list])!
  expect(elementIds).toEqual(['row'])
  expect(actions([{ ...list, x: 10, width: 150 }])).toMatchObject([
    { elementId: 'row', changes: { x: 10, width: 150 } },
  ])
  expect(actions([{ ...list, height: 150 }])).toEqual([])
})

// Rows follow one another without gaps, so what is below shifts by as much as the class changes.
// Copying 'b' makes its 90 into 110, removing 'a' and 'b' pulls 'c' up by 40 and leaves 50, and 35
// instead of 20 for 'b' adds 15 to both.
test('a class makes room for the copy of an attribute and for a longer one, and closes where one goes', () => {
  const list = { ...shape('class', 'Class', 20, 20, 100, 90), semanticRole: 'list' } as VsdxElement
  const row = (id: string, y: number) => shape(id, 'rect', 24, y, 92, 20)
  const elements = [list, row('a', 50), row('b', 70), row('c', 90), shape('apart', 'rect', 20, 150, 100, 20)]
  const page = { id: 0, name: '', width: 500, height: 500, elements }
  expect(rowCopyActions(page, elements[2]!, false)).toMatchObject([
    { elementIds: ['b'], offsetX: 0, offsetY: 20 },
    { elementIds: ['c'], dy: 20 },
    { elementId: 'class', changes: { height: 110 } },
  ])
  expect(rowRemovalActions(page, [elements[1]!, elements[2]!])).toMatchObject([
    { elementIds: ['c'], dy: -40 },
    { elementId: 'class', changes: { height: 50 } },
  ])
  expect(rowGrowthActions(page, elements[2]!, 35, false)).toMatchObject([
    { elementId: 'b', changes: { height: 35 } },
    { elementIds: ['c'], dy: 15 },
    { elementId: 'class', changes: { height: 105 } },
  ])
  expect(rowRemovalActions(page, elements)).toEqual([])
  // The second call runs just when the first gives no result, so this holds for both: neither a
  // class nor a shape outside of one is copied as a row.
  expect(rowCopyActions(page, list, false) ?? rowCopyActions(page, elements[4]!, false)).toBeUndefined()
})

// The text is 420 + 35.7 - 350.7 = 105 long and 105 - 71.4 = 33.6 high, so once turned it covers x
// 0 to 33.6. Thus 20 is on the title, and 417 is within 4 pixels of the edge at 420.
test('on the floor of a lane people choose what stands there; its title and its edges move it', () => {
  const margins = { left: -35.7, right: 350.7, top: 35.7, bottom: 35.7 }
  const lane = { ...shape('lane', 'crossFunctionalSwimlane', 0, 0, 420, 105), textMargins: margins, textRotation: 270 }
  const isFloor = (element: object, x: number, y: number) => isOnLaneFloor(element as VsdxElement, { x, y }, 4)
  expect([200, 20, 417].map((x) => isFloor(lane, x, 50))).toEqual([true, false, false])
  expect(isFloor({ ...lane, textMargins: { left: 4, right: 4 }, textRotation: 0 }, 200, 50)).toBe(false)
  expect(isFloor({ ...lane, shapeType: 'rect' }, 200, 50)).toBe(false)
})

// The step keeps 12 pixels to the edges. It is 40 high, so the lane needs 40 + 24 = 64: with its
// lower edge at 200 it stops at y 136, and the step moves to 148. Sideways the step stays at its
// place, and the lane ends 12 past it, at 142, which is a width of 132 from x 10.
test.each([
  ['by its upper edge', { y: 120, height: 80 }, { y: 120, height: 80, step: 132 }],
  ['by its lower edge', { y: 100, height: 80 }, { y: 100, height: 80, step: 120 }],
  ['too far from above', { y: 170, height: 30 }, { y: 136, height: 64, step: 148 }],
  ['too far from below', { y: 100, height: 30 }, { y: 100, height: 64, step: 112 }],
  ['too short', { width: 60 }, { width: 132, step: 120 }],
])('a lane that is made smaller %s keeps its steps', (_, next, expected) => {
  const lane = (id: string, y: number) => shape(id, 'crossFunctionalSwimlane', 10, y, 480, 100)
  const elements = [lane('a', 0), lane('b', 100), shape('step', 'rect', 100, 120, 30, 40)]
  const page = { id: 0, name: '', width: 500, height: 500, isBackground: false, elements }
  // Starts with what was asked for, because the actions hold just the corrections to it.
  const found = { ...next, step: 120 }
  for (const action of roomAround(page, [elements[1]!])!.actions([{ ...elements[1]!, ...next }])) {
    if (action.type === 'element.update' && action.elementId === 'b') Object.assign(found, action.changes)
    if (action.type === 'elements.move' && action.elementIds.includes('step')) found.step += action.dy
  }
  expect(found).toEqual(expected)
})

// The gap of one pixel before 'c' has to outlast the change: 'c' goes up 51 to 100 and ends at
// 200, and 'b' goes down 101 to 201, so the lanes still end at 251.
test('a lane that is dropped among its neighbours takes its place in their order', () => {
  const lane = (id: string, y: number, height: number) => shape(id, 'crossFunctionalSwimlane', 10, y, 480, height)
  const elements = [
    lane('a', 0, 100),
    lane('b', 100, 50),
    lane('c', 151, 100),
    lane('apart', 400, 100),
    shape('on b', 'rect', 100, 110, 30, 30),
  ]
  const page = { id: 0, name: '', width: 500, height: 500, isBackground: false, elements }
  const drop = (id: string, x: number, y: number) => {
    const actions = laneOrderActions(
      page,
      elements.find((one) => one.id === id)!,
      { x, y },
    )
    return actions?.map((action) => action.type === 'elements.move' && `${action.elementIds.join('+')} ${action.dy}`)
  }
  expect(drop('a', 5, 100)).toEqual(['b+on b -100', 'a 50'])
  expect(drop('c', 0, -60)).toEqual(['c -51', 'b+on b 101'])
  // Past the first one, but still on it.
  expect(drop('b', 0, -130)).toEqual(['b+on b -100', 'a 50'])
  // Not far enough to pass another one, or hardly apart from them: back to their places.
  expect([drop('b', 0, 40), drop('a', 30, 20), drop('c', 0, 30)]).toEqual([[], [], []])
  // Unlike the empty lists above, these drops are no change of order: 'c' mostly leaves the lanes,
  // which end at 251, 'a' lands below or mostly beside them, 'apart' has no neighbour to change
  // places with, and a step is no lane.
  expect(drop('c', 0, 60)).toBeUndefined()
  expect(drop('a', 0, 300)).toBeUndefined()
  expect(drop('a', 400, 100)).toBeUndefined()
  expect(drop('apart', 0, -300)).toBeUndefined()
  expect(drop('on b', 0, 100)).toBeUndefined()
})

// Downwards, the copy lies 100 below 'b'. Upwards, it takes the place of 'b' itself, and 'b' goes
// down with the lanes after it.
test.each([
  ['down', 'copy 0 100, c+on c 100'],
  ['up', 'copy 0 0, b+c+on b+on c 100'],
] as const)(
  'a lane that is added %s of another lies right beside it, and those beyond make room',
  (direction, expected) => {
    const textMargins = { left: -33, right: 413, top: 33, bottom: 33 }
    const lane = (id: string, y: number) =>
      ({ ...shape(id, 'crossFunctionalSwimlane', 10, y, 480, 100), textMargins, textRotation: 270 }) as VsdxElement
    const step = (id: string, y: number) => shape(id, 'rect', 100, y, 30, 30)
    const elements = [lane('a', 0), lane('b', 100), lane('c', 200), step('on b', 110), step('on c', 210)]
    const page = { id: 0, name: '', width: 500, height: 500, isBackground: false, elements }
    const added = { page, direction, identity: { id: 'copy', sourceShapeId: -9 }, text: 'New lane', growsPage: true }
    const actions = laneBesideActions({ ...added, lane: elements[1]! })!
    const steps = actions.flatMap((action) => {
      if (action.type === 'elements.duplicate') return `copy ${action.offsetX} ${action.offsetY}`
      return action.type === 'elements.move' ? `${action.elementIds.toSorted().join('+')} ${action.dy}` : []
    })
    expect(steps.join(', ')).toBe(expected)
    expect(laneBesideActions({ ...added, lane: elements[3]! })).toBeUndefined()
    // The right margin is 413 less the 280 pixels that this lane is shorter, so its title keeps
    // the same band of 34.
    const dropped = lane('new', direction === 'down' ? 140 : 70)
    const apart = { ...dropped, x: 26, y: 16, width: 200, textMargins: { ...textMargins, right: 133 } } as VsdxElement
    const joined = laneJoinActions(
      { ...page, elements: [...elements, apart] },
      apart,
      { x: 0, y: dropped.y - 16 },
      false,
    )
    // Led to 140, its middle at 190 is in the lower half of 'b', and it joins at 16 + 184 = 200.
    // Led to 70, the middle at 120 is in the upper half, and it joins at 16 + 84 = 100.
    expect(joined).toMatchObject([
      { elementIds: ['new'], dx: -16, dy: direction === 'down' ? 184 : 84 },
      { elementId: 'new', changes: { width: 480 } },
      { elementIds: direction === 'down' ? ['c', 'on c'] : ['b', 'c', 'on b', 'on c'], dy: 100 },
    ])
    // The lanes end at 300: let go 8 pixels below, the lane still joins there; 18 pixels below, it
    // stays apart.
    const ledTo = (y: number) =>
      laneJoinActions({ ...page, elements: [...elements, apart] }, apart, { x: 0, y: y - 16 }, false)?.[0]
    expect([ledTo(308), ledTo(318)]).toMatchObject([{ elementIds: ['new'], dy: 284 }, undefined])
    expect(laneJoinActions(page, elements[1]!, { x: 0, y: 30 }, false)).toBeUndefined()
    // The copy comes after the moves, so its offset counts from where 'b' lies by then: led
    // upwards, 'b' has gone to 200, and -100 puts the copy at 100.
    const copied = { elementIds: ['b', 'on b'], offsetX: 0 }
    expect(laneCopyActions(page, elements[1]!, false)).toMatchObject([
      { elementIds: ['c', 'on c'], dy: 100 },
      { ...copied, offsetY: 100 },
    ])
    // Led upwards, it makes room for its copy.
    expect(laneCopyActions(page, elements[1]!, false, { x: 9, y: direction === 'down' ? 90 : -30 })).toMatchObject(
      direction === 'down'
        ? [{ elementIds: ['c', 'on c'] }, { ...copied, offsetY: 100 }]
        : [{ elementIds: ['b', 'c', 'on b', 'on c'] }, { ...copied, offsetY: -100 }],
    )
    // Touching the last lane at 300 is enough here, but 10 pixels of distance are too many.
    // laneBesideDropped accepts those 10, though not 50.
    expect(laneBeneath(page, dropped)).toEqual({ lane: elements[1], direction })
    expect(laneBeneath(page, { ...dropped, y: 300 })).toEqual({ lane: elements[2], direction: 'down' })
    expect(laneBeneath(page, { ...dropped, y: 310 })).toBeUndefined()
    expect(laneBesideDropped(page, { ...dropped, y: 310 })).toEqual({ lane: elements[2], direction: 'down' })
    expect(laneBesideDropped(page, { ...dropped, y: 350 })).toBeUndefined()
    // The lane that is given wins over 'b', on which the dropped one lies. For a step, the last
    // lane is taken instead.
    expect(laneBefore(page, dropped, [elements[0]!])).toEqual({ lane: elements[0], direction: 'down' })
    expect(laneBefore(page, dropped, [elements[3]!])).toEqual({ lane: elements[2], direction: 'down' })
  },
)

// Pushed down by 100, the lane ends at 300 and would fit the page of 310, but its step reaches
// 325. Measuring the lane alone would leave the step past the end of the page.
test('the page has room for steps that hang over the edge of a lane that is pushed down', () => {
  const lane = {
    ...shape('a', 'crossFunctionalSwimlane', 10, 100, 480, 100),
    textMargins: { right: 456 },
  } as VsdxElement
  const page = { id: 0, name: '', width: 500, height: 310, elements: [lane, shape('step', 'rect', 100, 165, 60, 60)] }
  const added = { page, lane, direction: 'up', identity: { id: 'copy', sourceShapeId: -9 }, text: '' } as const
  expect(laneBesideActions({ ...added, growsPage: true })!.at(-1)).toMatchObject({ changes: { height: 406 } })
})

test('lanes close up where one goes with all that stands on it', () => {
  const lane = (id: string, y: number) =>
    ({ ...shape(id, 'Swimlane', 0, y, 480, 100), textMargins: { right: 456 } }) as VsdxElement
  const step = (id: string, y: number) => shape(id, 'rect', 100, y, 30, 30)
  const paths = [{ d: 'M 4 0 V 300', noFill: true }]
  const geometry = { width: 8, height: 300, paths }
  const divider = { ...shape('divider', 'Separator', 300, 0, 8, 300), geometry } as VsdxElement
  const elements = [lane('a', 0), lane('b', 100), lane('c', 200), step('on b', 110), step('on c', 210), divider]
  const page = { id: 0, name: '', width: 500, height: 500, isBackground: false, elements }
  const removing = (...ids: readonly string[]) =>
    laneRemovalActions(
      page,
      page.elements.filter(({ id }) => ids.includes(id)),
    )
  // Elements that are removed themselves get no action, so 'c' moves alone once 'on c' and the
  // divider go, too.
  const closing = { type: 'elements.move', elementIds: ['c', 'on c'], dx: 0, dy: -100 }
  const shorter = { elementId: 'divider', changes: { y: 0, height: 200 } }
  expect(removing('b', 'on b')).toMatchObject([closing, shorter])
  expect(removing('b', 'on b', 'on c', 'divider')).toMatchObject([{ ...closing, elementIds: ['c'] }])
  // Without 'on b' in the list nothing closes up, as 'c' would otherwise come to lie under a step
  // that is not its own.
  expect(removing('b')).toEqual([])
  expect(removing('on b')).toEqual([])
})

// The lane gets the zIndex of the topmost thing that it may cover, not one above it: 1 from
// 'other', or 0 from the backdrop. 'apart' has 3, but lies away from the lane at 600 and does not
// count.
test('a new lane lies on other lanes and on what is behind it, beneath shapes and lines', () => {
  const at = (element: VsdxElement, zIndex: number) => ({ ...element, zIndex })
  const backdrop = at(shape('backdrop', 'rect', 0, 0, 900, 900), 0)
  const other = at(shape('other', 'Swimlane', 10, 10, 480, 100), 1)
  const step = at(shape('step', 'rect', 30, 130, 80, 60), 2)
  const lane = at(shape('lane', 'Swimlane', 10, 110, 480, 100), 3)
  expect(beneathShapes([backdrop, other, step], lane).zIndex).toBe(1)
  expect(beneathShapes([backdrop, step], lane).zIndex).toBe(0)
  expect(beneathShapes([step], lane).zIndex).toBeLessThan(2)
  const apart = at(shape('apart', 'Swimlane', 10, 600, 480, 100), 3)
  expect(beneathShapes([backdrop, step, apart], lane).zIndex).toBe(0)
  expect(beneathShapes([backdrop, other], step)).toBe(step)
  const paths = [{ d: 'M 4 0 V 300', noFill: true }]
  const divider = { ...at(shape('divider', 'Separator', 60, 0, 8, 300), 3), geometry: { width: 8, height: 300, paths } }
  expect(beneathShapes([backdrop, other, step], divider).zIndex).toBe(1)
})

// The lane goes down to 0, so the line at 1 still runs over it, while its own step keeps 9.
// 'above' reaches 10 pixels into the lane, but its middle at 90 is outside and does not hinder
// this.
test('a lane that is copied with its steps lies beneath the lines that run through, but not beneath other steps', () => {
  const at = (element: VsdxElement, zIndex: number) => ({ ...element, zIndex })
  const line = at({ ...shape('line', '', 60, 0, 0, 400), kind: 'connector' } as VsdxElement, 1)
  const elements = [at(shape('other', 'Swimlane', 10, 10, 480, 100), 0), line]
  const copies = [at(shape('lane', 'Swimlane', 10, 110, 480, 100), 9), at(shape('step', 'rect', 100, 130, 80, 60), 9)]
  const heights = (...more: readonly VsdxElement[]) =>
    copiesBeneathShapes([...elements, ...more], copies).map(({ zIndex }) => zIndex)
  expect(heights()).toEqual([0, 9])
  // One that reaches in from above.
  expect(heights(at(shape('above', 'rect', 300, 60, 80, 60), 2))).toEqual([0, 9])
  expect(heights(at(shape('original', 'rect', 110, 140, 80, 60), 2))).toEqual([9, 9])
  // The middle of the title, at 450, is outside the lane, but its child from 180 to 200 lies on it
  // and keeps the lane at 9, as a step would.
  const title = { ...shape('title', 'rect', 0, 0, 300, 900), children: [shape('foot', 'rect', 20, 180, 90, 20)] }
  expect(heights(title as VsdxElement)).toEqual([9, 9])
})

// The neighbour on the side of the moved edge gives way: a lower edge 30 farther down pushes 'c',
// an upper edge 20 farther up pushes 'a'.
test('the others make room for a lane that is resized, with what stands on them, and stay as long as it is', () => {
  const lane = (id: string, y: number) => shape(id, 'crossFunctionalSwimlane', 10, y, 480, 100)
  const elements = [lane('a', 0), lane('b', 100), lane('c', 200), shape('on a', 'rect', 50, 20, 30, 30)]
  elements.push(shape('on c', 'rect', 50, 220, 30, 30), shape('apart', 'rect', 50, 450, 30, 30))
  const page = { id: 0, name: '', width: 500, height: 500, isBackground: false, elements }
  // The order in which lanes are given must not matter: 'b', 'c' and 'a', each 130 high, end up at
  // 130, 260 and 0, and 'on c' goes down 60 with its lane.
  const resized = (next: object, ...others: readonly VsdxElement[]) => {
    const lanes = [elements[1]!, ...others]
    return roomAround(page, lanes)!.actions(lanes.map((one) => ({ ...one, ...next })))
  }
  const move = { type: 'elements.move', pageId: 0, dx: 0 }
  expect(resized({ height: 130 })).toEqual([{ ...move, elementIds: ['c', 'on c'], dy: 30 }])
  expect(resized({ y: 80, height: 120 })).toEqual([{ ...move, elementIds: ['a', 'on a'], dy: -20 }])
  const changes = { x: 10, width: 600 }
  expect(resized({ width: 600 })).toEqual(
    ['a', 'c'].map((elementId) => ({ type: 'element.update', pageId: 0, elementId, changes })),
  )
  // Several at once lie as they did, each with its own.
  expect(resized({ height: 130 }, elements[2]!, elements[0]!)).toEqual([
    { type: 'element.update', pageId: 0, elementId: 'b', changes: { y: 130 } },
    { ...move, elementIds: ['on c'], dy: 60 },
    { type: 'element.update', pageId: 0, elementId: 'c', changes: { y: 260 } },
  ])
  expect(roomAround(page, [elements.at(-1)!])).toBeUndefined()
})

// 'note' starts at 600, to the right of the lanes, yet it moves along with 'legend', as both lie
// below the end of the lanes at 200.
test('what stands below the lanes keeps its distance to them, and makes room when it stands farther away', () => {
  const textMargins = { left: 0, right: 450, top: 0, bottom: 0 }
  const lane = (id: string, y: number) =>
    ({ ...shape(id, 'crossFunctionalSwimlane', 10, y, 480, 100), textMargins }) as VsdxElement
  const [a, b] = [lane('a', 0), lane('b', 100)]
  const wayBelow = (y: number, actionsFor: (page: VsdxPage) => readonly VsdxAction[] | undefined) => {
    const below = [shape('legend', 'rect', 50, y, 80, 30), shape('note', 'rect', 600, y + 50, 80, 30)]
    const page = { id: 0, name: '', width: 700, height: 500, elements: [a, b, ...below] }
    const moves = actionsFor(page)!.flatMap((one) => (one.type === 'elements.move' ? [one] : []))
    const own = moves.find(({ elementIds }) => elementIds.includes('legend'))
    return own && [own.elementIds.join(), own.dy]
  }
  const identity = { id: 'new', sourceShapeId: -9 }
  const added = { lane: b, direction: 'down', identity, text: '', growsPage: false } as const
  const higher = (page: VsdxPage) => roomAround(page, [a])!.actions([{ ...a, height: 130 }])
  expect(wayBelow(220, (page) => laneBesideActions({ ...added, page }))).toEqual(['legend,note', 100])
  expect(wayBelow(220, (page) => laneRemovalActions(page, [b]))).toEqual(['legend,note', -100])
  // The lanes now end at 230. From 220, the legend moves 30 and keeps its distance of 20. From
  // 260, it moves 18, which leaves 278 - 230 = 48. At 300 it has more than that already and stays.
  expect([220, 260, 300].map((y) => wayBelow(y, higher)?.[1])).toEqual([30, 18, undefined])
})

// The lanes end at 500. Moved by 40, the step ends at 520, and the lanes go 20 past it to 540, a
// width of 530 from x 10. Both get longer, whichever one the step is on.
test('lanes get longer for steps that are moved past their end, unless these leave them', () => {
  const lane = (id: string, y: number) => {
    const textMargins = { left: 0, right: 450, top: 0, bottom: 0 }
    return { ...shape(id, 'crossFunctionalSwimlane', 10, y, 490, 100), textMargins } as VsdxElement
  }
  const [a, b, step, note] = [
    lane('a', 0),
    lane('b', 100),
    shape('1', 'rect', 400, 20, 80, 60),
    shape('2', 'rect', 600, 20, 80, 60),
  ]
  const page = { id: 0, name: '', width: 700, height: 500, isBackground: false, elements: [a, b, step, note] }
  const grown = (one: VsdxElement, dx: number, dy = 0, growsPage = true) =>
    laneEndActions(page, [{ ...one, x: one.x + dx, y: one.y + dy }], growsPage).map(
      (action) => action.type === 'element.update' && [action.elementId, action.changes.width],
    )
  const longer = (width: number) => [
    ['a', width],
    ['b', width],
  ]
  expect([grown(step, 40), grown(step, 150), grown(step, 150, 100)]).toEqual([longer(530), longer(640), longer(640)])
  // Nothing gets longer when the step still ends within the lanes, at 490, when it starts 90 past
  // their end, or when it lands below them. The note lies across the end, but did not stand on a
  // lane before.
  expect([grown(step, 10), grown(step, 190), grown(step, 100, 300), grown(note, -120)]).toEqual([[], [], [], []])
  expect([grown(step, 150, 0, false), grown(step, 170, 0, false)]).toEqual([longer(640), longer(660)])
  expect(
    laneEndActions(
      page,
      [a, b, step].map((one) => ({ ...one, x: one.x + 90 })),
      true,
    ),
  ).toEqual([])
})

// The words take the first 200 - 140 = 60 pixels of the line. When it grows to 300, the right
// margin has to grow by the same 100, or the words would get 160 pixels and reach past the first
// lane.
test('the name of a phase stays on the first of upright lanes when another one comes in', () => {
  const lane = (id: string, x: number) => {
    const textMargins = { left: 0, right: 0, top: 0, bottom: 370 }
    return { ...shape(id, 'crossFunctionalSwimlaneVertical', x, 0, 100, 400), textMargins } as VsdxElement
  }
  const geometry = { width: 100, height: 100, paths: [{ d: 'M 0 50 H 100', noFill: true }] }
  const words = { textMargins: { left: 0, right: 140, top: -20, bottom: 8 }, geometry }
  const line = { ...shape('phase', 'crossFunctionalSeparatorVertical', 0, 200, 200, 8), ...words } as VsdxElement
  const [a, b] = [lane('a', 0), lane('b', 100)]
  const page = { id: 0, name: '', width: 900, height: 500, isBackground: false, elements: [a, b, line] }
  const identity = { id: 'new', sourceShapeId: 9 }
  const actions = laneBesideActions({ page, lane: a, direction: 'right', identity, text: '', growsPage: false })!
  const changes = { width: 300, textMargins: { left: 0, right: 240 } }
  expect(actions.find((one) => 'elementId' in one && one.elementId === 'phase')).toMatchObject({ changes })
})

// 'all' juts out 3 pixels above the lanes and 7 below, and keeps both when it grows. 'on b'
// crosses one lane and moves with it as a step does.
test('a line between phases stays in all the lanes that it goes through, whatever becomes of these', () => {
  const textMargins = { left: 0, right: 450, top: 0, bottom: 0 }
  const lane = (id: string, y: number) =>
    ({ ...shape(id, 'crossFunctionalSwimlane', 10, y, 480, 100), textMargins }) as VsdxElement
  const geometry = { width: 100, height: 100, paths: [{ d: 'M 50 0 V 100', noFill: true }] }
  const line = (id: string, y: number, height: number) =>
    ({ ...shape(id, 'crossFunctionalSeparator', 200, y, 8, height), geometry }) as VsdxElement
  const [a, b] = [lane('a', 0), lane('b', 100)]
  const elements = [a, b, line('all', -3, 210), line('on b', 100, 100)]
  const page = { id: 0, name: '', width: 500, height: 500, isBackground: false, elements }
  expect(throughLanes(page, line('new', 60, 30))).toEqual({ y: 0, height: 200 })
  expect(throughLanes(page, line('new', 260, 30))).toBeUndefined()
  // 105 is half the length of the line. One that crosses a single lane has no such way, nor has a
  // lane or a selection of several elements.
  expect(phaseWay(page, [elements[2]!])).toEqual({ isAcross: true, reach: 105 })
  expect([[elements[3]!], [a], elements].some((moved) => phaseWay(page, moved))).toBe(false)
  expect(phaseCopyActions(page, elements[2]!)).toMatchObject([{ elementIds: ['all'], offsetX: 16, offsetY: 0 }])
  expect(laneOrderActions(page, a, { x: 0, y: 100 })).toMatchObject([
    { elementIds: ['b', 'on b'], dy: -100 },
    { elementIds: ['a'], dy: 100 },
  ])
  // The upper edge rises by 40, so -3 becomes -43 and 210 becomes 250.
  expect(roomAround(page, [a])!.actions([{ ...a, y: -40, height: 140 }])).toMatchObject([
    { elementId: 'all', changes: { y: -43, height: 250 } },
  ])
  const added = { page, lane: a, direction: 'down', identity: { id: 'copy', sourceShapeId: -9 } } as const
  expect(laneBesideActions({ ...added, text: '', growsPage: false })!.slice(2)).toMatchObject([
    { elementIds: ['b', 'on b'], dy: 100 },
    { elementId: 'all', changes: { y: -3, height: 310 } },
  ])
})

// At x 180 the points are near the right end of rows 200 wide. The rows start at y 30, so the
// point at 15 hits none of them, and the class itself is meant.
test('a row of a class is meant beside its letters, too, and the class at its name', () => {
  const list = { ...shape('class', 'rect', 0, 0, 200, 70), semanticRole: 'list' } as VsdxElement
  const row = (id: string, y: number) => ({ ...shape(id, 'rect', 0, y, 200, 20), text: id }) as VsdxElement
  const elements = [list, row('name', 30), row('seats', 50)]
  expect([15, 40, 60].map((y) => rowAt(elements, list, { x: 180, y })?.id)).toEqual([undefined, 'name', 'seats'])
})
