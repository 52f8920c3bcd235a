/*
 * Changes the DrawingML markup of a chart that is there. `ChartEdit` parses it once, its methods
 * work on that one shared tree, and the `markup` getter writes the tree out again. Plots and
 * series are looked up anew in the tree whenever they are asked for, so a place means the present
 * order in the document. New data goes into the cached cells of a series where it can, which keeps
 * formats and references, and colours go through helpers that know where a kind shows them. Charts
 * with a `cx` root are refused by the class; two free functions change their letters, title and
 * legend.
 */
import {
  editableFragment as fragment,
  type EditableElement,
  EditablePart,
  newEditableElement as newElement,
} from '@/ooxml'
import { keepWantedFill, wantedFillOf } from '@/graphics/colour'
import { type ChartKind, chartKind, labelPositionsOf, readPlotFacts } from '../kinds'
import type { RenderChart, RenderSeries } from '../model/render-chart'
import { changeKind, dress, keepLabelsPlaced, straightenTitle } from './change-kind'
import {
  axesMarkup,
  cachedCells,
  canBeSmooth,
  errorBarsMarkup,
  ChartRefusal,
  checkSeriesCount,
  lineMarkup,
  madeKind,
  markerMarkup,
  type NewChartSeries,
  plotMarkup,
  seriesMarkup,
  solidFill,
  titleMarkup,
  trendlineMarkup,
  GRIDLINES,
} from './new-chart'
import { placesAfter } from '../places-after'
import { formulaOf, formulaOfLevels, levelRanges, parseRange } from './workbook'

/**
 * `null` is an empty cell: `rewriteCells` writes no point for it but counts it in the length.
 */
type Value = string | number | null

/** New values, by the place of each series. */
export interface ChartDataChange {
  /** Of all series that have none of their own. */
  readonly categories?: readonly string[]
  /**
   * Places count through all plots in document order. Old series beyond the end of this list are
   * dropped, and entries beyond the old ones become new series in the first plot.
   */
  readonly series: readonly Pick<
    NewChartSeries,
    'name' | 'categories' | 'values' | 'xValues' | 'bubbleSizes' | 'color' | 'sources'
  >[]
}

/** `null` takes something away. */
export interface ChartFormatChange {
  /**
   * With a new type, `grouping` and `barDirection` are handed to the conversion instead of being
   * set on the plots that are there.
   */
  readonly chartType?: string
  readonly grouping?: string
  readonly barDirection?: string
  readonly title?: string | null
  /**
   * Goes into the markup as it is, so it has to be a word of the format, such as "b" or "tr".
   */
  readonly legendPosition?: string | null
  readonly legendOverlay?: boolean
  readonly dataLabels?: Readonly<Record<string, unknown>> | null
  readonly dataLabelPosition?: string | null
  readonly majorGridlines?: boolean
  readonly minorGridlines?: boolean
  readonly varyColors?: boolean
  readonly numberFormat?: string
  /**
   * "category" and "date" mean the same axis. Fields that are left undefined don't touch it.
   */
  readonly axis?: {
    readonly which: 'value' | 'secondaryValue' | 'category' | 'date'
    readonly title?: string | null
    readonly min?: number | null
    readonly max?: number | null
    readonly majorUnit?: number | null
    readonly minorUnit?: number | null
    readonly logBase?: number | null
    readonly visible?: boolean
    readonly majorGridlines?: boolean
    readonly minorGridlines?: boolean
    readonly numberFormat?: string
  }
}

export interface ChartSeriesFormatChange {
  /**
   * Counted from 0 through all plots. Moving a series to another plot can change the places of
   * others.
   */
  readonly seriesIndex: number
  /** Fill and line are for this value alone. */
  readonly pointIndex?: number
  readonly chartType?: string
  readonly secondaryAxis?: boolean
  /**
   * `null` asks for no fill, while undefined leaves the present one.
   */
  readonly fill?: string | null
  /** The width is in pixels. */
  readonly line?: { readonly color?: string; readonly width?: number; readonly dash?: string } | null
  readonly marker?: {
    readonly symbol?: string
    readonly size?: number
    readonly color?: string
    readonly lineColor?: string
  } | null
}

/** The kind of a plot that is there. */
const kindOfPlot = (plot: EditableElement): ChartKind =>
  chartKind(
    plot.name.slice(2),
    readPlotFacts((name) => plot.child(`c:${name}`)?.attributes.val),
  ) ?? chartKind('column')!

/** The properties of all letters in a part of a chart. */
const letterStyles = (element: EditableElement): EditableElement[] =>
  /^a:(?:defRPr|rPr|endParaRPr)$/.test(element.name) ? [element] : element.children.flatMap(letterStyles)

/** A chart of the newer kinds whose letters have a colour, or that of the theme. */
export function withExtendedLetters(markup: string, color: string | undefined): string {
  const part = new EditablePart(markup)
  const present = part.root.child('cx:txPr')
  // A wanted fill is kept only where a colour was laid over the letters by this code, so it serves
  // as the mark that tells such letters from those of the file. Without the mark the markup goes
  // back as it came, not even written anew.
  const made = present && letterStyles(present).some((style) => wantedFillOf(style) !== undefined)
  // Letters that somebody painted stay.
  if (present && !made) return markup
  // Letters made by an earlier call go in any case. Without a colour nothing takes their place,
  // and the chart is back at the theme.
  part.root.remove('cx:txPr')
  if (color !== undefined) {
    const text = fragment('<cx:txPr><a:bodyPr/><a:lstStyle/><a:p><a:pPr><a:defRPr/></a:pPr></a:p></cx:txPr>')
    const [style] = letterStyles(text)
    style!.insert(fragment(solidFill(color)))
    // Leaves the mark that the next call looks for. Without it these letters would pass for
    // painted by somebody and could never change again.
    keepWantedFill(style!, '')
    part.root.insert(text)
  }
  return part.write()
}

/** Other words in the look that a title has; its first ones in the usual one. */
function putTitle(owner: EditableElement, title: string): void {
  // The search goes down to the rich text. A title that takes its words from a cell has none, so
  // it is written anew as a whole.
  const letters = owner.child('c:title')?.child('c:tx')?.child('c:rich')
  if (!rewriteLetters(letters, title)) owner.put(fragment(titleMarkup(title)))
}

/** Puts a text in the place of another one, in its letters; false when it needs new ones. */
function rewriteLetters(body: EditableElement | undefined, text: string): boolean {
  // Works for one paragraph with at least one run. Of the runs "Sales " and "2020" the first takes
  // the whole new text in its own look and the second goes. Several paragraphs or a line break
  // give false, as one run can't stand for them.
  const paragraphs = body?.all('a:p') ?? []
  const [first] = paragraphs.flatMap((one) => one.all('a:r'))
  if (!first || paragraphs.length !== 1 || text.includes('\n')) return false
  first.ensure('a:t').setText(text)
  // Filters out runs alone, so the properties of the paragraph and of its end stay.
  paragraphs[0]!.setChildren(paragraphs[0]!.children.filter((one) => one.name !== 'a:r' || one === first))
  return true
}

