/*
 * Describes the data of a chart as nested field records, ending in chartRecord, which records.ts
 * uses for the `chart` member of a chart element. Small records such as line, textStyle and
 * gradient are built first and then put into series, axis and the chart itself, so a constant has
 * to stand above those that use it. Each recordOf call takes first the members that must be there,
 * then those that may be left out. Numbers carry no ranges and colours are plain text here, unlike
 * the fields of definitions.ts.
 */
import type {
  RenderAxis,
  RenderChart,
  RenderDataLabels,
  RenderDataPoint,
  RenderErrorBars,
  RenderGradient,
  RenderLabelSettings,
  RenderLayout,
  RenderLine,
  RenderMarker,
  RenderPrint,
  RenderSeries,
  RenderSurface,
  RenderTextStyle,
  RenderTrendline,
} from '@/graphics/charts'
import { nullable, recordOf } from '@/schema'
import { type Field, flag, index, list, number, oneOf, record, text } from './schema'

/**
 * Nothing is required, so {} is a valid line. It differs from the shared Line of definitions.ts,
 * whose members also take null and whose colour must match a pattern.
 */
const line = recordOf<RenderLine>()('', {}, { color: text, width: number, dash: text, cap: text, join: text })
/**
 * A gradient without stops is refused, and a stop needs both its position and its colour; the
 * angle alone is optional.
 */
const gradient = recordOf<RenderGradient>()(
  '',
  { stops: list(record({ position: number, color: text }, {})) },
  { angle: number },
)
const textStyle = recordOf<RenderTextStyle>()(
  '',
  {},
  { fontSize: number, color: text, fontFamily: text, bold: flag, italic: flag },
)
/**
 * Each number has a mode beside it and both are optional on their own, so a layout may fix x and y
 * and say nothing of the size. The legend and the plot area share it.
 */
const layout = recordOf<RenderLayout>()(
  '',
  {},
  {
    target: text,
    xMode: text,
    yMode: text,
    widthMode: text,
    heightMode: text,
    x: number,
    y: number,
    width: number,
    height: number,
  },
)
const surface = recordOf<RenderSurface>()('', {}, { fill: text, lineColor: text })
/**
 * The shorthand `line` makes the constant's name the member's name too; renaming the constant
 * would rename the member.
 */
const marker = recordOf<RenderMarker>()('', {}, { symbol: text, size: number, color: text, lineColor: text, line })

/**
 * Kept as a bare object because it is spread twice: into the labels of a series or chart, and into
 * each override for one label. The `satisfies` with `-?` makes the compiler ask for every name in
 * RenderLabelSettings, even optional ones; as the values are `unknown`, it checks names and not
 * field kinds.
 */
const labelSettings = {
  showValue: flag,
  showCategoryName: flag,
  showSeriesName: flag,
  showPercent: flag,
  showLegendKey: flag,
  showBubbleSize: flag,
  position: text,
  separator: text,
  numberFormat: text,
  numberFormatSourceLinked: flag,
  fill: text,
  line,
  textStyle,
  showLeaderLines: flag,
  leaderLine: line,
  leaderLineColor: text,
  deleted: flag,
  text,
  offset: record({ x: number, y: number }, {}),
} satisfies { readonly [Name in keyof RenderLabelSettings]-?: unknown }

/**
 * An override must say its index and may repeat any of the settings, but has no `overrides` of its
 * own, so the nesting ends after one level.
 */
const dataLabels = recordOf<RenderDataLabels>()(
  '',
  {},
  {
    ...labelSettings,
    overrides: list(recordOf<RenderLabelSettings & { readonly index: number }>()('', { index: number }, labelSettings)),
  },
)

/**
 * Null is a valid entry and holds the place of a missing number: in [3, null, 5] the 5 stays at
 * index 2. Leaving the gap out would move it to index 1, away from its category.
 */
const values = list(nullable(number))

const barShape = oneOf('box', 'cylinder', 'cone', 'coneToMax', 'pyramid', 'pyramidToMax')

/**
 * Only `values` must be there. xValues and bubbleSizes use the same list with gaps, while
 * categories are text without null. A data point needs its index, since the list may name just a
 * few points, for example only { index: 4, explosion: 10 }.
 */
