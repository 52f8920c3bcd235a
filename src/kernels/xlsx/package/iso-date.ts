import { type DateSystem, serialFromDate } from '@/text/numbers'

const DATE = /^(\d{4})-(\d{2})-(\d{2})(?:T|$)/
const TIME = /(?:^|T)(\d{2}):(\d{2})(?::(\d{2}(?:\.\d+)?))?Z?$/

/** The serial number of a date, time or both in ISO 8601 form, as strict files write them. */
export function dateSerialFromIso(text: string, system: DateSystem): number {
  const date = DATE.exec(text)
  const time = TIME.exec(text)
  const days = date ? serialFromDate(Number(date[1]), Number(date[2]), Number(date[3]), system) : 0
  return days + (time ? (Number(time[1]) * 3600 + Number(time[2]) * 60 + Number(time[3] ?? 0)) / 86400 : 0)
}
