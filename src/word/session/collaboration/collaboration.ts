import { isEqual } from '@/schema'
import {
  type ParaIdSource,
  paraIdOfBlockId,
  paragraphsOf,
  resolveWriteCapabilities,
  selectionSnapshot,
  throwIfAborted,
  type WordDocument,
  WordEditorError,
  type WordPosition,
} from '@/word/model'
import type { PendingEvent } from '../events'
import { forgetTransactions, revertTransactions } from '../history/revert-transactions'
import { markSaved } from '../history/session-log'
import { planStep } from '../history/word-history'
import { CompactWordSession } from '../kernel/compact-session'
import { compileCompactWordKernel } from '../kernel/kernel-module'
import { changedBlockIds, WordModelSession } from '../kernel/model-session'
import type { LoadedPackage } from '../load-package'
import {
  type MediaAssetSource,
  type MediaLibrary,
  normalizeInsertedMedia,
  type WordMediaReference,
} from '../media/media-library'
import type { WordEditorEventType, WordTransaction } from '../model'
import { type EditingState, requireKernel } from '../state'
import type { SemanticTransactions } from '../transactions/semantic-transactions'
import { survivingSelection } from '../transactions/surviving-selection'
import { preparePolicy } from '../transactions/transaction-policy'
import { type Acknowledgement, confirmTransactions } from './confirmation'
import { InsertionPayloads } from './insertion-payload'
import type { ReadyTransaction } from './edit-lease-gate'
import { applyRemoteTransaction, assertDispatchIntent, type RemoteTransaction } from './remote-transactions'
import { analyzeTransactionImpact } from './transaction-impact'
import type { UnconfirmedTransaction, WriteGuard } from './write-guard'

/** A state that participants start from: what the kernel exports, with whatever the service adds. */
export interface CollaborationBase {
  readonly state: Uint8Array
  readonly documentName?: string
}

export interface LoadBaseOptions {
  readonly signal?: AbortSignal
  readonly maxFileSizeBytes?: number
}

export interface CollaborationPorts {
  readonly transactions: SemanticTransactions
  readonly media: MediaLibrary
  adopt(loaded: LoadedPackage, options: { readonly documentName?: string; readonly restoreAsDraft: boolean }): void
  emit(type: WordEditorEventType, transaction?: WordTransaction): void
  holdEvents(run: () => void): readonly PendingEvent[]
}

const LARGEST_BASE = 200 * 2 ** 20

/** What an editor does for a document that several people work on. The co-authoring client drives it. */
export class WordCollaboration {
  readonly payloads = new InsertionPayloads()

  constructor(
    private readonly state: EditingState,
    private readonly ports: CollaborationPorts,
  ) {}

  /** Names the site in the ids of everything new. */
  setSiteId(siteId: string | undefined): void {
    this.state.siteId = siteId
  }

  setParticipantId(participantId: string | undefined): void {
    this.state.participantId = participantId
  }

  /** Where new paragraphs get the ids from that nobody else gives. */
  setParaIdSource(source: ParaIdSource | undefined): void {
    this.state.paraIdSource = source
    this.reserveParaIds()
  }

  /** A service that grants identifiers doesn't know which of them the document has. */
  private reserveParaIds(): void {
    const { document, paraIdSource } = this.state
    paraIdSource?.reserve(paragraphsOf(document).flatMap(({ id }) => paraIdOfBlockId(id) ?? []))
  }

  /** Where shared media are found, while the session has a place for them. */
  setMediaAssetSource(source: MediaAssetSource | undefined): void {
    this.ports.media.source = source
  }

  /** Asked before every local change, and told of each that was made. */
  setWriteGuard(guard: WriteGuard | undefined): void {
    this.state.writeGuard = guard
  }

  /** Whether others edit the document too. */
  get isShared(): boolean {
    return this.state.writeGuard !== undefined
  }

  /** Whether the undo history no longer matches what the service has recorded. */
  get isHistoryUnreconciled(): boolean {
    return this.state.isHistoryUnreconciled
  }

  /** Others have stored the document as it is: nothing of it is unsaved. */
  noteStored(): void {
    markSaved(this.state)
    this.ports.emit('saved')
  }

  /** Fetches the documents that a transaction inserts by reference. Await it before the transaction is applied. */
  prepareDocumentAssets({ intents }: Pick<RemoteTransaction, 'intents'>): Promise<void> {
    return this.payloads.prepare(intents, this.ports.media.source)
  }

