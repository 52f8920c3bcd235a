import { PERSON_WRITING_PAUSE } from '@/core/ai'
import { keepingSlice, StateTrail, throwIfEditorTaskAborted, yieldToPage } from '@/core/artifacts'
import { beginSession, beginSessionInSteps, KernelSession } from '@/core/documents'
import {
  KernelAssetUnavailableError,
  OfficeKernelError,
  type OfficeKernelInstance,
  type OfficeKernelRequest,
} from '@/core/kernels'
import { regionalSettings } from '@/text/numbers'
import {
  actionsOfBatch,
  batchToken,
  COLLABORATION_CODEC,
  type CollaborationBatch,
  type CollaborationHook,
  seedOfToken,
  SHARED_CLOCK,
} from './collaboration'
import { drawingAssets, referencedDrawingAssets } from './drawing-assets'
import { mapXlsxKernelError, SpreadsheetRevisionConflictError } from './errors'
import {
  type CellPatch,
  createDefaultWorkbookState,
  patchSheetCells,
  type SpreadsheetAction,
  type SheetRange,
  type WorkbookSelection,
  type WorkbookState,
  type WorksheetState,
  type TransactionResult,
} from './model'
import type { SpreadsheetTransaction, ApplyOptions } from './transaction'
import { WorkbookModel, type WorkbookQuery } from './workbook-model'

/** The workbook at one revision. All of it is shared and never changes. */
export interface WorkbookSnapshot {
  readonly revision: number
  readonly workbook: WorkbookState
  readonly selection: WorkbookSelection
  readonly history: { readonly canUndo: boolean; readonly canRedo: boolean }
}

export type WorkbookChangeReason = 'document' | 'selection' | 'history' | 'calculation'

export interface WorkbookChange {
  readonly reason: WorkbookChangeReason
  readonly snapshot: WorkbookSnapshot
}

interface AppliedBatch {
  readonly result: TransactionResult
  /** Of the step, when it is undone after the one before it, together with that, or not at all. */
  readonly place?: 'below' | 'joined' | 'outside'
}

interface FollowOptions {
  /**
   * A cell goes along when its row was sorted, as its contents do. References don't. With "rows", cells of one row go along
   * that reach over the sorted columns, too.
   */
  readonly isSorted?: boolean | 'rows'
}

/** Where cells stand that were elsewhere; undefined when they are gone. */
export type FollowCells = (cells: SheetRange, options?: FollowOptions) => SheetRange | undefined

/** How a long change can be watched and stopped. */
export interface ProgressOptions {
  readonly signal?: AbortSignal
  /** Gets the share of the work that is done, from 0 to 1. */
  onProgress?(progress: number): void
}

export interface DelimitedOptions {
  /** "auto" finds it. */
  readonly delimiter?: string
  readonly allowFormulas?: boolean
  readonly inferTypes?: boolean
  readonly sheetName?: string
  /** Language tag of the reader's region, for numbers and dates that regions write differently. */
  readonly locale?: string
}

export interface ReadingOptions {
  /** The workbook's name is taken from it. */
  readonly sourceName?: string
  readonly textAnchorAttributes?: readonly string[]
  /** A workbook with more cells is refused while it is read. */
  readonly maxCells?: number
  /** Language tag of the reader's region, which holds where the file names none. */
  readonly locale?: string
  /** Several people edit the workbook: edits go through an attached hook, and all machines calculate the same. */
  readonly collaboration?: boolean
  /** Where the co-authors stand; the package is the one in which they began. */
  readonly collaborationState?: Uint8Array
}

interface KernelState {
  readonly revision: number
  readonly selection: WorkbookSelection
  readonly canUndo: boolean
  readonly canRedo: boolean
}

interface SheetPatch {
  readonly id: string
  readonly set: Partial<WorksheetState>
  readonly removed: readonly string[]
  readonly cells: CellPatch
}

interface KernelChanges {
  readonly set: Partial<WorkbookState>
  readonly removed: readonly string[]
  readonly worksheetIds?: readonly string[]
  readonly worksheets?: readonly WorksheetState[]
  readonly worksheetPatches?: readonly SheetPatch[]
}

interface KernelReply {
  readonly state: KernelState
  readonly changes?: KernelChanges
}

