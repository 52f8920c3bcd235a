import { sheetPrefixText } from '@/spreadsheet/session/model'
import type { CellPlace, ItemGrowth, ReferenceChange } from '../calculation'
import { closedUp, type Interval, spreadOut } from '../intervals'
import { type Area, contains, LAST_COLUMN, LAST_ROW, type SheetArea } from '../store'
import type { WorkbookNames } from './compile/names'
import { columnIndex, resolveTablePart } from './compile/resolve'
import type { TablePart } from './syntax/expression'
import { cornersText } from './syntax/reference-text'
import type { JoinedLists } from './joined-lists'
import { isOneOfLists, joinSpans } from './sheet-spans'
import { prefixText, replaceTokens } from './syntax/rewrite'
import { formatTablePart, parseTablePart } from './syntax/table-part'
import { type Corner, type ReferenceToken, scanFormula, type Token } from './syntax/token'

/** Formulas that follow a change of the workbook's shape. */

/** Where cells went: undefined when they are gone. */
export function changedArea(area: SheetArea, change: ReferenceChange): SheetArea | undefined {
  if (change.type === 'move') return movedArea(area, change)
  if (change.type === 'growTable') return grownArea(area, change)
  if (change.type !== 'insert' && change.type !== 'delete' && change.type !== 'reorder') return area
  if (change.sheet !== area.sheet) return area
  const isRow = change.axis === 'row'
  const last = isRow ? LAST_ROW : LAST_COLUMN
  const [from, to] = isRow ? [area.top, area.bottom] : [area.left, area.right]
  if (from === 0 && to === last) return area
  if (change.type === 'insert' || change.type === 'delete') {
    const [first, end] = isRow ? [area.left, area.right] : [area.top, area.bottom]
    if (first < (change.from ?? 0) || end > (change.to ?? Infinity)) return area
  }
  const side = changedSide(from, to, last, change)
  if (!side) return undefined
  if (side[0] === from && side[1] === to) return area
  return isRow ? { ...area, top: side[0], bottom: side[1] } : { ...area, left: side[0], right: side[1] }
}

/**
 * What a reference to an area becomes: cells of what stays whole go with it. A formula beside that which reads its own row
 * (column) goes on doing so.
 */
export function followedArea(area: SheetArea, change: ReferenceChange, reader?: CellPlace): SheetArea | undefined {
  const isOwnRow = reader?.sheet === area.sheet && area.top === reader.row && area.bottom === reader.row
  const isOwnColumn = reader?.sheet === area.sheet && area.left === reader.column && area.right === reader.column
  if (change.type === 'fitOutput') return isOwnRow || isOwnColumn ? area : fittedArea(area, change)
  const next = changedArea(area, change)
  const block = wholeAround(area, change)
  if (!block || ('axis' in change && change.axis === 'row' ? isOwnRow : isOwnColumn)) return next
  const { area: whole, shift } = block
  const [first, last] = 'axis' in change && change.axis === 'row' ? ROWS : COLUMNS
  const sideOf = (side: Side) =>
    area[side] >= whole[first] && area[side] <= whole[last] ? area[side] + shift : (next?.[side] ?? whole[side] + shift)
  const [start, end] = [sideOf(first), sideOf(last)]
  return start === area[first] && end === area[last] ? area : { ...area, [first]: start, [last]: end }
}

type Side = keyof Area
const ROWS = ['top', 'bottom'] as const
const COLUMNS = ['left', 'right'] as const

/** What stays whole and holds the first or last cells of an area. */
export function wholeAround(area: SheetArea, change: ReferenceChange) {
  if ((change.type !== 'insert' && change.type !== 'delete') || change.sheet !== area.sheet) return undefined
  const [[first, last], [from, to]] = change.axis === 'row' ? [ROWS, COLUMNS] : [COLUMNS, ROWS]
  return change.whole?.find(
    ({ area: whole }) =>
      area[from] >= whole[from] &&
      area[to] <= whole[to] &&
      [area[first], area[last]].some((at) => at >= whole[first] && at <= whole[last]),
  )
}