/** A chart of the newer kinds with another title, or with its legend elsewhere. `null` takes something away. */
export function withExtendedFrame(
  markup: string,
  { title, legendPosition }: Pick<ChartFormatChange, 'title' | 'legendPosition'>,
): string {
  const part = new EditablePart(markup)
  const chart = part.root.ensure('cx:chart')
  // An element that is there comes back untouched; the attributes are for a new one.
  const ensure = (name: string, attributes: Readonly<Record<string, string>>) =>
    chart.child(name) ?? chart.insert(newElement(name, { ...attributes, align: 'ctr', overlay: '0' }))
  if (title === null) chart.remove('cx:title')
  else if (title !== undefined) {
    const heading = ensure('cx:title', { pos: 't' })
    // Without letters to reuse, the text becomes plain text data, and the look of the heading
    // around it stays.
    if (!rewriteLetters(heading.child('cx:tx')?.child('cx:rich'), title)) {
      const words = newElement('cx:tx')
      words.ensure('cx:txData').ensure('cx:v').setText(title)
      heading.remove('cx:tx').insert(words, ['tx', 'spPr', 'txPr', 'extLst'])
    }
    // Files repeat the text among its letters.
    rewriteLetters(heading.child('cx:txPr'), title)
  }
  // These charts know no corners: of "tr" only the last letter is used, which gives "r", and "b"
  // stays "b".
  if (legendPosition === null) chart.remove('cx:legend')
  else if (legendPosition !== undefined) ensure('cx:legend', {}).set('pos', legendPosition.slice(-1))
  return part.write()
}

/**
 * Takes in attributes and children, so an accent with a change of brightness differs from the
 * plain one. Two colours are the same only if they are written the same way.
 */
const saidColor = ({ name, attributes, children }: EditableElement): string =>
  JSON.stringify([name, attributes, children.map(saidColor)])

/** The colour of a series as its file says it. */
function paintOf(series: EditableElement): string | undefined {
  // Fill, line and marker are asked in this order, and the first solid fill counts. A series with
  // a gradient alone has no colour here, which callers take as undefined.
  const look = series.child('c:spPr')
  const owners = [look, look?.child('a:ln'), series.child('c:marker')?.child('c:spPr')]
  const [color] = owners.flatMap((owner) => owner?.child('a:solidFill')?.children ?? [])
  return color && saidColor(color)
}

/** Whether the theme's accent for a place, counted from 0, can be told from what the chart stands on. */
export type IsSeen = (place: number) => boolean

/** The accents, with their lighter and darker ones. */
const MOST_ACCENTS = 36
/** The place of another shade of an accent that can't be seen, which no other accent of a theme is like. */
const shadeOf = (lost: number, isFree: IsSeen): number | undefined =>
  [6, 12, 18, 24, 30].map((further) => lost + further).find(isFree)
/**
 * Places count from 0 and names from 1: place 0 is `accent1`, and place 6 is `accent7`, another
 * shade of the same accent. It has to go through `solidFill` and `saidColor` so that it compares
 * with what `paintOf` gives.
 */
const saidAccent = (place: number) => saidColor(fragment(solidFill(`accent${place + 1}`)).children[0]!)

/** The first of the theme's accents, from a place on, that none of these series has and that can be seen. */
function freeAccent(place: number, series: readonly EditableElement[], isSeen: IsSeen = () => true): string {
  // A lost accent prefers a free shade of itself; then comes the first place that is seen and
  // free, then one that is free, then the place itself. From place 1, with `accent1` and `accent2`
  // taken, the result is `accent3`.
  const taken = new Set(series.map(paintOf))
  const isFree = (next: number) => !taken.has(saidAccent(next))
  const isGood = (next: number) => isSeen(next) && isFree(next)
  const places = Array.from({ length: MOST_ACCENTS }, (_, further) => place + further)
  const shade = isSeen(place) ? undefined : shadeOf(place, isGood)
  // There may be more series than accents.
  return `accent${(shade ?? places.find(isGood) ?? places.find(isFree) ?? place) + 1}`
}

/** How many slices or columns a series has. */
function pointsOf(series: EditableElement): number {
  // Reads the stated count, since empty cells have no point of their own. The numbers may lie in a
  // cache beside a reference or be written out; without either the count is 0.
  const values = series.child('c:val')
  const list = values?.child('c:numRef')?.child('c:numCache') ?? values?.child('c:numLit')
  return Number(list?.child('c:ptCount')?.attributes.val ?? 0)
}

/** A chart's markup while it is edited: everything that isn't asked for stays. */
export class ChartEdit {
  /**
   * The getters below hand out live elements of this tree, not copies, so a change to one of them
   * is a change to the chart.
   */
  private readonly part: EditablePart

  /**
   * The methods look for names with the prefix `c:`. In a chart with another root they would find
   * nothing and add elements that don't belong there, so it is refused at once.
   */
  constructor(markup: string) {
    this.part = new EditablePart(markup)
    if (this.part.root.name !== 'c:chartSpace') {
      throw new ChartRefusal('NotSupported', 'Charts of this newer kind are not supported for editing.')
    }
  }

  get markup(): string {
    return this.part.write()
  }

  /**
   * Reading this, or the plot area, adds the element where it is missing.
   */
  private get chart(): EditableElement {
    return this.part.root.ensure('c:chart')
  }

  private get plotArea(): EditableElement {
    return this.chart.ensure('c:plotArea')
  }

  /**
   * Plots are told by the end of their names, as in `c:barChart` and `c:lineChart`; axes end in
   * `Ax`.
   */
  private get plots(): EditableElement[] {
    return this.plotArea.children.filter(({ name }) => name.endsWith('Chart'))
  }

  /**
   * The order is that of the plots and of the elements in them; `c:idx` and `c:order` play no
   * part. The list is made anew for each call, so one that was taken earlier still shows the state
   * from before an edit.
   */
  private get series(): { readonly plot: EditableElement; readonly element: EditableElement }[] {
    return this.plots.flatMap((plot) =>
      plot.children.filter(({ name }) => name === 'c:ser').map((element) => ({ plot, element })),
    )
  }

  /** Takes series away; all others keep their looks. */
  removeSeries(places: readonly number[]): void {
    // Taken once before the first series goes, so the places mean the old order: [0, 1] takes the
    // first two, not the first and the third. Places must exist.
    const { series } = this
    for (const place of places) series[place]!.plot.drop(series[place]!.element)
  }

  setTitle(title: string | null): void {
    if (title === null) this.chart.remove('c:title')
    else putTitle(this.chart, title)
    // Without this flag an application may show the name of a single series as an automatic title
    // once `c:title` is gone.
    this.chart.put(newElement('c:autoTitleDeleted', { val: title === null ? '1' : '0' }))
  }

