/*
 * Makes charts as markup, edits that markup, and checks what reading it back gives, or the markup
 * itself where its exact text matters. Most tests go the same way: `made` or `newChartMarkup`
 * writes a chart, `ChartEdit` or `changeDescribed` changes it, and `read` turns the result into
 * the render model to compare. Some charts are first bent with a regular expression, to get markup
 * that the writer doesn't make by itself. The later tests are about charts that leave their
 * workbook or theme, and about the newer `cx` charts. Tests share the helpers but no chart: each
 * one starts from fresh markup.
 */
import { expect, test } from 'vitest'
import { declaredPrefixes, parseXmlElement, type XmlElement } from '@/ooxml'
import { type ChartKind, chartKind, MADE_CHART_KINDS } from '../kinds'
import { type DrawingmlChartPatch, parseDrawingmlChart, readRenderChart } from '../model'
import { childrenOf, chartParts, findIn, localName, plotsOf } from '../model/chart-xml'
import type { RenderChart } from '../model/render-chart'
import { chartCells } from './cells'
import { changeDescribed, describedKind } from './described'
import { ChartEdit, withExtendedFrame } from './edit-chart'
import { newChartMarkup } from './new-chart'
import {
  rowsOfChartMarkup,
  withFormatsOfCells,
  withGroundOfTheme,
  withOwnValues,
  withoutHiddenSeries,
} from './portable'
import { sampleChart } from './sample'

const words = { category: (number: number) => `Category ${number}`, series: (number: number) => `Series ${number}` }
/**
 * The sample has one list of categories, while `newChartMarkup` wants them in each series, so they
 * are copied into every one. The title "Made" comes back in later tests as the first cell of the
 * table that `rowsOfChartMarkup` gives.
 */
const made = (name: string) => {
  const { categories, series } = sampleChart(name, words)
  return newChartMarkup({ type: name, title: 'Made', series: series.map((one) => ({ ...one, categories })) })
}
const read = (markup: string) => readRenderChart(parseXmlElement(markup))
const valuesOf = (markup: string) => read(markup).series.map(({ values }) => values)

/** What the schema allows in a plot, and in its series; other programs refuse a chart with anything else. */
const PARTS: Readonly<Record<string, readonly [plot: string, series: string]>> = {
  barChart: [
    'barDir grouping varyColors ser dLbls gapWidth overlap serLines axId',
    'invertIfNegative + trendline errBars',
  ],
  bar3DChart: ['barDir grouping varyColors ser dLbls gapWidth gapDepth shape axId', 'invertIfNegative +'],
  lineChart: ['grouping varyColors ser dLbls dropLines marker axId', 'marker + trendline errBars smooth'],
  line3DChart: ['grouping varyColors ser dLbls axId', 'marker + smooth'],
  areaChart: ['grouping varyColors ser dLbls axId', '+ trendline errBars'],
  area3DChart: ['grouping varyColors ser dLbls axId', '+'],
  pieChart: ['varyColors ser dLbls firstSliceAng', 'explosion +'],
  pie3DChart: ['varyColors ser dLbls', 'explosion +'],
  doughnutChart: ['varyColors ser dLbls firstSliceAng holeSize', 'explosion +'],
  ofPieChart: ['ofPieType varyColors ser dLbls gapWidth secondPieSize serLines', 'explosion +'],
  scatterChart: ['scatterStyle varyColors ser dLbls axId', 'marker + trendline errBars xVal yVal smooth'],
  bubbleChart: [
    'varyColors ser dLbls bubbleScale showNegBubbles axId',
    'invertIfNegative + trendline errBars xVal yVal bubbleSize',
  ],
  radarChart: ['radarStyle varyColors ser dLbls axId', 'marker +'],
  stockChart: ['ser dLbls hiLowLines upDownBars axId', 'marker +'],
  surfaceChart: ['wireframe ser axId', ''],
  surface3DChart: ['wireframe ser axId', ''],
}

/**
 * Names the children of the first plot and of its series that `PARTS` doesn't allow, so an empty
 * list means a pass. It looks at which elements are there, not at their order, and at no plot
 * after the first.
 */
