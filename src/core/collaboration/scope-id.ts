/** One step into a document: such as the page with the key "7". */
export interface ScopeToken {
  readonly name: string
  readonly key?: string
}

export class ScopeIdError extends Error {
  override readonly name = 'ScopeIdError'
}

/** The whole document. */
export const DOCUMENT_SCOPE = 'doc'

/**
 * Reads the name of a part of a document: `doc`, then steps such as `/page:7` or `/page-order`. Keys are written with
 * `encodeURIComponent`.
 */
export function parseScopeId(id: unknown): readonly ScopeToken[] {
  if (typeof id !== 'string') throw new ScopeIdError('scope id must be a string')
  const [root, ...tokens] = id.split('/')
  if (root !== DOCUMENT_SCOPE) throw new ScopeIdError(`scope id must start with 'doc': '${id}'`)
  return tokens.map((token) => {
    const colon = token.indexOf(':')
    const name = colon < 0 ? token : token.slice(0, colon)
    if (!/^[a-z][a-z0-9-]*$/i.test(name)) throw new ScopeIdError(`invalid scope token '${token}' in '${id}'`)
    if (colon < 0) return { name }
    const key = token.slice(colon + 1)
    if (!key) throw new ScopeIdError(`empty scope key in '${id}'`)
    try {
      return { name, key: decodeURIComponent(key) }
    } catch {
      throw new ScopeIdError(`invalid scope token '${token}' in '${id}'`)
    }
  })
}

/** The name of a part: `scopeId(['page', 7], ['shape', 'a/b'])`. */
export const scopeId = (...tokens: readonly (readonly [name: string, key?: string | number])[]): string =>
  [
    DOCUMENT_SCOPE,
    ...tokens.map(([name, key]) => (key === undefined ? name : `${name}:${encodeURIComponent(key)}`)),
  ].join('/')

/** Each id once, in an order that is the same for the same parts. A malformed id throws. */
export function normalizeScopes(scopes: Iterable<string>): readonly string[] {
  const unique = new Set<string>()
  for (const scope of scopes) {
    parseScopeId(scope)
    unique.add(scope)
  }
  return [...unique].toSorted()
}

/** Whether whoever holds the first part holds the second one too. */
export const scopeCovers = (held: string, scope: string): boolean =>
  scope.startsWith(held) && (scope.length === held.length || scope[held.length] === '/')

export const scopesOverlap = (one: readonly string[], other: readonly string[]): boolean =>
  one.some((a) => other.some((b) => scopeCovers(a, b) || scopeCovers(b, a)))

/** The scopes that the held ones leave open. */
export const uncoveredScopes = (held: readonly string[], scopes: readonly string[]): readonly string[] =>
  scopes.filter((scope) => !held.some((one) => scopeCovers(one, scope)))
