/*
 * Turns the bytes of a sheet's rows and cells into values, formats, formulas and extras in the
 * pages of its grid. One row tag or one whole cell is read at a time; where the window ends too
 * early, more bytes are fetched and that stretch is read again from its start. Rows and cells
 * without an address follow the one before them. Odd markup raises a doubt flag and reading goes
 * on, while impossible addresses, a cut-off end and too many cells throw. Array areas are gathered
 * on the way and spread over their cells at the end.
 */
import { decodeXmlEntities } from '@/ooxml'
import { KernelFailure, type Steps } from '@/kernels/frame'
import {
  type ArrayArea,
  BOOLEAN,
  type CellExtras,
  CellError,
  type CellGrid,
  type CellPage,
  type ColumnFormat,
  ERROR,
  type FormulaKind,
  LAST_COLUMN,
  LAST_ROW,
  NUMBER,
  OWN_TEXT,
  TEXT,
  type Workbook,
} from '../../store'
import type { Palette } from '../../styles/color'
import { anchorAttributesIn, anchorsOf } from './anchors'
import { type ByteWindow, decodeUtf8, parseDecimal } from '../bytes/byte-window'
import { unescapeCellText } from '../cell-text'
import { isFilledFrom } from '../filled-formula'
import { dateSerialFromIso } from '../iso-date'
import { parseArea } from '../references'
import { readRowFormat } from '../row-attributes'
import { readInlineText } from './shared-strings'

/** Cells of all sheets together. */
export const MOST_CELLS = 5_000_000

export interface SheetDataOptions {
  readonly workbook: Workbook
  readonly sheet: number
  readonly cells: CellGrid
  /** Formats that empty cells have unless they say otherwise. */
  readonly columns: readonly ColumnFormat[]
  /** Numbers of the metadata entries that mark formulas whose result spills. */
  readonly dynamicArrays: ReadonlySet<number>
  readonly palette: Palette
  /** Cells that may still be read. */
  readonly budget: number
  /** Attributes that are reported with cells. */
  readonly anchorAttributes: readonly string[]
  /** How many shared texts the file has. */
  readonly texts: number
  /** How many cell formats it has. */
  readonly formats: number
}

/** How far the shared texts and formats go that cells name though the file has lost them; 0 where none is missing. */
export interface MissingEnds {
  readonly texts: number
  readonly formats: number
}

export interface SheetData {
  /**
   * Areas by their number, counted from 1. The cells that an area fills hold that number negated
   * in place of a formula number.
   */
  readonly arrays: ReadonlyMap<number, ArrayArea>
  /**
   * Cells that were kept. Empty ones that say nothing beyond their row or column are left out.
   */
  readonly count: number
  /** Some tags made no sense: cells may be missing or stand elsewhere. */
  readonly isDoubtful: boolean
  readonly missingEnds: MissingEnds
}

/**
 * The last normal formula met in a column, against which the next one further down is compared so
 * that both can share a number.
 */
interface FilledColumn {
  row: number
  source: string
  attributes: string
  number: number
}

const VALUE_ERROR = CellError.of('#VALUE!').code

const LESS = 60
const GREATER = 62
const SLASH = 47
const QUOTE = 34
const EQUALS = 61

/**
 * Reads the rows and cells of a sheet from the bytes after `<sheetData>` into its grid, in one pass and without making
 * anything for a single cell. Leaves the window after the closing tag.
 */
export function readSheetData(window: ByteWindow, prefix: string, options: SheetDataOptions): Steps<SheetData> {
  return new SheetDataReader(window, prefix, options).read()
}

