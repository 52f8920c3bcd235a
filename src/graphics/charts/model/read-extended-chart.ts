import { xmlChild, xmlChildren, type XmlElement } from '@/ooxml'
import { CHART_KINDS } from '../kinds'
import { attributeOf, descendantsOf, findIn, toNumber } from './chart-xml'
import { accentsOf, drawingColor, type SchemeColors, usualLetters } from './drawing-colors'
import type { RenderChart, RenderSeries } from './render-chart'

const SHARES = { id: 'shares', position: 'r', min: 0, max: 1, majorUnit: 0.2, numberFormat: '0%' }

/** Their own elements, and those of drawings in general that stand in them. */
const nameOf = (name: string): string => (name.includes(':') ? name : `cx:${name}`)
const childOf = (parent: XmlElement | undefined, name: string) => xmlChild(parent, nameOf(name))
const find = (parent: XmlElement | undefined, name: string) => findIn(parent, nameOf(name))
const findAll = (parent: XmlElement | undefined, name: string) => descendantsOf(parent, nameOf(name))

/** Charts of the newer kinds have a part of another form; nothing for the classic one. */
export function readExtendedRenderChart(root: XmlElement, schemeColors: SchemeColors): RenderChart | undefined {
  if (root.name !== 'cx:chartSpace') return undefined
  const chart = find(root, 'chart')
  const data = findAll(find(root, 'chartData'), 'data')
  const shown = findAll(find(chart, 'plotAreaRegion'), 'series').filter((node) => attributeOf(node, 'hidden') !== '1')
  const nodes = shown.filter((node) => attributeOf(node, 'layoutId') !== 'paretoLine')
  const layout = attributeOf(nodes[0], 'layoutId') ?? ''
  // Columns that count by name instead of by range are plain columns.
  const isByName = layout === 'clusteredColumn' && find(nodes[0], 'aggregation') !== undefined
  const hasShares = isByName && nodes.length === 1 && shown.length > 1
  const accentOf = accentsOf(schemeColors)
  const common = drawingColor(findIn(childOf(root, 'txPr'), 'a:defRPr'), schemeColors)
  const letters = common ? { color: common } : usualLetters(schemeColors)
  const type = isByName
    ? 'barChart'
    : (CHART_KINDS.find(({ layoutId }) => layoutId === layout)?.element ?? `${layout}Chart`)
  const textOf = (owner: XmlElement | undefined) =>
    findAll(owner, 'a:t')
      .map(({ text }) => text)
      .join('') ||
    find(owner, 'v')?.text ||
    undefined
  const series = nodes.flatMap((node, index): RenderSeries[] => {
    const id = attributeOf(childOf(node, 'dataId'), 'val')
    const source = data.find((one) => attributeOf(one, 'id') === id) ?? data[0]
    const levels = findAll(find(source, 'strDim'), 'lvl').map(pointsOf)
    const values = pointsOf(find(find(source, 'numDim'), 'lvl')).map((text) => toNumber(text) ?? null)
    const name = textOf(find(node, 'tx'))
    const own = drawingColor(childOf(node, 'spPr'), schemeColors)
    // In these, each point has a colour of its own.
    const variesByPoint = ['treemap', 'sunburst'].includes(layout) && !own
    const color = own ?? (variesByPoint ? undefined : accentOf(index))
    const ownPoints = xmlChildren(node, 'cx:dataPt').flatMap((point) => {
      const fill = drawingColor(childOf(point, 'spPr'), schemeColors)
      return fill ? [{ index: toNumber(attributeOf(point, 'idx')) ?? -1, color: fill }] : []
    })
    const dataPoints = variesByPoint
      ? values.flatMap((_, index) => {
          const fill = ownPoints.find((point) => point.index === index)?.color ?? accentOf(index)
          return fill ? [{ index, color: fill }] : []
        })
      : ownPoints
    const labels = childOf(node, 'dataLabels')
    const shows = childOf(labels, 'visibility')
    const dataLabels = labels && {
      showValue: attributeOf(shows, 'value') === '1',
      // A funnel has no other place for its names.
      showCategoryName: attributeOf(shows, 'categoryName') === '1' || layout === 'funnel',
      showSeriesName: attributeOf(shows, 'seriesName') === '1',
      ...(letters.color && { textStyle: letters }),
    }
    const subtotals = findAll(find(node, 'subtotals'), 'idx').flatMap((one) => toNumber(attributeOf(one, 'val')) ?? [])
    const plain = {
      ...(name && { name }),
      ...(color && { color }),
      ...(dataPoints.length > 0 && { dataPoints }),
      ...(subtotals.length > 0 && { subtotals }),
      ...(dataLabels && { dataLabels }),
      values,
      ...(levels[0] && { categories: levels[0].map((text) => text ?? '') }),
    }
    if (isByName) return hasShares ? withShares(sumsByName(plain), accentOf(1)) : [sumsByName(plain)]
    if (levels.length > 1) return bySharedLevels(plain, levels, type, (branch) => own ?? accentOf(branch))
    return [plain]
  })
  const title = childOf(chart, 'title')
  const legend = childOf(chart, 'legend')
  const axis = { textStyle: { fontSize: 9, ...letters } }
  return {
    type,
    style: 2,
    series,
    ...(type === 'funnelChart' && { varyColors: false }),
    ...(title && { title: textOf(title) ?? '', ...(letters.color && { titleStyle: letters }) }),
    axes: { value: axis, category: axis, ...(hasShares && { secondaryValue: { ...SHARES, ...axis } }) },
    // The rings of a sunburst have no names of their own.
    ...(legend &&
      type !== 'sunburstChart' && {
        legend: { position: attributeOf(legend, 'pos') ?? 'r', ...(letters.color && { textStyle: letters }) },
      }),
  }
}

