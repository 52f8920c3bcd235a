import type { WorkbookSelection, WorkbookState } from '@/spreadsheet/session/model'
import { KernelFailure } from '@/kernels/frame'
import { ActionContext, type Actor, findSheet } from './actions/context'
import type { FormulaEngine } from './calculation'
import { createFormulaEngine } from './formula'
import { createPackage } from './package/new-package'
import { readWorkbook, type ReadWorkbook, type SourcePackage } from './package/workbook-reader'
import { WorkbookWriter } from './package/workbook-writer'
import { adoptWorkbook, normalStyleOf } from './records/adopt-record'
import { type WorkbookChanges, WorkbookRecords } from './records/workbook-records'
import { changedAreas, changedBytes, type Clock, isSameContent, type Workbook, type WorkbookContent } from './store'
import { DEFAULT_INDEXED_COLORS } from './styles/color'
import { type ReportedEffect, runActions } from './transaction'

export interface KernelState {
  readonly revision: number
  readonly selection: WorkbookSelection
  readonly canUndo: boolean
  readonly canRedo: boolean
}

export interface KernelReply {
  readonly state: KernelState
  readonly changes?: WorkbookChanges
}

export interface ApplyRequest {
  readonly actions: readonly unknown[]
  readonly baseRevision?: number
  readonly actor?: Actor
  readonly patches?: boolean
}

export interface ApplyResult {
  readonly revision: number
  readonly transactionId: string
  readonly noop: boolean
  readonly createdIds: readonly string[]
  readonly affectedIds: readonly string[]
  readonly deletedIds: readonly string[]
  readonly effects: readonly ReportedEffect[]
}

/** The workbook at one moment: keeping it costs next to nothing. */
export interface Checkpoint {
  readonly content: WorkbookContent
  readonly selection: WorkbookSelection
  readonly revision: number
}

interface UndoStep {
  readonly before: Checkpoint
  readonly after: Checkpoint
  readonly bytes: number
}

const MOST_STEPS = 100
const MOST_UNDO_BYTES = 128 * 2 ** 20

/** A workbook that is open: its content, its history, and what the caller knows of it. */
export class OpenWorkbook {
  readonly workbook: Workbook
  readonly engine: FormulaEngine
  readonly records: WorkbookRecords
  private readonly source: SourcePackage
  private readonly writer: WorkbookWriter
  /** As it was opened, with the results that were calculated then; undefined when no file says the same. */
  private readonly opened: WorkbookContent | undefined
  /** What the caller was told last. */
  private reported: WorkbookContent
  private selection: WorkbookSelection
  private revision = 0
  private done: UndoStep[] = []
  private undone: UndoStep[] = []
  private ids = 0
  /** The highest sheet number that was ever used. */
  private lastSheet = 0

  constructor({ workbook, source }: ReadWorkbook, name: string | undefined, clock: Clock, state?: WorkbookState) {
    workbook.clock = clock
    this.workbook = workbook
    this.source = source
    this.engine = createFormulaEngine(workbook)
    const { theme } = workbook.content
    const palette = source.styles?.palette ?? { theme, indexed: DEFAULT_INDEXED_COLORS }
    const { fileFormat, hasVbaProject } = source
    const title = state?.name ?? name
    const constants = { id: state?.id ?? 'workbook-1', ...(title ? { name: title } : {}), fileFormat, hasVbaProject }
    this.records = new WorkbookRecords(workbook, this.engine, palette, constants)
    this.writer = new WorkbookWriter(source, workbook, this.engine)
    if (state) adoptWorkbook(this.context(undefined), state)
    this.lastSheet = Math.max(...workbook.content.sheets.map(({ key }) => key), ...source.sheetNumbers)
    this.engine.follow()
    this.engine.calculate()
    this.reported = workbook.keep()
    this.opened = state ? undefined : this.reported
    this.selection = { sheetId: `sheet-${workbook.content.activeSheet}`, range: 'A1' }
  }

  static open(bytes: Uint8Array, clock: Clock, name?: string): OpenWorkbook {
    return new OpenWorkbook(readWorkbook(bytes), name, clock)
  }

  /** A workbook that was made from a record, not read from a file. */
  static create(state: WorkbookState, clock: Clock): OpenWorkbook {
    const file = readWorkbook(createPackage(state.theme, normalStyleOf(state)))
    return new OpenWorkbook(file, undefined, clock, state)
  }

  /** The whole workbook: the answer to opening. */
  introduce(): { readonly model: WorkbookState; readonly state: KernelState } {
    const content = this.workbook.keep()
    const model = this.records.record(content, this.reported)
    this.reported = content
    return { model, state: this.state }
  }

  get state(): KernelState {
    const { revision, selection, done, undone } = this
    return { revision, selection, canUndo: done.length > 0, canRedo: undone.length > 0 }
  }

