import type { AiCommandInput } from '@/core/ai'
import { type DocxCommand, findTable, presetBorders, type WordDocument } from '@/word/model'

/** The format of a table. Lines that are asked for take the place of all that it has, also of those of single cells. */
export function formatTable(document: WordDocument, command: AiCommandInput): readonly DocxCommand[] {
  const { format, ...rest } = command as unknown as DocxCommand<'table.format'>
  const { borderPreset, ...others } = format
  const table = findTable(document, rest.tableId)
  // A new style brings lines of its own, which show where the table has none.
  const isRestyled = typeof others.styleId === 'string' && others.styleId !== table?.styleId
  if (typeof borderPreset !== 'string' && !others.borders && !isRestyled) return [{ ...rest, format }]
  const borders = others.borders ?? (typeof borderPreset === 'string' ? presetBorders(borderPreset) : {})
  const cells = table?.rows.flatMap((row) => row.cells) ?? []
  const cellIds = cells.filter((cell) => cell.borders).map(({ id }) => id)
  return [
    { ...rest, format: { ...others, borders, borderPreset: null } },
    ...(cellIds.length > 0
      ? [{ type: 'table.cell.format', tableId: rest.tableId, cellIds, format: { borders: null } } as const]
      : []),
  ]
}
