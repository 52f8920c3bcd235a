/*
 * Describes one cell for a reader: its value in several forms, its formula and style, and whether
 * it can be written to. `describeCell` puts in only the fields asked for, and leaves out those
 * that have nothing to tell. Editability is worked out apart, from sheet protection, formulas that
 * fill several cells, pivot tables and the validation rule, with the pick list evaluated only on
 * request.
 */
import { type CellStyle, type CellValue, type DataValidation, isLockedAt } from '@/spreadsheet/session/model'
import { effectiveStyle } from '../actions/cell-input'
import { listItems, validationAt } from '../actions/validation'
import { cellName, parseArea } from '../package/references'
import { pivotTableAt } from '../pivots/built-pivot'
import { cellValueOf } from '../records/cell-records'
import { formatScalar, type Sheet } from '../store'
import { plainText } from './plain-text'
import type { WorkbookView } from './workbook-view'

/**
 * Serves both as the default selection and as the source of the `CellField` type. A new entry also
 * needs its own line in the result of `describeCell`.
 */
const FIELDS = ['address', 'value', 'displayValue', 'text', 'formula', 'style', 'editability'] as const
export type CellField = (typeof FIELDS)[number]

export interface Editability {
  readonly writable: boolean
  /**
   * Present exactly when `writable` is false.
   */
  readonly reason?: 'sheetProtected' | 'spillCell' | 'arrayFormula' | 'dataTable' | 'pivotTable'
  /** The rule for input into the cell. */
  readonly validation?: DataValidation
  /** What a list rule offers, and the format of the cells that it takes it from. */
  readonly options?: readonly CellValue[]
  readonly optionFormat?: string
}

export interface CellDescription {
  readonly address?: string
  readonly value?: CellValue
  /** The text under the cell's number format. */
  readonly displayValue?: string
  /** The plain value as text. */
  readonly text?: string
  readonly formula?: string
  readonly style?: CellStyle
  readonly editability?: Editability
}

const MOST_OPTIONS = 10_000

/** `withOptions` reads the pick list too, which takes its time. */
export function describeCell(
  view: WorkbookView,
  sheet: Sheet,
  row: number,
  column: number,
  fields: readonly CellField[] = FIELDS,
  withOptions = false,
): CellDescription {
  const { workbook, engine, looks } = view
  const value = sheet.cells.value(row, column)
  const own = sheet.cells.style(row, column)
  // 0 means no formula, a positive number is a key into the workbook's formulas, and a negative
  // one points to an array of the sheet that covers this cell. Only positive ones yield formula
  // text.
  const formula = sheet.cells.formula(row, column)
  const has = (field: CellField) => fields.includes(field)
  const style = sheet.cells.isPopulated(row, column) ? looks.get(own ? own - 1 : 0) : undefined
  // Hiding takes effect only while the sheet's protection is enabled, and it withholds the formula
  // alone; value and text are still given.
  const isSecret =
    sheet.settings.protection?.enabled === true && looks.full(own ? own - 1 : 0).protection?.hidden === true
  return {
    ...(has('address') ? { address: cellName(row, column) } : {}),
    ...(has('value') ? { value: cellValueOf(value) } : {}),
    ...(has('displayValue') ? { displayValue: formatScalar(workbook, value, own) } : {}),
    ...(has('text') ? { text: plainText(value) } : {}),
    ...(has('formula') && formula > 0 && !isSecret ? { formula: engine.text(formula, row, column) } : {}),
    ...(has('style') && style ? { style } : {}),
    ...(has('editability') ? { editability: editabilityOf(view, sheet, row, column, withOptions) } : {}),
  }
}

function editabilityOf(
  view: WorkbookView,
  sheet: Sheet,
  row: number,
  column: number,
  withOptions: boolean,
): Editability {
  const { workbook, engine, looks } = view
  const reason = refusalOf()
  const validation = validationAt(sheet, row, column)
  const editability = {
    writable: reason === undefined,
    ...(reason ? { reason } : {}),
    ...(validation ? { validation } : {}),
  }
  if (!withOptions || validation?.type !== 'list' || !validation.formula1) return editability
  // The formula of a rule belongs to the first cell of its first range, so the engine gets that
  // cell as well as the one described. The assertions rely on a rule having at least one range
  // that parses.
  const base = parseArea(validation.ranges[0]!)!
  const places = [
    { sheet: sheet.key, row: base.top, column: base.left },
    { sheet: sheet.key, row, column },
  ] as const
  const items = listItems(engine.evaluate(validation.formula1, ...places), validation.formula1)
  const [listed] = engine.references(validation.formula1, places[0]) ?? []
  // The first cell of the first area that the formula refers to speaks for the whole list. Without
  // a style there, no format is reported.
  const look = listed && workbook.sheet(listed.sheet)?.cells.style(listed.top, listed.left)
  const optionFormat = look ? workbook.styles.get(look - 1).numberFormat : undefined
  return {
    ...editability,
    options: items.slice(0, MOST_OPTIONS).map(cellValueOf),
    ...(optionFormat ? { optionFormat } : {}),
  }

  // The order decides which reason is reported: a locked cell on a protected sheet says so even if
  // it also belongs to an array or a pivot table.
  function refusalOf(): Editability['reason'] {
    const own = effectiveStyle(view, sheet, row, column)
    const isLocked = isLockedAt(sheet.settings, looks.full(own ? own - 1 : 0), { row, column })
    if (sheet.settings.protection?.enabled && isLocked) return 'sheetProtected'
    const formula = sheet.cells.formula(row, column)
    if (formula === 0) return pivotTableAt(sheet, row, column) ? 'pivotTable' : undefined
    if (formula < 0) {
      // The sign is dropped to find the array: -7 reads entry 7. If there is no such entry, the
      // reason falls through to `arrayFormula`.
      const array = sheet.arrays.get(-formula)
      return array?.dynamic ? 'spillCell' : array?.isDataTable ? 'dataTable' : 'arrayFormula'
    }
    const { kind } = workbook.formulas.get(formula)
    if (kind === 'dataTable') return 'dataTable'
    if (kind !== 'array') return undefined
    // An array formula blocks writing only if one of the sheet's arrays starts at this very cell;
    // otherwise the cell stays writable.
    const isLarger = [...sheet.arrays.values()].some((area) => area.top === row && area.left === column)
    return isLarger ? 'arrayFormula' : undefined
  }
}
