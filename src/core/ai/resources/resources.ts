/*
 * Keeps content in memory under random handles until it expires, and delivers it as a handle, a
 * host file or a clipboard copy. `create` reuses a live resource of the same bytes or reserves
 * room, lets the host store a copy and then registers the record; `hydrate` takes a record back
 * from the host after checking its expiry and digest. Look-ups go through `require`, which checks
 * the time itself. Creating and restoring compare the generation after their waits, so that
 * `releaseAll` can cancel them. The owner map is shared by all managers, while records, digests
 * and reservations belong to one.
 */
import { aiError, AiError, type AiErrorFactory } from '../answers/error'
import { randomId } from './random-id'
import type { AiJsonStore } from '../answers/error-projection'
import type { AiResourceDescriptor, AiResourceHost, AiResourceMetadata, AiResourceOptions } from './resource-host'
import { sha256 } from './sha256'

const minute = 60_000
const mebibyte = 2 ** 20
/** The longest delay that timers take. */
const maxDelay = 2 ** 31 - 1

/**
 * A number that is missing, zero, negative or not finite gives way to the default named at its
 * field.
 */
export interface AiOutputResourceOptions {
  /** 30 minutes. */
  readonly ttlMs?: number
  /** 128. */
  readonly maxResources?: number
  /** Of one resource: 50 MiB. */
  readonly maxBytes?: number
  /** Of all together: 256 MiB. */
  readonly maxTotalBytes?: number
  /** The time in milliseconds. */
  readonly now?: () => number
  /**
   * Without a host, resources live in memory only and can be read only through the manager.
   */
  readonly host?: AiResourceHost
  readonly error?: AiErrorFactory
}

export interface CreateAiResourceOptions {
  /**
   * Leading dots and upper case are accepted and normalised, so `.PNG` becomes `png`.
   */
  readonly extension: string
  /** By default the same bytes give the same resource, with a fresh lifetime. */
  readonly deduplicate?: boolean
  /**
   * Taken over unchecked into the metadata, but ignored when an existing resource of the same
   * bytes is reused.
   */
  readonly width?: number
  readonly height?: number
}

export interface AiResourceContent {
  readonly blob: Blob
  readonly metadata: AiResourceMetadata
}

type HandleDescriptor = Extract<AiResourceDescriptor, { kind: 'handle' }>

interface ResourceRecord extends AiResourceContent {
  readonly handle: string
  /**
   * Milliseconds on the manager's clock. It can change because reuse extends it, and a record has
   * expired as soon as the clock equals it.
   */
  expiresAt: number
  /** Where the host wrote it. */
  readonly paths: Set<string>
}

/** Whose each handle is, over all editors of the page, to tell a foreign handle from an invented one. */
const owners = new Map<string, string>()

/** The temporary resources of one editor session: what is too large or too binary to travel inside an answer. */
export class AiOutputResourceManager {
  private readonly ttl: number
  private readonly maxResources: number
  private readonly maxBytes: number
  private readonly maxTotalBytes: number
  private readonly now: () => number
  private readonly host: AiResourceHost
  private readonly error: AiErrorFactory
  /**
   * Tells this manager's handles from those of others in the shared owner map.
   */
  private readonly owner = randomId()
  private readonly records = new Map<string, ResourceRecord>()
  /**
   * Leads from the digest to the one handle that later creations reuse. Several records may have
   * the same digest, but only one of them stands here.
   */
  private readonly handlesByDigest = new Map<string, string>()
  /**
   * Handles whose content is gone, remembered until `releaseAll` so that a look-up can answer
   * "expired" instead of "not found".
   */
  private readonly expired = new Set<string>()
  /** What creations still in progress will take. */
  private readonly reserved = { bytes: 0, resources: 0 }
  /** Rises when everything is released, so that work begun before can tell. */
  private generation = 0
  private timer: ReturnType<typeof setTimeout> | undefined

  constructor(options: AiOutputResourceOptions = {}) {
    this.ttl = positive(options.ttlMs, 30 * minute)
    this.maxResources = positive(options.maxResources, 128)
    this.maxBytes = positive(options.maxBytes, 50 * mebibyte)
    this.maxTotalBytes = positive(options.maxTotalBytes, 256 * mebibyte)
    this.now = options.now ?? Date.now
    this.host = options.host ?? {}
    this.error = options.error ?? aiError
  }

