import { computed, shallowRef, type ComputedRef, type ShallowRef } from 'vue'
import type { DownloadProgress } from '@/core/host'
import { isEqual } from '@/schema'
import { holdKeys } from '@/ui/base'
import { asError, type OpenDocument, useOpenDocument } from '@/ui/document'
import {
  type ApplyOptions,
  type ChartSheet,
  type FollowCells,
  createDefaultWorkbookState,
  openWorkbookSource,
  parseRangeAddress,
  type OpenWorkbookOptions,
  type ProgressOptions,
  revisionConflictOf,
  type SpreadsheetAction,
  type TransactionResult,
  type WorkbookSelection,
  type WorkbookSnapshot,
  type WorkbookSource,
  type WorkbookState,
  type WorksheetState,
  XlsxKernelSession,
} from '../session'

/** A text is the address of a file. */
export type OpenableWorkbook = WorkbookSource | string

/** The workbook that the editor shows, and the only way in which it is changed. */
export interface WorkbookBinding extends Omit<OpenDocument<OpenableWorkbook>, 'attempt'> {
  /** Nothing until the first workbook is open. */
  readonly session: Readonly<ShallowRef<XlsxKernelSession | undefined>>
  /** An empty workbook until the first one is open. */
  readonly snapshot: Readonly<ShallowRef<WorkbookSnapshot>>
  readonly sheet: ComputedRef<WorksheetState>
  /** Shows the active sheet at least so long and wide, so that it fills the window. */
  fillWindow(counts: SheetExtent): void
  readonly visibleSheets: ComputedRef<readonly WorksheetState[]>
  /** Shown in place of the active sheet's cells. */
  readonly chartSheet: ShallowRef<ChartSheet | undefined>
  /** One undo step, or more of the last one. Nothing when it was refused: the reason is then in `message`. */
  apply(actions: readonly SpreadsheetAction[], options?: StepOptions): TransactionResult | undefined
  /**
   * As `apply`, in steps where it takes long: the page then lives on, `work` tells how far it is, and people can stop it.
   * What is quick is done when the call returns. `message` says why a part had to stay as it was. `select` selects what
   * was made; what people have selected meanwhile stays instead.
   */
  run(actions: ActionsInSteps, select?: () => void): Promise<TransactionResult | undefined>
  /** A change that takes long. */
  readonly work: Readonly<ShallowRef<LongWork | undefined>>
  /** As `run`; answers why the workbook refused, or an empty text. Nothing to do, or no more wish to, is no refusal. */
  attemptInSteps(actions: ActionsInSteps): Promise<string>
  /** As `apply`; answers why the workbook refused, or an empty text. Nothing to do is no refusal. */
  attempt(actions: readonly SpreadsheetAction[]): string
  /** What a failure of the workbook says to the person. */
  describe(error: unknown): string
  /** As `apply`, for callers that show the reason themselves. */
  applyOrThrow(actions: readonly SpreadsheetAction[]): TransactionResult | undefined
  select(selection: WorkbookSelection): void
  undo(): void
  redo(): void
  recalculate(): void
  /** To be told whenever cells have moved; `isOwn` when this person's command has moved them. Gives the function that ends it. */
  onCellsMoved(listener: CellsMovedListener): () => void
  /** To be told after every change, once cells have moved; with the workbook before it, and whether this person made it. */
  onChange(listener: ChangeListener): void
  /** Answers a test that stays true while this is the same workbook, unchanged and open for changes. */
  captureOperation(): () => boolean
}

/**
 * Makes actions where that takes long, too. It is called again when the workbook changed meanwhile, which may have been
 * what they are about.
 */
export type MakeActions = (options: Required<ProgressOptions>) => Promise<readonly SpreadsheetAction[]>

export type StepOptions = Pick<ApplyOptions, 'continuesStep'>

export type ActionsInSteps = readonly SpreadsheetAction[] | MakeActions

/** The workbook as it was before a change, for whoever still needs to know what stood where. */
export interface EarlierCells {
  /** From then to now. */
  follow(): FollowCells
  /** To be called when nobody asks any more. */
  drop(): void
}

/**
 * `followSelection` also knows cells that this person had deleted and that have come back. `keep` has to be called at once, and
 * keeps the workbook as it was before.
 */
export type CellsMovedListener = (
  follow: FollowCells,
  isOwn: boolean,
  followSelection: FollowCells,
  keep: () => EarlierCells,
) => void
export type ChangeListener = (before: WorkbookState, isOwn: boolean) => void

