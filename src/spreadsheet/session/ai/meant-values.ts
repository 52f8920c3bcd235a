/*
 * Rewrites one action at a time so that its texts become what the workbook stores: numbers for
 * days and amounts, quoted words, fixed cell addresses, full links and page codes. `asMeant` picks
 * the treatment by the action's type and returns other actions as they came. Where a meaning can't
 * be settled, it throws an error that names the field instead of guessing. Reading numbers depends
 * on the workbook's locale and date system, and filters also look at what the column shows. Given
 * actions aren't changed; a rewritten one is a new object.
 */
import { fullAddress } from '@/ooxml'
import { normalizeLocaleSettings, regionOf } from '@/text/numbers'
import { SpreadsheetAiError } from '../errors'
import {
  cellAt,
  type CellHyperlink,
  cellsIn,
  type CellValue,
  type FilterCondition,
  formatCellAddress,
  parseRangeAddress,
  plainCellValue,
  recognizeDateTimeInput,
  recognizeNumberInput,
  type SpreadsheetAction,
} from '../model'
import type { WorkbookModel } from '../workbook-model'

/**
 * Callers write days, amounts and words as they read them in cells. Rules and filters hold formulas and numbers: taken as
 * it stands, "2027-01-01" is 2025, and no number is more than "1000".
 */
export function asMeant(
  action: SpreadsheetAction,
  commandIndex: number,
  batch: readonly SpreadsheetAction[],
  view: WorkbookModel,
): SpreadsheetAction {
  // Being of type `never`, it ends the work on the action, and callers need no return after it.
  // The path tells which command of the batch is meant, such as "commands[2].rule.formula2".
  const refuse = (field: string, message: string): never => {
    const path = `commands[${commandIndex}].${field}`
    throw new SpreadsheetAiError('InvalidArgument', `${path} ${message}`, { commandIndex, path })
  }
  const numberOf = numberReader(view)
  // Formulas and quoted texts pass unchanged, and so does what can't be read as a number. With
  // dates counted from 1900, "2027-01-01" becomes "46388"; left alone, it would be worked out as
  // 2027 - 1 - 1.
  const bound = (source: string) => {
    const number = isFormula(source) ? undefined : numberOf(source)
    return number === undefined ? source : String(number)
  }
  switch (action.type) {
    case 'dataValidation.set': {
      const { validation } = action
      const { type, formula1, formula2, operator = 'between' } = validation
      if (type === 'any' || type === 'custom' || formula1 === undefined) return action
      if (type === 'list') {
        // A source given as plain cells, such as A1:A3 or =A1:A3, gets fixed addresses, so that
        // the list doesn't shift from one validated cell to the next. Written-out lists such as
        // "Rome,Oslo" in quotes, and addresses that already have a $, don't match and stay as they
        // are.
        const isOfCells = CELLS.test(formula1.trim().replace(/^=\s*/, ''))
        return isOfCells ? { ...action, validation: { ...validation, formula1: withFixedCells(formula1) } } : action
      }
      // A missing operator was set to "between" above, so it needs two bounds as well. Conditional
      // formats have no such default: there, a missing operator passes this check.
      if (isRange(operator) && formula2 === undefined)
        refuse('validation.formula2', `is needed with the operator "${operator}", which is meant when none is given`)
      const bounds = { formula1: bound(formula1), ...(formula2 !== undefined && { formula2: bound(formula2) }) }
      return { ...action, validation: { ...validation, ...bounds } }
    }
    case 'conditionalFormatting.add': {
      const { rule } = action
      const { type, operator, formula1, formula2 } = rule
      if (type !== 'cellIs' || formula1 === undefined) return action
      if (isRange(operator) && formula2 === undefined)
        refuse('rule.formula2', `is needed with the operator "${operator}"`)
      // Names that the batch defines count wherever they stand in it, as do those of the workbook.
      // Both are compared in lower case.
      const defined = [...view.state.definedNames, ...batch.filter((one) => one.type === 'name.define')]
      const names = new Set(defined.map(({ name }) => name.toLowerCase()))
      // Quotes are added only where `bound` changed nothing and the text is plain words. Rome
      // becomes "Rome" in quotes, while 40, C2 and the defined name AllAges stay bare and keep
      // their meaning in the formula.
      const operand = (source: string) => {
        const given = bound(source)
        const isText = given === source && WORDS.test(source.trim()) && !namesSomething(source, names)
        return isText ? `"${source.trim()}"` : given
      }
      const operands = { formula1: operand(formula1), ...(formula2 !== undefined && { formula2: operand(formula2) }) }
      return { ...action, rule: { ...rule, ...operands } }
    }
    case 'sheet.rename':
      return { ...action, name: action.name.trim() }
    case 'name.define':
      // One $ anywhere leaves the whole formula as the caller wrote it. Otherwise =C2:C5 becomes
      // =$C$2:$C$5, while texts and sheet names in quotes are skipped, even if they look like
      // cells.
      return action.formula.includes('$') ? action : { ...action, formula: withFixedCells(action.formula) }
    case 'filter.apply': {
      const { values, conditions } = action.criteria
      const find = valueFinder(view, action.sheet, action.range, action.column)
      if (values?.some((value) => typeof value === 'string')) {
        // One text can stand for several stored values, and two texts for the same one, so the
        // results are flattened and gathered in a set. Values that aren't texts are kept.
        const found = new Set(values.flatMap((value) => (typeof value === 'string' ? find(value) : [value])))
        return { ...action, criteria: { ...action.criteria, values: [...found] } }
      }
      if (!conditions) return action
      const meant = ({ operator, value }: FilterCondition): FilterCondition => {
        // Operators that look for a part of a text keep their value as text, since a number would
        // no longer be searched for by its digits.
        const isOfText = /contains|with/i.test(operator)
        // Takes the first stored value that differs from the text, such as the number 1000 for
        // "1,000". If there is none, the text itself is compared.
        const number = isOfText || typeof value !== 'string' ? undefined : find(value).find((one) => one !== value)
        return { operator, value: number ?? value }
      }
      return { ...action, criteria: { ...action.criteria, conditions: conditions.map(meant) } }
    }
    case 'hyperlink.set': {
      const { hyperlink } = action
      return hyperlink ? { ...action, hyperlink: linkOf(hyperlink, view, batch, refuse) } : action
    }
    case 'cell.set': {
      const { hyperlink } = action.cell
      if (!hyperlink) return action
      return { ...action, cell: { ...action.cell, hyperlink: linkOf(hyperlink, view, batch, refuse) } }
    }
    case 'headerFooter.set': {
      const given = Object.entries(action.value)
      const value = given.map(([name, one]) => [name, typeof one === 'string' ? withPageCodes(one) : one])
      return { ...action, value: Object.fromEntries(value) }
    }
    case 'range.sort': {
      // Sorting with an unnoticed heading would move it in among the data, so an unclear case is
      // refused. A given true or false is taken without a look at the cells.
      const headings = action.hasHeader === undefined && headingsOver(view, action.sheet, action.range)
      if (headings)
        refuse('hasHeader', `is needed: true lets the first row (${headings}) stay above, false sorts it, too`)
      return action
    }
  }
  return action
}

