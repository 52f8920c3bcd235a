import { shallowRef, type ShallowRef } from 'vue'
import type { DocumentFrameState } from '@/ui/document'
import { createSpreadsheetAi, parseRangeAddress, type SpreadsheetAi, type SpreadsheetAiOptions } from '../session'
import type { GridSelection } from './grid/grid-selection'
import type { GridView } from './grid/grid-view'
import type { WorkbookBinding } from './workbook-binding'

interface CellPlace {
  readonly sheetId?: string
  readonly sheet?: string
  readonly range?: string
  readonly address?: string
}

export interface WorkbookAi {
  readonly api: Readonly<ShallowRef<SpreadsheetAi | undefined>>
  /** For the workbook that was just opened. */
  open(options: Omit<SpreadsheetAiOptions, 'isReadOnly' | 'reveal'>): void
  close(): void
}

/** The commands by which connected applications work on the open workbook. */
export function useWorkbookAi(
  workbook: WorkbookBinding,
  selection: () => GridSelection,
  view: () => GridView,
  options: {
    readonly showReads: DocumentFrameState['showReads']
  },
): WorkbookAi {
  const api = shallowRef<SpreadsheetAi>()
  function reveal({ sheetId, range, highlight }: Parameters<NonNullable<SpreadsheetAiOptions['reveal']>>[0]) {
    if (highlight || sheetId !== workbook.sheet.value.id) selection().focusRange(range, sheetId)
    else view().scrollTo(parseRangeAddress(range.replaceAll('$', '')).start)
  }

  function follow(place: CellPlace) {
    const range = place.range ?? place.address
    const sheet = workbook.session.value?.view.getWorksheet(place.sheetId ?? place.sheet)
    if (range && sheet) reveal({ sheetId: sheet.id, range, highlight: false })
  }

  return {
    api,
    open(given) {
      api.value?.close()
      const made = createSpreadsheetAi(workbook.session.value!, {
        ...given,
        isReadOnly: () => !workbook.isEditable.value,
        reveal,
      })
      options.showReads(made, follow)
      api.value = made
    },
    close: () => api.value?.close(),
  }
}
