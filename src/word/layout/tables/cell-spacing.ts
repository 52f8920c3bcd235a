/*
 * Sets the space before or after a paragraph to 0 wherever crossCellContextualSpacing names it, in
 * nested tables too. dropCellContextualSpacing asks its cache first and else has drop rebuild the
 * table from blocks up to rows. Whatever holds no change keeps its identity, which matters because
 * column widths are remembered by the rows array.
 */
import { mergeParagraphSpacing, type TableBlock, type TableCell, type WordBlock, type WordStyle } from '@/word/model'
import { crossCellContextualSpacing, type SpacingSuppressions } from '../rules/spacing'

/**
 * One result per table object, for the styles array it was last asked with. Styles are compared by
 * identity, so an equal copy computes anew.
 */
const known = new WeakMap<TableBlock, { readonly styles: readonly WordStyle[]; readonly table: TableBlock }>()

/**
 * A table without the spaces that neighbouring cells drop: to Word the last paragraph of a cell and the first of the next
 * one follow each other.
 */
export function dropCellContextualSpacing(table: TableBlock, styles: readonly WordStyle[]): TableBlock {
  const entry = known.get(table)
  if (entry?.styles === styles) return entry.table
  const dropped = drop(table, styles, crossCellContextualSpacing(table, styles))
  known.set(table, { styles, table: dropped })
  return dropped
}

function drop(table: TableBlock, styles: readonly WordStyle[], spaces: SpacingSuppressions): TableBlock {
  const blockOf = (block: WordBlock): WordBlock => {
    if (block.type === 'table') return dropCellContextualSpacing(block, styles)
    const own = block.type === 'paragraph' ? spaces.get(block.id) : undefined
    if (!own || block.type !== 'paragraph') return block
    // A side that isn't suppressed stays out of the change.
    const change = { ...(own.spaceBeforePt && { spaceBeforePt: 0 }), ...(own.spaceAfterPt && { spaceAfterPt: 0 }) }
    return { ...block, format: mergeParagraphSpacing(block.format, change) }
  }
  const cellOf = (cell: TableCell): TableCell => {
    const blocks = cell.blocks.map(blockOf)
    return blocks.every((block, index) => block === cell.blocks[index]) ? cell : { ...cell, blocks }
  }
  const rows = table.rows.map((row) => {
    const cells = row.cells.map(cellOf)
    return cells.every((cell, index) => cell === row.cells[index]) ? row : { ...row, cells }
  })
  return rows.every((row, index) => row === table.rows[index]) ? table : { ...table, rows }
}
