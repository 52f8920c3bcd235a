import type { TextIn } from '@/ui/base'
import { computed, onScopeDispose, watch, type ComputedRef } from 'vue'
import { formatCellValue, isDateFormat, numberKind } from '@/text/numbers'
import type { StatusBarItem } from '@/ui/shell'
import { cellAt, cellsIn, type CellRange, type CellRecord, plainCellValue, type WorksheetState } from '../session'
import type { GridSelection } from './grid/grid-selection'
import type { WorkbookBinding } from './workbook-binding'

type Translate = (key: TextIn<'xlsx'>, parameters?: Readonly<Record<string, unknown>>) => string

/** A refusal stands as long as a notice, at least, in milliseconds. */
const READING = 6000

/** Whoever goes on to other cells has done with what was refused, once there was time to read it. */
function forgetRefusals({ message, sheet }: WorkbookBinding, selection: GridSelection): void {
  let readAt = 0
  let timer: ReturnType<typeof setTimeout> | undefined
  const stay = () => {
    clearTimeout(timer)
    readAt = performance.now() + READING
  }
  const leave = () => {
    clearTimeout(timer)
    if (message.value) timer = setTimeout(() => (message.value = ''), readAt - performance.now())
  }
  watch(message, stay, { flush: 'sync' })
  watch([() => sheet.value.id, () => selection.selection.value.range], leave)
  onScopeDispose(() => clearTimeout(timer))
}

/** Row by row; it isn't looked for in what is longer than a list of names. */
function firstCell({ cells }: WorksheetState, range: CellRange, is: (cell: CellRecord) => boolean) {
  let count = 0
  for (const { cell } of cellsIn(cells, range)) {
    if (is(cell)) return cell
    if (++count > 1000) return undefined
  }
  return undefined
}

/** The status bar: what went wrong last, what is selected, and its figures. */
export function useStatusItems(
  workbook: WorkbookBinding,
  selection: GridSelection,
  t: Translate,
): ComputedRef<readonly StatusBarItem[]> {
  forgetRefusals(workbook, selection)
  /** Written as the active cell is, or the one below it; as the first number of all, if both are names. */
  const summary = computed((): StatusBarItem[] => {
    const { ranges, range } = selection.selection.value
    const { session, sheet, snapshot } = workbook
    if (!session.value || (!ranges && !range.includes(':'))) return []
    const { view } = session.value
    const options = { onlyShown: true, dates: true }
    const found = (ranges ?? [range]).map((area) => view.describeRange(sheet.value.id, area, options))
    const add = (pick: (one: (typeof found)[number]) => number | null | undefined) =>
      found.reduce((sum, one) => sum + (pick(one) ?? 0), 0)
    const populated = add((one) => one.populated)
    if (populated < 2) return []
    // Dates and times only count among themselves: months over amounts and the days of a journal are no part of its sum.
    const others = add((one) => one.withoutDates?.count)
    const numbers = others || add((one) => one.numericCount)
    const sum = others ? add((one) => one.withoutDates?.sum) : add((one) => one.sum)
    const { row, column } = selection.active.value
    const isAlone = selection.range.value.end.row === row
    const isFigure = (one: CellRecord | undefined) =>
      typeof plainCellValue(one) === 'number' && (!others || !isDateFormat(one?.style?.numberFormat))
    const cell =
      (isAlone ? [row] : [row, row + 1]).map((at) => cellAt(sheet.value.cells, at, column)).find(isFigure) ??
      firstCell(sheet.value, selection.range.value, isFigure)
    const numberFormat = cell?.style?.numberFormat
    const text = (value: number) => formatCellValue(value, numberFormat, snapshot.value.workbook.locale)
    const item = (id: 'average' | 'count' | 'sum', value: string) => ({ id, label: t(`status.${id}`, { value }) })
    const figure = (id: 'average' | 'sum', value: number) => (/^#+$/.test(text(value)) ? [] : [item(id, text(value))])
    // Dates have a middle, but no sum.
    const hasSum = numbers > 0 && numberKind(numberFormat) !== 'date'
    return [
      ...(numbers ? figure('average', sum / numbers) : []),
      item('count', String(populated)),
      ...(hasSum ? figure('sum', sum) : []),
    ]
  })
  return computed(() => {
    const { value: message } = workbook.message
    return [
      { id: 'state', label: message || t('status.ready'), tone: message ? 'danger' : 'default' },
      { id: 'selection', label: selection.selection.value.range, tone: 'accent' },
      ...summary.value,
    ]
  })
}
