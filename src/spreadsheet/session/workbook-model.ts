import type { OfficeKernelRequest } from '@/core/kernels'
import { inspectOfficePackageMacros, type OfficeMacroInspection } from '@/ooxml'
import { formatCellValue, normalizeLocaleSettings } from '@/text/numbers'
import { mapXlsxKernelError } from './errors'
import {
  type CellRecord,
  type CellValue,
  type CellStyle,
  type ChartData,
  type ChartRecord,
  type ConditionalVisual,
  countCells,
  createDefaultWorkbookState,
  type DataValidation,
  isFiltered,
  type DrawingRecord,
  type PivotTableRecord,
  plainCellValue,
  type SpreadsheetAction,
  type TableRecord,
  type ThreadedComment,
  type WorkbookState,
  type WorksheetState,
} from './model'

/** Asks the kernel about the workbook of a model. */
export type KernelRead = (request: OfficeKernelRequest) => unknown

/** A question that the kernel answers. */
export interface WorkbookQuery {
  readonly type: string
  readonly [field: string]: unknown
}

/** A sheet's id, its name in any letter case, or its position among the tabs. */
export type SheetReference = string | number

export interface WorkbookSummary {
  readonly workbookId: string
  readonly workbookName: string | undefined
  readonly activeSheetId: string
  readonly sheets: readonly {
    readonly id: string
    readonly name: string
    readonly rows: number
    readonly columns: number
    readonly populatedCells: number
  }[]
}

export interface FindOptions {
  readonly sheet?: string
  readonly range?: string
  readonly searchIn?: 'all' | 'values' | 'formulas'
  readonly matchCase?: boolean
  readonly wholeCell?: boolean
  readonly useRegExp?: boolean
  /** By whose rules numbers and dates are written; those that people here have by default. */
  readonly locale?: string
}

export interface FoundCell {
  readonly sheetId: string
  readonly sheetName: string
  readonly address: string
  readonly field: 'value' | 'formula'
  readonly text: string
}

export interface FindPage {
  readonly items: readonly FoundCell[]
  readonly total: number
  readonly truncated?: boolean
  readonly nextFrom?: number
}

/** Whether a cell may be written, and what may be typed into it. */
export interface CellEditability {
  readonly writable: boolean
  readonly reason?: string
  readonly validation?: DataValidation
  /** What its list offers, and the format of the cells that it takes it from. */
  readonly options?: readonly CellValue[]
  readonly optionFormat?: string
}

export interface RangeDescription {
  readonly range: string
  readonly populated: number
  readonly numericCount: number
  readonly sum: number | null
  readonly average: number | null
  readonly min: number | null
  readonly max: number | null
  /** The other numbers, where they were asked for. */
  readonly withoutDates?: { readonly count: number; readonly sum: number }
}

/** A cell as people and AI commands see it. */
export interface InspectedCell {
  readonly address: string
  readonly value: CellValue
  /** The text under the cell's number format. */
  readonly displayValue: string
  readonly text: string
  readonly formula?: string
  readonly style?: CellStyle
  readonly editability: CellEditability
}

/** How a formula came to its value, step by step. */
export interface FormulaDetails {
  readonly formula: string
  readonly value: CellValue
  readonly displayValue: string
  readonly steps: readonly { readonly expression: string; readonly value: CellValue }[]
}

/** What a formula reads, or what reads a cell; nearest first. */
export interface FormulaTrace {
  readonly items: readonly {
    readonly sheetId: string
    readonly sheetName: string
    readonly range: string
    readonly depth: number
  }[]
  readonly truncated: boolean
}

export interface FormulaErrorPage {
  readonly items: readonly {
    readonly sheetId: string
    readonly sheetName: string
    readonly address: string
    readonly formula: string
    readonly value: string
  }[]
  readonly scannedCells: number
  readonly truncated: boolean
  readonly nextFrom?: number
}

export interface DuplicateRows {
  readonly groups: readonly { readonly values: readonly CellValue[]; readonly rows: readonly number[] }[]
  /** All but the first row of each group. */
  readonly duplicateRows: readonly number[]
}

/** A row or column of a pivot table. */
export interface PivotItem {
  /** The source values that make it, outermost field first; none for a grand total. */
  readonly key: readonly CellValue[]
  readonly label: string
}

export interface PivotTableData {
  readonly pivotTable: PivotTableRecord
  readonly rows: readonly PivotItem[]
  readonly columns: readonly PivotItem[]
  /** A row for each row item, in it a value for each column item. */
  readonly values: readonly (readonly (number | null)[])[]
  readonly outputRange?: string
}

export interface PivotDrillDown {
  readonly headers: readonly string[]
  readonly rows: readonly (readonly CellValue[])[]
  readonly total: number
}

/** Cells of one sheet that depend on each other in a circle. */
export interface CircularReference {
  readonly sheetId: string
  readonly sheetName: string
  readonly addresses: readonly string[]
}

