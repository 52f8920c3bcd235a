import type {
  ChartData,
  ChartRecord,
  ChartSeries,
  ConditionalVisual,
  SheetRange,
  SpreadsheetAction,
  TransactionResult,
  WorkbookSelection,
  WorkbookState,
} from '@/spreadsheet/session/model'
import { finish, KernelFailure, type Steps } from '@/kernels/frame'
import { lastSavedAt } from '@/ooxml'
import { ActionContext, type Actor, findSheet } from './actions/context'
import { mendPivots } from './actions/pivots'
import { settleTables } from './actions/settle-tables'
import { calculateDataTables } from './analysis/data-tables'
import type { FormulaEngine } from './calculation'
import { withChange } from './beside'
import { followMoves, type GoesAlong } from './cell-moves'
import { createFormulaEngine } from './formula'
import { readCachedData } from './objects/chart-reader'
import { createPackage } from './package/write/new-package'
import { areaName, parseArea } from './package/references'
import {
  type ReadingOptions,
  readWorkbook,
  readWorkbookInSteps,
  type ReadWorkbook,
  type SourcePackage,
} from './package/read/workbook-reader'
import { WorkbookWriter } from './package/write/workbook-writer'
import { adoptFilters, adoptResults, adoptWorkbook, normalStyleOf } from './records/adopt-record'
import { type WorkbookChanges, WorkbookRecords } from './records/workbook-records'
import {
  changedAreas,
  changedBytes,
  type Clock,
  isFreeColumn,
  isSameContent,
  type SheetArea,
  Workbook,
  type WorkbookContent,
} from './store'
import { checkProtection } from './protection/check-action'
import { areAboutProtection, isClosedBy, protectedAs, whenMade } from './protection/past-steps'
import { protectedWorkbook } from './protection/protected-workbook'
import { ConditionalVisuals } from './query/conditional-visual'
import type { WorkbookView } from './query/workbook-view'
import type { StyleRecords } from './records/style-records'
import { type ReportedEffect, runActions, searchActions } from './transaction'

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
  /** Whether sheet and workbook protection hold. */
  readonly protection?: boolean
  readonly patches?: boolean
  /** Names a batch of co-authors: new ids are made from it, and the batch leaves no undo step. */
  readonly idToken?: string
  /** Does everything, tells the result and takes it back. */
  readonly dryRun?: boolean
  /** An application's change: what a person has undone can still be done again. */
  readonly isOthers?: boolean
  /** A person is entering something meanwhile: undoing takes that back first, if this changes other cells. */
  readonly isBesideTyping?: boolean
  /** Undone together with the last step, if nobody has changed anything since. */
  readonly continuesStep?: boolean
}

export interface ApplyResult extends TransactionResult {
  readonly effects: readonly ReportedEffect[]
}

export type ApplyReply = KernelReply & {
  readonly result: ApplyResult
  /** Of the step, when it is undone after the one before it, together with that, or not at all. */
  readonly place?: 'below' | 'joined' | 'outside' | undefined
}

/** The workbook at one moment: keeping it costs next to nothing. */
export interface Checkpoint {
  readonly content: WorkbookContent
  readonly selection: WorkbookSelection
  readonly revision: number
}

/** Names the form in which co-authors exchange the state of a workbook. */
export const STATE_CODEC = 'workbook-state'

interface ExportedState {
  readonly codec: string
  readonly version: number
  readonly model: WorkbookState
  /** All names, as the model lacks hidden ones and comments. */
  readonly names?: WorkbookContent['names']
  readonly selection: WorkbookSelection
  readonly revision: number
  readonly counters: { readonly ids: number; readonly lastSheet: number }
}

interface UndoStep {
  readonly before: Checkpoint
  readonly after: Checkpoint
  /** The workbook when the step was made, with the protection of then. */
  readonly made: WorkbookContent
  readonly bytes: number
  readonly isOthers?: boolean | undefined
}

const MOST_STEPS = 100
/** Of those that were undone, when an application changes something. */
const MOST_KEPT = 10
const MOST_UNDO_BYTES = 128 * 2 ** 20

interface Making {
  /** Puts further content into the new workbook. */
  readonly fill?: (context: ActionContext) => Steps<void>
  /** Whether the record's results hold until something they depend on changes. */
  readonly trustsResults?: boolean
}

