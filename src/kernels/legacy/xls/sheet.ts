/*
 * Collects the cells, sizes, links and settings of one sheet and builds its state for the model.
 * The table of readers near the end sends each record type to a method of the sheet class, which
 * gathers results in its fields. Formulas take two steps: their tokens are queued as they come and
 * turned into text in finish, because a shared formula may follow the cell that uses it. Order
 * matters elsewhere too: result texts and shared formulas belong to the last cell read, page setup
 * relies on the sheet properties before it, and panes on the view.
 */
import {
  type CellRecord,
  type CellValue,
  columnIndexToName,
  type PageMargins,
  type PageSetup,
  type PasswordHash,
  type PrintOptions,
  type SheetProtection,
  type TextRun,
  type WorksheetState,
} from '@/spreadsheet/session/model'
import { charactersFromFileWidth, toGridWidth } from '@/kernels/xlsx'
import type { Warnings } from '../warnings'
import { ERRORS, formulaText, SharedFormula } from './formula'
import { linkOf } from './hyperlink'
import type { XlsLinks } from './links'
import { type BiffRecord, type FormattedText, R, RecordReader } from './record'
import type { XlsStyles } from './styles'

/** What all sheets of a workbook share. */
export interface XlsGlobals {
  readonly links: XlsLinks
  readonly styles: XlsStyles
  readonly texts: readonly FormattedText[]
  readonly warnings: Warnings
  /** Pixels of a digit in the default font, in which widths count. */
  readonly digit: number
  /** Counts cells through all sheets. */
  readonly addCell: () => void
}

/**
 * Lifts the read-only marks of the model's types, as a cell or setting is filled by several
 * records.
 */
type Mutable<T> = { -readonly [Name in keyof T]: T[Name] }
type Cell = Mutable<CellRecord>

/**
 * Rows and columns count from zero, and both ends belong to the area.
 */
export interface Area {
  readonly top: number
  readonly left: number
  readonly bottom: number
  readonly right: number
}

/**
 * A formula waiting for finish. The extra bytes are what follows its tokens in the record; both go
 * to formulaText.
 */
interface LaterFormula {
  readonly row: number
  readonly column: number
  readonly tokens: Uint8Array
  readonly extra: Uint8Array
}

/**
 * A formula stored apart from the cells that show it. Tables have no tokens, just input cells; the
 * other kinds have tokens and no inputs.
 */
interface Shared {
  readonly kind: 'shared' | 'array' | 'table'
  readonly area: Area
  readonly tokens: Uint8Array
  readonly extra: Uint8Array
  /** The input cells of a what-if table. */
  readonly inputs?: { readonly row?: string; readonly column?: string }
}

/**
 * Takes indices from zero: row 2, column 1 is B3.
 */
export const addressOf = (row: number, column: number): string => columnIndexToName(column) + (row + 1)

/**
 * A single cell gives a plain address without a colon.
 */
export function rangeOf({ top, left, bottom, right }: Area): string {
  const first = addressOf(top, left)
  return top === bottom && left === right ? first : `${first}:${addressOf(bottom, right)}`
}

/**
 * Uses exactly 8 bytes, which loops over areas check beforehand. Note the order in the file: both
 * rows, then both columns. A last row or column before the first is raised to it, and columns end
 * at 255, so 0 to 65535 becomes 0 to 255.
 */
export function readArea(reader: RecordReader): Area {
  const [top, bottom, left, right] = [reader.u16(), reader.u16(), reader.u16(), reader.u16()]
  return { top, left, bottom: Math.max(top, bottom), right: Math.min(Math.max(left, right), 255) }
}

