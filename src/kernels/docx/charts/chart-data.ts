import {
  changeDescribed,
  ChartEdit,
  ChartRefusal,
  chartKind,
  type DrawingmlChartModel,
  type DrawingmlChartPatch,
  newChartMarkup,
  newChartOf,
  parseDrawingmlChart,
} from '@/graphics/charts'
import { KernelFailure } from '@/kernels/frame'
import { parseXmlElement } from '@/ooxml'
import type { AdvancedObject, DrawingChartSpec, DrawingNode, WordDocument } from '@/word/model'
import { documentColor } from '../read/theme'

/** A chart as a drawing holds it. One that was never saved has no relationships yet. */
export interface ChartObject extends AdvancedObject {
  readonly kind: 'chart'
  readonly data: DrawingmlChartModel
  readonly relationshipId?: string
  /** Its part as the file has it. */
  readonly partPath?: string
  /** Its part as it shall be written, once it was made or changed here. */
  readonly markup?: string
  readonly workbookRelationshipId?: string
}

export function chartOf({ advancedObject }: DrawingNode): ChartObject | undefined {
  return advancedObject?.kind === 'chart' && advancedObject.data ? (advancedObject as ChartObject) : undefined
}

type Theme = Pick<WordDocument, 'themeColors'>

/** The record of a chart always says what its markup says. */
const withMarkup = <Chart extends object>(chart: Chart, markup: string, theme: Theme) => ({
  ...chart,
  data: parseDrawingmlChart(parseXmlElement(markup), (name) => documentColor(theme, name), true),
  markup,
})

/** A chart that came from another document or editor says what it shows by its markup alone. */
export function withChartData(node: DrawingNode, theme: Theme): DrawingNode {
  const { kind, data, markup } = (node.advancedObject ?? {}) as Partial<ChartObject>
  if (kind !== 'chart' || data || markup === undefined) return node
  return { ...node, advancedObject: withMarkup(node.advancedObject!, markup, theme) as AdvancedObject }
}

function attempt<Value>(run: () => Value): Value {
  try {
    return run()
  } catch (cause) {
    if (cause instanceof ChartRefusal) throw new KernelFailure(cause.code, cause.message, undefined, { cause })
    throw cause
  }
}

type SpecSeries = DrawingChartSpec['series'][number]

const seriesOf = ({ categories, ...series }: SpecSeries) => ({
  ...series,
  ...(categories && { categories: categories.map(String) }),
})

/** The chart that a description asks for. */
export function newChart(spec: DrawingChartSpec, theme: Theme): ChartObject {
  if (!chartKind(spec.kind)?.settings) {
    throw new KernelFailure('NotSupported', `Charts of kind "${spec.kind}" cannot be made.`)
  }
  const { kind, title, style, series, ...rest } = spec
  const { legend, categoryAxis, valueAxis, dataLabels } = rest as Omit<DrawingmlChartModel, 'kind' | 'series'>
  const markup = newChartMarkup(
    newChartOf({
      kind,
      ...(title !== undefined && { title }),
      ...(style !== undefined && { style }),
      series: series.map(seriesOf),
      ...(legend && { legend }),
      ...(categoryAxis && { categoryAxis }),
      ...(valueAxis && { valueAxis }),
      ...(dataLabels && { dataLabels }),
    }),
  )
  return { ...withMarkup({ kind: 'chart' as const, editable: true }, markup, theme) }
}

/** The part of a chart as it stands; one that came without its part is written from its record. */
export function chartMarkup({ markup, data, partPath }: ChartObject, readPart?: (path: string) => string | undefined) {
  const stored = markup ?? (partPath === undefined ? undefined : readPart?.(partPath))
  if (markup !== undefined || stored === undefined) return markup ?? newChartMarkup(newChartOf(data))
  // What was pasted from another document may name a part of this one by chance.
  const { rawType, series } = parseDrawingmlChart(parseXmlElement(stored))
  const isOurs = rawType === data.rawType && series.length === data.series.length
  return isOurs ? stored : newChartMarkup(newChartOf(data))
}

/** The chart with an edit in it. */
export function patchChart(
  chart: ChartObject,
  patch: Partial<DrawingChartSpec>,
  theme: Theme,
  readPart?: (path: string) => string | undefined,
): ChartObject {
  const { data } = chart
  const { kind, series: wanted, ...rest } = patch
  // Whoever gives other values doesn't mean to take the names below them away.
  const categories = data.series[0]?.categories
  const given = wanted?.map((one) => (one.categories || !categories?.length ? one : { ...one, categories }))
  if (given?.length === 0) {
    throw new KernelFailure('NotSupported', 'Changing the number of series requires embedded-workbook restructuring.')
  }
  const before = chartMarkup(chart, readPart)
  const markup = attempt(() => {
    const changed = changeDescribed(before, data, {
      ...(rest as Omit<DrawingmlChartPatch, 'series'>),
      ...(kind !== undefined && { kind }),
      ...(given && { series: given.map(seriesOf) }),
    })
    const edit = new ChartEdit(changed)
    for (const [seriesIndex, { color }] of (given ?? []).entries()) {
      const fill = color?.replace(/^#?/, '#')
      if (fill && fill.slice(1).toUpperCase() !== data.series[seriesIndex]?.color?.toUpperCase()) {
        edit.formatSeries({ seriesIndex, fill })
      }
    }
    return edit.markup
  })
  return withMarkup(chart, markup, theme)
}
