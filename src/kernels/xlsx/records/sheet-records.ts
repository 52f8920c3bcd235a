/*
 * Makes the record of a sheet that the application sees, the counterpart of what `adoptSheet`
 * takes in. `record` compares a sheet with the version reported before it, part by part and by
 * object identity, and reuses the old part where nothing was replaced; the other parts are built
 * anew from cells, row formats, columns and settings. Readers can thus tell by identity what
 * changed. This relies on sheet versions that are no longer edited once they have a record.
 */
import {
  type CellStyle,
  DEFAULT_ROW_PIXELS,
  type IndexMap,
  type TableRecord,
  type WorksheetState,
} from '@/spreadsheet/session/model'
import type { FormulaEngine } from '../calculation'
import { SheetGeometry } from '../objects/sheet-geometry'
import { areaName } from '../package/references'
import { charactersFromFileWidth } from '../package/read/sheet-settings'
import { PAGE_ROWS, type RowFormatTable, type Sheet, type SheetTable } from '../store'
import type { CellRecords } from './cell-records'
import type { ObjectLooks } from './object-looks'
import type { StyleRecords } from './style-records'

type RowParts = Pick<WorksheetState, 'rowHeights' | 'hiddenRows' | 'rowOutlineLevels' | 'collapsedRows' | 'rowStyles'>
type ColumnParts = Pick<
  WorksheetState,
  'columnWidths' | 'hiddenColumns' | 'columnOutlineLevels' | 'collapsedColumns' | 'columnStyles'
>

/** Makes the records of sheets. Parts that are the same in the next version of a sheet stay the same objects. */
export class SheetRecords {
  /**
   * One record for each version of a sheet. Asking again gives the same object, even with another
   * `before`.
   */
  private readonly known = new WeakMap<Sheet, WorksheetState>()

  constructor(
    private readonly rowFormats: RowFormatTable,
    private readonly engine: FormulaEngine,
    private readonly cells: CellRecords,
    private readonly styles: StyleRecords,
    private readonly objects: ObjectLooks,
  ) {}

  /** The record of a sheet whose content is kept; `before` is the version that was reported last. */
  record(sheet: Sheet, before?: Sheet): WorksheetState {
    let record = this.known.get(sheet)
    if (record) return record
    const old = before && this.known.get(before)
    // Parts can be reused only if the earlier version has a record here. `cells.view` gets
    // `before` in either case, as it keeps its own store of what it made.
    const same = old ? before : undefined
    const extent = extentOf(sheet, new SheetGeometry(sheet, this.rowFormats))
    const hasSameRows = same && sameRows(sheet, same) && old!.rowCount === extent.rowCount
    // Column parts stop at the column count, so a sheet that became wider needs new ones even if
    // its columns are the same object.
    const hasSameColumns = same?.columns === sheet.columns && old!.columnCount === extent.columnCount
    // The order of the spreads matters: later parts replace fields of the same name from the
    // settings. Cells are reused only if the arrays are the same too, because a cell's record also
    // tells the range of its array.
    record = {
      id: `sheet-${sheet.key}`,
      sourceSheetId: String(sheet.key),
      name: sheet.name,
      ...this.settings(sheet, same, old),
      ...extent,
      cells:
        same?.cells === sheet.cells && same.arrays === sheet.arrays && old ? old.cells : this.cells.view(sheet, before),
      merges: same?.merges === sheet.merges && old ? old.merges : sheet.merges.map(areaName),
      tables: same?.tables === sheet.tables && old ? old.tables : sheet.tables.map((table) => this.table(table)),
      ...(hasSameRows ? rowPartsOf(old!) : this.rowParts(sheet)),
      ...(hasSameColumns ? columnPartsOf(old!) : this.columnParts(sheet, extent.columnCount)),
    }
    this.known.set(sheet, record)
    return record
  }

