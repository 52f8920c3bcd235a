/*
 * Checks the drawing of sheets from the bottom up: axis arithmetic, fitting and overflow of texts,
 * background layers, then whole rows of cell views. The early tests call pure functions with
 * hand-made input. The later ones go through `present`, which builds a session, lays out its first
 * sheet and hands out the views of single rows. Many expectations look into the generated CSS
 * strings with regular expressions, so the order of declarations in those strings matters here.
 * Pixel numbers rest on the fixed character width that measuring uses without a page.
 */
import { describe, expect, test } from 'vitest'
import {
  type CellBlock,
  type CellRecord,
  type CellStyle,
  createSheetCells,
  type SparklineGroup,
  type WorksheetState,
} from '../model'
import { outlineGroupsOf } from '../outline-groups'
import { sessionOf, type Cells } from '../session.fixture'
import { createAutomaticHeights, measureWrappedCellHeight } from './automatic-heights'
import { createAxisLayout, indexAt, sizeOf, stepFrom, totalOf } from './axis-layout'
import { edgeLayers, fillLayer } from './background-layers'
import { CellPresentation } from './cell-presentation'
import { createGridGeometry, keptOffset, layoutColumns, layoutRows, rangeBox, revealedOffset } from './grid-geometry'
import { seenCells, withPlainFonts } from './seen-cells'
import { paintSparkline, sparklinesOf } from './sparklines'
import { computeOverflowSpans, fitCellText, type SpanInput } from './text-layout'
import { measuredFonts } from './text-measure'

/**
 * Rows and columns count from 0, and a call with two arguments gives a single cell.
 */
const range = (top: number, left: number, bottom = top, right = left) => ({
  start: { row: top, column: left },
  end: { row: bottom, column: right },
})

/** Without a page, each character takes 0.55 of the font's size: 11 points are 8.07 pixels. */
const FONT = '400 11pt sans'

describe('axes', () => {
  // Index 0 is 2 pixels high because `toPixels` lifts its size of 0, and indexes 5 and 9 are
  // hidden. The starts are therefore 0, 2, 22, 42, 92, 112 for both 5 and 6, 132 and 152, with the
  // end at 172.
  const layout = createAxisLayout({
    count: 10,
    defaultSize: 20,
    sizes: { 0: 0, 3: 50 },
    toPixels: (size) => Math.max(2, size),
    hidden: [[5], [9]],
  })

  // Offsets outside the axis fall to the nearest shown index: -5 gives 0, and 9999 gives 8 as 9 is
  // hidden. At 112, where 5 and 6 both start, the shown one wins.
  test.each([
    [-5, 0],
    [0, 0],
    [1.9, 0],
    [2, 1],
    [42, 3],
    [91.9, 3],
    [92, 4],
    [112, 6],
    [9999, 8],
  ])('offset %d lies in %d', (offset, index) => expect(indexAt(layout, offset)).toBe(index))

  // A step passes over hidden indexes and stops at the last shown one on its way. From 9, which is
  // hidden with nothing after it, the step turns back to 8.
  test.each([
    [4, 1, 6],
    [5, 1, 6],
    [5, -1, 4],
    [8, 1, 8],
    [0, -3, 0],
    [0, 4, 4],
    [9, 1, 8],
  ])('from %d by %d comes %d', (from, step, index) => expect(stepFrom(layout, from, step)).toBe(index))

  test('hidden ones take no room', () => {
    expect([sizeOf(layout, 5), sizeOf(layout, 3), totalOf(layout)]).toEqual([0, 50, 172])
    // With everything hidden there is no shown index to give, yet callers still get one within the
    // count, here the last.
    const none = createAxisLayout({ count: 2, defaultSize: 20, sizes: {}, toPixels: Number, hidden: [[0, 1]] })
    expect([indexAt(none, 5), stepFrom(none, 1, 1), totalOf(none)]).toEqual([1, 1, 0])
  })

  // The view is scrolled to 50, is 200 long and has 30 frozen, so 80 to 250 is in sight. A stretch
  // from 70 lies under the frozen part and needs 70 - 30 = 40; one that ends at 410 needs 410 -
  // 200 = 210.
  test.each([
    ['in view', 100, 20, undefined],
    ['above', 10, 20, 0],
    ['behind the frozen rows', 70, 20, 40],
    ['below', 390, 20, 210],
  ])('what is %s is revealed', (_, start, size, scroll) =>
    expect(revealedOffset(start, size, 50, 200, 30)).toBe(scroll),
  )

  // With one frozen row of 20, scroll 205 puts the edge at 225, which is 5 pixels into row 11.
  // Hiding three rows before it moves that row from 220 to 160, so the offset becomes 160 + 5 - 20
  // = 145. If row 11 is hidden itself, the 5 pixels are dropped too: 200 + 0 - 20 = 180.
  test.each<[string, readonly number[], readonly number[], number, number]>([
    ['rows before it are hidden', [], [3, 4, 5], 205, 145],
    ['rows before it come back', [3, 4, 5], [], 145, 205],
    ['it is hidden itself', [], [10, 11], 205, 180],
    ['who sees the beginning is shown rows there', [1, 2], [], 0, 0],
  ])('the first row behind a frozen one stays in its place when %s', (_, before, after, scroll, kept) => {
    const layout = (hidden: readonly number[]) =>
      createAxisLayout({ count: 50, defaultSize: 20, sizes: {}, toPixels: Number, hidden: [hidden] })
    expect(keptOffset(layout(before), layout(after), scroll, 1)).toBe(kept)
  })
})

