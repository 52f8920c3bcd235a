import {
  type CellRange,
  filledRange,
  filtersOf,
  parseRangeAddress,
  type SpreadsheetAction,
  type WorksheetState,
} from '../model'

export interface CellOfSheet {
  readonly sheet: string
  readonly row: number
  readonly column: number
}

/** The first and the last column that somebody fills row by row. */
export type FilledColumns = readonly [first: number, last: number]

type LineAction = Extract<SpreadsheetAction, { type: `${'row' | 'column'}.${'insert' | 'delete' | 'move'}` }>

const movesLines = (action: SpreadsheetAction): action is LineAction =>
  /^(?:row|column)\.(?:insert|delete|move)$/.test(action.type)

/** Where a row or column comes to; nothing when it is deleted. */
function lineAfter(action: LineAction, line: number): number | undefined {
  const { index, count } = action
  if (action.type === 'row.insert' || action.type === 'column.insert') return line < index ? line : line + count
  const isMeant = line >= index && line < index + count
  const rest = line < index ? line : line - count
  if (action.type === 'row.delete' || action.type === 'column.delete') return isMeant ? undefined : rest
  if (isMeant) return line - index + action.destination
  return rest < action.destination ? rest : rest + count
}

type SheetLists = Pick<
  WorksheetState,
  'id' | 'tables' | 'autoFilter' | 'otherFilters' | 'rowOutlineLevels' | 'columnOutlineLevels'
>

/**
 * Whether an action may hide one of some lines: who goes on there would come to another one. `before` are the actions that
 * come first, which may have made the group that is closed.
 */
function hidesLine(
  action: SpreadsheetAction,
  before: readonly SpreadsheetAction[],
  sheet: SheetLists,
  axis: 'row' | 'column',
  from: number,
  to: number,
): boolean {
  if (action.type === 'row.visibility.set' || action.type === 'column.visibility.set') {
    const { type, index, count, hidden } = action
    return hidden && type.startsWith(axis) && index <= to && index + count > from
  }
  if (!action.type.startsWith(`${axis}.outline.`) || ('collapsed' in action && !action.collapsed)) return false
  const levels = (axis === 'row' ? sheet.rowOutlineLevels : sheet.columnOutlineLevels) ?? {}
  if (!/collapse|showLevel/.test(action.type)) return false
  const isGrouped = before.some(
    (one) =>
      (one.type === 'row.outline.group' || one.type === 'column.outline.group') &&
      one.type.startsWith(axis) &&
      one.index <= to &&
      one.index + one.count > from,
  )
  return isGrouped || Object.keys(levels).some((line) => +line >= from && +line <= to)
}

/** The lists in which other rows follow one another after an action. */
function rearrangedBy(action: SpreadsheetAction, sheet: SheetLists): readonly string[] {
  if (action.type === 'range.sort' || action.type === 'range.removeDuplicates') return [action.range]
  if (action.type === 'filter.apply') return Object.keys(action.criteria).length > 0 ? [action.range] : []
  if (action.type !== 'filter.clear' && action.type !== 'filter.remove') return []
  const filtered = filtersOf(sheet).filter(({ columns }) => Object.keys(columns).length > 0)
  return filtered.map(({ range }) => range).filter((range) => !action.range || range === action.range)
}

/** The place that an action names for contents that it writes, or whose contents it clears, but for one cell. */
function writtenPlace(action: SpreadsheetAction): string | undefined {
  switch (action.type) {
    case 'cell.set':
    case 'cell.richText.set':
    case 'note.set':
      return action.address
    case 'range.setCells':
      return action.range
    case 'range.merge':
      return action.range
    case 'range.clear':
      return action.applyTo === 'contents' || action.applyTo === 'all' ? action.range : undefined
    case 'range.fill':
      return action.targetRange
    case 'range.move':
      return action.targetAddress
    case 'range.copy':
      return /^(?:all|values|formulas)$/.test(action.mode ?? 'all') ? action.targetRange : undefined
    default:
      return undefined
  }
}

/**
 * Whether actions delete, hide or protect a cell, which those before them may have moved, write into it or clear it, make it part
 * of a table's totals, or put others where somebody comes to next who goes on behind it, below, or in the next row. They may
 * name its sheet in several ways.
 */
export function takesCell(
  actions: readonly SpreadsheetAction[],
  cell: CellOfSheet,
  sheetNamed: (name: string) => SheetLists | undefined,
  filled: FilledColumns = [cell.column, cell.column],
): boolean {
  const place = { row: cell.row, column: cell.column }
  let [first, last] = filled
  const isWithin = ({ start, end }: CellRange) =>
    (['row', 'column'] as const).every((axis) => place[axis] >= start[axis] && place[axis] <= end[axis])
  const isBelow = (range: string) => {
    const { start, end } = parseRangeAddress(range)
    return place.row === end.row + 1 && place.column >= start.column && place.column <= end.column
  }
  for (const [index, action] of actions.entries()) {
    const before = actions.slice(0, index)
    if (action.type === 'table.update' && action.patch.totalsRow && !action.patch.range) {
      const isNamed = ({ id, name }: { id: string; name: string }) => id === action.table || name === action.table
      const table = sheetNamed(cell.sheet)?.tables.find(isNamed)
      if (table && !table.totalsRow && isBelow(table.range)) return true
    }
    const name = 'targetSheet' in action ? action.targetSheet : 'sheet' in action ? action.sheet : undefined
    const sheet = name ? sheetNamed(name) : undefined
    if (sheet?.id !== cell.sheet) continue
    if (action.type === 'sheet.delete') return true
    if (action.type === 'sheet.visibility.set' && action.visibility !== 'visible') return true
    // What is being typed could no longer be entered.
    if (action.type === 'protection.sheet.set') return true
    if (hidesLine(action, before, sheet, 'row', place.row, place.row + 1)) return true
    if (hidesLine(action, before, sheet, 'column', Math.min(first, place.column), Math.max(last, place.column + 1)))
      return true
    if (action.type === 'table.create' && action.options?.totalsRow && isBelow(action.range)) return true
    const taken = action.type === 'range.deleteCells' ? action.range : writtenPlace(action)
    if (taken && isWithin(filledRange(action, taken))) return true
    // Another record would come next, and the next entry replace it.
    if (rearrangedBy(action, sheet).some((range) => isWithin(parseRangeAddress(range)))) return true
    if (!movesLines(action)) continue
    const axis = action.type.startsWith('row.') ? 'row' : 'column'
    const next = place[axis] + (action.type.endsWith('.delete') ? 0 : 1)
    const [from, to] = axis === 'row' ? [place.row, next] : [Math.min(first, place.column), Math.max(last, next)]
    const start = lineAfter(action, from)
    if (start === undefined) return true
    for (let line = from; line <= to; line++) if (lineAfter(action, line) !== start + line - from) return true
    place[axis] += start - from
    if (axis === 'column') [first, last] = [first + start - from, last + start - from]
  }
  return false
}
