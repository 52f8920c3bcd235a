/*
 * Checks `readRenderChart` on small chart parts that are put together as strings, parsed, and read
 * as a whole. `classic` wraps plots of the older form and `extended` a single series of the newer
 * one, so both ways through the reader are entered by the same function. Most expectations look at
 * one rule only, such as which axis a series belongs to, where a colour or a text style comes
 * from, or how values are summed, and leave the rest of the result open.
 */
import { expect, test } from 'vitest'
import { parseXmlElement } from '@/ooxml'
import { readRenderChart, type RenderChart, withThemeFonts } from '.'

/**
 * The prefixes bound to these matter as well: the reader compares names with their prefix, such as
 * "cx:chartSpace" or "a:ln".
 */
const CLASSIC = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
const MAIN = 'http://schemas.openxmlformats.org/drawingml/2006/main'
const EXTENDED = 'http://schemas.microsoft.com/office/drawing/2014/chartex'
/**
 * Scheme colours come without "#", and the reader adds it. Names other than the two accents give
 * undefined, so the usual colour of letters stays out of these results.
 */
const colors = (name: string) => ({ accent1: '4472C4', accent2: 'ED7D31' })[name]

/**
 * `more` stands before the values. A `c:dPt`, `c:tx`, `c:spPr` or label block can therefore be
 * slipped into any series, and `index` becomes the `idx` that picks the accent.
 */
const series = (index: number, values: readonly number[], more = '') =>
  `<c:ser><c:idx val="${index}"/>${more}<c:val><c:numRef><c:numCache><c:ptCount val="${values.length}"/>${values
    .map((value, place) => `<c:pt idx="${place}"><c:v>${value}</c:v></c:pt>`)
    .join('')}</c:numCache></c:numRef></c:val></c:ser>`
/**
 * `more` goes behind `c:chart`, where text properties of the whole chart belong, and `title` goes
 * before the plot area.
 */
const classic = (plots: string, more = '', title = '') =>
  parseXmlElement(
    `<c:chartSpace xmlns:c="${CLASSIC}" xmlns:a="${MAIN}"><c:chart>${title}<c:plotArea>${plots}</c:plotArea></c:chart>${more}</c:chartSpace>`,
  )

/**
 * An empty text writes no point at all, though `ptCount` still counts it. This makes the gaps that
 * the reader has to fill for branches that are named once.
 */
const level = (texts: readonly (string | number)[]) =>
  `<cx:lvl ptCount="${texts.length}">${texts.map((text, index) => (text === '' ? '' : `<cx:pt idx="${index}">${text}</cx:pt>`)).join('')}</cx:lvl>`
/**
 * A second series with the layout "paretoLine" is always there. The reader never draws it as a
 * series of its own; it only asks for the line of shares, and only where columns are counted by
 * name.
 */
const extended = (layout: string, values: readonly number[], names: readonly (readonly string[])[], more = '') =>
  parseXmlElement(
    `<cx:chartSpace xmlns:cx="${EXTENDED}" xmlns:a="${MAIN}"><cx:chartData><cx:data id="0"><cx:strDim type="cat">${names.map(level).join('')}</cx:strDim><cx:numDim type="val">${level(values)}</cx:numDim></cx:data></cx:chartData><cx:chart><cx:plotArea><cx:plotAreaRegion><cx:series layoutId="${layout}"><cx:dataId val="0"/><cx:layoutPr>${more}</cx:layoutPr></cx:series><cx:series layoutId="paretoLine"/></cx:plotAreaRegion></cx:plotArea></cx:chart></cx:chartSpace>`,
  )
const valuesOf = ({ series: all }: RenderChart) => all.map(({ values }) => values)

