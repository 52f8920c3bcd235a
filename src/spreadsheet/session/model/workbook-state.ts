import type { LocaleSettings } from '@/text/numbers'
import type { CellValue } from './cell'
import type { CellStyle } from './cell-style'
import { nextModelId } from './model-id'
import { cellAt, type SheetCells } from './sheet-cells'
import type {
  AutoFilter,
  ChartRecord,
  ConditionalFormat,
  DataValidation,
  DrawingRecord,
  PivotTableRecord,
  SlicerRecord,
  SparklineGroup,
  TableRecord,
  ThreadedComment,
} from './sheet-objects'

/** Sizes and levels by row or column index, counted from 0. */
export type IndexMap = Readonly<Record<number, number>>

export interface DefinedName {
  readonly name: string
  readonly formula: string
  /** The sheet that alone knows the name; absent for names of the whole workbook. */
  readonly scopeSheetId?: string
}

export interface NamedCellStyle {
  readonly name: string
  readonly builtinId?: number
  readonly hidden?: boolean
  readonly style: CellStyle
}

export const THEME_COLOR_NAMES = [
  'dark1',
  'light1',
  'dark2',
  'light2',
  'accent1',
  'accent2',
  'accent3',
  'accent4',
  'accent5',
  'accent6',
  'hyperlink',
  'followedHyperlink',
] as const

export type ThemeColorName = (typeof THEME_COLOR_NAMES)[number]

/** Fonts of a theme slot; the other members name fonts by script, such as "Hans". */
export interface ThemeFontSlot {
  readonly latin?: string
  readonly ea?: string
  readonly cs?: string
  readonly [script: string]: string | undefined
}

export interface WorkbookTheme {
  readonly name: string
  readonly majorFont: string
  readonly minorFont: string
  readonly colors: Readonly<Record<ThemeColorName, string>>
  readonly fontScheme?: { readonly major: ThemeFontSlot; readonly minor: ThemeFontSlot }
}

/** The hash of a protection's password. Keep it with the record, show it to nobody. */
export type PasswordHash = Readonly<Record<string, string | number>>

export interface WorkbookProtection {
  readonly enabled: boolean
  readonly lockStructure?: boolean
  readonly lockWindows?: boolean
  readonly hash?: PasswordHash
}

/** True forbids. */
export interface SheetProtection {
  readonly enabled: boolean
  readonly objects?: boolean
  readonly scenarios?: boolean
  readonly formatCells?: boolean
  readonly formatColumns?: boolean
  readonly formatRows?: boolean
  readonly insertColumns?: boolean
  readonly insertRows?: boolean
  readonly insertHyperlinks?: boolean
  readonly deleteColumns?: boolean
  readonly deleteRows?: boolean
  readonly selectLockedCells?: boolean
  readonly sort?: boolean
  readonly autoFilter?: boolean
  readonly pivotTables?: boolean
  readonly selectUnlockedCells?: boolean
  readonly hash?: PasswordHash
}

export interface CalculationSettings {
  readonly mode: 'automatic' | 'automaticExceptTables' | 'manual'
  /** Whether circular formulas are repeated until they settle. */
  readonly iterate: boolean
  readonly maxIterations: number
  readonly maxChange: number
}

export interface ExternalLink {
  readonly id: string
  readonly name: string
  readonly target: string
  readonly sheetNames: readonly string[]
  /** By sheet name, then by address. */
  readonly cachedValues: Readonly<Record<string, Readonly<Record<string, CellValue>>>>
  /** What its names refer to; one of a single sheet names that. */
  readonly definedNames?: readonly { readonly name: string; readonly formula: string; readonly sheet?: string }[]
  readonly refreshOnOpen?: boolean
}

export interface SolverConstraint {
  readonly cell: string
  readonly operator: '<=' | '>=' | '=' | 'int' | 'bin'
  readonly value?: number | string
}

export interface SolverModel {
  readonly id: string
  readonly sheet: string
  readonly name?: string
  readonly objectiveCell: string
  readonly objective: 'max' | 'min' | 'value'
  readonly targetValue?: number
  readonly changingCells: string | readonly string[]
  readonly constraints: readonly SolverConstraint[]
  readonly nonNegative?: boolean
}

export interface WorkbookPresence {
  readonly participantId: string
  readonly sheetId: string
  readonly range: string
  readonly ranges?: readonly string[]
  readonly status?: string
}

export interface PageSetup {
  readonly orientation?: 'portrait' | 'landscape'
  /** 1 Letter, 9 A4. */
  readonly paperSize?: number
  /** Percent. */
  readonly scale?: number
  /** Pages; 0 leaves the direction free. */
  readonly fitToWidth?: number
  readonly fitToHeight?: number
}

/** Inches. */
export interface PageMargins {
  readonly top?: number
  readonly bottom?: number
  readonly left?: number
  readonly right?: number
  readonly header?: number
  readonly footer?: number
}

export interface PrintOptions {
  readonly printGridLines?: boolean
  readonly printHeadings?: boolean
  readonly horizontalCentered?: boolean
  readonly verticalCentered?: boolean
}

