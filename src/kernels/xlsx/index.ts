/*
 * Answers the requests made of a workbook kernel: opening, reading, changing, undoing,
 * checkpointing and saving. Its state lives in the closure handed to `defineKernel`: the open
 * workbook with its checkpoints, the clock, import options, a batch in progress and bytes parked
 * for the next save. Reads go through `readable`, changes through `writable`, which refuses while
 * a batch is running. Such a batch is started by `apply`, carried on by `continueApplying` and
 * ended there or by `stopApplying`. Import options and the clock have to be set before `open`,
 * which receives nothing but bytes.
 */
import { decodeBase64 } from '@/ooxml'
import type { SheetRange, SpreadsheetAction, WorkbookSelection, WorkbookState } from '@/spreadsheet/session/model'
import { defineKernel, finish, goOn, KernelFailure, type KernelRequest, type Steps } from '@/kernels/frame'
import type { ActionContext } from './actions/context'
import type { GoesAlong } from './cell-moves'
import { Checkpoints } from './checkpoints'
import { type ApplyReply, type ApplyRequest, OpenWorkbook, STATE_CODEC } from './open-workbook'
import { type DelimitedOptions, fillFromDelimited } from './package/delimited-text'
import { checkProtection } from './protection/check-action'
import { protectedRecord, protectedWorkbook } from './protection/protected-workbook'
import { circularReferences, query } from './query'
import { type DelimitedExport, exportDelimited } from './query/delimited'
import { cellOf, sheetOf } from './query/workbook-view'
import { cellValueOf } from './records/cell-records'
import type { Clock } from './store'

/** The time that the host gives; members that it leaves out follow from the others. */
interface ClockRequest {
  /**
   * In milliseconds, as `Date.now()` gives them; `localNow` is the same moment shifted by the
   * offset of the time zone.
   */
  readonly now?: number
  readonly localNow?: number
  readonly randomSeed?: number
  /**
   * Taken up by the `clock` request, where leaving it out means false; `clockOf` passes over it.
   */
  readonly deterministicSave?: boolean
}

/** Replies may tell of changed sheets in parts. */
interface ReplyRequest extends ClockRequest {
  readonly patches?: boolean
}

interface CellRequest {
  /**
   * An id, a name or a place counted from 0: the tests reach one sheet as `sheet-1`, `Sheet1` and
   * 0.
   */
  readonly sheet: string | number
  readonly address: string
}

interface HandleRequest extends ClockRequest {
  readonly handle: number
}

interface ProtectionRequest {
  /** The open one when absent. */
  readonly workbook?: WorkbookState
  readonly action: SpreadsheetAction
  readonly index?: number
}

/** Requests that are answered for the live workbook and for checkpoints alike. */
const reads: Readonly<Record<string, (workbook: OpenWorkbook, request: never) => unknown>> = {
  query: (workbook, { command }: { command: unknown }) => query(workbook, command),
  evaluateCell(workbook, { sheet, address }: CellRequest) {
    const { row, column } = cellOf(address)
    return cellValueOf(sheetOf(workbook, sheet).cells.value(row, column))
  },
  circularReferences: (workbook) => circularReferences(workbook),
  conditionalCellVisual: (workbook, { sheet, address }: CellRequest) => ({
    visual: workbook.conditionalVisual(sheet, address),
  }),
  exportDelimited: (workbook, { sheet, options }: { sheet: string; options?: DelimitedExport }) =>
    exportDelimited(workbook, sheet, options),
  // The outcome of the check isn't handed on, so a refusal can reach the caller only as an
  // exception.
  validateProtection(workbook, { action, index = 0 }: ProtectionRequest) {
    checkProtection(protectedWorkbook(workbook.workbook, workbook.looks), action, index)
  },
}

