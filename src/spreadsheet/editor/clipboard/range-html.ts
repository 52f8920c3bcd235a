/*
 * Writes cells as HTML for the clipboard: a range as a table with styles, merges and column
 * widths, or a single cell as a span within a line of text. Both ways put the words together in
 * wordsHtml, which is handed a function that decides how much of each part's font is kept. For a
 * table, the CSS of a cell is built from its style and the width of its column, and is kept per
 * column while the table is written. The outer element of either result carries the copy token.
 */
import { quotedFamily, sharedFontFamily } from '@/text/fonts'
import { COPY_TOKEN, linesHtml } from '@/graphics/payloads'
import { escapeHtml } from '@/ooxml'
import {
  type CellBorder,
  type CellFont,
  type CellRange,
  type CellRecord,
  type CellStyle,
  columnPixelsOf,
  plainCellValue,
  type WorksheetState,
} from '../../session'
import { cellMatrix, mergesWithin } from './spreadsheet-payload'

type Declaration = string | false | undefined

/**
 * Callers pass conditions such as `font.bold && '...'`, so false, undefined and empty strings are
 * dropped before joining and leave no stray semicolons.
 */
const declarations = (...list: readonly Declaration[]) => list.filter(Boolean).join(';')

function fontDeclarations(font: CellFont | undefined): readonly Declaration[] {
  if (!font) return []
  // Names of word characters, spaces and hyphens go as they are, others are quoted first. Escaping
  // follows, because the result stands inside a double-quoted style attribute.
  const family = font.family && (/^[\w -]+$/.test(font.family) ? font.family : quotedFamily(font.family))
  // Underline and strike share one declaration: a second text-decoration would replace the first.
  const lines = [font.underline && 'underline', font.strike && 'line-through'].filter(Boolean).join(' ')
  return [
    family && `font-family:${escapeHtml(sharedFontFamily(family))}`,
    font.size !== undefined && `font-size:${font.size}pt`,
    font.bold && 'font-weight:bold',
    font.italic && 'font-style:italic',
    font.verticalAlign && `vertical-align:${font.verticalAlign === 'superscript' ? 'super' : 'sub'}`,
    lines && `text-decoration:${lines}`,
    font.color && `color:${escapeHtml(font.color)}`,
  ]
}

/**
 * Alignments that aren't listed are written as they are. `general` is listed with undefined so
 * that the `in` test finds it and no text-align is written; with a `??` fallback it would end up
 * in the CSS.
 */
const HORIZONTAL: Readonly<Record<string, string | undefined>> = {
  general: undefined,
  fill: 'center',
  centerContinuous: 'center',
  distributed: 'justify',
}
const VERTICAL: Readonly<Record<string, string>> = { center: 'middle', justify: 'middle', distributed: 'middle' }

function borderDeclaration(side: string, border: CellBorder | undefined): Declaration {
  if (!border?.style) return undefined
  const { style } = border
  // For example, `mediumDashed` becomes 1.5pt dashed and `thin` 0.5pt solid.
  const width = style === 'thick' || style === 'double' ? 2.25 : style.startsWith('medium') ? 1.5 : 0.5
  // The order of the tests decides for names that hold both words: `dashDot` matches dash first
  // and is dashed.
  const line =
    style === 'double' ? 'double' : /dash/i.test(style) ? 'dashed' : /dot|hair/i.test(style) ? 'dotted' : 'solid'
  return `border-${side}:${width}pt ${line} ${escapeHtml(border.color ?? '#000000')}`
}

/** The dialect writes number formats with a backslash before all that isn't a letter or digit. */
const formatNotation = (code: string) =>
  escapeHtml(`"${code.replace(/[^A-Za-z0-9]/g, (character) => `\\${character}`)}"`)

/** What a cell says, with its links. `look` gives what is kept of the fonts of its parts. */
function wordsHtml(
  { richText, hyperlink }: CellRecord,
  text: string,
  look: (font: CellFont | undefined) => CellFont | undefined,
): string {
  // Where there are rich parts, their own text is written and `text` is ignored.
  const content = richText?.length
    ? richText
        .map(({ font, text: part }) => {
          return `<span style="${declarations(...fontDeclarations(look(font)))}">${linesHtml(part)}</span>`
        })
        .join('')
    : linesHtml(text)
  // A target wins over a location. A location gets exactly one leading #, so `Sheet1!A1` and
  // `#Sheet1!A1` give the same link.
  const target = hyperlink?.target ?? (hyperlink?.location && `#${hyperlink.location.replace(/^#/, '')}`)
  return target ? `<a href="${escapeHtml(target)}">${content}</a>` : content
}

/** One cell alone goes into a line of text, where it looks like the words around it: a table would break the sentence. */
export function writeCellHtml(cell: CellRecord, text: string, token: string): string {
  // Bold, italic, underline, strike and raised or lowered letters remain. The default covers parts
  // that have no font.
  const words = wordsHtml(cell, text, ({ family: _family, size: _size, color: _color, ...emphasis } = {}) => emphasis)
  return `<meta charset="utf-8"><!--StartFragment--><span ${COPY_TOKEN}="${token}">${words}</span><!--EndFragment-->`
}

/** Black letters on no ground are left to where they go: a table there may have a dark one below its titles. */
export function lookOfLetters({ font, fill }: CellStyle): CellFont | undefined {
  // Once this test is passed, the font exists and its colour is black, so it can be taken apart
  // below.
  if (fill || font?.color?.toUpperCase() !== '#000000') return font
  const { color: _, ...rest } = font
  return rest
}