/** Texts in the format's own codes. */
export interface HeaderFooter {
  readonly oddHeader?: string
  readonly oddFooter?: string
  readonly evenHeader?: string
  readonly evenFooter?: string
  readonly firstHeader?: string
  readonly firstFooter?: string
  readonly differentOddEven?: boolean
  readonly differentFirst?: boolean
  readonly scaleWithDoc?: boolean
  readonly alignWithMargins?: boolean
}

export interface Scenario {
  readonly id: string
  readonly name: string
  readonly values: Readonly<Record<string, CellValue>>
  readonly comment?: string
}

/** One sheet. Rows and columns count from 0; lists of indices ascend. */
export interface WorksheetState {
  readonly id: string
  /** The sheet's number in its file; it pairs the sheets of two versions. */
  readonly sourceSheetId?: string
  readonly name: string
  readonly cells: SheetCells
  /** How far the grid shows the sheet. */
  readonly rowCount: number
  readonly columnCount: number
  /** Points, where a row has a height of its own. */
  readonly rowHeights: IndexMap
  /** Characters, where a column has a width of its own. */
  readonly columnWidths: IndexMap
  readonly defaultRowHeight?: number
  readonly defaultColumnWidth?: number
  /** Without the rows that the filter hides. */
  readonly hiddenRows: readonly number[]
  readonly hiddenColumns: readonly number[]
  readonly merges: readonly string[]
  readonly frozenRows: number
  readonly frozenColumns: number
  readonly showGridLines: boolean
  readonly showRowColHeaders?: boolean
  readonly visibility: 'visible' | 'hidden' | 'veryHidden'
  /** The filter that was set last. */
  readonly autoFilter?: AutoFilter
  /** Filters that hold beside it: each table may have one, and the sheet one more. */
  readonly otherFilters?: readonly AutoFilter[]
  readonly tables: readonly TableRecord[]
  readonly dataValidations: readonly DataValidation[]
  readonly conditionalFormatting: readonly ConditionalFormat[]
  readonly threadedComments: readonly ThreadedComment[]
  readonly charts: readonly ChartRecord[]
  readonly drawings: readonly DrawingRecord[]
  readonly pivotTables: readonly PivotTableRecord[]
  readonly slicers: readonly SlicerRecord[]
  readonly sparklineGroups?: readonly SparklineGroup[]
  /** Levels 1 to 7. */
  readonly rowOutlineLevels?: IndexMap
  readonly columnOutlineLevels?: IndexMap
  readonly collapsedRows?: readonly number[]
  readonly collapsedColumns?: readonly number[]
  /** Whether a group's summary lies after it; true when absent. */
  readonly summaryBelow?: boolean
  readonly summaryRight?: boolean
  /** A page ends after each of these. */
  readonly rowPageBreaks?: readonly number[]
  readonly columnPageBreaks?: readonly number[]
  readonly pageSetup?: PageSetup
  readonly pageMargins?: PageMargins
  readonly printOptions?: PrintOptions
  readonly headerFooter?: HeaderFooter
  /** "$1:$2" */
  readonly printTitleRows?: string
  /** "$A:$B" */
  readonly printTitleColumns?: string
  readonly printArea?: readonly string[]
  readonly tabColor?: string
  /** Percent. */
  readonly zoom?: number
  /** The cell at which its file shows the sheet first, beside what is frozen. */
  readonly firstShownCell?: string
  /** Areas whose numbers stored as text aren't marked. */
  readonly ignoredNumberAsText?: readonly string[]
  readonly protection?: SheetProtection
  /** Areas that everybody may change though the sheet is protected, whether their cells are locked or not. */
  readonly openAreas?: readonly string[]
  readonly scenarios?: readonly Scenario[]
  /** Formats of whole rows and columns, for cells without a record; the row's wins. */
  readonly rowStyles?: Readonly<Record<number, CellStyle>>
  readonly columnStyles?: Readonly<Record<number, CellStyle>>
}

/** A sheet that is one chart. */
export interface ChartSheet {
  readonly name: string
  readonly chart: ChartRecord
  /** The file opens with it. */
  readonly isActive?: boolean
}

/** An open workbook. It never changes: actions give a new state that shares what stayed the same. */
export interface WorkbookState {
  readonly version: 1
  readonly id: string
  readonly name?: string
  /** "xlsm" may hold macros. */
  readonly fileFormat: 'xlsx' | 'xlsm'
  readonly hasVbaProject: boolean
  readonly activeSheetId: string
  /** In the order of the tabs; never empty. */
  readonly worksheets: readonly WorksheetState[]
  /** They are shown and kept, but can't be changed. */
  readonly chartSheets?: readonly ChartSheet[]
  readonly definedNames: readonly DefinedName[]
  readonly cellStyles: readonly NamedCellStyle[]
  readonly theme: WorkbookTheme
  readonly protection?: WorkbookProtection
  readonly locale?: Partial<LocaleSettings>
  readonly calculation?: CalculationSettings
  readonly collaboration?: {
    readonly participants: readonly { readonly id: string; readonly name: string; readonly color: string }[]
    readonly presence: readonly WorkbookPresence[]
  }
  readonly externalLinks?: readonly ExternalLink[]
  readonly solverModels?: readonly SolverModel[]
  readonly connections?: readonly {
    readonly id: string
    readonly name: string
    readonly description?: string
    readonly type: string
    readonly refreshOnOpen: boolean
  }[]
  readonly embeddedControls?: readonly {
    readonly id: string
    readonly name: string
    readonly type: string
    readonly sheetId?: string
  }[]
  readonly addInParts?: readonly { readonly path: string; readonly type: string; readonly name?: string }[]
  /** Links the record to the package that it was read from. */
  readonly sourcePackage?: string
}

