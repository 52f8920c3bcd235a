/*
 * Turns chosen paragraphs and tables of a document into plain records of their text, runs, breaks
 * and cells. A read enters at readBlocks, which gets one record for each id from blockDetails and
 * then cuts tables down to a summary or a range of rows. blockDetails walks the document once and
 * hands a match to the builder for its kind. The set of sensitive ids is worked out once per call
 * and shared by both builders, which put `redacted` where the text would stand.
 */
import {
  blockText,
  childrenOf,
  collectTextSpans,
  type InlineNode,
  inlineNodeLength,
  type ParagraphBlock,
  type TableBlock,
  tableCellGrid,
  type TextFormat,
  type WordBlock,
  type WordDocument,
  walkBlocks,
} from '@/word/model'
import { effectiveRunFormat } from './formats'
import { BlockReadResult } from './response-budget'
import { redacted, sensitiveBlockIds } from './sensitive-blocks'
import { defined, TableLayoutEstimator } from './table-layout'

type Fields = Readonly<Record<string, unknown>>

export interface BlockReadOptions {
  /** Adds what styles and tables give to each run. */
  readonly includeEffectiveFormat?: boolean
  /** Tables without their cells. */
  readonly summary?: boolean
  /**
   * Index of the first row to return, counted from 0. Giving this or rowLimit switches tables to
   * the paged form; paragraphs ignore both.
   */
  readonly rowFrom?: number
  readonly rowLimit?: number
}

/** Values of a format that say no more than its absence would. */
const isSilent = (key: string, value: unknown) =>
  key === 'characterStyleId' ||
  key.startsWith('__') ||
  value === undefined ||
  value === null ||
  value === false ||
  value === '' ||
  (key === 'underline' && value === 'none') ||
  ((key === 'color' || key === 'highlight') && (value === 'auto' || value === 'none' || value === 'transparent')) ||
  (typeof value === 'object' && Object.keys(value).length === 0)

/**
 * Stricter than openFormat, and used for effective formats only: { bold: false, underline: 'none',
 * italic: true } comes out as { italic: true }.
 */
const told = (format: TextFormat): Fields =>
  Object.fromEntries(Object.entries(format).filter(([key, value]) => !isSilent(key, value)))

/** Formats as callers may send them back; facts of the file stay with the editor. */
export const openFormat = (format: Fields): Fields =>
  Object.fromEntries(Object.entries(format).filter(([key]) => !key.startsWith('__')))

/** Breaks of pages and columns, which the text doesn't show. */
function breaksIn(nodes: readonly InlineNode[], start = 0): Fields[] {
  let offset = start
  return nodes.flatMap((node) => {
    const at = offset
    offset += inlineNodeLength(node)
    if (node.type === 'break') {
      // A line break gives no record, but its length has been added to the offset above, so later
      // positions stay right.
      return node.breakType === 'line' ? [] : [{ id: node.id, breakType: node.breakType, offset: at }]
    }
    // Children count from where their parent starts. The running offset can't be used here, as it
    // already stands past the parent: with 5 characters before a link, a page break first in that
    // link is at 5.
    return breaksIn(childrenOf(node) ?? [], at)
  })
}

function paragraphRecord(
  document: WordDocument,
  paragraph: ParagraphBlock,
  containerId: string | undefined,
  isHidden: boolean,
  withEffective: boolean,
): Fields {
  const { id, styleId, outlineLevel, listId, listLevel, numbering, format } = paragraph
  // Made once for the paragraph and then asked for each run. Without withEffective it stays
  // undefined, and the spread below adds no effectiveFormat.
  const resolve = withEffective ? effectiveRunFormat(document, paragraph) : undefined
  const runs = isHidden ? [] : collectTextSpans(paragraph.children, 0, [], true)
  const breaks = breaksIn(paragraph.children)
  return defined({
    id,
    kind: 'paragraph',
    containerId,
    text: isHidden ? redacted : blockText(paragraph),
    styleId,
    outlineLevel,
    listId,
    listLevel,
    marker: numbering?.marker || undefined,
    format: openFormat(format),
    runs: runs.map((run) => ({
      start: run.start,
      end: run.end,
      text: run.text,
      format: openFormat(run.format),
      ...(resolve && { effectiveFormat: told(resolve(run.format)) }),
    })),
    breaks: breaks.length > 0 ? breaks : undefined,
  })
}

