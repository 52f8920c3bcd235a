/** Whether two plain values say the same. A field without a value counts as absent. */
export function isEqual(one: unknown, other: unknown): boolean {
  // Object.is adds NaN, which === finds unequal to itself, while === keeps 0 and -0 equal.
  if (one === other || Object.is(one, other)) return true
  if (typeof one !== 'object' || typeof other !== 'object' || one === null || other === null) return false
  if (Array.isArray(one) || Array.isArray(other)) {
    if (!Array.isArray(one) || !Array.isArray(other) || one.length !== other.length) return false
    return one.every((item, index) => isEqual(item, other[index]))
  }
  const [a, b] = [one as Record<string, unknown>, other as Record<string, unknown>]
  let fields = 0
  for (const name in a) {
    if (a[name] === undefined) continue
    if (!isEqual(a[name], b[name])) return false
    fields++
  }
  // For {a: 1} against {a: 1, b: 2} the first loop counts 1 and this one takes off 2, which leaves
  // -1: not equal.
  for (const name in b) if (b[name] !== undefined) fields--
  return fields === 0
}
