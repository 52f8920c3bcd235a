/**
 * Work with stops on the way, for callers that have others to serve. Between two stops lie some milliseconds. A stop may
 * tell which share of the work is done.
 */
export type Steps<Result> = Generator<number | void, Result>

export const isSteps = <Result>(value: Result | Steps<Result>): value is Steps<Result> =>
  typeof value === 'object' && value !== null && Symbol.iterator in value && 'next' in value

/** Does such work at once. */
export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}

/** Goes on for so long: the end of the work, or the stop that was reached. */
export function goOn<Result>(steps: Steps<Result>, milliseconds: number): IteratorResult<number | void, Result> {
  const end = Date.now() + milliseconds
  for (;;) {
    const step = steps.next()
    if (step.done || Date.now() >= end) return step
  }
}