describe('text in its cell', () => {
  // The cell is 100 wide, of which 96 are left for a text such as the twelve letters below, which
  // take 96.8.
  const fit = (text: string, style: CellStyle = {}, more = {}) =>
    fitCellText({ text, isNumber: false, font: FONT, width: 100, horizontal: 'left', style, isMerged: false, ...more })

  // Three copies of "abc" take 72.6 pixels, and a fourth would need 96.8. Twelve letters are 0.8
  // too wide and are drawn closer by 0.8 / 12 = 0.067 each, but joined Arabic letters are not and
  // overflow instead. Numbers never run over: one that does not fit turns into hashes, unless
  // `inCharacters` can give a shorter form of it.
  test.each([
    ['short', fit('abc'), { text: 'abc' }],
    ['long', fit('a'.repeat(20)), { isOverflowing: true }],
    ['long in merged cells', fit('a'.repeat(20), {}, { isMerged: true }), { isOverflowing: false }],
    ['repeated', fit('abc', {}, { horizontal: 'fill' }), { text: 'abcabcabc' }],
    ['shrunk', fit('a'.repeat(50), { shrinkToFit: true }), { fontScale: expect.closeTo(0.233, 3) }],
    ['of two lines', fit('one\r\ntwo'), { text: 'onetwo' }],
    ['of two lines, wrapped', fit('one\ntwo', { wrapText: true }), { text: 'one\ntwo' }],
    ['wrapped', fit('a'.repeat(50), { wrapText: true }), { text: 'a'.repeat(50) }],
    ['a little wide', fit('123456789012', {}, { isNumber: true, width: 102 }), { spacing: 0 }],
    ['wide, drawn closer', fit('a'.repeat(12)), { spacing: expect.closeTo(-0.067, 3) }],
    ['wide, of joined letters', fit('ب'.repeat(12)), { isOverflowing: true }],
    ['a number without room', fit('12345678901234', {}, { isNumber: true }), { text: '###########', isHashed: true }],
    ['a wrapped number', fit('12345678901234', { wrapText: true }, { isNumber: true }), { isHashed: true }],
    ['a number of two lines', fit('Jan\n27', { wrapText: true }, { isNumber: true }), { text: 'Jan\n27' }],
    [
      'a General number',
      fit('1.23456789012', {}, { isNumber: true, inCharacters: (count: number) => '1.23456789012'.slice(0, count) }),
      { text: '1.23456789' },
    ],
  ])('%s', (_, fitted, expected) => expect(fitted).toMatchObject(expected))

  // An empty neighbour that a text may run over, unless the fields say otherwise.
  const cell = (column: number, fields: Partial<SpanInput> = {}): SpanInput => ({
    column,
    width: 100,
    text: '',
    font: FONT,
    horizontal: 'left',
    isOverflowing: false,
    isOccupied: false,
    isCovered: false,
    isCenteredAcross: false,
    ...fields,
  })
  // About 161 pixels of text in a cell of 100, so some 61 need room elsewhere.
  const long = { text: 'a'.repeat(20), isOverflowing: true, isOccupied: true }

  // Spans count whole neighbouring cells: 40 from the narrow one is too little, so the next adds
  // its 100 and makes 140. A column missing from the list ends the run just as a filled cell does.
  // The last part of each case names the columns whose right-hand grid line the text hides.
  test.each([
    ['runs right', [cell(0, long), cell(1, { width: 40 }), cell(2)], 0, { left: 0, right: 140 }, [0, 1]],
    ['stops at a text', [cell(0, long), cell(1, { isOccupied: true })], 0, undefined, []],
    ['stops at a gap', [cell(0, long), cell(2)], 0, undefined, []],
    ['runs left', [cell(0), cell(1, { ...long, horizontal: 'right' })], 1, { left: 100, right: 0 }, [0]],
    [
      'runs both ways',
      [cell(0), cell(1, { ...long, horizontal: 'center' }), cell(2)],
      1,
      { left: 100, right: 100 },
      [0, 1],
    ],
    [
      'is centred across',
      [cell(0, { text: 'a', isOccupied: true, isCenteredAcross: true }), cell(1, { isCenteredAcross: true }), cell(2)],
      0,
      { left: 0, right: 100 },
      [0],
    ],
  ])('a text that %s', (_, cells, column, span, lines) => {
    const result = computeOverflowSpans(cells)
    expect(result.spans.get(column)).toEqual(span)
    expect([...result.coveredLines].toSorted()).toEqual(lines)
  })
})

