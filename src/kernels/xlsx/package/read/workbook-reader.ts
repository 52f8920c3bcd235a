/*
 * Reads the bytes of a spreadsheet package into a workbook, along with a record of where its
 * content stands in the file. Theme, styles and shared texts come first, because sheets refer to
 * them by number; then each worksheet is read with its comments, tables, drawings and filters.
 * Pivots, slicers and the sources of charts need the sheets in place and follow in a second pass.
 * The steps share maps that fill up on the way, such as those from charts and tables to their
 * parts, and these end up in the record. The work is a generator, so a caller can run it in pieces
 * or straight through.
 */
import type {
  CalculationSettings,
  ChartSheet,
  ExternalLink,
  WorkbookProtection,
  WorkbookSelection,
  WorkbookState,
} from '@/spreadsheet/session/model'
import { decodeXmlBytes, OpenXmlPackage } from '@/ooxml'
import { finish, KernelFailure, type Steps } from '@/kernels/frame'
import { normalizeLocaleSettings, regionalSettings } from '@/text/numbers'
import { type NameRecord, type Sheet, type SheetTable, Workbook } from '../../store'
import { readStyleSheet, type StyleSheet } from '../../styles/style-sheet'
import { CLASSIC_THEME, readTheme } from '../../styles/theme'
import type { FileFilter } from './auto-filter'
import { readComments } from './comments-reader'
import { attempt, readPart, readPartInSteps, requirePart } from '../damaged-part'
import { readDefinedNames, readPrintNames } from './defined-names'
import { readExternalLinks } from './external-links'
import { type Inventory, readInventory } from './inventory'
import { adoptFilter } from './filter-values'
import { readDynamicArrayEntries } from './metadata'
import { readPasswordHash } from '../password-hash'
import { readSharedStrings } from './shared-strings'
import { findPivotTable } from '../../pivots/pivot-charts'
import { type PivotParts, readPivots, readSlicers, type SlicerParts } from '../../pivots/read-pivots'
import { findSourceRange } from '../../objects/chart-series'
import { readDrawing } from '../../objects/drawing-reader'
import { SheetGeometry } from '../../objects/sheet-geometry'
import { forgetNeededHeights } from '../needed-heights'
import { readSparklines } from '../../objects/sparklines'
import { MOST_CELLS } from './sheet-data-reader'
import { readSheetPart, type SheetSource } from './sheet-reader'
import { readSelection } from './sheet-settings'
import { readTable } from './tables'
import { plainStyles } from '../write/new-package'
import { readOwnSettings } from '../own-settings'
import { childOf, childrenOf, descendantsOf, isOn, numberOf, parseXmlTree, type XmlNode } from '../xml-tree'

/** Cells that name later texts of the list than so many missing ones hold nonsense. */
const MOST_MISSING = 1_000_000
/** Other programs take no more cell formats. */
const MOST_FORMATS = 65_490

/** The package that a workbook was read from, and where its content stands in it. */
export interface SourcePackage {
  readonly bytes: Uint8Array
  readonly file: OpenXmlPackage
  /** Path and text of the main part. */
  readonly path: string
  /**
   * The main part as decoded, before parsing.
   */
  readonly text: string
  /** What no edit changes. */
  readonly facts: Pick<WorkbookState, 'fileFormat' | 'hasVbaProject' | 'chartSheets'> & Inventory
  /** All sheets in the file's order; those without a key are no worksheets and only keep their place. */
  readonly sheets: readonly FileSheet[]
  /** All that the file has given to sheets. */
  readonly sheetNumbers: readonly number[]
  /**
   * Held by worksheet key; sheets of other kinds have no entry.
   */
  readonly sources: ReadonlyMap<number, SheetSource>
  /** Sheets that may hold more than could be read: some of their tags make no sense. */
  readonly doubtfulParts: readonly string[]
  /**
   * The path of each table's part, held by the very table object that the reader created.
   */
  readonly tables: ReadonlyMap<SheetTable, string>
  /** Parts of charts by id. */
  readonly charts: ReadonlyMap<string, string>
  readonly pivots: ReadonlyMap<string, PivotParts>
  readonly slicers: ReadonlyMap<string, SlicerParts>
  readonly styles: StyleSheet
  /** Numbers of the metadata entries that mark formulas whose result spills. */
  readonly dynamicArrays: ReadonlySet<number>
  /** Number of the file's own shared texts. */
  readonly texts: number
  /** How many more its cells name, which are lost. */
  readonly missingTexts: number
  /** The same for cell formats. */
  readonly missingFormats: number
  /**
   * The state that `keep` returned once reading was complete.
   */
  readonly content: Workbook['content']
  /** What was selected on the active sheet. */
  readonly selection: Omit<WorkbookSelection, 'sheetId'>
}

