import { KernelFailure } from '@/kernels/frame'
import type { ApplyRequest, Checkpoint, OpenWorkbook } from './open-workbook'

interface Held {
  readonly checkpoint: Checkpoint
  /** The workbook that answers reads, once the live one has moved on. */
  fork?: OpenWorkbook
  /** The last batch that was tried, and the workbook after it. */
  tried?: { readonly actions: readonly string[]; readonly workbook: OpenWorkbook }
}

/** Moments of a workbook that callers hold by number. Many are never dropped, so each costs next to nothing. */
export class Checkpoints {
  private readonly held = new Map<number, Held>()
  private last = 0

  /** `current` gives the workbook as callers may see it now. */
  constructor(private readonly current: () => OpenWorkbook) {}

  private get live(): OpenWorkbook {
    return this.current()
  }

  take(): number {
    this.held.set(++this.last, { checkpoint: this.live.checkpoint() })
    return this.last
  }

  drop(handle: number): void {
    this.held.delete(handle)
  }

  get(handle: number): Checkpoint {
    return this.find(handle).checkpoint
  }

  /** The workbook as it stood: the live one as long as nothing changed. It must not be changed. */
  view(handle: number): OpenWorkbook {
    const held = this.find(handle)
    if (held.checkpoint.content === this.live.workbook.content) return this.live
    return (held.fork ??= this.live.fork(held.checkpoint))
  }

  /**
   * Applies a batch to a copy. Callers who check a batch action by action send ever longer lists: each goes on where the
   * last one ended.
   */
  tryActions(handle: number, request: ApplyRequest) {
    const held = this.find(handle)
    const actions = request.actions.map((action) => JSON.stringify(action))
    const { tried } = held
    const goesOn =
      tried !== undefined &&
      tried.actions.length < actions.length &&
      tried.actions.every((action, index) => action === actions[index])
    const workbook = goesOn ? tried.workbook : this.live.fork(held.checkpoint)
    delete held.tried
    const rest = goesOn ? request.actions.slice(tried.actions.length) : request.actions
    const { baseRevision: _, ...open } = request
    const { result, state } = workbook.apply({ ...open, actions: rest })
    held.tried = { actions, workbook }
    const changes = workbook.changesSince(held.checkpoint, request.patches)
    return { result, state, ...(changes ? { changes } : {}) }
  }

  private find(handle: number): Held {
    const held = this.held.get(handle)
    if (!held) throw new KernelFailure('Error', `Unknown checkpoint: ${handle}`)
    return held
  }
}
