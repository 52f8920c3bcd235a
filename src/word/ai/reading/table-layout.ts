/*
 * Estimates how wide tables would be and describes them without their cells.
 * `TableLayoutEstimator` walks the document once, on first need, and notes for each table its
 * neighbours, its container and the width open to it. `layout` and `summary` then work from those
 * placements. An estimator belongs to one state of a document, since placements and summaries are
 * kept and never renewed.
 */
import {
  projectDocumentTableStyles,
  type TableBlock,
  type TableCell,
  type WordBlock,
  type WordDocument,
  type WordStyle,
} from '@/word/model'
import { cellMarginPx, resolveTableGeometry, tableColumnBounds } from '../../layout'
import { sectionLayoutSummary, sectionsOfBlocks } from './section-layout'

interface TablePlacement {
  readonly table: TableBlock
  /** The cell that holds it. */
  readonly containerId?: string
  readonly previousBlockId?: string
  readonly nextBlockId?: string
  readonly availableWidthPx: number
}

/**
 * One decimal place: 12.34 becomes 12.3.
 */
const rounded = (pixels: number) => Math.round(pixels * 10) / 10

/** How wide a table would be, worked out without a page. Pixels. */
export function estimateTableLayout(table: TableBlock, availableWidthPx: number, styles: readonly WordStyle[]) {
  const { tableWidth, columnWidths } = resolveTableGeometry(table, availableWidthPx, styles)
  const bounds = tableColumnBounds(table, styles)
  // Adds the exact widths and rounds once. Three columns of 10.04 give 30.1, though each is shown
  // as 10.
  const total = (side: 'min' | 'max') => rounded(bounds.reduce((sum, column) => sum + column[side], 0))
  return {
    method: 'estimate' as const,
    availableWidthPx: rounded(availableWidthPx),
    layoutWidthPx: rounded(tableWidth),
    minContentWidthPx: total('min'),
    maxContentWidthPx: total('max'),
    columns: bounds.map(({ min, max }, index) => ({
      layoutWidthPx: rounded(columnWidths[index] ?? 0),
      minContentWidthPx: rounded(min),
      maxContentWidthPx: rounded(max),
    })),
  }
}

/** Tables told in a few lines: where they stand and how wide they are, without their cells. */
export class TableLayoutEstimator {
  private placements: Map<string, TablePlacement> | undefined
  private readonly summaries = new Map<string, Readonly<Record<string, unknown>>>()

  constructor(private readonly document: WordDocument) {}

  placement(tableId: string): TablePlacement | undefined {
    // The walk runs at the first request, for whichever table, and serves the later ones.
    return (this.placements ??= this.place()).get(tableId)
  }

  layout(tableId: string) {
    const place = this.placement(tableId)
    return place && estimateTableLayout(place.table, place.availableWidthPx, this.document.styles)
  }

  summary(tableId: string): Readonly<Record<string, unknown>> | undefined {
    const known = this.summaries.get(tableId)
    const place = known ? undefined : this.placement(tableId)
    // Covers two cases: a summary made earlier is returned, and an id that belongs to no table
    // gives undefined.
    if (!place) return known
    const { table, containerId, previousBlockId, nextBlockId } = place
    const { id, clientKey, styleId, alignment, width, autoFit, rows, columns = [] } = table
    const layout = this.layout(tableId)!
    // `defined` drops fields without a value, but columns without a set width stay as null, so
    // that `columnWidths` keeps one place per column.
    const summary = defined({
      id,
      kind: 'table',
      summary: true,
      clientKey,
      containerId,
      styleId,
      alignment,
      width,
      autoFit,
      rows: rows.length,
      columns: layout.columns.length,
      columnWidths: layout.columns.map((_, index) => columns[index]?.width ?? null),
      firstCellBlockId: rows[0]?.cells[0]?.blocks[0]?.id,
      lastCellBlockId: rows.at(-1)?.cells.at(-1)?.blocks.at(-1)?.id,
      previousBlockId,
      nextBlockId,
      layout,
    })
    this.summaries.set(tableId, summary)
    return summary
  }

  private place(): Map<string, TablePlacement> {
    // Table styles are applied first, so the tables in the placements, and the widths worked out
    // from them, reflect those styles.
    const document = projectDocumentTableStyles(this.document)
    const placements = new Map<string, TablePlacement>()
    const sections = sectionsOfBlocks(document)
    const visit = (blocks: readonly WordBlock[], widthOf: (block: WordBlock) => number, container?: TableCell) => {
      // Section breaks are left out, so the neighbour of a table is the nearest block beyond a
      // break.
      const siblings = blocks.filter(({ type }) => type !== 'sectionBreak')
      for (const [index, table] of siblings.entries()) {
        if (table.type !== 'table') continue
        const availableWidthPx = widthOf(table)
        const [before, after] = [siblings[index - 1], siblings[index + 1]]
        placements.set(table.id, {
          table,
          availableWidthPx,
          ...(container && { containerId: container.id }),
          ...(before && { previousBlockId: before.id }),
          ...(after && { nextBlockId: after.id }),
        })
        const cells = table.rows.flatMap((row) => row.cells)
        const holders = cells.filter((cell) => cell.blocks.some(({ type }) => type === 'table'))
        // Geometry is resolved here only for tables that hold others, as only those need the
        // widths of cells.
        if (holders.length === 0) continue
        const { cellWidths } = resolveTableGeometry(table, availableWidthPx, document.styles)
        for (const cell of holders) {
          const inset = cellMarginPx(cell, table, 'left') + cellMarginPx(cell, table, 'right')
          // A cell 200 wide with margins of 7 on both sides leaves 186 for the table inside. The
          // floor of 20 keeps narrow cells from giving a zero or negative width.
          const inner = Math.max(20, (cellWidths.get(cell.id) ?? availableWidthPx) - inset)
          // Nested tables share the inner width of their cell. The recursion covers any depth,
          // each level measured from the one around it.
          visit(cell.blocks, () => inner, cell)
        }
      }
    }
    // Tables in the body get the width of one column of their section. The lookup finds each of
    // them because `sectionsOfBlocks` maps the same top-level blocks.
    visit(document.blocks, ({ id }) => sectionLayoutSummary(sections.get(id)!).columnWidthPx)
    return placements
  }
}

/** A record without the fields that have no value. */
export const defined = (record: Readonly<Record<string, unknown>>): Readonly<Record<string, unknown>> =>
  Object.fromEntries(Object.entries(record).filter(([, value]) => value !== undefined))
