/*
 * Commands go to the kernel's render driver, and a start command also puts its job into a waiting
 * set. From there pages are drawn through the ports, and each outcome goes back to the driver. The
 * job then joins the end of the waiting set, so that several jobs take turns page by page until
 * the driver has no further ticket. Once retired, the scheduler accepts no commands and starts no
 * pages.
 */
import type { PdfCommand, PdfKernelDocument, RenderTicket } from '../kernel/kernel-document'
import type { CaptureRequest } from './capture'
import { pdfAiError } from './paging'

const mostAtOnce = 2

export interface RenderSchedulerPorts {
  draw(request: CaptureRequest): Promise<{ readonly resource: unknown }>
  release(handle: string): void
}

/** Draws the pages that the kernel hands out, at most two at a time, and reports how it went. */
export class RenderScheduler {
  private readonly driver: ReturnType<PdfKernelDocument['bindRenderJobDriver']>
  /** Jobs with a page on the canvas, and those whose next page waits for a place. */
  private readonly drawing = new Set<string>()
  private readonly waiting = new Set<string>()
  private isRetired = false

  constructor(
    kernel: PdfKernelDocument,
    private readonly ports: RenderSchedulerPorts,
  ) {
    this.driver = kernel.bindRenderJobDriver({
      // The kernel decides when a drawn page may go; the ports only carry it out.
      release: (handles) => handles.forEach((handle) => ports.release(handle)),
      replaced: () => this.retire(),
    })
  }

  execute(command: PdfCommand): unknown {
    if (this.isRetired) throw pdfAiError('NotSupported', 'Render session is closed.')
    const view = this.driver.execute(command)
    const jobId = String(command['jobId'])
    if (command.type === 'renderJob.start') this.waiting.add(jobId)
    if (command.type === 'renderJob.cancel') this.waiting.delete(jobId)
    this.pump()
    return view
  }

  close(): void {
    // After a replacement the scheduler is already retired, so the driver isn't closed from here.
    if (this.isRetired) return
    this.retire()
    this.driver.close()
  }

  private retire(): void {
    this.isRetired = true
    this.waiting.clear()
  }

  private pump(): void {
    for (const jobId of this.waiting) {
      if (this.isRetired || this.drawing.size >= mostAtOnce) return
      // A job has at most one page in drawing. It keeps its place in the waiting set and gets its
      // turn at a later pump.
      if (this.drawing.has(jobId)) continue
      this.waiting.delete(jobId)
      const ticket = this.driver.next(jobId)
      if (ticket) void this.draw(ticket)
    }
  }

  private async draw(ticket: RenderTicket): Promise<void> {
    const { jobId, page, dpi, maxPixels } = ticket
    // This runs before the first await, so the loop in pump already counts this page when it
    // checks the limit.
    this.drawing.add(jobId)
    try {
      const request = { page, ...(dpi !== undefined && { dpi }), ...(maxPixels !== undefined && { maxPixels }) }
      // A rejected drawing becomes an outcome for the kernel and the job goes on; it must not
      // reach the catch below, which retires the whole scheduler.
      const outcome = await this.ports.draw(request).then(
        (ok) => ({ ok: ok as { resource: { handle: string } } }),
        (error: unknown) => ({ error: error instanceof Error ? error.message : String(error) }),
      )
      this.driver.complete(ticket, outcome)
    } catch {
      // The kernel refuses a ticket only when the session is over.
      this.retire()
    } finally {
      this.drawing.delete(jobId)
    }
    if (this.isRetired) return
    this.waiting.add(jobId)
    this.pump()
  }
}
