/*
 * Turns the record stream of an older workbook into the same state that newer workbooks are read
 * into. The constructor settles version and text coding, which the names and texts need. Then one
 * pass over the global records, up to their end mark, gathers sheets, names, styles, shared texts
 * and settings. Only after that are the sheets read, each from its own offset, since their cells
 * and formulas refer to those globals. Damage inside a sheet mostly costs a warning and some
 * content, whereas errors that escape the global pass end the import.
 */
import { codePageDecoder, CompoundFileReader, ConvertError, readZip } from '@/ooxml'
import { CLASSIC_THEME, digitWidthOf, readTheme } from '@/kernels/xlsx'
import type {
  CalculationSettings,
  DefinedName,
  PasswordHash,
  WorkbookState,
  WorkbookTheme,
  WorksheetState,
} from '@/spreadsheet/session/model'
import type { Warnings } from '../warnings'
import { readChartSheet, XlsCharts } from './charts'
import { unlocked } from './decryption'
import { XlsDrawing, XlsPictures } from './drawing'
import { XlsFilter } from './filter'
import { formulaText } from './formula'
import { XlsLinks } from './links'
import { type BiffRecord, type FormattedText, labelOf, R, RecordReader, recordsOf, type TextCoding } from './record'
import { XlsRules } from './rules'
import { type XlsGlobals, XlsSheet } from './sheet'
import { XlsStyles } from './styles'

/**
 * Counted over all sheets of a workbook together, not for each one.
 */
const MOST_CELLS = 5_000_000

/**
 * The keys are the character codes that stand in place of a name when a name record is marked as
 * built in.
 */
const BUILT_IN_NAMES: Readonly<Record<number, string>> = {
  0: 'Consolidate_Area',
  1: 'Auto_Open',
  2: 'Auto_Close',
  3: 'Extract',
  4: 'Database',
  5: 'Criteria',
  6: 'Print_Area',
  7: 'Print_Titles',
  8: 'Recorder',
  9: 'Data_Form',
  10: 'Auto_Activate',
  11: 'Auto_Deactivate',
  12: 'Sheet_Title',
  13: '_FilterDatabase',
}

/**
 * The object itself serves as the key from sheet to id, so pass entries on and don't copy them.
 */
interface SheetEntry {
  readonly name: string
  /**
   * Where the sheet's own records begin, counted in bytes from the start of the stream.
   */
  readonly offset: number
  readonly kind: 'sheet' | 'macros' | 'chart'
  readonly visibility: WorksheetState['visibility']
}

interface NameEntry {
  readonly name: string
  /** Number of the built-in name. */
  readonly builtIn: number | undefined
  readonly isHidden: boolean
  /** The sheet that alone knows it, by its place. */
  readonly sheet: number | undefined
  readonly tokens: Uint8Array
  readonly extra: Uint8Array
}

export interface XlsOptions {
  /** Of the source; the workbook takes its name. */
  readonly name?: string
  /**
   * Counts worksheets and chart sheets, but not macro sheets. Without it there is no limit.
   */
  readonly maxWorksheets?: number
  readonly warnings: Warnings
}

/** The stream with the workbook, in the clear; undefined when the file holds none. */
export function workbookStream(file: CompoundFileReader): Uint8Array | undefined {
  // The order matters when a file holds both streams: Workbook is taken before Book.
  const path = ['Workbook', 'Book'].find((name) => file.exists(name))
  return path === undefined ? undefined : unlocked(file.readStream(path))
}

/** Reads an older workbook into the record that newer ones have. */
export function readXls(stream: Uint8Array, options: XlsOptions): WorkbookState {
  return new XlsWorkbook(stream, options).read()
}

/**
 * Serves a single call of read(), which appends to the lists of sheets, names and texts; readXls
 * makes a new one each time.
 */
class XlsWorkbook {
  /**
   * Only a placeholder; the constructor sets the real coding before it hands it to links and
   * styles.
   */
  private coding: TextCoding = { isUnicode: true, decode: () => '' }
  private readonly links: XlsLinks
  private readonly styles: XlsStyles
  /**
   * Macro sheets stay in this list although they are not imported, because names and the active
   * sheet refer to sheets by their place in it.
   */
  private readonly sheets: SheetEntry[] = []
  private readonly names: NameEntry[] = []
  private readonly texts: FormattedText[] = []
  private readonly pictures: XlsPictures
  private theme: WorkbookTheme = CLASSIC_THEME
  private activeSheet = 0
  private dateSystem: 1900 | 1904 = 1900
  private calculation: CalculationSettings = { mode: 'automatic', iterate: false, maxIterations: 100, maxChange: 0.001 }
  private protection: { lockStructure?: boolean; lockWindows?: boolean; hash?: PasswordHash } = {}
  /**
   * Runs on from sheet to sheet, so that many middling sheets reach the limit as one huge sheet
   * does.
   */
  private cells = 0

