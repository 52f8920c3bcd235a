/** Spreadsheets know fifteen significant digits of a number and round halves away from zero in decimal. */
const SIGNIFICANT = 15

/** The powers of ten that binary numbers hold exactly. */
const POWERS = Array.from({ length: 23 }, (_, power) => Number(`1e${power}`))
const THREE = Array.from({ length: 1000 }, (_, value) => String(value).padStart(3, '0'))
const TWO = THREE.slice(0, 100).map((digits) => digits.slice(1))

/** `value` with two digits at least. */
export function twoDigits(value: number): string {
  return TWO[value] ?? String(value)
}

/**
 * `value` × 10^`decimals`, rounded; -1 when binary arithmetic can't decide it or hold it, which leaves it to
 * `roundedDigits`. For values of zero and more.
 */
export function scaledInteger(value: number, decimals: number): number {
  const power = POWERS[decimals]
  if (power === undefined) return -1
  const scaled = value * power
  const whole = Math.floor(scaled)
  const rest = scaled - whole - 0.5
  // Near a half, the true decimal digits decide. The second bound also keeps out what has more than fifteen digits.
  if (!(Math.abs(rest) > scaled * 1e-14 + 1e-15)) return -1
  return rest < 0 ? whole : whole + 1
}

/** `integer` has no leading zero and is empty for zero; `fraction` has exactly the decimals asked for. */
export interface DecimalDigits {
  readonly integer: string
  readonly fraction: string
}

/** The decimal digits of a finite value of zero or more, rounded to `decimals` places. */
export function roundedDigits(value: number, decimals: number): DecimalDigits {
  const scaled = scaledInteger(value, decimals)
  if (scaled >= 0) {
    const power = POWERS[decimals]!
    const integer = Math.floor(scaled / power)
    return {
      integer: integer === 0 ? '' : String(integer),
      fraction: decimals === 0 ? '' : String(scaled - integer * power).padStart(decimals, '0'),
    }
  }

  const exponential = value.toExponential(SIGNIFICANT - 1)
  let digits = exponential[0] + exponential.slice(2, SIGNIFICANT + 1)
  let point = Number(exponential.slice(SIGNIFICANT + 2)) + 1
  const kept = point + decimals
  if (kept < 0) digits = ''
  else if (kept < SIGNIFICANT) {
    const up = digits.charCodeAt(kept) >= 53
    digits = digits.slice(0, kept)
    if (up) {
      const next = String(Number(digits) + 1)
      if (next.length > kept) point += 1
      digits = next.padStart(kept, '0')
    }
  }
  const integer = point > 0 ? digits.slice(0, point).padEnd(point, '0') : ''
  const fraction = point > 0 ? digits.slice(point) : '0'.repeat(-point) + digits
  return { integer: /^0*$/.test(integer) ? '' : integer, fraction: fraction.slice(0, decimals).padEnd(decimals, '0') }
}

/** `value` with that many decimals, as cells round: 1.005 is 1.01. */
export function fixedDecimals(value: number, decimals: number): string {
  if (!Number.isFinite(value)) return String(value)
  const { integer, fraction } = roundedDigits(Math.abs(value), decimals)
  return `${value < 0 ? '-' : ''}${integer || '0'}${fraction && '.'}${fraction}`
}

/** A whole number below 10^15 with `separator` between its groups of three digits. */
export function groupedInteger(value: number, separator: string): string {
  if (value < 1000) return String(value)
  const thousands = Math.floor(value / 1000)
  return groupedInteger(thousands, separator) + separator + THREE[value - thousands * 1000]!
}

/** The last `decimals` digits of `scaled`, with leading zeros. */
export function fractionDigits(scaled: number, decimals: number): string {
  if (decimals === 2) return TWO[scaled]!
  if (decimals === 1) return String(scaled)
  if (decimals === 3) return THREE[scaled]!
  return String(scaled).padStart(decimals, '0')
}

export function powerOfTen(power: number): number {
  return POWERS[power] ?? 10 ** power
}

/** The power of ten of a positive value's first digit. */
export function decimalExponent(value: number): number {
  const guess = Math.floor(Math.log10(value))
  if (guess < 0 || guess > 21) return Number(value.toExponential().split('e')[1])
  return value < POWERS[guess]! ? guess - 1 : value >= POWERS[guess + 1]! ? guess + 1 : guess
}

/** `value` / 10^`power`, exact in its fifteen digits. */
export function shiftDecimal(value: number, power: number): number {
  if (power >= 0 && power < 23) return value / POWERS[power]!
  if (power < 0 && power > -23) return value * POWERS[-power]!
  const [mantissa, exponent] = value.toExponential(SIGNIFICANT - 1).split('e') as [string, string]
  return Number(`${mantissa}e${Number(exponent) - power}`)
}

/**
 * What each placeholder ("0", "#" or "?") shows of `digits`, aligned to the right; the first takes the digits that are
 * too many. With a separator the digits are grouped in threes, and the first text holds them all.
 */
export function fillDigitPlaceholders(digits: string, placeholders: string, separator?: string): string[] {
  if (placeholders === '') return []
  const missing = placeholders.length - digits.length
  const texts = Array.from(placeholders, (placeholder, index) => {
    if (index < missing) return placeholder === '0' ? '0' : placeholder === '?' ? ' ' : ''
    return index === 0 ? digits.slice(0, 1 - missing) : digits[index - missing]!
  })
  if (!separator) return texts

  const joined = texts.join('')
  const filled = joined.replaceAll(' ', '')
  const blanks = joined.length - joined.trimStart().length
  let grouped = filled.slice(0, filled.length % 3)
  for (let at = grouped.length; at < filled.length; at += 3) {
    grouped += (at > 0 ? separator : '') + filled.slice(at, at + 3)
  }
  return texts.map((_, index) => (index === 0 ? ' '.repeat(blanks) + grouped : ''))
}

/** A number as people type it into a field, with a comma or a point. `NaN` for what is none; 0 for nothing. */
export const typedDecimal = (text: string): number => Number(withUsualDigits(text).replace(',', '.'))

/** A number or date by the usual signs: input methods of East Asia type wide ones, Arabic and Persian keyboards their own. */
export function withUsualDigits(text: string, decimalSeparator = '.', groupSeparator = ','): string {
  const arabic: Readonly<Record<string, string>> = { '٪': '%', '٫': decimalSeparator, '٬': groupSeparator }
  return text
    .replace(/[\uFF05-\uFF1A]/g, (sign) => String.fromCharCode(sign.charCodeAt(0) - 0xfee0))
    .replace(/[٠-٩۰-۹٪٫٬]/g, (sign) => arabic[sign] ?? String(sign.charCodeAt(0) & 0xf))
}