class SheetDataReader {
  /**
   * One before the first row, so that a first row without a number becomes row 0. The column
   * starts at −1 in each row for the same reason.
   */
  private row = -1
  private column = -1
  private count = 0
  private isDoubtful = false
  private readonly missingEnds = { texts: 0, formats: 0 }
  private isInRow = false
  /**
   * Which block of 256 rows `pages` belongs to; −1 matches no row, so the first cell fetches its
   * block.
   */
  private blockIndex = -1
  private pages: (CellPage | undefined)[] = []
  private readonly arrays = new Map<number, ArrayArea>()
  /**
   * Formula numbers by the `si` of their group, for cells that name the group without repeating
   * its formula.
   */
  private readonly shared = new Map<string, number>()
  private readonly above: (FilledColumn | undefined)[] = []
  /**
   * Row formats by the text of their attributes, so that rows written alike are parsed and added
   * once.
   */
  private readonly rowFormats = new Map<string, number>()

  /** Bytes of the prefix and colon before each element's name. */
  private readonly prefix: number

  constructor(
    private readonly window: ByteWindow,
    private readonly prefixText: string,
    private readonly options: SheetDataOptions,
  ) {
    this.prefix = prefixText ? prefixText.length + 1 : 0
  }

  /**
   * Drives the window: a positive result is the new position, `PARTIAL` asks for more bytes and
   * gives way to the caller before the same stretch is tried again. If no more bytes come, the
   * sheet was cut off.
   */
  *read(): Steps<SheetData> {
    const { window } = this
    for (;;) {
      const next = this.readTag(window.bytes, window.position, window.end)
      if (next > 0) window.position = next
      else if (next === DONE) break
      else if (window.more()) yield
      else throw damaged('the sheet ends within its cells')
    }
    // This has to wait for the last cell, since a cell within an area may bring its own formula,
    // which must stay.
    this.markArrays()
    return { arrays: this.arrays, count: this.count, isDoubtful: this.isDoubtful, missingEnds: this.missingEnds }
  }

  /** Reads the next row tag or whole cell. Gives the position after it, `PARTIAL` or `DONE`. */
  private readTag(b: Uint8Array, from: number, end: number): number {
    let i = from
    // Between tags there may be white space; any other byte is stray text.
    while (i < end && b[i] !== LESS) if (b[i++]! > 32) this.isDoubtful = true
    // Where the local name starts in an opening tag. In a closing tag the slash moves everything
    // on, so the name starts at `name + 1` there.
    const name = i + 1 + this.prefix
    if (name + 2 >= end) return PARTIAL
    if (b[name] === 99 && isNameEnd(b[name + 1]!)) return this.readCell(b, name + 1, end)
    if (b[name] === 114 && b[name + 1] === 111) {
      const close = b.indexOf(GREATER, name)
      // `indexOf` looks through the whole array, also past `end`, so a hit out there counts as not
      // found.
      if (close < 0 || close >= end) return PARTIAL
      // A row that opens while another is still open means that a closing tag was lost.
      if (this.isInRow || !isNameEnd(b[name + 3]!) || !isInTag(b, i + 1, close)) this.isDoubtful = true
      this.isInRow = b[close - 1] !== SLASH
      this.readRow(b, name + 3, close)
      return close + 1
    }
    if (b[i + 1] === 33 || b[i + 1] === 63) return skipMarkup(b, i, end)
    const close = b.indexOf(GREATER, i)
    if (close < 0 || close >= end) return PARTIAL
    // Opening tags that are neither rows nor cells give an empty name here and so end up as
    // doubtful.
    const ended = b[i + 1] === SLASH ? decodeUtf8(b, i + 2 + this.prefix, close).trim() : ''
    if (ended === 'row' && this.isInRow) this.isInRow = false
    else if (ended !== 'sheetData' || this.isInRow) this.isDoubtful = true
    if (ended === 'sheetData') {
      // `DONE` carries no position, so the window is moved here.
      this.window.position = close + 1
      return DONE
    }
    return close + 1
  }

