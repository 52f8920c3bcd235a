/*
 * Turns the plain record of a workbook into live content: it picks numeric sheet keys, swaps in
 * new content, and then writes tables, names and cells through the same actions that edits use.
 * The order matters, because formulas are read against what already stands: sheets come first,
 * then tables, then names, then cells. Results aren't set while cells are written. `adoptResults`
 * does that in a later pass over the same record, which runs the filters once values are there and
 * leaves only formulas without a result to be calculated.
 */
import {
  type CellStyle,
  cellsIn,
  type DefinedName,
  isFiltered,
  type NamedCellStyle,
  type WorkbookState,
  type WorksheetState,
} from '@/spreadsheet/session/model'
import { normalizeLocaleSettings } from '@/text/numbers'
import { fillArray, writeArrayFormula, writeCell } from '../actions/cell-input'
import type { ActionContext } from '../actions/context'
import type { CellPlace } from '../calculation'
import { type DataTableInputs, dataTableSource } from '../analysis/data-tables'
import { filterRows } from '../actions/filters'
import { formatColumns, formatRows } from '../actions/row-column-formats'
import { parseArea } from '../package/references'
import type { Steps } from '@/kernels/frame'
import { fileWidthFromCharacters } from '../package/read/sheet-settings'
import { type Area, CellError, type NameRecord, type Sheet, type SheetTable } from '../store'

/** Puts the content of a record into a workbook, in place of what it holds. */
export function adoptWorkbook(context: ActionContext, state: WorkbookState): void {
  const { workbook } = context
  const { names: _, ...content } = workbook.content
  const keys = new Map<string, number>()
  const taken = new Set<number>()
  // A sheet asks for the number in its id, or else for its `sourceSheetId`. 'sheet-7' asks for 7;
  // an id of another form without a usable source id gives NaN and gets a free key below.
  const wished = state.worksheets.map(({ id, sourceSheetId }) => Number(/^sheet-(\d+)$/.exec(id)?.[1] ?? sourceSheetId))
  state.worksheets.forEach(({ id }, index) => {
    let key = wished[index]!
    if (!Number.isInteger(key) || key < 1 || taken.has(key)) {
      key = 1
      // Skips keys that later sheets ask for too, so that a sheet without a usable wish doesn't
      // take theirs. With wishes 2, 2, 1 the second sheet passes over 1 and 2 and gets 3, and the
      // third still gets 1.
      while (taken.has(key) || wished.includes(key)) key++
    }
    taken.add(key)
    keys.set(id, key)
  })
  const ownLocale = state.locale ?? {}
  const { protection, solverModels, collaboration, externalLinks, calculation } = state
  // The record needs at least one worksheet, as the first one is active when `activeSheetId`
  // matches none. Names start empty, so those of the former content are gone before any formula is
  // read.
  workbook.change({
    ...content,
    theme: state.theme,
    cellStyles: state.cellStyles.length ? state.cellStyles : content.cellStyles,
    ownLocale,
    locale: normalizeLocaleSettings(ownLocale),
    names: [],
    externalLinks: externalLinks ?? [],
    sheets: state.worksheets.map(({ id, name }) => workbook.createSheet(keys.get(id)!, name)),
    activeSheet: keys.get(state.activeSheetId) ?? keys.get(state.worksheets[0]!.id)!,
    ...(calculation ? { calculation } : {}),
    ...(protection ? { protection } : {}),
    ...(solverModels ? { solverModels } : {}),
    ...(collaboration ? { collaboration } : {}),
  })
  // Formulas may name any sheet, table and name: those stand before the first formula is read.
  for (const sheet of state.worksheets) workbook.edit(keys.get(sheet.id)!).tables = adoptTables(sheet)
  // All names are read before the list is set in one change, so the workbook's list is still empty
  // while this runs.
  const names = state.definedNames.map((one) =>
    adoptName(context, one, one.scopeSheetId === undefined ? undefined : keys.get(one.scopeSheetId)),
  )
  workbook.change({ names })
  for (const sheet of state.worksheets) adoptSheet(context, workbook.edit(keys.get(sheet.id)!), sheet)
}

/** A name of one sheet, or of the whole workbook. */
export function adoptName(
  { workbook, engine }: ActionContext,
  { name, formula }: DefinedName,
  sheet: number | undefined,
): NameRecord {
  // A name has no cell of its own, so relative references in it count from the first cell of its
  // sheet, or of the first sheet when it belongs to the whole workbook.
  const place = { sheet: sheet ?? workbook.content.sheets[0]!.key, row: 0, column: 0 }
  return {
    name,
    source: readOrKeep(() => engine.read(formula, place).source, formula),
    ...(sheet === undefined ? {} : { sheet }),
  }
}

