/*
 * Builds the XML of one extended chart part as a string, from the record of a new chart. The
 * kind's entry in `chartKind` decides the layout and whether there are axes, and both steer every
 * later choice: the type of the numbers, the labels, the colours and the layout properties. Cells
 * are named by formula only, so no values or category texts are written here. Data blocks and
 * series are built apart and meet again through their index.
 */
import { declaredPrefixes, escapeHtml } from '@/ooxml'
import { chartKind } from '../kinds'
import { type NewChart, type NewChartSeries, solidFill } from './new-chart'

/** What a series of each of the newer kinds says of its layout. */
const LAYOUTS: Readonly<Record<string, (series: NewChartSeries) => string>> = {
  // Subtotals are indexes of points: `[0, 3]` writes two entries, for the first and the fourth.
  // Without any, the element is still written, but empty.
  waterfall: ({ subtotals = [] }) =>
    `<cx:subtotals>${subtotals.map((point) => `<cx:idx val="${point}"/>`).join('')}</cx:subtotals>`,
  treemap: () => '<cx:parentLabelLayout val="overlapping"/>',
  clusteredColumn: () => '<cx:binning intervalClosed="r"/>',
  boxWhisker: () =>
    '<cx:visibility meanLine="0" meanMarker="1" nonoutliers="0" outliers="1"/><cx:statistics quartileMethod="exclusive"/>',
}

const AXES =
  '<cx:axis id="0"><cx:catScaling gapWidth="0.5"/><cx:tickLabels/></cx:axis>' +
  '<cx:axis id="1"><cx:valScaling/><cx:majorGridlines/><cx:tickLabels/></cx:axis>'

/** The part of a new chart of the newer kinds, such as a waterfall, in a workbook, whose cells have its values. */
export function newExtendedMarkup({ type, series, title, legend, dataLabels }: NewChart): string {
  // A type that `chartKind` doesn't know is written as a waterfall, and as its `axes` stay
  // undefined, it gets axes too.
  const { layoutId = 'waterfall', axes } = chartKind(type) ?? {}
  const from = (formula: string | undefined) => (formula ? `<cx:f>${escapeHtml(formula)}</cx:f>` : '')
  const dimension = axes === 'none' ? 'size' : 'val'
  // The index becomes the block's id, and the series with the same index points to it below, so
  // both lists must keep one order.
  const data = series.map(({ sources }, id) => {
    const names = sources?.categories ? `<cx:strDim type="cat">${from(sources.categories)}</cx:strDim>` : ''
    return `<cx:data id="${id}">${names}<cx:numDim type="${dimension}">${from(sources?.values)}</cx:numDim></cx:data>`
  })
  const place = layoutId === 'waterfall' ? ' pos="outEnd"' : ''
  // Without axes nothing else would name the points, so labels appear there even when values
  // aren't asked for, with names on and values off.
  const saysNames = axes === 'none' ? 1 : 0
  const labels =
    dataLabels?.showValue || saysNames
      ? `<cx:dataLabels${place}><cx:visibility seriesName="0" categoryName="${saysNames}" value="${dataLabels?.showValue ? 1 : 0}"/></cx:dataLabels>`
      : ''
  const written = series.map((one, id) => {
    const { name = '', color, sources } = one
    const layout = LAYOUTS[layoutId]?.(one)
    return (
      `<cx:series layoutId="${layoutId}"><cx:tx><cx:txData>${from(sources?.name)}<cx:v>${escapeHtml(name)}</cx:v></cx:txData></cx:tx>` +
      `${color && axes !== 'none' ? `<cx:spPr>${solidFill(color)}</cx:spPr>` : ''}${labels}<cx:dataId val="${id}"/>` +
      `${layout ? `<cx:layoutPr>${layout}</cx:layoutPr>` : ''}</cx:series>`
    )
  })
  const heading = title
    ? `<cx:title pos="t" align="ctr" overlay="0"><cx:tx><cx:txData><cx:v>${escapeHtml(title)}</cx:v></cx:txData></cx:tx></cx:title>`
    : ''
  // Only the four single letters pass. A missing position or one such as "tr" becomes "r".
  const position = /^[lrtb]$/.test(legend?.position ?? '') ? legend!.position : 'r'
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
    `<cx:chartSpace${declaredPrefixes('a r cx')}><cx:chartData>${data.join('')}</cx:chartData><cx:chart>${heading}` +
    `<cx:plotArea><cx:plotAreaRegion>${written.join('')}</cx:plotAreaRegion>${axes === 'none' ? '' : AXES}</cx:plotArea>` +
    `${legend && legend.visible !== false ? `<cx:legend pos="${position}" align="ctr" overlay="0"/>` : ''}</cx:chart></cx:chartSpace>`
  )
}
