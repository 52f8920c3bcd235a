import { escapeXml10Text } from '@/ooxml'
import type { CellValue, ChartData, ChartRecord, ChartSeries, ChartTrendline } from '@/spreadsheet/session/model'
import { SourceElement } from '../package/source-element'
import { childOf, childrenOf, parseXmlTree, type XmlNode } from '../package/xml-tree'
import { writeDrawingColor } from './drawing-color'

const CHART = 'http://schemas.openxmlformats.org/drawingml/2006/chart'
const DRAWING = 'http://schemas.openxmlformats.org/drawingml/2006/main'
const RELATIONSHIPS = 'http://schemas.openxmlformats.org/officeDocument/2006/relationships'

const EMPTY_CHART =
  '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
  `<c:chartSpace xmlns:c="${CHART}" xmlns:a="${DRAWING}" xmlns:r="${RELATIONSHIPS}"><c:roundedCorners val="0"/>` +
  '<c:chart><c:autoTitleDeleted val="0"/><c:plotArea><c:layout/></c:plotArea><c:plotVisOnly val="1"/>' +
  '<c:dispBlanksAs val="gap"/></c:chart></c:chartSpace>'

const SPACE_ORDER = [
  'c:date1904',
  'c:lang',
  'c:roundedCorners',
  'mc:AlternateContent',
  'c:style',
  'c:clrMapOvr',
  'c:pivotSource',
  'c:protection',
  'c:chart',
  'c:spPr',
  'c:txPr',
  'c:externalData',
  'c:printSettings',
  'c:userShapes',
  'c:extLst',
]
const CHART_ORDER = [
  'c:title',
  'c:autoTitleDeleted',
  'c:pivotFmts',
  'c:view3D',
  'c:floor',
  'c:sideWall',
  'c:backWall',
  'c:plotArea',
  'c:legend',
  'c:plotVisOnly',
  'c:dispBlanksAs',
  'c:extLst',
]
const SERIES_ORDER = [
  'c:idx',
  'c:order',
  'c:tx',
  'c:spPr',
  'c:invertIfNegative',
  'c:marker',
  'c:explosion',
  'c:dPt',
  'c:dLbls',
  'c:trendline',
  'c:errBars',
  'c:cat',
  'c:xVal',
  'c:val',
  'c:yVal',
  'c:smooth',
  'c:shape',
  'c:extLst',
]
const AXIS_ORDER = [
  'c:axId',
  'c:scaling',
  'c:delete',
  'c:axPos',
  'c:majorGridlines',
  'c:minorGridlines',
  'c:title',
  'c:numFmt',
]
const LEGEND_POSITIONS = { left: 'l', right: 'r', topRight: 'tr', top: 't', bottom: 'b' } as const

const PLOTS: Readonly<Record<string, string>> = {
  column: 'c:barChart',
  bar: 'c:barChart',
  line: 'c:lineChart',
  pie: 'c:pieChart',
  doughnut: 'c:doughnutChart',
  scatter: 'c:scatterChart',
}
/** Kinds that are written for new charts only: there the rest of a part that says more can't be lost. */
const NEW_PLOTS: Readonly<Record<string, string>> = { areaChart: 'c:areaChart', radarChart: 'c:radarChart' }

/**
 * The part of a chart with what its record says. With the part that it had, everything else in it stays: axes' scales,
 * text formats, unknown children. `before` is the record of that part.
 */
