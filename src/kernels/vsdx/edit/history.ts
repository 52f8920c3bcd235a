import type { VsdxPage } from '@/diagram/model'

/** Pages at one time, with the number that names this content. */
export interface Moment {
  readonly pages: readonly VsdxPage[]
  readonly stateId: number
}

const MOST_STEPS = 500

/** What can be undone and redone. Steps share all records that they have in common. */
export class History {
  private past: Moment[] = []
  private future: Moment[] = []

  get canUndo(): boolean {
    return this.past.length > 0
  }

  get canRedo(): boolean {
    return this.future.length > 0
  }

  record(before: Moment): void {
    this.past.push(before)
    if (this.past.length > MOST_STEPS) this.past.shift()
    this.future = []
  }

  /** A change that can't be undone happened: steps that would take it back with theirs are dropped. */
  pass(before: readonly VsdxPage[], after: readonly VsdxPage[]): void {
    const changed = new Set(changedPages(before, after))
    if (before.length !== after.length || before.some(({ id }, i) => id !== after[i]!.id)) return this.clear()
    const isUntouched = (moments: readonly Moment[]) => {
      let later = before
      for (const { pages } of moments.toReversed()) {
        if (pages.length !== later.length || changedPages(pages, later).some((id) => changed.has(id))) return false
        later = pages
      }
      return true
    }
    if (!isUntouched(this.past)) this.past = []
    this.future = []
    const now = new Map(after.filter(({ id }) => changed.has(id)).map((page) => [page.id, page]))
    this.past = this.past.map((moment) => ({ ...moment, pages: moment.pages.map((page) => now.get(page.id) ?? page) }))
  }

  undo(now: Moment): Moment | undefined {
    const before = this.past.pop()
    if (before) this.future.push(now)
    return before
  }

  redo(now: Moment): Moment | undefined {
    const after = this.future.pop()
    if (after) this.past.push(now)
    return after
  }

  clear(): void {
    this.past = []
    this.future = []
  }
}

function changedPages(before: readonly VsdxPage[], after: readonly VsdxPage[]): number[] {
  const known = new Map(before.map((page) => [page.id, page]))
  return after.filter((page) => known.get(page.id) !== page).map(({ id }) => id)
}
