import { hexOfChannels } from '@/graphics/colour'
import {
  type OfficeTableBorder,
  type OfficeTableCell,
  type OfficeTableCellFormat,
  type OfficeTablePayload,
  portableLink,
} from '@/graphics/payloads'
import { writtenScript } from '@/text/equations'
import {
  type WorkbookState,
  type CellBorder,
  type CellFont,
  type CellInput,
  type CellRange,
  type CellRecord,
  type CellStyle,
  columnPixelsOf,
  estimateTextWidth,
  plainCellValue,
  type WorksheetState,
} from '../../session'
import { parseCellInput, type ParsedCellInput, pastedInputReader } from '../formula/cell-input'
import { cellMatrix, type CopiedMerge, mergesWithin } from './spreadsheet-payload'

/** Drops members without a value, so that records stay short. */
export function present<T extends object>(record: T): T {
  const shown: Partial<T> = {}
  for (const key in record) if (record[key] !== undefined) shown[key] = record[key]
  return shown as T
}

const fontFormat = (font: CellFont | undefined): OfficeTableCellFormat =>
  present({
    fontFamily: font?.family,
    fontSizePt: font?.size,
    bold: font?.bold,
    italic: font?.italic,
    underline: font?.underline === undefined ? undefined : Boolean(font.underline),
    strike: font?.strike,
    color: font?.color,
  })

const HORIZONTAL = {
  left: 'left',
  center: 'center',
  right: 'right',
  justify: 'justify',
  distributed: 'justify',
  fill: 'center',
  centerContinuous: 'center',
  general: undefined,
} as const
const VERTICAL = { top: 'top', center: 'middle', justify: 'middle', distributed: 'middle', bottom: 'bottom' } as const

const BORDER_WIDTHS: Readonly<Record<string, number>> = { medium: 1.5, thick: 2.25, double: 2.25 }

function tableBorder(border: CellBorder | undefined): OfficeTableBorder | undefined {
  if (!border?.style) return undefined
  const { style, color } = border
  const line =
    style === 'double' ? 'double' : /dash/i.test(style) ? 'dashed' : /dot|hair/i.test(style) ? 'dotted' : 'solid'
  return present({ style: line, widthPt: BORDER_WIDTHS[style] ?? (style.startsWith('medium') ? 1.5 : 0.75), color })
}

function cellFormat(style: CellStyle): OfficeTableCellFormat {
  const { borders } = style
  const sides = borders && {
    top: tableBorder(borders.top),
    right: tableBorder(borders.right),
    bottom: tableBorder(borders.bottom),
    left: tableBorder(borders.left),
  }
  return present({
    ...fontFormat(style.font),
    fill: style.fill,
    horizontalAlign: style.horizontalAlignment && HORIZONTAL[style.horizontalAlignment],
    verticalAlign: style.verticalAlignment && VERTICAL[style.verticalAlignment],
    wrapText: style.wrapText,
    numberFormat: style.numberFormat,
    borders: sides && present(sides),
  })
}

/** Sheets put numbers on the right without saying so. */
const sidedFormat = (format: OfficeTableCellFormat | undefined, kind: string): OfficeTableCellFormat | undefined =>
  kind === 'number' && !format?.horizontalAlign ? { ...format, horizontalAlign: 'right' } : format

type FormatOf = (style: CellStyle, kind: string) => OfficeTableCellFormat | undefined

/** Most cells of a large table share a few styles. */
function formatsOnce(): FormatOf {
  const formats = {
    number: new Map<CellStyle, OfficeTableCellFormat>(),
    other: new Map<CellStyle, OfficeTableCellFormat>(),
  }
  return (style, kind) => {
    const known = formats[kind === 'number' ? 'number' : 'other']
    const format = known.get(style) ?? sidedFormat(cellFormat(style), kind)!
    known.set(style, format)
    return format
  }
}

