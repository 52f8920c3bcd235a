import {
  type AddedComment,
  type CollaborationAdapter,
  type EndReason,
  type Holder,
  negotiateReplayProtocol,
  type ParticipantPresence,
  type ReplayNegotiation,
  type ServiceMessage,
  type SharedTransaction,
  type Submission,
  type SubmissionReply,
} from './adapter'
import { AssetChannel, type AssetStore, type AssetUpload } from './asset-channel'
import { type BaseVersion, type BaseVersionCursor, createBaseVersionCursor } from './base-version'
import { IdPool, IdSpaceExhaustedError } from './id-pool'
import { isTurn, LeaseKeeper, type LeaseKeeperOptions } from './lease-keeper'
import type { RemoteScopes } from './lease-table'
import { persisting } from './persisting'
import { normalizeScopes, scopesOverlap } from './scope-id'
import { type LocalChange, type PlannedChange, type ReplayableDocument, SharedDocument } from './shared-document'

/** Who made an edit, when it isn't the participant with their own hands. */
export interface EditOrigin {
  readonly source: 'user' | 'ai' | 'system'
  readonly actorId?: string
  /** Whom the comments mention that the edit adds. */
  readonly mentions?: readonly object[]
  /** Where those comments were written; "composer" unless given. */
  readonly commentSource?: string
}

/** What participants send one another: edits that everybody replays. */
export interface ReplayTransaction<Intent> extends SharedTransaction {
  readonly source: EditOrigin['source']
  readonly actorId: string
  readonly timestamp: number
  readonly baseRevision: number
  /** 1 with media inside the intents, 2 with media in the asset channel. */
  readonly replayProtocol: 1 | 2
  readonly intents: readonly Intent[]
  /** The parts that it writes, in formats that say so. */
  readonly scopes?: readonly string[]
}

/** Media of a document whose transactions can name them by their digest. */
export interface SharedMedia<Intent> extends AssetStore {
  /** Media that the intents name, with their types. */
  references(intents: readonly Intent[]): ReadonlyMap<string, string>
  /** Whether intents carry media themselves. */
  hasInline(intents: readonly Intent[]): boolean
  extract(
    intents: readonly Intent[],
  ): Promise<{ readonly intents: readonly Intent[]; readonly uploads: readonly AssetUpload[] }>
  /** What the document names already. */
  inDocument(): ReadonlyMap<string, string>
}

/** What a format brings to have its documents shared. */
export interface CoauthoredDocument<Intent, Result> extends ReplayableDocument<ReplayTransaction<Intent>, Result> {
  /** As in "pptx-replay:1". */
  readonly format: string
  /** The spaces of which the document takes ids. */
  readonly idSpaces: readonly string[]
  /** The numbers of a space that the document has. */
  idsInUse?(space: string): readonly number[]
  /** Fixes everything that could turn out differently elsewhere, ids of new things first. */
  prepare(intents: readonly Intent[], takeId: (space: string) => number): readonly Intent[]
  readonly media?: SharedMedia<Intent>
  /**
   * Edits that wait for the same answer, put together so that they travel as one; nothing when they have to stay apart.
   * Only for documents that keep what can be undone elsewhere: each would no longer be a step of its own.
   */
  joined?(earlier: readonly Intent[], later: readonly Intent[]): readonly Intent[] | undefined
  /** Parts that intents copy from without writing them: neither overtakes the other's changes there. */
  partsRead?(intents: readonly Intent[]): readonly string[]
  /** Whether later edits of other parts may name what these make or call anew: they wait for it, or could overtake it. */
  makesNames?(intents: readonly Intent[]): boolean
  /** Comments and answers that intents add. */
  commentsOf?(intents: readonly Intent[]): readonly { id: string; parentId?: string; text: string }[]
  /** Parts that many people need, such as the list of slides: whoever changes them gives them back at once in any case. */
  isHeldBriefly?(scope: string): boolean
  /** Transactions say which parts they write. */
  readonly namesScopes?: boolean
  /** What is different when the service grants a way to carry media. */
  readonly negotiation?: Partial<Pick<ReplayNegotiation, 'kind' | 'supported' | 'failure'>>
  /** The stored version that the document was opened from is known from the beginning. */
  readonly knowsItsVersion?: boolean
}