/** A change that is carried out in steps. */
interface RunningBatch {
  readonly revision: number
  /** The share that is done, as far as it's known. */
  progress: number
  /** Gives its result, or throws why it failed. */
  outcome?: () => TransactionResult
}

interface OpenedWorkbook {
  readonly model: WorkbookState
  readonly state: KernelState
  readonly doubtfulParts: readonly string[]
}

const clock = (now = Date.now()) => {
  return {
    now,
    localNow: now - new Date(now).getTimezoneOffset() * 60_000,
    randomSeed: Math.floor(Math.random() * 2 ** 32),
  }
}

/** Drops a checkpoint when the last reader of it is gone. */
const forgottenReaders = new FinalizationRegistry<() => void>((drop) => drop())

/** Milliseconds. */
const LONGEST_SEARCH = 10_000

/**
 * An open workbook, which its kernel also calculates: a mirror of its records, brought up to date by patches. Every
 * committed change gives it a revision that only rises.
 */
export class XlsxKernelSession extends KernelSession<[change: WorkbookChange], CollaborationHook> {
  private mirror: WorkbookState
  private state: KernelState
  /** Parts of the file that may hold more than could be read. */
  readonly doubtfulParts: readonly string[]
  /** Columns of the file hold something that cells can't, so that only their names are here. */
  hasEmptyColumns = false
  /** Added to the kernel's revision, which begins anew with another workbook. */
  private revisionOffset = 0
  private readonly trail = new StateTrail()
  /** When the person changed something last. */
  private lastEntry = -Infinity
  private snapshot: WorkbookSnapshot | undefined
  private readers = 0
  private batch: RunningBatch | undefined

  private constructor(
    kernel: OfficeKernelInstance,
    opened: OpenedWorkbook,
    private readonly isShared: boolean,
    private readonly region?: string,
  ) {
    super(kernel)
    this.mirror = this.asRead(opened.model)
    this.state = opened.state
    this.doubtfulParts = opened.doubtfulParts
  }

  /**
   * A workbook that several people edit calculates the same for all. Where it doesn't say in which region its dates and
   * numbers are written, each reads and writes them as at home.
   */
  private asRead(model: WorkbookState): WorkbookState {
    if (!this.isShared || model.locale?.locale) return model
    const { locale, currency } = regionalSettings(this.region)
    return locale && currency ? { ...model, locale: { ...model.locale, locale, currency } } : model
  }

  /** Opens a package. The session owns the kernel from now on; after a failure it is closed. */
  static open(
    kernel: OfficeKernelInstance,
    bytes: Uint8Array,
    { collaboration = false, collaborationState, ...options }: ReadingOptions = {},
  ): XlsxKernelSession {
    const open = () => {
      prepareReading(kernel, options, collaboration)
      if (!collaborationState) return kernel.open<OpenedWorkbook>(bytes)
      return kernel.request<OpenedWorkbook>({
        op: 'restoreCollaborationState',
        root: Array.from(bytes),
        bytes: Array.from(collaborationState),
        codec: COLLABORATION_CODEC,
      })
    }
    return XlsxKernelSession.begin(kernel, open, collaboration, options.locale)
  }

  /** As `open`, in parts between which the page lives on. */
  static async openInSteps(
    kernel: OfficeKernelInstance,
    bytes: Uint8Array,
    { collaboration = false, ...options }: Omit<ReadingOptions, 'collaborationState'> = {},
    signal?: AbortSignal,
  ): Promise<XlsxKernelSession> {
    prepareReading(kernel, options, collaboration)
    return XlsxKernelSession.beginInSteps(kernel, () => kernel.open(bytes), collaboration, signal, options.locale)
  }

  private static beginInSteps(
    kernel: OfficeKernelInstance,
    open: () => unknown,
    isShared: boolean,
    signal: AbortSignal | undefined,
    region?: string,
  ): Promise<XlsxKernelSession> {
    const begin = (opened: OpenedWorkbook) => new XlsxKernelSession(kernel, opened, isShared, region)
    return beginSessionInSteps(kernel, open, begin, signal && { signal }, mapXlsxKernelError)
  }

