import { inStrictDialect } from '@/ooxml'
import { CHART_CONTENT_TYPE as CHART_TYPE, saveChartPart } from '@/graphics/charts'
import type { DrawingNode } from '@/word/model'
import type { PartWriter } from '../write/part-writer'
import { type ChartObject, chartMarkup, chartOf } from './chart-data'

const WORKBOOK_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'
const WORKBOOKS = 'word/embeddings'

/** Writes a chart that is new, copied or changed, and gives the relationship to its part. `before` is the drawing as it was read. */
export function saveChart(part: PartWriter, node: DrawingNode, before: DrawingNode | undefined): string | undefined {
  const chart = chartOf(node)
  const { relationshipId } = (node.advancedObject ?? {}) as Partial<ChartObject>
  if (!chart) return relationshipId
  const path = part.target(relationshipId)
  const old = before && chartOf(before)
  if (path === undefined || !old) return addChart(part, chart)
  const isCopy = before.id !== node.id
  const looksAlike = chart.data.rawType === old.data.rawType && chart.data.series.length === old.data.series.length
  // It was pasted from another document, where the same names mean something else.
  if (isCopy && !looksAlike) return addChart(part, chart)
  // A copy must not change with its original.
  const [target, id] = isCopy ? copyChart(part, path) : [path, relationshipId]
  const source = part.save.editor.text(target) ?? ''
  if (chart.markup !== undefined) {
    saveChartPart(part.save.editor, target, inDialect(part, chart.markup), source, WORKBOOKS)
  }
  return id
}

/** The text with the namespaces of the document's dialect. */
const inDialect = ({ save }: PartWriter, markup: string) => (save.isStrict ? inStrictDialect(markup) : markup)

function addChart(part: PartWriter, chart: ChartObject): string {
  const { editor } = part.save
  const path = editor.freePath('word/charts/chart%.xml')
  editor.add({ path, contentType: CHART_TYPE, content: '' })
  saveChartPart(editor, path, inDialect(part, chartMarkup(chart)), '', WORKBOOKS)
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
      linked = editor.freePath(`${WORKBOOKS}/Microsoft_Excel_Sheet%.xlsx`)
      editor.ensureDefaultType('xlsx', WORKBOOK_TYPE)
      editor.write(linked, file.get(partPath)!.bytes())
    }
    const next = editor.relate(path, type, linked, isExternal)
    content = content.replaceAll(`r:id="${id}"`, `r:id="\0${next}"`)
  }
  editor.write(path, content.replaceAll('\0', ''))
  return [path, editor.relate(part.path, 'chart', path)]
}
