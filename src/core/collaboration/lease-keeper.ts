import type { LeaseDenial, LeaseGrant, LeasePort } from './adapter'
import { Interruption } from './interruption'
import { LeaseTable } from './lease-table'
import { persisting } from './persisting'
import { parseScopeId, scopeId, scopesOverlap } from './scope-id'

export interface LeaseKeeperOptions {
  /** How long before its end a lease is renewed, perhaps by the time that it has left. */
  readonly renewMarginMs?: number | ((left: number) => number)
  /** How long a lease outlives the last change under it. */
  readonly leaseIdleMs?: number
  readonly now: () => number
  /** Parts that many people need: they are held for single changes only. */
  readonly isHeldBriefly?: (scope: string) => boolean
  /** What the unconfirmed changes need, and whether each is on its way. */
  readonly needs: () => readonly { readonly scopes: readonly string[]; readonly isSubmitted: boolean }[]
  readonly onLost: () => void
}

const LONGEST_DELAY = 2 ** 31 - 1
const MOST_RELEASES = 5
const PAUSE_MS = 200
/** What is held for single changes is given back after that long, however many more are made, and for so long. */
const [MOST_BRIEF_MS, GAP_MS] = [2000, 600]
/** Longer than a lease lasts whose holder has lost the connection. */
const LONGEST_WAIT_MS = 60_000
/** Whoever has waited for so long is next. Others hold back then, though not for longer than their question may take. */
const [PATIENCE_MS, MOST_COURTESY_MS] = [1500, 5000]
/**
 * Whoever has waited for a part holds one by this name, where nothing of the document stands. So others see it: a whole
 * sheet would never be free while several people change its cells by turns.
 */
const TURN = scopeId(['turn', '-']).slice(0, -1)

export const isTurn = (scope: string): boolean => scope.startsWith(TURN)

const pause = (delay: number) => new Promise<void>((resolve) => later(resolve, delay))

type Timer = ReturnType<typeof setTimeout>

/** Runs later, and doesn't keep a program alive that has nothing else to do. */
function later(run: () => void, delay: number): Timer {
  const timer = setTimeout(run, Math.min(Math.max(0, delay), LONGEST_DELAY))
  // Only Node.js has it.
  ;(timer as { unref?: () => void }).unref?.()
  return timer
}

/** Renews leases in time, gives back those that nothing needs any more, and tells of those that are lost. */
export class LeaseKeeper {
  readonly table = new LeaseTable()
  /** Changes up to here were made before this participant's leases began. */
  headRevision = 0
  private readonly renewals = new Map<string, Timer>()
  private readonly idle = new Map<string, Timer>()
  /** Leases under which nothing new is done. They are given back when what was sent under them is confirmed. */
  private readonly leaving = new Map<string, readonly string[]>()
  private interruption = new Interruption()
  /** When leases for single changes began. */
  private readonly begun = new Map<string, number>()
  private isOver = false
  /** A question for a lease has failed, perhaps after it was granted. */
  private hasUnknown = false
  /** What others have waited for. */
  private awaited: readonly string[] = []
  /** Leases that tell others the same of this participant. */
  private readonly turns = new Set<string>()

  constructor(
    private readonly port: LeasePort,
    private readonly options: LeaseKeeperOptions,
  ) {}

  /** Settles when the service has answered. Gives its denial; nothing when the leases are held or have to be asked for again. */
  async acquire(scopes: readonly string[]): Promise<LeaseDenial | undefined> {
    const { isHeldBriefly = () => false } = this.options
    const parts = [scopes.filter(isHeldBriefly), scopes.filter((scope) => !isHeldBriefly(scope))]
    const answers = await Promise.all(parts.map(async (part) => (part.length > 0 ? this.ask(part) : undefined)))
    return answers.find((answer) => answer)
  }

  private async ask(scopes: readonly string[]): Promise<LeaseDenial | undefined> {
    const token = this.table.beginAcquire(scopes)
    const { interruption } = this
    // A question that doesn't get through is no refusal.
    const isCurrent = () => !this.isOver && this.interruption === interruption
    const asked = this.askUntilFree(scopes, isCurrent).catch((): LeaseDenial => ({ granted: false }))
    const answer = await Promise.race([asked, interruption.promise])
    this.table.endAcquire(token)
    if (this.hasUnknown) void this.releaseUnknown()
    if (!answer) {
      void asked.then((late) => late.granted && !this.table.lease(late.leaseId) && this.release(late.leaseId))
      return undefined
    }
    if (!answer.granted) return { ...answer, scopes: answer.scopes ?? scopes }
    if (this.isOver) this.release(answer.leaseId)
    else this.grant({ ...answer, scopes: answer.scopes ?? scopes })
    return undefined
  }

