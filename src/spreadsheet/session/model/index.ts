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
export {
  type FunctionArgument,
  type FunctionCategory,
  type FunctionEntry,
  functionCatalog,
  functionSignature,
} from './function-catalog'
export { filledRange } from './filled-range'
export * from './format-values'
export { iconSymbol, iconSymbols } from './icon-sets'
export { isLineShape } from './line-shapes'
export { roomAroundWords } from './shape-words'
export { nextModelId } from './model-id'
export { fromBack, isChart, type SheetObject } from './object-layers'
export {
  BLOCK_ROWS,
  cellAt,
  type CellBlock,
  cellBlocksOf,
  type CellPatch,
  cellsIn,
  countCells,
  createCellPatch,
  createSheetCells,
  patchSheetCells,
  type PlacedCell,
  type SheetCells,
  usedRangeOf,
} from './sheet-cells'
export type * from './sheet-objects'
export { accentOf, lighter, type TableLook, tableLooks, textColorOn, withTableLook } from './table-looks'
export { TOTALS_FUNCTIONS, type TotalsFunction } from './table-totals'
export { isMadeChart, newSheetChart, newSheetChartMarkup, secondAxisOf, sheetSeries } from './sheet-chart'
export { sheetPrefixText } from './sheet-prefix'
export { formatRuns, sliceRuns, typeIntoRuns, withWholeFonts } from './text-runs'
export * from './protection'
export * from './workbook-state'
export type { CellInput, PivotInput } from './actions/records'
export type { CopiedSheet } from './actions/sheets'
export {
  type SpreadsheetAction,
  type SpreadsheetActionOf,
  spreadsheetActionSchemas,
  type SpreadsheetActionType,
  spreadsheetActionTypes,
  spreadsheetWriteDescriptors,
  validateSpreadsheetAction,
  type WriteDescriptor,
} from './actions/table'
export { validateSchemaValue } from './schema-value'
export {
  columnWidthFor,
  estimateAutoColumnWidth,
  estimateAutoRowHeights,
  estimateCellTextHeight,
  estimateCellTextWidth,
  estimateTextWidth,
  RowHeightEstimate,
} from './autofit'
export { columnPixels, columnPixelsOf, DEFAULT_COLUMN_PIXELS, DEFAULT_ROW_PIXELS, rowPixels } from './sheet-sizes'
export {
  type DateInput,
  type DateInputOptions,
  isPercentage,
  hundredth,
  type NumberInputOptions,
  numberWriter,
  parseDateInput,
  plainDate,
  parseTimeInput,
  recognizeDateTimeInput,
  type RecognizedInput,
  recognizeNumberInput,
  recognizeWholeDate,
  withOwnGroups,
  type TimeInput,
} from './typed-input'
export type { TransactionEffect, TransactionResult } from './transaction-result'
export {
  bareTime,
  foreignRegion,
  MOST_DIGITS,
  regionalValue,
  shortDate,
  wholeNegative,
  wholeWithBlanks,
  type WrittenRegion,
  writtenRegion,
} from './written-region'
