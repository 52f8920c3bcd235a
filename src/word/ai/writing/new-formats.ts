const FORMATS: ReadonlySet<string> = new Set(['format', 'textFormat'])

/** New content has no values yet that null could take away. */
export function withoutNullFormats<Value>(value: Value, isFormat = false): Value {
  if (Array.isArray(value)) return value.map((entry) => withoutNullFormats(entry, isFormat)) as Value
  if (typeof value !== 'object' || value === null) return value
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, inner]) => !isFormat || inner !== null)
      .map(([name, inner]) => [name, withoutNullFormats(inner, FORMATS.has(name))]),
  ) as Value
}

/** Whether a format holds anything that commands can set: names with underscores are what the file alone knows of. */
export const setsAny = (format: Readonly<Record<string, unknown>>): boolean =>
  Object.entries(format).some(([name, value]) => value !== undefined && !name.startsWith('__'))
