/** Work with stops on the way, for callers that have others to serve. Between two stops lie some milliseconds. */
export type Steps<Result> = Generator<void, Result>

/** Does such work at once. */
export function finish<Result>(steps: Steps<Result>): Result {
  for (;;) {
    const step = steps.next()
    if (step.done) return step.value
  }
}
