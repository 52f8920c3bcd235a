const secretFields = new Set([
  'password',
  'secret',
  'authorization',
  'accesstoken',
  'refreshtoken',
  'apikey',
  'credentials',
])
const maxDepth = 16

interface Redaction {
  readonly ancestors: Set<object>
  readonly maxDepth: number
  found: boolean
}

/**
 * A deep copy fit for diagnostics: secrets are replaced, cycles and anything below 16 levels left out, big integers
 * written as text.
 */
export function redactAiDiagnostics(value: unknown): unknown {
  return redact(value, 0, { ancestors: new Set(), maxDepth, found: false })
}

/** A deep copy without its secrets and otherwise whole. The value must be plain JSON. */
export function redactSecrets<T>(value: T): T {
  return redact(value, 0, { ancestors: new Set(), maxDepth: Infinity, found: false }) as T
}

export function containsSecret(value: unknown): boolean {
  const redaction: Redaction = { ancestors: new Set(), maxDepth, found: false }
  redact(value, 0, redaction)
  return redaction.found
}

function redact(value: unknown, depth: number, redaction: Redaction): unknown {
  if (depth > redaction.maxDepth) return '[nested diagnostics omitted]'
  if (typeof value === 'bigint') return value.toString()
  if (typeof value !== 'object' || value === null) return value
  const { ancestors } = redaction
  if (ancestors.has(value)) return '[circular diagnostics omitted]'
  ancestors.add(value)
  let copy: unknown
  if (Array.isArray(value)) copy = value.map((entry) => redact(entry, depth + 1, redaction))
  else {
    const record: Record<string, unknown> = {}
    for (const [name, entry] of Object.entries(value)) {
      const isSecret = secretFields.has(name.toLowerCase())
      redaction.found ||= isSecret
      const redacted = isSecret ? '[redacted]' : redact(entry, depth + 1, redaction)
      // A field named __proto__ has to stay a field.
      if (name === '__proto__') Object.defineProperty(record, name, { value: redacted, enumerable: true })
      else record[name] = redacted
    }
    copy = record
  }
  ancestors.delete(value)
  return copy
}
