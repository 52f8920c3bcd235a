/*
 * Computes with regular payments, dated payments and falling asset values. The regular ones rest
 * on one equation, in which present value, payments and future value, all grown to the end, add up
 * to 0; each function solves it for another term. Where no closed form exists, as for RATE, IRR
 * and XIRR, `findRoot` searches for the rate at which a value function becomes 0. Failures are
 * partly returned and partly thrown as error values, so callers inside this code must expect both.
 */
import { DIVISION_BY_ZERO, type Evaluation, finite, NUMBER_ERROR, type Value } from '../value'
import { type FunctionTable, inCell, plain } from './definition'
import { numbersOf } from './statistics'

/** Loans, savings, depreciation, and what a series of payments is worth. Money paid out is below 0. */

/** What all payments grow to, `isEarly` when they come at the start of a period. */
function futureValue(rate: number, periods: number, payment: number, present = 0, isEarly = 0): number {
  // At rate 0 the general form would divide 0 by 0. Subtracting from 0 instead of negating keeps a
  // present value of 0 from becoming -0.
  if (rate === 0) return 0 - present - payment * periods
  const growth = (1 + rate) ** periods
  // With rate 0.1, 2 periods and payment -100, growth is 1.21 and the result 100 * 0.21 / 0.1 =
  // 210. Early payments each earn one more period, hence the factor 1 + rate.
  return 0 - present * growth - (payment * (1 + rate * Number(Boolean(isEarly))) * (growth - 1)) / rate
}

/**
 * The equation of `futureValue` solved for the present: the same sum is divided by the growth at
 * the end.
 */
function presentValue(rate: number, periods: number, payment: number, future = 0, isEarly = 0): number {
  if (rate === 0) return 0 - future - payment * periods
  // Below -1 the base of the power is negative, which gives NaN for fractional periods.
  if (rate < -1) throw NUMBER_ERROR
  const growth = (1 + rate) ** periods
  return (0 - future - (payment * (1 + rate * Number(Boolean(isEarly))) * (growth - 1)) / rate) / growth
}

/**
 * For 1000 at rate 0.1 over 2 periods this gives -(0.1 * 1210) / 0.21, about -576.19. The
 * cumulative functions and the interest part build on this size, so signs have to stay the same in
 * all of them.
 */
export function payment(rate: number, periods: number, present: number, future = 0, isEarly = 0): number {
  if (periods === 0 || rate <= -1) throw NUMBER_ERROR
  if (rate === 0) return (0 - present - future) / periods
  const growth = (1 + rate) ** periods
  return (0 - rate * (present * growth + future)) / ((1 + rate * Number(Boolean(isEarly))) * (growth - 1))
}

/**
 * Interest is the rate times what is still owed before the period. That balance comes from
 * `futureValue` with its sign turned, so interest on a loan is negative like the payment. For 1000
 * at 0.1 over 2 periods, period 2 starts from -1100 + 576.19 = -523.81 and costs -52.38.
 */
function interestPart(rate: number, period: number, periods: number, present: number, future = 0, isEarly = 0): number {
  if (period < 1 || period > periods) throw NUMBER_ERROR
  const size = payment(rate, periods, present, future, isEarly)
  // A payment at the very start comes before any interest has built up. The size is computed
  // first, so that wrong arguments still fail here.
  if (isEarly && period === 1) return 0
  // Early payment number p falls one period sooner, so the balance is taken after p - 2 periods.
  // The payment made at that moment is not in it yet and is subtracted below.
  const left = futureValue(rate, period - (isEarly ? 2 : 1), size, present, isEarly)
  return isEarly ? (left - size) * rate : left * rate
}

function periodCount(rate: number, size: number, present: number, future = 0, isEarly = 0): Value {
  if (rate === 0) return size === 0 ? NUMBER_ERROR : (0 - present - future) / size
  const due = size * (1 + rate * Number(Boolean(isEarly)))
  // The fraction is the growth factor, and its logarithm counts periods: with rate 0.1, size
  // -576.19 and present 1000 it is -576.19 / -476.19 = 1.21, so 2. A payment too small to cover
  // the interest makes the fraction negative and the logarithm NaN, which is left to `finite`.
  const result = Math.log((due - future * rate) / (due + present * rate)) / Math.log1p(rate)
  return finite(result)
}

