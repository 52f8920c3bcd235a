/*
 * Turns a format section with a slash into a function that writes magnitudes as fractions. The
 * tokens are split around the slash once, and the returned function only reads those parts. A
 * denominator given by the code leads to plain rounding, while placeholders lead to a search for a
 * denominator that fits. The three numbers found are then set among the fixed text.
 */
import { fillDigitPlaceholders, roundedDigits } from './digits'
import type { Language } from './language'
import { fixedText, type SectionRenderer } from './number-section'
import type { NumberFormatSection, NumberFormatToken } from './sections'

/**
 * Without placeholders for a whole part, `whole` is 0 and the numerator carries everything: 2.5 is
 * 5/2.
 */
interface Fraction {
  readonly whole: number
  readonly numerator: number
  readonly denominator: number
}

/** Longer denominators would only tell the rounding of binary numbers. */
const MAX_DIGITS = 7

/** A code such as "# ?/?", or nothing when its "/" stands between no digits. */
export function compileFractionSection(section: NumberFormatSection, language: Language): SectionRenderer | undefined {
  const { tokens } = section
  const slash = tokens.findIndex((token) => token.kind === 'slash')
  if (slash < 0) return undefined
  // The digits that touch the slash are the numerator's; digits further left, past any other
  // token, are the whole part's.
  let start = slash
  while (tokens[start - 1]?.kind === 'digit') start -= 1
  const denominator = readDenominator(tokens, slash + 1)
  if (start === slash || !denominator) return undefined

  const numeratorPlaceholders = placeholdersOf(tokens.slice(start, slash))
  const before = tokens.slice(0, start)
  const wholePlaceholders = placeholdersOf(before)
  const grouped = before.some((token) => token.kind === 'comma')
  const after = fixedTexts(tokens.slice(denominator.end), denominator.rest)
  const mixed = wholePlaceholders !== ''

  return (magnitude) => {
    const {
      whole,
      numerator,
      denominator: divisor,
    } = denominator.value
      ? fixedFraction(magnitude, denominator.value, mixed)
      : nearestFraction(magnitude, 10 ** Math.min(denominator.placeholders.length, MAX_DIGITS) - 1, mixed)
    // A whole part of zero stays empty beside a numerator, so 0.5 under "# ?/?" starts without a
    // 0; only a zero result needs the digit.
    const digits = whole === 0 ? (numerator === 0 ? '0' : '') : roundedDigits(whole, 0).integer
    const wholeTexts = fillDigitPlaceholders(digits, wholePlaceholders, grouped ? language.group : undefined)
    let text = ''
    let index = 0
    for (const token of before) {
      if (token.kind === 'digit') text += wholeTexts[index++]
      else if (token.kind !== 'comma') text += fixedText(token)
    }
    const top = fillDigitPlaceholders(String(numerator), numeratorPlaceholders).join('')
    const bottom = denominator.value
      ? String(denominator.value)
      : String(divisor).padEnd(denominator.placeholders.replaceAll('#', '').length)
    const part = `${top}/${bottom}`
    // Blanks as wide as the fraction replace a zero one, which keeps whole numbers aligned with
    // mixed ones in a column.
    return text + (mixed && numerator === 0 ? ' '.repeat(part.length) : part) + after
  }
}

function placeholdersOf(tokens: readonly NumberFormatToken[]): string {
  return tokens.map((token) => (token.kind === 'digit' ? token.char : '')).join('')
}

function fixedTexts(tokens: readonly NumberFormatToken[], first: string): string {
  return first + tokens.map((token) => fixedText(token)).join('')
}

/** Placeholders for a denominator that is looked for, or the number that the code itself gives, as in "?/16". */
function readDenominator(tokens: readonly NumberFormatToken[], from: number) {
  let end = from
  let digits = ''
  let rest = ''
  // Digits may come from placeholders and literals alike. A literal with text after its number
  // ends the loop, and `end` then points past it, since `rest` carries that text on.
  for (; end < tokens.length && rest === ''; end += 1) {
    const token = tokens[end]!
    if (token.kind === 'digit') digits += token.char
    else if (token.kind === 'literal' && /^\d/.test(token.text)) {
      const number = /^\d+/.exec(token.text)![0]
      digits += number
      rest = token.text.slice(number.length)
    } else break
  }
  if (digits === '') return undefined
  // Zero means that a denominator must be looked for; a code of placeholders alone, such as "00",
  // has no digit from 1 to 9.
  const value = /[1-9]/.test(digits) ? Number(digits.replace(/[#?]/g, '')) : 0
  return { placeholders: digits, value, end, rest }
}

function fixedFraction(value: number, denominator: number, mixed: boolean): Fraction {
  if (!mixed) return { whole: 0, numerator: Math.round(value * denominator), denominator }
  const whole = Math.floor(value)
  const numerator = Math.round((value - whole) * denominator)
  // Rounding can fill the fraction up: 2.99 in sixteenths gives 15.84, so 16, which must carry to
  // 3 and 0.
  return numerator === denominator ? { whole: whole + 1, numerator: 0, denominator } : { whole, numerator, denominator }
}

/**
 * The last fraction of the value's continued fraction whose denominator is small enough. That is what spreadsheet
 * programs show, though now and then another one lies nearer.
 */
function nearestFraction(value: number, limit: number, mixed: boolean): Fraction {
  const whole = Math.floor(value)
  let remainder = value - whole
  // The two latest fractions, starting from 1/0 and 0/1. For 3.14159 and a limit of 9, the first
  // step is 7 and gives 1/7; the next, 15, would need 106 and ends the search, leaving 3 1/7 or
  // 22/7.
  let [lastTop, lastBottom, top, bottom] = [1, 0, 0, 1]
  // Stopping just above zero avoids a division by zero and steps made of binary noise.
  while (remainder > 1e-9) {
    const inverse = 1 / remainder
    const step = Math.floor(inverse)
    if (lastBottom + step * bottom > limit) break
    ;[lastTop, lastBottom, top, bottom] = [top, bottom, lastTop + step * top, lastBottom + step * bottom]
    remainder = inverse - step
  }
  if (!mixed) return { whole: 0, numerator: whole * bottom + top, denominator: bottom }
  // A remainder near one can end at 1/1, as 0.95 does with a limit of 9.
  return top === bottom
    ? { whole: whole + 1, numerator: 0, denominator: 1 }
    : { whole, numerator: top, denominator: bottom }
}
