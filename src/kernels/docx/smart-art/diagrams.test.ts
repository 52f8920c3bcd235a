/*
 * Runs diagram commands on a kernel and checks the drawings that come of them, in memory and after
 * a save. `withDiagram` makes a document with one diagram of two nodes, and `reopened` saves it
 * and opens the bytes in a fresh kernel, so that what is checked there was read from the file and
 * not left over in memory. Tests that reopen before a command check how an already saved diagram
 * is changed; the others start from a new one. Drawings are fetched again after each step, since
 * they are read from the kernel's current document.
 */
import { expect, test } from 'vitest'
import { createZipEntry, readZip, writeZip } from '@/ooxml'
import { type DocxCommand, type DrawingNode, officeDrawingToFragment } from '@/word/model'
import { ids, openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'
import { diagramOf } from './diagram'

/**
 * Finds only inline drawings that are direct children of top-level paragraphs, in the order of the
 * document. Drawings elsewhere, as in a table, are passed over.
 */
const drawings = (kernel: WordKernel): DrawingNode[] =>
  kernel.document.blocks.flatMap((block) =>
    block.type === 'paragraph' ? block.children.flatMap((node) => (node.type === 'inlineDrawing' ? [node] : [])) : [],
  )

const PICTURE =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR42mNk+M9QDwADhgGAWjR9awAAAABJRU5ErkJggg=='

function withDiagram(layout = 'process1', texts: readonly [string, string] = ['A', 'B']): WordKernel {
  const kernel = openDocument('One')
  // Tests that name nodes 'a' and 'b' directly rely on these ids.
  const items = ['a', 'b'].map((id, index) => ({ id, text: texts[index]! }))
  run(kernel, {
    type: 'drawing.insert',
    at: { blockId: ids(kernel)[0]!, offset: 0 },
    drawing: { smartArt: { layout, items } },
  })
  return kernel
}

/**
 * The first kernel is left open, so a test can compare both.
 */
function reopened(kernel: WordKernel): WordKernel {
  const again = new WordKernel()
  again.open(kernel.save())
  return again
}

/**
 * One string for each drawing: the points New and B give 'New B'. A drawing that is no diagram
 * gives undefined.
 */
const textsOf = (kernel: WordKernel) => drawings(kernel).map((node) => diagramOf(node)?.data.points.join(' '))

test('a new diagram is drawn, saved and read again', () => {
  const kernel = withDiagram()
  const [made] = drawings(kernel)
  const [read] = drawings(reopened(kernel))
  // Elements without text, such as arrows, drop out here.
  expect(made?.elements.flatMap(({ text }) => text ?? [])).toEqual(['A', 'B'])
  // Places must come back exactly, not roughly, so nothing may be lost in converting them to the
  // file's units and back.
  expect(read?.elements.map(({ x, y, text }) => [x, y, text])).toEqual(
    made?.elements.map(({ x, y, text }) => [x, y, text]),
  )
  expect(diagramOf(read!)).toMatchObject({
    editable: true,
    layout: { hint: 'process' },
    appearance: { quickStyleDefinitionId: 'simple1' },
  })
})

/**
 * The ids are arguments because they are known only once the saved diagram has been read.
 */
type Change = (drawingId: string, nodeId: string) => DocxCommand

// Each case changes the node that says A. The expected data is matched after another save:
// `points` must be the whole list in order, while `nodes` needs just one entry that fits. The
// picture goes in as a data address and must come back as a relationship id.
test.each<[name: string, change: Change, expected: object]>([
  [
    'text',
    (drawingId, nodeId) => ({ type: 'drawing.smartArt.node.update', drawingId, nodeId, text: 'New' }),
    { points: ['New', 'B'] },
  ],
  [
    'outline',
    (drawingId, nodeId) => ({ type: 'drawing.smartArt.node.move', drawingId, nodeId, direction: 'down' }),
    { points: ['B', 'A'] },
  ],
  [
    'format',
    (drawingId, nodeId) => ({
      type: 'drawing.smartArt.node.format',
      drawingId,
      nodeId,
      format: { fillColor: '00FF00' },
    }),
    { nodes: expect.arrayContaining([expect.objectContaining({ text: 'A', fillColor: '00FF00' })]) },
  ],
  [
    'picture',
    (drawingId, nodeId) => ({ type: 'drawing.smartArt.node.picture', drawingId, nodeId, source: PICTURE }),
    { nodes: expect.arrayContaining([expect.objectContaining({ text: 'A', pictureRelationshipId: 'rId1' })]) },
  ],
])('a changed %s of a saved diagram is saved', (_, change, expected) => {
  // Reopened before the change, so that the save meets a diagram that already has its parts.
  const kernel = reopened(withDiagram())
  const [node] = drawings(kernel)
  // Found by its text, so the test doesn't depend on the id that was read.
  const first = diagramOf(node!)!.data.nodes!.find(({ text }) => text === 'A')!
  run(kernel, change(node!.id, first.id!))
  const [saved] = drawings(reopened(kernel))
  expect(diagramOf(saved!)?.data).toMatchObject(expected)
})

// When a long text makes the letters of one shape shrink, the other shape has to shrink with it,
// both in memory and in the file.
test.each([false, true])('letters stay of one size when texts are typed (in a saved diagram: %s)', (isSaved) => {
  const made = withDiagram('default', ['Sail', 'Moor'])
  const kernel = isSaved ? reopened(made) : made
  const [node] = drawings(kernel)
  const { id } = diagramOf(node!)!.data.nodes!.find(({ text }) => text === 'Sail')!
  const text = 'Instructions for the harbour master'
  run(kernel, { type: 'drawing.smartArt.node.update', drawingId: node!.id, nodeId: id!, text })
  for (const one of [kernel, reopened(kernel)]) {
    const letters = drawings(one)[0]!.elements.flatMap((shape) => (shape.text ? [shape.textFormat?.fontSizePt] : []))
    // Two shapes with text and one size among them. The count is checked too, since a lost shape
    // would also leave a single size.
    expect([letters.length, new Set(letters).size]).toEqual([2, 1])
  }
})

test('one node gets another look; the shapes of the others stay as their program wrote them', () => {
  // The saved package is altered by hand before it is opened, to stand for a drawing that another
  // program wrote.
  const parts = readZip(withDiagram('process1', ['Load', 'Sail']).save())
  const change = (name: string, to: (markup: string) => string) =>
    parts.set(
      name,
      createZipEntry(name, new TextEncoder().encode(to(new TextDecoder().decode(parts.get(name)!.bytes())))),
    )
  // The theme colour and the bare body properties differ from what `writeDiagramDrawing` puts out,
  // so a shape that was written anew would not match this text. At 9525 units to a pixel, the
  // shape is 100 by 100 pixels and starts at x = 1.
  const shape = (id: string, text: string) =>
    `<dsp:sp modelId="${id}"><dsp:spPr><a:xfrm><a:off x="9525" y="0"/><a:ext cx="952500" cy="952500"/></a:xfrm><a:prstGeom prst="rect"/>` +
    `<a:solidFill><a:schemeClr val="accent2"/></a:solidFill></dsp:spPr><dsp:txBody><a:bodyPr/><a:p><a:r><a:t>${text}</a:t></a:r></a:p></dsp:txBody></dsp:sp>`
  // The data gets two presentation points, each joined to its node. These links tell which node
  // the shapes {A} and {B} show.
  change('word/diagrams/data1.xml', (data) => {
    const points = ['{A}', '{B}'].map((id) => `<dgm:pt modelId="${id}" type="pres"/>`).join('')
    // The greedy search takes the last modelId before the text, which is that of the point holding
    // it.
    const nodeOf = (text: string) => /.*modelId="([^"]*)"/s.exec(data.slice(0, data.indexOf(`<a:t>${text}`)))![1]
    const joined = `<dgm:cxn type="presOf" srcId="${nodeOf('Load')}" destId="{A}"/><dgm:cxn type="presOf" srcId="${nodeOf('Sail')}" destId="{B}"/>`
    return data.replace('</dgm:ptLst>', `${points}</dgm:ptLst>`).replace('</dgm:cxnLst>', `${joined}</dgm:cxnLst>`)
  })
  const others = shape('{B}', 'Sail')
  // Greedy as well: everything from the first shape to the end of the last is replaced by the two
  // shapes.
  change('word/diagrams/drawing1.xml', (text) => text.replace(/<dsp:sp .*<\/dsp:sp>/s, shape('{A}', 'Load') + others))
  const kernel = new WordKernel()
  kernel.open(writeZip(parts.values()))
  const [node] = drawings(kernel)
  const { id } = diagramOf(node!)!.data.nodes!.find(({ text }) => text === 'Load')!
  const format = { fillColor: 'AA0000', bold: true }
  run(kernel, { type: 'drawing.smartArt.node.format', drawingId: node!.id, nodeId: id!, format })
  const saved = kernel.save()
  // The untouched shape must be there letter for letter, not merely look the same.
  expect(new TextDecoder().decode(readZip(saved).get('word/diagrams/drawing1.xml')!.bytes())).toContain(others)
  const again = new WordKernel()
  again.open(saved)
  expect(drawings(again)[0]!.elements).toMatchObject([
    { text: 'Load', fill: '#AA0000', diagramShapeId: '{A}', textFormat: { bold: true } },
    { text: 'Sail', diagramShapeId: '{B}' },
  ])
  // A second change, now to a diagram whose shapes are partly rewritten. It uses the node id from
  // before the save, so that id has to survive saving.
  const [changed] = drawings(again)
  run(again, { type: 'drawing.smartArt.node.format', drawingId: changed!.id, nodeId: id!, format: { fontSize: 20 } })
  // The format gives the size in pixels and the element holds points: 20 × 0.75 = 15.
  expect(drawings(reopened(again))[0]!.elements[0]!.textFormat).toMatchObject({ fontSizePt: 15 })
})

