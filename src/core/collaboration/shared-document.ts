import type { SharedTransaction } from './adapter'
import { scopesOverlap } from './scope-id'

/** What a transaction would do to the document as it stands. */
export interface PlannedChange<Result = unknown> {
  /** The parts that its author has to hold. */
  readonly scopes: readonly string[]
  /** The single things that it sets or needs, named like scopes, but finer. */
  readonly details: readonly string[]
  /** Those of them that it sets, when it needs others too. */
  readonly sets?: readonly string[]
  readonly isNoop?: boolean
  carryOut(origin: 'local' | 'remote'): Result
  /** Whether nothing came of it, for documents that only know it afterwards. */
  wasNoop?(result: Result): boolean
}

/** A document that can go back to earlier states. */
export interface ReplayableDocument<Transaction, Result = unknown> {
  /** The same transaction on the same document gives the same document everywhere, or throws everywhere. */
  plan(transaction: Transaction): PlannedChange<Result>
  /** Names the present state. */
  checkpoint(): number
  restore(checkpoint: number): void
  dropCheckpoint(checkpoint: number): void
  /** Whoever watches the document hears of all changes that are made within as one. */
  batch(change: () => void): void
  /**
   * What a change that led from one earlier state to another is now, when parts of the document have moved; undefined when
   * those that it is about are gone. Only for documents whose parts are named by their places.
   */
  moved?(transaction: Transaction, madeUpon: number, madeTo: number): Transaction | undefined
  /**
   * What is left of a change of several things when somebody else's removes some of them, and the details that go with
   * these; undefined when nothing of it is removed, or all.
   */
  remainder?(
    transaction: Transaction,
    remover: Transaction,
  ): { readonly transaction: Transaction; readonly removed: readonly string[] } | undefined
  /** Whether a change gives other parts new places, so that those made after it call parts otherwise than the service. */
  movesParts?(transaction: Transaction): boolean
  /** What parts of an earlier state are called in the present one. */
  partsNow?(parts: readonly string[], since: number): readonly string[]
  /** Ids of the submissions that the service has put together in one transaction, if it does so. */
  partsOf?(transaction: Transaction): readonly string[]
}

/** A change of this participant that the service hasn't sent back yet. */
export interface LocalChange<Transaction> {
  transaction: Transaction
  scopes: readonly string[]
  details: readonly string[]
  /** The service may have it as it is. */
  readonly wasSent?: boolean
  /** The service may have it in another form. */
  readonly isUncertain?: boolean
  /** What it is about is gone: the document no longer contains it, but the service may. */
  isGone?: boolean
  /** Set while the document contains it: the state behind it. */
  after?: number | undefined
}

interface ServiceChange<Transaction> {
  readonly transaction: Transaction
  readonly isOwn: boolean
}

export interface SharedDocumentEvents<Transaction, Local> {
  /** Before another participant's change is applied. `stale` are local changes of the same things. */
  onRemote?(transaction: Transaction, stale: readonly Local[]): void
  /** The document has another participant's change, and all local ones that go with it. */
  onReplayed?(transaction: Transaction): void
  /** The service's change couldn't be carried out, here as everywhere. */
  onSkipped(transaction: Transaction, error: unknown, isOwn: boolean): void
  /** What a local change is about is gone. */
  onLost?(change: Local): void
  /** A local change no longer fits the document. */
  onUnfit(change: Local, error: unknown): void
  /** The service has sent a change back, as it has recorded it. */
  onSettled(change: Local, revision: number, recorded: Transaction): void
}

const hasSameStamps = (a: SharedTransaction, b: SharedTransaction) =>
  a.timestamp === b.timestamp && a.actorId === b.actorId && a.actorName === b.actorName

/**
 * Keeps a document at: the service's transactions in the order of their revisions, then the local ones that are still
 * on their way. So all participants end with the same document, in whatever order messages arrive.
 */
export class SharedDocument<Transaction extends SharedTransaction, Result, Local extends LocalChange<Transaction>> {
  /** In the order in which they were made. */
  readonly local: Local[] = []
  /** The state that the service has confirmed. */
  private confirmed: number
  private readonly early = new Map<number, ServiceChange<Transaction>>()
  private isAdvancing = false
  /** The states before and after local changes that are being made anew, and all that may be dropped afterwards. */
  private readonly made = new Map<Local, readonly [upon: number, to: number]>()
  private readonly former: number[] = []
  /** What somebody else has set, for local changes that can only be compared when those before them are made again. */
  private others:
    | { readonly by: Transaction; readonly set: readonly string[]; readonly for: ReadonlySet<Local> }
    | undefined