test('combined charts keep the kind and the axis of each series', () => {
  const axis = (id: number) => `<c:axId val="${id}"/>`
  // The line plot stands first and its series has the higher `idx`, so neither the order of plots
  // nor that of series can give the right answer by chance.
  const line = `<c:lineChart>${series(1, [5])}${axis(1)}${axis(3)}</c:lineChart>`
  const bars = `<c:barChart><c:barDir val="col"/><c:gapWidth val="50%"/>${series(0, [7])}${axis(1)}${axis(2)}</c:barChart>`
  const chart = readRenderChart(
    classic(`${line}${bars}<c:catAx>${axis(1)}</c:catAx><c:valAx>${axis(2)}</c:valAx><c:valAx>${axis(3)}</c:valAx>`),
  )
  // The type comes from the bars although they stand second, while `chartTypes` keeps the order of
  // the file. A gap of "50%" is read as the number 50.
  expect(chart).toMatchObject({ type: 'barChart', gapWidth: 50, chartTypes: ['lineChart', 'barChart'] })
  // The line plot names the axes 1 and 3. Axis 1 is a category axis, so 3 is the only value axis
  // that fits.
  expect(chart.series.map(({ chartType, valueAxisId }) => [chartType, valueAxisId])).toEqual([
    ['lineChart', '3'],
    ['barChart', '2'],
  ])
})

test.each([
  ['000000', 'rgba(0, 0, 0, 0.15)'],
  ['FFFFFF', 'rgba(255, 255, 255, 0.15)'],
])('gridlines in the texts’ colour %s let whatever is below through: %s', (tx1, color) => {
  // Alpha is written in thousandths of a percent: 15000 is 15 %, hence 0.15 in the colour.
  const paint = '<a:solidFill><a:schemeClr val="tx1"><a:alpha val="15000"/></a:schemeClr></a:solidFill>'
  const lines = `<c:majorGridlines><c:spPr><a:ln>${paint}</a:ln></c:spPr></c:majorGridlines>`
  const plots = `<c:barChart>${series(0, [1])}<c:axId val="2"/></c:barChart><c:valAx><c:axId val="2"/>${lines}</c:valAx>`
  const { axes } = readRenderChart(classic(plots), (name) => ({ tx1 })[name])
  // The colour has to stay see-through. The solid tint that axes get by default must not replace
  // it.
  expect(axes?.value?.majorGridline?.color).toBe(color)
})

test('texts look as the chart says, unless they say it themselves', () => {
  const text = (properties: string) => `<c:txPr><a:p><a:pPr><a:defRPr ${properties}/></a:pPr></a:p></c:txPr>`
  const axes = `<c:catAx>${text('b="1"')}</c:catAx><c:valAx><c:axId val="2"/>${text('sz="900"')}</c:valAx>`
  const bars = `<c:barChart>${series(0, [1])}<c:axId val="2"/></c:barChart>`
  // The size of the axis wins over that of the chart, 900 hundredths being 9 points, and the slant
  // of the chart is inherited. The bold letters of the category axis must not turn up here.
  expect(readRenderChart(classic(bars + axes, text('sz="1800" i="1"'))).axes?.value?.textStyle).toEqual({
    fontSize: 9,
    italic: true,
  })
  expect(readRenderChart(classic(bars + axes)).axes?.value?.textStyle).toEqual({ fontSize: 9 })
  // With the third argument, texts name the theme's font instead of leaving it out, so that it can
  // be filled in later.
  const themed = readRenderChart(classic(bars + axes), undefined, true)
  const familyIn = (fonts: Parameters<typeof withThemeFonts>[1]) =>
    withThemeFonts(themed, fonts).axes?.value?.textStyle?.fontFamily
  // Texts take the minor font. If the theme has none, no family is left over.
  expect([familyIn({ major: 'Cambria', minor: 'Georgia' }), familyIn({})]).toEqual(['Georgia', undefined])
  const colorOn = (letters: string) =>
    readRenderChart(classic(bars + axes), (name) => (name === 'tx1' ? letters : undefined)).axes?.value?.textStyle
      ?.color
  // Light letters are named, since they differ from what is usual; black ones are left unsaid.
  expect([colorOn('F0F0F0'), colorOn('000000')]).toEqual(['#F0F0F0', undefined])
})

