/*
 * Decides whether a spreadsheet action may run under the protection of a workbook and its sheets.
 * The structure lock is tested first; then the action is translated into what it needs on which
 * sheet, as cell ranges, a feature flag or both, and each need is held against that sheet's
 * protection. The first need that isn't met throws a KernelFailure, and nothing is changed here.
 * All reading goes through two small interfaces, so that a live workbook and a record sent by a
 * caller pass the same rules.
 */
import {
  type CellStyle,
  isForbidden,
  isStructureLocked,
  type ProtectedFeature,
  type Scenario,
  type SheetProtection,
  type SolverModel,
  type SpreadsheetAction,
  type WorkbookProtection,
} from '@/spreadsheet/session/model'
import { KernelFailure } from '@/kernels/frame'
import { areaName, parseArea } from '../package/references'
import type { Area } from '../store'

/** What the check reads of a sheet: of the live workbook, or of a record that a caller sends. */
export interface ProtectedSheet {
  readonly name: string
  readonly protection?: SheetProtection
  readonly scenarios?: readonly Scenario[]
  /** Whether every cell of an area is unlocked; all of them without an area. */
  isUnlocked(area?: Area): boolean
}

export interface ProtectedWorkbook {
  readonly protection?: WorkbookProtection
  readonly solverModels?: readonly SolverModel[]
  readonly sheets: readonly { readonly name: string; readonly tables: readonly { id: string; name: string }[] }[]
  /** By id, name or position. */
  sheet(reference: string | number): ProtectedSheet | undefined
}

/** What an action needs: cells that aren't locked, a flag that isn't set, or both. */
interface Needs {
  /**
   * Ranges as text, each of which must be wholly unlocked. An empty list asks for nothing.
   */
  readonly cells?: readonly string[]
  /**
   * Together with `cells` both conditions count: failing either one refuses the action.
   */
  readonly flag?: ProtectedFeature
}

/**
 * These types have no case in `needsOf` and fall to its empty default, so this set is the only
 * thing that holds them back.
 */
const STRUCTURE = new Set([
  'sheet.add',
  'sheet.delete',
  'sheet.rename',
  'sheet.reorder',
  'sheet.duplicate',
  'sheet.visibility.set',
])

/** Refuses what the protection of a workbook or sheet forbids. */
export function checkProtection(workbook: ProtectedWorkbook, action: SpreadsheetAction, index: number): void {
  const { type } = action
  if (STRUCTURE.has(type) && isStructureLocked(workbook.protection)) {
    refuse('The workbook’s structure is protected.', index)
  }
  // A move yields two entries, so its source and its target must both pass, even on different
  // sheets.
  for (const [reference, needs] of needsOf(action, workbook)) {
    const sheet = workbook.sheet(reference)
    // A reference that finds no sheet is passed over here, just like a sheet whose protection is
    // absent or switched off.
    if (!sheet?.protection?.enabled) continue
    // Text that doesn't parse as an area reaches `isUnlocked` as undefined, which stands for the
    // whole sheet, so an unreadable range gets the strictest test.
    const isLocked = needs.cells?.some((range) => !sheet.isUnlocked(parseArea(range))) ?? false
    if (isLocked || (needs.flag && isForbidden(sheet.protection, needs.flag)))
      refuse(`The sheet "${sheet.name}" is protected.`, index)
  }
}

/**
 * The return type `never` tells the compiler that control ends here. `commandIndex` hands the
 * caller's index back, so that the failing action can be found.
 */
function refuse(message: string, commandIndex: number): never {
  throw new KernelFailure('SpreadsheetAiError', message, { code: 'ProtectedRange', commandIndex })
}