  /**
   * New data in the looks that the series have by their place. As long as there are as many, they keep their cells, and
   * what isn't given stays. `isSeen` is for the colours of further ones.
   */
  replaceData({ categories, series }: ChartDataChange, isSeen?: IsSeen): void {
    // Taken before anything changes; the steps after the loop still need to know who stood at
    // which place.
    const old = this.series
    // Three series for three are rewritten in the cells they have. With a fourth one, or with
    // `sources`, the references change, and the parts are taken from fresh markup instead.
    const keepsCells = series.length === old.length && series.every(({ sources }) => sources === undefined)
    const [plot] = this.plots
    if (!plot) throw new ChartRefusal('InvalidAction', 'The chart has no plot for the data.')
    const kind = kindOfPlot(plot)
    // A combined chart spreads its series over several plots, so the limits of the first kind say
    // nothing about their sum.
    if (this.plots.length === 1) checkSeriesCount(kind, series.length)
    const isPoints = kind.axes === 'values'
    // Slices have colours of their own.
    const isPainted = kind.look !== 'slices'
    // Where a new workbook has its cells: the name of the series with index 1 stands in column 3,
    // row 1.
    const column = (number: number, row: number, count: number) => ({
      sheet: 'Sheet1',
      column: number,
      row,
      count,
      isAcross: false,
    })
    for (const [index, data] of series.entries()) {
      const labels = data.categories ?? categories
      const known = old[index]?.element
      // Sizes that weren't given come from the old series. With `sources` that is left out,
      // because the cells are named by the caller then.
      const bubbleSizes = data.bubbleSizes ?? (data.sources ? undefined : bubbleSizesOf(known, data.values.length))
      const record = {
        ...(data.name !== undefined && { name: data.name }),
        values: data.values,
        ...(labels && { categories: labels }),
        ...(data.xValues && { xValues: data.xValues }),
        ...(bubbleSizes && { bubbleSizes }),
        ...(data.color !== undefined && { color: data.color }),
        ...(data.sources && { sources: data.sources }),
      }
      // A whole series as if the chart were new. For a further one it is inserted as it stands;
      // for a known one it only lends parts.
      const fresh = fragment(seriesMarkup(record, index, kind, index === series.length - 1))
      if (!known) {
        const others = this.series.map(({ element }) => element)
        // Where the first ones have gone, the number and the colour of this place may belong to another one.
        const numbers = others.map((one) => Number(one.child('c:idx')?.attributes.val ?? 0))
        // If the series numbered 0 and 2 are left and a third one comes at index 2, that number is
        // taken, so it becomes 3.
        const place = numbers.includes(index) ? Math.max(...numbers) + 1 : index
        for (const name of ['c:idx', 'c:order']) fresh.put(newElement(name, { val: String(place) }))
        const accent = freeAccent(place, others, isSeen)
        if (data.color === undefined && isPainted && accent !== `accent${index + 1}`) setSeriesFill(fresh, accent, plot)
        // A plot has its series before its labels and axis ids, so a new one goes right behind the
        // last series.
        const last = plot.children.findLastIndex(({ name }) => name === 'c:ser')
        plot.setChildren(plot.children.toSpliced(last + 1, 0, fresh))
        continue
      }
      // Undefined means that nothing was said about a part. `c:val` and `c:yVal` get the same
      // numbers, because a series has one or the other by its kind.
      const given: Readonly<Record<string, readonly Value[] | undefined>> = {
        'c:tx': data.name === undefined ? undefined : [data.name],
        'c:cat': labels,
        'c:val': data.values,
        'c:xVal': data.xValues,
        'c:yVal': data.values,
        'c:bubbleSize': bubbleSizes,
      }
      for (const [name, values] of Object.entries(given)) {
        const next = fresh.child(name)
        const present = known.child(name)
        // Kept cells are rewritten in place, or left alone when nothing was given. Otherwise the
        // fresh part goes in, but a name only if one was given, as the fresh one would cover the
        // old. With `sources`, new cells take over the number format of the old ones.
        if (keepsCells && present) {
          if (values) rewriteCells(present, values)
        } else if (next && (name !== 'c:tx' || values)) {
          known.put(present && values && data.sources ? inFormatOf(present, next, values) : next)
        }
      }
      if (data.color !== undefined) setSeriesFill(known, data.color, old[index]!.plot)
      // What follows mends references, and kept cells still have theirs.
      if (keepsCells) continue
      if (data.name === undefined && data.sources === undefined) {
        // The workbook is written anew, and with it the place of the name.
        const text = known.child('c:tx')
        // The old text goes on as the name, now with a reference to its new column; a series
        // without one at index 1 becomes "Series 2".
        const present = text ? firstText(text) : undefined
        known.put(
          newElement('c:tx', {}, [fragment(cachedCells(column(index + 2, 1, 1), [present ?? `Series ${index + 1}`]))]),
        )
      }
      // Old categories would go on pointing at cells of the workbook from before.
      if (!fresh.child('c:cat') && !isPoints) known.remove('c:cat')
    }
    // Has to come after the loop, which reads the old series by their places.
    for (const { plot: owner, element } of old.slice(series.length)) owner.drop(element)
    // A series that came into the place of another one gets a colour of its own where that one has taken it along.
    const moved = old.flatMap(({ element }, place) => (series[place]?.color === undefined ? [] : element))
    // Say two series have `accent1` and `accent2`, and the new data gives the first place
    // `accent2` and the second no colour. Both would look alike then, so the second takes the
    // first free accent from place 0, which is `accent1`.
    for (const { plot: owner, element } of old.filter((_, place) => series[place] && !series[place].color)) {
      const paint = isPainted && paintOf(element)
      if (paint && moved.some((one) => paintOf(one) === paint)) {
        const others = this.series.flatMap((one) => (one.element === element ? [] : one.element))
        setSeriesFill(element, freeAccent(0, others), owner)
      }
    }
    // Labels and points of values that are gone.
    const length = Math.max(...series.map(({ values }) => values.length))
    for (const { element } of this.series) {
      // With four values in the longest series, the points 0 to 3 stay and one with index 4 goes,
      // in shorter series too.
      const isGone = (one: EditableElement) => Number(one.child('c:idx')?.attributes.val ?? 0) >= length
      element.setChildren(element.children.filter((one) => one.name !== 'c:dPt' || !isGone(one)))
    }
  }

  /** Series and slices in an accent that can't be seen get another one. */
  leaveLostAccents(isSeen: IsSeen): void {
    const isPainted = (owner: EditableElement) => owner.child('c:spPr')?.children.some(isFill)
    for (const { plot, element } of this.series) {
      const { look } = kindOfPlot(plot)
      if (look === 'slices') {
        // Slices take the accents by their place without any word in the file, so it is places
        // that are checked here and not colours.
        const count = Math.min(pointsOf(element), MOST_ACCENTS)
        for (let place = 0; place < count; place++) {
          // The order of the tests matters: `pointOf` adds a point where there is none, and that
          // should happen only for slices that are lost and not painted.
          if (isSeen(place) || isPainted(element) || isPainted(pointOf(element, place))) continue
          // The shade must lie beyond the slices, whose places have accents already. With four
          // slices, lost place 1 may take place 7; with eight, the last slice has 7, and the next
          // try is 13.
          const shade = shadeOf(place, (one) => one >= count && isSeen(one))
          if (shade !== undefined) setSeriesFill(pointOf(element, place), `accent${shade + 1}`, plot)
        }
        continue
      }
      // An outline shows a white column, too.
      if (look === 'fill' && element.child('c:spPr')?.child('a:ln')?.child('a:solidFill')) continue
      const paint = paintOf(element)
      // Looks among the six plain accents alone. A series in another colour, or in none that the
      // file names, is left as it is.
      const place = Array.from({ length: 6 }, (_, at) => at).find((at) => !isSeen(at) && saidAccent(at) === paint)
      if (place === undefined) continue
      const others = this.series.flatMap((one) => (one.element === element ? [] : one.element))
      setSeriesFill(element, freeAccent(place, others, isSeen), plot)
    }
  }

