/*
 * Reads a chart part into one plain record that holds all that is needed to draw it. Parts of the
 * newer form are handed to `readExtendedRenderChart` at once; for the others, `reader` binds the
 * scheme colours and the text properties of the whole chart, and the functions for series, axes
 * and labels get their looks through it. A series passes through two steps: `readSeries` takes
 * only what the file says, then `withUsualLooks` fills the gaps. Axes are first read one by one
 * and then exchange their crossings in `crossedAxes`.
 */
import { EMU_PER_POINT, type XmlElement } from '@/ooxml'
import {
  attributeOf,
  chartParts,
  childOf,
  childrenOf,
  descendantsOf,
  findIn,
  localName,
  plotsOf,
  toFlag,
  toNumber,
} from './chart-xml'
import { hexOfChannels } from '@/graphics/colour'
import { chartFamily, is3DChart, readPlotFacts } from '../kinds'
import { accentsOf, drawingColor, drawingGradient, lineColor, type SchemeColors, usualLetters } from './drawing-colors'
import { cachedNumbers, cachedTexts, chartText, chartTitle, present } from './cached-values'
import { readExtendedRenderChart } from './read-extended-chart'
import {
  LABEL_FIELDS,
  type RenderAxis,
  type RenderBarShape,
  type RenderChart,
  type RenderDataLabels,
  type RenderErrorBars,
  type RenderLabelSettings,
  type RenderLayout,
  type RenderLine,
  type RenderMarker,
  type RenderPrint,
  type RenderSeries,
  type RenderTextStyle,
} from './render-chart'

/**
 * Most settings are a child element with a `val` attribute, and the two helpers below follow the
 * same pattern. Fallbacks to them are mostly written with `??`, because 0 is a real answer, as for
 * the `idx` of a first series.
 */
const valueOf = (parent: XmlElement | undefined, name: string) => attributeOf(childOf(parent, name), 'val')
const numberOf = (parent: XmlElement | undefined, name: string) => toNumber(valueOf(parent, name))
const flagOf = (parent: XmlElement | undefined, name: string) => toFlag(childOf(parent, name))

/**
 * Reads a chart part, also of the newer kinds, in the form in which slides draw it. With `namesThemeFonts`, texts in fonts
 * of the theme name these ("+mn-lt") for `withThemeFonts`.
 */
