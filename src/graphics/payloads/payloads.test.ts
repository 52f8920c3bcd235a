/*
 * Feeds hand-written payloads through the readers, the converters to HTML and to boxes, and the
 * list and token helpers, then compares the results. The builders at the top wrap bare fields in a
 * valid envelope and pass them through JSON text, so a case names only what it is about, and
 * undefined fields vanish as they would on the clipboard. The acceptance tables ask only whether a
 * reader returned something. The later tests pin exact output or geometry, some with literals that
 * go straight to a converter and so skip the readers' checks.
 */
import { expect, test } from 'vitest'
import { drawingOfImages, drawingOfTable, drawingWithin, stackedParts } from './as-drawing'
import { sharedEmphasis } from './cell-lines'
import { readClipboardHtmlToken, withLists, wrapClipboardHtmlWithToken } from './clipboard-html'
import type { OfficeTableCell, OfficeTablePayload } from './payload'
import { parseOfficeDrawingPayload, parseOfficeImagesPayload, parseOfficeTablePayload } from './read-payload'
import { officeTableToHtml } from './table-html'

/**
 * Spread into shapes, pictures, diagrams and charts alike; a case that needs another place or size
 * sets it after the spread.
 */
const box = { x: 0, y: 0, width: 10, height: 10 }
const shape = { id: 's', kind: 'shape', shapeType: '', ...box }
const image = { id: 'i', kind: 'image', ...box }
const diagram = { id: 'd', ...box, layout: 'process', nodes: [{ id: 'n', text: '' }] }
/**
 * Fields come last, so a case can also replace the envelope itself, as the version given as text
 * does.
 */
const drawing = (fields: object) =>
  parseOfficeDrawingPayload(JSON.stringify({ kind: 'office-drawing', version: 1, ...fields }))
const images = (...list: object[]) =>
  parseOfficeImagesPayload(JSON.stringify({ kind: 'office-images', version: 1, images: list }))
const table = (rows: unknown, fields = {}) =>
  parseOfficeTablePayload(JSON.stringify({ kind: 'office-table', version: 1, rows, ...fields }))

test.each([
  ['a shape', { elements: [shape], source: 'vsdx' }, true],
  ['unknown fields', { elements: [{ ...shape, geometry: { paths: [] } }] }, true],
  ['a diagram alone', { elements: [], diagrams: [diagram] }, true],
  ['a chart alone', { elements: [], charts: [{ id: 'c', ...box, markup: '<c:chartSpace/>' }] }, true],
  ['another part for a chart', { elements: [], charts: [{ id: 'c', ...box, markup: '<w:document/>' }] }, false],
  ['nothing', { elements: [], diagrams: [] }, false],
  ['no list of elements', { diagrams: [diagram] }, false],
  ['a version as text', { version: '1', elements: [shape] }, false],
  ['a foreign source', { source: 'odt', elements: [shape] }, false],
  ['a null where a field may be absent', { elements: [{ ...shape, name: null }] }, true],
  ['no shape type', { elements: [{ ...shape, shapeType: undefined }] }, false],
  ['an unknown kind', { elements: [{ ...shape, kind: 'constructor' }] }, false],
  ['full opacity', { elements: [{ ...shape, opacity: 1 }] }, true],
  ['too much opacity', { elements: [{ ...shape, opacity: 1.01 }] }, false],
  ['a picture without a source', { elements: [image] }, true],
  ['an embedded picture', { elements: [{ ...image, src: 'DATA:IMAGE/png;base64,' }] }, true],
  ['a picture from the web', { elements: [{ ...image, src: 'https://example.org/a.png' }] }, false],
  ['a list for a record', { elements: [[]] }, false],
])('a drawing with %s', (_, fields, isAccepted) => {
  // Since the fields pass through JSON, a shapeType of undefined is simply absent and fails as a
  // required field, while a name of null arrives as null and is let through as optional.
  expect(drawing(fields) !== undefined).toBe(isAccepted)
})

test.each([
  ['no picture', [], false],
  ['an SVG picture', [{ src: 'blob:x', mimeType: 'image/svg+xml' }], true],
  ['a text', [{ src: 'blob:x', mimeType: 'text/plain' }], false],
])('pictures with %s', (_, list, isAccepted) => {
  expect(images(...list) !== undefined).toBe(isAccepted)
})

/**
 * Builds rows for the limit on cells: 100 rows of 1000 make exactly 100,000 and pass, 100 rows of
 * 1001 make 100,100 and fail. The 10,001 empty rows have no cells at all, so there the limit on
 * rows decides.
 */
