/*
 * Checks the exchange of drawings between slides and other editors, in both directions. Most tests
 * turn a payload into actions, run them on a fresh deck and look at the saved model, and several
 * send the result back to see what survives the round trip. Others hand plain elements straight to
 * the export, or look at the first paste action alone where only the offset or scale matters. The
 * shapes and the line declared at the top are shared, and tests vary them by spreading, so a
 * change to their numbers shifts expected values far below.
 */
import { expect, test } from 'vitest'
import type { OfficeDrawingPayload } from '@/graphics/payloads'
import type { DrawingElement } from '@/graphics/shapes'
import { newChartMarkup } from '@/graphics/charts'
import { Deck } from '@/kernels/pptx/kernel.fixture'
import type { EditorAction, PptxDiagramElement } from '@/presentation/model'
import { officeDrawingOf, pastedDrawing } from './office-drawing'

/**
 * The second slide of the fixture deck, which is why results are read from slides[1]. Pasted
 * elements are appended, so tests find them at the end of its list.
 */
const slideId = '257'
const size = { width: 960, height: 540 }
const box = { x: 10, y: 20, width: 100, height: 50 }
const drawing = (...elements: DrawingElement[]): OfficeDrawingPayload => ({
  kind: 'office-drawing',
  version: 1,
  elements,
})

/**
 * Has a straight part, a curve and a closing line, so that each kind of segment passes through the
 * conversion. Its 100 by 50 pixels become 10 000 by 5000 in the custom geometry.
 */
const outline = {
  width: 100,
  height: 50,
  paths: [{ d: 'M0 0L100 0C100 25 50 50 0 50Z' }],
}
const from = { id: 'a', kind: 'shape', ...box, shapeType: 'ellipse', fill: '#FF0000', text: 'One\nTwo' } as const
const to = { id: 'b', kind: 'shape', ...box, x: 300, geometry: outline } as const
/**
 * Runs leftwards, hence the negative width: from the left side of the second shape at 300 to the
 * right side of the first at 300 - 190 = 110. Its y of 45 is the middle of both shapes, 20 + 50 /
 * 2.
 */
const line = {
  id: 'c',
  kind: 'connector',
  x: 300,
  y: 45,
  width: -190,
  height: 0,
  fromElementId: 'b',
  toElementId: 'a',
  endArrow: 'triangle',
  stroke: '#00FF00',
} as const

// The payload's ids aren't those of the deck, so the ends of the connector must be translated to
// the new elements. Its start is the second shape and its end the first, as the line is drawn.
test('shapes and the line between them come from other editors, and go back', () => {
  const deck = Deck.create()
  deck.run(...pastedDrawing(drawing(from, to, line), slideId, size))
  const [text, custom, connector] = deck.saved().model.slides[1]!.elements.slice(-3)
  expect(text).toMatchObject({ type: 'text', shapeType: 'ellipse', fill: '#FF0000', paragraphs: [{}, {}] })
  expect(custom).toMatchObject({ type: 'text', customGeometry: { width: 10_000, height: 5000 } })
  expect(connector).toMatchObject({ connector: { start: { elementId: custom!.id }, end: { elementId: text!.id } } })
  const back = officeDrawingOf([text!, custom!, connector!], size)
  expect(back!.elements).toMatchObject([
    { kind: 'shape', shapeType: 'ellipse', text: 'One\nTwo' },
    { kind: 'shape', geometry: { paths: [{ d: expect.stringContaining('C') }] } },
    { kind: 'connector', endArrow: 'triangle', fromElementId: custom!.id, toElementId: text!.id },
  ])
})