/** Reads the cells and settings of one sheet, record by record. */
export class XlsSheet {
  readonly cells: Record<string, Cell> = {}
  readonly rowHeights: Record<number, number> = {}
  readonly columnWidths: Record<number, number> = {}
  readonly hiddenRows: number[] = []
  private readonly hiddenColumns: number[] = []
  private readonly rowLevels: Record<number, number> = {}
  private readonly columnLevels: Record<number, number> = {}
  private readonly collapsedRows: number[] = []
  private readonly collapsedColumns: number[] = []
  private readonly merges: string[] = []
  private readonly settings: Partial<Mutable<WorksheetState>> = {}
  private readonly protection: Partial<Mutable<SheetProtection>> = {}
  private readonly formulas: LaterFormula[] = []
  /**
   * Keyed by the top left address of the area and also by the cell after which the formula was
   * read.
   */
  private readonly shared = new Map<string, Shared>()
  /**
   * The cell most recently made by the method cell, with its address beside it. Records without an
   * address of their own refer to it.
   */
  private last: Cell = {}
  private lastPlace = ''
  /**
   * Stays -1 until a cell is read, so that an empty sheet counts zero rows.
   */
  private lastRow = -1
  private lastColumn = -1
  private isFrozen = false
  /**
   * Set by properties, read by setup.
   */
  private fits = false
  /**
   * Kept because the record with the tooltip comes after that of the link.
   */
  private lastLink: { readonly area: Area; readonly link: NonNullable<CellRecord['hyperlink']> } | undefined

  constructor(private readonly globals: XlsGlobals) {}

  /** Takes one record; answers false for those that belong to others. */
  read({ type, data, joints }: BiffRecord): boolean {
    // A type missing from the table is left for other readers.
    const read = readers[type]
    if (!read) return false
    read(this, new RecordReader(data, joints))
    return true
  }

  /**
   * Cell records pass through here, so that cells are counted once per address and the extent
   * grows. What is known of an address, such as a link, survives, but in a new object: callers
   * must write to the cell returned, not to one they held before.
   */
  private cell(row: number, column: number, format: number): Cell {
    const address = addressOf(row, column)
    const known = this.cells[address]
    if (!known) this.globals.addCell()
    const style = this.globals.styles.look(format)
    const cell = (this.cells[address] = { ...known, ...(style ? { style } : {}) })
    this.lastRow = Math.max(this.lastRow, row)
    this.lastColumn = Math.max(this.lastColumn, column)
    this.last = cell
    this.lastPlace = address
    return cell
  }

  /**
   * Reads the six bytes of place and format that cell records share and leaves the rest to
   * valueOf.
   */
  value(reader: RecordReader, valueOf: (reader: RecordReader) => CellValue): void {
    const [row, column, format] = [reader.u16(), reader.u16(), reader.u16()]
    this.cell(row, column, format).value = valueOf(reader)
  }

  blanks(reader: RecordReader): void {
    const row = reader.u16()
    const first = reader.u16()
    // The last two bytes are the closing column number, not a format, hence the test for more than
    // 2. With 8 bytes left after the header, three cells are read.
    for (let column = first; reader.left > 2; column++) this.cell(row, column, reader.u16())
  }

  packedNumbers(reader: RecordReader): void {
    const row = reader.u16()
    const first = reader.u16()
    // Each entry has 6 bytes, a format and a number, and a column number closes the record. With
    // 14 bytes left the loop reads two entries and stops at 2.
    for (let column = first; reader.left > 6; column++) {
      // The format is read while the left side is evaluated, before the number, as they stand in
      // the record.
      this.cell(row, column, reader.u16()).value = packedNumber(reader)
    }
  }

  text(reader: RecordReader, { text, runs }: FormattedText): void {
    const [row, column, format] = [reader.u16(), reader.u16(), reader.u16()]
    const cell = this.cell(row, column, format)
    cell.value = text
    if (runs.length) cell.richText = this.runsOf(text, runs, cell)
  }

  private runsOf(text: string, runs: FormattedText['runs'], { style }: Cell): readonly TextRun[] {
    // Runs may begin later than the text. The part before them gets font -1, which stands for the
    // font of the cell itself. Callers must pass at least one run.
    const starts = runs[0]!.start > 0 ? [{ start: 0, font: -1 }, ...runs] : runs
    return starts.flatMap(({ start, font }, index) => {
      // Each part ends where the next run starts; the last has no end and takes the rest. For
      // 'Hello world' with one run at 6, the parts are 'Hello ' and 'world'. Two runs at the same
      // start leave the first one empty, and it is dropped.
      const part = text.slice(start, starts[index + 1]?.start)
      const look = font < 0 ? style?.font : this.globals.styles.font(font)
      return part ? [{ text: part, ...(look ? { font: look } : {}) }] : []
    })
  }

