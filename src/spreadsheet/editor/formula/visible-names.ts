import type { WorkbookState } from '../../session'

/** The names that formulas on a sheet know. A sheet's own hides that of the workbook. */
export function visibleNames({ definedNames }: WorkbookState, sheetId: string): WorkbookState['definedNames'] {
  const own = new Set(
    definedNames.flatMap(({ name, scopeSheetId }) => (scopeSheetId === sheetId ? name.toLowerCase() : [])),
  )
  return definedNames.filter(
    ({ name, scopeSheetId }) => scopeSheetId === sheetId || (!scopeSheetId && !own.has(name.toLowerCase())),
  )
}
