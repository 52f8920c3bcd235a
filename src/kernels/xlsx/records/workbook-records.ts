/*
 * Turns a version of the workbook's content into the record that the application reads, and tells
 * how two such records differ. A record is kept per content object and takes over the worksheets
 * and names of the version before where these are unchanged. Because of this sharing, `changes`
 * can tell changed parts from unchanged ones by identity alone. The makers of looks and sheets are
 * kept per theme and locale, and a version made under other makers lends nothing to the next one.
 */
import {
  createCellPatch,
  type WorkbookState,
  type WorkbookTheme,
  type WorksheetState,
} from '@/spreadsheet/session/model'
import type { LocaleSettings } from '@/text/numbers'
import type { FormulaEngine } from '../calculation'
import type { Workbook, WorkbookContent } from '../store'
import type { Palette } from '../styles/color'
import { CellRecords } from './cell-records'
import { ObjectLooks } from './object-looks'
import { SheetRecords } from './sheet-records'
import { StyleRecords } from './style-records'

/** What of the workbook's record no edit changes. */
export type WorkbookConstants = Pick<
  WorkbookState,
  | 'id'
  | 'name'
  | 'fileFormat'
  | 'hasVbaProject'
  | 'chartSheets'
  | 'connections'
  | 'embeddedControls'
  | 'addInParts'
  | 'sourcePackage'
>

/** How a caller's copy of the record becomes the present one. */
export interface WorkbookChanges {
  readonly set: Partial<WorkbookState>
  /**
   * Names of fields that the earlier record had and the later one lacks, as opposed to fields in
   * `set`, which have another value.
   */
  readonly removed: readonly string[]
  /**
   * The complete order of the later version, given as soon as a sheet changed, came, went or
   * moved. A sheet that is missing here is gone.
   */
  readonly worksheetIds?: readonly string[]
  /**
   * With patches asked for, just the sheets that the earlier version didn't have; otherwise every
   * changed sheet as well.
   */
  readonly worksheets?: readonly WorksheetState[]
  readonly worksheetPatches?: readonly WorksheetPatch[]
}

export interface WorksheetPatch {
  readonly id: string
  readonly set: Partial<WorksheetState>
  readonly removed: readonly string[]
  /** By address the new record, or null. */
  readonly cells: ReturnType<typeof createCellPatch>
}

interface RecordMakers {
  readonly styles: StyleRecords
  readonly sheets: SheetRecords
}

/** The workbook as the application sees it. Unchanged parts stay the same objects from version to version. */
export class WorkbookRecords {
  /**
   * Held weakly, so a record can go when nobody holds its content any more.
   */
  private readonly known = new WeakMap<WorkbookContent, WorkbookState>()
  /** Looks and texts of cells depend on the theme and the locale. */
  private readonly makers = new WeakMap<WorkbookTheme, WeakMap<LocaleSettings, RecordMakers>>()

  constructor(
    private readonly workbook: Workbook,
    private readonly engine: FormulaEngine,
    private readonly palette: Palette,
    private readonly constants: WorkbookConstants,
    private readonly source: ConstructorParameters<typeof ObjectLooks>[0],
  ) {}

  /** The looks of the content's theme. */
  looks(content: WorkbookContent): StyleRecords {
    return this.makersFor(content).styles
  }

  /** The record of content that is kept. It shares what is the same in the version before. */
  record(content: WorkbookContent, before?: WorkbookContent): WorkbookState {
    let record = this.known.get(content)
    if (record) return record
    const makers = this.makersFor(content)
    // Under another theme or locale the looks and texts of all sheets may differ, so nothing of
    // that version may be reused.
    const last = before && this.makersFor(before) === makers ? before : undefined
    // Undefined when the version before was never recorded; its sheets still go to the sheet maker
    // below, one by one by key.
    const old = last && this.known.get(last)
    const sheets = new Map(last?.sheets.map((sheet) => [sheet.key, sheet]))
    const { protection, solverModels, collaboration, externalLinks, calculation, ownLocale } = content
    // Optional parts are left out instead of being set to undefined, since `compareFields` finds
    // removed fields by their missing names. When the last external link goes, `externalLinks`
    // thus turns up in `removed`.
    record = {
      version: 1,
      ...this.constants,
      activeSheetId: `sheet-${content.activeSheet}`,
      worksheets:
        old && last.sheets === content.sheets
          ? old.worksheets
          : content.sheets.map((sheet) => makers.sheets.record(sheet, sheets.get(sheet.key))),
      definedNames: old && last.names === content.names ? old.definedNames : this.names(content),
      cellStyles: content.cellStyles,
      theme: content.theme,
      ...(protection ? { protection } : {}),
      ...(Object.keys(ownLocale).length ? { locale: ownLocale } : {}),
      calculation,
      ...(collaboration ? { collaboration } : {}),
      ...(externalLinks.length ? { externalLinks } : {}),
      ...(solverModels ? { solverModels } : {}),
    }
    this.known.set(content, record)
    return record
  }

