import {
  type BaseVersion,
  type CollaborationAdapter,
  createBaseVersionCursor,
  type EndReason,
  Interruption,
  type LeaseDenial,
  type LeaseGrant,
  type LeaseRequest,
  type LocalChange,
  negotiateReplayProtocol,
  type ParticipantPresence,
  persisting,
  type PlannedChange,
  type ServiceMessage,
  SharedDocument,
  scopesOverlap,
  type Submission,
  type SubmissionReply,
} from '@/core/collaboration'
import {
  findParagraph,
  findTable,
  ParaIdSegmentAllocator,
  type ParaIdSegmentOptions,
  type WordDocument,
  WordEditorError,
  type WordPosition,
  type WordSelection,
} from '@/word/model'
import {
  createEditLeaseGate,
  docxReplayProtocols,
  type EditLeaseOptions,
  type LeaseRollback,
  type ReadyTransaction,
  type RemoteTransaction,
  type TransactionImpact,
  type WordEditorController,
  type WordTransaction,
} from '@/word/session'
import { bindingOf, type DocxSessionBinding } from './binding'
import { type BlockHold, blockHoldOf, scopesOfBlocks } from './block-scopes'
import { CutWords } from './cut-words'
import { InboundPump } from './inbound-pump'
import { canFollow, isStep, MovedPlaces, paragraphsIn, withoutLostLine } from './moved-places'
import {
  prepareInsertableDocuments,
  sharedAssetsOf,
  uploadInlineMedia,
  type UploadCache,
  withWrittenMedia,
} from './media-uploads'
import { type Parcel, parcelOf, parcelWith, stampsOf } from './parcel'
import { SubmissionTransport } from './submission-transport'
import { joinedStretches, PARAGRAPH_MARK, type TypedStretch, typedStretch } from './typed-stretch'

export interface DocxCollaborationOptions {
  readonly paraIds?: Omit<ParaIdSegmentOptions, 'segments' | 'requestSegment' | 'fallbackSeed'>
  readonly leases?: Omit<
    EditLeaseOptions,
    'adapter' | 'replayProtocol' | 'onTransactionReady' | 'onCommitted' | 'onRefused'
  >
  /** What one inserted document may take while it is sent. */
  readonly resourceMemoryBudgetBytes?: number
  readonly onError?: (error: unknown, message?: unknown) => void
  readonly onAssetUploadError?: (error: unknown, transactionId: string) => void
  /** Typed text was taken out of the document again, because others were at work there. */
  readonly onTypingKeptOut?: (typed: readonly TypedStretch[]) => void
  /** Somebody typed where others are at work. */
  readonly onTypingRefused?: (at: WordPosition, text: string) => void
  /** Where this person is at work, for others to see. Told at once, and whenever it changes. */
  readonly onSelection?: (selection: Pick<WordSelection, 'anchor' | 'focus'> | undefined) => void
  readonly onParticipants?: (participants: readonly ParticipantPresence[]) => void
  /** The document has what somebody else has done. */
  readonly onOthersChange?: (transaction: Pick<RemoteTransaction, 'intents'>) => void
  /** The undo history no longer matches what the service has recorded. */
  readonly onHistoryUnreconciled?: () => void
  readonly onBaseVersionAdvanced?: (version: BaseVersion) => void
  /** A stored version has all that this document has. */
  readonly onStored?: () => void
  /**
   * The service has ended the session, and what it doesn't have yet will be taken out of the document: that waits until a
   * copy is made.
   */
  readonly onUnshared?: () => Promise<unknown>
  readonly onEnded?: (reason: EndReason) => void
}

/** Where selected cells begin: the selection itself only names their table. */
function firstSelected(document: WordDocument, { anchor, objectIds = [] }: WordSelection): WordPosition | undefined {
  const rows = findTable(document, anchor.blockId)?.rows ?? []
  const cells = rows.flatMap((row) =>
    objectIds.includes(row.id) ? row.cells : row.cells.filter(({ id }) => objectIds.includes(id)),
  )
  const paragraph = cells[0]?.blocks.find(({ type }) => type === 'paragraph')
  return paragraph && { blockId: paragraph.id, offset: 0 }
}

interface Change extends LocalChange<RemoteTransaction> {
  readonly impact: TransactionImpact
  /** Nothing for changes other than typing. */
  readonly typed: TypedStretch | undefined
  /** It was written behind the one before it. */
  readonly writesOn: boolean
  /** For a step back or forward: the changes, among them steps, that it takes back. */
  readonly takesBack: readonly string[]
  /** The changes with which it began, by their names. */
  readonly changesOfStep: string
  /** The document upon which it was made last. */
  upon?: WordDocument
  /** As it was sent, perhaps with others: the service may have it. */
  parcel?: Parcel | undefined
  /** Somebody else has changed the same paragraphs since. */
  isStale: boolean
  /** What it is about is gone, or can't be found any more. */
  isLost?: boolean
  /** It has been sent in another form, too, and the service may have either. */
  isUncertain?: boolean
  /** What is leased for it; nothing before that. */
  hold?: BlockHold
  /** It is being prepared, or the service hasn't answered. */
  isInFlight: boolean
  hasMedia: boolean
  /** The service doesn't have it. */
  isRefused?: boolean
  /** How often it was refused for something that may pass, such as a lease that had run out unseen. */
  refusals: number
}