  constructor(
    private readonly stream: Uint8Array,
    private readonly options: XlsOptions,
  ) {
    const [first] = recordsOf(stream)
    // A stream that doesn't start with a begin record gets version 0 and is refused with the
    // unsupported ones.
    const version = first?.type === R.begin ? new RecordReader(first.data).u16() : 0
    if (version !== 0x0600 && version !== 0x0500) {
      throw ConvertError.unsupported('workbooks of this age. Save them with a newer program first')
    }
    const isUnicode = version === 0x0600
    let codePage = 1252
    // Older workbooks store texts in a code page, which must be known before the first font or
    // sheet name is decoded. Therefore a separate pass looks for it, again only up to the end of
    // the globals.
    for (const { type, data } of isUnicode ? [] : recordsOf(stream)) {
      if (type === R.end) break
      if (type === R.codePage) codePage = new RecordReader(data).u16()
    }
    const decoder = codePageDecoder(codePage === 0x8000 ? 10_000 : codePage)
    this.coding = { isUnicode, decode: (bytes) => decoder.decode(bytes) }
    this.links = new XlsLinks(this.coding)
    // The function looks up theme and colours when it is called. Passing the values themselves
    // would freeze the classic theme, and styles doesn't exist yet at this point.
    this.styles = new XlsStyles(this.coding, () => ({ theme: this.theme, indexed: this.styles.indexed }))
    this.pictures = new XlsPictures(options.warnings)
  }

  read(): WorkbookState {
    for (const record of recordsOf(this.stream)) {
      // The records of the sheets follow this mark and are reached by offset instead.
      if (record.type === R.end) break
      this.readGlobal(record)
    }
    const { maxWorksheets = Infinity, warnings, name } = this.options
    const kept = this.sheets.filter(({ kind }) => kind !== 'macros')
    if (kept.length > maxWorksheets) {
      throw ConvertError.resourceLimit(
        'worksheets',
        `XLSX workbook exceeds the ${maxWorksheets}-worksheet import budget`,
      )
    }
    if (kept.length < this.sheets.length) warnings.add('Macro sheets were left out', this.sheets.length - kept.length)
    if (!kept.length) throw ConvertError.malformed('the workbook has no sheets')
    // All sheets go in, macro sheets too, so that places in formulas fit. This and the names must
    // be done before the first sheet is read, as formulaText works with these links.
    for (const sheet of this.sheets) this.links.sheetNames.push(sheet.name)
    for (const entry of this.names) this.links.definedNames.push(entry.name)

    // Ids count only the kept sheets: with a worksheet, a macro sheet and a chart, the chart
    // becomes sheet-2.
    const ids = new Map(kept.map((sheet, index) => [sheet, `sheet-${index + 1}`]))
    // Runs before the result is put together, because reading a sheet can still change the
    // calculation settings.
    const worksheets = kept.map((sheet): WorksheetState => {
      const id = ids.get(sheet)!
      // The values set after the spread win over those of the sheet. Cutting six characters takes
      // off the prefix, so sheet-2 has the source id 2.
      return {
        ...this.readSheet(sheet, id),
        id,
        sourceSheetId: id.slice(6),
        name: sheet.name,
        visibility: sheet.visibility,
      }
    })
    // At least one sheet has to be visible; the choice of the active sheet below relies on finding
    // one.
    if (worksheets.every(({ visibility }) => visibility !== 'visible')) {
      worksheets[0] = { ...worksheets[0]!, visibility: 'visible' }
    }
    // The stored place counts macro sheets as well. If it points to one of those, to a hidden
    // sheet or past the end, the first visible sheet becomes active.
    const active = this.sheets[this.activeSheet]
    const activeId = active && ids.get(active)
    const isShown = worksheets.some(({ id, visibility }) => id === activeId && visibility === 'visible')
    const { lockStructure, lockWindows } = this.protection
    const links = this.links.externalLinks
    return {
      version: 1,
      id: `workbook-${markOf(this.stream)}`,
      ...(name ? { name } : {}),
      fileFormat: 'xlsx',
      hasVbaProject: false,
      activeSheetId: isShown ? activeId! : worksheets.find(({ visibility }) => visibility === 'visible')!.id,
      worksheets,
      definedNames: this.definedNames(ids),
      cellStyles: this.styles.cellStyles,
      theme: this.theme,
      ...(this.dateSystem === 1904 ? { locale: { dateSystem: 1904 } } : {}),
      calculation: this.calculation,
      ...(lockStructure || lockWindows ? { protection: { enabled: true, ...this.protection } } : {}),
      ...(links.length ? { externalLinks: links } : {}),
    }
  }