/** Why an edit isn't in the shared document. */
export interface Rejection {
  readonly status: 'rejected'
  readonly reason: 'ended' | 'contested' | 'lease-denied' | 'refused' | 'intent-not-applicable' | 'ids-exhausted'
  readonly holder?: Holder
  readonly scopes?: readonly string[]
  /** The service's word for it. */
  readonly refusal?: string
  /** The ids that have run out. */
  readonly space?: string
  readonly message?: string
  /** What failed on the document itself. */
  readonly cause?: unknown
}

export type EditOutcome =
  | { readonly status: 'acknowledged'; readonly revision: number; readonly transactionId: string }
  | { readonly status: 'noop' }
  | Rejection

export interface SharedEdit<Result> {
  /** Whether the document had it before the call returned. */
  readonly applied: boolean
  readonly result?: Result
  /** Why it was refused, when that is known at once. */
  readonly rejection?: Rejection
  readonly done: Promise<EditOutcome>
}

export interface CoauthoringOptions<Result = unknown, Intent = unknown> {
  readonly now?: () => number
  /** The participant unless given. */
  readonly actorId?: string
  readonly actorName?: string
  readonly idLowWatermark?: number
  /** Names the next transaction; never twice the same. */
  readonly transactionId?: () => string
  readonly renewMarginMs?: LeaseKeeperOptions['renewMarginMs']
  /**
   * How long a part stays this participant's after the last change, while others are refused there. Unless given, parts
   * are held for single changes only, and others who change them at the same time wait their turn unseen.
   */
  readonly leaseIdleMs?: number
  readonly onError?: (error: unknown, message?: unknown) => void
  /** An edit was taken out of the document again. */
  readonly onRollback?: (transactionId: string, outcome: Rejection) => void
  /** The document has what somebody else has done. */
  readonly onReplayed?: (intents: readonly Intent[]) => void
  /** Edits have been taken out of the document, before `onRollback` tells of each. */
  readonly onWithdrawn?: () => void
  /** An edit got into the document after its call had returned. */
  readonly onApplied?: (result: Result) => void
  readonly onAssetsResolved?: (assetIds: readonly string[]) => void
  readonly onAssetError?: (error: unknown, assetId: string) => void
  readonly onAssetUploadError?: (error: unknown, transactionId: string) => void
  readonly onParticipants?: (others: readonly ParticipantPresence[], own?: ParticipantPresence) => void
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

interface Change<Intent> extends LocalChange<ReplayTransaction<Intent>> {
  readonly uploads: readonly AssetUpload[]
  readonly origin: EditOrigin
  readonly assets: ReadonlyMap<string, string>
  readonly settle: (outcome: EditOutcome) => void
  /** The edits that it was put together from. */
  readonly parts?: readonly Change<Intent>[]
  isSubmitted: boolean
  /** The service may have it, even if nothing came back. */
  wasSent: boolean
  /** Somebody else has changed the same things since. */
  isStale: boolean
  /** The service doesn't have it, because a lease had run out unseen. */
  isRefused: boolean
  isUploading: boolean
  isReuploaded: boolean
  /** The service has taken it, but not sent it back yet. */
  isAccepted: boolean
}

const ASSET_PROTOCOL = 2
/** As many edits travel together, and as much text: more would keep the others' pages busy. */
const [MOST_JOINED, LONGEST_JOINED] = [200, 100_000]
const MOST_ASKED = 20

const messageOf = (error: unknown) => (error instanceof Error ? error.message : String(error))

function isTooLarge(error: unknown): boolean {
  const { status, statusCode, code } = (error ?? {}) as Readonly<Record<string, unknown>>
  return status === 413 || statusCode === 413 || code === 'payload-too-large'
}

/**
 * Joins one open document to a co-authoring service. Edits are in the document at once and go to the service in order,
 * under leases; whatever it refuses is taken back, and what others do appears as it arrives.
 */
export class CoauthoringClient<Intent extends object, Result> {
  readonly replayProtocol: 1 | 2
  private readonly cursor: BaseVersionCursor
  private readonly ids: IdPool
  private readonly leases: LeaseKeeper
  private readonly isHeldBriefly: (scope: string) => boolean
  private readonly shared: SharedDocument<ReplayTransaction<Intent>, Result, Change<Intent>>
  private readonly assets: AssetChannel | undefined
  private readonly participantListeners = new Set<(participants: readonly ParticipantPresence[]) => void>()
  private unsubscribe = () => {}
  private others: readonly ParticipantPresence[] = []
  private stored: BaseVersion | undefined
  private count = 0
  private preparing: Promise<unknown> | undefined
  private latest: string | undefined
  private delayed: Promise<EditOutcome> | undefined
  /** Edits that are no longer in the document, which nobody has heard of yet. */
  private readonly untold: (readonly [transactionId: string, outcome: Rejection])[] = []
  /** Rises with every reconnection: answers to what was sent before don't count. */
  private generation = 0
  private isPaused = false
  private ending: Promise<void> | undefined
  private isClosed = false

