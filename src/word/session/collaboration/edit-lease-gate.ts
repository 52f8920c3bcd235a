import { headerFooterZoneId, type WordBlock, type WordDocument, WordEditorError } from '@/word/model'
import type { SelectionSnapshot } from '@/word/model'
import type { TransactionIntent, WordTransaction } from '../model'
import type { Acknowledgement } from './confirmation'
import { touchesBlock, type TransactionImpact } from './transaction-impact'
import type { WriteGuard } from './write-guard'

/** A participant, as the service describes one. Only passed on. */
export type LeaseHolder = unknown

export interface LeaseGrant {
  readonly granted?: true
  readonly leaseId: string
  readonly blockIds: readonly string[]
  readonly exclusive: boolean
  /** Milliseconds, by the gate's clock. */
  readonly expiresAt: number
}

export interface LeaseRefusal {
  readonly granted: false
  readonly holder?: LeaseHolder
  readonly blockIds?: readonly string[]
}

/** Where leases come from. */
export interface LeasePort {
  acquire(request: {
    readonly blockIds: readonly string[]
    readonly exclusive: boolean
  }): Promise<LeaseGrant | LeaseRefusal>
  /** Nothing when the lease is gone. */
  renew(leaseId: string): Promise<{ readonly expiresAt: number } | undefined>
  release(leaseId: string): Promise<unknown>
}

export interface LeaseClock {
  now(): number
  setTimeout(run: () => void, delay: number): unknown
  clearTimeout(timer: never): void
}

export interface ReadyTransaction {
  readonly transaction: Omit<WordTransaction, 'intents'> & { readonly intents: readonly TransactionIntent[] }
  readonly blockIds: readonly string[]
  readonly exclusive: boolean
  /** Steps back and forward without a plan can't be replayed by others. */
  readonly replayable: boolean
}

export interface LeaseRollback {
  /** "lost" when the session ended. */
  readonly reason: 'denied' | 'rejected' | 'lost'
  readonly transactionIds: readonly string[]
  /** Others have built on these: they stay in the document. */
  readonly unrevertedTransactionIds: readonly string[]
  readonly blockIds: readonly string[]
  readonly holder?: LeaseHolder
  readonly refusal?: unknown
  /** It was all typing, which is written in again when others pause. */
  readonly isKept?: boolean
}

export interface EditLeaseOptions {
  readonly adapter: LeasePort
  readonly clock?: LeaseClock
  readonly idleReleaseMs?: number
  readonly renewAheadMs?: number
  /** Every change needs the whole document. */
  readonly exclusiveSession?: boolean
  /**
   * People work in one block at the same time: where others are, it is held for single changes only, and whoever finds it
   * taken waits for it while the change is in the document already. Such changes are moved along, which `widen` is told.
   * Otherwise a block stays with whoever changed it last, and others are refused there until then.
   */
  readonly isBrief?: boolean
  readonly replayProtocol?: number
  readonly onChange?: () => void
  /** Told of every local change at once, before it has its leases. */
  readonly onCommitted?: (transaction: WordTransaction, impact: TransactionImpact) => void
  /** Told of every local change that isn't made, because others hold its paragraphs. */
  readonly onRefused?: (transaction: WordTransaction) => void
  /** Called in the order in which changes were made. */
  readonly onTransactionReady: (ready: ReadyTransaction) => void
  readonly onRollback?: (rollback: LeaseRollback) => void
}

/** What the gate needs of the editor. */
export interface LeasedEditor {
  getDocument(): WordDocument
  getSelection(): SelectionSnapshot | null
  undo(): unknown
  redo(): unknown
  readonly collaboration: {
    setWriteGuard(guard: WriteGuard | undefined): void
    confirmTransactions(confirmed: readonly Acknowledgement[]): void
    revertTransactions(ids: readonly string[]): unknown
  }
}

