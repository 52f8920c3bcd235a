import type { ExecuteRequest, ExecuteResult, ExecutionIdentity } from './session'

/** A batch of AI commands for one document. Sending it again under the same `operationId` runs nothing twice. */
export type OperationRequest = ExecuteRequest

export type OperationStatus = 'queued' | 'running' | 'completed' | 'failed' | 'cancelled'

export interface OperationFailure {
  readonly code: string
  readonly message: string
  readonly details?: unknown
}

/** One operation as lists of activity show it. Plain data, free of what the commands contained. */
export interface OperationRecord {
  readonly operationId: string
  readonly artifactId: string
  readonly status: OperationStatus
  readonly effect: 'read' | 'write'
  readonly summary?: string
  readonly commandCount: number
  readonly commandTypes: readonly string[]
  /** ISO 8601, as is `completedAt`. */
  readonly startedAt: string
  readonly completedAt?: string
  readonly beforeRevision: number | string
  readonly afterRevision?: number | string
  readonly executionIdentity?: ExecutionIdentity
  readonly result?: ExecuteResult
  readonly error?: OperationFailure
}