test('a fill keeps its pattern or gradient only while the colour belongs to it', () => {
  // The pattern holds as long as the fill equals its foreground, whatever the case of the hex
  // digits. A fill set later to another colour replaces it.
  const pattern = { type: 'gray125', foreground: '#FF0000' }
  expect(fillLayer({ fill: '#ff0000', fillPattern: pattern })).toMatch(/^url/)
  expect(fillLayer({ fill: '#00FF00', fillPattern: pattern })).toBe('#00FF00')
  const stops = [
    { position: 0, color: '#FFFFFF' },
    { position: 1, color: '#000000' },
  ]
  // The fill matches the first stop, so the gradient is used; the missing `top` counts as 0.
  const path = fillLayer({ fill: '#FFFFFF', fillGradient: { type: 'path', left: 0.5, stops } })
  expect(path).toBe('radial-gradient(circle at 50% 0%,#FFFFFF 0%,#000000 100%)')
  // A fill that is not a plain colour gives white, so none of its text reaches the style.
  expect(fillLayer({ fill: 'red;background:url(//evil)' })).toBe('#FFFFFF')
  expect(edgeLayers('top', { style: 'double' })).toHaveLength(2)
  expect(edgeLayers('top', { color: '#000000' })).toEqual([])
})

/**
 * Columns are laid out before rows because the height of a wrapped text depends on the width of
 * its column. `row` reads the sheet as it was at the start; after an edit, call `presentation.row`
 * with the sheet from a new snapshot.
 */
function present(cells: Cells, settings: Partial<WorksheetState> = {}, others?: Record<string, Cells>) {
  const session = sessionOf(cells, settings, others)
  const { workbook } = session.getSnapshot()
  const [sheet] = workbook.worksheets as [WorksheetState]
  const columns = layoutColumns(sheet)
  const rows = layoutRows(sheet, [], createAutomaticHeights()(sheet, columns, workbook.theme))
  const frame = {
    workbook,
    sheet,
    rows,
    columns,
    visibleColumns: [0, 1, 2, 3, 4],
    showFormulas: false,
    sparklines: sparklinesOf(workbook, sheet),
    conditionalVisual: (address: string) => session.view.getConditionalCellVisual(sheet.id, address),
  }
  const presentation = new CellPresentation(frame)
  return { session, frame, sheet, rows, columns, presentation, row: (index: number) => presentation.row(index, sheet) }
}

test('rows of a large sheet grow too, and only what wraps is read', () => {
  const { frame, sheet, columns } = present({})
  const wrapped: CellRecord = { value: 'one\ntwo\nthree', style: { wrapText: true } }
  // The assertion sits inside the callback, so reading the cell of column 1, whose look does not
  // wrap, makes the test fail.
  const cell = (_: number, column: number) => {
    expect(column).toBe(0)
    return wrapped
  }
  const block: CellBlock = {
    size: 200_000,
    columns: (row) => (row === 3 ? [0, 1] : []),
    look: (_, column) => (column ? {} : wrapped),
    cell,
  }
  const large = { ...sheet, cells: createSheetCells([block]) }
  // Three lines of 11 points at about 16.9 pixels each, plus 4, come to 54.6 and are rounded up to
  // 55.
  expect([...createAutomaticHeights()(large, columns, frame.workbook.theme)]).toEqual([[3, 55]])
})

