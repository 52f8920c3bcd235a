import type { AiCommandInput } from '@/core/ai'
import { type DocxCommand, findTable, presetBorders, type WordDocument } from '@/word/model'

/** The format of a table. Lines that are asked for take the place of all that it has, also of those of single cells. */
export function formatTable(document: WordDocument, command: AiCommandInput): readonly DocxCommand[] {
  const { format, ...rest } = command as unknown as DocxCommand<'table.format'>
  const { borderPreset, ...others } = format
  if (typeof borderPreset !== 'string' && !others.borders) return [{ ...rest, format }]
  const borders = others.borders ?? presetBorders(borderPreset as string)
  const cells = findTable(document, rest.tableId)?.rows.flatMap((row) => row.cells) ?? []
  const cellIds = cells.filter((cell) => cell.borders).map(({ id }) => id)
  return [
    { ...rest, format: { ...others, borders, borderPreset: null } },
    ...(cellIds.length > 0
      ? [{ type: 'table.cell.format', tableId: rest.tableId, cellIds, format: { borders: null } } as const]
      : []),
  ]
}