  /** The state, and what changed since the last reply. */
  reply(patches = false): KernelReply {
    const content = this.workbook.keep()
    const changes = this.records.changes(this.reported, content, patches)
    this.reported = content
    return changes ? { state: this.state, changes } : { state: this.state }
  }

  select(selection: WorkbookSelection): void {
    const sheet = findSheet(this.workbook, selection.sheetId)
    if (!sheet) throw new KernelFailure('Error', `Worksheet not found: ${selection.sheetId}`)
    this.selection = selection
    if (this.workbook.content.activeSheet !== sheet.key) this.workbook.change({ activeSheet: sheet.key })
  }

  apply({
    actions,
    baseRevision,
    actor,
    patches = false,
  }: ApplyRequest): KernelReply & { readonly result: ApplyResult } {
    if (baseRevision !== undefined && baseRevision !== this.revision) {
      const message = `Spreadsheet revision conflict: expected ${baseRevision}, current ${this.revision}`
      throw new KernelFailure('SpreadsheetRevisionConflictError', message)
    }
    if (!actions.length) throw new KernelFailure('Error', 'Spreadsheet transaction contains no actions')
    const before = this.checkpoint()
    const { ids, lastSheet } = this
    const context = this.context(actor)
    let effects: readonly ReportedEffect[]
    try {
      effects = runActions(actions, context)
      this.engine.calculate()
    } catch (error) {
      this.takeBack(before)
      this.ids = ids
      this.lastSheet = lastSheet
      throw error
    }
    const content = this.workbook.keep()
    const noop = isSameContent(before.content, content, this.workbook.texts)
    if (noop) this.takeBack(before)
    else {
      this.revision++
      for (const { key } of content.sheets) this.lastSheet = Math.max(this.lastSheet, key)
      this.followSheets()
      this.remember(before)
    }
    const result: ApplyResult = {
      revision: this.revision,
      transactionId: `tx-${this.revision}`,
      noop,
      createdIds: noop ? [] : [...context.created],
      affectedIds: noop ? [] : [...context.affected],
      deletedIds: noop ? [] : [...context.deleted],
      effects: noop ? [] : effects,
    }
    return { result, ...this.reply(patches) }
  }

  undo(): void {
    const step = this.done.pop()
    if (!step) return
    this.undone.push(step)
    this.returnTo(step.before)
  }

  redo(): void {
    const step = this.undone.pop()
    if (!step) return
    this.done.push(step)
    this.returnTo(step.after)
  }

  checkpoint(): Checkpoint {
    return { content: this.workbook.keep(), selection: this.selection, revision: this.revision }
  }

  /** Returns to a checkpoint and forgets the history. */
  restore(checkpoint: Checkpoint): void {
    this.takeBack(checkpoint)
    this.selection = checkpoint.selection
    this.revision = checkpoint.revision
    this.done = []
    this.undone = []
  }

  save(content = this.workbook.keep()): Uint8Array {
    const { opened, source, workbook } = this
    if (opened && (content === opened || isSameContent(opened, content, workbook.texts))) return source.bytes
    return this.writer.save(content, { now: new Date(workbook.clock.now) })
  }

  private context(actor: Actor | undefined): ActionContext {
    const { workbook, engine } = this
    const looks = this.records.looks(workbook.content)
    const newId = (prefix: string) => `${prefix}-new-${++this.ids}`
    const recordOf = (key: number) =>
      this.records.record(workbook.keep(), this.reported).worksheets.find((sheet) => sheet.id === `sheet-${key}`)!
    return new ActionContext(workbook, engine, looks, newId, () => ++this.lastSheet, recordOf, actor)
  }

  private returnTo({ content, selection }: Checkpoint): void {
    this.takeBack({ content })
    this.selection = selection
    this.revision++
    this.engine.calculate()
  }

  private takeBack({ content }: Pick<Checkpoint, 'content'>): void {
    const areas = changedAreas(this.workbook.content, content)
    this.workbook.restore(content)
    this.workbook.dirty.take()
    this.engine.follow(areas)
  }

  private remember(before: Checkpoint): void {
    const after = this.checkpoint()
    this.undone = []
    this.done.push({ before, after, bytes: changedBytes(before.content, after.content) })
    let bytes = this.done.reduce((sum, step) => sum + step.bytes, 0)
    while (this.done.length > MOST_STEPS || (bytes > MOST_UNDO_BYTES && this.done.length > 1)) {
      bytes -= this.done.shift()!.bytes
    }
  }

  /** The selection stays on a sheet that exists. */
  private followSheets(): void {
    const { sheets, activeSheet } = this.workbook.content
    if (!sheets.some(({ key }) => key === activeSheet)) this.workbook.change({ activeSheet: sheets[0]!.key })
    if (!findSheet(this.workbook, this.selection.sheetId)) {
      this.selection = { sheetId: `sheet-${this.workbook.content.activeSheet}`, range: 'A1' }
    }
  }
}
