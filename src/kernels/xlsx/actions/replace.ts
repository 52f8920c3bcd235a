/*
 * Carries out find and replace over a workbook's cells, as a generator that pauses between batches
 * of work. It first runs the search to the end and gathers the places that may change, leaving out
 * locked, filtered and pivot cells, and only then edits. The second pass reads each cell again and
 * sends the new text down a path chosen by what the cell holds: formula, string, number or other
 * value. Both passes share the pattern built at the start, and the result counts changed cells,
 * with a reason when something was left alone.
 */
import {
  parseCellInputText,
  recognizeDateTimeInput,
  recognizeNumberInput,
  recognizeWholeDate,
  typeIntoRuns,
} from '@/spreadsheet/session/model'
import { isDateFormat, regionOf } from '@/text/numbers'
import { protectedWorkbook } from '../protection/protected-workbook'
import { cellName } from '../package/references'
import { pivotTableAt } from '../pivots/built-pivot'
import { findMatches, searchPattern, typedNumbers } from '../query/search'
import { ownNumberFormat, readFormula, writeFormula, writeRuns, writeStyle, writeValue } from './cell-input'
import type { Sheet } from '../store'
import type { ActionHandlers } from './context'
import { isFiltered } from './formats'

const CELLS_AT_ONCE = 256

