export { displayText, formatScalar } from './display'
export {
  type Area,
  bandsOf,
  contains,
  encloses,
  intersection,
  LAST_COLUMN,
  LAST_ROW,
  WHOLE_SHEET,
  withoutArea,
} from './area'
export { arrayAt, lastArray, putArray } from './arrays'
export {
  changedAreas,
  changedBytes,
  changedCells,
  hasSameFormulaCells,
  hasSameFrame,
  hasSameSource,
  isSameCell,
  isSameContent,
  removedTexts,
} from './compare'
export { DirtyCells, type SheetArea } from './dirty'
export type { CellExtras, CellNote } from './extras'
export { type Formula, type FormulaKind, FormulaTable } from './formulas'
export { CellGrid, hasContentIn, isPopulatedIn, pageValue, type RowBlock, rowOfFirstNumber } from './grid'
export { BOOLEAN, type CellKind, type CellPage, EMPTY, ERROR, NUMBER, OWN_TEXT, PAGE_ROWS, TEXT } from './page'
export { PivotSource } from './pivot-source'
export { type ColumnFormat, type RowFormat, RowFormatTable } from './rows-columns'
export {
  type ArrayArea,
  DEFAULT_SETTINGS,
  isFreeColumn,
  type Sheet,
  type KeptList,
  type SheetSettings,
  type SheetTable,
  type TableColumnRecord,
} from './sheet'
export { TextTable } from './texts'
export { CellError, type Scalar } from './value'
export { type Clock, type NameRecord, Workbook, type WorkbookContent } from './workbook'
export { StyleTable, styleKey } from './styles'
export { arrangeRows, EMPTIED, mapColumns, mapRows, type RowStretch } from './remap'
export { once } from './once'