export function readRenderChart(
  root: XmlElement,
  schemeColors: SchemeColors = () => undefined,
  namesThemeFonts = false,
): RenderChart {
  // Gives nothing unless the root is a "cx:chartSpace", so classic parts go on below.
  // `namesThemeFonts` has no effect on the newer kinds.
  const extended = readExtendedRenderChart(root, schemeColors)
  if (extended) return extended
  const { space, chart, plotArea } = chartParts(root)
  const plots = plotsOf(plotArea)
  const [first] = plots
  // Only with several plots does each series carry a `chartType` of its own, and the chart its
  // `chartTypes`.
  const isCombination = plots.length > 1
  // Combined charts take the settings of their bars.
  const main = plots.find((one) => localName(one).startsWith('bar')) ?? first
  // Undefined if the plot area holds no plot. Callers take a missing type as a sign that there is
  // nothing to draw.
  const type = main && kindOf(main)
  const read = reader(schemeColors, childOf(space, 'txPr'), namesThemeFonts)
  // Axes follow the first plot and not `main`. The last argument is the first format code among
  // its categories, which a category axis linked to its source takes over.
  const axes = readAxes(plotArea, first, read, findIn(findIn(first, 'cat'), 'formatCode')?.text)
  // A plot names its category axis and its value axis alike, so the ids are matched against value
  // axes only. With the ids 1 and 3 and the value axes 2 and 3, the answer is "3".
  const valueAxisOf = (plot: XmlElement) => {
    const ids = childrenOf(plot, 'axId').map((axis) => attributeOf(axis, 'val'))
    return childrenOf(plotArea, 'valAx')
      .map((axis) => valueOf(axis, 'axId'))
      .find((id) => id !== undefined && ids.includes(id))
  }
  // Counted over all plots: a single bar series beside a line is not alone, and its bars don't
  // vary in colour.
  const isAlone = plots.flatMap((plot) => childrenOf(plot, 'ser')).length === 1
  const series = plots.flatMap((plot) =>
    childrenOf(plot, 'ser').map((node, index) => {
      // Needed twice below, for the series itself and for labels that have no format of their own.
      const numberFormat = formatOfValues(node)
      // What follows the spread adds to the series or replaces its keys. The accent goes by `idx`,
      // so that a series keeps its colour wherever it stands; the position within its plot is only
      // the fallback. Labels of a series replace those of its plot as a whole, without mixing the
      // two.
      return present({
        ...withUsualLooks(
          readSeries(node, plot, read),
          plot,
          numberOf(node, 'idx') ?? index,
          schemeColors,
          variesByPoint(plot, isAlone),
        ),
        numberFormat,
        valueAxisId: valueAxisOf(plot),
        chartType: isCombination ? kindOf(plot) : undefined,
        dataLabels: asValues(
          read.dataLabels(childOf(node, 'dLbls') ?? childOf(plot, 'dLbls'), labelCells(node)),
          numberFormat,
        ),
      })
    }),
  )
  const upDown = findIn(plotArea, 'upDownBars')
  const bar = (name: string) => childOf(childOf(upDown, name), 'spPr')
  // An element without a line of its own gives an empty record instead of undefined, since its
  // mere presence says that the lines are drawn.
  const lineIn = (name: string) => {
    const node = findIn(plotArea, name)
    return node && (read.line(childOf(node, 'spPr')) ?? {})
  }
  const view = childOf(chart, 'view3D')
  const legend = childOf(chart, 'legend')
  const table = childOf(plotArea, 'dTable')
  const title = childOf(chart, 'title')
  // Comes after the series, because a chart with one series and no written title can show the name
  // of that series.
  const shownTitle = chartTitle(chart, series)
  const surface = (name: string) => {
    const shape = childOf(childOf(chart, name), 'spPr')
    return shape && present({ fill: read.color(shape), lineColor: read.line(shape)?.color })
  }
  // Single settings come from `main`, while `space` and `chart` give what holds for the whole.
  // `varyColors` needs both the flag and a single series. A `view3D` element counts only if the
  // type has "3D" in its name, so a "surfaceChart" gets none, and `sizeRepresents` is set for
  // bubbles alone.
  return present({
    type,
    chartTypes: isCombination ? plots.map(kindOf) : undefined,
    title: shownTitle,
    titleStyle: shownTitle === undefined ? undefined : read.titleStyle(title),
    titleRuns: title && raisedRuns(title),
    series,
    grouping: valueOf(main, 'grouping'),
    ...readPlotFacts((name) => valueOf(main, name)),
    gapWidth: numberOf(main, 'gapWidth'),
    overlap: numberOf(main, 'overlap'),
    barShape: barShapeOf(main),
    varyColors: flagOf(main, 'varyColors') && series.length === 1,
    displayBlanksAs: valueOf(chart, 'dispBlanksAs'),
    date1904: flagOf(space, 'date1904'),
    // The format's own default. Charts of a style have square corners.
    style: toNumber(attributeOf(findIn(space, 'style'), 'val')) ?? 2,
    dataLabels: read.dataLabels(childOf(main, 'dLbls')),
    print: readPrint(childOf(space, 'printSettings')),
    holeSize: numberOf(main, 'holeSize'),
    firstSliceAngle: numberOf(main, 'firstSliceAng'),
    scatterStyle: valueOf(main, 'scatterStyle'),
    bubbleScale: numberOf(main, 'bubbleScale'),
    showNegativeBubbles: flagOf(main, 'showNegBubbles'),
    sizeRepresents: type === 'bubbleChart' ? (valueOf(main, 'sizeRepresents') ?? 'area') : undefined,
    splitType: valueOf(main, 'splitType'),
    splitPosition: numberOf(main, 'splitPos'),
    secondPieSize: numberOf(main, 'secondPieSize'),
    upDownBars:
      upDown &&
      present({
        gapWidth: numberOf(upDown, 'gapWidth'),
        upFill: read.color(bar('upBars')),
        downFill: read.color(bar('downBars')),
        upLine: read.line(bar('upBars')),
        downLine: read.line(bar('downBars')),
      }),
    dropLine: lineIn('dropLines'),
    highLowLine: lineIn('hiLowLines'),
    seriesLine: lineIn('serLines'),
    dataTable:
      table &&
      present({
        showHorizontalBorder: flagOf(table, 'showHorzBorder'),
        showVerticalBorder: flagOf(table, 'showVertBorder'),
        showOutline: flagOf(table, 'showOutline'),
        showKeys: flagOf(table, 'showKeys'),
        textStyle: read.textStyle(childOf(table, 'txPr')),
      }),
    axes,
    legend:
      legend &&
      present({
        position: valueOf(legend, 'legendPos') ?? 'r',
        overlay: flagOf(legend, 'overlay'),
        hiddenEntries: childrenOf(legend, 'legendEntry').flatMap((entry) =>
          flagOf(entry, 'delete') ? [numberOf(entry, 'idx') ?? -1] : [],
        ),
        layout: readLayout(legend),
        fill: read.color(childOf(legend, 'spPr')),
        textStyle: read.textStyle(childOf(legend, 'txPr')),
      }),
    plotLayout: readLayout(plotArea),
    plotFill: read.color(childOf(plotArea, 'spPr')),
    plotLine: read.line(childOf(plotArea, 'spPr')),
    chartFill: read.color(childOf(space, 'spPr')),
    chartGradient: read.gradient(childOf(space, 'spPr')),
    chartLine: read.line(childOf(space, 'spPr')),
    view3D:
      view && /3D/.test(type ?? '')
        ? present({
            rotationX: numberOf(view, 'rotX'),
            rotationY: numberOf(view, 'rotY'),
            depthPercent: numberOf(view, 'depthPercent'),
            heightPercent: numberOf(view, 'hPercent'),
          })
        : undefined,
    floor: surface('floor'),
    sideWall: surface('sideWall'),
    backWall: surface('backWall'),
  })
}