export const createKernel = defineKernel(() => {
  let current: { readonly workbook: OpenWorkbook; readonly checkpoints: Checkpoints } | undefined
  // Gives `open` a time even when no request has brought one yet; later clocks take over what a
  // request leaves out.
  let clock: Clock = clockOf({ now: Date.now() })
  let isDeterministic = false
  let anchorAttributes: readonly string[] = []
  let name: string | undefined
  let maxCells: number | undefined
  let locale: string | undefined
  /** A batch that the caller carries on by `continueApplying`, and the workbook before it, which answers reads. */
  let batch: { readonly steps: Steps<ApplyReply>; readonly before: OpenWorkbook } | undefined
  /** Given by the next save in place of the package. */
  let exported: Uint8Array | undefined

  // Guards against requests that come before any workbook has been opened.
  const opened = () => {
    if (!current) throw new KernelFailure('Error', 'No workbook is open')
    return current
  }

  /** The workbook as it can be read: while a batch is on its way, the one before it. */
  const readable = () => batch?.before ?? opened().workbook

  /** The workbook for changes, of which there is one at a time. */
  const writable = () => {
    if (batch) throw new KernelFailure('Error', 'Another change is on its way')
    return opened().workbook
  }

  // The old batch has to go, since `readable` would otherwise still prefer the workbook from
  // before it. Checkpoints start afresh with each workbook, and get `readable` itself rather than
  // its result, so that they look up the workbook at the time of use.
  const begin = (workbook: OpenWorkbook) => {
    batch = undefined
    current = { workbook, checkpoints: new Checkpoints(readable) }
    return workbook.introduce()
  }

  // `begin` runs only after the last step, so the former workbook stays open until then, and also
  // when a step fails.
  function* beginInSteps(steps: Steps<OpenWorkbook>): Steps<unknown> {
    return begin(yield* steps)
  }

  /** Adopts the time of a request. */
  const setClock = (request: ClockRequest): Clock => {
    clock = clockOf(request, clock)
    // The open workbook keeps its own reference to the clock; without this line its formulas would
    // go on with the time of an earlier request.
    if (current) current.workbook.workbook.clock = clock
    return clock
  }

  // Asking for `writable` first means that a request refused during a batch changes neither the
  // clock nor the workbook. With deterministic saves the clock stays as the `clock` request set
  // it.
  const reply = (request: ReplyRequest, change?: (workbook: OpenWorkbook) => void) => {
    const workbook = writable()
    if (!isDeterministic) setClock(request)
    change?.(workbook)
    return workbook.reply(request.patches)
  }

  return {
    open(bytes) {
      // An empty name or locale counts as absent, but `maxCells` is compared with undefined, so
      // that a limit of 0 is still passed on.
      const options = {
        ...(name ? { name } : {}),
        ...(maxCells === undefined ? {} : { maxCells }),
        ...(locale ? { locale } : {}),
        anchorAttributes,
      }
      return beginInSteps(OpenWorkbook.openInSteps(bytes, clock, options))
    },
    save() {
      // Parked bytes are given once: they are cleared before they are returned, and the save after
      // that writes the package again.
      const state = exported
      exported = undefined
      return state ?? readable().save({ isDeterministic })
    },
    requests: {
      importOptions(request: {
        textAnchorAttributes?: readonly string[]
        sourceName?: string
        maxCells?: number
        locale?: string
      }) {
        ;({ maxCells, locale } = request)
        // Each call replaces all four options; what it leaves out goes back to its default instead
        // of keeping the former value.
        anchorAttributes = request.textAnchorAttributes ?? []
        // Drops the last extension only: `Plan.v2.xlsx` becomes `Plan.v2`. The lookbehind wants a
        // character before the dot, so `.csv` keeps its whole name.
        name = request.sourceName?.replace(/(?<=.)\.[^.]*$/, '')
      },
      clock(request: ClockRequest) {
        isDeterministic = request.deterministicSave ?? false
        setClock(request)
      },
      openModel: ({
        workbook,
        trustsResults = false,
        ...request
      }: ClockRequest & { workbook: WorkbookState; trustsResults?: boolean }) =>
        begin(OpenWorkbook.create(workbook, setClock(request), { trustsResults })),
      openDelimited({
        workbook,
        text,
        options,
        ...request
      }: ClockRequest & { workbook: WorkbookState; text: string; options?: DelimitedOptions }) {
        const making = { fill: (context: ActionContext) => fillFromDelimited(context, text, options) }
        // The clock is set at once, while the text is read in the steps that follow and the former
        // workbook stays open until they end.
        return beginInSteps(OpenWorkbook.createInSteps(workbook, setClock(request), making))
      },

      restoreCollaborationState({
        root,
        bytes,
        codec,
      }: {
        root: readonly number[]
        bytes: readonly number[]
        codec: string
      }) {
        // A wrong codec is refused before anything is opened, which leaves the current workbook
        // alone.
        checkCodec(codec)
        const workbook = OpenWorkbook.open(Uint8Array.from(root), clock, { anchorAttributes })
        // The state is laid over the root package before `begin`, so a state that can't be
        // restored doesn't replace the open workbook.
        workbook.restoreState(Uint8Array.from(bytes))
        return begin(workbook)
      },
      exportCollaborationState({ codec }: { codec: string }) {
        checkCodec(codec)
        // The reply tells only the length; the bytes themselves are fetched by the next `save`.
        exported = writable().exportState()
        return { byteLength: exported.length }
      },

      state: (request: ReplyRequest) => reply(request),
      select({ selection, ...request }: ReplyRequest & { selection: WorkbookSelection }) {
        if (!batch) return reply(request, (workbook) => workbook.select(selection))
        // During a batch the selection goes to the workbook that is being changed, not to the one
        // that answers reads. It therefore still holds once the batch is done.
        opened().workbook.select(selection)
        return { state: opened().workbook.state }
      },
      apply({ isInSteps: inSteps = false, ...request }: ApplyRequest & ClockRequest & { isInSteps?: boolean }) {
        const workbook = writable()
        setClock(request)
        if (!inSteps) return workbook.apply(request)
        // The fork has to exist before the first step runs, since reads are answered from it while
        // the steps alter the live workbook. `apply` answers nothing here.
        const before = workbook.fork(workbook.checkpoint())
        batch = { before, steps: workbook.applyInSteps(request) }
        return undefined
      },
      /** Goes on for some milliseconds; the answer to `apply` comes with the last step. */
      continueApplying({ milliseconds }: { milliseconds: number }) {
        if (!batch) throw new KernelFailure('Error', 'No change is on its way')
        try {
          const step = goOn(batch.steps, milliseconds)
          // A step may yield something other than a number; the empty object then says that there
          // is more to do, without telling how far it is.
          if (!step.done) return typeof step.value === 'number' ? { progress: step.value } : {}
          batch = undefined
          return { applied: step.value }
        } catch (error) {
          // A failed batch must not stay, or reads would keep to the fork and `writable` would
          // refuse all later changes.
          batch = undefined
          throw error
        }
      },
      /** Gives a batch up: the workbook is as it was. */
      stopApplying() {
        // `return` ends the generator where it stands and runs its `finally` blocks. Without a
        // batch nothing happens.
        batch?.steps.return(undefined as never)
        batch = undefined
      },
      analyse({
        actions,
        milliseconds,
        ...request
      }: ClockRequest & { actions: readonly unknown[]; milliseconds?: number }) {
        const workbook = writable()
        setClock(request)
        return workbook.analyse(actions, milliseconds)
      },
      /** Of the workbook as it is now, or as it was at a checkpoint. */
      prepareSave({ handle, milliseconds }: { handle?: number; milliseconds?: number }) {
        // Compared with undefined rather than tested for truth, so that 0 counts as a handle.
        const content = handle === undefined ? undefined : opened().checkpoints.get(handle).content
        return { isReady: readable().prepareSave(milliseconds, content) }
      },
      /** The next save gives the package as if the actions had been carried out. */
      saveAfter({ actions, ...request }: ClockRequest & { actions: readonly unknown[] }) {
        setClock(request)
        exported = writable().saveAfter(actions, { isDeterministic })
      },
      undo: (request: ReplyRequest) => reply(request, (workbook) => workbook.undo()),
      redo: (request: ReplyRequest) => reply(request, (workbook) => workbook.redo()),
      recalculate(request: ClockRequest) {
        const workbook = writable()
        setClock(request)
        workbook.calculate()
      },

      checkpoint: () => ({ handle: opened().checkpoints.take() }),
      readCheckpoint({ handle, request }: { handle: number; request: KernelRequest }) {
        const { checkpoints } = opened()
        // Actions on a checkpoint are only tried. `state` has no entry in `reads` and is answered
        // apart; other requests have to be among the reads, so a checkpoint can't be undone or
        // restored from here.
        if (request.op === 'apply') return checkpoints.tryActions(handle, request as unknown as ApplyRequest)
        const workbook = checkpoints.view(handle)
        return request.op === 'state' ? { state: workbook.state } : readFrom(workbook, request)
      },
      saveCheckpoint({ handle }: HandleRequest) {
        const { content } = opened().checkpoints.get(handle)
        return { bytes: Array.from(readable().save({ isDeterministic }, content)) }
      },
      /** The next save gives the package of a checkpoint. */
      exportCheckpoint({ handle }: HandleRequest) {
        // The package is written now, so changes made before the next `save` don't show in it.
        exported = readable().save({ isDeterministic }, opened().checkpoints.get(handle).content)
      },
      /** Where cells of a checkpoint stand now, null for those that are gone; nothing when none have moved since. */
      followCells({ handle, cells, isSorted }: HandleRequest & { cells: readonly SheetRange[]; isSorted?: GoesAlong }) {
        const checkpoint = opened().checkpoints.get(handle)
        const workbook = readable()
        if (!workbook.hasMovedSince(checkpoint)) return {}
        return { cells: cells.map((one) => workbook.follow(checkpoint, one, isSorted) ?? null) }
      },
      dropCheckpoint: ({ handle }: HandleRequest) => opened().checkpoints.drop(handle),
      restore: ({ handle, ...request }: HandleRequest & ReplyRequest) =>
        reply(request, (workbook) => workbook.restore(opened().checkpoints.get(handle))),

      stageAssets({ assets }: { assets: Readonly<Record<string, string>> }) {
        const staged = opened().workbook.assets
        for (const [id, content] of Object.entries(assets)) {
          staged.set(id, decodeBase64(content))
        }
      },
      clearAssets: () => opened().workbook.assets.clear(),

      export({ format }: { format: string }) {
        if (format !== 'csv' && format !== 'tsv') {
          throw new KernelFailure('NotSupported', `Workbooks can't be exported as "${format}".`)
        }
        const workbook = readable()
        const delimiter = format === 'csv' ? ',' : '\t'
        // The export comes in steps; `finish` runs them to the end in one go.
        const text = finish(exportDelimited(workbook, workbook.record().activeSheetId, { delimiter }))
        // The byte order mark, EF BB BF in UTF-8, tells programs that open the file how its text
        // is encoded. `exportDelimited` as a request gives the text without it.
        return { bytes: Array.from(new TextEncoder().encode(`\ufeff${text}`)) }
      },
      ...Object.fromEntries(
        Object.keys(reads).map((op) => [op, (request: KernelRequest) => readFrom(readable(), request)]),
      ),
      // Has to stand after the spread entries to replace the one of the same name from `reads`.
      // With a workbook in the request none needs to be open.
      validateProtection(request: ProtectionRequest) {
        const { workbook, action, index = 0 } = request
        if (workbook) checkProtection(protectedRecord(workbook), action, index)
        else readFrom(readable(), { ...request, op: 'validateProtection' })
      },
    },
  }
})

function checkCodec(codec: string): void {
  if (codec !== STATE_CODEC) throw new KernelFailure('NotSupported', `Unknown co-authoring state: ${codec}`)
}

function readFrom(workbook: OpenWorkbook, request: KernelRequest): unknown {
  // Looks at own members only, so that an inherited name such as `toString` is refused as unknown.
  const read = Object.hasOwn(reads, request.op) ? reads[request.op] : undefined
  if (!read) throw new KernelFailure('NotSupported', `Unknown kernel request: ${request.op}.`)
  return read(workbook, request as never)
}

/** Without a local time the time zone of the host, or of the clock before, holds. */
function clockOf({ now, localNow, randomSeed }: ClockRequest, before?: Clock): Clock {
  const time = now ?? before?.now ?? 0
  // `getTimezoneOffset` counts minutes west of UTC, hence the minus: two hours east give -120 and
  // a shift of 7,200,000 ms. After a clock with now 1000 and localNow 4000, a request with now
  // 5000 gets localNow 8000.
  const shift = before ? before.localNow - before.now : -new Date(time).getTimezoneOffset() * 60_000
  return { now: time, localNow: localNow ?? time + shift, randomSeed: randomSeed ?? before?.randomSeed ?? time }
}

export * from './conversion'
