import { columnIndexToName, columnNameToIndex } from '../../session'
import { tokenizeFormula } from './tokens'

/** A formula as it reads so many rows below and columns to the right: what "$" doesn't fix moves along. */
export function moveFormulaText(formula: string, rows: number, columns: number): string {
  if (!rows && !columns) return formula
  const moved = tokenizeFormula(formula).map(({ kind, text }) => {
    if (kind !== 'reference') return text
    const mark = text.lastIndexOf('!') + 1
    return text.slice(0, mark) + text.slice(mark).split(':').map(moveCell).join(':')
  })
  return `=${moved.join('')}`

  function moveCell(cell: string): string {
    const [, fixedColumn = '', name = '', fixedRow = '', digits = ''] = /^(\$?)([A-Za-z]+)(\$?)(\d+)$/.exec(cell)!
    const column = columnNameToIndex(name) + (fixedColumn ? 0 : columns)
    const row = Number(digits) + (fixedRow ? 0 : rows)
    return column < 0 || row < 1 ? '#REF!' : `${fixedColumn}${columnIndexToName(column)}${fixedRow}${row}`
  }
}