export interface SheetRange {
  readonly sheetId: string
  readonly range: string
}

/** `range` is the main area. */
export interface WorkbookSelection extends SheetRange {
  /** All areas, when there are two or more. */
  readonly ranges?: readonly string[]
  readonly activeCell?: string
}

/**
 * The look of a cell: its own, else what its row or column gives to cells without content. Undefined is the plain look;
 * a cell that isn't there yet gets the one of the style "Normal".
 */
export function cellStyleAt(
  { cellStyles }: WorkbookState,
  { cells, rowStyles, columnStyles }: WorksheetState,
  row: number,
  column: number,
): CellStyle | undefined {
  const record = cellAt(cells, row, column)
  if (record) return record.style
  return rowStyles?.[row] ?? columnStyles?.[column] ?? cellStyles.find(({ builtinId }) => builtinId === 0)?.style
}

type Filters = Pick<WorksheetState, 'autoFilter' | 'otherFilters'>

/** All filters of a sheet, the one set last first. */
export const filtersOf = ({ autoFilter, otherFilters = [] }: Filters): readonly AutoFilter[] =>
  autoFilter ? [autoFilter, ...otherFilters] : otherFilters

export const isFiltered = (sheet: Filters): boolean =>
  filtersOf(sheet).some(({ columns }) => Object.keys(columns).length > 0)

/** An empty sheet; object lists that are given are copied. */
export function createWorksheetState(name = 'Sheet1', overrides: Partial<WorksheetState> = {}): WorksheetState {
  const copy = <T>(list: readonly T[] = []): readonly T[] => structuredClone(list)
  return {
    id: nextModelId('sheet'),
    name,
    cells: {},
    rowCount: overrides.rowCount ?? 100,
    columnCount: overrides.columnCount ?? 26,
    rowHeights: overrides.rowHeights ?? {},
    columnWidths: overrides.columnWidths ?? {},
    hiddenRows: overrides.hiddenRows ?? [],
    hiddenColumns: overrides.hiddenColumns ?? [],
    merges: overrides.merges ?? [],
    frozenRows: overrides.frozenRows ?? 0,
    frozenColumns: overrides.frozenColumns ?? 0,
    showGridLines: overrides.showGridLines ?? true,
    visibility: overrides.visibility ?? 'visible',
    ...(overrides.autoFilter ? { autoFilter: structuredClone(overrides.autoFilter) } : {}),
    ...(overrides.otherFilters ? { otherFilters: structuredClone(overrides.otherFilters) } : {}),
    tables: copy(overrides.tables),
    dataValidations: copy(overrides.dataValidations),
    conditionalFormatting: copy(overrides.conditionalFormatting),
    threadedComments: copy(overrides.threadedComments),
    charts: copy(overrides.charts),
    drawings: copy(overrides.drawings),
    pivotTables: copy(overrides.pivotTables),
    slicers: copy(overrides.slicers),
  }
}

export const OFFICE_THEME: WorkbookTheme = {
  name: 'Office',
  majorFont: 'Aptos Display',
  minorFont: 'Aptos Narrow',
  colors: {
    dark1: '#000000',
    light1: '#FFFFFF',
    dark2: '#0E2841',
    light2: '#E8E8E8',
    accent1: '#156082',
    accent2: '#E97132',
    accent3: '#196B24',
    accent4: '#0F9ED5',
    accent5: '#A02B93',
    accent6: '#4EA72E',
    hyperlink: '#467886',
    followedHyperlink: '#96607D',
  },
}

/** A workbook with one empty sheet. */
export function createDefaultWorkbookState(name: string): WorkbookState {
  return {
    version: 1,
    id: nextModelId('workbook'),
    name,
    fileFormat: 'xlsx',
    hasVbaProject: false,
    activeSheetId: 'sheet-1',
    worksheets: [{ ...createWorksheetState(), id: 'sheet-1', sourceSheetId: '1' }],
    definedNames: [],
    cellStyles: [
      {
        name: 'Normal',
        builtinId: 0,
        style: {
          font: { family: 'Aptos Narrow', scheme: 'minor', size: 12, color: '#000000' },
          numberFormat: 'General',
        },
      },
    ],
    theme: OFFICE_THEME,
  }
}

/** So many new columns that others fill beside a list go along with its rows while somebody sorts it. */
export const MOST_NEW_COLUMNS = 3
/** Nobody knows where the cells of longer lists went that were sorted. */
export const MOST_SORTED_ROWS = 100_000
