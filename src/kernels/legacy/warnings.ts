/** What was left out of a conversion, each once with its count. */
export class Warnings {
  private readonly counts = new Map<string, number>()

  add(text: string, count = 1): void {
    this.counts.set(text, (this.counts.get(text) ?? 0) + count)
  }

  list(): string[] {
    return [...this.counts].map(([text, count]) => (count > 1 ? `${text} (${count})` : text))
  }
}
