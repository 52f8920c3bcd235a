export { isEqual as vsdxDeepEqual } from '@/schema'

const NUMBERS = /-?\d+(?:\.\d+)?/g

/** Whether nobody could tell two records apart by their look: lengths, also those in paths, may differ by so much. */
export function vsdxLooksEqual(a: unknown, b: unknown, by = 0.01): boolean {
  if (typeof a === 'number' && typeof b === 'number') return Math.abs(a - b) < by
  if (typeof a === 'string' && typeof b === 'string' && a !== b) {
    const others = b.match(NUMBERS) ?? []
    return (
      a.replaceAll(NUMBERS, '#') === b.replaceAll(NUMBERS, '#') &&
      (a.match(NUMBERS) ?? []).every((number, i) => Math.abs(Number(number) - Number(others[i])) < by)
    )
  }
  if (typeof a !== 'object' || typeof b !== 'object' || !a || !b) return a === b
  const [one, other] = [a as Record<string, unknown>, b as Record<string, unknown>]
  return [...new Set([...Object.keys(one), ...Object.keys(other)])].every((key) =>
    vsdxLooksEqual(one[key], other[key], by),
  )
}
