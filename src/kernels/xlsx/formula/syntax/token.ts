/*
 * Cuts formula text into tokens by trying patterns at one moving position and taking the first
 * that fits. The order of the attempts therefore decides what a text means: sheet prefixes come
 * before references, and references before numbers and names. Helpers for prefixes and references
 * interpret the matches, while the scanner alone moves the position. Grammar isn't checked here,
 * so `1+` scans without complaint; a SyntaxFault comes from a character that nothing fits or a
 * bracket left open.
 */
import { columnNameToIndex } from '@/spreadsheet/session/model'
import { LAST_COLUMN, LAST_ROW } from '../../store'

/** One end of a written reference. A whole column has no row, a whole row no column; both count from 0. */
export interface Corner {
  readonly row?: number
  readonly column?: number
  readonly isRowFixed: boolean
  readonly isColumnFixed: boolean
}

/** What stands before the "!" of a reference or name. */
export interface SheetPrefix {
  /** Another workbook: its number among the links as files write it, or its name as people type it. */
  readonly book?: string
  /** Empty before a name of another workbook. */
  readonly sheet: string
  /** The last sheet of a span such as `Jan:Mar!A1`. */
  readonly lastSheet?: string
  /** Where the prefix ends, behind the "!". */
  readonly end: number
}

/**
 * `end` is exclusive, so `text.slice(start, end)` is the token as written. With a sheet prefix,
 * `start` lies before the prefix, and `prefix.end` tells where the rest begins.
 */
interface Placed {
  readonly start: number
  readonly end: number
}

/**
 * Blanks are tokens too, since formulaForFile joins the texts of all tokens and would otherwise
 * lose them.
 */
export type Token =
  | (Placed & { readonly kind: 'number'; readonly value: number })
  | (Placed & { readonly kind: 'text'; readonly value: string })
  | (Placed & { readonly kind: 'error'; readonly prefix?: SheetPrefix; readonly value: string })
  | (Placed & {
      readonly kind: 'reference'
      readonly prefix?: SheetPrefix
      readonly first: Corner
      /** Missing for a single cell. */
      readonly last?: Corner
    })
  | (Placed & { readonly kind: 'name' | 'function'; readonly prefix?: SheetPrefix; readonly name: string })
  /** `Sales[[#Totals],[Amount]]`; without a table's name inside the table itself. `inner` is what the brackets hold. */
  | (Placed & { readonly kind: 'table'; readonly table: string; readonly inner: string })
  | (Placed & { readonly kind: 'operator'; readonly operator: string })
  | (Placed & { readonly kind: 'open' | 'close' | 'openArray' | 'closeArray' | 'comma' | 'semicolon' | 'space' })

export type ReferenceToken = Extract<Token, { kind: 'reference' }>

/** A text that is no formula. `position` counts from 0 in the scanned text. */
export class SyntaxFault extends Error {
  constructor(
    message: string,
    readonly position: number,
  ) {
    super(message)
    this.name = 'SyntaxFault'
  }
}

const WORD = String.raw`[\p{L}\p{N}_.\\?\u00b7]`
/**
 * The sticky flag makes each pattern match exactly at `lastIndex` instead of searching ahead. The
 * lookaheads behind cells, columns and rows reject a reference that runs on into a longer word or
 * a call: `LOG10(` is a function, not the cell LOG10. Among the operators the two-character ones
 * come first, or `<=` would split in two.
 */
const PATTERNS = {
  space: /\s+/y,
  number: /(?:\d+\.?\d*|\.\d+)(?:[eE][+-]?\d+)?/y,
  text: /"((?:[^"]|"")*)"/y,
  error:
    /#(?:NULL!|DIV\/0!|VALUE!|REF!|NAME\?|N\/A|NUM!|SPILL!|CALC!|CYCLE!|GETTING_DATA|FIELD!|BLOCKED!|CONNECT!|BUSY!|UNKNOWN!|EXTERNAL!)/iy,
  quotedPrefix: /'((?:[^']|'')+)'!/y,
  plainPrefix: new RegExp(String.raw`(?:\[([^\]]+)\])?(?:(${WORD}+)(?::(${WORD}+))?)?!`, 'uy'),
  cells: new RegExp(
    String.raw`(\$?)([A-Za-z]{1,3})(\$?)([1-9]\d{0,6})(?::(\$?)([A-Za-z]{1,3})(\$?)([1-9]\d{0,6}))?(?!${WORD}|[(!\[])`,
    'uy',
  ),
  columns: new RegExp(String.raw`(\$?)([A-Za-z]{1,3}):(\$?)([A-Za-z]{1,3})(?!${WORD}|[(!$\[])`, 'uy'),
  rows: new RegExp(String.raw`(\$?)([1-9]\d{0,6}):(\$?)([1-9]\d{0,6})(?!${WORD}|[(!])`, 'uy'),
  name: new RegExp(String.raw`[\p{L}_\\]${WORD}*`, 'uy'),
  operator: /<>|<=|>=|[-+*/^&=<>%:@#]/y,
}

