/*
 * Runs edits on one small outline and compares the outcome as a line of text, then covers samples,
 * node formats, colours, model ids and the queries about nodes. The diagrams have fixed ids and
 * are built anew for each case, so no case depends on another.
 */
import { expect, test } from 'vitest'
import { drawingmlDiagramModelId } from '../model/model-id'
import { drawingmlDiagramSemanticTree } from '../model/outline'
import { diagramPainter } from '../style/paint'
import { createDrawingmlSmartArt } from './create'
import { drawingmlSmartArtNodeFormat } from './node-format'
import { applyDrawingmlSmartArtOperation, type SmartArtOperation } from './operation'
import { drawingmlSmartArtColorSwatch, drawingmlSmartArtNodeCommands, drawingmlSmartArtOutline } from './queries'
import type { DrawingmlSmartArt } from './smart-art'

/** The outline as text: each node's id, with those below it in brackets. */
function outlineOf({ data }: DrawingmlSmartArt): string {
  // The walk starts at the document's own id, which isn't printed itself; siblings appear in the
  // order of the edges.
  const { documentId, edges } = drawingmlDiagramSemanticTree(data)
  // A leaf gives an empty text, so its id stands without brackets. For a with b and c below it,
  // this gives "a(b c)".
  const below = (id: string): string =>
    edges
      .filter(({ sourceId }) => sourceId === id)
      .map(({ targetId }) => (below(targetId) ? `${targetId}(${below(targetId)})` : targetId))
      .join(' ')
  return below(documentId)
}

/** a with b, c and d below it, then e. */
const model = (layout = 'orgChart1') =>
  createDrawingmlSmartArt('x', {
    layout,
    items: [
      { id: 'a', text: 'A' },
      { id: 'b', text: 'B', parentId: 'a' },
      { id: 'c', text: 'C', parentId: 'a' },
      { id: 'd', text: 'D', parentId: 'a' },
      { id: 'e', text: 'E' },
    ],
  })

/**
 * `fields` comes last, so a case can replace the id, as the one for an existing node does.
 */
const add = (fields: object) => ({ type: 'node.add', id: 'n', text: 'N', ...fields }) as SmartArtOperation

// Each case starts from a(b c d) e. Promoting c, for example, lifts it behind a, and d, which
// followed it, becomes its child: a(b) c(d) e.
test.each<[name: string, operation: SmartArtOperation, outline: string]>([
  [
    'a node after one with children stands after all of them',
    add({ position: 'after', referenceNodeId: 'a' }),
    'a(b c d) n e',
  ],
  ['a node above takes the other’s place', add({ position: 'above', referenceNodeId: 'a' }), 'n(a(b c d)) e'],
  ['a node below becomes the last child', add({ position: 'below', referenceNodeId: 'a' }), 'a(b c d n) e'],
  ['without a place it goes below the first node of a hub', add({}), 'a(b c d n) e'],
  ['the first child takes a deleted node’s place', { type: 'node.delete', nodeId: 'a' }, 'b(c d) e'],
  ['later siblings go below a promoted node', { type: 'node.promote', nodeId: 'c' }, 'a(b) c(d) e'],
  ['a demoted node goes below the one before it', { type: 'node.demote', nodeId: 'e' }, 'a(b c d e)'],
  ['a node moves with all below it', { type: 'node.move', nodeId: 'a', direction: 'down' }, 'e a(b c d)'],
])('%s', (_, operation, outline) => {
  const before = model()
  const result = applyDrawingmlSmartArtOperation('x', before, operation)
  expect(outlineOf(result)).toBe(outline)
  expect(result.structureChanged).toBe(true)
  // The operation must leave its input alone. A second model can stand for the original, because
  // the same items give the same ids and texts.
  expect(before).toEqual(model())
})

// The nodes are picked for their places: a is the first at the top, so it can go neither up nor
// higher, and b is the first child, so nothing stands before it to take it in.
test.each<[operation: SmartArtOperation, message: string]>([
  [{ type: 'node.move', nodeId: 'a', direction: 'up' }, 'SmartArt node cannot move up: a'],
  [{ type: 'node.promote', nodeId: 'a' }, 'SmartArt node is already at the top level: a'],
  [{ type: 'node.demote', nodeId: 'b' }, 'SmartArt node has no previous sibling to demote under: b'],
  [{ type: 'node.update', nodeId: 'z', text: '' }, 'SmartArt node not found: z'],
  [add({ id: 'a' }), 'SmartArt node already exists: a'],
  [{ type: 'layout.change', layout: 'spiral9' }, 'Unsupported SmartArt layout: spiral9'],
])('refuses %o', (operation, message) => {
  // The call is wrapped in a function so that `expect` can catch what it throws.
  expect(() => applyDrawingmlSmartArtOperation('x', model(), operation)).toThrow(message)
})

test('a text changes only that node', () => {
  const result = applyDrawingmlSmartArtOperation('x', model(), { type: 'node.update', nodeId: 'c', text: 'New' })
  // The texts follow the order of the nodes, so only the third of them changes.
  expect(result.data.points).toEqual(['A', 'B', 'New', 'D', 'E'])
  // A new text leaves the structure as it was and marks just the node it belongs to.
  expect([result.structureChanged, result.dirtyNodeIds]).toEqual([false, ['c']])
})