const series = recordOf<RenderSeries>()(
  '',
  { values },
  {
    name: text,
    barShape,
    categories: list(text),
    numberFormat: text,
    xValues: values,
    bubbleSizes: values,
    color: text,
    lineColor: text,
    fillGradient: gradient,
    line,
    marker,
    dataPoints: list(
      recordOf<RenderDataPoint>()(
        '',
        { index: number },
        { color: text, lineColor: text, line, marker, explosion: number },
      ),
    ),
    dataLabels,
    trendlines: list(
      recordOf<RenderTrendline>()(
        '',
        {},
        {
          type: text,
          order: number,
          period: number,
          displayEquation: flag,
          displayRSquared: flag,
          name: text,
          line,
          lineColor: text,
          forward: number,
          backward: number,
        },
      ),
    ),
    errorBars: list(
      recordOf<RenderErrorBars>()(
        '',
        {},
        { type: text, direction: text, valueType: text, value: number, noEndCap: flag, line, lineColor: text },
      ),
    ),
    chartType: text,
    valueAxisId: text,
    invertIfNegative: flag,
    smooth: flag,
    subtotals: list(index),
    explosion: number,
  },
)

/**
 * One record serves all four axes of the chart: value, secondaryValue, category and date. Members
 * that suit one kind only, such as logBase or baseUnit, are therefore optional and are not tied to
 * the kind.
 */
const axis = recordOf<RenderAxis>()(
  '',
  {},
  {
    id: text,
    crossAxisId: text,
    position: text,
    visible: flag,
    orientation: text,
    line,
    majorGridlines: flag,
    minorGridlines: flag,
    majorGridline: line,
    minorGridline: line,
    numberFormat: text,
    numberFormatSourceLinked: flag,
    crosses: text,
    crossesAt: number,
    crossBetween: text,
    logBase: number,
    min: number,
    max: number,
    majorUnit: number,
    minorUnit: number,
    displayUnits: record({}, { builtInUnit: text, customUnit: number, label: text, labelStyle: textStyle }),
    baseUnit: oneOf('days', 'months', 'years'),
    tickLabelPosition: text,
    majorTickMark: text,
    minorTickMark: text,
    tickLabelSkip: number,
    tickMarkSkip: number,
    title: text,
    titleStyle: textStyle,
    titleRuns: oneOf('level', 'stacked'),
    textStyle,
  },
)

/**
 * These are bare fields, not a record; print wraps them with no required members, so a page may
 * give some margins and leave out others.
 */
const side = { left: number, right: number, top: number, bottom: number, header: number, footer: number }
const print: Field<RenderPrint> = recordOf<RenderPrint>()(
  '',
  {},
  {
    orientation: text,
    paperSize: number,
    firstPageNumber: number,
    useFirstPageNumber: flag,
    blackAndWhite: flag,
    draft: flag,
    horizontalDpi: number,
    verticalDpi: number,
    copies: number,
    pageMargins: record({}, side),
    headerFooter: record(
      {},
      { oddHeader: text, oddFooter: text, alignWithMargins: flag, differentOddEven: flag, differentFirst: flag },
    ),
  },
)

/** A chart as an element carries it along. */
export const chartRecord = recordOf<RenderChart>()(
  '',
  { series: list(series) },
  {
    type: text,
    chartTypes: list(text),
    title: text,
    titleStyle: textStyle,
    titleRuns: list(record({ text }, { baseline: number })),
    grouping: text,
    barDirection: text,
    barShape,
    gapWidth: number,
    overlap: number,
    varyColors: flag,
    displayBlanksAs: text,
    date1904: flag,
    style: number,
    holeSize: number,
    firstSliceAngle: number,
    radarStyle: text,
    scatterStyle: text,
    bubbleScale: number,
    showNegativeBubbles: flag,
    sizeRepresents: text,
    ofPieType: text,
    splitType: text,
    splitPosition: number,
    secondPieSize: number,
    upDownBars: record({}, { gapWidth: number, upFill: text, downFill: text, upLine: line, downLine: line }),
    dropLine: line,
    highLowLine: line,
    seriesLine: line,
    dataLabels,
    dataTable: record(
      {},
      {
        visible: flag,
        showHorizontalBorder: flag,
        showVerticalBorder: flag,
        showOutline: flag,
        showKeys: flag,
        textStyle,
      },
    ),
    axes: record({}, { value: axis, secondaryValue: axis, category: axis, date: axis }),
    legend: record(
      {},
      { visible: flag, fill: text, position: text, overlay: flag, hiddenEntries: list(index), layout, textStyle },
    ),
    plotLayout: layout,
    plotFill: text,
    plotLine: line,
    chartFill: text,
    chartGradient: gradient,
    chartLine: line,
    view3D: record({}, { rotationX: number, rotationY: number, depthPercent: number, heightPercent: number }),
    floor: surface,
    sideWall: surface,
    backWall: surface,
    print,
    externalData: record({}, { src: text, target: text, targetMode: text }),
  },
)