  sharedText(reader: RecordReader): void {
    // Place and format are cut off for text to read, so that the main reader can go on to the
    // number of the text. An unknown number gives an empty text.
    const header = new RecordReader(reader.bytes(6))
    this.text(header, this.globals.texts[reader.u32()] ?? { text: '', runs: [] })
  }

  /** Texts of older files stand in their cells. */
  ownText(reader: RecordReader, hasRuns: boolean): void {
    const header = new RecordReader(reader.bytes(6))
    const { coding } = this.globals.links
    if (coding.isUnicode) return this.text(header, reader.formattedText())
    const text = reader.text(coding)
    const runs = []
    // Older runs take one byte for the start and one for the font, and just the rich text record
    // has them.
    for (let count = hasRuns ? reader.u8() : 0; count > 0 && reader.left >= 2; count--) {
      runs.push({ start: reader.u8(), font: reader.u8() })
    }
    this.text(header, { text, runs })
  }

  formula(reader: RecordReader): void {
    const [row, column, format] = [reader.u16(), reader.u16(), reader.u16()]
    const cell = this.cell(row, column, format)
    const result = reader.bytes(8)
    reader.skip(6)
    const tokens = reader.bytes(Math.min(reader.u16(), reader.left))
    const view = new DataView(result.buffer, result.byteOffset, 8)
    // The eight bytes are a number unless the last two are 0xFFFF. Then the first byte tells the
    // kind and the third holds the value: 01 00 01 00 00 00 FF FF is TRUE. Other kinds begin as an
    // empty text, which a text record after it may fill.
    if (view.getUint16(6, true) !== 0xffff) {
      const value = view.getFloat64(0, true)
      // Programs that don't calculate leave zeros behind: those are found anew.
      if (value !== 0) cell.cachedValue = value
    } else if (result[0] === 1) cell.cachedValue = result[2] === 1
    else if (result[0] === 2) cell.cachedValue = ERRORS[result[2]!] ?? '#VALUE!'
    else cell.cachedValue = ''
    // The tokens must wait, since a shared formula they point to may come in a later record.
    this.formulas.push({ row, column, tokens, extra: reader.bytes(reader.left) })
  }

  /** The text that the formula before it resulted in. */
  resultText(reader: RecordReader): void {
    // Relies on no other cell being read since the formula. A shared formula in between does no
    // harm, as it leaves the last cell as it was.
    this.last.cachedValue = reader.text(this.globals.links.coding)
  }

  sharedFormula(reader: RecordReader, kind: Shared['kind']): void {
    // Columns take one byte here, unlike in readArea, so that function can't be used.
    const [top, bottom, left, right] = [reader.u16(), reader.u16(), reader.u8(), reader.u8()]
    const area = { top, left, bottom, right }
    let shared: Shared
    if (kind === 'table') {
      const flags = reader.u16()
      const [one, other] = [0, 1].map(() => {
        const row = reader.u16()
        return addressOf(row, reader.u16())
      })
      // Bit 8 means two inputs, first the row's and then the column's. Otherwise bit 4 tells which
      // one the single input is. Both addresses are read in any case.
      const inputs = flags & 8 ? { row: one!, column: other! } : flags & 4 ? { row: one! } : { column: one! }
      shared = { kind, area, tokens: new Uint8Array(0), extra: new Uint8Array(0), inputs }
    } else {
      // The bytes before the length of the tokens differ by kind; a wrong skip would misread that
      // length.
      reader.skip(kind === 'array' ? 6 : 2)
      const tokens = reader.bytes(Math.min(reader.u16(), reader.left))
      shared = { kind, area, tokens, extra: reader.bytes(reader.left) }
    }
    this.shared.set(addressOf(top, left), shared)
    // A second way to find the formula, by the cell read just before it. An entry already there is
    // kept, so another formula's own address isn't overwritten.
    if (!this.shared.has(this.lastPlace)) this.shared.set(this.lastPlace, shared)
  }

