/*
 * Finds the paragraph that a caret moves to vertically, across blocks, cells and nested tables.
 * `beyond` leaves a block, first for its sibling, then for the next row, then out of the table;
 * `enter` goes into what it meets, down to a paragraph. They call each other until one is found or
 * the document ends.
 */
import {
  locateBlock,
  type ParagraphBlock,
  type TableBlock,
  tableCellGrid,
  type TableGridEntry,
  type WordBlock,
  type WordDocument,
} from '@/word/model'

type Step = 1 | -1

/**
 * The paragraph above or below another one; in tables, that of the cell above or below. `distanceTo` tells how far beside a
 * cell the caret's column runs, and nothing of cells that aren't drawn.
 */
export function verticalNeighbour(
  { blocks }: Pick<WordDocument, 'blocks'>,
  blockId: string,
  step: Step,
  distanceTo: (cellId: string) => number | undefined,
): ParagraphBlock | undefined {
  function inRow(table: TableBlock, row: number, columnIndex?: number): ParagraphBlock | undefined {
    const cells = tableCellGrid(table).filter(({ rowIndex, rowEndIndex }) => rowIndex <= row && row <= rowEndIndex)
    const isBelow = (one: (typeof cells)[number]) =>
      columnIndex !== undefined && one.columnStart <= columnIndex && columnIndex <= one.columnEnd
    // Distances of 40, 0 and 25 choose the second cell. A cell that isn't drawn counts as 0 if it
    // covers the column left behind, and otherwise comes last; ties go to the first cell.
    const away = cells.map((one) => distanceTo(one.cell.id) ?? (isBelow(one) ? 0 : Number.MAX_VALUE))
    const entry = cells[away.indexOf(Math.min(...away))]
    return entry && within(entry.cell.blocks)
  }
  const within = (list: readonly WordBlock[]) => {
    const edge = step > 0 ? list[0] : list.at(-1)
    return edge && enter(edge)
  }
  function enter(block: WordBlock): ParagraphBlock | undefined {
    if (block.type === 'paragraph') return block
    const found = block.type === 'table' ? inRow(block, step > 0 ? 0 : block.rows.length - 1) : undefined
    // A block without a paragraph to enter is stepped over in the same direction.
    return found ?? beyond(block.id)
  }
  function beyond(id: string): ParagraphBlock | undefined {
    const place = locateBlock(blocks, id)
    const next = place?.blocks[place.index + step]
    if (next) return enter(next)
    const around = place && cellOf(blocks, place.blocks)
    if (!around) return undefined
    const { table, entry } = around
    // Counts from the edge of a merged cell: one over rows 1 to 2 leads down to row 3 and up to
    // row 0.
    const row = step > 0 ? entry.rowEndIndex + 1 : entry.rowIndex - 1
    return table.rows[row] ? inRow(table, row, entry.columnStart) : beyond(table.id)
  }
  return beyond(blockId)
}

/** The cell that a list of blocks is the content of. */
function cellOf(
  blocks: readonly WordBlock[],
  content: readonly WordBlock[],
): { readonly table: TableBlock; readonly entry: TableGridEntry } | undefined {
  for (const table of blocks) {
    if (table.type !== 'table') continue
    // Compares the array itself, so `content` has to be the very list that the cell holds, not a
    // copy.
    const entry = tableCellGrid(table).find(({ cell }) => cell.blocks === content)
    if (entry) return { table, entry }
    for (const { cells } of table.rows) {
      for (const cell of cells) {
        const found = cellOf(cell.blocks, content)
        if (found) return found
      }
    }
  }
  return undefined
}
