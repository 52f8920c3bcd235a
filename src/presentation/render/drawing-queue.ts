/** Milliseconds of one frame that thumbnails may take. */
const BUDGET = 8

const waiting = new Set<() => void>()
let frame = 0

function work(): void {
  const end = performance.now() + BUDGET
  for (const task of waiting) {
    waiting.delete(task)
    task()
    if (performance.now() >= end) break
  }
  frame = waiting.size > 0 ? requestAnimationFrame(work) : 0
}

/** Runs the task in one of the next frames, so that a list scrolls smoothly while it fills. Gives the way to cancel it. */
export function drawInTurn(task: () => void): () => void {
  waiting.add(task)
  frame ||= requestAnimationFrame(work)
  return () => waiting.delete(task)
}