function tableCell(cell: CellRecord, shown: string, formatOf: FormatOf): OfficeTableCell {
  // Cells of other editors get no raised letters.
  const written = cell.richText?.map((run) => ({ ...run, text: writtenScript(run.text, run.font?.verticalAlign) }))
  const text = written?.map((run) => run.text).join('') ?? shown
  const given = plainCellValue(cell)
  const value = written && typeof given === 'string' ? text : given
  const kind = typeof value as 'string' | 'number' | 'boolean'
  const hyperlink = portableLink(cell.hyperlink?.target)
  const runs = written ?? (hyperlink ? [{ text, font: cell.style?.font }] : undefined)
  // The link is the whole cell's, but its words can say which of them are meant.
  const hasLinkedWords = runs?.some(({ font }) => font?.underline)
  const { readingOrder } = cell.style ?? {}
  return present({
    text,
    rightToLeftLines: readingOrder && (readingOrder === 'rightToLeft' ? text.split('\n').map((_, line) => line) : []),
    value: value ?? undefined,
    valueType: value === null ? 'blank' : kind,
    formula: cell.formula,
    format: cell.style ? formatOf(cell.style, kind) : sidedFormat(undefined, kind),
    richText: runs?.map((run) => {
      const link = hasLinkedWords && !run.font?.underline ? undefined : hyperlink
      return present({ text: run.text, format: fontFormat(run.font), hyperlink: link })
    }),
  })
}

/** About how wide a line of text is, in pixels, with the room at its ends. */
const lineWidth = (text: string, { size = 11, bold = false }: CellFont = {}) =>
  text.length * size * (96 / 72) * (bold ? 0.56 : 0.52) + 8

/** Pixels. Such columns are often a raster, in which words cross several. */
const NARROW = 60

/**
 * Texts run on over empty neighbours in a sheet; elsewhere they break within their own column. Titles and notes above or
 * below a table, and what would stand there letter by letter or be torn within a word, get the room of their neighbours.
 */
function withRoomForTexts(
  cells: readonly OfficeTableCell[],
  records: readonly CellRecord[],
  widths: readonly number[],
) {
  const shown = [...cells]
  const isAlone = cells.filter(({ text }) => text !== '').length === 1
  for (const [column, cell] of cells.entries()) {
    const { wrapText, horizontalAlignment = 'general', font } = records[column]?.style ?? {}
    const isLeft = horizontalAlignment === 'general' || horizontalAlignment === 'left'
    if (cell.valueType !== 'string' || wrapText || !isLeft || cell.columnSpan || cell.covered) continue
    const isFree = (one: OfficeTableCell | undefined) =>
      one !== undefined && one.text === '' && one.formula === undefined && !one.columnSpan && !one.covered
    let missing = lineWidth(cell.text, font) - widths[column]!
    const isTorn =
      widths[column]! < NARROW && cell.text.split(/\s+/).some((word) => lineWidth(word, font) > 1.3 * widths[column]!)
    if (!isAlone && !isTorn && missing < 2 * widths[column]!) continue
    let last = column
    while ((missing > 0 || (isAlone && last > column)) && isFree(cells[last + 1])) missing -= widths[++last]!
    if (last === column || cell.text.includes('\n')) continue
    shown[column] = { ...cell, rowSpan: 1, columnSpan: last - column + 1 }
    for (let under = column + 1; under <= last; under++) shown[under] = { ...cells[under]!, covered: true }
  }
  return shown
}

/**
 * How many rows of whole columns other editors get: those below the last text only have a look, and would fill page after
 * page.
 */
export function rowsWithTexts(texts: readonly (readonly string[])[], merges: readonly CopiedMerge[]): number {
  const last = texts.findLastIndex((row) => row.some((text) => text !== ''))
  return Math.max(1, last + 1, ...merges.map(({ row, rowSpan }) => (row <= last ? row + rowSpan : 0)))
}

