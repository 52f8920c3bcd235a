/** Changes that follow each other more quickly are one step. */
const PAUSE = 220

/** What can be undone while a draft is edited. Changes made in one go are one step. */
export class DraftHistory<Draft> {
  private past: Draft[] = []
  private future: Draft[] = []
  private isOpen = false
  private isHeld = false
  private timer: ReturnType<typeof setTimeout> | undefined

  get canUndo(): boolean {
    return this.past.length > 0
  }

  get canRedo(): boolean {
    return this.future.length > 0
  }

  /** Before the draft is changed. */
  note(draft: Draft): void {
    if (!this.isOpen) {
      this.past.push(draft)
      this.future = []
    }
    this.isOpen = true
    clearTimeout(this.timer)
    if (!this.isHeld) this.timer = setTimeout(() => this.finish(), PAUSE)
  }

  /** Until it is released, all changes are one step, however long it takes. */
  hold(): void {
    this.finish()
    this.isHeld = true
  }

  release(): void {
    this.isHeld = false
    this.finish()
  }

  finish(): void {
    clearTimeout(this.timer)
    this.isOpen = false
  }

  undo(now: Draft): Draft | undefined {
    return this.step(this.past, this.future, now)
  }

  redo(now: Draft): Draft | undefined {
    return this.step(this.future, this.past, now)
  }

  private step(from: Draft[], to: Draft[], now: Draft): Draft | undefined {
    this.finish()
    const next = from.pop()
    if (next !== undefined) to.push(now)
    return next
  }
}
