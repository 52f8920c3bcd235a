/*
 * Finds values for a set of variables that make an objective largest, smallest or equal to a
 * number while rules hold. `solve` first probes whether all results are linear in the variables.
 * If so, it solves linear programs and branches on variables that must be whole; otherwise it goes
 * downhill from several starts with a growing penalty for broken rules. The searches are
 * generators that yield their progress between calculations, so the caller can pause them, and
 * they throw when they find no answer. Workbooks don't appear here: everything is read through
 * `evaluate`, whose first result is the objective.
 */
import type { Search } from './goal-seek'
import { type LinearConstraint, solveLinearProgram } from './linear-program'

/** One side of a comparison: results depend on the variables, limits may do so too. */
export interface SolverRule {
  readonly operator: '<=' | '>=' | '='
  /** Place of the compared results in what `evaluate` gives. */
  readonly left: number
  /**
   * A plain number is a place in the results, like `left`; a fixed limit must be wrapped as
   * `constant` to be told apart from it.
   */
  readonly right: number | { readonly constant: number }
}

export interface SolverProblem {
  /**
   * Its length sets the number of variables. The linear way uses nothing else of it, while the
   * curved way begins its search here.
   */
  readonly start: readonly number[]
  /** The objective first, then what rules compare; undefined when one of them is no number. */
  evaluate(values: readonly number[]): readonly number[] | undefined
  readonly objective: 'max' | 'min' | { readonly value: number }
  readonly rules: readonly SolverRule[]
  /**
   * Holds for all variables at once.
   */
  readonly nonNegative: boolean
  /** Variables that take whole numbers only, and those that are 0 or 1. */
  readonly whole: ReadonlySet<number>
  readonly binary: ReadonlySet<number>
}

/**
 * Counts linear programs in `solveLinear`, which throws beyond it, and calls of `measure` in
 * `solveCurved`, which then stops trying and keeps the best it has.
 */
const MOST_CALCULATIONS = 100_000
const INFEASIBLE = 'No values meet all constraints'
const UNBOUNDED = 'The objective has no limit: a constraint seems to be missing'

/** Finds the values of the variables that serve the objective best. */
export function* solve(problem: SolverProblem): Search<readonly number[]> {
  const linear = yield* linearForm(problem)
  return yield* linear ? solveLinear(problem, linear) : solveCurved(problem)
}

interface LinearForm {
  /**
   * One row for each result, with one slope for each variable. A result 3*x+1 has the slopes [3]
   * and the constant 1.
   */
  readonly slopes: readonly (readonly number[])[]
  readonly constants: readonly number[]
}

/** The results as sums of multiples of the variables, when they are that. */
function* linearForm({ start, evaluate }: SolverProblem): Search<LinearForm | undefined> {
  // With all variables at 0 only the constants remain; setting one variable at a time to 1 then
  // adds just its slope.
  const zero = start.map(() => 0)
  const constants = evaluate(zero)
  if (!constants) return undefined
  const slopes: number[][] = constants.map(() => [])
  for (let variable = 0; variable < start.length; variable++) {
    const results = evaluate(zero.map((_, index) => (index === variable ? 1 : 0)))
    if (!results) return undefined
    results.forEach((value, index) => slopes[index]!.push(value - constants[index]!))
    yield 0
  }
  // Any function looks linear from 0 and 1 alone: x^2 seems to have the slope 1. At 7.3 it gives
  // 53.29 rather than 7.3 and is found out. The factors differ between neighbouring variables, so
  // that their effects don't cancel out by equal values.
  for (const scale of [7.3, -4.1, 1234.5]) {
    const values = start.map((_, index) => scale * (1 + ((index * 37) % 11) / 5))
    const results = evaluate(values)
    const fits = results?.every((value, index) => {
      const parts = slopes[index]!.map((slope, variable) => slope * values[variable]!)
      const expected = parts.reduce((sum, part) => sum + part, constants[index]!)
      // The allowed error grows with the size of the parts, not of their sum, because large parts
      // that cancel each other still leave their rounding behind.
      const size = parts.reduce((sum, part) => sum + Math.abs(part), Math.abs(constants[index]!) + 1)
      return Math.abs(value - expected) <= 1e-8 * size
    })
    if (!fits) return undefined
  }
  return { slopes, constants }
}

