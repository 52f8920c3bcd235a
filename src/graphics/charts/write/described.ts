/*
 * Turns the words of documents into work for the chart writer: a description becomes the record of
 * a new chart, a patch becomes a run of edits on markup that is there. Both ways settle first
 * which known kind is meant, since that decides whether places travel as categories or as x
 * values. A change opens one `ChartEdit`, applies the parts of the patch to it in a fixed order
 * and reads its markup at the end.
 */
import { type ChartKind, chartKind } from '../kinds'
import { drawingmlChartLegendPositionToOoxml } from '../model/chart-xml'
import type { DrawingmlChartModel, DrawingmlChartPatch, DrawingmlChartSeries } from '../model/drawingml-chart'
import { ChartEdit } from './edit-chart'
import type { NewChart } from './new-chart'

/** A chart in the words of documents: "column", "bottom", colours without "#". */
export interface ChartDescription extends Partial<
  Pick<
    DrawingmlChartModel,
    | 'title'
    | 'style'
    | 'legend'
    | 'categoryAxis'
    | 'valueAxis'
    | 'dataLabels'
    | 'stacked'
    | 'gapWidth'
    | 'rawType'
    | 'drawing'
  >
> {
  /**
   * Any word may stand here: one that `chartKind` doesn't know goes on unchanged as the `type` of
   * the new chart.
   */
  readonly kind: string
  readonly series: readonly (Partial<
    Pick<DrawingmlChartSeries, 'name' | 'categories' | 'xValues' | 'bubbleSizes' | 'color' | 'pointColors'>
  > &
    Pick<DrawingmlChartSeries, 'values'>)[]
}

/** The kind of a chart that was read: what its record calls "unsupported" may be one that we know. */
export const describedKind = ({
  kind,
  rawType,
  drawing,
}: Pick<ChartDescription, 'kind' | 'rawType' | 'drawing'>): ChartKind | undefined =>
  chartKind(rawType ?? kind, drawing ?? (kind === 'bar' ? { barDirection: 'bar' } : {}))

/** The chart that a description asks for. */
export function newChartOf(description: ChartDescription): NewChart {
  const { title, style, series, legend, categoryAxis, valueAxis, dataLabels, stacked, gapWidth } = description
  const kind = describedKind(description)
  // With two axes of values, categories stand in for missing x values: "1" and "2.5" become 1 and
  // 2.5.
  const isPoints = kind?.axes === 'values'
  // A description without a legend gets one at the bottom; only `visible: false` leaves it out.
  // Labels show values unless the description says otherwise, because its own fields are spread
  // last.
  return {
    type: kind?.name ?? description.kind,
    ...(title !== undefined && { title }),
    ...(style !== undefined && { style }),
    ...(stacked && { grouping: stacked === 'percent' ? 'percentStacked' : 'stacked' }),
    ...(gapWidth !== undefined && { gapWidth }),
    ...(legend?.visible !== false && {
      legend: {
        position: drawingmlChartLegendPositionToOoxml(legend?.position ?? 'bottom'),
        ...(legend?.overlay && { overlay: true }),
      },
    }),
    ...(dataLabels && dataLabels.visible !== false && { dataLabels: { showValue: true, ...dataLabels } }),
    axes: { ...(categoryAxis && { category: categoryAxis }), ...(valueAxis && { value: valueAxis }) },
    series: series.map(({ name, values, categories = [], xValues, bubbleSizes, color, pointColors = {} }) => ({
      values,
      ...(bubbleSizes && { bubbleSizes }),
      ...(name !== undefined && { name }),
      ...(isPoints ? { xValues: xValues ?? categories.map(Number) } : { categories }),
      ...(color !== undefined && { color }),
      dataPoints: Object.entries(pointColors).map(([index, paint]) => ({ index: Number(index), color: paint })),
    })),
  }
}

/** A chart's markup after an edit in the words of documents. `before` is what it said. */
export function changeDescribed(
  markup: string,
  before: DrawingmlChartModel,
  {
    kind,
    title,
    style,
    series,
    legend,
    categoryAxis,
    valueAxis,
    dataLabels,
  }: DrawingmlChartPatch & { readonly kind?: string },
): string {
  const edit = new ChartEdit(markup)
  const old = describedKind(before)
  // Stays undefined when the word means the kind that the chart has already, so that no conversion
  // runs for nothing.
  const other = kind === undefined || chartKind(kind) === old ? undefined : kind
  // Stock prices have three or four series: they change their kind before they get others.
  const isFirst = old?.name === 'stock'
  if (other !== undefined && isFirst) edit.format({ chartType: other })
  const now = other !== undefined && isFirst ? chartKind(other) : old
  const isPoints = now?.axes === 'values'
  if (series) {
    // The first series that has categories speaks for all of them. For points they are left out
    // here, and those of each series become its x values below.
    const categories = series.find((one) => one.categories)?.categories
    edit.replaceData({
      ...(categories && !isPoints && { categories }),
      series: series.map(({ name, values, categories: places, xValues = places?.map(Number), bubbleSizes }) => ({
        values,
        ...(bubbleSizes && { bubbleSizes }),
        ...(name !== undefined && { name }),
        ...(isPoints && xValues && { xValues }),
      })),
    })
  }
  if (title !== undefined) edit.setTitle(title)
  if (style !== undefined) edit.setStyle(style)
  if (legend?.visible === false) edit.format({ legendPosition: null })
  else if (legend) {
    // A patch that only sets `overlay` must not move the legend, so the position falls back to the
    // one from before.
    const { position = before.legend?.position ?? 'bottom', overlay } = legend
    const legendPosition = drawingmlChartLegendPositionToOoxml(position)
    edit.format({ legendPosition, ...(overlay !== undefined && { legendOverlay: overlay }) })
  }
  // `format` refuses a patch for an axis that the chart hasn't got; for kinds without axes such a
  // patch is passed over instead.
  if (now?.axes !== 'none') {
    if (categoryAxis) edit.format({ axis: { which: 'category', ...categoryAxis } })
    if (valueAxis) edit.format({ axis: { which: 'value', ...valueAxis } })
  }
  if (dataLabels?.visible === false) edit.format({ dataLabels: null })
  else if (dataLabels) {
    // `visible` and `position` don't say what a label shows. With `{ position: 'top' }` alone
    // nothing is said, and the labels show values.
    const { visible: _, position, ...shown } = dataLabels
    const isSaid = Object.values(shown).some((one) => one !== undefined)
    edit.format({
      dataLabels: isSaid ? shown : { showValue: true },
      ...(position !== undefined && { dataLabelPosition: position }),
    })
  }
  // Comes last, so that the conversion works on the new data, axes and labels, which were written
  // for the old kind.
  if (other !== undefined && !isFirst) edit.format({ chartType: other })
  return edit.markup
}
