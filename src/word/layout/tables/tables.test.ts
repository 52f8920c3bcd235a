/*
 * Checks the layout of tables from column widths to page breaks, with numbers small enough to
 * verify by hand. Most tests build a table from the two fixtures below and hand it to one layout
 * function, so a failure points at that step: sharing widths, resolving the geometry, borders,
 * floating, splitting or revisions. Lengths go in as CSS strings and mostly come out as pixels, at
 * 96 pixels to 72 points, so 90pt is 120 pixels. Where words are measured, the tests mostly
 * compare widths with each other or with a bound, as the exact numbers depend on the font.
 */
import { expect, test } from 'vitest'
import type { CellBorders, TableBlock, TableCell, WordSection } from '@/word/model'
import { withLayoutSettings } from '../settings'
import { cssColorToHex, parseCssBorder, resolveTableBorders } from './borders'
import { cellMarginPx } from './cell-margins'
import { tableColumnWidths } from './column-widths'
import { distributeByContentBounds, fitWidthsToMinimums } from './fit-widths'
import { floatingTable } from './floating-table'
import { columnsWithWords, resolveTableGeometry } from './geometry'
import { projectTableRevisions } from './revisions-projection'
import { tableHeight } from './row-heights'
import { splitTable } from './split-table'

/**
 * Its one paragraph is empty, so by default no words influence a width. Blocks given in `more`
 * replace that paragraph rather than join it.
 */
const cell = (id: string, more: Partial<TableCell> = {}): TableCell => ({
  id,
  blocks: [{ id: `${id}p`, type: 'paragraph', children: [], format: {} }],
  ...more,
})
/**
 * One row with a cell for each column, named c0, c1 and so on. An undefined width leaves the
 * column without one. Rows given in `more` replace the default row, and widths are fixed unless a
 * test asks otherwise.
 */
const tableOf = (columns: readonly (string | undefined)[], more: Partial<TableBlock> = {}): TableBlock => ({
  id: 'table',
  type: 'table',
  columns: columns.map((width) => (width === undefined ? {} : { width })),
  rows: [{ id: 'row', cells: columns.map((_, index) => cell(`c${index}`)) }],
  autoFit: 'fixed',
  ...more,
})

test('columns share what room there is', () => {
  // The minimums take 100 of 250. The 150 left over are shared in the ratio of what each column
  // can still grow, 100 to 200, which adds 50 and 100.
  expect(
    distributeByContentBounds(
      [
        { min: 50, max: 150 },
        { min: 50, max: 250 },
      ],
      250,
    ),
  ).toEqual([100, 150])
  // The room exceeds both maximums together, 200, so these are scaled by 300 / 200: 50 becomes 75
  // and 150 becomes 225.
  expect(
    distributeByContentBounds(
      [
        { min: 10, max: 50 },
        { min: 10, max: 150 },
      ],
      300,
    ),
  ).toEqual([75, 225])
  // The first column needs 150, and the other two share the remaining 150 evenly. In the next case
  // the minimums add up to exactly 300, so each column gets just its minimum.
  expect(fitWidthsToMinimums([100, 100, 100], [150, 50, 50], 300)).toEqual([150, 75, 75])
  expect(fitWidthsToMinimums([100, 100, 100], [160, 90, 50], 300)).toEqual([160, 90, 50])
})

test.each([
  [['100px', '100px', undefined], 300, [100, 100, 100]],
  [['100px', '100px', undefined], 150, [60, 60, 30]],
  [[undefined, undefined], 300, [150, 150]],
  [['50%', '25%'], 300, [200, 100]],
])('a grid of %j in %d pixels', (columns, width, expected) => {
  // The widths always fill the room in these cases. Percentages that add up to less than 100 keep
  // their ratio: 50% and 25% become 200 and 100 of 300.
  expect(tableColumnWidths(tableOf(columns), width)).toEqual(expected)
})

