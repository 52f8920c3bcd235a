import { formatCellAddress, parseRangeAddress, type WorkbookSelection } from '../model'
import type { XlsxKernelSession } from '../session'
import type { CellEditability, WorkbookSummary } from '../workbook-model'

/** Workbooks, or data tables that are only read. */
export type SpreadsheetAiFormat = 'xlsx' | 'jmp'

/** Where a workbook stands: what `context.get` answers. */
export interface SpreadsheetAiContext extends WorkbookSummary {
  readonly version: 2
  readonly format: SpreadsheetAiFormat
  readonly editorKind: SpreadsheetAiFormat
  readonly access: 'read' | 'readWrite'
  readonly revision: number
  readonly selection: WorkbookSelection
  readonly history: { readonly canUndo: boolean; readonly canRedo: boolean }
  /** Whether the selection's first cell may be written. */
  readonly activeCellEditability: CellEditability
}

export function buildSpreadsheetAiContext(
  session: XlsxKernelSession,
  isReadOnly: boolean,
  format: SpreadsheetAiFormat = 'xlsx',
): SpreadsheetAiContext {
  const { revision, selection, history } = session.getSnapshot()
  const model = session.view
  const cell = formatCellAddress(parseRangeAddress(selection.range).start)
  const editability = model.getCellEditability(selection.sheetId, cell)
  return {
    version: 2,
    format,
    editorKind: format,
    access: isReadOnly ? 'read' : 'readWrite',
    revision,
    ...model.getAiSummary(),
    selection,
    history,
    activeCellEditability: isReadOnly ? { ...editability, writable: false, reason: 'documentReadOnly' } : editability,
  }
}
