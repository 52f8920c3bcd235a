/*
 * Predicts values of a time series by exponential smoothing with an additive trend and season.
 * Values and times are first sorted, merged and completed into an evenly spaced series, which
 * every function in the table starts from. A straight line with a season is fitted to it by least
 * squares and serves as the starting state, then a search picks the weights that leave the
 * smallest squared errors. The resulting state gives the forecast, its margin or a statistic; the
 * season length alone needs no smoothing.
 */
import { type Evaluation, NUMBER_ERROR, type Value, VALUE_ERROR } from '../value'
import { type FunctionTable, inCell } from './definition'
import { normalInverse, pairsOf } from './distributions'
import { meanOf, sumOf } from './statistics'

/** Forecasts that go on with the level, trend and season of a series, newer values counting more. */

/** Values at even distances. */
interface Series {
  /**
   * The value at index i stands at about start + i * step; with monthly times this is only near
   * the real date.
   */
  readonly start: number
  readonly step: number
  readonly values: readonly number[]
}

/** How much each new value changes level, trend and season: from 0 to 1. */
type Weights = readonly [alpha: number, beta: number, gamma: number]

interface Smoothing {
  readonly weights: Weights
  readonly period: number
  readonly level: number
  readonly trend: number
  /** The season's last round, the oldest first. */
  readonly seasons: readonly number[]
  /** What each value was above its forecast. */
  readonly errors: readonly number[]
}

/** How values that stand at the same time become one. */
const AGGREGATIONS: readonly ((values: readonly number[]) => number)[] = [
  meanOf,
  (values) => values.length,
  (values) => values.length,
  (values) => values.reduce((one, other) => Math.max(one, other)),
  (values) => {
    // The typed array is a copy and sorts by number, where a plain array would sort as text. With
    // an odd count both indexes meet in the middle; with four values they are 1 and 2.
    const list = Float64Array.from(values).sort()
    return (list[(list.length - 1) >>> 1]! + list[list.length >>> 1]!) / 2
  },
  (values) => values.reduce((one, other) => Math.min(one, other)),
  sumOf,
]

/** The most common distance between two times; all others must be multiples of it. */
function stepOf(times: readonly number[]): number {
  const steps = new Map<number, number>()
  for (let index = 1; index < times.length; index++) {
    const distance = times[index]! - times[index - 1]!
    steps.set(distance, (steps.get(distance) ?? 0) + 1)
  }
  // On a tie the shorter distance wins: times 1, 2, 4, 5, 7 have distances 1 and 2 twice each, so
  // the step is 1. At least two distinct, sorted times are needed, or there is no first entry.
  return [...steps].sort(([one, often], [other, lessOften]) => lessOften - often || one - other)[0]![0]
}

