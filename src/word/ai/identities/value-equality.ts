type Fields = Readonly<Record<string, unknown>>

const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null

/** Whether two tags as callers see them say the same: a field without a value is one too. */
export function tagValuesEqual(a: unknown, b: unknown): boolean {
  if (a === b) return true
  if (!isObject(a) || !isObject(b) || Array.isArray(a) !== Array.isArray(b)) return false
  const [fields, others] = [Object.keys(a), Object.keys(b)]
  return (
    fields.length === others.length && fields.every((name) => others.includes(name) && tagValuesEqual(a[name], b[name]))
  )
}
