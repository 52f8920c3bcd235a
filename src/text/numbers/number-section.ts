import {
  fillDigitPlaceholders,
  fractionDigits,
  groupedInteger,
  powerOfTen,
  roundedDigits,
  scaledInteger,
} from './digits'
import { generalText } from './general'
import type { Language } from './language'
import type { NumberFormatSection, NumberFormatToken } from './sections'

/** Gives the text of a number's magnitude; the caller has dealt with its sign. */
export type SectionRenderer = (magnitude: number, generalWidth?: number) => string

/** Stands in a rendered text where the code's fill character is repeated. XML can't hold it, so no cell can. */
export const FILL_MARK = '\0'

/** The text of a token that shows the same for every value, or nothing. */
export function fixedText(token: NumberFormatToken): string | undefined {
  if (token.kind === 'literal') return token.text
  if (token.kind === 'pad') return ' '
  if (token.kind === 'fill') return FILL_MARK
  return undefined
}

/** A part of a number section, in the order of the code: fixed text, or what depends on the value. */
type Piece = string | ValuePiece

interface ValuePiece {
  readonly of: 'integer' | 'decimal' | 'exponent' | 'exponentSign' | 'general'
  /** Which placeholder of its part, from the left. */
  readonly index: number
}

interface NumberPattern {
  readonly pieces: readonly Piece[]
  readonly integer: string
  readonly decimal: string
  readonly exponent: string
  readonly exponentSign?: '+' | '-'
  readonly grouped: boolean
  /** What the value is multiplied by: 100 for each "%", a thousandth for each trailing comma. */
  readonly percents: number
  readonly thousands: number
}

export function compileNumberSection(section: NumberFormatSection, language: Language): SectionRenderer {
  if (section.tokens.length === 1 && section.isGeneral) {
    return (magnitude, generalWidth) => generalText(magnitude, language.decimal, generalWidth)
  }
  const pattern = readPattern(section.tokens, language)
  if (pattern.exponentSign) return exponentRenderer(pattern, language)
  return simpleRenderer(pattern, language) ?? placedRenderer(pattern, language)
}

function readPattern(tokens: readonly NumberFormatToken[], language: Language): NumberPattern {
  const pieces: Piece[] = []
  const digits = { integer: '', decimal: '', exponent: '' }
  let part: 'integer' | 'decimal' | 'exponent' = 'integer'
  let exponentSign: '+' | '-' | undefined
  let grouped = false
  let percents = 0
  let thousands = 0
  tokens.forEach((token, at) => {
    if (token.kind === 'digit') {
      pieces.push({ of: part, index: digits[part].length })
      digits[part] += token.char
    } else if (token.kind === 'point') {
      pieces.push(language.decimal)
      if (part === 'integer') part = 'decimal'
    } else if (token.kind === 'comma') {
      let next = at
      while (tokens[next]?.kind === 'comma') next += 1
      let before = at
      while (tokens[before]?.kind === 'comma') before -= 1
      if (tokens[before]?.kind !== 'digit') pieces.push(',')
      else if (tokens[next]?.kind !== 'digit') thousands += 1
      else if (part === 'integer') grouped = true
    } else if (token.kind === 'percent') {
      pieces.push('%')
      percents += 1
    } else if (token.kind === 'exponent') {
      exponentSign ??= token.sign
      part = 'exponent'
      pieces.push('E', { of: 'exponentSign', index: 0 })
    } else if (token.kind === 'slash') pieces.push('/')
    else if (token.kind === 'general' || token.kind === 'text') pieces.push({ of: 'general', index: 0 })
    else pieces.push(fixedText(token) ?? '')
  })
  return { pieces, ...digits, ...(exponentSign && { exponentSign }), grouped, percents, thousands }
}

function scale({ percents, thousands }: NumberPattern): (value: number) => number {
  if (percents === 0 && thousands === 0) return (value) => value
  const factor = powerOfTen(2 * percents)
  const divisor = powerOfTen(3 * thousands)
  return (value) => (value * factor) / divisor
}