// The first line begins with an Arabic letter and runs from right to left in spite of its Latin
// word. The second has no rtl property at all, and both stay centred.
test('lines of a shape run as their first letter says', () => {
  const deck = Deck.create()
  deck.run(...pastedDrawing(drawing({ ...from, text: 'وزن: 250 Sidi\nPress (3)' }), slideId, size))
  const text = deck.saved().model.slides[1]!.elements.at(-1)!
  expect(text).toMatchObject({ paragraphs: [{ rtl: true, align: 'ctr' }, { align: 'ctr' }] })
  expect(text).not.toHaveProperty('paragraphs.1.rtl')
})

// The lone shape lies between the two members of the group and ends up behind both, so that the
// group is in one piece. A group id that just one shape has makes no group, and the line still
// finds its shapes after the change of order.
test('what belongs together elsewhere is a group here, in front of what lay between', () => {
  const deck = Deck.create()
  const role = { ...from, id: 'd', text: 'Role', groupId: 'person' }
  const alone = { ...to, groupId: 'rest of a group' }
  deck.run(...pastedDrawing(drawing({ ...from, groupId: 'person' }, alone, role, line), slideId, size))
  const [free, frame, words, connector] = deck.saved().model.slides[1]!.elements.slice(-4)
  expect(free!.tags?.editorGroupId).toBeUndefined()
  expect(frame!.tags!.editorGroupId).toBeTruthy()
  expect(words!.tags!.editorGroupId).toBe(frame!.tags!.editorGroupId)
  expect(connector).toMatchObject({ connector: { start: { elementId: free!.id }, end: { elementId: frame!.id } } })
})

test('outlines and the way of lines stay in the file', () => {
  // The first shape ends at y 70 and the second begins at y 220, which are the ends of the line
  // below. A stroke of none must leave no line property behind.
  const [above, below] = [
    { ...from, stroke: '#0000FF', strokeWidth: 2 },
    { ...to, y: 220, stroke: 'none' },
  ]
  // Both bends lie at y 110, which is 40 of the 150 pixels between the shapes. That gives the
  // adjustment of 40 / 150, or 26 667 in hundred-thousandths.
  const bends = [
    { x: 60, y: 110 },
    { x: 350, y: 110 },
  ]
  // From the middle of the lower side of one shape, at 60, to the middle of the upper side of the
  // other, at 60 + 290 = 350.
  const way = { ...line, x: 60, y: 70, width: 290, height: 150, fromElementId: 'a', toElementId: 'b' }
  const elbow = { ...way, connectorType: 'elbow' as const, routePoints: bends }
  const deck = Deck.create()
  deck.run(...pastedDrawing(drawing(above, below, elbow), slideId, size))
  const [shape, plain, connector] = deck.saved().model.slides[1]!.elements.slice(-3)
  expect(shape).toMatchObject({ line: { color: '#0000FF', width: 2 } })
  expect(plain).not.toHaveProperty('line')
  // Down, across and down again.
  expect(connector).toMatchObject({ rotation: 90, shapeAdjustments: [{ name: 'adj1', value: 26_667 }] })
  // Below both shapes, and up again.
  const under = { ...elbow, height: 200, routePoints: bends.map(({ x }) => ({ x, y: 370 })) }
  // The line now ends at 70 + 200 = 270, the lower side of the second shape, and bends at 370.
  // That is 300 / 200 of its height, so the adjustment exceeds 100 000.
  deck.run(...pastedDrawing(drawing(above, below, under), slideId, size))
  const last = deck.saved().model.slides[1]!.elements.at(-1)
  expect(last).toMatchObject({ rotation: 90, shapeAdjustments: [{ name: 'adj1', value: 150_000 }] })
  // Past something that stands between them.
  const passage = [60, 200, 200, 350].map((x, i) => ({ x, y: i < 2 ? 90 : 180 }))
  // Four bends need the preset with three adjustments: 20 / 150 down, 140 / 290 across and 110 /
  // 150 down, or 13 333, 48 276 and 73 333.
  deck.run(...pastedDrawing(drawing(above, below, { ...elbow, routePoints: passage }), slideId, size))
  const past = deck.saved().model.slides[1]!.elements.at(-1)!
  expect(past).toMatchObject({
    connector: { preset: 'bentConnector5' },
    shapeAdjustments: [{ value: 13_333 }, { value: 48_276 }, { value: 73_333 }],
  })
  // On the way back the adjustments become points again. They are rounded as the adjustments in
  // the file are whole numbers and lose a little.
  const { routePoints } = officeDrawingOf([past], size)!.elements[0]!
  expect(routePoints!.map((point) => ({ x: Math.round(point.x), y: Math.round(point.y) }))).toEqual(passage)
})