const MOST_RELEASES = 5
/** On a bad line the leases of a busy document may run out many times before a change gets through. */
const MOST_REFUSALS = 30

const LEVELS: readonly number[] = [...new Set(Object.values(docxReplayProtocols))]

const notSupported = (message: string) => new WordEditorError('NotSupported', message)

function negotiate({ capabilities, assets }: Pick<CollaborationAdapter, 'capabilities' | 'assets'>) {
  const { mediaAssets, inlineMedia } = docxReplayProtocols
  const granted = negotiateReplayProtocol({
    capabilities,
    format: 'docx',
    assetProtocol: mediaAssets,
    assets,
    kind: 'media',
    supported: LEVELS,
    failure: notSupported,
  })
  if (granted === undefined || granted < mediaAssets) return { level: inlineMedia, port: undefined }
  if (!assets) throw notSupported(`The host supplied no asset port for docx-replay:${granted}.`)
  return { level: granted, port: assets }
}

/**
 * Joins an open Word document to a co-authoring service. Edits are in the document at once, are leased by paragraph and
 * sent in order; the document is always what the service has recorded, and upon it what is still on its way.
 */
export class DocxCollaboration {
  readonly replayProtocol: number
  readonly supportsTransactionBatches = true
  /** What the editor does for the shared document, for hosts that look. */
  readonly session: DocxSessionBinding
  private readonly cursor
  private readonly assets
  private readonly transport: SubmissionTransport<RemoteTransaction>
  private readonly shared: SharedDocument<RemoteTransaction, WordTransaction, Change>
  private readonly gate: ReturnType<typeof createEditLeaseGate>
  private readonly pump: InboundPump<ServiceMessage<RemoteTransaction>>
  private readonly uploads: UploadCache = new Map()
  private readonly paraIds: ParaIdSegmentAllocator
  private unsubscribe = () => {}
  private stopWatching: () => void
  private generation = 0
  private ending: Promise<void> | undefined
  private stored: BaseVersion | undefined
  private isReplaced = false
  private latest: string | undefined
  private isSending = false
  private place: { readonly [Part in 'anchor' | 'focus' | 'objectIds']: WordSelection[Part] | undefined } | undefined
  private interruption = new Interruption()
  /** A question for a lease has failed, perhaps after it was granted. */
  private hasUnknownLease = false
  /** Typing that was taken out of the document, though the service may have it. */
  private undecided = 0
  /** Own changes that the service has, but nobody could carry out. */
  private readonly skipped = new Set<string>()
  /** Own steps among them, until they are made again. */
  private readonly unmade: (readonly [transactionId: string, step: 'undo' | 'redo' | undefined])[] = []
  /** What is being taken out of the document. */
  private readonly withdrawn: Change[] = []
  /** Local changes that others have overtaken, until the message that did so is handled. */
  private overtaken: { readonly change: Change; readonly by?: RemoteTransaction }[] = []
  /** The document at each of its checkpoints. */
  private readonly states = new Map<number, WordDocument>()
  /** While local changes are made anew after somebody else's: where their places are now. */
  private moved: MovedPlaces | undefined
  /** What others have cut while changes were on their way here. */
  private readonly cuts = new CutWords()
  /** The caret stands behind what was written here last. */
  private isWritingOn = false
  /** While changes are taken out: what was written after them has to find its place without them. */
  private isWithoutSome = false