  /**
   * Hands each global record to the part that keeps its data. Order counts for fonts, formats,
   * sheets and names, which are later found by their place. Types without a case fall through to
   * the calculation settings, which ignore what they don't know.
   */
  private readGlobal({ type, data, joints }: BiffRecord): void {
    const reader = new RecordReader(data, joints)
    switch (type) {
      case R.sheet:
        return this.readSheetEntry(reader)
      case R.sharedTexts:
        return this.readTexts(reader)
      case R.font:
        return this.styles.readFont(reader)
      case R.palette:
        return this.styles.readPalette(reader)
      case R.numberFormat:
        return this.styles.readNumberFormat(reader)
      case R.format:
        return this.styles.readFormat(reader)
      case R.style:
        return this.styles.readNamedStyle(reader)
      case R.formatExtension:
        return this.styles.readExtension(reader)
      case R.externBook:
        return this.links.readBook(reader)
      case R.externSheet:
        return this.links.readSheets(reader)
      case R.externName:
        return this.links.readName(reader)
      case R.externCount:
        return this.links.readCachedSheet(reader)
      case R.externCells:
        return this.links.readCachedCells(reader)
      case R.name:
        return this.readName(reader)
      case R.drawingGroup:
        return this.pictures.add(data)
      case R.theme:
        return this.readTheme(reader)
      case R.window1:
        this.activeSheet = reader.skip(10).u16()
        return
      case R.date1904:
        this.dateSystem = reader.u16() ? 1904 : 1900
        return
      case R.protect:
        if (reader.u16()) this.protection.lockStructure = true
        return
      case R.windowProtect:
        if (reader.u16()) this.protection.lockWindows = true
        return
      // Kept as four hexadecimal digits, so 0xAB becomes 00AB; zero means no password. The hash
      // reaches the result only if structure or windows are locked.
      case R.password: {
        const hash = reader.u16()
        if (hash) this.protection.hash = { password: hash.toString(16).toUpperCase().padStart(4, '0') }
        return
      }
      default:
        this.readCalculation(type, reader)
    }
  }

  /** These stand with the workbook or with its first sheet. */
  private readCalculation(type: number, reader: RecordReader): void {
    // Builds a new object each time, so settings that no record mentions keep their defaults.
    const change = (part: Partial<CalculationSettings>) => (this.calculation = { ...this.calculation, ...part })
    if (type === R.calcMode) {
      // Has to be read as signed: 0xFFFF is -1 and means automatic except tables, while 0 is
      // manual and positive numbers are automatic.
      const mode = reader.i16()
      change({ mode: mode === 0 ? 'manual' : mode < 0 ? 'automaticExceptTables' : 'automatic' })
    } else if (type === R.calcIteration) change({ iterate: reader.u16() === 1 })
    else if (type === R.calcCount) change({ maxIterations: Math.max(1, reader.u16()) })
    else if (type === R.calcDelta) change({ maxChange: reader.f64() })
  }

  /**
   * Only kinds 0 and 2 are kept as worksheet and chart; any other number is filed under macros and
   * later left out. The low two bits give the visibility, and the unused value 3 counts as
   * visible.
   */
  private readSheetEntry(reader: RecordReader): void {
    const offset = reader.u32()
    const state = reader.u8() & 3
    const kind = reader.u8()
    const name = reader.label(this.coding, true)
    this.sheets.push({
      name,
      offset,
      kind: kind === 0 ? 'sheet' : kind === 2 ? 'chart' : 'macros',
      visibility: state === 1 ? 'hidden' : state === 2 ? 'veryHidden' : 'visible',
    })
  }

  private readTexts(reader: RecordReader): void {
    reader.skip(4)
    const count = reader.u32()
    try {
      // Stops at the end of the data even if the count promises more. Texts read before a damaged
      // one stay at their places; that one and those after it are missing.
      for (let index = 0; index < count && reader.left > 0; index++) this.texts.push(reader.formattedText())
    } catch (error) {
      if (!(error instanceof ConvertError)) throw error
      this.options.warnings.add('Some texts are damaged and were left out')
    }
  }

