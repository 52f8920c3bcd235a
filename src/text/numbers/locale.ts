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

/** Regions by their money. All others use dollars of the United States. */
const MONEY =
  'EUR:AD,AT,BE,BG,CY,DE,EE,ES,FI,FR,GR,HR,IE,IT,LT,LU,LV,MC,ME,MT,NL,PT,SI,SK,SM,VA,XK ' +
  'AED:AE AFN:AF ALL:AL AMD:AM AOA:AO ARS:AR AUD:AU,KI,NR,TV AWG:AW AZN:AZ BAM:BA BBD:BB BDT:BD BHD:BH BIF:BI BMD:BM ' +
  'BND:BN BOB:BO BRL:BR BSD:BS BTN:BT BWP:BW BYN:BY BZD:BZ CAD:CA CDF:CD CHF:CH,LI CLP:CL CNY:CN COP:CO CRC:CR CUP:CU ' +
  'CVE:CV CZK:CZ DJF:DJ DKK:DK,FO,GL DOP:DO DZD:DZ EGP:EG ERN:ER ETB:ET FJD:FJ GBP:GB,GG,IM,JE GEL:GE GHS:GH GMD:GM ' +
  'GNF:GN GTQ:GT GYD:GY HKD:HK HNL:HN HTG:HT HUF:HU IDR:ID ILS:IL,PS INR:IN IQD:IQ IRR:IR ISK:IS JMD:JM JOD:JO JPY:JP ' +
  'KES:KE KGS:KG KHR:KH KMF:KM KRW:KR KWD:KW KYD:KY KZT:KZ LAK:LA LBP:LB LKR:LK LRD:LR LSL:LS LYD:LY MAD:EH,MA MDL:MD ' +
  'MGA:MG MKD:MK MMK:MM MNT:MN MOP:MO MRU:MR MUR:MU MVR:MV MWK:MW MXN:MX MYR:MY MZN:MZ NAD:NA NGN:NG NIO:NI NOK:NO,SJ ' +
  'NPR:NP NZD:CK,NU,NZ OMR:OM PEN:PE PGK:PG PHP:PH PKR:PK PLN:PL PYG:PY QAR:QA RON:RO RSD:RS RUB:RU RWF:RW SAR:SA ' +
  'SBD:SB SCR:SC SDG:SD SEK:SE SGD:SG SLE:SL SOS:SO SRD:SR SSP:SS STN:ST SYP:SY SZL:SZ THB:TH TJS:TJ TMT:TM TND:TN ' +
  'TOP:TO TRY:TR TTD:TT TWD:TW TZS:TZ UAH:UA UGX:UG UYU:UY UZS:UZ VES:VE VND:VN VUV:VU WST:WS XAF:CF,CG,CM,GA,GQ,TD ' +
  'XCD:AG,DM,GD,KN,LC,VC XOF:BF,BJ,CI,GW,ML,NE,SN,TG XPF:NC,PF YER:YE ZAR:ZA ZMW:ZM'
const CURRENCIES = new Map(
  MONEY.split(' ').flatMap((entry) => {
    const [currency, regions] = entry.split(':') as [string, string]
    return regions.split(',').map((region) => [region, currency] as const)
  }),
)

/** ISO code of the money of a language tag's region. */
export const currencyOf = (locale: string): string =>
  CURRENCIES.get(new Intl.Locale(locale).maximize().region ?? '') ?? DEFAULT_LOCALE_SETTINGS.currency

/** Pattern of the signs that people write beside amounts of money, whatever the region. */
export const MONEY_SIGN = String.raw`(?:R\$|[$€£¥￥₹₩₽₺₴₪₫฿円元원đ]|zł|Kč|kr\.?|Ft|lei|TL(?!\d)|Rp|руб\.?|грн\.?|лв\.?|CHF|EUR|USD|GBP|SEK|NOK|DKK|PLN|CZK|HUF|RON)`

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