  constructor(
    private readonly document: CoauthoredDocument<Intent, Result>,
    private readonly adapter: CollaborationAdapter<ReplayTransaction<Intent>>,
    private readonly options: CoauthoringOptions<Result, Intent> = {},
  ) {
    const { format, media, idSpaces } = document
    const { capabilities, assets } = adapter
    const granted = negotiateReplayProtocol({
      capabilities,
      format,
      assetProtocol: ASSET_PROTOCOL,
      assets,
      kind: 'media',
      ...(document.negotiation ?? { supported: media ? [1, ASSET_PROTOCOL] : [1] }),
    })
    this.replayProtocol = granted === ASSET_PROTOCOL ? ASSET_PROTOCOL : 1
    this.cursor = createBaseVersionCursor(adapter, { seedFromAdapter: document.knowsItsVersion === true })
    this.ids = new IdPool(adapter, {
      inUse: (space) => document.idsInUse?.(space) ?? [],
      ...(options.idLowWatermark !== undefined && { lowWatermark: options.idLowWatermark }),
    })
    const { renewMarginMs, leaseIdleMs } = options
    this.isHeldBriefly = (scope) => leaseIdleMs === undefined || document.isHeldBriefly?.(scope) === true
    this.leases = new LeaseKeeper(adapter.leases, {
      now: this.now,
      ...(renewMarginMs !== undefined && { renewMarginMs }),
      ...(leaseIdleMs !== undefined && { leaseIdleMs }),
      isHeldBriefly: this.isHeldBriefly,
      needs: () => this.shared.local,
      // Edits under it stay: the lease is asked for again, and what others did meanwhile is seen then.
      onLost: () => this.submitReady(),
    })
    this.shared = new SharedDocument(document, this.cursor.revision, {
      onRemote: (transaction, stale) => this.giveWay(transaction, stale),
      onReplayed: ({ intents }) => options.onReplayed?.(intents),
      onSkipped: (transaction, error, isOwn) => {
        if (isOwn) this.tellRollback(transaction.id, notApplicable(error))
        this.report(error, transaction)
      },
      onLost: (change) => {
        change.isStale = true
        if (change.wasSent) return
        this.shared.drop([change])
        this.refused(change, { status: 'rejected', reason: 'contested', scopes: change.scopes })
      },
      onUnfit: (change, error) => {
        // What the service may have taken is tried again when it comes back.
        if (change.wasSent) return
        this.shared.drop([change])
        this.refused(change, notApplicable(error))
      },
      onSettled: (change, revision) => this.acknowledge(change, revision),
    })
    if (this.replayProtocol === ASSET_PROTOCOL) {
      this.assets = new AssetChannel(assets!, media!, {
        onResolved: (assetIds) => options.onAssetsResolved?.(assetIds),
        onError: (error, assetId) => options.onAssetError?.(error, assetId),
      })
      this.assets.resolve(media!.inDocument())
    }
    try {
      const unsubscribe = adapter.subscribe((message) => this.receive(message))
      if (this.ended) unsubscribe()
      else this.unsubscribe = unsubscribe
    } catch (error) {
      this.shared.dispose()
      throw error
    }
    this.ids.refill(idSpaces)
  }

  get revision(): number {
    return this.shared.revision
  }

  /** How many edits the service hasn't confirmed. */
  get pending(): number {
    return this.shared.local.length
  }

  /** Names the latest edit that was made here. */
  get latestEdit(): string | undefined {
    return this.latest
  }

  /** What becomes of the latest edit that had to wait for earlier ones. */
  get delayedEdit(): Promise<EditOutcome> | undefined {
    return this.delayed
  }

  /** Whether further edits get into the document only after earlier ones that aren't ready. */
  get isPreparing(): boolean {
    return this.preparing !== undefined
  }

  /** Everybody but this participant. */
  get participants(): readonly ParticipantPresence[] {
    return this.others
  }

  get baseVersion(): BaseVersion | undefined {
    return this.cursor.base
  }

  /** Whether a stored version has all that this document has. */
  get checkpointed(): boolean {
    const { base } = this.cursor
    return !this.ended && base?.throughRevision === this.revision && this.pending === 0 && !this.shared.hasGap
  }

  get ended(): boolean {
    return this.ending !== undefined
  }