test.each([
  ['a chart of one series has its name as title', '<c:autoTitleDeleted val="0"/>', 1, 'Sales'],
  ['a title that was taken away stays away', '<c:autoTitleDeleted val="1"/>', 1, undefined],
  ['several series give no title', '<c:autoTitleDeleted val="0"/>', 2, undefined],
])('%s', (_, deleted, count, title) => {
  const name = '<c:tx><c:strRef><c:strCache><c:pt idx="0"><c:v>Sales</c:v></c:pt></c:strCache></c:strRef></c:tx>'
  const all = Array.from({ length: count }, (__, index) => series(index, [1], name)).join('')
  // The flag takes the place of the title element, so no case has a written title and only the
  // name of a series can supply one.
  const chart = classic(`<c:barChart>${all}</c:barChart>`, '', deleted)
  expect(readRenderChart(chart).title).toBe(title)
})

test('series and points without a fill aren’t seen, lines without one have their stroke', () => {
  const none = '<c:spPr><a:noFill/></c:spPr>'
  const point = `<c:dPt><c:idx val="1"/>${none}</c:dPt>`
  const bars = readRenderChart(
    classic(`<c:barChart>${series(0, [1], none)}${series(1, [1, 2], point)}</c:barChart>`),
    colors,
  )
  // The second series has an `idx` of 1 and thus the second accent. The missing fill of one of its
  // points doesn't spread to the series.
  expect(bars.series.map(({ color }) => color)).toEqual(['none', '#ED7D31'])
  expect(bars.series[1]!.dataPoints).toMatchObject([{ index: 1, color: 'none' }])
  // The same empty fill means nothing for a line, whose colour is that of its stroke; it falls
  // back to the first accent.
  const lines = readRenderChart(classic(`<c:lineChart>${series(0, [1], none)}</c:lineChart>`), colors)
  expect(lines.series[0]!.color).toBe('#4472C4')
})

test('a pattern has the colour that it has from afar', () => {
  const fill =
    '<c:spPr><a:pattFill prst="pct25"><a:fgClr><a:srgbClr val="000000"/></a:fgClr><a:bgClr><a:srgbClr val="FFFFFF"/></a:bgClr></a:pattFill></c:spPr>'
  // A quarter of black over white leaves 255 × 0.75 = 191.25, which is BF in each channel.
  expect(readRenderChart(classic(`<c:barChart>${series(0, [1], fill)}</c:barChart>`)).series[0]!.color).toBe('#BFBFBF')
})

test('totals of a waterfall add nothing', () => {
  const subtotals = '<cx:subtotals><cx:idx val="0"/><cx:idx val="2"/></cx:subtotals>'
  const chart = readRenderChart(extended('waterfall', [10, 5, 15], [['A', 'B', 'C']], subtotals))
  // The marked places are handed on as they are, and what is drawn there is left to the one who
  // draws.
  expect(chart).toMatchObject({ type: 'waterfallChart', series: [{ subtotals: [0, 2] }] })
  // Like those of other charts, its letters are light on a dark slide.
  const dark = readRenderChart(extended('waterfall', [10], [['A']]), (name) => (name === 'tx1' ? 'F3F7F0' : undefined))
  expect(dark.axes!.category!.textStyle!.color).toBe('#F3F7F0')
})

test('a Pareto chart counts by name, and says what share is reached', () => {
  const chart = readRenderChart(
    extended(
      'clusteredColumn',
      [1, 2, 1],
      [['A', 'B', 'A']].map((row) => [...row]),
      '<cx:aggregation/>',
    ),
  )
  // "A" stands twice and sums to 1 + 1 = 2, as much as "B". Of the total of 4 the first column
  // reaches 2 / 4 = 0.5, and both together reach 1.
  expect(valuesOf(chart)).toEqual([
    [2, 2],
    [0.5, 1],
  ])
})

