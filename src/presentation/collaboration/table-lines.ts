import type { CellNow, EditorAction, PptxDocument, PptxTableElement } from '../model'

/*
 * Actions name rows and columns by their numbers, which change while others insert and delete some. Here each has a name
 * that stays with it: its first number, or what has made it.
 */

type Axis = 'rows' | 'columns'

/** The names by table, of those only that have other rows or columns than at first. */
export type TableLines = ReadonlyMap<string, Readonly<Record<Axis, readonly string[]>>>

type Table = Pick<Extract<EditorAction, { type: 'insertTableRows' }>, 'slideId' | 'elementId'>

const keyOf = ({ slideId, elementId }: Table) => JSON.stringify([slideId, elementId])

export const tableIn = (deck: PptxDocument, { slideId, elementId }: Table) =>
  deck.slides
    .find(({ id }) => id === slideId)
    ?.elements.find((one): one is PptxTableElement => one.id === elementId && one.type === 'table')

const AXES = {
  insertTableRows: 'rows',
  deleteTableRows: 'rows',
  insertTableColumns: 'columns',
  deleteTableColumns: 'columns',
} satisfies Partial<Record<EditorAction['type'], Axis>>

type LineAction = Extract<EditorAction, { type: keyof typeof AXES }>

/** Whether cells have other numbers afterwards. */
export const isLineAction = (action: EditorAction): action is LineAction => action.type in AXES

/** The names once these actions have been done with the deck. */
export function linesAfter(
  lines: TableLines,
  deck: PptxDocument,
  { id, intents }: { readonly id: string; readonly intents: readonly EditorAction[] },
): TableLines {
  if (!intents.some(isLineAction)) return lines
  const next = new Map(lines)
  intents.forEach((action, at) => {
    const table = isLineAction(action) && tableIn(deck, action)
    if (!table) return
    const { type, index, count = 1 } = action
    const key = keyOf(action)
    const known = next.get(key) ?? {
      rows: table.rows.map((_, row) => `${row}`),
      columns: table.colWidths.map((_, column) => `${column}`),
    }
    const isNew = type.startsWith('insert')
    const made = isNew ? Array.from({ length: count }, (_, line) => `${id} ${at} ${line}`) : []
    const axis = AXES[type]
    next.set(key, { ...known, [axis]: known[axis].toSpliced(index, isNew ? 0 : count, ...made) })
  })
  return next
}

function lineNow(before: TableLines, now: TableLines, table: Table, axis: Axis, line: number): number | undefined {
  const key = keyOf(table)
  const [old, present] = [before.get(key)?.[axis], now.get(key)?.[axis]]
  if (old === present) return line
  // What came to the end in other ways has its number for a name.
  const name = old?.[line] ?? `${line}`
  const found = present ? present.indexOf(name) : Number(name)
  return found >= 0 ? found : undefined
}

export const followCells =
  (before: TableLines, now: TableLines): CellNow =>
  (table, cell) => {
    const row = lineNow(before, now, table, 'rows', cell.row)
    const column = lineNow(before, now, table, 'columns', cell.column)
    return row === undefined || column === undefined ? undefined : { row, column }
  }

/** What was to be done with cells, rows and columns before, for the same ones now. Nothing when they are gone. */
export function followActions(before: TableLines, now: TableLines) {
  const cellNow = followCells(before, now)
  /** New ones stay behind the one that they were put behind, or before the next one. */
  function gapNow(table: Table, axis: Axis, index: number): number | undefined {
    const behind = index > 0 ? lineNow(before, now, table, axis, index - 1) : undefined
    return behind === undefined ? lineNow(before, now, table, axis, index) : behind + 1
  }
  return (action: EditorAction): EditorAction | undefined => {
    switch (action.type) {
      case 'insertTableRows':
      case 'insertTableColumns': {
        const index = gapNow(action, AXES[action.type], action.index)
        if (index === action.index) return action
        return index === undefined ? undefined : { ...action, index }
      }
      case 'deleteTableRows':
      case 'deleteTableColumns': {
        const { index, count = 1 } = action
        const [first, last] = [index, index + count - 1].map((line) =>
          lineNow(before, now, action, AXES[action.type], line),
        )
        // Somebody else's have come between.
        if (first === undefined || last !== first + count - 1) return undefined
        return first === index ? action : { ...action, index: first }
      }
      case 'updateTableCell': {
        const { rowIndex, columnIndex } = action
        const cell = cellNow(action, { row: rowIndex, column: columnIndex })
        if (cell?.row === rowIndex && cell.column === columnIndex) return action
        return cell && { ...action, rowIndex: cell.row, columnIndex: cell.column }
      }
      case 'updateTableCellStyle': {
        const { range } = action
        if (!range) return action
        const start = cellNow(action, { row: range.startRow, column: range.startColumn })
        const end = cellNow(action, { row: range.endRow, column: range.endColumn })
        if (!start || !end) return undefined
        const next = { startRow: start.row, startColumn: start.column, endRow: end.row, endColumn: end.column }
        const isSame = (Object.keys(next) as (keyof typeof next)[]).every((side) => next[side] === range[side])
        return isSame ? action : { ...action, range: next }
      }
      default:
        return action
    }
  }
}
