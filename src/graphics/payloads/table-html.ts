/*
 * Writes a table payload as one HTML table for the clipboard. `officeTableToHtml` builds columns,
 * rows and direction and hands the cells that aren't covered to `cellHtml`, which takes its
 * content line by line, run by run or as plain text. Sizes are clamped, and fonts and colours
 * filtered, before they reach a style.
 */
import { escapeHtml } from '@/ooxml'
import { sharedFontFamily } from '@/text/fonts'
import { cellLines } from './cell-lines'
import { cssStyleAttribute, safeCssColor, withLists, wrapClipboardHtml } from './clipboard-html'
import { asReadFromItsStart } from './column-order'
import type {
  OfficeTableBorder,
  OfficeTableCell,
  OfficeTableCellFormat,
  OfficeTablePayload,
  OfficeTableRun,
} from './payload'

/** The table as HTML for programs that don't know our records. */
export function officeTableToHtml(table: OfficeTablePayload): string {
  const { rows, columnWidthsPx, rowHeightsPx, isRightToLeft, source } = asReadFromItsStart(table)
  // A width that isn't finite becomes 80 instead of being left out: a `col` counts by its
  // position, so later widths would slip one column over.
  const columns = (columnWidthsPx ?? []).map((width) => {
    const pixels = Number.isFinite(width) ? clamp(width, 1, 1_000_000) : 80
    return `<col${cssStyleAttribute([['width', `${pixels}px`]])}>`
  })
  const group = columns.length ? `<colgroup>${columns.join('')}</colgroup>` : ''
  const body = rows.map((row, index) => {
    const height = rowHeightsPx?.[index]
    // Missing, 0 and NaN heights leave the row without a style; -5 passes and is clamped to 1px.
    const isSet = height && Number.isFinite(height)
    const style = isSet ? cssStyleAttribute([['height', `${clamp(height, 1, 1_000_000)}px`]]) : ''
    // Another cell's span fills the place of a covered one, and a `td` here would push the rest of
    // the row aside. The `tr` stays even when it is empty, so that row spans count right.
    return `<tr${style}>${row.map((cell) => (cell.covered ? '' : cellHtml(cell))).join('')}</tr>`
  })
  // Sheets don't say it: the words tell.
  const direction = isRightToLeft ? ' dir="rtl"' : source === 'pptx' ? ' dir="ltr"' : ''
  return wrapClipboardHtml(
    `<table${direction} style="border-collapse:collapse;border-spacing:0">${group}<tbody>${body.join('')}</tbody></table>`,
  )
}

function cellHtml(cell: OfficeTableCell): string {
  const { text, rowSpan = 1, columnSpan = 1, format, richText, items, rightToLeftLines } = cell
  const { underline, strike, borders } = format ?? {}
  const spans = (rowSpan > 1 ? ` rowspan="${rowSpan}"` : '') + (columnSpan > 1 ? ` colspan="${columnSpan}"` : '')
  // Taken by position, so the order in `textStyles` matters. A sixth entry there would reach runs
  // but not cells.
  const [family, size, weight, slant, color] = textStyles(format)
  const style = cssStyleAttribute([
    family!,
    size!,
    weight!,
    slant!,
    ['text-decoration', [underline && 'underline', strike && 'line-through'].filter(Boolean).join(' ')],
    color!,
    ['background-color', safeCssColor(format?.fill)],
    ['text-align', format?.horizontalAlign],
    ['vertical-align', format?.verticalAlign],
    ['white-space', format?.wrapText ? 'normal' : undefined],
    ['border-top', borderStyle(borders?.top)],
    ['border-right', borderStyle(borders?.right)],
    ['border-bottom', borderStyle(borders?.bottom)],
    ['border-left', borderStyle(borders?.left)],
  ])
  const spansOf = (runs: readonly OfficeTableRun[]) =>
    runs
      .map(({ text: words, format: look, hyperlink }) => {
        const span = `<span${cssStyleAttribute(textStyles(look))}>${linesHtml(words)}</span>`
        return hyperlink ? `<a href="${escapeHtml(hyperlink)}">${span}</a>` : span
      })
      .join('')
  const dirOf = (isRightToLeft: boolean) => (rightToLeftLines ? ` dir="${isRightToLeft ? 'rtl' : 'ltr'}"` : '')
  // List items and directions belong to lines, so either makes the cell go line by line; otherwise
  // runs win over plain text. A line without runs gets a break, so that it keeps its height.
  const content =
    items?.length || rightToLeftLines
      ? withLists(
          cellLines(cell).map(({ runs, item, isRightToLeft }) => ({
            html: item
              ? `<li${dirOf(isRightToLeft)}>${spansOf(runs)}</li>`
              : `<p${dirOf(isRightToLeft)}>${spansOf(runs) || '<br>'}</p>`,
            list: item && (item.isNumbered ? 'ol' : 'ul'),
            isRightToLeft,
            level: item?.level,
          })),
        )
      : richText?.length
        ? spansOf(richText)
        : linesHtml(text)
  return `<td${spans}${style}>${content || '&nbsp;'}</td>`
}

type Declaration = readonly [property: string, value: string | undefined]

const textStyles = (format: OfficeTableCellFormat | undefined): readonly Declaration[] => [
  ['font-family', safeFontFamily(format?.fontFamily)],
  ['font-size', Number.isFinite(format?.fontSizePt) ? `${clamp(format!.fontSizePt!, 1, 1000)}pt` : undefined],
  ['font-weight', format?.bold ? '700' : undefined],
  ['font-style', format?.italic ? 'italic' : undefined],
  ['color', safeCssColor(format?.color)],
]

/**
 * Undefined means that nothing is said about this side, unlike an explicit `none`. A width of 250
 * becomes 100pt and a missing one 0.75pt.
 */
function borderStyle(border: OfficeTableBorder | undefined): string | undefined {
  if (!border) return undefined
  if (border.style === 'none') return 'none'
  const width = Number.isFinite(border.widthPt) ? clamp(border.widthPt!, 0, 100) : 0.75
  return `${width}pt ${border.style ?? 'solid'} ${safeCssColor(border.color) ?? '#000000'}`
}

/** Pages take blanks together, which set lines of a cell in. */
export const linesHtml = (text: string): string =>
  escapeHtml(text).replaceAll(/\r?\n( *)/g, (_, indent: string) => `<br>${'&nbsp;'.repeat(indent.length)}`)
/**
 * NaN comes out as NaN, so callers test with `Number.isFinite` first.
 */
const clamp = (value: number, least: number, most: number) => Math.min(most, Math.max(least, value))

/**
 * One character outside the pattern drops the whole family: `Arial, serif` passes, `Arial; top: 0`
 * doesn't, as `;` would end the declaration.
 */
function safeFontFamily(family: string | undefined): string | undefined {
  const trimmed = family?.trim()
  return trimmed && /^[\p{L}\p{M}\p{N}\s"',.\-_+]+$/u.test(trimmed) ? sharedFontFamily(trimmed) : undefined
}
