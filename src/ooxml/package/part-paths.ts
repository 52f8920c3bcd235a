/*
 * A part path names a part as its archive entry does: "word/document.xml", without a leading "/", case and percent
 * escapes as written. Two paths name the same part when their part keys are equal. The source of relationships is a
 * part path, or null for the package itself.
 */

/** Checks a path and drops its leading slashes; case and escapes stay. */
export function normalizePackagePartPath(path: unknown): string {
  if (typeof path !== 'string') throw new TypeError('OOXML package part path must be a string')
  const normalized = path.replace(/^\/+/, '')
  if (/[\\\0]/.test(normalized) || normalized.split('/').some((segment) => /^\.{0,2}$/.test(segment))) {
    throw new Error(`Invalid OOXML package part path: ${path}`)
  }
  return normalized
}

/** The part that holds the relationships of a part, or of the package. */
export function relationshipPartPathForSourcePart(source: string | null): string {
  if (source === null) return '_rels/.rels'
  const path = normalizePackagePartPath(source)
  const nameStart = path.lastIndexOf('/') + 1
  return `${path.slice(0, nameStart)}_rels/${path.slice(nameStart)}.rels`
}

/**
 * The part whose relationships a part holds, null for the package; undefined when it is no relationships part. "_rels"
 * and ".rels" may be in any case.
 */
export function sourcePartPathForRelationshipPart(path: string): string | null | undefined {
  const name = normalizePackagePartPath(path)
  if (name.toLowerCase() === '_rels/.rels') return null
  const [, folder, source] = /^(?:(.*)\/)?_rels\/([^/]+)\.rels$/is.exec(name) ?? []
  return folder === undefined ? source : `${folder}/${source}`
}

/** Resolves an internal target as editors write them: a query or fragment is dropped, doubled slashes are forgiven. */
export function resolveInternalRelationshipTarget(source: string | null, target: string): string {
  const path = target.replace(/[?#].*$/s, '')
  if (!path) throw new Error('Internal OOXML relationship target must name a part')
  const segments = path.startsWith('/') || source === null ? [] : folderOf(normalizePackagePartPath(source))
  for (const segment of path.split('/')) {
    if (segment) followSegment(segments, segment, target)
  }
  return normalizePackagePartPath(segments.join('/'))
}

function folderOf(path: string): string[] {
  return path.split('/').slice(0, -1)
}

function followSegment(segments: string[], segment: string, target: string): void {
  if (segment === '.') return
  if (segment !== '..') segments.push(segment)
  else if (segments.pop() === undefined) {
    throw new Error(`OOXML relationship target escapes the package root: ${target}`)
  }
}

/** The target to write into a relationship of the source that points to the part. */
export function relationshipTargetForPart(source: string | null, partPath: string): string {
  const path = normalizePackagePartPath(partPath)
  if (source === null) return path
  const from = folderOf(normalizePackagePartPath(source))
  const to = path.split('/')
  let shared = 0
  while (shared < from.length && shared < to.length - 1 && from[shared] === to[shared]) shared++
  return [...from.slice(shared).fill('..'), ...to.slice(shared)].join('/')
}

/** Whether the name is a valid part name. "[Content_Types].xml" is not: it is no part. */
export function isOpcPartName(name: string): boolean {
  return name.split('/').every((segment) => {
    if (!/^[\w.~!$&'()*+,;=:@%\u0080-\uffff-]+(?<!\.)$/.test(segment)) return false
    try {
      decodeOpcUriSegment(segment)
      return true
    } catch {
      return false
    }
  })
}

function canonicalOpcPartPath(path: string): string {
  const segments = normalizePackagePartPath(path).split('/').map(decodeOpcUriSegment)
  if (segments.some((segment) => /^\.{0,2}$/.test(segment))) throw new Error(`Invalid OPC package part path: ${path}`)
  return segments.join('/')
}

/** Equal for two paths exactly when they name the same part: escapes decoded, lower case. */
function opcPartKey(path: string): string {
  return canonicalOpcPartPath(path).toLowerCase()
}

/** The part key, or the lower-case name where it is no valid part path. */
export function opcPartKeyLenient(path: string): string {
  try {
    return opcPartKey(path)
  } catch {
    return path.toLowerCase()
  }
}

function decodeOpcUriSegment(segment: string): string {
  if (!segment.includes('%')) return segment
  const refuse = (fault: string, cause?: unknown) =>
    new Error(`${fault} in OPC URI segment: ${segment}`, cause === undefined ? undefined : { cause })
  if (/%(?![\da-f]{2})/i.test(segment)) throw refuse('Malformed percent escape')
  for (const [escape] of segment.matchAll(/%../g)) {
    if (/[a-f]/.test(escape)) throw refuse('Non-canonical percent escape')
    const character = String.fromCharCode(parseInt(escape.slice(1), 16))
    if (/[\w.~-]/.test(character)) throw refuse('Percent-encoded unreserved character')
    if (/[/\\\0]/.test(character)) throw refuse('Encoded path separator or NUL')
  }
  try {
    return decodeURIComponent(segment)
  } catch (error) {
    throw refuse('Malformed UTF-8 percent encoding', error)
  }
}