test('lines that end beside the middle of a side hold on to that side in the file', () => {
  const deck = Deck.create()
  // At y 60 the line meets both shapes 15 pixels below their middle at 45, and still has to name
  // the sides that it touches.
  deck.run(...pastedDrawing(drawing(from, to, { ...line, y: 60 }), slideId, size))
  expect(deck.saved().model.slides[1]!.elements.at(-1)).toMatchObject({
    connector: { start: { side: 'left' }, end: { side: 'right' } },
  })
  // From the middle of one shape to the middle of the other.
  const [x, width] = [to.x + to.width / 2, from.x - to.x]
  // The line begins inside one shape at 350 and ends inside the other at 60, so neither end lies
  // on a side. The sides that face each other are expected, even with a connection site given for
  // the start.
  deck.run(...pastedDrawing(drawing(from, to, { ...line, x, width, fromConnectionSite: 0 }), slideId, size))
  expect(deck.saved().model.slides[1]!.elements.at(-1)).toMatchObject({
    connector: { start: { side: 'left' }, end: { side: 'right' } },
  })
})

test('an elbow line straight down from a wavy edge leads downwards in the file', () => {
  const deck = Deck.create()
  const above = { ...from, x: 40, y: 40, width: 100, height: 60 }
  const below = { ...to, x: 40, y: 200, width: 100, height: 60 }
  // Begins at y 92, 8 pixels inside the upper shape whose box ends at 100, as the line of a wavy
  // edge does. It ends at 92 + 108 = 200, the top of the lower one.
  const down = { ...line, connectorType: 'elbow', x: 90, y: 92, width: 0, height: 108 } as const
  const ends = { fromElementId: above.id, toElementId: below.id }
  deck.run(...pastedDrawing(drawing(above, below, { ...down, ...ends }), slideId, size))
  // The connector lies turned by a quarter, so its length down the slide is stored as its width.
  expect(deck.saved().model.slides[1]!.elements.at(-1)).toMatchObject({ rotation: 90, width: 108 })
})

test('a drawing that is larger than the slide comes to its middle', () => {
  // The box itself would fit, but lies wholly beyond the slide. It is centred: (960 - 100) / 2 =
  // 430 and (540 - 50) / 2 = 245, less where it was.
  const [action] = pastedDrawing(drawing({ ...from, x: 2000, y: 1000 }), slideId, size)
  expect(action).toMatchObject({ offsetX: 430 - 2000, offsetY: 245 - 1000 })
})

test('lines that go round below their shapes stay on the slide, too, off its edge', () => {
  // The bends count towards the extent, which goes from y 20 to 980. These 960 pixels shrink to
  // the 492 that margins of 24 leave, a scale of 0.5125. The top is then at 10.25, and 13.75 more
  // brings it to 24.
  const round = { ...line, connectorType: 'elbow', routePoints: [110, 300].map((x) => ({ x, y: 980 })) } as const
  expect(pastedDrawing(drawing(from, to, round), slideId, size)[0]).toMatchObject({ offsetY: expect.closeTo(13.75) })
})

