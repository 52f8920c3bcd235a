/** How charts write numbers and dates: the part of the spreadsheet's format codes that axes and labels need. */
import { ENGLISH_MONTHS, fixedDecimals, regionOf } from '@/text/numbers'

const DAY = 86_400_000
const WEEKDAYS = ['Sunday', 'Monday', 'Tuesday', 'Wednesday', 'Thursday', 'Friday', 'Saturday']

/** Stands for a literal character where only the code's own signs count. */
const LITERAL = '\u0001'

interface Section {
  readonly text: string
  /** As long as the text; literal characters are masked. */
  readonly signs: string
}

/** The sections of a code without colours, conditions, paddings and fills. */
function sectionsOf(code: string): Section[] {
  const sections = [{ text: '', signs: '' }]
  const add = (text: string, signs: string) => {
    const section = sections.at(-1)!
    section.text += text
    section.signs += signs
  }
  for (const [token, quoted] of code.matchAll(/\[[^\]]*\]|"([^"]*)"?|\\[^]?|[_*][^]?|[^]/g)) {
    if (quoted !== undefined) add(quoted, LITERAL.repeat(quoted.length))
    else if (token[0] === '\\') add(token.slice(1), token.length > 1 ? LITERAL : '')
    else if (token === ';') sections.push({ text: '', signs: '' })
    else if (!/^[[_*]./s.test(token) && !/^[_*]$/.test(token)) add(token, token)
  }
  return sections
}

function sectionFor(value: number, sections: readonly Section[]): Section {
  const section = value < 0 ? sections[1] : value === 0 ? sections[2] : undefined
  return section ?? sections[0]!
}

/** The code for people of a region, who may write another sign before decimals. */
export const regionalChartFormat = (code = 'General', locale = 'en-US'): string =>
  locale === 'en-US' ? code : `[$-${locale}]${code}`

/** A number with the signs of the region that the code names, if it names one by its tag. */
function withRegionalSigns(text: string, code: string): string {
  const tag = /^\[\$-([a-z]{2,3}(?:-[\w-]+)?)\]/i.exec(code)?.[1]
  if (!tag) return text
  const { decimalSeparator, groupSeparator } = regionOf(tag)
  return text.replaceAll(/[.,]/g, (sign) => (sign === '.' ? decimalSeparator : groupSeparator))
}

const rounded = (value: number, decimals: number): number => Number(fixedDecimals(value, decimals)) || 0
const defaultForm = (value: number): string => String(Number.isInteger(value) ? value || 0 : rounded(value, 2))

function formatChartNumberCode(value: number, code: string, percentAlreadyScaled = false): string {
  const sections = sectionsOf(code)
  const { text, signs } = sectionFor(value, sections)
  const run = /[#0,]+(?:\.[#0,]+)?%?/.exec(signs)
  if (!run) return withRegionalSigns(defaultForm(value), code)
  const prefix = text.slice(0, run.index).trim()
  const suffix = text.slice(run.index + run[0].length).trim()
  const isPercent = run[0].endsWith('%') || signs.includes('%', run.index)

  const [whole = '', fraction = ''] = run[0].replace('%', '').split('.')
  // Commas behind the last digit of a part divide by a thousand each.
  const scalingCommas = /,*$/.exec(whole)![0].length + /,*$/.exec(fraction)![0].length
  const decimals = /^0+/.exec(fraction)?.[0].length ?? fraction.replaceAll(',', '').length
  const factor = isPercent && !percentAlreadyScaled ? 100 : 1
  const digits = fixedDecimals((Math.abs(value) * factor) / 1000 ** scalingCommas, Math.min(100, decimals))
  const isGrouped = /,[#0]/.test(whole)
  const number = isGrouped ? digits.replace(/^\d+/, (integer) => integer.replaceAll(/\B(?=(\d{3})+$)/g, ',')) : digits

  const isInParentheses = prefix.includes('(') && suffix.includes(')')
  const sign = value < 0 && sections.length === 1 && !isInParentheses ? '-' : ''
  return `${sign}${prefix}${withRegionalSigns(number, code)}${run[0].endsWith('%') ? '%' : ''}${suffix}`
}

export function isChartDateFormat(code: string): boolean {
  const signs = sectionsOf(code)[0]!.signs.trim().toLowerCase()
  return signs !== 'general' && /(?<![a-z])(?:y{2,4}|d{1,4}|m{1,4})(?![a-z])/.test(signs)
}

export const isChartPercentFormat = (code = ''): boolean => sectionsOf(code)[0]!.signs.includes('%')

/** A day's text, or nothing when the code asks for more than a day. */
function formatChartDateCode(serial: number, code: string, date1904: boolean): string | undefined {
  const section = sectionFor(serial, sectionsOf(code)).text.trim().toLowerCase()
  if (!/^[dmy/\-.\s]+$/.test(section)) return undefined
  const start = date1904 ? Date.UTC(1904, 0, 1) : Date.UTC(1899, 11, 30)
  const date = new Date(start + Math.floor(serial) * DAY)
  if (Number.isNaN(date.getTime())) return undefined
  const month = date.getUTCMonth()
  const day = date.getUTCDate()
  const year = String(date.getUTCFullYear()).padStart(4, '0')
  const texts: Readonly<Record<string, string>> = {
    yyyy: year,
    yy: year.slice(-2),
    mmmm: ENGLISH_MONTHS[month]!,
    mmm: ENGLISH_MONTHS[month]!.slice(0, 3),
    mm: String(month + 1).padStart(2, '0'),
    m: String(month + 1),
    dddd: WEEKDAYS[date.getUTCDay()]!,
    ddd: WEEKDAYS[date.getUTCDay()]!.slice(0, 3),
    dd: String(day).padStart(2, '0'),
    d: String(day),
  }
  return section.replaceAll(/yyyy|yy|m{1,4}|d{1,4}/g, (token) => texts[token]!)
}

export const formatChartValue = (value: number, formatCode?: string): string =>
  formatCode ? formatChartNumberCode(value, formatCode) : defaultForm(value)

/** `percentAlreadyScaled`: the axis counts in percent already. */
export const formatChartAxisValue = (value: number, formatCode?: string, percentAlreadyScaled = false): string =>
  formatCode ? formatChartNumberCode(value, formatCode, percentAlreadyScaled) : defaultForm(value)

/** Categories may be numbers and days that the file keeps as text. */
export function formatChartCategoryAxisValue(
  category: string | number,
  formatCode?: string,
  date1904 = false,
): string | number {
  if (!formatCode || !/^\s*[+-]?(?:\d+\.?\d*|\.\d+)(?:e[+-]?\d+)?\s*$/i.test(String(category))) return category
  const number = Number(category)
  if (!Number.isFinite(number)) return category
  return isChartDateFormat(formatCode)
    ? (formatChartDateCode(number, formatCode, date1904) ?? category)
    : formatChartNumberCode(number, formatCode)
}

/** The value is in percent already. */
export const formatChartPercent = (percent: number): string => `${rounded(percent, 1)}%`
