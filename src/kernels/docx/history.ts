import type { WordDocument } from '@/word/model'

/** Committed states, one step for each transaction. They share all that didn't change. */
export class NativeHistory {
  private past: WordDocument[] = []
  private future: WordDocument[] = []

  /** Notes that `before` was left by a transaction. */
  add(before: WordDocument): void {
    this.past.push(before)
    this.future = []
  }

  /** The state so many steps back or forward; the current one goes the other way. Nothing when there are fewer. */
  move(current: WordDocument, isUndo: boolean, count: number): WordDocument | undefined {
    const [from, to] = isUndo ? [this.past, this.future] : [this.future, this.past]
    if (count < 1 || from.length < count) return undefined
    let state = current
    for (let step = 0; step < count; step++) {
      to.push(state)
      state = from.pop()!
    }
    return state
  }

  trim(count: number): void {
    this.past = count > 0 ? this.past.slice(-count) : []
  }

  clear(): void {
    this.past = []
    this.future = []
  }
}
