import type { VsdxPage } from '@/diagram/model'
import { withChange } from './beside'

/** Pages at one time, with the number that names this content. */
export interface Moment {
  readonly pages: readonly VsdxPage[]
  readonly stateId: number
}

/** Who made a step, and what it belongs to. */
export interface StepFacts {
  readonly source?: string
  /** Belongs to the step before, if that is a person's too: one undo takes back both. */
  readonly continuesStep?: boolean
  /** A person is typing meanwhile: undoing takes that back first, unless this changes the same words. */
  readonly isBesideTyping?: boolean
}

/** What is on the other side of a step. */
interface StepEnd extends Moment {
  /** An application's step. */
  readonly isOthers?: boolean | undefined
}

const MOST_STEPS = 500

/** What can be undone and redone. Steps share all records that they have in common. */
export class History {
  private past: StepEnd[] = []
  private future: StepEnd[] = []

  /** Names content that wasn't there before. */
  constructor(private readonly newStateId: () => number) {}

  get canUndo(): boolean {
    return this.past.length > 0
  }

  get canRedo(): boolean {
    return this.future.length > 0
  }

  record(before: Moment, after: readonly VsdxPage[], facts: StepFacts = {}): void {
    const last = this.past.at(-1)
    const typed = last?.isOthers ? undefined : last
    if (facts.source === 'ai') {
      this.future = this.futureBeside(before.pages, after)
      const pages = facts.isBesideTyping && typed && withChange(before.pages, typed.pages, after)
      if (pages) this.past.splice(-1, 1, { ...typed, isOthers: true }, { pages, stateId: this.newStateId() })
      else this.past.push({ ...before, isOthers: true })
    } else {
      const goesOn = facts.continuesStep && typed && !this.canRedo
      this.future = []
      if (!goesOn) this.past.push(before)
    }
    if (this.past.length > MOST_STEPS) this.past.shift()
  }

  /** What can still be done again after an application's change: the steps that it left alone. */
  private futureBeside(before: readonly VsdxPage[], after: readonly VsdxPage[]): StepEnd[] {
    const moments: StepEnd[] = []
    let [old, now] = [before, after]
    for (const moment of this.future.toReversed()) {
      const pages = withChange(old, moment.pages, now)
      if (!pages) break
      moments.unshift({ ...moment, pages, stateId: this.newStateId() })
      ;[old, now] = [moment.pages, pages]
    }
    return moments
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
    if (before) this.future.push({ ...now, isOthers: before.isOthers })
    return before
  }

  redo(now: Moment): Moment | undefined {
    const after = this.future.pop()
    if (after) this.past.push({ ...now, isOthers: after.isOthers })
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
