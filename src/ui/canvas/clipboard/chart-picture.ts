import { isExtendedChart } from '@/graphics/charts'
import { OFFICE_DRAWING_MIME_TYPE, type OfficeDrawingPayload, parseOfficeDrawingPayload } from '@/graphics/payloads'
import type { DrawingElement } from '@/graphics/shapes'
import { type ClipboardContent, customFormatsOf, normalizeMimeType } from './clipboard-content'
import { offerToSystem } from './system-clipboard'
import { isLastCopy } from './written-copy'

/** Whoever copies a chart offers other programs a picture of it, too. The event of a copy takes texts only. */
export async function offerChartPicture(content: ClipboardContent): Promise<void> {
  const own = customFormatsOf(content).find(({ mime }) => normalizeMimeType(mime) === OFFICE_DRAWING_MIME_TYPE)
  const { elements = [], diagrams = [], charts = [] } = parseOfficeDrawingPayload(own?.payload) ?? {}
  const [chart, ...others] = charts
  if (!chart || elements.length + diagrams.length + others.length > 0) return
  const { chartPicture } = await import('@/graphics/charts/view')
  const address = await chartPicture(chart.markup, chart)
  if (address === undefined) return
  const data = await (await fetch(address)).blob()
  // Something else may have been copied meanwhile.
  if (isLastCopy(content)) await offerToSystem({ ...content, binaryFormats: [{ mime: 'image/png', data }] })
}

/** For documents that can't hold the newer kinds of charts: a picture in the place of each. */
export async function withPicturedCharts(drawing: OfficeDrawingPayload): Promise<OfficeDrawingPayload> {
  const { charts = [], elements } = drawing
  if (!charts.some(({ markup }) => isExtendedChart(markup))) return drawing
  const { chartPicture } = await import('@/graphics/charts/view')
  const pictures = await Promise.all(
    charts.map(async (chart): Promise<DrawingElement[]> => {
      const { id, name, altText = name ?? '', x, y, width, height, markup } = chart
      const src = isExtendedChart(markup) ? await chartPicture(markup, chart) : undefined
      return src === undefined ? [] : [{ id, kind: 'image', x, y, width, height, src, altText }]
    }),
  )
  const ids = new Set(pictures.flat().map(({ id }) => id))
  return {
    ...drawing,
    elements: [...elements, ...pictures.flat()],
    charts: charts.filter(({ id }) => !ids.has(id)),
  }
}
