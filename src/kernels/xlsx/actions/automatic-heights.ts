import type { Steps } from '@/kernels/frame'
import type { CellStyle } from '@/spreadsheet/session/model'
import type { CellGrid, Sheet } from '../store'
import type { ActionContext } from './context'

/** The grid measures texts itself, but not those of sheets with more cells. */
export const MEASURED_CELLS = 500_000

/**
 * A row whose height follows its content has the one that another program measured. When a text that wraps changes, it
 * no longer holds, and the grid measures the row.
 */
export function followText(context: ActionContext, sheet: Sheet, row: number, column: number): void {
  if (!hasMeasuredHeight(context, sheet, row)) return
  if (wraps(lookOf(context, sheet.cells.style(row, column)))) forgetHeight(context, sheet, row)
}

/** The same when a cell's look has changed: the numbers are those of the grid. */
export function followLook(context: ActionContext, sheet: Sheet, row: number, before: number, after: number): void {
  if (before === after || !hasMeasuredHeight(context, sheet, row)) return
  // The grid measures no turned texts: without their height they would be cut off.
  if (lookOf(context, after).textRotation) return
  if (roomOf(lookOf(context, before)) !== roomOf(lookOf(context, after))) forgetHeight(context, sheet, row)
}

/**
 * The same when rows change places: the grid measures them anew, and in sheets with more cells each takes its height
 * along. `sources` are the rows whose cells stand in those from `top` on now; negative ones were none.
 */
export function* followRows(context: ActionContext, sheet: Sheet, top: number, sources: Int32Array): Steps<void> {
  const { cells } = sheet
  const { rowFormats } = context.workbook
  const before = Int32Array.from(sources, (source) => (source < 0 ? 0 : cells.rowFormat(source)))
  const isMeasured = !holdsMore(cells, MEASURED_CELLS)
  for (const [offset, source] of sources.entries()) {
    if (offset % ROWS_AT_ONCE === 0) yield
    const row = top + offset
    const number = cells.rowFormat(row)
    if (source === row || before[offset] === number) continue
    const { height, ...format } = rowFormats.get(number)
    const { height: needed, customHeight } = rowFormats.get(before[offset]!)
    if (format.customHeight || height === (customHeight ? undefined : needed)) continue
    const isKnown = needed !== undefined && !customHeight && !isMeasured
    cells.setRowFormat(row, rowFormats.add(isKnown ? { ...format, height: needed } : format))
  }
}

const ROWS_AT_ONCE = 16_384

function hasMeasuredHeight({ workbook }: ActionContext, { cells }: Sheet, row: number): boolean {
  const number = cells.rowFormat(row)
  if (!number) return false
  const { height, customHeight } = workbook.rowFormats.get(number)
  return height !== undefined && !customHeight
}

function forgetHeight({ workbook: { rowFormats } }: ActionContext, { cells }: Sheet, row: number): void {
  if (holdsMore(cells, MEASURED_CELLS)) return
  const { height: _, ...format } = rowFormats.get(cells.rowFormat(row))
  cells.setRowFormat(row, rowFormats.add(format))
}

function holdsMore({ blocks }: CellGrid, most: number): boolean {
  let count = 0
  return blocks.some((block) => block?.pages.some((page) => (count += page?.kinds.length ?? 0) > most))
}

const lookOf = ({ workbook }: ActionContext, index: number): CellStyle => workbook.styles.get(Math.max(index - 1, 0))

const wraps = ({ wrapText, horizontalAlignment }: CellStyle) =>
  wrapText === true || horizontalAlignment === 'justify' || horizontalAlignment === 'distributed'

/** What of a look decides how high its row is. */
const roomOf = (look: CellStyle) => `${look.font?.size} ${wraps(look)} ${look.textRotation ?? 0}`
