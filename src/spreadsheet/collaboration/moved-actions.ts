import { parseScopeId, scopeId } from '@/core/collaboration'
import { isEqual } from '@/schema'
import {
  cellAt,
  cellsIn,
  type CellInput,
  type CellPosition,
  type CellRange,
  columnIndexToName,
  filledRange,
  type FollowCells,
  formatRangeAddress,
  MOST_NEW_COLUMNS,
  MOST_SORTED_ROWS,
  parseRangeAddress,
  rangesIntersect,
  sheetPrefixText,
  type SpreadsheetAction,
  type WorkbookState,
} from '../session'
import { isAmongSorted, moveFormulaText, sortedBy, withCorners } from '../editor/formula/move-references'
import { splitReference, splitReferences, tokenizeFormula } from '../editor/formula/tokens'
import { actionScopes } from './action-scopes'

/*
 * Cells are named by their places. Rows and columns that somebody inserts or deletes take nothing away from what others
 * do in the same sheet meanwhile: their changes go to where the cells are now.
 */

type Fields = Readonly<Record<string, unknown>>

const MOST_ROWS = 100

interface StretchAction {
  readonly type: string
  readonly sheet: string
  readonly index?: number
  readonly count?: number
  /** Where rows or columns are moved to. */
  readonly destination?: number
}

const isInsertion = ({ type }: { readonly type: string }) => type === 'row.insert' || type === 'column.insert'
const isDeletion = ({ type }: { readonly type: string }) => type === 'row.delete' || type === 'column.delete'
/** All cells keep what they hold, but may stand elsewhere afterwards. */
const MOVES_CELLS = /^(?:row|column)\.|^range\.(?:insert|delete)Cells$/
/** Whole rows and columns that come or get another look, while all cells keep what they hold. */
const LEAVES_CELLS = /^(?:row|column)\.(?!delete$|move$)/
/** What lies on sheets beside the cells, what is worked out from whatever they hold, and how sheets and workbooks look. */
const BESIDE_CELLS =
  /^(?:chart|drawing|conditionalFormatting|dataValidation|filter|page|pageBreaks|headerFooter|print|name|cellStyle|table|pivot|slicer|protection|workbook|locale|calculation|externalLink)\.|^sheet\.(?!add$|delete$)|^whatIf\.scenario\.(?:create|delete)$|^solver\.model\./
/** How cells look: it goes together with whatever others do there. */
const LOOKS = /^range\.(?:format|borders|cellStyle\.apply)$/
const ONLY_LOOKS = /^range\.(?:merge|format|borders|cellStyle\.apply)$|^(?:row|column)\.(?:height|width|autofit)/

type Look = Extract<SpreadsheetAction, { readonly type: 'range.format' | 'range.borders' | 'range.cellStyle.apply' }>

const isLook = (action: SpreadsheetAction): action is Look => LOOKS.test(action.type)

/** The cells that get another look, where each row can be found again after somebody has sorted them. */
function rowsLooked({ range }: Look): CellRange | undefined {
  if (range.includes(',')) return undefined
  const area = parseRangeAddress(range)
  return area.end.row - area.start.row < MOST_ROWS ? area : undefined
}

/** What is said about cells beside what stands in them. */
const NOTES: ReadonlySet<string> = new Set(['note.set', 'hyperlink.set', 'comment.add'])

/**
 * An action that concerns the same cells and no others. Cut ones take along what others write in them, and stay out of the
 * way of all but those who write where they come to: as a copy does.
 */
function onCells(action: SpreadsheetAction): SpreadsheetAction {
  if (action.type === 'range.move') {
    const { sourceSheet, sourceRange, targetSheet, targetAddress: targetRange } = action
    return { type: 'range.copy', sourceSheet, sourceRange, targetSheet, targetRange }
  }
  if (action.type !== 'range.deleteCells' && action.type !== 'range.removeDuplicates') return action
  const { sheet, range } = action
  return { type: 'range.clear', sheet, range, applyTo: 'all' }
}

/** What analyses write, as actions that name the cells. */
function cellsWritten(action: SpreadsheetAction, workbook: () => WorkbookState): readonly SpreadsheetAction[] {
  const clear = (sheet: string, range: string): SpreadsheetAction => ({
    type: 'range.clear',
    sheet,
    range,
    applyTo: 'all',
  })
  if (action.type === 'whatIf.goalSeek') return [clear(action.options.sheet, action.options.changingCell)]
  if (action.type === 'whatIf.dataTable.create') {
    const { sheet, destination, rowValues = [], columnValues = [] } = action.options
    const { start } = parseRangeAddress(destination)
    const end = {
      row: start.row + Math.max(1, columnValues.length),
      column: start.column + Math.max(1, rowValues.length),
    }
    return [clear(sheet, formatRangeAddress({ start, end }))]
  }
  if (action.type === 'whatIf.scenario.apply') {
    const { scenarios = [] } = workbook().worksheets.find(({ id }) => id === action.sheet) ?? {}
    const scenario = scenarios.find(({ id, name }) => id === action.scenario || name === action.scenario)
    if (scenario) return Object.keys(scenario.values).map((address) => clear(action.sheet, address))
  }
  if (action.type === 'solver.solve') {
    const model = workbook().solverModels?.find(({ id, name }) => id === action.model || name === action.model)
    if (model) return Object.keys(action.solution ?? {}).map((address) => clear(model.sheet, address))
  }
  return [action]
}

/** Things that lie beside others, as many as people like to add at once. */
const ADDS =
  /^(?:chart|pivot|pivot\.chart|slicer|table)\.create$|^drawing\.(?:image|shape)\.add$|^conditionalFormatting\.add$|^sheet\.duplicate$/

/** Parts that people change each for itself: somebody names a sheet while others freeze its first row or title a chart. */
function partsBesideCells(action: SpreadsheetAction): readonly string[] {
  const { type } = action
  const kind = type.split('.')[0]!
  if (type === 'chart.update' || type === 'drawing.update') return Object.keys(action.patch)
  if (type === 'name.define')
    return [action.name, action.previousName ?? action.name].map((name) => `name ${name.toLowerCase()}`)
  if (type === 'name.delete') return [`name ${action.name.toLowerCase()}`]
  if (type === 'dataValidation.set') return [`${kind} ${action.ranges.join(' ')}`]
  return [kind === 'sheet' ? type : kind]
}

