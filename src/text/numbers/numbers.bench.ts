/*
 * Sets formatCellValue against SSF.format from xlsx. makeCells runs before the two functions are
 * returned, so building the cells is part of neither, and both walk the same values and codes.
 */
import { SSF } from 'xlsx'
import type { Benchmarks } from '../../../tools/bench/benchmark'
import { formatCellValue } from './format'

const NUMBER_CODES = [
  'General',
  '0',
  '0.00',
  '#,##0.00',
  '0.0%',
  '#,##0.00_);[Red]\\(#,##0.00\\)',
  '_("$"* #,##0.00_);_("$"* \\(#,##0.00\\);_("$"* "-"??_);_(@_)',
  '0.00E+00',
]
const DATE_CODES = ['yyyy-mm-dd', 'm/d/yy h:mm']
const CODES = [...NUMBER_CODES, ...DATE_CODES]

/** Amounts with cents, long fractions and negative numbers; under the date codes, days with a time. */
function makeCells(count: number): { codes: string[]; values: number[] } {
  let seed = 7
  // A fixed seed gives the same cells on every run. The product stays below 2^53, so the remainder
  // is exact.
  const random = () => (seed = (seed * 48271) % 2147483647) / 2147483647
  const codes = Array.from({ length: count }, (_, index) => CODES[index % CODES.length]!)
  const values = codes.map((code, index) => {
    if (DATE_CODES.includes(code)) return random() * 50_000
    // Every third index gives a negative long fraction, the others cents: 0.5 becomes 50000.
    return index % 3 === 0 ? -random() * 1e5 : Math.round(random() * 1e7) / 100
  })
  return { codes, values }
}

export const benchmarks: Benchmarks = {
  'format a million cell values with ten codes': () => {
    const { codes, values } = makeCells(1_000_000)
    const settings = { locale: 'en-US' }
    const formatAll = (format: (value: number, code: string) => string) => () => {
      // Adding up the lengths uses every formatted text, so the engine can't drop the work as
      // unused.
      let length = 0
      for (let index = 0; index < values.length; index += 1) length += format(values[index]!, codes[index]!).length
      return length
    }
    return {
      ours: formatAll((value, code) => formatCellValue(value, code, settings)),
      ssf: formatAll((value, code) => SSF.format(code, value)),
    }
  },
}
