import type { LeaseDenial, LeaseGrant, LeasePort } from './adapter'
import { Interruption } from './interruption'
import { LeaseTable } from './lease-table'

export interface LeaseKeeperOptions {
  /** How long before its end a lease is renewed, perhaps by the time that it has left. */
  readonly renewMarginMs?: number | ((left: number) => number)
  /** How long a lease outlives the last change under it. */
  readonly leaseIdleMs?: number
  readonly now: () => number
  /** Whether an unconfirmed change needs these scopes. */
  readonly isNeeded: (scopes: readonly string[]) => boolean
  readonly onLost: () => void
}

const LONGEST_DELAY = 2 ** 31 - 1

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
  private interruption = new Interruption()
  private isOver = false

  constructor(
    private readonly port: LeasePort,
    private readonly options: LeaseKeeperOptions,
  ) {}

  /** Settles when the service has answered. Gives its denial; nothing when the lease is held or has to be asked for again. */
  async acquire(scopes: readonly string[]): Promise<LeaseDenial | undefined> {
    const token = this.table.beginAcquire(scopes)
    const asked = this.port
      .acquire({ scopes, blockIds: [], exclusive: false })
      .catch((): LeaseDenial => ({ granted: false }))
    const answer = await Promise.race([asked, this.interruption.promise])
    this.table.endAcquire(token)
    if (!answer) {
      void asked.then((late) => late.granted && !this.table.lease(late.leaseId) && this.release(late.leaseId))
      return undefined
    }
    if (!answer.granted) return answer
    if (this.isOver) this.release(answer.leaseId)
    else this.grant({ ...answer, scopes: answer.scopes ?? scopes })
    return undefined
  }

  private release(leaseId: string): void {
    void this.port.release(leaseId).catch(() => undefined)
  }

  grant({ leaseId, expiresAt, scopes, headRevision = 0 }: LeaseGrant): void {
    const kept = scopes ?? this.table.lease(leaseId)?.scopes ?? []
    for (const removed of this.table.grant({ leaseId, expiresAt, scopes: kept })) this.stopRenewing(removed)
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
    const answer = await this.port.renew(leaseId).catch(() => undefined)
    if (this.isOver || !this.table.lease(leaseId)) return
    if (answer) this.grant(answer)
    else this.lose(leaseId)
  }

  /** To be called whenever unconfirmed changes begin or end. */
  changesMoved(): void {
    for (const timer of this.idle.values()) clearTimeout(timer)
    this.idle.clear()
    if (this.isOver) return
    const { isNeeded, leaseIdleMs = 15_000 } = this.options
    for (const { leaseId, scopes } of this.table.leases()) {
      if (isNeeded(scopes)) continue
      this.idle.set(
        leaseId,
        later(() => this.releaseIdle(leaseId), leaseIdleMs),
      )
    }
  }

  private releaseIdle(leaseId: string): void {
    this.idle.delete(leaseId)
    const lease = this.table.lease(leaseId)
    if (!lease || this.isOver || this.options.isNeeded(lease.scopes)) return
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
  }

  private forget(leaseId: string): readonly string[] | undefined {
    this.stopRenewing(leaseId)
    clearTimeout(this.idle.get(leaseId))
    this.idle.delete(leaseId)
    return this.table.forget(leaseId)
  }

  private stopRenewing(leaseId: string): void {
    clearTimeout(this.renewals.get(leaseId))
    this.renewals.delete(leaseId)
  }
}