function besideCells(action: SpreadsheetAction): readonly string[] {
  const scopes = actionScopes([action])
  // With all that is in it.
  if (action.type === 'chart.delete' || action.type === 'drawing.delete') return scopes
  const parts = partsBesideCells(action).map((part) => `beside-cells:${encodeURIComponent(part)}`)
  return scopes.flatMap((scope) => parts.map((part) => `${scope}/${part}`))
}

/** The same cells under a name of their own within the sheet. */
function cellsFor(name: 'notes' | 'order', action: SpreadsheetAction): readonly string[] {
  return actionScopes([action]).map((scope) => {
    const [sheet, ...cells] = parseScopeId(scope).map(({ name: part, key }) => [part, key] as const)
    return scopeId(...(sheet ? [sheet] : []), [name], ...cells)
  })
}

/** Cells of several rows stay together, so that nobody may have sorted these, unless each is known by itself. */
function neededOrder(action: SpreadsheetAction): readonly string[] {
  if (action.type === 'range.setCells' && action.cells.length <= MOST_ROWS && hasEachCell(action)) return []
  if (action.type === 'range.copy' && hasOwnRows(action)) return []
  const cells = onCells(action)
  const isOfOneRow = actionScopes([cells]).every((scope, _, [first]) => {
    const [row, firstRow] = [scope, first!].map((one) => parseScopeId(one)[1])
    return row?.name === 'row' && row.key === firstRow?.key
  })
  return isOfOneRow ? [] : cellsFor('order', cells)
}

function neededBy(action: SpreadsheetAction): readonly string[] {
  const { type, sheet, index = 0, count = 1 } = action as unknown as StretchAction
  // The copy stays, whatever becomes of the sheet.
  if (type === 'sheet.duplicate') return []
  if (ADDS.test(type)) return actionScopes([action]).map((scope) => `${scope}/presence`)
  if (BESIDE_CELLS.test(type)) return besideCells(action)
  // Whatever stands there is sorted, and comments follow on those of others.
  if (type === 'range.sort' || type === 'comment.add') return []
  if (isLook(action)) {
    return rowsLooked(action) ? [] : neededOrder(action).filter((scope) => parseScopeId(scope).length > 2)
  }
  if (NOTES.has(type)) return cellsFor('notes', action)
  if (LEAVES_CELLS.test(type) || type === 'range.insertCells') return [scopeId(['sheet', sheet], ['rows'])]
  const axis = /^(row|column)\.(?:delete|move)$/.exec(type)?.[1]
  if (!axis || count > MOST_ROWS) return [...actionScopes([onCells(action)]), ...neededOrder(action)]
  const rows = Array.from({ length: count }, (_, offset) => ['row', index + offset] as const)
  if (axis === 'column') return [scopeId(['sheet', sheet], ['notes']), ...rows.map(([, at]) => columnScope(sheet, at))]
  return rows.flatMap((row, offset) => [
    scopeId(['sheet', sheet], row),
    scopeId(['sheet', sheet], ['notes'], row),
    // Sorted rows are found by what stood in them.
    filledColumns.get(action)?.[offset]?.length ? longOrder(sheet) : scopeId(['sheet', sheet], ['order'], row),
  ])
}

/** The order of lists that are too long for their rows to be found again. */
const longOrder = (sheet: string) => scopeId(['sheet', sheet], ['long-order'])

type Sorting = Extract<SpreadsheetAction, { readonly type: 'range.sort' }>

/** Columns beside sorted lists that were free when that was done: what somebody writes there belongs to their rows. */
const freeColumns = new WeakMap<SpreadsheetAction, number>()

/** The columns that were filled in each of some deleted rows: by these cells a row is found after somebody has sorted it. */
const filledColumns = new WeakMap<object, readonly (readonly number[])[]>()

/** How often each text stood in some rows or columns when somebody deleted them. */
const deletedTexts = new WeakMap<object, ReadonlyMap<string, number>>()

const isFilled = ({ value, formula }: CellInput) => formula !== undefined || (value ?? '') !== ''

function filledCellsIn(sheet: string, range: CellRange, workbook: () => WorkbookState) {
  const { cells = {} } = workbook().worksheets.find(({ id }) => id === sheet) ?? {}
  return [...cellsIn(cells, range)].filter(({ cell }) => isFilled(cell))
}

/** The filled columns of a row. */
const columnsIn = (sheet: string, row: number, workbook: () => WorkbookState): readonly number[] =>
  filledCellsIn(sheet, { start: { row, column: 0 }, end: { row, column: Infinity } }, workbook).map(
    ({ column }) => column,
  )

type Deletion = Extract<SpreadsheetAction, { readonly type: 'row.delete' | 'column.delete' }>

const isOfLines = (action: SpreadsheetAction): action is Deletion =>
  action.type === 'row.delete' || action.type === 'column.delete'

/** What people have written in rows or columns. Formulas read the same elsewhere, whatever they refer to by now. */
function textsIn({ type, sheet, index, count = 1 }: Deletion, workbook: () => WorkbookState) {
  const axis = type === 'row.delete' ? 'row' : 'column'
  const start = { row: 0, column: 0, [axis]: index }
  const end = { row: Infinity, column: Infinity, [axis]: index + count - 1 }
  const texts = new Map<string, number>()
  for (const { cell } of filledCellsIn(sheet, { start, end }, workbook)) {
    const text = cell.formula === undefined ? String(cell.value) : '='
    texts.set(text, (texts.get(text) ?? 0) + 1)
  }
  return texts
}

/**
 * Whether somebody else has written in rows or columns that are to be deleted. It isn't found by the names of the cells
 * where earlier changes, which are still on their way, have moved these.
 */
export function takesNewTexts([action, ...others]: readonly SpreadsheetAction[], workbook: () => WorkbookState) {
  const known = action && deletedTexts.get(action)
  if (!known || !isOfLines(action) || others.length > 0) return false
  return [...textsIn(action, workbook)].some(([text, count]) => count > (known.get(text) ?? 0))
}

