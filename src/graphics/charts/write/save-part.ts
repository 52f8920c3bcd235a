import type { PackageEditor } from '@/ooxml'
import { chartCells, workbookFor } from './cells'

export const CHART_CONTENT_TYPE = 'application/vnd.openxmlformats-officedocument.drawingml.chart+xml'
/** Of the kinds that came later, such as treemaps. */
const EXTENDED_CHART_TYPE = 'application/vnd.ms-office.chartex+xml'
const WORKBOOK_TYPE = 'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet'

/** Adds a chart of a newer kind from elsewhere. */
export function addExtendedChart(editor: PackageEditor, path: string, markup: string): void {
  editor.add({ path, contentType: EXTENDED_CHART_TYPE, content: withoutParts(markup) })
}

/** A chart's part without what only it is tied to: an embedded workbook, shapes drawn over it. */
export const withoutParts = (markup: string): string =>
  markup.replace(/<((?:[\w.-]+:)?(?:externalData|userShapes))\b(?:[^>]*\/>|[\s\S]*?<\/\1>)/g, '')

const EXTERNAL = /<(?:\w+:)?externalData\b[^>]*\s\w+:id\s*=\s*"([^"]*)"/

/**
 * Writes the markup of a chart that has a workbook of its own, and what its series say into that workbook. The part has
 * to be there; `before` is what it said. `folder` is where new workbooks go.
 */
export function saveChartPart(editor: PackageEditor, path: string, markup: string, before: string, folder: string) {
  const withWorkbook = (id: string) =>
    EXTERNAL.test(markup)
      ? markup.replace(EXTERNAL, (tag, old: string) => tag.replace(`"${old}"`, `"${id}"`))
      : markup.replace(
          /<\/(?:\w+:)?chartSpace>\s*$/,
          (end) => `<c:externalData r:id="${id}"><c:autoUpdate val="0"/></c:externalData>${end}`,
        )
  const external = EXTERNAL.exec(before)?.[1]
  const known = editor
    .relationshipsOf(path, 'package')
    .find(([id, part]) => (external === undefined || id === external) && /\.xlsx$/i.test(part))
  const cells = chartCells(markup)
  const old = before ? chartCells(before) : []
  // A linked workbook stays as it is.
  const isSame = before !== '' && JSON.stringify(cells) === JSON.stringify(old)
  if (isSame) return editor.write(path, external === undefined ? markup : withWorkbook(external))
  const workbook = known?.[1] ?? editor.freePath(`${folder}/Microsoft_Excel_Sheet%.xlsx`)
  const bytes = workbookFor(cells, known && editor.bytes(workbook), old)
  editor.ensureDefaultType('xlsx', WORKBOOK_TYPE)
  editor.write(workbook, bytes)
  editor.write(path, withWorkbook(known?.[0] ?? editor.relate(path, 'package', workbook)))
}
