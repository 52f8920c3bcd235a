/** Runs every cleanup, also after one has failed, and then fails with all failures together. */
export function runCleanups(cleanups: Iterable<() => void>, failureMessage: string): void {
  const failures: unknown[] = []
  for (const cleanup of cleanups) {
    try {
      cleanup()
    } catch (error) {
      failures.push(error)
    }
  }
  if (failures.length > 0) throw new AggregateError(failures, failureMessage)
}
