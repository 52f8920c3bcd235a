import { OFFICE_DRAWING_MIME_TYPE, parseOfficeDrawingPayload } from '@/graphics/payloads'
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