/**
 * A surface drawn as a wire frame gets a name of its own: "surface3DChart" loses its first letter
 * and becomes "wireframeSurface3DChart".
 */
function kindOf(plot: XmlElement): string {
  const isWireframe = localName(plot).startsWith('surface') && toFlag(childOf(plot, 'wireframe')) === true
  return isWireframe ? `wireframeS${localName(plot).slice(1)}` : localName(plot)
}

/**
 * Derived from the function, so that a helper added to its result is known to all who take a
 * reader.
 */
type Reader = ReturnType<typeof reader>

/** Looks of shapes, lines and texts. */
function reader(schemeColors: SchemeColors, common: XmlElement | undefined, namesThemeFonts: boolean) {
  const color = (shape: XmlElement | undefined) => drawingColor(shape, schemeColors)
  const line = (shape: XmlElement | undefined): RenderLine | undefined => {
    const node = childOf(shape, 'a:ln')
    // Undefined means that the shape says nothing of its line, whereas the colour "none" below
    // means that it wants no line. Defaults may fill the first but not the second.
    if (!node) return undefined
    // Stays undefined if it isn't written, so that a default width can take its place; 0 would
    // override it. A line of 25400 EMU is two points and ends as 0.5.
    const width = toNumber(attributeOf(node, 'w'))
    const join = childrenOf(node).find((one) => ['round', 'bevel', 'miter'].includes(localName(one)))
    return present({
      color: childOf(node, 'a:noFill') ? 'none' : color(node),
      // Four units make a point.
      width: width === undefined ? undefined : width / EMU_PER_POINT / 4,
      dash: attributeOf(childOf(node, 'a:prstDash'), 'val'),
      cap: attributeOf(node, 'cap'),
      join: localName(join),
    })
  }
  /** Of axes and gridlines: between the colour of texts and white, unless the shape says more. */
  const axisLine = (shape: XmlElement | undefined, lightness: number): RenderLine => {
    // Without a scheme colour, or with one that isn't hexadecimal, the letters count as black.
    const text = parseInt(schemeColors('tx1') ?? '0', 16) || 0
    // Each channel moves towards 255 by the given part. Black with 0.525 gives 255 × 0.525, about
    // 134, a middle grey; white stays white.
    const rgb = [text >> 16, (text >> 8) & 255, text & 255].map((one) => one + (255 - one) * lightness)
    const color = `#${hexOfChannels({ rgb: rgb as [number, number, number], alpha: 1 })}`
    const own = line(shape)
    // A stroke that has a colour is looked up once more through `lineColor`, which keeps it
    // see-through where the file says so. "none" is left alone.
    const shining = own?.color && own.color !== 'none' && lineColor(childOf(shape, 'a:ln'), schemeColors)
    // Later entries win: first the tint and three quarters of a point, then what the shape says,
    // then the see-through colour.
    return { color, width: 0.75 / 4, ...own, ...(shining && { color: shining }) }
  }
  const ownTextStyle = (text: XmlElement | undefined): RenderTextStyle => {
    // Default properties go before those of a run, so text written by hand is read by its run only
    // where no defaults stand.
    const properties = findIn(text, 'a:defRPr') ?? findIn(text, 'a:rPr')
    // An empty record, so that spreading it over other styles changes nothing.
    if (!properties) return {}
    // Given in hundredths of a point: 900 is 9 points. A size of 0 counts as not given.
    const size = toNumber(attributeOf(properties, 'sz'))
    const family = attributeOf(childOf(properties, 'a:latin'), 'typeface')
    const flag = (name: string) => {
      const value = attributeOf(properties, name)
      // A missing attribute must stay undefined, or it would switch off what is inherited. Any
      // value but "0" and "false" switches on.
      return value === undefined ? undefined : !/^(?:0|false)$/i.test(value)
    }
    return present({
      fontSize: size ? size / 100 : undefined,
      color: color(properties),
      // Names with "+" stand for fonts of the theme.
      fontFamily: family && (namesThemeFonts || !family.startsWith('+')) ? family : undefined,
      bold: flag('b'),
      italic: flag('i'),
    })
  }
  // Texts that say nothing of their own look as the chart says, or have 10 points.
  const themeFont = namesThemeFonts && { fontFamily: '+mn-lt' }
  // Holds a colour only if the theme's letters call for one, as light ones do; dark letters are
  // left unsaid.
  const lightLetters = usualLetters(schemeColors)
  // The order is the rule: fixed size, font of the theme, light letters, then what the chart says
  // for all its texts. `textStyle` lays the text's own properties over this. A chart of 18 points
  // in italics with an axis of 9 points thus gives 9 points in italics.
  const commonStyle = { fontSize: 10, ...themeFont, ...lightLetters, ...ownTextStyle(common) }
  const textStyle = (text: XmlElement | undefined): RenderTextStyle => ({ ...commonStyle, ...ownTextStyle(text) })
  // Titles are larger than the other texts, and bold, like those of axes, unless the file says otherwise.
  const titleStyle = (title: XmlElement | undefined): RenderTextStyle => {
    // The size is taken out because titles scale it: 18 points for the chart make 21.6 for its
    // title. If the chart gives no size, none is set here, and a size of the title itself wins
    // over both.
    const { fontSize, ...others } = ownTextStyle(common)
    return {
      bold: true,
      ...themeFont,
      ...lightLetters,
      ...others,
      ...(fontSize && { fontSize: 1.2 * fontSize }),
      ...ownTextStyle(title),
    }
  }
  const marker = (node: XmlElement | undefined): RenderMarker | undefined => {
    const shape = childOf(node, 'spPr')
    // Divided by four like widths, so that a marker of 7 points becomes 1.75, the same as the
    // default in `withUsualLooks`.
    const size = numberOf(node, 'size')
    return (
      node &&
      present({
        symbol: valueOf(node, 'symbol'),
        size: size === undefined ? undefined : size / 4,
        color: childOf(shape, 'a:noFill') ? 'none' : color(shape),
        line: line(shape),
      })
    )
  }
  const labelSettings = (node: XmlElement): RenderLabelSettings => {
    const format = childOf(node, 'numFmt')
    const shape = childOf(node, 'spPr')
    // A border that is switched off is left out below, so labels never carry a line with the
    // colour "none".
    const border = line(shape)
    // `numberFormatSourceLinked` and `deleted` are either true or absent, never false. `textStyle`
    // is filled in even for labels that say nothing of their texts, because the common style lies
    // beneath it.
    return present({
      showValue: flagOf(node, 'showVal'),
      showCategoryName: flagOf(node, 'showCatName'),
      showSeriesName: flagOf(node, 'showSerName'),
      showPercent: flagOf(node, 'showPercent'),
      showLegendKey: flagOf(node, 'showLegendKey'),
      showBubbleSize: flagOf(node, 'showBubbleSize'),
      position: valueOf(node, 'dLblPos'),
      separator: childOf(node, 'separator')?.text,
      numberFormat: attributeOf(format, 'formatCode'),
      numberFormatSourceLinked: toNumber(attributeOf(format, 'sourceLinked')) === 1 || undefined,
      fill: color(shape),
      line: border?.color === 'none' ? undefined : border,
      textStyle: textStyle(childOf(node, 'txPr')),
      deleted: flagOf(node, 'delete') || undefined,
    })
  }
  /** `cells` are texts beside the values, which labels may show. */
  const dataLabels = (node: XmlElement | undefined, cells: readonly string[] = []): RenderDataLabels | undefined => {
    if (!node) return undefined
    const overrides = childrenOf(node, 'dLbl').map((label) => {
      // A label without `idx` gets -1, a place that no point has.
      const index = numberOf(label, 'idx') ?? -1
      const written = childOf(label, 'tx')
      // No manual layout counts as no shift, and a shift of 0 in both directions is left out.
      const { x = 0, y = 0 } = readLayout(label) ?? {}
      // `textStyle` stands after the spread on purpose. It replaces the one from `labelSettings`
      // and starts from the texts of all labels of the series, so a single label inherits from its
      // neighbours' style and not directly from the chart.
      return present({
        index,
        ...labelSettings(label),
        // A label that was written by hand looks as it was written, in what it says of its own.
        textStyle: { ...textStyle(childOf(node, 'txPr')), ...ownTextStyle(childOf(label, 'txPr') ?? written) },
        text: written && labelText(label, cells[index]),
        offset: x || y ? { x, y } : undefined,
      })
    })
    const leader = childOf(childOf(node, 'leaderLines'), 'spPr')
    return present({
      ...labelSettings(node),
      showLeaderLines: flagOf(node, 'showLeaderLines'),
      leaderLine: line(leader),
      overrides: overrides.length > 0 ? overrides : undefined,
    })
  }
  const gradient = (shape: XmlElement | undefined) => drawingGradient(shape, schemeColors)
  return { color, gradient, line, axisLine, textStyle, titleStyle, marker, dataLabels }
}