  constructor(
    private readonly document: ReplayableDocument<Transaction, Result>,
    public revision: number,
    private readonly events: SharedDocumentEvents<Transaction, Local>,
  ) {
    this.confirmed = document.checkpoint()
  }

  /** Whether a later transaction waits for an earlier one. */
  get hasGap(): boolean {
    return this.early.size > 0
  }

  /** Carries out a local change, and keeps it unless nothing came of it. */
  perform(change: Local, planned: PlannedChange<Result>): Result {
    const result = planned.carryOut('local')
    if (!planned.wasNoop?.(result)) this.note(change)
    return result
  }

  /** Takes in a change that the document has just made. */
  note(change: Local): void {
    change.after = this.document.checkpoint()
    this.local.push(change)
  }

  /** Takes a transaction of the service, once, and applies it when all before it are there. */
  receive(revision: number, transaction: Transaction, isOwn: boolean): void {
    if (!Number.isSafeInteger(revision)) throw new Error('Invalid service revision')
    if (revision <= this.revision) return
    const known = this.early.get(revision)
    if (known && known.transaction.id !== transaction.id) throw new Error(`Conflicting service revision ${revision}`)
    this.early.set(revision, { transaction, isOwn })
    this.advance()
  }

  private advance(): void {
    // A listener may bring the next one.
    if (this.isAdvancing) return
    this.isAdvancing = true
    try {
      for (;;) {
        const next = this.early.get(this.revision + 1)
        if (!next) return
        this.early.delete(++this.revision)
        if (next.isOwn) this.confirmOwn(next.transaction)
        else this.applyRemote(next.transaction)
      }
    } finally {
      this.isAdvancing = false
    }
  }

  private confirmOwn(transaction: Transaction): void {
    const ids = new Set([transaction.id, ...(this.document.partsOf?.(transaction) ?? [])])
    const own = this.local.filter((one) => ids.has(one.transaction.id))
    const [first] = own
    const isExpected =
      own.length === 1 &&
      first === this.local[0] &&
      !first!.isUncertain &&
      hasSameStamps(first!.transaction, transaction)
    if (isExpected && first!.after !== undefined) {
      this.local.shift()
      this.document.dropCheckpoint(this.confirmed)
      this.confirmed = first!.after
      first!.after = undefined
    } else {
      this.document.batch(() => {
        this.rewind()
        this.drop(own)
        this.confirm(transaction, true)
        this.replay()
      })
    }
    for (const change of own) this.events.onSettled(change, this.revision, transaction)
  }

  private applyRemote(transaction: Transaction): void {
    let isDone = false
    this.document.batch(() => {
      this.rewind()
      isDone = this.confirm(transaction, false)
      this.replay()
    })
    if (isDone) this.events.onReplayed?.(transaction)
  }

  /** Carries out a transaction on the confirmed state, and confirms what comes of it. False when it can't be done. */
  private confirm(transaction: Transaction, isOwn: boolean): boolean {
    let isDone = false
    try {
      const planned = this.document.plan(transaction)
      if (!isOwn && this.local.length > 0) {
        // Working them out may cost something.
        const { details, sets: set = details } = planned
        const mover = this.local.findIndex((one) => this.document.movesParts?.(one.transaction))
        const end = mover < 0 ? this.local.length : mover + 1
        this.others = { by: transaction, set, for: new Set(this.local.slice(end)) }
        for (const change of this.local) this.leaveOutRemoved(change, transaction)
        const stale = this.local.slice(0, end).filter(({ details }) => scopesOverlap(details, set))
        this.events.onRemote?.(transaction, stale)
      }
      planned.carryOut('remote')
      isDone = true
    } catch (error) {
      this.events.onSkipped(transaction, error, isOwn)
    }
    this.former.push(this.confirmed)
    this.confirmed = this.document.checkpoint()
    return isDone
  }

  /** The service may have a change that was sent as it is. */
  private leaveOutRemoved(change: Local, remover: Transaction): void {
    const rest = change.wasSent ? undefined : this.document.remainder?.(change.transaction, remover)
    if (!rest) return
    const details = change.details.filter((detail) => !scopesOverlap([detail], rest.removed))
    Object.assign(change, { transaction: rest.transaction, details })
  }