function foreignParts(markup: string): string[] {
  const plot = plotsOf(chartParts(parseXmlElement(markup)).plotArea)[0]!
  const parts = PARTS[localName(plot)]
  // A kind that is new to the list of made kinds ends here until it has its entry in `PARTS`, with
  // a message that names the element.
  if (!parts) throw new Error(`PARTS lacks what the schema allows in ${localName(plot)}.`)
  const [inPlot, own] = parts
  // The "+" in an entry stands for "dPt dLbls": "marker +" allows `marker`, `dPt` and `dLbls`
  // besides the common six. The surface charts have no "+", so labels or single points in their
  // series count as foreign.
  const inSeries = `idx order tx spPr cat val ${own.replace('+', 'dPt dLbls')}`
  const foreign = (element: XmlElement, known: string) =>
    childrenOf(element)
      .map((child) => localName(child))
      .filter((name) => !known.split(' ').includes(name))
  // The plot counts only its own children, so `ser` has to be among the names for the plot; what
  // is inside each series is then held against the second list.
  return [...foreign(plot, inPlot), ...childrenOf(plot, 'ser').flatMap((one) => foreign(one, inSeries))]
}

// The element alone can't name the kind when two kinds write the same one. Each of those needs
// `says`, and the list of kinds that share an element without it has to be empty.
test('kinds that share an element say what tells them apart', () => {
  const isShared = ({ name, element }: ChartKind) =>
    MADE_CHART_KINDS.some((other) => other.element === element && other.name !== name)
  expect(MADE_CHART_KINDS.filter((kind) => isShared(kind) && !kind.says)).toEqual([])
})

// One `ChartEdit` goes through all kinds in turn, so each change starts from the kind before it
// and not from a fresh chart. Something lost on the way to one kind therefore shows in the kinds
// after it as well.
test.each(MADE_CHART_KINDS)('a $name chart is made, read, and becomes every other kind', ({ name, element }) => {
  const markup = made(name)
  const chart = read(markup)
  expect(chart).toMatchObject({ type: element, title: 'Made' })
  expect(chartKind(chart.type, chart)?.name).toBe(name)
  expect(describedKind(parseDrawingmlChart(parseXmlElement(markup)))?.name).toBe(name)
  const count = valuesOf(markup).length
  for (const other of MADE_CHART_KINDS) {
    const edit = new ChartEdit(markup)
    const change = () => edit.format({ chartType: other.name })
    // Stock prices need three or four series, so a chart with fewer has to refuse. The loop then
    // goes on with the same edit, and the next kind also shows that the refused change left the
    // values alone.
    if (other.name === 'stock' && count < 3) {
      expect(change).toThrow('three or four series')
      continue
    }
    change()
    const now = read(edit.markup)
    // The values are held against those of the first markup, not of the previous step, so small
    // losses can't add up unseen. The four results stand in one list so that a failure shows them
    // together with the name of the kind.
    expect([chartKind(now.type, now)?.name, now.type, valuesOf(edit.markup), foreignParts(edit.markup)]).toEqual([
      other.name,
      other.element,
      valuesOf(markup),
      [],
    ])
  }
})

test('more series than the theme has accents differ from each other, whether the file says their colours or not', () => {
  const series = Array.from({ length: 14 }, (_, index) => ({
    name: `Week ${index}`,
    values: [index],
    categories: ['a'],
  }))
  const markup = newChartMarkup({ type: 'column', series })
  // Only three accents get colours of their own here; the others all become 0F9ED5.
  const theme = (name: string) => ({ accent1: '156082', accent2: 'E97132', accent3: '196B24' })[name] ?? '0F9ED5'
  const colorsIn = (text: string) => readRenderChart(parseXmlElement(text), theme).series.map(({ color }) => color)
  const colors = colorsIn(markup)
  // Accents repeat after six series, so places 0, 6 and 12 start from accent1, 1, 7 and 13 from
  // accent2, and 2 and 8 from accent3. These eight must still differ. Places 3 to 5 and 9 to 11
  // are left out, because the theme above gives their accents the same colour.
  expect(new Set([0, 1, 2, 6, 7, 8, 12, 13].map((place) => colors[place])).size).toBe(8)
  // Without any `c:spPr` the reader has to work out the colours itself, and must come to the same
  // ones that the writer puts into the file.
  expect(colorsIn(markup.replaceAll(/<c:spPr>.*?<\/c:spPr>/g, ''))).toEqual(colors)
})

