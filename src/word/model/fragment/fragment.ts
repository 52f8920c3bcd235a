import { mathWrittenLine } from '@/text/equations'
import { blockPlainText, drawingWords, withoutStruckParagraphs } from '../text/text'
import type { ParagraphBlock, TableBlock, WordBlock } from '../records/block'
import type { WordDocument } from '../records/document'
import { childrenOf, type InlineNode } from '../records/inline'
import type { WordSection } from '../records/section'
import type { WordSelection } from '../records/position'
import { blocksToHtml, TASK } from '../render'
import { orderSelection, type OrderedSelection, paragraphSelectionSpan } from '../text/selection'
import { mapInlineNodes, mapParagraphs } from '../text/map-nodes'
import { breaksAtEnds, pageBreaksOf } from '../text/page-breaks'
import { sliceParagraph } from '../text/split'
import { type CellIndexes, cellIndexesOf, type CutLines, holdsFormulas, withSameReferences } from '../references'
import { tableCellGrid, type TableGridEntry } from '../structure'
import { createParagraph, isAtTextEnd } from '../text/text'
import { findTable, findTopLevelBlock, locateBlock, locateBoth, walkInlineNodes } from '../text/walk'
import { type FragmentRecords, recordsOfBlocks } from './fragment-records'
import { markOf } from './portable-element'
import { withCommonSigns } from './written-notes'

/** A piece cut out of a document, on its way to another place. */
export interface ClipboardFragment extends FragmentRecords {
  readonly version: 1
  readonly blocks: readonly WordBlock[]
  /** What was chosen of a table. It stands between empty paragraphs then. */
  readonly part?: 'table' | 'rows' | 'columns' | 'cells'
  /** Cells that make up whole rows. */
  readonly areRows?: boolean
  /** Where the first of these cells stood, or the one that the text was in, when there are formulas. */
  readonly place?: CellIndexes
  /** Of whole rows or columns that were cut from a table with formulas. */
  readonly cut?: CutLines
  /** With section breaks among the blocks: the pages of the text before the first of them. */
  readonly section?: WordSection
  /** Several paragraphs, from the start of the first to the last letter of the last one. */
  readonly isWhole?: boolean
  /** Whole paragraphs, the last one with its end: an empty paragraph behind it stands for that. */
  readonly hasEnd?: boolean
  /** Some words of a paragraph. What it is like stays behind. */
  readonly isPart?: boolean
  /** Without the beginning of its first paragraph. */
  readonly isCutBefore?: boolean
  /** The lines of the section's grid that the text stood on, and how high they made those of paragraphs. */
  readonly grid?: { readonly pitchPx: number; readonly heights: Readonly<Record<string, number>> }
}

/**
 * The selected part of a document; nothing when the selection can't be copied as one piece. `left` are objects in the text
 * that aren't taken along.
 */
export function captureClipboardFragment(
  document: WordDocument,
  selection: WordSelection,
  left: ReadonlySet<string> = new Set(),
): ClipboardFragment | undefined {
  const table = tableClipboardFragment(document, selection)
  if (table) return { ...table, ...recordsOfBlocks(document, table.blocks, new Set()) }
  const objects = objectsTogether(document, selection)
  if (objects) {
    return {
      version: 1,
      blocks: [objects],
      isPart: true,
      ...recordsOfBlocks(document, [objects], new Set([objects.id])),
    }
  }
  const selected = orderedOrNothing(document, selection)
  const captured = selected && capturedBlocks(document, selected)
  if (!captured) return undefined
  const cut = cutParagraphs(selected)
  const staying = new Set([...left, ...breaksBeside(selection, selected)])
  const blocks = withoutNodes(withWholeLists(document, captured, cut), staying)
  const section = sectionBefore(document, blocks)
  const isWhole = blocks.length > 1 && cut.size === 0
  const isPart = blocks.length === 1 && cut.size > 0
  const { start, end } = selected
  const hasEnd = start.offset === 0 && end.offset === 0 && start.blockId !== end.blockId
  const records = recordsOfBlocks(document, blocks, cut)
  const place = holdsFormulas(blocks) ? cellAround(document, selected) : undefined
  return {
    version: 1,
    blocks,
    ...(place && { place }),
    ...(isWhole && { isWhole }),
    ...(hasEnd && { hasEnd }),
    ...(isPart && { isPart }),
    ...(start.offset > 0 && { isCutBefore: true }),
    ...(section && { section }),
    ...records,
  }
}