function cellDeclarations(style: CellStyle, width: number): string {
  const { horizontalAlignment = 'general', verticalAlignment, readingOrder, borders, numberFormat } = style
  const horizontal = horizontalAlignment in HORIZONTAL ? HORIZONTAL[horizontalAlignment] : horizontalAlignment
  // `border:none` has to stand before the sides, since a later shorthand would wipe them out. A
  // column without width still gets 1px.
  return declarations(
    'mso-ignore:padding',
    'padding:2px 4px',
    'border:none',
    `width:${Math.max(1, width)}px`,
    style.fill && `background-color:${escapeHtml(style.fill)}`,
    ...fontDeclarations(lookOfLetters(style)),
    horizontal && `text-align:${horizontal}`,
    verticalAlignment && `vertical-align:${VERTICAL[verticalAlignment] ?? verticalAlignment}`,
    readingOrder && `direction:${readingOrder === 'rightToLeft' ? 'rtl' : 'ltr'}`,
    `white-space:${style.wrapText ? 'normal' : 'nowrap'}`,
    numberFormat && `mso-number-format:${formatNotation(numberFormat)}`,
    ...(['top', 'right', 'bottom', 'left'] as const).map((side) => borderDeclaration(side, borders?.[side])),
  )
}

/**
 * One shared object for all cells without a style, so that they meet in the same entry of the map
 * below. It must not be changed.
 */
const PLAIN: CellStyle = {}

/** The declarations of a column's cells. Most cells of a large table share a few styles. */
function declarationsOfColumn(width: number): (style: CellStyle | undefined) => string {
  // Keys are compared by identity: equal styles in separate objects are each worked out once. The
  // width is part of the CSS, which is why every column has a map of its own.
  const written = new Map<CellStyle, string>()
  return (style = PLAIN) => {
    const css = written.get(style) ?? cellDeclarations(style, width)
    written.set(style, css)
    return css
  }
}

function cellHtml(cell: CellRecord, text: string, spans: string, css: string): string {
  const isNumber = typeof plainCellValue(cell) === 'number'
  const linked = wordsHtml(cell, text, (font) => font)
  // General alignment writes no text-align, so numbers get their place on the right by the
  // attribute. An explicit alignment leaves it out.
  const align = isNumber && (cell.style?.horizontalAlignment ?? 'general') === 'general' ? ' align="right"' : ''
  return `<td${spans}${align} style="${css}">${linked || '&nbsp;'}</td>`
}

const sumOf = (widths: readonly number[]) => widths.reduce((sum, width) => sum + width, 0)

/** A range in the HTML that spreadsheet programs exchange. `texts` are what its cells show; `token` marks the copy. */
export function writeSpreadsheetHtml(
  sheet: WorksheetState,
  range: CellRange,
  texts: readonly (readonly string[])[],
  token: string,
): string {
  const merges = mergesWithin(sheet, range)
  const rows = cellMatrix(sheet, range)
  // Needs a range with at least one row. Indexes count from the start of the range, hence the
  // offset to the sheet's column.
  const widths = rows[0]!.map((_, index) => columnPixelsOf(sheet, range.start.column + index))
  const styles = widths.map(declarationsOfColumn)
  const body = rows.map((row, rowIndex) => {
    const points = sheet.rowHeights[range.start.row + rowIndex]
    // The attribute is in pixels, the style in points: a row of 15 points gets height 20. Rows
    // without a stored height get neither.
    const height = points ? ` height="${Number((points / 0.75).toFixed(2))}" style="height:${points}pt"` : ''
    const cells = row.map((cell, column) => {
      // Merges are compared with indexes inside the range, and their ends are exclusive: row 1
      // with a rowSpan of 2 covers rows 1 and 2.
      const merge = merges.find(
        (area) =>
          rowIndex >= area.row &&
          rowIndex < area.row + area.rowSpan &&
          column >= area.column &&
          column < area.column + area.columnSpan,
      )
      // Only the first cell of a merge is written. Its spans take up the room of the others, which
      // would push the rest of the row aside.
      if (merge && (merge.row !== rowIndex || merge.column !== column)) return ''
      const spans =
        (merge && merge.rowSpan > 1 ? ` rowspan="${merge.rowSpan}"` : '') +
        (merge && merge.columnSpan > 1 ? ` colspan="${merge.columnSpan}"` : '')
      // A cell over several columns needs their joint width, such as 64 + 80 = 144, so it can't
      // use the CSS kept for its own column.
      const css =
        merge && merge.columnSpan > 1
          ? cellDeclarations(cell.style ?? PLAIN, sumOf(widths.slice(column, column + merge.columnSpan)))
          : styles[column]!(cell.style)
      return cellHtml(cell, texts[rowIndex]?.[column] ?? '', spans, css)
    })
    return `<tr${height}>${cells.join('')}</tr>`
  })
  const columns = widths.map((width) => `<col width="${Math.round(width)}" style="width:${width}px">`)
  // The token sits on the table, between the fragment marks, so it is part of the fragment itself.
  return (
    '<html xmlns:o="urn:schemas-microsoft-com:office:office" xmlns:x="urn:schemas-microsoft-com:office:excel" xmlns="http://www.w3.org/TR/REC-html40">' +
    '<head><meta http-equiv="Content-Type" content="text/html; charset=utf-8"><meta name="ProgId" content="Excel.Sheet">' +
    '<meta name="Generator" content="Selka Office Editor"></head><body><!--StartFragment-->' +
    `<table ${COPY_TOKEN}="${token}" border="0" cellpadding="0" cellspacing="0" style="border-collapse:collapse;border-spacing:0;width:${Math.round(sumOf(widths))}px">` +
    `${columns.join('')}<tbody>${body.join('')}</tbody></table><!--EndFragment--></body></html>`
  )
}