test('bars get a colour each, also where their series had one', () => {
  const [series] = sampleChart('column', words).series
  const edit = new ChartEdit(newChartMarkup({ type: 'column', series: [series!] }))
  const drawn = () => readRenderChart(parseXmlElement(edit.markup), (name) => name)
  // A series without `dataPoints` gives `new Set(undefined)`, which is empty. Points that were
  // still there without a colour would put `undefined` into the set and make its size 1, so size 0
  // below means that no points are left.
  const colours = () => new Set(drawn().series[0]!.dataPoints?.map(({ color }) => color))
  edit.format({ varyColors: true })
  expect(colours().size).toBe(series!.values.length)
  edit.format({ varyColors: false })
  expect(colours().size).toBe(0)
})

test('a chart of another kind keeps what that kind has too', () => {
  const edit = new ChartEdit(made('column'))
  edit.format({ axis: { which: 'value', title: 'Tins', max: 9, numberFormat: '0.0' }, grouping: 'stacked' })
  edit.format({ dataLabels: { showValue: true }, dataLabelPosition: 'inEnd' })
  edit.setAnalysis(0, { trendlines: [{ type: 'linear' }] })
  // The column chart has labels at "inEnd", which a line doesn't have. The change must keep that
  // numbers are shown but move them to "t", while grouping, axis and trendline stay.
  edit.format({ chartType: 'line' })
  const line = read(edit.markup)
  expect(line).toMatchObject({ type: 'lineChart', grouping: 'stacked', dataLabels: { showValue: true } })
  // The value axis stands at the left for columns and lines, and goes to the bottom once the chart
  // becomes bars further down; its title goes along.
  expect(line.axes?.value).toMatchObject({ title: 'Tins', max: 9, numberFormat: '0.0', position: 'l' })
  expect(line.series[0]!.trendlines).toHaveLength(1)
  // Other programs would put them on the line.
  expect(line.dataLabels?.position).toBe('t')
  expect(() => edit.format({ dataLabelPosition: 'outEnd' })).toThrow('cannot stand')
  edit.format({ chartType: 'bar' })
  expect(read(edit.markup).axes?.value).toMatchObject({ title: 'Tins', position: 'b' })
})

test('an axis keeps the letters of its title when it gets other words', () => {
  const first = new ChartEdit(made('column'))
  first.format({ axis: { which: 'value', title: 'Tins' } })
  // Gives the run of the title letters of its own. The lookahead ties the match to the properties
  // right before "Tins", so no other text changes. `sz` counts hundredths of a point, which makes
  // 2000 the 20 that is expected below.
  const edit = new ChartEdit(
    first.markup.replace(/<a:rPr[^>]*\/>(?=<a:t>Tins)/, '<a:rPr lang="en-US" sz="2000" b="0"/>'),
  )
  edit.format({ axis: { which: 'value', title: 'Boxes' } })
  expect(read(edit.markup).axes?.value).toMatchObject({ title: 'Boxes', titleStyle: { fontSize: 20, bold: false } })
})

test('the values of a line say that they stand above it', () => {
  const edit = new ChartEdit(made('line'))
  edit.format({ dataLabels: { showValue: true } })
  expect(read(edit.markup).dataLabels?.position).toBe('t')
})

// Typed words give way only when every point has them, since the choice for all would otherwise
// change nothing. In a pie of two points, two typed labels both become percentages. With one typed
// label, "26%" stays and only the other point follows.
test('labels of single points follow a choice for all, and typed words stay where others can change', () => {
  const flags = '<c:showLegendKey val="0"/><c:showVal val="0"/><c:showCatName val="1"/><c:showPercent val="0"/>'
  const typed = '<c:tx><c:rich><a:bodyPr/><a:p><a:r><a:t>26%</a:t></a:r></a:p></c:rich></c:tx>'
  const after = (texts: readonly string[]) => {
    const labels = texts.map((text, idx) => `<c:dLbl><c:idx val="${idx}"/>${text}${flags}</c:dLbl>`).join('')
    const markup = newChartMarkup({ type: 'pie', series: [{ name: 'Loans', values: [1, 3], categories: ['a', 'b'] }] })
    // The lookahead puts the labels right before `c:cat`, where the schema wants them in a series.
    // One replacement is enough because the pie has one series.
    const edit = new ChartEdit(markup.replace(/(?=<c:cat>)/, `<c:dLbls>${labels}${flags}</c:dLbls>`))
    edit.format({ dataLabels: { showCategoryName: false, showPercent: true } })
    const now = read(edit.markup).series[0]!.dataLabels!
    // A label shows as its typed words if it still has them, or else as its two flags. "false
    // true" means that the category name is off and the percentage is on, the opposite of what
    // `flags` starts with.
    return now.overrides!.map((one) => one.text ?? `${one.showCategoryName ?? false} ${one.showPercent}`)
  }
  expect([after([typed, typed]), after([typed, '']), after([typed])]).toEqual([
    ['false true', 'false true'],
    ['26%', 'false true'],
    ['26%'],
  ])
})

