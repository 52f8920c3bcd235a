import { sha512 } from '@noble/hashes/sha2.js'
import type { CellStyle, SpreadsheetActionOf, SpreadsheetActionType, WorksheetState } from '@/spreadsheet/session/model'
import type { FormulaEngine } from '../calculation'
import { parseArea } from '../package/references'
import type { Steps } from '@/kernels/frame'
import type { StyleRecords } from '../records/style-records'
import { type Area, type Clock, type NameRecord, type Sheet, type Workbook } from '../store'

/** What an action did. */
export interface ActionEffect {
  /** Cells, rows or objects that it touched. */
  readonly count: number
  readonly result?: Readonly<Record<string, unknown>>
}

/** Carries out one kind of action, in steps where that may take long. What it refuses, it refuses with a sentence for people; the batch is then undone. */
export type ActionHandler<Type extends SpreadsheetActionType> = (
  action: SpreadsheetActionOf<Type>,
  context: ActionContext,
) => ActionEffect | number | Steps<ActionEffect | number>

export type ActionHandlers = { readonly [Type in SpreadsheetActionType]?: ActionHandler<Type> }

/** Who changes the workbook. */
export interface Actor {
  readonly id: string
  readonly name?: string
}

/** What the actions of one batch work with. */
export class ActionContext {
  readonly created = new Set<string>()
  readonly affected = new Set<string>()
  readonly deleted = new Set<string>()
  /** Names that the batch deleted, by their lower case: one that is defined again elsewhere keeps its comment. */
  readonly deletedNames = new Map<string, NameRecord>()

  constructor(
    readonly workbook: Workbook,
    readonly engine: FormulaEngine,
    /** The looks of formats as the application sees them. */
    readonly looks: StyleRecords,
    /** A new id that no object of the workbook has had. */
    readonly newId: (prefix: string) => string,
    /** A sheet number that the workbook has never used. */
    readonly newSheetKey: () => number,
    /** A sheet as the application sees it, with all changes so far. */
    readonly recordOf: (key: number) => WorksheetState,
    readonly actor: Actor | undefined,
    /** Names a batch of co-authors. */
    readonly token?: string,
  ) {}

  /** Whether the batch must do the same on every machine. */
  get isShared(): boolean {
    return this.token !== undefined
  }

  get clock(): Clock {
    return this.workbook.clock
  }

  /** Bytes that make equal passwords look different; the same for the same edit on every machine. */
  newSalt(): Uint8Array {
    const text = `${this.clock.now} ${this.clock.randomSeed} ${this.newId('salt')}`
    return sha512(new TextEncoder().encode(text)).slice(0, 16)
  }

  /** A sheet by id, by name in any letter case, or by position. For reading. */
  sheet(reference: string | number): Sheet {
    const sheet = findSheet(this.workbook, reference)
    if (!sheet) throw new Error(`Worksheet not found: ${reference}`)
    return sheet
  }

  /** The same for writing. */
  edit(reference: string | number): Sheet {
    const { key } = this.sheet(reference)
    this.affected.add(`sheet-${key}`)
    return this.workbook.edit(key)
  }

  /** Replaces some of a sheet's settings; undefined removes one. */
  set(sheet: Sheet, settings: Partial<Sheet['settings']>): void {
    const next = { ...sheet.settings, ...settings }
    for (const name of Object.keys(settings) as (keyof typeof next)[]) if (next[name] === undefined) delete next[name]
    this.workbook.edit(sheet.key).settings = next
  }

  /** The sheet as the application sees it now. It must be got for writing again. */
  record({ key }: Sheet): WorksheetState {
    return this.recordOf(key)
  }

  /** Calculates what earlier actions left to be done: for actions that read results. */
  calculate(): void {
    if (!this.workbook.dirty.isEmpty) this.engine.calculate()
  }

  *calculateInSteps(): Steps<void> {
    if (!this.workbook.dirty.isEmpty) yield* this.engine.calculateInSteps()
  }

  /** The index under which a look stands in grids: its format plus one. `base` is the grid's index that it came from. */
  styleIndex(style: CellStyle, base: number): number {
    return this.workbook.styles.add(this.looks.withOwnColors(withoutEmptyBorders(style)), base ? base - 1 : 0) + 1
  }
}

/** A side without a line is how patches take a border away. */
function withoutEmptyBorders({ borders, ...style }: CellStyle): CellStyle {
  if (!borders) return style
  const sides = Object.entries(borders).filter(([, side]) => side?.style)
  return sides.length ? { ...style, borders: Object.fromEntries(sides) } : style
}

export function findSheet(workbook: Workbook, reference: string | number): Sheet | undefined {
  const { sheets } = workbook.content
  if (typeof reference === 'number') return sheets[reference]
  const name = reference.toLowerCase()
  return (
    sheets.find(({ key }) => `sheet-${key}` === reference) ?? sheets.find((sheet) => sheet.name.toLowerCase() === name)
  )
}

/** An area that an action names; whole rows and columns may be given too. */
export function areaOf(text: string): Area {
  const area = parseArea(text.trim())
  if (!area) throw new Error(`Invalid range address: ${text}`)
  return area
}

/** The column of an area that an action names by its offset from the first one. */
export function columnOf({ left, right }: Area, offset: number): number {
  const last = right - left
  if (offset > last) throw new Error(`Column ${offset} is outside the range, whose columns are 0 to ${last}`)
  return left + offset
}

export function cellOf(text: string): { readonly row: number; readonly column: number } {
  const { top, left, bottom, right } = areaOf(text)
  if (top !== bottom || left !== right) throw new Error(`Invalid cell address: ${text}`)
  return { row: top, column: left }
}

export function areaSize({ top, left, bottom, right }: Area): number {
  return (bottom - top + 1) * (right - left + 1)
}