/** What all versions of an opened workbook have in common. */
interface WorkbookFamily {
  readonly source: SourcePackage
  readonly records: WorkbookRecords
  readonly writer: WorkbookWriter
  /** As it was opened, with the results that were calculated then; undefined when no file says the same. */
  readonly opened: WorkbookContent | undefined
}

/** A workbook that is open: its content, its history, and what the caller knows of it. */
export class OpenWorkbook implements WorkbookView {
  readonly engine: FormulaEngine
  private readonly visuals = new ConditionalVisuals(this)
  /** What the caller was told last. */
  private reported: WorkbookContent
  private done: UndoStep[] = []
  private undone: UndoStep[] = []
  private ids = 0
  private lastActor: Actor | undefined
  private analysis: { readonly key: string; readonly steps: ReturnType<typeof searchActions> } | undefined
  /** The highest sheet number that was ever used. */
  private lastSheet = 0

  private constructor(
    readonly workbook: Workbook,
    engine: FormulaEngine,
    private readonly family: WorkbookFamily,
    private selection: WorkbookSelection,
    private revision = 0,
  ) {
    this.engine = engine
    this.reported = workbook.keep()
    this.lastSheet = Math.max(...workbook.content.sheets.map(({ key }) => key), ...family.source.sheetNumbers)
  }

  static open(bytes: Uint8Array, clock: Clock, options?: ReadingOptions): OpenWorkbook {
    return finish(OpenWorkbook.openInSteps(bytes, clock, options))
  }

  static *openInSteps(bytes: Uint8Array, clock: Clock, options: ReadingOptions = {}): Steps<OpenWorkbook> {
    const read = yield* readWorkbookInSteps(bytes, options)
    // Before anybody has changed a shared workbook, its dates are those of the day when it was saved, for all alike.
    const time = clock.localNow === 0 ? lastSavedAt(read.source.file) : 0
    return yield* OpenWorkbook.adopt(read, time ? { ...clock, now: time, localNow: time } : clock, options.name)
  }

  /** A workbook that was made from a record, not read from a file. */
  static create(state: WorkbookState, clock: Clock, making?: Making): OpenWorkbook {
    return finish(OpenWorkbook.createInSteps(state, clock, making))
  }

  static *createInSteps(state: WorkbookState, clock: Clock, making: Making = {}): Steps<OpenWorkbook> {
    const source = readWorkbook(createPackage(state.theme, normalStyleOf(state)))
    return yield* OpenWorkbook.adopt(source, clock, state.name, state, making)
  }

  private static *adopt(
    { workbook, source }: ReadWorkbook,
    clock: Clock,
    name: string | undefined,
    state?: WorkbookState,
    { fill, trustsResults = false }: Making = {},
  ): Steps<OpenWorkbook> {
    workbook.clock = clock
    const engine = createFormulaEngine(workbook)
    const { palette } = source.styles
    const constants = { id: state?.id ?? 'workbook-1', ...(name ? { name } : {}), ...source.facts }
    const records = new WorkbookRecords(workbook, engine, palette, constants, source)
    const writer = new WorkbookWriter(source, workbook, engine)
    const opening = { source, records, writer, opened: undefined }
    const selection = { sheetId: `sheet-${workbook.content.activeSheet}`, range: 'A1' }
    const context = state && new OpenWorkbook(workbook, engine, opening, selection).context(undefined)
    if (context) {
      adoptWorkbook(context, state)
      if (fill) yield* fill(context)
      if (trustsResults) yield* adoptResults(context, state)
    }
    engine.follow()
    yield* engine.calculateInSteps()
    if (context && !trustsResults) {
      yield* adoptFilters(context, state)
      yield* engine.calculateInSteps()
    }
    const opened = state ? undefined : workbook.keep()
    const family = { ...opening, opened }
    writer.opened = opened
    return new OpenWorkbook(workbook, engine, family, {
      ...(state ? selection : source.selection),
      sheetId: `sheet-${workbook.content.activeSheet}`,
    })
  }

  /** Another workbook that begins at a checkpoint: what happens to it changes this one in nothing. */
  fork({ content, selection, revision }: Checkpoint): OpenWorkbook {
    const workbook = new Workbook(content, this.workbook)
    workbook.clock = this.workbook.clock
    const engine = createFormulaEngine(workbook)
    engine.follow()
    const fork = new OpenWorkbook(workbook, engine, this.family, selection, revision)
    fork.reported = content
    fork.ids = this.ids
    fork.lastSheet = this.lastSheet
    return fork
  }

