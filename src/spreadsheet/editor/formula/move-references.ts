import {
  columnIndexToName,
  type FollowCells,
  formatCellAddress,
  parseRangeAddress,
  sheetPrefixText,
  type SheetRange,
} from '../../session'
import { type ReferenceCorner, referenceCorners, splitReference, tokenizeFormula } from './tokens'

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
    const corners = referenceCorners(text.slice(mark))
    return [text.slice(0, mark), ...corners.flatMap((corner, index) => [index ? ':' : '', movableCorner(corner)])]
  })
}

function movableCorner(corner: ReferenceCorner) {
  return (rows: number, columns: number) => {
    const column = corner.column === undefined ? undefined : corner.column + (corner.fixedColumn ? 0 : columns)
    const row = corner.row === undefined ? undefined : corner.row + (corner.fixedRow ? 0 : rows)
    return (column ?? 0) < 0 || (row ?? 0) < 0 ? '#REF!' : cornerText(corner, column, row)
  }
}

const cornerText = ({ fixedColumn, fixedRow }: ReferenceCorner, column?: number, row?: number) =>
  (column === undefined ? '' : fixedColumn + columnIndexToName(column)) +
  (row === undefined ? '' : fixedRow + String(row + 1))

/**
 * How many rows down a cell went because the rows around it were sorted. What its formula says of them goes along, as it does
 * with formulas that stood there before.
 */
export function sortedBy(follow: FollowCells, cell: SheetRange): number {
  const [beside, within] = [false, true].map((isSorted) => follow(cell, { isSorted }))
  return beside && within ? parseRangeAddress(within.range).start.row - parseRangeAddress(beside.range).start.row : 0
}

/**
 * Whether a formula whose row went so many rows down reads that row or one beside it in the list, and not the whole list or
 * what stands elsewhere, which hasn't moved.
 */
export function isAmongSorted(follow: FollowCells, { sheetId, range }: SheetRange, rows: number): boolean {
  const { start, end } = parseRangeAddress(range)
  const [first, last] = [start, end].map((cell) => sortedBy(follow, { sheetId, range: formatCellAddress(cell) }))
  return start.row === end.row ? first !== 0 : first === rows || last === rows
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
  {
    from,
    to,
    sheets,
    rows = 0,
  }: {
    readonly from: string
    readonly to: string
    readonly sheets: readonly { readonly id: string; readonly name: string }[]
    /** As `sortedBy` gives it. */
    readonly rows?: number
  },
): FollowedFormula {
  const changes: TextChange[] = []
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
    const moved = place && withCorners(text.slice(written.length), place.range)
    const by = rows !== 0 && sheetId === from && isAmongSorted(follow, { sheetId, range }, rows) ? rows : 0
    const next = prefix + (moved ? moveFormulaText(`=${moved}`, by, 0).slice(1) : '#REF!')
    if (next !== text) changes.push({ start, end, text: next })
  }
  return withChanges(formula, changes)
}

/** The same once sheets or tables have got other names; nothing when none has. */
export function followNames(before: NamedSheets, now: NamedSheets): ((formula: string) => FollowedFormula) | undefined {
  const tablesOf = ({ worksheets }: NamedSheets) => worksheets.flatMap(({ tables }) => tables)
  const [sheets, tables] = [renamed(before.worksheets, now.worksheets), renamed(tablesOf(before), tablesOf(now))]
  if (sheets.size + tables.size === 0) return undefined
  return (formula) => {
    const changes: TextChange[] = []
    const tokens = formula.startsWith('=') ? tokenizeFormula(formula) : []
    tokens.forEach(({ kind, text, start, end }, index) => {
      if (kind === 'name' && tokens[index + 1]?.text === '[') {
        const name = tables.get(text.toLowerCase())
        if (name !== undefined) changes.push({ start, end, text: name })
      }
      const { sheet } = kind === 'reference' ? splitReference(text) : {}
      const name = sheet === undefined ? undefined : sheets.get(sheet.toLowerCase())
      if (name === undefined) return
      changes.push({ start, end: start + text.lastIndexOf('!') + 1, text: sheetPrefixText(name) })
    })
    return withChanges(formula, changes)
  }
}

interface Named {
  readonly id: string
  readonly name: string
}

interface NamedSheets {
  readonly worksheets: readonly (Named & { readonly tables: readonly Named[] })[]
}

/** The new names by the old ones, in small letters. */
function renamed(before: readonly Named[], now: readonly Named[]): ReadonlyMap<string, string> {
  const names = new Map(now.map(({ id, name }) => [id, name]))
  return new Map(
    before.flatMap(({ id, name }) => {
      const next = names.get(id)
      return next === undefined || next === name ? [] : [[name.toLowerCase(), next]]
    }),
  )
}

interface TextChange {
  readonly start: number
  readonly end: number
  readonly text: string
}

function withChanges(formula: string, changes: readonly TextChange[]): FollowedFormula {
  return {
    text: changes.reduceRight((text, one) => text.slice(0, one.start) + one.text + text.slice(one.end), formula),
    at: (place) =>
      changes.reduce((moved, one) => {
        if (place <= one.start) return moved
        const grown = one.text.length - (one.end - one.start)
        return place >= one.end ? moved + grown : moved + Math.min(0, one.start + one.text.length - place)
      }, place),
  }
}

/** The corners of a reference moved to those of a range; each keeps its "$" and its side. */
export function withCorners(reference: string, range: string): string {
  const [before, after] = [referenceCorners(reference), referenceCorners(range)]
  const moved = (axis: 'row' | 'column', at?: number) => {
    const [from, to] = [before, after].map((corners) => corners.map((corner) => corner[axis] ?? 0))
    return at === undefined ? undefined : at === Math.min(...from!) ? Math.min(...to!) : Math.max(...to!)
  }
  return before.map((corner) => cornerText(corner, moved('column', corner.column), moved('row', corner.row))).join(':')
}
