import { colorByIndex, colorByName } from './colors'
import { MONEY_SIGN } from './locale'

export type ConditionOperator = '<=' | '>=' | '<>' | '<' | '>' | '='

export type NumberFormatToken =
  | { readonly kind: 'literal'; readonly text: string }
  | { readonly kind: 'digit'; readonly char: '0' | '#' | '?' }
  | { readonly kind: 'point' | 'comma' | 'percent' | 'slash' | 'text' | 'general' }
  | { readonly kind: 'exponent'; readonly sign: '+' | '-' }
  /**
   * A run of one date letter in lower case, an elapsed time ("[h]", with `width` digits at least), or fractional
   * seconds (".00").
   */
  | { readonly kind: 'date'; readonly code: string; readonly width?: number }
  /** "AM/PM", "A/P" or the Chinese pair, as written. */
  | { readonly kind: 'ampm'; readonly code: string }
  /** `char` is repeated to fill the cell. */
  | { readonly kind: 'fill'; readonly char: string }
  /** The width of `char` stays blank. */
  | { readonly kind: 'pad'; readonly char: string }

export interface NumberFormatSection {
  readonly tokens: readonly NumberFormatToken[]
  readonly isDate: boolean
  readonly isText: boolean
  readonly isGeneral: boolean
  readonly empty: boolean
  /** "#RRGGBB" */
  readonly color?: string
  readonly condition?: { readonly operator: ConditionOperator; readonly value: number }
  /** The system's own long date or time stands in for the section. */
  readonly systemDate?: 'date' | 'time'
  /** What a locale bracket names: a hexadecimal code such as "407", or a language tag. */
  readonly localeCode?: string
  /** Chinese, Japanese or Korean numerals: 1 plain, 2 formal, 3 full-width digits. */
  readonly numerals?: 1 | 2 | 3
}

const SECTION_LIMIT = 4

/** The texts of a code's sections: one to four, in the order positive, negative, zero, text. */
export function splitNumberFormatSections(code: string): string[] {
  const sections: string[] = []
  let start = 0
  for (let at = 0; at < code.length; at += 1) {
    const char = code[at]
    if (char === '"') at = endOf(code, '"', at + 1)
    else if (char === '[') at = endOf(code, ']', at + 1)
    else if (char === '\\' || char === '_' || char === '*') at += 1
    else if (char === ';') {
      sections.push(code.slice(start, at))
      if (sections.length === SECTION_LIMIT) return sections
      start = at + 1
    }
  }
  sections.push(code.slice(start))
  return sections
}

function endOf(text: string, closing: string, from: number): number {
  const end = text.indexOf(closing, from)
  return end < 0 ? text.length : end
}

/** Reads one section; nothing in it is refused, what means nothing is left out. */
export function tokenizeNumberFormatSection(text: string): NumberFormatSection {
  const tokens: NumberFormatToken[] = []
  const section: { -readonly [Key in keyof NumberFormatSection]: NumberFormatSection[Key] } = {
    tokens,
    isDate: false,
    isText: false,
    isGeneral: false,
    empty: text === '',
  }

  let at = 0
  while (at < text.length) {
    const char = text[at]!
    if (char === '"') {
      const end = endOf(text, '"', at + 1)
      addLiteral(tokens, text.slice(at + 1, end))
      at = end + 1
      continue
    }
    if (char === '\\' || char === '_' || char === '*') {
      const next = characterAt(text, at + 1)
      if (next && char === '\\') addLiteral(tokens, next)
      else if (next) tokens.push({ kind: char === '_' ? 'pad' : 'fill', char: next })
      at += 1 + next.length
      continue
    }
    if (char === '[') {
      const end = endOf(text, ']', at + 1)
      readBracket(text.slice(at + 1, end), section, tokens)
      at = end + 1
      continue
    }

    const word = matchAt(WORD, text, at)
    if (word) {
      if (/^g/i.test(word)) {
        tokens.push({ kind: 'general' })
        section.isGeneral = true
      } else {
        tokens.push({ kind: 'ampm', code: word })
        section.isDate = true
      }
      at += word.length
      continue
    }

    const next = text[at + 1]
    if ((char === 'E' || char === 'e') && (next === '+' || next === '-')) {
      tokens.push({ kind: 'exponent', sign: next })
      at += 2
      continue
    }

    const run = matchAt(DATE_RUN, text, at)
    if (run) {
      tokens.push({ kind: 'date', code: run.toLowerCase() })
      section.isDate = true
      at += run.length
      continue
    }

    const sign = SIGNS[char]
    if (sign) {
      tokens.push(sign)
      if (sign.kind === 'text') section.isText = true
      at += 1
      continue
    }

    const literal = characterAt(text, at)
    if (!/\p{Cc}/u.test(literal)) addLiteral(tokens, literal)
    at += literal.length
  }
  return section.isDate ? { ...section, tokens: dateTokens(tokens) } : section
}

const WORD = /general|g\/通用格式|am\/pm|a\/p|上午\/下午/iy

/**
 * The letters of dates, and which runs of them count. Those that are rare as codes and common in plain words count only
 * where they can be nothing else: "bb" (Buddhist year), "aaa" (weekday) and "g" before "e" (era).
 */
const DATE_RUNS = {
  y: 'y+',
  m: 'm+',
  d: 'd+',
  h: 'h+',
  s: 's+',
  e: 'e+',
  b: 'b{2,}',
  a: 'a{3,}',
  g: 'g+(?=e(?![+-]))',
} as const
export type DateLetter = keyof typeof DATE_RUNS

const DATE_RUN = new RegExp(Object.values(DATE_RUNS).join('|'), 'iy')