  /** The whole workbook: the answer to opening. */
  introduce(): {
    readonly model: WorkbookState
    readonly state: KernelState
    readonly doubtfulParts: readonly string[]
  } {
    return { model: this.record(), state: this.state, doubtfulParts: this.family.source.doubtfulParts }
  }

  record(): WorkbookState {
    return this.family.records.record(this.workbook.keep(), this.reported)
  }

  cachedChartData(chart: ChartRecord): ChartData | undefined {
    const { charts, file } = this.family.source
    const source = file.load(charts.get(this.workbook.chartOrigins.get(chart.id) ?? chart.id) ?? '')
    if (source === undefined) return undefined
    // Cells that were deleted since the file was opened may have held other values at last.
    const isLost = (series: readonly ChartSeries[]) => series.some(({ valuesSource }) => valuesSource.includes('#REF!'))
    const filed = this.chartOrigin(chart.id)?.record
    if (filed && isLost(chart.series) && !isLost(filed.series)) return undefined
    return readCachedData(source, chart)
  }

  chartOrigin(id: string) {
    const { charts, file, content } = this.family.source
    const origin = this.workbook.chartOrigins.get(id) ?? id
    const text = file.load(charts.get(origin) ?? '')
    const onSheets = content.sheets.flatMap(({ settings }) => settings.charts)
    const alone = this.record().chartSheets?.map(({ chart }) => chart) ?? []
    const record = [...onSheets, ...alone].find((chart) => chart.id === origin)
    return text !== undefined && record ? { text, record } : undefined
  }

  /** Bytes of pictures for the next saves, by asset id. */
  get assets(): Map<string, Uint8Array> {
    return this.family.writer.assets
  }

  get looks(): StyleRecords {
    return this.family.records.looks(this.workbook.content)
  }

  conditionalVisual(sheet: string | number, address: string): ConditionalVisual {
    const found = findSheet(this.workbook, sheet)
    const area = parseArea(address)
    if (!found || !area) throw new KernelFailure('InvalidArgument', `Not found: ${found ? address : sheet}`)
    const visual = this.visuals.visual(found, area.top, area.left)
    return visual.style ? { ...visual, style: this.looks.follow(visual.style) } : visual
  }

  get state(): KernelState {
    const { revision, selection, done, undone } = this
    return { revision, selection, canUndo: this.isOpen(done.at(-1)), canRedo: this.isOpen(undone.at(-1)) }
  }

  /** The state, and what changed since the last reply. */
  reply(patches = false): KernelReply {
    const content = this.workbook.keep()
    const changes = this.family.records.changes(this.reported, content, patches)
    this.reported = content
    return changes ? { state: this.state, changes } : { state: this.state }
  }

  /** What changed since a checkpoint. */
  changesSince({ content }: Checkpoint, patches = false): WorkbookChanges | undefined {
    return this.family.records.changes(content, this.workbook.keep(), patches)
  }

  select(selection: WorkbookSelection): void {
    const sheet = findSheet(this.workbook, selection.sheetId)
    if (!sheet) throw new KernelFailure('Error', `Worksheet not found: ${selection.sheetId}`)
    this.selection = selection
    if (this.workbook.content.activeSheet !== sheet.key) this.workbook.change({ activeSheet: sheet.key })
  }

  apply(request: ApplyRequest): ApplyReply {
    return finish(this.applyInSteps(request))
  }