/** A place where a function is 0: first by its slope, then by halving where its sign changes. */
export function findRoot(calculate: (x: number) => number, guess: number, low: number, high: number): number {
  let x = guess
  for (let i = 0; i < 100; i++) {
    const value = calculate(x)
    // The width grows with x, as a fixed tiny step would drown in rounding at large x.
    const width = Math.max(1e-7, Math.abs(x) * 1e-7)
    const slope = (calculate(x + width) - calculate(x - width)) / (2 * width)
    const next = x - value / slope
    // A flat slope gives an endless or undefined step, and at `low` or below the rate functions
    // break down. Both end this stage and leave the work to the scan, which no longer depends on
    // the guess.
    if (!Number.isFinite(next) || next <= low) break
    if (Math.abs(next - x) < 1e-14 * Math.max(1, Math.abs(next))) return next
    x = next
  }
  const steps = 2000
  let [before, beforeValue] = [low + 1e-9, calculate(low + 1e-9)]
  for (let i = 1; i <= steps; i++) {
    // The cube puts the places close together near `low`, where discounting changes fastest. With
    // bounds -1 and 100 the first step is about 1e-8 wide, and half of the steps cover only an
    // eighth of the range.
    const at = low + 1e-9 + (high - low) * (i / steps) ** 3
    const value = calculate(at)
    // Both ends must be finite, or an overflow near `low` could pass for a change of sign. The
    // first change found wins, so with several roots the lowest bracket counts.
    if (Number.isFinite(beforeValue) && Number.isFinite(value) && Math.sign(value) !== Math.sign(beforeValue)) {
      let [from, to] = [before, at]
      // `from` keeps the sign of the earlier value throughout, so the root stays enclosed. The
      // fixed number of halvings is more than a double can resolve, hence no test for the width.
      for (let n = 0; n < 200; n++) {
        const middle = (from + to) / 2
        if (Math.sign(calculate(middle)) === Math.sign(beforeValue)) from = middle
        else to = middle
      }
      return (from + to) / 2
    }
    ;[before, beforeValue] = [at, value]
  }
  throw NUMBER_ERROR
}

/**
 * Searches for the rate at which the payments grow to exactly `future`. The branch for rate 0 in
 * `futureValue` matters here, since the search may land on it.
 */
function rateOf(periods: number, size: number, present: number, future = 0, isEarly = 0, guess = 0.1): number {
  return findRoot((rate) => futureValue(rate, periods, size, present, isEarly) - future, guess, -1, 100)
}

/**
 * The first value is already discounted by one period: at rate 0.1, 110 and 121 are worth 100
 * each.
 */
const netPresent = (rate: number, values: readonly number[]) =>
  values.reduce((sum, value, index) => sum + value / (1 + rate) ** (index + 1), 0)

function internalRate(e: Evaluation, list: Value, guess = 0.1): Value {
  const values = numbersOf(e, [list])
  // Values of a single sign never add up to 0 at a rate above -1, so the search would be in vain.
  if (!values.some((value) => value > 0) || !values.some((value) => value < 0)) return NUMBER_ERROR
  return findRoot((rate) => netPresent(rate, values), guess, -1, 100)
}

function modifiedRate(e: Evaluation, list: Value, finance: number, reinvest: number): Value {
  const values = numbersOf(e, [list])
  // The other sign is replaced by 0 instead of being dropped, because the position of a value is
  // its period.
  const [paid, received] = [values.map((value) => Math.min(0, value)), values.map((value) => Math.max(0, value))]
  // The extra factor takes back one period of discounting, so that the first value counts in full.
  const cost = netPresent(finance, paid) * (1 + finance)
  if (cost === 0) return DIVISION_BY_ZERO
  const gain = netPresent(reinvest, received) * (1 + reinvest) ** values.length
  // For -100, 0 and 121 with both rates at 0.1, cost is -100 and gain 121. Three values span two
  // periods, so the result is the square root of 1.21 less 1, which is 0.1.
  return (gain / -cost) ** (1 / (values.length - 1)) - 1
}

/** Payments on given days; the first day is where counting starts. */
function datedPayments(
  e: Evaluation,
  values: Value,
  dates: Value,
): { readonly amounts: number[]; readonly years: number[] } {
  const [amounts, days] = [numbersOf(e, [values]), numbersOf(e, [dates]).map(Math.floor)]
  // Later days may come in any order, but none may lie before the first. The amounts and days are
  // matched by position, so their counts must agree.
  if (amounts.length !== days.length || days.some((day) => day < days[0]!)) throw NUMBER_ERROR
  // A year is 365 days here, leap years included: a day 730 after the first is at 2.
  return { amounts, years: days.map((day) => (day - days[0]!) / 365) }
}

/**
 * Unlike in `netPresent`, the first amount has exponent 0 and is not discounted.
 */
const datedValue = (rate: number, { amounts, years }: ReturnType<typeof datedPayments>) =>
  amounts.reduce((sum, value, index) => sum + value / (1 + rate) ** years[index]!, 0)