function* solveLinear(problem: SolverProblem, { slopes, constants }: LinearForm): Search<readonly number[]> {
  const { objective, rules, nonNegative, whole, binary, start } = problem
  // Brings variables to the left and constants to the right. For 2*x+1 <= x+5 the coefficient is
  // 2-1 and the limit 5-1, which leaves x <= 4.
  const base: LinearConstraint[] = rules.map(({ operator, left, right }) => {
    const isConstant = typeof right !== 'number'
    return {
      operator,
      coefficients: slopes[left]!.map((slope, index) => slope - (isConstant ? 0 : slopes[right]![index]!)),
      limit: (isConstant ? right.constant : constants[right]!) - constants[left]!,
    }
  })
  const one = (variable: number) => start.map((_, index) => (index === variable ? 1 : 0))
  // Both limits are needed, since `nonNegative` may be off for the problem as a whole.
  for (const variable of binary) {
    base.push({ operator: '<=', coefficients: one(variable), limit: 1 })
    base.push({ operator: '>=', coefficients: one(variable), limit: 0 })
  }
  // A wanted value becomes one more equation. The costs are then all 0, so any values that meet
  // the constraints will do.
  if (typeof objective === 'object') {
    base.push({ operator: '=', coefficients: slopes[0]!, limit: objective.value - constants[0]! })
  }
  const sign = objective === 'max' ? -1 : objective === 'min' ? 1 : 0
  const costs = slopes[0]!.map((slope) => sign * slope)
  const discrete = [...whole, ...binary]

  let best: { readonly values: readonly number[]; readonly cost: number } | undefined
  // Each entry holds the extra limits of one branch. The last one added is taken first, so the
  // search goes deep and soon has a solution to compare others with.
  const open: LinearConstraint[][] = [[]]
  for (let count = 0; open.length; count++) {
    if (count > MOST_CALCULATIONS) throw new Error('The search takes too long')
    const extra = open.pop()!
    const outcome = solveLinearProgram({
      costs,
      constraints: [...base, ...extra],
      nonNegative: start.map(() => nonNegative),
    })
    if (outcome.status === 'unbounded') throw new Error(UNBOUNDED)
    // Further limits can only raise the cost, so a branch that is already no better than the best
    // solution needn't be split.
    if (outcome.status !== 'solved' || (best && outcome.cost >= best.cost - 1e-9 * Math.abs(best.cost))) continue
    const broken = discrete.find((variable) => {
      const value = outcome.values[variable]!
      return Math.abs(value - Math.round(value)) > 1e-7
    })
    if (broken === undefined) {
      // The values are within 1e-7 of whole numbers here; rounding takes away what the calculation
      // left.
      const values = outcome.values.map((value, index) => (discrete.includes(index) ? Math.round(value) : value))
      best = { values, cost: outcome.cost }
      if (sign === 0) break
    } else {
      // A value of 1.5 splits into at most 1 and at least 2. No whole number lies between, so no
      // solution is lost, and the present one is excluded from both.
      const floor = Math.floor(outcome.values[broken]!)
      open.push([...extra, { operator: '>=', coefficients: one(broken), limit: floor + 1 }])
      open.push([...extra, { operator: '<=', coefficients: one(broken), limit: floor }])
    }
    yield Math.min(0.95, count / 1000)
  }
  if (!best) throw new Error(INFEASIBLE)
  return best.values.map(rounded)
}