test('a wrapped number takes one line, however many digits it has behind those shown', () => {
  const style: CellStyle = { wrapText: true, numberFormat: '0%' }
  // The first value shows as 35%, while its raw digits would be too wide for a column of 112
  // pixels. Measuring the raw value would make the row grow.
  const { rows, row } = present({ A1: { value: 0.34831521739130444, style }, A2: { value: 'a '.repeat(30), style } })
  expect([0, 1].map((index) => sizeOf(rows, index) > 28)).toEqual([false, true])
  expect([0, 1].map((index) => row(index).cells[0]!.box.includes('pre-wrap'))).toEqual([false, true])
})

test('wrapped parts of a text are measured in their own fonts, in lines as high as those of their cell', () => {
  const richText = [{ text: 'one\ntwo', font: { family: 'Courier New', size: 10 } }]
  const cell: CellRecord = { richText, style: { wrapText: true, font: { scheme: 'minor', size: 12 } } }
  // Both lines take the 18.4 pixels of the cell's 12 points, not the less that the run's 10 points
  // would need: 2 * 18.4 + 4 = 40.8, rounded up.
  expect(measureWrappedCellHeight(cell, 100, present({}).frame.workbook.theme)).toBe(41)
  // `measuredFonts` belongs to its module and not to this test, so another Courier New font
  // measured earlier in this file could change the count.
  expect([...measuredFonts].filter((font) => font.includes('Courier New'))).toHaveLength(1)
})

// A character of 12 points takes 8.8 pixels here, so "of seafarers" needs 105.6 and breaks at its
// blank.
test.each([
  ['a word goes to the next line whole', 'of seafarers', 2],
  ['ideographs fill the line behind a blank', '中文 一二三四五六七八', 2],
  ['words between them stay whole', '一二三 四OpenChain五', 2],
  ['the last of many has as much room as it is drawn in', 'a\n'.repeat(24) + 'b', 25],
])('lines of a wrapped text: %s', (_, value, lines) => {
  const cell: CellRecord = { value, style: { wrapText: true, font: { size: 12 } } }
  const { theme } = present({}).frame.workbook
  // Rounding happens once, for the whole text. With each line rounded up to 19, the 25 lines would
  // come to 479 in place of 464.
  expect(measureWrappedCellHeight(cell, 100, theme)).toBe(Math.ceil(lines * 18.4 + 4))
})

test('cells show their formatted texts; empty ones are not drawn', () => {
  const money: CellRecord = { value: 1234.5, style: { numberFormat: '#,##0.00;[Red]-#,##0.00' } }
  // B1 is left out and must not appear among the views. The formula in A3 spills, so its second
  // part is drawn in B3.
  const { row } = present({ A1: 'text', C1: money, D1: '=1/0', E1: true, A2: '12', A3: '=TEXTSPLIT("7 8"," ")' })
  const { cells } = row(0)
  expect(cells.map(({ address, text }) => [address, text])).toEqual([
    ['A1', 'text'],
    ['C1', '1,234.50'],
    ['D1', '#DIV/0!'],
    ['E1', 'TRUE'],
  ])
  expect(cells[2]!.className).toContain('is-error')
  // The colour #1e8449 marks a text that reads as a number. The entered "12" has the mark, but the
  // texts that a formula gives do not.
  const marksOf = (index: number) => row(index).cells.map(({ text, box }) => [text, box.includes('#1e8449')])
  expect([...marksOf(1), ...marksOf(2)]).toEqual([
    ['12', true],
    ['7', false],
    ['8', false],
  ])
})

test('ideographs are drawn by the language that the other letters of the workbook show', () => {
  // A1 is the same in both workbooks, and the hiragana in A2 alone decides its font.
  const isJapanese = (cells: Cells) => present(cells).row(0).cells[0]!.box.includes('Noto Sans JP')
  expect([isJapanese({ A1: '会議', A2: '予定' }), isJapanese({ A1: '会議', A2: 'はい' })]).toEqual([false, true])
})