/** Several objects that were chosen one by one, in a paragraph for them all: its ends name the last one only. */
function objectsTogether(
  { blocks }: WordDocument,
  { kind, objectIds = [] }: WordSelection,
): ParagraphBlock | undefined {
  const [ids, children] = [new Set(kind === 'object' ? objectIds : []), [] as InlineNode[]]
  let first: ParagraphBlock | undefined
  if (ids.size < 2) return undefined
  walkInlineNodes(blocks, (node, paragraph) => {
    if (!ids.has(node.id)) return
    first ??= paragraph
    children.push(node)
  })
  return first && { ...first, children }
}

/** The cell that holds all of a selection. */
function cellAround(document: WordDocument, { start, end }: OrderedSelection): CellIndexes | undefined {
  const table = findTopLevelBlock(document, start.blockId)
  if (table?.type !== 'table') return undefined
  const [first, last] = [start, end].map(({ blockId }) => cellIndexesOf(table, blockId))
  return first && first.row === last?.row && first.column === last.column ? first : undefined
}

/** Where a page ends right beside what is selected, that isn't part of it. */
function breaksBeside({ kind, objectIds = [] }: WordSelection, selected: OrderedSelection): readonly string[] {
  const [first, last] = [selected.paragraphs[selected.startIndex]!, selected.paragraphs[selected.endIndex]!]
  const covered = kind === 'object' ? objectIds : breaksAtEnds(selected, first, last).map(({ id }) => id)
  return [first, last]
    .flatMap(({ children }) => pageBreaksOf(children).map(({ id }) => id))
    .filter((id) => !covered.includes(id))
}

function withoutNodes(blocks: readonly WordBlock[], ids: ReadonlySet<string>): readonly WordBlock[] {
  const without = (nodes: readonly InlineNode[]): readonly InlineNode[] =>
    nodes.flatMap((node) => {
      const children = childrenOf(node)
      return ids.has(node.id) ? [] : [children ? ({ ...node, children: without(children) } as InlineNode) : node]
    })
  if (ids.size === 0) return blocks
  return mapParagraphs(blocks, (paragraph) => ({ ...paragraph, children: without(paragraph.children) }))
}

function sectionBefore(document: WordDocument, blocks: readonly WordBlock[]): WordSection | undefined {
  if (!blocks.some(({ type }) => type === 'sectionBreak')) return undefined
  const before = document.blocks.slice(
    0,
    document.blocks.findIndex(({ id }) => id === blocks[0]!.id),
  )
  return document.sections[before.filter(({ type }) => type === 'sectionBreak').length]
}

/** The paragraphs of which a selection holds only a part. */
function cutParagraphs({ start, end, startIndex, endIndex, paragraphs }: OrderedSelection): ReadonlySet<string> {
  const cut = new Set<string>()
  if (start.offset > 0) cut.add(start.blockId)
  if (!isAtTextEnd(paragraphs[endIndex]!, end.offset)) cut.add(end.blockId)
  // An end that only touches a paragraph takes nothing of it.
  if (end.offset === 0 && endIndex > startIndex) cut.add(end.blockId)
  return cut
}