/** The quick way, for digits that stand together and end in zeros: nearly every code of real workbooks. */
function simpleRenderer(pattern: NumberPattern, language: Language): SectionRenderer | undefined {
  const { pieces, integer, decimal, grouped } = pattern
  if (!/^#*0$/.test(integer) || !/^0*$/.test(decimal)) return undefined
  const first = pieces.findIndex((piece) => typeof piece === 'object')
  const count = integer.length + (decimal ? decimal.length + 1 : 0)
  const number = pieces.slice(first, first + count)
  if (number.some((piece, index) => typeof piece !== 'object' && index !== integer.length)) return undefined
  if (pieces.filter((piece) => typeof piece === 'object').length !== integer.length + decimal.length) return undefined

  const prefix = pieces.slice(0, first).join('')
  const suffix = pieces.slice(first + count).join('')
  const decimals = decimal.length
  const power = powerOfTen(decimals)
  const scaled = scale(pattern)
  const group = grouped ? language.group : ''
  const slow = placedRenderer(pattern, language)
  return (magnitude) => {
    const units = scaledInteger(scaled(magnitude), decimals)
    if (units < 0) return slow(magnitude)
    if (decimals === 0) return prefix + (grouped ? groupedInteger(units, group) : units) + suffix
    const whole = Math.floor(units / power)
    const shown = grouped ? groupedInteger(whole, group) : whole
    return prefix + shown + language.decimal + fractionDigits(units - whole * power, decimals) + suffix
  }
}

/** Places each digit into its placeholder, with whatever stands between them. */
function placedRenderer(pattern: NumberPattern, language: Language): SectionRenderer {
  const scaled = scale(pattern)
  const generals = pattern.pieces.some((piece) => typeof piece === 'object' && piece.of === 'general')
  return (magnitude, generalWidth) => {
    const digits = roundedDigits(scaled(magnitude), pattern.decimal.length)
    return join(pattern.pieces, {
      integer: fillDigitPlaceholders(digits.integer, pattern.integer, pattern.grouped ? language.group : undefined),
      decimal: decimalTexts(digits.fraction, pattern.decimal),
      general: generals ? [generalText(magnitude, language.decimal, generalWidth)] : [],
    })
  }
}

function join(pieces: readonly Piece[], texts: Partial<Record<ValuePiece['of'], readonly string[]>>): string {
  let text = ''
  for (const piece of pieces) text += typeof piece === 'string' ? piece : (texts[piece.of]?.[piece.index] ?? '')
  return text
}

/** What the placeholders after the point show: trailing zeros give way to nothing under "#" and to blanks under "?". */
function decimalTexts(fraction: string, placeholders: string): string[] {
  const kept = fraction.replace(/0+$/, '').length
  return Array.from(placeholders, (placeholder, index) => {
    if (index < kept || placeholder === '0') return fraction[index]!
    return placeholder === '?' ? ' ' : ''
  })
}

/**
 * Scientific notation. Several integer placeholders make the exponent a multiple of their count, so "##0.0E+0" counts
 * in thousands.
 */
function exponentRenderer(pattern: NumberPattern, language: Language): SectionRenderer {
  const scaled = scale(pattern)
  const step = Math.max(1, pattern.integer.length)
  const decimals = pattern.decimal.length
  return (magnitude) => {
    const value = scaled(magnitude)
    let power = value === 0 ? 0 : Math.floor(Number(value.toExponential(14).split('e')[1]) / step) * step
    let digits = mantissaDigits(value, power, decimals)
    if (digits.integer.length > step) {
      power += step
      digits = mantissaDigits(value, power, decimals)
    }
    return join(pattern.pieces, {
      integer: fillDigitPlaceholders(digits.integer, pattern.integer, pattern.grouped ? language.group : undefined),
      decimal: decimalTexts(digits.fraction, pattern.decimal),
      exponent: fillDigitPlaceholders(power === 0 ? '' : String(Math.abs(power)), pattern.exponent),
      exponentSign: [power < 0 ? '-' : pattern.exponentSign === '+' ? '+' : ''],
    })
  }
}

/** The digits of `value` / 10^`power`, moved in decimal so that no binary rounding shows. */
function mantissaDigits(value: number, power: number, decimals: number) {
  const [mantissa, exponent] = value.toExponential(14).split('e') as [string, string]
  return roundedDigits(Number(`${mantissa}e${Number(exponent) - power}`), decimals)
}
