/*
 * Checks how table cells travel between slides, the payload of the suite's other editors and HTML
 * pages, and how their columns are then fitted. Expectations lean on what is left out: a missing
 * fill or colour leaves the choice to the slide's table style, while `none` or a written colour
 * overrides it. `toEqual` passes over keys that are undefined, and `toBe` asks for the very same
 * object, which shows that a cell was not touched. The HTML cases need a DOM with style sheets
 * that can be constructed.
 */
import { expect, test } from 'vitest'
import {
  cellsOfHtmlTable,
  cellsOfOfficeTable,
  columnsWithin,
  columnWidthsOf,
  officeTableOf,
  withLettersOf,
  withWholeWords,
} from './office-table'

test('lists in cells go to other editors and come back', () => {
  const cells = [[{ text: [{ runs: [{ text: 'For' }] }, { level: 1, bullet: true, runs: [{ text: 'tea' }] }] }]]
  const { rows } = officeTableOf(cells)
  expect(rows[0]![0]).toMatchObject({ text: 'For\n• tea', items: [{ line: 1, mark: '• ' }] })
  // The mark went out as part of the plain text, yet it comes back as a bullet: the run holds
  // `tea` without it.
  const [first, item] = cellsOfOfficeTable({ kind: 'office-table', version: 1, rows })[0]![0]!.text!
  expect(first).toEqual({ runs: [{ text: 'For' }] })
  expect(item).toMatchObject({ level: 1, bulletChar: '•', runs: [{ text: 'tea' }] })
})

test('a table of a spreadsheet keeps its colours, emphasis and merged cells', () => {
  // An inline style goes before the rules and a later rule before an earlier one, so `.x1` beats
  // `td` on weight and `red` beats `black`.
  const html = `<html><head><style><!--
    td { color: black; font-weight: 400; border: none }
    .x1 { background: #FFC000; font-weight: 700; text-align: center; border: .5pt solid windowtext;
      font-family: Calibri; font-size: 11pt }
  --></style></head><body><table>
    <tr><td class=x1 colspan=2>Total</td></tr>
    <tr><td>a<br>b</td><td style="color: red"><i>5</i></td></tr></table></body></html>`
  const page = new DOMParser().parseFromString(html, 'text/html')
  const [total, covered, plain, red] = cellsOfHtmlTable(page.querySelector('table')!).flat()
  expect(total).toMatchObject({
    colSpan: 2,
    fill: '#FFC000',
    text: [
      { align: 'ctr', runs: [{ text: 'Total', bold: true, color: '#000000', fontFamily: 'Calibri', fontSize: 11 }] },
    ],
    borders: { top: { color: '#000000' } },
  })
  // The place that the span of `Total` covers is an empty cell without lines. It gets `none`
  // because another cell of its row is coloured.
  expect(covered).toEqual({ fill: 'none' })
  // Black without a fill is dropped, so the colour of the `td` rule leaves no trace here, though
  // it stays in the filled cell above. The `<br>` stays inside one paragraph.
  expect(plain).toEqual({ text: [{ runs: [{ text: 'a\nb' }] }], fill: 'none' })
  expect(red).toEqual({ text: [{ runs: [{ text: '5', color: '#FF0000', italic: true }] }], fill: 'none' })
})

test('stripes of a page stand on the slide’s own ground, and its first row has letters that fit the slide’s style', () => {
  const row = (text: string, fill = '') => `<tr><td style="color:#333333;background:${fill}">${text}</td></tr>`
  const page = new DOMParser().parseFromString(
    `<table>${row('<span style="color:#4f81bd">a</span>') + row('b', '#eeeeee') + row('c')}</table>`,
    'text/html',
  )
  // The first row loses the colour of the cell and that of the span within it. The third gets
  // `none` because the second has a fill; otherwise a stripe of the style could show there.
  expect(cellsOfHtmlTable(page.querySelector('table')!).flat()).toEqual([
    { text: [{ runs: [{ text: 'a' }] }] },
    { text: [{ runs: [{ text: 'b', color: '#333333' }] }], fill: '#EEEEEE' },
    { text: [{ runs: [{ text: 'c', color: '#333333' }] }], fill: 'none' },
  ])
  const blue = (text: string) => [
    { text, format: { color: '#0000FF' }, richText: [{ text, format: { color: '#0000FF' } }] },
  ]
  // No cell has a fill here, so `none` is not written anywhere. Two rows are needed: the letters
  // of a single row would keep their blue.
  expect(cellsOfOfficeTable({ kind: 'office-table', version: 1, rows: [blue('a'), blue('b')] }).flat()).toEqual([
    { text: [{ runs: [{ text: 'a' }] }] },
    { text: [{ runs: [{ text: 'b', color: '#0000FF' }] }] },
  ])
})

test('beside coloured cells of a first row the others are plain, with letters that can be read there', () => {
  const rows = [
    [{ text: 'Task', format: { fill: '#FFF2CC' } }, { text: 'By' }],
    [{ text: 'Wash' }, { text: 'Ida' }],
  ]
  const [[, by] = [], below] = cellsOfOfficeTable({ kind: 'office-table', version: 1, rows })
  // `By` gives up the ground of the style's first row, and letters meant for that ground might
  // vanish without it, so they get the theme's dark colour.
  expect(by).toMatchObject({ fill: 'none', text: [{ runs: [{ text: 'By', color: 'theme:dk1' }] }] })
  expect(below!.map(({ fill }) => fill)).toEqual(['none', 'none'])
})