  /** Whether a caller could read what is stored here. */
  canDeliver(): boolean {
    // A host that can only reach the clipboard doesn't count.
    return !!(this.host.persist || this.host.materialize)
  }

  async create(content: Blob, options: CreateAiResourceOptions): Promise<HandleDescriptor> {
    // Must be taken before the first wait, or a release during it would go unnoticed.
    const generation = this.generation
    this.purge()
    if (!(content instanceof Blob) || content.size === 0) {
      throw this.error('UnsupportedResourceType', 'A temporary resource must contain non-empty binary data.')
    }
    // Checked on the blob's size, before its bytes are loaded into memory.
    if (content.size > this.maxBytes) {
      const message = `A temporary resource may be at most ${this.maxBytes} bytes; received ${content.size}.`
      throw this.error('LimitExceeded', message)
    }
    const bytes = new Uint8Array(await content.arrayBuffer())
    const digest = await sha256(bytes)
    this.assertGeneration(generation, 'creation')
    const { deduplicate = true, width, height } = options
    // Comes before the capacity check, so known bytes can be renewed even when every place is
    // taken.
    const known = deduplicate ? await this.renew(digest, generation) : undefined
    if (known) return known

    // Nothing waits between this check and the reservation below, so two creations can't both take
    // the last place.
    this.assertCapacity(bytes.length)
    // The extension is checked while the record is built. A bad one throws before anything is
    // reserved or sent to the host.
    const record: ResourceRecord = {
      handle: `resource-${randomId()}`,
      blob: new Blob([bytes], { type: content.type }),
      metadata: {
        mimeType: content.type || 'application/octet-stream',
        extension: this.normalizeExtension(options.extension),
        bytes: bytes.length,
        sha256: digest,
        ...(width !== undefined && { width }),
        ...(height !== undefined && { height }),
      },
      expiresAt: this.now() + this.ttl,
      paths: new Set(),
    }
    this.reserved.bytes += bytes.length
    this.reserved.resources++
    try {
      // The record isn't registered until the host has stored it, so no caller can find a handle
      // whose storing may still fail.
      await this.persist(record)
      this.assertGeneration(generation, 'creation')
    } catch (error) {
      // Runs after a failed store and also after a cancelled creation, where the host already
      // holds a copy that nobody would ask for.
      this.releasePersisted(record.handle)
      throw error
    } finally {
      // The reservation ends here and the record is stored right after without a wait, so the
      // space is neither free in between nor counted twice.
      this.reserved.bytes -= bytes.length
      this.reserved.resources--
    }
    this.store(record)
    // A resource made without deduplication stays out of the index, so later creations don't share
    // it.
    if (deduplicate) this.handlesByDigest.set(digest, record.handle)
    return describe(record)
  }

  /** Takes over a resource that the host kept while the page was reloaded. */
  async hydrate(handle: string): Promise<void> {
    const owner = owners.get(handle)
    // Returns in silence for a handle that is already here, can't be restored or is foreign. The
    // look-up that follows gives the answer.
    if (this.records.has(handle) || !this.host.restore || (owner && owner !== this.owner)) return
    const generation = this.generation
    const restored = await this.restore(handle)
    // Asked again after the wait, because a second call for the same handle may have finished
    // first.
    if (!restored || this.records.has(handle)) return
    const { expiresAt: expiry, ...metadata } = restored.record
    const expiresAt = Date.parse(expiry)
    // Written as a negation so that a date that can't be parsed, which gives NaN, counts as
    // expired too.
    if (!(expiresAt > this.now())) {
      // Remembered so that later look-ups also say that it has expired.
      this.expired.add(handle)
      this.releasePersisted(handle)
      const message = 'The restored resource has expired; repeat the read to create a new snapshot.'
      throw this.error('ResourceExpired', message)
    }
    const bytes = new Uint8Array(await restored.blob.arrayBuffer())
    // The length is compared first, which spares the hash when it already differs.
    if (bytes.length !== metadata.bytes || (await sha256(bytes)) !== metadata.sha256) {
      const message =
        'Restored resource bytes do not match their size or SHA-256; repair Host storage and repeat the read.'
      throw this.error('ResourceCorrupted', message)
    }
    this.assertGeneration(generation, 'restore')
    // Hashing has waited once more, so another restore may have stored the handle by now.
    // Replacing its record would lose the paths noted there.
    if (this.records.has(handle)) return
    this.purge()
    this.assertCapacity(bytes.length)
    const blob = new Blob([bytes], { type: restored.blob.type || metadata.mimeType })
    this.store({ handle, blob, metadata, expiresAt, paths: new Set() })
    // An entry that exists is kept, so these bytes go on leading to the resource that callers
    // already share.
    if (!this.handlesByDigest.has(metadata.sha256)) this.handlesByDigest.set(metadata.sha256, handle)
  }

