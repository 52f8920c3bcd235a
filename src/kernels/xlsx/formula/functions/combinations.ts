/*
 * Works out factorials, binomial coefficients, divisors and multiples for worksheet formulas.
 * Fractions are cut off before the arithmetic, and input outside a function's domain ends in
 * NUMBER_ERROR, mostly thrown from deep inside. The table reuses `factorial` and `combinations`
 * for permutations and multinomials, while functions over lists gather their numbers with
 * `wholeNumbers` and then fold them into one.
 */
import { type Evaluation, finite, NUMBER_ERROR, type Value } from '../value'
import { type FunctionTable, inCell, plain } from './definition'

export function factorial(value: number): number {
  const whole = Math.trunc(value)
  // 170! is the largest factorial that a double can hold; 171! would be Infinity.
  if (whole < 0 || whole > 170) throw NUMBER_ERROR
  let result = 1
  for (let factor = 2; factor <= whole; factor++) result *= factor
  return result
}

function doubleFactorial(value: number): number {
  if (value < -1) throw NUMBER_ERROR
  let result = 1
  // 7 gives 7 * 5 * 3 = 105; -1, 0 and 1 skip the loop and give 1.
  for (let factor = Math.trunc(value); factor > 1; factor -= 2) result *= factor
  if (!Number.isFinite(result)) throw NUMBER_ERROR
  return result
}

export function combinations(count: number, chosen: number): number {
  const [n, k] = [Math.trunc(count), Math.trunc(chosen)]
  if (n < 0 || k < 0 || k > n) throw NUMBER_ERROR
  let result = 1
  // After step i the result is itself a binomial coefficient, so dividing leaves no fraction while
  // the products are exact: 5 over 2 goes 4 / 1 = 4, then 4 * 5 / 2 = 10.
  for (let i = 1; i <= Math.min(k, n - k); i++) result = (result * (n - Math.min(k, n - k) + i)) / i
  return Math.round(result) < 2 ** 53 ? Math.round(result) : result
}

function wholeNumbers(e: Evaluation, values: readonly Value[]): number[] {
  const numbers: number[] = []
  e.numbers(values, (value) => {
    // Tested before the fraction is cut off, so -0.5 fails here although `factorial` takes it as
    // 0.
    if (value < 0) throw NUMBER_ERROR
    numbers.push(Math.trunc(value))
  })
  return numbers
}

function greatestDivisor(a: number, b: number): number {
  let [one, other] = [a, b]
  while (other) [one, other] = [other, one % other]
  return one
}

/**
 * COMBINA answers 0 and 0 itself, since `combinations(-1, 0)` would throw.
 */
export const COMBINATIONS: FunctionTable = {
  FACT: plain('n', factorial),
  FACTDOUBLE: plain('n', doubleFactorial),
  COMBIN: plain('nn', combinations),
  COMBINA: plain('nn', (count: number, chosen: number) =>
    Math.trunc(count) === 0 && Math.trunc(chosen) === 0
      ? 1
      : combinations(Math.trunc(count) + Math.trunc(chosen) - 1, chosen),
  ),
  PERMUT: plain('nn', (count: number, chosen: number) => combinations(count, chosen) * factorial(chosen)),
  PERMUTATIONA: plain('nn', (count: number, chosen: number) =>
    count < 0 || chosen < 0 ? NUMBER_ERROR : finite(Math.trunc(count) ** Math.trunc(chosen)),
  ),
  MULTINOMIAL: inCell('r||r', (e, ...values: Value[]) => {
    const numbers = wholeNumbers(e, values)
    const total = numbers.reduce((sum, value) => sum + value, 0)
    // 2, 3 and 4 give 9! / 2! / 3! / 4! = 1260.
    return Math.round(numbers.reduce((rest, value) => rest / factorial(value), factorial(total)))
  }),
  GCD: inCell('r||r', (e, ...values: Value[]) => wholeNumbers(e, values).reduce(greatestDivisor, 0)),
  LCM: inCell('r||r', (e, ...values: Value[]) =>
    wholeNumbers(e, values).reduce((one, other) => (other === 0 ? 0 : (one / greatestDivisor(one, other)) * other), 1),
  ),
}
