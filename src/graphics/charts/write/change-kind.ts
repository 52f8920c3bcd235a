/*
 * Rebuilds the plot area of a chart in place for another kind. `changeKind` gathers the series of
 * all old plots, carries over the parts that the new kind knows, gives each series its new looks
 * and puts them into one new plot. New axes then take the settings of the old axes that played the
 * same role. Labels are checked last within the plot, when series and shared labels are both
 * there, because the positions allowed depend on the kind and grouping.
 */
import { editableFragment as fragment, type EditableElement, newEditableElement as newElement } from '@/ooxml'
import { type ChartKind, is3DChart, isStackedGrouping, labelPositionsOf } from '../kinds'
import {
  axesMarkup,
  cachedCells,
  canBeSmooth,
  literalNumbers,
  madeKind,
  markerMarkup,
  plotMarkup,
  solidFill,
  val,
  view3DMarkup,
} from './new-chart'
import { type CellRange, parseRange } from './workbook'

export interface KindChange {
  readonly type: string
  readonly grouping?: string
  readonly barDirection?: string
}

const valueOf = (element: EditableElement | undefined, name: string) => element?.child(name)?.attributes.val

/**
 * Makes a chart of another kind from one that is there. What both kinds have stays: data, colours, titles and settings of
 * the axes, labels, lines laid over a series.
 */
export function changeKind(
  chart: EditableElement,
  before: ChartKind | undefined,
  { type, grouping, barDirection }: KindChange,
  hasOwnWorkbook: boolean,
): void {
  const plotArea = chart.ensure('c:plotArea')
  // A chart of mixed kinds has several plots; their series all move into one.
  const plots = plotArea.children.filter(({ name }) => name.endsWith('Chart'))
  const old = plots.flatMap((plot) => plot.children.filter(({ name }) => name === 'c:ser'))
  const present = valueOf(plots[0], 'c:grouping')
  // The series are empty since only their number is known here; the data moves over as elements. A
  // grouping that is asked for wins. Otherwise the old one stays only if it is stacked.
  const settings = {
    series: old.map(() => ({ values: [] })),
    ...(grouping ? { grouping } : isStackedGrouping(present) && { grouping: present! }),
    ...(barDirection && { barDirection }),
  }
  const kind = madeKind(type, settings)
  const cells = (hasOwnWorkbook ? old : []).flatMap((one) => rangesIn(one))
  // The first column to the right of all that the chart uses. A range across from column 2 with 4
  // cells ends in 5, so this gives 6. Each series that needs sizes gets its own column from there.
  const nextColumn = 1 + Math.max(0, ...cells.map(({ column, count, isAcross }) => column + (isAcross ? count - 1 : 0)))
  const series = old.map((one, index) => {
    const fresh = newElement(
      'c:ser',
      {},
      one.children.flatMap((child) => carriedOver(child, before, kind)),
    )
    // Has to come after `carriedOver`, since it takes the old colour from the series' shape
    // properties.
    dress(fresh, kind, index, index === old.length - 1)
    // Bubbles that already had sizes keep them.
    if (kind.element === 'bubbleChart' && !fresh.child('c:bubbleSize')) {
      fresh.insert(newElement('c:bubbleSize', {}, [fragment(evenSizes(fresh, nextColumn + index, hasOwnWorkbook))]))
    }
    return fresh
  })
  const plot = fragment(plotMarkup(kind, settings))
  for (const one of series) plot.insert(one)
  // One plot can hold one set of shared labels, so the first found is used.
  const labels = plots.find((one) => one.child('c:dLbls'))?.child('c:dLbls')
  if (labels && kind.family !== 'surface') plot.insert(labels)
  keepLabelsPlaced(plot, kind)

  // Only the axes of the first plot are models for the new ones. Those of a second plot, such as a
  // second scale, go.
  const used = plots[0]?.children.flatMap(({ name, attributes }) => (name === 'c:axId' ? [attributes.val] : [])) ?? []
  const axes = plotArea.children.filter((one) => one.name.endsWith('Ax') && used.includes(valueOf(one, 'c:axId')))
  const next = fragment(`<c:plotArea>${axesMarkup(kind, settings)}</c:plotArea>`).children
  // All new axes are passed along, because which one measures the values shows only in comparison.
  for (const axis of next) takeSettings(axis, counterpartOf(axis, axes, next))
  const rest = plotArea.children.filter(({ name }) => !name.endsWith('Chart') && !name.endsWith('Ax'))
  const layout = rest.filter(({ name }) => name === 'c:layout')
  // The file format fixes this order: layout, plots, axes, then the rest.
  plotArea.setChildren([...layout, plot, ...next, ...rest.filter(({ name }) => name !== 'c:layout')])
  // Depth, floor and walls belong to the old kind. A new view is added only if the new kind has
  // one.
  chart.remove('c:view3D', 'c:floor', 'c:sideWall', 'c:backWall')
  const view = view3DMarkup(kind)
  if (view) chart.insert(fragment(view))
}

