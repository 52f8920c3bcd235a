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

/** What a workbook whose people write as those of a region do must say of itself; nothing for the American one. */
export function regionalSettings(locale = DEFAULT_LOCALE_SETTINGS.locale): Partial<LocaleSettings> {
  if (locale === DEFAULT_LOCALE_SETTINGS.locale) return {}
  // Where a comma parts decimals, it can't part arguments.
  return { locale, formulaArgumentSeparator: regionOf(locale).decimalSeparator === ',' ? ';' : ',' }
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