/** What somebody has written on a label. Fields such as the point's value stand there as "[VALUE]". */
function labelText(label: XmlElement, cell: string | undefined): string | undefined {
  // One entry for each paragraph, made of its children in order. Children without a text, such as
  // paragraph properties, add an empty string.
  const lines = descendantsOf(label, 'a:p').map((paragraph) =>
    childrenOf(paragraph).map((part) => {
      const type = localName(part) === 'fld' ? attributeOf(part, 'type') : undefined
      // The text of the cell is put in directly, as it is known here. Without it the field is
      // treated like the others.
      if (type === 'CELLRANGE' && cell !== undefined) return cell
      // Only known fields become a name in brackets. One of another type keeps the text that the
      // file last stored for it.
      const field = LABEL_FIELDS.find((one) => one === type)
      return field ? `[${field}]` : (childOf(part, 'a:t')?.text ?? '')
    }),
  )
  // If nothing but blanks remain, as when the text isn't written in paragraphs, `chartText` has a
  // try.
  return (
    lines
      .map((parts) => parts.join(''))
      .join('\n')
      .trim() || chartText(label)
  )
}

/** The texts of the cells that were chosen for a series' labels. */
const labelCells = (series: XmlElement): string[] =>
  childrenOf(childOf(series, 'extLst'))
    .flatMap((extension) => childrenOf(extension))
    .filter((one) => localName(one) === 'datalabelsRange')
    .flatMap(cachedTexts)

