import {
  type ClipboardFragment,
  type DocxCommand,
  findTopLevelBlock,
  isEmptyInlines,
  paragraphsOf,
  type TableBlock,
  TableDraft,
  type WordBlock,
  type WordDocument,
} from '@/word/model'
import { isDiagram } from './to-markdown'

type Part = ClipboardFragment['part']

const isMeant = (block: WordBlock) => block.type !== 'paragraph' || !isEmptyInlines(block.children)

const alignmentOf = ([block]: readonly WordBlock[]) =>
  block?.type === 'paragraph' ? block.format.alignment : undefined

/** How cells come into a table; nothing where it has no room for them. */
function partFor(table: TableBlock, column: number, piece: TableBlock, part: Part): Part {
  const [own, given] = [new TableDraft(table, 0), new TableDraft(piece, 0)]
  if (part === 'rows' && given.columnCount === own.columnCount) return part
  const isSettings = table.sourceType === 'markdown:frontmatter'
  if (part === 'columns' && given.rows.length === own.rows.length && !isSettings) return part
  const beyond = column + given.columnCount - own.columnCount
  return beyond <= (isSettings ? 0 : own.columnCount) ? 'cells' : undefined
}

/** Cells in the look of those that they come among: only the first row of a table is its head, and columns have a side. */
function amongCells(piece: TableBlock, sides: readonly ReturnType<typeof alignmentOf>[]): TableBlock {
  const aligned = (block: WordBlock, column: number): WordBlock => {
    if (block.type !== 'paragraph') return block
    const { alignment: _, ...format } = block.format
    // New columns are like the last one.
    const alignment = sides[Math.min(column, sides.length - 1)]
    return { ...block, format: { ...format, ...(alignment && { alignment }) } }
  }
  const rows = piece.rows.map((row) => ({
    ...row,
    isHeader: false,
    cells: row.cells.map((cell, column) => {
      const { shading: _, ...own } = cell
      return { ...own, blocks: cell.blocks.map((block) => aligned(block, column)) }
    }),
  }))
  return { ...piece, rows }
}

/**
 * What is pasted into a table that Markdown could not write within a cell: other cells fill those from the caret on, and
 * the rest comes below the table. Nothing for words, and for what goes elsewhere.
 */
export function pasteIntoTable(
  document: WordDocument,
  { at, fragment, ...command }: DocxCommand<'fragment.insert'>,
  part: Part,
): DocxCommand[] | undefined {
  const table = findTopLevelBlock(document, at.blockId)
  const blocks = fragment.blocks.filter(isMeant)
  if (table?.type !== 'table') return undefined
  if (blocks.every((block) => block.type === 'paragraph' && !isDiagram(block))) return undefined
  const [piece, ...others] = blocks
  if (piece?.type === 'table' && !others.length) {
    const { places } = new TableDraft(table, 0)
    const { column } = places.find(({ cell }) => paragraphsOf(cell).some(({ id }) => id === at.blockId))!
    const own = partFor(table, column, piece, part)
    const head = table.rows[0]!.cells.slice(own === 'cells' ? column : 0)
    const sides = head.map(({ blocks: words }) => alignmentOf(words))
    // Whole columns bring their own head and side.
    const cells = own === 'columns' ? piece : amongCells(piece, sides)
    if (own) return [{ ...command, at, fragment: { ...fragment, part: own, blocks: [cells] } }]
  }
  const id = `markdown-below-${table.id}-${Date.now().toString(36)}`
  const line = (own: string, after: string) =>
    ({ type: 'paragraph.insert', id: own, after, inheritTypography: false }) as const
  // Side by side, two tables would look like one.
  return [
    line(`${id}-between`, table.id),
    line(id, `${id}-between`),
    { ...command, at: { blockId: id, offset: 0 }, fragment },
  ]
}