  constructor(
    private readonly controller: WordEditorController,
    private readonly adapter: CollaborationAdapter<RemoteTransaction>,
    private readonly options: DocxCollaborationOptions = {},
  ) {
    const { collaboration } = controller
    const { participantId } = adapter
    const { level, port } = negotiate(adapter)
    this.replayProtocol = level
    this.assets = port
    this.cursor = createBaseVersionCursor(adapter)
    this.transport = new SubmissionTransport(adapter)

    // New for each session, or names of an earlier one of the same participant would come again.
    const siteId = crypto.randomUUID().slice(0, 8)
    this.paraIds = new ParaIdSegmentAllocator({
      ...options.paraIds,
      fallbackSeed: siteId,
      segments: adapter.idSegments?.filter(({ space }) => space === undefined || space === 'paraId') ?? [],
      ...(adapter.requestIdSegment && { requestSegment: () => adapter.requestIdSegment!() }),
    })
    collaboration.setSiteId(siteId)
    collaboration.setParticipantId(participantId)
    collaboration.setParaIdSource(this.paraIds)
    collaboration.setMediaAssetSource(port)

    this.shared = new SharedDocument<RemoteTransaction, WordTransaction, Change>(
      {
        plan: (transaction) => this.plan(transaction),
        checkpoint: () => {
          const checkpoint = collaboration.checkpoint()
          this.states.set(checkpoint, controller.getDocument())
          return checkpoint
        },
        restore: (checkpoint) => collaboration.restoreCheckpoint(checkpoint),
        dropCheckpoint: (checkpoint) => {
          this.states.delete(checkpoint)
          collaboration.dropCheckpoint(checkpoint)
        },
        batch: (change) => {
          const before = controller.getDocument()
          collaboration.batchChanges(change, (place) =>
            this.moved?.caret(place, before, controller.getDocument(), this.isWritingOn),
          )
          this.moved = undefined
        },
        moved: (transaction, madeUpon, madeTo) => this.follow(transaction, madeUpon, madeTo),
        partsOf: ({ intents }) => intents.flatMap(({ transactionId }) => transactionId ?? []),
      },
      this.cursor.revision,
      {
        onRemote: (by, stale) => {
          for (const change of stale) change.isStale = true
          for (const change of stale) if (!canFollow(change.transaction, by)) this.lost(change, by)
        },
        onReplayed: (transaction) => this.options.onOthersChange?.(transaction),
        onLost: (change) => this.gone(change),
        onSkipped: (transaction, error, isOwn) => {
          if (isOwn) this.skipped.add(transaction.id)
          // Others have changed the same list of notes or the like in the same moment. Whoever stepped does it again.
          if (isStep(transaction) && (error as Partial<WordEditorError>).details?.reason === 'historyConflict') return
          this.report(error, transaction)
        },
        onUnfit: (change) => this.gone(change),
        onSettled: ({ transaction: { id }, typed }, _, recorded) => {
          const isUnmade = this.skipped.has(recorded.id) && isStep(recorded)
          if (isUnmade) this.unmade.push([id, collaboration.returnStep(id)])
          this.settled(id, recorded)
          if (typed && this.skipped.has(recorded.id)) this.options.onTypingKeptOut?.([typed])
        },
      },
    )
    this.gate = createEditLeaseGate(
      {
        getDocument: () => controller.getDocument(),
        getSelection: () => controller.getSelection(),
        undo: () => controller.undo(),
        redo: () => controller.redo(),
        collaboration: {
          setWriteGuard: (guard) => collaboration.setWriteGuard(guard),
          confirmTransactions: (confirmed) => collaboration.confirmTransactions(confirmed),
          revertTransactions: (ids) => this.withdraw(ids),
        },
      },
      {
        ...options.leases,
        isBrief: this.isBrief,
        replayProtocol: level,
        adapter: {
          acquire: (request) => this.acquire(request),
          renew: async (leaseId) => (await adapter.leases.renew(leaseId)) ?? undefined,
          // Others would wait for what nobody has any more.
          release: (leaseId) => this.release(leaseId),
        },
        onCommitted: (transaction, impact) => this.committed(transaction, impact),
        onRefused: (transaction) => this.refused(transaction),
        onTransactionReady: (ready) => this.ready(ready),
        onRollback: (rollback) => this.rolledBack(rollback),
      },
    )
    this.session = bindingOf({
      controller,
      gate: this.gate,
      paraIds: this.paraIds,
      participantId,
      ended: () => this.ended,
      end: (way) => this.end(way === 'leave' ? 'left' : 'terminated'),
      onParticipants: (participants) => options.onParticipants?.(participants),
    })
    this.pump = new InboundPump(
      (message) => this.handle(message),
      (error, message) => this.report(error, message),
    )
    this.stopWatching = controller.subscribeView(({ type }) => {
      this.tellSelection()
      if (type === 'selection') this.isWritingOn = false
      // Another document has come in the place of the shared one.
      if (type !== 'loaded') return
      this.isReplaced = true
      void this.end('left')
    })
    const unsubscribe = adapter.subscribe((message) => this.receive(message))
    if (this.ended) unsubscribe()
    else this.unsubscribe = unsubscribe
    this.tellSelection()
  }

  private tellSelection(): void {
    const selection = this.controller.getSelection()
    const { anchor, focus, objectIds } = selection ?? {}
    const { place } = this
    if (place && anchor === place.anchor && focus === place.focus && objectIds === place.objectIds) return
    this.place = { anchor, focus, objectIds }
    const cell = selection?.kind === 'table' ? firstSelected(this.controller.getDocument(), selection) : undefined
    this.options.onSelection?.(cell ? { anchor: cell, focus: cell } : anchor && focus && { anchor, focus })
  }

  get revision(): number {
    return this.shared.revision
  }

  get baseVersion(): BaseVersion | undefined {
    return this.cursor.base
  }

  get ended(): boolean {
    return this.ending !== undefined
  }

  /** Blocks are only held for single changes. */
  private get isBrief(): boolean {
    return this.options.leases?.idleReleaseMs === undefined
  }

  /** How many changes the service hasn't confirmed. */
  get pending(): number {
    return this.shared.local.length + this.undecided + (this.isStepWaiting ? 1 : 0)
  }

  /** Names the latest change that was made here. */
  get latestEdit(): string | undefined {
    return this.latest
  }

  /** Every change here needs the whole document. */
  get exclusiveSession(): boolean {
    return this.gate.exclusiveSession
  }

  /** Whether a stored version has all that this document has. */
  get checkpointed(): boolean {
    return (
      !this.ended &&
      this.cursor.base?.throughRevision === this.revision &&
      this.pending === 0 &&
      !this.shared.hasGap &&
      !this.pump.isBusy &&
      !this.gate.hasPendingTransactions &&
      !this.controller.collaboration.isHistoryUnreconciled
    )
  }

  /** Who holds the paragraph that an id names or lies in; nothing when it can be changed. */
  holderOf(id: string): unknown {
    return this.gate.holderOf(id)
  }

  canEdit(id: string): boolean {
    return !this.ended && this.gate.canEdit(id)
  }

