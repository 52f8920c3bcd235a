import { type LocaleSettings, regionOf } from '@/text/numbers'
import { narrow } from '@/text/scripts'
import { type FormulaToken, tokenizeFormula } from './tokens'

/** Everything in braces and brackets is written alike everywhere. */
function rewrite(formula: string, decimal: string, change: (token: FormulaToken) => string): string {
  let depth = 0
  const parts = tokenizeFormula(formula, decimal).map((token) => {
    if (token.text === '{' || token.text === '[') depth++
    else if (token.text === '}' || token.text === ']') depth--
    return depth > 0 ? token.text : change(token)
  })
  return `=${parts.join('')}`
}

/** A formula as people of the workbook's region write it: where a comma parts decimals, a semicolon parts arguments. */
export function regionalFormula(formula: string, locale: Partial<LocaleSettings> = {}): string {
  if (regionOf(locale.locale).decimalSeparator !== ',') return formula
  return rewrite(formula, '.', ({ kind, text }) => {
    if (kind === 'number') return text.replace('.', ',')
    return kind === 'comma' ? ';' : text
  })
}

const CELL_OR_NUMBER = /^(?:\$?[a-z]{1,3}\$?[1-9]\d*|\$?\d+|\d*\.\d+)$/i

/**
 * The wide signs of East Asian keyboards are those of formulas, but for those in quotes and in the names of columns, sheets
 * and whatever else people have named.
 */
export function withPlainSigns(typed: string): string {
  if (!/[\uFF01-\uFF5E“]/.test(typed)) return typed
  return typed.replace(
    /"[^"]*"|'[^']*'|\[(?:[^[\]]|\[[^\]]*\])*\]|“([^“”"]*)”|([\p{L}\p{N}_.$＿．＄]+)([!！（(]?)|[\uFF01-\uFF5E]/gu,
    (part, quoted?: string, word?: string, behind?: string) => {
      if (quoted !== undefined) return `"${quoted}"`
      if (word === undefined) return part.length === 1 ? narrow(part) : part
      const plain = narrow(word)
      const next = narrow(behind!)
      return (next === '(' || (next === '' && CELL_OR_NUMBER.test(plain)) ? plain : word) + next
    },
  )
}

/** A typed formula as the workbook reads it. */
export function neutralFormula(text: string, locale: Partial<LocaleSettings> = {}): string {
  const typed = withPlainSigns(text)
  if (regionOf(locale.locale).decimalSeparator !== ',') return typed
  return rewrite(typed, ',', ({ kind, text }) => {
    if (kind === 'number') return text.replace(',', '.')
    return kind === 'comma' ? ',' : text
  })
}