/** Of a generated list that wasn't taken whole only the text goes along. */
function withWholeLists(
  document: WordDocument,
  blocks: readonly WordBlock[],
  cut: ReadonlySet<string>,
): readonly WordBlock[] {
  const listOf = (block: WordBlock) => (block.type === 'paragraph' ? block.generatedList?.id : undefined)
  if (blocks.every((block) => listOf(block) === undefined)) return blocks
  const ids = new Set(blocks.flatMap(({ id }) => (cut.has(id) ? [] : id)))
  const partial = new Set(document.blocks.flatMap((block) => (ids.has(block.id) ? [] : (listOf(block) ?? []))))
  return blocks.map((block) => {
    if (block.type !== 'paragraph' || !partial.has(listOf(block)!)) return block
    const { generatedList: _, ...text } = block
    return text
  })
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

/** Blocks are taken whole between the ends. Of a table that holds an end, the rows on that side of it. */
function capturedBlocks(document: WordDocument, selection: OrderedSelection): readonly WordBlock[] | undefined {
  const { start, end, startIndex, endIndex } = selection
  const place = locateBoth(document.blocks, start.blockId, end.blockId)
  return place?.blocks.slice(place.from, place.to + 1).map((block) => {
    if (block.type === 'paragraph') {
      const index = block.id === start.blockId ? startIndex : block.id === end.blockId ? endIndex : undefined
      if (index === undefined) return block
      const span = paragraphSelectionSpan(selection, index)
      return sliceParagraph(block, span.start, span.end)
    }
    if (block.type !== 'table') return block
    const rowOf = (id: string) => block.rows.findIndex((row) => row.cells.some((cell) => locateBlock(cell.blocks, id)))
    const [first, last] = [rowOf(start.blockId), rowOf(end.blockId)]
    if (first <= 0 && (last < 0 || last === block.rows.length - 1)) return block
    const piece = pieceOf(block, block.rows.slice(Math.max(0, first), last < 0 ? undefined : last + 1))
    return withSameReferences(block, piece)
  })
}

/** Rows of a table. Without the heading the first of them doesn't look like one, nor the last like a total. */
function pieceOf(table: TableBlock, rows: TableBlock['rows']): TableBlock {
  const { styleOptions: options = { headerRow: true, bandedRows: true } } = table
  const headerRow = options.headerRow === true && rows[0]?.id === table.rows[0]?.id
  const totalRow = options.totalRow === true && rows.at(-1)?.id === table.rows.at(-1)?.id
  return { ...table, rows, styleOptions: { ...options, headerRow, totalRow } }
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
  const { piece, part, areRows } = selectedPart(table, new Set(selection.objectIds))
  const [first] = part !== 'table' && holdsFormulas([piece]) ? piece.rows[0]!.cells : []
  const place = first && cellIndexesOf(table, first.blocks[0]!.id)
  return {
    version: 1,
    part,
    ...(areRows && { areRows }),
    ...(place && { place }),
    blocks: [createParagraph(`${table.id}-clipboard-before`), piece, createParagraph(`${table.id}-clipboard-after`)],
  }
}

function selectedPart(
  table: TableBlock,
  ids: ReadonlySet<string>,
): { readonly piece: TableBlock; readonly part: NonNullable<ClipboardFragment['part']>; readonly areRows?: boolean } {
  const cells = cellsOf(table)
  const ownIds = new Set([table.id, ...table.rows.map((row) => row.id), ...cells.map((cell) => cell.id)])
  const hasAll = cells.length > 0 && cells.every((cell) => ids.has(cell.id)) && [...ids].every((id) => ownIds.has(id))
  if (ids.size <= 1 || hasAll) return { piece: table, part: 'table' }
  const whole = table.rows.filter((row) => ids.has(row.id))
  if (whole.length > 0) return { piece: pieceOf(table, whole), part: 'rows' }

  const grid = tableCellGrid(table)
  const selected = grid.filter((entry) => ids.has(entry.cell.id))
  if (selected.length === 0) return { piece: table, part: 'table' }
  const first = Math.min(...selected.map((entry) => entry.columnStart))
  const last = Math.max(...selected.map((entry) => entry.columnEnd))
  const rows = table.rows
    .map((row) => ({ ...row, cells: row.cells.filter((cell) => ids.has(cell.id)) }))
    .filter((row) => row.cells.length > 0)
  const piece = { ...pieceOf(table, rows), columns: table.columns?.slice(first, last + 1) }
  const isInside = (entry: TableGridEntry) => entry.columnStart <= last && entry.columnEnd >= first
  const areColumns = grid.every((entry) => ids.has(entry.cell.id) === isInside(entry))
  if (areColumns) return { piece, part: 'columns' }
  const top = Math.min(...selected.map((entry) => entry.rowIndex))
  const bottom = Math.max(...selected.map((entry) => entry.rowEndIndex))
  const isBetween = (entry: TableGridEntry) => entry.rowIndex <= bottom && entry.rowEndIndex >= top
  const areRows = last > first && grid.every((entry) => ids.has(entry.cell.id) === isBetween(entry))
  return { piece, part: 'cells', ...(areRows && { areRows }) }
}

const GENERATOR = 'Selka Office Editor'

/** The HTML document that goes to the system's clipboard. */
export function fragmentToClipboardHtml({ blocks, tableStyles }: ClipboardFragment): string {
  return (
    '<!doctype html><html><head><meta charset="utf-8">' +
    `<meta name="Generator" content="${GENERATOR}"></head><body><!--StartFragment-->` +
    `<div data-selkadyne-word-fragment="1">${blocksToHtml(blocks, tableStyles)}</div>` +
    '<!--EndFragment--></body></html>'
  )
}

/** The columns stay below each other where a cell goes over several rows. */
export function tableText(
  table: TableBlock,
  textOf: (blocks: readonly WordBlock[]) => string = (blocks) => blocks.map(blockPlainText).join('\n'),
): string {
  const rows = table.rows.map((): string[] => [])
  for (const { cell, rowIndex, columnStart } of tableCellGrid(table)) {
    const row = rows[rowIndex]!
    while (row.length < columnStart) row.push('')
    row.push(textOf(cell.blocks))
  }
  return rows.map((row) => row.join('\t')).join('\n')
}

/** Programs that take only texts count no lists: several paragraphs come with their numbers and bullets. */
function linesOf(blocks: readonly WordBlock[], isCutBefore: boolean): readonly string[] {
  const isAlone = blocks.filter((block) => blockPlainText(block).trim()).length < 2
  const numbers: number[] = []
  return blocks.map((block, index) => {
    if (block.type === 'table') return tableText(block)
    const words = blockPlainText(block)
    if (block.type !== 'paragraph') return words
    const { numbering, format } = block
    const { listType = numbering && (numbering.format === 'bullet' ? 'bullet' : 'decimal') } = format
    const { listLevel = numbering?.level } = format
    const mark = markOf({ listType, listLevel }, numbers, numbering?.marker)
    const isTelling = /\d\.\d/.test(mark) // Clauses such as 2.1 say how deep they stand.
    // The box of a task stands in the place of its bullet.
    const isUnmarked = isAlone || !words.trim() || (index === 0 && isCutBefore) || (!numbering && TASK.test(words))
    return isUnmarked ? words : (isTelling ? mark.trimStart() : mark) + words
  })
}

const plainTextOf = (blocks: readonly WordBlock[], isCutBefore = false) =>
  linesOf(withCommonSigns(withoutStruckParagraphs(blocks)), isCutBefore).join('\n')

/** Lines and plain shapes are named only where nothing else was copied. */
export function fragmentPlainText({ blocks: given, isCutBefore }: ClipboardFragment): string {
  const textNode = ({ id }: InlineNode, text: string): InlineNode => ({ id, type: 'text', text, format: {} })
  // Equations are lines that people can read.
  const blocks = mapInlineNodes(given, (node) =>
    node.type === 'math' && node.ast ? textNode(node, mathWrittenLine(node.ast)) : node,
  )
  const isSilent = (node: InlineNode) =>
    node.type === 'inlineDrawing' && !node.altText && drawingWords(node).length === 0
  const text = plainTextOf(
    mapInlineNodes(blocks, (node) => (isSilent(node) ? textNode(node, '') : node)),
    isCutBefore,
  )
  return text.trim() ? text : plainTextOf(blocks)
}
