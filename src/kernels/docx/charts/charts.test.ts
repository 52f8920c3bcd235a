/*
 * Drives charts through `WordKernel` commands and checks what survives a save. `charted` inserts a
 * chart into a small document, `reopened` sends it through saved bytes, and `dataOf` reads the
 * chart data back. `cellsOf` looks into the embedded workbook instead, so a test can tell whether
 * chart and sheet still agree.
 */
import { expect, test } from 'vitest'
import { OpenXmlPackage } from '@/ooxml'
import type { DocxCommand, DrawingNode, ParagraphBlock } from '@/word/model'
import { body, ids, openDocument, run } from '../document.fixture'
import { WordKernel } from '../word-kernel'
import { chartOf } from './chart-data'

/**
 * Blocks are cast to paragraphs without a check, so the documents used here must hold nothing else
 * at the top level.
 */
const drawingsOf = ({ document }: WordKernel) =>
  document.blocks
    .flatMap((block) => (block as ParagraphBlock).children)
    .filter((node): node is DrawingNode => node.type === 'inlineDrawing')

const dataOf = (kernel: WordKernel) => drawingsOf(kernel).map((node) => chartOf(node)!.data)

/**
 * A new kernel sees just the saved bytes, so nothing kept in memory can make a test pass.
 */
function reopened(kernel: WordKernel): WordKernel {
  const again = new WordKernel()
  again.open(kernel.save())
  return again
}

/**
 * The null tests a gap, 4.5 a fraction, and one series has a colour while the other has none.
 */
const series = [
  { name: 'North', categories: ['1', '2', '3'], values: [3, null, 5] },
  { name: 'South', categories: ['1', '2', '3'], values: [1, 2, 4.5], color: '#FF0000' },
]

function charted(kind: string): WordKernel {
  const kernel = openDocument(body('x'))
  const at = { blockId: ids(kernel)[0]!, offset: 0 }
  // The ampersand in the title has to survive escaping and reading back.
  const chart = { kind, title: 'Sales & more', series, valueAxis: { max: 10 } }
  run(kernel, { type: 'drawing.insert', id: 'd', at, drawing: { chart } })
  return kernel
}

/** The texts and numbers of the first sheet behind the chart with this number, by cell. */
function cellsOf(kernel: WordKernel, chart = 1): Record<string, string> {
  const file = new OpenXmlPackage(kernel.save())
  // The chart part leads to the workbook by its relationship, and the workbook is a package of its
  // own that is opened in turn.
  const workbook = file.relatedPart(`word/charts/chart${chart}.xml`, 'package')!
  const sheet = new OpenXmlPackage(file.get(workbook)!.bytes()).load('xl/worksheets/sheet1.xml')!
  return Object.fromEntries(
    Array.from(sheet.matchAll(/<c r="(\w+)"[^>]*>(.*?)<\/c>/g), ([, cell, value]) => [
      cell,
      value!.replace(/<[^>]*>/g, ''),
    ]),
  )
}

test.each(['column', 'bar', 'line', 'pie', 'scatter'])('a new %s chart comes back with its data', (kind) => {
  const kernel = charted(kind)
  const [data] = dataOf(reopened(kernel))
  expect(data).toMatchObject({
    kind,
    title: 'Sales & more',
    series: series.map(({ name, values }) => ({ name, values })),
  })
  // Row 1 holds the names, so A3 is the second category and C4 the third value of South.
  expect(cellsOf(kernel)).toMatchObject({ A3: '2', B1: 'North', B2: '3', C1: 'South', C4: '4.5' })
})

test.each([
  ['area', 'areaChart'],
  ['doughnut', 'doughnutChart'],
  ['radar', 'radarChart'],
  ['bubble', 'bubbleChart'],
  ['column3D', 'bar3DChart'],
  ['pieOfPie', 'ofPieChart'],
])('a column chart becomes one of the kind %s, with its data', (kind, rawType) => {
  const kernel = reopened(charted('column'))
  const [{ id: drawingId }] = drawingsOf(kernel) as [DrawingNode]
  // A patch that also sets the kind may change the number of series: two become three, and West
  // lands in column D.
  const more = [...series, { name: 'West', categories: ['1', '2', '3'], values: [7, 8, 9] }]
  run(kernel, { type: 'drawing.chart.update', drawingId, patch: { kind, series: more } })
  const [data] = dataOf(reopened(kernel))
  expect(data).toMatchObject({
    rawType,
    title: 'Sales & more',
    series: more.map(({ name, values }) => ({ name, values })),
  })
  expect(cellsOf(kernel)).toMatchObject({ B1: 'North', D1: 'West' })
})

test('an edit changes the chart, its workbook and nothing of a copy', () => {
  const kernel = reopened(charted('column'))
  const [{ id: drawingId }] = drawingsOf(kernel) as [DrawingNode]
  // The copy goes behind the original, so `dataOf` lists the changed chart first and the copy
  // second.
  run(kernel, { type: 'drawing.duplicate', drawingId, at: { blockId: ids(kernel)[0]!, offset: 1 } })
  const update = (patch: object): DocxCommand => ({ type: 'drawing.chart.update', drawingId, patch })
  // Without a new kind, a different number of series is refused.
  expect(() => run(kernel, update({ series: [] }))).toThrow('Changing the number of series requires')
  // Four points under a heading end in row 5, hence A5 and B5 below.
  const longer = series.map((one) => ({ categories: ['a', 'b', 'c', 'd'], values: [...one.values, 9], name: 'New' }))
  run(kernel, update({ title: null, series: longer, legend: { visible: false } }))
  const again = reopened(kernel)
  const [changed, copy] = dataOf(again)
  expect(changed).toMatchObject({ legend: { visible: false }, series: longer })
  expect(changed!.title).toBeUndefined()
  expect(copy).toMatchObject({ title: 'Sales & more', series: [{ name: 'North' }, { name: 'South' }] })
  expect(cellsOf(kernel)).toMatchObject({ A5: 'd', B1: 'New', B5: '9' })
  // The copy has a workbook of its own, which must still hold the old names.
  expect(cellsOf(kernel, 2)).toMatchObject({ B1: 'North' })
})
