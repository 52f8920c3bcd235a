/*
 * Turns a drawing's own text into at most one font use, and hands a chart's titles and series
 * names to `chartFontUses` with its look.
 */
import { chartFontUses, type FontUse } from '@/ui/document'
import { type ChartRecord, type DrawingRecord, isChart } from '../../../session'

/** What a chart or shape writes, and in which fonts. */
export function fontsOfObject(object: ChartRecord | DrawingRecord): FontUse[] {
  if (!isChart(object)) {
    const { fontFamily: family, bold } = object.style ?? {}
    // A missing family or a false `bold` leaves its key out instead of storing undefined.
    return object.text ? [{ text: object.text, font: { ...(family && { family }), ...(bold && { bold }) } }] : []
  }
  const { title, categoryAxisTitle, valueAxisTitle, series, look } = object
  return chartFontUses([title, categoryAxisTitle, valueAxisTitle, ...series.map(({ name }) => name)], look)
}
