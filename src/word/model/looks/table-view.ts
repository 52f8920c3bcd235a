import { sha256 } from '@noble/hashes/sha2.js'
import { bytesToHex } from '@noble/hashes/utils.js'
import type { TableBlock } from '../records/block'
import { blockPlainText } from '../text/text'

/** The key of the cell that stands in a keyed row and column of a table bound to data. */
export const tableCellKey = (rowKey: string, columnKey: string): string => `${rowKey}/${columnKey}`

/** What a table says, as a short text: its cells with their keys and spans, not their looks, ids or view state. */
export function tableViewSignature({ clientKey, rows }: TableBlock): string {
  const content = rows.map((row) => [
    row.clientKey ?? null,
    row.cells.map(({ clientKey: key = null, columnSpan = 1, rowSpan = 1, blocks }) => [
      key,
      columnSpan,
      rowSpan,
      blocks.map(blockPlainText).join('\n'),
    ]),
  ])
  return `sha256-${bytesToHex(sha256(new TextEncoder().encode(JSON.stringify([clientKey ?? null, content]))))}`
}
