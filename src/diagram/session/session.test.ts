/*
 * Tests sessions, the commands of applications, layouts, checks, copies and the drawn SVG, most of
 * them against a real kernel that runs in the test itself. The helpers build a page from a few
 * shapes, open it in a session and run one call of commands on it; the tests then read the page
 * back with peekPages or look at the values returned. Layouts, checks, copying, data binding and
 * drawing are also called directly, on plain pages or elements without a session. Many expected
 * numbers follow from the default places that the shape helper gives.
 */
import { expect, test } from 'vitest'
import { OfficeKernelInstance } from '@/core/kernels'
import { createKernel } from '@/kernels/vsdx'
import { laneBand, type VsdxConnector, type VsdxElement, type VsdxPage, type VsdxShape, withMembers } from '../model'
import { renderVsdxPageSvg, resolveVsdxPageImageExportPage } from '../render'
import { createVsdxAiApi, type VsdxAiOptions } from './ai'
import { checkVsdxAccessibility, validateVsdxDiagram } from './checks'
import { prepareVsdxCopiedElements } from './copying'
import { createVsdxDataBindingActions } from './data-binding'
import { proposeVsdxLayout } from './layout'
import { VsdxKernelEditorSession } from './session'

/**
 * Shape n stands at x = n * 200, so shape 1 reaches from 200 to 300 and shape 2 from 400 to 500,
 * in one row with gaps of 100. The id and the number that connectors refer to come from the same
 * n. Fields given by a test are spread last and win.
 */
const shape = (number: number, fields: Partial<VsdxShape> = {}): VsdxShape => ({
  id: `shape-${number}`,
  sourceShapeId: number,
  kind: 'shape',
  shapeType: 'rect',
  x: number * 200,
  y: 100,
  width: 100,
  height: 50,
  zIndex: number,
  ...fields,
})
/**
 * Its id is 0, which is why the commands below name page 0.
 */
const pageOf = (...elements: VsdxElement[]): VsdxPage => ({ id: 0, name: 'One', width: 1000, height: 800, elements })

/**
 * One kernel makes the blank file and then opens it, with the given elements on a page that takes
 * the place of the file's own.
 */
function sessionOf(...elements: VsdxElement[]): VsdxKernelEditorSession {
  const kernel = OfficeKernelInstance.from(createKernel)
  const { bytes } = kernel.request<{ bytes: number[] }>({ op: 'createBlank' })
  return VsdxKernelEditorSession.open(kernel, Uint8Array.from(bytes), [pageOf(...elements)]).session
}

/**
 * Opens a fresh session each time, so ids of new elements begin at 1 again. The commands go in
 * together as one call, based on the revision just read. A refusal rejects the promise, which the
 * tests of errors rely on.
 */
const call = async (options: VsdxAiOptions, elements: VsdxElement[], ...commands: { type: string }[]) => {
  const session = sessionOf(...elements)
  const ai = createVsdxAiApi(session, options)
  const result = await ai.executeCommands(commands, { baseRevision: session.getRevision() })
  return { result: result as Record<string, unknown>, session }
}
const at = { pageId: 0, x: 0, y: 0, width: 80, height: 40 }
const one = { pageId: 0, elementId: 'shape-1' }
const dataField = { name: 'Due', label: 'Due' }

test('one call inserts shapes and joins them by names of its own', async () => {
  const { result, session } = await call(
    {},
    [],
    { type: 'shape.insert', ...at, clientId: 'a', text: 'A', style: { fill: '#ffcc00' } } as never,
    { type: 'text-box.insert', ...at, x: 300, clientId: 'b', text: 'B' } as never,
    { type: 'connector.connect', pageId: 0, from: { clientId: 'a' }, to: { clientId: 'b', side: 'top' } } as never,
    {
      type: 'line.insert',
      pageId: 0,
      start: { x: 0, y: 0 },
      end: { x: 9, y: 9 },
      glue: 'start',
      from: { clientId: 'a' },
    } as never,
  )
  // New ids are counted for each kind of element, not across the call.
  expect(result).toMatchObject({
    success: true,
    createdIds: ['shape-new-1', 'text-new-1', 'connector-new-1', 'line-new-1'],
  })
  const [first, text, connector, line] = session.peekPages()[0]!.elements
  expect([first!.zIndex, text!.fill]).toEqual([0, 'transparent'])
  // Shape a covers 0 to 80 by 0 to 40, so its right side has its middle at (80, 20). The top of b
  // has its middle at 300 + 40 = 340 and y 0. That gives a width of 260 and a height of -20: the
  // size of a connector carries its direction.
  expect(connector).toMatchObject({ x: 80, y: 20, width: 260, height: -20, fromShapeId: first!.sourceShapeId })
  // The second line finds the point that the first one added.
  expect(line).toMatchObject({ x: 80, y: 20, fromConnectionPointIndex: 0 })
  // Both lines share this one point; a second entry would mean that the line had added its own.
  expect(first!.kind === 'shape' && first!.connectionPoints).toEqual([{ x: 1, y: 0.5 }])
  // The whole call is one step to undo, however many commands it had.
  session.undo()
  expect(session.peekPages()[0]!.elements).toEqual([])
})

