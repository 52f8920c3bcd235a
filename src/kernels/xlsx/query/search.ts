import { KernelFailure } from '@/kernels/frame'
import { patternOfWords } from '@/text/search'
import { numberWriter } from '@/spreadsheet/session/model'
import {
  EMPTY,
  formatScalar,
  NUMBER,
  PAGE_ROWS,
  pageValue,
  type Sheet,
  TEXT,
  type Workbook,
  WHOLE_SHEET,
} from '../store'
import { plainText } from './plain-text'
import { parseArea } from '../package/references'
import { findSheet } from '../actions/context'

export interface SearchOptions {
  readonly sheet?: string
  readonly range?: string
  readonly searchIn?: 'all' | 'values' | 'formulas'
  readonly matchCase?: boolean
  readonly wholeCell?: boolean
  readonly useRegExp?: boolean
  /** By whose rules numbers and dates are written; those of the workbook by default. */
  readonly locale?: string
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
  const source = useRegExp ? query : patternOfWords(query, matchCase)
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

/** Gives numbers, also dates, as somebody types them into a cell of that style. */
export function typedNumbers(
  { styles, content }: Workbook,
  { locale = content.locale.locale }: SearchOptions,
): (value: number, style: number) => string {
  const writers = new Map<number, (value: number) => string>()
  return (value, style) => {
    let write = writers.get(style)
    if (!write) {
      write = numberWriter(styles.get(style ? style - 1 : 0).numberFormat, { ...content.locale, locale })
      writers.set(style, write)
    }
    return write(value)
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
  const { searchIn = 'all', useRegExp = false } = options
  const only = options.sheet === undefined ? undefined : findSheet(workbook, options.sheet)
  if (options.sheet !== undefined && !only) {
    throw new KernelFailure('InvalidArgument', `Worksheet not found: ${options.sheet}`)
  }
  const area = options.range ? parseArea(options.range) : WHOLE_SHEET
  if (!area) throw new KernelFailure('InvalidArgument', `Invalid range address: ${options.range}`)

  const pattern = searchPattern(query, options)
  const test = (text: string) => {
    pattern.lastIndex = 0
    return pattern.test(text)
  }
  // A formula that was filled down differs from row to row in its digits only: without the rest it can't match.
  const rest = useRegExp
    ? ''
    : (query.match(/\D+/g) ?? []).reduce((one, other) => (other.length > one.length ? other : one), '')
  const formulas = new Map<number, boolean>()
  const texts = new Map<number, boolean>()
  // Plain numbers hold no other characters.
  const mayBeNumber = useRegExp || /^[\d.,e+-]*$/i.test(query)
  const numberText = typedNumbers(workbook, options)

  for (const sheet of only ? [only] : workbook.content.sheets) {
    const { blocks } = sheet.cells
    for (let index = area.top >>> 8; index < blocks.length && index <= area.bottom >>> 8; index++) {
      const pages = blocks[index]?.pages ?? []
      const first = Math.max(area.top - index * PAGE_ROWS, 0)
      const last = Math.min(area.bottom - index * PAGE_ROWS, PAGE_ROWS - 1)
      for (let offset = first; offset <= last; offset++) {
        const row = index * PAGE_ROWS + offset
        for (let column = area.left; column <= area.right && column < pages.length; column++) {
          const page = pages[column]
          const kind = page?.kinds[offset] ?? EMPTY
          const formula = page?.formulas?.[offset] ?? 0
          if (!page || (kind === EMPTY && formula <= 0)) continue
          if (formula > 0 && searchIn !== 'values') {
            const key = formula * 16_384 + column
            let text: string | undefined
            let mayMatch = formulas.get(key)
            if (mayMatch === undefined) {
              text = formulaText(formula, row, column)
              formulas.set(key, (mayMatch = text.toLowerCase().includes(rest.toLowerCase())))
            }
            if (mayMatch) {
              text ??= formulaText(formula, row, column)
              if (test(text)) yield { sheet, row, column, field: 'formula', text, isShownOnly: false }
            }
          }
          if (searchIn === 'formulas' || kind === EMPTY) continue
          if (kind === TEXT) {
            const number = page.numbers[offset]!
            let isFound = texts.get(number)
            if (isFound === undefined) texts.set(number, (isFound = test(workbook.texts.get(number))))
            const text = isFound ? workbook.texts.get(number) : ''
            if (isFound) yield { sheet, row, column, field: 'value', text, isShownOnly: false }
            continue
          }
          const style = page.styles?.[offset] ?? 0
          if (kind === NUMBER && !mayBeNumber && !style) continue
          const value = pageValue(page, offset, workbook.texts)
          const plain = typeof value === 'number' ? numberText(value, style) : plainText(value)
          if (test(plain)) yield { sheet, row, column, field: 'value', text: plain, isShownOnly: false }
          else if (kind === NUMBER && style) {
            // Without a format of its own a number is shown as it is.
            const shown = formatScalar(workbook, value, style)
            if (test(shown)) yield { sheet, row, column, field: 'value', text: shown, isShownOnly: true }
          }
        }
      }
    }
  }
}