  applyRemoteTransaction(remote: RemoteTransaction): WordTransaction {
    const intents = this.payloads.hydrate(remote.intents)
    return applyRemoteTransaction(this.state, this.ports.transactions, { ...remote, intents })
  }

  /** Applies a change of this editor once more, on another state of the document. */
  reapplyTransaction(own: RemoteTransaction): WordTransaction {
    const intents = this.payloads.hydrate(own.intents)
    return applyRemoteTransaction(this.state, this.ports.transactions, { ...own, intents }, { isRecorded: true })
  }

  /**
   * A step back or forward that led from one document to another, as it is to be made now that others have written beside
   * it; nothing where they have changed the same.
   */
  stepNow(step: RemoteTransaction, from: WordDocument, to: WordDocument): RemoteTransaction | undefined {
    const { state } = this
    const kernel = requireKernel(state, 'stepping through the history')
    try {
      const plan = planStep(state, kernel, { to, from, current: state.document })
      const command = this.ports.media.attachTo({ type: 'document.restore', plan })
      const [intent] = step.intents
      if (isEqual(intent!.command, command)) return step
      return { ...step, intents: [{ ...intent, ...resolveWriteCapabilities(command) }] }
    } catch (error) {
      if (!(error instanceof WordEditorError)) throw error
      return undefined
    }
  }

  /** The blocks of the body that another participant's change would touch. */
  blocksTouchedBy(remote: RemoteTransaction): readonly string[] {
    const { state } = this
    let after = state.document
    const onPlanned = (document: WordDocument) => void (after = document)
    const transaction = applyRemoteTransaction(state, this.ports.transactions, remote, { onPlanned })
    const { blockIds, createdBlockIds } = analyzeTransactionImpact(state.document, transaction, after)
    return [...blockIds, ...createdBlockIds]
  }

  /** The document before and after a local change that the service hasn't confirmed. */
  statesAround(transactionId: string): Pick<UnconfirmedTransaction, 'before' | 'after'> | undefined {
    return this.state.unconfirmed.get(transactionId)
  }

  /** What others need to make the same change. Media that they may lack come along. */
  portableTransaction(transaction: ReadyTransaction['transaction']): RemoteTransaction {
    const { id, participantId, intents, replicatedIntents = intents, actorName, timestamp } = transaction
    const actorId = transaction.actorId ?? intents[0]?.actorId
    const { actorId: ownId, actorInitials } = this.state
    return {
      id,
      ...(participantId !== undefined && { participantId }),
      ...(actorId !== undefined && { actorId }),
      ...(actorName !== undefined && { actorName }),
      ...(actorId === ownId && actorInitials !== undefined && { actorInitials }),
      timestamp,
      intents: replicatedIntents.map((intent) => {
        const command = this.ports.media.attachTo(intent.command)
        return command === intent.command ? intent : { ...intent, command }
      }),
    }
  }

  /** Names the document as it stands. Give the name back by `dropCheckpoint`. */
  checkpoint(): number {
    const { session } = requireKernel(this.state, 'sharing a document')
    return session.request<'checkpoint'>({ op: 'checkpoint' }).handle
  }

  /** Returns to a state without a step of its own. Steps back go on from what the document holds then. */
  restoreCheckpoint(handle: number): void {
    const { state } = this
    const kernel = requireKernel(state, 'sharing a document')
    kernel.session.request<'restoreCheckpoint'>({ op: 'restoreCheckpoint', handle })
    state.isHistoryScoped = true
    state.document = kernel.document
  }

  dropCheckpoint(handle: number): void {
    const { kernel } = this.state
    if (kernel?.active) kernel.session.request<'dropCheckpoint'>({ op: 'dropCheckpoint', handle })
  }

