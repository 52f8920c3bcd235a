import { chartSheet, createWorkbook, newChartMarkup, type RenderChart } from '@/graphics/charts'
import type { PptxChartElement } from '@/presentation/model'
import { isEqual } from '../edit/equality'
import type { EditableElement } from '../xml/editable'
import { descendant } from '../xml/element'
import { copyPart } from './copy-part'
import { nextPath } from './media'
import type { PartWriter } from './part-writer'

const CHART_TYPE = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml'
const WORKBOOK_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

const dataOf = ({ series, type }: RenderChart) =>
  series.map(({ name, values, categories, xValues, bubbleSizes }) => [
    type,
    name,
    values,
    categories,
    xValues,
    bubbleSizes,
  ])

/** Writes what changed of a chart, and points its frame at the part. */
export function writeChart(
  node: EditableElement,
  wanted: PptxChartElement,
  found: Partial<PptxChartElement>,
  part: PartWriter,
): void {
  const reference = descendant(node, 'c:chart') as EditableElement | undefined
  const { editor } = part.save
  const isOwn = found.chartPath !== undefined && found.chartPath === wanted.chartPath
  if (isOwn && wanted.chartXml === undefined) return
  if (isOwn) {
    changeChart(found.chartPath, wanted, found.chart, part)
    return
  }
  const source = wanted.chartPath !== undefined && editor.has(wanted.chartPath) ? wanted.chartPath : undefined
  const path = source ? copyPart(editor, source) : nextPath(editor, 'ppt/charts/chart', 'xml')
  if (!source)
    editor.add({
      path,
      contentType: CHART_TYPE,
      content: wanted.chartXml ?? newChartMarkup(wanted.chart ?? { series: [] }),
    })
  if (!source || wanted.chartXml !== undefined) changeChart(path, wanted, source ? wanted.chart : undefined, part)
  const kind = editor.text(path)!.includes('chartex')
    ? 'http://schemas.microsoft.com/office/2014/relationships/chartEx'
    : 'chart'
  reference?.set('r:id', part.relate(kind, path))
}

/** A chart's part, and the workbook behind it when the data are others. */
function changeChart(
  path: string,
  { chartXml, chart }: PptxChartElement,
  old: RenderChart | undefined,
  part: PartWriter,
): void {
  const { editor } = part.save
  let markup = chartXml ?? editor.text(path)!
  if (!chart || (old && isEqual(dataOf(old), dataOf(chart)))) {
    if (chartXml !== undefined) editor.write(path, markup)
    return
  }
  const workbook = createWorkbook(chartSheet(chart))
  const external = /<(?:\w+:)?externalData\b[^>]*\s\w+:id\s*=\s*"([^"]*)"/.exec(markup)?.[1]
  const known = editor.relationships(path).find(({ id, partPath }) => id === external && partPath !== undefined)
  if (known && /\.xlsx$/i.test(known.partPath!)) editor.write(known.partPath!, workbook)
  else {
    const target = nextPath(editor, 'ppt/embeddings/Microsoft_Excel_Sheet', 'xlsx')
    editor.ensureDefaultType('xlsx', WORKBOOK_TYPE)
    editor.write(target, workbook)
    const id = editor.relate(path, 'package', target)
    const element = `<c:externalData r:id="${id}"><c:autoUpdate val="0"/></c:externalData>`
    markup =
      external === undefined
        ? markup.replace(/<\/(\w+:)?chartSpace>\s*$/, (end) => element + end)
        : markup.replace(/(<(?:\w+:)?externalData\b[^>]*\s\w+:id\s*=\s*")[^"]*"/, `$1${id}"`)
  }
  editor.write(path, markup)
}
