import { regionOf } from './region'

/** Regional settings of a workbook, complete and checked. */
export interface LocaleSettings {
  /** Language tag such as "en-US". */
  readonly locale: string
  /** ISO currency code, upper case. */
  readonly currency: string
  readonly timeZone?: string
  /** Base year of the serial dates. */
  readonly dateSystem: DateSystem
  /** Character between the arguments of a function. */
  readonly formulaArgumentSeparator: string
}

export type DateSystem = 1900 | 1904

export const DEFAULT_LOCALE_SETTINGS: LocaleSettings = Object.freeze({
  locale: 'en-US',
  currency: 'USD',
  dateSystem: 1900,
  formulaArgumentSeparator: ',',
})

const EURO = 'AT BE CY DE EE ES FI FR GR HR IE IT LT LU LV MT NL PT SI SK'
const OTHERS =
  'AU:AUD BR:BRL CA:CAD CH:CHF CN:CNY CZ:CZK DK:DKK GB:GBP HU:HUF IN:INR JP:JPY KR:KRW LI:CHF MX:MXN NO:NOK NZ:NZD ' +
  'PL:PLN RU:RUB SE:SEK TR:TRY'
const CURRENCIES = new Map([
  ...EURO.split(' ').map((region) => [region, 'EUR'] as const),
  ...OTHERS.split(' ').map((entry) => entry.split(':') as [string, string]),
])

/** ISO code of the money of a language tag's region. */
export const currencyOf = (locale: string): string =>
  CURRENCIES.get(new Intl.Locale(locale).maximize().region ?? '') ?? DEFAULT_LOCALE_SETTINGS.currency

/** Pattern of the signs that people write beside amounts of money, whatever the region. */
export const MONEY_SIGN = String.raw`(?:R\$|[$€£¥￥₹₩₽₺₴]|zł|Kč|kr\.?|Ft|CHF|EUR|USD|GBP)`

const LETTER_REGIONS = new Set('US CA MX PR PH CL CO VE CR DO GT NI PA SV'.split(' '))

/** Whether people of a language tag's region print on sheets of 8.5 × 11 inches; all others take A4. */
export const usesLetterPaper = (locale: string): boolean =>
  LETTER_REGIONS.has(new Intl.Locale(locale).maximize().region ?? 'US')

/** What a workbook whose people write as those of a region do must say of itself; nothing for the American one. */
export function regionalSettings(locale = DEFAULT_LOCALE_SETTINGS.locale): Partial<LocaleSettings> {
  if (locale === DEFAULT_LOCALE_SETTINGS.locale) return {}
  // Where a comma parts decimals, it can't part arguments.
  const currency = currencyOf(locale)
  return { locale, currency, formulaArgumentSeparator: regionOf(locale).decimalSeparator === ',' ? ';' : ',' }
}

/** Completes a partial record; throws a RangeError that names the locale, currency or time zone it refuses. */
export function normalizeLocaleSettings(settings: Partial<LocaleSettings> = {}): LocaleSettings {
  const locale = settings.locale?.trim() || DEFAULT_LOCALE_SETTINGS.locale
  accept(`Unsupported locale: ${locale}`, () => new Intl.NumberFormat(locale).format(0))
  const currency = settings.currency?.trim().toUpperCase() || DEFAULT_LOCALE_SETTINGS.currency
  accept(`Unsupported currency: ${currency}`, () =>
    new Intl.NumberFormat(locale, { style: 'currency', currency }).format(0),
  )
  const timeZone = settings.timeZone?.trim()
  if (timeZone) {
    accept(`Unsupported time zone: ${timeZone}`, () => new Intl.DateTimeFormat(locale, { timeZone }).format(0))
  }
  return {
    locale,
    currency,
    ...(timeZone ? { timeZone } : {}),
    dateSystem: settings.dateSystem ?? DEFAULT_LOCALE_SETTINGS.dateSystem,
    formulaArgumentSeparator: settings.formulaArgumentSeparator ?? DEFAULT_LOCALE_SETTINGS.formulaArgumentSeparator,
  }
}

function accept(refusal: string, format: () => string): void {
  try {
    format()
  } catch {
    throw new RangeError(refusal)
  }
}