/** How many columns beside a list are free, or filled, up to `most`. */
function columnsBeside(
  { sheet, range, hasHeader }: Sorting,
  workbook: () => WorkbookState,
  areFree: boolean,
  most: number,
): number {
  const { start, end } = parseRangeAddress(range)
  const { cells } = workbook().worksheets.find(({ id }) => id === sheet) ?? {}
  const isFree = (column: number) => {
    for (let row = start.row + (hasHeader ? 1 : 0); cells && row <= end.row; row++) {
      const cell = cellAt(cells, row, column)
      if (cell && isFilled(cell)) return false
    }
    return true
  }
  let count = 0
  while (count < most && isFree(end.column + count + 1) === areFree) count++
  return count
}

function withNextColumns(action: Sorting, count: number): Sorting {
  const { start, end } = parseRangeAddress(action.range)
  return { ...action, range: formatRangeAddress({ start, end: { ...end, column: end.column + count } }) }
}

/** To be told of each action before it is carried out: others may sort the same list, or add to it. */
export function noteSurroundings(action: SpreadsheetAction, workbook: () => WorkbookState): void {
  if (action.type === 'range.sort') freeColumns.set(action, columnsBeside(action, workbook, true, MOST_NEW_COLUMNS))
  if (!isOfLines(action) || (action.count ?? 1) > MOST_ROWS) return
  deletedTexts.set(action, textsIn(action, workbook))
  if (action.type !== 'row.delete') return
  const { sheet, index, count = 1 } = action
  const filled = Array.from({ length: count }, (_, offset) => columnsIn(sheet, index + offset, workbook))
  filledColumns.set(action, filled)
}

/** Lists are sorted with the columns that others have added to them meanwhile. */
export function withNewColumns(
  actions: readonly SpreadsheetAction[],
  workbook: () => WorkbookState,
): readonly SpreadsheetAction[] {
  const wider = actions.map((action) => {
    const free = freeColumns.get(action) ?? 0
    const count = free && action.type === 'range.sort' ? columnsBeside(action, workbook, false, free) : 0
    if (count === 0) return action
    const next = withNextColumns(action as Sorting, count)
    freeColumns.set(next, free - count)
    return next
  })
  return wider.some((action, index) => action !== actions[index]) ? wider : actions
}

const columnScope = (sheet: string, column: number) =>
  scopeId(['sheet', sheet], ['columns'], ['column', columnIndexToName(column)])

/** Cells belong to their rows. Whoever needs whole columns finds them by these names. */
function withColumns(scope: string): readonly string[] {
  const [sheet, row, column] = parseScopeId(scope)
  if (row?.name !== 'row') return [scope]
  const columns = scopeId(['sheet', sheet!.key], ['columns'])
  return [scope, column ? `${columns}/column:${column.key}` : columns]
}

/** What nobody else may have changed meanwhile. */
export const neededScopes = (actions: readonly SpreadsheetAction[], workbook: () => WorkbookState): readonly string[] =>
  actions.flatMap((action) => cellsWritten(action, workbook)).flatMap(neededBy)

/** What others find changed in its place. */
export function setScopes(actions: readonly SpreadsheetAction[], workbook: () => WorkbookState): readonly string[] {
  const scopes = actions
    .flatMap((action) => cellsWritten(action, workbook))
    .filter(({ type }) => !MOVES_CELLS.test(type) && !LOOKS.test(type) && !ADDS.test(type))
    .flatMap((action) => {
      if (BESIDE_CELLS.test(action.type)) return besideCells(action)
      if (NOTES.has(action.type)) return cellsFor('notes', action)
      if (action.type === 'range.sort') {
        const free = columnsBeside(action, workbook, true, MOST_NEW_COLUMNS)
        const { start, end } = parseRangeAddress(action.range)
        return [
          ...cellsFor('order', free > 0 ? withNextColumns(action, free) : action),
          ...(end.row - start.row < MOST_SORTED_ROWS ? [] : [longOrder(action.sheet)]),
        ]
      }
      return actionScopes([onCells(action)]).flatMap(withColumns)
    })
  return [...new Set(scopes)]
}

/** Whether cells have other names afterwards. */
export const movesCells = ({ type }: SpreadsheetAction): boolean =>
  MOVES_CELLS.test(type) || type === 'range.move' || type === 'range.sort'

/** Cells, rows and columns under the names that they have by now. */
export const scopesNow = (scopes: readonly string[], follow: FollowCells): readonly string[] =>
  scopes.flatMap((scope) => {
    const [sheet, ...within] = parseScopeId(scope)
    const keyOf = (axis: string) => within.find(({ name }) => name === axis)?.key
    const [row, column] = [keyOf('row'), keyOf('column')]
    if (sheet?.key === undefined || (row === undefined && column === undefined)) return [scope]
    const at = parseRangeAddress(`${column ?? 'A'}${Number(row ?? 0) + 1}`).start
    const cell = { sheetId: sheet.key, range: formatRangeAddress({ start: at, end: at }) }
    const found = follow(cell, { isSorted: true })
    if (!found) return []
    const { start } = parseRangeAddress(found.range)
    const keys: Readonly<Record<string, string | number>> = {
      row: start.row,
      column: columnIndexToName(start.column),
    }
    return [scopeId(['sheet', found.sheetId], ...within.map(({ name, key }) => [name, key && keys[name]] as const))]
  })

/** The stretch of whole rows or columns. */
function movedStretch(action: StretchAction, follow: FollowCells): StretchAction | undefined {
  const axis = action.type.startsWith('row') ? 'row' : 'column'
  const placeOf = (index: number): number | undefined => {
    const at = { row: 0, column: 0, [axis]: index }
    const range = formatRangeAddress({ start: at, end: at })
    const found = follow({ sheetId: action.sheet, range })
    return found && parseRangeAddress(found.range).start[axis]
  }
  const { index: given, count = 1, destination } = action
  // Such as all groups of rows.
  if (given === undefined) return action
  const first = placeOf(given)
  if (isInsertion(action)) {
    // Where the row is gone before which it was to come, it comes behind the one above.
    const before = first ?? (given > 0 ? placeOf(given - 1) : undefined)
    if (before === undefined) return undefined
    const index = first ?? before + 1
    return index === given ? action : { ...action, index }
  }
  const last = placeOf(given + count - 1)
  if (first === undefined || last === undefined || last - first !== count - 1) return undefined
  const target = destination === undefined ? undefined : placeOf(destination)
  if (destination !== undefined && target === undefined) return undefined
  if (first === given && target === destination) return action
  return { ...action, index: first, ...(target !== undefined && { destination: target }) }
}