  get(handle: string): HandleDescriptor {
    return describe(this.require(handle))
  }

  read(handle: string): AiResourceContent {
    return copyOf(this.require(handle))
  }

  /** Has the host write the resource to a temporary file. */
  async materialize(handle: string, context?: unknown): Promise<AiResourceDescriptor> {
    const record = this.require(handle)
    if (!this.host.materialize) {
      const message =
        'hostPath delivery is unavailable because the Host did not provide controlled temporary-file storage.'
      throw this.error('InvalidDelivery', message)
    }
    const { blob, metadata } = copyOf(record)
    const file = await this.ask('TemporaryFileFailed', 'The Host could not materialize the resource.', () =>
      this.host.materialize!(blob, metadata, context),
    )
    const path: unknown = file?.path
    // The host's answer is checked at run time despite its type. A NUL character can't be part of
    // a file path.
    if (typeof path !== 'string' || !path || path.includes('\0')) {
      throw this.error('TemporaryFileFailed', 'The Host returned an invalid temporary path.')
    }
    // Compares the record itself, not just the handle, because the handle may have been released
    // and restored during the wait.
    if (this.records.get(handle) !== record) {
      // Released while the host was writing: nobody else would remove the file.
      this.tell(() => this.host.releaseMaterialized?.(path))
      this.require(handle)
    }
    // From here on the file belongs to the record and is removed with it. Each further call may
    // add another path.
    record.paths.add(path)
    // The host's own expiry for the file wins; otherwise it is that of the resource at this
    // moment.
    const expiresAt = file.expiresAt ?? new Date(record.expiresAt).toISOString()
    return { kind: 'hostPath', path, ...record.metadata, temporary: true, expiresAt }
  }

  async copyToClipboard(handle: string, context?: unknown): Promise<AiResourceDescriptor> {
    const { blob, metadata } = copyOf(this.require(handle))
    if (!this.host.copyToClipboard) {
      throw this.error('ClipboardUnavailable', 'Clipboard delivery is unavailable in this Host.')
    }
    await this.ask('ClipboardWriteFailed', 'The Host could not write the resource to the clipboard.', () =>
      this.host.copyToClipboard!(blob, metadata, context),
    )
    return { kind: 'clipboard', clipboardType: metadata.mimeType, ...metadata, written: true }
  }

  release(handle: string): { readonly released: boolean; readonly handle: string } {
    const record = this.records.get(handle)
    if (!record) {
      // A foreign handle is refused, while one that is unknown, expired or already released just
      // gives `released: false`.
      if (this.isForeign(handle)) throw this.accessDenied(handle)
      return { released: false, handle }
    }
    this.releasePersisted(handle)
    this.delete(record)
    // After this the handle is unknown everywhere, so a later look-up reports "not found".
    owners.delete(handle)
    this.schedule()
    return { released: true, handle }
  }

  /**
   * Ends the session's resources, also those still being made. Copies that the host keeps stay until they expire, so
   * that a reloaded page can take them over.
   */
  releaseAll(): void {
    // A creation or restore that is waiting now holds the old number and fails at its next
    // comparison.
    this.generation++
    clearTimeout(this.timer)
    for (const record of this.records.values()) {
      this.delete(record)
      owners.delete(record.handle)
    }
    // Expired handles have kept their owner until now. They are no longer in `records`, so the
    // loop above doesn't reach them.
    for (const handle of this.expired) owners.delete(handle)
    this.expired.clear()
  }

