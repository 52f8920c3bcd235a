import type { Steps } from '@/kernels/frame'
import { regionOf } from '@/text/numbers'
import { plainText } from './plain-text'
import { formatScalar } from '../store'
import { invalid, rangeOf, sheetOf, type WorkbookView } from './workbook-view'

export interface DelimitedExport {
  readonly delimiter?: string
  readonly includeFormulas?: boolean
  readonly range?: string
  /** Leaves out rows that a filter hides. */
  readonly onlyShown?: boolean
}

/** The cells from A1 to the last row and column with a text as they are shown, a record a line. */
export function* exportDelimited(
  view: WorkbookView,
  reference: string | number,
  options: DelimitedExport = {},
): Steps<string> {
  const { delimiter = ',', includeFormulas = false, range, onlyShown = false } = options
  if (delimiter.length !== 1 || delimiter === '"' || delimiter === '\n' || delimiter === '\r') {
    throw invalid('The delimiter is one character')
  }
  const sheet = sheetOf(view, reference)
  const used = sheet.cells.usedArea()
  const area = range === undefined ? used && { ...used, top: 0, left: 0 } : rangeOf(range)
  if (!area) return ''
  const needsQuotes = new RegExp(`["\\r\\n${delimiter.replace(/[\\\]^-]/g, '\\$&')}]`)
  const lines: string[] = []
  // Cells that were emptied keep their look, and count as used.
  let [filledLines, filledFields] = [0, 0]
  for (let row = area.top; row <= Math.min(area.bottom, Math.max(used?.bottom ?? 0, area.top)); row++) {
    if (onlyShown && view.workbook.rowFormats.get(sheet.cells.rowFormat(row)).filtered) continue
    const fields: string[] = []
    for (let column = area.left; column <= Math.min(area.right, Math.max(used?.right ?? 0, area.left)); column++) {
      const formula = sheet.cells.formula(row, column)
      const text =
        includeFormulas && formula > 0
          ? view.engine.text(formula, row, column)
          : shownText(view, sheet.cells.value(row, column), sheet.cells.style(row, column))
      fields.push(needsQuotes.test(text) ? `"${text.replaceAll('"', '""')}"` : text)
      if (text === '') continue
      filledLines = lines.length + 1
      filledFields = Math.max(filledFields, fields.length)
    }
    lines.push(fields.join(delimiter))
    yield
  }
  if (range !== undefined) return lines.map((line) => `${line}\r\n`).join('')
  const spare = area.right - area.left + 1 - filledFields
  return lines
    .slice(0, filledLines)
    .map((line) => `${line.slice(0, line.length - spare)}\r\n`)
    .join('')
}

/** Numbers without a format keep the fifteen digits that count. Blanks by which a format sets texts in are left out. */
function shownText({ workbook }: WorkbookView, value: Parameters<typeof plainText>[0], style: number): string {
  const code = workbook.styles.get(style ? style - 1 : 0).numberFormat ?? 'General'
  if (code === 'General') {
    if (typeof value !== 'number') return plainText(value)
    // With the same sign as amounts: of a file with both, no program knows which ones are numbers.
    const { decimalSeparator } = regionOf(workbook.content.locale.locale)
    return plainText(Number(value.toPrecision(15))).replace('.', decimalSeparator)
  }
  const shown = formatScalar(workbook, value, style)
  if (typeof value === 'string') return shown.trim() === value.trim() ? value : shown
  return shown.trim()
}