type RowDeletion = Extract<SpreadsheetAction, { readonly type: 'row.delete' }>

/** Deleted rows go wherever all that stood in them is by now. Nothing when something else stands there, too. */
function movedDeletion(
  action: RowDeletion,
  follow: FollowCells,
  { workbook }: MovedSurroundings,
): StretchAction | readonly StretchAction[] | undefined {
  const { sheet, index } = action
  const placeOf = (row: number, column: number, isSorted: boolean) => {
    const at = { row, column }
    const found = follow({ sheetId: sheet, range: formatRangeAddress({ start: at, end: at }) }, { isSorted })
    return found && parseRangeAddress(found.range).start
  }
  const rowNow = (row: number) => {
    const found = follow({ sheetId: sheet, range: `${row + 1}:${row + 1}` }, { isSorted: 'rows' })
    return found && parseRangeAddress(found.range).start.row
  }
  const places = (filledColumns.get(action) ?? []).map((columns, offset) => {
    const cells = columns.flatMap((column) => placeOf(index + offset, column, true) ?? [])
    const unsorted = placeOf(index + offset, 0, false)?.row
    // With all that stood in it, the row itself may be gone: something else can have been sorted into its place.
    const whole = columns.length > 0 && cells.length === 0 ? rowNow(index + offset) : unsorted
    const [row = whole, ...others] = new Set(cells.map((cell) => cell.row))
    const isSorted = row !== unsorted || others.length > 0
    return { row: others.length > 0 ? undefined : row, isSorted, columns: cells.map(({ column }) => column) }
  })
  if (!places.some(({ isSorted }) => isSorted)) {
    const next = movedStretch(action, follow)
    const columns = places.map((place) => place.columns)
    if (next && next !== action) filledColumns.set(next, columns)
    return next
  }
  const deletions = places.flatMap(({ row, columns }) => {
    const isAlone = row !== undefined && columnsIn(sheet, row, workbook).every((column) => columns.includes(column))
    if (!isAlone) return []
    const next = { ...action, index: row, count: 1 }
    filledColumns.set(next, [columns])
    return next
  })
  // The later ones first, so that the earlier places hold.
  return deletions.length === places.length ? deletions.toSorted((a, b) => b.index - a.index) : undefined
}

/**
 * References follow their cells, on whatever sheet. Nothing when one is gone, unless `lost` takes its place. `rows` tells how
 * far down the formula's own row was sorted.
 */
function movedFormula(
  formula: string,
  sheet: string | undefined,
  follow: FollowCells,
  { workbook, names }: MovedSurroundings,
  lost?: string,
  rows = 0,
): string | undefined {
  const text = formula.startsWith('=') ? formula : `=${formula}`
  let isWhole = true
  const parts = tokenizeFormula(text).map(({ kind, text: part }) => {
    if (kind !== 'reference') return part
    const { sheet: name, range } = splitReference(part)
    const named = name && names.find((one) => one.name.toLowerCase() === name.toLowerCase())
    const sheetId = named ? named.id : sheet
    // Such as cells of another workbook.
    if (sheetId === undefined || (name && !named)) return part
    const found = follow({ sheetId, range })
    if (!found) isWhole = lost !== undefined
    if (!found) return lost ?? part
    const written = part.slice(0, part.lastIndexOf('!') + 1)
    const now = named && workbook().worksheets.find(({ id }) => id === found.sheetId)?.name
    const prefix = now && now !== named.name ? sheetPrefixText(now) : written
    const moved = prefix + withCorners(part.slice(written.length), found.range)
    const goesAlong = rows !== 0 && sheetId === sheet && isAmongSorted(follow, { sheetId, range }, rows)
    return goesAlong ? moveFormulaText(`=${moved}`, rows, 0).slice(1) : moved
  })
  return isWhole ? (formula.startsWith('=') ? '=' : '') + parts.join('') : undefined
}

function sizeOf(range: unknown): string {
  const { start, end } = parseRangeAddress(String(range))
  return `${end.row - start.row} ${end.column - start.column}`
}

/** The fields that name cells, each with that of the sheet where it isn't the action's only one. */
const PLACES = {
  address: 'sheet',
  range: 'sheet',
  ranges: 'sheet',
  sourceRange: 'sourceSheet',
  targetRange: 'targetSheet',
  targetAddress: 'targetSheet',
  destinationAddress: 'destinationSheet',
  // Of what-if analyses.
  setCell: 'sheet',
  changingCell: 'sheet',
  formulaCell: 'sheet',
  rowInputCell: 'sheet',
  columnInputCell: 'sheet',
  destination: 'sheet',
} as const

type CellBlock = Extract<SpreadsheetAction, { readonly type: 'range.setCells' }>

/** Whether the cells of a block are told apart: none is repeated, and none left out. */
function hasEachCell(action: CellBlock): boolean {
  const { start, end } = filledRange(action, action.range)
  const [rows, columns] = [end.row - start.row + 1, end.column - start.column + 1]
  return action.cells.length === rows && action.cells.every((row) => row.length === columns)
}

/** Lines of a block that still follow on one another, from their places before to those now. */
function stretchesOf(places: readonly (number | undefined)[]): readonly { from: number; to: number; count: number }[] {
  const stretches: { from: number; to: number; count: number }[] = []
  for (const [from, to] of places.entries()) {
    const last = stretches.at(-1)
    if (to === undefined) continue
    if (last && last.from + last.count === from && last.to + last.count === to) last.count++
    else stretches.push({ from, to, count: 1 })
  }
  return stretches
}