function matchAt(pattern: RegExp, text: string, at: number): string | undefined {
  pattern.lastIndex = at
  return pattern.exec(text)?.[0]
}

const SIGNS: Readonly<Record<string, NumberFormatToken>> = {
  '0': { kind: 'digit', char: '0' },
  '#': { kind: 'digit', char: '#' },
  '?': { kind: 'digit', char: '?' },
  '.': { kind: 'point' },
  ',': { kind: 'comma' },
  '%': { kind: 'percent' },
  '/': { kind: 'slash' },
  '@': { kind: 'text' },
}

function characterAt(text: string, at: number): string {
  const point = text.codePointAt(at)
  return point === undefined ? '' : String.fromCodePoint(point)
}

function addLiteral(tokens: NumberFormatToken[], text: string): void {
  if (text === '') return
  const last = tokens.at(-1)
  if (last?.kind === 'literal') tokens[tokens.length - 1] = { kind: 'literal', text: last.text + text }
  else tokens.push({ kind: 'literal', text })
}

function readBracket(
  content: string,
  section: { -readonly [Key in keyof NumberFormatSection]: NumberFormatSection[Key] },
  tokens: NumberFormatToken[],
): void {
  const name = content.toLowerCase()
  const color = colorByName(name)
  if (color) {
    section.color = color
    return
  }
  const indexed = /^color\s*(\d+)$/.exec(name)
  if (indexed) {
    section.color = colorByIndex(Number(indexed[1]))
    return
  }
  const condition = /^(<=|>=|<>|<|>|=)\s*(-?[\d.]+)$/.exec(name)
  if (condition) {
    const value = Number.parseFloat(condition[2]!)
    if (!Number.isNaN(value)) section.condition = { operator: condition[1] as ConditionOperator, value }
    return
  }
  if (/^(?:h+|m+|s+)$/.test(name)) {
    tokens.push({ kind: 'date', code: `[${name[0]}]`, ...(name.length > 1 ? { width: name.length } : {}) })
    section.isDate = true
    return
  }
  const numerals = /^dbnum([123])$/.exec(name)
  if (numerals) {
    section.numerals = Number(numerals[1]) as 1 | 2 | 3
    return
  }
  if (content.length < 2 || content[0] !== '$') return

  const hyphen = content.indexOf('-')
  addLiteral(tokens, hyphen < 0 ? content.slice(1) : content.slice(1, hyphen))
  if (hyphen < 0) return
  const locale = name.slice(hyphen + 1)
  const code = locale.split('-', 1)[0]
  if (code === 'f800' || locale === 'x-sysdate') section.systemDate = 'date'
  else if (code === 'f400' || locale === 'x-systime') section.systemDate = 'time'
  else if (locale) section.localeCode = content.slice(hyphen + 1)
}

/** In a date, digits after the seconds are their fraction, and every other sign of numbers stands for itself. */
function dateTokens(tokens: readonly NumberFormatToken[]): NumberFormatToken[] {
  const result: NumberFormatToken[] = []
  for (let at = 0; at < tokens.length; at += 1) {
    const token = tokens[at]!
    const last = tokens[at - 1]
    if (token.kind === 'point' && last?.kind === 'date' && /^\[?s/.test(last.code)) {
      let digits = 0
      while (tokens[at + 1 + digits]?.kind === 'digit') digits += 1
      if (digits > 0) {
        result.push({ kind: 'date', code: `.${'0'.repeat(digits)}` })
        at += digits
        continue
      }
    }
    if (token.kind === 'literal') addLiteral(result, token.text)
    else if (token.kind === 'digit') addLiteral(result, token.char)
    else if (token.kind in PLAIN) addLiteral(result, PLAIN[token.kind as keyof typeof PLAIN])
    else result.push(token)
  }
  return result
}

const PLAIN = { point: '.', comma: ',', percent: '%', slash: '/' } as const

const MONEY = new RegExp(String.raw`\p{Sc}|["$]\s*${MONEY_SIGN}(?!\p{L})`, 'u')

/** Whether numbers with this format have the sign of a currency; a bracket may name it, or a language only. */
export const isMoneyFormat = (code = ''): boolean => MONEY.test(code.replaceAll(/\[\$-[^\]]*\]/g, ''))

/** Whether a format is another one without its decimal places. */
export const isRoundedFormOf = (code: string, other: string): boolean =>
  !code.includes('.0') && other.includes('.0') && `${other.replaceAll(/\.0+/g, '')};`.startsWith(`${code};`)

/** Whether a format rounds amounts to whole ones while another shows the same money with its pence. */
export const hidesPenceOf = (code: string, other: string): boolean =>
  isMoneyFormat(code) && isRoundedFormOf(code, other)

/** Whether plain numbers with this format have their thousands set apart. */
export const setsThousandsApart = (code = ''): boolean =>
  /[#0],[#0]/.test(code) && !isMoneyFormat(code) && numberKind(code) === 'number'

/** Whether numbers with this format are shown as dates or times. */
export const isDateFormat = (code = ''): boolean => tokenizeNumberFormatSection(code.split(';')[0]!).isDate

/** What numbers with this format stand for. A date may have a time with it. */
export function numberKind(code = ''): 'date' | 'time' | 'share' | 'number' {
  const { isDate, tokens } = tokenizeNumberFormatSection(splitNumberFormatSections(code)[0] ?? '')
  if (!isDate) return tokens.some(({ kind }) => kind === 'percent') ? 'share' : 'number'
  const codes = tokens.flatMap((token) => (token.kind === 'date' ? token.code : []))
  const isTime = codes.every((one) => /^(?:[[hs.]|mm?$)/.test(one)) && !codes.every((one) => one.startsWith('m'))
  return isTime ? 'time' : 'date'
}
