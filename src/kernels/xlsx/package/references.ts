import { columnIndexToName } from '@/spreadsheet/session/model'
import { type Area, LAST_COLUMN, LAST_ROW } from '../store'

const AREA = /^\$?([A-Za-z]{1,3})\$?([1-9]\d{0,6})(?::\$?([A-Za-z]{1,3})\$?([1-9]\d{0,6}))?$/
const COLUMNS = /^\$?([A-Za-z]{1,3}):\$?([A-Za-z]{1,3})$/
const ROWS = /^\$?([1-9]\d{0,6}):\$?([1-9]\d{0,6})$/

/** "B2", "$A$1:C3", "A:C" or "1:3"; undefined for anything else and beyond the sheet. */
export function parseArea(text: string): Area | undefined {
  let match = AREA.exec(text)
  if (match) {
    const [, left, top, right = left, bottom = top] = match
    return areaOf(Number(top) - 1, column(left!), Number(bottom) - 1, column(right!))
  }
  match = COLUMNS.exec(text)
  if (match) return areaOf(0, column(match[1]!), LAST_ROW, column(match[2]!))
  match = ROWS.exec(text)
  if (match) return areaOf(Number(match[1]) - 1, 0, Number(match[2]) - 1, LAST_COLUMN)
  return undefined
}

/** Areas of a list that is separated by blanks; those that can't be read are left out. */
export function parseAreas(text: string): Area[] {
  return text
    .split(/\s+/)
    .map(parseArea)
    .filter((area) => area !== undefined)
}

function areaOf(oneRow: number, oneColumn: number, otherRow: number, otherColumn: number): Area | undefined {
  const top = Math.min(oneRow, otherRow)
  const left = Math.min(oneColumn, otherColumn)
  const bottom = Math.max(oneRow, otherRow)
  const right = Math.max(oneColumn, otherColumn)
  return bottom <= LAST_ROW && right <= LAST_COLUMN ? { top, left, bottom, right } : undefined
}

function column(letters: string): number {
  let number = 0
  for (let i = 0; i < letters.length; i++) number = number * 26 + (letters.charCodeAt(i) & 31)
  return number - 1
}

const names: string[] = []

/** Letters of a column; kept, since sheets ask for the same ones over and over. */
export function columnName(index: number): string {
  return (names[index] ??= columnIndexToName(index))
}

export function cellName(row: number, column: number): string {
  return columnName(column) + (row + 1)
}

/** "B2" or "A1:C3". */
export function areaName({ top, left, bottom, right }: Area): string {
  return top === bottom && left === right ? cellName(top, left) : `${cellName(top, left)}:${cellName(bottom, right)}`
}