/** Reads a workbook as it stood at one moment. What the state doesn't hold is asked of the kernel. */
export class WorkbookModel {
  constructor(
    readonly state: WorkbookState,
    private readonly read?: KernelRead,
    private readonly save?: () => Promise<ArrayBuffer>,
  ) {}

  static create(name: string): WorkbookModel {
    return new WorkbookModel(createDefaultWorkbookState(name))
  }

  toJSON(): WorkbookState {
    return this.state
  }

  getWorksheet(reference: SheetReference = this.state.activeSheetId): WorksheetState | undefined {
    const { worksheets } = this.state
    if (typeof reference === 'number') return worksheets[reference]
    const name = reference.toLowerCase()
    return (
      worksheets.find(({ id }) => id === reference) ?? worksheets.find((sheet) => sheet.name.toLowerCase() === name)
    )
  }

  sheet(reference?: SheetReference): WorksheetState {
    const sheet = this.getWorksheet(reference)
    if (!sheet) throw new Error(`Worksheet not found: ${reference}`)
    return sheet
  }

  getCell(sheet: SheetReference, address: string): CellRecord {
    return this.sheet(sheet).cells[plainAddress(address)] ?? {}
  }

  getCellValue(sheet: SheetReference, address: string): CellValue {
    return plainCellValue(this.getCell(sheet, address))
  }

  formatCellDisplay(sheet: SheetReference, address: string): string {
    const cell = this.getCell(sheet, address)
    return formatCellValue(plainCellValue(cell), cell.style?.numberFormat, normalizeLocaleSettings(this.state.locale))
  }

  getAiSummary(): WorkbookSummary {
    const { id, name, activeSheetId, worksheets } = this.state
    return {
      workbookId: id,
      workbookName: name,
      activeSheetId,
      sheets: worksheets.map((sheet) => ({
        id: sheet.id,
        name: sheet.name,
        rows: sheet.rowCount,
        columns: sheet.columnCount,
        populatedCells: countCells(sheet.cells),
      })),
    }
  }

  /** What belongs to the workbook as a whole. */
  getAiWorkbookObjects(): Pick<
    WorkbookState,
    'definedNames' | 'protection' | 'externalLinks' | 'solverModels' | 'collaboration' | 'locale'
  > {
    const { definedNames, protection, externalLinks, solverModels, collaboration, locale } = this.state
    return { definedNames, protection, externalLinks, solverModels, collaboration, locale }
  }

  /** A sheet's record without its cells. */
  getAiWorksheetObjects(sheet: SheetReference): Omit<WorksheetState, 'cells'> {
    const { cells: _, ...objects } = this.sheet(sheet)
    return objects
  }

  /** Charts, drawings, tables and pivot tables are found by id or name. */
  getChart(sheet: SheetReference, chart: string): ChartRecord | undefined {
    return named(this.sheet(sheet).charts, chart)
  }

  getDrawing(sheet: SheetReference, drawing: string): DrawingRecord | undefined {
    return named(this.sheet(sheet).drawings, drawing)
  }

  getTable(table: string): TableRecord | undefined {
    return named(
      this.state.worksheets.flatMap(({ tables }) => tables),
      table,
    )
  }

  getPivotTable(pivotTable: string): PivotTableRecord | undefined {
    return named(
      this.state.worksheets.flatMap(({ pivotTables }) => pivotTables),
      pivotTable,
    )
  }

  getThreadedComments(sheet: SheetReference, address?: string): readonly ThreadedComment[] {
    const { threadedComments } = this.sheet(sheet)
    if (address === undefined) return threadedComments
    return threadedComments.filter((comment) => comment.address === plainAddress(address))
  }

  get isMacroEnabled(): boolean {
    return this.state.fileFormat === 'xlsm'
  }

  /** The workbook's macros; nothing when it has none. */
  async inspectMacros(): Promise<OfficeMacroInspection | undefined> {
    if (!this.state.hasVbaProject) return undefined
    return inspectOfficePackageMacros(new Uint8Array(await this.toArrayBuffer()))
  }

  /** One of the kernel's semantic reads, by its command. */
  query<Answer = unknown>(command: WorkbookQuery): Answer {
    return this.ask<Answer>({ op: 'query', command })
  }

  getConditionalCellVisual(sheet: SheetReference, address: string): ConditionalVisual {
    const { id, conditionalFormatting } = this.sheet(sheet)
    if (!conditionalFormatting.length) return {}
    return this.ask<{ visual: ConditionalVisual }>({ op: 'conditionalCellVisual', sheet: id, address }).visual
  }

  getFilteredOutRows(sheet: SheetReference): readonly number[] {
    const state = this.sheet(sheet)
    return isFiltered(state) ? this.query({ type: 'sheet.filteredRows', sheet: state.id }) : []
  }

  /** The part of a chart as it would be saved now. */
  getChartMarkup(sheet: SheetReference, chart: string): string {
    return this.query<{ markup: string }>({ type: 'chart.markup', sheet, chart }).markup
  }