  private readRow(b: Uint8Array, from: number, close: number): void {
    let row = this.row + 1
    let rest = ''
    let i = from
    while (i < close) {
      while (i < close && b[i]! <= 32) i++
      const start = i
      while (i < close && b[i] !== EQUALS) i++
      if (i >= close) break
      const nameEnd = endOfName(b, i)
      while (i < close && b[i] !== QUOTE && b[i] !== 39) i++
      const quote = b[i]
      const valueStart = ++i
      while (i < close && b[i] !== quote) i++
      // The file counts rows from 1 and the grid from 0: `r="5"` gives row 4.
      if (nameEnd - start === 1 && b[start] === 114) row = parseDecimal(b, valueStart, i) - 1
      // "spans" only helps readers that go cell by cell.
      else if (!(nameEnd - start === 5 && b[start] === 115 && b[start + 1] === 112))
        rest += ` ${decodeUtf8(b, start, i + 1)}`
      i++
    }
    // Written as a negation so that NaN, which passes no comparison, is refused too.
    if (!(row >= 0 && row <= LAST_ROW)) throw damaged('a row has no valid number')
    this.row = row
    this.column = -1
    if (rest) {
      let format = this.rowFormats.get(rest)
      if (format === undefined) {
        const { style, ...others } = readRowFormat(rest)
        // A format past the file's last one is recorded as missing and left off the row, whose
        // other settings stay.
        const isLost = style !== undefined && style > this.options.formats
        if (isLost) this.missingEnds.formats = Math.max(this.missingEnds.formats, style)
        format = this.options.workbook.rowFormats.add(isLost || style === undefined ? others : { ...others, style })
        this.rowFormats.set(rest, format)
      }
      this.options.cells.setRowFormat(row, format)
    }
  }

