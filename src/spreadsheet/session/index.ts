export * from './model'
export {
  mapXlsxKernelError,
  type RevisionConflict,
  revisionConflictOf,
  SpreadsheetActionExecutionError,
  SpreadsheetAiError,
  SpreadsheetRevisionConflictError,
} from './errors'
export {
  type DelimitedOptions,
  type FollowCells,
  type ProgressOptions,
  type WorkbookChange,
  type WorkbookSnapshot,
  XlsxKernelSession,
} from './session'
export type { ApplyOptions, SpreadsheetTransaction } from './transaction'
export type { CollaborationBatch, CollaborationHook } from './collaboration'
export {
  type CellEditability,
  type CircularReference,
  type DuplicateRows,
  type FindOptions,
  type FindPage,
  type FormulaDetails,
  type FormulaErrorPage,
  type FormulaTrace,
  type FoundCell,
  type InspectedCell,
  type PivotDrillDown,
  type PivotItem,
  type PivotTableData,
  type RangeDescription,
  type SheetReference,
  WorkbookModel,
} from './workbook-model'
export { type Axis, type OutlineGroup, outlineGroupsOf } from './outline-groups'
export { headingOf, type PivotSuggestion, suggestPivotTable } from './pivot-suggestion'
export { drawingAssets, referencedDrawingAssets } from './drawing-assets'
export { createXlsxExportConverter, CSV_TO_XLSX_CONVERTER, TSV_TO_XLSX_CONVERTER } from './converters'
export { XLSM_MIME_TYPE, XLSX_MIME_TYPE } from './file-kinds'
export { isJmpTable, JMP_MIME_TYPE, JMP_TO_XLSX_CONVERTER, XLS_TO_XLSX_CONVERTER } from './older-files'
export {
  openDelimitedWorkbookSession,
  openWorkbookSession,
  openWorkbookSessionFromState,
  openWorkbookSource,
  readersRegion,
  type OpenWorkbookOptions,
  type WorkbookSource,
} from './opening'
export {
  createJmpArtifactPlugin,
  createWorkbookArtifact,
  createXlsxArtifactPlugin,
  JMP_FORMAT,
  workbookMimeType,
  XLSX_FORMAT,
} from './format'
export { createSpreadsheetAi, type SpreadsheetAi, type SpreadsheetAiOptions } from './ai'
