import type { EditorAction } from './actions'

/** Counted from 0. */
export interface CellPlace {
  readonly row: number
  readonly column: number
}

/** Where a cell of a table stands by now; nothing when it is gone. */
export type CellNow = (
  table: { readonly slideId: string; readonly elementId: string },
  cell: CellPlace,
) => CellPlace | undefined

function lineAfter(line: number, isInserted: boolean, index: number, count: number): number | undefined {
  if (line < index) return line
  if (isInserted) return line + count
  return line < index + count ? undefined : line - count
}

/** Where a cell of a table stands once these have inserted and deleted rows and columns; nothing when it is gone. */
export function cellAfter(
  actions: readonly EditorAction[],
  table: { readonly slideId: string; readonly elementId: string },
  cell: CellPlace,
): CellPlace | undefined {
  let { row, column }: { row?: number | undefined; column?: number | undefined } = cell
  for (const action of actions) {
    if (!('elementId' in action) || action.elementId !== table.elementId || action.slideId !== table.slideId) continue
    switch (action.type) {
      case 'insertTableRows':
      case 'deleteTableRows':
        row = lineAfter(row, action.type === 'insertTableRows', action.index, action.count ?? 1)
        break
      case 'insertTableColumns':
      case 'deleteTableColumns':
        column = lineAfter(column, action.type === 'insertTableColumns', action.index, action.count ?? 1)
        break
    }
    if (row === undefined || column === undefined) return undefined
  }
  return row === cell.row && column === cell.column ? cell : { row, column }
}
