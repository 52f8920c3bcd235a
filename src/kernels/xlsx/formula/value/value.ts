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

/** A matrix whose values are alike but for `few`, which stand at `places`, counted row by row. */
export class SparseMatrix extends Matrix {
  constructor(
    rows: number,
    columns: number,
    readonly rest: Scalar,
    readonly places: readonly number[],
    readonly few: readonly Scalar[],
  ) {
    super(rows, columns)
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
    let [low, high] = [0, this.places.length]
    while (low < high) {
      const middle = (low + high) >>> 1
      if (this.places[middle]! < place) low = middle + 1
      else high = middle
    }
    return this.places[low] === place ? this.few[low]! : this.rest
  }

  override map(act: (value: Scalar) => Scalar): Matrix {
    return new SparseMatrix(this.rows, this.columns, act(this.rest), this.places, this.few.map(act))
  }
}

/** What a comparison makes of the values of a matrix: each is only compared when it's asked for. */
export class ComparedMatrix extends Matrix {
  constructor(
    private readonly source: Matrix,
    private readonly compare: (value: Scalar) => Scalar,
  ) {
    super(source.rows, source.columns)
  }

  protected override list(): readonly Scalar[] {
    return this.source.values.map(this.compare)
  }

  protected override worst(): Contents {
    return this.source.contents === 'errors' ? 'errors' : 'numbers'
  }

  override valueAt(place: number): Scalar {
    return this.compare(this.source.valueAt(place))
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
