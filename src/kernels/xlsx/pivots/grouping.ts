/*
 * Sorts values into the groups of a pivot field, either by lists of items or by steps of numbers
 * and dates. The caller gets a function that names the group of one value, and the order of the
 * groups known beforehand. Both come from the same start, end and interval, so the names in the
 * order match those that values get.
 */
import type { CellValue, PivotGroup } from '@/spreadsheet/session/model'
import { dateFromSerial, type DateSystem, ENGLISH_MONTHS } from '@/text/numbers'
import type { Scalar } from '../store'
import { itemKey, itemValue } from './pivot-source'

const MONTHS = ENGLISH_MONTHS.map((name) => name.slice(0, 3))

/** Gives the group that a value belongs to, and the order of all groups as far as it is fixed. */
export interface Grouping {
  groupOf(value: Scalar): CellValue
  /** Groups that aren't named here follow in their own order. */
  readonly order: readonly CellValue[]
}

/**
 * Twelve digits hide rounding errors in labels: 0.1 * 3 shows as 0.3.
 */
const number = (value: number) => String(Number(value.toPrecision(12)))

export function groupingOf(group: PivotGroup, values: readonly Scalar[], system: DateSystem): Grouping {
  if (group.by === 'items') return itemGrouping(group)
  const numbers = values.filter((value) => typeof value === 'number')
  // Reducing works for columns of any length, where spreading them into Math.min could exceed the
  // limit on arguments. Without numbers the result is Infinity, which the next lines turn into 0.
  const least = numbers.reduce((one, other) => Math.min(one, other), Infinity)
  const most = numbers.reduce((one, other) => Math.max(one, other), -Infinity)
  const start = group.start ?? (Number.isFinite(least) ? least : 0)
  const end = group.end ?? (Number.isFinite(most) ? most : 0)
  // The interval is a divisor below, so zero and negative ones become 1.
  const interval = group.interval && group.interval > 0 ? group.interval : 1
  const show = group.by === 'range' ? number : (serial: number) => dateText(serial, system)
  const [below, above] = [`<${show(start)}`, `>${show(end)}`]
  const inner = (value: number): CellValue => {
    if (group.by === 'range' || (group.by === 'days' && interval > 1)) {
      // Steps count from the start, not from zero: with start 5 and interval 10, the value 27
      // gives 5 + 2 * 10 = 25. Ranges name the next step's start as their end, while day groups
      // end a day before it.
      const from = start + Math.floor((value - start) / interval) * interval
      const to = group.by === 'range' ? Math.min(from + interval, end) : from + interval - 1
      return `${show(from)}${group.by === 'range' ? '-' : ' - '}${show(to)}`
    }
    const date = dateFromSerial(value, system) ?? { year: 1900, month: 1, day: 0 }
    const seconds = Math.round((value - Math.floor(value)) * 86_400)
    switch (group.by) {
      case 'seconds':
        return `:${String(seconds % 60).padStart(2, '0')}`
      case 'minutes':
        return `:${String(Math.floor(seconds / 60) % 60).padStart(2, '0')}`
      case 'hours':
        // Hours 0 and 12 both show as 12: for hour 0, (0 + 11) % 12 + 1 is 12, and the half of the
        // day tells them apart.
        return `${((Math.floor(seconds / 3600) + 11) % 12) + 1} ${seconds < 43_200 ? 'AM' : 'PM'}`
      case 'days':
        return `${date.day}-${MONTHS[date.month - 1]}`
      case 'months':
        return MONTHS[date.month - 1]!
      case 'quarters':
        return `Qtr${Math.ceil(date.month / 3)}`
      default:
        return String(date.year)
    }
  }
  return {
    groupOf(value) {
      if (typeof value !== 'number') return itemValue(value)
      if (value < start) return below
      // Only an end that was set cuts values off. For dates the whole last day still belongs: with
      // end 45000, 45000.75 stays inside.
      return group.end !== undefined && value > (group.by === 'range' ? end : end + 1) ? above : inner(value)
    },
    order: [below, ...fixedOrder(group, start, end, interval, inner), above],
  }
}

function fixedOrder(
  { by }: PivotGroup,
  start: number,
  end: number,
  interval: number,
  inner: (value: number) => CellValue,
): CellValue[] {
  switch (by) {
    case 'months':
      return MONTHS
    case 'quarters':
      return ['Qtr1', 'Qtr2', 'Qtr3', 'Qtr4']
    case 'seconds':
    case 'minutes':
      return Array.from({ length: 60 }, (_, index) => `:${String(index).padStart(2, '0')}`)
    case 'hours':
      return Array.from({ length: 24 }, (_, hour) => `${((hour + 11) % 12) + 1} ${hour < 12 ? 'AM' : 'PM'}`)
    case 'days':
      if (interval === 1) {
        return MONTHS.flatMap((month) => Array.from({ length: 31 }, (_, index) => `${index + 1}-${month}`))
      }
      break
    case 'years':
      return []
  }
  // Start 0, end 25 and interval 10 give three steps, the last one shortened to 20-25. The cap
  // keeps a tiny interval over a wide span from filling memory.
  const steps = Math.min(Math.ceil((end - start) / interval), 10_000)
  return Array.from({ length: Math.max(steps, 1) }, (_, index) => inner(start + index * interval))
}

function itemGrouping({ groups = [] }: PivotGroup): Grouping {
  const names = new Map<string, CellValue>()
  // An item listed in several groups ends up in the last of them.
  for (const { name, items } of groups) for (const item of items) names.set(itemKey(item), name)
  return {
    // Items outside the groups stand for themselves, and so are missing from the order.
    groupOf: (value) => names.get(itemKey(value)) ?? itemValue(value),
    order: groups.map(({ name }) => name),
  }
}

function dateText(serial: number, system: DateSystem): string {
  const { year, month, day } = dateFromSerial(serial, system) ?? { year: 1900, month: 1, day: 0 }
  return `${month}/${day}/${year}`
}