  /** A step back or forward is made when others let it. */
  get isStepWaiting(): boolean {
    return this.gate.isStepWaiting
  }

  get heldBlockIds(): readonly string[] {
    return this.gate.heldBlockIds
  }

  get pendingBlockIds(): readonly string[] {
    return this.gate.pendingBlockIds
  }

  /** Runs a change that isn't made where the person is writing: what they type next still belongs to their last letters. */
  readonly writeAside = (change: () => void): void => {
    const { isWritingOn } = this
    this.isWritingOn = false
    try {
      change()
    } finally {
      this.isWritingOn = isWritingOn
    }
  }

  private plan(transaction: RemoteTransaction): PlannedChange<WordTransaction> {
    const { collaboration } = this.controller
    const isOwn = transaction.participantId === this.adapter.participantId
    const ownDetails = () => this.changeOf(transaction.id)?.details ?? []
    return {
      scopes: [],
      // Only asked for while this participant has changes of its own on the way.
      get details() {
        return isOwn
          ? ownDetails()
          : scopesOfBlocks({ blockIds: collaboration.blocksTouchedBy(transaction), exclusive: false })
      },
      carryOut: () => {
        if (isOwn) return collaboration.reapplyTransaction(transaction)
        const before = this.controller.getDocument()
        const applied = collaboration.applyRemoteTransaction(transaction)
        if (this.shared.local.length === 0) this.cuts.clear()
        this.moved = new MovedPlaces(before, transaction, this.controller.getDocument(), this.takeParaId, this.cuts)
        return applied
      },
    }
  }

  private readonly takeParaId = () => this.paraIds.next()

  /** A local change as it is to be made after somebody else's; nothing when that isn't possible. */
  private follow(transaction: RemoteTransaction, madeUpon: number, madeTo: number): RemoteTransaction | undefined {
    const [before, after] = [madeUpon, madeTo].map((checkpoint) => this.states.get(checkpoint))
    const change = this.changeOf(transaction.id)
    if (!before || !after || !change) return transaction
    const document = this.controller.getDocument()
    change.upon = document
    if (this.isWithoutSome) this.moved ??= new MovedPlaces(document, { intents: [] }, document, this.takeParaId)
    const next = isStep(transaction)
      ? this.isVain(change)
        ? undefined
        : this.controller.collaboration.stepNow(transaction, ...(this.statesTakenBack(change) ?? [before, after]))
      : this.moved
        ? (this.moved.follow(transaction, before, after, document, change.writesOn) ??
          this.broughtBack(transaction, after))
        : transaction
    if (isStep(transaction)) this.moved?.restored(before, after, document)
    if (!next || next === transaction) return next
    if (change.parcel) change.isUncertain = true
    const blockIds = this.gate.widen(transaction.id, paragraphsIn(next))
    change.details = [...new Set([...change.details, ...scopesOfBlocks({ blockIds, exclusive: false })])]
    return next
  }

  /**
   * A step that takes back changes which are still on their way leads from the document behind these to the one before them,
   * as they are by now: whatever others did, nothing is left of either.
   */
  private statesTakenBack({ takesBack }: Change): readonly [from: WordDocument, to: WordDocument] | undefined {
    const { local } = this.shared
    const start = local.findIndex(({ transaction }) => transaction.id === takesBack[0])
    const taken = local.slice(start, start + takesBack.length)
    const isThere =
      start >= 0 &&
      taken.every(({ transaction, after }, index) => transaction.id === takesBack[index] && after !== undefined)
    const [to, from] = [taken[0]?.upon, this.states.get(taken.at(-1)?.after ?? -1)]
    return isThere && from && to ? [from, to] : undefined
  }

  /** Whether what a step takes back is on its way, but not in the document any more. */
  private isVain({ takesBack }: Change): boolean {
    const taken = takesBack.map((id) => this.changeOf(id))
    return taken.every((one) => one !== undefined) && taken.some((one) => one.isGone)
  }

  /** The latest step that was made with the same changes, or these themselves. */
  private takenBackBy(transactionId: string): readonly string[] {
    const changes = this.controller.collaboration.changesOfStep(transactionId)
    const names = changes.join()
    const step = this.shared.local.findLast(({ changesOfStep }) => names && changesOfStep === names)
    return step ? [step.transaction.id] : changes
  }

  /** What was written in a row or column that somebody else has taken back brings it back. */
  private broughtBack(transaction: RemoteTransaction, after: WordDocument): RemoteTransaction | undefined {
    const from = withoutLostLine(transaction, after, this.controller.getDocument())
    if (!from) return undefined
    const { tracked: _, revisionProvenance: __, ...intent } = transaction.intents[0]!
    return this.controller.collaboration.stepNow({ ...transaction, intents: [intent] }, from, after)
  }

  /** What was made after it is placed as if it had never been there. */
  private gone(change: Change): void {
    change.isGone = true
    this.lost(change)
  }

  /** The service may have what was sent, which is known when it can be sent again. */
  private lost(change: Change, by?: RemoteTransaction): void {
    if (change.parcel) change.isLost = true
    else this.overtaken.push({ change, ...(by && { by }) })
  }