  format(action: ChartFormatChange): void {
    const { chartType, grouping, barDirection, title, legendPosition, dataLabels, dataLabelPosition, varyColors } =
      action
    if (chartType !== undefined) {
      // The conversion comes before everything else in this method, because titles, labels and
      // axes have to be set on the plots that it leaves.
      const change = { type: chartType, ...(grouping && { grouping }), ...(barDirection && { barDirection }) }
      changeKind(
        this.chart,
        this.plots[0] && kindOfPlot(this.plots[0]),
        change,
        this.part.root.child('c:externalData') !== undefined,
      )
    } else {
      for (const plot of this.plots) {
        // Plots without a grouping, such as pies, are passed over.
        if (grouping !== undefined && plot.child('c:grouping')) {
          plot.put(newElement('c:grouping', { val: grouping }))
          // Stacked columns need a full overlap, or the parts of a stack would stand side by side.
          // Clustered ones lose it again.
          if (plot.name === 'c:barChart') {
            if (grouping === 'clustered') plot.remove('c:overlap')
            else plot.put(newElement('c:overlap', { val: '100' }))
          }
          // Which places labels may take depends on the grouping, so they are looked at after it
          // has changed.
          keepLabelsPlaced(plot, kindOfPlot(plot))
        }
        // A direction alone isn't enough: the axes have to change sides with the bars.
        if (barDirection !== undefined && plot.child('c:barDir')) {
          plot.put(newElement('c:barDir', { val: barDirection }))
          this.turnAxes(barDirection === 'bar')
        }
      }
    }
    if (title !== undefined) this.setTitle(title)
    if (legendPosition === null) this.chart.remove('c:legend')
    else if (legendPosition !== undefined)
      this.chart.ensure('c:legend').put(newElement('c:legendPos', { val: legendPosition }))
    if (action.legendOverlay !== undefined) {
      // Uses `child` and not `ensure`, so that a word about overlay doesn't bring back a legend
      // that was just taken away.
      this.chart.child('c:legend')?.put(newElement('c:overlay', { val: action.legendOverlay ? '1' : '0' }))
    }
    if (varyColors !== undefined) {
      for (const plot of this.plots) {
        // `c:varyColors` is written only for kinds whose settings list it; other plots have no
        // place for it.
        if (kindOfPlot(plot).settings?.[0].includes('varyColors')) {
          plot.put(newElement('c:varyColors', { val: varyColors ? '1' : '0' }))
        }
      }
      // A fill of the whole series would cover those of its points.
      const [only, another] = this.series
      if (varyColors && only && !another && kindOfPlot(only.plot).look !== 'line') {
        only.element.child('c:spPr')?.remove(...FILLS)
      }
    }
    if (dataLabels !== undefined || dataLabelPosition !== undefined) this.changeLabels(dataLabels, dataLabelPosition)
    this.changeAxes(action)
  }

  private turnAxes(isLying: boolean): void {
    // Lying bars have their values at the bottom and their categories at the left, upright ones
    // the other way round. The title of an axis is put straight after its side is known.
    for (const axis of this.plotArea.children) {
      if (!axis.name.endsWith('Ax')) continue
      const isValue = axis.name === 'c:valAx'
      axis.put(newElement('c:axPos', { val: isLying === isValue ? 'b' : 'l' }))
      straightenTitle(axis)
    }
  }

  private changeLabels(
    patch: Readonly<Record<string, unknown>> | null | undefined,
    position: string | null | undefined,
  ): void {
    // Surfaces have no labels, so they neither get any nor count when a position is checked.
    const plots = this.plots.filter((plot) => kindOfPlot(plot).family !== 'surface')
    const canStand = (plot: EditableElement) =>
      labelPositionsOf(kindOfPlot(plot), plot.child('c:grouping')?.attributes.val).includes(position!)
    // Refused only if no plot can place its labels there. In a combined chart the plots that can't
    // are passed over further down.
    if (typeof position === 'string' && !plots.some(canStand)) {
      throw new ChartRefusal('InvalidAction', `The labels of this chart cannot stand at "${position}".`)
    }
    for (const plot of plots) {
      if (patch === null) {
        plot.remove('c:dLbls')
        for (const { element } of this.series) element.remove('c:dLbls')
        continue
      }
      const names = {
        showLegendKey: 'c:showLegendKey',
        showValue: 'c:showVal',
        showCategoryName: 'c:showCatName',
        showSeriesName: 'c:showSerName',
        showPercent: 'c:showPercent',
        showBubbleSize: 'c:showBubbleSize',
      }
      // Labels of a series go before those of its plot, so a change to the plot alone wouldn't be
      // seen there. A series without labels of its own follows the plot and gets none here.
      const own = this.series.flatMap(({ plot: one, element }) => {
        const all = one === plot && element.child('c:dLbls')
        if (!all) return []
        // Labels that were moved or coloured by themselves follow too; deleted ones stay away.
        const single = all.children.filter((label) => label.name === 'c:dLbl' && !label.child('c:delete'))
        // A few typed words among numbers are meant to stay. Where every label is typed, nothing would change.
        const typed = single.filter((label) => label.child('c:tx'))
        // With five points and five typed labels, the typed texts go and the asked content shows;
        // two typed ones among five stay. A change of position alone has no patch and leaves the
        // words.
        if (patch && typed.length >= pointCount(element)) for (const label of typed) label.remove('c:tx')
        return [all, ...single]
      })
      for (const labels of [plot.ensure('c:dLbls'), ...own]) {
        // The format allows either this mark or the settings of labels, not both.
        labels.remove('c:delete')
        // A group of labels has to state every switch, so those that are missing are set to 0. A
        // single label gets only the ones that were given.
        for (const [field, name] of Object.entries(names)) {
          const value = patch?.[field]
          if (value !== undefined) labels.put(newElement(name, { val: value ? '1' : '0' }))
          else if (labels.name === 'c:dLbls' && !labels.child(name)) labels.put(newElement(name, { val: '0' }))
        }
        // Without `sourceLinked` at 0 the format of the cells would win over this one.
        if (typeof patch?.numberFormat === 'string') {
          labels.put(newElement('c:numFmt', { formatCode: patch.numberFormat, sourceLinked: '0' }))
        }
        if (position === null) labels.remove('c:dLblPos')
        else if (position !== undefined && canStand(plot)) labels.put(newElement('c:dLblPos', { val: position }))
        // A kind with a usual position has it written out wherever none is said. So `null`, which
        // takes the old one away just before, ends at that usual place.
        const { usualLabelPosition: usual } = kindOfPlot(plot)
        if (usual && !labels.child('c:dLblPos')) labels.put(newElement('c:dLblPos', { val: usual }))
      }
    }
  }