  /** Settles when all pictures that the document names are here. */
  async assetsReady(): Promise<void> {
    await this.assets?.ready()
  }

  /** Tells the present list at once. Gives the function that ends this. */
  subscribeParticipants(listener: (participants: readonly ParticipantPresence[]) => void): () => void {
    this.participantListeners.add(listener)
    listener(this.others)
    return () => this.participantListeners.delete(listener)
  }

  /** Who holds some of these parts, if it isn't this participant. */
  holderOf(scopes: readonly string[]): Holder | undefined {
    return this.leases.table.remoteHolderOf(scopes)
  }

  /**
   * Never throws: `done` tells what became of the edit. Just before one that had to wait gets into the document, `onLate`
   * is called; what it gives is called once the edit is there.
   */
  edit(intents: readonly Intent[], origin?: EditOrigin, onLate?: () => () => void): SharedEdit<Result> {
    if (this.ended) return rejected({ status: 'rejected', reason: 'ended' })
    if (!this.preparing && !this.hasInlineMedia(intents)) {
      try {
        const prepared = this.document.prepare(intents, (space) => this.ids.take(space))
        return this.commit(prepared, [], origin)
      } catch (error) {
        if (!(error instanceof IdSpaceExhaustedError)) return rejected(notApplicable(error))
      }
    }
    // Edits stay in order, so that each finds what it was made upon.
    const before = this.preparing
    const done = Promise.resolve(before).then(() => this.commitLater(intents, origin, onLate))
    const preparing = done.then(
      () => undefined,
      () => undefined,
    )
    this.preparing = preparing
    void preparing.then(() => {
      if (this.preparing === preparing) this.preparing = undefined
    })
    this.delayed = done.then(({ outcome }) => outcome)
    return { applied: false, done: this.delayed }
  }

  /** Reads the document without the edits that the service hasn't confirmed. */
  protected atConfirmed<Value>(read: () => Value): Value {
    return this.shared.atConfirmed(read)
  }

  /** One that nobody else gives. Throws when there are none left. */
  protected takeId(space: string): number {
    return this.ids.take(space)
  }

  protected idsLeft(space: string): number {
    return this.ids.available(space)
  }

  private hasInlineMedia(intents: readonly Intent[]): boolean {
    return this.assets !== undefined && this.document.media!.hasInline(intents)
  }

  private async commitLater(intents: readonly Intent[], origin?: EditOrigin, onLate?: () => () => void) {
    // Not the outcome itself, which the next edit must not wait for.
    const answer = (outcome: EditOutcome | Promise<EditOutcome>) => ({ outcome })
    try {
      let prepared = await this.prepareLater(intents)
      let uploads: readonly AssetUpload[] = []
      if (this.hasInlineMedia(prepared)) {
        const extracted = await this.document.media!.extract(prepared)
        ;({ uploads } = extracted)
        prepared = extracted.intents
        for (const { assetId, mediaType, bytes } of uploads) this.document.media!.hold(assetId, mediaType, bytes)
      }
      if (this.ended) return answer({ status: 'rejected', reason: 'ended' })
      const noteApplied = onLate?.()
      const { applied, result, done } = this.commit(prepared, uploads, origin)
      if (applied) {
        noteApplied?.()
        this.options.onApplied?.(result!)
      }
      return answer(done)
    } catch (error) {
      if (!(error instanceof IdSpaceExhaustedError)) return answer(notApplicable(error))
      return answer({ status: 'rejected', reason: 'ids-exhausted', space: error.space, message: error.message })
    }
  }

  /** Waits for ids where there are too few. */
  private async prepareLater(intents: readonly Intent[]): Promise<readonly Intent[]> {
    for (;;) {
      const wanted = new Map<string, number>()
      try {
        return this.document.prepare(intents, (space) => {
          wanted.set(space, (wanted.get(space) ?? 0) + 1)
          return this.ids.take(space)
        })
      } catch (error) {
        if (!(error instanceof IdSpaceExhaustedError)) throw error
        const enough = (wanted.get(error.space) ?? 1) * 2
        if (!(await this.ids.ensure(error.space, enough))) throw error
      }
    }
  }

