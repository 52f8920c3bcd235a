/*
 * Drives the kernel from outside: small drawings are put together from cells, opened as a
 * `TestDrawing`, changed by actions, and then compared on the page, in the XML of the saved file,
 * or after that file was opened again. Files measure in inches from the bottom of a page that is
 * 10 inches high, the model in pixels from its top, with 96 to the inch, which is how the expected
 * numbers come about. Elements that are added get negative numbers of their own, and lines name
 * their ends by these. Since each case builds its own drawing, the order of the cases doesn't
 * matter; within a case the steps build on one another.
 */
import { SaxesParser } from 'saxes'
import { expect, test } from 'vitest'
import {
  isContainer,
  laneBand,
  pageWithBackgrounds,
  parsePathData,
  pathBounds,
  shapeFromPreset,
  standingOn,
  withContents,
  type VsdxConnector,
  type VsdxElement,
  type VsdxPage,
  type VsdxShape,
  type VsdxStencil,
  type VsdxTextMargins,
  transformPath,
  vsdxLooksEqual,
  widestLabel,
  withListMembers,
} from '@/diagram/model'
import { runsThrough } from '@/graphics/shapes'
import { assertOfficePackageIntegrity, createZipEntry, readZip, tag, writeZip } from '@/ooxml'
import { cells, drawingFile, outline, shape, TestDrawing } from './drawing.fixture'

/**
 * The namespace tells properties apart from other tags whatever prefix a file gives them, so it
 * serves both to write the samples and to find their properties again.
 */
const CUSTOM = 'http://schemas.openxmlformats.org/officeDocument/2006/custom-properties'

/**
 * What follows a bar is the formula of a cell, what precedes it the value. The box lies around the
 * point (2, 8) and is 2 by 1 inches, so on the page it begins at x = 96 and y = (10 - 8.5) * 96 =
 * 144, and measures 192 by 96. Many expected numbers below start from these four.
 */
const BOX = 'PinX=2 PinY=8 Width=2 Height=1 LocPinX=1|Width*0.5 LocPinY=0.5|Height*0.5'
/**
 * Rows with `Rel` count in shares of the box, so this outline fills a shape of any size. The last
 * row returns to the first point, which closes the figure.
 */
const RECTANGLE = outline(
  'RelMoveTo X=0 Y=0',
  'RelLineTo X=1 Y=0',
  'RelLineTo X=1 Y=1',
  'RelLineTo X=0 Y=1',
  'RelLineTo X=0 Y=0',
)
/**
 * Content that is given takes the place of the outline. Cases that want a box with text or data
 * and still something to see put `RECTANGLE` into their content themselves.
 */
const box = (id: number, more = '', content = RECTANGLE) => shape({ id, cells: `${BOX} ${more}`, content })
/**
 * `replace` with a string changes the first match only. That is PinX, so the second box moves to x
 * = 576 and keeps its width of 2 inches. Between the two lie 288 free pixels, from 288 to 576,
 * both with their middle at y = 192.
 */
const TWO_BOXES = [box(1), box(2, '', RECTANGLE).replace('V="2"', 'V="7"')]

const open = (...shapes: readonly string[]) => new TestDrawing(drawingFile({ shapes }))
/**
 * Reads one part of the package as text. A part that isn't there makes it throw, so a case that
 * asks whether a part exists looks into `readZip` itself.
 */
const textOf = (bytes: Uint8Array, part: string) => new TextDecoder().decode(readZip(bytes).get(part)!.bytes())

// Each outline lies in a box of 192 by 96. The arc from (0, 0) to (2, 0) has a bow of 1, which
// makes it a half circle below the box, from 96 to 192. The elliptical arc passes (1, 1) and fills
// the upper half, 0 to 48. The two curves with control points at height 1 come only three quarters
// of the way up, to 24, yet 0 is expected: the bounds take in the control points.
test.each([
  ['MoveTo X=0 Y=0|LineTo X=2 Y=1', [0, 0, 192, 96]],
  ['MoveTo X=0 Y=0|ArcTo X=2 Y=0 A=1', [0, 96, 192, 192]],
  ['MoveTo X=0 Y=0.5|EllipticalArcTo X=2 Y=0.5 A=1 B=1 C=0 D=2', [0, 0, 192, 48]],
  ['Ellipse X=1 Y=0.5 A=2 B=0.5 C=1 D=1', [0, 0, 192, 96]],
  ['RelMoveTo X=0 Y=0|RelCubBezTo X=1 Y=0 A=0 B=1 C=1 D=1', [0, 0, 192, 96]],
  ['MoveTo X=0 Y=0|PolylineTo X=2 Y=1 A=POLYLINE(0,0,0.5,1,1,0.5)', [0, 0, 192, 96]],
  // Degree 3 with four control points is one cubic curve.
  ['MoveTo X=0 Y=0|NURBSTo X=2 Y=0 A=0 B=1 C=0 D=1 E=NURBS(1,3,0,0,0,1,0,1,1,1,0,1)', [0, 0, 192, 96]],
])('an outline of %s fills its place', (rows, [left, top, right, bottom]) => {
  // The bar separates rows here, not values from formulas as in other cell lists, so these
  // outlines can't carry formulas.
  const element = open(box(1, '', outline(...rows.split('|')))).page.elements[0]!
  const geometry = element.kind === 'shape' && element.geometry
  const bounds = pathBounds(parsePathData(geometry ? geometry.paths[0]!.d : ''))!
  expect(Object.values(bounds).map(Math.round)).toEqual([left, top, right, bottom])
})

// The instance says only where it is and that it is 4 inches wide; outline, height and fill come
// from the master. Its box begins at 5 - 2 = 3 inches, or 288, and at 10 - 5.5 = 4.5 inches from
// the top, or 432.
test('a resized instance computes what its file leaves out', () => {
  const master = shape({
    id: 5,
    cells: `${BOX} FillForegnd=#ffcc00`,
    content: outline('MoveTo X=0 Y=0', 'LineTo X=2|Width Y=0', 'LineTo X=1.5|Width-0.5 Y=1|Height', 'LineTo X=0 Y=0'),
  })
  const instance = shape({
    id: 9,
    attributes: { Master: 2 },
    cells: 'PinX=5 PinY=5 Width=4',
    content: '<Text>Hi\n</Text>',
  })
  const [element] = new TestDrawing(drawingFile({ shapes: [instance], master })).page.elements
  expect(element).toMatchObject({
    x: 288,
    y: 432,
    width: 384,
    height: 96,
    shapeType: 'flowChartProcess',
    text: 'Hi',
    fill: '#ffcc00',
  })
  // The formulas are computed with the new width: `Width` gives 384 and `Width-0.5` gives 3.5
  // inches, or 336, where the master's own values were 2 and 1.5. The row back to the start has
  // become the closing Z.
  expect(element!.kind === 'shape' && element!.geometry!.paths[0]!.d).toBe('M 0 96 L 384 96 L 336 0 Z')
})

test('members of a mirrored and turned group stand where they are seen', () => {
  const member = shape({ id: 2, cells: 'PinX=0.5 PinY=0.25 Width=1 Height=0.5 Angle=0.5', content: RECTANGLE })
  const [group] = open(box(1, 'FlipX=1 Angle=1.5707963267949', `<Shapes>${member}</Shapes>`)).page.elements
  expect(group).toMatchObject({ x: 96, y: 144, width: 192, height: 96, rotation: 270, fill: 'none' })
  expect(group!.kind === 'shape' && group!.children![0]).toMatchObject({
    x: 192,
    y: 192,
    width: 96,
    height: 48,
    rotation: 28.6479,
  })
})

// The group lies around (288, 480) and is turned a quarter to the left. The first member stands
// half an inch left of the middle, so it ends up 48 below it, with its own middle at (288, 528)
// and its corner at (264, 504). The second one comes to stand as far above. The line runs from 24
// below the middle to 24 above it, hence the height of -48.
test('a group of another program is taken apart: its shapes stay where they are seen, as they are in the file', () => {
  const follows = 'PinX=0.5|Sheet.1!Width*0.25 PinY=0.5|Sheet.1!Height*0.5 Width=0.5|Sheet.1!Width*0.25 Height=0.5'
  const members = [
    shape({ id: 2, cells: `${follows} UnknownCell=7`, content: RECTANGLE }),
    shape({ id: 3, cells: 'PinX=1.5 PinY=0.5 Width=0.5 Height=0.5', content: RECTANGLE }),
    shape({
      id: 4,
      cells: 'BeginX=0.75 BeginY=0.5 EndX=1.25 EndY=0.5 PinX=1 PinY=0.5 Width=0.5 Height=0 ObjType=2',
      content: outline('MoveTo X=0 Y=0', 'LineTo X=0.5 Y=0'),
    }),
  ]
  const connects = '<Connect FromSheet="4" FromCell="BeginX" ToSheet="2" ToCell="PinX"/>'
  const group = { id: 1, attributes: { Type: 'Group' }, content: `<Shapes>${members.join('')}</Shapes>` }
  const cells = 'PinX=3 PinY=5 Width=2 Height=1 Angle=1.5707963267949 ColorSchemeIndex=33'
  const drawing = new TestDrawing(drawingFile({ shapes: [shape({ ...group, cells })], connects }))
  const { createdIds } = drawing.apply({ type: 'elements.ungroup', pageId: 0, elementIds: ['shape-1'] })
  expect(createdIds).toEqual(['shape-2', 'shape-3', 'shape-4'])
  // Left unrounded, since the same function later compares the open drawing with the reopened one
  // exactly; only the comparison with whole numbers rounds.
  const places = (one: TestDrawing) => one.page.elements.map(({ x, y, width, height }) => [x, y, width, height])
  expect(places(drawing).map((place) => place.map(Math.round))).toEqual([
    [264, 504, 48, 48],
    [264, 408, 48, 48],
    [288, 504, 0, -48],
  ])
  const comment = { id: 'comment-1', author: 'Ann', text: 'Why?', createdAt: '2026-01-02T10:00:00Z' }
  drawing.apply({ type: 'comment.add', pageId: 0, elementId: 'shape-3', comment })
  const again = drawing.reopened()
  expect(places(again)).toEqual(places(drawing))
  expect(again.page.elements.map(({ comments = [] }) => comments.map(({ text }) => text))).toEqual([[], ['Why?'], []])
  // The boxes keep the turn of the group as their own. The line has none, because its two ends
  // already say which way it runs.
  expect(again.page.elements.map(({ id, rotation }) => [id, rotation])).toEqual([
    ['shape-2', 270],
    ['shape-3', 270],
    ['shape-4', undefined],
  ])
  expect(again.page.elements[2]).toMatchObject({ fromShapeId: 2 })
  const text = textOf(again.bytes, 'visio/pages/page1.xml')
  expect(text).toContain('UnknownCell')
  // Sheet 1 was the group. A formula that still named it would refer to a shape that the page no
  // longer has, so the formulas go while cells such as `UnknownCell` stay.
  expect(text).not.toContain('Sheet.1!')
  expect(text.match(/ColorSchemeIndex/g), 'the theme of the group').toHaveLength(3)
  // One step takes back the comment and the other the ungrouping, which brings back the group as a
  // single element.
  for (const op of ['undo', 'undo']) drawing.request({ op })
  expect(drawing.page.elements.map(({ id }) => id)).toEqual(['shape-1'])
})

/**
 * Each entry is made as one change to the first box and must look the same once the file has been
 * read again. The margins of 110 and -40 put the text below a box that is 96 high: from 110 to 96
 * + 40 = 136. Entries with `geometry: undefined` ask for the outline that belongs to the shape
 * type.
 */
const CHANGES: readonly object[] = [
  { text: 'One & <two>\nthree' },
  {
    textRuns: [
      { text: 'Big', format: { fontSizePt: 20, bold: true, color: '#ff0000', fontFamily: 'Arial' } },
      { text: ' small', format: { fontSizePt: 8, color: '#000000', fontFamily: 'Arial', position: 'subscript' } },
    ],
  },
  { textAlignment: 'right', verticalAlignment: 'bottom', text: 'x' },
  { textMargins: { left: 0, right: 0, top: 110, bottom: -40 } },
  { fill: '#123456', fillOpacity: 0.5 },
  { fill: 'none' },
  {
    fillGradient: {
      angle: 90,
      stops: [
        { position: 0, color: '#ffffff' },
        { position: 1, color: '#000000' },
      ],
    },
    fill: '#ffffff',
  },
  { fill: '#ff0000', fillPatternCode: 5, fillBackground: '#00ff00' },
  { stroke: '#00ff00', strokeWidth: 4, dashPattern: 'dash', linePatternCode: 2 },
  { shadow: { angle: 45, distancePx: 10, blurPx: 2, color: '#333333', opacity: 0.5 } },
  { rotation: 30 },
  { x: 10, y: 20, width: 300, height: 50 },
  { shapeType: 'roundedRectangle', geometry: undefined, cornerRadius: 12 },
  { shapeType: 'flowChartProcess', geometry: undefined, cornerRadius: 12 },
  { shapeType: 'ellipse', geometry: undefined },
  { hidden: true, locked: true, altText: 'Box', name: 'My box' },
  { groupId: 'group-7', semanticRole: 'flowNode', clientId: 'mine' },
  { hyperlink: { address: 'https://example.org/#there', description: 'Go' } },
  { connectionPoints: [{ x: 0.25, y: 1 }] },
  { shapeData: { 'Cost centre': { name: 'Cost centre', label: 'Cost centre', type: 'number', value: 12 } } },
  {
    geometry: {
      width: 10,
      height: 10,
      paths: [
        { d: 'M 0 0 L 10 0 L 10 10 Z', fill: '#ff0000' },
        { d: 'M 0 0 L 0 10 L 10 10 Z', fill: '#00ff00', noLine: true },
      ],
    },
  },
]

/** What the model says in two ways, said in one. */
function plain({ geometry, fillGradient, ...element }: VsdxElement & { geometry?: unknown; fillGradient?: unknown }) {
  // An outline may be written in other words and still be the same, so only its presence counts
  // here. The gradient is compared as text, which is undefined for a shape that has none.
  return { ...element, geometry: Boolean(geometry), gradient: JSON.stringify(fillGradient) }
}

test('lines that hold on to other lines come along with them, whatever their order', () => {
  const line = (id: number, from: readonly [number, number], to: readonly [number, number]) => {
    // Height may be negative, as for the line from y = 8 down to y = 7. Pin and rows are computed
    // with the sign, so that both ends come out where they were given.
    const [width, height] = [to[0] - from[0], to[1] - from[1]]
    const ends = `BeginX=${from[0]} BeginY=${from[1]} EndX=${to[0]} EndY=${to[1]} ObjType=2`
    const place = `PinX=${from[0] + width / 2} PinY=${from[1] + height / 2} Width=${width} Height=${height}`
    const rows = ['MoveTo X=0 Y=0', `LineTo X=${width} Y=${height}`]
    return shape({ id, cells: `${ends} ${place} ConLineRouteExt=1 ShapeRouteStyle=2`, content: outline(...rows) })
  }
  const glue = (line: number, to: number) =>
    `<Connect FromSheet="${line}" FromCell="BeginX" ToSheet="${to}" ToCell="PinX"/>`
  const shapes = [line(2, [2, 8], [6, 7]), line(3, [2, 8], [6, 9]), line(4, [2, 8], [6, 8]), box(1)]
  const connects = glue(2, 3) + glue(3, 4) + glue(4, 1)
  const drawing = new TestDrawing(drawingFile({ shapes, connects }))
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: -96, dy: 192 })
  const starts = () => drawing.page.elements.slice(0, 3).map(({ x, y }) => `${x} ${y}`)
  expect(new Set(starts()).size).toBe(1)
  expect(drawing.page.elements[2]!.y).toBeGreaterThan(300)
  // Also when all of them look for a new way, as in another layout.
  const elements = drawing.page.elements.map((one) =>
    one.kind === 'connector' ? { ...one, path: '' } : { ...one, x: one.x + 200, y: one.y + 100 },
  )
  // Kept to show that the common start has moved along with the box, by 200 and 100. Without it,
  // three lines that all stayed where they were would pass as well.
  const before = starts()[0]
  drawing.apply({ type: 'elements.update', pageId: 0, elements })
  expect(new Set(starts()).size).toBe(1)
  expect(starts()[0]).not.toBe(before)
})

// The change is made on the first of two boxes, so that the second one shows whether anything else
// was touched by the writing or the reading.
test.each(CHANGES.map((changes) => [JSON.stringify(changes).slice(0, 80), changes]))(
  'a shape comes back with %s',
  (_name, changes) => {
    const drawing = open(...TWO_BOXES)
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
    const again = drawing.reopened()
    const [before, after] = [drawing.page.elements[0]!, again.page.elements[0]!]
    // When the outline is given up for that of the shape type, the file still has to spell one
    // out, and it is read back as geometry. The two sides then differ in that field, so only the
    // type and the radius of the corners are compared.
    const isDrawn = 'geometry' in changes && !changes.geometry
    const outlineOf = (one: VsdxElement) => one.kind === 'shape' && [one.shapeType, one.cornerRadius]
    if (isDrawn) expect(outlineOf(after)).toEqual(outlineOf(before))
    else expect(plain(after)).toEqual(plain(before))
    expect(again.page.elements[1]).toEqual(drawing.page.elements[1])
  },
)

// The text consists of a field and two runs with rows of their own for their characters. The edit
// inserts a comma after the field, shortens the second run and makes its last letter italic, so
// that old rows are reused and one new row is needed.
test('an edited text keeps formats that nobody knows, and its fields', () => {
  const rows = (name: string, ...list: string[]) =>
    tag('Section', { N: name }, list.map((row, IX) => tag('Row', { IX }, cells(row))).join(''))
  const content =
    RECTANGLE +
    rows('Character', 'Letterspace=0.1 Color=#ff0000|THEMEVAL()', 'Style=1 LangID=de-DE') +
    rows('Paragraph', 'SpLine=-2 SpAfter=0.1') +
    rows('Field', 'Value=7') +
    '<Text>Page <fld IX="0">7</fld> of <cp IX="1"/>many\n</Text>'
  const drawing = open(box(1, '', content))
  const [first, second] = (drawing.page.elements[0] as VsdxShape).textRuns!
  const textRuns = [
    { ...first!, text: 'Page 7, of ' },
    { ...second!, text: 'man' },
    { ...second!, text: 'y', format: { ...second!.format, italic: true } },
  ]
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { textRuns } })
  const part = textOf(drawing.kernel.save(), 'visio/pages/page1.xml')
  // The field still encloses the 7, and the comma stands behind it as plain text. The first two
  // runs keep rows 0 and 1; only the italic letter refers to the new row 2.
  expect(part).toContain('<cp IX="0"/><pp IX="0"/>Page <fld IX="0">7</fld>, of <cp IX="1"/>man<cp IX="2"/>y\n</Text>')
  // Cuts the character section, from its beginning up to its closing tag, out of the original
  // content. Finding it unchanged in the file means that the rows which were there, with
  // `Letterspace` and the themed colour, stay as written and that the new one is put after them.
  expect(part).toContain(content.slice(RECTANGLE.length, content.indexOf('</Section>', RECTANGLE.length)))
  // The new row starts from the one that the run had before: `LangID` is carried over, and the
  // style goes from 1 for bold to 3 for bold and italic.
  expect(part).toContain('<Row IX="2"><Cell N="LangID" V="de-DE"/><Cell N="Style" V="3"/></Row>')
  expect(part).toContain('<Cell N="SpLine" V="-2"/>')
  expect((drawing.reopened().page.elements[0] as VsdxShape).textRuns).toEqual(textRuns)
})

// The second update gives the text without any runs. Only the end differs, `noon` against
// `midnight`, and that lies within the second run, so the new word takes the look of that run and
// the bold first word isn't touched.
test('words that an application changes leave the others their looks', () => {
  const drawing = open(...TWO_BOXES)
  const update = (changes: object) =>
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
  const parts = [
    { text: 'Bell', format: { bold: true } },
    { text: ' silent at noon', format: { bold: false } },
  ]
  update({ textRuns: parts })
  update({ text: 'Bell silent at midnight' })
  const { text, textRuns } = drawing.reopened().page.elements[0] as VsdxShape
  expect(text).toBe('Bell silent at midnight')
  expect(textRuns!.map((run) => [run.text, run.format?.bold ?? false])).toEqual([
    ['Bell', true],
    [' silent at midnight', false],
  ])
})

// A run that says nothing about being bold doesn't take it over from the run before it. The look
// has to agree on the page and in the file, where a missing format could otherwise be read as a
// continuation.
test('only the first part of a text is bold when an application says so of no other', () => {
  const drawing = open(...TWO_BOXES)
  const textRuns = [{ text: 'Bell', format: { bold: true } }, { text: ' silent' }]
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { textRuns } })
  for (const { page } of [drawing, drawing.reopened()])
    expect((page.elements[0] as VsdxShape).textRuns!.map(({ format }) => format?.bold ?? false)).toEqual([true, false])
})

// The point is read in shares of the box as it is seen: 0.5 of 2 inches is 0.25, mirrored 0.75,
// and the top of the file is y = 0. Adding a point must not write the existing row anew, since its
// name, direction and type don't occur in the model and would be lost. So the whole row is looked
// for as it was.
test('a new connection point leaves the others their names, by which devices stand in a mirrored cabinet', () => {
  const bay = tag('Row', { N: 'Bay1' }, cells('X=0.5|Width*0.25 Y=1|Height*1 DirX=1 Type=2'))
  const drawing = open(box(1, 'FlipX=1', tag('Section', { N: 'Connection' }, bay) + RECTANGLE))
  const connectionPoints = [{ x: 0.75, y: 0 }]
  expect(drawing.page.elements[0]).toMatchObject({ connectionPoints })
  const changes = { connectionPoints: [...connectionPoints, { x: 0.1, y: 0.5 }] }
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
  expect(textOf(drawing.kernel.save(), 'visio/pages/page1.xml')).toContain(bay)
  expect(drawing.reopened().page.elements[0]).toMatchObject(changes)
})

// A new text may carry its format as a whole, in its runs, or not at all. In each case the size
// and the colour that the page shows at once must be those that are read from the file, so that
// nothing jumps when the drawing is opened the next time.
test.each([
  { text: 'Plain' },
  { text: 'Heading', textFormat: { bold: true, color: '#ffffff' } },
  { textRuns: [{ text: 'Plain, then ' }, { text: 'bold', format: { bold: true, color: '#1a5fb4' } }] },
])('letters of a new text look as the file has them, whatever they say themselves: %o', (words) => {
  const drawing = open(box(1))
  const place = { x: 10, y: 10, width: 200, height: 40, zIndex: 1 }
  const textBox = { id: 'new', sourceShapeId: 9, kind: 'shape' as const, shapeType: 'rect', ...place, ...words }
  drawing.apply({ type: 'text-box.insert', pageId: 0, textBox })
  const letters = ({ elements }: VsdxPage) => {
    const { textFormat, textRuns } = elements.at(-1) as VsdxShape
    // Runs are preferred; a text without runs counts as one run with the format of the shape, and
    // a missing format gives undefined for both values.
    return (textRuns?.map(({ format }) => format) ?? [textFormat]).map((one) => [one?.fontSizePt, one?.color])
  }
  expect(letters(drawing.page)).toEqual(letters(drawing.reopened().page))
})

// The second change names only the dashes. The code 9 from the first one has to go with it, for it
// would otherwise still say how the line is drawn.
test('dashes that are chosen take the place of a pattern that only files name', () => {
  const drawing = open(...TWO_BOXES)
  const draw = (changes: object) =>
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes } as never)
  draw({ dashPattern: 'dash', linePatternCode: 9 })
  draw({ dashPattern: 'dot' })
  expect(drawing.page.elements[0]).toMatchObject({ dashPattern: 'dot' })
  expect(drawing.page.elements[0]).not.toHaveProperty('linePatternCode')
})

// Both boxes carry a cell with a formula and a section that the model has no fields for. Saved
// without a change, the file must come back byte for byte.
test('a change touches its own shape only, and nothing that isn’t understood', () => {
  const strange =
    '<Cell N="Strange" V="1" F="SETF()"/><Section N="Actions"><Row N="A"><Cell N="Menu" V="x"/></Row></Section>'
  const bytes = drawingFile({ shapes: [box(1, '', strange + RECTANGLE), box(2, '', strange + RECTANGLE)] })
  const drawing = new TestDrawing(bytes)
  expect(drawing.kernel.save()).toEqual(bytes)
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 96, dy: 0 })
  const saved = drawing.kernel.save()
  assertOfficePackageIntegrity(saved, 'a.vsdx')
  const [before, after] = [bytes, saved].map((file) => textOf(file, 'visio/pages/page1.xml'))
  // Moving by 96 pixels is one inch, so a single value may differ in the whole part: PinX of the
  // first box goes from 2 to 3. `replace` changes the first match only, which leaves the second
  // box out of the expectation.
  expect(after).toBe(before!.replace('N="PinX" V="2"', 'N="PinX" V="3"'))
  expect(textOf(saved, 'visio/unknown.xml')).toContain('<Unknown/>')
  expect(textOf(saved, 'docProps/custom.xml')).toContain('RecalcDocument')
  drawing.request({ op: 'undo' })
  // After undoing, the bytes are those of the opened file again, not merely a file with the same
  // content.
  expect(drawing.kernel.save()).toEqual(bytes)
})

/**
 * The empty path asks the kernel to lay the line, and the place of zero size is replaced by the
 * ends that are found for it. Cases add the type of the line and the shapes on which it holds.
 */
const LINK = { id: 'link', sourceShapeId: -3, kind: 'connector', x: 0, y: 0, width: 0, height: 0, path: '', zIndex: 9 }
/**
 * The line leaves the first box at its right side, (288, 192), and reaches the second at its left
 * side, (576, 192). It is straight, which many cases take as their starting point.
 */
const connected = () => {
  const drawing = open(...TWO_BOXES)
  const element = { ...LINK, connectorType: 'elbow', fromShapeId: 1, toShapeId: 2 }
  drawing.apply({ type: 'element.add', pageId: 0, element })
  return drawing
}
/**
 * Finds elements of any kind by id, not lines alone. An id that the page doesn't have gives
 * undefined despite the type.
 */
const lineOf = ({ elements }: VsdxPage, id = 'link') => elements.find((one) => one.id === id)!

