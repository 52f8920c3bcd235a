/**
 * Copies a value recursively and leaves binary content out of the copy. Control alternates between
 * `withhold`, which judges one value, and `withholdFields`, which judges an object's fields; both
 * share one set of the objects on the current path, to stop at cycles. In a list a marker keeps
 * the entry's place, while an object loses the field and counts it.
 */
const binaryFields = new Set(['dataurl', 'base64', 'file_data', 'blob', 'bytesbase64', 'imagebase64'])
const binaryText = /^\s*(?:data:[^,]*;base64,|<svg[\s>])/i

interface Withheld {
  readonly withheldBinary: true
}

/**
 * A copy that an AI caller may see: bytes, data URLs and SVG pictures are taken out, and what they were is noted.
 * Pictures travel as temporary resources instead.
 */
export function sanitizeAiBinaryResponse(value: unknown): unknown {
  return withhold(value, new Set())
}

function withhold(value: unknown, ancestors: Set<object>): unknown {
  const bytes = binarySize(value)
  if (bytes !== undefined) return { withheldBinary: true, bytes }
  if (typeof value === 'string') return binaryText.test(value) ? { withheldBinary: true } : value
  if (typeof value !== 'object' || value === null) return value
  if (ancestors.has(value)) return { withheldCircularReference: true }
  ancestors.add(value)
  const copy = Array.isArray(value)
    ? value.map((entry) => withhold(entry, ancestors))
    : withholdFields(value, ancestors)
  // Only objects on the way down are ancestors: without this, an object that two fields share
  // would pass for a cycle the second time.
  ancestors.delete(value)
  return copy
}

function withholdFields(record: object, ancestors: Set<object>): object {
  const kept: [string, unknown][] = []
  let dropped = 0
  for (const [name, entry] of Object.entries(record)) {
    // These names are withheld whatever they hold: `blob: 1` is dropped and counted, though a
    // number passes elsewhere.
    const copy = binaryFields.has(name.toLowerCase()) ? undefined : withhold(entry, ancestors)
    if (copy === undefined && entry === undefined) continue
    if (copy === undefined || isBareMarker(copy)) dropped++
    else kept.push([name, copy])
  }
  return { ...Object.fromEntries(kept), ...(dropped && { withheldBinary: true, withheldBinaryCount: dropped }) }
}

function isBareMarker(value: unknown): value is Withheld {
  return (
    typeof value === 'object' &&
    value !== null &&
    (value as Partial<Withheld>).withheldBinary === true &&
    !('withheldBinaryCount' in value)
  )
}

function binarySize(value: unknown): number | undefined {
  if (value instanceof Blob) return value.size
  return value instanceof ArrayBuffer || ArrayBuffer.isView(value) ? value.byteLength : undefined
}