  private changeAxes(action: ChartFormatChange): void {
    // Axes are told apart by name and order. Columns with a second axis have two of `c:valAx`: the
    // first is the main one, the second the secondary. Points have no other axes, so the first
    // `c:valAx` serves as their category axis and the last as the axis of values.
    const axes = this.plotArea.children.filter(({ name }) => name.endsWith('Ax'))
    const values = axes.filter(({ name }) => name === 'c:valAx')
    const others = axes.filter(({ name }) => name !== 'c:valAx')
    const [category = values.length > 1 ? values[0] : undefined] = others
    const value = others.length > 0 ? values[0] : values.at(-1)
    // Lines that are there keep their look when they are switched on again; undefined leaves them
    // as they are.
    const setLines = (axis: EditableElement | undefined, name: string, isOn: boolean | undefined) => {
      if (!axis || isOn === undefined) return
      if (!isOn) axis.remove(name)
      else if (name === 'c:majorGridlines' && !axis.child(name)) axis.put(fragment(GRIDLINES))
      else axis.ensure(name)
    }
    // The settings outside `axis` are for the main axis of values. They come first, so the patch
    // for one axis wins where both speak about the same thing.
    setLines(value, 'c:majorGridlines', action.majorGridlines)
    setLines(value, 'c:minorGridlines', action.minorGridlines)
    if (action.numberFormat !== undefined) {
      value?.put(newElement('c:numFmt', { formatCode: action.numberFormat, sourceLinked: '0' }))
    }
    const { axis: patch } = action
    if (!patch) return
    const axis = { value, secondaryValue: values[1], category, date: category }[patch.which]
    if (!axis) throw new ChartRefusal('InvalidAction', `The chart has no such axis: ${patch.which}.`)
    const { title, min, max, majorUnit, minorUnit, logBase, visible, numberFormat } = patch
    // An empty text takes the title away just as `null` does.
    if (title === null || title === '') axis.remove('c:title')
    else if (title !== undefined) putTitle(axis, title)
    const set = (parent: EditableElement, name: string, one: number | null | undefined) => {
      if (one === null) parent.remove(name)
      else if (one !== undefined) parent.put(newElement(name, { val: String(one) }))
    }
    // Limits and the base of the logarithm live inside `c:scaling`, the units beside it at the
    // axis itself.
    const scaling = axis.ensure('c:scaling')
    set(scaling, 'c:min', min)
    set(scaling, 'c:max', max)
    set(scaling, 'c:logBase', logBase)
    // An axis of plain categories has no units in the format, so they are passed over for it
    // without a word.
    if (axis.name !== 'c:catAx') {
      set(axis, 'c:majorUnit', majorUnit)
      set(axis, 'c:minorUnit', minorUnit)
    }
    // A hidden axis stays in the markup with a mark, because plots and the crossing axis refer to
    // its id.
    if (visible !== undefined) axis.put(newElement('c:delete', { val: visible ? '0' : '1' }))
    setLines(axis, 'c:majorGridlines', patch.majorGridlines)
    setLines(axis, 'c:minorGridlines', patch.minorGridlines)
    if (numberFormat !== undefined) axis.put(newElement('c:numFmt', { formatCode: numberFormat, sourceLinked: '0' }))
  }

  formatSeries(action: ChartSeriesFormatChange): void {
    const { seriesIndex, pointIndex, chartType, secondaryAxis, fill, line, marker } = action
    const found = this.series[seriesIndex]
    if (!found) throw new ChartRefusal('RangeError', `The chart has no series ${seriesIndex}.`)
    let { element } = found
    // The move goes first and gives back a new element; the looks below must go to that one, as
    // the old one is no longer in the tree.
    if (chartType !== undefined || secondaryAxis !== undefined) {
      element = this.moveSeries(found, chartType ?? found.plot.name.slice(2), secondaryAxis)
    }
    // A point is asked for only when there is something to paint, because `pointOf` adds one where
    // it is missing.
    if (pointIndex !== undefined && (fill !== undefined || line !== undefined)) element = pointOf(element, pointIndex)
    if (fill !== undefined) setSeriesFill(element, fill ?? 'none', found.plot)
    if (line !== undefined) {
      const properties = element.ensure('c:spPr')
      // Says "no line" outright. Just removing `a:ln` would bring back the automatic one.
      if (line === null) properties.put(fragment('<a:ln><a:noFill/></a:ln>'))
      else {
        // The new line replaces the old element as a whole, so a width or dash that wasn't given
        // is carried over. A dashed line that only gets another colour stays dashed.
        const { width, dash } = line
        const next = fragment(lineMarkup({ ...line, ...(width !== undefined && { width: width * 3 }) }))
        const known = properties.child('a:ln')
        if (width === undefined) next.set('w', known?.attributes.w)
        const dashes = dash === undefined && known?.child('a:prstDash')
        if (dashes) next.insert(dashes.copy())
        properties.put(next)
      }
    }
    // As with the line, leaving the marker out would mean an automatic one, so its absence is
    // written down.
    if (marker === null) element.put(fragment('<c:marker><c:symbol val="none"/></c:marker>'))
    else if (marker) {
      const present = element.ensure('c:marker')
      if (marker.symbol !== undefined) present.put(newElement('c:symbol', { val: marker.symbol }))
      // The format takes whole sizes from 2 to 72: 7.6 becomes 8, 1 becomes 2 and 100 becomes 72.
      if (marker.size !== undefined)
        present.put(newElement('c:size', { val: String(Math.min(72, Math.max(2, Math.round(marker.size)))) }))
      const paint = solidFill(marker.color) + (marker.lineColor ? `<a:ln>${solidFill(marker.lineColor)}</a:ln>` : '')
      if (paint) present.put(fragment(`<c:spPr>${paint}</c:spPr>`))
    }
  }

  /** What is laid over a series; none of them when there is nothing given. */
  setAnalysis(
    seriesIndex: number,
    { trendlines = [], errorBars = [] }: Pick<RenderSeries, 'trendlines' | 'errorBars'>,
  ) {
    const { plot, element } = this.series[seriesIndex]!
    // Old ones go before the new are added, so an empty list clears them and a second call doesn't
    // double them.
    element.remove('c:trendline', 'c:errBars')
    for (const line of trendlines) element.insert(fragment(trendlineMarkup(line)))
    for (const bars of errorBars) element.insert(fragment(errorBarsMarkup(bars, kindOfPlot(plot))))
  }

  /** Colours of single points, by their places. */
  setPointColors(seriesIndex: number, colors: Readonly<Record<string, string>>): void {
    const { element } = this.series[seriesIndex]!
    // Clears all single points first: those without an entry in `colors` fall back to the look of
    // their series.
    element.remove('c:dPt')
    // Sorted as numbers, so that place 2 comes before place 10.
    for (const [index, color] of Object.entries(colors).toSorted(([a], [b]) => Number(a) - Number(b))) {
      const paint = `<c:spPr>${solidFill(color)}</c:spPr>`
      element.insert(fragment(`<c:dPt><c:idx val="${index}"/><c:bubble3D val="0"/>${paint}</c:dPt>`))
    }
  }

  setSmooth(isSmooth: boolean): void {
    for (const { plot, element } of this.series) {
      // Written as "0" too, so that a straight line is stated and not left to how a reader takes a
      // missing element. Kinds that can't be smooth are passed over.
      if (canBeSmooth(kindOfPlot(plot))) element.put(newElement('c:smooth', { val: isSmooth ? '1' : '0' }))
    }
  }

  /** The ground of the whole chart, and of its plot. */
  setGround(fill: string | undefined, plotFill: string | undefined): void {
    // No colour means that the ground stays as it is. An old fill has to go before the new one
    // comes, since an element holds a single fill; an outline in `c:spPr` stays.
    const paint = (owner: EditableElement, color: string | undefined) => {
      if (color === undefined) return
      const look = owner.ensure('c:spPr')
      look
        .remove('a:noFill', 'a:solidFill', 'a:gradFill', 'a:pattFill', 'a:blipFill')
        .insert(fragment(solidFill(color)))
    }
    paint(this.part.root, fill)
    paint(this.plotArea, plotFill)
  }