function seriesOf(e: Evaluation, values: Value, timeline: Value, fillsGaps = 1, aggregation = 1): Series {
  // The choice counts from 1, so 0 or 8 finds no entry and ends in the error below.
  const combine = AGGREGATIONS[Math.trunc(aggregation) - 1]
  if (!combine || (fillsGaps !== 0 && fillsGaps !== 1)) throw NUMBER_ERROR
  const [numbers, times] = pairsOf(e, values, timeline)
  const byTime = new Map<number, number[]>()
  for (const [index, time] of times.entries()) {
    const known = byTime.get(time)
    if (known) known.push(numbers[index]!)
    else byTime.set(time, [numbers[index]!])
  }
  const sortedTimes = [...byTime.keys()].sort((one, other) => one - other)
  if (sortedTimes.length < 2) throw VALUE_ERROR
  const start = sortedTimes[0]!
  // Months are of different lengths, yet evenly apart.
  const days = stepOf(sortedTimes)
  const isMonthly =
    days >= 28 && days <= 31 && sortedTimes.every((time, index) => isMonthAfter(sortedTimes, index, time))
  // The average month is 30.4375 days. First days at 0, 31 and 59 divide to 0, 1.02 and 1.94,
  // which round to places 0, 1 and 2.
  const step = isMonthly ? 365.25 / 12 : days
  const placeOf = (time: number) => Math.round((time - start) / step)
  const known = new Map(sortedTimes.map((time) => [placeOf(time), combine(byTime.get(time)!)]))
  const length = placeOf(sortedTimes.at(-1)!) + 1
  // The length follows from the span of the times, not from how many values came in, so it is
  // spent before the loop fills that many places.
  e.spend(length)
  const isEven = isMonthly || sortedTimes.every((time) => Math.abs((time - start) / step - placeOf(time)) < 1e-6)
  // At least 70% of the places must have a value of their own. Times 1, 2, 3, 5 fill four of five
  // and pass; 1, 2, 5 fill three of five and fail.
  if (!isEven || known.size < length * 0.7) throw NUMBER_ERROR
  const complete: number[] = []
  for (let place = 0, next = 0; place < length; place++) {
    const value = known.get(place)
    if (value !== undefined || !fillsGaps) {
      complete.push(value ?? 0)
      continue
    }
    // The search ends because the last place is always known; the first is too, so a gap always
    // has a value before it.
    for (next = place; !known.has(next);) next++
    const before = complete[place - 1]!
    // Each filled value serves as the start for the next, which still gives a straight line:
    // between 4 and 10 with two places missing come 4 + 6 / 3 = 6 and 6 + 4 / 2 = 8.
    complete.push(before + (known.get(next)! - before) / (next - place + 1))
  }
  return { start, step, values: complete }
}

const isMonthAfter = (times: readonly number[], index: number, time: number) =>
  index === 0 || (time - times[index - 1]! >= 28 && time - times[index - 1]! <= 31)

/** A straight line with a season upon it, as near to all values as can be. */
interface Outline {
  readonly period: number
  /** Before the first value. */
  readonly level: number
  readonly trend: number
  readonly seasons: readonly number[]
  /** The sum of the squares by which values lie beside it. */
  readonly rest: number
}

/**
 * Fits one trend shared by all seasons, by measuring places and values from the mean of their own
 * season. The period must not exceed the number of values, or a season without values divides by
 * zero; both callers see to that.
 */
function outlineOf(values: readonly number[], period: number): Outline {
  const [counts, places, sums] = [0, 1, 2].map(() => new Float64Array(period)) as [
    Float64Array,
    Float64Array,
    Float64Array,
  ]
  values.forEach((value, index) => {
    counts[index % period]!++
    places[index % period]! += index
    sums[index % period]! += value
  })
  let [along, both, beside] = [0, 0, 0]
  values.forEach((value, index) => {
    const season = index % period
    const place = index - places[season]! / counts[season]!
    const height = value - sums[season]! / counts[season]!
    along += place * place
    both += place * height
    beside += height * height
  })
  // When no season holds two values there is nothing to measure a slope by, and the trend is 0.
  const trend = along ? both / along : 0
  const bases = Array.from(counts, (count, season) => (sums[season]! - trend * places[season]!) / count)
  const base = meanOf(bases)
  // The level lies one step before the first value because smoothing adds the trend before its
  // first forecast. Rounding could push the rest just below zero, where its logarithm would fail.
  return {
    period,
    level: base - trend,
    trend,
    seasons: bases.map((one) => one - base),
    rest: Math.max(0, beside - trend * both),
  }
}

/** The season that explains most of a series for the numbers that it needs; 1 when it has none. */
function seasonLength({ values }: Series): number {
  const { length } = values
  const least = 1e-12 * values.reduce((sum, value) => sum + value * value, Number.MIN_VALUE)
  // A longer period must earn its additional numbers. Over 12 values that periods 3 and 6 fit
  // equally well, 6 costs 3 * ln 12, about 7.5, more, so 3 wins.
  const cost = (period: number) => length * Math.log(outlineOf(values, period).rest + least) + period * Math.log(length)
  let best = 1
  let lowest = cost(1)
  for (let period = 2; period <= length / 2; period++) {
    const next = cost(period)
    if (next < lowest) [best, lowest] = [period, next]
  }
  return best
}

