import { blockPlainText } from '../text'
import type { ParagraphBlock, TableBlock, WordBlock } from '../block'
import type { WordDocument } from '../document'
import type { WordSelection } from '../position'
import { blockToHtml } from '../render'
import { orderSelection, type OrderedSelection, paragraphSelectionSpan } from '../selection'
import { sliceParagraph } from '../split'
import { tableCellGrid } from '../structure'
import { createParagraph } from '../text'
import { findTable, locateBlock } from '../walk'

/** A piece cut out of a document, on its way to another place. */
export interface ClipboardFragment {
  readonly version: 1
  readonly blocks: readonly WordBlock[]
}

/** The selected part of a document; nothing when the selection can't be copied as one piece. */
export function captureClipboardFragment(
  document: WordDocument,
  selection: WordSelection,
): ClipboardFragment | undefined {
  const table = tableClipboardFragment(document, selection)
  if (table) return table
  const selected = orderedOrNothing(document, selection)
  const blocks = selected && capturedBlocks(document, selected)
  return blocks && { version: 1, blocks }
}

function orderedOrNothing(document: WordDocument, selection: WordSelection): OrderedSelection | undefined {
  const { anchor, focus } = selection
  const areThere = [anchor, focus].every(({ blockId }) => locateBlock(document.blocks, blockId))
  if (!areThere) return undefined
  try {
    return orderSelection(document, selection)
  } catch {
    return undefined // One of its ends is no paragraph.
  }
}

function capturedBlocks(document: WordDocument, selection: OrderedSelection): readonly WordBlock[] | undefined {
  const { start, end, startIndex, endIndex, paragraphs } = selection
  const [from, to] = [locateBlock(document.blocks, start.blockId)!, locateBlock(document.blocks, end.blockId)!]
  const cut = (block: WordBlock, index: number): WordBlock => {
    if (index !== startIndex && index !== endIndex) return block
    const span = paragraphSelectionSpan(selection, index)
    return sliceParagraph(block as ParagraphBlock, span.start, span.end)
  }
  if (from.blocks !== to.blocks) {
    return paragraphs.slice(startIndex, endIndex + 1).map((paragraph, index) => cut(paragraph, startIndex + index))
  }
  const covered = from.blocks.slice(from.index, to.index + 1)
  return covered.map((block) =>
    block.id === start.blockId ? cut(block, startIndex) : block.id === end.blockId ? cut(block, endIndex) : block,
  )
}

function selectedTable(document: WordDocument, selection: WordSelection): TableBlock | undefined {
  return selection.kind === 'table' ? findTable(document, selection.anchor.blockId) : undefined
}

const cellsOf = (table: TableBlock) => table.rows.flatMap((row) => row.cells)

/** A table, or its selected part, between two empty paragraphs; nothing for any other selection. */
export function tableClipboardFragment(
  document: WordDocument,
  selection: WordSelection,
): ClipboardFragment | undefined {
  const table = selectedTable(document, selection)
  if (!table) return undefined
  return {
    version: 1,
    blocks: [
      createParagraph(`${table.id}-clipboard-before`),
      selectedPart(table, new Set(selection.objectIds)),
      createParagraph(`${table.id}-clipboard-after`),
    ],
  }
}

function selectedPart(table: TableBlock, ids: ReadonlySet<string>): TableBlock {
  const cells = cellsOf(table)
  const ownIds = new Set([table.id, ...table.rows.map((row) => row.id), ...cells.map((cell) => cell.id)])
  const hasAll = cells.length > 0 && cells.every((cell) => ids.has(cell.id)) && [...ids].every((id) => ownIds.has(id))
  if (ids.size <= 1 || hasAll) return table
  const rows = table.rows.filter((row) => ids.has(row.id))
  if (rows.length > 0) return { ...table, rows }

  const selected = tableCellGrid(table).filter((entry) => ids.has(entry.cell.id))
  if (selected.length === 0) return table
  const first = Math.min(...selected.map((entry) => entry.columnStart))
  const last = Math.max(...selected.map((entry) => entry.columnEnd))
  return {
    ...table,
    columns: table.columns?.slice(first, last + 1),
    rows: table.rows
      .map((row) => ({ ...row, cells: row.cells.filter((cell) => ids.has(cell.id)) }))
      .filter((row) => row.cells.length > 0),
  }
}

const GENERATOR = 'Selka Office Editor'

/** The HTML document that goes to the system's clipboard. */
export function fragmentToClipboardHtml({ blocks }: ClipboardFragment): string {
  return (
    '<!doctype html><html><head><meta charset="utf-8">' +
    `<meta name="Generator" content="${GENERATOR}"></head><body><!--StartFragment-->` +
    `<div data-selkadyne-word-fragment="1">${blocks.map(blockToHtml).join('')}</div>` +
    '<!--EndFragment--></body></html>'
  )
}

export const fragmentPlainText = ({ blocks }: ClipboardFragment) => blocks.map(blockPlainText).join('\n')
