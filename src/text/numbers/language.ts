/** What a language contributes to numbers and dates. */
export interface Language {
  readonly tag: string
  readonly decimal: string
  readonly group: string
  /** Before the last three, digits stand in twos, as in 12,34,567. */
  readonly groupsInTwos: boolean
  readonly months: readonly string[]
  /** As they are written beside a day: many languages bend them, as "maja" of "maj". */
  readonly monthsOfDays: readonly string[]
  readonly shortMonths: readonly string[]
  /** Sunday first. */
  readonly weekdays: readonly string[]
  readonly shortWeekdays: readonly string[]
  /** The shortest names where a language has a sign for each day, as 一 or 月; else the short ones. */
  readonly bareWeekdays: readonly string[]
  /** Codes of the long date and the time that the system itself would show. */
  readonly longDate: string
  readonly shortDate: string
  readonly time: string
}

const EAST_ASIAN = /^(?:zh|ja|ko)/

const languages = new Map<string, Language>()

/** The language of a tag; one that the platform doesn't know counts as English. */
export function languageOf(tag: string): Language {
  let language = languages.get(tag)
  if (!language) {
    language = readLanguage(tag)
    languages.set(tag, language)
  }
  return language
}

/**
 * The language of a locale bracket, "407" or "de-DE"; nothing when it names none. The last four hexadecimal digits
 * are the language, those before them a calendar and a shape of digits. "FC19" asks for Russian months of days.
 */
export function languageTagOfCode(code: string): string | undefined {
  if (/^[0-9a-f]+$/i.test(code)) return tagsByCode().get(Number.parseInt(code.slice(-4).replace(/^fc/i, '4'), 16))
  return isSupported(code) ? code : undefined
}

function isSupported(tag: string): boolean {
  try {
    return Intl.DateTimeFormat.supportedLocalesOf(tag).length > 0
  } catch {
    return false
  }
}

function readLanguage(tag: string): Language {
  const locale = isSupported(tag) ? tag : 'en-US'
  // Cells hold the digits of files, whatever others a region may write with; these go with separators of their own.
  const parts = new Intl.NumberFormat(locale, { numberingSystem: 'latn' }).formatToParts(1234567.8)
  const names = (options: Intl.DateTimeFormatOptions, dates: readonly Date[]) => {
    const format = new Intl.DateTimeFormat(locale, { ...options, calendar: 'gregory', timeZone: 'UTC' })
    return dates.map((date) => format.format(date))
  }
  const months = Array.from({ length: 12 }, (_, month) => new Date(Date.UTC(2023, month, 15)))
  const weekdays = Array.from({ length: 7 }, (_, day) => new Date(Date.UTC(2023, 0, 1 + day)))
  const longMonths = names({ month: 'long' }, months)
  const daysOfMonths = new Intl.DateTimeFormat(locale, {
    day: 'numeric',
    month: 'long',
    calendar: 'gregory',
    timeZone: 'UTC',
  })
  return {
    tag: locale,
    decimal: parts.find((part) => part.type === 'decimal')?.value ?? '.',
    group: parts.find((part) => part.type === 'group')?.value ?? ',',
    groupsInTwos: parts[0]?.value === '12',
    months: longMonths,
    monthsOfDays: months.map((date, index) => {
      const name = daysOfMonths.formatToParts(date).find(({ type }) => type === 'month')?.value
      return name && /\p{L}/u.test(name) ? name : longMonths[index]!
    }),
    // English has one set of short names in spreadsheets, whatever the region makes of "September".
    shortMonths: locale.startsWith('en')
      ? longMonths.map((month) => month.slice(0, 3))
      : names({ month: 'short' }, months),
    weekdays: names({ weekday: 'long' }, weekdays),
    shortWeekdays: names({ weekday: 'short' }, weekdays),
    bareWeekdays: names({ weekday: EAST_ASIAN.test(locale) ? 'narrow' : 'short' }, weekdays),
    longDate: systemCode(locale, { dateStyle: EAST_ASIAN.test(locale) ? 'long' : 'full' }),
    shortDate: systemCode(locale, { dateStyle: 'short' }),
    time: systemCode(locale, { timeStyle: 'medium' }),
  }
}