  /** Gives a live resource of the same bytes a new lifetime. */
  private async renew(digest: string, generation: number): Promise<HandleDescriptor | undefined> {
    const record = this.records.get(this.handlesByDigest.get(digest) ?? '')
    // A record can be overdue while its timer hasn't run yet; it must not be revived.
    if (!record || record.expiresAt <= this.now()) return undefined
    // Set before the host is asked, so that the stored copy carries the new expiry and a purge
    // during the wait doesn't remove the record.
    record.expiresAt = this.now() + this.ttl
    await this.persist(record)
    this.assertGeneration(generation, 'creation')
    // The record may have been released during the wait. Returning nothing lets `create` make a
    // new one from the same bytes.
    if (this.records.get(record.handle) !== record) return undefined
    this.schedule()
    return describe(record)
  }

  /**
   * Doesn't rely on the timer, which may run late: an overdue record is expired here and then
   * reported as such. The checks go from expired to foreign to unknown, so the most telling error
   * is thrown.
   */
  private require(handle: string): ResourceRecord {
    const record = this.records.get(handle)
    if (record && record.expiresAt > this.now()) return record
    if (record) {
      this.expire(record)
      this.schedule()
    }
    if (this.expired.has(handle)) {
      throw this.error('ResourceExpired', `Temporary resource ${handle} has expired. Produce it again.`)
    }
    if (this.isForeign(handle)) throw this.accessDenied(handle)
    throw this.error('ResourceNotFound', `Temporary resource ${handle} was not found in this session.`)
  }

  private isForeign(handle: string): boolean {
    const owner = owners.get(handle)
    // A handle without an owner is unknown, not foreign.
    return owner !== undefined && owner !== this.owner
  }

  private accessDenied(handle: string): Error {
    return this.error('ResourceAccessDenied', `Temporary resource ${handle} belongs to a different session.`)
  }

  private assertGeneration(generation: number, work: 'creation' | 'restore'): void {
    if (generation === this.generation) return
    throw this.error('ResourceDeliveryFailed', `Resource ${work} was cancelled by session cleanup.`)
  }

  /**
   * Counts stored records and reservations together. A total equal to the limit still fits, but
   * the count must be below its limit since the new resource takes a place: with 128 allowed, 127
   * pass and 128 don't.
   */
  private assertCapacity(size: number): void {
    let total = this.reserved.bytes + size
    for (const record of this.records.values()) total += record.metadata.bytes
    const count = this.records.size + this.reserved.resources
    // `create` has already checked the single size, but `hydrate` relies on this for it.
    if (size <= this.maxBytes && total <= this.maxTotalBytes && count < this.maxResources) return
    const limits = `per resource ${this.maxBytes} bytes, total ${this.maxTotalBytes} bytes, ${this.maxResources} handles`
    throw this.error(
      'LimitExceeded',
      `Temporary resource capacity exceeded (${limits}). Release resources and retry the read.`,
    )
  }

  private normalizeExtension(extension: string): string {
    const normal = extension.trim().replace(/^\.+/, '').toLowerCase()
    // One to 32 characters that begin with a letter or digit. `tar.gz` passes, while `a/b` fails,
    // so an extension can't lead into another folder when a host builds a file name from it.
    if (/^[a-z0-9][a-z0-9._+-]{0,31}$/.test(normal)) return normal
    throw this.error('UnsupportedResourceType', 'A temporary resource requires a safe file extension.')
  }

  private store(record: ResourceRecord): void {
    this.records.set(record.handle, record)
    owners.set(record.handle, this.owner)
    this.schedule()
  }

  private delete({ handle, metadata, paths }: ResourceRecord): void {
    this.records.delete(handle)
    for (const path of paths) this.tell(() => this.host.releaseMaterialized?.(path))
    // Another record of the same bytes may be the one in the index. Its entry must survive when a
    // copy made without deduplication goes.
    if (this.handlesByDigest.get(metadata.sha256) === handle) this.handlesByDigest.delete(metadata.sha256)
  }

  /** The handle stays this session's, so that it can say that the resource has expired. */
  private expire(record: ResourceRecord): void {
    this.expired.add(record.handle)
    this.delete(record)
    this.releasePersisted(record.handle)
  }

  private purge(): void {
    const now = this.now()
    // Removing entries from a map while walking through it is allowed in JavaScript.
    for (const record of this.records.values()) if (record.expiresAt <= now) this.expire(record)
    this.schedule()
  }

