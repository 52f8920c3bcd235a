/*
 * Checks how chart parts are read, from small parts written as markup. The helpers nest like the
 * format does: points go into references, references into a series, the series into a plot, and
 * `space` wraps it all with the namespaces and parses it. Each test then looks only at the fields
 * of the model that it is about.
 */
import { expect, test } from 'vitest'
import { declaredPrefixes, parseXmlElement } from '@/ooxml'
import { parseDrawingmlChart } from './parse-drawingml-chart'

/**
 * A `null` is counted but gets no point: `points(1, null)` has a `ptCount` of 2 and a single point
 * with the index 0. Reading has to bring the blank back.
 */
const points = (...values: (string | number | null)[]) =>
  `<c:ptCount val="${values.length}"/>${values.map((value, index) => (value === null ? '' : `<c:pt idx="${index}"><c:v>${value}</c:v></c:pt>`)).join('')}`
const numbers = (...values: (number | null)[]) =>
  `<c:numRef><c:f>S!A1</c:f><c:numCache><c:formatCode>General</c:formatCode>${points(...values)}</c:numCache></c:numRef>`
const texts = (...values: string[]) =>
  `<c:strRef><c:f>S!B1</c:f><c:strCache>${points(...values)}</c:strCache></c:strRef>`
const series = (index: number, body: string) => `<c:ser><c:idx val="${index}"/><c:order val="${index}"/>${body}</c:ser>`
/**
 * The lone series has the index 3, so an id of "series-3" can't stem from its place in the list,
 * which is 0.
 */
const columns = `<c:barChart><c:barDir val="col"/>${series(3, `<c:tx>${texts('Tea')}</c:tx><c:cat>${texts('Q1', 'Q2')}</c:cat><c:val>${numbers(1, null)}</c:val>`)}<c:axId val="1"/></c:barChart>`
/**
 * The third axis is a second value axis, there to show that the first one is taken. Labels are off
 * on axis 2 through `tickLblPos` alone, as `delete` is 0.
 */
const axes =
  '<c:catAx><c:axId val="1"/><c:delete val="0"/><c:crossAx val="2"/></c:catAx><c:valAx><c:axId val="2"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="0"/><c:tickLblPos val="none"/><c:crossAx val="1"/></c:valAx><c:valAx><c:axId val="3"/></c:valAx>'
const title = (runs: string) =>
  `<c:title><c:tx><c:rich><a:bodyPr/><a:p>${runs}</a:p></c:rich></c:tx><c:overlay val="0"/></c:title>`
const space = (plot: string, before = '') =>
  parseXmlElement(
    `<c:chartSpace${declaredPrefixes('c a')}><c:chart>${before}<c:plotArea>${plot}</c:plotArea><c:plotVisOnly val="1"/></c:chart></c:chartSpace>`,
  )

test('a chart part is read in the form in which people edit it', () => {
  const model = parseDrawingmlChart(space(columns + axes))
  expect(model).toMatchObject({
    kind: 'column',
    series: [{ id: 'series-3', name: 'Tea', categories: ['Q1', 'Q2'], values: [1, null] }],
    categoryAxis: { id: '1', showTickLabels: true },
    valueAxis: { id: '2', showTickLabels: false },
    legend: { visible: false },
    editable: true,
  })
})

// Of two plots the first decides the kind, and a bar chart without a `barDir` counts as columns.
// No plot at all is treated like a kind that can't be edited.
test.each([
  ['<c:doughnutChart/>', 'pie', true],
  ['<c:barChart><c:barDir val="bar"/></c:barChart>', 'bar', true],
  ['<c:barChart/><c:lineChart/>', 'column', true],
  ['<c:areaChart/>', 'unsupported', false],
  ['', 'unsupported', false],
])('%s is a chart of the kind %s', (plot, kind, editable) =>
  expect(parseDrawingmlChart(space(plot))).toMatchObject({ kind, editable }),
)

test('raised letters of a title stay raised', () => {
  const run = (text: string, more = '') => `<a:r><a:rPr sz="1400"${more}/><a:t>${text}</a:t></a:r>`
  const runsOf = (runs: string) => parseDrawingmlChart(space(columns, title(runs))).drawing?.titleRuns
  // Runs are reported when one differs in its baseline. `toEqual` allows nothing besides text and
  // baseline here, so the size that all runs share mustn't turn up; runs of one look give no list.
  expect(runsOf(run('H') + run('2', ' baseline="-25000"') + run('O'))?.[1]).toEqual({ text: '2', baseline: -25_000 })
  expect(runsOf(run('H') + run('2'))).toBeUndefined()
})
