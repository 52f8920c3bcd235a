import { isAiRetryableErrorCode, validateAiSchemaValue, type AiSchemaRecord } from '@/core/ai'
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
    // The harness tells that these are the host's.
    actorId: {},
    executionIdentity: {},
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
    return answer(() => this.registry.ready(artifactId))
  }

  execute(artifactId: string, request: AgentRequest): Promise<AgentAnswer<ExecuteResult>> {
    return answer(() => {
      const violation = validateAiSchemaValue(request, requestSchema, 'request')
      if (violation) throw new ArtifactOperationError('InvalidRequest', `${violation.message}.`)
      const { sessionEpoch, ...operation } = request
      const epoch = this.registry.getSurfaceEpoch(artifactId)
      if (sessionEpoch !== undefined && sessionEpoch !== epoch) {
        const message = `Artifact ${artifactId} was opened anew. Read its context and send the request again.`
        throw new ArtifactOperationError('SessionEpochMismatch', message, { sessionEpoch: epoch })
      }
      return this.registry.harness.execute(artifactId, operation)
    })
  }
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
