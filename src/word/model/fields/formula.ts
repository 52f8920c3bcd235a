import { fixedDecimals, withUsualDigits } from '@/text/numbers'
import type { FieldNode } from '../records/inline'

/*
 * Formulas in tables, such as `= SUM(ABOVE) \# "#,##0.00 €"`. How numbers are written follows from the samples at hand:
 * people write them by the rules of their country, whatever language a file names.
 */

export interface Formula {
  readonly expression: string
  /** How the result looks: a picture of a number. */
  readonly picture?: string
}

export function parseFormula(instruction: string | undefined): Formula | undefined {
  const [, expression, switches = ''] = /^\s*=\s*([^\\]+)(.*)$/s.exec(instruction ?? '') ?? []
  if (expression === undefined) return undefined
  const picture = /\\#\s*(?:"([^"]*)"|(\S+))/.exec(switches)
  return { expression: expression.trim(), ...(picture && { picture: picture[1] ?? picture[2]! }) }
}

/** The formula of a field, also of a text in an older form. */
export const formulaOf = ({ instruction, formField }: FieldNode) => parseFormula(formField?.formula ?? instruction)

/** What begins the decimals. The other sign parts thousands. */
export type DecimalSign = '.' | ','

const other = (sign: string): DecimalSign => (sign === '.' ? ',' : '.')