/** Interest (or principal) paid in a stretch of periods. */
const cumulative = (ofInterest: boolean) =>
  plain('nnnnnn', (rate: number, periods: number, present: number, start: number, end: number, isEarly: number) => {
    // Fractional bounds shrink inwards: 1.5 to 4.7 covers periods 2 to 4.
    const [from, to] = [Math.ceil(start), Math.floor(end)]
    if (rate <= 0 || periods <= 0 || present <= 0 || from < 1 || to > periods || from > to) return NUMBER_ERROR
    const size = payment(rate, periods, present, 0, isEarly)
    let sum = 0
    for (let period = from; period <= to; period++) {
      const interest = interestPart(rate, period, periods, present, 0, isEarly)
      // The payment size is the same in each period, so principal is what interest leaves of it.
      sum += ofInterest ? interest : size - interest
    }
    return sum
  })

function fixedDeclining(cost: number, salvage: number, life: number, period: number, months = 12): Value {
  const [years, wanted, first] = [life, Math.trunc(period), Math.trunc(months)]
  const isRight = cost >= 0 && salvage >= 0 && years > 0 && first >= 1 && first <= 12 && wanted >= 1
  // A first year of fewer than 12 months pushes the rest into one additional year, which may then
  // be asked for too.
  if (!isRight || wanted > years + (first < 12 ? 1 : 0)) return NUMBER_ERROR
  if (cost === 0) return 0
  // The rate is rounded to three decimals before use: cost 1000, salvage 100 and life 5 give
  // 0.369. A cost of 0 has already returned, as it would divide by zero here.
  const rate = Math.round((1 - (salvage / cost) ** (1 / years)) * 1000) / 1000
  // Only the months of the first year count: 6 months of the example give 184.5.
  let total = (cost * rate * first) / 12
  let current = total
  for (let year = 2; year <= wanted; year++) {
    current = (cost - total) * rate
    // The additional year gets the months that the first one lacked.
    if (year > years) current = (current * (12 - first)) / 12
    total += current
  }
  return current
}

function doubleDeclining(cost: number, salvage: number, life: number, period: number, factor = 2): number {
  const rate = Math.min(1, factor / life)
  // With a life no longer than the factor, the rate reaches 1 and the first period takes the whole
  // cost.
  const before = rate === 1 ? (period === 1 ? cost : 0) : cost * (1 - rate) ** (period - 1)
  const after = cost * (1 - rate) ** period
  // The book value must not fall below salvage. With cost 1000, salvage 100 and life 5, period 5
  // would go from 129.6 to 77.76, so only 29.6 is written off; later amounts stop at 0.
  return Math.max(0, after < salvage ? before - salvage : before - after)
}

/** Depreciation between two moments, turning to equal parts once these are larger. */
function variableDeclining(
  cost: number,
  salvage: number,
  life: number,
  start: number,
  end: number,
  factor = 2,
  keepsDeclining = false,
): Value {
  if (start < 0 || end < start || end > life || cost < 0 || salvage > cost || factor <= 0) return NUMBER_ERROR
  let [left, total] = [cost, 0]
  let isStraight = false
  for (let period = 1; period <= Math.ceil(end); period++) {
    const declining = Math.min(left - salvage, (left * factor) / life)
    // What is left above salvage, spread evenly over the remaining periods including this one.
    const straight = (left - salvage) / (life - period + 1)
    // The switch is lasting. For cost 1000, salvage 0 and life 5, 216 is left in period 4:
    // declining gives 86.4, equal parts 108, so equal parts apply from there.
    if (!keepsDeclining && straight > declining) isStraight = true
    const amount = Math.max(0, isStraight ? straight : declining)
    // The part of this period that lies between the two moments: from 0.5 to 2, period 1 counts
    // half and period 2 fully. Periods before `start` count 0 but must still run, since they lower
    // `left`.
    const share = Math.max(0, Math.min(end, period) - Math.max(start, period - 1))
    total += amount * share
    left -= amount
  }
  return total
}

/** "1.02" for one dollar and two of so many parts. */
function fromParts(value: number, fraction: number): Value {
  const parts = Math.trunc(fraction)
  if (parts < 0) return NUMBER_ERROR
  if (parts < 1) return DIVISION_BY_ZERO
  const whole = Math.trunc(value)
  // The digits after the point are read as a count of parts, with as many digits as the power of
  // ten needs: 1.02 in sixteenths is 1 + 0.02 * 100 / 16 = 1.125.
  return whole + ((value - whole) * 10 ** Math.ceil(Math.log10(parts))) / parts
}

function toParts(value: number, fraction: number): Value {
  const parts = Math.trunc(fraction)
  if (parts < 0) return NUMBER_ERROR
  if (parts < 1) return DIVISION_BY_ZERO
  const whole = Math.trunc(value)
  // The way back from `fromParts`: 1.125 in sixteenths is 1 + 0.125 * 16 / 100 = 1.02.
  return whole + ((value - whole) * parts) / 10 ** Math.ceil(Math.log10(parts))
}