function tableRecord(table: TableBlock, containerId: string | undefined, hidden: ReadonlySet<string>): Fields {
  const { id, clientKey, styleId, alignment, width, autoFit, columns = [] } = table
  // A cell's place in its row isn't its grid column once cells span: after a first cell with
  // columnSpan 2, the second has index 1 but column 2. The index serves only for a cell that the
  // grid doesn't list.
  const places = new Map(tableCellGrid(table).map(({ cell, columnStart }) => [cell.id, columnStart]))
  return defined({
    id,
    clientKey,
    kind: 'table',
    containerId,
    styleId,
    alignment,
    width,
    autoFit,
    columns: columns.map((column) => ({ ...column })),
    rows: table.rows.map((row) =>
      defined({
        id: row.id,
        isHeader: row.isHeader,
        height: row.height,
        cells: row.cells.map((cell, index) => {
          // One sensitive block hides the whole cell, because the cell's text joins all of its
          // blocks. A sensitive table hides all of its cells. The semantic field repeats the
          // value, so its raw and display texts are replaced too.
          const isHidden = hidden.has(id) || cell.blocks.some((block) => hidden.has(block.id))
          const { semanticField } = cell as { readonly semanticField?: Fields }
          const { columnSpan, rowSpan, verticalAlign, shading, borders } = cell
          return defined({
            id: cell.id,
            clientKey: cell.clientKey,
            semanticField:
              semanticField && isHidden
                ? { ...semanticField, rawText: redacted, displayText: redacted }
                : semanticField,
            columnIndex: places.get(cell.id) ?? index,
            columnSpan,
            rowSpan,
            verticalAlign,
            shading,
            width: cell.width,
            borders,
            text: isHidden ? redacted : cell.blocks.map(blockText).join('\n'),
            blockIds: cell.blocks.map((block) => block.id),
          })
        }),
      }),
    ),
  })
}

/** The details of named blocks, one entry for each id in its place. */
export function blockDetails(document: WordDocument, blockIds: readonly string[], withEffective = false): Fields[] {
  const wanted = new Set(blockIds)
  const hidden = sensitiveBlockIds(document)
  const found = new Map<string, Fields>()
  const detailsOf = (block: WordBlock, containerId: string | undefined) => {
    if (block.type === 'paragraph') {
      return paragraphRecord(document, block, containerId, hidden.has(block.id), withEffective)
    }
    return block.type === 'table' ? tableRecord(block, containerId, hidden) : undefined
  }
  walkBlocks(document.blocks, (block, cell) => {
    // The first block with an id wins; a later one with the same id is passed over.
    const details = wanted.has(block.id) && !found.has(block.id) ? detailsOf(block, cell?.id) : undefined
    if (details) found.set(block.id, details)
  })
  // Follows the order of the request, not of the document, and an id named twice gets its record
  // twice. An id without a block, or with one that is neither paragraph nor table, gives { id,
  // missing: true }.
  return blockIds.map((id) => found.get(id) ?? { id, missing: true })
}

export function readBlocks(
  document: WordDocument,
  blockIds: readonly string[],
  { includeEffectiveFormat, summary: isSummary, rowFrom, rowLimit }: BlockReadOptions = {},
): BlockReadResult {
  const estimator = new TableLayoutEstimator(document)
  // Holds a table's summary at the index of its item, so the two lists must keep the same order.
  // Other indexes stay unset.
  const fallbacks: (Fields | undefined)[] = []
  const items = blockDetails(document, blockIds, includeEffectiveFormat).map((item, index) => {
    const summary = item['kind'] === 'table' ? estimator.summary(item['id'] as string) : undefined
    // Paragraphs and missing ids have no summary and pass through as they are. When summaries were
    // asked for, the summary takes the place of the table and the row range has no effect.
    if (!summary || isSummary) return summary ?? item
    fallbacks[index] = summary
    const whole = { ...item, layout: summary['layout'] }
    if (rowFrom === undefined && rowLimit === undefined) return whole
    const rows = item['rows'] as readonly unknown[]
    // Both ends are capped at the number of rows, so a rowFrom past the end gives an empty page.
    // With 10 rows, rowFrom 4 and rowLimit 3, rows 4 to 6 are returned and nextRowFrom is 7;
    // reading on from 7 reaches the end and gives no nextRowFrom.
    const start = Math.min(rows.length, rowFrom ?? 0)
    const end = Math.min(rows.length, start + (rowLimit ?? rows.length))
    return {
      ...whole,
      rows: rows.slice(start, end),
      rowCount: rows.length,
      rowFrom: start,
      ...(end < rows.length && { nextRowFrom: end }),
    }
  })
  return new BlockReadResult(items, fallbacks)
}