test('a series that becomes a line keeps the numbers beside it', () => {
  const edit = new ChartEdit(made('column'))
  edit.format({ dataLabels: { showValue: true }, dataLabelPosition: 'outEnd' })
  // Only the first series changes its kind, so the chart then holds a line plot as well. The
  // labels have to move into that plot with the series, without "outEnd", which belongs to
  // columns.
  edit.formatSeries({ seriesIndex: 0, chartType: 'lineChart' })
  const line = /<c:lineChart>.*<\/c:lineChart>/s.exec(edit.markup)![0]
  expect(line).toContain('<c:showVal val="1"/>')
  expect(line).not.toContain('outEnd')
})

test('a line of another colour stays as wide and dashed as it was', () => {
  const edit = new ChartEdit(made('line'))
  // Widths are in pixels here and in EMU in the file, where a pixel at 96 to the inch is 914400 /
  // 96 = 9525. The second call names only a colour, so width and dash must come from what the
  // first one wrote.
  edit.formatSeries({ seriesIndex: 0, line: { color: '#AA0000', width: 1, dash: 'dash' } })
  edit.formatSeries({ seriesIndex: 0, line: { color: '#00AA00' } })
  const line = /<a:ln [^>]*w="(\d+)".*?<\/a:ln>/s.exec(/<c:ser>.*?<\/c:ser>/s.exec(edit.markup)![0])!
  expect([line[1], line[0].includes('00AA00'), line[0].includes('<a:prstDash val="dash"/>')]).toEqual([
    '9525',
    true,
    true,
  ])
})

test('a colour is that of the line between points, and of the whole area of a filled radar', () => {
  // Takes the look of the first series away before it gets a colour, so that `c:spPr` afterwards
  // holds nothing but what `formatSeries` wrote. The change from "marker" to "filled" is what
  // makes the radar one with an area.
  const painted = (kind: 'scatter' | 'radar') => {
    const plain = made(kind)
      .replace(/(<c:ser>.*?)<c:spPr>.*?<\/c:spPr>/s, '$1')
      .replace('"marker"', '"filled"')
    const edit = new ChartEdit(plain)
    edit.formatSeries({ seriesIndex: 0, fill: '#AA0000' })
    return /<c:ser>.*?<c:spPr>(.*?)<\/c:spPr>/s.exec(edit.markup)![1]
  }
  const fill = '<a:solidFill><a:srgbClr val="AA0000"/></a:solidFill>'
  // For the scatter chart the fill goes inside `a:ln`, because the series is drawn as a line
  // between points; in the filled radar the same fill stands by itself and paints the area.
  expect(painted('scatter')).toBe(`<a:ln>${fill}</a:ln>`)
  expect(painted('radar')).toBe(fill)
})

const order = (markup: string, parent: string) =>
  childrenOf(findIn(parseXmlElement(markup), parent)).map((child) => localName(child))
/**
 * `changeDescribed` wants the chart as it was read along with its markup, so both come from the
 * same string here.
 */
const change = (markup: string, patch: DrawingmlChartPatch) =>
  changeDescribed(markup, parseDrawingmlChart(parseXmlElement(markup)), patch)

test('an edit in the words of documents is written at its place, and read back', () => {
  // The second value of each series is null, and has to come back as null at its place, not as 0
  // and not left out.
  const changed = change(made('column'), {
    title: 'Revenue',
    series: [1, 2, 3].map((factor) => ({ name: `S${factor}`, categories: ['A', 'B'], values: [factor, null] })),
    legend: { position: 'bottom' },
    valueAxis: { title: 'Tins', min: 0, max: 10, majorUnit: 2, numberFormat: '0.0%' },
    dataLabels: { showValue: true, position: 'outEnd' },
  })
  expect(parseDrawingmlChart(parseXmlElement(changed))).toMatchObject({
    title: 'Revenue',
    series: [1, 2, 3].map((factor) => ({ name: `S${factor}`, categories: ['A', 'B'], values: [factor, null] })),
    legend: { visible: true, position: 'bottom' },
    valueAxis: { title: 'Tins', min: 0, max: 10, majorUnit: 2, numberFormat: '0.0%' },
    dataLabels: { visible: true, showValue: true, showPercent: false, position: 'outEnd' },
  })
  // The children of `c:chart` have a fixed order in the schema. The legend is written by this
  // edit, so it must land between the plot area and `plotVisOnly` and not at the end.
  expect(order(changed, 'c:chart')).toEqual([
    'title',
    'autoTitleDeleted',
    'plotArea',
    'legend',
    'plotVisOnly',
    'dispBlanksAs',
  ])
  // The first row of the sheet is for names and the first column for categories. Two values of the
  // first series thus stand in rows 2 to 3 of column B.
  expect(changed).toContain('<c:f>Sheet1!$B$2:$B$3</c:f>')
})