interface HeldLease {
  readonly leaseId: string
  readonly blockIds: Set<string>
  readonly exclusive: boolean
  expiresAt: number
  lastEditAt: number
  renewal?: unknown
  isReleasing: boolean
  readonly grantedAt: number
  /** Nothing new is done under it: it is given back when what was sent under it is confirmed. */
  isLeaving?: boolean
}

interface PendingTransaction {
  readonly transaction: WordTransaction
  blockIds: readonly string[]
  readonly exclusive: boolean
  isSubmitted: boolean
  /** It was sent while only the lease on the whole document covered it. */
  needsWhole?: boolean
}

interface RemoteHold {
  readonly holder: LeaseHolder
  readonly blockIds: readonly string[]
  readonly exclusive: boolean
}

interface Refusal {
  readonly blockIds?: readonly string[]
  readonly holder?: LeaseHolder
  readonly refusal?: unknown
}

const systemClock: LeaseClock = {
  now: () => Date.now(),
  setTimeout: (run, delay) => setTimeout(run, delay),
  clearTimeout: (timer) => clearTimeout(timer),
}
const MOST_RENEW_AHEAD_MS = 5000
/** How often something taken is asked for again. */
const PAUSE_MS = 200
/** Where others are at work, a block is given back after that long, however much more is typed, and for so long. */
const [MOST_BRIEF_MS, GAP_MS] = [2000, 600]
/** Others may be at work there all the same, or need it for a change from elsewhere. */
const LONGEST_HOLD_MS = 15_000
/** Longer than a lease lasts whose holder has lost the connection. The whole document may be taken for ever. */
const [LONGEST_WAIT_MS, LONGEST_WAIT_FOR_WHOLE_MS] = [60_000, 5000]
/** Timers with a longer delay go off at once. */
const LONGEST_DELAY = 2 ** 31 - 1

/** Each step that brings lists back or takes them away names all lists as it found them: only one can go at a time. */
const LISTS = 'lists'

const restoresLists = ({ replicatedIntents = [] }: WordTransaction) =>
  replicatedIntents.some(
    ({ command }) => command.type === 'document.restore' && command.plan.expectedUnits?.numberingDefinitions,
  )

const isHistoryStep = ({ intents }: Pick<WordTransaction, 'intents'>) =>
  intents.some(({ command }) => command.type === 'history.undo' || command.type === 'history.redo')

/**
 * Stands between an editor and the co-authoring service: a paragraph is changed at once, then leased, and only sent when
 * the lease is there. What the service refuses is taken back. Where blocks stay with whoever changed them last, undoing
 * waits for its leases instead.
 */
export class EditLeaseGate {
  readonly exclusiveSession: boolean
  private readonly clock: LeaseClock
  private readonly idleReleaseMs: number
  private readonly leases = new Map<string, HeldLease>()
  private readonly leaseByBlock = new Map<string, HeldLease>()
  private exclusiveLease: HeldLease | undefined
  private readonly requested = new Set<string>()
  private isExclusiveRequested = false
  private pending: PendingTransaction[] = []
  private remoteHolders = new Map<string, LeaseHolder>()
  private remoteExclusive: { readonly holder: LeaseHolder } | undefined
  /** Learned from refusals, until the service tells who holds what. */
  private readonly refusedHolders = new Map<string, LeaseHolder>()
  private waitingStep:
    | {
        readonly history: 'undo' | 'redo'
        readonly impact: TransactionImpact
        readonly exclusive: boolean
        readonly commits: number
        /** How often it was asked for meanwhile. */
        readonly times: number
      }
    | undefined
  private commits = 0
  /** The blocks in which others have their carets; nothing where that isn't known. */
  private visited: ReadonlySet<string> | undefined
  private nextRequest: unknown
  private waitingSince: number | undefined
  private sweepTimer: unknown
  private isOver = false

