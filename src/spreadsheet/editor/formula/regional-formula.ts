import { type LocaleSettings, regionOf } from '@/text/numbers'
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

/** A typed formula as the workbook reads it. */
export function neutralFormula(typed: string, locale: Partial<LocaleSettings> = {}): string {
  if (regionOf(locale.locale).decimalSeparator !== ',') return typed
  return rewrite(typed, ',', ({ kind, text }) => (kind === 'number' ? text.replace(',', '.') : text))
}