/**
 * The parts of an area that others have deleted rows and columns of, or inserted some between; nothing when it is gone.
 * `isSorted` takes cells along with their rows, where these were sorted as a whole.
 */
function partsNow(
  sheetId: string,
  { start, end }: CellRange,
  follow: FollowCells,
  isSorted = false,
): readonly BlockPart[] | undefined {
  const placeOf = (from: CellPosition, to: CellPosition) => {
    const found = follow({ sheetId, range: formatRangeAddress({ start: from, end: to }) }, { isSorted })
    return found && { sheetId: found.sheetId, ...parseRangeAddress(found.range).start }
  }
  const indexes = (first: number, last: number) => Array.from({ length: last - first + 1 }, (_, index) => first + index)
  const rows = indexes(start.row, end.row).map((row) => placeOf({ ...start, row }, { ...end, row })?.row)
  const columns = indexes(start.column, end.column).map((column) => {
    const found = follow({
      sheetId,
      range: formatRangeAddress({ start: { ...start, column }, end: { ...end, column } }),
    })
    return found && parseRangeAddress(found.range).start.column
  })
  const parts = stretchesOf(rows).flatMap((row) => stretchesOf(columns).map((column) => ({ row, column })))
  const isFound = ({ row, column }: BlockPart) =>
    [column.from, column.from + column.count - 1].every((offset) => {
      const at = { row: start.row + row.from, column: start.column + offset }
      const found = placeOf(at, at)
      const to = column.to + offset - column.from
      return found?.sheetId === sheetId && found.row === row.to && found.column === to
    })
  return parts.length > 0 && parts.every(isFound) ? parts : undefined
}

type Stretch = ReturnType<typeof stretchesOf>[number]

interface BlockPart {
  readonly row: Stretch
  readonly column: Stretch
}

export type SheetNames = readonly { readonly id: string; readonly name: string }[]

export interface MovedSurroundings {
  /** As it is now. */
  workbook(): WorkbookState
  /** Of all sheets when the actions were made: formulas name them so. */
  readonly names: SheetNames
  /** Others have deleted some of the cells that a block was to fill, with these texts. */
  onLost(address: string, text: string): void
}

/** What people see of a cell that they have written. */
const textOf = ({ formula, value }: CellInput) => formula ?? String(value ?? '')

/** Cells that are written together go where they are by now, and their formulas follow what they refer to. */
function movedBlock(
  action: CellBlock,
  follow: FollowCells,
  around: MovedSurroundings,
): CellBlock | readonly CellBlock[] | undefined {
  const { sheet, range, cells, options } = action
  const area = filledRange(action, range)
  const { start } = area
  const filled = formatRangeAddress(area)
  const place = follow({ sheetId: sheet, range: filled })
  if (!place) return undefined
  const from = options?.translateFormulas && options.sourceStart && parseRangeAddress(options.sourceStart).start
  const [rows, columns] = from ? [start.row - from.row, start.column - from.column] : [0, 0]
  let isMoved = place.sheetId !== sheet || place.range !== filled
  // Cells that are repeated over a larger area can't be told apart.
  const isWhole = hasEachCell(action)
  const maySort = isWhole && cells.length <= MOST_ROWS
  const moved = cells.map((row, index) =>
    row.map((cell) => {
      if (!cell.formula) return cell
      const written = moveFormulaText(cell.formula, rows, columns)
      const at = { row: start.row + index, column: start.column }
      const range = formatRangeAddress({ start: at, end: at })
      const sorted = maySort ? sortedBy(follow, { sheetId: sheet, range }) : 0
      const formula = movedFormula(written, sheet, follow, around, '#REF!', sorted)!
      isMoved ||= formula !== written
      return { ...cell, formula }
    }),
  )
  const at = (next: string, block: readonly (readonly CellInput[])[]): CellBlock => {
    const [sourceStart] = next.split(':')
    const placed = { ...action, sheet: place.sheetId, range: next, cells: block as CellBlock['cells'] }
    return from ? { ...placed, options: { ...options, sourceStart: sourceStart! } } : placed
  }
  const isSameSize = sizeOf(place.range) === sizeOf(filled)
  const parts = maySort || (isWhole && !isSameSize) ? partsNow(sheet, area, follow, maySort) : undefined
  const [first] = parts ?? []
  const isComplete = parts?.length === 1 && first!.row.count === cells.length
  const areTogether = isComplete && first!.row.to === parseRangeAddress(place.range).start.row
  if (isSameSize && (areTogether || !maySort)) return isMoved ? at(place.range, moved) : action
  if (!parts) return undefined
  const isLeft = (row: number, column: number) =>
    parts.some((part) => isWithin(row, part.row) && isWithin(column, part.column))
  const gone = cells.flatMap((line, row) =>
    line.flatMap((cell, column) => {
      if (!textOf(cell) || isLeft(row, column)) return []
      return [{ at: { row: start.row + row, column: start.column + column }, text: textOf(cell) }]
    }),
  )
  if (gone.length > 0) {
    const lost = formatRangeAddress({ start: gone[0]!.at, end: gone.at(-1)!.at })
    around.onLost(lost, gone.map(({ text }) => text).join(', '))
  }
  return parts.map(({ row, column }) => {
    const first = { row: row.to, column: column.to }
    const last = { row: row.to + row.count - 1, column: column.to + column.count - 1 }
    const lines = moved.slice(row.from, row.from + row.count)
    return at(
      formatRangeAddress({ start: first, end: last }),
      lines.map((line) => line.slice(column.from, column.from + column.count)),
    )
  })
}

const isWithin = (index: number, { from, count }: Stretch) => index >= from && index < from + count

