import { formatCellAddress, formatRangeAddress, parseRangeAddress, usedRangeOf, type WorkbookSelection } from '../model'
import type { XlsxKernelSession } from '../session'
import type { CellEditability, WorkbookSummary } from '../workbook-model'

/** Workbooks, or data tables that are only read. */
export type SpreadsheetAiFormat = 'xlsx' | 'jmp'

/** Where a workbook stands: what `context.get` answers. */
export interface SpreadsheetAiContext extends WorkbookSummary {
  /** The used range is what `sheet.get` names, too: null where no cell has content or a format. */
  readonly sheets: readonly (WorkbookSummary['sheets'][number] & { readonly usedRange: string | null })[]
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
  const summary = model.getAiSummary()
  const sheets = summary.sheets.map((sheet) => {
    const used = usedRangeOf(model.sheet(sheet.id).cells)
    return { ...sheet, usedRange: used ? formatRangeAddress(used) : null }
  })
  return {
    version: 2,
    format,
    editorKind: format,
    access: isReadOnly ? 'read' : 'readWrite',
    revision,
    ...summary,
    sheets,
    selection,
    history,
    activeCellEditability: isReadOnly ? { ...editability, writable: false, reason: 'documentReadOnly' } : editability,
  }
}
