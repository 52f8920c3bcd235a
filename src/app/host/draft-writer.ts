/**
 * Keeps the writes of one document in order. A ticket is taken before its bytes are made, so that an export that began
 * earlier but took longer never replaces newer work. Different documents don't wait for each other.
 */
export class OrderedDraftWriter {
  private tickets = 0
  private readonly committed = new Map<string, number>()
  private readonly writing = new Map<string, Promise<unknown>>()

  capture(): number {
    return ++this.tickets
  }

  /** Gives false when newer work is stored already, or when `write` declines by answering false. */
  async write(key: string, ticket: number, write: () => Promise<boolean | void>): Promise<boolean> {
    const earlier = this.writing.get(key)
    const mine = (async () => {
      await earlier?.catch(() => {}) // Whoever wrote it has the failure.
      if (ticket <= (this.committed.get(key) ?? 0)) return false
      if ((await write()) === false) return false
      this.committed.set(key, ticket)
      return true
    })()
    this.writing.set(key, mine)
    try {
      return await mine
    } finally {
      if (this.writing.get(key) === mine) this.writing.delete(key)
    }
  }
}
