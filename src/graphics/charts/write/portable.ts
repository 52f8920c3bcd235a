import { escapeHtml, parseXmlElement } from '@/ooxml'
import { readRenderChart } from '../model/read-render-chart'
import type { RenderChart } from '../model/render-chart'
import {
  formatChartCategoryAxisValue,
  formatChartValue,
  isChartDateFormat,
  isChartPercentFormat,
} from '../value-formats'
import { type NewChart, newChartMarkup } from './new-chart'

/** What belongs to the package: the workbook behind a chart, and what somebody drew over it. */
const PARTS = /<((?:[\w.-]+:)?(?:externalData|userShapes))\b(?:[^>]*\/>|[\s\S]*?<\/\1>)/g
const REFERENCE = /\sr:(?:id|embed|link|pict)\s*=/

/**
 * The part of a chart as other documents can take it over. One that refers to pictures of its package is written anew
 * from its record. Nothing for the newer kinds, which have parts of another form.
 */
export function portableChartMarkup(source: string | undefined, chart: NewChart | undefined): string | undefined {
  const markup = source?.replace(PARTS, '')
  if (markup && isChartMarkup(markup) && !REFERENCE.test(markup)) return markup
  try {
    return chart && newChartMarkup(chart).replace(PARTS, '')
  } catch {
    return undefined // Charts of this kind can't be made.
  }
}

interface SeriesValues {
  readonly values: readonly (number | null)[]
  readonly categories: readonly unknown[]
}

const SERIES = /<cx:series\b([^>]*)>([\s\S]*?)<\/cx:series>/g
const DATA = /(<cx:data\b[^>]*\bid="([^"]*)"[^>]*>)([\s\S]*?)<\/cx:data>/g

/**
 * The newer kinds may only refer to the cells of their workbook: elsewhere they need the values themselves. `shown` are
 * the series that are drawn.
 */
export function withOwnValues(markup: string, shown: readonly SeriesValues[]): string {
  if (!isExtendedChart(markup) || /<cx:lvl\b/.test(markup)) return markup
  const drawn = [...markup.matchAll(SERIES)].filter(([, names = '']) => !/\bhidden="1"|"paretoLine"/.test(names))
  const ids = drawn.map(([, , inside = '']) => /<cx:dataId\b[^>]*\bval="([^"]*)"/.exec(inside)?.[1])
  const level = (points: readonly unknown[], format = '') => {
    const texts = points.map((point, index) =>
      point === null || point === undefined ? '' : `<cx:pt idx="${index}">${escapeHtml(String(point))}</cx:pt>`,
    )
    return `<cx:lvl ptCount="${points.length}"${format}>${texts.join('')}</cx:lvl>`
  }
  return markup.replaceAll(DATA, (whole, start: string, id: string, inside: string) => {
    const series = shown[ids.indexOf(id)]
    if (!series) return whole
    const kind = /<cx:numDim\b[^>]*\btype="(\w+)"/.exec(inside)?.[1] ?? 'val'
    const names = inside.includes('<cx:strDim') ? `<cx:strDim type="cat">${level(series.categories)}</cx:strDim>` : ''
    const values = level(series.values, ' formatCode="General"')
    return `${start}${names}<cx:numDim type="${kind}">${values}</cx:numDim></cx:data>`
  })
}

/** Without the series whose cells are all hidden: nobody can show these elsewhere, and they would take room there. */
export function withoutHiddenSeries(markup: string, shown: readonly SeriesValues[]): string {
  const isHidden = shown.map(({ values }) => values.length === 0)
  if (!isHidden.includes(true) || !isHidden.includes(false)) return markup
  let place = 0
  return markup.replaceAll(/<c:ser>[\s\S]*?<\/c:ser>/g, (series) => (isHidden[place++] ? '' : series))
}

const PLOT = /<c:(\w+Chart)>[\s\S]*?<\/c:\1>/g
const idsOfAxes = (markup: string) => [...markup.matchAll(/<c:axId\b[^>]*\bval="([^"]*)"/g)].map(([, id]) => id)

/**
 * Away from their cells, values and the axes that write them as those do need the cells' formats themselves. `shown` are
 * the series in their order; an axis follows the first of its own.
 */
