/*
 * Turns a list of command intents into one transaction: the kernel runs them as a held change,
 * which is then committed together with the new session state or dropped. Paragraph ids, a lone
 * undo or redo and a lone selection change leave `run` early, and the rest goes through `change`.
 * There the kernel's result may first be amended for the zones, and a plan built from both gives
 * the transaction. All steps share the mutable `EditingState`; in `change` its document and
 * history are written only after `commitHeld`. For a change of another participant, `remote` must
 * be set before `run` is called.
 */
import { isEqual } from '@/schema'
import {
  areSwitches,
  commentLifecycle,
  type DocxCommand,
  findBlock,
  rebaseReviewRanges,
  type SelectionSnapshot,
  selectionSnapshot,
  tracksChanges,
  type WordDocument,
  WordEditorError,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import { analyzeTransactionImpact } from '../collaboration/transaction-impact'
import { appendTransaction, followRemade, redoStepsBeside } from '../history/session-log'
import { DetachedReplay, maintainZones } from '../kernel/detached-replay'
import type { Execution, WordModelSession } from '../kernel/model-session'
import type {
  RecordedOutcome,
  TransactionIntent,
  TransactionOptions,
  WordEditorEventType,
  WordTransaction,
} from '../model'
import { areZoneMarks, enforceReviewPolicy } from '../review/enforce-review'
import { type EditingState, nextIdToken, requireKernel } from '../state'
import { assignParagraphIds, assignsParagraphIds } from './assign-paragraph-ids'
import { buildTransaction, ranIntents, type TransactionPlan } from './build-transaction'
import { survivingSelection } from './surviving-selection'
import { checkIntents, executionIntents, revisionGroups } from './transaction-intents'
import { checkAccess, checkUntracked, type PreparedPolicy, preparePolicy } from './transaction-policy'

export interface TransactionPorts {
  undo(options: TransactionOptions): WordTransaction
  redo(options: TransactionOptions): WordTransaction
  /** Media that commands bring or name reach the kernel before they run. Gives the function that takes them back. */
  registerMedia(commands: readonly DocxCommand[]): () => void
  /**
   * In `select` and `change` this comes after the state is written, so a listener that reads the
   * state finds the result. A dry run emits nothing there.
   */
  emit(type: WordEditorEventType, transaction?: WordTransaction): void
}

/** What another participant's transaction finds and must leave as it is. */
export interface RemoteApplication {
  /**
   * After the change this becomes the session's selection, carried over to the new document. Null
   * leaves it without one.
   */
  readonly selection: WordSelection | null
  /** It was recorded before, and now only happens again on another state of the document. */
  readonly isRecorded?: boolean
}

/** The one way by which a document changes. Each transaction runs whole, or is refused and leaves everything as it was. */
export class SemanticTransactions {
  /** Set while a transaction of another participant is applied. */
  remote: RemoteApplication | undefined

  constructor(
    private readonly state: EditingState,
    private readonly ports: TransactionPorts,
  ) {}

  /**
   * The order of checks matters: payloads are validated before other code reads them, access is
   * settled before undo and redo are handed on, and a policy is prepared only for what is left.
   */
  run(intents: readonly TransactionIntent[], options: TransactionOptions = {}): WordTransaction {
    const { state, ports } = this
    if (state.isReplaying) {
      throw new WordEditorError('InvalidState', 'Wait for accepted replay before editing.')
    }
    checkIntents(intents)
    const commands = intents.map((intent) => intent.command)
    const isRemote = this.remote !== undefined
    // One such command sends the whole list down its own path, which gets the options and
    // `isRemote`, but neither a kernel nor a prepared policy from here.
    if (commands.some(assignsParagraphIds)) {
      const transaction = assignParagraphIds(state, intents, options, isRemote)
      if (!options.dryRun) ports.emit('system', transaction)
      return transaction
    }
    checkAccess(state, commands, options, isRemote)
    const [first] = commands
    if (commands.length === 1 && first!.type === 'history.undo') return ports.undo(options)
    if (commands.length === 1 && first!.type === 'history.redo') return ports.redo(options)
    const policy = preparePolicy(state, commands, options, isRemote)
    // Alone, this command needs no kernel, so `requireKernel` isn't reached. Among other commands
    // it runs in the kernel with them.
    if (commands.length === 1 && first!.type === 'selection.set') {
      return this.select(first as DocxCommand<'selection.set'>, intents, options, policy)
    }
    const kernel = requireKernel(state, 'editing DOCX')
    return this.change(kernel, intents, options, policy)
  }

  /** Moves the selection. The document and its history don't notice. */
  private select(
    { selection }: DocxCommand<'selection.set'>,
    intents: readonly TransactionIntent[],
    options: TransactionOptions,
    policy: PreparedPolicy,
  ): WordTransaction {
    const { state } = this
    const { document, selection: before } = state
    // Resolved before the dry run returns, so a dry run meets the same errors as a real one. A
    // command without a selection clears the present one.
    const next = selection ? selectionSnapshot(document, selection) : null
    const transaction = buildTransaction({
      id: options.id ?? `word-transaction-${nextIdToken(state)}`,
      intents,
      outcomes: [],
      policy,
      options,
      baseRevision: document.revision,
      revision: document.revision,
      beforeSelection: before,
      afterSelection: next,
      affectedNodeIds: [],
    })
    if (options.dryRun) return transaction
    state.selection = next
    this.ports.emit('selection', transaction)
    return transaction
  }

  /**
   * Works out everything that may still be refused before it commits. Until `commitHeld` the
   * session keeps its old document and history, so a failure is answered by aborting the held
   * change and taking the media back.
   */
  private change(
    kernel: WordModelSession,
    intents: readonly TransactionIntent[],
    options: TransactionOptions,
    policy: PreparedPolicy,
  ): WordTransaction {
    const { state, ports } = this
    const { document: before, selection: beforeSelection, sequence } = state
    // One intent with a transaction id is enough to treat the whole list as a replay: it then
    // counts as a change even if nothing differs, and gets no new revision groups.
    const isRecorded = intents.some((intent) => intent.transactionId !== undefined)
    // Stands outside the `try`, because the `catch` needs the returned function.
    const forgetMedia = ports.registerMedia(intents.map((intent) => intent.command))
    // A remote transaction, or a recorded one that comes with its id, stays with the participant
    // its first intent names. Otherwise it belongs to this session's participant.
    const participantId =
      this.remote || (options.id !== undefined && isRecorded) ? intents[0]!.participantId : state.participantId
    try {
      const execution = this.execute(kernel, intents, options, policy)
      const { receipt } = execution
      // Only the outcomes show which commands got a mark, so this can't be asked before the kernel
      // has run them.
      if (options.refusesUnmarked && this.isTracking(policy)) checkMarks(execution, state)
      const zoned = this.keepZones(kernel, before, execution, intents)
      const document = zoned.document
      const affectedNodeIds = [...new Set([...receipt.affectedIds, ...zoned.ids])]
      const isBeside = !this.remote && beforeSelection !== null && isBesidePerson(policy, intents)
      const selected = this.remote ? this.remote.selection : isBeside ? beforeSelection : receipt.selection
      // Example: the caret is at offset 10 and an application puts five letters in at offset 0 of
      // that paragraph. Following the text, the caret goes to 15 and stays behind the same letter.
      // Otherwise offsets are only kept within the length of their paragraph.
      const followsText = isBeside || areDecisions(intents)
      const selection = survivingSelection(selected, before, document, { followsText })
      const ran = ranIntents(intents, execution.intents)
      // The counter is never lowered: with 40 here and 37 in the kernel it stays 40.
      state.sequence = Math.max(sequence, kernel.sequence)
      const id = options.id ?? `word-transaction-${nextIdToken(state)}`
      const isRestore = ran.every(({ command }) => command.type === 'document.restore')
      const hasOther = () => affectedNodeIds.some((one) => isOtherBlock(before, document, one))
      // The cheap tests come first: an identical object can't differ, and restores count without a
      // comparison. Then the affected blocks are compared, and whole documents only if those are
      // equal. `hasOther` is a function so that its work can be skipped.
      const isOther = document !== before && (isRestore || hasOther() || !isSame(before, document))
      // Remote and recorded transactions are committed even where the content comes out equal, so
      // that their revision is taken over.
      const hasChanged = this.remote !== undefined || isRecorded || isOther
      const commands = ran.map((intent) => intent.command)
      const lifecycle = commentLifecycle(before, document, commands, { transactionId: id })
      // The option alone frees nothing: the commands must also be zone marks, or the review policy
      // is enforced as usual.
      const isFree = this.remote !== undefined || (options.placesZones === true && areZoneMarks(commands))
      const policyInForce = isFree ? undefined : state.reviewPolicy
      // One outcome with `tracked` set to false makes the whole transaction untracked for the
      // review. An outcome that leaves `tracked` out, as a switch does, doesn't count.
      const untracked =
        policy.untracked || execution.intents.some((one) => one.tracked === false && !one.derivedFromParagraphInsert)
      const review =
        policyInForce && enforceReviewPolicy(policyInForce, { before, after: document, commands, untracked })
      // Without a change the transaction keeps the base revision, whatever the kernel's document
      // says, because that document is dropped below. The outcomes get the counter from before the
      // run, not the one just raised.
      const plan: TransactionPlan = {
        id,
        ...(participantId !== undefined && { participantId }),
        intents: ran,
        outcomes: execution.intents.map((one) => withSequence(one, sequence, state.siteId)),
        policy,
        options,
        baseRevision: before.revision,
        revision: hasChanged ? document.revision : before.revision,
        beforeSelection,
        afterSelection: selection,
        affectedNodeIds,
        ...(receipt.blockIds && { blockIds: receipt.blockIds }),
        commentLifecycle: lifecycle,
        ...(review && { review }),
      }
      const transaction = buildTransaction(plan)
      if (options.dryRun || !hasChanged) {
        kernel.abortHeld()
        forgetMedia()
        if (options.dryRun) {
          // The change itself makes the same ids.
          state.sequence = sequence
          // The caller gets the planned model although the kernel no longer holds the change.
          options.onPlanned?.(document)
        }
        // Commands that leave the document equal may still have moved the selection. That move is
        // kept and told as a selection event, not as a transaction.
        const hasMoved = !options.dryRun && !isSamePlace(beforeSelection, selection)
        if (hasMoved) state.selection = selection
        if (hasMoved) ports.emit('selection', transaction)
        return transaction
      }
      const isUndoable = options.undoable !== false && !this.remote && isOther
      const isSwitch = isSwitching(policy, intents)
      const guard = isUndoable ? state.writeGuard : undefined
      const impact = guard && analyzeTransactionImpact(before, transaction, document)
      // Must stand before `commitHeld`: if the guard throws here, the held change is aborted and
      // the document stays as it was.
      if (impact) guard.check(transaction, impact)
      kernel.commitHeld()
      // From here on the document holds a change that has no undo step of its own.
      if (!isUndoable) state.isHistoryScoped = true
      state.document = document
      state.selection = selection
      const entry = { before, after: document, beforeSelection, afterSelection: selection, transaction, kernelSteps: 1 }
      if (this.remote?.isRecorded) followRemade(state, intents, entry)
      else {
        // A switch is logged but not as undoable, and it leaves the redo stack alone. Flipping one
        // between an undo and its redo therefore doesn't lose the redo.
        appendTransaction(state, entry, isUndoable && !isSwitch, options)
        if (!isSwitch) {
          // What others do takes nobody's steps away.
          if (!this.remote) state.redoStack = isBeside ? redoStepsBeside(state.redoStack, entry) : []
          // The redo steps that are left were made on a document without this change.
          if (state.redoStack.length > 0) state.isHistoryScoped = true
        }
      }
      if (impact) {
        // A new map replaces the old one, so whoever holds the old one sees no change in it. The
        // entry is in place before the guard hears of the commit and can be looked up from there.
        state.unconfirmed = new Map(state.unconfirmed).set(id, { before, after: document, transaction })
        guard.committed(transaction, impact)
      }
      if (state.reviewPolicy) {
        // The ranges name places in `before`, so they are moved only after the policy was
        // enforced. Remote changes move them too, although they skip the enforcement; otherwise
        // the next check would look at shifted text.
        state.reviewPolicy = rebaseReviewRanges(before, document, state.reviewPolicy, commands)
      }
      ports.emit('transaction', transaction)
      return transaction
    } catch (error) {
      kernel.abortHeld()
      forgetMedia()
      throw error
    }
  }

  /**
   * The setting covers only what the person does under their own name. An application, or another
   * actor id in the options, isn't tracked because of it.
   */
  private isPersonal({ source, actorId, untracked }: PreparedPolicy): boolean {
    const { state } = this
    const isOwn = source === 'user' && actorId === state.actorId && !untracked
    return isOwn && state.trackChangesScope === 'user' && state.isPersonalTrackingOn
  }

  /**
   * An untracked policy wins over both the document's setting and the personal one.
   */
  private isTracking(policy: PreparedPolicy): boolean {
    return !policy.untracked && (tracksChanges(this.state.document) || this.isPersonal(policy))
  }

  /** Runs the commands in the kernel, which keeps the change pending. */
  private execute(
    kernel: WordModelSession,
    intents: readonly TransactionIntent[],
    options: TransactionOptions,
    policy: PreparedPolicy,
  ): Execution {
    const { state, remote } = this
    const { document, selection, siteId, sequence } = state
    const commands = intents.map((intent) => intent.command)
    const isRecorded = intents.some((intent) => intent.transactionId !== undefined)
    // Only new local commands get revision groups. `revisionGroups` makes random names, so a
    // replay would get other names than the first run; it relies on its recorded provenance
    // instead.
    const metadata = executionIntents(intents, {
      policy,
      isRemote: remote !== undefined,
      isDocumentTracked: document.trackChanges,
      isRequired: !remote && (policy.isTrackingLocked || state.reviewPolicy !== undefined),
      isPersonal: this.isPersonal(policy),
      ...(state.provenance && { provenance: state.provenance }),
      groups: remote || isRecorded || policy.untracked ? new Map() : revisionGroups(commands, options),
    })
    const { actorId: actor, actorName, timestamp } = policy
    // The session's initials are lent only to its own actor. Another actor without initials gets
    // none, rather than those of the wrong person.
    const initials = options.actorInitials ?? (actor === state.actorId ? state.actorInitials : undefined)
    // Because of `hold`, the kernel waits for `commitHeld` or `abortHeld`, and each way out of
    // `change` has to reach one of them.
    const members = {
      intents: metadata,
      hold: true,
      selection: selection && plainSelection(selection),
      actor,
      ...(actorName !== undefined && { actorName }),
      ...(initials !== undefined && { initials }),
      timestamp,
      date: new Date(timestamp).toISOString(),
      sequence,
      ...(siteId !== undefined && { siteId }),
      ...(options.id !== undefined && { id: options.id }),
      baseRevision: document.revision,
      ...(remote && { remote: true }),
      ...(isSwitching(policy, intents) && { isSwitch: true }),
    }
    return kernel.execute(commands, members, state.paraIdSource)
  }

  /** Zones follow the text that they cover. */
  private keepZones(
    kernel: WordModelSession,
    before: WordDocument,
    { document }: Execution,
    intents: readonly TransactionIntent[],
  ): { readonly document: WordDocument; readonly ids: readonly string[] } {
    const commands = intents.map((intent) => intent.command)
    const editsBookmarks = commands.some(({ type }) => type.startsWith('bookmark.'))
    if (!before.zones?.length && !editsBookmarks) return { document, ids: [] }
    const { model, ids } = maintainZones(kernel.session, before, document, commands)
    // The same object back means that no zone had to move, so comparing identity is enough.
    if (model === document) return { document, ids: [] }
    const plan = new DetachedReplay(kernel.session).plan(model, document, ids)
    // The correction joins the change that is still held, so the edit and its zones are committed
    // or aborted together.
    return { document: kernel.amend([{ type: 'document.restore', plan }]), ids }
  }
}

/** Whether an application writes while a person works elsewhere: the person's selection stays with its text. */
const isBesidePerson = ({ source }: PreparedPolicy, intents: readonly TransactionIntent[]): boolean =>
  source === 'ai' && intents.every(({ command }) => command.type !== 'selection.set')

/** What may come with decisions and changes no text: the record of a review, and the end of tracking. */
const BESIDE_DECISIONS: readonly DocxCommand['type'][] = ['document.property.set', 'tracking.set']

/** Changes may be decided anywhere, while one goes on writing elsewhere. */
const areDecisions = (intents: readonly TransactionIntent[]): boolean => {
  // At least one decision is required. An accept with `tracking.set` passes, since one other is
  // fewer than two intents; `tracking.set` alone fails, since one isn't fewer than one.
  const others = intents.filter(({ command: { type } }) => type !== 'revision.accept' && type !== 'revision.reject')
  return others.length < intents.length && others.every(({ command: { type } }) => BESIDE_DECISIONS.includes(type))
}

/** What an application switches can be taken back like all else that it does. */
const isSwitching = ({ source }: PreparedPolicy, intents: readonly TransactionIntent[]): boolean =>
  source !== 'ai' && areSwitches(intents.map((intent) => intent.command))

/**
 * Only an explicit false counts as unmarked, and not where the outcome derives from a paragraph
 * insertion.
 */
function checkMarks({ intents }: Execution, state: Parameters<typeof checkUntracked>[0]): void {
  if (intents.every((one) => one.tracked !== false || one.derivedFromParagraphInsert)) return
  // Nobody is asked who may not make it anyway.
  checkUntracked(state)
  const message = 'The format has no mark for this change, so it can’t be a tracked one.'
  // The flag lets a caller tell this refusal, which a person may be asked about, from the flat
  // ones of `checkUntracked`.
  throw new WordEditorError('PermissionDenied', message, { untrackedConfirmation: true })
}

/**
 * Notes where the id counter stood before the commands ran, so that a replay can start from there.
 * A recorded sequence is kept, since it tells of the first run.
 */
const withSequence = (outcome: RecordedOutcome, start: number, siteId: string | undefined): RecordedOutcome =>
  outcome.idSequence ? outcome : { ...outcome, idSequence: { start, ...(siteId !== undefined && { siteId }) } }

/** What the kernel needs to know of a selection. */
const plainSelection = ({ anchor, focus, kind, objectIds }: SelectionSnapshot): WordSelection => ({
  anchor,
  focus,
  kind,
  ...(objectIds && { objectIds }),
})

const isSamePosition = (a: WordPosition, b: WordPosition) =>
  a.blockId === b.blockId &&
  a.offset === b.offset &&
  a.breaks === b.breaks &&
  a.isBehindControl === b.isBehindControl &&
  a.isInControl === b.isInControl

const isSamePlace = (a: WordSelection | null, b: WordSelection | null) =>
  a === b || (a !== null && b !== null && isSamePosition(a.anchor, b.anchor) && isSamePosition(a.focus, b.focus))

/**
 * A difference in these keys alone counts as no change, and such a transaction is aborted. Add a
 * key only if losing its change is acceptable.
 */
const VOLATILE: ReadonlySet<string> = new Set(['revision', 'authorIdentities'])

/** Whether a named block says something else now. What isn't a block may have changed in the file alone. */
function isOtherBlock(before: WordDocument, after: WordDocument, id: string): boolean {
  const block = findBlock(after, id)
  // An id that isn't found any more counts as a change. So does a new block, which is compared
  // with undefined.
  return !block || !isEqual(findBlock(before, id), block)
}

/** Whether two documents say the same, whatever their revisions. */
function isSame(before: WordDocument, after: WordDocument): boolean {
  if (before === after) return true
  // Keys of both sides are needed: one that only the new document has would be missed if only the
  // old keys were compared.
  const keys = new Set([...Object.keys(before), ...Object.keys(after)]) as ReadonlySet<keyof WordDocument>
  return [...keys].every((key) => VOLATILE.has(key) || isEqual(before[key], after[key]))
}
