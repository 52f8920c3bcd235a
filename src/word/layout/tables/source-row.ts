import type { TableBlock, TableGridEntry } from '@/word/model'
import { sourceOf } from '../blocks/paragraph-piece'

const places = new WeakMap<TableBlock['rows'], ReadonlyMap<string, number>>()

function placesOf(rows: TableBlock['rows']): ReadonlyMap<string, number> {
  let known = places.get(rows)
  if (!known) {
    known = new Map(rows.flatMap(({ cells }, index) => cells.map(({ id }) => [id, index] as const)))
    places.set(rows, known)
  }
  return known
}

/**
 * Where a cell of a table's piece begins in the whole table, by which styles tell first, last and banded rows. The rest of
 * a merged cell belongs to the row in which that began.
 */
export function sourceRow(
  table: TableBlock,
  { cell, rowIndex }: TableGridEntry,
): { table: TableBlock; rowIndex: number } {
  const source = sourceOf(table)
  if (source === table || source.type !== 'table') return { table, rowIndex }
  const index = placesOf(source.rows).get(cell.id)
  return index === undefined ? { table, rowIndex } : { table: source, rowIndex: index }
}