/** A range as the portable table that all editors read. `texts` are what its cells show. */
export function createOfficeTable(
  sheet: WorksheetState,
  range: CellRange,
  texts: readonly (readonly string[])[],
): OfficeTablePayload {
  const merges = mergesWithin(sheet, range)
  const records = cellMatrix(sheet, range)
  const formatOf = formatsOnce()
  const cells = records.map((row, rowIndex) =>
    row.map((cell, columnIndex): OfficeTableCell => {
      const entry = tableCell(cell, texts[rowIndex]?.[columnIndex] ?? '', formatOf)
      const merge = merges.find(
        ({ row: top, column: left, rowSpan, columnSpan }) =>
          rowIndex >= top && rowIndex < top + rowSpan && columnIndex >= left && columnIndex < left + columnSpan,
      )
      if (!merge) return entry
      const isFirst = merge.row === rowIndex && merge.column === columnIndex
      return isFirst ? { ...entry, rowSpan: merge.rowSpan, columnSpan: merge.columnSpan } : { ...entry, covered: true }
    }),
  )
  const columnWidthsPx = cells[0]!.map((_, index) => columnPixelsOf(sheet, range.start.column + index))
  const rows = cells.map((row, rowIndex) => withRoomForTexts(row, records[rowIndex]!, columnWidthsPx))
  return { kind: 'office-table', version: 1, source: 'xlsx', rows, columnWidthsPx }
}

const TRANSLUCENT = /^rgba\(\s*([\d.]+),\s*([\d.]+),\s*([\d.]+),\s*([\d.]+)\s*\)$/

/** Sheets have opaque colours only: what shone through elsewhere looks as it did on white. */
function opaqueColor(color: string | undefined): string | undefined {
  const [, ...numbers] = (color && TRANSLUCENT.exec(color)) || []
  if (numbers.length === 0) return color
  const [red, green, blue, alpha] = numbers.map(Number) as [number, number, number, number]
  const rgb = [red, green, blue].map((channel) => channel * alpha + 255 * (1 - alpha)) as [number, number, number]
  return `#${hexOfChannels({ rgb, alpha: 1 })}`
}

const cellFont = (format: OfficeTableCellFormat): CellFont =>
  present({
    family: format.fontFamily,
    size: format.fontSizePt,
    bold: format.bold,
    italic: format.italic,
    underline: format.underline,
    strike: format.strike,
    color: opaqueColor(format.color),
  })

/** Cells say by their letters that they are linked. */
export const LINK_COLOR = '#467886'
const linkedFont = (font: CellFont = {}): CellFont => ({ ...font, color: font.color ?? LINK_COLOR, underline: true })

export const cellBorder = (border: OfficeTableBorder | undefined): CellBorder | undefined => {
  if (!border || border.style === 'none') return undefined
  const { style = 'solid', widthPt = 0.75, color } = border
  const solid = widthPt >= 2 ? 'thick' : widthPt >= 1.25 ? 'medium' : 'thin'
  return present({ style: style === 'solid' ? solid : style, color: opaqueColor(color) })
}