  /** What everybody holds only briefly is worth waiting for. */
  private async askUntilFree(
    scopes: readonly string[],
    isCurrent: () => boolean,
  ): Promise<(LeaseGrant & { readonly granted: true }) | LeaseDenial> {
    const ask = () => this.port.acquire({ scopes, blockIds: [], exclusive: false })
    const goesOn = () => {
      this.hasUnknown = true
      return isCurrent()
    }
    if (this.isBrief(scopes) && this.isLeaving(scopes)) await this.letOthersIn(scopes, isCurrent)
    const begin = performance.now()
    let turn: string | undefined
    try {
      for (;;) {
        if (turn === undefined) await this.letWaitingIn(scopes, isCurrent)
        const answer = await persisting(ask, goesOn)
        const isTaken = () => this.table.remoteHolderOf(scopes) !== undefined
        const waited = performance.now() - begin
        if (answer.granted || !this.isBrief(scopes) || waited > LONGEST_WAIT_MS || isTaken()) return answer
        this.releaseUnused()
        if (turn === undefined && waited > PATIENCE_MS) turn = await this.takeTurn(scopes)
        await pause(PAUSE_MS)
        if (!isCurrent() || isTaken()) return answer
      }
    } finally {
      if (turn !== undefined) this.turns.delete(turn)
      if (turn !== undefined) this.release(turn)
    }
  }

  /** Nothing while somebody else waits for the same. */
  private async takeTurn(scopes: readonly string[]): Promise<string | undefined> {
    const turn = { scopes: scopes.map((scope) => scopeId(['turn', scope])), blockIds: [], exclusive: false }
    const answer = await this.port.acquire(turn).catch(() => undefined)
    if (!answer?.granted) return undefined
    this.turns.add(answer.leaseId)
    return answer.leaseId
  }

  /** What others hold, as far as it tells what they wait for. */
  setRemoteTurns(scopes: readonly string[]): void {
    this.awaited = scopes.filter(isTurn).map((scope) => parseScopeId(scope)[0]!.key!)
  }

  private async letWaitingIn(scopes: readonly string[], isCurrent: () => boolean): Promise<void> {
    const end = performance.now() + MOST_COURTESY_MS
    while (this.isBrief(scopes) && scopesOverlap(this.awaited, scopes) && isCurrent() && performance.now() < end) {
      this.releaseUnused()
      await pause(PAUSE_MS)
    }
  }

  /** Who waits for something keeps nothing for which others may wait. */
  private releaseUnused(): void {
    const sent = this.options.needs().filter(({ isSubmitted }) => isSubmitted)
    for (const { leaseId, scopes } of this.table.leases()) {
      if (!this.isBrief(scopes) || sent.some((change) => scopesOverlap(change.scopes, scopes))) continue
      this.forget(leaseId)
      this.release(leaseId)
    }
  }

  /** Who has just had these parts for long gives others a chance to ask for them. */
  private async letOthersIn(scopes: readonly string[], isCurrent: () => boolean): Promise<void> {
    while (this.isLeaving(scopes) && isCurrent()) await pause(PAUSE_MS)
    await pause(GAP_MS)
  }

  private isLeaving(scopes: readonly string[]): boolean {
    return [...this.leaving.values()].some((held) => scopesOverlap(held, scopes))
  }

  /** Where an answer was lost, the service may hold a lease of which nobody knows. */
  private async releaseUnknown(): Promise<void> {
    if (this.table.isAsking) return
    this.hasUnknown = false
    const held = await this.port.held?.().catch(() => {
      this.hasUnknown = true
      return undefined
    })
    if (!held || this.isOver) return
    // One of them may be the answer to a question that is still open.
    if (this.table.isAsking) this.hasUnknown = true
    else for (const { leaseId } of held) if (!this.isKnown(leaseId)) this.release(leaseId)
  }

  private isKnown(leaseId: string): boolean {
    return this.table.lease(leaseId) !== undefined || this.leaving.has(leaseId) || this.turns.has(leaseId)
  }

  private release(leaseId: string): void {
    // Whatever never arrives ends by itself at the service.
    void persisting(
      () => this.port.release(leaseId),
      (failures) => failures < MOST_RELEASES,
    ).catch(() => undefined)
  }

  grant({ leaseId, expiresAt, scopes, headRevision = 0 }: LeaseGrant): void {
    const kept = scopes ?? this.table.lease(leaseId)?.scopes ?? []
    for (const removed of this.table.grant({ leaseId, expiresAt, scopes: kept })) {
      this.forget(removed)
      this.release(removed)
    }
    if (this.isBrief(kept) && !this.begun.has(leaseId)) this.begun.set(leaseId, performance.now())
    this.headRevision = Math.max(this.headRevision, headRevision)
    this.stopRenewing(leaseId)
    const { now, renewMarginMs = 5000 } = this.options
    const left = expiresAt - now()
    const margin = typeof renewMarginMs === 'function' ? renewMarginMs(left) : renewMarginMs
    // Short leases aren't renewed all the time.
    const delay = left - Math.min(margin, left / 2)
    this.renewals.set(
      leaseId,
      later(() => void this.renew(leaseId), delay),
    )
  }