  private commit(
    intents: readonly Intent[],
    uploads: readonly AssetUpload[],
    origin: EditOrigin = { source: 'user' },
  ): SharedEdit<Result> {
    // Preparing may show that all is as wanted, such as a text that fits its box already.
    if (intents.length === 0) return { applied: false, done: Promise.resolve({ status: 'noop' }) }
    const { source, actorId: maker } = origin
    const { participantId } = this.adapter
    const { actorId = maker ?? participantId, actorName } = this.options
    const transaction: ReplayTransaction<Intent> = {
      id: this.options.transactionId?.() ?? `${participantId}:${this.session}:${++this.count}`,
      source,
      actorId,
      ...(actorName !== undefined && { actorName }),
      timestamp: this.now(),
      baseRevision: this.revision,
      replayProtocol: this.replayProtocol,
      intents,
    }
    let planned: PlannedChange<Result>
    try {
      planned = this.document.plan(transaction)
    } catch (error) {
      return rejected(notApplicable(error))
    }
    const { scopes, details } = planned
    if (planned.isNoop) return { applied: false, done: Promise.resolve({ status: 'noop' }) }
    const decision = this.leases.table.arbitrate(scopes)
    if (decision.state === 'contested') {
      const { holder, scopes: contested } = decision
      return rejected({ status: 'rejected', reason: 'contested', holder, scopes: contested })
    }
    let settle!: (outcome: EditOutcome) => void
    const done = new Promise<EditOutcome>((resolve) => (settle = resolve))
    const change: Change<Intent> = {
      transaction,
      scopes,
      details,
      uploads,
      origin,
      assets: this.assets ? this.document.media!.references(intents) : new Map(),
      settle,
      isSubmitted: false,
      wasSent: false,
      isStale: false,
      isRefused: false,
      isUploading: false,
      isReuploaded: false,
      isAccepted: false,
    }
    let result: Result
    try {
      result = this.shared.perform(change, planned)
    } catch (error) {
      return rejected(notApplicable(error))
    }
    if (!this.shared.local.includes(change))
      return { applied: false, result, done: Promise.resolve({ status: 'noop' }) }
    this.latest = transaction.id
    this.leases.changesMoved()
    this.submitReady()
    return { applied: true, result, done }
  }

  /** Tells this session's transactions from those of an earlier one of the same participant. */
  private readonly session = crypto.randomUUID().slice(0, 8)

  private readonly now = () => this.options.now?.() ?? Date.now()

  /** In order, and each only when those that it builds upon are confirmed: the service may refuse them. */
  private submitReady(): void {
    const open: Change<Intent>[] = []
    for (const next of Array.from(this.shared.local)) {
      let change = next
      if (this.ended || this.isPaused) return
      // It may have been put together with an earlier one.
      if (change.isAccepted || !this.shared.local.includes(change)) continue
      if (change.isSubmitted) {
        // It may have to be sent again, with its media.
        if (change.assets.size > 0) return
        open.push(change)
        continue
      }
      if (open.some((earlier) => this.isBuiltUpon(earlier, change))) return
      const decision = this.leases.table.arbitrate(change.scopes)
      if (change.wasSent && !change.isRefused && decision.state !== 'held') {
        // The service knows whether it has it. If not, it refuses it, because the lease is gone.
        this.submit(change)
        open.push(change)
        continue
      }
      if (decision.state === 'contested') {
        const { holder, scopes } = decision
        this.rollBack([change], { status: 'rejected', reason: 'contested', holder, scopes })
        return this.submitReady()
      }
      if (decision.state === 'acquire') {
        void this.acquire(change, decision.scopes)
        this.askAhead(change)
      }
      if (decision.state !== 'held') return
      // Until the document has all that was done before the lease, the edit may stand on something old.
      if (this.shared.hasGap || this.revision < this.leases.headRevision) return
      // By now it would be known if an earlier sending had arrived.
      if (change.wasSent && (change.isStale || change.after === undefined)) {
        // What was made of it since hides the other participant's edit in the same way.
        const built = this.shared.local.filter(
          (one) => !one.wasSent && !change.isGone && scopesOverlap(one.details, change.details),
        )
        this.rollBack([change, ...built], { status: 'rejected', reason: 'contested', scopes: change.scopes })
        return this.submitReady()
      }
      if (this.assets?.lacks(change.assets.keys())) return void this.upload(change)
      change = this.withWaiting(change, open)
      if (!change.isSubmitted) this.submit(change)
      open.push(change)
    }
  }

  private isBuiltUpon(earlier: Change<Intent>, later: Change<Intent>): boolean {
    const readBy = ({ transaction }: Change<Intent>) => this.document.partsRead?.(transaction.intents) ?? []
    return (
      scopesOverlap(earlier.scopes, later.scopes) ||
      scopesOverlap(earlier.scopes, readBy(later)) ||
      scopesOverlap(readBy(earlier), later.scopes) ||
      this.document.makesNames?.(earlier.transaction.intents) === true
    )
  }

