import type { ArtifactEngine } from './engine'
import type { ExecutionIdentity } from './session'

const maxTextLength = 256
const fields = new Set(['actorId', 'kind', 'provenance'])

/** A frozen copy of what the host's identity provider answered, or a plain error that says what is wrong with it. */
export function validateExecutionIdentity(value: unknown): ExecutionIdentity {
  if (!isRecord(value)) throw new Error('Invalid execution identity.')
  const foreign = Object.keys(value).find((name) => !fields.has(name))
  if (foreign !== undefined) throw new Error(`Unsupported execution identity field: ${foreign}`)
  const actorId = requireText(value.actorId, 'actorId')
  const kind = value.kind === undefined ? undefined : requireText(value.kind, 'kind')
  const provenance = value.provenance === undefined ? undefined : requireProvenance(value.provenance)
  return Object.freeze({ actorId, ...(kind !== undefined && { kind }), ...(provenance && { provenance }) })
}

function requireProvenance(value: unknown): Readonly<Record<string, string>> {
  if (!isRecord(value)) throw new Error('Execution identity provenance must map strings.')
  const entries = Object.entries(value).map(([key, text]) => [
    requireText(key, 'provenance key'),
    requireText(text, `provenance.${key}`),
  ])
  return Object.freeze(Object.fromEntries(entries) as Record<string, string>)
}

function requireText(value: unknown, field: string): string {
  if (typeof value === 'string' && value.trim() && value.length <= maxTextLength) return value
  throw new Error(`Execution identity ${field} must contain 1–${maxTextLength} characters.`)
}

function isRecord(value: unknown): value is Record<string, unknown> {
  return typeof value === 'object' && value !== null && !Array.isArray(value)
}

/**
 * Who acts on a page without a native host: an application that this page's own scripts connect. Its id signs comments
 * and changes. Only documents that can record an identity get one.
 */
export function createLocalIdentityProvider(engine: Pick<ArtifactEngine, 'getSession'>) {
  const identity: ExecutionIdentity = { actorId: 'AI Assistant', kind: 'application' }
  return (artifactId: string): ExecutionIdentity | undefined =>
    engine.getSession(artifactId)?.supportsExecutionIdentity ? identity : undefined
}