export interface LongWork {
  /** From 0 to 1. */
  readonly progress: number
  /** Takes back what is done so far. */
  stop(): void
}

/** People needn't hear of work that is done sooner. */
const LONG_MILLISECONDS = 400

/** Large sheets on slow machines take their time. */
const LONGEST_WORK = 600_000

/** Actions are made so many times at most while others go on changing the workbook. */
const MOST_TRIES = 3

export interface WorkbookBindingOptions {
  readonly isReadOnly: () => boolean
  readonly actor: () => { readonly id: string; readonly name?: string } | undefined
  readonly openOptions: () => Pick<OpenWorkbookOptions, 'kernelModuleUrl' | 'textAnchorAttributes'>
  /** Of a shared workbook, for the first one that is opened. */
  readonly collaborationState: () => Uint8Array | undefined
  readonly describeConflict: () => string
  /** What a refused change says to the person. */
  readonly describeFailure: (reason: unknown) => string
  readonly onLoaded: (workbook: WorkbookState) => void
  readonly onChange: (workbook: WorkbookState) => void
  readonly onSelection: (selection: WorkbookSelection) => void
  readonly onError: (error: Error) => void
  readonly onProgress: (progress: DownloadProgress) => void
  /** What is shown where no file is given. */
  readonly createWorkbook: () => WorkbookState
}

const emptySnapshot = (): WorkbookSnapshot => ({
  revision: 0,
  workbook: createDefaultWorkbookState('workbook'),
  selection: { sheetId: 'sheet-1', range: 'A1' },
  history: { canUndo: false, canRedo: false },
})

/** The innermost reason, which says most to people. */
export function reasonOf(error: unknown): unknown {
  const seen = new Set<unknown>()
  let reason = error
  while (reason instanceof Error && reason.cause instanceof Error && !seen.has(reason.cause)) {
    seen.add(reason)
    if (reason.cause.name === 'OfficeKernelError') break
    reason = reason.cause
  }
  return reason
}

export type SheetExtent = Pick<WorksheetState, 'rowCount' | 'columnCount'>

/** More rows and columns no sheet can have. */
export const WHOLE_SHEET: SheetExtent = { rowCount: 1_048_576, columnCount: 16_384 }

/**
 * The sheet, long and wide enough that one can go on from the active cell, and at least as `least` says. `before` is
 * answered again where it is right.
 */
export function withRoomFor(
  sheet: WorksheetState,
  { sheetId, range, activeCell }: WorkbookSelection,
  before?: WorksheetState,
  least: SheetExtent = sheet,
): WorksheetState {
  const { row, column } = parseRangeAddress(activeCell ?? range).start
  const isLongEnough = row + 1 < sheet.rowCount && least.rowCount <= sheet.rowCount
  const isWideEnough = column + 1 < sheet.columnCount && least.columnCount <= sheet.columnCount
  if (sheet.id !== sheetId || (isLongEnough && isWideEnough)) return sheet
  const grown = (count: number, index: number, room: number, step: number, most: number) =>
    index + 1 < count ? count : Math.max(count, Math.min(most, Math.ceil((index + room) / step) * step))
  const rowCount = Math.max(
    grown(sheet.rowCount, row, 21, 50, WHOLE_SHEET.rowCount),
    Math.min(least.rowCount, WHOLE_SHEET.rowCount),
  )
  const columnCount = Math.max(
    grown(sheet.columnCount, column, 3, 13, WHOLE_SHEET.columnCount),
    Math.min(least.columnCount, WHOLE_SHEET.columnCount),
  )
  const wider = { ...sheet, rowCount, columnCount }
  const isSame =
    before && Object.entries(wider).every(([name, value]) => before[name as keyof WorksheetState] === value)
  return isSame ? before : wider
}