/** All items go on being all of them, and a total stays that total. */
function fittedArea(area: SheetArea, change: Extract<ReferenceChange, { type: 'fitOutput' }>): SheetArea {
  const { area: output, rows, columns } = change
  if (area.sheet !== output.sheet || !holds(output, area)) return area
  const sidesOf = (first: number, last: number, items: ItemGrowth) => {
    const isBehind = first === last ? last > items.last : last >= items.last
    return [first > items.last ? first + items.by : first, isBehind ? last + items.by : last] as const
  }
  const [top, bottom] = sidesOf(area.top, area.bottom, rows)
  const [left, right] = sidesOf(area.left, area.right, columns)
  const isSame = top === area.top && bottom === area.bottom && left === area.left && right === area.right
  return isSame || top > bottom || left > right ? area : { ...area, top, bottom, left, right }
}

type TableGrowth = Extract<ReferenceChange, { type: 'growTable' }>

function grownArea(area: SheetArea, { area: table, headerRows, bottom }: TableGrowth): SheetArea {
  const isInTable = area.sheet === table.sheet && area.left >= table.left && area.right <= table.right
  const hasAllRows = area.bottom === table.bottom && (area.top === table.top || area.top === table.top + headerRows)
  // Several cells of the only row are about that row.
  const isOneRow = area.top === area.bottom && area.left < area.right
  return isInTable && hasAllRows && !isOneRow ? { ...area, bottom } : area
}

/**
 * In a table's last rows a reference to all rows may mean those up to there, such as a sum that runs along, and a formula
 * below them can't read itself.
 */
function endsWithOwnRow(
  { first, last }: ReferenceToken,
  { sheet, row, column }: CellPlace,
  { area, bottom }: TableGrowth,
): boolean {
  if (sheet !== area.sheet || row < area.bottom || row > bottom) return false
  const isInTable = column >= area.left && column <= area.right
  const isFixed = last?.isRowFixed && (row === area.bottom || column < first.column! || column > last.column!)
  return !isFixed && (isInTable || first.isRowFixed)
}

/** The same for cells of a sheet that are read with those of others. They only follow rows and columns, not single cells. */
export function changedOnSheets(area: SheetArea, change: ReferenceChange): SheetArea | undefined {
  return 'axis' in change ? followedArea(area, change) : area
}

function changedSide(
  from: number,
  to: number,
  last: number,
  change: Extract<ReferenceChange, { type: 'insert' | 'delete' | 'reorder' }>,
): [number, number] | undefined {
  if (change.type === 'insert') {
    const first = spreadOut(from, change.intervals)
    return first > last ? undefined : [first, Math.min(last, spreadOut(to, change.intervals))]
  }
  if (change.type === 'delete') {
    const [first, end] = [closedUp(from, change.intervals), closedUp(to + 1, change.intervals)]
    return first < end ? [first, end - 1] : undefined
  }
  const { index, count, destination } = change as Extract<typeof change, { type: 'reorder' }>
  const end = index + count
  if (from <= Math.min(index, destination) && to >= Math.max(end, destination + count) - 1) return [from, to]
  if (from >= index && to < end) return [from - index + destination, to - index + destination]
  // The others close up behind the block and make room where it comes. It takes no edge of a range along.
  const [gap, room] = [index, destination].map((at) => [{ index: at, count, before: 0 }]) as [Interval[], Interval[]]
  return [spreadOut(closedUp(from, gap), room), spreadOut(closedUp(to + 1, gap) - 1, room)]
}

function movedArea(
  area: SheetArea,
  { source, target }: Extract<ReferenceChange, { type: 'move' }>,
): SheetArea | undefined {
  const [rows, columns] = [target.row - source.top, target.column - source.left]
  if (area.sheet === source.sheet && holds(source, area)) {
    return {
      sheet: target.sheet,
      top: area.top + rows,
      left: area.left + columns,
      bottom: area.bottom + rows,
      right: area.right + columns,
    }
  }
  const covered = {
    top: target.row,
    left: target.column,
    bottom: source.bottom + rows,
    right: source.right + columns,
  }
  return area.sheet === target.sheet && holds(covered, area) ? undefined : area
}

