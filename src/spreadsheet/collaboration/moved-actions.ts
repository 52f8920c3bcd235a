import { parseScopeId, scopeId } from '@/core/collaboration'
import {
  type CellInput,
  columnIndexToName,
  type FollowCells,
  formatRangeAddress,
  parseRangeAddress,
  type SpreadsheetAction,
} from '../session'
import { moveFormulaText, withCorners } from '../editor/formula/move-references'
import { tokenizeFormula } from '../editor/formula/tokens'
import { actionScopes, filledRange } from './action-scopes'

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
  /^(?:chart|drawing|conditionalFormatting|dataValidation|filter|page|pageBreaks|headerFooter|print|name|cellStyle|table|pivot|slicer|protection|workbook)\.|^sheet\.(?!add$|delete$)/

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

const besideCells = (action: SpreadsheetAction) => actionScopes([action]).map((scope) => `${scope}/beside-cells`)

function neededBy(action: SpreadsheetAction): readonly string[] {
  const { type, sheet, index = 0, count = 1 } = action as unknown as StretchAction
  if (BESIDE_CELLS.test(type)) return besideCells(action)
  if (LEAVES_CELLS.test(type) || type === 'range.insertCells') return [scopeId(['sheet', sheet], ['rows'])]
  const axis = /^(row|column)\.(?:delete|move)$/.exec(type)?.[1]
  if (!axis || count > MOST_ROWS) return actionScopes([onCells(action)])
  return Array.from({ length: count }, (_, offset) =>
    axis === 'row' ? scopeId(['sheet', sheet], ['row', index + offset]) : columnScope(sheet, index + offset),
  )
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
export const neededScopes = (actions: readonly SpreadsheetAction[]): readonly string[] => actions.flatMap(neededBy)

/** What others find changed in its place. */
export function setScopes(actions: readonly SpreadsheetAction[]): readonly string[] {
  const scopes = actions
    .filter((action) => !MOVES_CELLS.test(action.type))
    .flatMap((action) =>
      BESIDE_CELLS.test(action.type) ? besideCells(action) : actionScopes([onCells(action)]).flatMap(withColumns),
    )
  return [...new Set(scopes)]
}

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

/** References follow their cells. */
function movedFormula(formula: string, sheet: string, follow: FollowCells): string | undefined {
  const text = formula.startsWith('=') ? formula : `=${formula}`
  let isWhole = true
  const parts = tokenizeFormula(text).map(({ kind, text: part }) => {
    if (kind !== 'reference') return part
    // Other sheets are named as people call them.
    if (part.includes('!')) return part
    const found = follow({ sheetId: sheet, range: part.replaceAll('$', '') })
    if (!found) isWhole = false
    return found ? withCorners(part, found.range) : part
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
} as const

type CellBlock = Extract<SpreadsheetAction, { readonly type: 'range.setCells' }>

/** Cells that are written together stay so, and their formulas follow what they refer to. */
function movedBlock(action: CellBlock, follow: FollowCells): CellBlock | undefined {
  const { sheet, range, cells, options } = action
  const { start, end } = filledRange(action, range)
  const filled = formatRangeAddress({ start, end })
  const place = follow({ sheetId: sheet, range: filled })
  // Somebody else's cells have come between.
  if (!place || sizeOf(place.range) !== sizeOf(filled)) return undefined
  const from = options?.translateFormulas && options.sourceStart && parseRangeAddress(options.sourceStart).start
  const [rows, columns] = from ? [start.row - from.row, start.column - from.column] : [0, 0]
  let isMoved = place.sheetId !== sheet || place.range !== filled
  let isWhole = true
  const moved = cells.map((row) =>
    row.map((cell) => {
      if (!cell.formula) return cell
      const written = moveFormulaText(cell.formula, rows, columns)
      const formula = movedFormula(written, sheet, follow)
      isWhole &&= formula !== undefined
      isMoved ||= formula !== written
      return { ...cell, formula }
    }),
  )
  if (!isWhole) return undefined
  if (!isMoved) return action
  const [sourceStart] = place.range.split(':')
  const next = { ...action, sheet: place.sheetId, range: place.range, cells: moved as CellBlock['cells'] }
  return from ? { ...next, options: { ...options, sourceStart: sourceStart! } } : next
}

function movedOnCells(action: Fields, follow: FollowCells): Fields | undefined {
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
      const found = follow({ sheetId, range })
      if (!found) return undefined
      const [old, now] = [range, found.range].map((one) => formatRangeAddress(parseRangeAddress(one)))
      after.push(old === now ? range : now!)
      if (old === now && found.sheetId === sheetId) continue
      next[sheetField] = found.sheetId
      isMoved = true
    }
    next[name] = Array.isArray(given) ? after : after.join()
  }
  const { cell } = action as { readonly cell?: CellInput }
  if (cell?.formula !== undefined) {
    const formula = movedFormula(cell.formula, sheet, follow)
    if (formula === undefined) return undefined
    if (formula !== cell.formula) next.cell = { ...cell, formula }
    isMoved ||= formula !== cell.formula
  }
  // A block that has grown would come over cells that it left alone.
  if (action.type === 'range.move' && sizeOf(action.sourceRange) !== sizeOf(next.sourceRange)) return undefined
  return isMoved ? next : action
}

function movedAction(action: SpreadsheetAction, follow: FollowCells): unknown {
  if (/^(?:row|column)\./.test(action.type)) return movedStretch(action as unknown as StretchAction, follow)
  if (action.type === 'range.setCells') return movedBlock(action, follow)
  if (action.type === 'table.update' && action.patch.range !== undefined) {
    const place = action.sheet && follow({ sheetId: action.sheet, range: action.patch.range })
    if (!place) return undefined
    return place.range === action.patch.range ? action : { ...action, patch: { ...action.patch, range: place.range } }
  }
  return movedOnCells(action as unknown as Fields, follow)
}

/**
 * Actions that were made when cells stood elsewhere: the same ones where nothing is to be changed about them, nothing when
 * their cells are gone, or when it isn't known how they would follow.
 */
export function movedActions(
  actions: readonly SpreadsheetAction[],
  follow: FollowCells,
): readonly SpreadsheetAction[] | undefined {
  const moved: SpreadsheetAction[] = []
  // What follows an insertion in the same step names cells as they stand behind that.
  const isShifted = actions.slice(0, -1).some((action) => isInsertion(action) || isDeletion(action))
  for (const action of actions) {
    const next = movedAction(action, follow)
    if (!next || (isShifted && next !== action)) return undefined
    moved.push(next as SpreadsheetAction)
  }
  return moved.every((action, index) => action === actions[index]) ? actions : moved
}