test('the line below a cell leaves room for the tails of Arabic letters', () => {
  // Text of 15pt is 20 pixels high. The 4 pixels for the Arabic word are a least margin, not an
  // addition: a padding of 6pt is 8 pixels already and stays 8.
  const marginOf = (text: string, more: Partial<TableBlock> = {}) => {
    const children = [{ id: 't', type: 'text', text, format: { fontSizePt: 15 } }] as const
    const own = cell('c', { blocks: [{ id: 'p', type: 'paragraph', children, format: {} }] })
    return cellMarginPx(own, tableOf(['90pt'], more), 'bottom')
  }
  expect([marginOf('day'), marginOf('يوم'), marginOf('يوم', { cellPaddingPt: 6 })]).toEqual([0, 4, 8])
})

test('a table is as wide as it says, or as its grid', () => {
  // The default mode is 15; only the case with cell padding passes 14. There the half is taken of
  // 600 plus a padding of 7.2 pixels on both sides: 614.4 / 2 = 307.2.
  const widthOf = (more: Partial<TableBlock>, mode = 15) =>
    withLayoutSettings(
      { compatibilityMode: mode },
      () => resolveTableGeometry(tableOf(['90pt', '60pt'], more), 600).tableWidth,
    )
  expect(widthOf({})).toBe(200)
  expect(widthOf({ width: '225pt' })).toBe(300)
  expect(widthOf({ width: '50%', autoFit: 'window' })).toBe(300)
  // The outer cells of older documents reach into the margins.
  expect(widthOf({ width: '50%', autoFit: 'window', cellPaddingPt: 5.4 }, 14)).toBeCloseTo(307.2)
  // A spacing of 2px counts on both sides of a cell, so gaps are 4 pixels wide. Three columns have
  // four gaps, outer ones included: 400 - 16 leaves 384, shared 2 : 1 : 1.
  const style = { 'border-collapse': 'separate', 'border-spacing': '2px' }
  const apart = { ...tableOf(['200px', '100px', '100px']), autoFit: 'fixed' as const, style }
  const widths = { columnWidths: [192, 96, 96], tableWidth: 400, horizontalGapPx: 4 }
  expect(resolveTableGeometry(apart, 600)).toMatchObject(widths)
})

test('columns that nobody asked for a width take what their words need, whatever the grid says', () => {
  const words = (id: string, text: string) =>
    cell(id, {
      blocks: [{ id: `${id}p`, type: 'paragraph', children: [{ id, type: 'text', text, format: {} }], format: {} }],
    })
  const rows = [{ id: 'row', cells: [words('a', 'No'), words('b', 'Responsibilities')] }]
  const widths = (columns: string[]) =>
    resolveTableGeometry(tableOf(columns, { autoFit: 'content', rows }), 600).columnWidths
  // Neither cell has a width of its own, so two different grids must lead to the same columns.
  expect(widths(['300pt', '50pt'])).toEqual(widths(['50pt', '50pt']))
  expect(widths(['300pt', '50pt'])[1]).toBeGreaterThan(80)

  const long = [
    { id: 'long', cells: [words('a', 'Rest time'), words('b', 'How long the oven waits between two. '.repeat(9))] },
  ]
  const whole = tableOf([undefined, undefined], { autoFit: 'window', width: '100%', rows: long })
  // The table has to fill all 600 pixels, yet the short column stays below 100 and the long text
  // takes the rest.
  const [short, rest] = resolveTableGeometry(whole, 600).columnWidths
  expect([short! < 100, short! + rest!]).toEqual([true, 600])
  // No short value is broken for the sake of a long text.
  const alone = tableOf([undefined], { autoFit: 'content', rows: [{ id: 'short', cells: [long[0]!.cells[0]!] }] })
  expect(short).toBeGreaterThanOrEqual(resolveTableGeometry(alone, 600).tableWidth)

  // But long names are, so that the sentences beside them can be read. A single long word stays whole.
  const besideText = (name: string) => {
    // Two columns hold the same name and the third holds the sentences. A name with dots can be
    // broken, which leaves the text a third of 600; one without break points keeps its width and
    // squeezes the text below 150.
    const named = [{ id: 'named', cells: [words('a', name), words('b', name), long[0]!.cells[1]!] }]
    const table = tableOf([undefined, undefined, undefined], { autoFit: 'window', width: '100%', rows: named })
    return resolveTableGeometry(table, 600).columnWidths[2]!
  }
  expect(besideText('oven.chamber.maximum.temperature.celsius')).toBe(200)
  expect(besideText('ovenchambermaximumtemperaturesincelsius')).toBeLessThan(150)
})