const cells = (count: number) => Array.from({ length: count }, () => ({ text: '' }))
test.each([
  ['one cell', [[{ text: 'a', value: 1, rowSpan: 2 }]], true],
  ['a record as value', [[{ text: 'a', value: {} }]], false],
  ['half a span', [[{ text: 'a', rowSpan: 1.5 }]], false],
  ['a span of none', [[{ text: 'a', rowSpan: 0 }]], false],
  ['borders as a list', [[{ text: 'a', format: { borders: [] } }]], false],
  ['100,000 cells', Array.from({ length: 100 }, () => cells(1000)), true],
  ['100,100 cells', Array.from({ length: 100 }, () => cells(1001)), false],
  ['10,001 rows', Array.from({ length: 10_001 }, () => []), false],
])('a table with %s', (_, rows, isAccepted) => {
  expect(table(rows) !== undefined).toBe(isAccepted)
})

test('readers refuse other texts without throwing', () => {
  // Each text stops at a different point: undefined and the empty text before parsing, "null" and
  // "[]" at the envelope, "{" and the unclosed brackets with an error that the reader catches. The
  // 20,000,001 spaces are one character over the table reader's limit.
  for (const text of [undefined, '', 'null', '[]', '{', '['.repeat(100_000), ' '.repeat(20_000_001)]) {
    expect(parseOfficeTablePayload(text)).toBeUndefined()
  }
})

test('a table as HTML', () => {
  // Goes to the converter without a reader, which is how a width of NaN can get there at all; JSON
  // would have turned it into null.
  const payload: OfficeTablePayload = {
    kind: 'office-table',
    version: 1,
    columnWidthsPx: [120, Number.NaN],
    rowHeightsPx: [0, 30],
    rows: [
      [
        { text: 'a <b>\n  c', columnSpan: 2, format: { bold: true, fill: 'red;x:url(//evil)' } },
        { text: '', covered: true },
      ],
      [
        { text: '', format: { borders: { top: { style: 'none' }, left: { color: '}' } } } },
        {
          text: 'x',
          richText: [{ text: 'rich', format: { italic: true, fontFamily: '"Noto Sans"', underline: true } }],
        },
      ],
    ],
  }
  const html = officeTableToHtml(payload)
  // The width of NaN becomes 80px, the row height of 0 gives no height, and the covered cell has
  // no td, as the colspan of 2 already takes its place. A fill with a semicolon is left out whole,
  // while a border whose colour can't be used is still drawn, in black. Leading spaces turn into
  // non-breaking ones, which HTML would otherwise collapse.
  expect(/<table.*<\/table>/.exec(html)?.[0]).toBe(
    '<table style="border-collapse:collapse;border-spacing:0">' +
      '<colgroup><col style="width:120px"><col style="width:80px"></colgroup><tbody>' +
      '<tr><td colspan="2" style="font-weight:700">a &lt;b&gt;<br>&nbsp;&nbsp;c</td></tr>' +
      '<tr style="height:30px"><td style="border-top:none;border-left:0.75pt solid #000000">&nbsp;</td>' +
      '<td><span style="font-family:&quot;Noto Sans&quot;, sans-serif;font-style:italic">rich</span></td></tr></tbody></table>',
  )
})

test('items in cells are lists for programs that have them', () => {
  // Marks are cut from their lines by length, so the indent belongs to the mark: six characters
  // for the inner item, which leaves "cups".
  const items = [
    { line: 1, mark: '• ' },
    { line: 2, mark: '    • ', level: 1 },
  ]
  const cell = { text: 'For\n• tea\n    • cups', items }
  const html = officeTableToHtml(table([[cell]])!)
  // The inner list stands between the items of the outer one and not within an li, as withLists
  // builds it. Spans are stripped because only the structure matters here.
  expect(html.replaceAll(/<\/?span>/g, '')).toContain('<td><p>For</p><ul><li>tea</li><ul><li>cups</li></ul></ul></td>')
})

test('Hebrew tables of slides begin at their right, and lines keep their direction where a name begins them', () => {
  const row = [{ text: 'שנה' }, { text: 'A4: ישויות\nx', rightToLeftLines: [0] }]
  const html = (fields: object) => officeTableToHtml(table([row], { columnWidthsPx: [10, 20], ...fields })!)
  const shown = html({ source: 'pptx' }).replaceAll(/<\/?span>/g, '')
  // Two of the three lines with letters run from right to left, and 2 × 2 is more than 3, so the
  // slide's table is turned: cells and widths swap places, and dir="rtl" makes it look as before.
  expect(shown).toContain('<table dir="rtl" ')
  expect(shown).toContain('<tr><td><p dir="rtl">A4: ישויות</p><p dir="ltr">x</p></td><td>שנה</td></tr>')
  expect(shown).toContain('<col style="width:20px"><col style="width:10px">')
  // A table that already says isRightToLeft keeps the order of its cells; turning it as well would
  // mirror it on screen.
  expect(html({ source: 'docx', isRightToLeft: true })).toMatch(/<table dir="rtl" .*<td>שנה<\/td><td>/)
})

