import { type ExternalLink, sheetPrefixText } from '@/spreadsheet/session/model'
import { fileFunctionName } from './file-names'
import { plainFunctionName } from './parse'
import { cornersText, shiftCorner } from './reference-text'
import { formatTablePart, parseTablePart } from './table-part'
import { type Corner, type ReferenceToken, scanFormula, type Token } from './token'

/** Formula texts changed token by token, so that everything else stays as it was written. */

type Replace = (token: Token, index: number, tokens: readonly Token[]) => string | undefined

/** The text with some tokens replaced. */
export function replaceTokens(text: string, replace: Replace, tokens: readonly Token[] = scanFormula(text)): string {
  let result = ''
  let copied = 0
  for (const [index, token] of tokens.entries()) {
    const replacement = replace(token, index, tokens)
    if (replacement === undefined) continue
    result += text.slice(copied, token.start) + replacement
    copied = token.end
  }
  return copied === 0 ? text : result + text.slice(copied)
}

/** The text of a token's sheet prefix, as written. */
export const prefixText = (text: string, token: Token) =>
  'prefix' in token && token.prefix ? text.slice(token.start, token.prefix.end) : ''

/** The formula for another cell: what isn't fixed moves along, but for references that `stays` names. */
export function translateFormula(
  text: string,
  rows: number,
  columns: number,
  stays: (token: ReferenceToken) => boolean = () => false,
): string {
  if (rows === 0 && columns === 0) return text
  return replaceTokens(text, (token) => {
    if (token.kind !== 'reference' || stays(token)) return undefined
    const first = shiftCorner(token.first, rows, columns)
    const last = token.last && shiftCorner(token.last, rows, columns)
    if (!first || (token.last && !last)) return `${prefixText(text, token)}#REF!`
    return prefixText(text, token) + cornersText(first, last)
  })
}

/** The formula of a name: references without a sheet are meant as they stand on the given one, wherever it is used. */
export function fixToSheet(text: string, sheet: string): string {
  const fixed = (corner: Corner) => ({ ...corner, isRowFixed: true, isColumnFixed: true })
  return replaceTokens(text, (token) =>
    token.kind === 'reference' && !token.prefix
      ? sheetPrefixText(sheet) + cornersText(fixed(token.first), token.last && fixed(token.last))
      : undefined,
  )
}

interface Place {
  readonly row: number
  readonly column: number
}

/** The formula for a cell where rows have become columns: references turn with it, but for those that are fixed. */
export function turnFormula(text: string, from: Place, to: Place): string {
  const turned = (corner: Corner): Corner | undefined => {
    const { row, column, isRowFixed, isColumnFixed } = corner
    if ((row === undefined || isRowFixed) && (column === undefined || isColumnFixed)) return corner
    const next = {
      row: column === undefined ? undefined : to.row + column - from.column,
      column: row === undefined ? undefined : to.column + row - from.row,
      isRowFixed: isColumnFixed,
      isColumnFixed: isRowFixed,
    }
    return shiftCorner(next, 0, 0)
  }
  return replaceTokens(text, (token) => {
    if (token.kind !== 'reference') return undefined
    const first = turned(token.first)
    const last = token.last && turned(token.last)
    if (!first || (token.last && !last)) return `${prefixText(text, token)}#REF!`
    return prefixText(text, token) + cornersText(first, last)
  })
}

/** The index of the token that closes the parenthesis at `open`. */
function closingToken(tokens: readonly Token[], open: number): number {
  let depth = 0
  for (let index = open; index < tokens.length; index++) {
    if (tokens[index]!.kind === 'open') depth++
    else if (tokens[index]!.kind === 'close' && --depth === 0) return index
  }
  return tokens.length - 1
}

export interface PeopleText {
  /** Stands between arguments. */
  readonly separator: string
  readonly links: readonly ExternalLink[]
  /** Places in the text where one value of several is taken without saying so. */
  readonly singles?: ReadonlySet<number>
}

