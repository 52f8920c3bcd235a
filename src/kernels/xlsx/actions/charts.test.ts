/*
 * Checks that charts, and the shapes beside them, follow the cells they draw and come back the
 * same from a saved file. The tests build a workbook from a record of cells, run actions on it
 * through change, and read the outcome from introduce().model, where series says which cells are
 * drawn and look says how. Many then pass the workbook through save and OpenWorkbook.open and
 * repeat the same expectations, so that the model and the file can't drift apart. The tests share
 * no workbook. Within a test the order counts, since rows and columns that move also move the
 * references that later steps name.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage, PackageEditor } from '@/ooxml'
import { fromBack, isChart, type WorksheetState } from '@/spreadsheet/session/model'
import { OpenWorkbook } from '../open-workbook'
import { query } from '../query'
import { change, CLOCK, workbookOf } from '../workbook.fixture'

const sheet = 'sheet-1'

// The starting chart, A1:C3, has two series, from columns B and C, with column A as categories.
// A1:D3 adds column D and gives 3, A1:B3 leaves only column B, without categories column A counts
// as a series itself, and in rows the series are rows 2 and 3.
test.each([
  ['another series', { sourceRange: 'A1:D3' }, 3],
  ['fewer series', { sourceRange: 'A1:B3' }, 1],
  ['the categories as a series', { firstColumnAsCategories: false }, 3],
  ['its series in rows', { seriesIn: 'rows' as const }, 2],
])('a chart that gets %s is drawn with all of them', (_, patch, count) => {
  const workbook = workbookOf({
    A1: 'x',
    B1: 'a',
    C1: 'b',
    D1: 'c',
    A2: 'p',
    B2: 1,
    C2: 2,
    D2: 3,
    A3: 'q',
    B3: 4,
    C3: 5,
    D3: 6,
  })
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C3' })
  const chartOf = () => workbook.introduce().model.worksheets[0]!.charts[0]!
  const before = chartOf()
  change(workbook, { type: 'chart.update', sheet, chart: before.id, patch })
  const { series, look } = chartOf()
  expect([series.length, look!.series.length]).toEqual([count, count])
  expect(look!.series[0]).toEqual(before.look!.series[0])
})

test.each(['column', 'line', 'scatter', 'pie'])(
  'a %s chart from a file takes other colours, and keeps the rest of its look',
  (type) => {
    const made = workbookOf({ A1: 'x', B1: 'a', C1: 'b', A2: 1, B2: 1, C2: 2, A3: 2, B3: 4, C3: 5 })
    const style = { background: '#FFFFEE', palette: ['#111111', '#222222'] }
    change(made, { type: 'chart.create', sheet, range: 'A1:C3', options: { type, style } })
    // The list is complete before the loop starts, so the opened copy still has the first palette
    // when its turn comes, although the first round has changed made by then.
    for (const workbook of [made, OpenWorkbook.open(made.save(), CLOCK)]) {
      const chartOf = (one = workbook) => one.introduce().model.worksheets[0]!.charts[0]!
      change(workbook, {
        type: 'chart.update',
        sheet: workbook.introduce().model.worksheets[0]!.id,
        chart: chartOf().id,
        patch: { style: { palette: ['#FF0000', '#00FF00'] } },
      })
      const { style: ground, series, look } = chartOf(OpenWorkbook.open(workbook.save(), CLOCK))
      // A pie colours the points of its first series, so its palette shows in pointColors. The
      // other types give each series one colour.
      const colors = type === 'pie' ? Object.values(series[0]!.pointColors!) : look!.series.map(({ color }) => color)
      expect([ground?.background, ...colors.slice(0, 2)]).toEqual(['#FFFFEE', '#FF0000', '#00FF00'])
    }
  },
)

test('a new combined chart has columns and a line, and so has one that a chart of a file becomes', () => {
  const made = workbookOf({ A1: 'x', B1: 'a', C1: 'b', A2: 'p', B2: 1, C2: 2, A3: 'q', B3: 4, C3: 5 })
  const create = (type: string) => change(made, { type: 'chart.create', sheet, range: 'A1:C3', options: { type } })
  // The order matters: the chart at index 1 below is the area chart, and the one at index 0 is a
  // combo from the start.
  create('combo')
  create('area')
  const workbook = OpenWorkbook.open(made.save(), CLOCK)
  const chartsOf = (one = workbook) => one.introduce().model.worksheets[0]!.charts
  change(workbook, { type: 'chart.update', sheet, chart: chartsOf()[1]!.id, patch: { type: 'combo' } })
  for (const one of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    const kinds = chartsOf(one).map(({ look }) => look!.series.map(({ chartType }) => chartType))
    expect(kinds).toEqual(Array(2).fill(['barChart', 'lineChart']))
  }
})

test('a bubble chart has its titles at the same axes when it is opened again', () => {
  const workbook = workbookOf({ A1: 'x', B1: 'y', C1: 'size', A2: 1, B2: 1, C2: 2, A3: 2, B3: 4, C3: 5 })
  const titles = { categoryAxisTitle: 'Price', valueAxisTitle: 'Sales' }
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C3', options: { type: 'bubble', ...titles } })
  // The file of a bubble chart holds two value axes and no category axis, so a reader that goes by
  // the kind of axis alone couldn't tell the titles apart.
  expect(OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets[0]!.charts[0]).toMatchObject(titles)
})

test('a series that comes to a chart whose first one has gone has a colour of its own, in the file, too', () => {
  const workbook = workbookOf({ B1: 'a', C1: 'b', D1: 'c', A2: 'p', B2: 1, C2: 2, D2: 3, A3: 'q', B3: 4, C3: 5, D3: 6 })
  const colorsOf = (one = workbook) =>
    one.introduce().model.worksheets[0]!.charts[0]!.look!.series.map(({ color }) => color)
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C3' })
  const [, second] = colorsOf()
  // Indexes count from 0, so this removes column B with the first series. The old columns C and D
  // become B and C.
  change(workbook, { type: 'column.delete', sheet, index: 1, count: 1 })
  const chart = workbook.introduce().model.worksheets[0]!.charts[0]!.id
  // The range now reaches the old column D, which brings a second series. By its place it would
  // get the second colour, but the remaining series still has that one.
  change(workbook, { type: 'chart.update', sheet, chart, patch: { sourceRange: 'A1:C3' } })
  const colors = colorsOf()
  expect(colors[0]).toBe(second)
  expect(colors[1]).not.toBe(second)
  expect(colorsOf(OpenWorkbook.open(workbook.save(), CLOCK))).toEqual(colors)
})

test.each([
  // Names in the first column, values in the third.
  ['A1:A3,C1:C3', 'columns', 'Sheet1!$A$2:$A$3', 'Sheet1!$C$2:$C$3', 'Sheet1!A1:A3,Sheet1!D1:D3'],
  // Names in the first row, values in the third.
  ['A1:C1;A3:C3', 'rows', 'Sheet1!$B$1:$C$1', 'Sheet1!$B$3:$C$3', 'Sheet1!A1:D1,Sheet1!A3:D3'],
] as const)('a chart takes separate ranges: %s', (range, seriesIn, categoriesSource, valuesSource, moved) => {
  const cells = { A1: 'x', B1: 'a', C1: 'b', A2: 'p', B2: 1, C2: 2, A3: 'q', B3: 4, C3: 5 }
  const workbook = workbookOf(cells)
  change(workbook, { type: 'chart.create', sheet, range })
  const chartOf = (one = workbook) => one.introduce().model.worksheets[0]!.charts[0]!
  // The action doesn't say where the series are. Ranges that share rows give series in columns,
  // ranges that share columns give series in rows.
  expect(chartOf()).toMatchObject({ seriesIn, series: [{ categoriesSource, valuesSource }] })
  expect(chartOf().series).toHaveLength(1)
  // The new column goes before C. A separate range C1:C3 moves to D1:D3, while A1:C1 has the new
  // column inside it and grows to A1:D1.
  change(workbook, { type: 'column.insert', sheet, index: 2, count: 1 })
  expect(chartOf().sourceRange).toBe(moved)
  expect(chartOf(OpenWorkbook.open(workbook.save(), CLOCK))).toMatchObject({ seriesIn, sourceRange: moved })
  // Three rows against two: names and values couldn't be paired, so the action is refused.
  const uneven = { type: 'chart.create', sheet, range: 'A1:A3,C1:C2' } as const
  expect(() => change(workbook, uneven)).toThrow('the same rows, or the same columns')
})

test.each([
  ['a column comes before its first numbers', { type: 'column.insert', index: 1 }, undefined, 'B1:D3'],
  ['its headings go', { type: 'row.delete', index: 0 }, 'Sheet1!A1:C2', 'B1:C2'],
] as const)('a chart names the cells that it draws after %s, and others can be chosen', (_, action, own, other) => {
  const workbook = workbookOf({ B1: 'May', C1: 'June', A2: 'Rent', B2: 1, C2: 2, A3: 'Power', B3: 4, C3: 5 })
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C3', options: { seriesIn: 'rows' } })
  const chartOf = (one = workbook) => one.introduce().model.worksheets[0]!.charts[0]!
  // A column before B parts the names in A from the values, now in C and D, so no single range
  // describes the chart and sourceRange is undefined. Without the heading row, the rest moves up
  // and A1:C2 describes it.
  change(workbook, { sheet, count: 1, ...action })
  expect(chartOf().sourceRange).toBe(own)
  expect(chartOf(OpenWorkbook.open(workbook.save(), CLOCK)).sourceRange).toBe(own)
  const { id: chart, series } = chartOf()
  change(workbook, { type: 'chart.update', sheet, chart, patch: { sourceRange: other } })
  expect(chartOf().series).not.toEqual(series)
})

test.each([
  // Name, town, day, amount, share.
  [['Ann', 'Porto', 'day', 120, 80], 'A,D:E', ['D', 'E']],
  // The first of two days names the amounts.
  [['day', 'day', 'Porto', 120], 'A,D', ['D']],
  [['Ann', 120, 'day'], 'A:B', ['B']],
  // Hours are values.
  [['Ann', 'Porto', 'hours', 80], 'A,C:D', ['C', 'D']],
  [['day', 'hours'], 'A:B', ['B']],
  // Nothing else to draw.
  [['Ann', 'day'], 'A:B', ['B']],
] as const)('a chart of a whole list %j draws its numbers', (entries, columns, drawn) => {
  // An entry that is a key here becomes a number with that format: 46058 shown as a day, or 0.25,
  // a quarter of a day, shown as hours. Both are plain numbers in the cell, so only the format
  // tells a date from an amount.
  const formats: Record<string, string> = { day: 'dd/mm/yyyy', hours: 'h:mm' }
  const cellOf = (entry: string | number) =>
    formats[entry] ? { value: entry === 'day' ? 46_058 : 0.25, style: { numberFormat: formats[entry] } } : entry
  // Gives the cells of one row. For the first case and row 2 these are A2 Ann, B2 Porto, C2 a day,
  // D2 120 and E2 80.
  const line = (row: number) => entries.map((entry, index) => [`${'ABCDE'[index]}${row}`, cellOf(entry)])
  const heads = entries.map((_, index) => [`${'ABCDE'[index]}1`, `Head ${index}`])
  const workbook = workbookOf(Object.fromEntries([...heads, ...[2, 3, 4, 5, 6].flatMap(line)]))
  const range = `A1:${'ABCDE'[entries.length - 1]}6`
  change(workbook, { type: 'table.create', sheet, range }, { type: 'chart.create', sheet, range })
  const check = (one: OpenWorkbook, last: number) => {
    const chart = one.introduce().model.worksheets[0]!.charts[0]!
    // 'A,D:E' becomes ['A'] and ['D', 'E']. A part without a second column ends where it starts,
    // which gives Sheet1!A1:A6,Sheet1!D1:E6 when last is 6.
    const areas = columns.split(',').map((part) => part.split(':'))
    expect(chart).toMatchObject({
      seriesIn: 'columns',
      sourceRange: areas.map(([first, end = first]) => `Sheet1!${first}1:${end}${last}`).join(','),
    })
    // The lists must be equally long, so a column that is drawn without being expected fails too.
    // Names come from column A, even where it holds a day.
    expect(chart.series).toMatchObject(
      drawn.map((column) => ({
        categoriesSource: `Sheet1!$A$2:$A$${last}`,
        valuesSource: `Sheet1!$${column}$2:$${column}$${last}`,
      })),
    )
  }
  check(workbook, 6)
  // The same when the range is chosen later.
  const { id } = workbook.introduce().model.worksheets[0]!.charts[0]!
  const choose = (sourceRange: string) => ({ type: 'chart.update', sheet, chart: id, patch: { sourceRange } }) as const
  // The small range comes in between so that the second choice really changes something and has to
  // pick the columns anew.
  change(workbook, choose('Sheet1!A1:B3'), choose(`Sheet1!${range}`))
  check(workbook, 6)
  check(OpenWorkbook.open(workbook.save(), CLOCK), 6)
  // A7 lies right below the table. The value counts as typed, so the table takes in row 7, and the
  // chart of the table follows.
  change(workbook, { type: 'cell.set', sheet, address: 'A7', cell: { value: 'Zoe' }, validateInput: true })
  check(workbook, 7)
})

test('a chart of a list takes in the row that comes right before the sum of the list', () => {
  const cells = {
    A1: 'x',
    B1: 'a',
    A2: 'p',
    B2: 1,
    A3: 'q',
    B3: 4,
    A4: 'all',
    B4: { formula: '=SUM(B2:B3)' },
    C2: 1,
    C3: 2,
  }
  const workbook = workbookOf(cells)
  change(workbook, { type: 'chart.create', sheet, range: 'A1:B3' }, { type: 'chart.create', sheet, range: 'B2:B2' })
  // Index 3 is row 4, the row of the sum, so the new row comes between the chart's last row and
  // the sum. No cell of the first chart's range moves, yet its range must grow to row 4.
  change(workbook, { type: 'row.insert', sheet, index: 3, count: 1 })
  const { charts } = workbook.introduce().model.worksheets[0]!
  expect(charts.map(({ series }) => series[0]!.valuesSource)).toEqual(['Sheet1!$B$2:$B$4', 'Sheet1!$B$2'])
  expect(charts[0]!.series[0]!.categoriesSource).toBe('Sheet1!$A$2:$A$4')
})

test.each([
  ['is still being filled', { A2: 'Plums', A3: 'Beans' }],
  ['has a number among its names', { A2: '12a', A3: '12b', A4: '13a', A5: 14 }],
])('a chart of a list that %s has names for all of it', (_, names) => {
  const workbook = workbookOf({ A1: 'Crop', B1: 'Kilos', B2: 31, B3: 12, D5: 'x', ...names })
  // Row 5 is part of the chosen range even where A5 and B5 are empty, as in the first case. In the
  // second case A5 holds the number 14 among texts, and column A must still give names, not become
  // a series.
  change(workbook, { type: 'chart.create', sheet, range: 'A1:B5' })
  const { series } = workbook.introduce().model.worksheets[0]!.charts[0]!
  expect(series).toMatchObject([{ name: 'Kilos', categoriesSource: 'Sheet1!$A$2:$A$5' }])
})

test('a sheet goes on beyond its charts', () => {
  const workbook = workbookOf({ A1: 'Month', B1: 'Costs', A2: 'May', B2: 1200 })
  change(workbook, { type: 'chart.create', sheet, range: 'A1:B2' })
  const { id, anchor } = workbook.introduce().model.worksheets[0]!.charts[0]!
  // The cells end at column B, so only the chart can make the sheet wider. Starting at column 24,
  // it has to reach over some ten more columns to get beyond 34.
  const patch = { anchor: { ...anchor, column: 24, width: 1120 } }
  change(workbook, { type: 'chart.update', sheet, chart: id, patch })
  expect(workbook.introduce().model.worksheets[0]!.columnCount).toBeGreaterThan(34)
})

test('the axes of a new chart name the formats of its cells in the file, which other programs go by', () => {
  const month = (value: number) => ({ value, style: { numberFormat: 'mmm-yy' } })
  const costs = { value: 1200, style: { numberFormat: '#,##0' } }
  const workbook = workbookOf({ A1: 'Month', B1: 'Costs', A2: month(46388), B2: costs, A3: month(46419), B3: costs })
  change(workbook, { type: 'chart.create', sheet, range: 'A1:B3' })
  const { look } = OpenWorkbook.open(workbook.save(), CLOCK).introduce().model.worksheets[0]!.charts[0]!
  // The category axis takes its format from column A and the value axis from column B. Both stay
  // linked to their source, so that the axes go on following the cells.
  expect(look!.axes).toMatchObject({
    category: { numberFormat: 'mmm-yy', numberFormatSourceLinked: true },
    value: { numberFormat: '#,##0', numberFormatSourceLinked: true },
  })
})

test('a chart goes on without the series whose cells are deleted, and the others keep their colours', () => {
  const rows = { A1: 'Costs', B1: 'May', C1: 'June', A2: 'Fuel', B2: 1, C2: 2, A3: 'Office', B3: 3, C3: 4, A4: 'Radio' }
  const made = workbookOf({ ...rows, B4: 5, C4: 6 }, { Overview: {} })
  const chartOf = (one: OpenWorkbook) => one.introduce().model.worksheets[1]!.charts[0]!
  const options = { seriesIn: 'rows', firstRowAsHeaders: true, firstColumnAsCategories: true } as const
  change(made, { type: 'chart.create', sheet: 'Overview', range: 'Sheet1!A1:C4', options })
  const colors = ['#111111', '#222222', '#333333']
  const series = chartOf(made).series.map((one, index) => ({ ...one, color: colors[index]! }))
  change(made, { type: 'chart.update', sheet: 'Overview', chart: chartOf(made).id, patch: { series } })
  const workbook = OpenWorkbook.open(made.save(), CLOCK)
  // Row 3, Office, goes with the second series. Radio moves up to row 3 and must bring along
  // #333333 instead of taking the colour of the second place.
  change(workbook, { type: 'row.delete', sheet, index: 2, count: 1 })
  for (const one of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    const chart = chartOf(one)
    expect(chart.series).toMatchObject([
      { valuesSource: 'Sheet1!$B$2:$C$2', color: '#111111' },
      { valuesSource: 'Sheet1!$B$3:$C$3', color: '#333333' },
    ])
    expect(chart.look!.series).toHaveLength(2)
  }
  // Rows 2 and 3 hold all that is left of the values. When no series would remain, the chart keeps
  // the ones it has instead of becoming empty.
  change(workbook, { type: 'row.delete', sheet, index: 1, count: 2 })
  expect(chartOf(workbook).series).toHaveLength(2)
  // One that was made just now has the colours of the theme.
  const fresh = workbookOf({ ...rows, B4: 5, C4: 6 }, { Overview: {} })
  change(fresh, { type: 'chart.create', sheet: 'Overview', range: 'Sheet1!A1:C4', options })
  const third = chartOf(fresh).look!.series[2]!.color
  change(fresh, { type: 'row.delete', sheet, index: 2, count: 1 })
  const shown = [fresh, OpenWorkbook.open(fresh.save(), CLOCK)].map((one) => chartOf(one).look!.series[1]!.color)
  // Expecting a string for the first entry keeps the test from passing with three undefined
  // colours.
  expect([third, ...shown]).toEqual([expect.any(String), third, third])
})

test('charts of a table draw the rows that are typed below it, those of some of its rows do not', () => {
  const workbook = workbookOf({ A1: 'Month', B1: 'Costs', A2: 'May', B2: 1, A3: 'June', B3: 4 }, { Other: {} })
  const chartOf = (sheetIndex: number) => workbook.introduce().model.worksheets[sheetIndex]!.charts[0]!
  change(
    workbook,
    { type: 'table.create', sheet, range: 'A1:B3' },
    { type: 'chart.create', sheet, range: 'A1:B3' },
    { type: 'chart.create', sheet: 'Other', range: 'Sheet1!A1:B2' },
  )
  change(workbook, { type: 'cell.set', sheet, address: 'A4', cell: { value: 'July' }, validateInput: true })
  expect(chartOf(0)).toMatchObject({
    sourceRange: 'Sheet1!A1:B4',
    series: [{ nameSource: 'Sheet1!$B$1', categoriesSource: 'Sheet1!$A$2:$A$4', valuesSource: 'Sheet1!$B$2:$B$4' }],
  })
  // The range of this chart stops before the table's last row, so it stands for the chosen rows
  // only. A single cell is written without a colon.
  expect(chartOf(1)).toMatchObject({ sourceRange: 'Sheet1!A1:B2', series: [{ valuesSource: 'Sheet1!$B$2' }] })
})

test('a new chart covers neither cells nor another chart unless it is asked to', () => {
  const workbook = workbookOf({ A1: 'x', B1: 'a', A2: 'p', B2: 1, E9: 'Somebody’s list', E30: 'Far below' })
  const create = { type: 'chart.create', sheet, range: 'A1:B2' } as const
  const asked = { ...create, options: { anchor: { row: 0, column: 3, width: 480, height: 288 } } }
  // The two plain charts have to find free room, each looking past what is there already. E9 is in
  // column 4, counting from 0, so the first one starts at column 6, and the second at 12, beside
  // the first.
  change(workbook, create, create, asked, asked)
  const { charts } = workbook.introduce().model.worksheets[0]!
  const size = { row: 0, width: 480, height: 288 }
  // The second chart that asks for the same anchor is shifted by 24 both ways, so it doesn't hide
  // the one below it completely.
  expect(charts.map(({ anchor }) => anchor)).toEqual([
    { ...size, column: 6 },
    { ...size, column: 12 },
    { ...size, column: 3 },
    { ...size, column: 3, offsetX: 24, offsetY: 24 },
  ])
})

test('columns that fill up to 100 %, and axes that run backwards, stay so in copies and after saving', () => {
  const workbook = workbookOf({ A1: 'x', B1: 'a', C1: 'b', A2: 'p', B2: 1, C2: 2 })
  const axes = { category: { orientation: 'maxMin' }, value: { crosses: 'max' } }
  const look = { type: 'barChart', grouping: 'percentStacked', axes, series: [] }
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C2', options: { stacked: true, look } })
  for (const one of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    expect(one.introduce().model.worksheets[0]!.charts[0]!.look).toMatchObject({ grouping: 'percentStacked', axes })
  }
})

test('a shape lies on the chart that was there before, and a later chart on both, also after saving', () => {
  const workbook = workbookOf({ A1: 1, A2: 2 })
  const chart = { type: 'chart.create', sheet, range: 'A1:A2' } as const
  change(workbook, chart, { type: 'drawing.shape.add', sheet }, chart)
  // The model keeps charts and drawings in two lists, so their order among each other can only be
  // seen after fromBack merges them. True stands for a chart, false for the shape.
  const kinds = ({ charts, drawings }: WorksheetState) => fromBack(charts, drawings).map(isChart)
  for (const one of [workbook, OpenWorkbook.open(workbook.save(), CLOCK)]) {
    expect(kinds(one.introduce().model.worksheets[0]!)).toEqual([true, false, true])
  }
})

test.each([
  ['columns and lines', ['barChart 1', 'lineChart 1', 'lineChart 2']],
  ['stock prices with volumes', ['barChart 1', 'stockChart 2', 'stockChart 2', 'stockChart 2', 'stockChart 2']],
])('a combined chart is made as one, and stays one in copies and after saving: %s', (_, parts) => {
  const workbook = workbookOf({
    A1: 'x',
    B1: 'a',
    C1: 'b',
    D1: 'c',
    E1: 'd',
    F1: 'e',
    A2: 'p',
    B2: 1,
    C2: 2,
    D2: 3,
    E2: 1,
    F2: 2,
  })
  // 'lineChart 2' stands for a line at the value axis 2: the last character is the axis, and all
  // before the space is the type.
  const series = parts.map((part) => ({ values: [], chartType: part.slice(0, -2), valueAxisId: part.slice(-1) }))
  const range = `A1:${'DEF'[parts.length - 3]}2`
  const look = { type: 'barChart', series }
  change(workbook, { type: 'chart.create', sheet, range, options: { type: 'combo', seriesIn: 'columns', look } })
  const charts = (one = workbook) => one.introduce().model.worksheets[0]!.charts
  // The copy is made from all that the model says of the chart except its id and name, which
  // belong to the first one.
  const { id: _id, name: _name, ...options } = charts()[0]!
  change(workbook, { type: 'chart.create', sheet, range, options })
  for (const chart of [...charts(), ...charts(OpenWorkbook.open(workbook.save(), CLOCK))]) {
    expect(chart.type).toBe('combo')
    const cells = ['$B$2', '$C$2', '$D$2', '$E$2', '$F$2'].slice(0, parts.length)
    expect(chart.series.map(({ valuesSource }) => valuesSource.replace(/.*!/, ''))).toEqual(cells)
    expect(chart.look!.series.map(({ chartType }) => chartType)).toEqual(series.map(({ chartType }) => chartType))
    expect(new Set(chart.look!.series.map(({ valueAxisId }) => valueAxisId)).size).toBe(2)
    expect(chart.look!.upDownBars !== undefined).toBe(parts.length === 5)
  }
})

test('a chart whose cells are deleted doesn’t draw what they held when the file was opened', () => {
  const own = workbookOf({ A1: 'x', B1: 'a', A2: 'p', B2: 1, A3: 'q', B3: 4 })
  change(own, { type: 'chart.create', sheet, range: 'A1:B3' })
  const workbook = OpenWorkbook.open(own.save(), CLOCK)
  const { id } = workbook.introduce().model.worksheets[0]!.charts[0]!
  // The saved chart was made when B2 and B3 held 1 and 4. B2 is changed and then both columns go,
  // so neither those values nor 1000 may come back as data.
  change(
    workbook,
    { type: 'cell.set', sheet, address: 'B2', cell: { value: 1000 } },
    { type: 'column.delete', sheet, index: 0, count: 2 },
  )
  expect(() => query(workbook, { type: 'chart.data', sheet, chart: id })).toThrow("can't be read")
})

test.each(['column', 'bar', 'line'])(
  'a series of a %s chart at a second axis is drawn, saved and taken back there',
  (type) => {
    const workbook = workbookOf({
      A1: 'x',
      B1: 'a',
      C1: 'b',
      D1: 'c',
      A2: 'p',
      B2: 1,
      C2: 200,
      D2: 3,
      A3: 'q',
      B3: 4,
      C3: 100,
      D3: 6,
    })
    change(workbook, { type: 'chart.create', sheet, range: 'A1:D3', options: { type, seriesIn: 'columns' } })
    const chartIn = (one: OpenWorkbook) => one.introduce().model.worksheets[0]!.charts[0]!
    const move = (one: OpenWorkbook, name: string, axis: 'primary' | 'secondary') => {
      const { id, series } = chartIn(one)
      const patch = { series: series.map((each) => (each.name === name ? { ...each, axis } : each)) }
      change(one, { type: 'chart.update', sheet, chart: id, patch })
    }
    const axes = (one: OpenWorkbook) => {
      const { series, look } = chartIn(one)
      const second = look!.axes!.secondaryValue?.id
      // For each name: the axis in the model, whether the look really has the series at the second
      // axis, and its cells. Going by names leaves the order of the series open.
      return Object.fromEntries(
        series.map(({ name, axis = 'primary', valuesSource }, place) => [
          name,
          [axis, second !== undefined && look!.series[place]!.valueAxisId === second, valuesSource.replace(/.*!/, '')],
        ]),
      )
    }
    // The first two parts of such an entry, for a series at the primary axis and for one at the
    // second axis.
    const [first, last] = [
      ['primary', false],
      ['secondary', true],
    ]
    const moved = { a: [...last, '$B$2:$B$3'], b: [...first, '$C$2:$C$3'], c: [...first, '$D$2:$D$3'] }
    move(workbook, 'a', 'secondary')
    expect(axes(workbook)).toEqual(moved)
    const again = OpenWorkbook.open(workbook.save(), CLOCK)
    expect(axes(again)).toEqual(moved)
    move(again, 'b', 'secondary')
    move(again, 'a', 'primary')
    const other = { ...moved, a: [...first, '$B$2:$B$3'], b: [...last, '$C$2:$C$3'] }
    expect(axes(again)).toEqual(other)
    const third = OpenWorkbook.open(again.save(), CLOCK)
    expect(axes(third)).toEqual(other)
    // By now b is the last series at the second axis, so the axis itself has to go from the file
    // as well.
    move(third, 'b', 'primary')
    expect(chartIn(OpenWorkbook.open(third.save(), CLOCK)).look!.axes!.secondaryValue).toBeUndefined()
  },
)

test('a series of points is refused a second axis, which the file couldn’t be saved with', () => {
  const workbook = workbookOf({ A1: 'x', B1: 'a', C1: 'b', A2: 1, B2: 1, C2: 2, A3: 2, B3: 4, C3: 5 })
  change(workbook, { type: 'chart.create', sheet, range: 'A1:C3', options: { type: 'scatter' } })
  const { id, series } = workbook.introduce().model.worksheets[0]!.charts[0]!
  const patch = { series: series.map((one, place) => ({ ...one, axis: place ? ('secondary' as const) : undefined })) }
  // Refused when the change is made, not only on saving, so the workbook isn't left in a state
  // that can't be saved.
  expect(() => change(workbook, { type: 'chart.update', sheet, chart: id, patch })).toThrow('no second axis')
})

test('a waterfall takes another title, legend and name into its file, and refuses what it would lose', () => {
  const made = workbookOf({ A1: 'x', B1: 'a', A2: 'p', B2: 1, A3: 'q', B3: 4 })
  const look = { type: 'waterfallChart', series: [{ values: [] }] }
  change(made, { type: 'chart.create', sheet, range: 'A1:B3', options: { title: 'Before', look } })
  const workbook = OpenWorkbook.open(made.save(), CLOCK)
  const chartOf = (one: OpenWorkbook) => one.introduce().model.worksheets[0]!.charts[0]!
  const { id: chart, title } = chartOf(workbook)
  expect(title).toBe('Before')
  const patch = { title: 'Costs', name: 'Costs of May', legend: { visible: true, position: 'bottom' } } as const
  change(workbook, { type: 'chart.update', sheet, chart, patch })
  const saved = OpenWorkbook.open(workbook.save(), CLOCK)
  // The title is in two places, on the chart and in its look, and both have to change.
  expect(chartOf(saved)).toMatchObject({ type: 'waterfall', ...patch, look: { title: 'Costs' } })
  expect(() => change(saved, { type: 'chart.update', sheet, chart, patch: { type: 'column' } })).toThrow(
    'its type stays',
  )
  change(saved, { type: 'chart.update', sheet, chart, patch: { title: '' } })
  expect(chartOf(saved).look!.title).toBeUndefined()
})

test('a chart without series names no workbook of its own, which other programs would miss', () => {
  const workbook = workbookOf({ A1: 'x', A2: 1 })
  change(workbook, { type: 'chart.create', sheet, range: 'A1:A2', options: { firstColumnAsCategories: true } })
  expect(workbook.introduce().model.worksheets[0]!.charts[0]!.series).toEqual([])
  // Reads the text of the chart part itself, since the model wouldn't show a reference that is
  // left over. In such a part r:id names a related part, here the workbook with the chart's data.
  const file = new PackageEditor(new OpenXmlPackage(workbook.save()), undefined)
  expect(file.text('xl/charts/chart1.xml')).not.toContain('r:id=')
})

test('a shape beside rows that a filter hides is at its place when they are shown again, after saving, too', () => {
  const workbook = workbookOf({ A1: 'x', A2: 1, A3: 1, A4: 2 })
  const anchor = { row: 1, column: 2, offsetX: 4, offsetY: 6, width: 90, height: 50 }
  change(workbook, { type: 'drawing.shape.add', sheet, options: { anchor } })
  // Only the value 2 passes, so rows 2 and 3 are hidden. The shape starts in row 2, as its row 1
  // counts from 0.
  change(workbook, { type: 'filter.apply', sheet, range: 'A1:A4', column: 0, criteria: { values: [2] } })
  const saved = OpenWorkbook.open(workbook.save(), CLOCK)
  expect(saved.introduce().model.worksheets[0]!.drawings[0]!.anchor).toEqual(anchor)
})
