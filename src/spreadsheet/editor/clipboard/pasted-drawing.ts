import {
  chartKind,
  describedKind,
  extendedLeaves,
  isChartMarkup,
  parseDrawingmlChart,
  type RenderChart,
  seriesOfTable,
} from '@/graphics/charts'
import { type OfficeChart, type OfficeDrawingPayload, stackedParts } from '@/graphics/payloads'
import {
  type Box,
  canvasGeometryOf,
  connectorPath,
  connectorRoutePoints,
  type CustomGeometryCommand,
  customGeometryOf,
  type DrawingElement,
  type DrawingmlCustomGeometry,
  type DrawingTextFormat,
  parsePathData,
  type Point,
  presetOutline,
  translateElements,
} from '@/graphics/shapes'
import { elementsOfPortableSmartArt } from '@/graphics/smartart'
import { parseXmlElement } from '@/ooxml'
import {
  type CellInput,
  type CellPosition,
  type CellRange,
  type DrawingStyle,
  formatRangeAddress,
  type SpreadsheetAction,
} from '../../session'

/*
 * Shapes, diagrams and charts of other editors in a sheet. A diagram comes as the shapes that it consists of, a chart with
 * its numbers in cells of the sheet, which it draws from then on.
 */

/** Where the numbers of a chart can go without covering others. Beside them it needs its height, in pixels. */
type FreePlace = (rows: number, columns: number, height: number) => CellPosition

const plainColor = (color: string | undefined) => (color && color !== 'none' ? color : undefined)

type PastedElement = Omit<DrawingElement, 'id'> & {
  readonly customGeometry?: DrawingmlCustomGeometry
  readonly shapeAdjustments?: readonly { readonly name: string; readonly value: number }[]
}

/** The sheet's shapes have one look for all their letters: the one that most of them have. */
function letterFormat({ textFormat = {}, textRuns = [] }: PastedElement): DrawingTextFormat {
  const letters = new Map<string, number>()
  for (const { text, format } of textRuns) {
    const look = JSON.stringify(format)
    letters.set(look, (letters.get(look) ?? 0) + text.trim().length)
  }
  const [most] = [...letters].toSorted(([, a], [, b]) => b - a)
  return most ? { ...textFormat, ...(JSON.parse(most[0]) as DrawingTextFormat) } : textFormat
}

/** Lines are equally high in a sheet's shapes: a gap that is higher elsewhere takes more empty ones. */
function textInLines(element: PastedElement): string | undefined {
  const { text, textRuns = [] } = element
  const { fontSizePt: usual } = letterFormat(element)
  if (!text || !usual || !textRuns.length) return text
  const lines = [{ text: '', size: usual }]
  for (const { text: words, format } of textRuns) {
    for (const [index, part] of words.split('\n').entries()) {
      if (index > 0) lines.push({ text: '', size: format?.fontSizePt ?? usual })
      lines.at(-1)!.text += part
    }
  }
  let gap = 0
  return lines
    .flatMap(({ text: words, size }, index) => {
      if (!words) gap += size
      if (!words && index < lines.length - 1) return []
      const empty = gap ? Array<string>(Math.max(1, Math.round(gap / usual))).fill('') : []
      gap = 0
      return words ? [...empty, words] : empty
    })
    .join('\n')
}

