import {
  columnIndexToName,
  columnNameToIndex,
  type FollowCells,
  parseCellAddress,
  parseRangeAddress,
  sheetPrefixText,
} from '../../session'
import { splitReference, tokenizeFormula } from './tokens'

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

export interface FollowedFormula {
  readonly text: string
  /** Where a place of the text as it was is now. */
  at(place: number): number
}

/**
 * A formula that somebody is still typing, once cells have moved: its references stay with theirs, as those of entered
 * formulas do. Its own cell may have gone from one sheet to another.
 */
export function followFormula(
  formula: string,
  follow: FollowCells,
  { from, to, sheets }: { from: string; to: string; sheets: readonly { readonly id: string; readonly name: string }[] },
): FollowedFormula {
  const changes: { readonly start: number; readonly end: number; readonly text: string }[] = []
  for (const { kind, text, start, end } of formula.startsWith('=') ? tokenizeFormula(formula) : []) {
    if (kind !== 'reference') continue
    const { sheet, range } = splitReference(text)
    const sheetId =
      sheet === undefined ? from : sheets.find(({ name }) => name.toLowerCase() === sheet.toLowerCase())?.id
    if (sheetId === undefined) continue
    const place = follow({ sheetId, range })
    const written = text.slice(0, text.lastIndexOf('!') + 1)
    const isWhereItWas = place?.sheetId === sheetId && (written !== '' || from === to)
    const name = sheets.find(({ id }) => id === place?.sheetId)?.name
    const prefix = !place || isWhereItWas ? written : place.sheetId === to || !name ? '' : sheetPrefixText(name)
    const next = prefix + (place ? withCorners(text.slice(written.length), place.range) : '#REF!')
    if (next !== text) changes.push({ start, end, text: next })
  }
  const next = changes.reduceRight((text, one) => text.slice(0, one.start) + one.text + text.slice(one.end), formula)
  return {
    text: next,
    at: (place) =>
      changes.reduce((moved, one) => {
        if (place <= one.start) return moved
        const grown = one.text.length - (one.end - one.start)
        return place >= one.end ? moved + grown : moved + Math.min(0, one.start + one.text.length - place)
      }, place),
  }
}

/** The corners of a reference moved to those of a range; each keeps its "$" and its side. */
function withCorners(reference: string, range: string): string {
  const [before, after] = [parseRangeAddress(reference), parseRangeAddress(range)]
  return reference
    .split(':')
    .map((corner) => {
      const { row, column } = parseCellAddress(corner)
      const [, fixedColumn = '', , fixedRow = ''] = REFERENCE.exec(corner)!
      const nextRow = after[row === before.start.row ? 'start' : 'end'].row
      const nextColumn = after[column === before.start.column ? 'start' : 'end'].column
      return `${fixedColumn}${columnIndexToName(nextColumn)}${fixedRow}${nextRow + 1}`
    })
    .join(':')
}