  row(reader: RecordReader): void {
    const row = reader.u16()
    reader.skip(4)
    const height = reader.u16()
    reader.skip(4)
    const flags = reader.u32()
    // Bit 0x40 marks a height set by hand, and the top bit of the height one that is the default.
    // Heights count twentieths of a point: 300 gives 15.
    if (flags & 0x40 && !(height & 0x8000)) this.rowHeights[row] = (height & 0x7fff) / 20
    if (flags & 0x20) this.hiddenRows.push(row)
    // The low three bits hold the outline level, 1 to 7; level 0 isn't stored.
    if (flags & 7) this.rowLevels[row] = flags & 7
    if (flags & 0x10) this.collapsedRows.push(row)
  }

  columns(reader: RecordReader): void {
    const first = reader.u16()
    // The limit keeps a range that runs past the sheet within its 256 columns.
    const last = Math.min(reader.u16(), 255)
    // Widths count 256ths of a character, so 2560 means 10 before it is turned into the width of
    // the grid.
    const width = this.width(reader.u16() / 256)
    reader.skip(2)
    const flags = reader.u16()
    for (let column = first; column <= last; column++) {
      this.columnWidths[column] = width
      if (flags & 1) this.hiddenColumns.push(column)
      if ((flags >> 8) & 7) this.columnLevels[column] = (flags >> 8) & 7
      if (flags & 0x1000) this.collapsedColumns.push(column)
    }
  }

  /** Widths with their margins become those of the grid. */
  private width(width: number): number {
    return charactersFromFileWidth(toGridWidth(width, this.globals.digit))
  }

  /**
   * The signature ties the value to its name; the cast inside merely gets the write past the
   * compiler.
   */
  set<Name extends keyof WorksheetState>(name: Name, value: WorksheetState[Name]): void {
    ;(this.settings as Record<string, unknown>)[name] = value
  }

  defaultWidth(width: number): void {
    this.set('defaultColumnWidth', this.width(width))
  }

  /**
   * Members may be gathered for a sheet that isn't protected. They reach the result only if
   * 'enabled' has been set, whatever the order of the records.
   */
  protect(member: keyof SheetProtection, value: boolean | PasswordHash): void {
    ;(this.protection as Record<string, unknown>)[member] = value
  }

  get isProtected(): boolean {
    return this.protection.enabled === true
  }

  /**
   * Joins new parts to the earlier ones, so several records can add to one page setup.
   */
  page(part: Partial<PageSetup>): void {
    this.settings.pageSetup = { ...this.settings.pageSetup, ...part }
  }

  margin(side: keyof PageMargins, reader: RecordReader): void {
    // Four decimals remove the noise of binary fractions: 0.70000001 becomes 0.7.
    this.settings.pageMargins = { ...this.settings.pageMargins, [side]: Math.round(reader.f64() * 1e4) / 1e4 }
  }

  print(option: keyof PrintOptions, reader: RecordReader): void {
    if (reader.u16()) this.settings.printOptions = { ...this.settings.printOptions, [option]: true }
  }

  headerOrFooter(name: 'oddHeader' | 'oddFooter', reader: RecordReader): void {
    // An empty record means no header or footer, so nothing may be read from it.
    const text = reader.left ? reader.text(this.globals.links.coding, !this.globals.links.coding.isUnicode) : ''
    if (text) this.settings.headerFooter = { ...this.settings.headerFooter, [name]: text }
  }

  /**
   * Outline summaries are noted just where they differ from below and right. Whether the page is
   * fitted is kept for setup, which must therefore come later.
   */
  properties(reader: RecordReader): void {
    const flags = reader.u16()
    if (!(flags & 0x40)) this.settings.summaryBelow = false
    if (!(flags & 0x80)) this.settings.summaryRight = false
    this.fits = (flags & 0x100) !== 0
  }

