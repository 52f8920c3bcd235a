/*
 * Computes coupon days, prices, yields, durations, accrued interest, discounts and depreciation,
 * and offers them as spreadsheet functions in the BONDS table. Regular bonds pass through
 * couponsOf, whose record of the current coupon period feeds the price, yield and duration
 * formulas. Bonds with an odd first or last period are instead cut into regular periods, walked
 * from a known coupon day, and their shares are added up. Securities without coupons rest on
 * share, the part of a year between two days. Where a yield has no closed formula, findRoot
 * searches for the one whose computed price matches the given price. Arguments out of range end in
 * NUMBER_ERROR, mostly thrown by demand.
 */
import { type Evaluation, NUMBER_ERROR } from '../value'
import { addMonths, dayOf, days360, daysInMonth, serialOf, yearFraction } from './dates'
import { type FunctionTable, inCell } from './definition'
import { findRoot } from './loans'

/** Securities: coupons, prices and yields. Days are counted by one of five bases, 0 to 4. */

function demand(...conditions: readonly boolean[]): void {
  // Arguments are evaluated before the call, so one condition can't shield a later one from
  // running. A comparison with NaN is false and so fails here too.
  if (conditions.includes(false)) throw NUMBER_ERROR
}

function daysBetween(e: Evaluation, from: number, to: number, basis: number): number {
  // Bases 0 and 4 count months of 30 days in two variants; the others take the real days between
  // the serial numbers.
  if (basis === 0 || basis === 4) return days360(dayOf(e, from), dayOf(e, to), basis === 4)
  return to - from
}

/**
 * Where a settlement lies among the coupon days. The day counts follow the basis, so elapsed and
 * remaining need not add up to period: under basis 2 both are real days, while period is 360 /
 * frequency.
 */
interface Coupons {
  /** The last coupon day up to the settlement, and the next one. */
  readonly previous: number
  readonly next: number
  /**
   * Coupons still to be paid after the settlement, the one at maturity included; at least 1.
   */
  readonly count: number
  readonly period: number
  readonly elapsed: number
  readonly remaining: number
}

/** The day so many months before another; the last of a month stays the last. */
function couponDay(e: Evaluation, maturity: number, months: number): number {
  const day = addMonths(e, maturity, months)
  const last = dayOf(e, maturity)
  // Without this step, a maturity on 30 June would put the coupon six months earlier on 30
  // December; as the last of its month it belongs on the 31st.
  if (last.day !== daysInMonth(last.year, last.month)) return day
  const { year, month } = dayOf(e, day)
  return serialOf(e, year, month, daysInMonth(year, month))
}

function periodDays(previous: number, next: number, frequency: number, basis: number): number {
  // Only basis 1 depends on the real period. With four coupons a year, basis 3 gives 91.25 days
  // and the rest give 90.
  if (basis === 1) return next - previous
  return (basis === 3 ? 365 : 360) / frequency
}

function couponsOf(e: Evaluation, settle: number, mature: number, often: number, base = 0): Coupons {
  const [settlement, maturity, frequency, basis] = [settle, mature, often, base].map(Math.trunc) as [
    number,
    number,
    number,
    number,
  ]
  // The frequencies allowed make 12 / frequency a whole number of months, and a settlement before
  // maturity lets the count below start at 1.
  demand(settlement < maturity, [1, 2, 4].includes(frequency), basis >= 0, basis <= 4)
  const step = 12 / frequency
  let count = 1
  // Each day is reckoned from the maturity itself, not from the day found before, so a short month
  // on the way can't shift the later ones. With two coupons a year and 15 months to run, the days
  // tried lie 9 and 3 months ahead, then 3 months back, so count ends at 3. A settlement on a
  // coupon day stops there, with that day as previous.
  while (couponDay(e, maturity, -count * step) > settlement) count++
  const previous = couponDay(e, maturity, -count * step)
  const next = couponDay(e, maturity, -(count - 1) * step)
  const period = periodDays(previous, next, frequency, basis)
  const elapsed = daysBetween(e, previous, settlement, basis)
  // With months of 30 days the two parts are made to fill the period exactly; the other bases
  // count real days to the next coupon.
  const remaining = basis === 0 || basis === 4 ? period - elapsed : next - settlement
  return { previous, next, count, period, elapsed, remaining }
}