/** Whether lines and bars can be laid over the series. */
const canBeAnalysed = ({ element, family, axes }: ChartKind) =>
  !is3DChart(element) && element !== 'stockChart' && (axes === 'values' || /^(?:bar|line|area)$/.test(family))

/**
 * Categories and places across are the same data under two names. The names a kind already uses
 * aren't in its table, so from scatter to bubble these parts pass through unchanged.
 */
const TO_PLACES: Readonly<Record<string, string>> = { 'c:cat': 'c:xVal', 'c:val': 'c:yVal' }
const TO_CATEGORIES: Readonly<Record<string, string>> = { 'c:xVal': 'c:cat', 'c:yVal': 'c:val' }

/** A part of a series in a chart of another kind; nothing where that has no such part. */
function carriedOver(child: EditableElement, before: ChartKind | undefined, kind: ChartKind): EditableElement[] {
  const { element, family, axes } = kind
  const names = axes === 'values' ? TO_PLACES : TO_CATEGORIES
  const name = names[child.name]
  if (name) return [newElement(name, {}, child.children)]
  const isKept: Readonly<Record<string, boolean>> = {
    'c:smooth': false,
    'c:marker': false,
    'c:shape': false,
    'c:bubble3D': false,
    'c:invertIfNegative': family === 'bar' || element === 'bubbleChart',
    'c:bubbleSize': element === 'bubbleChart',
    'c:explosion': family === 'pie',
    // Pies name a colour for each slice, which would make each bar another one.
    'c:dPt': family !== 'surface' && (kind.look === 'slices' || before?.look !== 'slices'),
    'c:dLbls': family !== 'surface',
    'c:trendline': canBeAnalysed(kind),
    'c:errBars': canBeAnalysed(kind),
  }
  // Compares with false because parts that aren't listed, such as the name and order of a series,
  // give undefined and stay.
  if (isKept[child.name] === false) return []
  if (child.name === 'c:errBars') {
    // Only charts with places across say which way error bars point; there they are set to run
    // along the values.
    child.remove('c:errDir')
    if (axes === 'values') child.insert(newElement('c:errDir', { val: 'y' }))
  }
  return [child]
}

/** Gives a series the looks of its new kind, in the colour that it had. */
export function dress(series: EditableElement, kind: ChartKind, index: number, isLast: boolean): void {
  const paint = series.child('c:spPr')
  // Lines have their colour on the outline, bars and areas as a fill. Without either, the accent
  // of the series' place is used: accent1 for the first.
  const own = paint?.child('a:solidFill') ?? paint?.child('a:ln')?.child('a:solidFill')
  series.remove('c:spPr')
  // Without shape properties of the series, slices can each have their own colour.
  if (kind.look === 'slices') return
  const fill = own ?? fragment(solidFill(`accent${index + 1}`))
  const line = () => newElement('a:ln', { w: '28575', cap: 'rnd' }, [fill])
  const none = () => fragment('<a:ln w="19050"><a:noFill/></a:ln>')
  // Points must have no line between them, so their colour goes only on the markers below.
  series.put(newElement('c:spPr', {}, [kind.look === 'line' ? line() : kind.look === 'points' ? none() : fill]))
  const marker = markerMarkup(kind, '', isLast)
  if (marker) {
    const element = series.put(fragment(marker))
    const look = element.child('c:spPr')
    look?.insert(fill)
    look?.child('a:ln')?.insert(fill)
  }
  // Says outright that lines are straight; `carriedOver` has left out any older setting.
  if (canBeSmooth(kind)) series.insert(fragment(val('smooth', false)))
}

/**
 * A formula that can't be parsed adds no range instead of an undefined one.
 */
const rangesIn = (element: EditableElement): CellRange[] =>
  element.name === 'c:f' ? [parseRange(element.text) ?? []].flat() : element.children.flatMap(rangesIn)