test('a drawing leaves the title of a slide seen', () => {
  const title = { ...box, height: 80, id: '2', type: 'text', placeholder: { type: 'title' }, paragraphs: [] } as const
  // The title ends at 20 + 80 = 100. A low drawing keeps its size and moves down by 80 to begin
  // there, while one of 920 is scaled to the 440 that are left above the slide's lower edge.
  const pasted = (height: number) => pastedDrawing(drawing({ ...from, height }), slideId, size, [title])[0]
  expect(pasted(50)).toMatchObject({ elements: [{ y: 20, height: 50 }], offsetY: 80 })
  expect(pasted(920)).toMatchObject({ elements: [{ height: 440 }] })
  // Off the lower edge, too, where it would have ended without the title.
  const [tall] = pastedDrawing(drawing({ ...from, height: size.height - from.y }, to), slideId, size, [title])
  // The offset applies to the coordinates after scaling, so both are needed to find the lower edge
  // on the slide.
  const { elements, offsetY } = tall as unknown as { elements: (typeof from)[]; offsetY: number }
  expect(elements[0]!.y + offsetY + elements[0]!.height).toBeCloseTo(size.height - 24)
})

test('several shapes that are pasted again don’t cover the first ones', () => {
  // An element at the very place of the first shape is enough to make the paste step aside. On an
  // empty slide the drawing stays where it was.
  const offset = (others: readonly object[]) =>
    pastedDrawing(drawing(from, to), slideId, size, others as never)[0] as { offsetX?: number }
  expect(offset([])).toMatchObject({ offsetX: 0 })
  expect(offset([{ ...box, id: '2', type: 'shape' }]).offsetX).toBeGreaterThan(0)
})

test('empty lines with room around them are as high elsewhere', () => {
  const around = { unit: 'pt', value: 3 } as const
  const words = { runs: [{ text: 'So', fontSize: 10 }] }
  const gap = { runs: [], endRunStyle: { fontSize: 10 }, spaceBefore: around, spaceAfter: around }
  const heightOfGap = (empty: object) => {
    const text = { ...box, height: 200, id: '2', type: 'text', paragraphs: [words, empty, words] }
    const [shape] = officeDrawingOf([text as never], size)!.elements
    return shape!.textRuns?.find((run) => run.text === '\n')?.format?.fontSizePt
  }
  expect(heightOfGap(gap)).toBe(15)
  // An empty paragraph without a size or spacing of its own must not get an invented size.
  expect(heightOfGap({ runs: [] })).toBe(undefined)
})

test('raised and lowered digits are written out for others, which can’t move them', () => {
  // The sign of the baseline decides: below zero the digit becomes a subscript character, above
  // zero a superscript one. The text then reads right with no formatting at all.
  const runs = [{ text: 'CO' }, { text: '2', baseline: -25 }, { text: ', 14 m' }, { text: '2', baseline: 30 }]
  const text = { ...box, id: '2', type: 'text', paragraphs: [{ runs }] }
  expect(officeDrawingOf([text as never], size)!.elements).toMatchObject([{ text: 'CO₂, 14 m²' }])
})

test('a table among shapes comes as boxes, one alone goes as a table', () => {
  const deck = Deck.create()
  deck.run(
    { type: 'addTextBox', slideId, text: 'Above' },
    { type: 'addTable', slideId, values: [['a', 'b']], x: 100, y: 200, width: 300 },
  )
  const [text, table] = deck.saved().model.slides[1]!.elements.slice(-2)
  // No drawing at all is the answer for a lone table, so that the caller can send it in another
  // form.
  expect(officeDrawingOf([table!], size)).toBeUndefined()
  // The 300 pixels are shared by two columns, so the boxes are 150 wide and the second begins at
  // 100 + 150 = 250.
  expect(officeDrawingOf([text!, table!], size)!.elements).toMatchObject([
    { text: 'Above' },
    { kind: 'shape', text: 'a', x: 100, y: 200, width: 150 },
    { kind: 'shape', text: 'b', x: 250, y: 200, width: 150 },
  ])
})

