import { computed, ref, shallowRef, watch, type ComputedRef, type Ref, type ShallowRef } from 'vue'
import { filtersOf, parseRangeAddress, type WorksheetState } from '../../session'
import { filterAreas } from '../commands/data-commands'
import { type GridSelection } from '../grid/grid-selection'
import { isInRange } from '../grid/sheet-areas'
import type { WorkbookBinding } from '../workbook-binding'
import type { FilterArea } from './filter-state'

/** Dialogs of the editor; one is open at a time. */
export type DataPanelId =
  | 'filter'
  | 'pasteSpecial'
  | 'numberFormat'
  | 'insertCells'
  | 'deleteCells'
  | 'moveCopySheet'
  | 'unhideSheets'
  | 'insertFunction'
  | 'createNames'
  | 'names'
  | 'formulaAudit'
  | 'sort'
  | 'removeDuplicates'
  | 'validation'
  | 'conditionalFormatting'
  | 'table'
  | 'whatIf'
  | 'chart'
  | 'drawing'
  | 'pivot'
  | 'pivotData'
  | 'hyperlink'
  | 'comments'
  | 'richText'
  | 'cellStyles'
  | 'theme'
  | 'pageLayout'
  | 'protection'
  | 'externalLinks'
  | 'connections'
  | 'locale'
  | 'accessibility'
  | 'statistics'

/** What there is to see in a workbook that is only read. */
const READABLE: readonly DataPanelId[] = [
  'names',
  'formulaAudit',
  'comments',
  'connections',
  'accessibility',
  'statistics',
  'pivotData',
]

export interface PanelSubject {
  /** The sheet, chart, drawing or pivot table that the panel is about; the selection says unless given. */
  readonly id?: string
  /** What a new object begins as, such as a chart type, or the part that the panel opens for. */
  readonly kind?: string
}

export interface FilterPopover {
  /** The header cell of the column. The popover stays with it while others change the sheet. */
  readonly header: string
  /** The header's button. */
  readonly anchor: HTMLElement
}

export interface FilterColumn {
  readonly area: FilterArea
  /** Counted from the first column of the area. */
  readonly column: number
}

/** What the button in a header cell filters, unless there is none. */
export function filterUnder(sheet: WorksheetState, header: string): FilterColumn | undefined {
  const { start: cell } = parseRangeAddress(header)
  for (const area of filterAreas(sheet)) {
    const { start, end } = parseRangeAddress(area.range)
    if (isInRange({ start, end: { ...end, row: start.row } }, cell)) return { area, column: cell.column - start.column }
  }
  return undefined
}

export interface DataPanels {
  readonly dataPanel: Ref<DataPanelId | undefined>
  readonly subject: ShallowRef<PanelSubject>
  /** The filter that is open under its header. */
  readonly filterPopover: ShallowRef<FilterPopover | undefined>
  readonly isOpen: ComputedRef<boolean>
  open(id: DataPanelId, subject?: PanelSubject): void
  close(): void
  /** For the selected column; false when no filter covers it. */
  openColumnFilter(): boolean
}

export function useDataPanels(
  { session, sheet, isEditable, onCellsMoved }: WorkbookBinding,
  selection: GridSelection,
): DataPanels {
  const dataPanel = ref<DataPanelId>()
  const subject = shallowRef<PanelSubject>({})
  const filterPopover = shallowRef<FilterPopover>()
  // What a panel shows belongs to its sheet.
  watch(
    () => sheet.value.id,
    () => {
      filterPopover.value = undefined
      if (dataPanel.value === 'filter') dataPanel.value = undefined
    },
  )
  onCellsMoved((follow) => {
    const { value: opened } = filterPopover
    const place = opened && follow({ sheetId: sheet.value.id, range: opened.header })
    if (place?.range !== opened?.header) filterPopover.value = place && opened && { ...opened, header: place.range }
  })
  watch(
    () => filterPopover.value !== undefined && !filterUnder(sheet.value, filterPopover.value.header),
    (isGone) => isGone && (filterPopover.value = undefined),
  )

  return {
    dataPanel,
    subject,
    filterPopover,
    isOpen: computed(() => dataPanel.value !== undefined || filterPopover.value !== undefined),
    open(id, about = {}) {
      if (!session.value || (!isEditable.value && !READABLE.includes(id))) return
      subject.value = about
      dataPanel.value = id
    },
    close() {
      dataPanel.value = undefined
      filterPopover.value = undefined
    },
    openColumnFilter() {
      const { column, row } = selection.range.value.start
      const isFiltered = filterAreas(sheet.value).some((area) => {
        const { start, end } = parseRangeAddress(area.range)
        return (
          column >= start.column &&
          column <= end.column &&
          (filtersOf(sheet.value).some((filter) => filter === area) || row === start.row)
        )
      })
      if (!isFiltered || !isEditable.value) return false
      dataPanel.value = 'filter'
      return true
    },
  }
}