  /** One of the 48 looks that office programs have numbers for. */
  setStyle(style: number): void {
    if (!Number.isInteger(style) || style < 1 || style > 48) {
      throw new ChartRefusal('InvalidAction', `There is no chart style ${style}: they go from 1 to 48.`)
    }
    // Files may state the style a second time in `mc:AlternateContent`, which would still name the
    // old look beside the new number.
    this.part.root.remove('mc:AlternateContent').put(newElement('c:style', { val: String(style) }))
  }

  /** The pivot table that the chart shows, as "[book]sheet!name". */
  setPivotSource(name: string | undefined): void {
    const { root } = this.part
    // A source of the same name is left alone, and with it the format id that the file has; a new
    // one starts with id 0.
    if (name === undefined) root.remove('c:pivotSource')
    else if (root.child('c:pivotSource')?.child('c:name')?.text !== name) {
      const named = newElement('c:name', {}, [], name)
      root.put(newElement('c:pivotSource', {}, [named, newElement('c:fmtId', { val: '0' })]))
    }
  }

  /** The colour of all texts that have none of their own. */
  setTextColor(color: string): void {
    this.letters()
      .remove('a:noFill', 'a:solidFill', 'a:gradFill')
      .insert(fragment(solidFill(color)))
  }

  /**
   * Letters beside the plots and the lines behind these, in colours that can be seen on their ground. `choose` gets the
   * fill that somebody wants for them, which all other letters have from the chart, and gives another colour or nothing.
   */
  paintOver(choose: (wanted: EditableElement | undefined, part: 'letters' | 'lines') => string | undefined): void {
    // Can be run again for another ground. Black letters for which `choose` gives white keep black
    // as the wanted fill and become white. If it gives nothing the next time, white and the mark
    // go and black is put back.
    const paint = (node: EditableElement, part: 'letters' | 'lines') => {
      const kept = wantedFillOf(node)
      const wanted = kept === undefined ? node.children.find(isFill) : kept ? fragment(kept) : undefined
      const color = choose(wanted, part)
      if (color === undefined && kept === undefined) return
      // Kept only the first time. On a second run the fill that is there is one from this method,
      // and storing it would lose the colour that somebody wanted.
      if (kept === undefined) keepWantedFill(node, wanted?.write() ?? '')
      node.remove(...FILLS)
      if (color !== undefined) return void node.insert(fragment(solidFill(color)))
      keepWantedFill(node, undefined)
      if (wanted) node.insert(wanted)
    }
    const properties = (text: EditableElement | undefined) => text?.child('a:p')?.child('a:pPr')?.child('a:defRPr')
    const isPainted = (part: 'letters' | 'lines') => choose(undefined, part) !== undefined
    // Common letters are added only if they would get a colour, so a chart that needs none isn't
    // given an empty `c:txPr`.
    const common = properties(this.part.root.child('c:txPr')) ?? (isPainted('letters') ? this.letters() : undefined)
    if (common) paint(common, 'letters')
    const axes = this.plotArea.children.filter(({ name }) => name.endsWith('Ax'))
    const texts = [this.chart.child('c:title'), this.chart.child('c:legend'), this.plotArea.child('c:dTable'), ...axes]
    for (const node of texts.flatMap((one) => (one ? letterStyles(one) : []))) {
      // Letters without a fill or a mark of their own follow the common ones and need no paint.
      if (wantedFillOf(node) !== undefined || node.children.some(isFill)) paint(node, 'letters')
    }
    for (const lines of axes.flatMap((axis) => axis.child('c:majorGridlines') ?? [])) {
      // Grid lines that have no outline of their own get one only if a colour is to go into it.
      const drawn = lines.child('c:spPr')?.child('a:ln')
      if (drawn || isPainted('lines')) paint(drawn ?? lines.ensure('c:spPr').ensure('a:ln'), 'lines')
    }
  }

  /** The colours that the axes of a record have, for those of their lines that leave theirs to the theme. */
  setLineColors(axes: RenderChart['axes'] = {}): void {
    const all = this.plotArea.children.filter(({ name }) => name.endsWith('Ax'))
    for (const { id, line, majorGridline, minorGridline } of Object.values(axes)) {
      // Matched by id and not by order. If there is no such axis, its entries below are undefined
      // and are skipped.
      const axis = all.find((one) => one.child('c:axId')?.attributes.val === id)
      const lines = [
        [axis, line],
        [axis?.child('c:majorGridlines'), majorGridline],
        [axis?.child('c:minorGridlines'), minorGridline],
      ] as const
      for (const [element, { color = '' } = {}] of lines) {
        // Takes colours written with "#" alone; other words don't go into the markup here.
        if (!element || !color.startsWith('#')) continue
        const drawn = element.ensure('c:spPr').ensure('a:ln')
        if (!FILLS.some((name) => drawn.child(name))) drawn.insert(fragment(solidFill(color)))
      }
    }
  }

  /** The font of all texts that have none of their own; one that the chart has stays. */
  setTextFont(family: string): void {
    const latin = this.letters().ensure('a:latin')
    if (!latin.attributes.typeface) latin.set('typeface', family)
  }

  /**
   * The default properties at the root are what texts of the chart inherit from. The frame is
   * inserted as a whole when missing, because its body properties and list styles have to stand
   * before the paragraph, and `ensure` then goes down to the letters.
   */
  private letters(): EditableElement {
    const { root } = this.part
    if (!root.child('c:txPr')) root.insert(fragment('<c:txPr><a:bodyPr/><a:lstStyle/><a:p/></c:txPr>'))
    return root.ensure('c:txPr').ensure('a:p').ensure('a:pPr').ensure('a:defRPr')
  }

  /** By their places, whether series stand at the second axis of values; those without a word stay where they are. */
  setSecondAxis(places: readonly (boolean | undefined)[]): void {
    // The pairs are collected before the first move, so `places` means the order from before. They
    // hold until their own turn, since a move takes only its own series out of a plot.
    for (const [place, found] of this.series.entries()) {
      if (places[place] !== undefined) this.moveSeries(found, found.plot.name.slice(2), places[place])
    }
  }