  /** What changed between two versions; undefined when nothing did. `patches` gives changed sheets in parts. */
  changes(from: WorkbookContent, to: WorkbookContent, patches: boolean): WorkbookChanges | undefined {
    // The earlier version must be recorded first: `record(to, from)` looks it up to share its
    // parts, and without them every sheet could seem changed.
    const before = this.record(from)
    const after = this.record(to, from)
    if (before === after) return undefined
    const { set, removed } = compareFields(before, after, ['worksheets'])
    const old = new Map(before.worksheets.map((sheet) => [sheet.id, sheet]))
    const changed = after.worksheets.filter((sheet) => old.get(sheet.id) !== sheet)
    // Sheets are compared place by place. The length is checked first, so each index exists in the
    // later list: from A, B, C to A, C, B is a move, and so is a dropped C.
    const isMoved =
      before.worksheets.length !== after.worksheets.length ||
      before.worksheets.some((sheet, index) => sheet.id !== after.worksheets[index]!.id)
    // Two contents can differ in something that the record doesn't show.
    if (!changed.length && !isMoved && !removed.length && !Object.keys(set).length) return undefined
    // A sheet can only be patched if the receiver has an earlier record of it, so new ones go
    // whole.
    const whole = patches ? changed.filter((sheet) => !old.has(sheet.id)) : changed
    const parts = patches ? changed.filter((sheet) => old.has(sheet.id)) : []
    return {
      set,
      removed,
      ...(changed.length || isMoved ? { worksheetIds: after.worksheets.map((sheet) => sheet.id) } : {}),
      ...(whole.length ? { worksheets: whole } : {}),
      ...(parts.length ? { worksheetPatches: parts.map((sheet) => patchOf(old.get(sheet.id)!, sheet)) } : {}),
    }
  }

  /**
   * Both levels are looked up by object identity: an equal theme or locale in another object gets
   * new makers, with empty stores of their own.
   */
  private makersFor({ theme, locale }: WorkbookContent): RecordMakers {
    let byLocale = this.makers.get(theme)
    if (!byLocale) this.makers.set(theme, (byLocale = new WeakMap()))
    let makers = byLocale.get(locale)
    if (!makers) {
      const { workbook, engine } = this
      const styles = new StyleRecords(workbook.styles, this.palette, theme)
      const cells = new CellRecords(workbook, engine, (index) => styles.get(index))
      const objects = new ObjectLooks(this.source, workbook, this.palette.theme, theme)
      makers = { styles, sheets: new SheetRecords(workbook.rowFormats, engine, cells, styles, objects) }
      byLocale.set(locale, makers)
    }
    return makers
  }

  /** Without those that stand for settings, are hidden or belong to a sheet that is no worksheet. */
  private names({ names, sheets }: WorkbookContent): WorkbookState['definedNames'] {
    return names
      .filter(({ name, source, sheet, hidden }) => {
        // A name without a sheet holds for the whole workbook and passes this test.
        if (sheet !== undefined && !sheets.some(({ key }) => key === sheet)) return false
        const isOfSlicer = source === '#N/A' && name.startsWith('Slicer_')
        return !hidden && !isOfSlicer && !name.startsWith('_xlnm.')
      })
      .map(({ name, source, sheet }) => ({
        name,
        formula: `=${this.engine.textOf(source)}`,
        ...(sheet === undefined ? {} : { scopeSheetId: `sheet-${sheet}` }),
      }))
  }
}

function patchOf(before: WorksheetState, after: WorksheetState): WorksheetPatch {
  return { id: after.id, ...compareFields(before, after, ['cells']), cells: createCellPatch(before.cells, after.cells) }
}

/**
 * Compares by identity, without looking into values. A field that is present but undefined in
 * `after` counts as set, not as removed.
 */
function compareFields<T extends object>(before: T, after: T, except: readonly string[]) {
  const set: Record<string, unknown> = {}
  const removed: string[] = []
  for (const name of Object.keys(after)) {
    if (!except.includes(name) && after[name as keyof T] !== before[name as keyof T]) set[name] = after[name as keyof T]
  }
  for (const name of Object.keys(before)) if (!except.includes(name) && !(name in after)) removed.push(name)
  return { set: set as Partial<T>, removed }
}
