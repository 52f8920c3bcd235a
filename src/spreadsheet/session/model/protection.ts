import { type CellPosition, parseRangeAddress, rangesIntersect } from './address'
import type { CellStyle } from './cell-style'
import type { SheetProtection, WorkbookProtection, WorksheetState } from './workbook-state'

/** What a sheet's protection may forbid as a whole, whichever cells are locked. */
export type ProtectedFeature = Exclude<keyof SheetProtection, 'enabled' | 'hash'>

const FREE_BY_DEFAULT: readonly ProtectedFeature[] = [
  'objects',
  'scenarios',
  'selectLockedCells',
  'selectUnlockedCells',
]

export const isForbidden = (protection: SheetProtection | undefined, feature: ProtectedFeature): boolean =>
  protection?.enabled === true && (protection[feature] ?? !FREE_BY_DEFAULT.includes(feature))

/** Whether sheets have to stay as many, in their order and with their names. */
export const isStructureLocked = (protection: WorkbookProtection | undefined): boolean =>
  protection?.enabled === true && protection.lockStructure !== false

/** Whether the sheet's protection, where there is one, keeps a cell of this style as it is. */
export const isLockedAt = (
  { openAreas }: Pick<WorksheetState, 'openAreas'>,
  style: CellStyle | undefined,
  cell: CellPosition,
): boolean =>
  style?.protection?.locked !== false &&
  !openAreas?.some((area) => rangesIntersect(parseRangeAddress(area), { start: cell, end: cell }))