// The second box moves by 10 and 96, so the line has to end at (586, 288) and turns halfway, at
// (288 + 586) / 2 = 437. The two `replace` calls take out the points 28 pixels from either end,
// which lie on a straight piece and are no corners.
test('connectors follow their shapes, and stay when these go', () => {
  const drawing = connected()
  expect(lineOf(drawing.page)).toMatchObject({ x: 288, y: 192, width: 288, height: 0 })
  const moved = drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 10, dy: 96 })
  expect(moved.affectedIds).toEqual(['shape-2', 'link'])
  expect(lineOf(drawing.page)).toMatchObject({
    width: 298,
    height: 96,
    path: 'M 288 192 L 316 192 L 437 192 L 437 288 L 558 288 L 586 288'
      .replace('L 316 192 ', '')
      .replace('L 558 288 ', ''),
  })
  // In the saved file the line has got a number of its own, so it is found there as `shape-3`. The
  // ends refer to the positive numbers of the boxes.
  const again = drawing.reopened()
  expect(lineOf(again.page, 'shape-3')).toMatchObject({ fromShapeId: 1, toShapeId: 2, width: 298, height: 96 })
  const { path } = lineOf(drawing.page) as VsdxConnector
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['shape-1'] })
  // When a shape goes, the line keeps its place and its path, and loses only the end that held on
  // to that shape. The other end is still joined.
  expect(lineOf(drawing.page)).toMatchObject({ x: 288, width: 298, toShapeId: 2, path })
  expect(lineOf(drawing.page)).not.toHaveProperty('fromShapeId')
})

// The lines are glued to groups without any paint, at a point given in shares of the group's box.
// In the first case that is (300 + 0.2 * 200, 200 + 0.5 * 200) = (340, 300), on the left edge of
// the member, so the last piece arrives from the left. In the second the group is a mere line at y
// = 300 and the member stands on top of it; the point at the bottom is reached from below, by a
// piece of 28.
test.each([
  [
    'to a shape in a plan that is one group, from its left',
    { y: 200, height: 200 },
    { x: 340, y: 260, width: 120 },
    { x: 0.2, y: 0.5 },
    [192, 300, 340, 300],
  ],
  [
    'to a device that stands above its line, from below',
    { y: 300, height: 0.004 },
    { x: 300, y: 220, width: 200 },
    { x: 0.5, y: 1 },
    [400, 328, 400, 300],
  ],
])('a line comes %s', (_name, place, member, toConnectionPosition, end) => {
  const drawing = open(...TWO_BOXES)
  const mail = { id: 'mail', sourceShapeId: -5, kind: 'shape', shapeType: 'rect', zIndex: 0, text: 'Mail', height: 80 }
  const bare = { kind: 'shape', shapeType: 'Shape', fill: 'none', stroke: 'none', zIndex: 0, x: 300, width: 200 }
  const group = { ...bare, id: 'group', sourceShapeId: -4, ...place, children: [{ ...mail, ...member }] }
  const line = { ...LINK, connectorType: 'elbow', fromShapeId: 1, toShapeId: -4, toConnectionPosition }
  for (const element of [group, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  const { path } = lineOf(drawing.page) as VsdxConnector
  // The last four numbers of the path are its last two points, which tell both where the line ends
  // and from which side it comes.
  expect(
    path
      .match(/[\d.]+/g)!
      .slice(-4)
      .map((length) => Math.round(Number(length))),
  ).toEqual(end)
})

// All pieces run along the axes, so no way can be shorter than width and height of the line
// together. When the lengths add up to exactly that, there is no detour. The angles lie around
// those at which another side of the turned shape becomes the nearest one.
test.each([
  ['beside', 35, 400, 0],
  ['beside', 45, 400, 0],
  ['below', 135, 0, 300],
  ['above', 315, 0, -300],
])('a line to a shape %s one that is turned by %i° makes no detour', (_name, rotation, x, y) => {
  const drawing = open()
  const box = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0, width: 144, height: 70 }
  const turned = { ...box, id: 'turned', sourceShapeId: -1, x: 0, y: 0, rotation }
  const line = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', fromShapeId: -1, toShapeId: -2 }
  for (const element of [turned, { ...box, id: 'other', sourceShapeId: -2, x, y }, line]) {
    drawing.apply({ type: 'element.add', pageId: 0, element })
  }
  const { path, width, height } = lineOf(drawing.page) as VsdxConnector
  const corners = Array.from(path.matchAll(/([-\d.]+) ([-\d.]+)/g), ([, left, top]) => [Number(left), Number(top)])
  // Adds the horizontal and vertical distance of each corner from the one before. `slice(1)`
  // shifts the list by one, so that `corners[i]` is the predecessor.
  const lengths = corners
    .slice(1)
    .map(([left, top], i) => Math.abs(left! - corners[i]![0]!) + Math.abs(top! - corners[i]![1]!))
  expect(lengths.reduce((sum, length) => sum + length)).toBeCloseTo(Math.abs(width) + Math.abs(height), 1)
})

// The second box moves by 288, the whole gap, so both ends of the line are at (288, 192) and it
// has no length left. Even then it must be written with both its connections and be read as a
// connector, not as a shape without a size.
test('a connector whose ends have come to one place is still one in the file', () => {
  const drawing = connected()
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: -288, dy: 0 })
  const [line] = drawing.reopened().page.elements.filter(({ kind }) => kind === 'connector')
  expect(line).toMatchObject({ fromShapeId: 1, toShapeId: 2 })
})

// The outer group and the one within it paint nothing themselves. Their black members reach from
// 600 to 650 and from 650 to 700, so the line starts at 700, where the innermost one ends, and
// runs 200 to the other tower. That needs a search through the groups at every depth.
test('connectors end beside a picture of groups in groups', () => {
  const drawing = open()
  const bare = { kind: 'shape', shapeType: 'Shape', y: 300, height: 100, fill: 'none', stroke: 'none', zIndex: 1 }
  const tower = (number: number, x: number) => ({ ...bare, id: `n${number}`, sourceShapeId: -number, x, width: 50 })
  const inner = { ...tower(11, 650), children: [{ ...tower(12, 650), fill: '#000000' }] }
  const skyline = { ...tower(10, 600), width: 100, children: [{ ...tower(13, 600), fill: '#000000' }, inner] }
  const harbour = { ...tower(14, 900), fill: '#000000' }
  const road = { ...LINK, sourceShapeId: -15, connectorType: 'elbow', fromShapeId: -10, toShapeId: -14 }
  for (const element of [skyline, harbour, road]) drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(lineOf(drawing.page)).toMatchObject({ x: 700, width: 200 })
})

// Of the two paths only the band between 30 and 60 has a colour; the diagonal without one doesn't
// count. The device begins at y = 500, so what is seen of it begins at 530, and the line from the
// lower edge of the box at 240 is 290 long. Taking the whole box would give 260.
test('connectors end at what is painted of a device that a master draws', () => {
  const drawing = open(...TWO_BOXES)
  const paths = [{ d: 'M 0 30 L 100 30 L 100 60 L 0 60 Z', fill: '#000000' }, { d: 'M 0 0 L 100 100' }]
  const look = { kind: 'shape', shapeType: 'Switch', fill: 'none', stroke: 'none', zIndex: 1 }
  const geometry = { width: 100, height: 100, paths }
  const device = { ...look, id: 'device', sourceShapeId: -4, x: 142, y: 500, width: 100, height: 100, geometry }
  const line = { ...LINK, connectorType: 'elbow', fromShapeId: 1, toShapeId: -4 }
  for (const element of [device, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(lineOf(drawing.page)).toMatchObject({ x: 192, y: 240, width: 0, height: 290 })
})

// The photo begins at 284 and sticks out above the box with the name, which begins at 300. The
// line from 160 is 140 long and so ends at the box. Taking both members together would stop it at
// 284, beside the photo in empty space.
test('a line to somebody ends at the box with the name, not where a photo sticks out of that', () => {
  const drawing = open()
  const painted = { kind: 'shape', shapeType: 'rect', width: 100, height: 60, fill: '#6189ae', zIndex: 1 }
  const name = { ...painted, id: 'name', sourceShapeId: -2, x: 100, y: 300 }
  const photo = { ...painted, id: 'photo', sourceShapeId: -3, x: 88, y: 284, width: 40, height: 40 }
  const person = { ...name, id: 'person', sourceShapeId: -1, fill: 'none', stroke: 'none', children: [name, photo] }
  const manager = { ...painted, id: 'manager', sourceShapeId: -4, x: 100, y: 100 }
  const line = { ...LINK, sourceShapeId: -5, connectorType: 'elbow', fromShapeId: -4, toShapeId: -1 }
  for (const element of [person, manager, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(lineOf(drawing.page)).toMatchObject({ x: 150, y: 160, width: 0, height: 140 })
})

// The text of the master is measured as 0 wide, as its name isn't typed yet. Taken literally, that
// would leave a name no room, so the margins are 0 on both sides and the text may use all 192
// pixels. A property without any value comes as an empty text.
test('a device that is placed has data, and room for its name, though that is as wide as its text in the master', () => {
  const content = `${RECTANGLE}<Section N="Property"><Row N="Room"/></Section>`
  const master = shape({ id: 5, cells: `${BOX} TxtWidth=0|TEXTWIDTH(TheText) TxtPinX=1|Width*0.5`, content })
  const { kernel } = new TestDrawing(drawingFile({ shapes: [], master }))
  const { stencil } = kernel.request<{ stencil: VsdxStencil }>({ op: 'documentStencil' })
  const shapeData = { Room: { label: 'Room', value: '' } }
  expect(stencil.shapes).toMatchObject([{ width: 192, textMargins: { left: 0, right: 0 }, shapeData }])
})

// A master with two ends becomes a preset for a connector, not for a box. It is placed with its
// middle at (148, 148), and being one inch in either direction it begins at 148 - 48 = 100. The
// same has to hold after the file has been written.
test('the connector that drawings have among their masters is placed as one', () => {
  const ends = 'BeginX=0 BeginY=1 EndX=1 EndY=0 PinX=0.5 PinY=0.5 Width=1 Height=-1 LocPinX=0.5 LocPinY=-0.5 ObjType=2'
  const bend = outline('MoveTo X=0 Y=0', 'LineTo X=0 Y=-1', 'LineTo X=1 Y=-1')
  const drawing = new TestDrawing(drawingFile({ shapes: [], master: shape({ id: 5, cells: ends, content: bend }) }))
  const { stencil } = drawing.kernel.request<{ stencil: VsdxStencil }>({ op: 'documentStencil' })
  const identity = { id: 'new', sourceShapeId: -1 }
  const element = shapeFromPreset(stencil.shapes[0]!, drawing.page, identity, { x: 148, y: 148 })
  expect(element).toMatchObject({ kind: 'connector', x: 100, y: 100, width: 96, height: 96 })
  drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(drawing.reopened().page.elements).toMatchObject([{ kind: 'connector', x: 100, y: 100 }])
})

// Each device is a group of 94 by 94 without paint, whose picture covers only the heights from 32
// to 62 within it. After the moves the frames of the third and the fifth device overlap in height,
// so a line that kept out of all the frames would find no way between them.
test('where it is narrow, a line runs through the room around a device, not through its picture', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId, element })
  const bare = { kind: 'shape', shapeType: 'Shape', width: 94, fill: 'none', stroke: 'none', zIndex: 1 }
  const device = (number: number, x: number, y: number) => {
    const picture = {
      ...bare,
      id: `p${number}`,
      sourceShapeId: -number - 20,
      x,
      y: y + 32,
      height: 30,
      fill: '#ffffff',
    }
    add({ ...bare, id: `n${number}`, sourceShapeId: -number, x, y, height: 94, children: [picture] })
  }
  const places = [
    [100, 100],
    [100, 206],
    [100, 311],
    [542, 100],
    [542, 206],
  ] as const
  for (const [i, [x, y]] of places.entries()) device(i + 1, x, y)
  add({ ...LINK, sourceShapeId: -9, connectorType: 'elbow', fromShapeId: -1, toShapeId: -2 })
  // The second device goes to the other column, to y = 311. Then the whole column goes down by 53,
  // which brings its devices to 153, 259 and 364.
  drawing.apply({ type: 'elements.move', pageId, elementIds: ['n2'], dx: 442, dy: 105 })
  drawing.apply({ type: 'elements.move', pageId, elementIds: ['n2', 'n4', 'n5'], dx: 0, dy: 53 })
  const turn = Number(/L [\d.]+ ([\d.]+)/.exec((lineOf(drawing.page) as VsdxConnector).path)![1])
  // The line must turn between the two pictures: below that of the fifth device, which ends at 259
  // + 62 = 321, and above that of the third, which begins at 311 + 32 = 343.
  expect(turn).toBeGreaterThan(206 + 53 + 62)
  expect(turn).toBeLessThan(311 + 32)
})

// The left edge of the box lies at 576, but the slanted outline passes its middle height further
// in. The connection point at a tenth of the width gives 576 + 10 = 586 and 400 + 30 = 430, which
// is where the line has to end.
test('connectors reach the outline of a slanted shape, whose text breaks in the file as on the screen', () => {
  const drawing = connected()
  const connectionPoints = [
    { x: 0.5, y: 0 },
    { x: 0.1, y: 0.5 },
  ]
  const data = { id: 'data', sourceShapeId: -4, kind: 'shape', shapeType: 'flowChartInputOutput', text: 'Address' }
  const element = { ...data, x: 576, y: 400, width: 100, height: 60, zIndex: 10, connectionPoints }
  drawing.apply({ type: 'element.add', pageId: 0, element })
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'link', changes: { toShapeId: -4 } })
  const { x, y, width, height } = lineOf(drawing.page)
  expect([x + width, y + height]).toEqual([586, 430])
  const saved = drawing.reopened().page.elements.find((one) => one.kind === 'shape' && one.text === 'Address')
  // The slanted sides leave the text less room than the box has. The file gets margins for this,
  // so that another program breaks the lines at the same words.
  expect(saved).toHaveProperty('textMargins', { left: 10, right: 10, top: 7, bottom: 7 })
})

// The device has a height of 0.004, and the member in front of it one of 20. Growing to 10 would
// multiply heights by 2500. So the member is stretched in width only, from 100 to 200, and keeps
// its height.
test('a device that stands on a line keeps its height when the line gets one', () => {
  const drawing = open(...TWO_BOXES)
  const look = { kind: 'shape', shapeType: 'rect', zIndex: 0 }
  const front = { ...look, id: 'front', sourceShapeId: -5, x: 0, y: 480, width: 100, height: 20 }
  const device = { ...look, id: 'device', sourceShapeId: -4, x: 0, y: 500, width: 100, height: 0.004 }
  drawing.apply({ type: 'element.add', pageId: 0, element: { ...device, zIndex: 10, children: [front] } })
  const changes = { y: 490, height: 10, width: 200 }
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'device', changes })
  const { children } = drawing.page.elements.find(({ id }) => id === 'device') as VsdxShape
  expect(children![0]).toMatchObject({ width: 200, height: 20 })
})

// The margins put the name below the device, from 50 to 70 while the box ends at 50. A line that
// left at the bottom would run through it. Two more devices stand to the right and to the left,
// for lines that already occupy those sides.
test('a new line leaves the name beneath a device free where it can leave from another side', () => {
  const textMargins = { left: 0, right: 0, top: 50, bottom: -20 }
  const device = (number: number, x: number, y: number) => {
    const look = {
      kind: 'shape',
      shapeType: 'rect',
      fill: '#ffffff',
      text: 'Switch',
      textMargins,
      width: 100,
      height: 50,
    }
    return {
      type: 'element.add',
      pageId: 0,
      element: { ...look, id: `n${number}`, sourceShapeId: -number, x, y, zIndex: 0 },
    }
  }
  // Builds a new drawing for each call, with the target at the given x and a height of 200. With
  // `hasAnother` one line already leaves the device on its right and another arrives, and the line
  // to be tested comes last.
  const startOf = (x: number, hasAnother = false) => {
    const drawing = open()
    const element = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', fromShapeId: -1, toShapeId: -2 }
    const another = { ...element, id: 'another', sourceShapeId: -8, toShapeId: -3 }
    const arriving = { ...element, id: 'arriving', sourceShapeId: -7, fromShapeId: -4, toShapeId: -1 }
    drawing.apply(device(1, 0, 0), device(2, x, 200), device(3, 200, 10), device(4, -200, 0))
    for (const element of hasAnother ? [another, arriving] : [])
      drawing.apply({ type: 'element.add', pageId: 0, element })
    drawing.apply({ type: 'element.add', pageId: 0, element })
    return lineOf(drawing.page)
  }
  expect(startOf(200)).toMatchObject({ x: 100, y: 25 })
  expect(startOf(200, true)).toMatchObject({ x: 100, y: 25 })
  // Down into the other device, not round it.
  expect(startOf(80)).toMatchObject({ x: 100, y: 25, width: 30, height: 175 })
  // The target stands right below, and the line still leaves at the right, (100, 25). The width of
  // 0 says that it also arrives at the right side of the other device, so it goes round both
  // names.
  expect(startOf(0)).toMatchObject({ x: 100, y: 25, width: 0 })
  expect(startOf(0, true)).toMatchObject({ x: 100, y: 25, width: 0 })
  // Here the target lies far to the left and both sides are in use. The top at (50, 0) remains, as
  // the name still keeps the bottom free of lines.
  expect(startOf(-300, true)).toMatchObject({ x: 50, y: 0 })
})

// The shelf is a line at y = 300 with its words from 285 to 295 above it, and what stands on it
// reaches up to 280. The line comes down to that height, 50 + 230 = 280, in the middle at 50 + 110
// = 160. Treating the words as an obstacle would send it round to another side, though they belong
// to its own target.
test('a line comes to a device from above, though its words stand there beside the box that has no height', () => {
  const drawing = open()
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0 }
  const server = { ...look, id: 'server', sourceShapeId: -1, x: 0, y: 0, width: 100, height: 50 }
  const front = { ...look, id: 'front', sourceShapeId: -3, x: 120, y: 280, width: 80, height: 20 }
  const words = { text: 'Shelf 4', textMargins: { left: 0, right: 0, top: -15, bottom: 5 } }
  const box = { ...look, fill: 'none', stroke: 'none', x: 120, y: 300, width: 80, height: 0.004 }
  const shelf = { ...box, ...words, id: 'shelf', sourceShapeId: -2, children: [front] }
  const line = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', fromShapeId: -1, toShapeId: -2 }
  for (const element of [server, shelf, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(lineOf(drawing.page)).toMatchObject({ x: 50, y: 50, width: 110, height: 230 })
})

// The name of the router begins 65 below its top, at 361, and the router ends at 339. The line
// turns off in between, at 350. The middle of the rack is at 229.5, and the right edge of the
// server at 230, so going down there straight away would run along the server. The line stays at
// 331.5 until it has passed the server's lower edge at 480.
test('a line that turns off above the name of its device doesn’t run on the edge of another one', () => {
  const drawing = open()
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0 }
  const name = { text: 'Router', textMargins: { left: -24, right: -24, top: 65, bottom: -42 } }
  const router = { ...look, ...name, id: 'router', sourceShapeId: -1, x: 386, y: 296, width: 94, height: 43 }
  const server = { ...look, id: 'server', sourceShapeId: -2, x: 165, y: 401, width: 65, height: 79 }
  const rack = { ...look, id: 'rack', sourceShapeId: -3, x: 182, y: 604, width: 95, height: 315 }
  const glue = { fromShapeId: -1, fromConnectionSite: 2, toShapeId: -3, toConnectionSite: 0 }
  const line = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', ...glue }
  for (const element of [router, server, rack, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  const { path } = lineOf(drawing.page) as VsdxConnector
  expect(path).toBe('M 433 339 L 433 350 L 331.5 350 L 331.5 546 L 229.5 546 L 229.5 604')
})

// The router stands within the room, and the line has to leave through the upper edge, where the
// name is centred. The area tested is that of the words alone, 165 wide around the middle of the
// room at 342.5. Four corners are the least for a line with one step, so passing the name must not
// cost an additional bend.
test('a line out of a box that holds its device passes the name at the top of that box', () => {
  const drawing = open()
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0 }
  const name = { text: 'Cupboard under the stairs', verticalAlignment: 'top' }
  const room = { ...look, ...name, id: 'room', sourceShapeId: -1, x: 130, y: 300, width: 425, height: 254 }
  const router = { ...look, id: 'router', sourceShapeId: -2, x: 194, y: 370, width: 94, height: 43 }
  const hub = { ...look, id: 'hub', sourceShapeId: -3, x: 526, y: 185, width: 94, height: 30 }
  const glue = { fromShapeId: -2, fromConnectionSite: 1, toShapeId: -3, toConnectionSite: 3 }
  const line = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', ...glue }
  for (const element of [room, router, hub, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  const { path } = lineOf(drawing.page) as VsdxConnector
  const corners = Array.from(path.matchAll(/([\d.]+) ([\d.]+)/g), ([, x, y]) => ({ x: Number(x), y: Number(y) }))
  expect(runsThrough(corners, { x: 260, y: 307, width: 165, height: 18 })).toBe(false)
  expect(corners).toHaveLength(4)
})

// The name stands in a member at the top of the frame and starts at the left. `Kiln` is so short
// that the straight line at x = 82 passes beside it.
test('a line to a step in a frame passes the name of that frame, also once the name gets longer', () => {
  const drawing = open()
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0 }
  const heading = { ...look, id: 'name', fill: 'none', textAlignment: 'left', text: 'Kiln' }
  const children = [{ ...heading, sourceShapeId: -4, x: 0, y: 200, width: 288, height: 30 }]
  const frame = { ...look, id: 'frame', sourceShapeId: -1, x: 0, y: 200, width: 288, height: 192, children }
  const step = (number: number, y: number) => {
    const place = { x: 10, y, width: 144, height: 100 }
    return { ...look, ...place, id: `n${number}`, sourceShapeId: -number }
  }
  const line = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', fromShapeId: -2, toShapeId: -3 }
  const elements = [{ ...frame, semanticRole: 'container' }, step(2, 0), step(3, 280), line]
  for (const element of elements) drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(lineOf(drawing.page)).toHaveProperty('path', 'M 82 100 L 82 280')
  const named = [{ ...children[0], text: 'Kiln and shelves' }]
  // The longer name reaches to about x = 120 and so across the line at 82. The change concerns a
  // member of the frame and none of the shapes that the line joins, and yet the line has to be
  // laid anew.
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'frame', changes: { children: named } })
  const { path } = lineOf(drawing.page) as VsdxConnector
  const corners = Array.from(path.matchAll(/([\d.]+) ([\d.]+)/g), ([, x, y]) => ({ x: Number(x), y: Number(y) }))
  expect(runsThrough(corners, { x: 10, y: 207, width: 110, height: 16 })).toBe(false)
})

// The plan is a group without paint that holds a person and a step. The line comes from another
// person below and is glued to the plan at (170, 130), which is the left side of the step. The
// straight way up would lead through the first person and the name beneath, together from 100 to
// 182.
test('a line to a member of a plan passes the people there and their names, and its label stands on none', () => {
  const drawing = open()
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0 }
  const textMargins = { left: -20, right: -20, top: 66, bottom: -22 }
  const name = { ...look, text: 'Housing Providers\n', textMargins }
  const person = (number: number, y: number) => {
    const place = { x: 60, y, width: 60, height: 60 }
    return { ...name, ...place, id: `n${number}`, sourceShapeId: -number }
  }
  const step = { ...look, id: 'step', sourceShapeId: -3, text: 'Upload', x: 170, y: 110, width: 120, height: 40 }
  const plan = { ...look, id: 'plan', sourceShapeId: -4, x: 0, y: 0, width: 700, height: 500, fill: 'none' }
  const glue = {
    fromShapeId: -2,
    fromConnectionSite: 0,
    toShapeId: -4,
    toConnectionPosition: { x: 170 / 700, y: 0.26 },
  }
  const line = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', ...glue }
  for (const element of [{ ...plan, stroke: 'none', children: [person(1, 100), step] }, person(2, 205), line]) {
    drawing.apply({ type: 'element.add', pageId: 0, element })
  }
  const { id: elementId } = lineOf(drawing.page)
  // The label is added after the line was laid, so its place is chosen on the finished way. It has
  // to stand more than 20 to the right of the first person's name, which ends at 135.
  drawing.apply({ type: 'element.update', pageId: 0, elementId, changes: { text: 'monthly' } })
  const { path, textBox } = lineOf(drawing.page) as VsdxConnector
  const corners = Array.from(path.matchAll(/([\d.]+) ([\d.]+)/g), ([, x, y]) => ({ x: Number(x), y: Number(y) }))
  const named = { x: 45, y: 100, width: 90, height: 82 }
  expect(corners.at(-1)).toEqual({ x: 170, y: 130 })
  expect(runsThrough(corners, named)).toBe(false)
  expect(textBox!.x).toBeGreaterThan(named.x + named.width + 20)
})

// The third person stands at (270, 134), over the name of the first one, which covers 160 to 300
// in width and 156 to 172 in height. So the target itself touches an obstacle, and a search that
// gave up there would ignore the other names too. The line turns at 143, before the names begin at
// 160.
test('a line to a person that stands on the name of another still passes the names between', () => {
  const drawing = open()
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0 }
  const name = { ...look, text: 'Content Approvers', textMargins: { left: -40, right: -40, top: 66, bottom: -22 } }
  const people = [
    [200, 90],
    [200, 200],
    [270, 134],
  ]
  for (const [i, [x, y]] of people.entries()) {
    const element = { ...name, x, y, width: 60, height: 60, id: `n${i + 1}`, sourceShapeId: -i - 1 }
    drawing.apply({ type: 'element.add', pageId: 0, element })
  }
  const step = { ...look, id: 'step', sourceShapeId: -4, x: 0, y: 300, width: 120, height: 40 }
  const glue = { fromShapeId: -4, fromConnectionSite: 1, toShapeId: -3, toConnectionSite: 3 }
  const line = { ...LINK, sourceShapeId: -9, connectorType: 'elbow', ...glue }
  for (const element of [step, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  expect((lineOf(drawing.page) as VsdxConnector).path).toMatch(/^M 120 320 L 143\./)
})

// The label takes the colour of what lies beneath it, so that the line seems interrupted there.
// The same is asked of a lane and of a plain rectangle on which another shape stands.
test.each([
  ['lane', 'crossFunctionalSwimlane'],
  ['box with other shapes', 'rect'],
])('labels have the colour of the %s on which they stand, unless they were given another one', (_, shapeType) => {
  const drawing = open()
  const place = { x: 0, y: 0, width: 600, height: 100, zIndex: 0 }
  const look = { kind: 'shape', shapeType, fill: '#F2F2F2' }
  const lane = { ...place, ...look, id: 'lane', sourceShapeId: -1 }
  const step = {
    ...lane,
    id: 'step',
    sourceShapeId: -2,
    shapeType: 'rect',
    x: 20,
    y: 20,
    width: 50,
    height: 50,
    zIndex: 1,
  }
  const way = { x: 100, y: 50, width: 200, height: 0 }
  const line = { ...LINK, ...way, id: 'link', sourceShapeId: -9, connectorType: 'elbow', text: 'yes' }
  // Makes one change and returns the ground of the label afterwards. The calls build on one
  // another: the label follows the lane through two fills, falls back to white when the lane has
  // none, and keeps the yellow that was given to it even when the lane changes again.
  const groundAfter = (elementId: string, changes: object) => {
    drawing.apply({ type: 'element.update', pageId: 0, elementId, changes })
    return (lineOf(drawing.page) as VsdxConnector).textBackground
  }
  for (const element of [lane, step, line]) drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(groundAfter('link', { text: 'no' })).toBe('#F2F2F2')
  expect(groundAfter('lane', { fill: '#D5E3F0' })).toBe('#D5E3F0')
  expect(groundAfter('lane', { fill: 'none' })).toBe('#ffffff')
  expect(groundAfter('link', { textBackground: '#FFFF00' })).toBe('#FFFF00')
  expect(groundAfter('lane', { fill: '#F2F2F2' })).toBe('#FFFF00')
})

// After the first move the second box stands above and to the right, 138 away in width and 154 in
// height, and the line keeps its start at the right side. Only far above does it change to the
// upper side. The moves add up, so each one starts from where the last one ended.
test('lines keep their sides of a shape that is moved a little, as long as they lead to the others', () => {
  const drawing = connected()
  const startOf = (dx: number, dy: number) => {
    drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx, dy })
    const { x, y } = lineOf(drawing.page)
    return [x, y]
  }
  const before = startOf(0, 0)
  // Nearer above than beside, then far above.
  expect(startOf(-150, -250)).toEqual(before)
  const [x, top] = startOf(0, -300)
  expect(x).not.toBe(before[0])
  // From there it passes the other one, and stands nearer below than beside it.
  expect(startOf(0, 740)).toEqual([x, 2 * before[1]! - top!])
})

