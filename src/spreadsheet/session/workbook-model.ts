import type { OfficeKernelRequest } from '@/core/kernels'
import { formatCellValue, normalizeLocaleSettings } from '@/text/numbers'
import { mapXlsxKernelError } from './errors'
import {
  type CellRecord,
  type CellValue,
  type ChartData,
  type ConditionalVisual,
  countCells,
  createDefaultWorkbookState,
  plainCellValue,
  type WorkbookState,
  type WorksheetState,
} from './model'

/** Asks the kernel about the workbook of a model. */
export type KernelRead = (request: OfficeKernelRequest) => unknown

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
  readonly validation?: Readonly<Record<string, unknown>>
  readonly options?: readonly CellValue[]
}

export interface RangeDescription {
  readonly range: string
  readonly populated: number
  readonly numericCount: number
  readonly sum: number | null
  readonly average: number | null
  readonly min: number | null
  readonly max: number | null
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

  findSheet(reference: SheetReference = this.state.activeSheetId): WorksheetState | undefined {
    const { worksheets } = this.state
    if (typeof reference === 'number') return worksheets[reference]
    const name = reference.toLowerCase()
    return (
      worksheets.find(({ id }) => id === reference) ?? worksheets.find((sheet) => sheet.name.toLowerCase() === name)
    )
  }

  sheet(reference?: SheetReference): WorksheetState {
    const sheet = this.findSheet(reference)
    if (!sheet) throw new Error(`Worksheet not found: ${reference}`)
    return sheet
  }

  getCell(sheet: SheetReference, address: string): CellRecord {
    return this.sheet(sheet).cells[address.replaceAll('$', '').toUpperCase()] ?? {}
  }

  getCellValue(sheet: SheetReference, address: string): CellValue {
    return plainCellValue(this.getCell(sheet, address))
  }

  formatCellDisplay(sheet: SheetReference, address: string): string {
    const cell = this.getCell(sheet, address)
    return formatCellValue(plainCellValue(cell), cell.style?.numberFormat, normalizeLocaleSettings(this.state.locale))
  }

  getSummary(): WorkbookSummary {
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

  /** One of the kernel's semantic reads, by its command. */
  query<Answer = unknown>(command: { readonly type: string; readonly [field: string]: unknown }): Answer {
    return this.ask<Answer>({ op: 'query', command })
  }

  getConditionalCellVisual(sheet: SheetReference, address: string): ConditionalVisual {
    const { id, conditionalFormatting } = this.sheet(sheet)
    if (!conditionalFormatting.length) return {}
    return this.ask<{ visual: ConditionalVisual }>({ op: 'conditionalCellVisual', sheet: id, address }).visual
  }

  getFilteredOutRows(sheet: SheetReference): readonly number[] {
    const { id, autoFilter } = this.sheet(sheet)
    if (!autoFilter || !Object.keys(autoFilter.columns).length) return []
    return this.query({ type: 'sheet.filteredRows', sheet: id })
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

  describeRange(sheet: SheetReference, range: string): RangeDescription {
    return this.query({ type: 'range.describe', sheet, range })
  }

  findPage(query: string, options: FindOptions, paging: { from?: number; limit?: number } = {}): FindPage {
    return this.query({ type: 'workbook.find', query, options, ...paging })
  }

  toDelimited(
    sheet: SheetReference,
    options: { delimiter?: string; includeFormulas?: boolean; range?: string } = {},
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
