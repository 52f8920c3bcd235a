import {
  cellsIn,
  type CellPosition,
  formatCellAddress,
  parseCellAddress,
  type SheetCells,
  type WorksheetState,
} from '../../session'

export type AnnotationKind = 'comment' | 'note'

const notes = new WeakMap<SheetCells, readonly string[]>()

/** Cells of a sheet that have comments or notes, row by row. */
export function annotationAddresses(
  { cells, threadedComments }: Pick<WorksheetState, 'cells' | 'threadedComments'>,
  kind: AnnotationKind,
): readonly string[] {
  if (kind === 'comment') {
    const places = threadedComments.filter(({ parentId }) => !parentId).map(({ address }) => parseCellAddress(address))
    return [...new Set(places.toSorted(compare).map(formatCellAddress))]
  }
  let found = notes.get(cells)
  if (!found) {
    found = [...cellsIn(cells)].filter(({ cell }) => cell.note).map(formatCellAddress)
    notes.set(cells, found)
  }
  return found
}

const compare = (one: CellPosition, other: CellPosition) => one.row - other.row || one.column - other.column

/** The next one after a cell, or the one before it; from the ends it goes round. */
export function adjacentAnnotation(addresses: readonly string[], from: CellPosition, step: 1 | -1): string | undefined {
  const ordered = step > 0 ? addresses : addresses.toReversed()
  return ordered.find((address) => compare(parseCellAddress(address), from) * step > 0) ?? ordered[0]
}
