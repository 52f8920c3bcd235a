/*
 * Checks the steps of printing without mounting the editor: how a sheet is cut into pages, how
 * header and footer codes become text, which cells of a file are drawn after others, and which
 * rows are presented at all. Page layout runs on made-up axes with round sizes, so that expected
 * pages can be worked out by hand. The test of repeated cells hands several parts to one `draw`,
 * whose memory grows with each call, so their order matters.
 */
import { expect, test, vi } from 'vitest'
import { effectScope, ref } from 'vue'
import { type CellRecord, type ChartRecord, createWorksheetState, type WorksheetState } from '../../session'
import { CellPresentation, createAxisLayout } from '../../session/render'
import { cellRecords, sessionOf } from '../../session/session.fixture'
import { bindWorkbook } from '../workbook-binding.fixture'
import { pageNoteCodes, readPageNote } from './page-notes'
import { layOutPages } from './print-pages'
import { preparePrintedSheet } from './printed-sheet'
import { createCellModels } from './repeated-cells'

const axis = (count: number, defaultSize: number) =>
  createAxisLayout({ count, defaultSize, sizes: {}, toPixels: (size) => size, hidden: [[5]] })
/** Letter with these margins has room for 600 × 900 pixels: 6 columns and 45 rows. */
const pageMargins = { left: 1.125, right: 1.125, top: 0.8125, bottom: 0.8125 }
/**
 * The used area ends at J100, which makes 10 columns and 100 rows, more than one page holds either
 * way.
 */
const inUse = { cells: cellRecords({ B2: 'first', J100: 'last' }) }

const chartOf = (width: number, height: number): ChartRecord => ({
  id: 'chart',
  name: 'Chart',
  type: 'column',
  series: [],
  anchor: { row: 0, column: 0, width, height },
})

/**
 * Pages read as rows, columns and, after a plus, the first title row, all counted from 0 with both
 * ends included. `0-45` holds 45 visible rows, as index 5 is hidden. With titles, `46-85` has only
 * 40 rows: 800 pixels and 100 for the five title rows fill the 900. Fitting ten columns, nine of
 * them visible, takes 600 / 900, cut to 0.66; a page then has room for 900 / 0.66 = 1363 pixels,
 * or 68 rows. Row breaks still count when only the width is fitted, but not when the height is
 * too.
 */
const cases: readonly [what: string, settings: Partial<WorksheetState>, scale: number, pages: readonly string[]][] = [
  ['nothing', { cells: {} }, 1, []],
  // Row and column 6 are hidden.
  ['all in use', inUse, 1, ['0-45 0-6', '46-90 0-6', '91-99 0-6', '0-45 7-9', '46-90 7-9', '91-99 7-9']],
  ['a text that ends before the margin', { cells: cellRecords({ A1: 'x'.repeat(60) }) }, 1, ['0-0 0-0']],
  ['a text that goes on behind the margin', { cells: cellRecords({ A1: 'x'.repeat(61) }) }, 1, ['0-0 0-6', '0-0 7-7']],
  ['a long text before another one', { cells: cellRecords({ A1: 'x'.repeat(99), B1: 'y' }) }, 1, ['0-0 0-1']],
  ['an area', { ...inUse, printArea: ['$A$1:$B$3', '$D$1'] }, 1, ['0-2 0-1', '0-0 3-3']],
  ['whole columns', { ...inUse, printArea: ['A1:B1048576', 'D1:D1048576'] }, 1, ['0-1 0-1']],
  ['a chart whose empty edge hangs over', { cells: {}, charts: [chartOf(606, 906)] }, 1, ['0-45 0-6']],
  ['a chart that hangs over', { cells: {}, charts: [chartOf(620, 900)] }, 1, ['0-45 0-6', '0-45 7-7']],
  [
    'breaks',
    { ...inUse, printArea: ['A1:C9'], rowPageBreaks: [3], columnPageBreaks: [0] },
    1,
    ['0-3 0-0', '4-8 0-0', '0-3 1-2', '4-8 1-2'],
  ],
  [
    'titles',
    { ...inUse, printArea: ['A1:A100'], printTitleRows: '$1:$5' },
    1,
    ['0-45 0-0', '46-85 0-0 +0', '86-99 0-0 +0'],
  ],
  ['a scale', { ...inUse, pageSetup: { scale: 50 } }, 0.5, ['0-90 0-9', '91-99 0-9']],
  [
    'one page in width',
    { ...inUse, pageSetup: { fitToWidth: 1 }, rowPageBreaks: [3], columnPageBreaks: [0] },
    0.66,
    ['0-3 0-9', '4-72 0-9', '73-99 0-9'],
  ],
  [
    'one page in width and two in height',
    { ...inUse, pageSetup: { fitToWidth: 1, fitToHeight: 2 }, rowPageBreaks: [3] },
    0.66,
    ['0-68 0-9', '69-99 0-9'],
  ],
  [
    'broad paper',
    { ...inUse, pageSetup: { orientation: 'landscape' }, printArea: ['A1:J9'] },
    1,
    ['0-8 0-8', '0-8 9-9'],
  ],
]

