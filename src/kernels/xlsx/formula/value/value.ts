import type { CellError, Scalar, SheetArea } from '../../store'
import type { Evaluation } from './evaluation'

/** What a matrix holds, at worst: numbers are all that calculates as such, with booleans and empty values. */
export type Contents = 'numbers' | 'texts' | 'errors'

const contentsOf = (value: Scalar): Contents =>
  typeof value === 'string' ? 'texts' : typeof value === 'object' && value !== null ? 'errors' : 'numbers'

export function repeated(value: Scalar, times: number): Scalar[] {
  const values: Scalar[] = []
  values.length = times
  return values.fill(value)
}

/** Values in rows and columns, row after row. */
export class Matrix {
  private known: Contents | undefined

  constructor(
    readonly rows: number,
    readonly columns: number,
    private all?: readonly Scalar[],
  ) {}

  get values(): readonly Scalar[] {
    return (this.all ??= this.list())
  }

  protected list(): readonly Scalar[] {
    return []
  }

  get contents(): Contents {
    return (this.known ??= this.worst())
  }

  protected worst(values = this.values): Contents {
    let worst: Contents = 'numbers'
    for (const value of values) {
      if (typeof value === 'number') continue
      const one = contentsOf(value)
      if (one === 'errors') return one
      if (one === 'texts') worst = one
    }
    return worst
  }

  /** The value at a place, counted row by row. */
  valueAt(place: number): Scalar {
    return this.values[place]!
  }

  map(act: (value: Scalar) => Scalar): Matrix {
    return new Matrix(this.rows, this.columns, this.values.map(act))
  }

  static of(rows: readonly (readonly Scalar[])[]): Matrix {
    return new Matrix(rows.length, rows[0]?.length ?? 0, rows.flat())
  }

  static fill(rows: number, columns: number, valueAt: (row: number, column: number) => Scalar): Matrix {
    const values: Scalar[] = []
    values.length = rows * columns
    for (let row = 0, index = 0; row < rows; row++) {
      for (let column = 0; column < columns; column++) values[index++] = valueAt(row, column)
    }
    return new Matrix(rows, columns, values)
  }

  at(row: number, column: number): Scalar {
    return this.values[row * this.columns + column]!
  }

  /** The value where the matrix meets a larger one: a single row or column counts for all of them. */
  spread(row: number, column: number): Scalar | undefined {
    const [ownRow, ownColumn] = [this.rows === 1 ? 0 : row, this.columns === 1 ? 0 : column]
    return ownRow < this.rows && ownColumn < this.columns ? this.at(ownRow, ownColumn) : undefined
  }
}

interface Few {
  /** Counted row by row, rising. */
  readonly places: readonly number[]
  readonly few: readonly Scalar[]
}

/** A matrix whose values are alike but for `few`, which stand at `places`. */
export class SparseMatrix extends Matrix {
  private entries: Few | undefined

  constructor(
    rows: number,
    columns: number,
    readonly rest: Scalar,
    private readonly find: () => Few,
    /** What all numbers come to, where that is known without them. */
    readonly total?: number,
  ) {
    super(rows, columns)
  }

  static withFew(rows: number, columns: number, rest: Scalar, places: readonly number[], few: readonly Scalar[]) {
    return new SparseMatrix(rows, columns, rest, () => ({ places, few }))
  }

  get places(): readonly number[] {
    return (this.entries ??= this.find()).places
  }

  get few(): readonly Scalar[] {
    return (this.entries ??= this.find()).few
  }

  protected override list(): readonly Scalar[] {
    const { rest, places, few } = this
    const values = repeated(rest, this.rows * this.columns)
    for (let index = 0; index < places.length; index++) values[places[index]!] = few[index]!
    return values
  }

  protected override worst(): Contents {
    return super.worst([this.rest, ...this.few])
  }

  override valueAt(place: number): Scalar {
    const { places } = this
    let [low, high] = [0, places.length]
    while (low < high) {
      const middle = (low + high) >>> 1
      if (places[middle]! < place) low = middle + 1
      else high = middle
    }
    return places[low] === place ? this.few[low]! : this.rest
  }

  override map(act: (value: Scalar) => Scalar): Matrix {
    return SparseMatrix.withFew(this.rows, this.columns, act(this.rest), this.places, this.few.map(act))
  }
}

/** What a comparison makes of the values of a matrix: each is only compared when it's asked for. */
export class ComparedMatrix extends Matrix {
  constructor(
    readonly source: Matrix,
    /** Gives a boolean, or an error for an error. */
    readonly compare: (value: Scalar) => Scalar,
    /** Whether it holds for all numbers above some bound, or for all below it. */
    readonly hasBound: boolean,
    /** What stands where the comparison holds, and where it doesn't. */
    readonly yes: Scalar = true,
    readonly no: Scalar = false,
  ) {
    super(source.rows, source.columns)
  }

  private shown(value: Scalar): Scalar {
    const result = this.compare(value)
    return result === true ? this.yes : result === false ? this.no : result
  }

  protected override list(): readonly Scalar[] {
    return this.source.values.map((value) => this.shown(value))
  }

  protected override worst(): Contents {
    return this.source.contents === 'errors' ? 'errors' : super.worst([this.yes, this.no])
  }

  override valueAt(place: number): Scalar {
    return this.shown(this.source.valueAt(place))
  }

  override map(act: (value: Scalar) => Scalar): Matrix {
    const { source, compare, hasBound, yes, no } = this
    if (source.contents === 'errors') return super.map(act)
    return new ComparedMatrix(source, compare, hasBound, act(yes), act(no))
  }
}

/** Cells, not yet read. Several areas come from unions and spans of sheets. */
export class Reference {
  constructor(readonly areas: readonly SheetArea[]) {}
}

/** A function that a formula made. */
export class Lambda {
  constructor(
    readonly parameters: number,
    readonly call: (e: Evaluation, values: readonly Value[]) => Value,
  ) {}
}

export type Value = Scalar | Matrix | Reference | Lambda

export type Failure = CellError
