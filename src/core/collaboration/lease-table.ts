import type { Holder } from './adapter'
import { normalizeScopes, scopesOverlap, uncoveredScopes } from './scope-id'

export interface Lease {
  readonly leaseId: string
  readonly scopes: readonly string[]
  /** Milliseconds since the epoch. */
  readonly expiresAt: number
}

/** What another participant holds. */
export interface RemoteScopes {
  readonly holder: Holder
  readonly scopes: readonly string[]
}

export type Arbitration =
  | { readonly state: 'held' | 'pending' }
  | { readonly state: 'contested'; readonly holder: Holder; readonly scopes: readonly string[] }
  | { readonly state: 'acquire'; readonly scopes: readonly string[] }

const copyOf = <T extends Lease>(lease: T): T => ({ ...lease, scopes: [...lease.scopes] })

/** Which parts of a document this participant holds, is asking for, and finds taken. */
export class LeaseTable {
  private readonly held = new Map<string, Lease>()
  private readonly pending = new Map<number, readonly string[]>()
  private remote: readonly RemoteScopes[] = []
  private acquisitions = 0

  /** Enters a lease, which takes over what it covers of others. Gives the ids of those that are left with nothing. */
  grant(lease: Lease): readonly string[] {
    const scopes = normalizeScopes(lease.scopes)
    this.held.delete(lease.leaseId)
    const removed: string[] = []
    for (const [leaseId, other] of this.held) {
      const left = uncoveredScopes(scopes, other.scopes)
      if (left.length > 0) this.held.set(leaseId, { ...other, scopes: left })
      else removed.push(leaseId)
    }
    for (const leaseId of removed) this.held.delete(leaseId)
    this.held.set(lease.leaseId, { ...lease, scopes })
    return removed
  }

  /** Drops a lease and gives its scopes; nothing when it wasn't held. */
  forget(leaseId: string): readonly string[] | undefined {
    const lease = this.held.get(leaseId)
    this.held.delete(leaseId)
    return lease && [...lease.scopes]
  }

  lease(leaseId: string): Lease | undefined {
    const lease = this.held.get(leaseId)
    return lease && copyOf(lease)
  }

  leases(): readonly Lease[] {
    return [...this.held.values()].map(copyOf)
  }

  heldScopes(): readonly string[] {
    return [...new Set([...this.held.values()].flatMap(({ scopes }) => scopes))]
  }

  covers(scopes: readonly string[]): boolean {
    return this.missing(scopes).length === 0
  }

  missing(scopes: readonly string[]): readonly string[] {
    return uncoveredScopes(this.heldScopes(), scopes)
  }

  /** Notes that a lease is being asked for. Gives what ends the note. */
  beginAcquire(scopes: readonly string[]): number {
    const wanted = normalizeScopes(scopes)
    this.pending.set(++this.acquisitions, wanted)
    return this.acquisitions
  }

  endAcquire(token: number): void {
    this.pending.delete(token)
  }

  get isAsking(): boolean {
    return this.pending.size > 0
  }

  /** What is missing and not being asked for yet. */
  toAcquire(scopes: readonly string[]): readonly string[] {
    return [...new Set(uncoveredScopes([...this.pending.values()].flat(), this.missing(scopes)))]
  }

  setRemoteHolds(holds: readonly RemoteScopes[]): void {
    this.remote = holds.map(({ holder, scopes }) => ({ holder: { ...holder }, scopes: normalizeScopes(scopes) }))
  }

  remoteHolderOf(scopes: readonly string[]): Holder | undefined {
    const missing = this.missing(scopes)
    const hold = this.remote.find((one) => scopesOverlap(one.scopes, missing))
    return hold && { ...hold.holder }
  }

  /** Ids of the held leases that overlap the scopes. */
  leasesConflictingWith(scopes: readonly string[]): readonly string[] {
    const wanted = normalizeScopes(scopes)
    return [...this.held.values()].filter((lease) => scopesOverlap(lease.scopes, wanted)).map(({ leaseId }) => leaseId)
  }

  /** Whether a change of these scopes may go ahead. What this participant holds is never contested. */
  arbitrate(scopes: readonly string[]): Arbitration {
    const missing = this.missing(normalizeScopes(scopes))
    if (missing.length === 0) return { state: 'held' }
    const hold = this.remote.find((one) => scopesOverlap(one.scopes, missing))
    if (hold) {
      const contested = missing.filter((scope) => scopesOverlap(hold.scopes, [scope]))
      return { state: 'contested', holder: { ...hold.holder }, scopes: [...new Set(contested)] }
    }
    const wanted = this.toAcquire(missing)
    return wanted.length > 0 ? { state: 'acquire', scopes: wanted } : { state: 'pending' }
  }
}
