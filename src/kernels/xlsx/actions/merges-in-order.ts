import { type Area, intersection, type Sheet } from '../store'
import { type AxisChange, reorderedIndex } from './follow-change'

export type Reorder = Extract<AxisChange, { type: 'reorder' }>

/** A merged area whose rows or columns change places, go or come. */
export interface RearrangedMerge {
  readonly before: Area
  readonly after: Area
}

const linesOf = ({ top, left, bottom, right }: Area, axis: Reorder['axis']): readonly [number, number] =>
  axis === 'row' ? [top, bottom] : [left, right]

const withLines = (area: Area, axis: Reorder['axis'], first: number, last: number): Area =>
  axis === 'row' ? { ...area, top: first, bottom: last } : { ...area, left: first, right: last }

/** The lines that have others afterwards. */
const reachOf = ({ index, count, destination }: Reorder): readonly [number, number] => [
  Math.min(index, destination),
  Math.max(index, destination) + count - 1,
]

/**
 * Merged cells, such as a title or the name of a group, stay over rows or columns that only change places below them.
 * Those that go elsewhere leave them, and those that come between theirs join them.
 */
function placeAfter(area: Area, change: Reorder): Area {
  const { axis, index, count, destination } = change
  const [first, last] = linesOf(area, axis)
  const [low, high] = reachOf(change)
  if (high < first || low > last || (low >= first && high <= last)) return area
  const end = index + count - 1
  if (index <= first && end >= last)
    return withLines(area, axis, first - index + destination, last - index + destination)
  const gone = Math.max(0, Math.min(end, last) - Math.max(index, first) + 1)
  const start = first - Math.max(0, Math.min(count, first - index))
  const stop = start + last - first - gone
  if (destination <= start) return withLines(area, axis, start + count, stop + count)
  return withLines(area, axis, start, destination <= stop ? stop + count : stop)
}

/** Where the merged cells of a sheet stand afterwards, and those of them that don't just go along with their lines. */
export function rearrangeMerges(sheet: Sheet, change: Reorder) {
  const { axis, index, count } = change
  const [low, high] = reachOf(change)
  const all = sheet.merges.map((before): RearrangedMerge => ({ before, after: placeAfter(before, change) }))
  const rearranged = all.filter(({ before }) => {
    const [first, last] = linesOf(before, axis)
    const isAround = low >= first && high <= last
    return isAround || reorderedIndex(last, change) - reorderedIndex(first, change) !== last - first
  })
  const isName = (row: number, column: number) =>
    rearranged.some(({ before }) => before.top === row && before.left === column)
  for (const { before, after } of rearranged) {
    const [first, last] = linesOf(before, axis)
    const [start, end] = linesOf(after, axis)
    if (end - start <= last - first) continue
    // What joins a merged area has to be blank there, but for names that stay behind.
    let isFilled = all.some((one) => one.before !== before && intersection(one.after, after))
    sheet.cells.forEachIn(withLines(before, axis, index, index + count - 1), (row, column) => {
      const isBlank = sheet.cells.value(row, column) === null && !sheet.cells.formula(row, column)
      isFilled ||= !isBlank && !isName(row, column)
    })
    if (isFilled) throw new Error('This would tear merged cells, a table or an array')
  }
  const merges = all.flatMap(({ after }) => (after.top < after.bottom || after.left < after.right ? after : []))
  return { merges, rearranged }
}

/** The lines of a rearranged area whose cells are others now, each with the former line that it looks like. */
export function rearrangedLines({ before, after }: RearrangedMerge, change: Reorder): [line: number, former: number][] {
  const [[first, last], [start, end]] = [linesOf(before, change.axis), linesOf(after, change.axis)]
  const [low, high] = reachOf(change)
  const lines: [number, number][] = []
  for (let line = Math.max(low, start); line <= Math.min(high, end); line++) {
    const inner = Math.min(first + line - start, Math.max(first, last - 1))
    lines.push([line, line === start ? first : line === end ? last : inner])
  }
  if (end > start && (end < low || end > high)) lines.push([end, last])
  return lines
}