export interface FileSheet {
  readonly name: string
  /** The key of a worksheet, and what names of other sheets, such as one chart alone, are held by. */
  readonly number: number
  /**
   * Undefined for whatever is no worksheet; such sheets are skipped when cells are read.
   */
  readonly key: number | undefined
  /**
   * The relationship's id as the sheet list gives it, or empty text where it gives none.
   */
  readonly relationship: string
  readonly path: string | undefined
}

export interface ReadWorkbook {
  readonly workbook: Workbook
  readonly source: SourcePackage
}

/**
 * Templates and add-ins are reported by whether they belong to the macro kind. A main part of a
 * type not listed here is reported as xlsx.
 */
const MAIN_TYPES: Readonly<Record<string, 'xlsx' | 'xlsm'>> = {
  'application/vnd.openxmlformats-officedocument.spreadsheetml.sheet.main+xml': 'xlsx',
  'application/vnd.openxmlformats-officedocument.spreadsheetml.template.main+xml': 'xlsx',
  'application/vnd.ms-excel.sheet.macroEnabled.main+xml': 'xlsm',
  'application/vnd.ms-excel.template.macroEnabled.main+xml': 'xlsm',
  'application/vnd.ms-excel.addin.macroEnabled.main+xml': 'xlsm',
}

/**
 * All of these are optional; `maxCells` can lower the built-in limit but not raise it.
 */
export interface ReadingOptions {
  readonly name?: string
  /** Attributes that are reported with cells, because other documents refer to them. */
  readonly anchorAttributes?: readonly string[]
  /** A workbook with more cells is refused as soon as that is known. */
  readonly maxCells?: number
  /** Language tag of the reader's region, which holds where the file names none. */
  readonly locale?: string
}

/**
 * Runs the same steps to their end in one go, for callers that need no pauses.
 */
export const readWorkbook = (bytes: Uint8Array, options?: ReadingOptions): ReadWorkbook =>
  finish(readWorkbookInSteps(bytes, options))