function priceOf(
  { count, period, elapsed }: Coupons,
  rate: number,
  yearly: number,
  redemption: number,
  frequency: number,
): number {
  const coupon = (100 * rate) / frequency
  const yieldNow = yearly / frequency
  // What is left of the period is what hasn't passed, whatever the days from here to the coupon would be.
  const first = 1 - elapsed / period
  // Interest the seller has earned since the last coupon. It is taken off at the end, so the price
  // returned excludes it.
  const accrued = (coupon * elapsed) / period
  // A single remaining payment is discounted with simple interest, not a power. With rate and
  // yield 0.06, two coupons a year, half the period gone and redemption 100, this is 103 / 1.015 -
  // 1.5, about 99.98.
  if (count === 1) return (coupon + redemption) / (1 + first * yieldNow) - accrued
  // Payments lie first, 1 + first, 2 + first and so on periods ahead; the redemption falls
  // together with the last coupon.
  let sum = redemption / (1 + yieldNow) ** (count - 1 + first)
  for (let k = 0; k < count; k++) sum += coupon / (1 + yieldNow) ** (k + first)
  return sum - accrued
}

function yieldOf(coupons: Coupons, rate: number, price: number, redemption: number, frequency: number): number {
  const { count, period, elapsed } = coupons
  // Solves the one-coupon formula of priceOf for the yield directly, so no search is needed.
  if (count === 1) {
    const coupon = (100 * rate) / frequency
    const paid = price + (coupon * elapsed) / period
    return (((coupon + redemption - paid) / paid) * frequency * period) / (period - elapsed)
  }
  // The search starts at the coupon rate, or at 0.05 when that is 0. At a yield of -frequency the
  // base 1 + yearly / frequency becomes 0, so prices have no meaning from there down.
  return findRoot(
    (yearly) => priceOf(coupons, rate, yearly, redemption, frequency) - price,
    rate || 0.05,
    -frequency,
    100,
  )
}

function duration(
  e: Evaluation,
  settlement: number,
  maturity: number,
  rate: number,
  yearly: number,
  frequency: number,
  basis = 0,
): number {
  demand(rate >= 0, yearly >= 0)
  const coupons = couponsOf(e, settlement, maturity, frequency, basis)
  const { count, period, remaining } = coupons
  let [weighted, total] = [0, 0]
  for (let k = 0; k < count; k++) {
    // Time is counted in coupon periods, from the settlement to the payment.
    const time = k + remaining / period
    // Present value of one payment per 100 of face value; the last also repays the 100.
    const amount = ((100 * rate) / frequency + (k === count - 1 ? 100 : 0)) / (1 + yearly / frequency) ** time
    weighted += amount * time
    total += amount
  }
  // The mean time weighted by present value is in periods, and the last division turns it into
  // years: 7 periods at two a year are 3.5.
  return weighted / total / frequency
}

/**
 * Builds a function that works out the whole coupon record and returns the one value that read
 * picks.
 */
const coupon = (read: (coupons: Coupons) => number) =>
  inCell('nnn|n', (e, settlement: number, maturity: number, frequency: number, basis?: number) =>
    read(couponsOf(e, settlement, maturity, frequency, basis)),
  )

/** Interest from the issue on, coupon period by coupon period. */
function accrued(
  e: Evaluation,
  issue: number,
  firstInterest: number,
  settlement: number,
  rate: number,
  par: number | null,
  frequency: number,
  basis: number | null = 0,
  fromIssue = true,
): number {
  // A parameter default replaces undefined but not null, so a null basis, like a null par below,
  // needs its own fallback.
  const [often, base] = [Math.trunc(frequency), Math.trunc(basis ?? 0)]
  demand(rate > 0, (par ?? 1000) > 0, [1, 2, 4].includes(often), base >= 0, base <= 4, issue < settlement)
  // With fromIssue false and a settlement past the first interest day, interest counts from that
  // day instead of the issue.
  const start = !fromIssue && settlement > firstInterest ? firstInterest : issue
  const step = 12 / often
  let share = 0
  let number = 0
  // Steps back from the first interest day to the period that holds the start; the loop after it
  // then walks forward to the settlement.
  while (couponDay(e, firstInterest, number * step) > start) number--
  for (; couponDay(e, firstInterest, number * step) < settlement; number++) {
    const [from, to] = [couponDay(e, firstInterest, number * step), couponDay(e, firstInterest, (number + 1) * step)]
    // The first and last periods are cut to the stretch that counts, and each is measured against
    // the length of its own period, which can differ under basis 1.
    const days = daysBetween(e, Math.max(from, start), Math.min(to, settlement), base)
    share += days / periodDays(from, to, often, base)
  }
  // The share is in coupon periods, so it is divided by their number a year: 1000 at 0.1 with two
  // coupons and a share of 1.5 gives 75.
  return ((par ?? 1000) * rate * share) / often
}