// One line goes down from the first box, the other to the right. Then the right-hand target moves
// to (210, 400), below and hardly to the right, where the lower side would be the natural start.
// That one is taken, so the line stays at the right side and the first line isn't moved either.
test('a line that comes round to the side where another one leaves takes the next side', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId, element })
  const look = { kind: 'shape', shapeType: 'rect', width: 100, height: 60, zIndex: 0 }
  const box = (number: number, x: number, y: number) =>
    add({ ...look, id: `box-${number}`, sourceShapeId: -number, x, y })
  const line = (id: string, number: number, toShapeId: number) =>
    add({ ...LINK, id, sourceShapeId: -number, connectorType: 'elbow', path: '', fromShapeId: -1, toShapeId })
  box(1, 100, 100)
  box(2, 100, 300)
  box(3, 400, 100)
  line('yes', 4, -2)
  line('no', 5, -3)
  expect(lineOf(drawing.page, 'no')).toMatchObject({ x: 200, y: 130 })
  drawing.apply({ type: 'elements.move', pageId, elementIds: ['box-3'], dx: -190, dy: 300 })
  expect(lineOf(drawing.page, 'yes')).toMatchObject({ x: 150, y: 160 })
  expect(lineOf(drawing.page, 'no')).toMatchObject({ x: 200, y: 130 })
})

// A thousandth of a pixel is not seen, but decides which of two steps is higher. With both signs
// the line back must leave and arrive at the lower sides, at y = 160. Choosing by the bare
// comparison could send one end over the top and the other below. The positions are rounded
// because the offset itself remains in them.
test.each([0.001, -0.001])('a line back between steps that are level but for %f runs on one side of them', (off) => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId, element })
  const look = { kind: 'shape', shapeType: 'rect', width: 100, height: 60, zIndex: 0 }
  add({ ...look, id: 'first', sourceShapeId: -1, x: 100, y: 100 })
  add({ ...look, id: 'last', sourceShapeId: -2, x: 400, y: 100 + off })
  const line = { ...LINK, connectorType: 'elbow', path: '' }
  add({ ...line, id: 'on', sourceShapeId: -3, fromShapeId: -1, toShapeId: -2 })
  add({ ...line, id: 'back', sourceShapeId: -4, fromShapeId: -2, toShapeId: -1 })
  const { x, y, width, height } = lineOf(drawing.page, 'back')
  expect([x, y, x + width, y + height].map(Math.round)).toEqual([450, 160, 150, 160])
})

// All three lines cross the free space from 200 to 400, whose middle is 300. The first turns
// there. The second joins other shapes and would lie on top of the first, so it keeps 24 away, at
// 276. The third ends at the same shape as the first and may share the place, which reads as lines
// that come together.
test('lines between other shapes run beside one another, those that lead to the same place may meet', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 100, height: 60, zIndex: 0 }
  const places = [
    { x: 100, y: 100 },
    { x: 100, y: 300 },
    { x: 400, y: 300 },
    { x: 400, y: 180 },
    { x: 100, y: 0 },
  ]
  for (const [i, place] of places.entries()) add({ ...look, ...place, id: `box-${i + 1}`, sourceShapeId: -i - 1 })
  const sides = { connectorType: 'elbow', fromConnectionSite: 1, toConnectionSite: 3 }
  const turnOf = (number: number, fromShapeId: number, toShapeId: number) => {
    add({ ...LINK, ...sides, id: `line-${number}`, sourceShapeId: -number, fromShapeId, toShapeId })
    // With the sides given, each path begins with a horizontal piece, so the first x after the
    // start is that of the turn.
    const { path } = lineOf(drawing.page, `line-${number}`) as VsdxConnector
    return Number(/L ([\d.]+)/.exec(path)![1])
  }
  expect([turnOf(6, -1, -3), turnOf(7, -2, -4), turnOf(8, -5, -3)]).toEqual([300, 276, 300])
})

// The first line takes the middle of the gap, 230. The second would turn at the same height and
// share the stretch between the columns. It goes across in two halves instead, at 198 and 262,
// each 32 from the first, and crosses it at x = 300 in a vertical piece where the crossing is
// plain to see.
test('two lines that change sides between the same rows cross where people see it, and share no piece', () => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 100, height: 60, zIndex: 0 }
  for (const [i, [x, y]] of [
    [100, 100],
    [400, 100],
    [100, 300],
    [400, 300],
  ].entries())
    add({ ...look, x, y, id: `box-${i + 1}`, sourceShapeId: -i - 1 })
  const line = { ...LINK, connectorType: 'elbow', fromConnectionSite: 2, toConnectionSite: 0 }
  add({ ...line, id: 'yes', sourceShapeId: -5, fromShapeId: -1, toShapeId: -4 })
  add({ ...line, id: 'no', sourceShapeId: -6, fromShapeId: -2, toShapeId: -3 })
  expect(['yes', 'no'].map((id) => (lineOf(drawing.page, id) as VsdxConnector).path)).toEqual([
    'M 150 160 L 150 230 L 450 230 L 450 300',
    'M 450 160 L 450 198 L 300 198 L 300 262 L 150 262 L 150 300',
  ])
})

// Five steps stand in a row with gaps of 80, and the others below them. Each line is laid with
// regard to those that are there already, so the order of the calls is part of the case.
test('lines between steps keep off labels, turn off no more often than they have to, and don’t meet head on', () => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 144, height: 108, zIndex: 0 }
  const row = [0, 224, 448, 672, 896].map((x) => [x, 100])
  for (const [i, [x, y]] of [...row, [0, 395], [0, 565], [224, 565], [0, 800]].entries())
    add({ ...look, x, y, id: `step-${i}`, sourceShapeId: -1 - i })
  // The number of elements goes into the number of the line, which keeps it unique however many
  // were added. The text is set afterwards, and the path is read only then, so it is the one that
  // takes the label into account.
  const link = (from: number, to: number, text?: string) => {
    const id = `${from}-${to}`
    const ends = { fromShapeId: -1 - from, toShapeId: -1 - to, connectorType: 'elbow' }
    add({ ...LINK, ...ends, id, sourceShapeId: -9 - drawing.page.elements.length })
    if (text) drawing.apply({ type: 'element.update', pageId: 0, elementId: id, changes: { text } })
    return (lineOf(drawing.page, id) as VsdxConnector).path
  }
  for (const from of [0, 1, 2, 3]) link(from, from + 1)
  // Joining two steps of a row that have another between them, the line runs below the row, 28
  // under its lower edge at 208.
  expect(link(1, 3, 'part in the drawer')).toBe('M 296 208 L 296 236 L 744 236 L 744 208')
  // Below the label, not through it.
  expect(link(0, 3, 'no')).toBe('M 72 208 L 72 252 L 744 252 L 744 208')
  // Above the row, for the line before leaves the step below it.
  expect(link(4, 1)).toBe('M 968 100 L 968 72 L 296 72 L 296 100')
  // With free ground between the steps it turns halfway, at (503 + 565) / 2 = 534.
  expect(link(5, 7)).toBe('M 72 503 L 72 534 L 296 534 L 296 565')
  // These two only prepare the last case: they occupy sides of the step from which the next line
  // leaves.
  link(7, 6)
  link(6, 8)
  // On one level they would look like a line from the upper step to the lower one.
  expect(link(6, 7)).toBe('M 72 565 L 72 550 L 296 550 L 296 565')
})

// The decision has lines at its left, right and lower corners; only the upper one is free. But the
// new target lies to the lower right, and starting at the top would lead away from it. So the line
// shares the right corner at (300, 230) and turns off halfway to the next step, at 350.
test('a decision with lines at all other sides sends the next one towards its step, not round above', () => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 100, height: 60, zIndex: 0 }
  add({ ...look, id: 'choice', sourceShapeId: -1, shapeType: 'flowChartDecision', x: 200, y: 200 })
  const places = [
    [0, 200],
    [400, 200],
    [200, 400],
    [600, 360],
  ]
  for (const [i, [x, y]] of places.entries()) add({ ...look, x, y, id: `step-${i}`, sourceShapeId: -i - 2 })
  const line = { ...LINK, connectorType: 'elbow', fromShapeId: -1 }
  add({ ...line, id: 'in', sourceShapeId: -7, fromShapeId: -2, toShapeId: -1 })
  for (const to of [-3, -4, -5]) add({ ...line, id: `to${to}`, sourceShapeId: to - 10, toShapeId: to })
  expect((lineOf(drawing.page, 'to-5') as VsdxConnector).path).toBe('M 300 230 L 350 230 L 350 390 L 600 390')
})

// Two lines leave the decision at its right and lower corners. The third comes from the lower
// right and would most easily arrive at one of them, where the arrowhead would stand against a
// line going the other way. Both the upper corner (250, 200) and the left one (200, 230) are
// accepted.
test('a line that comes back to a decision arrives at a free corner, not against a line that leaves there', () => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 100, height: 60, zIndex: 0 }
  add({ ...look, id: 'choice', sourceShapeId: -1, shapeType: 'flowChartDecision', x: 200, y: 200 })
  for (const [i, [x, y]] of [
    [400, 200],
    [200, 400],
    [600, 360],
  ].entries())
    add({ ...look, x, y, id: `step-${i}`, sourceShapeId: -i - 2 })
  const line = { ...LINK, connectorType: 'elbow' }
  for (const to of [-2, -3]) add({ ...line, id: `to${to}`, sourceShapeId: to - 10, fromShapeId: -1, toShapeId: to })
  add({ ...line, id: 'back', sourceShapeId: -7, fromShapeId: -4, toShapeId: -1 })
  expect((lineOf(drawing.page, 'back') as VsdxConnector).path).toMatch(/ (250 200|200 230)$/)
})

// The two decisions at the left are only 33 apart, from 308 to 341. The first line turns in the
// middle of that, at 324.5. A second one would have to lie right beside it, so it leaves its shape
// at the right corner and uses the gap between the columns, from 144 to 177, with its middle at
// 160.5.
test('where there is no room for two lines between decisions, the other one leaves from the side', () => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'flowChartDecision', fill: '#ffffff', width: 144, height: 108, zIndex: 0 }
  for (const [i, [x, y]] of [
    [0, 200],
    [0, 341],
    [177, 400],
    [177, 141],
  ].entries())
    add({ ...look, x, y, id: `box-${i + 1}`, sourceShapeId: -i - 1 })
  const line = { ...LINK, connectorType: 'elbow' }
  add({ ...line, id: 'first', sourceShapeId: -5, fromShapeId: -1, toShapeId: -3 })
  add({ ...line, id: 'second', sourceShapeId: -6, fromShapeId: -2, toShapeId: -4 })
  expect(['first', 'second'].map((id) => (lineOf(drawing.page, id) as VsdxConnector).path)).toEqual([
    'M 72 308 L 72 324.5 L 249 324.5 L 249 400',
    'M 144 395 L 160.5 395 L 160.5 195 L 177 195',
  ])
})

// In the first row the other target stands to the lower left, so both lines can start at (150,
// 160) and part below, as in a chart of people. In the second it stands between the two shapes,
// and a line straight down would run into it. A decision gives each of its lines a corner of its
// own, so its second line starts at (200, 130) though there would be room.
test.each([
  ['a manager, beside a line that turns off', 'rect', 0, 300, [150, 160]],
  ['a step, not beside a line to the next one', 'rect', 100, 200, [200, 130]],
  ['a decision, beside no other line', 'flowChartDecision', 0, 300, [200, 130]],
] as const)('a line to a shape straight below leaves %s', (_, shapeType, x, y, [left, top]) => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId, element })
  const look = { kind: 'shape', shapeType: 'rect', width: 100, height: 60, zIndex: 0 }
  add({ ...look, id: 'upper', sourceShapeId: -1, x: 100, y: 100, shapeType })
  add({ ...look, id: 'other', sourceShapeId: -2, x, y })
  add({ ...look, id: 'lower', sourceShapeId: -3, x: 100, y: 300 })
  const line = { ...LINK, connectorType: 'elbow', path: '', fromShapeId: -1 }
  add({ ...line, id: 'first', sourceShapeId: -4, toShapeId: -2 })
  add({ ...line, id: 'second', sourceShapeId: -5, toShapeId: -3 })
  expect(lineOf(drawing.page, 'second')).toMatchObject({ x: left, y: top })
})

// Straight lines take no corners, so the side where they leave decides whether they run through
// their own shape. The right side already has an arriving line, but the target is at the right
// too. The line starts at the middle of that side, (200, 150), and ends at (300, 190).
test('a straight line leaves a shape beside an arriving one rather than run through the shape', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId, element })
  const places = [100, 100, 300, 20, 300, 140, 100, 400]
  for (const id of [1, 2, 3, 4]) {
    // The list holds x and y by turns. Shape 1 starts at index 0 and shape 2 at index 2, and the
    // two names take the first two values of the rest.
    const [x, y] = places.slice(2 * id - 2)
    const look = { kind: 'shape', shapeType: 'rect', width: 100, height: 100, zIndex: 0 }
    add({ ...look, id: `box-${id}`, sourceShapeId: -id, x, y })
  }
  const line = { ...LINK, connectorType: 'straight', path: '' }
  add({ ...line, id: 'arriving', sourceShapeId: -5, fromShapeId: -2, toShapeId: -1 })
  add({ ...line, id: 'below', sourceShapeId: -6, fromShapeId: -1, toShapeId: -4 })
  add({ ...line, id: 'leaving', sourceShapeId: -7, fromShapeId: -1, toShapeId: -3 })
  expect(lineOf(drawing.page, 'leaving')).toMatchObject({ x: 200, y: 150, width: 100, height: 40 })
  // With one more attribute, for instance.
  drawing.apply({ type: 'element.update', pageId, elementId: 'box-1', changes: { height: 120 } })
  for (const id of ['arriving', 'leaving']) {
    const { x, width } = lineOf(drawing.page, id)
    // One line runs to the left and the other to the right, so the two ends are sorted before they
    // are compared. Both must still span the gap from 200 to 300 after the shape has grown higher.
    expect([x, x + width].toSorted((a, b) => a - b)).toEqual([200, 300])
  }
})

// The two ellipses overlap by 2 pixels: the upper one ends at 274 and the lower one begins at 272.
// There is no way between them. The line to the lower one has to arrive at the middle of its left
// side, 272 + 22 = 294, without touching the upper one.
test('a line to the second of two steps that stand close together doesn’t run through the first one', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const places = [
    [80, 200, 60, 60],
    [200, 230, 120, 44],
    [200, 272, 120, 44],
  ] as const
  for (const [index, [x, y, width, height]] of places.entries()) {
    const look = { id: `step-${index}`, kind: 'shape', shapeType: 'ellipse', fill: '#FFFFFF', zIndex: index }
    drawing.apply({
      type: 'element.add',
      pageId,
      element: { ...look, sourceShapeId: -1 - index, x, y, width, height },
    })
  }
  const element = { ...LINK, connectorType: 'elbow', path: '', sourceShapeId: -9, fromShapeId: -1, toShapeId: -3 }
  drawing.apply({ type: 'element.add', pageId, element })
  const { x, y, width, height } = lineOf(drawing.page)
  expect([x + width, y + height]).toEqual([200, 294])
})

// The person is a group of 90 in height of which the figure fills the upper 60. The middle of the
// figure lies at 130 and that of the oval at 140. Instead of a step of 10 the line starts at 140,
// which the side of the figure, from 100 to 160, still reaches.
test('a line to somebody who stands nearly level with a shape has no step', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const look = { kind: 'shape', shapeType: 'rect', zIndex: 0 }
  const figure = { ...look, id: 'figure', sourceShapeId: -3, fill: '#FFFFFF', x: 0, y: 100, width: 60, height: 60 }
  const room = { fill: 'none', stroke: 'none', x: 0, y: 100, width: 60, height: 90 }
  const person = { ...look, ...room, id: 'person', sourceShapeId: -1, children: [figure] }
  const oval = { ...figure, id: 'oval', sourceShapeId: -2, shapeType: 'ellipse', x: 200, y: 118, height: 44 }
  const line = { ...LINK, connectorType: 'elbow', path: '', sourceShapeId: -9, fromShapeId: -1, toShapeId: -2 }
  for (const element of [person, oval, line]) drawing.apply({ type: 'element.add', pageId, element })
  expect(lineOf(drawing.page)).toHaveProperty('path', 'M 60 140 L 200 140')
  // Doubles place and size. Both shapes are changed in one call, so the line is laid once for the
  // new places and not for a state in which only one of them has grown. The straight height
  // doubles to 280.
  const larger = ({ id, x, y, width, height }: Omit<typeof figure, 'fill'>) => {
    const changes = { x: 2 * x, y: 2 * y, width: 2 * width, height: 2 * height }
    return { type: 'element.update', pageId, elementId: id, changes } as const
  }
  drawing.apply(larger(person), larger(oval))
  expect(lineOf(drawing.page)).toHaveProperty('path', 'M 120 280 L 400 280')
})

// The line runs at 125. When the rectangle grows to a height of 90, its middle moves to 145, but
// its side from 100 to 190 still contains 125, so the line may stay. At y = 140 the side begins
// below the line, and it has to change.
test('a straight line between two steps stays straight when one of them gets higher, as far as its side reaches it', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const step = (number: number, shapeType: string, x: number) => {
    const look = { id: `step-${number}`, sourceShapeId: -number, kind: 'shape', shapeType, fill: '#FFFFFF', zIndex: 0 }
    return { ...look, x, y: 100, width: 100, height: 50 }
  }
  const line = { ...LINK, connectorType: 'elbow', path: '', sourceShapeId: -9, fromShapeId: -1, toShapeId: -2 }
  for (const element of [step(1, 'rect', 100), step(2, 'flowChartDecision', 300), line])
    drawing.apply({ type: 'element.add', pageId, element })
  const straight = 'M 200 125 L 300 125'
  const pathAfter = (index: number, changes: object) => {
    const { id: elementId } = drawing.page.elements.filter(({ kind }) => kind === 'shape')[index]!
    drawing.apply({ type: 'element.update', pageId, elementId, changes })
    return (lineOf(drawing.page) as VsdxConnector).path
  }
  expect(pathAfter(0, { height: 90 })).toBe(straight)
  expect(pathAfter(1, { width: 120 })).toBe(straight)
  expect(pathAfter(0, { y: 140 })).not.toBe(straight)
  expect(pathAfter(0, { y: 100, height: 50 })).toBe(straight)
  // It holds on to the tip of a decision.
  expect(pathAfter(1, { height: 90 })).not.toBe(straight)
})

// The first step sends the line out at y = 125, and the third has its upper edge at 130. A line
// that ran on to the middle before turning would pass 5 pixels above that edge and look like a
// part of it. It has to turn more than 8 before the step begins at 320.
test.each([
  ['that stands there', 130],
  ['that is moved there', 330],
])('a line turns off before a shape %s rather than run right above it', (_name, top) => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const places = [
    [100, 100, 100, 50],
    [500, 60, 100, 50],
    [320, top, 120, 50],
  ] as const
  for (const [index, [x, y, width, height]] of places.entries()) {
    const look = { id: `step-${index}`, kind: 'shape', shapeType: 'rect', fill: '#FFFFFF', zIndex: index }
    const element = { ...look, sourceShapeId: -1 - index, x, y, width, height }
    drawing.apply({ type: 'element.add', pageId, element })
  }
  const element = { ...LINK, connectorType: 'elbow', path: '', sourceShapeId: -9, fromShapeId: -1, toShapeId: -2 }
  drawing.apply({ type: 'element.add', pageId, element })
  const { id } = drawing.page.elements[2]!
  // For the case in which the step stands there from the beginning this moves it by 0, for the
  // other one by -200, to the same place. So the same line is expected whether the obstacle was
  // there first or came later.
  drawing.apply({ type: 'elements.move', pageId, elementIds: [id], dx: 0, dy: 130 - top })
  const { path } = lineOf(drawing.page) as VsdxConnector
  expect(Number(/L ([\d.]+)/.exec(path)![1])).toBeLessThan(320 - 8)
})

// The first step has its middle at 140 + 36 = 176, and the second one ends at 172. A line that
// left straight would run 4 below the second for all its 144 pixels.
test('a line goes round a shape rather than run right below it for its whole width', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const places = [
    [0, 140],
    [250, 100],
    [500, 60],
  ] as const
  for (const [index, [x, y]] of places.entries()) {
    const look = { id: `step-${index}`, kind: 'shape', shapeType: 'rect', fill: '#FFFFFF', zIndex: index }
    const element = { ...look, sourceShapeId: -1 - index, x, y, width: 144, height: 72 }
    drawing.apply({ type: 'element.add', pageId, element })
  }
  const element = { ...LINK, connectorType: 'elbow', path: '', sourceShapeId: -9, fromShapeId: -1, toShapeId: -3 }
  drawing.apply({ type: 'element.add', pageId, element })
  const { path } = lineOf(drawing.page) as VsdxConnector
  const corners = Array.from(path.matchAll(/([\d.]+) ([\d.]+)/g), ([, x, y]) => ({ x: Number(x), y: Number(y) }))
  // The tested area is 5 higher than the step itself and ends at 177. It thereby catches a line at
  // 176, which doesn't touch the step but is too close to it.
  expect(runsThrough(corners, { x: 250, y: 100, width: 144, height: 77 })).toBe(false)
})

// The point of connection is given as (0.88, 0.75) of a sheet of 100 by 100 at y = 400, that is
// (88, 475). It lies near the right edge, but on the wave at the bottom. The first corner must
// keep x = 88, so the first piece is vertical and doesn't cross the sheet to reach its side.
test('connectors leave a wave downwards, not sideways through the shape', () => {
  const drawing = open(...TWO_BOXES)
  const wave = 'M 0 0 H 100 V 80 C 70 50 40 130 0 90 Z'
  const geometry = { width: 100, height: 100, paths: [{ d: wave }] }
  const sheet = { id: 'sheet', sourceShapeId: -4, kind: 'shape', shapeType: 'document', geometry, text: 'Offer' }
  drawing.apply({
    type: 'element.add',
    pageId: 0,
    element: { ...sheet, x: 0, y: 400, width: 100, height: 100, zIndex: 10 },
  })
  const fromConnectionPosition = { x: 0.88, y: 0.75 }
  const element = { ...LINK, connectorType: 'elbow', fromShapeId: -4, fromConnectionPosition, width: 300, height: 600 }
  drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(lineOf(drawing.page)).toHaveProperty('path', expect.stringMatching(/^M 88 475 L 88 /))
})

// The lanes meet at y = 100, which is also the middle between the two steps. A line there would be
// hidden by the border, so it runs at 88 instead. The second order adds the lanes after the line,
// which then has to be laid anew on their account.
test.each([
  ['before', [0, 1, 2]],
  ['after', [2, 0, 1]],
])(
  'a line between two rows runs beside the border of lanes that were drawn %s it, where it can be seen',
  (_, order) => {
    const drawing = open()
    const { id: pageId } = drawing.page
    const add = (number: number, shapeType: string, x: number, y: number, width: number, height: number) => {
      const element = { id: `n${number}`, sourceShapeId: -number, kind: 'shape', shapeType, x, y, width, height }
      return { type: 'element.add', pageId, element: { ...element, fill: '#FFFFFF', zIndex: 0 } }
    }
    const lanes = [0, 100].map((y, i) => add(i + 4, 'crossFunctionalSwimlane', 0, y, 600, 100))
    const steps = [add(1, 'rect', 300, 25, 100, 50), add(2, 'rect', 300, 125, 100, 50)]
    const sides = { fromShapeId: -1, toShapeId: -2, fromConnectionSite: 1, toConnectionSite: 3 }
    const line = { type: 'element.add', pageId, element: { ...LINK, ...sides, connectorType: 'elbow' } }
    const drawn = [...lanes.map((lane) => [lane]), [...steps, line]]
    // Each entry of the order is added by a call of its own, so that the line is already finished
    // when lanes come after it.
    for (const i of order) drawing.apply(...drawn[i]!)
    expect(lineOf(drawing.page)).toHaveProperty('path', 'M 400 50 L 424 50 L 424 88 L 276 88 L 276 150 L 300 150')
    // Nor does it make way for another line there, or onto the edge of a shape.
    const other = { ...LINK, ...sides, id: 'other', sourceShapeId: -8, fromShapeId: -6, toShapeId: -7 }
    drawing.apply(add(6, 'rect', 450, 25, 100, 50), add(7, 'rect', 430, 125, 100, 50))
    drawing.apply({ type: 'element.add', pageId, element: { ...other, connectorType: 'elbow' } })
    const path = 'M 550 50 L 574 50 L 574 112 L 412 112 L 412 150 L 430 150'
    // The second line takes the other side of the border, 112, rather than push the first one
    // away. On its way down it stays at 412, which is 12 from the right edge of the second step at
    // 400.
    expect(lineOf(drawing.page, 'other')).toHaveProperty('path', path)
  },
)

// Both ends leave at the top. With 26 free above the steps the line runs in the middle of that
// room, between the lane's edge at 100 and the steps at 126: 113. With 15 it would be squeezed
// between two edges, so it goes 28 above the steps, to 87, and thereby out of the lane.
test.each([
  ['runs within their lane', 26, 113],
  ['leaves their lane, which has no room for it', 15, 87],
])('a line back to the step before %s', (_, room, y) => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (number: number, shapeType: string, x: number, top: number, width: number, height: number) => {
    const element = { id: `n${number}`, sourceShapeId: -number, kind: 'shape', shapeType, x, y: top, width, height }
    return { type: 'element.add', pageId, element: { ...element, fill: '#FFFFFF', zIndex: number } }
  }
  const steps = [100, 300].map((x, i) => add(i + 5, 'rect', x, 100 + room, 100, 50))
  const sides = { fromShapeId: -6, toShapeId: -5, fromConnectionSite: 0, toConnectionSite: 0 }
  const line = { type: 'element.add', pageId, element: { ...LINK, ...sides, connectorType: 'elbow' } }
  drawing.apply(add(4, 'crossFunctionalSwimlane', 0, 100, 600, 100), ...steps, line)
  const top = 100 + room
  expect(lineOf(drawing.page)).toHaveProperty('path', `M 350 ${top} L 350 ${y} L 150 ${y} L 150 ${top}`)
})

