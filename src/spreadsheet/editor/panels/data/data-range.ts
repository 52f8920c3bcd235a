import { computed, ref, type ComputedRef, type Ref } from 'vue'
import {
  cellAt,
  type CellRange,
  columnIndexToName,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
  type WorksheetState,
} from '../../../session'
import { type DataList, findDataRegion, looksLikeHeader } from '../../commands/data-commands'
import type { WorkbookEditor } from '../../editor-context'
import { WHOLE_SHEET } from '../../workbook-binding'
import { useFollowedCells } from '../followed-cells'

/** The cells that a panel works on: the data around the selection, until somebody types another range. */
export interface DataRange {
  readonly text: Ref<string>
  /** Nothing while the text is no range. */
  readonly range: ComputedRef<CellRange | undefined>
  readonly hasHeader: Ref<boolean>
  /** Columns of the sheet, by header where there is one, else by letter. */
  readonly columns: ComputedRef<readonly { readonly value: number; readonly label: string }[]>
  /** Takes what somebody types, which may begin with a heading or not. */
  type(text: string): void
}

export function readRange(text: string): CellRange | undefined {
  try {
    return parseRangeAddress(text.trim().replaceAll('$', ''))
  } catch {
    return undefined
  }
}

/** The cells of a list as people write them: whole columns end with what stands in them. */
export function readDataRange(sheet: WorksheetState, text: string): CellRange | undefined {
  const areRows = /^\s*\$?\d/.test(text)
  const range = areRows ? undefined : readRange(text)
  return range?.end.row === WHOLE_SHEET.rowCount - 1 ? findDataRegion(sheet, range) : range
}

/** The column of a range that is next to the active cell. */
export function activeColumn({ range }: DataRange, { selection }: Pick<WorkbookEditor, 'selection'>): number {
  const { column } = selection.active.value
  return range.value ? Math.max(range.value.start.column, Math.min(column, range.value.end.column)) : column
}

export function useDataRange(
  { workbook, selection }: Pick<WorkbookEditor, 'workbook' | 'selection'>,
  /** What it begins with; the data around the selection unless given. */
  initial: CellRange | DataList = findDataRegion(workbook.sheet.value, selection.range.value),
): DataRange {
  const list =
    'range' in initial ? initial : { range: initial, hasHeader: looksLikeHeader(workbook.sheet.value, initial) }
  const text = ref(formatRangeAddress(list.range))
  useFollowedCells(workbook, text)
  const hasHeader = ref(list.hasHeader)
  const range = computed(() => readDataRange(workbook.sheet.value, text.value))
  return {
    text,
    range,
    hasHeader,
    type(typed) {
      if (typed === text.value) return
      text.value = typed
      if (range.value) hasHeader.value = looksLikeHeader(workbook.sheet.value, range.value)
    },
    columns: computed(() => {
      if (!range.value) return []
      const { start, end } = range.value
      const { cells } = workbook.sheet.value
      return Array.from({ length: end.column - start.column + 1 }, (_, index) => {
        const value = start.column + index
        const header = hasHeader.value ? plainCellValue(cellAt(cells, start.row, value)) : null
        return { value, label: String(header ?? '').trim() || columnIndexToName(value) }
      })
    }),
  }
}
