import type { ApplyOptions, MarkdownSelection } from '@/markdown/model'
import { exchanged, inverted, placeAfter, selectionAfter, type TextStep } from './text-step'

/** What one undo takes back. */
export interface HistoryStep {
  /** In the order in which they were made. */
  readonly edits: readonly TextStep[]
  readonly before: MarkdownSelection
  readonly after: MarkdownSelection
  /** An application's: going over it leaves the person where they are. */
  readonly isOthers?: boolean
}

type StepOptions = Pick<ApplyOptions, 'origin' | 'continuesStep' | 'isBesideTyping' | 'time'>

interface OpenRun {
  readonly end: number
  readonly time: number
}

const maxRunEdit = 16
const maxPause = 1000
const maxStoredUnits = (64 * 2 ** 20) / 2

/** The steps of a document. Typing is kept in runs, so that one undo takes back more than a letter. */
export class EditHistory {
  private done: HistoryStep[] = []
  private undone: HistoryStep[] = []
  private storedUnits = 0
  /** The run of typing that the next edit may join. */
  private run: OpenRun | undefined

  get canUndo(): boolean {
    return this.done.length > 0
  }

  get canRedo(): boolean {
    return this.undone.length > 0
  }

  clear(): void {
    this.done = []
    this.undone = []
    this.storedUnits = 0
    this.run = undefined
  }

  add(step: HistoryStep, options: StepOptions, limit: number): void {
    this.storedUnits += sizeOf([step]) - sizeOf(this.undone)
    if (options.origin === 'ai') this.addOthers({ ...step, isOthers: true }, options.isBesideTyping)
    else this.addOwn(step, options)
    this.storedUnits += sizeOf(this.undone)
    while (this.done.length > 1 && (this.done.length > limit || this.storedUnits > maxStoredUnits)) {
      this.storedUnits -= sizeOf([this.done.shift()!])
    }
  }

  private addOwn(step: HistoryStep, { origin, continuesStep, time = Date.now() }: StepOptions): void {
    this.undone = []
    const edit = origin === 'user' && step.edits.length === 1 ? step.edits[0]! : undefined
    const typed = edit && typedEdit(edit)
    const last = this.done.at(-1)
    const run = this.run
    const isTyping = edit && continuesStep !== false && (typed || isTypedOver(edit))
    this.run = isTyping ? { end: edit.start + edit.inserted.length, time } : undefined
    const isTypedOn = typed && run && time - run.time <= maxPause && touches(typed, run.end)
    if (last && !last.isOthers && (continuesStep ?? isTypedOn)) {
      this.done[this.done.length - 1] = {
        edits: step.edits.reduce(joinEdits, last.edits),
        before: last.before,
        after: step.after,
      }
    } else {
      this.done.push(step)
    }
  }

  /** What a person is typing elsewhere is taken back before it, and goes on as the same step. */
  private addOthers(step: HistoryStep, isBesideTyping = false): void {
    this.undone = this.undoneAfter(step)
    const typed = this.done.at(-1)
    const parts = isBesideTyping && typed && !typed.isOthers ? exchanged(typed.edits, step.edits) : undefined
    if (!typed || !parts) {
      this.run = undefined
      this.done.push(step)
      return
    }
    const [below, edits] = parts
    const [before, after] = [selectionAfter(typed.before, below), selectionAfter(typed.after, step.edits)]
    this.done.splice(-1, 1, { ...step, edits: below }, { ...typed, edits, before, after })
    if (this.run) this.run = { ...this.run, end: placeAfter(this.run.end, step.edits) }
  }

  /** What can still be done again after an application's change: the steps that it left alone. */
  private undoneAfter({ edits }: HistoryStep): HistoryStep[] {
    const steps: HistoryStep[] = []
    let back = inverted(edits)
    for (const step of this.undone.toReversed()) {
      const parts = exchanged(back, step.edits)
      if (!parts) break
      const before = selectionAfter(step.before, inverted(back))
      const after = selectionAfter(step.after, inverted(parts[1]))
      steps.unshift({ ...step, edits: parts[0], before, after })
      back = parts[1]
    }
    return steps
  }

  /** The step to take back; it waits to be redone. */
  undo(): HistoryStep | undefined {
    return this.move(this.done, this.undone)
  }

  redo(): HistoryStep | undefined {
    return this.move(this.undone, this.done)
  }

  private move(from: HistoryStep[], to: HistoryStep[]): HistoryStep | undefined {
    this.run = undefined
    const step = from.pop()
    if (step) to.push(step)
    return step
  }
}

/** An edit that belongs to typing: short, within a line, and either writing or deleting. */
function typedEdit(edit: TextStep): TextStep | undefined {
  const text = edit.inserted + edit.deleted
  const isOneWay = !edit.inserted || !edit.deleted
  return isOneWay && text.length <= maxRunEdit && !/[\r\n]/.test(text) ? edit : undefined
}

/** The first letter over a selection begins a run: what is typed on belongs to it. */
const isTypedOver = ({ inserted }: TextStep): boolean => /^[^\r\n]$/u.test(inserted)

/** Right where the run ended: typed on, or deleted on either side. */
function touches({ start, deleted }: TextStep, end: number): boolean {
  return start === end || start + deleted.length === end
}

/** Letters typed one after another become one edit. */
function joinEdits(edits: readonly TextStep[], next: TextStep): readonly TextStep[] {
  const last = edits.at(-1)!
  if (next.deleted || last.deleted || next.start !== last.start + last.inserted.length) return [...edits, next]
  return [...edits.slice(0, -1), { ...last, inserted: last.inserted + next.inserted }]
}

function sizeOf(steps: readonly HistoryStep[]): number {
  let units = 0
  for (const { edits } of steps) for (const { deleted, inserted } of edits) units += deleted.length + inserted.length
  return units
}