  private committed(transaction: WordTransaction, impact: TransactionImpact): void {
    this.latest = transaction.id
    const { collaboration } = this.controller
    const { blockIds, createdBlockIds } = impact
    const portable = collaboration.portableTransaction(transaction)
    const states = collaboration.statesAround(transaction.id)
    const earlier = this.shared.local.flatMap(({ typed }) => typed ?? [])
    this.shared.note({
      transaction: portable,
      typed: states && typedStretch(portable, states, earlier),
      writesOn: this.isWritingOn,
      takesBack: this.takenBackBy(transaction.id),
      changesOfStep: collaboration.changesOfStep(transaction.id).join(),
      scopes: [],
      details: scopesOfBlocks({ blockIds: [...blockIds, ...createdBlockIds], exclusive: false }),
      impact,
      isStale: false,
      isInFlight: false,
      hasMedia: false,
      refusals: 0,
    })
    this.isWritingOn = true
  }

  private refused({ source, commands }: WordTransaction): void {
    const typed = commands.filter(({ type }) => type !== 'selection.set')
    const letters = typed.flatMap((command) => {
      if (command.type === 'text.insert') return [[command.at, command.text] as const]
      return command.type === 'paragraph.split' ? [[command.at, PARAGRAPH_MARK] as const] : []
    })
    if (source !== 'user' || letters.length < typed.length) return
    for (const [at, text] of letters) this.options.onTypingRefused?.(at, text)
  }

  private changeOf(transactionId: string): Change | undefined {
    return this.shared.local.find(({ transaction }) => transaction.id === transactionId)
  }

  /** Takes refused changes out of the document, and out of what can be undone. */
  private withdraw(transactionIds: readonly string[]): void {
    const changes = transactionIds.flatMap((id) => this.changeOf(id) ?? [])
    if (this.isReplaced) return
    for (const { parcel } of changes) if (parcel) parcel.submission ??= this.transport.sentFor(parcel.transaction.id)
    this.withdrawn.push(...changes)
    this.controller.collaboration.forgetTransactions(transactionIds)
    this.isWithoutSome = this.isBrief || changes.some(({ transaction }) => isStep(transaction))
    this.shared.withdraw(changes)
    this.isWithoutSome = false
    this.pump.check()
    void this.sendReady()
  }

  private rolledBack(rollback: LeaseRollback): void {
    // Steps back have nothing of their own to revert.
    this.withdraw(rollback.unrevertedTransactionIds)
    for (const id of [...rollback.transactionIds, ...rollback.unrevertedTransactionIds]) this.transport.forget(id)
    const withdrawn = this.withdrawn.splice(0)
    const { reason, refusal = 'lease-conflict' } = rollback
    const typing = reason === 'lost' || refusal !== 'lease-conflict' ? [] : withdrawn.filter(({ typed }) => typed)
    const document = this.controller.getDocument()
    // Nothing can be written in again where the paragraph has gone, too.
    const isPlaceLeft = typing.some(({ typed }) => typed!.place.blockIds.some((id) => findParagraph(document, id)))
    const isKept = isPlaceLeft && typing.length === withdrawn.length
    this.options.leases?.onRollback?.(isKept ? { ...rollback, isKept } : rollback)
    if (typing.length > 0) this.keepTyping(typing).catch((error: unknown) => this.report(error))
  }

  private async keepTyping(changes: readonly Change[]): Promise<void> {
    this.undecided += changes.length
    const missing: TypedStretch[] = []
    const arrived = new Map<Submission<RemoteTransaction>, boolean>()
    for (const { parcel, isRefused, typed } of changes) {
      const submission = parcel?.submission
      if (submission && !isRefused && !arrived.has(submission)) {
        arrived.set(submission, await this.hasArrived(submission))
      }
      if (!submission || isRefused || !arrived.get(submission)) missing.push(typed!)
    }
    this.undecided -= changes.length
    this.pump.check()
    if (missing.length > 0 && !this.ended) this.options.onTypingKeptOut?.(joinedStretches(missing))
  }

  /** Whether the service has a change after all that was taken out before its answer came. */
  private async hasArrived(submission: Submission<RemoteTransaction>): Promise<boolean> {
    const { transaction } = submission
    while (!this.ended) {
      const { interruption } = this
      const isCurrent = () => !this.ended && this.interruption === interruption
      const asked = persisting(() => this.adapter.submit(submission), isCurrent).catch(() => undefined)
      const reply = await Promise.race([asked, interruption.promise])
      if (!reply || this.ended) continue
      if (!reply.acknowledged) return false
      await this.pump.until(() => this.ended || this.revision >= reply.revision)
      return !this.skipped.has(transaction.id)
    }
    return true
  }

  /** The lease counts when everything that was done before it is in the document. */
  private async acquire(request: { readonly blockIds: readonly string[]; readonly exclusive: boolean }) {
    const scopes = scopesOfBlocks(request)
    const { generation } = this
    await this.pump.until(() => this.ended || generation !== this.generation || !this.isOpen(scopes))
    if (generation !== this.generation) return new Promise<never>(() => {})
    const answer = await this.ask({ ...request, scopes })
    if (this.hasUnknownLease) void this.releaseUnknown(answer)
    if (!answer.granted) return { ...answer, ...blockHoldOf(answer, request) }
    const { leaseId, expiresAt, headRevision = 0 } = answer
    await this.pump.until(() => this.ended || this.revision >= headRevision)
    // It has been asked for again since, and only the later answer tells what has to be known before.
    if (generation !== this.generation && !this.ended) {
      this.hasUnknownLease = true
      return new Promise<never>(() => {})
    }
    return { leaseId, expiresAt, ...blockHoldOf(answer, request) }
  }

