import { columnIndexToName, columnNameToIndex } from '../../session'
import { tokenizeFormula } from './tokens'

const REFERENCE = /^(\$?)([A-Za-z]+)(\$?)(\d+)$/

/** A formula as it reads so many rows below and columns to the right: what "$" doesn't fix moves along. */
export const moveFormulaText = (formula: string, rows: number, columns: number): string =>
  movableFormula(formula)(rows, columns)

/** The same for many cells. */
export function movableFormula(formula: string): (rows: number, columns: number) => string {
  let parts: ReturnType<typeof partsOf> | undefined
  return (rows, columns) => {
    if (!rows && !columns) return formula
    parts ??= partsOf(formula)
    return parts.reduce<string>((text, part) => text + (typeof part === 'string' ? part : part(rows, columns)), '=')
  }
}

/** Texts that stay and, between them, corners that move. */
function partsOf(formula: string): (string | ((rows: number, columns: number) => string))[] {
  return tokenizeFormula(formula).flatMap(({ kind, text }) => {
    if (kind !== 'reference') return text
    const mark = text.lastIndexOf('!') + 1
    const corners = text.slice(mark).split(':')
    return [text.slice(0, mark), ...corners.flatMap((corner, index) => [index ? ':' : '', movableCell(corner)])]
  })
}

function movableCell(cell: string) {
  const [, fixedColumn = '', name = '', fixedRow = '', digits = ''] = REFERENCE.exec(cell)!
  const [left, top] = [columnNameToIndex(name), Number(digits)]
  return (rows: number, columns: number) => {
    const column = left + (fixedColumn ? 0 : columns)
    const row = top + (fixedRow ? 0 : rows)
    return column < 0 || row < 1 ? '#REF!' : `${fixedColumn}${columnIndexToName(column)}${fixedRow}${row}`
  }
}