test('a box that an application gives round corners has them', async () => {
  const insert = { type: 'shape.insert', ...at, masterId: 'process', name: '', cornerRadius: 10 } as never
  const update = { type: 'element.update', ...one, changes: { cornerRadius: 10 } } as never
  // Two boxes with four corners each make eight curves, one box inserted with its radius and the
  // other changed afterwards.
  const { session } = await call({}, [shape(1)], insert, update)
  // Each corner is a curve.
  expect(renderVsdxPageSvg(session.peekPages()[0]!).match(/ C /g)).toHaveLength(8)
})

test.each([{ shapeType: 'crossFunctionalSwimlane' }, { masterId: 'swimlane' }])(
  'a lane that an application inserts by %o has its name in the band at its beginning',
  async (kind) => {
    const box = { x: 40, y: 60, width: 700, height: 150 }
    const { session } = await call({}, [], { type: 'shape.insert', pageId: 0, ...box, ...kind, text: 'Guard' } as never)
    const [lane] = session.peekPages()[0]!.elements
    expect(lane).toMatchObject({ ...box, text: 'Guard', textRotation: 270 })
    // A precision of -1 accepts what is less than 5 away from 34, so the band may be a little
    // deeper or narrower.
    expect(laneBand(lane!)).toMatchObject({ axis: 'x', depth: expect.closeTo(34, -1) })
  },
)

// The change names only bold. It has to be merged into the text format, since replacing the format
// as a whole would lose Arial and the 8 points.
test('letters that an application makes bold keep their font', async () => {
  const textFormat = { fontFamily: 'Arial', fontSizePt: 8 }
  const update = { type: 'element.update', ...one, changes: { textFormat: { bold: true } } } as never
  const { session } = await call({}, [shape(1, { text: 'Gate', textFormat })], update)
  expect(session.peekPages()[0]!.elements[0]).toMatchObject({ textFormat: { ...textFormat, bold: true } })
})

// The connector and the move name their shapes by clientId in fields meant for element ids. Shape
// b begins at 300 and is moved by 5 after the connector has been made, which must still hold on to
// it.
test('names of one’s own do wherever an element’s id does', async () => {
  const ends = { fromElementId: 'a', toElementId: 'b' }
  const { session } = await call(
    {},
    [],
    { type: 'shape.insert', ...at, clientId: 'a' } as never,
    { type: 'shape.insert', ...at, x: 300, clientId: 'b' } as never,
    { type: 'connector.connect', pageId: 0, ...ends } as never,
    { type: 'elements.move', pageId: 0, elementIds: ['b'], dx: 5, dy: 0 } as never,
  )
  const [, second, connector] = session.peekPages()[0]!.elements
  expect([second!.x, connector]).toMatchObject([305, { toShapeId: second!.sourceShapeId }])
})

// The second command addresses the connector by the id that the first one will give it, so the
// refusal comes from within a single call. In the second half, an address without a scheme gets
// https, and the text 12.5 becomes a number because the field says so.
test('a line that joins shapes isn’t put elsewhere, and links and data are kept as people give them', async () => {
  const connect = { type: 'connector.connect', pageId: 0, fromElementId: 'shape-1', toElementId: 'shape-2' } as never
  const move = { type: 'element.update', pageId: 0, elementId: 'connector-new-1', changes: { x: 10 } } as never
  await expect(call({}, [shape(1), shape(2)], connect, move)).rejects.toThrow(
    'is a line, which goes where its ends are',
  )
  const { session } = await call(
    {},
    [shape(1)],
    { type: 'hyperlink.set', ...one, address: 'www.example.com' } as never,
    { type: 'shape-data.set', ...one, field: { ...dataField, type: 'number', value: '12.5' } } as never,
  )
  expect(session.peekPages()[0]!.elements[0]).toMatchObject({
    hyperlink: { address: 'https://www.example.com' },
    shapeData: { Due: { value: 12.5 } },
  })
})