function smooth(values: readonly number[], start: Outline, weights: Weights): Smoothing {
  const [alpha, beta, gamma] = weights
  const { period } = start
  // The starting outline is used again for every trial of weights, so its seasons must not be
  // changed.
  const seasons = [...start.seasons]
  let { level, trend } = start
  const errors: number[] = []
  for (const [index, value] of values.entries()) {
    const season = seasons[index % period]!
    const error = value - (level + trend + season)
    errors.push(error)
    // The level must move before the trend does, since it advances by the trend that the forecast
    // used.
    level += trend + alpha * error
    trend += alpha * beta * error
    if (period > 1) seasons[index % period] = season + gamma * (1 - alpha) * error
  }
  const place = values.length % period
  // Turned so that the first entry belongs to the step after the last value: 7 values with period
  // 3 give the order 1, 2, 0.
  return { weights, period, level, trend, errors, seasons: [...seasons.slice(place), ...seasons.slice(0, place)] }
}

const squares = ({ errors }: Smoothing) => errors.reduce((sum, error) => sum + error * error, 0)

/** The weights under which the series would have been foretold best. */
function fitSmoothing(e: Evaluation, series: Series, wanted = 1): Smoothing {
  const { values } = series
  const season = Math.trunc(wanted)
  if (season < 0 || season > 8784) throw NUMBER_ERROR
  // 1 asks for the season to be found, 0 means no season and becomes period 1, and larger numbers
  // are taken as given.
  const period = season === 1 ? seasonLength(series) : Math.max(1, season)
  if (values.length < Math.max(2, period > 1 ? period * 2 : 2)) throw NUMBER_ERROR
  const start = outlineOf(values, period)
  let best = smooth(values, start, [0.5, 0.1, 0.1])
  const tryOut = (weights: Weights) => {
    e.spend(values.length)
    const next = smooth(values, start, weights)
    // Demanding a real gain keeps rounding noise from counting as progress, so the refinement
    // below cannot circle among equal weights.
    if (squares(next) >= squares(best) * (1 - 1e-12)) return false
    best = next
    return true
  }
  const grid = [0.001, 0.25, 0.5, 0.75, 0.999]
  for (const alpha of grid) {
    // That makes 125 trials with a season and 25 without, where gamma changes nothing.
    for (const beta of grid) for (const gamma of period > 1 ? grid : [0.001]) tryOut([alpha, beta, gamma])
  }
  for (let width = 0.125; width > 1e-5;) {
    // Tries each weight a little lower and higher and stops at the first gain, which is already
    // stored in best. The width is halved only after none of the moves helped.
    const moved = [0, 1, 2].some((axis) =>
      [-width, width].some((move) => {
        const next = best.weights.map((one, index) =>
          index === axis ? Math.min(0.999, Math.max(0.001, one + move)) : one,
        )
        return tryOut(next as unknown as Weights)
      }),
    )
    if (!moved) width /= 2
  }
  return best
}

/** How many steps behind the last value a time lies. */
function stepsTo({ start, step, values }: Series, time: number): number {
  // For times 1 to 6 and a wanted time of 9 this is 8 - 5 = 3. Fractions are kept; the last known
  // time itself is refused.
  const steps = (time - start) / step - (values.length - 1)
  if (steps <= 0) throw NUMBER_ERROR
  return steps
}

function forecastAt({ level, trend, seasons, period }: Smoothing, steps: number): number {
  // Below one step, place 0 wraps round to the last season, that of the last known value.
  const at = (place: number) => level + trend * place + seasons[(place - 1 + period) % period]!
  const whole = Math.floor(steps)
  // Between whole steps the forecast runs straight: 2.5 steps lie halfway between the second and
  // the third.
  return at(whole) + (steps - whole) * (at(whole + 1) - at(whole))
}