export function* readWorkbookInSteps(
  bytes: Uint8Array,
  { anchorAttributes = [], maxCells = MOST_CELLS, locale }: ReadingOptions = {},
): Steps<ReadWorkbook> {
  const file = new OpenXmlPackage(bytes)
  const path = findMainPart(file)
  const text = loadPart(file, path)
  const root = readPart(path, () => parseXmlTree(text))
  const workbook = new Workbook()

  const themePart = file.relatedPart(path, 'theme')
  // The theme is not essential: when it is missing or can't be read, the classic one takes its
  // place. Styles and shared texts below go through `readPart` instead, with no such fallback.
  const theme = themePart
    ? (attempt(() => readTheme(requirePart(file, themePart).bytes())) ?? CLASSIC_THEME)
    : CLASSIC_THEME
  const stylesPart = file.relatedPart(path, 'styles')
  const usual = { family: theme.minorFont, size: 11 }
  // Styles are read after the theme, which they take as input. A package without a style part gets
  // plain styles in the theme's minor font at size 11.
  const styles = stylesPart
    ? readPart(stylesPart, () => readStyleSheet(loadPart(file, stylesPart), theme, workbook.styles))
    : readStyleSheet(plainStyles(usual), theme, workbook.styles)
  // Leaves at least one style in the workbook, even when the style part lists none.
  if (workbook.styles.size === 0) workbook.styles.append({ font: usual })
  const { palette } = styles
  const stringsPart = file.relatedPart(path, 'sharedStrings')
  if (stringsPart) {
    const pieces = () => requirePart(file, stringsPart).pieces()
    // Shared texts are handed over in pieces and read in steps, because the list can be long. They
    // must be in the workbook before the first sheet is read.
    yield* readPartInSteps(stringsPart, readSharedStrings(pieces(), palette, workbook.texts, anchorAttributes))
  }
  const metadataPart = file.relatedPart(path, 'sheetMetadata')
  // No metadata part and an unreadable one both lead to an empty set, so no formula is marked as
  // spilling.
  const dynamicArrays =
    (metadataPart && attempt(() => readDynamicArrayEntries(loadPart(file, metadataPart)))) || new Set<number>()

  const own = readOwnSettings(root)
  const dateSystem = isOn(childOf(root, 'workbookPr')?.attributes.date1904) ? 1904 : 1900
  // Settings that the workbook carries itself come before those of the reader's region. The date
  // system is added only where it is 1904, while the normalized settings below get it in both
  // cases.
  const ownLocale = {
    ...(own.locale ?? regionalSettings(locale)),
    ...(dateSystem === 1904 ? ({ dateSystem } as const) : {}),
  }
  workbook.change({ ownLocale, locale: normalizeLocaleSettings({ ...ownLocale, dateSystem }), theme })

  // Counted before any sheet is read, so these are the file's own numbers. They are the mark
  // against which missing texts and formats are measured.
  const [texts, formats] = [workbook.texts.size, workbook.styles.size]
  const fileSheets = readSheetList(file, path, root)
  const names = readDefinedNames(
    root,
    fileSheets.map(({ number }) => number),
  )
  const tables = new Map<SheetTable, string>()
  const sources = new Map<number, SheetSource>()
  const doubtfulParts: string[] = []
  const charts = new Map<string, string>()
  const sheets: Sheet[] = []
  const selections = new Map<number, SourcePackage['selection']>()
  const measured = new Set<number>()
  let [missingTexts, missingFormats] = [0, 0]
  // One allowance of cells for the whole workbook, used up sheet by sheet: with a limit of 1000
  // and 400 cells in the first sheet, the second may hold 600.
  let budget = Math.min(maxCells, MOST_CELLS)
  for (const { name, key, path: sheetPath } of fileSheets) {
    // Chart sheets and other kinds have no cells to read; those with a chart are picked up after
    // this loop.
    if (key === undefined || !sheetPath) continue
    const sheet = workbook.createSheet(key, name)
    const options = { palette, patches: styles.patches, dynamicArrays, budget, anchorAttributes, texts, formats }
    const reading = yield* readSheetPart(file, sheetPath, workbook, sheet, options)
    // Has to happen before the next sheet is read, which gets what is left.
    budget -= reading.count
    const { texts: lastText, formats: lastFormat } = reading.missingEnds
    // With 100 texts and a cell that reaches to 103, 3 are missing. The largest gap of all sheets
    // is kept, not the sum, since the sheets share one list. An end too far off is ignored as a
    // whole and not cut to the limit.
    if (lastText <= texts + MOST_MISSING) missingTexts = Math.max(missingTexts, lastText - texts)
    // Unlike the limit for texts, this one applies to the number itself and not to its distance
    // from the end of the list.
    if (lastFormat <= MOST_FORMATS) missingFormats = Math.max(missingFormats, lastFormat - formats)
    if (reading.isDoubtful) doubtfulParts.push(sheetPath)
    if (reading.isMeasured) measured.add(key)
    const threadedComments = readComments(file, path, sheetPath, sheet)
    const filters = readTables(file, sheetPath, sheet, styles, tables)
    const drawingPart = file.relatedPart(sheetPath, 'drawing')
    // Built after the rows are read and before any needed heights are forgotten, so that drawings
    // are placed by the heights from the file.
    const geometry = new SheetGeometry(sheet, workbook.rowFormats)
    // A drawing that can't be read costs the sheet its drawings and charts, but not its cells.
    const objects =
      drawingPart &&
      attempt(() =>
        readDrawing(file, drawingPart, key, theme, geometry, controlPictures(file, sheetPath, reading.root)),
      )
    const sparklineGroups = attempt(() => readSparklines(reading.root, palette)) ?? []
    if (objects) for (const [id, part] of objects.chartParts) charts.set(id, part)
    // The settings read with the sheet part come first and are added to, so a key given again here
    // wins.
    sheet.settings = {
      ...sheet.settings,
      ...(objects ? { drawings: objects.drawings, charts: objects.charts } : {}),
      ...(sparklineGroups.length ? { sparklineGroups } : {}),
      threadedComments,
      ...readPrintNames(names, key),
      visibility: visibilityOf(root, name),
    }
    // Table filters without a condition on any column are not applied.
    const active = filters.filter(({ columns }) => columns.size > 0)
    // The workbook's own settings list the sheets whose filter has no header row. This concerns
    // the first filter alone; later ones are treated as having one.
    const hasHeader = !own.filtersWithoutHeader?.includes(key)
    // The sheet's own filter goes first if there is one, so it becomes `autoFilter` and those of
    // tables follow in `otherFilters`. Without it, the first active table filter takes that place.
    const [autoFilter, ...otherFilters] = [...(reading.filter ? [reading.filter] : []), ...active].map(
      (filter, index) => adoptFilter(workbook, sheet, filter, hasHeader || index > 0, own.hiddenInFilters?.[key]),
    )
    if (autoFilter) {
      sheet.settings = {
        ...sheet.settings,
        autoFilter,
        ...(otherFilters.length ? { otherFilters } : {}),
      }
    }
    const { text: outer, prefix, hyperlinks } = reading
    // The sheet stored here is the one being built; it is replaced at the end, once later steps
    // have changed the settings.
    sources.set(key, { path: sheetPath, text: outer, prefix, sheet, hyperlinks })
    selections.set(key, readSelection(reading.root))
    sheets.push(sheet)
  }
  // The ids as the file has them, repeats included, while the keys in `fileSheets` are made
  // unique.
  const sheetNumbers = childrenOf(childOf(root, 'sheets'), 'sheet').map(
    ({ attributes }) => numberOf(attributes.sheetId) ?? 0,
  )
  // A file with no worksheet, such as one with charts alone, gets an empty one, since the steps
  // below rely on a first sheet. Its name avoids those in use whatever their case, and its key is
  // one above the highest id: after 1 and 3 comes 4.
  if (sheets.length === 0) {
    let number = 1
    while (fileSheets.some(({ name }) => name.toLowerCase() === `sheet${number}`)) number++
    sheets.push(workbook.createSheet(Math.max(0, ...sheetNumbers) + 1, `Sheet${number}`))
  }

  const views = childOf(childOf(root, 'bookViews'), 'workbookView')?.attributes
  // The active tab counts all sheets of the file, not just worksheets. If it points at a chart
  // sheet there is no key, and the choice below moves to a worksheet.
  const active = fileSheets[numberOf(views?.activeTab) ?? 0]?.key
  // A chart sheet is reported only if it is visible and its drawing can be read and holds a chart;
  // the first chart is taken. The index refers to the file's full list, which keeps `sheetNumbers`
  // and the active tab in step.
  const chartSheets = fileSheets.flatMap(({ name, key, path: sheetPath }, index): ChartSheet[] => {
    const part = key === undefined && sheetPath ? file.relatedPart(sheetPath, 'drawing') : undefined
    if (!part || visibilityOf(root, name) !== 'visible') return []
    // A chart sheet has no rows or columns of its own, so the first worksheet lends its geometry.
    const geometry = new SheetGeometry(sheets[0]!, workbook.rowFormats)
    const objects = attempt(() => readDrawing(file, part, sheetNumbers[index]!, theme, geometry))
    const chart = objects?.charts[0]
    if (!chart) return []
    charts.set(chart.id, objects.chartParts.get(chart.id)!)
    return [{ name, chart, ...(index === (numberOf(views?.activeTab) ?? 0) ? { isActive: true } : {}) }]
  })
  const protection = readWorkbookProtection(childOf(root, 'workbookProtection'))
  const visible = sheets.filter(({ settings }) => settings.visibility === 'visible')
  // From here on the workbook knows its sheets and names, which the lookups below depend on. The
  // active sheet is the one the file names if that is visible, otherwise the first visible one,
  // otherwise the first of all.
  workbook.change({
    sheets,
    names,
    externalLinks: readExternalLinks(file, path, root, own.links),
    calculation: readCalculation(childOf(root, 'calcPr')),
    activeSheet: (visible.find((sheet) => sheet.key === active) ?? visible[0] ?? sheets[0]!).key,
    cellStyles: styles.namedStyles,
    ...(protection ? { protection } : {}),
    ...(own.solverModels ? { solverModels: own.solverModels } : {}),
  })
  const placed = [...sources].map(([key, { path: sheetPath }]) => ({ key, path: sheetPath }))
  // Pivots come before slicers, which take them as input.
  const pivots = readPivots(file, workbook, placed, styles.numberFormats)
  const slicers = readSlicers(
    file,
    path,
    workbook,
    placed,
    pivots,
    (key) => new SheetGeometry(workbook.sheet(key)!, workbook.rowFormats),
  )
  // A second pass, because a chart may draw on any sheet, and all of them are now in place.
  for (const sheet of workbook.content.sheets) {
    // What lies over the cells has its size from the rows as they are in the file.
    if (measured.has(sheet.key)) forgetNeededHeights(workbook, sheet)
    if (!sheet.settings.charts.length) continue
    // The chart's part is looked at for a pivot table only if the workbook has pivots; otherwise
    // the spread adds nothing.
    const found = sheet.settings.charts.map((chart) => ({
      ...chart,
      ...findSourceRange(workbook, chart),
      ...(pivots.size > 0 && findPivotTable(workbook.content.sheets, file.load(charts.get(chart.id)!)!)),
    }))
    sheet.settings = { ...sheet.settings, charts: found }
  }
  const content = workbook.keep()
  // The loop above gave sheets new settings, so the sources are pointed at the sheets as the
  // workbook now holds them. Only existing keys are set, so the walk over the map doesn't grow.
  for (const [key, source] of sources) sources.set(key, { ...source, sheet: workbook.sheet(key)! })
  // If no selection was read for the active sheet, as with one created for a file without
  // worksheets, A1 is used.
  const source: SourcePackage = {
    bytes,
    file,
    path,
    text,
    facts: {
      fileFormat: MAIN_TYPES[file.contentType(path)] ?? 'xlsx',
      hasVbaProject: file.relatedPart(path, 'vbaProject') !== undefined,
      ...(chartSheets.length ? { chartSheets } : {}),
      ...readInventory(file, path, sources),
    },
    sheets: fileSheets,
    sheetNumbers,
    sources,
    doubtfulParts,
    tables,
    charts,
    pivots,
    slicers,
    styles,
    dynamicArrays,
    texts,
    missingTexts,
    missingFormats,
    content,
    selection: selections.get(content.activeSheet) ?? { range: 'A1' },
  }
  return { workbook, source }
}

