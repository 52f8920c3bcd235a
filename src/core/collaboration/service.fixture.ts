import { collaborationAssetId } from '../kernels'
import type {
  CollaborationAdapter,
  IdSegment,
  LeaseDenial,
  LeaseGrant,
  LeaseRequest,
  ParticipantPresence,
  ServiceMessage,
  SharedTransaction,
  Submission,
  SubmissionReply,
} from './adapter'
import { scopesOverlap, uncoveredScopes } from './scope-id'

type Accepted = Extract<ServiceMessage, { readonly type: 'transaction' }>['transaction']

interface HeldLease {
  readonly participantId: string
  readonly leaseId: string
  readonly scopes: readonly string[]
  expiresAt: number
}

interface ServiceOptions {
  readonly format: string
  readonly capabilities?: readonly string[]
  /** Below 1; without it, everything arrives by itself and in order. */
  readonly random?: () => number
  /** How many of the calls fail, before they arrive or after it. */
  readonly failures?: number
  readonly leaseMs?: number
  /** Lets time pass while messages travel, for tests with a clock of their own. */
  readonly nextTurn?: () => Promise<unknown>
  /** Refuses what this gives a word for. */
  readonly refuses?: (submission: Submission) => string | undefined
}

/** One participant's way to the service and back, which can break and confuse the order of what goes and comes. */
class Link {
  readonly toService: (() => void)[] = []
  readonly toClient: (() => void)[] = []
  isDown = false
  /** The latest news of where people are. */
  presence = 0
  listener: ((message: ServiceMessage) => void) | undefined
}

/** As it travels: without fields that hold nothing. */
const written = <T>(value: T) => JSON.parse(JSON.stringify(value)) as T

const nextTurn = () => new Promise<unknown>((resolve) => setTimeout(resolve))

/** A co-authoring service in memory, for one document. */
export class TestService {
  readonly log: Accepted[] = []
  readonly closed: string[] = []
  readonly assets = new Map<string, Blob>()
  private readonly links = new Map<string, Link>()
  private readonly presence = new Map<string, ParticipantPresence>()
  private readonly places = new Map<string, Partial<ParticipantPresence>>()
  private leases: HeldLease[] = []
  private count = 0
  private moves = 0
  private nextId = 5000

  constructor(private readonly options: ServiceOptions) {}

  get revision(): number {
    return this.log.length
  }

  get leaseCount(): number {
    return this.live().length
  }

  /** For a participant whose document contains `baseRevision`. */
  join<Transaction extends SharedTransaction>(
    participantId: string,
    { baseRevision = this.revision, displayName = participantId } = {},
  ): CollaborationAdapter<Transaction> {
    const link = new Link()
    this.links.set(participantId, link)
    this.presence.set(participantId, { participantId, displayName })
    /** Asks the service, and waits for ever when the answer gets lost. */
    const ask = <Answer>(answer: () => Answer): Promise<Answer> =>
      new Promise((resolve, reject) => {
        const { random = () => 1, failures = 0 } = this.options
        const fate = random()
        const fail = () => reject(new Error('The call failed'))
        const send = () => {
          if (fate < failures / 2) return this.carry(link, link.toClient, fail)
          const answered = answer()
          this.carry(link, link.toClient, fate < failures ? fail : () => resolve(answered))
        }
        this.carry(link, link.toService, send)
      })
    const segment = (space: string, count: number): IdSegment => {
      const start = this.nextId
      this.nextId += count
      return { space, start, count }
    }
    const adapter: CollaborationAdapter = {
      format: this.options.format,
      participantId,
      documentId: 'shared',
      baseRevision,
      capabilities: this.options.capabilities ?? [`${this.options.format}-replay:1`],
      assets: {
        upload: async (media) => {
          const id = await collaborationAssetId(media)
          this.assets.set(id, media)
          return id
        },
        resolve: async (id) => this.assets.get(id) ?? Promise.reject(new Error(`No asset ${id}`)),
      },
      leases: {
        acquire: (request) => ask(() => this.acquire(participantId, request)),
        renew: (leaseId) => ask(() => this.renew(leaseId)),
        release: (leaseId) => ask(() => this.release(leaseId)),
        held: () =>
          ask(() =>
            this.live()
              .filter((lease) => lease.participantId === participantId)
              .map(grantOf),
          ),
      },
      submit: (submission) => ask(() => this.accept(participantId, submission)),
      subscribe: (listener) => {
        link.listener = listener
        for (const entry of this.log.slice(baseRevision)) this.send(link, { type: 'transaction', transaction: entry })
        this.tellPresence()
        return () => (link.listener = undefined)
      },
      close: (reason) => {
        this.closed.push(`${participantId}: ${reason}`)
        this.presence.delete(participantId)
        this.links.delete(participantId)
        this.tellPresence()
      },
      idSegments: [this.options.format === 'vsdx' ? 'pageId' : 'slideId', 'shapeId', 'commentId'].map((space) =>
        segment(space, 40),
      ),
      requestIdSegment: (space) => ask(() => segment(space ?? 'paraId', 40)),
    }
    return adapter as CollaborationAdapter<Transaction>
  }

  /** Where somebody works, as the host has learned it. */
  present(participantId: string, facts: Partial<ParticipantPresence>): void {
    this.places.set(participantId, facts)
    this.tellPresence()
  }

  /** Everything on the way is lost, and what follows too. */
  disconnect(participantId: string): void {
    const link = this.links.get(participantId)!
    link.isDown = true
    link.toService.length = 0
    link.toClient.length = 0
  }

