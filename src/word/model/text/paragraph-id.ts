/**
 * Identifiers of paragraphs in the package: eight hexadecimal digits from 1 to 0x7FFFFFFF, unique in a document even
 * while several people write in it.
 */

const LAST = 0x7fffffff
const LOW_WATERMARK = 64
const BLOCK_PREFIX = 'word-paragraph-'

const write = (value: number) => value.toString(16).toUpperCase().padStart(8, '0')

/** The written form of an identifier, or nothing for a text that is none. */
export function normalizeParaId(text: string): string | undefined {
  if (!/^[0-9a-f]{8}$/i.test(text)) return undefined
  const value = parseInt(text, 16)
  return value >= 1 && value <= LAST ? write(value) : undefined
}

export const blockIdOfParaId = (paraId: string) => BLOCK_PREFIX + paraId

/** The identifier that a paragraph's block id carries; nothing for blocks that were named otherwise. */
export function paraIdOfBlockId(blockId: string): string | undefined {
  return blockId.startsWith(BLOCK_PREFIX) ? normalizeParaId(blockId.slice(BLOCK_PREFIX.length)) : undefined
}

export interface ParaIdSource {
  /** An identifier that nobody has, from now on taken. */
  next(): string
  /** Marks identifiers as taken; texts that are none are passed over. */
  reserve(ids: Iterable<string>): void
}

/** The same identifiers for the same seed, and others for every other seed. */
export class ParaIdAllocator implements ParaIdSource {
  private counter = 0
  private readonly used = new Set<string>()

  constructor(readonly seed = 'word-paragraph') {}

  next(): string {
    let value = (hash(`${this.seed}:${++this.counter}`) >>> 1) % LAST || 1
    for (let probes = 0; this.used.has(write(value)); probes++) {
      if (probes >= LAST) throw new Error('The w14:paraId space is exhausted.')
      value = (value % LAST) + 1
    }
    const id = write(value)
    this.used.add(id)
    return id
  }

  reserve(ids: Iterable<string>): void {
    for (const text of ids) {
      const id = normalizeParaId(text)
      if (id) this.used.add(id)
    }
  }
}

/** 32-bit FNV-1a over UTF-16 units. */
function hash(text: string): number {
  let value = 0x811c9dc5
  for (let i = 0; i < text.length; i++) value = Math.imul(value ^ text.charCodeAt(i), 0x01000193)
  return value >>> 0
}

/** A run of identifiers that a co-authoring service has granted. */
export interface ParaIdSegment {
  readonly start: number
  readonly count: number
}

export interface ParaIdSegmentOptions {
  readonly segments?: readonly ParaIdSegment[]
  /** Asks the service for one more; nothing means that it has no more. */
  readonly requestSegment?: () => Promise<ParaIdSegment | null | undefined>
  /** Asks when fewer than these are left. */
  readonly lowWatermark?: number
  readonly fallbackSeed?: string
  /** Told every identifier that no segment covers. */
  readonly onLocalFallback?: (id: string) => void
}

/** Hands out granted identifiers, and while there are none, locally made ones. Never waits. */
export class ParaIdSegmentAllocator implements ParaIdSource {
  private readonly segments: { next: number; end: number }[] = []
  private readonly used = new Set<string>()
  private readonly fallback: ParaIdAllocator
  private isRequesting = false
  private isExhausted = false

  constructor(private readonly options: ParaIdSegmentOptions = {}) {
    this.fallback = new ParaIdAllocator(options.fallbackSeed ?? 'word-paragraph-fallback')
    for (const segment of options.segments ?? []) this.grant(segment)
  }

  get remaining(): number {
    return this.segments.reduce((sum, { next, end }) => sum + end - next, 0)
  }

  grant({ start, count }: ParaIdSegment): void {
    const next = Math.max(1, Math.floor(start))
    const end = Math.min(LAST + 1, Math.floor(start + count))
    if (end > next) this.segments.push({ next, end })
  }

  next(): string {
    const granted = this.take()
    this.askWhenLow()
    const id = granted ?? this.fallback.next()
    this.used.add(id)
    if (granted) this.fallback.reserve([id])
    else this.options.onLocalFallback?.(id)
    return id
  }

  reserve(ids: Iterable<string>): void {
    for (const text of ids) {
      const id = normalizeParaId(text)
      if (!id) continue
      this.used.add(id)
      this.fallback.reserve([id])
    }
  }

  private take(): string | undefined {
    for (let segment = this.segments[0]; segment; segment = this.segments[0]) {
      const id = write(segment.next++)
      if (segment.next === segment.end) this.segments.shift()
      if (!this.used.has(id)) return id
    }
    return undefined
  }

  private askWhenLow(): void {
    const { requestSegment, lowWatermark = LOW_WATERMARK } = this.options
    if (!requestSegment || this.isRequesting || this.isExhausted || this.remaining >= lowWatermark) return
    this.isRequesting = true
    void this.ask(requestSegment)
  }

  private async ask(requestSegment: NonNullable<ParaIdSegmentOptions['requestSegment']>): Promise<void> {
    try {
      const segment = await requestSegment()
      if (segment) this.grant(segment)
      else this.isExhausted = true
    } catch {
      // The service can't be reached now: the next identifier asks again.
    } finally {
      this.isRequesting = false
    }
  }
}

export const createParaIdAllocator = (seed?: string) => new ParaIdAllocator(seed)
export const createParaIdSegmentAllocator = (options?: ParaIdSegmentOptions) => new ParaIdSegmentAllocator(options)
