/*
 * Estimates how high rows and how wide columns must be for what their cells show, and stores the
 * results in the row and column formats. Row fitting walks the populated cells block by block and
 * feeds two estimates, one with wrapping and one without; comparing them later tells why a row is
 * high. Column fitting takes the widest text of a column and turns its pixels into a file width.
 * Measuring goes through one cache per call, keyed by style and text numbers, so a cache must not
 * outlive a change to styles or texts.
 */
import {
  type CellStyle,
  columnWidthFor,
  estimateCellTextHeight,
  estimateCellTextWidth,
  RowHeightEstimate,
  type SpreadsheetActionOf,
} from '@/spreadsheet/session/model'
import { fileWidthFromCharacters } from '../package/read/sheet-settings'
import { finish, type Steps } from '@/kernels/frame'
import {
  type Area,
  type CellPage,
  EMPTY,
  formatScalar,
  isPopulatedIn,
  LAST_ROW,
  NUMBER,
  OWN_TEXT,
  PAGE_ROWS,
  pageValue,
  type Sheet,
  TEXT,
} from '../store'
import { MEASURED_CELLS } from './automatic-heights'
import type { ActionContext } from './context'
import { formatColumns, formatRows } from './row-column-formats'

export function* fitRows(
  { sheet: reference, index, count }: SpreadsheetActionOf<'row.autofit'>,
  context: ActionContext,
): Steps<number> {
  // Formula results are measured like other content, so the calculation comes before the first
  // cell is read.
  yield* context.calculateInSteps()
  const record = context.record(context.sheet(reference))
  const sheet = context.edit(reference)
  const needed = new RowHeightEstimate(record, index, count)
  /** Without regard to wrapping. */
  const plain = new RowHeightEstimate(record, index, count)
  const lines = new TextLines(context)
  let cells = 0
  // A block holds 256 rows. Rows 300 to 599 (index 300, count 300) lie in blocks 1 and 2: block 1
  // gives `from` 44 and `to` 256, block 2 gives 0 and 88. Rows past the last block hold nothing
  // and are not visited.
  for (let block = index >>> 8; block <= (index + count - 1) >>> 8 && block < sheet.cells.blocks.length; block++) {
    const pages = sheet.cells.blocks[block]?.pages ?? []
    const from = Math.max(index - block * PAGE_ROWS, 0)
    const to = Math.min(index + count - block * PAGE_ROWS, PAGE_ROWS)
    for (let column = 0; column < Math.min(pages.length, record.columnCount); column++) {
      const page = pages[column]
      for (let at = from; page && at < to && at < page.kinds.length; at++) {
        if (!isPopulatedIn(page, at)) continue
        cells++
        const row = block * PAGE_ROWS + at
        // The estimate hands in the width, so a cell is measured for the room it really has. Both
        // estimates must see the same cells, or their comparison below means nothing.
        needed.add(row, column, (width) => lines.height(page, at, width, true))
        plain.add(row, column, (width) => lines.height(page, at, width, false))
      }
    }
    yield (block * PAGE_ROWS - index) / count
  }
  // Merged cells are measured apart from the loop above, at the width that the estimate passes.
  // Where no page exists, an empty text stands in and gives the height of a line.
  const heightAt = (wraps: boolean) => (row: number, column: number, width: number) => {
    const page = sheet.cells.pageAt(row, column)
    return page ? lines.height(page, row & 255, width, wraps) : estimateCellTextHeight('', undefined, width)
  }
  needed.addMerges(heightAt(true))
  plain.addMerges(heightAt(false))
  // Heights up to this one are not stored. With a default of 15 the limit is still 21, so a row
  // that needs 20 gets no height of its own.
  const usual = Math.max(record.defaultRowHeight ?? 21, 21)
  for (let first = index; first < index + count; first += ROWS_AT_ONCE) {
    formatRows(context, sheet, first, Math.min(first + ROWS_AT_ONCE, index + count) - 1, (format, row) => {
      const height = needed.heightOf(row)
      // Rows that need more only because text wraps get no height where the grid measures them.
      const isStored = height > usual && (plain.heightOf(row) === height || cells > MEASURED_CELLS)
      // Clearing `customHeight` makes the row follow its content again: the functions that forget
      // outdated heights skip rows where it is set.
      return { ...format, height: isStored ? height : undefined, customHeight: false }
    })
    yield
  }
  return count
}

const ROWS_AT_ONCE = 16_384

/** Columns without any text keep their width. */
export function* fitColumns(
  { sheet: reference, index, count }: SpreadsheetActionOf<'column.autofit'>,
  context: ActionContext,
): Steps<number> {
  yield* context.calculateInSteps()
  const sheet = context.edit(reference)
  const lines = new TextLines(context)
  const widths = new Map<number, number>()
  // Columns right of the used area have no text to fit. In an empty sheet `last` is -1, the loop
  // doesn't run and the result is 0.
  const last = Math.min(index + count - 1, sheet.cells.usedArea()?.right ?? -1)
  for (let column = index; column <= last; column++) {
    const pixels = yield* widestText(sheet, column, lines)
    if (pixels > 0) widths.set(column, fileWidthFromCharacters(columnWidthFor(pixels)))
    yield (column - index + 1) / (last - index + 1)
  }
  // Formats change after the last yield, so a run that stops while measuring leaves all widths as
  // they were.
  for (const [column, width] of widths) {
    formatColumns(context, sheet, column, column, (format) => ({ ...format, width, customWidth: true }))
  }
  return widths.size
}

