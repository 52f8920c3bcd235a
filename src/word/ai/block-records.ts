/*
 * Turns the model's paragraphs and tables into plain records for applications. blockDetails
 * answers for ids that the caller names, with formats, runs and cells; readingText gives shorter
 * entries for blocks in their order. Both first ask sensitiveBlocks which ids are hidden, and hand
 * that set on.
 */
import {
  blockPlainText,
  childrenOf,
  type InlineNode,
  inlineLength,
  paragraphText,
  type ParagraphBlock,
  type TableBlock,
  tableCellGrid,
  type WordBlock,
  type WordDocument,
  walkBlocks,
} from '@/word/model'

/**
 * Put in the place of hidden text instead of an empty string, which would look like a block
 * without content.
 */
export const redacted = '[REDACTED]'

/** Blocks whose content connected applications must not see. */
export function sensitiveBlocks({ contentControls }: WordDocument): ReadonlySet<string> {
  const hidden = contentControls.filter(({ binding }) => binding?.sensitive)
  return new Set(hidden.flatMap(({ blockIds }) => blockIds ?? []))
}

/** The text of a paragraph in stretches of one format, by offsets that positions use. */
function runsOf({ children }: ParagraphBlock) {
  // Runs inside a container, such as a link, count on from where the container begins: "Hi " and a
  // link around "you" give runs 0–3 and 3–6.
  const runs: { start: number; end: number; text: string; format?: unknown }[] = []
  const visit = (nodes: readonly InlineNode[], from: number) => {
    let start = from
    for (const node of nodes) {
      const end = start + inlineLength([node])
      const inner = childrenOf(node)
      if (node.type === 'text') {
        const { text, format } = node
        runs.push({ start, end, text, ...(format && Object.keys(format).length && { format }) })
      } else if (inner) visit(inner, start)
      // Nodes without text add no run but still move the offset, so later runs keep the offsets
      // that commands use.
      start = end
    }
  }
  visit(children, 0)
  return runs
}

/**
 * Runs carry text, too, so a hidden paragraph gets none. An outlineLevel of 0 is a level, hence
 * the test against undefined.
 */
function paragraphRecord(paragraph: ParagraphBlock, isHidden: boolean) {
  const { id, styleId, outlineLevel, listId, listLevel, numbering, format } = paragraph
  return {
    id,
    kind: 'paragraph',
    text: isHidden ? redacted : paragraphText(paragraph),
    ...(styleId && { styleId }),
    ...(outlineLevel !== undefined && { outlineLevel }),
    ...(listId && { listId, listLevel: listLevel ?? 0 }),
    ...(numbering?.marker && { marker: numbering.marker }),
    format,
    runs: isHidden ? [] : runsOf(paragraph),
  }
}

export interface RowWindow {
  readonly rowFrom?: number
  readonly rowLimit?: number
}

function tableRecord(table: TableBlock, hidden: ReadonlySet<string>, { rowFrom = 0, rowLimit = Infinity }: RowWindow) {
  const { id, styleId, alignment, rows } = table
  // Position in the row isn't the column: after a cell that spans two columns, the second cell has
  // index 1 but column 2.
  const columns = new Map(tableCellGrid(table).map(({ cell, columnStart }) => [cell.id, columnStart]))
  // With 20 rows, rowFrom 10 and rowLimit 5 this is 15, given back as nextRowFrom for the next
  // call. With 12 rows it stops at 12 and nextRowFrom is left out.
  const next = Math.min(rows.length, rowFrom + rowLimit)
  return {
    id,
    kind: 'table',
    ...(styleId && { styleId }),
    ...(alignment && { alignment }),
    rowCount: rows.length,
    rowFrom,
    ...(next < rows.length && { nextRowFrom: next }),
    rows: rows.slice(rowFrom, next).map((row) => ({
      id: row.id,
      cells: row.cells.map((cell, index) => {
        // One hidden block hides the text of its whole cell, because the cell's blocks are joined
        // into one string.
        const isHidden = hidden.has(id) || cell.blocks.some((block) => hidden.has(block.id))
        return {
          id: cell.id,
          columnIndex: columns.get(cell.id) ?? index,
          ...(cell.columnSpan && cell.columnSpan > 1 && { columnSpan: cell.columnSpan }),
          ...(cell.rowSpan && cell.rowSpan > 1 && { rowSpan: cell.rowSpan }),
          text: isHidden ? redacted : cell.blocks.map(blockPlainText).join('\n'),
          blockIds: cell.blocks.map((block) => block.id),
        }
      }),
    })),
  }
}

/** The details of named blocks, in the order of their ids. */
export function blockDetails(document: WordDocument, blockIds: readonly string[], window: RowWindow = {}) {
  const wanted = new Set(blockIds)
  const hidden = sensitiveBlocks(document)
  const found = new Map<string, object>()
  walkBlocks(document.blocks, (block, cell) => {
    // The first block with an id counts; a later one with the same id doesn't replace it.
    if (!wanted.has(block.id) || found.has(block.id)) return
    const details = detailsOf(block, hidden, window)
    if (details) found.set(block.id, cell ? { ...details, containerId: cell.id } : details)
  })
  // The walk finds blocks in document order, so the answer is put together from blockIds. An id
  // given twice is answered twice, and one without a record comes back as missing.
  return blockIds.map((id) => found.get(id) ?? { id, missing: true })
}

/**
 * A paragraph needs only a yes or no, while a table gets the whole set to decide cell by cell.
 */
function detailsOf(block: WordBlock, hidden: ReadonlySet<string>, window: RowWindow) {
  if (block.type === 'paragraph') return paragraphRecord(block, hidden.has(block.id))
  return block.type === 'table' ? tableRecord(block, hidden, window) : undefined
}

/** Content for reading: one entry for each paragraph and table, tables as lines of cells. */
export function readingText(document: WordDocument, blocks: readonly WordBlock[]) {
  const hidden = sensitiveBlocks(document)
  return blocks.flatMap((block) => {
    const { id } = block
    // Stands before the tests of type, so a hidden block of any kind leaves an entry.
    if (hidden.has(id)) return [{ id, kind: block.type, text: redacted }]
    if (block.type === 'paragraph') {
      const { styleId, outlineLevel, numbering } = block
      const facts = { ...(styleId && { styleId }), ...(outlineLevel !== undefined && { outlineLevel }) }
      return [
        {
          id,
          kind: 'paragraph',
          ...facts,
          ...(numbering?.marker && { marker: numbering.marker }),
          text: paragraphText(block),
        },
      ]
    }
    if (block.type !== 'table') return []
    // Blocks of a cell are joined by spaces, cells by tabs and rows by line breaks.
    const text = block.rows
      .map(({ cells }) => cells.map((cell) => cell.blocks.map(blockPlainText).join(' ')).join('\t'))
      .join('\n')
    return [{ id, kind: 'table', rows: block.rows.length, text }]
  })
}
