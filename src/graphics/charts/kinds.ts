import type { RenderChart } from './model/render-chart'

/** By what plots of one element are told apart, with the name of the setting in files. */
const PLOT_FACTS = { barDirection: 'barDir', ofPieType: 'ofPieType', radarStyle: 'radarStyle' } as const
type PlotFact = keyof typeof PLOT_FACTS
export const plotFacts = Object.entries(PLOT_FACTS) as readonly (readonly [PlotFact, string])[]

/** What a plot says about its kind. */
export type PlotFacts = Pick<RenderChart, PlotFact>

/** Reads what a plot says about its kind; `settingOf` gives the value of a setting by its name in files. */
export const readPlotFacts = (settingOf: (name: string) => string | undefined): PlotFacts =>
  Object.fromEntries(
    plotFacts.flatMap(([fact, name]) => {
      const value = settingOf(name)
      return value === undefined ? [] : [[fact, value]]
    }),
  )

/** Which drawing a chart needs, and what it stands on. */
export type ChartFamily = 'bar' | 'line' | 'area' | 'pie' | 'surface' | 'ownAxes'

interface KindFacts {
  /** The plot's element in a file; for the newer kinds the name that their drawing goes by. */
  readonly element: string
  /** What a plot must say to be of this kind, where several share its element. It is written and read by this. */
  readonly says?: PlotFacts
  readonly family: ChartFamily
  /** "depth" has a third axis, on which the series stand behind each other. */
  readonly axes: 'category' | 'values' | 'depth' | 'none'
  /** What a series is painted as. */
  readonly look: 'fill' | 'line' | 'points' | 'slices'
  /** The settings that stand before and behind the series, in the order of the format. Kinds without them can't be made. */
  readonly settings?: readonly [before: string, after: string]
  /** How the newer kinds are called in their parts. */
  readonly layoutId?: string
  /** Where labels can stand. Other programs refuse a file that says anything else. */
  readonly labelPositions?: readonly string[]
  /** Where labels without a position are drawn, if other programs put them elsewhere. It is written then. */
  readonly usualLabelPosition?: string
}

const BAR = ['barDir grouping varyColors', 'gapWidth overlap'] as const
const BAR_3D = ['barDir grouping varyColors', 'gapWidth shape'] as const
const OF_PIE = ['ofPieType varyColors', 'gapWidth secondPieSize serLines'] as const

const AT_BARS = { labelPositions: ['ctr', 'inEnd', 'inBase', 'outEnd'] }
const AT_POINTS = { labelPositions: ['ctr', 'l', 'r', 't', 'b'] }
const AT_SLICES = { labelPositions: ['bestFit', 'ctr', 'inEnd', 'outEnd'] }

const row = <const Name extends string, const Element extends string, const Family extends ChartFamily>(
  name: Name,
  element: Element,
  family: Family,
  axes: KindFacts['axes'],
  look: KindFacts['look'],
  settings?: readonly [string, string],
  more: Partial<KindFacts> = {},
): KindFacts & { readonly name: Name; readonly element: Element; readonly family: Family } => ({
  ...more,
  name,
  element,
  family,
  axes,
  look,
  ...(settings && { settings }),
})