/** Days of a stretch as a share of the year. */
const share = (e: Evaluation, from: number, to: number, basis: number | null = 0) => {
  demand(from < to)
  return yearFraction(e, from, to, basis ?? 0)
}

function treasuryDays(e: Evaluation, settlement: number, maturity: number): number {
  const days = Math.trunc(maturity) - Math.trunc(settlement)
  // A bill runs for at least one day and at most twelve months, so days stays within 1 to 366.
  demand(days > 0, Math.trunc(maturity) <= addMonths(e, settlement, 12))
  return days
}

function treasuryYield(e: Evaluation, settlement: number, maturity: number, discount: number): number {
  const days = treasuryDays(e, settlement, maturity)
  demand(discount > 0)
  // Up to half a year this is the simple yield on the price paid, restated from a 360-day discount
  // to a 365-day year.
  if (days <= 182) return (365 * discount) / (360 - discount * days)
  const price = (100 - (discount * 100 * days) / 360) / 100
  const year = days === 366 ? 366 : 365
  const time = days / year
  // The positive root of price * (1 + y/2) * (1 + y * (time - 1/2)) = 1, which treats the longer
  // bill as if it paid interest after half a year. From 183 days on, 2 * time - 1 is above 0, so
  // the division holds.
  return (-2 * time + 2 * Math.sqrt(time * time - (2 * time - 1) * (1 - 1 / price))) / (2 * time - 1)
}

/**
 * As readOddFirst hands it over, days, frequency and basis are whole numbers, and issue <
 * settlement < firstCoupon < maturity.
 */
interface OddFirst {
  readonly settlement: number
  readonly maturity: number
  readonly issue: number
  readonly firstCoupon: number
  readonly rate: number
  readonly redemption: number
  readonly frequency: number
  readonly basis: number
}

/** The price of a security whose first period is shorter or longer than the others. */
function oddFirstPrice(e: Evaluation, bond: OddFirst, yearly: number): number {
  const { settlement, maturity, issue, firstCoupon, rate, redemption, frequency, basis } = bond
  const step = 12 / frequency
  const size = (100 * rate) / frequency
  const growth = 1 + yearly / frequency
  // Regular periods back from the first coupon day to the issue.
  let [wholeAfter, first, earned, passed] = [0, 0, 0, 0]
  // Take an issue 9 months before the first coupon, settlement 2 months after it, two coupons a
  // year and basis 0. The nearer period adds 1 to first and to wholeAfter. The farther one adds
  // 0.5 to first, 1/3 to passed and sets earned to 1/6. The first coupon is thus 1.5 regular ones,
  // due in 1 1/6 periods.
  for (let number = 0; couponDay(e, firstCoupon, -number * step) > issue; number++) {
    const [from, to] = [couponDay(e, firstCoupon, -(number + 1) * step), couponDay(e, firstCoupon, -number * step)]
    const period = periodDays(from, to, frequency, basis)
    // Stretches that end before they begin count as 0, so periods wholly after the settlement add
    // nothing to passed.
    const covered = (a: number, b: number) => (b > a ? daysBetween(e, a, b, basis) / period : 0)
    first += from < issue ? covered(issue, to) : 1
    passed += covered(Math.max(issue, from), Math.min(settlement, to))
    if (from > settlement) wholeAfter++
    else if (to > settlement)
      earned = basis === 2 || basis === 3 ? covered(settlement, to) : 1 - covered(from, settlement)
  }
  const start = wholeAfter + earned
  let count = 0
  // Counts the regular coupons that follow the first one, up to and including the maturity.
  while (couponDay(e, maturity, -count * step) > firstCoupon) count++
  // The redemption comes with the last coupon; the first coupon is scaled by the length of its odd
  // period.
  let sum = redemption / growth ** (count + start) + (size * first) / growth ** start
  for (let k = 1; k <= count; k++) sum += size / growth ** (k + start)
  return sum - size * passed
}

/**
 * Values are read by position: settlement, maturity, issue, first coupon, rate, redemption,
 * frequency. The casts hide a wrong order from the type checker, so callers must keep to it.
 */
