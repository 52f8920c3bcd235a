/*
 * Carries a chart's values between its markup and the workbook behind it. `chartCells` lists the
 * ranges that the series refer to with the values cached beside them, and `workbookFor` writes
 * such lists into a workbook. A caller needs the list from before the change too, so that cells
 * the chart no longer uses can be emptied.
 */
import { type EditableElement, EditablePart } from '@/ooxml'
import { type CellChange, type CellRange, changeWorkbook, createWorkbook, levelRanges, parseRange } from './workbook'

const SOURCES = ['c:tx', 'c:cat', 'c:val', 'c:xVal', 'c:yVal', 'c:bubbleSize']

function descendantsOf(element: EditableElement, name: string): EditableElement[] {
  return element.children.flatMap((child) => [...(child.name === name ? [child] : []), ...descendantsOf(child, name)])
}

function cellsIn(owner: EditableElement, range: CellRange, isNumeric: boolean): CellChange {
  // Caches leave out empty points, so those stay null. Points past the end of the range are
  // dropped.
  const values: (string | number | null)[] = Array.from({ length: range.count }, () => null)
  for (const point of descendantsOf(owner, 'c:pt')) {
    const index = Number(point.attributes.idx)
    const text = point.child('c:v')?.text
    if (text !== undefined && index < values.length) values[index] = isNumeric ? Number(text) : text
  }
  return { range, values }
}

/** The cells that a chart takes its series from, with the values that its part keeps of them. */
export function chartCells(markup: string): CellChange[] {
  const series = descendantsOf(new EditablePart(markup).root, 'c:ser')
  return series.flatMap((one) =>
    one.children.flatMap((owner): CellChange[] => {
      if (!SOURCES.includes(owner.name)) return []
      const [reference] = owner.children
      const formula = reference?.child('c:f')?.text
      if (!reference) return []
      const levels = descendantsOf(reference, 'c:lvl')
      // Categories of several levels have one range each, and each level is searched only for its
      // own points. They are read as text.
      if (levels.length > 1) {
        return levelRanges(formula, levels.length).map((range, level) => cellsIn(levels[level]!, range, false))
      }
      // Values that are written into the chart itself refer to no cells and yield nothing.
      const range = parseRange(formula)
      return range ? [cellsIn(reference, range, reference.name === 'c:numRef')] : []
    }),
  )
}

/** The workbook behind a chart with other values; a new one where there is none that holds these cells. */
export function workbookFor(
  cells: readonly CellChange[],
  workbook: Uint8Array | undefined,
  before: readonly CellChange[],
): Uint8Array {
  // Cells that no longer count are emptied.
  const emptied = before.map(({ range, values }) => ({ range, values: values.map(() => null) }))
  // The emptied cells stand first, so a cell in both lists has its new value in the later entry.
  const changed = workbook && changeWorkbook(workbook, [...emptied, ...cells])
  if (changed) return changed
  const rows: (string | number | null)[][] = []
  const sheet = cells[0]?.range.sheet
  for (const { range, values } of cells) {
    // The new workbook gets one sheet, that of the first range; cells on others are left out.
    if (range.sheet !== sheet) continue
    for (const [index, value] of values.entries()) {
      // Ranges count from 1, the rows here from 0. A range down from row 2, column 3 puts its
      // second value in `rows[2][2]`; one across puts it in `rows[1][3]`.
      const row = range.row - 1 + (range.isAcross ? 0 : index)
      const column = range.column - 1 + (range.isAcross ? index : 0)
      // Ranges may come in any order and leave gaps, so rows and cells up to this one are filled
      // in first.
      while (rows.length <= row) rows.push([])
      const line = rows[row]!
      while (line.length <= column) line.push(null)
      line[column] = value
    }
  }
  return createWorkbook(rows, sheet)
}