  /** Reads a whole cell from the end of its name on. */
  private readCell(b: Uint8Array, from: number, end: number): number {
    // Nothing of the address, count or grid is changed until the closing tag has been found, so
    // giving up with `PARTIAL` lets the same cell be read again without traces. First come the
    // attributes, then the content, then the storing.
    let i = from
    let row = this.row
    let column = this.column + 1
    let style = 0
    // Position of the first byte of the `t` value; 0 means that the cell has none.
    let type = 0
    let typeEnd = 0
    let rest = ''
    // Attributes
    for (;;) {
      const last = i
      while (i < end && b[i]! <= 32) i++
      if (i >= end) return PARTIAL
      if (b[i] === GREATER || b[i] === SLASH) break
      // No white space before this attribute, so it runs into the one before.
      if (i === last) this.isDoubtful = true
      const start = i
      while (i < end && b[i] !== EQUALS) i++
      const nameEnd = endOfName(b, i)
      while (i < end && b[i] !== QUOTE && b[i] !== 39) i++
      const quote = b[i]
      const value = ++i
      while (i < end && b[i] !== quote) i++
      if (i >= end) return PARTIAL
      const name = nameEnd - start === 1 ? b[start]! : 0
      // The short cut for nearly every attribute: `r`, `s` or `t`, with the quote right after the
      // sign of equality and a value too short to have swallowed the next tag. Others are checked
      // byte by byte.
      const isSure = name >= 114 && name <= 116 && value === nameEnd + 2 && i - value <= LONGEST_SURE_VALUE
      if (!isSure && !isInTag(b, start, i + 1)) this.isDoubtful = true
      if (name === 114) {
        let letters = 0
        let at = value
        // Letters are digits to the base of 26 from 1 on, and `& 31` makes both cases equal.
        // `AB12` gives 1, then 1 * 26 + 2 = 28, so column 27, and row 11.
        for (; at < i && b[at]! >= 65; at++) letters = letters * 26 + (b[at]! & 31)
        let digits = 0
        for (; at < i; at++) digits = digits * 10 + b[at]! - 48
        column = letters - 1
        row = digits - 1
      } else if (name === 115) {
        style = 0
        for (let at = value; at < i; at++) style = style * 10 + b[at]! - 48
        // Formats are kept from 1 on, as 0 means that the cell names none: `s="4"` becomes 5. If
        // the file has just 4 formats, 5 is recorded as the missing end and the cell takes format
        // 1.
        style++
        if (style > this.options.formats) {
          this.missingEnds.formats = Math.max(this.missingEnds.formats, style)
          style = 1
        }
      } else if (name === 116) {
        type = value
        typeEnd = i
      } else rest += ` ${decodeUtf8(b, start, i + 1)}`
      i++
    }
    const isEmpty = b[i] === SLASH
    i += isEmpty ? 2 : 1
    if (i > end) return PARTIAL
    if (b[i - 1] !== GREATER) this.isDoubtful = true

    // Content
    let valueStart = -1
    let valueEnd = -1
    let inline = ''
    let formula: FormulaElement | undefined
    while (!isEmpty) {
      while (i < end && b[i] !== LESS) if (b[i++]! > 32) this.isDoubtful = true
      const name = i + 1 + this.prefix
      if (name + 2 >= end) return PARTIAL
      // Whole child elements are stepped over below, so a closing tag met here ends the cell, even
      // if its name is wrong.
      if (b[i + 1] === SLASH) {
        if (b[name + 1] !== 99 || !isNameEnd(b[name + 2]!)) this.isDoubtful = true
        i = b.indexOf(GREATER, i) + 1
        if (i === 0 || i > end) return PARTIAL
        break
      }
      // The usual `<v>` without attributes is read in place. Other forms of it take the slower way
      // through `endOfElement`.
      if (b[name] === 118 && b[name + 1] === GREATER) {
        valueStart = name + 2
        i = valueStart
        while (i < end && b[i] !== LESS) i++
        valueEnd = i
        i = b.indexOf(GREATER, i) + 1
        if (i === 0 || i > end) return PARTIAL
        // The value must be followed directly by its own closing tag, which is four bytes plus the
        // prefix: `</v>` has 4, `</x:v>` has 6.
        if (b[valueEnd + 1] !== SLASH || i - valueEnd !== this.prefix + 4) this.isDoubtful = true
        continue
      }
      if (b[i + 1] === 33 || b[i + 1] === 63) {
        i = skipMarkup(b, i, end)
        if (i < 0) return PARTIAL
        continue
      }
      const stop = endOfElement(b, i, end)
      if (stop < 0) return PARTIAL
      if (!isPartOfCell(b, i, name, stop)) this.isDoubtful = true
      if (b[name] === 102 && isNameEnd(b[name + 1]!)) formula = readFormulaElement(b, name + 1, stop)
      else if (b[name] === 118 && isNameEnd(b[name + 1]!)) {
        const tagEnd = b.indexOf(GREATER, name)
        valueStart = Math.min(tagEnd + 1, stop)
        // `<v/>` gives an empty stretch, which differs from −1 for no value at all. Otherwise the
        // value ends at the last tag of the element.
        valueEnd = b[tagEnd - 1] === SLASH ? valueStart : b.lastIndexOf(LESS, stop - 1)
      } else if (b[name] === 105 && b[name + 1] === 115) inline = decodeUtf8(b, i, stop)
      i = stop
    }

    if (!(row >= 0 && row <= LAST_ROW && column >= 0 && column <= LAST_COLUMN))
      throw damaged('a cell has no valid address')
    // From here on the cell is complete, and the next one without an address follows it.
    this.row = row
    this.column = column
    // A cell that holds nothing is dropped and not counted, unless its row or column has a format
    // that would show through.
    if (!style && !formula && !inline && !rest && valueStart < 0) {
      if (!this.isFormatted(row, column)) return i
      // The cell is there to look otherwise than its row or column.
      style = 1
    }
    if (++this.count > this.options.budget) {
      throw new KernelFailure('LimitExceeded', 'The workbook holds more cells than can be worked with.')
    }
    const page = this.page(row, column)
    // Pages cover 256 rows: row 300 lies in block 1 at index 44.
    const index = row & 255
    if (style) (page.styles ??= new Uint32Array(page.kinds.length))[index] = style
    // The value goes in before the formula, because `addFormula` looks at the stored result to
    // tell whether it must be worked out. The extras come before it too, as they tell whether the
    // formula spills.
    if (valueStart >= 0 || inline)
      this.readValue(b, page, index, valueStart, valueEnd, type, typeEnd, inline, !!formula)
    let metadata = 0
    // Once the sheet is written anew, these stand on the cell itself.
    if (inline) rest += anchorAttributesIn(inline, this.options.anchorAttributes)
    if (rest) metadata = this.readRest(page, index, rest)
    if (formula) this.addFormula(page, row, column, formula, this.options.dynamicArrays.has(metadata))
    return i
  }

