/*
 * Works out where a named period starts and ends in the workbook's own date system: by adding days
 * for days and weeks, by calendar months for the rest. Names it doesn't know give undefined.
 */
import { dateFromSerial, serialFromDate } from '@/text/numbers'
import type { Workbook } from '../store'

/**
 * The first day of a period and the first day after it, as serial numbers. Periods count from the workbook's present
 * day; weeks begin on Sunday.
 */
export function daysOfPeriod(
  { content, clock }: Pick<Workbook, 'content' | 'clock'>,
  period: string,
): readonly [start: number, end: number] | undefined {
  const { dateSystem } = content.locale
  const today = Math.floor(clock.localNow / 86_400_000) + (dateSystem === 1904 ? 24107 : 25569)
  const now = dateFromSerial(today, dateSystem)
  if (!now) return undefined
  if (period === 'last7Days') return [today - 6, today + 1]
  if (period === 'yearToDate') return [serialFromDate(now.year, 1, 1, dateSystem), today + 1]
  // An unknown name gives -1 - 1 = -2, while "yesterday" gives -1.
  const day = ['yesterday', 'today', 'tomorrow'].indexOf(period) - 1
  if (day > -2) return [today + day, today + day + 1]
  const [, which, unit] = /^(last|this|next)(Week|Month|Quarter|Year)$/.exec(period) ?? []
  if (!unit) return undefined
  const step = ['last', 'this', 'next'].indexOf(which!) - 1
  if (unit === 'Week') {
    const sunday = today - now.weekday + 7 * step
    return [sunday, sunday + 7]
  }
  const months = unit === 'Month' ? 1 : unit === 'Quarter' ? 3 : 12
  // In May "lastQuarter" gives 5 - 1 - 3 = 1, so January 1 to April 1. In February it gives -2:
  // `serialFromDate` has to take months outside 1 to 12.
  const first = now.month - ((now.month - 1) % months) + months * step
  return [serialFromDate(now.year, first, 1, dateSystem), serialFromDate(now.year, first + months, 1, dateSystem)]
}