// The right margin of 570 leaves the names of the lanes a strip of 30 at the left. The steps begin
// at 40, and the line joins their left sides, so only 10 pixels are free for it. It runs in the
// middle of them, at 35.
test('lines leave the names of lanes free, and steps on lanes don’t vanish behind them', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (number: number, place: readonly number[], more: object = {}) => {
    const [x, y, width, height] = place
    const element = { id: `n${number}`, sourceShapeId: -number, kind: 'shape', shapeType: 'rect', x, y, width, height }
    return { type: 'element.add', pageId, element: { ...element, fill: '#FFFFFF', zIndex: number, ...more } }
  }
  const lane = { shapeType: 'crossFunctionalSwimlane', textMargins: { left: 0, right: 570, top: 0, bottom: 0 } }
  const lanes = [0, 100, 200].map((y, i) => add(i + 4, [0, y, 600, 100], lane))
  const line = { ...LINK, connectorType: 'elbow', fromConnectionSite: 3, toConnectionSite: 3 }
  const element = { ...line, fromShapeId: -7, toShapeId: -8 }
  drawing.apply(...lanes, add(7, [40, 25, 100, 50]), add(8, [40, 225, 100, 50]), {
    type: 'element.add',
    pageId,
    element,
  })
  expect(lineOf(drawing.page)).toHaveProperty('path', 'M 40 50 L 35 50 L 35 250 L 40 250')
  const order = () => drawing.page.elements.map(({ id }) => id)
  const arrange = (mode: string, ...elementIds: readonly string[]) =>
    drawing.apply({ type: 'elements.arrange', pageId, elementIds, mode })
  // Sent to the back, a step goes behind the other steps but not behind the lanes, on which it
  // would no longer be seen. One more step backward changes nothing for the same reason. A lane is
  // arranged among the lanes, so it may really go to the very back.
  arrange('sendToBack', 'n8')
  expect(order()).toEqual(['n4', 'n5', 'n6', 'n8', 'n7', 'link'])
  arrange('sendBackward', 'n8')
  expect(order()).toEqual(['n4', 'n5', 'n6', 'n8', 'n7', 'link'])
  arrange('sendToBack', 'n6')
  expect(order()).toEqual(['n6', 'n4', 'n5', 'n8', 'n7', 'link'])
})

// The line runs at x = 250 between two steps of the same x. The third shape is moved so that its
// right edge lies at 250 or at 240. On the edge itself the line has to go round, out to 324, which
// is 24 beyond the steps. At a distance of 10 it may stay straight.
test.each([
  ['on', 250, 'M 250 50 L 250 84.5 L 324 84.5 L 324 215.5 L 250 215.5 L 250 250'],
  ['well beside', 240, 'M 250 50 L 250 250'],
])('a line that would run %s the border of a shape keeps a distance to it', (_, right, path) => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (number: number, x: number, y: number) => {
    const element = { id: `n${number}`, sourceShapeId: -number, kind: 'shape', shapeType: 'rect', x, y }
    return { type: 'element.add', pageId, element: { ...element, width: 100, height: 50, fill: '#FFFFFF', zIndex: 0 } }
  }
  const line = { ...LINK, connectorType: 'elbow', fromShapeId: -1, toShapeId: -2 }
  drawing.apply(add(1, 200, 0), add(2, 200, 250), add(4, 0, 125), { type: 'element.add', pageId, element: line })
  expect(lineOf(drawing.page)).toHaveProperty('path', 'M 250 50 L 250 250')
  drawing.apply({ type: 'elements.move', pageId, elementIds: ['n4'], dx: right - 100, dy: 0 })
  expect(lineOf(drawing.page)).toHaveProperty('path', path)
})

// The copies get new negative numbers, -4 and -5, and the copied line refers to these instead of
// the originals. It lies 200 lower, at 392. In the file the numbers turn positive, and the
// connection has to survive this change as well.
test('copies keep their connections among themselves', () => {
  const drawing = connected()
  const { createdIds } = drawing.apply({
    type: 'elements.duplicate',
    pageId: 0,
    elementIds: ['shape-1', 'shape-2', 'link'],
    offsetX: 0,
    offsetY: 200,
  })
  const copy = lineOf(drawing.page, createdIds[2])
  expect(copy).toMatchObject({ fromShapeId: -4, toShapeId: -5, x: 288, y: 392 })
  const saved = lineOf(drawing.reopened().page, 'shape-6')
  expect(saved).toMatchObject({ fromShapeId: 4, toShapeId: 5, x: 288, y: 392 })
})

// Among the refusals are an unknown page, element or comment, a number that is in use, the only
// page of a drawing, an unknown action, and fields with a wrong name or type.
test.each([
  ['UnknownPage', { type: 'page.delete', pageId: 8 }],
  ['UnknownElement', { type: 'elements.move', pageId: 0, elementIds: ['none'], dx: 1, dy: 1 }],
  ['UnknownComment', { type: 'comment.delete', pageId: 0, commentId: 'none' }],
  [
    'DuplicateId',
    { type: 'element.add', pageId: 0, element: { ...LINK, sourceShapeId: 1, connectorType: 'straight' } },
  ],
  ['InvalidAction', { type: 'page.delete', pageId: 0 }],
  ['InvalidAction', { type: 'elements.explode' }],
  ['InvalidAction', { type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { colour: 'red' } }],
  ['InvalidAction', { type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { fill: 5 } }],
])('a refusal with %s changes nothing', (code, action) => {
  const drawing = open(...TWO_BOXES)
  const good = { type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 1, dy: 1 }
  // The good action comes first and would be done by the time the second one is refused. Revision
  // 0 and nothing to undo mean that the batch is taken back as a whole.
  expect(() => drawing.apply(good, action)).toThrow(expect.objectContaining({ code }) as Error)
  expect(drawing.request({ op: 'state' })).toMatchObject({ state: { revision: 0, canUndo: false } })
})

/**
 * These facts mark a change by an application while somebody is typing. They decide whether
 * undoing may take back the typed text without the change that came in between.
 */
const beside = { source: 'ai', isBesideTyping: true }
const write = (elementId: string, text: string, more = {}) =>
  ({ type: 'element.update', pageId: 0, elementId, changes: { text, ...more } }) as const

// Somebody types `Put`, an application changes something, and the typing goes on with ` up`. When
// the two don't touch, the whole typed text goes back in one step and the change of the
// application stays: `Put up|Tent` becomes `|Tent`, then `|`. Where the application replaced the
// typed word itself, the typing can't be taken out from under it, and the steps go back from the
// last one.
test.each([
  ['another text', [write('shape-2', 'Tent')], ['|Tent', '|']],
  ['the number of shapes', [{ type: 'elements.duplicate', pageId: 0, elementIds: ['shape-2'] }], ['||', '|']],
  ['the same text', [write('shape-1', '3. Put')], ['3. |', '|']],
  // That rests on what is being typed: the latest goes first.
  ['the same word', [write('shape-1', 'Pat')], ['Pat|', 'Put|', '|']],
])('a text goes back as a whole, before an application’s change of %s', (_, actions, expected) => {
  const drawing = open(...TWO_BOXES)
  const texts = () =>
    drawing.page.elements.map((element) => (element.kind === 'shape' ? (element.text ?? '') : '')).join('|')
  const apply = (list: readonly object[], facts: object) => drawing.request({ op: 'apply', actions: list, ...facts })
  apply([write('shape-1', 'Put')], { source: 'user' })
  apply(actions, beside)
  // Goes on from the text that the shape has now, with whatever the application made of it, and is
  // marked as a continuation of the step that began before.
  apply([write('shape-1', `${texts().split('|')[0]} up`)], { source: 'user', continuesStep: true })
  const whole = texts()
  const states = (op: 'undo' | 'redo') => {
    const seen = []
    // Goes on until the kernel says that nothing was applied, and notes the texts after each step,
    // so the length of the list is also the number of steps.
    while ((drawing.request({ op }) as { applied?: boolean }).applied) seen.push(texts())
    return seen
  }
  expect(states('undo')).toEqual(expected)
  expect(states('redo').at(-1)).toBe(whole)
})

// A simple generator with a fixed seed makes every run take the same course, so a failure can be
// repeated. Changes by people and by applications, undoing and redoing are mixed over 25 rounds of
// 12 steps.
test('undoing leads to the first drawing and redoing to the last, whoever changed what', () => {
  let seed = 11
  const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
  for (let round = 0; round < 25; round++) {
    const drawing = connected()
    const go = (op: 'undo' | 'redo') => {
      // The empty loop undoes or redoes until there is nothing left, and the drawing is then
      // compared as text.
      while ((drawing.request({ op }) as { applied?: boolean }).applied);
      return JSON.stringify(drawing.pages)
    }
    // Undoing everything also takes back the adding of the line in `connected`, so `first` is the
    // drawing as it was opened. Redoing brings the line back before the steps begin.
    const first = go('undo')
    go('redo')
    for (let step = 0; step < 12; step++) {
      const ids = drawing.page.elements.map(({ id }) => id)
      const elementIds = [ids[random(ids.length)]!]
      const on = { pageId: 0, elementIds }
      const action = [
        write(elementIds[0]!, `Text ${step}`),
        write(elementIds[0]!, `Words ${step}`),
        { type: 'elements.move', ...on, dx: random(50) - 25, dy: random(50) - 25 },
        { type: 'elements.duplicate', ...on },
        { type: 'elements.arrange', ...on, mode: 'sendToBack' },
      ][random(5)]!
      // Of the numbers 0 to 8 only two name an entry; the other seven give undefined and so
      // `apply`. Undoing therefore happens often enough to cut off steps in the middle, but most
      // changes add to the history.
      const op = ['undo', 'redo'][random(9)] ?? 'apply'
      const facts = random(2) ? beside : { source: 'user', continuesStep: random(2) === 0 }
      drawing.request({ op, ...(op === 'apply' && { actions: [action], ...facts }) })
    }
    // Whatever can still be redone is redone first. From there the whole way back must lead to the
    // beginning, forward to this same state, and back once more.
    const last = go('redo')
    expect([go('undo'), go('redo'), go('undo')]).toEqual([first, last, first])
  }
})

// The same 120 actions are played twice from the same seed. Equal results mean that nothing in the
// kernel depends on chance, on time or on what an earlier drawing left behind, which matters where
// several people apply the same actions.
test('the same actions give the same drawing everywhere, and undoing all of them the first one', () => {
  const play = () => {
    const drawing = connected()
    const first = drawing.pages
    let seed = 7
    const random = (below: number) => (seed = (seed * 48_271) % 2_147_483_647) % below
    for (let step = 0; step < 120; step++) {
      const ids = drawing.page.elements.map(({ id }) => id)
      // The same id may come up twice, so actions also have to cope with a repeated element.
      const elementIds = [ids[random(ids.length)]!, ids[random(ids.length)]!]
      const on = { pageId: 0, elementIds }
      // Deleting is offered only while there are more than four elements. Otherwise the page could
      // run empty, and then there would be no ids to choose from.
      const choices = [
        { type: 'elements.move', ...on, dx: random(50) - 25, dy: random(50) - 25 },
        { type: 'elements.rotate', ...on, degrees: random(360) },
        { type: 'elements.flip', ...on, axis: 'vertical' },
        { type: 'elements.duplicate', ...on },
        { type: 'elements.group', ...on },
        { type: 'elements.arrange', ...on, mode: 'sendBackward' },
        { type: 'elements.align', ...on, alignment: 'middle' },
        ...(ids.length > 4 ? [{ type: 'elements.delete', pageId: 0, elementIds: [ids[0]] }] : []),
      ]
      drawing.apply(choices[random(choices.length)]!)
    }
    const end = JSON.stringify(drawing.pages)
    // Everything is undone, including the adding of the line with which `connected` began. One
    // step is then redone, because `first` was taken after the line was there.
    while ((drawing.request({ op: 'undo' }) as { applied?: boolean }).applied);
    drawing.request({ op: 'redo' })
    expect(JSON.stringify(drawing.pages)).toBe(JSON.stringify(first))
    return end
  }
  expect(play()).toBe(play())
})

// The stencil goes through both modes of the kernel: `createStencil` is followed by `save`, and
// `openStencil` by `open`. The label is that of the stencil, `My shapes`, not the file name, which
// is written with another capital.
test('stencils come back with their shapes', () => {
  const stencil = {
    id: 'my-shapes',
    label: 'My shapes',
    shapes: [
      {
        id: 'a',
        label: 'Box',
        shapeType: 'rect',
        defaultText: 'Text',
        width: 96,
        height: 48,
        fill: '#ffcc00',
        stroke: '#000000',
        textFormat: { fontSizePt: 6, bold: true },
      },
      {
        id: 'b',
        label: 'Flag',
        shapeType: 'Flag',
        width: 96,
        height: 96,
        geometry: {
          width: 96,
          height: 96,
          paths: [
            { d: 'M 0 0 L 96 0 L 96 96 Z', fill: '#ff0000' },
            { d: 'M 0 0 L 0 96', noFill: true },
          ],
        },
        connectionPoints: [{ x: 0.5, y: 0 }],
        verticalAlignment: 'top',
        shapeData: { Side: { name: 'Side', label: 'Side', type: 'string', value: 'Left', format: 'Left;Right' } },
      },
    ],
  }
  const { kernel } = open()
  kernel.request({ op: 'createStencil', stencil })
  const bytes = kernel.save()
  kernel.request({ op: 'openStencil', fileName: 'My Shapes.vssx' })
  const { stencil: read } = kernel.open<{ stencil: typeof stencil }>(bytes)
  expect(read).toMatchObject({ id: 'my-shapes', label: 'My shapes' })
  expect(read.shapes).toMatchObject([
    { id: 'a', label: 'Box', shapeType: 'rect', defaultText: 'Text', width: 96, height: 48, fill: '#ffcc00' },
    { id: 'b', label: 'Flag', width: 96, height: 96, connectionPoints: [{ x: 0.5, y: 0 }], verticalAlignment: 'top' },
  ])
  expect(read.shapes[0]!.textFormat).toMatchObject({ fontSizePt: 6, bold: true })
  // The second preset has no format for its text and must not get one by being written, as a shape
  // made from it would then no longer follow the defaults. The path without a fill may come back
  // with any text as its colour.
  expect(read.shapes[1]!.textFormat).toBeUndefined()
  expect(read.shapes[1]!.shapeData).toEqual(stencil.shapes[1]!.shapeData)
  expect(read.shapes[1]!.geometry!.paths.map(({ fill }) => fill)).toEqual(['#ff0000', expect.any(String)])
})

// The preset carries a look beyond the plain fields: gradient, shadow, dashes, radius and runs of
// text. It is compared on a shape that was placed from the stencil after reading, since that is
// where people see it.
test('a shape of a stencil looks as the one that it was made from, also out of its file', () => {
  const { kernel, page } = open()
  const fillGradient = { angle: 90, stops: [0, 1].map((position) => ({ position, color: '#ff0000' })) }
  const textRuns = [{ text: 'Our ' }, { text: 'own', format: { bold: true } }]
  const shadow = { angle: 45, distancePx: 4, blurPx: 4, color: '#000000', opacity: 0.5 }
  const look = { cornerRadius: 20, fillGradient, dashPattern: 'dash', shadow, textAlignment: 'left', textRuns } as const
  const preset = {
    id: 'a',
    label: 'Ours',
    shapeType: 'roundedRectangle',
    defaultText: 'Our own',
    width: 96,
    height: 96,
  }
  kernel.request({ op: 'createStencil', stencil: { id: 'our', label: 'Our', shapes: [{ ...preset, look }] } })
  const bytes = kernel.save()
  kernel.request({ op: 'openStencil', fileName: 'our.vssx' })
  const [read] = kernel.open<{ stencil: VsdxStencil }>(bytes).stencil.shapes
  const identity = { id: 'new', sourceShapeId: -1 }
  const placed = shapeFromPreset(read!, page, identity) as VsdxShape
  expect(placed).toMatchObject({ cornerRadius: 20, fillGradient, dashPattern: 'dash', shadow, textAlignment: 'left' })
  expect(placed.textRuns).toMatchObject([{ text: 'Our ' }, { text: 'own', format: { bold: true } }])
  // The runs spell out `Our own`. With another default text they would contradict it, so they are
  // left out and the text stands alone.
  expect(shapeFromPreset({ ...read!, defaultText: 'Other' }, page, identity)).not.toHaveProperty('textRuns')
})

// Asking whether a file is a drawing uses the next `open` and only returns an answer, without
// replacing the drawing that is open.
test('other files are told from drawings, a large one too', () => {
  const { kernel } = open()
  const isSupported = (bytes: Uint8Array) => {
    kernel.request({ op: 'probeVsdx' })
    return kernel.open<{ supported: boolean }>(bytes).supported
  }
  expect(isSupported(drawingFile({ shapes: [] }))).toBe(true)
  expect(isSupported(new TextEncoder().encode('no drawing'))).toBe(false)
  // No request precedes this one, so the bytes are opened as a drawing. They are the first four of
  // a ZIP file and nothing more, so opening fails with a code of the kernel, and the check after
  // it shows that the former drawing is still in use.
  expect(() => kernel.open(Uint8Array.of(80, 75, 3, 4))).toThrow(
    expect.objectContaining({ code: expect.any(String) }) as Error,
  )
  // The open drawing is still there.
  expect(kernel.request({ op: 'state' })).toMatchObject({ state: { revision: 0 } })
})

// Links within a drawing name their page, so two pages of one name couldn't be told apart. The
// second gets a 2 and the third, renamed later, a 3. Each of the three is then linked in turn and
// has to be found again after saving, also with the slash in its name.
test('links lead to their page even when another one was to have the same name', () => {
  const drawing = open(...TWO_BOXES)
  const page = { width: 800, height: 600, elements: [] }
  drawing.apply(
    { type: 'page.add', page: { ...page, id: 3, name: 'In/Out' } },
    { type: 'page.add', page: { ...page, id: 4, name: 'In/Out' } },
    { type: 'page.add', page: { ...page, id: 5, name: 'In' } },
  )
  drawing.apply({ type: 'page.update', pageId: 5, changes: { name: 'In/Out' } })
  expect(drawing.pages.slice(-3).map(({ name }) => name)).toEqual(['In/Out', 'In/Out 2', 'In/Out 3'])
  for (const targetPageId of [3, 4, 5]) {
    const changes = { hyperlink: { address: '', targetPageId } }
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
    expect(drawing.reopened().page.elements[0]).toMatchObject({ hyperlink: { targetPageId } })
  }
})

// The drawing is saved and opened twice. Renaming happens in the second, where the link and the
// reply come from the file and not from the actions that made them.
test('links follow a renamed page, replies keep their comment, and pictures go with their page', () => {
  const png = 'data:image/png;base64,iVBORw0KGgo='
  const first = open(...TWO_BOXES)
  const image = { id: 'i', sourceShapeId: -9, kind: 'image', x: 0, y: 0, width: 9, height: 9, src: png, zIndex: 1 }
  const by = { author: 'Ann', createdAt: '2026-01-01T00:00:00Z' }
  first.apply({ type: 'page.add', page: { id: 3, name: 'Details', width: 800, height: 600, elements: [] } })
  first.apply({ type: 'element.add', pageId: 3, element: image })
  const hyperlink = { address: '', targetPageId: 3 }
  first.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { hyperlink } })
  first.apply({ type: 'comment.add', pageId: 0, comment: { id: 'comment-1', text: 'Why?', ...by } })
  first.apply({
    type: 'comment.add',
    pageId: 0,
    comment: { id: 'comment-2', text: 'So.', parentId: 'comment-1', ...by },
  })
  const second = first.reopened()
  second.apply({ type: 'page.update', pageId: 3, changes: { name: 'More & more' } })
  const third = second.reopened()
  expect(third.page.elements[0]).toMatchObject({ hyperlink: { targetPageId: 3 } })
  expect(third.page.comments).toMatchObject([{ text: 'Why?' }, { text: 'So.', parentId: 'comment-1' }])
  // Counts the parts for media in the saved package. The picture is on the added page alone, so
  // its part must be there once, and be gone when that page is deleted.
  const pictures = () => [...readZip(third.kernel.save()).keys()].filter((path) => path.includes('media'))
  expect(pictures()).toHaveLength(1)
  third.apply({ type: 'page.delete', pageId: 3 })
  expect(pictures()).toEqual([])
})

// The shape shows an embedded file through a relationship of the page. Moving the other box
// rewrites the page but must keep that part. Deleting the shape has to take the part along, as its
// contents would otherwise stay in the file without anybody seeing them.
test('another program’s file leaves with the object that showed it', () => {
  const content = '<ForeignData ForeignType="Object"><Rel r:id="rId9"/></ForeignData>'
  const links =
    '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId9" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/oleObject" Target="../embeddings/salaries.bin"/></Relationships>'
  const added = { 'visio/pages/_rels/page1.xml.rels': links, 'visio/embeddings/salaries.bin': 'Ann 98000' }
  const drawing = new TestDrawing(
    writeZip([
      ...readZip(drawingFile({ shapes: [shape({ id: 1, cells: BOX, content }), TWO_BOXES[1]!] })).values(),
      ...Object.entries(added).map(([path, text]) => createZipEntry(path, new TextEncoder().encode(text))),
    ]),
  )
  // Looks at the names in the package rather than at the page, since the model doesn't mention the
  // embedded part.
  const isThere = () => readZip(drawing.kernel.save()).has('visio/embeddings/salaries.bin')
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 96, dy: 0 })
  expect(isThere()).toBe(true)
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['shape-1'] })
  expect(isThere()).toBe(false)
})

// The file is put together with an embedded object, a layer 4 that isn't printed, and a themed
// style on the second box. All of these belong to the page or the package and not to the shape
// alone, so cutting and pasting could easily lose them.
test('what is cut goes on elsewhere with all that the file has of it: the object in it, its layer, its formulas', () => {
  const content = '<ForeignData ForeignType="Object"><Rel r:id="rId9"/></ForeignData>'
  const links =
    '<Relationships xmlns="http://schemas.openxmlformats.org/package/2006/relationships"><Relationship Id="rId9" Type="http://schemas.openxmlformats.org/officeDocument/2006/relationships/oleObject" Target="../embeddings/budget.bin"/></Relationships>'
  const step = box(2, 'LayerMember=4 QuickStyleFillColor=100')
  const file = readZip(drawingFile({ shapes: [shape({ id: 1, cells: BOX, content }), step] }))
  const layer = tag('Row', { IX: 4 }, cells('Name=Steps Visible=1 Print=0'))
  const list = textOf(writeZip([...file.values()]), 'visio/pages/pages.xml')
  const parts = {
    'visio/pages/_rels/page1.xml.rels': links,
    'visio/embeddings/budget.bin': 'Ann 98000',
    'visio/pages/pages.xml': list.replace('</PageSheet>', `<Section N="Layer">${layer}</Section></PageSheet>`),
  }
  // Parts that are about to be added are left out of the old entries, so that no name occurs twice
  // in the package.
  const others = [...file.values()].filter(({ name }) => !(name in parts))
  const added = Object.entries(parts).map(([path, text]) => createZipEntry(path, new TextEncoder().encode(text)))
  const drawing = new TestDrawing(writeZip([...others, ...added]))
  const elements = drawing.page.elements
  expect(elements.map(({ unprinted }) => unprinted)).toEqual([undefined, true])
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-2', changes: { text: 'Sow' } })
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['shape-1', 'shape-2'] })
  drawing.apply({ type: 'page.add', page: { id: 7, name: 'Two', width: 960, height: 960, elements: [] } })
  // `copyOf` names the element from which each copy was taken, although it has been deleted by
  // now. From there come the cells that the model doesn't have.
  drawing.apply(
    ...elements.map((element, i) => ({
      type: 'element.add' as const,
      pageId: 7,
      element: { ...element, id: `pasted-${i}`, sourceShapeId: -20 - i },
      copyOf: { pageId: 0, elementId: element.id },
    })),
  )
  const saved = drawing.kernel.save()
  expect(readZip(saved).has('visio/embeddings/budget.bin')).toBe(true)
  const page = textOf(saved, 'visio/pages/page2.xml')
  expect(page).toContain('ForeignType="Object"')
  // The new page has no layers yet, so layer 4 becomes its layer 0. The membership of the shape is
  // rewritten to match, and the layer itself is written with its name among those of the second
  // page.
  expect(page).toMatch(/N="LayerMember" V="0".*N="QuickStyleFillColor" V="100"/s)
  expect(textOf(saved, 'visio/pages/pages.xml').split('Name="Two"')[1]).toMatch(/<Row IX="0"><Cell N="Name" V="Steps"/)
})

// The part for custom properties is put into the package by hand, in place of one that may have
// been there. Saving writes to a part of that name, so it has to cope with one that it didn't
// expect. Moved by 96, the box is at 192.
test('a part that stands unnamed in the package doesn’t hinder saving', () => {
  const entries = [...readZip(drawingFile({ shapes: TWO_BOXES })).values()]
  const stray = createZipEntry('docProps/custom.xml', new TextEncoder().encode('<Properties/>'))
  const drawing = new TestDrawing(writeZip([...entries.filter(({ name }) => name !== stray.name), stray]))
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 96, dy: 0 })
  expect(drawing.reopened().page.elements[0]).toMatchObject({ x: 192 })
})

// Both boxes take their fill from the first colour of the theme. One is painted red by hand, which
// cuts it off from the theme. The other variation of the theme then has to reach the first box
// only.
test('what follows a page’s theme is repainted with it and stays so in the file, what people painted stays theirs', () => {
  const themed = (id: number) => box(id, 'FillForegnd=Themed QuickStyleFillColor=100')
  const drawing = new TestDrawing(drawingFile({ shapes: [themed(1), themed(2)], theme: ['112233', 'AABBCC'] }))
  const fills = ({ page }: TestDrawing) => page.elements.map(({ fill }) => fill)
  expect(fills(drawing)).toEqual(['#112233', '#112233'])
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-2', changes: { fill: '#ff0000' } })
  const theme = { ...drawing.page.theme, variationColorIndex: 1 }
  drawing.apply({ type: 'page.update', pageId: 0, changes: { theme } })
  expect(fills(drawing)).toEqual(['#AABBCC', '#ff0000'])
  const saved = drawing.kernel.save()
  // The box is repainted without a new cell: its XML is the same as at the beginning, and the new
  // colour comes from the theme when the file is read. Written out as a colour it would no longer
  // follow the next theme.
  expect(textOf(saved, 'visio/pages/page1.xml')).toContain(themed(1))
  expect(fills(new TestDrawing(saved))).toEqual(['#AABBCC', '#ff0000'])
  drawing.request({ op: 'undo' })
  expect(fills(drawing)).toEqual(['#112233', '#ff0000'])
})

