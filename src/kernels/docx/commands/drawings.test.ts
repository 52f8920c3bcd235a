/*
 * Checks drawing commands both in the open document and after a round trip: a kernel saves, a
 * second one opens the bytes, and the drawing read back is compared. Most tests start from
 * `drawn`, which inserts drawing "d" with two ellipses and a connector. Two tests read the saved
 * XML itself, because what they check are lengths as they are written there. Ids are read again
 * from a reopened kernel before its elements are changed.
 */
import { expect, test } from 'vitest'
import type { DocxCommand, DrawingNode, ParagraphBlock, WordDrawingElement } from '@/word/model'
import { body, ids, openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'
import { OpenXmlPackage } from '@/ooxml'

const shape = (id: string, x: number, y: number, more: Partial<WordDrawingElement> = {}): WordDrawingElement => ({
  id,
  kind: 'shape',
  shapeType: 'ellipse',
  x,
  y,
  width: 20,
  height: 10,
  fill: '#FF0000',
  ...more,
})
/**
 * The box of 1 by 1 is a placeholder. The kernel works out the real one from the shapes at both
 * ends, which is why the tests expect "20 5 80 50" for it.
 */
const link: WordDrawingElement = {
  id: 'link',
  kind: 'connector',
  x: 0,
  y: 0,
  width: 1,
  height: 1,
  fromElementId: 'a',
  toElementId: 'b',
}

/**
 * Expects paragraphs only at the top level, and finds only drawings that are direct children of
 * them.
 */
const drawingsOf = ({ document }: WordKernel) =>
  document.blocks
    .flatMap((block) => (block as ParagraphBlock).children)
    .filter((node): node is DrawingNode => node.type === 'inlineDrawing')

/** A document with a drawing of two shapes and a connector between them. */
function drawn(more: Partial<DrawingNode> = {}): WordKernel {
  const kernel = openDocument(body('x'))
  const elements = [shape('a', 0, 0, { text: 'Hello\nyou' }), shape('b', 100, 50), link]
  const at = { blockId: ids(kernel)[0]!, offset: 1 }
  run(kernel, { type: 'drawing.insert', id: 'd', at, drawing: { elements, widthPx: 200, heightPx: 100, ...more } })
  return kernel
}

/**
 * The conditional type goes through the union one command at a time. A plain `Omit` on the union
 * would keep only the members that all commands share.
 */
type Change = DocxCommand extends infer One
  ? One extends { drawingId: string }
    ? Omit<One, 'drawingId'>
    : never
  : never

/** Places of the elements from the lowest to the highest. */
const places = (elements: readonly WordDrawingElement[]) =>
  elements.map(({ x, y, width, height }) => [x, y, width, height].map(Math.round).join(' '))

// Each place reads "x y width height". The connector runs from the middle of the right side of a,
// at 20 5, to the middle of the left side of b, at 100 55, which gives "20 5 80 50". Aligned in a
// column, it goes from the bottom of a to the top of b instead: "10 10 0 40". Its width may be
// negative: with a at 180 it starts at 190 and ends at 110, hence -80.
test.each<[name: string, change: Change, places: string[]]>([
  ['nothing', { type: 'drawing.format', format: {} }, ['0 0 20 10', '100 50 20 10', '20 5 80 50']],
  [
    'a moved shape, with its connector',
    { type: 'drawing.element.update', elementId: 'b', changes: { x: 150 } },
    ['0 0 20 10', '150 50 20 10', '20 5 130 50'],
  ],
  [
    'a deleted shape, whose connector stays',
    { type: 'drawing.element.delete', elementId: 'a' },
    ['100 50 20 10', '20 5 90 45'],
  ],
  [
    'a new element',
    { type: 'drawing.element.add', element: shape('', 7, 8) },
    ['0 0 20 10', '100 50 20 10', '20 5 80 50', '7 8 20 10'],
  ],
  [
    'shapes in a column',
    { type: 'drawing.elements.align', elementIds: ['a', 'b'], mode: 'left' },
    ['0 0 20 10', '0 50 20 10', '10 10 0 40'],
  ],
  [
    'a shape in the corner of the drawing',
    { type: 'drawing.elements.align', elementIds: ['a'], mode: 'right', relativeTo: 'canvas' },
    ['180 0 20 10', '100 50 20 10', '190 10 -80 40'],
  ],
  [
    'a shape in front',
    { type: 'drawing.elements.arrange', elementIds: ['a'], mode: 'bringToFront' },
    ['100 50 20 10', '20 5 80 50', '0 0 20 10'],
  ],
  [
    'a shape one step up',
    { type: 'drawing.elements.arrange', elementIds: ['a'], mode: 'bringForward' },
    ['100 50 20 10', '0 0 20 10', '20 5 80 50'],
  ],
  [
    'a copy of a shape',
    { type: 'drawing.elements.duplicate', elementIds: ['b'] },
    ['0 0 20 10', '100 50 20 10', '20 5 80 50', '116 66 20 10'],
  ],
  ['a group', { type: 'drawing.elements.group', elementIds: ['a', 'b'] }, ['0 0 20 10', '100 50 20 10', '20 5 80 50']],
  ['a frame that fits', { type: 'drawing.canvas.fit', padding: 5 }, ['5 5 20 10', '105 55 20 10', '25 10 80 50']],
])('%s is drawn, and saved so', (_name, change, expected) => {
  const kernel = drawn()
  run(kernel, { ...change, drawingId: 'd' } as DocxCommand)
  expect(places(drawingsOf(kernel)[0]!.elements)).toEqual(expected)
  const again = new WordKernel()
  again.open(kernel.save())
  // Sorted on both sides, so that only the places have to survive saving here, not the order of
  // the elements.
  expect(places(drawingsOf(again)[0]!.elements).toSorted()).toEqual(expected.toSorted())
  // The text with its line break belongs to shape a, so it may be missing only in the case that
  // deletes a.
  expect(drawingsOf(again)[0]!.elements.find((element) => element.text === 'Hello\nyou') === undefined).toBe(
    change.type === 'drawing.element.delete',
  )
})

test('a shape that moves keeps what the record does not say', () => {
  const kernel = new WordKernel()
  // Saved and opened before the change, so that the update meets a shape that was read from a file
  // rather than one made by a command.
  kernel.open(drawn().save())
  const [drawing] = drawingsOf(kernel)
  const [first] = drawing!.elements
  const changes = { x: 5, text: 'Bye' }
  run(kernel, { type: 'drawing.element.update', drawingId: drawing!.id, elementId: first!.id, changes })
  const again = new WordKernel()
  again.open(kernel.save())
  expect(drawingsOf(again)[0]!.elements[0]).toMatchObject({ x: 5, text: 'Bye', fill: '#FF0000', shapeType: 'ellipse' })
})

test('objects lie over each other in the order in which they came, also after changes', () => {
  const kernel = drawn()
  const again = (from: WordKernel) => {
    const next = new WordKernel()
    next.open(from.save())
    return next
  }
  const heights = (from: WordKernel) => drawingsOf(from).map((drawing) => drawing.__docxStackHeight)
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  run(kernel, { type: 'drawing.format', drawingId: 'd', format: { wrap: 'inFrontText' } })
  const first = again(kernel)
  run(first, {
    type: 'drawing.insert',
    id: 'e',
    at,
    drawing: { elements: [shape('c', 0, 0)], widthPx: 9, heightPx: 9 },
  })
  run(first, { type: 'drawing.format', drawingId: 'e', format: { wrap: 'inFrontText' } })
  const both = again(first)
  // Drawing "e" was inserted at offset 0, before "d", so it comes first in the text although it
  // was added later. The height therefore has to follow the order of insertion, not the place in
  // the text.
  const [later, earlier] = heights(both)
  expect(later).toBeGreaterThan(earlier!)
  // Resizing the lower drawing must not lift it above the other one: both heights have to come
  // back unchanged.
  run(both, { type: 'drawing.format', drawingId: drawingsOf(both)[1]!.id, format: { widthPx: 50 } })
  expect(heights(again(both))).toEqual([later, earlier])
})

test('drawings move through the text, are copied with new names, and go', () => {
  const kernel = drawn()
  const [blockId] = ids(kernel)
  run(kernel, { type: 'drawing.duplicate', drawingId: 'd', at: { blockId: blockId!, offset: 0 } })
  const [copy, original] = drawingsOf(kernel)
  expect(original!.id).toBe('d')
  const names = [...copy!.elements, ...original!.elements].map((element) => element.id)
  // Three elements in each drawing make six ids, none of them shared.
  expect(new Set(names).size).toBe(6)
  // The copied connector has to point to the copied shape, not to the one in the original drawing.
  expect(copy!.elements[2]!.fromElementId).toBe(copy!.elements[0]!.id)
  run(kernel, { type: 'drawing.move', drawingId: 'd', at: { blockId: blockId!, offset: 0 } })
  expect(drawingsOf(kernel)[0]!.id).toBe('d')
  run(kernel, { type: 'drawing.delete', drawingId: 'd' })
  expect(drawingsOf(kernel)).toEqual([copy])
})

test('connectors hold on to their shapes, and locked shapes stay locked, in the saved file', () => {
  const kernel = drawn()
  const d = { drawingId: 'd' }
  run(kernel, [
    { type: 'drawing.element.update', ...d, elementId: 'a', changes: { locked: true } },
    { type: 'drawing.element.update', ...d, elementId: 'link', changes: { fromConnectionSite: 2 } },
  ])
  const again = new WordKernel()
  again.open(kernel.save())
  const [a, b, line] = drawingsOf(again)[0]!.elements
  expect(a!.locked).toBe(true)
  // The end at b was given no site, yet 3 is expected: the left side, which is where the line
  // meets b.
  expect(line).toMatchObject({
    fromElementId: a!.id,
    fromConnectionSite: 2,
    toElementId: b!.id,
    toConnectionSite: 3,
  })
  const drawingId = drawingsOf(again)[0]!.id
  run(again, { type: 'drawing.element.update', drawingId, elementId: b!.id, changes: { x: 150 } })
  const third = new WordKernel()
  third.open(again.save())
  const moved = drawingsOf(third)[0]!.elements
  // Site 2 is the middle of the bottom side, so the line starts at 10 10. It ends at the left side
  // of the moved b, at 150 55, which makes it 140 wide and 45 high.
  expect(places(moved)[2]).toBe('10 10 140 45')
  expect(moved[2]).toMatchObject({ fromElementId: moved[0]!.id, toElementId: moved[1]!.id })
})

test('a line from one side round to the same side of the shape below goes there in the saved file, too', () => {
  const kernel = openDocument(body('x'))
  const at = { blockId: ids(kernel)[0]!, offset: 1 }
  // Both ends use the same site number, so the line leaves and arrives on one side: 1 is the right
  // side, 3 the left.
  const line = (id: string, connectorType: 'elbow' | 'curved', fromConnectionSite: number, box: object) => {
    const ends = { fromElementId: 'a', toElementId: 'b', fromConnectionSite, toConnectionSite: fromConnectionSite }
    return { ...link, id, connectorType, ...ends, ...box } as WordDrawingElement
  }
  const elements = [
    shape('a', 0, 0),
    shape('b', 0, 200),
    line('right', 'elbow', 1, { x: 20, y: 5, width: 0, height: 200 }),
    line('left', 'curved', 3, { x: 0, y: 5, width: 0, height: 200 }),
  ]
  run(kernel, { type: 'drawing.insert', id: 'd', at, drawing: { elements, widthPx: 200, heightPx: 300 } })
  const text = new OpenXmlPackage(kernel.save()).load('word/document.xml')!
  // Takes the saved width, the preset and its adjustment. There are 9525 units to a pixel, and the
  // adjustment counts in 100,000ths of the width. Both lines are given a width of 0, but a saved
  // width of 0 would make each product 0, so the file has to hold a wider box. A negative result
  // is a bend to the left of the start.
  const lines = Array.from(
    text.matchAll(/cx="(\d+)" cy="\d+"\/><\/a:xfrm><a:prstGeom prst="(\w+Connector3)">.*?val (-?\d+)/g),
  )
  // How far the line goes to the side, in pixels.
  expect(lines.map(([, wide, preset, share]) => [preset, (Number(wide) / 9525) * (Number(share) / 100_000)])).toEqual([
    ['bentConnector3', 28],
    ['curvedConnector3', expect.closeTo(-68, 0)],
  ])
})

test.each([{}, { container: 'group' } as const])(
  'shapes of a drawing %o are no group after saving but those that were',
  (more) => {
    const again = (kernel: WordKernel) => {
      const saved = new WordKernel()
      saved.open(kernel.save())
      const [drawing] = drawingsOf(saved)
      return drawing!.elements.map(({ groupId }) => groupId)
    }
    const kernel = drawn(more)
    // Before any grouping no element may come back with a group id, even when the drawing's own
    // container is a group.
    expect(new Set(again(kernel))).toEqual(new Set([undefined]))
    const [{ id: drawingId, elements }] = drawingsOf(kernel) as [DrawingNode]
    run(kernel, { type: 'drawing.elements.group', drawingId, elementIds: elements.slice(0, 2).map(({ id }) => id) })
    const [one, two, rest] = again(kernel)
    // The two grouped shapes share one id that is set, while the connector stays outside the
    // group.
    expect([one === two, one === undefined, rest]).toEqual([true, false, undefined])
  },
)

test('shapes that moved away from the edges keep their size in programs that stretch a group to its drawing', () => {
  const kernel = drawn()
  run(kernel, { type: 'drawing.element.update', drawingId: 'd', elementId: 'a', changes: { x: 60, y: 30 } })
  const file = kernel.save()
  const text = new OpenXmlPackage(file).load('word/document.xml')!
  const boxes = Array.from(
    text.matchAll(/<wps:spPr><a:xfrm[^>]*><a:off x="(\d+)" y="(\d+)"\/><a:ext cx="(\d+)" cy="(\d+)"/g),
    ([, ...box]) => box.map((length) => Number(length) / 9525).join(' '),
  )
  // The first box is an extra shape as large as the frame, so the group's content reaches the
  // edges even though nothing else does. The connector runs from 80 35 to 100 55, hence "80 35 20
  // 20".
  expect(boxes).toEqual(['0 0 200 100', '60 30 20 10', '100 50 20 10', '80 35 20 20'])
  const again = new WordKernel()
  again.open(file)
  const [drawing] = drawingsOf(again)
  expect(drawing).toMatchObject({ widthPx: 200, heightPx: 100 })
  // Only three elements come back: the shape that fills the frame is not read as part of the
  // drawing.
  expect(places(drawing!.elements)).toEqual(['60 30 20 10', '100 50 20 10', '80 35 20 20'])
})
