/** Whether two records say the same. A field without a value counts as absent. */
export function vsdxDeepEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (typeof a !== 'object' || typeof b !== 'object' || a === null || b === null) return false
  if (Array.isArray(a) || Array.isArray(b)) {
    return (
      Array.isArray(a) &&
      Array.isArray(b) &&
      a.length === b.length &&
      a.every((item, index) => vsdxDeepEqual(item, b[index]))
    )
  }
  const [left, right] = [a as Record<string, unknown>, b as Record<string, unknown>]
  let fields = 0
  for (const key in left) {
    if (left[key] === undefined) continue
    if (!vsdxDeepEqual(left[key], right[key])) return false
    fields++
  }
  for (const key in right) if (right[key] !== undefined) fields--
  return fields === 0
}