/** The first sample that leaves no doubt decides: "1.234,5", "0.00" and "1.234.567" do, "1,234" doesn't. */
export function decimalSignOf(samples: Iterable<string>, language: string | undefined): DecimalSign {
  for (const sample of samples) {
    const signs = [...(/[\d#][\d#.,]*/.exec(sample)?.[0].matchAll(/[.,](?=[\d#])/g) ?? [])]
    const last = signs.at(-1)
    if (!last) continue
    const isMixed = signs.some(([sign]) => sign !== last[0])
    if (isMixed) return last[0] as DecimalSign
    if (signs.length > 1) return other(last[0])
    const places = /^[\d#]+/.exec(last.input.slice(last.index + 1))![0].length
    if (places !== 3) return last[0] as DecimalSign
  }
  try {
    const parts = new Intl.NumberFormat(language).formatToParts(0.5)
    return parts.find(({ type }) => type === 'decimal')?.value === ',' ? ',' : '.'
  } catch {
    return '.'
  }
}

const NUMBER = /\d(?:[\d.,’'\s]*\d)?/

/** Short words before an amount. Others name something, as "C1" and "Q 4" do. */
const CURRENCY = /^(?:[A-Z]{3}|[A-Z]{1,2}\$|kr|fr|rs|rp|rm|r|lei|bs|lv|zł)\.?$/i

/** Whoever writes "12,50" or "1.250,50" among others means no thousands, even where these are parted by a comma. */
function decimalIn(digits: string, usual: DecimalSign): DecimalSign {
  const signs = digits.match(/[.,]/g) ?? []
  const last = signs.at(-1) as DecimalSign | undefined
  if (!last) return usual
  if (signs.some((sign) => sign !== last)) return last
  if (signs.length > 1) return other(last)
  return /[.,](?:\d{1,2}|\d{4,})$/.test(digits) ? last : usual
}

/** The number that a cell consists of, with its currency or unit; nothing for words. */
export function numberOf(written: string, decimal: DecimalSign): number | undefined {
  const text = withUsualDigits(written, decimal, other(decimal))
  const found = NUMBER.exec(text)
  if (!found) return undefined
  const before = text.slice(0, found.index)
  const [isPlain, letters = ''] = /^\s*[-−(]?\s*(?:\p{Sc}|(\p{L}[\p{L}$]{0,2}\.?))?\s*[-−]?\s*$/u.exec(before) ?? []
  if (isPlain === undefined || (letters && !CURRENCY.test(letters))) return undefined
  const digits = found[0].replace(decimalIn(found[0], decimal) === ',' ? /[^\d,]/g : /[^\d.]/g, '').replace(',', '.')
  const value = Number(digits)
  if (Number.isNaN(value)) return undefined
  return /[-−(]/.test(before) ? -value : value
}

/** The numbers of what a reference names ("ABOVE", "B2", "B2:C4", a bookmark); nothing for one that names nothing. */
export type CellNumbers = (reference: string) => readonly number[] | undefined

const sum = (values: readonly number[]) => values.reduce((total, value) => total + value, 0)

const FUNCTIONS: Readonly<Record<string, (values: readonly number[]) => number>> = {
  SUM: sum,
  AVERAGE: (values) => sum(values) / values.length,
  PRODUCT: (values) => values.reduce((product, value) => product * value, 1),
  MIN: (values) => Math.min(...values),
  MAX: (values) => Math.max(...values),
  COUNT: (values) => values.length,
  ABS: ([value = 0]) => Math.abs(value),
  INT: ([value = 0]) => Math.floor(value),
  ROUND: ([value = 0, places = 0]) => Number(fixedDecimals(value, Math.min(Math.max(places, 0), 20))),
}

/** Nothing for what isn't known here: then a field keeps its result. */
export function evaluateFormula(given: string, cells: CellNumbers, decimal: DecimalSign): number | undefined {
  // Some programs write cells as <B2>.
  const expression = given.replace(/<([a-z]{1,2}\d+(?::[a-z]{1,2}\d+)?)>/gi, '$1')
  const number = decimal === ',' ? String.raw`\d+(?:,\d+)?` : String.raw`\d+(?:\.\d+)?`
  const pattern = new RegExp(
    String.raw`\s*(?:(${number})|([a-z]{1,2}\d+(?::[a-z]{1,2}\d+)?(?![\p{L}\d_]))|([\p{L}_][\p{L}\d_]*)|(\S))`,
    'iuy',
  )
  const tokens: RegExpExecArray[] = []
  for (let token = pattern.exec(expression); token; token = pattern.exec(expression)) tokens.push(token)
  let at = 0
  const takes = (...signs: string[]): string | undefined => {
    const sign = tokens[at]?.[4]
    return sign !== undefined && signs.includes(sign) ? tokens[at++]![4] : undefined
  }

  function values(): readonly number[] {
    const [, , range, name] = tokens[at] ?? []
    const isWhole = range?.includes(':') || (name && /^[;,)]$/.test(tokens[at + 1]?.[4] ?? ')'))
    if (!isWhole) return [sums()]
    at++
    return cells((range ?? name)!.toUpperCase()) ?? [Number.NaN]
  }
  function single(): number {
    if (takes('-')) return -single()
    if (takes('(')) {
      const inner = sums()
      return takes(')') ? inner : Number.NaN
    }
    const [, digits, cell, name] = tokens[at++] ?? []
    if (digits !== undefined) return Number(digits.replace(',', '.')) / (takes('%') ? 100 : 1)
    if (cell !== undefined) return sum(cells(cell.toUpperCase()) ?? [Number.NaN])
    if (name === undefined) return Number.NaN
    if (!takes('(')) return sum(cells(name.toUpperCase()) ?? [Number.NaN])
    const run = FUNCTIONS[name.toUpperCase()]
    if (!run) return Number.NaN
    const given = [...values()]
    while (takes(';', ',')) given.push(...values())
    return takes(')') ? run(given) : Number.NaN
  }
  function powers(): number {
    const base = single()
    return takes('^') ? base ** powers() : base
  }
  function products(): number {
    let result = powers()
    for (let sign = takes('*', '/'); sign; sign = takes('*', '/')) {
      result = sign === '*' ? result * powers() : result / powers()
    }
    return result
  }
  function sums(): number {
    let result = products()
    for (let sign = takes('+', '-'); sign; sign = takes('+', '-')) {
      result = sign === '+' ? result + products() : result - products()
    }
    return result
  }
  const result = sums()
  return at >= tokens.length && Number.isFinite(result) ? result : undefined
}

/** The picture of a number that looks like another one, with up to two decimals more. A sign comes with the number. */
export function pictureLike(given: string, decimal: DecimalSign): string {
  const text = given.replace(/^(\D*)[-−](?=\D*\d)/, '$1').replace(/\((.*\d.*)\)/, '$1')
  const shown = NUMBER.exec(text)?.[0]
  if (shown === undefined) return `0${decimal}##`
  const [whole = '', decimals = ''] = shown.split(decimal)
  const group = /[^\d]/.exec(whole)?.[0]
  return text.replace(
    shown,
    `${group ? `#${group}##0` : '0'}${decimal}${'0'.repeat(decimals.length)}${'##'.slice(decimals.length)}`,
  )
}

/** A number as a picture shows it: "0" is always a digit, "#" only where there is one. */
export function writeNumber(value: number, picture: string, decimal: DecimalSign): string {
  const [usual = '', negative, zero] = picture.split(';')
  const section = (value < 0 ? negative : value === 0 ? zero : undefined) ?? usual
  const unquoted = (text: string) => text.replace(/'([^']*)'/g, '$1')
  const places = /[#0](?:[#0.,’'\s]*[#0])?/.exec(section)?.[0]
  if (places === undefined) return unquoted(section)
  const [whole = '', decimals = ''] = places.split(decimal)
  const least = decimals.replaceAll('#', '').length
  const [digits = '', rest = ''] = fixedDecimals(Math.abs(value), Math.min(decimals.length, 20)).split('.')
  const kept = rest.slice(0, least) + rest.slice(least).replace(/0+$/, '')
  const group = /[^#0]/.exec(whole)?.[0]
  const padded = digits.padStart(whole.replace(/[^0]/g, '').length, '0')
  const grouped = group ? padded.replace(/\B(?=(\d{3})+$)/g, group) : padded
  const written = unquoted(section.replace(places, grouped + (kept && decimal + kept)))
  return value < 0 && negative === undefined ? `-${written}` : written
}