  /** One timer, for the resource that expires next. */
  private schedule(): void {
    // Clearing first keeps it at one timer however often this is called, and leaves none when no
    // record remains.
    clearTimeout(this.timer)
    if (!this.records.size) return
    let next = Infinity
    for (const { expiresAt } of this.records.values()) next = Math.min(next, expiresAt)
    // An overdue record gives a delay of 0. A lifetime of 30 days is 2,592,000,000 ms, above the
    // limit of 2,147,483,647; the timer then fires early, `purge` finds nothing expired and
    // schedules the remaining 444,516,353 ms.
    const delay = Math.min(Math.max(next - this.now(), 0), maxDelay)
    this.timer = setTimeout(() => this.purge(), delay)
    // Outside a browser a timer would keep the process alive.
    ;(this.timer as { unref?: () => void }).unref?.()
  }

  private async persist(record: ResourceRecord): Promise<void> {
    if (!this.host.persist) return
    const { blob, metadata } = copyOf(record)
    const expiresAt = new Date(record.expiresAt).toISOString()
    // Looks up the hook again inside the call, so it runs as a method of the host and keeps its
    // `this`.
    await this.ask('TemporaryFileFailed', 'The Host could not store the resource.', () =>
      this.host.persist!(record.handle, blob, { ...metadata, expiresAt }),
    )
  }

  private async restore(handle: string) {
    try {
      return await this.host.restore!(handle)
    } catch {
      // A host that can't restore it leaves the handle unknown, which the look-up reports.
      return undefined
    }
  }

  private async ask<T>(code: string, message: string, hook: () => T): Promise<Awaited<T>> {
    try {
      // Awaited inside the `try`, so that a rejected promise is caught like an error thrown at
      // once. The original failure travels on as `cause`.
      return await hook()
    } catch (cause) {
      throw this.error(code, message, { cause })
    }
  }

  private releasePersisted(handle: string): void {
    this.tell(() => this.host.releasePersisted?.(handle))
  }

  /** Tidying up in the host never fails an operation: what is left there expires. */
  private tell(hook: () => unknown): void {
    // The async wrapper turns an error thrown at once into a rejection, which `catch` then
    // swallows. The hook starts immediately, but nobody waits for it.
    void (async () => hook())().catch(() => {})
  }
}

/** Hands a resource over in the way that the caller asked for. */
export async function deliverAiOutputResource(
  manager: AiOutputResourceManager,
  descriptor: HandleDescriptor,
  delivery: unknown,
  context?: unknown,
): Promise<AiResourceDescriptor> {
  // Returned without a look-up, so an expired handle is noticed only when it is used.
  if (delivery === 'handle') return descriptor
  if (delivery === 'hostPath') return manager.materialize(descriptor.handle, context)
  if (delivery === 'clipboard') return manager.copyToClipboard(descriptor.handle, context)
  throw new AiError('InvalidDelivery', `Unsupported resource delivery: ${String(delivery)}.`)
}

/**
 * Keeps oversized answers in temporary files, for command families without commands that read resources. Nothing when
 * the host can't write files.
 */
export function createAiFileStore({ resourceHost, ...options }: AiResourceOptions = {}): AiJsonStore | undefined {
  if (!resourceHost?.materialize) return undefined
  // The total limit isn't among the options passed on, so it stays at its default.
  const manager = new AiOutputResourceManager({
    host: resourceHost,
    ttlMs: options.resourceTtlMs,
    maxResources: options.maxResources,
    maxBytes: options.maxResourceBytes,
  })
  return {
    // The file lasts as long as its resource, whose expiry has the host remove it. Equal answers
    // share one resource but are written again each time.
    store: async (blob) => manager.materialize((await manager.create(blob, { extension: 'json' })).handle),
    readHint: 'Read the temporary file at fullContent.path.',
  }
}

function describe({ handle, metadata, expiresAt }: ResourceRecord): HandleDescriptor {
  return { kind: 'handle', handle, ...metadata, temporary: true, expiresAt: new Date(expiresAt).toISOString() }
}

function copyOf({ blob, metadata }: ResourceRecord): AiResourceContent {
  // `slice` forgets the type unless it is given, so it is passed along. The metadata is copied so
  // that a receiver can't change the record.
  return { blob: blob.slice(0, blob.size, blob.type), metadata: { ...metadata } }
}

function positive(value: number | undefined, fallback: number): number {
  // Infinity falls back as well, so it can't be used to switch a limit off.
  return value !== undefined && Number.isFinite(value) && value > 0 ? value : fallback
}
