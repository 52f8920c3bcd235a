import { CellError, type Scalar } from '../../store'
import type { BinaryOperator } from '../syntax/expression'
import { firstPlace } from '../functions/column-index'
import { ComparedMatrix, compareNumbers, type Evaluation, Matrix, repeated, SparseMatrix } from '../value'
import { combine, OPERATIONS } from './operators'

/**
 * Operations on long lists of cells, as in "(A1:A9000=A5)*(B1:B9000>2)*C1:C9000". Many formulas ask the same of the same
 * cells, and few places answer: what was found is kept, and what is nothing for certain isn't calculated.
 */

const LONG = 64
/** How many comparisons with other values take as long as learning where each value stands. */
const LOOKS = 4
const MOST_RESULTS = 8
const COMPARISONS: ReadonlySet<BinaryOperator> = new Set(['=', '<>', '<', '<=', '>', '>='])

interface Study {
  /** By operation and value. */
  readonly results: Map<string, Matrix>
  /** By the other matrix. */
  readonly products: WeakMap<Matrix, Matrix>
  comparisons: number
  values?: ValuePlaces
  /** The numbers that stand at some places, by these. */
  readonly numbers: WeakMap<readonly number[], NumbersAtPlaces>
}

interface NumbersAtPlaces {
  asked: number
  /** Rising; null when other values are among them. */
  inOrder?: Float64Array | null
}

const studyOf = (e: Evaluation, matrix: Matrix) =>
  e.aboutMatrix<Study>(matrix, () => ({
    results: new Map(),
    products: new WeakMap(),
    comparisons: 0,
    numbers: new WeakMap(),
  }))

export function operate(
  e: Evaluation,
  operator: BinaryOperator,
  one: Scalar | Matrix,
  other: Scalar | Matrix,
): Scalar | Matrix {
  const { coercion } = e
  const operation = OPERATIONS[operator]
  const act = (a: Scalar, b: Scalar) => operation(a, b, coercion)
  if (one instanceof Matrix) {
    if (!(other instanceof Matrix)) return withValue(e, one, operator, other, act)
    return (operator === '*' && productOf(e, one, other, act)) || combine(one, other, act)
  }
  if (!(other instanceof Matrix)) return act(one, other)
  return withValue(e, other, operator, one, (each, value) => act(value, each), 'of ')
}

/** What `act` makes of each value of a matrix and a single one. */
function withValue(
  e: Evaluation,
  matrix: Matrix,
  operator: BinaryOperator,
  value: Scalar,
  act: (each: Scalar, value: Scalar) => Scalar,
  side = '',
): Matrix {
  const actOn = (each: Scalar) => act(each, value)
  const isComparison = COMPARISONS.has(operator) && !(matrix instanceof SparseMatrix) && !(value instanceof CellError)
  const isEquality = isComparison && (operator === '=' || operator === '<>') && value !== null
  if (isEquality && isLong(matrix) && ++studyOf(e, matrix).comparisons <= LOOKS) {
    return new ComparedMatrix(matrix, actOn, false)
  }
  return mapped(e, matrix, `${side}${operator} ${typeof value} ${value}`, () => {
    if (!isComparison || !isLong(matrix)) return matrix.map(actOn)
    if (!isEquality) return new ComparedMatrix(matrix, actOn, operator !== '=' && operator !== '<>')
    const study = studyOf(e, matrix)
    study.values ??= new ValuePlaces(matrix, e)
    return study.values.compare(value, operator === '<>', act)
  })
}

const isLong = (matrix: Matrix) =>
  (matrix instanceof SparseMatrix ? matrix.places.length : matrix.rows * matrix.columns) >= LONG

/** What `act` makes of a matrix; `name` stands for all that this depends on. */
export function mapped(e: Evaluation, matrix: Matrix, name: string, act: () => Matrix): Matrix {
  if (!isLong(matrix)) return act()
  const { results } = studyOf(e, matrix)
  let result = results.get(name)
  if (!result) {
    result = act()
    if (results.size >= MOST_RESULTS) results.clear()
    results.set(name, result)
  }
  return result
}

/** A product of which most is nothing. Undefined when that isn't certain: a text or an error makes an error of nothing. */
function productOf(
  e: Evaluation,
  one: Matrix,
  other: Matrix,
  act: (one: Scalar, other: Scalar) => Scalar,
): Matrix | undefined {
  if (one.rows !== other.rows || one.columns !== other.columns) return undefined
  const isLeading = (matrix: Matrix, beside: Matrix): matrix is SparseMatrix =>
    matrix instanceof SparseMatrix && (matrix.rest === false || matrix.rest === 0) && beside.contents === 'numbers'
  const [first, second] = [isLeading(one, other) && one, isLeading(other, one) && other]
  const leading = first && second ? (first.places.length <= second.places.length ? first : second) : first || second
  if (!leading) return undefined
  const known = isLong(leading) ? studyOf(e, one).products : undefined
  let product = known?.get(other)
  if (product) return product
  const beside = leading === one ? other : one
  const find = () => {
    const places: number[] = []
    const few: Scalar[] = []
    for (const [index, place] of leading.places.entries()) {
      const own = leading.few[index]!
      const value = leading === one ? act(own, beside.valueAt(place)) : act(beside.valueAt(place), own)
      if (value === 0) continue
      places.push(place)
      few.push(value)
    }
    return { places, few }
  }
  const total = totalWithin(e, leading, beside, (a, b) => act(a, b))
  product = new SparseMatrix(one.rows, one.columns, 0, find, total)
  known?.set(other, product)
  return product
}