  private async renew(leaseId: string): Promise<void> {
    const isOpen = () => !this.isOver && this.options.now() < (this.table.lease(leaseId)?.expiresAt ?? 0)
    const answer = await persisting(() => this.port.renew(leaseId), isOpen).catch(() => undefined)
    if (this.isOver || !this.table.lease(leaseId)) return
    if (answer) this.grant(answer)
    else this.lose(leaseId)
  }

  /** To be called whenever unconfirmed changes begin or end. Each lease goes by the changes under itself alone. */
  changesMoved(): void {
    if (this.isOver) return
    const { leaseIdleMs = 15_000 } = this.options
    for (const { leaseId, scopes } of this.table.leases()) {
      const isOverdue = performance.now() - (this.begun.get(leaseId) ?? Infinity) > MOST_BRIEF_MS
      if (this.isNeeded(scopes) && !isOverdue) {
        clearTimeout(this.idle.get(leaseId))
        this.idle.delete(leaseId)
      } else if (this.isBrief(scopes)) {
        this.forget(leaseId)
        this.leaving.set(leaseId, scopes)
      } else if (!this.idle.has(leaseId)) {
        this.idle.set(
          leaseId,
          later(() => this.releaseIdle(leaseId), leaseIdleMs),
        )
      }
    }
    const sent = this.options.needs().filter(({ isSubmitted }) => isSubmitted)
    for (const [leaseId, scopes] of this.leaving) {
      if (sent.some((change) => scopesOverlap(change.scopes, scopes))) continue
      this.leaving.delete(leaseId)
      this.release(leaseId)
    }
  }

  private isBrief(scopes: readonly string[]): boolean {
    return scopes.some((scope) => this.options.isHeldBriefly?.(scope))
  }

  /** What is held briefly isn't kept for changes that need less. */
  private isNeeded(scopes: readonly string[]): boolean {
    const { needs, isHeldBriefly } = this.options
    const isBrief = this.isBrief(scopes)
    return needs().some((change) => {
      const needed = isBrief ? change.scopes.filter((scope) => isHeldBriefly!(scope)) : change.scopes
      return scopesOverlap(needed, scopes)
    })
  }

  private releaseIdle(leaseId: string): void {
    this.idle.delete(leaseId)
    const lease = this.table.lease(leaseId)
    if (!lease || this.isOver || this.isNeeded(lease.scopes)) return
    this.forget(leaseId)
    this.release(leaseId)
  }

  /** The service no longer honours a lease. */
  lose(leaseId: string): void {
    if (this.forget(leaseId)) this.options.onLost()
  }

  loseOverlapping(scopes: readonly string[]): void {
    for (const leaseId of this.table.leasesConflictingWith(scopes)) this.lose(leaseId)
  }

  /** After a reconnection: asks what the service still holds. Answers that were on their way don't count. */
  async reconcile(): Promise<void> {
    this.interruption.end()
    this.interruption = new Interruption()
    this.leaving.clear()
    const held = await this.port.held?.().catch(() => undefined)
    if (!held || this.isOver) return
    const known = new Set(held.map(({ leaseId }) => leaseId))
    for (const { leaseId } of this.table.leases()) if (!known.has(leaseId)) this.lose(leaseId)
    for (const grant of held) {
      if (this.table.lease(grant.leaseId)) this.grant(grant)
      // Nobody knows which changes of others came before it.
      else this.release(grant.leaseId)
    }
  }

  /** Doesn't wait for the service, which a broken connection may keep from answering. */
  end(isReleasing: boolean): void {
    this.isOver = true
    for (const { leaseId } of this.table.leases()) {
      this.forget(leaseId)
      if (isReleasing) this.release(leaseId)
    }
    if (isReleasing) for (const leaseId of this.leaving.keys()) this.release(leaseId)
    this.leaving.clear()
  }

  private forget(leaseId: string): readonly string[] | undefined {
    this.stopRenewing(leaseId)
    clearTimeout(this.idle.get(leaseId))
    this.idle.delete(leaseId)
    this.begun.delete(leaseId)
    return this.table.forget(leaseId)
  }

  private stopRenewing(leaseId: string): void {
    clearTimeout(this.renewals.get(leaseId))
    this.renewals.delete(leaseId)
  }
}