/** Bubbles that have no sizes yet are equally large. People change them in the workbook behind the chart. */
function evenSizes(series: EditableElement, column: number, hasOwnWorkbook: boolean): string {
  // `carriedOver` has already renamed the values to c:yVal. Without a count there, no sizes are
  // made.
  const values = series.child('c:yVal')
  const sizes = Array.from({ length: Number(countOf(values) ?? 0) }, () => 1)
  const [range] = values ? rangesIn(values) : []
  // Sizes take the same rows as the values: for B2:B5 and column 4 that is D2:D5. For a range
  // across, another column would only shift its start within the same row, so the sizes are
  // written into the chart itself.
  return hasOwnWorkbook && range && !range.isAcross ? cachedCells({ ...range, column }, sizes) : literalNumbers(sizes)
}

function countOf(element: EditableElement | undefined): string | undefined {
  // The first count found from the top, at any depth.
  if (!element || element.name === 'c:ptCount') return element?.attributes.val
  return element.children.map(countOf).find((count) => count !== undefined)
}

/** Programs refuse files whose labels stand where they can't. */
export function keepLabelsPlaced(plot: EditableElement, kind: ChartKind): void {
  const allowed = labelPositionsOf(kind, valueOf(plot, 'c:grouping'))
  const visit = (element: EditableElement) => {
    for (const child of element.children) {
      if (!['c:ser', 'c:dLbls', 'c:dLbl'].includes(child.name)) continue
      const position = valueOf(child, 'c:dLblPos')
      // Shared labels that are shown but name no position get the usual one. A single label
      // without a position is left as it is.
      const isOpen = position === undefined && child.name === 'c:dLbls' && !child.child('c:delete')
      if (isOpen || (position !== undefined && !allowed.includes(position))) {
        // Kinds without a usual position must not name one at all.
        if (kind.usualLabelPosition) child.put(newElement('c:dLblPos', { val: kind.usualLabelPosition }))
        else child.remove('c:dLblPos')
      }
      // Goes from the plot into its series, their labels and the single labels in those.
      visit(child)
    }
  }
  visit(plot)
}

/** The axis that said the same in the chart before: what stands across, or what the values are measured on. */
function counterpartOf(axis: EditableElement, before: readonly EditableElement[], now: readonly EditableElement[]) {
  const values = (axes: readonly EditableElement[]) => {
    const upright = axes.filter(({ name }) => name === 'c:valAx')
    // With places across, both axes are of numbers, and the one at the left or right measures the
    // values. A single one does so wherever it stands, even at the bottom under horizontal bars.
    return upright.length > 1 ? upright.find((one) => /^[lr]$/.test(valueOf(one, 'c:axPos') ?? '')) : upright[0]
  }
  // Compares the elements themselves, so `axis` has to be one of `now`.
  const isValue = axis === values(now)
  if (axis.name === 'c:serAx') return before.find(({ name }) => name === 'c:serAx')
  // From columns to scatter, the axis of names is the model for the lower axis of numbers.
  return isValue ? values(before) : before.find((one) => one.name !== 'c:serAx' && one !== values(before))
}

/** What follows from the kind, and from the other axis. */
const OWN = ['c:axId', 'c:axPos', 'c:crossAx', 'c:crosses', 'c:crossesAt', 'c:crossBetween']
/** What an axis of names and one of numbers have in common. */
const SHARED = ['c:delete', 'c:majorGridlines', 'c:minorGridlines', 'c:title', 'c:tickLblPos', 'c:spPr', 'c:txPr']

function takeSettings(axis: EditableElement, before: EditableElement | undefined): void {
  // An axis without a counterpart keeps what the new kind gives it.
  if (!before) return
  const isSame = axis.name === before.name
  for (const child of before.children) {
    // Between an axis of names and one of numbers, scaling and number format stay behind, as they
    // say nothing useful of the other.
    if (isSame ? !OWN.includes(child.name) : SHARED.includes(child.name)) axis.put(child)
  }
  // New axes may come with gridlines; a chart that had none keeps none.
  for (const name of ['c:majorGridlines', 'c:minorGridlines']) if (!before.child(name)) axis.remove(name)
  // From columns to bars, the values move from the left to the bottom, where an upright title
  // would be wrong.
  if (sideOf(axis) !== sideOf(before)) straightenTitle(axis)
}

const sideOf = (axis: EditableElement) => /^[lr]$/.test(valueOf(axis, 'c:axPos') ?? '')

/** Titles turn with their axis unless the file says how they stand. */
export function straightenTitle(axis: EditableElement): void {
  // Does nothing for an axis without a title or with one that has no text of its own.
  axis.child('c:title')?.child('c:tx')?.child('c:rich')?.child('a:bodyPr')?.set('rot', undefined)
}