  /** With `trustsResults` formulas keep the results that the record has until something they depend on changes. */
  static fromWorkbook(
    kernel: OfficeKernelInstance,
    workbook: WorkbookState,
    { collaboration = false, trustsResults = false }: { collaboration?: boolean; trustsResults?: boolean } = {},
  ): XlsxKernelSession {
    const open = () => {
      const { deterministicSave, ...time } = { deterministicSave: false, ...(collaboration ? SHARED_CLOCK : clock()) }
      kernel.request({ op: 'clock', ...time, deterministicSave })
      return kernel.request<OpenedWorkbook>({ op: 'openModel', workbook, trustsResults, ...time })
    }
    return XlsxKernelSession.begin(kernel, open, collaboration)
  }

  /** In parts between which the page lives on. */
  static fromDelimited(
    kernel: OfficeKernelInstance,
    text: string,
    options: DelimitedOptions,
    signal?: AbortSignal,
  ): Promise<XlsxKernelSession> {
    const workbook = createDefaultWorkbookState(options.sheetName ?? 'workbook')
    const open = () => kernel.request({ op: 'openDelimited', workbook, text, options, ...clock() })
    return XlsxKernelSession.beginInSteps(kernel, open, false, signal)
  }

  private static begin(
    kernel: OfficeKernelInstance,
    open: () => OpenedWorkbook,
    isShared = false,
    region?: string,
  ): XlsxKernelSession {
    return beginSession(kernel, () => new XlsxKernelSession(kernel, open(), isShared, region), mapXlsxKernelError)
  }

  /** The workbook as it is now; later changes show in the next one that is asked for. */
  get view(): WorkbookModel {
    return new WorkbookModel(
      this.mirror,
      (request) => this.live().request(request),
      () => this.exportXlsx(),
    )
  }

  /** A model that keeps answering for the workbook as it is now, whatever happens afterwards. */
  getWorkbook(): WorkbookModel {
    const kernel = this.live()
    const { handle } = kernel.request<{ handle: number }>({ op: 'checkpoint' })
    const { mirror } = this
    const model = new WorkbookModel(
      mirror,
      (request) => kernel.request({ op: 'readCheckpoint', handle, request }),
      async () => this.saveWithAssets(kernel, mirror, () => saveCheckpoint(kernel, handle)),
    )
    this.readers++
    forgottenReaders.register(model, () => {
      kernel.request({ op: 'dropCheckpoint', handle })
      if (--this.readers === 0 && !this.isOpen) kernel.close()
    })
    return model
  }

  getStateId(): number {
    return this.trail.stateId
  }

  getRevision(): number {
    return this.state.revision + this.revisionOffset
  }

  getSelection(): WorkbookSelection {
    return this.state.selection
  }

  /** Whether the person changed something so lately that they are likely to go on. */
  isPersonWriting(): boolean {
    return performance.now() - this.lastEntry <= PERSON_WRITING_PAUSE
  }

  getSnapshot(): WorkbookSnapshot {
    const { canUndo, canRedo } = this.isShared ? { canUndo: false, canRedo: false } : this.state
    this.snapshot ??= {
      revision: this.getRevision(),
      workbook: this.mirror,
      selection: this.state.selection,
      history: { canUndo, canRedo },
    }
    return this.snapshot
  }

  override subscribe(
    listener: (change: WorkbookChange) => void,
    { includeSelection = true }: { readonly includeSelection?: boolean } = {},
  ): () => void {
    return super.subscribe((change) => {
      if (includeSelection || change.reason !== 'selection') listener(change)
    })
  }

  select(selection: WorkbookSelection): WorkbookSelection {
    this.change({ op: 'select', selection })
    this.emit('selection')
    return this.state.selection
  }

  apply(transaction: SpreadsheetTransaction, options: ApplyOptions = {}): TransactionResult {
    this.settle()
    this.assertRevision(options.baseRevision)
    if (this.coauthoring) return this.coauthoring.apply(transaction, options)
    return this.finishApplying(this.change(this.applyRequest(transaction, options)))
  }

