/** The record without the fields that have no value, in the same order. */
export function withoutGaps<T extends object>(record: T): T {
  const kept: Record<string, unknown> = {}
  for (const [name, value] of Object.entries(record)) if (value !== undefined) kept[name] = value
  return kept as T
}

/**
 * One record of several, without the fields that have no value. Spreading many records into a large one takes several
 * times as long, which is felt in drawings of thousands of shapes.
 */
export function joined<T extends object>(...parts: readonly Partial<T>[]): T {
  const kept: Record<string, unknown> = {}
  for (const part of parts as readonly Record<string, unknown>[]) {
    for (const name in part) if (part[name] !== undefined) kept[name] = part[name]
  }
  return kept as T
}
