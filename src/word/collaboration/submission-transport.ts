import type { CollaborationAdapter, SharedTransaction, Submission, SubmissionReply } from '@/core/collaboration'

const MOST_CALLS = 4
const MOST_IN_BATCH = 32

interface Entry<Transaction extends SharedTransaction> {
  readonly submission: Submission<Transaction>
  readonly resolve: (reply: SubmissionReply) => void
  readonly reject: (reason: Error) => void
}

/**
 * Sends transactions in the order in which they come, several at once where the service takes batches. What was sent
 * before goes out again exactly as it was, so that the service recognises it.
 */
export class SubmissionTransport<Transaction extends SharedTransaction> {
  private queue: Entry<Transaction>[] = []
  /** What went out first for each transaction, and whoever waits for an answer to it. */
  private readonly remembered = new Map<string, Submission<Transaction>>()
  private waiting = new Set<Entry<Transaction>>()
  private inFlight = 0
  private generation = 0
  private isClosed = false
  private isScheduled = false

  constructor(private readonly adapter: Pick<CollaborationAdapter<Transaction>, 'submit' | 'submitBatch'>) {}

  submit(submission: Submission<Transaction>): Promise<SubmissionReply> {
    if (this.isClosed) return Promise.reject(new Error('Collaboration transport is closed'))
    return new Promise((resolve, reject) => {
      this.queue.push({ submission, resolve, reject })
      this.schedule()
    })
  }

  /** What the service may have of a transaction that isn't settled. */
  sentFor(transactionId: string): Submission<Transaction> | undefined {
    return this.remembered.get(transactionId)
  }

  /** The transaction is settled: nobody waits for an answer any more. */
  forget(transactionId: string): void {
    this.remembered.delete(transactionId)
    const isMeant = ({ submission }: Entry<Transaction>) => submission.transactionId === transactionId
    const settled = [...this.queue, ...this.waiting].filter(isMeant)
    this.queue = this.queue.filter((entry) => !isMeant(entry))
    for (const entry of settled) this.waiting.delete(entry)
    for (const { reject } of settled) reject(new Error('Collaboration submission settled'))
  }

  /** After a reconnection: answers to earlier calls don't count. */
  reset(): void {
    this.generation++
    this.inFlight = 0
    const retired = [...this.waiting, ...this.queue]
    this.waiting = new Set()
    this.queue = []
    for (const { reject } of retired) reject(new Error('Collaboration transport retired'))
  }

  close(): void {
    this.isClosed = true
    this.remembered.clear()
    this.reset()
  }

  /** On the next turn, so that what is submitted together travels together. */
  private schedule(): void {
    if (this.isScheduled) return
    this.isScheduled = true
    setTimeout(() => {
      this.isScheduled = false
      this.drain()
    })
  }

  private drain(): void {
    while (!this.isClosed && this.inFlight < MOST_CALLS && this.queue.length > 0) {
      void this.send(this.queue.splice(0, this.adapter.submitBatch ? MOST_IN_BATCH : 1))
    }
  }

  private async send(entries: readonly Entry<Transaction>[]): Promise<void> {
    const { generation } = this
    this.inFlight++
    for (const entry of entries) this.waiting.add(entry)
    try {
      const replies = await this.call(entries.map(({ submission }) => this.firstOf(submission)))
      if (replies.length !== entries.length) throw new Error('Invalid collaboration batch result count')
      if (generation === this.generation) entries.forEach(({ resolve }, index) => resolve(replies[index]!))
    } catch (error) {
      for (const { reject } of entries) reject(error as Error)
    }
    if (generation !== this.generation) return
    for (const entry of entries) this.waiting.delete(entry)
    this.inFlight--
    this.drain()
  }

  private firstOf(submission: Submission<Transaction>): Submission<Transaction> {
    const { transactionId } = submission
    const first = this.remembered.get(transactionId) ?? submission
    this.remembered.set(transactionId, first)
    return first
  }

  private async call(submissions: readonly Submission<Transaction>[]): Promise<readonly SubmissionReply[]> {
    const [only, ...more] = submissions
    return more.length > 0 ? this.adapter.submitBatch!(submissions) : [await this.adapter.submit(only!)]
  }
}