  /**
   * As `apply`, in parts between which the page lives on; until the end the workbook reads as it was. Whoever changes it
   * in the meantime has the rest done at once.
   */
  async applyInSteps(
    transaction: SpreadsheetTransaction,
    { signal, onProgress, ...options }: ApplyOptions & ProgressOptions = {},
  ): Promise<TransactionResult> {
    throwIfEditorTaskAborted(signal)
    if (this.coauthoring) return this.apply(transaction, options)
    this.settle()
    this.assertRevision(options.baseRevision)
    this.live().request({ ...this.applyRequest(transaction, options), isInSteps: true, now: Date.now() })
    const batch: RunningBatch = { revision: this.getRevision(), progress: 0 }
    this.batch = batch
    while (!batch.outcome) {
      this.continueBatch(12, onProgress)
      if (batch.outcome) break
      try {
        await yieldToPage(signal)
      } catch (error) {
        if (this.batch !== batch) break
        this.batch = undefined
        if (this.isOpen) this.live().request({ op: 'stopApplying' })
        throw error
      }
    }
    return batch.outcome!()
  }

  /** Does a part of the change that is on its way. */
  private continueBatch(milliseconds: number, onProgress?: (progress: number) => void): void {
    const batch = this.batch!
    try {
      const kernel = this.live()
      const { applied, progress } = kernel.request<{
        readonly applied?: KernelReply & AppliedBatch
        readonly progress?: number
      }>({ op: 'continueApplying', milliseconds })
      if (!applied) {
        batch.progress = Math.max(batch.progress, progress ?? 0)
        onProgress?.(batch.progress)
        return
      }
      this.batch = undefined
      const result = this.finishApplying(this.adopt(applied))
      batch.outcome = () => result
    } catch (error) {
      this.batch = undefined
      const failure = mapXlsxKernelError(error, batch.revision, this.getRevision())
      batch.outcome = () => {
        throw failure
      }
    }
  }

  /** Brings a change that is on its way to its end, because another one follows. */
  private settle(): void {
    if (this.batch) this.continueBatch(Infinity)
  }

  private assertRevision(baseRevision: number | undefined): void {
    const revision = this.getRevision()
    if (baseRevision !== undefined && (baseRevision !== revision || baseRevision < this.revisionOffset)) {
      throw new SpreadsheetRevisionConflictError(baseRevision, revision)
    }
  }

  private applyRequest(
    { actions, summary, actor }: SpreadsheetTransaction,
    { protection = true, isOthers = false, continuesStep = false }: ApplyOptions,
  ): OfficeKernelRequest {
    if (this.isShared) throw new Error('Connect XLSX collaboration before editing')
    const isBesideTyping = isOthers && this.isPersonWriting()
    if (!isOthers) this.lastEntry = performance.now()
    return {
      op: 'apply',
      actions,
      protection,
      patches: true,
      isOthers,
      isBesideTyping,
      continuesStep,
      ...(summary === undefined ? {} : { summary }),
      ...(actor ? { actor, actorId: actor.id } : {}),
    }
  }

  private finishApplying({ result, place }: AppliedBatch): TransactionResult {
    if (!result.noop) {
      const step = { joined: 'joined', below: 'changedBelow', outside: 'replaced' } as const
      this.trail[place ? step[place] : 'changed']()
      this.emit('document')
    }
    return { ...result, revision: result.revision + this.revisionOffset }
  }

  /**
   * Finds the solutions that goal seek and the solver need, in slices between which the page lives on. Gives the batch
   * that then only needs to be applied.
   */
  async analyse(
    actions: readonly SpreadsheetAction[],
    { signal, onProgress }: { readonly signal?: AbortSignal; onProgress?(progress: number): void } = {},
  ): Promise<readonly SpreadsheetAction[]> {
    this.settle()
    for (;;) {
      throwIfEditorTaskAborted(signal)
      const { done, progress, actions: solved } = this.analyseOn(actions)
      if (done) return solved!
      onProgress?.(progress)
      await new Promise((resolve) => setTimeout(resolve))
    }
  }

  /** The same at once. Fails when it takes longer than anybody would wait. */
  analyseAtOnce(actions: readonly SpreadsheetAction[]): readonly SpreadsheetAction[] {
    this.settle()
    const begun = Date.now()
    for (;;) {
      const { done, actions: solved } = this.analyseOn(actions)
      if (done) return solved!
      if (Date.now() - begun > LONGEST_SEARCH) throw new Error('The search takes too long')
    }
  }