/**
 * Passes each result through `finite`, so the formulas need no tests for overflow or NaN. Thrown
 * errors go past it unchanged.
 */
const checked =
  (calculate: (...values: number[]) => number) =>
  (...values: number[]) =>
    finite(calculate(...values))

/**
 * In the signatures, letters after `|` stand for arguments that may be left out, and the one after
 * `||` repeats. PPMT is the payment less its interest, so both parts always add up to PMT.
 */
export const LOANS: FunctionTable = {
  FV: plain('nnn|nn', checked(futureValue as never)),
  PV: plain('nnn|nn', checked(presentValue as never)),
  PMT: plain('nnn|nn', checked(payment as never)),
  IPMT: plain('nnnn|nn', checked(interestPart as never)),
  PPMT: plain(
    'nnnn|nn',
    (rate: number, period: number, periods: number, present: number, future = 0, isEarly = 0) =>
      payment(rate, periods, present, future, isEarly) - interestPart(rate, period, periods, present, future, isEarly),
  ),
  NPER: plain('nnn|nn', periodCount),
  RATE: plain('nnn|nnn', rateOf),
  ISPMT: plain('nnnn', (rate: number, period: number, periods: number, present: number) =>
    periods === 0 ? DIVISION_BY_ZERO : present * rate * (period / periods - 1),
  ),
  CUMIPMT: cumulative(true),
  CUMPRINC: cumulative(false),
  NPV: inCell('nr||r', (e, rate: number, ...values: Value[]) =>
    rate === -1 ? DIVISION_BY_ZERO : netPresent(rate, numbersOf(e, values)),
  ),
  IRR: inCell('r|n', internalRate),
  MIRR: inCell('rnn', modifiedRate),
  XNPV: inCell('nrr', (e, rate: number, values: Value, dates: Value) =>
    datedValue(rate, datedPayments(e, values, dates)),
  ),
  XIRR: inCell('rr|n', (e, values: Value, dates: Value, guess = 0.1) => {
    const payments = datedPayments(e, values, dates)
    const { amounts } = payments
    // The same test as for IRR, made before the search because a sum of one sign has no root.
    if (!amounts.some((value) => value > 0) || !amounts.some((value) => value < 0)) return NUMBER_ERROR
    return findRoot((rate) => datedValue(rate, payments), guess, -1, 100)
  }),
  FVSCHEDULE: inCell('nr', (e, present: number, rates: Value) =>
    numbersOf(e, [rates]).reduce((value, rate) => value * (1 + rate), present),
  ),
  EFFECT: plain('nn', (rate: number, periods: number) => {
    // Parts of a compounding period are dropped before the check, so 0.9 fails. A rate of 0.12
    // over 12 periods gives 1.01 ** 12 - 1, about 0.1268.
    const count = Math.trunc(periods)
    return rate <= 0 || count < 1 ? NUMBER_ERROR : (1 + rate / count) ** count - 1
  }),
  NOMINAL: plain('nn', (rate: number, periods: number) => {
    const count = Math.trunc(periods)
    return rate <= 0 || count < 1 ? NUMBER_ERROR : ((1 + rate) ** (1 / count) - 1) * count
  }),
  PDURATION: plain('nnn', (rate: number, present: number, future: number) =>
    rate <= 0 || present <= 0 || future <= 0 ? NUMBER_ERROR : Math.log(future / present) / Math.log1p(rate),
  ),
  RRI: plain('nnn', (periods: number, present: number, future: number) =>
    periods <= 0 || present === 0 ? NUMBER_ERROR : finite((future / present) ** (1 / periods) - 1),
  ),
  SLN: plain('nnn', (cost: number, salvage: number, life: number) =>
    life === 0 ? DIVISION_BY_ZERO : (cost - salvage) / life,
  ),
  SYD: plain('nnnn', (cost: number, salvage: number, life: number, period: number) =>
    life <= 0 || period < 1 || period > life
      ? NUMBER_ERROR
      : ((cost - salvage) * (life - period + 1) * 2) / (life * (life + 1)),
  ),
  DB: plain('nnnn|n', fixedDeclining),
  DDB: plain('nnnn|n', (cost: number, salvage: number, life: number, period: number, factor?: number) =>
    cost < 0 || salvage < 0 || life <= 0 || period < 1 || period > life || (factor ?? 2) <= 0
      ? NUMBER_ERROR
      : doubleDeclining(cost, salvage, life, period, factor),
  ),
  VDB: plain('nnnnn|nb', variableDeclining),
  DOLLARDE: plain('nn', fromParts),
  DOLLARFR: plain('nn', toParts),
}
