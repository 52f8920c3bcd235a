import {
  hidesPenceOf,
  isDateFormat,
  isMoneyFormat,
  isRoundedFormOf,
  numberKind,
  setsThousandsApart,
  withTwoDecimals,
} from '@/text/numbers'
import { type Area, type CellGrid, rowOfFirstNumber, type Workbook } from '../store'
import type { Expression, ExpressionOf } from './syntax/expression'

const DATE = 'm/d/yyyy'
const FORMATS: Readonly<Record<string, string>> = {
  TODAY: DATE,
  DATE,
  EDATE: DATE,
  EOMONTH: DATE,
  DATEVALUE: DATE,
  WORKDAY: DATE,
  'WORKDAY.INTL': DATE,
  NOW: 'm/d/yyyy h:mm',
  TIME: 'h:mm AM/PM',
  TIMEVALUE: 'h:mm AM/PM',
}
/** What stands for cells of a sheet. */
export type CellsExpression = ExpressionOf<'area' | 'table' | 'name'>
const isCells = (one: Expression): one is CellsExpression => ['area', 'table', 'name'].includes(one.type)

/** Percentages, too, stay what they are. */
const isMeasure = (format: string | undefined) =>
  isMoneyFormat(format) || format?.replaceAll(/"[^"]*"|\\./g, '').includes('%') === true

const isTime = (format: string | undefined) => format !== undefined && numberKind(format) === 'time'

const isWholeConstant = (one: Expression) => one.type === 'constant' && Number.isInteger(one.value)

/** The format for a sum of cells with that format: added up, hours are more than a day has. */
export const sumFormatOf = (format: string | undefined): string | undefined =>
  isTime(format) ? `[h]:mm${format!.includes('s') ? ':ss' : ''}` : format

/** Rows and columns in which pence are looked for. */
const [MOST_ROWS, MOST_COLUMNS] = [256, 32]

/**
 * Which of some cells a sum of them looks like: the first number's, unless that is a round one and others show pence or
 * decimals, which the sum would hide. Where these are plain numbers, `numberFormat` shows them like the first.
 */
export function lookOfSum(
  { styles }: Pick<Workbook, 'styles'>,
  cells: CellGrid,
  { top, left, bottom, right }: Area,
): { readonly row: number; readonly column: number; readonly numberFormat?: string } {
  const formatAt = (row: number, column: number) => {
    const style = cells.style(row, column)
    return (style && styles.get(style - 1).numberFormat) || 'General'
  }
  const first = rowOfFirstNumber(cells, left, top, bottom)
  const format = formatAt(first, left)
  let found = { row: first, column: left }
  const isAmount = isMoneyFormat(format) || setsThousandsApart(format)
  if (!isAmount || format.includes('.0') || (top === bottom && left === right)) return found
  const near = {
    top: first,
    bottom: Math.min(bottom, first + MOST_ROWS),
    left,
    right: Math.min(right, left + MOST_COLUMNS),
  }
  let isFound = false
  let hasPlainPence = false
  cells.forEachIn(near, (row, column) => {
    if (isFound) return
    const other = formatAt(row, column)
    isFound = isRoundedFormOf(format, other)
    if (isFound) found = { row, column }
    const value = other === 'General' ? cells.value(row, column) : 0
    hasPlainPence ||= typeof value === 'number' && !Number.isInteger(value)
  })
  const numberFormat = !isFound && hasPlainPence ? withTwoDecimals(format) : undefined
  return numberFormat ? { ...found, numberFormat } : found
}

/** What they give of money is money, and of hours hours. */
const OF_MONEY = new Set([
  'SUM',
  'SUMIF',
  'SUMIFS',
  'SUBTOTAL',
  'AVERAGE',
  'AVERAGEIF',
  'AVERAGEIFS',
  'MIN',
  'MAX',
  'MEDIAN',
])

/** Numbers by which SUBTOTAL counts. */
const COUNTS = new Set<unknown>([2, 3, 102, 103])

/** What they give of dates is a date. */
const OF_DATES = new Set(['MIN', 'MAX', 'MINIFS', 'MAXIFS', 'SMALL', 'LARGE', 'MEDIAN'])
/** They give one of the cells that an argument names. */
const LOOKUPS: Readonly<Record<string, number>> = { XLOOKUP: 2, LOOKUP: 2, INDEX: 0, MINIFS: 0, MAXIFS: 0 }

/** They give one of their arguments, from this one on, as it is or rounded. */
const CHOICES: Readonly<Record<string, number>> = {
  IF: 1,
  IFERROR: 0,
  IFNA: 0,
  CHOOSE: 1,
  ROUND: 0,
  ROUNDUP: 0,
  ROUNDDOWN: 0,
}

/** The cells that a function counts with, not those that it only compares. */
function countedIn({ name, arguments: all }: ExpressionOf<'call'>): readonly Expression[] {
  if (Object.hasOwn(LOOKUPS, name)) return all.slice(LOOKUPS[name], LOOKUPS[name]! + 1)
  if (name === 'SUMIFS' || name === 'AVERAGEIFS') return all.slice(0, 1)
  return (name === 'SUMIF' || name === 'AVERAGEIF') && all[2] ? [all[2]] : all
}

