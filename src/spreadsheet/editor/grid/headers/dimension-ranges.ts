import {
  type Axis,
  type CellRange,
  formatRangeAddress,
  isForbidden,
  parseRangeAddress,
  type SpreadsheetAction,
  type WorksheetState,
} from '../../../session'

/** Neighbouring rows or columns, counted from 0. */
export interface DimensionInterval {
  readonly index: number
  readonly count: number
}

export const countOf = (sheet: WorksheetState, axis: Axis): number =>
  axis === 'row' ? sheet.rowCount : sheet.columnCount

/** The whole rows or columns among ranges, ascending and joined where they touch. */
export function wholeDimensionIntervals(
  ranges: readonly string[],
  axis: Axis,
  sheet: WorksheetState,
): readonly DimensionInterval[] {
  const other = countOf(sheet, axis === 'row' ? 'column' : 'row')
  const across = axis === 'row' ? 'column' : 'row'
  const whole = ranges
    .map(parseRangeAddress)
    .filter(({ start, end }) => start[across] === 0 && end[across] >= other - 1)
    .map(({ start, end }) => ({ index: start[axis], count: end[axis] - start[axis] + 1 }))
  return joinIntervals(whole)
}

export function joinIntervals(intervals: readonly DimensionInterval[]): readonly DimensionInterval[] {
  const joined: DimensionInterval[] = []
  for (const interval of intervals.toSorted((one, next) => one.index - next.index)) {
    const last = joined.at(-1)
    if (last && interval.index <= last.index + last.count) {
      const end = Math.max(last.index + last.count, interval.index + interval.count)
      joined[joined.length - 1] = { index: last.index, count: end - last.index }
    } else joined.push(interval)
  }
  return joined
}

/** Rows without some of them. */
export function withoutRows(
  intervals: readonly DimensionInterval[],
  left: readonly number[],
): readonly DimensionInterval[] {
  if (!left.length) return intervals
  const isLeft = new Set(left)
  const kept: DimensionInterval[] = []
  for (const { index, count } of intervals) {
    let from = index
    for (let row = index; row <= index + count; row++) {
      if (row < index + count && !isLeft.has(row)) continue
      if (row > from) kept.push({ index: from, count: row - from })
      from = row + 1
    }
  }
  return kept
}

/** The range of whole rows or columns. */
export function dimensionRange(sheet: WorksheetState, axis: Axis, { index, count }: DimensionInterval): string {
  const last = index + count - 1
  return formatRangeAddress(
    axis === 'row'
      ? { start: { row: index, column: 0 }, end: { row: last, column: sheet.columnCount - 1 } }
      : { start: { row: 0, column: index }, end: { row: sheet.rowCount - 1, column: last } },
  )
}

const each = (
  intervals: readonly DimensionInterval[],
  action: (interval: DimensionInterval) => object,
): SpreadsheetAction[] => intervals.map((interval) => action(interval) as SpreadsheetAction)

/** The last ones first, so that each index still means what the user chose. */
export const buildDimensionDeleteActions = (axis: Axis, sheet: string, intervals: readonly DimensionInterval[]) =>
  each(intervals.toReversed(), (interval) => ({ type: `${axis}.delete`, sheet, ...interval }))

/** Brings lines together, in their order, before another one that is none of them. `first` is where they then begin. */
export function buildMoveActions(axis: Axis, sheet: string, intervals: readonly DimensionInterval[], before: number) {
  const isDown = intervals.some(({ index }) => index < before)
  let moved = 0
  const actions = each(intervals, ({ index, count }) => {
    // Those that went down have left their places above, the others take up theirs.
    const [from, destination] = isDown ? [index - moved, before - count] : [index, before + moved]
    moved += count
    return { type: `${axis}.move`, sheet, index: from, count, destination }
  })
  return { actions, first: isDown ? before - moved : before, count: moved }
}

export const buildAutoFitActions = (axis: Axis, sheet: string, intervals: readonly DimensionInterval[]) =>
  each(intervals, (interval) => ({ type: `${axis}.autofit`, sheet, ...interval }))

/** Makes rows as high as their texts need, unless the sheet's protection keeps them as they are. */
export const rowFitActions = (
  { id, protection }: Pick<WorksheetState, 'id' | 'protection'>,
  ranges: readonly CellRange[],
): readonly SpreadsheetAction[] =>
  isForbidden(protection, 'formatRows')
    ? []
    : ranges.map(({ start, end }) => ({
        type: 'row.autofit',
        sheet: id,
        index: start.row,
        count: end.row - start.row + 1,
      }))

export const buildVisibilityActions = (
  axis: Axis,
  sheet: string,
  intervals: readonly DimensionInterval[],
  hidden: boolean,
) => each(intervals, (interval) => ({ type: `${axis}.visibility.set`, sheet, ...interval, hidden }))

export const buildOutlineGroupActions = (
  axis: Axis,
  sheet: string,
  intervals: readonly DimensionInterval[],
  operation: 'group' | 'ungroup',
) => each(intervals, (interval) => ({ type: `${axis}.outline.${operation}`, sheet, ...interval }))

/** `size` in points for rows, in characters for columns. */
export const buildDimensionSizeActions = (
  axis: Axis,
  sheet: string,
  intervals: readonly DimensionInterval[],
  size: number,
) =>
  each(intervals, (interval) => ({
    type: axis === 'row' ? 'row.height.set' : 'column.width.set',
    sheet,
    ...interval,
    size,
  }))

/** Whether a row or column belongs to an outline group, or is the summary of one. */
export function hasOutlineGroupAt(
  levels: Readonly<Record<number, number>> | undefined,
  index: number,
  isSummaryAfter: boolean,
): boolean {
  if (!levels) return false
  const level = levels[index] ?? 0
  return level > 0 || (levels[isSummaryAfter ? index - 1 : index + 1] ?? 0) > level
}