test('tables grow for their longest words as far as the text reaches, and short words stay whole', () => {
  const words = (id: string, text: string) =>
    cell(id, {
      width: '50pt',
      blocks: [{ id: `${id}p`, type: 'paragraph', children: [{ id, type: 'text', text, format: {} }], format: {} }],
    })
  // Each cell asks for 50pt, about 67 pixels. With `content`, a longer word widens its column
  // until the table reaches 600, and the column of the short word keeps its width. With `fixed`,
  // the word changes nothing.
  const widths = (long: string, autoFit: 'content' | 'fixed' = 'content') => {
    const rows = [{ id: 'row', cells: [words('a', 'Since'), words('b', long)] }]
    return resolveTableGeometry(tableOf(['50pt', '50pt'], { autoFit, rows }), 600).columnWidths.map(Math.round)
  }
  const [since, long] = widths('Responsibilities'.repeat(2))
  expect(since! + long!).toBeGreaterThan(200)
  expect(widths('Responsibilities'.repeat(9))).toEqual([since, 600 - since!])
  expect(widths('Responsibilities', 'fixed')).toEqual([67, 67])
})

test('columns that are dragged stand where they are put, in a table that says no width, too', () => {
  expect(columnsWithWords(tableOf(['90pt', '60pt'], { autoFit: 'content' }), [40, 110], [])).toEqual([40, 110])
})

test('borders in CSS', () => {
  // A pixel is 0.75pt, and colors lose their # and become upper case. A hidden border is a known
  // one of style none, while a style that isn't supported gives undefined, just as no border does.
  expect(parseCssBorder('1px solid #0a0B0c')).toEqual({ style: 'single', widthPt: 0.75, color: '0A0B0C' })
  expect([parseCssBorder('hidden'), parseCssBorder('1px groove'), parseCssBorder(undefined)]).toEqual([
    { style: 'none' },
    undefined,
    undefined,
  ])
  // Channels above 255 are cut to FF, and 5 is padded to 05. A color is also found within a whole
  // border, whatever its case; a negative channel gives nothing.
  expect([cssColorToHex('rgb(300, 5, 16)'), cssColorToHex('1px solid White'), cssColorToHex('rgb(-1, 0, 0)')]).toEqual([
    'FF0510',
    'FFFFFF',
    undefined,
  ])
})

test('cells on one line share its widest border, unless one of them hides it', () => {
  const line = { style: 'single', widthPt: 0.75 }
  const table = (left: CellBorders, right: Partial<TableCell>) => ({
    ...tableOf(['50pt', '50pt']),
    rows: [{ id: 'row', cells: [cell('a', { borders: left }), cell('b', right)] }],
  })
  // Reads the left border of the second cell, which is the line it shares with the right border of
  // the first. 0.75pt makes 1 pixel; `hidden` on either side must win over that width.
  const between = (right: Partial<TableCell>) =>
    resolveTableBorders(table({ right: line }, right)).columnBorders!.get('b')!.left
  expect([between({}), between({ style: { 'border-left': 'hidden' } })]).toEqual([1, 0])
})