/**
 * Words outside this list give undefined, so an unknown shape is the same as none.
 */
const BAR_SHAPES: readonly RenderBarShape[] = ['box', 'cylinder', 'cone', 'coneToMax', 'pyramid', 'pyramidToMax']
const barShapeOf = (node: XmlElement | undefined): RenderBarShape | undefined =>
  BAR_SHAPES.find((shape) => shape === valueOf(node, 'shape'))

/**
 * Takes only what the file says and adds no usual colours or widths. `withUsualLooks` depends on
 * this to tell a missing colour from a chosen one.
 */
function readSeries(node: XmlElement, plot: XmlElement, read: Reader): RenderSeries {
  const shape = childOf(node, 'spPr')
  // These two kinds keep their numbers in `xVal` and `yVal`; all others have them in `val`.
  const isByValue = localName(plot) === 'scatterChart' || localName(plot) === 'bubbleChart'
  const categories = cachedTexts(childOf(node, 'cat'))
  const line = read.line(shape)
  // Lines, and markers that say nothing of their own, have the colour of the stroke; points without a line have their own.
  const isStroked = /^(?:line|scatter|radar|stock)/.test(localName(plot))
  /** Stacked columns often stand on a series that isn't seen. */
  const fillOf = (one: XmlElement | undefined) =>
    read.color(one) ?? (!isStroked && childOf(one, 'a:noFill') ? 'none' : undefined)
  // Holds only the points that the file singles out, so the position in this list is not the place
  // in the series. That is in `index`.
  const dataPoints = childrenOf(node, 'dPt').map((point) => {
    const own = childOf(point, 'spPr')
    return present({
      index: numberOf(point, 'idx') ?? -1,
      color: fillOf(own),
      line: read.line(own),
      marker: read.marker(childOf(point, 'marker')),
      explosion: numberOf(point, 'explosion'),
    })
  })
  const marker = read.marker(childOf(node, 'marker'))
  // The stroke's colour counts as long as there is a stroke that isn't switched off, and only
  // otherwise that of the markers. A scatter series with its line at "none" and red markers is
  // therefore red.
  const stroke = line && line.color !== 'none' ? line.color : marker?.color === 'none' ? undefined : marker?.color
  // A fill goes before the stroke. Without a `marker` element, radar and stock charts and the
  // plots named by `hidesMarkers` get the symbol "none"; the others stay undefined, to be filled
  // in later. Trend lines and error bars are lists even if empty.
  return present({
    name: chartText(childOf(node, 'tx')),
    values: cachedNumbers(childOf(node, isByValue ? 'yVal' : 'val')),
    categories: categories.length > 0 ? categories : undefined,
    xValues: isByValue ? placesOf(childOf(node, 'xVal')) : undefined,
    bubbleSizes: childOf(node, 'bubbleSize') && cachedNumbers(childOf(node, 'bubbleSize')),
    color: fillOf(shape) ?? (isStroked ? stroke : undefined),
    fillGradient: read.gradient(shape),
    line,
    marker: marker ?? (/^(?:stock|radar)/.test(localName(plot)) || hidesMarkers(plot) ? { symbol: 'none' } : undefined),
    dataPoints: dataPoints.length > 0 ? dataPoints : undefined,
    invertIfNegative: flagOf(node, 'invertIfNegative'),
    smooth: flagOf(node, 'smooth'),
    barShape: barShapeOf(node),
    explosion: numberOf(node, 'explosion'),
    trendlines: childrenOf(node, 'trendline').map((trend) =>
      present({
        type: TRENDLINES[valueOf(trend, 'trendlineType') ?? 'linear'] ?? 'linear',
        name: childOf(trend, 'name')?.text,
        line: read.line(childOf(trend, 'spPr')),
        order: numberOf(trend, 'order'),
        period: numberOf(trend, 'period'),
        displayEquation: flagOf(trend, 'dispEq'),
        displayRSquared: flagOf(trend, 'dispRSqr'),
        forward: numberOf(trend, 'forward'),
        backward: numberOf(trend, 'backward'),
      }),
    ),
    errorBars: childrenOf(node, 'errBars').map((bars): RenderErrorBars =>
      present({
        type: valueOf(bars, 'errBarType'),
        direction: valueOf(bars, 'errDir'),
        valueType: valueOf(bars, 'errValType'),
        value: numberOf(bars, 'val'),
        noEndCap: flagOf(bars, 'noEndCap'),
        line: read.line(childOf(bars, 'spPr')),
      }),
    ),
  })
}