export function writeChart(
  chart: ChartRecord,
  data: ChartData | undefined,
  source?: string,
  before?: ChartRecord,
): string {
  const text = source ?? EMPTY_CHART
  const root = parseXmlTree(text)
  const old = childOf(root, 'c:chart')
  const space = new SourceElement(text, root, 'chartSpace')
  const element = new SourceElement(text, old, 'chart')
  const differs = (...names: readonly (keyof ChartRecord)[]) =>
    before === undefined || names.some((name) => JSON.stringify(chart[name]) !== JSON.stringify(before[name]))

  if (differs('title')) {
    element.setChild('c:title', chart.title ? writeTitle(chart.title) : '', CHART_ORDER)
    element.setChild('c:autoTitleDeleted', `<c:autoTitleDeleted val="${chart.title ? 0 : 1}"/>`, CHART_ORDER)
  }
  if (differs('legend')) {
    const { visible = true, position = 'right' } = chart.legend ?? {}
    const legend = new SourceElement(text, childOf(old, 'c:legend'), 'c:legend')
    legend.setChild('c:legendPos', `<c:legendPos val="${LEGEND_POSITIONS[position]}"/>`, [
      'c:legendPos',
      'c:legendEntry',
      'c:layout',
      'c:overlay',
    ])
    element.setChild('c:legend', visible ? String(legend) : '', CHART_ORDER)
  }
  const plotName = PLOTS[chart.type] ?? (source === undefined ? NEW_PLOTS[chart.type] : undefined)
  if (
    plotName &&
    differs('type', 'series', 'stacked', 'smooth', 'showDataLabels', 'categoryAxisTitle', 'valueAxisTitle', 'style')
  ) {
    const area = writePlotArea(text, childOf(old, 'c:plotArea'), plotName, chart, data, before)
    element.setChild('c:plotArea', area, CHART_ORDER)
  } else if (!plotName && before && differs('series')) {
    // A kind that isn't drawn: only its references follow.
    const area = childOf(old, 'c:plotArea')
    if (area)
      element.setChild(
        'c:plotArea',
        followReferences(text.slice(area.start, area.end), before.series, chart.series),
        CHART_ORDER,
      )
  }
  space.setChild('c:chart', String(element), SPACE_ORDER)
  if (differs('style') && chart.style?.background) {
    space.setChild('c:spPr', `<c:spPr>${solidFill(chart.style.background)}</c:spPr>`, SPACE_ORDER)
  }
  return text.slice(0, root.start) + String(space) + text.slice(root.end)
}

const solidFill = (color: string) => `<a:solidFill>${writeDrawingColor(color)}</a:solidFill>`

function writeTitle(title: string): string {
  const lines = title.split('\n').map((line) => `<a:p><a:r><a:t>${escapeXml10Text(line)}</a:t></a:r></a:p>`)
  return `<c:title><c:tx><c:rich><a:bodyPr/><a:lstStyle/>${lines.join('')}</c:rich></c:tx><c:overlay val="0"/></c:title>`
}

function followReferences(text: string, before: readonly ChartSeries[], after: readonly ChartSeries[]): string {
  const moved = new Map<string, string>()
  before.forEach((old, index) => {
    for (const name of ['nameSource', 'categoriesSource', 'xValuesSource', 'valuesSource'] as const) {
      const [from, to] = [old[name], after[index]?.[name]]
      if (from !== undefined && to !== undefined && from !== to) moved.set(escapeXml10Text(from), escapeXml10Text(to))
    }
  })
  return text.replace(
    /(<(?:[\w.-]+:)?f>)([^<]*)/g,
    (_, start: string, reference: string) => start + (moved.get(reference) ?? reference),
  )
}