/** A formula of a file as people read it, without "=". */
export function formulaForPeople(text: string, { separator, links, singles }: PeopleText): string {
  const tokens = scanFormula(text)
  /** What stands in place of a closing parenthesis, by its index. */
  const closings = new Map<number, string>()
  let inArray = 0
  return replaceTokens(
    text,
    (token, index) => {
      const mark = singles?.has(token.start) ? '@' : ''
      switch (token.kind) {
        case 'openArray':
          inArray++
          return undefined
        case 'closeArray':
          inArray--
          return undefined
        case 'comma':
          return inArray || separator === ',' ? undefined : separator
        case 'open':
        case 'close':
          return closings.get(index)
        case 'function': {
          const name = plainFunctionName(token.name)
          const isSign = name === 'SINGLE' || name === 'ANCHORARRAY'
          if (isSign) {
            closings.set(index + 1, '')
            closings.set(closingToken(tokens, index + 1), name === 'SINGLE' ? '' : '#')
            return name === 'SINGLE' ? '@' : ''
          }
          if (/^_xlpm\./i.test(token.name)) return mark + token.name.slice(6)
          return name === token.name.toUpperCase() && !token.prefix && !mark ? undefined : mark + name
        }
        case 'name':
          return mark + bookPrefix(text, token, links) + token.name.replace(/^_xl(?:pm|eta)\./i, '')
        case 'reference':
        case 'error':
          if (!mark && token.prefix?.book === undefined) return undefined
          return mark + bookPrefix(text, token, links) + text.slice(token.prefix?.end ?? token.start, token.end)
        case 'table':
          return mark + formatTablePart(parseTablePart(token.table, token.inner, token.start), true)
        default:
          return undefined
      }
    },
    tokens,
  )
}

/** `[1]Sheet1!` with the workbook's name in place of its number. */
function bookPrefix(text: string, token: Token, links: readonly ExternalLink[]): string {
  const prefix = 'prefix' in token ? token.prefix : undefined
  if (prefix?.book === undefined) return prefixText(text, token)
  const link = links[Number(prefix.book) - 1]
  return sheetPrefixText(prefix.sheet, prefix.lastSheet, link?.name ?? prefix.book)
}

export interface FileText {
  readonly links: readonly ExternalLink[]
  /** The table in which the formula stands, for references that name none. */
  readonly table?: string
  /** Whether one value is taken of several anyway, so that "@" needs no word. */
  readonly takesSingles: boolean
  /** Whether a name that stands for a value is that of a function. */
  readonly isFunction?: (name: string) => boolean
  /** Whether a name is that of a table, which stands for its data. */
  readonly isTable?: (name: string) => boolean
  /** The name of a table's column as it is written there, blanks around it included, which nobody sees. */
  readonly columnName?: (table: string, typed: string) => string | undefined
  /** A name, or that of a sheet, in the letters that it was given. */
  readonly definedName?: (typed: string) => string | undefined
  readonly sheetName?: (typed: string) => string | undefined
}

/** A typed formula, without "=", as files write it. */
export function formulaForFile(text: string, how: FileText): string {
  const { table, takesSingles, isFunction, isTable, columnName, definedName } = how
  const tokens = scanFormula(text)
  const parameters = parameterNames(tokens)
  const after = new Map<number, string>()
  const before = new Map<number, string>()
  for (const [index, token] of tokens.entries()) {
    if (token.kind !== 'operator') continue
    if (token.operator === '@' && !takesSingles) {
      const end = operandEnd(tokens, index + 1)
      after.set(end, `)${after.get(end) ?? ''}`)
    } else if (token.operator === '#') {
      const start = operandStart(tokens, index - 1)
      before.set(start, `${before.get(start) ?? ''}_xlfn.ANCHORARRAY(`)
    }
  }
  let inArray = 0
  const textOf = (token: Token): string => {
    const written = text.slice(token.start, token.end)
    switch (token.kind) {
      case 'openArray':
        inArray++
        return written
      case 'closeArray':
        inArray--
        return written
      case 'semicolon':
        return inArray ? written : ','
      case 'operator':
        if (token.operator === '@') return takesSingles ? '' : '_xlfn.SINGLE('
        return token.operator === '#' ? ')' : written
      case 'function': {
        const name = plainFunctionName(token.name)
        return parameters.has(name) ? `_xlpm.${token.name}` : filePrefix(text, token, how) + fileFunctionName(name)
      }
      case 'name': {
        const isParameter = !token.prefix && parameters.has(token.name.toUpperCase())
        if (isParameter) return `_xlpm.${token.name}`
        if (!token.prefix && isTable?.(token.name)) return `${token.name}[]`
        if (!token.prefix && isFunction?.(token.name)) return `_xleta.${token.name.toUpperCase()}`
        return filePrefix(text, token, how) + ((!token.prefix && definedName?.(token.name)) || token.name)
      }
      case 'reference':
        return filePrefix(text, token, how) + cornersText(token.first, token.last)
      case 'table': {
        const part = parseTablePart(token.table || (table ?? ''), token.inner, token.start)
        const column = (name: string | undefined) => name && (columnName?.(part.table, name) ?? name)
        const [firstColumn, lastColumn] = [column(part.firstColumn), column(part.lastColumn)]
        return formatTablePart({ ...part, firstColumn, lastColumn }, false)
      }
      default:
        return written
    }
  }
  return tokens.map((token, index) => (before.get(index) ?? '') + textOf(token) + (after.get(index) ?? '')).join('')
}

