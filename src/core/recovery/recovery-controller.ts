import { readEnd } from './content-tag'
import { normalizeRecoveryError, type RecoveryError } from './recovery-error'
import type { RecoveryRecord, RecoveryStore } from './recovery-store'

/** The open document as recovery and versions see it. All but the functions are read anew each time. */
export interface PersistenceArtifact {
  readonly documentId: string
  readonly format: string
  readonly revision: number
  readonly dirty: boolean
  /** Resolves when a snapshot disturbs nobody. */
  whenCalm?(): Promise<void>
  exportSnapshot(options?: { readonly signal?: AbortSignal }): Blob | Promise<Blob>
  /** Comments that were written and not sent; no file holds them. Plain data. */
  readonly comments?: readonly unknown[]
  /** Loads a file into the editor as unsaved changes, with the comments that were kept beside it. */
  openSnapshot(
    blob: Blob,
    options?: { readonly signal?: AbortSignal; readonly comments?: readonly unknown[] },
  ): Promise<void>
  compareSnapshot?(blob: Blob, options?: { readonly signal?: AbortSignal }): Promise<unknown>
}

export interface RecoveryControllerOptions {
  readonly artifact: PersistenceArtifact
  readonly store: Pick<RecoveryStore, 'put' | 'get' | 'delete' | 'prune'> & {
    /** Told when the document has become what was kept. */
    readonly restored?: (record: RecoveryRecord) => void
  }
  readonly enabled?: boolean
  /** How long nothing must change before a snapshot is taken. */
  readonly debounceMs?: number
  readonly maxAgeMs?: number
  readonly maxBytes?: number
  readonly now?: () => Date
  readonly fileName?: () => string | undefined
  readonly baseVersion?: () => { readonly baseVersionId?: string; readonly etag?: string } | undefined
  readonly onError?: (error: RecoveryError) => void
}

export interface RecoveryState {
  readonly enabled: boolean
  /** A snapshot will be taken soon. */
  readonly pending: boolean
  readonly capturing: boolean
  readonly lastCapturedAt?: string
  readonly error?: RecoveryError
}

/** Large documents take long to write, which costs power: their snapshots are rarer. */
const PAUSE_PER_COST = 3
const LONGEST_PAUSE = 10_000
/** Whoever types without a pause has work kept this long after the first change all the same, if that is quick. */
const LONGEST_WAIT = 4000
/** Until a full disk may have room again. */
const WAIT_FOR_ROOM = 20_000

const WEEK = 7 * 24 * 60 * 60 * 1000

/** Keeps a snapshot of unsaved work, so that it survives a crash or a closed tab. */
export class RecoveryController {
  private state: RecoveryState
  private readonly listeners = new Set<(state: RecoveryState) => void>()
  private isDisposed = false
  private timer: ReturnType<typeof setTimeout> | undefined
  /** Counts the changes, to notice those made while a snapshot is taken. */
  private generation = 0
  /** When the first of the changes that wait for a snapshot came, by `performance.now()`. */
  private waitingSince = 0
  private running: Promise<RecoveryRecord | undefined> | undefined
  /** Counts how often nothing was left to keep, to notice it while a snapshot is taken. */
  private discards = 0
  private abort: AbortController | undefined
  /** How long the last snapshot took, in milliseconds. */
  private cost = 0

  constructor(private readonly options: RecoveryControllerOptions) {
    this.state = { enabled: options.enabled ?? true, pending: false, capturing: false }
  }

  getState(): RecoveryState {
    return { ...this.state }
  }

  subscribe(listener: (state: RecoveryState) => void): () => void {
    this.listeners.add(listener)
    listener(this.getState())
    return () => void this.listeners.delete(listener)
  }

  private update(patch: { readonly [Key in keyof RecoveryState]?: RecoveryState[Key] | undefined }): void {
    const given = Object.entries({ ...this.state, ...patch }).filter(([, value]) => value !== undefined)
    this.state = Object.fromEntries(given) as unknown as RecoveryState
    for (const listener of this.listeners) listener(this.getState())
  }

  setEnabled(enabled: boolean): void {
    if (this.isDisposed || enabled === this.state.enabled) return
    if (enabled) return this.update({ enabled })
    this.stop()
    this.update({ enabled, pending: false, capturing: false })
  }

  private stop(): void {
    clearTimeout(this.timer)
    this.abort?.abort()
  }

  private get isIdle(): boolean {
    return this.isDisposed || !this.state.enabled || !this.options.artifact.dirty
  }

  /** Editors call it after every change, with how long ago that was made, in milliseconds. */
  schedule(age = 0): void {
    if (this.isIdle) return
    const generation = ++this.generation
    clearTimeout(this.timer)
    // A failure has been reported by then.
    const capture = () => void this.capture(generation).catch(() => {})
    const pause = Math.max(this.options.debounceMs ?? 1500, Math.min(LONGEST_PAUSE, this.cost * PAUSE_PER_COST))
    if (!this.state.pending) this.waitingSince = performance.now()
    const left = this.waitingSince + this.cost + Math.max(pause, LONGEST_WAIT) - performance.now()
    // Typing on a slow device may leave no room for timers.
    if (left <= 0 && !this.running) return capture()
    this.timer = setTimeout(capture, Math.max(0, Math.min(pause - age, left)))
    if (!this.state.pending || this.state.error) this.update({ pending: true, error: undefined })
  }

  /** Takes a snapshot now. */
  async flush(signal?: AbortSignal): Promise<RecoveryRecord | undefined> {
    signal?.throwIfAborted()
    clearTimeout(this.timer)
    return this.capture(this.generation, signal)
  }