  constructor(
    private readonly editor: LeasedEditor,
    private readonly options: EditLeaseOptions,
  ) {
    this.exclusiveSession = options.exclusiveSession ?? false
    this.clock = options.clock ?? systemClock
    this.idleReleaseMs = options.idleReleaseMs ?? 5000
    const { replayProtocol } = options
    editor.collaboration.setWriteGuard({
      check: (transaction, impact, { history } = {}) => {
        try {
          this.check(impact, history)
        } catch (error) {
          if (!history) options.onRefused?.(transaction)
          throw error
        }
      },
      committed: (transaction, impact) => this.committed(transaction, impact),
      observe: (type) => {
        if (type === 'selection' || type === 'transaction' || type === 'history') this.sweep(false)
      },
      ...(replayProtocol !== undefined && { replayProtocol }),
    })
  }

  private get isBrief(): boolean {
    return this.options.isBrief === true && !this.exclusiveSession
  }

  /** A step back or forward is made when its blocks are free. */
  get isStepWaiting(): boolean {
    return this.waitingStep !== undefined && !this.isOver
  }

  /** Whether a question for a lease is open. */
  get isAsking(): boolean {
    return this.requested.size > 0 || this.isExclusiveRequested
  }

  get leaseIds(): readonly string[] {
    return [...this.leases.keys()]
  }

  knows(leaseId: string): boolean {
    return this.leases.has(leaseId)
  }

  get heldBlockIds(): readonly string[] {
    return [...this.leaseByBlock.keys()]
  }

  get pendingBlockIds(): readonly string[] {
    return [...this.requested]
  }

  get hasPendingTransactions(): boolean {
    return this.pending.length > 0
  }

  /** Who holds the block that an id names or lies in. Nothing when it's free, or this participant's. */
  holderOf(id: string): LeaseHolder {
    const blockId = this.blockOf(id)
    if (this.leaseByBlock.has(blockId)) return undefined
    if (this.remoteExclusive) return this.remoteExclusive.holder
    return this.remoteHolders.get(blockId) ?? this.refusedHolders.get(blockId)
  }

  canEdit(id: string): boolean {
    if (this.isBrief) return true
    const blockId = this.blockOf(id)
    if (this.holdsWhole || this.leaseByBlock.has(blockId)) return true
    if (this.remoteExclusive) return false
    if (this.exclusiveSession) return this.remoteHolders.size + this.refusedHolders.size === 0
    return !this.remoteHolders.has(blockId) && !this.refusedHolders.has(blockId)
  }

  setRemoteHolds(holds: readonly RemoteHold[]): void {
    this.remoteHolders = new Map(holds.flatMap(({ holder, blockIds }) => blockIds.map((id) => [id, holder] as const)))
    const exclusive = holds.findLast((hold) => hold.exclusive)
    this.remoteExclusive = exclusive && { holder: exclusive.holder }
    this.refusedHolders.clear()
  }

  /** Where the others are at work, by the ids of paragraphs; nothing when that isn't known of all. */
  setVisited(ids: readonly string[] | undefined): void {
    this.visited = ids && new Set(ids.map((id) => this.blockOf(id)))
    this.sweep(false)
  }

  /** A change that waits has moved to other paragraphs, too. Gives all blocks that it needs. */
  widen(transactionId: string, ids: readonly string[]): readonly string[] {
    const one = this.pending.find(({ transaction }) => transaction.id === transactionId)
    if (!one) return []
    one.blockIds = [...new Set([...one.blockIds, ...ids.map((id) => this.blockOf(id))])]
    return one.blockIds
  }

  /** The service has accepted a change, under its own stamps. */
  acknowledge(transactionId: string, stamps: Omit<Acknowledgement, 'transactionId'> = {}): void {
    const accepted = this.pending.find(({ transaction }) => transaction.id === transactionId)
    this.pending = this.pending.filter((one) => one !== accepted)
    if (this.isOver || !accepted) return
    this.editor.collaboration.confirmTransactions([{ ...stamps, transactionId }])
    if (accepted.exclusive) this.leaveWhole()
    this.sweep(false)
    // Later ones may have waited for this one's lease.
    this.submit()
  }