/**
 * The sum of what `act` makes of few equal values and of a comparison beside them, such as those of a group that are
 * above a bound: where many formulas ask, the numbers of the group stand in order. Nothing when they must be looked at.
 */
export function totalWithin(
  e: Evaluation,
  { places, few }: SparseMatrix,
  beside: Matrix,
  act: (one: Scalar, other: Scalar) => Scalar,
): number | undefined {
  if (!(beside instanceof ComparedMatrix) || !beside.hasBound || places.length < LONG) return undefined
  const { source, compare, yes, no } = beside
  const { numbers } = studyOf(e, source)
  let known = numbers.get(places)
  if (!known) numbers.set(places, (known = { asked: 0 }))
  if (++known.asked <= LOOKS) return undefined
  known.inOrder ??= numbersAt(source, places)
  const { inOrder } = known
  if (!inOrder || few.some((one) => one !== few[0])) return undefined
  const holds = (value: number) => compare(value) === true
  const holdsAbove = holds(inOrder.at(-1)!)
  const bound = firstPlace(inOrder, (value) => holds(value) === holdsAbove)
  const count = holdsAbove ? inOrder.length - bound : bound
  const [each, other] = [act(few[0]!, yes), act(few[0]!, no)]
  // Only whole numbers come to the same sum in any order.
  if (!Number.isInteger(each) || !Number.isInteger(other)) return undefined
  const total = Number(each) * count + Number(other) * (inOrder.length - count)
  return Number.isSafeInteger(total) ? total : undefined
}

function numbersAt(matrix: Matrix, places: readonly number[]): Float64Array | null {
  const values = new Float64Array(places.length)
  for (const [index, place] of places.entries()) {
    const value = matrix.valueAt(place)
    if (typeof value !== 'number') return null
    values[index] = value
  }
  return values.sort()
}

/** Where each value of a matrix stands. */
class ValuePlaces {
  private readonly places = new Map<Scalar, number[]>()
  /** Texts by what is the same for all that are equal. */
  private readonly texts = new Map<string, string[]>()
  /** Texts that only the language can compare. */
  private readonly others: string[] = []
  private readonly numbers: number[]
  /** Empty values and errors, which answer in their own way. */
  private readonly special: Scalar[] = []

  constructor(
    private readonly matrix: Matrix,
    private readonly e: Evaluation,
  ) {
    for (const [place, value] of matrix.values.entries()) {
      const known = this.places.get(value)
      if (known) known.push(place)
      else this.places.set(value, [place])
    }
    const numbers: number[] = []
    for (const value of this.places.keys()) {
      if (typeof value === 'number') numbers.push(value)
      else if (typeof value === 'string') {
        const folded = e.coercion.foldedText(value)
        const alike = folded === undefined ? this.others : this.texts.get(folded)
        if (alike) alike.push(value)
        else this.texts.set(folded!, [value])
      } else if (typeof value !== 'boolean') this.special.push(value)
    }
    this.numbers = numbers.sort((a, b) => a - b)
  }

  /** Whether the values equal another one, or with `isUnequal` whether they don't. `act` decides. */
  compare(wanted: Scalar, isUnequal: boolean, act: (one: Scalar, other: Scalar) => Scalar): Matrix {
    const found = this.candidates(wanted).flatMap((value) => {
      const result = act(value, wanted)
      return result === isUnequal ? [] : [{ result, places: this.places.get(value)! }]
    })
    const { rows, columns } = this.matrix
    const [only] = found
    if (only && found.length === 1) {
      return SparseMatrix.withFew(rows, columns, isUnequal, only.places, repeated(only.result, only.places.length))
    }
    const all = found.flatMap(({ result, places }) => places.map((place) => ({ place, result })))
    all.sort((a, b) => a.place - b.place)
    const [places, few] = [all.map(({ place }) => place), all.map(({ result }) => result)]
    return SparseMatrix.withFew(rows, columns, isUnequal, places, few)
  }

  /** The values that may equal another one, those that aren't among them can't. */
  private candidates(wanted: Scalar): readonly Scalar[] {
    if (typeof wanted === 'number') return [...this.special, ...this.numbersLike(wanted)]
    if (typeof wanted !== 'string') return this.places.has(wanted) ? [...this.special, wanted] : this.special
    const folded = this.e.coercion.foldedText(wanted)
    const texts = folded === undefined ? [...this.texts.values()].flat() : (this.texts.get(folded) ?? [])
    return [...this.special, ...this.others, ...texts]
  }

  private numbersLike(wanted: number): number[] {
    const { numbers } = this
    let [low, high] = [0, numbers.length]
    while (low < high) {
      const middle = (low + high) >>> 1
      if (compareNumbers(numbers[middle]!, wanted) < 0) low = middle + 1
      else high = middle
    }
    let end = low
    while (end < numbers.length && compareNumbers(numbers[end]!, wanted) === 0) end++
    return numbers.slice(low, end)
  }
}