/** Half the width of the range in which a share of future values lies. */
function marginAt({ weights, period, errors }: Smoothing, steps: number, confidence: number): number {
  const [alpha, beta, gamma] = weights
  const spread = errors.reduce((sum, error) => sum + error * error, 0) / errors.length
  let variance = 1
  // One step ahead leaves the variance at 1. Three steps with alpha 0.5, beta 0.1 and no season
  // give 1 + 0.55² + 0.6² = 1.6625.
  for (let place = 1; place < Math.ceil(steps); place++) {
    const season = period > 1 && place % period === 0 ? gamma * (1 - alpha) : 0
    variance += (alpha * (1 + place * beta) + season) ** 2
  }
  // The range has two sides, so a confidence of 0.95 asks for the point with 0.975 below it.
  return normalInverse((1 + confidence) / 2) * Math.sqrt(spread * variance)
}

function statistic({ weights, errors }: Smoothing, { values, step }: Series, kind: number): Value {
  const sizes = errors.map(Math.abs)
  // The mean error of simply repeating the previous value; 3, 5, 7 gives 2. It is the yardstick
  // for kind 4.
  const naive = meanOf(values.slice(1).map((value, index) => Math.abs(value - values[index]!)))
  switch (Math.trunc(kind)) {
    case 1:
    case 2:
    case 3:
      return weights[Math.trunc(kind) - 1]!
    case 4:
      return naive === 0 ? 0 : meanOf(sizes) / naive
    case 5:
      return meanOf(
        sizes.map((size, index) => {
          const value = values[index]!
          // Value minus error is the forecast again. A value of 10 with error 2 was forecast as 8
          // and counts 4 / 18.
          const whole = Math.abs(value) + Math.abs(value - errors[index]!)
          return whole === 0 ? 0 : (2 * size) / whole
        }),
      )
    case 6:
      return meanOf(sizes)
    case 7:
      return Math.sqrt(meanOf(errors.map((error) => error * error)))
    case 8:
      return step
    default:
      return NUMBER_ERROR
  }
}

const SKIPS = { takesSkipped: true }

export const FORECASTING: FunctionTable = {
  'FORECAST.ETS': inCell(
    'nrr|nnn',
    (e, time: number, values: Value, timeline: Value, season?: number, fills?: number, aggregation?: number) => {
      const series = seriesOf(e, values, timeline, fills, aggregation)
      return forecastAt(fitSmoothing(e, series, season), stepsTo(series, time))
    },
    SKIPS,
  ),
  'FORECAST.ETS.CONFINT': inCell(
    'nrr|nnnn',
    (
      e,
      time: number,
      values: Value,
      timeline: Value,
      confidence = 0.95,
      season?: number,
      fills?: number,
      aggregation?: number,
    ) => {
      // Both ends are excluded: a confidence of 1 would need an endless range.
      if (confidence <= 0 || confidence >= 1) return NUMBER_ERROR
      const series = seriesOf(e, values, timeline, fills, aggregation)
      return marginAt(fitSmoothing(e, series, season), stepsTo(series, time), confidence)
    },
    SKIPS,
  ),
  'FORECAST.ETS.SEASONALITY': inCell(
    'rr|nn',
    (e, values: Value, timeline: Value, fills?: number, aggregation?: number) =>
      seasonLength(seriesOf(e, values, timeline, fills, aggregation)),
    SKIPS,
  ),
  'FORECAST.ETS.STAT': inCell(
    'rrn|nnn',
    (e, values: Value, timeline: Value, kind: number, season?: number, fills?: number, aggregation?: number) => {
      const series = seriesOf(e, values, timeline, fills, aggregation)
      return statistic(fitSmoothing(e, series, season), series, kind)
    },
    SKIPS,
  ),
}
