import type { WorkbookState } from '@/spreadsheet/session/model'
import { OpenWorkbook } from './open-workbook'

/**
 * The package of a workbook that was read from another kind of file. Equal workbooks give equal bytes; formulas keep
 * the results that the record has.
 */
export function packageOfWorkbook(state: WorkbookState): Uint8Array {
  const clock = { now: 0, localNow: 0, randomSeed: 0 }
  return OpenWorkbook.create(state, clock, { trustsResults: true }).save({ isDeterministic: true })
}

export { readRecords } from './package/delimited-text'
export { charactersFromFileWidth } from './package/read/sheet-settings'
export { colorOf, DEFAULT_INDEXED_COLORS, type Palette } from './styles/color'
export { digitWidthOf, toGridWidth } from './styles/digit-width'
export { builtInFormat } from './styles/number-format-codes'
export { CLASSIC_THEME, readTheme } from './styles/theme'
