/** A search that pauses after each calculation; what it yields tells how far it has come, from 0 to 1. */
export type Search<Result> = Generator<number, Result, void>

const MOST_CALCULATIONS = 1000

/**
 * Finds an input for which `evaluate` gives the target. It follows the slope first; once two inputs lie on both sides of
 * the target, it halves the stretch between them. `evaluate` gives undefined where there is no number.
 */
export function* seekGoal(
  evaluate: (input: number) => number | undefined,
  start: number,
  target: number,
): Search<number> {
  const tolerance = 1e-9 * Math.max(Math.abs(target), 1e-3)
  let count = 0
  let best = { input: start, distance: Infinity }
  let below: { input: number; difference: number } | undefined
  let above: { input: number; difference: number } | undefined
  const measure = (input: number): number | undefined => {
    count++
    const value = evaluate(input)
    if (value === undefined || !Number.isFinite(value)) return undefined
    const difference = value - target
    if (Math.abs(difference) < best.distance) best = { input, distance: Math.abs(difference) }
    if (difference <= 0 && (!below || Math.abs(difference) < Math.abs(below.difference))) below = { input, difference }
    if (difference >= 0 && (!above || difference < above.difference)) above = { input, difference }
    return difference
  }
  const isDone = () => best.distance <= tolerance

  let [one, other] = [start, start === 0 ? 0.01 : start * 1.01]
  let [atOne, atOther] = [measure(one), measure(other)]
  for (let step = 0; step < 60 && !isDone(); step++) {
    if (atOne === undefined || atOther === undefined || atOne === atOther) break
    const next = other - (atOther * (other - one)) / (atOther - atOne)
    if (!Number.isFinite(next) || next === other) break
    ;[one, atOne] = [other, atOther]
    ;[other, atOther] = [next, measure(next)]
    yield count / MOST_CALCULATIONS
  }
  // Looks ever farther away on both sides for values beyond the target.
  for (let reach = Math.max(Math.abs(start), 1) / 64; !isDone() && !(below && above) && reach < 1e15; reach *= 1.5) {
    measure(start + reach)
    measure(start - reach)
    yield count / MOST_CALCULATIONS
  }
  while (!isDone() && below && above && count < MOST_CALCULATIONS) {
    const [low, high] = [below, above]
    const middle = (low.input + high.input) / 2
    if (middle === low.input || middle === high.input) break
    const difference = measure(middle)
    if (difference === undefined) break
    // Where the function turns back, the halves must still close in on the target.
    if (difference <= 0) below = { input: middle, difference }
    else above = { input: middle, difference }
    yield count / MOST_CALCULATIONS
  }
  // The shortest number that serves as well: 20 rather than 20.00000000000009.
  const found = best
  for (let digits = 1; isDone() && digits < 15; digits++) {
    const short = Number(found.input.toPrecision(digits))
    const difference = short === found.input ? undefined : measure(short)
    if (difference !== undefined && Math.abs(difference) <= tolerance) return short
  }
  // Results of long calculations may miss the target by their rounding.
  if (best.distance <= 1e-6 * Math.max(Math.abs(target), 1e-3)) return best.input
  throw new Error('No value was found for which the formula gives this result')
}