test('a new diagram starts with a sample of its layout', () => {
  const texts = (layout: string) => createDrawingmlSmartArt('x', { layout }).data.points.join(', ')
  // This layout has five groups without details, and names run out after the third, so numbers
  // follow.
  expect(texts('default')).toBe('First, Second, Third, Item 4, Item 5')
  // Three groups with two details each: the heads stand at 0, 3 and 6 of the list.
  expect(texts('hList1')).toBe('First, Detail, Detail, Second, Detail, Detail, Third, Detail, Detail')
  // A hub layout gives one main idea with the others below it.
  expect(texts('orgChart1')).toBe('Main idea, Supporting idea, Supporting idea, Supporting idea, Supporting idea')
  // An item that is its own parent is the shortest cycle: its id is already among those met when
  // the walk begins.
  const ring = [{ id: 'a', text: '', parentId: 'a' }]
  expect(() => createDrawingmlSmartArt('x', { layout: 'default', items: ring })).toThrow(
    'SmartArt items form a cycle at: a',
  )
})

test('colours and sizes of a node are checked', () => {
  // The colour loses its "#" and gets capitals, the font name loses its spaces, and a width of 0
  // is kept.
  expect(drawingmlSmartArtNodeFormat({ fillColor: '#ff00aa', fontFamily: ' Arial ', lineWidth: 0 })).toEqual({
    fillColor: 'FF00AA',
    fontFamily: 'Arial',
    lineWidth: 0,
  })
  // The full stop matters: the message for fills and lines goes on to offer "transparent" and
  // wouldn't match.
  expect(() => drawingmlSmartArtNodeFormat({ textColor: 'transparent' })).toThrow(
    'SmartArt textColor must be a six-digit RGB value.',
  )
  expect(() => drawingmlSmartArtNodeFormat({ fontSize: 0 })).toThrow('from 1 to 2184')
  // An undefined value is dropped before the checks, so this patch counts as empty instead of
  // having a wrong `bold`.
  expect(() => drawingmlSmartArtNodeFormat({ bold: undefined })).toThrow('SmartArt node format sets no property.')
})

test('colours chosen for texts and lines win over those of the scheme', () => {
  const schemeColors = { accent1: '112233', lt1: 'FFFFFF', tx1: '000000' }
  // The scheme goes in at creation, so the patch below has to win over colours that are already
  // worked out.
  const made = createDrawingmlSmartArt('x', { layout: 'orgChart1' }, { schemeColors })
  const patch = { textColor: 'FFEEDD', connectionColor: '00FF00' }
  const operation = { type: 'appearance.patch', appearance: patch } as const
  const { appearance } = applyDrawingmlSmartArtOperation('x', made, operation)
  expect(diagramPainter(appearance, new Map()).connection()).toBe('00FF00')
  // What stands on the page itself stays dark.
  expect(appearance.styleTextFills).toMatchObject({ node1: ['FFEEDD'], revTx: ['000000'] })
})

test('ids are numbers or GUIDs', () => {
  // Whole numbers stay as they are, even negative ones. Other ids turn into fixed GUIDs, so the
  // same id must give the same GUID each time.
  expect(['12', '-5', 'abc', ''].map(drawingmlDiagramModelId)).toEqual([
    '12',
    '-5',
    '{15711630-CAC5-4CA2-8814-DDFD6E0F65EC}',
    '{1AB1854E-ED22-47CD-8757-81E761EDDA42}',
  ])
})

test('tells what can be done with a node, and how the outline reads', () => {
  const { data, layout } = model()
  // Only a plain `true` counts as possible; the name of a command with another value is left out.
  const possible = (id: string) =>
    Object.entries(drawingmlSmartArtNodeCommands(data, layout, id)).flatMap(([name, can]) => (can === true ? name : []))
  // At the top, a has nothing before it and e nothing behind it. Among the children, b can't be
  // demoted or go up, as it is the first, while c has neighbours on both sides. The unknown z can
  // do nothing.
  expect(['a', 'b', 'c', 'e', 'z'].map(possible)).toEqual([
    ['down'],
    ['promote', 'down'],
    ['promote', 'demote', 'up', 'down'],
    ['demote', 'up'],
    [],
  ])
  // Each text is joined with its level, counted from 0 at the top, so "B1" is a child of A.
  expect(drawingmlSmartArtOutline(data).map(({ text, level }) => text + level)).toEqual(['A0', 'B1', 'C1', 'D1', 'E0'])
})

test('a swatch shows the colours of a scheme', () => {
  const schemeColors = { accent1: '112233', accent2: '445566', accent3: '778899' }
  const swatch = (id: string) => drawingmlSmartArtColorSwatch(id, { schemeColors })
  // A single colour comes back as a plain value, not as a gradient.
  expect(swatch('accent1_2')).toBe('#112233')
  // Here the accent is only an edge on both sides, with white from 22% to 78%.
  expect(swatch('accent1_1')).toBe('linear-gradient(90deg, #112233 0 22%, #fff 22% 78%, #112233 78%)')
  // Two colours share the width in halves, and they start with the second accent, not the first.
  expect(swatch('colorful2')).toBe('linear-gradient(90deg, #445566 0% 50%, #778899 50% 100%)')
})
