import { XmlParser } from '@/ooxml'
import { toNumber } from './chart-xml'
import { drawingColor, type SchemeColors } from './drawing-colors'
import type { RenderChart, RenderSeries } from './render-chart'

const NAMESPACE = 'http://schemas.microsoft.com/office/drawing/2014/chartex'

const KINDS: Readonly<Record<string, string>> = {
  treemap: 'treemapChart',
  sunburst: 'sunburstChart',
  funnel: 'funnelChart',
  waterfall: 'waterfallChart',
  clusteredColumn: 'histogramChart',
  boxWhisker: 'boxWhiskerChart',
  regionMap: 'regionMapChart',
}

const xml = new XmlParser()

function find(parent: Node | undefined, name: string): Element | undefined {
  for (const child of xml.elements(parent as Element | undefined)) {
    const found = child.localName === name ? child : find(child, name)
    if (found) return found
  }
  return undefined
}
const findAll = (parent: Node | undefined, name: string): Element[] =>
  xml
    .elements(parent as Element | undefined)
    .flatMap((child) => [...(child.localName === name ? [child] : []), ...findAll(child, name)])

/** Charts of the newer kinds have a part of another form; nothing for the classic one. */
export function readExtendedRenderChart(root: Node, schemeColors: SchemeColors): RenderChart | undefined {
  const space = root.nodeType === 9 ? (root as Document).documentElement : (root as Element)
  if (space?.namespaceURI !== NAMESPACE) return undefined
  const chart = find(space, 'chart')
  const data = findAll(find(space, 'chartData'), 'data')
  const nodes = findAll(find(chart, 'plotAreaRegion'), 'series').filter(
    (node) => xml.attr(node, 'layoutId') !== 'paretoLine' && xml.attr(node, 'hidden') !== '1',
  )
  const layout = xml.attr(nodes[0], 'layoutId') ?? ''
  // Columns that count by name instead of by range are plain columns.
  const isByName = layout === 'clusteredColumn' && find(nodes[0], 'aggregation') !== undefined
  const type = isByName ? 'barChart' : (KINDS[layout] ?? `${layout}Chart`)
  const textOf = (owner: Element | undefined) =>
    findAll(owner, 't')
      .map(({ textContent }) => textContent)
      .join('') ||
    find(owner, 'v')?.textContent ||
    undefined
  const series = nodes.flatMap((node, index): RenderSeries[] => {
    const id = xml.elementAttr(node, 'dataId', 'val')
    const source = data.find((one) => xml.attr(one, 'id') === id) ?? data[0]
    const levels = findAll(find(source, 'strDim'), 'lvl').map(pointsOf)
    const values = pointsOf(find(find(source, 'numDim'), 'lvl')).map((text) => toNumber(text) ?? null)
    const name = textOf(find(node, 'tx'))
    const own = drawingColor(xml.element(node, 'spPr'), schemeColors)
    const accent = schemeColors(`accent${(index % 6) + 1}`)
    // In these, each point has a colour of its own.
    const variesByPoint = ['treemap', 'sunburst'].includes(layout) && !own
    const color = own ?? (accent && !variesByPoint ? `#${accent}` : undefined)
    const dataPoints = xml.elements(node).flatMap((point) => {
      const fill = point.localName === 'dataPt' ? drawingColor(xml.element(point, 'spPr'), schemeColors) : undefined
      return fill ? [{ index: toNumber(xml.attr(point, 'idx')) ?? -1, color: fill }] : []
    })
    const labels = xml.element(node, 'dataLabels')
    const shows = xml.element(labels, 'visibility')
    const dataLabels = labels && {
      showValue: xml.attr(shows, 'value') === '1',
      // A funnel has no other place for its names.
      showCategoryName: xml.attr(shows, 'categoryName') === '1' || layout === 'funnel',
      showSeriesName: xml.attr(shows, 'seriesName') === '1',
    }
    const subtotals = findAll(find(node, 'subtotals'), 'idx').flatMap((one) => toNumber(xml.attr(one, 'val')) ?? [])
    const plain = {
      ...(name && { name }),
      ...(color && { color }),
      ...(dataPoints.length > 0 && { dataPoints }),
      ...(subtotals.length > 0 && { subtotals }),
      ...(dataLabels && { dataLabels }),
      values,
      ...(levels[0] && { categories: levels[0].map((text) => text ?? '') }),
    }
    if (isByName) return [sumsByName(plain)]
    return levels.length > 1 ? bySharedLevels(plain, levels, type) : [plain]
  })
  const title = xml.element(chart, 'title')
  const legend = xml.element(chart, 'legend')
  return {
    type,
    series,
    ...(title && { title: textOf(title) ?? '' }),
    ...(legend && { legend: { position: xml.attr(legend, 'pos') ?? 'r' } }),
  }
}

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
function pointsOf(level: Element | undefined): (string | undefined)[] {
  const points = xml.elements(level).filter(({ localName }) => localName === 'pt')
  const texts: (string | undefined)[] = []
  for (const point of points) {
    const index = toNumber(xml.attr(point, 'idx')) ?? -1
    if (Number.isInteger(index) && index >= 0 && index < 100_000) texts[index] = point.textContent ?? ''
  }
  return Array.from(texts)
}

/**
 * Leaves with branches above them. In a treemap each branch is a group of its own; in a sunburst each level is a ring.
 * A branch is named once, above its first leaf.
 */
function bySharedLevels(
  series: RenderSeries,
  levels: readonly (readonly (string | undefined)[])[],
  type: string,
): RenderSeries[] {
  const { values } = series
  const branchesAt = (level: number) => {
    let last = ''
    return values.map((_, leaf) => (last = levels[level]![leaf] || last))
  }
  const sumsOf = (branches: readonly string[]) => {
    const sums = new Map<string, number>()
    for (const [leaf, branch] of branches.entries()) sums.set(branch, (sums.get(branch) ?? 0) + (values[leaf] ?? 0))
    return sums
  }
  if (type === 'sunburstChart') {
    const rings = levels
      .slice(1)
      .map((_, index) => sumsOf(branchesAt(index + 1)))
      .toReversed()
    const inner = rings.map((sums) => ({ categories: [...sums.keys()], values: [...sums.values()] }))
    return [...inner, series]
  }
  const branches = branchesAt(levels.length - 1)
  return [...new Set(branches)].map((name) => {
    const leaves = values.flatMap((value, leaf) =>
      branches[leaf] === name ? [{ value, text: levels[0]![leaf] ?? '' }] : [],
    )
    return { name, values: leaves.map(({ value }) => value), categories: leaves.map(({ text }) => text) }
  })
}
