import type { DrawingmlChartModel, DrawingmlChartPatch } from '@/graphics/charts'
import { KernelFailure } from '@/kernels/frame'
import type { AdvancedObject, DrawingChartSpec, DrawingNode } from '@/word/model'

/** A chart as a drawing holds it. One that was never saved has no relationships yet. */
export interface ChartObject extends AdvancedObject {
  readonly kind: 'chart'
  readonly data: DrawingmlChartModel
  readonly relationshipId?: string
  readonly workbookRelationshipId?: string
}

export function chartOf({ advancedObject }: DrawingNode): ChartObject | undefined {
  return advancedObject?.kind === 'chart' && advancedObject.data ? (advancedObject as ChartObject) : undefined
}

const KINDS = ['column', 'bar', 'line', 'pie', 'scatter'] as const

type Series = DrawingmlChartModel['series'][number]
type SeriesInput = DrawingChartSpec['series'][number]

const numbers = (values: readonly (string | number)[]) => values.map((value) => Number(value))

function seriesOf(input: SeriesInput, before: Series, isScatter: boolean): Series {
  const { name = before.name, categories, values, color = before.color } = input
  return {
    ...before,
    ...(name !== undefined && { name }),
    ...(categories && { categories: categories.map(String) }),
    ...(categories && isScatter && { xValues: numbers(categories) }),
    values: [...values],
    ...(color !== undefined && { color: color.replace('#', '') }),
  }
}

/** The chart that a description asks for. */
export function newChart(spec: DrawingChartSpec): ChartObject {
  const kind = KINDS.find((one) => one === spec.kind)
  if (!kind) throw new KernelFailure('NotSupported', `Charts of kind "${spec.kind}" cannot be made.`)
  const { title, series, ...rest } = spec
  const { legend, categoryAxis, valueAxis, dataLabels, style } = rest as DrawingmlChartPatch
  const empty: DrawingmlChartModel = { kind, legend: { visible: true, position: 'bottom' }, series: [], editable: true }
  const data = {
    ...empty,
    series: series.map((one, index) =>
      seriesOf(
        one,
        { id: one.id ?? `series-${index}`, index, order: index, categories: [], values: [] },
        kind === 'scatter',
      ),
    ),
  }
  const patch = { title, legend, categoryAxis, valueAxis, dataLabels, style } as Partial<DrawingChartSpec>
  return { kind: 'chart', data: patchChart(data, patch), editable: true }
}

const merged = <Value extends object>(before: Value | undefined, patch: object | null | undefined): Value | undefined =>
  patch
    ? (Object.fromEntries(Object.entries({ ...before, ...patch }).filter(([, value]) => value !== null)) as Value)
    : before

/** The chart with an edit in it. */
export function patchChart(data: DrawingmlChartModel, patch: Partial<DrawingChartSpec>): DrawingmlChartModel {
  if (patch.series && patch.series.length !== data.series.length) {
    throw new KernelFailure('NotSupported', 'Changing the number of series requires embedded-workbook restructuring.')
  }
  const { title, series, style, legend, categoryAxis, valueAxis, dataLabels } = patch as DrawingmlChartPatch &
    Partial<DrawingChartSpec>
  // How the part drew the chart no longer holds.
  const { title: oldTitle, drawing: _, ...rest } = data
  const nextTitle = title === undefined ? oldTitle : title
  const next: Record<string, unknown> = {
    ...rest,
    ...(nextTitle !== null && nextTitle !== undefined && { title: nextTitle }),
    series:
      (series as readonly SeriesInput[] | undefined)?.map((one, index) =>
        seriesOf(one, data.series[index]!, data.kind === 'scatter'),
      ) ?? data.series,
    style: typeof style === 'number' ? style : data.style,
    legend: merged(data.legend, legend),
    categoryAxis: merged(data.categoryAxis, categoryAxis),
    valueAxis: merged(data.valueAxis, valueAxis),
    dataLabels: merged(data.dataLabels, dataLabels),
  }
  for (const key of Object.keys(next)) if (next[key] === undefined) delete next[key]
  return next as unknown as DrawingmlChartModel
}