test('the boxes of a table have the lines between its rows, not the one around it', () => {
  // A box has a single stroke for all its sides, but the cells here have two different lines. The
  // one shared by both rows must win in each, or the boxes would show the outer colour between
  // them.
  const [inner, outer] = ['#FFFFFF', '#4F81BD'].map((color) => ({ color, width: 1 }))
  const rows = [
    { height: 20, cells: [{ text: [], borders: { top: outer, bottom: inner } }] },
    { height: 20, cells: [{ text: [], borders: { top: inner, bottom: outer } }] },
  ]
  const table = { ...box, id: 't', type: 'table', rows, colWidths: [100] }
  const text = { ...box, id: '2', type: 'text', paragraphs: [{ runs: [{ text: 'Above' }] }] }
  const { elements } = officeDrawingOf([text, table] as never, size)!
  expect(elements.slice(1).map(({ stroke }) => stroke)).toEqual(['#FFFFFF', '#FFFFFF'])
})

test('entries of a contents list stay in one line each, though others know no tab stops', () => {
  const tabStops = [
    { position: 20, align: 'r' },
    { position: 90, align: 'r' },
  ]
  // The tabs stand at the start of runs and within one. The leading tab goes, and the others
  // become single spaces, also across the border between two runs.
  const entry = {
    runs: [
      { text: '\tFW', fontSize: 9 },
      { text: '\tForeword\t2', fontSize: 9 },
    ],
    tabStops,
  }
  const rows = [{ height: 10, cells: [{ text: [entry] }] }]
  const table = { ...box, id: 't', type: 'table', rows, colWidths: [100] }
  const text = { ...box, id: '2', type: 'text', paragraphs: [entry] }
  const { elements } = officeDrawingOf([text, table] as never, size)!
  expect(elements.map((one) => one.text)).toEqual(['FW Foreword 2', 'FW Foreword 2'])
  // Two lines of 9 pt letters would take 2 × 9 × 1.2 points, or 28.8 pixels. Staying below that
  // proves that the text was measured as one line.
  expect(elements[1]!.height).toBeLessThan(2 * 9 * 1.2 * (4 / 3))
})

test('lists keep their marks and each run its look, and no text is hidden by a low box or row', () => {
  const paragraph = (text: string, more = {}) => ({ runs: [{ text, fontSize: 20 }], bullet: true, ...more })
  const numbered = { autoNumber: 'arabicPeriod' }
  // Covers two numbered entries, a deeper level with its own mark, and two marks that claim the
  // Wingdings font. The first of these is a letter that this font draws as a tick, so it must be
  // translated, while the second is already the character meant and stays.
  const paragraphs = [
    { runs: [{ text: 'Pack', fontSize: 20, bold: true }], lineSpacing: { unit: 'percent', value: 90 }, align: 'just' },
    paragraph('Tent', numbered),
    paragraph('Stove', numbered),
    paragraph('Gas', { level: 1, bulletChar: '–' }),
    paragraph('Map', { bulletChar: 'ü', bulletFontFamily: 'Wingdings' }),
    paragraph('Lamp', { bulletChar: '✭', bulletFontFamily: 'Wingdings' }),
  ]
  const text = { id: 't', type: 'text', x: 0, y: 200, width: 300, height: 30, verticalAlign: 'b', paragraphs } as const
  const padding = { left: 2, top: 2, right: 2, bottom: 2 }
  const cell = { text: [paragraph('Row')], padding }
  const table = { id: 'r', type: 'table', ...box, rows: [{ height: 0, cells: [cell] }], colWidths: [100] } as const
  const [shown, row] = officeDrawingOf([text, table] as never, size)!.elements
  // Marks become part of the text, with four spaces for the deeper level. Justified text goes out
  // as left-aligned, and 90 percent spacing as 0.9.
  expect(shown).toMatchObject({
    text: 'Pack\n1. Tent\n2. Stove\n    – Gas\n✓ Map\n✭ Lamp',
    textRuns: [{ text: 'Pack', format: { bold: true } }, {}, {}, {}, {}, {}, {}, {}, {}, {}, {}],
    textAlignment: 'left',
    lineSpacing: 0.9,
  })
  // Letters of 20 pt are nearly 27 pixels high, so six lines can't fit into the given 30.
  expect(shown!.height).toBeGreaterThan(4 * 26)
  // The text stands at the bottom, so the box grows upwards and its lower edge stays at 200 + 30 =
  // 230.
  expect(shown!.y + shown!.height).toBeCloseTo(230)
  // A row height of 0 grows to hold its one line, and the padding of the cell is passed on as
  // margins.
  expect(row!.height).toBeGreaterThan(26)
  expect(row!.textMargins).toEqual(padding)

  // Without any words there is nothing to make room for, so a box of 4 pixels keeps its height.
  const speck = { ...text, height: 4, paragraphs: [{ runs: [] }] }
  expect(officeDrawingOf([speck] as never, size)!.elements).toMatchObject([{ y: 200, height: 4 }])
})

