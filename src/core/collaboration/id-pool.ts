import type { CollaborationAdapter, IdSegment } from './adapter'
import { Interruption } from './interruption'
import { persisting } from './persisting'

export class IdSpaceExhaustedError extends Error {
  override readonly name = 'IdSpaceExhaustedError'

  constructor(readonly space: string) {
    super(`No ${space} ids left`)
  }
}

export interface IdPoolOptions {
  /** The service is asked for more when fewer are left. */
  readonly lowWatermark?: number
  /** Numbers that the document has. The service may give them again, as when the file was shared before. */
  readonly inUse?: (space: string) => readonly number[]
}

const LOW_WATERMARK = 16
const MOST_REQUESTS = 4

/** Numbers for new things, from blocks that the service gives to one participant alone. */
export class IdPool {
  private readonly runs = new Map<string, { readonly start: number; next: number; readonly end: number }[]>()
  /** Numbers in the runs that are to be left out. */
  private readonly skipped = new Map<string, Set<number>>()
  private readonly requests = new Map<string, Promise<boolean>>()
  private readonly lowWatermark: number
  private interruption = new Interruption()

  constructor(
    private readonly adapter: Pick<CollaborationAdapter, 'idSegments' | 'requestIdSegment'>,
    private readonly options: IdPoolOptions = {},
  ) {
    this.lowWatermark = options.lowWatermark ?? LOW_WATERMARK
    for (const segment of adapter.idSegments ?? []) this.add(segment)
  }

  /** Segments without a space or a number in them are passed over, and those with numbers that came before. */
  add({ space, start, count }: IdSegment): boolean {
    if (!space || !(count > 0)) return false
    const runs = this.runs.get(space) ?? []
    const end = start + count
    if (runs.some((run) => start < run.end && run.start < end)) return false
    this.runs.set(space, [...runs, { start, next: start, end }])
    const inUse = this.options.inUse?.(space).filter((id) => start <= id && id < end) ?? []
    this.skipped.set(space, new Set([...(this.skipped.get(space) ?? []), ...inUse]))
    return true
  }

  available(space: string): number {
    const granted = (this.runs.get(space) ?? []).reduce((sum, { next, end }) => sum + end - next, 0)
    return granted - (this.skipped.get(space)?.size ?? 0)
  }

  take(space: string): number {
    let id: number
    do {
      const run = this.runs.get(space)?.find(({ next, end }) => next < end)
      if (!run) throw new IdSpaceExhaustedError(space)
      id = run.next++
    } while (this.skipped.get(space)?.delete(id))
    if (this.available(space) < this.lowWatermark) void this.request(space)
    return id
  }

  refill(spaces: readonly string[]): void {
    for (const space of spaces) if (this.available(space) < this.lowWatermark) void this.request(space)
  }

  /** Asks until that many are there; false when the service has no more. */
  async ensure(space: string, count: number): Promise<boolean> {
    while (this.available(space) < count) if (!(await this.request(space))) return false
    return true
  }

  /** One request for each space at a time. */
  request(space: string): Promise<boolean> {
    const running = this.requests.get(space)
    if (running) return running
    const request = this.ask(space).finally(() => this.requests.delete(space))
    this.requests.set(space, request)
    return request
  }

  /** After a reconnection: answers that were on their way may never come. */
  askAgain(): void {
    this.interruption.end()
    this.interruption = new Interruption()
  }

  private async ask(space: string): Promise<boolean> {
    if (!this.adapter.requestIdSegment) return false
    try {
      const { interruption } = this
      const asked = persisting(
        () => this.adapter.requestIdSegment!(space),
        (failures) => failures < MOST_REQUESTS && this.interruption === interruption,
      ).then((segment) => ({ segment }))
      const answer = await Promise.race([asked, interruption.promise])
      if (!answer) return await this.ask(space)
      if (!answer.segment) return false
      const before = this.available(space)
      const isNew = this.add({ ...answer.segment, space: answer.segment.space ?? space })
      return this.available(space) > before || (isNew && (await this.ask(space)))
    } catch {
      // A later shortage asks again.
      return false
    }
  }
}
