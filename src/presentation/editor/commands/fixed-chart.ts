import { ChartEdit, isExtendedChart } from '@/graphics/charts'
import { escapeXml10Attribute } from '@/ooxml'
import {
  parseThemeColorReference,
  type PptxChartElement,
  type PptxTheme,
  resolveThemeColorReference,
} from '../../model'

const NAMED = /<(\w+:)schemeClr\b[^>]*?\sval="(\w+)"[^>]*?(?:\/>|>([\s\S]*?)<\/\1schemeClr>)/g

const isPlain = (color: string | undefined): color is string => /^#[\da-f]{6}$/i.test(color ?? '')

/**
 * Whether a series says itself how it is painted. Its outline alone doesn't count, unless it is nothing else; where there
 * is no line either, its marks do.
 */
function hasPaint(series: string): boolean {
  const marks = /<(\w+:)?marker>[\s\S]*?<\/\1?marker>/.exec(series)?.[0] ?? ''
  const own =
    /^<[\s\S]*?<(\w+:)?spPr>([\s\S]*?)<\/\1?spPr>/.exec(
      series.replace(/<(\w+:)?(?:dPt|marker|dLbls)>[\s\S]*$/, ''),
    )?.[2] ?? ''
  const isStroked = /<(?:\w+:)?smooth/.test(series)
  if (isStroked && own.includes('noFill')) return /Fill\b/.test(marks)
  return /Fill\b/.test(isStroked ? own : own.replace(/<(\w+:)?ln\b[\s\S]*?<\/\1?ln>/, ''))
}

/**
 * A chart with its colours and font written out, so that it looks the same in presentations with other themes: those that
 * its markup names, and those that its series, lines and texts have because the markup says nothing.
 */
export function fixedChart(element: PptxChartElement, theme: PptxTheme | undefined): PptxChartElement {
  const { chart, chartXml } = element
  if (!chart || !chartXml || !/<(?:\w+:)?plotArea\b/.test(chartXml)) return element
  const digitsOf = (name: string) => {
    const reference = parseThemeColorReference(`theme:${name}`)
    return reference && resolveThemeColorReference(reference, theme).slice(1, 7)
  }
  const font = { mn: theme?.minorFont?.latin, mj: theme?.majorFont?.latin }
  const withFonts = chartXml.replace(/(?<=\stypeface=")\+(mn|mj)-lt(?=")/g, (whole, name: 'mn' | 'mj') =>
    font[name] ? escapeXml10Attribute(font[name]) : whole,
  )
  const named = withFonts.replace(NAMED, (whole, prefix: string, name: string, changes?: string) => {
    const digits = digitsOf(name)
    if (!digits) return whole
    return `<${prefix}srgbClr val="${digits}"${changes ? `>${changes}</${prefix}srgbClr>` : '/>'}`
  })
  // Nothing more can be said in parts of the newer kinds.
  if (isExtendedChart(named)) return { ...element, chartXml: named }
  const edit = new ChartEdit(named)
  const hasMarks = /<(?:\w+:)?marker val="1"/.test(named)
  const written = named.match(/<(\w+:)?ser>[\s\S]*?<\/\1?ser>/g) ?? []
  for (const [seriesIndex, { color, dataPoints = [] }] of chart.series.entries()) {
    const series = written[seriesIndex] ?? ''
    if (isPlain(color) && !hasPaint(series)) {
      edit.formatSeries({ seriesIndex, fill: color })
      // The marks on lines have colours of the theme by themselves.
      if (hasMarks && !/<(?:\w+:)?marker>/.test(series))
        edit.formatSeries({ seriesIndex, marker: { color, lineColor: color } })
    }
    const points = dataPoints.flatMap((point) => (isPlain(point.color) ? [[String(point.index), point.color]] : []))
    if (points.length > 0 && !/<(?:\w+:)?dPt>/.test(series))
      edit.setPointColors(seriesIndex, Object.fromEntries(points))
  }
  if (!/<(?:\w+:)?txPr\b[\s\S]*?solidFill/.test(named)) edit.setTextColor(`#${digitsOf('tx1')}`)
  if (font.mn) edit.setTextFont(font.mn)
  edit.setLineColors(chart.axes)
  return { ...element, chartXml: edit.markup }
}