  /**
   * Whether the row or a column range gives this place a format. The row's tag has been read by
   * now, so its format is already in the grid.
   */
  private isFormatted(row: number, column: number): boolean {
    const { cells, columns, workbook } = this.options
    return (
      workbook.rowFormats.get(cells.rowFormat(row)).style !== undefined ||
      columns.some(({ first, last, style }) => style !== undefined && column >= first && column <= last)
    )
  }

  /**
   * Stores the bytes from `from` to `to` as the type says. A kind that is left at 0 means no
   * value, which makes `addFormula` mark the cell as dirty.
   */
  private readValue(
    b: Uint8Array,
    page: CellPage,
    index: number,
    from: number,
    to: number,
    type: number,
    typeEnd: number,
    inline: string,
    isResult: boolean,
  ): void {
    // The first letter tells the types apart, and a missing type counts as `n`. Just `s` and `str`
    // begin alike, hence the look at the length below.
    const code = type ? b[type]! : 110
    // Text in an `is` element counts only where there is no `v`. Its runs go into the table with
    // it.
    if (inline && from < 0) {
      const { text, runs } = readInlineText(inline, this.prefixText, this.options.palette)
      page.kinds[index] = TEXT
      const { texts } = this.options.workbook
      page.numbers[index] = runs ? texts.append(text, runs) : texts.add(text)
      return
    }
    if (code === 110 || (code === 115 && typeEnd - type === 1)) {
      // Numbers and shared texts
      const value = parseDecimal(b, from, to)
      if (Number.isNaN(value)) {
        if (from >= to) return
        // One damaged cell doesn't cost the sheet: it shows what it holds.
        page.kinds[index] = TEXT
        page.numbers[index] = this.options.workbook.texts.add(decodeXmlEntities(decodeUtf8(b, from, to)))
        return
      }
      page.kinds[index] = code === 110 ? NUMBER : TEXT
      page.numbers[index] = value
      // Shared texts keep the file's number if it has such a text. With 10 texts, number 12 is
      // lost: 13 is recorded as the missing end, and the cell gets another number from the table.
      if (code === 110 || value < this.options.texts) return
      // Texts that are written later would appear in it.
      this.missingEnds.texts = Math.max(this.missingEnds.texts, value + 1)
      page.numbers[index] = this.options.workbook.texts.add('')
      return
    }
    if (code === 98) {
      if (from === to) return
      page.kinds[index] = BOOLEAN
      // True is `1` or a word that begins with a small `t`.
      page.numbers[index] = b[from] === 49 || b[from] === 116 ? 1 : 0
      return
    }
    const text = unescapeCellText(decodeXmlEntities(decodeUtf8(b, from, to)).replace(/\r\n?/g, '\n'))
    if (code === 101) {
      page.kinds[index] = ERROR
      // Error names that aren't known become `#VALUE!`.
      page.numbers[index] = (CellError.of(text) ?? CellError.of('#VALUE!')).code
    } else if (code === 100) {
      const serial = dateSerialFromIso(text, this.options.workbook.content.locale.dateSystem)
      page.kinds[index] = NUMBER
      page.numbers[index] = serial
    } else if (isResult) {
      // Text results of formulas stay on the page itself and don't enter the workbook's table of
      // texts.
      page.kinds[index] = OWN_TEXT
      ;(page.texts ??= [])[index] = text
    } else {
      page.kinds[index] = TEXT
      page.numbers[index] = this.options.workbook.texts.add(text)
    }
  }

