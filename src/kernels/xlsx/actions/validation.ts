import {
  type CellInput,
  type DataValidation,
  recognizeDateTimeInput,
  recognizeNumberInput,
} from '@/spreadsheet/session/model'
import { regionOf } from '@/text/numbers'
import type { FormulaResult } from '../calculation'
import { parseArea } from '../package/references'
import { CellError, contains, type Scalar, type Sheet } from '../store'
import type { ActionContext } from './context'

/** The rule for input into a cell, if it has one. */
export function validationAt(sheet: Sheet, row: number, column: number): DataValidation | undefined {
  return sheet.settings.dataValidations.find((rule) =>
    rule.ranges.some((range) => {
      const area = parseArea(range)
      return area && contains(area, row, column)
    }),
  )
}

/** What a rule that doesn't refuse has to say about typed input. */
export interface InputWarning {
  readonly style: 'warning' | 'information'
  readonly message: string
}

/** Refuses typed input that the cell's rule doesn't allow, or tells what a milder rule says about it. */
export function checkInput(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  cell: CellInput,
): InputWarning | undefined {
  const rule = validationAt(sheet, row, column)
  if (!rule || rule.type === 'any' || rule.showErrorMessage === false) return undefined
  if (cell.formula !== undefined && rule.type !== 'custom') return undefined
  const value = cell.value ?? null
  if ((value === null || value === '') && rule.allowBlank) return undefined
  if (accepts(context, sheet, row, column, rule, value)) return undefined
  const message = rule.error || 'The value doesn’t match the validation rule of this cell.'
  const { errorStyle: style = 'stop' } = rule
  if (style === 'stop') throw new Error(message)
  return { style, message }
}

function accepts(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  rule: DataValidation,
  value: Scalar,
): boolean {
  const base = parseArea(rule.ranges[0]!)!
  const evaluate = (source: string | undefined): FormulaResult =>
    source === undefined || source === ''
      ? null
      : context.engine.evaluate(
          source,
          { sheet: sheet.key, row: base.top, column: base.left },
          { sheet: sheet.key, row, column },
        )
  const first = (result: FormulaResult): Scalar =>
    Array.isArray(result) ? (result[0]?.[0] ?? null) : (result as Scalar)

  if (rule.type === 'list') {
    // Entries that stand in cells are found as lookups find them, whatever their capitals.
    const isTyped = rule.formula1?.startsWith('"')
    const plain = (item: Scalar) => (isTyped ? String(item ?? '') : String(item ?? '').toLowerCase())
    const wanted = plain(value).trim()
    const entries = evaluate(rule.formula1)
    // Entries that have been deleted can't be asked for.
    if (entries instanceof CellError) return true
    const { locale, dateSystem } = context.workbook.content.locale
    const region = regionOf(locale)
    /** Words of the rule itself mean what they would if they were typed: "20%" is 0.2. */
    const isMeant = (item: Scalar) => {
      if (typeof value !== 'number' || typeof item !== 'string' || !isTyped) return false
      return (
        (recognizeNumberInput(item, region) ?? recognizeDateTimeInput(item, { region, dateSystem }))?.value === value
      )
    }
    return listItems(entries, rule.formula1).some((item) => item === value || plain(item) === wanted || isMeant(item))
  }
  if (rule.type === 'custom') {
    // The rule looks at the cell as it would be.
    const old = sheet.cells.value(row, column)
    const formula = sheet.cells.formula(row, column)
    sheet.cells.setFormula(row, column, 0)
    sheet.cells.setValue(row, column, value)
    const result = first(evaluate(rule.formula1))
    sheet.cells.setResult(row, column, old)
    sheet.cells.setFormula(row, column, formula)
    return result !== false && result !== 0 && !(result instanceof CellError)
  }
  const number = rule.type === 'textLength' ? [...String(value ?? '')].length : value
  if (typeof number !== 'number' || (rule.type === 'whole' && !Number.isInteger(number))) return false
  const low = first(evaluate(rule.formula1))
  const high = first(evaluate(rule.formula2))
  // A bound that isn't there yet can't be passed.
  if (typeof low !== 'number') return true
  return compare(number, rule.operator ?? 'between', low, typeof high === 'number' ? high : low)
}

export function compare(
  value: number,
  operator: NonNullable<DataValidation['operator']>,
  low: number,
  high: number,
): boolean {
  switch (operator) {
    case 'between':
      return value >= Math.min(low, high) && value <= Math.max(low, high)
    case 'notBetween':
      return value < Math.min(low, high) || value > Math.max(low, high)
    case 'equal':
      return value === low
    case 'notEqual':
      return value !== low
    case 'greaterThan':
      return value > low
    case 'lessThan':
      return value < low
    case 'greaterThanOrEqual':
      return value >= low
    case 'lessThanOrEqual':
      return value <= low
  }
}

/** The values of a pick list: those of a range, or words separated by commas. */
export function listItems(result: FormulaResult, source = ''): Scalar[] {
  if (Array.isArray(result)) return (result as readonly (readonly Scalar[])[]).flat().filter((item) => item !== null)
  if (typeof result === 'string' && source.startsWith('"')) return result.split(',').map((item) => item.trim())
  return result === null || result instanceof CellError ? [] : [result as Scalar]
}