/** Makes columns as wide as the texts of an area. Those that hold other texts, too, get no narrower by it. */
export function fitColumnsTo(context: ActionContext, { key }: Sheet, area: Area): void {
  const sheet = context.edit(`sheet-${key}`)
  const lines = new TextLines(context)
  const usual = fileWidthFromCharacters(sheet.settings.defaultColumnWidth ?? 15.29)
  for (let column = area.left; column <= area.right; column++) {
    // Runs the measuring to its end at once, since this function is no generator and can't pass on
    // the pauses.
    const pixels = finish(widestText(sheet, column, lines, area))
    if (!pixels) continue
    const needed = fileWidthFromCharacters(columnWidthFor(pixels))
    const isShared = hasTextsOutside(sheet, column, area)
    formatColumns(context, sheet, column, column, (format) => {
      const { width = usual } = format
      // With 12 needed, a column of 20 stays at 20 if it is shared and shrinks to 12 if not; a
      // column of 8 grows to 12 either way.
      return isShared && width >= needed ? format : { ...format, width: needed, customWidth: true }
    })
  }
}

function hasTextsOutside({ cells }: Sheet, column: number, { top, bottom }: Area): boolean {
  return cells.blocks.some((block, number) => {
    const first = number * PAGE_ROWS
    // A block that lies wholly inside the area can't hold anything outside it. For rows 100 to
    // 700, block 1 (256 to 511) is skipped, while blocks 0 and 2 are searched cell by cell.
    if (first >= top && first + PAGE_ROWS - 1 <= bottom) return false
    return block?.pages[column]?.kinds.some((kind, at) => kind !== EMPTY && (first + at < top || first + at > bottom))
  })
}

function* widestText(
  sheet: Sheet,
  column: number,
  lines: TextLines,
  { top: first, bottom: last }: Pick<Area, 'top' | 'bottom'> = { top: 0, bottom: LAST_ROW },
): Steps<number> {
  // A title over several columns says nothing of this one.
  const titles = new Set(sheet.merges.flatMap(({ top, left, right }) => (left === column && right > left ? [top] : [])))
  let pixels = 0
  // `entries` also visits gaps in the list, and the default gives them no pages. Block numbers,
  // and the rows computed from them, therefore stay right.
  for (const [block, { pages } = { pages: [] }] of sheet.cells.blocks.entries()) {
    const page = pages[column]
    for (let at = 0; page && at < page.kinds.length; at++) {
      const row = block * PAGE_ROWS + at
      if (page.kinds[at] === EMPTY || row < first || row > last || titles.has(row)) continue
      pixels = Math.max(pixels, lines.width(page, at))
    }
    // Pauses every 2,048 rows and carries no progress: callers report that by column.
    if (block % 8 === 0) yield
  }
  return pixels
}

/** Rows whose texts need most room in a column, by an estimate: whoever can measure texts needs to look at these only. */
export function* widestRows(
  view: Pick<ActionContext, 'workbook' | 'looks'>,
  sheet: Sheet,
  column: number,
): Steps<number[]> {
  const lines = new TextLines(view)
  const titles = new Set(sheet.merges.flatMap(({ top, left, right }) => (left === column && right > left ? [top] : [])))
  /** Rows by width: texts that are estimated alike may differ. */
  const found = new Map<number, number>()
  let least = 0
  for (const [block, { pages } = { pages: [] }] of sheet.cells.blocks.entries()) {
    const page = pages[column]
    for (let at = 0; page && at < page.kinds.length; at++) {
      const row = block * PAGE_ROWS + at
      if (page.kinds[at] === EMPTY || (titles.size && titles.has(row))) continue
      const width = lines.width(page, at)
      // `least` stays 0 until the list has overflowed once. If widths 1 to 25 arrive in turn, the
      // last makes 25 entries, 1 is dropped and `least` becomes 2; from then on widths up to 2 are
      // passed over. Of equal widths the first row stays.
      if (width <= least || found.has(width)) continue
      found.set(width, row)
      if (found.size <= MOST_WIDEST) continue
      found.delete(Math.min(...found.keys()))
      least = Math.min(...found.keys())
    }
    if (block % 8 === 0) yield
  }
  // The rows come in the order in which they were found, not by width.
  return [...found.values()]
}

const MOST_WIDEST = 24

/** What a look means for the size of its cells. */
interface Look {
  readonly style: CellStyle
  /** Points of one line. */
  readonly line: number
  /** Whether numbers of the same length take the same room under its number format. */
  readonly isEven: boolean
}