  /**
   * The sheet number counts from 1, with 0 for the whole workbook: 3 becomes place 2. The length
   * of the name and the size of the formula come early in the record, the name and formula
   * themselves at its end.
   */
  private readName(reader: RecordReader): void {
    const flags = reader.u16()
    reader.skip(1)
    const length = reader.u8()
    const size = reader.u16()
    reader.skip(2)
    const sheet = reader.u16()
    reader.skip(4)
    const text = reader.textOf(length, this.coding)
    // A built-in name is stored as a single character whose code is its number: code 6 gives
    // Print_Area. An unknown code keeps the text as it is.
    const builtIn = flags & 0x20 ? text.charCodeAt(0) : undefined
    // The tokens must be taken before the extra bytes, which are simply all that remains.
    this.names.push({
      name: labelOf(builtIn === undefined ? text : (BUILT_IN_NAMES[builtIn] ?? text)),
      builtIn,
      isHidden: (flags & 1) !== 0,
      sheet: sheet ? sheet - 1 : undefined,
      tokens: reader.bytes(Math.min(size, reader.left)),
      extra: reader.bytes(reader.left),
    })
  }

  private readTheme(reader: RecordReader): void {
    reader.skip(12)
    // Other numbers stand for the usual theme of a program's version.
    if (reader.u32() !== 0) return
    // A theme is not essential, so any error here, not just a ConvertError, leaves the classic one
    // in force.
    try {
      const part = [...readZip(reader.bytes(reader.left)).values()].find(({ name }) => /theme\d*\.xml$/i.test(name))
      if (part) this.theme = readTheme(part.bytes())
    } catch {
      this.options.warnings.add('The theme is damaged; the usual one was taken')
    }
  }

  /**
   * Gives undefined for a formula that can't be put into text, so one bad name is dropped and the
   * others survive. Relative references are resolved from the first cell.
   */
  private sourceOf({ tokens, extra }: NameEntry): string | undefined {
    try {
      return formulaText(tokens, extra, { row: 0, column: 0 }, this.links)
    } catch {
      return undefined
    }
  }

  /**
   * Leaves out hidden and built-in names; withNames turns some of the latter into properties of
   * their sheet. A name that belongs to a macro sheet goes too, because that sheet has no id.
   */
  private definedNames(ids: ReadonlyMap<SheetEntry, string>): DefinedName[] {
    return this.names.flatMap((entry) => {
      const source = entry.isHidden || entry.builtIn !== undefined ? undefined : this.sourceOf(entry)
      const sheet = entry.sheet === undefined ? undefined : ids.get(this.sheets[entry.sheet]!)
      if (source === undefined || (entry.sheet !== undefined && !sheet)) return []
      return [{ name: entry.name, formula: `=${source}`, ...(sheet ? { scopeSheetId: sheet } : {}) }]
    })
  }