export function withFormatsOfCells(markup: string, shown: readonly { readonly numberFormat?: string }[]): string {
  const formats = shown.map(({ numberFormat }) => numberFormat && escapeHtml(numberFormat))
  const ofAxes = new Map<string | undefined, string | undefined>()
  let place = 0
  const written = markup.replaceAll(PLOT, (plot) => {
    const isShare = /<c:grouping\b[^>]*\bval="percentStacked"/.test(plot)
    for (const id of idsOfAxes(plot)) if (!ofAxes.has(id)) ofAxes.set(id, isShare ? undefined : formats[place])
    return plot.replaceAll(/<c:ser>[\s\S]*?<\/c:ser>/g, (series) => {
      const code = formats[place++]
      return series.replace(/<c:(val|yVal)>[\s\S]*?<\/c:\1>/, (values) =>
        code ? values.replace('<c:formatCode>General<', () => `<c:formatCode>${code}<`) : values,
      )
    })
  })
  return written.replaceAll(/<c:valAx>[\s\S]*?<\/c:valAx>/g, (axis) => {
    const code = ofAxes.get(idsOfAxes(axis)[0])
    const format = /<c:numFmt\b[^>]*\bsourceLinked="1"[^>]*>/
    return code ? axis.replace(format, () => `<c:numFmt formatCode="${code}" sourceLinked="1"/>`) : axis
  })
}

const LETTERS = /<a:(?:defRPr|rPr)\b[^>]*[^/]>\s*(?:<a:ln\b[\s\S]*?<\/a:ln>\s*)?<a:solidFill>\s*<a:srgbClr\b/

/** Whether somebody gave texts of a chart a colour that doesn't follow the theme. */
export const hasOwnLetters = (markup: string): boolean => LETTERS.test(markup)

/** A chart on the white of its sheet stands on the theme's ground elsewhere, unless its letters are made for white. */
export const withGroundOfTheme = (markup: string): string =>
  hasOwnLetters(markup)
    ? markup
    : markup.replace(
        /(<\/c:chart><c:spPr><a:solidFill>)<a:srgbClr val="FFFFFF"\/>/i,
        (_, start: string) => `${start}<a:schemeClr val="bg1"/>`,
      )

/** Whether a part holds a chart of the newer kinds, such as a waterfall, which only some documents can keep. */
export const isExtendedChart = (markup: string): boolean => /<cx:chartSpace\b/.test(markup)

/** Whether a text is a whole chart part that needs nothing beside it. */
export const isChartMarkup = (text: string): boolean =>
  /^\s*(?:<\?xml[^>]*>\s*)?<(?:\w+:)?chartSpace\b/.test(text) && /<(?:\w+:)?plotArea\b/.test(text)

/**
 * The series as columns of one table, which share its rows. The branches of a treemap have leaves of their own, and of
 * the rings of a sunburst the last one has them all.
 */
export function seriesOfTable({ type, series }: Pick<RenderChart, 'type' | 'series'>): RenderChart['series'] {
  if (type === 'sunburstChart') return series.slice(-1)
  if (type !== 'treemapChart') return series
  const categories = series.flatMap((branch) => branch.categories ?? [])
  let above = 0
  return series.map((branch) => {
    const values = [...Array.from({ length: above }, () => null), ...branch.values]
    above = values.length
    return { ...branch, categories, values }
  })
}

/** Shares are written as people see them; other numbers stay as exact as they are. */
const writtenValue = (value: number | null | undefined, format: string | undefined): string =>
  typeof value === 'number' && isChartPercentFormat(format) ? formatChartValue(value, format) : String(value ?? '')

/** As a spreadsheet takes it: the title, a column for each series, a row for each category, dates as the axis shows them. */
export function chartRows(chart: RenderChart): readonly (readonly string[])[] {
  const { title = '', axes, date1904 } = chart
  const series = seriesOfTable(chart)
  const [first] = series
  const { numberFormat = '' } = axes?.category ?? axes?.date ?? {}
  const format = isChartDateFormat(numberFormat) ? numberFormat : undefined
  const categories =
    first?.xValues?.map(String) ??
    first?.categories?.map((category) => String(formatChartCategoryAxisValue(category, format, date1904))) ??
    first?.values.map((_, index) => `${index + 1}`)
  return [
    [title, ...series.map(({ name = '' }) => name)],
    ...(categories ?? []).map((category, index) => [
      category,
      ...series.map(({ values, numberFormat }) => writtenValue(values[index], numberFormat)),
    ]),
  ]
}

export const rowsOfChartMarkup = (markup: string) => chartRows(readRenderChart(parseXmlElement(markup)))

/** The same for pages and letters. */
export function chartRowsHtml(rows: readonly (readonly string[])[]): string {
  const body = rows.map((cells, row) => {
    const shown = cells.map((cell, column) =>
      row && column ? `<td>${escapeHtml(cell)}</td>` : `<th>${escapeHtml(cell)}</th>`,
    )
    return `<tr>${shown.join('')}</tr>`
  })
  return `<table border="1" cellpadding="4" style="border-collapse:collapse"><tbody>${body.join('')}</tbody></table>`
}
