import { sheetPrefixText } from '@/spreadsheet/session/model'
import type { WorkbookNames } from './compile/names'
import { FUNCTIONS } from './functions'
import { plainFunctionName } from './syntax/parse'
import { cornersText } from './syntax/reference-text'
import { scanFormula, type Token } from './syntax/token'

/**
 * References to the same cells of several sheets, such as `SUM(Jan:Mar!B4)`. A row inserted on January's sheet alone leaves
 * no cells that are the same on all. The reference then falls into one for each place, `SUM(Jan!B5,Feb:Mar!B4)`, so that the
 * sum stays right, and becomes one again when the other sheets have got their row.
 */

/** Whether a token is an argument by itself of a function that takes any number of lists and makes no difference between them. */
export function isOneOfLists(tokens: readonly Token[], index: number): boolean {
  const next = tokens.slice(index + 1).find(({ kind }) => kind !== 'space')
  if (next?.kind !== 'comma' && next?.kind !== 'close') return false
  let depth = 0
  let isFirst = true
  for (let at = index - 1; at >= 0; at--) {
    const { kind } = tokens[at]!
    if (kind === 'space') continue
    if (isFirst && kind !== 'comma' && kind !== 'open') return false
    isFirst = false
    if (kind === 'close' || kind === 'closeArray') depth++
    else if ((kind === 'open' || kind === 'openArray') && depth-- === 0) return takesLists(tokens[at - 1])
  }
  return false
}

function takesLists(call: Token | undefined): boolean {
  if (call?.kind !== 'function') return false
  const name = plainFunctionName(call.name)
  if (!Object.hasOwn(FUNCTIONS, name) || name === 'SUMPRODUCT') return false
  const { parameters, repeated } = FUNCTIONS[name]!
  return repeated === 1 && parameters.length <= 2 && parameters.every((kind) => kind === 'r')
}

/** The formula with neighbours joined that name the same cells of sheets side by side, if one of them is a span already. */
export function joinSpans(text: string, names: WorkbookNames): string {
  const tokens = scanFormula(text)
  const { sheets } = names.workbook.content
  let result = ''
  let copied = 0
  let open: { first: number; last: number; cells: string; isSpan: boolean; start: number; end: number } | undefined
  const close = () => {
    if (open?.isSpan) {
      const [first, last] = [sheets[open.first]!.name, sheets[open.last]!.name]
      const prefix = sheetPrefixText(first, first === last ? undefined : last)
      result += text.slice(copied, open.start) + prefix + open.cells
      copied = open.end
    }
    open = undefined
  }
  for (const [index, token] of tokens.entries()) {
    if (token.kind === 'space' || token.kind === 'comma') continue
    const prefix = token.kind === 'reference' && isOneOfLists(tokens, index) ? token.prefix : undefined
    const span =
      prefix && prefix.book === undefined ? names.sheetSpan(prefix.sheet, prefix.lastSheet ?? prefix.sheet) : []
    if (token.kind !== 'reference' || span.length === 0) {
      close()
      continue
    }
    const [first, last] = [sheets.indexOf(span[0]!), sheets.indexOf(span.at(-1)!)]
    const cells = cornersText(token.first, token.last)
    const isSpan = prefix!.lastSheet !== undefined
    if (open && open.cells === cells && open.last + 1 === first && (open.isSpan || isSpan)) {
      open = { ...open, last, isSpan: true, end: token.end }
    } else {
      close()
      open = { first, last, cells, isSpan, start: token.start, end: token.end }
    }
  }
  close()
  return copied === 0 ? text : result + text.slice(copied)
}