test('layout and colours change', () => {
  const kernel = reopened(withDiagram())
  const drawingId = drawings(kernel)[0]!.id
  // Both changes go into one save, so neither may undo the other.
  run(kernel, { type: 'drawing.smartArt.layout.change', drawingId, layout: 'cycle2' })
  run(kernel, { type: 'drawing.smartArt.format', drawingId, appearance: { colorDefinitionId: 'colorful1' } })
  const saved = diagramOf(drawings(reopened(kernel))[0]!)
  // Only the end of the id is compared, as the layout's short name is its last part.
  expect(saved?.layout.uniqueId).toMatch(/cycle2$/)
  expect(saved?.appearance.colorDefinitionId).toBe('colorful1')
})

test('a style with rounded edges is drawn, saved and read again', () => {
  const kernel = withDiagram()
  const appearance = { quickStyleDefinitionId: '3d1' }
  run(kernel, { type: 'drawing.smartArt.format', drawingId: drawings(kernel)[0]!.id, appearance })
  const raised = (one: WordKernel) => drawings(one)[0]?.elements.filter(({ bevel }) => bevel).length
  // Without this check, the comparison below would also pass with no raised shapes at all, as 0
  // equals 0.
  expect(raised(kernel)).toBeGreaterThan(0)
  expect(raised(reopened(kernel))).toBe(raised(kernel))
})