/**
 * The format that shows what a formula gives, when that is a date, a time, money or a percentage: by its function, or as
 * the cells that it reads, sums up or counts on from. `formatAt` tells the format of the first of some cells.
 */
export function resultFormatOf(
  expression: Expression,
  formatAt: (cells: CellsExpression) => string | undefined,
): string | undefined {
  const of = (one: Expression) => resultFormatOf(one, formatAt)
  switch (expression.type) {
    case 'call':
      const { name, arguments: all } = expression
      if (name === 'SUBTOTAL' && all[0]?.type === 'constant' && COUNTS.has(all[0].value)) return undefined
      const isLookup = Object.hasOwn(LOOKUPS, name)
      const [isOfMoney, isOfDates] = [OF_MONEY.has(name) || isLookup, OF_DATES.has(name) || isLookup]
      if (isOfMoney || isOfDates) {
        const formats = countedIn(expression).map((one) => (isCells(one) ? formatAt(one) : of(one)))
        const same = formats.find((format) => (isOfMoney && isMeasure(format)) || (isOfDates && isDateFormat(format)))
        return same ?? sumFormatOf(formats.find(isTime))
      }
      if (Object.hasOwn(CHOICES, name)) {
        for (const one of all.slice(CHOICES[name])) {
          const format = of(one)
          if (format) return format
        }
      }
      return Object.hasOwn(FORMATS, name) ? FORMATS[name] : undefined
    case 'area': {
      const { top, left, bottom, right } = expression.area
      const format = top === bottom && left === right ? formatAt(expression) : undefined
      return isDateFormat(format) || isMeasure(format) ? format : undefined
    }
    case 'name':
    case 'table': {
      const isOne = expression.type === 'name' || expression.part.rows.includes('thisRow')
      const format = isOne ? formatAt(expression) : undefined
      return isDateFormat(format) || isMeasure(format) ? format : undefined
    }
    case 'plus':
    case 'single':
      return of(expression.operand)
    case 'negate': {
      const format = of(expression.operand)
      return isMeasure(format) ? format : undefined
    }
    case 'binary': {
      const { operator, left, right } = expression
      const [first, second] = [of(left), of(right)]
      if (operator === '*' || operator === '/') {
        if (isMoneyFormat(first) === isMoneyFormat(second)) return undefined
        const [money, factor] = isMoneyFormat(first) ? [first, right] : [second, left]
        const isMoney = operator === '*' || money === first
        // A round amount may become one with pence, which its format would hide.
        return isMoney && (money!.includes('.0') || (operator === '*' && isWholeConstant(factor))) ? money : undefined
      }
      if (isMeasure(first ?? second)) {
        if (operator !== '+' && operator !== '-') return undefined
        return first && second && hidesPenceOf(first, second) ? second : (first ?? second)
      }
      if (isTime(first) && isTime(second)) return operator === '+' || operator === '-' ? sumFormatOf(first) : undefined
      if (operator === '+') return first && second ? undefined : (first ?? second)
      // Between two dates lie days.
      return operator === '-' && !second ? first : undefined
    }
    default:
      return undefined
  }
}

/** They give a sum of numbers, or one of them; means have more decimal places. */
const OF_AMOUNTS = new Set(['SUM', 'SUMIF', 'SUMIFS', 'MIN', 'MAX'])

/**
 * The format of plain numbers that a formula adds up or repeats, when it sets the thousands of some apart: beside 1,250.50
 * people type 980.
 */
export function amountFormatOf(
  expression: Expression,
  formatAt: (cells: CellsExpression) => string | undefined,
): string | undefined {
  const format = numberFormatOf(expression, formatAt)
  return setsThousandsApart(format) ? format : undefined
}

function numberFormatOf(
  expression: Expression,
  formatAt: (cells: CellsExpression) => string | undefined,
): string | undefined {
  const of = (one: Expression) => numberFormatOf(one, formatAt)
  switch (expression.type) {
    case 'call':
      return OF_AMOUNTS.has(expression.name) ? countedIn(expression).map(of).find(setsThousandsApart) : undefined
    case 'area':
    case 'name':
    case 'table': {
      const format = formatAt(expression)
      return setsThousandsApart(format) || /^0(?:\.0+)?$/.test(format ?? '') ? format : undefined
    }
    case 'plus':
    case 'single':
    case 'negate':
      return of(expression.operand)
    case 'binary': {
      const { operator, left, right } = expression
      const [first, second] = operator === '+' || operator === '-' ? [of(left), of(right)] : []
      if (!first || !second) return undefined
      const [like, other] = setsThousandsApart(first) ? [first, second] : [second, first]
      if (isRoundedFormOf(like, other)) return other
      return other.includes('.0') && !like.includes('.0') ? withTwoDecimals(like) : like
    }
    default:
      return undefined
  }
}