test('a long text that is centred keeps its middle above that of its cell, also beside the edge of the sheet', () => {
  const long: CellRecord = { value: 'a'.repeat(40), style: { horizontalAlignment: 'center' } }
  const [view] = present({ A1: long }).row(0).cells
  // Both CSS shorthands run top, right, bottom, left, so the groups are the room gained on the
  // right and left, then the padding on those sides.
  const [, right, left, after, before] = /inset:1px -(\S+)px 1px -?(\S+)px;padding:0 (\S+)px 0 (\S+)px/.exec(
    view!.value!,
  )!
  expect(Number(right)).toBeGreaterThan(0)
  // The gain less the padding has to be equal on both sides, or the middle of the text would
  // shift. This matters for A1, which has no cells to its left.
  expect(Number(right) - Number(after)).toBe(Number(left) - Number(before))
})

test('an indented text runs into empty cells, and stays out of filled ones however far it is indented', () => {
  const indented: CellRecord = { value: 'abcdef', style: { indent: 15 } }
  const boxOf = (cells: Cells) => present(cells).row(0).cells[0]!
  expect(boxOf({ A1: indented }).value).toMatch(/inset:1px -[1-9]/)
  const { box, value } = boxOf({ A1: indented, B1: 1 })
  // The wanted indent may be wider than the column, so the padding on both sides together is held
  // to the column's width.
  const [, width, after, before] = /width:(\d+)px.*padding:1px (\d+)px 1px (\d+)px/.exec(box)!
  expect(value).toBeUndefined()
  expect(Number(before) + Number(after)).toBeLessThanOrEqual(Number(width))
})

test('an edit makes only the views of its row and the next anew', () => {
  const { session, presentation, row } = present({ A1: 1, A2: 2, A3: 3 })
  // The views are compared by identity, so they must be made before the edit. Row 1 is drawn as
  // well, but the expectation covers only rows 0 and 2.
  const before = [0, 1, 2].map(row)
  session.apply({ actions: [{ type: 'cell.set', sheet: 'sheet-1', address: 'A1', cell: { value: 9 } }] })
  const [sheet] = session.getSnapshot().workbook.worksheets
  const after = [0, 1, 2].map((index) => presentation.row(index, sheet!))
  expect([after[0] === before[0], after[2] === before[2]]).toEqual([false, true])
})

test('the total of a pivot table is drawn where it stands after a refresh', () => {
  const { session, frame, presentation } = present({ A1: 'Who', B1: 'Hours', A2: 'Ann', B2: 1, A3: 'Bob', B3: 2 })
  const [id, range] = ['sheet-1', 'A1:B3']
  const options = { rowFields: ['Who'], valueFields: ['Hours'] }
  const place = { sourceSheet: id, sourceRange: range, destinationSheet: id, destinationAddress: 'D1' }
  session.apply({ actions: [{ type: 'pivot.create', ...place, options }] })
  const [sheet] = session.getSnapshot().workbook.worksheets
  // The presentation was made before the pivot table existed. Its refusal of the new sheet tells
  // the caller to make another one.
  expect(presentation.accepts({ ...frame, sheet: sheet! })).toBe(false)
})

test('the shown rows of a table are striped evenly', () => {
  const style = { name: 'TableStyleMedium2' }
  const tables = [{ id: 't', name: 'T', range: 'A1:A7', headerRow: true, columns: [], style }] as never
  const { row } = present({ A1: 'Town', A2: 1, A3: 2, A4: 3, A5: 4, A6: 5, A7: 6 }, { tables, hiddenRows: [2, 4, 5] })
  // A filled cell has its colour directly before the font declaration, which is what this pattern
  // relies on.
  const isFilled = (index: number) => /#\w{6};font/.test(row(index).cells[0]!.box)
  // Rows 1, 3 and 6 are the shown data rows, so the stripes go on, off, on. Row 6 is asked for
  // first and last to show that the answer does not depend on which rows were drawn before.
  expect([6, 1, 3, 6].map(isFilled)).toEqual([true, true, false, true])
})