/** A formula that can't be read stays as a text, so that one of them doesn't cost the others. */
function readOrKeep(read: () => string, formula: string): string {
  try {
    return read()
  } catch {
    // Sources are held without the leading equals sign, and a text that can't be read follows the
    // same form: '=FOO(' is kept as 'FOO('.
    return formula.replace(/^=/, '')
  }
}

export function adoptTables(sheet: WorksheetState): SheetTable[] {
  return (sheet.tables ?? []).flatMap(({ id, name, range, headerRow, totalsRow, columns, style, hidesFilter }) => {
    const area = parseArea(range)
    // A table whose range can't be parsed is left out, and the others still come in.
    if (!area) return []
    // Calculated formulas lose their equals sign here; `SheetRecords` puts it back when it makes
    // the record.
    const named = columns.map(({ calculatedFormula, ...column }) => ({
      ...column,
      ...(calculatedFormula === undefined ? {} : { calculatedFormula: calculatedFormula.replace(/^=/, '') }),
    }))
    const rows = { headerRows: headerRow ? 1 : 0, totalsRows: totalsRow ? 1 : 0 }
    return [{ id, name, area, ...rows, columns: named, style, ...(hidesFilter ? { hidesFilter } : {}) }]
  })
}

function writeDataTable(context: ActionContext, sheet: Sheet, area: Area, { row, column }: DataTableInputs): void {
  // An input that is missing or empty is left out, so a table with one input has only that field
  // in its source.
  const inputs = { ...(row ? { row } : {}), ...(column ? { column } : {}) }
  const place = { row: area.top, column: area.left }
  const formula = context.workbook.formulas.add({ source: dataTableSource(inputs), ...place, kind: 'dataTable' })
  fillArray(context, sheet, { ...area, dynamic: false, isDataTable: true }, formula)
}

/**
 * Puts the results that a record holds into a workbook that was made from it. Formulas without one are left to be
 * calculated.
 */
export function* adoptResults(context: ActionContext, state: WorkbookState): Steps<void> {
  const { workbook } = context
  const left: CellPlace[] = []
  state.worksheets.forEach(({ cells }, index) => {
    // Sheets are matched by position: `adoptWorkbook` creates them in the order of the record, and
    // that order must still hold here.
    const sheet = workbook.edit(workbook.content.sheets[index]!.key)
    for (const { row, column, cell } of cellsIn(cells)) {
      // Zero means no formula, a positive number the cell's own formula, and a negative one a cell
      // that an array fills.
      const number = sheet.cells.formula(row, column)
      if (!number) continue
      // A filled cell has its result in `value`, since only a cell with its own formula has a
      // cached one. A cached null counts as no result and falls through to `value`.
      const value = (number > 0 ? cell.cachedValue : undefined) ?? cell.value
      if (value === undefined) left.push({ sheet: sheet.key, row, column })
      else sheet.cells.setResult(row, column, (typeof value === 'string' && CellError.of(value)) || value)
    }
  })
  yield* adoptFilters(context, state)
  // Writing the cells has marked formulas as dirty. Those marks are dropped and only the cells
  // without a result go back in, or the results just set would be calculated again. This comes
  // after the filters, so that marks made by them go as well.
  workbook.dirty.take()
  for (const { sheet, row, column } of left) workbook.dirty.add(sheet, row, column)
}

/** Hides what the filters of the record leave out, once the formulas that they look at have results. */
export function* adoptFilters(context: ActionContext, { worksheets }: WorkbookState): Steps<void> {
  const { sheets } = context.workbook.content
  for (const [index, sheet] of worksheets.entries()) if (isFiltered(sheet)) yield* filterRows(context, sheets[index]!)
}

/**
 * Fields that a sheet holds outside its settings. What isn't listed ends up in `settings`, which
 * `SheetRecords` spreads over the id and name of the record: a name left in there would hide every
 * later renaming. A new field with a place of its own has to be added here.
 */
const OWN_FIELDS = [
  'id',
  'sourceSheetId',
  'name',
  'cells',
  'rowCount',
  'columnCount',
  'rowHeights',
  'columnWidths',
  'hiddenRows',
  'hiddenColumns',
  'rowOutlineLevels',
  'columnOutlineLevels',
  'collapsedRows',
  'collapsedColumns',
  'rowStyles',
  'columnStyles',
  'merges',
  'tables',
] as const

