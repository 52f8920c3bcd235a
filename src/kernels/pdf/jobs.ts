/*
 * Keeps the books of render jobs while a driver outside does the drawing. The driver binds, starts
 * a job, and then alternates `next`, which hands out a ticket for one page, with `complete`, which
 * reports the result and frees the ticket. A binding is valid for one epoch; `retireAll` ends the
 * bindings together with their jobs. When a stored job is removed, the handles of its pictures are
 * returned as `released`, so that the caller can let them go.
 */
import { KernelFailure } from '@/kernels/frame'

export interface RenderTicket {
  readonly jobId: string
  readonly page: number
  readonly binding: string
  readonly epoch: string
  readonly dpi?: number
  readonly maxPixels?: number
  readonly serial: number
}

/**
 * `ok` wins where both are set; with neither, the page counts as failed with a general message.
 */
export interface RenderOutcome {
  /** What drawing the page gave; the handle names its picture. */
  readonly ok?: { readonly resource?: { readonly handle?: string } }
  readonly error?: string
}

export interface RenderCommand {
  readonly type: string
  readonly jobId?: unknown
  readonly pages?: unknown
  readonly dpi?: unknown
  readonly maxPixels?: unknown
  readonly from?: unknown
  readonly limit?: unknown
}

/**
 * Goes from accepted to running with the first ticket, then to completed or failed; cancelling
 * works from the first two states. `items` grows in the order of `pages`, so its length is also
 * the index of the next page.
 */
interface RenderJob {
  readonly jobId: string
  readonly binding: string
  readonly pages: readonly number[]
  readonly dpi?: number
  readonly maxPixels?: number
  status: 'accepted' | 'running' | 'completed' | 'failed' | 'cancelled'
  readonly items: NonNullable<RenderOutcome['ok']>[]
  error?: string
  /** The page that is being drawn. */
  ticket?: RenderTicket
}

const mostActive = 2
const mostStored = 8

const invalid = (message: string) => new KernelFailure('InvalidArgument', message)
const isWhole = (value: unknown): value is number => typeof value === 'number' && Number.isInteger(value)
const handlesOf = (items: RenderJob['items']) =>
  items.flatMap(({ resource }) => (resource?.handle ? [resource.handle] : []))

/** Pages that are drawn in the background, one at a time; whoever draws them reports how it went. */
export class RenderJobs {
  private readonly bindings = new Set<string>()
  private readonly jobs = new Map<string, RenderJob>()
  private serial = 0

  constructor(
    private readonly epoch: () => string,
    private readonly isPage: (page: unknown) => boolean,
  ) {}

  bind() {
    // One counter numbers bindings and tickets, so no number comes twice: in epoch 3 the first
    // binding may be `render-3-1` and its first ticket 2.
    const binding = `render-${this.epoch()}-${++this.serial}`
    this.bindings.add(binding)
    return { binding, epoch: this.epoch() }
  }

  /** Ends every binding, as the pages are others now. */
  retireAll(): { binding: string; handles: readonly string[] }[] {
    const released = [...this.bindings].map((binding) => ({ binding, handles: this.drop(binding) }))
    this.bindings.clear()
    return released
  }

  close(binding: string, epoch: string) {
    this.check(binding, epoch)
    this.bindings.delete(binding)
    return { released: this.drop(binding) }
  }

  execute(binding: string, epoch: string, command: RenderCommand) {
    this.check(binding, epoch)
    if (command.type !== 'renderJob.start') return { value: this.command(command), released: [] }
    return this.start(binding, command)
  }

  /** For those who only ask: a start needs somebody who draws. */
  command(command: RenderCommand) {
    if (command.type === 'renderJob.start') {
      throw new KernelFailure('NotSupported', 'Render jobs need a bound render driver.')
    }
    const job = this.jobs.get(String(command.jobId))
    if (!job) throw new KernelFailure('ResourceNotFound', 'Render job is unavailable in this session.')
    if (command.type === 'renderJob.cancel') {
      // A ticket that is out stays out, as its page may still be drawn; `complete` then gives that
      // picture back. A job that has ended keeps its status.
      if (job.status === 'accepted' || job.status === 'running') job.status = 'cancelled'
    } else if (command.type !== 'renderJob.get') {
      throw new KernelFailure('NotSupported', `Unsupported PDF kernel command: ${command.type}`)
    }
    const { from = 0, limit = 4 } = command
    if (!isWhole(from) || from < 0 || !isWhole(limit) || limit < 1 || limit > 8) {
      throw invalid('Render results require from >= 0 and limit 1–8.')
    }
    return this.view(job, from, limit)
  }

