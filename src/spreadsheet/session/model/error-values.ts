/** Results of formulas that failed, as cells hold and show them. */
export const SPREADSHEET_ERROR_VALUES = [
  '#NULL!',
  '#DIV/0!',
  '#VALUE!',
  '#REF!',
  '#NAME?',
  '#N/A',
  '#NUM!',
  '#SPILL!',
  '#CALC!',
  '#CYCLE!',
] as const

export type SpreadsheetErrorValue = (typeof SPREADSHEET_ERROR_VALUES)[number]

const errorValues: ReadonlySet<unknown> = new Set(SPREADSHEET_ERROR_VALUES)

export function isSpreadsheetErrorValue(value: unknown): value is SpreadsheetErrorValue {
  return errorValues.has(value)
}