const SINGLE: Readonly<Record<string, 'open' | 'close' | 'openArray' | 'closeArray' | 'comma' | 'semicolon'>> = {
  '(': 'open',
  ')': 'close',
  '{': 'openArray',
  '}': 'closeArray',
  ',': 'comma',
  ';': 'semicolon',
}

/** Splits a formula without its "=" into tokens that cover it without gaps. */
export function scanFormula(text: string): Token[] {
  const tokens: Token[] = []
  // Both prefix patterns end in "!", so a text without one can skip them.
  const namesSheets = text.includes('!')
  let at = 0
  // The patterns are shared by all scans and keep their own `lastIndex`, so it must be set before
  // each use.
  const match = (pattern: RegExp): RegExpExecArray | null => {
    pattern.lastIndex = at
    return pattern.exec(text)
  }
  const push = (token: Token) => {
    tokens.push(token)
    at = token.end
  }
  while (at < text.length) {
    const start = at
    const single = SINGLE[text[at]!]
    if (single) {
      push({ kind: single, start, end: at + 1 })
      continue
    }
    const space = match(PATTERNS.space)
    if (space) {
      push({ kind: 'space', start, end: at + space[0].length })
      continue
    }
    const literal = match(PATTERNS.text)
    if (literal) {
      push({ kind: 'text', value: literal[1]!.replaceAll('""', '"'), start, end: at + literal[0].length })
      continue
    }
    // Has to come before references: in `Q1:Q4!B4` the cell pattern would settle for Q1 and leave
    // the sheet span in pieces.
    const prefix = namesSheets
      ? readPrefix(match(PATTERNS.quotedPrefix), match(PATTERNS.plainPrefix), start)
      : undefined
    // `start` stays put, so the token still covers its prefix.
    if (prefix) at = prefix.end
    // A "#" that begins no known error is left for the operators, as in `A1#`.
    const error = text[at] === '#' ? match(PATTERNS.error) : null
    if (error) {
      push({ kind: 'error', prefix, value: error[0].toUpperCase(), start, end: at + error[0].length })
      continue
    }
    // Tried before numbers and names, or `3:3` would begin with the number 3 and `A1` would be a
    // name.
    const reference = readReference(match)
    if (reference) {
      push({ kind: 'reference', prefix, ...reference.corners, start, end: at + reference.length })
      continue
    }
    // Neither a number nor an operator may follow a prefix, so `Sheet1!5` ends in the fault below.
    const number = prefix ? null : match(PATTERNS.number)
    if (number) {
      push({ kind: 'number', value: Number(number[0]), start, end: at + number[0].length })
      continue
    }
    const name = match(PATTERNS.name)
    if (name || (text[at] === '[' && !prefix)) {
      const end = at + (name?.[0].length ?? 0)
      if (text[end] === '[' && !prefix) {
        const close = closingBracket(text, end)
        push({ kind: 'table', table: name?.[0] ?? '', inner: text.slice(end + 1, close), start, end: close + 1 })
      } else {
        // `name` can't be null here, because a lone "[" took the branch above. The parenthesis
        // must follow directly and stays out of the token, so it is always the next one; the
        // rewriting code counts on finding it at `index + 1`.
        push({ kind: text[end] === '(' ? 'function' : 'name', prefix, name: name![0], start, end })
      }
      continue
    }
    const operator = prefix ? null : match(PATTERNS.operator)
    if (!operator) throw new SyntaxFault(`Unexpected character "${text[at]}"`, at)
    push({ kind: 'operator', operator: operator[0], start, end: at + operator[0].length })
  }
  return tokens
}