  /** Takes local changes back. True when the document had any of them. */
  withdraw(changes: readonly Local[]): boolean {
    const taken = changes.filter((change) => this.local.includes(change))
    if (!taken.some(({ after }) => after !== undefined)) {
      this.drop(taken)
      return false
    }
    this.document.batch(() => {
      this.rewind()
      this.drop(taken)
      this.replay()
    })
    return true
  }

  /** Without rebuilding the document: for use while it is being rebuilt. */
  drop(changes: readonly Local[]): void {
    for (const change of changes) {
      const index = this.local.indexOf(change)
      if (index >= 0) this.local.splice(index, 1)
    }
  }

  private rewind(): void {
    const applied = this.local.filter(({ after }) => after !== undefined)
    if (applied.length === 0) return
    this.document.restore(this.confirmed)
    let before = this.confirmed
    for (const change of applied) {
      this.made.set(change, [before, change.after!])
      before = change.after!
      this.former.push(before)
      change.after = undefined
    }
  }

  /** Reads the document as the service has confirmed it, without the changes that are still on their way. */
  atConfirmed<Value>(read: () => Value): Value {
    if (!this.local.some(({ after }) => after !== undefined)) return read()
    let value!: Value
    this.document.batch(() => {
      this.rewind()
      value = read()
      this.replay()
    })
    return value
  }

  /**
   * Puts changes that follow on one another in the place of the first, as one, and makes that anew as everybody else will.
   * False when the document doesn't take them so.
   */
  join(changes: readonly Local[], joined: Local): boolean {
    const index = this.local.indexOf(changes[0]!)
    const upon = index > 0 ? this.local[index - 1]!.after : this.confirmed
    const later = this.local.slice(index + changes.length)
    const states = [...changes, ...later].map(({ after }) => after)
    if (upon === undefined || states.includes(undefined)) return false
    let isDone = false
    this.document.batch(() => {
      this.document.restore(upon)
      try {
        this.document.plan(joined.transaction).carryOut('local')
      } catch {
        return this.document.restore(states.at(-1)!)
      }
      isDone = true
      joined.after = this.document.checkpoint()
      this.local.splice(index, changes.length, joined)
      this.former.push(...states.map((state) => state!))
      for (const change of [...changes, ...later]) change.after = undefined
      this.replay(later)
    })
    return isDone
  }

  private replay(changes: readonly Local[] = Array.from(this.local)): void {
    for (const change of changes) {
      try {
        this.follow(change)
        this.compare(change)
        if (change.isGone || !this.local.includes(change)) continue
        this.document.plan(change.transaction).carryOut('local')
        change.after = this.document.checkpoint()
      } catch (error) {
        this.events.onUnfit(change, error)
      }
    }
    this.others = undefined
    this.made.clear()
    for (const checkpoint of this.former.splice(0)) this.document.dropCheckpoint(checkpoint)
  }

  private compare(change: Local): void {
    const { others } = this
    if (!others?.for.has(change) || change.isGone || !this.local.includes(change)) return
    const set = this.document.partsNow?.(others.set, this.confirmed) ?? others.set
    if (scopesOverlap(change.details, set)) this.events.onRemote?.(others.by, [change])
  }

  /** Has a local change be about the same parts of the document as before. Throws when it no longer fits. */
  private follow(change: Local): void {
    const made = this.made.get(change)
    if (!this.document.moved || !made) return
    const { transaction } = change
    const moved = this.document.moved(transaction, ...made)
    if (moved === transaction) return
    if (!moved) {
      if (change.wasSent) change.isGone = true
      return this.events.onLost?.(change)
    }
    Object.assign(change, { transaction: moved, ...(change.wasSent && { isUncertain: true }) })
    const { scopes, details, isNoop } = this.document.plan(moved)
    // What does nothing here and now still needs the same parts: free of them, it could overtake what it builds upon.
    if (!isNoop) Object.assign(change, { scopes, details })
  }

  dispose(): void {
    this.document.dropCheckpoint(this.confirmed)
    for (const { after } of this.local) if (after !== undefined) this.document.dropCheckpoint(after)
    this.local.length = 0
    this.early.clear()
  }
}
