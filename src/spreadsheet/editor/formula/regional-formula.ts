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

const FULL_WIDTH: Readonly<Record<string, string>> = { '（': '(', '）': ')', '，': ',', '：': ':', '；': ';' }

/** The signs of East Asian keyboards are those of formulas, but for those in quotes and in names of columns. */
const withPlainSigns = (typed: string) =>
  typed.replace(
    /"[^"]*"|'[^']*'|\[(?:[^[\]]|\[[^\]]*\])*\]|“([^“”"]*)”|[（），：；]/g,
    (part, quoted: string | undefined) => (quoted === undefined ? (FULL_WIDTH[part] ?? part) : `"${quoted}"`),
  )

/** A typed formula as the workbook reads it. */
export function neutralFormula(text: string, locale: Partial<LocaleSettings> = {}): string {
  const typed = withPlainSigns(text)
  if (regionOf(locale.locale).decimalSeparator !== ',') return typed
  return rewrite(typed, ',', ({ kind, text }) => (kind === 'number' ? text.replace(',', '.') : text))
}