  /** An edit that is about to be sent, with those after it that would only wait for its answer. */
  private withWaiting(first: Change<Intent>, open: readonly Change<Intent>[]): Change<Intent> {
    const { local } = this.shared
    const { transaction, origin } = first
    const isPlain = ({ wasSent, assets, transaction: { intents } }: Change<Intent>) =>
      !wasSent && assets.size === 0 && !this.document.commentsOf?.(intents).length
    if (!this.document.joined || !isPlain(first)) return first
    let { intents } = transaction
    let length = JSON.stringify(intents).length
    const parts = [first]
    for (const next of local.slice(local.indexOf(first) + 1, local.indexOf(first) + MOST_JOINED)) {
      const isSameAuthor = next.origin.source === origin.source && next.transaction.actorId === transaction.actorId
      const isFree =
        this.leases.table.arbitrate(next.scopes).state === 'held' &&
        !open.some(({ scopes }) => scopesOverlap(scopes, next.scopes))
      length += JSON.stringify(next.transaction.intents).length
      if (!isPlain(next) || !isSameAuthor || !isFree || length > LONGEST_JOINED) break
      const together = this.document.joined(intents, next.transaction.intents)
      if (!together) break
      intents = together
      parts.push(next)
    }
    if (parts.length === 1) return first
    const joined: Change<Intent> = {
      ...first,
      transaction: { ...transaction, intents },
      scopes: normalizeScopes(parts.flatMap(({ scopes }) => scopes)),
      details: [...new Set(parts.flatMap(({ details }) => details))],
      parts,
      settle: (outcome) => parts.forEach((part) => part.settle(outcome)),
    }
    return this.shared.join(parts, joined) ? joined : first
  }

  /** Edits of other parts, such as cells that are filled one after another, needn't wait for one answer each. */
  private askAhead(first: Change<Intent>): void {
    const { local } = this.shared
    const index = local.indexOf(first)
    const asked = [...first.scopes]
    for (const next of local.slice(index + 1, index + MOST_ASKED)) {
      const { scopes } = next
      if (next.wasSent || !scopes.every(this.isHeldBriefly) || scopesOverlap(scopes, asked)) return
      asked.push(...scopes)
      const decision = this.leases.table.arbitrate(scopes)
      if (decision.state === 'acquire') void this.acquire(next, decision.scopes)
    }
  }

  private async acquire(change: Change<Intent>, scopes: readonly string[]): Promise<void> {
    const denial = await this.leases.acquire(scopes)
    if (this.ended) return
    if (denial) {
      const { holder, scopes: denied = scopes } = denial
      const waiting = this.shared.local.filter((one) => !one.isSubmitted && scopesOverlap(one.scopes, denied))
      this.rollBack(waiting.length > 0 ? waiting : [change], {
        status: 'rejected',
        reason: 'lease-denied',
        ...(holder && { holder }),
        scopes: denied,
      })
    }
    this.leases.changesMoved()
    this.submitReady()
  }

  private async upload(change: Change<Intent>): Promise<void> {
    if (change.isUploading) return
    change.isUploading = true
    try {
      await this.assets!.upload(change.assets, change.uploads)
    } catch (error) {
      if (this.ended || !this.shared.local.includes(change)) return
      this.options.onAssetUploadError?.(error, change.transaction.id)
      const refusal = 'asset-upload-failed'
      this.rollBack([change], { status: 'rejected', reason: 'refused', refusal, message: messageOf(error) })
    } finally {
      change.isUploading = false
    }
    this.submitReady()
  }

  private submit(change: Change<Intent>): void {
    change.isSubmitted = true
    change.wasSent = true
    const { generation } = this
    const isCurrent = () => !this.ended && this.generation === generation && this.shared.local.includes(change)
    // The service knows by its id what it has already.
    persisting(
      () => this.adapter.submit(this.submissionOf(change)),
      (_, error) => isCurrent() && !isTooLarge(error),
    )
      .then(
        (reply) => isCurrent() && this.answered(change, reply),
        (error) => {
          if (!isCurrent()) return
          const refusal = 'payload-too-large'
          this.rollBack([change], { status: 'rejected', reason: 'refused', refusal, message: messageOf(error) })
        },
      )
      .catch((error: unknown) => this.report(error))
  }