/** Tells of every change that moved cells, and whether it came by undoing or redoing. Answers the function that ends it. */
export function followMovedCells(
  session: XlsxKernelSession,
  tell: CellsMovedListener,
  isOwn = () => false,
): () => void {
  let last = session.checkpoint()
  /** The state before this person deleted the selected cells. Others may have written there, and have them come back. */
  let deletion: { readonly before: number; readonly selection: WorkbookSelection } | undefined
  const forget = () => {
    if (deletion) session.dropCheckpoint(deletion.before)
    deletion = undefined
  }
  const stopListening = session.subscribe(
    ({ reason }) => {
      if (reason === 'calculation') return
      const before = last
      last = session.checkpoint()
      const follow = session.followCells(before)
      if (!follow) return session.dropCheckpoint(before)
      const { selection } = session.getSnapshot()
      if (deletion && !isEqual(deletion.selection, selection)) forget()
      const fromDeletion = deletion && (session.followCells(deletion.before) ?? ((cells) => cells))
      const isBack = !isOwn() && fromDeletion?.(selection) !== undefined
      let keepers = 0
      tell(follow, reason === 'history', isBack ? fromDeletion! : follow, () => {
        keepers++
        return {
          follow: () => session.followCells(before) ?? ((cells) => cells),
          drop() {
            if (--keepers === 0) session.dropCheckpoint(before)
          },
        }
      })
      if (isBack || isOwn()) forget()
      if (isOwn() && !follow(selection)) deletion = { before, selection }
      else if (keepers === 0) session.dropCheckpoint(before)
    },
    { includeSelection: false },
  )
  return () => {
    stopListening()
    forget()
    session.dropCheckpoint(last)
  }
}