  /** Formulas of rules as people read them; rules without newer functions stay the same objects. */
  private settings(sheet: Sheet, same: Sheet | undefined, old: WorksheetState | undefined) {
    const { settings } = sheet
    // Newer functions are stored with a prefix such as '_xlfn.'; a source without '_xl' skips the
    // engine and stays the same string.
    const text = (source: string) => (source.includes('_xl') ? this.engine.textOf(source) : source)
    const dataValidations =
      old && same?.settings.dataValidations === settings.dataValidations
        ? old.dataValidations
        : settings.dataValidations.map((rule) => withTexts(rule, ['formula1', 'formula2'], text))
    const conditionalFormatting =
      old && same?.settings.conditionalFormatting === settings.conditionalFormatting
        ? old.conditionalFormatting
        : settings.conditionalFormatting.map((rule) => {
            const readable = withTexts(rule, ['formula', 'formula1', 'formula2'], text)
            // `follow` returns the same object for a style that needs no change, and then the rule
            // isn't copied for its style.
            const style = rule.style && this.styles.follow(rule.style)
            return style === rule.style ? readable : { ...readable, style }
          })
    const sparklineGroups =
      old && same?.settings.sparklineGroups === settings.sparklineGroups
        ? old.sparklineGroups
        : settings.sparklineGroups?.map((group) => this.styles.follow(group))
    // Starts from all settings, so those without special treatment pass through untouched, and
    // then puts the readable and recoloured parts over them.
    return {
      ...settings,
      dataValidations,
      conditionalFormatting,
      charts: this.objects.charts(sheet),
      drawings: this.objects.drawings(sheet),
      ...(sparklineGroups && { sparklineGroups }),
    }
  }

  private table(table: SheetTable): TableRecord {
    const { id, name, area, headerRows, totalsRows, style, hidesFilter } = table
    // The reverse of `adoptTables`: the equals sign returns, and counts of header and totals rows
    // become yes or no again.
    const columns = table.columns.map(({ calculatedFormula, ...column }) =>
      calculatedFormula === undefined
        ? column
        : { ...column, calculatedFormula: `=${this.engine.textOf(calculatedFormula)}` },
    )
    return {
      id,
      name,
      range: areaName(area),
      headerRow: headerRows > 0,
      totalsRow: totalsRows > 0,
      columns,
      style,
      ...(hidesFilter ? { hidesFilter } : {}),
    }
  }

  private rowParts(sheet: Sheet): RowParts {
    const rowHeights: Record<number, number> = {}
    const hiddenRows: number[] = []
    const levels: Record<number, number> = {}
    const collapsedRows: number[] = []
    const rowStyles: Record<number, CellStyle> = {}
    sheet.cells.blocks.forEach((block, blockIndex) => {
      const rows = block?.rows
      for (let index = 0; rows && index < PAGE_ROWS; index++) {
        const number = rows[index]!
        // Zero stands for a row without a format of its own, which adds nothing to the record.
        if (!number) continue
        const format = this.rowFormats.get(number)
        // With pages of 256 rows, index 5 of block 2 is row 517.
        const row = blockIndex * PAGE_ROWS + index
        // Compared with undefined, so that a height of zero is still reported. An outline level of
        // zero, in contrast, is the same as none.
        if (format.height !== undefined) rowHeights[row] = format.height
        if (format.hidden) hiddenRows.push(row)
        if (format.outline) levels[row] = format.outline
        if (format.collapsed) collapsedRows.push(row)
        // Style numbers are shifted by one so that zero can mean none: number 1 is the style at
        // index 0.
        const style = format.style ? this.styles.get(format.style - 1) : undefined
        if (style) rowStyles[row] = style
      }
    })
    // Heights and hidden rows are present even when empty; the other parts appear only if they
    // hold something.
    return {
      rowHeights,
      hiddenRows,
      ...(isEmpty(levels) ? {} : { rowOutlineLevels: levels }),
      ...(collapsedRows.length ? { collapsedRows } : {}),
      ...(isEmpty(rowStyles) ? {} : { rowStyles }),
    }
  }

  private columnParts(sheet: Sheet, columnCount: number): ColumnParts {
    const columnWidths: Record<number, number> = {}
    const hiddenColumns: number[] = []
    const levels: Record<number, number> = {}
    const collapsedColumns: number[] = []
    const columnStyles: Record<number, CellStyle> = {}
    for (const format of sheet.columns) {
      const style = format.style ? this.styles.get(format.style - 1) : undefined
      // One format covers a run of columns, both ends included, and may reach far past the used
      // area. Columns 2 to 16383 in a sheet of 26 columns give entries for 2 to 25 only.
      for (let column = format.first; column <= format.last && column < columnCount; column++) {
        if (format.width !== undefined) columnWidths[column] = charactersFromFileWidth(format.width)
        if (format.hidden) hiddenColumns.push(column)
        if (format.outline) levels[column] = format.outline
        if (format.collapsed) collapsedColumns.push(column)
        if (style) columnStyles[column] = style
      }
    }
    return {
      columnWidths,
      hiddenColumns,
      ...(isEmpty(levels) ? {} : { columnOutlineLevels: levels }),
      ...(collapsedColumns.length ? { collapsedColumns } : {}),
      ...(isEmpty(columnStyles) ? {} : { columnStyles }),
    }
  }
}

