/** The record without the fields that have no value, in the same order. */
export function withoutGaps<T extends object>(record: T): T {
  const kept: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(record)) if (value !== undefined) kept[name] = value
  return kept as T
}