  /** Keeps the cell's other attributes and gives the number of its metadata entry. */
  private readRest(page: CellPage, index: number, rest: string): number {
    let cellMetadata: number | undefined
    let valueMetadata: number | undefined
    // Cuts both metadata numbers out and leaves the other attributes as XML text: ` cm="1" ph="1"`
    // gives entry 1 and ` ph="1"`. The pattern counts on the space that was put before each
    // attribute.
    const attributes = rest.replace(/ (cm|vm)\s*=\s*["'](\d+)["']/g, (_, name, number) => {
      if (name === 'cm') cellMetadata = Number(number)
      else valueMetadata = Number(number)
      return ''
    })
    const anchors = anchorsOf(attributes, this.options.anchorAttributes)
    const extras: CellExtras = {
      ...(cellMetadata ? { cellMetadata } : {}),
      ...(valueMetadata ? { valueMetadata } : {}),
      ...(attributes ? { attributes } : {}),
      ...(anchors ? { anchors } : {}),
    }
    ;(page.extras ??= new Map()).set(index, extras)
    // 0 fits no entry, since `readDynamicArrayEntries` counts from 1.
    return cellMetadata ?? 0
  }

  private addFormula(page: CellPage, row: number, column: number, element: FormulaElement, isDynamic: boolean): void {
    const { source, attributes } = element
    const number = this.formulaNumber(row, column, element, isDynamic)
    // Without a number there is no formula to store, and the cell keeps just its value.
    if (!number) return
    ;(page.formulas ??= new Int32Array(page.kinds.length))[row & 255] = number
    // For shared formulas `ref` tells how far the group reaches, not what one formula fills.
    if (element.area && element.type !== 'shared') {
      const area = parseArea(element.area)
      if (area && area.top === row && area.left === column) {
        // An array of one cell has nothing else to fill and needs no area, but a data table keeps
        // its area at any size.
        const isSingle = area.bottom === row && area.right === column
        if (!isSingle || element.type === 'dataTable') {
          // Numbering from 1 keeps the negated number apart from 0.
          this.arrays.set(this.arrays.size + 1, {
            ...area,
            dynamic: isDynamic,
            ...(element.type === 'dataTable' ? { isDataTable: true } : {}),
          })
        }
      }
    }
    const kind = page.kinds[row & 255]
    // Files know no error for results that have no room, nor what is in their way.
    const isUnsure = isDynamic && kind === ERROR && page.numbers[row & 255] === VALUE_ERROR
    if (kind === 0 || isUnsure) this.options.workbook.dirty.add(this.options.sheet, row, column)
    if (element.type === 'normal') this.above[column] = { row, source, attributes, number }
  }

  /**
   * Finds or makes the number under which the workbook keeps the formula; 0 if the cell has none.
   * Followers of a shared group take the number of its first formula, or 0 when that hasn't been
   * read.
   */
  private formulaNumber(row: number, column: number, element: FormulaElement, isDynamic: boolean): number {
    const { source, attributes, type, group } = element
    const { formulas } = this.options.workbook
    if (type === 'shared' && !source) return this.shared.get(group) ?? 0
    // Cells that an array fills may have an empty formula of their own.
    if (type === 'normal' && !source) return 0
    if (type === 'normal') {
      const above = this.above[column]
      // The formula above may be several rows away, so the distance is passed along. Differing
      // attributes forbid sharing, as they are stored with the formula.
      if (above && above.attributes === attributes && isFilledFrom(above.source, source, row - above.row)) {
        return above.number
      }
    }
    const kind: FormulaKind =
      type === 'array' ? (isDynamic ? 'dynamic' : 'array') : type === 'dataTable' ? 'dataTable' : 'plain'
    const number = formulas.add({ source, row, column, kind, ...(attributes ? { attributes } : {}) })
    // The cell with the `ref` leads its group, and the followers after it look up this number.
    if (type === 'shared' && element.area) this.shared.set(group, number)
    return number
  }