test.each([
  ['10px', 'left', 10, 110],
  ['460px', 'right', 40, 140],
])('text goes on beside a table %s from the margin', (x, side, offset, width) => {
  // The text takes the wider side. At 10px the table stands left, and the text is kept out of 10 +
  // 100 pixels. At 460px it ends at 560 of 600, which leaves 40 on the right, so 40 + 100 are
  // excluded there.
  const table = tableOf(['100px'], { position: { horizontalAnchor: 'margin', x } })
  const section = { pageSize: { width: 800, height: 1000 }, pageMargins: { left: 100, right: 100 } } as WordSection
  expect(floatingTable(table, { width: 100, height: 50 }, { left: 0, width: 600 }, section)).toMatchObject({
    piece: { __layoutPageTableFloatSide: side, __layoutPageTableFloatOffsetPx: offset },
    exclusion: { side, width },
  })
})

test('the text of a cell makes way for a picture of the paragraph above, which goes on with that where a page ends', () => {
  const context = { styles: [], view: 'final' } as const
  const size = { widthPx: 300, heightPx: 120 }
  const picture = { id: 'picture', type: 'inlinePicture', src: '', wrap: 'square', ...size } as const
  const text = (id: string, words: string) =>
    ({
      id,
      type: 'paragraph',
      children: [{ id: `${id}t`, type: 'text', text: words, format: {} }],
      format: {},
    }) as const
  const [head, long] = [text('head', 'Head'), text('long', 'In the garden we eat together. '.repeat(12))]
  const withPicture = { ...head, children: [picture, ...head.children] }
  const table = (blocks: TableCell['blocks']) =>
    tableOf(['400px'], { rows: [{ id: 'row', cells: [cell('c', { blocks })] }] })
  const heightOf = (blocks: TableCell['blocks']) => tableHeight(table(blocks), 400, context)
  // Beside the picture only 100 of 400 pixels are left for the long text, which then needs more
  // lines.
  expect(heightOf([withPicture, long])).toBeGreaterThan(heightOf([head, long]) + 60)

  const parts = splitTable(table([head, withPicture, long]), 100, 400, context, false)
  // The paragraph with the picture has the id `head` as well, so that id in the tail stands for
  // the picture's paragraph. The picture is 120 high and can't end within 100, so the cut falls
  // before its whole paragraph.
  const idsOf = (part: TableBlock | undefined) => part?.rows[0]!.cells[0]!.blocks.map(({ id }) => id)
  expect([idsOf(parts?.head), idsOf(parts?.tail)]).toEqual([['head'], ['head', 'long']])
})

test('the rest of a merged cell stays in its column on the next page', () => {
  // Rows that may not break force the cut between them: one row of 60 fits into 80, two don't.
  const rowOf = (id: string, ...cells: TableCell[]) => ({ id, height: '60px', allowBreakAcrossPages: false, cells })
  const rows = [
    rowOf('top', cell('a'), cell('merged', { rowSpan: 2 }), cell('b')),
    rowOf('below', cell('c'), cell('d')),
  ]
  const context = { styles: [], view: 'final' } as const
  const parts = splitTable(tableOf(['90pt', '90pt', '90pt'], { rows }), 80, 400, context)
  // The merged cell began in the row above but has to stand between c and d, or each cell after it
  // would move one column to the left.
  expect(parts?.tail.rows[0]!.cells.map(({ id }) => id)).toEqual(['c', 'merged', 'd'])
})

test.each([
  ['insert', 'markup', ['30pt', '60pt', '90pt']],
  ['insert', 'original', ['45pt', '135pt']],
  ['delete', 'final', ['30pt', '90pt']],
] as const)('a column with a pending %s in the view "%s"', (type, view, widths) => {
  // The columns add up to 180pt. Without the inserted column, the original view scales 30 and 90
  // by 1.5 to keep that sum; the final view drops the deleted column and leaves the others as they
  // are.
  const table = tableOf(['30pt', '60pt', '90pt'])
  const cells = table.rows[0]!.cells.map((one, at) => (at === 1 ? { ...one, revision: { id: 'r', type } } : one))
  const { columns, rows } = projectTableRevisions({ ...table, rows: [{ id: 'row', cells }] }, [], view)
  expect(columns?.map(({ width }) => width)).toEqual(widths)
  expect(rows[0]!.cells).toHaveLength(widths.length)
})