/** Rows take their new look along when somebody sorts them among others, and a list keeps it that is sorted by itself. */
function movedLook(action: Look, follow: FollowCells, around: MovedSurroundings): unknown {
  const area = rowsLooked(action)
  const [sorted, plain] = [true, false].map((isSorted) => area && partsNow(action.sheet, area, follow, isSorted))
  if (!area || isEqual(sorted, plain)) return movedOnCells(action as unknown as Fields, follow, around)
  const rowsOf = (parts: readonly BlockPart[] = []) => {
    const rows = parts.flatMap(({ row }) => Array.from({ length: row.count }, (_, offset) => row.to + offset))
    return [...new Set(rows)].toSorted((a, b) => a - b)
  }
  if (isEqual(rowsOf(sorted), rowsOf(plain))) {
    const place = follow({ sheetId: action.sheet, range: action.range })
    return place && (place.range === action.range ? action : { ...action, range: place.range })
  }
  // Frames are round all of them.
  if (action.type === 'range.borders' && !['all', 'none'].includes(action.options.preset ?? '')) return undefined
  return sorted?.map(({ row, column }) => ({
    ...action,
    range: formatRangeAddress({
      start: { row: row.to, column: column.to },
      end: { row: row.to + row.count - 1, column: column.to + column.count - 1 },
    }),
  }))
}

type Copy = Extract<SpreadsheetAction, { readonly type: 'range.copy' }>

/** Whether each row gets a copy of another one, which it can be found for when rows have moved. */
function hasOwnRows(action: Copy): boolean {
  const { sourceSheet, sourceRange, targetSheet, targetRange, transpose = false } = action
  const target = filledRange(action, targetRange)
  const isApart = sourceSheet !== targetSheet || !rangesIntersect(parseRangeAddress(sourceRange), target)
  return !transpose && isApart && target.end.row - target.start.row < MOST_ROWS
}

/** A copy for each row where others have sorted some of them, or in any case; nothing where their rows stand as before. */
function copiedRows(action: Copy, follow: FollowCells, isInAnyCase = false): readonly Fields[] | 'unknown' | undefined {
  const { sourceSheet, sourceRange, targetSheet, targetRange } = action
  const [source, target] = [parseRangeAddress(sourceRange), filledRange(action, targetRange)]
  const height = source.end.row - source.start.row + 1
  let [isSorted, isKnown] = [false, true]
  const rowOf = (sheetId: string, { start, end }: CellRange, row: number) => {
    const range = formatRangeAddress({ start: { ...start, row }, end: { ...end, row } })
    const [among, plain] = [true, false].map((sorted) => follow({ sheetId, range }, { isSorted: sorted }))
    isSorted ||= among?.range !== plain?.range
    isKnown &&= !among || sizeOf(among.range) === sizeOf(range)
    return among
  }
  const copies = Array.from({ length: target.end.row - target.start.row + 1 }, (_, row): readonly Fields[] => {
    const to = rowOf(targetSheet, target, target.start.row + row)
    const from = rowOf(sourceSheet, source, source.start.row + (row % height))
    isKnown &&= from !== undefined
    if (!from || !to) return []
    return [
      { ...action, sourceSheet: from.sheetId, sourceRange: from.range, targetSheet: to.sheetId, targetRange: to.range },
    ]
  })
  if (!isSorted && !isInAnyCase) return undefined
  return isKnown ? copies.flat() : 'unknown'
}

/** Copies go to the same cells as before, and over no others, also when rows and columns have come or gone between these. */
function movedCopy(
  action: Copy,
  follow: FollowCells,
  around: MovedSurroundings,
): Fields | readonly Fields[] | undefined {
  const sorted = hasOwnRows(action) ? copiedRows(action, follow) : undefined
  if (sorted) return sorted === 'unknown' ? undefined : sorted
  const { sourceSheet, sourceRange, targetSheet, targetRange, transpose } = action
  const target = filledRange(action, targetRange)
  const filled = formatRangeAddress(target)
  const keepsSize = (sheetId: string, range: string) => {
    const found = follow({ sheetId, range })
    return found !== undefined && sizeOf(found.range) === sizeOf(range)
  }
  if (keepsSize(sourceSheet, sourceRange) && keepsSize(targetSheet, filled)) {
    const whole = { ...action, targetRange: filled }
    const next = movedOnCells(whole as unknown as Fields, follow, around)
    return next === (whole as unknown) ? (action as unknown as Fields) : next
  }
  const source = parseRangeAddress(sourceRange)
  const isApart = sourceSheet !== targetSheet || !rangesIntersect(source, target)
  const isOne = { row: source.start.row === source.end.row, column: source.start.column === source.end.column }
  const isAsWide = (axis: 'row' | 'column') =>
    isOne[axis] || source.end[axis] - source.start[axis] === target.end[axis] - target.start[axis]
  // Parts of turned cells can't be told apart, and those of several that are repeated only row by row.
  if (transpose || !isApart || !isAsWide('row') || !isAsWide('column')) {
    const rows = hasOwnRows(action) ? copiedRows(action, follow, true) : undefined
    return rows === 'unknown' ? undefined : rows
  }
  const parts = partsNow(targetSheet, target, follow)
  const copies = parts?.flatMap(({ row, column }): readonly Fields[] => {
    const areaAt = (top: number, left: number) =>
      formatRangeAddress({
        start: { row: top, column: left },
        end: { row: top + row.count - 1, column: left + column.count - 1 },
      })
    const [first, last] = ['start', 'end'].map((end) => {
      const at = (axis: 'row' | 'column', { from, count }: Stretch) =>
        source.start[axis] + (isOne[axis] ? 0 : from + (end === 'start' ? 0 : count - 1))
      return { row: at('row', row), column: at('column', column) }
    })
    const taken = formatRangeAddress({ start: first!, end: last! })
    const found = follow({ sheetId: sourceSheet, range: taken })
    if (!found || sizeOf(found.range) !== sizeOf(taken)) return []
    return [{ ...action, sourceSheet: found.sheetId, sourceRange: found.range, targetRange: areaAt(row.to, column.to) }]
  })
  return copies?.length === parts?.length ? copies : undefined
}

/** What decides over cells may look at others. */
function movedRule<Rule extends Fields | undefined>(
  rule: Rule,
  sheet: string,
  follow: FollowCells,
  around: MovedSurroundings,
): Rule {
  const changes = ['formula', 'formula1', 'formula2'].flatMap((name) => {
    const { [name]: formula } = rule ?? {}
    const moved = typeof formula === 'string' ? movedFormula(formula, sheet, follow, around, '#REF!') : formula
    return moved === formula ? [] : [[name, moved] as const]
  })
  return changes.length > 0 ? { ...rule, ...Object.fromEntries(changes) } : rule
}

