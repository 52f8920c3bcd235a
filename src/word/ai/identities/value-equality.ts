type Fields = Readonly<Record<string, unknown>>

const isObject = (value: unknown): value is Fields => typeof value === 'object' && value !== null

function areEqual(a: unknown, b: unknown, fieldsOf: (value: Fields) => readonly string[]): boolean {
  if (a === b) return true
  if (!isObject(a) || !isObject(b) || Array.isArray(a) !== Array.isArray(b)) return false
  const [fields, others] = [fieldsOf(a), fieldsOf(b)]
  return (
    fields.length === others.length &&
    fields.every((name) => others.includes(name) && areEqual(a[name], b[name], fieldsOf))
  )
}

/** Whether two tags as callers see them say the same. */
export const tagValuesEqual = (a: unknown, b: unknown) => areEqual(a, b, Object.keys)

/** The same, where a field without a value counts as none. */
export const definedValuesEqual = (a: unknown, b: unknown) =>
  areEqual(a, b, (value) => Object.keys(value).filter((name) => value[name] !== undefined))