test('Chinese words take their own font along', () => {
  // Both runs name the same two fonts. The letters of each run decide which one goes along, as the
  // payload has one family per run.
  const runs = ['倾听', 'and'].map((text) => ({ text, fontFamily: 'Aptos', eastAsianFontFamily: '等线' }))
  const text = { ...box, id: '2', type: 'text', paragraphs: [{ runs }] } as const
  const [{ textRuns } = {}] = officeDrawingOf([text], size)!.elements
  expect(textRuns).toMatchObject([{ format: { fontFamily: '等线' } }, { format: { fontFamily: 'Aptos' } }])
})

test('gradients go with their shapes and come back', () => {
  const stops = [
    { offset: 0, color: '#FF0000' },
    { offset: 1, color: '#0000FF' },
  ]
  const deck = Deck.create()
  // The two sides count angles from different directions: 90 in the payload is 180 in the slide,
  // and must come back as 90.
  deck.run(...pastedDrawing(drawing({ ...from, fillGradient: { type: 'linear', angle: 90, stops } }), slideId, size))
  const shape = deck.saved().model.slides[1]!.elements.at(-1)!
  expect(shape).toMatchObject({ fillGradient: { type: 'linear', angle: 180, stops: [{ color: '#FF0000' }, {}] } })
  expect(officeDrawingOf([shape], size)!.elements).toMatchObject([
    { fillGradient: { type: 'linear', angle: 90, stops } },
  ])
})

test('other editors get colours of six digits with their opacity, and pictures that fill shapes', () => {
  const shape = { type: 'shape', ...box, id: '2', shapeType: 'ellipse' } as const
  const src = 'data:image/png;base64,AA=='
  const drawn = officeDrawingOf(
    [
      { ...shape, fill: 'rgba(255, 0, 0, 0.5)' },
      { ...shape, id: '3', fillImage: { src } },
    ],
    size,
  )
  // The transparent colour is split into six digits and an opacity. A shape filled with a picture
  // becomes a picture cut to the outline of that shape.
  expect(drawn!.elements).toMatchObject([
    { fill: '#FF0000', fillOpacity: 0.5 },
    { id: '3', kind: 'image', src, shapeType: 'ellipse' },
  ])
  const deck = Deck.create()
  deck.run(...pastedDrawing(drawn!, slideId, size))
  // The filled ellipse is the first of the two pasted elements, hence the second from the end. Its
  // colour and opacity are joined again.
  expect(deck.saved().model.slides[1]!.elements.at(-2)).toMatchObject({ fill: 'rgba(255, 0, 0, 0.5)' })
})