  /**
   * Whether a change of these parts is on its way to the service, which was sent under an earlier lease. A new one would let
   * it in even if others have changed the same parts between the two.
   */
  private isOpen(scopes: readonly string[]): boolean {
    return (
      this.undecided > 0 ||
      this.shared.local.some(({ isInFlight, details }) => isInFlight && scopesOverlap(details, scopes))
    )
  }

  /** A question that doesn't get through is no refusal: it is asked again, unless a new connection does so anyway. */
  private async ask(request: LeaseRequest): Promise<LeaseGrant | LeaseDenial> {
    const { generation } = this
    try {
      return await persisting(
        () => this.adapter.leases.acquire(request),
        () => {
          this.hasUnknownLease = true
          return !this.ended && generation === this.generation
        },
      )
    } catch {
      return this.ended ? { granted: false } : new Promise(() => {})
    }
  }

  private release(leaseId: string): Promise<unknown> {
    return persisting(
      () => this.adapter.leases.release(leaseId),
      (failures) => !this.ended && failures < MOST_RELEASES,
    )
  }

  /** Where an answer was lost, the service may hold a lease of which nobody knows. */
  private async releaseUnknown(answer: LeaseGrant | LeaseDenial): Promise<void> {
    this.hasUnknownLease = false
    const held = await this.adapter.leases.held?.().catch(() => {
      this.hasUnknownLease = true
      return undefined
    })
    // One of them may be the answer to a question that is still open.
    if (held && this.gate.isAsking) this.hasUnknownLease = true
    else if (!this.ended) {
      for (const { leaseId } of held ?? []) {
        const isKnown = (answer.granted && answer.leaseId === leaseId) || this.gate.knows(leaseId)
        if (!isKnown) this.release(leaseId).catch(() => undefined)
      }
    }
  }

  /** The leases are there. */
  private ready({ transaction: { id }, blockIds, exclusive }: ReadyTransaction): void {
    const change = this.changeOf(id)
    if (!change) return
    change.hold = { blockIds, exclusive }
    change.isInFlight = false
    void this.sendReady()
  }

  /** One after another, so that media are there before the transactions that show them. */
  private async sendReady(): Promise<void> {
    if (this.isSending) return
    this.isSending = true
    try {
      // What becomes ready at once goes together.
      await Promise.resolve()
      for (;;) {
        const { local } = this.shared
        const next = local.find(({ hold, isInFlight }) => hold && !isInFlight)
        // What shows media may have to be sent again, with them.
        if (!next || this.ended || this.mustWait(next) || local.some((one) => one.isInFlight && one.hasMedia)) return
        const [earlier, others] = [local.slice(0, local.indexOf(next)), local.slice(local.indexOf(next))]
        const end = others.findIndex((one) => this.mustWait(one, earlier))
        const parcel = next.parcel ?? parcelOf(end < 0 ? others : others.slice(0, end))
        const changes = local.filter(({ transaction }) => parcel.ids.has(transaction.id))
        if (!changes.every(({ hold }) => hold)) return
        await this.send(parcel, changes)
      }
    } finally {
      this.isSending = false
    }
  }

  /**
   * Waits until the changes that it builds upon are confirmed: the service may refuse them, or get them later, and this
   * one would go into the wrong place. What is typed meanwhile travels together.
   */
  private mustWait(change: Change, earlier = this.shared.local.slice(0, this.shared.local.indexOf(change))): boolean {
    const { impact, details } = change
    return earlier.some((one) => one.impact.exclusive || impact.exclusive || scopesOverlap(one.details, details))
  }

  private async send(first: Parcel, changes: readonly Change[]): Promise<void> {
    const { generation, assets, replayProtocol } = this
    const { id } = first.transaction
    let parcel = first
    const isCurrent = () =>
      !this.ended && generation === this.generation && changes.some((change) => this.shared.local.includes(change))
    for (const change of changes) change.isInFlight = true
    // By now it would be known if an earlier sending had arrived.
    if (changes.some((change) => change.isLost || (change.parcel && change.after === undefined))) {
      for (const change of changes) change.isRefused = true
      for (const change of changes) this.overtake(change)
      return
    }
    // It goes to where its letters are by now, and under its old name, so that it can't be there twice.
    if (changes.some((change) => change.parcel && change.isStale)) {
      this.transport.forget(id)
      parcel = parcelWith(changes)
    }
    for (const change of changes) change.isStale = false
    let { transaction } = parcel
    for (;;) {
      const made = changes.map((change) => change.transaction)
      if (assets) {
        try {
          const upload: typeof assets.upload = (...media) => assets.upload(...media)
          if (replayProtocol >= docxReplayProtocols.documentAssets) {
            transaction = await prepareInsertableDocuments(transaction, upload, this.options.resourceMemoryBudgetBytes)
          }
          transaction = await uploadInlineMedia(transaction, upload, this.uploads)
        } catch (error) {
          if (!isCurrent()) return
          this.options.onAssetUploadError?.(error, id)
          return this.gate.reject(id, { refusal: 'asset-upload-failed' })
        }
        if (!isCurrent()) return
      } else transaction = withWrittenMedia(transaction)
      if (changes.every((change, index) => change.transaction === made[index])) break
      // Somebody else's change has come meanwhile, upon which these are made anew.
      parcel = parcelWith(changes)
      transaction = parcel.transaction
    }
    const hasMedia = sharedAssetsOf(transaction).length > 0
    for (const change of changes) Object.assign(change, { parcel, hasMedia } satisfies Partial<Change>)
    const hold: BlockHold = {
      blockIds: [...new Set(changes.flatMap((change) => change.hold!.blockIds))],
      exclusive: changes.some((change) => change.hold!.exclusive),
    }
    const { revision: baseRevision } = this
    const submission = {
      transaction: { ...transaction, baseRevision },
      transactionId: id,
      ...hold,
      scopes: scopesOfBlocks(hold),
      baseRevision,
    }
    // The service knows by its id what it has already.
    persisting(() => this.transport.submit(submission), isCurrent)
      .then(
        (reply) => {
          if (isCurrent()) this.answered(parcel, reply)
        },
        // It is sent again after the next reconnection.
        () => undefined,
      )
      .catch((error: unknown) => this.report(error))
  }