const rows = [
  row('column', 'barChart', 'bar', 'category', 'fill', BAR, { says: { barDirection: 'col' }, ...AT_BARS }),
  row('bar', 'barChart', 'bar', 'category', 'fill', BAR, { says: { barDirection: 'bar' }, ...AT_BARS }),
  row('line', 'lineChart', 'line', 'category', 'line', ['grouping varyColors', 'marker'], {
    ...AT_POINTS,
    usualLabelPosition: 't',
  }),
  row('area', 'areaChart', 'area', 'category', 'fill', ['grouping varyColors', '']),
  row('pie', 'pieChart', 'pie', 'none', 'slices', ['varyColors', 'firstSliceAng'], AT_SLICES),
  row('doughnut', 'doughnutChart', 'pie', 'none', 'slices', ['varyColors', 'firstSliceAng holeSize']),
  row('scatter', 'scatterChart', 'ownAxes', 'values', 'points', ['scatterStyle varyColors', ''], AT_POINTS),
  row('bubble', 'bubbleChart', 'ownAxes', 'values', 'fill', ['varyColors', 'bubbleScale showNegBubbles'], AT_POINTS),
  row('radar', 'radarChart', 'ownAxes', 'category', 'line', ['radarStyle varyColors', ''], {
    says: { radarStyle: 'marker' },
    labelPositions: ['outEnd'],
  }),
  row('stock', 'stockChart', 'line', 'category', 'points', ['', 'hiLowLines upDownBars'], AT_POINTS),
  row('column3D', 'bar3DChart', 'bar', 'category', 'fill', BAR_3D, { says: { barDirection: 'col' } }),
  row('bar3D', 'bar3DChart', 'bar', 'category', 'fill', BAR_3D, { says: { barDirection: 'bar' } }),
  row('line3D', 'line3DChart', 'line', 'depth', 'fill', ['grouping varyColors', '']),
  row('area3D', 'area3DChart', 'area', 'depth', 'fill', ['grouping varyColors', '']),
  row('pie3D', 'pie3DChart', 'pie', 'none', 'slices', ['varyColors', ''], AT_SLICES),
  row('pieOfPie', 'ofPieChart', 'pie', 'none', 'slices', OF_PIE, { says: { ofPieType: 'pie' }, ...AT_SLICES }),
  row('barOfPie', 'ofPieChart', 'pie', 'none', 'slices', OF_PIE, { says: { ofPieType: 'bar' }, ...AT_SLICES }),
  row('surface', 'surfaceChart', 'surface', 'depth', 'fill', ['wireframe', '']),
  row('surface3D', 'surface3DChart', 'surface', 'depth', 'fill', ['wireframe', '']),
  row('treemap', 'treemapChart', 'ownAxes', 'none', 'fill', undefined, { layoutId: 'treemap' }),
  row('sunburst', 'sunburstChart', 'ownAxes', 'none', 'slices', undefined, { layoutId: 'sunburst' }),
  row('funnel', 'funnelChart', 'ownAxes', 'category', 'fill', undefined, { layoutId: 'funnel' }),
  row('waterfall', 'waterfallChart', 'ownAxes', 'category', 'fill', undefined, { layoutId: 'waterfall' }),
  row('histogram', 'histogramChart', 'ownAxes', 'category', 'fill', undefined, { layoutId: 'clusteredColumn' }),
  row('boxWhisker', 'boxWhiskerChart', 'ownAxes', 'category', 'fill', undefined, { layoutId: 'boxWhisker' }),
]

type Row = (typeof rows)[number]
/** The word that documents, sheets and menus have for a kind. */
export type ChartKindName = Row['name']

export interface ChartKind extends KindFacts {
  readonly name: ChartKindName
}

/** Elements of the kinds that share no drawing of categories with others. */
export type OwnAxesElement = Extract<Row, { readonly family: 'ownAxes' }>['element']

/** Every kind of chart, once. Drawings, readers, writers and menus take what they must know from here. */
export const CHART_KINDS: readonly ChartKind[] = rows

/** Kinds that people can make, in every kind of document. */
export const MADE_CHART_KINDS: readonly ChartKind[] = CHART_KINDS.filter(({ settings }) => settings)

/** Elements of the kinds that series of one chart can have side by side. */
export const MIXED_CHART_ELEMENTS = ['barChart', 'lineChart', 'areaChart'] as const

/**
 * The kind by its own name, or by the element of a plot. Elements that several kinds share need what the plot says, else
 * they mean the first of these kinds.
 */
export function chartKind(name: string | undefined, said: PlotFacts = {}): ChartKind | undefined {
  const named = CHART_KINDS.find((kind) => kind.name === name)
  if (named) return named
  const sharing = CHART_KINDS.filter(({ element }) => element === name)
  const isMeant = ({ says = {} }: ChartKind) => plotFacts.every(([fact]) => !says[fact] || says[fact] === said[fact])
  return sharing.find(isMeant) ?? sharing[0]
}

export const isStackedGrouping = (grouping: string | undefined): boolean =>
  grouping === 'stacked' || grouping === 'percentStacked'

/** Whether each value can have a colour of its own by itself: bars beside others have those of their series. */
export const canVaryColors = ({ type, series }: Pick<RenderChart, 'type' | 'series'>): boolean =>
  series.length === 1 && /^(?:bar|pie)$/.test(chartFamily(type) ?? '')

/** Where the labels of a chart can stand. Above a bar that has others on it there is no room. */
export const labelPositionsOf = ({ labelPositions = [] }: ChartKind, grouping?: string): readonly string[] =>
  isStackedGrouping(grouping) ? labelPositions.filter((position) => position !== 'outEnd') : labelPositions

export const is3DChart = (element: string | undefined): boolean => element?.endsWith('3DChart') ?? false

/** Wireframes and contours are surfaces too. */
export const chartFamily = (element: string | undefined): ChartFamily | undefined =>
  /^(?:wireframe|contour)/.test(element ?? '') ? 'surface' : chartKind(element)?.family