export function useWorkbookBinding(options: WorkbookBindingOptions): WorkbookBinding {
  const session = shallowRef<XlsxKernelSession>()
  const snapshot = shallowRef(emptySnapshot())
  const chartSheet = shallowRef<ChartSheet>()
  const work = shallowRef<LongWork>()
  let unsubscribe: (() => void) | undefined
  const movedListeners = new Set<CellsMovedListener>()
  const changeListeners: ChangeListener[] = []
  /** Commands of this person that are being carried out. */
  let commands = 0
  /** What was selected last, and which workbook people saw then. */
  let lastSelected: { readonly revision: number } | undefined

  const filling = shallowRef<SheetExtent & { readonly sheetId: string }>()
  const sheet = computed<WorksheetState>((before) => {
    const { workbook, selection } = snapshot.value
    const selected = workbook.worksheets.find(({ id }) => id === selection.sheetId) ?? workbook.worksheets[0]!
    const least = filling.value?.sheetId === selected.id ? filling.value : undefined
    return withRoomFor(selected, selection, before, least)
  })
  const visibleSheets = computed(() =>
    snapshot.value.workbook.worksheets.filter(({ visibility }) => visibility === 'visible'),
  )

  function bind(next: XlsxKernelSession) {
    unsubscribe?.()
    if (session.value !== next) session.value?.dispose()
    session.value = next
    snapshot.value = next.getSnapshot()
    chartSheet.value = snapshot.value.workbook.chartSheets?.find(({ isActive }) => isActive)
    let { workbook: before } = snapshot.value
    const stopListening = next.subscribe(({ reason, snapshot: changed }) => {
      // The selection follows moved cells before others hear of the change.
      if (reason !== 'selection') before = snapshot.value.workbook
      snapshot.value = changed
      chartSheet.value = undefined
      if (reason === 'selection') options.onSelection(changed.selection)
      else options.onChange(changed.workbook)
    })
    const isOwn = () => commands > 0
    const stopFollowing = followMovedCells(
      next,
      (follow, isTravel, followSelection, keep) => {
        // Undoing brings its own selection back.
        for (const listener of movedListeners) listener(follow, isOwn() || isTravel, followSelection, keep)
      },
      isOwn,
    )
    const stopTelling = next.subscribe(
      ({ reason }) => {
        const isOthers = commands === 0 && reason === 'document'
        for (const listener of changeListeners) listener(before, !isOthers)
      },
      { includeSelection: false },
    )
    unsubscribe = () => {
      stopListening()
      stopFollowing()
      stopTelling()
    }
  }

  const { attempt: _, ...opening } = useOpenDocument<
    OpenableWorkbook,
    { session: XlsxKernelSession; isGiven: boolean }
  >({
    ...options,
    isOpen: () => session.value !== undefined,
    async load(source = options.createWorkbook(), { signal }) {
      const state = session.value ? undefined : options.collaborationState()
      const opened = await openWorkbookSource(source, {
        ...options.openOptions(),
        ...(state && { collaboration: true, collaborationState: state }),
        signal,
      })
      return { session: opened, isGiven: opened === source }
    },
    discard: (opened) => opened.isGiven || opened.session.dispose(),
    close() {
      unsubscribe?.()
      session.value?.dispose()
      session.value = undefined
    },
    show: (opened) => bind(opened.session),
    onLoaded: () => options.onLoaded(snapshot.value.workbook),
  })
  const { isEditable, message } = opening

  function applyOrThrow(actions: readonly SpreadsheetAction[], step?: StepOptions): TransactionResult | undefined {
    if (!isEditable.value || !actions.length) return undefined
    const actor = options.actor()
    commands++
    try {
      const result = session.value!.apply(
        { actions, ...(actor ? { actor } : {}) },
        { ...step, baseRevision: snapshot.value.revision },
      )
      message.value = ''
      return result
    } finally {
      commands--
    }
  }

  const describe = (error: unknown) =>
    revisionConflictOf(error) ? options.describeConflict() : options.describeFailure(reasonOf(error))

  function apply(actions: readonly SpreadsheetAction[], step?: StepOptions): TransactionResult | undefined {
    try {
      return applyOrThrow(actions, step)
    } catch (error) {
      // The same may have to be said again.
      message.value = ''
      message.value = describe(error)
      options.onError(asError(error))
      return undefined
    }
  }

  async function run(given: ActionsInSteps, select?: () => void): Promise<TransactionResult | undefined> {
    if (!isEditable.value) return undefined
    const selectedBefore = lastSelected
    const { revision } = snapshot.value
    const stopped = new AbortController()
    const begun = performance.now()
    let giveKeys: ((isDone: boolean) => void) | undefined
    const watching = {
      signal: stopped.signal,
      onProgress(progress: number) {
        // What is typed meanwhile is meant for the sheet after the change.
        giveKeys ??= holdKeys(LONGEST_WORK, () => stopped.abort())
        if (performance.now() - begun < LONG_MILLISECONDS) return
        work.value = { progress, stop: () => stopped.abort() }
      },
    }
    message.value = ''
    try {
      const actions = typeof given === 'function' ? await make(given, watching) : given
      const done = actions.length ? await applyInSteps(actions, watching) : undefined
      const skipped = done?.effects.find(({ result }) => result?.skipped)
      if (skipped) message.value = describe(new Error(String(skipped.result!.skipped)))
      // Somebody went on before this was done; what they type next belongs there.
      const isLeft = lastSelected !== selectedBefore && lastSelected?.revision === revision
      if (done && !isLeft) select?.()
      return done
    } catch (error) {
      if (stopped.signal.aborted) return undefined
      message.value = describe(error)
      options.onError(asError(error))
      return undefined
    } finally {
      work.value = undefined
      giveKeys?.(!stopped.signal.aborted)
    }
  }

  async function make(actionsOf: MakeActions, watching: Required<ProgressOptions>) {
    const { value: bound } = session
    for (let tries = 1; ; tries++) {
      const { revision } = snapshot.value
      const actions = await actionsOf(watching)
      if (session.value !== bound || !isEditable.value) return []
      if (revision === snapshot.value.revision || tries === MOST_TRIES) return actions
    }
  }

  async function applyInSteps(actions: readonly SpreadsheetAction[], watching: Required<ProgressOptions>) {
    const actor = options.actor()
    commands++
    try {
      const transaction = { actions, ...(actor ? { actor } : {}) }
      return await session.value!.applyInSteps(transaction, { ...watching, baseRevision: snapshot.value.revision })
    } finally {
      commands--
    }
  }

  return {
    ...opening,
    session,
    snapshot,
    sheet,
    fillWindow: (counts) => void (filling.value = { ...counts, sheetId: sheet.value.id }),
    visibleSheets,
    chartSheet,
    applyOrThrow,
    apply,
    describe,
    run,
    work,
    async attemptInSteps(actions) {
      message.value = ''
      return (await run(actions)) ? '' : message.value
    },
    attempt(actions) {
      message.value = ''
      return actions.length && !apply(actions) ? message.value : ''
    },
    select(selection) {
      lastSelected = { revision: snapshot.value.revision }
      session.value?.select(selection)
    },
    undo: () => void (isEditable.value && session.value!.undo()),
    redo: () => void (isEditable.value && session.value!.redo()),
    recalculate: () => void session.value?.recalculate(),
    onCellsMoved(listener) {
      movedListeners.add(listener)
      return () => void movedListeners.delete(listener)
    },
    onChange: (listener) => void changeListeners.push(listener),
    captureOperation() {
      const { value: bound } = session
      const revision = bound?.getRevision()
      const signal = opening.signal()
      return () =>
        isEditable.value &&
        session.value === bound &&
        bound?.getRevision() === revision &&
        opening.signal() === signal &&
        !signal?.aborted
    },
  }
}