  /**
   * Listeners hear of everything that the function does as one change, and the selection stays where it can. `placeNow`
   * tells where a place is afterwards, if that is known better than from the texts.
   */
  batchChanges(
    change: () => void,
    placeNow: (place: WordPosition) => WordPosition | undefined = () => undefined,
  ): void {
    const { state, ports } = this
    const { document: before, selection } = state
    const held = ports.holdEvents(change)
    if (state.document === before) return
    const [anchor, focus] = [selection?.anchor, selection?.focus].map((place) => place && placeNow(place))
    state.selection =
      selection && anchor && focus && selection.kind !== 'table'
        ? selectionSnapshot(state.document, { ...selection, anchor, focus })
        : survivingSelection(selection, before, state.document, { followsText: true })
    const [first, ...more] = held
    // Nothing else has moved: a plain change of somebody else.
    if (first?.type === 'transaction' && more.length === 0 && first.transaction?.baseRevision === before.revision) {
      return ports.emit('transaction', first.transaction)
    }
    const affected = held.flatMap(({ transaction }) => transaction?.affectedNodeIds ?? [])
    const affectedNodeIds = [...new Set([...affected, ...changedBlockIds(before, state.document)])]
    const last = held.findLast(({ transaction }) => transaction)?.transaction
    ports.emit('history', last && { ...last, baseRevision: before.revision, affectedNodeIds })
  }

  /** Local changes that the document no longer has can't be undone either. */
  forgetTransactions(transactionIds: readonly string[]): void {
    forgetTransactions(this.state, transactionIds)
  }

  /** The transactions that a step back or forward takes back or makes again; none when it's about parts of them. */
  changesOfStep(transactionId: string): readonly string[] {
    const { entry } = this.state.openSteps.get(transactionId) ?? {}
    if (!entry || entry.isDivided) return []
    return [...new Set(entry.transaction.intents.map((intent) => intent.transactionId))]
  }

  /** Has a step back or forward not been made. Tells which one is the next again, if it is that. */
  returnStep(transactionId: string): 'undo' | 'redo' | undefined {
    const { state } = this
    const { entry, isUndo } = state.openSteps.get(transactionId) ?? {}
    forgetTransactions(state, [transactionId])
    const { [isUndo ? 'undoStack' : 'redoStack']: stack } = state
    if (!entry || stack.at(-1) !== entry) return undefined
    return isUndo ? 'undo' : 'redo'
  }

  /** Takes over what the service has recorded of local changes. */
  confirmTransactions(confirmed: readonly (string | Acknowledgement)[]): void {
    confirmTransactions(this.state, confirmed)
  }

  /** Takes back local changes that the service refused. */
  revertTransactions(transactionIds: readonly string[]): WordTransaction | undefined {
    return revertTransactions(this.state, this.ports.emit, transactionIds)
  }

  clearHistory(): void {
    const none = { undoStack: [], redoStack: [], openSteps: new Map(), isHistoryScoped: true }
    Object.assign(this.state, none satisfies Partial<EditingState>)
  }

  /** The document as it stands, for others to start from. */
  exportCollaborationState(): CollaborationBase {
    const { session } = requireKernel(this.state, 'sharing a document')
    return { state: session.binary('exportLiveBase', {}).bytes }
  }

  /** The same once all pictures have their bytes, with what `read` gives at that very moment. */
  async captureCollaborationState<Value>({
    signal,
    read,
  }: { readonly signal?: AbortSignal; readonly read?: () => Value } = {}): Promise<{
    readonly state: CollaborationBase
    readonly read: Value | undefined
  }> {
    const { media } = this.ports
    const operation = 'Capturing the state of a document'
    const { kernel } = this.state
    const assertCurrent = () => {
      if (this.state.kernel === kernel) return
      throw new WordEditorError('Conflict', 'The document was replaced while its media resolved.')
    }
    throwIfAborted(signal, operation)
    while (media.isIncomplete) {
      await media.resolve(signal).finally(assertCurrent)
      throwIfAborted(signal, operation)
    }
    return { state: this.exportCollaborationState(), read: read?.() }
  }