  private answered({ transaction, ids }: Parcel, reply: SubmissionReply): void {
    const { id } = transaction
    if (reply.acknowledged) {
      // Only the service knows in which form it has it, and sends it to everybody.
      if (this.shared.local.some((change) => change.isUncertain && ids.has(change.transaction.id))) return
      const { revision, actorId, actorName, timestamp } = reply
      const stamps = {
        ...(actorId !== undefined && { actorId }),
        ...(actorName !== undefined && { actorName }),
        ...(timestamp !== undefined && { timestamp }),
      }
      this.shared.receive(revision, { ...transaction, ...stamps }, true)
      this.pump.check()
      return this.giveWay()
    }
    const { refusal = 'lease-conflict', holder, assetIds } = reply
    const changes = this.shared.local.filter((change) => ids.has(change.transaction.id))
    const refusals = Math.max(...changes.map((change) => change.refusals))
    const tryAgain = (asksAgain: boolean) => {
      this.transport.forget(id)
      for (const change of changes) {
        const isOpen = { isInFlight: false, isUncertain: true, parcel: undefined }
        Object.assign(change, { ...isOpen, refusals: refusals + 1 } satisfies Partial<Change>)
        delete change.hold
      }
      this.pump.check()
      for (const change of changes) this.gate.retry(change.transaction.id, { asksAgain })
    }
    if (refusal === 'unknown-asset' && this.assets && refusals === 0) {
      const missing = assetIds?.length ? new Set(assetIds) : undefined
      for (const [mediaId, { assetRef, previewAssetRef }] of this.uploads) {
        if (!missing || missing.has(assetRef) || missing.has(previewAssetRef ?? '')) this.uploads.delete(mediaId)
      }
      return tryAgain(false)
    }
    const isPassing = this.isBrief ? refusals < MOST_REFUSALS : !holder && refusals === 0
    if (refusal === 'lease-conflict' && isPassing) return tryAgain(true)
    this.transport.forget(id)
    for (const change of changes) change.isRefused = true
    for (const { transaction: refused, impact } of changes) {
      const { blockIds } = blockHoldOf(reply, impact)
      this.gate.reject(refused.id, { blockIds, refusal, ...(holder && { holder }) })
    }
  }

  private settled(transactionId: string, recorded: RemoteTransaction): void {
    this.transport.forget(transactionId)
    void this.sendReady()
    const { actorId, actorName, timestamp } = stampsOf(recorded, transactionId)
    const { collaboration } = this.controller
    const wasReconciled = !collaboration.isHistoryUnreconciled
    this.gate.acknowledge(transactionId, {
      ...(actorId !== undefined && { actorId }),
      ...(actorName !== undefined && { actorName }),
      ...(timestamp !== undefined && { timestamp }),
    })
    if (wasReconciled && collaboration.isHistoryUnreconciled) this.options.onHistoryUnreconciled?.()
  }

  /** A step that the service has, but that nobody could make, is made upon what there is now. */
  private stepAgain(transactionId: string, step: 'undo' | 'redo' | undefined): void {
    const { controller, options } = this
    try {
      // The caret stays where the person is by now.
      if (step) return controller.collaboration.batchChanges(() => void controller[step]())
    } catch (error) {
      if (!(error instanceof WordEditorError)) throw error
    }
    const unrevertedTransactionIds = [transactionId]
    options.leases?.onRollback?.({ reason: 'denied', transactionIds: [], unrevertedTransactionIds, blockIds: [] })
  }

  /** Changes that were made without knowing somebody else's in the same paragraph are taken back. */
  private giveWay(): void {
    for (const unmade of this.unmade.splice(0)) this.stepAgain(...unmade)
    // Each may bring down others.
    for (let next = this.overtaken.shift(); next; next = this.overtaken.shift()) {
      const { change, by } = next
      if (this.shared.local.includes(change)) this.overtake(change, by)
    }
  }