  /** Combined charts hold a plot for each kind and each pair of axes. */
  private moveSeries(
    { plot, element }: { readonly plot: EditableElement; readonly element: EditableElement },
    type: string,
    isSecondary: boolean | undefined,
  ): EditableElement {
    const kind = madeKind(type)
    // Only kinds with one axis of categories can share a plot area; pies and points are refused.
    if (kind.axes !== 'category') {
      throw new ChartRefusal('NotSupported', `A series of the type "${type}" is not supported in a combined chart.`)
    }
    const primary = axisIdsOf(this.plots[0]!)
    // Without a word about the axis the series stays on its side. The second id of a plot is that
    // of its axis of values, and a difference from the first plot means the secondary one.
    const wantsSecond = isSecondary ?? axisIdsOf(plot)[1] !== primary[1]
    const ids = wantsSecond ? this.secondaryAxes(primary) : primary
    const isSameKind = plot.name === `c:${kind.element}`
    // Already in the right plot: nothing moves, and the same element comes back.
    if (isSameKind && axisIdsOf(plot).join() === ids.join()) return element
    let target = this.plots.find((one) => one.name === `c:${kind.element}` && axisIdsOf(one).join() === ids.join())
    if (!target) {
      // For the same kind, a copy without series keeps settings such as the gap width; another
      // kind starts from an empty plot. The axis ids are set anew in both cases.
      target = isSameKind ? plot.copy().remove('c:ser') : fragment(plotMarkup(kind, { series: [] }))
      target.remove('c:axId')
      for (const id of ids) target.insert(newElement('c:axId', { val: id }))
      // Numbers that stood at the series go on standing there.
      const labels = plot.child('c:dLbls')
      if (labels) target.put(labels.copy())
      // Plots have to stand before the axes in the plot area, so the new one goes behind the last
      // plot.
      const last = this.plotArea.children.findLastIndex(({ name }) => name.endsWith('Chart'))
      this.plotArea.setChildren(this.plotArea.children.toSpliced(last + 1, 0, target))
    }
    // Looked up before the series leaves its plot, because `dress` needs the place that it had in
    // the whole chart.
    const index = this.series.findIndex((one) => one.element === element)
    plot.drop(element)
    // The moved series is a new element, so callers must go on with the one that is returned. For
    // another kind, children that belong to certain kinds only, such as `c:smooth`, are left
    // behind.
    const moved = newElement(
      'c:ser',
      {},
      element.children.filter(
        ({ name }) => isSameKind || !['c:smooth', 'c:marker', 'c:invertIfNegative', 'c:shape'].includes(name),
      ),
    )
    if (!isSameKind) dress(moved, kind, index, true)
    target.insert(moved)
    if (kind.name === 'stock') {
      // The one that has come is the closing price by now, and the fourth makes bars from the opening price.
      const prices = target.all('c:ser')
      for (const one of prices.slice(0, -1)) one.put(fragment(markerMarkup(kind, '', false)))
      const bars = fragment(plotMarkup(kind, { series: prices.map(() => ({ values: [] })) })).child('c:upDownBars')
      if (bars) target.put(bars)
    }
    keepLabelsPlaced(target, kind)
    // An empty plot goes, but not the last one. Only after that can it be told which axes nobody
    // refers to any more.
    if (!plot.child('c:ser') && this.plots.length > 1) {
      this.plotArea.drop(plot)
      this.dropUnusedAxes()
    }
    return moved
  }

  private dropUnusedAxes(): void {
    // An axis stays as long as one plot names its id. When the last series leaves the second axis,
    // both axes of that pair go.
    const used = new Set(this.plots.flatMap(axisIdsOf))
    const isUsed = (axis: EditableElement) => used.has(axis.child('c:axId')?.attributes.val ?? '')
    this.plotArea.setChildren(this.plotArea.children.filter((one) => !one.name.endsWith('Ax') || isUsed(one)))
  }

  private secondaryAxes(primary: readonly string[]): readonly string[] {
    if (primary.length === 0) return []
    // A plot whose axis of values differs from the main one already has a second pair, and that is
    // shared. The fixed ids below are therefore used for one pair at most.
    const present = this.plots.map(axisIdsOf).find((ids) => ids.length > 0 && ids[1] !== primary[1])
    if (present) return present
    const ids = ['333333333', '444444444'] as const
    const first = kindOfPlot(this.plots[0]!)
    const isLying = this.plots[0]!.child('c:barDir')?.attributes.val === 'bar'
    const [across, up] = fragment(`<c:plotArea>${axesMarkup(first, { series: [] })}</c:plotArea>`).children
    // The two axes name each other by `c:crossAx`. The second axis of categories is hidden, but it
    // has to exist as the partner of the visible one. "max" puts the axis of values at the far
    // side: at the right, or at the top for lying bars.
    across!.put(newElement('c:axId', { val: ids[0] }))
    across!.put(newElement('c:crossAx', { val: ids[1] }))
    across!.put(newElement('c:delete', { val: '1' }))
    up!.put(newElement('c:axId', { val: ids[1] }))
    up!.put(newElement('c:crossAx', { val: ids[0] }))
    up!.put(newElement('c:axPos', { val: isLying ? 't' : 'r' }))
    up!.put(newElement('c:crosses', { val: 'max' }))
    // A second set of lines would run across that of the main axis.
    up!.remove('c:majorGridlines')
    const last = this.plotArea.children.findLastIndex(({ name }) => name.endsWith('Ax') || name.endsWith('Chart'))
    this.plotArea.setChildren(this.plotArea.children.toSpliced(last + 1, 0, across!, up!))
    return ids
  }
}

/**
 * Keeps the order of the file, categories first and values second, which callers rely on when they
 * read index 1.
 */
const axisIdsOf = (plot: EditableElement): readonly string[] =>
  plot.children.flatMap(({ name, attributes }) => (name === 'c:axId' ? [attributes.val!] : []))

/**
 * Counts the points that are really there and not the stated count, so empty cells don't add to
 * it. Numbers written out without a reference are their own holder.
 */
const pointCount = (series: EditableElement): number => {
  const holder = (series.child('c:val') ?? series.child('c:yVal'))?.children[0]
  const cache = holder?.children.find(({ name }) => name.endsWith('Cache')) ?? holder
  return cache?.children.filter(({ name }) => name === 'c:pt').length ?? 0
}

/** As large as a series has its bubbles; further ones are like the last. */
function bubbleSizesOf(series: EditableElement | undefined, count: number): (number | null)[] | undefined {
  // The sizes 5 and 8 for four values become 5, 8, 8 and 8. A gap among the old ones becomes
  // `null`.
  const holder = series?.child('c:bubbleSize')?.children[0]
  const cache = holder?.children.find(({ name }) => name.endsWith('Cache')) ?? holder
  const sizes = new Map(cache?.all('c:pt').map((one) => [Number(one.attributes.idx), Number(firstText(one))]))
  // Without sizes this is minus infinity, but the next line returns before it is used.
  const last = Math.max(...sizes.keys())
  if (sizes.size === 0) return undefined
  return Array.from({ length: count }, (_, index) => sizes.get(Math.min(index, last)) ?? null)
}

/** Other names next to the values of a chart whose categories have several levels. The outer ones go with theirs. */
function rewriteLevels(holder: EditableElement, levels: readonly EditableElement[], values: readonly Value[]): void {
  // The first level holds the names next to the values; the outer ones hold a point only where a
  // group starts.
  const [inner, ...outer] = levels
  const cache = holder.child('c:multiLvlStrCache')!
  const length = Number(cache.child('c:ptCount')?.attributes.val ?? 0)
  const names = Array.from({ length }, () => '')
  for (const point of inner!.all('c:pt')) names[Number(point.attributes.idx)] = firstText(point) ?? ''
  const next = values.map((value) => String(value ?? ''))
  // The same names leave all levels as they are, so groups are only worked out again after a real
  // change.
  if (names.length === next.length && names.every((name, index) => name === next[index])) return
  const point = (text: string, index: number) =>
    newElement('c:pt', { idx: String(index) }, [newElement('c:v').setText(text)])
  const places = placesAfter(names, next)
  for (const level of outer) {
    const groups = level.all('c:pt').map((one) => ({ start: Number(one.attributes.idx), text: firstText(one) ?? '' }))
    const moved = groups.flatMap(({ start, text }, index) => {
      // A group reaches up to the start of the next and now starts where the first of its names
      // went. If it held places 0 to 2, and 0 is gone while 1 stands at 0 now, it starts at 0. A
      // group whose names are all gone is dropped.
      const first = places.slice(start, groups[index + 1]?.start).find((place) => place !== undefined)
      return first === undefined ? [] : [point(text, first)]
    })
    level.setChildren(moved)
  }
  inner!.setChildren(next.flatMap((text, index) => (text ? [point(text, index)] : [])))
  cache.put(newElement('c:ptCount', { val: String(next.length) }))
  const reference = holder.child('c:f')
  const ranges = levelRanges(reference?.text, levels.length)
  // The reference changes only with the number of names, and only if it could be read as ranges.
  if (next.length !== length && ranges.length > 0) {
    reference!.setText(formulaOfLevels(ranges.map((range) => ({ ...range, count: next.length }))))
  }
}

