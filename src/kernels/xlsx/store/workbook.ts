import { DEFAULT_LOCALE_SETTINGS, type LocaleSettings } from '@/text/numbers'
import {
  type CalculationSettings,
  type ExternalLink,
  type NamedCellStyle,
  OFFICE_THEME,
  type SolverModel,
  type WorkbookProtection,
  type WorkbookState,
  type WorkbookTheme,
} from '@/spreadsheet/session/model'
import type { CellMoves } from '../cell-moves'
import { DirtyCells } from './dirty'
import { FormulaTable } from './formulas'
import { CellGrid } from './grid'
import type { PivotSource } from './pivot-source'
import { RowFormatTable } from './rows-columns'
import { DEFAULT_SETTINGS, type Sheet } from './sheet'
import { StyleTable } from './styles'
import { TextTable } from './texts'

export interface NameRecord {
  readonly name: string
  /** As files write formulas. Relative references count from A1. */
  readonly source: string
  /** Key of the sheet that alone knows the name. */
  readonly sheet?: number
  readonly hidden?: boolean
  /** What else the file says of it, such as a comment or that it is a macro. */
  readonly attributes?: Readonly<Record<string, string>>
}

/** Everything that an edit can change and an undo brings back. */
export interface WorkbookContent {
  /** In the order of the tabs. */
  readonly sheets: readonly Sheet[]
  readonly names: readonly NameRecord[]
  /** In the file's order: formulas call the first `[1]`. */
  readonly externalLinks: readonly ExternalLink[]
  readonly locale: LocaleSettings
  /** Those of the locale settings that the workbook itself decides. */
  readonly ownLocale: Partial<LocaleSettings>
  readonly calculation: CalculationSettings
  /** Key of the active sheet. */
  readonly activeSheet: number
  readonly theme: WorkbookTheme
  readonly cellStyles: readonly NamedCellStyle[]
  readonly protection?: WorkbookProtection
  readonly solverModels?: readonly SolverModel[]
  readonly collaboration?: WorkbookState['collaboration']
  /** What pivot tables were built from, by their ids, when that isn't in the file. */
  readonly pivotSources: ReadonlyMap<string, PivotSource>
  /** How cells came to where they are since the workbook was opened. */
  readonly moves?: CellMoves | undefined
}

/** The time that formulas see. */
export interface Clock {
  /** Milliseconds since 1970, in universal and in local time. */
  readonly now: number
  readonly localNow: number
  readonly randomSeed: number
}

const EMPTY_CONTENT: WorkbookContent = {
  sheets: [],
  names: [],
  externalLinks: [],
  locale: DEFAULT_LOCALE_SETTINGS,
  ownLocale: {},
  calculation: { mode: 'automatic', iterate: false, maxIterations: 100, maxChange: 0.001 },
  activeSheet: 0,
  theme: OFFICE_THEME,
  cellStyles: [],
  pivotSources: new Map(),
}

let owners = 0

/**
 * The live workbook. `content` is a value: keeping one costs nothing and lets the workbook return to it, because
 * everything in it is shared until it is written, and `edit` copies what others may still hold.
 */
export class Workbook {
  readonly texts: TextTable
  readonly formulas: FormulaTable
  readonly rowFormats: RowFormatTable
  readonly styles: StyleTable
  /** Cells that edits changed and that no calculation has seen. */
  readonly dirty = new DirtyCells()
  /** What the file's pivot tables were built from, by their ids; undefined when the file doesn't keep it. */
  readonly filedPivotSources: Map<string, () => PivotSource | undefined>
  /** For copied charts the chart of the file that they began as, by id. */
  readonly chartOrigins: Map<string, string>
  /** For copied sheets the one that they began as, by key, and which cells had moved until then. */
  readonly sheetOrigins: Map<number, { readonly key: number; readonly moves: WorkbookContent['moves'] }>
  clock: Clock = { now: 0, localNow: 0, randomSeed: 0 }

  private current: WorkbookContent
  private owner = ++owners
  private readonly byKey = new Map<number, Sheet>()

  /** A workbook made from another's content shares the tables in which that content's numbers count. */
  constructor(content: WorkbookContent = EMPTY_CONTENT, tables?: Workbook) {
    this.texts = tables?.texts ?? new TextTable()
    this.formulas = tables?.formulas ?? new FormulaTable()
    this.rowFormats = tables?.rowFormats ?? new RowFormatTable()
    this.styles = tables?.styles ?? new StyleTable()
    this.chartOrigins = tables?.chartOrigins ?? new Map()
    this.sheetOrigins = tables?.sheetOrigins ?? new Map()
    this.filedPivotSources = tables?.filedPivotSources ?? new Map()
    this.current = content
    this.restore(content)
  }

  get content(): WorkbookContent {
    return this.current
  }

  /** Gives out the content as it stands: later edits leave it alone. */
  keep(): WorkbookContent {
    this.owner = ++owners
    return this.current
  }

  /** Returns to content that `keep` gave. */
  restore(content: WorkbookContent): void {
    this.owner = ++owners
    this.current = content
    this.indexSheets()
  }

  /** Replaces parts of the content. */
  change(parts: Partial<WorkbookContent>): void {
    this.current = { ...this.current, ...parts }
    if (parts.sheets) this.indexSheets()
  }

  /** For reading. Undefined when the sheet is gone. */
  sheet(key: number): Sheet | undefined {
    return this.byKey.get(key)
  }

  /** For writing, until the next `keep` or `restore`. */
  edit(key: number): Sheet {
    const sheet = this.byKey.get(key)!
    if (sheet.owner === this.owner) return sheet
    const own: Sheet = { ...sheet, owner: this.owner, cells: sheet.cells.fork(this.owner) }
    this.byKey.set(key, own)
    const sheets = this.current.sheets.map((other) => (other === sheet ? own : other))
    this.current = { ...this.current, sheets }
    return own
  }

  /** Puts another grid into a sheet: `make` gets the number of its owner. */
  replaceCells(key: number, make: (cells: CellGrid, owner: number) => CellGrid): Sheet {
    return this.putCells(key, make(this.edit(key).cells, this.owner))
  }

  /** The same with stops on the way, at which nothing else may be written or kept. */
  *replaceCellsInSteps<Step>(
    key: number,
    make: (cells: CellGrid, owner: number) => Generator<Step, CellGrid>,
  ): Generator<Step, Sheet> {
    return this.putCells(key, yield* make(this.edit(key).cells, this.owner))
  }

  private putCells(key: number, cells: CellGrid): Sheet {
    const sheet = this.edit(key)
    const next: Sheet = { ...sheet, cells }
    this.byKey.set(key, next)
    this.current = { ...this.current, sheets: this.current.sheets.map((other) => (other === sheet ? next : other)) }
    return next
  }

  private indexSheets(): void {
    this.byKey.clear()
    for (const sheet of this.current.sheets) this.byKey.set(sheet.key, sheet)
  }

  /** A sheet without content, to be put into `content.sheets`. */
  createSheet(key: number, name: string): Sheet {
    const cells = new CellGrid(this.owner, this.texts)
    return {
      owner: this.owner,
      key,
      name,
      cells,
      rowCount: 100,
      columnCount: 26,
      arrays: new Map(),
      merges: [],
      tables: [],
      columns: [],
      settings: DEFAULT_SETTINGS,
    }
  }
}
