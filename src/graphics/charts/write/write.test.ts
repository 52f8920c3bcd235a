import { expect, test } from 'vitest'
import { parseXmlString } from '@/ooxml'
import { MADE_CHART_KINDS } from '../kinds'
import { type DrawingmlChartPatch, parseDrawingmlChart, readRenderChart } from '../model'
import { changeDescribed } from './described'
import { ChartEdit } from './edit-chart'
import { newChartMarkup } from './new-chart'
import { sampleChart } from './sample'

const words = { category: (number: number) => `Category ${number}`, series: (number: number) => `Series ${number}` }
const made = (name: string) => {
  const { categories, series } = sampleChart(name, words)
  return newChartMarkup({ type: name, title: 'Made', series: series.map((one) => ({ ...one, categories })) })
}
const read = (markup: string) => readRenderChart(parseXmlString(markup))
const valuesOf = (markup: string) => read(markup).series.map(({ values }) => values)

test.each(MADE_CHART_KINDS)('a $name chart is made, read, and becomes every other kind', ({ name, element }) => {
  const markup = made(name)
  expect(read(markup)).toMatchObject({ type: element, title: 'Made' })
  for (const other of MADE_CHART_KINDS) {
    const edit = new ChartEdit(markup)
    edit.format({ chartType: other.name })
    expect([other.name, read(edit.markup).type, valuesOf(edit.markup)]).toEqual([
      other.name,
      other.element,
      valuesOf(markup),
    ])
  }
})

const order = (markup: string, parent: string) =>
  Array.from(
    parseXmlString(markup).getElementsByTagName(parent)[0]!.childNodes,
    (child) => (child as Element).localName,
  )
const change = (markup: string, patch: DrawingmlChartPatch) =>
  changeDescribed(markup, parseDrawingmlChart(parseXmlString(markup)), patch)

test('an edit in the words of documents is written at its place, and read back', () => {
  const changed = change(made('column'), {
    title: 'Revenue',
    series: [1, 2, 3].map((factor) => ({ name: `S${factor}`, categories: ['A', 'B'], values: [factor, null] })),
    legend: { position: 'bottom' },
    valueAxis: { title: 'Tins', min: 0, max: 10, majorUnit: 2, numberFormat: '0.0%' },
    dataLabels: { showValue: true, position: 'outEnd' },
  })
  expect(parseDrawingmlChart(parseXmlString(changed))).toMatchObject({
    title: 'Revenue',
    series: [1, 2, 3].map((factor) => ({ name: `S${factor}`, categories: ['A', 'B'], values: [factor, null] })),
    legend: { visible: true, position: 'bottom' },
    valueAxis: { title: 'Tins', min: 0, max: 10, majorUnit: 2, numberFormat: '0.0%' },
    dataLabels: { visible: true, showValue: true, showPercent: false, position: 'outEnd' },
  })
  expect(order(changed, 'c:chart')).toEqual([
    'title',
    'autoTitleDeleted',
    'plotArea',
    'legend',
    'plotVisOnly',
    'dispBlanksAs',
  ])
  expect(changed).toContain('<c:f>Sheet1!$B$2:$B$3</c:f>')
})

test('cells with dates stay numbers, and keep their format', () => {
  const dates =
    '<c:cat><c:numRef><c:f>S!$A$2:$A$3</c:f><c:numCache><c:formatCode>d.m.</c:formatCode><c:ptCount val="2"/>' +
    '<c:pt idx="0"><c:v>45000</c:v></c:pt><c:pt idx="1"><c:v>45001</c:v></c:pt></c:numCache></c:numRef></c:cat>'
  const markup = made('line').replaceAll(/<c:cat>.*?<\/c:cat>/g, dates)
  const series = [1, 2, 3].map(() => ({ values: [1, 2] }))
  const same = change(markup, { series: series.map((one) => ({ ...one, categories: ['45000', '45001'] })) })
  expect(same.split(dates)).toHaveLength(4)
  const other = change(markup, { series: series.map((one) => ({ ...one, categories: ['45000', '45002', '45004'] })) })
  expect(other).toContain('<c:f>S!$A$2:$A$4</c:f><c:numCache><c:formatCode>d.m.</c:formatCode><c:ptCount val="3"/>')
})