/** Whole numbers without a format of their own show all digits. */
const isShortInteger = (value: number, { numberFormat = 'General' }: CellStyle) =>
  numberFormat === 'General' && Number.isInteger(value) && Math.abs(value) < 1e10

/** Points that a turned text takes upwards, or letters that stand above one another. */
function rotatedHeight(text: string, { font, textRotation = 0 }: CellStyle, line: number): number {
  // Each character takes a line of its own here, so the width of the text plays no part.
  if (textRotation === 255) return Math.min(409, text.length * line)
  // Values above 90 turn the text the other way: 135 becomes 45 degrees, which takes the same
  // height.
  const angle = ((textRotation > 90 ? textRotation - 90 : textRotation) * Math.PI) / 180
  // The factor 0.75 turns pixels into points. A text 100 pixels wide at 90 degrees needs 75
  // points, and 78 with the margin added below.
  const height = estimateCellTextWidth(text, font) * 0.75 * Math.sin(angle) + line * Math.cos(angle)
  return Math.min(409, Math.max(line, height + 3))
}

/** Measures texts of cells, each text and look once: long columns hold the same ones again and again. */
class TextLines {
  private readonly looks = new Map<number, Look>()
  /**
   * By style number, then by text number or by a string for the length of a number. A map keeps 3
   * and '3' apart, so the two kinds of key can't meet.
   */
  private readonly widths = new Map<number, Map<number | string, number>>()
  private readonly heights = new Map<string, number>()
  private readonly breaks = new Map<number, boolean>()

  constructor(private readonly context: Pick<ActionContext, 'workbook' | 'looks'>) {}

  private look(index: number): Look {
    let look = this.looks.get(index)
    if (!look) {
      // Cells store a style's index plus one, and 0 for none, which falls back to the first style.
      const style = this.context.looks.full(index ? index - 1 : 0)
      const { wrapText: _, ...plain } = style
      // Quoted words, escaped characters, padding and brackets are the same for each number, so
      // they go first. `0.0" km"` leaves `0.0` and is even; `0.00E+00` keeps its letter and isn't,
      // nor is General.
      const code = (style.numberFormat ?? 'General').replace(/"[^"]*"|\\.|_.|\[[^\]]*\]/g, '')
      look = { style, line: estimateCellTextHeight('', plain, 1), isEven: !/[a-z?]/i.test(code) }
      this.looks.set(index, look)
    }
    return look
  }

  private text(page: CellPage, at: number): string {
    const { workbook } = this.context
    return formatScalar(workbook, pageValue(page, at, workbook.texts), page.styles?.[at] ?? 0)
  }

  /** Points that a cell needs at a width. */
  height(page: CellPage, at: number, width: number, wraps: boolean): number {
    const number = page.styles?.[at] ?? 0
    const { style, line } = this.look(number)
    const kind = page.kinds[at]
    const isText = kind === TEXT || kind === OWN_TEXT
    // Numbers only have the lines of their format.
    const isWrapped = wraps && style.wrapText === true && (isText || !!style.numberFormat?.includes('\n'))
    // Comes before the checks for wrapping, as the column's width doesn't matter to a turned text.
    if (kind !== EMPTY && style.textRotation) return rotatedHeight(this.text(page, at), style, line)
    if (kind === EMPTY || (!isText && !isWrapped)) return line
    const measure = () => estimateCellTextHeight(this.text(page, at), { ...style, wrapText: isWrapped }, width)
    // Shared texts have a number to be remembered by; texts of a cell's own and numbers are
    // measured each time.
    if (kind !== TEXT) return measure()
    const text = page.numbers[at]!
    if (!isWrapped && !this.hasBreaks(text)) return line
    // The width counts only for wrapped text. Text 7 in style 3 at width 64 gives '7 3 64', but
    // without wrapping one entry serves all widths.
    const key = `${text} ${number} ${isWrapped ? width : ''}`
    let height = this.heights.get(key)
    if (height === undefined) this.heights.set(key, (height = measure()))
    return height
  }

  private hasBreaks(text: number): boolean {
    let known = this.breaks.get(text)
    if (known === undefined) {
      this.breaks.set(text, (known = this.context.workbook.texts.get(text).includes('\n')))
    }
    return known
  }

  /** Pixels of a cell's longest line. */
  width(page: CellPage, at: number): number {
    const number = page.styles?.[at] ?? 0
    const { style, isEven } = this.look(number)
    const measure = () => estimateCellTextWidth(this.text(page, at), style.font)
    const value = page.numbers[at]!
    let key: number | string
    if (page.kinds[at] === TEXT) key = value
    else if (page.kinds[at] === NUMBER && value !== 0 && (isEven || isShortInteger(value, style))) {
      key = `${value < 0 ? '-' : ''}${Math.floor(Math.log10(Math.abs(value)))}`
    } else return measure()
    let widths = this.widths.get(number)
    if (!widths) this.widths.set(number, (widths = new Map()))
    let width = widths.get(key)
    if (width === undefined) widths.set(key, (width = measure()))
    return width
  }
}