  private overtake({ transaction: { id } }: Change, by?: RemoteTransaction): void {
    const step = this.shared.local.find(({ takesBack }) => takesBack.includes(id))
    if (step?.takesBack.every((one) => this.changeOf(one))) {
      // A step forward would take away the same again.
      const again = this.shared.local.find(({ takesBack }) => takesBack.includes(step.transaction.id))
      if (again) this.overtake(again, by)
      // Nothing was left of both, and nobody misses them.
      const ids = [...step.takesBack, step.transaction.id]
      this.withdraw(ids)
      this.withdrawn.length = 0
      for (const one of ids) this.transport.forget(one)
      return this.gate.drop(ids)
    }
    const { participantId, actorName } = by ?? {}
    const holder = participantId && { participantId, ...(actorName && { displayName: actorName }) }
    this.gate.overtake(id, holder)
  }

  private receive(message: ServiceMessage<RemoteTransaction>): void {
    if (this.ended) return
    // What holds the queue may never come any more.
    const isFinal = message.type === 'terminated' || message.type === 'rejoin-required'
    if (isFinal) void this.end(message.type)
    else this.pump.push(message)
  }

  private handle(message: ServiceMessage<RemoteTransaction>): void | Promise<void> {
    if (this.ended) return
    switch (message.type) {
      case 'transaction':
        return this.incoming(message.transaction)
      case 'presence':
        return this.session.setPresence(message.participants)
      case 'lease-lost':
        return void this.gate.leaseLost(message.leaseId)
      case 'base-version-advanced':
        if (!this.cursor.advance(message)) return
        if (message.historyBoundary) this.controller.collaboration.clearHistory()
        void this.pump.until(() => this.checkpointed).then(() => this.noteStored())
        return this.options.onBaseVersionAdvanced?.(this.cursor.base!)
      case 'reconnected':
        return void this.reconnect()
      default:
        return undefined
    }
  }

  /** What the service has stored isn't unsaved here. */
  private noteStored(): void {
    const { base } = this.cursor
    if (!this.checkpointed || this.stored === base) return
    this.stored = base
    this.controller.collaboration.noteStored()
    this.options.onStored?.()
  }

  private incoming({
    revision,
    participantId,
    transaction,
  }: Extract<
    ServiceMessage<RemoteTransaction>,
    { readonly type: 'transaction' }
  >['transaction']): void | Promise<void> {
    const isOwn = participantId === this.adapter.participantId
    // The service knows who sent it; the transaction can't say otherwise.
    const incoming = { ...transaction, participantId }
    const apply = () => {
      if (this.ended) return
      this.shared.receive(revision, incoming, isOwn)
      this.giveWay()
    }
    // What can't be read is left out when its turn comes, as everybody leaves it out: nothing after it may wait.
    const bringsDocument =
      Array.isArray(transaction?.intents) &&
      transaction.intents.some(
        (intent) => intent?.command?.type === 'document.insert' && intent.command.documentAssetId !== undefined,
      )
    if (!bringsDocument || revision <= this.revision) return apply()
    return this.controller.collaboration.prepareDocumentAssets(transaction).then(apply)
  }

  private async reconnect(): Promise<void> {
    const generation = ++this.generation
    this.transport.reset()
    this.interruption.end()
    this.interruption = new Interruption()
    for (const change of this.shared.local) {
      delete change.hold
      change.isInFlight = false
    }
    const asked = new Set(this.gate.leaseIds)
    const held = await this.adapter.leases.held?.().catch(() => undefined)
    if (this.ended || generation !== this.generation) return
    if (held) {
      // Those that were granted meanwhile are missing in the answer. Forgotten, they would keep the others waiting.
      const later = this.gate.leaseIds.filter((leaseId) => !asked.has(leaseId))
      this.gate.reconcile([...held.map(({ leaseId }) => leaseId), ...later])
      // The answer that granted them got lost: nobody would give them back, and others wait for them.
      const unknown = held.filter(({ leaseId }) => !this.gate.knows(leaseId))
      await Promise.allSettled(unknown.map(({ leaseId }) => this.release(leaseId)))
      if (this.ended || generation !== this.generation) return
    }
    this.gate.resubmit()
  }

  private report(error: unknown, message?: unknown): void {
    this.options.onError?.(error, message)
  }

  /** Gives back what this participant holds. What the service hasn't taken is not in the document afterwards. */
  leave(): Promise<void> {
    return this.end('left')
  }

  private end(reason: EndReason): Promise<void> {
    if (this.ending) return this.ending
    let finish!: (ended: Promise<void>) => void
    this.ending = new Promise((resolve) => (finish = resolve))
    finish(this.finish(reason))
    return this.ending
  }

  private async finish(reason: EndReason): Promise<void> {
    const { collaboration } = this.controller
    this.stopWatching()
    this.unsubscribe()
    this.interruption.end()
    this.transport.close()
    this.pump.close()
    const { onUnshared } = this.options
    if (onUnshared && reason !== 'left' && this.pending > 0) {
      await onUnshared().catch((error) => this.report(error))
    }
    this.gate.abandon({ releases: reason === 'left' })
    this.shared.dispose()
    collaboration.setSiteId(undefined)
    collaboration.setParticipantId(undefined)
    collaboration.setParaIdSource(undefined)
    collaboration.setMediaAssetSource(undefined)
    try {
      await this.adapter.close?.(reason)
    } catch {
      // The service learns of it by itself.
    }
    this.options.onEnded?.(reason)
  }
}