function movedOnCells(action: Fields, follow: FollowCells, around: MovedSurroundings): Fields | undefined {
  const { sheet } = action as { readonly sheet: string }
  const next: Record<string, unknown> = { ...action }
  let isMoved = false
  for (const [name, ofSheet] of Object.entries(PLACES)) {
    const { [name]: given } = action
    const sheetField = ofSheet in action ? ofSheet : 'sheet'
    const { [sheetField]: sheetId } = action as Readonly<Record<string, string | undefined>>
    // Without a sheet it is the address of something else.
    if (given === undefined || sheetId === undefined) continue
    const before = (Array.isArray(given) ? given : String(given).split(',')) as readonly string[]
    const after: string[] = []
    for (const range of before) {
      const found = follow({ sheetId, range }, { isSorted: !BESIDE_CELLS.test(String(action.type)) })
      if (!found) return undefined
      const [old, now] = [range, found.range].map((one) => formatRangeAddress(parseRangeAddress(one)))
      after.push(old === now ? range : now!)
      if (old === now && found.sheetId === sheetId) continue
      next[sheetField] = found.sheetId
      isMoved = true
    }
    next[name] = Array.isArray(given) ? after : after.join()
  }
  for (const name of ['rule', 'validation']) {
    const { [name]: rule } = action
    const followed = movedRule(rule as Fields | undefined, sheet, follow, around)
    if (followed === rule) continue
    next[name] = followed
    isMoved = true
  }
  const { cell } = action as { readonly cell?: CellInput }
  if (cell?.formula !== undefined) {
    const sorted = sortedBy(follow, { sheetId: sheet, range: String(action.address) })
    const formula = movedFormula(cell.formula, sheet, follow, around, undefined, sorted)
    if (formula === undefined) return undefined
    if (formula !== cell.formula) next.cell = { ...cell, formula }
    isMoved ||= formula !== cell.formula
  }
  return isMoved ? next : action
}

/** Cut cells take along the rows that others have inserted among them, unless these would come over something else. */
function movedCut(
  action: Extract<SpreadsheetAction, { readonly type: 'range.move' }>,
  follow: FollowCells,
  around: MovedSurroundings,
): unknown {
  const found = movedOnCells(action as unknown as Fields, follow, around) as typeof action | undefined
  const areaAt = (address: string, range: string): CellRange => {
    const [{ start }, from] = [parseRangeAddress(address), parseRangeAddress(range)]
    const row = start.row + from.end.row - from.start.row
    return { start, end: { row, column: start.column + from.end.column - from.start.column } }
  }
  const known = follow({
    sheetId: action.targetSheet,
    range: formatRangeAddress(areaAt(action.targetAddress, action.sourceRange)),
  })
  // Where columns have changed places, the first cell may stand among the others.
  const targetAddress = known?.range.split(':')[0]
  const isSame = !found || !targetAddress || found.targetAddress === targetAddress
  const next = isSame ? found : { ...found, targetAddress }
  if (!next || sizeOf(next.sourceRange) === sizeOf(action.sourceRange)) return next
  const sheet = around.workbook().worksheets.find(({ id }) => id === next.targetSheet)
  if (!known || !sheet) return undefined
  const covered = parseRangeAddress(known.range)
  const { start, end } = areaAt(next.targetAddress, next.sourceRange)
  for (let row = start.row; row <= end.row; row++) {
    for (let column = start.column; column <= end.column; column++) {
      const at = { row, column }
      const cell = cellAt(sheet.cells, row, column)
      if (cell && isFilled(cell) && !rangesIntersect(covered, { start: at, end: at })) return undefined
    }
  }
  return next
}

/** Values by the addresses of their cells, without those that are gone. */
function movedValues<Value>(values: Readonly<Record<string, Value>>, sheetId: string, follow: FollowCells) {
  const moved = Object.entries(values).flatMap(([address, value]) => {
    const found = follow({ sheetId, range: address })
    return found ? [[found.range.split(':')[0]!, value] as const] : []
  })
  return moved.length > 0 ? Object.fromEntries(moved) : undefined
}

const SOURCES_OF_SERIES = [
  'nameSource',
  'categoriesSource',
  'valuesSource',
  'xValuesSource',
  'bubbleSizesSource',
] as const

/** A chart draws the columns that were chosen, or the rows, without those that others have put between them. */
function movedChartRange(
  source: string,
  axis: 'row' | 'column',
  follow: (reference: string) => string | undefined,
): string | undefined {
  const references = splitReferences(source).flatMap((reference) => {
    const prefix = reference.slice(0, reference.lastIndexOf('!') + 1)
    const { start, end } = parseRangeAddress(splitReference(reference).range)
    const now = follow(reference)
    const count = end[axis] - start[axis] + 1
    if (now === reference || count > MOST_ROWS) return now ?? []
    const lines = Array.from({ length: count }, (_, offset) => {
      const line = { [axis]: start[axis] + offset }
      return follow(prefix + formatRangeAddress({ start: { ...start, ...line }, end: { ...end, ...line } })) ?? []
    }).flat()
    return joinedLines(lines, axis)
  })
  return references.length > 0 ? references.join(',') : undefined
}

/** References to columns or rows as few ones, where they stand side by side. */
function joinedLines(references: readonly string[], axis: 'row' | 'column'): readonly string[] {
  const joined: { prefix: string; range: CellRange }[] = []
  for (const reference of references) {
    const prefix = reference.slice(0, reference.lastIndexOf('!') + 1)
    const range = parseRangeAddress(splitReference(reference).range)
    const last = joined.at(-1)
    if (last?.prefix === prefix && last.range.end[axis] + 1 === range.start[axis]) {
      last.range = { start: last.range.start, end: range.end }
    } else joined.push({ prefix, range })
  }
  return joined.map(({ prefix, range }) => prefix + formatRangeAddress(range))
}

type ChartAction = Extract<SpreadsheetAction, { readonly type: 'chart.create' | 'chart.update' }>

