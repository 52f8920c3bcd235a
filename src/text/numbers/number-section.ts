import {
  decimalExponent,
  fillDigitPlaceholders,
  fractionDigits,
  groupedInteger,
  powerOfTen,
  roundedDigits,
  scaledInteger,
  shiftDecimal,
} from './digits'
import { generalText } from './general'
import type { Language } from './language'
import { numeralDigits, numeralNumber } from './numerals'
import type { NumberFormatSection, NumberFormatToken } from './sections'

/** Gives the text of a number's magnitude; the caller has dealt with its sign. */
export type SectionRenderer = (magnitude: number, generalWidth?: number) => string

/** The text of a token that shows the same for every value; a repeated character takes no room in it. */
export function fixedText(token: NumberFormatToken): string {
  return token.kind === 'literal' ? token.text : token.kind === 'pad' ? ' ' : ''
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
  /** A character for each piece: a digit's placeholder, ".", "E", or "t" for any other text. */
  readonly shape: string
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
  const { tokens, isGeneral, numerals } = section
  if (numerals) {
    const general = tokens.every((token) => token.kind === 'general')
    return numeralRenderer(readPattern(general ? [{ kind: 'general' }] : tokens, language), language, numerals)
  }
  if (tokens.length === 1 && isGeneral) {
    return (magnitude, generalWidth) => generalText(magnitude, language.decimal, generalWidth)
  }
  const pattern = readPattern(tokens, language)
  const placed = pattern.exponentSign ? exponentRenderer(pattern, language) : placedRenderer(pattern, language)
  return plainRenderer(pattern, language, placed)
}

function readPattern(tokens: readonly NumberFormatToken[], language: Language): NumberPattern {
  const pieces: Piece[] = []
  const digits = { integer: '', decimal: '', exponent: '' }
  let part: 'integer' | 'decimal' | 'exponent' = 'integer'
  let exponentSign: '+' | '-' | undefined
  let grouped = false
  let percents = 0
  let thousands = 0
  let shape = ''
  const add = (piece: Piece, sign = 't') => {
    pieces.push(piece)
    shape += sign
  }
  tokens.forEach((token, at) => {
    if (token.kind === 'digit') {
      add({ of: part, index: digits[part].length }, token.char)
      digits[part] += token.char
    } else if (token.kind === 'point') {
      add(language.decimal, '.')
      if (part === 'integer') part = 'decimal'
    } else if (token.kind === 'comma') {
      let next = at
      while (tokens[next]?.kind === 'comma') next += 1
      let before = at
      while (tokens[before]?.kind === 'comma') before -= 1
      if (tokens[before]?.kind !== 'digit') add(',')
      else if (tokens[next]?.kind !== 'digit') thousands += 1
      else if (part === 'integer') grouped = true
    } else if (token.kind === 'percent') {
      add('%')
      percents += 1
    } else if (token.kind === 'exponent') {
      exponentSign ??= token.sign
      part = 'exponent'
      add({ of: 'exponentSign', index: 0 }, 'E')
    } else if (token.kind === 'slash') add('/')
    else if (token.kind === 'general' || token.kind === 'text') add({ of: 'general', index: 0 }, 'G')
    else add(fixedText(token))
  })
  return { pieces, shape, ...digits, ...(exponentSign && { exponentSign }), grouped, percents, thousands }
}

function scale({ percents, thousands }: NumberPattern): (value: number) => number {
  if (percents === 0 && thousands === 0) return (value) => value
  const factor = powerOfTen(2 * percents)
  const divisor = powerOfTen(3 * thousands)
  return (value) => Math.min(value * factor, Number.MAX_VALUE) / divisor
}

/**
 * The quick way, for digits that stand together and end in zeros: nearly every code of real workbooks. No placeholder
 * needs a look of its own then.
 */
function plainRenderer(pattern: NumberPattern, language: Language, placed: SectionRenderer): SectionRenderer {
  const [, before, decimal = '', exponent = ''] = /^(t*)#*0(\.0+)?(E0+)?t*$/.exec(pattern.shape) ?? []
  if (before === undefined) return placed
  const length = pattern.integer.length + decimal.length + exponent.length
  const prefix = pattern.pieces.slice(0, before.length).join('')
  const suffix = pattern.pieces.slice(before.length + length).join('')
  const decimals = pattern.decimal.length
  const power = powerOfTen(decimals)
  const scaled = scale(pattern)
  const group = pattern.grouped ? language.group : ''

  const plain = (units: number) => {
    const whole = Math.floor(units / power)
    const shown = group ? groupedInteger(whole, group) : String(whole)
    return decimals === 0 ? shown : shown + language.decimal + fractionDigits(units - whole * power, decimals)
  }
  if (!exponent) {
    return (magnitude) => {
      const units = scaledInteger(scaled(magnitude), decimals)
      return units < 0 ? placed(magnitude) : prefix + plain(units) + suffix
    }
  }
  if (pattern.integer.length > 1) return placed
  return (magnitude) => {
    const value = scaled(magnitude)
    let shift = value === 0 ? 0 : decimalExponent(value)
    let units = scaledInteger(shiftDecimal(value, shift), decimals)
    if (units < 0) return placed(magnitude)
    if (units >= 10 * power) {
      units /= 10
      shift += 1
    }
    const digits = String(Math.abs(shift)).padStart(pattern.exponent.length, '0')
    return `${prefix}${plain(units)}E${signOfExponent(shift, pattern)}${digits}${suffix}`
  }
}

function signOfExponent(power: number, { exponentSign }: NumberPattern): string {
  return power < 0 ? '-' : exponentSign === '+' ? '+' : ''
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

/** Spells the whole part out, unless text stands among its digits, and names the decimals one by one. */
function numeralRenderer(pattern: NumberPattern, language: Language, numerals: 1 | 2 | 3): SectionRenderer {
  const scaled = scale(pattern)
  const together = /^[^#0?]*[#0?]*[^#0?]*$/.test(pattern.shape.split('.', 1)[0]!)
  return (magnitude, generalWidth) => {
    const digits = roundedDigits(scaled(magnitude), pattern.decimal.length)
    const places = fillDigitPlaceholders(digits.integer, pattern.integer)
    const [whole = '', ...rest] = generalText(magnitude, '.', generalWidth).split(/(?=[.E])/)
    return join(pattern.pieces, {
      integer: together ? [spellOut(places.join(''), numerals)] : places.map((place) => spellOut(place, numerals)),
      decimal: decimalTexts(digits.fraction, pattern.decimal).map((digit) => numeralDigits(digit, numerals)),
      general: [numeralNumber(whole, numerals) + numeralDigits(rest.join('').replace('.', language.decimal), numerals)],
    })
  }
}

function spellOut(digits: string, numerals: 1 | 2 | 3): string {
  return /^\d+$/.test(digits) ? numeralNumber(digits, numerals) : digits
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
    let power = value === 0 ? 0 : Math.floor(decimalExponent(value) / step) * step
    let digits = roundedDigits(shiftDecimal(value, power), decimals)
    if (digits.integer.length > step) {
      power += step
      digits = roundedDigits(shiftDecimal(value, power), decimals)
    }
    return join(pattern.pieces, {
      integer: fillDigitPlaceholders(digits.integer, pattern.integer, pattern.grouped ? language.group : undefined),
      decimal: decimalTexts(digits.fraction, pattern.decimal),
      exponent: fillDigitPlaceholders(power === 0 ? '' : String(Math.abs(power)), pattern.exponent),
      exponentSign: [`E${signOfExponent(power, pattern)}`],
    })
  }
}