  /** The whole document is needed only for a moment. Whoever types on needs no more than their paragraphs. */
  private leaveWhole(): void {
    if (!this.exclusiveLease || this.exclusiveSession || this.pending.some((one) => one.exclusive)) return
    this.exclusiveLease.isLeaving = true
    this.requestForPending()
  }

  private get holdsWhole(): boolean {
    return this.exclusiveLease !== undefined && !this.exclusiveLease.isLeaving
  }

  /** The service has refused a change. */
  reject(transactionId: string, refusal: Refusal = {}): void {
    const refused = this.pending.find(({ transaction }) => transaction.id === transactionId)
    if (this.isOver || !refused) return
    const blockIds = refusal.blockIds ?? refused.blockIds
    for (const id of blockIds) {
      const lease = this.leaseByBlock.get(id)
      if (lease) this.forget(lease)
      if (refusal.holder !== undefined) this.refusedHolders.set(id, refusal.holder)
    }
    this.rollBack('rejected', blockIds, { ...refusal, withSubmitted: true, forced: (one) => one === refused })
  }

  /** Sends a change again; with `asksAgain`, under new leases, because the old ones had run out unseen. */
  retry(transactionId: string, { asksAgain = false }: { readonly asksAgain?: boolean } = {}): void {
    const refused = this.pending.find(({ transaction }) => transaction.id === transactionId)
    if (this.isOver || !refused) return
    refused.isSubmitted = false
    if (asksAgain) {
      for (const id of refused.blockIds) {
        const lease = this.leaseByBlock.get(id)
        if (lease) this.release(lease)
      }
      if (this.exclusiveLease) this.release(this.exclusiveLease)
      this.requestForPending()
    }
    this.submit()
  }

  /**
   * Somebody else has changed the same paragraphs before: takes back a change, and what was made upon it. Where changes are
   * moved along, and after a step back or forward, what was written since stays without it.
   */
  overtake(transactionId: string, holder?: LeaseHolder): void {
    const overtaken = this.pending.find(({ transaction }) => transaction.id === transactionId)
    if (this.isOver || !overtaken) return
    const isAlone = this.isBrief || isHistoryStep(overtaken.transaction)
    this.rollBack('denied', overtaken.blockIds, { holder, isAlone, forced: (one) => one === overtaken })
  }

  /** These changes are in the document no more, and aren't sent. */
  drop(transactionIds: readonly string[]): void {
    this.pending = this.pending.filter(({ transaction }) => !transactionIds.includes(transaction.id))
    this.sweep(false)
    this.submit()
  }

  /** Names the leases under which blocks can be changed now. */
  leaseIdsOf(blockIds: readonly string[]): string {
    const { exclusiveLease } = this
    return exclusiveLease?.leaseId ?? blockIds.map((id) => this.leaseByBlock.get(id)?.leaseId).join()
  }

  /** The service has taken a lease back. Tells whether it was held. */
  leaseLost(leaseId: string): boolean {
    const lease = this.leases.get(leaseId)
    if (this.isOver || !lease || lease.isReleasing) return false
    this.lose(lease)
    return true
  }

  /** After a reconnection: leases that the service no longer knows are lost. */
  reconcile(leaseIds: readonly string[]): void {
    const known = new Set(leaseIds)
    for (const { leaseId } of this.leases.values()) if (!known.has(leaseId)) this.leaseLost(leaseId)
  }

  /** Sends everything again that wasn't acknowledged. */
  resubmit(): void {
    for (const one of this.pending) one.isSubmitted = false
    // Questions that were on their way may never be answered.
    this.requested.clear()
    this.isExclusiveRequested = false
    this.requestForPending()
    this.submit()
    this.sweep(false)
  }

  releaseIdle(): void {
    this.sweep(true)
  }

  /** The session has ended: changes that nobody accepted are taken back. */
  abandon({ releases = false }: { readonly releases?: boolean } = {}): void {
    if (this.isOver) return
    for (const lease of this.leases.values()) {
      if (releases) this.release(lease)
      else this.forget(lease)
    }
    this.rollBack('lost', [], { withSubmitted: true, forced: () => true })
    this.end()
  }