const holds = (outer: Area, inner: Area) =>
  contains(outer, inner.top, inner.left) && contains(outer, inner.bottom, inner.right)

export interface Adjustment {
  readonly text: string
  /** A reference broke, grew or shrank. */
  readonly isChanged: boolean
}

/** What stands before a range that is summed up. */
const SUMMING =
  /(?:^|[^\w.])(?:SUM(?:IFS?|PRODUCT)?|AVERAGE(?:IFS?)?|MEDIAN|COUNT(?:A|BLANK|IFS?)?|(?:MAX|MIN)(?:IFS)?|PRODUCT|SUBTOTAL|AGGREGATE)\([^()]*$/i

/** What may count texts, too. */
const COUNTING = /COUNT|SUBTOTAL|AGGREGATE/i

/** One cell of several that are summed up stands for itself, as a subtotal does. */
export function isSummedUp(text: string, { start, end, last }: ReferenceToken): boolean {
  const isList = last !== undefined || (text[start - 1] === '(' && text[end] === ')')
  return isList && SUMMING.test(text.slice(0, start))
}

/**
 * Whether a reference is about a whole list, so that it takes in what joins the list. Among the list's own rows (columns)
 * only fixed ones are: others say where a row stands, such as the sum up to there.
 */
function isAboutList(
  text: string,
  token: ReferenceToken,
  area: SheetArea,
  { sheet, row, column }: CellPlace,
  change: ReferenceChange,
): boolean {
  const { first, last, start } = token
  const isBeside = sheet === area.sheet
  const isColumn = 'axis' in change && change.axis === 'column'
  const [at, begin, own] = isColumn ? [column, area.left, area.right] : [row, area.top, area.bottom]
  const end = change.type === 'joinList' ? change.area.bottom : own
  if (isBeside && at === end + 1) return isSummedUp(text, token)
  if (!last) return false
  if (!isBeside || at < begin || at > end) return text.slice(0, start).includes('(')
  return isColumn ? first.isColumnFixed && last.isColumnFixed : first.isRowFixed && last.isRowFixed
}

/**
 * Rows that come between some cells and their sum right below, or columns before a sum on the right. Whoever puts them there
 * means to add something that counts, be they new or from elsewhere.
 */
export function addedBeforeSum(area: SheetArea, sum: CellPlace, change: ReferenceChange): number {
  if (change.type !== 'insert' && change.type !== 'reorder') return 0
  if (change.sheet !== area.sheet || sum.sheet !== area.sheet) return 0
  const isRow = change.axis === 'row'
  const [at, start, end] = isRow ? [sum.row, area.top, area.bottom] : [sum.column, area.left, area.right]
  const [across, first, last] = isRow ? [sum.column, area.left, area.right] : [sum.row, area.top, area.bottom]
  // What is added up along the other side, such as a column of which the sum stands beside it, takes in nothing here.
  if (end !== at - 1 || across < first || across > last || (start === end && first < last)) return 0
  if (change.type === 'reorder') {
    const { index, count, destination } = change
    const comes = index > at ? destination === at : index + count <= start && destination + count === at
    return comes ? count : 0
  }
  if (change.isTotal || across < (change.from ?? 0) || across > (change.to ?? Infinity)) return 0
  return change.intervals.find(({ index }) => index === at)?.count ?? 0
}

/**
 * What a sum right below a list reads when the last of its rows have gone: the heading, so that it is 0 and counts the next
 * row that comes between.
 */
function emptiedList(
  text: string,
  token: ReferenceToken,
  area: SheetArea,
  sum: CellPlace,
  change: ReferenceChange,
  { workbook }: WorkbookNames,
): SheetArea | undefined {
  if ((change.type !== 'delete' && change.type !== 'reorder') || change.axis !== 'row' || change.sheet !== area.sheet) {
    return undefined
  }
  if (sum.sheet !== area.sheet || sum.row !== area.bottom + 1 || area.top === 0 || !isSummedUp(text, token)) {
    return undefined
  }
  const end = change.type === 'reorder' ? change.index + change.count : 0
  const isGone =
    change.type === 'reorder'
      ? area.top >= change.index && area.bottom < end && sum.row >= end
      : !followedArea(area, change)
  const heading = isGone && changedArea({ ...area, top: area.top - 1, bottom: area.top - 1 }, change)
  if (!heading) return undefined
  const { cells } = workbook.sheet(area.sheet)!
  for (let column = area.left; column <= area.right; column++) {
    const value = cells.value(heading.top, column)
    if (typeof value === 'number' || (value !== null && COUNTING.test(text))) return undefined
  }
  return heading
}

/**
 * The formula of the cell `before` after a change, written for the cell `after`. Lists that new rows `joined` grow; they
 * are given for cells only, not for names, charts and the like.
 */
export function adjustFormula(
  text: string,
  before: CellPlace,
  after: CellPlace,
  change: ReferenceChange,
  names: WorkbookNames,
  joined?: JoinedLists,
  /** The same for what shows whole lists, such as a chart. */
  shown?: JoinedLists,
): Adjustment {
  const sheetName = (key: number) => names.workbook.sheet(key)?.name ?? ''
  // Names and charts are read from every sheet: where they named one, they go on doing so.
  const isCell = joined !== undefined
  let isChanged = false
  /** What the sheets of a span make of it, each for itself. */
  const span = (token: ReferenceToken, index: number): string | undefined => {
    const { prefix } = token
    if (!prefix?.lastSheet || prefix.book !== undefined || !isOneOfLists(tokens, index)) return undefined
    const areas = names.sheetSpan(prefix.sheet, prefix.lastSheet).map(({ key }) => areaOf(token, key))
    const next = areas.map((area) => changedOnSheets(area, change))
    if (next.every((area, at) => area === areas[at])) return undefined
    isChanged = true
    const left = next.filter((area) => area !== undefined)
    if (left.length === 0) return '#REF!'
    const written = left.map((area) => {
      const name = sheetName(area.sheet)
      return sheetPrefixText(name, name) + cornersText(...movedCorners(token, area))
    })
    return written.join(',')
  }
  const reference = (token: ReferenceToken): string | undefined => {
    const { prefix } = token
    if (prefix?.book !== undefined || prefix?.lastSheet !== undefined) return undefined
    const sheet = prefix ? names.sheetKey(prefix.sheet) : before.sheet
    if (sheet === undefined) return undefined
    const area = areaOf(token, sheet)
    if (change.type === 'growTable' && endsWithOwnRow(token, before, change)) return undefined
    const moved = emptiedList(text, token, area, before, change, names) ?? followedArea(area, change, before)
    const rows = (joined ?? shown)?.rowsOf(area, moved)
    const list = rows && (shown || isAboutList(text, token, area, before, change)) ? rows : undefined
    const added = !list && isSummedUp(text, token) ? addedBeforeSum(area, before, change) : 0
    const isRow = 'axis' in change && change.axis === 'row'
    const side = isRow ? 'bottom' : 'right'
    // A sum that moves in among its cells goes on with those before it.
    const isAmong =
      change.type === 'reorder' &&
      moved?.sheet === after.sheet &&
      contains(moved, after.row, after.column) &&
      !contains(area, before.row, before.column)
    const next = isAmong
      ? { ...moved, [side]: (isRow ? after.row : after.column) - 1 }
      : moved && (list || added)
        ? { ...moved, [side]: moved[side] + added, ...list }
        : moved
    if (next === area && after.sheet === before.sheet) return undefined
    if (!next) {
      isChanged = true
      return `${prefixText(text, token)}#REF!`
    }
    const size = (one: Area) => [one.bottom - one.top, one.right - one.left].join()
    if (size(next) !== size(area)) isChanged = true
    const keepsPrefix = prefix !== undefined && next.sheet === sheet
    const written = keepsPrefix
      ? prefixText(text, token)
      : next.sheet === after.sheet && (prefix === undefined || isCell)
        ? ''
        : sheetPrefixText(sheetName(next.sheet))
    return written + cornersText(...movedCorners(token, next))
  }
  const replace = (token: Token, index: number): string | undefined => {
    if (change.type === 'renameSheet' || change.type === 'deleteSheet' || change.type === 'moveSheet') {
      const renamed = renamedPrefix(text, token, change, names)
      if (renamed !== undefined && change.type !== 'renameSheet') isChanged = true
      return renamed === null ? '#REF!' : renamed
    }
    if (change.type === 'deleteLink') {
      const { prefix } = 'prefix' in token ? token : {}
      const number = Number(prefix?.book)
      if (!prefix || !(number >= change.number)) return undefined
      if (number > change.number) {
        return sheetPrefixText(prefix.sheet, prefix.lastSheet, String(number - 1)) + text.slice(prefix.end, token.end)
      }
      isChanged = true
      return '#REF!'
    }
    if (token.kind === 'reference') return span(token, index) ?? reference(token)
    if (token.kind === 'name' && change.type === 'renameName') {
      // Files mark what was a function when it was typed.
      const called = token.name.replace(/^_xleta\./i, '')
      if (token.prefix?.book !== undefined || called.toLowerCase() !== change.from.toLowerCase()) return undefined
      const seenFrom = token.prefix ? names.sheetKey(token.prefix.sheet) : before.sheet
      const known = names.name(called, seenFrom ?? -1)
      const isIt = known ? known.sheet === change.sheet : change.sheet === undefined || change.sheet === seenFrom
      return isIt ? prefixText(text, token) + change.to : undefined
    }
    if (token.kind !== 'table' && (token.kind !== 'name' || token.prefix)) return undefined
    if (!isAboutTables(change)) return undefined
    // Some programs write a table's name alone for its data.
    const part: TablePart =
      token.kind === 'table' ? parseTablePart(token.table, token.inner, token.start) : { table: token.name, rows: [] }
    const around = names.tableAt(before.sheet, before.row, before.column)
    const own = part.table || around?.table.name
    if (change.type === 'leaveTable') {
      if (own?.toLowerCase() !== around?.table.name.toLowerCase() || part.rows.join() !== 'thisRow') return undefined
      const read = around && resolveTablePart(around, part, before.row)
      if (!read) return undefined
      const at = (column: number): Corner => ({ row: read.top, column, isRowFixed: false, isColumnFixed: false })
      return cornersText(at(read.left), read.left === read.right ? undefined : at(read.right))
    }
    const changedName = change.type === 'renameTable' ? change.from : change.name
    if (own?.toLowerCase() !== changedName.toLowerCase()) return undefined
    if (change.type === 'cutTable') {
      const left = leftPart(part, change.columns)
      if (left === part) return undefined
      isChanged = true
      return left ? formatTablePart(left, false) : '#REF!'
    }
    if (change.type === 'renameTable') {
      const columns = new Map(Object.entries(change.columns ?? {}).map(([from, to]) => [from.toLowerCase(), to]))
      const column = (name: string | undefined) => name && (columns.get(name.toLowerCase()) ?? name)
      const [firstColumn, lastColumn] = [column(part.firstColumn), column(part.lastColumn)]
      return formatTablePart({ ...part, table: part.table && change.to, firstColumn, lastColumn }, false)
    }
    const table = names.table(change.name)
    const area = table && resolveTablePart(table, part, before.row)
    if (!area) return '#REF!'
    const isRow = part.rows.includes('thisRow')
    const corner = (row: number, column: number): Corner => ({ row, column, isRowFixed: !isRow, isColumnFixed: true })
    const isOne = area.top === area.bottom && area.left === area.right
    const prefix = area.sheet === after.sheet ? '' : sheetPrefixText(sheetName(area.sheet))
    return prefix + cornersText(corner(area.top, area.left), isOne ? undefined : corner(area.bottom, area.right))
  }
  const tokens = scanFormula(text)
  const changed = replaceTokens(text, replace, tokens)
  return { text: changed !== text && 'axis' in change ? joinSpans(changed, names) : changed, isChanged }
}

type TableChange = Extract<ReferenceChange, { type: 'renameTable' | 'cutTable' | 'deleteTable' | 'leaveTable' }>

const isAboutTables = (change: ReferenceChange): change is TableChange =>
  ['renameTable', 'cutTable', 'deleteTable', 'leaveTable'].includes(change.type)

/** What is left of a part when columns of its table have gone; the same when none of them is its own. */
function leftPart(
  part: TablePart,
  columns: Extract<ReferenceChange, { type: 'cutTable' }>['columns'],
): TablePart | undefined {
  const { firstColumn, lastColumn = firstColumn } = part
  if (firstColumn === undefined) return columns.some(({ isLeft }) => isLeft) ? part : undefined
  const ends = [firstColumn, lastColumn!].map((name) => columnIndex(columns, name))
  if (ends.includes(-1)) return part
  const own = columns.slice(Math.min(...ends), Math.max(...ends) + 1)
  const left = own.filter(({ isLeft }) => isLeft)
  if (left.length === own.length) return part
  return left.length ? { ...part, firstColumn: left[0]!.name, lastColumn: left.at(-1)!.name } : undefined
}

/**
 * Null when the token refers to a sheet that is gone. Several sheets end at the next one when their first or last goes, also
 * when it goes beyond the other end.
 */
function renamedPrefix(
  text: string,
  token: Token,
  change: Extract<ReferenceChange, { type: 'renameSheet' | 'deleteSheet' | 'moveSheet' }>,
  names: WorkbookNames,
): string | undefined | null {
  const prefix = 'prefix' in token ? token.prefix : undefined
  if (!prefix || prefix.book !== undefined) return undefined
  const is = (name: string | undefined, other: string) => name?.toLowerCase() === other.toLowerCase()
  if (change.type !== 'renameSheet') {
    const isMoved = change.type === 'moveSheet'
    if (prefix.lastSheet === undefined) return is(prefix.sheet, change.name) && !isMoved ? null : undefined
    const span = names.sheetSpan(prefix.sheet, prefix.lastSheet).map(({ name }) => name)
    if (isMoved) {
      const [from, to] = [span[0]!, span.at(-1)!].map((name) => change.order.indexOf(name))
      // Two sheets that only changed places are both meant still.
      if (from! <= to! || (span.length === 2 && from! === to! + 1)) return undefined
    }
    const left = span.filter((name) => !is(name, change.name))
    if (left.length === span.length) return undefined
    if (left.length === 0) return null
    const [first, last] = [left[0]!, left.at(-1)!]
    return sheetPrefixText(first, first === last ? undefined : last) + text.slice(prefix.end, token.end)
  }
  if (!is(prefix.sheet, change.from) && !is(prefix.lastSheet, change.from)) return undefined
  const renamed = (name: string) => (is(name, change.from) ? change.to : name)
  const written = sheetPrefixText(renamed(prefix.sheet), prefix.lastSheet && renamed(prefix.lastSheet))
  return written + text.slice(prefix.end, token.end)
}

export function areaOf({ first, last = first }: Pick<ReferenceToken, 'first' | 'last'>, sheet: number): SheetArea {
  const [rows, columns] = [
    [first.row ?? 0, last.row ?? LAST_ROW],
    [first.column ?? 0, last.column ?? LAST_COLUMN],
  ]
  return {
    sheet,
    top: Math.min(...rows),
    left: Math.min(...columns),
    bottom: Math.max(...rows),
    right: Math.max(...columns),
  }
}

/** The written corners at their new places, in the order in which they were written. */
function movedCorners({ first, last }: ReferenceToken, area: Area): [Corner, Corner | undefined] {
  const place = (corner: Corner, other: Corner, isFirst: boolean): Corner => {
    const isUpper = corner.row === other.row ? isFirst : (corner.row ?? 0) < (other.row ?? 0)
    const isLeft = corner.column === other.column ? isFirst : (corner.column ?? 0) < (other.column ?? 0)
    return {
      ...corner,
      row: corner.row === undefined ? undefined : isUpper ? area.top : area.bottom,
      column: corner.column === undefined ? undefined : isLeft ? area.left : area.right,
    }
  }
  if (!last) {
    const isOne = area.top === area.bottom && area.left === area.right
    return [place(first, first, true), isOne ? undefined : { ...first, row: area.bottom, column: area.right }]
  }
  return [place(first, last, true), place(last, first, false)]
}
