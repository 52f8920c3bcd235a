import type { WordEditorEvent, WordEditorEventType, WordEditorSnapshot, WordTransaction } from './model'

export type WordEditorListener = (event: WordEditorEvent) => void

/** What listeners are to be told. */
export interface PendingEvent {
  readonly type: WordEditorEventType
  readonly transaction?: WordTransaction
}

/** Tells listeners what has happened, once it is complete. They are called in the order in which they came. */
export class EditorEvents {
  private readonly listeners = new Set<{ readonly listener: WordEditorListener }>()

  private held: PendingEvent[] | undefined

  constructor(private readonly snapshot: () => WordEditorSnapshot) {}

  /** Gives the function that ends the subscription. */
  subscribe(listener: WordEditorListener): () => void {
    const subscription = { listener }
    this.listeners.add(subscription)
    return () => void this.listeners.delete(subscription)
  }

  get isHeld(): boolean {
    return this.held !== undefined
  }

  /** Tells nobody of what the function does, and gives what they would have heard. */
  hold(run: () => void): readonly PendingEvent[] {
    const outer = this.held
    const held: PendingEvent[] = []
    this.held = held
    try {
      run()
    } finally {
      this.held = outer
    }
    return held
  }

  emit(type: WordEditorEventType, transaction?: WordTransaction): void {
    if (this.held) return void this.held.push({ type, ...(transaction && { transaction }) })
    if (this.listeners.size === 0) return
    const event = { type, snapshot: this.snapshot(), ...(transaction && { transaction }) }
    // Whoever subscribes meanwhile hears of the next event first.
    for (const { listener } of Array.from(this.listeners)) listener(event)
  }

  clear(): void {
    this.listeners.clear()
  }
}