  /**
   * As `apply`, with stops on the way. Until the end nobody else may read or write this workbook: it stands between two
   * revisions. Whoever gives the steps up by `return` has it as it was.
   */
  *applyInSteps({
    actions,
    baseRevision,
    actor,
    protection = false,
    patches = false,
    idToken,
    dryRun = false,
    ...source
  }: ApplyRequest): Steps<ApplyReply> {
    if (baseRevision !== undefined && baseRevision !== this.revision) {
      const message = `Spreadsheet revision conflict: expected ${baseRevision}, current ${this.revision}`
      throw new KernelFailure('SpreadsheetRevisionConflictError', message)
    }
    if (!actions.length) throw new KernelFailure('Error', 'Spreadsheet transaction contains no actions')
    const before = this.checkpoint()
    const { ids, lastSheet } = this
    const context = this.context(actor, idToken)
    let effects: readonly ReportedEffect[] | undefined
    try {
      const check = (action: SpreadsheetAction, index: number) =>
        checkProtection(protectedWorkbook(this.workbook, this.looks), action, index)
      const done = yield* runActions(actions, context, protection ? check : undefined)
      yield* settleTables(context, before.content)
      mendPivots(context, before.content)
      yield* this.calculateInSteps(before.content)
      effects = done
    } finally {
      if (!effects) {
        this.takeBack(before)
        this.ids = ids
        this.lastSheet = lastSheet
      }
    }
    const content = this.workbook.keep()
    let place: ApplyReply['place']
    const noop = isSameContent(before.content, content, this.workbook.texts)
    if (noop || dryRun) this.takeBack(before)
    else {
      this.revision++
      for (const { key } of content.sheets) this.lastSheet = Math.max(this.lastSheet, key)
      this.followSheets()
      this.lastActor = actor
      // What an application protects can be taken back like all that it does.
      if (areAboutProtection(actions) && !source.isOthers) place = this.rememberProtection()
      else if (idToken === undefined) place = this.remember(before, source)
    }
    const result: ApplyResult = {
      revision: this.revision,
      transactionId: `tx-${this.revision}`,
      noop,
      createdIds: noop ? [] : [...context.created],
      affectedIds: noop ? [] : [...context.affected],
      deletedIds: noop ? [] : [...context.deleted],
      // What had to stay as it was is told also when nothing else has changed.
      effects: noop ? effects.filter(({ result: told }) => told?.skipped) : effects,
    }
    return dryRun ? { result, state: this.state } : { result, place, ...this.reply(patches) }
  }

  /** Calculates what changed since then, or all. */
  calculate(since?: WorkbookContent): void {
    finish(this.calculateInSteps(since))
  }

  private *calculateInSteps(since?: WorkbookContent): Steps<void> {
    const { workbook, engine } = this
    yield* engine.calculateInSteps(since ? 'changed' : 'all')
    const { content } = workbook
    if (!content.sheets.some(({ arrays }) => [...arrays.values()].some(({ isDataTable }) => isDataTable))) return
    if (since && content.calculation.mode !== 'automatic') return
    calculateDataTables(workbook, engine, since && changedAreas(since, workbook.keep()))
    engine.calculate()
  }

  /**
   * Goes on for some milliseconds with the searches of a batch, on a copy. When it is done, its actions only need to be
   * applied. Another batch or revision starts anew.
   */
  analyse(
    actions: readonly unknown[],
    milliseconds = 30,
  ): { readonly done: boolean; readonly progress: number; readonly actions?: readonly SpreadsheetAction[] } {
    const key = `${this.revision} ${JSON.stringify(actions)}`
    if (this.analysis?.key !== key) {
      const copy = this.fork(this.checkpoint())
      this.analysis = { key, steps: searchActions(actions, copy.context(undefined)) }
    }
    const end = Date.now() + milliseconds
    try {
      for (;;) {
        const step = this.analysis.steps.next()
        if (step.done) {
          this.analysis = undefined
          return { done: true, progress: 1, actions: step.value }
        }
        if (Date.now() >= end) return { done: false, progress: step.value }
      }
    } catch (error) {
      this.analysis = undefined
      throw error
    }
  }

  undo(): void {
    if (!this.isOpen(this.done.at(-1))) return
    const step = this.done.pop()!
    this.undone.push(step)
    this.returnTo(step.before)
  }

  redo(): void {
    if (!this.isOpen(this.undone.at(-1))) return
    const step = this.undone.pop()!
    this.done.push(step)
    this.returnTo(step.after)
  }

  checkpoint(): Checkpoint {
    return { content: this.workbook.keep(), selection: this.selection, revision: this.revision }
  }

  /** Whether cells have moved since, or moved back. */
  hasMovedSince({ content }: Checkpoint): boolean {
    return content.moves !== this.workbook.content.moves
  }

  /** Where cells of a checkpoint stand now; undefined when they are gone. `isSorted` takes them along with sorted rows. */
  follow({ content }: Checkpoint, { sheetId, range }: SheetRange, isSorted?: GoesAlong): SheetRange | undefined {
    const sheet = findSheet(this.workbook, sheetId)
    const area = parseArea(range)
    const isFilled = (column: SheetArea) => !isFreeColumn(this.workbook.sheet(column.sheet)!, column, column.left)
    const { moves } = this.workbook.content
    const place = sheet && area && followMoves({ ...area, sheet: sheet.key }, content.moves, moves, isSorted, isFilled)
    return place && { sheetId: `sheet-${place.sheet}`, range: areaName(place) }
  }