test('stock prices become columns with other series, and columns with another series become stock prices', () => {
  // These series have no names or categories, so the patch carries just a new kind and new values.
  // Two series would be too few for stock prices, and four are as many as they take.
  const series = (count: number) => Array.from({ length: count }, () => ({ values: [1, 2] }))
  const into = (from: string, kind: string, count: number) => {
    const markup = made(from)
    const before = parseDrawingmlChart(parseXmlElement(markup))
    return read(changeDescribed(markup, before, { kind, series: series(count) }))
  }
  expect(into('stock', 'column', 2)).toMatchObject({ type: 'barChart', series: series(2) })
  expect(into('column', 'stock', 4)).toMatchObject({ type: 'stockChart', series: series(4) })
})

test('names stand below the plot, not across negative columns, unless their axis is at its top or hides them', () => {
  // The value -3 makes a column reach below zero, where names next to the axis would cross it. So
  // the default is "low". An axis that crosses at the maximum stands away from the negative
  // columns and gets "nextTo", and a choice to hide the names wins over both.
  const position = (axes: RenderChart['axes'] = {}) =>
    read(newChartMarkup({ type: 'column', series: [{ values: [-3, 1] }], axes })).axes?.category?.tickLabelPosition
  const positions = [
    position(),
    position({ value: { crosses: 'max' } }),
    position({ date: { tickLabelPosition: 'none' } }),
  ]
  expect(positions).toEqual(['low', 'nextTo', 'none'])
})

test('cells with dates stay numbers, and keep their format', () => {
  const dates =
    '<c:cat><c:numRef><c:f>S!$A$2:$A$3</c:f><c:numCache><c:formatCode>d.m.</c:formatCode><c:ptCount val="2"/>' +
    '<c:pt idx="0"><c:v>45000</c:v></c:pt><c:pt idx="1"><c:v>45001</c:v></c:pt></c:numCache></c:numRef></c:cat>'
  const markup = made('line').replaceAll(/<c:cat>.*?<\/c:cat>/g, dates)
  const series = [1, 2, 3].map(() => ({ values: [1, 2] }))
  const same = change(markup, { series: series.map((one) => ({ ...one, categories: ['45000', '45001'] })) })
  // Splitting at the block of dates gives four pieces when it occurs three times, once in each
  // series. The same numbers given as texts must therefore leave the block as it was, character by
  // character.
  expect(same.split(dates)).toHaveLength(4)
  // The table writes the numbers by the format in the cache: day 45000 is 15 March 2023, so "d.m."
  // gives "15.3.".
  expect(rowsOfChartMarkup(same).map(([first]) => first)).toEqual(['Made', '15.3.', '16.3.'])
  // A third category makes the range one row longer, from A3 to A4, and the count 3. The numeric
  // cache and its format have to outlast the change, or the dates would turn into plain texts.
  const other = change(markup, { series: series.map((one) => ({ ...one, categories: ['45000', '45002', '45004'] })) })
  expect(other).toContain('<c:f>S!$A$2:$A$4</c:f><c:numCache><c:formatCode>d.m.</c:formatCode><c:ptCount val="3"/>')
})

