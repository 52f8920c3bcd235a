/** A value's JSON text; nothing when it would be longer than the limit, which is known before much of it is written. */
export function boundedJson(value: unknown, limit: number): string | undefined {
  let length = 0
  const count = (entry: unknown): boolean => {
    if (typeof entry !== 'object' || entry === null) {
      length += entry === undefined ? 4 : (JSON.stringify(entry) ?? 'null').length
      return length <= limit
    }
    length += 2
    let isFirst = true
    const separate = () => {
      if (!isFirst) length++
      isFirst = false
    }
    if (Array.isArray(entry)) {
      for (const member of entry) {
        separate()
        if (!count(member)) return false
      }
      return length <= limit
    }
    for (const [key, member] of Object.entries(entry)) {
      if (member === undefined || typeof member === 'function') continue
      separate()
      length += JSON.stringify(key).length + 1
      if (!count(member)) return false
    }
    return length <= limit
  }
  return count(value) ? JSON.stringify(value) : undefined
}
