/*
 * Brings the part behind a chart frame up to date, or makes one, and then relates the frame to it.
 * The path decides the way: the same path is edited in place, another existing one is copied, and
 * otherwise a new part is made from markup or from the chart's data.
 */
import { addExtendedChart, CHART_CONTENT_TYPE, isExtendedChart, newChartMarkup, saveChartPart } from '@/graphics/charts'
import type { PptxChartElement } from '@/presentation/model'
import type { EditableElement } from '../xml/editable'
import { descendant } from '../xml/element'
import { copyPart } from './copy-part'
import { nextPath } from './media'
import type { PartWriter } from './part-writer'

/** In points; slides are read from afar. */
export const CHART_TEXT_SIZE = 12

const WORKBOOKS = 'ppt/embeddings'

/** Writes what changed of a chart, and points its frame at the part. */
export function writeChart(
  node: EditableElement,
  wanted: PptxChartElement,
  found: Partial<PptxChartElement>,
  part: PartWriter,
): void {
  const reference = (descendant(node, 'c:chart') ?? descendant(node, 'cx:chart')) as EditableElement | undefined
  const { editor } = part.save
  const { chartPath, chartXml } = wanted
  const save = (path: string, markup: string, before: string) => saveChartPart(editor, path, markup, before, WORKBOOKS)
  // The frame already leads to this part, so its relationship stays and at most the markup is
  // saved.
  if (found.chartPath !== undefined && found.chartPath === chartPath) {
    if (chartXml !== undefined) save(chartPath, chartXml, editor.text(chartPath) ?? '')
    return
  }
  let path: string
  if (chartPath !== undefined && editor.has(chartPath)) {
    // The path belongs to a part that this frame didn't have before. A copy keeps later edits of
    // one chart out of the other.
    path = copyPart(editor, chartPath)
    if (chartXml !== undefined) save(path, chartXml, editor.text(path) ?? '')
  } else if (chartXml !== undefined && isExtendedChart(chartXml)) {
    path = nextPath(editor, 'ppt/charts/chartEx', 'xml')
    addExtendedChart(editor, path, chartXml)
  } else {
    path = nextPath(editor, 'ppt/charts/chart', 'xml')
    editor.add({ path, contentType: CHART_CONTENT_TYPE, content: '' })
    save(path, chartXml ?? newChartMarkup(wanted.chart ?? { series: [] }, CHART_TEXT_SIZE), '')
  }
  // Judged by the text of the part, because a copied part can be of either kind.
  const kind = editor.text(path)!.includes('chartex')
    ? 'http://schemas.microsoft.com/office/2014/relationships/chartEx'
    : 'chart'
  reference?.set('r:id', part.relate(kind, path))
}