/** New charts, and other cells for old ones, name what they draw as it stood. */
function movedChart(action: ChartAction, follow: FollowCells, around: MovedSurroundings): ChartAction | undefined {
  const followed = (reference: string) => movedFormula(reference, action.sheet, follow, around)
  const given = action.type === 'chart.create' ? action.options : action.patch
  const axis = given?.seriesIn === 'rows' ? 'row' : 'column'
  const series = given?.series?.map((one) => {
    const sources = SOURCES_OF_SERIES.flatMap((name) => {
      const { [name]: source } = one
      return source === undefined ? [] : [[name, movedFormula(source, action.sheet, follow, around, '#REF!')] as const]
    })
    return { ...one, ...Object.fromEntries(sources) }
  })
  const next = series && { ...given, series }
  if (action.type === 'chart.create') {
    const range = movedChartRange(action.range, axis, followed)
    if (range === undefined) return undefined
    const moved = { ...action, range, ...(next && { options: next }) }
    return isEqual(moved, action) ? action : moved
  }
  const { sourceRange } = action.patch
  const range = sourceRange && movedChartRange(sourceRange, axis, followed)
  const moved = { ...action, patch: { ...action.patch, ...next, ...(range && { sourceRange: range }) } }
  return isEqual(moved, action) ? action : moved
}

type Duplicate = Extract<SpreadsheetAction, { readonly type: 'sheet.duplicate' }>

const FORMULAS: ReadonlySet<string> = new Set([
  'formula',
  'formula1',
  'formula2',
  'calculatedFormula',
  'sourceRange',
  ...SOURCES_OF_SERIES,
])

/** What a copied sheet says about others follows their cells. */
function movedDuplicate(action: Duplicate, follow: FollowCells, around: MovedSurroundings): Duplicate {
  if (!action.copied) return action
  const text = JSON.stringify(action)
  const moved = JSON.parse(text, (name, value: unknown) =>
    typeof value === 'string' && FORMULAS.has(name) ? movedFormula(value, undefined, follow, around, '#REF!') : value,
  ) as Duplicate
  return JSON.stringify(moved) === text ? action : moved
}

type Replacing = Extract<SpreadsheetAction, { readonly type: 'workbook.replace' }>

/** Words are replaced in the cells where they were found, as far as these are still there. */
function movedReplacing(action: Replacing, follow: FollowCells): Replacing {
  const found: Record<string, string[]> = {}
  for (const [sheetId, cells] of Object.entries(action.found ?? {})) {
    for (const range of cells) {
      const now = follow({ sheetId, range }, { isSorted: true })
      if (now) (found[now.sheetId] ??= []).push(now.range.split(':')[0]!)
    }
  }
  if (!action.found || isEqual(found, action.found)) return action
  // They alone say where.
  const options = { ...action.options, sheet: undefined, range: undefined }
  return { ...action, options, found }
}

function movedAction(action: SpreadsheetAction, follow: FollowCells, around: MovedSurroundings): unknown {
  if (action.type === 'whatIf.scenario.create') {
    const values = movedValues(action.values, action.sheet, follow)
    return values && (isEqual(values, action.values) ? action : { ...action, values })
  }
  if (action.type === 'whatIf.goalSeek' || action.type === 'whatIf.dataTable.create') {
    const { options } = action
    const next = movedOnCells(options as unknown as Fields, follow, around)
    return next && (next === (options as unknown) ? action : { ...action, options: next })
  }
  if (action.type === 'solver.solve') {
    const { sheet } = around.workbook().solverModels?.find(({ id, name }) => [id, name].includes(action.model)) ?? {}
    const solution = sheet && action.solution && movedValues(action.solution, sheet, follow)
    return solution && (isEqual(solution, action.solution) ? action : { ...action, solution })
  }
  if (action.type === 'workbook.replace') return movedReplacing(action, follow)
  if (action.type === 'sheet.duplicate') return movedDuplicate(action, follow, around)
  if (action.type === 'chart.create' || action.type === 'chart.update') return movedChart(action, follow, around)
  if (action.type === 'row.delete') return movedDeletion(action, follow, around)
  if (/^(?:row|column)\./.test(action.type)) return movedStretch(action as unknown as StretchAction, follow)
  if (action.type === 'range.setCells') return movedBlock(action, follow, around)
  if (isLook(action)) return movedLook(action, follow, around)
  if (action.type === 'range.move') return movedCut(action, follow, around)
  if (action.type === 'range.copy') return movedCopy(action, follow, around)
  if (action.type === 'table.update' && action.patch.range !== undefined) {
    const place = action.sheet && follow({ sheetId: action.sheet, range: action.patch.range })
    if (!place) return undefined
    return place.range === action.patch.range ? action : { ...action, patch: { ...action.patch, range: place.range } }
  }
  if (action.type === 'name.define') {
    const formula = movedFormula(action.formula, action.scopeSheetId, follow, around, '#REF!')!
    return formula === action.formula ? action : { ...action, formula }
  }
  return movedOnCells(action as unknown as Fields, follow, around)
}

/**
 * Actions that were made when cells stood elsewhere: the same ones where nothing is to be changed about them, nothing when
 * their cells are gone, or when it isn't known how they would follow.
 */
export function movedActions(
  actions: readonly SpreadsheetAction[],
  follow: FollowCells,
  around: MovedSurroundings,
): readonly SpreadsheetAction[] | undefined {
  const moved: SpreadsheetAction[] = []
  // What follows an insertion in the same step names cells as they stand behind that.
  const isShifted = actions.slice(0, -1).some((action) => isInsertion(action) || isDeletion(action))
  for (const action of actions) {
    const next = movedAction(action, follow, around)
    // How rows and cells looked that are gone, beside others that are still there.
    if (!next && actions.length > 1 && ONLY_LOOKS.test(action.type)) continue
    if (!next || (isShifted && next !== action)) return undefined
    const texts = deletedTexts.get(action)
    if (texts) for (const one of [next].flat()) deletedTexts.set(one, texts)
    if (freeColumns.has(action)) freeColumns.set(next as SpreadsheetAction, freeColumns.get(action)!)
    moved.push(...([next].flat() as SpreadsheetAction[]))
  }
  if (moved.length === 0) return undefined
  return moved.length === actions.length && moved.every((action, index) => action === actions[index]) ? actions : moved
}