  async dispose(): Promise<void> {
    if (this.isOver) return
    this.end()
    const held = [...this.leases.values()]
    for (const lease of held) this.forget(lease)
    await Promise.allSettled(held.map(({ leaseId }) => this.options.adapter.release(leaseId)))
  }

  private end(): void {
    this.isOver = true
    this.clock.clearTimeout(this.sweepTimer as never)
    this.clock.clearTimeout(this.nextRequest as never)
    this.editor.collaboration.setWriteGuard(undefined)
  }

  private blockOf(id: string): string {
    if (id === headerFooterZoneId || this.leaseByBlock.has(id)) return id
    const ids = new Set([id])
    return this.editor.getDocument().blocks.find((block: WordBlock) => touchesBlock(block, ids))?.id ?? id
  }

  private check(impact: TransactionImpact, history: 'undo' | 'redo' | undefined): void {
    const { blockIds, createdBlockIds } = impact
    const exclusive = this.exclusiveSession || impact.exclusive
    if (!exclusive && blockIds.length + createdBlockIds.length === 0) {
      throw new WordEditorError('InvalidLeaseScope', 'A document change requires block IDs or an exclusive lease.')
    }
    const refuse = (message: string, holder: LeaseHolder, ids: readonly string[]) =>
      new WordEditorError('PermissionDenied', message, { reason: 'leaseHeld', holder, blockIds: ids })
    if (this.remoteExclusive && (exclusive || !this.isBrief)) {
      throw refuse('Another participant is editing the whole document.', this.remoteExclusive.holder, blockIds)
    }
    const holders = new Map([...this.refusedHolders, ...this.remoteHolders])
    if (exclusive && holders.size > 0) {
      const message = 'This edit needs the whole document, and other participants are editing parts of it.'
      throw refuse(message, [...this.remoteHolders.values(), ...holders.values()][0], [...holders.keys()])
    }
    const held = exclusive || this.isBrief ? [] : blockIds.filter((id) => !this.leaseByBlock.has(id) && holders.has(id))
    if (held.length > 0) throw refuse('Another participant is editing this paragraph.', holders.get(held[0]!), held)
    if (!history || this.isBrief || this.covers(blockIds, exclusive)) return
    const { waitingStep: asked, commits } = this
    const isSame = asked?.history === history && asked.commits === commits
    this.waitingStep = { history, impact, exclusive, commits, times: isSame ? asked.times + 1 : 1 }
    this.request(blockIds, exclusive)
    const message = 'Undo waits for the lease on the paragraphs it restores.'
    throw new WordEditorError('PermissionDenied', message, { reason: 'leasePending', blockIds })
  }

  private covers(blockIds: readonly string[], exclusive: boolean): boolean {
    return this.holdsWhole || (!exclusive && blockIds.every((id) => this.leaseByBlock.has(id)))
  }

  private committed(transaction: WordTransaction, impact: TransactionImpact): void {
    const lists = this.isBrief && restoresLists(transaction) ? [LISTS] : []
    const blockIds = [...new Set([...impact.blockIds, ...impact.createdBlockIds, ...lists])]
    const exclusive = this.exclusiveSession || impact.exclusive
    this.pending.push({ transaction, blockIds, exclusive, isSubmitted: false })
    this.options.onCommitted?.(transaction, impact)
    this.commits++
    const now = this.clock.now()
    for (const lease of this.leases.values()) {
      if (lease.exclusive || blockIds.some((id) => lease.blockIds.has(id))) lease.lastEditAt = now
    }
    if (!this.isBrief) this.request(blockIds, exclusive)
    this.submit()
    this.scheduleSweep()
    this.options.onChange?.()
  }

  private requestForPending(): void {
    if (this.isBrief) this.requestNext()
    else for (const one of this.pending) if (!one.isSubmitted) this.request(one.blockIds, one.exclusive)
  }

