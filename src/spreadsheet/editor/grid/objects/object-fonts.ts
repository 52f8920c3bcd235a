import { collectFontRequirements } from '@/text/fonts'
import type { FontUse } from '@/ui/document'
import { type ChartRecord, type DrawingRecord, isChart } from '../../../session'

/** What a chart or shape writes, and in which fonts. Any of a chart's fonts may have to show any of its texts. */
export function fontsOfObject(object: ChartRecord | DrawingRecord): FontUse[] {
  if (!isChart(object)) {
    const { fontFamily: family, bold } = object.style ?? {}
    return object.text ? [{ text: object.text, font: { ...(family && { family }), ...(bold && { bold }) } }] : []
  }
  const { title, categoryAxisTitle, valueAxisTitle, series, look } = object
  const text = [title, categoryAxisTitle, valueAxisTitle, ...series.map(({ name }) => name)].join('')
  const named = collectFontRequirements(look).map(({ family, weight, style }) => ({
    family,
    bold: weight === 700,
    italic: style === 'italic',
  }))
  // Titles are bold unless the file says otherwise.
  return [{}, { bold: true }, ...named].map((font) => ({ text, font }))
}