test('cells that begin with Arabic or Hebrew letters run from the right side on a slide', () => {
  const text = 'ساخن!\n9.50 €\nHot!'
  const row = [{ text }, { text: 'ا', format: { horizontalAlign: 'left' as const } }]
  const [cell, left] = cellsOfOfficeTable({ kind: 'office-table', version: 1, rows: [row] })[0]!
  // Each line settles its own direction. `9.50 €` has no letters to tell it, and nothing else here
  // says right to left.
  expect(cell!.text!.map(({ rtl, align }) => [rtl, align])).toEqual([
    [true, 'r'],
    [undefined, undefined],
    [undefined, undefined],
  ])
  // A given `left` stops the `r` that the direction would bring. Left itself is not written, so
  // just `rtl` remains.
  expect(left!.text![0]).toEqual({ runs: [{ text: 'ا' }], rtl: true })
})

test('numbers stand on the right in the cells of a page’s table that begins there', () => {
  const { body } = new DOMParser().parseFromString('<table dir="rtl"><td>18.000<td>香り</table>', 'text/html')
  const [[price, words] = []] = cellsOfHtmlTable(body.querySelector('table')!)
  // `18.000` has no letters that tell a direction, so that of the table decides.
  expect(price!.text).toMatchObject([{ rtl: true, align: 'r' }])
  // Letters that do tell win over the direction of the table.
  expect(words!.text![0]).not.toHaveProperty('rtl')
})

test('lines that fill a column of a sheet stay whole on a slide', () => {
  const table = { kind: 'office-table', version: 1, rows: [], columnWidthsPx: [100, 0] } as const
  const [wide, hidden] = columnWidthsOf({ ...table, source: 'xlsx' })!
  // 100 + 2 × (9.6 − 3) = 113.2, as slides keep more room beside the text than sheets do.
  expect(wide).toBeGreaterThan(112)
  expect(hidden).toBe(0)
  expect(columnWidthsOf({ ...table, source: 'docx' })).toEqual([100, 0])
})

test.each([
  [600, [200, 200, 200]],
  [240, [86, 80, 73]],
  [105, [40, 35, 30]],
])('columns of 100, 100 and 100 with words of 80, 70 and 60 in a room of %i', (room, expected) => {
  // At 240 the missing 60 is shared by the spare 20, 30 and 40, which takes 13.3, 20 and 26.7. At
  // 105 even the words, 210 in all, are too wide, so they are halved.
  const widths = columnsWithin([100, 100, 100], [80, 70, 60], room)
  expect(widths.map(Math.floor)).toEqual(expected)
})

test('empty cells are as high as the written ones', () => {
  const written = { text: 'a', format: { fontSizePt: 9 } }
  // The second row names no size itself, so it takes the first one found in the table.
  const [, empty] = cellsOfOfficeTable({ kind: 'office-table', version: 1, rows: [[written], [{ text: '' }]] }).flat()
  expect(empty!.text).toEqual([{ runs: [], endRunStyle: { fontSize: 9 } }])
})

test('cells hold equations, and say them in words where others can’t', () => {
  const html = '<table><tr><td><b>So <math data-vornhall-equation="x^2"></math>.</b></td></tr></table>'
  const page = new DOMParser().parseFromString(html, 'text/html')
  const cells = cellsOfHtmlTable(page.querySelector('table')!)
  const { runs } = cells[0]![0]!.text![0]!
  // The equation parts the bold text, so the letters before and after it become runs of their own.
  expect(runs).toMatchObject([{ text: 'So ', bold: true }, { math: { display: false } }, { text: '.', bold: true }])
  expect(officeTableOf(cells as never).rows[0]![0]!.text).toBe('So x².')
})

test('words stay whole in narrow columns, with less room beside them and then with smaller letters', () => {
  const run = { text: '28', fontFamily: 'Aptos Narrow', fontSize: 12 }
  const cell = { text: [{ runs: [run] }] }
  const [[wide, narrow, narrower] = []] = withWholeWords([[cell, cell, cell]], [90, 20, 12])
  expect(wide).toBe(cell)
  // Less padding was enough at 20, so the paragraphs are the same object as before.
  expect(narrow!.text).toBe(cell.text)
  expect(narrow!.padding!.left).toBeLessThan(4)
  // A column of 12 leaves 10 between the smallest margins, less than `28` takes at 12 points.
  expect(narrower!.text![0]!.runs[0]!.fontSize).toBeLessThan(12)
  // Japanese lines break between any letters.
  const name = { text: [{ runs: [{ text: '東西貿易株式会社', fontSize: 20 }] }] }
  // A single letter has to fit, not all eight: at 20 points it is about 27 pixels wide, which
  // leaves the usual room on both sides.
  expect(withWholeWords([[name]], [60])[0]![0]).toBe(name)
})

test('new figures for a table are as large as those before, and keep their emphasis', () => {
  const cell = { text: [{ runs: [{ text: '7', fontSize: 20 }] }] }
  const row = [{ text: '8', format: { fontSizePt: 12, fontFamily: 'Calibri', bold: true } }, { text: '9' }]
  const cells = cellsOfOfficeTable({ kind: 'office-table', version: 1, source: 'xlsx', rows: [row] })
  const [given, beyond] = withLettersOf(
    { rows: [{ cells: [cell] }] } as never,
    { rowIndex: 0, columnIndex: 0 },
    cells,
  )[0]!
  expect(given!.text![0]!.runs).toMatchObject([{ text: '8', fontSize: 20, bold: true }])
  // Calibri goes although the old cell names no font. The `9` lands beyond the last column, where
  // there is no cell to take letters from, and is kept all the same.
  expect([given!.text![0]!.runs[0]!.fontFamily, beyond!.text![0]!.runs[0]!.text]).toEqual([undefined, '9'])
})