  reconnect(participantId: string): void {
    const link = this.links.get(participantId)!
    link.isDown = false
    // The host doesn't know what got through.
    for (const entry of this.log) this.send(link, { type: 'transaction', transaction: entry })
    this.send(link, { type: 'reconnected' })
    this.tellPresence()
  }

  tell(participantId: string, message: ServiceMessage): void {
    this.send(this.links.get(participantId)!, message)
  }

  /** A version with everything up to now is stored. */
  store(): void {
    const version = { versionId: `version-${this.revision}`, throughRevision: this.revision }
    for (const link of this.links.values()) this.send(link, { type: 'base-version-advanced', ...version })
  }

  /** Lets leases end that nobody has renewed. */
  expireLeases(): void {
    this.leases = []
    this.tellPresence()
  }

  /** Moves one thing that is on its way, by chance. False when there is nothing. */
  step(): boolean {
    const random = this.options.random!
    const ways = [...this.links.values()]
      .flatMap(({ toService, toClient }) => [toService, toClient])
      .filter(({ length }) => length > 0)
      .map((way) => () => way.splice(Math.floor(random() * way.length), 1)[0]!())
    if (ways.length === 0) return false
    ways[Math.floor(random() * ways.length)]!()
    return true
  }

  /** Until nothing is on its way any more, nor waits with these participants. */
  async settle(...people: readonly { readonly client: { readonly pending: number } }[]): Promise<void> {
    const end = Date.now() + 240_000
    // On a busy machine, more would be sent than arrives one by one.
    const most = people.length > 0 ? 10 : 1
    for (let quiet = 0; quiet < 3;) {
      const isWaiting = people.some(({ client }) => client.pending > 0) && Date.now() < end
      let moved = 0
      while (moved < most && this.options.random && this.step()) moved = await Promise.resolve(moved + 1)
      quiet = moved > 0 || isWaiting ? 0 : quiet + 1
      await (this.options.nextTurn ?? nextTurn)()
    }
  }

  private carry(link: Link, way: (() => void)[], run: () => void): void {
    if (link.isDown) return
    if (this.options.random) way.push(run)
    else queueMicrotask(run)
  }

  private send(link: Link, message: ServiceMessage): void {
    this.carry(link, link.toClient, () => link.listener?.(written(message)))
  }

  private live(): HeldLease[] {
    const { length } = this.leases
    this.leases = this.leases.filter(({ expiresAt }) => expiresAt > Date.now())
    // Whoever waits for them must hear that nobody holds them any more.
    if (this.leases.length < length) this.tellPresence()
    return this.leases
  }

  private acquire(participantId: string, { scopes }: LeaseRequest): LeaseGrant | LeaseDenial {
    const other = this.live().find((one) => one.participantId !== participantId && scopesOverlap(one.scopes, scopes))
    if (other) {
      const { displayName } = this.presence.get(other.participantId) ?? {}
      return { granted: false, holder: { participantId: other.participantId, ...(displayName && { displayName }) } }
    }
    const expiresAt = Date.now() + (this.options.leaseMs ?? 30_000)
    const lease: HeldLease = { participantId, leaseId: `lease-${++this.count}`, scopes, expiresAt }
    this.leases.push(lease)
    this.endInTime(lease)
    this.tellPresence()
    return grantOf({ ...lease, headRevision: this.revision })
  }

  private endInTime(lease: HeldLease): void {
    const end = () => this.live().includes(lease) && this.endInTime(lease)
    const timer = setTimeout(end, lease.expiresAt - Date.now() + 1)
    // Only Node.js has it.
    ;(timer as { unref?: () => void }).unref?.()
  }

  private renew(leaseId: string): LeaseGrant | undefined {
    const lease = this.live().find((one) => one.leaseId === leaseId)
    if (!lease) return undefined
    lease.expiresAt = Date.now() + (this.options.leaseMs ?? 30_000)
    return grantOf(lease)
  }

  private release(leaseId: string): void {
    this.leases = this.leases.filter((lease) => lease.leaseId !== leaseId)
    this.tellPresence()
  }

  private accept(participantId: string, submission: Submission): SubmissionReply {
    const { transaction, scopes } = written(submission)
    const known = this.log.find((entry) => entry.transaction.id === transaction.id)
    if (known) return { acknowledged: true, revision: known.revision }
    const refusal = this.options.refuses?.(submission)
    if (refusal !== undefined) return { acknowledged: false, refusal }
    const held = this.live().filter((lease) => lease.participantId === participantId)
    const missing = uncoveredScopes(
      held.flatMap((lease) => lease.scopes),
      scopes,
    )
    if (missing.length > 0) return { acknowledged: false, scopes: missing }
    const entry: Accepted = { revision: this.revision + 1, participantId, transaction }
    this.log.push(entry)
    for (const link of this.links.values()) this.send(link, { type: 'transaction', transaction: entry })
    return { acknowledged: true, revision: entry.revision }
  }

  private tellPresence(): void {
    const participants = [...this.presence.values()].map((one) => ({
      ...one,
      ...this.places.get(one.participantId),
      heldScopes: this.live().flatMap((lease) => (lease.participantId === one.participantId ? lease.scopes : [])),
    }))
    const move = ++this.moves
    const message = written<ServiceMessage>({ type: 'presence', participants })
    for (const link of this.links.values()) {
      this.carry(link, link.toClient, () => {
        // Older news that comes late would stand for ever.
        if (move < link.presence) return
        link.presence = move
        link.listener?.(message)
      })
    }
  }
}

const grantOf = ({ leaseId, scopes, expiresAt, headRevision }: HeldLease & { headRevision?: number }): LeaseGrant => ({
  granted: true,
  leaseId,
  scopes,
  expiresAt,
  ...(headRevision !== undefined && { headRevision }),
})