/** The leaves of a treemap or sunburst with their branches. */
export interface Leaves {
  /** The names of the leaves first, then those of their branches. One stands at the first of its leaves. */
  readonly levels: readonly (readonly (string | undefined)[])[]
  readonly values: readonly (number | null)[]
}

/** Nothing for charts of other kinds, and for those that leave their values to cells. */
export function extendedLeaves(root: XmlElement): Leaves | undefined {
  const series = findAll(root, 'series').find((node) => attributeOf(node, 'hidden') !== '1')
  if (!/^(?:treemap|sunburst)$/.test(attributeOf(series, 'layoutId') ?? '')) return undefined
  const id = attributeOf(childOf(series, 'dataId'), 'val')
  const data = findAll(find(root, 'chartData'), 'data')
  const source = data.find((one) => attributeOf(one, 'id') === id) ?? data[0]
  const levels = findAll(find(source, 'strDim'), 'lvl').map(pointsOf)
  const values = pointsOf(find(find(source, 'numDim'), 'lvl')).map((text) => toNumber(text) ?? null)
  return levels.length > 0 && values.length > 0 ? { levels, values } : undefined
}

/** The same as it is drawn: the groups of a treemap, the rings of a sunburst. */
export const seriesOfLeaves = (
  series: RenderSeries,
  { levels }: Pick<Leaves, 'levels'>,
  type: string,
  colorOf: (branch: number) => string | undefined,
): RenderSeries[] => (levels.length > 1 ? bySharedLevels(series, levels, type, colorOf) : [series])

/** The largest first. */
function sumsByName(series: RenderSeries): RenderSeries {
  const sums = new Map<string, number>()
  for (const [index, value] of series.values.entries()) {
    const name = series.categories?.[index] ?? ''
    sums.set(name, (sums.get(name) ?? 0) + (value ?? 0))
  }
  const sorted = [...sums].toSorted(([, a], [, b]) => b - a)
  return { ...series, categories: sorted.map(([name]) => name), values: sorted.map(([, sum]) => sum) }
}

/** Texts at their places; a place without one is empty. */
function pointsOf(level: XmlElement | undefined): (string | undefined)[] {
  const points = xmlChildren(level, 'cx:pt')
  const texts: (string | undefined)[] = []
  for (const point of points) {
    const index = toNumber(attributeOf(point, 'idx')) ?? -1
    if (Number.isInteger(index) && index >= 0 && index < 100_000) texts[index] = point.text ?? ''
  }
  return Array.from(texts)
}

/**
 * Leaves with branches above them. In a treemap each branch is a group of its own; in a sunburst each level is a ring.
 * A branch is named once, above its first leaf, and gives its colour to all that belongs to it.
 */
function bySharedLevels(
  series: RenderSeries,
  levels: readonly (readonly (string | undefined)[])[],
  type: string,
  colorOf: (branch: number) => string | undefined,
): RenderSeries[] {
  const { values } = series
  const branchesAt = (level: number) => {
    let last = ''
    return values.map((_, leaf) => (last = levels[level]![leaf] || last))
  }
  const top = branchesAt(levels.length - 1)
  const names = [...new Set(top)]
  const colored = (leaves: readonly number[]) =>
    leaves.flatMap((leaf, index) => {
      const color = colorOf(names.indexOf(top[leaf]!))
      return color ? [{ index, color }] : []
    })
  if (type === 'sunburstChart') {
    const rings = levels.slice(1).map((_, index): RenderSeries => {
      const branches = branchesAt(index + 1)
      const sums = new Map<string, number>()
      for (const [leaf, branch] of branches.entries()) sums.set(branch, (sums.get(branch) ?? 0) + (values[leaf] ?? 0))
      const dataPoints = colored([...sums.keys()].map((name) => branches.indexOf(name)))
      return { categories: [...sums.keys()], values: [...sums.values()], dataPoints }
    })
    return [...rings.toReversed(), { ...series, dataPoints: colored([...values.keys()]) }]
  }
  return names.map((name) => {
    const leaves = [...values.keys()].filter((leaf) => top[leaf] === name)
    return {
      name,
      values: leaves.map((leaf) => values[leaf]!),
      categories: leaves.map((leaf) => levels[0]![leaf] ?? ''),
      dataPoints: colored(leaves),
    }
  })
}

/** The columns of a Pareto chart, with the share that they have reached together. */
function withShares(columns: RenderSeries, color: string | undefined): RenderSeries[] {
  const total = columns.values.reduce<number>((sum, value) => sum + (value ?? 0), 0)
  let reached = 0
  const values = columns.values.map((value) => (reached += value ?? 0) / (total || 1))
  const line: RenderSeries = {
    name: '%',
    chartType: 'lineChart',
    valueAxisId: SHARES.id,
    values,
    marker: { symbol: 'none' },
    line: { width: 0.56 },
    ...(color && { color }),
  }
  return [{ ...columns, chartType: 'barChart' }, line]
}