test('a copy doesn’t change with its original', () => {
  const kernel = reopened(withDiagram())
  const drawingId = drawings(kernel)[0]!.id
  // The copy is saved before its original changes. If both still shared a data part, the new text
  // would show up in both.
  run(kernel, { type: 'drawing.duplicate', drawingId })
  const again = reopened(kernel)
  const [one] = drawings(again)
  const { id } = diagramOf(one!)!.data.nodes!.find(({ text }) => text === 'A')!
  run(again, { type: 'drawing.smartArt.node.update', drawingId: one!.id, nodeId: id!, text: 'New' })
  expect(textsOf(reopened(again))).toEqual(['New B', 'A B'])
})

test('the shapes of a diagram stay shapes when they have taken its place', () => {
  const kernel = reopened(withDiagram())
  const [node] = drawings(kernel)
  // Without its id, type and diagram, what remains is a plain drawing that holds the same shapes.
  const { id: drawingId, type: _, advancedObject: __, ...shapes } = node!
  run(kernel, { type: 'drawing.delete', drawingId })
  run(kernel, { type: 'drawing.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, drawing: shapes })
  const [saved] = drawings(reopened(kernel))
  // The file must not bring the diagram back: the shapes are read as an ordinary drawing.
  expect(saved?.advancedObject).toBeUndefined()
  expect(saved?.elements.flatMap(({ text }) => text ?? [])).toEqual(['A', 'B'])
})

test('what a diagram can’t do is refused in its words', () => {
  const kernel = withDiagram()
  const drawingId = drawings(kernel)[0]!.id
  const remove = (nodeId: string): DocxCommand => ({ type: 'drawing.smartArt.node.delete', drawingId, nodeId })
  // Removing one of two nodes is allowed; only the removal of the last one is refused.
  run(kernel, remove('a'))
  expect(() => run(kernel, remove('b'))).toThrow('SmartArt must contain at least one node')
})

test('points that say the same as their headings keep their own letters when a text changes', () => {
  const kernel = openDocument('One')
  // All three say the same, so the text alone can't tell the headings a and c from b, the point
  // below a.
  const items = [{ id: 'a' }, { id: 'b', parentId: 'a' }, { id: 'c' }].map((item) => ({ ...item, text: 'Text' }))
  run(kernel, {
    type: 'drawing.insert',
    at: { blockId: ids(kernel)[0]!, offset: 0 },
    drawing: { smartArt: { layout: 'vList2', items } },
  })
  const colours = () =>
    drawings(kernel)[0]!.elements.flatMap(({ text, textFormat }) => (text ? [textFormat?.color] : []))
  const before = colours()
  // Makes sure that headings and points differ in colour to begin with; otherwise the last check
  // would prove nothing.
  expect(new Set(before).size).toBe(2)
  const { id: drawingId } = drawings(kernel)[0]!
  const nodeId = diagramOf(drawings(kernel)[0]!)!.data.nodes!.find(({ text }) => text === 'Text')!.id!
  run(kernel, { type: 'drawing.smartArt.node.update', drawingId, nodeId, text: 'Urgent' })
  // Compared in order, so swapped colours fail as well as lost ones.
  expect(colours()).toEqual(before)
})

test('a diagram that comes with its look keeps the colours when a text changes', () => {
  const kernel = openDocument('One')
  const box = { kind: 'shape', shapeType: 'rect', x: 0, width: 100, height: 50 } as const
  // The colours are given by the shapes and not by a style: A is red at y = 0 and B is green at y
  // = 60.
  const shapes = ['A', 'B'].map((text, index) => {
    const textFormat = { color: '#ffffff', fontSizePt: 12 }
    return { ...box, id: text, y: index * 60, fill: index ? '#00aa00' : '#aa0000', text, textFormat }
  })
  const nodes = ['A', 'B'].map((text) => ({ id: text.toLowerCase(), text }))
  const diagram = { id: 'd', x: 0, y: 0, width: 300, height: 200, layout: 'list', layoutId: 'default', nodes, shapes }
  const fragment = officeDrawingToFragment({ kind: 'office-drawing', version: 1, elements: [], diagrams: [diagram] })
  run(kernel, { type: 'fragment.insert', at: { blockId: ids(kernel)[0]!, offset: 0 }, fragment })
  // Unfilled elements are left out, and lower case keeps the comparison from hanging on how the
  // digits are written.
  const fills = () =>
    drawings(kernel)[0]!.elements.flatMap(({ fill = 'none' }) => (fill === 'none' ? [] : [fill.toLowerCase()]))
  // Checked before the change too, so that a failure further down points to the change and not to
  // the insertion.
  expect(fills()).toEqual(['#aa0000', '#00aa00'])
  const { id: drawingId } = drawings(kernel)[0]!
  run(kernel, { type: 'drawing.smartArt.node.update', drawingId, nodeId: 'a', text: 'New' })
  expect(textsOf(kernel)).toEqual(['New B'])
  expect(fills()).toEqual(['#aa0000', '#00aa00'])
  expect(drawings(reopened(kernel))).toHaveLength(1)
})

test('a timeline keeps its dots when a text changes, and is laid out anew in a narrower frame', () => {
  const kernel = withDiagram('hProcess11', ['Text', 'Text'])
  // Sizes are left out on purpose, as only the kinds of shape and their fills have to stay.
  const looks = () => drawings(kernel)[0]!.elements.map(({ shapeType, fill }) => [shapeType, fill])
  const before = looks()
  // Should the height be missing, 0 makes the last check fail rather than pass unnoticed.
  const { id: drawingId, heightPx = 0 } = drawings(kernel)[0]!
  run(kernel, { type: 'drawing.smartArt.node.update', drawingId, nodeId: 'a', text: 'New' })
  expect(looks()).toEqual(before)
  run(kernel, { type: 'drawing.format', drawingId, format: { widthPx: 300 } })
  const dots = drawings(kernel)[0]!.elements.filter(({ shapeType }) => shapeType === 'ellipse')
  // Round dots show that the shapes were laid out anew: squeezing the old ones into the narrower
  // frame would make them ovals, with a ratio below 1.
  expect(dots.map(({ width, height }) => width / height)).toEqual([1, 1])
  const shapes = drawings(reopened(kernel))[0]!.elements
  // The shapes must reach the right edge of the new frame to within half a pixel, and below they
  // must not outgrow the height it had before.
  expect(Math.max(...shapes.map(({ x, width }) => x + width))).toBeCloseTo(300, 0)
  expect(Math.max(...shapes.map(({ y, height }) => y + height))).toBeLessThanOrEqual(heightPx)
})