/**
 * The format of the cells behind the values, from the first format code in their cache. "General"
 * says nothing about how to write a number and counts as none.
 */
function formatOfValues(series: XmlElement): string | undefined {
  const format = findIn(childOf(series, 'val') ?? childOf(series, 'yVal'), 'formatCode')?.text
  return format && format !== 'General' ? format : undefined
}

/** Labels without a format of their own write values as the cells do that these come from. */
function asValues(labels: RenderDataLabels | undefined, format: string | undefined): RenderDataLabels | undefined {
  // Without labels there is nothing to add to, and without a format nothing to add.
  if (!labels || !format) return labels
  // Only an unlinked format of the labels is kept. With "0.00" in the cells, labels linked to
  // their source as "General" get "0.00", and labels with an unlinked "0" keep it.
  return labels.numberFormat && !labels.numberFormatSourceLinked
    ? labels
    : { ...labels, numberFormat: format, numberFormatSourceLinked: true }
}

/** What office programs give to a series that says nothing: a colour of the theme, thin lines, small markers. */
function withUsualLooks(
  series: RenderSeries,
  plot: XmlElement,
  index: number,
  schemeColors: SchemeColors,
  variesByPoint: boolean,
): RenderSeries {
  const accent = accentsOf(schemeColors)
  const kind = localName(plot)
  const isPie = chartFamily(kind) === 'pie'
  // A pie whose slices vary has no colour as a whole; its colours are in the points below. Bars
  // that vary keep one for the series as well.
  const color = series.color ?? (variesByPoint && isPie ? undefined : accent(index))
  // Keyed by place, because the file lists only some points. If two name the same place, the later
  // one counts.
  const own = new Map(series.dataPoints?.map((point) => [point.index, point]))
  // A second plot has a slice of its own in the first one, behind all others.
  const places = [...series.values.keys(), ...(kind === 'ofPieChart' ? [series.values.length] : [])]
  // Here every place gets a point: the accent first, then what the file says over it, then the
  // place itself. In an "ofPieChart" with three values the places run from 0 to 3, the last being
  // the slice for the second plot.
  const points = places.map((point) => present({ color: accent(point), ...own.get(point), index: point }))
  const isStroked = /^(?:line|scatter|radar|stock)/.test(kind)
  // Widths are in units of four points, so stroked kinds start from 2.25 points. The series' own
  // line is spread last and may replace just the colour while the width stays.
  const line = isStroked
    ? { width: 2.25 / 4, ...series.line }
    : kind.startsWith('area')
      ? { width: 0.4, ...series.line }
      : series.line
  // Sets only a size. A marker with the symbol "none" keeps that symbol and stays hidden.
  const marker = isStroked ? { size: 1.75, ...series.marker } : series.marker
  // The full list of points is used only if the series has no colour in the file. A chosen colour
  // holds for all points, and then just those singled out there differ.
  return present({
    ...series,
    color,
    line,
    marker,
    dataPoints: variesByPoint && !series.color ? points : series.dataPoints,
  })
}

/** Slices have colours of their own unless the file says otherwise, bars only if it says so and no others stand beside them. */
function variesByPoint(plot: XmlElement, isAlone: boolean): boolean {
  // Undefined if the file says nothing, and the two families take that differently: pies vary
  // unless it is false, bars only if it is true.
  const varies = toFlag(childOf(plot, 'varyColors'))
  const family = chartFamily(localName(plot))
  return family === 'pie' ? varies !== false : isAlone && varies === true && family === 'bar'
}

/**
 * Line plots show markers only if their `marker` flag is true, so a missing flag hides them. Kinds
 * in three dimensions hide them regardless. It matters only for series without a marker element.
 */
const hidesMarkers = (plot: XmlElement): boolean =>
  is3DChart(localName(plot)) || (localName(plot) === 'lineChart' && toFlag(childOf(plot, 'marker')) !== true)

/**
 * A type that isn't listed here is read as "linear". `seriesAnalysis` hands these words on
 * unchanged.
 */
const TRENDLINES: Readonly<Record<string, string>> = {
  exp: 'exponential',
  linear: 'linear',
  log: 'logarithmic',
  movingAvg: 'movingAverage',
  poly: 'polynomial',
  power: 'power',
}

