import type { WordEditorEvent, WordEditorEventType, WordEditorSnapshot, WordTransaction } from './model'

export type WordEditorListener = (event: WordEditorEvent) => void

/** Tells listeners what has happened, once it is complete. They are called in the order in which they came. */
export class EditorEvents {
  private readonly listeners = new Set<{ readonly listener: WordEditorListener }>()

  constructor(private readonly snapshot: () => WordEditorSnapshot) {}

  /** Gives the function that ends the subscription. */
  subscribe(listener: WordEditorListener): () => void {
    const subscription = { listener }
    this.listeners.add(subscription)
    return () => void this.listeners.delete(subscription)
  }

  emit(type: WordEditorEventType, transaction?: WordTransaction): void {
    if (this.listeners.size === 0) return
    const event = { type, snapshot: this.snapshot(), ...(transaction && { transaction }) }
    // Whoever subscribes meanwhile hears of the next event first.
    for (const { listener } of Array.from(this.listeners)) listener(event)
  }

  clear(): void {
    this.listeners.clear()
  }
}
