import { type CellRange, columnNameToIndex, parseRangeAddress, rangeOf } from '../../session'

/*
 * The text of a formula while somebody types it. A text is a formula when it begins with "=". Positions count from the
 * beginning of the whole text; a caret's position is that of the character after it.
 */

export type FormulaTokenKind =
  | 'string'
  | 'reference'
  | 'name'
  | 'number'
  | 'open'
  | 'close'
  | 'comma'
  | 'space'
  | 'operator'
  | 'other'

export interface FormulaToken {
  readonly kind: FormulaTokenKind
  readonly start: number
  readonly end: number
  readonly text: string
}

const CELL = String.raw`\$?[A-Za-z]{1,3}\$?[1-9]\d{0,6}`
const COLUMNS = String.raw`\$?[A-Za-z]{1,3}:\$?[A-Za-z]{1,3}`
const ROWS = String.raw`\$?[1-9]\d{0,6}:\$?[1-9]\d{0,6}`
/** One sheet, or several as in Jan:Mar!A1. */
const SHEET = String.raw`(?:'(?:[^']|'')+'|[\p{L}\p{N}_.]+(?::[\p{L}\p{N}_.]+)?)!`

/** The first that matches at a place is the token there. */
const TOKENS: readonly (readonly [FormulaTokenKind, RegExp])[] = [
  ['string', /"(?:[^"]|"")*"?/y],
  [
    'reference',
    new RegExp(String.raw`(?:${SHEET})?(?:${CELL}(?::${CELL})?|${COLUMNS}|${ROWS})(?![\p{L}\p{N}_.(])`, 'uy'),
  ],
  ['name', /[\p{L}_][\p{L}\p{N}_.]*/uy],
  ['number', /\d+(?:\.\d*)?(?:[eE][+-]?\d+)?/y],
  ['open', /\(/y],
  ['close', /\)/y],
  ['comma', /[,;]/y],
  ['space', /\s/y],
  ['operator', /[-+*/^&=<>:%{}]/y],
  ['other', /[^]/y],
]

const COMMA_NUMBER = /\d+(?:,\d*)?(?:[eE][+-]?\d+)?/y

/** All characters after the leading "=". `decimal` is what parts the decimals of numbers. */
export function tokenizeFormula(text: string, decimal = '.'): FormulaToken[] {
  const tokens: FormulaToken[] = []
  let start = text.startsWith('=') ? 1 : 0
  while (start < text.length) {
    for (const [kind, usual] of TOKENS) {
      const pattern = kind === 'number' && decimal === ',' ? COMMA_NUMBER : usual
      pattern.lastIndex = start
      const match = pattern.exec(text)
      if (!match?.[0]) continue
      const end = start + match[0].length
      tokens.push({ kind, start, end, text: match[0] })
      start = end
      break
    }
  }
  return tokens
}

const isInsideString = (before: string) => (before.split('"').length - 1) % 2 === 1

export interface FunctionQuery {
  /** What was typed of the name, in upper case. */
  readonly query: string
  readonly start: number
}

