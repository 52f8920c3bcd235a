/** How far a long operation has come. Several phases may be under way, each with its own scope number. */
export interface ProcessingProgress {
  readonly operation: string
  readonly scope: number
  readonly phase: string
  readonly completed: number
  readonly total?: number
  readonly unit?: string
}

export type KernelProgress = Omit<ProcessingProgress, 'operation' | 'scope'>

export interface ProcessingOptions {
  readonly onProcessingProgress?: (progress: ProcessingProgress) => void
  readonly signal?: AbortSignal
}

const PAUSE_MS = 100

interface Phase {
  readonly scope: number
  completed: number
  held?: ProcessingProgress
}

/**
 * Passes reports on at most every 100 ms, except where a phase begins or ends. What a listener throws doesn't reach the
 * work that it listens to.
 */
export function throttleProgress(
  operation: string,
  { onProcessingProgress: listener, signal }: ProcessingOptions,
): (progress: KernelProgress) => void {
  const phases = new Map<string, Phase>()
  let scopes = 0
  let lastTime = -Infinity
  const deliver = (progress: ProcessingProgress | undefined) => {
    if (!progress || !listener || signal?.aborted) return
    lastTime = performance.now()
    try {
      listener(progress)
    } catch {
      // The listener's own affair.
    }
  }
  const release = (phase: Phase | undefined) => {
    if (!phase?.held) return
    deliver(phase.held)
    phase.held = undefined
  }
  return (report) => {
    if (!listener || signal?.aborted) return
    const { phase: name, completed, total } = report
    let phase = phases.get(name)
    if (phase && phase.completed === 0 && completed === 0) return
    const begins = !phase || completed === 0
    if (begins) {
      release(phase)
      phases.set(name, (phase = { scope: ++scopes, completed }))
    }
    phase!.completed = completed
    if (name === 'complete') phases.forEach(release)
    const progress = { operation, scope: phase!.scope, ...report }
    if (begins || completed === total || performance.now() - lastTime >= PAUSE_MS) {
      phase!.held = undefined
      deliver(progress)
    } else phase!.held = progress
  }
}