/** Searches along the slopes of objective and broken rules, from several starts. */
function* solveCurved(problem: SolverProblem): Search<readonly number[]> {
  const { start, whole, binary } = problem
  const discrete = new Set([...whole, ...binary])
  // `clip` reads these limits on each call, so the changes made to them below take effect at once.
  const limits = boundsOf(problem)
  const clip = (values: readonly number[]) =>
    values.map((value, index) => Math.min(Math.max(value, limits[index]!.low), limits[index]!.high))
  let count = 0
  // Infinity for results that are no numbers makes `descend` refuse such a step.
  const measure = (values: readonly number[], weight: number): number => {
    count++
    const results = problem.evaluate(values)
    if (!results) return Infinity
    return costOf(problem, results) + weight * violation(problem, results)
  }

  // At least 1, so that the other starts differ from the first one even when all variables are 0.
  // The part with `index / 7` also moves equal variables apart.
  const size = Math.max(1, ...start.map(Math.abs))
  const starts = [
    start,
    ...[0.5, -1, 3, 10].map((scale) => start.map((value, index) => value + scale * size * (1 + index / 7))),
  ]
  let best: { values: readonly number[]; cost: number } | undefined
  for (const [round, first] of starts.entries()) {
    let values: readonly number[] = clip(first)
    // A heavy penalty from the beginning would make the descent creep along the edge of the rules.
    // Each round starts where the lighter one ended and presses closer to them.
    for (let weight = 1; weight <= 1e10; weight *= 10) {
      values = yield* descend((one) => measure(one, weight), values, clip, (round + 0.5) / starts.length)
      if (count > MOST_CALCULATIONS) break
    }
    for (const variable of discrete) {
      // Fixes one whole number after the other, and lets the rest follow.
      const free = values[variable]!
      let choice: { values: readonly number[]; cost: number } | undefined
      // The set leaves one candidate when the value is whole already. `hold` puts the fixed value
      // back after each clipping, while the other variables may still move.
      for (const fixed of new Set([Math.floor(free), Math.ceil(free)])) {
        const hold = (list: readonly number[]) => clip(list).map((value, index) => (index === variable ? fixed : value))
        const next = yield* descend((one) => measure(one, 1e8), hold(values), hold, (round + 0.9) / starts.length)
        const cost = measure(next, 1e8)
        if (!choice || cost < choice.cost) choice = { values: next, cost }
      }
      values = choice!.values
      // With both limits equal the variable stays put while the following ones are chosen.
      limits[variable] = { low: values[variable]!, high: values[variable]! }
    }
    // The next start must have its whole numbers free again.
    for (const variable of discrete) limits[variable] = boundsOf(problem)[variable]!
    const results = problem.evaluate(values)
    // The violation is a sum of squares, so for a size of 1 the limit of 2e-10 allows a gap of
    // about 0.000014.
    if (results && violation(problem, results) <= 1e-10 * (1 + size * size)) {
      const cost = costOf(problem, results)
      if (!best || cost < best.cost - 1e-9 * Math.abs(best.cost)) best = { values, cost }
    }
    if (count > MOST_CALCULATIONS) break
  }
  if (!best) throw new Error(INFEASIBLE)
  // A descent that has run this far is taken as one without an end.
  if (best.values.some((value) => Math.abs(value) > 1e12)) throw new Error(UNBOUNDED)
  // The cost is the squared distance here. For a wanted value of 100 the limit is about 1e-6, so
  // the objective may be off by about 0.001.
  if (typeof problem.objective === 'object' && best.cost > 1e-10 * (1 + problem.objective.value ** 2)) {
    throw new Error('No values were found for which the objective has this value')
  }
  return best.values.map(rounded)
}

/**
 * Lower is better for every kind of objective, so a maximum is negated and a wanted value becomes
 * the squared distance from it.
 */
function costOf({ objective }: SolverProblem, [value = 0]: readonly number[]): number {
  if (typeof objective === 'object') return (value - objective.value) ** 2
  return objective === 'max' ? -value : value
}

function violation({ rules }: SolverProblem, results: readonly number[]): number {
  let sum = 0
  for (const { operator, left, right } of rules) {
    // A result of 7 that may be 5 at most has a gap of 2 and adds 4; a result of 3 adds nothing.
    // Squares let the penalty set in smoothly, which the slopes in `descend` rely on.
    const gap = results[left]! - (typeof right === 'number' ? results[right]! : right.constant)
    if (operator === '=' || (operator === '<=' ? gap > 0 : gap < 0)) sum += gap * gap
  }
  return sum
}