  private analyseOn(actions: readonly SpreadsheetAction[]): {
    readonly done: boolean
    readonly progress: number
    readonly actions?: readonly SpreadsheetAction[]
  } {
    try {
      return this.live().request({ op: 'analyse', actions, now: Date.now() })
    } catch (error) {
      throw mapXlsxKernelError(error)
    }
  }

  undo(): WorkbookSnapshot {
    return this.travel('undo')
  }

  redo(): WorkbookSnapshot {
    return this.travel('redo')
  }

  /** Calculates every formula, also in manual mode. Results may change without a new revision. */
  recalculate(): WorkbookSnapshot {
    this.settle()
    this.live().request({ op: 'recalculate', ...clock() })
    this.change({ op: 'state' })
    this.emit('calculation')
    return this.getSnapshot()
  }

  /** Does some milliseconds of the next export's work; answers whether the rest is quick. */
  prepareExport(): boolean {
    return this.live().request<{ isReady: boolean }>({ op: 'prepareSave' }).isReady
  }

  /**
   * The package's bytes, which belong to the caller; as if the pending actions had been carried out. It says that it was
   * saved now, or at another time, in milliseconds.
   */
  async exportXlsx(pending: readonly SpreadsheetAction[] = [], savedAt?: number): Promise<ArrayBuffer> {
    try {
      const kernel = this.live()
      kernel.request({ op: 'clock', ...clock(savedAt) })
      const { mirror } = this
      const assets = drawingAssets.settled([...referencedDrawingAssets(mirror).keys()])
      if (pending.length) {
        await assets
        this.settle()
        return this.saveWithAssets(this.live(), this.mirror, () => {
          kernel.request({ op: 'saveAfter', actions: pending, ...clock() })
          return kernel.save()
        })
      }
      // Edits that are made in the meantime neither wait nor get into the file.
      const { handle } = kernel.request<{ handle: number }>({ op: 'checkpoint' })
      try {
        // Long sheets are packed in parts, between which the page lives on.
        const isReady = () => {
          const request = { op: 'prepareSave', handle, milliseconds: keepingSlice() }
          return this.live().request<{ isReady: boolean }>(request).isReady
        }
        while (!isReady()) await yieldToPage()
        await assets
        return this.saveWithAssets(this.live(), mirror, () => saveCheckpoint(kernel, handle))
      } finally {
        if (this.isOpen) kernel.request({ op: 'dropCheckpoint', handle })
      }
    } catch (error) {
      throw mapXlsxKernelError(error)
    }
  }

  /** A sheet as delimited text. */
  exportDelimited(sheet: string, delimiter: string, signal?: AbortSignal): Promise<string> {
    return this.readInSteps({ op: 'exportDelimited', sheet, options: { delimiter } }, signal && { signal })
  }

  /** As `query` of the view, for what takes long to find. */
  queryInSteps<Answer>(command: WorkbookQuery, options?: ProgressOptions): Promise<Answer> {
    return this.readInSteps({ op: 'query', command }, options)
  }

  /** Reads the workbook as it is now in parts, between which the page lives on and may change it. */
  private async readInSteps<Answer>(request: OfficeKernelRequest, options?: ProgressOptions): Promise<Answer> {
    const kernel = this.live()
    const { handle } = kernel.request<{ handle: number }>({ op: 'checkpoint' })
    try {
      return await kernel.inSteps<Answer>(() => kernel.request({ op: 'readCheckpoint', handle, request }), options)
    } catch (error) {
      throw mapXlsxKernelError(error)
    } finally {
      if (this.isOpen) kernel.request({ op: 'dropCheckpoint', handle })
    }
  }

  /** Gives the kernel the pictures that drawings only name, for the time of one save. */
  private saveWithAssets(kernel: OfficeKernelInstance, workbook: WorkbookState, save: () => Uint8Array): ArrayBuffer {
    const assets: Record<string, string> = {}
    for (const id of referencedDrawingAssets(workbook).keys()) {
      const bytes = drawingAssets.held(id)
      if (bytes !== undefined) assets[id] = bytes
    }
    if (!Object.keys(assets).length) return save().buffer as ArrayBuffer
    kernel.request({ op: 'stageAssets', assets })
    try {
      return save().buffer as ArrayBuffer
    } finally {
      kernel.request({ op: 'clearAssets' })
    }
  }