// Edits are made after the save has begun and after its first step. The finished file must show
// the state at `beginSave`, so the writer can't look at the live drawing while it goes on.
test('a file that is written in steps is the drawing at its beginning', () => {
  const drawing = open(...TWO_BOXES)
  const { id: pageId } = drawing.page
  const rename = (text: string) =>
    drawing.apply({ type: 'element.update', pageId, elementId: 'shape-1', changes: { text } })
  const add = (id: string, sourceShapeId: number) =>
    drawing.apply({
      type: 'element.add',
      pageId,
      element: { id, sourceShapeId, kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 9, height: 9, zIndex: 5 },
    })
  rename('Before')
  add('one', -8)
  drawing.kernel.request({ op: 'beginSave' })
  // With 0 milliseconds each call does as little as it can, which leaves room for edits between
  // the steps.
  const step = () => drawing.kernel.request<{ isReady: boolean }>({ op: 'continueSave', milliseconds: 0 }).isReady
  step()
  rename('After')
  add('two', -9)
  // Repeats until the kernel says that the file is ready. The next `save` hands it over instead of
  // writing anew.
  while (!step()) continue
  const saved = textOf(drawing.kernel.save(), 'visio/pages/page1.xml')
  expect([saved.includes('Before'), saved.includes('After')]).toEqual([true, false])
  const numbers = Array.from(textOf(drawing.kernel.save(), 'visio/pages/page1.xml').matchAll(/<Shape ID="(\d+)"/g))
  // This second `save` has no mode any more and writes the drawing as it is now, with the two
  // boxes and both added shapes. Four different numbers mean that the number given out in the
  // earlier file wasn't given to the later shape again.
  expect(new Set(numbers.map(([, number]) => number)).size).toBe(4)
})

// A lane and what stands on it refer to each other by formulas in the file. The first box stands
// within the lane, which reaches to 400, and the second one at 600 beside it.
test('other programs learn what stands on a lane, and what a file says of its containers stays true', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const add = (sourceShapeId: number, shapeType: string, x: number, width: number) => ({
    type: 'element.add',
    pageId,
    element: {
      id: `n${-sourceShapeId}`,
      sourceShapeId,
      kind: 'shape',
      shapeType,
      x,
      y: 0,
      width,
      height: width / 4,
      zIndex: 0,
    },
  })
  drawing.apply(add(-1, 'crossFunctionalSwimlane', 0, 400), add(-2, 'rect', 20, 80), add(-3, 'rect', 600, 80))
  // The pattern finds either the start of a shape or such a formula, in the order of the file.
  // Joined by spaces, the result shows which shape has which formula, for instance `2
  // DEPENDSON(4,Sheet.1)`, and a shape without one is just its number.
  const links = ({ kernel }: TestDrawing) =>
    Array.from(
      textOf(kernel.save(), 'visio/pages/page1.xml').matchAll(/<Shape ID="(\d+)"|SUM\(([^"]*)\)"/g),
      ([, id, formula]) => id ?? formula!.replaceAll('!SheetRef()', ''),
    ).join(' ')
  expect(links(drawing)).toBe('1 DEPENDSON(1,Sheet.2) 2 DEPENDSON(4,Sheet.1) 3')
  const again = drawing.reopened()
  // The two boxes change places: the first one goes out to 620 and the second in to 100. The
  // relations have to be written anew on both sides, and the lane must not go on naming the box
  // that left.
  again.apply({ type: 'elements.move', pageId, elementIds: ['shape-2'], dx: 600, dy: 0 })
  again.apply({ type: 'elements.move', pageId, elementIds: ['shape-3'], dx: -500, dy: 0 })
  expect(links(again)).toBe('1 DEPENDSON(1,Sheet.3) 2 3 DEPENDSON(4,Sheet.1)')
  again.apply({ type: 'elements.delete', pageId, elementIds: ['shape-3'] })
  expect(links(again)).toBe('1 2')
})

// The shape is a thin line of 8 by 360. One text stands above it, from -24 to 0. The other stands
// beside it, from 20 to 68, and 100 from both ends.
test('a text beside its shape keeps its size and distance when the shape grows, also in the file', () => {
  const drawing = open()
  const { id: pageId } = drawing.page
  const line = { id: 'n', sourceShapeId: -1, kind: 'shape', shapeType: 'rect', text: 'Phase', x: 0, y: 0, zIndex: 0 }
  const [above, behind] = [
    { left: -46, right: -46, top: -24, bottom: 360 },
    { left: 20, right: -60, top: 100, bottom: 100 },
  ]
  const margins = (textMargins: object, height: number) => {
    const element = { ...line, width: 8, height: 360, textMargins }
    drawing.apply({ type: 'element.add', pageId, element })
    // The id is read from the page, as the same one is used again after each round has deleted its
    // element.
    const elementId = drawing.page.elements.at(-1)!.id
    drawing.apply({ type: 'element.update', pageId, elementId, changes: { height } })
    const shown = [drawing, drawing.reopened()].map(({ page }) => (page.elements.at(-1) as VsdxShape).textMargins)
    expect(vsdxLooksEqual(shown[0], shown[1], 0.1), JSON.stringify(shown)).toBe(true)
    drawing.apply({ type: 'elements.delete', pageId, elementIds: [elementId] })
    return shown[0]
  }
  // With twice the height the bottom margin grows from 360 to 720, so the text above is still 24
  // high and ends where the shape begins. The text beside it lies within the height of the shape,
  // so its margins of 100 grow in proportion to 200.
  expect(margins(above, 720)).toEqual({ ...above, bottom: 720 })
  expect(margins(behind, 720)).toEqual({ ...behind, top: 200, bottom: 200 })
})

// The line runs at y = 192, and a stone of 40 by 40 is put on its middle, at 172. Which elements a
// change reports as affected shows whether the line was laid anew. At y = 400 the stone is far
// from it, and nothing else may be affected.
test.each([
  ['shape', {}],
  ['class', { semanticRole: 'list' }],
])('a line goes round a %s that is put upon it, and straight again when that is gone', (_, role) => {
  const drawing = connected()
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', text: 'Stone' }
  const stone = { id: 'stone', sourceShapeId: -9, zIndex: 9, ...look }
  const place = { x: 412, y: 400, width: 40, height: 40, ...role }
  const straight = lineOf(drawing.page)
  const add = (y: number) =>
    drawing.apply({ type: 'element.add', pageId: 0, element: { ...stone, ...place, y } }).affectedIds
  expect(add(172)).toEqual(['link'])
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['stone'] })
  expect(lineOf(drawing.page)).toEqual(straight)
  expect(add(400)).toEqual([])
  const move = (dy: number) => drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['stone'], dx: 0, dy })
  // A straight line has no height, so more than 20 means that it goes round the stone.
  const heightOf = () => {
    const { top, bottom } = pathBounds(parsePathData((lineOf(drawing.page) as { path: string }).path))!
    return bottom - top
  }
  expect(move(-228).affectedIds).toEqual(['link', 'stone'])
  expect(heightOf()).toBeGreaterThan(20)
  // It may come with a line of its own.
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['stone'] })
  const own = { ...LINK, id: 'own', sourceShapeId: -10, connectorType: 'elbow', fromShapeId: 1, toShapeId: -9 }
  const both = [{ ...stone, ...place, y: 172 }, own].map((element) => ({ type: 'element.add', pageId: 0, element }))
  // The stone and its own line arrive in one call. The other line has to make way even though the
  // stone brings a connection with it, and not only when it stands alone.
  drawing.apply(...both)
  expect(heightOf()).toBeGreaterThan(20)
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['own'] })
  const again = drawing.reopened()
  const [, , line, stoneAgain] = again.page.elements.map(({ id }) => id)
  // After opening, the detour comes from the file. When the stone is gone the line must still
  // become straight, so it mustn't be taken for a way that somebody laid by hand.
  again.apply({ type: 'elements.move', pageId: 0, elementIds: [stoneAgain], dx: 0, dy: 228 })
  expect(lineOf(again.page, line)).toMatchObject({ path: (straight as { path: string }).path })
  move(228)
  expect(lineOf(drawing.page)).toEqual(straight)
  // Who laid the line through the place wants it there.
  const routePoints = [
    { x: 432, y: 192 },
    { x: 432, y: 192 },
  ]
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'link', changes: { routePoints, routeMode: 'manual' } })
  // The points lie on the line itself, at x = 432, right where the stone comes to stand. With
  // `manual` the line is left alone, and only the stone counts as affected.
  expect(move(-228).affectedIds).toEqual(['stone'])
})

// The first line runs at 148 + 28 = 176 and has its label there. The second crosses to the left
// and would normally turn halfway between 148 and 221, at 184.5. That is too close to the label,
// so it turns at 192.5. The third comes from another shape but ends at the same place, and so
// shares the height of the second.
test('a line keeps off the label of another one, and on the way of one that leads to the same place', () => {
  const drawing = open()
  const add = (element: object) => ({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 144, height: 108, zIndex: 0 }
  const places = [
    [250, 40],
    [630, 40],
    [820, 40],
    [65, 221],
    [440, 221],
  ]
  drawing.apply(...places.map(([x, y], i) => add({ ...look, id: `n${i}`, sourceShapeId: -1 - i, x, y })))
  const link = (id: string, from: readonly [number, number], to: readonly [number, number], text?: string) => {
    const ends = {
      fromShapeId: -1 - from[0],
      fromConnectionSite: from[1],
      toShapeId: -1 - to[0],
      toConnectionSite: to[1],
    }
    const line = { ...LINK, ...ends, connectorType: 'elbow', id, sourceShapeId: -9 - drawing.page.elements.length }
    drawing.apply(add(line))
    if (text) drawing.apply({ type: 'element.update', pageId: 0, elementId: id, changes: { text } })
    return (lineOf(drawing.page, id) as VsdxConnector).path
  }
  expect(link('no', [0, 2], [1, 2], 'no')).toBe('M 322 148 L 322 176 L 702 176 L 702 148')
  expect(link('on', [2, 2], [3, 0])).toBe('M 892 148 L 892 192.5 L 137 192.5 L 137 221')
  expect(link('back', [4, 0], [3, 0])).toBe('M 512 221 L 512 192.5 L 137 192.5 L 137 221')
})

// The divider is 8 wide at x = 430, and its outline is a single stroke in the middle, at 434. It
// lies across the line without being an obstacle, so the line stays as straight as before, also
// after the file was opened and the divider moved.
test('lines cross the divider between two phases, and never run on it', () => {
  const drawing = connected()
  const straight = lineOf(drawing.page)
  const geometry = { width: 100, height: 100, paths: [{ d: 'M 50 0 V 100', noFill: true }] }
  const divider = { id: 'divider', sourceShapeId: -9, kind: 'shape', shapeType: 'divider', fill: '#ffffff', geometry }
  const element = { ...divider, x: 430, y: 0, width: 8, height: 900, zIndex: 9 }
  drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(lineOf(drawing.page)).toEqual(straight)
  const again = drawing.reopened()
  const [, , line, dividerAgain] = again.page.elements.map(({ id }) => id)
  again.apply({ type: 'elements.move', pageId: 0, elementIds: [dividerAgain], dx: 10, dy: 0 })
  expect(lineOf(again.page, line)).toMatchObject({ path: (straight as { path: string }).path })
  const move = (elementId: string, dx: number, dy: number) =>
    drawing.apply({ type: 'elements.move', pageId: 0, elementIds: [elementId], dx, dy })
  move('shape-2', 0, 200)
  // The second box is now 200 lower, and the line would turn in the middle, at 432. That is 2
  // beside the stroke, where one would hide the other, so it turns at 442. When the divider moves
  // on to 444, the middle is far enough from it and is used again.
  expect(lineOf(drawing.page)).toMatchObject({ path: 'M 288 192 L 442 192 L 442 392 L 576 392' })
  move('divider', 10, 0)
  expect(lineOf(drawing.page)).toMatchObject({ path: 'M 288 192 L 432 192 L 432 392 L 576 392' })
})

// The first line turns at x = 250. If the second one turned there as well, the two vertical pieces
// would look like one line from top to bottom. It therefore turns at 274 and crosses at 246,
// between the levels of the shapes.
test('a line doesn’t seem to go on where another one turns off', () => {
  const drawing = open()
  const add = (element: object) => ({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 100, height: 60, zIndex: 0 }
  const places = [
    [100, 200],
    [300, 320],
    [100, 440],
    [300, 80],
    [900, 80],
    [700, 260],
    [900, 440],
  ]
  const line = { ...LINK, connectorType: 'elbow', fromConnectionSite: 1 }
  drawing.apply(
    ...places.map(([x, y], i) => add({ ...look, id: `n${i}`, sourceShapeId: -1 - i, x, y })),
    add({ ...line, id: 'one', sourceShapeId: -8, fromShapeId: -1, toShapeId: -2, toConnectionSite: 3 }),
  )
  drawing.apply(add({ ...line, id: 'other', sourceShapeId: -9, fromShapeId: -3, toShapeId: -4, toConnectionSite: 2 }))
  const pathOf = (id: string) => (lineOf(drawing.page, id) as VsdxConnector).path
  expect(pathOf('one')).toBe('M 200 230 L 250 230 L 250 350 L 300 350')
  expect(pathOf('other')).toBe('M 200 470 L 274 470 L 274 246 L 350 246 L 350 140')
  drawing.apply(add({ ...line, id: 'down', sourceShapeId: -10, fromShapeId: -6, toShapeId: -7, toConnectionSite: 0 }))
  drawing.apply(add({ ...line, id: 'up', sourceShapeId: -11, fromShapeId: -7, toShapeId: -5, toConnectionSite: 2 }))
  expect(pathOf('down')).toBe('M 800 290 L 950 290 L 950 440')
  // The line before it turns down at (950, 290). This one has to get to the same x from below and
  // crosses at 266, which is 24 higher, so that neither seems to be the continuation of the other.
  expect(pathOf('up')).toBe('M 1000 470 L 1024 470 L 1024 266 L 950 266 L 950 140')
})

// The numbers name the ends of a line that is there first, and the start of the one that is
// tested; that always ends at the third shape. In the first case the other line comes in from the
// left, so the way round the step between leads past its right side, at 324. In the second the two
// run towards each other, and each needs its own track.
test.each([
  [
    'round a step on the side where it crosses no other one',
    -5,
    -2,
    -1,
    'M 250 60 L 250 130 L 324 130 L 324 330 L 250 330 L 250 400',
  ],
  ['beside one that comes the other way', -4, -1, -6, 'M 50 60 L 50 94.5 L 150 94.5 L 150 365.5 L 250 365.5 L 250 400'],
] as const)('a line runs %s', (_, from, to, start, path) => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 100, height: 60, zIndex: 0 }
  const places = [
    [200, 0],
    [200, 200],
    [200, 400],
    [0, 400],
    [-200, 200],
    [0, 0],
  ]
  for (const [i, [x, y]] of places.entries()) add({ ...look, id: `n${i}`, sourceShapeId: -1 - i, x, y })
  const line = { ...LINK, connectorType: 'elbow' }
  add({ ...line, id: 'other', sourceShapeId: -8, fromShapeId: from, toShapeId: to })
  add({ ...line, sourceShapeId: -9, fromShapeId: start, toShapeId: -3 })
  expect(lineOf(drawing.page)).toHaveProperty('path', path)
  // It makes way for a step, though the line that it passed is gone.
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['other'] })
  // Split at the blanks, the eighth piece of the path is the x of its third point, where the long
  // vertical stretch lies. The new step is centred on it, so that the line has to give way.
  const x = Number(path.split(' ')[7])
  const step = { x: x - 20, y: 280, width: 40, height: 40 }
  add({ ...look, ...step, id: 'step', sourceShapeId: -10 })
  // Each command of the path ends in a point, and these are the corners of the line.
  const corners = parsePathData((lineOf(drawing.page) as VsdxConnector).path).map(({ points: [x, y] }) => ({
    x: x!,
    y: y!,
  }))
  expect(runsThrough(corners, step)).toBe(false)
})

// The second shape starts above the third and comes down beside it, to y = 200. Their line had
// left at other sides, and now the facing ones are level at y = 230, so it becomes a single
// stretch of 100. The line from the first shape to the moved one has to find a new way at the same
// time.
test.each([
  ['right of', 200, 'M 400 230 L 300 230', 'M 160 30 L 450 30 L 450 200'],
  ['left of', -200, 'M 100 230 L 200 230', 'M 110 60 L 110 130 L 50 130 L 50 200'],
])('a shape that is moved %s another one is joined with it straight', (_, dx, straight, other) => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', width: 100, height: 60, zIndex: 0 }
  const places = [
    [60, 0],
    [200, 0],
    [200, 200],
  ]
  for (const [i, [x, y]] of places.entries()) add({ ...look, id: `n${i}`, sourceShapeId: -1 - i, x, y })
  const line = { ...LINK, connectorType: 'elbow' }
  add({ ...line, id: 'first', sourceShapeId: -8, fromShapeId: -1, toShapeId: -2 })
  add({ ...line, id: 'second', sourceShapeId: -9, fromShapeId: -2, toShapeId: -3 })
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['n1'], dx, dy: 200 })
  const pathOf = (id: string) => (lineOf(drawing.page, id) as VsdxConnector).path
  expect([pathOf('second'), pathOf('first')]).toEqual([straight, other])
})

// Only the start holds on to a shape. The other end is free and lies at 100 - 60 = 40 and 30 + 270
// = 300, below the step. Starting at the right side, the line goes out by 24, down to the middle
// between 60 and 300, and only then to the left. The direct way would lead back through its own
// step.
test('a line from the side of a step to free ground below it goes round that step', () => {
  const drawing = open()
  const step = { x: 0, y: 0, width: 100, height: 60 }
  const element = { ...step, id: 'step', sourceShapeId: -1, kind: 'shape', shapeType: 'rect', zIndex: 0 }
  drawing.apply({ type: 'element.add', pageId: 0, element })
  const ends = { x: 100, y: 30, width: -60, height: 270, fromShapeId: -1, fromConnectionSite: 1 }
  drawing.apply({ type: 'element.add', pageId: 0, element: { ...LINK, ...ends, connectorType: 'elbow', path: '' } })
  expect(lineOf(drawing.page)).toHaveProperty('path', 'M 100 30 L 124 30 L 124 180 L 40 180 L 40 300')
})

// A bar beneath the first shape and a wall at either side form a tray, so a line that leaves at
// the bottom is caught in it. The way that is chosen isn't prescribed. It only has to keep clear
// of all three parts, which it can do by starting from another side.
test('a line that finds no way past the shapes below leaves its own from another side', () => {
  const drawing = open()
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  const look = { kind: 'shape', shapeType: 'rect', fill: '#ffffff', zIndex: 0 }
  const ends = [
    { x: 0, y: 0, width: 100, height: 60 },
    { x: 0, y: 400, width: 100, height: 60 },
  ]
  const around = [
    { x: -120, y: 100, width: 340, height: 30 },
    { x: -120, y: 40, width: 30, height: 60 },
    { x: 190, y: 40, width: 30, height: 60 },
  ]
  for (const [i, place] of [...ends, ...around].entries())
    add({ ...look, ...place, id: `n${i}`, sourceShapeId: -1 - i })
  add({ ...LINK, connectorType: 'elbow', sourceShapeId: -9, fromShapeId: -1, toShapeId: -2 })
  const corners = parsePathData((lineOf(drawing.page) as VsdxConnector).path).map(({ points: [x, y] }) => ({
    x: x!,
    y: y!,
  }))
  expect(around.filter((box) => runsThrough(corners, box))).toEqual([])
})

// Steps stand in two columns, with free room from 240 to 432. `turnsOf` opens a drawing with the
// given shapes, adds the lines one after the other and returns the x at which each of them turns.
test('where one line turns, no other one turns as well, nor does it run on the edge of a shape', () => {
  const place = (x: number, y: number, width = 1) =>
    `PinX=${x} PinY=${y} Width=${width} Height=0.5 LocPinX=${width / 2} LocPinY=0.25 FillForegnd=#ffffff`
  const at = (id: number, x: number, y: number, width?: number) =>
    shape({ id, cells: place(x, y, width), content: RECTANGLE })
  const turnsOf = (links: readonly (readonly [number, number])[], ...shapes: readonly string[]) => {
    const drawing = open(...shapes)
    for (const [index, [fromShapeId, toShapeId]] of links.entries()) {
      const glue = { fromShapeId, toShapeId, fromConnectionSite: 1, toConnectionSite: 3 }
      const element = { ...LINK, id: `link-${index}`, sourceShapeId: 90 + index, connectorType: 'elbow', ...glue }
      drawing.apply({ type: 'element.add', pageId: 0, element })
    }
    return links.map((_, index) =>
      Number(/L (\S+)/.exec((lineOf(drawing.page, `link-${index}`) as VsdxConnector).path)![1]),
    )
  }
  const steps = [at(1, 2, 9), at(2, 2, 7), at(3, 5, 7), at(4, 5, 5)]
  const links = [
    [1, 3],
    [2, 4],
  ] as const
  // The first line turns in the middle, at 336, and the second 24 beside it, at 312, since they
  // join different steps.
  expect(turnsOf(links, ...steps)).toEqual([336, 312])
  // Now a fifth shape reaches from 235.2 to 331.2 into the free room. The middle would be less
  // than 5 from its edge, so the line turns 12 beyond the edge, at 343.2.
  expect(turnsOf([[1, 4]], ...steps, at(5, 2.95, 7))).toEqual([343.2])
})

// Each round gives a complete new set of bends, which replaces that of the round before. The box
// ends stay at 288 and 576, and the way passes 240 in between. Finding `L x 192 L x 240` in the
// path means that the points were used as they are and not tidied away.
test('a line is bent by hand as often as people like', () => {
  const drawing = connected()
  for (const x of [400, 340, 500]) {
    const routePoints = [
      { x, y: 192 },
      { x, y: 240 },
      { x: 560, y: 240 },
      { x: 560, y: 192 },
    ]
    const changes = { routePoints, routeMode: 'manual' }
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'link', changes })
    expect(lineOf(drawing.page)).toMatchObject({ path: expect.stringContaining(`L ${x} 192 L ${x} 240`) })
  }
})

// The bend lies at x = 400, and the second box begins at 576. After the first move it begins at
// 476, still to the right of the bend. After the second it begins at 376, and the line would have
// to run back from its bend, so the way by hand is given up.
test('bends that were laid by hand go when a shape is moved past them', () => {
  const drawing = connected()
  const routePoints = [
    { x: 400, y: 192 },
    { x: 400, y: 192 },
  ]
  const changes = { routePoints, routeMode: 'manual' }
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'link', changes })
  const move = (dx: number) => drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx, dy: 60 })
  move(-100)
  expect(lineOf(drawing.page)).toMatchObject({ routeMode: 'manual', routePoints: [{ x: 400 }, { x: 400 }] })
  move(-100)
  // The file must not bring back the old bends either, so the reopened drawing is asked the same.
  for (const { page } of [drawing, drawing.reopened()]) {
    const line = page.elements.find(({ kind }) => kind === 'connector')
    expect(line).not.toMatchObject({ routeMode: 'manual' })
  }
})

// The first chosen shape stays where it is, and is even the same object afterwards. The two small
// ones form a group from 300 to 350 with its middle at 325. That middle moves to the one of the
// first shape, and the distance of 40 between them stays: 25 above and 15 below it.
test('shapes come into line with the one that was chosen first, groups as a whole', () => {
  const drawing = connected()
  const add = (id: string, y: number) => ({
    type: 'element.add',
    pageId: 0,
    element: { id, sourceShapeId: -y, kind: 'shape', shapeType: 'rect', x: 700, y, width: 9, height: 10, zIndex: 9 },
  })
  drawing.apply(add('a', 300), add('b', 340), { type: 'elements.group', pageId: 0, elementIds: ['a', 'b'] })
  const before = lineOf(drawing.page, 'shape-2')
  const middle = before.y + before.height / 2
  drawing.apply({ type: 'elements.align', pageId: 0, elementIds: ['shape-2', 'a', 'b'], alignment: 'middle' })
  expect(lineOf(drawing.page, 'shape-2')).toBe(before)
  expect(['a', 'b'].map((id) => lineOf(drawing.page, id).y)).toEqual([middle - 25, middle + 15])
})

// The line is among the chosen elements, but is no shape that needs its own room. Counted as one
// it would get gaps of its own. Here the gaps are taken between the three shapes only, and the
// line then fills the first of them exactly.
test('shapes are lined up among themselves, whatever way their connectors take', () => {
  const drawing = connected()
  const third = {
    id: 'third',
    sourceShapeId: -9,
    kind: 'shape',
    shapeType: 'rect',
    x: 700,
    y: 40,
    width: 9,
    height: 9,
    zIndex: 9,
  }
  drawing.apply({ type: 'element.add', pageId: 0, element: third })
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: -150, dy: 0 })
  const elementIds = ['shape-1', 'shape-2', 'link', 'third']
  drawing.apply({ type: 'elements.space', pageId: 0, elementIds, axis: 'horizontal' })
  const boxes = elementIds.map((id) => lineOf(drawing.page, id))
  const [first, second, , last] = boxes
  const gaps = [second!.x - first!.x - first!.width, last!.x - second!.x - second!.width]
  expect(gaps[0]).toBeCloseTo(gaps[1]!)
  expect(boxes[2]).toMatchObject({ x: first!.x + first!.width, width: gaps[0] })
})

// The outline says where the band ends in shares of the lane: 8 of 100 at a width of 420 is 33.6,
// and 6 of 100 at a height of 600 is 36. Resized by the bare share, a lane of three times the size
// would get a band three times as deep.
test.each([
  ['M 8 0 V 100', 420, 105, { left: -35.7, right: 350.7, top: 35.7, bottom: 35.7 }, 270],
  ['M 0 6 H 100', 120, 600, { left: 4, right: 4, top: 0, bottom: 564 }, 0],
])('the band with the name of a lane keeps its depth, also in the file: %s', (d, width, height, textMargins, turn) => {
  const drawing = open()
  const paths = [{ d: 'M 0 0 H 100 V 100 H 0 Z' }, { d, noFill: true }]
  const lane = { id: 'n', sourceShapeId: -1, kind: 'shape', shapeType: 'crossFunctionalSwimlane', text: 'Sales' }
  const look = { textMargins, geometry: { width: 100, height: 100, paths }, ...(turn && { textRotation: turn }) }
  const element = { ...lane, ...look, x: 0, y: 0, width, height, zIndex: 0 }
  drawing.apply({ type: 'element.add', pageId: 0, element })
  // Measures the band twice, by the stroke in the outline and by what `laneBand` finds, both in
  // pixels. The stroke has either an x or a y other than 0, depending on the direction of the
  // lane.
  const bandOf = ({ page }: TestDrawing) => {
    const shape = page.elements[0] as VsdxShape
    const { geometry } = shape
    const line = pathBounds(parsePathData(geometry!.paths[1]!.d))!
    const [x, y] = [line.left / geometry!.width, line.top / geometry!.height]
    return [x * shape.width, y * shape.height, laneBand(shape)!.depth].map(Math.round)
  }
  const before = bandOf(drawing)
  expect(Math.max(...before)).toBe(turn ? 34 : 36)
  const resize = (one: TestDrawing, factor: number) => {
    const changes = { width: width * factor, height: height * factor }
    one.apply({ type: 'element.update', pageId: 0, elementId: one.page.elements[0]!.id, changes })
    return one
  }
  expect(bandOf(resize(drawing, 3))).toEqual(before)
  // Resizing is repeated on the reopened drawing, where the outline comes from the file, and that
  // result is saved once more. So both the drawn and the read lane have to know which part keeps
  // its size.
  const again = drawing.reopened()
  expect(bandOf(again)).toEqual(before)
  expect(bandOf(resize(again, 2))).toEqual(before)
  expect(bandOf(again.reopened())).toEqual(before)
})