  setup(reader: RecordReader): void {
    // Six numbers are read in a row; the third is passed over but must still be consumed.
    const [paperSize, scale, , fitToWidth, fitToHeight, flags] = Array.from({ length: 6 }, () => reader.u16())
    // Without a printer the numbers mean nothing.
    if (flags! & 4) return
    // Either fitting or a scale is passed on, never both. A scale is held between 10 and 400, so 5
    // becomes 10.
    this.page({
      paperSize: paperSize!,
      orientation: flags! & 2 || flags! & 0x40 ? 'portrait' : 'landscape',
      ...(this.fits
        ? { fitToWidth: fitToWidth!, fitToHeight: fitToHeight! }
        : { scale: Math.min(Math.max(scale!, 10), 400) }),
    })
  }

  breaks(name: 'rowPageBreaks' | 'columnPageBreaks', reader: RecordReader): void {
    const indices: number[] = []
    for (let count = reader.u16(); count > 0 && reader.left >= 2; count--) {
      // The file names the row or column after the break, counted from zero, and the model the one
      // before it: 11 becomes 10. A 0 becomes -1 and is dropped.
      const index = reader.u16() - 1
      // Newer files add four bytes to each break; a last entry cut short is still taken.
      if (this.globals.links.coding.isUnicode) reader.skip(Math.min(4, reader.left))
      if (index >= 0) indices.push(index)
    }
    if (indices.length) this.settings[name] = indices.sort((one, other) => one - other)
  }

  view(reader: RecordReader): void {
    const flags = reader.u16()
    this.settings.showGridLines = (flags & 2) !== 0
    if (!(flags & 4)) this.settings.showRowColHeaders = false
    // Kept for the pane record, which doesn't say itself whether it is frozen.
    this.isFrozen = (flags & 8) !== 0
  }

  pane(reader: RecordReader): void {
    // In a split that isn't frozen, the numbers are distances and not counts of columns and rows.
    if (!this.isFrozen) return
    this.settings.frozenColumns = reader.u16()
    this.settings.frozenRows = reader.u16()
  }

  merge(reader: RecordReader): void {
    for (let count = reader.u16(); count > 0 && reader.left >= 8; count--) {
      const area = readArea(reader)
      // An area of one cell merges nothing and is left out.
      if (area.bottom > area.top || area.right > area.left) this.merges.push(rangeOf(area))
    }
  }

  link(reader: RecordReader): void {
    const area = readArea(reader)
    const link = linkOf(reader)
    if (!link) return
    // A tooltip record that follows adds its text to this link.
    this.lastLink = { area, link }
    this.eachLinked(area, (cell) => (cell.hyperlink = link))
  }

  linkTip(reader: RecordReader): void {
    reader.skip(10)
    // The text ends at its first zero, and whatever stands behind it goes too, line breaks
    // included. Masking the lowest bit drops a lone last byte, which can't be a character.
    const tooltip = new TextDecoder('utf-16le').decode(reader.bytes(reader.left & ~1)).replace(/\0.*$/s, '')
    if (!this.lastLink || !tooltip) return
    // A copy with the tooltip replaces the link in the cells of its area.
    const link = { ...this.lastLink.link, tooltip }
    this.eachLinked(this.lastLink.area, (cell) => (cell.hyperlink = link))
  }

  /** A link over very many cells stands in the first. */
  private eachLinked({ top, left, bottom, right }: Area, change: (cell: Cell) => void): void {
    // Up to 10,000 cells, say 100 by 100, each get the link; 101 by 100 is already too large.
    // Cells made here are neither counted nor do they extend the sheet.
    const isLarge = (bottom - top + 1) * (right - left + 1) > 10_000
    for (let row = top; row <= (isLarge ? top : bottom); row++) {
      for (let column = left; column <= (isLarge ? left : right); column++) {
        const address = addressOf(row, column)
        change((this.cells[address] ??= {}))
      }
    }
  }