function writePlotArea(
  text: string,
  area: XmlNode | undefined,
  plotName: string,
  chart: ChartRecord,
  data: ChartData | undefined,
  before: ChartRecord | undefined,
): string {
  const { type, stacked = false, smooth = false, showDataLabels = false, style } = chart
  const oldPlots = (area?.children ?? []).filter(({ name }) => /^c:\w+Chart$/.test(name))
  const isSameKind = before?.type === type && oldPlots.every(({ name }) => name === plotName)
  const oldSeries = isSameKind ? oldPlots.flatMap((plot) => childrenOf(plot, 'c:ser')) : []
  const isRound = type === 'pie' || type === 'doughnut'
  const isScatter = type === 'scatter'
  const axisNodes = (area?.children ?? []).filter(({ name }) => /^c:\w+Ax$/.test(name))
  const hasSecondary = !isRound && chart.series.some(({ axis }) => axis === 'secondary')
  const keepsAxes = isSameKind && axisNodes.length === (hasSecondary ? 4 : 2)
  const ids = keepsAxes
    ? axisIdsOf(oldPlots)
    : [
        ['111111111', '111111112'],
        ['111111113', '111111114'],
      ]

  const plot = (series: readonly ChartSeries[], axisIds: readonly string[], node: XmlNode | undefined) => {
    const items = series.map((one) => {
      const position = chart.series.indexOf(one)
      const old = oldSeries[position]
      return writeSeries(text, old, one, position, chart, data?.series[position], before?.series[position])
    })
    if (node && isSameKind) {
      const kept = new SourceElement(text, node, plotName).setChild('c:ser', items.join(''))
      if (before.stacked !== stacked) {
        kept.setChild('c:grouping', `<c:grouping val="${groupingOf(type, stacked)}"/>`, ['c:barDir', 'c:grouping'])
        if (plotName === 'c:barChart')
          kept.setChild('c:overlap', stacked ? '<c:overlap val="100"/>' : '', [
            'c:barDir',
            'c:grouping',
            'c:varyColors',
            'c:ser',
            'c:dLbls',
            'c:gapWidth',
            'c:overlap',
          ])
      }
      if (before.showDataLabels !== showDataLabels)
        kept.setChild('c:dLbls', dataLabels(showDataLabels), [
          'c:barDir',
          'c:grouping',
          'c:varyColors',
          'c:scatterStyle',
          'c:ser',
          'c:dLbls',
        ])
      return String(kept)
    }
    const axes = isRound ? '' : axisIds.map((id) => `<c:axId val="${id}"/>`).join('')
    const head =
      plotName === 'c:barChart'
        ? `<c:barDir val="${type === 'bar' ? 'bar' : 'col'}"/><c:grouping val="${groupingOf(type, stacked)}"/>`
        : plotName === 'c:lineChart' || plotName === 'c:areaChart'
          ? `<c:grouping val="${groupingOf(type, stacked)}"/>`
          : plotName === 'c:radarChart'
            ? '<c:radarStyle val="marker"/>'
            : isScatter
              ? `<c:scatterStyle val="${smooth ? 'smoothMarker' : 'lineMarker'}"/>`
              : ''
    const tail =
      plotName === 'c:barChart'
        ? `<c:gapWidth val="150"/>${stacked ? '<c:overlap val="100"/>' : ''}`
        : plotName === 'c:lineChart'
          ? '<c:marker val="1"/>'
          : type === 'pie'
            ? '<c:firstSliceAng val="0"/>'
            : type === 'doughnut'
              ? '<c:firstSliceAng val="0"/><c:holeSize val="50"/>'
              : ''
    return `<${plotName}>${head}<c:varyColors val="${isRound ? 1 : 0}"/>${items.join('')}${dataLabels(showDataLabels)}${tail}${axes}</${plotName}>`
  }

  const primary = chart.series.filter(({ axis }) => !hasSecondary || axis !== 'secondary')
  const secondary = hasSecondary ? chart.series.filter(({ axis }) => axis === 'secondary') : []
  const plots = [
    ...(primary.length || !secondary.length ? [plot(primary, ids[0]!, oldPlots[0])] : []),
    ...(secondary.length ? [plot(secondary, ids[1]!, oldPlots[1])] : []),
  ]
  const axes = isRound
    ? ''
    : keepsAxes
      ? axisNodes
          .map((node, index) => {
            const title =
              node.name === 'c:valAx' && (!isScatter || index % 2 === 1)
                ? chart.valueAxisTitle
                : chart.categoryAxisTitle
            const old =
              node.name === 'c:valAx' && (!isScatter || index % 2 === 1)
                ? before?.valueAxisTitle
                : before?.categoryAxisTitle
            if (title === old || index > 1) return text.slice(node.start, node.end)
            return String(
              new SourceElement(text, node, node.name).setChild('c:title', title ? writeTitle(title) : '', AXIS_ORDER),
            )
          })
          .join('')
      : [ids[0]!, ...(secondary.length ? [ids[1]!] : [])]
          .map((pair, index) => axisPair(chart, pair, index > 0))
          .join('')
  const layout = childOf(area, 'c:layout')
  const rest = (area?.children ?? []).filter(
    ({ name }) => name === 'c:dTable' || name === 'c:spPr' || name === 'c:extLst',
  )
  const ground =
    style?.plotBackground && style.plotBackground !== before?.style?.plotBackground
      ? `<c:spPr>${solidFill(style.plotBackground)}</c:spPr>`
      : ''
  const kept = rest.filter(({ name }) => !ground || name !== 'c:spPr').map((node) => text.slice(node.start, node.end))
  return `<c:plotArea>${layout ? text.slice(layout.start, layout.end) : '<c:layout/>'}${plots.join('')}${axes}${ground}${kept.join('')}</c:plotArea>`
}

