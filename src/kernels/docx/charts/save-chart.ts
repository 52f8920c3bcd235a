import {
  type CellChange,
  changeWorkbook,
  createWorkbook,
  formulaOf,
  parseRange,
  type DrawingmlChartPatch,
  synchronizeDrawingmlChart,
} from '@/graphics/charts'
import { parseXmlString, serializeXmlString } from '@/ooxml'
import type { DrawingNode } from '@/word/model'
import type { PartWriter } from '../write/part-writer'
import { saysTheSame } from '../write/source'
import { descendants, findIn, parseElement, type XmlElement } from '../xml/element'
import { type ChartObject, chartOf } from './chart-data'
import { chartRows, writeChartPart } from './chart-part'

const CHART_TYPE = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml'
const WORKBOOK_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
const WORKBOOKS = 'word/embeddings/Microsoft_Excel_Sheet%.xlsx'

/** Writes what has changed of a chart, and gives the relationship to its part. `before` is the drawing as it was read. */
export function saveChart(part: PartWriter, node: DrawingNode, before: DrawingNode | undefined): string | undefined {
  const chart = chartOf(node)
  const { relationshipId } = (node.advancedObject ?? {}) as Partial<ChartObject>
  if (!chart) return relationshipId
  const path = part.target(relationshipId)
  const old = before && chartOf(before)
  if (path === undefined || !old) return addChart(part, chart)
  const isCopy = before.id !== node.id
  const looksAlike = chart.data.kind === old.data.kind && chart.data.series.length === old.data.series.length
  // It was pasted from another document, where the same names mean something else.
  if (isCopy && !looksAlike) return addChart(part, chart)
  // A copy must not change with its original.
  const [target, id] = isCopy ? copyChart(part, path) : [path, relationshipId]
  if (!saysTheSame(chart.data, old.data)) changeChart(part, target, chart, old)
  return id
}

function addChart(part: PartWriter, { data }: ChartObject): string {
  const { editor, isStrict } = part.save
  const workbook = editor.freePath(WORKBOOKS)
  editor.ensureDefaultType('xlsx', WORKBOOK_TYPE)
  editor.write(workbook, createWorkbook(chartRows(data)))
  const path = editor.freePath('word/charts/chart%.xml')
  editor.add({ path, contentType: CHART_TYPE, content: '' })
  const workbookId = editor.relate(path, 'package', workbook)
  editor.write(path, writeChartPart(data, workbookId, isStrict))
  return editor.relate(part.path, 'chart', path)
}

/** A chart part of its own with a workbook of its own; both share colours and style. */
function copyChart(part: PartWriter, original: string): [path: string, id: string] {
  const { editor, file } = part.save
  const path = editor.freePath('word/charts/chart%.xml')
  let content = file.load(original) ?? ''
  editor.add({ path, contentType: CHART_TYPE, content })
  for (const { id, kind, type, target, isExternal, partPath } of file.loadRelationships(original)) {
    let linked = partPath ?? target
    if (kind === 'package' && partPath !== undefined) {
      linked = editor.freePath(WORKBOOKS)
      editor.ensureDefaultType('xlsx', WORKBOOK_TYPE)
      editor.write(linked, file.get(partPath)!.bytes())
    }
    const next = editor.relate(path, type, linked, isExternal)
    content = content.replaceAll(`r:id="${id}"`, `r:id="\0${next}"`)
  }
  editor.write(path, content.replaceAll('\0', ''))
  return [path, editor.relate(part.path, 'chart', path)]
}

type Data = ChartObject['data']

/** Only what differs, so that everything else of the part stays as it is. */
function patchBetween(now: Data, old: Data): DrawingmlChartPatch {
  const changed = <Key extends keyof Data>(key: Key) => !saysTheSame(now[key], old[key])
  return {
    ...(changed('title') && { title: now.title ?? null }),
    ...(changed('style') && now.style !== undefined && { style: now.style }),
    ...(changed('series') && { series: now.series }),
    ...(changed('legend') && now.legend && { legend: now.legend }),
    ...(changed('categoryAxis') && now.categoryAxis && { categoryAxis: now.categoryAxis }),
    ...(changed('valueAxis') && now.valueAxis && { valueAxis: now.valueAxis }),
    ...(changed('dataLabels') && now.dataLabels && { dataLabels: now.dataLabels }),
  }
}

function changeChart(part: PartWriter, path: string, chart: ChartObject, old: ChartObject): void {
  const { editor } = part.save
  const source = editor.text(path) ?? ''
  const patch = patchBetween(chart.data, old.data)
  const cells = patch.series ? cellChanges(parseElement(source), patch.series) : undefined
  const root = parseXmlString(source)
  synchronizeDrawingmlChart(root, { ...patch, ...(cells && { seriesFormulas: cells.formulas }) })
  editor.write(path, serializeXmlString(root))
  const [workbook] = editor.relationshipsOf(path, 'package')
  const bytes = workbook && cells && editor.bytes(workbook[1])
  const changed = bytes && changeWorkbook(bytes, cells.changes)
  if (changed) editor.write(workbook[1], changed)
}

type Value = string | number | null

/** What the cells behind the series hold from now on, and where they are when there are more or fewer of them. */
function cellChanges(root: XmlElement, series: NonNullable<DrawingmlChartPatch['series']>) {
  const plot = findIn(root, 'c:chart', 'c:plotArea')?.children.find((child) => child.name.endsWith('Chart'))
  const elements = plot?.children.filter((child) => child.name === 'c:ser') ?? []
  const changes: CellChange[] = []
  const formulas = series.map(({ name, categories, xValues, values }, index) => {
    const write = (owner: string, next: readonly Value[] | undefined): string | undefined => {
      const element = elements[index]?.children.find((child) => child.name === owner)
      const range = parseRange(descendants(element, 'c:f')[0]?.text)
      if (!range || !next?.length) return undefined
      // Cells that no longer count are emptied.
      const rest = Array.from({ length: Math.max(0, range.count - next.length) }, () => null)
      changes.push({ range, values: [...next, ...rest] })
      return next.length === range.count ? undefined : formulaOf({ ...range, count: next.length })
    }
    const isNumeric = categories?.every((one) => one.trim() !== '' && Number.isFinite(Number(one)))
    const found = {
      name: write('c:tx', name === undefined ? undefined : [name]),
      categories: write('c:cat', isNumeric ? categories!.map(Number) : categories),
      xValues: write('c:xVal', xValues),
      values: write(elements[index]?.children.some((child) => child.name === 'c:yVal') ? 'c:yVal' : 'c:val', values),
    }
    return Object.fromEntries(Object.entries(found).filter(([, formula]) => formula !== undefined))
  })
  return { changes, formulas }
}
