import { computed, ref, watch, type ComputedRef, type Ref } from 'vue'
import { formatCellValue } from '@/text/numbers'
import {
  type CellEditability,
  type CellInput,
  type CellPosition,
  type DataValidation,
  parseRangeAddress,
  type WorkbookState,
  type WorksheetState,
} from '../../../session'
import type { WorkbookBinding } from '../../workbook-binding'
import { type GridSelection } from '../grid-selection'
import { isInRange } from '../sheet-areas'
import { cellForTyping, typedContent } from './cell-entries'

/** The rule for input into the active cell, and the entries that it offers. */
export interface CellChoices {
  readonly rule: ComputedRef<DataValidation | undefined>
  /** Whether there is a list to choose from. */
  readonly hasList: ComputedRef<boolean>
  readonly isOpen: Ref<boolean>
  /** Read when the list opens: its cells may be anywhere. */
  readonly entries: ComputedRef<readonly CellChoice[]>
  /** False when the cell has no list. */
  open(): boolean
  choose(choice: CellChoice): void
}

export interface CellChoice {
  readonly text: string
  readonly content: CellInput
}

const MOST_ENTRIES = 1000

/** The rule for input into a cell. */
export const ruleAt = ({ dataValidations }: WorksheetState, cell: CellPosition): DataValidation | undefined =>
  dataValidations.find(({ ranges }) => ranges.some((range) => isInRange(parseRangeAddress(range), cell)))

/**
 * What a cell's list offers. Numbers and dates look as in the cells that it comes from where the cell has no format of its
 * own; words of the rule itself mean what they would if they were typed.
 */
export function choicesAt(
  state: WorkbookState,
  sheet: WorksheetState,
  at: CellPosition,
  { options = [], optionFormat, validation }: CellEditability,
): CellChoice[] {
  const cell = cellForTyping(state, sheet, at)
  const { numberFormat = 'General' } = cell.style ?? {}
  const isPlain = /^general$/i.test(numberFormat)
  const isTyped = validation?.formula1?.startsWith('"') === true
  return options
    .filter((value) => value !== null && value !== '')
    .slice(0, MOST_ENTRIES)
    .map((value) => {
      if (typeof value === 'string' && isTyped)
        return { text: value, content: typedContent(state, sheet, at, cell, value) }
      const isLikeSource = typeof value === 'number' && isPlain && optionFormat !== undefined
      return {
        text: formatCellValue(value, isLikeSource ? optionFormat : numberFormat, state.locale),
        content: { value, ...(isLikeSource ? { style: { numberFormat: optionFormat } } : {}) },
      }
    })
}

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
      const editability = workbook.session.value!.view.getCellEditability(sheet.value.id, address)
      return choicesAt(workbook.snapshot.value.workbook, sheet.value, selection.active.value, editability)
    }),
    open() {
      if (hasList.value) isOpen.value = true
      return hasList.value
    },
    choose({ content }) {
      const { value: address } = selection.activeAddress
      workbook.apply([{ type: 'cell.set', sheet: sheet.value.id, address, cell: content }])
    },
  }
}