  next(binding: string, epoch: string, jobId: string): RenderTicket | null {
    this.check(binding, epoch)
    const job = this.jobs.get(jobId)
    // An open ticket blocks the next one, which keeps a job to one page at a time.
    if (!job || job.binding !== binding || job.ticket) return null
    if (job.status !== 'accepted' && job.status !== 'running') return null
    // With pages [2, 1] this is page 2 while there is no item, and page 1 after the first.
    const page = job.pages[job.items.length]
    if (page === undefined) return null
    const { dpi, maxPixels } = job
    job.status = 'running'
    job.ticket = {
      jobId,
      page,
      binding,
      epoch,
      ...(dpi !== undefined && { dpi }),
      ...(maxPixels !== undefined && { maxPixels }),
      serial: ++this.serial,
    }
    return job.ticket
  }

  complete(ticket: RenderTicket, outcome: RenderOutcome) {
    this.check(ticket.binding, ticket.epoch)
    const job = this.jobs.get(ticket.jobId)
    const drawn = outcome.ok ? handlesOf([outcome.ok]) : []
    // Catches a report that comes twice or for a job that is gone; nothing here keeps such a
    // picture, so its handle goes straight back.
    if (job?.ticket?.serial !== ticket.serial) return { released: drawn }
    // Comes before the check for cancelled, as even a cancelled job takes up an active place while
    // its ticket is out.
    delete job.ticket
    if (job.status === 'cancelled') return { released: drawn }
    if (outcome.ok) {
      job.items.push(outcome.ok)
      if (job.items.length === job.pages.length) job.status = 'completed'
    } else {
      job.status = 'failed'
      job.error = outcome.error ?? 'The page could not be drawn.'
    }
    return { released: [] }
  }

  private check(binding: string, epoch: string): void {
    if (epoch !== this.epoch() || !this.bindings.has(binding)) {
      throw new KernelFailure('InvalidState', 'The render driver binding is retired.')
    }
  }

  private drop(binding: string): readonly string[] {
    const own = [...this.jobs.values()].filter((job) => job.binding === binding)
    for (const { jobId } of own) this.jobs.delete(jobId)
    // `own` still holds the jobs after they have left the map.
    return own.flatMap(({ items }) => handlesOf(items))
  }

  private start(binding: string, { jobId, pages, dpi, maxPixels }: RenderCommand) {
    if (typeof jobId !== 'string' || !/^[a-z0-9][\w.:-]{0,127}$/i.test(jobId)) {
      throw invalid('jobId must be a stable key of at most 128 characters.')
    }
    if (!Array.isArray(pages) || pages.length < 1 || pages.length > 32 || !pages.every(this.isPage)) {
      throw invalid('Render jobs require 1–32 valid page numbers.')
    }
    if (dpi !== undefined && !(typeof dpi === 'number' && dpi >= 36 && dpi <= 300)) {
      throw invalid('Render DPI must be 36–300.')
    }
    if (maxPixels !== undefined && !(isWhole(maxPixels) && maxPixels > 0)) {
      throw invalid('maxPixels must be a positive integer.')
    }
    const known = this.jobs.get(jobId)
    if (known) {
      // A repeated start with the same options returns the job as it stands. The order of pages
      // counts, so [1, 2] and [2, 1] differ. This precedes the limit below, so a repeat is
      // answered even while two jobs run.
      const isSame = known.pages.join() === pages.join() && known.dpi === dpi && known.maxPixels === maxPixels
      if (!isSame) throw invalid('jobId was used with different render options.')
      return { value: this.view(known, 0, 4), released: [] }
    }
    const isActive = ({ status, ticket }: RenderJob) => status === 'accepted' || status === 'running' || !!ticket
    if ([...this.jobs.values()].filter(isActive).length >= mostActive) {
      throw new KernelFailure('LimitExceeded', 'At most two render jobs may run concurrently.')
    }
    const released: string[] = []
    if (this.jobs.size >= mostStored) {
      // Fewer than two jobs are active here, so of eight stored ones at least seven have ended and
      // the search finds one. A map keeps the order of insertion, which makes it the oldest.
      const oldest = [...this.jobs.values()].find((job) => !isActive(job))!
      this.jobs.delete(oldest.jobId)
      released.push(...handlesOf(oldest.items))
    }
    const job: RenderJob = {
      jobId,
      binding,
      pages: pages as readonly number[],
      ...(dpi !== undefined && { dpi }),
      ...(maxPixels !== undefined && { maxPixels }),
      status: 'accepted',
      items: [],
    }
    this.jobs.set(jobId, job)
    return { value: this.view(job, 0, 4), released }
  }

  private view({ jobId, status, pages, items, error }: RenderJob, from: number, limit: number) {
    // Six items from 0 with limit 4 show four and give `nextFrom` 4. `hasMore` speaks of the pages
    // drawn so far, so a running job can say false and have more later.
    const shown = items.slice(from, from + limit)
    const hasMore = from + shown.length < items.length
    return {
      jobId,
      status,
      total: pages.length,
      completed: items.length,
      from,
      items: shown,
      hasMore,
      ...(hasMore && { nextFrom: from + shown.length }),
      ...(status === 'failed' && { error }),
    }
  }
}