test.each(cases)('pages for %s', (_what, settings, scale, pages) => {
  const sheet = { ...createWorksheetState('Sheet1'), pageMargins, ...settings }
  // Ten pixels a letter: 60 letters end exactly at the 600 pixels of a page, and the 61st needs
  // another column.
  const reachOf = ({ value }: CellRecord) => (typeof value === 'string' ? 10 * value.length : 0)
  const layout = layOutPages(sheet, axis(1000, 20), axis(50, 100), reachOf)
  expect(layout.scale).toBe(scale)
  expect(
    layout.pages.map(
      ({ rows, columns, titleRows }) =>
        `${rows.start}-${rows.end} ${columns.start}-${columns.end}${titleRows ? ` +${titleRows.start}` : ''}`,
    ),
  ).toEqual(pages)
})

// Text before any section code goes to the center, section letters count in either case, and `&&`
// stands for one ampersand. Codes for font, size, color and bold leave nothing in the text.
test.each([
  ['Plan', { left: '', center: 'Plan', right: '' }],
  ['&L&"Arial,Bold"&14&A&CR && D&R&P of &N', { left: 'Costs', center: 'R & D', right: '2 of 9' }],
  ['&l&F &D&R&K00FF00&Bdone', { left: 'a.xlsx today', center: '', right: 'done' }],
])('the note %s', (codes, note) => {
  const facts = { page: 2, pages: 9, sheet: 'Costs', file: 'a.xlsx', date: 'today', time: 'now' }
  expect(readPageNote(codes, facts)).toEqual(note)
})

test('first and even pages have notes of their own where the sheet says so', () => {
  const notes = { oddHeader: 'odd', evenHeader: 'even', firstHeader: 'first' }
  const codes = (settings: object) => [1, 2, 3].map((page) => pageNoteCodes({ ...notes, ...settings }, 'Header', page))
  // Notes for first and even pages may be there without being used: until the settings ask for
  // them, the odd one stands on all pages.
  expect(codes({})).toEqual(['odd', 'odd', 'odd'])
  expect(codes({ differentFirst: true, differentOddEven: true })).toEqual(['first', 'even', 'odd'])
})