const pageText = (drawing: TestDrawing) => textOf(drawing.kernel.save(), 'visio/pages/page1.xml')

// The role stands in a slot of the outline and is written as a shape of its own. Margins that
// other programs would add by themselves must be written as 0, or the words would break earlier
// there than on the page.
test('names and roles in a person’s box have the same room in other programs as on the page', () => {
  const drawing = open()
  const slot = { id: 'role', x: 0, y: 80, width: 144, height: 24, text: 'Head of waterworks' }
  const place = { id: 'a', sourceShapeId: -1, zIndex: 0, x: 90, y: 90, width: 144, height: 120 }
  const geometry = { width: 144, height: 120, paths: [{ d: 'M 0 20 H 144 V 120 H 0 Z' }], textSlots: [slot] }
  const element = { ...place, kind: 'shape', shapeType: 'person', geometry } as const
  drawing.apply({ type: 'element.add', pageId: 0, element })
  const role = pageText(drawing)
    .split('<Shape ')
    .find((one) => one.includes('Head of'))
  expect(role).toContain('<Cell N="LeftMargin" V="0"/>')
})

/** The file with one part changed. */
const withPart = (bytes: Uint8Array, part: string, change: (text: string) => string) =>
  writeZip(
    [...readZip(bytes).values()].map((entry) =>
      entry.name === part
        ? createZipEntry(part, new TextEncoder().encode(change(new TextDecoder().decode(entry.bytes()))))
        : entry,
    ),
  )

// The scale of 1 to 12 stands in the page sheet of the master. Its box is 2 inches wide in the
// measures of the plan, which is 2 / 12 of an inch on paper, or 16 pixels.
test('masters that are drawn to scale are offered as large as on paper', () => {
  const master = shape({ id: 5, cells: BOX, content: RECTANGLE })
  const scale = tag('PageSheet', {}, cells('PageScale=1 DrawingScale=12'))
  const plans = withPart(drawingFile({ shapes: [], master }), 'visio/masters/masters.xml', (text) =>
    text.replace(tag('PageSheet', {}), scale),
  )
  const { kernel } = new TestDrawing(plans)
  const { stencil } = kernel.request<{ stencil: VsdxStencil }>({ op: 'documentStencil' })
  expect(stencil.shapes).toMatchObject([{ width: 16 }])
})

// On a page drawn at 1 to 12 the 2 inches of a box are 16 pixels. The page is copied, another is
// made from it without its elements, and a shape and a line are put there. All of them are written
// in the scale of their page and have to come back with the same pixels.
test('copies keep their size on pages of any scale', () => {
  const drawing = new TestDrawing(
    withPart(open(...TWO_BOXES).bytes, 'visio/pages/pages.xml', (text) =>
      text.replace(/(N="DrawingScale" V=)"1"/, '$1"12"'),
    ),
  )
  const { page } = drawing
  expect(page.elements[0]).toMatchObject({ width: 16 })
  drawing.apply(
    { type: 'page.add', page: { ...page, id: 5, name: 'Copy' } },
    { type: 'page.add', page: { ...page, id: 6, name: 'Empty', elements: [] } },
    { type: 'elements.move-to-page', pageId: 0, targetPageId: 6, elementIds: ['shape-2'] },
    { type: 'element.add', pageId: 6, element: { ...LINK, sourceShapeId: -70, connectorType: 'straight' } },
  )
  const places = ({ pages }: TestDrawing) =>
    pages.map(({ width, elements }) => [width, ...elements.map((one) => [one.x, one.y, one.width, one.height])])
  expect(places(drawing.reopened())).toEqual(places(drawing))
})

// The instance marks one of the two members of its master as deleted. That mark has the highest
// number that 32 bits can hold, so it mustn't be taken for a shape, nor for the number after which
// new ones are counted.
test('a member that was deleted from its master’s instance stays so, and numbers no shape', () => {
  const member = shape({ id: 6, cells: BOX, content: RECTANGLE })
  const master = tag(
    'Shape',
    { ID: 5, Type: 'Group' },
    cells(BOX) + tag('Shapes', {}, member + member.replace('"6"', '"7"')),
  )
  const mark = '<Shape Del="1" MasterShape="6" ID="4294967295"/>'
  const kept = tag('Shape', { ID: 2, Type: 'Shape', MasterShape: 7 })
  const group = tag('Shape', { ID: 1, Type: 'Group', Master: 2 }, cells(BOX) + tag('Shapes', {}, mark + kept))
  const drawing = new TestDrawing(drawingFile({ shapes: [group], master }))
  expect(drawing.page.elements[0]).toMatchObject({ children: [{ sourceShapeId: 2 }] })
  drawing.apply(
    { type: 'elements.duplicate', pageId: 0, elementIds: ['shape-1'] },
    { type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { width: 300 } },
  )
  const text = pageText(drawing)
  // Three pieces mean that the mark occurs twice, once in the group and once in its copy. Without
  // it the copy would get the deleted member back from the master.
  expect(text.split(mark)).toHaveLength(3)
  // Leaves out the long number of the marks. What remains are the two groups and their one
  // remaining member each.
  expect(
    Array.from(text.matchAll(/<Shape[^>]* ID="(\d+)"/g), ([, id]) => id).filter((id) => id!.length < 5),
  ).toHaveLength(4)
})

// Thirds have no exact value in decimals, and converting them to pixels and back could change the
// last digits. Renaming and moving the group doesn't concern the members, so their cells have to
// be found letter by letter.
test('members stay as they were written while their group is renamed and moved', () => {
  const third = 1 / 3
  const members = `PinX=${third}|Sheet.1!Width*0.3 PinY=${third} Width=${third} Height=${third}|Sheet.1!Height*0.1`
  const group = shape({
    id: 1,
    attributes: { Type: 'Group' },
    cells: `PinX=${third} PinY=${2 + third} Width=${third * 5} Height=${third * 7}`,
    content: tag('Shapes', {}, shape({ id: 2, cells: members, content: RECTANGLE })),
  })
  const drawing = open(group)
  drawing.apply(
    { type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { text: 'Account' } },
    { type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 7, dy: 11 },
  )
  expect(pageText(drawing)).toContain(cells(members))
})

// The place of the device is computed from its two ends. Moving it by 96 and -192 means one inch
// to the right and two upwards, so its ends and its pin have to change while the formulas stay.
// The result is compared with a file written for the new place, member and picture included.
test('a device that lies between two ends is moved with them, and stays so; its pictures stay as they were', () => {
  const third = 1 / 3
  const between = (x: number, y: number) =>
    `PinX=${x + 1}|(BeginX+EndX)/2 PinY=${y}|(BeginY+EndY)/2 Width=2|SQRT((EndX-BeginX)^2+(EndY-BeginY)^2) ` +
    `Height=0.5 LocPinX=1|Width*0.5 LocPinY=0|GUARD(0) BeginX=${x} BeginY=${y} EndX=${x + 2} EndY=${y}`
  const picture = `PinX=1 PinY=${third} Width=${third} Height=${third} LocPinX=${third / 2}|Width*0.5 ImgWidth=${third}|Width*1`
  const data = tag('ForeignData', { ForeignType: 'Bitmap', CompressionType: 'PNG' })
  const member = shape({ id: 2, attributes: { Type: 'Foreign' }, cells: picture, content: data })
  const group = (x: number, y: number) =>
    shape({ id: 1, attributes: { Type: 'Group' }, cells: between(x, y), content: tag('Shapes', {}, member) })
  const drawing = open(group(2, 5))
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 96, dy: -192 })
  expect(pageText(drawing)).toContain(group(3, 7))
})

// Saving adds a property of its own to a part that other programs may have written in many ways.
// Each sample is put into a saved file, which is then changed and saved once more.
test.each([
  ['no prefix for values', `<Properties xmlns="${CUSTOM}"></Properties>`],
  ['a single tag', `<Properties xmlns="${CUSTOM}"/>`],
  ['prefixes for everything', `<c:Properties xmlns:c="${CUSTOM}"><c:property pid="4" name="A"/></c:Properties>`],
  ['a broken end', `<Properties xmlns="${CUSTOM}"><property pid="4" name="A">`],
  ['nothing', ''],
])('properties with %s stay readable for other programs', (_, text) => {
  const drawing = open(...TWO_BOXES)
  const move = { type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 96, dy: 0 }
  drawing.apply(move)
  const entries = [...readZip(drawing.kernel.save()).values()].map((entry) =>
    entry.name === 'docProps/custom.xml' ? createZipEntry(entry.name, new TextEncoder().encode(text)) : entry,
  )
  const next = new TestDrawing(writeZip(entries))
  next.apply(move)
  // A strict parser with namespaces reads the result. It would stumble over a missing end tag or
  // an unknown prefix, which a search for words in the text wouldn't notice. A property `A` that
  // was there has to stay in front.
  const parser = new SaxesParser({ xmlns: true })
  const properties: unknown[] = []
  parser.on('opentag', ({ uri, local, attributes }) => {
    if (uri === CUSTOM && local === 'property') properties.push(attributes['name']!.value)
  })
  parser.write(textOf(next.kernel.save(), 'docProps/custom.xml')).close()
  expect(properties).toEqual([...(text.includes('"A"') ? ['A'] : []), 'RecalcDocument'])
})

// The text with the field stands in the master, and the instance has only a new value and format.
// Lengths are kept in inches, so 39.37 shown in metres gives 1.00 m. The number 42474 counts days
// and gives a date. A text that looks like a number, such as `00012`, must stay as it is.
test.each([
  ['10.0.1.5', 'STR', '', '10.0.1.5'],
  ['00012', 'STR', '@', '00012'],
  ['42474', undefined, '{{M/d/yyyy}}', '4/14/2016'],
  ['2016-04-12T19:06:55', 'DATE', '{<201>}', 'Tuesday, April 12, 2016'],
  ['2016-04-12T19:06:55', 'DATE', '{{H:mm}}', '19:06'],
  ['7', undefined, 'esc(0)', '7'],
  ['39.37007874015748', 'M', '0.00 u', '1.00 m'],
  ['0.5', undefined, '0%', '50%'],
])('a field of the value %s with unit %s and format %s shows %s', (value, unit, format, shown) => {
  const master = tag('Shape', { ID: 5 }, cells(BOX) + RECTANGLE + '<Text>IP: <fld IX="0">Abc</fld></Text>')
  const row = tag('Cell', { N: 'Value', V: value, U: unit, F: 'Inh' }) + tag('Cell', { N: 'Format', V: format })
  const field = tag('Section', { N: 'Field' }, tag('Row', { IX: 0 }, row))
  const shapes = [tag('Shape', { ID: 1, Master: 2 }, field)]
  expect(new TestDrawing(drawingFile({ shapes, master })).page.elements[0]).toMatchObject({ text: `IP: ${shown}` })
})

// The only colour of the theme is white, like the background, so a themed shape can't be seen. The
// first box asks for nothing and stays white. The second gets a black line, and the third another
// fill, each by its own variation and without touching the other colour.
test('themed colours stand out from the background where the shape asks for it', () => {
  const themed = 'FillForegnd=Themed LineColor=Themed QuickStyleFillColor=100 QuickStyleLineColor=100'
  const shapes = [box(1, themed), box(2, `${themed} QuickStyleVariation=4`), box(3, `${themed} QuickStyleVariation=8`)]
  const { page } = new TestDrawing(drawingFile({ shapes, theme: ['FFFFFF'] }))
  const looks = page.elements.map(({ fill, stroke }) => [fill, stroke].join(' ').toLowerCase())
  expect(looks).toEqual(['#ffffff #ffffff', '#ffffff #000000', '#d5d5d5 #ffffff'])
})

// The second stop says only where it is. Its colour is taken from `FillBkgnd`, so the gradient
// ends in blue and not in black or without a colour.
test('a stop of a gradient without a colour has that of the background', () => {
  const stops = ['GradientStopPosition=0 GradientStopColor=#000000', 'GradientStopPosition=1']
  const gradient = tag(
    'Section',
    { N: 'FillGradient' },
    stops.map((one, IX) => tag('Row', { IX }, cells(one))).join(''),
  )
  const { page } = open(box(1, 'FillGradientEnabled=1 FillBkgnd=#5b9bd5', RECTANGLE + gradient))
  expect(page.elements[0]).toMatchObject({ fillGradient: { stops: [{ color: '#000000' }, { color: '#5b9bd5' }] } })
})

test('a label of unknown width stands around its pin, also after its line moved', () => {
  const ends = 'BeginX=1 BeginY=5 EndX=5 EndY=5 PinX=3 PinY=5 Width=4 Height=0 LocPinX=2 LocPinY=0 ObjType=2'
  const label = 'TxtPinX=1 TxtPinY=0.5 TxtWidth=|TEXTWIDTH(TheText) TxtLocPinX=0.2|TxtWidth*0.5'
  const way = outline('MoveTo X=0 Y=0', 'LineTo X=4 Y=0')
  const line = shape({ id: 1, cells: `${ends} ${label}`, content: way + tag('Text', {}, 'yes') })
  const drawing = open(line)
  expect(drawing.page.elements[0]).toMatchObject({ textBox: { x: 192, y: 432 } })
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 10, dy: 20 })
  expect(drawing.reopened().page.elements[0]).toMatchObject({ textBox: { x: 202, y: 452 } })
})

// The control row that holds the label is in the master only. Once the line has been moved its own
// row is written, with the place given in the line's own coordinates. These are still 2 and 0, as
// line and label moved together.
test('a line that has the place of its label from its master gets one of its own when it moves', () => {
  const ends = 'BeginX=1 BeginY=5 EndX=5 EndY=5 PinX=3 PinY=5 Width=4 Height=0 LocPinX=2 LocPinY=0 ObjType=2'
  const place = tag('Section', { N: 'Control' }, tag('Row', { N: 'TextPosition' }, cells('X=2 Y=0')))
  const content = outline('MoveTo X=0 Y=0', 'LineTo X=4 Y=0')
  const line = shape({ id: 1, attributes: { Master: 2 }, cells: ends, content: content + tag('Text', {}, 'yes') })
  const drawing = new TestDrawing(
    drawingFile({ shapes: [line], master: shape({ id: 5, cells: ends, content: place }) }),
  )
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 96, dy: 0 })
  const row = '<Section N="Control"><Row N="TextPosition"><Cell N="X" V="2"/><Cell N="Y" V="0"/></Row></Section>'
  expect(pageText(drawing)).toContain(row)
})

// Other programs take the width of a label from the file and may not compute it before they draw.
// So it has to be written along with the text, and has to be right each time that the text
// changes.
test('other programs give a label the width of its longest line, also after it was typed anew', () => {
  const line = { kind: 'connector', connectorType: 'straight', path: '', x: 0, y: 50, width: 300, height: 0, zIndex: 9 }
  const element = { ...line, id: 'n', sourceShapeId: -1, text: 'yes' }
  const drawing = open()
  // Reads the stored value of the cell in inches and turns it into pixels.
  const widthIn = (one: TestDrawing) => Number(/"TxtWidth" V="([^"]*)"/.exec(pageText(one))![1]) * 96
  drawing.apply({ type: 'element.add', pageId: 0, element })
  expect(widthIn(drawing)).toBeCloseTo(80)
  const ends = 'BeginX=1 BeginY=5 EndX=5 EndY=5 PinX=3 PinY=5 Width=4 Height=0 LocPinX=2 LocPinY=0 ObjType=2'
  const label = 'TxtWidth=0.5|MAX(TEXTWIDTH(TheText),5*Char.Size) TxtLocPinX=0.25|TxtWidth*0.5'
  const content = outline('MoveTo X=0 Y=0', 'LineTo X=4 Y=0') + tag('Text', {}, 'yes')
  const foreign = open(shape({ id: 1, cells: `${ends} ${label}`, content }))
  // The same is asked of a line that the kernel has written and of one from another program, whose
  // formula is a different one. Only the value may change; the formula has to be found in the file
  // as it was.
  for (const one of [drawing.reopened(), foreign]) {
    const elementId = one.page.elements.at(-1)!.id
    const formula = /"TxtWidth"[^>]*F="[^"]*"/.exec(pageText(one))![0].split('F=')[1]!
    one.apply({ type: 'element.update', pageId: 0, elementId, changes: { text: 'new date\nfor the customer' } })
    expect(widthIn(one)).toBeGreaterThan(150)
    expect(pageText(one)).toContain(formula)
  }
  // This line says nothing of the width of its label. Moving it is enough to get the cell written,
  // with the same 80 as for a new line with this text.
  const silent = open(shape({ id: 1, cells: ends, content }))
  silent.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 10, dy: 20 })
  expect(widthIn(silent)).toBeCloseTo(80)
})

// Between the boxes are 288 pixels, enough for the label on one line, so its width is that of its
// text without a limit.
test('a label breaks where its line becomes short between two shapes, in the file too', () => {
  const drawing = connected()
  const update = { type: 'element.update', pageId: 0, elementId: 'link', changes: { text: 'as soon as it was paid' } }
  const widthIn = () => /"TxtWidth" V="([^"]*)" F="([^"]*)"/.exec(pageText(drawing))!.slice(1)
  drawing.apply(update)
  expect(widthIn()[1]).toBe('TEXTWIDTH(TheText)')
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: -188, dy: 0 })
  expect(widestLabel(lineOf(drawing.page) as VsdxConnector)).toBeCloseTo(100)
  // The second box comes 188 closer, which leaves 100. That is 100 / 96 = 1.0417 inches, and the
  // limit is written into the formula as well, so that other programs break the text at the same
  // place.
  expect(widthIn()).toEqual([expect.stringMatching(/^1\.04/), 'TEXTWIDTH(TheText,1.0417)'])
  // Read again it is as wide as its line, not as it was then.
  expect(drawing.reopened().page.elements.at(-1)).not.toHaveProperty('textBox')
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 188, dy: 0 })
  // The limit is no property of the label. With the old distance it goes again.
  expect(widthIn()[1]).toBe('TEXTWIDTH(TheText)')
})

// The two devices have stored widths of 1.7 and 0.6 inches, measured for their own names. The copy
// of the second starts with the narrow one. Its new name is more than twice as long, and the room
// must grow by more than 1.8 instead of staying at what was measured for `Admin`.
test('a pasted device has room for a longer name beneath it, whatever others of its kind are called', () => {
  const device = (id: number, name: string, wide: number) => {
    const label = `TxtPinX=1 TxtPinY=-0.2 TxtWidth=${wide}|TEXTWIDTH(TheText) TxtLocPinX=${wide / 2}|TxtWidth*0.5 TxtHeight=0.2`
    const content = tag('Text', {}, name) + tag('Shapes', {}, box(id + 1))
    return shape({ id, attributes: { Type: 'Group' }, cells: `${BOX} ${label}`, content })
  }
  const drawing = open(device(1, 'Community Partner', 1.7), device(3, 'Admin', 0.6))
  const copy = { ...drawing.page.elements[1], id: 'copy', sourceShapeId: -1 }
  drawing.apply({ type: 'element.add', pageId: 0, element: copy })
  // The room is what the margins leave of the device's width of 192. Negative margins make it
  // wider than the device.
  const room = () => {
    const { left, right } = (drawing.page.elements[2] as VsdxShape).textMargins as Required<VsdxTextMargins>
    return 192 - left - right
  }
  const before = room()
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'copy', changes: { text: 'Administrator' } })
  expect(room()).toBeGreaterThan(1.8 * before)
})

// The label is held by the middle of its upper edge at the bottom of the device. A longer name has
// to grow to both sides alike, and a second line downwards. A device of its own and one within a
// group are tried, each with a copy.
test('names beneath devices keep to their side when they are typed anew, in groups and in the file too', () => {
  const label =
    'TxtPinX=1 TxtPinY=0 TxtWidth=0.5|MAX(TEXTWIDTH(TheText),0.5) TxtHeight=0.2|TEXTHEIGHT(TheText,TxtWidth) ' +
    'TxtLocPinX=0.25|TxtWidth*0.5 TxtLocPinY=0.2|TxtHeight TopMargin=0 BottomMargin=0'
  const device = (id: number) => box(id, label, RECTANGLE + tag('Text', {}, 'A'))
  const group = shape({
    id: 3,
    attributes: { Type: 'Group' },
    cells: BOX,
    content: tag('Shapes', {}, device(4)),
  })
  const drawing = open(device(1), group)
  // Copies are named right after they were made.
  drawing.apply({ type: 'elements.duplicate', pageId: 0, elementIds: ['shape-1', 'shape-3'] })
  const shapes = () => drawing.page.elements as VsdxShape[]
  for (const text of ['A much longer name', 'A much longer name\nof two lines']) {
    drawing.apply(
      ...shapes().map(({ id: elementId, children }) => ({
        type: 'element.update',
        pageId: 0,
        elementId,
        changes: children ? { children: [{ ...children[0], text }] } : { text },
      })),
    )
    // Takes the member of a group or else the shape itself, so that all four labels are compared
    // in the same way.
    const named = (page: VsdxPage) => page.elements.map((one) => ((one as VsdxShape).children?.[0] ?? one) as VsdxShape)
    for (const { textMargins, width, height } of named(drawing.page)) {
      const { left, right, top, bottom } = textMargins as Required<VsdxTextMargins>
      expect(top).toBeCloseTo(height)
      expect(left).toBeCloseTo(right)
      expect(width - left - right).toBeGreaterThan(100)
      // One line is 0.2 inches high in the file, or 19.2 pixels, and two lines are 38.4. The top
      // of the label stays at the height of the device in both cases.
      expect(height - top - bottom).toBeCloseTo(text.includes('\n') ? 38.4 : 19.2)
    }
    expect(pageText(drawing)).toContain('F="MAX(TEXTWIDTH(TheText),0.5)"')
    const places = (page: VsdxPage) => named(page).map(({ text, textMargins }) => [text, textMargins])
    expect(vsdxLooksEqual(places(drawing.reopened().page), places(drawing.page))).toBe(true)
  }
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { width: 300 } })
  const { left, right } = shapes()[0]!.textMargins as Required<VsdxTextMargins>
  // The pin lies one inch from the left in the file, without a formula. So the middle of the label
  // stays at 96 even when the device becomes 300 wide.
  expect((left + 300 - right) / 2).toBeCloseTo(96)
})

// The stored width tells how wide the old name is in its font, in inches. The room for the new
// name must not fall short of what that font really needs for it. The names are chosen so that
// counting letters alone would give too little.
test.each([
  // As wide as their fonts set the new names.
  ['Calibri', 12, 1.337, 'Site Administrators', 'IT department', 93.3],
  ['Arial', 8, 0.414, 'Cabinet', 'Rack B', 34.4],
])('the box that another program has measured in %s has room for another name', (font, size, wide, old, name, room) => {
  const label = `TxtPinX=1 TxtPinY=0 TxtWidth=${wide}|TEXTWIDTH(TheText) TxtLocPinX=${wide / 2}|TxtWidth*0.5 LeftMargin=0 RightMargin=0`
  const row = tag('Row', { IX: 0 }, cells(`Font=${font} Size=${size / 72}`))
  const letters = tag('Section', { N: 'Character' }, row)
  const drawing = open(box(1, label, RECTANGLE + letters + tag('Text', {}, old)))
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { text: name } })
  const { width, textMargins } = drawing.page.elements[0] as VsdxShape
  const { left, right } = textMargins as Required<VsdxTextMargins>
  expect(width - left - right).toBeGreaterThan(room)
})

// The width of 0.6 inches has no formula, and the device is taken to another drawing, so nothing
// there says that it follows its text. It still has to be treated as a label on one line.
test('names of devices from other drawings stay on one line when they are typed anew, also after saving', () => {
  const label = 'TxtPinX=1 TxtPinY=-0.2 TxtWidth=0.6 TxtHeight=0.2 LeftMargin=0 RightMargin=0'
  const [device] = open(box(1, label, RECTANGLE + tag('Text', {}, 'Cabinet'))).page.elements
  let drawing = open()
  drawing.apply({ type: 'element.add', pageId: 0, element: { ...device, id: 'new', sourceShapeId: -1 } })
  for (const text of ['Rack in the cellar', 'Rack in the cellar of the old mill']) {
    const elementId = drawing.page.elements[0]!.id
    drawing.apply({ type: 'element.update', pageId: 0, elementId, changes: { text } })
    const { left, right } = (drawing.page.elements[0] as VsdxShape).textMargins as Required<VsdxTextMargins>
    expect(left).toBeCloseTo(right)
    expect(192 - left - right).toBeGreaterThan(text.length * 6.5)
    // Goes on with the saved file, so the second name is typed into a label whose width was
    // written by the kernel itself.
    drawing = drawing.reopened()
  }
})

// The title reaches from 60 to 112, and the ornament begins at 90. A title that starts at the left
// must stay there and grow to the right, unlike the centred names of devices.
test('a title in a group from another drawing or a stencil stays on one line, and goes on to the right with its ornament', () => {
  let drawing = open()
  const look = { kind: 'shape', shapeType: 'rect', fill: 'none', stroke: 'none', height: 30, y: 50, zIndex: 0 }
  const title = {
    ...look,
    id: 'title',
    sourceShapeId: -2,
    x: 60,
    width: 52,
    text: 'Title',
    textFormat: { fontSizePt: 18 },
  }
  const group = { ...look, id: 'group', sourceShapeId: -1, x: 50, width: 600 }
  const margins = { left: 0, right: 0, top: 0, bottom: 0 }
  const ornament = { ...look, id: 'ornament', sourceShapeId: -3, x: 90, width: 60 }
  const children = [{ ...title, textMargins: margins }, ornament]
  drawing.apply({ type: 'element.add', pageId: 0, element: { ...group, children } })
  const shown = () => (drawing.page.elements[0] as VsdxShape).children![0] as VsdxShape
  for (const text of ['Escalation', 'Escalation of complaints']) {
    const changes = { children: [{ ...shown(), text }, ...(drawing.page.elements[0] as VsdxShape).children!.slice(1)] }
    drawing.apply({ type: 'element.update', pageId: 0, elementId: drawing.page.elements[0]!.id, changes })
    const { x, width, textMargins } = shown()
    const { left, right } = textMargins as Required<VsdxTextMargins>
    expect(width - left - right).toBeGreaterThan(text.length * 11)
    expect(x + left).toBeCloseTo(60)
    const [, after] = (drawing.page.elements[0] as VsdxShape).children!
    // The end of the title is `x + width - right`. The ornament had its start 22 before that end,
    // 90 - 112, and has to keep this distance whatever the length of the title.
    expect(after!.x - x - width + right).toBeCloseTo(90 - 112)
    drawing = drawing.reopened()
  }
})

