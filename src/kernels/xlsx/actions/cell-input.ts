import { type CellInput, isSpreadsheetErrorValue, mergeCellStyle, type TextRun } from '@/spreadsheet/session/model'
import { type Area, type ArrayArea, CellError, type CellExtras, type Scalar, type Sheet } from '../store'
import { FormulaTextError } from '../calculation'
import { followLook, followText } from './automatic-heights'
import type { ActionContext } from './context'

const MOST_CHARACTERS = 32_767

/** Other programs refuse workbooks with longer ones. */
export const MOST_LINKED = 2079

/**
 * Writes content into a cell, and the style, link and note that are given: null removes them. An absent `value` and
 * `formula` leave the content alone.
 */
export function writeCell(context: ActionContext, sheet: Sheet, row: number, column: number, input: CellInput): void {
  const { cells } = sheet
  if (input.style !== undefined || input.style === null) writeStyle(context, sheet, row, column, input.style)
  if (input.hyperlink !== undefined || input.note !== undefined) {
    const extras = { ...cells.extras(row, column) }
    // Cells that come from elsewhere may hold whole pictures as addresses.
    const isLink = input.hyperlink && (input.hyperlink.target ?? '').length <= MOST_LINKED
    const note = input.note
      ? { text: input.note, ...(context.actor?.name ? { author: context.actor.name } : {}) }
      : undefined
    setExtras(sheet, row, column, {
      ...extras,
      ...(input.hyperlink === undefined ? {} : { hyperlink: isLink ? input.hyperlink! : undefined }),
      ...(input.note === undefined ? {} : { note }),
    })
  }
  if (input.formula !== undefined && input.formula !== '') {
    writeFormula(context, sheet, row, column, input.formula, input.dynamicArray === false)
  } else if (input.richText?.length) writeRuns(context, sheet, row, column, input.richText)
  else if (input.value !== undefined)
    writeValue(context, sheet, row, column, scalarOf(context, sheet, row, column, input.value))
}

export function assertTextFits(text: string): void {
  if (text.length <= MOST_CHARACTERS) return
  throw new Error(`A cell holds at most ${MOST_CHARACTERS.toLocaleString('en-US')} characters`)
}

/** Writes a constant in place of whatever the cell holds. */
export function writeValue(context: ActionContext, sheet: Sheet, row: number, column: number, value: Scalar): void {
  if (typeof value === 'string') assertTextFits(value)
  clearFormula(context, sheet, row, column)
  sheet.cells.setValue(row, column, value)
  followText(context, sheet, row, column)
  context.workbook.dirty.add(sheet.key, row, column)
}

export function writeRuns(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  runs: readonly TextRun[],
): void {
  const text = runs.map((run) => run.text).join('')
  writeValue(context, sheet, row, column, text || null)
  if (text && runs.some(({ font }) => font && Object.keys(font).length > 0)) {
    sheet.cells.setText(row, column, context.workbook.texts.append(text, context.looks.withOwnColors(runs)))
  }
}

/** The number of a formula that is typed for a cell. */
export function readFormula(
  { engine }: ActionContext,
  { key: sheet }: Sheet,
  row: number,
  column: number,
  text: string,
  isSingle = false,
): number {
  try {
    return engine.add(text, { sheet, row, column }, isSingle)
  } catch (error) {
    if (!(error instanceof FormulaTextError)) throw error
    throw new Error(`${error.message} (at character ${error.position + 1})`, { cause: error })
  }
}

export function writeFormula(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  text: string,
  isSingle = false,
): void {
  const { workbook } = context
  const number = readFormula(context, sheet, row, column, text, isSingle)
  clearFormula(context, sheet, row, column)
  sheet.cells.setValue(row, column, null)
  sheet.cells.setFormula(row, column, number)
  workbook.dirty.add(sheet.key, row, column)
}

/** Lets one formula fill a fixed range, which must be free. */
export function writeArrayFormula(context: ActionContext, sheet: Sheet, area: Area, text: string): void {
  const { engine, workbook } = context
  const { top, left, bottom, right } = area
  const { source } = engine.read(text, { sheet: sheet.key, row: top, column: left })
  const formula = workbook.formulas.add({ source, row: top, column: left, kind: 'array' })
  fillArray(context, sheet, { top, left, bottom, right, dynamic: false }, formula)
}

/** Makes cells the results of one formula, whose number stands in the first of them. */
export function fillArray({ workbook }: ActionContext, sheet: Sheet, area: ArrayArea, formula: number): void {
  const number = Math.max(0, ...sheet.arrays.keys()) + 1
  const isOneCell = area.top === area.bottom && area.left === area.right
  if (!isOneCell || area.isDataTable) sheet.arrays = new Map(sheet.arrays).set(number, area)
  for (let row = area.top; row <= area.bottom; row++) {
    for (let column = area.left; column <= area.right; column++) {
      sheet.cells.setValue(row, column, null)
      sheet.cells.setFormula(row, column, row === area.top && column === area.left ? formula : -number)
    }
  }
  workbook.dirty.addArea(sheet.key, area)
}