  /** Returns to a checkpoint and forgets the history. */
  restore(checkpoint: Checkpoint): void {
    this.takeBack(checkpoint)
    this.selection = checkpoint.selection
    this.revision = checkpoint.revision
    this.done = []
    this.undone = []
  }

  /** The package; equal on every machine when the save is deterministic. */
  save({ isDeterministic = false } = {}, content = this.workbook.keep()): Uint8Array {
    const { opened, source, writer } = this.family
    const { texts, clock } = this.workbook
    if (opened && (content === opened || isSameContent(opened, content, texts))) return source.bytes
    const author = this.lastActor?.name
    return writer.save(content, {
      now: isDeterministic ? undefined : new Date(clock.now),
      ...(author ? { author } : {}),
    })
  }

  /** Does a part of the next save's work; answers whether nothing is left that takes long. */
  prepareSave(milliseconds?: number, content = this.workbook.keep()): boolean {
    const { opened, writer } = this.family
    return content === opened || writer.prepare(content, milliseconds)
  }

  /** The package as if these actions had been carried out. */
  saveAfter(actions: readonly unknown[], options?: { isDeterministic?: boolean }): Uint8Array {
    const before = this.checkpoint()
    const { ids, lastSheet } = this
    try {
      finish(runActions(actions, this.context(undefined)))
      this.engine.calculate()
      return this.save(options)
    } finally {
      this.takeBack(before)
      this.ids = ids
      this.lastSheet = lastSheet
    }
  }

  /** With a token, ids are the same wherever the batch is applied, so numbers of the file must be given. */
  private context(actor: Actor | undefined, idToken?: string): ActionContext {
    const { workbook, engine, looks } = this
    let count = 0
    const newId = (prefix: string) =>
      idToken === undefined ? `${prefix}-new-${++this.ids}` : `${prefix}-new-${idToken}-${++count}`
    const newSheetKey = () => {
      if (idToken !== undefined) throw new Error('Co-authoring needs the number of the new sheet')
      return ++this.lastSheet
    }
    const recordOf = (key: number) => this.record().worksheets.find((sheet) => sheet.id === `sheet-${key}`)!
    return new ActionContext(workbook, engine, looks, newId, newSheetKey, recordOf, actor, idToken)
  }

  /** All that a co-author needs beside the package in which the workbook began. */
  exportState(): Uint8Array {
    const { selection, revision, ids, lastSheet } = this
    const state = {
      codec: STATE_CODEC,
      version: 1,
      model: this.record(),
      names: this.workbook.content.names,
      selection,
      revision,
      counters: { ids, lastSheet },
    }
    return new TextEncoder().encode(JSON.stringify(state))
  }