/** A link leads to an address, or to cells: those of a sheet that is named alone are its first. */
function linkOf(
  link: CellHyperlink,
  view: WorkbookModel,
  batch: readonly SpreadsheetAction[],
  refuse: (field: string, message: string) => never,
): CellHyperlink {
  const { target, location } = link
  const place = location?.trim().replace(/^#/, '')
  // A sheet named alone is looked for first, so that its proper spelling can be used and A1 added
  // to it below.
  const sheet = place && view.state.worksheets.find(({ name }) => name.toLowerCase() === place.toLowerCase())
  const isPlace =
    !place ||
    sheet ||
    /!|^\$?[A-Z]{1,3}\$?\d+/i.test(place) ||
    view.state.definedNames.some(({ name }) => name.toLowerCase() === place.toLowerCase())
  // Reads the sheet name before the "!", with or without quotes. In 'Ann''s'!A1 the doubled quote
  // is turned back into one, which gives the name as the workbook holds it.
  const named = place?.match(/^(?:'((?:[^']|'')+)'|([^'![\]]+))!/)
  const name = (named?.[1]?.replaceAll("''", "'") ?? named?.[2])?.toLowerCase()
  // A batch that adds, duplicates or renames a sheet may bring the name into being, so the check
  // is dropped for the whole batch. Names aren't compared with what the batch will create.
  const isKnown =
    view.state.worksheets.some((one) => one.name.toLowerCase() === name) ||
    batch.some(({ type }) => /^sheet\.(?:add|duplicate|rename)$/.test(type))
  if (name && !target && !isKnown) refuse('hyperlink.location', 'names a sheet that the workbook lacks')
  if (!isPlace && !target) refuse('hyperlink.location', 'is no place of the workbook. Name cells, such as Sheet1!A1.')
  return {
    ...link,
    ...(target && { target: fullAddress(target) }),
    ...(place && { location: sheet ? `'${sheet.name.replaceAll("'", "''")}'!A1` : place }),
  }
}

/**
 * Keys are in lower case because names are lowered before the lookup. "&[Page] of {{pages}}"
 * becomes "&P of &N", and unknown names stay as written. An & before a space or another sign that
 * can't begin a code is doubled, so "A & B" turns into "A && B".
 */
const PAGE_CODES: Readonly<Record<string, string>> = {
  page: '&P',
  pages: '&N',
  numpages: '&N',
  date: '&D',
  time: '&T',
  tab: '&A',
  file: '&F',
  path: '&Z',
}

