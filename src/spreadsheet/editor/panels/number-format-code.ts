/*
 * Translates between number format codes and the choices that a person makes for them. Building
 * goes from a category and its options to a code. Classifying goes back without parsing: it
 * compares the code with fixed lists, then with a table of codes that the builder itself made.
 * That table is filled on first need and kept for later calls. What matches nothing is custom and
 * keeps its code in `type`, so it can be built again unchanged.
 */
import { accountingCode } from '../commands/format-commands'

export const NUMBER_CATEGORIES = [
  'general',
  'number',
  'currency',
  'accounting',
  'date',
  'time',
  'percentage',
  'fraction',
  'scientific',
  'text',
  'special',
  'custom',
] as const
export type NumberCategory = (typeof NUMBER_CATEGORIES)[number]

export interface NumberFormatOptions {
  readonly decimals: number
  /** Separates thousands. */
  readonly thousands: boolean
  /** 0: with a minus sign, 1: red, 2: in parentheses, 3: red in parentheses. */
  readonly negative: number
  /** A currency symbol, or "none". */
  readonly symbol: string
  /** The code itself, for lists and custom formats. */
  readonly type: string
}

export const CURRENCY_SYMBOLS = ['$', '€', '£', '¥', '₹', '₩', 'CHF', 'kr'] as const

/** What the categories with a list offer. */
export const CODE_LISTS: Readonly<Partial<Record<NumberCategory, readonly string[]>>> = {
  date: [
    'm/d/yyyy',
    '[$-F800]dddd, mmmm dd, yyyy',
    'yyyy-mm-dd',
    'd.m.yyyy',
    'dd/mm/yyyy',
    'd-mmm-yy',
    'd-mmm',
    'mmm-yy',
    'mmmm d, yyyy',
    'yyyy"年"m"月"d"日"',
    'm/d/yy h:mm',
  ],
  time: ['h:mm', 'h:mm AM/PM', 'h:mm:ss', 'h:mm:ss AM/PM', '[$-F400]h:mm:ss AM/PM', 'mm:ss', 'mm:ss.0', '[h]:mm:ss'],
  fraction: ['# ?/?', '# ??/??', '# ???/???', '# ?/2', '# ?/4', '# ?/8', '# ??/16', '# ?/10', '# ??/100'],
  special: ['00000', '00000-0000', '000-00-0000', '[<=9999999]###-####;(###) ###-####'],
}

/**
 * Options that a category doesn't use keep these values, so the 2 decimals reported for a date say
 * nothing about its code.
 */
export const DEFAULT_OPTIONS: NumberFormatOptions = {
  decimals: 2,
  thousands: false,
  negative: 0,
  symbol: '$',
  type: 'General',
}

/**
 * Style 3 turns `0.00` into `0.00_);[Red]\(0.00\)`. The `_)` leaves the width of a parenthesis
 * after positive numbers, so their digits line up with negative ones. Style 1 writes no minus
 * sign: red alone marks the number.
 */
function withNegative(code: string, style: number): string {
  if (style === 0) return code
  if (style === 1) return `${code};[Red]${code}`
  return `${code}_);${style === 3 ? '[Red]' : ''}\\(${code}\\)`
}

export function buildNumberFormatCode(category: NumberCategory, options: NumberFormatOptions): string {
  const { thousands, negative, symbol, type } = options
  // Rounds and limits what was typed: 2.6 gives 3, -1 gives 0 and 40 gives 30.
  const decimals = Math.max(0, Math.min(30, Math.round(options.decimals)))
  // Without decimals the point goes too, so a percentage is `0%` and not `0.%`.
  const part = decimals ? `.${'0'.repeat(decimals)}` : ''
  switch (category) {
    case 'general':
      return 'General'
    case 'number':
      return withNegative(`${thousands ? '#,##0' : '0'}${part}`, negative)
    case 'currency':
      // The quotes make the symbol plain text, which letters as in CHF or kr need.
      return withNegative(`${symbol === 'none' ? '' : `"${symbol}"`}#,##0${part}`, negative)
    case 'accounting':
      return accountingCode(symbol === 'none' ? '' : symbol, decimals)
    case 'percentage':
      return `0${part}%`
    case 'scientific':
      return `0${part}E+00`
    case 'text':
      return '@'
    // Dates, times, fractions, special and custom formats are their code; the other options are
    // ignored.
    default:
      return type
  }
}

export interface ClassifiedFormat {
  readonly category: NumberCategory
  readonly options: NumberFormatOptions
}

/** By code: what `buildNumberFormatCode` makes of the choices, the simplest choice first. */
let built: ReadonlyMap<string, ClassifiedFormat> | undefined

function builtCodes(): ReadonlyMap<string, ClassifiedFormat> {
  const codes = new Map<string, ClassifiedFormat>()
  const add = (category: NumberCategory, choice: Partial<NumberFormatOptions>) => {
    const options = { ...DEFAULT_OPTIONS, ...choice }
    const code = buildNumberFormatCode(category, options)
    // The first choice keeps a code. `#,##0.00` arises as a number with thousands and again as a
    // currency without a symbol; numbers are added earlier, so it stays a number.
    if (!codes.has(code)) codes.set(code, { category, options: { ...options, type: code } })
  }
  // Eleven decimal counts with 55 choices each make 605 calls, which is why the result is kept.
  for (let decimals = 0; decimals <= 10; decimals++) {
    add('percentage', { decimals })
    add('scientific', { decimals })
    for (let negative = 0; negative < 4; negative++) {
      for (const thousands of [false, true]) add('number', { decimals, negative, thousands })
    }
    for (const symbol of [...CURRENCY_SYMBOLS, 'none']) {
      add('accounting', { decimals, symbol })
      for (let negative = 0; negative < 4; negative++) add('currency', { decimals, symbol, negative })
    }
  }
  return codes
}

export function classifyNumberFormat(code: string): ClassifiedFormat {
  const type = code.trim() || 'General'
  const options = { ...DEFAULT_OPTIONS, type }
  if (type.toLowerCase() === 'general') return { category: 'general', options }
  if (type === '@') return { category: 'text', options }
  // Compares whole codes, case included.
  const listed = (Object.keys(CODE_LISTS) as NumberCategory[]).find((name) => CODE_LISTS[name]!.includes(type))
  if (listed) return { category: listed, options }
  built ??= builtCodes()
  return built.get(type) ?? { category: 'custom', options }
}
