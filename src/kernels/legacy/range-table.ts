/*
 * Cuts one range out of a workbook and returns it as a workbook with a single sheet. The source
 * text is split into sheet name and address, then cells, sizes and merged ranges are filtered to
 * the range and shifted so that its first cell becomes A1. The given workbook isn't changed, but
 * the result shares styles and other parts with it.
 */
import {
  type CellRecord,
  type CellRange,
  cellsIn,
  createWorksheetState,
  formatCellAddress,
  formatRangeAddress,
  type IndexMap,
  parseRangeAddress,
  plainCellValue,
  type WorkbookState,
} from '@/spreadsheet/session/model'

/**
 * The groups are a quoted name, a plain name and the address. Inside quotes an apostrophe is
 * doubled: `'It''s'!B2` names the sheet "It's".
 */
const SOURCE = /^(?:(?:'((?:[^']|'')+)'|([^'!]+))!)?([^!]+)$/

function readRange(address: string): CellRange | undefined {
  try {
    return parseRangeAddress(address)
  } catch {
    // An address that can't be parsed counts as a range that isn't there.
    return undefined
  }
}

/**
 * One range of a workbook as a workbook of its own, which begins in the first cell: "B2:D9" of the sheet that the file
 * opens with, or "Sheet!B2:D9". Formulas leave their results, since what they refer to stays behind. Nothing when the
 * workbook has no such range.
 */
export function rangeTable(workbook: WorkbookState, source: string): WorkbookState | undefined {
  const [, quoted, plain, address = ''] = SOURCE.exec(source.trim()) ?? []
  const name = (quoted?.replaceAll("''", "'") ?? plain)?.toLowerCase()
  // Names match in any case, so "main" finds "Main"; without a name the active sheet is taken.
  const sheet = workbook.worksheets.find((one) =>
    name === undefined ? one.id === workbook.activeSheetId : one.name.toLowerCase() === name,
  )
  const range = readRange(address)
  if (!sheet || !range) return undefined
  const { start, end } = range
  const cells: Record<string, CellRecord> = {}
  for (const { row, column, cell } of cellsIn(sheet.cells, range)) {
    // The formula is left out by not being picked here. A cell without a value still comes along
    // for its style or note.
    const { style, richText, hyperlink, note } = cell
    const value = plainCellValue(cell)
    cells[formatCellAddress({ row: row - start.row, column: column - start.column })] = {
      ...(value !== null && { value }),
      ...(style && { style }),
      ...(richText && { richText }),
      ...(hyperlink?.target !== undefined && { hyperlink }),
      ...(note !== undefined && { note }),
    }
  }
  // Keys are indexes as text: with `first` 3 and `last` 5, the size at 4 goes to 1 and the one at
  // 6 is dropped.
  const moved = (sizes: IndexMap, first: number, last: number): IndexMap =>
    Object.fromEntries(
      Object.entries(sizes).flatMap(([index, size]) =>
        Number(index) >= first && Number(index) <= last ? [[Number(index) - first, size]] : [],
      ),
    )
  const merges = sheet.merges.flatMap((merge) => {
    const { start: from, end: to } = parseRangeAddress(merge)
    // A merge that reaches over the edge is dropped whole, not trimmed.
    if (from.row < start.row || from.column < start.column || to.row > end.row || to.column > end.column) return []
    const place = ({ row, column }: CellRange['start']) => ({ row: row - start.row, column: column - start.column })
    return [formatRangeAddress({ start: place(from), end: place(to) })]
  })
  const { id, sourceSheetId, defaultRowHeight, defaultColumnWidth } = sheet
  const table = {
    ...createWorksheetState(sheet.name, {
      merges,
      rowHeights: moved(sheet.rowHeights, start.row, end.row),
      columnWidths: moved(sheet.columnWidths, start.column, end.column),
      rowCount: Math.max(100, end.row - start.row + 1),
      columnCount: Math.max(26, end.column - start.column + 1),
    }),
    id,
    cells,
    ...(sourceSheetId !== undefined && { sourceSheetId }),
    ...(defaultRowHeight !== undefined && { defaultRowHeight }),
    ...(defaultColumnWidth !== undefined && { defaultColumnWidth }),
  }
  // Defined names are emptied too, because their addresses would no longer fit the moved cells.
  // The sheet keeps its id, so `activeSheetId` finds it.
  const { chartSheets: _, externalLinks: __, ...rest } = workbook
  return { ...rest, activeSheetId: id, worksheets: [table], definedNames: [] }
}
