import type { LocaleSettings } from '@/text/numbers'
import { editableText, parseCellInput } from '../../formula/cell-input'
import { neutralFormula, regionalFormula } from '../../formula/regional-formula'
import { cycleReferenceAnchoring, readReferenceTarget } from '../../formula/tokens'

/** What somebody compares cells with, as rules hold it: a formula, a number, or a text in quotes. */
export function operandSource(typed: string, locale: Partial<LocaleSettings> = {}): string {
  const text = typed.trim()
  if (text === '') return text
  if (text.startsWith('=')) return neutralFormula(text, locale)
  const { value } = parseCellInput(text, { locale })
  if (typeof value === 'number') return String(value)
  if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE'
  return `"${text.replaceAll('"', '""')}"`
}

/** The least or most that a cell may hold, as rules hold it. No text can be that: words are a name or a formula. */
export function boundSource(typed: string, locale: Partial<LocaleSettings> = {}): string {
  const source = operandSource(typed, locale)
  return source.startsWith('"') ? operandSource(`=${typed.trim()}`, locale) : source
}

/**
 * What a list offers, as rules hold it: entries in quotes ("Yes,No"), or the cells that hold them. These are the same for
 * every cell with the rule, unless somebody wrote "$" to say which part is.
 */
export function listSource(typed: string, locale: Partial<LocaleSettings> = {}): string {
  const text = typed.trim()
  const reference = text.replace(/^=\s*/, '')
  const isFormula = text !== reference
  const target = readReferenceTarget(reference)
  if (target && (isFormula || target.range.includes(':')))
    return `=${reference.includes('$') ? reference : cycleReferenceAnchoring(reference)}`
  if (isFormula) return operandSource(text, locale)
  const items = text.split(/[,，;\n]/).map((item) => item.trim())
  return `"${items.filter(Boolean).join(',').replaceAll('"', '""')}"`
}

const QUOTED = /^"((?:[^"]|"")*)"$/
const FORMATS: Readonly<Record<string, string>> = { date: 'm/d/yyyy', time: 'h:mm:ss' }

/** The same as people type it; the numbers of a date or time rule as such. */
export function operandText(source = '', kind = '', locale: Partial<LocaleSettings> = {}): string {
  const text = source.trim().replace(/^=/, '')
  const quoted = QUOTED.exec(text)
  if (quoted) return quoted[1]!.replaceAll('""', '"')
  if (text === '' || /^(?:TRUE|FALSE)$/i.test(text)) return text
  if (Number.isNaN(Number(text))) return regionalFormula(`=${text}`, locale)
  const numberFormat = FORMATS[kind]
  return editableText({ value: Number(text), ...(numberFormat ? { style: { numberFormat } } : {}) }, locale)
}