  /** Asks for all that the next change needs, and for nothing that others may need before it is its turn. */
  private requestNext(): void {
    const next = this.pending.find((one) => !one.isSubmitted)
    if (!next || this.isOver || this.nextRequest !== undefined) return
    const isLeaving = [...this.leases.values()].some(
      (lease) =>
        lease.isLeaving && !lease.exclusive && (next.exclusive || next.blockIds.some((id) => lease.blockIds.has(id))),
    )
    // It is asked for again when the others have had their chance.
    if (!isLeaving) this.request(next.blockIds, next.exclusive)
  }

  private requestLater(delay: number): void {
    this.clock.clearTimeout(this.nextRequest as never)
    // Two who wait for one another don't go on in step.
    this.nextRequest = this.clock.setTimeout(
      () => {
        this.nextRequest = undefined
        this.requestNext()
      },
      delay * (1 + Math.random() / 2),
    )
  }

  private request(blockIds: readonly string[], exclusive: boolean): void {
    if (this.holdsWhole || (exclusive && this.isExclusiveRequested)) return
    const missing = exclusive ? [] : blockIds.filter((id) => !this.leaseByBlock.has(id) && !this.requested.has(id))
    if (!exclusive && missing.length === 0) return
    for (const id of missing) this.requested.add(id)
    if (exclusive) this.isExclusiveRequested = true
    this.options.onChange?.()
    const wanted = exclusive ? blockIds : missing
    this.options.adapter.acquire({ blockIds: missing, exclusive }).then(
      (answer) => this.answered(answer, wanted, exclusive),
      () => this.answered({ granted: false }, wanted, exclusive),
    )
  }

  private answered(answer: LeaseGrant | LeaseRefusal, wanted: readonly string[], exclusive: boolean): void {
    if (exclusive) this.isExclusiveRequested = false
    else for (const id of wanted) this.requested.delete(id)
    if (answer.granted === false) this.denied(answer, wanted, exclusive)
    else if (this.isOver) void this.options.adapter.release(answer.leaseId).catch(() => undefined)
    else this.granted(answer)
    if (!this.isOver) this.options.onChange?.()
  }

  private granted({ leaseId, blockIds, exclusive, expiresAt }: LeaseGrant): void {
    const lease: HeldLease = {
      leaseId,
      blockIds: new Set(blockIds),
      exclusive,
      expiresAt,
      lastEditAt: this.clock.now(),
      grantedAt: this.clock.now(),
      isReleasing: false,
    }
    this.waitingSince = undefined
    for (const id of blockIds) {
      const earlier = this.leaseByBlock.get(id)
      earlier?.blockIds.delete(id)
      if (earlier && !earlier.exclusive && earlier.blockIds.size === 0) this.release(earlier)
      this.leaseByBlock.set(id, lease)
      this.refusedHolders.delete(id)
    }
    this.leases.set(leaseId, lease)
    if (exclusive) this.exclusiveLease = lease
    this.scheduleRenewal(lease)
    this.scheduleSweep()
    this.submit()
    this.makeWaitingStep()
    // What it was for may be gone.
    if (this.isBrief) this.sweep(false)
  }

  private makeWaitingStep(): void {
    const step = this.waitingStep
    if (!step || !this.covers(step.impact.blockIds, step.exclusive)) return
    this.waitingStep = undefined
    if (step.commits !== this.commits) return
    let { times } = step
    try {
      for (; times > 0; times--) this.editor[step.history]()
    } catch {
      // The history has changed meanwhile, and the person sees that the step wasn't made; or it waits for other blocks.
      this.askForMore(times)
    }
  }

  private askForMore(times: number): void {
    if (this.waitingStep) this.waitingStep = { ...this.waitingStep, times }
  }

  private denied({ holder, blockIds }: LeaseRefusal, wanted: readonly string[], exclusive: boolean): void {
    if (this.isOver || (this.isBrief && this.waitsFor(exclusive))) return
    this.waitingStep = undefined
    const refused = blockIds ?? wanted
    if (holder !== undefined) for (const id of refused) this.refusedHolders.set(id, holder)
    this.rollBack('denied', exclusive ? wanted : refused, {
      holder,
      forced: (one) => exclusive && one.exclusive && !one.isSubmitted,
    })
    this.requestForPending()
  }