  getChartData(sheet: SheetReference, chart: string): ChartData {
    return this.query({ type: 'chart.data', sheet, chart })
  }

  getSlicerItems(slicer: string): readonly CellValue[] {
    return this.query({ type: 'slicer.items', slicer })
  }

  getCellEditability(sheet: SheetReference, address: string): CellEditability {
    const { cells } = this.query<{ cells: readonly (readonly { editability: CellEditability }[])[] }>({
      type: 'range.get',
      sheet,
      range: address,
      fields: ['editability'],
    })
    return cells[0]![0]!.editability
  }

  /** The rule for input into a cell. */
  getDataValidation(sheet: SheetReference, address: string): DataValidation | undefined {
    return this.getCellEditability(sheet, address).validation
  }

  /** What the cell's list offers. */
  getDataValidationOptions(sheet: SheetReference, address: string): readonly CellValue[] {
    return this.getCellEditability(sheet, address).options ?? []
  }

  inspectRange(sheet: SheetReference, range: string): readonly (readonly InspectedCell[])[] {
    return this.query<{ cells: readonly (readonly InspectedCell[])[] }>({ type: 'range.get', sheet, range }).cells
  }

  /** `columns` count from 0 within the range; all when absent. With `onlyShown`, rows that a filter hides don't count. */
  findDuplicateRows(
    sheet: SheetReference,
    range: string,
    options: {
      readonly columns?: readonly number[]
      readonly hasHeader?: boolean
      readonly matchCase?: boolean
      readonly onlyShown?: boolean
    } = {},
  ): DuplicateRows {
    return this.query({ type: 'range.duplicates.get', sheet, range, options })
  }

  evaluateFormulaDetails(sheet: SheetReference, address: string): FormulaDetails {
    return this.query({ type: 'formula.evaluate', sheet, address })
  }

  traceFormulaPrecedents(sheet: SheetReference, address: string, recursive = false): FormulaTrace {
    return this.query({ type: 'formula.precedents.get', sheet, address, recursive })
  }

  traceFormulaDependents(sheet: SheetReference, address: string, recursive = false): FormulaTrace {
    return this.query({ type: 'formula.dependents.get', sheet, address, recursive })
  }

  findFormulaErrorsPage(options: {
    readonly sheet?: SheetReference
    readonly from?: number
    readonly limit: number
    readonly maxScannedCells: number
  }): FormulaErrorPage {
    return this.query({ type: 'formula.errors.get', ...options })
  }

  getCircularReferences(): readonly CircularReference[] {
    return this.ask({ op: 'circularReferences' })
  }

  /** Throws when the protection of the workbook or a sheet refuses the action. `index` is its place in a batch. */
  validateActionProtection(action: SpreadsheetAction, index = 0): void {
    this.ask({ op: 'validateProtection', action, index })
  }

  /** The items of a pivot table and the values where they cross. */
  getPivotTableData(pivotTable: string): PivotTableData {
    return this.query({ type: 'pivot.get', pivotTable })
  }

  /** The source rows behind one value of a pivot table; keys as `getPivotTableData` gives them. */
  getPivotDrillDown(pivotTable: string, rowKey: readonly CellValue[], columnKey: readonly CellValue[]): PivotDrillDown {
    return this.query({ type: 'pivot.drillDown', pivotTable, rowKey, columnKey, unpaged: true })
  }

  /** With `onlyShown`, cells in rows that a filter hides don't count. */
  describeRange(sheet: SheetReference, range: string, { onlyShown = false, dates = false } = {}): RangeDescription {
    return this.query({ type: 'range.describe', sheet, range, onlyShown, dates })
  }

  findPage(query: string, options: FindOptions, paging: { from?: number; limit?: number } = {}): FindPage {
    const { locale } = this.state.locale ?? {}
    return this.query({ type: 'workbook.find', query, options: { ...(locale && { locale }), ...options }, ...paging })
  }

  toDelimited(
    sheet: SheetReference,
    options: { delimiter?: string; includeFormulas?: boolean; range?: string; onlyShown?: boolean } = {},
  ): string {
    return this.ask({ op: 'exportDelimited', sheet, options })
  }

  async toArrayBuffer(): Promise<ArrayBuffer> {
    if (!this.save) throw new Error('Open this model in a session before saving')
    return this.save()
  }

  private ask<Answer>(request: OfficeKernelRequest): Answer {
    if (!this.read) throw new Error('Open this model in a session before semantic reads')
    try {
      return this.read(request) as Answer
    } catch (error) {
      throw mapXlsxKernelError(error)
    }
  }
}

const plainAddress = (address: string) => address.replaceAll('$', '').toUpperCase()

const named = <T extends { readonly id: string; readonly name?: string }>(records: readonly T[], reference: string) =>
  records.find(({ id }) => id === reference) ?? records.find(({ name }) => name === reference)