  /** The change as it is by now: others may have moved what it is about. */
  private submissionOf(change: Change<Intent>): Submission<ReplayTransaction<Intent>> {
    const { revision: baseRevision } = this
    const { transaction, scopes } = change
    const commentSubmissions = this.commentsOf(change)
    return {
      transaction: { ...transaction, ...(this.document.namesScopes && { scopes }), baseRevision },
      transactionId: transaction.id,
      scopes,
      blockIds: [],
      exclusive: false,
      baseRevision,
      ...(commentSubmissions.length > 0 && { commentSubmissions }),
    }
  }

  private commentsOf({ transaction, origin }: Change<Intent>): readonly AddedComment[] {
    const { mentions = [], commentSource: source = 'composer' } = origin
    const { id: transactionId, actorId, actorName = actorId, intents } = transaction
    return (this.document.commentsOf?.(intents) ?? []).map(({ id, parentId, text }) => ({
      documentId: this.adapter.documentId ?? '',
      format: this.document.format,
      kind: parentId === undefined ? 'thread' : 'reply',
      threadId: parentId ?? id,
      messageId: id,
      transactionId,
      revision: this.revision,
      text,
      mentions,
      source,
      actor: { id: actorId, name: actorName },
    }))
  }

  private answered(change: Change<Intent>, reply: SubmissionReply): void {
    const { transaction } = change
    if (reply.acknowledged) {
      change.isAccepted = true
      const { revision, actorId = transaction.actorId, timestamp = transaction.timestamp } = reply
      const { actorName = transaction.actorName } = reply
      change.settle({ status: 'acknowledged', revision, transactionId: transaction.id })
      const stamps = { actorId, timestamp, ...(actorName !== undefined && { actorName }) }
      // What it has may be an earlier form, which it sends to everybody.
      if (!change.isUncertain) this.shared.receive(revision, { ...transaction, ...stamps }, true)
      this.submitReady()
      return this.tellStored()
    }
    const { refusal = 'lease-conflict', holder, scopes, assetIds } = reply
    if (refusal === 'unknown-asset' && this.assets && !change.isReuploaded) {
      change.isReuploaded = true
      change.isSubmitted = false
      this.assets.forget(assetIds?.length ? assetIds : change.assets.keys())
      this.leases.changesMoved()
      return this.submitReady()
    }
    if (refusal === 'lease-conflict' && !holder && !change.isRefused) {
      change.isRefused = true
      change.isSubmitted = false
      this.leases.loseOverlapping(scopes ?? change.scopes)
      // What is being given back may have waited for this change alone, which would wait for it in turn.
      this.leases.changesMoved()
      return this.submitReady()
    }
    this.rollBack([change], {
      status: 'rejected',
      reason: 'refused',
      refusal,
      ...(holder && { holder }),
      ...(scopes && { scopes }),
      ...(refusal !== 'lease-conflict' && { message: `The service refused the edit: ${refusal}` }),
    })
    if (scopes) this.leases.loseOverlapping(scopes)
    this.submitReady()
  }

  private acknowledge(change: Change<Intent>, revision: number): void {
    change.settle({ status: 'acknowledged', revision, transactionId: change.transaction.id })
    this.leases.changesMoved()
  }

  private rollBack(changes: readonly Change<Intent>[], outcome: Rejection): void {
    const isChanged = this.shared.withdraw(changes)
    for (const change of changes) this.refused(change, outcome)
    if (isChanged) this.options.onWithdrawn?.()
    this.leases.changesMoved()
  }

  private refused(change: Change<Intent>, given: Rejection): void {
    for (const { settle, transaction } of change.parts ?? [change]) {
      // Each edit has an outcome of its own, by which those who hear of it twice know it again.
      const outcome = { ...given }
      settle(outcome)
      this.tellRollback(transaction.id, outcome)
    }
  }

  /** Later, when the document is whole again. */
  private tellRollback(transactionId: string, outcome: Rejection): void {
    this.untold.push([transactionId, outcome])
    queueMicrotask(() => this.tellRollbacks())
  }

  /** Tells at once what the document has lost, to whoever is about to compare something with it. */
  tellRollbacks(): void {
    for (const [transactionId, outcome] of this.untold.splice(0)) this.options.onRollback?.(transactionId, outcome)
  }

  /** Edits that were made without knowing another participant's edit of the same things don't overwrite it. */
  private giveWay({ actorId, actorName }: ReplayTransaction<Intent>, stale: readonly Change<Intent>[]): void {
    for (const change of stale) change.isStale = true
    const open = stale.filter(({ wasSent, isRefused, isSubmitted }) => !wasSent || (isRefused && !isSubmitted))
    this.shared.drop(open)
    const holder = { participantId: actorId, ...(actorName !== undefined && { displayName: actorName }) }
    for (const change of open) {
      this.refused(change, { status: 'rejected', reason: 'contested', holder, scopes: change.scopes })
    }
  }