test.each([
  ['texts', 'strRef', '', ['North', 'South'], ['North', 'South']],
  ['days', 'numRef', '<c:formatCode>d.m.</c:formatCode>', ['45000', '45001'], ['15.3.', '16.3.']],
])('categories go along when the cells of a series have moved: %s', (_, holder, format, categories, shown) => {
  const cache = holder.replace('Ref', 'Cache')
  // The old cache is empty and its range reaches to row 9, so neither the new range nor the count
  // of 2 can be left over from before. Both have to come from `sources` and the categories given.
  const old = `<c:cat><c:${holder}><c:f>S!$A$2:$A$9</c:f><c:${cache}>${format}<c:ptCount val="0"/></c:${cache}></c:${holder}></c:cat>`
  const edit = new ChartEdit(made('line').replaceAll(/<c:cat>.*?<\/c:cat>/g, old))
  const sources = { categories: 'S!$B$2:$B$3', values: 'S!$C$2:$C$3' }
  edit.replaceData({ series: [{ categories, values: [1, 2], sources }] })
  expect(edit.markup).toContain(`<c:cat><c:${holder}><c:f>S!$B$2:$B$3</c:f><c:${cache}>${format}<c:ptCount val="2"/>`)
  expect(rowsOfChartMarkup(edit.markup).map(([first]) => first)).toEqual(['Made', ...shown])
})

test('categories of several levels keep them when their cells have moved', () => {
  const levels =
    '<c:multiLvlStrCache><c:ptCount val="2"/><c:lvl><c:pt idx="0"><c:v>Q1</c:v></c:pt></c:lvl></c:multiLvlStrCache>'
  const cat = (range: string) => `<c:cat><c:multiLvlStrRef><c:f>${range}</c:f>${levels}</c:multiLvlStrRef></c:cat>`
  const edit = new ChartEdit(made('line').replaceAll(/<c:cat>.*?<\/c:cat>/g, cat('S!$A$2:$B$3')))
  const sources = { categories: 'S!$B$2:$C$3', values: 'S!$D$2:$D$3' }
  // The categories come as flat texts such as "2027 Q1", which can't be put back into levels. So
  // just the range moves, and the cached levels stay exactly as they are.
  edit.replaceData({ series: [{ categories: ['2027 Q1', '2027 Q2'], values: [1, 2], sources }] })
  expect(edit.markup).toContain(cat('S!$B$2:$C$3'))
})

test('categories of two levels keep both when numbers change, and the outer ones go with theirs, in the workbook too', () => {
  const level = (points: readonly (readonly [number, string])[]) =>
    `<c:lvl>${points.map(([idx, text]) => `<c:pt idx="${idx}"><c:v>${text}</c:v></c:pt>`).join('')}</c:lvl>`
  // The inner level comes first in the cache and has a point for each row. The outer one has
  // points only where a year starts, at 0 and 2, and each year holds until the next point.
  const quarters = level(['Q1', 'Q2', 'Q1', 'Q2'].map((text, index) => [index, text]))
  const cat = (range: string, count: number, levels: string) =>
    `<c:cat><c:multiLvlStrRef><c:f>${range}</c:f><c:multiLvlStrCache><c:ptCount val="${count}"/>${levels}</c:multiLvlStrCache></c:multiLvlStrRef></c:cat>`
  const years = level([
    [0, '2026'],
    [2, '2027'],
  ])
  const before = cat('S!$A$2:$B$5', 4, quarters + years)
  const markup = made('line').replaceAll(/<c:cat>.*?<\/c:cat>/g, before)
  const after = (categories: readonly string[]) => {
    const edit = new ChartEdit(markup)
    // Every value becomes 7, so the numbers change in each call, also where the categories stay
    // the same.
    edit.replaceData({ categories, series: valuesOf(markup).map(() => ({ values: categories.map(() => 7) })) })
    return edit.markup
  }
  expect(after(['Q1', 'Q2', 'Q1', 'Q2'])).toContain(before)
  // These three are the last three of the old quarters, so the first row has gone. 2026 then
  // covers only row 0 and 2027 starts at 1 instead of 2. The range ends a row earlier, at B4.
  const three = after(['Q2', 'Q1', 'Q2'])
  const moved =
    level([
      [0, 'Q2'],
      [1, 'Q1'],
      [2, 'Q2'],
    ]) +
    level([
      [0, '2026'],
      [1, '2027'],
    ])
  expect(three).toContain(cat('S!$A$2:$B$4', 3, moved))
  // The values of the chart lie on another sheet, so the filter leaves the category cells. The
  // inner level is in column 2 and the outer one in column 1, with null where a year goes on. Two
  // entries suffice, because the series share their categories.
  expect(
    chartCells(three)
      .filter(({ range }) => range.sheet === 'S')
      .slice(0, 2),
  ).toMatchObject([
    { range: { column: 2, count: 3 }, values: ['Q2', 'Q1', 'Q2'] },
    { range: { column: 1, count: 3 }, values: ['2026', '2027', null] },
  ])
})