test('a layout keeps what somebody has typed anew into a step', async () => {
  const session = sessionOf(shape(1, { text: 'Old words' }), shape(2))
  const changes = { text: 'New' } as never
  // This edit is made only when the application's interface asks for pending typing. A layout
  // proposal carries whole records, text included, so one built from the page as it was before
  // would bring the old words back.
  const takeInTyping = () => void session.execute({ type: 'element.update', ...one, changes })
  const layout = { type: 'layout.apply', pageId: 0, kind: 'hierarchy' } as never
  await createVsdxAiApi(session, { takeInTyping }).executeCommands([layout], { baseRevision: session.getRevision() })
  expect(session.peekPages()[0]!.elements[0]).toMatchObject({ text: 'New' })
})

test('an application that lays out a page leaves its title where it is', async () => {
  const connect = { type: 'connector.connect', pageId: 0, fromElementId: 'shape-1', toElementId: 'shape-2' } as never
  const layout = { type: 'layout.apply', pageId: 0, kind: 'hierarchy' } as never
  // The two steps overlap, with tops only 10 apart. The third shape has no connector, and that is
  // what marks it as something the layout should leave alone.
  const steps = [shape(1, { x: 300, y: 300 }), shape(2, { x: 300, y: 310 }), shape(3, { x: 5, y: 5 })]
  const { session } = await call({}, steps, connect, layout)
  const [one, other, title] = session.peekPages()[0]!.elements
  expect(title).toMatchObject({ x: 5, y: 5 })
  // The connector leads from one down to the other.
  expect(other!.y - one!.y).toBeGreaterThan(40)
})

// The figure's box reaches from 200 to 300 but is neither filled nor outlined. Its visible member
// covers 225 to 275, so both lines to the right have to begin at 275, not at 300 and not at the
// connection point in the middle, at 250.
test('lines of an application end at what one sees of a figure, not at the box around it', async () => {
  const seen = shape(5, { x: 225, width: 50, fill: '#cccccc' })
  const figure = shape(1, { fill: 'none', stroke: 'none', children: [seen], connectionPoints: [{ x: 0.5, y: 0.5 }] })
  const connect = (toElementId: string) =>
    ({ type: 'connector.connect', pageId: 0, fromElementId: 'shape-1', toElementId }) as never
  const { session } = await call({}, [figure, shape(2), shape(3)], connect('shape-2'), connect('shape-3'))
  const lines = session.peekPages()[0]!.elements.filter(({ kind }) => kind === 'connector')
  expect(lines.map(({ x }) => x)).toEqual([275, 275])
})

// Sites are numbered clockwise from the top: 0 is the top, 1 the right, 2 the bottom and 3 the
// left. In the first case a line enters safe at its top, so the next one leaves by the left. In
// the second, check already has lines leaving on its right and at its bottom, so the line coming
// back from the lower right ends at its top.
test.each([
  [
    'to a third shape doesn’t begin where the first one ends',
    { step: [0, 0], check: [300, 0], safe: [300, 300] },
    ['check safe', 'safe step'],
    [
      [2, 0],
      [3, 2],
    ],
  ],
  [
    'back to a shape doesn’t end where others begin, though these take both near sides',
    { check: [0, 0], order: [300, 0], scrape: [0, 300], again: [600, 300] },
    ['check order', 'check scrape', 'again check'],
    [
      [1, 3],
      [2, 0],
      [0, 0],
    ],
  ],
])('a line that goes on %s', async (_, places, lines, expected) => {
  const shapes = Object.entries(places).map(
    ([clientId, [x, y]]) => ({ type: 'shape.insert', ...at, x, y, clientId }) as never,
  )
  // The lines are joined in the order listed, which matters, as a later line picks its sides with
  // the earlier ones in place.
  const connects = lines.map((line) => {
    const [fromElementId, toElementId] = line.split(' ')
    return { type: 'connector.connect', pageId: 0, fromElementId, toElementId } as never
  })
  const { session } = await call({}, [], ...shapes, ...connects)
  const sides = session
    .peekPages()[0]!
    .elements.flatMap((one) => (one.kind === 'connector' ? [[one.fromConnectionSite, one.toConnectionSite]] : []))
  // One pair of sites for each connector, the side where it begins and then the side where it
  // ends.
  expect(sides).toEqual(expected)
})

