export {
  type CellPosition,
  type CellRange,
  columnIndexToName,
  columnNameToIndex,
  formatCellAddress,
  formatRangeAddress,
  parseCellAddress,
  parseRangeAddress,
  rangeOf,
  rangesIntersect,
} from './address'
export { type CellHyperlink, type CellRecord, type CellValue, plainCellValue, type TextRun } from './cell'
export { parseCellInputText } from './cell-input-text'
export * from './cell-style'
export { isSpreadsheetErrorValue, SPREADSHEET_ERROR_VALUES, type SpreadsheetErrorValue } from './error-values'
export { type FunctionArgument, type FunctionCategory, type FunctionEntry, functionSignature } from './function-catalog'
export { nextModelId } from './model-id'
export {
  BLOCK_ROWS,
  cellAt,
  type CellBlock,
  cellBlocksOf,
  type CellPatch,
  cellsIn,
  countCells,
  createSheetCells,
  patchSheetCells,
  type PlacedCell,
  type SheetCells,
} from './sheet-cells'
export type * from './sheet-objects'
export * from './workbook-state'
