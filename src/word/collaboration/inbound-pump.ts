const SLICE_MS = 8

/** Handles messages in order, and lets the page live between them. */
export class InboundPump<Message> {
  private queue: Message[] = []
  private isRunning = false
  private isClosed = false
  private readonly waiting = new Set<{ readonly isReached: () => boolean; readonly resolve: () => void }>()

  constructor(
    /** A promise holds the messages behind it. */
    private readonly handle: (message: Message) => void | Promise<void>,
    private readonly onError: (error: unknown, message: Message) => void,
  ) {}

  get isBusy(): boolean {
    return this.isRunning || this.queue.length > 0
  }

  push(message: Message): void {
    if (this.isClosed) return
    this.queue.push(message)
    if (!this.isRunning) void this.run()
  }

  /** Settles once that is so and all messages that have come are handled, or at the end. */
  until(isReached: () => boolean): Promise<void> {
    if (this.isClosed || (!this.isBusy && isReached())) return Promise.resolve()
    return new Promise((resolve) => this.waiting.add({ isReached, resolve }))
  }

  private async run(): Promise<void> {
    this.isRunning = true
    let since = performance.now()
    while (this.queue.length > 0) {
      const message = this.queue.shift()!
      try {
        const handled = this.handle(message)
        if (handled) await handled
      } catch (error) {
        this.onError(error, message)
      }
      if (performance.now() - since < SLICE_MS) continue
      await new Promise((resolve) => setTimeout(resolve))
      since = performance.now()
    }
    this.isRunning = false
    this.check()
  }

  /** Looks whether somebody has waited long enough. */
  check(): void {
    if (this.isBusy) return
    for (const one of [...this.waiting].filter(({ isReached }) => isReached())) {
      this.waiting.delete(one)
      one.resolve()
    }
  }

  close(): void {
    this.isClosed = true
    this.queue = []
    for (const { resolve } of this.waiting) resolve()
    this.waiting.clear()
  }
}