  /** Whoever waits keeps nothing for which others may wait. False when it has taken too long. */
  private waitsFor(whole: boolean): boolean {
    const now = this.clock.now()
    this.waitingSince ??= now
    if (now - this.waitingSince > (whole ? LONGEST_WAIT_FOR_WHOLE_MS : LONGEST_WAIT_MS)) {
      this.waitingSince = undefined
      return false
    }
    for (const lease of this.leases.values()) if (!this.isInUse(lease)) this.release(lease)
    this.requestLater(PAUSE_MS)
    return true
  }

  /** Whether something was sent under a lease and isn't confirmed. */
  private isInUse(lease: HeldLease): boolean {
    return this.pending.some(
      (one) => one.isSubmitted && (lease.exclusive || one.blockIds.some((id) => lease.blockIds.has(id))),
    )
  }

  /** In order: a later change never overtakes an earlier one. */
  private submit(): void {
    for (const one of this.pending) {
      if (one.isSubmitted) continue
      if (this.isOver || !this.covers(one.blockIds, one.exclusive)) break
      one.isSubmitted = true
      one.needsWhole = one.exclusive || !one.blockIds.every((id) => this.leaseByBlock.has(id))
      const { transaction, blockIds, exclusive } = one
      const intents = transaction.replicatedIntents ?? transaction.intents
      this.options.onTransactionReady({
        transaction: { ...transaction, intents },
        blockIds,
        exclusive,
        replayable: transaction.replicatedIntents !== undefined || !isHistoryStep(transaction),
      })
    }
    if (this.isBrief) this.requestNext()
  }

  private scheduleRenewal(lease: HeldLease): void {
    const left = lease.expiresAt - this.clock.now()
    const ahead = this.options.renewAheadMs ?? Math.min(MOST_RENEW_AHEAD_MS, left / 2)
    const delay = Math.min(Math.max(0, left - ahead), LONGEST_DELAY)
    lease.renewal = this.clock.setTimeout(() => void this.renew(lease), delay)
  }

  private async renew(lease: HeldLease): Promise<void> {
    const answer = await this.options.adapter.renew(lease.leaseId).catch(() => undefined)
    if (this.isOver || lease.isReleasing || this.leases.get(lease.leaseId) !== lease) return
    if (!answer) return this.lose(lease)
    lease.expiresAt = answer.expiresAt
    this.scheduleRenewal(lease)
  }

  private forget(lease: HeldLease): void {
    this.clock.clearTimeout(lease.renewal as never)
    this.leases.delete(lease.leaseId)
    for (const id of lease.blockIds) if (this.leaseByBlock.get(id) === lease) this.leaseByBlock.delete(id)
    if (this.exclusiveLease === lease) this.exclusiveLease = undefined
  }

  /** Changes under it stay: the lease is asked for again, and only its refusal takes them back. */
  private lose(lease: HeldLease): void {
    this.forget(lease)
    this.requestForPending()
    this.options.onChange?.()
  }

