/** `coefficients` times the variables compared with `limit`. */
export interface LinearConstraint {
  readonly coefficients: readonly number[]
  readonly operator: '<=' | '>=' | '='
  readonly limit: number
}

export interface LinearProgram {
  /** What is to be as small as possible. */
  readonly costs: readonly number[]
  readonly constraints: readonly LinearConstraint[]
  /** Variables that may not be negative; others may be anything. */
  readonly nonNegative: readonly boolean[]
}

export type LinearOutcome =
  | { readonly status: 'solved'; readonly values: readonly number[]; readonly cost: number }
  | { readonly status: 'infeasible' | 'unbounded' }

const TINY = 1e-9

/** Solves a linear program by the simplex method in two phases. */
export function solveLinearProgram({ costs, constraints, nonNegative }: LinearProgram): LinearOutcome {
  // A free variable is the difference of two that aren't negative.
  const columns: { readonly variable: number; readonly sign: 1 | -1 }[] = []
  costs.forEach((_, variable) => {
    columns.push({ variable, sign: 1 })
    if (!nonNegative[variable]) columns.push({ variable, sign: -1 })
  })
  const rows = constraints.map(({ coefficients, operator, limit }) => {
    const isTurned = limit < 0
    const turned = operator === '<=' ? '>=' : operator === '>=' ? '<=' : '='
    return {
      coefficients: isTurned ? coefficients.map((value) => -value) : coefficients,
      operator: isTurned ? turned : operator,
      limit: Math.abs(limit),
    }
  })
  const slacks = rows.filter(({ operator }) => operator !== '=').length
  const helpers = rows.filter(({ operator }) => operator !== '<=').length
  const width = columns.length + slacks + helpers
  const table: Float64Array[] = []
  const basis: number[] = []
  let slack = columns.length
  let helper = columns.length + slacks
  for (const { coefficients, operator, limit } of rows) {
    const row = new Float64Array(width + 1)
    columns.forEach(({ variable, sign }, index) => (row[index] = sign * coefficients[variable]!))
    row[width] = limit
    if (operator !== '=') row[slack++] = operator === '<=' ? 1 : -1
    if (operator === '<=') basis.push(slack - 1)
    else {
      row[helper] = 1
      basis.push(helper++)
    }
    table.push(row)
  }

  const firstHelper = columns.length + slacks
  if (helpers) {
    const goal = new Float64Array(width + 1)
    for (let index = firstHelper; index < width; index++) goal[index] = 1
    reduce(goal, table, basis)
    if (!minimise(goal, table, basis, width)) return { status: 'infeasible' }
    const scale = Math.max(1, ...rows.map(({ limit }) => limit))
    if (-goal[width]! > 1e-7 * scale) return { status: 'infeasible' }
    // Helpers that are left stand at zero; they leave for any column that can take their place.
    basis.forEach((column, index) => {
      if (column < firstHelper) return
      const other = table[index]!.findIndex((value, place) => place < firstHelper && Math.abs(value) > TINY)
      if (other >= 0) pivot(undefined, table, basis, index, other)
    })
  }
  const goal = new Float64Array(width + 1)
  columns.forEach(({ variable, sign }, index) => (goal[index] = sign * costs[variable]!))
  reduce(goal, table, basis)
  if (!minimise(goal, table, basis, firstHelper)) return { status: 'unbounded' }
  const values = costs.map(() => 0)
  basis.forEach((column, index) => {
    const one = columns[column]
    if (one) values[one.variable]! += one.sign * table[index]![width]!
  })
  return { status: 'solved', values, cost: values.reduce((sum, value, index) => sum + value * costs[index]!, 0) }
}

/** Takes the variables of the basis out of the goal. */
function reduce(goal: Float64Array, table: readonly Float64Array[], basis: readonly number[]): void {
  basis.forEach((column, index) => {
    const factor = goal[column]!
    if (factor) table[index]!.forEach((value, place) => (goal[place]! -= factor * value))
  })
}

/** Answers false when the goal falls without end. Only the first `usable` columns may enter. */
function minimise(goal: Float64Array, table: Float64Array[], basis: number[], usable: number): boolean {
  const last = goal.length - 1
  for (let step = 0; ; step++) {
    let entering = -1
    // The steepest column is quick; the first one never runs in circles.
    for (let column = 0; column < usable; column++) {
      if (goal[column]! >= -TINY) continue
      if (entering < 0 || goal[column]! < goal[entering]!) entering = column
      if (step > 500) break
    }
    if (entering < 0) return true
    let leaving = -1
    let least = Infinity
    table.forEach((row, index) => {
      if (row[entering]! <= TINY) return
      const ratio = row[last]! / row[entering]!
      if (ratio < least - 1e-12 || (ratio <= least + 1e-12 && leaving >= 0 && basis[index]! < basis[leaving]!)) {
        least = Math.min(ratio, least)
        leaving = index
      }
    })
    if (leaving < 0) return false
    pivot(goal, table, basis, leaving, entering)
  }
}

function pivot(
  goal: Float64Array | undefined,
  table: Float64Array[],
  basis: number[],
  at: number,
  column: number,
): void {
  const row = table[at]!
  const factor = row[column]!
  row.forEach((value, place) => (row[place] = value / factor))
  for (const other of goal ? [...table, goal] : table) {
    const amount = other === row ? 0 : other[column]!
    if (amount) row.forEach((value, place) => (other[place]! -= amount * value))
  }
  basis[at] = column
}