  private capture(generation: number, signal?: AbortSignal): Promise<RecoveryRecord | undefined> {
    if (this.isIdle) {
      if (this.state.pending) this.update({ pending: false })
      return Promise.resolve(undefined)
    }
    this.running ??= this.takeSnapshot(generation, signal).finally(() => (this.running = undefined))
    return this.running
  }

  private async takeSnapshot(generation: number, signal?: AbortSignal): Promise<RecoveryRecord> {
    const { artifact } = this.options
    const abort = new AbortController()
    this.abort = abort
    const forward = () => abort.abort(signal!.reason)
    signal?.addEventListener('abort', forward, { once: true })
    const { error: before } = this.state
    this.update({ pending: false, capturing: true, error: undefined })
    const { revision } = artifact
    const { discards } = this
    try {
      abort.signal.throwIfAborted()
      if (artifact.whenCalm) {
        await artifact.whenCalm()
        abort.signal.throwIfAborted()
      }
      const begun = performance.now()
      const blob = await artifact.exportSnapshot({ signal: abort.signal })
      this.cost = performance.now() - begun
      abort.signal.throwIfAborted()
      const record = this.recordOf(blob, revision)
      await this.write(record)
      if (discards !== this.discards) {
        await this.options.store.delete(record.documentId, record.format)
        this.update({ capturing: false })
      } else this.update({ capturing: false, lastCapturedAt: record.createdAt, error: undefined })
      if (generation !== this.generation || artifact.revision !== revision) this.schedule()
      return record
    } catch (cause) {
      const error = normalizeRecoveryError(cause)
      const isFull = error.code === 'quota-exceeded'
      // Whoever makes room, as they were told, needn't change the document once more.
      if (isFull && !this.isIdle) {
        clearTimeout(this.timer)
        this.timer = setTimeout(() => void this.flush().catch(() => {}), WAIT_FOR_ROOM)
      }
      if (!isFull || before?.code !== error.code) throw this.report(error, { capturing: false })
      this.update({ capturing: false, error })
      throw error
    } finally {
      signal?.removeEventListener('abort', forward)
      if (this.abort === abort) this.abort = undefined
    }
  }

  private recordOf(blob: Blob, revision: number): RecoveryRecord {
    const { artifact, now = () => new Date(), baseVersion, fileName } = this.options
    const { baseVersionId, etag } = baseVersion?.() ?? {}
    const { comments = [] } = artifact
    const name = fileName?.()
    return {
      documentId: artifact.documentId,
      format: artifact.format,
      revision,
      createdAt: now().toISOString(),
      blob,
      ...(baseVersionId !== undefined && { baseVersionId }),
      ...(etag !== undefined && { etag }),
      ...(name !== undefined && { fileName: name }),
      ...(blob.type && { mimeType: blob.type }),
      ...(comments.length > 0 && { comments }),
    }
  }

  private async write(record: RecoveryRecord): Promise<void> {
    const { store, now = () => new Date() } = this.options
    const maxAge = Math.max(0, this.options.maxAgeMs ?? WEEK)
    const maxBytes = Math.max(0, this.options.maxBytes ?? 64 * 1024 * 1024)
    // A clock that is put forward while the page is open makes no work older.
    const steadyNow = performance.timeOrigin + performance.now()
    const prune = (bytes: number) => store.prune(maxAge, bytes, Math.min(now().getTime(), steadyNow))
    try {
      await store.put(record)
    } catch (error) {
      if (normalizeRecoveryError(error).code !== 'quota-exceeded') throw error
      await prune(Math.floor(maxBytes / 2))
      await store.put(record)
    }
    await prune(maxBytes)
  }

  private report(cause: unknown, patch: Partial<RecoveryState> = {}): RecoveryError {
    const error = normalizeRecoveryError(cause)
    this.update({ ...patch, error })
    this.options.onError?.(error)
    return error
  }

  private async reported<T>(work: () => Promise<T>): Promise<T> {
    try {
      return await work()
    } catch (cause) {
      throw this.report(cause)
    }
  }

  /** What was kept of the document, if anything. */
  async candidate(signal?: AbortSignal): Promise<RecoveryRecord | undefined> {
    if (this.isDisposed || !this.state.enabled) return undefined
    return this.reported(async () => {
      signal?.throwIfAborted()
      const { artifact, store } = this.options
      const record = await store.get(artifact.documentId, artifact.format)
      signal?.throwIfAborted()
      return record
    })
  }

  /** Loads what was kept. It stays until the document is saved or the record discarded. */
  async restore(record?: RecoveryRecord, signal?: AbortSignal): Promise<RecoveryRecord | undefined> {
    const chosen = record ?? (await this.candidate(signal))
    if (!chosen) return undefined
    const { comments } = chosen
    const options = { ...(signal && { signal }), ...(comments && { comments }) }
    await this.reported(async () => {
      // Editors would wait for data that is gone.
      await readEnd(chosen.blob, 1)
      await this.options.artifact.openSnapshot(chosen.blob, options)
    })
    this.options.store.restored?.(chosen)
    return chosen
  }

  async discard(): Promise<void> {
    const { artifact, store } = this.options
    this.discards++
    await this.reported(() => store.delete(artifact.documentId, artifact.format))
    this.update({ lastCapturedAt: undefined, error: undefined })
  }

  /** Editors call it after every successful save. */
  confirmSaved(): Promise<void> {
    return this.discard()
  }

  dispose(): void {
    if (this.isDisposed) return
    this.isDisposed = true
    this.stop()
    this.listeners.clear()
  }
}
