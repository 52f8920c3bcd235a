import { DOCUMENT_SCOPE, normalizeScopes, parseScopeId, scopeId } from '@/core/collaboration'
import { type CellRange, columnIndexToName, filledRange, parseRangeAddress, type SpreadsheetAction } from '../session'

/** Larger areas are held as whole sheets. */
const MOST_ROWS = 100
/** Longer stretches of a row are held as the whole row. */
const MOST_COLUMNS = 12

/** Actions that only change the cells which they name. All others move cells, or concern a sheet as a whole. */
const ON_CELLS: ReadonlySet<string> = new Set([
  'cell.set',
  'cell.richText.set',
  'range.setCells',
  'range.clear',
  'range.copy',
  'range.fill',
  'range.sort',
  'range.format',
  'range.borders',
  'range.merge',
  'range.unmerge',
  'range.cellStyle.apply',
  'hyperlink.set',
  'note.set',
  'comment.add',
])

/** Actions on things that lie on a sheet and have names of their own. */
const ON_OBJECTS = /^(?:chart|drawing|comment)\./

const sheetScope = (sheet: string) => scopeId(['sheet', sheet])

/** Or all of them. Nobody else can change a cell while somebody holds it. */
export const isWholeSheet = (scope: string): boolean => {
  const [first, ...within] = parseScopeId(scope)
  return !first || (first.name === 'sheet' && within.length === 0)
}

const indexes = (start: number, end: number) => Array.from({ length: end - start + 1 }, (_, index) => start + index)

function cellScopes(sheet: string, { start, end }: CellRange): readonly string[] {
  if (end.row - start.row >= MOST_ROWS) return [sheetScope(sheet)]
  const rows = indexes(start.row, end.row)
  if (end.column - start.column >= MOST_COLUMNS) return rows.map((row) => scopeId(['sheet', sheet], ['row', row]))
  const columns = indexes(start.column, end.column).map(columnIndexToName)
  return rows.flatMap((row) => columns.map((column) => scopeId(['sheet', sheet], ['row', row], ['column', column])))
}

function scopesOf(action: SpreadsheetAction): readonly string[] {
  if (action.type === 'workbook.replace' && action.found) {
    return Object.entries(action.found).flatMap(([sheet, cells]) =>
      cells.length > MOST_ROWS
        ? [sheetScope(sheet)]
        : cells.flatMap((address) => cellScopes(sheet, parseRangeAddress(address))),
    )
  }
  const given = action as Readonly<Record<string, unknown>>
  const { type, sheet, address, range, targetSheet = sheet, targetRange } = given
  if (typeof targetSheet === 'string' && ON_CELLS.has(action.type)) {
    const area = targetRange ?? range ?? address
    if (typeof area === 'string') return cellScopes(targetSheet, filledRange(action, area))
  }
  if (typeof type === 'string' && ON_OBJECTS.test(type)) {
    const id = ['chart', 'drawing', 'comment'].map((name) => given[name]).find((one) => typeof one === 'string')
    if (id !== undefined) return [scopeId(['object', String(id)])]
  }
  const made = typeof given.sheetId === 'number' ? `sheet-${given.sheetId}` : undefined
  const sheets = [sheet, given.sourceSheet, given.targetSheet, made].filter((one) => typeof one === 'string')
  return sheets.length > 0 ? sheets.map(sheetScope) : [DOCUMENT_SCOPE]
}

/** The parts of a workbook that somebody has to hold who carries out these actions. */
export const actionScopes = (actions: readonly SpreadsheetAction[]): readonly string[] =>
  normalizeScopes(actions.flatMap(scopesOf))

/** The cells that actions copy from. Those that move cells hold whole sheets. */
export const copiedScopes = (actions: readonly SpreadsheetAction[]): readonly string[] =>
  actions.flatMap((action) => {
    if (action.type === 'range.copy') return cellScopes(action.sourceSheet, parseRangeAddress(action.sourceRange))
    return action.type === 'range.fill' ? cellScopes(action.sheet, parseRangeAddress(action.sourceRange)) : []
  })

/** Whether others may name what these make or call anew, such as charts, comments and sheets. */
export const makesNames = (actions: readonly SpreadsheetAction[]): boolean =>
  actions.some(({ type }) => !ON_CELLS.has(type) || type === 'comment.add')
