/*
 * Reads a chart of the cx kind from the part behind a relationship id. The part is parsed once and
 * used twice: readRenderChart makes the record to draw by, and readPart gathers layout,
 * categories, series and title. Both are joined with the part's path and a text style in the
 * theme's minor font.
 */
import { readRenderChart } from '@/graphics/charts'
import type { ExtendedChart } from '@/word/model'
import { childOf, childrenNamed, descendants, findIn, numberOf, parseElement, type XmlElement } from '../xml/element'
import type { ReadContext, SourcePart } from './context'
import { themeColor } from './theme'

/**
 * Kinds of text in a chart that each get their own style record, filled with the same font.
 */
const TEXTS = ['title', 'category_ticks', 'value_ticks', 'labels', 'axis_titles', 'legend']

/** A chart of a newer kind: waterfall, treemap, sunburst, histogram and the like. */
export function readExtendedChart(
  context: ReadContext,
  part: SourcePart,
  relationshipId: string | undefined,
): ExtendedChart | undefined {
  const path = part.relationships.get(relationshipId ?? '')?.partPath
  const source = path && context.file.load(path)
  // An id without a part, or an empty part, gives no chart instead of an error.
  if (!source) return undefined
  return context.readOptional(path, () => {
    // The record that all editors draw such charts by.
    const root = parseElement(source)
    // Colour names are resolved through the document's theme, so the plot holds colours and not
    // references.
    const plot = readRenderChart(root, (name) => themeColor(context.theme, name))
    const fontFamily = context.theme.minor.latin
    const style = Object.fromEntries(TEXTS.map((kind) => [kind, { ...(fontFamily && { fontFamily }) }]))
    return { ...readPart(root), partPath: path, plot, style }
  })
}

function readPart(root: XmlElement): ExtendedChart {
  const chart = childOf(root, 'cx:chart')
  const region = findIn(chart, 'cx:plotArea', 'cx:plotAreaRegion')
  const seriesList = childrenNamed(region, 'cx:series')
  const data = childrenNamed(childOf(root, 'cx:chartData'), 'cx:data')
  // Falls back to the first data block where the id is absent or unknown, so a series with a
  // broken reference still shows values.
  const dataOf = (id: string | undefined) => data.find((one) => one.attributes.id === id) ?? data[0]
  const text = (parent: typeof chart) =>
    descendants(parent, 'a:t')
      .map((one) => one.text)
      .join('')
  // Each level of the first text dimension becomes a row. The first level also serves as the plain
  // categories.
  const categories = childrenNamed(childOf(dataOf(undefined), 'cx:strDim'), 'cx:lvl').map((level) => ({
    categories: childrenNamed(level, 'cx:pt').map((point) => point.text),
  }))
  const title = text(childOf(chart, 'cx:title'))
  return {
    layout: seriesList[0]?.attributes.layoutId ?? '',
    ...(categories.length > 0 && { rows: categories, categories: categories[0]!.categories }),
    series: seriesList.map((series) => {
      // Points that hold no number become null and keep their place. Points 3, an empty one and 5
      // give 3, null and 5, so values stay in line with categories.
      const points = findIn(dataOf(childOf(series, 'cx:dataId')?.attributes.val), 'cx:numDim', 'cx:lvl')
      const name = descendants(childOf(series, 'cx:tx'), 'cx:v')[0]?.text
      return {
        ...(name && { name }),
        values: childrenNamed(points, 'cx:pt').map((point) => numberOf(point.text) ?? null),
      }
    }),
    ...(title && { title }),
  }
}