/** By sheet what the action needs there. Setting and clearing protection needs nothing but the password. */
function needsOf(action: SpreadsheetAction, workbook: ProtectedWorkbook): [string, Needs][] {
  const on = (sheet: string, needs: Needs): [string, Needs][] => [[sheet, needs]]
  // Table actions name no sheet, so the sheet is found by looking through the tables of all of
  // them. A table that isn't found yields no needs.
  const withTable = (table: string, needs: Needs) =>
    workbook.sheets.flatMap(({ name, tables }) => (named(tables, table) ? on(name, needs) : []))
  switch (action.type) {
    case 'cell.set':
    case 'cell.richText.set':
    case 'note.set':
      return on(action.sheet, { cells: [action.address] })
    case 'hyperlink.set':
      return on(action.sheet, { cells: [action.address], flag: 'insertHyperlinks' })
    case 'range.clear':
      // Clearing only the fill counts as formatting and leaves locked contents alone; any other
      // clearing needs the cells themselves unlocked.
      return on(action.sheet, action.applyTo === 'fill' ? { flag: 'formatCells' } : { cells: [action.range] })
    case 'range.setCells':
    case 'range.insertCells':
    case 'range.deleteCells':
    case 'range.merge':
    case 'range.unmerge':
    case 'table.create':
      return on(action.sheet, { cells: [action.range] })
    case 'table.update':
    case 'table.delete':
      // The range spans all 1,048,576 rows that a sheet can have, so a single locked cell anywhere
      // on the sheet refuses the action. Moving rows or columns asks for the same.
      return withTable(action.table, { cells: ['1:1048576'] })
    case 'table.style.set':
      return withTable(action.table, { flag: 'formatCells' })
    case 'range.fill':
      return on(action.sheet, { cells: [action.targetRange] })
    case 'range.copy':
      // The source of a copy is only read, so its locks don't matter.
      return on(action.targetSheet, { cells: [targetOf(action.sourceRange, action.targetRange)] })
    case 'range.move':
      return [
        [action.sourceSheet, { cells: [action.sourceRange] }],
        [action.targetSheet, { cells: [targetOf(action.sourceRange, action.targetAddress)] }],
      ]
    case 'range.sort':
      return on(action.sheet, { cells: recordsOf(action), flag: 'sort' })
    case 'range.removeDuplicates':
      return on(action.sheet, { cells: recordsOf(action) })
    case 'range.format':
    case 'range.borders':
    case 'range.cellStyle.apply':
    case 'protection.range.set':
    case 'conditionalFormatting.add':
    case 'conditionalFormatting.remove':
      return on(action.sheet, { flag: 'formatCells' })
    case 'dataValidation.set':
    case 'dataValidation.remove':
      return on(action.sheet, { cells: action.ranges })
    case 'row.height.set':
    case 'row.autofit':
    case 'row.visibility.set':
    case 'row.outline.group':
    case 'row.outline.ungroup':
    case 'row.outline.collapse':
    case 'row.outline.showLevel':
    case 'row.outline.clear':
      return on(action.sheet, { flag: 'formatRows' })
    case 'column.width.set':
    case 'column.autofit':
    case 'column.visibility.set':
    case 'column.outline.group':
    case 'column.outline.ungroup':
    case 'column.outline.collapse':
    case 'column.outline.showLevel':
    case 'column.outline.clear':
      return on(action.sheet, { flag: 'formatColumns' })
    case 'row.insert':
      return on(action.sheet, { flag: 'insertRows' })
    case 'column.insert':
      return on(action.sheet, { flag: 'insertColumns' })
    case 'row.delete':
      // The index counts from 0 and row text from 1: index 4 with count 2 gives "5:6". The flag
      // alone isn't enough, since the rows to be deleted must also hold no locked cell.
      return on(action.sheet, { flag: 'deleteRows', cells: [`${action.index + 1}:${action.index + action.count}`] })
    case 'column.delete':
      return on(action.sheet, { flag: 'deleteColumns', cells: [columnsText(action.index, action.count)] })
    case 'row.move':
    case 'column.move':
      return on(action.sheet, { cells: ['1:1048576'] })
    case 'filter.apply':
    case 'filter.clear':
    case 'filter.remove':
      return on(action.sheet, { flag: 'autoFilter' })
    case 'comment.add':
    case 'chart.create':
    case 'chart.update':
    case 'chart.delete':
    case 'drawing.image.add':
    case 'drawing.shape.add':
    case 'drawing.update':
    case 'drawing.delete':
    case 'drawing.group':
    case 'drawing.ungroup':
      return on(action.sheet, { flag: 'objects' })
    case 'pivot.create':
      return on(action.destinationSheet, { flag: 'pivotTables' })
    case 'whatIf.scenario.create':
    case 'whatIf.scenario.delete':
      return on(action.sheet, { flag: 'scenarios' })
    // In a whole sheet, or in all of them, locked cells stay as they are.
    case 'workbook.replace': {
      const { sheet, range } = action.options ?? {}
      return sheet && range ? on(sheet, { cells: [range] }) : []
    }
    case 'whatIf.goalSeek':
      return on(action.options.sheet, { cells: [action.options.changingCell] })
    case 'whatIf.scenario.apply': {
      // The keys of a scenario's values are the cells that it writes. An unknown scenario gives an
      // empty list, which passes.
      const scenario = named(workbook.sheet(action.sheet)?.scenarios, action.scenario)
      return on(action.sheet, { cells: Object.keys(scenario?.values ?? {}) })
    }
    case 'whatIf.dataTable.create': {
      const { sheet, destination, rowValues = [], columnValues = [] } = action.options
      // The table takes one column and one row more than its values, and a missing list counts as
      // one value. Three row values and four column values give A1:D5, which at destination F2
      // becomes F2:I6.
      const [last] = columnsText(Math.max(rowValues.length, 1), 1).split(':')
      return on(sheet, { cells: [targetOf(`A1:${last}${Math.max(columnValues.length, 1) + 1}`, destination)] })
    }
    case 'solver.solve': {
      const model = named(workbook.solverModels, action.model)
      // The changing cells may be one text or several, and each text may itself list ranges parted
      // by commas or semicolons.
      return model
        ? on(model.sheet, { cells: [model.changingCells].flat().flatMap((text) => text.split(/\s*[,;]\s*/)) })
        : []
    }
    default:
      return []
  }
}

