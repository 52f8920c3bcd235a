/** Whether two plain values say the same. */
export function isEqual(one: unknown, other: unknown): boolean {
  if (one === other) return true
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false
  // A list never equals a record, and the order of items counts.
  if (Array.isArray(one) || Array.isArray(other)) {
    if (!Array.isArray(one) || !Array.isArray(other) || one.length !== other.length) return false
    return one.every((item, index) => isEqual(item, other[index]))
  }
  const [a, b] = [one as Record<string, unknown>, other as Record<string, unknown>]
  // A field set to undefined counts as missing, so `{ a: 1, b: undefined }` equals `{ a: 1 }`.
  const names = Object.keys(a).filter((name) => a[name] !== undefined)
  if (names.length !== Object.keys(b).filter((name) => b[name] !== undefined).length) return false
  // With equal counts, a differing name shows up here as a value against undefined.
  return names.every((name) => isEqual(a[name], b[name]))
}