function readOddFirst(e: Evaluation, values: readonly number[], basis: number | undefined): OddFirst {
  const [settlement, maturity, issue, firstCoupon] = values.slice(0, 4).map(Math.trunc) as [
    number,
    number,
    number,
    number,
  ]
  const [rate, redemption, frequency] = values.slice(4) as [number, number, number]
  const bond = {
    settlement,
    maturity,
    issue,
    firstCoupon,
    rate,
    redemption,
    frequency: Math.trunc(frequency),
    basis: Math.trunc(basis ?? 0),
  }
  demand(
    bond.basis >= 0,
    bond.basis <= 4,
    issue < settlement,
    settlement < firstCoupon,
    firstCoupon < maturity,
    rate >= 0,
    [1, 2, 4].includes(bond.frequency),
  )
  return bond
}

/** A last odd period is measured against regular ones of their real length, but for bases with months of 30 days. */
const oddPeriodDays = (previous: number, next: number, frequency: number, basis: number) =>
  basis === 0 || basis === 4 ? 360 / frequency : next - previous

/** Shares of regular periods from the last coupon day on: to maturity, to the settlement, and from there on. */
function oddLast(e: Evaluation, settlement: number, maturity: number, last: number, frequency: number, basis: number) {
  // These checks come before the loop because the step in months is derived from frequency.
  demand(basis >= 0, basis <= 4, last < settlement, settlement < maturity, [1, 2, 4].includes(frequency))
  const step = 12 / frequency
  let [whole, passed, rest] = [0, 0, 0]
  for (let number = 0; couponDay(e, last, number * step) < maturity; number++) {
    const [from, to] = [couponDay(e, last, number * step), couponDay(e, last, (number + 1) * step)]
    const period = oddPeriodDays(from, to, frequency, basis)
    const covered = (a: number, b: number) => (b > a ? daysBetween(e, a, b, basis) / period : 0)
    whole += covered(from, Math.min(to, maturity))
    passed += covered(from, Math.min(to, settlement))
    // The rest is counted on its own, not as whole less passed, since counts by 30-day months need
    // not add up.
    rest += covered(Math.max(from, settlement), Math.min(to, maturity))
  }
  return { whole, passed, rest }
}

/** Depreciation as French accounts book it, with a first period of part of a year. */
function linear(
  e: Evaluation,
  cost: number,
  bought: number,
  firstEnd: number,
  salvage: number,
  period: number,
  rate: number,
  basis = 0,
): number {
  demand(cost >= salvage, rate > 0, period >= 0)
  const first = yearFraction(e, bought, firstEnd, basis) * rate * cost
  const yearly = cost * rate
  // Period 0 is the part of a year from the purchase to firstEnd, and it can't write off more than
  // cost less salvage.
  if (period === 0) return Math.min(first, cost - salvage)
  // What earlier periods wrote off. For cost 1000, salvage 100, rate 0.3 and a first half year,
  // period 0 gives 150 and periods 1 and 2 give 300 each. Before period 3 that makes 750, so it
  // gets the last 150, and later periods get 0.
  const before = first + yearly * (Math.trunc(period) - 1)
  return Math.max(0, Math.min(yearly, cost - salvage - before))
}

function declining(
  e: Evaluation,
  price: number,
  bought: number,
  firstEnd: number,
  salvage: number,
  at: number,
  rate: number,
  basis = 0,
): number {
  const life = 1 / rate
  demand(price >= salvage, rate > 0, at >= 0)
  // The longer the life, the faster the decline: a rate of 0.15 means 6.67 years, so the factor is
  // 2.5 and the speed 0.375.
  const factor = life < 3 ? 1 : life < 5 ? 1.5 : life <= 6 ? 2 : 2.5
  const speed = rate * factor
  const period = Math.trunc(at)
  let cost = price
  // Amounts are rounded to whole units before they are taken off, so each rounding carries into
  // the later periods.
  let amount = Math.round(yearFraction(e, bought, firstEnd, basis) * speed * cost)
  cost -= amount
  let rest = cost - salvage
  for (let n = 0; n < period; n++) {
    amount = Math.round(speed * cost)
    rest -= amount
    // Pass n works out period n + 1. The period in which the write-off would pass the salvage gets
    // half the remaining cost, and those after it get 0. With price 1000, salvage 100, rate 0.15
    // and a full first year, the amounts are 375, 234, 147, 92, then 76 (half of 152), then 0.
    if (rest < 0) return period - n <= 1 ? Math.round(cost * 0.5) : 0
    cost -= amount
  }
  return amount
}