  /** Puts an exported state on the workbook that was opened from its package. */
  restoreState(bytes: Uint8Array): void {
    const state = JSON.parse(new TextDecoder().decode(bytes)) as ExportedState
    if (state.codec !== STATE_CODEC || state.version !== 1) {
      throw new KernelFailure('NotSupported', `Unknown co-authoring state: ${state.codec} ${state.version}`)
    }
    const context = this.context(undefined)
    adoptWorkbook(context, state.model)
    if (state.names) this.workbook.change({ names: state.names })
    this.engine.follow()
    this.engine.calculate()
    finish(adoptFilters(context, state.model))
    this.engine.calculate()
    this.reported = this.workbook.keep()
    this.selection = state.selection
    this.revision = state.revision
    this.ids = state.counters.ids
    this.lastSheet = state.counters.lastSheet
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

  /** Whether there is a step, and nobody has protected since what it changes. */
  private isOpen(step: UndoStep | undefined): boolean {
    return !!step && !isClosedBy(this.workbook.content, step.made, step.before.content, step.after.content)
  }

  private rememberProtection(): 'outside' {
    const asNow = protectedAs(this.workbook.keep())
    const moment = (checkpoint: Checkpoint) => ({ ...checkpoint, content: asNow(checkpoint.content) })
    const step = (one: UndoStep) => ({ ...one, before: moment(one.before), after: moment(one.after) })
    this.done = this.done.map(step)
    this.undone = this.undone.map(step)
    return 'outside'
  }

  /** Answers where the step went, if it isn't the last one now. */
  private remember(
    before: Checkpoint,
    { isOthers, isBesideTyping, continuesStep }: Pick<ApplyRequest, 'isOthers' | 'isBesideTyping' | 'continuesStep'>,
  ): ApplyReply['place'] {
    const now = this.checkpoint()
    const after = isOthers
      ? { ...now, selection: this.selectionAfter({ ...now, content: before.content }, now.content) }
      : now
    const bytes = changedBytes(before.content, after.content)
    this.undone = isOthers ? this.undoneBeside(after) : []
    const typed = this.done.at(-1)
    const isSame = !typed?.isOthers === !isOthers && typed?.after.revision === before.revision
    if (continuesStep && typed && isSame) {
      const made = whenMade(typed.before.content, now.content)
      this.done[this.done.length - 1] = { ...typed, after, made, bytes: typed.bytes + bytes }
      return 'joined'
    }
    const middle =
      isOthers && isBesideTyping && typed && !typed.isOthers ? this.beside(after, typed.after, typed.before) : undefined
    const made = whenMade(before.content, now.content)
    const own = { before: typed?.before ?? before, after: middle ?? after, made, bytes, isOthers }
    const earlier = this.done.at(-2)
    if (typed && middle && continuesStep && earlier?.isOthers && earlier.after === typed.before) {
      this.done.splice(-2, 2, { ...own, before: earlier.before }, { ...typed, before: middle, after })
      return 'joined'
    }
    if (typed && middle) this.done.splice(-1, 1, own, { ...typed, before: middle, after })
    else this.done.push({ ...own, before })
    this.forgetOldest()
    return middle && 'below'
  }

  /** The workbook at a moment, but for what leads from one checkpoint to another; nothing when that may rest on it. */
  private beside(now: Checkpoint, from: Checkpoint, to: Checkpoint): Checkpoint | undefined {
    const present = this.checkpoint()
    if (present.content !== now.content) this.takeBack(now)
    const content = withChange(this.workbook, this.engine, from.content, to.content)
    if (this.workbook.content !== present.content) this.takeBack(present)
    return content && { ...to, content, selection: this.selectionAfter(to, content) }
  }

  /** What was selected at a checkpoint, where it stands after others moved cells. What is gone leaves it as it was. */
  private selectionAfter({ selection, content: { moves } }: Checkpoint, content: WorkbookContent): WorkbookSelection {
    const sheet = findSheet(this.workbook, selection.sheetId)?.key
    if (moves === content.moves || sheet === undefined) return selection
    const followed = (address: string) => {
      const area = parseArea(address)
      const place = area && followMoves({ ...area, sheet }, moves, content.moves, true)
      return place?.sheet === sheet ? areaName(place) : address
    }
    const { range, ranges, activeCell } = selection
    return {
      ...selection,
      range: followed(range),
      ...(ranges && { ranges: ranges.map(followed) }),
      ...(activeCell !== undefined && { activeCell: followed(activeCell) }),
    }
  }

  /** What can still be done again after an application's change: the last steps, as far as it left them alone. */
  private undoneBeside(after: Checkpoint): UndoStep[] {
    const steps: UndoStep[] = []
    let now = after
    for (const step of this.undone.slice(-MOST_KEPT).toReversed()) {
      const next = this.beside(now, step.before, step.after)
      if (!next) break
      steps.unshift({ ...step, before: { ...step.before, content: now.content }, after: next })
      now = next
    }
    return steps
  }

  private forgetOldest(): void {
    let bytes = this.done.reduce((sum, step) => sum + step.bytes, 0)
    while (this.done.length > MOST_STEPS || (bytes > MOST_UNDO_BYTES && this.done.length > 1)) {
      bytes -= this.done.shift()!.bytes
    }
  }

  /** The selection stays on a sheet that can be seen. */
  private followSheets(): void {
    const { sheets, activeSheet } = this.workbook.content
    if (!sheets.some(({ key }) => key === activeSheet)) this.workbook.change({ activeSheet: sheets[0]!.key })
    const selected = findSheet(this.workbook, this.selection.sheetId)
    const isLeft = selected?.settings.visibility !== 'visible' && selected?.key !== this.workbook.content.activeSheet
    if (isLeft) {
      this.selection = { sheetId: `sheet-${this.workbook.content.activeSheet}`, range: 'A1' }
    }
  }
}
