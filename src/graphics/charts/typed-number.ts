import { withUsualDigits } from '@/text/numbers'

const AMOUNT =
  /^[^\d.,+-]*([+-]?)[^\d.,+-]*(\d{1,3}(?:[,\u00a0\u202f' ]\d{3})+(?:\.\d+)?|\d+(?:[.,]\d+)?)\s*(%?)[^\d%]{0,4}$/

/** A number as people and sheets write it, such as "$1,200.50", "(300)" or "12 %", in plain digits. Other texts stay. */
export function plainNumber(text: string): string {
  const written = withUsualDigits(text.trim()).replace('\u2212', '-')
  const [, minus = '', digits, percent] = AMOUNT.exec(written) ?? []
  if (digits === undefined) return text.trim()
  const sign = /^\(.*\)$/.test(written) ? '-' : minus
  const plain =
    /^\d+[.,]\d+$/.test(digits) && !/^[1-9]\d{0,2},\d{3}$/.test(digits)
      ? digits.replace(',', '.')
      : digits.replace(/[^\d.]/g, '')
  return sign + (percent ? String(Number((Number(plain) / 100).toPrecision(15))) : plain)
}

/** The number in a cell. Nothing: it is empty. `NaN`: it holds something else. */
export const cellNumber = (text: string): number | null => (text.trim() === '' ? null : Number(plainNumber(text)))