function readAxes(
  plotArea: XmlElement | undefined,
  plot: XmlElement | undefined,
  read: Reader,
  /** Of the cells that the categories come from. */
  sourceFormat: string | undefined,
): RenderChart['axes'] {
  // The axes that the first plot names. Those of the other plots are not primary.
  const ids = childrenOf(plot, 'axId').map((axis) => attributeOf(axis, 'val'))
  const isPrimary = (axis: XmlElement) => ids.includes(valueOf(axis, 'axId'))
  const one = (name: string, wanted: (axis: XmlElement) => boolean = isPrimary) => {
    const axis = childrenOf(plotArea, name).find(wanted)
    const record = axis && readAxis(axis, read)
    // An axis linked to its source takes the format of the category cells over its own, provided
    // that they have one.
    return record?.numberFormatSourceLinked && sourceFormat ? { ...record, numberFormat: sourceFormat } : record
  }
  const values = childrenOf(plotArea, 'valAx')
  const isUpright = (axis: XmlElement) => /^[lr]$/.test(valueOf(axis, 'axPos') ?? '')
  const isByValue = localName(plot) === 'scatterChart' || localName(plot) === 'bubbleChart'
  // With points both axes are value axes, so the name can't tell them apart: the one at the left
  // or right is the value axis, or else the second in the file. Other kinds take the first that
  // belongs to the plot.
  const value = isByValue
    ? (values.find((axis) => isPrimary(axis) && isUpright(axis)) ?? values[1])
    : values.find(isPrimary)
  // The first value axis that is left over. For points this is the one that runs across.
  const secondary = values.find((axis) => axis !== value)
  return crossedAxes(
    present({
      value: value && readAxis(value, read),
      secondaryValue: secondary && readAxis(secondary, read),
      category: one('catAx'),
      date: one('dateAx'),
    }),
  )
}

type Axes = NonNullable<RenderChart['axes']>

/** Files say of an axis where it crosses its partner; here an axis says where it is crossed. */
function crossedAxes(axes: Axes): Axes {
  // The axes as they were read. Partners are looked up among these and not among the changed
  // copies, so the result doesn't depend on the order.
  const all = Object.values(axes)
  const crossed = Object.entries(axes).map(([role, axis]) => {
    // The partner is the axis whose `crossAxisId` names this one. The test for undefined keeps two
    // axes without ids from being paired.
    const partner = all.find((other) => axis.id !== undefined && other.crossAxisId === axis.id && other !== axis)
    // If the category axis says "max" and names the value axis as its partner, "max" ends up on
    // the value axis. An axis without a partner loses its own entry, since that spoke of another
    // axis.
    return [role, present({ ...axis, crosses: partner?.crosses, crossesAt: partner?.crossesAt })]
  })
  return Object.fromEntries(crossed) as Axes
}

function readAxis(node: XmlElement, read: Reader): RenderAxis {
  const scaling = childOf(node, 'scaling')
  const format = childOf(node, 'numFmt')
  const units = childOf(node, 'dispUnits')
  const label = childOf(units, 'dispUnitsLbl')
  // Undefined without the element. With an element that has no shape, the default tint is used, so
  // visible gridlines have a colour and a width.
  const gridline = (name: string, lightness: number) => {
    const lines = childOf(node, name)
    return lines && read.axisLine(childOf(lines, 'spPr'), lightness)
  }
  // Minor gridlines are moved further towards white than major ones, 0.72 against 0.525. An axis
  // is visible unless `delete` is true. The title starts out bold, but the chart's or the title's
  // own setting comes later and can undo that.
  return present({
    id: valueOf(node, 'axId'),
    crossAxisId: valueOf(node, 'crossAx'),
    position: valueOf(node, 'axPos'),
    visible: flagOf(node, 'delete') !== true,
    orientation: valueOf(scaling, 'orientation'),
    line: read.axisLine(childOf(node, 'spPr'), 0.525),
    majorGridlines: childOf(node, 'majorGridlines') !== undefined,
    minorGridlines: childOf(node, 'minorGridlines') !== undefined,
    majorGridline: gridline('majorGridlines', 0.525),
    minorGridline: gridline('minorGridlines', 0.72),
    numberFormat: attributeOf(format, 'formatCode'),
    numberFormatSourceLinked: toNumber(attributeOf(format, 'sourceLinked')) === 1 || undefined,
    crosses: valueOf(node, 'crosses'),
    crossesAt: numberOf(node, 'crossesAt'),
    crossBetween: valueOf(node, 'crossBetween'),
    logBase: numberOf(scaling, 'logBase'),
    min: numberOf(scaling, 'min'),
    max: numberOf(scaling, 'max'),
    majorUnit: numberOf(node, 'majorUnit'),
    minorUnit: numberOf(node, 'minorUnit'),
    displayUnits:
      units &&
      present({
        builtInUnit: valueOf(units, 'builtInUnit'),
        customUnit: numberOf(units, 'custUnit'),
        label: chartText(label),
        labelStyle: read.textStyle(label),
      }),
    baseUnit: (['days', 'months', 'years'] as const).find((unit) => unit === valueOf(node, 'baseTimeUnit')),
    tickLabelPosition: valueOf(node, 'tickLblPos'),
    majorTickMark: valueOf(node, 'majorTickMark'),
    minorTickMark: valueOf(node, 'minorTickMark'),
    tickLabelSkip: numberOf(node, 'tickLblSkip'),
    tickMarkSkip: numberOf(node, 'tickMarkSkip'),
    title: chartText(childOf(node, 'title')),
    titleStyle: { bold: true, ...read.textStyle(childOf(node, 'title')) },
    titleRuns: titleRunsOf(childOf(node, 'title')),
    textStyle: read.textStyle(childOf(node, 'txPr')),
  })
}

