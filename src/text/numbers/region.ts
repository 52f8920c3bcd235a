import { type Language, languageOf } from './language'

/** How people of a region write numbers and dates. */
export interface Region {
  readonly decimalSeparator: string
  /** A blank stands for any kind of blank. */
  readonly groupSeparator: string
  /** Before the last three, digits stand in twos, as in 12,34,567. */
  readonly groupsInTwos: boolean
  /** Of a date in digits that begins with no year. */
  readonly dayComesFirst: boolean
  /** Points part the numbers of a date, as in "2024. 1. 12." */
  readonly datesHavePoints: boolean
  /** Long and short names in lower case and without points, and those beside a day. January first. */
  readonly monthNames: readonly (readonly string[])[]
}

const regions = new Map<string, Region>()

/** The region of a language tag, such as "de-DE"; American without one. */
export function regionOf(tag = 'en-US'): Region {
  let region = regions.get(tag)
  if (!region) {
    region = readRegion(languageOf(tag))
    regions.set(tag, region)
  }
  return region
}

const plainName = (name: string) => name.toLowerCase().replace(/\.$/, '')

function readRegion({ tag, decimal, group, groupsInTwos, shortDate, ...names }: Language): Region {
  const startsWithYear = shortDate.startsWith('y')
  return {
    decimalSeparator: decimal,
    groupSeparator: /\s/.test(group) ? ' ' : group,
    groupsInTwos,
    dayComesFirst: startsWithYear ? !/^(?:zh|ja|ko|en)/.test(tag) : shortDate.startsWith('d'),
    datesHavePoints: shortDate.includes('.'),
    monthNames: names.months.map((month, index) =>
      [month, names.shortMonths[index]!, names.monthsOfDays[index]!].map(plainName),
    ),
  }
}
