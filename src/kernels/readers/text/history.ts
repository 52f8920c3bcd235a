import type { TextChange } from './content'

/** A change with what it replaced, so that it can be taken back. */
export interface AppliedChange extends TextChange {
  readonly removed: string
}

/** Changes that were made at once: their ranges refer to the text before, ascending and apart. */
export type ChangeBatch = readonly AppliedChange[]

/** One step back: each batch was made on the text that the one before left. */
export interface TextStep {
  readonly batches: ChangeBatch[]
  readonly group: string
  readonly selectionBefore: unknown
  selectionAfter: unknown
}

/** What takes a batch back. */
export function invertBatch(batch: ChangeBatch): ChangeBatch {
  let shift = 0
  return batch.map(({ from, to, insert, removed }) => {
    const start = from + shift
    shift += insert.length - (to - from)
    return { from: start, to: start + insert.length, insert: removed, removed: insert }
  })
}

const mostSteps = 1000
/** 32 MiB at two bytes a unit. */
const mostUnits = 1 << 24

/** Steps that can be taken back and made again. The oldest are dropped first. */
export class TextHistory {
  private readonly done: TextStep[] = []
  private readonly undone: TextStep[] = []
  private units = 0
  /** Whether the next change may join the last step. */
  private isOpen = false

  get canUndo(): boolean {
    return this.done.length > 0
  }

  get canRedo(): boolean {
    return this.undone.length > 0
  }

  /** Changes of the same group that follow each other are one step. */
  add(step: TextStep): void {
    for (const gone of this.undone.splice(0)) this.units -= size(gone)
    this.units += size(step)
    const last = this.done.at(-1)
    if (this.isOpen && last && step.group !== '' && last.group === step.group) {
      for (const batch of step.batches) append(last.batches, batch)
      last.selectionAfter = step.selectionAfter
    } else this.done.push(step)
    this.isOpen = true
    while (this.done.length > mostSteps || (this.units > mostUnits && this.done.length > 1)) {
      this.units -= size(this.done.shift()!)
    }
  }

  undo(): TextStep | undefined {
    return this.move(this.done, this.undone)
  }

  redo(): TextStep | undefined {
    return this.move(this.undone, this.done)
  }

  private move(from: TextStep[], to: TextStep[]): TextStep | undefined {
    this.isOpen = false
    const step = from.pop()
    if (step) to.push(step)
    return step
  }
}

/** Typed and deleted characters that touch become one change, so that long stretches undo at once. */
function append(batches: ChangeBatch[], batch: ChangeBatch): void {
  const [last, lastOthers] = batches.at(-1) ?? []
  const [next, nextOthers] = batch
  if (last && next && !lastOthers && !nextOthers) {
    const typesOn = next.removed === '' && next.from === last.from + last.insert.length
    const deletesOn = next.insert === '' && last.insert === '' && next.to === last.from
    if (typesOn) batches[batches.length - 1] = [{ ...last, insert: last.insert + next.insert }]
    else if (deletesOn) {
      batches[batches.length - 1] = [
        { ...next, to: next.from + next.removed.length + last.removed.length, removed: next.removed + last.removed },
      ]
    } else batches.push(batch)
  } else batches.push(batch)
}

function size(step: TextStep): number {
  let units = 0
  for (const batch of step.batches) for (const { removed, insert } of batch) units += removed.length + insert.length
  return units
}
