/*
 * Turns a sheet's sparkline groups into small SVG images sized to their cells. Source references
 * are first resolved to values and stored by the address that shows them; painting is a separate
 * step that needs only such an entry and the cell's pixel size. Values keep their place in the
 * source, with null for what isn't a number, because a point's index decides its horizontal
 * position. The line and the bar drawing share one prepared plot, whose size is the cell's less a
 * margin on both sides.
 */
import {
  cellAt,
  parseRangeAddress,
  plainCellValue,
  type SparklineGroup,
  type WorkbookState,
  type WorksheetState,
} from '../model'
import { cssColor, svgImage } from './background-layers'

/** A chart in one cell: its group's look, and a number or nothing for each cell of its source. */
export interface Sparkline {
  readonly group: SparklineGroup
  readonly values: readonly (number | null)[]
}

/**
 * Sheet name, then a cell or a range. Whole columns such as A:A have no row digits, so they don't
 * match.
 */
const SOURCE = /^(?:'?(.+?)'?!)?(\$?[A-Z]+\$?\d+(?::\$?[A-Z]+\$?\d+)?)$/i

/** The sparklines of a sheet by the address that shows them. Sources that don't exist are left out. */
export function sparklinesOf(workbook: WorkbookState, sheet: WorksheetState): ReadonlyMap<string, Sparkline> {
  const found = new Map<string, Sparkline>()
  for (const group of sheet.sparklineGroups ?? []) {
    for (const { source, location } of group.sparklines) {
      const [, sheetName, range] = SOURCE.exec(source.trim()) ?? []
      if (!range) continue
      // A quote within a quoted name is written twice: 'Q1''s data'!A1:A3 looks for "q1's data".
      const name = sheetName?.replaceAll("''", "'").toLowerCase()
      const from = name === undefined ? sheet : workbook.worksheets.find((other) => other.name.toLowerCase() === name)
      if (!from) continue
      const sparkline = { group, values: numbersIn(from, range) }
      for (const address of location.trim().split(/\s+/)) {
        // Keys have the form B2, without dollar signs. Where two sparklines name the same cell,
        // the later one wins.
        found.set(address.replaceAll('$', '').toUpperCase(), sparkline)
      }
    }
  }
  return found
}

function numbersIn({ cells }: WorksheetState, range: string): (number | null)[] {
  const { start, end } = parseRangeAddress(range)
  const values: (number | null)[] = []
  for (let row = start.row; row <= end.row; row++) {
    for (let column = start.column; column <= end.column; column++) {
      // Row by row; texts and blanks both become null, so the list is as long as the range has
      // cells.
      const value = plainCellValue(cellAt(cells, row, column))
      values.push(typeof value === 'number' ? value : null)
    }
  }
  return values
}

const MARGIN = 3

/** A drawing of exactly the cell's size; nothing when there is no number or no room. */
export function paintSparkline(
  { group, values: source }: Sparkline,
  width: number,
  height: number,
): string | undefined {
  // Must come before the extremes are taken, since the zeros count towards them.
  const values = group.displayEmptyCellsAs === 'zero' ? source.map((value) => value ?? 0) : source
  const numbers = values.filter((value) => value !== null)
  if (!numbers.length || width <= 4 || height <= 4) return undefined
  const plot: Plot = {
    group,
    values,
    width: width - 2 * MARGIN,
    height: height - 2 * MARGIN,
    least: group.manualMin ?? Math.min(...numbers),
    greatest: group.manualMax ?? Math.max(...numbers),
    colorAt: pointColors(group, values, numbers),
  }
  const drawing = group.type === 'line' ? linePlot(plot) : barPlot(plot)
  return svgImage(`<svg xmlns="http://www.w3.org/2000/svg" width="${width}" height="${height}">${drawing}</svg>`)
}

interface Plot {
  readonly group: SparklineGroup
  readonly values: readonly (number | null)[]
  readonly width: number
  readonly height: number
  readonly least: number
  readonly greatest: number
  /**
   * Undefined leaves the colour to the plot.
   */
  readonly colorAt: (index: number) => string | undefined
}

const seriesColor = ({ colors }: SparklineGroup) => cssColor(colors.series, '#376092')