  /** Puts another workbook in place of this one; the revision goes on rising. */
  replaceWorkbook(workbook: WorkbookState): WorkbookSnapshot {
    if (this.isShared) {
      throw new OfficeKernelError(
        'NotSupported',
        'Cannot replace a collaboration workbook: replacing it is not supported while co-authoring.',
        { reason: 'coauthoring', operation: 'replaceWorkbook' },
      )
    }
    this.settle()
    const revision = this.getRevision() + 1
    try {
      const opened = this.live().request<OpenedWorkbook>({ op: 'openModel', workbook, now: Date.now() })
      this.mirror = opened.model
      this.state = opened.state
    } catch (error) {
      throw mapXlsxKernelError(error)
    }
    this.revisionOffset = revision - this.state.revision
    this.snapshot = undefined
    this.trail.replaced()
    this.emit('document')
    return this.getSnapshot()
  }

  override attachCollaboration(hook: CollaborationHook): () => void {
    if (!this.isShared) throw new Error('This workbook was opened for one person')
    return super.attachCollaboration(hook)
  }

  /** Carries out a co-author's batch; a dry run tells the result and changes nothing. */
  applyCollaboration(
    batch: CollaborationBatch,
    isDryRun = false,
  ): KernelReply & { readonly result: TransactionResult } {
    const { timestamp, actorId, actorName } = batch
    const token = batchToken(batch)
    let reply: KernelReply & { readonly result: TransactionResult }
    try {
      reply = this.live().request({
        op: 'apply',
        actions: actionsOfBatch(batch),
        idToken: token,
        timestamp,
        now: timestamp,
        localNow: timestamp,
        randomSeed: seedOfToken(token),
        actor: { id: actorId ?? '', ...(actorName === undefined ? {} : { name: actorName }) },
        actorId,
        protection: true,
        patches: true,
        dryRun: isDryRun,
      })
    } catch (error) {
      throw mapXlsxKernelError(error)
    }
    if (!isDryRun) {
      this.adopt(reply)
      if (reply.changes) {
        this.trail.replaced()
        this.emit('document')
      }
    }
    const { result } = reply
    return { ...reply, result: { ...result, revision: result.revision + this.revisionOffset } }
  }

  restoreCheckpoint(handle: number): void {
    const revision = this.getRevision() + 1
    this.change({ op: 'restore', handle })
    this.revisionOffset = revision - this.state.revision
    this.snapshot = undefined
    this.trail.replaced()
    this.emit('document')
  }

  /** Tells where cells of a checkpoint stand now, if they are still there. Nothing when none have moved since. */
  followCells(handle: number): FollowCells | undefined {
    const ask = (cells: readonly SheetRange[], options?: FollowOptions) =>
      this.live().request<{ readonly cells?: readonly (SheetRange | null)[] }>({
        op: 'followCells',
        handle,
        cells,
        ...options,
      }).cells
    return ask([]) && ((range, options) => ask([range], options)?.[0] ?? undefined)
  }

  /** The selection stays. */
  override batchChanges<Result>(change: () => Result): Result {
    if (this.isHoldingBack) return change()
    const { selection } = this.state
    return super.batchChanges(() => {
      try {
        return change()
      } finally {
        const isThere = this.mirror.worksheets.some(
          ({ id, visibility }) => id === selection.sheetId && visibility === 'visible',
        )
        if (isThere && this.state.selection !== selection) this.change({ op: 'select', selection })
      }
    })
  }

  protected override afterBatch(): [WorkbookChange] {
    return [{ reason: 'document', snapshot: this.getSnapshot() }]
  }

  /** The state that a co-author who joins puts on the package in which all began. */
  exportCollaborationState(): Uint8Array {
    const kernel = this.live()
    kernel.request({ op: 'exportCollaborationState', codec: COLLABORATION_CODEC })
    return kernel.save()
  }

  /** The package; its bytes are the same for all who hold this workbook. */
  exportCollaborationXlsx(timestamp: number): ArrayBuffer {
    try {
      const kernel = this.live()
      kernel.request({ op: 'clock', ...SHARED_CLOCK, now: timestamp, localNow: timestamp })
      return this.saveWithAssets(kernel, this.mirror, () => kernel.save())
    } catch (error) {
      throw mapXlsxKernelError(error)
    }
  }

