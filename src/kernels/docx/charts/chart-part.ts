/*
 * Turns a chart model into the XML text of a DrawingML chart part, and into the rows of the sheet
 * that stands behind it. `writeChartPart` wraps the plot from `plotXml`, which writes the series
 * first and then the axes they use. Series data is written twice over: as a reference into Sheet1
 * and as a cache of the same values. The two outputs meet only through cell positions, so
 * `chartRows` and the column numbers in `writeSeries` must change together. Child elements follow
 * the fixed sequence of the chart schema, so their order in the strings matters.
 */
import {
  type CellRange,
  formulaOf,
  type DrawingmlChartModel,
  drawingmlChartLegendPositionToOoxml,
} from '@/graphics/charts'
import { escapeXml10Text } from '@/ooxml'
import { tag, writeAttributes } from '../write/property-table'

type Series = DrawingmlChartModel['series'][number]
type Value = string | number | null

/** The sheet behind a new chart: categories in the first column, a column for each series. */
export function chartRows({ series, kind }: DrawingmlChartModel): Value[][] {
  const [first] = series
  // Just the first series supplies the first column. A scatter chart without x values falls back
  // to the categories there.
  const categories: readonly Value[] = (kind === 'scatter' && first?.xValues) || first?.categories || []
  // The longest column sets the number of rows, and shorter ones are filled up with null. With no
  // series at all, just the heading row with its empty corner remains.
  const length = Math.max(categories.length, ...series.map((one) => one.values.length))
  const names = series.map((one, index) => one.name ?? `Series ${index + 1}`)
  return [
    ['', ...names],
    ...Array.from({ length }, (_, row) => [categories[row] ?? null, ...series.map((one) => one.values[row] ?? null)]),
  ]
}

/**
 * Columns and rows count from 1, and the range runs downwards: `column(3, 2, 4)` is C2 to C5.
 */
const column = (number: number, row: number, count: number): CellRange => ({
  sheet: 'Sheet1',
  column: number,
  row,
  count,
  isAcross: false,
})

function cells(range: CellRange, values: readonly Value[]): string {
  // One string turns the whole range into text. Nulls do not count as strings, so a series with
  // gaps stays numeric, and so does an empty list.
  const isNumeric = values.every((value) => typeof value !== 'string')
  // A null writes no point but keeps its place in the count: `[3, null, 5]` gives a `ptCount` of 3
  // with points at `idx` 0 and 2.
  const points = values
    .map((value, index) =>
      value === null ? '' : `<c:pt idx="${index}"><c:v>${escapeXml10Text(String(value))}</c:v></c:pt>`,
    )
    .join('')
  const kind = isNumeric ? 'num' : 'str'
  const format = isNumeric ? '<c:formatCode>General</c:formatCode>' : ''
  return (
    `<c:${kind}Ref><c:f>${escapeXml10Text(formulaOf(range))}</c:f><c:${kind}Cache>${format}` +
    `<c:ptCount val="${values.length}"/>${points}</c:${kind}Cache></c:${kind}Ref>`
  )
}

function writeSeries(series: Series, index: number, kind: DrawingmlChartModel['kind']): string {
  // The fallback name has to equal the one in `chartRows`, or the cached name would differ from
  // the cell it refers to.
  const { values, categories, xValues = [], name = `Series ${index + 1}`, color } = series
  const isScatter = kind === 'scatter'
  // Without a colour of its own a series takes a theme accent, starting over after six: index 6 is
  // accent1 again.
  const paint = color ? tag('a:srgbClr', { val: color }) : tag('a:schemeClr', { val: `accent${(index % 6) + 1}` })
  const fill = `<a:solidFill>${paint}</a:solidFill>`
  const line = kind === 'line' ? `<a:ln w="28575" cap="rnd">${fill}<a:round/></a:ln>` : ''
  const looks = {
    column: fill,
    bar: fill,
    line,
    // Points only; each slice of a pie takes a colour of its own.
    scatter: '<a:ln w="19050"><a:noFill/></a:ln>',
    pie: '',
    unsupported: '',
  }
  const look = looks[kind] ? `<c:spPr>${looks[kind]}</c:spPr>` : ''
  const marker = kind === 'line' ? '<c:marker><c:symbol val="none"/></c:marker>' : ''
  // Lines would be rounded without it.
  const shape = kind === 'line' || isScatter ? '<c:smooth val="0"/>' : ''
  const labels: readonly Value[] = isScatter ? xValues : categories
  // The first column belongs to the categories, so series `index` sits in column `index + 2`, with
  // its name in row 1 and its values from row 2. Without labels the whole category element is left
  // out.
  const across = labels.length > 0 ? cells(column(1, 2, labels.length), labels) : ''
  const [x, y] = isScatter ? ['xVal', 'yVal'] : ['cat', 'val']
  return (
    `<c:ser><c:idx val="${index}"/><c:order val="${index}"/><c:tx>${cells(column(index + 2, 1, 1), [name])}</c:tx>` +
    `${look}${marker}${across && `<c:${x}>${across}</c:${x}>`}` +
    `<c:${y}>${cells(column(index + 2, 2, values.length), values)}</c:${y}>${shape}</c:ser>`
  )
}

/**
 * An undefined title writes nothing, while an empty string still writes a title element.
 */
const titleXml = (text: string | undefined) =>
  text === undefined
    ? ''
    : `<c:title><c:tx><c:rich><a:bodyPr/><a:p><a:r><a:t>${escapeXml10Text(text)}</a:t></a:r></a:p></c:rich></c:tx><c:overlay val="0"/></c:title>`