// The width of the shape itself is that of its text. The pin has its place at the left end, so
// only the right end may move when the title grows.
test('a title as wide as its text in the file grows with it, held where the file holds it', () => {
  const size = 'Width=1|GUARD(TEXTWIDTH(TheText,100)) Height=0.25|GUARD(TEXTHEIGHT(TheText,100))'
  const title = cells(`PinX=2 PinY=2 ${size} LocPinX=0 LocPinY=0.25`) + tag('Text', {}, 'Our trials')
  const drawing = open(tag('Shape', { ID: 1 }, title))
  const titleOf = ({ elements }: VsdxPage) => elements[0] as VsdxShape
  const { x, y, height } = titleOf(drawing.page)
  const type = (text: string) =>
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { text } })
  type('Our trials and studies')
  const { width } = titleOf(drawing.page)
  expect(width).toBeGreaterThan(190)
  expect(titleOf(drawing.reopened().page)).toMatchObject({ x, y, width, height })
  expect(pageText(drawing)).toContain('F="GUARD(TEXTWIDTH(TheText,100))"')
  // With the old words the width is 96 again, the one inch of the file, and not an estimate that
  // differs a little from it. Typing something and taking it back by hand therefore leaves no
  // trace.
  type('Our trials')
  expect(titleOf(drawing.page)).toMatchObject({ x, y, width: 96, height })
})

// The ornament is placed by a formula that refers to the right end of the title. It comes first
// among the members although it depends on the second. In the second row the members are copies,
// as when a change comes from another computer, so the kernel can't recognise the unchanged ones
// by identity.
test.each([
  ['here', (changes: object) => changes],
  // Its parts are others then.
  ['by a co-author', (changes: object) => structuredClone(changes)],
])(
  'an ornament at the end of a title goes on standing there when that is typed anew %s, in the file too',
  (_, given) => {
    const size = 'Width=1|GUARD(TEXTWIDTH(TheText,100)) Height=0.25|GUARD(TEXTHEIGHT(TheText,100))'
    const title = shape({
      id: 2,
      cells: `PinX=1|GUARD(1) PinY=1 ${size} LocPinX=0 LocPinY=0 TopMargin=0.05`,
      content: '<Text>Our trials</Text>',
    })
    const place = 'PinX=2|GUARD(MAX(Width*1.25,Sheet.2!PinX+Sheet.2!Width)) PinY=1'
    const ornament = shape({
      id: 3,
      cells: `${place} Width=1|GUARD(1) Height=1|GUARD(1) LocPinX=0.5 LocPinY=0.5`,
      content: RECTANGLE,
    })
    const group = { ID: 1, Type: 'Group' }
    const frame = cells('PinX=4 PinY=5 Width=8 Height=4 LocPinX=4 LocPinY=2')
    const drawing = open(tag('Shape', group, `${frame}${tag('Shapes', {}, ornament + title)}`))
    const members = ({ page }: TestDrawing) => (page.elements[0] as VsdxShape).children as readonly VsdxShape[]
    const type = (text: string) => {
      const [one, other] = members(drawing)
      const changes = given({ children: [one, { ...other, text }] })
      drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
    }
    const [before] = members(drawing)
    type('Our trials and studies')
    for (const one of [drawing, drawing.reopened()]) {
      const [moved, longer] = members(one)
      expect(longer!.width).toBeGreaterThan(190)
      // The title was 96 wide, and the ornament has to move by exactly what has been added to it.
      expect(moved!.x - before!.x).toBeCloseTo(longer!.width - 96, 1)
    }
    expect(pageText(drawing)).toContain('F="GUARD(MAX(Width*1.25,Sheet.2!PinX+Sheet.2!Width))"')
    // In a frame of another size, too.
    const [{ x: end }, { width }] = members(drawing) as [VsdxShape, VsdxShape]
    const resize = (width: number) =>
      drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { width } })
    // The frame gets another width, but both the title and the ornament are guarded against that
    // and stay. Then the old width and the old title are restored, and the ornament has to be back
    // at its first place.
    resize(1000)
    for (const one of [drawing, drawing.reopened()]) expect(members(one)).toMatchObject([{ x: end }, { width }])
    resize(768)
    type('Our trials')
    expect(members(drawing)[0]).toMatchObject({ x: before!.x })
  },
)

// The only page of the file is made a background, and two pages are laid on it. The text stands on
// the background once and has to read differently for each page. The background itself isn't
// counted, so the two are pages 1 and 2.
test('texts on backgrounds say the number and name of the page that lies on them', () => {
  const content = tag(
    'Section',
    { N: 'Field' },
    ['PAGENUMBER()', 'PAGENAME()'].map((F, IX) => tag('Row', { IX }, tag('Cell', { N: 'Value', V: 0, F }))).join(''),
  )
  const text = '<Text>Page <fld IX="0">0</fld>: <fld IX="1">x</fld></Text>'
  const plain = drawingFile({ shapes: [box(1, '', RECTANGLE + content + text)] })
  const entries = [...readZip(plain).values()].map((entry) => {
    if (entry.name !== 'visio/pages/pages.xml') return entry
    const list = new TextDecoder().decode(entry.bytes()).replace('<Page ', '<Page Background="1" ')
    return createZipEntry(entry.name, new TextEncoder().encode(list))
  })
  const drawing = new TestDrawing(writeZip(entries))
  const page = { width: 100, height: 100, elements: [], backgroundPageId: 0 }
  drawing.apply(...[4, 5].map((id) => ({ type: 'page.add', page: { ...page, id, name: `No. ${id}` } })))
  const shown = drawing.pages.slice(1).map((one) => pageWithBackgrounds(drawing.pages, one)[0]!.elements[0])
  expect(shown).toMatchObject([{ text: 'Page 1: No. 4' }, { text: 'Page 2: No. 5' }])
})

/**
 * Makes one row for each formula, numbered from 0, to which `<fld IX="...">` in the text refers.
 * The stored value is the same everywhere, so that only the formula can tell what is to be shown.
 */
const fieldRows = (...formulas: readonly string[]) =>
  tag(
    'Section',
    { N: 'Field' },
    formulas.map((F, IX) => tag('Row', { IX }, tag('Cell', { N: 'Value', V: '1', U: 'STR', F }))).join(''),
  )

// The footer is a member of a group, so the fields have to be found at depth. A copy of the page
// is inserted before it, which changes the number of the first page without touching that page
// itself.
test('texts say the number and name that their page has now, also in the saved file', () => {
  const text = '<Text>Page <fld IX="0">1</fld>: <fld IX="1">One</fld></Text>'
  const footer = box(2, '', fieldRows('PAGENUMBER()', 'PAGENAME()') + text)
  const drawing = open(box(1, '', `<Shapes>${footer}</Shapes>`))
  const { elements } = drawing.page
  drawing.apply({ type: 'page.add', index: 0, page: { ...drawing.page, id: 7, name: 'Copy', elements } })
  const footers = ({ pages }: TestDrawing) => pages.map((one) => (one.elements[0] as VsdxShape).children![0])
  // Compares the open drawing and the saved one at each step, so the fields have to be right in
  // the texts of the file, too.
  const expectTexts = (...texts: readonly string[]) => {
    for (const one of [drawing, drawing.reopened()]) expect(footers(one)).toMatchObject(texts.map((text) => ({ text })))
  }
  expectTexts('Page 1: Copy', 'Page 2: One')
  // Two actions in one call: the copy goes to the second place, and the other page gets a new
  // name. The texts must show the result of both. Deleting a page then renumbers the rest, and
  // undoing brings both texts back.
  drawing.apply({ type: 'page.move', pageId: 7, index: 1 }, { type: 'page.update', pageId: 0, changes: { name: 'A' } })
  expectTexts('Page 1: A', 'Page 2: Copy')
  expect(pageText(drawing)).toContain('<fld IX="1">A</fld>')
  drawing.apply({ type: 'page.delete', pageId: 0 })
  expectTexts('Page 1: Copy')
  drawing.request({ op: 'undo' })
  expectTexts('Page 1: A', 'Page 2: Copy')
})

// `No Formula` together with the value 0 stands for a field that nobody has filled in, so it is
// read as an empty text and not as 0. One label is in the shape, the other in a member that refers
// to the data of its group, and one change has to reach both.
test('texts that show data of their shape follow it, and empty data is empty', () => {
  const data = '<Section N="Property"><Row N="Size"><Cell N="Value" V="0" F="No Formula"/></Row></Section>'
  const label = (formula: string) => `${fieldRows(formula)}<Text>Disk: <fld IX="0">small</fld></Text>`
  const member = box(2, '', label('Sheet.1!Prop.Size'))
  const drawing = open(box(1, '', `${data}${label('Prop.Size')}<Shapes>${member}</Shapes>`))
  const shown = (one = drawing) => one.page.elements[0] as VsdxShape
  const { Size } = shown().shapeData!
  expect(Size!.value).toBe('')
  const field = { ...Size, value: '600 GB' }
  drawing.apply({ type: 'shape-data.set', pageId: 0, elementId: 'shape-1', field })
  for (const one of [drawing, drawing.reopened()]) {
    const text = 'Disk: 600 GB'
    expect(shown(one)).toMatchObject({ text, children: [{ text }], shapeData: { Size: { value: '600 GB' } } })
  }
  expect(pageText(drawing)).toContain('F="Sheet.1!Prop.Size"')
})

// The formula joins two values with a line break and the letters `IP `. Put together they give
// exactly the stored text, so it is known how to write it with a new address.
test('texts that join data of their shape follow it, as far as it is known how they are joined', () => {
  const value = (name: string, V: string) => tag('Row', { N: name }, tag('Cell', { N: 'Value', V }))
  const data = tag('Section', { N: 'Property' }, value('Name', 'srv-01') + value('Address', '10.0.0.7'))
  const label = (F: string, V: string) => {
    const field = tag('Section', { N: 'Field' }, tag('Row', { IX: 0 }, tag('Cell', { N: 'Value', V, U: 'STR', F })))
    return `${field}${tag('Text', {}, tag('fld', { IX: 0 }, V))}`
  }
  const text = 'srv-01\nIP 10.0.0.7'
  const drawing = open(box(1, '', data + label('Prop.Name&CHAR(10)&"IP "&Prop.Address', text)))
  const shown = (one = drawing) => one.page.elements[0] as VsdxShape
  const field = { ...shown().shapeData!.Address, value: '10.0.0.8' }
  drawing.apply({ type: 'shape-data.set', pageId: 0, elementId: 'shape-1', field })
  for (const one of [drawing, drawing.reopened()]) expect(shown(one).text).toBe('srv-01\nIP 10.0.0.8')
  expect(pageText(drawing)).toContain('CHAR(10)')
  // Here the formula would give `srv-0110.0.0.7`, but the file shows `srv-01, 7`. How that came
  // about isn't known, so the text is left alone rather than replaced by a guess.
  const unknown = open(box(1, '', data + label('Prop.Name&Prop.Address', 'srv-01, 7')))
  unknown.apply({ type: 'shape-data.set', pageId: 0, elementId: 'shape-1', field })
  expect(shown(unknown).text).toBe('srv-01, 7')
})

// Two fields show the date of the last save and one the present time. The third one says `mardi`
// for its weekday. A new date would have to be written in that language, so this text stays as it
// is.
test('texts that show dates of the drawing follow them, but for formats and languages that are not known', () => {
  const dated = (id: number, F: string, V: string, format: string, shown: string) => {
    const value = tag('Cell', { N: 'Value', V, U: 'DATE', F }) + tag('Cell', { N: 'Format', V: format, U: 'STR' })
    const field = tag('Section', { N: 'Field' }, tag('Row', { IX: 0 }, value))
    return box(id, '', `${field}<Text>As of <fld IX="0">${shown}</fld></Text>`)
  }
  const old = '2016-04-12T19:06:55'
  const drawing = open(
    dated(1, 'DOCLASTSAVE()', old, '{{M/d/yyyy}}', '4/12/2016'),
    dated(2, 'NOW()', old, '{{yyyy}}', '2016'),
    dated(3, 'DOCLASTSAVE()', old, '{{dddd}}', 'mardi'),
    box(4, '', RECTANGLE),
  )
  const texts = ({ page }: TestDrawing) => page.elements.slice(0, 3).map((one) => (one as VsdxShape).text)
  const year = `As of ${new Date().getFullYear()}`
  expect(texts(drawing).slice(1)).toEqual([year, 'As of mardi'])
  for (const day of [12, 13]) {
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-4', changes: { text: `Day ${day}` } })
    // Months count from 0, so this is May. Noon keeps the day the same in local time and in UTC
    // for zones less than twelve hours away, and the two parts of the file are compared with the
    // same day.
    drawing.request({ op: 'stageSave', modified: new Date(2031, 4, day, 12).toISOString() })
    const saved = drawing.kernel.save()
    expect(textOf(saved, 'docProps/core.xml')).toContain(`2031-05-${day}T`)
    expect(textOf(saved, 'visio/pages/page1.xml')).toContain(`V="2031-05-${day}T12:00:00" U="DATE"`)
    // The date is that given with the save. The year of `NOW()` stays the present one, as it
    // doesn't depend on when the drawing was saved. A second day shows that the field follows each
    // save and not only the first.
    expect(texts(new TestDrawing(saved))).toEqual([`As of 5/${day}/2031`, year, 'As of mardi'])
  }
})

// Only the first member has an outline with a fill and a line. The second has none at all, and the
// third has one that is painted neither inside nor along its edge. Painting the latter two would
// put coloured boxes behind plain words.
test('a new fill of a group leaves members alone that are only texts', () => {
  const member = (id: number, content: string) => shape({ id, cells: BOX, content: content + tag('Text', {}, 'May') })
  const group = tag(
    'Shape',
    { ID: 1, Type: 'Group' },
    cells(BOX) +
      tag(
        'Shapes',
        {},
        member(2, RECTANGLE) + member(3, '') + member(4, cells('FillPattern=0 LinePattern=0') + RECTANGLE),
      ),
  )
  const drawing = open(group)
  drawing.apply({
    type: 'element.update',
    pageId: 0,
    elementId: 'shape-1',
    changes: { fill: '#00ff00', stroke: '#ff0000' },
  })
  const looks = [
    { fill: '#00ff00', stroke: '#ff0000' },
    { fill: 'none', stroke: 'none' },
    { fill: 'none', stroke: 'none' },
  ]
  expect(drawing.page.elements[0]).toMatchObject({ children: looks })
  expect(drawing.reopened().page.elements[0]).toMatchObject({ children: looks })
})

// The line is a group in the file, since it carries labels as members. It is told from other
// groups by its two ends and is read as a connector, with the labels as its children.
test('lines with labels at their ends are connectors, in groups too, and follow what they hold on to', () => {
  const ends = 'BeginX=3 BeginY=8 EndX=6 EndY=8 PinX=4.5 PinY=8 Width=3 Height=0 LocPinX=1.5 LocPinY=0 ObjType=2'
  const label = shape({
    id: 12,
    cells: 'PinX=0.3|BeginX*0.1 PinY=0.2 Width=0.2 Height=0.2',
    content: tag('Text', {}, '0..*'),
  })
  // The text of this member is hidden, and it has nothing else to show. It doesn't appear among
  // the children, where exactly one is expected.
  const hidden = shape({
    id: 13,
    cells: 'PinX=2.7 PinY=0.2 Width=0.2 Height=0.2 HideText=1',
    content: tag('Text', {}, 'M4'),
  })
  const way = outline('MoveTo X=0 Y=0', 'LineTo X=3 Y=0')
  const line = shape({
    id: 11,
    attributes: { Type: 'Group' },
    cells: `${ends} EndArrow=22`,
    content: way + tag('Shapes', {}, label + hidden),
  })
  const connect = (cell: string, to: number) =>
    tag('Connect', { FromSheet: 11, FromCell: cell, ToSheet: to, ToCell: 'PinX' })
  const connects = connect('BeginX', 1) + connect('EndX', 2)
  const group = shape({
    id: 20,
    attributes: { Type: 'Group' },
    cells: 'PinX=5 PinY=5 Width=10 Height=10 LocPinX=5 LocPinY=5',
    content: tag('Shapes', {}, TWO_BOXES[0]! + line),
  })
  const plain = new TestDrawing(drawingFile({ shapes: [...TWO_BOXES, line], connects }))
  // Tried once on the page and once as a member of another group, with both its ends glued either
  // way.
  const nested = new TestDrawing(drawingFile({ shapes: [group, TWO_BOXES[1]!], connects }))
  const lineOf = ({ page }: TestDrawing) => {
    const all = page.elements.flatMap((one) => [one, ...((one.kind === 'shape' && one.children) || [])])
    return all.find(({ sourceShapeId }) => sourceShapeId === 11)
  }
  for (const drawing of [plain, nested]) {
    const glue = { kind: 'connector', fromShapeId: 1, toShapeId: 2, endArrow: 22 }
    expect(lineOf(drawing)).toMatchObject({ ...glue, children: [{ text: '0..*', x: 307.2 }] })
    drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 0, dy: 96 })
    // The target goes down by 96, so the line gets this height. The label at the start stays at 3
    // + 0.3 - 0.1 = 3.2 inches, or 307.2, since its formula depends on the beginning of the line.
    const moved = { ...glue, x: 288, y: 192, width: 288, height: 96, children: [{ text: '0..*', x: 307.2 }] }
    expect(lineOf(drawing)).toMatchObject(moved)
    expect(lineOf(drawing.reopened())).toMatchObject(moved)
    expect(pageText(drawing)).toContain('F="BeginX*0.1"')
  }
  nested.apply({ type: 'elements.duplicate', pageId: 0, elementIds: ['shape-20'] })
  const copy = nested.reopened().page.elements.at(-1)!
  // Only the group is copied, and it holds one of the two boxes. The copied line is joined with
  // the copied box. The other box has no copy, and a line held by the original would tie the two
  // groups together, so that end is free.
  const [boxCopy, lineCopy] = copy.kind === 'shape' ? copy.children! : []
  expect(lineCopy).toMatchObject({ kind: 'connector', fromShapeId: boxCopy!.sourceShapeId })
  expect(lineCopy).not.toHaveProperty('toShapeId')
})

// Saving the draft gives the shape a number in the file. Then it is deleted and added again as a
// member together with a second one. The ids after opening show that both were written with the
// numbers they came with, also within the group.
test('shapes keep their numbers when they become members of a group', () => {
  const drawing = open()
  const box = { kind: 'shape', shapeType: 'rect', x: 0, y: 0, width: 50, height: 50, zIndex: 0 }
  const [first, second] = [71, 72].map((number) => ({ ...box, id: `shape-${number}`, sourceShapeId: -number }))
  const add = (element: object) => drawing.apply({ type: 'element.add', pageId: 0, element })
  add(first!)
  // As a draft.
  drawing.reopened()
  drawing.apply({ type: 'elements.delete', pageId: 0, elementIds: ['shape-71'] })
  add({ ...box, id: 'shape-70', sourceShapeId: -70, children: [first, second] })
  const { children } = drawing.reopened().page.elements.at(-1) as VsdxShape
  expect(children!.map(({ id }) => id)).toEqual(['shape-71', 'shape-72'])
})

// The kind of picture is told by the media type of its source. A metafile has a name of its own,
// while a bitmap needs a second attribute with its compression. The source has to come back
// unchanged, media type included.
test.each([
  ['image/emf', 'ForeignType="EnhMetaFile"'],
  ['image/jpeg', 'ForeignType="Bitmap" CompressionType="JPEG"'],
])('the file says what kind of picture %s is', (mediaType, attributes) => {
  const src = `data:${mediaType};base64,AQAAAA==`
  const drawing = open()
  const image = {
    id: 'a',
    sourceShapeId: -1,
    kind: 'image',
    zIndex: 0,
    x: 0,
    y: 0,
    width: 96,
    height: 48,
    src,
  } as const
  drawing.apply({ type: 'image.insert', pageId: 0, image })
  expect(pageText(drawing)).toContain(`<ForeignData ${attributes}>`)
  expect(drawing.reopened().page.elements).toMatchObject([{ kind: 'image', src }])
})

// Three presets made of members: one is a single picture, one a picture with a frame, and one a
// container with a name in it.
test('stencils keep shapes that are pictures, or have pictures and texts among their outlines', () => {
  const src = 'data:image/png;base64,iVBORw0KGgo='
  const base = { sourceShapeId: 1, zIndex: 0 }
  const image = { ...base, id: 'a', kind: 'image' as const, x: 0, y: 0, width: 96, height: 48, src }
  const frame = { ...base, id: 'b', kind: 'shape' as const, x: 0, y: 48, width: 96, height: 48, shapeType: 'rect' }
  const box = { shapeType: 'Shape', defaultText: '', width: 96, height: 96 }
  const shapes = [
    { ...box, id: 'server', label: 'Server', height: 48, members: [image] },
    { ...box, id: 'rack', label: 'Rack', members: [image, frame] },
    { ...box, id: 'card', label: 'Card', semanticRole: 'container', members: [{ ...frame, text: 'Name' }] },
  ]
  const { kernel, page } = open()
  kernel.request({ op: 'createStencil', stencil: { id: 'cloud', label: 'Cloud', shapes } })
  const bytes = kernel.save()
  assertOfficePackageIntegrity(bytes, 'cloud.vssx')
  kernel.request({ op: 'openStencil', fileName: 'cloud.vssx' })
  const { stencil } = kernel.open<{ stencil: VsdxStencil }>(bytes)
  const identity = { id: 'new', sourceShapeId: -5 }
  const placed = stencil.shapes.map((preset) => shapeFromPreset(preset, page, identity, { x: 200, y: 200 }))
  // Placed with the middle at (200, 200), a width of 96 begins at 152. The first preset consists
  // of its picture alone and becomes an image and not a group around one. In the others the frame,
  // which began at 48, comes to 152 + 48 = 200.
  expect(placed).toMatchObject([
    { kind: 'image', src, x: 152, y: 176, width: 96, height: 48 },
    {
      kind: 'shape',
      children: [
        { kind: 'image', src, x: 152, y: 152 },
        { kind: 'shape', y: 200 },
      ],
    },
    { kind: 'shape', semanticRole: 'container', children: [{ kind: 'shape', x: 152, y: 200, text: 'Name' }] },
  ])
})

// Both boxes are on the same layer. Hiding is a matter of layers in these files, and switching off
// the common one would make the second box vanish as well.
test('hiding a shape hides no others', () => {
  const drawing = open(box(1, 'LayerMember=0'), box(2, 'LayerMember=0'))
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { hidden: true } })
  expect(drawing.reopened().page.elements.map(({ hidden }) => hidden)).toEqual([true, undefined])
})

// The group grows from 2 by 3 to 4 by 6 inches. The heading follows its formulas: the full width
// of 384, a guarded height of 48, and the top at 336. The row has plain numbers and is stretched
// with the group to 192 by 192, with its upper edge at 624.
test('a resized group is laid out by its own formulas, and keeps them', () => {
  const heading = 'PinX=1|Sheet.1!Width*0.5 PinY=2.75|Sheet.1!Height-0.25 Width=2|Sheet.1!Width*1 Height=0.5|GUARD(0.5)'
  const row = 'PinX=1 PinY=1 Width=1 Height=1'
  const member = (id: number, list: string) => shape({ id, cells: list, content: RECTANGLE })
  const group = shape({
    id: 1,
    attributes: { Type: 'Group' },
    cells: 'PinX=3 PinY=5 Width=2 Height=3',
    content: tag('Shapes', {}, member(2, heading) + member(3, row)),
  })
  const drawing = open(group)
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { width: 384, height: 576 } })
  const children = [
    { width: 384, height: 48, y: 336 },
    { width: 192, height: 192, y: 624 },
  ]
  expect(drawing.page.elements[0]).toMatchObject({ y: 336, children })
  expect(drawing.reopened().page.elements[0]).toMatchObject({ y: 336, children })
  // The formulas are still in the file, so another program would lay out the group in the same way
  // when it is resized there.
  for (const formula of ['Sheet.1!Width*0.5', 'Sheet.1!Height-0.25', 'GUARD(0.5)']) {
    expect(pageText(drawing)).toContain(`F="${formula}"`)
  }
})

// Shape 2 is placed by shape 4, and that by shape 5, which comes last. Computed once in the order
// of the file, the first would use an old place of the others.
test('ornaments of a resized group follow members that come after them, and so do its lines', () => {
  const size = 'Width=0.25|GUARD(0.25) Height=0.25|GUARD(0.25)'
  const ends = 'BeginX=0 BeginY=2.5|Sheet.1!Height-0.5 EndX=1.75|Sheet.4!PinX EndY=2.5|Sheet.1!Height-0.5'
  const between = 'PinX=0.875|(BeginX+EndX)/2 PinY=2.5|BeginY Width=1.75|EndX-BeginX Height=0 LocPinX=0.875|Width*0.5'
  const members = [
    shape({ id: 2, cells: `PinX=1.25|Sheet.4!PinX-0.5 PinY=1 ${size}`, content: RECTANGLE }),
    shape({ id: 3, cells: `${ends} ${between}`, content: outline('MoveTo X=0 Y=0', 'LineTo X=1.75|Width Y=0') }),
    shape({ id: 4, cells: `PinX=1.75|Sheet.5!PinX PinY=1 ${size}`, content: RECTANGLE }),
    shape({ id: 5, cells: `PinX=1.75|Sheet.1!Width-0.25 PinY=1 ${size}`, content: RECTANGLE }),
  ]
  const content = tag('Shapes', {}, members.join(''))
  const group = { id: 1, attributes: { Type: 'Group' }, cells: 'PinX=3 PinY=5 Width=2 Height=3', content }
  const drawing = open(shape(group))
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { width: 384, height: 576 } })
  // The new width is 4 inches, so shape 5 has its middle at 3.75 and begins at 192 + 360 - 12 =
  // 540. Shape 4 has the same place, and shape 2 stands half an inch to the left, at 492. The line
  // reaches to the middle of shape 4 and is therefore 360 long.
  const children = [{ x: 492 }, { x: 192, y: 384, width: 360, height: 0 }, { x: 540 }, { x: 540 }]
  expect(drawing.page.elements[0]).toMatchObject({ x: 192, y: 336, children })
  expect(drawing.reopened().page.elements[0]).toMatchObject({ children })
})