  private receive(message: ServiceMessage<ReplayTransaction<Intent>>): void {
    if (this.ended) return
    try {
      this.handle(message)
    } catch (error) {
      this.report(error, message)
    }
    this.tellStored()
  }

  /** Once for each stored version. */
  private tellStored(): void {
    const { base } = this.cursor
    if (!this.checkpointed || this.stored === base) return
    this.stored = base
    this.options.onStored?.()
  }

  private handle(message: ServiceMessage<ReplayTransaction<Intent>>): void {
    switch (message.type) {
      case 'transaction': {
        const { revision, participantId, transaction } = message.transaction
        const isOwn = participantId === this.adapter.participantId
        try {
          if (!isOwn) this.assets?.resolve(this.document.media!.references(transaction.intents))
        } catch (error) {
          // What can't be read is left out when its turn comes, as everybody leaves it out: nothing after it may wait.
          this.report(error, transaction)
        }
        this.shared.receive(revision, transaction, isOwn)
        return this.submitReady()
      }
      case 'presence':
        return this.showParticipants(message.participants)
      case 'lease-lost':
        return this.leases.lose(message.leaseId)
      case 'base-version-advanced': {
        const { versionId, throughRevision } = message
        if (this.cursor.advance({ versionId, throughRevision })) {
          this.options.onBaseVersionAdvanced?.(this.cursor.base!)
        }
        return
      }
      case 'reconnected':
        return void this.reconnect()
      case 'rejoin-required':
      case 'terminated':
        return void this.end(message.type)
    }
  }

  private showParticipants(participants: readonly ParticipantPresence[]): void {
    this.others = participants.filter(({ participantId }) => participantId !== this.adapter.participantId)
    this.leases.setRemoteTurns(this.others.flatMap(({ heldScopes = [] }) => heldScopes))
    this.leases.table.setRemoteHolds(
      this.others.flatMap(({ participantId, accountId, displayName, heldScopes = [] }): RemoteScopes[] => {
        const scopes = heldScopes.filter((scope) => !this.isHeldBriefly(scope) && !isTurn(scope))
        if (scopes.length === 0) return []
        const holder = { participantId, ...(accountId && { accountId }), ...(displayName && { displayName }) }
        return [{ holder, scopes }]
      }),
    )
    const own = participants.find(({ participantId }) => participantId === this.adapter.participantId)
    this.options.onParticipants?.(this.others, own)
    for (const listener of Array.from(this.participantListeners)) listener(this.others)
  }

  private async reconnect(): Promise<void> {
    const generation = ++this.generation
    this.isPaused = true
    this.ids.askAgain()
    await this.leases.reconcile()
    if (this.ended || this.generation !== generation) return
    for (const change of this.shared.local) if (!change.isAccepted) change.isSubmitted = false
    this.isPaused = false
    this.submitReady()
  }

  private report(error: unknown, message?: unknown): void {
    this.options.onError?.(error, message)
  }

  /** Gives back what this participant holds. What the service hasn't taken is not in the document afterwards. */
  leave(): Promise<void> {
    return this.end('left')
  }

  /** The same when the document has been closed. */
  protected documentClosed(): Promise<void> {
    this.isClosed = true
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
    this.unsubscribe()
    const open = this.shared.local.filter(({ isAccepted }) => !isAccepted)
    const { onUnshared } = this.options
    if (onUnshared && reason !== 'left' && open.length > 0) await onUnshared().catch((error) => this.report(error))
    this.assets?.end()
    // Who joins again begins with what the service has.
    const isChanged = !this.isClosed && this.shared.withdraw(open)
    for (const change of open) this.refused(change, { status: 'rejected', reason: 'ended' })
    if (isChanged) this.options.onWithdrawn?.()
    this.shared.dispose()
    this.participantListeners.clear()
    this.leases.end(reason === 'left')
    try {
      await this.adapter.close?.(reason)
    } catch {
      // The service learns of it by itself.
    }
    this.options.onEnded?.(reason)
  }
}

const notApplicable = (error: unknown): Rejection => ({
  status: 'rejected',
  reason: 'intent-not-applicable',
  message: messageOf(error),
  cause: error,
})

const rejected = (rejection: Rejection) => ({ applied: false, rejection, done: Promise.resolve(rejection) }) as const