export function adoptSheet(context: ActionContext, sheet: Sheet, state: WorksheetState): void {
  // Settings that the record doesn't mention keep the values of the new sheet.
  const settings: Record<string, unknown> = { ...sheet.settings, ...state }
  for (const field of OWN_FIELDS) delete settings[field]
  sheet.settings = settings as unknown as Sheet['settings']
  sheet.rowCount = state.rowCount ?? 100
  sheet.columnCount = state.columnCount ?? 26
  sheet.merges = (state.merges ?? []).flatMap((range) => parseArea(range) ?? [])
  // Records share the looks of many cells.
  const styles = new Map<CellStyle, number>()
  // Looks are recognised by object identity, so a look shared by thousands of cells is turned into
  // an index once.
  const styleOf = (look: CellStyle) => {
    let index = styles.get(look)
    if (index === undefined) styles.set(look, (index = context.styleIndex(look, 0)))
    return index
  }
  for (const { row, column, cell } of cellsIn(state.cells)) {
    // A spilled cell gets only its style here. Its value belongs to the formula that spills, and
    // writing it as content would put a constant in the way.
    if (cell.formulaType === 'spill') {
      if (cell.style) sheet.cells.setStyle(row, column, styleOf(cell.style))
      continue
    }
    const { style, formula, cachedValue, ...content } = cell
    if (style) sheet.cells.setStyle(row, column, styleOf(style))
    const isFilled = cell.formulaRange && (cell.formulaType === 'array' || cell.formulaType === 'dataTable')
    // The cell that has the formula writes the whole area, so the other cells of an array or data
    // table are passed over once they have their style.
    if (isFilled && !formula) continue
    try {
      // A dynamic array has no fixed area: its formula goes through `writeCell` like a plain one.
      const area = isFilled && !cell.dynamicArray ? parseArea(cell.formulaRange!) : undefined
      if (area && formula) {
        // '=TABLE(B1,B2)' gives B1 as the row input and B2 as the column input; '=TABLE(,B2)' has
        // only a column input.
        const [, rowInput, columnInput] = /^=TABLE\((.*),(.*)\)$/.exec(formula) ?? []
        if (cell.formulaType === 'array') writeArrayFormula(context, sheet, area, formula)
        else if (rowInput || columnInput) writeDataTable(context, sheet, area, { row: rowInput, column: columnInput })
        continue
      }
      writeCell(context, sheet, row, column, formula ? { ...content, formula } : content)
    } catch (error) {
      // Texts that are no formulas to us are kept as texts.
      if (!formula) throw error
      // The last known result is preferred, and the text of the formula stands in only when there
      // is none. An error in a cell without a formula is passed on instead.
      writeCell(context, sheet, row, column, { ...content, value: cachedValue ?? formula })
    }
  }
  const style = (one: CellStyle) => context.styleIndex(one, 0)
  const rows = indicesOf(
    state.rowHeights,
    state.rowOutlineLevels,
    state.rowStyles,
    state.hiddenRows,
    state.collapsedRows,
  )
  for (const row of rows) {
    // A height in the record counts as set by hand; without one, `customHeight` is false.
    const height = state.rowHeights?.[row]
    formatRows(context, sheet, row, row, () => ({
      height,
      customHeight: height !== undefined,
      outline: state.rowOutlineLevels?.[row],
      hidden: state.hiddenRows?.includes(row),
      collapsed: state.collapsedRows?.includes(row),
      style: state.rowStyles?.[row] && style(state.rowStyles[row]),
    }))
  }
  const columns = indicesOf(
    state.columnWidths,
    state.columnOutlineLevels,
    state.columnStyles,
    state.hiddenColumns,
    state.collapsedColumns,
  )
  for (const column of columns) {
    // Records give widths in characters, while the sheet holds them as the file does, hence the
    // conversion.
    const width = state.columnWidths?.[column]
    formatColumns(context, sheet, column, column, () => ({
      width: width === undefined ? undefined : fileWidthFromCharacters(width),
      customWidth: width !== undefined,
      outline: state.columnOutlineLevels?.[column],
      hidden: state.hiddenColumns?.includes(column),
      collapsed: state.collapsedColumns?.includes(column),
      style: state.columnStyles?.[column] && style(state.columnStyles[column]),
    }))
  }
}

/**
 * Collects each row or column that has something to format, so that it is formatted once with all
 * its parts together. Maps give their keys and lists their values: heights { 3: 40 } with hidden
 * rows [3, 7] give 3 and 7.
 */
function indicesOf(
  ...parts: readonly (Readonly<Record<number, unknown>> | readonly number[] | undefined)[]
): Set<number> {
  const indices = new Set<number>()
  for (const part of parts) {
    if (Array.isArray(part)) for (const index of part as readonly number[]) indices.add(index)
    else for (const index of Object.keys(part ?? {})) indices.add(Number(index))
  }
  return indices
}

/**
 * The first style that meets either condition wins, so one named 'Normal' goes before a later one
 * with built-in id 0. Without a match the result is undefined.
 */
export function normalStyleOf({ cellStyles }: WorkbookState): NamedCellStyle | undefined {
  return cellStyles.find(({ builtinId, name }) => builtinId === 0 || name === 'Normal')
}