  note(address: string, text: string): void {
    // Makes the cell if it isn't there, and keeps what it already has.
    this.cells[address] = { ...this.cells[address], note: text }
  }

  /** Turns tokens into texts, now that all shared ones are known. */
  private finishFormulas(): void {
    const { warnings } = this.globals
    // Needs all records to be read. One formula that fails doesn't stop the others.
    for (const { row, column, tokens, extra } of this.formulas) {
      // The cell is looked up anew because later records may have put another object at its
      // address. It exists, since formula made it and nothing removes cells.
      const cell = this.cells[addressOf(row, column)]!
      try {
        const text = this.formulaAt(row, column, tokens, extra, cell)
        // Pivot tables come as plain cells, which could no longer answer.
        if (/\bGETPIVOTDATA\(/.test(text)) throw new Error('The formula asks a pivot table')
        cell.formula = `=${text}`
        if (!cell.formulaType) cell.dynamicArray = false
      } catch (error) {
        if (!(error instanceof PartOfArray)) warnings.add('Formulas that can’t be read keep their results alone')
        // Without a formula the stored result becomes the value itself. Cells within an array or
        // table come this way without a warning, and keep the type and range set before the throw.
        cell.value = cell.cachedValue ?? null
        delete cell.cachedValue
        delete cell.formula
      }
    }
  }

  /**
   * The cell's own tokens are tried first. If they merely point to a shared formula, formulaText
   * throws with the place it names, and that is looked up here.
   */
  private formulaAt(row: number, column: number, tokens: Uint8Array, extra: Uint8Array, cell: Cell): string {
    const place = { row, column }
    try {
      return formulaText(tokens, extra, place, this.globals.links)
    } catch (error) {
      if (!(error instanceof SharedFormula)) throw error
      // The address named by the tokens comes first, then the cell's own.
      const shared = this.shared.get(addressOf(error.row, error.column)) ?? this.shared.get(addressOf(row, column))
      if (!shared) throw new Error('The shared formula is missing', { cause: error })
      // The same tokens are written out for this cell's place, so relative references move along
      // with it.
      if (shared.kind === 'shared') return formulaText(shared.tokens, shared.extra, place, this.globals.links)
      const { area } = shared
      // Type and range are set before the check of the place, so cells other than the first also
      // know the area they belong to. Only the top left cell carries the formula.
      cell.formulaType = shared.kind === 'array' ? 'array' : 'dataTable'
      cell.formulaRange = rangeOf(area)
      if (row !== area.top || column !== area.left) throw new PartOfArray()
      // A missing input leaves its place empty: with just a row input B1 the text is TABLE(B1,).
      if (shared.kind === 'table') return `TABLE(${shared.inputs?.row ?? ''},${shared.inputs?.column ?? ''})`
      return formulaText(shared.tokens, shared.extra, place, this.globals.links)
    }
  }

  finish(): Omit<WorksheetState, 'id' | 'sourceSheetId' | 'name' | 'visibility'> {
    // Comes first, as it changes the cells that are handed over below.
    this.finishFormulas()
    const { settings, protection } = this
    // Records may name a row or column twice. The comparison is needed because the default sort
    // would put 10 before 9.
    const indices = (list: readonly number[]) => [...new Set(list)].sort((one, other) => one - other)
    const has = (record: object) => Object.keys(record).length > 0
    // Settings from the file stand after the defaults and so override them, and the gathered
    // fields come last. A sheet has at least 100 rows and 26 columns; a last row index of 149
    // gives 150.
    return {
      showGridLines: true,
      frozenRows: 0,
      frozenColumns: 0,
      dataValidations: [],
      conditionalFormatting: [],
      threadedComments: [],
      charts: [],
      drawings: [],
      pivotTables: [],
      slicers: [],
      tables: [],
      ...settings,
      cells: this.cells,
      rowCount: Math.max(100, this.lastRow + 1),
      columnCount: Math.max(26, this.lastColumn + 1),
      rowHeights: this.rowHeights,
      columnWidths: this.columnWidths,
      hiddenRows: indices(this.hiddenRows),
      hiddenColumns: indices(this.hiddenColumns),
      merges: this.merges,
      ...(has(this.rowLevels) ? { rowOutlineLevels: this.rowLevels } : {}),
      ...(has(this.columnLevels) ? { columnOutlineLevels: this.columnLevels } : {}),
      ...(this.collapsedRows.length ? { collapsedRows: indices(this.collapsedRows) } : {}),
      ...(this.collapsedColumns.length ? { collapsedColumns: indices(this.collapsedColumns) } : {}),
      ...(protection.enabled ? { protection: protection as SheetProtection } : {}),
    }
  }
}

/** The cell shows a part of another one's result. */
class PartOfArray extends Error {}

/** Numbers of 30 bits, or the upper part of a larger one; perhaps in hundredths. */
export function packedNumber(reader: RecordReader): number {
  // Bit 1 marks a whole number and bit 0 hundredths. The word 49383 has both set: shifted by two
  // it is 12345, and the result 123.45. The shift keeps the sign.
  const word = reader.i32()
  let value: number
  if (word & 2) value = word >> 2
  else {
    const view = new DataView(new ArrayBuffer(8))
    // Without bit 1 the word is the upper half of a double whose lower half is zero, so it goes to
    // offset 4 in little-endian order. 0x3FF00000 gives 1, and 0x3FF00001 gives 0.01.
    view.setInt32(4, word & ~3, true)
    value = view.getFloat64(0, true)
  }
  return word & 1 ? value / 100 : value
}

/**
 * The first byte is the value, the second tells whether it is an error code. Both must be read
 * before the choice, in this order.
 */
export const booleanOrError = (reader: RecordReader): CellValue => {
  const value = reader.u8()
  return reader.u8() ? (ERRORS[value] ?? '#VALUE!') : value === 1
}

/** Flags of newer protection: each allows something. */
const ALLOWED = [
  'objects',
  'scenarios',
  'formatCells',
  'formatColumns',
  'formatRows',
  'insertColumns',
  'insertRows',
  'insertHyperlinks',
  'deleteColumns',
  'deleteRows',
  'selectLockedCells',
  'sort',
  'autoFilter',
  'pivotTables',
  'selectUnlockedCells',
] as const

/**
 * Keyed by record type; a type without an entry makes the sheet answer false. Where two entries
 * write the same setting, as with the two default widths, the later record wins.
 */
const readers: Readonly<Record<number, (sheet: XlsSheet, reader: RecordReader) => void>> = {
  [R.number]: (sheet, reader) => sheet.value(reader, (rest) => rest.f64()),
  [R.packedNumber]: (sheet, reader) => sheet.value(reader, packedNumber),
  [R.booleanOrError]: (sheet, reader) => sheet.value(reader, booleanOrError),
  [R.multipleNumbers]: (sheet, reader) => sheet.packedNumbers(reader),
  [R.blank]: (sheet, reader) => sheet.blanks(new RecordReader(joinedBlank(reader))),
  [R.multipleBlanks]: (sheet, reader) => sheet.blanks(reader),
  [R.sharedText]: (sheet, reader) => sheet.sharedText(reader),
  [R.label]: (sheet, reader) => sheet.ownText(reader, false),
  [R.richText]: (sheet, reader) => sheet.ownText(reader, true),
  [R.formula]: (sheet, reader) => sheet.formula(reader),
  [R.text]: (sheet, reader) => sheet.resultText(reader),
  [R.sharedFormula]: (sheet, reader) => sheet.sharedFormula(reader, 'shared'),
  [R.array]: (sheet, reader) => sheet.sharedFormula(reader, 'array'),
  [R.dataTable]: (sheet, reader) => sheet.sharedFormula(reader, 'table'),
  [R.row]: (sheet, reader) => sheet.row(reader),
  [R.columnInfo]: (sheet, reader) => sheet.columns(reader),
  // The record counts whole characters; five sevenths of one are added, so 8 becomes about 8.71.
  [R.defaultColumnWidth]: (sheet, reader) => sheet.defaultWidth(reader.u16() + 5 / 7),
  [R.standardWidth]: (sheet, reader) => sheet.defaultWidth(reader.u16() / 256),
  [R.defaultRowHeight]: (sheet, reader) => {
    reader.skip(2)
    sheet.set('defaultRowHeight', reader.u16() / 20)
  },
  [R.mergedCells]: (sheet, reader) => sheet.merge(reader),
  [R.window2]: (sheet, reader) => sheet.view(reader),
  [R.pane]: (sheet, reader) => sheet.pane(reader),
  [R.zoom]: (sheet, reader) => {
    const [part, whole] = [reader.u16(), reader.u16()]
    // The zoom is a fraction: 3 over 4 gives 75. A zero below the line would divide by zero and is
    // ignored.
    if (whole) sheet.set('zoom', Math.round((part / whole) * 100))
  },
  [R.sheetProperties]: (sheet, reader) => sheet.properties(reader),
  [R.pageSetup]: (sheet, reader) => sheet.setup(reader),
  [R.leftMargin]: (sheet, reader) => sheet.margin('left', reader),
  [R.rightMargin]: (sheet, reader) => sheet.margin('right', reader),
  [R.topMargin]: (sheet, reader) => sheet.margin('top', reader),
  [R.bottomMargin]: (sheet, reader) => sheet.margin('bottom', reader),
  [R.printHeadings]: (sheet, reader) => sheet.print('printHeadings', reader),
  [R.printGridLines]: (sheet, reader) => sheet.print('printGridLines', reader),
  [R.horizontalCentre]: (sheet, reader) => sheet.print('horizontalCentered', reader),
  [R.verticalCentre]: (sheet, reader) => sheet.print('verticalCentered', reader),
  [R.header]: (sheet, reader) => sheet.headerOrFooter('oddHeader', reader),
  [R.footer]: (sheet, reader) => sheet.headerOrFooter('oddFooter', reader),
  [R.rowBreaks]: (sheet, reader) => sheet.breaks('rowPageBreaks', reader),
  [R.columnBreaks]: (sheet, reader) => sheet.breaks('columnPageBreaks', reader),
  [R.protect]: (sheet, reader) => reader.u16() && sheet.protect('enabled', true),
  [R.objectProtect]: (sheet, reader) => reader.u16() && sheet.protect('objects', true),
  [R.scenarioProtect]: (sheet, reader) => reader.u16() && sheet.protect('scenarios', true),
  [R.password]: (sheet, reader) => {
    const hash = reader.u16()
    // The hash is written as four hexadecimal digits, so 2623 becomes 0A3F. Zero means that there
    // is no password.
    if (hash) sheet.protect('hash', { password: hash.toString(16).toUpperCase().padStart(4, '0') })
  },
  [0x0867]: (sheet, reader) => {
    reader.skip(12)
    // Other kinds of this record have a different content, so just kind 2 is read on.
    if (reader.u16() !== 2) return
    reader.skip(5)
    const allowed = reader.u32()
    // Bit numbers follow the order of ALLOWED. The sense is turned round: a set bit allows the
    // action, so its protection is false. With 0x400, bit 10, selecting locked cells is allowed
    // and the rest is protected.
    ALLOWED.forEach((name, bit) => sheet.protect(name, ((allowed >> bit) & 1) === 0))
  },
  [R.link]: (sheet, reader) => sheet.link(reader),
  [R.linkTip]: (sheet, reader) => sheet.linkTip(reader),
}

/** One blank cell in the form of several. */
function joinedBlank(reader: RecordReader): Uint8Array {
  // Two zero bytes stand in for the closing column number that blanks expects. After row and
  // column 4 bytes are left, so its loop reads one format and stops at 2.
  const data = new Uint8Array(8)
  data.set(reader.bytes(6))
  return data
}
