import { SPREADSHEET_ERROR_VALUES, type SpreadsheetErrorValue } from '@/spreadsheet/session/model'

/** A failed result. There is one object for each kind of failure, so `===` compares them. */
export class CellError {
  /** Numbers from 1, as pages hold them. */
  readonly code: number

  private constructor(readonly text: SpreadsheetErrorValue) {
    this.code = SPREADSHEET_ERROR_VALUES.indexOf(text) + 1
  }

  toString(): string {
    return this.text
  }

  private static readonly all = SPREADSHEET_ERROR_VALUES.map((text) => new CellError(text))
  private static readonly byText = new Map<string, CellError>(CellError.all.map((error) => [error.text, error]))

  /** Undefined when the text is no error. */
  static of(text: SpreadsheetErrorValue): CellError
  static of(text: string): CellError | undefined
  static of(text: string): CellError | undefined {
    return CellError.byText.get(text)
  }

  static fromCode(code: number): CellError {
    return CellError.all[code - 1]!
  }
}

/** The value of a cell; null when it is empty. */
export type Scalar = number | string | boolean | CellError | null
