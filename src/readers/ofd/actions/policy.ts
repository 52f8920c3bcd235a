import { OfdFailure } from '../package/failure'
import type { OfdPolicy } from '../render/document'

/** A day without a time counts as a whole, where the reader is. */
const timeOf = (text: string | undefined, fallback: number, ofDay: string): number => {
  // Some producers put hyphens or a blank between date and time.
  const readable = text?.trim().replace(/^(\d{4}-\d{1,2}-\d{1,2})[- ](\d)/, '$1T$2')
  const isDay = /^\d{4}-\d\d-\d\d$/.test(readable ?? '')
  return readable ? Date.parse(isDay ? `${readable}T${ofDay}` : readable) : fallback
}

/** Fails where the document doesn't permit an operation, such as "print" or "export", or isn't valid at that time. */
export function assertOfdPermission(policy: OfdPolicy, operation: string, now = Date.now()): void {
  const { start, end } = policy.validPeriod
  const [from, to] = [timeOf(start, -Infinity, '00:00:00'), timeOf(end, Infinity, '23:59:59.999')]
  if (!(from <= to)) throw new OfdFailure('InvalidPeriod', 'Invalid OFD validity period.')
  if (now < from || now > to) {
    throw new OfdFailure('OutsidePeriod', 'The OFD document is outside its permitted validity period.')
  }
  const isPermitted =
    operation === 'read' || (operation === 'print' ? policy.print.allowed : policy[operation]) === true
  if (isPermitted) return
  throw new OfdFailure(`NotPermitted.${operation}`, `The OFD document does not permit ${operation}.`)
}