test('branches give their colour to what belongs to them', () => {
  // The leaves come first and their branches second. "b" has no branch written beside it and so
  // belongs to "X", the last one named.
  const names = [
    ['a', 'b', 'c'],
    ['X', '', 'Y'],
  ]
  const colorsOf = (chart: RenderChart) => chart.series.map(({ dataPoints }) => dataPoints!.map(({ color }) => color))
  const treemap = readRenderChart(extended('treemap', [1, 2, 3], names), colors)
  // Each branch is a series of its own: "X" holds 1 and 2, "Y" holds 3, and all leaves of a branch
  // share its accent.
  expect([valuesOf(treemap), colorsOf(treemap)]).toEqual([
    [[1, 2], [3]],
    [['#4472C4', '#4472C4'], ['#ED7D31']],
  ])
  const sunburst = readRenderChart(extended('sunburst', [1, 2, 3], names), colors)
  // Here each level is a series, with the branches before the leaves. The inner ring sums 1 + 2 =
  // 3 for "X" and has 3 for "Y".
  expect([valuesOf(sunburst), colorsOf(sunburst)]).toEqual([
    [
      [3, 3],
      [1, 2, 3],
    ],
    [
      ['#4472C4', '#ED7D31'],
      ['#4472C4', '#4472C4', '#ED7D31'],
    ],
  ])
})

test.each([
  ['', '"£"0.00'],
  ['<c:numFmt formatCode="General" sourceLinked="1"/>', '"£"0.00'],
  ['<c:numFmt formatCode="0" sourceLinked="0"/>', '0'],
])('labels with the format "%s" write values as %s', (own, format) => {
  // The format of the cells is put into the cache of values, which is where the reader looks for
  // it.
  const values = series(0, [7]).replace('<c:ptCount', '<c:formatCode>"£"0.00</c:formatCode><c:ptCount')
  const chart = readRenderChart(
    classic(`<c:pieChart>${values}<c:dLbls>${own}<c:showVal val="1"/></c:dLbls></c:pieChart>`),
  )
  // The cells' format holds if labels have none or are linked to their source; only an unlinked
  // one of their own is kept.
  expect(chart.series[0]?.dataLabels?.numberFormat).toBe(format)
})

test('a label written by hand keeps its fields and lines, shows its cell, and looks and stands as it was left', () => {
  const field = (type: string) =>
    `<a:fld type="${type}"><a:rPr sz="2800" b="1"/><a:t>[${type.toLowerCase()}]</a:t></a:fld>`
  const run = (text: string) => `<a:r><a:t>${text}</a:t></a:r>`
  const rich = `<a:p>${field('CELLRANGE')}${run(': ')}${field('VALUE')}</a:p><a:p>${field('PERCENTAGE')}</a:p>`
  const place = '<c:layout><c:manualLayout><c:x val="-0.25"/><c:y val="0.1"/></c:manualLayout></c:layout>'
  const labels = `<c:dLbls><c:dLbl><c:idx val="1"/>${place}<c:tx><c:rich>${rich}</c:rich></c:tx></c:dLbl></c:dLbls>`
  const cells =
    '<c:extLst><c:ext><x:datalabelsRange xmlns:x="http://schemas.microsoft.com/office/drawing/2012/chart">' +
    '<x:dlblRangeCache><c:ptCount val="2"/><c:pt idx="1"><c:v>Cellar</c:v></c:pt></x:dlblRangeCache>' +
    '</x:datalabelsRange></c:ext></c:extLst>'
  const [doors] = readRenderChart(classic(`<c:pieChart>${series(0, [3, 9], labels + cells)}</c:pieChart>`)).series
  // The cell's text replaces its field, the other fields stay as names in brackets, and each
  // paragraph becomes a line. The texts inside known fields are ignored. Size and weight come from
  // the first field, as the label has no text properties beside what was written.
  expect(doors!.dataLabels!.overrides).toMatchObject([
    {
      index: 1,
      text: 'Cellar: [VALUE]\n[PERCENTAGE]',
      textStyle: { fontSize: 28, bold: true },
      offset: { x: -0.25, y: 0.1 },
    },
  ])
})