/**
 * Makes new objects on each call, so `solveCurved` can replace entries and later fetch the
 * original ones.
 */
const boundsOf = ({ start, nonNegative, binary }: SolverProblem) =>
  start.map((_, index) => ({
    low: nonNegative || binary.has(index) ? 0 : -Infinity,
    high: binary.has(index) ? 1 : Infinity,
  }))

/** Goes down the slope of a function until it gets no lower, with a picture of its curves from the steps before. */
function* descend(
  measure: (values: readonly number[]) => number,
  start: readonly number[],
  clip: (values: readonly number[]) => readonly number[],
  progress: number,
): Search<readonly number[]> {
  const length = start.length
  const identity = (): number[][] => start.map((_, row) => start.map((__, column) => Number(row === column)))
  let values = clip(start)
  let cost = measure(values)
  // Estimates the inverse of the second derivatives, as in the BFGS method. As the identity it
  // makes the first step follow the plain slope.
  let curve = identity()
  const slopeAt = (at: readonly number[]) =>
    at.map((value, index) => {
      // Measures a little on both sides, with a step that grows with the value so that it isn't
      // lost in rounding. This costs two calculations for each variable.
      const step = 1e-6 * Math.max(1, Math.abs(value))
      const moved = (amount: number) => measure(at.map((one, place) => (place === index ? one + amount : one)))
      const [up, down] = [moved(step), moved(-step)]
      const slope = (up - down) / (2 * step)
      return Number.isFinite(slope) ? slope : 0
    })
  let slope = slopeAt(values)
  for (let round = 0; round < 200; round++) {
    yield progress
    let direction = curve.map((row) => -row.reduce((sum, value, index) => sum + value * slope[index]!, 0))
    // A direction that doesn't lead down means that the estimate is of no use; it starts anew with
    // the plain slope.
    if (dot(direction, slope) >= 0) {
      curve = identity()
      direction = slope.map((value) => -value)
    }
    let step = 1
    let next = values
    let nextCost = cost
    // Tries the full step first and halves it until the cost falls. Clipping each tried point
    // keeps limits and fixed values, whatever the direction says.
    for (let half = 0; half < 50; half++, step /= 2) {
      const tried = clip(values.map((value, index) => value + step * direction[index]!))
      const triedCost = measure(tried)
      if (triedCost < cost - 1e-12 * Math.abs(cost)) {
        next = tried
        nextCost = triedCost
        break
      }
    }
    // `next` is still the same array only if none of the steps was lower, so this is the end of
    // the descent.
    if (next === values) return values
    const nextSlope = slopeAt(next)
    const moved = next.map((value, index) => value - values[index]!)
    const turned = nextSlope.map((value, index) => value - slope[index]!)
    const product = dot(moved, turned)
    // Without a clearly positive product the update could turn the estimate so that it no longer
    // points downhill; the old one is kept then.
    if (product > 1e-12) {
      // Calculated before the loops, because they change `curve` in place.
      const through = curve.map((row) => dot(row, turned))
      const factor = 1 + dot(turned, through) / product
      for (let row = 0; row < length; row++) {
        for (let column = 0; column < length; column++) {
          curve[row]![column]! +=
            (factor * moved[row]! * moved[column]! - through[row]! * moved[column]! - moved[row]! * through[column]!) /
            product
        }
      }
    }
    ;[values, cost, slope] = [next, nextCost, nextSlope]
  }
  return values
}

const dot = (one: readonly number[], other: readonly number[]) =>
  one.reduce((sum, value, index) => sum + value * other[index]!, 0)

/** Without the last digits, which only the way of calculating makes. */
const rounded = (value: number): number => {
  // Ten digits turn 2.99999999997 into 3, and what is nearly 0 becomes exactly 0.
  const near = Number(value.toPrecision(10))
  return Math.abs(near) < 1e-10 ? 0 : near
}