// Each row holds the expected code, the options of the interface and the command. The commands
// range from unknown names and sizes of zero or less to values that don't fit the type of their
// field. The clip of the last row begins at x 2000, beyond a page that is 1000 wide.
test.each([
  ['ReadOnly', { access: 'read' }, { type: 'page.delete', pageId: 0 }],
  ['InvalidArgument', {}, { type: 'shape.inser', ...at }],
  ['InvalidArgument', {}, { type: 'manifest.get', types: ['shape.inser'] }],
  ['InvalidArgument', {}, { type: 'shape.insert', ...at, width: 'wide' }],
  ['InvalidArgument', {}, { type: 'shape.insert', ...at, shapeType: 'decision' }],
  ['InvalidArgument', {}, { type: 'elements.move', pageId: 0, elementIds: ['none'], dx: 1, dy: 1 }],
  ['InvalidArgument', {}, { type: 'element.update', ...one, changes: { opacity: 0.5 } }],
  ['InvalidArgument', {}, { type: 'element.update', ...one, changes: { shadow: { blurPx: -4 } } }],
  ['InvalidArgument', {}, { type: 'shape.insert', ...at, height: 0 }],
  ['InvalidArgument', {}, { type: 'element.update', ...one, changes: { width: -50 } }],
  ['InvalidArgument', {}, { type: 'shape-data.set', ...one, field: { ...dataField, type: 'number', value: 'Anna' } }],
  [
    'InvalidArgument',
    {},
    { type: 'shape-data.set', ...one, field: { ...dataField, type: 'date', value: 'next week' } },
  ],
  // Such a shape could be changed no more together with others, and its page not laid out.
  ['InvalidArgument', {}, { type: 'element.update', ...one, changes: { endArrow: 'triangle' } }],
  ['PermissionDenied', {}, { type: 'elements.delete', pageId: 0, elementIds: ['shape-2'] }],
  ['NotSupported', {}, { type: 'image.insertFromPath', ...at, path: 'a.png' }],
  ['ClipOutsidePage', {}, { type: 'page.render', pageId: 0, clip: { x: 2000, y: 0, width: 5, height: 5 } }],
] as const)('a call is refused with %s', async (code, options, command) => {
  // The second shape is locked for the row that tries to delete it.
  const elements = [shape(1), shape(2, { locked: true })]
  await expect(call(options as VsdxAiOptions, elements, command)).rejects.toMatchObject({ code })
})

// The search ignores case. The third shape has no text of its own, only slots within its geometry;
// these must be found by a search and are joined by a line break in the tree. The second has 144
// characters in a box of 100 by 50.
test('reads tell what stands where, and which texts don’t fit', async () => {
  const elements = [
    shape(1, { text: 'Start here' }),
    shape(2, { text: 'A very long sentence in a small box '.repeat(4) }),
    shape(3, {
      geometry: { paths: [], textSlots: ['Ana Reis', 'Pilot'].map((text) => ({ id: text, text })) },
    } as never),
  ]
  const { result } = await call(
    {},
    elements,
    { type: 'elements.find', query: 'HERE', preview: true } as never,
    { type: 'diagnostics.get', pageId: 0 } as never,
    { type: 'page.tree.get', pageId: 0, include: ['text'] } as never,
    { type: 'elements.find', query: 'pilot' } as never,
  )
  // There is one value for each command, in the order of the commands.
  const [found, checked, tree, boxed] = result.values as [object, { diagnostics: object[] }, object, object]
  expect(found).toMatchObject({ total: 1, matches: [{ elementId: 'shape-1', textDigest: 'Start here' }] })
  expect(checked.diagnostics).toContainEqual(expect.objectContaining({ elementId: 'shape-2', code: 'text-overflow' }))
  expect(tree).toMatchObject({ nodes: [{ text: 'Start here', parentId: null }, {}, { text: 'Ana Reis\nPilot' }] })
  expect(boxed).toMatchObject({ matches: [{ elementId: 'shape-3' }] })
})

test('commands are found by their names and by groups at once', async () => {
  const asked = { type: 'manifest.get', types: ['shape.insert'], groups: ['read'] }
  const { result } = await call({}, [], asked as never)
  const [{ commands }] = result.values as [{ commands: { type: string; schema?: object }[] }]
  // Types and groups add up: shape.insert is asked for by name, while pages.get comes with the
  // read group.
  expect(commands.map(({ type }) => type)).toEqual(expect.arrayContaining(['shape.insert', 'pages.get']))
  expect(commands.every(({ schema }) => schema)).toBe(true)
})