function titleRunsOf(title: XmlElement | undefined): RenderAxis['titleRuns'] {
  // A title written by hand has its body properties in the rich text; one that only has a style
  // has them in `txPr`.
  const body = childOf(childOf(childOf(title, 'tx'), 'rich') ?? childOf(title, 'txPr'), 'a:bodyPr')
  if ((attributeOf(body, 'vert') ?? '').startsWith('wordArtVert')) return 'stacked'
  // The turn has to be written as 0. If it is missing, nothing is said of the direction, and the
  // result stays undefined.
  return toNumber(attributeOf(body, 'rot')) === 0 && /^(?:horz)?$/.test(attributeOf(body, 'vert') ?? '')
    ? 'level'
    : undefined
}

function readPrint(settings: XmlElement | undefined): RenderPrint | undefined {
  if (!settings) return undefined
  // The names and the variables must stay in the same order, as they are paired by position.
  const [texts, margins, page] = ['headerFooter', 'pageMargins', 'pageSetup'].map((name) => childOf(settings, name))
  const number = (owner: XmlElement | undefined, name: string) => toNumber(attributeOf(owner, name))
  // These settings are attributes and not child elements, so `toFlag` isn't used. A missing one
  // stays undefined instead of becoming false.
  const flag = (owner: XmlElement | undefined, name: string) => {
    const value = attributeOf(owner, name)
    return value === undefined ? undefined : value === '1' || value === 'true'
  }
  return present({
    orientation: attributeOf(page, 'orientation'),
    paperSize: number(page, 'paperSize'),
    firstPageNumber: number(page, 'firstPageNumber'),
    useFirstPageNumber: flag(page, 'useFirstPageNumber'),
    blackAndWhite: flag(page, 'blackAndWhite'),
    draft: flag(page, 'draft'),
    horizontalDpi: number(page, 'horizontalDpi'),
    verticalDpi: number(page, 'verticalDpi'),
    copies: number(page, 'copies'),
    pageMargins:
      margins &&
      present({
        left: number(margins, 'l'),
        right: number(margins, 'r'),
        top: number(margins, 't'),
        bottom: number(margins, 'b'),
        header: number(margins, 'header'),
        footer: number(margins, 'footer'),
      }),
    headerFooter:
      texts &&
      present({
        oddHeader: childOf(texts, 'oddHeader')?.text,
        oddFooter: childOf(texts, 'oddFooter')?.text,
        alignWithMargins: flag(texts, 'alignWithMargins'),
        differentOddEven: flag(texts, 'differentOddEven'),
        differentFirst: flag(texts, 'differentFirst'),
      }),
  })
}

function readLayout(owner: XmlElement | undefined): RenderLayout | undefined {
  const layout = childOf(childOf(owner, 'layout'), 'manualLayout')
  // A layout counts only if it has an `x` or a `w`. One with just `y` or `h` is treated as if it
  // weren't there.
  if (!layout || descendantsOf(layout, 'x').length + descendantsOf(layout, 'w').length === 0) return undefined
  return present({
    target: valueOf(layout, 'layoutTarget'),
    xMode: valueOf(layout, 'xMode'),
    yMode: valueOf(layout, 'yMode'),
    widthMode: valueOf(layout, 'wMode'),
    heightMode: valueOf(layout, 'hMode'),
    x: numberOf(layout, 'x'),
    y: numberOf(layout, 'y'),
    width: numberOf(layout, 'w'),
    height: numberOf(layout, 'h'),
  })
}

/** The runs of a title in which some stand higher or lower; other titles are written as a whole. */
function raisedRuns(title: XmlElement): RenderChart['titleRuns'] {
  const runs = descendantsOf(childOf(title, 'tx'), 'a:r').map((run) => ({
    text: childOf(run, 'a:t')?.text ?? '',
    baseline: toNumber(attributeOf(childOf(run, 'a:rPr'), 'baseline')) ?? 0,
  }))
  // If one run is raised or lowered, all are returned, those on the line with a baseline of 0, so
  // that the whole title can be put together from them.
  return runs.some(({ baseline }) => baseline !== 0) ? runs : undefined
}

/** Where points stand across; names are no places, so that their points are counted. */
function placesOf(owner: XmlElement | undefined): (number | null)[] {
  const places = cachedNumbers(owner)
  // Three names are read as three nulls and become 1, 2 and 3. As soon as one place is a number,
  // the nulls among them stay, and an empty list stays empty.
  return places.every((place) => place === null) ? places.map((_, index) => index + 1) : places
}
