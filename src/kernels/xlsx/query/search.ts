import { KernelFailure } from '@/kernels/frame'
import { CellError, formatScalar, LAST_COLUMN, LAST_ROW, type Sheet, type Workbook } from '../store'
import { parseArea } from '../package/references'
import { findSheet } from '../actions/context'

export interface SearchOptions {
  readonly sheet?: string
  readonly range?: string
  readonly searchIn?: 'all' | 'values' | 'formulas'
  readonly matchCase?: boolean
  readonly wholeCell?: boolean
  readonly useRegExp?: boolean
}

export interface SearchMatch {
  readonly sheet: Sheet
  readonly row: number
  readonly column: number
  readonly field: 'value' | 'formula'
  readonly text: string
  /** The text is found only as the number format shows it. */
  readonly isShownOnly: boolean
}

/** What to look for, for `String.replace` too. Patterns that could run for ages are refused. */
export function searchPattern(query: string, { matchCase, wholeCell, useRegExp }: SearchOptions): RegExp {
  if (useRegExp) refuseSlowPattern(query)
  const source = useRegExp ? query : query.replace(/[\\^$.*+?()[\]{}|]/g, '\\$&')
  try {
    return new RegExp(wholeCell ? `^(?:${source})$` : source, matchCase ? 'gu' : 'giu')
  } catch {
    throw new KernelFailure('InvalidArgument', `Invalid regular expression: ${query}`)
  }
}

/**
 * Only patterns that can be matched in linear time: no references back, no looking around, and no repetition of something
 * that repeats by itself.
 */
function refuseSlowPattern(query: string): void {
  const plain = query.replace(/\\[^1-9k]/g, 'a').replace(/\[(?:\\.|[^\]])*\]/g, 'a')
  const isSlow =
    /\\[1-9k]|\(\?(?:[=!]|<[=!])/.test(plain) ||
    /\((?:[^()]|\([^()]*\))*(?:[*+]|\{\d+,\d*\}|\|)(?:[^()]|\([^()]*\))*\)(?:[*+]|\{\d+,)/.test(plain)
  if (isSlow || query.length > 1000) {
    throw new KernelFailure('InvalidArgument', 'This regular expression could take too long: use a simpler one.')
  }
}

/** Cells whose value or formula holds the text: sheets in order, each row by row. */
export function* findMatches(
  workbook: Workbook,
  query: string,
  options: SearchOptions,
  formulaText: (formula: number, row: number, column: number) => string,
): Generator<SearchMatch, void> {
  if (!query) return
  const pattern = searchPattern(query, options)
  const test = (text: string) => {
    pattern.lastIndex = 0
    return pattern.test(text)
  }
  const { searchIn = 'all' } = options
  const only = options.sheet === undefined ? undefined : findSheet(workbook, options.sheet)
  if (options.sheet !== undefined && !only)
    throw new KernelFailure('InvalidArgument', `Worksheet not found: ${options.sheet}`)
  const area = options.range ? parseArea(options.range) : { top: 0, left: 0, bottom: LAST_ROW, right: LAST_COLUMN }
  if (!area) throw new KernelFailure('InvalidArgument', `Invalid range address: ${options.range}`)
  for (const sheet of only ? [only] : workbook.content.sheets) {
    const { cells } = sheet
    const blocks = cells.blocks.length
    for (let index = area.top >>> 8; index < blocks && index <= area.bottom >>> 8; index++) {
      // Row by row within a block, so that results come in reading order.
      const rows: number[][] = []
      cells.forEachIn(
        { ...area, top: Math.max(area.top, index * 256), bottom: Math.min(area.bottom, index * 256 + 255) },
        (row, column) => (rows[row & 255] ??= []).push(column),
      )
      for (let offset = 0; offset < rows.length; offset++) {
        const row = index * 256 + offset
        for (const column of rows[offset] ?? []) {
          const formula = cells.formula(row, column)
          if (formula > 0 && searchIn !== 'values') {
            const text = formulaText(formula, row, column)
            if (test(text)) yield { sheet, row, column, field: 'formula', text, isShownOnly: false }
          }
          if (searchIn === 'formulas') continue
          const value = cells.value(row, column)
          if (value === null) continue
          const plain =
            value instanceof CellError
              ? value.text
              : typeof value === 'boolean'
                ? String(value).toUpperCase()
                : String(value)
          if (test(plain)) {
            yield { sheet, row, column, field: 'value', text: plain, isShownOnly: false }
            continue
          }
          if (typeof value !== 'number') continue
          const shown = formatScalar(workbook, value, cells.style(row, column))
          if (test(shown)) yield { sheet, row, column, field: 'value', text: shown, isShownOnly: true }
        }
      }
    }
  }
}
