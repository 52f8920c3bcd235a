const SLICE_MS = 8

/** Handles messages in order, and lets the page live between them. */
export class InboundPump<Message> {
  private queue: Message[] = []
  private isRunning = false
  private isClosed = false
  /** How many messages have come, and how many of them are handled. */
  private come = 0
  private handled = 0
  private readonly waiting = new Set<{
    readonly come: number
    readonly isReached: () => boolean
    readonly resolve: () => void
  }>()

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
    this.come++
    if (!this.isRunning) void this.run()
  }

  /**
   * Settles once that is so and all messages that have come by now are handled, or at the end. Others may come without a
   * pause while many people type.
   */
  until(isReached: () => boolean): Promise<void> {
    if (this.isClosed || (!this.isBusy && isReached())) return Promise.resolve()
    return new Promise((resolve) => this.waiting.add({ come: this.come, isReached, resolve }))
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
      this.handled++
      if (performance.now() - since < SLICE_MS) continue
      this.settle()
      await new Promise((resolve) => setTimeout(resolve))
      since = performance.now()
    }
    this.isRunning = false
    this.check()
  }

  /** Looks whether somebody has waited long enough. */
  check(): void {
    if (!this.isBusy) this.settle()
  }

  private settle(): void {
    for (const one of [...this.waiting].filter(({ come, isReached }) => come <= this.handled && isReached())) {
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
