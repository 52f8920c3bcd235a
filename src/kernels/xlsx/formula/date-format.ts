import { isDateFormat } from '@/text/numbers'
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

/**
 * The format that shows what a formula gives, when that is a date or time: by its function, or as the cell that it reads
 * or counts on from. `formatAt` tells the format of a single cell.
 */
export function dateFormatOf(
  expression: Expression,
  formatAt: (area: ExpressionOf<'area'>) => string | undefined,
): string | undefined {
  const of = (one: Expression) => dateFormatOf(one, formatAt)
  switch (expression.type) {
    case 'call':
      return Object.hasOwn(FORMATS, expression.name) ? FORMATS[expression.name] : undefined
    case 'area': {
      const format = formatAt(expression)
      return format && isDateFormat(format) ? format : undefined
    }
    case 'plus':
    case 'single':
      return of(expression.operand)
    case 'binary': {
      const { operator, left, right } = expression
      const [first, second] = [of(left), of(right)]
      if (operator === '+') return first && second ? undefined : (first ?? second)
      // Between two dates lie days.
      return operator === '-' && !second ? first : undefined
    }
    default:
      return undefined
  }
}