test('an editor finds the token of its own copy', () => {
  // The token holds a quote, angle brackets and a literal "&amp;". It comes back unchanged only if
  // it is escaped once on writing and decoded once on reading.
  expect(readClipboardHtmlToken(wrapClipboardHtmlWithToken('<b>x</b>', 'a"&amp;<1>'))).toBe('a"&amp;<1>')
  // The name of the attribute in the text of a div is no mark; it has to stand inside the tag.
  expect(readClipboardHtmlToken('<div>data-vornhall-copy="x"</div>')).toBeUndefined()
})

test('a table as boxes, one for each cell that is seen', () => {
  const [head, covered] = [
    { text: 'Sales', columnSpan: 2 },
    { text: '', covered: true },
  ]
  const rows = [
    [head, covered],
    [{ text: 'a' }, { text: '1.5' }],
  ]
  const payload = { kind: 'office-table', version: 1, source: 'xlsx', rows, columnWidthsPx: [50, 70] } as const
  const shown = (one: OfficeTablePayload) =>
    drawingOfTable(one).elements.map(({ text, x, width, textAlignment }) => [text, x, width, textAlignment])
  // The merged cell takes both columns, 50 + 70 = 120, and its covered neighbour gets no box.
  // "1.5" goes to the right although the cell has no value of type number.
  expect(shown(payload)).toEqual([
    ['Sales', 0, 120, 'left'],
    ['a', 0, 50, 'left'],
    ['1.5', 50, 70, 'right'],
  ])
  // From right to left the columns swap with their widths: the one of 70 begins at 0 and the one
  // of 50 at 70. The merged cell still begins at 0, since it fills the whole row.
  expect(shown({ ...payload, isRightToLeft: true })).toEqual([
    ['Sales', 0, 120, 'left'],
    ['1.5', 0, 70, 'right'],
    ['a', 70, 50, 'left'],
  ])
  // Beside cells with lines the others have none.
  const lined = { text: '', format: { borders: { top: { color: '#ff0000' } } } }
  const strokes = (row: readonly OfficeTableCell[]) =>
    drawingOfTable({ kind: 'office-table', version: 1, rows: [row] }).elements.map(({ stroke }) => stroke)
  // A table without a single border gets grey lines around its boxes; one cell with a border of
  // its own is enough to take them from the others.
  expect([strokes([{ text: 'a' }]), strokes([{ text: 'a' }, lined])]).toEqual([['#808080'], ['none', '#ff0000']])
})

test('plain words of a cell stay plain beside emphasized ones', () => {
  const runs = [
    { text: 'Moor', format: { bold: true, color: '#c00000', fontSizePt: 9 } },
    { text: ' the boat', format: { fontSizePt: 9 } },
  ]
  const format = sharedEmphasis(runs[0]!.format, runs)
  // Bold and the colour go because the second run has neither. The font size is no emphasis and
  // would stay even if the runs differed in it.
  expect(format).toEqual({ fontSizePt: 9 })
  // A run of nothing but white space has no say, so the line feed doesn't take the emphasis away.
  expect(sharedEmphasis(runs[0]!.format, [runs[0]!, { text: '\n' }])).toEqual(runs[0]!.format)
  const rows = [[{ text: 'Moor the boat', format, richText: runs }]]
  expect(drawingOfTable({ kind: 'office-table', version: 1, rows }).elements[0]!.textRuns).toEqual(runs)
})

test('diagrams and charts lie where they lay among the elements', () => {
  const objects = [{ parts: ['top'] }, { elementsBelow: 1, parts: ['x', 'y'] }, { elementsBelow: 0, parts: ['ground'] }]
  // The number says how many elements lie below: 1 puts "x" and "y" between "a" and "b", 0 puts
  // "ground" under everything, and an object without it lands on top.
  expect(stackedParts(['a', 'b'], objects)).toEqual(['ground', 'a', 'x', 'y', 'b', 'top'])
})