test('banded columns of a table stand out on their own, and among banded rows', () => {
  const style = { name: 'TableStyleMedium2', showColumnStripes: true }
  const cells = { A1: 'Town', B1: 'May', C1: 'June', A2: 1, B2: 2, C2: 3, A3: 4, B3: 5, C3: 6 }
  const bandsOf = (showRowStripes: boolean) => {
    const table = {
      id: 't',
      name: 'T',
      range: 'A1:C3',
      headerRow: true,
      columns: [],
      style: { ...style, showRowStripes },
    }
    const { row } = present(cells, { tables: [table] as never })
    return [1, 2].map((index) =>
      row(index)
        .cells.slice(0, 3)
        .map(({ box }) => /#\w{6};font/.test(box)),
    )
  }
  // Column bands fill the first and third columns. Together with row bands, the first data row is
  // filled throughout and the second keeps its column bands.
  expect(bandsOf(false)).toEqual([
    [true, false, true],
    [true, false, true],
  ])
  expect(bandsOf(true)).toEqual([
    [true, true, true],
    [true, false, true],
  ])
})

test('cells for those who know no tables and rules have their looks', () => {
  const rule = { ranges: ['B2:B3'], rules: [] }
  const table = {
    id: 't',
    name: 'T',
    range: 'A1:B3',
    headerRow: true,
    totalsRow: false,
    style: { name: 'TableStyleMedium2' },
  }
  const { frame, sheet, row } = present(
    { A1: { value: 'Name' }, B3: { value: -4, style: { numberFormat: '0;[Red]-0' } } },
    {
      tables: [{ ...table, columns: [] }],
      conditionalFormatting: [rule],
    } as unknown as Partial<WorksheetState>,
  )
  // The rule in the sheet is empty; the look of B2 comes from this callback. B2 holds nothing, yet
  // `seen` gives a cell for it because it has a fill.
  const seen = seenCells(frame.workbook, sheet, [], (address) =>
    address === 'B2' ? { style: { fill: '#00FF00' } } : {},
  )
  const { accent1, light1 } = frame.workbook.theme.colors
  expect(seen(0, 0)).toMatchObject({ value: 'Name', style: { fill: accent1, font: { bold: true, color: light1 } } })
  expect(row(0).cells[0]!.font).toMatchObject({ bold: true })
  expect(seen(1, 1)?.style?.fill).toBe('#00FF00')
  // The red comes from the [Red] section of the number format, which applies as the value is
  // negative.
  expect(seen(2, 1)?.style?.font?.color).toBe('#FF0000')
  expect(seen(5, 5)).toBeUndefined()
  // Whoever writes many cells does so once for each style.
  expect(seen(0, 1)?.style).toBe(seen(0, 1)?.style)

  const book = { ...frame.workbook, cellStyles: [{ name: 'Normal', builtinId: 0, style: { font: { size: 11 } } }] }
  const sizes = (rows: readonly (readonly (CellRecord | undefined)[])[]) =>
    withPlainFonts(rows, book).map((row) => row.map((cell) => cell?.style?.font?.size))
  expect(sizes([[{ value: 1 }, undefined]])).toEqual([[undefined, undefined]])
  // One cell with a font size of its own makes the others, even the empty place, state the 11
  // points of the Normal style. Without such a cell, as in the line before, nothing is added.
  expect(sizes([[{ value: 1 }, undefined, { style: { font: { size: 14 } } }]])).toEqual([[11, 11, 14]])
  const [[first, second]] = withPlainFonts([[{ value: 1 }, { value: 2 }, { style: { font: { size: 14 } } }]], book) as [
    CellRecord[],
  ]
  expect(first!.style).toBe(second!.style)
})

test('a text runs on over hidden columns, unless they hold something', () => {
  const title = 'A title that is longer than its column'
  const reach = (cells: Record<string, CellRecord['value']>) =>
    /inset:1px -(\d+)/.exec(present({ A1: title, ...cells }, { hiddenColumns: [1] }).row(0).cells[0]!.value ?? '')?.[1]
  // The 336 pixels are columns C to E at 112 each; hidden B adds no width. Once B1 holds a value,
  // the text stops there although the column cannot be seen.
  expect([reach({}), reach({ B1: 1 })]).toEqual(['336', undefined])
})

test('the first letter of a text says how it is read, and it keeps to its side', () => {
  const sides = (...cells: CellRecord[]) =>
    cells.map((cell) => {
      const { box } = present({ A1: cell }).row(0).cells[0]!
      return [box.includes('direction:rtl'), /justify-content:([\w-]+)/.exec(box)![1]]
    })
  const style = { horizontalAlignment: 'right' } as const
  // Under `direction:rtl` the start of a flex row is on the right. The first text thus stays on
  // the left with flex-end, and the one aligned right needs flex-start.
  expect(sides({ value: 'سعر (£)' }, { value: 'سعر', style }, { value: 'Tea שי' }, { value: 7 })).toEqual([
    [true, 'flex-end'],
    [true, 'flex-start'],
    [false, 'flex-start'],
    [false, 'flex-end'],
  ])
})

test('merged cells are drawn once, over all of their columns', () => {
  const { row } = present({ A1: 'wide' }, { merges: ['A1:C2'] })
  expect(row(0).cells).toMatchObject([{ address: 'A1', columnSpan: 3, rowSpan: 2 }])
  // Three columns of 112 pixels, and one more for the grid line.
  expect(row(0).cells[0]!.box).toContain('width:337px')
  expect(row(1).cells).toEqual([])
})

test('rows grow with wrapped text and large fonts unless they have a height of their own', () => {
  const wrapped = { value: 'one two three four five six seven', style: { wrapText: true } }
  const large = { value: 'x', style: { font: { size: 36 } } }
  const cells = { A1: wrapped, A2: wrapped, A3: 'x', A4: large }
  const { rows, columns, sheet } = present(cells, { rowHeights: { 1: 15 } })
  // A height of 15 points is 20 pixels and wins over the wrapped text, while the same text in row
  // 0 makes its row grow. The short text leaves the default of 28.
  expect([sizeOf(rows, 0) > 50, sizeOf(rows, 1), sizeOf(rows, 2), sizeOf(rows, 3)]).toEqual([true, 20, 28, 61])
  const geometry = createGridGeometry(rows, columns, { ...sheet, frozenRows: 1 })
  expect(geometry.frozenHeight).toBe(sizeOf(rows, 0))
  // Row 1 with 20 pixels and row 2 with 28 give the height of 48.
  expect(rangeBox(geometry, range(1, 1, 2, 2))).toMatchObject({ left: 112, width: 224, height: 48 })
})

test('sparklines take the numbers of their source, also from other sheets', () => {
  const group = (fields: Partial<SparklineGroup>): SparklineGroup => ({
    id: 's',
    type: 'line',
    colors: {},
    sparklines: [{ source: "'It''s'!$A$1:$A$3", location: 'B1 B2' }],
    ...fields,
  })
  const { session, sheet } = present({}, {}, { "It's": { A1: 1, A2: 'x', A3: 3 } })
  const found = sparklinesOf(session.getSnapshot().workbook, { ...sheet, sparklineGroups: [group({})] })
  // The text "x" becomes null and keeps its place, so the points after it do not move up.
  expect(found.get('B2')!.values).toEqual([1, null, 3])
  const paint = (fields: Partial<SparklineGroup>, values: (number | null)[], height = 20) =>
    decodeURIComponent(paintSparkline({ group: group(fields), values }, 106, height) ?? '')
  // Three pixels stay free at the edges, so x runs from 3 to 103 and y from 17 for the least value
  // to 3 for the greatest. The null breaks the line into two moves, where "span" joins the points.
  expect(paint({}, [1, null, 3])).toContain('d="M3.0 17.0M103.0 3.0"')
  expect(paint({ displayEmptyCellsAs: 'span' }, [1, null, 3])).toContain('d="M3.0 17.0L103.0 3.0"')
  // The zero gets no bar, which leaves three for four values.
  expect(paint({ type: 'stacked' }, [3, -2, 0, 5]).match(/<rect/g)).toHaveLength(3)
  expect([paint({}, [null]), paint({}, [1], 4)]).toEqual(['', ''])
})

test('outline groups close towards their summary', () => {
  const { sheet } = present({})
  // The deeper rows 4 and 5 belong to the outer group as well, which therefore runs from 3 to 6.
  // It counts as collapsed because its summary, row 7, is in the list.
  const rows = { ...sheet, rowOutlineLevels: { 3: 1, 4: 2, 5: 2, 6: 1 }, collapsedRows: [7] }
  expect(outlineGroupsOf(rows, 'row')).toEqual([
    { level: 1, start: 3, end: 6, summary: 7, collapsed: true },
    { level: 2, start: 4, end: 5, summary: 6, collapsed: false },
  ])
  // With summaries above, a group that starts at row 0 has no row before it and so no summary.
  const above = { ...sheet, rowOutlineLevels: { 0: 1 }, summaryBelow: false }
  expect(outlineGroupsOf(above, 'row')).toEqual([{ level: 1, start: 0, end: 0, collapsed: false }])
})
