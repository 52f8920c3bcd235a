import { computed, ref, type ComputedRef, type Ref } from 'vue'
import {
  cellAt,
  type CellRange,
  columnIndexToName,
  formatRangeAddress,
  parseRangeAddress,
  plainCellValue,
} from '../../../session'
import { type DataList, findDataRegion, looksLikeHeader } from '../../commands/data-commands'
import type { WorkbookEditor } from '../../editor-context'
import { useFollowedCells } from '../followed-cells'

/** The cells that a panel works on: the data around the selection, until somebody types another range. */
export interface DataRange {
  readonly text: Ref<string>
  /** Nothing while the text is no range. */
  readonly range: ComputedRef<CellRange | undefined>
  readonly hasHeader: Ref<boolean>
  /** By header where there is one, else by letter. */
  readonly columns: ComputedRef<readonly { readonly value: number; readonly label: string }[]>
}

export function readRange(text: string): CellRange | undefined {
  try {
    return parseRangeAddress(text.trim().replaceAll('$', ''))
  } catch {
    return undefined
  }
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
  const range = computed(() => readRange(text.value))
  return {
    text,
    range,
    hasHeader,
    columns: computed(() => {
      if (!range.value) return []
      const { start, end } = range.value
      const { cells } = workbook.sheet.value
      return Array.from({ length: end.column - start.column + 1 }, (_, value) => {
        const column = start.column + value
        const header = hasHeader.value ? plainCellValue(cellAt(cells, start.row, column)) : null
        return { value, label: String(header ?? '').trim() || columnIndexToName(column) }
      })
    }),
  }
}
