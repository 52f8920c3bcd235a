/*
 * Writes the whole XML part of a waterfall chart as one string, from a chart's title, legend,
 * labels and series. Each series yields two pieces, a data block with the formulas of its cells
 * and a series element, joined by the index they share. Both axes and the list of subtotals are
 * always written, the rest only where the chart has it.
 */
import { declaredPrefixes, escapeHtml } from '@/ooxml'
import { type NewChart, solidFill } from './new-chart'

/** The part of a new waterfall in a workbook, whose cells have its values. */
export function newWaterfallMarkup({ series, title, legend, dataLabels }: NewChart): string {
  const from = (formula: string | undefined) => (formula ? `<cx:f>${escapeHtml(formula)}</cx:f>` : '')
  const data = series.map(({ sources }, id) => {
    // The names are left out altogether when there is no formula for them, while the values keep
    // their element even if it is empty.
    const names = sources?.categories ? `<cx:strDim type="cat">${from(sources.categories)}</cx:strDim>` : ''
    return `<cx:data id="${id}">${names}<cx:numDim type="val">${from(sources?.values)}</cx:numDim></cx:data>`
  })
  const labels = dataLabels?.showValue
    ? '<cx:dataLabels pos="outEnd"><cx:visibility seriesName="0" categoryName="0" value="1"/></cx:dataLabels>'
    : ''
  const written = series.map(({ name = '', color, sources, subtotals = [] }, id) => {
    // Each subtotal is the index of a point that stands for a sum: `[4]` marks the fifth one.
    const totals = subtotals.map((point) => `<cx:idx val="${point}"/>`).join('')
    return (
      `<cx:series layoutId="waterfall"><cx:tx><cx:txData>${from(sources?.name)}<cx:v>${escapeHtml(name)}</cx:v></cx:txData></cx:tx>` +
      `${color ? `<cx:spPr>${solidFill(color)}</cx:spPr>` : ''}${labels}<cx:dataId val="${id}"/>` +
      `<cx:layoutPr><cx:subtotals>${totals}</cx:subtotals></cx:layoutPr></cx:series>`
    )
  })
  const heading = title
    ? `<cx:title pos="t" align="ctr" overlay="0"><cx:tx><cx:txData><cx:v>${escapeHtml(title)}</cx:v></cx:txData></cx:tx></cx:title>`
    : ''
  // The test fails on the empty string, so `legend` is present wherever its position is read.
  const position = /^[lrtb]$/.test(legend?.position ?? '') ? legend!.position : 'r'
  return (
    '<?xml version="1.0" encoding="UTF-8" standalone="yes"?>\n' +
    `<cx:chartSpace${declaredPrefixes('a r cx')}><cx:chartData>${data.join('')}</cx:chartData><cx:chart>${heading}` +
    `<cx:plotArea><cx:plotAreaRegion>${written.join('')}</cx:plotAreaRegion>` +
    '<cx:axis id="0"><cx:catScaling gapWidth="0.5"/><cx:tickLabels/></cx:axis>' +
    '<cx:axis id="1"><cx:valScaling/><cx:majorGridlines/><cx:tickLabels/></cx:axis></cx:plotArea>' +
    `${legend && legend.visible !== false ? `<cx:legend pos="${position}" align="ctr" overlay="0"/>` : ''}</cx:chart></cx:chartSpace>`
  )
}
