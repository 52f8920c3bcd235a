import { computed, ref, watch, type ComputedRef, type Ref } from 'vue'
import { formatCellValue } from '@/text/numbers'
import {
  type CellPosition,
  type CellValue,
  type DataValidation,
  parseRangeAddress,
  type WorksheetState,
} from '../../../session'
import type { WorkbookBinding } from '../../workbook-binding'
import { type GridSelection, isInRange } from '../grid-selection'

/** The rule for input into the active cell, and the entries that it offers. */
export interface CellChoices {
  readonly rule: ComputedRef<DataValidation | undefined>
  /** Whether there is a list to choose from. */
  readonly hasList: ComputedRef<boolean>
  readonly isOpen: Ref<boolean>
  /** Read when the list opens: its cells may be anywhere. */
  readonly entries: ComputedRef<readonly { readonly value: CellValue; readonly text: string }[]>
  /** False when the cell has no list. */
  open(): boolean
  choose(value: CellValue): void
}

const MOST_ENTRIES = 1000

/** The rule for input into a cell. */
export const ruleAt = ({ dataValidations }: WorksheetState, cell: CellPosition): DataValidation | undefined =>
  dataValidations.find(({ ranges }) => ranges.some((range) => isInRange(parseRangeAddress(range), cell)))

export function useCellChoices(workbook: WorkbookBinding, selection: GridSelection): CellChoices {
  const { sheet } = workbook
  const isOpen = ref(false)
  const rule = computed(() => ruleAt(sheet.value, selection.active.value))
  const hasList = computed(
    () => rule.value?.type === 'list' && rule.value.showDropDown !== false && workbook.isEditable.value,
  )
  watch(selection.activeAddress, () => (isOpen.value = false))

  return {
    rule,
    hasList,
    isOpen,
    entries: computed(() => {
      if (!isOpen.value || !hasList.value) return []
      const { value: address } = selection.activeAddress
      const options = workbook.session.value!.view.getDataValidationOptions(sheet.value.id, address)
      const { numberFormat } = selection.activeCell.value.style ?? {}
      const { locale } = workbook.snapshot.value.workbook
      return options
        .filter((value) => value !== null && value !== '')
        .slice(0, MOST_ENTRIES)
        .map((value) => ({ value, text: formatCellValue(value, numberFormat, locale) }))
    }),
    open() {
      if (hasList.value) isOpen.value = true
      return hasList.value
    },
    choose(value) {
      const { value: address } = selection.activeAddress
      workbook.apply([{ type: 'cell.set', sheet: sheet.value.id, address, cell: { value } }])
    },
  }
}