function axisIdsOf(plots: readonly XmlNode[]): string[][] {
  return plots.map((plot) => childrenOf(plot, 'c:axId').map(({ attributes }) => attributes.val ?? ''))
}

function groupingOf(type: string, stacked: boolean): string {
  return stacked ? 'stacked' : type === 'line' || type === 'areaChart' ? 'standard' : 'clustered'
}

function dataLabels(visible: boolean): string {
  const flags = ['c:showLegendKey', 'c:showVal', 'c:showCatName', 'c:showSerName', 'c:showPercent', 'c:showBubbleSize']
  return `<c:dLbls>${flags.map((name) => `<${name} val="${name === 'c:showVal' && visible ? 1 : 0}"/>`).join('')}</c:dLbls>`
}

function axisPair(chart: ChartRecord, [category, value]: readonly string[], isSecondary: boolean): string {
  const isBar = chart.type === 'bar'
  const isScatter = chart.type === 'scatter'
  const axis = (
    name: string,
    id: string,
    cross: string,
    position: string,
    title: string | undefined,
    extra: string,
    isDeleted = false,
  ) =>
    `<${name}><c:axId val="${id}"/><c:scaling><c:orientation val="minMax"/></c:scaling><c:delete val="${isDeleted ? 1 : 0}"/>` +
    `<c:axPos val="${position}"/>${name === 'c:valAx' && !isSecondary && extra !== 'x' ? '<c:majorGridlines/>' : ''}` +
    `${title && !isSecondary ? writeTitle(title) : ''}<c:numFmt formatCode="General" sourceLinked="1"/>` +
    `<c:majorTickMark val="out"/><c:minorTickMark val="none"/><c:tickLblPos val="nextTo"/><c:crossAx val="${cross}"/>` +
    `<c:crosses val="${isSecondary && extra !== 'x' ? 'max' : 'autoZero'}"/></${name}>`
  return (
    axis(
      isScatter ? 'c:valAx' : 'c:catAx',
      category!,
      value!,
      isBar ? 'l' : 'b',
      chart.categoryAxisTitle,
      'x',
      isSecondary,
    ) +
    axis('c:valAx', value!, category!, isSecondary ? (isBar ? 't' : 'r') : isBar ? 'b' : 'l', chart.valueAxisTitle, '')
  )
}

