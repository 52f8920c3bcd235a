import { parseDrawingmlChart } from '@/graphics/charts'
import { parseXmlElement } from '@/ooxml'
import type { AdvancedObject } from '@/word/model'
import { parseElement, type XmlElement } from '../xml/element'
import { openPart, type ReadContext, type SourcePart } from './context'
import { defined } from './formats'
import { readTheme, themeColor, themeRecord } from './theme'

/** A chart with its data, as it is drawn and edited. A chart part that can't be read leaves the reference only. */
export function readChart(context: ReadContext, part: SourcePart, reference: XmlElement): AdvancedObject {
  const relationshipId = reference.attributes['r:id']
  const path = part.relationships.get(relationshipId ?? '')?.partPath
  const content = path === undefined ? undefined : context.readOptional(path, () => readChartPart(context, path))
  return { ...defined({ kind: 'chart' as const, relationshipId }), ...content }
}

function readChartPart(context: ReadContext, path: string) {
  const chart = openPart(context.file, path)
  if (!chart.source) return undefined
  const ownTheme = [...chart.relationships.values()].find((one) => one.kind === 'themeOverride')?.partPath
  const override = ownTheme === undefined ? undefined : context.file.load(ownTheme)
  const own = override ? readTheme(wrapped(parseElement(override)), undefined) : undefined
  const theme = own && Object.keys(own.colors).length > 0 ? own : context.theme
  const data = parseDrawingmlChart(parseXmlElement(chart.source), (name) => themeColor(theme, name), true)
  return defined({
    data,
    partPath: path,
    themeFonts: own && themeRecord(own).themeFonts,
    workbookRelationshipId: data.embeddedWorkbookRelationshipId,
    editable: data.editable,
  })
}

/** An override holds the schemes themselves, a theme has them in an element of their own. */
const wrapped = (root: XmlElement): XmlElement => ({ ...root, children: [{ ...root, name: 'a:themeElements' }] })
