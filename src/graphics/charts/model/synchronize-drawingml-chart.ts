/*
 * Edits the XML of an existing chart part in place from a patch whose parts are mostly optional.
 * The plot and the two list lengths are checked before the first write, which is why a refusal can
 * leave the part as it was. After that the series caches and formulas, title, style, legend, axes
 * and data labels are written in turn, each helper getting one element and its piece of the patch.
 * A new check that can refuse belongs above the first loop.
 */
import { ensureChild, isScatter, removeChildren, replaceCache, setTitle, setValue } from './chart-edits'
import {
  chartAxes,
  chartParts,
  childOf,
  childrenOf,
  drawingmlChartLegendPositionToOoxml,
  findIn,
  plotsOf,
} from './chart-xml'
import type { DrawingmlChartPatch } from './drawingml-chart'

export type DrawingmlChartChange =
  | { readonly changed: true; readonly unsupported?: undefined }
  | { readonly changed: false; readonly unsupported: string }

const refusal = (unsupported: string): DrawingmlChartChange => ({ changed: false, unsupported })

/** Writes an edit into a chart part, and touches nothing else. A refused edit changes nothing. */
export function synchronizeDrawingmlChart(root: Node, patch: DrawingmlChartPatch): DrawingmlChartChange {
  const { space, chart, plotArea } = chartParts(root)
  // Only the first plot counts. In a chart of several plots, the series of the others are neither
  // compared with the patch nor written.
  const [plot] = plotsOf(plotArea)
  if (!chart || !plot) return refusal('Chart part has no editable plot area.')
  const series = childrenOf(plot, 'ser')
  // Entries are matched to `ser` elements by index alone, so the lengths must agree: three entries
  // for two series are refused. This and the next check are what the `series[index]!` in the loops
  // rely on.
  if (patch.series && patch.series.length !== series.length) {
    return refusal('Changing the number of series requires embedded-workbook restructuring.')
  }
  if (patch.seriesFormulas && patch.seriesFormulas.length !== series.length) {
    return refusal('Changing the number of series formulas requires chart restructuring.')
  }

  // The element that holds a series' values, used both for the cached numbers and for the formulas
  // further down.
  const values = isScatter(plot) ? 'yVal' : 'val'
  for (const [index, entry] of (patch.series ?? []).entries()) {
    const node = series[index]!
    if (entry.name !== undefined) writeName(childOf(node, 'tx'), entry.name)
    // An empty list leaves the cached categories alone, as a missing one does. The values below
    // have no such guard and are handed over with each entry.
    if (entry.categories?.length) replaceCache(childOf(node, 'cat'), entry.categories)
    if (entry.xValues?.length) replaceCache(childOf(node, 'xVal'), entry.xValues)
    replaceCache(childOf(node, values), entry.values)
  }
  for (const [index, formulas] of (patch.seriesFormulas ?? []).entries()) {
    const node = series[index]!
    const write = (name: string, formula: string | undefined) => {
      // A formula replaces the text of an `f` element that is already there. A series with literal
      // values has none and gets none.
      const reference = formula === undefined ? undefined : findIn(childOf(node, name), 'f')
      if (reference) reference.textContent = formula!
    }
    write('tx', formulas.name)
    write('cat', formulas.categories)
    write('xVal', formulas.xValues)
    write(values, formulas.values)
  }

  if (patch.title !== undefined) writeChartTitle(chart, patch.title)
  // `setValue` is given an element here, so a `space` of another kind, such as a document node
  // with `nodeType` 9, is passed over.
  if (space.nodeType === 1) setValue(space as Element, 'style', patch.style)
  if (patch.legend) writeLegend(chart, patch.legend)
  const { category, value } = chartAxes(plotArea, plot)
  if (category) writeAxis(category, patch.categoryAxis)
  if (value) writeAxis(value, patch.valueAxis)
  if (patch.dataLabels) writeDataLabels(plot, patch.dataLabels)
  return { changed: true }
}

function writeName(owner: Element | undefined, name: string): void {
  // A name taken from a cell is kept in a string cache, which becomes a list of one. A literal
  // name is the text of a direct `v` child.
  if (findIn(owner, 'strCache')) return replaceCache(owner, [name])
  const text = childOf(owner, 'v')
  if (text) text.textContent = name
}

function writeChartTitle(chart: Element, title: string | null): void {
  if (title === null) removeChildren(chart, 'title')
  else setTitle(chart, title)
  // Else a chart of one series would be given that series' name.
  setValue(chart, 'autoTitleDeleted', title === null)
}

/** A hidden legend has no element: the format knows no other way. */
function writeLegend(chart: Element, patch: NonNullable<DrawingmlChartPatch['legend']>): void {
  // Only an explicit `false` hides the legend. A patch that gives just a position creates the
  // legend if it is missing.
  if (patch.visible === false) return removeChildren(chart, 'legend')
  const legend = ensureChild(chart, 'legend')
  removeChildren(legend, 'delete')
  if (patch.position) setValue(legend, 'legendPos', drawingmlChartLegendPositionToOoxml(patch.position))
  setValue(legend, 'overlay', patch.overlay)
}

function writeAxis(axis: Element, patch: DrawingmlChartPatch['valueAxis'] = {}): void {
  if (typeof patch.title === 'string') setTitle(axis, patch.title)
  if (patch.min !== undefined || patch.max !== undefined) {
    const scaling = ensureChild(axis, 'scaling')
    setValue(scaling, 'max', patch.max)
    setValue(scaling, 'min', patch.min)
  }
  // An axis of names has no unit.
  if (axis.localName !== 'catAx') setValue(axis, 'majorUnit', patch.majorUnit)
  if (patch.numberFormat !== undefined) {
    const format = ensureChild(axis, 'numFmt')
    format.setAttribute('formatCode', patch.numberFormat)
    // With `sourceLinked` on, the format of the source cells would count instead of the code just
    // written.
    format.setAttribute('sourceLinked', '0')
  }
}

/**
 * Pairs an element name with its key in the patch. Those with `undefined` can't be set by a patch
 * and are only added, switched off, where they are missing.
 */
const LABEL_SWITCHES = [
  ['showLegendKey', undefined],
  ['showVal', 'showValue'],
  ['showCatName', 'showCategoryName'],
  ['showSerName', 'showSeriesName'],
  ['showPercent', 'showPercent'],
  ['showBubbleSize', undefined],
] as const

function writeDataLabels(plot: Element, patch: NonNullable<DrawingmlChartPatch['dataLabels']>): void {
  const labels = ensureChild(plot, 'dLbls')
  if (patch.visible === false) {
    // Labels are either off or have settings, never both.
    for (const child of childrenOf(labels)) {
      // Labels of single points (`dLbl`) and extensions are kept, as they may stand beside
      // `delete`; the settings of the whole group may not.
      if (child.localName !== 'dLbl' && child.localName !== 'extLst') labels.removeChild(child)
    }
    return setValue(labels, 'delete', true)
  }
  removeChildren(labels, 'delete')
  if (patch.position) setValue(labels, 'dLblPos', patch.position)
  for (const [name, key] of LABEL_SWITCHES) {
    // With `showValue: true` on empty labels, `showVal` becomes true and the other five false. A
    // switch that exists and that the patch doesn't mention keeps its value.
    const wanted = key && patch[key]
    // Programs take a missing switch for one that is on.
    if (wanted !== undefined || !childOf(labels, name)) setValue(labels, name, wanted ?? false)
  }
}