/** The function name that is being typed. */
export function functionQueryAtCaret(text: string, caret: number): FunctionQuery | undefined {
  if (!text.startsWith('=') || caret < 1) return undefined
  if (caret === 1) return { query: '', start: 1 }
  const before = text.slice(0, caret)
  const after = text.slice(caret)
  // Brackets hold names of columns.
  if (isInsideString(before) || before.lastIndexOf('[') > before.lastIndexOf(']')) return undefined
  const candidate = /(?:^=|[^\p{L}\p{N}_.$!:'"])([A-Za-z][A-Za-z0-9.]*)$/u.exec(before)?.[1]
  if (!candidate || /^[\p{L}\p{N}_.]/u.test(after)) return undefined
  if (/^[A-Za-z]{1,3}\d+$/.test(candidate) && !/^\s*\(/.test(after)) return undefined
  return { query: candidate.toUpperCase(), start: caret - candidate.length }
}

export interface ArgumentPosition {
  readonly name: string
  /** Counted from 0. */
  readonly argument: number
}

/** The call in which the caret stands. */
export function formulaArgumentTip(text: string, caret: number): ArgumentPosition | undefined {
  if (!text.startsWith('=')) return undefined
  const calls: { name?: string; argument: number }[] = []
  let previous: FormulaToken | undefined
  for (const token of tokenizeFormula(text.slice(0, caret))) {
    if (token.kind === 'space') continue
    if (token.kind === 'open') {
      calls.push({ argument: 0, ...(previous?.kind === 'name' ? { name: previous.text.toUpperCase() } : {}) })
    } else if (token.kind === 'close') calls.pop()
    else if (token.kind === 'comma' && calls.length) calls.at(-1)!.argument++
    previous = token
  }
  const call = calls.findLast(({ name }) => name !== undefined)
  return call && { name: call.name!, argument: call.argument }
}

/** How many colours tell references apart; the style sheet has them by number. */
export const REFERENCE_COLORS = 7

export interface ColoredReference {
  readonly start: number
  readonly end: number
  readonly text: string
  /** The sheet that it names. */
  readonly sheet?: string
  /** Without "$", in upper case. */
  readonly range: string
  /** From 0 to below `REFERENCE_COLORS`; equal references have the same. */
  readonly color: number
}

export function splitReference(text: string): { readonly sheet?: string; readonly range: string } {
  const mark = text.lastIndexOf('!')
  const range = text
    .slice(mark + 1)
    .replaceAll('$', '')
    .toUpperCase()
  if (mark < 0) return { range }
  const name = text.slice(0, mark)
  return { sheet: name.startsWith("'") ? name.slice(1, -1).replaceAll("''", "'") : name, range }
}

/** One end of a range: whole columns have no row, whole rows no column. Both count from 0. */
export interface ReferenceCorner {
  readonly row?: number
  readonly column?: number
  /** "$" or nothing. */
  readonly fixedRow: string
  readonly fixedColumn: string
}

const CORNER = /^(?:(\$?)([A-Za-z]+))?(?:(\$?)(\d+))?$/

/** The ends of a reference without its sheet. */
export const referenceCorners = (range: string): readonly ReferenceCorner[] =>
  range.split(':').map((corner) => {
    const [, fixedColumn = '', name, fixedRow = '', digits] = CORNER.exec(corner)!
    return {
      fixedRow,
      fixedColumn,
      ...(name && { column: columnNameToIndex(name) }),
      ...(digits && { row: Number(digits) - 1 }),
    }
  })

/** The cells that a reference covers on a sheet of this size. */
export function coveredCells(range: string, sheet: { rowCount: number; columnCount: number }): CellRange {
  const corners = referenceCorners(range)
  const [first, last] = [corners[0]!, corners.at(-1)!]
  return rangeOf(
    { row: first.row ?? 0, column: first.column ?? 0 },
    { row: last.row ?? sheet.rowCount - 1, column: last.column ?? sheet.columnCount - 1 },
  )
}

export function formulaReferenceColors(text: string): ColoredReference[] {
  if (!text.startsWith('=')) return []
  const colors = new Map<string, number>()
  return tokenizeFormula(text).flatMap((token) => {
    if (token.kind !== 'reference') return []
    const reference = splitReference(token.text)
    const key = `${reference.sheet ?? ''}!${reference.range}`
    if (!colors.has(key)) colors.set(key, colors.size % REFERENCE_COLORS)
    return [{ start: token.start, end: token.end, text: token.text, ...reference, color: colors.get(key)! }]
  })
}

export interface TextStretch {
  readonly start: number
  readonly end: number
}

/**
 * Where a reference goes that somebody points at with the mouse or the arrows: in place of the one that was pointed at
 * last or of what is marked up to the caret, or at the caret when something may follow there.
 */
export function formulaPointingSlot(
  text: string,
  caret: number,
  pointed?: TextStretch,
  markedFrom = caret,
): TextStretch | undefined {
  if (markedFrom < caret) {
    const rest = text.slice(0, markedFrom) + text.slice(caret)
    return formulaPointingSlot(rest, markedFrom) && { start: markedFrom, end: caret }
  }
  if (!text.startsWith('=')) return undefined
  if (pointed && pointed.end === caret && pointed.end > pointed.start) return { start: pointed.start, end: pointed.end }
  if (/^[\p{L}\p{N}_.$]/u.test(text.slice(caret))) return undefined
  const before = text.slice(0, caret).trimEnd()
  if (isInsideString(before) || !/[=(,;+\-*/^&<>:{]$/.test(before)) return undefined
  return { start: caret, end: caret }
}

const PLAIN_CELL = /^(\$?)([A-Za-z]+)(\$?)(\d+)$/
/** Whether column and row are fixed, in the order of F4. */
const ANCHORINGS = [
  ['', ''],
  ['$', '$'],
  ['', '$'],
  ['$', ''],
] as const

/** A1, $A$1, A$1, $A1, and again, A:A and $A:$A in turn; both ends of a range follow the first one. */
export function cycleReferenceAnchoring(text: string): string {
  const mark = text.lastIndexOf('!') + 1
  const parts = text.slice(mark).split(':')
  const first = PLAIN_CELL.exec(parts[0]!)
  if (!first) {
    const sign = parts[0]!.startsWith('$') ? '' : '$'
    return text.slice(0, mark) + parts.map((part) => sign + part.replace('$', '')).join(':')
  }
  const present = ANCHORINGS.findIndex(([column, row]) => column === first[1] && row === first[3])
  const [column, row] = ANCHORINGS[(present + 1) % ANCHORINGS.length]!
  return (
    text.slice(0, mark) + parts.map((part) => part.replace(PLAIN_CELL, `${escape(column)}$2${escape(row)}$4`)).join(':')
  )
}

const escape = (sign: string) => sign && '$$'

/** The references of a list such as "A1:A9,'Last year'!C1:C9". */
export const splitReferences = (text: string): readonly string[] =>
  Array.from(text.match(/(?:'(?:[^']|'')+'|[^',;])+/g) ?? [], (reference) => reference.trim())

/** Cells of a sheet as a defined name holds them, such as ='Year 1'!$A$1:$B$9 or ='Year 1'!$A:$B. */
export const absoluteReference = (sheetName: string, range: string): string =>
  `='${sheetName.replaceAll("'", "''")}'!${range.replace(/[A-Z]+|\d+/g, '$$$&')}`

/** A cell or range with or without a sheet, as typed into the name box or written in a defined name. */
export function readReferenceTarget(text: string): { readonly sheet?: string; readonly range: string } | undefined {
  const match = /^(?:'(?:[^']|'')+'!|[^!'\s]+!)?\$?[A-Za-z]{1,3}\$?\d+(?::\$?[A-Za-z]{1,3}\$?\d+)?$/.exec(text.trim())
  if (!match) return undefined
  const reference = splitReference(match[0])
  try {
    parseRangeAddress(reference.range)
    return reference
  } catch {
    return undefined
  }
}