export const replaceHandlers: ActionHandlers = {
  *'workbook.replace'({ query, replacement, options = {}, onlyShown = false, found }, context) {
    yield* context.calculateInSteps()
    // The limit is kept out of the search, so matches that are passed over later don't use it up.
    const { maxResults = Infinity, ...search } = options
    const pattern = searchPattern(query, search)
    // In an expression "$1" stands for what a group found; in plain searches it is text.
    const insert = search.useRegExp ? replacement : replacement.replaceAll('$', '$$$$')
    const { locale, dateSystem } = context.workbook.content.locale
    const region = regionOf(search.locale ?? locale)
    const readText = (text: string) => parseCellInputText(text, 'null')
    // "007" is a code and gives no number, while "0.5" still does, as its second character isn't a
    // digit.
    const readNumber = (text: string) => (/^0\d/.test(text) ? undefined : recognizeNumberInput(text.trim(), region))
    const readDate = (text: string) => recognizeWholeDate(text.trim(), { region, dateSystem })
    /** "12 kg" without its unit is a number; a text that looked like one before, such as a postcode, stays text. */
    const writeCorrected = (sheet: Sheet, row: number, column: number, before: string, after: string) => {
      const own = ownNumberFormat(context, sheet, row, column)
      const isText = own === '@' || recognizeNumberInput(before.trim(), region) || readDate(before)
      const read = isText ? undefined : (readNumber(after) ?? readDate(after))
      const isCode = isText || /^0\d/.test(after)
      // A value that was read wins over the code check, so "A007" cut to "007" stays text. An
      // emptied text becomes null instead of an empty string.
      const value = read?.value ?? (isCode ? after || null : readText(after))
      const runs = sheet.cells.runs(row, column)
      // Runs survive only while the content is still a string; a number or date replaces them.
      if (runs && typeof value === 'string') writeRuns(context, sheet, row, column, typeIntoRuns(runs, value))
      else writeValue(context, sheet, row, column, value)
      if (read?.numberFormat && !own) writeStyle(context, sheet, row, column, { numberFormat: read.numberFormat })
    }
    // "12" means a count, "2026" and "12." may mean dates.
    const mayMeanDates = search.useRegExp || /\d{4}|\d\D|\D\d/.test(query)
    /** False where a date would no longer be one, or wasn't meant. */
    const writeNumber = (sheet: Sheet, row: number, column: number, after: string): boolean => {
      const own = ownNumberFormat(context, sheet, row, column)
      const typed = after.trim()
      const isDate = isDateFormat(own)
      const read = isDate ? recognizeDateTimeInput(typed, { region, dateSystem }) : recognizeNumberInput(typed, region)
      // Searching "12" never alters a date. With "2026" the new text must read as a date or be
      // blank.
      if (isDate && !(mayMeanDates && (read || !typed))) return false
      // In a cell that isn't a date, a result that no longer reads as a number is stored as text.
      writeValue(context, sheet, row, column, read?.value ?? (after || null))
      if (read?.numberFormat && !own) writeStyle(context, sheet, row, column, { numberFormat: read.numberFormat })
      return true
    }
    const numberText = typedNumbers(context.workbook, search)
    const protection = protectedWorkbook(context.workbook, context.looks)
    const isLocked = ({ key, settings }: Sheet, row: number, column: number) =>
      settings.protection?.enabled &&
      !protection.sheet(`sheet-${key}`)?.isUnlocked({ top: row, bottom: row, left: column, right: column })
    let replacements = 0
    const matches = findMatches(context.workbook, query, search, (formula, row, column) =>
      context.engine.text(formula, row, column),
    )
    // Without this list every match is allowed; with it, a sheet that isn't listed gets no
    // replacements.
    const allowed = found && new Map(Object.entries(found).map(([sheet, cells]) => [sheet, new Set(cells)]))
    const places: { key: number; row: number; column: number; field: string }[] = []
    let locked: Sheet | undefined
    for (const { sheet, row, column, field, isShownOnly } of matches) {
      if (places.length % (16 * CELLS_AT_ONCE) === 0) yield
      if (isShownOnly || (onlyShown && isFiltered(context, sheet, row))) continue
      // What a pivot table shows follows its source.
      if (pivotTableAt(sheet, row, column)) continue
      if (allowed && !allowed.get(`sheet-${sheet.key}`)?.has(cellName(row, column))) continue
      // One locked cell doesn't stop the others. The last sheet met here is the one named in the
      // message.
      if (isLocked(sheet, row, column)) locked = sheet
      else places.push({ key: sheet.key, row, column, field })
    }
    /** Whether a formula would no longer find what it calls, since a heading is called as its sheet or name is. */
    const isTorn = (sheet: Sheet, row: number, column: number, formula: number, next: string) => {
      const place = { sheet: sheet.key, row, column }
      const number = readFormula(context, sheet, row, column, next)
      // Counts are compared, so a formula that already had one unknown name may still change if it
      // ends with one.
      return context.engine.unknownNames(number, place) > context.engine.unknownNames(formula, place)
    }
    let isLeft = false
    // A cell can match in several fields but is written and counted once. It is entered only after
    // a successful write.
    const done = new Set<string>()
    for (const [index, { key, row, column, field }] of places.entries()) {
      if (index % CELLS_AT_ONCE === 0) yield index / places.length
      const place = `${key} ${row} ${column}`
      if (done.has(place)) continue
      if (replacements >= maxResults) break
      const sheet = context.edit(`sheet-${key}`)
      // Zero means no formula, and a positive number is what the engine turns into text.
      const formula = sheet.cells.formula(row, column)
      // A cell with a formula changes in its formula only, never by its result.
      if (formula < 0 || (formula > 0 && field !== 'formula')) continue
      const value = sheet.cells.value(row, column)
      const isNumber = formula === 0 && typeof value === 'number'
      const text =
        formula > 0
          ? context.engine.text(formula, row, column)
          : isNumber
            ? numberText(value, sheet.cells.style(row, column))
            : String(value ?? '')
      const next = text.replace(pattern, insert)
      if (next === text) continue
      // A formula that loses its "=" falls through and is stored as plain content: "=A1" becomes
      // "A1".
      if (formula > 0 && next.startsWith('=')) {
        if (isTorn(sheet, row, column, formula, next)) {
          isLeft = true
          continue
        }
        writeFormula(context, sheet, row, column, next)
      } else if (typeof value === 'string') writeCorrected(sheet, row, column, text, next)
      else if (isNumber) {
        // A refused date is neither counted nor marked as done.
        if (!writeNumber(sheet, row, column, next)) continue
      } else writeValue(context, sheet, row, column, readText(next))
      done.add(place)
      replacements++
    }
    // Protection takes precedence when both reasons apply, and without either the field is
    // omitted.
    const skipped = locked
      ? `The sheet "${locked.name}" is protected.`
      : isLeft && 'Formulas that would lose what they read were left as they are.'
    return { count: replacements, result: { replacements, ...(skipped ? { skipped } : {}) } }
  },
}