export const BONDS: FunctionTable = {
  COUPDAYBS: coupon(({ elapsed }) => elapsed),
  COUPDAYS: coupon(({ period }) => period),
  COUPDAYSNC: coupon(({ remaining }) => remaining),
  COUPNCD: coupon(({ next }) => next),
  COUPPCD: coupon(({ previous }) => previous),
  COUPNUM: coupon(({ count }) => count),
  PRICE: inCell(
    'nnnnnn|n',
    (
      e,
      settlement: number,
      maturity: number,
      rate: number,
      yearly: number,
      redemption: number,
      frequency: number,
      basis?: number,
    ) => {
      // The check on the yield stands here and not in priceOf, because the search in yieldOf may
      // try negative yields.
      demand(rate >= 0, yearly >= 0, redemption > 0)
      // couponsOf truncates only its own copy of the frequency. Without the second truncation, 2.5
      // would give half-yearly coupon days but coupons of rate / 2.5.
      return priceOf(
        couponsOf(e, settlement, maturity, frequency, basis),
        rate,
        yearly,
        redemption,
        Math.trunc(frequency),
      )
    },
  ),
  YIELD: inCell(
    'nnnnnn|n',
    (
      e,
      settlement: number,
      maturity: number,
      rate: number,
      price: number,
      redemption: number,
      frequency: number,
      basis?: number,
    ) => {
      demand(rate >= 0, price > 0, redemption > 0)
      return yieldOf(
        couponsOf(e, settlement, maturity, frequency, basis),
        rate,
        price,
        redemption,
        Math.trunc(frequency),
      )
    },
  ),
  DURATION: inCell('nnnnn|n', duration),
  MDURATION: inCell(
    'nnnnn|n',
    (e, settlement: number, maturity: number, rate: number, yearly: number, frequency: number, basis?: number) =>
      duration(e, settlement, maturity, rate, yearly, frequency, basis) / (1 + yearly / Math.trunc(frequency)),
  ),
  ACCRINT: inCell('nnnnnn|nb', accrued),
  ACCRINTM: inCell(
    'nnn|nn',
    (e, issue: number, settlement: number, rate: number, par: number | null = 1000, basis?: number) => {
      demand(rate > 0, (par ?? 1000) > 0)
      return (par ?? 1000) * rate * share(e, issue, settlement, basis)
    },
  ),
  DISC: inCell(
    'nnnn|n',
    (e, settlement: number, maturity: number, price: number, redemption: number, basis?: number) => {
      demand(price > 0, redemption > 0)
      // The discount is measured against the redemption: 97 for 100 over half a year gives 0.06.
      return (redemption - price) / redemption / share(e, settlement, maturity, basis)
    },
  ),
  INTRATE: inCell(
    'nnnn|n',
    (e, settlement: number, maturity: number, invested: number, redemption: number, basis?: number) => {
      demand(invested > 0, redemption > 0)
      // The same gain measured against the money invested, so 97 for 100 over half a year gives
      // about 0.062.
      return (redemption - invested) / invested / share(e, settlement, maturity, basis)
    },
  ),
  RECEIVED: inCell(
    'nnnn|n',
    (e, settlement: number, maturity: number, invested: number, discount: number, basis?: number) => {
      demand(invested > 0, discount > 0)
      // The DISC relation solved for the redemption: 97 at a discount of 0.06 over half a year
      // returns 100.
      return invested / (1 - discount * share(e, settlement, maturity, basis))
    },
  ),
  PRICEDISC: inCell(
    'nnnn|n',
    (e, settlement: number, maturity: number, discount: number, redemption: number, basis?: number) => {
      demand(discount > 0, redemption > 0)
      return redemption * (1 - discount * share(e, settlement, maturity, basis))
    },
  ),
  YIELDDISC: inCell(
    'nnnn|n',
    (e, settlement: number, maturity: number, price: number, redemption: number, basis?: number) => {
      demand(price > 0, redemption > 0)
      return (redemption - price) / price / share(e, settlement, maturity, basis)
    },
  ),
  PRICEMAT: inCell(
    'nnnnn|n',
    (e, settlement: number, maturity: number, issue: number, rate: number, yearly: number, basis?: number) => {
      demand(rate >= 0, yearly >= 0)
      const [whole, rest, before] = [
        share(e, issue, maturity, basis),
        share(e, settlement, maturity, basis),
        share(e, issue, settlement, basis),
      ]
      // All interest is paid at maturity, so the whole sum is discounted once, with simple
      // interest, and what accrued up to the settlement is taken off. Rate and yield 0.06 with
      // half of one year gone give 106 / 1.03 - 3, about 99.91.
      return (100 + whole * rate * 100) / (1 + rest * yearly) - before * rate * 100
    },
  ),
  YIELDMAT: inCell(
    'nnnnn|n',
    (e, settlement: number, maturity: number, issue: number, rate: number, price: number, basis?: number) => {
      demand(rate >= 0, price > 0)
      const [whole, rest, before] = [
        share(e, issue, maturity, basis),
        share(e, settlement, maturity, basis),
        share(e, issue, settlement, basis),
      ]
      // Solves the PRICEMAT formula for the yield, per 1 of face value instead of per 100.
      const paid = price / 100 + before * rate
      return (1 + whole * rate - paid) / paid / rest
    },
  ),
  TBILLPRICE: inCell('nnn', (e, settlement: number, maturity: number, discount: number) => {
    demand(discount > 0)
    const price = 100 * (1 - (discount * treasuryDays(e, settlement, maturity)) / 360)
    // A discount times days above 360 would make the price negative: 4 over 91 days gives 364 /
    // 360. A price of exactly 0 still counts.
    return price < 0 ? NUMBER_ERROR : price
  }),
  TBILLYIELD: inCell('nnn', (e, settlement: number, maturity: number, price: number) => {
    demand(price > 0)
    return ((100 - price) / price) * (360 / treasuryDays(e, settlement, maturity))
  }),
  TBILLEQ: inCell('nnn', treasuryYield),
  ODDFPRICE: inCell(
    'nnnnnnnn|n',
    (
      e,
      settlement: number,
      maturity: number,
      issue: number,
      firstCoupon: number,
      rate: number,
      yearly: number,
      redemption: number,
      frequency: number,
      basis?: number,
    ) =>
      oddFirstPrice(
        e,
        readOddFirst(e, [settlement, maturity, issue, firstCoupon, rate, redemption, frequency], basis),
        yearly,
      ),
  ),
  ODDFYIELD: inCell(
    'nnnnnnnn|n',
    (
      e,
      settlement: number,
      maturity: number,
      issue: number,
      firstCoupon: number,
      rate: number,
      price: number,
      redemption: number,
      frequency: number,
      basis?: number,
    ) => {
      const bond = readOddFirst(e, [settlement, maturity, issue, firstCoupon, rate, redemption, frequency], basis)
      // The bond is read and checked once; only the yield changes from try to try.
      return findRoot((yearly) => oddFirstPrice(e, bond, yearly) - price, rate || 0.05, -bond.frequency, 100)
    },
  ),
  ODDLPRICE: inCell(
    'nnnnnnn|n',
    (
      e,
      settlement: number,
      maturity: number,
      last: number,
      rate: number,
      yearly: number,
      redemption: number,
      frequency: number,
      basis = 0,
    ) => {
      const { whole, passed, rest } = oddLast(e, settlement, maturity, last, Math.trunc(frequency), Math.trunc(basis))
      const size = (100 * rate) / Math.trunc(frequency)
      // Just one payment is left, so it is discounted with simple interest over the rest. With
      // size 3, whole 0.5, passed and rest 0.25 and a yield of 0.06, this is 101.5 / 1.0075 -
      // 0.75, about 99.99.
      return (redemption + whole * size) / (1 + (rest * yearly) / Math.trunc(frequency)) - passed * size
    },
  ),
  ODDLYIELD: inCell(
    'nnnnnnn|n',
    (
      e,
      settlement: number,
      maturity: number,
      last: number,
      rate: number,
      price: number,
      redemption: number,
      frequency: number,
      basis = 0,
    ) => {
      const { whole, passed, rest } = oddLast(e, settlement, maturity, last, Math.trunc(frequency), Math.trunc(basis))
      const size = (100 * rate) / Math.trunc(frequency)
      const paid = price + passed * size
      // The gain on what was paid, accrued interest included, scaled from the remaining share of a
      // period to a year; it inverts ODDLPRICE.
      return ((redemption + whole * size - paid) / paid) * (Math.trunc(frequency) / rest)
    },
  ),
  AMORLINC: inCell('nnnnnn|n', linear),
  AMORDEGRC: inCell('nnnnnn|n', declining),
}