test('words that just fitted into the cells of a sheet stay on one line', () => {
  const rows = ['Copper rivets', 'Life jackets (12)'].map((text) => [
    { text, format: { fontFamily: 'Aptos Narrow', fontSizePt: 12 } },
  ])
  const payload = {
    kind: 'office-table',
    version: 1,
    source: 'xlsx',
    rows,
    columnWidthsPx: [112],
    rowHeightsPx: [28, 28],
  }
  const { elements } = drawingOfTable(payload as OfficeTablePayload)
  // The boxes may grow wider than the column's 112 pixels, but the rows keep their 28, which a
  // second line would have exceeded.
  expect(elements.map(({ width, height }) => [width > 112, height])).toEqual([
    [true, 28],
    [true, 28],
  ])
})

test('the days of a plan stay on one line in their narrow columns', () => {
  const rows = [[{ text: '28', format: { fontFamily: 'Aptos Narrow', fontSizePt: 9 } }]]
  const payload = { kind: 'office-table', version: 1, source: 'xlsx', rows, columnWidthsPx: [16], rowHeightsPx: [20] }
  // Here the box keeps the column's width and its margins give way: 1 pixel on each side leaves 14
  // of 16 for the two digits.
  expect(drawingOfTable(payload as OfficeTablePayload).elements).toMatchObject([
    { width: 16, height: 20, textMargins: { left: 1, right: 1 } },
  ])
})

test('the rows of a table as boxes have room for their words', () => {
  const rows = [[{ text: 'a' }], [{ text: 'The first words of a longer text\nand a second line' }], [{ text: 'b' }]]
  const { elements } = drawingOfTable({ kind: 'office-table', version: 1, rows, columnWidthsPx: [80] })
  const [first, long, last] = elements
  expect(long!.height).toBeGreaterThan(4 * first!.height)
  // The last row begins where the tall one ends and is as high as the first, so growth in one row
  // moves those below without stretching them.
  expect([last!.y, last!.height]).toEqual([long!.y + long!.height, first!.height])
})

test('pictures as a drawing, where their sizes are known', () => {
  const picture = { src: 'data:image/png;base64,AA==', widthPx: 20, heightPx: 10 }
  const drawn = drawingOfImages(images(picture, picture))
  // The second picture begins at 36: the first one's width of 20 and a gap of 16.
  expect(drawn?.elements.map(({ x, width, height }) => [x, width, height])).toEqual([
    [0, 20, 10],
    [36, 20, 10],
  ])
  // One picture without a size is enough for there to be no drawing at all, not one with the rest.
  expect(drawingOfImages(images(picture, { src: picture.src }))).toBeUndefined()
})

test('the shapes of a diagram shrink with it', () => {
  const wide = { ...diagram, x: 5, width: 100, shapes: [{ ...shape, x: 60, width: 40 }] }
  const { diagrams } = drawingWithin(drawing({ elements: [], diagrams: [wide] })!, { ...box, x: 20, width: 50 })
  // The frame shrinks from 100 to 50, so the shape's x goes from 60 to 30 and its width from 40 to
  // 20. The frame's own move to 20 isn't added, because shapes are measured from its corner.
  expect(diagrams).toMatchObject([{ x: 20, width: 50, shapes: [{ x: 30, width: 20 }] }])
})

test('lists go on with their numbers behind a text between them', () => {
  const item = (number: number, level = 0) => ({ html: `<li>${number}</li>`, list: 'ol' as const, level, number })
  // A paragraph without a list closes all lists, so the next one has to say start="3". For the
  // item at level 1 an outer list is opened first, without a number, as the 2 belongs to the inner
  // list.
  expect(withLists([item(1), item(2), { html: '<p>x</p>' }, item(3), item(4), { html: '<p>y</p>' }, item(2, 1)])).toBe(
    '<ol><li>1</li><li>2</li></ol><p>x</p><ol start="3"><li>3</li><li>4</li></ol><p>y</p><ol><ol start="2"><li>2</li></ol></ol>',
  )
  // Going back to level 0 closes just the inner list; the outer one is still open and counts on
  // without a start.
  expect(withLists([item(1), { ...item(2, 1), numerals: 'a' }, { ...item(3, 1), numerals: 'a' }, item(2)])).toBe(
    '<ol><li>1</li><ol type="a" start="2"><li>2</li><li>3</li></ol><li>2</li></ol>',
  )
  // The direction is written when a list opens and isn't compared afterwards, so the second item
  // stays in the same list.
  expect(withLists([{ ...item(1), isRightToLeft: true }, item(2)])).toBe('<ol dir="rtl"><li>1</li><li>2</li></ol>')
})