/** A cell from another editor's table. Text that looks like a formula stays text. */
export function cellFromOfficeTable(
  { value, text, format: given, richText, rightToLeftLines }: OfficeTableCell,
  locale: WorkbookState['locale'] = {},
  read = (said: string): ParsedCellInput => parseCellInput(said, { locale }),
): CellInput {
  const typed = typeof value === 'string' || value === undefined ? read(text) : { value }
  const asked = 'numberFormat' in typed ? typed.numberFormat : undefined
  const format = given ?? (asked === undefined && !rightToLeftLines ? undefined : {})
  const borders = format?.seenBorders ?? format?.borders
  const style: CellStyle | undefined = format && {
    ...present({
      font: cellFont(format),
      fill: opaqueColor(format.fill),
      numberFormat: format.numberFormat ?? asked,
      horizontalAlignment: format.horizontalAlign,
      verticalAlignment: format.verticalAlign === 'middle' ? ('center' as const) : format.verticalAlign,
      wrapText: format.wrapText ?? (text.includes('\n') || undefined),
      // A cell has one direction for all its lines.
      readingOrder: rightToLeftLines && (rightToLeftLines.includes(0) ? 'rightToLeft' : 'leftToRight'),
      borders:
        borders &&
        present({
          top: cellBorder(borders.top),
          right: cellBorder(borders.right),
          bottom: cellBorder(borders.bottom),
          left: cellBorder(borders.left),
        }),
    }),
  }
  const target = richText?.find(({ hyperlink }) => hyperlink)?.hyperlink
  const isLink = target !== undefined && richText!.every(({ hyperlink, text: words }) => hyperlink || !words.trim())
  const shown = 'formula' in typed ? text : typed.value
  // Letters have looks of their own, numbers don't.
  const runs = typeof shown === 'string' ? richText : undefined
  return present({
    value: shown,
    style: isLink ? { ...style, font: linkedFont(style?.font) } : style,
    hyperlink: target === undefined ? undefined : { target },
    richText: runs?.map((run) => {
      const font = run.format && cellFont(run.format)
      return present({ text: run.text, font: run.hyperlink ? linkedFont(font) : font })
    }),
  })
}

export interface CopiedCells {
  readonly cells: readonly (readonly CellInput[])[]
  readonly merges: readonly CopiedMerge[]
}

export function cellsFromOfficeTable({ rows }: OfficeTablePayload, locale: WorkbookState['locale'] = {}): CopiedCells {
  const texts = rows.map((row) => row.map(({ text }) => text))
  const read = pastedInputReader(texts, { locale })
  return {
    cells: rows.map((row) =>
      row.map((cell, column) => cellFromOfficeTable(cell, locale, (text) => read(text, column))),
    ),
    merges: rows.flatMap((row, rowIndex) =>
      row.flatMap(({ rowSpan = 1, columnSpan = 1 }, column) =>
        rowSpan > 1 || columnSpan > 1 ? [{ row: rowIndex, column, rowSpan, columnSpan }] : [],
      ),
    ),
  }
}

/** What its cells say, without their looks. In its plain text, lines and paragraphs around it would be cells, too. */
export const valuesFromOfficeTable = (
  table: OfficeTablePayload,
  locale?: WorkbookState['locale'],
): CopiedCells['cells'] =>
  cellsFromOfficeTable(table, locale).cells.map((row) =>
    row.map(({ value, style }): CellInput => {
      const { numberFormat, wrapText } = style ?? {}
      return present({ value, style: style && present({ numberFormat, wrapText }) })
    }),
  )

/** Breaks the lines of a table from another editor where they don't fit columns of so many pixels. */
export function withBreaksWithin({ cells, merges }: CopiedCells, widths: readonly number[]): CopiedCells['cells'] {
  const widthOf = (row: number, column: number) => {
    const { columnSpan = 1 } = merges.find((one) => one.row === row && one.column === column) ?? {}
    return widths.slice(column, column + columnSpan).reduce((sum, width) => sum + width, 0)
  }
  const isTooLong = ({ value, style }: CellInput, width: number) => {
    const { size = 12, family, bold } = style?.font ?? {}
    return typeof value === 'string' && estimateTextWidth(value, size, family, bold) > width - 6
  }
  const withStyle = (cell: CellInput, style: CellStyle): CellInput => ({ ...cell, style: { ...style, ...cell.style } })
  return cells.map((row, at) => {
    const broken = row.map((cell, column) =>
      isTooLong(cell, widthOf(at, column)) ? withStyle(cell, { wrapText: true }) : cell,
    )
    // Beside several lines, others begin at the top in documents.
    const isHigh = broken.some(({ style }) => style?.wrapText)
    return isHigh ? broken.map((cell) => withStyle(cell, { verticalAlignment: 'top' })) : broken
  })
}