/** What can't be read as a formula stays as text. */
export function writeFormulaOrText(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  text: string,
): void {
  try {
    writeFormula(context, sheet, row, column, text)
  } catch {
    writeValue(context, sheet, row, column, text)
  }
}

/**
 * Removes a formula and the cells that it filled. A cell that a formula fills can't be written: an array of fixed size
 * changes only as a whole.
 */
export function clearFormula({ workbook }: ActionContext, sheet: Sheet, row: number, column: number): void {
  const formula = sheet.cells.formula(row, column)
  if (formula === 0) return
  if (formula < 0) {
    const area = sheet.arrays.get(-formula)
    if (area)
      throw new Error(
        area.dynamic ? 'The cell is filled by the formula of another cell' : 'You can’t change part of an array',
      )
  }
  for (const [number, area] of sheet.arrays) {
    if (area.top !== row || area.left !== column) continue
    const isLarger = area.bottom > row || area.right > column
    if (isLarger && !area.dynamic) throw new Error('You can’t change part of an array')
    const arrays = new Map(sheet.arrays)
    arrays.delete(number)
    sheet.arrays = arrays
    for (let y = area.top; y <= area.bottom; y++) {
      for (let x = area.left; x <= area.right; x++) {
        if (sheet.cells.formula(y, x) !== -number) continue
        sheet.cells.setFormula(y, x, 0)
        sheet.cells.setValue(y, x, null)
      }
    }
    workbook.dirty.addArea(sheet.key, area)
    break
  }
  sheet.cells.setFormula(row, column, 0)
  const { cellMetadata, ...extras } = sheet.cells.extras(row, column) ?? {}
  if (cellMetadata) setExtras(sheet, row, column, extras)
}

/** Merges a style into the cell's own; null removes it. A `quotePrefix` goes with the text that had it. */
export function writeStyle(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  style: CellInput['style'],
): void {
  if (!style) {
    sheet.cells.setStyle(row, column, 0)
    return
  }
  const index = effectiveStyle(context, sheet, row, column)
  const { quotePrefix: _, ...base } = context.looks.full(index ? index - 1 : 0)
  const next = context.styleIndex(mergeCellStyle(base, style)!, index)
  sheet.cells.setStyle(row, column, next)
  followLook(context, sheet, row, index, next)
}

/** The index of the format that the cell shows: its own, or that of its row or column. */
export function effectiveStyle(
  context: Pick<ActionContext, 'workbook'>,
  sheet: Sheet,
  row: number,
  column: number,
): number {
  const own = sheet.cells.style(row, column)
  return own || sheet.cells.isPopulated(row, column) ? own : bandStyle(context, sheet, row, column)
}

/** A cell that comes into being looks like its row or column. */
export function inheritStyle(context: ActionContext, sheet: Sheet, row: number, column: number): void {
  const style = effectiveStyle(context, sheet, row, column)
  if (style && !sheet.cells.style(row, column)) sheet.cells.setStyle(row, column, style)
}

/** Nothing for cells that show their value as it comes. */
export function ownNumberFormat(context: ActionContext, sheet: Sheet, row: number, column: number): string | undefined {
  const style = effectiveStyle(context, sheet, row, column)
  const { numberFormat = 'General' } = context.workbook.styles.get(style ? style - 1 : 0)
  return /^general$/i.test(numberFormat) ? undefined : numberFormat
}

/** The index of the format that empty cells of a row or column have. */
export function bandStyle(
  { workbook }: Pick<ActionContext, 'workbook'>,
  sheet: Sheet,
  row: number,
  column: number,
): number {
  const ofRow = workbook.rowFormats.get(sheet.cells.rowFormat(row)).style
  return ofRow ?? sheet.columns.find(({ first, last }) => column >= first && column <= last)?.style ?? 0
}

export function setExtras(sheet: Sheet, row: number, column: number, extras: CellExtras): void {
  const kept = Object.entries(extras).filter(([, value]) => value !== undefined)
  sheet.cells.setExtras(row, column, kept.length ? Object.fromEntries(kept) : undefined)
}

/** Texts that look like errors are these errors, unless the cell is for text. */
function scalarOf(
  context: ActionContext,
  sheet: Sheet,
  row: number,
  column: number,
  value: string | number | boolean | null,
): Scalar {
  if (typeof value !== 'string' || !isSpreadsheetErrorValue(value)) return value === '' ? null : value
  const index = sheet.cells.style(row, column)
  const style = context.workbook.styles.get(index ? index - 1 : 0)
  return style.quotePrefix || style.numberFormat === '@' ? value : CellError.of(value)
}