function filePrefix(text: string, token: Token, { links, sheetName }: FileText): string {
  const prefix = 'prefix' in token ? token.prefix : undefined
  if (!prefix) return ''
  if (prefix.book === undefined) {
    const [sheet, lastSheet] = [prefix.sheet, prefix.lastSheet].map((name) => name && (sheetName?.(name) ?? name))
    const isTyped = sheet === prefix.sheet && lastSheet === prefix.lastSheet
    const typed = prefixText(text, token)
    // People needn't quote names that look like cells, such as Q1; files must.
    return isTyped && typed.startsWith("'") ? typed : sheetPrefixText(sheet!, lastSheet)
  }
  const name = prefix.book.replace(/^.*[\\/]/, '').toLowerCase()
  const index = links.findIndex((link) => link.name.toLowerCase() === name)
  return index < 0 ? prefixText(text, token) : sheetPrefixText(prefix.sheet, prefix.lastSheet, String(index + 1))
}

/** The names that LET and LAMBDA give to values, in capitals. */
function parameterNames(tokens: readonly Token[]): Set<string> {
  const names = new Set<string>()
  for (const [index, token] of tokens.entries()) {
    if (token.kind !== 'function') continue
    const name = plainFunctionName(token.name)
    if (name !== 'LET' && name !== 'LAMBDA') continue
    const list = topLevelArguments(tokens, index + 1)
    list.forEach((argument, place) => {
      const isName = place < list.length - 1 && (name === 'LAMBDA' || place % 2 === 0)
      if (isName && argument?.kind === 'name') names.add(argument.name.toUpperCase())
    })
  }
  return names
}

/** The first token of each argument of the call whose parenthesis opens at `open`. */
function topLevelArguments(tokens: readonly Token[], open: number): (Token | undefined)[] {
  const list: (Token | undefined)[] = [undefined]
  let depth = 0
  for (let index = open; index < tokens.length; index++) {
    const token = tokens[index]!
    if (token.kind === 'open' || token.kind === 'openArray') depth++
    else if (token.kind === 'close' || token.kind === 'closeArray') {
      if (--depth === 0) break
    } else if (depth === 1 && (token.kind === 'comma' || token.kind === 'semicolon')) {
      list.push(undefined)
      continue
    }
    if (token.kind !== 'space' && index > open) list[list.length - 1] ??= token
  }
  return list
}

/** The last token of the reference that begins at `start`. */
function operandEnd(tokens: readonly Token[], start: number): number {
  let index = start
  while (tokens[index]?.kind === 'space') index++
  const token = tokens[index]
  if (token?.kind === 'function') index = closingToken(tokens, index + 1)
  else if (token?.kind === 'open') index = closingToken(tokens, index)
  const next = tokens[index + 1]
  return next?.kind === 'operator' && (next.operator === ':' || next.operator === '#')
    ? next.operator === '#'
      ? index + 1
      : operandEnd(tokens, index + 2)
    : index
}

/** The first token of the reference that ends at `end`. */
function operandStart(tokens: readonly Token[], end: number): number {
  if (tokens[end]?.kind !== 'close') return Math.max(0, end)
  let depth = 0
  for (let index = end; index >= 0; index--) {
    if (tokens[index]!.kind === 'close') depth++
    else if (tokens[index]!.kind === 'open' && --depth === 0) {
      return tokens[index - 1]?.kind === 'function' ? index - 1 : index
    }
  }
  return 0
}
