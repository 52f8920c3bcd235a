import { isAiRetryableErrorCode, markUnchanged, validateAiSchemaValue, type AiSchemaRecord } from '@/core/ai'
import type { AgentContext } from './contributions'
import { ArtifactOperationError, toHarnessError, type OperationFailure, type OperationRequest } from './operations'
import type { ExecuteResult } from './session'
import type { UiArtifactFormatRegistry } from './ui-format-registry'

/** A batch of commands as a connected application sends it. */
export type AgentRequest = Omit<OperationRequest, 'signal'> & {
  /** The `sessionEpoch` of the context that the request was made from. */
  readonly sessionEpoch?: number
}

export type AgentAnswer<T> =
  | { readonly ok: true; readonly value: T }
  | { readonly ok: false; readonly error: OperationFailure & { readonly retryable: boolean } }

const requestSchema: AiSchemaRecord = {
  type: 'object',
  required: ['commands'],
  properties: {
    commands: { type: 'array', items: { type: 'object' } },
    baseRevision: { type: ['integer', 'string'] },
    summary: { type: 'string' },
    operationId: { type: 'string' },
    sessionEpoch: { type: 'integer' },
    diagnostics: {},
    aliasScope: {},
  },
  // A wish that goes unheard, such as to try a change out, would change the document.
  additionalProperties: false,
}

/**
 * The calls of a connected AI application, for whatever carries them to the page: the host's bridge, or in a plain
 * browser scripts of the page's own origin. Plain JSON goes in and out, failures included.
 */
export class AgentLink {
  private readonly registry: UiArtifactFormatRegistry

  constructor(registry: UiArtifactFormatRegistry) {
    this.registry = registry
  }

  listDocuments(): AgentContext[] {
    const { harness } = this.registry
    return harness.listArtifacts().map(({ artifactId }) => this.registry.getAgentContext(artifactId))
  }

  /** A document and its commands, once its editor is ready. */
  getContext(artifactId: string): Promise<AgentAnswer<AgentContext>> {
    return answer(() => {
      // Otherwise it would be said not to be ready, and waited for.
      if (this.registry.getSurfaceStatus(artifactId) === 'closed') this.registry.harness.getArtifact(artifactId)
      return this.registry.ready(artifactId)
    })
  }

  execute(artifactId: string, request: AgentRequest): Promise<AgentAnswer<ExecuteResult>> {
    return answer(() => {
      const { sessionEpoch, ...operation } = checkedRequest(request)
      const epoch = this.registry.getSurfaceEpoch(artifactId)
      if (sessionEpoch !== undefined && sessionEpoch !== epoch) {
        const message = `Artifact ${artifactId} was opened anew. Read its context and send the request again.`
        throw refusal('SessionEpochMismatch', message, { sessionEpoch: epoch })
      }
      return this.registry.harness.execute(artifactId, operation)
    })
  }
}

/** Who acts is the host's word: the harness says so to whoever sends these. */
const hostFields: ReadonlySet<string> = new Set(['actorId', 'executionIdentity'])

function checkedRequest(request: AgentRequest): AgentRequest {
  const isRecord = typeof request === 'object' && request !== null && !Array.isArray(request)
  const callerFields = isRecord
    ? Object.fromEntries(Object.entries(request).filter(([name]) => !hostFields.has(name)))
    : request
  const violation = validateAiSchemaValue(callerFields, requestSchema, 'request')
  if (violation) throw refusal('InvalidRequest', `${violation.message}.`)
  return request
}

function refusal(...reason: ConstructorParameters<typeof ArtifactOperationError>): ArtifactOperationError {
  const error = new ArtifactOperationError(...reason)
  markUnchanged(error)
  return error
}

async function answer<T>(call: () => Promise<T>): Promise<AgentAnswer<T>> {
  try {
    return { ok: true, value: await call() }
  } catch (failure) {
    const { code, message, details } = toHarnessError(failure)
    const error = { code, message, ...(details !== undefined && { details }), retryable: isAiRetryableErrorCode(code) }
    return { ok: false, error }
  }
}
