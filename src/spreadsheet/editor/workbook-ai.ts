/*
 * Makes the command interface for the session that the binding holds and publishes it in a shallow
 * ref. `open` closes the interface made before, builds another from the session and the ports,
 * hands it to `showReads` together with `follow`, and publishes it last. Both `follow` and the
 * interface's own reveals end in `reveal`, which selects a range or just scrolls to it. A session
 * must be bound before `open` is called.
 */
import { shallowRef, type ShallowRef } from 'vue'
import { aiResourceOptions, type DocumentFrameState, type DocumentProps, unlessSomebodyTypes } from '@/ui/document'
import { createSpreadsheetAi, parseRangeAddress, type SpreadsheetAi, type SpreadsheetAiOptions } from '../session'
import type { GridClipboard } from './clipboard/grid-clipboard'
import { createWorkbookTransferAdapter } from './clipboard/transfer-adapter'
import type { GridSelection } from './grid/grid-selection'
import type { GridView } from './grid/grid-view'
import { fittedColumns } from './grid/headers/fitted-columns'
import type { CellEditing } from './grid/typing/cell-editing'
import type { WorkbookBinding } from './workbook-binding'

/**
 * Nothing here is required: `follow` does nothing for a place that names no cells or whose sheet
 * isn't found.
 */
interface CellPlace {
  readonly sheetId?: string
  readonly sheet?: string
  readonly range?: string
  readonly address?: string
}

export interface WorkbookAi {
  readonly api: Readonly<ShallowRef<SpreadsheetAi | undefined>>
  /** For the workbook that was just opened. */
  open(): void
  close(): void
}

/** The commands by which connected applications work on the open workbook. */
export function useWorkbookAi(
  workbook: WorkbookBinding,
  ports: {
    readonly props: Readonly<DocumentProps>
    /**
     * The transfer adapter gets the selection and clipboard of the moment of `open`, while
     * `editing` is asked for again at each call.
     */
    readonly selection: () => GridSelection
    readonly view: () => GridView
    readonly clipboard: () => GridClipboard
    readonly editing: () => CellEditing
    /** Whether somebody writes a comment on the active cell, or its note. */
    readonly isAnnotating: () => boolean
    readonly showReads: DocumentFrameState['showReads']
  },
): WorkbookAi {
  const { selection, view } = ports
  const api = shallowRef<SpreadsheetAi>()
  function reveal({ sheetId, range, highlight }: Parameters<NonNullable<SpreadsheetAiOptions['reveal']>>[0]) {
    // Scrolling takes a position without a sheet, so a place on another sheet is selected even
    // when no highlight is wanted. On the active sheet, `$B$2:$C$4` loses its dollar signs and the
    // view goes to B2, with the selection left alone.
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
    open() {
      api.value?.close()
      const { aiContentTransfer: store, currentUser } = ports.props
      const made = createSpreadsheetAi(workbook.session.value!, {
        ...(currentUser?.id ? { actor: { ...currentUser, id: currentUser.id } } : {}),
        resourceOptions: aiResourceOptions(ports.props),
        ...(store && {
          transfer: {
            store,
            adapter: createWorkbookTransferAdapter(
              workbook,
              selection(),
              ports.clipboard(),
              () => ports.editing().cell.value !== undefined,
            ),
          },
        }),
        isReadOnly: () => !workbook.isEditable.value,
        // A cell whose comment or note is being written counts as typed in, too. With C5 active
        // that gives the active sheet's id with row 4 and column 2, counted from 0.
        typedCell: () =>
          ports.editing().typedCell() ??
          (ports.isAnnotating()
            ? { sheet: workbook.sheet.value.id, ...parseRangeAddress(selection().activeAddress.value).start }
            : undefined),
        filledColumns: () => selection().filledColumns(),
        fittedColumns: (sheet, columns) => fittedColumns(workbook.session.value!, sheet, columns),
        reveal: unlessSomebodyTypes(reveal),
      })
      ports.showReads(made, follow)
      api.value = made
    },
    close: () => api.value?.close(),
  }
}
