import { parseCellInputText, recognizeNumberInput } from '@/spreadsheet/session/model'
import { regionOf } from '@/text/numbers'
import { findMatches, searchPattern } from '../query/search'
import { writeFormula, writeValue } from './cell-input'
import type { ActionHandlers } from './context'

const CELLS_AT_ONCE = 256

export const replaceHandlers: ActionHandlers = {
  *'workbook.replace'({ query, replacement, options = {} }, context) {
    yield* context.calculateInSteps()
    const { maxResults = Infinity, ...search } = options
    const pattern = searchPattern(query, search)
    // In an expression "$1" stands for what a group found; in plain searches it is text.
    const insert = search.useRegExp ? replacement : replacement.replaceAll('$', '$$$$')
    const region = regionOf(context.workbook.content.locale.locale)
    const readText = (text: string) => parseCellInputText(text, 'null')
    /** "12 kg" without its unit is a number; a text that looked like one before, such as a postcode, stays text. */
    const correctedText = (before: string, after: string) => {
      const isCode = recognizeNumberInput(before.trim(), region) !== undefined || /^0\d/.test(after)
      return isCode ? after || null : (recognizeNumberInput(after.trim(), region)?.value ?? readText(after))
    }
    let replacements = 0
    const matches = findMatches(context.workbook, query, search, (formula, row, column) =>
      context.engine.text(formula, row, column),
    )
    const places: { key: number; row: number; column: number; field: string }[] = []
    for (const { sheet, row, column, field, isShownOnly } of matches) {
      if (places.length % (16 * CELLS_AT_ONCE) === 0) yield
      if (!isShownOnly) places.push({ key: sheet.key, row, column, field })
    }
    const done = new Set<string>()
    for (const [index, { key, row, column, field }] of places.entries()) {
      if (index % CELLS_AT_ONCE === 0) yield index / places.length
      const place = `${key} ${row} ${column}`
      if (done.has(place)) continue
      if (replacements >= maxResults) break
      const sheet = context.edit(`sheet-${key}`)
      const formula = sheet.cells.formula(row, column)
      // A cell with a formula changes in its formula only, never by its result.
      if (formula < 0 || (formula > 0 && field !== 'formula')) continue
      const value = sheet.cells.value(row, column)
      const text = formula > 0 ? context.engine.text(formula, row, column) : String(value ?? '')
      const next = text.replace(pattern, insert)
      if (next === text) continue
      if (formula > 0 && next.startsWith('=')) writeFormula(context, sheet, row, column, next)
      else
        writeValue(context, sheet, row, column, typeof value === 'string' ? correctedText(text, next) : readText(next))
      done.add(place)
      replacements++
    }
    return { count: replacements, result: { replacements } }
  },
}