test('further bubbles are as large as the last one, and all stay so beside another series', () => {
  const points = { values: [1, 2], xValues: [1, 2] }
  const markup = newChartMarkup({ type: 'bubble', series: [{ ...points, bubbleSizes: [4, 9] }] })
  const more = { values: [1, 2, 3], xValues: [1, 2, 3] }
  // The new series have three points but no sizes, while the chart knows only 4 and 9. The third
  // bubble takes the last size, 9. The second round adds another series, which must not disturb
  // the sizes of the first.
  for (const series of [[more], [more, more]]) {
    expect(read(change(markup, { series })).series[0]!.bubbleSizes).toEqual([4, 9, 9])
  }
  const sized = { ...points, bubbleSizes: [9, 2] }
  // Sizes that the patch does give win over those in the chart.
  expect(read(change(markup, { series: [sized] })).series[0]!.bubbleSizes).toEqual([9, 2])
})

test('away from its cells a chart writes numbers as they did, and its table shares', () => {
  const chart = newChartMarkup({ type: 'column', series: [{ values: [1250] }, { values: [0.254] }] })
  const formats = [{ numberFormat: '"$"#,##0' }, { numberFormat: '0%' }]
  // Each format belongs to the series at the same place, and the value axis takes that of the
  // first one. In the table only the percentage is applied: 0.254 becomes "25%", while 1250 stays
  // without its dollar sign.
  const markup = withFormatsOfCells(chart, formats)
  expect(read(markup).axes?.value?.numberFormat).toBe('"$"#,##0')
  expect(read(markup).series.map(({ numberFormat }) => ({ numberFormat }))).toEqual(formats)
  expect(rowsOfChartMarkup(markup)[1]).toEqual(['1', '1250', '25%'])
})

test('away from its sheet a chart stands on the ground of the theme, unless its letters are made for white', () => {
  const white = newChartMarkup({ series: [{ values: [1] }], chartFill: '#FFFFFF' })
  // The fill is looked for right after `c:chart`, so it is the ground of the whole chart and not
  // that of the plot. It refers to `bg1` of the theme instead of a fixed white.
  expect(withGroundOfTheme(white)).toContain('</c:chart><c:spPr><a:solidFill><a:schemeClr val="bg1"/>')
  const chart = new ChartEdit(white)
  // Dark letters of a fixed colour could vanish on a dark theme, so this chart keeps its white
  // ground and the markup comes back unchanged.
  chart.setTextColor('#242424')
  expect(withGroundOfTheme(chart.markup)).toBe(chart.markup)
})

test('a chart of the newer kinds takes the values along that it only refers to', () => {
  // Both dimensions hold only a formula and no cached points, so nothing could be drawn without
  // the workbook.
  const data = (id: number) =>
    `<cx:data id="${id}"><cx:strDim type="cat"><cx:f>_x.1</cx:f></cx:strDim><cx:numDim type="size"><cx:f>_x.2</cx:f></cx:numDim></cx:data>`
  const series = (id: number, more = '') => `<cx:series layoutId="treemap"${more}><cx:dataId val="${id}"/></cx:series>`
  const plot = `<cx:plotArea><cx:plotAreaRegion>${series(0, ' hidden="1"')}${series(1)}</cx:plotAreaRegion></cx:plotArea>`
  const names = 'xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex"'
  const markup = `<cx:chartSpace ${names}><cx:chartData>${data(0)}${data(1)}</cx:chartData><cx:chart>${plot}</cx:chart></cx:chartSpace>`
  // There are two series but one set of values: the first series is hidden, and the set must go to
  // the second, the one that shows. The "&" has to be escaped on its way into the markup and come
  // back as it was, and null stays a gap.
  const whole = withOwnValues(markup, [{ values: [3, null, 5], categories: ['Rye & oats', 'None', 'Wheat'] }])
  expect(read(whole).series).toMatchObject([{ values: [3, null, 5], categories: ['Rye & oats', 'None', 'Wheat'] }])
  // With no values to put in, the same markup has to come back.
  expect(withOwnValues(whole, [])).toBe(whole)
})