// The bar draws a line from itself to a control point, and that is held by the middle of another
// shape. The control point stands at (1, 2) inches within the bar. Measured from its upper edge,
// with a height of 19.2, that is (96, 19.2 - 192) = (96, -172.8).
test('bus lines reach the shapes that hold their control points, wherever these go', () => {
  const rows = (...list: string[]) =>
    list.map((row, i) => `<Row T="${i ? 'LineTo' : 'MoveTo'}" IX="${i + 1}">${cells(row)}</Row>`)
  const line = rows('X=1|Controls.Row_1 Y=0.1|Height*0.5', 'X=1|Controls.Row_1 Y=2|Controls.Row_1.Y').join('')
  const bar = rows('X=0 Y=0', 'X=6 Y=0', 'X=6 Y=0.2', 'X=0 Y=0.2', 'X=0 Y=0').join('')
  const control = `<Row N="Row_1">${cells('X=1|PAR(PNT(Sheet.2!PinX,Sheet.2!PinY)) Y=2|PAR(PNT(Sheet.2!PinX,Sheet.2!PinY))')}</Row>`
  const content =
    `<Section N="Control">${control}</Section><Section N="Geometry" IX="0">${bar}</Section>` +
    `<Section N="Geometry" IX="1"><Cell N="NoFill" V="1"/>${line}</Section>`
  const drawing = new TestDrawing(
    drawingFile({
      shapes: [
        shape({ id: 1, cells: 'PinX=5 PinY=5 Width=6 Height=0.2 LocPinX=3 LocPinY=0.1', content }),
        shape({ id: 2, cells: 'PinX=3 PinY=6.9 Width=1 Height=1 LocPinX=0.5 LocPinY=0.5' }),
      ],
      connects:
        '<Connect FromSheet="1" FromCell="Controls.Row_1" FromPart="100" ToSheet="2" ToCell="PinX" ToPart="3"/>',
    }),
  )
  // The last two numbers of the last path are the end of the bus line, in the coordinates of the
  // bar. They have to change both when the shape moves and when the bar does.
  const end = ({ page }: TestDrawing) => {
    const { geometry } = page.elements[0] as VsdxShape
    return geometry!.paths
      .at(-1)!
      .d.match(/-?[\d.]+/g)!
      .slice(-2)
      .map((number) => Math.round(Number(number)))
  }
  expect(end(drawing)).toEqual([96, -173])
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 96, dy: 48 })
  // The held shape moved by 96 and 48, and so did the end within the bar. When the bar then
  // follows by 48 the difference in height is gone again, and only the 96 remain.
  expect(end(drawing)).toEqual([192, -125])
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-1'], dx: 0, dy: 48 })
  expect(end(drawing)).toEqual([192, -173])
  expect(end(drawing.reopened())).toEqual([192, -173])
  // The bus reaches further to the left, and is a little turned: the line ends where it did.
  const { x, width } = drawing.page.elements[0]!
  const changes = { x: x - 96, width: width + 96 }
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
  expect(end(drawing)).toEqual([288, -173])
  expect(end(drawing.reopened())).toEqual([288, -173])
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { rotation: 180 } })
  // The bar is 672 wide now and turned by half a circle. The end has to stay where it is on the
  // page, so within the bar it is reflected: 672 - 288 = 384, and 19.2 + 172.8 = 192.
  expect(end(drawing)).toEqual([384, 192])
  expect(end(drawing.reopened())).toEqual([384, 192])
  expect(pageText(drawing)).toContain('F="Controls.Row_1.Y"')
})

// The line runs at 8.4 inches, above the middle of the boxes at 8, as somebody has drawn it. When
// both boxes go the same way nothing has changed between them, so it is shifted and not laid anew:
// (10 - 8.4) * 96 + 20 = 173.6.
test('a line that was drawn in its own way keeps it while both its shapes go the same way', () => {
  const ends = 'BeginX=3 BeginY=8.4 EndX=6 EndY=8.4 PinX=4.5 PinY=8.4 Width=3 Height=0 LocPinX=1.5 LocPinY=0 ObjType=2'
  const line = shape({ id: 3, cells: ends, content: outline('MoveTo X=0 Y=0', 'LineTo X=3 Y=0') })
  const connect = (FromCell: string, ToSheet: number) =>
    tag('Connect', { FromSheet: 3, FromCell, ToSheet, ToCell: 'PinX' })
  const connects = connect('BeginX', 1) + connect('EndX', 2)
  // The line is chosen along with the boxes in the second round. It must not be moved twice then,
  // once by itself and once with its ends.
  for (const elementIds of [
    ['shape-1', 'shape-2'],
    ['shape-1', 'shape-2', 'shape-3'],
  ]) {
    const drawing = new TestDrawing(drawingFile({ shapes: [...TWO_BOXES, line], connects }))
    drawing.apply({ type: 'elements.move', pageId: 0, elementIds, dx: 10, dy: 20 })
    expect(drawing.page.elements[2]).toMatchObject({ x: 298, height: 0, path: 'M 298 173.6 L 586 173.6' })
  }
})

// A list names its members by formulas, and each member names its list. After copying, the copies
// have to refer to one another, and the formulas of the originals must be the same as before.
test('lists keep naming their members, and copies name their own', () => {
  const place = (x: number, y: number, width: number, height: number) =>
    `PinX=${x} PinY=${y} Width=${width} Height=${height} LocPinX=${width / 2} LocPinY=${height / 2}`
  const links = (formula: string) => `Relationships=0|SUM(${formula})`
  const isList = '<Section N="User"><Row N="msvStructureType"><Cell N="Value" V="List" U="STR"/></Row></Section>'
  const member = (id: number, y: number) =>
    shape({ id, cells: `${place(3, y, 2, 0.4)} ${links('DEPENDSON(5,Sheet.1!SheetRef())')}`, content: RECTANGLE })
  const named = 'DEPENDSON(2,Sheet.2!SheetRef(),Sheet.3!SheetRef())'
  const drawing = open(
    shape({ id: 1, cells: `${place(3, 7, 2, 2)} ${links(named)}`, content: isList + RECTANGLE }),
    member(2, 7.2),
    member(3, 6.8),
  )
  const relationships = () =>
    Array.from(pageText(drawing).matchAll(/SUM\(([^"]*)\)"/g), ([, formula]) => formula!.replaceAll('!SheetRef()', ''))
  const own = ['DEPENDSON(2,Sheet.2,Sheet.3)', 'DEPENDSON(5,Sheet.1)', 'DEPENDSON(5,Sheet.1)']
  const elementIds = withListMembers(drawing.page.elements, [drawing.page.elements[0]!]).map(({ id }) => id)
  expect(elementIds).toEqual(['shape-1', 'shape-2', 'shape-3'])
  drawing.apply({ type: 'elements.duplicate', pageId: 0, elementIds, offsetX: 300, offsetY: 0 })
  // The three copies are numbered 4 to 6. Each formula has its numbers replaced by those of the
  // copies, with the same first number that says what kind of relation it is.
  expect(relationships()).toEqual([
    ...own,
    'DEPENDSON(2,Sheet.5,Sheet.6)',
    'DEPENDSON(5,Sheet.4)',
    'DEPENDSON(5,Sheet.4)',
  ])
  // Aligned with something else, a class takes its attributes along.
  const [first, , , copy] = drawing.page.elements
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: [copy!.id], dx: 0, dy: 0 })
  drawing.apply({ type: 'elements.align', pageId: 0, elementIds: [first!.id, copy!.id], alignment: 'left' })
  // The lists and their members all have the same width and place in x. When the copied list is
  // aligned with the first one, only a single x is left on the page if its members came along.
  expect(new Set(drawing.page.elements.map(({ x }) => x)).size).toBe(1)
})

// What stands on the container is chosen with it and copied too. The copy may overlap the
// original, so standing on something can't be read from the place alone: each container has to
// hold the content that belongs to it.
test('a copied container brings what stands on it, and takes nothing from its original', () => {
  const place = (x: number, y: number, width: number, height: number) =>
    `PinX=${x} PinY=${y} Width=${width} Height=${height} LocPinX=${width / 2} LocPinY=${height / 2}`
  const role = '<Section N="User"><Row N="msvStructureType"><Cell N="Value" V="Container" U="STR"/></Row></Section>'
  const drawing = open(
    shape({ id: 1, cells: place(3, 7, 4, 3), content: role + RECTANGLE }),
    shape({ id: 2, cells: place(3, 7, 1, 1), content: RECTANGLE }),
  )
  const held = () => {
    const { elements } = drawing.page
    return elements.filter(isContainer).map((one) => standingOn(elements, [one]).map(({ id }) => id))
  }
  const elementIds = withContents(drawing.page.elements, [drawing.page.elements[0]!]).map(({ id }) => id)
  drawing.apply({ type: 'elements.duplicate', pageId: 0, elementIds })
  expect(held()).toEqual([['shape-2'], ['shape-4']])
})

// The second shape is a mere stroke without a fill, lying across the container as the border
// between phases. The copies have to keep the order of the originals, and come after them as a
// whole. If the stroke were put beneath the container with the copies, it would be hidden.
test('the line between two phases still lies on the lanes with which it is copied', () => {
  const role = '<Section N="User"><Row N="msvStructureType"><Cell N="Value" V="Container" U="STR"/></Row></Section>'
  const line = outline('RelMoveTo X=0 Y=0', 'RelLineTo X=0 Y=1').replace('>', '><Cell N="NoFill" V="1"/>')
  const drawing = open(
    shape({ id: 1, cells: 'PinX=3 PinY=7 Width=4 Height=3', content: role + RECTANGLE }),
    shape({ id: 2, cells: 'PinX=3 PinY=7 Width=0.1 Height=3', content: line }),
    shape({ id: 3, cells: 'PinX=4 PinY=7 Width=1 Height=1', content: RECTANGLE }),
  )
  const elementIds = drawing.page.elements.map(({ id }) => id)
  drawing.apply({ type: 'elements.duplicate', pageId: 0, elementIds })
  const copies = ['shape-4', 'shape-5', 'shape-6']
  expect(drawing.page.elements.map(({ id }) => id)).toEqual([...elementIds, ...copies])
})

// Each lane is made 9 larger than a box on every side, so that one box stands on each. With both
// lanes chosen the line between the boxes has both its ends among the copies and comes along. With
// one lane it would lose an end, so it is left out.
test('lanes that are copied together keep the lines from one to the other', () => {
  const drawing = connected()
  const [first, second] = drawing.page.elements
  const around = ({ x, y, width, height }: VsdxElement) => ({
    x: x - 9,
    y: y - 9,
    width: width + 18,
    height: height + 18,
  })
  const lanes = [first!, second!].map((one, index) => {
    return {
      ...one,
      ...around(one),
      id: `lane-${index}`,
      sourceShapeId: 50 + index,
      shapeType: 'Swimlane',
    } as VsdxElement
  })
  const copied = (...chosen: VsdxElement[]) =>
    withContents([...lanes, ...drawing.page.elements], chosen).map(({ id }) => id)
  expect(copied(...lanes)).toEqual(['lane-0', 'lane-1', 'shape-1', 'shape-2', 'link'])
  expect(copied(lanes[0]!)).toEqual(['lane-0', 'shape-1'])
})

// Two sections of geometry, one within the other, become a single path with two figures. Painted
// as two paths, the inner one would cover the outer one with the same colour, and the hole
// wouldn't be seen. The inner figure begins a quarter inch from the corner, at (24, 72).
test('a figure within another one is a hole', () => {
  const square = (from: number, to: number) =>
    outline(
      `MoveTo X=${from} Y=${from}`,
      `LineTo X=${to} Y=${from}`,
      `LineTo X=${to} Y=${to}`,
      `LineTo X=${from} Y=${from}`,
    )
  const inner = square(0.25, 0.75).replace('IX="0"', 'IX="1"')
  const drawing = open(shape({ id: 1, cells: 'PinX=1 PinY=9 Width=1 Height=1', content: square(0, 1) + inner }))
  const { geometry } = drawing.page.elements[0] as VsdxShape
  expect(geometry!.paths.map(({ d }) => d)).toEqual(['M 0 96 L 96 96 L 96 0 Z M 72 24 L 72 72 L 24 72 Z'])
})

// The outline of the group is invisible, so a new fill has to go to what is seen. The plate has
// the same white as the group and takes the colour over. The black sign stands on it and would
// vanish if it were painted too.
test('a fill is for what is seen of a group, but for signs that would vanish in it', () => {
  const unseen = tag(
    'Section',
    { N: 'Geometry', IX: 0 },
    cells('NoFill=1 NoLine=1') + tag('Row', { T: 'LineTo', IX: 1 }),
  )
  const plate = shape({
    id: 2,
    cells: 'PinX=1 PinY=0.5 Width=2 Height=1 LocPinX=1 LocPinY=0.5 FillForegnd=#ffffff',
    content: RECTANGLE,
  })
  const sign = (id: number) =>
    shape({ id, cells: 'PinX=1 PinY=0.5 Width=1 Height=0.5 FillForegnd=#000000 LinePattern=0', content: RECTANGLE })
  const group = (id: number, member: string) =>
    shape({
      id,
      cells: 'PinX=1 PinY=0.5 Width=2 Height=1 LocPinX=1 LocPinY=0.5',
      attributes: { Type: 'Group' },
      content: `<Shapes>${member}</Shapes>`,
    })
  const hidden = group(4, shape({ id: 5, cells: BOX }))
  const content = `${unseen}<Shapes>${plate}${sign(3)}${hidden}${group(6, sign(7))}</Shapes>`
  const drawing = open(shape({ id: 1, attributes: { Type: 'Group' }, cells: `${BOX} FillForegnd=#ffffff`, content }))
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { fill: '#00ff00' } })
  for (const { page } of [drawing, drawing.reopened()]) {
    const [figure, none] = [{ fill: '#000000' }, { fill: 'none' }]
    // The nested groups show the two exceptions at depth: a member that has nothing to paint stays
    // without a fill, and a sign within a group keeps its black.
    const children = [{ fill: '#00ff00' }, figure, { children: [none] }, { children: [figure] }]
    expect(page.elements).toMatchObject([{ fill: '#00ff00', children }])
  }
})

// The group has no outline of its own, so its fields have nothing to show, and each change has to
// be passed on to the member. The changes are made one by one, and none may reset what the others
// have set.
test('the paint of a group without an outline is that of its members', () => {
  const seen = 'PinX=1 PinY=0.5 Width=2 Height=1 LocPinX=1 LocPinY=0.5 FillForegnd=#ffa500 LineColorTrans=1'
  const group = shape({
    id: 1,
    attributes: { Type: 'Group' },
    cells: BOX,
    content: `<Shapes>${shape({ id: 2, cells: seen, content: RECTANGLE })}</Shapes>`,
  })
  const drawing = open(group)
  const paint = ({ page }: TestDrawing) => {
    const [{ fill, fillOpacity, stroke, strokeWidth, strokeOpacity, dashPattern }] = (page.elements[0] as VsdxShape)
      .children as [VsdxShape]
    return [fill, fillOpacity, stroke, strokeWidth, strokeOpacity, dashPattern]
  }
  const change = (changes: object) =>
    drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
  change({ stroke: '#ff0000' })
  change({ strokeWidth: 8 })
  change({ dashPattern: 'dash' })
  change({ fillOpacity: 0.5 })
  // The line of the member was fully transparent in the file. A new colour has to make it visible,
  // so its opacity is gone from the model. The fill keeps its colour and gets only the new
  // opacity.
  const expected = ['#ffa500', 0.5, '#ff0000', 8, undefined, 'dash']
  expect(paint(drawing)).toEqual(expected)
  expect(paint(drawing.reopened())).toEqual(expected)
  change({ fill: 'none' })
  expect(paint(drawing.reopened())[0]).toBe('none')
  // The same group as a member, painted by itself.
  const outer = shape({
    id: 9,
    attributes: { Type: 'Group' },
    cells: BOX,
    content: `<Shapes>${group}${box(3)}</Shapes>`,
  })
  const nested = open(outer)
  // Cloned, so that the members are new objects. The inner group is then given a fill through the
  // children of the outer one, and it too has to pass the paint on to its member, while its
  // neighbour stays white.
  const [inner, other] = structuredClone((nested.page.elements[0] as VsdxShape).children!)
  const children = [{ ...inner, fill: '#00ff00' }, other]
  nested.apply({ type: 'element.update', pageId: 0, elementId: 'shape-9', changes: { children } })
  for (const { page } of [nested, nested.reopened()]) {
    const members = [{ fill: 'none', children: [{ fill: '#00ff00' }] }, { fill: '#ffffff' }]
    expect(page.elements).toMatchObject([{ children: members }])
  }
})

// The sign computes its colour from the fill of the plate: black on a bright one and white on a
// dark one. The formula names the plate by its number, so in each copy it has to point to the
// plate of that copy.
test('signs on a device keep the colour that the file guards, so that they can be seen on its new one', () => {
  const beneath = tag('Row', { N: 'Beneath' }, cells('Value=1|Sheet.2!FillForegnd'))
  const sign = shape({
    id: 3,
    cells: `${BOX} FillForegnd=0|GUARD(IF(LUM(User.Beneath)>205,0,RGB(255,255,255)))`,
    content: RECTANGLE + tag('Section', { N: 'User' }, beneath),
  })
  const device = shape({
    id: 1,
    attributes: { Type: 'Group' },
    cells: BOX,
    content: tag('Shapes', {}, box(2) + sign),
  })
  let drawing = open(device)
  const [original] = drawing.page.elements as [VsdxShape]
  // A pasted device brings new ids and numbers for its members. It is added without saying of what
  // it is a copy, unlike the duplicate, so both ways are covered.
  const children = original.children!.map((one, i) => ({ ...one, x: one.x + 20, id: `m${i}`, sourceShapeId: -8 - i }))
  const pasted = { ...original, x: original.x + 20, id: 'pasted', sourceShapeId: -7, children }
  drawing.apply(
    { type: 'elements.duplicate', pageId: 0, elementIds: ['shape-1'] },
    { type: 'element.add', pageId: 0, element: pasted },
  )
  // Bright, dark and bright again: the sign has to change to white and back. After each fill the
  // drawing is saved and opened, so the next round starts from the formula in the file.
  for (const [fill, seen] of [
    ['#ffeecc', '#000000'],
    ['#000080', '#ffffff'],
    ['#ffeecc', '#000000'],
  ]) {
    for (const { id: elementId } of drawing.page.elements) {
      drawing.apply({ type: 'element.update', pageId: 0, elementId, changes: { fill } })
    }
    const looks = { children: [{ fill }, { fill: seen }] }
    expect(drawing.page.elements).toMatchObject([looks, looks, looks])
    drawing = drawing.reopened()
    expect(drawing.page.elements).toMatchObject([looks, looks, looks])
  }
  const [face, own] = (drawing.page.elements[0] as VsdxShape).children!
  // Painting the sign itself is a choice of its own, and wins over the formula from then on, also
  // in the file.
  const changes = { children: [face, { ...own, fill: '#ff0000' }] }
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-1', changes })
  expect(drawing.reopened().page.elements[0]).toMatchObject({ children: [{}, { fill: '#ff0000' }] })
})

// The one line comes from a file and gets its text later, the other is added with one. Both labels
// get the white of the page as their ground, which interrupts the line behind the words in other
// programs, too.
test('a line stops at its new label, in the file too', () => {
  const ends = 'BeginX=3 BeginY=8 EndX=6 EndY=8 PinX=4.5 PinY=8 Width=3 Height=0 LocPinX=1.5 LocPinY=0 ObjType=2'
  const drawing = open(shape({ id: 1, cells: ends, content: outline('MoveTo X=0 Y=0', 'LineTo X=3 Y=0') }))
  const { x, y, width, height } = drawing.page.elements[0]!
  const element = { kind: 'connector', connectorType: 'straight', path: '', x, y, width, height, zIndex: 1, text: 'No' }
  drawing.apply(
    { type: 'element.update', pageId: 0, elementId: 'shape-1', changes: { text: 'Yes' } },
    { type: 'element.add', pageId: 0, element: { ...element, id: 'new', sourceShapeId: -2 } },
  )
  expect(drawing.reopened().page.elements).toMatchObject([
    { text: 'Yes', textBackground: '#ffffff' },
    { text: 'No', textBackground: '#ffffff' },
  ])
})

// The bar is a group, and the line is drawn by a member whose rows refer to the control point of
// the group. Neither the member nor its cells change when the held shape moves, so the outline has
// to be computed anew through the formulas. The expected ends are those of a bar that draws its
// line itself.
test('the lines of a bus that a member draws reach the shapes, and keep their formulas', () => {
  const rows = ['X=1|Sheet.1!Controls.Row_1 Y=0.1', 'X=1|Sheet.1!Controls.Row_1 Y=2|Sheet.1!Controls.Row_1.Y']
  const line = rows.map((row, i) => `<Row T="${i ? 'LineTo' : 'MoveTo'}" IX="${i + 1}">${cells(row)}</Row>`).join('')
  const member = shape({
    id: 3,
    cells: 'PinX=3 PinY=0.1 Width=6 Height=0.2 LocPinX=3 LocPinY=0.1',
    content: `<Section N="Geometry" IX="0"><Cell N="NoFill" V="1"/>${line}</Section>`,
  })
  const control = `<Section N="Control"><Row N="Row_1">${cells('X=1 Y=2')}</Row></Section>`
  const drawing = new TestDrawing(
    drawingFile({
      shapes: [
        shape({
          id: 1,
          attributes: { Type: 'Group' },
          cells: 'PinX=5 PinY=5 Width=6 Height=0.2 LocPinX=3 LocPinY=0.1',
          content: `${control}${RECTANGLE}<Shapes>${member}</Shapes>`,
        }),
        shape({ id: 2, cells: 'PinX=3 PinY=6.9 Width=1 Height=1 LocPinX=0.5 LocPinY=0.5' }),
      ],
      connects:
        '<Connect FromSheet="1" FromCell="Controls.Row_1" FromPart="100" ToSheet="2" ToCell="PinX" ToPart="3"/>',
    }),
  )
  const end = ({ page }: TestDrawing) => {
    const [{ geometry }] = (page.elements[0] as VsdxShape).children as [VsdxShape]
    return geometry!.paths[0]!.d.match(/-?[\d.]+/g)!
      .slice(-2)
      .map((number) => Math.round(Number(number)))
  }
  expect(end(drawing)).toEqual([96, -173])
  drawing.apply({ type: 'elements.move', pageId: 0, elementIds: ['shape-2'], dx: 96, dy: 48 })
  expect(end(drawing)).toEqual([192, -125])
  expect(end(drawing.reopened())).toEqual([192, -125])
  expect(pageText(drawing)).toContain('F="Sheet.1!Controls.Row_1.Y"')
})

/**
 * A text block with a size and place of its own, away from the middle of the box, so that
 * mirroring it can be noticed.
 */
const OWN_BLOCK = 'TxtWidth=1.6 TxtHeight=0.5 TxtPinX=1 TxtPinY=0.2 TxtLocPinX=0.8 TxtLocPinY=0.25'
const AWAY = 'PinX=1.4 PinY=0.7 Width=1 Height=0.5 LocPinX=0 LocPinY=0'
/**
 * These rows are in inches and have no formulas, so the outline doesn't grow by itself when the
 * shape does. `AWAY` likewise puts the member off the corner of its group, where a mistake in the
 * point of reference would show.
 */
const FREE_OUTLINE = outline('MoveTo X=0 Y=0', 'LineTo X=1 Y=0.1', 'LineTo X=0.5 Y=0.5', 'LineTo X=0 Y=0')
const GROUP = shape({
  id: 1,
  attributes: { Type: 'Group' },
  cells: BOX,
  content: `${RECTANGLE}<Shapes>${shape({ id: 2, cells: `${AWAY} FillForegnd=#ffa500`, content: FREE_OUTLINE })}</Shapes>`,
})
/**
 * Gives only its place and its master. Size, outline and the member are all taken from there, so a
 * change to any of these has to be written into a shape that doesn't mention it yet.
 */
const INSTANCE = '<Shape ID="7" Type="Group" Master="2"><Cell N="PinX" V="4"/><Cell N="PinY" V="5"/></Shape>'

// Width and height grow by different factors, 1.3 and 1.2, so that a mix-up of the two directions
// can't go unnoticed.
test.each<[string, Parameters<typeof drawingFile>[0]]>([
  ['a mirrored shape with a fixed point of reference', { shapes: [box(1, 'LocPinX=0.5 FlipX=1')] }],
  ['a mirrored text block', { shapes: [box(1, `FlipX=1 FlipY=1 ${OWN_BLOCK}`)] }],
  ['a member away from the corner, with an outline of fixed size', { shapes: [GROUP] }],
  ['members that only the master has', { shapes: [INSTANCE], master: GROUP }],
])('%s comes back as it was resized', (_, file) => {
  const drawing = new TestDrawing(drawingFile(file))
  const [{ id: elementId, width, height }] = drawing.page.elements as [VsdxShape]
  const changes = { width: width * 1.3, height: height * 1.2 }
  drawing.apply({ type: 'element.update', pageId: 0, elementId, changes })
  const places = (elements: readonly VsdxElement[] | undefined): unknown =>
    elements?.map(({ x, y, width, height, ...rest }) => {
      const { textMargins, geometry, children } = rest as VsdxShape
      // An outline may be stored in units other than pixels, and in others after reading than
      // before. Stretched to the size of the shape, both show the same picture when they are the
      // same.
      const outline = geometry?.paths.map(({ d }) =>
        transformPath(parsePathData(d), [width / geometry.width, 0, 0, height / geometry.height, 0, 0]),
      )
      return { x, y, width, height, textMargins, outline, members: places(children) }
    })
  // Compared with some tolerance, as the sizes go through inches and back. The message holds both
  // sides, for the comparison itself only says yes or no.
  const [now, then] = [drawing, drawing.reopened()].map(({ page }) => places(page.elements))
  expect(vsdxLooksEqual(now, then), `${JSON.stringify(now)}\n${JSON.stringify(then)}`).toBe(true)
})

// A shape refers to its master by a number, but the page also needs a relationship to the part
// with that master. The second page is new and has none, so copying the shape has to add it there.
test('other programs find the masters of shapes that were copied to another page', () => {
  const drawing = new TestDrawing(drawingFile({ shapes: [INSTANCE], master: GROUP }))
  const [element] = drawing.page.elements
  const copyOf = { pageId: 0, elementId: element!.id }
  drawing.apply(
    { type: 'page.add', page: { id: 7, name: 'Two', width: 960, height: 960, elements: [] } },
    { type: 'element.add', pageId: 7, element: { ...element!, id: 'copy', sourceShapeId: -20 }, copyOf },
  )
  const saved = drawing.kernel.save()
  expect(textOf(saved, 'visio/pages/page2.xml')).toContain('Master="2"')
  expect(textOf(saved, 'visio/pages/_rels/page2.xml.rels')).toMatch(/relationships\/master".*masters\/master\d+\.xml/)
})

// The group has no outline here, so the fill goes on to its member. The instance doesn't list that
// member, which exists only in the master and mustn't be painted there, as other instances use it
// as well. It has to be written into the instance with its new colour.
test('members that only the master has are written when they are painted', () => {
  const drawing = new TestDrawing(drawingFile({ shapes: [INSTANCE], master: GROUP.replace(RECTANGLE, '') }))
  drawing.apply({ type: 'element.update', pageId: 0, elementId: 'shape-7', changes: { fill: '#00ff00' } })
  expect((drawing.reopened().page.elements[0] as VsdxShape).children).toMatchObject([{ fill: '#00ff00' }])
})
