import type { FormulaEngine } from './calculation'
import { followMoves } from './cell-moves'
import {
  type CellGrid,
  changedCells,
  contains,
  hasSameFrame,
  isSameCell,
  TEXT,
  type Workbook,
  type WorkbookContent,
} from './store'

/** So many cells are entered, not calculated or filled. */
const MOST_CELLS = 1000

/**
 * The workbook as it stands, with what leads from one version to another: for changes that were made beside each other.
 * Nothing when they may rest on one another. Only other contents of cells go with everything else, wherever these cells
 * have been moved since; formulas that come back would have to be written anew there.
 */
export function withChange(
  workbook: Workbook,
  engine: FormulaEngine,
  from: WorkbookContent,
  to: WorkbookContent,
): WorkbookContent | undefined {
  const { content: now, texts } = workbook
  if (from.moves !== to.moves || !hasSameFrame(from, to)) return undefined
  // Their results don't follow from cells alone.
  if (now.sheets.some(({ arrays }) => [...arrays.values()].some(({ isDataTable }) => isDataTable))) return undefined
  const gridOf = ({ sheets }: WorkbookContent, key: number) => sheets.find((sheet) => sheet.key === key)?.cells
  const changes = []
  for (const { sheet, row, column } of changedCells(from, to, texts)) {
    const place = followMoves(
      { sheet, top: row, left: column, bottom: row, right: column },
      from.moves,
      now.moves,
      true,
    )
    const sheetNow = place && now.sheets.find(({ key }) => key === place.sheet)
    if (!sheetNow || changes.length === MOST_CELLS) return undefined
    const { cells: present, tables } = sheetNow
    // It has become a heading, which names a column.
    if (
      tables.some(({ area, headerRows }) => contains(area, place.top, place.left) && place.top < area.top + headerRows)
    )
      return undefined
    const old = gridOf(from, sheet)!.pageAt(row, column)
    const next = gridOf(to, sheet)!
    if (!isSameCell(old, present.pageAt(place.top, place.left), row & 255, texts, place.top & 255)) return undefined
    if (from.moves !== now.moves && next.formula(row, column)) return undefined
    changes.push({ place, next, row, column })
  }
  for (const { place, next, row, column } of changes) {
    copyCell(next, row, column, workbook.edit(place.sheet).cells, place.top, place.left)
    workbook.dirty.add(place.sheet, place.top, place.left)
  }
  engine.calculate()
  return workbook.keep()
}

function copyCell(
  from: CellGrid,
  fromRow: number,
  fromColumn: number,
  to: CellGrid,
  row: number,
  column: number,
): void {
  const page = from.pageAt(fromRow, fromColumn)
  const index = fromRow & 255
  to.setFormula(row, column, from.formula(fromRow, fromColumn))
  if (page?.kinds[index] === TEXT) to.setText(row, column, page.numbers[index]!)
  else to.setResult(row, column, from.value(fromRow, fromColumn))
  to.setStyle(row, column, from.style(fromRow, fromColumn))
  to.setExtras(row, column, from.extras(fromRow, fromColumn))
}
