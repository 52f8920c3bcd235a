import { scopeId } from '@/core/collaboration'
import {
  type CellInput,
  type FollowCells,
  formatRangeAddress,
  parseRangeAddress,
  type SpreadsheetAction,
} from '../session'
import { withCorners } from '../editor/formula/move-references'
import { tokenizeFormula } from '../editor/formula/tokens'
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
  readonly index: number
  readonly count: number
}

const isInsertion = ({ type }: { readonly type: string }) => type === 'row.insert' || type === 'column.insert'
const isDeletion = ({ type }: { readonly type: string }) => type === 'row.delete' || type === 'column.delete'
/** Whole rows and columns that come or get another look, while all cells keep what they hold. */
const LEAVES_CELLS = /^(?:row|column)\.(?!delete$|move$)/
/** What lies on sheets beside the cells, and how sheets and workbooks look. */
const BESIDE_CELLS =
  /^(?:chart|drawing|conditionalFormatting|dataValidation|filter|page|pageBreaks|headerFooter|print|name|cellStyle)\.|^table\.(?:create|style)|^sheet\.(?!add$|duplicate$|delete$)/

/**
 * Cut cells take along what others write in them, and stay out of the way of all but those who write where they come to:
 * as a copy does.
 */
function asCopy(action: SpreadsheetAction): SpreadsheetAction {
  if (action.type !== 'range.move') return action
  const { sourceSheet, sourceRange, targetSheet, targetAddress: targetRange } = action
  return { type: 'range.copy', sourceSheet, sourceRange, targetSheet, targetRange }
}

const besideCells = (action: SpreadsheetAction) => actionScopes([action]).map((scope) => `${scope}/beside-cells`)

function neededBy(action: SpreadsheetAction): readonly string[] {
  const { type, sheet, index, count } = action as unknown as StretchAction
  if (BESIDE_CELLS.test(type)) return besideCells(action)
  if (LEAVES_CELLS.test(type)) return [scopeId(['sheet', sheet], ['rows'])]
  if (type !== 'row.delete' || count > MOST_ROWS) return actionScopes([asCopy(action)])
  return Array.from({ length: count }, (_, offset) => scopeId(['sheet', sheet], ['row', index + offset]))
}

/** What nobody else may have changed meanwhile. */
export const neededScopes = (actions: readonly SpreadsheetAction[]): readonly string[] => actions.flatMap(neededBy)

/** What others find changed in its place. */
export const setScopes = (actions: readonly SpreadsheetAction[]): readonly string[] =>
  actions
    .filter((action) => !LEAVES_CELLS.test(action.type) && !isDeletion(action))
    .flatMap((action) => (BESIDE_CELLS.test(action.type) ? besideCells(action) : actionScopes([asCopy(action)])))

/** The stretch of whole rows or columns. */
function movedStretch(action: StretchAction, follow: FollowCells): StretchAction | undefined {
  const axis = action.type.startsWith('row') ? 'row' : 'column'
  const placeOf = (index: number): number | undefined => {
    const at = { row: 0, column: 0, [axis]: index }
    const range = formatRangeAddress({ start: at, end: at })
    const found = follow({ sheetId: action.sheet, range })
    return found && parseRangeAddress(found.range).start[axis]
  }
  const first = placeOf(action.index)
  if (isInsertion(action)) {
    // Where the row is gone before which it was to come, it comes behind the one above.
    const before = first ?? (action.index > 0 ? placeOf(action.index - 1) : undefined)
    if (before === undefined) return undefined
    const index = first ?? before + 1
    return index === action.index ? action : { ...action, index }
  }
  const last = placeOf(action.index + action.count - 1)
  if (first === undefined || last === undefined || last - first !== action.count - 1) return undefined
  return first === action.index ? action : { ...action, index: first }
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
} as const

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
  const { cell, cells } = action as { readonly cell?: CellInput; readonly cells?: unknown }
  if (cell?.formula !== undefined) {
    const formula = movedFormula(cell.formula, sheet, follow)
    if (formula === undefined) return undefined
    if (formula !== cell.formula) next.cell = { ...cell, formula }
    isMoved ||= formula !== cell.formula
  }
  // Many cells at once may hold formulas, and no longer lie side by side.
  if (isMoved && cells !== undefined) return undefined
  // A block that has grown would come over cells that it left alone.
  if (action.type === 'range.move' && sizeOf(action.sourceRange) !== sizeOf(next.sourceRange)) return undefined
  return isMoved ? next : action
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
    const next =
      isInsertion(action) || isDeletion(action) || LEAVES_CELLS.test(action.type)
        ? movedStretch(action as unknown as StretchAction, follow)
        : movedOnCells(action as unknown as Fields, follow)
    if (!next || (isShifted && next !== action)) return undefined
    moved.push(next as SpreadsheetAction)
  }
  return moved.every((action, index) => action === actions[index]) ? actions : moved
}