/** The colour of points that the group sets off from the others. */
function pointColors(group: SparklineGroup, values: readonly (number | null)[], numbers: readonly number[]) {
  const { colors } = group
  const series = seriesColor(group)
  const highest = Math.max(...numbers)
  const lowest = Math.min(...numbers)
  const first = values.findIndex((value) => value !== null)
  const last = values.findLastIndex((value) => value !== null)
  // The order of the checks is the precedence: in -2, 5, 3 the first point is lowest, first and
  // negative, and takes the low colour if that is on. Equal extremes are all coloured.
  return (index: number): string | undefined => {
    const value = values[index]
    if (value === null || value === undefined) return undefined
    if (group.high && value === highest) return cssColor(colors.high, series)
    if (group.low && value === lowest) return cssColor(colors.low, series)
    if (group.first && index === first) return cssColor(colors.first, series)
    if (group.last && index === last) return cssColor(colors.last, series)
    return group.negative && value < 0 ? cssColor(colors.negative, '#D00000') : undefined
  }
}

function linePlot({ group, values, width, height, least, greatest, colorAt }: Plot): string {
  // Equal bounds would divide by zero; with 1, a flat line lies at the bottom.
  const range = greatest - least || 1
  // In a cell of 100 by 20, the 4 of 2, 4, 6 lands at x 3 + 94 / 2 = 50 and y 3 + 14 - 7 = 10.
  const place = (value: number, index: number) => {
    const x = values.length === 1 ? MARGIN + width / 2 : MARGIN + (index * width) / (values.length - 1)
    return [x.toFixed(1), (MARGIN + height - ((value - least) / range) * height).toFixed(1)] as const
  }
  let path = ''
  let isDrawing = false
  let dots = ''
  values.forEach((value, index) => {
    if (value === null) {
      // After a gap the next point starts a new stretch with M, unless gaps are spanned.
      isDrawing &&= group.displayEmptyCellsAs === 'span'
      return
    }
    const [x, y] = place(value, index)
    path += `${isDrawing ? 'L' : 'M'}${x} ${y}`
    isDrawing = true
    const color = colorAt(index) ?? (group.markers ? cssColor(group.colors.markers, seriesColor(group)) : undefined)
    if (color) dots += `<circle cx="${x}" cy="${y}" r="1.8" fill="${color}"/>`
  })
  // Points to pixels: 0.75 becomes 1.00.
  const weight = (((group.lineWeight ?? 0.75) * 4) / 3).toFixed(2)
  return `<path d="${path}" fill="none" stroke="${seriesColor(group)}" stroke-width="${weight}" stroke-linejoin="round"/>${dots}`
}

function barPlot({ group, values, width, height, least, greatest, colorAt }: Plot): string {
  const isWinLoss = group.type === 'stacked'
  // Zero is kept within the bounds, as bars grow from it.
  const low = isWinLoss ? -1 : Math.min(0, least)
  const high = isWinLoss ? 1 : Math.max(0, greatest)
  const yOf = (value: number) => MARGIN + height - ((value - low) / (high - low || 1)) * height
  const slot = width / values.length
  const bar = Math.max(1, slot * 0.8)
  let drawing = ''
  values.forEach((value, index) => {
    const shown = value === null ? null : isWinLoss ? Math.sign(value) : value
    // A zero has no bar in win/loss; elsewhere it gets one a pixel high.
    if (shown === null || (isWinLoss && shown === 0)) return
    // SVG counts y downwards, so a negative bar has its top at the axis. With bounds -5 and 5 in a
    // cell 20 high, 5 runs from 3 to 10 and -5 from 10 to 17.
    const top = yOf(Math.max(0, shown))
    const size = Math.max(1, yOf(Math.min(0, shown)) - top)
    const color = colorAt(index) ?? (shown < 0 ? cssColor(group.colors.negative, '#D00000') : seriesColor(group))
    const x = MARGIN + index * slot + (slot - bar) / 2
    drawing += `<rect x="${x.toFixed(2)}" y="${top.toFixed(2)}" width="${bar.toFixed(2)}" height="${size.toFixed(2)}" fill="${color}"/>`
  })
  // Win/loss draws its axis even if the group doesn't ask for one.
  if (!group.displayAxis && !isWinLoss) return drawing
  const axis = yOf(0).toFixed(2)
  const color = cssColor(group.colors.axis, '#000000')
  return `${drawing}<path d="M${MARGIN} ${axis}h${width}" stroke="${color}" stroke-width="0.75"/>`
}