function writeSeries(
  text: string,
  node: XmlNode | undefined,
  series: ChartSeries,
  position: number,
  chart: ChartRecord,
  data: ChartData['series'][number] | undefined,
  before: ChartSeries | undefined,
): string {
  const { type, smooth, style } = chart
  const isScatter = type === 'scatter'
  const element = new SourceElement(text, node, 'c:ser')
  const put = (name: string, xml: string) => element.setChild(name, xml, SERIES_ORDER)
  if (!node) {
    put('c:idx', `<c:idx val="${position}"/>`)
    put('c:order', `<c:order val="${position}"/>`)
  }
  const name = data?.name ?? series.name ?? ''
  put(
    'c:tx',
    series.nameSource
      ? `<c:tx><c:strRef><c:f>${escapeXml10Text(series.nameSource)}</c:f>${textCache([name])}</c:strRef></c:tx>`
      : name
        ? `<c:tx><c:v>${escapeXml10Text(name)}</c:v></c:tx>`
        : '',
  )
  const color = series.color ?? (node ? undefined : style?.palette?.[position % style.palette.length])
  if (color && color !== before?.color) {
    const line = `<a:ln w="28575" cap="rnd">${solidFill(color)}<a:round/></a:ln>`
    put('c:spPr', `<c:spPr>${type === 'line' || type === 'radarChart' || isScatter ? line : solidFill(color)}</c:spPr>`)
  }
  if (JSON.stringify(series.pointColors) !== JSON.stringify(before?.pointColors)) {
    const points = Object.entries(series.pointColors ?? {}).sort(([one], [other]) => Number(one) - Number(other))
    put(
      'c:dPt',
      points
        .map(
          ([index, point]) =>
            `<c:dPt><c:idx val="${index}"/><c:bubble3D val="0"/><c:spPr>${solidFill(point)}</c:spPr></c:dPt>`,
        )
        .join(''),
    )
  }
  if (JSON.stringify(series.trendline) !== JSON.stringify(before?.trendline))
    put('c:trendline', writeTrendline(series.trendline))
  if (JSON.stringify(series.errorBars) !== JSON.stringify(before?.errorBars))
    put('c:errBars', writeErrorBars(series, isScatter))
  const categories = isScatter ? series.xValuesSource : series.categoriesSource
  const shown = (isScatter ? data?.xValues : data?.categories) ?? []
  put(
    isScatter ? 'c:xVal' : 'c:cat',
    categories
      ? `<${isScatter ? 'c:xVal' : 'c:cat'}>${reference(categories, shown)}</${isScatter ? 'c:xVal' : 'c:cat'}>`
      : '',
  )
  const values = isScatter ? 'c:yVal' : 'c:val'
  put(values, `<${values}>${reference(series.valuesSource, data?.values ?? [], true)}</${values}>`)
  if (type === 'line' || isScatter) put('c:smooth', `<c:smooth val="${smooth ? 1 : 0}"/>`)
  return String(element)
}

function reference(
  source: string,
  values: readonly CellValue[],
  isNumber = values.every((value) => value === null || typeof value === 'number'),
): string {
  const formula = `<c:f>${escapeXml10Text(source.replace(/^=/, ''))}</c:f>`
  return isNumber
    ? `<c:numRef>${formula}${numberCache(values)}</c:numRef>`
    : `<c:strRef>${formula}${textCache(values)}</c:strRef>`
}

function points(values: readonly CellValue[]): string {
  const items = values.map((value, index) =>
    value === null ? '' : `<c:pt idx="${index}"><c:v>${escapeXml10Text(String(value))}</c:v></c:pt>`,
  )
  return `<c:ptCount val="${values.length}"/>${items.join('')}`
}

const textCache = (values: readonly CellValue[]) => `<c:strCache>${points(values)}</c:strCache>`
const numberCache = (values: readonly CellValue[]) =>
  `<c:numCache><c:formatCode>General</c:formatCode>${points(values)}</c:numCache>`

const TRENDLINES: Readonly<Record<ChartTrendline['type'], string>> = {
  linear: 'linear',
  exponential: 'exp',
  logarithmic: 'log',
  polynomial: 'poly',
  power: 'power',
  movingAverage: 'movingAvg',
}

function writeTrendline(line: ChartSeries['trendline']): string {
  if (!line) return ''
  const order = line.type === 'polynomial' ? `<c:order val="${line.order ?? 2}"/>` : ''
  const period = line.type === 'movingAverage' ? `<c:period val="${line.period ?? 2}"/>` : ''
  const flags = `<c:dispRSqr val="${line.displayRSquared ? 1 : 0}"/><c:dispEq val="${line.displayEquation ? 1 : 0}"/>`
  return `<c:trendline><c:trendlineType val="${TRENDLINES[line.type]}"/>${order}${period}${flags}</c:trendline>`
}

function writeErrorBars({ errorBars: bars }: ChartSeries, isScatter: boolean): string {
  if (!bars) return ''
  const kinds = {
    fixedValue: 'fixedVal',
    percentage: 'percentage',
    standardDeviation: 'stdDev',
    standardError: 'stdErr',
  }
  const value = bars.type === 'standardError' ? '' : `<c:val val="${bars.value ?? 1}"/>`
  return (
    `<c:errBars>${isScatter ? '<c:errDir val="y"/>' : ''}<c:errBarType val="${bars.direction ?? 'both'}"/>` +
    `<c:errValType val="${kinds[bars.type]}"/><c:noEndCap val="0"/>${value}</c:errBars>`
  )
}
