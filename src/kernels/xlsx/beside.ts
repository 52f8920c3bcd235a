import type { FormulaEngine } from './calculation'
import {
  type CellGrid,
  changedCells,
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
 * Nothing when they may rest on one another. Only other contents of cells go with everything else.
 */
export function withChange(
  workbook: Workbook,
  engine: FormulaEngine,
  from: WorkbookContent,
  to: WorkbookContent,
): WorkbookContent | undefined {
  const { content: now, texts } = workbook
  if (from.moves !== now.moves || from.moves !== to.moves || !hasSameFrame(from, to)) return undefined
  // Their results don't follow from cells alone.
  if (now.sheets.some(({ arrays }) => [...arrays.values()].some(({ isDataTable }) => isDataTable))) return undefined
  const gridOf = ({ sheets }: WorkbookContent, key: number) => sheets.find((sheet) => sheet.key === key)?.cells
  const changes = []
  for (const { sheet, row, column } of changedCells(from, to, texts)) {
    const [old, next, present] = [from, to, now].map((content) => gridOf(content, sheet))
    const isApart = present && isSameCell(old!.pageAt(row, column), present.pageAt(row, column), row & 255, texts)
    if (!isApart || changes.length === MOST_CELLS) return undefined
    changes.push({ sheet, row, column, cells: next! })
  }
  for (const { sheet, row, column, cells } of changes) {
    copyCell(cells, workbook.edit(sheet).cells, row, column)
    workbook.dirty.add(sheet, row, column)
  }
  engine.calculate()
  return workbook.keep()
}

function copyCell(from: CellGrid, to: CellGrid, row: number, column: number): void {
  const page = from.pageAt(row, column)
  to.setFormula(row, column, from.formula(row, column))
  if (page?.kinds[row & 255] === TEXT) to.setText(row, column, page.numbers[row & 255]!)
  else to.setResult(row, column, from.value(row, column))
  to.setStyle(row, column, from.style(row, column))
  to.setExtras(row, column, from.extras(row, column))
}