function styleOf(element: PastedElement): DrawingStyle {
  const { fill, fillGradient, stroke, strokeWidth = 1, rotation, dashPattern } = element
  const { opacity = 1, fillOpacity = 1, strokeOpacity = 1 } = element
  const lineColor = plainColor(stroke)
  // The heads of a line are filled, the line itself isn't.
  const fillColor = element.kind === 'connector' ? lineColor : (fillGradient?.stops[0]?.color ?? plainColor(fill))
  const { color, fontSizePt, fontFamily, bold } = letterFormat(element)
  const { textAlignment, verticalAlignment } = element
  return {
    fillEnabled: fillColor !== undefined || fillGradient !== undefined,
    ...(fillColor && { fill: fillColor }),
    ...(fillGradient && {
      fillGradient: {
        type: fillGradient.type === 'radial' ? 'path' : 'linear',
        degree: fillGradient.angle ?? 0,
        stops: fillGradient.stops.map(({ offset, color: paint }) => ({ position: offset, color: paint })),
      },
    }),
    lineEnabled: lineColor !== undefined,
    ...(lineColor && { lineColor, lineWidth: strokeWidth * 0.75 }),
    ...(lineColor && strokeOpacity < 1 && { lineOpacity: strokeOpacity }),
    ...(dashPattern && dashPattern !== 'solid' && { lineDash: dashPattern }),
    ...(opacity * fillOpacity < 1 && { opacity: opacity * fillOpacity }),
    ...(rotation && { rotation }),
    ...(color && { textColor: color }),
    ...(fontSizePt && { fontSize: fontSizePt }),
    ...(fontFamily && { fontFamily }),
    ...(bold && { bold }),
    ...(textAlignment && textAlignment !== 'center' && { textAlign: textAlignment }),
    ...(verticalAlignment && verticalAlignment !== 'middle' && { verticalAlign: verticalAlignment }),
  }
}

/** The sheet's lines have no heads of their own. */
const hasHead = (end: string | undefined) => end !== undefined && !/^(?:none|oval|diamond)$/.test(end)

/** `way` begins at the tip. Stretches shorter than the head don't turn it. */
function headAt(way: readonly Point[], size: number): Point[] {
  const tip = way[0]!
  const lengthTo = ({ x, y }: Point) => Math.hypot(tip.x - x, tip.y - y)
  const from = way.find((point) => lengthTo(point) >= size) ?? way.at(-1)!
  const length = lengthTo(from)
  if (length === 0) return []
  const [dx, dy] = [((tip.x - from.x) / length) * size, ((tip.y - from.y) / length) * size]
  const side = (share: number) => ({ x: tip.x - dx - dy * share, y: tip.y - dy + dx * share })
  return [tip, side(0.5), side(-0.5)]
}

/** The line as it is drawn elsewhere, by the points of each stretch: three for a curve. */
function stretchesOf(element: PastedElement): readonly (readonly Point[])[] {
  const line = { ...element, id: '' }
  if (line.connectorType !== 'curved') return connectorRoutePoints(line).map((point) => [point])
  return parsePathData(connectorPath(line)).map(({ points }) =>
    points.flatMap((x, index) => (index % 2 ? [] : [{ x, y: points[index + 1]! }])),
  )
}

/** A line with its heads in the box that it needs, since it may run up or to the left. */
function drawnLine(element: PastedElement): Box & { readonly outline: DrawingmlCustomGeometry } {
  const { strokeWidth = 1, startArrow, endArrow } = element
  const stretches = stretchesOf(element)
  const points = stretches.flat()
  const size = 4 + 3 * strokeWidth
  const heads = [
    hasHead(startArrow) ? headAt(points, size) : [],
    hasHead(endArrow) ? headAt(points.toReversed(), size) : [],
  ]
  const all = [...points, ...heads.flat()]
  const [left, top] = [Math.min(...all.map((one) => one.x)), Math.min(...all.map((one) => one.y))]
  const width = Math.max(1, ...all.map((one) => one.x - left))
  const height = Math.max(1, ...all.map((one) => one.y - top))
  const inBox = ({ x, y }: Point) => ({ x: Math.round((x - left) * 100), y: Math.round((y - top) * 100) })
  const way = (parts: readonly (readonly Point[])[]) =>
    parts.map((part, index): CustomGeometryCommand => {
      const [first, second, third] = part.map(inBox)
      if (third) return { type: 'cubic', x1: first!.x, y1: first!.y, x2: second!.x, y2: second!.y, ...third }
      return { type: index === 0 ? 'move' : 'line', ...first! }
    })
  const line = way(stretches)
  const ends = heads.flatMap((head) =>
    head.length ? [...way(head.map((point) => [point])), { type: 'close' as const }] : [],
  )
  const paths = [{ commands: line, fill: 'none' as const }, ...(ends.length ? [{ commands: ends }] : [])]
  const outline = { width: Math.round(width * 100), height: Math.round(height * 100), commands: [...line, ...ends] }
  return { x: left, y: top, width, height, outline: { ...outline, paths } }
}