/** The used area with some room, so that there is always a place to go on. */
function extentOf(sheet: Sheet, geometry: SheetGeometry): { rowCount: number; columnCount: number } {
  const used = sheet.cells.usedArea()
  // Without used cells the last row and column are -1, so the room added at the end is counted
  // from the start of the sheet.
  let bottom = used?.bottom ?? -1
  let right = used?.right ?? -1
  for (const merge of sheet.merges) {
    bottom = Math.max(bottom, merge.bottom)
    right = Math.max(right, merge.right)
  }
  for (const { anchor } of [...sheet.settings.charts, ...sheet.settings.drawings, ...sheet.settings.slicers]) {
    const { row, column, offsetX = 0, offsetY = 0, width, height } = anchor
    // Thousands of rows may be hidden under an object; they aren't counted one by one.
    bottom = Math.max(bottom, row + Math.ceil((offsetY + height) / DEFAULT_ROW_PIXELS))
    // Columns are walked with their real widths, unlike the rows above, which are taken at the
    // default height: an object 100 pixels high over rows of 20 reaches 5 rows down.
    right = Math.max(right, geometry.walk(row, column, Math.floor(offsetX + width), 0).column)
  }
  // `bottom` and `right` are zero-based, so one of the added rows or columns only turns an index
  // into a count. A last used row of 99 gives at least 120 rows, 20 of them free, and a last
  // column of 25 gives at least 28. The upper limits are those of an xlsx sheet.
  return {
    rowCount: Math.min(Math.max(sheet.rowCount, bottom + 21), 1_048_576),
    columnCount: Math.min(Math.max(sheet.columnCount, right + 3), 16_384),
  }
}

/**
 * Compares the row formats of each block by identity, so editing cells alone doesn't cost the row
 * parts. Blocks missing on both sides count as equal, but a different number of blocks doesn't.
 */
function sameRows(one: Sheet, other: Sheet): boolean {
  const { blocks } = one.cells
  return (
    blocks.length === other.cells.blocks.length &&
    blocks.every((block, index) => block?.rows === other.cells.blocks[index]?.rows)
  )
}

/**
 * Hands on the same inner objects and leaves absent parts absent, so the new record has the shape
 * that `rowParts` would give.
 */
function rowPartsOf({ rowHeights, hiddenRows, rowOutlineLevels, collapsedRows, rowStyles }: WorksheetState): RowParts {
  return {
    rowHeights,
    hiddenRows,
    ...(rowOutlineLevels ? { rowOutlineLevels } : {}),
    ...(collapsedRows ? { collapsedRows } : {}),
    ...(rowStyles ? { rowStyles } : {}),
  }
}

function columnPartsOf(state: WorksheetState): ColumnParts {
  const { columnWidths, hiddenColumns, columnOutlineLevels, collapsedColumns, columnStyles } = state
  return {
    columnWidths,
    hiddenColumns,
    ...(columnOutlineLevels ? { columnOutlineLevels } : {}),
    ...(collapsedColumns ? { collapsedColumns } : {}),
    ...(columnStyles ? { columnStyles } : {}),
  }
}

/**
 * Copies the record only when a text really differs; otherwise the caller gets the very object it
 * passed in. The original is never changed.
 */
function withTexts<T extends object>(record: T, fields: readonly (keyof T)[], text: (source: string) => string): T {
  let next = record
  for (const field of fields) {
    const source = record[field]
    if (typeof source === 'string' && text(source) !== source) next = { ...next, [field]: text(source) }
  }
  return next
}

/**
 * Stops at the first key, so a large map isn't listed just to see that it has entries.
 */
function isEmpty(record: IndexMap | Readonly<Record<number, CellStyle>>): boolean {
  for (const _ in record) return false
  return true
}