function findMainPart(file: OpenXmlPackage): string {
  // The package's own relationship decides; the customary path is tried only when there is none.
  const path = file.relatedPart(null, 'officeDocument') ?? (file.get('xl/workbook.xml') ? 'xl/workbook.xml' : undefined)
  const type = path ? file.contentType(path) : ''
  // Tested before the missing path below. Without a path the type is empty text, which passes both
  // tests, so such packages reach the last check.
  if (/sheet\.binary/i.test(type) || path?.toLowerCase().endsWith('.bin')) {
    throw new KernelFailure('NotSupported', 'Binary workbooks (XLSB) can’t be opened.')
  }
  if (/wordprocessingml|ms-word|presentationml|ms-powerpoint|visio/i.test(type)) {
    throw new KernelFailure('NotSupported', 'This file is an office document, but no workbook.')
  }
  if (!path) {
    // An OpenDocument file is recognised by two of its entries, so that the message can name the
    // real reason.
    const isOpenDocument = file.get('mimetype') && file.get('content.xml')
    throw new KernelFailure(
      isOpenDocument ? 'NotSupported' : 'InvalidDocument',
      isOpenDocument ? 'OpenDocument spreadsheets can’t be opened.' : 'This file holds no workbook.',
    )
  }
  return path
}

function loadPart(file: OpenXmlPackage, path: string): string {
  // Lookup and decoding both run inside `readPart`, so trouble in either is handled under this
  // part's path.
  return readPart(path, () => decodeXmlBytes(requirePart(file, path).bytes()))
}