  /** The page of a cell, with room for it. */
  private page(row: number, column: number): CellPage {
    // Cells mostly come row by row, so the block's pages are kept until a row falls into another
    // block.
    if (row >>> 8 !== this.blockIndex) {
      this.blockIndex = row >>> 8
      this.pages = this.options.cells.editBlock(this.blockIndex).pages
    }
    const page = this.pages[column]
    return page && (row & 255) < page.kinds.length ? page : this.options.cells.editPage(row, column)
  }

  /**
   * Writes each area's negated number into its cells that have no formula, which spares the top
   * left one. An area of 3 rows and 2 columns takes 6 from the budget, and that happens before it
   * is filled, so a huge `ref` can't keep the loops busy.
   */
  private markArrays(): void {
    const { cells } = this.options
    let budget = MOST_CELLS
    for (const [number, area] of this.arrays) {
      budget -= (area.bottom - area.top + 1) * (area.right - area.left + 1)
      if (budget < 0) throw damaged('its arrays fill more cells than a workbook holds')
      for (let row = area.top; row <= area.bottom; row++) {
        for (let column = area.left; column <= area.right; column++) {
          if (!cells.formula(row, column)) cells.setFormula(row, column, -number)
        }
      }
    }
  }
}

/** The stretch isn't complete yet. */
const PARTIAL = -1
/**
 * Both marks are negative so that `read` can tell them from positions.
 */
const DONE = -2

const isNameEnd = (byte: number) => byte === GREATER || byte === SLASH || byte <= 32

/** Where an attribute's name ends before its sign of equality: there may be spaces between them. */
function endOfName(b: Uint8Array, equals: number): number {
  let end = equals
  // Steps back over the spaces in `r ="A1"`, so that the name is still one byte long.
  while (b[end - 1]! <= 32) end--
  return end
}

/** A value that has run over the end of its tag is longer: `/><c r=`. */
const LONGEST_SURE_VALUE = 6

/** Whether a stretch lies within one tag: all values in it begin after a sign of equality and end before a space. */
function isInTag(b: Uint8Array, from: number, to: number): boolean {
  let quote = 0
  for (let i = from; i < to; i++) {
    const byte = b[i]!
    // A raw `<` may not stand in a value either, so one found here shows that a quote or the tag's
    // end was lost.
    if (byte === LESS) return false
    if (quote) {
      if (byte !== quote) continue
      quote = 0
      // After a closing quote comes a space, a slash or the end of the stretch. Anything else
      // means that the quotes are paired wrongly.
      if (i + 1 < to && b[i + 1]! > 32 && b[i + 1] !== SLASH) return false
    } else if (byte === QUOTE || byte === 39) {
      if (b[i - 1] !== EQUALS && b[i - 1]! > 32) return false
      quote = byte
    } else if (NO_NAMES[byte] || (b[i - 1]! <= 32 && byte >= 48 && byte <= 57)) return false
  }
  return quote === 0
}