/** Page numbers as other programs show them while one writes, and as documents have them; "&" alone is a sign. */
const withPageCodes = (text: string) =>
  text
    .replace(/&\[(\w+)\]|\{\{(\w+)\}\}/g, (found, code, field) => PAGE_CODES[(code ?? field).toLowerCase()] ?? found)
    .replace(/&(.?)/gs, (found, next) => (/[&"\w]/.test(next) ? found : `&&${next}`))

const isRange = (operator?: string) => operator === 'between' || operator === 'notBetween'
const isFormula = (source: string) => /^\s*[="]/.test(source)

const CELLS = /^(?:(?:'(?:[^']|'')+'|[\p{L}\p{N}_.]+)!)?[A-Z]{1,3}\d+(?::[A-Z]{1,3}\d+)?$/iu

/** The same cells wherever the formula is read from. */
const withFixedCells = (formula: string) =>
  formula.replace(
    /"[^"]*"|'(?:[^']|'')*'|(?<![\p{L}\p{N}_.$])([A-Z]{1,3})(\d+)(?![\p{L}\p{N}_.(!])/giu,
    (found, column, row) => (column ? `$${column}$${row}` : found),
  )

/**
 * Operators, brackets and quotes aren't among these characters, so a text that holds a calculation
 * or a function call isn't taken for words.
 */
const WORDS = /^\p{L}[\p{L}\p{N}\s_.’-]*$/u

/** Whether a word among them is a cell, a truth value or a name of the workbook. */
const namesSomething = (text: string, names: ReadonlySet<string>) =>
  text
    .trim()
    .split(/[\s-]+/)
    .some((word) => CELLS.test(word) || /^(?:true|false)$/i.test(word) || names.has(word.toLowerCase()))

/** What a text means as a number, a day or a time, if it is one. */
function numberReader({ state }: WorkbookModel): (text: string) => number | undefined {
  const { locale, dateSystem } = normalizeLocaleSettings(state.locale)
  const region = regionOf(locale)
  return (text) => {
    const given = text.trim()
    // Numbers are tried before days and times, so a text that could be read as both counts as a
    // number.
    return (recognizeNumberInput(given, region) ?? recognizeDateTimeInput(given, { region, dateSystem }))?.value
  }
}

/** Finds what a filtered column shows as a text; where it shows no such thing, the text and the number that it means. */
function valueFinder(view: WorkbookModel, sheet: string, range: string, offset: number) {
  const { start, end } = parseRangeAddress(range)
  const column = start.column + offset
  const numberOf = numberReader(view)
  // Filled at the first text that needs it and kept for the others, so a long list of values reads
  // the column once.
  let shown: Map<string, Set<CellValue>> | undefined
  const readColumn = () => {
    const found = new Map<string, Set<CellValue>>()
    const area = { start: { row: start.row, column }, end: { row: end.row, column } }
    for (const { row, cell } of cellsIn(view.sheet(sheet).cells, area)) {
      // Values are gathered by what the cell shows, in lower case. With one decimal shown, 12.34
      // and 12.3 both read "12.3", so a single text has to lead to both.
      const text = view.formatCellDisplay(sheet, formatCellAddress({ row, column })).trim().toLowerCase()
      const values = found.get(text) ?? new Set()
      found.set(text, values.add(plainCellValue(cell)))
    }
    return found
  }
  return (text: string): readonly CellValue[] => {
    const key = text.trim().toLowerCase()
    // A text without digits is returned as it is, without reading the column. True and false are
    // excepted because cells may hold them as truth values, not as texts.
    const isPlain = !/\d/.test(key) && key !== 'true' && key !== 'false'
    const values = isPlain ? undefined : (shown ??= readColumn()).get(key)
    if (values) return [...values]
    const number = isPlain ? undefined : numberOf(text)
    return number === undefined ? [text] : [text, number]
  }
}

/** The texts of the first row, where they name columns of numbers. */
function headingsOver(view: WorkbookModel, sheet: string, range: string): string | undefined {
  const { start, end } = parseRangeAddress(range)
  const cells = view.getWorksheet(sheet)?.cells
  // A heading needs at least two rows below it to be recognised, so shorter ranges are sorted
  // without a question.
  if (!cells || end.row < start.row + 2) return undefined
  const last = Math.min(end.column, start.column + 100)
  const columns = Array.from({ length: last - start.column + 1 }, (_, index) => start.column + index)
  const valueAt = (row: number, column: number) => plainCellValue(cellAt(cells, row, column))
  const first = columns.map((column) => valueAt(start.row, column)).filter((value) => (value ?? '') !== '')
  // One column with a text over two numbers is enough, as long as the first row holds nothing but
  // texts and empty cells. Name, City, Age and Sum over 30 and 40 in the Age column count as
  // headings, and the message names the first three.
  const isOverNumbers = columns.some(
    (column) =>
      typeof valueAt(start.row, column) === 'string' &&
      [1, 2].every((step) => typeof valueAt(start.row + step, column) === 'number'),
  )
  return isOverNumbers && first.every((value) => typeof value === 'string') ? first.slice(0, 3).join(', ') : undefined
}