  /** Takes back the changes in some blocks, and all that were made upon them. */
  private rollBack(
    reason: LeaseRollback['reason'],
    blockIds: readonly string[],
    options: Refusal & {
      readonly withSubmitted?: boolean
      /** Nothing but what is forced. */
      readonly isAlone?: boolean
      readonly forced: (one: PendingTransaction) => boolean
    },
  ): void {
    const blocks = new Set(blockIds)
    const taken: PendingTransaction[] = []
    let hasTracking = false
    for (const one of this.pending) {
      const isOpen = !options.isAlone && (!one.isSubmitted || options.withSubmitted)
      const follows = hasTracking || one.blockIds.some((id) => blocks.has(id))
      if (!options.forced(one) && !(isOpen && follows)) continue
      taken.push(one)
      for (const id of one.blockIds) blocks.add(id)
      hasTracking ||= one.transaction.commands.some(({ type }) => type === 'tracking.set')
    }
    this.pending = this.pending.filter((one) => !taken.includes(one))
    const revertible = taken
      .filter(({ transaction }) => !isHistoryStep(transaction))
      .map(({ transaction }) => transaction.id)
    let reverted: readonly string[] = revertible
    try {
      if (revertible.length > 0) this.editor.collaboration.revertTransactions(revertible)
    } catch (error) {
      if (!(error instanceof WordEditorError) || error.details?.reason !== 'historyConflict') throw error
      reverted = []
    }
    const ids = taken.map(({ transaction }) => transaction.id)
    if (taken.length > 0) {
      this.options.onRollback?.({
        reason,
        transactionIds: reverted,
        unrevertedTransactionIds: ids.filter((id) => !reverted.includes(id)),
        blockIds: [...blocks],
        ...(options.holder !== undefined && { holder: options.holder }),
        ...(options.refusal !== undefined && { refusal: options.refusal }),
      })
    }
    const present = new Set(this.editor.getDocument().blocks.map((block) => block.id))
    for (const lease of this.leases.values()) {
      const isGone = ![...lease.blockIds].some((id) => id === headerFooterZoneId || present.has(id))
      if (!lease.exclusive && isGone) this.release(lease)
    }
    this.submit()
  }

  private release(lease: HeldLease): void {
    lease.isReleasing = true
    this.forget(lease)
    this.options.onChange?.()
    void this.options.adapter.release(lease.leaseId).catch(() => undefined)
    if (lease.isLeaving && this.isBrief) this.requestLater(GAP_MS)
  }

  /** Whether others may wait for a lease. */
  private isVisited({ blockIds }: HeldLease): boolean {
    const { visited } = this
    return this.isBrief && (!visited || [...blockIds].some((id) => id === headerFooterZoneId || visited.has(id)))
  }

  /** Has later changes wait for a new lease. */
  private beginLeaving(lease: HeldLease): void {
    lease.isLeaving = true
    for (const id of lease.blockIds) if (this.leaseByBlock.get(id) === lease) this.leaseByBlock.delete(id)
  }

  /** Gives back what this participant no longer works on. */
  private sweep(isForced: boolean): void {
    if (this.isOver || this.leases.size === 0) return
    const selection = this.editor.getSelection()
    const selected = selection && new Set([selection.anchor, selection.focus].map((end) => this.blockOf(end.blockId)))
    const now = this.clock.now()
    for (const lease of this.leases.values()) {
      const isNeeded = lease.exclusive
        ? this.pending.some((one) => !lease.isLeaving || one.needsWhole)
        : lease.isLeaving
          ? this.isInUse(lease)
          : this.pending.some((one) => one.blockIds.some((id) => lease.blockIds.has(id)))
      const isVisited = !lease.exclusive && this.isVisited(lease)
      if (isNeeded) {
        const longest = isVisited ? MOST_BRIEF_MS : LONGEST_HOLD_MS
        if (this.isBrief && !lease.exclusive && now - lease.grantedAt > longest) this.beginLeaving(lease)
        continue
      }
      const isLeft =
        !lease.exclusive &&
        selected !== null &&
        ![...lease.blockIds].some((id) => selected.has(id) || id === headerFooterZoneId)
      if (isForced || isLeft || isVisited || lease.isLeaving || now - lease.lastEditAt >= this.idleReleaseMs)
        this.release(lease)
    }
  }

  private scheduleSweep(): void {
    this.clock.clearTimeout(this.sweepTimer as never)
    this.sweepTimer = this.clock.setTimeout(() => {
      this.sweep(false)
      if (this.leases.size > 0) this.scheduleSweep()
    }, this.idleReleaseMs)
  }
}

export const createEditLeaseGate = (editor: LeasedEditor, options: EditLeaseOptions) =>
  new EditLeaseGate(editor, options)