/** What stands neither in names nor between them. */
const NO_NAMES = Uint8Array.from({ length: 256 }, (_, byte) =>
  Number(/[!#-,;?-@[-^`{-~]/.test(String.fromCharCode(byte))),
)

/** Whether an element within a cell is one that cells have, and ends as it should. */
function isPartOfCell(b: Uint8Array, from: number, name: number, stop: number): boolean {
  if (b[name] === 102 && isNameEnd(b[name + 1]!)) {
    if (b[name + 1] !== GREATER && !isInTag(b, name, b.indexOf(GREATER, name))) return false
    const last = b.lastIndexOf(LESS, stop - 1)
    // Either the element is a single empty tag, or the first tag after its opening is its last and
    // closes it: a formula holds text and no elements.
    return last === from || (b[last + 1] === SLASH && b.indexOf(LESS, from + 1) === last)
  }
  return (b[name] === 105 && b[name + 1] === 115) || (b[name] === 118 && isNameEnd(b[name + 1]!))
}

/** The position after a comment or instruction. */
function skipMarkup(b: Uint8Array, from: number, end: number): number {
  const isComment = b[from + 1] === 33
  for (let i = from + 2; i < end; i++) {
    if (b[i] !== GREATER) continue
    // A comment needs both pairs of dashes, so its end is at least six bytes on, as in `<!---->`.
    // In `<!-->` the dashes would otherwise count twice.
    if (isComment ? b[i - 1] === 45 && b[i - 2] === 45 && i >= from + 6 : b[i - 1] === 63) return i + 1
  }
  return PARTIAL
}

/** The position after an element, whatever it holds; −1 when it isn't complete. */
function endOfElement(b: Uint8Array, from: number, end: number): number {
  // Counts open tags from the `<` at `from` and stops when none is left, so nested elements of the
  // same name do no harm. An empty tag leaves the depth at 0 and ends at once.
  let depth = 0
  let i = from
  while (i < end) {
    if (b[i + 1] === 33 || b[i + 1] === 63) {
      i = skipMarkup(b, i, end)
      if (i < 0) return PARTIAL
    } else {
      const isClosing = b[i + 1] === SLASH
      let quote = 0
      for (i++; i < end && (quote || b[i] !== GREATER); i++) {
        // A `>` within quotes doesn't end the tag.
        if (quote) quote = b[i] === quote ? 0 : quote
        else if (b[i] === QUOTE || b[i] === 39) quote = b[i]!
      }
      if (i >= end) return PARTIAL
      if (isClosing) depth--
      else if (b[i - 1] !== SLASH) depth++
      i++
      if (depth === 0) return i
    }
    while (i < end && b[i] !== LESS) i++
  }
  return PARTIAL
}

/**
 * An `f` element taken apart. `type` is `normal` unless `t` says otherwise, `area` is its `ref`
 * and `group` its `si`; both are empty when not given.
 */
interface FormulaElement {
  type: string
  source: string
  area: string
  group: string
  /** What is only kept, as XML text. */
  attributes: string
}

const ATTRIBUTE = /([^\s=]+)\s*=\s*(?:"([^"]*)"|'([^']*)')/g

function readFormulaElement(b: Uint8Array, from: number, stop: number): FormulaElement {
  const tagEnd = b.indexOf(GREATER, from)
  const isEmpty = b[tagEnd - 1] === SLASH
  const source = isEmpty ? '' : decodeXmlEntities(decodeUtf8(b, tagEnd + 1, b.lastIndexOf(LESS, stop - 1)))
  const element: FormulaElement = { type: 'normal', source, area: '', group: '', attributes: '' }
  // `<f>` and `<f/>` have no attributes, which spares most formulas the pattern.
  if (tagEnd - from <= 1) return element
  let table = ''
  for (const [, name, one, other] of decodeUtf8(b, from, tagEnd).matchAll(ATTRIBUTE)) {
    const value = one ?? other ?? ''
    if (name === 't') element.type = value
    else if (name === 'ref') element.area = value
    else if (name === 'si') element.group = value
    else if (
      name === 'r1' ||
      name === 'r2' ||
      name === 'dt2D' ||
      name === 'dtr' ||
      name === 'del1' ||
      name === 'del2'
    ) {
      table += ` ${name}="${value}"`
    } else element.attributes += ` ${name}="${value}"`
  }
  // A data table is described by attributes, so these become its source, for example `dt2D="1"
  // r1="A1"`. Without a source it would look like a cell with no formula text.
  if (element.type === 'dataTable') element.source = table.trim()
  return element
}

function damaged(what: string): KernelFailure {
  return new KernelFailure('InvalidDocument', `The workbook is damaged: ${what}.`)
}
