/** A value that JSON can't carry, with the place and the reason. */
export class ArtifactValueError extends Error {
  override readonly name = 'ArtifactValueError'

  constructor(
    /** Where the value failed, starting at "$", as in `$.commands[0].size`. */
    readonly path: string,
    readonly reason: string,
  ) {
    super(`${path}: ${reason}`)
  }
}

/**
 * Proves that a value is plain JSON, as everything that crosses to an AI application must be. Fields without a value
 * pass, because they vanish in JSON.
 */
export function assertArtifactJsonValue(value: unknown, ancestors = new Map<object, string>(), path = '$'): void {
  if (value === null || typeof value === 'string' || typeof value === 'boolean') return
  if (typeof value === 'number') {
    if (!Number.isFinite(value)) throw new ArtifactValueError(path, 'numbers must be finite')
    return
  }
  if (typeof value !== 'object') {
    throw new ArtifactValueError(path, `unsupported JSON value type \`${typeof value}\``)
  }
  const first = ancestors.get(value)
  if (first !== undefined) throw new ArtifactValueError(path, `circular reference to ${first}`)
  ancestors.set(value, path)
  if (Array.isArray(value)) {
    // Not forEach, which would skip the holes of a sparse array.
    for (let index = 0; index < value.length; index++) {
      assertArtifactJsonValue(value[index], ancestors, `${path}[${index}]`)
    }
  } else {
    if (!isPlainRecord(value)) throw new ArtifactValueError(path, 'artifact values must use plain JSON objects')
    for (const [key, entry] of Object.entries(value)) {
      if (entry !== undefined) assertArtifactJsonValue(entry, ancestors, path + memberPath(key))
    }
  }
  ancestors.delete(value)
}

/** True also for records of another frame, whose `Object` is not ours. */
function isPlainRecord(value: object): boolean {
  const prototype: unknown = Object.getPrototypeOf(value)
  return prototype === null || Object.getPrototypeOf(prototype) === null
}

function memberPath(key: string): string {
  return /^[\p{L}_$][\p{L}\p{N}_$]*$/u.test(key) ? `.${key}` : `[${JSON.stringify(key)}]`
}
