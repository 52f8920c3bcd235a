/**
 * Where two plain descriptions part: the path of the first difference and both values, or nothing.
 * A member that is undefined counts as absent, and numbers may differ by `tolerance`.
 */
export function firstDifference(before, after, tolerance = 0) {
  // One array is shared by the whole recursion. A level pops its key only when nothing differed
  // below it, so after a find the array still spells the way there, such as a/1/b.
  const path = []
  const found = differ(before, after, path, tolerance)
  return found && `${path.join('/') || 'the whole'}: ${show(found[0])} became ${show(found[1])}`
}

/**
 * Gives the differing values as a pair, which is truthy even when a value in it is 0 or undefined,
 * so callers can test it plainly.
 */
function differ(before, after, path, tolerance) {
  // Makes NaN equal to itself. 0 and -0 part here but meet in the next test, their distance being
  // 0.
  if (Object.is(before, after)) return undefined
  if (typeof before === 'number' && Math.abs(before - after) <= tolerance) return undefined
  if (typeof before !== 'object' || typeof after !== 'object' || !before || !after) return [before, after]
  // Entries are compared by position, so order counts: 0/1 is the value of the first entry.
  if (before instanceof Map && after instanceof Map) return differ([...before], [...after], path, tolerance)
  if (before instanceof Set && after instanceof Set) return differ([...before], [...after], path, tolerance)
  if (before instanceof Date && after instanceof Date) return differ(before.getTime(), after.getTime(), path, tolerance)
  const lists = isList(before)
  if (lists !== isList(after)) return [before, after]
  if (lists) {
    // Runs to the longer length. Past the end of the shorter list undefined is read, so [1, 2]
    // against [1] gives 2 and nothing at 1.
    for (let index = 0; index < Math.max(before.length, after.length); index++) {
      path.push(index)
      const found = differ(before[index], after[index], path, tolerance)
      if (found) return found
      path.pop()
    }
    return undefined
  }
  for (const key of Object.keys(before)) {
    path.push(key)
    const found = differ(before[key], after[key], path, tolerance)
    if (found) return found
    path.pop()
  }
  // Shared keys were compared above; what is left are keys that came new with a value.
  for (const key of Object.keys(after)) {
    if (after[key] === undefined || Object.hasOwn(before, key)) continue
    path.push(key)
    return [undefined, after[key]]
  }
  return undefined
}

const isList = (value) => Array.isArray(value) || ArrayBuffer.isView(value)

function show(value) {
  const text =
    value === undefined ? 'nothing' : ArrayBuffer.isView(value) ? `${value.length} bytes` : JSON.stringify(value)
  return text.length > 100 ? `${text.slice(0, 100)}…` : text
}