test('connections within groups and with pictures are told, too', async () => {
  const line = { id: 'line', sourceShapeId: 3, kind: 'connector', connectorType: 'straight', path: 'M 0 0 L 1 1' }
  const ends = { x: 0, y: 0, width: 1, height: 1, zIndex: 0, fromShapeId: 1, toShapeId: 9 }
  // The line lies inside the group and joins a member to a picture outside it. Its ends are
  // numbers, 1 and 9, which the reply has to turn into the ids of elements at different depths.
  const group = shape(5, { children: [shape(1), { ...line, ...ends } as VsdxElement] })
  const picture: VsdxElement = { ...shape(9), kind: 'image', src: '' }
  const { result } = await call({}, [group, picture], { type: 'connections.get', pageId: 0 } as never)
  const connection = { elementId: 'line', fromElementId: 'shape-1', toElementId: 'shape-9' }
  expect(result.values).toMatchObject([{ total: 1, connections: [connection] }])
})

test('applications change what members of groups say, and join new shapes to copies in one call', async () => {
  const group = shape(5, { children: [shape(8, { text: 'Old name' }), shape(9, { text: 'Old town' })] })
  const { result, session } = await call(
    {},
    [shape(1), shape(2), group],
    { type: 'elements.duplicate', pageId: 0, elementIds: ['shape-5', 'shape-1'], offsetY: 200 } as never,
    { type: 'connector.connect', pageId: 0, fromElementId: 'shape-1', toElementId: 'shape-2' } as never,
    { type: 'element.update', pageId: 0, elementId: 'shape-8', changes: { text: 'New name' } } as never,
    { type: 'element.update', pageId: 0, elementId: 'shape-9', changes: { text: 'New town' } } as never,
  )
  expect(result).toMatchObject({ success: true })
  const elements = withMembers(session.peekPages()[0]!.elements)
  // The page starts with five shapes, counting the two members of the group. The copies of the
  // group and of shape 1 add four, and the connector is the tenth. Fewer different numbers would
  // mean that a copy or the connector shares one with another element.
  expect(new Set(elements.map(({ sourceShapeId }) => sourceShapeId)).size).toBe(10)
  expect(elements.map((one) => 'text' in one && one.text)).toEqual(expect.arrayContaining(['New name', 'New town']))
  const ai = createVsdxAiApi(session, {})
  const found = await ai.executeCommands({ type: 'elements.find', query: 'New town' } as never)
  // A hit inside a group names the group as the element and the shape itself as the member. The
  // total is 1 because the copies were made before the text was changed.
  expect(found).toMatchObject({ values: [{ total: 1, matches: [{ elementId: 'shape-5', memberId: 'shape-9' }] }] })
})

// Shape 2 goes from the right of shape 1 to straight below it. The line must therefore leave from
// the middle of the bottom side, at 200 + 50 and 100 + 50. Judged by the old place, it would leave
// from the right side.
test('a connector begins at the side that faces the other shape, which the same call has moved', async () => {
  const place = { pageId: 0, elementId: 'shape-2' }
  const { session } = await call(
    {},
    [shape(1), shape(2)],
    { type: 'element.update', ...place, changes: { x: 200, y: 400 } } as never,
    { type: 'connector.connect', pageId: 0, fromElementId: 'shape-1', toElementId: 'shape-2' } as never,
  )
  expect(session.peekPages()[0]!.elements).toContainEqual(
    expect.objectContaining({ kind: 'connector', x: 250, y: 150 }),
  )
})

// The four shapes are inserted on top of each other and joined as a diamond: a leads to b and c,
// and both lead to d. The layout in the same call has to see these new shapes and connectors, as a
// later call would.
test('shapes that a call adds are laid out by it as by a later one, and so are their connectors', async () => {
  const insert = (clientId: string) => ({ type: 'shape.insert', ...at, clientId, text: clientId }) as never
  const join = (from: string, to: string) =>
    ({ type: 'connector.connect', pageId: 0, from: { clientId: from }, to: { clientId: to } }) as never
  const layout = { type: 'layout.apply', pageId: 0, kind: 'flowchart' } as never
  const steps = ['a', 'b', 'c', 'd'].map(insert)
  const joins = [join('a', 'b'), join('a', 'c'), join('b', 'd'), join('c', 'd')]
  const { session } = await call({}, [], ...steps, ...joins, layout)
  const seen = () =>
    session.peekPages()[0]!.elements.map((one) => {
      const { fromConnectionSite, toConnectionSite, routePoints } = one as Partial<VsdxConnector>
      return { x: one.x, y: one.y, fromConnectionSite, toConnectionSite, routePoints }
    })
  const atOnce = seen()
  // Three different heights for four shapes: b and c share one, between a and d.
  expect(new Set(atOnce.slice(0, 4).map(({ y }) => y)).size).toBe(3)
  await createVsdxAiApi(session, {}).executeCommands([layout], { baseRevision: session.getRevision() })
  // Laying out again changes nothing, neither the places nor the sides and points of the
  // connectors.
  expect(seen()).toEqual(atOnce)
})