function readSheetList(file: OpenXmlPackage, path: string, root: XmlNode): FileSheet[] {
  const relationships = file.loadRelationships(path)
  const taken = new Set<number>()
  return childrenOf(childOf(root, 'sheets'), 'sheet').map(({ attributes }, index): FileSheet => {
    const relationship = attributes['r:id'] ?? ''
    const part = relationships.find(({ id }) => id === relationship)
    const isWorksheet = part?.kind === 'worksheet'
    // Keys must be unique although ids may be missing or repeated: a missing id takes the
    // position, and a taken one moves up. Ids 1, 1, 2 become 1, 2, 3.
    let key = numberOf(attributes.sheetId) ?? index + 1
    while (taken.has(key)) key++
    taken.add(key)
    // The result isn't used; the call is there for its check that the part exists.
    if (isWorksheet && !part.partPath) requirePart(file, part.target)
    return {
      name: attributes.name ?? `Sheet${index + 1}`,
      number: key,
      key: isWorksheet ? key : undefined,
      relationship,
      path: part?.partPath,
    }
  })
}

function visibilityOf(root: XmlNode, name: string): 'visible' | 'hidden' | 'veryHidden' {
  // Found by name, so a sheet whose name had to be made up finds no entry and counts as visible,
  // as does any state other than the two hidden ones.
  const state = childrenOf(childOf(root, 'sheets'), 'sheet').find(({ attributes }) => attributes.name === name)
    ?.attributes.state
  return state === 'hidden' || state === 'veryHidden' ? state : 'visible'
}

