import type { TableBlock } from '@/word/model'
import { sourceOf } from '../blocks/paragraph-piece'

const places = new WeakMap<TableBlock['rows'], ReadonlyMap<string, number>>()

function placesOf(rows: TableBlock['rows']): ReadonlyMap<string, number> {
  let known = places.get(rows)
  if (!known) places.set(rows, (known = new Map(rows.map((row, index) => [row.id, index]))))
  return known
}

/** Where a row of a table's piece stands in the whole table, by which styles tell first, last and banded rows. */
export function sourceRow(table: TableBlock, rowIndex: number): { table: TableBlock; rowIndex: number } {
  const source = sourceOf(table)
  if (source === table || source.type !== 'table') return { table, rowIndex }
  const index = placesOf(source.rows).get(table.rows[rowIndex]?.id ?? '')
  return index === undefined ? { table, rowIndex } : { table: source, rowIndex: index }
}