/** The number format code that gives what the platform shows under these options. */
function systemCode(locale: string, options: Intl.DateTimeFormatOptions): string {
  const format = new Intl.DateTimeFormat(locale, {
    ...options,
    calendar: 'gregory',
    numberingSystem: 'latn',
    timeZone: 'UTC',
  })
  const parts = format.formatToParts(Date.UTC(2023, 8, 3, 4, 5, 6))
  return parts
    .map(({ type, value }) => {
      // Invisible marks keep a date in order among Arabic letters, and turn it round without them.
      if (type === 'literal') return value.replace(MARKS, '').replace(/[^\s]/gu, '\\$&').replace(/\s/gu, ' ')
      if (type === 'dayPeriod') return 'AM/PM'
      if (type === 'month' && !/^\d/.test(value)) return 'mmmm'
      const code = CODES[type]
      if (code === 'dddd') return code
      // Korean months have their sign with them: "9월".
      const [, digits = value, sign] = /^(\d+)(\p{L}+)$/u.exec(value) ?? []
      return (code ?? '').repeat(digits.length > 1 && code !== 'yyyy' ? 2 : 1) + (sign ? `"${sign}"` : '')
    })
    .join('')
}

const MARKS = /[\u200e\u200f\u061c]/g

const CODES: Readonly<Partial<Record<Intl.DateTimeFormatPartTypes, string>>> = {
  weekday: 'dddd',
  year: 'yyyy',
  month: 'm',
  day: 'd',
  hour: 'h',
  minute: 'm',
  second: 's',
}

let codes: Map<number, string> | undefined

function tagsByCode(): Map<number, string> {
  codes ??= new Map(
    LANGUAGE_CODES.split(' ').map((entry) => {
      const [code, tag] = entry.split(':')
      return [Number.parseInt(code!, 16), tag!]
    }),
  )
  return codes
}

/** Language identifiers as files write them. The short ones name a language without its region. */
const LANGUAGE_CODES =
  '4:zh-CN 7:de 9:en a:es c:fr 10:it 11:ja 12:ko 13:nl 15:pl 16:pt 19:ru 401:ar-SA 402:bg-BG 403:ca-ES 404:zh-TW ' +
  '405:cs-CZ 406:da-DK 407:de-DE 408:el-GR 409:en-US 40a:es-ES 40b:fi-FI 40c:fr-FR 40d:he-IL 40e:hu-HU 40f:is-IS ' +
  '410:it-IT 411:ja-JP 412:ko-KR 413:nl-NL 414:nb-NO 415:pl-PL 416:pt-BR 417:rm-CH 418:ro-RO 419:ru-RU 41a:hr-HR ' +
  '41b:sk-SK 41c:sq-AL 41d:sv-SE 41e:th-TH 41f:tr-TR 420:ur-PK 421:id-ID 422:uk-UA 423:be-BY 424:sl-SI 425:et-EE ' +
  '426:lv-LV 427:lt-LT 428:tg-Cyrl-TJ 429:fa-IR 42a:vi-VN 42b:hy-AM 42c:az-Latn-AZ 42d:eu-ES 42f:mk-MK 435:zu-ZA ' +
  '436:af-ZA 437:ka-GE 438:fo-FO 439:hi-IN 43a:mt-MT 43e:ms-MY 43f:kk-KZ 440:ky-KG 441:sw-KE 442:tk-TM ' +
  '443:uz-Latn-UZ 445:bn-IN 446:pa-IN 447:gu-IN 448:or-IN 449:ta-IN 44a:te-IN 44b:kn-IN 44c:ml-IN 44d:as-IN ' +
  '44e:mr-IN 450:mn-MN 451:bo-CN 452:cy-GB 453:km-KH 454:lo-LA 455:my-MM 456:gl-ES 45b:si-LK 45e:am-ET 461:ne-NP ' +
  '462:fy-NL 463:ps-AF 464:fil-PH 480:ug-CN 804:zh-CN 807:de-CH 809:en-GB 80a:es-MX 80c:fr-BE 810:it-CH 813:nl-BE ' +
  '814:nn-NO 816:pt-PT 81a:sr-Latn-RS 81d:sv-FI 83e:ms-BN 845:bn-BD c01:ar-EG c04:zh-HK c07:de-AT c09:en-AU ' +
  'c0a:es-ES c0c:fr-CA c1a:sr-Cyrl-RS 1004:zh-SG 1007:de-LU 1009:en-CA 100a:es-GT 100c:fr-CH 1401:ar-DZ 1404:zh-MO ' +
  '1407:de-LI 1409:en-NZ 140a:es-CR 140c:fr-LU 1801:ar-MA 1809:en-IE 180a:es-PA 1c09:en-ZA 1c0a:es-DO 2009:en-JM ' +
  '200a:es-VE 240a:es-CO 2809:en-BZ 280a:es-PE 2c09:en-TT 2c0a:es-AR 300a:es-EC 3409:en-PH 340a:es-CL 3801:ar-AE ' +
  '380a:es-UY 3c0a:es-PY 4009:en-IN 400a:es-BO 440a:es-SV 4809:en-SG 480a:es-HN 4c0a:es-NI 500a:es-PR 540a:es-US'