// The step lies within the lane, at 200 to 300 by 80 to 130, but isn't part of its record. Moving
// the lane alone leaves the step behind, which the notes report. When both are named there is
// nothing to tell, and the notes are missing altogether.
test('an application that moves a lane is told what it leaves behind', async () => {
  const lane = shape(1, { shapeType: 'crossFunctionalSwimlane', x: 0, y: 0, width: 600, height: 200 })
  const step = shape(2, { x: 200, y: 80 })
  const move = (...elementIds: string[]) =>
    call({}, [lane, step], { type: 'elements.move', pageId: 0, elementIds, dx: 0, dy: 300 } as never)
  expect((await move('shape-1')).result.notes).toEqual([expect.stringContaining('stayed where it was: shape-2.')])
  expect((await move('shape-1', 'shape-2')).result).not.toHaveProperty('notes')
})

test('copies hold on to copies', () => {
  const place = { x: 0, y: 0, width: 1, height: 1, zIndex: 3, path: 'M 0 0 L 1 1' }
  const ends = { fromShapeId: 1, toShapeId: 2 }
  const line = {
    id: 'line',
    sourceShapeId: 3,
    kind: 'connector',
    connectorType: 'elbow',
    ...place,
    ...ends,
  } as VsdxElement
  let next = 10
  // Counts up from 11, with the negative number matching the id, so the expected results show
  // which copy got which identity.
  const allocateIdentity = () => ({ id: `copy-${++next}`, sourceShapeId: -next })
  const group = shape(1, { groupId: 'group-1', clientId: 'mine', children: [shape(9)] })
  const copies = prepareVsdxCopiedElements([group, line], { allocateIdentity, allocateGroup: () => 'group-5' })
  // Copies are shifted by 16. The group goes from 200 to 216, and its member, whose x counts from
  // the page as well, from 1800 to 1816. The group takes its identity before its member does.
  expect(copies[0]).toMatchObject({ id: 'copy-11', groupId: 'group-5', x: 216, children: [{ x: 1816 }] })
  expect(copies[0]).not.toHaveProperty('clientId')
  // The start follows shape 1 to its copy, number -11. Shape 2 isn't copied, so the other end is
  // let go instead of staying tied to the original.
  expect(copies[1]).toMatchObject({ fromShapeId: -11, path: 'M 16 16 L 17 17' })
  expect(copies[1]).not.toHaveProperty('toShapeId')
  // Here both ends are members of the same group, so the copied line must join the copied members.
  const inner = { ...line, ...place, fromShapeId: 8, toShapeId: 9 } as VsdxElement
  const whole = shape(7, { children: [shape(8), shape(9), inner] })
  const [again] = prepareVsdxCopiedElements([whole], { allocateIdentity, allocateGroup: () => 'g' }) as VsdxShape[]
  const [first, second, between] = again!.children!
  expect(between).toMatchObject({ fromShapeId: first!.sourceShapeId, toShapeId: second!.sourceShapeId })
  // An allocator that repeats itself is refused, because connectors couldn't tell the two copies
  // apart.
  const same = { allocateIdentity: () => ({ id: 'a', sourceShapeId: -1 }), allocateGroup: () => 'g' }
  expect(() => prepareVsdxCopiedElements([shape(1), shape(2)], same)).toThrow('distinct identities')
})

// Names are compared without regard to case or outer spaces. The heading Cost (EUR) stays as the
// label, while the field's name becomes Cost_EUR. Shape 2 has no row and gets no action.
test('a table’s rows find their shapes by name', () => {
  const pages = [pageOf(shape(1, { name: 'SERVER' }), shape(2, { name: 'Other' }))]
  const table = { columns: ['Name', 'Cost (EUR)'], rows: [{ Name: ' server ', 'Cost (EUR)': 12 }] }
  const field = { name: 'Cost_EUR', label: 'Cost (EUR)', type: 'number', value: 12 }
  expect(createVsdxDataBindingActions(pages, table)).toEqual([
    { type: 'shape-data.set', pageId: 0, elementId: 'shape-1', field },
  ])
})