function readPrefix(
  quoted: RegExpExecArray | null,
  plain: RegExpExecArray | null,
  start: number,
): SheetPrefix | undefined {
  if (quoted) {
    const content = quoted[1]!.replaceAll("''", "'")
    // The folder before the bracket, if there is one, is kept as part of `book`, without the
    // brackets. `'[Old prices.xlsx]A'!` gives the book `Old prices.xlsx` and the sheet `A`.
    const book = /^(.*)\[([^\]]+)\](.*)$/s.exec(content)
    const sheets = book ? book[3]! : content
    // Split after the workbook is taken off, so that a colon in its path isn't read as a span of
    // sheets.
    const [sheet, lastSheet] = sheets.split(':')
    return {
      ...(book && { book: book[1]! + book[2]! }),
      sheet: sheet!,
      ...(lastSheet !== undefined && { lastSheet }),
      end: start + quoted[0].length,
    }
  }
  // Both parts are optional in the pattern, so it also fits a bare "!", which is no prefix. `[1]!`
  // is one, with an empty sheet.
  if (!plain || (plain[1] === undefined && plain[2] === undefined)) return undefined
  return {
    ...(plain[1] !== undefined && { book: plain[1] }),
    sheet: plain[2] ?? '',
    ...(plain[3] !== undefined && { lastSheet: plain[3] }),
    end: start + plain[0].length,
  }
}

interface Corners {
  readonly first: Corner
  readonly last?: Corner
}

function readReference(
  match: (pattern: RegExp) => RegExpExecArray | null,
): { readonly corners: Corners; readonly length: number } | undefined {
  const cells = match(PATTERNS.cells)
  if (cells) {
    const [all, columnMark, column, rowMark, row, columnMark2, column2, rowMark2, row2] = cells
    const first = corner(column, columnMark, row, rowMark)
    const last = column2 === undefined ? undefined : corner(column2, columnMark2, row2, rowMark2)
    // A second end that was written but lies off the sheet must not pass for a missing one, or the
    // range would shrink to a single cell.
    if (first && (last || column2 === undefined))
      return { corners: { first, ...(last && { last }) }, length: all.length }
    return undefined
  }
  // The pattern demands both ends, so a lone `A` remains a name.
  const columns = match(PATTERNS.columns)
  if (columns) {
    const first = corner(columns[2], columns[1], undefined, '')
    const last = corner(columns[4], columns[3], undefined, '')
    if (first && last) return { corners: { first, last }, length: columns[0].length }
  }
  const rows = match(PATTERNS.rows)
  if (rows) {
    const first = corner(undefined, '', rows[2], rows[1])
    const last = corner(undefined, '', rows[4], rows[3])
    if (first && last) return { corners: { first, last }, length: rows[0].length }
  }
  return undefined
}

/** Nothing when there is no such row or column on a sheet, so that the text is a name. */
function corner(
  column: string | undefined,
  columnMark: string | undefined,
  row: string | undefined,
  rowMark: string | undefined,
): Corner | undefined {
  const columnIndex = column === undefined ? undefined : columnNameToIndex(column)
  // The patterns allow no leading zero, so the index is at least 0.
  const rowIndex = row === undefined ? undefined : Number(row) - 1
  // XFE1 fits the cell pattern, but its column index 16384 is one too many, so it becomes a name.
  if ((columnIndex ?? 0) > LAST_COLUMN || (rowIndex ?? 0) > LAST_ROW) return undefined
  return { row: rowIndex, column: columnIndex, isRowFixed: rowMark === '$', isColumnFixed: columnMark === '$' }
}

/** The place of the "]" that closes the "[" at `open`; an apostrophe lets the next character stand for itself. */
function closingBracket(text: string, open: number): number {
  // In `[[A]:[B]]` the depth runs 1, 2, 1, 2, 1, 0, and the last bracket is the answer.
  let depth = 0
  for (let at = open; at < text.length; at++) {
    const character = text[at]
    if (character === "'") at++
    else if (character === '[') depth++
    else if (character === ']' && --depth === 0) return at
  }
  throw new SyntaxFault('A "[" is never closed', open)
}