function readTables(
  file: OpenXmlPackage,
  path: string,
  sheet: Sheet,
  styles: StyleSheet,
  tables: Map<SheetTable, string>,
): FileFilter[] {
  const filters: FileFilter[] = []
  const found: SheetTable[] = []
  // Tables keep the order of the sheet's relationships. One that is absent, unreadable or without
  // a range is passed over, and the sheet opens with the others.
  for (const { kind, partPath } of file.loadRelationships(path)) {
    const entry = kind === 'table' && partPath ? file.get(partPath) : undefined
    const reading = entry && attempt(() => readTable(decodeXmlBytes(entry.bytes()), styles.patches))
    if (!reading) continue
    found.push(reading.table)
    tables.set(reading.table, partPath!)
    if (reading.filter) filters.push(reading.filter)
  }
  // Replaces the sheet's tables as a whole; the filters are handed back, because the caller must
  // first rank them behind the sheet's own.
  sheet.tables = found
  return filters
}

function readWorkbookProtection(node: XmlNode | undefined): WorkbookProtection | undefined {
  if (!node) return undefined
  const lockStructure = isOn(node.attributes.lockStructure)
  const lockWindows = isOn(node.attributes.lockWindows)
  const hash = readPasswordHash(node.attributes, 'workbook')
  // Counts as enabled when at least one lock is on; a hash without locks is kept but enables
  // nothing.
  return { enabled: lockStructure || lockWindows, lockStructure, lockWindows, ...(hash ? { hash } : {}) }
}

/**
 * A mode that isn't listed, or none, is taken as automatic.
 */
const MODES: Readonly<Record<string, CalculationSettings['mode']>> = {
  manual: 'manual',
  autoNoTable: 'automaticExceptTables',
}

function readCalculation(node: XmlNode | undefined): CalculationSettings {
  const { calcMode = '', iterate, iterateCount, iterateDelta } = node?.attributes ?? {}
  // These defaults also hold when the whole element is missing. A count or change of 0 given by
  // the file stays 0.
  return {
    mode: MODES[calcMode] ?? 'automatic',
    iterate: isOn(iterate),
    maxIterations: numberOf(iterateCount) ?? 100,
    maxChange: numberOf(iterateDelta) ?? 0.001,
  }
}

export type { ExternalLink, NameRecord, WorkbookState }

/** Some controls have a picture of themselves in the file, for programs that can't run them. */
function controlPictures(file: OpenXmlPackage, path: string, root: XmlNode): ReadonlyMap<string, string> {
  const pictures = new Map<string, string>()
  // Controls can be nested in other elements, hence the search through all descendants. The result
  // leads from a control's shape id to the path of its picture, by way of the sheet's
  // relationships.
  for (const control of descendantsOf(root, 'control')) {
    const reference = childOf(control, 'controlPr')?.attributes['r:id']
    const part = reference && file.loadRelationships(path).find(({ id }) => id === reference)?.partPath
    // A control without a picture, a resolvable part or a shape id is skipped, and a repeated
    // shape id keeps the last picture.
    if (part && control.attributes.shapeId) pictures.set(control.attributes.shapeId, part)
  }
  return pictures
}