  /** Opens what somebody else has exported, in place of the current document. */
  async loadCollaborationBase(
    { state: base, documentName }: CollaborationBase,
    { signal, maxFileSizeBytes = LARGEST_BASE }: LoadBaseOptions = {},
  ): Promise<void> {
    const operation = 'Word collaboration base loading'
    if (base.length > maxFileSizeBytes) {
      throw new WordEditorError('LimitExceeded', 'Word collaboration base exceeds the configured limit.')
    }
    const assertCurrent = this.ports.media.guard()
    assertCurrent()
    throwIfAborted(signal, operation)
    const session = await CompactWordSession.create(await compileCompactWordKernel())
    try {
      throwIfAborted(signal, operation)
      assertCurrent()
      const { source, assets, references } = session.restoreLiveBase(base)
      const shared = references.map((entry) => {
        const reference = normalizeInsertedMedia(entry as Readonly<Record<string, unknown>>)
        if ('data' in reference) throw new WordEditorError('KernelError', 'Invalid live base media reference.')
        return reference as WordMediaReference
      })
      const kernel = new WordModelSession(session)
      const loaded = { bytes: source, kernel, document: kernel.document, repairs: [] }
      this.ports.adopt(loaded, { ...(documentName !== undefined && { documentName }), restoreAsDraft: true })
      this.ports.media.addAll([...assets.values()])
      this.ports.media.addReferences(shared)
    } catch (error) {
      if (this.state.kernel?.session !== session) session.close()
      throw error
    }
  }

  /**
   * Replays what the service has accepted since a base, in an editor that has made no changes of its own. Gives how many
   * transactions were applied; a failure tells it too.
   */
  async replayAcceptedTransactions(
    transactions: AsyncIterable<RemoteTransaction> | Iterable<RemoteTransaction>,
    { onProgress }: { readonly onProgress?: (applied: number) => unknown } = {},
  ): Promise<number> {
    const { state } = this
    const refuse = (message: string) => new WordEditorError('InvalidState', message)
    if (state.isReplaying) throw refuse('Accepted replay is already running.')
    if (state.undoStack.length + state.redoStack.length + state.unconfirmed.size > 0) {
      throw refuse('Accepted replay requires a dedicated controller without local history.')
    }
    const kernel = requireKernel(state, 'replaying changes')
    kernel.session.request<'beginAcceptedReplay'>({ op: 'beginAcceptedReplay' })
    state.isReplaying = true
    let applied = 0
    let { selection } = state
    try {
      for await (const transaction of transactions) {
        try {
          await this.prepareDocumentAssets(transaction)
          selection = this.replay(kernel, transaction, selection) as typeof selection
        } catch (error) {
          const { code = 'ReplayFailed', message, details } = error as Partial<WordEditorError> & Error
          throw new WordEditorError(code, message, { ...details, applied, index: applied }, { cause: error })
        }
        applied++
        await onProgress?.(applied)
      }
      return applied
    } finally {
      this.finishReplay(kernel, applied)
    }
  }

  private replay(kernel: WordModelSession, transaction: RemoteTransaction, selection: EditingState['selection']) {
    const { state, ports } = this
    const intents = this.payloads.hydrate(transaction.intents)
    const [first] = intents
    if (!first) throw new WordEditorError('InvalidArgument', 'A remote transaction requires intents.')
    intents.forEach(assertDispatchIntent)
    const commands = intents.map((intent) => intent.command)
    const { actorId = first.actorId, actorName = first.actorName, timestamp = first.timestamp } = transaction
    const policy = preparePolicy(
      state,
      commands,
      {
        source: 'remote',
        ...(actorId !== undefined && { actorId }),
        ...(actorName !== undefined && { actorName }),
        ...(timestamp !== undefined && { timestamp }),
      },
      true,
    )
    ports.media.registerInserted(commands)
    kernel.registerMedia(ports.media.named(commands))
    const { siteId, paraIdSource } = state
    const receipt = kernel.replayAccepted(
      {
        commands,
        intents,
        id: transaction.id,
        actor: policy.actorId,
        ...(policy.actorName !== undefined && { actorName: policy.actorName }),
        timestamp: policy.timestamp,
        date: new Date(policy.timestamp).toISOString(),
        ...(siteId !== undefined && { siteId }),
        selection,
        sequence: state.sequence,
        remote: true,
      },
      paraIdSource,
    )
    return receipt.selection
  }

  private finishReplay(kernel: WordModelSession, applied: number): void {
    const { state } = this
    state.isReplaying = false
    kernel.session.request<'finishAcceptedReplay'>({ op: 'finishAcceptedReplay' })
    const { selection } = kernel.session.request<'status'>({ op: 'status' })
    const { document } = kernel
    Object.assign(state, {
      document,
      selection: selection && selectionSnapshot(document, selection),
      sequence: Math.max(state.sequence, kernel.sequence),
      log: [],
      hasOtherChanges: state.hasOtherChanges || applied > 0,
      isHistoryScoped: true,
    } satisfies Partial<EditingState>)
    this.reserveParaIds()
  }
}