// Shapes of 100 by 50 give grid steps of 100 + 55 = 155 and 50 + 48 = 98, starting from the
// leftmost and topmost edge. A hierarchy fills rows first, a flowchart columns. Two shapes in a
// radial layout have their common middle at (350, 125), where the first is centred. The second
// goes below it at a radius of 1.5 * 100 = 150, so its top is at 125 + 150 - 25 = 250.
test.each([
  [
    'hierarchy',
    4,
    [
      [200, 100],
      [355, 100],
      [200, 198],
      [355, 198],
    ],
  ],
  [
    'flowchart',
    3,
    [
      [200, 100],
      [200, 198],
      [355, 100],
    ],
  ],
  ['radial', 1, [[200, 100]]],
  [
    'radial',
    2,
    [
      [300, 100],
      [300, 250],
    ],
  ],
])('%s lays %i shapes out', (kind, count, places) => {
  const shapes = Array.from({ length: count }, (_, index) => shape(index + 1))
  const { elements } = proposeVsdxLayout(pageOf(...shapes), kind)
  expect(elements.map(({ x, y }) => [x, y])).toEqual(places)
})

test.each(['radial', 'ring'])('%s leaves room between wide shapes', (kind) => {
  const shapes = Array.from({ length: 10 }, (_, index) => ({ ...shape(index + 1), width: 144, height: 112 }))
  const { elements } = proposeVsdxLayout(pageOf(...shapes), kind)
  // Two boxes are near if they are less than 20 apart both across and down, a little below the 24
  // that the layout aims for, so rounding can't fail the test. In the ring, the first two
  // directions differ by about 0.588 across, which asks for a radius of 168 / 0.588, about 286,
  // more than 1.5 * 144 = 216.
  const isNear = (a: VsdxElement, b: VsdxElement) => Math.abs(a.x - b.x) < 144 + 20 && Math.abs(a.y - b.y) < 112 + 20
  expect(elements.flatMap((a, i) => elements.slice(i + 1).filter((b) => isNear(a, b)))).toEqual([])
})

test('checks find what is missing, unless it is ignored', () => {
  // White letters on a shape without a fill give the contrast finding. The connector below has no
  // text and no start, which one check reports as unlabeled and the other as dangling.
  const terminator = shape(1, { shapeType: 'flowChartTerminator', text: 'x', textFormat: { color: '#ffffff' } })
  const line = { id: 'l', sourceShapeId: 5, kind: 'connector', connectorType: 'straight', path: '', zIndex: 5 } as const
  const pages = [pageOf(terminator, shape(2), { ...line, x: 0, y: 0, width: 9, height: 9, toShapeId: 2 })]
  expect(checkVsdxAccessibility(pages).map(({ rule }) => rule)).toEqual([
    'missing-page-description',
    'low-text-contrast',
    'unlabeled-connector',
  ])
  const [step, end] = validateVsdxDiagram(pages)
  expect([step!.rule, end!.message]).toEqual(['dangling-flow-step', 'Connector has a dangling endpoint: start'])
  // Ignoring goes by the id of a single finding, so the other one remains.
  expect(validateVsdxDiagram(pages, { ignoredIssueIds: new Set([step!.id]) })).toEqual([end])
})

test('a page is drawn over its background, with escaped texts', () => {
  const background = { ...pageOf(shape(1, { text: '<&>', fill: '#123456' })), id: 1, isBackground: true }
  const front = { ...pageOf(shape(1, { hidden: true }), shape(2, { shadow: {}, rotation: 90 })), backgroundPageId: 1 }
  const svg = renderVsdxPageSvg(resolveVsdxPageImageExportPage([front, background], 0), { includeXmlDeclaration: true })
  expect(svg).toMatch(/^<\?xml[^>]*><svg/)
  // Three shapes are on the two pages, but the hidden one isn't drawn.
  expect(svg.match(/data-qrn-kit-vsdx-shape-id/g)).toHaveLength(2)
  expect(svg).toContain('&lt;&amp;&gt;')
  // What comes first in an SVG is painted first, so the fill of the background must precede the
  // shadow of the front page.
  expect(svg.indexOf('#123456')).toBeLessThan(svg.indexOf('feDropShadow'))
})

