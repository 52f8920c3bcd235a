import type { CellError, Scalar, SheetArea } from '../../store'
import type { Evaluation } from './evaluation'

/** Values in rows and columns, row after row. */
export class Matrix {
  constructor(
    readonly rows: number,
    readonly columns: number,
    readonly values: readonly Scalar[],
  ) {}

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
