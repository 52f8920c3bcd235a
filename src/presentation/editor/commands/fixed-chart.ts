import { ChartEdit, isExtendedChart, type RenderChart } from '@/graphics/charts'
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

const SERIES = /<cx:series\b([^>]*)>(?:\s*<cx:tx>[\s\S]*?<\/cx:tx>)?/g

/**
 * Markup of the newer kinds whose series say the colours that they have by themselves. In a waterfall, what rises, what
 * falls and what sums up have one each.
 */
function withSeriesColors(
  markup: string,
  all: RenderChart['series'],
  accentOf: (number: number) => string | undefined,
): string {
  const left = [...all]
  const paint = (color: string) => `<cx:spPr><a:solidFill><a:srgbClr val="${color.slice(-6)}"/></a:solidFill></cx:spPr>`
  return markup.replace(SERIES, (start, attributes: string, at: number) => {
    if (/\bhidden="1"|"paretoLine"/.test(attributes)) return start
    const { color, values = [], subtotals = [] } = left.shift() ?? {}
    const isPainted = /^\s*<cx:(?:spPr|valueColors|dataPt)\b/.test(markup.slice(at + start.length))
    if (isPainted || !isPlain(color)) return start
    if (!attributes.includes('"waterfall"')) return start + paint(color)
    const points = values.map((value, index) => {
      const accent = subtotals.includes(index) ? accentOf(3) : (value ?? 0) < 0 ? accentOf(2) : undefined
      return `<cx:dataPt idx="${index}">${paint(accent ?? color)}</cx:dataPt>`
    })
    return start + points.join('')
  })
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
  if (isExtendedChart(named)) {
    return { ...element, chartXml: withSeriesColors(named, chart.series, (number) => digitsOf(`accent${number}`)) }
  }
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
