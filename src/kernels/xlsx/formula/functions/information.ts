/*
 * Answers questions about a value, a cell, a sheet or the workbook. Simple tests run through
 * `plain` and see only the value, while functions that need the evaluation run through `inCell`,
 * where a `Value` may still be a reference. Where a question is about a cell, the first area of
 * the reference and its top left cell count. What cannot be answered comes back as an error value,
 * not as an exception.
 */
import { CellError, type Scalar } from '../../store'
import { type Evaluation, isOneCell, Lambda, Matrix, NOT_AVAILABLE, Reference, type Value, VALUE_ERROR } from '../value'
import { type FunctionTable, inCell, plain } from './definition'

/** Errors in the order of their numbers. */
export const ERROR_TYPES: readonly string[] = [
  '#NULL!',
  '#DIV/0!',
  '#VALUE!',
  '#REF!',
  '#NAME?',
  '#NUM!',
  '#N/A',
  '#GETTING_DATA',
  '#SPILL!',
]

/**
 * The kind `x` has to let errors through as ordinary values, since ISERROR, ISERR and ISNA look at
 * them here.
 */
const test = (holds: (value: Scalar) => boolean) => plain('x', holds)

/**
 * Fractions are cut towards zero first, so -2.5 counts as -2 and is even. Comparing with 0 also
 * works for negative odd numbers, where the remainder is -1.
 */
const isEven = (value: number) => Math.trunc(value) % 2 === 0

function typeOf(e: Evaluation, value: Value): number {
  // This comes before the value is read, as `single` would hide that there were several cells. A
  // matrix gives 64 even with one value in it.
  if (value instanceof Matrix || (value instanceof Reference && !value.areas.every(isOneCell))) return 64
  if (value instanceof Lambda) return 128
  const one = e.single(value)
  if (one instanceof CellError) return 16
  // A blank cell is neither text nor boolean and so falls through to 1, the answer for numbers.
  return typeof one === 'string' ? 2 : typeof one === 'boolean' ? 4 : 1
}

function sheetNumber(e: Evaluation, value?: Value): Value {
  const { sheets } = e.workbook.content
  // A missing sheet has index -1, which becomes 0 and so turns into the error; index 2 gives sheet
  // number 3.
  const numberOf = (key: number | undefined) => sheets.findIndex((sheet) => sheet.key === key) + 1 || NOT_AVAILABLE
  if (value === undefined) return numberOf(e.sheet)
  if (value instanceof Reference) return numberOf(value.areas[0]?.sheet)
  const name = e.text(value).toLowerCase()
  return sheets.findIndex((sheet) => sheet.name.toLowerCase() === name) + 1 || NOT_AVAILABLE
}

function cellInformation(e: Evaluation, kind: string, reference?: Value): Value {
  const own = { sheet: e.sheet, top: e.row, left: e.column, bottom: e.row, right: e.column }
  // Without a reference the formula's own cell is described; a value that is not a reference
  // leaves no area.
  const area = reference === undefined ? own : reference instanceof Reference ? reference.areas[0] : undefined
  if (!area) return VALUE_ERROR
  // Read on demand, so that kinds such as `address` or `row` never ask for the cell's value.
  const value = () => e.cell(area.sheet, area.top, area.left)
  switch (kind.toLowerCase()) {
    case 'address': {
      // Letters have no zero, hence the -1 before the recursion: index 27 gives `column(0)`, "A",
      // followed by "B".
      const column = (index: number): string =>
        (index >= 26 ? column(Math.floor(index / 26) - 1) : '') + String.fromCharCode(65 + (index % 26))
      return `$${column(area.left)}$${area.top + 1}`
    }
    case 'col':
      return area.left + 1
    case 'row':
      return area.top + 1
    case 'contents':
      return value() ?? 0
    case 'type': {
      const one = value()
      // Errors and booleans share "v" with numbers.
      return one === null ? 'b' : typeof one === 'string' ? 'l' : 'v'
    }
    case 'filename':
      return `[Workbook]${e.workbook.sheet(area.sheet)?.name ?? ''}`
    case 'format':
      return 'G'
    case 'prefix':
      return typeof value() === 'string' ? "'" : ''
    case 'protect':
      return 1
    case 'color':
    case 'parentheses':
      return 0
    case 'width':
      return 8
    default:
      return VALUE_ERROR
  }
}

function information(e: Evaluation, kind: string): Value {
  switch (kind.toLowerCase()) {
    case 'numfile':
      return e.workbook.content.sheets.length
    case 'recalc':
      return e.workbook.content.calculation.mode === 'manual' ? 'Manual' : 'Automatic'
    case 'osversion':
    case 'release':
      return '16.0'
    case 'system':
      return 'pcdos'
    case 'directory':
      return ''
    case 'origin':
      return '$A:$A$1'
    default:
      return VALUE_ERROR
  }
}

/**
 * ISERR and ISNA compare by identity, so an #N/A must be the shared `NOT_AVAILABLE` object.
 * ERROR.TYPE counts from 1, giving 7 for #N/A, and 14 for an error that the list lacks.
 */
export const INFORMATION: FunctionTable = {
  ISBLANK: test((value) => value === null),
  ISERROR: test((value) => value instanceof CellError),
  ISERR: test((value) => value instanceof CellError && value !== NOT_AVAILABLE),
  ISNA: test((value) => value === NOT_AVAILABLE),
  ISNUMBER: test((value) => typeof value === 'number'),
  ISTEXT: test((value) => typeof value === 'string'),
  ISNONTEXT: test((value) => typeof value !== 'string'),
  ISLOGICAL: test((value) => typeof value === 'boolean'),
  ISEVEN: plain('n', isEven),
  ISODD: plain('n', (value: number) => !isEven(value)),
  ISREF: inCell('r', (_, value: Value) => value instanceof Reference),
  ISFORMULA: inCell('r', (e, value: Value) => {
    const area = value instanceof Reference ? value.areas[0] : undefined
    if (!area) return VALUE_ERROR
    // Formula number 0 means that the cell holds no formula, and a missing sheet is treated the
    // same way.
    return (e.workbook.sheet(area.sheet)?.cells.formula(area.top, area.left) ?? 0) !== 0
  }),
  NA: plain('', () => NOT_AVAILABLE),
  N: plain('v', (value: Scalar) => (typeof value === 'number' ? value : value === true ? 1 : 0)),
  TYPE: inCell('r', typeOf),
  'ERROR.TYPE': plain('x', (value: Scalar) =>
    value instanceof CellError ? ERROR_TYPES.indexOf(value.text) + 1 || 14 : NOT_AVAILABLE,
  ),
  SHEET: inCell('|r', sheetNumber, { asksPlace: true }),
  SHEETS: inCell('|r', (e, value?: Value) =>
    value instanceof Reference ? new Set(value.areas.map((area) => area.sheet)).size : e.workbook.content.sheets.length,
  ),
  CELL: inCell('s|r', cellInformation, { isVolatile: true, asksPlace: true }),
  INFO: inCell('s', information, { isVolatile: true }),
}
