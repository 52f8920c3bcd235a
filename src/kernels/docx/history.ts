import { Snapshot } from './edit/block-list'

/** Committed states, one step for each transaction. They share all that didn't change. */
export class NativeHistory {
  private past: Snapshot[] = []
  private future: Snapshot[] = []

  /** Notes that `before` was left by a transaction. */
  add(before: Snapshot): void {
    this.past.push(before)
    this.future = []
  }

  /** The state so many steps back or forward; the current one goes the other way. Nothing when there are fewer. */
  move(current: Snapshot, isUndo: boolean, count: number): Snapshot | undefined {
    const [from, to] = isUndo ? [this.past, this.future] : [this.future, this.past]
    if (count < 1 || from.length < count) return undefined
    let state = current
    for (let step = 0; step < count; step++) {
      to.push(state)
      state = from.pop()!
    }
    return state
  }

  /** Puts another version of each state in its place. */
  change(next: (state: Snapshot) => Snapshot): void {
    this.past = this.past.map(next)
    this.future = this.future.map(next)
  }

  trim(count: number): void {
    this.past = count > 0 ? this.past.slice(-count) : []
  }

  clear(): void {
    this.past = []
    this.future = []
  }
}

/** A state with what another says about how people may work on the document. */
export function withSwitchesOf({ units }: Snapshot, state: Snapshot): Snapshot {
  const { trackChanges, documentProtection } = units
  const { doNotTrackMoves, doNotTrackFormatting } = units.settings
  const { documentProtection: _, ...rest } = state.units
  const settings = {
    ...rest.settings,
    ...(doNotTrackMoves !== undefined && { doNotTrackMoves }),
    ...(doNotTrackFormatting !== undefined && { doNotTrackFormatting }),
  }
  return new Snapshot(
    { ...rest, trackChanges, settings, ...(documentProtection && { documentProtection }) },
    state.blocks,
  )
}
