import type { AiCommandInput } from '@/core/ai'
import {
  controlsWithin,
  type DocxCommand,
  fillMisfit,
  findBlock,
  firstFilledRow,
  paragraphsOf,
  paragraphText,
  tracksChanges,
  type WordDocument,
} from '@/word/model'
import { invalid } from '../errors'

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
  const start = firstFilledRow(table, fill)
  const texts = values.flatMap((line, index): readonly AiCommandInput[] =>
    (rows[start + index]?.cells ?? []).flatMap((cell, column): readonly AiCommandInput[] => {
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
  const kept = Math.min(rows.length, Math.max(1, start + values.length))
  const gone = rows.slice(kept).map(({ id }) => id)
  const missing = values.slice(Math.max(0, rows.length - start))
  return [
    ...texts,
    ...(gone.length > 0 ? [{ type: 'table.row.delete', tableId, rowIds: gone }] : []),
    ...(missing.length > 0
      ? [{ type: 'table.row.insert', tableId, afterRowId: rows.at(-1)!.id, count: missing.length, values: missing }]
      : []),
  ]
}