test('a series whose cells are hidden stays behind when a chart leaves them, unless all are', () => {
  const series = [{ values: [1] }, { values: [2] }, { values: [3] }]
  const markup = newChartMarkup({ type: 'column', series })
  // Each argument holds the values that still show in one series, in the order of the chart. An
  // empty list means that its cells are hidden. When all lists are empty the chart stays whole,
  // since otherwise nothing would be left of it.
  const kept = (...shown: number[][]) => {
    const all = shown.map((values) => ({ values, categories: [] }))
    return valuesOf(withoutHiddenSeries(markup, all))
  }
  expect(kept([1], [], [3])).toEqual([[1], [3]])
  expect(kept([], [], [])).toEqual([[1], [2], [3]])
})

test.each([
  ['treemap', ['', 'Quay', 'Slip'], ['Wall', '5', ''], ['Steps', '3', ''], ['Wall', '', '2']],
  ['sunburst', ['', ''], ['Wall', '5'], ['Steps', '3'], ['Wall', '2']],
])('the leaves of a %s keep their names in a table', (layout, ...rows) => {
  // The leaves are the first level and their groups the second, and "Wall" is a leaf in both Quay
  // and Slip. A treemap gets a column for each group, so the second Wall has its 2 under Slip. A
  // sunburst has one column of numbers, where both rows named Wall must remain.
  const level = (...texts: unknown[]) =>
    `<cx:lvl>${texts.map((text, at) => `<cx:pt idx="${at}">${text}</cx:pt>`).join('')}</cx:lvl>`
  const markup =
    '<cx:chartSpace xmlns:cx="http://schemas.microsoft.com/office/drawing/2014/chartex"><cx:chartData><cx:data id="0">' +
    `<cx:strDim type="cat">${level('Wall', 'Steps', 'Wall')}${level('Quay', 'Quay', 'Slip')}</cx:strDim>` +
    `<cx:numDim type="size">${level(5, 3, 2)}</cx:numDim></cx:data></cx:chartData><cx:chart><cx:plotArea>` +
    `<cx:plotAreaRegion><cx:series layoutId="${layout}"><cx:dataId val="0"/></cx:series></cx:plotAreaRegion>` +
    '</cx:plotArea></cx:chart></cx:chartSpace>'
  expect(rowsOfChartMarkup(markup)).toEqual(rows)
})

test.each(['column', 'line', 'scatter'])(
  'in a %s chart no two series share a colour once the first one has gone',
  (type) => {
    const [one, two] = [{ values: [1, 2] }, { values: [3, 4] }]
    const markup = newChartMarkup({ type, series: [one, two] })
    // Gives the `idx` of each series and the first accent found anywhere in it, so that the tests
    // below can see which colour goes with which number.
    const colors = (edit: ChartEdit) =>
      childrenOf(plotsOf(chartParts(parseXmlElement(edit.markup)).plotArea)[0], 'ser').map((series) => [
        findIn(series, 'idx')?.attributes.val,
        JSON.stringify(series).match(/accent\d/)?.[0],
      ])
    // The series stay as they are, or the one that is left comes to the place of the first with its colour.
    const left = new ChartEdit(markup)
    // The series that is left keeps idx 1 and accent2. A new one must take the next number, 2, and
    // with it accent3; numbering by place would give it 1 again and so the same colour.
    left.removeSeries([0])
    left.replaceData({ series: [two, one] })
    expect(colors(left)).toEqual([
      ['1', 'accent2'],
      ['2', 'accent3'],
    ])
    const moved = new ChartEdit(markup)
    // Here the first series keeps idx 0 but is given accent2, which the second would have by its
    // number. The second has to step aside to accent1, which is free now.
    moved.replaceData({ series: [{ ...two, color: 'accent2' }, one] })
    expect(colors(moved)).toEqual([
      ['0', 'accent2'],
      ['1', 'accent1'],
    ])
  },
)

test('the title of a waterfall comes before its letters, as other programs want it', () => {
  const letters = '<cx:txPr><a:p><a:r><a:t>Chart Title</a:t></a:r></a:p></cx:txPr>'
  // Input and expected output get the same frame around the title, so a difference can only lie
  // within the title. The sample words inside `cx:txPr` have to change too, along with the new
  // `cx:tx` before them.
  const part = (title: string) =>
    `<cx:chartSpace${declaredPrefixes('a cx')}><cx:chart><cx:title>${title}</cx:title><cx:plotArea/></cx:chart></cx:chartSpace>`
  expect(withExtendedFrame(part(letters), { title: 'Costs' })).toBe(
    part(`<cx:tx><cx:txData><cx:v>Costs</cx:v></cx:txData></cx:tx>${letters.replace('Chart Title', 'Costs')}`),
  )
})