test('pictures go as they are seen, and shapes as they point', () => {
  const src = 'data:image/png;base64,AA=='
  const imageEffects = { opacity: 0.3, grayscale: true }
  // Half of the picture is cut off on the left, so the 100 pixels of the box show the right half.
  // The whole picture is therefore 200 wide and begins at -100.
  const crop = { left: 0.5 }
  const picture = { ...box, id: '2', type: 'image', src, crop, imageEffects, shapeType: 'ellipse' } as const
  const arrow = { ...box, id: '3', type: 'shape', shapeType: 'rightArrow', flipH: true } as const
  const [cut, turned] = officeDrawingOf([picture, arrow], size)!.elements
  expect(cut).toMatchObject({ kind: 'image', shapeType: 'ellipse' })
  // Crop, greyness and opacity are drawn into an SVG that takes the place of the source, so the
  // receiver needs to know none of them.
  const svg = atob(cut!.src!.replace(/^data:image\/svg\+xml;base64,/, ''))
  expect(svg).toContain(`x="${-box.width}" y="0" width="${2 * box.width}" height="${box.height}"`)
  expect(svg).toMatch(/type="saturate" values="0".*opacity="0.3"/)
  // The mirrored arrow carries its flip in the path itself, as a transform that is applied to its
  // points first.
  expect(turned!.geometry!.paths[0]!.transform).toMatch(/scale\(-1 1\)$/)
})

test('lines of the older kind run as they do, and words that run over their margins get the whole width', () => {
  // An old line is a text element with the shape of a line. Flipped, it starts at its right end,
  // 10 + 100 = 110, and so runs with a width of -100.
  const leg = { ...box, id: '2', type: 'text', shapeType: 'line', flipH: true, paragraphs: [{ runs: [] }] } as const
  const paragraphs = [{ runs: [{ text: 'Control' }], align: 'ctr' } as const]
  // Without wrapping, the margins at the sides fall to 0 and leave the full width to the words,
  // while those above and below stay at 4.8.
  const label = { ...box, id: '3', type: 'text', wrap: 'none', paragraphs } as const
  expect(officeDrawingOf([leg, label], size)!.elements).toMatchObject([
    { kind: 'connector', x: 110, y: 20, width: -100, height: 50 },
    { textMargins: { left: 0, right: 0, top: 4.8, bottom: 4.8 } },
  ])
})

test('links of words and shapes come along, those within a document stay behind', () => {
  const textRuns = [{ text: 'See ' }, { text: 'here', hyperlink: 'https://example.org/a' }]
  const deck = Deck.create()
  const linked = { ...from, text: 'See here', textRuns, hyperlink: 'mailto:a@example.org' }
  deck.run(...pastedDrawing(drawing(linked), slideId, size))
  const shape = deck.saved().model.slides[1]!.elements.at(-1)!
  // The second copy links to a part inside the presentation, which means nothing elsewhere. That
  // link is dropped, but the one on its words stays.
  const { elements } = officeDrawingOf([shape, { ...shape, hyperlink: 'ppt/slides/slide2.xml' }], size)!
  expect(elements).toMatchObject([{ hyperlink: linked.hyperlink, textRuns }, { textRuns }])
  expect(elements[1]).not.toHaveProperty('hyperlink')
})