  /** Ends when all pictures of the workbook are here; fails with the first that can't be had. */
  async awaitCollaborationAssets(): Promise<void> {
    const referenced = () => [...referencedDrawingAssets(this.mirror).keys()]
    for (let wait = drawingAssets.settled(referenced()); wait; wait = drawingAssets.settled(referenced())) await wait
    const missing = referenced().find((id) => drawingAssets.held(id) === undefined)
    if (missing) throw new KernelAssetUnavailableError(missing)
  }

  /** Models that were handed out go on answering. */
  protected override closeKernel(): void {
    if (this.readers === 0) super.closeKernel()
  }

  private travel(op: 'undo' | 'redo'): WorkbookSnapshot {
    this.settle()
    const isPossible = op === 'undo' ? this.state.canUndo : this.state.canRedo
    if (isPossible && !this.isShared) {
      this.change({ op })
      this.trail[op === 'undo' ? 'undone' : 'redone']()
      this.emit('history')
    }
    return this.getSnapshot()
  }

  /** Sends a request and brings mirror and state up to date, also when it was refused. */
  private change<Answer>(request: OfficeKernelRequest): Answer & KernelReply {
    const kernel = this.live()
    const revision = this.getRevision()
    try {
      return this.adopt(kernel.request<Answer & KernelReply>({ ...request, now: Date.now(), patches: true }))
    } catch (error) {
      if (request.op !== 'state') {
        this.adopt(kernel.request<KernelReply>({ op: 'state', now: Date.now(), patches: true }))
      }
      throw mapXlsxKernelError(error, revision, this.getRevision())
    }
  }

  private adopt<Reply extends Partial<KernelReply>>(reply: Reply): Reply {
    if (reply.changes) this.mirror = this.asRead(changedWorkbook(this.mirror, reply.changes))
    if (reply.state) this.state = reply.state
    this.snapshot = undefined
    return reply
  }

  private emit(reason: WorkbookChangeReason): void {
    this.notify({ reason, snapshot: this.getSnapshot() })
  }
}

function prepareReading(
  kernel: OfficeKernelInstance,
  { locale, ...options }: Omit<ReadingOptions, 'collaboration' | 'collaborationState'>,
  isShared: boolean,
): void {
  const region = locale !== undefined && !isShared ? { locale } : {}
  if (Object.keys({ ...options, ...region }).length) {
    kernel.request({ op: 'importOptions', textAnchorAttributes: [], ...options, ...region })
  }
  kernel.request({ op: 'clock', ...(isShared ? SHARED_CLOCK : clock()) })
}

/** Straight from the kernel's memory: as a value, the bytes of a large workbook would take long. */
function saveCheckpoint(kernel: OfficeKernelInstance, handle: number): Uint8Array {
  kernel.request({ op: 'exportCheckpoint', handle })
  return kernel.save()
}

/** The record after the kernel's changes. Sheets and cells that they don't name are shared. */
export function changedWorkbook(before: WorkbookState, changes: KernelChanges): WorkbookState {
  const { set, removed, worksheetIds, worksheets = [], worksheetPatches = [] } = changes
  const next = without({ ...before, ...set }, removed)
  if (!worksheetIds) return next
  const sheets = new Map(before.worksheets.map((sheet) => [sheet.id, sheet]))
  for (const sheet of worksheets) sheets.set(sheet.id, sheet)
  for (const patch of worksheetPatches) {
    const sheet = sheets.get(patch.id)
    if (!sheet) throw new Error(`XLSX kernel reply lacks worksheet ${patch.id}`)
    const cells = patchSheetCells(sheet.cells, patch.cells)
    sheets.set(patch.id, without({ ...sheet, ...patch.set, cells }, patch.removed))
  }
  return {
    ...next,
    worksheets: worksheetIds.map((id) => {
      const sheet = sheets.get(id)
      if (!sheet) throw new Error(`XLSX kernel reply lacks worksheet ${id}`)
      return sheet
    }),
  }
}

function without<T extends object>(record: T, removed: readonly string[]): T {
  for (const name of removed) delete (record as Record<string, unknown>)[name]
  return record
}
