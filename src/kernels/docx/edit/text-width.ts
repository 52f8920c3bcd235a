import { type TableBlock, type TableCell, tableCellGrid, twipsOf, type WordSection } from '@/word/model'
import type { DocumentEdit } from './document-edit'

/** The section that a block of the body lies in. */
export function sectionAt(edit: DocumentEdit, blockId: string | undefined): WordSection | undefined {
  const sections = edit.get('sections')
  const position = blockId === undefined ? edit.blocks.length : (edit.blocks.positionOf(blockId) ?? 0)
  if (sections.length < 2) return sections[0]
  let index = 0
  for (let at = 0; at < position; at++) if (edit.blocks.at(at)!.type === 'sectionBreak') index++
  return sections[Math.min(index, sections.length - 1)]
}

/** Between a cell's edge and its text. */
function marginOf({ cellPaddingPt: padding }: TableBlock, { style }: TableCell, side: 'left' | 'right'): number {
  const own = twipsOf(style?.[`padding-${side}`])
  return own ?? ((typeof padding === 'number' ? padding : padding?.[side]) ?? 5.4) * 20
}

const LETTER = { width: 816, left: 96, right: 96 }

/**
 * How wide a line can be at a block, in twentieths of a point: its column's width, or its cell's. `columnCount` are the
 * columns that the section is about to have.
 */
export function textWidthAt(edit: DocumentEdit, blockId: string | undefined, columnCount?: number): number {
  const { table, cell } = (blockId !== undefined && !edit.blocks.isTopLevel(blockId) && edit.cellAround(blockId)) || {}
  if (table && cell) {
    const width = twipsOf(cell.width) ?? lineWidthIn(edit, blockId, columnCount) - widthBeside(table, cell)
    return Math.max(240, width - marginOf(table, cell, 'left') - marginOf(table, cell, 'right'))
  }
  return lineWidthIn(edit, blockId, columnCount)
}

/** The columns beside a cell, as wide as they are: those of tables from web pages have no other width. */
function widthBeside(table: TableBlock, cell: TableCell): number {
  const { columnStart = 0, columnEnd = 0 } = tableCellGrid(table).find((one) => one.cell.id === cell.id) ?? {}
  const others = (table.columns ?? []).filter((_, at) => at < columnStart || at > columnEnd)
  return others.reduce((sum, { width }) => sum + (twipsOf(width) ?? 0), 0)
}

function lineWidthIn(edit: DocumentEdit, blockId: string | undefined, columnCount?: number): number {
  const section = sectionAt(edit, blockId)
  const width = section?.pageSize?.width ?? LETTER.width
  const { left = LETTER.left, right = LETTER.right, gutter = 0 } = section?.pageMargins ?? {}
  const columns = Math.max(1, columnCount ?? section?.columnCount ?? 1)
  const track = columnCount === undefined ? section?.columnTracks?.[0]?.width : undefined
  const text = width - left - right - gutter
  return Math.round((track ?? (text - (section?.columnGap ?? 48) * (columns - 1)) / columns) * 15)
}
