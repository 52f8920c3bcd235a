import { chartKind, describedKind, isChartMarkup, parseDrawingmlChart } from '@/graphics/charts'
import type { OfficeChart, OfficeDrawingPayload } from '@/graphics/payloads'
import {
  customGeometryOf,
  type DrawingElement,
  type DrawingmlCustomGeometry,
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

/** Where the numbers of a chart can go without covering others. */
type FreePlace = (rows: number, columns: number) => CellPosition

const plainColor = (color: string | undefined) => (color && color !== 'none' ? color : undefined)

type PastedElement = Omit<DrawingElement, 'id'> & {
  readonly customGeometry?: DrawingmlCustomGeometry
  readonly shapeAdjustments?: readonly { readonly name: string; readonly value: number }[]
}

function styleOf(element: PastedElement): DrawingStyle {
  const { fill, fillGradient, stroke, strokeWidth = 1, opacity, rotation, dashPattern, textFormat = {} } = element
  const [fillColor, lineColor] = [plainColor(fill), plainColor(stroke)]
  const { color, fontSizePt, fontFamily, bold } = textFormat
  const { textAlignment, verticalAlignment } = element
  return {
    fillEnabled: element.kind !== 'connector' && (fillColor !== undefined || fillGradient !== undefined),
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
    ...(dashPattern && dashPattern !== 'solid' && { lineDash: dashPattern }),
    ...(opacity !== undefined && { opacity }),
    ...(rotation && { rotation }),
    ...(color && { textColor: color }),
    ...(fontSizePt && { fontSize: fontSizePt }),
    ...(fontFamily && { fontFamily }),
    ...(bold && { bold }),
    ...(textAlignment && textAlignment !== 'center' && { textAlign: textAlignment }),
    ...(verticalAlignment && verticalAlignment !== 'middle' && { verticalAlign: verticalAlignment }),
  }
}

/** The way of a line within its box, since it may run up or to the left. */
function lineGeometry({ width, height, routePoints = [], x, y }: PastedElement): DrawingmlCustomGeometry {
  const points = [{ x, y }, ...routePoints, { x: x + width, y: y + height }]
  const [left, top] = [Math.min(...points.map((one) => one.x)), Math.min(...points.map((one) => one.y))]
  const size = (name: 'x' | 'y', from: number) =>
    Math.max(1, ...points.map((one) => Math.round((one[name] - from) * 100)))
  const commands = points.map((point, index) => ({
    type: index === 0 ? ('move' as const) : ('line' as const),
    x: Math.round((point.x - left) * 100),
    y: Math.round((point.y - top) * 100),
  }))
  return { width: size('x', left), height: size('y', top), commands, paths: [{ commands, fill: 'none' }] }
}

/** Sheets know few shapes by name. */
const outlineOf = ({ shapeType = 'rect', shapeAdjustments, width, height }: PastedElement) =>
  /^(?:rect|rectangle|textBox)$/.test(shapeType) ? undefined : presetOutline(shapeType, width, height, shapeAdjustments)

function elementAction(
  element: PastedElement,
  sheet: string,
  groupId: string | undefined,
  place: (box: { readonly x: number; readonly y: number }) => CellPosition & { offsetX: number; offsetY: number },
): SpreadsheetAction | undefined {
  const { kind, x, y, width, height, name, text, src, altText, geometry } = element
  const box = { x: Math.min(x, x + width), y: Math.min(y, y + height) }
  const anchor = { ...place(box), width: Math.max(1, Math.abs(width)), height: Math.max(1, Math.abs(height)) }
  const common = { ...(name && { name }), ...(groupId && { groupId }), anchor }
  if (kind === 'image') {
    if (!src?.startsWith('data:')) return undefined
    return { type: 'drawing.image.add', sheet, data: src, options: { ...common, ...(altText && { altText }) } }
  }
  const outline =
    kind === 'connector'
      ? lineGeometry(element)
      : (element.customGeometry ?? customGeometryOf(geometry) ?? outlineOf(element))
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

/** The numbers of a chart in cells, and the chart that draws them. */
function chartActions(
  { markup, name, width, height }: OfficeChart,
  sheet: string,
  free: FreePlace,
): SpreadsheetAction[] {
  if (!isChartMarkup(markup)) return []
  const read = parseDrawingmlChart(parseXmlElement(markup))
  const { title, legend, categoryAxis, valueAxis, dataLabels, stacked, drawing } = read
  const series = drawing?.series ?? []
  const length = Math.max(0, ...series.map(({ values }) => values.length))
  if (!series.length || !length) return []
  const known = describedKind(read)
  const kind = known?.settings ? known : chartKind('column')!
  const across = kind.axes === 'values' ? series[0]!.xValues : series[0]!.categories
  const sizes = kind.name === 'bubble'
  const isMixed = new Set(series.map(({ chartType }) => chartType)).size > 1
  const cells: CellInput[][] = [
    [{}, ...series.flatMap(({ name: text = '' }) => [{ value: text }, ...(sizes ? [{}] : [])])],
    ...Array.from({ length }, (_, row) => [
      categoryCell(across?.[row] ?? row + 1, (drawing?.axes?.category ?? drawing?.axes?.date)?.numberFormat),
      ...series.flatMap(({ values, bubbleSizes }) => [
        { value: values[row] ?? null },
        ...(sizes ? [{ value: bubbleSizes?.[row] ?? 1 }] : []),
      ]),
    ]),
  ]
  const columns = cells[0]!.length
  const start = free(cells.length, columns)
  const range = formatRangeAddress({
    start,
    end: { row: start.row + length, column: start.column + columns - 1 },
  } as CellRange)
  const colors = series.map(({ color }) => color).filter((color) => /^#[\da-f]{6}$/i.test(color ?? '')) as string[]
  return [
    { type: 'range.setCells', sheet, range, cells },
    {
      type: 'chart.create',
      sheet,
      range,
      options: {
        // Their look says of which kind each series is.
        ...(isMixed ? { type: 'combo', look: drawing! } : { type: kind.name }),
        ...(name && { name }),
        ...(title && { title }),
        ...(categoryAxis?.title && { categoryAxisTitle: categoryAxis.title }),
        ...(valueAxis?.title && { valueAxisTitle: valueAxis.title }),
        legend: legend?.visible ? { visible: true, position: legend.position ?? 'right' } : { visible: false },
        showDataLabels: dataLabels?.showValue === true,
        stacked: stacked !== undefined,
        seriesIn: 'columns',
        firstRowAsHeaders: true,
        firstColumnAsCategories: true,
        anchor: { row: start.row, column: start.column + columns + 1, width, height },
        ...(colors.length === series.length && { style: { palette: colors } }),
      },
    },
  ]
}

/** What brings a drawing to the cell that is selected. */
export function pastedDrawingActions(
  { elements, diagrams = [], charts = [] }: OfficeDrawingPayload,
  sheet: string,
  { row, column }: CellPosition,
  free: FreePlace,
): SpreadsheetAction[] {
  const boxes = [...elements, ...diagrams]
  const left = Math.min(...boxes.map(({ x, width }) => Math.min(x, x + width)))
  const top = Math.min(...boxes.map(({ y, height }) => Math.min(y, y + height)))
  const place = ({ x, y }: { readonly x: number; readonly y: number }) => {
    return { row, column, offsetX: Math.round(x - left), offsetY: Math.round(y - top) }
  }
  const shapes = elements.flatMap((element) => elementAction(element, sheet, undefined, place) ?? [])
  const drawn = diagrams.flatMap((diagram) => {
    const groupId = `pasted-${crypto.randomUUID()}`
    const { x, y, width, height, shapes } = diagram
    const parts: readonly PastedElement[] = shapes?.length
      ? translateElements(shapes, x, y)
      : elementsOfPortableSmartArt(diagram, width, height).map((one) => ({ ...one, x: one.x + x, y: one.y + y }))
    return parts.flatMap((element) => elementAction(element, sheet, groupId, place) ?? [])
  })
  return [...shapes, ...drawn, ...charts.flatMap((chart) => chartActions(chart, sheet, free))]
}