/** Other values in the cells that a part of a series has; the cells become more or fewer with them. */
function rewriteCells(owner: EditableElement, values: readonly Value[]): void {
  const [holder] = owner.children
  // A name may be typed straight into the series without a cell. Then there is just one text to
  // set.
  if (!holder || holder.name === 'c:v') {
    owner.ensure('c:v').setText(String(values[0] ?? ''))
    return
  }
  // An empty list leaves the old cells and their reference alone.
  if (values.length === 0) return
  const levels = holder.child('c:multiLvlStrCache')?.all('c:lvl') ?? []
  if (levels.length > 0) return rewriteLevels(holder, levels, values)
  const reference = holder.child('c:f')
  const range = parseRange(reference?.text)
  // The cached count goes before that of the reference. If four cells get six values, the range
  // keeps its start and its count becomes 6.
  const counted = holder.children.find(({ name }) => name.endsWith('Cache'))?.child('c:ptCount')?.attributes.val
  const length = counted === undefined ? range?.count : Number(counted)
  if (range && length !== values.length) reference!.setText(formulaOf({ ...range, count: values.length }))
  // Dates and years come back as texts from where people edit them.
  const now = holder.name.startsWith('c:num') ? values.map((value) => (value === null ? null : Number(value))) : values
  // A word among numbers can't stay in a numeric cache, so the cells are made anew from the
  // values, with the same reference.
  if (now.some((value) => typeof value === 'number' && Number.isNaN(value))) {
    owner.setChildren([fragment(cachedCells(reference?.text ?? '', values))])
    return
  }
  // `c:strRef` has its points in `c:strCache` and `c:numRef` in `c:numCache`. Written-out values
  // hold them directly.
  const cache = reference ? holder.ensure(`${holder.name.replace('Ref', '')}Cache`) : holder
  const points = cache.children.filter(({ name }) => name === 'c:pt')
  const before = new Map(points.map((point) => [point.attributes.idx, firstText(point)]))
  // Empty cells get no point, but the others keep their index: 4, null, 6 gives points at 0 and 2
  // with a count of 3.
  const texts = now.flatMap((value, index) => (value === null ? [] : [[String(index), String(value)] as const]))
  if (before.size === texts.length && texts.every(([index, text]) => text === before.get(index))) return
  const format = cache.child('c:formatCode')
  const fresh = texts.map(([idx, text]) => newElement('c:pt', { idx }, [newElement('c:v').setText(text)]))
  const count = newElement('c:ptCount', { val: String(now.length) })
  // The format demands this order: number format, count, points.
  cache.setChildren([...(format ? [format] : []), count, ...fresh])
}

/**
 * Cells of a series in the place of others. Numbers keep their format, and years and days stay numbers; categories of
 * several levels keep those, and only their reference follows.
 */
function inFormatOf(present: EditableElement, next: EditableElement, values: readonly Value[]): EditableElement {
  const [[before], [after]] = [present.children, next.children]
  // Values without a reference have nothing to carry over, so the fresh cells are used as they
  // are.
  const reference = after?.child('c:f')?.text
  if (!before || reference === undefined) return next
  if (before.name === 'c:multiLvlStrRef') {
    const kept = before.copy()
    kept.ensure('c:f').setText(reference)
    const count = kept.child('c:multiLvlStrCache')?.child('c:ptCount')?.attributes.val
    // Cached names of another number wouldn't fit the new cells. They go, and the reference alone
    // says where the names are.
    if (count !== String(values.length)) kept.remove('c:multiLvlStrCache')
    return newElement(next.name, {}, [kept])
  }
  const format = before.child('c:numCache')?.child('c:formatCode')
  const numbers = values.map((value) => (value === null || value === '' ? null : Number(value)))
  // Without an old number format, or with a word among the values, the fresh cells stand. Empty
  // texts count as gaps and not as 0.
  if (!format || numbers.some(Number.isNaN)) return next
  const cells = fragment(cachedCells(reference, numbers))
  cells.child('c:numCache')!.put(format.copy())
  return newElement(next.name, {}, [cells])
}

/**
 * Goes down depth first to the first `c:v`, so it finds the text of a typed name, of a single
 * point or of a cached cell alike. Undefined means that there is none.
 */
function firstText(element: EditableElement): string | undefined {
  if (element.name === 'c:v') return element.text
  for (const child of element.children) {
    const found = firstText(child)
    if (found !== undefined) return found
  }
  return undefined
}

/** One value of a series, which can look otherwise than the others; as long as it doesn't, it looks as they do. */
function pointOf(series: EditableElement, index: number): EditableElement {
  const known = series.all('c:dPt').find((one) => one.child('c:idx')?.attributes.val === String(index))
  // A new point takes along a copy of the look of its series, so adding it changes nothing to be
  // seen until it is painted.
  const look = series.child('c:spPr')?.write() ?? ''
  return known ?? series.insert(fragment(`<c:dPt><c:idx val="${index}"/><c:bubble3D val="0"/>${look}</c:dPt>`))
}

/**
 * May refer to `FILLS` before its declaration, since it runs only after the module has loaded.
 */
const isFill = ({ name }: EditableElement) => FILLS.includes(name)
const FILLS = ['a:noFill', 'a:solidFill', 'a:gradFill', 'a:pattFill', 'a:blipFill']

/**
 * Puts a colour where the kind shows it: in the fill for columns and slices, in `a:ln` for lines,
 * and in the marker for points. `series` may also be a single point, while `plot` tells the kind.
 */
function setSeriesFill(series: EditableElement, color: string, plot: EditableElement): void {
  const says = (name: string) => plot.child(name)?.attributes.val ?? ''
  // A filled radar chart shows areas, so its series are painted like columns although the kind may
  // say otherwise.
  const look = says('c:radarStyle') === 'filled' ? 'fill' : kindOfPlot(plot).look
  const paint = (owner: EditableElement) => {
    owner.remove(...FILLS).insert(fragment(solidFill(color)))
  }
  const properties = series.ensure('c:spPr')
  if (look !== 'points') return paint(look === 'line' ? properties.ensure('a:ln') : properties)
  // Points are seen by their marks, and by the line between them where there is one.
  const isLined = series.name === 'c:ser' && /^(?:line|smooth)/.test(says('c:scatterStyle'))
  // A whole series in a style with lines gets its line if it has none yet; a single point or a
  // style without lines only has one repainted that is there. A line that was switched off stays
  // off.
  const line = isLined ? properties.ensure('a:ln') : properties.child('a:ln')
  if (line && !line.child('a:noFill')) paint(line)
  const mark = series.ensure('c:marker').ensure('c:spPr')
  paint(mark)
  // The edge of a mark follows only where it has been given one.
  if (mark.child('a:ln')) paint(mark.child('a:ln')!)
}