/** Sheets know few shapes by name, and their files no arcs. */
function outlineOf({ shapeType = 'rect', shapeAdjustments, width, height }: PastedElement) {
  if (/^(?:rect|rectangle|textBox)$/.test(shapeType)) return undefined
  const outline = presetOutline(shapeType, width, height, shapeAdjustments)
  return outline && customGeometryOf(canvasGeometryOf(outline))
}

/** Between the sides of a shape and its text, in pixels. */
const TEXT_MARGIN = 8

/** Boxes that are only seen by their words are as wide as these need here, where margins and letters are others. */
function withRoomForWords(element: PastedElement): Box {
  const { x, width, text, textMargins, textAlignment = 'center', rotation, fillGradient } = element
  const isSeen = plainColor(element.fill) || plainColor(element.stroke) || fillGradient
  if (!text || isSeen || rotation) return element
  const { left = 4, right = 4 } = textMargins ?? {}
  const letters = width * 0.05
  const before = TEXT_MARGIN - left + letters * (textAlignment === 'right' ? 1 : textAlignment === 'center' ? 0.5 : 0)
  return { ...element, x: x - before, width: width + 2 * TEXT_MARGIN - left - right + letters }
}

/** Texts that begin farther from the sides than these do in a sheet, in pixels, need a box of their own. */
const FARTHEST_MARGIN = 24

/** The shape, and its text apart where that keeps clear of something that covers the shape's side. */
function withTextInPlace(element: PastedElement): readonly PastedElement[] {
  const { kind, x, y, width, height, textMargins, rotation } = element
  const { left = 0, right = 0, top = 0, bottom = 0 } = textMargins ?? {}
  const isNear = Math.max(left, right, top, bottom) <= FARTHEST_MARGIN
  if (kind !== 'shape' || !element.text?.trim() || rotation || isNear) return [element]
  if (left + right >= width || top + bottom >= height) return [element]
  const { text: _text, textRuns: _runs, ...shape } = element
  const { fill: _fill, fillGradient: _paint, stroke: _line, ...unpainted } = element
  const { geometry: _outline, customGeometry: _path, shapeAdjustments: _adjustments, ...words } = unpainted
  const box = {
    x: x + left,
    y: y + top - TEXT_MARGIN / 2,
    width: width - left - right,
    height: height - top - bottom + TEXT_MARGIN,
  }
  return [shape, { ...words, ...box, shapeType: 'rect', textMargins: { left: 0, right: 0 } }]
}

function elementAction(
  element: PastedElement,
  sheet: string,
  groupId: string | undefined,
  place: (box: { readonly x: number; readonly y: number }) => CellPosition & { offsetX: number; offsetY: number },
): SpreadsheetAction | undefined {
  const { kind, name, src, altText, geometry } = element
  const text = textInLines(element)
  const line = kind === 'connector' ? drawnLine(element) : undefined
  const box = line ?? withRoomForWords(element)
  const anchor = { ...place(box), width: Math.max(1, box.width), height: Math.max(1, box.height) }
  const common = { ...(name && { name }), ...(groupId && { groupId }), anchor }
  if (kind === 'image') {
    if (!src?.startsWith('data:')) return undefined
    const { opacity = 1, rotation, flipH, flipV } = element
    const mirrored = { ...(flipH && { flipH }), ...(flipV && { flipV }) }
    const style = { ...(opacity < 1 && { opacity }), ...(rotation && { rotation }), ...mirrored }
    const options = { ...common, ...(altText && { altText }), ...(Object.keys(style).length > 0 && { style }) }
    return { type: 'drawing.image.add', sheet, data: src, options }
  }
  const outline = line?.outline ?? element.customGeometry ?? customGeometryOf(geometry) ?? outlineOf(element)
  const options = {
    ...common,
    shapeType: 'rectangle',
    ...(outline && { customGeometry: outline }),
    ...(text && { text }),
    style: styleOf(element),
  }
  return { type: 'drawing.shape.add', sheet, options }
}

