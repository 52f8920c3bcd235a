import { recognizeDateTimeInput, recognizeNumberInput } from '@/spreadsheet/session/model'
import { formatGeneralNumber, type LocaleSettings, type Region, regionOf } from '@/text/numbers'
import { CellError, type Scalar } from '../../store'
import { NUMBER_ERROR, VALUE_ERROR } from './errors'

interface Language {
  readonly region: Region
  readonly collator: Intl.Collator
  /** Whether all signs count when texts are compared. */
  readonly heedsSigns: boolean
}

/** Making these takes longer than most formulas, and each rule of a conditional format is a formula for each cell. */
const languages = new Map<string, Language>()

function languageOf(locale: string): Language {
  let language = languages.get(locale)
  if (!language) {
    const collator = new Intl.Collator(locale, { sensitivity: 'accent' })
    const heedsSigns = !collator.resolvedOptions().ignorePunctuation
    language = { region: regionOf(locale), collator, heedsSigns }
    languages.set(locale, language)
  }
  return language
}

/** How values of one kind stand for another, under the workbook's locale. */
export class Coercion {
  private readonly language: Language
  private readonly numbers = new Map<string, number | undefined>()

  constructor(
    readonly locale: LocaleSettings,
    private readonly localNow: number,
  ) {
    this.language = languageOf(locale.locale)
  }

  /** The number or date that a text shows; nothing for any other text. */
  numberOf(text: string): number | undefined {
    if (!this.numbers.has(text)) {
      if (this.numbers.size > 10_000) this.numbers.clear()
      this.numbers.set(text, this.readNumber(text))
    }
    return this.numbers.get(text)
  }

  private readNumber(text: string): number | undefined {
    const trimmed = text.trim()
    if (!trimmed || trimmed.length > 255) return undefined
    const { region } = this.language
    const dates = { today: new Date(this.localNow), dateSystem: this.locale.dateSystem, region }
    return (recognizeNumberInput(trimmed, region) ?? recognizeDateTimeInput(trimmed, dates))?.value
  }

  toNumber(value: Scalar): number | CellError {
    if (typeof value === 'number') return value
    if (value === null) return 0
    if (typeof value === 'boolean') return value ? 1 : 0
    if (typeof value === 'string') return this.numberOf(value) ?? VALUE_ERROR
    return value
  }

  toText(value: Scalar): string | CellError {
    if (typeof value === 'string') return value
    if (value === null) return ''
    if (typeof value === 'number') return this.numberText(value)
    if (typeof value === 'boolean') return value ? 'TRUE' : 'FALSE'
    return value
  }

  /** A number as it stands in a text: all digits that count. */
  numberText(value: number): string {
    if (Number.isInteger(value) && Math.abs(value) < 1e15) return value === 0 ? '0' : String(value)
    return expanded(formatGeneralNumber(value, this.locale, 21))
  }

  toBoolean(value: Scalar): boolean | CellError {
    if (typeof value === 'boolean') return value
    if (value === null) return false
    if (typeof value === 'number') return value !== 0
    if (typeof value !== 'string') return value
    const upper = value.trim().toUpperCase()
    if (upper === 'TRUE' || upper === 'FALSE') return upper === 'TRUE'
    return VALUE_ERROR
  }

  /** Below 0, 0 or above 0; neither value is an error. Numbers stand before texts, texts before booleans. */
  compare(one: Scalar, other: Scalar): number {
    if (typeof one === 'number' && typeof other === 'number') return compareNumbers(one, other)
    if (one === null) return other === null ? 0 : this.compare(emptyLike(other), other)
    if (other === null) return this.compare(one, emptyLike(one))
    if (typeof one === 'string' && typeof other === 'string') return this.compareTexts(one, other)
    return rank(one) - rank(other) || Number(one) - Number(other)
  }

  compareTexts(one: string, other: string): number {
    if (one === other) return 0
    return this.language.collator.compare(one, other)
  }

  /** What two texts have in common just when they are the same. Undefined where only the language can tell. */
  foldedText(text: string): string | undefined {
    return this.language.heedsSigns && /^[ -~]*$/.test(text) ? text.toLowerCase() : undefined
  }

  /** Most texts that aren't equal differ in an early letter, which is seen much faster than their order. */
  isSameText(one: string, other: string): boolean {
    if (one === other) return true
    const length = Math.min(one.length, other.length)
    let index = 0
    while (index < length && one.charCodeAt(index) === other.charCodeAt(index)) index++
    const [a, b] = [one.charCodeAt(index), other.charCodeAt(index)]
    // The language knows about accents, signs and the case of letters.
    if (isPlainLetter(a) && isPlainLetter(b) && (a | 32) !== (b | 32)) return false
    return this.compareTexts(one, other) === 0
  }
}

/** A to Z, in either case, and the digits. */
const isPlainLetter = (code: number) => (code >= 48 && code <= 57) || ((code | 32) >= 97 && (code | 32) <= 122)

/** Small numbers are written out as long as that takes 20 characters: 1E-10 is "0.0000000001". */
export function expanded(text: string): string {
  const small = /^(-?)(\d)(?:([.,])(\d+))?E-(\d+)$/.exec(text)
  if (!small) return text
  const [, sign = '', first = '', point = '.', rest = '', exponent] = small
  const digits = '0'.repeat(Number(exponent) - 1) + first + rest
  return digits.length <= 18 ? `${sign}0${point}${digits}` : text
}

const emptyLike = (value: Scalar): Scalar => (typeof value === 'string' ? '' : typeof value === 'boolean' ? false : 0)
const rank = (value: Scalar) => (typeof value === 'number' ? 0 : typeof value === 'string' ? 1 : 2)

const has15Digits = (value: number) => Number(value.toPrecision(15)) === value

/**
 * Whether two numbers that are this far apart differ only by what rounding left of their calculation, as two ways to the
 * same total do. Numbers of 15 digits, such as people type, may be as close and still be different.
 */
export const isRounding = (difference: number, one: number, other: number): boolean =>
  Math.abs(difference) <= 2 ** -48 * Math.max(Math.abs(one), Math.abs(other)) &&
  !(has15Digits(one) && has15Digits(other))

/** Numbers that agree in the 15 digits that people see, or but for rounding, are equal. */
export function compareNumbers(one: number, other: number): number {
  if (one === other) return 0
  const difference = one - other
  if (isRounding(difference, one, other)) return 0
  const isNear = Math.abs(difference) <= 1e-14 * Math.max(Math.abs(one), Math.abs(other))
  return isNear && one.toPrecision(15) === other.toPrecision(15) ? 0 : difference
}

/** What a calculation gives once it has left the numbers that cells can hold. */
export const finite = (value: number): number | CellError => (Number.isFinite(value) ? value : NUMBER_ERROR)
