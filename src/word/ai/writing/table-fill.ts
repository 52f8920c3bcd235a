/*
 * Breaks a table fill into commands for single cells and rows, or returns undefined when the table
 * isn't found or has no need of it. Existing rows get new cell texts first, then surplus rows are
 * deleted, and lines that found no row are inserted together as new ones.
 */
import type { AiCommandInput } from '@/core/ai'
import {
  controlsWithin,
  type DocxCommand,
  filledRows,
  filledRowsEnd,
  fillMisfit,
  findBlock,
  paragraphsOf,
  paragraphText,
  type TableRow,
  tracksChanges,
  type WordDocument,
} from '@/word/model'
import { invalid } from '../errors'

/**
 * New rows follow the one before `at`: 2 puts them after `rows[1]`. At 0 nothing precedes them, so
 * they go before the first row, which therefore has to exist.
 */
const placeOf = (rows: readonly TableRow[], at: number) =>
  at > 0 ? { afterRowId: rows[at - 1]!.id } : { beforeRowId: rows[0]!.id }

/**
 * While changes are tracked, a table is filled cell by cell and row by row, so that people can see and refuse each
 * change. So is one with content controls, which take what belongs into them.
 */
export function fillByCells(document: WordDocument, command: AiCommandInput): readonly AiCommandInput[] | undefined {
  const fill = command as AiCommandInput & DocxCommand<'table.fill'>
  const { tableId, values } = fill
  const table = findBlock(document, tableId)
  if (table?.type !== 'table') return undefined
  const holdsControls = () => paragraphsOf({ blocks: [table] }).some((one) => controlsWithin(document, one).length > 0)
  if (!tracksChanges(document) && !holdsControls()) return undefined
  const { rows } = table
  const misfit = fillMisfit(table, fill)
  if (misfit) throw invalid(misfit)
  const filled = filledRows(table, fill)
  const { before, after } = filledRowsEnd(table, fill)
  const texts = values.flatMap((line, index): readonly AiCommandInput[] =>
    (filled[index]?.cells ?? []).flatMap((cell, column): readonly AiCommandInput[] => {
      // The first paragraph stays and takes the text, while the blocks after it are deleted as one
      // range. A line shorter than the row empties the remaining cells, as a missing value counts
      // as ''.
      const [first, ...others] = cell.blocks
      const text = line[column] ?? ''
      if (first?.type !== 'paragraph') return []
      return [
        ...(paragraphText(first) === text ? [] : [{ type: 'paragraph.setText', blockId: first.id, text }]),
        ...(others.length > 0
          ? [{ type: 'range.deleteBetween', startBlockId: others[0]!.id, endBlockId: others.at(-1)!.id }]
          : []),
      ]
    }),
  )
  const gone = rows.slice(after, before).map(({ id }) => id)
  // Three lines for two filled rows leave the third here, with a count of 1.
  const missing = values.filter((_, index) => !filled[index])
  return [
    ...texts,
    ...(gone.length > 0 ? [{ type: 'table.row.delete', tableId, rowIds: gone }] : []),
    ...(missing.length > 0
      ? [{ type: 'table.row.insert', tableId, ...placeOf(rows, before), count: missing.length, values: missing }]
      : []),
  ]
}