test('a file draws one cell of those that look alike in a column, and knows the texts of the others', () => {
  // Column A is aligned to the start and column B to the end, which the copies must report as
  // their `side`.
  const cell = (row: number, column: number, text: string, more: object = {}) => ({
    row,
    column,
    text,
    address: `${'AB'[column]}${row + 1}`,
    className: 'qrn-kit-xlsx-cell',
    box: `left:${column * 9}px;justify-content:${column ? 'flex-end' : 'flex-start'};`,
    ...more,
  })
  // Two cells can't be copies: the Hebrew letter in A3 isn't plain text, and B5 has a `value`
  // style of its own.
  const rows = ['one', 'two', 'ש', 'four', 'five', 'six'].map((text, row) => ({
    row,
    top: row * 20,
    height: 20,
    hasTallCells: false,
    cells: [cell(row, 0, text), cell(row, 1, String(row), row === 4 ? { value: 'rotate:9deg' } : {})],
  }))
  const draw = createCellModels()
  const columnSpan = { start: 0, end: 1 }
  const first = draw(rows, { columnSpan, rowSpan: { start: 0, end: 5 } }, { x: 0, y: 0 })
  // Rows 1 and 6 lie at the edges and so look different from those between. Row 2 gives the models
  // for rows 3 to 5, where only A3 and B5 are still drawn as cells.
  expect(first.rows.map(({ cells }) => cells.length)).toEqual([2, 2, 1, 0, 1, 2])
  expect([...first.models.keys()]).toEqual(['A1', 'B1', 'A2', 'B2', 'A6', 'B6'])
  // Row 4 has its top at 60 and its models in row 2 at 20, hence 40 down.
  expect(first.copies.get(60)).toEqual([
    [
      { of: first.models.get('A2'), text: 'four', down: 40, side: 'start' },
      { of: first.models.get('B2'), text: '3', down: 40, side: 'end' },
    ],
  ])
  // The next page only draws what isn't known by then.
  const next = draw(rows, { columnSpan, rowSpan: { start: 0, end: 5 } }, { x: 0, y: 5 })
  // Six rows become five, as the first two have no cells left and join into one. Both lines of
  // copies are then found under the top of the first, each 5 down, because this part stands 5
  // pixels lower than the one with the models.
  expect(next.rows.map(({ cells }) => cells.length)).toEqual([0, 1, 0, 1, 0])
  expect(next.copies.get(0)?.map((line) => line.map(({ text, down }) => `${text} ${down}`))).toEqual([
    ['one 5', '0 5'],
    ['two 5', '1 5'],
  ])
  // Repeated rows are drawn again at another place, where cells below them don't belong.
  const titles = draw(rows.slice(1, 2), { columnSpan, rowSpan: { start: 1, end: 1 } }, { x: 0, y: -20 })
  // A row that is both first and last of its part matches no look known so far, so A2 becomes a
  // model again under a new name.
  expect(titles.models.get('A2')).toBeTruthy()
  expect(titles.models.get('A2')).not.toBe(first.models.get('A2'))
  // Of rows above the page only merged cells reach into it: nothing can be drawn after the others.
  const below = draw(rows.slice(0, 3), { columnSpan, rowSpan: { start: 1, end: 2 } }, { x: 9, y: -20 })
  // The other `x` makes all looks new. A1 and B1 lie above the span and are dropped, and A3 is
  // drawn but can't be a model.
  expect([...below.models.keys()]).toEqual(['A2', 'B2', 'B3'])
})

test('rows that a filter hides between two printed ones cost nothing', async () => {
  // The scope owns the reactive effects of the binding, so that stopping it at the end clears them
  // away.
  const scope = effectScope()
  const workbook = scope.run(() => bindWorkbook())!
  const session = sessionOf({ A1: 'Shop', A2: 'Whitby', A3: 'Kendal', A4: 'Whitby', A5: 'Kendal', A6: 'Whitby' })
  const criteria = { values: ['Whitby'] }
  session.apply({ actions: [{ type: 'filter.apply', sheet: 'sheet-1', range: 'A1:A6', column: 0, criteria }] })
  await workbook.open(session)
  // Spying on the prototype catches the presentation that is created inside `preparePrintedSheet`.
  const present = vi.spyOn(CellPresentation.prototype, 'row')
  // Only these two fields of the view are read there.
  const view = { viewSizes: ref(new Map()), showFormulas: ref(false) } as never
  const printed = preparePrintedSheet(workbook, view, workbook.sheet.value)
  expect(printed.rowsOf({ start: 0, end: 5 }).map(({ row }) => row)).toEqual([0, 1, 3, 5])
  // Six rows were asked for, but the two with Kendal have no height and are sorted out before they
  // are presented.
  expect(present).toHaveBeenCalledTimes(4)
  present.mockRestore()
  scope.stop()
})