/**
 * The whole list is searched for an exact id before any name is tried, so an id wins over another
 * entry's equal name. Names match regardless of case.
 */
const named = <T extends { readonly id: string; readonly name?: string }>(list: readonly T[] = [], reference: string) =>
  list.find(({ id }) => id === reference) ?? list.find(({ name }) => name?.toLowerCase() === reference.toLowerCase())

/**
 * Column letters for a span that starts at a 0-based index. There is no zero digit, hence the `-
 * 1` in the recursion: 27 gives name(0) + "B", so index 27 with count 2 is "AB:AC".
 */
function columnsText(index: number, count: number): string {
  const name = (one: number): string =>
    one < 0 ? '' : name(Math.floor(one / 26) - 1) + String.fromCharCode(65 + (one % 26))
  return `${name(index)}:${name(index + count - 1)}`
}

/** The area that a copy of the source covers at its target. */
function targetOf(source: string, target: string): string {
  const from = parseArea(source)
  const to = parseArea(target)
  // A target of more than one cell already states its size and is kept, as is text that doesn't
  // parse. Only a single cell grows to the size of the source: B2:C4 copied to E5 covers E5:F7.
  if (!from || !to || to.bottom > to.top || to.right > to.left) return target
  const last = { row: to.top + from.bottom - from.top, column: to.left + from.right - from.left }
  return `${target}:${columnsText(last.column, 1).split(':')[0]}${last.row + 1}`
}

/**
 * Cells are locked unless their style says otherwise, so a missing style or one without protection
 * counts as locked.
 */
export const isLockedStyle = (style: CellStyle | undefined): boolean => style?.protection?.locked !== false

/** Headings stay where they are, so that they may be locked. */
function recordsOf({ range, hasHeader }: { readonly range: string; readonly hasHeader?: boolean }): readonly string[] {
  const area = parseArea(range)
  if (!hasHeader || !area) return [range]
  // With a header, A1:C10 is tested as A2:C10. A range that is nothing but its header has no
  // records and needs no cells.
  return area.bottom > area.top ? [areaName({ ...area, top: area.top + 1 })] : []
}