test('what an SVG shows of a page: hatches keep their own opacity, and the ground of labels can be found', () => {
  const geometry = { width: 120, height: 60, paths: [{ d: 'M 0 0 H 120 V 60 Z', fillOpacity: 0.5 }] }
  const hatched = shape(1, { fillPatternCode: 5, fill: '#abcdef', fillOpacity: 0.5, geometry })
  const line = { id: 'l', sourceShapeId: 5, kind: 'connector', connectorType: 'straight', path: '', zIndex: 5 } as const
  const labelled = { ...line, x: 0, y: 0, width: 90, height: 90, text: 'yes' }
  const svg = renderVsdxPageSvg(pageOf(hatched, labelled))
  expect(svg).toMatch(/<path [^>]*fill="url\(#[^>]*>/)
  // The opacity belongs to the strokes of the hatch. Set on the filled path as well, it would
  // multiply to 0.25.
  expect(svg).not.toContain('fill-opacity')
  expect(svg).toContain('stroke-opacity="0.5"')
  expect(svg).toMatch(/data-qrn-kit-vsdx-text-background="true"[^>]*fill="#ffffff"/)
})

test('applications insert the shapes that the stencils list, outline and all', async () => {
  const { result: listed } = await call({}, [], { type: 'stencils.get' })
  const { stencils } = (listed.values as { stencils: readonly { shapes: readonly { id: string }[] }[] }[])[0]!
  expect(stencils.flatMap(({ shapes }) => shapes).map(({ id }) => id)).toContain('diamond')
  const insert = (masterId: string) => ({ ...at, type: 'shape.insert', masterId, text: 'Ready?' })
  const { session } = await call({}, [], insert('diamond'))
  const [inserted] = session.peekPages()[0]!.elements
  expect(inserted).toMatchObject({ width: 80, text: 'Ready?', geometry: expect.anything() })
  await expect(call({}, [], insert('none'))).rejects.toThrow('Unknown master shape none.')
  // The element is named by the clientId that the insert gives it in the same call.
  const round = { type: 'element.update', pageId: 0, elementId: 'one', changes: { shapeType: 'ellipse' } }
  const { session: changed } = await call({}, [], { ...insert('diamond'), clientId: 'one' } as never, round)
  const again = VsdxKernelEditorSession.open(OfficeKernelInstance.from(createKernel), changed.saveBytes()).session
  // Curves in the reopened file show that the outline followed the change to an ellipse and was
  // saved with it.
  expect(JSON.stringify(again.peekPages()[0]!.elements[0])).toMatch(/"d":"M[^"]* C/)
})

// The shape is added without a text format. The session has to fill one in at once, and it must
// equal what is read from the saved file, or the text would change its look on reopening.
test('the text of a new shape looks the same when its file is opened again', () => {
  const session = sessionOf()
  session.transact([{ type: 'element.add', pageId: 0, element: shape(1, { text: 'New' }) }])
  const again = VsdxKernelEditorSession.open(OfficeKernelInstance.from(createKernel), session.saveBytes()).session
  const [now, then] = [session, again].map((one) => (one.peekPages()[0]!.elements[0] as VsdxShape).textFormat)
  expect(now).toMatchObject({ fontSizePt: expect.any(Number) as number })
  expect(then).toEqual(now)
})

test('who opens the file later goes on from the state of the shared drawing', () => {
  const kernel = () => OfficeKernelInstance.from(createKernel)
  // Each session below gets its own copy of these bytes, which contain none of the edits.
  const source = Uint8Array.from(kernel().request<{ bytes: readonly number[] }>({ op: 'createBlank' }).bytes)
  const { session } = VsdxKernelEditorSession.open(kernel(), source.slice())
  const shape = { kind: 'shape', shapeType: 'rect', x: 10, y: 10, width: 90, height: 40, zIndex: 0 } as const
  session.execute({ type: 'element.add', pageId: 0, element: { ...shape, id: 'one', sourceShapeId: -1 } })
  const state = session.exportCollaborationState()
  // No initial pages are given, so the added shape can come only from the state.
  const { session: later } = VsdxKernelEditorSession.open(kernel(), source.slice(), undefined, state)
  expect(later.peekPages()).toEqual(session.peekPages())
  // What came with the state doesn't count as an edit of this session. The next free number
  // agrees, too, so numbering goes on where the first session stopped.
  expect(later.hasOwnEdits).toBe(false)
  expect(later.nextSourceShapeId()).toBe(session.nextSourceShapeId())
  const damaged = () => VsdxKernelEditorSession.open(kernel(), source.slice(), undefined, new Uint8Array([1, 2]))
  expect(damaged).toThrow('The shared state is damaged')
})