  /**
   * Offers the records of one sheet to several readers and then joins their results. Depth 1 is
   * the sheet itself, anything deeper an embedded chart; on a chart sheet all content goes to the
   * chart reader. Reading ends with the end mark that brings the depth back to 0, for other sheets
   * may follow.
   */
  private readSheet(entry: SheetEntry, id: string): Omit<WorksheetState, 'id' | 'name' | 'visibility'> {
    const { warnings } = this.options
    const globals: XlsGlobals = {
      links: this.links,
      styles: this.styles,
      texts: this.texts,
      warnings,
      digit: digitWidthOf(this.styles.font(0)),
      // The five-millionth cell is still accepted, the next one throws.
      addCell: () => {
        if (++this.cells > MOST_CELLS) throw ConvertError.resourceLimit('cells', 'the workbook has too many cells')
      },
    }
    const sheet = new XlsSheet(globals)
    const rules = new XlsRules(globals, id)
    const filter = new XlsFilter(globals)
    const drawing = new XlsDrawing(this.pictures, globals)
    const charts = new XlsCharts(globals)
    let depth = 0
    let isFirst = true
    try {
      for (const record of recordsOf(this.stream, entry.offset)) {
        const { type } = record
        if (isFirst && type !== R.begin) throw ConvertError.malformed('a sheet doesn’t begin where it should')
        if (type === R.begin) {
          depth++
          // The first begin opens the sheet itself and concerns the chart reader only on a chart
          // sheet; later ones open embedded charts.
          if (!isFirst || entry.kind === 'chart') charts.begin()
          isFirst = false
          continue
        }
        if (type === R.end) {
          if (--depth <= 0) break
          charts.end()
          continue
        }
        // This inner try stands inside the loop, so an ordinary error costs one record and reading
        // goes on. The outer one catches what breaks the walk through the records; the sheet then
        // keeps what was read so far. Fatal errors and foreign ones pass through both.
        try {
          // Each reader says whether it took the record, and the next is asked only if not; the
          // drawing reader gets what is left.
          if (depth > 1 || entry.kind === 'chart') charts.read(record)
          else if (!sheet.read(record) && !rules.read(record) && !filter.read(record)) drawing.read(record)
          // Needs a fresh reader, since the record has already been offered to others. When
          // several sheets state a setting, the last one read wins.
          if (depth === 1) this.readCalculation(type, new RecordReader(record.data))
        } catch (error) {
          if (!(error instanceof ConvertError) || error.isFatal) throw error
          warnings.add('Damaged parts of sheets were left out')
        }
      }
    } catch (error) {
      if (!(error instanceof ConvertError) || error.isFatal) throw error
      warnings.add(`The sheet "${entry.name}" is damaged and may be incomplete`)
    }
    if (entry.kind === 'chart') return readChartSheet(sheet.finish(), charts, id, entry.name)
    // The sheet is finished first because the drawing builds on its state, and notes found with
    // the drawings go back to the sheet through the callback. Where keys coincide, the drawing's
    // objects win over the rules.
    const state = sheet.finish()
    const objects = drawing.finish(state, id, charts, (address, text) => sheet.note(address, text))
    return this.withNames(entry, { ...state, ...rules.finish(), ...objects }, filter)
  }

  /** Print areas, repeated rows and columns and the filter's range are names of their own. */
  private withNames<State extends Omit<WorksheetState, 'id' | 'name' | 'visibility'>>(
    entry: SheetEntry,
    state: State,
    filter: XlsFilter,
  ): State {
    // Names refer to the place among all sheets, so it must come from the full list and not from
    // the kept ones.
    const place = this.sheets.indexOf(entry)
    const areasOf = (number: number) => {
      const name = this.names.find(({ builtIn, sheet }) => builtIn === number && sheet === place)
      const source = name && this.sourceOf(name)
      // Strips outer brackets and splits at commas outside quotes, so a comma in a sheet name
      // doesn't cut it. Sheet1!$A$1:$B$2,Sheet1!$D$1:$D$9 gives $A$1:$B$2 and $D$1:$D$9 once the
      // sheet names are cut off.
      const parts = source?.replace(/^\((.*)\)$/s, '$1').match(/(?:'(?:[^']|'')*'|[^,'])+/g) ?? []
      return parts.map((part) => part.slice(part.lastIndexOf('!') + 1)).filter((part) => !part.includes('#REF'))
    }
    const plain = (text: string) => text.replaceAll('$', '')
    // One name can hold both titles, in either order, so they are told apart by form: $1:$2 is
    // rows, $A:$B is columns. These keep their dollar signs, unlike the print area and the filter
    // range.
    const titles = areasOf(7)
    const rows = titles.find((text) => /^\$?\d+:\$?\d+$/.test(text))
    const columns = titles.find((text) => /^\$?[A-Z]+:\$?[A-Z]+$/.test(text))
    const printArea = areasOf(6).map(plain)
    const [range] = areasOf(13)
    return {
      ...state,
      ...(printArea.length ? { printArea } : {}),
      ...(rows ? { printTitleRows: rows } : {}),
      ...(columns ? { printTitleColumns: columns } : {}),
      ...(range ? filter.finish(plain(range), state.hiddenRows) : {}),
    }
  }
}

/** The same for the same bytes. */
function markOf(bytes: Uint8Array): string {
  let mark = bytes.length
  // Up to 8,191 bytes each byte counts; longer streams are sampled in even steps, 2,560 apart for
  // 10 MiB. Equal marks therefore don't prove equal contents.
  const step = Math.max(1, Math.floor(bytes.length / 4096))
  // Math.imul keeps the product within 32 bits, and the unsigned shift prevents a minus sign in
  // the id.
  for (let at = 0; at < bytes.length; at += step) mark = (Math.imul(mark, 31) + bytes[at]!) >>> 0
  return mark.toString(36)
}