/** Dates along an axis are numbers with a format. */
function categoryCell(category: string | number, numberFormat = 'General'): CellInput {
  const number = typeof category === 'string' && category.trim() ? Number(category) : NaN
  if (Number.isNaN(number)) return { value: category }
  return { value: number, ...(numberFormat !== 'General' && { style: { numberFormat } }) }
}

/** The ground of a chart, and letters that are read on it. */
function groundOf({ chartFill, chartGradient, plotFill, axes, legend, titleStyle }: RenderChart) {
  const background = plainColor(chartFill ?? chartGradient?.stops[0]?.color)
  const plotBackground = plainColor(plotFill)
  const letters = axes?.category?.textStyle ?? axes?.value?.textStyle ?? legend?.textStyle ?? titleStyle
  return {
    ...(background && { background }),
    ...(background && letters?.color && { textColor: letters.color }),
    ...(plotBackground && { plotBackground }),
  }
}

/** The numbers of a chart in cells, and the chart that draws them. */
function chartActions(
  { markup, name, width, height }: OfficeChart,
  sheet: string,
  free: FreePlace,
): SpreadsheetAction[] {
  if (!isChartMarkup(markup)) return []
  const root = parseXmlElement(markup)
  const read = parseDrawingmlChart(root)
  const leaves = extendedLeaves(root)
  const { title, legend, categoryAxis, valueAxis, dataLabels, stacked, drawing } = read
  const series = drawing ? seriesOfTable(drawing) : []
  const length = Math.max(0, ...series.map(({ values }) => values.length))
  if (!series.length || !length) return []
  const known = describedKind(read) ?? chartKind(drawing!.type)
  const isNewer = known?.layoutId !== undefined
  const kind = known?.settings || isNewer ? known : chartKind('column')!
  const across = kind.axes === 'values' ? series[0]!.xValues : series[0]!.categories
  const sizes = kind.name === 'bubble'
  const { value: axis } = drawing!.axes ?? {}
  // An axis of shares says nothing about the values.
  const isOfValues = axis?.numberFormatSourceLinked && drawing!.grouping !== 'percentStacked'
  const ofAxis = isOfValues && axis.numberFormat !== 'General' ? axis.numberFormat : undefined
  const isMixed = new Set(series.map(({ chartType }) => chartType)).size > 1
  // An empty row above the numbers would make headings of the first of them.
  const isNamed = series.some(({ name: text }) => text)
  const headings: CellInput[] = [
    {},
    ...series.flatMap(({ name: text = '' }) => [{ value: text }, ...(sizes ? [{}] : [])]),
  ]
  const branches = leaves?.levels.toReversed() ?? []
  const tree = leaves?.values.map((value, leaf): CellInput[] => [
    ...branches.map((names) => ({ value: names[leaf] || null })),
    { value },
  ])
  const cells: CellInput[][] = tree ?? [
    ...(isNamed ? [headings] : []),
    ...Array.from({ length }, (_, row) => [
      categoryCell(across?.[row] ?? row + 1, (drawing?.axes?.category ?? drawing?.axes?.date)?.numberFormat),
      ...series.flatMap(({ values, numberFormat = ofAxis, bubbleSizes }) => [
        { value: values[row] ?? null, ...(numberFormat && { style: { numberFormat } }) },
        ...(sizes ? [{ value: bubbleSizes?.[row] ?? 1 }] : []),
      ]),
    ]),
  ]
  const columns = cells[0]!.length
  const start = free(cells.length, columns, height)
  const range = formatRangeAddress({
    start,
    end: { row: start.row + cells.length - 1, column: start.column + columns - 1 },
  } as CellRange)
  // Each slice of a round chart has a colour.
  const { color: ownColor, dataPoints = [] } = series[0]!
  const slices = Array.from({ length }, (_, at) => dataPoints.find(({ index }) => index === at)?.color ?? ownColor)
  const painted = kind.family === 'pie' ? slices : series.map(({ color }) => color)
  const palette = painted.filter((color) => /^#[\da-f]{6}$/i.test(color ?? '')) as string[]
  return [
    { type: 'range.setCells', sheet, range, cells },
    {
      type: 'chart.create',
      sheet,
      range,
      options: {
        // Its look says of which kind each series is, and how they are stacked.
        ...(!isNewer && { type: isMixed ? 'combo' : kind.name }),
        look: drawing!,
        ...(name && { name }),
        ...(title && { title }),
        ...(categoryAxis?.title && { categoryAxisTitle: categoryAxis.title }),
        ...(valueAxis?.title && { valueAxisTitle: valueAxis.title }),
        legend:
          legend?.visible || (isNewer && drawing!.legend)
            ? { visible: true, position: legend?.position ?? 'right' }
            : { visible: false },
        showDataLabels: (dataLabels ?? series[0]!.dataLabels)?.showValue === true,
        stacked: stacked !== undefined,
        seriesIn: 'columns',
        firstRowAsHeaders: isNamed && !tree,
        firstColumnAsCategories: true,
        anchor: { row: start.row, column: start.column + columns + 1, width, height },
        style: { ...groundOf(drawing!), ...(palette.length === painted.length && { palette }) },
      },
    },
  ]
}

/** What a turned shape covers. */
function turnedBox({ x, y, width, height, rotation = 0 }: PastedElement): Box {
  const [cos, sin] = [Math.cos, Math.sin].map((of) => Math.abs(of((rotation * Math.PI) / 180)))
  const [across, down] = [width * cos! + height * sin!, width * sin! + height * cos!]
  return { x: x + (width - across) / 2, y: y + (height - down) / 2, width: across, height: down }
}

/** What brings a drawing to the cell that is selected. */
export function pastedDrawingActions(
  { source, elements, diagrams = [], charts = [] }: OfficeDrawingPayload,
  sheet: string,
  start: CellPosition,
  free: FreePlace,
): SpreadsheetAction[] {
  const illustrations = diagrams.map((diagram) => {
    const { x, y, width, height, shapes, elementsBelow } = diagram
    const parts: readonly PastedElement[] = shapes?.length
      ? translateElements(shapes, x, y)
      : elementsOfPortableSmartArt(diagram, width, height).map((one) => ({ ...one, x: one.x + x, y: one.y + y }))
    return { elementsBelow, parts }
  })
  // Labels may reach over the side of their diagram, and nothing can stand left of column A.
  const parts = [...elements, ...illustrations.flatMap((one) => one.parts)]
  const boxes = [...parts, ...diagrams, ...parts.map(turnedBox)]
  const left = Math.min(...boxes.map(({ x, width }) => Math.min(x, x + width)))
  const top = Math.min(...boxes.map(({ y, height }) => Math.min(y, y + height)))
  const bottom = Math.max(...boxes.map(({ y, height }) => Math.max(y, y + height)))
  const drawnCharts = charts.flatMap((chart) => chartActions(chart, sheet, free))
  // Shapes leave the numbers of charts uncovered.
  const corner = boxes.length && drawnCharts.length ? free(1, 1, bottom - top) : start
  const place = ({ x, y }: { readonly x: number; readonly y: number }) => {
    return { ...corner, offsetX: Math.max(0, Math.round(x - left)), offsetY: Math.round(y - top) }
  }
  // Sheets move one object at a time: the parts of a drawing stay together.
  const isWhole = elements.length > 1 && (source === 'vsdx' || elements.some(({ kind }) => kind === 'connector'))
  const whole = isWhole ? `pasted-${crypto.randomUUID()}` : undefined
  const actionsOf = (element: PastedElement, groupId?: string) => {
    const parts = withTextInPlace(element)
    const group = groupId ?? (parts.length > 1 ? `pasted-${crypto.randomUUID()}` : undefined)
    return parts.map((part) => elementAction(part, sheet, group, place))
  }
  const shapes = elements.map((element) => actionsOf(element, whole))
  const drawn = illustrations.map(({ elementsBelow, parts }) => {
    const groupId = `pasted-${crypto.randomUUID()}`
    return { elementsBelow, parts: parts.map((element) => actionsOf(element, groupId)) }
  })
  return [
    ...stackedParts(shapes, drawn)
      .flat()
      .filter((action) => action !== undefined),
    ...drawnCharts,
  ]
}
