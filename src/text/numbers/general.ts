/*
 * Writes a number in the General format within a given width. Zero, values that aren't finite and
 * the sign are settled first, so the rest works on a positive magnitude and the room left for it.
 * A quick path takes common values and returns nothing when it can't decide; the full path then
 * compares fixed with scientific notation. Both write a point, which becomes the language's
 * decimal mark at the very end.
 */
import { decimalExponent, fractionDigits, powerOfTen, roundedDigits, scaledInteger, shiftDecimal } from './digits'
import { languageOf } from './language'
import type { LocaleSettings } from './locale'

/** The width of the General format in characters, where a caller has no other. */
export const GENERAL_WIDTH = 11

/** A number under the General format: as many digits as fit into `width` characters, or scientific notation. */
export function formatGeneralNumber(
  value: number,
  settings: Pick<LocaleSettings, 'locale'> = { locale: 'en-US' },
  width = GENERAL_WIDTH,
): string {
  return generalText(value, languageOf(settings.locale).decimal, width)
}

export function generalText(value: number, decimal: string, width = GENERAL_WIDTH): string {
  if (value === 0) return '0'
  if (!Number.isFinite(value)) return '#NUM!'
  const magnitude = Math.abs(value)
  const sign = value < 0 ? '-' : ''
  const text = quickText(magnitude, width - sign.length) ?? fittedText(magnitude, width - sign.length)
  return sign + (decimal === '.' ? text : text.replace('.', decimal))
}

/** Most numbers of real sheets under the usual width, where the fixed notation surely wins. */
function quickText(value: number, available: number): string | undefined {
  // Ten characters are what a negative number has left under the usual width; integers below 1e9
  // fit in any case.
  if (available < 10) return undefined
  if (value < 1e9 && Number.isInteger(value)) return String(value)
  if (available > GENERAL_WIDTH || !(value >= 1e-4 && value < 1e8)) return undefined
  // One digit and the point are taken off, then one more for each further whole digit: 123.456 in
  // 11 characters keeps 7 decimals.
  let decimals = available - 2
  for (let bound = 10; value >= bound; bound *= 10) decimals -= 1
  const scaled = scaledInteger(value, decimals)
  if (scaled < 0) return undefined
  const power = powerOfTen(decimals)
  const whole = Math.floor(scaled / power)
  let fraction = scaled - whole * power
  // This return must precede the loops below, which would never end on zero.
  if (fraction === 0) return String(whole)
  for (; fraction % 1000 === 0; fraction /= 1000) decimals -= 3
  for (; fraction % 10 === 0; fraction /= 10) decimals -= 1
  return `${whole}.${fractionDigits(fraction, decimals)}`
}

function fittedText(value: number, available: number): string {
  const exponent = decimalExponent(value)
  const scientific = scientificText(value, exponent, available)
  if (exponent >= available) return scientific
  const whole = Math.max(1, exponent + 1)
  // At most 15 digits from the first whole one on, and no more than fit after the point.
  const decimals = Math.max(0, Math.min(15 - Math.max(0, exponent + 1), available - whole - 1))
  const { integer, fraction } = roundedDigits(value, decimals)
  const fixed = withoutTrailingZeros(integer || '0', fraction)
  // Either every digit was rounded away, or rounding up added one: 99999999999.7 becomes 12 digits
  // long in a width of 11.
  if (fixed === '0' || fixed.length > available) return scientific
  // Fixed notation wins a tie. In 11 characters, 0.0000123456 keeps five digits as 0.000012346 but
  // six as 1.23456E-05, so the latter is shown.
  return significantDigits(fixed) >= significantDigits(scientific) ? fixed : scientific
}

function scientificText(value: number, exponent: number, available: number): string {
  const exponentLength = Math.abs(exponent) >= 100 ? 5 : 4
  const decimals = Math.max(0, Math.min(14, available - exponentLength - 2))
  let { integer, fraction } = roundedDigits(shiftDecimal(value, exponent), decimals)
  let shown = exponent
  // Rounding can lift the mantissa to 10, as with 9.99999999997 at five decimals; it becomes 1 and
  // the exponent grows by one.
  if (integer.length > 1) {
    integer = '1'
    fraction = '0' + fraction.slice(1)
    shown += 1
  }
  const digits = String(Math.abs(shown)).padStart(2, '0')
  return `${withoutTrailingZeros(integer, fraction)}E${shown < 0 ? '-' : '+'}${digits}`
}

function withoutTrailingZeros(integer: string, fraction: string): string {
  const kept = fraction.replace(/0+$/, '')
  return kept ? `${integer}.${kept}` : integer
}

function significantDigits(text: string): number {
  // Zeros before the first other digit carry no precision, so 0.0012 counts as two digits.
  const mantissa = text.split('E', 1)[0]!.replace('.', '')
  return mantissa.replace(/^0+/, '').length
}