test('diagrams and charts go to other editors as what they are, also those that were read from a file', () => {
  const deck = Deck.create()
  const items = [
    { id: 'a', text: 'Anna' },
    { id: 'b', text: 'Ben', parentId: 'a' },
  ]
  deck.run(
    { type: 'addSmartArt', slideId, layout: 'hierarchy2', items, ...box },
    { type: 'addChart', slideId, title: 'Sales', categories: ['Q1'], series: [{ name: 'North', values: [3] }], ...box },
  )
  const read = deck.saved()
  const [diagram, chart] = read.model.slides[1]!.elements.slice(-2)
  const copied = officeDrawingOf([diagram!, chart!], size)!
  // Diagrams and charts travel in lists of their own. Shapes for them as well would bring each of
  // them twice.
  expect(copied.elements).toEqual([])
  // The family of the layout goes along with its exact id. The family is the broader of the two,
  // and the id is what restores the same layout after the round trip.
  expect(copied.diagrams).toMatchObject([{ layout: 'hierarchy', layoutId: 'hierarchy2', nodes: [{}, {}] }])
  expect(copied.diagrams![0]!.nodes.map(({ text }) => text)).toEqual(['Anna', 'Ben'])

  const other = Deck.create()
  other.run(...pastedDrawing({ ...copied, source: 'docx' }, slideId, size))
  // Charts come before diagrams in the pasted order, whatever their order was when they were
  // copied.
  const [pastedChart, pastedDiagram] = other.saved().model.slides[1]!.elements.slice(-2)
  expect(pastedChart).toMatchObject({
    type: 'chart',
    chart: { title: 'Sales', series: [{ name: 'North', values: [3] }] },
  })
  expect(officeDrawingOf([pastedDiagram!], size)!.diagrams).toMatchObject([{ layoutId: 'hierarchy2', nodes: [{}, {}] }])
})

test('a second chart from a sheet doesn’t cover the first', () => {
  const deck = Deck.create()
  const markup = newChartMarkup({ series: [{ values: [1] }] })
  const charts = [{ id: 'c', x: 0, y: 0, width: 480, height: 288, markup }]
  // A function, so that the second call reads the slide with the first chart on it. With the
  // elements of the start, both charts would land in one place.
  const paste = () =>
    pastedDrawing({ ...drawing(), source: 'xlsx', charts }, slideId, size, deck.model.slides[1]!.elements)
  deck.run(...paste())
  deck.run(...paste())
  const [first, second] = deck.model.slides[1]!.elements.slice(-2)
  // The second chart steps aside by 24 pixels each way.
  expect([second!.x - first!.x, second!.y - first!.y]).toEqual([24, 24])
})

test('diagrams from texts keep their direction, colours and links', () => {
  const at = { x: 0, y: 0, width: 100, height: 50 }
  const shape = {
    id: 's',
    kind: 'shape',
    ...at,
    fill: '#AA0000',
    text: 'Ask',
    hyperlink: 'https://example.org/a',
  } as const
  const content = {
    layout: 'process',
    layoutId: 'process1',
    isReversed: true,
    nodes: [{ id: 'a', text: 'Ask' }],
  } as const
  const deck = Deck.create()
  // The diagram brings both its nodes and the shapes it was drawn with. The nodes allow editing,
  // and the shapes hold the colours and links that the nodes don't.
  const payload = { ...drawing(), source: 'docx', diagrams: [{ id: 'd', ...at, ...content, shapes: [shape] }] } as const
  deck.run(...pastedDrawing(payload, slideId, size))
  const pasted = deck.saved().model.slides[1]!.elements.at(-1)!
  expect(pasted).toMatchObject({ type: 'diagram', diagram: { direction: 'rev' }, diagramLayout: { hint: 'process' } })
  const { diagrams } = officeDrawingOf([pasted], size)!
  expect(diagrams).toMatchObject([{ isReversed: true, shapes: [{ fill: '#AA0000', hyperlink: shape.hyperlink }] }])
  const { id: elementId, diagram } = deck.model.slides[1]!.elements.at(-1) as PptxDiagramElement
  // The node is found by its text, so the test doesn't depend on the id it has after pasting.
  const operation = {
    type: 'node.update',
    nodeId: diagram!.nodes!.find(({ text }) => text === 'Ask')!.id,
    text: 'Tell',
  }
  deck.run({ type: 'updateSmartArt', slideId, elementId, operation } as EditorAction)
  const changed = deck.model.slides[1]!.elements.at(-1) as PptxDiagramElement
  // Changing a word must reach the drawn shape too, and without a new drawing that would lose its
  // own fill.
  expect(changed.diagramDrawingElements).toMatchObject([
    { fill: '#AA0000', paragraphs: [{ runs: [{ text: 'Tell' }] }] },
  ])
})