type Axis = DrawingmlChartModel['valueAxis']

function axisXml(name: string, id: number, other: number, position: string, axis: Axis): string {
  // Gridlines are on by default for value axes. Both axes of a scatter chart are value axes, so
  // both get them unless the model says otherwise.
  const { min, max, majorUnit, numberFormat, title, showMajorGridlines = name === 'valAx' } = axis ?? {}
  const scaling = `${tag('c:max', { val: max })}${tag('c:min', { val: min })}`
  return (
    `<c:${name}><c:axId val="${id}"/><c:scaling><c:orientation val="minMax"/>${scaling}</c:scaling><c:delete val="0"/>` +
    `<c:axPos val="${position}"/>${showMajorGridlines ? '<c:majorGridlines/>' : ''}${titleXml(title)}` +
    `<c:numFmt${writeAttributes({ formatCode: numberFormat ?? 'General', sourceLinked: !numberFormat })}/>` +
    '<c:majorTickMark val="out"/><c:minorTickMark val="none"/><c:tickLblPos val="nextTo"/>' +
    `<c:crossAx val="${other}"/><c:crosses val="autoZero"/>${name === 'valAx' ? tag('c:majorUnit', { val: majorUnit }) : ''}</c:${name}>`
  )
}

function labelsXml(labels: DrawingmlChartModel['dataLabels']): string {
  // Missing labels and hidden labels both write nothing. Otherwise the value is shown unless
  // switched off, while names and percentages have to be switched on.
  if (!labels || labels.visible === false) return ''
  return (
    `<c:dLbls>${tag('c:dLblPos', { val: labels.position })}<c:showLegendKey val="0"/>` +
    `<c:showVal val="${labels.showValue === false ? 0 : 1}"/><c:showCatName val="${labels.showCategoryName ? 1 : 0}"/>` +
    `<c:showSerName val="${labels.showSeriesName ? 1 : 0}"/><c:showPercent val="${labels.showPercent ? 1 : 0}"/>` +
    '<c:showBubbleSize val="0"/></c:dLbls>'
  )
}

/**
 * The ids tie the plot to its axes: the chart element lists both, and each axis names the other as
 * the one it crosses. They must differ from each other.
 */
const [ACROSS, UP] = [111111111, 222222222]

function plotXml(data: DrawingmlChartModel): string {
  const { kind, dataLabels, categoryAxis, valueAxis } = data
  // The labels come straight after the last series and so apply to the whole chart, not to one
  // series.
  const series = data.series.map((one, index) => writeSeries(one, index, kind)).join('') + labelsXml(dataLabels)
  const ids = `<c:axId val="${ACROSS}"/><c:axId val="${UP}"/>`
  // A pie has no axes, so it leaves before they are built.
  if (kind === 'pie') return `<c:pieChart><c:varyColors val="1"/>${series}<c:firstSliceAng val="0"/></c:pieChart>`
  // A bar chart lies on its side: its categories go to the left and its values to the bottom.
  const isBar = kind === 'bar'
  const axes =
    axisXml(kind === 'scatter' ? 'valAx' : 'catAx', ACROSS, UP, isBar ? 'l' : 'b', categoryAxis) +
    axisXml('valAx', UP, ACROSS, isBar ? 'b' : 'l', valueAxis)
  if (kind === 'scatter') {
    return `<c:scatterChart><c:scatterStyle val="lineMarker"/><c:varyColors val="0"/>${series}${ids}</c:scatterChart>${axes}`
  }
  if (kind === 'line') {
    return `<c:lineChart><c:grouping val="standard"/><c:varyColors val="0"/>${series}<c:marker val="1"/>${ids}</c:lineChart>${axes}`
  }
  // Columns and bars share one element and differ in `barDir`. A kind not handled above also ends
  // here, as columns.
  return (
    `<c:barChart><c:barDir val="${isBar ? 'bar' : 'col'}"/><c:grouping val="clustered"/><c:varyColors val="0"/>` +
    `${series}<c:gapWidth val="${data.gapWidth ?? 150}"/>${ids}</c:barChart>${axes}`
  )
}

/** The part of a new chart. `workbookId` is its relationship to the workbook. */
export function writeChartPart(data: DrawingmlChartModel, workbookId: string, isStrict: boolean): string {
  // Strict documents use another namespace base, without the year in the path. All three
  // namespaces have to switch together.
  const base = isStrict ? 'http://purl.oclc.org/ooxml' : 'http://schemas.openxmlformats.org'
  const year = isStrict ? '' : '/2006'
  const { legend, title, style } = data
  // A model without a legend entry still gets a legend, at the bottom. Just `visible: false`
  // leaves it out.
  const position = drawingmlChartLegendPositionToOoxml(legend?.position ?? 'bottom')
  const legendXml =
    legend?.visible === false ? '' : `<c:legend>${tag('c:legendPos', { val: position })}<c:overlay val="0"/></c:legend>`
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>' +
    `<c:chartSpace xmlns:c="${base}/drawingml${year}/chart" xmlns:a="${base}/drawingml${year}/main" ` +
    `xmlns:r="${base}/officeDocument${year}/relationships">${tag('c:style', { val: style })}<c:chart>${titleXml(title)}` +
    `<c:autoTitleDeleted val="${title === undefined ? 1 : 0}"/><c:plotArea><c:layout/>${plotXml(data)}</c:plotArea>` +
    `${legendXml}<c:plotVisOnly val="1"/><c:dispBlanksAs val="gap"/></c:chart>` +
    `<c:externalData r:id="${workbookId}"><c:autoUpdate val="0"/></c:externalData></c:chartSpace>`
  )
}
